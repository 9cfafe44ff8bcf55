#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

#include "src/platform/Mutex.h"

namespace qor {

// Observers in the order in which they were added. The list keeps none of them alive. Any thread
// may use it; observers are called with no lock held, so they may change the list: that takes
// effect from the next ForEach on.
template <class T>
class WeakList {
 public:
  // An observer that is added twice is called twice.
  void Append(std::shared_ptr<T> item) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mEntries.push_back(item);
  }

  // Removes one entry of the observer.
  void Remove(const std::shared_ptr<T>& item) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    auto entry = std::find_if(mEntries.begin(), mEntries.end(),
                              [&](const std::weak_ptr<T>& e) { return e.lock() == item; });
    if (item && entry != mEntries.end()) mEntries.erase(entry);
  }

  bool Contains(const std::shared_ptr<T>& item) const EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    return std::any_of(mEntries.begin(), mEntries.end(), [&](const std::weak_ptr<T>& entry) {
      return !entry.owner_before(item) && !item.owner_before(entry);
    });
  }

  // Calls the function for every observer that is alive and forgets the others.
  void ForEach(const std::function<void(std::shared_ptr<T>)>& function) const EXCLUDES(mMutex) {
    std::vector<std::shared_ptr<T>> alive;
    {
      MutexLock lock(mMutex);
      alive.reserve(mEntries.size());
      std::erase_if(mEntries, [&](const std::weak_ptr<T>& entry) {
        auto item = entry.lock();
        if (!item) return true;
        alive.push_back(std::move(item));
        return false;
      });
    }
    for (auto& item : alive) function(std::move(item));
  }

 private:
  mutable Mutex mMutex;
  mutable std::vector<std::weak_ptr<T>> mEntries GUARDED_BY(mMutex);
};

}  // namespace qor
