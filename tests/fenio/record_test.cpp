/*
 * Checks reading, changing and writing a sensor's 128-byte record. The library keeps a copy with
 * the handle: the setters change that copy, WriteRecord sends it with a new checksum, and
 * ReadRecord replaces it when what arrives is accepted. The tests compare the simulated device's
 * memory and commands with what the copy should lead to, and harm bytes on their way to see what
 * is tried again. The last test feeds random records.
 */
#include <cmath>
#include <cstring>
#include <random>

#include "src/FenIO_cpp/GMBLSensor.h"
#include "tests/fenio/Bench.h"
#include "tests/support/Repetitions.h"

namespace {

using Records = Bench;

TEST_F(Records, EachProductWritesToItsOwnPlaceWithANewChecksum) {
  // This is 3.0 as a little-endian float. At byte 74 it is coefficient B of page 0; the other
  // numbers set below equal what the record has, so nothing but this and the checksum changes.
  const Bytes slope = Hex("00 00 40 40");
  PlugAndOpen(OlderDevice::Interface(40));
  FenIO_Sensor_DDSMem_SetCalPage(handle, 0, 1, 3, 0, "(N)");
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), 0);
  EXPECT_EQ(device->SensorMemory(), OlderDevice::Patched(OlderDevice::Record(40), 74, slope));

  PlugAndOpen(OlderDevice::Probe());
  FenIO_Sensor_DDSMem_SetCalPage(handle, 0, 1, 3, 0, "(N)");
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), 0);
  EXPECT_EQ(device->OwnMemory(), OlderDevice::Patched(OlderDevice::Record(60), 74, slope));

  // What is stored must pass when it is read again, though its page index was lowered on the way.
  FenIO_Sensor_DDSMem_SetHighestValidCalPageIndex(handle, 7);
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), 0);
  EXPECT_EQ(FenIO_Sensor_DDSMem_ReadRecord(handle, 1, kLimit), 0);
  EXPECT_EQ(Record().HighestValidCalPageIndex, 2);

  // A refused write is neither repeated nor continued with the next piece.
  device->AnswerNext(0x16, {"7a 16 31"});
  device->TakeCommands();
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), -1);
  EXPECT_EQ(device->TakeCommands().size(), 1u);
}

// Sensor 5 has no memory, so both calls stop after asking for its number with 28. Reading the
// motion detector's record succeeds without a command to the device.
TEST_F(Records, SensorsWithoutAMemoryAreNotWritten) {
  PlugAndOpen(OlderDevice::Interface(5));
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), -1);
  EXPECT_EQ(FenIO_Sensor_DDSMem_ReadRecord(handle, 0, kLimit), -1);
  EXPECT_THAT(device->TakeCommands(), ElementsAre("28", "28"));

  PlugAndOpen(OlderDevice::MotionDetector());
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), -1);
  EXPECT_EQ(FenIO_Sensor_DDSMem_ReadRecord(handle, 1, kLimit), 0);
  EXPECT_EQ(FenIO_Sensor_DDSMem_SetSensorNumber(handle, 2), -1);
  EXPECT_THAT(device->TakeCommands(), IsEmpty());
}

TEST_F(Records, OneThatIsRejectedOrShortLeavesTheCopyAlone) {
  PlugAndOpen(OlderDevice::Interface(40));
  device->SetSensorMemory(Bytes(128, 0xFF));
  EXPECT_EQ(FenIO_Sensor_DDSMem_ReadRecord(handle, 0, kLimit), -2);
  // Three cut answers use up the attempts. That gives -1, whereas a complete record that is
  // rejected gives -2.
  for (int i = 0; i < 3; ++i) device->AnswerNext(0x27, {"5b 27 01 29"});
  EXPECT_EQ(FenIO_Sensor_DDSMem_ReadRecord(handle, 0, kLimit), -1);
  EXPECT_EQ(Record().SensorNumber, 40);
}

TEST_F(Records, OneThatIsHarmedOnItsWayIsReadAgain) {
  PlugAndOpen(OlderDevice::Interface(40));
  const Bytes sound = device->SensorMemory();
  Bytes damaged = sound;
  damaged[74] ^= 0x10;  // the slope, which a lenient check would let pass
  device->SetSensorMemory(damaged);
  device->Observe([&](const Bytes& command, bool) {
    // A read command puts the sound record back, so that reading again finds it.
    if (command[0] == 0x27) device->SetSensorMemory(sound);
  });
  EXPECT_EQ(FenIO_Sensor_DDSMem_ReadRecord(handle, 0, kLimit), 0);
  EXPECT_EQ(float{Record().CalPage[0].CalibrationCoefficientB}, 2);  // a copy: it is packed

  for (const char* harmed : {"5b 27 01 29", "7a 27 31"}) {
    device->AnswerNext(0x27, {harmed});
    EXPECT_EQ(FenIO_Sensor_DDSMem_ReadRecord(handle, 0, kLimit), 0);
  }
}

// A stray answer costs one more attempt. What the device stored is then compared with the copy, so
// a write that leaves no trace ends in -1: at the end the copy has slope 3 while the memory keeps
// 2.
TEST_F(Records, OneThatIsHarmedWhileItIsWrittenIsWrittenAgain) {
  PlugAndOpen(OlderDevice::Interface(40));
  const Bytes before = device->SensorMemory();
  FenIO_Sensor_DDSMem_SetCalPage(handle, 0, 1, 3, 0, "(N)");
  device->AnswerNext(0x26, {"59 26"});  // to another command than the one that was sent
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), 0);
  EXPECT_EQ(device->SensorMemory(), OlderDevice::Patched(before, 74, Hex("00 00 40 40")));

  // A device may keep the complement for a checksum, which the reader accepts.
  device->Observe([this](const Bytes& command, bool) {
    Bytes own = device->SensorMemory();
    if (command[0] == 0x22) own[127] ^= 0xFF;  // the end of the record
    device->SetSensorMemory(own);
  });
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), 0);

  // What can't be written is no success.
  device->SetSensorMemory(before);
  device->Observe([this, before](const Bytes&, bool) { device->SetSensorMemory(before); });
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), -1);
}

TEST_F(Records, AChromatographsIsNotComparedWithWhatTheDeviceMakesOfIt) {
  PlugAndOpen(OlderDevice::Chromatograph(1));
  device->TakeCommands();
  EXPECT_EQ(FenIO_Sensor_DDSMem_WriteRecord(handle, kLimit), 0);
  // Six bytes a command make 21 for 126 bytes and one more for the last two; a read to compare
  // would add to the 22.
  EXPECT_EQ(device->TakeCommands().size(), 22u);
}

// With query 0 the number comes from the copy, with 1 from the device. A different number replaces
// the copy by the new sensor's record; the same number leaves it alone, so the changed name
// survives.
TEST_F(Records, TheCopyFollowsTheSensorThatIsPluggedIn) {
  PlugAndOpen(OlderDevice::Interface(40));
  const auto number = [&](int query) {
    uint8_t found = 0;
    return FenIO_Sensor_DDSMem_GetSensorNumber(handle, &found, query, kLimit) == 0 ? found : -1;
  };
  device->PlugSensor(10);
  EXPECT_EQ(number(0), 40);
  EXPECT_EQ(number(1), 10);
  EXPECT_NEAR(FenIO_Sensor_CalibrateData(handle, 2.5), 31.825, 0.001);

  FenIO_Sensor_DDSMem_SetLongName(handle, "Mine");
  EXPECT_EQ(number(1), 10);
  EXPECT_STREQ(Record().LongName, "Mine");

  device->Ignore(0x28);
  EXPECT_EQ(number(1), -1);
  device->AnswerNext(0x28, {"59 28"});  // an answer without a number
  EXPECT_EQ(number(1), -1);
  EXPECT_EQ(number(0), 10);
}

// Texts are cut to the record's field or to the caller's buffer, with room for the end: 25 letters
// become 20, and "(furlong)" keeps 7 characters. Pages go from 0 to 2. Setting fields leaves the
// checksum alone.
TEST_F(Records, FieldsAreSetAndReadWithinTheirBounds) {
  PlugAndOpen(OlderDevice::Probe());
  const uint8_t checksum = Record().Checksum;
  char text[32];
  FenIO_Sensor_DDSMem_SetShortName(handle, "short");
  FenIO_Sensor_DDSMem_SetLongName(handle, "abcdefghijklmnopqrstuvwxy");
  FenIO_Sensor_DDSMem_GetLongName(handle, text, sizeof text);
  EXPECT_STREQ(text, "abcdefghijklmnopqrst");
  FenIO_Sensor_DDSMem_GetShortName(handle, text, 4);
  EXPECT_STREQ(text, "sho");

  float a = 0, b = 0, c = 0;
  EXPECT_EQ(FenIO_Sensor_DDSMem_SetCalPage(handle, 2, 4, 5, 6, "(furlong)"), 0);
  EXPECT_EQ(FenIO_Sensor_DDSMem_SetCalPage(handle, 3, 7, 8, 9, "(x)"), -1);
  EXPECT_EQ(FenIO_Sensor_DDSMem_GetCalPage(handle, 3, &a, &b, &c, text, sizeof text), -1);
  EXPECT_EQ(FenIO_Sensor_DDSMem_GetCalPage(handle, 2, &a, &b, &c, text, sizeof text), 0);
  EXPECT_EQ(std::tuple(a, b, c, std::string(text)), std::tuple(4, 5, 6, "(furlon"));

  FenIO_Sensor_DDSMem_SetYmaxValue(handle, 7.5);
  EXPECT_EQ(FenIO_Sensor_DDSMem_GetYmaxValue(handle, &a), 0);
  EXPECT_EQ(a, 7.5);
  EXPECT_EQ(FenIO_Sensor_DDSMem_GetYmaxValue(handle, nullptr), -1);
  EXPECT_EQ(Record().Checksum, checksum);

  FenIO_Sensor_DDSMem_SetHighestValidCalPageIndex(handle, 200);
  FenIO_Sensor_DDSMem_SetActiveCalPage(handle, 100);
  // Index 100 names no page, so page 0 is used: 1 + 2 * 1 = 3.
  EXPECT_EQ(FenIO_Sensor_CalibrateData(handle, 1), 3);

  FenIO_Sensor_DDSMem_ClearRecord(handle);
  EXPECT_EQ(Record().Checksum, 0xDC);
}

TEST_F(Records, TheOlderLibraryKeepsChecksumsPaddingAndItsOwnNames) {
  fenio_sdk::GMBLSensor sensor;
  // The length is given because a string made from the text alone would end at its first zero.
  EXPECT_EQ(sensor.GetUnits(), std::string("Volts\0\0", 7));
  sensor.Record().Checksum = 1;
  tagGSensorDDSRec stored;
  fenio_sdk::GMBLSensor::MarshallDDSRec(&stored, sensor.Record());
  EXPECT_EQ(stored.Checksum, 1);
  EXPECT_STREQ(fenio_sdk::g_digitalSensorDefaultDDSRecs[3].LongName, "RLX");
}

TEST_F(Records, RandomOnesAreTakenOrRejectedAndDoNoHarm) {
  std::mt19937 random(7);
  int opened = 0;
  const int rounds = Repetitions(200, 10000);
  for (int round = 0; round < rounds; ++round) {
    Bytes record(128);
    for (uint8_t& byte : record) byte = random();
    Plug(OlderDevice::Interface(20 + random() % 236));
    device->SetOwnMemory(OlderDevice::Patched(record, 1, {0x9C}));
    record[58] %= 16;
    device->SetSensorMemory(
        OlderDevice::Patched(record, 68, {uint8_t(round % 4), uint8_t(round % 3)}));
    if (!Open(round % 2)) continue;
    ++opened;
    // Random flash bytes may hold a gain that is not finite; it must not reach the voltage.
    const double volts = FenIO_Sensor_ConvertToVoltage(handle, static_cast<int32_t>(random()));
    ASSERT_TRUE(std::isfinite(volts));
    FenIO_Sensor_CalibrateData(handle, volts);
    char name[64];
    FenIO_Sensor_DDSMem_GetLongName(handle, name, sizeof name);
    // Random bytes may lack a closing zero, so the name has to be bounded by its field.
    ASSERT_LE(std::strlen(name), 20u);
  }
  // The margin stays 6 however many rounds there are: 94 to 106 of 200, but 4994 to 5006 of 10000.
  EXPECT_NEAR(opened, rounds / 2, 6);
}

}  // namespace
