#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "src/FenIO_cpp/GDeviceIO.h"

namespace fenio_sdk {

// Numbers the values of a run. Where their packets are counted, a lost packet leaves a gap; it
// would otherwise move all values after it.
//
// Nobody says that packets are counted: the byte in question may hold anything. So values are
// numbered as they come until it has gone round a whole time, one up with each packet. A count of
// something else, a clock or one that doesn't go to 255 never does. When it jumps later on, it has
// to prove itself anew.
class PacketOrder {
 public:
  // The next packet is the first of a run.
  void BeginRun() { mIsFirst = true; }

  // The number of the packet's first value, from 0 on. Empty for a packet that came twice.
  std::optional<int32_t> Place(const Packet& packet, int values);

 private:
  int CountMissingAtStart(uint8_t counter);
  void Watch(const Packet& packet, bool hasSeveral);

  bool mIsFirst = true;
  Packet mLast = {};
  bool mCameTwice = false;  // the last one
  int32_t mNumber = 0;      // of its first value
  int mValues = 0;          // in it

  // For how many packets each byte has risen by one.
  std::array<int, std::tuple_size_v<Packet>> mRises = {};
  // Whether packets are counted: those of one value, and those of several. It may be values that
  // are counted, so neither proves anything for the other.
  std::array<bool, 2> mIsCounted = {};
  bool mHadSeveral = false;

  // With what runs begin, and how many have done so since one didn't.
  uint8_t mBeginning = 0;
  int mEqualBeginnings = 0;
};

}  // namespace fenio_sdk
