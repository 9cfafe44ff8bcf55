#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <vector>

#include "src/platform/Mutex.h"

namespace qor {

// Work that one thread runs, item after item. Any thread may post. Items that are due together run
// in the order in which they were posted.
class SerialQueue {
 public:
  enum class Time {
    kReal,   // goes on whatever a test does to Clock
    kClock,  // Clock's time
  };

  struct Options {
    Time time = Time::kReal;

    // How often the thread looks for more work before it sleeps. Where work comes in bursts that
    // costs less than being woken for each item.
    int looksBeforeSleep = 0;

    // Is told of an exception that left an item; `what` is null unless it is a std::exception.
    void (*onException)(const char* what) = nullptr;
  };

  explicit SerialQueue(Options options) : mOptions(options) {}

  // Runs the work after `delay` milliseconds. The queue owns it until then and destroys it
  // afterwards, so it must own in turn whatever it uses.
  void Post(std::function<void()> work, uint64_t delay = 0) EXCLUDES(mMutex);

  // Runs work on the calling thread until Quit; a quit that came earlier counts. What is due when
  // the quit is seen still runs; the rest waits for the next Run.
  void Run() EXCLUDES(mMutex);
  void Quit() EXCLUDES(mMutex);

  // Drops all work that waits and whatever is posted later. For the owner of the queue's thread,
  // once it has ended: work may hold objects that hold the queue, and none of them would ever go.
  void Close() EXCLUDES(mMutex);

 private:
  struct Item {
    double due;  // seconds
    uint64_t number;
    std::function<void()> work;

    bool operator<(const Item& other) const {
      return due != other.due ? due < other.due : number < other.number;
    }
    bool operator>(const Item& other) const { return other < *this; }
  };

  double Now() const;
  void WaitUntil(MutexLock& lock, double time) REQUIRES(mMutex);
  bool TakeDueWork(std::vector<Item>& due) EXCLUDES(mMutex);
  void TakeDueDelayed(std::vector<Item>& due) REQUIRES(mMutex);
  void RunWork(std::function<void()>& work) const;

  const Options mOptions;
  Mutex mMutex;
  Condition mChanged;
  std::vector<Item> mReady GUARDED_BY(mMutex);    // posted without delay, in their order
  std::vector<Item> mDelayed GUARDED_BY(mMutex);  // a heap with the earliest on top
  uint64_t mNextNumber GUARDED_BY(mMutex) = 0;
  bool mQuit GUARDED_BY(mMutex) = false;
  bool mClosed GUARDED_BY(mMutex) = false;
  std::atomic<bool> mPosted = false;  // since the last look
};

}  // namespace qor
