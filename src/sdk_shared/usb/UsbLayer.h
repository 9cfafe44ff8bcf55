#pragma once

#include <string>
#include <vector>

#include "src/sdk_shared/usb/UsbCodes.h"
#include "src/sdk_shared/usb/UsbDialect.h"

namespace sdk_shared::usb {

class Device;
class Notifications;
struct Spec;
using SpecArray = std::vector<Spec>;

// The one body of the flat USB functions of both libraries.
class Layer {
 public:
  constexpr explicit Layer(const Dialect& dialect) : mDialect(dialect) {}

#define USB_FUNCTION(Result, name, parameters, arguments) Result name parameters const;
#include "src/sdk_shared/usb/UsbFunctions.inc"
#undef USB_FUNCTION

  // The steps that both libraries take with these functions.

  // "0x1a" for each device at location 0x1a and so on, in the host's order.
  std::vector<std::string> ListLocations(uint32_t vendorId, uint32_t productId, bool isHid) const;

  struct Binding {
    bool found = false;
    Device* device = nullptr;  // the caller's; null also when five attempts to make it failed
  };
  // Makes the record of the device at the location with which `name` starts.
  Binding Bind(uint32_t vendorId, uint32_t productId, const std::string& name, bool isHid) const;

  // Opens, up to five times while somebody else has the device.
  Status OpenPersistently(Device* device) const;

 private:
  const Dialect& mDialect;
};

}  // namespace sdk_shared::usb
