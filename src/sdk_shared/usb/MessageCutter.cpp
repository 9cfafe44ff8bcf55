#include "src/sdk_shared/usb/MessageCutter.h"

#include <algorithm>

#include "src/sdk_shared/ByteOrder.h"
#include "src/sdk_shared/Trace.h"

namespace sdk_shared::usb {

void MessageCutter::Feed(std::span<const uint8_t> packet) {
  const bool isFull = packet.size() >= mFullPacket;
  while (!packet.empty() && !mIsLost) {
    const size_t wanted = IsInHeader() ? kHeaderSize - mGathered.size() : mMissing;
    const auto taken = packet.first(std::min(wanted, packet.size()));
    packet = packet.subspan(taken.size());
    mGathered.insert(mGathered.end(), taken.begin(), taken.end());

    if (IsInHeader()) {
      if (mGathered.size() == kHeaderSize) StartMessage();
    } else if (mMissing -= taken.size(); mMissing == 0) {
      mReceiver(mGathered);
      mGathered.clear();
    }
  }
  if (!isFull) mIsLost = false;
}

void MessageCutter::NoteLoss() {
  if (IsInHeader() && mGathered.empty()) return;
  mGathered.clear();
  mMissing = 0;
  mIsLost = true;
}

void MessageCutter::StartMessage() {
  mMissing = mBigEndianLength ? LoadBigEndian<uint32_t>(mGathered.data())
                              : LoadLittleEndian<uint32_t>(mGathered.data());
  if (mMissing > kLongestMessage) {
    ConsoleLine("*** ===LISTEN=== a message of %u bytes is too long. Dropping it.", mMissing);
    return NoteLoss();
  }
  mGathered.clear();
}

}  // namespace sdk_shared::usb
