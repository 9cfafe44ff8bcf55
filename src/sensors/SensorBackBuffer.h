#pragma once

#include <algorithm>
#include <cstddef>
#include <deque>
#include <memory>

namespace qor {

class Data;

// The newest measurements that the collection thread has taken from a sensor, such as those before
// a trigger. The capacity is a bound: memory is used only for what is there. One thread at a time.
class SensorBackBuffer {
 public:
  explicit SensorBackBuffer(size_t capacity = 0) : mCapacity(capacity) {}

  // Appends the items, oldest first; the oldest of all give way. Returns how many of them are kept.
  size_t Write(const std::shared_ptr<Data>* items, size_t n);

  size_t GetCount() const { return mItems.size(); }
  // 0 is the oldest. The index is below GetCount().
  const std::shared_ptr<Data>& operator[](size_t index) const { return mItems[index]; }

  void Clear() { mItems.clear(); }
  // Also clears.
  void Resize(size_t capacity);
  // Raises the capacity where it takes that for `n` more items to displace none.
  void MakeRoomFor(size_t n) { mCapacity = std::max(mCapacity, mItems.size() + n); }

 private:
  std::deque<std::shared_ptr<Data>> mItems;
  size_t mCapacity;
};

}  // namespace qor
