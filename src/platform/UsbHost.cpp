#include "src/platform/UsbHost.h"

#include "src/platform/Mutex.h"

namespace qor {
namespace {

// A machine without USB.
class EmptyUsbHost : public UsbHost {
 public:
  std::vector<UsbDeviceInfo> List(uint16_t, uint16_t) override { return {}; }
  UsbResult Open(const UsbDeviceInfo&, std::unique_ptr<UsbConnection>&) override {
    return UsbResult::kGone;
  }
  UsbResult ReadStringDescriptor(const UsbDeviceInfo&, UsbString, std::vector<uint8_t>&) override {
    return UsbResult::kGone;
  }
  std::unique_ptr<UsbWatch> Watch(uint16_t, uint16_t, Observer) override {
    return std::make_unique<UsbWatch>();
  }
};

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
  if (!host) hosts.system = host = std::make_shared<EmptyUsbHost>();
  return host;
}

void UsbHost::Set(std::shared_ptr<UsbHost> host) {
  Hosts& hosts = TheHosts();
  MutexLock lock(hosts.mutex);
  hosts.replacement.swap(host);
}

}  // namespace qor
