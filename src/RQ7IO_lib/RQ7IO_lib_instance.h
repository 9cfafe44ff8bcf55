#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "src/RQ7IO_lib/CRQ7IODevice.h"
#include "src/platform/Mutex.h"

namespace RQ7IO_sdk {

// The library between RQ7IO_Init and RQ7IO_Uninit: the devices that are open and the snapshots that
// are. A handle is an address, and is only ever compared until it has been found here; whoever
// finds something shares it, so nothing is freed under a function that runs. Any thread.
class RQ7IO_lib_instance {
 public:
  using Snapshot = std::vector<std::string>;  // names of devices

  // Makes the instance, unless there is one.
  static RQ7IO_lib_instance* Init(bool bluetooth);

  // Closes its devices and ends it; false unless `handle` is the instance.
  static bool Uninit(const void* handle);

  // Null when there is none, and for the second when `handle` is something else.
  static std::shared_ptr<RQ7IO_lib_instance> Current();
  static std::shared_ptr<RQ7IO_lib_instance> Find(const void* handle);

  explicit RQ7IO_lib_instance(bool bluetooth) : mBluetooth(bluetooth) {}

  // Lists a new device, gives it its id and starts its thread. Null when its port is open already.
  CRQ7IODevice* OpenDevice(const GPortRef& port, CRQ7IODevice::Options options,
                           CRQ7IODevice::Manager manager) EXCLUDES(mMutex);

  // Ends the device's thread, takes it off the list and tells its callback.
  void CloseDevice(CRQ7IODevice& device) EXCLUDES(mMutex);

  std::shared_ptr<CRQ7IODevice> FindDevice(const void* handle) const EXCLUDES(mMutex);
  CRQ7IODevice* FindDeviceById(uint32_t id) const EXCLUDES(mMutex);

  Snapshot* AddSnapshot(Snapshot names) EXCLUDES(mMutex);
  std::optional<std::string> SnapshotEntry(const void* handle, size_t index) const EXCLUDES(mMutex);
  bool RemoveSnapshot(const void* handle) EXCLUDES(mMutex);

 private:
  void CloseAllDevices() EXCLUDES(mMutex);
  void Unlist(const CRQ7IODevice& device) EXCLUDES(mMutex);

  const bool mBluetooth;
  mutable qor::Mutex mMutex;
  std::vector<std::shared_ptr<CRQ7IODevice>> mDevices GUARDED_BY(mMutex);
  std::vector<std::unique_ptr<Snapshot>> mSnapshots GUARDED_BY(mMutex);
  uint32_t mNextDeviceId GUARDED_BY(mMutex) = 1;
  bool mEnding GUARDED_BY(mMutex) = false;
};

// An open device for the length of one flat function: found by its handle, kept alive and locked.
// False when it isn't open, or another thread had it for all of `waitMs`.
class LockedDevice {
 public:
  explicit LockedDevice(const void* handle, int waitMs = 1);
  ~LockedDevice();
  LockedDevice(const LockedDevice&) = delete;
  LockedDevice& operator=(const LockedDevice&) = delete;

  explicit operator bool() const { return mDevice != nullptr; }
  CRQ7IODevice& operator*() const { return *mDevice; }
  CRQ7IODevice* operator->() const { return mDevice.get(); }

 private:
  std::shared_ptr<CRQ7IODevice> mDevice;
};

}  // namespace RQ7IO_sdk
