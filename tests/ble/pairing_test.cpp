/*
 * Follows pairings from a placed gadget to the results that their callbacks collect, mostly
 * through `manager`, with `central` and `radio` underneath. A test scripts how the radio answers a
 * kind of call, starts the pairing, lets time pass and compares the collected texts. Comparing the
 * whole list also shows that a result didn't arrive twice. The last tests go below and above the
 * manager: to a peripheral's own connection, to reads and writes of a characteristic, and to the
 * source that opens a paired device.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECharacteristic.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLBluetoothSmartSource.h"
#include "tests/ble/RadioTest.h"

namespace qor::testing {
namespace {

using Pairings = FrameworkTest;

// Text() puts the code before the message, so comparing with these checks both.
constexpr char kSuccess[] = "0 No error";
constexpr char kTimedOut[] = "1 Connection Sequence timed out!";
constexpr char kRefused[] = "2 Peripheral failed to connect.";

TEST_F(Pairings, SucceedOnceAndAreFoundAgain) {
  const auto first = Pair(Place(BleGadget::NewerDevice("force", "Force")));
  const auto second = Pair(first->peripheral);
  // Thirty seconds are well past the time limit of a pairing, so a limit left running after
  // success would show up as a second result.
  Pass(30);
  EXPECT_THAT(first->results, ElementsAre(kSuccess));
  EXPECT_THAT(second->results, ElementsAre(kSuccess));
  EXPECT_EQ(first->interface, second->interface);
  EXPECT_EQ(first->interface->Type(), HWInterfaceType::kNewerDevice);
  EXPECT_NE(radio->LinkOf("force"), 0u);

  manager->UnpairInterface(first->interface);
  EXPECT_EQ(radio->LinkOf("force"), 0u);
  // Unpairing drops the link, yet the same peripheral object is not accepted for another pairing.
  EXPECT_THAT(Pair(first->peripheral)->results, ElementsAre("9 Peripheral is already in use."));
}

TEST_F(Pairings, TimeOutOnceWhenSomethingIsMissing) {
  // Takes the gadget by value, so erasing one characteristic changes this copy alone.
  const auto without = [](BleGadget gadget, const BleCharacteristicId& id) {
    gadget.values.erase(id);
    return gadget;
  };
  for (const BleGadget& gadget : {
           without(BleGadget::NewerDevice("a", "Force"), gatt::kToDevice),
           without(BleGadget::HeartRateMonitor("b"), gatt::kBattery),
           without(BleGadget::TemperatureProbe("c"), gatt::kProbe.period),
           BleGadget::Amplifier("d", "00 00 00"),
       }) {
    SCOPED_TRACE(gadget.advertisement.name);
    const auto pairing = Pair(Place(gadget));
    // The limit falls between 9.5 and 10.5 seconds: no result at first, then the link is gone.
    // Another 30 seconds must not add a second result.
    Pass(9.5);
    EXPECT_THAT(pairing->results, IsEmpty());
    Pass(1);
    EXPECT_EQ(radio->LinkOf(gadget.advertisement.identifier), 0u);
    Pass(30);
    EXPECT_THAT(pairing->results, ElementsAre(kTimedOut));
    EXPECT_EQ(pairing->interface, nullptr);
  }
}

TEST_F(Pairings, ARefusedOneLeavesTheNextAlone) {
  radio->Script(Call::kConnect, Manner::kRefuse);
  const auto refused = Pair(Place(BleGadget::NewerDevice("force", "Force")));
  radio->Script(Call::kConnect, Manner::kAnswer);
  // Without this the old peripheral would stay admitted. The new advertisement is meant to yield a
  // fresh one, and the 11 seconds below outlast the time limit of the refused pairing, which must
  // not end the new one.
  central->UnadmitPeripheral(refused->peripheral);
  radio->Advertise("force");
  Settle();
  const auto next = Pair(central->PeripheralWithUUID("force"));
  Pass(11);
  EXPECT_THAT(refused->results, ElementsAre(kRefused));
  EXPECT_THAT(next->results, ElementsAre(kSuccess));
  EXPECT_NE(radio->LinkOf("force"), 0u);
}

TEST_F(Pairings, FailAtOnceForAStrangeDeviceAFailedReadOrALostLink) {
  BleGadget strange("strange", "Watch");
  strange.advertisement.services = {"180f"};
  EXPECT_THAT(Pair(Place(strange))->results,
              ElementsAre("8 Could not create appropriate interface for this peripheral"));

  radio->Script(Call::kRead, Manner::kRefuse);
  EXPECT_THAT(Pair(Place(BleGadget::Amplifier("ph")))->results, ElementsAre("6 Read completion."));

  // Holding the discovery keeps the pairing unfinished, so the link is lost in the middle of it.
  radio->Script(Call::kDiscover, Manner::kHold);
  const auto lost = Pair(Place(BleGadget::HeartRateMonitor("monitor")));
  radio->LoseLink("monitor");
  Settle();
  EXPECT_THAT(lost->results, ElementsAre("7 Surprise disconnect."));
}

TEST_F(Pairings, ACancelledOneIsNeverReported) {
  // Cancels at three different stages. The held answer is released only after the cancellation and
  // must then start nothing, and the 11 seconds show that the time limit is silent too.
  for (const Call call : {Call::kConnect, Call::kDiscover, Call::kRead}) {
    const std::string identifier = std::to_string(static_cast<int>(call));
    radio->Script(call, Manner::kHold);
    const auto pairing = Pair(Place(BleGadget::Amplifier(identifier)));
    manager->CancelCreationAndPairing(pairing->peripheral);
    radio->ReleaseAnswers();
    Pass(11);
    EXPECT_THAT(pairing->results, IsEmpty());
    EXPECT_EQ(radio->LinkOf(identifier), 0u);
  }
}

TEST_F(Pairings, ALostLinkIsToldToItsOwnInterfaceOnly) {
  struct Faults : HWInterfaceClientProtocol {
    void InterfaceCommunicationFault(const InterfacePtr& from, const ZDKResult& result) override {
      seen.push_back(from->UserDisplayableName() + " " + Text(result));
    }
    std::vector<std::string> seen;
  };
  const auto faults = std::make_shared<Faults>();
  // One client listens to both interfaces, so the name taken from `from` tells which of them
  // reported the fault.
  Pair(Place(BleGadget::NewerDevice("a", "Force")))->interface->AddClient(faults);
  Pair(Place(BleGadget::NewerDevice("b", "Light")))->interface->AddClient(faults);
  radio->LoseLink("b");
  Settle();
  EXPECT_THAT(faults->seen, ElementsAre("Light 7 Surprise disconnect."));
  // Switching the radio off breaks the link that is left. Light lost its link before and must not
  // be reported again.
  radio->SwitchRadio(false);
  Settle();
  EXPECT_THAT(faults->seen,
              ElementsAre("Light 7 Surprise disconnect.", "Force 7 Surprise disconnect."));
}

TEST_F(Pairings, APeripheralAloneKeepsItsOwnTimeLimit) {
  radio->Script(Call::kConnect, Manner::kHold);
  const auto peripheral = Place(BleGadget::NewerDevice("force", "Force"));
  std::vector<std::string> results;
  peripheral->Connect(2.5, [&](const ZDKResult& result) { results.push_back(Text(result)); });
  Pass(2.25);
  EXPECT_THAT(results, IsEmpty());
  // The limit of 2.5 seconds lies between the checks at 2.25 and 2.75. The further 5 seconds would
  // reveal a repeated result. Running out of time here gives the text of a refused connection, not
  // that of a timed out pairing.
  Pass(0.5);
  Pass(5);
  EXPECT_THAT(results, ElementsAre(kRefused));
  EXPECT_EQ(radio->LinkOf("force"), 0u);
}

TEST_F(Pairings, AnswersGoToTheCallsThatAskedForThem) {
  const auto peripheral = Pair(Place(BleGadget::TemperatureProbe("probe")))->peripheral;
  const auto period = peripheral->GetDiscoveredCharacteristic(gatt::kProbe.period);
  std::vector<std::string> results;
  const auto written = [&](const ZDKResult& result) { results.push_back(Text(result)); };
  // Of these five calls just the last write and the last read may add a result. The first write
  // and the first read have no callback, and the write of 02 passes false and gets no answer. If
  // answers were matched by order of arrival alone, `written` could receive one that belongs to
  // another call.
  period->Write(Hex("01"), {}, true);
  period->Write(Hex("02"), written, false);
  period->Read({});
  radio->Script(Call::kWrite, Manner::kRefuse);
  period->Write(Hex("03"), written, true);
  // The bytes 41 42 are the characters "AB", which the second read must deliver.
  radio->SetValue("probe", gatt::kProbe.period, Hex("41 42"));
  period->Read([&](const ZDKResult&, BLECharacteristic::Bytes value) {
    results.emplace_back(value.begin(), value.end());
  });
  Settle();
  EXPECT_THAT(results, ElementsAre("5 Write completion.", "AB"));
}

TEST_F(Pairings, ASourceOpensOnlyWhatIsPairedAndLearnsOfALinkThatWasLostBefore) {
  struct Owner final : RQ7IO_sdk::SourceContext {
    void HandleCommunicationError() override { ++errors; }
    void Wake() override {}
    int errors = 0;
  } owner;
  RQ7IO_sdk::GMBLBluetoothSmartSource source(&owner);
  RQ7IO_sdk::GPortRef port(RQ7IO_sdk::kPortTypeBluetoothLE, 0x15, "probe", "Probe");
  const auto peripheral = Place(BleGadget::TemperatureProbe("probe"));
  // Having been discovered is not enough: without a pairing the source refuses to open.
  EXPECT_EQ(source.OpenDevice(&port), -1);

  Pair(peripheral);
  radio->LoseLink("probe");
  Settle();
  // The link is already lost, but opening still succeeds and the device can be described. The
  // owner must have learnt of the loss exactly once by the time the source is closed.
  EXPECT_EQ(source.OpenDevice(&port), 0);
  EXPECT_EQ(source.GetPortDescription(), "Probe");
  EXPECT_EQ(source.GetFastestPossibleDeltaT(0, true, false), 0.5);
  source.CloseDevice();
  EXPECT_EQ(owner.errors, 1);
  EXPECT_EQ(manager->InterfaceAlreadyPairedWithPeripheral(peripheral), nullptr);
}

}  // namespace
}  // namespace qor::testing
