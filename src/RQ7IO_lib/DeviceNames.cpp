#include "src/RQ7IO_lib/DeviceNames.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"
#include "src/sdk_shared/Identifiers.h"

namespace RQ7IO_sdk {
namespace {

constexpr DeviceKind kDeviceKinds[] = {
    {RQ7IO_DEVTYPE_WIRELESS_TEMP, 1, 0, false},
    {RQ7IO_DEVTYPE_WIRELESS_PH, 2, 0, false},
    {RQ7IO_DEVTYPE_WIRELESS_EA, 3, 0, false},
    {RQ7IO_DEVTYPE_WIRELESS_RESERVED, 0, 0, false},
    {RQ7IO_DEVTYPE_HEART_RATE, 5, 0, false},
    {RQ7IO_DEVTYPE_GENERIC, 6, sdk_shared::kGenericProductId, true},
    {RQ7IO_DEVTYPE_INSTRUMENT, 6, sdk_shared::kInstrumentProductId, true},
};

// What follows the leading ";"; nothing for a text that can't be a name.
std::optional<std::string_view> FieldsOf(const char* name) {
  if (!name || name[0] != ';') return std::nullopt;
  const size_t length = strnlen(name, RQ7IO_MAX_SIZE_DEVICE_NAME + 1);
  if (length > RQ7IO_MAX_SIZE_DEVICE_NAME) return std::nullopt;
  return std::string_view(name + 1, length - 1);
}

// Takes a field and its ";" off the front.
std::optional<std::string> TakeField(std::string_view& fields) {
  const size_t end = fields.find(';');
  if (end == std::string_view::npos) return std::nullopt;
  std::string field(fields.substr(0, end));
  fields.remove_prefix(end + 1);
  return field;
}

uint32_t HexNumber(const std::string& field) {
  return static_cast<uint32_t>(std::min(std::strtoull(field.c_str(), nullptr, 16), 0xFFFFFFFFull));
}

}  // namespace

const DeviceKind* FindDeviceKind(uint32_t type) {
  for (const DeviceKind& kind : kDeviceKinds) {
    if (kind.type == type) return &kind;
  }
  return nullptr;
}

std::optional<std::string> RQ7IO_ConvertPortRefToDeviceName(const GPortRef& port) {
  unsigned transport = 0;
  if (port.portType == kPortTypeUSB) transport = RQ7IO_TRANSPORT_USB;
  if (port.portType == kPortTypeBluetoothLE) transport = RQ7IO_TRANSPORT_BLE;
  char numbers[24];
  std::snprintf(numbers, sizeof numbers, ";%02x;%02x;", port.deviceType, transport);
  std::string name = numbers + port.location + ';' + port.displayName;
  if (name.size() > RQ7IO_MAX_SIZE_DEVICE_NAME) return std::nullopt;
  return name;
}

std::optional<GPortRef> RQ7IO_ConvertDeviceNameToPortRef(const char* name) {
  std::optional<std::string_view> fields = FieldsOf(name);
  if (!fields) return std::nullopt;
  const auto type = TakeField(*fields);
  const auto transport = TakeField(*fields);
  const auto location = TakeField(*fields);
  if (!location) return std::nullopt;

  GPortRef port(HexNumber(*transport) == RQ7IO_TRANSPORT_BLE ? kPortTypeBluetoothLE : kPortTypeUSB,
                static_cast<int>(HexNumber(*type)), *location, std::string(*fields));
  port.alternateLocation = port.displayName;
  port.vendorId = sdk_shared::kUsbVendorId;
  if (const DeviceKind* kind = FindDeviceKind(port.deviceType)) port.productId = kind->productId;
  return port;
}

std::optional<uint32_t> DeviceTypeInName(const char* name) {
  std::optional<std::string_view> fields = FieldsOf(name);
  const auto type = fields ? TakeField(*fields) : std::nullopt;
  if (!type) return std::nullopt;
  return HexNumber(*type);
}

bool CopyText(std::string_view text, char* buffer, uint32_t size) {
  if (!buffer || size == 0) return false;
  const size_t copied = text.copy(buffer, size - 1);
  std::fill(buffer + copied, buffer + size, '\0');
  return copied == text.size();
}

}  // namespace RQ7IO_sdk
