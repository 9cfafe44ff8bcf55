#include "src/RQ7IO_lib/RQ7IO_lib_instance.h"

#include <algorithm>

#include "src/RQ7IO_lib/TraceFormat.h"
#include "src/RQ7IO_lib/Wireless.h"

namespace RQ7IO_sdk {
namespace {

// How long Uninit lets another thread finish with a device before it closes it all the same.
constexpr int kGraceMs = 500;

struct Holder {
  qor::Mutex lifeMutex;  // held through a whole Init or Uninit
  qor::Mutex mutex;
  std::shared_ptr<RQ7IO_lib_instance> instance GUARDED_BY(mutex);
};

Holder& TheHolder() {
  static Holder* const holder = new Holder;
  return *holder;
}

void SetCurrent(std::shared_ptr<RQ7IO_lib_instance> instance) {
  Holder& holder = TheHolder();
  qor::MutexLock lock(holder.mutex);
  holder.instance.swap(instance);
}

}  // namespace

RQ7IO_lib_instance* RQ7IO_lib_instance::Init(bool bluetooth) {
  qor::MutexLock life(TheHolder().lifeMutex);
  if (!Current()) {
    if (bluetooth) StartWireless();
    SetCurrent(std::make_shared<RQ7IO_lib_instance>(bluetooth));
  }
  return Current().get();
}

bool RQ7IO_lib_instance::Uninit(const void* handle) {
  qor::MutexLock life(TheHolder().lifeMutex);
  const auto instance = Find(handle);
  if (!instance) return false;
  instance->CloseAllDevices();
  if (instance->mBluetooth) StopWireless();
  SetCurrent(nullptr);
  return true;
}

std::shared_ptr<RQ7IO_lib_instance> RQ7IO_lib_instance::Current() {
  Holder& holder = TheHolder();
  qor::MutexLock lock(holder.mutex);
  return holder.instance;
}

std::shared_ptr<RQ7IO_lib_instance> RQ7IO_lib_instance::Find(const void* handle) {
  auto instance = Current();
  return instance.get() == handle ? instance : nullptr;
}

CRQ7IODevice* RQ7IO_lib_instance::OpenDevice(const GPortRef& port, CRQ7IODevice::Options options,
                                             CRQ7IODevice::Manager manager) {
  qor::MutexLock lock(mMutex);
  const auto isThisPort = [&](const auto& open) { return port == *open; };
  if (mEnding || std::any_of(mDevices.begin(), mDevices.end(), isThisPort)) return nullptr;
  options.deviceId = mNextDeviceId++;
  const auto device = mDevices.emplace_back(std::make_shared<CRQ7IODevice>(port, options));
  lock.Unlock();

  RQ7IO_TRACE(7, "RQ7IO_Device_Open(%s)", port.displayName.c_str());
  if (device->Start(manager)) return device.get();
  Unlist(*device);
  return nullptr;
}

void RQ7IO_lib_instance::CloseDevice(CRQ7IODevice& device) {
  RQ7IO_TRACE(7, "RQ7IO_Device_Close(%s)", device.displayName.c_str());
  if (!device.Stop()) return;
  Unlist(device);
  constexpr uint8_t kClosed[] = {RQ7IO_NOTIFICATION_OPEN_STATUS, RQ7IO_DEVICE_OPEN_STATUS_CLOSED};
  device.Notify(kClosed);
}

void RQ7IO_lib_instance::CloseAllDevices() {
  qor::MutexLock lock(mMutex);
  mEnding = true;
  const auto devices = mDevices;
  lock.Unlock();
  for (const auto& device : devices) {
    const OwnedLockHold hold(device->DeviceLock(), kGraceMs);
    CloseDevice(*device);
  }
}

// The caller shares the device, so it doesn't end under the lock.
void RQ7IO_lib_instance::Unlist(const CRQ7IODevice& device) {
  qor::MutexLock lock(mMutex);
  std::erase_if(mDevices, [&](const auto& open) { return open.get() == &device; });
}

std::shared_ptr<CRQ7IODevice> RQ7IO_lib_instance::FindDevice(const void* handle) const {
  qor::MutexLock lock(mMutex);
  for (const auto& device : mDevices) {
    if (device.get() == handle) return device;
  }
  return nullptr;
}

CRQ7IODevice* RQ7IO_lib_instance::FindDeviceById(uint32_t id) const {
  qor::MutexLock lock(mMutex);
  for (const auto& device : mDevices) {
    if (device->GetOptions().deviceId == id) return device.get();
  }
  return nullptr;
}

RQ7IO_lib_instance::Snapshot* RQ7IO_lib_instance::AddSnapshot(Snapshot names) {
  qor::MutexLock lock(mMutex);
  return mSnapshots.emplace_back(std::make_unique<Snapshot>(std::move(names))).get();
}

std::optional<std::string> RQ7IO_lib_instance::SnapshotEntry(const void* handle,
                                                             size_t index) const {
  qor::MutexLock lock(mMutex);
  for (const auto& snapshot : mSnapshots) {
    if (snapshot.get() == handle && index < snapshot->size()) return (*snapshot)[index];
  }
  return std::nullopt;
}

bool RQ7IO_lib_instance::RemoveSnapshot(const void* handle) {
  qor::MutexLock lock(mMutex);
  return std::erase_if(mSnapshots, [&](const auto& open) { return open.get() == handle; }) != 0;
}

LockedDevice::LockedDevice(const void* handle, int waitMs) {
  const auto instance = RQ7IO_lib_instance::Current();
  auto device = instance ? instance->FindDevice(handle) : nullptr;
  if (!device || !device->DeviceLock().TryLock(waitMs)) return;
  if (device->AbortRequested()) {  // closed while this thread waited
    device->DeviceLock().Unlock();
    return;
  }
  mDevice = std::move(device);
}

LockedDevice::~LockedDevice() {
  if (mDevice) mDevice->DeviceLock().Unlock();
}

}  // namespace RQ7IO_sdk
