#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLEPeripheral.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORClientMessaging.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORProperty.h"
#include "src/platform/BleHost.h"
#include "src/platform/Mutex.h"

namespace RQ7IO_sdk::ZDK {

// Keys of a peripheral's metadata.
inline constexpr char kAdvertisedAtKey[] = "atTime";  // seconds since 1970; 0: not connectable
inline constexpr char kInterfaceTypeKey[] = "type";   // HWInterfaceType, once it is known

// Heart-rate monitors are told by their name, and need no maker's data.
bool IsHeartRateMonitorName(const std::string& name);

struct BLEAdvertisementPacketData {
  bool _isConnectable = true;
  std::shared_ptr<const QORDataProperty> _manufacturerData;  // null when there is none
  std::set<std::string> _serviceUUIDs;

  std::span<const uint8_t> ManufacturerBytes() const {
    return _manufacturerData ? _manufacturerData->Bytes() : std::span<const uint8_t>();
  }
};

// An observer of the central. It is called on the radio's queue; only the news that a peripheral is
// forgotten comes on the thread that caused it.
class BLECentralClientProtocol {
 public:
  virtual ~BLECentralClientProtocol() = default;
  virtual void CentralBecameAvailable() {}
  virtual void CentralBecameUnavailable() {}
  virtual void CentralDidDiscoverNewPeripheral(const PeripheralPtr&,
                                               const BLEAdvertisementPacketData&) {}
  virtual void CentralDidReceiveAdvertisement(const PeripheralPtr&,
                                              const BLEAdvertisementPacketData&, double /*rssi*/) {}
  virtual void CentralDidDetectAdvertisingStateChange(const PeripheralPtr&) {}
  virtual void CentralWillUndiscoverPeripheral(const PeripheralPtr&) {}
  virtual void CentralDidConnectPeripheral(const PeripheralPtr&) {}
  virtual void CentralDidFailToConnectPeripheral(const PeripheralPtr&, ZDKErrorCode) {}
  virtual void CentralDidDisconnectPeripheral(const PeripheralPtr&, ZDKErrorCode) {}
};

// The process's Bluetooth LE central: it keeps the peripherals that were heard, with a dictionary
// of metadata for each, and marks those that fall silent. It owns the radio's queue, on which every
// event of the host and every timer of the framework runs, and on which nothing waits. Any thread
// may call it.
class BLECentral : public QORClientMessaging<BLECentralClientProtocol>,
                   public std::enable_shared_from_this<BLECentral> {
 public:
  // Starts the central if there is none.
  static std::shared_ptr<BLECentral> SharedCentral();
  // Null if there is none.
  static std::shared_ptr<BLECentral> ExistingCentral();
  // Ends every link, and then the queue. No callback of the framework follows. Not on the queue.
  static void FlushSharedCentral();

  ~BLECentral();

  const std::shared_ptr<qor::SerialQueue>& Queue() const { return mQueue; }
  const std::shared_ptr<qor::BleHost>& Host() const { return mHost; }

  bool BLEIsAvailableAndEnabled() const { return mHost->IsRadioOn(); }

  // A new scan begins by forgetting the peripherals that aren't in use. While the radio is off, the
  // wish is kept until it comes on.
  void StartScanning() EXCLUDES(mMutex);
  void StopScanning() EXCLUDES(mMutex);
  bool IsScanning() const EXCLUDES(mMutex);

  // The peripherals that were heard, in the order of their admission.
  std::vector<PeripheralPtr> DiscoveredPeripherals() const EXCLUDES(mMutex);
  PeripheralPtr PeripheralWithUUID(const std::string& identifier) const EXCLUDES(mMutex);
  // Forgets a peripheral with its metadata, if it is this very object that the central holds.
  void UnadmitPeripheral(const PeripheralPtr& peripheral) EXCLUDES(mMutex);

  // The peripherals that were asked to connect: only these get the events of a link.
  void AddActivePeripheral(const PeripheralPtr& peripheral) EXCLUDES(mMutex);
  void RemoveActivePeripheral(const PeripheralPtr& peripheral) EXCLUDES(mMutex);

  // Only a discovered peripheral has metadata. The action runs under the central's lock.
  void AccessMetaDataForPeripheralIdentifier(const std::string& identifier,
                                             const std::function<void(QORDictionary&)>& action)
      EXCLUDES(mMutex);
  std::optional<double> MetaDataNumber(const std::string& identifier, const char* key) const
      EXCLUDES(mMutex);
  void SetAdvertisingTime(const BLEPeripheral& peripheral, double epochSeconds) EXCLUDES(mMutex);

  // How long a peripheral may stay unheard during a scan before it is unavailable.
  double StayAliveIntervalSeconds() const { return mStayAliveIntervalSeconds; }

  // ---- offered, but not called here

  std::vector<PeripheralPtr> ActivePeripherals() const EXCLUDES(mMutex);

  // A copy, which is empty when there is none.
  std::unique_ptr<QORDictionary> MetaDataForPeripheralIdentifier(
      const std::string& identifier) const EXCLUDES(mMutex);
  void RemoveMetaDataForPeripheralIdentifier(const std::string& identifier) EXCLUDES(mMutex);
  void ClearMetaDataMap() EXCLUDES(mMutex);

  void SetStayAliveIntervalSeconds(double seconds) { mStayAliveIntervalSeconds = seconds; }

 private:
  struct Discovered {
    PeripheralPtr peripheral;
    QORDictionary metaData;
  };

  // What is known so far of a device that can't be admitted yet.
  struct Stranger {
    std::string name;
    BLEAdvertisementPacketData advertisement;
    double heardAt = 0;
  };

  explicit BLECentral(std::shared_ptr<qor::BleHost> host);
  void Start();
  void Shutdown() EXCLUDES(mMutex);

  // On the queue.
  void Handle(const qor::ble_event::RadioState& event) EXCLUDES(mMutex);
  void Handle(qor::ble_event::Advertisement& event);
  void Handle(const qor::ble_event::Connected& event);
  void Handle(const qor::ble_event::ConnectFailed& event);
  void Handle(const qor::ble_event::Disconnected& event);
  template <class Answer>
  void Handle(const Answer& event);
  PeripheralPtr MeetStranger(const qor::ble_event::Advertisement& event,
                             BLEAdvertisementPacketData& advertisement);
  void AdmitNewPeripheral(const PeripheralPtr& peripheral,
                          const BLEAdvertisementPacketData& advertisement, double rssi)
      EXCLUDES(mMutex);
  void NoteSignal(BLEPeripheral& peripheral, double rssi, bool connectable) EXCLUDES(mMutex);
  void ProcessAdvertisement(const PeripheralPtr& peripheral,
                            const BLEAdvertisementPacketData& advertisement, double rssi);
  void PruneStalePeripherals() EXCLUDES(mMutex);
  PeripheralPtr PeripheralMatching(qor::BleLinkId link) const EXCLUDES(mMutex);

  void Forget(const PeripheralPtr& peripheral) REQUIRES(mMutex);
  void ReportForgotten(const PeripheralPtr& peripheral) EXCLUDES(mMutex);

  const std::shared_ptr<qor::BleHost> mHost;
  const std::shared_ptr<qor::SerialQueue> mQueue;
  std::thread mThread;
  std::unique_ptr<GQORSimpleTimer> mPruneTimer;
  std::atomic<double> mStayAliveIntervalSeconds = 10;
  std::unordered_map<std::string, Stranger> mStrangers;  // the queue's own
  // While it connects a peripheral, the radio may hear nobody else: that silence doesn't count.
  double mDeafUntil = 0;  // the queue's own

  // Held while the host is told to start or stop its scan, so that it hears the last word last.
  mutable qor::Mutex mMutex;
  std::vector<PeripheralPtr> mDiscoveredPeripherals GUARDED_BY(mMutex);
  std::unordered_map<std::string, Discovered> mByIdentifier GUARDED_BY(mMutex);
  std::vector<PeripheralPtr> mActivePeripherals GUARDED_BY(mMutex);
  bool mScanning GUARDED_BY(mMutex) = false;
  bool mStartScanWhenPoweredOn GUARDED_BY(mMutex) = false;
};

}  // namespace RQ7IO_sdk::ZDK
