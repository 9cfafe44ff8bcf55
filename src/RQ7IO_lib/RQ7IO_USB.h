#pragma once

// The USB layer as the newer library has it: each function of the table under the prefix
// RQ7IO_QOR_.

#include "src/sdk_shared/usb/UsbLayer.h"

namespace RQ7IO_sdk {

namespace usb = sdk_shared::usb;

inline constexpr usb::Layer kUsbLayer(usb::kNewerDialect);

}  // namespace RQ7IO_sdk

namespace sdk_shared::usb {

#pragma GCC visibility push(default)  // the module exports these functions by name
#define USB_FUNCTION(Result, name, parameters, arguments) \
  extern "C" Result RQ7IO_QOR_##name parameters;
#include "src/sdk_shared/usb/UsbFunctions.inc"
#undef USB_FUNCTION
#pragma GCC visibility pop

}  // namespace sdk_shared::usb
