// The reader thread of an open device.

#include <algorithm>

#include "src/sdk_shared/ByteOrder.h"
#include "src/sdk_shared/Trace.h"
#include "src/sdk_shared/usb/MessageCutter.h"
#include "src/sdk_shared/usb/UsbDevice.h"

namespace sdk_shared::usb {
namespace {

using Bytes = std::span<uint8_t>;

constexpr size_t kLongestReportPayload = 63;
constexpr uint8_t kFirstResponseHeader = 0x40;  // reports below it carry measurements
constexpr uint8_t kMeasurementCountMask = 0x07;
constexpr uint8_t kStopCommand = 0x19;
constexpr uint8_t kInitCommand = 0x1A;
constexpr size_t kSerialStatusSize = 2;

constexpr uint16_t kGpsDataAvailable = 2;
constexpr uint16_t kGpsSessionStarted = 6;

constexpr uint32_t kShortestFailurePauseMs = 5;
constexpr uint32_t kLongestFailurePauseMs = 1000;

bool IsZero(uint8_t byte) {
  return byte == 0;
}

// The reverse search stops at the last byte that is not zero, and base() turns that into the end
// of the kept part: 31 00 32 00 00 becomes 31 00 32, and nothing but zeros becomes empty.
Bytes WithoutTrailingZeros(Bytes bytes) {
  return {bytes.begin(), std::find_if_not(bytes.rbegin(), bytes.rend(), IsZero).base()};
}

// Moves the payloads of the sub-packets to the front, without those that are all zero. Only the
// first half of a packet's sub-packets counts.
Bytes PackSubPackets(Bytes bytes, size_t stride, size_t length) {
  size_t kept = 0;
  // The count is halved and rounded up: 64 bytes at stride 8 hold 8 sub-packets, of which (8 + 1)
  // / 2 = 4 are read. The stride must not be 0.
  for (size_t i = 0; i < (bytes.size() / stride + 1) / 2; ++i) {
    const Bytes payload = bytes.subspan(i * stride, length);
    if (std::ranges::all_of(payload, IsZero)) continue;
    // Copying in place works while the length is at most the stride: `kept` then never runs ahead
    // of the sub-packet being read.
    for (const uint8_t byte : payload) bytes[kept++] = byte;
  }
  return bytes.first(kept);
}

// A queue is never filled to its last byte.
bool HasRoom(const GCircularBuffer& queue, size_t count) {
  return count < static_cast<size_t>(queue.MaxNumBytesAvailable() - queue.NumBytesAvailable());
}

}  // namespace

// Lives on the stack of Device::Listen for one run. ReadPipe fills mPacket, and a Take method
// hands it to the callback or puts it into a queue of the device under the device's mutex. The
// lambda given to mCutter holds `this`, so a Reader must stay where it was made.
class Device::Reader {
 public:
  Reader(Device& device, qor::UsbConnection& connection)
      : mDevice(device),
        mConnection(connection),
        mCutter(device.mDialect.bigEndianMessageLength, device.MaxPacketSize(),
                [this](Bytes message) { TakeBulkData(message); }) {}

  // Reads an endpoint until the device is closed or gone.
  void Listen(const qor::UsbEndpoint& endpoint, void (Reader::*take)(Bytes)) {
    // Two results end the loop: an abort, silently, and a device that does not respond. Other
    // errors are logged and the read is tried again, slowed down by the pauses in ReadPipe.
    while (true) {
      const Status status = ReadPipe(endpoint);
      if (status == kSuccess) {
        // An empty packet also stands for a time-out or a cleared stall. Skipping it here lets
        // TakeReport read its first byte unchecked.
        if (!mPacket.empty()) (this->*take)(mPacket);
        continue;
      }
      if (status == kIOReturnAborted) return;
      if (take == &Reader::TakeStream && mCutter.IsInHeader()) {
        ConsoleLine("*** ===LISTEN=== length packet read: err 0x%x, %zu of %zu bytes.", status,
                    mCutter.BytesGathered(), MessageCutter::kHeaderSize);
      }
      if (status == kIOReturnNotResponding) {
        ConsoleLine(
            "*** local_input_listen_thread got err 0x%x. Device is not responding. Has device been "
            "unplugged? Bailing.",
            status);
        return;
      }
      ConsoleLine("*** ===LISTEN=== local_input_listen_thread(), local_ReadBytes() error: 0x%x",
                  status);
    }
  }

  // A packet that starts with a nonzero byte is data for the callback. One that starts with 0
  // carries an event id in bytes 4 and 5, low byte first, so 02 00 there is id 2. Unlike in
  // Listen, the first failed read ends the loop.
  void ListenToGps(const qor::UsbEndpoint& interruptPipe) {
    Status status;
    while ((status = ReadPipe(interruptPipe)) == kSuccess) {
      if (!mPacket.empty() && mPacket[0] != 0) {
        CallBack(mPacket);
      } else if (mPacket.size() >= 6) {
        TakeGpsEvent(LoadLittleEndian<uint16_t>(&mPacket[4]));
      }
    }
    if (status != kIOReturnAborted) {
      ConsoleLine("*** garmin protocol read error: 0x%x. Exiting.", status);
    }
  }

  void TakeReport(Bytes report) {
    const Dialect& dialect = mDevice.mDialect;
    if (dialect.reportSize != 0 && report.size() != dialect.reportSize) return;
    if (dialect.reportsHaveLengthByte) {
      // The smallest limit wins, so the span stays inside the report: in one of 64 bytes, a length
      // byte of 5 yields 5 bytes and one of 200 yields 63. Without a callback the whole report
      // goes on to the queues.
      const size_t length = std::min({size_t{report[0]}, kLongestReportPayload, report.size() - 1});
      if (CallBack(report.subspan(1, length))) return;
    }

    const bool filters = mDevice.mSettings.filtersReports;
    // With filtering on, a first byte of 0x03 means a measurement report with a count of 3, while
    // 0x5A goes to the responses. With filtering off, every report goes to the responses.
    const bool isMeasurement = filters && report[0] < kFirstResponseHeader;
    if (isMeasurement) {
      mDevice.mMeasurementsInLastPacket = report[0] & kMeasurementCountMask;
    } else if (filters && dialect.answersResetCount && report.size() > 1 &&
               (report[1] == kStopCommand || report[1] == kInitCommand)) {
      mDevice.mMeasurementsInLastPacket = 0;
    }
    qor::MutexLock lock(mDevice.mMutex);
    GCircularBuffer& queue = isMeasurement ? mDevice.mData : mDevice.mResponses;
    // A report that does not fit is dropped whole, so the queue never holds part of one.
    if (!HasRoom(queue, report.size())) return;
    queue.AddBytes(report.data(), report.size());
    mDevice.mInputChanged.NotifyAll();
  }

  void TakePacket(Bytes packet) {
    if (!mDevice.mSettings.isSerialConverter) {
      TakeBulkData(packet);
    } else if (packet.size() > kSerialStatusSize) {
      TakeBulkData(packet.subspan(kSerialStatusSize));
    }
  }

  void TakeStream(Bytes packet) { mCutter.Feed(packet); }

  // False when there is no callback.
  bool CallBack(Bytes bytes) {
    // The callback and its context are copied together under the lock, so they belong to each
    // other. The call is made without the lock, so a callback that needs this mutex does not block
    // on its own thread.
    qor::MutexLock lock(mDevice.mMutex);
    const DataCallback callback = mDevice.mCallback;
    void* const context = mDevice.mCallbackContext;
    lock.Unlock();
    if (!callback) return false;
    // An error from the callback is only logged; the bytes count as taken and are not queued as
    // well.
    if (const int status = callback(bytes.data(), bytes.size(), context); status != 0) {
      ConsoleLine(
          "*** ===LISTEN=== bulk callback returned err 0x%x. Logging and continuing. Please fix.",
          status);
    }
    return true;
  }

 private:
  // A stall or a time-out that was put right is a success that leaves the packet empty. From the
  // second fruitless read in a row on, ever longer pauses keep the thread from spinning.
  Status ReadPipe(const qor::UsbEndpoint& endpoint) {
    if (mDevice.mLastError == kIOReturnNotResponding) {
      ConsoleLine("===LISTEN=== Read Pipe is kIOReturnNotResponding");
      return kIOReturnNotResponding;
    }
    // Failures in a row set the pause to 5, 10, 20 and so on up to 1000 ms. The first value is not
    // waited for, so one failure is retried at once.
    if (mPauseMs > kShortestFailurePauseMs && !PauseUnlessStopped(mPauseMs)) {
      return kIOReturnAborted;
    }
    Status status = ToStatus(mConnection.Read(endpoint.address, mPacket, std::nullopt));
    if (status == kSuccess) {
      mPauseMs = 0;
      return status;
    }

    // Without this, bytes of an earlier read could be taken again when a time-out or a cleared
    // stall is reported as success.
    mPacket.clear();
    mPauseMs = std::clamp(2 * mPauseMs, kShortestFailurePauseMs, kLongestFailurePauseMs);
    // Returns before NoteLoss, so a time-out does not disturb a message that is being gathered.
    // The pause has grown all the same.
    if (status == kIOUSBTransactionTimeout) {
      ConsoleLine("===LISTEN=== Read Pipe is kIOUSBTransactionTimeout");
      return kSuccess;
    }
    mCutter.NoteLoss();
    if (status == kIOUSBPipeStalled) {
      // The result of clearing replaces the stall: success lets the caller read on, and a device
      // found gone here is handled below.
      status = ToStatus(mConnection.ClearStall(endpoint.address));
      ConsoleLine("===LISTEN=== Read Pipe is stalled. ClearPipeStall issued.");
    }
    if (status != kIOReturnNoDevice) return status;
    mDevice.MarkGone();
    ConsoleLine("===LISTEN=== device is not responding, thread will exit...");
    return kIOReturnNotResponding;
  }

  void TakeGpsEvent(uint16_t id) {
    if (id == kGpsSessionStarted) ConsoleLine("### Received GPS Garmin Session Started!");
    if (id != kGpsDataAvailable) return;
    // Logged as it is when the device has no bulk pipe. Otherwise the loop below reads until a
    // read fails, and the interrupt pipe is not read meanwhile.
    Status status = kNoDevice;
    while (mDevice.mBulkIn && (status = ReadPipe(*mDevice.mBulkIn)) == kSuccess) CallBack(mPacket);
    if (status == kIOReturnAborted) return;
    ConsoleLine(
        "*** garmin data pipe read error: 0x%x (or 0 length packet [%u]). Continuing to monitor "
        "interrupt pipe.",
        status, 0u);
  }

  void TakeBulkData(Bytes bytes) {
    if (CallBack(bytes)) return;
    qor::MutexLock lock(mDevice.mMutex);
    // The room is judged by the size before trimming and packing, which can only shrink the bytes,
    // so what is added below fits. On overflow the whole packet is dropped and reading goes on.
    if (!HasRoom(mDevice.mData, bytes.size())) {
      mDevice.mLastError = kOverflow;
      lock.Unlock();
      ConsoleLine("*** ===LISTEN=== USB Read Thread: Error! buffer overflow");
      return;
    }
    if (!mDevice.mSettings.isSerialConverter) {
      if (mDevice.mSettings.textMode) bytes = WithoutTrailingZeros(bytes);
      if (mDevice.mSubPacketLength != 0) {
        bytes = PackSubPackets(bytes, mDevice.mSubPacketStride, mDevice.mSubPacketLength);
      }
    }
    mDevice.mData.AddBytes(bytes.data(), bytes.size());
    mDevice.mInputChanged.NotifyAll();
  }

  Device& mDevice;
  qor::UsbConnection& mConnection;
  MessageCutter mCutter;
  // Reused by every read, so a span over it is good only until the next ReadPipe.
  std::vector<uint8_t> mPacket;
  uint32_t mPauseMs = 0;
};

void Device::Listen(qor::UsbConnection& connection, int32_t readMode) {
  Reader reader(*this, connection);
  if (mSpec.isHid) {
    if (mInterruptIn) reader.Listen(*mInterruptIn, &Reader::TakeReport);
  } else if (readMode == kReadGps) {
    if (mInterruptIn) reader.ListenToGps(*mInterruptIn);
  } else if (readMode == kReadPackets && mBulkIn) {
    reader.Listen(*mBulkIn, &Reader::TakePacket);
  } else if (readMode == kReadMessages && mBulkIn) {
    reader.Listen(*mBulkIn, &Reader::TakeStream);
  }
  // Empty bytes tell the callback that the device stopped responding.
  if (mLastError == kIOReturnNotResponding) reader.CallBack({});
}

}  // namespace sdk_shared::usb
