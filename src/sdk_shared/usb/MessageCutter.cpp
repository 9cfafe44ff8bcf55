#include "src/sdk_shared/usb/MessageCutter.h"

#include <algorithm>

#include "src/sdk_shared/ByteOrder.h"
#include "src/sdk_shared/Trace.h"

namespace sdk_shared::usb {

void MessageCutter::Feed(std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const size_t wanted = IsInHeader() ? kHeaderSize - mGathered.size() : mMissing;
    const auto taken = bytes.first(std::min(wanted, bytes.size()));
    bytes = bytes.subspan(taken.size());
    if (!mDropping) mGathered.insert(mGathered.end(), taken.begin(), taken.end());

    if (IsInHeader()) {
      if (mGathered.size() == kHeaderSize) StartMessage();
    } else if (mMissing -= taken.size(); mMissing == 0) {
      if (!mDropping) mReceiver(mGathered);
      Reset();
    }
  }
}

void MessageCutter::Reset() {
  mGathered.clear();
  mMissing = 0;
  mDropping = false;
}

void MessageCutter::StartMessage() {
  mMissing = mBigEndianLength ? LoadBigEndian<uint32_t>(mGathered.data())
                              : LoadLittleEndian<uint32_t>(mGathered.data());
  mGathered.clear();
  mDropping = mMissing > kLongestMessage;
  if (mDropping) {
    ConsoleLine("*** ===LISTEN=== a message of %u bytes is too long. Dropping it.", mMissing);
  }
}

}  // namespace sdk_shared::usb
