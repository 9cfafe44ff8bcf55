/*
 * Runs procedures on threads that can be stopped without waiting out their pauses. GLiteThread
 * owns the thread and its StopSignal, and Main publishes that signal in a thread-local pointer,
 * through which PauseUnlessStopped finds it. GThread puts a start, repeat and end sequence on top.
 */
#include "src/sdk_shared/Threads.h"

#include <exception>
#include <system_error>

#include "src/platform/Clock.h"
#include "src/platform/Thread.h"
#include "src/sdk_shared/Trace.h"

namespace sdk_shared {
namespace {

constexpr uint32_t kWorkPauseMs = 30;

// Those of the GLiteThread that runs on this thread, if one does.
thread_local StopSignal* tStopSignal = nullptr;
thread_local std::atomic<EThreadPriority>* tPriority = nullptr;

// A thread that no GLiteThread runs remembers a priority of its own, at first 1.
std::atomic<EThreadPriority>& CurrentPriority() {
  thread_local std::atomic<EThreadPriority> ofForeignThread = 1;
  return tPriority ? *tPriority : ofForeignThread;
}

void Work(const std::string& name, const GThread::Procedures& procedures, bool oneShot) {
  if (procedures.start && !procedures.start()) {
    ConsoleLine("*** The start procedure of %s failed.", name.c_str());
    return;
  }
  int status = 0;
  if (procedures.work) {
    // `work` runs at least once, even if the stop came during `start`. A one-shot worker leaves
    // before the pause.
    do {
      status = procedures.work();
    } while (status != -1 && !oneShot && PauseUnlessStopped(kWorkPauseMs));
  }
  if (procedures.end && !procedures.end()) {
    ConsoleLine("*** The end procedure of %s failed.", name.c_str());
  }
  if (status != 0) ConsoleLine("*** GQORThread::Main() exited with status %d", status);
}

}  // namespace

void StopSignal::Request() {
  // Under the lock, the request can't slip in between Pause's test and its wait, which would then
  // miss the wake-up.
  qor::MutexLock lock(mMutex);
  mRequested = true;
  mChanged.NotifyAll();
}

bool StopSignal::Pause(uint32_t milliseconds) {
  const auto deadline = qor::Deadline::InMilliseconds(milliseconds);
  qor::MutexLock lock(mMutex);
  while (!mRequested && !deadline.HasPassed()) mChanged.WaitUntil(lock, deadline);
  return !mRequested;
}

bool PauseUnlessStopped(uint32_t milliseconds) {
  // Nobody can reach the temporary signal, so other threads pause for the full time and get true.
  return tStopSignal ? tStopSignal->Pause(milliseconds) : StopSignal().Pause(milliseconds);
}

GLiteThread::GLiteThread(std::string name, std::function<void()> procedure,
                         std::function<void()> stop)
    : mName(std::move(name)), mProcedure(std::move(procedure)), mStop(std::move(stop)) {}

bool GLiteThread::OSStartThread(EThreadPriority priority) {
  // A thread whose procedure has returned is still joinable, so it needs OSStopThread before it
  // can start again.
  if (mThread.joinable()) return false;
  mPriority = priority;
  // Must come before the thread starts: an old request would end its first pause at once.
  mStopSignal.Reset();
  try {
    mThread = std::thread(&GLiteThread::Main, this);
  } catch (const std::system_error&) {
    return false;
  }
  return true;
}

void GLiteThread::OSStopThread() {
  if (!mThread.joinable()) return;
  // The request goes first, so that a procedure woken by `stop` doesn't begin another full pause.
  mStopSignal.Request();
  if (mStop) mStop();
  mThread.join();
}

void GLiteThread::Main() {
  qor::NameCurrentThread(mName);
  tStopSignal = &mStopSignal;
  tPriority = &mPriority;
  // An exception that left this function would end the whole program.
  try {
    if (mProcedure) mProcedure();
  } catch (const std::exception& exception) {
    ConsoleLine("*** An exception ended %s: %s", mName.c_str(), exception.what());
  } catch (...) {
    ConsoleLine("*** An exception ended %s.", mName.c_str());
  }
}

// The lambda holds copies, so the arguments may go away. Without a stop function, OSStopThread
// waits until a running `work` returns.
GThread::GThread(std::string name, Procedures procedures, bool oneShot)
    : mThread(name, [=] { Work(name, procedures, oneShot); }) {}

void GThread::OSSetCurrentThreadPriority(EThreadPriority priority) {
  CurrentPriority() = priority;
}

EThreadPriority GThread::OSGetCurrentThreadPriority() {
  return CurrentPriority();
}

}  // namespace sdk_shared
