#include "src/host/MessageLoop.h"

#include <thread>
#include <utility>

#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/platform/Mutex.h"
#include "src/platform/SerialQueue.h"

namespace pp {
namespace {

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

void LogException(const char* what) {
  if (what) {
    qor::Log(qor::LogLevel::kError, "Work on a message loop threw an exception: %s", what);
  } else {
    qor::Log(qor::LogLevel::kError, "Work on a message loop threw an exception");
  }
}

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

// A test that holds the time must not stop the loops. Requests come in bursts: to look a few more
// times spares the host's thread from waking the loop for each of them.
struct MessageLoop::Context {
  qor::SerialQueue queue{
      {.time = qor::SerialQueue::Time::kReal, .looksBeforeSleep = 10, .onException = LogException}};
};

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
  mContext->queue.Run();
  return 0;
}

int32_t MessageLoop::PostWork(std::function<void()> work, uint64_t delay) const {
  mContext->queue.Post(std::move(work), delay);
  return 0;
}

int32_t MessageLoop::PostWork(const CompletionCallback& callback, uint64_t delay) const {
  auto pending = std::make_shared<PendingCallback>(callback);
  return PostWork([pending] { pending->Run(); }, delay);
}

int32_t MessageLoop::PostQuit(bool) const {
  mContext->queue.Quit();
  return 0;
}

void MessageLoop::Close() const {
  mContext->queue.Close();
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
