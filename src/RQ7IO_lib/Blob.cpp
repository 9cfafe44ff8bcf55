#include "src/RQ7IO_lib/Blob.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "src/RQ7IO_lib/RQ7IO_records.h"
#include "src/sdk_shared/Identifiers.h"

namespace RQ7IO_sdk {
namespace {

constexpr size_t kInitResponseSize =
    Blob::kResponseHeaderSize + sdk_shared::kInitResponsePayload.size();

bool IsInitResponse(const Blob& blob, uint8_t signature) {
  return blob.GetType() == Blob::kInitResponse && blob.Bytes()[1] == kInitResponseSize &&
         blob.Command() == RQ7IO_CMD_ID_INIT && blob.Signature() == signature &&
         blob.HasGoodChecksum() &&
         std::ranges::equal(blob.ResponsePayload(), sdk_shared::kInitResponsePayload);
}

}  // namespace

uint8_t Blob::Checksum() const {
  uint8_t sum = 0;
  for (const uint8_t byte : mBytes) sum += byte;
  return sum - mBytes[3];
}

std::vector<uint8_t> MakeCommandBlob(uint8_t command, std::span<const uint8_t> piece,
                                     uint8_t counter, bool first, bool last) {
  std::vector<uint8_t> bytes(Blob::kHeaderSize + 1 + piece.size());
  bytes[0] = uint8_t{Blob::kCommand} | (first ? Blob::kFirst : 0) | (last ? Blob::kLast : 0);
  bytes[1] = static_cast<uint8_t>(bytes.size());
  bytes[2] = counter;
  bytes[4] = command;
  std::copy(piece.begin(), piece.end(), bytes.begin() + 5);
  bytes[3] = Blob(bytes).Checksum();
  return bytes;
}

std::optional<Blob> BlobAssembler::Next(std::span<const uint8_t>& input) {
  if (mSoughtSignature) return Search(input);
  while (!input.empty()) {
    const bool knowsLength = mSize >= 2;
    const size_t goal = knowsLength ? std::max<size_t>(mBytes[1], Blob::kHeaderSize) : 2;
    const size_t count = std::min(goal - mSize, input.size());
    std::memcpy(&mBytes[mSize], input.data(), count);
    input = input.subspan(count);
    mSize += count;
    if (knowsLength && mSize == goal) return Blob({mBytes.data(), std::exchange(mSize, 0)});
  }
  return std::nullopt;
}

void BlobAssembler::SearchForInitResponse(uint8_t signature) {
  mSoughtSignature = signature;
  mSize = 0;
}

std::optional<Blob> BlobAssembler::Search(std::span<const uint8_t>& input) {
  const Blob window({mBytes.data(), kInitResponseSize});
  while (!input.empty()) {
    if (mSize == kInitResponseSize) std::memmove(&mBytes[0], &mBytes[1], --mSize);
    mBytes[mSize++] = input.front();
    input = input.subspan(1);
    if (mSize == kInitResponseSize && IsInitResponse(window, *mSoughtSignature)) {
      mSoughtSignature.reset();
      mSize = 0;
      return window;
    }
  }
  return std::nullopt;
}

}  // namespace RQ7IO_sdk
