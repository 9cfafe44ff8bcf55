#include "src/FenIO_cpp/PacketOrder.h"

#include <algorithm>
#include <utility>

namespace fenio_sdk {

std::optional<int32_t> PacketOrder::Place(uint8_t counter, int values) {
  // A packet that comes late is behind, not 200 ahead.
  int steps = static_cast<int8_t>(counter - mCounter.value_or(0));
  if (std::exchange(mIsFirst, false)) {
    // As if packet -1 had come last.
    if (mCounter && steps != 1 && counter == 0) mBeginsRunsWithZero = true;
    steps = mBeginsRunsWithZero ? counter + 1 : 1;
    mNumber = mValues = 0;
  } else {
    mCounts |= steps == 1;
    if (!mCounts) steps = 1;
    if (steps == 0) return std::nullopt;
  }
  mCounter = counter;

  // Those that are missing are taken for as full as their neighbours.
  const int most = std::max(values, mValues);
  const int32_t number =
      steps > 0 ? mNumber + mValues + (steps - 1) * most : mNumber + steps * most;
  mNumber = std::max(number, 0);
  mValues = values;
  return mNumber;
}

}  // namespace fenio_sdk
