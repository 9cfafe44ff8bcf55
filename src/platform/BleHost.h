#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace qor {

// Names a characteristic of a peripheral. UUIDs are lower case: four digits for the standard ones
// ("180f"), the 36-character form for all others.
struct BleCharacteristicId {
  std::string service;
  std::string characteristic;

  bool operator==(const BleCharacteristicId&) const = default;
  bool operator<(const BleCharacteristicId& other) const {
    return service != other.service ? service < other.service
                                    : characteristic < other.characteristic;
  }
};

// Bits of what a characteristic can do, as the Bluetooth standard numbers them.
enum BleProperty : uint8_t {
  kBleRead = 0x02,
  kBleWriteWithoutResponse = 0x04,
  kBleWrite = 0x08,
  kBleNotify = 0x10,
};

// Stands for one attempt to connect and for the link that comes of it. The caller picks a number
// that it has not used before, so a late event is never taken for one of the next connection.
using BleLinkId = uint64_t;

namespace ble_event {

// Sent once after Start and with every change. When the radio goes off, the scan has ended, and
// every link is reported as failed or lost before this event.
struct RadioState {
  bool on = false;
};

// A peripheral was heard just now. Its name, services and maker's data may come together or in
// advertisements of their own; what this one doesn't tell is empty.
struct Advertisement {
  std::string identifier;  // opaque, without ";", the same while the program runs
  std::string name;        // bytes from the air: not necessarily UTF-8
  std::optional<std::vector<uint8_t>> manufacturerData;  // begins with the two company bytes
  std::vector<std::string> services;
  bool connectable = true;
  double rssi = 0;  // dBm
};

struct Connected {
  BleLinkId link = 0;
};

// The link never came up. It is the last event of the link.
struct ConnectFailed {
  BleLinkId link = 0;
};

// The last event of a link that was up, or of an attempt that Disconnect cancelled.
struct Disconnected {
  BleLinkId link = 0;
  bool lost = false;  // nobody asked for it
};

// Answers Discover: in one event or several, and perhaps with more than was asked for. What the
// peripheral doesn't have is never reported.
struct Characteristics {
  struct Entry {
    BleCharacteristicId id;
    uint8_t properties = 0;  // BleProperty bits
  };
  BleLinkId link = 0;
  std::vector<Entry> found;
};

// The answer to a Read, or a notification.
struct Value {
  BleLinkId link = 0;
  BleCharacteristicId id;
  std::vector<uint8_t> bytes;
  bool ok = true;  // false: the read failed
};

// Answers a Write with response.
struct Written {
  BleLinkId link = 0;
  BleCharacteristicId id;
  bool ok = true;
};

// Answers SetNotify.
struct NotifyState {
  BleLinkId link = 0;
  BleCharacteristicId id;
  bool ok = true;
};

}  // namespace ble_event

using BleEvent =
    std::variant<ble_event::RadioState, ble_event::Advertisement, ble_event::Connected,
                 ble_event::ConnectFailed, ble_event::Disconnected, ble_event::Characteristics,
                 ble_event::Value, ble_event::Written, ble_event::NotifyState>;

// The machine's Bluetooth LE radio in the role of a central. Any thread may call it. Every call
// returns at once, having copied what it needs, and is answered by an event.
//
// The reads, writes and notification switches of one characteristic are carried out in the order
// of the calls, and each is answered once, unless the link ends first. A call that names a link
// which isn't up is answered with a failure or not at all; so is any call before Start and after
// Stop.
class BleHost {
 public:
  // Receives the events one at a time, in their order, on whichever thread the host chooses, even
  // inside one of the calls below. So it only passes them on: it neither waits nor calls the host.
  using EventHandler = std::function<void(BleEvent event)>;

  virtual ~BleHost() = default;

  // Begins to serve one user. It can't fail: without a usable radio, the radio is off.
  virtual void Start(EventHandler handler) = 0;

  // Ends the scan and every link, which the system would otherwise keep beyond the process. It may
  // wait for that, within a limit. No event follows its return. Start may be called again.
  virtual void Stop() = 0;

  // Right after Start the state may not be known yet: the call then waits for it, within a limit.
  virtual bool IsRadioOn() = 0;

  // While it scans, the host reports each peripheral in reach again and again, at most a few
  // seconds apart, but perhaps none while it connects one. Starting does nothing while the radio is
  // off or a scan runs.
  virtual void StartScan() = 0;
  virtual void StopScan() = 0;

  // Answered by Connected or ConnectFailed, or never if the peripheral keeps silent: the time limit
  // is the caller's. It may follow the Disconnect of the same peripheral's last link at once.
  virtual void Connect(BleLinkId link, const std::string& identifier) = 0;

  // Ends the link or cancels the attempt. Does nothing when that has ended already.
  virtual void Disconnect(BleLinkId link) = 0;

  virtual void Discover(BleLinkId link, const std::vector<BleCharacteristicId>& wanted) = 0;
  virtual void Read(BleLinkId link, const BleCharacteristicId& id) = 0;

  // A write without response has no answer, not even a failure.
  virtual void Write(BleLinkId link, const BleCharacteristicId& id, std::span<const uint8_t> bytes,
                     bool withResponse) = 0;
  virtual void SetNotify(BleLinkId link, const BleCharacteristicId& id, bool on) = 0;
};

// The host that was set, or else a new one for the machine's own radio.
std::shared_ptr<BleHost> GetBleHost();

// Puts another host in the machine's place for those who ask from now on; null restores the
// machine's own. For tests.
void SetBleHost(std::shared_ptr<BleHost> host);

}  // namespace qor
