#include <algorithm>
#include <utility>

#include "src/platform/linux/BluezSession.h"

namespace qor {
namespace {

constexpr std::pair<std::string_view, BleProperty> kFlags[] = {
    {"read", kBleRead},
    {"write-without-response", kBleWriteWithoutResponse},
    {"write", kBleWrite},
    {"notify", kBleNotify},
};

uint8_t PropertiesOf(const std::vector<std::string>& flags) {
  uint8_t properties = 0;
  for (const auto& [flag, bit] : kFlags) {
    if (std::ranges::count(flags, flag)) properties |= bit;
  }
  return properties;
}

}  // namespace

void BluezSession::Connect(BleLinkId id, const std::string& identifier) {
  std::string device = DeviceOf(identifier);
  if (mAdapter.empty() || device.empty()) return mReport(ble_event::ConnectFailed{id});
  mLinks.emplace(id, Link{std::move(device)});
}

// The daemon takes two seconds for it, in which the writes that still wait go out. It also cancels
// a Connect that is pending.
void BluezSession::Disconnect(BleLinkId id) {
  Link* link = FindLink(id);
  if (!link || link->state >= Link::kEnding) return;
  if (std::exchange(link->state, Link::kEnding) == Link::kWaiting) return EndLink(id);
  Call({.path = link->device, .interface = kDevice, .member = "Disconnect"},
       [this, id](BusMessage& reply) {
         Link* ending = FindLink(id);
         if (!ending) return;
         ending->state = Link::kFalling;
         if (!reply.Error().empty() || !Get<bool>(ending->device, kDevice, "Connected"))
           EndLink(id);
       });
}

void BluezSession::Discover(BleLinkId id) {
  if (Link* link = FindLink(id)) {
    link->awaitsCharacteristics = true;
    for (auto& [name, characteristic] : link->characteristics) characteristic.isReported = false;
  }
  ReportCharacteristics();
}

void BluezSession::Read(BleLinkId id, const BleCharacteristicId& characteristic) {
  Enqueue(id, characteristic, {Operation::kRead});
}

void BluezSession::Write(BleLinkId id, const BleCharacteristicId& characteristic,
                         std::vector<uint8_t> bytes, bool withResponse) {
  Enqueue(id, characteristic,
          {withResponse ? Operation::kWrite : Operation::kWriteWithoutResponse, std::move(bytes)});
}

void BluezSession::SetNotify(BleLinkId id, const BleCharacteristicId& characteristic, bool on) {
  Enqueue(id, characteristic, {on ? Operation::kStartNotify : Operation::kStopNotify});
}

BluezSession::Link* BluezSession::FindLink(BleLinkId id) {
  const auto found = mLinks.find(id);
  return found == mLinks.end() ? nullptr : &found->second;
}

void BluezSession::BeginWaitingLinks() {
  for (auto& [id, link] : mLinks) {
    const auto isInTheWay = [&device = link.device](const auto& other) {
      return other.second.device == device && other.second.state != Link::kWaiting;
    };
    if (link.state != Link::kWaiting || !mObjects.contains(link.device) ||
        std::ranges::any_of(mLinks, isInTheWay))
      continue;
    link.state = Link::kConnecting;
    Call({.path = link.device, .interface = kDevice, .member = "Connect", .hasTimeLimit = false},
         [this, id = id](BusMessage& reply) {
           Link* connecting = FindLink(id);
           if (!connecting || connecting->state != Link::kConnecting) return;
           // For a device that was linked before, the daemon may have one of several errors.
           if (!reply.Error().empty() && !Get<bool>(connecting->device, kDevice, "Connected"))
             return EndLink(id);
           connecting->state = Link::kUp;
           mReport(ble_event::Connected{id});
           ReportCharacteristics();
         });
  }
}

// A link that waits for the answer to its Disconnect ends with that: until then the daemon would
// refuse the next Connect.
void BluezSession::OnDeviceDropped(std::string_view device) {
  const auto dropped = std::ranges::find_if(mLinks, [device](const auto& entry) {
    const Link& link = entry.second;
    return link.device == device && link.state != Link::kWaiting && link.state != Link::kEnding;
  });
  if (dropped != mLinks.end()) EndLink(dropped->first);
}

// The daemon gives no reason for a drop: one that nobody asked for is a loss.
void BluezSession::EndLink(BleLinkId id) {
  const Link::State state = mLinks.extract(id).mapped().state;
  if (state < Link::kUp) return mReport(ble_event::ConnectFailed{id});
  mReport(ble_event::Disconnected{id, state == Link::kUp});
}

// They can be used when the device says that they are resolved, which may be well after it has
// connected, and even before the last of them is announced.
void BluezSession::ReportCharacteristics() {
  for (auto& [id, link] : mLinks) {
    if (!link.awaitsCharacteristics || link.state != Link::kUp) continue;
    if (!Get<bool>(link.device, kDevice, "ServicesResolved")) continue;
    ble_event::Characteristics event{.link = id, .found = {}};
    const std::string below = link.device + '/';
    for (auto object = mObjects.lower_bound(below);
         object != mObjects.end() && object->first.starts_with(below); ++object) {
      if (!object->second.contains(kCharacteristic)) continue;
      const std::string& path = object->first;
      const auto& service = Get<std::string>(path, kCharacteristic, "Service");
      const BleCharacteristicId characteristic{
          ShortUuid(Get<std::string>(service, kService, "UUID")),
          ShortUuid(Get<std::string>(path, kCharacteristic, "UUID"))};
      if (characteristic.service.empty()) continue;
      Characteristic& known = link.characteristics[characteristic];
      known.path = path;
      if (std::exchange(known.isReported, true)) continue;
      event.found.push_back({characteristic, PropertiesOf(Get<std::vector<std::string>>(
                                                 path, kCharacteristic, "Flags"))});
    }
    if (!event.found.empty()) mReport(std::move(event));
  }
}

// The value of a read comes twice, as this signal and as the reply. While the characteristic
// notifies, the signal can't be told from a notification and counts; otherwise the reply does.
void BluezSession::OnValue(std::string_view path, std::vector<uint8_t> bytes) {
  for (const auto& [id, link] : mLinks) {
    if (link.state != Link::kUp) continue;
    for (const auto& [name, characteristic] : link.characteristics) {
      if (characteristic.isNotifying && characteristic.path == path)
        return mReport(ble_event::Value{id, name, std::move(bytes)});
    }
  }
}

void BluezSession::Enqueue(BleLinkId id, const BleCharacteristicId& characteristic,
                           Operation operation) {
  Link* link = FindLink(id);
  if (!link || link->state != Link::kUp || !link->characteristics.contains(characteristic))
    return ReportOutcome(id, characteristic, operation.kind, false, {});
  std::deque<Operation>& operations = link->characteristics[characteristic].operations;
  operations.push_back(std::move(operation));
  if (operations.size() == 1) BeginOperation(id, characteristic);
}

void BluezSession::BeginOperation(BleLinkId id, const BleCharacteristicId& name) {
  Characteristic& characteristic = mLinks.at(id).characteristics.at(name);
  const Operation& operation = characteristic.operations.front();
  SystemBus::Request request{.path = characteristic.path, .interface = kCharacteristic};
  switch (operation.kind) {
    case Operation::kRead:
      request.member = "ReadValue";
      request.appendArguments = [](sd_bus_message* call) {
        return sd_bus_message_append(call, "a{sv}", 0);
      };
      break;
    case Operation::kWrite:
    case Operation::kWriteWithoutResponse:
      request.member = "WriteValue";
      request.appendArguments = [&operation](sd_bus_message* call) {
        const int result = sd_bus_message_append_array(
            call, SD_BUS_TYPE_BYTE, operation.bytes.data(), operation.bytes.size());
        const char* type = operation.kind == Operation::kWrite ? "request" : "command";
        return result < 0 ? result : sd_bus_message_append(call, "a{sv}", 1, "type", "s", type);
      };
      break;
    case Operation::kStartNotify:
      request.member = "StartNotify";
      characteristic.isNotifying = true;  // the first value may come before the reply
      break;
    case Operation::kStopNotify:
      request.member = "StopNotify";
      break;
  }
  Call(std::move(request), [this, id, name](BusMessage& reply) { EndOperation(id, name, reply); });
}

void BluezSession::EndOperation(BleLinkId id, const BleCharacteristicId& name, BusMessage& reply) {
  Link* link = FindLink(id);
  if (!link) return;
  Characteristic& characteristic = link->characteristics.at(name);
  const Operation::Kind kind = characteristic.operations.front().kind;
  characteristic.operations.pop_front();
  const bool ok = reply.Error().empty();
  if (kind == Operation::kStartNotify) characteristic.isNotifying = ok;
  if (kind == Operation::kStopNotify) characteristic.isNotifying = false;
  const bool cameAsSignal = kind == Operation::kRead && ok && characteristic.isNotifying;
  if (link->state == Link::kUp && !cameAsSignal)
    ReportOutcome(id, name, kind, ok, reply.ReadBytes());
  if (!characteristic.operations.empty()) BeginOperation(id, name);
}

void BluezSession::ReportOutcome(BleLinkId id, const BleCharacteristicId& characteristic,
                                 Operation::Kind kind, bool ok, std::vector<uint8_t> bytes) {
  if (kind == Operation::kRead) {
    mReport(ble_event::Value{id, characteristic, std::move(bytes), ok});
  } else if (kind == Operation::kWrite) {
    mReport(ble_event::Written{id, characteristic, ok});
  } else if (kind != Operation::kWriteWithoutResponse) {
    mReport(ble_event::NotifyState{id, characteristic, ok});
  }
}

}  // namespace qor
