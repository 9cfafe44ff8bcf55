/*
 * Opens scripted sensors through the library's flat functions and checks that command bytes are
 * turned into reads, writes and subscriptions of their characteristics. Commands go out by Ask or
 * Send, and their answers come back as response bytes, with ee in front of a failure. Readings
 * take another path: the radio notifies them, and Read fetches them as values with times in
 * microseconds. The clock stands still unless a test passes time, so limits run out just where a
 * test wants it.
 */
#include <sstream>
#include <tuple>

#include "tests/ble/DeviceTest.h"

namespace qor::testing {
namespace {

using gatt::kProbe;
using Emulation = DeviceTest;

constexpr uint32_t kTemp = RQ7IO_DEVTYPE_WIRELESS_TEMP;
constexpr uint32_t kHeart = RQ7IO_DEVTYPE_HEART_RATE;
// The ee is put there by Response and isn't sent by the device. The byte after it is the error
// code.
const Bytes kFailed = Hex("ee 32"), kTimedOut = Hex("ee 50"), kDone = Hex("00");

TEST_F(Emulation, GivesEachKindItsIdentity) {
  BleGadget potential = BleGadget::Amplifier("ea");
  // This one advertised byte turns an amplifier of type 0x16 into one of type 0x17, with another
  // order code, sensor and unit.
  potential.advertisement.manufacturerData->at(12) = 0x40;
  const std::tuple<BleGadget, uint32_t, std::string> cases[] = {
      {BleGadget::TemperatureProbe("t"), 0x15, "QW-TEMP 319 Temperature C 0.5"},
      {BleGadget::Amplifier("ph"), 0x16, "QW-PH 321 pH  0.5"},
      {potential, 0x17, "QW-EA 320 Potential mV 0.5"},
      {BleGadget::HeartRateMonitor("h"), 0x19, "QW-HR 322 Heart Rate bpm 1"}};
  for (const auto& [gadget, type, expected] : cases) {
    // Earlier devices stay open, as only the handle is overwritten.
    Open(gadget, type);
    char code[16], quantity[60], unit[32];
    uint32_t id = 0, mask = 0;
    double shortest = 0, longest = 0, typical = 0, step = 0;
    RQ7IO_Device_GetOrderCode(device, code, sizeof code);
    RQ7IO_Device_GetMeasurementChannelSensorId(device, 0, &id);
    RQ7IO_Device_GetMeasurementChannelSensorDescription(device, 0, quantity, sizeof quantity);
    RQ7IO_Device_GetMeasurementChannelSensorUnit(device, 0, unit, sizeof unit);
    RQ7IO_Device_GetMeasurementChannelPeriodInfo(device, 0, &shortest, &longest, &typical, &step);
    RQ7IO_GetMeasurementChannelAvailabilityMask(device, &mask);
    std::ostringstream identity;
    // A missing unit leaves two spaces in a row, as in the line for pH.
    identity << code << ' ' << id << ' ' << quantity << ' ' << unit << ' ' << typical;
    EXPECT_EQ(identity.str(), expected);
    EXPECT_EQ(mask, 1u);
  }
}

TEST_F(Emulation, AProbeMeasuresFromStartToStop) {
  Open(BleGadget::TemperatureProbe("t"), kTemp);
  EXPECT_FALSE(radio->IsNotifying("t", kProbe.reading));
  EXPECT_EQ(Ask(0x18), kDone);
  // The value is a signed 16-bit number in 128ths of a degree, low byte first: 0x0c80 is 3200,
  // thus 25. Eight bytes of milliseconds follow, here 1500. The next notification is a byte short
  // and is dropped. In the third, 0xff00 is -256, thus -2, the time is capped at the last whole
  // millisecond that fits into 64 signed bits of microseconds, and the surplus byte is ignored.
  radio->Notify("t", kProbe.reading, Hex("80 0c dc 05 00 00 00 00 00 00"));
  radio->Notify("t", kProbe.reading, Hex("80 0c dc 05 00 00 00 00 00"));
  radio->Notify("t", kProbe.reading, Hex("00 ff ff ff ff ff ff ff ff ff 77"));
  EXPECT_EQ(Read(), (Samples{{25, 1'500'000}, {-2, 9'223'372'036'854'775'000}}));

  // This reading is never fetched, and must not turn up after the next start.
  radio->Notify("t", kProbe.reading, Hex("80 0c", 10));
  EXPECT_EQ(Ask(0x19), kDone);
  EXPECT_FALSE(radio->IsNotifying("t", kProbe.reading));
  EXPECT_EQ(Ask(0x18), kDone);
  EXPECT_THAT(Read(), IsEmpty());
  EXPECT_THAT(radio->Writes("t", kProbe.enable), IsEmpty());
}

TEST_F(Emulation, AProbeAnswersPeriodAndStatus) {
  Open(BleGadget::TemperatureProbe("t"), kTemp);
  EXPECT_EQ(RQ7IO_Device_SetMeasurementPeriod(device, -1, 8000, 0.5), 0);
  EXPECT_EQ(Ask(0x1C), Hex("ff 00 20 a1 07 00 00 00 00 00"));
  // From the third byte on this is 2^48 microseconds. In milliseconds that exceeds the 32 bits of
  // the characteristic, so ff ff ff ff is written, yet the answer repeats what was asked for.
  const Bytes forEver = Hex("03 00 00 00 00 00 00 00 01 00");
  EXPECT_EQ(Ask(0x1B, forEver), forEver);
  EXPECT_THAT(radio->Writes("t", kProbe.period),
              ElementsAre(Hex("f4 01 00 00"), Hex("ff ff ff ff")));
  // Byte 10 is the battery level.
  EXPECT_EQ(Ask(0x10), Hex("00 00 00 00 00 00 00 00 00 00 57 00"));
}

TEST_F(Emulation, WhatCantBeDoneFailsAndLeavesTheDeviceOpen) {
  Open(BleGadget::TemperatureProbe("t"), kTemp);
  EXPECT_EQ(Ask(0x58), kFailed);
  EXPECT_EQ(Ask(0x1B, Hex("ff 00 20")), kFailed);
  radio->SetValue("t", kProbe.period, Hex("f4 01 00"));
  EXPECT_EQ(Ask(0x1C), kFailed);
  radio->SetValue("t", gatt::kBattery, {});
  EXPECT_EQ(Ask(0x10), kFailed);

  // A proper level again, so that the next failure is due to the refused read.
  radio->SetValue("t", gatt::kBattery, {50});
  for (const Call call : {Call::kRead, Call::kWrite, Call::kSetNotify})
    radio->Script(call, Manner::kRefuse);
  EXPECT_EQ(Ask(0x10), kFailed);
  EXPECT_EQ(Ask(0x1B, Hex("ff 00 20 a1 07", 10)), kFailed);
  EXPECT_EQ(Ask(0x18), kFailed);
  // The callback has heard one status since the open began, so none of the failures ended or
  // changed it.
  EXPECT_THAT(Reports(), ElementsAre(4));
}

TEST_F(Emulation, ALateAnswerIsNotTakenForThatOfTheSameCommandAgain) {
  Open(BleGadget::TemperatureProbe("t"), kTemp);
  radio->Script(Call::kRead, Manner::kHold);
  Send(0x10);
  ASSERT_TRUE(Eventually([&] { return radio->HeldAnswers() == 1; }));
  // Just beyond the 8000 ms that Send allows.
  Pass(8.1);
  EXPECT_EQ(Response(), kTimedOut);

  radio->SetValue("t", gatt::kBattery, {12});
  Send(0x10);
  ASSERT_TRUE(Eventually([&] { return radio->HeldAnswers() == 2; }));
  // Both reads are answered now, the one that timed out first. If that answer were taken for the
  // second command, the replies would be one behind from then on.
  radio->ReleaseAnswers();
  EXPECT_EQ(Response().at(10), 12);
  radio->SetValue("t", gatt::kBattery, {11});
  EXPECT_EQ(Ask(0x10).at(10), 11);
}

TEST_F(Emulation, AnAmplifierGoesByItsStatusNotByItsAdvertisement) {
  // Both advertise alike and send the same raw 1000, at 2 ms. The 04 in the status alone decides
  // between the two scales.
  for (const auto& [status, value] : {std::pair("04 00", 64.0869140625), {"00 00", 5.9013671875}}) {
    Open(BleGadget::Amplifier(status, status), RQ7IO_DEVTYPE_WIRELESS_PH);
    Ask(0x18);
    radio->Notify(status, gatt::kAmplifier.reading, Hex("e8 03 02", 10));
    EXPECT_EQ(Read(), (Samples{{value, 2000}}));
  }
}

TEST_F(Emulation, AMonitorNotifiesFromTheConnectionOnAndCountsFromTheStart) {
  Open(BleGadget::HeartRateMonitor("h"), kHeart);
  const auto beat = [&](const char* value) { radio->Notify("h", gatt::kHeartRate, Hex(value)); };
  beat("01 2c 01");
  EXPECT_EQ(Read(), (Samples{{300, 0}}));
  beat("00 c8");
  // The 200 must have arrived before the start, which discards it and begins a new average and a
  // new count.
  Settle();
  EXPECT_EQ(Ask(0x18), kDone);
  for (const char* value : {"04 48", "00 3c", "04 48", "00 5a", "00 00", "01 48", "00 4b"})
    beat(value);
  // Times count notifications, one second each, from the first usable rate, so unusable ones leave
  // gaps. The newest rate weighs double: (60 + 2 * 90) / 3 is 80, and (60 + 90 + 2 * 75) / 4 is
  // 75.
  EXPECT_EQ(Read(), (Samples{{60, 0}, {80, 2'000'000}, {75, 5'000'000}}));

  EXPECT_EQ(Ask(0x19), kDone);
  EXPECT_TRUE(radio->IsNotifying("h", gatt::kHeartRate));
  EXPECT_EQ(Ask(0x10), Hex("00 00 00 09 00 00 00 00 00 00 57 00"));
  EXPECT_EQ(Ask(0x1B, Hex("ff", 10)), kFailed);
}

TEST_F(Emulation, AMonitorThatWasHeardIsLostAfterEightSecondsOfSilence) {
  Open(BleGadget::HeartRateMonitor("h"), kHeart);
  // The limit doesn't run before the first notification, hence the 60. After that each one
  // restarts it, even this one, which carries no usable rate.
  for (const double silence : {60.0, 7.9, 7.9}) {
    Pass(silence);
    EXPECT_EQ(Ask(0x19), kDone);
    radio->Notify("h", gatt::kHeartRate, Hex("04 48"));
  }
  Pass(8.1);
  EXPECT_TRUE(WaitForReport(RQ7IO_DEVICE_OPEN_STATUS_ERROR));
  EXPECT_EQ(radio->LinkOf("h"), 0u);
}

TEST_F(Emulation, ADeviceThatIsNotWhatItsNameSaysDoesntOpen) {
  radio->Place(BleGadget::TemperatureProbe("t"));
  // The second field is the type, and none of these is that of a probe.
  for (const char* name : {";19;04;t;Probe", ";16;04;t;Probe", ";1e;04;t;Probe"}) {
    radio->Advertise("t");
    Settle();
    device = RQ7IO_Device_Open(library, name, nullptr, 0, 25000, nullptr, nullptr);
    ASSERT_NE(device, nullptr);
    EXPECT_TRUE(Eventually([&] { return Status() == RQ7IO_DEVICE_OPEN_STATUS_ERROR; })) << name;
    RQ7IO_Device_Close(device);
  }
}

}  // namespace
}  // namespace qor::testing
