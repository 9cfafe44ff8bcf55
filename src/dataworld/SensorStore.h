#pragma once

#include <memory>

#include "src/dataworld/DataStore.h"
#include "src/platform/Mutex.h"

namespace qor {

class Data;
class Sensor;

// The measurements of one sensor in one data set, in the sensor's active unit. A column whose
// sensor is not there keeps its numbers.
class SensorStore : public DataStoreT<double> {
 public:
  SensorStore(StoreCollection& dataSet, uint32_t columnId, const _QorUdmDatacolumnInfo& info,
              uint32_t siblingColumnId, bool before, std::shared_ptr<Sensor> sensor,
              uint32_t sensorId);
  SensorStore(const SensorStore& other, uint32_t columnId, StoreCollection& dataSet);

  // The sensor's id in the document; it names the column of a sensor.
  uint32_t GetSensorId() const { return mSensorId; }

  // May be null. Any thread.
  std::shared_ptr<Sensor> GetSensor() const EXCLUDES(mSensorMutex);
  void SetSensor(std::shared_ptr<Sensor> sensor) EXCLUDES(mSensorMutex);

  // Brings unit, precision, range and the like of the group in line with the sensor. `info` (may be
  // null) has the last word about what it fills.
  void UpdateGroup(const _QorUdmDatacolumnInfo* info);

  // Changes the sensor's unit.
  void SetUnit(const std::string& unit, bool force) override;

  // Measurements are converted into the active unit. A sensor that gives a single value fills
  // row 0 only and refuses the rest with a warning.
  uint32_t AppendData(const std::shared_ptr<Data>& data);
  uint32_t AddValue(double value) override;
  using DataStoreT<double>::AddValue;
  bool SetData(uint32_t row, const std::shared_ptr<Data>& data, bool quiet = false);

  // Converts values from the sensor's base unit, in place.
  void ConvertToActiveUnit(std::span<double> values) const;

  // Writes a run of cells and converts the caller's values in place.
  bool SetData(uint32_t row, double* values, uint32_t count);

  // For a value that is in the column's unit already.
  bool SetConvertedData(uint32_t row, const std::shared_ptr<Data>& data);

  // Notes in the document which device logged the values on its own; false when none did.
  bool UpdateOfflineOriginData(const Sensor& sensor);

  std::shared_ptr<DataStore> Clone(uint32_t columnId, StoreCollection& dataSet) const override;

 private:
  bool HoldsSingleValue() const;
  void WarnAboutSingleValue() const;

  const uint32_t mSensorId;
  mutable Mutex mSensorMutex;
  std::shared_ptr<Sensor> mSensor GUARDED_BY(mSensorMutex);
};

// The one number that a measurement stands for: its calibrated value, or the mean of a spectrum
// around the chosen wavelength.
double ValueOf(const Data& data);

}  // namespace qor
