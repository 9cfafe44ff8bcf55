#pragma once

#include <map>
#include <memory>
#include <utility>
#include <vector>

namespace qor {

class Data;
class Sensor;

// Takes what a running collection delivers, on the collection thread. The collection engine holds
// it weakly. An observer overrides what it wants to hear.
class DataCollectionDelegate {
 public:
  using SensorData = std::pair<std::shared_ptr<Sensor>, std::shared_ptr<Data>>;

  virtual void OnSensorData(std::shared_ptr<Sensor>, const std::shared_ptr<Data>*, int /*count*/) {}
  virtual void OnSensorFastData(std::shared_ptr<Sensor>, std::vector<std::shared_ptr<Data>>) {}
  virtual void OnPrestoreReached() {}
  virtual void OnTriggerReached() {}
  virtual void OnCompleteCollection() {}
  virtual void OnCollectionEnded() {}
  virtual void OnDropCountingData(std::shared_ptr<Sensor>, std::shared_ptr<Data>,
                                  std::vector<SensorData> /*others*/) {}
  virtual void OnDigitalEventData(std::shared_ptr<Sensor>, std::shared_ptr<Data>,
                                  std::vector<SensorData> /*others*/) {}
  virtual void OnFullSpectrumData(std::shared_ptr<Sensor>, std::shared_ptr<Data>) {}
  virtual void OnKeepDataReady(const std::map<int, std::shared_ptr<Data>>& /*bySensorId*/) {}

  // Between these two, a column that changes again and again is reported once.
  virtual void EnableUpdateCaching() {}
  virtual void FlushUpdateCaches() {}

 protected:
  ~DataCollectionDelegate() = default;
};

}  // namespace qor
