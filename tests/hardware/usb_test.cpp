/*
 * Checks the USB host against a device that the rig plugs in, from listing and opening to stalls,
 * unplugging and sleep. The fixture keeps the host, the listed device and the open connection;
 * Plug fills the first two and PlugAndOpen the third. Rig commands then disturb the device while
 * reads and writes show what the connection makes of it. Calls that block run on threads of their
 * own, so that a test can cancel them or take the device away meanwhile.
 */
#include <linux/capability.h>
#include <sys/syscall.h>

#include <filesystem>
#include <future>
#include <iterator>

#include "src/platform/Unicode.h"
#include "src/platform/UsbHost.h"
#include "src/sdk_shared/Identifiers.h"
#include "tests/hardware/BehindRig.h"
#include "tests/support/CountThreads.h"
#include "tests/support/Repetitions.h"

namespace qor::testing {
namespace {

using namespace std::chrono_literals;
using enum UsbResult;

constexpr uint16_t kEchoProduct = 1;
// The top bit of an endpoint address gives the direction: 0x81 is endpoint 1 towards the host,
// 0x02 is endpoint 2 away from it.
constexpr uint8_t kIn = 0x81;
constexpr uint8_t kOut = 0x02;
constexpr UsbConnection::Limit kLong = 60s;

// The iterator's own descriptor is counted too, which cancels out when two counts are compared.
long CountDescriptors() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

class Usb : public BehindRig {
 protected:
  // Members would be destroyed only after this body, so they are reset by hand: the connection
  // first, then the host, and the device is unplugged when nothing uses it.
  ~Usb() override {
    connection.reset();
    host.reset();
    TellRig("unplug 2 0");
  }

  // The host is fetched at the first call and kept for later ones. A failed ASSERT leaves only
  // this function, so tests wrap the call in ASSERT_NO_FATAL_FAILURE.
  void Plug(const std::string& kind) {
    TellRig("plug 2 " + kind);
    if (!host) host = UsbHost::Current();
    ASSERT_TRUE(Eventually([&] { return List().size() == 1; }));
    device = List()[0];
  }

  void PlugAndOpen(const std::string& kind) {
    Plug(kind);
    ASSERT_EQ(host->Open(device, connection), kOk);
  }

  std::vector<UsbDeviceInfo> List() { return host->List(sdk_shared::kUsbVendorId, kEchoProduct); }

  UsbResult Write(const Bytes& bytes, UsbConnection::Limit limit = kLong) {
    // Reports go out without an endpoint address, as the HID device lists a single endpoint.
    return device.isHid ? connection->WriteReport(bytes, limit)
                        : connection->Write(kOut, bytes, limit);
  }

  Bytes Read() {
    Bytes packet;
    EXPECT_EQ(connection->Read(kIn, packet, kLong), kOk);
    return packet;
  }

  // Returns when the device's reads wait in the kernel.
  std::future<UsbResult> BeginBlockedRead() {
    Bytes packet;
    // The new thread may not have reached its own Read when this function returns, so it is this
    // short read that gets the device's reads going. Its timeout also shows that no packet was
    // left over.
    EXPECT_EQ(connection->Read(kIn, packet, 1ms), kTimedOut);
    // The future's destructor waits for the thread, so a test must end the read by Cancel or
    // through the rig, and keep the connection until then.
    return std::async(std::launch::async, [this] {
      Bytes never;
      return connection->Read(kIn, never, std::nullopt);
    });
  }

  std::shared_ptr<UsbHost> host;
  UsbDeviceInfo device;
  std::unique_ptr<UsbConnection> connection;
};

TEST_F(Usb, WithoutDevicesNothingIsListedOrOpened) {
  host = UsbHost::Current();
  EXPECT_TRUE(List().empty());
  device = {.vendorId = sdk_shared::kUsbVendorId,
            .productId = kEchoProduct,
            .location = 1,
            .endpoints = {},
            .hidElements = {}};
  EXPECT_EQ(host->Open(device, connection), kGone);
}

TEST_F(Usb, TheSwitchForTestsHidesEveryDevice) {
  // Plug would wait for the device to be listed, which must not happen here.
  TellRig("plug 2 bulk");
  setenv("QOR_NO_HARDWARE", "1", 1);
  host = UsbHost::Current();
  EXPECT_TRUE(List().empty());
  // Devices already present are reported before Watch returns, so a device that shows through
  // would fail the test even though the result is dropped.
  host->Watch(sdk_shared::kUsbVendorId, kEchoProduct, [](const auto&, bool) { ADD_FAILURE(); });
}

class UsbKinds : public Usb, public ::testing::WithParamInterface<std::string> {};
// A TEST_P on UsbKinds runs once for each kind; the TEST_F tests that plug a device in use "bulk"
// alone.
INSTANTIATE_TEST_SUITE_P(Usb, UsbKinds, ::testing::Values("bulk", "hid"));

TEST_P(UsbKinds, IsListedEchoesAndStreamsInOrder) {
  ASSERT_NO_FATAL_FAILURE(PlugAndOpen(GetParam()));
  EXPECT_EQ(device.isHid, GetParam() == "hid");
  EXPECT_EQ(device.endpoints.size(), device.isHid ? 1u : 2u);
  EXPECT_EQ(device.version, 0x0123);
  EXPECT_EQ(device.location, 3u << 25 | 2u << 20);

  Bytes name;
  ASSERT_EQ(host->ReadStringDescriptor(device, UsbString::kProduct, name), kOk);
  // A string descriptor starts with a length byte and a type byte, so the text begins at byte 2.
  // These 8 UTF-16 units make 18 bytes, and 18 / 2 - 1 is 8.
  EXPECT_EQ(Utf8FromUtf16({reinterpret_cast<char16_t*>(&name[2]), name.size() / 2 - 1}),
            "Probe µ°");
  // A missing serial number is no error: the result is kOk and the name left from before is
  // emptied.
  EXPECT_EQ(host->ReadStringDescriptor(device, UsbString::kSerialNumber, name), kOk);
  EXPECT_TRUE(name.empty());

  std::unique_ptr<UsbConnection> second;
  EXPECT_EQ(host->Open(device, second), kBusy);

  EXPECT_EQ(Write(Hex("01 02 03", 8)), kOk);
  EXPECT_EQ(Read(), Hex("01 02 03", 8));
  TellRig("stream 2 2000");
  for (int i = 0; i < 2000; ++i) ASSERT_EQ(Read(), NumberedPacket(i));

  EXPECT_EQ(TellRig("driver 2"), "ours");
  // Closing must give the device back to the kernel's driver.
  connection.reset();
  EXPECT_EQ(TellRig("driver 2"), "kernel");
}

TEST_F(Usb, WithoutRightsADeviceIsListedAndDenied) {
  ASSERT_NO_FATAL_FAILURE(Plug("bulk"));
  TellRig("forbid 2");
  // Capabilities belong to a thread: without them even root keeps to a file's mode.
  std::thread([&] {
    // Version 3 of the interface takes two data structs of 32 capabilities each, and pid 0 means
    // the calling thread. The loss ends with this thread.
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct none[2] = {};
    ASSERT_EQ(syscall(SYS_capset, &header, none), 0);
    EXPECT_EQ(List().size(), 1u);
    EXPECT_EQ(host->Open(device, connection), kDenied);
  }).join();
}

TEST_F(Usb, AStallIsToldOnceAfterThePacketsAndEmptyPacketsAreNot) {
  ASSERT_NO_FATAL_FAILURE(PlugAndOpen("bulk"));
  // Everything is queued before the first read, which must pass over both empty packets and yet
  // keep the stall behind the data.
  for (const char* command : {"empty 2", "stream 2 1", "empty 2", "stall 2"}) TellRig(command);
  EXPECT_EQ(Read(), NumberedPacket(0));
  Bytes packet;
  EXPECT_EQ(connection->Read(kIn, packet, kLong), kStalled);
  EXPECT_EQ(connection->ClearStall(kIn), kOk);
  EXPECT_EQ(Write({7}), kOk);
  EXPECT_EQ(Read(), Bytes{7});

  Bytes data(2);
  EXPECT_EQ(connection->Control({0xC0, 0x55}, data, kLong), kStalled);
}

TEST_P(UsbKinds, AWriteThatIsNotTakenTimesOutOrIsCancelled) {
  ASSERT_NO_FATAL_FAILURE(PlugAndOpen(GetParam()));
  TellRig("deaf 2");
  EXPECT_EQ(Write({1}, 20ms), kTimedOut);
  EXPECT_EQ(Write({1}, 0ms), kTimedOut);
  auto endless = std::async(std::launch::async, [&] { return Write({1}, 1h); });
  // Cancel may come before the thread has reached Write. The result is the same, because a
  // cancelled connection also refuses later writes with kCancelled.
  connection->Cancel();
  EXPECT_EQ(endless.get(), kCancelled);
}

TEST_F(Usb, ClosingDuringABlockedReadLeavesNothingBehind) {
  const auto closeWhileReading = [&] {
    host = UsbHost::Current();
    ASSERT_EQ(host->Open(device, connection), kOk);
    auto read = BeginBlockedRead();
    connection->Cancel();
    // The reading thread uses the connection, so it must have finished before the reset below.
    EXPECT_EQ(read.get(), kCancelled);
    EXPECT_EQ(Write({1}), kCancelled);
    connection.reset();
    host.reset();
  };
  ASSERT_NO_FATAL_FAILURE(Plug("bulk"));
  closeWhileReading();  // the sanitizers start a thread of their own with the first of ours
  const long threads = CountThreads(), descriptors = CountDescriptors();
  for (int i = 0; i < Repetitions(20, 100); ++i) ASSERT_NO_FATAL_FAILURE(closeWhileReading());
  // A finished thread may be counted a little longer, hence the waiting; descriptors must be back
  // at once.
  EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; }));
  EXPECT_EQ(CountDescriptors(), descriptors);
}

TEST_P(UsbKinds, AGlitchOnTheCableFailsWhatWaitsAndNothingAfterIt) {
  ASSERT_NO_FATAL_FAILURE(PlugAndOpen(GetParam()));
  auto read = BeginBlockedRead();
  TellRig("glitch 2");
  EXPECT_EQ(read.get(), kFailed);
  Bytes packet;
  // A timeout here, not a second kFailed: the glitch is told only once.
  EXPECT_EQ(connection->Read(kIn, packet, 1ms), kTimedOut);
  EXPECT_EQ(Write(Hex("07", 8)), kOk);
  EXPECT_EQ(Read(), Hex("07", 8));
}

TEST_P(UsbKinds, AFailedReadIsToldBeforeThePacketsAfterIt) {
  ASSERT_NO_FATAL_FAILURE(PlugAndOpen(GetParam()));
  auto read = BeginBlockedRead();
  TellRig("skip 2");
  EXPECT_EQ(read.get(), kFailed);
  EXPECT_EQ(Read(), NumberedPacket(0));
}

TEST_F(Usb, AnUnpluggedDeviceIsGoneAndComesBack) {
  ASSERT_NO_FATAL_FAILURE(Plug("bulk"));
  std::atomic<int> arrivals = 0, departures = 0;
  const uint32_t location = device.location;
  // Declared after the counters that its callback refers to, so it is destroyed before them.
  const auto watch =
      host->Watch(sdk_shared::kUsbVendorId, kEchoProduct, [&](const auto& info, bool arrived) {
        EXPECT_EQ(info.location, location);
        ++(arrived ? arrivals : departures);
      });
  EXPECT_EQ(arrivals, 1);

  int round = 0;
  for (const int error : {ESHUTDOWN, EPROTO}) {
    ++round;
    ASSERT_EQ(host->Open(device, connection), kOk);
    auto read = BeginBlockedRead();
    TellRig("unplug 2 " + std::to_string(error));
    // EPROTO alone doesn't tell an unplugged device from a glitch, so the first read fails with
    // kFailed and only the next says kGone.
    EXPECT_EQ(read.get(), error == EPROTO ? kFailed : kGone);
    Bytes packet;
    EXPECT_EQ(connection->Read(kIn, packet, kLong), kGone);
    EXPECT_EQ(Write({1}), kGone);
    ASSERT_TRUE(Eventually([&] { return departures == round; }));
    connection.reset();
    EXPECT_EQ(host->Open(device, connection), kGone);

    ASSERT_NO_FATAL_FAILURE(Plug("bulk"));
    // Arrivals run one ahead: 1 from Watch itself, 2 after the first round, 3 after the second.
    ASSERT_TRUE(Eventually([&] { return arrivals == round + 1; }));
  }
  EXPECT_EQ(host->Open(device, connection), kOk);
  EXPECT_EQ(departures, 2);
}

TEST_F(Usb, TheMachinesSleepEndsAConnectionUntilTheDeviceIsOpenedAnew) {
  ASSERT_NO_FATAL_FAILURE(Plug("bulk"));
  std::atomic<int> arrivals = 0, departures = 0;
  const auto watch =
      host->Watch(sdk_shared::kUsbVendorId, kEchoProduct,
                  [&](const auto&, bool arrived) { ++(arrived ? arrivals : departures); });
  for (const int error : {ESHUTDOWN, EPROTO}) {
    ASSERT_EQ(host->Open(device, connection), kOk);
    // Checked without waiting, so the arrival must be told by the time Open returns. The counts go
    // 1 and 0, 1 and 1 after the sleep, then 2 and 1 at the next Open.
    EXPECT_EQ(arrivals, departures + 1);
    auto read = BeginBlockedRead();
    TellRig("sleep 2 " + std::to_string(error));
    // Only the end of the read matters here, not its result.
    read.wait();
    EXPECT_EQ(Write({1}), kGone);
    EXPECT_EQ(arrivals, departures);
    connection.reset();
  }
}

}  // namespace
}  // namespace qor::testing
