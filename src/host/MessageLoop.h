#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace pp {

// A plain function with its data. A loop calls it exactly once: with result 0 when its turn comes,
// or with kAborted when the loop ends first; it then only releases its data.
class CompletionCallback {
 public:
  using Function = void (*)(void* userData, int32_t result);
  static constexpr int32_t kAborted = -1;

  CompletionCallback() = default;
  CompletionCallback(Function function, void* userData)
      : mFunction(function), mUserData(userData) {}
  void Run(int32_t result) const {
    if (mFunction) mFunction(mUserData, result);
  }

 private:
  Function mFunction = nullptr;
  void* mUserData = nullptr;
};

// A queue of work that one thread runs, item after item. This is a handle: copies name the same
// loop, which lives as long as one of them. Work is posted from any thread.
// Items that are due together run in the order in which they were posted. An exception that leaves
// an item is logged and goes no further.
class MessageLoop {
 public:
  MessageLoop();
  MessageLoop(const MessageLoop&) = default;
  MessageLoop& operator=(const MessageLoop&) = default;

  // Makes this the calling thread's loop, unless the thread has a living one already. Returns 0.
  int32_t AttachToCurrentThread() const;

  // Runs work on the calling thread until PostQuit; a quit that came earlier counts. What is due
  // when the quit is seen still runs; the rest waits for the next Run. Returns 0.
  int32_t Run() const;

  // Runs the work after `delay` milliseconds. The loop owns it until then and destroys it
  // afterwards, so it must own in turn whatever it uses. Returns 0.
  int32_t PostWork(std::function<void()> work, uint64_t delay = 0) const;
  int32_t PostWork(const CompletionCallback& callback, uint64_t delay = 0) const;

  int32_t PostQuit(bool flag = true) const;

  // Drops all work that waits and whatever is posted later. For the owner of the loop's thread,
  // once it has ended: work may hold objects that hold the loop, and none of them would ever go.
  void Close() const;

  // The calling thread's loop, or a new one of its own that nothing runs.
  static MessageLoop GetCurrent();

  bool operator==(const MessageLoop& other) const { return mContext == other.mContext; }

  // ---- offered, but not called here

  // GetCurrent for the first thread that ever attached a loop.
  static MessageLoop GetForMainThread();
  static bool IsMainThread();

 private:
  struct Context;
  explicit MessageLoop(std::shared_ptr<Context> context);

  std::shared_ptr<Context> mContext;
};

// Microseconds of a steady clock.
int64_t OSGetTimeStamp();

}  // namespace pp
