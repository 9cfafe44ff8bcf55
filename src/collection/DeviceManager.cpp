#include "src/collection/DeviceManager.h"

#include "src/host/Logger.h"

namespace qor {

DeviceManager* DeviceManager::Instance() {
  static DeviceManager* const manager = new DeviceManager();
  return manager;
}

void DeviceManager::Reset() {
  std::vector<BluetoothDeviceDesc> bluetoothDevices;  // released after the lock
  std::vector<UsbDeviceDesc> usbDevices;
  MutexLock lock(mMutex);
  bluetoothDevices.swap(mBluetoothDevices);
  usbDevices.swap(mUsbDevices);
}

bool DeviceManager::SetupBluetoothAdapter() {
  if (const auto delegate = GetDelegate()) delegate->OnBluetoothAvailable(true);
  return true;
}

void DeviceManager::AddDelegate(const std::shared_ptr<DeviceManagerDelegate>& delegate) {
  if (!delegate) return;
  RemoveDelegate(*delegate);
  MutexLock lock(mMutex);
  mObservers.push_back({delegate.get(), delegate});
}

void DeviceManager::RemoveDelegate(const DeviceManagerDelegate& delegate) {
  MutexLock lock(mMutex);
  std::erase_if(mObservers,
                [&](const Observer& observer) { return observer.address == &delegate; });
}

std::shared_ptr<DeviceManagerDelegate> DeviceManager::GetDelegate() const {
  MutexLock lock(mMutex);
  for (auto observer = mObservers.rbegin(); observer != mObservers.rend(); ++observer)
    if (auto delegate = observer->delegate.lock()) return delegate;
  return nullptr;
}

bool DeviceManager::SavePreferences(int32_t deviceId) {
  Log("No device %d to save preferences of", deviceId);
  return false;
}

std::vector<BluetoothDeviceDesc> DeviceManager::GetBluetoothDevices() const {
  MutexLock lock(mMutex);
  return mBluetoothDevices;
}

std::vector<UsbDeviceDesc> DeviceManager::GetUsbDevices() const {
  MutexLock lock(mMutex);
  return mUsbDevices;
}

}  // namespace qor
