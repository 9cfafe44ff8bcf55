#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "src/collection/DeviceManagerDelegate.h"
#include "src/platform/Mutex.h"

namespace qor {

class Device;

// A wireless device that the client can see. Its address names it.
struct BluetoothDeviceDesc {
  int32_t id = 0;
  std::string deviceName;
  std::string address;
  int32_t rssi = 0;
  bool connectable = false;
  std::string state = "disconnected";
  std::shared_ptr<Device> device;
};

// The same for a device on a cable; its name names it.
struct UsbDeviceDesc {
  int32_t id = 0;
  std::string deviceName;
  std::shared_ptr<Device> device;
};

// The register of the devices that the client can see, one for the process. There are no drivers
// yet that could report any. Any thread.
class DeviceManager {
 public:
  static DeviceManager* Instance();

  // Forgets all known devices.
  void Reset() EXCLUDES(mMutex);

  // Tells the delegate that Bluetooth can be used. Always true.
  bool SetupBluetoothAdapter();

  // The newest of the observers that are alive hears what happens. When it leaves, the one before
  // it takes over, so that closing one experiment doesn't deafen another.
  void AddDelegate(const std::shared_ptr<DeviceManagerDelegate>& delegate) EXCLUDES(mMutex);
  void RemoveDelegate(const DeviceManagerDelegate& delegate) EXCLUDES(mMutex);
  std::shared_ptr<DeviceManagerDelegate> GetDelegate() const EXCLUDES(mMutex);

  // Asks a device to keep its settings. False without such a device, so always for now.
  bool SavePreferences(int32_t deviceId);

  std::vector<BluetoothDeviceDesc> GetBluetoothDevices() const EXCLUDES(mMutex);
  std::vector<UsbDeviceDesc> GetUsbDevices() const EXCLUDES(mMutex);

 private:
  struct Observer {
    // Known without asking the weak pointer, which answers nothing any more while its object ends.
    const DeviceManagerDelegate* address;
    std::weak_ptr<DeviceManagerDelegate> delegate;
  };

  mutable Mutex mMutex;
  std::vector<Observer> mObservers GUARDED_BY(mMutex);  // the newest is the last
  std::vector<BluetoothDeviceDesc> mBluetoothDevices GUARDED_BY(mMutex);
  std::vector<UsbDeviceDesc> mUsbDevices GUARDED_BY(mMutex);
};

}  // namespace qor
