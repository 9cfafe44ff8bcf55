/*
 * Keeps one USB notification watch for each product id and drains them all when a caller asks
 * which locations were left.
 */
#include "src/adapters/UsbDepartures.h"

#include "src/sdk_shared/Identifiers.h"
#include "src/sdk_shared/usb/UsbSpec.h"

namespace qor {

void UsbDepartures::Watch(uint16_t productId) {
  MutexLock lock(mMutex);
  if (mWatches.contains(productId)) return;
  lock.Unlock();
  const auto watch = std::make_shared<sdk_shared::usb::Notifications>(sdk_shared::kUsbVendorId,
                                                                      productId, /*isHid=*/false);
  // Another thread may have added the product meanwhile; emplace then keeps that watch and this
  // one is dropped.
  MutexLock again(mMutex);
  mWatches.emplace(productId, watch);
}

void UsbDepartures::StopWatching() {
  Watches watches;  // they end after the lock is released
  MutexLock lock(mMutex);
  watches.swap(mWatches);
}

std::vector<uint32_t> UsbDepartures::Take() {
  std::vector<uint32_t> locations;
  MutexLock lock(mMutex);
  // Arrivals are drained first and dropped; a location of 0 means that the watch has no more.
  for (const auto& [productId, watch] : mWatches) {
    while (watch->Take(/*arrived=*/true) != 0) {
    }
    while (const uint32_t location = watch->Take(/*arrived=*/false)) locations.push_back(location);
  }
  return locations;
}

}  // namespace qor
