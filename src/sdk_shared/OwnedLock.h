#pragma once

#include <cstdint>

#include "src/platform/Mutex.h"

namespace sdk_shared {

// Says which thread may use an open device. A thread keeps it for long, across many calls, and may
// take it again while it has it. Any thread may destroy it, also while another has it, as long as
// nobody is inside one of its functions. A thread that ends with it keeps it for good.
class OwnedLock {
 public:
  // Waits for at most so many milliseconds of real time, whatever a test does to the clock.
  bool TryLock(int milliseconds) EXCLUDES(mMutex);

  // Gives back one hold. False, and nothing happens, when the calling thread has none.
  bool Unlock() EXCLUDES(mMutex);

  bool IsHeldByThisThread() const EXCLUDES(mMutex);

 private:
  mutable qor::Mutex mMutex;
  qor::Condition mReleased;
  uint64_t mOwner GUARDED_BY(mMutex) = 0;
  int mHolds GUARDED_BY(mMutex) = 0;
};

// One hold of an OwnedLock for a scope. It is false when the lock wasn't had in time.
class OwnedLockHold {
 public:
  OwnedLockHold(OwnedLock& lock, int milliseconds)
      : mLock(lock.TryLock(milliseconds) ? &lock : nullptr) {}
  ~OwnedLockHold() {
    if (mLock) mLock->Unlock();
  }
  OwnedLockHold(const OwnedLockHold&) = delete;
  OwnedLockHold& operator=(const OwnedLockHold&) = delete;

  explicit operator bool() const { return mLock != nullptr; }

 private:
  OwnedLock* mLock;
};

}  // namespace sdk_shared
