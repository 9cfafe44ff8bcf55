// The driver of the newer devices on the test's own thread. What needs a device's thread is in
// tests/module/newer_devices_test.cpp.

#include <gmock/gmock.h>

#include <random>

#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/adapters/DeviceRQ7IO.h"
#include "src/adapters/RQ7IOChannel.h"
#include "src/devices/CalibrationProcess.h"
#include "src/devices/CalibrationStep.h"
#include "src/devices/Data.h"
#include "src/devices/DeviceAttribute.h"
#include "src/devices/DeviceDelegate.h"
#include "src/host/Application.h"
#include "src/host/FeatureFlags.h"
#include "src/host/NaClJSON.h"
#include "src/sensors/Sensor.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/Eventually.h"
#include "tests/support/NewerFirmware.h"
#include "tests/support/Repetitions.h"
#include "tests/support/ScriptedRadio.h"

namespace qor::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;
using Reply = NewerDevice::Reply;
using Finite = FiniteCollectionStatus;

// Runs the driver against firmware that is simulated in the same process, and checks what it
// finds, reads, sends and reports. A test puts a model on the scripted bus with Plug, replaces the
// answers to chosen command codes, connects, and then looks at the device object or at the
// commands that the firmware received. Samples go from the firmware through the socket to the
// driver, and Measure turns them into pairs of time and value. The application type, the feature
// flags and the clock are shared by the whole process, so the destructor puts them back for the
// next test.
class NewerDriver : public ::testing::Test {
 protected:
  NewerDriver() {
    Clock::Hurry(1);
    SetApplicationTypeByName("KB");
    driver->Init();
  }
  // The device may be null, for a test can hand its reference to another owner.
  ~NewerDriver() override {
    if (device) driver->DisconnectDevice(*device);
    driver->Shutdown();
    FeatureFlags::Instance()->Uninit();
    SetApplicationType(before);
    Clock::Release();
  }

  // In the place of the one before.
  void Plug(NewerDevice::Model model = TwoChannelModel()) {
    // The old device is closed before its port is emptied and taken by the new one. The
    // application type must already be one that accepts the new device, because at(0) throws if
    // the search finds none.
    if (device) driver->DisconnectDevice(*device);
    usb->Unplug(0x1a);
    firmware = std::make_shared<NewerDevice>(std::move(model));
    socket = usb->Plug(UsbGadget::NewerHid(0x1a, firmware));
    driver->SearchForDevices();
    device = std::static_pointer_cast<DeviceRQ7IO>(driver->GetDevices().at(0));
  }

  // Closes it first, if it is open.
  bool Connect() {
    driver->DisconnectDevice(*device);
    // The guard outlasts the call below, since the return value is computed before locals are
    // destroyed.
    const SkipSettling skip(socket);
    return driver->ConnectDevice(*device);
  }

  void EnableFeature(const std::string& name) {
    FeatureFlags::Instance()->Init(pp::VarDictionary(NaClJSON::ToVar(
        R"({"feature": [{"description": "", "enabled": true, "name": ")" + name + "\"}]}")));
  }

  DeviceChild& Channel(size_t index) { return *device->GetChildren().at(index); }

  void AttachSensor(size_t index, SensorDataMode mode = SensorDataMode::kAnalog5V) {
    const auto info = SensorInfo::Create("X", SensorType::kAnalog, "X", 0);
    info->dataMode = mode;
    Channel(index).AttachSensor(std::make_shared<Sensor>(info, 0));
  }

  // The times and values of the records that these packets become.
  std::vector<std::pair<double, double>> Measure(size_t index, const std::vector<Bytes>& packets) {
    firmware->SendPackets(packets);
    socket->WaitUntilDrained();
    // Room for twice the 10000 records that one test expects, so that the limit seen there is the
    // driver's and not this buffer's.
    std::vector<std::shared_ptr<Data>> records(20000);
    records.resize(driver->GetMeasurements(Channel(index), records.data(), 20000));
    std::vector<std::pair<double, double>> measured;
    for (const auto& record : records) measured.emplace_back(record->time, record->rawValue);
    return measured;
  }

  // Members are initialized before the constructor's body runs, so this holds the type from before
  // the change to "KB".
  const ApplicationType before = GetApplicationType();
  ConsoleLines console;
  ScriptedUsb usb;
  InstalledRadio radio;
  const std::shared_ptr<DeviceInterfaceRQ7IO> driver = std::make_shared<DeviceInterfaceRQ7IO>();
  std::shared_ptr<NewerDevice> firmware;
  std::shared_ptr<UsbSocket> socket;
  std::shared_ptr<DeviceRQ7IO> device;
};

TEST_F(NewerDriver, ApplicationAndFlagChooseWhatIsFound) {
  Plug();
  usb->Plug(UsbGadget::NewerBulk(0x2b, nullptr));
  driver->SearchForDevices();
  EXPECT_THAT(driver->GetDevices(), ElementsAre(device));
  EXPECT_EQ(device->GetLabel(), "Fen Direct [;1e;01;0x1a;0x1a]");

  // Keeping the old object alive also keeps its address taken, so the new device can't pass for it
  // by being allocated in the same place.
  const auto first = device;
  Plug();
  EXPECT_NE(device, first) << "it was plugged in again between two searches";

  // The device at 0x1a is still plugged in. The single result shows that this type passes over it
  // and takes the bulk one, which the first search left out.
  SetApplicationTypeByName("QZ");
  EnableFeature("ff-qz-use-rq7io-hxl-instrument-device-type");
  driver->SearchForDevices();
  ASSERT_EQ(driver->GetDevices().size(), 1u);
  EXPECT_EQ(driver->GetDevices()[0]->GetLabel(), "Fen Direct Instrument [;1f;01;0x2b;0x2b]");
}

TEST_F(NewerDriver, ConnectingDescribesTheDevice) {
  NewerDevice::Model model = TwoChannelModel();
  // The sixteen bytes leave no room for a terminating zero, so the length must come from the
  // field. The byte 0xFF can't occur in UTF-8, and the name is expected to carry the replacement
  // character for it.
  model.serialNumber = "0F1456789abcdef\xff";  // fills its field
  model.defaultMask = 0;
  Plug(model);
  // After three single bytes come two little-endian 64-bit times. 00 ca 9a 3b is 0x3B9ACA00, which
  // is 1,000,000,000. The second is the largest signed value, and it must come out as 0, meaning
  // no date, rather than as a time in the far future.
  firmware->On(0x66, Reply{Hex("01 02 01  00 ca 9a 3b 00 00 00 00  ff ff ff ff ff ff ff 7f", 27)});
  ASSERT_TRUE(Connect());
  const DeviceInfo info = device->GetInfo();
  EXPECT_EQ(info.deviceName, "HXL-FOR 0F1456789abcdef\uFFFD");
  EXPECT_EQ(info.productName, "Force and Angle");
  EXPECT_EQ(info.firmwareVersionPrimary + " " + info.firmwareVersionSecondary, "2.5.7 1.3.9");
  // A tm counts years from 1900 and months from 0, so 12402 stands for tm_year 124 and tm_mon 2.
  EXPECT_EQ(info.manufactureDate.tm_year * 100 + info.manufactureDate.tm_mon, 12402);
  EXPECT_TRUE(info.usingFactoryCalibration && info.hasUserCalibration &&
              !info.usingUserCalibration);
  EXPECT_EQ(device->GetFactoryCalibrationDate(), 1'000'000'000);
  EXPECT_EQ(device->GetUserCalibrationDate(), 0);
  EXPECT_TRUE(DeviceInterfaceRQ7IO::DeviceHasSTMicro(*device));
  EXPECT_EQ(device->SensorMapVersion(), 1.5);
  EXPECT_EQ(device->GetDefaultChannelMask(), 2u) << "none by default means the first";
  EXPECT_THAT(Channel(0).GetSensorInfo()->GetCalibration()->GetUnits(),
              ElementsAre("newton", "kN"));
  EXPECT_EQ(Channel(1).GetSensorInfo(), nullptr);

  // The channel objects must survive a new connection, because others may hold plain pointers to
  // them. What was enabled by hand does not survive: the mask goes back to the default, which
  // leaves the second channel off.
  const auto channels = device->GetChildren();
  Channel(1).SetChannelEnabled(true);
  ASSERT_TRUE(Connect());
  EXPECT_EQ(device->GetChildren(), channels);
  EXPECT_FALSE(Channel(1).IsEnabled());

  // The particular error is shown as a general communication failure, and signalling it also
  // closes the socket, so a later command has to fail.
  driver->SignalError(*device, DeviceError::REMOTE_LOGGING_RETRIEVAL_FAILED);
  EXPECT_EQ(device->GetError(), DeviceError::COMMUNICATION_FAILED);
  EXPECT_FALSE(socket->IsOpen());
  EXPECT_FALSE(driver->Identify(*device));
}

// HXL-GC2 begins with the code of another product and must still fall back to the general
// instrument type, so a comparison of prefixes would be wrong.
TEST_F(NewerDriver, AnInstrumentIsToldByItsWholeOrderCode) {
  SetApplicationTypeByName("QZ");
  for (const auto& [code, type] : {std::pair{"HXL-GC", DeviceType::GC_USB},
                                   {"HXL-GC2", DeviceType::FEN_DIRECT_INSTRUMENT},
                                   {"HXL-CVS", DeviceType::HXL_CVS_USB}}) {
    Plug({.orderCode = code});
    AddAttributes(*firmware, std::vector<ScriptedAttribute>(16));
    ASSERT_TRUE(Connect());
    EXPECT_EQ(device->GetType(), type);
  }
  // Here firmware is the last one plugged in, the HXL-CVS. Its one write is the id 0f 00 00 00,
  // which is 15, followed by the little-endian double 1.0. The sixteen attributes added above are
  // what makes an id of 15 exist.
  EXPECT_THAT(firmware->PayloadsOf(0x6B), ElementsAre(Hex("0f 00 00 00 00 00 00 00 00 00 f0 3f")));
}

TEST_F(NewerDriver, ARefusalLeavesAGapButSilenceEndsTheConnect) {
  Plug();
  firmware->On(0x10, Reply::Error(0));
  EXPECT_TRUE(Connect());
  EXPECT_THAT(device->GetChildren(), IsEmpty());
  EXPECT_EQ(device->GetFiniteCollectionStatus(), Finite::FINITE_UNSUPPORTED);

  firmware->On(0x10, [](const Bytes&) {
    // The clock is hurried once the command has arrived, so the earlier commands keep their usual
    // time to be answered and just the wait for this one is cut short.
    Clock::Hurry(100);
    return Reply::Silence();
  });
  EXPECT_FALSE(Connect());
  EXPECT_FALSE(socket->IsOpen());
}

// Mask bits follow the channel's number and not its index. Channel(2) has the number 3 and
// excludes 0b0110, the numbers 1 and 2. Enabling it turns 0b10110 into 0b11000: bits 1 and 2 go,
// bit 3 comes, and bit 4 stays because nothing excludes it.
TEST_F(NewerDriver, ExclusiveChannelsGiveWay) {
  Plug(
      {.channels = {{1, {}}, {2, {}}, {3, {.excludes = 0b0110}}, {4, {}}}, .defaultMask = 0b10110});
  ASSERT_TRUE(Connect());
  Channel(2).SetChannelEnabled(false);
  EXPECT_EQ(device->GetEnabledChannelMask(), 0b10110u);
  Channel(2).SetChannelEnabled(true);
  EXPECT_EQ(device->GetEnabledChannelMask(), 0b11000u);
}

TEST_F(NewerDriver, SamplesBecomeRecordsByTheirSensorsRules) {
  Plug({.channels = {{0, {.isInteger = true}}, {1, {.sensorId = 322}}}});
  ASSERT_TRUE(Connect());
  EXPECT_EQ(driver->QuerySensorId(Channel(1)), 322);
  EXPECT_EQ(Channel(1).GetSensorInfo(), nullptr);
  EXPECT_THAT(Measure(0, NewerDevice::Integers(0, {1})), IsEmpty()) << "it has no sensor";

  AttachSensor(0, SensorDataMode::kRadiation);
  AttachSensor(1);
  ASSERT_TRUE(device->PrepareInterfaceForCollection() && device->StartInterfaceCollection());
  // Radiation counts are summed up over the run: 3, then 3 + 2 = 5, then 5 + 2 = 7. The times are
  // the sample's index times the period of 0.5 s.
  EXPECT_THAT(Measure(0, NewerDevice::Integers(0, {3, 2, 2})),
              ElementsAre(Pair(0, 3), Pair(0.5, 5), Pair(1, 7)));
  // 80 96 98 is little-endian for 10,000,000, ten seconds in microseconds. The samples after it
  // are still expected 0.5 s apart. They also start at 0, although channel 0 has had three
  // samples, since each channel counts its own.
  firmware->SendPackets({NewerDevice::Packet(0x38, Hex("0c 02 00 00 00  80 96 98", 13))});  // 10 s
  EXPECT_THAT(Measure(1, NewerDevice::Floats(1, {60, 61})),
              ElementsAre(Pair(0, 60), Pair(0.5, 61)));
  EXPECT_EQ(Measure(1, NewerDevice::Floats(1, std::vector<float>(10001))).size(), 10000u);

  int count = 0;
  long long time = 0;
  EXPECT_EQ(driver->GetRawMeasurements(Channel(0), &count, &time, 1), -1);
}

TEST_F(NewerDriver, AGatesStateAtTheStartIsNoEventOfTheRun) {
  Plug({.channels = {{0, {.sensorId = 322, .isInteger = true}}}});
  // The reply brings two samples along, so they arrive as soon as the collection starts. The 1 at
  // time 0 is merely the state the gate was in, and the change to 0 at 0.5 s is the first event.
  firmware->On(0x18, Reply{{}, NewerDevice::Integers(0, {1, 0})});
  const SkipSettling skip(socket);
  ASSERT_TRUE(device->Connect(true));
  AttachSensor(0, SensorDataMode::kGate);
  device->SetLockTimeoutMs(30'000);
  ASSERT_TRUE(device->PrepareForCollection({}) && device->StartCollection(true));
  std::vector<std::shared_ptr<Data>> records;
  // The collection runs apart from this thread, so the buffer is read again until something is in
  // it.
  ASSERT_TRUE(
      Eventually([&] { return Channel(0).GetSensor()->GetBuffer().Read(records, 0, true, true); }));
  EXPECT_EQ(records[0]->time, 0.5);
  device->Disconnect(true);
}

// The library's thread can't wait for the device to close, for closing waits for that thread.
TEST_F(NewerDriver, TheLastOwnerMayLetGoDuringANotification) {
  // Gives up its reference from within the error callback, while the code that called it is still
  // running.
  struct Owner : DeviceDelegate {
    virtual ~Owner() = default;
    void OnDeviceError(Device&, DeviceError) override { device.reset(); }
    std::shared_ptr<Device> device;
  };
  Plug();
  const SkipSettling skip(socket);
  ASSERT_TRUE(device->Connect(true));
  const auto owner = std::make_shared<Owner>();
  device->SetDelegate(owner);
  device->StopEverything(true);
  // The driver's list and the fixture both let go of the device here, which leaves the owner's
  // reference as the last one the test knows of. The move also makes the fixture's pointer null,
  // so its destructor doesn't touch the device.
  driver->UpdateDeviceList({});
  owner->device = std::move(device);
  firmware->SendPackets({NewerDevice::Notification({26})});
  EXPECT_TRUE(socket->WaitUntilClosed());
}

TEST_F(NewerDriver, AFiniteRunOnTheDeviceIsWaitedForAndLeftAsItIsUnlessItWasCutOff) {
  Plug({.statusFlags = 1});
  // Two answers say the run is still going, as the counter drops to 2 and then 1. The third finds
  // it at 0 and reports the end, so the connect has to ask at least three times.
  std::atomic<int> stillRunning = 3;
  firmware->On(0x38, [&](const Bytes&) {
    return Reply{Hex(--stillRunning > 0 ? "03" : "04 00 00 00  03 00 00 00  64", 36)};
  });
  ASSERT_TRUE(Connect());
  EXPECT_EQ(device->GetNumberOfLoggedRuns(), 1);
  const Bytes cutOff(34);
  Bytes logged = cutOff;
  logged[31] = 1;
  // A refusal, an answer of 20 bytes instead of 34, and a logged run all leave it open whether the
  // data is still wanted. Preparing must fail for each of them without clearing anything.
  for (const Reply& settings : {Reply::Error(0), Reply{Bytes(20)}, Reply{logged}}) {
    firmware->On(0x36, settings);
    firmware->ForgetCommands();
    EXPECT_FALSE(device->PrepareInterfaceForCollection());
    // Both calls succeed though the preparation failed, and they send nothing. A start or stop
    // command could end the run that is to be kept.
    EXPECT_TRUE(device->StartInterfaceCollection() && device->StopInterfaceCollection());
    EXPECT_THAT(firmware->Codes(), ElementsAre(0x36)) << "the run must stay as it is";
  }
  firmware->On(0x36, Reply{cutOff});
  EXPECT_FALSE(device->PrepareInterfaceForCollection()) << "the device doesn't let go of it";
  firmware->On(0x37, Reply{});
  EXPECT_TRUE(device->PrepareInterfaceForCollection()) << "nobody could retrieve it";
  ASSERT_TRUE(Connect());
  // With logging enabled the same cut-off run could be retrieved, so it is no longer cleared to
  // make room.
  EnableFeature("ff-enable-logging");
  EXPECT_FALSE(device->PrepareInterfaceForCollection());

  // Each answer moves the clock on by 5 s, so twelve of them use up the minute without any real
  // waiting.
  firmware->On(0x38, [](const Bytes&) {
    Clock::Advance(5);
    return Reply{Hex("03", 36)};
  });
  EXPECT_FALSE(Connect()) << "a minute has passed";
  EXPECT_EQ(device->GetError(), DeviceError::COMMUNICATION_FAILED);
}

TEST_F(NewerDriver, ARefusalIsToldFromSilenceAndFromADeviceThatIsBusy) {
  Plug();
  ASSERT_TRUE(Connect());
  firmware->On(0x1B, Reply::Error(0));
  EXPECT_FALSE(device->PrepareInterfaceForCollection());
  EXPECT_TRUE(driver->IsAnswering(*device));
  firmware->On(0x1B, Reply::Error(0x30));
  EXPECT_FALSE(driver->IsAnswering(*device)) << "it may tell its status while it is at work";
  // The plain refusal is put back so that the next result can come from the answer to 0x10 alone.
  // The driver asks both commands before it calls a device answering.
  firmware->On(0x1B, Reply::Error(0));
  firmware->On(0x10, Reply::Error(0x30));
  EXPECT_FALSE(driver->IsAnswering(*device));
  firmware->On(0x10, Reply::Silence());
  Clock::Hurry(100);
  EXPECT_FALSE(driver->IsAnswering(*device));
}

TEST_F(NewerDriver, AFiniteRunIsFetchedWhenCompleteOrClearedForTheNext) {
  Plug({.statusFlags = 1});
  firmware->On(0x36, Reply{Hex("00 01", 34)});  // it waits for a trigger
  firmware->On(0x37, Reply{});
  firmware->On(0x38, [](const Bytes&) {
    Clock::Advance(1);
    return Reply{Hex("02", 36)};
  });
  firmware->On(0x39, Reply{{}, NewerDevice::Floats(0, {7})});
  ASSERT_TRUE(Connect());
  AttachSensor(0);
  // Setting the status directly stands for the preparation, which would otherwise have to go
  // through the device.
  const auto startFiniteRun = [&] {
    device->UpdateFiniteCollectionStatus(Finite::FINITE_PREPARED);
    return device->StartInterfaceCollection();
  };
  ASSERT_TRUE(startFiniteRun());
  // A live sample that comes during a finite run makes no record, because the data is fetched with
  // 0x39 once the run is complete.
  EXPECT_THAT(Measure(0, NewerDevice::Floats(0, {1})), IsEmpty());
  ASSERT_TRUE(Connect());
  ASSERT_TRUE(device->PrepareInterfaceForCollection() && device->StartInterfaceCollection());
  EXPECT_EQ(firmware->PayloadsOf(0x37).size(), 1u) << "also after a new connection";
  EXPECT_THAT(Measure(0, NewerDevice::Floats(0, {2})), ElementsAre(Pair(0, 2)));

  ASSERT_TRUE(startFiniteRun());
  firmware->On(0x38, Reply{Hex("04", 36)});
  // Measure sends no packets here. Calling it again and again is what lets the driver notice the
  // new status and fetch the data, and the fetch must still happen just once.
  EXPECT_TRUE(Eventually([&] { return !Measure(0, {}).empty(); }));
  EXPECT_EQ(firmware->PayloadsOf(0x39).size(), 1u);
}

TEST_F(NewerDriver, AttributesAreDiscoveredAndReadAgainAtEachConnection) {
  Plug();
  AddAttributes(*firmware, {{}, {.name = "Range", .maximum = 2, .kind = 0}, {.flags = 0x14}});
  ASSERT_TRUE(Connect());
  EXPECT_THAT(device->GetAttributeForId(1)->GetTraits().elements, ElementsAre("e0", "e1", "e2"));
  const auto write = [&](int id, double value) {
    return driver->WriteDeviceAttributeValue(*device, device->GetAttributeForId(id), value, false);
  };
  // Both writes count as done although no 0x6B goes out, so a caller doesn't take them for a
  // failed connection.
  EXPECT_TRUE(write(2, 5) && write(9, 5)) << "read-only and unknown";
  EXPECT_THAT(firmware->PayloadsOf(0x6B), IsEmpty());

  EXPECT_TRUE(write(0, 5));
  // The simulated device is back at its initial value. A driver that still compared with the 5 it
  // wrote earlier would skip the second write, and the count below would stay at 1.
  AddAttributes(*firmware, {{}});  // it was switched off, and has forgotten
  ASSERT_TRUE(Connect());
  EXPECT_TRUE(write(0, 5));
  EXPECT_EQ(firmware->PayloadsOf(0x6B).size(), 2u);
}

TEST_F(NewerDriver, CalibrationStepsAreBuiltAndRun) {
  Plug();
  AddCalibration(*firmware, {1, 0, 2, 3, 4, 5, 9, 6, 7});
  ASSERT_TRUE(Connect());
  EXPECT_EQ(device->GetCalibrationProcess(0), nullptr);
  const auto process = device->GetCalibrationProcess(1);
  std::string steps;
  for (const auto& step : process->GetSteps()) {
    steps += step->GetStepType() + "*" + std::to_string(step->GetCommands().size()) + " ";
  }
  // The nine entries become five steps, and the first step gathers three commands.
  EXPECT_EQ(steps, "Input*3 BlockingStart*1 BlockingStatus*1 BlockingResult*1 BlockingInput*1 ");

  const auto input = process->GetStep(1), status = process->GetStep(5);
  firmware->On(0x64, StepResult(1, 0));
  EXPECT_TRUE(driver->ExecuteCalibrationStep(*device, process, input));
  // The payload is the float 5.0, sent once for each of the step's three commands.
  EXPECT_EQ(firmware->PayloadsOf(0x64), std::vector(3, Hex("00 00 a0 40")));
  // The step reports a failure of its own, yet the call returns true, since the device did answer.
  // The two results must be kept apart.
  firmware->On(0x64, StepResult(5, 42, false));
  EXPECT_TRUE(driver->ExecuteCalibrationStep(*device, process, status));
  EXPECT_THAT(std::pair(status->GetResultValue(), status->GetResultSuccess()), Pair(42, false));

  const auto lastAction = [&] { return firmware->PayloadsOf(0x63).back()[1]; };
  for (const auto& [id, action] : {std::pair{1, 4}, {5, 6}, {4, 0xFF}}) {
    EXPECT_TRUE(driver->RestartCalibrationStep(*device, process, process->GetStep(id)));
    EXPECT_EQ(lastAction(), action);
  }
  // A failed execution also wipes the 42 from before, so an old result can't be read as the new
  // one.
  firmware->On(0x64, Reply::Error(0));
  EXPECT_FALSE(driver->ExecuteCalibrationStep(*device, process, status));
  EXPECT_EQ(status->GetResultValue(), 0);

  firmware->On(0x64, [](const Bytes&) {
    Clock::Advance(5);
    return StepResult(1, 0);
  });
  EXPECT_FALSE(driver->StopCalibrationProcess(*device, process, true)) << "it never finishes";
  EXPECT_EQ(lastAction(), 2);
  EXPECT_THAT(firmware->PayloadsOf(0x65), IsEmpty());

  EXPECT_TRUE(driver->ResetFactoryCalibration(*device));
  // The order matters here: 03 goes out before 02.
  EXPECT_THAT(firmware->PayloadsOf(0x65), ElementsAre(Hex("03", 17), Hex("02", 17)));
}

TEST_F(NewerDriver, ConnectingEndsWhateverTheDeviceSays) {
  driver->EnableTrace(true);
  // The fixed seed gives the same sequence of random numbers at every run, so a failure can be
  // repeated.
  std::mt19937 random(20);
  for (int round = 0; round < Repetitions(6, 300); ++round) {
    Plug();
    firmware->Intercept([&](const NewerDevice::Command& command) -> std::optional<Reply> {
      // These two commands keep their regular answers. All others get noise, and the connect is
      // still expected to succeed.
      if (command.code == 0x1A || command.code == 0x54) return std::nullopt;
      const auto noise = [&](size_t size) {
        // Round 0 fills the whole size with 0xFF. Later rounds take a random length below it, down
        // to empty. Odd rounds use all byte values, and even rounds just 0 to 2, which make small
        // counts and ids that are more likely to be accepted and followed further.
        Bytes bytes(round == 0 ? size : random() % size, 0xFF);  // first: 4 billion of everything
        if (round > 0)
          std::ranges::generate(bytes, [&] { return random() % (round % 2 ? 256 : 3); });
        return bytes;
      };
      return Reply{noise(300), {NewerDevice::Notification(noise(40))}};
    });
    EXPECT_TRUE(Connect());
    for (DeviceChild* channel : device->GetChildren()) channel->GetSensorInfo();
    device->GetDictionary();
    EXPECT_LE(device->GetAttributes().size(), 256u);
    // The interceptor refers to random and round, so the device is closed while both still exist.
    driver->DisconnectDevice(*device);
  }
}

}  // namespace
}  // namespace qor::testing
