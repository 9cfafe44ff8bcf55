/*
 * Packs the state of a device into a byte record, reads records back and applies them to time
 * parameters and sensors. A fixed record without channels serves as the reference: the first test
 * must produce it exactly, and the second cuts and damages it byte by byte. The last test adds
 * channels and checks which sensors get their settings back.
 */
#include "src/devices/DeviceNVMStorage.h"
#include "tests/devices/DeviceTest.h"
#include "tests/support/ScriptedDevice.h"

namespace qor {
namespace {

using testing::Bytes;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using testing::Hex;
using ::testing::ThrowsMessage;

const Bytes kWithoutChannels =
    Hex("e1 f0  01 00  24 00 00 00  00 00 00 00  01 00 00 00"
        "  00 68 e5 cf 8b 01 00 00  00 00 34 43  01 00 00 00  b6 e4 8b 08");

struct NewerChannel : FakeChannel {
  using FakeChannel::FakeChannel;
  bool IsHXL() const override { return true; }
};

using LoggingRecord = DeviceTest;

TEST_F(LoggingRecord, IsPackedByteForByte) {
  Connect();
  CollectionParams params;
  params.duration = 180;
  ASSERT_TRUE(device->PrepareForCollection(params));
  world.SetSensorAutoConnectDisabled(true);
  ASSERT_TRUE(device->StartConfiguring());
  device->DetachAllSensors();
  // The held clock counts seconds while the record and the device count milliseconds, so
  // 1,700,000,000 becomes 1,700,000,000,000. Without the hold the bytes would differ on each run.
  Clock::Hold(1'700'000'000);
  EXPECT_EQ(DeviceNVMStorage(device, DeviceNVMStorage::kRemoteLogging).NvmData(), kWithoutChannels);
  EXPECT_EQ(device->GetOfflineStartTime(), 1'700'000'000'000u);
  device->StopConfiguring();

  Renew();
  Bytes padded = kWithoutChannels;
  // The record knows its own length: 28 bytes of padding follow the 36 that count, and reading
  // drops them.
  padded.resize(64, 0xFF);
  const DeviceNVMStorage read(device, padded);
  EXPECT_EQ(read.NvmData(), kWithoutChannels);
  EXPECT_EQ(device->GetOfflineStartTime(), 1'700'000'000'000u);
  TimeGraphParams times;
  // Starts from another unit, so that the seconds checked below can only come from applying the
  // record.
  times.units = kQorUdmTimeUnitHours;
  read.ApplyToTimeParams(times);
  EXPECT_TRUE(times.remoteLogging);
  EXPECT_EQ(times.duration, 180);
  EXPECT_EQ(times.units, kQorUdmTimeUnitSeconds);
}

TEST_F(LoggingRecord, RefusesWhatIsCutOrDamaged) {
  const auto isRefused = [&](const Bytes& bytes, const char* fault) {
    EXPECT_THAT([&] { DeviceNVMStorage(device, bytes); },
                ThrowsMessage<std::runtime_error>(HasSubstr(fault)));
  };
  for (size_t i = 0; i < kWithoutChannels.size(); ++i) {
    SCOPED_TRACE(i);
    const Bytes cut(kWithoutChannels.begin(), kWithoutChannels.begin() + i);
    isRefused(cut, "not enough data");
    // Two bytes are enough to recognise the start of a record, so from there on a short one is
    // worth waiting for. With fewer the answer is no, although the constructor reports missing
    // data either way.
    EXPECT_EQ(DeviceNVMStorage::NeedsMoreData(cut), i >= 2);
    Bytes changed = kWithoutChannels;
    changed[i] ^= 0x20;
    // The checks run in order: bytes 0 and 1 are the magic, bytes 4 to 7 the size, and damage
    // anywhere else shows up only in the checksum.
    isRefused(changed, i < 2 ? "invalid data magic" : i / 4 == 1 ? "size" : "crc mismatch");
  }
  Bytes endless = kWithoutChannels;
  std::fill_n(endless.begin() + 4, 4, 0xFF);
  isRefused(endless, "DeviceNVMStorage: ");
  // A sound checksum, but a channel in the mask that has no entry.
  isRefused(Hex("e1 f0  01 00  24 00 00 00  02 00 00 00  01 00 00 00"
                "  00 68 e5 cf 8b 01 00 00  00 00 34 43  01 00 00 00  b9 28 b0 d1"),
            "required size 52, only 36 given");
  EXPECT_FALSE(DeviceNVMStorage::NeedsMoreData(kWithoutChannels));
  // Longer than the magic but not starting with it, so more bytes could not complete it.
  EXPECT_FALSE(DeviceNVMStorage::NeedsMoreData({0xFF, 0xFF, 0xFF}));

  device->AddChild(std::make_unique<DeviceChild>(*device, "", 32, 0, 0, false, true));
  EXPECT_THROW(DeviceNVMStorageCache(device, 1), std::runtime_error);
  // None of the refused records has left a start time on the device.
  EXPECT_EQ(device->GetOfflineStartTime(), 0u);
}

TEST_F(LoggingRecord, GivesTheNewerSensorsOfTheMaskTheirSettingsBack) {
  for (const char* name : {"second", "third", "fourth"})
    device->AddChannel<NewerChannel>(MakeEntry("F", name, MakeUnits({{"N", 1}, {"kN", 0.001}})));
  Connect();
  const auto sensors = device->GetSensors();
  for (const auto& sensor : sensors) {
    sensor->GetCalibration()->SetCoeffs({0.5, 4});
    sensor->SetActiveConversion(size_t{1});
  }
  sensors[1]->SetReverse();
  const Bytes bytes = DeviceNVMStorage(device, 1).NvmData();
  ASSERT_EQ(bytes.size(), 36u + 4 * 16);
  // Entries of 16 bytes start at offset 32, so sensor 1 has bytes 48 to 63. Reversing it negated
  // both coefficients, 0.5 and 4, and set its flag.
  EXPECT_EQ(Bytes(&bytes[48], &bytes[64]),
            Hex("00 00 00 bf  00 00 80 c0  01 00 00 00  01 00 00 00"));

  for (const auto& sensor : sensors) {
    sensor->RestoreCalibration();
    sensor->SetActiveConversion(size_t{0});
  }
  // Sensor 2 was recorded as not reversed; applying the record has to undo this as well.
  sensors[2]->SetReverse();
  // The result fits bits 1 to 3 standing for sensors 0 to 2. Sensor 0 keeps its settings because
  // it is no NewerChannel, and sensor 3 because its bit is not set.
  EXPECT_TRUE(DeviceNVMStorage(nullptr, bytes).ApplyToSensors(device, 0b01110));
  const auto settings = [&](int i) {
    return std::tuple(sensors[i]->GetCalibration()->GetCoeffs(), sensors[i]->GetUnits(),
                      sensors[i]->GetReversed());
  };
  using ::testing::FieldsAre;
  EXPECT_THAT(settings(0), FieldsAre(ElementsAre(0, 2), "K", false));
  EXPECT_THAT(settings(1), FieldsAre(ElementsAre(-0.5, -4), "kN", true));
  EXPECT_THAT(settings(2), FieldsAre(ElementsAre(0.5, 4), "kN", false));
  EXPECT_THAT(settings(3), FieldsAre(ElementsAre(0, 1), "N", false));
  EXPECT_EQ(observer->Count("unit kN"), 2);
  EXPECT_EQ(observer->Count("changed second") + observer->Count("changed third"), 2);
}

}  // namespace
}  // namespace qor
