#include "src/platform/SerialQueue.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <thread>
#include <utility>

#include "src/platform/Clock.h"

namespace qor {
namespace {

using Seconds = std::chrono::duration<double>;

constexpr uint64_t kLongestDelay = uint64_t{10} * 365 * 24 * 3600 * 1000;  // ten years

}  // namespace

void SerialQueue::Post(std::function<void()> work, uint64_t delay) {
  const double wait = static_cast<double>(std::min(delay, kLongestDelay)) / 1000;
  {
    MutexLock lock(mMutex);
    if (mClosed) return;
    // The time is read under the lock, or two threads could queue in one order and be due in
    // another.
    std::vector<Item>& items = delay == 0 ? mReady : mDelayed;
    items.push_back({Now() + wait, mNextNumber++, std::move(work)});
    if (delay != 0) std::push_heap(items.begin(), items.end(), std::greater<>());
    mPosted = true;
  }
  mChanged.NotifyOne();  // outside the lock, or the thread would wake only to wait for it
}

void SerialQueue::Run() {
  std::vector<Item> due;
  for (bool goOn = true; goOn; due.clear()) {
    goOn = TakeDueWork(due);
    for (Item& item : due) RunWork(item.work);
  }
}

void SerialQueue::Quit() {
  MutexLock lock(mMutex);
  mQuit = true;
  mChanged.NotifyOne();
}

void SerialQueue::Close() {
  std::vector<Item> ready, delayed;  // outlive the lock: what they own may post again as it goes
  MutexLock lock(mMutex);
  mClosed = true;
  ready.swap(mReady);
  delayed.swap(mDelayed);
}

double SerialQueue::Now() const {
  if (mOptions.time == Time::kClock) return Clock::Seconds();
  return Seconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void SerialQueue::WaitUntil(MutexLock& lock, double time) {
  if (mOptions.time == Time::kClock) {
    mChanged.WaitUntil(lock, Deadline::At(time));
  } else {
    mChanged.WaitFor(lock, Seconds(time - Now()));
  }
}

// Waits until work is due or the queue shall end, and moves the due work out in its order. False
// when this was the last pass.
bool SerialQueue::TakeDueWork(std::vector<Item>& due) {
  for (int i = 0; i < mOptions.looksBeforeSleep && !mPosted.exchange(false); ++i)
    std::this_thread::yield();

  MutexLock lock(mMutex);
  while (!mQuit && mReady.empty() && (mDelayed.empty() || mDelayed.front().due > Now())) {
    if (mDelayed.empty()) {
      mChanged.Wait(lock);
    } else {
      WaitUntil(lock, mDelayed.front().due);
    }
  }
  due.swap(mReady);
  TakeDueDelayed(due);
  return !std::exchange(mQuit, false);
}

void SerialQueue::TakeDueDelayed(std::vector<Item>& due) {
  if (mDelayed.empty()) return;
  const double now = Now();
  const auto count = static_cast<std::ptrdiff_t>(due.size());
  while (!mDelayed.empty() && mDelayed.front().due <= now) {
    std::pop_heap(mDelayed.begin(), mDelayed.end(), std::greater<>());
    due.push_back(std::move(mDelayed.back()));
    mDelayed.pop_back();
  }
  std::inplace_merge(due.begin(), due.begin() + count, due.end());
}

void SerialQueue::RunWork(std::function<void()>& work) const {
  try {
    work();
    work = nullptr;  // what it owns goes before the next item runs
  } catch (const std::exception& e) {
    if (mOptions.onException) mOptions.onException(e.what());
  } catch (...) {
    if (mOptions.onException) mOptions.onException(nullptr);
  }
}

}  // namespace qor
