/*
 * Exercises a lock that belongs to a thread and two kinds of restartable threads. Ownership is
 * probed from freshly started threads, because the owner itself may lock again. The thread tests
 * record what ran in plain variables and read them once the thread has been stopped or destroyed,
 * so they rely on both waiting for its end.
 */
#include <gmock/gmock.h>

#include <future>
#include <stdexcept>

#include "src/sdk_shared/OwnedLock.h"
#include "src/sdk_shared/Threads.h"
#include "tests/support/ConsoleLines.h"

namespace sdk_shared {
namespace {

using testing::ElementsAre;

template <class Function>
auto OnAnotherThread(Function function) {
  return std::async(std::launch::async, function).get();
}

TEST(OwnedLock, ChangesHandsOnlyWhenEveryHoldIsGivenBack) {
  OwnedLock lock;
  const auto isFree = [&] { return OnAnotherThread([&] { return !!OwnedLockHold(lock, 1); }); };
  ASSERT_TRUE(lock.TryLock(0));
  ASSERT_TRUE(lock.TryLock(0));
  // Only the owner may give a hold back, so this leaves both holds in place.
  EXPECT_FALSE(OnAnotherThread([&] { return lock.Unlock(); }));
  EXPECT_TRUE(lock.Unlock());
  EXPECT_FALSE(isFree());

  // The long wait can succeed only after the second hold is given back below.
  auto waiter = std::async(std::launch::async, [&] { return lock.TryLock(600000); });
  EXPECT_TRUE(lock.Unlock());
  EXPECT_TRUE(waiter.get());
  // The waiter has ended with it, and no new thread may be taken for that one.
  EXPECT_FALSE(isFree());
  EXPECT_FALSE(lock.Unlock());
}

TEST(Threads, StoppingEndsAPauseAndTheThreadCanStartAgain) {
  std::vector<std::pair<bool, int>> runs;
  GLiteThread thread("test", [&] {
    runs.emplace_back(PauseUnlessStopped(600000), GThread::OSGetCurrentThreadPriority());
  });
  // Stopping a thread that was never started must do nothing.
  thread.OSStopThread();
  for (const int priority : {4, 0}) {
    EXPECT_TRUE(thread.OSStartThread(priority));
    // The first start is still in its long pause, so a second one is refused.
    EXPECT_FALSE(thread.OSStartThread(1));
    thread.OSStopThread();
  }
  EXPECT_THAT(runs, ElementsAre(std::pair(false, 4), std::pair(false, 0)));
}

TEST(Threads, AnExceptionEndsOnlyItsThread) {
  qor::testing::ConsoleLines console;
  GLiteThread("test", [] { throw std::runtime_error("broken"); }).OSStartThread(1);
  EXPECT_THAT(console.Take(), ElementsAre("*** An exception ended test: broken"));
}

TEST(Threads, AWorkerRepeatsUntilItsWorkSaysSo) {
  qor::testing::ConsoleLines console;
  const auto run = [](bool starts, bool oneShot) {
    std::string steps;
    std::promise<void> ended;
    GThread thread("test",
                   {.work = [&] { return (steps += 'w').size() < 4 ? 0 : -1; },
                    .start = [&] { return steps += 's', starts; },
                    .end = [&] { return steps += 'e', ended.set_value(), true; }},
                   oneShot);
    thread.OSStartThread(1);
    // Stopping earlier could cut the repetitions short. A refused start never reaches the end
    // step, so waiting for it would hang.
    if (starts) ended.get_future().wait();
    thread.OSStopThread();
    return steps;
  };
  EXPECT_EQ(run(true, true), "swe");
  EXPECT_EQ(run(true, false), "swwwe");
  EXPECT_THAT(console.Take(), ElementsAre("*** GQORThread::Main() exited with status -1"));
  EXPECT_EQ(run(false, false), "s");
}

}  // namespace
}  // namespace sdk_shared
