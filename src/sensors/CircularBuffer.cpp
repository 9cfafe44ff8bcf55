/*
 * Keeps the oldest waiting record at mFirst and the other mCount - 1 after it, wrapping round at
 * the end of a fixed array of slots. Append fills the free slots behind them and Read copies or
 * moves records out from the front. Both go through ForRuns, which splits a wrapped stretch in
 * two, and Clear is a Read that consumes everything.
 */
#include "src/sensors/CircularBuffer.h"

#include <algorithm>
#include <iterator>

namespace qor {
namespace {

// Calls `visit` with the slots from `start` on, in two runs where they wrap round.
template <class Visit>
void ForRuns(std::span<std::shared_ptr<Data>> slots, size_t start, size_t count, Visit visit) {
  // This also keeps the `%` below from dividing by 0 when there are no slots.
  if (count == 0) return;
  start %= slots.size();
  // With 8 slots, start 6 and count 5, the runs are slots 6 to 7 and 0 to 2.
  const size_t beforeWrap = std::min(count, slots.size() - start);
  visit(slots.subspan(start, beforeWrap));
  visit(slots.first(count - beforeWrap));
}

}  // namespace

size_t CircularBuffer::Append(std::span<std::shared_ptr<Data>> records) {
  MutexLock lock(mMutex);
  const size_t count = std::min(records.size(), mSlots.size() - mCount);
  ForRuns(mSlots, mFirst + mCount, count, [&](auto run) {
    std::move(records.begin(), records.begin() + run.size(), run.begin());
    records = records.subspan(run.size());
  });
  mCount += count;
  return count;
}

size_t CircularBuffer::Read(std::vector<std::shared_ptr<Data>>& out, size_t max, bool consume,
                            bool clear) {
  if (clear) out.clear();
  MutexLock lock(mMutex);
  const size_t count = max == 0 ? mCount : std::min(max, mCount);
  ForRuns(mSlots, mFirst, count, [&](auto run) {
    if (consume) {
      out.insert(out.end(), std::move_iterator(run.begin()), std::move_iterator(run.end()));
    } else {
      out.insert(out.end(), run.begin(), run.end());
    }
  });
  if (consume && count > 0) {
    mFirst = (mFirst + count) % mSlots.size();
    mCount -= count;
  }
  return count;
}

size_t CircularBuffer::GetCount() const {
  MutexLock lock(mMutex);
  return mCount;
}

void CircularBuffer::Clear() {
  std::vector<std::shared_ptr<Data>> dropped;  // freed outside the lock
  Read(dropped, 0, true, false);
}

}  // namespace qor
