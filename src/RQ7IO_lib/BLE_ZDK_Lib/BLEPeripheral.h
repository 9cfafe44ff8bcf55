#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/ZDKResult.h"
#include "src/platform/BleHost.h"
#include "src/platform/Mutex.h"

namespace qor {
class SerialQueue;
}

namespace RQ7IO_sdk::ZDK {

class BLECentral;
class BLECharacteristic;
class BLELink;
class GQORSimpleTimer;

// A remote device as the central knows it. The object serves one connection: after that the central
// forgets it, and the device's next advertisement makes a new one. Any thread may call it;
// callbacks come on the radio's queue, with no lock held.
class BLEPeripheral : public std::enable_shared_from_this<BLEPeripheral> {
 public:
  enum class State {
    kAvailable,    // advertises and would accept a connection
    kUnavailable,  // has fallen silent, or advertises that it wouldn't
    kConnecting,   // also after a failed attempt, until Disconnect
    kConnected,
    kSurpriseDisconnected,
    kDisconnected,
  };
  using DiscoveryCallback = std::function<void(const std::shared_ptr<BLECharacteristic>&)>;

  BLEPeripheral(BLECentral& central, std::string name, std::string identifier);
  ~BLEPeripheral();

  const std::string& Identifier() const { return mIdentifier; }
  std::string Name() const EXCLUDES(mMutex);
  // An empty name is ignored. True when the name changed.
  bool SetName(const std::string& name) EXCLUDES(mMutex);
  double RSSI() const { return mRSSI; }
  void SetRSSI(double rssi) { mRSSI = rssi; }
  State GetState() const { return mState; }
  bool IsInUse() const { return mState >= State::kConnecting; }
  const std::shared_ptr<qor::SerialQueue>& Queue() const { return mQueue; }

  // True for the first caller only. A peripheral is listed under several types of device, and only
  // one open device may use it, or end its connection.
  bool Claim() { return !mClaimed.exchange(true); }

  // Connects, within `timeoutSeconds` unless that is 0, and reports once. A peripheral that is in
  // use does nothing and never reports.
  void Connect(double timeoutSeconds, ZDKCompletion completion) EXCLUDES(mMutex);

  // Ends the link or the attempt. Completions and discovery requests that wait are dropped.
  void Disconnect() EXCLUDES(mMutex);

  // Is told when the link is lost.
  void SetSurpriseDisconnectCallback(ZDKCompletion callback) EXCLUDES(mMutex);

  // Ends every wait for this peripheral to switch notifications, now and from now on: for whoever
  // closes it while another thread may be waiting.
  void EndWaits();

  // Notes a characteristic to look for; a later request for the same one replaces it. The callback
  // may be empty. It is never called for a characteristic that the device doesn't have.
  void AddCharacteristicDiscoveryRequest(const qor::BleCharacteristicId& id,
                                         DiscoveryCallback callback) EXCLUDES(mMutex);

  // Answers the requests for characteristics that are known, and asks the device for the rest.
  void BeginResolvingCharacteristicDiscoveryRequests() EXCLUDES(mMutex);

  // Drops the requests, unanswered.
  void ResetCharacteristicDiscoveryRequestQueue() EXCLUDES(mMutex);

  // Null until the device has reported it.
  std::shared_ptr<BLECharacteristic> GetDiscoveredCharacteristic(
      const qor::BleCharacteristicId& id) const EXCLUDES(mMutex);

  // False once the central has forgotten it.
  bool IsValid() const { return mValid; }

 private:
  friend class BLECentral;

  // For the central.
  void Invalidate() { mValid = false; }
  qor::BleLinkId LinkId() const;
  bool ChangeState(State from, State to);
  void TraceChange(State from, State to) const;
  void ConnectionSucceeded() EXCLUDES(mMutex);
  void ConnectionFailed() EXCLUDES(mMutex);
  void LinkEnded(bool lost) EXCLUDES(mMutex);
  void Receive(const qor::ble_event::Characteristics& event) EXCLUDES(mMutex);
  void Receive(const qor::ble_event::Value& event);
  void Receive(const qor::ble_event::Written& event);
  void Receive(const qor::ble_event::NotifyState& event);

  // An attempt to connect, from Connect until its outcome is known.
  struct Attempt {
    ZDKCompletion completion;
    std::unique_ptr<GQORSimpleTimer> timer;
  };
  std::unique_ptr<Attempt> TakeAttempt() EXCLUDES(mMutex);
  void AnswerRequestsForKnownCharacteristics() EXCLUDES(mMutex);

  const std::weak_ptr<BLECentral> mCentral;
  const std::shared_ptr<qor::SerialQueue> mQueue;
  const std::shared_ptr<BLELink> mLink;
  const std::string mIdentifier;
  std::atomic<State> mState = State::kAvailable;
  std::atomic<double> mRSSI = 0;
  std::atomic<bool> mValid = true;
  std::atomic<bool> mClaimed = false;

  mutable qor::Mutex mMutex;
  std::string mName GUARDED_BY(mMutex);
  std::unique_ptr<Attempt> mAttempt GUARDED_BY(mMutex);
  ZDKCompletion mSurpriseDisconnectCallback GUARDED_BY(mMutex);
  std::map<qor::BleCharacteristicId, std::shared_ptr<BLECharacteristic>> mCharacteristics
      GUARDED_BY(mMutex);
  std::map<qor::BleCharacteristicId, DiscoveryCallback> mDiscoveryRequests GUARDED_BY(mMutex);
};

using PeripheralPtr = std::shared_ptr<BLEPeripheral>;

}  // namespace RQ7IO_sdk::ZDK
