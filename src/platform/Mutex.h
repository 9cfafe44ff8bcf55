#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "src/platform/Clock.h"

// Lock annotations. Clang checks them (the "clang" preset); other compilers read past them.
#if defined(__clang__)
#define QOR_THREAD_ANNOTATION(x) __attribute__((x))
#else
#define QOR_THREAD_ANNOTATION(x)
#endif

#define CAPABILITY(x) QOR_THREAD_ANNOTATION(capability(x))
#define SCOPED_CAPABILITY QOR_THREAD_ANNOTATION(scoped_lockable)
#define GUARDED_BY(x) QOR_THREAD_ANNOTATION(guarded_by(x))
#define REQUIRES(...) QOR_THREAD_ANNOTATION(requires_capability(__VA_ARGS__))
#define REQUIRES_SHARED(...) QOR_THREAD_ANNOTATION(requires_shared_capability(__VA_ARGS__))
#define ACQUIRE(...) QOR_THREAD_ANNOTATION(acquire_capability(__VA_ARGS__))
#define ACQUIRE_SHARED(...) QOR_THREAD_ANNOTATION(acquire_shared_capability(__VA_ARGS__))
#define RELEASE(...) QOR_THREAD_ANNOTATION(release_capability(__VA_ARGS__))
#define RELEASE_SHARED(...) QOR_THREAD_ANNOTATION(release_shared_capability(__VA_ARGS__))
#define RELEASE_GENERIC(...) QOR_THREAD_ANNOTATION(release_generic_capability(__VA_ARGS__))
#define EXCLUDES(...) QOR_THREAD_ANNOTATION(locks_excluded(__VA_ARGS__))
#define NO_THREAD_SAFETY_ANALYSIS QOR_THREAD_ANNOTATION(no_thread_safety_analysis)

namespace qor {

// std::mutex with annotations.
class CAPABILITY("mutex") Mutex {
 public:
  void lock() ACQUIRE() { mMutex.lock(); }
  void unlock() RELEASE() { mMutex.unlock(); }
  std::mutex& Native() { return mMutex; }

 private:
  std::mutex mMutex;
};

// Holds a Mutex for a scope. Unlock() and Lock() leave and enter it again in between.
class SCOPED_CAPABILITY MutexLock {
 public:
  explicit MutexLock(Mutex& mutex) ACQUIRE(mutex) : mLock(mutex.Native()) {}
  ~MutexLock() RELEASE() {}
  void Lock() ACQUIRE() { mLock.lock(); }
  void Unlock() RELEASE() { mLock.unlock(); }
  std::unique_lock<std::mutex>& Native() { return mLock; }

 private:
  std::unique_lock<std::mutex> mLock;
};

// Waits on a held MutexLock. Callers loop over their own condition, so that the analysis sees
// the guarded members read under the lock.
class Condition {
 public:
  void Wait(MutexLock& lock) { mCondition.wait(lock.Native()); }

  // Waits by the Clock that tests set, and may wake for no reason. False, at once, when the
  // deadline has passed: `while (!mDone && mChanged.WaitUntil(lock, deadline)) {}`.
  bool WaitUntil(MutexLock& lock, const Deadline& deadline) {
    if (deadline.HasPassed()) return false;
    mCondition.wait_for(lock.Native(), deadline.Nap());
    return true;
  }

  // These two go by real time, whatever a test does.
  template <class Source, class Duration>
  std::cv_status WaitUntil(MutexLock& lock, const std::chrono::time_point<Source, Duration>& time) {
    return mCondition.wait_until(lock.Native(), time);
  }
  template <class Rep, class Period>
  std::cv_status WaitFor(MutexLock& lock, const std::chrono::duration<Rep, Period>& time) {
    return mCondition.wait_for(lock.Native(), time);
  }

  void NotifyOne() { mCondition.notify_one(); }
  void NotifyAll() { mCondition.notify_all(); }

 private:
  std::condition_variable mCondition;
};

// A reader/writer lock that lets a reader in again while a writer waits, so that a thread may
// read inside its own reading. A writer must not enter twice. Entering and leaving cost one atomic
// operation each when nobody has to wait. Whoever leaves must see to it that the lock still exists
// until unlock has returned.
class CAPABILITY("mutex") SharedMutex {
 public:
  SharedMutex() = default;
  SharedMutex(const SharedMutex&) = delete;
  SharedMutex& operator=(const SharedMutex&) = delete;

  void lock() ACQUIRE() {
    uint32_t state = 0;
    if (!mState.compare_exchange_strong(state, kWriter, std::memory_order_acquire))
      Wait(kWriter | kReaders, kWriter);
  }
  void unlock() RELEASE() {
    if (mState.fetch_and(~kWriter, std::memory_order_release) & kWaiting) WakeAll();
  }
  void lock_shared() ACQUIRE_SHARED() {
    // A writer that is inside doesn't mind being counted with; the reader takes itself back.
    if (mState.fetch_add(1, std::memory_order_acquire) & kWriter) {
      unlock_shared();
      Wait(kWriter, 1);
    }
  }
  void unlock_shared() RELEASE_SHARED() {
    const uint32_t before = mState.fetch_sub(1, std::memory_order_release);
    if ((before & kWaiting) && (before & kReaders) == 1) WakeAll();
  }

 private:
  static constexpr uint32_t kWriter = 1u << 31;   // a writer is inside
  static constexpr uint32_t kWaiting = 1u << 30;  // somebody sleeps until the state changes
  static constexpr uint32_t kReaders = kWaiting - 1;

  // Sleeps until the state has none of the `hindrance` bits, then adds `entry` to it.
  void Wait(uint32_t hindrance, uint32_t entry);
  void WakeAll();

  std::atomic<uint32_t> mState{0};
  std::mutex mMutex;  // only for those who wait and those who wake them
  std::condition_variable mChanged;
};

class SCOPED_CAPABILITY ReaderLock {
 public:
  explicit ReaderLock(SharedMutex& mutex) ACQUIRE_SHARED(mutex) : mMutex(mutex) {
    mMutex.lock_shared();
  }
  ~ReaderLock() RELEASE_GENERIC() { mMutex.unlock_shared(); }
  ReaderLock(const ReaderLock&) = delete;
  ReaderLock& operator=(const ReaderLock&) = delete;

 private:
  SharedMutex& mMutex;
};

class SCOPED_CAPABILITY WriterLock {
 public:
  explicit WriterLock(SharedMutex& mutex) ACQUIRE(mutex) : mMutex(mutex) { mMutex.lock(); }
  ~WriterLock() RELEASE() { mMutex.unlock(); }
  WriterLock(const WriterLock&) = delete;
  WriterLock& operator=(const WriterLock&) = delete;

 private:
  SharedMutex& mMutex;
};

}  // namespace qor
