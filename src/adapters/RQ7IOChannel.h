#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "src/devices/DeviceChild.h"
#include "src/platform/Mutex.h"

namespace qor {

class DeviceRQ7IO;

// One channel of a device of the newer family. Its number is also the library's, and that of its
// bit in the masks. It outlasts a connection.
class RQ7IOChannel final : public DeviceChild {
 public:
  // This sensor is looked up in the sensor map, not the device's, and its clock doesn't start at 0.
  static constexpr int kSensorIdentifiedById = 322;

  // What the device says of the channel at each connection.
  struct Hardware {
    std::string description;
    std::string unit;
    double typicalPeriod = 0;    // seconds
    uint32_t exclusiveMask = 0;  // the channels that can't measure beside this one
  };

  RQ7IOChannel(DeviceRQ7IO& device, const std::string& name, int number, int sensorId,
               uint8_t numericType, bool enabled);

  Hardware GetHardware() const EXCLUDES(mHardwareMutex);
  void SetHardware(Hardware hardware) EXCLUDES(mHardwareMutex);
  int GetHardwareSensorId() const { return mHardwareSensorId; }
  bool IsReal64() const;

  bool IsHXL() const override { return true; }
  std::string GetSensorUnit() const override { return GetHardware().unit; }

  // Enabling it disables the channels that it excludes.
  void SetChannelEnabled(bool enabled) override;

  // From the device's map, which is read for it once. Null while the channel is disabled.
  std::shared_ptr<SensorInfo> GetSensorInfo() override EXCLUDES(mInfoMutex);

  // ---- for the thread that has the device

  // Makes the next sample the first of a run, whose period is the one that the device reports, or
  // else the one that was asked for. False when the device reports none.
  bool BeginRunAtDevicesPeriod(double askedFor);
  bool PrepareForCollection() override;

  // Take up to `max` samples out of the library, and answer how many; negative on failure.
  int ReadSamples(double* values, long long* times, int max);
  int ReadSamples(int* counts, long long* times, int max);
  int CountWaitingSamples() const;

  // Both make no record without a sensor. Outside a collection a counting sensor's counts add up;
  // inside one, a gate's state at time 0 is no event and is dropped.
  int ProcessMeasurements(std::shared_ptr<Data>* records, const int* counts, const long long* times,
                          int count) override;
  int ProcessMeasurements(std::shared_ptr<Data>* records, const double* values,
                          const long long* times, int count) override;

  // ---- offered, but not called here

  bool IsInt32() const;

 private:
  // In seconds.
  double TimeOf(long long ticks) const;
  // What is taken off the times of a batch that begins at `firstTime`, in seconds.
  double TimeOrigin(long long firstTime);

  const int mHardwareSensorId;
  const uint8_t mNumericType;
  double mRunningCount = 0;
  double mTimeScale = 1;  // from the device's seconds to the run's

  mutable Mutex mHardwareMutex;
  Hardware mHardware GUARDED_BY(mHardwareMutex);
  Mutex mInfoMutex;  // so that two threads don't each make an entry
};

}  // namespace qor
