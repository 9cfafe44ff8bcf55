#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

#include "src/devices/DeviceChild.h"
#include "src/platform/Mutex.h"
#include "src/sensors/SensorDDS.h"

namespace qor {

// The one channel of an older USB device. What talks to the hardware is for the thread that has the
// device.
class FenIOChannel : public DeviceChild {
 public:
  explicit FenIOChannel(Device& device);

  // Keeps a loose contact from changing the sensor: unless the port was seen empty lately, a new id
  // must have been read more often than the present one. A failed read, -1, is never valid and
  // doesn't count. For the device's thread.
  bool IsSensorIdValid(int autoId) override;

  // Reads the sensor's memory. Null when it has none, or the record is damaged.
  std::unique_ptr<SensorDDS> GetSensorDDS() const override EXCLUDES(mRecordMutex);
  // A sensor that is chosen by hand has none.
  bool ReadsSensorDDS() const override { return GetManualSensorId() == 0; }
  // What the last read gave. Any thread.
  std::optional<SensorDDS> GetCachedSensorDDS() const EXCLUDES(mRecordMutex);

  bool SetSensorDDS(const std::unique_ptr<SensorDDS>& record) override;
  pp::VarDictionary GetSensorCalibrationSaveParams() override;

  // The library converts raw values by its copy of the record, which follows every sensor number
  // that is read, also a spurious one. This makes it convert for the attached sensor again.
  void RestoreInputRange();

  // Nobody asks for the sensor's id while a run lasts. So after it, two reads of a new one suffice.
  void BeginRun();

  // Behind the last packet of a run nothing comes that would show that it was lost. But where the
  // device has sent at even intervals for a while, it is overdue when the device is silent for
  // longer.
  void NoteArrival();
  bool IsPacketOverdue() const;

 protected:
  // Switches an interface's input to the sensor's range.
  bool Setup(std::shared_ptr<Sensor> sensor) override;

 private:
  bool SelectInputRange(const Sensor& sensor);

  std::deque<int> mSensorIdHistory;
  std::optional<double> mLastArrival;  // in this run, by Clock::Seconds
  int mSilences = 0;                   // between two arrivals
  double mShortestSilence = 0, mLongestSilence = 0;
  std::atomic<uint8_t> mOperationType = 0;  // of the sensor that an interface was set up for

  mutable Mutex mRecordMutex;
  mutable std::optional<SensorDDS> mCachedRecord GUARDED_BY(mRecordMutex);
};

}  // namespace qor
