// The simulated drivers as a device's thread uses them, mostly without it, and on a held clock.

#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

#include "src/devices/Data.h"
#include "src/devices/USBDeviceList.h"
#include "src/host/Application.h"
#include "src/host/FeatureFlags.h"
#include "src/host/NaClJSON.h"
#include "src/platform/Clock.h"
#include "src/sensors/HXLMapParser.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorInfo.h"
#include "src/simulated/DeviceInterfaceSoft.h"
#include "src/simulated/DeviceInterfaceSoft2.h"
#include "src/simulated/DeviceSoft2.h"
#include "src/simulated/Soft2Channel.h"
#include "src/simulated/SoftChannels.h"

namespace qor {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pointwise;
using testing::SizeIs;
using Records = std::vector<std::shared_ptr<Data>>;

pp::VarDictionary Json(const std::string& text) {
  return pp::VarDictionary(NaClJSON::ToVar(text));
}

std::vector<double> Field(const Records& records, double Data::*field) {
  std::vector<double> values;
  for (const auto& record : records) values.push_back((*record).*field);
  return values;
}

auto Near(const std::vector<double>& values) {
  return Pointwise(DoubleNear(1e-9), values);
}

// Runs a driver on a clock that stands still at 1000 s until a test advances it, so the number of
// samples due is exact. The driver is a member and therefore made before the clock is held, while
// devices are created afterwards. The destructor shuts the driver down before it lets the clock
// go.
template <class Driver>
class Simulated : public testing::Test {
 protected:
  Simulated() { Clock::Hold(1000); }
  ~Simulated() override {
    driver->Shutdown();
    Clock::Release();
  }

  // The period is set between preparing and starting, and on each channel the device has at that
  // moment; a channel added later would miss it.
  void Start(Device& device, double period) {
    driver->PrepareCollection(device);
    for (DeviceChild* channel : device.GetChildren()) channel->SetSamplePeriod(period);
    EXPECT_TRUE(driver->StartCollection(device));
  }

  // Offers the driver `max` empty slots and cuts the list to the number it filled. Reading uses
  // samples up: the next call goes on after the last one returned, which also holds for Times.
  Records Read(Device& device, int max = 10000, size_t channel = 0) {
    Records records(max);
    records.resize(driver->GetMeasurements(*device.GetChildren()[channel], records.data(), max));
    return records;
  }
  std::vector<double> Times(Device& device, int max = 10000) {
    return Field(Read(device, max), &Data::time);
  }

  const std::shared_ptr<Driver> driver = std::make_shared<Driver>();
};

// ---- the simple device

struct Chromatograph : Simulated<DeviceInterfaceSoft> {
  // The application type has to be set before CreateDevice, because it decides on the channels:
  // under kKelbrin the simple device has none.
  Chromatograph() {
    SetApplicationType(ApplicationType::kLowdry);
    device = driver->CreateDevice({DeviceType::SOFT, "0x29a", 0});
  }
  // The application type, the flags and the USB list are global and would otherwise reach into the
  // next test. This runs before the base destructor shuts the driver down.
  ~Chromatograph() override {
    SetApplicationType(ApplicationType::kNone);
    FeatureFlags::Instance()->Uninit();
    USBDeviceList::Instance()->Clear();
  }

  std::shared_ptr<Device> device;
};

TEST_F(Chromatograph, ComesAndGoesWithItsEntryInTheUsbList) {
  SetApplicationType(ApplicationType::kKelbrin);
  // The devices are named after a number in hex, 255 giving 0xff, and the second entry isn't a
  // simulated device, so two of the three appear.
  for (const USBDeviceDesc entry : {USBDeviceDesc(255, 666, 666), {2, 666, 1}, kSoftDeviceDesc})
    USBDeviceList::Instance()->Add(entry);
  driver->SearchForDevices();
  const auto devices = driver->GetDevices();
  ASSERT_THAT(devices, SizeIs(2));
  EXPECT_EQ(devices[0]->GetName(), "0xff");
  EXPECT_EQ(devices[1]->GetName(), "0x29a");
  EXPECT_THAT(devices[0]->GetChildren(), IsEmpty());

  USBDeviceList::Instance()->Clear();
  driver->SearchForDevices();
  EXPECT_THAT(driver->GetDevices(), IsEmpty());
}

TEST_F(Chromatograph, PlaysItsTraceWithTheTracesTimesThenHoldsItsEnd) {
  Start(*device, 0.5);
  EXPECT_THAT(Times(*device), IsEmpty());
  Clock::Advance(1.2);
  // Samples fall due at 0, 0.5 and 1 s, but carry the times of the trace, whose points are 0.25 s
  // apart.
  EXPECT_THAT(Times(*device), ElementsAre(0, 0.25, 0.5));
  Clock::Advance(809);
  const Records rest = Read(*device);
  // After 810.2 s, samples 0 to 1620 are due, 1621 in all, of which 3 are already read. Index 396
  // - 3 is therefore sample 396. Past the end of the trace its last value, 49, is repeated, and
  // the time becomes that of the sample: 1620 x 0.5 = 810.
  ASSERT_THAT(rest, SizeIs(1618));
  EXPECT_EQ(rest[396 - 3]->calibratedValue, 165);
  EXPECT_EQ(rest.back()->calibratedValue, 49);
  EXPECT_EQ(rest.back()->time, 810);

  FeatureFlags::Instance()->Init(Json(R"({"feature": [
      {"name": "ff-fast-soft-device-collection", "description": "", "enabled": true}]})"));
  Start(*device, 0.5);
  // With the flag, 0.12 s brings the three samples that took 1.2 s before, and their times stay
  // the same.
  Clock::Advance(0.12);
  EXPECT_THAT(Times(*device), ElementsAre(0, 0.25, 0.5));
}

TEST_F(Chromatograph, ItsOvenWarmsToTheStartTemperature) {
  const auto oven = [&] {
    bool ready = false;
    double temperature = 0, pressure = 0;
    EXPECT_TRUE(driver->CheckGCReady(*device, ready, temperature, pressure));
    return std::tuple(ready, temperature, pressure);
  };
  EXPECT_EQ(oven(), std::tuple(true, 0, 1));
  // The oven heads for 50, the first value of the profile, and takes the pressure from the last,
  // 7. It is at 25 after 30 s and stays at 50 once there. Without a profile it counts as ready at
  // once.
  driver->SetGCHeatProfile(*device, GCHeatProfile(50, 1, 5, 80, 1, 7));
  Clock::Advance(30);
  EXPECT_EQ(oven(), std::tuple(false, 25, 7));
  Clock::Advance(270);
  EXPECT_EQ(oven(), std::tuple(true, 50, 7));
  driver->ClearGCHeatProfile(*device);
  EXPECT_EQ(oven(), std::tuple(true, 0, 1));
}

TEST_F(Chromatograph, ASineChannelFollowsItsSettings) {
  auto channel = std::make_unique<SoftSineChannel>(*device, "sine", 1, 1, 2, true, true);
  // Frequency 0.25, amplitude 2 and offset 10 make a quarter turn per second: 10, 12, 10, 8. The
  // channel must be added before Start, which gives it its period, and is read as index 1, after
  // the device's own.
  channel->Configure(0.25, 2, 10);
  device->AddChild(std::move(channel));
  Start(*device, 1);
  Clock::Advance(3.5);
  EXPECT_THAT(Field(Read(*device, 10, 1), &Data::rawValue), Near({10, 12, 10, 8}));
}

// ---- the configurable devices

struct Configurable : Simulated<DeviceInterfaceSoft2> {
  // A device whose first channel measures its sample's number.
  std::shared_ptr<Device> AddCounter(const std::string& orderCode = "HXL-TMP") {
    const auto device = driver->AddDevice(orderCode);
    SetFunction(*device, "reflection");
    return device;
  }
  // Configures the first channel alone, and may be called during a run. The name is pasted into
  // the JSON as it is, so it can't contain quotes.
  void SetFunction(const Device& device, const std::string& function) {
    EXPECT_TRUE(driver->SetDeviceConfig(
        device.GetUniqueId(), Json(R"({"channels": [{"function": ")" + function + R"("}]})")));
  }

  static std::vector<int> Enabled(const Device& device) {
    std::vector<int> numbers;
    for (const DeviceChild* channel : device.GetChildren())
      if (channel->IsEnabled()) numbers.push_back(channel->GetChannel());
    return numbers;
  }
  static pp::Var Status(const Device& device, const char* key) {
    return pp::VarDictionary(device.GetOfflineCollectionStatusDictionary()).Get(key);
  }
  // On the device's own thread, which alone knows that this is no live run.
  void StartLogging(Device& device, double period) {
    CollectionParams params;
    params.delta = period;
    params.remoteLogging = true;
    EXPECT_TRUE(driver->PrepareRemoteLogging(device, params, true));
    // A failed ASSERT leaves just this helper, and the test that called it goes on.
    ASSERT_TRUE(device.Connect(true));
    DeviceChild& channel = *device.GetChildren()[0];
    channel.AttachSensor(std::make_shared<Sensor>(SensorInfo::CopyOf(channel.GetSensorInfo()), 0));
    EXPECT_TRUE(device.PrepareForCollection(params) && device.StartRemoteMeasuring(true));
  }
  std::vector<double> Retrieve(Device& device) {
    // With false as the last argument no document is needed; the same call with true fails for
    // document 0.
    EXPECT_TRUE(driver->RetrieveRemoteData(device, 0, false));
    return Field(device.GetChildren()[0]->GetRemoteData(), &Data::rawValue);
  }
};

TEST_F(Configurable, DevicesAreNumberedAndOnlyAMissingMapUsesANumberUp) {
  const int first = std::stoi(driver->AddDevice("QW-HR")->GetUniqueId());
  for (const char* code : {"", "HXL", "hxl-TMP", "HXL-XXX"}) EXPECT_FALSE(driver->AddDevice(code));
  const auto probe = driver->AddDevice("FEN-TEMP");
  // The four refused codes use up one number between them, so the next device is first + 2.
  const std::string id = std::to_string(first + 2);
  EXPECT_EQ(probe->GetName(), "FEN-TEMP (SOFT) " + id);
  EXPECT_EQ(driver->QuerySensorId(*probe->GetChildren()[0]), 60);

  // Ids are compared as text, so a leading zero makes a different one.
  EXPECT_FALSE(driver->RemoveDevice("0" + id));
  EXPECT_TRUE(driver->RemoveDevice(id));
  EXPECT_FALSE(driver->RemoveDevice(id));
  EXPECT_THAT(driver->GetDevices(), SizeIs(1));
}

TEST_F(Configurable, EveryBuiltInMapMakesADeviceThatMeasures) {
  for (const auto& entry : HXLMapParser::SensorMaps()) {
    SCOPED_TRACE(entry.orderCode);
    const auto device = driver->AddDevice(std::string(entry.orderCode));
    ASSERT_TRUE(device);
    ASSERT_THAT(device->GetChildren(), SizeIs(std::popcount(entry.channelMask)));
    EXPECT_FALSE(Enabled(*device).empty());
    Start(*device, 0.5);
    // Two samples are due after 0.7 s, at 0 and 0.5. Channels that are switched off deliver them
    // too.
    Clock::Advance(0.7);
    for (size_t i = 0; i < device->GetChildren().size(); ++i)
      EXPECT_THAT(Read(*device, 10, i), SizeIs(2));
  }
}

TEST_F(Configurable, AChannelSwitchesOffThoseThatCannotRunBesideIt) {
  const auto device = driver->AddDevice("HXL-MD");
  const auto channels = device->GetChildren();
  EXPECT_THAT(Enabled(*device), ElementsAre(5));
  // Index 2 is channel 7. Enabling it switches channel 5 off, and the sensor info goes with the
  // enabled state.
  channels[2]->SetChannelEnabled(true);
  EXPECT_THAT(Enabled(*device), ElementsAre(7));
  EXPECT_FALSE(channels[0]->GetSensorInfo());
  EXPECT_TRUE(channels[2]->GetSensorInfo());
}

TEST_F(Configurable, SamplesFallDueFromEachDevicesOwnStart) {
  const auto early = AddCounter(), late = AddCounter("FEN-MOTION");
  Start(*early, 0.25);
  Clock::Advance(1);
  Start(*late, 0.25);
  // The limit of 3 leaves the sample at 0.75 for the next read. The one at 1 s isn't given yet
  // while the clock stands exactly there; it takes the further 0.1 s.
  EXPECT_THAT(Times(*early, 3), ElementsAre(0, 0.25, 0.5));
  EXPECT_THAT(Times(*early), ElementsAre(0.75));
  Clock::Advance(0.1);
  EXPECT_THAT(Times(*early), ElementsAre(1));
  EXPECT_THAT(Times(*late), ElementsAre(0));

  // None of these periods can be divided by, and each must give no samples instead of an endless
  // run.
  for (const double period : {0.0, -1.0, double{NAN}}) {
    Start(*early, period);
    Clock::Advance(1);
    EXPECT_THAT(Times(*early), IsEmpty());
  }
}

TEST_F(Configurable, AFrozenDeviceRepeatsOneValueAndCatchesUpAfterwards) {
  const auto device = AddCounter();
  Start(*device, 0.5);
  EXPECT_TRUE(driver->FreezeDevice(device->GetUniqueId(), 50));
  // While frozen, a read gives one record however many samples are due, stamped with the time
  // since the start and not with a multiple of the period.
  for (const double time : {0.625, 1.25}) {
    Clock::Advance(0.625);
    const Records records = Read(*device);
    EXPECT_THAT(Field(records, &Data::rawValue), ElementsAre(50));
    EXPECT_THAT(Field(records, &Data::time), ElementsAre(time));
  }
  const auto sample = std::make_shared<Data>();
  device->GetChildren()[0]->GenerateData(sample);
  EXPECT_EQ(sample->rawValue, 50);

  // A new start doesn't lift the freeze. Once it is lifted, the samples that fell due in the
  // meantime, at 0, 0.5 and 1, are all delivered.
  Start(*device, 0.5);
  EXPECT_THAT(Field(Read(*device), &Data::rawValue), ElementsAre(50));
  Clock::Advance(1.25);
  EXPECT_TRUE(driver->UnfreezeDevice(device->GetUniqueId()));
  EXPECT_THAT(Times(*device), ElementsAre(0, 0.5, 1));
}

TEST_F(Configurable, APreparedDeviceLogsInsteadOfMeasuringLive) {
  const auto device = AddCounter();
  StartLogging(*device, 1);
  EXPECT_EQ(Status(*device, "offlineStatus").AsString(), "waiting");
  EXPECT_EQ(device->GetOfflineStartTime(), 1000 * Clock::SecondsSinceEpoch());  // its run's name
  Clock::Advance(2.5);
  EXPECT_THAT(Times(*device), IsEmpty());
  // Samples 0, 1 and 2 are already logged with their numbers. The change affects those from 3 on,
  // which get the constant's default of 1, so the log reads 0, 1, 2, 1, 1 after the stop at 4.5 s.
  SetFunction(*device, "const");
  Clock::Advance(1);
  EXPECT_EQ(Status(*device, "currentNumSamples").AsInt(), 4);
  Clock::Advance(1);
  EXPECT_TRUE(driver->StopCollection(*device));
  Clock::Advance(10);
  EXPECT_EQ(Status(*device, "offlineStatus").AsString(), "completed");
  EXPECT_EQ(Status(*device, "totalNumSamples").AsInt(), 8191);

  EXPECT_FALSE(driver->RetrieveRemoteData(*device, 0, true)) << "there is no experiment to take it";
  EXPECT_THAT(Retrieve(*device), ElementsAre(0, 1, 2, 1, 1));
  EXPECT_TRUE(driver->DeleteRemoteData(*device));
  EXPECT_FALSE(driver->RetrieveRemoteData(*device, 0, false));
}

TEST_F(Configurable, ALogHasAnEndWhateverThePeriod) {
  // At 1e-9 s a minute would hold 60 billion samples; the log stops at a million. A period of 0
  // logs nothing.
  for (const auto& [period, logged] : {std::pair(1e-9, 1'000'000), {0.0, 0}}) {
    const auto device = AddCounter();
    StartLogging(*device, period);
    Clock::Advance(60);
    EXPECT_EQ(Status(*device, "currentNumSamples").AsInt(), logged);
  }
}

TEST_F(Configurable, TheHandheldsSocketsChooseAWaveformForTheirSensor) {
  const auto device = driver->AddDevice("DRAV2");
  // The same auto id can give different waveforms on different sockets, as 13 and 99 do. The plain
  // sine's second coefficient, its frequency, is a tenth of the channel number, such as 0.2 on
  // channel 2. Socket 3 is plugged three times, so each sensor must replace the settings of the
  // one before.
  const struct {
    int channel, autoId;
    const char* function;
    std::vector<double> coefficients;
  } kCases[] = {
      {2, 0, "sin", {1.1, 0.2, 0}},  {4, 0, "pulse", {0, 1}},
      {1, 15, "ekg", {1.1, 0.1, 0}}, {3, 54, "const", {0.95}},
      {3, 0, "const", {0.95}},       {3, 99, "sin", {1.1, 0.3, 0}},
      {1, 13, "sin", {1, 1.1, 1}},   {5, 13, "sin", {1000, 0.5, 1000}},
      {5, 99, "pulse", {0, 2}},
  };
  for (const auto& c : kCases) {
    // Channels count from 1 and children from 0. The cast to a reference throws if the socket is
    // of another type.
    auto& socket = dynamic_cast<Soft2ChannelTRBO&>(*device->GetChildren()[c.channel - 1]);
    SCOPED_TRACE(socket.GetName() + " with " + std::to_string(c.autoId));
    socket.PlugSensor(c.autoId);
    EXPECT_EQ(driver->QuerySensorId(socket), c.autoId);
    const pp::VarDictionary config = socket.GetChannelConfig();
    EXPECT_EQ(config.Get("function").AsString(), c.function);
    const pp::VarArray given(config.Get("coefficients"));
    std::vector<double> coefficients;
    for (const pp::Var& value : given.Elements()) coefficients.push_back(value.AsDouble());
    EXPECT_THAT(coefficients, Near(c.coefficients));
  }
}

}  // namespace
}  // namespace qor
