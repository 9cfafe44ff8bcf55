#pragma once

// The manager threads of the devices that speak packets.

namespace RQ7IO_sdk {

class CRQ7IODevice;

// The whole life of a device on USB, and of one on Bluetooth LE: each a CRQ7IODevice::Manager. It
// opens the transport, identifies the device, reads what the open asks for, reports "success",
// serves commands until the device is closed, and says goodbye. It returns early when the open
// fails; on Bluetooth LE that of a device without channels does.
void genericRQ7DeviceMgrCallback(CRQ7IODevice& device);
void purpleRQ7DeviceMgrCallback(CRQ7IODevice& device);

}  // namespace RQ7IO_sdk
