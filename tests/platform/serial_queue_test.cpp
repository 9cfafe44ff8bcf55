/*
 * A queue set to the test's clock runs its tasks in order of due time as that clock is advanced,
 * while a queue on the default time ignores it.
 */
#include "src/platform/SerialQueue.h"

#include <gtest/gtest.h>

#include <string>

#include "src/platform/Clock.h"

namespace qor {
namespace {

// Runs what is due now.
void RunDue(SerialQueue& queue) {
  queue.Quit();
  queue.Run();
}

TEST(SerialQueue, GoesByTheTimeThatItWasGiven) {
  Clock::Hold(1000);
  SerialQueue settable({.time = SerialQueue::Time::kClock}), real({});
  std::string done;
  settable.Post([&] { done += "late "; }, 2'000'000);
  settable.Post([&] { done += "early "; }, 1'000'000);
  settable.Post([&] { done += "now "; });
  real.Post([&] { done += "real "; }, 1'000'000);

  Clock::Advance(999);
  RunDue(settable);
  EXPECT_EQ(done, "now ");

  // The clock has now moved by 2999 in all, so both delays are over, and "last" still comes after
  // them.
  Clock::Advance(2000);
  settable.Post([&] { done += "last "; });
  RunDue(settable);
  RunDue(real);
  EXPECT_EQ(done, "now early late last ");
  Clock::Release();
}

}  // namespace
}  // namespace qor
