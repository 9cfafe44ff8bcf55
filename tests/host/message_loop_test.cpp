/*
 * Checks the order in which a loop runs its work, how quitting and delays fit into it, and what
 * becomes of work that is still queued at the end. The first tests post everything and then call
 * Run on the test's own thread; the later ones hand their work to a LoopThread.
 */
#include "src/host/MessageLoop.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <memory>
#include <stdexcept>
#include <thread>

#include "src/host/LoopThread.h"

using pp::LoopThread;
using pp::MessageLoop;

TEST(MessageLoop, RunsWorkInTheOrderOfPosting) {
  const MessageLoop loop;
  std::string order;
  const auto add = [&](char name) { return [&order, name] { order += name; }; };
  loop.PostWork(add('a'));
  // While b runs, the failing item and c are still queued, so d and the quit line up behind them.
  // The exception must not leave Run, or c and d would be lost.
  loop.PostWork([&] {
    order += 'b';
    loop.PostWork(add('d'));
    loop.PostQuit();
  });
  loop.PostWork([] { throw std::runtime_error("an item that fails"); });
  loop.PostWork(add('c'));
  loop.Run();
  EXPECT_EQ(order, "abcd");
}

TEST(MessageLoop, RunsWhatWasDueEarlierFirst) {
  const MessageLoop loop;
  std::string order;
  const auto add = [&](char name) { return [&order, name] { order += name; }; };
  loop.PostWork(add('a'), 1);
  loop.PostWork(add('b'), 1);
  // After 2 ms both delays of 1 ms are over, so a and b were due before c is even posted.
  std::this_thread::sleep_for(std::chrono::milliseconds(2));
  loop.PostWork(add('c'));
  loop.PostQuit();
  loop.Run();
  EXPECT_EQ(order, "abc");
}

TEST(MessageLoop, AQuitBeforeTheRunEndsIt) {
  const MessageLoop loop;
  bool due = false, later = false;
  loop.PostWork([&] { due = true; });
  loop.PostWork([&] { later = true; }, 60'000);
  loop.PostQuit();
  loop.Run();
  EXPECT_TRUE(due);
  EXPECT_FALSE(later);
}

TEST(MessageLoop, WakesWhenADelayedItemIsDue) {
  using Clock = std::chrono::steady_clock;
  LoopThread thread("test loop");
  thread.Start();
  // Waits until the thread is up, so its start isn't measured.
  thread.WaitForPostedWork();
  // The best of a few tries: a busy machine may be late, the loop itself must not be.
  auto shortest = Clock::duration::max();
  for (int i = 0; i < 5; ++i) {
    std::promise<void> ran;
    const auto start = Clock::now();
    thread.GetLoop().PostWork([&] { ran.set_value(); }, 20);
    ran.get_future().wait();
    shortest = std::min(shortest, Clock::now() - start);
  }
  EXPECT_GE(shortest, std::chrono::milliseconds(20));
  EXPECT_LT(shortest, std::chrono::milliseconds(100));
}

TEST(MessageLoop, DropsWorkThatNeverRuns) {
  const auto owned = std::make_shared<int>();
  int32_t result = 0;
  {
    LoopThread thread("test loop");
    thread.Start();
    // Work that holds its own loop would keep it alive for ever.
    thread.GetLoop().PostWork([owned, loop = thread.GetLoop()] {}, 60'000);
    // The callback is dropped with the loop, yet still called with kAborted, which is what changes
    // result from 0.
    thread.GetLoop().PostWork(
        pp::CompletionCallback([](void* data, int32_t r) { *static_cast<int32_t*>(data) = r; },
                               &result),
        60'000);
  }
  EXPECT_EQ(owned.use_count(), 1);
  EXPECT_EQ(result, pp::CompletionCallback::kAborted);
}

TEST(MessageLoop, KnowsTheLoopOfAThread) {
  // The test's thread has no loop, and a null loop is not equal even to another null loop.
  EXPECT_FALSE(MessageLoop::GetCurrent() == MessageLoop::GetCurrent());
  LoopThread thread("test loop");
  thread.Start();
  std::promise<bool> same;
  thread.GetLoop().PostWork([&] {
    MessageLoop().AttachToCurrentThread();  // the first one stays
    same.set_value(MessageLoop::GetCurrent() == thread.GetLoop());
  });
  EXPECT_TRUE(same.get_future().get());
  EXPECT_FALSE(MessageLoop::IsMainThread());
}
