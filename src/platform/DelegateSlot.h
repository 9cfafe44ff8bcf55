#pragma once

#include <memory>

#include "src/platform/Mutex.h"

namespace qor {

// Holds an observer weakly. One thread may set it while others lock it.
template <class Delegate>
class DelegateSlot {
 public:
  void Set(std::weak_ptr<Delegate> delegate) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mDelegate.swap(delegate);
  }

  void Clear() { Set({}); }

  // The observer, kept alive while the caller holds it; null when there is none any more.
  // Call it with no lock of your own held.
  std::shared_ptr<Delegate> Lock() const EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    return mDelegate.lock();
  }

 private:
  mutable Mutex mMutex;
  std::weak_ptr<Delegate> mDelegate GUARDED_BY(mMutex);
};

}  // namespace qor
