/*
 * Checks the life of a device handle: listing devices by name, opening with the commands and
 * record that suit the product, owning the handle by thread, and closing. A simulated device notes
 * the commands it receives, and taking them empties the list, so a check sees what came since the
 * last one. PlugAndOpen leaves no commands of the opening behind; tests that look at those plug
 * and open in two steps. Devices can also be told to stay silent or refuse.
 */
#include <future>
#include <thread>

#include "tests/fenio/Bench.h"

namespace {

using Opening = Bench;

TEST_F(Opening, ListsTheDevicesOfOneProductByName) {
  Plug(OlderDevice::Interface(0));
  usb->Plug(OlderDevice::Probe()->Gadget(0x2b));
  usb->Plug(OlderDevice::Interface(0)->Gadget(0x14200000));
  ASSERT_EQ(FenIO_UpdateListOfAvailableDevices(kVendor, 3), 2);
  ASSERT_EQ(FenIO_UpdateListOfAvailableDevices(kVendor, 2), 1);
  EXPECT_EQ(FenIO_UpdateListOfAvailableDevices(kVendor + 1, 3), 0);
  EXPECT_EQ(FenIO_UpdateListOfAvailableDevices(kVendor, 5), 0);

  const auto name = [](int n, int size) {
    // Filled beforehand, so that an emptied name differs from one left alone. "0x14200000 (USB)"
    // has 16 characters and needs 17 with its end; with room for 5 the name is cut and the result
    // is -1.
    char buffer[32] = "untouched";
    const int result = FenIO_GetNthAvailableDeviceName(buffer, size, kVendor, 3, n);
    return std::to_string(result) + " " + buffer;
  };
  EXPECT_EQ(name(0, 32), "0 0x1a (USB)");
  EXPECT_EQ(name(1, 17), "0 0x14200000 (USB)");
  EXPECT_EQ(name(1, 5), "-1 0x14");
  EXPECT_EQ(name(2, 32), "-1 ");
  EXPECT_EQ(name(-1, 32), "-1 ");
}

// Interfaces are asked for 20 bytes of flash (14 hex) and their sensor's number; the sensor's 128
// bytes (80 hex) are read just for those that have a memory. In this table 29 01 goes with probe
// type 3 and 29 02 with type 2. With byte 57 set to 2, sensor 40 gets the former and sensor 60
// still the latter.
TEST_F(Opening, EachProductGetsItsCommandsAndItsRecord) {
  const auto tenVolts = [](uint8_t number) {
    auto device = OlderDevice::Interface(number);
    device->SetSensorMemory(OlderDevice::Patched(OlderDevice::Record(number), 57, {2}));
    return device;
  };
  const struct {
    std::shared_ptr<OlderDevice> device;
    std::vector<std::string> commands;
    std::string name;
    int number, probeType;
  } cases[] = {
      {OlderDevice::Interface(2), {"1a 01", "17 00 14", "28", "29 01"}, "Voltage (+/-10V)", 2, 3},
      {OlderDevice::Interface(1), {"1a 01", "17 00 14", "28", "29 02"}, "Thermocouple", 1, 2},
      {OlderDevice::Interface(300), {"1a 01", "17 00 14", "28", "29 02"}, "", 0, 2},
      {tenVolts(40), {"1a 01", "17 00 14", "28", "27 00 80", "29 01"}, "Force", 40, 3},
      {tenVolts(60), {"1a 01", "17 00 14", "28", "27 00 80", "29 02"}, "Force", 60, 2},
      {OlderDevice::Chromatograph(0),
       {"1a 01", "17 00 14", "28", "27 00 80", "29 02"},
       "Force",
       80,
       2},
      {OlderDevice::Probe(), {"1a", "17 00 80"}, "Force", 60, 2},
      {OlderDevice::MotionDetector(), {"1a 02"}, "Position", 69, 6},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.number);
    Plug(c.device);
    ASSERT_TRUE(Open());
    EXPECT_EQ(device->TakeCommands(), c.commands);
    EXPECT_EQ(Record().LongName, c.name);
    EXPECT_EQ(Record().SensorNumber, c.number);
    EXPECT_EQ(FenIO_Sensor_GetProbeType(handle), c.probeType);
  }
}

TEST_F(Opening, AComplementedChecksumPassesOnlyLeniently) {
  Plug(OlderDevice::Interface(40));
  Bytes record = OlderDevice::Patched(OlderDevice::Record(40), 5, {0xFF});
  // Byte 127 is the checksum; an argument of 1 to Open asks for the strict check.
  record[127] ^= 0xFF;
  device->SetSensorMemory(record);
  EXPECT_FALSE(Open(1));
  EXPECT_TRUE(Open(0));
}

TEST_F(Opening, AFailureAtAnyStepLeavesTheDeviceFree) {
  constexpr struct {
    uint8_t command;
    const char* refusal;
    int attempts;
  } kSteps[] = {
      {0x17, "7a 17 31", 3}, {0x28, "7a 28 31", 1}, {0x27, "7a 27 31", 3}, {0x29, "7a 29 31", 1}};
  for (const auto& [command, refusal, attempts] : kSteps) {
    for (const bool refuses : {true, false}) {
      Plug(OlderDevice::Interface(40));
      // As many refusals as the library makes attempts: with one attempt more it would get a
      // proper answer and open.
      for (int i = 0; refuses && i < attempts; ++i) device->AnswerNext(command, {refusal});
      if (!refuses) device->Ignore(command);
      EXPECT_FALSE(Open()) << refusal;
      EXPECT_FALSE(socket->IsOpen());
      // A failed opening that kept the socket would block this one.
      EXPECT_TRUE(Open());
    }
  }
}

TEST_F(Opening, AnInterfaceIsAskedEvery400MillisecondsUntilItIsReady) {
  Plug(OlderDevice::Interface(2));
  device->Ignore(0x1A, 2);
  std::vector<double> times;
  device->Observe([&](const Bytes& command, bool) {
    if (command[0] == 0x1A) times.push_back(qor::Clock::Seconds());
    if (times.size() == 2) Arrive({"ba 1a 41"});  // not ready yet
    times.size() < 3 ? Race() : Crawl();
  });
  ASSERT_TRUE(Open());
  ASSERT_EQ(times.size(), 3u);
  EXPECT_GE(times[1] - times[0], 0.4);
  EXPECT_GE(times[2] - times[1], 0.4);

  Plug(OlderDevice::Interface(2));
  // More than the 15 questions that are asked, so no answer ever comes.
  device->Ignore(0x1A, 20);
  EXPECT_FALSE(Open());
  EXPECT_EQ(device->TakeCommands(), std::vector<std::string>(15, "1a 01"));
}

TEST_F(Opening, RefusesWhatIsOpenUnknownOrAbsent) {
  PlugAndOpen(OlderDevice::Probe());
  EXPECT_FALSE(FenIO_Sensor_Open("0x1a (USB)", kVendor, 2, 0));
  // The second opening was refused without touching the socket.
  EXPECT_EQ(socket->OpenAttempts(), 1);
  EXPECT_FALSE(FenIO_Sensor_Open("0x1a (USB)", kVendor + 1, 2, 0));
  EXPECT_FALSE(FenIO_Sensor_Open("0x1a (USB)", kVendor, 5, 0));
  EXPECT_FALSE(FenIO_Sensor_Open(nullptr, kVendor, 2, 0));
  EXPECT_FALSE(FenIO_Sensor_Open("0x1b (USB)", kVendor, 2, 0));
  EXPECT_THAT(console.Take(),
              ElementsAre(::testing::EndsWith(
                  "Error - GUSBDirectTempDevice constructor, OSInitialize() returned false.")));

  char name[16];
  int vendor = 0, product = 0;
  EXPECT_EQ(FenIO_Sensor_GetOpenDeviceName(handle, name, sizeof name, &vendor, &product), 0);
  EXPECT_EQ(std::tuple(std::string(name), vendor, product), std::tuple("0x1a (USB)", kVendor, 2));

  FenIO_Uninit();
  EXPECT_FALSE(socket->IsOpen());
  EXPECT_EQ(FenIO_Sensor_ClearIO(handle), -1);
  EXPECT_FALSE(Open());
}

TEST_F(Opening, ClosingLeavesADeviceIdleUnlessItFellSilent) {
  PlugAndOpen(OlderDevice::Interface(2));
  EXPECT_EQ(FenIO_Sensor_Close(handle), 0);
  EXPECT_THAT(device->TakeCommands(), ElementsAre("1d 00 04"));
  EXPECT_EQ(FenIO_Sensor_Close(handle), -1);

  // Closing sends 19 to stop what 18 started, except after the start with 05 in it.
  const struct {
    std::string start;
    std::vector<std::string> closing;
  } runs[] = {{"18", {"1d 00 04", "19"}},
              {"18 01 00 00 00 00 00", {"1d 00 04", "19"}},
              {"18 01 00 05 00 00 00", {"1d 00 04"}}};
  for (const auto& run : runs) {
    PlugAndOpen(OlderDevice::MotionDetector());
    ASSERT_EQ(Exchange(run.start), 0);
    device->TakeCommands();
    FenIO_Sensor_Close(handle);
    EXPECT_EQ(device->TakeCommands(), run.closing) << run.start;
  }

  PlugAndOpen(OlderDevice::Interface(2));
  // Silence is met with three attempts. The device then counts as silent even though it answers
  // the 18, and closing sends it nothing.
  device->Ignore(0x10);
  EXPECT_EQ(Exchange("10"), -1);
  EXPECT_EQ(Exchange("18"), 0);
  FenIO_Sensor_Close(handle);
  EXPECT_THAT(device->TakeCommands(), ElementsAre("10", "10", "10", "18"));
}

// The opening thread owns the handle from the start, so its Unlock succeeds without a Lock. Calls
// from another thread fail before a command goes out.
TEST_F(Opening, ASensorBelongsToOneThreadAtATime) {
  PlugAndOpen(OlderDevice::Probe());
  std::thread([&] {
    EXPECT_EQ(Exchange("10"), -1);
    EXPECT_EQ(FenIO_Sensor_Lock(handle, 0), -1);
    EXPECT_EQ(FenIO_Sensor_Unlock(handle), -1);
    EXPECT_EQ(FenIO_Sensor_Close(handle), -1);
  }).join();
  EXPECT_THAT(device->TakeCommands(), IsEmpty());

  // Asks for a real thread: by default the call might run inside get(), on the thread that has to
  // give way.
  auto taken = std::async(std::launch::async, [&] { return FenIO_Sensor_Lock(handle, 60000); });
  EXPECT_EQ(FenIO_Sensor_Unlock(handle), 0);
  EXPECT_EQ(taken.get(), 0);
  EXPECT_EQ(Exchange("10"), -1);

  // That thread has ended without unlocking.
  FenIO_Uninit();
  EXPECT_FALSE(socket->IsOpen());
  EXPECT_THAT(device->TakeCommands(), ElementsAre("1d 00 04"));
}

TEST_F(Opening, ClosingEndsAnotherThreadsWaitForTheLock) {
  PlugAndOpen(OlderDevice::Probe());
  // Whether the wait or the closing comes first, the result is -1, so the two threads need no
  // signal between them.
  auto taken = std::async(std::launch::async, [&] { return FenIO_Sensor_Lock(handle, 600000); });
  EXPECT_EQ(FenIO_Sensor_Close(handle), 0);
  EXPECT_EQ(taken.get(), -1);
}

}  // namespace
