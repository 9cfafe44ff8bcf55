/*
 * Follows experiments from set-up to closing: who holds the attachment lock, which experiment
 * hears the devices, what a failed import gives back and what a closed experiment still does. The
 * last test covers the order in which PostWork runs tasks. SensorWorld and DeviceManager are
 * reached through Instance() and shared by the experiments, so opening, closing or importing one
 * affects the others.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <stdexcept>
#include <thread>

#include "src/collection/DeviceManager.h"
#include "src/sensors/SensorWorld.h"
#include "tests/collection/Client.h"
#include "tests/host/log_lines.h"
#include "tests/support/FakeDriver.h"
#include "tests/support/Sensors.h"

using testing::Contains;
using testing::HasSubstr;

namespace qor {
namespace {

TEST(AttachmentLock, IsHeldOnlyWhileADocumentIsSetUp) {
  Client client;
  const auto experiment = client.Factory().NewExperiment();
  const auto controller = experiment->GetController();

  struct End {
    const char* name;
    std::function<void()> run;
  };
  // The ways in which a set-up can end, each of which has to release the lock. Closing comes last
  // because the others still need the experiment open.
  const End ends[] = {
      {"finished",
       [&] { controller->FinishNewExperiment(experiment->GetId(), kQorUdmSessionNormal, {}); }},
      {"failed",
       [&] {
         // An experiment id of 0 makes finishing throw, and the lock must be released all the
         // same.
         EXPECT_THROW(controller->FinishNewExperiment(0, kQorUdmSessionNormal, {}),
                      std::runtime_error);
       }},
      {"abandoned", [&] { controller->AbandonNewExperiment(); }},
      {"closed", [&] { client.Factory().CloseExperiment(experiment); }},
  };
  for (const End& end : ends) {
    controller->PrepareNewExperiment({});
    // Preparing twice takes one ending to undo, so the lock is not counted.
    controller->PrepareNewExperiment({});
    std::promise<void> attached;
    // Stands for a device that is plugged in meanwhile. The promise is fulfilled once the thread
    // has the lock, so a future that is not ready means that it is still waiting.
    std::thread device([&attached] {
      const auto lock = SensorWorld::Instance()->LockAttachment();
      attached.set_value();
    });
    const auto result = attached.get_future();
    // The short wait has to run out, which shows that the thread is blocked. The long one below is
    // an upper limit for slow machines and normally ends at once.
    EXPECT_EQ(result.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    end.run();
    EXPECT_EQ(result.wait_for(std::chrono::seconds(10)), std::future_status::ready) << end.name;
    // The thread uses the promise by reference, so it has to end before the promise goes out of
    // scope.
    device.join();
  }
}

TEST(Observers, OfDevicesAreTheOpenExperiments) {
  Client client;
  const auto listener = [] { return DeviceManager::Instance()->GetDelegate(); };
  const auto isHeard = [&](const std::shared_ptr<Experiment>& experiment) {
    return listener() == experiment->GetController();
  };
  const auto first = client.StartExperiment();
  const auto second = client.StartExperiment();
  auto third = client.StartExperiment();
  EXPECT_TRUE(isHeard(third));
  // Closing an experiment that is not the listener leaves the listener as it is.
  client.Factory().CloseExperiment(first);
  EXPECT_TRUE(isHeard(third));
  // The text cannot be imported, and the attempt must not leave the devices with a half-made
  // experiment.
  EXPECT_THROW(client.Import("hello"), std::runtime_error);
  EXPECT_TRUE(isHeard(third));
  client.Factory().CloseExperiment(third);
  // The listener goes back to the latest experiment still open; the first was closed earlier.
  EXPECT_TRUE(isHeard(second));
  client.Factory().CloseExperiment(second);
  EXPECT_EQ(listener(), nullptr);
}

TEST(Devices, ComeBackFromAnImportThatFailsWhileItLoads) {
  Client client;
  SensorWorld& world = *SensorWorld::Instance();
  const auto driver = std::make_shared<FakeDriver>();
  const auto device = driver->MakeDevice("probe");
  // Adds a channel to the device and attaches a sensor there, as happens when hardware is plugged
  // in.
  const auto attach = [&](const char* name) {
    FakeChannel& channel = device->AddChannel();
    world.CreateAndAttachSensor(MakeEntry(name, name, MakeUnits({{"N", 1}})), 0, channel);
    return channel.GetSensor();
  };
  const auto experiment = client.StartExperiment("{}");
  experiment->GetController()->SetSensorAutoConnectDisabled(false);
  device->SetSourceId(1);
  const auto sensor = attach("Force");
  const Sensor::Record record = sensor->GetRecord();
  const auto hasColumn = [&](const std::shared_ptr<Sensor>& wanted) {
    return experiment->GetDataWorld().GetLatestStoreCollection()->GetSensorStore(*wanted) !=
           nullptr;
  };
  ASSERT_TRUE(hasColumn(sensor));

  std::shared_ptr<Sensor> latecomer;
  // Runs on the client's messages during the import and waits until the devices have passed to the
  // new experiment. It then attaches a second sensor and breaks the load. With latecomer set,
  // further messages sent while the import is undone pass through.
  client.OnNotification([&](const pp::VarDictionary&) {
    if (latecomer || ExperimentFactory::FindDeviceExperiment() == experiment) return;
    // The record differs from the one noted earlier because the sensor now belongs to the import.
    EXPECT_NE(sensor->GetRecord(), record);
    latecomer = attach("Light");
    throw std::runtime_error("broken");
  });
  EXPECT_THROW(client.Import(Export(*experiment)), std::runtime_error);
  // The callback refers to local variables, so it is removed before they go.
  client.OnNotification(nullptr);
  EXPECT_EQ(ExperimentFactory::FindDeviceExperiment(), experiment);
  EXPECT_EQ(sensor->GetRecord(), record);
  ASSERT_TRUE(latecomer);
  // This sensor was attached while the import had the devices, yet it has to end up with the
  // original experiment, including a column there.
  EXPECT_EQ(latecomer->GetRecord().documentId, experiment->GetId());
  EXPECT_TRUE(hasColumn(sensor));
  EXPECT_TRUE(hasColumn(latecomer));
  // The sensor world outlasts this test, so its sensors are cleared for the next one.
  world.Uninit();
}

TEST(Controller, TellsNothingMoreOnceItsExperimentIsClosed) {
  Client client;
  const auto experiment = client.StartExperiment();
  const auto controller = experiment->GetController();
  // Fetched while the experiment is open, because GetStoreCollection returns null once it is
  // closed. The shared pointers keep the objects alive for the late calls below.
  const auto dataSet = experiment->GetDataWorld().GetLatestStoreCollection();
  const uint32_t columnId = dataSet->GetColumnIdAtPosition(0);
  client.Factory().CloseExperiment(experiment);
  // Drops the messages of the closing itself; from here on there should be none.
  client.Take();
  EXPECT_EQ(controller->GetStoreCollection(), nullptr);
  // What was under way when it closed.
  controller->UpdateDataForColumn(dataSet->GetDataStore(columnId), 0, 1);
  controller->FlushDirtyRows();
  controller->FlushRows();
  experiment->GetDataWorld().UpdateData(columnId, {{0, pp::Var(1)}}, false);
  experiment->GetDataWorld().UnstrikeAllRows();
  EXPECT_EQ(controller->CreateNewDataColumn(Json("{}")), 0u);
  EXPECT_TRUE(client.Take().empty());
}

TEST(Controller, SetsASharedExperimentUpFromItsSource) {
  Client client;
  const auto experiment = client.StartExperiment(
      R"({"sessionType": "DataRelay", "empty": true, "sourceName": "lab", "sourceURI": "http://a"})");
  EXPECT_EQ(experiment->GetDataWorld().GetLatestStoreCollection(), nullptr);
  _QorUdmSourceInfo source;
  ASSERT_TRUE(qor_udm_source_get_info(experiment->GetId(),
                                      qor_udm_source_get_nth(experiment->GetId(), 0), &source));
  EXPECT_EQ(source.type, kQorUdmSourceDataRelay);
  EXPECT_STREQ(source.relay_name, "lab");
  EXPECT_STREQ(source.relay_address, "http://a");
  // Comes after the comparisons, which still read the strings in source.
  qor_udm_source_info_destroy(&source);
}

TEST(PostWork, RunsAtOnceOnItsOwnLoop) {
  const Client client;
  const pp::MessageLoop loop = pp::MessageLoop::GetCurrent();
  std::string order;
  // Posted from the loop's own thread, the task runs inside the call, so "a" is there before the
  // thread starts.
  PostWork(loop, [&] { order += "a"; });
  // From another thread the tasks are just queued. After the join, "b" is appended first, and
  // RunWork then adds "c" and "d", giving "abcd".
  std::thread([&] {
    PostWork(loop, [&] { order += "c"; });
    // The exception is logged and does not keep the task behind it from running.
    PostWork(loop, [] { throw std::runtime_error("broken"); });
    PostWork(loop, [&] { order += "d"; });
  }).join();
  order += "b";
  LogLines log;
  client.RunWork();
  EXPECT_EQ(order, "abcd");
  EXPECT_THAT(log.Take(), Contains(HasSubstr("PostWork task threw an exception: broken")));
}

}  // namespace
}  // namespace qor
