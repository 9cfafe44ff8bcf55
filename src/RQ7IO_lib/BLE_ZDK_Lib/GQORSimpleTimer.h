#pragma once

#include <functional>
#include <memory>
#include <thread>

namespace qor {
class SerialQueue;
}

namespace RQ7IO_sdk::ZDK {

class GQORSimpleTimer;

class GQORSimpleTimerClient {
 public:
  virtual ~GQORSimpleTimerClient() = default;
  virtual void TimerFired(GQORSimpleTimer* timer, void* context) = 0;
};

// Calls its client on a serial queue, again and again, until it is stopped. It belongs to the
// thread that made it: only that one may start it. Any thread may stop or destroy it, also from
// inside the call.
class GQORSimpleTimer {
 public:
  GQORSimpleTimer(std::shared_ptr<qor::SerialQueue> queue, GQORSimpleTimerClient* client,
                  void* context);

  // Stops it, and waits for a call that is running on another thread.
  virtual ~GQORSimpleTimer();
  GQORSimpleTimer(const GQORSimpleTimer&) = delete;
  GQORSimpleTimer& operator=(const GQORSimpleTimer&) = delete;

  // The first call comes after `intervalMs`, at least 1, and each further one that long after the
  // last has returned. Refused with a trace line on another thread, and while the timer runs.
  void OSStart(int intervalMs);

  // On the owner's thread it waits for a running call, and the timer can be started again. On any
  // other thread, and inside the call, it waits for nothing and the stop is final.
  void OSStop();

 protected:
  GQORSimpleTimer(std::shared_ptr<qor::SerialQueue> queue, std::function<void()> fired);

 private:
  struct State;

  const std::thread::id mOwner = std::this_thread::get_id();
  const std::shared_ptr<State> mState;  // shared with the queue's items
};

// The same, calling a function.
class GQORFunctionTimer : public GQORSimpleTimer {
 public:
  GQORFunctionTimer(std::shared_ptr<qor::SerialQueue> queue, std::function<void()> fired)
      : GQORSimpleTimer(std::move(queue), std::move(fired)) {}

  // Runs the action once. Does nothing without an action or unless `milliseconds` is above 0.
  static void OneShot(qor::SerialQueue& queue, int milliseconds, std::function<void()> action);
};

}  // namespace RQ7IO_sdk::ZDK
