/*
 * Turns the events of a Bluetooth LE host into a list of known peripherals and into news for
 * clients. The host's callback only posts an event to a queue with its own thread; there
 * std::visit picks a Handle overload, which updates the state before it tells the clients. A
 * device is admitted once its advertisements have told enough, and later ones refresh its signal,
 * time and state, while a timer on the same queue marks those that fell silent. Other threads
 * share the lists through mMutex, which is released before clients are called. Shutdown must run
 * before destruction.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECentral.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GQORSimpleTimer.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORDate.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/SharedInstance.h"
#include "src/platform/Numbers.h"
#include "src/platform/SerialQueue.h"
#include "src/platform/Thread.h"

namespace RQ7IO_sdk::ZDK {
namespace {

using State = BLEPeripheral::State;

// Adds to the delay before silence is noticed: with a stay-alive interval of 10 s, a peripheral
// turns unavailable about 10 to 11 s after it was last heard.
constexpr int kPruneIntervalMs = 1000;

// Telephones and watches change their identifier as they go, and most never tell a name.
constexpr size_t kMaxStrangers = 4096;

void TraceException(const char* what) {
  GUtils::Trace(1, std::string("Exception: ") + (what ? what : "unknown"));
}

std::string NameOf(const qor::ble_event::Advertisement& event) {
  return GTextUtils::FieldText(event.name.data(), event.name.size());
}

// Reads through a pointer into the dictionary, so for a peripheral's metadata the caller must hold
// mMutex.
std::optional<double> NumberIn(const QORDictionary& metaData, const char* key) {
  const QORProperty* value = metaData.PropForKey(key);
  return value ? std::optional(value->GetDouble()) : std::nullopt;
}

// Other advertisements say nothing about a device's signal or state.
bool CountsAsHeard(const BLEPeripheral& peripheral,
                   const BLEAdvertisementPacketData& advertisement) {
  return advertisement._manufacturerData || IsHeartRateMonitorName(peripheral.Name());
}

}  // namespace

bool IsHeartRateMonitorName(const std::string& name) {
  // The match is case-sensitive and may lie anywhere in the name.
  return name.find("Polar") != name.npos;
}

std::shared_ptr<BLECentral> BLECentral::SharedCentral() {
  return SharedInstance<BLECentral>::GetOr([] {
    // The constructor is private, so std::make_shared can't reach it.
    std::shared_ptr<BLECentral> central(new BLECentral(qor::GetBleHost()));
    central->Start();
    return central;
  });
}

std::shared_ptr<BLECentral> BLECentral::ExistingCentral() {
  return SharedInstance<BLECentral>::Existing();
}

void BLECentral::FlushSharedCentral() {
  GUtils::Trace(7, "Flushing shared central");
  // The local pointer keeps the central alive until Shutdown has returned.
  if (const auto central = SharedInstance<BLECentral>::Take()) central->Shutdown();
}

BLECentral::BLECentral(std::shared_ptr<qor::BleHost> host)
    : mHost(std::move(host)),
      mQueue(std::make_shared<qor::SerialQueue>(qor::SerialQueue::Options{
          .time = qor::SerialQueue::Time::kClock, .onException = TraceException})) {}

// Shutdown must have joined mThread by now, as destroying a joinable std::thread terminates the
// process.
BLECentral::~BLECentral() {
  GUtils::Trace(7, "~BLECentral()");
}

// Separate from the constructor because weak_from_this() yields an empty pointer until a
// shared_ptr owns the object. The thread holds just the queue, and the callbacks hold weak
// pointers, so none of them keeps the central alive.
void BLECentral::Start() {
  mThread = std::thread([queue = mQueue] {
    qor::NameCurrentThread("RQ7IO BLE queue");
    queue->Run();
  });
  mPruneTimer = std::make_unique<GQORFunctionTimer>(mQueue, [weak = weak_from_this()] {
    if (const auto self = weak.lock()) self->PruneStalePeripherals();
  });
  mPruneTimer->OSStart(kPruneIntervalMs);
  mHost->Start([queue = mQueue, weak = weak_from_this()](qor::BleEvent event) {
    // The task is mutable and visits the event as non-const, since the handler of advertisements
    // moves the manufacturer data out of it.
    queue->Post([weak, event = std::move(event)]() mutable {
      if (const auto self = weak.lock()) std::visit([&](auto& e) { self->Handle(e); }, event);
    });
  });
}

// The order matters: the host stops first so that it posts no more events, then the queue is told
// to quit so that its thread can be joined. On the queue's own thread the join would wait for
// itself.
void BLECentral::Shutdown() {
  mHost->Stop();
  mQueue->Quit();
  mThread.join();
  mQueue->Close();

  qor::MutexLock lock(mMutex);
  // Both lists are moved out under the lock and worked through after its release. A peripheral may
  // be in both: one that was unadmitted while active is found only in the second.
  const auto discovered = std::exchange(mByIdentifier, {});
  const auto active = std::exchange(mActivePeripherals, {});
  mDiscoveredPeripherals.clear();
  mScanning = false;
  lock.Unlock();
  for (const auto& entry : discovered) entry.second.peripheral->Invalidate();
  for (const auto& peripheral : active) peripheral->EndWaits();
}

void BLECentral::StartScanning() {
  const bool radioOn = mHost->IsRadioOn();
  // A copy, because Forget erases from the list that is being searched, and because the clients
  // are told only after the lock is released.
  std::vector<PeripheralPtr> inactive;
  {
    qor::MutexLock lock(mMutex);
    // A scan that is already running is left alone, and nothing is forgotten.
    if (mScanning) return;
    std::ranges::copy_if(mDiscoveredPeripherals, std::back_inserter(inactive),
                         [](const auto& peripheral) { return !peripheral->IsInUse(); });
    for (const auto& peripheral : inactive) Forget(peripheral);
    mScanning = radioOn;
    mStartScanWhenPoweredOn = !radioOn;
    if (radioOn) mHost->StartScan();
  }
  for (const auto& peripheral : inactive) ReportForgotten(peripheral);
}

void BLECentral::StopScanning() {
  qor::MutexLock lock(mMutex);
  // The wish is dropped too, or the radio would start a scan when it comes on.
  mScanning = mStartScanWhenPoweredOn = false;
  mHost->StopScan();
}

bool BLECentral::IsScanning() const {
  qor::MutexLock lock(mMutex);
  return mScanning;
}

std::vector<PeripheralPtr> BLECentral::DiscoveredPeripherals() const {
  qor::MutexLock lock(mMutex);
  return mDiscoveredPeripherals;
}

PeripheralPtr BLECentral::PeripheralWithUUID(const std::string& identifier) const {
  qor::MutexLock lock(mMutex);
  const auto entry = mByIdentifier.find(identifier);
  return entry == mByIdentifier.end() ? nullptr : entry->second.peripheral;
}

void BLECentral::UnadmitPeripheral(const PeripheralPtr& peripheral) {
  {
    qor::MutexLock lock(mMutex);
    // Compares the object, not its identifier: Forget erases by identifier and would otherwise
    // remove a newer object that has the same one. Of two threads that unadmit the same
    // peripheral, only one gets past this and reports it.
    if (std::ranges::count(mDiscoveredPeripherals, peripheral) == 0) return;
    Forget(peripheral);
  }
  ReportForgotten(peripheral);
}

// Keeps the map and the list in step. The argument must not refer to an element of either, since
// both are erased from while it is still in use. Active peripherals stay in their own list.
void BLECentral::Forget(const PeripheralPtr& peripheral) {
  peripheral->Invalidate();
  mByIdentifier.erase(peripheral->Identifier());
  std::erase(mDiscoveredPeripherals, peripheral);
}

void BLECentral::ReportForgotten(const PeripheralPtr& peripheral) {
  ZDKLogging::LogString("### Unadmitting Peripheral: \"%s\"\n", peripheral->Name().c_str());
  PerformActionOnClients([&](auto& client) { client.CentralWillUndiscoverPeripheral(peripheral); });
}

std::vector<PeripheralPtr> BLECentral::ActivePeripherals() const {
  qor::MutexLock lock(mMutex);
  return mActivePeripherals;
}

void BLECentral::AddActivePeripheral(const PeripheralPtr& peripheral) {
  qor::MutexLock lock(mMutex);
  if (std::ranges::count(mActivePeripherals, peripheral) == 0)
    mActivePeripherals.push_back(peripheral);
}

void BLECentral::RemoveActivePeripheral(const PeripheralPtr& peripheral) {
  if (!GUtils::Assert(peripheral != nullptr)) return;
  qor::MutexLock lock(mMutex);
  std::erase(mActivePeripherals, peripheral);
}

// Null when no active peripheral has the link; the handlers then drop the event.
PeripheralPtr BLECentral::PeripheralMatching(qor::BleLinkId link) const {
  qor::MutexLock lock(mMutex);
  const auto entry = std::ranges::find(mActivePeripherals, link, &BLEPeripheral::LinkId);
  return entry == mActivePeripherals.end() ? nullptr : *entry;
}

void BLECentral::AccessMetaDataForPeripheralIdentifier(
    const std::string& identifier, const std::function<void(QORDictionary&)>& action) {
  qor::MutexLock lock(mMutex);
  const auto entry = mByIdentifier.find(identifier);
  // The action must not call a method of the central that takes mMutex, which is held here. For an
  // unknown identifier it isn't run at all.
  if (action && entry != mByIdentifier.end()) action(entry->second.metaData);
}

std::unique_ptr<QORDictionary> BLECentral::MetaDataForPeripheralIdentifier(
    const std::string& identifier) const {
  auto copy = std::make_unique<QORDictionary>();
  qor::MutexLock lock(mMutex);
  const auto entry = mByIdentifier.find(identifier);
  if (entry != mByIdentifier.end()) copy->AssignFromDictionary(entry->second.metaData);
  return copy;
}

std::optional<double> BLECentral::MetaDataNumber(const std::string& identifier,
                                                 const char* key) const {
  qor::MutexLock lock(mMutex);
  const auto entry = mByIdentifier.find(identifier);
  return entry == mByIdentifier.end() ? std::nullopt : NumberIn(entry->second.metaData, key);
}

void BLECentral::SetAdvertisingTime(const BLEPeripheral& peripheral, double epochSeconds) {
  AccessMetaDataForPeripheralIdentifier(peripheral.Identifier(), [=](QORDictionary& metaData) {
    metaData.SetPropForKey(kAdvertisedAtKey, std::make_unique<QORValue>(epochSeconds));
  });
}

// The time of the last advertisement goes as well, and PruneStalePeripherals reads a missing time
// as 0. An available peripheral may thus be marked unavailable at the next pruning, unless it is
// heard before.
void BLECentral::RemoveMetaDataForPeripheralIdentifier(const std::string& identifier) {
  AccessMetaDataForPeripheralIdentifier(identifier, [](QORDictionary& metaData) { metaData = {}; });
}

void BLECentral::ClearMetaDataMap() {
  qor::MutexLock lock(mMutex);
  for (auto& entry : mByIdentifier) entry.second.metaData = {};
}

void BLECentral::Handle(const qor::ble_event::RadioState& event) {
  {
    qor::MutexLock lock(mMutex);
    if (!event.on) {
      // No wish is kept for the scan that ends here: when the radio returns, it resumes only if
      // StartScanning was called in between.
      mScanning = false;
    } else if (std::exchange(mStartScanWhenPoweredOn, false) || mScanning) {
      // A scan that was started just as the radio went off hasn't begun.
      mScanning = true;
      mHost->StartScan();
    }
  }
  PerformActionOnClients([&](auto& client) {
    event.on ? client.CentralBecameAvailable() : client.CentralBecameUnavailable();
  });
}

// A newly admitted peripheral passes through ProcessAdvertisement as well, so clients hear of its
// discovery first and may then receive the same advertisement.
void BLECentral::Handle(qor::ble_event::Advertisement& event) {
  BLEAdvertisementPacketData advertisement;
  advertisement._isConnectable = event.connectable;
  advertisement._serviceUUIDs.insert(event.services.begin(), event.services.end());
  if (event.manufacturerData) {
    advertisement._manufacturerData =
        std::make_shared<QORDataProperty>(std::move(*event.manufacturerData));
  }

  PeripheralPtr peripheral = PeripheralWithUUID(event.identifier);
  if (!peripheral) {
    peripheral = MeetStranger(event, advertisement);
  } else if (!event.name.empty() && !MetaDataNumber(event.identifier, kInterfaceTypeKey)) {
    // The whole name may follow a shortened one. Once the device is listed, its name is part of
    // what it is known by, and stays.
    peripheral->SetName(NameOf(event));
  }
  if (peripheral) ProcessAdvertisement(peripheral, advertisement, event.rssi);
}

// Adds to the advertisement what the device has said before, and admits it once that is enough.
PeripheralPtr BLECentral::MeetStranger(const qor::ble_event::Advertisement& event,
                                       BLEAdvertisementPacketData& advertisement) {
  std::string name = NameOf(event);
  // The record is taken out and, if the device still can't be admitted, put back with the merged
  // data and a new time. Fresh data win; older ones only fill gaps. If one packet brings just a
  // name and the next just manufacturer data, the second admits the device under the first one's
  // name.
  if (auto earlier = mStrangers.extract(event.identifier)) {
    Stranger& known = earlier.mapped();
    if (name.empty()) name = std::move(known.name);
    if (!advertisement._manufacturerData)
      advertisement._manufacturerData = known.advertisement._manufacturerData;
    if (advertisement._serviceUUIDs.empty())
      advertisement._serviceUUIDs = std::move(known.advertisement._serviceUUIDs);
  }
  const bool telling = advertisement._manufacturerData || !advertisement._serviceUUIDs.empty() ||
                       IsHeartRateMonitorName(name);
  if (name.empty() || !telling) {
    // With 4096 strangers stored, a known one still finds room, because its extraction left 4095.
    // A new one is dropped until pruning frees a place.
    if (mStrangers.size() < kMaxStrangers)
      mStrangers[event.identifier] = {name, advertisement, QORDate::OSGetCurrentEpochSeconds()};
    return nullptr;
  }
  const auto peripheral = std::make_shared<BLEPeripheral>(*this, name, event.identifier);
  AdmitNewPeripheral(peripheral, advertisement, event.rssi);
  return peripheral;
}

void BLECentral::AdmitNewPeripheral(const PeripheralPtr& peripheral,
                                    const BLEAdvertisementPacketData& advertisement, double rssi) {
  {
    qor::MutexLock lock(mMutex);
    // Creates the entry with empty metadata. The identifier can't be present yet: the queue has
    // just looked it up, and peripherals are added nowhere else.
    mByIdentifier[peripheral->Identifier()].peripheral = peripheral;
    mDiscoveredPeripherals.push_back(peripheral);
  }
  // Before the clients give it its type: from then on a search on another thread finds it.
  if (CountsAsHeard(*peripheral, advertisement))
    NoteSignal(*peripheral, rssi, advertisement._isConnectable);
  ZDKLogging::LogString("### Discovered peripheral with Name: \"%s\" and Identifier: \"%s\" ...",
                        peripheral->Name().c_str(), peripheral->Identifier().c_str());
  PerformActionOnClients(
      [&](auto& client) { client.CentralDidDiscoverNewPeripheral(peripheral, advertisement); });
}

void BLECentral::NoteSignal(BLEPeripheral& peripheral, double rssi, bool connectable) {
  peripheral.SetRSSI(rssi);
  // A time of 0 lies before any limit, so a peripheral that isn't connectable counts as stale at
  // once.
  SetAdvertisingTime(peripheral, connectable ? QORDate::OSGetCurrentEpochSeconds() : 0);
}

void BLECentral::ProcessAdvertisement(const PeripheralPtr& peripheral,
                                      const BLEAdvertisementPacketData& advertisement,
                                      double rssi) {
  if (!CountsAsHeard(*peripheral, advertisement)) return;
  const bool connectable = advertisement._isConnectable;
  // Neither signal nor time is refreshed while the peripheral is in use, and clients don't get the
  // advertisement.
  if (peripheral->IsInUse()) {
    if (connectable) {
      GUtils::Trace(3,
                    "*** Peripheral received advert while connecting or connected (in use). Will "
                    "discard advert.");
    }
    return;
  }

  NoteSignal(*peripheral, rssi, connectable);
  if (GUtils::WantsTrace(7)) {
    ZDKLogging::LogString("### Peripheral %s has an RSSI = %s and _isConnectable = %d",
                          peripheral->Name().c_str(), qor::FormatDouble(rssi, 6).c_str(),
                          connectable);
  }
  // Only a real change of state is reported, and before the advertisement itself, so clients
  // already see the new state when they receive it.
  const bool changed = connectable
                           ? peripheral->ChangeState(State::kUnavailable, State::kAvailable)
                           : peripheral->ChangeState(State::kAvailable, State::kUnavailable);
  PerformActionOnClients([&](auto& client) {
    if (changed) client.CentralDidDetectAdvertisingStateChange(peripheral);
    client.CentralDidReceiveAdvertisement(peripheral, advertisement, rssi);
  });
}

void BLECentral::PruneStalePeripherals() {
  const double now = QORDate::OSGetCurrentEpochSeconds();
  const double limit = now - StayAliveIntervalSeconds();
  // Strangers are pruned even when no scan is running, unlike the peripherals below.
  std::erase_if(mStrangers, [limit](const auto& entry) { return entry.second.heardAt < limit; });

  std::vector<PeripheralPtr> stale;
  {
    qor::MutexLock lock(mMutex);
    if (!mScanning) return;
    if (std::ranges::count(mActivePeripherals, State::kConnecting, &BLEPeripheral::GetState) > 0)
      mDeafUntil = now;
    // Each pass during a connection attempt moves mDeafUntil to now, so silence counts again only
    // after a whole interval of listening. If the last such pass was at 1000 and the interval is
    // 10, nobody is marked until now exceeds 1010.
    if (mDeafUntil >= limit) return;
    for (const auto& [identifier, entry] : mByIdentifier) {
      if (NumberIn(entry.metaData, kAdvertisedAtKey).value_or(0) < limit)
        stale.push_back(entry.peripheral);
    }
  }
  for (const auto& peripheral : stale) {
    // The lock is released, so the state may have changed since. This also skips those in use and
    // those marked earlier, which stay below the limit and are collected again on each pass.
    if (!peripheral->ChangeState(State::kAvailable, State::kUnavailable)) continue;
    ZDKLogging::LogString("### Peripheral %s is stale...", peripheral->Name().c_str());
    PerformActionOnClients(
        [&](auto& client) { client.CentralDidDetectAdvertisingStateChange(peripheral); });
  }
}

void BLECentral::Handle(const qor::ble_event::Connected& event) {
  const auto peripheral = PeripheralMatching(event.link);
  if (!peripheral) return;
  // The peripheral learns of it before the clients do, so that they find its state up to date.
  peripheral->ConnectionSucceeded();
  PerformActionOnClients([&](auto& client) { client.CentralDidConnectPeripheral(peripheral); });
}

void BLECentral::Handle(const qor::ble_event::ConnectFailed& event) {
  const auto peripheral = PeripheralMatching(event.link);
  if (!peripheral) return;
  peripheral->ConnectionFailed();
  PerformActionOnClients([&](auto& client) {
    client.CentralDidFailToConnectPeripheral(peripheral, ZDKErrorCode::kConnectFailed);
  });
}

void BLECentral::Handle(const qor::ble_event::Disconnected& event) {
  const auto peripheral = PeripheralMatching(event.link);
  if (!peripheral) return;
  // Chosen before LinkEnded is called, while the state still tells whether the link was being set
  // up. A lost link takes precedence; an end that is neither lost nor during connecting is no
  // error.
  const ZDKErrorCode code = event.lost ? ZDKErrorCode::kLinkLost
                            : peripheral->GetState() == State::kConnecting
                                ? ZDKErrorCode::kDisconnectedWhileConnecting
                                : ZDKErrorCode::kNone;
  peripheral->LinkEnded(event.lost);
  PerformActionOnClients(
      [&](auto& client) { client.CentralDidDisconnectPeripheral(peripheral, code); });
}

// Takes the events that have no overload of their own, as a non-template function wins for an
// equal match. Such an event needs a link and a matching Receive in BLEPeripheral, or this won't
// compile. The central's clients aren't told.
template <class Answer>
void BLECentral::Handle(const Answer& event) {
  if (const auto peripheral = PeripheralMatching(event.link)) peripheral->Receive(event);
}

}  // namespace RQ7IO_sdk::ZDK
