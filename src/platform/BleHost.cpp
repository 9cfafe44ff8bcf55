/*
 * Gives out the Bluetooth host that was set, or makes a BlueZ one on each call while none is set.
 */
#include "src/platform/BleHost.h"

#include <utility>

#include "src/platform/Mutex.h"
#include "src/platform/linux/Hardware.h"

namespace qor {
namespace {

struct ChosenHost {
  Mutex mutex;
  std::shared_ptr<BleHost> host GUARDED_BY(mutex);
};

ChosenHost& GetChosenHost() {
  static ChosenHost* const chosen = new ChosenHost();
  return *chosen;
}

}  // namespace

std::shared_ptr<BleHost> GetBleHost() {
  ChosenHost& chosen = GetChosenHost();
  MutexLock lock(chosen.mutex);
  return chosen.host ? chosen.host : MakeBluezHost();
}

void SetBleHost(std::shared_ptr<BleHost> host) {
  ChosenHost& chosen = GetChosenHost();
  MutexLock lock(chosen.mutex);
  // The former host moves into the parameter, which outlives the lock, so its destructor never
  // runs under the mutex.
  chosen.host.swap(host);
}

}  // namespace qor
