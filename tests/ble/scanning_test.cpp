/*
 * Feeds advertisements to the central and checks which devices it admits, what type the manager
 * gives them, and when they count as available. Advertisements go in through `radio`, and Settle
 * lets them be handled before the results are looked up. What was learnt about an identifier is
 * kept between advertisements, so tests use different identifiers where cases must not mix.
 * Further tests cover clients that are told of changes, starting and stopping the scan, and the
 * discoverer, which looks for one identifier and ends the scan itself.
 */
#include <optional>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/IAmTheDiscoverer.h"
#include "tests/ble/RadioTest.h"

namespace qor::testing {
namespace {

using State = BLEPeripheral::State;
using ble_event::Advertisement;

// Records who changed but not in which direction, so falling silent and coming back each add the
// same identifier.
struct StateChanges : BLECentralClientProtocol {
  void CentralDidDetectAdvertisingStateChange(const PeripheralPtr& peripheral) override {
    seen.push_back(peripheral->Identifier());
  }
  std::vector<std::string> seen;
};

class Scanning : public FrameworkTest {
 protected:
  // The type that the device has afterwards; -1 when it isn't admitted.
  int Hear(const std::string& identifier, const std::string& name, std::optional<Bytes> makerData,
           std::vector<std::string> services = {}) {
    radio->Inject(Advertisement{identifier, name, std::move(makerData), std::move(services)});
    Settle();
    const auto peripheral = central->PeripheralWithUUID(identifier);
    return peripheral ? static_cast<int>(manager->TypeOfPeripheral(*peripheral)) : -1;
  }

  // Puts the two bytes of the number at offsets 12 and 13, after twelve zeros. The default size of
  // 15 leaves one more byte behind them.
  static Bytes WithSensorNumber(const std::string& number, size_t size = 15) {
    return Hex("0 0 0 0 0 0 0 0 0 0 0 0 " + number, size);
  }
};

TEST_F(Scanning, TypesADeviceByItsNameAndItsMakersData) {
  // For "Force" the length has to be exactly 5: with 4 or 6 bytes the type is 0. "Polar" counts
  // anywhere in the name and before the data, but its case matters. The number 3f 01 needs all 15
  // bytes; with 14 the type is 0 again. -1 stands for devices that aren't admitted, such as one
  // without a name.
  const struct {
    const char* name;
    std::optional<Bytes> makerData;
    int type;
  } cases[] = {
      {"Force", Bytes(5), 6},
      {"Force", Bytes(4), 0},
      {"Force", Bytes(6), 0},
      {"My Polar strap", Bytes(5), 5},
      {"Polar", {}, 5},
      {"polar", {}, -1},
      {"Probe", WithSensorNumber("3f 01"), 1},
      {"Probe", WithSensorNumber("3f 01", 14), 0},
      {"Amplifier", WithSensorNumber("40 01"), 3},
      {"Amplifier", WithSensorNumber("41 01"), 2},
      {"Other", WithSensorNumber("42 01"), 0},
      {"", Bytes(5), -1},
  };
  // A new identifier for each case keeps data from an earlier one out of the result.
  int number = 0;
  for (const auto& c : cases)
    EXPECT_EQ(Hear(std::to_string(++number), c.name, c.makerData), c.type) << "case " << number;
}

TEST_F(Scanning, PiecesADeviceTogetherFromSeveralAdvertisements) {
  // A device without a name isn't admitted, but its data is remembered and completes the next
  // advertisement. The reverse order works as well.
  EXPECT_EQ(Hear("data first", "", Bytes(5)), -1);
  EXPECT_EQ(Hear("data first", "Force", {}), 6);
  EXPECT_EQ(Hear("name first", "Force", {}), -1);
  EXPECT_EQ(Hear("name first", "", Bytes(5)), 6);
  // A list of services is enough to be admitted, though with type 0. The type is worked out anew
  // when the missing data arrives.
  EXPECT_EQ(Hear("services first", "Force", {}, {"180f"}), 0);
  EXPECT_EQ(Hear("services first", "", Bytes(5)), 6);
  EXPECT_EQ(Hear("short name", "Pol", {}, {"180d"}), 0);
  EXPECT_EQ(Hear("short name", "Polar strap", {}), 5);
}

TEST_F(Scanning, MarksWhatFallsSilentOnceAndTakesItBack) {
  const auto changes = std::make_shared<StateChanges>();
  central->AddClient(changes);
  const auto force = Place(BleGadget::NewerDevice("force", "Force"));
  const auto monitor = Place(BleGadget::HeartRateMonitor("monitor"));
  for (int second = 1; second <= 15; ++second) {
    Pass(1);
    radio->Advertise("monitor");
    // `force` was last heard at 0, so it is still available at 10 and no longer at 11. `monitor`
    // advertises each second and stays.
    EXPECT_EQ(force->GetState(), second <= 10 ? State::kAvailable : State::kUnavailable) << second;
  }
  EXPECT_EQ(monitor->GetState(), State::kAvailable);
  // Five seconds of unavailability give one report, not one for each check.
  EXPECT_THAT(changes->seen, ElementsAre("force"));

  radio->Advertise("force");
  Settle();
  EXPECT_EQ(force->GetState(), State::kAvailable);
  // An advertisement that isn't connectable makes the device unavailable although it was just
  // heard. The three reports are the silence, the return and this one.
  radio->Inject(Advertisement{"force", "", Bytes(5), {}, /*connectable=*/false});
  Pass(2);
  EXPECT_EQ(force->GetState(), State::kUnavailable);
  EXPECT_THAT(changes->seen, ElementsAre("force", "force", "force"));

  manager->StopScanning();
  // With no scan running, silence says nothing about a device, so it must not age.
  Pass(60);
  EXPECT_EQ(monitor->GetState(), State::kAvailable);
}

// The radio may hear nobody in that time.
TEST_F(Scanning, OthersStayListedWhileOneDoesNotAnswer) {
  const auto force = Place(BleGadget::NewerDevice("force", "Force"));
  radio->Script(Call::kConnect, Manner::kHold);
  const auto silent = Pair(Place(BleGadget::NewerDevice("silent", "Force")));
  // Ten seconds of silence would normally be too many. While the connection attempt is pending
  // they don't count against `force`, which is still available at 18 and unavailable at 21, after
  // the attempt has ended and a new silence has run its course.
  for (int second = 1; second <= 18; ++second) {
    Pass(1);
    EXPECT_EQ(force->GetState(), State::kAvailable) << second;
  }
  EXPECT_EQ(silent->results.size(), 1u);
  Pass(3);
  EXPECT_EQ(force->GetState(), State::kUnavailable);
}

TEST_F(Scanning, ANewScanKeepsOnlyWhatIsInUse) {
  Hear("gone", "Force", Bytes(5));
  const auto used = Pair(Place(BleGadget::NewerDevice("used", "Force")))->peripheral;
  // Starting a scan that already runs succeeds and clears nothing, so both devices are still
  // there.
  EXPECT_EQ(manager->StartScanning(), 0);
  EXPECT_EQ(central->DiscoveredPeripherals().size(), 2u);

  manager->StopScanning();
  manager->StartScanning();
  EXPECT_THAT(central->DiscoveredPeripherals(), ElementsAre(used));
  // Metadata of a forgotten identifier is an empty object, not null, so its size can be asked for.
  EXPECT_EQ(central->MetaDataForPeripheralIdentifier("gone")->Size(), 0u);
  EXPECT_EQ(central->MetaDataForPeripheralIdentifier("used")->PropForKey("type")->GetInt(), 6);
}

TEST_F(Scanning, FollowsTheRadioUntilItIsStopped) {
  const auto switchRadio = [&](bool on) {
    radio->SwitchRadio(on);
    Settle();
    EXPECT_EQ(central->IsScanning(), radio->IsScanning());
    return radio->IsScanning();
  };
  EXPECT_FALSE(switchRadio(false));
  EXPECT_TRUE(switchRadio(true));
  manager->StopScanning();
  switchRadio(false);
  // The start fails while the radio is off, but the wish to scan is kept: switching the radio on
  // begins the scan. Stopping while it is off withdraws the wish.
  EXPECT_EQ(manager->StartScanning(), -300);
  EXPECT_TRUE(switchRadio(true));
  switchRadio(false);
  manager->StopScanning();
  EXPECT_FALSE(switchRadio(true));
}

// Another thread may search at that very moment, and tell the client what it finds.
TEST_F(Scanning, ADeviceHasItsSignalAsSoonAsItIsListed) {
  struct Searcher : BLECentralClientProtocol {
    void CentralDidDiscoverNewPeripheral(const PeripheralPtr& peripheral,
                                         const BLEAdvertisementPacketData&) override {
      // Asks from within the callback, so a signal stored after the announcement would come too
      // late and not be -50.
      signals.push_back(RQ7IO_sdk::WirelessSignal(peripheral->Identifier()));
    }
    std::vector<int> signals;
  };
  const auto searcher = std::make_shared<Searcher>();
  central->AddClient(searcher);
  Place(BleGadget::NewerDevice("force", "Force"));
  EXPECT_THAT(searcher->signals, ElementsAre(-50));
}

TEST_F(Scanning, AnObserverThatAnEarlierOneRemovesIsNotCalled) {
  struct Remover : BLECentralClientProtocol {
    void CentralDidDetectAdvertisingStateChange(const PeripheralPtr&) override {
      BLECentral::ExistingCentral()->RemoveClient(victim);
    }
    std::shared_ptr<StateChanges> victim = std::make_shared<StateChanges>();
  };
  const auto remover = std::make_shared<Remover>();
  // The order matters: the remover has to be told first to take out a client that is still waiting
  // for the same notification.
  central->AddClient(remover);
  central->AddClient(remover->victim);
  const auto force = Place(BleGadget::NewerDevice("force", "Force"));
  Pass(11);
  // Shows that the change took place, so the victim's empty list can't come from a missing event.
  EXPECT_EQ(force->GetState(), State::kUnavailable);
  EXPECT_THAT(remover->victim->seen, IsEmpty());
}

TEST_F(Scanning, TheDiscovererEndsTheScanWithItsPeripheralOrWithItsTime) {
  std::vector<std::string> found;
  const auto search = [&](const char* identifier, uint32_t seconds) {
    const auto discoverer = std::make_shared<RQ7IO_sdk::_IAmTheDiscoverer>(identifier);
    discoverer->Start(seconds, [&](const PeripheralPtr& peripheral) {
      found.push_back(peripheral ? peripheral->Identifier() : "nothing");
    });
    return discoverer;
  };
  // Zero seconds means no limit: after 1000 seconds and a different device the scan still runs.
  // `patient` keeps the discoverer alive meanwhile.
  const auto patient = search("wanted", 0);
  Hear("other", "Force", Bytes(5));
  Pass(1000);
  EXPECT_TRUE(radio->IsScanning());
  Hear("wanted", "Force", Bytes(5));
  EXPECT_FALSE(radio->IsScanning());

  const auto hasty = search("absent", 3);
  // With a limit of 3 seconds the scan still runs at 2.5 and has ended by 12.5, and the callback
  // gets a null peripheral once.
  Pass(2.5);
  EXPECT_TRUE(radio->IsScanning());
  Pass(10);
  EXPECT_FALSE(radio->IsScanning());
  EXPECT_THAT(found, ElementsAre("wanted", "nothing"));
}

}  // namespace
}  // namespace qor::testing
