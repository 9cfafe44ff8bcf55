/*
 * Checks how SensorRecord judges and applies a sensor's record of 128 bytes. FindFault looks at
 * the checksum and the page indices, strictly or leniently, and gives an empty text if all is
 * well. CalibrateData and UncalibrateData use the equation and the active page. The tests change
 * the record through the reference from Record() and expect the next call to follow. The tables of
 * default records are put through the same check.
 */
#include <gmock/gmock.h>

#include <bit>
#include <cstring>

#include "src/sdk_shared/DefaultRecords.h"

namespace sdk_shared {
namespace {

using RecordBytes = std::array<uint8_t, 128>;

TEST(SensorRecord, TheDefaultOneIsTheIdentityInVolts) {
  const SensorRecord sensor;
  EXPECT_EQ(sensor.Record().Checksum, 0xDC);
  EXPECT_EQ(SensorRecord::FindFault(sensor.Record(), true), "");
  EXPECT_EQ(sensor.CalibrateData(1.234), 1.234);
  EXPECT_STREQ(sensor.ActivePage().Units, "Volts");
}

TEST(SensorRecord, ChecksumsPassStrictlyOrLeniently) {
  const struct {
    uint8_t lot0, lot1, stored;
    bool strictly, leniently;
  } cases[] = {
      // With byte 0 as below, the true checksum of these is 0x01.
      {0xFF, 0xFF, 0x01, true, true},   {0xFF, 0xFF, 0xFE, false, true},
      {0xFF, 0xFF, 0x80, false, true},  {0xFF, 0xFF, 0x02, false, false},
      {0x99, 0x59, 0x02, false, true},  {0x2A, 0x45, 0x02, false, false},
      {0x23, 0x60, 0x02, false, false}, {0xA0, 0x01, 0x02, false, false},
  };
  for (const auto& c : cases) {
    // The checksum is the XOR of the first 127 bytes, and byte 0 cancels the lot bytes so that 1
    // remains: for 0x99 and 0x59 it is 0xC1, and 0xC1 ^ 0x99 ^ 0x59 = 1.
    RecordBytes bytes = {uint8_t(1 ^ c.lot0 ^ c.lot1), 0, 0, 0, 0, c.lot0, c.lot1};
    bytes[127] = c.stored;
    const auto record = std::bit_cast<tagGSensorDDSRec>(bytes);
    EXPECT_EQ(SensorRecord::FindFault(record, true).empty(), c.strictly) << &c - cases;
    EXPECT_EQ(SensorRecord::FindFault(record, false).empty(), c.leniently) << &c - cases;
  }

  tagGSensorDDSRec blank{};
  // Both checksums are 0 and agree, yet a strict check refuses a blank record.
  EXPECT_EQ(SensorRecord::FindFault(blank, true),
            "DDS CHECKSUM FAILED\nmy checksum value : 0x0\nSensors's checksum value : 0x0");
  EXPECT_EQ(SensorRecord::FindFault(blank, false), "");
  // Here too the sum agrees, as 127 bytes of 0xFF give 0xFF, but even the lenient check refuses
  // it.
  std::memset(&blank, 0xFF, sizeof blank);
  EXPECT_THAT(SensorRecord::FindFault(blank, false), testing::StartsWith("DDS CHECKSUM FAILED"));
}

TEST(SensorRecord, PagesThatThereAreNotAreRefusedAndNeverUsed) {
  SensorRecord sensor(AnalogDefaultRecords()[17]);
  tagGSensorDDSRec& record = sensor.Record();
  record.ActiveCalPage = 2;
  EXPECT_FLOAT_EQ(sensor.CalibrateData(1), 0.2);
  record.HighestValidCalPageIndex = 1;
  // Page 2 is still in the record but lies beyond the highest valid index, so another page is
  // used, which gives 2000 instead of 0.2.
  EXPECT_EQ(sensor.CalibrateData(1), 2000);
  EXPECT_EQ(SensorRecord::FindFault(record, false),
            "DDS ERROR: HighestValidCalPageIndex = 1 ; ActiveCalPage = 2");
  record.ActiveCalPage = record.HighestValidCalPageIndex = 3;
  EXPECT_EQ(sensor.CalibrateData(1), 2000);
  EXPECT_EQ(SensorRecord::FindFault(record, false), "DDS ERROR: HighestValidCalPageIndex = 3");
}

TEST(SensorRecord, CalibratesByItsEquation) {
  SensorRecord sensor;
  sensor.Record().CalPage[0] = {3, 10, 5, ""};
  // With A = 3, B = 10, C = 5 and a reading of 2: equation 1 gives 3 + 10 * 2 = 23, 2 adds 5 * 4
  // for 43, and 4 gives 3 * 10^2 = 300. The others leave the reading as it is, and only equation 1
  // is undone.
  for (const auto& [equation, value] : {std::pair{1, 23}, {2, 43}, {4, 300}, {3, 2}, {-1, 2}}) {
    sensor.Record().CalibrationEquation = equation;
    EXPECT_EQ(sensor.CalibrateData(2), value);
    EXPECT_EQ(sensor.UncalibrateData(23), equation == 1 ? 2 : 23);
  }
  sensor.Record().CalibrationEquation = 1;
  sensor.Record().CalPage[0].CalibrationCoefficientB = 0;
  // A slope of 0 can't be divided by, so the result is 0.
  EXPECT_EQ(sensor.UncalibrateData(23), 0);
}

TEST(SensorRecord, TheThermistorsRowGivesTemperaturesInItsUnit) {
  SensorRecord sensor(AnalogDefaultRecords()[10]);
  EXPECT_NEAR(sensor.CalibrateData(2.5), 31.825, 0.0005);
  // Readings are held between 0.005 and 4.995 before they are converted.
  EXPECT_DOUBLE_EQ(sensor.CalibrateData(5), sensor.CalibrateData(4.995));
  EXPECT_DOUBLE_EQ(sensor.CalibrateData(-1), sensor.CalibrateData(0.005));
  // All three are one temperature: 31.8252 * 1.8 + 32 = 89.2854, and 31.8252 + 273.15 = 304.9752.
  for (const auto& [units, value] : {std::pair{"(F)", 89.2854}, {"c", 31.8252}, {"", 304.9752}}) {
    std::strcpy(sensor.Record().CalPage[0].Units, units);
    EXPECT_NEAR(sensor.CalibrateData(2.5), value, 0.0005) << units;
  }
}

TEST(SensorRecord, DefaultRowsAreSoundOrBlank) {
  const auto describe = [](const DefaultRecords& records) {
    std::string pages;
    for (const tagGSensorDDSRec& record : records) {
      if (std::bit_cast<RecordBytes>(record) == RecordBytes{}) {
        pages += '-';
        continue;
      }
      EXPECT_EQ(SensorRecord::FindFault(record, true), "");
      // Each row adds one character, blank ones too, so the length so far is the index of this
      // row, which its sensor number has to match.
      EXPECT_EQ(record.SensorNumber, pages.size());
      pages += '1' + record.HighestValidCalPageIndex;
    }
    return pages;
  };
  EXPECT_EQ(describe(AnalogDefaultRecords()), "-311----11111111333-");
  EXPECT_EQ(describe(DigitalDefaultRecords("DCU")), "--11112121----------");
}

}  // namespace
}  // namespace sdk_shared
