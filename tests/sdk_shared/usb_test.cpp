/*
 * Drives the USB layer in its two dialects against a scripted host, without hardware. The fixture
 * plugs in a gadget, makes a device record for it and opens it; packets are then injected into the
 * socket and come out through ReadBytes or a callback. Injection and reading may happen on
 * different threads, so most checks follow a wait for the socket to drain. Scripted failures and a
 * controllable clock make retries, pauses and timeouts testable without long waits.
 */
#include <gmock/gmock.h>

#include <future>
#include <random>

#include "src/platform/Clock.h"
#include "src/sdk_shared/usb/UsbDevice.h"
#include "src/sdk_shared/usb/UsbLayer.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/Repetitions.h"
#include "tests/support/ScriptedUsbHost.h"

namespace sdk_shared::usb {
namespace {

using qor::UsbResult;
using qor::testing::Bytes;
using qor::testing::Hex;
using qor::testing::UsbGadget;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr Layer kNewer(kNewerDialect);
constexpr Layer kOlder(kOlderDialect);
constexpr uint16_t kProduct = 9;

UsbGadget Hid(uint32_t location = 0x1a) {
  return UsbGadget::Hid(kProduct, location, nullptr, UsbGadget::Framing::kNone);
}

UsbGadget Bulk(uint32_t location = 0x1a) {
  return UsbGadget::Bulk(kProduct, location, nullptr, UsbGadget::Framing::kNone);
}

// One device at 0x1a and its record. Only making a record depends on which layer is asked.
class Usb : public testing::Test {
 protected:
  ~Usb() override {
    // Runs while the host and the console still exist, since members are destroyed after this
    // body. Releasing the clock undoes what a test set with Hurry or Hold.
    kNewer.ReleaseUSBBulkDevice(device);
    qor::Clock::Release();
  }

  void Plug(const UsbGadget& gadget) {
    // The exchange clears the pointer first, so the destructor can't release the same record
    // again. The record goes before its gadget is unplugged.
    kNewer.ReleaseUSBBulkDevice(std::exchange(device, nullptr));
    host->Unplug(0x1a);
    socket = host->Plug(gadget);
  }

  bool Make(const Layer& layer) {
    device = layer.Bind(kUsbVendorId, kProduct, "0x1a", socket->Gadget().info.isHid).device;
    return device != nullptr;
  }

  // The read mode is set before the port opens. A failed assertion leaves only this helper, not
  // the test that called it.
  void Open(const Layer& layer, const UsbGadget& gadget, int32_t mode = kReadPackets) {
    Plug(gadget);
    ASSERT_TRUE(Make(layer));
    layer.SetBulkReadMode(device, mode);
    ASSERT_EQ(layer.OpenUSBPortForIO(device), kSuccess);
  }

  // The fixture is the callback's context. The list has no lock, so look at it only after Arrive()
  // has waited.
  void ListenByCallback() {
    kNewer.SetBulkUSBDataCallback(
        device,
        [](unsigned char* bytes, unsigned count, void* self) {
          static_cast<Usb*>(self)->called.emplace_back(bytes, bytes + count);
          return 0;
        },
        this);
  }

  // An empty list injects nothing and just waits for earlier packets.
  void Arrive(const std::vector<Bytes>& packets) {
    for (const Bytes& packet : packets) socket->Inject(packet);
    ASSERT_TRUE(socket->WaitUntilDrained());
  }

  // What waits; `status` receives the result.
  Bytes Take(uint32_t queue = kMeasurementQueue) {
    // Larger than the fullest queue read here, which holds 511 * 64 = 32704 bytes. The count goes
    // in as capacity and comes back as the number read.
    Bytes bytes(40000);
    uint32_t count = bytes.size();
    status = kNewer.ReadBytes(device, bytes.data(), &count, 0, queue);
    bytes.resize(count);
    return bytes;
  }

  qor::testing::ConsoleLines console;
  qor::testing::ScriptedUsb host;
  std::shared_ptr<qor::testing::UsbSocket> socket;
  Device* device = nullptr;
  std::vector<Bytes> called;
  Status status = kSuccess;
};

TEST_F(Usb, FindsDevicesByTheirIdsAndLocation) {
  host->Plug(Hid(0x2b));
  host->Plug(Bulk(0x1a));
  EXPECT_THAT(kNewer.ListLocations(kUsbVendorId, kProduct, false), ElementsAre("0x2b", "0x1a"));
  EXPECT_THAT(kNewer.ListLocations(kUsbVendorId, kProduct, true), ElementsAre("0x2b"));
  // The low 16 bits of this id are 9 again, so it would match if the layer cut it to the size of a
  // USB product id.
  EXPECT_THAT(kNewer.ListLocations(kUsbVendorId, kProduct + 0x10000, false), IsEmpty());

  Spec* found = nullptr;
  // Finding nothing is a success with a null result, so callers must check the pointer as well.
  EXPECT_EQ(kNewer.GetUSBSpecByLocation(kUsbVendorId, kProduct, 0x3c, false, &found), kSuccess);
  EXPECT_FALSE(found);
  kNewer.GetUSBSpecByLocation(kUsbVendorId, kProduct, 0x1a, false, &found);
  uint32_t location = 0;
  EXPECT_EQ(kNewer.GetUSBSpecLocation(found, &location), kSuccess);
  EXPECT_EQ(location, 0x1au);
  EXPECT_EQ(kNewer.ReleaseUSBSpec(found), kSuccess);
}

TEST_F(Usb, TellsOfArrivalsAndDepartures) {
  host->Plug(Hid(0x1a));
  Notifications* record = nullptr;
  ASSERT_EQ(kOlder.RegisterForUSBNotification(kUsbVendorId, kProduct, true, &record), kSuccess);
  host->Plug(Bulk(0x3c));
  host->Plug(Hid(0x2b));
  host->Unplug(0x1a);
  // Each call takes one location, and 0 means that none is left. The device plugged in before
  // registering is told of too, while the bulk device at 0x3c is filtered out.
  for (const int location : {0x1a, 0x2b, 0}) EXPECT_EQ(kOlder.GetDeviceAdded(record), location);
  for (const int location : {0x1a, 0}) EXPECT_EQ(kOlder.GetDeviceRemoved(record), location);
  EXPECT_EQ(kOlder.DestroyUSBNotificationThread(record), kSuccess);
  host->Unplug(0x2b);
}

TEST_F(Usb, ReadsStringsHoweverShortTheirDescriptorOrTheBuffer) {
  UsbGadget gadget = Hid();
  gadget.info.version = 0x0210;
  // The length of 7 leaves five bytes after the two-byte header: two UTF-16 units and a stray 42,
  // which is dropped. The other descriptor is too short even for its header.
  gadget.stringDescriptors = {{qor::UsbString::kProduct, Hex("07 03 41 00 b0 00 42")},
                              {qor::UsbString::kManufacturer, Hex("01")}};
  Plug(gadget);
  ASSERT_TRUE(Make(kNewer));
  const auto text = [&](auto get, int size = 16) {
    // The old content shows that an empty result really writes a terminator.
    char buffer[16] = "untouched";
    EXPECT_EQ((kNewer.*get)(device, buffer, size), kSuccess);
    return std::string(buffer);
  };
  EXPECT_EQ(text(&Layer::GetProductString), "A°");
  // The degree sign takes two bytes and the terminator one, so after the A it doesn't fit in
  // three. It is left out whole, not split.
  EXPECT_EQ(text(&Layer::GetProductString, 3), "A");
  EXPECT_EQ(text(&Layer::GetManufactureString), "");
  EXPECT_EQ(text(&Layer::GetSerialNumberString), "");
  EXPECT_EQ(text(&Layer::GetVersionNumberString), "02.10");
  EXPECT_TRUE(kNewer.IsDeviceStillValid(device));
  host->Unplug(0x1a);
  EXPECT_FALSE(kNewer.IsDeviceStillValid(device));
}

TEST_F(Usb, EachLibraryLooksForItsOwnHidElements) {
  UsbGadget gadget = Hid();
  // The first number is the cookie that gets chosen. Elements 1, 2 and 5 differ only in their last
  // number: the newer dialect takes 512 for input and 9 for output, and passes over 8. The older
  // one takes 64 but not 72, and finds no output.
  gadget.info.hidElements = {{1, 0x81, 0x84, 8},
                             {2, 0x81, 0x84, 512},
                             {3, 1, 0x46, 72},
                             {4, 1, 0x46, 64},
                             {5, 0x81, 0x84, 9}};
  const auto cookies = [&](const Layer& layer) {
    Plug(gadget);
    Make(layer);
    return std::pair(+device->GetSettings().inputCookie, +device->GetSettings().outputCookie);
  };
  EXPECT_EQ(cookies(kNewer), std::pair(2u, 5u));
  EXPECT_EQ(cookies(kOlder), std::pair(4u, Device::kNoCookie));
}

// A record may be made for a device that can't be opened, and is then marked as in use. Both
// dialects do so for a busy device, but only the older one after a general failure. The older one
// also accepts a device without endpoints, though neither accepts one without a configuration.
TEST_F(Usb, TheLibrariesDifferOnWhichFailuresStillGiveARecord) {
  qor::Clock::Hurry(1000);
  const struct {
    UsbResult open;
    int configurations;
    bool hasEndpoints;
    std::string newer, older;
  } cases[] = {
      {UsbResult::kBusy, 1, true, "in use", "in use"},
      {UsbResult::kFailed, 1, true, "none", "in use"},
      {UsbResult::kDenied, 1, true, "none", "none"},
      {UsbResult::kOk, 1, false, "none", "free"},
      {UsbResult::kOk, 0, true, "none", "none"},
  };
  for (const auto& c : cases) {
    UsbGadget gadget = Bulk();
    gadget.info.configurationCount = c.configurations;
    if (!c.hasEndpoints) gadget.info.endpoints.clear();
    const auto make = [&](const Layer& layer) {
      Plug(gadget);
      socket->ScriptOpens(std::deque(20, c.open));
      return !Make(layer) ? "none" : layer.IsDeviceInUse(device) ? "in use" : "free";
    };
    EXPECT_EQ(make(kNewer), c.newer) << &c - cases;
    EXPECT_EQ(make(kOlder), c.older) << &c - cases;
    // Making a record may open the device to look at it, but mustn't leave it open.
    EXPECT_FALSE(socket->IsOpen());
  }
}

TEST_F(Usb, OpeningKeepsTryingOnlyWhileSomebodyElseHasTheDevice) {
  qor::Clock::Hurry(1000);
  const std::tuple<std::deque<UsbResult>, Status, int> cases[] = {
      {std::deque(14, UsbResult::kBusy), kSuccess, 15},
      {std::deque(20, UsbResult::kBusy), kIOReturnExclusiveAccess, 15},
      {std::deque(20, UsbResult::kDenied), kIOReturnNotPermitted, 1},
  };
  for (const auto& [opens, result, attempts] : cases) {
    Plug(Hid());
    ASSERT_TRUE(Make(kOlder));
    socket->ScriptOpens(opens);
    EXPECT_EQ(kOlder.OpenPersistently(device), result);
    EXPECT_EQ(socket->OpenAttempts(), attempts);
  }
}

TEST_F(Usb, StoppingAThreadEndsItsAttemptsToOpen) {
  // With the clock held, the pause after the busy answer shouldn't run out. The script has no
  // second refusal, so another attempt would succeed; the expected abort therefore has to come
  // from the stop.
  qor::Clock::Hold(0);
  Plug(Hid());
  ASSERT_TRUE(Make(kNewer));
  socket->ScriptOpens({UsbResult::kBusy});
  GLiteThread opener("opener", [&] { status = kNewer.OpenPersistently(device); });
  opener.OSStartThread(1);
  opener.OSStopThread();
  EXPECT_EQ(status, kIOReturnAborted);
}

TEST_F(Usb, OlderReportsAreSortedIntoTwoQueues) {
  Open(kOlder, Hid());
  // Hex() pads to the given size. Reports of 7 and 9 bytes reach neither queue. Those starting
  // with 3f and 0b go to the measurements, and those with 40 19 and 59 19 to the responses.
  Arrive(
      {Hex("3f", 8), Hex("40 19", 8), Hex("01", 7), Hex("41", 9), Hex("0b", 8), Hex("59 19", 8)});
  EXPECT_EQ(kOlder.GetNumberOfMeasurementsInLastPacket(device), 3);
  EXPECT_EQ(Take(), Hex("3f 0 0 0 0 0 0 0 0b", 16));
  EXPECT_EQ(Take(kResponseQueue), Hex("40 19 0 0 0 0 0 0 59 19", 16));

  Arrive(std::vector(1100, Hex("01", 8)));
  // 1100 reports would need 8800 bytes. The queue keeps 1023 whole reports, 1023 * 8 = 8184.
  EXPECT_EQ(kOlder.BytesAvailable(device, kMeasurementQueue), 8184u);
  kOlder.ClearInput(device, kMeasurementQueue);
  kOlder.SetWantsHIDInputFiltering(device, false);
  Arrive({Hex("01", 8)});
  EXPECT_THAT(Take(), IsEmpty());
  EXPECT_EQ(Take(kResponseQueue), Hex("01", 8));
}

TEST_F(Usb, NewerReportsHandOverNoMoreThanTheyHold) {
  Open(kNewer, Hid());
  Arrive({Hex("03", 64), Hex("59 19", 64)});
  EXPECT_EQ(kNewer.GetNumberOfMeasurementsInLastPacket(device), 0);
  ListenByCallback();
  // The first byte says how many follow, but is limited by what is there: c8 asks for 200, yet a
  // report of 64 bytes has 63 left, and one of 100 gives no more. A count of 0 still calls back,
  // with no bytes.
  Arrive(
      {Hex("02 aa bb cc", 64), Hex("c8 aa", 64), Hex("c8 aa", 100), Hex("05 aa"), Hex("00", 64)});
  EXPECT_THAT(called, ElementsAre(Hex("aa bb"), Hex("aa", 63), Hex("aa", 63), Hex("aa"), Bytes()));
}

TEST_F(Usb, MessagesAreCutOutWhereverPacketsEnd) {
  std::mt19937 random(3);
  Open(kNewer, Bulk(), kReadMessages);
  ListenByCallback();
  Bytes stream;
  std::vector<Bytes> expected;
  for (const size_t length : {100, 1, 0, 56, 30000, 256}) {
    Bytes message(length);
    for (uint8_t& byte : message) byte = random();
    for (const Bytes& packet : UsbGadget::Frame(UsbGadget::Framing::kMessages, message)) {
      stream.insert(stream.end(), packet.begin(), packet.end());
    }
    // An empty message is consumed without a callback.
    if (length != 0) expected.push_back(message);
  }
  for (auto at = stream.begin(), end = at; at != stream.end(); at = end) {
    // Cuts pieces of 1 to 9 or 1 to 512 bytes, so that a cut may fall inside a header and one
    // piece may hold the end of one message and the start of the next.
    end = at + std::min<size_t>(1 + random() % (random() % 2 ? 9 : 512), stream.end() - at);
    socket->Inject({at, end});
  }
  Arrive({});
  EXPECT_TRUE(called == expected);

  Open(kOlder, Bulk(), kReadMessages);
  // The older dialect reads the length with its high byte first, the newer one with its low byte
  // first. The four bytes after it don't affect the result.
  Arrive({Hex("00 00 00 02 ff ff ff ff aa bb")});
  EXPECT_EQ(Take(), Hex("aa bb"));
}

TEST_F(Usb, TheReaderOutlastsStallsAndFailures) {
  qor::Clock::Hurry(1000);
  Open(kNewer, Bulk(), kReadMessages);
  // This message announces two bytes and brings one. A timeout in the middle must not lose the
  // part already read, so bb completes it.
  socket->Inject(Hex("02 00 00 00 00 00 00 00 aa"));
  socket->InjectFailure(UsbResult::kTimedOut);
  socket->Inject(Hex("bb"));
  socket->InjectFailure(UsbResult::kStalled);  // between two messages it costs neither
  Arrive({Hex("01 00 00 00 00 00 00 00 cc")});
  EXPECT_EQ(Take(), Hex("aa bb cc"));
  EXPECT_EQ(socket->StallsCleared(), 1);

  const Bytes next = Hex("01 00 00 00 00 00 00 00 dd");
  for (const UsbResult failure : {UsbResult::kStalled, UsbResult::kFailed}) {
    // The header announces 200 bytes, of which 56 fit in this packet before the failure. The
    // reader then skips full packets, even one that looks like a header, until a short one marks
    // the end of the broken message. Only after that does it trust a header again.
    socket->Inject(Hex("c8", 64));
    socket->InjectFailure(failure);
    Arrive({Hex("01 00 00 00", 64), Hex("01 00"), next});
    EXPECT_EQ(Take(), Hex("dd")) << "the rest of a message isn't taken for the next";
  }
  // 0x7531 is 30001, one more than the longest message accepted above. Such a message is skipped
  // in the same way.
  Arrive({Hex("31 75 00 00", 64), Hex("01 00 00 00", 64), Hex("01 00"), next});
  EXPECT_EQ(Take(), Hex("dd"));
  EXPECT_THAT(console.Take(), Contains(HasSubstr("30001 bytes is too long")));
}

TEST_F(Usb, ReadsThatKeepFailingArePacedAndACloseEndsThePause) {
  qor::Clock::Hurry(100);
  Open(kNewer, Bulk());
  const double start = qor::Clock::Seconds();
  for (int i = 0; i < 10; ++i) socket->InjectFailure(UsbResult::kFailed);
  Arrive({});
  // Ten failures must take over 3 seconds on the test's clock, so a dead pipe can't keep the
  // reader spinning.
  EXPECT_GT(qor::Clock::Seconds() - start, 3);

  qor::Clock::Hurry(0);
  socket->InjectFailure(UsbResult::kFailed);
  EXPECT_EQ(kNewer.CloseUSBPort(device), kSuccess);
}

TEST_F(Usb, AReadWaitsForItsBytesUntilTheTimeIsUpOrTheDeviceIsGone) {
  Open(kOlder, Bulk());
  const auto read = [&](uint32_t timeoutMs) {
    return std::async(std::launch::async, [this, timeoutMs] {
      uint8_t bytes[3];
      uint32_t count = sizeof bytes;
      const Status result = kOlder.ReadBytes(device, bytes, &count, timeoutMs, kMeasurementQueue);
      return std::pair<Status, int>(result, count);
    });
  };
  auto waiting = read(600000);
  // Two packets bring four bytes for a read of three. The fourth stays queued, and the next read
  // returns it alone, as a success, when its time is up.
  Arrive({Hex("01 02"), Hex("03 04")});
  EXPECT_EQ(waiting.get(), std::pair(kSuccess, 3));
  EXPECT_EQ(read(2).get(), std::pair(kSuccess, 1));

  waiting = read(600000);
  host->Unplug(0x1a);
  EXPECT_EQ(waiting.get(), std::pair(kIOReturnNotResponding, 0));
  kOlder.CloseUSBPort(device);
  socket = host->Plug(Bulk());
  // A replugged device at the same location doesn't revive the old record: opening reports
  // success, but writing still fails.
  EXPECT_EQ(kOlder.OpenUSBPortForIO(device), kSuccess);
  EXPECT_EQ(kOlder.WriteBytes(device, "x", 1), kIOReturnNotResponding);
}

TEST_F(Usb, AFullBulkQueueIsReportedWithEveryLaterRead) {
  Open(kNewer, Bulk());
  Arrive(std::vector(513, Bytes(64, 1)));
  // Of 513 packets 511 are kept. The loss is still reported by the next read, although that one
  // gets its own data complete.
  EXPECT_EQ(Take().size(), 511u * 64);
  Arrive({Hex("02")});
  EXPECT_EQ(Take(), Hex("02"));
  EXPECT_EQ(status, kOverflow);
}

TEST_F(Usb, FiltersTrimBulkPackets) {
  Open(kOlder, Bulk());
  kOlder.SetTextMode(device, true);
  // Zeros at the end are padding and are cut off, while the one between 61 and 62 stays. A packet
  // of nothing but zeros gives no bytes.
  Arrive({Hex("61 00 62", 64), Hex("", 64)});
  EXPECT_EQ(Take(), Hex("61 00 62"));

  kOlder.SetTextMode(device, false);
  EXPECT_EQ(kOlder.ExpectSubPackets(device, 16, 20), kBadSubPackets);
  EXPECT_EQ(kOlder.ExpectSubPackets(device, 65, 8), kBadSubPackets);
  EXPECT_EQ(kOlder.ExpectSubPackets(device, 3, 2), kSuccess);
  // Of the five groups of three, only 1 2 and 3 4 come through. The third byte of each group is
  // dropped, as are the zero group, the last two groups and the incomplete second packet.
  Arrive({Hex("1 2 f  0 0 f  3 4 f  5 6 f  7 8 f"), Hex("1 2")});
  EXPECT_EQ(Take(), Hex("1 2 3 4"));
}

TEST_F(Usb, ASerialConverterIsSetUpAndItsStatusBytesAreDropped) {
  Plug(Bulk());
  ASSERT_TRUE(Make(kOlder));
  // Must precede the opening, which is when the setup requests are sent.
  kOlder.SetDeviceIsFTDISerialConverter(device, true);
  ASSERT_EQ(kOlder.OpenUSBPortForIO(device), kSuccess);
  const auto requests = socket->ControlRequests();
  ASSERT_EQ(requests.size(), 11u);
  EXPECT_EQ(std::tuple(requests[9].type, requests[9].request, requests[9].value),
            std::tuple(0x40, 3, 0x04E2));
  // The first two bytes of each packet are status, so the first packet holds no data. The zero
  // after aa is kept, because this mode doesn't trim.
  Arrive({Hex("01 60"), Hex("01 60 aa 00")});
  EXPECT_EQ(Take(), Hex("aa 00"));
}

TEST_F(Usb, DirectReadsTakeOnePacketEach) {
  Open(kNewer, Bulk(), kReadDirect);
  socket->Inject(Hex("01 02"));
  socket->InjectFailure(UsbResult::kStalled);
  // In this mode the queue argument names a pipe.
  EXPECT_EQ(Take(kBulkInPipe), Hex("01 02"));
  EXPECT_THAT(Take(1), IsEmpty());
  // A stall is cleared and answered as a successful read of nothing, so callers can simply read
  // again.
  EXPECT_EQ(std::pair(status, socket->StallsCleared()), std::pair(kSuccess, 1));
  Take(0);
  EXPECT_EQ(status, kNoDevice);
  host->Unplug(0x1a);
  Take(kBulkInPipe);
  EXPECT_EQ(status, kIOReturnNotResponding);
}

TEST_F(Usb, AGpsReceiverAnnouncesItsDataOnTheInterruptPipe) {
  UsbGadget gadget = Bulk();
  gadget.info.endpoints.push_back({0x83, qor::UsbTransferType::kInterrupt, 64, 1});
  Open(kOlder, gadget, kReadGps);
  ListenByCallback();
  // The second packet starts the session and the last one announces data on the bulk pipe, so
  // neither reaches the callback. The third is data itself and is handed over.
  for (const char* packet : {"00 00", "00 00 00 00 06 00", "14 01", "00 00 00 00 02 00"}) {
    socket->Inject(Hex(packet), 0x83);
  }
  Arrive({Hex("aa")});
  EXPECT_THAT(console.Take(), Contains("### Received GPS Garmin Session Started!"));
  EXPECT_THAT(called, ElementsAre(Hex("14 01"), Hex("aa")));
}

TEST_F(Usb, AFailedWriteIsAnsweredAndExplained) {
  Open(kNewer, Hid());
  socket->ScriptWrites({UsbResult::kTimedOut});
  EXPECT_EQ(kNewer.WriteBytes(device, "a", 1), kIOUSBTransactionTimeout);
  EXPECT_THAT(console.Take(), Contains(HasSubstr("setReport() return err 0xe0004051")));
  EXPECT_EQ(kNewer.WriteBytes(device, "b", 1), kSuccess);
  kNewer.CloseUSBPort(device);
  EXPECT_EQ(kNewer.WriteBytes(device, "c", 1), kNoDevice);
  // Neither the failed write nor the one after closing reached the device, and the failure didn't
  // prevent the next write.
  EXPECT_THAT(socket->Writes(), ElementsAre(Hex("62")));
}

TEST_F(Usb, ClosingAndUnpluggingMayMeetAnyTraffic) {
  // The remainders by 2, 7 and 3 vary device kind, amount of traffic and unplugging independently,
  // so each combination comes up within 42 rounds.
  for (int round = 0; round < Repetitions(100, 3000); ++round) {
    Open(kNewer, round % 2 ? Hid() : Bulk());
    auto traffic = std::async(std::launch::async, [&] {
      for (int i = 0; i < round % 7; ++i) {
        socket->Inject(Hex("01", 8));
        kNewer.WriteBytes(device, "x", 1);
        Take();
      }
      if (round % 3) host->Unplug(0x1a);
    });
    kNewer.CloseUSBPort(device);
    // Joins the other thread before the socket is checked and before the next round replaces the
    // record it uses.
    traffic.get();
    ASSERT_FALSE(socket->IsOpen());
  }
}

}  // namespace
}  // namespace sdk_shared::usb
