/*
 * Keeps the latest bytes in a ring of fixed capacity, dropping the oldest to make room, and
 * searches a ring of 64-bit timestamps. Offsets count from the oldest byte, and IndexOf turns them
 * into places in the storage. Nothing here locks, so threads that share a ring must take turns.
 */
#include "src/sdk_shared/GCircularBuffer.h"

#include <algorithm>
#include <cstring>

namespace sdk_shared {
namespace {

// How many of the ring's timestamps are not later than `time`.
int CountUpTo(const GCircularBuffer& timestamps, int64_t time) {
  constexpr int kSize = sizeof(int64_t);
  int low = 0;
  int high = timestamps.NumBytesAvailable() / kSize;
  // Needs timestamps in ascending order. With 10, 20, 20, 30 and time 20, low goes to 3, high
  // follows, and the answer is 3.
  while (low < high) {
    const int middle = low + (high - low) / 2;
    int64_t timestamp = 0;
    timestamps.CopyBytes(&timestamp, middle * kSize, kSize);
    if (timestamp <= time) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

}  // namespace

// The storage is left untouched, so that a large ring that stays empty costs no memory.
GCircularBuffer::GCircularBuffer(int capacity)
    : mCapacity(std::max(capacity, 0)), mStorage(new uint8_t[mCapacity]) {}

void GCircularBuffer::AddBytes(const void* bytes, int count) {
  if (count < 1) return;
  mTotalAdded += count;
  const int kept = std::min(count, mCapacity);
  // Of a block larger than the ring, only the end is kept.
  const auto* source = static_cast<const uint8_t*>(bytes) + (count - kept);
  // With capacity 8 and 6 bytes from index 0, adding 4 drops 2. The new bytes then go to 6, 7, 0
  // and 1.
  Drop(std::max(0, kept - (mCapacity - mCount)));

  const int end = IndexOf(mCount);
  const int beforeWrap = std::min(kept, mCapacity - end);
  std::memcpy(mStorage.get() + end, source, beforeWrap);
  std::memcpy(mStorage.get(), source + beforeWrap, kept - beforeWrap);
  mCount += kept;
}

int GCircularBuffer::RetrieveBytes(void* destination, int count) {
  const int copied = CopyBytes(destination, 0, count);
  Drop(copied);
  return copied;
}

int GCircularBuffer::CopyBytes(void* destination, int offset, int count) const {
  offset = std::max(offset, 0);
  count = std::min(count, mCount - offset);
  if (count < 1) return 0;
  const int start = IndexOf(offset);
  const int beforeWrap = std::min(count, mCapacity - start);
  std::memcpy(destination, mStorage.get() + start, beforeWrap);
  std::memcpy(static_cast<uint8_t*>(destination) + beforeWrap, mStorage.get(), count - beforeWrap);
  return count;
}

int GCircularBuffer::IndexOf(int offset) const {
  // Compares before adding, so the sum can't overflow.
  const int beforeWrap = mCapacity - mFirst;
  return offset < beforeWrap ? mFirst + offset : offset - beforeWrap;
}

void GCircularBuffer::Drop(int count) {
  mCount -= count;
  // An emptied ring starts again at the front.
  mFirst = mCount == 0 ? 0 : IndexOf(count);
}

// Finds the timestamps after `start` and up to `end`, inclusive. In 10, 20, 20, 30, from 10 to 20
// gives 1 and 2; no match gives -1 for both.
void BinarySearchTimestampCirbuf(const GCircularBuffer* timestamps, int64_t start, int64_t end,
                                 int* first, int* last) {
  *first = CountUpTo(*timestamps, start);
  *last = CountUpTo(*timestamps, end) - 1;
  if (*last < *first) *first = *last = -1;
}

}  // namespace sdk_shared
