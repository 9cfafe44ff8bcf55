#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <vector>

#include "src/platform/Mutex.h"

namespace qor {

class Data;

// Holds the measurements of one sensor until the collection thread takes them. One thread appends
// while another reads; each locks once for a batch.
class CircularBuffer {
 public:
  explicit CircularBuffer(size_t capacity) : mSlots(capacity) {}

  // Moves records in, in order, until the buffer is full, and returns how many fitted. The caller
  // reports the rest as an overflow: nothing that waits here is overwritten.
  size_t Append(std::span<std::shared_ptr<Data>> records) EXCLUDES(mMutex);

  // Appends up to `max` of the oldest records to `out`, all of them for 0, and returns how many.
  // Without `consume` they also stay in the buffer. With `clear`, `out` is emptied first.
  size_t Read(std::vector<std::shared_ptr<Data>>& out, size_t max, bool consume, bool clear)
      EXCLUDES(mMutex);

  size_t GetCount() const EXCLUDES(mMutex);
  void Clear() EXCLUDES(mMutex);

 private:
  mutable Mutex mMutex;
  std::vector<std::shared_ptr<Data>> mSlots GUARDED_BY(mMutex);
  size_t mFirst GUARDED_BY(mMutex) = 0;
  size_t mCount GUARDED_BY(mMutex) = 0;
};

}  // namespace qor
