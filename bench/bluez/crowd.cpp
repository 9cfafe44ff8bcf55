// What it costs to listen to a room full of sensors through BlueZ, and how soon the host hears and
// connects. Run it behind the rig: build/release/bluez_rig build/release/bench_bluez

#include <atomic>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <future>
#include <thread>

#include "src/platform/BleHost.h"
#include "tests/rigs/Rig.h"

int main() {
  using namespace std::chrono_literals;
  using std::chrono::steady_clock;
  qor::testing::TellRig("crowd 200");
  std::atomic<int> heard = 0;
  std::promise<void> connected;
  const auto host = qor::GetBleHost();
  host->Start([&](qor::BleEvent event) {
    heard += std::holds_alternative<qor::ble_event::Advertisement>(event);
    if (std::holds_alternative<qor::ble_event::Connected>(event)) connected.set_value();
  });
  host->StartScan();

  constexpr auto kLength = 5s;
  const std::clock_t before = std::clock();
  std::this_thread::sleep_for(kLength);
  const double seconds = static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
  std::printf("%ld advertisements a second: ratio to a whole core %.3f\n", heard / kLength.count(),
              seconds / kLength.count());

  const auto start = steady_clock::now();
  host->Connect(1, "00000000-0000-0000-0000-0a1b2c3d0001");
  connected.get_future().wait();
  std::printf("connected during the scan in %.3f s\n",
              std::chrono::duration<double>(steady_clock::now() - start).count());
  host->Stop();
}
