// What a connected device does: it detects, measures, calibrates and logs.

#include <numeric>

#include "src/sensors/SensorDDS.h"
#include "tests/devices/DeviceTest.h"

namespace qor {
namespace {

using enum DeviceRunState;
using enum DeviceCollectionState;
using ::testing::ElementsAre;

// ---- detecting

// Its sensors have a record of two pages, the first of which says 1 + 3x.
class SmartChannel : public FakeChannel {
 public:
  SmartChannel(Device& device, int number, std::shared_ptr<SensorInfo>)
      : FakeChannel(device, number) {
    record.CalibrationEquation = sdk_shared::kEquationLinear;
    record.HighestValidCalPageIndex = 1;
    record.SetDDSCoeffs(1, 3, 0);
    record.SetPageCoeffs(1, {5, 6, 7});
  }

  bool IsSensorIdValid(int autoId) override { return autoId >= 0; }
  std::unique_ptr<SensorDDS> GetSensorDDS() const override {
    return --failingReads < 0 ? std::make_unique<SensorDDS>(record) : nullptr;
  }
  bool ReadsSensorDDS() const override { return true; }
  bool Setup(std::shared_ptr<Sensor>) override { return --failingSetups < 0; }
  bool SetSensorDDS(const std::unique_ptr<SensorDDS>& written) override {
    record = *written;
    return true;
  }

  SensorDDS record;
  mutable std::atomic<int> failingReads = 0;
  std::atomic<int> failingSetups = 0;
};

class Detecting : public DeviceTest {
 protected:
  Detecting() {
    for (const std::string autoId : {"10", "20", "80"}) {
      world.ParseSensorMap(pp::VarDictionary(
          NaClJSON::ToVar(R"({"sensor": [{"id": "S", "type": "analog", "_name": ")" + autoId +
                          R"(", "auto-id": ")" + autoId + R"(",
              "calibration": {"id": "V", "type": "linear", "k0": "0", "k1": "1",
                "baseunit": {"id": "V", "_column-name": "U", "units": "V", "internal-units": "V",
                             "min-range": "0", "max-range": "5"}}}]})")));
    }
    Clock::Hurry(10);
  }

  // The name of the port's sensor, after a whole query has seen the id.
  std::string Plug(int autoId) {
    port.Plug(autoId);
    EXPECT_TRUE(driver->WaitFor("QuerySensorId", driver->Count("QuerySensorId") + 3));
    const auto sensor = port.GetSensor();
    return sensor ? sensor->GetName() : "none";
  }

  SmartChannel& port = device->AddChannel<SmartChannel>();
};

TEST_F(Detecting, FollowsWhatIsPluggedIn) {
  Connect();
  EXPECT_EQ(Plug(10), "10");
  EXPECT_EQ(Plug(-1), "10");  // a reading that the channel doesn't trust
  EXPECT_EQ(Plug(20), "20");
  EXPECT_EQ(Plug(99), "none");  // not in the catalogue
  EXPECT_EQ(Plug(10), "10");
  EXPECT_EQ(Plug(0), "none");
  EXPECT_EQ(observer->Count("online 10"), 2);
  EXPECT_EQ(observer->Count("removed 10"), 2);

  world.SetSensorAutoConnectDisabled(true);
  Plug(0);
  EXPECT_EQ(Plug(20), "none");
  world.SetSensorAutoConnectDisabled(false);
  EXPECT_EQ(Plug(20), "20");
  EXPECT_TRUE(ShowsLiveValues());
}

TEST_F(Detecting, TakesTheCalibrationFromASensorsOwnRecordWhereThatFits) {
  Connect();
  const auto coeffsOf = [&](int autoId) {
    Plug(0);
    Plug(autoId);
    return port.GetSensor()->GetCalibration()->GetCoeffs();
  };
  EXPECT_THAT(coeffsOf(20), ElementsAre(1, 3));
  EXPECT_THAT(world.FindSensorInfo(20)->GetCalibration()->GetCoeffs(), ElementsAre(0, 1));
  EXPECT_THAT(coeffsOf(10), ElementsAre(0, 1));
  EXPECT_THAT(coeffsOf(80), ElementsAre(0, 1));
  port.record.CalibrationEquation = sdk_shared::kEquationQuadratic;
  EXPECT_THAT(coeffsOf(20), ElementsAre(0, 1));
}

TEST_F(Detecting, AsksAgainWhenASensorCannotBeReadOrSetUpJustNow) {
  Connect();
  port.failingReads = port.failingSetups = 2;
  port.Plug(20);
  ASSERT_TRUE(observer->Hears("online 20"));
  EXPECT_THAT(port.GetSensor()->GetCalibration()->GetCoeffs(), ElementsAre(1, 3));

  Plug(0);
  port.failingReads = 3;
  port.Plug(20);
  ASSERT_TRUE(observer->Hears("online 20", 2));
  EXPECT_THAT(port.GetSensor()->GetCalibration()->GetCoeffs(), ElementsAre(0, 1));
}

TEST_F(Detecting, SavesACalibrationIntoThePagesThatTheRecordHas) {
  EXPECT_FALSE(port.SaveCalibrationToDDS(0, false, {1}));  // not connected
  EXPECT_EQ(Canonical(port._GetSensorCalibrationSaveParams()), Canonical("{}"));
  Connect();
  for (const int page : {-1, 2, 3})
    EXPECT_FALSE(port.SaveCalibrationToDDS(page, true, {1})) << page;
  EXPECT_TRUE(port.SaveCalibrationToDDS(1, true, {8.5, 9.5}));
  EXPECT_EQ(Canonical(port._GetSensorCalibrationSaveParams()), Canonical(R"({
      "saveToSensorSupported": true, "defaultCalibrationPage": 1, "numberOfCalibrations": 2,
      "calibrationPages": [
        {"number": 0, "unit": "", "coefficientA": 1, "coefficientB": 3, "coefficientC": 0},
        {"number": 1, "unit": "", "coefficientA": 8.5, "coefficientB": 9.5, "coefficientC": 7}]})"));
  EXPECT_EQ(Canonical(channel->_GetSensorCalibrationSaveParams()),
            Canonical(R"({"saveToSensorSupported": false})"));
  EXPECT_FALSE(channel->SaveCalibrationToDDS(0, false, {1}));

  Plug(20);
  port.failingReads = 1;
  EXPECT_EQ(Canonical(port._GetSensorCalibrationSaveParams()), Canonical("{}"));
  Plug(10);
  port.failingReads = 1;
  EXPECT_EQ(Canonical(port._GetSensorCalibrationSaveParams()),
            Canonical(R"({"saveToSensorSupported": false})"));
}

TEST_F(Detecting, GivesABuiltInSensorAFreshCopyOfItsEntryAndFollowsANewEntry) {
  Connect();
  channel->GetSensor()->SetReverse();
  device->DetachAllSensors();
  ASSERT_TRUE(observer->Hears("online Heat", 2));
  EXPECT_THAT(channel->GetSensor()->GetCalibration()->GetCoeffs(), ElementsAre(0, 2));

  channel->SetSensorInfo(MakeEntry("P", "Pressure"));
  EXPECT_TRUE(observer->Hears("online Pressure"));
  device->ReplaceChild(0, std::make_unique<FakeChannel>(*device, 1, MakeEntry("F", "Force")));
  EXPECT_TRUE(observer->Hears("online Force"));
  EXPECT_TRUE(observer->Hears("removed Pressure"));
  EXPECT_TRUE(device->WaitForChildSensor(1));
  port.SetChannelEnabled(false);
  port.SetChannelEnabled(false);
  EXPECT_EQ(driver->Count("SavePreferences"), 1);
  EXPECT_FALSE(device->WaitForChildSensor(2));
}

// ---- measuring

using Measuring = DeviceTest;

TEST_F(Measuring, FillsTheRingWithCalibratedRecordsAndThenShowsLiveValuesAgain) {
  EXPECT_FALSE(device->PrepareForCollection({}));
  Connect();
  EXPECT_FALSE(device->StartCollection(true));
  const auto sensor = channel->GetSensor();
  for (const double period : {0.25, 0.125}) {
    CollectionParams params;
    params.delta = period;
    channel->Feed({1, 2, 3});
    ASSERT_TRUE(device->PrepareForCollection(params));
    ASSERT_TRUE(device->Identify());  // the query after this must leave the preparation alone
    ASSERT_TRUE(device->StartCollection(true));
    EXPECT_TRUE(sensor->IsCollecting());
    EXPECT_FALSE(device->StartConfiguring());
    EXPECT_FALSE(device->PrepareForCollection({}));
    EXPECT_FALSE(device->StartRemoteMeasuring(true));
    ASSERT_TRUE(Eventually([&] { return sensor->GetBuffer().GetCount() >= 3; }));
    ASSERT_TRUE(device->StopCollection());
    EXPECT_FALSE(sensor->IsCollecting());

    std::vector<std::shared_ptr<Data>> records;
    ASSERT_EQ(sensor->GetBuffer().Read(records, 0, false, true), 3u);  // none of the run before
    EXPECT_EQ(records[2]->calibratedValue, 6);
    EXPECT_EQ(records[2]->time, 2 * period);
    EXPECT_TRUE(ShowsLiveValues());
    EXPECT_EQ(device->GetCollectionParams().mode, CollectionMode::kLiveReadouts);
  }
  EXPECT_FALSE(device->StopCollection());

  device->SetLiveReadoutRate(0.1);
  EXPECT_TRUE(Eventually([&] { return channel->GetSamplePeriod() == 0.1; }));
}

TEST_F(Measuring, TriesAgainWhenLiveValuesFailToStart) {
  Clock::Hurry(10);
  for (const char* step : {"PrepareCollection", "StartCollection"}) {
    driver->Refuse(step);
    Connect();
    ASSERT_TRUE(driver->WaitFor(step, driver->Count(step) + 2));
    driver->On(step, nullptr);
    EXPECT_TRUE(ShowsLiveValues());
    device->Disconnect(true);
  }
}

TEST_F(Measuring, KeepsWhatFitsAndReportsAnOverflowOnce) {
  std::vector<double> readings(10'001);
  std::iota(readings.begin(), readings.end(), 1);
  channel->Feed(readings);
  Connect();
  Measure();
  ASSERT_TRUE(observer->Hears("Buffer Overflow"));
  const auto sensor = channel->GetSensor();
  EXPECT_EQ(sensor->GetLatestMeasurement()->rawValue, 10'001);

  channel->Feed({-1});
  ASSERT_TRUE(Eventually([&] { return sensor->GetLatestMeasurement()->rawValue == -1; }));
  device->StopCollection();
  EXPECT_EQ(observer->Count("Buffer Overflow"), 1);
  std::vector<std::shared_ptr<Data>> records;
  ASSERT_EQ(sensor->GetBuffer().Read(records, 0, true, true), 10'000u);
  EXPECT_EQ(records.back()->calibratedValue, 20'000);
}

TEST_F(Measuring, ReturnsToLiveValuesWhenACollectionComesToNothing) {
  Connect();
  const auto isBack = [&] {
    return device->GetCollectionState() == NOT_COLLECTING && device->ReadyForCollection() &&
           ShowsLiveValues();
  };
  const auto onlyLive = [](Device& device) { return device.GetRunState() == QUERYING; };

  driver->On("PrepareCollection", onlyLive);
  EXPECT_FALSE(device->PrepareForCollection({}));
  EXPECT_TRUE(isBack());
  driver->On("PrepareCollection", nullptr);

  ASSERT_TRUE(device->PrepareForCollection({}));
  ASSERT_TRUE(Reaches(QUERYING));
  device->CancelPreparation();
  EXPECT_TRUE(isBack());

  driver->On("StartCollection", onlyLive);
  ASSERT_TRUE(device->PrepareForCollection({}));
  EXPECT_TRUE(device->StartCollection(false));
  EXPECT_FALSE(device->IsCollecting(true));
  EXPECT_TRUE(isBack());
  EXPECT_FALSE(device->StartRemoteMeasuring(true));
  EXPECT_TRUE(isBack());
}

TEST_F(Measuring, StopsARunThatIsStillStartingAndReportsADriverThatCannotStop) {
  Connect();
  ASSERT_TRUE(device->PrepareForCollection({}));
  driver->On("StopCollection", [](Device& device) { return device.GetRunState() != MEASURING; });
  ASSERT_TRUE(device->StartCollection(false));
  EXPECT_TRUE(device->StopCollection());
  EXPECT_EQ(observer->Count("Communication Failed"), 1);
  EXPECT_EQ(device->GetCollectionState(), NOT_COLLECTING);
}

TEST_F(Measuring, TurnsCountsIntoRecordsAndCanBeStoppedWhileNoDataCome) {
  struct CountingDriver : FakeDriver {
    int GetRawMeasurements(DeviceChild&, int* counts, long long* times, int) override {
      counts[0] = 21;
      times[0] = 500'000;
      return 1;
    }
  };
  struct CountingChannel : FakeChannel {
    using FakeChannel::FakeChannel;
    using FakeChannel::ProcessMeasurements;
    int ProcessMeasurements(std::shared_ptr<Data>* records, const int* counts,
                            const long long* times, int) override {
      records[0] = std::make_shared<Data>();
      records[0]->kind = Data::kRaw;
      records[0]->rawValue = counts[0];
      records[0]->time = times[0] / 1e6;
      return 1;
    }
  };
  struct SilentDevice : FakeDevice {
    explicit SilentDevice(DeviceInterface& driver)
        : FakeDevice(DeviceType::FEN_LINK, "raw", driver) {
      mUseRawMeasurements = true;
    }
    bool WaitForData(uint32_t timeoutMs) override {
      if (++waits == 1) return true;
      WaitForQuitWaitingForData(timeoutMs);
      return false;
    }
    std::atomic<int> waits{0};
  };
  const auto counting = std::make_shared<CountingDriver>();
  world.AddDriver(counting);
  const auto silent = Device::Create<SilentDevice>(*counting);
  const DeviceChild& counter = silent->AddChannel<CountingChannel>(channel->GetSensorInfo());
  device = silent;
  device->SetSourceId(observer->sourceId);
  device->SetLockTimeoutMs(60'000);
  Connect();
  Measure();
  ASSERT_TRUE(Eventually([&] { return silent->waits > 1; }));
  EXPECT_EQ(counter.GetSensor()->GetBuffer().GetCount(), 1u);
  EXPECT_EQ(counter.GetSensor()->GetLatestMeasurement()->calibratedValue, 42);
  EXPECT_TRUE(device->StopCollection());
}

// ---- attributes

using Attributes = DeviceTest;

TEST_F(Attributes, AreReadUntilEachHasAValueAndThenOnlyWhileMonitored) {
  Clock::Hurry(10);
  const auto gain = device->AddDeviceAttribute(3, AttributeType::ATTRIB_TYPE_VALUE, "Gain");
  EXPECT_EQ(device->AddDeviceAttribute(3, AttributeType::ATTRIB_TYPE_LIST, "Again"), nullptr);
  DeviceAttribute::Traits traits;
  traits.max = 10;
  gain->SetTraits(traits);
  driver->Refuse("ReadDeviceAttributeValue");
  Connect();
  ASSERT_TRUE(driver->WaitFor("ReadDeviceAttributeValue", 2));
  EXPECT_FALSE(device->HasDeviceAttributes());
  driver->On("ReadDeviceAttributeValue", nullptr);
  ASSERT_TRUE(observer->Hears("info"));
  EXPECT_TRUE(device->HasDeviceAttributes());

  const int reads = driver->Count("ReadDeviceAttributeValue");
  EXPECT_FALSE(device->WriteDeviceAttributeValues({{99, 1}, {3, 25}}, false));
  EXPECT_EQ(gain->GetValue(), 10);
  Measure();
  EXPECT_EQ(driver->Count("ReadDeviceAttributeValue"), reads);
  device->EnableMonitoredAttributes({99, 3});
  EXPECT_TRUE(driver->WaitFor("ReadDeviceAttributeValue", reads + 2));
}

// ---- calibrating

using Calibrating = DeviceTest;

TEST_F(Calibrating, WalksThroughTheStepsInOrderAndSavesOnlyAtTheEnd) {
  Clock::Hurry(10);
  Connect();
  const auto process = AddProcess();
  ASSERT_TRUE(device->StartCalibrating(process));
  EXPECT_FALSE(device->StartCalibrating(process));
  EXPECT_FALSE(device->StopCalibrating(true)) << "a step is left";
  EXPECT_EQ(driver->Count("SaveCalibration"), 0);

  for (const bool driverSaves : {true, false}) {
    driver->On("SaveCalibration", [=](Device&) { return driverSaves; });
    driver->Refuse("ExecuteCalibrationStep");
    const int attempts = driver->Count("ExecuteCalibrationStep");
    const int results = observer->Count("result low");
    ASSERT_TRUE(device->StartCalibrating(process));
    EXPECT_FALSE(device->StartCalibrationStep(7, 2, 0));
    EXPECT_FALSE(device->StartCalibrationStep(8, 1, 0));
    EXPECT_FALSE(device->StopCalibrationStep(7, 1, true));
    ASSERT_TRUE(device->StartCalibrationStep(7, 1, 6.5));
    EXPECT_FALSE(device->StartCalibrationStep(7, 1, 7.5));
    EXPECT_EQ(process->GetStep(1)->GetDictionary().Get("inputValue").AsDouble(), 7.5);
    ASSERT_TRUE(driver->WaitFor("ExecuteCalibrationStep", attempts + 2));
    driver->On("ExecuteCalibrationStep", nullptr);
    ASSERT_TRUE(observer->Hears("result low", results + 1));
    ASSERT_TRUE(device->StopCalibrationStep(7, 1, true));

    ASSERT_TRUE(device->StartCalibrationStep(7, 2, 0));
    ASSERT_TRUE(observer->Hears("result high", results + 1));
    ASSERT_TRUE(device->StopCalibrationStep(7, 2, true));
    EXPECT_EQ(device->StopCalibrating(true), driverSaves);
    EXPECT_EQ(process->GetStep(2)->GetState(), CalibrationStepState::STEP_STOPPED);
    EXPECT_TRUE(ShowsLiveValues());
  }
  EXPECT_EQ(driver->Count("SaveCalibration"), 2);
}

TEST_F(Calibrating, AnswersFalseAtOnceWhenTheDriverRefuses) {
  Connect();
  driver->Refuse("StartCalibrationProcess");
  const auto start = std::chrono::steady_clock::now();
  EXPECT_FALSE(device->StartCalibrating(AddProcess()));
  // Far below the half minute after which any request gives up.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  EXPECT_FALSE(device->StartCalibrating(nullptr));
  EXPECT_FALSE(device->StopCalibrating(false));
  EXPECT_TRUE(ShowsLiveValues());
  EXPECT_EQ(driver->Count("StartCalibrationProcess"), 1);
  EXPECT_TRUE(device->Disconnect(true));
}

TEST_F(Calibrating, GivesWayToACollectionThatIsAskedForBeforeItBegins) {
  Connect();
  ASSERT_TRUE(device->PrepareForCollection({}));
  // Asked from inside a query, so that both requests wait for the thread together.
  driver->On("CheckBattery", [process = AddProcess()](Device& device) {
    return device.StartCalibrating(process) && device.StartCollection(false);
  });
  device->SetLiveReadoutRate(0.25);
  ASSERT_TRUE(Reaches(MEASURING));
  EXPECT_TRUE(driver->WaitFor("GetMeasurements", driver->Count("GetMeasurements") + 3));
  EXPECT_EQ(driver->Count("StartCalibrationProcess"), 0);
  EXPECT_TRUE(device->StopCollection());
}

TEST_F(Calibrating, OffersASensorTheProcessesOfItsChannel) {
  Connect();
  const auto process = AddProcess();
  const auto step = std::make_shared<BlockingStatusCalibrationStep>(1, "other", 1);
  const auto other = device->AddCalibrationProcess(8, "Other");
  other->AddStep(step);
  EXPECT_THAT(device->GetCalibrationProcesses(channel->GetSensor()), ElementsAre(process));
  step->AddStepCommand(2, "both", 3);
  EXPECT_THAT(device->GetCalibrationProcesses(channel->GetSensor()), ElementsAre(process, other));
}

// ---- logging on the device

class RemoteLogging : public DeviceTest {
 protected:
  RemoteLogging() {
    Clock::Hurry(10);
    device->EnableOfflineCollections(true);
    device->UpdateOfflineCollectionStatus(device, OfflineLoggingStatus::WAITING);
  }
};

TEST_F(RemoteLogging, FollowsARunThatIsUnderWayWithoutDisturbingIt) {
  for (int connection = 0; connection < 2; ++connection) {
    device->Disconnect(true);
    Connect();
    ASSERT_TRUE(device->IsCollecting(true));
    EXPECT_EQ(device->GetRunState(), REMOTE_MEASURING);
    EXPECT_NE(channel->GetSensor(), nullptr);
  }
  EXPECT_TRUE(device->StartRemoteMeasuring(true));
  EXPECT_FALSE(device->StopCollection());
  EXPECT_FALSE(device->PrepareForCollection({}));
  EXPECT_FALSE(device->Identify());
  EXPECT_EQ(device->GetCollectionState(), COLLECTING);
  for (const char* operation : {"PrepareCollection", "StartCollection", "StopCollection"})
    EXPECT_EQ(driver->Count(operation), 0) << operation;

  device->UpdateOfflineCollectionStatus(device, OfflineLoggingStatus::COMPLETED);
  EXPECT_TRUE(ShowsLiveValues());
  Measure();  // no stop is left over for it
  channel->Feed({1});
  EXPECT_TRUE(Eventually([&] { return channel->GetSensor()->GetLatestMeasurement() != nullptr; }));
}

TEST_F(RemoteLogging, KeepsLoggingWhenAStopFails) {
  Connect();
  ASSERT_TRUE(device->IsCollecting(true));
  driver->Refuse("StopCollection");
  EXPECT_FALSE(device->StopRemoteMeasuring(true));
  EXPECT_FALSE(device->StopEverything(true));
  EXPECT_EQ(device->GetRunState(), REMOTE_MEASURING);
  driver->On("StopCollection", nullptr);
  EXPECT_TRUE(device->StopRemoteMeasuring(true));
  EXPECT_TRUE(ShowsLiveValues());
}

TEST_F(RemoteLogging, ShowsLiveValuesAgainWhenAStartIsWithdrawn) {
  device->UpdateOfflineCollectionStatus(device, OfflineLoggingStatus::NOT_SETUP);
  Connect();
  ASSERT_TRUE(device->PrepareForCollection({}));
  Gate query;
  driver->On("CheckBattery", query.Script());
  device->SetLiveReadoutRate(0.25);
  ASSERT_TRUE(query.IsReached());
  EXPECT_TRUE(device->StartRemoteMeasuring(false));
  EXPECT_TRUE(device->StopRemoteMeasuring(true));
  query.Open();
  EXPECT_TRUE(ShowsLiveValues());
}

TEST_F(RemoteLogging, LendsTheDeviceForARetrieval) {
  Connect();
  ASSERT_TRUE(device->IsCollecting(true));
  EXPECT_FALSE(device->StartRemoteRetrieval(true));
  for (const bool disconnects : {false, true}) {
    ASSERT_TRUE(device->StopEverything(true));
    ASSERT_TRUE(device->StartRemoteRetrieval(true));
    EXPECT_TRUE(device->StartRemoteRetrieval(true));
    EXPECT_EQ(driver->Count("UnlockDevice"), driver->Count("LockDevice") + 1);
    EXPECT_TRUE(disconnects ? device->Disconnect(true)
                            : device->StopRemoteRetrieval(true) && ShowsLiveValues());
  }
}

}  // namespace
}  // namespace qor
