/*
 * Packs the set-up of a logging run into a checksummed little-endian record and restores it later.
 * One constructor gathers calibration, conversion and reversal from the attached sensors and the
 * duration from the collection parameters, and NvmData turns them into bytes. The other
 * constructor verifies such bytes and fills the same fields, from which ApplyToSensors and
 * ApplyToTimeParams put the settings back. A record is a header, one entry for each channel in the
 * mask, and a checksum, so its length depends on the mask.
 */
#include "src/devices/DeviceNVMStorage.h"

#include <bit>
#include <cstdarg>
#include <span>
#include <stdexcept>

#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceHost.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/platform/Numbers.h"
#include "src/sdk_shared/ByteOrder.h"
#include "src/sdk_shared/GTextUtils.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

using sdk_shared::LoadLittleEndian;
using sdk_shared::StoreLittleEndian;

constexpr uint16_t kMagic = 0xF0E1;
// A bit in an entry's flags, not in the header's.
constexpr uint32_t kReversed = 1;

// Where the fields lie in the header and in an entry.
enum HeaderField {
  kMagicAt = 0,
  kVersionAt = 2,
  kSizeAt = 4,
  // Bit n stands for channel number n. It alone tells which channels the entries belong to, as an
  // entry doesn't name its own.
  kMaskAt = 8,
  kFlagsAt = 12,
  kStartAt = 16,
  kDurationAt = 24,
  // A single byte; the three after it, up to the header's 32, stay zero.
  kUnitAt = 28
};
enum EntryField { kOffsetAt = 0, kSlopeAt = 4, kEntryFlagsAt = 8, kConversionAt = 12 };
constexpr size_t kHeaderSize = 32;
constexpr size_t kEntrySize = 16;
constexpr size_t kChecksumSize = 4;

// Channels 1 and 2 give mask 0x6, two bits, and so 32 + 2 * 16 + 4 = 68 bytes. An empty mask gives
// the least size, 36.
size_t PackedSize(uint32_t channelMask) {
  return kHeaderSize + kEntrySize * std::popcount(channelMask) + kChecksumSize;
}

// The common reflected CRC-32, as zlib computes it, worked out bit by bit without a table.
uint32_t Crc32(std::span<const uint8_t> bytes) {
  uint32_t crc = 0xFFFFFFFF;
  for (const uint8_t byte : bytes) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? 0xEDB88320 : 0);
  }
  return ~crc;
}

[[noreturn]] __attribute__((format(printf, 2, 3))) void Throw(int line, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string fault = sdk_shared::GTextUtils::StringFromArgs(format, arguments);
  va_end(arguments);
  throw std::runtime_error("DeviceNVMStorage: DeviceNVMStorage, " + std::to_string(line) + ": " +
                           fault);
}

// Throws unless the bytes begin with a whole, undamaged record.
void Verify(std::span<const uint8_t> bytes) {
  // From here on every header field can be read without a further length check.
  if (bytes.size() < PackedSize(0)) Throw(__LINE__, "not enough data for DeviceData structure");
  if (LoadLittleEndian<uint16_t>(&bytes[kMagicAt]) != kMagic) Throw(__LINE__, "invalid data magic");

  const size_t size = LoadLittleEndian<uint32_t>(&bytes[kSizeAt]);
  // The lower bound keeps `size - kChecksumSize` from wrapping below zero, the upper one keeps the
  // checksum inside the buffer. Bytes beyond the stated size are allowed and ignored.
  if (size < PackedSize(0) || size > bytes.size())
    Throw(__LINE__, "invalid data size %zu, %zu given", size, bytes.size());
  const uint32_t stored = LoadLittleEndian<uint32_t>(&bytes[size - kChecksumSize]);
  const uint32_t computed = Crc32(bytes.first(size - kChecksumSize));
  if (stored != computed)
    Throw(__LINE__, "crc mismatch expected 0x%x, got 0x%x (data size %zu)", stored, computed, size);

  // A matching checksum doesn't prove that size and mask agree. With three bits in the mask 84
  // bytes are required, so a record of 68 throws here instead of letting the constructor read
  // entries past its end.
  const size_t required = PackedSize(LoadLittleEndian<uint32_t>(&bytes[kMaskAt]));
  Log("DeviceNVMStorage, %d: required size %zu, got %zu", __LINE__, required, size);
  if (required > size) Throw(__LINE__, "required size %zu, only %zu given", required, size);
}

}  // namespace

DeviceNVMStorage::DeviceNVMStorage(const std::shared_ptr<Device>& device, Flags flags)
    : mFlags(flags), mStartTime(SaturateCast<uint64_t>(Clock::SecondsSinceEpoch() * 1000)) {
  for (const DeviceChild* channel : device->GetChildren()) {
    const int number = channel->GetChannel();
    // The number serves as shift count and array index below, so it must be in range even for a
    // channel without a sensor.
    if (number < 0 || number >= kChannels) Throw(__LINE__, "excessive channel number");
    const auto sensor = channel->GetSensor();
    if (!sensor) continue;

    mChannelMask |= 1u << number;
    Entry& entry = mEntries[number];
    entry.conversion = static_cast<uint8_t>(sensor->GetActiveConversionIndex());
    // With fewer than two coefficients the entry keeps its default offset and slope. Coefficients
    // after the second aren't recorded.
    if (const auto coeffs = sensor->GetCalibration()->GetCoeffs(); coeffs.size() >= 2) {
      entry.offset = static_cast<float>(coeffs[0]);
      entry.slope = static_cast<float>(coeffs[1]);
    }
    if (sensor->GetReversed()) entry.flags |= kReversed;
  }
  const CollectionParams params = device->GetCollectionParams();
  mDuration = static_cast<float>(params.duration);
  mTimeUnit = static_cast<uint8_t>(params.units);
  // The device gets the very time that the record holds, in milliseconds since the epoch.
  device->SetOfflineStartTime(mStartTime);
}

DeviceNVMStorage::DeviceNVMStorage(const std::shared_ptr<Device>& device,
                                   const std::vector<unsigned char>& bytes) {
  // Must come first: the reads below check no lengths, and a bad record throws before the device
  // is touched.
  Verify(bytes);
  mVersion = LoadLittleEndian<uint16_t>(&bytes[kVersionAt]);
  mChannelMask = LoadLittleEndian<uint32_t>(&bytes[kMaskAt]);
  mFlags = LoadLittleEndian<uint32_t>(&bytes[kFlagsAt]);
  mStartTime = LoadLittleEndian<uint64_t>(&bytes[kStartAt]);
  mDuration = LoadLittleEndian<float>(&bytes[kDurationAt]);
  mTimeUnit = bytes[kUnitAt];

  // Entries lie without gaps in ascending channel order. With mask 0xA, channel 1 is read at byte
  // 32 and channel 3 at byte 48.
  const uint8_t* packed = &bytes[kHeaderSize];
  for (int channel = 0; channel < kChannels; ++channel) {
    if (!HasEntry(channel)) continue;
    mEntries[channel] = {.offset = LoadLittleEndian<float>(packed + kOffsetAt),
                         .slope = LoadLittleEndian<float>(packed + kSlopeAt),
                         .flags = LoadLittleEndian<uint32_t>(packed + kEntryFlagsAt),
                         .conversion = packed[kConversionAt]};
    packed += kEntrySize;
  }
  // Without a device the record is merely decoded.
  if (device) device->SetOfflineStartTime(mStartTime);
}

bool DeviceNVMStorage::NeedsMoreData(const std::vector<unsigned char>& bytes) {
  // Fewer than two bytes, or a wrong magic, answer false, so false doesn't mean that the record is
  // whole or valid; the constructor decides that.
  if (bytes.size() < sizeof kMagic || LoadLittleEndian<uint16_t>(&bytes[kMagicAt]) != kMagic)
    return false;
  // The size field ends at byte 8. Six bytes with the right magic therefore need more, and so do
  // 40 bytes of a record that states 68.
  return bytes.size() < kSizeAt + sizeof(uint32_t) ||
         bytes.size() < LoadLittleEndian<uint32_t>(&bytes[kSizeAt]);
}

std::vector<unsigned char> DeviceNVMStorage::NvmData() const {
  // The vector starts zeroed, so the unused bytes of header and entries are the same each time and
  // the checksum is reproducible.
  std::vector<unsigned char> bytes(PackedSize(mChannelMask));
  StoreLittleEndian(&bytes[kMagicAt], kMagic);
  StoreLittleEndian(&bytes[kVersionAt], mVersion);
  StoreLittleEndian(&bytes[kSizeAt], static_cast<uint32_t>(bytes.size()));
  StoreLittleEndian(&bytes[kMaskAt], mChannelMask);
  StoreLittleEndian(&bytes[kFlagsAt], mFlags);
  StoreLittleEndian(&bytes[kStartAt], mStartTime);
  StoreLittleEndian(&bytes[kDurationAt], mDuration);
  bytes[kUnitAt] = mTimeUnit;

  uint8_t* packed = &bytes[kHeaderSize];
  for (int channel = 0; channel < kChannels; ++channel) {
    if (!HasEntry(channel)) continue;
    const Entry& entry = mEntries[channel];
    StoreLittleEndian(packed + kOffsetAt, entry.offset);
    StoreLittleEndian(packed + kSlopeAt, entry.slope);
    StoreLittleEndian(packed + kEntryFlagsAt, entry.flags);
    packed[kConversionAt] = entry.conversion;
    packed += kEntrySize;
  }
  // `packed` now points just behind the last entry, where the checksum belongs. In a record of 68
  // bytes it covers the first 64.
  const uint32_t checksum = Crc32({bytes.data(), packed});
  StoreLittleEndian(packed, checksum);
  Log("%s: %d: NVM data size %zu (unpacked %zu; checksum 0x%x)", __func__, __LINE__, bytes.size(),
      kHeaderSize + kEntrySize * kChannels, checksum);
  return bytes;
}

void DeviceNVMStorage::DebugInfo() const {
  Log("DeviceNVMStorage: magic 0x%x; version %d; time units %d", kMagic, mVersion, mTimeUnit);
  for (int channel = 1; channel < kChannels; ++channel) {
    if (!HasEntry(channel)) continue;
    const Entry& entry = mEntries[channel];
    Log("DeviceNVMStorage: ch %d: offset %f, slope %f, conversion %d, flags 0x%x", channel,
        entry.offset, entry.slope, entry.conversion, entry.flags);
  }
}

bool DeviceNVMStorage::ApplyToSensors(const std::shared_ptr<Device>& device,
                                      uint32_t channelMask) const {
  const auto host = DeviceHost::Get();
  const uint32_t experimentId = device->GetExperimentId();
  // ApplyCalibration needs the experiment to change units, so nothing is applied without one.
  if (!host->HasController()) {
    Log(LogLevel::kError, "%s, %d: could not resolve experiment id %u", __func__, __LINE__,
        experimentId);
    return false;
  }
  bool ok = true;
  for (const DeviceChild* channel : device->GetChildren()) {
    const int number = channel->GetChannel();
    const auto sensor = channel->GetSensor();
    // HasEntry comes first, as it also makes the number fit for the shift. Channels left out here
    // don't count as failures.
    if (!HasEntry(number) || !(channelMask >> number & 1) || !sensor || !sensor->IsHXL()) continue;

    const Entry& entry = mEntries[number];
    // A failure is remembered, but the remaining sensors still get their settings.
    ok &= ApplyCalibration(entry, *sensor);
    // The coefficients carry the reversal of that time, so the flag follows in both directions.
    const bool reversed = entry.flags & kReversed;
    if (!reversed && !sensor->GetReversed()) continue;
    ok &= sensor->SetReversed(reversed);
    host->SensorPropertiesChanged(sensor);
  }
  return ok;
}

bool DeviceNVMStorage::ApplyCalibration(const Entry& entry, Sensor& sensor) {
  const auto& calibration = sensor.GetCalibration();
  // A coefficient that is still what was stored keeps the digits that the record has no room for.
  const auto restored = [&](int n, float stored) {
    const double present = calibration->GetNthCoeff(n);
    // A present 0.1 was stored as the float 0.100000001. Cast to float it equals the stored value,
    // so 0.1 is kept; a present 0.2 differs and gives way to the stored value.
    return static_cast<float>(present) == stored ? present : stored;
  };
  bool ok = calibration->SetCoeffs({restored(0, entry.offset), restored(1, entry.slope)});
  // An index without a conversion leaves the sensor's unit alone and isn't a failure.
  if (const auto conversion = calibration->GetConversionByIndex(entry.conversion)) {
    ok &= DeviceHost::Get()->ChangeSensorUnit(sensor.GetId(), conversion->GetUnits());
    ok &= sensor.SetActiveConversion(size_t{entry.conversion}) != nullptr;
  }
  return ok;
}

bool DeviceNVMStorage::ApplyToTimeParams(TimeGraphParams& params) const {
  params.remoteLogging = true;
  params.duration = mDuration;
  // A byte above the last known unit leaves the caller's units as they were; the duration is taken
  // all the same.
  if (mTimeUnit <= kQorUdmTimeUnitHours) params.units = static_cast<QorUdmTimeUnit>(mTimeUnit);
  return true;
}

bool DeviceNVMStorage::HasEntry(int channel) const {
  // The range is tested before the shift, so any channel number may be asked for, even a negative
  // one.
  return channel >= 0 && channel < kChannels && (mChannelMask >> channel & 1);
}

DeviceNVMStorageCache::DeviceNVMStorageCache(const std::shared_ptr<Device>& device,
                                             DeviceNVMStorage::Flags flags)
    : mStorage(device, flags), mId(MakeId(device)) {}

std::string DeviceNVMStorageCache::MakeId(const std::shared_ptr<Device>& device) {
  // Made from the serial number, so another object for the same hardware leads to the same cache
  // entry.
  return "DeviceNVMStorageCache:" + device->GetSerialNumber();
}

}  // namespace qor
