#pragma once

// The USB layer as the newer library has it: each function of the table under the prefix
// RQ7IO_QOR_.

#include "src/sdk_shared/usb/UsbLayer.h"

namespace RQ7IO_sdk {

namespace usb = sdk_shared::usb;

inline constexpr usb::Layer kUsbLayer(usb::kNewerDialect);

}  // namespace RQ7IO_sdk

namespace sdk_shared::usb {

#define USB_FUNCTION(Result, name, parameters, arguments) \
  inline Result RQ7IO_QOR_##name parameters {             \
    return RQ7IO_sdk::kUsbLayer.name arguments;           \
  }
#include "src/sdk_shared/usb/UsbFunctions.inc"
#undef USB_FUNCTION

}  // namespace sdk_shared::usb
