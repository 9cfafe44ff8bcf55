#include "src/platform/Mutex.h"

namespace qor {

void SharedMutex::Wait(uint32_t hindrance, uint32_t entry) {
  std::unique_lock lock(mMutex);
  uint32_t state = mState.load(std::memory_order_relaxed);
  for (;;) {
    if ((state & hindrance) == 0) {
      if (mState.compare_exchange_weak(state, state + entry, std::memory_order_acquire)) return;
    } else if (mState.compare_exchange_weak(state, state | kWaiting, std::memory_order_relaxed)) {
      // Who leaves from now on sees the mark and can't wake anybody before this thread sleeps.
      mChanged.wait(lock);
      state = mState.load(std::memory_order_relaxed);
    }
  }
}

void SharedMutex::WakeAll() {
  {
    const std::lock_guard lock(mMutex);
    mState.fetch_and(~kWaiting, std::memory_order_relaxed);
  }
  mChanged.notify_all();
}

}  // namespace qor
