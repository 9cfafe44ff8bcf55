#include "src/sdk_shared/usb/MessageCutter.h"

#include <algorithm>

#include "src/sdk_shared/ByteOrder.h"
#include "src/sdk_shared/Trace.h"

namespace sdk_shared::usb {

void MessageCutter::Feed(std::span<const uint8_t> packet) {
  const bool isFull = packet.size() >= mFullPacket;
  // A device may send nothing but messages that fill their packets.
  if (mIsLost && isFull && packet.size() >= kHeaderSize) {
    const uint32_t length = LengthIn(packet.data());
    const bool fillsPackets = (kHeaderSize + length) % packet.size() == 0;
    mIsLost = length == 0 || length > kLongestMessage || !fillsPackets;
  }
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

uint32_t MessageCutter::LengthIn(const uint8_t* header) const {
  return mBigEndianLength ? LoadBigEndian<uint32_t>(header) : LoadLittleEndian<uint32_t>(header);
}

void MessageCutter::StartMessage() {
  mMissing = LengthIn(mGathered.data());
  if (mMissing > kLongestMessage) {
    ConsoleLine("*** ===LISTEN=== a message of %u bytes is too long. Dropping it.", mMissing);
    return NoteLoss();
  }
  mGathered.clear();
}

}  // namespace sdk_shared::usb
