#pragma once

// The threads of the device libraries, and what they wait on. All times go by qor::Clock.

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <thread>

#include "src/platform/Mutex.h"

namespace sdk_shared {

// 0 to 4, higher is more urgent. Priorities are remembered, not applied: an ordinary user may not
// raise a thread's, and the system buffers what a device sends while a reader is late.
using EThreadPriority = int;

// Asks a thread to end, and cuts its pauses short.
class StopSignal {
 public:
  void Request() EXCLUDES(mMutex);
  void Reset() { mRequested = false; }

  // False when the stop was requested before the time was up.
  bool Pause(uint32_t milliseconds) EXCLUDES(mMutex);

 private:
  qor::Mutex mMutex;
  qor::Condition mChanged;
  std::atomic<bool> mRequested = false;
};

// Pauses the calling thread. On a GLiteThread or GThread the pause ends, with false, as soon as
// that thread is being stopped: for retries that a close must not have to wait for.
bool PauseUnlessStopped(uint32_t milliseconds);

// Runs one procedure once on a thread of its own. An exception that leaves the procedure ends the
// thread with a line on the console. One thread at a time starts and stops it, never its own.
class GLiteThread {
 public:
  // It is the job of `stop`, which may be empty, to make `procedure` return.
  GLiteThread(std::string name, std::function<void()> procedure, std::function<void()> stop = {});
  ~GLiteThread() { OSStopThread(); }

  // False when it was started already, or when the system has no thread to give.
  bool OSStartThread(EThreadPriority priority);

  // Calls `stop` and joins the thread. Nothing happens when it wasn't started.
  void OSStopThread();

  void OSSetPriority(EThreadPriority priority) { mPriority = priority; }
  EThreadPriority OSGetPriority() const { return mPriority; }

 private:
  void Main();

  const std::string mName;
  const std::function<void()> mProcedure;
  const std::function<void()> mStop;
  std::atomic<EThreadPriority> mPriority = 1;
  StopSignal mStopSignal;
  std::thread mThread;
};

// A worker that repeats a procedure with pauses of 30 ms until it is stopped.
class GThread {
 public:
  // Any of them may be empty.
  struct Procedures {
    std::function<int()> work;    // -1 ends the thread
    std::function<bool()> start;  // false: neither `work` nor `end` runs
    std::function<bool()> end;
  };

  // A one-shot worker does its work exactly once.
  GThread(std::string name, Procedures procedures, bool oneShot = false);

  bool OSStartThread(EThreadPriority priority) { return mThread.OSStartThread(priority); }
  void OSStopThread() { mThread.OSStopThread(); }
  void OSSetPriority(EThreadPriority priority) { mThread.OSSetPriority(priority); }
  EThreadPriority OSGetPriority() const { return mThread.OSGetPriority(); }

  // ---- offered, but not called here

  static void OSSetCurrentThreadPriority(EThreadPriority priority);
  static EThreadPriority OSGetCurrentThreadPriority();
  static void OSYield() { std::this_thread::yield(); }

 private:
  GLiteThread mThread;
};

}  // namespace sdk_shared
