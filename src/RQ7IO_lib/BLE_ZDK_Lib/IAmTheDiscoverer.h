#pragma once

#include <functional>
#include <memory>
#include <string>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterfaceConnectionManager.h"

namespace RQ7IO_sdk {

// Scans until one certain peripheral shows up. It must be owned by a shared pointer, and serves one
// search.
class _IAmTheDiscoverer : public ZDK::HWInterfaceConnectionManangerClientProtocol,
                          public std::enable_shared_from_this<_IAmTheDiscoverer> {
 public:
  using Found = std::function<void(const ZDK::PeripheralPtr&)>;

  explicit _IAmTheDiscoverer(std::string identifier) : mIdentifier(std::move(identifier)) {}

  // Ends the scan and reports once, on any thread: the peripheral, or null when the time is up.
  // 0 seconds are no limit.
  void Start(uint32_t seconds, Found found) EXCLUDES(mMutex);

 private:
  void ConnectionManagerDidUpdateListOfDiscoveredPeripherals(
      const std::vector<ZDK::PeripheralPtr>& peripherals) override;
  void Finish(const ZDK::PeripheralPtr& peripheral) EXCLUDES(mMutex);

  const std::string mIdentifier;
  qor::Mutex mMutex;
  Found mFound GUARDED_BY(mMutex);
};

}  // namespace RQ7IO_sdk
