// The register of all devices, and how a device ends.

#include <algorithm>
#include <chrono>
#include <future>
#include <list>

#include "src/devices/Contained.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceRunner.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// An entry outlasts its device's last owner until the device is disconnected.
struct Entry {
  const Device* address;
  const DeviceInterface* driver;
  std::weak_ptr<Device> device;
};

struct Registry {
  Mutex mutex;
  Condition entryRemoved;
  std::vector<Entry> entries GUARDED_BY(mutex);
  // Each is a thread that deletes a device which lost its last owner on its own thread.
  std::list<std::future<void>> deletions GUARDED_BY(mutex);
};

// Such a thread may end the driver too, which must not wait for it in turn.
thread_local bool tIsDeleting = false;

Registry& GetRegistry() {
  static Registry* const registry = new Registry();
  return *registry;
}

std::vector<std::shared_ptr<Device>> GetDevicesOf(const DeviceInterface& driver) {
  std::vector<std::shared_ptr<Device>> devices;
  Registry& registry = GetRegistry();
  MutexLock lock(registry.mutex);
  for (const Entry& entry : registry.entries)
    if (auto device = entry.driver == &driver ? entry.device.lock() : nullptr)
      devices.push_back(std::move(device));
  return devices;
}

void AwaitDeletionsOf(const DeviceInterface& driver) {
  const auto isEnding = [&](const Entry& entry) {
    return entry.driver == &driver && entry.device.expired();
  };
  std::list<std::future<void>> deletions;  // joined after the lock is released
  Registry& registry = GetRegistry();
  MutexLock lock(registry.mutex);
  while (std::ranges::any_of(registry.entries, isEnding)) registry.entryRemoved.Wait(lock);
  deletions.swap(registry.deletions);
}

}  // namespace

void Device::Register(const std::shared_ptr<Device>& device) {
  Registry& registry = GetRegistry();
  MutexLock lock(registry.mutex);
  registry.entries.push_back({device.get(), &device->mInterface, device});
}

std::shared_ptr<Device> Device::LookupDevicePtr(Device* device) {
  Registry& registry = GetRegistry();
  MutexLock lock(registry.mutex);
  const auto found = std::ranges::find(registry.entries, device, &Entry::address);
  return found != registry.entries.end() ? found->device.lock() : nullptr;
}

void Device::Destroy(Device* device) {
  Registry& registry = GetRegistry();
  // A device's thread can't join itself, and two of them must not wait for each other.
  if (BorrowingThread::IsCurrent()) {
    MutexLock lock(registry.mutex);
    registry.deletions.remove_if([](const std::future<void>& deletion) {
      return deletion.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    registry.deletions.push_back(std::async(std::launch::async, [device] {
      tIsDeleting = true;
      Destroy(device);
    }));
    return;
  }

  if (device->GetState() != DeviceState::DISCONNECTED)
    Log("Device::~Device - Device not disconnected, forcing disconnect");
  device->mRunner->Disconnect();
  device->mRunner->AwaitThreadEnd();
  {
    MutexLock lock(registry.mutex);
    std::erase_if(registry.entries,
                  [device](const Entry& entry) { return entry.address == device; });
    registry.entryRemoved.NotifyAll();
  }
  delete device;
}

void Device::AwaitNamesakes() const {
  for (const auto& other : GetDevicesOf(mInterface))
    if (other.get() != this && other->GetName() == GetName() &&
        other->GetState() == DeviceState::DISCONNECTING)
      other->mRunner->AwaitThreadEnd();
}

void Device::DisconnectAllOf(const DeviceInterface& driver) {
  for (const auto& device : GetDevicesOf(driver)) {
    Contained("DisconnectAllDevices", [&] { return device->Disconnect(true); });
    device->mRunner->AwaitThreadEnd();
  }
  if (!BorrowingThread::IsCurrent() && !tIsDeleting) AwaitDeletionsOf(driver);
}

}  // namespace qor
