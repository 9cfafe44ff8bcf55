/*
 * Drives the RQ7IO C interface against gadgets simulated by `radio`, from listing devices through
 * opening and measuring to closing them. Listing and NewerDevices are two names for one fixture,
 * so both suites work with the same `library`, `radio` and `device` members. Open leaves its
 * handle in `device`, where later calls and checks find it. Pass moves the time on, so that ageing
 * and pacing can be checked at chosen moments.
 */
#include "tests/ble/DeviceTest.h"

namespace qor::testing {
namespace {

using ::testing::Pair;
using ::testing::SizeIs;
using Listing = DeviceTest;
using NewerDevices = DeviceTest;

constexpr uint32_t kGeneric = RQ7IO_DEVTYPE_GENERIC;
constexpr uint32_t kBle = RQ7IO_TRANSPORT_BLE;

TEST_F(Listing, NamesEachDeviceUnderItsTypeWithItsSignal) {
  BleGadget force = BleGadget::NewerDevice("f", "Force; 1");
  force.advertisement.rssi = -61.5;
  // The nameless gadget and the one with a name of 220 characters must stay out of the lists:
  // those for 0x1E and 0x1F hold just `f`.
  for (const auto& gadget :
       {force, BleGadget::NewerDevice("nameless", ""),
        BleGadget::NewerDevice("wordy", std::string(220, 'x')), BleGadget::TemperatureProbe("t"),
        BleGadget::Amplifier("a"), BleGadget::HeartRateMonitor("h")}) {
    radio->Place(gadget);
  }
  // The signal of -61.5 is listed as -62. The name comes last and unescaped, so its own semicolon
  // separates nothing.
  EXPECT_THAT(List(0x1E), ElementsAre(Pair(";1e;04;f;Force; 1", -62)));
  EXPECT_THAT(List(0x1F), ElementsAre(Pair(";1f;04;f;Force; 1", -62)));
  EXPECT_THAT(List(0x15), ElementsAre(Pair(";15;04;t;Probe", -50)));
  EXPECT_THAT(List(0x16), ElementsAre(Pair(";16;04;a;Amplifier", -50)));
  EXPECT_THAT(List(0x17), IsEmpty());
  EXPECT_THAT(List(0x19), ElementsAre(Pair(";19;04;h;Polar strap", -50)));
  EXPECT_EQ(RQ7IO_OpenDeviceListSnapshot(library, 0x18, kBle, nullptr, nullptr), nullptr);

  Pass(4);
  radio->Advertise("h");
  // After 4 seconds of silence `f` is still listed, but with signal 0. After 11 it is gone, while
  // `h`, heard again at 4, has been silent for 7 and stays.
  EXPECT_THAT(List(0x1E), ElementsAre(Pair(::testing::_, 0)));
  Pass(7);
  EXPECT_THAT(List(0x1E), IsEmpty());
  EXPECT_THAT(List(0x19), SizeIs(1));
}

TEST_F(Listing, NeedsTheRadioAndALibraryThatUsesIt) {
  EXPECT_EQ(RQ7IO_IsAutoDeviceDiscoveryEnabledAcrossCommTransport(library, 0, kBle), 1);
  EXPECT_EQ(RQ7IO_DisableAutoDeviceDiscoveryAcrossCommTransport(library, 0, RQ7IO_TRANSPORT_USB),
            -1);
  EXPECT_EQ(RQ7IO_DisableAutoDeviceDiscoveryAcrossCommTransport(library, 0, kBle), 0);
  EXPECT_FALSE(radio->IsScanning());
  radio->SwitchRadio(false);
  // With the radio off, enabling fails with -300 and discovery still counts as disabled.
  EXPECT_EQ(RQ7IO_EnableAutoDeviceDiscoveryAcrossCommTransport(library, 0, kBle), -300);
  EXPECT_EQ(RQ7IO_IsAutoDeviceDiscoveryEnabledAcrossCommTransport(library, 0, kBle), 0);
  EXPECT_EQ(RQ7IO_Device_Open(library, ";1e;04;unheard;Force", nullptr, 0, 0, nullptr, nullptr),
            nullptr);

  RQ7IO_Uninit(library);
  library = RQ7IO_Init(1, 0);
  EXPECT_EQ(RQ7IO_EnableAutoDeviceDiscoveryAcrossCommTransport(library, 0, kBle), -1);
  // The refused call must not create a central as a side effect.
  EXPECT_EQ(BLECentral::ExistingCentral(), nullptr);
}

TEST_F(NewerDevices, AreWrittenTwentyBytesEveryTwentyMilliseconds) {
  PlaceNewerDevice();
  BeginOpen(kGeneric);
  const auto writes = [&] { return radio->Writes("force", gatt::kToDevice); };
  ASSERT_TRUE(Eventually([&] { return !writes().empty(); }));
  Pass(0.019);
  EXPECT_THAT(writes(), ElementsAre(SizeIs(20)));
  // The 25 bytes go out as 20 and, after the pause, 5. The comma operator calls Nudge() before
  // each check of the size.
  ASSERT_TRUE(Eventually([&] { return Nudge(), writes().size() > 1; }));
  EXPECT_THAT(writes()[1], SizeIs(5));
}

TEST_F(NewerDevices, AnswerMeasureAndSayGoodbye) {
  const auto firmware = PlaceNewerDevice();
  ASSERT_EQ(Open(kGeneric), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
  char text[64];
  RQ7IO_Device_GetDeviceDescription(device, text, sizeof text);
  EXPECT_STREQ(text, "Force and Angle");

  // Read as little-endian, 20 a1 07 is 500'000, the step between the times that Read() returns
  // below.
  Ask(0x1B, Hex("ff 00 20 a1 07", 10));
  Ask(0x18);
  firmware->SendPackets(NewerDevice::Floats(0, {1, 2, 3, 4, 5}));
  EXPECT_EQ(Read(),
            (Samples{{1, 0}, {2, 500'000}, {3, 1'000'000}, {4, 1'500'000}, {5, 2'000'000}}));

  EXPECT_EQ(RQ7IO_Device_Close(device), 0);
  EXPECT_EQ(firmware->Codes().back(), 0x54);
  EXPECT_EQ(radio->LinkOf("force"), 0u);
  EXPECT_THAT(Reports(), ElementsAre(4, 5));
}

TEST_F(NewerDevices, KeepTheirMeasurementsWhenTheLinkIsLostAndOpenAgain) {
  const auto firmware = PlaceNewerDevice();
  ASSERT_EQ(Open(kGeneric), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
  Ask(0x18);
  firmware->SendPackets(NewerDevice::Floats(0, {1, 2}));
  radio->LoseLink("force");
  EXPECT_TRUE(WaitForReport(RQ7IO_DEVICE_OPEN_STATUS_ERROR));
  // Samples received before the loss stay readable although the device is already in error.
  EXPECT_THAT(Read(), SizeIs(2));

  RQ7IO_Device_Close(device);
  EXPECT_THAT(List(kGeneric), IsEmpty());
  radio->Advertise("force");
  EXPECT_EQ(Open(kGeneric), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
}

TEST_F(NewerDevices, DontOpenWithoutChannelsOrWithoutAConnection) {
  PlaceNewerDevice({.channels = {}});
  EXPECT_EQ(Open(kGeneric), RQ7IO_DEVICE_OPEN_STATUS_ERROR);
  EXPECT_EQ(radio->LinkOf("force"), 0u);
  RQ7IO_Device_Close(device);

  PlaceNewerDevice();
  radio->Script(Call::kConnect, Manner::kRefuse);
  EXPECT_EQ(Open(kGeneric), RQ7IO_DEVICE_OPEN_STATUS_ERROR);
}

TEST_F(NewerDevices, AreNotDisturbedByAnOpenUnderTheirOtherType) {
  PlaceNewerDevice();
  ASSERT_EQ(Open(kGeneric), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
  const auto first = device;
  EXPECT_EQ(Open(RQ7IO_DEVTYPE_INSTRUMENT), RQ7IO_DEVICE_OPEN_STATUS_ERROR);
  // The second Open replaced `device` with its failed handle. This closes that handle and puts the
  // first back, so that Ask tests the original connection.
  RQ7IO_Device_Close(std::exchange(device, first));
  EXPECT_THAT(Ask(0x10), SizeIs(12));
}

}  // namespace
}  // namespace qor::testing
