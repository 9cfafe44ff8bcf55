#pragma once

namespace qor {

struct BluetoothDeviceDesc;
struct UsbDeviceDesc;

// Hears which devices are known, on the thread where it happens. The device manager holds one,
// weakly.
class DeviceManagerDelegate {
 public:
  virtual void OnBluetoothAvailable(bool) {}
  virtual void OnBluetoothDeviceAdded(const BluetoothDeviceDesc&) {}
  virtual void OnBluetoothDeviceRemoved(const BluetoothDeviceDesc&) {}
  virtual void OnBluetoothDeviceUpdated(const BluetoothDeviceDesc&) {}
  virtual void OnUsbDeviceAdded(const UsbDeviceDesc&) {}
  virtual void OnUsbDeviceRemoved(const UsbDeviceDesc&) {}
  virtual void OnUsbDeviceUpdated(const UsbDeviceDesc&) {}

 protected:
  ~DeviceManagerDelegate() = default;
};

}  // namespace qor
