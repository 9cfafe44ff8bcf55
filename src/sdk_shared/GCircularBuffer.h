#pragma once

#include <cstdint>
#include <memory>

namespace sdk_shared {

// A ring of bytes with a fixed capacity, which keeps the newest bytes when it overflows. It has no
// lock: its owner guards it. Negative counts and offsets count as 0.
class GCircularBuffer {
 public:
  explicit GCircularBuffer(int capacity);

  // Appends; the oldest bytes give way without notice.
  void AddBytes(const void* bytes, int count);

  // Moves up to `count` of the oldest bytes out and returns how many.
  int RetrieveBytes(void* destination, int count);

  // Copies up to `count` bytes, from `offset` bytes after the oldest on, and returns how many.
  int CopyBytes(void* destination, int offset, int count) const;

  int NumBytesAvailable() const { return mCount; }
  int MaxNumBytesAvailable() const { return mCapacity; }
  void Clear() { mFirst = mCount = 0; }

  // Every byte that was ever offered. It wraps, and Clear doesn't reset it.
  uint32_t GetTotalBytesAdded() const { return mTotalAdded; }

 private:
  int IndexOf(int offset) const;
  void Drop(int count);

  int mCapacity;
  std::unique_ptr<uint8_t[]> mStorage;
  int mFirst = 0;
  int mCount = 0;
  uint32_t mTotalAdded = 0;
};

// In a ring of ascending 64-bit timestamps, finds the indices of the oldest and the newest t with
// start < t <= end. Both are -1 when there is none.
void BinarySearchTimestampCirbuf(const GCircularBuffer* timestamps, int64_t start, int64_t end,
                                 int* first, int* last);

}  // namespace sdk_shared
