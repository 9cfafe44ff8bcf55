#pragma once

#include <memory>

#include "src/collection/DeviceManagerDelegate.h"
#include "src/platform/DelegateSlot.h"

namespace qor {

// The register of the devices that the client can see. There are no drivers yet that could report
// any.
class DeviceManager {
 public:
  static DeviceManager* Instance();

  // Forgets all known devices.
  void Reset();

  // Tells the delegate that Bluetooth can be used. Always true.
  bool SetupBluetoothAdapter();

  void SetDelegate(std::weak_ptr<DeviceManagerDelegate> delegate) {
    mDelegate.Set(std::move(delegate));
  }

 private:
  DelegateSlot<DeviceManagerDelegate> mDelegate;
};

}  // namespace qor
