#include "src/RQ7IO_lib/Wireless.h"

#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterfaceConnectionManager.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HeartRateMonitorInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWEAInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWTempInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/RQ7IO_WirelessInterface.h"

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
  HWInterfaceConnectionManager::FlushSharedManager();
  BLECentral::FlushSharedCentral();
}

}  // namespace RQ7IO_sdk
