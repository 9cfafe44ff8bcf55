#include <algorithm>
#include <bit>
#include <cmath>
#include <type_traits>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/MeasurementChannel.h"
#include "src/RQ7IO_lib/Blob.h"
#include "src/sdk_shared/ByteOrder.h"

namespace RQ7IO_sdk {
namespace {

using sdk_shared::LoadLittleEndian;

// One channel's share of a packet: a value in each of `count` records.
struct Series {
  const uint8_t* records;
  size_t recordSize;
  size_t count;
  size_t offset;  // of the value in its record
  int channel;

  template <class T>
  T At(size_t record, size_t position) const {
    return LoadLittleEndian<T>(records + record * recordSize + position);
  }
};

enum Form {
  kPlain,   // every record has a value, and the clock gives its time
  kGapped,  // the same, but NaN stands for a moment without a value
  kSparse,  // a record begins with the mask of the channels that count in it
  kTimed,   // the value is followed by its time
};

template <class Wire, Form kForm>
void Store(const Series& series, MeasurementChannel& channel) {
  using Value = std::conditional_t<std::is_floating_point_v<Wire>, double, int32_t>;
  if (!channel.Holds<Value>()) return;
  Value values[Blob::kMaxSize / sizeof(Wire)];
  int64_t times[Blob::kMaxSize / sizeof(Wire)];
  if (kForm == kPlain || kForm == kGapped) channel.Stamp({times, series.count});
  size_t count = 0;
  for (size_t i = 0; i < series.count; ++i) {
    const Wire value = series.At<Wire>(i, series.offset);
    if (kForm == kGapped && std::isnan(value)) continue;
    if (kForm == kSparse && !(series.At<uint16_t>(i, 0) >> series.channel & 1)) continue;
    if (kForm == kGapped) times[count] = times[i];
    if (kForm == kTimed) times[count] = series.At<int64_t>(i, sizeof(Wire));
    values[count++] = value;
  }
  if (kForm == kSparse) channel.Stamp({times, count});
  if (kForm == kTimed) channel.SetLastTime(times[count - 1]);
  channel.Append<Value>({values, count}, times);
}

void PassOver(const Series& series, MeasurementChannel& channel) {
  int64_t times[Blob::kMaxSize];
  channel.Stamp({times, series.count});
}

// Where a sub-type with values has what. Positions count from the start of the packet.
struct Layout {
  uint8_t subType;
  uint8_t channelsAt;
  uint8_t maskSize;  // 0: the byte there is one channel's number
  uint8_t countAt;
  uint8_t recordsAt;
  uint8_t recordHeaderSize;
  uint8_t sampleSize;
  void (*store)(const Series&, MeasurementChannel&);
};

constexpr Layout kLayouts[] = {
    {0, 6, 1, 7, 8, 0, 2, Store<uint16_t, kPlain>},
    {3, 5, 2, 7, 9, 2, 2, Store<uint16_t, kSparse>},
    {5, 6, 1, 7, 8, 0, 2, Store<int16_t, kPlain>},
    {6, 5, 2, 7, 9, 0, 4, Store<float, kGapped>},
    {7, 5, 4, 9, 11, 0, 4, Store<float, kGapped>},
    {8, 6, 0, 7, 8, 0, 4, Store<float, kPlain>},
    {9, 6, 0, 7, 8, 0, 4, Store<int32_t, kPlain>},
    {10, 6, 0, 7, 8, 0, 12, Store<float, kTimed>},
    {11, 6, 0, 7, 8, 0, 12, Store<int32_t, kTimed>},
};

enum OtherSubType : uint8_t {
  kAperiodicDigital = 1,
  kPeriodicDigitalCounts = 4,
  kStartTime = 12,
  kDropped = 13,
  kNewPeriod = 14,
};

// 0 for a channel's number that no mask can hold.
uint32_t ChannelMask(const Layout& layout, const uint8_t* packet) {
  const uint8_t* bytes = packet + layout.channelsAt;
  if (layout.maskSize == 0) return *bytes < 32 ? 1u << *bytes : 0;
  uint32_t mask = 0;
  for (int i = 0; i < layout.maskSize; ++i) mask |= uint32_t{bytes[i]} << 8 * i;
  return mask;
}

void StoreValues(const Layout& layout, const Blob& blob, std::span<MeasurementChannel> channels) {
  const std::span<const uint8_t> packet = blob.Bytes();
  if (packet.size() < layout.recordsAt) return;
  uint32_t mask = ChannelMask(layout, packet.data());
  const size_t count = packet[layout.countAt];
  const size_t recordSize = layout.recordHeaderSize + std::popcount(mask) * layout.sampleSize;
  if (count == 0 || std::bit_width(mask) > channels.size()) return;
  const size_t size = layout.recordsAt + count * recordSize;
  if (size > std::min(packet.size(), Blob::kMaxSize)) return;
  // Which channels have a value in a sparse record is lost with it.
  const bool isSound = blob.IsSound();
  if (!isSound && (size != packet.size() || layout.recordHeaderSize != 0)) return;

  size_t offset = layout.recordHeaderSize;
  for (; mask != 0; mask &= mask - 1, offset += layout.sampleSize) {
    const int channel = std::countr_zero(mask);
    (isSound ? layout.store : PassOver)(
        {packet.data() + layout.recordsAt, recordSize, count, offset, channel}, channels[channel]);
  }
}

// For the sub-types that are a mask and a time. Channels that aren't there are passed over.
void SetClocks(std::span<const uint8_t> packet, size_t maskAt,
               void (MeasurementChannel::*set)(int64_t), std::span<MeasurementChannel> channels) {
  if (packet.size() < maskAt + 12) return;
  const auto mask = LoadLittleEndian<uint32_t>(&packet[maskAt]);
  const auto ticks = LoadLittleEndian<int64_t>(&packet[maskAt + 4]);
  for (size_t i = 0; i < channels.size(); ++i) {
    if (mask >> i & 1) (channels[i].*set)(ticks);
  }
}

}  // namespace

MeasurementNews DecodeMeasurementBlob(const Blob& blob, std::span<MeasurementChannel> channels) {
  const std::span<const uint8_t> packet = blob.Bytes();
  const uint8_t subType = blob.Body().front();
  for (const Layout& layout : kLayouts) {
    if (layout.subType == subType) StoreValues(layout, blob, channels);
  }
  MeasurementNews news;
  if (!blob.IsSound()) return news;
  switch (subType) {
    case kAperiodicDigital:
      news.unsupportedSubType = "TRB_BLOB_MEAS_BLOB_SUB_TYPE_APERIODIC_DIGITAL";
      break;
    case kPeriodicDigitalCounts:
      news.unsupportedSubType = "TRB_BLOB_MEAS_BLOB_SUB_TYPE_PERIODIC_DIGITAL_COUNTS";
      break;
    case kStartTime:
      SetClocks(packet, 5, &MeasurementChannel::SetNextTime, channels);
      break;
    case kNewPeriod:
      SetClocks(packet, 6, &MeasurementChannel::ChangePeriod, channels);
      break;
    case kDropped:
      if (packet.size() < 17) break;
      news.errorTime = std::max<int64_t>(LoadLittleEndian<int64_t>(&packet[9]), 0);
      break;
  }
  return news;
}

}  // namespace RQ7IO_sdk
