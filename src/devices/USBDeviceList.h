#pragma once

#include <cstdint>
#include <vector>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

struct USBVidPid {
  int32_t vendorId = 0;
  int32_t productId = 0;
};

// A device on a cable, as somebody outside the drivers has described it.
struct USBDeviceDesc {
  constexpr USBDeviceDesc() = default;
  constexpr USBDeviceDesc(int32_t device, int32_t vendor, int32_t product)
      : deviceId(device), vendorId(vendor), productId(product) {}
  // Needs the three ids as integers, else throws std::invalid_argument.
  explicit USBDeviceDesc(const pp::Var& value);

  bool operator==(const USBDeviceDesc&) const = default;

  int32_t deviceId = 0;  // given by whoever reports the device
  int32_t vendorId = 0;
  int32_t productId = 0;
};

// The entry that makes the simple simulated device appear.
inline constexpr USBDeviceDesc kSoftDeviceDesc(666, 666, 666);

// The descriptions that the client has reported, in that order and each once; one list for the
// process. It opens and owns no device. Any thread.
class USBDeviceList {
 public:
  static USBDeviceList* Instance();

  // False when that changes nothing.
  bool Add(USBDeviceDesc device) EXCLUDES(mMutex);
  bool Remove(USBDeviceDesc device) EXCLUDES(mMutex);

  std::vector<USBDeviceDesc> GetDeviceList() const EXCLUDES(mMutex);

  // The entries of each kind in turn.
  std::vector<USBDeviceDesc> GetDevices(const std::vector<USBVidPid>& kinds) const;
  std::vector<USBDeviceDesc> GetDevices(int32_t vendorId, int32_t productId) const {
    return GetDevices({USBVidPid{vendorId, productId}});
  }

  // ---- offered, but not called here

  void Clear() EXCLUDES(mMutex);
  bool DeviceExists(USBDeviceDesc device) const;
  // The first with this id; `device` is written only when there is one.
  bool Get(int32_t deviceId, USBDeviceDesc& device) const;

 private:
  mutable Mutex mMutex;
  std::vector<USBDeviceDesc> mDevices GUARDED_BY(mMutex);
};

}  // namespace qor
