#pragma once

#include <cstdlib>
#include <memory>

#include "src/platform/BleHost.h"
#include "src/platform/UsbHost.h"

namespace qor {

// The machine's USB, through libusb. Where it has none, the lists are empty.
std::shared_ptr<UsbHost> MakeLibusbHost();

// The machine's radio, through BlueZ on the system bus. Without a bus, the daemon or an adapter
// that is powered, the radio is off; it comes on when they appear.
std::shared_ptr<BleHost> MakeBluezHost();

// With the environment variable QOR_NO_HARDWARE set, both hosts act as on a machine without USB and
// without a bus. That keeps tests away from whatever is plugged in where they run.
inline bool IsHardwareOff() {
  return std::getenv("QOR_NO_HARDWARE") != nullptr;
}

}  // namespace qor
