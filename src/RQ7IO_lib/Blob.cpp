#include "src/RQ7IO_lib/Blob.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "src/RQ7IO_lib/RQ7IO_records.h"
#include "src/sdk_shared/ByteOrder.h"
#include "src/sdk_shared/Identifiers.h"

namespace RQ7IO_sdk {
namespace {

constexpr size_t kInitResponseSize =
    Blob::kResponseHeaderSize + sdk_shared::kInitResponsePayload.size();

bool IsInitResponse(const Blob& blob, uint8_t signature) {
  return blob.GetType() == Blob::kInitResponse && blob.Command() == RQ7IO_CMD_ID_INIT &&
         blob.Signature() == signature && blob.IsSound() &&
         std::ranges::equal(blob.ResponsePayload(), sdk_shared::kInitResponsePayload);
}

// Whether a device may begin a packet so: with a type that it sends, and any of the flags.
bool MayBeginPacket(uint8_t byte) {
  const int type = byte & ~(Blob::kFirst | Blob::kLast | Blob::kError);
  return type == Blob::kMeasurement || type == Blob::kTunneled || type == Blob::kResponse ||
         type == Blob::kInitResponse || type == Blob::kNotification;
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

BlobAssembler::BlobAssembler() {
  constexpr int kWhole = Blob::kFirst | Blob::kLast;
  constexpr int kRefusal = kWhole | Blob::kError;
  for (const int first : {Blob::kMeasurement | kWhole, Blob::kResponse | kWhole,
                          Blob::kResponse | kRefusal, Blob::kNotification | kWhole}) {
    mFirstBytes[first] = true;
  }
}

std::optional<Blob> BlobAssembler::Next(std::span<const uint8_t>& input) {
  if (mSoughtSignature) return Search(input);
  for (Drop(std::exchange(mReturned, 0));; Drop(1)) {
    const bool isWhole = FillFirst(input);
    if (mSize == 0) return std::nullopt;
    if (mIsLost && !mFirstBytes[mBytes[0]]) continue;
    if (!isWhole && !HoldsOthers()) return std::nullopt;
    const Blob first({mBytes.data(), std::min(LengthOfFirst(), mSize)});
    const bool isSound = first.IsSound();
    if (mIsLost && !isSound) continue;
    mIsLost = !isSound;
    mReturned = isSound ? first.Bytes().size() : 1;
    if (isSound) mFirstBytes[mBytes[0]] = true;
    return first;
  }
}

size_t BlobAssembler::LengthOfFirst() const {
  return mSize < 2 ? Blob::kHeaderSize : std::max<size_t>(mBytes[1], Blob::kHeaderSize);
}

// Takes no byte that may belong to the next packet.
bool BlobAssembler::FillFirst(std::span<const uint8_t>& input) {
  while (mSize < LengthOfFirst() && !input.empty()) {
    const size_t count = std::min(LengthOfFirst() - mSize, input.size());
    std::memcpy(&mBytes[mSize], input.data(), count);
    input = input.subspan(count);
    mSize += count;
  }
  return mSize >= LengthOfFirst();
}

void BlobAssembler::Drop(size_t count) {
  if (count == 0) return;
  mSeen = 0;
  mStarts.clear();
  mSize -= count;
  std::memmove(&mBytes[0], &mBytes[count], mSize);
}

void BlobAssembler::SearchForInitResponse(uint8_t signature) {
  Clear();
  mIsLost = false;
  mSoughtSignature = signature;
}

// Whether the first packet, which is incomplete, can't be one, since there are others behind it. A
// packet that begins as one should is given up only for two in a row: in many values there may be
// what looks like one.
bool BlobAssembler::HoldsOthers() {
  const bool isDoubtful = mIsLost || !(mFirstBytes[mBytes[0]] || MayBeginPacket(mBytes[0]));
  for (mSeen = std::max<size_t>(mSeen, 1); mSeen < mSize; ++mSeen)
    if (mFirstBytes[mBytes[mSeen]]) mStarts.push_back(static_cast<uint8_t>(mSeen));
  for (const size_t at : mStarts) {
    const size_t end = EndOfPacketAt(at);
    if (end != at && (isDoubtful || (end < mSize && EndOfPacketAt(end) == mSize))) return true;
  }
  return false;
}

// The same place when there is no whole one.
size_t BlobAssembler::EndOfPacketAt(size_t at) const {
  if (!mFirstBytes[mBytes[at]] || at + Blob::kHeaderSize >= mSize) return at;
  const size_t end = at + std::max<size_t>(mBytes[at + 1], Blob::kHeaderSize);
  return end <= mSize && Blob({&mBytes[at], end - at}).IsSound() ? end : at;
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

bool BlobCounting::Count::IsNext(uint8_t number) const {
  const int steps = step * static_cast<int8_t>(number - last);
  return steps > 0 && steps <= 1 + between;
}

bool BlobCounting::Count::IsProven(uint32_t newSort) const {
  constexpr int kFitting = 8;
  return fitting >= kFitting && ((sort ^ newSort) & ~changedTwice) == 0;
}

BlobCounting::Count::Step BlobCounting::Count::Take(uint8_t number, uint32_t newSort, bool isProven,
                                                    bool beginsRun) {
  if (IsNext(number)) {
    ++fitting;
    changedTwice |= changedOnce & (sort ^ newSort);
    changedOnce |= sort ^ newSort;
    wraps |= (number < last) == (step > 0);
    between = 0;
    last = number;
    sort = newSort;
    return Step::kNext;
  }
  // A number that turns back is no loss if the count may have begun anew: with a run, or because it
  // has an end of its own.
  const bool hasTurnedBack = step > 0 ? number <= last : number >= last;
  const bool mayTurnBack = beginsRun || !wraps;
  const int distance = static_cast<int8_t>(number - last);
  *this = {.last = number, .sort = newSort, .step = std::abs(distance) == 1 ? distance : 0};
  return isProven && !(hasTurnedBack && mayTurnBack) ? Step::kTooFar : Step::kUnclear;
}

BlobCounting::Verdict BlobCounting::Check(const Blob& blob, bool beginsRun) {
  const std::span<const uint8_t> packet = blob.Bytes();
  const uint8_t number = blob.Counter();
  const bool measures = blob.GetType() == Blob::kMeasurement;
  // Sub-type, channels and number of values, by each of which a device may count.
  const uint32_t sort =
      measures && packet.size() > 7 ? sdk_shared::LoadLittleEndian<uint32_t>(&packet[4]) : 0;

  const bool countsAll = mAll.IsProven(!mAll.sort);
  const bool countsMeasurements = measures && mMeasurements.IsProven(sort);
  if ((countsAll || countsMeasurements) && std::ranges::equal(packet, mLastPacket)) {
    if (!std::exchange(mCameTwice, true)) return Verdict::kRepeated;
    // It comes again and again, so it isn't counted after all, and one that counts was passed over.
    mAll = mMeasurements = {};
    return Verdict::kGap;
  }
  mCameTwice = false;
  mLastPacket.assign(packet.begin(), packet.end());

  if (blob.GetType() == Blob::kNotification) {
    // It is anybody's guess what notifications are counted with, if with anything.
    ++mAll.between;
    ++mMeasurements.between;
    return Verdict::kFits;
  }
  using enum Count::Step;
  const auto ofAll = mAll.Take(number, !measures, countsAll, beginsRun);
  const auto ofMeasurements =
      measures ? mMeasurements.Take(number, sort, countsMeasurements, beginsRun) : kUnclear;
  if (ofAll == kNext || ofMeasurements == kNext) return Verdict::kFits;
  return ofAll == kTooFar || ofMeasurements == kTooFar ? Verdict::kGap : Verdict::kFits;
}

}  // namespace RQ7IO_sdk
