#pragma once

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BluetoothSmartInterface.h"

namespace RQ7IO_sdk::ZDK {

// A newer device on the radio. The interface only makes sure of the two characteristics that carry
// its packets; GBluetoothSmartDeviceIO uses them.
class RQ7IO_WirelessInterface : public BluetoothSmartInterface {
 public:
  using BluetoothSmartInterface::BluetoothSmartInterface;

  // Takes any device with exactly 5 bytes of maker's data: register it last.
  static const HWInterfaceFactory* Factory();

  HWInterfaceType Type() const override { return HWInterfaceType::kNewerDevice; }
  std::string UserDisplayableModelName() const override { return "RQ7IO Wireless"; }

 private:
  void RegisterCharacteristics() override;
};

}  // namespace RQ7IO_sdk::ZDK
