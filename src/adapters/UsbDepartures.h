#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "src/platform/Mutex.h"

namespace sdk_shared::usb {
class Notifications;
}

namespace qor {

// Notes where devices are unplugged between two searches. A USB device's name says only which
// socket it is, and a connection doesn't outlast the unplugging: what a search finds there again is
// a new device. Any thread.
class UsbDepartures {
 public:
  // From now on, for a product of the maker. Calling it again changes nothing.
  void Watch(uint16_t productId) EXCLUDES(mMutex);
  void StopWatching() EXCLUDES(mMutex);

  // The locations that were left since the last call.
  std::vector<uint32_t> Take() EXCLUDES(mMutex);

 private:
  using Watches = std::map<uint16_t, std::shared_ptr<sdk_shared::usb::Notifications>>;

  Mutex mMutex;
  Watches mWatches GUARDED_BY(mMutex);
};

}  // namespace qor
