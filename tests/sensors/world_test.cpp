/*
 * Checks how the world starts its drivers, announces sensors and runs collections on several
 * devices. The observer turns what the world reports into short notes, and Take() hands them over
 * and empties the list, so a test compares just what happened since the last call. Where devices
 * connect by themselves they work on threads of their own, so such tests wait with Eventually
 * instead of looking once.
 */
#include <gmock/gmock.h>

#include <set>
#include <thread>

#include "tests/sensors/World.h"
#include "tests/support/Repetitions.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace qor {
namespace {

// Writes +name on Init and -name on Uninit into a string that the drivers of a test share, so the
// order across drivers can be read off. The string is held by reference and must outlive the last
// Uninit.
struct NotingDriver : FakeDriver {
  NotingDriver(std::string& notes, const char* name, bool starts)
      : notes(notes), name(name), starts(starts) {}
  bool Init() override {
    notes += "+" + name;
    return starts;
  }
  void Uninit() override { notes += "-" + name; }

  std::string& notes;
  const std::string name;
  const bool starts;
};

TEST_F(World, ADriverThatFailsStopsThoseBeforeIt) {
  world.Uninit();
  std::string notes;
  EXPECT_FALSE(world.Init({}, {std::make_shared<NotingDriver>(notes, "a", true),
                               std::make_shared<NotingDriver>(notes, "b", false),
                               std::make_shared<NotingDriver>(notes, "c", true)}));
  world.Uninit();
  // Once b has failed, c isn't started at all, and b is stopped too although its Init returned
  // false. Init and Uninit together stop a and b once, not twice.
  EXPECT_EQ(notes, "+a+b-a-b");
  EXPECT_FALSE(world.StartBluetoothDiscovery());
  EXPECT_EQ(world.AddSoft2Device("HXL-TMP"), "");
}

TEST_F(World, ASensorIsAnnouncedWithItsRecordAndLeavesOnce) {
  const auto device = AddDevice();
  device->AddChannel();
  FakeChannel& channel = device->AddChannel();
  // Runs in the middle of the announcement, when the sensor's id and its place in the world must
  // already be there. The exception must not reach the world's own work: the note "online Force"
  // still follows.
  observer->onAdded = [&](Sensor& sensor) {
    EXPECT_NE(sensor.GetId(), 0u);
    EXPECT_EQ(world.GetSensorById(sensor.GetId()).get(), &sensor);  // a quick client may ask
    throw std::runtime_error("an observer's own trouble");
  };
  const auto sensor = Attach(channel, force);
  EXPECT_THAT(observer->Take(), ElementsAre("added Force", "online Force"));
  EXPECT_EQ(world.GetSensorByAutoId(7), sensor);
  const Record record = RecordOf(*sensor);
  EXPECT_STREQ(record->id_name, "FOR");
  EXPECT_EQ(record->channel, 2u);
  EXPECT_EQ(record->source_id, device->GetSourceId());
  EXPECT_EQ(record->calibration_equation_type, 1u);
  EXPECT_THAT(std::vector(record->coefficients, record->coefficients + record->coefficient_count),
              ElementsAre(0, 1));

  channel.DetachSensor();
  EXPECT_FALSE(world.RemoveSensor(sensor));
  EXPECT_THAT(observer->Take(), ElementsAre("removed Force"));
  EXPECT_THAT(world.GetSensors(), IsEmpty());
}

TEST_F(World, ASensorThatLeavesWhileItIsAnnouncedIsNotLeftBehind) {
  FakeChannel& channel = AddDevice()->AddChannel();
  // The sensor goes while the world is still announcing it, so no "online" note may follow.
  observer->onAdded = [&](Sensor&) { channel.DetachSensor(); };
  Attach(channel, force);
  EXPECT_THAT(observer->Take(), ElementsAre("added Force", "removed Force"));
  EXPECT_THAT(world.GetSensors(), IsEmpty());
}

TEST_F(World, WithoutAnExperimentASensorWaitsForItsId) {
  FakeChannel& channel = AddDevice()->AddChannel();
  host->document = 0;
  const auto sensor = Attach(channel, force);
  EXPECT_EQ(sensor->GetId(), 0u);
  EXPECT_TRUE(world.SetupDocument(OpenDocument()));
  EXPECT_STREQ(RecordOf(*sensor)->id_name, "FOR");
  // Without a document the sensor wasn't announced as added; the one note is its change from id 0.
  EXPECT_THAT(observer->Take(), ElementsAre("Force was 0"));
}

TEST_F(World, EqualSensorsThatArriveAtOnceTakeDifferentRecords) {
  world.SetSensorAutoConnectDisabled(false);
  const SensorWorld::Devices devices = {AddDevice("a"), AddDevice("b"), AddDevice("c")};
  for (const auto& device : devices) static_cast<FakeDevice&>(*device).AddChannel(force);
  // Lets the threads of the other devices step in between, where two equal sensors could pick the
  // same record.
  observer->onAdded = [](Sensor&) { std::this_thread::yield(); };
  for (int round = 0; round < Repetitions(5, 200); ++round) {
    for (const auto& device : devices) device->Connect(false);
    ASSERT_TRUE(Eventually([&] { return world.GetSensors().size() == 3; }));
    std::set<uint32_t> ids;
    for (const auto& sensor : world.GetSensors()) ids.insert(sensor->GetId());
    EXPECT_EQ(ids.size(), 3u);
    // Still 3 in later rounds, so sensors that come back don't pile up records.
    EXPECT_EQ(qor_udm_sensor_count(Document()), 3u);
    for (const auto& device : devices) device->Disconnect(true);
  }
}

TEST_F(World, ADeviceThatWaitsForTheAttachmentLockCanBeDisconnected) {
  world.SetSensorAutoConnectDisabled(false);
  const auto device = AddDevice();
  FakeChannel& channel = device->AddChannel(force);
  const auto lock = world.LockAttachment();
  device->Connect(true);
  // By now the device's thread has made the sensor and needs the lock that this test holds to its
  // end. Disconnect has to return even so, and the sensor must leave neither a note nor a record.
  ASSERT_TRUE(Eventually([&] { return channel.GetSensor() != nullptr; }));
  EXPECT_TRUE(device->Disconnect(true));
  EXPECT_THAT(observer->Take(), IsEmpty());
  EXPECT_EQ(qor_udm_sensor_count(Document()), 0u);
}

TEST_F(World, ASpectrumModeWaitsForASensor) {
  world.QueueSpectrumDataModeFromCalibration("SPEC_Intensity");
  // This names no spectrum mode, so the intensity queued before it stays.
  world.QueueSpectrumDataModeFromCalibration("temperature");
  // With no sensor there yet, the device is updated only when one is attached below, between the
  // notes "added" and "online".
  world.ApplySpectrumDataMode();
  EXPECT_EQ(world.GetSpectrumDataMode(), SpectrumDataMode::kIntensity);
  Attach(AddDevice()->AddChannel(), force);
  EXPECT_THAT(observer->Take(), ElementsAre("added Force", "updated dev", "online Force"));

  world.SetSpectrumDataMode(SpectrumDataMode::kIntensity, false);
  world.ApplySpectrumDataMode();
  EXPECT_THAT(observer->Take(), IsEmpty());
  world.SetSpectrumDataMode(SpectrumDataMode::kAbsorbance, false);
  EXPECT_THAT(observer->Take(), ElementsAre("updated dev"));
}

// Three connected devices with two sensors each.
class Collections : public World {
 protected:
  Collections() {
    // Has to be on before the devices connect, or their sensors would not attach by themselves and
    // the wait for 3 x 2 = 6 would run out.
    world.SetSensorAutoConnectDisabled(false);
    for (const char* name : {"a", "b", "c"}) {
      const auto device = AddDevice(name);
      device->AddChannel(force);
      device->AddChannel(force);
      device->SetLockTimeoutMs(30'000);
      device->Connect(true);
      devices.push_back(device);
    }
    EXPECT_TRUE(Eventually([&] { return world.GetSensors().size() == 6; }));
  }

  bool AllReach(DeviceRunState run, DeviceCollectionState collection) {
    // Passes once a single round finds each device in both states; the devices change them on
    // their own threads.
    return Eventually([&] {
      return std::ranges::all_of(devices, [&](const auto& device) {
        return device->GetRunState() == run && device->GetCollectionState() == collection;
      });
    });
  }
  bool AllShowLiveReadouts() {
    return AllReach(DeviceRunState::QUERYING, DeviceCollectionState::NOT_COLLECTING);
  }

  SensorWorld::Devices devices;
};

TEST_F(Collections, StartOnAllDevicesOrOnNone) {
  // Device b refuses to start except for live readouts. It must still accept those, since after
  // the failed start all three devices are expected to go back to them.
  driver->On("StartCollection", [](Device& device) {
    return device.GetName() != "b" ||
           device.GetCollectionParams().mode == CollectionMode::kLiveReadouts;
  });
  ASSERT_TRUE(world.PrepareForCollection(devices, {}));
  EXPECT_FALSE(world.StartCollection());
  EXPECT_TRUE(AllShowLiveReadouts());

  driver->On("StartCollection", nullptr);
  ASSERT_TRUE(world.PrepareForCollection(devices, {}));
  // A second preparation adds to the first instead of replacing it, and a null device is passed
  // over: all three devices still start below.
  ASSERT_TRUE(world.PrepareForCollection({devices[0], nullptr}, {}));
  EXPECT_TRUE(world.StartCollection());
  EXPECT_TRUE(AllReach(DeviceRunState::MEASURING, DeviceCollectionState::COLLECTING));
  EXPECT_TRUE(world.StopCollection());
  EXPECT_TRUE(AllShowLiveReadouts());
}

TEST_F(Collections, NeedTheDeviceOfTheTriggersSensor) {
  CollectionParams params;
  params.trigger.enabled = true;
  // The trigger's sensor is on the third device, so a collection of the first two is refused and
  // leaves the devices as they were.
  params.trigger.sensor = devices[2]->GetSensors().at(1)->GetId();
  EXPECT_FALSE(world.PrepareForCollection({devices[0], devices[1]}, params));
  EXPECT_TRUE(AllShowLiveReadouts());
  EXPECT_TRUE(world.PrepareForCollection(devices, params));
}

TEST_F(Collections, EachLoggingDeviceIsStoppedOnce) {
  EXPECT_FALSE(world.StopRemoteCollection());
  const SensorWorld::Devices logging = {devices[0], devices[2]};
  CollectionParams params;
  params.remoteLogging = true;
  ASSERT_TRUE(world.PrepareForCollection(logging, params));
  ASSERT_TRUE(world.StartRemoteCollection());
  EXPECT_THAT(world.GetRemoteLoggingDevices(), testing::UnorderedElementsAreArray(logging));
  EXPECT_TRUE(world.StopRemoteCollection());
  EXPECT_TRUE(AllShowLiveReadouts());
}

}  // namespace
}  // namespace qor
