#include "src/platform/linux/BluezSession.h"

#include <algorithm>
#include <utility>

namespace qor {
namespace {

constexpr char kDaemonName[] = "org.bluez";

// The kernel has the controller drop repeated advertisements, whatever the filter says, and starts
// afresh only every 10 s. A new discovery hears everybody again.
constexpr std::chrono::seconds kDiscoveryLength(2);

// An identifier has the form of a UUID, and ends in the twelve digits of the address.
constexpr std::string_view kIdentifierStart = "00000000-0000-0000-0000-";
constexpr std::string_view kDevicePathStart = "/dev_";
constexpr size_t kAddressDigits = 12;

}  // namespace

BluezSession::BluezSession(SystemBus& bus, BleHost::EventHandler report)
    : mBus(bus), mReport(std::move(report)) {
  mBus.Listen(
      "type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='org.bluez'",
      [this](BusMessage& signal) {
        if (signal.Sender() != "org.freedesktop.DBus") return;
        LoseDaemon();
        FetchObjects();
      });
  // Anybody on the bus can send us a signal. What the daemon sent before its objects is in them.
  mBus.Listen("type='signal',sender='org.bluez'", [this](BusMessage& signal) {
    if (!mDaemon.empty() && signal.Sender() == mDaemon) OnSignal(signal);
  });
  FetchObjects();
}

void BluezSession::SetScanning(bool wanted) {
  mIsScanWanted = wanted && (!mAdapter.empty() || !mIsStateKnown);
}

// A connection that is asked for during a discovery takes 10 s to come up, so it pauses for them.
// But the daemon connects only to devices that it knows, and forgets one 30 s after it was last
// heard: such a one has to be heard again first.
SystemBus::Time BluezSession::Proceed() {
  if (mAdapter.empty() || mIsDiscoverySwitching) return SystemBus::Time::max();
  bool isConnecting = false;
  bool isSeeking = false;
  for (const auto& [id, link] : mLinks) {
    if (link.state <= Link::kConnecting)
      (mObjects.contains(link.device) ? isConnecting : isSeeking) = true;
  }
  const bool shouldDiscover = (mIsScanWanted || isSeeking) && !isConnecting;
  if (!mIsDiscovering) {
    BeginWaitingLinks();
    if (shouldDiscover) SwitchDiscovery(true);
  } else if (shouldDiscover && std::chrono::steady_clock::now() < mDiscoveryEnd) {
    return mDiscoveryEnd;
  } else {
    SwitchDiscovery(false);
  }
  return SystemBus::Time::max();
}

void BluezSession::EndAll() {
  mIsScanWanted = false;
  for (auto next = mLinks.begin(); next != mLinks.end();) Disconnect(next++->first);
}

bool BluezSession::IsIdle() const {
  return mLinks.empty() && !mIsDiscovering && !mIsDiscoverySwitching;
}

void BluezSession::LoseDaemon() {
  mDaemon.clear();
  mObjects.clear();
  SwitchOff();
}

void BluezSession::Call(SystemBus::Request request, SystemBus::Handler onReply) {
  request.service = kDaemonName;
  mBus.Call(request, std::move(onReply));
}

void BluezSession::FetchObjects() {
  Call({.path = "/",
        .interface = "org.freedesktop.DBus.ObjectManager",
        .member = "GetManagedObjects"},
       [this](BusMessage& reply) {
         if (reply.Error().empty()) {
           mDaemon = reply.Sender();
           mObjects = reply.ReadObjects();
         }
         ChooseAdapter();
       });
}

void BluezSession::OnSignal(BusMessage& signal) {
  const std::string_view member = signal.Member();
  const std::string subject = signal.ReadString();
  if (member == "PropertiesChanged") {
    // Properties that became void keep their last value: RSSI does with the end of each discovery.
    BusProperties changed = signal.ReadProperties();
    if (subject == kCharacteristic) {
      // Other changes may come along with it.
      if (auto value = changed.extract("Value"); !value.empty()) {
        if (auto* bytes = std::get_if<std::vector<uint8_t>>(&value.mapped()))
          OnValue(signal.Path(), std::move(*bytes));
      }
    }
    if (!changed.empty()) Update(signal.Path(), subject, std::move(changed));
  } else if (member == "InterfacesAdded") {
    for (auto& [interface, properties] : signal.ReadInterfaces()) {
      mObjects[subject][interface].clear();
      Update(subject, interface, std::move(properties));
    }
  } else if (member == "InterfacesRemoved") {
    Remove(subject, signal.ReadStrings());
  }
}

void BluezSession::Update(std::string_view path, std::string_view interface,
                          BusProperties changed) {
  const auto object = mObjects.find(path);
  if (object == mObjects.end()) return;
  const auto known = object->second.find(interface);
  if (known == object->second.end()) return;

  const bool wasConnected = Get<bool>(path, kDevice, "Connected");
  const bool wasHeard = changed.contains("RSSI") || changed.contains("ManufacturerData");
  for (auto& [name, value] : changed) known->second.insert_or_assign(name, std::move(value));

  if (interface == kAdapter) ChooseAdapter();
  if (interface == kDevice) {
    // A device that the daemon merely remembers may be out of reach: only a signal shows that it
    // isn't.
    if (wasHeard && known->second.contains("RSSI")) ReportAdvertisement(path);
    if (wasConnected && !Get<bool>(path, kDevice, "Connected")) OnDeviceDropped(path);
  }
  ReportCharacteristics();
}

void BluezSession::Remove(const std::string& path, const std::vector<std::string>& interfaces) {
  const auto object = mObjects.find(path);
  if (object == mObjects.end()) return;
  for (const std::string& interface : interfaces) object->second.erase(interface);
  const bool isDevice = object->second.contains(kDevice);
  if (object->second.empty()) mObjects.erase(object);
  if (!isDevice) OnDeviceDropped(path);
  if (path == mAdapter) ChooseAdapter();
}

// The first adapter that is powered, for as long as it is.
void BluezSession::ChooseAdapter() {
  if (Get<bool>(mAdapter, kAdapter, "Powered")) return;
  const auto powered = std::ranges::find_if(mObjects, [this](const auto& object) {
    return Get<bool>(object.first, kAdapter, "Powered");
  });
  if (!mAdapter.empty() || powered == mObjects.end()) SwitchOff();
  if (powered == mObjects.end()) return;
  mAdapter = powered->first;
  mIsStateKnown = true;
  mReport(ble_event::RadioState{true});
}

void BluezSession::SwitchOff() {
  mBus.ForgetCalls();
  mAdapter.clear();
  mIsStateKnown = true;
  mIsScanWanted = mIsDiscovering = mIsDiscoverySwitching = false;
  while (!mLinks.empty()) EndLink(mLinks.begin()->first);
  mReport(ble_event::RadioState{false});
}

void BluezSession::ReportAdvertisement(std::string_view device) {
  if (!mIsScanWanted || Get<std::string>(device, kDevice, "Adapter") != mAdapter) return;
  ble_event::Advertisement advertisement;
  advertisement.identifier = IdentifierOf(device);
  advertisement.name = Get<std::string>(device, kDevice, "Name");
  advertisement.rssi = Get<int16_t>(device, kDevice, "RSSI");
  const auto& data = Get<std::vector<uint8_t>>(device, kDevice, "ManufacturerData");
  if (!data.empty()) advertisement.manufacturerData = data;
  for (const std::string& uuid : Get<std::vector<std::string>>(device, kDevice, "UUIDs"))
    advertisement.services.push_back(ShortUuid(uuid));
  mReport(std::move(advertisement));
}

// A start that fails counts as a discovery in which nothing is heard: the next one tries again.
void BluezSession::SwitchDiscovery(bool on) {
  if (on) {
    Call({.path = mAdapter,
          .interface = kAdapter,
          .member = "SetDiscoveryFilter",
          .appendArguments =
              [](sd_bus_message* call) {
                return sd_bus_message_append(call, "a{sv}", 2, "Transport", "s", "le",
                                             "DuplicateData", "b", 1);
              }},
         {});
  }
  mIsDiscoverySwitching = true;
  Call({.path = mAdapter, .interface = kAdapter, .member = on ? "StartDiscovery" : "StopDiscovery"},
       [this, on](BusMessage&) {
         mIsDiscoverySwitching = false;
         mIsDiscovering = on;
         mDiscoveryEnd = std::chrono::steady_clock::now() + kDiscoveryLength;
         if (on) ReportDevicesLeftLinked();
       });
}

// The daemon keeps the links of an application that has crashed, and a linked device doesn't
// advertise. One that still notifies serves an application that runs.
void BluezSession::ReportDevicesLeftLinked() {
  for (const auto& [path, interfaces] : mObjects) {
    const auto isItsLink = [&device = path](const auto& entry) {
      return entry.second.device == device;
    };
    const auto notifies = [this, below = path + '/'](const auto& object) {
      return object.first.starts_with(below) &&
             Get<bool>(object.first, kCharacteristic, "Notifying");
    };
    if (Get<bool>(path, kDevice, "Connected") && std::ranges::none_of(mLinks, isItsLink) &&
        std::ranges::none_of(mObjects, notifies))
      ReportAdvertisement(path);
  }
}

std::string BluezSession::ShortUuid(const std::string& uuid) {
  const bool isStandard = uuid.size() == 36 && uuid.starts_with("0000") &&
                          uuid.ends_with("-0000-1000-8000-00805f9b34fb");
  return isStandard ? uuid.substr(4, 4) : uuid;
}

// The address is taken from the path, ".../dev_0A_1B_2C_3D_4E_5F": the property of that name can
// change while the device stays.
std::string BluezSession::IdentifierOf(std::string_view device) {
  std::string identifier(kIdentifierStart);
  for (const char c : device.substr(device.find('_') + 1)) {
    if (c != '_') identifier += c >= 'A' && c <= 'F' ? static_cast<char>(c - 'A' + 'a') : c;
  }
  return identifier;
}

std::string BluezSession::DeviceOf(const std::string& identifier) const {
  if (!identifier.starts_with(kIdentifierStart)) return {};
  const std::string digits = identifier.substr(kIdentifierStart.size());
  if (digits.size() != kAddressDigits ||
      digits.find_first_not_of("0123456789abcdef") != digits.npos)
    return {};
  std::string device = mAdapter + std::string(kDevicePathStart);
  for (size_t i = 0; i < kAddressDigits; ++i) {
    if (i > 0 && i % 2 == 0) device += '_';
    device += digits[i] >= 'a' ? static_cast<char>(digits[i] - 'a' + 'A') : digits[i];
  }
  return device;
}

}  // namespace qor
