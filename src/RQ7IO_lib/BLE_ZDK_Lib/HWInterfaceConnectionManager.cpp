/*
 * Turns advertisements into a list of peripherals with known types, and one of those into a
 * connected interface on request. The registered factories are asked for a type, which goes into
 * the central's metadata before the peripheral joins the filtered list and the clients hear of it.
 * A pairing request reads that type back, has a factory build the interface and keeps it pending
 * until its connection sequence ends. One mutex guards the lists, and it is released before
 * clients, factories, interfaces or completions are called.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterfaceConnectionManager.h"

#include <algorithm>
#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BluetoothSmartInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/SharedInstance.h"

namespace RQ7IO_sdk::ZDK {
namespace {

using Manager = HWInterfaceConnectionManager;

// The caller must hold mMutex, which guards both lists this is used on. The result shares
// ownership, so it outlives the lock and the entry.
template <class Interfaces>
typename Interfaces::value_type InterfaceOf(const Interfaces& interfaces,
                                            const PeripheralPtr& peripheral) {
  const auto entry =
      std::ranges::find(interfaces, peripheral, &BluetoothSmartInterface::Peripheral);
  return entry == interfaces.end() ? nullptr : *entry;
}

}  // namespace

std::shared_ptr<Manager> Manager::SharedManager() {
  const auto central = BLECentral::SharedCentral();
  return SharedInstance<Manager>::GetOr([&] {
    std::shared_ptr<Manager> manager(new Manager(central));
    // The constructor can't do this: the central takes a shared pointer, and none owns the manager
    // until construction is over.
    central->AddClient(manager);
    return manager;
  });
}

std::shared_ptr<Manager> Manager::ExistingManager() {
  return SharedInstance<Manager>::Existing();
}

void Manager::FlushSharedManager() {
  const auto manager = SharedInstance<Manager>::Take();
  if (!manager) return;
  manager->mCentral->RemoveClient(manager);
  manager->StopScanning();
  manager->ClearAllFactories();
}

HWInterfaceConnectionManager::~HWInterfaceConnectionManager() {
  GUtils::Trace(7, "~HWInterfaceConnectionManager()");
}

void Manager::RegisterFactory(const HWInterfaceFactory* factory) {
  qor::MutexLock lock(mMutex);
  if (std::ranges::count(mFactories, factory) == 0) mFactories.push_back(factory);
}

void Manager::ClearAllFactories() {
  qor::MutexLock lock(mMutex);
  mFactories.clear();
}

std::vector<const HWInterfaceFactory*> Manager::Factories() const {
  qor::MutexLock lock(mMutex);
  return mFactories;
}

int Manager::StartScanning() {
  if (mCentral->IsScanning()) return 0;
  {
    qor::MutexLock lock(mMutex);
    mFilteredPeripherals.clear();
  }
  // Set before the radio is checked, so that even after kRadioIsOff the request stands and
  // CentralBecameAvailable starts the scan later.
  mScanning = true;
  if (!mCentral->BLEIsAvailableAndEnabled()) return kRadioIsOff;
  mCentral->StartScanning();
  return 0;
}

void Manager::StopScanning() {
  // Cleared before the central is stopped. In the other order, CentralBecameAvailable could start
  // the scan after the stop and still read true in its second check, and the scan would go on.
  mScanning = false;
  mCentral->StopScanning();
  ReportPeripherals();
}

void Manager::CentralBecameAvailable() {
  if (!mScanning) return;
  mCentral->StartScanning();
  if (!mScanning) mCentral->StopScanning();  // another thread's stop may have come in between
}

void Manager::ReportPeripherals() {
  qor::MutexLock lock(mMutex);
  // Clients get a copy, with the mutex released, because they may call back: _IAmTheDiscoverer can
  // answer with StopScanning, which comes here again and takes mMutex.
  const std::vector<PeripheralPtr> peripherals = mFilteredPeripherals;
  lock.Unlock();
  PerformActionOnClients([&](auto& client) {
    client.ConnectionManagerDidUpdateListOfDiscoveredPeripherals(peripherals);
  });
}

HWInterfaceType Manager::TypeOfPeripheral(const BLEPeripheral& peripheral) const {
  const auto type = mCentral->MetaDataNumber(peripheral.Identifier(), kInterfaceTypeKey);
  return static_cast<HWInterfaceType>(static_cast<int32_t>(type.value_or(0)));
}

PeripheralPtr Manager::PeripheralWithIdentifier(const std::string& identifier) const {
  qor::MutexLock lock(mMutex);
  const auto entry =
      std::ranges::find(mFilteredPeripherals, identifier, &BLEPeripheral::Identifier);
  return entry == mFilteredPeripherals.end() ? nullptr : *entry;
}

void Manager::CentralDidDiscoverNewPeripheral(const PeripheralPtr& peripheral,
                                              const BLEAdvertisementPacketData& advertisement) {
  Identify(peripheral, advertisement);
}

void Manager::CentralDidReceiveAdvertisement(const PeripheralPtr& peripheral,
                                             const BLEAdvertisementPacketData& advertisement,
                                             double) {
  // A peripheral that no factory recognised has no stored type, so each further advertisement
  // gives it another try. Once a type is stored, the factories are no longer asked.
  if (!mCentral->MetaDataNumber(peripheral->Identifier(), kInterfaceTypeKey))
    Identify(peripheral, advertisement);
}

void Manager::Identify(const PeripheralPtr& peripheral,
                       const BLEAdvertisementPacketData& advertisement) {
  int32_t type = 0;
  for (const HWInterfaceFactory* factory : Factories()) {
    type = static_cast<int32_t>(factory->TypeFromAdvertisement(*peripheral, advertisement));
    if (type != 0) break;
  }
  if (type == 0) return;

  ZDKLogging::LogString("### Factory identified %s as type 0x%x", peripheral->Name().c_str(), type);
  // Stored before the report below, so that a client can already get the type from
  // TypeOfPeripheral when it hears of the peripheral.
  mCentral->AccessMetaDataForPeripheralIdentifier(
      peripheral->Identifier(), [type](QORDictionary& metaData) {
        metaData.SetPropForKey(kInterfaceTypeKey, std::make_unique<QORValue>(type));
      });
  {
    qor::MutexLock lock(mMutex);
    // One that was forgotten meanwhile would never be taken out again.
    if (!peripheral->IsValid() || std::ranges::count(mFilteredPeripherals, peripheral) > 0) return;
    mFilteredPeripherals.push_back(peripheral);
  }
  ReportPeripherals();
}

void Manager::CentralWillUndiscoverPeripheral(const PeripheralPtr& peripheral) {
  qor::MutexLock lock(mMutex);
  std::erase(mFilteredPeripherals, peripheral);
}

void Manager::CreateAndPairInterfaceToPeripheral(const PeripheralPtr& peripheral,
                                                 PairingCompletion completion) {
  if (const auto paired = InterfaceAlreadyPairedWithPeripheral(peripheral))
    return completion(paired, {});

  const HWInterfaceType type = TypeOfPeripheral(*peripheral);
  InterfacePtr created;
  for (const HWInterfaceFactory* factory : Factories()) {
    if (!created) created = factory->CreateHWInterfaceFromType(peripheral, type);
  }
  const auto interface = std::dynamic_pointer_cast<BluetoothSmartInterface>(created);
  if (!interface) {
    return completion(
        nullptr, {ZDKErrorCode::kNoInterface,
                  created ? "Could not create appropriate interface for this non-ble peripheral"
                          : "Could not create appropriate interface for this peripheral"});
  }

  {
    qor::MutexLock lock(mMutex);
    // This has to come before the connection sequence begins: EndPending looks here, and a
    // sequence that ended at once would otherwise pass for a cancelled one.
    mPendingInterfaces.push_back(interface);
  }
  // The manager owns the interface while it is pending, so the callback refers back to the manager
  // only weakly. If the manager is gone by then, the completion isn't called.
  interface->BeginConnectionSequence([weak = weak_from_this(), completion = std::move(completion)](
                                         const InterfacePtr& ended, const ZDKResult& result) {
    const auto self = weak.lock();
    if (self && self->EndPending(ended, !result.Failed()))
      completion(result.Failed() ? nullptr : ended, result);
  });
}

// False when the pairing was cancelled.
bool Manager::EndPending(const InterfacePtr& interface, bool paired) {
  qor::MutexLock lock(mMutex);
  const auto entry = std::find(mPendingInterfaces.begin(), mPendingInterfaces.end(), interface);
  if (entry == mPendingInterfaces.end()) return false;
  // Copied before the erase, which invalidates the iterator. Both happen under one lock, so
  // CancelCreationAndPairing finds the interface in one list or the other.
  if (paired) mPairedInterfaces.push_back(*entry);
  mPendingInterfaces.erase(entry);
  return true;
}

void Manager::CancelCreationAndPairing(const PeripheralPtr& peripheral) {
  qor::MutexLock lock(mMutex);
  const auto paired = InterfaceOf(mPairedInterfaces, peripheral);
  const auto pending = InterfaceOf(mPendingInterfaces, peripheral);
  // From here on EndPending returns false for this interface, which keeps the completion from
  // being called. When nothing is pending the pointer is null and matches no entry.
  std::erase(mPendingInterfaces, pending);
  lock.Unlock();

  if (pending) pending->InvalidateConnectionChecklist();
  if (paired) {
    UnpairInterface(paired);
  } else {
    peripheral->Disconnect();
  }
}

InterfacePtr Manager::InterfaceAlreadyPairedWithPeripheral(const PeripheralPtr& peripheral) const {
  qor::MutexLock lock(mMutex);
  return InterfaceOf(mPairedInterfaces, peripheral);
}

void Manager::UnpairInterface(const InterfacePtr& interface) {
  interface->Invalidate({});
  qor::MutexLock lock(mMutex);
  std::erase(mPairedInterfaces, interface);
}

}  // namespace RQ7IO_sdk::ZDK
