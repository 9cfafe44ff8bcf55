// What no simulated device does: radio, errors, refusals, spectra, limits, instruments.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "src/collection/DeviceManager.h"
#include "src/sensors/CalcColumnInfo.h"
#include "src/sensors/SensorWorld.h"
#include "tests/module/Session.h"
#include "tests/support/FakeDriver.h"
#include "tests/support/HurriedClock.h"
#include "tests/support/Sensors.h"

using namespace testing;

namespace qor {
namespace {

// Also a spectrometer's driver and an instrument's.
class Driver : public FakeDriver {
 public:
  // The exchange clears the flag as it reads it, so each time a test sets hasSpectrum one spectrum
  // is handed out, to whichever channel is polled next. Other polls fall through to the values
  // that tests feed to the fake channels.
  int GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* records, int max) override {
    if (!hasSpectrum.exchange(false)) return FakeDriver::GetMeasurements(channel, records, max);
    records[0] = std::make_shared<Data>();
    records[0]->kind = Data::kPoints;
    records[0]->points = {{495, 1}, {505, 3}, {506, 100}};
    // The centre lies midway between the first two points, so the value there is 2. The large
    // third point at 506 would show up at once in a result that took in the whole spectrum.
    records[0]->windowCenter = 500;
    return 1;
  }

  bool GetGCDeviceInfo(Device&, GCDeviceInfo& info) override {
    info.modelCode = 3;
    // The upper limit matters to the heat profile test, which asks for a pressure of 15 and
    // expects 10 to arrive here.
    info.pressure = {1, 10};
    return true;
  }
  bool SetGCHeatProfile(Device&, const GCHeatProfile& profile) override {
    // Records what reaches the device, after the module has fitted the profile to its limits.
    pressure = profile.pressure;
    return true;
  }
  bool SetCVSProfile(Device&, const CVSProfile&) override { return true; }

  // Both fields are shared between the test and the calls that the module makes into the driver,
  // hence atomic.
  std::atomic<bool> hasSpectrum{false};
  std::atomic<double> pressure{0};
};

// The column name is set to the entry's name, so tests can look up a column by the name that they
// gave to the sensor.
std::shared_ptr<SensorInfo> Entry(const std::string& name, int autoId = 100) {
  auto units = MakeUnits({{"V", 1}});
  units[0].columnName = name;
  return MakeEntry(name, name, units, autoId);
}

// Each test gets a hurried clock, a driver and a session of its own. Derived fixtures pass another
// application name to get the session of that application. Tests make a device with Make, set it
// up further if need be, and let the module see it through Plug or PlugAndWait.
class FakeDevices : public Test {
 protected:
  explicit FakeDevices(const std::string& application = "KB")
      : session({.application = application}) {
    SensorWorld::Instance()->AddDriver(driver);
  }

  // The device is not plugged in yet, so a test can still change it unseen. Passing nullptr for
  // the sensor leaves it without a channel, for tests that add their own and keep the FakeChannel
  // to feed. The default entry is made anew for each call, so devices don't share one.
  std::shared_ptr<FakeDevice> Make(const std::string& name, DeviceType type,
                                   std::shared_ptr<SensorInfo> sensor = Entry("Potential")) {
    const auto device = driver->MakeDevice(name, type);
    device->UpdateInfo([&](DeviceInfo& info) { info.orderCode = name; });
    if (sensor) device->AddChannel(sensor);
    return device;
  }
  // Returns the id of its record.
  int Plug(const std::shared_ptr<Device>& device) {
    driver->Plug(device);
    // The id can be asked for only after the module has dealt with the arrival, which Sync waits
    // for.
    session.Sync();
    return DeviceManager::Instance()->GetIdForDevice(device);
  }
  // Returns after one sensor-ready, so it would wait in vain for a device that fails to connect or
  // has no sensor. With several channels the test has to wait for the other sensors itself.
  int PlugAndWait(const std::shared_ptr<Device>& device) {
    const int id = Plug(device);
    session.WaitFor("sensor-ready");
    return id;
  }
  // Takes the latest report, so at least one must have been heard since the session last forgot
  // its messages.
  pp::Var Settings() { return At(session.Heard("settings-changed").back(), "params"); }

  // The order of these members matters: the session is built last and destroyed first, so the
  // clock and the driver are there for as long as it runs.
  const HurriedClock clock{1};
  const std::shared_ptr<Driver> driver = std::make_shared<Driver>();
  Session session;
};

TEST_F(FakeDevices, AreConnectedOverTheRadioOnRequestAndDroppedAfterAnError) {
  // Two experiments are open, and the request below names the older one, while errors of the
  // device are expected under the newest.
  const int older = session.GetExperimentId();
  const int newest = session.Open();
  const auto device = Make("00:11;Probe 7", DeviceType::FEN_DIRECT_BLE);
  const pp::VarDictionary id = Json(R"({"deviceId": $})", Plug(device));
  const pp::Var found = session.WaitFor("devmgr:bluetooth-device-discovered");
  EXPECT_EQ(At(found, "deviceName").AsString(), "Probe 7");
  EXPECT_EQ(At(found, "state").AsString(), "disconnected");
  // Both fields must match in the same message, as a record can report one state with different
  // values of connectable.
  const auto waitForState = [&](const std::string& state, bool connectable) {
    session.WaitFor("devmgr:bluetooth-device-updated", [&](const pp::Var& record) {
      return At(record, "state").AsString() == state &&
             At(record, "connectable").AsBool() == connectable;
    });
  };

  // A refused connection must pass through "connecting" and fall back to "disconnected", still
  // connectable, so that the next request can succeed.
  driver->Refuse("ConnectDevice");
  EXPECT_NE(session.ErrorOf("connect-bluetooth-device", id), "");
  waitForState("connecting", true);
  waitForState("disconnected", true);
  // An empty handler takes back the refusal.
  driver->On("ConnectDevice", {});
  session.Call("connect-bluetooth-device",
               Json(R"({"experimentId": $, "deviceId": $})", older, id.Get("deviceId")));
  waitForState("connected", false);
  session.Call("wait-for-sensor", R"({"deviceAddress": "00:11;Probe 7", "channelNum": 1})");

  // Neither a second request nor lost measurements cost the connection, or its observer.
  session.Forget();
  EXPECT_NE(session.ErrorOf("connect-bluetooth-device", id), "");
  // The second round proves that the first error did not remove whoever passes errors on.
  for (int i = 0; i < 2; ++i) {
    device->SetError(DeviceError::BUFFER_OVERFLOW);
    const pp::Var error = session.WaitFor("device-error");
    EXPECT_EQ(At(error, "errorStr").AsString(), "Buffer Overflow");
    EXPECT_EQ(At(error, "experimentId").AsInt(), newest);
  }
  // A disconnection set off by the errors would have been carried out by the end of Sync, so the
  // check that follows can't pass merely by being early.
  session.Sync();
  EXPECT_TRUE(device->IsConnected());
  // Unlike the overflow, a failed communication does end the connection, and its sensor goes with
  // it.
  device->SetError(DeviceError::COMMUNICATION_FAILED);
  waitForState("disconnected", true);
  session.WaitFor("sensor-removed");

  // It comes back as the source that it was.
  session.Call("connect-bluetooth-device", R"({"deviceId": "00:11;Probe 7"})");
  // This time the request named the device by its address instead of its number. There must still
  // be one source, with the number it had before, and not a second one beside it.
  const pp::VarArray sources(session.Call("get-hxl-device-sources"));
  ASSERT_EQ(sources.GetLength(), 1u);
  EXPECT_EQ(At(sources, "0.deviceId").AsInt(), At(id, "deviceId").AsInt());
  driver->Unplug(device);
  EXPECT_EQ(At(session.WaitFor("devmgr:bluetooth-device-removed"), "_name").AsString(), "Probe 7");
  // The source outlives its device: it stays in the list, with 0 in place of the device's number.
  EXPECT_EQ(At(session.Call("get-hxl-device-sources"), "0.deviceId").AsInt(), 0);
  EXPECT_FALSE(device->IsConnected());
}

TEST_F(FakeDevices, TakeThePlaceOfOneThatHasGoneButNeverShareIt) {
  const auto connect = [&](const char* address) {
    const auto device = Make(address, DeviceType::FEN_DIRECT_BLE);
    // Make has set the order code to the address, which differs for the two probes. A common code
    // makes them alike apart from their addresses.
    device->UpdateInfo([](DeviceInfo& info) { info.orderCode = "PROBE"; });
    const int id = Plug(device);
    session.Call("connect-bluetooth-device", Json(R"({"deviceId": $})", id));
    session.WaitFor("sensor-ready");
    return id;
  };
  // Lists the device number of each source in the order of the sources, so the expectations below
  // also fix who holds which place.
  const auto sources = [&] {
    const pp::VarArray named(session.Call("get-hxl-device-sources"));
    std::vector<int> devices;
    for (uint32_t i = 0; i < named.GetLength(); ++i)
      devices.push_back(At(named.Get(i), "deviceId").AsInt());
    return devices;
  };
  const int empty = connect("00:11;Probe 1");
  session.Call("disconnect-device", Json(R"({"deviceId": $})", empty));
  // The first probe has left its source without a device, so the second takes it over and the list
  // still has one element. When the first comes back, that place is taken and it gets a new one
  // behind it.
  const int next = connect("00:12;Probe 2");
  EXPECT_THAT(sources(), ElementsAre(next));
  session.Call("connect-bluetooth-device", Json(R"({"deviceId": $})", empty));
  session.WaitFor("sensor-ready");
  EXPECT_THAT(sources(), ElementsAre(next, empty));
}

TEST_F(FakeDevices, KeepNobodyWaitingWhileTheyConnect) {
  // Handlers hold the flag by shared pointer because the driver belongs to the fixture and can
  // still call them when the locals of the test are gone.
  const auto answers = std::make_shared<std::atomic<bool>>(false);
  // Holds each connection attempt inside the driver until the test lets it go.
  driver->On("ConnectDevice", [=](Device&) { return Eventually([&] { return answers->load(); }); });
  const auto probe = Make("00:11;Probe 7", DeviceType::FEN_DIRECT_BLE);
  const pp::VarDictionary id = Json(R"({"deviceId": $})", Plug(probe));
  // Send returns without waiting for the answer, where Call would block here, since the answer
  // can't come before the flag is set.
  const int connect = session.Send("connect-bluetooth-device", id);
  ASSERT_TRUE(driver->WaitFor("ConnectDevice"));
  // A second request for a device that is being connected fails at once instead of queueing behind
  // the first.
  EXPECT_NE(session.ErrorOf("connect-bluetooth-device", id), "");
  const auto pulled = Make("a", DeviceType::FEN_DIRECT, Entry("Mass"));
  // Plugged straight into the driver, without the Sync of the fixture's Plug, because connections
  // are being held up at this point.
  driver->Plug(pulled);
  ASSERT_TRUE(driver->WaitFor("ConnectDevice", 2));
  driver->Plug(Make("b", DeviceType::FEN_DIRECT, Entry("Current")));
  // That this call returns at all shows that requests are served while connections are still
  // pending.
  session.Call("get-hxl-device-sources");
  EXPECT_EQ(session.CountAnswers(connect), 0);

  // The next experiment gets them all, but for the one that is pulled out.
  session.Close();
  session.Open();
  // The device must go before the flag is set, so that its connection succeeds for a device that
  // is no longer there.
  driver->Unplug(pulled);
  *answers = true;
  // Two sensors are expected, from the probe and from "b". Which connects first is not fixed,
  // hence the unordered comparison of the columns.
  for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
  session.Sync();
  EXPECT_EQ(session.CountAnswers(connect), 1);
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAre("Time", "Potential", "Current"));
  // The late success of the connection must be undone, although no experiment wants the device any
  // more.
  EXPECT_TRUE(Eventually([&] { return pulled->GetState() == DeviceState::DISCONNECTED; }));
}

TEST_F(FakeDevices, KeepOnlyThoseWaitingWhoAskedThem) {
  const auto answers = std::make_shared<std::atomic<bool>>(false);
  const auto answerLate = [=](Device&) { return Eventually([&] { return answers->load(); }); };
  const auto probe = Make("00:11;Probe 7", DeviceType::FEN_DIRECT_BLE);
  // A second channel without a sensor: a search for one there stays open until the channel is
  // disabled.
  FakeChannel& socket = probe->AddChannel();
  const auto process = probe->AddCalibrationProcess(1, "Two points");
  for (const int step : {1, 2})
    process->AddStep(std::make_shared<BlockingResultCalibrationStep>(step, "Wait", 1));
  const int id = Plug(probe);
  // One set of parameters serves all the requests here. Step 0 stands in where the request
  // concerns no step.
  const auto params = [id](int step) {
    return Json(R"({"deviceId": $, "processId": 1, "stepId": $, "keep": true})", id, step);
  };
  // The loop is free while the device has the requests, and they are answered in the end.
  std::vector<int> requests;
  // Expects the requests to have been sent already and the operation to be held by answerLate. It
  // checks that another call gets through and none of the requests is answered, then releases the
  // device and expects exactly one answer to each. At the end it arms the hold again and empties
  // the list for the next use.
  const auto expectToWait = [&](const char* operation) {
    ASSERT_TRUE(driver->WaitFor(operation));
    session.Call("get-hxl-device-sources");
    for (const int request : requests) EXPECT_EQ(session.CountAnswers(request), 0);
    *answers = true;
    session.Sync();
    for (const int request : requests) EXPECT_EQ(session.CountAnswers(request), 1);
    *answers = false;
    requests.clear();
  };

  session.Call("connect-bluetooth-device", params(0));
  session.WaitFor("sensor-ready");
  driver->On("ExecuteCalibrationStep", answerLate);
  session.Call("start-calibration-process", params(0));
  session.Call("start-calibration-step", params(1));
  // Starting the step was answered although the device is still busy with it. Stopping it has to
  // wait for the device, and so is sent rather than called.
  requests = {session.Send("stop-calibration-step", params(1))};
  expectToWait("ExecuteCalibrationStep");
  // Without the hold, step 2 can be started and stopped with plain calls, which shows that the
  // late answer to step 1 left the process usable.
  driver->On("ExecuteCalibrationStep", {});
  session.Call("start-calibration-step", params(2));
  session.Call("stop-calibration-step", params(2));
  session.Call("stop-calibration-process", params(0));

  const int search = session.Send("wait-for-sensor",
                                  Json(R"({"deviceAddress": "00:11;Probe 7", "channelNum": 2})"));
  session.Call("get-hxl-device-sources");
  EXPECT_EQ(session.CountAnswers(search), 0);
  // Once the channel is disabled no sensor can turn up there, so the search is answered instead of
  // staying open.
  socket.SetChannelEnabled(false);
  session.Sync();
  EXPECT_EQ(session.CountAnswers(search), 1);

  // It comes back after it has gone.
  driver->On("DisconnectDevice", answerLate);
  // Both are sent while the disconnection is held. The request to connect must wait for it to
  // finish and then be carried out, not be dropped because the device still counts as connected.
  requests = {session.Send("disconnect-device", params(0)),
              session.Send("connect-bluetooth-device", params(0))};
  expectToWait("DisconnectDevice");
  EXPECT_TRUE(probe->IsConnected());

  // Neither the end of the experiment nor that of the module waits for an answer.
  requests = {session.Send("disconnect-device", params(0))};
  // Waits for the second disconnection, as the first was counted in the step above. The experiment
  // is then closed in the middle of it, and the request must still get its answer.
  ASSERT_TRUE(driver->WaitFor("DisconnectDevice", 2));
  session.Close();
  session.Open();
  expectToWait("DisconnectDevice");
  // The probe is disconnected now, so this search is still open when the fixture is torn down,
  // which must not hang on it.
  session.Send("wait-for-sensor", Json(R"({"deviceAddress": "00:11;Probe 7", "channelNum": 1})"));
}

TEST_F(FakeDevices, ThatFailToConnectArePassedByUntilSomebodyWantsThem) {
  const auto attempts = std::make_shared<std::atomic<int>>(0);
  // Devices other than "silent" connect. For "silent" the counter is raised first, and as it is
  // then at least 1, its negation is false: the attempt is counted and refused.
  driver->On("ConnectDevice",
             [=](Device& device) { return device.GetName() != "silent" || !++*attempts; });
  // Not PlugAndWait, since no sensor will ever be ready on this device.
  Plug(Make("silent", DeviceType::FEN_DIRECT));
  PlugAndWait(Make("a", DeviceType::FEN_DIRECT));
  PlugAndWait(Make("b", DeviceType::FEN_DIRECT));
  // Neither the arrival of two more devices nor a search without force tries the silent one again,
  // so the count stays at 1. A forced search makes it 2, and a new experiment 3.
  session.Call("search-for-sensors", R"({"force": false})");
  EXPECT_EQ(*attempts, 1);
  session.Call("search-for-sensors", R"({"force": true})");
  EXPECT_EQ(*attempts, 2);
  session.Close();
  session.Open();
  EXPECT_TRUE(Eventually([&] { return *attempts == 3; }));
}

TEST_F(FakeDevices, ThatWereExchangedWhileNobodyListenedAreReplaced) {
  // Both devices have the same name and differ in their sensor, so the module can tell the
  // exchange only if it looks at the device itself and not just at the port.
  const auto old = Make("port-1", DeviceType::FEN_DIRECT);
  const int oldId = PlugAndWait(old);
  // The experiment is closed first, so that nobody is listening when the one is pulled out and the
  // other plugged in.
  session.Close();
  driver->Unplug(old);
  const auto fresh = Make("port-1", DeviceType::FEN_DIRECT, Entry("Current"));
  driver->Plug(fresh);

  session.Open();
  EXPECT_EQ(At(session.WaitFor("sensor-ready"), "name").AsString(), "Current");
  // The new device has a record of its own with a higher number, and yet the experiment ends up
  // with a single source.
  EXPECT_GT(DeviceManager::Instance()->GetIdForDevice(fresh), oldId);
  EXPECT_FALSE(old->IsConnected());
  EXPECT_EQ(pp::VarArray(session.Call("get-hxl-device-sources")).GetLength(), 1u);
}

TEST_F(FakeDevices, GoOnAsBeforeWhenAStartFails) {
  const auto device = Make("a", DeviceType::FEN_DIRECT, nullptr);
  FakeChannel& channel = device->AddChannel(Entry("Potential"));
  PlugAndWait(device);
  // Live readouts start through the same driver call, so the refusal is limited to the state
  // STARTING. Otherwise the readouts checked below could not resume after the failed run.
  driver->On("StartCollection", [](Device& starting) {
    return starting.GetCollectionState() != DeviceCollectionState::STARTING;
  });
  // A value typed in before the failed start must survive it, so the start may not have cleared
  // the data set.
  session.Call("update-column-values", Json(R"({"id": $, "values": [[0, "windy"]]})",
                                            session.Column("Potential").Get("id")));
  EXPECT_EQ(session.ErrorOf("start-measurements"), "-32000 Could not start collection.");
  EXPECT_THAT(session.Heard("collection-started"), IsEmpty());
  EXPECT_THAT(session.Export(), testing::HasSubstr("windy"));

  // Readings arrive again, so the failed start has put the device back to its live readouts.
  channel.SetLiveReading(2.5);
  EXPECT_EQ(At(session.WaitFor("dw:data-column-live-readout-changed"), "value").AsDouble(), 2.5);
  EXPECT_EQ(At(session.WaitFor("sensor-live-voltage"), "value").AsDouble(), 2.5);
  PlugAndWait(Make("b", DeviceType::FEN_DIRECT));
}

TEST_F(FakeDevices, AllTakePartInARunOrThereIsNone) {
  const auto busy = Make("b", DeviceType::FEN_DIRECT, nullptr);
  FakeChannel& first = busy->AddChannel(Entry("Current"));
  PlugAndWait(busy);
  const auto other = Make("a", DeviceType::FEN_DIRECT, nullptr);
  FakeChannel& second = other->AddChannel(Entry("Potential"));
  PlugAndWait(other);
  // A run of 1 s at intervals of 1 s takes two values, at 0 and 1 s. The third value fed to each
  // channel must not show up in the columns.
  session.SetTimes(1, 1);
  first.Feed({1, 2, 3});
  second.Feed({4, 5, 6});

  const auto isAsked = std::make_shared<std::atomic<bool>>(false);
  // Keeps the busy device occupied with its battery until the run has been asked for, and some
  // real time beyond. The start has to wait for it rather than run with the other device alone.
  driver->On("CheckBattery", [=](Device& device) {
    if (&device != busy.get()) return true;
    // A lost answer costs a query more time than most requests have.
    const bool asked = Eventually([&] { return isAsked->load(); });
    std::this_thread::sleep_for(std::chrono::milliseconds(400));
    return asked;
  });
  // Counted before the rate changes, so that the wait below is for a new query and not for one
  // that is already over.
  const int queries = driver->Count("CheckBattery");
  busy->SetLiveReadoutRate(0.25);  // begins the queries anew, with the battery
  ASSERT_TRUE(driver->WaitFor("CheckBattery", queries + 1));
  // Sent and not called, as the flag that frees the device is set only after this line.
  session.Send("start-measurements");
  *isAsked = true;
  session.WaitFor("complete-collection");
  session.Stop();
  EXPECT_THAT(session.Values("Current"), ElementsAre(1, 2));
  EXPECT_THAT(session.Values("Potential"), ElementsAre(4, 5));

  driver->On("PrepareCollection", [=](Device& device) {
    return &device != busy.get() ||
           device.GetCollectionParams().mode == CollectionMode::kLiveReadouts;
  });
  // Refusing the run alone would let the others go on without the device, as the next test shows.
  // A device that also fails to say that it is answering makes the whole start fail.
  driver->Refuse("IsAnswering");
  EXPECT_EQ(session.ErrorOf("start-measurements"), "-32000 Could not start collection.");
  session.Forget();
  // The other device must be back at its live readouts although the run never came about. The
  // messages were forgotten so that an earlier reading can't satisfy the wait.
  second.SetLiveReading(7);
  session.WaitFor("dw:data-column-live-readout-changed",
                  [](const pp::Var& column) { return At(column, "value").AsDouble() == 7; });
}

TEST_F(FakeDevices, GoOnWithoutOneThatRefusesTheRun) {
  const auto refusing = Make("b", DeviceType::FEN_DIRECT, nullptr);
  FakeChannel& first = refusing->AddChannel(Entry("Current"));
  PlugAndWait(refusing);
  const auto other = Make("a", DeviceType::FEN_DIRECT, nullptr);
  FakeChannel& second = other->AddChannel(Entry("Potential"));
  PlugAndWait(other);
  // Each run goes into a data set of its own, so the values checked are those of that run and not
  // left from the one before.
  const auto collect = [&] {
    session.Call("create-new-dataset");
    session.SetTimes(1, 1);
    second.Feed({4, 5});
    session.Collect();
    EXPECT_THAT(session.Values("Potential"), ElementsAre(4, 5));
  };
  first.Feed({1, 2});
  collect();
  // Refuses runs but not live readouts, so the device stays connected and is asked again each
  // time.
  driver->On("PrepareCollection", [=](Device& device) {
    return &device != refusing.get() ||
           device.GetCollectionParams().mode == CollectionMode::kLiveReadouts;
  });
  // The count of errors grows by one with each run: the refusal is reported every time, but once
  // per run. The column stays in the new data set, without values.
  for (int run = 1; run <= 2; ++run) {
    collect();
    EXPECT_THAT(session.Values("Current"), Each(IsNan()));
    const auto errors = session.Heard("device-error");
    ASSERT_THAT(errors, SizeIs(run));
    EXPECT_EQ(At(errors.back(), "deviceName").AsString(), refusing->GetUniqueId());
    EXPECT_EQ(At(errors.back(), "errorCode").AsInt(), 8);
  }

  // A keep neither waits for it nor takes what it has measured in the first run.
  session.Call("set-collection-params", Json(R"({"mode": "events-with-entry",
                                                 "params": {"delta": 10, "average": false}})"));
  second.Feed({7});
  session.Call("start-measurements");
  session.Call("keep-event", Json(R"({"timestamp": $, "accumulate": 0, "average": false})",
                                  Clock::SecondsSinceEpoch() * 1000));
  // One key means that the keep holds the value of the other sensor alone. A value left from the
  // first run would have added a second.
  const pp::VarDictionary values(At(session.WaitFor("keep-values-ready"), "values"));
  EXPECT_EQ(values.GetKeys().GetLength(), 1u);
  session.Stop();

  // Once the refusal is gone the device takes part again, so earlier refusals must not have
  // excluded it for good.
  driver->On("PrepareCollection", {});
  first.Feed({8, 9});
  collect();
  EXPECT_THAT(session.Values("Current"), ElementsAre(8, 9));
}

// What a device measures between two passes of the collection thread is taken when it has gone.
TEST_F(FakeDevices, LeaveTheirLastValuesInTheirColumn) {
  const auto leaving = Make("a", DeviceType::FEN_DIRECT, nullptr);
  FakeChannel& last = leaving->AddChannel(Entry("Current"));
  PlugAndWait(leaving);
  const auto staying = Make("b", DeviceType::FEN_DIRECT, nullptr);
  staying->AddChannel(Entry("Potential")).Feed({4});
  PlugAndWait(staying);
  session.SetTimes(1, 10);

  // The first pass finds the value of the one that stays, and then the clock stands still.
  const auto reads = std::make_shared<std::atomic<int>>(0);
  const auto isPassOver = std::make_shared<std::atomic<bool>>(false);
  // Polls outside a run pass through. During the run, each poll of the staying device is counted,
  // and those of the leaving one are held until its last value has been fed.
  driver->On("GetMeasurements", [=](Device& device) {
    if (device.GetRunState() != DeviceRunState::MEASURING) return true;
    return &device == staying.get() ? ++*reads > 0 : Eventually([&] { return isPassOver->load(); });
  });
  driver->On("StartCollection", [=](Device& device) {
    if (&device != leaving.get() || device.GetCollectionState() != DeviceCollectionState::STARTING)
      return true;
    // A second poll of the staying device means that the pass with its first value is over. Only
    // then is the clock stopped and the leaving device allowed to start, so its value falls
    // between two passes.
    const bool hasMeasured = Eventually([&] { return *reads > 1; });
    Clock::Hurry(0);
    return hasMeasured;
  });
  session.Call("start-measurements");
  session.WaitForValues("Potential", 1);
  // The value has to be there before the polls are released, and the device is unplugged right
  // after that.
  last.Feed({1});
  *isPassOver = true;
  driver->Unplug(leaving);
  session.WaitFor("sensor-removed");
  session.Sync();
  // The clock must run again before the run is stopped.
  Clock::Hurry(1);
  session.Stop();
  EXPECT_THAT(session.Values("Current"), ElementsAre(1));
}

TEST_F(FakeDevices, KeepTheColumnsByWhichTheirChannelsAreFoundAgain) {
  const auto device = Make("a", DeviceType::FEN_DIRECT, nullptr);
  device->AddChannel(Entry("Current")).Feed({1});
  // This channel never delivers a value, and its column must be kept all the same when the device
  // is pulled out.
  device->AddChannel(Entry("Silent"));
  PlugAndWait(device);
  session.SetTimes(1, 10);
  session.Call("start-measurements");
  session.WaitForValues("Current", 1);
  driver->Unplug(device);
  // Unplugging the only device ends the run without a request to stop it.
  session.WaitFor("collection-ended");
  session.Sync();
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Current", "Silent"));
}

TEST_F(FakeDevices, LoseNoDropForSensorsThatAreSlowOrSilent) {
  const auto device = Make("a", DeviceType::FEN_DIRECT, nullptr);
  const auto counter = Entry("Volume");
  // Drop counting is chosen by the mode in the sensor's id, and the values fed below are the
  // running count from 1 to 1200.
  counter->SetId("Volume", SensorDataMode::kDrop);
  std::vector<double> drops(1200);  // more than one pass stores
  std::iota(drops.begin(), drops.end(), 1);
  device->AddChannel(counter).Feed(drops);
  FakeChannel& slow = device->AddChannel(Entry("pH"));
  slow.Feed({7, 8});
  device->AddChannel(Entry("Silent"));
  PlugAndWait(device);
  // The device has three sensors, and PlugAndWait has seen one of them.
  for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
  // The period is changed when the run is prepared, so it applies to the run itself, where this
  // sensor is slower than the drops.
  driver->On("PrepareCollection", [&slow](Device&) {
    slow.SetSamplePeriod(0.5);
    return true;
  });
  session.Call("start-measurements");
  ASSERT_TRUE(driver->WaitFor("GetMeasurements", driver->Count("GetMeasurements") + 7));
  session.Stop();
  EXPECT_EQ(session.Values("Volume"), drops);
  std::vector<double> near = session.Values("pH");
  // The first six drops must all carry the slow sensor's first value, since its 8 comes later.
  // Were there fewer rows, resize would fill up with 0 and the check would fail.
  near.resize(6);
  EXPECT_THAT(near, Each(7));
}

TEST_F(FakeDevices, BringColumnsThatNeedEachOthersSensors) {
  // Makes a sensor whose calibration brings a calculated column that also needs the sensor of
  // another device.
  const auto needing = [](const std::string& name, const std::string& other) {
    const auto column = std::make_shared<CalcColumnInfo>();
    column->id = column->name = name + " with " + other;
    column->functionName = "max";
    column->dependents = {name, other};
    const auto entry = Entry(name);
    entry->GetCalibration()->AddCalcColumnInfo(column);
    return entry;
  };
  PlugAndWait(Make("a", DeviceType::FEN_DIRECT, needing("A", "B")));
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "A"));
  PlugAndWait(Make("b", DeviceType::FEN_DIRECT, needing("B", "A")));
  // With "A" alone its calculated column has to wait, as "B" is missing. When "B" arrives its own
  // column can be made at once, and the one that was waiting follows it.
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "A", "B", "B with A", "A with B"));
}

TEST_F(FakeDevices, ReportAttributesAndCalibrationSteps) {
  const auto device = Make("a", DeviceType::FEN_DIRECT);
  device->AddDeviceAttribute(3, AttributeType{}, "Gain");
  const int id = PlugAndWait(device);
  session.Call("write-device-attributes",
               Json(R"({"deviceID": $, "attributes": [{"attribID": 3, "value": 1}]})", id));
  const pp::Var changed = session.WaitFor("devmgr:device-attributes-changed");
  EXPECT_EQ(At(changed, "deviceId").AsInt(), id);
  EXPECT_EQ(At(changed, "deviceAttributes.0.description").AsString(), "Gain");

  const auto step = std::make_shared<InputCalibrationStep>(1, "Mass", 2, "g", Range{7.9, 9});
  step->SetResultValue(-2.9, true);
  // The result is handed in directly, as if the device had just finished the step, so no
  // calibration has to be run.
  SensorWorld::Instance()->CalibrationStepResult(device, step);
  const pp::Var result = session.WaitFor("devmgr:calibration-step-result");
  // The fractions are cut off towards zero: -2.9 reads as -2, not -3, and the input, which is the
  // lower end of the range as none was entered, reads as 7 and not 8.
  EXPECT_EQ(At(result, "result.value").AsInt(), -2);
  EXPECT_EQ(At(result, "result.inputValue").AsInt(), 7);
}

// ---- logging

class LoggingDevice : public FakeDevice {
 public:
  using FakeDevice::FakeDevice;
  int GetMaxNumberOfSamples() const override { return capacity; }
  int GetNumberOfOfflineRuns() const override { return 1; }
  // Set by each test before the device is plugged in. With 0 the device names no limit.
  int capacity = 0;
};

TEST_F(FakeDevices, LogNoMoreThanTheyCanHold) {
  const auto entry = Entry("Potential");
  entry->typicalDelta = 0.01;
  entry->typicalDuration = 10;
  // At 0.01 s for 10 s a run has 1001 samples, which just fit into the first logger, and 0 does
  // not limit the second. With room for 500 there are 499 intervals, so delta becomes 10 / 499 +
  // 0.0001, about 0.0201 s. With room for one it is 10 + 0.0001.
  const std::pair<int, double> deltas[] = {
      {1001, 0.01}, {0, 0.01}, {500, 10.0 / 499 + 0.0001}, {1, 10.0001}};
  for (const auto& [capacity, delta] : deltas) {
    // Set again in each round, so that the delta fitted to the previous logger is not carried
    // over.
    session.SetTimes(1, 1, Json(R"({"remoteLogging": true})"));
    // Created directly, since the driver's MakeDevice would not give a LoggingDevice.
    const auto device = Device::Create<LoggingDevice>(DeviceType::FEN_DIRECT, "logger", *driver);
    device->capacity = capacity;
    device->EnableOfflineCollections(true);
    device->AddChannel(entry);
    PlugAndWait(device);
    EXPECT_NEAR(At(Settings(), "delta").AsDouble(), delta, 1e-12) << capacity;
    driver->Unplug(device);
    session.WaitFor("sensor-removed");
  }
}

TEST_F(FakeDevices, ReportTheProgressOfARetrievalAndNameItsDataSet) {
  const auto device = Device::Create<LoggingDevice>(DeviceType::FEN_DIRECT, "logger", *driver);
  device->AddChannel(Entry("Potential"));
  device->UpdateInfo([](DeviceInfo& info) {
    info.orderCode = "HXL-A";
    info.serialNumber = "7";
  });
  device->SetOfflineStartTime(1'700'000'000'000);
  const auto request = Json(R"({"deviceId": $, "runNumber": 0})", PlugAndWait(device));
  // Plays the logger's part in a retrieval: it reports progress, leaves one value on its channel
  // and says that it is done.
  driver->On("RetrieveRemoteData", [](Device& logger) {
    logger.ReportRetrievalProgress(40);
    const auto logged = std::make_shared<Data>();
    logged->rawValue = 3;
    logger.GetChildren()[0]->SetRemoteData({logged});
    return true;
  });

  // The first retrieval must fill the empty data set that is already there instead of adding one.
  const int firstDataSet = session.Column("Potential").Get("dataSetId").AsInt();
  EXPECT_EQ(At(session.Call("retrieve-logged-data", request), "newDataSetIDs.0").AsInt(),
            firstDataSet);
  EXPECT_THAT(session.WaitForValues("Potential", 1), ElementsAre(3));
  // Progress reported after the retrieval has ended must not be passed on, so 40 stays the only
  // message.
  device->ReportRetrievalProgress(50);
  const auto progress = session.Heard("devmgr:retrieval-progress");
  ASSERT_THAT(progress, SizeIs(1));
  EXPECT_TRUE(progress[0].is_int() && progress[0].AsInt() == 40);

  session.Call("retrieve-logged-data", request);
  // The first data set keeps its name, ending in 1, and gets the logger's label behind it, while
  // the second is headed by the label itself. The dot in the day leaves its last digit open, as
  // that depends on the time zone.
  EXPECT_THAT(session.Export("csv"), ContainsRegex(" 1 \\[HXL-A 7, 11/1./23 .*\"\\[HXL-A 7, 11/"));
}

// ---- spectrometers

class Spectrometers : public FakeDevices {
 protected:
  // Each test starts with a spectrometer connected and the session in full-spectrum mode. No
  // spectrum comes until the test sets the driver's flag.
  Spectrometers() : FakeDevices("XJ") {
    const auto entry = Entry("Absorbance");
    entry->dataMode = SensorDataMode::kAbsorbance;
    device = Make("spectrometer", DeviceType::SPEC, entry);
    PlugAndWait(device);
    session.Call("set-collection-params", R"({"mode": "full-spectrum", "params": {}})");
  }

  std::shared_ptr<FakeDevice> device;
};

TEST_F(Spectrometers, ShowTheirLiveSpectrumAndItsValue) {
  driver->hasSpectrum = true;
  EXPECT_EQ(At(session.WaitFor("sensor-live-spectrum"), "spectrum.2.1").AsDouble(), 100);
  // The live value is that at the centre, 500: midway between 1 at 495 and 3 at 505, so 2. The 100
  // at 506 appears in the spectrum but does not affect it.
  EXPECT_EQ(At(session.WaitFor("dw:data-column-live-readout-changed"), "value").AsDouble(), 2);
}

TEST_F(Spectrometers, StopOnlyAfterTheirFirstSpectrum) {
  session.Call("start-measurements");
  session.Call("stop-measurements");
  // The request to stop has been answered, but the run goes on until a spectrum has come, so that
  // it never ends empty.
  EXPECT_THAT(session.Heard("collection-ended"), IsEmpty());
  driver->hasSpectrum = true;
  session.WaitFor("collection-ended");
  EXPECT_THAT(session.Values("Absorbance"), ElementsAre(1, 3, 100));
  EXPECT_THAT(session.Values("Wavelength"), ElementsAre(495, 505, 506));
}

TEST_F(Spectrometers, MeasureInAFileThatWasPreparedForThem) {
  session.Reopen();
  session.WaitFor("sensor-ready");
  session.Sync();
  session.Call("start-measurements");
  session.Call("stop-measurements");
  driver->hasSpectrum = true;
  session.WaitFor("collection-ended");
  EXPECT_THAT(session.Values("Absorbance"), ElementsAre(1, 3, 100));
  EXPECT_THAT(session.Exported("Wavelength"), ElementsAre(495, 505, 506));
}

TEST_F(Spectrometers, GiveALateSpectrumToItsOwnRun) {
  session.Call("start-measurements");
  session.Call("stop-measurements");
  // The new data set is made while the run still waits for its spectrum. The values must go to the
  // set in which the run began, not to the latest one.
  session.Call("create-new-dataset");
  driver->hasSpectrum = true;
  session.WaitFor("collection-ended");
  EXPECT_THAT(session.Exported("Set 1:Absorbance"), ElementsAre(1, 3, 100));
  EXPECT_THAT(session.Exported("Set 2:Absorbance"), Each(IsNan()));
}

TEST_F(Spectrometers, GiveALateSpectrumToTheRunThatWasStartedMeanwhile) {
  session.Call("start-measurements");
  session.Call("stop-measurements");
  session.Call("create-new-dataset");
  // Here a second run is started before the first has got its spectrum. Just one spectrum arrives,
  // and it belongs to the later run.
  session.Call("start-measurements");
  session.Call("stop-measurements");
  driver->hasSpectrum = true;
  session.WaitFor("collection-ended");
  EXPECT_THAT(session.Exported("Set 2:Absorbance"), ElementsAre(1, 3, 100));
}

TEST_F(Spectrometers, LoseOnlyTheWavelengthFromTheirColumnsName) {
  const int column = session.Column("Absorbance").Get("id").AsInt();
  // Choosing a wavelength adds it to the name, and returning to full spectra takes that ending
  // off. A name without such an ending is left alone, even if the user chose it.
  for (const auto& [name, inFullSpectra] :
       {std::pair("Absorbance @ 525 nm", "Absorbance"), std::pair("Beer's law", "Beer's law")}) {
    session.Call("set-collection-params", R"({"mode": "selected-events", "params": {"delta": 1}})");
    session.Call("change-column-name", Json(R"({"id": $, "name": $})", column, name));
    session.Call("set-collection-params", R"({"mode": "full-spectrum", "params": {}})");
    EXPECT_THAT(session.ColumnNames(), Contains(inFullSpectra));
  }
}

TEST_F(Spectrometers, AreNotWaitedForWhenNoSpectrumCanCome) {
  // Either a change of the collection settings or the loss of the device must end the wait.
  // Unplugging comes last because the device is not plugged in again.
  const std::function<void()> ends[] = {
      [&] { session.SetTimes(1, 10); },
      [&] { driver->Unplug(device); },
  };
  for (const auto& end : ends) {
    // Chosen anew in each round, as the first of the two ends replaces these settings.
    session.Call("set-collection-params", R"({"mode": "full-spectrum", "params": {}})");
    session.Call("start-measurements");
    session.Call("stop-measurements");
    end();
    session.WaitFor("collection-ended");
  }
}

TEST_F(Spectrometers, AreConnectedOneAtATime) {
  const auto second = Make("second", DeviceType::SPEC);
  const auto other = Make("other", DeviceType::FEN_DIRECT);
  // Neither device is waited for, as neither may connect while the first spectrometer is there.
  // Once that is gone the other spectrometer takes its place, although the ordinary device was
  // plugged in before it.
  Plug(other);
  Plug(second);
  EXPECT_FALSE(second->IsConnected());
  driver->Unplug(device);
  EXPECT_TRUE(Eventually([&] { return second->IsConnected(); }));
  EXPECT_FALSE(other->IsConnected());
}

TEST_F(FakeDevices, GetTheirSpectrometersSourceBackInAReopenedFile) {
  const auto entry = Entry("Absorbance");
  entry->dataMode = SensorDataMode::kAbsorbance;
  const auto device = Make("00:11;Spectrometer 7", DeviceType::SPEC_BLE, entry);
  const pp::VarDictionary id = Json(R"({"deviceId": $})", Plug(device));
  session.Call("connect-bluetooth-device", id);
  session.WaitFor("sensor-ready");
  // In the first round the device stays connected between the experiments. In the second it is
  // disconnected and has to be asked for again. Either way the imported file must use the source
  // that it brought along and not add another, nor double the columns.
  for (const bool reconnects : {false, true}) {
    const std::string saved = session.Export();
    session.Close();
    if (reconnects) device->Disconnect(true);
    session.Forget();
    session.Import(saved);
    if (reconnects) session.Call("connect-bluetooth-device", id);
    session.WaitFor("sensor-ready");
    EXPECT_EQ(qor_udm_source_count(session.GetExperimentId()), 1u) << reconnects;
    EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Absorbance"));
  }
}

// ---- instruments

class Instruments : public FakeDevices {
 protected:
  Instruments() : FakeDevices("QZ") {}

  double Duration() {
    // A factor of 1 leaves the duration as it is, so this reads the setting without changing it.
    session.Call("extend-collection-duration", R"({"factor": 1})");  // which reports the settings
    return At(Settings(), "duration").AsDouble();
  }
};

TEST_F(Instruments, RunAsLongAsTheirHeatProfile) {
  const int id = PlugAndWait(Make("gc", DeviceType::GC_USB));
  EXPECT_EQ(session.Column("Time").Get("units").AsString(), "min");
  session.Call("set-gc-temp-profile", Json(R"({"deviceId": $, "profile": $})", id,
                                           GCHeatProfile(40, 1, 10, 120, 2, 15).GetDictionary()));
  EXPECT_EQ(driver->pressure, 10);
  // The profile holds 40 degrees for 1 min, rises to 120 at 10 degrees a minute, which takes 8
  // min, and holds that for 2 min: 11 min, or 660 s. The duration is in seconds although the time
  // column shows minutes.
  EXPECT_EQ(Duration(), 660);

  // The stored profile is beyond this device, and not beyond every one.
  const pp::Var own = session.Call("get-instrument-profiles", Json(R"({"deviceId": $})", id));
  EXPECT_EQ(At(own, "defaults.gc.startTemp").AsDouble(), 45);
  // What was stored is the pressure of 15 as requested, not the 10 that was sent. As that exceeds
  // this device's limit, the profile is withheld when asked for this device, but given when no
  // device is named.
  EXPECT_TRUE(At(own, "persisted.gc").is_undefined());
  const pp::Var standard = session.Call("get-instrument-profiles");
  EXPECT_EQ(At(standard, "defaults.gc.startTemp").AsDouble(), 35);
  EXPECT_EQ(At(standard, "persisted.gc.pressure").AsDouble(), 15);
}

TEST_F(Instruments, KeepAVoltammetryProfileForEachKindOfSession) {
  const int id = PlugAndWait(Make("cvs", DeviceType::HXL_CVS_USB));
  session.Call("set-experiment-subtype", R"({"subtype": "qz-cvs-be"})");
  CVSProfile profile = CVSProfile::defaultBEProfile;
  profile.duration = 77;
  session.Call("set-cvs-profile",
               Json(R"({"deviceId": $, "profile": $})", id, profile.GetDictionary()));
  EXPECT_EQ(Duration(), 77);
  const pp::Var stored = At(session.Call("get-instrument-profiles"), "persisted");
  EXPECT_EQ(CVSProfile(At(stored, "be")).duration, 77);
  // The profile is stored under the kind of session in which it was set, and the other kind must
  // remain without one.
  EXPECT_TRUE(At(stored, "ocp").is_undefined());
}

}  // namespace
}  // namespace qor
