/*
 * Learns which attributes a device has, and reads and writes their values. While connecting, the
 * ids from 0 up are described one by one, entered in the device, and each followed by a read of
 * its value. Reads and writes end in the same exchange, which keeps the value that the device
 * answers with rather than the one that was sent. The number of attributes and of list elements is
 * capped, so that discovery ends whatever the device reports.
 */
#include <algorithm>

#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/adapters/DeviceRQ7IO.h"
#include "src/devices/DeviceAttribute.h"
#include "src/platform/Numbers.h"
#include "src/platform/Unicode.h"

namespace qor {
namespace {

using RQ7IO_wire::BytesOf;

// Whatever a device claims, connecting it has to end.
constexpr uint32_t kMostAttributes = 256;
constexpr int kMostElements = 256;

// A kind that is neither a list nor an action is treated as a plain value.
AttributeType TypeOf(const RQ7IOAttributeInfo& info) {
  if (info.kind == RQ7IOAttributeInfo::kList) return AttributeType::ATTRIB_TYPE_LIST;
  if (info.kind == RQ7IOAttributeInfo::kAction) return AttributeType::ATTRIB_TYPE_ACTION;
  return AttributeType::ATTRIB_TYPE_VALUE;
}

std::vector<std::string> ReadElements(DeviceRQ7IO& device, uint32_t id,
                                      const RQ7IOAttributeInfo& info) {
  std::vector<std::string> elements;
  // Written as a negated comparison so that a maximum that is not a number is turned away as well.
  if (info.kind != RQ7IOAttributeInfo::kList || !(info.maximum > 0)) return elements;
  // The limits are brought into 32 bits first and then computed in 64, so adding the cap can't
  // overflow. A list from 0 to 1000 is read from 0 to 255, one from 1 to 3 in three requests.
  const int64_t first = SaturateCast<int32_t>(info.minimum);
  const int64_t last =
      std::min<int64_t>(SaturateCast<int32_t>(info.maximum), first + kMostElements - 1);
  for (int64_t index = first; index <= last; ++index) {
    const RQ7IOAttributeElement element{id, static_cast<int32_t>(index)};
    RQ7IO_wire::Text<60> text;
    // An index that the device refuses adds no element, and the loop goes on with the next.
    if (device.Ask(RQ7IO_CMD_ID_GET_ATTRIBUTE_STRING, BytesOf(element), BytesOf(text))) {
      elements.push_back(MakeValidUtf8(text.View()));
    }
  }
  return elements;
}

// Null when the device doesn't describe it.
std::shared_ptr<DeviceAttribute> DiscoverAttribute(DeviceRQ7IO& device, uint32_t id) {
  const RQ7IO_wire::U32 payload = id;
  RQ7IOAttributeInfo info;
  if (!device.Ask(RQ7IO_CMD_ID_GET_ATTRIBUTE_INFO, BytesOf(payload), BytesOf(info))) return nullptr;
  const auto attribute = device.AddDeviceAttribute(static_cast<int>(id), TypeOf(info),
                                                   MakeValidUtf8(info.name.View()));
  if (!attribute)
    return device.GetAttributeForId(static_cast<int>(id));  // of an earlier connection
  // Set only on an attribute that was just added; one from an earlier connection returns above
  // with the traits it has, and its elements aren't asked for again.
  attribute->SetTraits({.units = MakeValidUtf8(info.units.View()),
                        .available = (info.flags & RQ7IOAttributeInfo::kAvailable) != 0,
                        .visible = (info.flags & RQ7IOAttributeInfo::kVisible) != 0,
                        .writable = (info.flags & RQ7IOAttributeInfo::kWritable) != 0,
                        .step = info.step,
                        .min = info.minimum,
                        .max = info.maximum,
                        .elements = ReadElements(device, id, info)});
  return attribute;
}

// Sends a command that the device answers with the attribute's value, and keeps that.
bool ExchangeValue(DeviceRQ7IO& device, DeviceAttribute& attribute, RQ7IOCommand command,
                   const char* commandName, std::span<const uint8_t> payload) {
  RQ7IOAttributeValue answer;
  if (!device.Ask(command, payload, BytesOf(answer))) return false;
  const DeviceInterface& driver = device.GetInterface();
  // The exchange can succeed and the device still refuse, which only this status tells. In both
  // failures the attribute keeps its former value.
  if (answer.status != RQ7IOAttributeValue::kSuccess) {
    driver.TraceLog("%s FAILED: id:%d returned %d\n", commandName, attribute.GetId(),
                    answer.status);
    return false;
  }
  attribute.SetValue(answer.value);
  driver.TraceLog("%s id:%d value:%f\n", commandName, attribute.GetId(), answer.value.Get());
  return true;
}

}  // namespace

bool DeviceInterfaceRQ7IO::DiscoverDeviceAttributes(DeviceRQ7IO& device) {
  RQ7IO_wire::U32 count;
  // Exchange is used here for its result code, which the trace below reports.
  const int result = device.Exchange(RQ7IO_CMD_ID_GET_ATTRIBUTE_SUPPORT, {}, BytesOf(count));
  if (result != 0) {
    TraceLog(
        "RQ7IO_Device_SendCmdAndGetResponse: RQ7IO_CMD_ID_GET_ATTRIBUTE_SUPPORT failed with "
        "status:0x%x",
        result);
    return false;
  }
  for (uint32_t id = 0; id < std::min(count.Get(), kMostAttributes); ++id) {
    // Without this check, a device that went silent would still be asked for each remaining id.
    // Ending early is no failure: what was found so far stays.
    if (device.IsLeaving() || !device.IsResponsive()) break;
    // An attribute that couldn't be described arrives as null, which the read turns down. One
    // whose value can't be read stays in the device's list.
    ReadDeviceAttributeValue(device, DiscoverAttribute(device, id));
  }
  return true;
}

bool DeviceInterfaceRQ7IO::ReadDeviceAttributeValue(Device& anyDevice,
                                                    std::shared_ptr<DeviceAttribute> attribute) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device || !attribute) return false;
  const RQ7IO_wire::U32 id = static_cast<uint32_t>(attribute->GetId());
  return ExchangeValue(*device, *attribute, RQ7IO_CMD_ID_GET_ATTRIBUTE,
                       "RQ7IO_CMD_ID_GET_ATTRIBUTE", BytesOf(id));
}

bool DeviceInterfaceRQ7IO::WriteDeviceAttributeValue(Device& anyDevice,
                                                     std::shared_ptr<DeviceAttribute> attribute,
                                                     double& value, bool force) {
  if (!attribute || !attribute->CanWrite()) return true;
  // Comes before the comparison and the write, so both work with the value as validation leaves
  // it.
  attribute->ValidateValueForWriting(value);
  // A value that the attribute already holds isn't sent again unless forced. If the attribute
  // isn't valid, its stored value proves nothing and the write goes out.
  if (!force && attribute->IsValid() && value == attribute->GetValue()) return true;
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  const RQ7IOAttributeWrite write{static_cast<uint32_t>(attribute->GetId()), value};
  return device && ExchangeValue(*device, *attribute, RQ7IO_CMD_ID_SET_ATTRIBUTE,
                                 "RQ7IO_CMD_ID_SET_ATTRIBUTE", BytesOf(write));
}

}  // namespace qor
