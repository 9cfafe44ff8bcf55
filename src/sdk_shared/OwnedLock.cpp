#include "src/sdk_shared/OwnedLock.h"

#include <atomic>
#include <chrono>

namespace sdk_shared {
namespace {

// The system gives the id of a thread that has ended to the next one, which would inherit its
// locks. These numbers are never used again.
uint64_t ThisThread() {
  static std::atomic<uint64_t> latest = 0;
  thread_local const uint64_t number = ++latest;
  return number;
}

}  // namespace

bool OwnedLock::TryLock(int milliseconds) {
  const uint64_t caller = ThisThread();
  qor::MutexLock lock(mMutex);
  if (mHolds > 0 && mOwner != caller) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    while (mHolds > 0) {
      if (mReleased.WaitUntil(lock, end) == std::cv_status::timeout && mHolds > 0) return false;
    }
  }
  mOwner = caller;
  ++mHolds;
  return true;
}

bool OwnedLock::Unlock() {
  qor::MutexLock lock(mMutex);
  if (mHolds == 0 || mOwner != ThisThread()) return false;
  if (--mHolds == 0) mReleased.NotifyAll();
  return true;
}

bool OwnedLock::IsHeldByThisThread() const {
  qor::MutexLock lock(mMutex);
  return mHolds > 0 && mOwner == ThisThread();
}

}  // namespace sdk_shared
