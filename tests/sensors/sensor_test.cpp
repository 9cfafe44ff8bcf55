/*
 * Tests a sensor from its attachment to a channel to the loss of its device: zeroing, reversing,
 * units, rotary modes and saving to the sensor's memory. A fake channel stands in for the
 * hardware, counting set-ups and zeroings and holding a memory record that can be read back. A
 * delegate writes each event down as one character, so a test can compare the order of events as a
 * string. Some tests attach the sensor directly, others wait for the device's thread to do it.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "src/sensors/SensorDDS.h"
#include "tests/sensors/World.h"

using testing::ElementsAre;

namespace qor {
namespace {

// With a sensor that has a memory, and counts what is done to it.
struct SmartChannel : FakeChannel {
  using FakeChannel::FakeChannel;
  // Counting up and comparing with 0 reports success and leaves a number the tests can check.
  bool Zero() override { return ++zeroed > 0; }
  bool ReSetup() override { return ++setUp > 0; }
  bool IsHXL() const override { return isNewer; }
  std::unique_ptr<SensorDDS> GetSensorDDS() const override {
    return std::make_unique<SensorDDS>(memory);
  }
  bool SetSensorDDS(const std::unique_ptr<SensorDDS>& record) override {
    memory = *record;
    return true;
  }
  // at() throws for a page above the highest valid one, so that index has to be set before a page
  // is read.
  std::vector<double> Page(int index) const {
    const DDSCalibration page = memory.GetCalibrations().at(index);
    return {page.coefficientA, page.coefficientB};
  }

  int zeroed = 0, setUp = 0;
  bool isNewer = false;
  SensorDDS memory;
};

struct Changes : SensorDelegate {
  virtual ~Changes() = default;
  void OnConnected(Sensor&) override { events += "+"; }
  // The channel has to be there still while delegates hear of the disconnection; "?" would show
  // that it was let go too early.
  void OnDisconnected(Sensor& sensor) override { events += sensor.HasChannel() ? "-" : "?"; }
  void OnPropertiesChanged(Sensor&) override { events += "p"; }
  std::string events;
};

class OneSensor : public World {
 protected:
  // On a channel of a device that is connected, whose thread leaves the sensor where it is.
  std::shared_ptr<Sensor> Connect(const std::shared_ptr<SensorInfo>& entry) {
    const auto device = AddDevice();
    channel = &device->AddChannel<SmartChannel>(entry);
    // Makes pages 0 and 1 valid, the two that are saved to and read back.
    channel->memory.HighestValidCalPageIndex = 1;
    device->SetLockTimeoutMs(30'000);
    // Has to come before Connect, so that the sensor is picked up without a call from the test.
    world.SetSensorAutoConnectDisabled(false);
    EXPECT_TRUE(device->Connect(true));
    // The sensor is connected on another thread, so the test waits for it before asking the
    // channel.
    EXPECT_TRUE(Eventually([&] { return !world.GetSensors().empty(); }));
    return channel->GetSensor();
  }

  SmartChannel* channel = nullptr;
};

TEST_F(OneSensor, IsZeroedInItsActiveUnitAndRestoredWhole) {
  force->GetCalibration()->SetCoeffs({1, 2});
  const auto sensor = MakeLooseSensor(force, 1);
  sensor->SetActiveConversion("lb");
  EXPECT_TRUE(sensor->SetZero(1));
  EXPECT_FALSE(sensor->SetZero(INFINITY));
  EXPECT_TRUE(sensor->SetReverse());
  // 1 lb is 4 N here, so zeroing at 1 lb turns the intercept 1 into -3, and reversing -3 + 2 x
  // gives 3 - 2 x. The infinite zero in between was refused and changed nothing.
  EXPECT_THAT(sensor->GetCalibration()->GetCoeffs(), ElementsAre(3, -2));
  // The sensor works on a calibration of its own, so the shared entry keeps its coefficients for
  // the next sensor.
  EXPECT_THAT(force->GetCalibration()->GetCoeffs(), ElementsAre(1, 2));

  sensor->RestoreCalibration();
  EXPECT_THAT(sensor->GetCalibration()->GetCoeffs(), ElementsAre(1, 2));
  EXPECT_FALSE(sensor->GetReversed());
}

TEST_F(OneSensor, WritesItsUnitAndWavelengthIntoItsRecord) {
  const auto sensor = Attach(AddDevice()->AddChannel(), force);
  const auto changes = std::make_shared<Changes>();
  sensor->GetDelegates().Append(changes);
  // The unit already in use is refused without the flag, and an unknown one even with it. Refused
  // changes must not reach the delegates.
  EXPECT_FALSE(sensor->SetUnit("N", false));
  EXPECT_FALSE(sensor->SetUnit("kg", true));
  EXPECT_FALSE(sensor->SetSelectedWavelength(0));
  EXPECT_EQ(changes->events, "");

  EXPECT_TRUE(sensor->SetUnit("lb", false));
  // With the flag, the same unit is accepted once more and reported again.
  EXPECT_TRUE(sensor->SetUnit("lb", true));
  EXPECT_TRUE(sensor->SetSelectedWavelength(450));
  EXPECT_EQ(changes->events, "ppp");
  const Record record = RecordOf(*sensor);
  EXPECT_STREQ(record->conversion_base_unit, "lb");
  EXPECT_STREQ(record->calibration_pretty_units, "N");
  EXPECT_EQ(record->conversion_index, 1u);
  EXPECT_EQ(record->ocean_optics_wavelength, 450);
}

TEST_F(OneSensor, OutlivesItsDevice) {
  const auto sensor = MakeLooseSensor(force, 1);
  const auto changes = std::make_shared<Changes>();
  sensor->GetDelegates().Append(changes);
  auto device = driver->MakeDevice("dev");
  device->AddChannel().AttachSensor(sensor);
  EXPECT_EQ(sensor->GetDevice(), device);
  EXPECT_NE(sensor->GetRemoteLog(), nullptr);

  // Destroys the device, since this was its last owner: the sensor must not keep it alive. From
  // here on, what the sensor asks of its device gives null, 0 or false.
  device.reset();
  EXPECT_EQ(changes->events, "+-");
  EXPECT_EQ(sensor->GetDevice(), nullptr);
  EXPECT_EQ(sensor->GetRemoteLog(), nullptr);
  EXPECT_EQ(sensor->GetExperimentId(), 0u);
  EXPECT_FALSE(sensor->SaveCalibrationToDDS("N", 0, true));
}

TEST_F(OneSensor, OnlySomeRotarySensorsHaveModes) {
  // Setting a mode on a sensor that lacks it is ignored without an error, so the getters tell what
  // was accepted. On a newer channel even "RMS" has neither mode.
  const struct {
    const char* id;
    bool isNewer, x4, zeroOnCollect;
  } kCases[] = {{"RMS", false, true, true},
                {"ENC", false, false, true},
                {"LPS", false, false, false},
                {"RMS", true, false, false},
                {"TMP", false, false, false}};
  const auto device = AddDevice();
  for (const auto& test : kCases) {
    auto& port = device->AddChannel<SmartChannel>();
    port.isNewer = test.isNewer;
    const auto sensor = Attach(port, MakeEntry(test.id, "", MakeUnits({{"rad", 1}})));
    sensor->SetModeX4(true);
    sensor->SetZeroOnCollect(true);
    EXPECT_EQ(sensor->GetModeX4(), test.x4) << test.id;
    // Counting four times as finely earns one more decimal.
    EXPECT_EQ(sensor->GetPrecision().precision, test.x4 ? 1 : 0) << test.id;
    EXPECT_EQ(sensor->GetZeroOnCollect(), test.zeroOnCollect) << test.id;
  }
}

TEST_F(OneSensor, ARotaryOneIsSetUpByItsChannelEvenFromTheDevicesOwnThread) {
  const auto entry = MakeEntry("RMS", "Angle");
  entry->SetCalibration(std::make_shared<RotaryCalibration>(2, 0, 0));
  // The stored record has to exist before the sensor connects, because the x4 mode is taken from
  // it then. That is what leads to the one set-up and the one zeroing counted below.
  AddRecord({.id_name = "RMS", .x4_mode = true});
  const auto sensor = Connect(entry);
  EXPECT_TRUE(sensor->GetModeX4());
  EXPECT_EQ(channel->setUp, 1);
  EXPECT_EQ(channel->zeroed, 1);
}

TEST_F(OneSensor, ARotaryOneCountsFromItsZero) {
  const auto entry = MakeEntry("ENC", "Angle");
  entry->SetCalibration(std::make_shared<RotaryCalibration>(2, 0, 0));
  const auto sensor = Connect(entry);
  const auto read = [&](double count) {
    std::vector records{Data::MakeRaw(count, 0)};
    sensor->AddMeasurements(records);
    return sensor->GetLatestMeasurement()->calibratedValue;
  };
  // 10 counts at 2 per unit are 5. Making that the zero moves the origin to count 10, so 14 gives
  // (14 - 10) / 2 = 2.
  EXPECT_EQ(read(10), 5);
  EXPECT_TRUE(sensor->SetZero(5));
  EXPECT_EQ(read(14), 2);

  sensor->SetZeroOnCollect(true);
  sensor->ClearMeasurements();
  // After clearing, the first count becomes the new origin, so 30 reads 0 and 34 reads 2.
  EXPECT_EQ(read(30), 0);
  EXPECT_EQ(read(34), 2);
  sensor->RestoreCalibration();
  // Restoring drops the origin as well: 34 / 2 = 17.
  EXPECT_EQ(read(34), 17);
}

TEST_F(OneSensor, SavesTheUsersCalibrationWithoutZeroAndSign) {
  const auto sensor = Connect(force);
  EXPECT_TRUE(sensor->SaveCalibrationToDDS("N", 0, false));
  // Without any calibration by the user, the plain 0 and 1 are written.
  EXPECT_THAT(channel->Page(0), ElementsAre(0, 1));

  EXPECT_TRUE(sensor->SetUserCoeffs({4, 8}));
  sensor->SetZero(3);
  sensor->SetReverse();
  EXPECT_FALSE(sensor->SaveCalibrationToDDS("kg", 1, true));
  EXPECT_TRUE(sensor->SaveCalibrationToDDS("lb", 1, true));
  // Zero and sign are left out and 4 and 8 N are divided by 4 for pounds, which gives 1 and 2. The
  // last argument of the save has also made this page the active one.
  EXPECT_THAT(channel->Page(1), ElementsAre(1, 2));
  EXPECT_EQ(channel->memory.GetActiveCalPage(), 1);

  EXPECT_TRUE(sensor->SetUserCoeffs({-5, -9}));  // found with the sign turned round
  EXPECT_TRUE(sensor->SaveCalibrationToDDS("N", 0, false));
  // The sensor is still reversed, so the sign is taken out again before the coefficients are
  // stored.
  EXPECT_THAT(channel->Page(0), ElementsAre(5, 9));
}

}  // namespace
}  // namespace qor
