#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterfaceConnectionManager.h"

namespace RQ7IO_sdk {

class CRQ7IODevice;

// The radio link of an open device, for as long as its manager thread lives. However that ends, the
// transport is closed, the peripheral is disconnected, and the central forgets it: the device can
// be opened again after its next advertisement.
class WirelessConnection {
 public:
  explicit WirelessConnection(CRQ7IODevice& device);
  ~WirelessConnection();
  WirelessConnection(const WirelessConnection&) = delete;
  WirelessConnection& operator=(const WirelessConnection&) = delete;

  // Pairs the peripheral and opens the source's transport. False when either fails, when another
  // open device has the peripheral, or when this one is closed meanwhile.
  bool Open();

  // After Open has succeeded.
  ZDK::BLEPeripheral& Peripheral() const { return *mPeripheral; }

 private:
  std::optional<ZDK::ZDKResult> Pair();

  CRQ7IODevice& mDevice;
  const bool mSpeaksPackets;  // the two kinds word their trace lines differently
  const std::shared_ptr<ZDK::HWInterfaceConnectionManager> mManager;
  ZDK::PeripheralPtr mPeripheral;  // null unless it is this device's
  std::optional<std::stop_callback<std::function<void()>>> mEndWaitsOnClose;
};

}  // namespace RQ7IO_sdk
