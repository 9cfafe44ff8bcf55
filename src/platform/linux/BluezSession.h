#pragma once

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "src/platform/BleHost.h"
#include "src/platform/linux/SystemBus.h"

namespace qor {

// Our side of the talk with BlueZ, for as long as one connection to the bus lasts: a copy of the
// daemon's objects, the scan and the links. It belongs to the bus's thread. The operations are
// those of BleHost.
class BluezSession {
 public:
  // RadioState is reported once it is known, and then whenever it may have changed.
  BluezSession(SystemBus& bus, BleHost::EventHandler report);

  void SetScanning(bool wanted);
  void Connect(BleLinkId id, const std::string& identifier);
  void Disconnect(BleLinkId id);
  void Discover(BleLinkId id);
  void Read(BleLinkId id, const BleCharacteristicId& characteristic);
  void Write(BleLinkId id, const BleCharacteristicId& characteristic, std::vector<uint8_t> bytes,
             bool withResponse);
  void SetNotify(BleLinkId id, const BleCharacteristicId& characteristic, bool on);

  // Makes the calls that are due. To be called after every operation and message, and at the time
  // that it returns.
  SystemBus::Time Proceed();

  // Whether nothing but advertisements is expected.
  bool IsOnlyListening() const {
    return mIsDiscovering && !mIsDiscoverySwitching && mLinks.empty();
  }

  // Begins to end the scan and every link. They have ended when IsIdle.
  void EndAll();
  bool IsIdle() const;

  // The daemon or the bus has gone: every link is lost and the radio is off.
  void LoseDaemon();

 private:
  struct Operation {
    enum Kind { kRead, kWrite, kWriteWithoutResponse, kStartNotify, kStopNotify };
    Kind kind = kRead;
    std::vector<uint8_t> bytes = {};
  };

  struct Characteristic {
    std::string path;
    std::deque<Operation> operations;  // the first one runs: BlueZ refuses a second meanwhile
    bool isNotifying = false;
    bool isReported = false;
  };

  struct Link {
    enum State {
      kWaiting,     // to be heard, for the discovery to pause, or for its last link to end
      kConnecting,  // Connect is not answered yet
      kUp,
      kEnding,   // Disconnect is not answered yet
      kFalling,  // it is, but the device still says that it is connected
    };
    std::string device;  // its path
    State state = kWaiting;
    bool awaitsCharacteristics = false;  // from Discover on
    std::map<BleCharacteristicId, Characteristic> characteristics = {};
  };

  // ---- the daemon's objects and the scan: BluezSession.cpp

  // The property, or an empty value.
  template <class Value>
  const Value& Get(std::string_view path, std::string_view interface, std::string_view name) const;

  void Call(SystemBus::Request request, SystemBus::Handler onReply);
  void FetchObjects();
  void OnSignal(BusMessage& signal);
  void Update(std::string_view path, std::string_view interface, BusProperties changed);
  void Remove(const std::string& path, const std::vector<std::string>& interfaces);
  void ChooseAdapter();
  void SwitchOff();
  void ReportAdvertisement(std::string_view device);
  void SwitchDiscovery(bool on);
  void ReportDevicesLeftLinked();

  // ---- links: BluezSession_Links.cpp

  Link* FindLink(BleLinkId id);
  void BeginWaitingLinks();
  void OnDeviceDropped(std::string_view device);
  void EndLink(BleLinkId id);
  void ReportCharacteristics();
  void OnValue(std::string_view path, std::vector<uint8_t> bytes);
  void Enqueue(BleLinkId id, const BleCharacteristicId& characteristic, Operation operation);
  void BeginOperation(BleLinkId id, const BleCharacteristicId& characteristic);
  void EndOperation(BleLinkId id, const BleCharacteristicId& characteristic, BusMessage& reply);
  void ReportOutcome(BleLinkId id, const BleCharacteristicId& characteristic, Operation::Kind kind,
                     bool ok, std::vector<uint8_t> bytes);

  // Standard UUIDs in their four digits.
  static std::string ShortUuid(const std::string& uuid);
  static std::string IdentifierOf(std::string_view device);
  // Empty for a text that is no identifier.
  std::string DeviceOf(const std::string& identifier) const;

  static constexpr char kAdapter[] = "org.bluez.Adapter1";
  static constexpr char kDevice[] = "org.bluez.Device1";
  static constexpr char kService[] = "org.bluez.GattService1";
  static constexpr char kCharacteristic[] = "org.bluez.GattCharacteristic1";

  SystemBus& mBus;
  const BleHost::EventHandler mReport;
  std::string mDaemon;  // its unique name on the bus, once its objects are known
  BusObjects mObjects;
  std::string mAdapter;  // empty while the radio is off
  bool mIsStateKnown = false;

  bool mIsScanWanted = false;
  bool mIsDiscovering = false;
  bool mIsDiscoverySwitching = false;
  SystemBus::Time mDiscoveryEnd;

  std::map<BleLinkId, Link> mLinks;
};

template <class Value>
const Value& BluezSession::Get(std::string_view path, std::string_view interface,
                               std::string_view name) const {
  static const Value* const kEmpty = new Value();
  const auto object = mObjects.find(path);
  if (object == mObjects.end()) return *kEmpty;
  const auto properties = object->second.find(interface);
  if (properties == object->second.end()) return *kEmpty;
  const auto property = properties->second.find(name);
  if (property == properties->second.end()) return *kEmpty;
  const Value* value = std::get_if<Value>(&property->second);
  return value ? *value : *kEmpty;
}

}  // namespace qor
