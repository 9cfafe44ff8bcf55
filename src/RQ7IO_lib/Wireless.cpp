/*
 * Puts flat functions over the Bluetooth LE connection manager and the central that it works
 * through. StartWireless brings the shared manager up and StopWireless flushes both. The functions
 * in between ask for the existing object, so a query never starts the radio, and without one they
 * answer -1, false, 0 or an empty list. Nothing is kept here: each call looks its peripherals up
 * afresh.
 */
#include "src/RQ7IO_lib/Wireless.h"

#include <cmath>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterfaceConnectionManager.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HeartRateMonitorInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWEAInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWTempInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/RQ7IO_WirelessInterface.h"
#include "src/RQ7IO_lib/TraceFormat.h"
#include "src/platform/Numbers.h"

namespace RQ7IO_sdk {

using namespace ZDK;

void StartWireless() {
  const auto manager = HWInterfaceConnectionManager::SharedManager();
  // The newer devices come last: a monitor may have 5 bytes of maker's data, too.
  for (const auto* factory : {QWTempInterface::Factory(), HeartRateMonitorInterface::Factory(),
                              QWEAInterface::Factory(), RQ7IO_WirelessInterface::Factory()}) {
    manager->RegisterFactory(factory);
  }
}

void StopWireless() {
  // The manager goes first, because it works through the central.
  HWInterfaceConnectionManager::FlushSharedManager();
  BLECentral::FlushSharedCentral();
}

int32_t SwitchWirelessScan(bool on) {
  const auto manager = HWInterfaceConnectionManager::ExistingManager();
  if (!manager) return -1;
  RQ7IO_TRACE(7, "RQ7IO_%sAutoDeviceDiscoveryAcrossCommTransport(BLE)", on ? "Enable" : "Disable");
  if (on) return manager->StartScanning();
  manager->StopScanning();
  return 0;
}

bool IsWirelessScanOn() {
  const auto central = BLECentral::ExistingCentral();
  return central && central->IsScanning();
}

std::vector<GPortRef> WirelessPorts(const DeviceKind& kind) {
  std::vector<GPortRef> ports;
  const auto manager = HWInterfaceConnectionManager::ExistingManager();
  if (!manager) return ports;
  for (const PeripheralPtr& peripheral : manager->Central().DiscoveredPeripherals()) {
    // The central's list can still hold peripherals that have become unavailable, so those are
    // left out here. A peripheral in another state stays listed.
    if (static_cast<int>(manager->TypeOfPeripheral(*peripheral)) == kind.interfaceType &&
        peripheral->GetState() != BLEPeripheral::State::kUnavailable) {
      // The identifier is what PeripheralWithUUID takes, so a port can be traced back to its
      // peripheral.
      ports.emplace_back(kPortTypeBluetoothLE, static_cast<int>(kind.type),
                         peripheral->Identifier(), peripheral->Name());
    }
  }
  return ports;
}

bool IsKnownPeripheral(const std::string& identifier) {
  const auto central = BLECentral::ExistingCentral();
  return central && central->PeripheralWithUUID(identifier);
}

int32_t WirelessSignal(const std::string& identifier) {
  constexpr double kFreshSeconds = 3;
  const auto central = BLECentral::ExistingCentral();
  const auto peripheral = central ? central->PeripheralWithUUID(identifier) : nullptr;
  if (!peripheral) return 0;
  const auto heardAt = central->MetaDataNumber(identifier, kAdvertisedAtKey);
  // A peripheral heard 2.5 seconds ago still gives its strength, one heard 3.5 seconds ago gives
  // 0. One without a recorded time gives 0 too, and is caught before the time is dereferenced.
  if (!heardAt || QORDate::OSGetCurrentEpochSeconds() - *heardAt > kFreshSeconds) return 0;
  // Strengths are negative, so floor takes -67.4 to -68, where cutting off the fraction would give
  // -67.
  return qor::SaturateCast<int32_t>(std::floor(peripheral->RSSI()));
}

}  // namespace RQ7IO_sdk
