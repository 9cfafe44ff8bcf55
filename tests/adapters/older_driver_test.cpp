// The driver of the older devices on the test's own thread. What needs a device's thread is in
// tests/module/older_devices_test.cpp.

#include <gmock/gmock.h>

#include "src/adapters/DeviceFenIO.h"
#include "src/adapters/DeviceInterfaceFenIO.h"
#include "src/adapters/FenIOChannel.h"
#include "src/devices/Data.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/SensorInfo.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/OlderDevice.h"
#include "tests/support/ScriptedUsbHost.h"

namespace qor {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using testing::OlderDevice;

// Runs the driver against simulated devices on a scripted USB host, and checks the search, the
// identity, the sensor ids, the collection of samples and the reports of lost packets. Plug puts
// one device on a fixed port and keeps its firmware, its socket and the object that the driver
// made for it. Tests then queue answers or packets in the firmware and compare what the driver
// returns or sends. The clock and the application type are shared by the whole process, so the
// destructor restores them after it has shut the driver down.
class OlderDriver : public ::testing::Test {
 protected:
  OlderDriver() {
    Clock::Hurry(0.02);  // a busy machine is no silent device
    SetApplicationTypeByName("KB");
    driver->Init();
  }
  ~OlderDriver() override {
    driver->Shutdown();
    SetApplicationType(before);
    Clock::Release();
  }

  // In the place of the one before.
  void Plug(std::shared_ptr<OlderDevice> next) {
    // The new device takes the same port number as the old one. The application type must accept
    // it before this is called, because at(0) throws if the search finds none.
    if (device) driver->DisconnectDevice(*device);
    usb->Unplug(0x1a);
    firmware = std::move(next);
    socket = usb->Plug(firmware->Gadget(0x1a));
    driver->SearchForDevices();
    device = std::static_pointer_cast<DeviceFenIO>(driver->GetDevices().at(0));
  }

  std::vector<std::string> Search() {
    driver->SearchForDevices();
    std::vector<std::string> labels;
    for (const auto& found : driver->GetDevices()) {
      labels.push_back(toString(found->GetType()) + " " + found->GetName());
    }
    return labels;
  }

  const ApplicationType before = GetApplicationType();
  testing::ConsoleLines console;
  testing::ScriptedUsb usb;
  // Declared after the USB host and so destroyed before it.
  const std::shared_ptr<DeviceInterfaceFenIO> driver = std::make_shared<DeviceInterfaceFenIO>();
  std::shared_ptr<OlderDevice> firmware;
  std::shared_ptr<testing::UsbSocket> socket;
  std::shared_ptr<DeviceFenIO> device;
};

TEST_F(OlderDriver, EachApplicationFindsItsOwnProducts) {
  usb->Plug(OlderDevice::Chromatograph(0)->Gadget(1));
  usb->Plug(OlderDevice::MotionDetector()->Gadget(2));
  usb->Plug(OlderDevice::Interface(0)->Gadget(3));
  usb->Plug(OlderDevice::Probe()->Gadget(4));
  // The order is checked too, and it is the reverse of the order of plugging in. The chromatograph
  // is missing, for it belongs to the type "QZ".
  EXPECT_THAT(Search(),
              ElementsAre("Fen!Temp 0x4 (USB)", "Fen!Link 0x3 (USB)", "Fen!Motion 0x2 (USB)"));
  SetApplicationTypeByName("QZ");
  EXPECT_THAT(Search(), ElementsAre("GC_USB 0x1 (USB)"));
  SetApplicationTypeByName("XJ");
  EXPECT_THAT(Search(), IsEmpty());
}

TEST_F(OlderDriver, WhatWasPluggedInAgainBetweenTwoSearchesIsANewDevice) {
  Plug(OlderDevice::Interface(0));
  const auto first = device;
  driver->SearchForDevices();
  EXPECT_THAT(driver->GetDevices(), ElementsAre(first));
  // No search has seen the port empty in between. The driver must still notice that this isn't the
  // device it knows, or it would go on with the old type.
  Plug(OlderDevice::Probe());
  EXPECT_EQ(device->GetType(), DeviceType::FEN_TEMP);
  driver->SearchForDevices();
  EXPECT_THAT(driver->GetDevices(), ElementsAre(device));
}

TEST_F(OlderDriver, ConnectingReadsWhoTheDeviceIs) {
  const auto identity = [&] {
    EXPECT_TRUE(driver->ConnectDevice(*device));
    const DeviceInfo info = device->GetInfo();
    return std::vector{info.productName, info.orderCode, info.firmwareVersionPrimary,
                       info.firmwareVersionSecondary, info.serialNumber};
  };
  Plug(OlderDevice::Probe());
  EXPECT_THAT(identity(), ElementsAre("Fen!Temp", "FEN-TEMP", "02.05", "00.00", "12345678 (5/18)"));
  EXPECT_TRUE(driver->DisconnectDevice(*device));
  // The second call finds no open connection and says so. The list below is therefore all that one
  // connect and one disconnect send.
  EXPECT_FALSE(driver->DisconnectDevice(*device));
  EXPECT_THAT(firmware->TakeCommands(),
              ElementsAre("1a", "17 00 80", "1d 80 10", "10", "20", "1d 00 04", "1d 00 04"));

  Plug(OlderDevice::MotionDetector());
  // One answer has its fields at zero and the other is a refusal. The connect succeeds all the
  // same. The name and the order code stay, as they don't depend on these answers, and the rest is
  // left blank.
  firmware->AnswerNext(0x10, {"5e 10 07 00 00 00 00"});
  firmware->AnswerNext(0x20, {"7a 20 31"});
  EXPECT_THAT(identity(), ElementsAre("Fen!Motion", "FEN-MOTION", "", "", ""));
}

TEST_F(OlderDriver, AConnectThatFailsAfterTheOpenCanBeTriedAgain) {
  Plug(OlderDevice::Interface(2));
  // The refusal is for one command, so the second connect gets the regular answer. The failed one
  // must have closed the socket and dropped the handle, or there would be nothing to open anew.
  firmware->AnswerNext(0x1D, {"7a 1d 31"});
  EXPECT_FALSE(driver->ConnectDevice(*device));
  EXPECT_FALSE(device->GetHandle());
  EXPECT_FALSE(socket->IsOpen());
  EXPECT_TRUE(driver->ConnectDevice(*device));
}

TEST_F(OlderDriver, EachProductTakesItsOwnSensors) {
  const auto supported = [&] {
    std::vector<std::string> ids;
    // The same id in capitals and in small letters shows that the case counts: the interface takes
    // gps_lat but not GPS_LAT.
    for (const char* id : {"USB_TMP", "USB_MD", "OrvelGC", "GPS_LAT", "MCA", "VP", "gps_lat"}) {
      const auto entry = SensorInfo::Create(id, SensorType::kAnalog, id, 1);
      if (driver->IsSensorSupported(device->GetChannel(), entry)) ids.push_back(id);
    }
    return ids;
  };
  Plug(OlderDevice::Interface(0));
  EXPECT_THAT(supported(), ElementsAre("VP", "gps_lat"));
  Plug(OlderDevice::MotionDetector());
  EXPECT_THAT(supported(), ElementsAre("USB_MD"));
  Plug(OlderDevice::Probe());
  EXPECT_THAT(supported(), ElementsAre("USB_TMP"));
  // The type is changed while the probe is still plugged in, which then supports nothing. It also
  // has to come before the next Plug, since the chromatograph is found under this type.
  SetApplicationTypeByName("QZ");
  EXPECT_THAT(supported(), IsEmpty());
  Plug(OlderDevice::Chromatograph(0));
  EXPECT_THAT(supported(), ElementsAre("OrvelGC"));
}

TEST_F(OlderDriver, AManualIdCountsUntilASensorIdentifiesItself) {
  Plug(OlderDevice::Interface(0));
  DeviceChild& channel = device->GetChannel();
  EXPECT_EQ(driver->QuerySensorId(channel), -1);
  ASSERT_TRUE(driver->ConnectDevice(*device));
  channel.SetManualSensorId(34);
  EXPECT_EQ(driver->QuerySensorId(channel), 34);
  // A refused query gives -1 and not the manual id, for it tells nothing about the port. The next
  // query works and gives 34 again.
  firmware->AnswerNext(0x28, {"7a 28 31"});
  EXPECT_EQ(driver->QuerySensorId(channel), -1);
  EXPECT_EQ(driver->QuerySensorId(channel), 34);
  firmware->PlugSensor(12);
  EXPECT_EQ(driver->QuerySensorId(channel), 12);
  // After a sensor has identified itself, an empty port is 0. The manual 34 must not come back.
  firmware->PlugSensor(0);
  EXPECT_EQ(driver->QuerySensorId(channel), 0);
}

TEST_F(OlderDriver, ANewIdMustOutnumberThePresentOneUnlessThePortWasEmpty) {
  Plug(OlderDevice::Interface(0));
  DeviceChild& channel = device->GetChannel();
  // Makes 5 the present id, feeds the earlier reads and counts how many reads of the new id it
  // takes, or gives 0 if 39 are not enough. A failed read, -1, comes between them and must not
  // count: if it pushed out old entries, the fives would be gone sooner.
  const auto readsUntilValid = [&](std::vector<int> history, int id) {
    channel.SetSensorId(5);
    for (const int earlier : history) channel.IsSensorIdValid(earlier);
    for (int reads = 1; reads < 40; ++reads) {
      if (channel.IsSensorIdValid(id)) return reads;
      EXPECT_FALSE(channel.IsSensorIdValid(-1));
    }
    return 0;
  };
  // Nineteen reads fill what the channel remembers. After nine sevens there are still ten fives,
  // and after ten sevens there are nine, so the tenth read is the first to win.
  std::vector<int> history(19, 5);
  EXPECT_EQ(readsUntilValid(history, 7), 10);
  history[0] = 0;  // which the next read pushes out
  EXPECT_EQ(readsUntilValid(history, 7), 10);
  // This zero is still remembered when the first 7 comes. The port was empty a moment ago, so the
  // new id is believed at once.
  history[1] = 0;
  EXPECT_EQ(readsUntilValid(history, 7), 1);
  EXPECT_EQ(readsUntilValid({0}, -1), 0);
  readsUntilValid(history, 5);
  // Against a full memory of fives it would take ten reads. After the start of a run two are
  // enough.
  device->GetChannel().BeginRun();  // the sensor may be changed while it lasts
  EXPECT_EQ(readsUntilValid({}, 7), 2);
}

TEST_F(OlderDriver, MeasurementsAreNumberedAcrossReads) {
  Plug(OlderDevice::Probe());
  ASSERT_TRUE(driver->ConnectDevice(*device));
  // The first byte is the number of samples and the second counts the packets. The samples are
  // signed little-endian 16-bit values, and -32768 to 32767 covers 0 to 5: 0x8000 gives 0, 0x0000
  // gives 2.5 and 0x4000 gives 3.75.
  firmware->MeasureAfterStart({"03 00 00 80 00 00 00 40", "01 01 00 c0"});
  const auto read = [&](int most) {
    std::vector<std::shared_ptr<Data>> records(most);
    records.resize(driver->GetMeasurements(device->GetChannel(), records.data(), most));
    std::vector<std::pair<double, double>> points;
    for (const auto& record : records) points.emplace_back(record->time, record->rawValue);
    return points;
  };
  for (int run = 0; run < 2; ++run) {
    ASSERT_TRUE(driver->PrepareCollection(*device) && driver->StartCollection(*device));
    ASSERT_TRUE(socket->WaitUntilDrained());
    // The first packet holds three samples and is split between two reads, so the driver must keep
    // the third and number it on, at 1 s. The sample left over must not show up in the second run,
    // which starts at 0 again.
    EXPECT_THAT(read(2), ElementsAre(std::pair(0, 0), std::pair(0.5, 2.5)));
    EXPECT_THAT(read(1), ElementsAre(std::pair(1, 3.75)));  // and one is left for no run
    ASSERT_TRUE(driver->StopCollection(*device));
  }
}

TEST_F(OlderDriver, ARefusalIsToldFromSilence) {
  Plug(OlderDevice::Probe());
  ASSERT_TRUE(driver->ConnectDevice(*device));
  firmware->AnswerNext(0x1B, {"7a 1b 31"});
  EXPECT_FALSE(driver->PrepareCollection(*device));
  EXPECT_TRUE(driver->IsAnswering(*device));
  firmware->Ignore(0x1B);
  // Hurrying the clock shortens the wait for an answer that won't come.
  Clock::Hurry(20);
  EXPECT_FALSE(driver->PrepareCollection(*device));
  EXPECT_FALSE(driver->IsAnswering(*device));
}

TEST_F(OlderDriver, ALostPacketIsReportedAndLeavesTheOtherTimesAlone) {
  Plug(OlderDevice::Probe());
  ASSERT_TRUE(driver->ConnectDevice(*device));
  std::vector<std::shared_ptr<Data>> records(1000);
  const auto measure = [&](const std::vector<std::string>& packets) {
    firmware->MeasureAfterStart(packets);
    EXPECT_TRUE(driver->PrepareCollection(*device) && driver->StartCollection(*device));
    EXPECT_TRUE(socket->WaitUntilDrained());
  };
  // The packet counter is one byte, so 257 packets take it past 255 and back to 0, which must not
  // look like a loss.
  measure(OlderDevice::CountedPackets(257));
  ASSERT_EQ(driver->GetMeasurements(device->GetChannel(), records.data(), 1000), 257);

  // The counter jumps from 1 to 3. All three packets have arrived before the first read, but the
  // loss is reported when the reading gets to the gap. The last sample keeps its place at 3 * 0.5
  // = 1.5 s instead of moving up to 1 s.
  measure({"01 00 00 80", "01 01 00 00", "01 03 00 40"});
  ASSERT_EQ(driver->GetMeasurements(device->GetChannel(), records.data(), 2), 2);
  EXPECT_EQ(device->GetError(), DeviceError::NONE);
  ASSERT_EQ(driver->GetMeasurements(device->GetChannel(), records.data(), 10), 1);
  EXPECT_EQ(records[0]->time, 1.5);
  EXPECT_EQ(device->GetError(), DeviceError::DROPPED_MEASUREMENT);
}

TEST_F(OlderDriver, APacketThatIsMissingAtTheEndIsReported) {
  const std::vector<double> even(10, 0.5);
  // A packet counts as missing if the silence is too long for the rhythm before it. The first four
  // rows each have a reason against that: a silence shorter than the pauses, a packet not yet
  // read, too few pauses to know the rhythm, or pauses that vary. The last row has none of these.
  const struct {
    std::vector<double> pauses;  // before each packet
    double silence;              // after them
    bool isUnread;               // whether another has come meanwhile
    DeviceError error;
  } cases[] = {{even, 0.45, false, DeviceError::NONE},
               {even, 0.8, true, DeviceError::NONE},
               {{0.5, 0.5, 0.5}, 0.8, false, DeviceError::NONE},  // it may do so again and again
               {{0.5, 1, 0.5, 0.5, 0.5, 0.5, 1, 0.5, 0.5, 1}, 1.5, false, DeviceError::NONE},
               {even, 0.8, false, DeviceError::DROPPED_MEASUREMENT}};
  Plug(OlderDevice::Probe());
  ASSERT_TRUE(driver->ConnectDevice(*device));
  for (const auto& c : cases) {
    ASSERT_TRUE(driver->PrepareCollection(*device) && driver->StartCollection(*device));
    // Waits until the packet is taken, so that it arrives before the clock moves on.
    const auto arrive = [&] {
      socket->Inject(testing::Hex("01 00", 8));
      return socket->WaitUntilDrained();
    };
    std::vector<std::shared_ptr<Data>> records(10);
    for (const double pause : c.pauses) {
      Clock::Advance(pause);
      ASSERT_TRUE(arrive());
      ASSERT_EQ(driver->GetMeasurements(device->GetChannel(), records.data(), 10), 1);
    }
    Clock::Advance(c.silence);
    // This packet is left unread on purpose, and stopping must take it into account.
    ASSERT_TRUE(!c.isUnread || arrive());
    ASSERT_TRUE(driver->StopCollection(*device));
    EXPECT_EQ(device->GetError(), c.error) << c.pauses.size() << " " << c.silence;
  }
}

TEST_F(OlderDriver, TheTraceNamesEachCallAndItsResult) {
  Plug(OlderDevice::Probe());
  // The logger is shared too, so the level is raised just for the two traced calls and set again
  // before the checks.
  Logger::Instance().Reset(LogLevel::kDebug);
  driver->EnableTrace(true);
  driver->ConnectDevice(*device);
  driver->LockDevice(*device);
  Logger::Instance().Reset(LogLevel::kNote);
  const std::vector<std::string> lines = console.Take();
  EXPECT_THAT(lines,
              Contains(HasSubstr("SendCmdAndGetResponse(handle, VANTLE_CMD_ID_GET_STATUS, ")));
  EXPECT_THAT(lines, Contains(HasSubstr("FenIO_Sensor_SendCmdAndGetResponse: 0")));
  EXPECT_THAT(lines, Contains(HasSubstr("FenIO_Sensor_Lock: success")));
}

}  // namespace
}  // namespace qor
