// The threads of devices neither hold the module up nor outlast it.

#include <gtest/gtest.h>

#include <memory>

#include "src/sensors/SensorWorld.h"
#include "tests/module/Session.h"
#include "tests/support/CountThreads.h"
#include "tests/support/FakeDriver.h"
#include "tests/support/Repetitions.h"
#include "tests/support/Sensors.h"

namespace qor {
namespace {

std::shared_ptr<FakeDevice> MakeProbe(const std::shared_ptr<FakeDriver>& driver) {
  SensorWorld::Instance()->AddDriver(driver);
  const auto device = driver->MakeDevice("probe");
  device->AddChannel(MakeEntry("V", "Potential", MakeUnits({{"V", 1}}))).SetLiveReading(1);
  return device;
}

TEST(DeviceThreads, AnnounceASensorWhoseSourceIdNeverComes) {
  Session session;
  const auto driver = std::make_shared<FakeDriver>();
  const auto device = MakeProbe(driver);
  ASSERT_TRUE(device->Connect(true));  // no search has found it, so nobody gives it a source
  session.WaitFor("sensor-online");
  EXPECT_EQ(device->GetSourceId(), 0u);

  const int first = session.GetExperimentId();
  EXPECT_NE(session.Open(), first);
}

TEST(DeviceThreads, EndWithUninitAndWithShutdown) {
  Session().Shutdown();  // a sanitizer starts a thread of its own with the first of ours
  const long threads = CountThreads();
  for (int round = 0; round < Repetitions(12, 200); ++round) {
    Session session;
    const auto driver = std::make_shared<FakeDriver>();
    const auto device = MakeProbe(driver);
    driver->Plug(device);
    // While it connects, while it queries, and while it measures.
    ASSERT_TRUE(driver->WaitFor("ConnectDevice"));
    if (round % 3 > 0) session.WaitFor("sensor-ready");
    if (round % 3 > 1) session.Call("start-measurements");

    if (round % 2) {
      session.Call("uninit");
    } else {
      session.Shutdown();
    }
    ASSERT_EQ(device->GetState(), DeviceState::DISCONNECTED) << round;
    ASSERT_EQ(driver->Count("DisconnectDevice"), driver->Count("ConnectDevice"));
  }
  EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; }));
}

}  // namespace
}  // namespace qor
