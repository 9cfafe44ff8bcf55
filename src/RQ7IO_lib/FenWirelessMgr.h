#pragma once

// The manager thread of the older wireless sensors and of heart-rate monitors.

namespace RQ7IO_sdk {

class CRQ7IODevice;

// A CRQ7IODevice::Manager. These devices have no command channel and can't be asked who they are,
// so the thread gives them a fixed identity with one channel, and answers five commands in their
// place by reading and writing characteristics: status, start, stop, and setting and getting the
// period. Every other command fails. A command that fails or times out doesn't end the device; a
// lost link does, and so do 8 s of silence from a monitor that has been heard.
void blueRQ7DeviceMgrCallback(CRQ7IODevice& device);

}  // namespace RQ7IO_sdk
