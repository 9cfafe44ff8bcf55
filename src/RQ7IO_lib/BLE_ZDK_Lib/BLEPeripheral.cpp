/*
 * Takes one device through its single connection and routes the radio's events to those who wait
 * for them. Connect stores an attempt, which the first outcome takes away and reports. Discovery
 * requests wait in a map until their characteristics are known; after that, values and write
 * answers go to the characteristic, and notification answers to the link. The atomic mState
 * decides which steps are still allowed. mMutex guards the name, the attempt, the callbacks and
 * the maps, and is released before the host or a callback is called.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLEPeripheral.h"

#include <string_view>
#include <utility>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECentral.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECharacteristic.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLELink.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GQORSimpleTimer.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/platform/Numbers.h"

namespace RQ7IO_sdk::ZDK {

// The central must already be owned by a shared_ptr, or the weak pointer stays empty and Connect
// does nothing.
BLEPeripheral::BLEPeripheral(BLECentral& central, std::string name, std::string identifier)
    : mCentral(central.weak_from_this()),
      mQueue(central.Queue()),
      mLink(std::make_shared<BLELink>(central.Host())),
      mIdentifier(std::move(identifier)),
      mName(std::move(name)) {}

BLEPeripheral::~BLEPeripheral() {
  GUtils::Trace(7, "~BLEPeripheral");
}

std::string BLEPeripheral::Name() const {
  qor::MutexLock lock(mMutex);
  return mName;
}

bool BLEPeripheral::SetName(const std::string& name) {
  qor::MutexLock lock(mMutex);
  if (name.empty() || name == mName) return false;
  mName = name;
  return true;
}

qor::BleLinkId BLEPeripheral::LinkId() const {
  return mLink->Id();
}

// False, with no change, unless the state is `from`.
bool BLEPeripheral::ChangeState(State from, State to) {
  if (!mState.compare_exchange_strong(from, to)) return false;
  TraceChange(from, to);
  return true;
}

void BLEPeripheral::TraceChange(State from, State to) const {
  // Name() locks mMutex, so the caller must not hold it.
  if (from == to) return;
  ZDKLogging::LogString("### Peripheral %s state is changing from %d to %d", Name().c_str(),
                        static_cast<int>(from), static_cast<int>(to));
}

void BLEPeripheral::Connect(double timeoutSeconds, ZDKCompletion completion) {
  const auto central = mCentral.lock();
  if (!central) return;
  central->AddActivePeripheral(shared_from_this());
  // Tries again when the state moves between available and unavailable meanwhile. The order of the
  // enum counts here: kConnecting and all after it are in use, so the object connects at most
  // once.
  for (State state = mState;; state = mState) {
    if (state >= State::kConnecting) return;
    if (ChangeState(state, State::kConnecting)) break;
  }

  auto attempt = std::make_unique<Attempt>();
  attempt->completion = std::move(completion);
  // A limit of 2.5 s gives a timer of 2500 ms. It holds the peripheral weakly, since the
  // peripheral owns it through mAttempt and neither would be freed.
  if (timeoutSeconds != 0) {
    attempt->timer = std::make_unique<GQORFunctionTimer>(mQueue, [weak = weak_from_this()] {
      if (const auto self = weak.lock()) self->ConnectionFailed();
    });
    attempt->timer->OSStart(qor::SaturateCast<int>(timeoutSeconds * 1000));
  }
  {
    // Stored before the host is asked, so that its answer finds the attempt.
    qor::MutexLock lock(mMutex);
    mAttempt = std::move(attempt);
  }
  mLink->Host().Connect(LinkId(), mIdentifier);
  // A Disconnect on another thread may have reached the host first.
  if (mState == State::kDisconnected) Disconnect();
}

// Success, failure, timeout and Disconnect all come through here. The first gets the attempt; the
// others get null and report nothing.
std::unique_ptr<BLEPeripheral::Attempt> BLEPeripheral::TakeAttempt() {
  qor::MutexLock lock(mMutex);
  return std::move(mAttempt);
}

void BLEPeripheral::ConnectionSucceeded() {
  const auto attempt = TakeAttempt();
  if (attempt && ChangeState(State::kConnecting, State::kConnected) && attempt->completion)
    attempt->completion({});
}

void BLEPeripheral::ConnectionFailed() {
  const auto attempt = TakeAttempt();
  if (!attempt) return;
  // After a timeout the host may still be trying.
  mLink->Host().Disconnect(LinkId());
  if (attempt->completion)
    attempt->completion({ZDKErrorCode::kConnectFailed, "Peripheral failed to connect."});
}

void BLEPeripheral::Disconnect() {
  GUtils::Trace(7, "BLEPeripheral::Disconnect");
  TraceChange(mState.exchange(State::kDisconnected), State::kDisconnected);
  // Destroys the attempt and its timer, with the completion uncalled.
  TakeAttempt();
  mLink->EndWaits();
  mLink->Host().Disconnect(LinkId());
  ResetCharacteristicDiscoveryRequestQueue();
}

void BLEPeripheral::ResetCharacteristicDiscoveryRequestQueue() {
  // Outlives the lock, so the callbacks are destroyed with mMutex free.
  std::map<qor::BleCharacteristicId, DiscoveryCallback> dropped;
  qor::MutexLock lock(mMutex);
  dropped.swap(mDiscoveryRequests);
}

// Only the loss of an established connection is a surprise: after Disconnect the state is
// kDisconnected, so ChangeState fails and the callback isn't called.
void BLEPeripheral::LinkEnded(bool lost) {
  // The state comes first: whoever is woken will ask for it.
  const bool surprise = lost && ChangeState(State::kConnected, State::kSurpriseDisconnected);
  mLink->EndWaits();
  if (!surprise) {
    GUtils::Trace(7,
                  "### Peripheral disconnected when not connected. This was probably due to normal "
                  "(non-surprise conditions)");
    return;
  }
  qor::MutexLock lock(mMutex);
  // A copy, so that the callback may replace itself while it runs.
  const ZDKCompletion callback = mSurpriseDisconnectCallback;
  lock.Unlock();
  if (callback) callback({ZDKErrorCode::kLinkLost, "Surprise disconnect."});
}

void BLEPeripheral::SetSurpriseDisconnectCallback(ZDKCompletion callback) {
  qor::MutexLock lock(mMutex);
  mSurpriseDisconnectCallback.swap(callback);
}

void BLEPeripheral::EndWaits() {
  mLink->EndWaits();
}

void BLEPeripheral::AddCharacteristicDiscoveryRequest(const qor::BleCharacteristicId& id,
                                                      DiscoveryCallback callback) {
  qor::MutexLock lock(mMutex);
  mDiscoveryRequests[id].swap(callback);
}

void BLEPeripheral::BeginResolvingCharacteristicDiscoveryRequests() {
  // With two requests and one of the characteristics known, that one is answered and removed here,
  // and the host is asked for the other alone.
  AnswerRequestsForKnownCharacteristics();
  std::vector<qor::BleCharacteristicId> missing;
  {
    qor::MutexLock lock(mMutex);
    for (const auto& request : mDiscoveryRequests) missing.push_back(request.first);
  }
  GUtils::Trace(7, "Starting PlatformBeginDiscovery");
  for (const auto& id : missing)
    ZDKLogging::LogString("Looking for: %s", id.characteristic.c_str());
  if (!missing.empty()) mLink->Host().Discover(LinkId(), missing);
}

void BLEPeripheral::AnswerRequestsForKnownCharacteristics() {
  std::vector<std::pair<DiscoveryCallback, std::shared_ptr<BLECharacteristic>>> answers;
  {
    qor::MutexLock lock(mMutex);
    for (const auto& [id, characteristic] : mCharacteristics) {
      // Taken out of the map, a request is answered once. The callbacks run after the lock is
      // released, since they may need mMutex, for example to add a request.
      if (auto request = mDiscoveryRequests.extract(id))
        answers.emplace_back(std::move(request.mapped()), characteristic);
    }
  }
  for (const auto& [callback, characteristic] : answers) {
    if (callback) callback(characteristic);
  }
}

std::shared_ptr<BLECharacteristic> BLEPeripheral::GetDiscoveredCharacteristic(
    const qor::BleCharacteristicId& id) const {
  qor::MutexLock lock(mMutex);
  const auto entry = mCharacteristics.find(id);
  return entry == mCharacteristics.end() ? nullptr : entry->second;
}

void BLEPeripheral::Receive(const qor::ble_event::Characteristics& event) {
  // A report that comes after Disconnect must not create characteristics or answer requests.
  if (mState != State::kConnected) return;
  std::string_view service;
  for (const auto& [id, properties] : event.found) {
    // Logs a service once for each run of its characteristics: entries from A, A and B log A, then
    // B.
    if (std::exchange(service, id.service) != id.service)
      ZDKLogging::LogString("### Discovered service: %s", id.service.c_str());
    ZDKLogging::LogString("### Discovered char: %s", id.characteristic.c_str());
    qor::MutexLock lock(mMutex);
    // A characteristic that is reported again keeps its first object, with the completions and the
    // callback that it holds.
    mCharacteristics.try_emplace(id, std::make_shared<BLECharacteristic>(mLink, id, properties));
  }
  AnswerRequestsForKnownCharacteristics();
}

void BLEPeripheral::Receive(const qor::ble_event::Value& event) {
  if (const auto characteristic = GetDiscoveredCharacteristic(event.id))
    characteristic->ReadDidComplete(event.ok, event.bytes);
}

void BLEPeripheral::Receive(const qor::ble_event::Written& event) {
  if (const auto characteristic = GetDiscoveredCharacteristic(event.id))
    characteristic->WriteDidComplete(event.ok);
}

void BLEPeripheral::Receive(const qor::ble_event::NotifyState& event) {
  mLink->NotifyStateAnswered(event.id, event.ok);
}

}  // namespace RQ7IO_sdk::ZDK
