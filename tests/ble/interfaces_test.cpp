/*
 * Drives the sensor interfaces directly on the framework, without the library's flat functions. A
 * test places a gadget on the scripted radio, pairs it, and gets back the interface with a diary
 * attached as its client. What the interface reports is then read from the diary, and what it
 * sends from the writes the radio has recorded. Radio work runs on a queue of its own, so a test
 * has to settle before it looks at results that depend on an answer.
 */
#include <sstream>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/HeartRateMonitorInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWEAInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWTempInterface.h"
#include "tests/ble/RadioTest.h"

namespace qor::testing {
namespace {

using gatt::kProbe;

// Turns each callback into one line of text, so that a test can compare kinds, numbers and order
// in a single list.
struct Diary : HWInterfaceClientProtocol {
  void DidBeginDataCollection(const InterfacePtr&, double period) override {
    Note("begin", period);
  }
  void DidEndDataCollection(const InterfacePtr&) override { Note("end"); }
  void DidReadRawVoltage(const InterfacePtr&, size_t channel, double volts, double time) override {
    Note("volts", channel, volts, time);
  }
  void DidReadCalibratedUnitValue(const InterfacePtr&, size_t channel, double value,
                                  double time) override {
    Note("value", channel, value, time);
  }
  void InterfaceStatusMessage(const InterfacePtr&, InterfaceMsg message) override {
    Note("status", static_cast<int>(message));
  }

  void Note(const char* what, const auto&... numbers) {
    // The stream keeps its default of six significant digits, so 64.0869140625 is noted as
    // 64.0869.
    std::ostringstream line;
    line << what;
    ((line << ' ' << numbers), ...);
    lines.push_back(line.str());
  }
  std::vector<std::string> lines;
};

class Interfaces : public FrameworkTest {
 protected:
  template <class Interface = HWInterface>
  std::shared_ptr<Interface> Connect(const BleGadget& gadget) {
    // Pair returns after the queue has settled, so the interface is there if pairing worked. The
    // cast gives null for a class that doesn't fit the gadget, and the next line needs an object.
    const auto interface = std::dynamic_pointer_cast<Interface>(Pair(Place(gadget))->interface);
    interface->AddClient(diary);
    return interface;
  }

  const std::shared_ptr<Diary> diary = std::make_shared<Diary>();
};

TEST_F(Interfaces, AMonitorDecodesOnlyRatesThatCanBeUsed) {
  const auto monitor = Connect<HeartRateMonitorInterface>(BleGadget::HeartRateMonitor("m"));
  // A rate of 0 stands for no sample. Bit 0 of the flags announces a rate of two bytes, so 01 48
  // is too short. Bit 2 says that skin contact is sensed and bit 1 that there is contact: 04 is a
  // sensor without contact, while 06 has it and 02 makes no valid claim about it.
  const std::pair<const char*, double> cases[] = {
      {"00 48", 72}, {"01 48 00", 72}, {"01 2c 01", 300}, {"06 48", 72}, {"02 48", 72},
      {"01 48", 0},  {"04 48", 0},     {"00 00", 0},      {"00", 0},     {"", 0}};
  for (const auto& [value, rate] : cases) {
    // Otherwise the rates of earlier cases would enter the average.
    monitor->FlushMeasurementCache();
    const auto sample = monitor->ProcessHeartData(Hex(value));
    EXPECT_EQ(sample.has_value(), rate != 0) << value;
    EXPECT_EQ(sample ? sample->beatsPerMinute : 0, rate) << value;
  }
}

TEST_F(Interfaces, AMonitorAveragesOverFiveSeconds) {
  const auto monitor = Connect<HeartRateMonitorInterface>(BleGadget::HeartRateMonitor("m"));
  const auto after = [&](double seconds, uint8_t rate) {
    Clock::Advance(seconds);
    const auto sample = monitor->ProcessHeartData(Bytes{0, rate}).value();
    return std::pair<double, int64_t>(sample.beatsPerMinute, sample.time);
  };
  EXPECT_THAT(after(0, 60), ::testing::Pair(60, 0));
  // The newest rate counts twice: (60 + 2 * 90) / 3.
  EXPECT_THAT(after(1, 90), ::testing::Pair(80, 1'000'000));
  // The 90 is now exactly five seconds old and no longer counts, nor does the 60. The time is that
  // of the third notification, not of the clock, which has moved by six seconds.
  EXPECT_THAT(after(5, 100), ::testing::Pair(100, 2'000'000));
}

TEST_F(Interfaces, AProbeCollectsForItsObservers) {
  const auto probe = Connect(BleGadget::TemperatureProbe("p"));
  // Stopping what hasn't started leaves no line in the diary and no write.
  probe->StopCollecting();
  probe->PrepareToStartCollecting(0.1);
  probe->StartCollecting(0.1);
  radio->Notify("p", kProbe.reading, Hex("00 ff dc 05", 10));
  radio->Notify("p", kProbe.reading, Hex("80 0c dc 05", 9));
  // The readings must be delivered before the stop.
  Settle();
  probe->StopCollecting();
  EXPECT_THAT(diary->lines, ElementsAre("begin 0.1", "value 0 -2 1.5", "end"));
  // The 0.1 seconds asked for are raised to 500 ms on the device, while the client is told 0.1.
  // The last period written is 1000 ms.
  EXPECT_THAT(radio->Writes("p", kProbe.period), ElementsAre(Hex("f4 01 0 0"), Hex("e8 03 0 0")));
  EXPECT_THAT(radio->Writes("p", kProbe.enable), ElementsAre(Hex("01"), Hex("00")));
  EXPECT_FALSE(radio->IsNotifying("p", kProbe.reading));
}

TEST_F(Interfaces, AProbeTellsItsTemperatureInItsAdvertisement) {
  const auto readout = [](const char* makerData) {
    BLEAdvertisementPacketData advertisement;
    advertisement._manufacturerData = std::make_shared<RQ7IO_sdk::QORDataProperty>(Hex(makerData));
    return QWTempInterface::Factory()->LiveReadoutFromAdvertisement(advertisement).text;
  };
  // The first two bytes are skipped. 0x0bc0 is 3008, and 3008 / 128 is 23.5.
  EXPECT_EQ(readout("ff ff c0 0b"), "23.5 °C");
  EXPECT_EQ(readout("ff ff c0"), "");
}

// The radio reports the service with the name and the LEDs when the sequence has succeeded.
TEST_F(Interfaces, RenamingAndBlinkingUseCharacteristicsThatCameLate) {
  const auto probe = Connect(BleGadget::TemperatureProbe("p"));
  EXPECT_EQ(probe->CustomizedUserDisplayableNameMaxLength(), 19u);
  // One byte above the limit, so nothing is written for it.
  probe->SetCustomizedUserDisplayableName(std::string(20, 'x'));
  probe->SetCustomizedUserDisplayableName("AB");
  radio->Script(Call::kWrite, Manner::kRefuse);
  probe->SetCustomizedUserDisplayableName("C");
  Settle();
  EXPECT_THAT(radio->Writes("p", kProbe.name), ElementsAre(Hex("41 42", 20), Hex("43", 20)));
  // The refused C was sent, but the name stays the one that the device took.
  EXPECT_EQ(probe->UserDisplayableName(), "AB");

  EXPECT_TRUE(probe->SupportsIdentify());
  int done = 0;
  probe->Identify([&] { ++done; });
  // The two steps bracket the end of the blinking, between 4.25 and 4.75 seconds.
  Pass(4.25);
  EXPECT_EQ(done, 0);
  Pass(0.5);
  EXPECT_EQ(done, 1);
  EXPECT_THAT(radio->Writes("p", kProbe.led2), ElementsAre(Hex("f4 01 32 09")));
}

TEST_F(Interfaces, AProbeWithoutNameAndLedsConnectsAndIgnoresBoth) {
  BleGadget gadget = BleGadget::TemperatureProbe("p");
  // Without their values the gadget doesn't offer these characteristics.
  for (const auto& id : {kProbe.name, kProbe.led1, kProbe.led2}) gadget.values.erase(id);
  const auto probe = Connect(gadget);
  const int calls = radio->Calls();
  probe->SetCustomizedUserDisplayableName("AB");
  probe->Identify([] { ADD_FAILURE(); });
  // Longer than the blinking takes, so a callback that came late would be caught too.
  Pass(5);
  EXPECT_EQ(radio->Calls(), calls);
  EXPECT_EQ(probe->CustomizedUserDisplayableNameMaxLength(), 0u);
  EXPECT_FALSE(probe->SupportsIdentify());
}

TEST_F(Interfaces, AnAmplifierChangesItsModeUnlessTheDeviceRefuses) {
  const auto amplifier = Connect(BleGadget::Amplifier("a", "01 80"));
  // The device is in mode 1 already, so this writes nothing. Choosing 0 sets the 04 bit and keeps
  // the others, which gives 05 80.
  amplifier->SelectionUIUserDidSelectIndex(1);
  amplifier->SelectionUIUserDidSelectIndex(0);
  amplifier->PrepareToStartCollecting(2);
  radio->Notify("a", gatt::kAmplifier.reading, Hex("e8 03 d0 07", 10));
  Settle();
  radio->Script(Call::kWrite, Manner::kRefuse);
  amplifier->SelectionUIUserDidSelectIndex(1);
  Settle();
  EXPECT_THAT(radio->Writes("a", gatt::kStatus), ElementsAre(Hex("05 80"), Hex("01 80")));
  // The change back to mode 1 was refused, so channel 1 keeps the sensor for potential.
  EXPECT_EQ(amplifier->SensorIdsByChannel().at(1), 320);
  EXPECT_THAT(diary->lines,
              ElementsAre("status 0", "value 1 64.0869 2", "volts 1 0.0640869 2", "status 0"));
}

TEST_F(Interfaces, AnAmplifierKeepsACalibrationThatTheDeviceHasStored) {
  const auto amplifier = Connect<QWEAInterface>(BleGadget::Amplifier("a"));
  EXPECT_EQ(amplifier->PhCalibration().date.EpochSeconds(), 0);
  amplifier->SaveADCToPHCalibration(-1.0 / 512, 6.5, {});
  radio->Script(Call::kWrite, Manner::kRefuse);
  ZDKResult refused;
  amplifier->SaveADCToPHCalibration(0, 0, [&](const ZDKResult& result) { refused = result; });
  Settle();
  EXPECT_EQ(refused.code, ZDKErrorCode::kWriteFailed);
  // Still the first calibration: 1024 * (-1 / 512) + 6.5.
  EXPECT_EQ(amplifier->ProcessCollectedDataEx(1024), 4.5);

  amplifier->RestoreFactoryCalibration({});
  EXPECT_EQ(amplifier->ProcessCollectedDataEx(1000), 5.9013671875);
  // Intercept in 4096ths, then slope in 65536ths, both signed 16-bit, then the date in
  // milliseconds. 0x6800 / 4096 is 6.5 and -128 / 65536 is -1 / 512. The date is the held clock's
  // 1,000,000 seconds. The factory values are 7 and -72 / 65536, with date zero.
  EXPECT_THAT(
      radio->Writes("a", gatt::kPhCalibration),
      ElementsAre(Hex("00 68 80 ff 00 ca 9a 3b", 12), ::testing::_, Hex("00 70 b8 ff", 12)));

  // A slope of 0.5 is 32768, which a signed 16-bit field reads back as -32768. The intercept is
  // cut to 29900 / 4096.
  const auto stored = QWEAInterface::RoundTripADCToPHCalibration({0.5, 7.3, RQ7IO_sdk::QORDate()});
  EXPECT_EQ(stored.slope, -0.5);
  EXPECT_EQ(stored.intercept, 7.2998046875);
}

}  // namespace
}  // namespace qor::testing
