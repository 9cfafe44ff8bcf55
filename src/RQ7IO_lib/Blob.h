#pragma once

// The packets, called blobs, in which the newer devices talk over any transport:
//
//   byte 0   type in bits 7 to 5; flags: last and first packet of a message, error response
//   byte 1   length of the whole packet
//   byte 2   the sender's rolling counter
//   byte 3   checksum: the sum of all other bytes
//   byte 4   command code, sub-type of a measurement packet, or first byte of a notification
//
// A response goes on with its signature, the counter of the command's first packet, in byte 5.

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace RQ7IO_sdk {

class MeasurementChannel;

// A whole packet that somebody else keeps.
class Blob {
 public:
  enum Type : uint8_t {
    kMeasurement = 0x20,
    kCommand = 0x40,
    kTunneled = 0x60,
    kResponse = 0x80,
    kInitResponse = 0xA0,  // otherwise a response like any other
    kNotification = 0xC0,
  };
  enum Flag : uint8_t { kError = 0x04, kFirst = 0x08, kLast = 0x10 };

  static constexpr size_t kHeaderSize = 4;
  static constexpr size_t kResponseHeaderSize = 6;
  static constexpr size_t kMaxSize = 253;  // of a sound packet; the length byte can say more
  static constexpr size_t kMaxCommandPiece = kMaxSize - kHeaderSize - 1;

  // At least kHeaderSize bytes.
  explicit Blob(std::span<const uint8_t> bytes) : mBytes(bytes) {}

  std::span<const uint8_t> Bytes() const { return mBytes; }
  uint8_t GetType() const { return mBytes[0] & 0xE0; }
  bool Has(Flag flag) const { return (mBytes[0] & flag) != 0; }
  uint8_t Counter() const { return mBytes[2]; }
  uint8_t Checksum() const;  // what byte 3 should be
  // Length and checksum are right.
  bool IsSound() const { return mBytes[1] == mBytes.size() && mBytes[3] == Checksum(); }
  std::span<const uint8_t> Body() const { return mBytes.subspan(kHeaderSize); }

  // Of a response, which has at least kResponseHeaderSize bytes.
  uint8_t Command() const { return mBytes[4]; }
  uint8_t Signature() const { return mBytes[5]; }
  std::span<const uint8_t> ResponsePayload() const { return mBytes.subspan(kResponseHeaderSize); }

 private:
  std::span<const uint8_t> mBytes;
};

// One packet of a command, with at most kMaxCommandPiece bytes of its payload.
std::vector<uint8_t> MakeCommandBlob(uint8_t command, std::span<const uint8_t> piece,
                                     uint8_t counter, bool first, bool last);

// Finds the packets in a stream of bytes, in which some may be wrong or missing. For one thread.
class BlobAssembler {
 public:
  BlobAssembler();

  // Takes bytes off the front of `input` until there is a packet to return, valid until the next
  // call; nothing when the input is used up first. Where a packet should begin and there is no
  // sound one, it returns what is there, once, and then looks for the next sound one byte by byte.
  std::optional<Blob> Next(std::span<const uint8_t>& input);

  // Throws all bytes away until the answer to the init command with this signature has come. That
  // is how the two sides find each other in a stream that began before they did.
  void SearchForInitResponse(uint8_t signature);

  // Forgets a packet that has begun. A search goes on.
  void Clear() {
    Drop(mSize);
    mReturned = 0;
  }

 private:
  std::optional<Blob> Search(std::span<const uint8_t>& input);
  size_t LengthOfFirst() const;
  bool FillFirst(std::span<const uint8_t>& input);
  bool HoldsOthers();
  size_t EndOfPacketAt(size_t at) const;
  void Drop(size_t count);

  std::array<uint8_t, 255> mBytes;
  size_t mSize = 0;
  size_t mReturned = 0;          // of them, to be dropped by the next call
  size_t mSeen = 0;              // of them, those of which mStarts tells
  std::vector<uint8_t> mStarts;  // where another packet may begin behind the first
  bool mIsLost = false;          // since the last sound packet
  // How packets begin, so that hardly any is found in the values of a damaged one.
  std::array<bool, 256> mFirstBytes{};
  std::optional<uint8_t> mSoughtSignature;
};

// Tells by the numbers in a device's packets whether some are missing or came twice. A device may
// count all that it sends, its measurements, or those of each channel; it may repeat the number of
// the command that it answers, or put anything there. So only a count that has proved itself tells
// of losses, and the first packet that doesn't fit ends its credit.
class BlobCounting {
 public:
  enum class Verdict { kFits, kRepeated, kGap };

  // `beginsRun`: the first measurement since a start or a stop, where a count may begin anew.
  Verdict Check(const Blob& blob, bool beginsRun);

 private:
  // The numbers of packets that may share a count. Where packets of two sorts meet, it isn't proven
  // by what either does alone, nor by sorts that differ in something else.
  struct Count {
    enum class Step { kNext, kTooFar, kUnclear };

    bool IsNext(uint8_t number) const;
    bool IsProven(uint32_t newSort) const;
    Step Take(uint8_t number, uint32_t newSort, bool isProven, bool beginsRun);

    uint8_t last = 0;
    uint32_t sort = 0;
    int step = 0;                                // 1 or -1, once two packets have shown it
    int fitting = 0;                             // packets in a row that had the next number
    uint32_t changedOnce = 0, changedTwice = 0;  // bits of the sort, from one of them to the next
    bool wraps = false;  // the next number after the last of a byte has been the first
    int between = 0;     // notifications since the last, each of which may have been counted too
  };

  Count mAll, mMeasurements;
  std::vector<uint8_t> mLastPacket;
  bool mCameTwice = false;  // the last one
};

// What a measurement packet has to tell beyond its channels.
struct MeasurementNews {
  std::optional<int64_t> errorTime;
  const char* unsupportedSubType = nullptr;  // its name
};

// Puts the values or the times of a measurement packet, which has a body, into the channels. A
// packet that names a channel which isn't there, or is shorter than its counts say, is dropped
// whole; values of a kind that their channel doesn't hold are dropped too. Of a packet that isn't
// sound only the number of values counts: the clocks go on, so that those to come keep their times.
MeasurementNews DecodeMeasurementBlob(const Blob& blob, std::span<MeasurementChannel> channels);

}  // namespace RQ7IO_sdk
