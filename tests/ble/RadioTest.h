#pragma once

#include <gmock/gmock.h>

#include <future>
#include <memory>
#include <string>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterfaceConnectionManager.h"
#include "src/RQ7IO_lib/Wireless.h"
#include "src/platform/SerialQueue.h"
#include "tests/support/ScriptedRadio.h"

namespace qor::testing {

using namespace RQ7IO_sdk::ZDK;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Call = ScriptedRadio::Call;
using Manner = ScriptedRadio::Manner;

// A scripted radio and a clock that stands still.
class RadioTest : public ::testing::Test {
 protected:
  RadioTest() { Clock::Hold(1'000'000); }
  ~RadioTest() override { Clock::Release(); }

  // Returns when the radio's queue has dealt with all that is due, and with the answers to that.
  void Settle() {
    for (int calls = -1; calls != radio->Calls();) {
      calls = radio->Calls();
      std::promise<void> reached;
      BLECentral::ExistingCentral()->Queue()->Post([&] { reached.set_value(); });
      reached.get_future().wait();
    }
  }

  void Pass(double seconds) {
    Settle();
    Clock::Advance(seconds);
    Settle();
  }

  InstalledRadio radio;
};

// The framework without the library around it, scanning.
class FrameworkTest : public RadioTest {
 protected:
  // What has been reported about one pairing.
  struct Pairing {
    PeripheralPtr peripheral;
    InterfacePtr interface;
    std::vector<std::string> results;  // "code message"
  };

  FrameworkTest() {
    RQ7IO_sdk::StartWireless();
    manager = HWInterfaceConnectionManager::SharedManager();
    central = BLECentral::SharedCentral();
    Settle();
    manager->StartScanning();
  }
  ~FrameworkTest() override { RQ7IO_sdk::StopWireless(); }

  // Null when the central doesn't admit it.
  PeripheralPtr Place(const BleGadget& gadget) {
    radio->Place(gadget);
    Settle();
    return central->PeripheralWithUUID(gadget.advertisement.identifier);
  }

  std::shared_ptr<Pairing> Pair(const PeripheralPtr& peripheral) {
    const auto pairing = std::make_shared<Pairing>();
    pairing->peripheral = peripheral;
    manager->CreateAndPairInterfaceToPeripheral(
        peripheral, [pairing](const InterfacePtr& interface, const ZDKResult& result) {
          pairing->interface = interface;
          pairing->results.push_back(Text(result));
        });
    Settle();
    return pairing;
  }

  static std::string Text(const ZDKResult& result) {
    return std::to_string(static_cast<int>(result.code)) + " " + result.message;
  }

  std::shared_ptr<HWInterfaceConnectionManager> manager;
  std::shared_ptr<BLECentral> central;
};

}  // namespace qor::testing
