// An advertisement among the 200 peripherals of a full classroom against one among 2, from the
// radio through its queue to the connection manager.
//
// Prints the time for an advertisement, then the ratio. Aim: within 1.5 times.

#include <future>
#include <string>

#include "bench/ratio.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterfaceConnectionManager.h"
#include "src/RQ7IO_lib/Wireless.h"
#include "src/platform/SerialQueue.h"
#include "tests/support/ScriptedRadio.h"

namespace {

constexpr int kAdvertisements = 20000;

// A new scan, so that the central knows no others, in which that many devices take turns.
void Hear(const qor::testing::InstalledRadio& radio, int devices) {
  const auto manager = RQ7IO_sdk::ZDK::HWInterfaceConnectionManager::SharedManager();
  manager->StopScanning();
  manager->StartScanning();
  auto advertisement = qor::testing::BleGadget::NewerDevice("", "Force sensor").advertisement;
  for (int i = 0; i < kAdvertisements; ++i) {
    advertisement.identifier = "00:11:22:33:4" + std::to_string(1000 + i % devices);
    radio->Inject(advertisement);
  }
  std::promise<void> heard;
  manager->Central().Queue()->Post([&] { heard.set_value(); });
  heard.get_future().wait();
}

}  // namespace

int main() {
  const qor::testing::InstalledRadio radio;
  RQ7IO_sdk::StartWireless();
  CompareWithFloor(
      "among 200 peripherals, among 2", kAdvertisements, [&] { Hear(radio, 200); },
      [&] { Hear(radio, 2); }, 30);
  RQ7IO_sdk::StopWireless();
}
