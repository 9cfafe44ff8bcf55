#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECentral.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterface.h"

namespace RQ7IO_sdk::ZDK {

class BluetoothSmartInterface;

class HWInterfaceConnectionManangerClientProtocol {
 public:
  virtual ~HWInterfaceConnectionManangerClientProtocol() = default;

  // The peripherals of a known type that this scan has found: on the radio's queue whenever there
  // is one more, and on the caller's thread when the scan is stopped.
  virtual void ConnectionManagerDidUpdateListOfDiscoveredPeripherals(
      const std::vector<PeripheralPtr>& peripherals) = 0;
};

// Stands between the central and the open devices: it gives each peripheral its type, and makes and
// connects ("pairs") the interface for one on request. Any thread may call it.
class HWInterfaceConnectionManager
    : public BLECentralClientProtocol,
      public QORClientMessaging<HWInterfaceConnectionManangerClientProtocol>,
      public std::enable_shared_from_this<HWInterfaceConnectionManager> {
 public:
  // The interface is null when the result is a failure.
  using PairingCompletion = std::function<void(const InterfacePtr&, const ZDKResult&)>;

  static constexpr int kRadioIsOff = -300;

  // Makes the manager, and the central, if there is none.
  static std::shared_ptr<HWInterfaceConnectionManager> SharedManager();
  // Null if there is none.
  static std::shared_ptr<HWInterfaceConnectionManager> ExistingManager();
  // Stops the scan and lets go of the manager.
  static void FlushSharedManager();

  ~HWInterfaceConnectionManager() override;

  BLECentral& Central() const { return *mCentral; }

  // Factories are asked in the order of their registration; the first that knows a device has it.
  void RegisterFactory(const HWInterfaceFactory* factory) EXCLUDES(mMutex);
  void ClearAllFactories() EXCLUDES(mMutex);

  // 0, or kRadioIsOff. Until StopScanning, the scan starts whenever the radio comes on.
  int StartScanning() EXCLUDES(mMutex);
  void StopScanning() EXCLUDES(mMutex);

  HWInterfaceType TypeOfPeripheral(const BLEPeripheral& peripheral) const;

  // Among those of a known type that the last scan found.
  PeripheralPtr PeripheralWithIdentifier(const std::string& identifier) const EXCLUDES(mMutex);

  // Reports once, unless it is cancelled: at once when the peripheral is paired already or can't be
  // paired at all, otherwise on the radio's queue within 10 s.
  void CreateAndPairInterfaceToPeripheral(const PeripheralPtr& peripheral,
                                          PairingCompletion completion) EXCLUDES(mMutex);

  // Ends the pairing, however far it has come, and disconnects.
  void CancelCreationAndPairing(const PeripheralPtr& peripheral) EXCLUDES(mMutex);

  InterfacePtr InterfaceAlreadyPairedWithPeripheral(const PeripheralPtr& peripheral) const
      EXCLUDES(mMutex);
  void UnpairInterface(const InterfacePtr& interface) EXCLUDES(mMutex);

 private:
  using Interfaces = std::vector<std::shared_ptr<BluetoothSmartInterface>>;

  explicit HWInterfaceConnectionManager(std::shared_ptr<BLECentral> central)
      : mCentral(std::move(central)) {}

  void CentralBecameAvailable() override;
  void CentralDidDiscoverNewPeripheral(const PeripheralPtr& peripheral,
                                       const BLEAdvertisementPacketData& advertisement) override;
  void CentralDidReceiveAdvertisement(const PeripheralPtr& peripheral,
                                      const BLEAdvertisementPacketData& advertisement,
                                      double rssi) override;
  void CentralWillUndiscoverPeripheral(const PeripheralPtr& peripheral) override;

  std::vector<const HWInterfaceFactory*> Factories() const EXCLUDES(mMutex);
  void Identify(const PeripheralPtr& peripheral, const BLEAdvertisementPacketData& advertisement)
      EXCLUDES(mMutex);
  void ReportPeripherals() EXCLUDES(mMutex);
  bool EndPending(const InterfacePtr& interface, bool paired) EXCLUDES(mMutex);

  const std::shared_ptr<BLECentral> mCentral;
  std::atomic<bool> mScanning = false;
  mutable qor::Mutex mMutex;
  std::vector<const HWInterfaceFactory*> mFactories GUARDED_BY(mMutex);
  Interfaces mPendingInterfaces GUARDED_BY(mMutex);
  Interfaces mPairedInterfaces GUARDED_BY(mMutex);
  std::vector<PeripheralPtr> mFilteredPeripherals GUARDED_BY(mMutex);
};

}  // namespace RQ7IO_sdk::ZDK
