#pragma once

#include <map>
#include <memory>
#include <utility>
#include <vector>

namespace qor {

class Data;
class Sensor;

// Takes what a running collection delivers, on the collection thread. The loop waits for that
// thread when it stops a run, so nothing here may wait for the loop. The collection engine holds it
// weakly. An observer overrides what it wants to hear.
class DataCollectionDelegate {
 public:
  using SensorData = std::pair<std::shared_ptr<Sensor>, std::shared_ptr<Data>>;

  // Measurements of a time-based run, oldest first; there may be none. Their times count from the
  // trigger, if there is one.
  virtual void OnSensorData(std::shared_ptr<Sensor>, const std::shared_ptr<Data>*, int /*count*/) {}
  // The same for a run that is too fast to follow: at its end, in large portions.
  virtual void OnSensorFastData(std::shared_ptr<Sensor>, std::vector<std::shared_ptr<Data>>) {}

  virtual void OnPrestoreReached() {}
  virtual void OnTriggerReached() {}
  // Everything that was asked for has been delivered. The run goes on until it is stopped.
  virtual void OnCompleteCollection() {}
  // The last call of a run. When devices have logged on their own it comes on the loop.
  virtual void OnCollectionEnded() {}

  // A drop, or a gate's event, with what each other sensor measured then: null where nothing.
  virtual void OnDropCountingData(std::shared_ptr<Sensor>, std::shared_ptr<Data>,
                                  const std::vector<SensorData>& /*others*/) {}
  virtual void OnDigitalEventData(std::shared_ptr<Sensor>, std::shared_ptr<Data>,
                                  const std::vector<SensorData>& /*others*/) {}

  virtual void OnFullSpectrumData(std::shared_ptr<Sensor>, std::shared_ptr<Data>) {}
  // The answer to a keep. Sensors that had no value in time are missing.
  virtual void OnKeepDataReady(const std::map<int, std::shared_ptr<Data>>& /*bySensorId*/) {}

  // Between these two, a column that changes again and again is reported once.
  virtual void EnableUpdateCaching() {}
  virtual void FlushUpdateCaches() {}

 protected:
  ~DataCollectionDelegate() = default;
};

}  // namespace qor
