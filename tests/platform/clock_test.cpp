/*
 * Holds, advances and hurries the clock, and checks that waits, sleeps and deadlines follow it
 * instead of real time.
 */
#include "src/platform/Clock.h"

#include <gtest/gtest.h>

#include <future>
#include <limits>

#include "src/platform/Mutex.h"

namespace qor {
namespace {

class SetClock : public testing::Test {
 protected:
  // The clock is shared by the whole process, so it is released even after a failed assertion.
  ~SetClock() override { Clock::Release(); }
};

TEST_F(SetClock, EndsAWaitWhenItIsMovedToTheDeadline) {
  Clock::Hold(100);
  const auto deadline = Deadline::In(3600);
  auto woken = std::async(std::launch::async, [deadline] {
    Mutex mutex;
    Condition never;
    MutexLock lock(mutex);
    while (never.WaitUntil(lock, deadline)) continue;
    return Clock::Seconds();
  });
  // The deadline is 100 + 3600 = 3700. This stops at 3699, so the waiter must still sleep; one
  // more second wakes it.
  Clock::Advance(3599);
  EXPECT_EQ(woken.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
  Clock::Advance(1);
  EXPECT_EQ(woken.get(), 3700);
}

TEST_F(SetClock, GoesOnFromWhereItWasWhenHurried) {
  const double steady = Clock::Seconds(), epoch = Clock::SecondsSinceEpoch();
  Clock::Hurry(1e6);
  Clock::Sleep(3600);
  Clock::Hurry(0);
  EXPECT_GE(Clock::Seconds() - steady, 3600);
  EXPECT_NEAR(Clock::SecondsSinceEpoch() - epoch, Clock::Seconds() - steady, 1);
}

TEST(Deadline, IsPassedWithoutANumberAndNeverAtInfinity) {
  // Not a number counts as already passed, so such a wait cannot last for ever.
  EXPECT_TRUE(Deadline::In(std::numeric_limits<double>::quiet_NaN()).HasPassed());
  const auto never = Deadline::In(std::numeric_limits<double>::infinity());
  EXPECT_FALSE(never.HasPassed());
  EXPECT_GT(never.Nap(), std::chrono::seconds(1));
}

}  // namespace
}  // namespace qor
