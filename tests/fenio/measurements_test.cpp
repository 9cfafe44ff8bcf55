#include <cmath>

#include "src/FenIO_cpp/GVantleProducts.h"
#include "tests/fenio/Bench.h"

namespace {

using Measurements = Bench;

TEST_F(Measurements, NoValueIsLostWhenPacketsDifferOrReadsCutThem) {
  PlugAndOpen(OlderDevice::Interface(2));
  Arrive({"03 00 00 00 00 40 00 80", "07 01 01 00 02 00 03 00", "00 02 09 00", "01 03 00 20"});
  EXPECT_EQ(FenIO_Sensor_GetNumMeasurementsAvailable(handle), 7);
  EXPECT_THAT(Read(0), IsEmpty());
  EXPECT_THAT(Read(2), ElementsAre(0, 16384));
  EXPECT_EQ(FenIO_Sensor_GetNumMeasurementsAvailable(handle), 5);
  EXPECT_THAT(Read(), ElementsAre(-32768, 1, 2, 3, 8192));

  Arrive({"02 00 05 00 06 00"});
  EXPECT_EQ(FenIO_Sensor_GetLatestRawMeasurement(handle), 6);
  EXPECT_THAT(Read(), IsEmpty());
  EXPECT_EQ(FenIO_Sensor_GetLatestRawMeasurement(handle), 6);

  Arrive({"02 00 05 00 06 00"});
  Read(1);
  FenIO_Sensor_ClearIO(handle);
  EXPECT_THAT(Read(), IsEmpty());
}

TEST_F(Measurements, AHarmedPacketMovesNoOtherValue) {
  // Packets of three, three and one value, numbered by the device, and their values by us.
  const std::string a = "03 00 00 00 01 00 02 00", b = "03 01 03 00 04 00 05 00", c = "01 02 06 00",
                    d = "03 03 07 00 08 00 09 00";
  const struct {
    std::string harm;
    std::vector<std::vector<std::string>> runs;
    std::vector<int> numbers;  // in the last run
  } cases[] = {
      {"lost before the counter was seen to count", {{a, c, d}}, {0, 1, 2, 3, 4, 5, 6}},
      {"lost", {{a, b, d}}, {0, 1, 2, 3, 4, 5, 9, 10, 11}},
      {"lost", {{a, b}, {a, c}}, {0, 1, 2, 6}},
      {"doubled", {{a, b, b, c}}, {0, 1, 2, 3, 4, 5, 6}},
      {"late", {{a, b}, {a, c, b}}, {0, 1, 2, 6, 3, 4, 5}},
      {"the first is lost", {{a, b}, {a}, {b, c}}, {3, 4, 5, 6}},
      {"a counter that runs on", {{a, b}, {c, d}}, {0, 1, 2, 3}},
      {"a counter that runs on after it began anew", {{c, d}, {a}, {"01 20", "01 21"}}, {0, 1}},
      {"no counter", {{"01 07 00", "01 07 01"}, {"01 07 00", "01 07 01", "01 07 01"}}, {0, 1, 2}},
      {"no counter, but once it looked so",
       {{"01 00 05", "01 01 05", "01 01 06", "01 01 06", "01 20 06", "01 20 06"}},
       {0, 1, 2, 3, 4, 5}},
      {"the same with equal values", {{"01 00", "01 01", "01 01", "01 01", "01 01"}}, {0, 1, 3, 4}},
  };
  for (const auto& each : cases) {
    PlugAndOpen(OlderDevice::Interface(2));
    std::vector<int> numbers;
    for (const auto& run : each.runs) {
      FenIO_Sensor_ClearIO(handle);
      Arrive(run);
      std::vector<int> values(100);
      numbers.resize(100);
      numbers.resize(FenIO_Sensor_ReadNumberedMeasurements(handle, values.data(), numbers.data(),
                                                           numbers.size()));
    }
    EXPECT_EQ(numbers, each.numbers) << each.harm;
  }
}

TEST_F(Measurements, PeriodsGoOutAsTicksWithinTheProductsLimits) {
  const struct {
    std::shared_ptr<OlderDevice> device;
    double asked;
    std::string command;
    double reported;
  } cases[] = {
      {OlderDevice::Interface(2), 0.001, "1b 05", 0.005},
      {OlderDevice::Interface(2), 0.0124, "1b 0c", 0.012},
      {OlderDevice::Interface(2), 100, "1b ff ff", 65.535},
      {OlderDevice::Probe(), 0.5, "1b 42 0f", 0.499968},
      {OlderDevice::Probe(), INFINITY, "1b ff ff ff", 2147.48352},
      {OlderDevice::MotionDetector(), 0, "1b 14", 0.02},
      {OlderDevice::MotionDetector(), 1000, "1b 20 bf 02", 180},
  };
  for (const auto& c : cases) {
    PlugAndOpen(c.device);
    EXPECT_EQ(FenIO_Sensor_SetMeasurementPeriod(handle, c.asked, kLimit), 0);
    EXPECT_THAT(device->TakeCommands(), ElementsAre(c.command));
    EXPECT_DOUBLE_EQ(FenIO_Sensor_GetMeasurementPeriod(handle, kLimit), c.reported);
  }
  EXPECT_EQ(FenIO_Sensor_SetMeasurementPeriod(handle, NAN, kLimit), -1);
  device->Ignore(0x1C);
  EXPECT_EQ(FenIO_Sensor_GetMeasurementPeriod(handle, kLimit), 1000000.0);
  for (const char* tooShort : {"59 1c", "5c 1c 20 bf 02"}) {
    device->AnswerNext(0x1C, {tooShort});
    EXPECT_EQ(FenIO_Sensor_GetMeasurementPeriod(handle, kLimit), 1000000.0) << tooShort;
  }
  EXPECT_EQ(FenIO_Sensor_GetMeasurementPeriod(nullptr, kLimit), -1.0);

  const fenio_sdk::GUSBDirectTempDevice probe({});
  EXPECT_EQ(probe.CalculateNearestLegalMeasurementPeriod(0.0012), 0.499968);
  EXPECT_DOUBLE_EQ(probe.CalculateNearestLegalMeasurementPeriod(1), 7813 * 0.000128);
}

TEST_F(Measurements, AnInterfaceCorrectsRawValuesByItsFlashRecord) {
  const struct {
    uint8_t sensor;
    std::string flash;
    int raw;
    double volts;
  } cases[] = {
      {2, "00 9c 0 0  00 10  00 00  40 00 00 00  3f 80 00 00", 8176, 5},
      {1, "00 9c 0 0  00 00  ff f0  3f 80 00 00  3f 00 00 00", 32784, 3.75},
      {2, "00 9d 0 0  00 10  00 00  40 00 00 00", 16384, 5},  // no signature
      {2, "00 9c 0 0  00 10  00 00  7f c0 00 00", 16384, 5},  // the gain is no number
      {2, "00 9c 0 0  00 10  00 00  ff 80 00 00", 16384, 5},  // or infinite
  };
  for (const auto& c : cases) {
    Plug(OlderDevice::Interface(c.sensor));
    device->SetOwnMemory(Hex(c.flash, 20));
    ASSERT_TRUE(Open());
    EXPECT_EQ(FenIO_Sensor_ConvertToVoltage(handle, c.raw), c.volts) << c.flash;
  }
}

TEST_F(Measurements, TheFlashRecordIsWrittenBigEndian) {
  Plug(OlderDevice::Interface(2));
  fenio_sdk::GVantleDevice interface({{1, "0x1a", "0x1a"}, kVendor, 3});
  ASSERT_EQ(interface.Open(), 0);
  ASSERT_EQ(interface.WriteVantleFlashRecord({0, 0x9C, {}, 16, -16, 2, 0.5, {}}, kLimit), 0);
  EXPECT_THAT(device->TakeCommands(),
              ElementsAre("16 00 00 9c 00 00 00 10", "16 06 ff f0 40", "16 0c 3f", "12 12"));
  EXPECT_EQ(interface.ConvertVoltageToRaw(-5.0001, sdk_shared::kProbeTypeAnalog10V), -16384);
}

TEST_F(Measurements, TheProbeGivesVoltsAndTheMotionDetectorMetres) {
  PlugAndOpen(OlderDevice::Probe());
  EXPECT_EQ(FenIO_Sensor_ConvertToVoltage(handle, -32768), 0);
  EXPECT_EQ(FenIO_Sensor_ConvertToVoltage(handle, 0), 2.5);
  EXPECT_EQ(FenIO_Sensor_CalibrateData(handle, 2.5), 6);

  PlugAndOpen(OlderDevice::MotionDetector());
  Arrive({"01 00 40 42 0f 00"});
  ASSERT_THAT(Read(), ElementsAre(1000000));
  EXPECT_DOUBLE_EQ(FenIO_Sensor_ConvertToVoltage(handle, 1000000), 1);
  FenIO_Sensor_DDSMem_SetActiveCalPage(handle, 1);
  EXPECT_NEAR(FenIO_Sensor_CalibrateData(handle, 1), 3.28084, 1e-5);
}

}  // namespace
