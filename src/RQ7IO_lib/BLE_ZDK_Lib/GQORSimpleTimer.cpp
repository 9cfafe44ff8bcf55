/*
 * Repeats a call on a serial queue by posting one delayed item at a time. OSStart posts the first;
 * Fire makes the call with the mutex released, and EndCall posts the next while the timer is still
 * enabled. The state is shared, so an item that outlives its timer finds either nothing or a
 * disabled state. Stopping relies on `caller`, which tells a stop from inside the call from one
 * that has to wait.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GQORSimpleTimer.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/platform/Mutex.h"
#include "src/platform/SerialQueue.h"

namespace RQ7IO_sdk::ZDK {

struct GQORSimpleTimer::State : std::enable_shared_from_this<State> {
  State(std::shared_ptr<qor::SerialQueue> onQueue, std::function<void()> onFired)
      : queue(std::move(onQueue)), fired(std::move(onFired)) {}

  void Schedule() REQUIRES(mutex) {
    queue->Post(
        [weak = weak_from_this(), scheduledRun = run] {
          if (const auto state = weak.lock()) state->Fire(scheduledRun);
        },
        interval);
  }

  void Fire(uint64_t scheduledRun) EXCLUDES(mutex) {
    {
      qor::MutexLock lock(mutex);
      // After start, stop and start again, the item of run 1 may still be queued; it finds run at
      // 2 and ends here, so only one chain of calls goes on.
      if (!enabled || scheduledRun != run) return;
      caller = std::this_thread::get_id();
    }
    try {
      if (fired) fired();
    } catch (...) {
      // A call that throws must also clear `caller`, or a thread in StopAndWait would wait
      // forever.
      EndCall();
      throw;
    }
    EndCall();
  }

  void EndCall() EXCLUDES(mutex) {
    qor::MutexLock lock(mutex);
    caller = {};
    callEnded.NotifyAll();
    // Posted only after the call has returned, so calls of one timer don't overlap. A stop during
    // the call has cleared `enabled`, and the chain ends.
    if (enabled) Schedule();
  }

  bool IsInsideCall() const REQUIRES(mutex) { return caller == std::this_thread::get_id(); }

  void StopAndWait(qor::MutexLock& lock) REQUIRES(mutex) {
    // Cleared before the wait, so that EndCall doesn't post another item. The thread inside the
    // call doesn't wait, as it would be waiting for itself.
    enabled = false;
    while (caller != std::thread::id() && !IsInsideCall()) callEnded.Wait(lock);
  }

  const std::shared_ptr<qor::SerialQueue> queue;
  const std::function<void()> fired;
  qor::Mutex mutex;
  qor::Condition callEnded;
  uint64_t interval GUARDED_BY(mutex) = 0;
  uint64_t run GUARDED_BY(mutex) = 0;  // counts the starts: an earlier one's item may still wait
  bool enabled GUARDED_BY(mutex) = false;
  bool stoppedWithPrejudice GUARDED_BY(mutex) = false;
  std::thread::id caller GUARDED_BY(mutex);  // the thread that is in the call, if any
};

GQORSimpleTimer::GQORSimpleTimer(std::shared_ptr<qor::SerialQueue> queue,
                                 GQORSimpleTimerClient* client, void* context)
    : GQORSimpleTimer(std::move(queue), [this, client, context] {
        if (client) client->TimerFired(this, context);
      }) {}

GQORSimpleTimer::GQORSimpleTimer(std::shared_ptr<qor::SerialQueue> queue,
                                 std::function<void()> fired)
    : mState(std::make_shared<State>(std::move(queue), std::move(fired))) {}

GQORSimpleTimer::~GQORSimpleTimer() {
  qor::MutexLock lock(mState->mutex);
  mState->StopAndWait(lock);
}

void GQORSimpleTimer::OSStart(int intervalMs) {
  qor::MutexLock lock(mState->mutex);
  const char* refusal = std::this_thread::get_id() != mOwner ? "Trying to call from wrong thread!"
                        : mState->enabled                    ? "mTimerEnabled was already set!"
                        : mState->stoppedWithPrejudice
                            ? "mTimerStoppedWithPrejudice was already set!"
                            : nullptr;
  if (refusal) {
    // Released first, so that tracing doesn't run under the timer's mutex.
    lock.Unlock();
    GUtils::Trace(1, std::string("GQORSimpleTimer::OSStart: ") + refusal);
    return;
  }
  mState->interval = static_cast<uint64_t>(std::max(intervalMs, 1));
  mState->enabled = true;
  // Has to precede Schedule, which copies the number into the item.
  ++mState->run;
  mState->Schedule();
}

void GQORSimpleTimer::OSStop() {
  qor::MutexLock lock(mState->mutex);
  if (std::this_thread::get_id() == mOwner && !mState->IsInsideCall()) {
    return mState->StopAndWait(lock);
  }
  const bool inside = mState->IsInsideCall();
  const bool wasRunning = std::exchange(mState->enabled, false);
  // Set even when the timer wasn't running, so a later OSStart is refused in that case too.
  mState->stoppedWithPrejudice = true;
  lock.Unlock();
  if (!inside && !wasRunning) return;
  GUtils::Trace(6, std::string("GQORSimpleTimer::OSStop: Stopping one shot timer ") +
                       (inside ? "in SimpleTimerFired()." : "on unknown thread."));
}

void GQORFunctionTimer::OneShot(qor::SerialQueue& queue, int milliseconds,
                                std::function<void()> action) {
  if (milliseconds > 0 && action)
    queue.Post(std::move(action), static_cast<uint64_t>(milliseconds));
}

}  // namespace RQ7IO_sdk::ZDK
