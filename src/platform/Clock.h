#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

namespace qor {

// The time that everything uses which waits, times out or samples. Tests set it.
class Clock {
 public:
  // Seconds of a steady clock with an arbitrary start.
  static double Seconds();

  // Seconds since 1970-01-01 00:00 UTC.
  static double SecondsSinceEpoch();

  // The same in whole seconds, many times quicker: for marks that are set with every value.
  static int64_t WholeSecondsSinceEpoch();

  // Both clocks stand still at `seconds` until Release(). For tests.
  static void Hold(double seconds);
  static void Release();

 private:
  static std::atomic<double> sHeld;  // NaN while the clock runs
};

}  // namespace qor
