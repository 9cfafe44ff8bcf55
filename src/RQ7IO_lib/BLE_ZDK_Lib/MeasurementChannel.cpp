/*
 * Keeps values and times in two ring buffers that are filled and drained in step, so that one
 * index means the same measurement in both. Take removes from the old end, while Copy and the
 * ranged Count look up a time range and remove nothing. Stamp only writes times into the caller's
 * array; Append is what stores them.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/MeasurementChannel.h"

#include <algorithm>
#include <limits>

namespace RQ7IO_sdk {
namespace {

constexpr int kTimeSize = sizeof(int64_t);

int64_t SaturatedSum(int64_t a, int64_t b) {
  int64_t sum;
  if (!__builtin_add_overflow(a, b, &sum)) return sum;
  // A sum overflows only when both numbers have the same sign, so the sign of b tells which end
  // was passed.
  return b > 0 ? std::numeric_limits<int64_t>::max() : std::numeric_limits<int64_t>::min();
}

}  // namespace

MeasurementChannel::MeasurementChannel(bool raw)
    : mRaw(raw),
      mValues(kDepth * static_cast<int>(raw ? sizeof(int32_t) : sizeof(double))),
      mTimes(kDepth * kTimeSize) {}

template <MeasurementValue T>
void MeasurementChannel::Append(std::span<const T> values, const int64_t* times) {
  if (values.empty()) return;
  mValues.AddBytes(values.data(), static_cast<int>(values.size_bytes()));
  mTimes.AddBytes(times, static_cast<int>(values.size()) * kTimeSize);
  mLatest = values.back();
}

template <MeasurementValue T>
int MeasurementChannel::Take(T* values, int64_t* times, int maxCount) {
  const int count = std::min(maxCount, Count());
  if (count <= 0) return 0;
  mValues.RetrieveBytes(values, count * static_cast<int>(sizeof(T)));
  if (times) return mTimes.RetrieveBytes(times, count * kTimeSize) / kTimeSize;
  int64_t unwanted[1000];
  // The times must leave with their values even if nobody wants them, or the indexes would drift
  // apart. For 2500 measurements, 20000 bytes go in pieces of 8000, 8000 and 4000.
  for (int left = count * kTimeSize; left > 0;) {
    left -= mTimes.RetrieveBytes(unwanted, std::min<int>(left, sizeof unwanted));
  }
  return count;
}

template <MeasurementValue T>
int MeasurementChannel::Copy(int64_t start, int64_t end, T* values, int64_t* times,
                             int maxCount) const {
  int first, last;
  // The search relies on times that were appended in ascending order. Both ends are inclusive
  // indexes, hence the + 1 in the count.
  BinarySearchTimestampCirbuf(&mTimes, start, end, &first, &last);
  const int count = std::min(maxCount, last - first + 1);
  if (first < 0 || count <= 0) return 0;
  constexpr int kValueSize = sizeof(T);
  mValues.CopyBytes(values, first * kValueSize, count * kValueSize);
  mTimes.CopyBytes(times, first * kTimeSize, count * kTimeSize);
  return count;
}

// The templates are defined in this file, so other files can link only against the types
// instantiated here.
template void MeasurementChannel::Append(std::span<const int32_t>, const int64_t*);
template void MeasurementChannel::Append(std::span<const double>, const int64_t*);
template int MeasurementChannel::Take(int32_t*, int64_t*, int);
template int MeasurementChannel::Take(double*, int64_t*, int);
template int MeasurementChannel::Copy(int64_t, int64_t, int32_t*, int64_t*, int) const;
template int MeasurementChannel::Copy(int64_t, int64_t, double*, int64_t*, int) const;

int MeasurementChannel::Count() const {
  return mTimes.NumBytesAvailable() / kTimeSize;
}

int MeasurementChannel::Count(int64_t start, int64_t end) const {
  int first, last;
  BinarySearchTimestampCirbuf(&mTimes, start, end, &first, &last);
  return first < 0 ? 0 : std::max(0, last - first + 1);
}

void MeasurementChannel::Clear() {
  mValues.Clear();
  mTimes.Clear();
  mLastTime = kNoTime;
}

void MeasurementChannel::Stamp(std::span<int64_t> times) {
  if (times.empty()) return;
  const int64_t step = std::max<int64_t>(mPeriod, 1);
  // Without a clock it starts one step before zero, so that the first stamp is 0. With a period of
  // 10, three stamps are 0, 10 and 20.
  int64_t clock = mLastTime < 0 ? -step : mLastTime;
  for (int64_t& time : times) time = clock = SaturatedSum(clock, step);
  mLastTime = clock;
}

void MeasurementChannel::SetNextTime(int64_t time) {
  mLastTime = SaturatedSum(time, -mPeriod);
}

void MeasurementChannel::ChangePeriod(int64_t period) {
  period = std::max<int64_t>(period, 1);
  const int64_t next = mLastTime < 0 ? 0 : SaturatedSum(mLastTime, mPeriod);
  mPeriod = period;
  SetNextTime(next);
}

}  // namespace RQ7IO_sdk
