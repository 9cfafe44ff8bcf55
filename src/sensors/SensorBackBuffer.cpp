/*
 * Keeps a bounded queue by dropping old items from the front before it appends the newest at the
 * back.
 */
#include "src/sensors/SensorBackBuffer.h"

#include <algorithm>

namespace qor {

size_t SensorBackBuffer::Write(const std::shared_ptr<Data>* items, size_t n) {
  // With capacity 3, two held and n = 2, one old item goes first.
  const size_t kept = std::min(n, mCapacity);
  while (mItems.size() > mCapacity - kept) mItems.pop_front();
  mItems.insert(mItems.end(), items + (n - kept), items + n);
  return kept;
}

void SensorBackBuffer::Resize(size_t capacity) {
  Clear();
  mCapacity = capacity;
}

}  // namespace qor
