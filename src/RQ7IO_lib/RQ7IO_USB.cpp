#include "src/RQ7IO_lib/RQ7IO_USB.h"

namespace sdk_shared::usb {

#define USB_FUNCTION(Result, name, parameters, arguments) \
  Result RQ7IO_QOR_##name parameters {                    \
    return RQ7IO_sdk::kUsbLayer.name arguments;           \
  }
#include "src/sdk_shared/usb/UsbFunctions.inc"
#undef USB_FUNCTION

}  // namespace sdk_shared::usb
