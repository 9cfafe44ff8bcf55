#pragma once

// The types of device, and the text by which a device is named to the library's callers:
// ";1e;01;0x1a;0x1a" is type, transport, location and display name. Only the last may hold a ";".

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GPortRef.h"

namespace RQ7IO_sdk {

struct DeviceKind {
  uint32_t type;
  int interfaceType;   // as the Bluetooth LE framework tells its peripherals apart; 0: none
  uint16_t productId;  // 0: not on USB
  bool speaksPackets;
};

// Null for a number that is no device type.
const DeviceKind* FindDeviceKind(uint32_t type);

// Nothing when the name would be longer than RQ7IO_MAX_SIZE_DEVICE_NAME.
std::optional<std::string> RQ7IO_ConvertPortRefToDeviceName(const GPortRef& port);

// Nothing for a text that is no name. The type need not be a known one.
std::optional<GPortRef> RQ7IO_ConvertDeviceNameToPortRef(const char* name);

// The same for the first field alone.
std::optional<uint32_t> DeviceTypeInName(const char* name);

// Copies as much as fits before a closing zero byte and fills the buffer up with zeros. False when
// there is no buffer, or the text had to be cut.
bool CopyText(std::string_view text, char* buffer, uint32_t size);

}  // namespace RQ7IO_sdk
