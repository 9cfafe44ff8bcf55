/*
 * Drives the system's BLE host against peripherals that a rig puts in reach: TellRig changes the
 * surroundings, the host is called, and the events it sends back are checked in turn. The callback
 * given in Start queues events under mMutex, and Await takes them out on the test's thread. Since
 * Await refuses an unexpected kind, the order of the Await calls is itself part of what is tested.
 * Find and Link build the usual starting state, a running scan and then a link whose
 * characteristics are known.
 */
#include <deque>

#include "src/platform/BleHost.h"
#include "tests/hardware/BehindRig.h"
#include "tests/support/BleGadget.h"

namespace qor::testing {
namespace {

using namespace ble_event;
using namespace std::chrono_literals;
using std::chrono::steady_clock;

// The identifier of the peripheral placed as number 1. The last digit is that number, so tests
// change or check only the end to address 2 or 3.
constexpr char kFirst[] = "00000000-0000-0000-0000-0a1b2c3d0001";

class Bluetooth : public BehindRig {
 protected:
  Bluetooth() { TellRig("reset"); }
  // Stop comes before the members go: the callback holds this, and the queue and its lock are
  // declared after host, so they are destroyed before it.
  ~Bluetooth() override { host->Stop(); }

  void Start() {
    host->Start([this](BleEvent event) {
      MutexLock lock(mMutex);
      mEvents.push_back(std::move(event));
      mCame.NotifyAll();
    });
  }

  // The next event, which must be of this kind. Advertisements in between are passed over.
  template <class Event>
  Event Await() {
    // Set once for the whole call, so that advertisements passed over don't extend the wait.
    const auto end = steady_clock::now() + 1min;
    MutexLock lock(mMutex);
    while (true) {
      while (mEvents.empty()) {
        if (mCame.WaitUntil(lock, end) == std::cv_status::timeout)
          throw std::runtime_error("no event");
      }
      const BleEvent event = std::move(mEvents.front());
      mEvents.pop_front();
      // With an Advertisement and then a Disconnected in the queue, Await<Value> drops the first
      // and std::get throws on the second, which fails the test.
      if (std::holds_alternative<Event>(event) || !std::holds_alternative<Advertisement>(event))
        return std::get<Event>(event);
    }
  }

  void Find(const std::string& kind) {
    TellRig("place 1 " + kind);
    Start();
    EXPECT_TRUE(Await<RadioState>().on);
    host->StartScan();
    Await<Advertisement>();
  }

  // Returns what it has, each with its properties.
  std::map<BleCharacteristicId, int> Link(BleLinkId link, const std::string& identifier = kFirst) {
    host->Connect(link, identifier);
    EXPECT_EQ(Await<Connected>().link, link);
    host->Discover(link, {gatt::kBattery});
    std::map<BleCharacteristicId, int> found;
    // The characteristics may come in several events, so they are gathered until three are known.
    // If fewer come, Await throws after its minute.
    while (found.size() < 3) {
      for (const auto& entry : Await<Characteristics>().found)
        EXPECT_TRUE(found.emplace(entry.id, entry.properties).second) << "told twice";
    }
    return found;
  }

  const std::shared_ptr<BleHost> host = GetBleHost();

 private:
  Mutex mMutex;
  Condition mCame;
  std::deque<BleEvent> mEvents GUARDED_BY(mMutex);
};

TEST_F(Bluetooth, WithoutBusDaemonOrPowerTheRadioIsOff) {
  // Ends with Stop so that the same host can be started again under the next condition. A stray
  // event from StartScan would stay queued and be met by the next round's Await.
  const auto expectOff = [&] {
    Start();
    EXPECT_FALSE(host->IsRadioOn());
    EXPECT_FALSE(Await<RadioState>().on);
    host->StartScan();
    host->Stop();
  };
  // Copied into a string, because the setenv below may invalidate what getenv points to.
  const std::string address = std::getenv("DBUS_SYSTEM_BUS_ADDRESS");
  setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nonexistent", 1);
  expectOff();
  setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), 1);
  setenv("QOR_NO_HARDWARE", "1", 1);
  expectOff();
  unsetenv("QOR_NO_HARDWARE");
  TellRig("power 0");
  expectOff();
  TellRig("daemon 0");
  expectOff();

  // No "power 1" has been sent since the power was cut, yet the radio is expected on once the
  // daemon is back.
  TellRig("daemon 1");
  Start();
  EXPECT_TRUE(Await<RadioState>().on);
  EXPECT_TRUE(host->IsRadioOn());
}

TEST_F(Bluetooth, APeripheralInReachIsHeardAgainAndAgainAndConnectsDuringTheScan) {
  // This one must not be reported: the advertisement checked below has to be that of number 1.
  TellRig("place 2 cached");
  Find("echo");
  const auto heard = Await<Advertisement>();
  EXPECT_EQ(heard.identifier, kFirst);
  EXPECT_EQ(heard.name, "Probe µ°");
  EXPECT_EQ(heard.rssi, -61);
  EXPECT_EQ(heard.manufacturerData, Hex("ff fe 01 02 03"));
  EXPECT_EQ(heard.services, std::vector<std::string>{"180f"});
  EXPECT_TRUE(heard.connectable);

  const std::map<BleCharacteristicId, int> all = {
      {gatt::kBattery, kBleRead},
      {gatt::kFromDevice, kBleRead | kBleNotify},
      {gatt::kToDevice, kBleWrite | kBleWriteWithoutResponse}};
  EXPECT_EQ(Link(1), all);
  host->Disconnect(1);
  Await<Disconnected>();
  TellRig("hasty 1");
  EXPECT_EQ(Link(2), all);

  TellRig("place 3 echo");
  EXPECT_TRUE(Await<Advertisement>().identifier.ends_with("0003")) << "the scan goes on";
}

TEST_F(Bluetooth, WritesAndNotificationsArriveInOrderAndAReadGivesOneValue) {
  Find("echo");
  Link(1);
  // The battery characteristic can only be read, so asking for its notifications must fail.
  host->SetNotify(1, gatt::kBattery, true);
  EXPECT_FALSE(Await<NotifyState>().ok);
  host->SetNotify(1, gatt::kFromDevice, true);
  EXPECT_TRUE(Await<NotifyState>().ok);
  // If a read also came as a notification, the extra Value would be met by the next Await and fail
  // the test.
  for (const auto& id : {gatt::kBattery, gatt::kFromDevice}) {
    host->Read(1, id);
    const auto value = Await<Value>();
    EXPECT_TRUE(value.ok && value.id == id && value.bytes == Bytes{87});
  }

  // All five writes go out before an event is awaited. With responses, Written and Value must
  // alternate packet by packet; without them, a Written would make Await<Value> throw.
  for (const bool withResponse : {true, false}) {
    for (int i = 0; i < 5; ++i) host->Write(1, gatt::kToDevice, NumberedPacket(i), withResponse);
    for (int i = 0; i < 5; ++i) {
      EXPECT_TRUE(!withResponse || Await<Written>().ok);
      EXPECT_EQ(Await<Value>().bytes, NumberedPacket(i));
    }
  }

  TellRig("stream 1 10000");
  for (int i = 0; i < 10000; ++i) ASSERT_EQ(Await<Value>().bytes, NumberedPacket(i));
}

TEST_F(Bluetooth, ALinkThatWasEndedIsToldFromALostOne) {
  Find("echo");
  Link(1);
  host->Disconnect(1);
  // Connects without waiting for the first link to end; its Disconnected must still come before
  // the new Connected.
  host->Connect(2, kFirst);
  const auto ended = Await<Disconnected>();
  EXPECT_TRUE(ended.link == 1 && !ended.lost);
  EXPECT_EQ(Await<Connected>().link, 2u);
  host->Discover(2, {});
  Await<Characteristics>();

  TellRig("drop 1");
  const auto lost = Await<Disconnected>();
  EXPECT_TRUE(lost.link == 2 && lost.lost);
  // A read on a dead link must be answered with a failure, not with silence.
  host->Read(2, gatt::kBattery);
  EXPECT_FALSE(Await<Value>().ok);

  for (const char* strange : {"", "../../x"}) {
    host->Connect(3, strange);
    EXPECT_EQ(Await<ConnectFailed>().link, 3u);
  }
}

TEST_F(Bluetooth, ThoseThatACrashedApplicationHasLeftLinkedAreFoundAndTakenOver) {
  TellRig("place 2 left/AlreadyConnected");
  TellRig("place 3 left/InProgress");
  Find("left");
  std::string identifier = kFirst;
  for (BleLinkId link = 1; link <= 3; ++link) {
    SCOPED_TRACE(link);
    identifier.back() = static_cast<char>('0' + link);
    // All three may advertise in turn, so the others are skipped until the wanted one is heard.
    while (Await<Advertisement>().identifier != identifier) {
    }
    Link(link, identifier);
    host->SetNotify(link, gatt::kFromDevice, true);
    EXPECT_TRUE(Await<NotifyState>().ok);
  }
  host->Disconnect(1);
  EXPECT_FALSE(Await<Disconnected>().lost);
  while (Await<Advertisement>().identifier != kFirst) {
  }
}

TEST_F(Bluetooth, OneThatServesAnotherApplicationIsLeftToIt) {
  TellRig("place 2 left");
  TellRig("place 1 used");
  // Find is not used here, as it would take the first advertisement without looking at whose it
  // is.
  Start();
  EXPECT_TRUE(Await<RadioState>().on);
  host->StartScan();
  EXPECT_NE(Await<Advertisement>().identifier, kFirst) << "it would come first";
}

TEST_F(Bluetooth, ConnectingToASilentPeripheralCanBeCancelled) {
  Find("silent");
  host->Connect(1, kFirst);
  // Cancelling must hit a connection attempt that is under way, so the test waits until the
  // peripheral has been asked.
  ASSERT_TRUE(Eventually([] { return TellRig("linked 1") == "asked"; }));
  host->Disconnect(1);
  EXPECT_FALSE(Await<Disconnected>().lost);
  // Asked without Eventually: by the time Disconnected is told, the attempt must be withdrawn.
  EXPECT_EQ(TellRig("linked 1"), "no");
  Await<Advertisement>();
}

TEST_F(Bluetooth, APeripheralThatTheDaemonDoesNotKnowIsSoughtAndConnects) {
  TellRig("place 1 echo");
  Start();
  EXPECT_TRUE(Await<RadioState>().on);
  host->Connect(1, "00000000-0000-0000-0000-0a1b2c3d0009");  // nobody is there
  // Link 1 is still pending meanwhile. A ConnectFailed for it would make the Await in Link throw.
  Link(2);
  host->Disconnect(1);
  EXPECT_EQ(Await<Disconnected>().link, 1u);
}

TEST_F(Bluetooth, TheRadioGoesAndComesWithTheDaemonAndThePower) {
  Find("echo");
  Link(1);
  TellRig("daemon 0");
  // The lost link must be told before the radio's going.
  EXPECT_TRUE(Await<Disconnected>().lost);
  EXPECT_FALSE(Await<RadioState>().on);
  TellRig("daemon 1");
  EXPECT_TRUE(Await<RadioState>().on);
  TellRig("power 0");
  EXPECT_FALSE(Await<RadioState>().on);
  TellRig("power 1");
  EXPECT_TRUE(Await<RadioState>().on);

  TellRig("place 1 echo");
  host->StartScan();
  Await<Advertisement>();
  Link(2);
}

TEST_F(Bluetooth, StoppingEndsTheLinksThatWouldOutliveTheProcess) {
  Find("echo");
  Link(1);
  TellRig("linger 2000");
  // The destructor stops the host once more, so a second Stop in a row has to be harmless.
  host->Stop();
  EXPECT_TRUE(Eventually([] { return TellRig("linked 1") == "no"; }));
  EXPECT_FALSE(host->IsRadioOn());
}

}  // namespace
}  // namespace qor::testing
