#pragma once

namespace qor {

// Makes the experiment that has the devices, and the device manager, the DeviceHost of all devices.
void InstallDeviceHost();

}  // namespace qor
