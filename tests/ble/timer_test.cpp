/*
 * Checks that timers on the central's queue repeat, can be restarted by their owner, and survive
 * being stopped or destroyed from within their own callback.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GQORSimpleTimer.h"
#include "tests/ble/RadioTest.h"

namespace qor::testing {
namespace {

using Timers = FrameworkTest;

TEST_F(Timers, RepeatUntilTheirOwnerStopsThemAndCanStartAgain) {
  struct Counter : GQORSimpleTimerClient {
    void TimerFired(GQORSimpleTimer*, void* context) override { ++*static_cast<int*>(context); }
  } counter;
  int count = 0;
  GQORSimpleTimer timer(central->Queue(), &counter, &count);
  timer.OSStart(1000);
  // Starting a running timer changes nothing: with an interval of 1 the count would not be 0 after
  // half a second.
  timer.OSStart(1);
  Pass(0.5);
  EXPECT_EQ(count, 0);
  Pass(0.5);
  Pass(1);
  EXPECT_EQ(count, 2);

  timer.OSStop();
  timer.OSStart(5000);
  Pass(4);
  EXPECT_EQ(count, 2);
  Pass(1);
  EXPECT_EQ(count, 3);
}

TEST_F(Timers, MayBeStoppedForGoodOrDestroyedInsideTheirCall) {
  int stoppedCalls = 0, destroyedCalls = 0;
  std::unique_ptr<GQORFunctionTimer> stopped, destroyed;
  stopped = std::make_unique<GQORFunctionTimer>(central->Queue(), [&] {
    stopped->OSStop();
    ++stoppedCalls;
  });
  destroyed = std::make_unique<GQORFunctionTimer>(central->Queue(), [&] {
    // The callback goes on after destroying its own timer, so the function and its captures must
    // outlive that timer until the call returns.
    destroyed.reset();
    ++destroyedCalls;
  });
  stopped->OSStart(0);
  destroyed->OSStart(0);
  Pass(1);
  // Once stopped inside its call, this timer ignores a new start, unlike the one above.
  stopped->OSStart(0);
  Pass(1);
  EXPECT_EQ(stoppedCalls, 1);
  EXPECT_EQ(destroyedCalls, 1);
}

}  // namespace
}  // namespace qor::testing
