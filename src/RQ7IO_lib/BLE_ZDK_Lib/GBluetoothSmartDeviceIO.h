#pragma once

#include <memory>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GDeviceIO.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterface.h"

namespace RQ7IO_sdk {

// The transport of a device on Bluetooth LE. It doesn't connect: it opens only a peripheral that
// the connection manager has paired, and unpairs that when it closes. A newer device's bytes travel
// through its two blob characteristics; for an older sensor it only holds the interface. The read
// callback runs on the radio's queue.
class GBluetoothSmartDeviceIO final : public GDeviceIO {
 public:
  // The port's location is the peripheral's identifier.
  explicit GBluetoothSmartDeviceIO(const GPortRef& port);
  ~GBluetoothSmartDeviceIO() override;

  // Null unless it is open.
  ZDK::InterfacePtr Interface() const;

  bool OSIsUSBDevice() const override { return false; }

 private:
  struct Connection;

  int OSOpen(GPortRef* port) override;
  int OSClose() override;
  int OSRead(void* buffer, int* length, int timeoutMs) override;
  int OSWrite(const void* bytes, int* length) override;
  int OSClearIO() override { return 0; }
  void InterfaceCommunicationFault();

  std::unique_ptr<Connection> mConnection;  // while open
};

}  // namespace RQ7IO_sdk
