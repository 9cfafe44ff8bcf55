#include "src/FenIO_cpp/FenIO_USB.h"

namespace sdk_shared::usb {

#define USB_FUNCTION(Result, name, parameters, arguments) \
  Result FENIO_QOR_##name parameters {                    \
    return fenio_sdk::kUsbLayer.name arguments;           \
  }
#include "src/sdk_shared/usb/UsbFunctions.inc"
#undef USB_FUNCTION

}  // namespace sdk_shared::usb
