/*
 * Searches for one peripheral through the connection manager. Start becomes a client, begins the
 * scan and sets the timer, and then looks at the list itself. All these ways end in Finish, where
 * the first to arrive takes the callback.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/IAmTheDiscoverer.h"

#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GQORSimpleTimer.h"
#include "src/platform/Numbers.h"

namespace RQ7IO_sdk {

using ZDK::HWInterfaceConnectionManager;

void _IAmTheDiscoverer::Start(uint32_t seconds, Found found) {
  {
    qor::MutexLock lock(mMutex);
    mFound.swap(found);
  }
  const auto manager = HWInterfaceConnectionManager::ExistingManager();
  if (!manager) return Finish(nullptr);
  manager->AddClient(shared_from_this());
  manager->StartScanning();
  ZDK::GQORFunctionTimer::OneShot(*manager->Central().Queue(),
                                  qor::SaturateCast<int>(seconds * 1000.0),
                                  [weak = weak_from_this()] {
                                    if (const auto self = weak.lock()) self->Finish(nullptr);
                                  });
  // A scan that was running already may have found it.
  if (const auto peripheral = manager->PeripheralWithIdentifier(mIdentifier)) Finish(peripheral);
}

void _IAmTheDiscoverer::ConnectionManagerDidUpdateListOfDiscoveredPeripherals(
    const std::vector<ZDK::PeripheralPtr>& peripherals) {
  for (const auto& peripheral : peripherals) {
    if (peripheral->Identifier() == mIdentifier) Finish(peripheral);
  }
}

void _IAmTheDiscoverer::Finish(const ZDK::PeripheralPtr& peripheral) {
  qor::MutexLock lock(mMutex);
  // Emptied under the lock, so a timer that fires after the peripheral was found gets an empty
  // function and returns below.
  const Found found = std::exchange(mFound, {});
  lock.Unlock();
  if (!found) return;
  if (const auto manager = HWInterfaceConnectionManager::ExistingManager()) {
    // This comes before StopScanning, which reports to the remaining clients and would otherwise
    // call back into this object.
    manager->RemoveClient(shared_from_this());
    manager->StopScanning();
  }
  found(peripheral);
}

}  // namespace RQ7IO_sdk
