#pragma once

#include "src/devices/DeviceTypes.h"

namespace qor {

class Device;

// Hears a device's errors, on the thread that met them and with no lock held. It may clear the
// error from inside the call, so that the next one is reported too.
class DeviceDelegate {
 public:
  virtual void OnDeviceError(Device& device, DeviceError error) = 0;

 protected:
  ~DeviceDelegate() = default;
};

}  // namespace qor
