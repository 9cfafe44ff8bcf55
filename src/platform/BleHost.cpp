#include "src/platform/BleHost.h"

#include <utility>

#include "src/platform/Mutex.h"

namespace qor {
namespace {

// The host of a machine without a radio.
class NoRadio : public BleHost {
 public:
  void Start(EventHandler handler) override { handler(ble_event::RadioState{.on = false}); }
  void Stop() override {}
  bool IsRadioOn() override { return false; }
  void StartScan() override {}
  void StopScan() override {}
  void Connect(BleLinkId, const std::string&) override {}
  void Disconnect(BleLinkId) override {}
  void Discover(BleLinkId, const std::vector<BleCharacteristicId>&) override {}
  void Read(BleLinkId, const BleCharacteristicId&) override {}
  void Write(BleLinkId, const BleCharacteristicId&, std::span<const uint8_t>, bool) override {}
  void SetNotify(BleLinkId, const BleCharacteristicId&, bool) override {}
};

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
  return chosen.host ? chosen.host : std::make_shared<NoRadio>();
}

void SetBleHost(std::shared_ptr<BleHost> host) {
  ChosenHost& chosen = GetChosenHost();
  MutexLock lock(chosen.mutex);
  chosen.host.swap(host);
}

}  // namespace qor
