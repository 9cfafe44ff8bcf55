#pragma once

#include <concepts>
#include <cstdint>
#include <span>

#include "src/sdk_shared/GCircularBuffer.h"

namespace RQ7IO_sdk {

// A raw integer or a calibrated value.
template <class T>
concept MeasurementValue = std::same_as<T, int32_t> || std::same_as<T, double>;

// The newest measurements of one channel with their times, and the clock that stamps those which
// come without a time. A channel holds one kind of value. Its source guards it.
class MeasurementChannel {
 public:
  static constexpr int kDepth = 40000;

  explicit MeasurementChannel(bool raw);

  template <MeasurementValue T>
  bool Holds() const {
    return mRaw == std::same_as<T, int32_t>;
  }

  // The operations with a T need Holds<T>().

  // As many times as values. When the channel is full, its oldest measurements go.
  template <MeasurementValue T>
  void Append(std::span<const T> values, const int64_t* times);

  // Moves the oldest measurements out and returns how many. `times` may be null.
  template <MeasurementValue T>
  int Take(T* values, int64_t* times, int maxCount);

  // Copies the measurements with start < time <= end, oldest first, and returns how many.
  template <MeasurementValue T>
  int Copy(int64_t start, int64_t end, T* values, int64_t* times, int maxCount) const;

  // 0 before the first measurement.
  template <MeasurementValue T>
  T Latest() const {
    return static_cast<T>(mLatest);
  }

  int Count() const;
  int Count(int64_t start, int64_t end) const;

  // Also sets the clock back; the period stays.
  void Clear();

  // ---- The clock, in ticks. It stops at the ends of its range, whatever a device says.

  // Negative while there is none.
  int64_t LastTime() const { return mLastTime; }
  void SetLastTime(int64_t time) { mLastTime = time; }

  // 0 until somebody sets it.
  int64_t Period() const { return mPeriod; }
  void SetPeriod(int64_t period) { mPeriod = period < 0 ? 0 : period; }

  // Advances the clock by one period, at least one tick, for each of `times`. The first is 0.
  void Stamp(std::span<int64_t> times);

  // The next stamp will be `time`.
  void SetNextTime(int64_t time);

  // The next stamp still follows by the old period, those after it by the new one.
  void ChangePeriod(int64_t period);

 private:
  static constexpr int64_t kNoTime = -9'000'000'000;

  bool mRaw;
  sdk_shared::GCircularBuffer mValues;
  sdk_shared::GCircularBuffer mTimes;
  double mLatest = 0;  // holds every 32-bit integer exactly
  int64_t mLastTime = kNoTime;
  int64_t mPeriod = 0;
};

}  // namespace RQ7IO_sdk
