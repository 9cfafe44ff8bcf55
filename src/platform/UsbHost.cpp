/*
 * Holds the process's choice of USB host: a replacement that is kept alive here, or a system host
 * that is only watched and made anew on demand.
 */
#include "src/platform/UsbHost.h"

#include "src/platform/Mutex.h"
#include "src/platform/linux/Hardware.h"

namespace qor {
namespace {

struct Hosts {
  Mutex mutex;
  std::shared_ptr<UsbHost> replacement GUARDED_BY(mutex);
  std::weak_ptr<UsbHost> system GUARDED_BY(mutex);
};

Hosts& TheHosts() {
  static auto* hosts = new Hosts;
  return *hosts;
}

}  // namespace

std::shared_ptr<UsbHost> UsbHost::Current() {
  Hosts& hosts = TheHosts();
  MutexLock lock(hosts.mutex);
  if (hosts.replacement) return hosts.replacement;
  std::shared_ptr<UsbHost> host = hosts.system.lock();
  if (!host) hosts.system = host = MakeLibusbHost();
  return host;
}

void UsbHost::Set(std::shared_ptr<UsbHost> host) {
  Hosts& hosts = TheHosts();
  MutexLock lock(hosts.mutex);
  // The former host leaves in the parameter, which outlives the lock, so its destructor can't run
  // under the mutex.
  hosts.replacement.swap(host);
}

}  // namespace qor
