#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace sdk_shared::usb {

// Cuts messages out of the stream of a bulk pipe, wherever its packets begin and end. A message
// has a header of 8 bytes, of which the first four are its length.
class MessageCutter {
 public:
  static constexpr size_t kHeaderSize = 8;
  // A longer message is read to its end and dropped, with a line on the console.
  static constexpr uint32_t kLongestMessage = 30000;

  using Receiver = std::function<void(std::span<uint8_t> message)>;

  MessageCutter(bool bigEndianLength, Receiver receiver)
      : mBigEndianLength(bigEndianLength), mReceiver(std::move(receiver)) {}

  // Hands over each message that these bytes complete.
  void Feed(std::span<const uint8_t> bytes);

  // Forgets what has come of a header or a message: the next byte starts a header.
  void Reset();

  bool IsInHeader() const { return mMissing == 0; }
  size_t BytesGathered() const { return mGathered.size(); }

 private:
  void StartMessage();

  const bool mBigEndianLength;
  const Receiver mReceiver;
  std::vector<uint8_t> mGathered;
  uint32_t mMissing = 0;
  bool mDropping = false;
};

}  // namespace sdk_shared::usb
