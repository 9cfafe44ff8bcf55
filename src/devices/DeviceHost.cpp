/*
 * Keeps the application's one host behind a mutex and hands out shared references, so a caller's
 * host outlives a later replacement.
 */
#include "src/devices/DeviceHost.h"

#include <stdexcept>

#include "src/platform/Mutex.h"

namespace qor {
namespace {

struct Installed {
  Mutex mutex;
  std::shared_ptr<DeviceHost> host GUARDED_BY(mutex) = std::make_shared<DeviceHost>();
};

Installed& GetInstalled() {
  // Never deleted, so it stays usable while other statics are destroyed at exit.
  static Installed* const installed = new Installed();
  return *installed;
}

}  // namespace

std::shared_ptr<DeviceHost> DeviceHost::Get() {
  Installed& installed = GetInstalled();
  MutexLock lock(installed.mutex);
  return installed.host;
}

void DeviceHost::Set(std::shared_ptr<DeviceHost> host) {
  if (!host) host = std::make_shared<DeviceHost>();
  Installed& installed = GetInstalled();
  MutexLock lock(installed.mutex);
  // The old host leaves in the parameter, which ends after the lock, so no host's destructor runs
  // under the mutex.
  installed.host.swap(host);
}

uint32_t DeviceHost::GetExperimentId() const {
  throw std::runtime_error("ExperimentFactory::Instance() called before Init().");
}

}  // namespace qor
