#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace sdk_shared::usb {

// Cuts messages out of what a bulk pipe delivers, wherever its packets begin and end. A message has
// a header of 8 bytes, of which the first four are its length. Where that is impossible, or
// something is missing, a message is taken to begin behind the next packet that isn't full, since
// such a one ends a transfer, or with a header whose message fills its packets.
class MessageCutter {
 public:
  static constexpr size_t kHeaderSize = 8;
  // No message is longer.
  static constexpr uint32_t kLongestMessage = 30000;

  using Receiver = std::function<void(std::span<uint8_t> message)>;

  MessageCutter(bool bigEndianLength, size_t fullPacket, Receiver receiver)
      : mBigEndianLength(bigEndianLength),
        mFullPacket(fullPacket),
        mReceiver(std::move(receiver)) {}

  // Hands over each message that this packet completes.
  void Feed(std::span<const uint8_t> packet);

  // A transfer has failed. That costs the message that has begun, if there is one.
  void NoteLoss();

  bool IsInHeader() const { return mMissing == 0; }
  size_t BytesGathered() const { return mGathered.size(); }

 private:
  void StartMessage();
  uint32_t LengthIn(const uint8_t* header) const;

  const bool mBigEndianLength;
  const size_t mFullPacket;
  const Receiver mReceiver;
  std::vector<uint8_t> mGathered;
  uint32_t mMissing = 0;
  bool mIsLost = false;  // where a message begins isn't known
};

}  // namespace sdk_shared::usb
