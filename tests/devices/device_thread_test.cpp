// Connections, sections and stops: no order of them may hang.

#include <future>
#include <random>
#include <thread>

#include "tests/devices/DeviceTest.h"
#include "tests/support/Repetitions.h"

namespace qor {
namespace {

using enum DeviceRunState;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

using DeviceThread = DeviceTest;

const int kRounds = Repetitions(40, 500);

template <class Work>
auto OnAnotherThread(Work work) {
  return std::async(std::launch::async, work);
}

TEST_F(DeviceThread, ChecksForALoggedRunThenQueriesAndReportsTheEnumerationOnce) {
  Logger::Instance().Reset(LogLevel::kDebug);
  Connect();
  ASSERT_TRUE(ShowsLiveValues());
  EXPECT_EQ(toString(*device), "Fen Direct [dev-1], CONNECTED, QUERYING, NOT_COLLECTING, No Error");

  auto lines = console.Take();
  std::erase_if(lines, [](const std::string& line) { return line.find("Run State") == line.npos; });
  lines.resize(5);
  EXPECT_THAT(lines, ElementsAre(HasSubstr("Run State Change: IDLE -> REMOTE_CHECK"),
                                 HasSubstr("Run State Change: REMOTE_CHECK -> IDLE"),
                                 HasSubstr("Run State Change: IDLE -> QUERYING"),
                                 HasSubstr("QUERYING -> IDLE"),  // for the new sensor
                                 HasSubstr("IDLE -> QUERYING")));
  EXPECT_EQ(observer->Count("enumerated"), 1);
  EXPECT_EQ(observer->Count("update"), 0);

  EXPECT_FALSE(device->Connect(true));
  AddProcess();
  ASSERT_TRUE(device->Reconnect());
  EXPECT_TRUE(observer->Hears("enumerated", 2));
  EXPECT_EQ(observer->Count("removed Heat"), 1);
  EXPECT_EQ(device->GetCalibrationProcess(7), nullptr);
}

TEST_F(DeviceThread, ReportsWhyAConnectionFailedAndCanTryAgain) {
  driver->Refuse("ConnectDevice");
  EXPECT_FALSE(device->Connect(true));
  driver->On("ConnectDevice", [](Device& device) {
    device.SetError(DeviceError::BLE_INVALID_DEVICE);
    return false;
  });
  EXPECT_TRUE(device->Connect(false));
  ASSERT_TRUE(Eventually([&] { return device->GetState() == DeviceState::DISCONNECTED; }));
  EXPECT_EQ(device->GetError(), DeviceError::BLE_INVALID_DEVICE);
  EXPECT_EQ(driver->Count("DisconnectDevice"), 0);

  driver->On("ConnectDevice", nullptr);
  driver->Refuse("DisconnectDevice");
  EXPECT_TRUE(device->Connect(true));
  EXPECT_TRUE(device->StopEverything(true));
  EXPECT_TRUE(device->Disconnect(false));
  EXPECT_EQ(device->GetState(), DeviceState::DISCONNECTED);
  for (const char* error : {"Connect Failed", "Invalid Device for BLE", "Disconnect Failed"})
    EXPECT_EQ(observer->Count(error), 1) << error;
}

TEST_F(DeviceThread, ClosesWhatItOpenedWhenDisconnectedWhileConnecting) {
  Gate gate;
  driver->On("ConnectDevice", gate.Script());
  auto connected = OnAnotherThread([&] { return device->Connect(true); });
  ASSERT_TRUE(gate.IsReached());
  auto disconnected = OnAnotherThread([&] { return device->Disconnect(true); });
  ASSERT_TRUE(Eventually([&] { return device->GetState() == DeviceState::DISCONNECTING; }));
  EXPECT_FALSE(device->Disconnect(true));
  gate.Open();
  EXPECT_FALSE(connected.get());
  EXPECT_TRUE(disconnected.get());
  EXPECT_EQ(driver->Count("DisconnectDevice"), 1);

  for (int round = 0; round < kRounds; ++round) {
    ASSERT_TRUE(device->Connect(false));
    ASSERT_TRUE(device->Disconnect(false));
    ASSERT_EQ(driver->Count("DisconnectDevice"), driver->Count("ConnectDevice"));
  }
}

TEST_F(DeviceThread, GivesSectionsAndTheDriversHoldToOneThreadAtATime) {
  // Like a real library's: open devices start out locked for the thread that opened them.
  const auto holder = std::make_shared<std::atomic<std::thread::id>>();
  const auto pass = [holder](bool take) {
    return [holder, take](Device&) {
      const std::thread::id me = std::this_thread::get_id(), nobody;
      EXPECT_EQ(holder->exchange(take ? me : nobody), take ? nobody : me);
      return true;
    };
  };
  for (const char* operation : {"ConnectDevice", "LockDevice"}) driver->On(operation, pass(true));
  for (const char* operation : {"DisconnectDevice", "UnlockDevice"})
    driver->On(operation, pass(false));

  int sections = 0;  // guarded by the section alone
  const auto configure = [&] {
    const ConfiguringSection section(*device);
    ASSERT_TRUE(section);
    EXPECT_EQ(device->GetRunState(), CONFIGURING);
    EXPECT_TRUE(device->Identify());  // a section within
    EXPECT_EQ(holder->load(), std::this_thread::get_id());
    ++sections;
  };
  for (int round = 0; round < kRounds; ++round) {
    ASSERT_TRUE(device->Connect(true));
    auto other = OnAnotherThread(configure);
    configure();
    other.get();
    ASSERT_TRUE(device->Disconnect(true));
  }
  EXPECT_EQ(sections, 2 * kRounds);
  EXPECT_EQ(driver->Count("DisconnectDevice"), kRounds);
}

TEST_F(DeviceThread, WithdrawsASectionThatAQueryKeepsWaitingButBearsWithASlowDriver) {
  Gate query;
  driver->On("CheckBattery", query.Script());
  Connect();
  ASSERT_TRUE(query.IsReached());
  device->SetLockTimeoutMs(5);
  EXPECT_FALSE(device->Identify());
  EXPECT_THAT(console.Take(),
              Contains(HasSubstr("StartConfiguring(): Failed to acquire lock on mFlagsMutex.")));
  EXPECT_FALSE(device->PrepareForCollection({}));
  query.Open();
  ASSERT_TRUE(ShowsLiveValues());
  EXPECT_EQ(driver->Count("UnlockDevice"), 1);  // the remote check's: no section came late

  ASSERT_TRUE(device->StopQuerying(true));
  driver->On("UnlockDevice", [](Device&) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return true;
  });
  EXPECT_TRUE(device->Identify());
}

TEST_F(DeviceThread, OpensASectionOnItsOwnThreadAtOnceAndNoneThatTheDriverRefuses) {
  driver->On("ConnectDevice", [](Device& device) { return device.SavePreferences(); });
  driver->On("CheckBattery", [](Device& device) { return device.Identify(); });
  Connect();
  EXPECT_TRUE(driver->WaitFor("Identify"));

  driver->Refuse("LockDevice");
  EXPECT_FALSE(device->SavePreferences());
  EXPECT_EQ(driver->Count("SavePreferences"), 1);
  EXPECT_TRUE(ShowsLiveValues());
}

TEST_F(DeviceThread, IsNotClosedUnderAnotherThreadsSection) {
  Connect();
  ASSERT_TRUE(device->StartConfiguring());
  auto disconnected = OnAnotherThread([&] { return device->Disconnect(true); });
  EXPECT_EQ(disconnected.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  EXPECT_EQ(driver->Count("DisconnectDevice"), 0);
  device->StopConfiguring();
  EXPECT_TRUE(disconnected.get());

  Connect();
  ASSERT_TRUE(device->StartConfiguring());
  EXPECT_TRUE(device->Disconnect(true));
  EXPECT_FALSE(device->StopConfiguring());
}

TEST_F(DeviceThread, StopsEverythingAndRests) {
  const auto stop = [&] {
    ASSERT_TRUE(device->StopEverything(true));
    ASSERT_EQ(toString(*device), "Fen Direct [dev-1], CONNECTED, IDLE, NOT_COLLECTING, No Error");
    ASSERT_TRUE(device->ReadyForCollection());
    ASSERT_FALSE(device->StopEverything(true));
  };
  for (int round = 0; round < kRounds && !HasFailure(); ++round) {
    Connect();
    Measure();
    stop();
    ASSERT_TRUE(device->PrepareForCollection({}));
    ASSERT_TRUE(device->StartCollection(false));
    stop();
    ASSERT_TRUE(device->StartCalibrating(AddProcess()));
    stop();
    ASSERT_TRUE(device->StartConfiguring());
    stop();
    ASSERT_FALSE(device->StopConfiguring());

    std::promise<void> entered;
    auto section = OnAnotherThread([&] {
      const ConfiguringSection held(*device);
      entered.set_value();
      std::this_thread::yield();
    });
    entered.get_future().wait();
    stop();
    section.get();

    ASSERT_TRUE(device->StartQuerying(true));
    ASSERT_TRUE(device->Disconnect(true));
  }
  EXPECT_EQ(driver->Count("StopCalibrationProcess"), kRounds);
  EXPECT_EQ(driver->Count("DisconnectDevice"), kRounds);
}

TEST_F(DeviceThread, IsDisconnectedWhenItsLastOwnerLetsGo) {
  for (int round = 0; round < kRounds; ++round) {
    Renew();
    AddProcess();
    device->AddDeviceAttribute(1, AttributeType::ATTRIB_TYPE_VALUE, "Gain");
    ASSERT_TRUE(device->Connect(true));
    if (round % 2) {
      ASSERT_TRUE(Reaches(QUERYING));
    }
    ASSERT_EQ(Device::LookupDevicePtr(device.get()), device);
    const std::weak_ptr<Device> weak = std::exchange(device, nullptr);
    ASSERT_TRUE(Eventually([&] { return weak.expired(); }));
  }
  driver->Shutdown();
  EXPECT_EQ(driver->Count("DisconnectDevice"), kRounds);
  EXPECT_THAT(world.GetSensors(), ::testing::IsEmpty());
}

TEST_F(DeviceThread, SurvivesLosingItsLastOwnerInsideACallOfItsOwn) {
  for (int round = 0; round < kRounds; ++round) {
    Renew();
    const auto owner = std::make_shared<std::shared_ptr<Device>>(device);
    std::promise<void> alone, dropped;
    driver->On("CheckBattery", [&, owner](Device& self) {
      if (owner->get() != &self) return true;
      alone.get_future().wait();
      owner->reset();
      EXPECT_EQ(Device::LookupDevicePtr(&self), nullptr);
      self.SetBattery(true, 50);
      dropped.set_value();
      return true;
    });
    ASSERT_TRUE(device->Connect(true));
    device.reset();
    alone.set_value();
    dropped.get_future().wait();
    driver->DisconnectAllDevices();
    ASSERT_EQ(driver->Count("DisconnectDevice"), round + 1);
  }
}

TEST_F(DeviceThread, DisconnectsItselfFromItsOwnThread) {
  Renew(DeviceType::DRAVIK_STREAM_RFCOMM);
  driver->On("CheckBattery", [](Device& device) { return device.Disconnect(true); });
  ASSERT_TRUE(device->Connect(false));
  ASSERT_TRUE(observer->Hears("update"));  // this type alone tells the host
  EXPECT_EQ(device->GetState(), DeviceState::DISCONNECTED);
  EXPECT_EQ(observer->Count("removed Heat"), 1);
  driver->On("CheckBattery", nullptr);
  Connect();
  EXPECT_TRUE(ShowsLiveValues());
}

TEST_F(DeviceThread, StopsWaitingForTheAttachmentLockWhenDisconnected) {
  const auto attachment = world.LockAttachment();
  ASSERT_TRUE(device->Connect(true));
  ASSERT_TRUE(driver->WaitFor("StopCollection"));  // live readouts make way for the sensor
  EXPECT_TRUE(device->Disconnect(true));
  EXPECT_EQ(channel->GetSensor(), nullptr);
}

TEST_F(DeviceThread, GoesOnWithoutASourceId) {
  Clock::Hurry(20);
  device->SetSourceId(0);
  Connect();
  EXPECT_EQ(observer->Count("online Heat"), 1);
}

TEST_F(DeviceThread, OutlivesEveryExceptionOfItsDriver) {
  Connect();
  const auto process = AddProcess();
  for (const char* operation :
       {"LockDevice", "UnlockDevice", "PrepareCollection", "StartCollection", "StopCollection",
        "GetMeasurements", "CheckBattery", "StartCalibrationProcess", "StopCalibrationProcess",
        "DisconnectDevice"}) {
    SCOPED_TRACE(operation);
    driver->On(operation, [](Device&) -> bool { throw std::runtime_error("broken"); });
    device->PrepareForCollection({});
    device->StartCollection(true);
    device->StopCollection();
    device->StartCalibrating(process);
    device->StopCalibrating(false);
    ASSERT_TRUE(device->Reconnect());
    driver->On(operation, nullptr);
    ASSERT_TRUE(device->Identify());
    ASSERT_TRUE(ShowsLiveValues());
  }
}

TEST_F(DeviceThread, AnswersEveryRequestInAnyOrder) {
  device->EnableOfflineCollections(true);
  device->SetLockTimeoutMs(20);
  const auto process = AddProcess();
  const std::function<void()> requests[] = {
      [&] { device->Connect(true); },
      [&] { device->Connect(false); },
      [&] { device->Reconnect(); },
      [&] { device->Identify(); },
      [&] { device->StartQuerying(true); },
      [&] { device->StopQuerying(true); },
      [&] { device->StopEverything(true); },
      [&] { device->PrepareForCollection({}) && device->StartCollection(true); },
      [&] { device->PrepareForCollection({}) && device->StartCollection(false); },
      [&] { device->PrepareForCollection({}); },
      [&] { device->StopCollection(); },
      [&] { device->StartCalibrating(process); },
      [&] { device->StopCalibrating(true); },
      [&] { device->StartRemoteMeasuring(true); },
      [&] { device->StopRemoteMeasuring(true); },
      [&] { device->StartRemoteCheck(true); },
      [&] {
        device->StopEverything(true);
        if (device->StartRemoteRetrieval(true)) device->StopRemoteRetrieval(true);
      },
      [&] { device->DetachAllSensors(); },
      [&] { device->GetDictionary(); },
  };
  const auto pester = [&](unsigned seed) {
    std::minstd_rand random(seed);
    for (int round = 0; round < 50 * kRounds; ++round) {
      const size_t request = random() % std::size(requests);
      const auto start = std::chrono::steady_clock::now();
      requests[request]();
      // Nobody may have had to lose patience.
      ASSERT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(25)) << request;
    }
  };
  auto second = OnAnotherThread([&] { pester(2); });
  auto third = OnAnotherThread([&] { pester(3); });
  pester(1);
  second.get();
  third.get();

  device->Disconnect(true);
  EXPECT_EQ(driver->Count("DisconnectDevice"), driver->Count("ConnectDevice"));
  EXPECT_THAT(world.GetSensors(), ::testing::IsEmpty());
  Connect();
  EXPECT_TRUE(ShowsLiveValues());
}

}  // namespace
}  // namespace qor
