#pragma once

#include <cstdint>
#include <optional>

#include "src/FenIO_cpp/GDeviceIO.h"

namespace fenio_sdk {

// Numbers the values of a run by the counters of their packets. So a lost packet leaves a gap,
// where it would otherwise move all values after it. A device whose packets prove to have no
// counter gets its values numbered as they come.
class PacketOrder {
 public:
  // The next packet is the first of a run.
  void BeginRun() {
    mIsFirst = true;
    mCameTwice = false;
  }

  // The number of the packet's first value, from 0 on. Empty for a packet that came twice.
  std::optional<int32_t> Place(const Packet& packet, int values);

 private:
  bool mIsFirst = true;
  std::optional<Packet> mLast;
  bool mCameTwice = false;  // the last one
  int32_t mNumber = 0;      // of its first value
  int mValues = 0;          // in it

  // What this device has been seen to do with its counter.
  bool mCounts = false;
  bool mHasNoCounter = false;
  bool mBeginsRunsWithZero = false;
};

}  // namespace fenio_sdk
