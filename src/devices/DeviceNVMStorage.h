#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "src/devices/ExperimentCache.h"

namespace qor {

class Device;
class Sensor;
struct TimeGraphParams;

// The settings with which a device began to log on its own: calibrations, units, reversals and the
// run's length. They travel with the run in the device's memory, so that it means the same when it
// is read back. A plain value.
//
// The packed form, little-endian:
//   u16 0xF0E1, u16 version, u32 size, u32 channel mask, u32 flags, u64 start, f32 duration,
//   u8 time unit, 3 zeros;
//   for each channel of the mask: f32 offset, f32 slope, u32 flags, u8 conversion, 3 zeros;
//   the CRC-32 of all that.
class DeviceNVMStorage {
 public:
  using Flags = uint32_t;
  static constexpr Flags kRemoteLogging = 1;

  // Both throw std::runtime_error, and set the device's offline start time when they don't.

  // The device's settings as they are now. Its channel numbers must be below 32.
  DeviceNVMStorage(const std::shared_ptr<Device>& device, Flags flags);
  // Reads the packed form; what follows it is ignored. The device may be null.
  DeviceNVMStorage(const std::shared_ptr<Device>& device, const std::vector<unsigned char>& bytes);

  // Whether the bytes are the beginning of a packed record, but not all of it.
  static bool NeedsMoreData(const std::vector<unsigned char>& bytes);

  // The packed form.
  std::vector<unsigned char> NvmData() const;
  Flags GetFlags() const { return mFlags; }
  void DebugInfo() const;

  // Gives the sensors of the newer family, on the channels of the mask, their settings back. True
  // when all of that worked. On the experiment's loop.
  bool ApplyToSensors(const std::shared_ptr<Device>& device, uint32_t channelMask) const;
  // Always true.
  bool ApplyToTimeParams(TimeGraphParams& params) const;

 private:
  static constexpr int kChannels = 32;

  struct Entry {
    float offset = 0.0f;
    float slope = 1.0f;
    uint32_t flags = 0;
    uint8_t conversion = 0;
  };

  bool HasEntry(int channel) const;
  static bool ApplyCalibration(const Entry& entry, Sensor& sensor);

  uint16_t mVersion = 1;
  uint32_t mChannelMask = 0;
  Flags mFlags = 0;
  uint64_t mStartTime = 0;  // milliseconds since 1970
  float mDuration = 0.0f;
  uint8_t mTimeUnit = 0;
  std::array<Entry, kChannels> mEntries;  // by channel number
};

// The record of a device that has no memory for it, kept with the experiment instead.
class DeviceNVMStorageCache : public ExperimentCache {
 public:
  DeviceNVMStorageCache(const std::shared_ptr<Device>& device, DeviceNVMStorage::Flags flags);

  static std::string MakeId(const std::shared_ptr<Device>& device);
  std::string Id() const override { return mId; }
  const DeviceNVMStorage& GetStorage() const { return mStorage; }

 private:
  const DeviceNVMStorage mStorage;
  const std::string mId;
};

}  // namespace qor
