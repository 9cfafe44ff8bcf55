#pragma once

namespace qor {

// Makes the open experiments and the device manager the DeviceHost of all devices.
void InstallDeviceHost();

}  // namespace qor
