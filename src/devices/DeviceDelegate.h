#pragma once

#include "src/devices/DeviceTypes.h"

namespace qor {

class Device;

// Hears what a device has to tell, on the thread that met it and with no lock held.
class DeviceDelegate {
 public:
  // It may clear the error from inside the call, so that the next one is reported too.
  virtual void OnDeviceError(Device& device, DeviceError error) = 0;
  // It no longer logs for the experiment: its run is complete, was stopped, or went away with it.
  virtual void OnLoggingEnded(Device&) {}

 protected:
  ~DeviceDelegate() = default;
};

}  // namespace qor
