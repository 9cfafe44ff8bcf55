/*
 * Checks what the client says about USB devices and keeps the accepted descriptions in one list
 * for the process. Add searches and inserts under a single lock, so two threads can't both enter
 * the same description. The lookups work on a copy that GetDeviceList takes under the mutex, so
 * their answer may already be outdated when the caller gets it.
 */
#include "src/devices/USBDeviceList.h"

#include <algorithm>
#include <stdexcept>
#include <string>

namespace qor {
namespace {

// The number tells in the log which check it was.
void Require(bool condition, int check) {
  if (!condition)
    throw std::invalid_argument("USBDeviceDesc, " + std::to_string(check) +
                                ": Invalid device description");
}

}  // namespace

USBDeviceDesc::USBDeviceDesc(const pp::Var& value) {
  constexpr const char* kKeys[] = {"deviceId", "vendorId", "productId"};
  Require(value.is_dictionary(), 27);
  const pp::VarDictionary description(value);
  // Presence is checked for all keys before any type, so a missing id fails with 38 even if
  // another id has the wrong type, which alone gives 51.
  for (const char* key : kKeys) Require(description.HasKey(key), 38);
  for (const char* key : kKeys) Require(description.Get(key).is_int(), 51);
  deviceId = description.Get("deviceId").AsInt();
  vendorId = description.Get("vendorId").AsInt();
  productId = description.Get("productId").AsInt();
}

USBDeviceList* USBDeviceList::Instance() {
  // Never deleted, so threads that outlast main can still use the list.
  static USBDeviceList* const list = new USBDeviceList();
  return list;
}

bool USBDeviceList::Add(USBDeviceDesc device) {
  MutexLock lock(mMutex);
  // Equality covers all three ids: the same deviceId with another productId becomes a second
  // entry.
  if (std::ranges::find(mDevices, device) != mDevices.end()) return false;
  mDevices.push_back(device);
  return true;
}

bool USBDeviceList::Remove(USBDeviceDesc device) {
  MutexLock lock(mMutex);
  return std::erase(mDevices, device) > 0;
}

void USBDeviceList::Clear() {
  MutexLock lock(mMutex);
  mDevices.clear();
}

std::vector<USBDeviceDesc> USBDeviceList::GetDeviceList() const {
  MutexLock lock(mMutex);
  return mDevices;
}

bool USBDeviceList::DeviceExists(USBDeviceDesc device) const {
  return std::ranges::count(GetDeviceList(), device) > 0;
}

bool USBDeviceList::Get(int32_t deviceId, USBDeviceDesc& device) const {
  const auto devices = GetDeviceList();
  const auto found = std::ranges::find(devices, deviceId, &USBDeviceDesc::deviceId);
  if (found == devices.end()) return false;
  device = *found;
  return true;
}

std::vector<USBDeviceDesc> USBDeviceList::GetDevices(const std::vector<USBVidPid>& kinds) const {
  const auto devices = GetDeviceList();
  std::vector<USBDeviceDesc> found;
  // Kinds form the outer loop, which groups the result by kind; a kind passed twice yields its
  // devices twice.
  for (const USBVidPid& kind : kinds)
    for (const USBDeviceDesc& device : devices)
      if (device.vendorId == kind.vendorId && device.productId == kind.productId)
        found.push_back(device);
  return found;
}

}  // namespace qor
