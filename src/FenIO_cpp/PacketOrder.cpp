#include "src/FenIO_cpp/PacketOrder.h"

#include <algorithm>
#include <utility>

namespace fenio_sdk {

// So many packets may be missing, or late, before the counter says nothing any more.
constexpr int kFewPackets = 8;

std::optional<int32_t> PacketOrder::Place(const Packet& packet, int values) {
  const uint8_t counter = packet[1];
  // A packet that comes late is a little behind, not 250 ahead.
  int steps = static_cast<uint8_t>(counter - (mLast ? (*mLast)[1] : 0));
  if (steps >= 256 - kFewPackets) steps -= 256;
  if (std::exchange(mIsFirst, false)) {
    // As if packet -1 had come last.
    const bool goesOn = steps > 0 && steps <= kFewPackets;
    if (mLast && steps != 1 && counter == 0) mBeginsRunsWithZero = true;
    const bool beganWithZero =
        counter <= kFewPackets && (mBeginsRunsWithZero || (mCounts && !goesOn));
    steps = beganWithZero ? counter + 1 : 1;
    mNumber = mValues = 0;
  } else {
    mCounts |= steps == 1;
    if (mCounts && !mHasNoCounter && steps == 0) {
      if (packet == mLast && !std::exchange(mCameTwice, true)) return std::nullopt;
      // It comes with other values, or too often. Then the one that was passed over counts, too.
      mHasNoCounter = true;
    }
    if (!mCounts) steps = 1;
  }
  if (mHasNoCounter) steps = mCameTwice ? 2 : 1;
  mCameTwice = false;
  mLast = packet;

  // Those that are missing are taken for as full as their neighbours.
  const int most = std::max(values, mValues);
  const int32_t number =
      steps > 0 ? mNumber + mValues + (steps - 1) * most : mNumber + steps * most;
  mNumber = std::max(number, 0);
  mValues = values;
  return mNumber;
}

}  // namespace fenio_sdk
