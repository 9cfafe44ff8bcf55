#pragma once

// The manager threads of the devices that speak packets.

namespace RQ7IO_sdk {

class CRQ7IODevice;

// The whole life of a device on USB: a CRQ7IODevice::Manager.
void genericRQ7DeviceMgrCallback(CRQ7IODevice& device);

// What is the same on every transport, once the source has opened it: identifies the device, reads
// what the open asks for, reports "success", serves commands until the device is closed, and says
// goodbye. Returns early when the open fails; on Bluetooth LE a device without channels does.
void ServeBlobDevice(CRQ7IODevice& device);

}  // namespace RQ7IO_sdk
