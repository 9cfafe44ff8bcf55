/*
 * Checks how packets from a device become raw numbers, volts and calibrated values. The fixture
 * tests plug a simulated device, let packets arrive as hex strings and read them through the C
 * functions, or compare the bytes sent for periods and flash records. Reading takes values out of
 * the handle's buffer and clearing it begins a new run, so the order of calls matters. PacketOrder
 * is also driven alone, over many runs.
 */
#include <cmath>
#include <functional>
#include <random>

#include "src/FenIO_cpp/GVantleProducts.h"
#include "src/FenIO_cpp/PacketOrder.h"
#include "tests/fenio/Bench.h"

namespace {

using Measurements = Bench;

// A packet starts with the number of its values and one further byte; signed 16-bit values follow,
// low byte first, so 00 80 is -32768. The number may be too high: the second packet claims 7 but
// has room for three, which makes 3 + 3 + 0 + 1 = 7 in all.
TEST_F(Measurements, NoValueIsLostWhenPacketsDifferOrReadsCutThem) {
  PlugAndOpen(OlderDevice::Interface(2));
  Arrive({"03 00 00 00 00 40 00 80", "07 01 01 00 02 00 03 00", "00 02 09 00", "01 03 00 20"});
  EXPECT_EQ(FenIO_Sensor_GetNumMeasurementsAvailable(handle), 7);
  EXPECT_THAT(Read(0), IsEmpty());
  EXPECT_THAT(Read(2), ElementsAre(0, 16384));
  EXPECT_EQ(FenIO_Sensor_GetNumMeasurementsAvailable(handle), 5);
  EXPECT_THAT(Read(), ElementsAre(-32768, 1, 2, 3, 8192));

  Arrive({"02 00 05 00 06 00"});
  // This empties the buffer, yet the last value is remembered and given again.
  EXPECT_EQ(FenIO_Sensor_GetLatestRawMeasurement(handle), 6);
  EXPECT_THAT(Read(), IsEmpty());
  EXPECT_EQ(FenIO_Sensor_GetLatestRawMeasurement(handle), 6);

  Arrive({"02 00 05 00 06 00"});
  Read(1);
  FenIO_Sensor_ClearIO(handle);
  EXPECT_THAT(Read(), IsEmpty());
}

// Once the device's byte has proved to count packets, it places the values. After a and b, d has 3
// where 2 was due, so a packet of three values is taken as lost and d gets 9 to 11. A repeated
// packet is dropped, a late one gets its earlier numbers, and after the jump to 40 hex the values
// are simply counted on.
TEST_F(Measurements, AHarmedPacketMovesNoOtherValue) {
  // Packets of three, three and one value, numbered by the device, and their values by us.
  const std::string a = "03 00 00 00 01 00 02 00", b = "03 01 03 00 04 00 05 00", c = "01 02 06 00",
                    d = "03 03 07 00 08 00 09 00", far = "03 40 07 00 08 00 09 00";
  // It proves nothing for packets of several values.
  const std::vector<std::string> ones = OlderDevice::CountedPackets(257);
  std::vector<std::string> wholeTurn = ones;
  // Character 1 is the low digit of the number of values. With one value a packet, counting
  // packets and counting values look alike; a 3 sets them apart.
  for (std::string& packet : wholeTurn) packet[1] = '3';
  const struct {
    std::string harm;
    std::vector<std::vector<std::string>> runs;
    std::vector<int> numbers;  // in the last run
  } cases[] = {
      {"lost before the byte has proved to be a counter", {{a, b, d}}, {0, 1, 2, 3, 4, 5, 6, 7, 8}},
      {"lost, with packets that may be numbered by their values",
       {ones, {a, b, d}},
       {0, 1, 2, 3, 4, 5, 6, 7, 8}},
      {"lost", {wholeTurn, {a, b, d}}, {0, 1, 2, 3, 4, 5, 9, 10, 11}},
      {"lost", {wholeTurn, {a, c}}, {0, 1, 2, 6}},
      {"doubled", {wholeTurn, {a, b, b, c}}, {0, 1, 2, 3, 4, 5, 6}},
      {"late", {wholeTurn, {a, c, b}}, {0, 1, 2, 6, 3, 4, 5}},
      {"the first is lost", {wholeTurn, {a, b}, {b, c}}, {3, 4, 5, 6}},
      {"no counter any more", {wholeTurn, {a, far, a, c}}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
  };
  for (const auto& each : cases) {
    PlugAndOpen(OlderDevice::Interface(2));
    std::vector<int> numbers;
    for (const auto& run : each.runs) {
      FenIO_Sensor_ClearIO(handle);
      Arrive(run);
      std::vector<int> values(1000);
      // Grown again because the next line cuts it to what was read; the last run's numbers stay
      // for the comparison.
      numbers.resize(1000);
      numbers.resize(FenIO_Sensor_ReadNumberedMeasurements(handle, values.data(), numbers.data(),
                                                           numbers.size()));
    }
    EXPECT_EQ(numbers, each.numbers) << each.harm;
  }
}

// The byte behind the number of values may hold anything.
TEST(PacketOrder, IsRightWhateverStandsWhereACounterWould) {
  struct Moment {
    int packet, packetOfRun, run, value, size;  // all but the size count from 0
    int raw;                                    // the packet's first value
    std::mt19937& random;
  };
  const struct {
    const char* name;
    std::function<int(const Moment&)> byte;
  } cases[] = {
      {"packets", [](const Moment& m) { return m.packet; }},
      {"packets, from 1", [](const Moment& m) { return m.packet + 1; }},
      {"packets, from anywhere", [](const Moment& m) { return m.packet + 200; }},
      {"packets of the run", [](const Moment& m) { return m.packetOfRun; }},
      {"packets of the run, from 1", [](const Moment& m) { return m.packetOfRun + 1; }},
      {"packets of the run, from 77", [](const Moment& m) { return m.packetOfRun + 77; }},
      {"packets of the run, from its number",
       [](const Moment& m) { return m.packetOfRun + m.run; }},
      {"packets up to 250", [](const Moment& m) { return m.packet % 251; }},
      {"packets, never 0", [](const Moment& m) { return m.packet % 255 + 1; }},
      {"packets, modulo 1000", [](const Moment& m) { return m.packet % 1000; }},
      {"values before it", [](const Moment& m) { return m.value; }},
      {"values with its own", [](const Moment& m) { return m.value + m.size; }},
      {"every tenth packet", [](const Moment& m) { return m.packet / 10; }},
      {"a constant", [](const Moment&) { return 7; }},
      {"a status", [](const Moment& m) { return m.packet % 100 < 3 ? 1 : 0; }},
      {"anything", [](const Moment& m) { return int(m.random()); }},
      {"one of four", [](const Moment& m) { return int(m.random() % 4); }},
      {"a few steps by chance",
       [](const Moment& m) { return m.packet % 64 < 50 ? m.packet : int(m.random()); }},
      {"256 ms, with a packet each 250", [](const Moment& m) { return m.packet * 250 / 256; }},
      {"16 ms, with a packet each 20", [](const Moment& m) { return m.packet * 20 / 16; }},
      {"its value's low byte", [](const Moment& m) { return m.raw; }},
      {"its value's high byte", [](const Moment& m) { return m.raw >> 8; }},
  };
  const std::vector<int> sizesOf[] = {{1}, {3}, {2}, {3, 3, 1}, {1, 3}, {1, 1, 1, 2}};
  for (const auto& each : cases) {
    for (const std::vector<int>& sizes : sizesOf) {
      // One object lives through all 40 runs, so what it concluded in one is tested in the next.
      // No packet is lost, hence the right number is the sum of the sizes before it in the run.
      fenio_sdk::PacketOrder order;
      std::mt19937 random(5);
      int packet = 0, value = 0, wrong = 0;
      for (int run = 0; run < 40; ++run) {
        order.BeginRun();
        // Every fifth run is a slow one, which has a packet for each value.
        const bool isSlow = run % 5 == 0;
        // In 3000 packets a byte counter wraps 11 times; the other runs end after 1 to 20.
        const int length = run % 4 ? 1 + random() % 20 : 3000;
        for (int i = 0, number = 0; i < length; ++i, ++packet) {
          const int size = isSlow ? 1 : sizes[i % sizes.size()];
          const int raw = std::min(i, 1500);  // rises steadily, then stays
          const uint8_t byte = each.byte({packet, i, run, value, size, raw, random});
          const fenio_sdk::Packet bytes = {uint8_t(size), byte, uint8_t(raw), uint8_t(raw >> 8)};
          wrong += order.Place(bytes, size) != number;
          number += size;
          value += size;
        }
      }
      EXPECT_EQ(wrong, 0) << each.name << " " << ::testing::PrintToString(sizes);
    }
  }
}

// Periods go out in whole ticks, low byte first: 0.001 s for the interface and the motion
// detector, 0.000128 s for the probe. There 0.5 / 0.000128 = 3906.25 becomes 3906, or 42 0f, which
// is 0.499968 s. What lies outside a product's range goes to its nearer limit, infinity too.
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
  // The second answer holds the three low bytes of 180000 and is still too short to count.
  for (const char* tooShort : {"59 1c", "5c 1c 20 bf 02"}) {
    device->AnswerNext(0x1C, {tooShort});
    EXPECT_EQ(FenIO_Sensor_GetMeasurementPeriod(handle, kLimit), 1000000.0) << tooShort;
  }
  EXPECT_EQ(FenIO_Sensor_GetMeasurementPeriod(nullptr, kLimit), -1.0);

  const fenio_sdk::GUSBDirectTempDevice probe({});
  EXPECT_EQ(probe.CalculateNearestLegalMeasurementPeriod(0.0012), 0.499968);
  EXPECT_DOUBLE_EQ(probe.CalculateNearestLegalMeasurementPeriod(1), 7813 * 0.000128);
}

// Corrected is (raw + offset) * gain, with an offset and a gain for each of two ranges. Sensor 2
// takes the first of each: (8176 + 16) * 2 = 16384, half of 32768 and so 5 of 10 V. Sensor 1 takes
// the second: (32784 - 16) * 0.5 = 16384, which is 2.5 + 1.25 V.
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
    // Set before the opening, because that is when the record is read.
    device->SetOwnMemory(Hex(c.flash, 20));
    ASSERT_TRUE(Open());
    EXPECT_EQ(FenIO_Sensor_ConvertToVoltage(handle, c.raw), c.volts) << c.flash;
  }
}

// The 20 bytes go out six at a time, with their address behind the command: 0, 6, 0c and 12 hex.
// The last two take command 12 instead of 16. Zero bytes at a command's end are not listed.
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
  // Values have four bytes here: 40 42 0f 00 is 1000000, which makes 1 m.
  Arrive({"01 00 40 42 0f 00"});
  ASSERT_THAT(Read(), ElementsAre(1000000));
  EXPECT_DOUBLE_EQ(FenIO_Sensor_ConvertToVoltage(handle, 1000000), 1);
  FenIO_Sensor_DDSMem_SetActiveCalPage(handle, 1);
  EXPECT_NEAR(FenIO_Sensor_CalibrateData(handle, 1), 3.28084, 1e-5);
}

}  // namespace
