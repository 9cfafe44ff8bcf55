// What needs no connection: descriptions, statuses, attributes and the list of a driver.

#include <ctime>

#include "src/devices/DeviceSpecBase.h"
#include "tests/devices/DeviceTest.h"

namespace qor {
namespace {

using ::testing::ElementsAre;

using DeviceModel = DeviceTest;

// The loop runs past the last named type: 21 and 22 lie beyond the table and count as USB, which
// keeps them out of the list.
TEST(DeviceTypes, HaveNamesAndTransportsWithinTheirTablesOnly) {
  std::string wireless;
  for (uint32_t type = 0; type < 23; ++type)
    if (const auto transport = GetTransportForType(DeviceType{type});
        transport != DeviceTransport::USB)
      wireless += std::to_string(type) + toString(transport) + " ";
  EXPECT_EQ(wireless, "5RFCOMM 9BLE 11BLE 13BLE 15BLE 17BLE 19BLE ");
  EXPECT_EQ(toString(DeviceType::SOFT), "Soft");
  EXPECT_EQ(toString(DeviceError::REMOTE_LOGGING_RETRIEVAL_FAILED),
            "Remote Logging Data Retrieval Failed");
  // One value beyond the names of each enum; all three give an empty text.
  EXPECT_EQ(toString(DeviceType{21}) + toString(DeviceRunState{8}) + toString(DeviceError{14}), "");
}

// While COMMUNICATION_FAILED stands, LOCK_FAILED is swallowed; NONE clears the error without a
// note, so BUFFER_OVERFLOW is reported again. Four calls thus leave two notes.
TEST_F(DeviceModel, ReportsAnErrorOnceUntilItIsClearedAndOtherNewsWhenTheyChange) {
  using enum DeviceError;
  for (const DeviceError error : {COMMUNICATION_FAILED, LOCK_FAILED, NONE, BUFFER_OVERFLOW})
    device->SetError(error);
  device->SetBattery(false, -1);
  device->SetRSSI(0);
  // Two freezes need two unfreezes. The battery changes while one freeze is still held, and the
  // news of it appears a single time in the list.
  device->FreezeNotifications();
  device->FreezeNotifications();
  device->UnfreezeNotifications();
  device->SetBattery(true, -1);
  device->UnfreezeNotifications();
  EXPECT_THAT(observer->Events(),
              ElementsAre("Communication Failed", "Buffer Overflow", "info", "update"));
}

TEST_F(DeviceModel, MovesItsStatusesAlongLegalTransitionsOnly) {
  struct Counting : FakeDevice {
    using FakeDevice::FakeDevice;
    // Writes both statuses directly, past the transition rules, so that any starting point can be
    // tried, including numbers that no normal course would reach.
    void Set(uint32_t status) {
      mFiniteCollectionStatus = FiniteCollectionStatus{status};
      mOfflineLoggingStatus = OfflineLoggingStatus{status};
    }
    void ClearFiniteCaches() override { ++finiteClears; }
    void ClearOfflineCaches() override { ++offlineClears; }
    int finiteClears = 0, offlineClears = 0;
  };
  const auto logger = Device::Create<Counting>(DeviceType::FEN_DIRECT, "logger", *driver);
  EXPECT_TRUE(logger->EnableFiniteCollections(true));
  // Switching off answers false, yet the status still reads FINITE_IDLE afterwards.
  EXPECT_FALSE(logger->EnableFiniteCollections(false));
  EXPECT_EQ(logger->GetFiniteCollectionStatus(), FiniteCollectionStatus::FINITE_IDLE);

  std::vector<int> finite, offline;  // "from" is the tens
  // Tries all pairs of the statuses 0 to 9. The tens give the start and the units the target: move
  // 23 starts at 2 and asks for 3. The start is set anew for every pair, so an accepted move does
  // not influence the next.
  for (uint32_t move = 0; move < 100; ++move) {
    logger->Set(move / 10);
    if (logger->UpdateFiniteCollectionStatus(FiniteCollectionStatus{move % 10}))
      finite.push_back(move);
    if (logger->UpdateOfflineCollectionStatus(logger, OfflineLoggingStatus{move % 10}))
      offline.push_back(move);
  }
  // A finite status refuses a move to itself, so 22 or 33 is absent here, while the offline list
  // below accepts 22, 33, 44 and 55.
  EXPECT_EQ(finite, (std::vector{23, 25, 26, 32, 34, 35, 42, 45, 47, 52, 53, 56, 62, 63, 65, 67}));
  EXPECT_EQ(offline, (std::vector{22, 23, 24, 25, 32, 33, 34, 42, 44, 45, 46, 52, 53, 55, 56}));
  EXPECT_EQ(logger->finiteClears, 4);
  EXPECT_EQ(logger->offlineClears, 4);
  // This equals the number of accepted offline moves; the sixteen finite ones add no updates to
  // the host.
  EXPECT_EQ(observer->Count("update"), 15);
}

// The value is first brought between min and max and then rounded to a multiple of the step,
// halves away from zero: 3.25 with step 0.5 is 6.5 steps, becomes 7 and gives 3.5. The multiples
// count from zero and not from min, so 0.1 with step 0.25 ends at 0, below its min. A step of 0
// means no rounding, and with min 10 above max 5 the min wins.
TEST(DeviceAttributes, BringValuesIntoTheirLimitsAndThenOntoTheirSteps) {
  const struct {
    double min, max, step, given, expected;
  } cases[] = {{0, 100, 0, 150, 100},   {0, 100, 0, -5, 0},          {0, 100, 0, 42.5, 42.5},
               {0, 10, 0.5, 3.25, 3.5}, {-10, 10, 0.5, -3.25, -3.5}, {0.1, 1, 0.25, 0.1, 0},
               {10, 5, 0, 7, 10}};
  for (const auto& each : cases) {
    DeviceAttribute::Traits traits;
    traits.min = each.min;
    traits.max = each.max;
    traits.step = each.step;
    DeviceAttribute number({}, 1, AttributeType::ATTRIB_TYPE_VALUE, ""),
        action({}, 2, AttributeType::ATTRIB_TYPE_ACTION, "");
    number.SetTraits(traits);
    action.SetTraits(traits);
    double value = each.given;
    // An action takes no value: it answers false and must leave the number alone, since the next
    // line works on the same variable.
    EXPECT_FALSE(action.ValidateValueForWriting(value));
    // The answer tells whether the value had to be changed, not whether it was valid.
    EXPECT_EQ(number.ValidateValueForWriting(value), each.given != each.expected);
    EXPECT_EQ(value, each.expected);
  }
}

TEST_F(DeviceModel, DescribesItself) {
  // These two keys are left out as long as the device has nothing to list under them.
  for (const char* key : {"calibrationProcesses", "deviceAttributes"})
    EXPECT_FALSE(device->GetDictionary().HasKey(key));
  device->UpdateInfo([](DeviceInfo& info) {
    // This type of device does not pass the name on, so it is missing from the expected text
    // below.
    info.deviceName = "only for instruments";
    info.productName = "Probe";
    info.orderCode = "HXL-TMP";
    info.serialNumber = "07";
    info.firmwareVersionPrimary = "1.2";
    info.firmwareVersionSecondary = "3.4";
    info.hasFactoryCalibration = info.usingUserCalibration = true;
  });
  device->SetBattery(true, 80);
  AddProcess();
  device->AddDeviceAttribute(3, AttributeType::ATTRIB_TYPE_LIST, "Range")
      ->SetTraits({.units = "V",
                   .available = true,
                   .visible = true,
                   .max = 1,
                   .elements = {"low", "high"}});
  // The whole dictionary is compared, so a key that is added or dropped anywhere shows up here.
  // Dates that were not set appear as the text "-1", and the input step starts at 4, the lower end
  // of its range.
  EXPECT_EQ(Canonical(device->GetDictionary()), Canonical(R"({
      "battery": {"percent": 80, "charging": true}, "canIdentify": true, "productName": "Probe",
      "orderCode": "HXL-TMP", "serialNumber": "07", "type": "Fen Direct", "manufactureDate": "-1",
      "userCalibrationDate": "-1", "factoryCalibrationDate": "-1", "hasUserCalibration": false,
      "usingUserCalibration": true, "hasFactoryCalibration": true, "usingFactoryCalibration": false,
      "hasDeviceAttributes": false, "supportsFiniteCollections": true, "numberOfLoggedRuns": 0,
      "calibrationProcesses": [{"id": 7, "description": "Two points", "steps": [
        {"id": 1, "description": "low", "type": "Input", "inputValue": 4, "inputUnits": "pH",
         "inputMin": 4, "inputMax": 10},
        {"id": 2, "description": "high", "type": "BlockingResult"}]}],
      "deviceAttributes": [{"id": 3, "description": "Range", "type": "attrib-type-list", "value": 0,
        "visible": true, "writable": false, "units": "V", "min": 0, "max": 1,
        "elements": ["low", "high"]}],
      "hasUpgradableFirmware": true, "hasUserConfigurableChannels": false,
      "firmware": {"primary": "1.2", "secondary": "3.4", "hasUpdate": false},
      "channels": [{"name": "CH1", "id": 1, "number": 1, "enabled": true}]})"));

  const std::time_t made = 1'700'000'000;
  // The info stores broken-down local time. The dictionary has to turn it back into the same
  // seconds, whatever time zone the machine uses.
  device->UpdateInfo([&](DeviceInfo& info) { localtime_r(&made, &info.manufactureDate); });
  EXPECT_EQ(device->GetDictionary().Get("manufactureDate").AsString(), "1700000000");
}

TEST_F(DeviceModel, DescribesAnInstrumentsProfiles) {
  struct Instruments : FakeDriver {
    // Answers by the type of the device, so that one driver can serve both the oven and the cell.
    bool GetGCDeviceInfo(Device& device, GCDeviceInfo& info) override {
      info.modelCode = 3;
      return device.IsGCDevice();
    }
    bool GetCVSProfileRanges(Device& device, CVSProfileRanges&) override {
      return device.IsCVSDevice();
    }
    bool GetCVSElectrodeType(Device&, CVSElectrodeType& type) override {
      type = CVSElectrodeType::kExternal;
      return true;
    }
  };
  const auto instruments = std::make_shared<Instruments>();
  world.AddDriver(instruments);
  device = instruments->MakeDevice("oven", DeviceType::GC_USB);
  // The ranges are not in the description of a device that has not been connected.
  EXPECT_FALSE(device->GetDictionary().HasKey("gcProfileRanges"));
  Connect();
  EXPECT_EQ(instruments->Count("StartCollection"), 0);  // it has no live readouts
  // Builds the dictionary anew at each call, because the profile of the host changes between the
  // checks.
  const auto shown = [&] { return GCHeatProfile(device->GetDictionary().Get("gcDefaultProfile")); };
  EXPECT_EQ(shown(), HXL_GC_DEFAULT_PROFILE);
  // The host's own profile is shown in place of the default as long as it is acceptable. Raising
  // the pressure from 21 to 21.5 is enough to make the device fall back to the default.
  observer->profile = GCHeatProfile(30, 0, 10, 160, 450, 21);
  EXPECT_EQ(shown(), *observer->profile);
  observer->profile->pressure = 21.5;
  EXPECT_EQ(shown(), HXL_GC_DEFAULT_PROFILE);

  // The cell is described without a connection, and its electrode type comes from the driver's
  // answer above.
  const auto cell = instruments->MakeDevice("cell", DeviceType::HXL_CVS_BLE)->GetDictionary();
  EXPECT_EQ(cell.Get("cvsElectrodeType").AsString(), "external");
  EXPECT_EQ(CVSProfile(cell.Get("ocpDefaultProfile")).duration, 180);
  EXPECT_TRUE(cell.HasKey("cvsProfile"));
  EXPECT_FALSE(cell.HasKey("deviceName"));
}

TEST_F(DeviceModel, DescribesASpectrometerAndBeginsEachExperimentWithItsFirstChannel) {
  struct Spectrometer : DeviceSpecBase {
    using DeviceSpecBase::DeviceSpecBase;
    // The 7 has no name and is left out of the described list, so three modes give two names.
    std::vector<int> GetSupportedModes() const override { return {0, 1, 7}; }
    int GetSpecMode() const override { return mode; }
    int GetMaxWavelength() const override { return 950; }
    int mode = 4;
  };
  const auto spectrometer = Device::Create<Spectrometer>(DeviceType::SPEC, "prism", *driver);
  const auto description = spectrometer->GetDictionary();
  EXPECT_EQ(Canonical(description.Get("supportedSpectrumModes")),
            Canonical(R"(["raw", "absorbance"])"));
  EXPECT_EQ(description.Get("spectrumMode").AsString(), "fluorescence");
  EXPECT_EQ(description.Get("maxWavelength").AsInt(), 950);
  EXPECT_EQ(Canonical(description.Get("customRangeMax")), Canonical(pp::Var(0)));
  spectrometer->mode = 0;
  EXPECT_EQ(spectrometer->GetDictionary().Get("spectrumMode").AsString(), "");

  for (const int number : {0, 1, 2})
    spectrometer->AddChild(
        std::make_unique<DeviceChild>(*spectrometer, "", number, 0, 0, false, number != 1));
  // The children start the opposite way round: the last constructor argument is true for the
  // numbers 0 and 2 and false for 1. Afterwards channel 1 alone has to be enabled.
  spectrometer->PrepareForNewExperiment();
  for (const DeviceChild* each : spectrometer->GetChildren())
    EXPECT_EQ(each->IsEnabled(), each->GetChannel() == 1);
}

// Devices are matched by exact name, so the repeated "a" is added once, while "A" is a different
// device. In the second list "b" is known and merely has a new signal strength, which gives
// "info". The missing "a" is removed at once, but the missing "s", which is a BLE device, stays
// for the time being.
TEST_F(DeviceModel, ADriverListsWhatItFindsByName) {
  using enum DeviceType;
  driver->UpdateDeviceList(
      {{FEN_LINK, "a", 0}, {FEN_DIRECT_BLE, "b", -40}, {SPEC_BLE, "s", 0}, {FEN_LINK, "a", 0}});
  driver->UpdateDeviceList({{FEN_LINK, "A", 0}, {FEN_DIRECT_BLE, "b", -50}});
  EXPECT_THAT(observer->Events(), ElementsAre("+a", "+b", "+s", "info", "+A", "-a"));

  const auto wireless = driver->GetDevices().front();
  EXPECT_EQ(wireless->GetRSSI(), -50);
  ASSERT_TRUE(wireless->Connect(true));
  // Removes "s", while "b" is also a BLE device but connected, and therefore stays.
  driver->ClearUnconnectedBLEDevicesFromList();
  EXPECT_EQ(observer->Count("-s"), 1);
  // The id of another experiment has no effect. The right one announces "b" and "A" a second time,
  // which makes four notes together with the first two.
  driver->PopulateExperiment(observer->GetExperimentId() + 1);
  driver->PopulateExperiment(observer->GetExperimentId());
  EXPECT_EQ(observer->Count("+b") + observer->Count("+A"), 4);

  driver->UpdateDeviceList({});
  // The test still holds its own pointer to the device, so the connection can be checked after the
  // shutdown.
  driver->Shutdown();  // it has left the list, but it is still this driver's
  EXPECT_FALSE(wireless->IsConnected());
}

}  // namespace
}  // namespace qor
