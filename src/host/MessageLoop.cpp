#include "src/host/MessageLoop.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <exception>
#include <thread>
#include <utility>
#include <vector>

#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/platform/Mutex.h"

namespace pp {
namespace {

// Not qor::Clock: a test that holds the time must not stop the loops.
using LoopClock = std::chrono::steady_clock;

constexpr uint64_t kLongestDelay = uint64_t{10} * 365 * 24 * 3600 * 1000;  // ten years

struct Item {
  LoopClock::time_point due;
  uint64_t number;
  std::function<void()> work;
};

bool IsBefore(const Item& a, const Item& b) {
  return a.due != b.due ? a.due < b.due : a.number < b.number;
}
// For a heap with the earliest item on top.
bool IsAfter(const Item& a, const Item& b) {
  return IsBefore(b, a);
}

// Runs the callback once, or tells it that its turn will never come.
class PendingCallback {
 public:
  explicit PendingCallback(const CompletionCallback& callback) : mCallback(callback) {}
  PendingCallback(const PendingCallback&) = delete;
  PendingCallback& operator=(const PendingCallback&) = delete;
  ~PendingCallback() { mCallback.Run(CompletionCallback::kAborted); }
  void Run() { std::exchange(mCallback, CompletionCallback()).Run(0); }

 private:
  CompletionCallback mCallback;
};

void RunWork(std::function<void()>& work) {
  try {
    work();
    work = nullptr;  // what it owns goes before the next item runs
  } catch (const std::exception& e) {
    qor::Log(qor::LogLevel::kError, "Work on a message loop threw an exception: %s", e.what());
  } catch (...) {
    qor::Log(qor::LogLevel::kError, "Work on a message loop threw an exception");
  }
}

}  // namespace

struct MessageLoop::Context {
  qor::Mutex mutex;
  qor::Condition changed;
  std::vector<Item> queue GUARDED_BY(mutex);    // posted without delay, in their order
  std::vector<Item> delayed GUARDED_BY(mutex);  // a heap
  uint64_t nextNumber GUARDED_BY(mutex) = 0;
  bool quit GUARDED_BY(mutex) = false;
  bool closed GUARDED_BY(mutex) = false;
  std::atomic<bool> posted = false;  // since the last look

  // Waits until work is due or the loop shall end, and moves the due work out in its order.
  // False when this was the last pass.
  bool TakeDueWork(std::vector<Item>& due) EXCLUDES(mutex) {
    // Requests come in bursts. To look a few more times costs less than to sleep, and it spares the
    // host's thread from waking this one for each request.
    for (int i = 0; i < 10 && !posted.exchange(false); ++i) std::this_thread::yield();

    qor::MutexLock lock(mutex);
    while (!quit && queue.empty() && (delayed.empty() || delayed.front().due > LoopClock::now())) {
      if (delayed.empty()) {
        changed.Wait(lock);
      } else {
        changed.WaitUntil(lock, LoopClock::time_point(delayed.front().due));
      }
    }
    due.swap(queue);
    TakeDueDelayed(due);
    return !std::exchange(quit, false);
  }

 private:
  void TakeDueDelayed(std::vector<Item>& due) REQUIRES(mutex) {
    if (delayed.empty()) return;
    const auto now = LoopClock::now();
    const auto count = static_cast<std::ptrdiff_t>(due.size());
    while (!delayed.empty() && delayed.front().due <= now) {
      std::pop_heap(delayed.begin(), delayed.end(), IsAfter);
      due.push_back(std::move(delayed.back()));
      delayed.pop_back();
    }
    std::inplace_merge(due.begin(), due.begin() + count, due.end(), IsBefore);
  }
};

namespace {

// The first thread that attached a loop.
struct MainThread {
  qor::Mutex mutex;
  std::thread::id id GUARDED_BY(mutex);
  std::weak_ptr<void> loop GUARDED_BY(mutex);
};

MainThread& GetMainThread() {
  static MainThread* const mainThread = new MainThread();
  return *mainThread;
}

thread_local std::weak_ptr<void> tCurrentLoop;

}  // namespace

MessageLoop::MessageLoop() : mContext(std::make_shared<Context>()) {}

MessageLoop::MessageLoop(std::shared_ptr<Context> context) : mContext(std::move(context)) {}

int32_t MessageLoop::AttachToCurrentThread() const {
  if (!tCurrentLoop.expired()) return 0;
  tCurrentLoop = mContext;
  MainThread& mainThread = GetMainThread();
  qor::MutexLock lock(mainThread.mutex);
  if (mainThread.id == std::thread::id()) mainThread.id = std::this_thread::get_id();
  if (mainThread.id == std::this_thread::get_id()) mainThread.loop = mContext;
  return 0;
}

int32_t MessageLoop::Run() const {
  std::vector<Item> due;
  for (bool goOn = true; goOn; due.clear()) {
    goOn = mContext->TakeDueWork(due);
    for (Item& item : due) RunWork(item.work);
  }
  return 0;
}

int32_t MessageLoop::PostWork(std::function<void()> work, uint64_t delay) const {
  const std::chrono::milliseconds wait(std::min(delay, kLongestDelay));
  {
    qor::MutexLock lock(mContext->mutex);
    if (mContext->closed) return 0;
    // The time is read under the lock, or two threads could queue in one order and be due in
    // another.
    std::vector<Item>& items = delay == 0 ? mContext->queue : mContext->delayed;
    items.push_back({LoopClock::now() + wait, mContext->nextNumber++, std::move(work)});
    if (delay != 0) std::push_heap(items.begin(), items.end(), IsAfter);
    mContext->posted = true;
  }
  mContext->changed.NotifyOne();  // outside the lock, or the loop would wake only to wait for it
  return 0;
}

int32_t MessageLoop::PostWork(const CompletionCallback& callback, uint64_t delay) const {
  auto pending = std::make_shared<PendingCallback>(callback);
  return PostWork([pending] { pending->Run(); }, delay);
}

int32_t MessageLoop::PostQuit(bool) const {
  qor::MutexLock lock(mContext->mutex);
  mContext->quit = true;
  mContext->changed.NotifyOne();
  return 0;
}

void MessageLoop::Close() const {
  std::vector<Item> dropped, delayed;  // outlive the lock: what they own may post again as it goes
  qor::MutexLock lock(mContext->mutex);
  mContext->closed = true;
  dropped.swap(mContext->queue);
  delayed.swap(mContext->delayed);
}

MessageLoop MessageLoop::GetCurrent() {
  const auto context = std::static_pointer_cast<Context>(tCurrentLoop.lock());
  return context ? MessageLoop(context) : MessageLoop();
}

MessageLoop MessageLoop::GetForMainThread() {
  MainThread& mainThread = GetMainThread();
  qor::MutexLock lock(mainThread.mutex);
  const auto context = std::static_pointer_cast<Context>(mainThread.loop.lock());
  return context ? MessageLoop(context) : MessageLoop();
}

bool MessageLoop::IsMainThread() {
  MainThread& mainThread = GetMainThread();
  qor::MutexLock lock(mainThread.mutex);
  return mainThread.id == std::this_thread::get_id();
}

int64_t OSGetTimeStamp() {
  return static_cast<int64_t>(qor::Clock::Seconds() * 1e6);
}

}  // namespace pp
