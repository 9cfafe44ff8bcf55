#pragma once

#include <memory>
#include <optional>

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

  // Row 0 only, for a sensor that gives a single value: the rest is refused with a warning.
  bool CanHold(uint32_t row) const override;

  // Measurements are converted into the active unit.
  uint32_t AppendData(const std::shared_ptr<Data>& data);
  uint32_t AddValue(double value) override;
  using DataStoreT<double>::AddValue;
  bool SetData(uint32_t row, const std::shared_ptr<Data>& data, bool quiet = false);

  // Writes a run of cells and converts the caller's values in place.
  bool SetData(uint32_t row, double* values, uint32_t count);

  // The same without an event, also for a sensor that gives a single value.
  bool SetLoggedData(uint32_t row, std::span<double> values) EXCLUDES(mUnitMutex);

  // Measurements keep to the present unit until TransformValues has converted the cells, whatever
  // unit the sensor takes meanwhile: none of them is converted twice or not at all.
  void HoldUnit() EXCLUDES(mUnitMutex);
  void ReleaseUnit() EXCLUDES(mUnitMutex);
  bool TransformValues(const std::shared_ptr<const Conversion>& from,
                       const std::shared_ptr<const Conversion>& to) override EXCLUDES(mUnitMutex);

  // For a value that is in the column's unit already.
  bool SetConvertedData(uint32_t row, const std::shared_ptr<Data>& data);

  // Notes in the document which device logged the values on its own; false when none did.
  bool UpdateOfflineOriginData(const Sensor& sensor);

  std::shared_ptr<DataStore> Clone(uint32_t columnId, StoreCollection& dataSet) const override;

 private:
  bool HoldsSingleValue() const;
  void WarnAboutSingleValue() const;
  // From the sensor's base unit, in place.
  void ConvertToCellUnit(std::span<double> values) const REQUIRES(mUnitMutex);
  // Converts all values and writes the first `count` of them.
  bool ConvertAndWrite(uint32_t row, std::span<double> values, size_t count, bool quiet)
      EXCLUDES(mUnitMutex);

  // Held while values are converted and written, so that the cells never mix units.
  Mutex mUnitMutex;
  std::optional<std::shared_ptr<const Conversion>> mHeldUnit GUARDED_BY(mUnitMutex);

  const uint32_t mSensorId;
  mutable Mutex mSensorMutex;
  std::shared_ptr<Sensor> mSensor GUARDED_BY(mSensorMutex);
};

// The one number that a measurement stands for: its calibrated value, or the mean of a spectrum
// around the chosen wavelength.
double ValueOf(const Data& data);

}  // namespace qor
