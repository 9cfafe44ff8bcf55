#include "src/FenIO_cpp/PacketOrder.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace fenio_sdk {
namespace {

constexpr size_t kCounter = 1;  // where it would be
constexpr int kWholeTurn = 256;

// A larger step isn't taken for packets that are missing or late.
constexpr int kLargestStep = 8;

// Behind so many runs that began alike, one that begins a little later has lost its first packets.
constexpr int kEnoughBeginnings = 2;
constexpr uint8_t kHighestBeginning = 1;

}  // namespace

std::optional<int32_t> PacketOrder::Place(const Packet& packet, int values) {
  const bool isFirst = std::exchange(mIsFirst, false);
  if (isFirst) mNumber = mValues = 0;
  // Those that are missing are taken for as full as their neighbours.
  const int most = std::max(values, mValues);

  // The first one comes as if packet -1 had come last.
  const uint8_t counter = packet[kCounter];
  int steps =
      isFirst ? 1 + CountMissingAtStart(counter) : static_cast<int8_t>(counter - mLast[kCounter]);
  if (mIsCounted[most > 1]) {
    if (steps == 0 && packet == mLast && !std::exchange(mCameTwice, true)) return std::nullopt;
    if (steps == 0 || std::abs(steps) > kLargestStep) mIsCounted = {};
  }
  if (!mIsCounted[most > 1]) steps = 1;
  mCameTwice = false;
  Watch(packet, most > 1);
  mLast = packet;

  const int32_t number =
      steps > 0 ? mNumber + mValues + (steps - 1) * most : mNumber + steps * most;
  mNumber = std::max(number, 0);
  mValues = values;
  return mNumber;
}

int PacketOrder::CountMissingAtStart(uint8_t counter) {
  const uint8_t next = mLast[kCounter] + 1;
  if (mEqualBeginnings > 0 && counter == next) return 0;  // it runs on
  const int missing = counter - mBeginning;
  if (mEqualBeginnings >= kEnoughBeginnings && mBeginning <= kHighestBeginning && missing > 0 &&
      missing < kLargestStep) {
    return missing;
  }
  mEqualBeginnings = missing == 0 ? mEqualBeginnings + 1 : 1;
  mBeginning = counter;
  return 0;
}

void PacketOrder::Watch(const Packet& packet, bool hasSeveral) {
  if (hasSeveral != std::exchange(mHadSeveral, hasSeveral)) mRises = {};
  for (size_t i = kCounter; i < packet.size(); ++i) {
    const uint8_t next = mLast[i] + 1;
    mRises[i] = packet[i] == next ? mRises[i] + 1 : 0;
  }
  // A value may rise as steadily, and the byte be a part of it.
  const auto isWholeTurn = [](int rises) { return rises >= kWholeTurn; };
  if (isWholeTurn(mRises[kCounter]) &&
      std::none_of(&mRises[kCounter + 1], mRises.data() + mRises.size(), isWholeTurn)) {
    mIsCounted[hasSeveral] = true;
  }
}

}  // namespace fenio_sdk
