// A source and its transports, used without the library around them.

#include <future>

#include "src/RQ7IO_lib/DeviceNames.h"
#include "src/RQ7IO_lib/GMBLTRBBlobSource.h"
#include "src/RQ7IO_lib/GUSBPipeDevice.h"
#include "tests/rq7io/LibraryTest.h"

namespace qor::testing {
namespace {

using namespace RQ7IO_sdk;
using ::testing::ElementsAre;

class Transports : public LibraryTest {
 protected:
  // The result is dereferenced at once, so the tests plug a device in first to have a name that
  // can be converted.
  GPortRef Port() { return *RQ7IO_ConvertDeviceNameToPortRef(mName.c_str()); }
};

TEST_F(Transports, ASourceTransfersMemoryAndRemembersARefusal) {
  Plug();
  GPortRef port = Port();
  GMBLTRBBlobSource source(0x1E, nullptr);
  ASSERT_EQ(source.OpenDevice(&port), 0);
  Bytes read(255);
  EXPECT_EQ(source.WriteNonVolatileMemory(-1, 100, Bytes(500, 7), 8000, {}), 0);
  // The written bytes reach from 100 to 600, and 345 + 255 = 600, so this reads exactly their end.
  // Writing 500 bytes took three commands 0x26, reading 255 just one 0x27.
  EXPECT_EQ(source.ReadNonVolatileMemory(-1, 345, read, 8000, {}), 0);
  EXPECT_EQ(read, Bytes(255, 7));
  EXPECT_EQ(mFirmware->Codes(), Hex("26 26 26 27"));
  read.resize(256);
  // 255 bytes are the most that one read may ask for.
  EXPECT_EQ(source.ReadNonVolatileMemory(-1, 0, read, 8000, {}), -1);

  mFirmware->On(0x58, Reply::Error(0x30));
  EXPECT_EQ(source.SendCmdAndGetResponse(0x58, Bytes(10000), {}, nullptr, 8000, {}), -1);
  // 10000 bytes still went to the device, which refused them; one more fails beforehand. The
  // status therefore names 0x10 as the last command but keeps 0x58 and its 0x30 as the last
  // refusal.
  EXPECT_EQ(source.SendCmdAndGetResponse(0x10, Bytes(10001), {}, nullptr, 8000, {}), -1);
  const auto last = source.GetLastCmdResponseStatus();
  EXPECT_THAT((Bytes{last.command, last.status, last.errorCommand, last.errorCode}),
              ElementsAre(0x10, 0x41, 0x58, 0x30));
}

// Each stray response is traced, and as the log function this brings the next at once.
struct Flood {
  // These are static because a log function is a plain pointer and can't carry any state.
  static inline GMBLTRBBlobSource* source = nullptr;
  static inline int left = 0;
  static void SendAnother(const char*, int, const char*, ...) {
    if (--left > 0) source->Receive(NewerDevice::Packet(0x98, Hex("10 f7")));
  }
};

TEST_F(Transports, AFloodOfStrayResponsesDoesNotProlongAWait) {
  GMBLTRBBlobSource source(0x1E, nullptr);  // no command has given it any time to wait
  Flood::source = &source;
  Flood::left = 10000;
  const RQ7IOLogFunc before = RQ7IO_Log_SetFunc(Flood::SendAnother);
  Flood::SendAnother("", 1, "");
  // The strays have the number 0xF7, not the one awaited. Each one dropped brings another, so only
  // a limit on the whole wait ends this before the 10000 are used up.
  EXPECT_FALSE(source.GetNextResponse(0xF8, {}));
  // The log function must be put back before the source goes, as Flood still points to it.
  RQ7IO_Log_SetFunc(before);
  EXPECT_GT(Flood::left, 0);

  source.Receive(NewerDevice::Packet(0x98, Hex("10 f8")));
  EXPECT_TRUE(source.GetNextResponse(0xF8, {})) << "what is there already counts";
}

TEST_F(Transports, AHidWriteTellsHowFarItGotAndIsForOneThread) {
  Plug();
  GPortRef port = Port();
  GUSBHIDPipeDevice transport(port);
  ASSERT_EQ(transport.Open(&port), 0);
  mSocket->ScriptWrites({UsbResult::kOk, UsbResult::kGone});
  int length = 130;
  // A thread other than the one that opened the transport is refused before anything is written,
  // so both scripted results remain for the next call.
  EXPECT_EQ(std::async(std::launch::async, [&] { return transport.Write("x"); }).get(), -1);
  EXPECT_EQ(transport.Write(Bytes(130).data(), &length), -1);
  // 130 bytes need reports of 63, 63 and 4. The first got through and the second failed.
  EXPECT_EQ(length, 63);
}

TEST_F(Transports, QueuedBytesGoOutInPieces) {
  for (const auto& [mode, sizes] :
       {std::pair{GDeviceIO::WriteMode::kSignalled, std::vector<size_t>{5000, 5000, 2000}},
        {GDeviceIO::WriteMode::kPolled, {10000, 2000}}}) {
    Plug({}, kBulk);
    GPortRef port = Port();
    GUSBBulkPipeDevice transport(port);
    transport.SetWriteMode(mode);
    ASSERT_EQ(transport.Open(&port), 0);
    const TimeFlies timeFlies;
    int length = 12000;
    EXPECT_EQ(transport.Write(Bytes(12000).data(), &length), 0);
    // Write only queues the bytes, so the transfers have to be awaited before they are compared.
    ASSERT_TRUE(mSocket->WaitForWrites(sizes.size()));
    std::vector<size_t> written;
    for (const Bytes& transfer : mSocket->Writes()) written.push_back(transfer.size());
    EXPECT_EQ(written, sizes);
  }
}

}  // namespace
}  // namespace qor::testing
