#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "src/platform/Mutex.h"
#include "src/sdk_shared/GCircularBuffer.h"
#include "src/sdk_shared/Threads.h"
#include "src/sdk_shared/usb/UsbDialect.h"
#include "src/sdk_shared/usb/UsbSpec.h"

namespace sdk_shared::usb {

// The record of one USB device, which can be opened and closed again and again. While it is open, a
// reader thread hands what the device sends to the data callback, or else keeps it in the input
// queues. Failures are answered with a code and explained on the console.
//
// One thread at a time opens, closes and destroys it; any thread may do the rest.
class Device {
 public:
  static constexpr uint32_t kNoCookie = 0xFFFFFFFF;

  // They may be changed at any time; the read mode and the serial set-up count at the next open.
  struct Settings {
    std::atomic<int32_t> readMode = kReadPackets;
    // Opening sets a USB-to-serial converter up, and its two status bytes are cut off each packet.
    std::atomic<bool> isSerialConverter = false;
    // Zero bytes at the end of a packet aren't queued.
    std::atomic<bool> textMode = false;
    // Measurement reports go to a queue of their own.
    std::atomic<bool> filtersReports = true;
    std::atomic<uint32_t> inputCookie = kNoCookie;
    std::atomic<uint32_t> outputCookie = kNoCookie;
  };

  // Null when the device is of no use. A bulk device is opened for a moment to find that out, which
  // takes two seconds when somebody else has it.
  static std::unique_ptr<Device> Make(const Dialect& dialect, const Spec& spec);

  ~Device() { Close(); }

  const Spec& GetSpec() const { return mSpec; }
  Settings& GetSettings() { return mSettings; }

  // Whether somebody else had the device when the record was made.
  bool IsInUse() const { return mInUse; }
  bool IsStillValid();
  uint16_t MaxPacketSize() const { return mBulkIn ? mBulkIn->maxPacketSize : 0; }
  uint8_t MeasurementsInLastPacket() const { return mMeasurementsInLastPacket; }

  // Null removes it. A call that has begun may end after that, but not after Close.
  void SetDataCallback(DataCallback callback, void* context) EXCLUDES(mMutex);

  // Queues only the first `length` bytes of each `stride` of a bulk packet; 0 for no such filter.
  Status ExpectSubPackets(uint16_t stride, uint16_t length) EXCLUDES(mMutex);

  // Tries again for a second or two while somebody else has the device.
  Status Open() EXCLUDES(mMutex);
  // Joins the reader and drops what is queued.
  void Close() EXCLUDES(mMutex);

  // One output report, or one bulk transfer.
  Status Write(std::span<const uint8_t> bytes) EXCLUDES(mMutex);

  // Waits until the queue holds `count` bytes or the time is up, which is no error, and takes up to
  // that many; `count` becomes what was taken. In the direct mode `queue` is the pipe to read.
  Status Read(void* buffer, uint32_t& count, uint32_t timeoutMs, uint32_t queue) EXCLUDES(mMutex);

  // 0 when the device is gone.
  uint32_t BytesAvailable(uint32_t queue) EXCLUDES(mMutex);
  Status ClearInput(uint32_t queue) EXCLUDES(mMutex);

 private:
  class Reader;

  Device(const Dialect& dialect, const Spec& spec);

  // UsbDevice.cpp
  void FindCookies();
  bool ProbeBulkInterface();
  Status Connect(std::shared_ptr<qor::UsbConnection>& connection, int retries,
                 void (*announceRetry)(Status status, int retry));
  Status StartReader(const std::shared_ptr<qor::UsbConnection>& connection) EXCLUDES(mMutex);
  Status ReadDirect(void* buffer, uint32_t wanted, uint32_t timeoutMs, uint32_t pipe,
                    uint32_t& count);
  Status ReadQueued(void* buffer, uint32_t wanted, uint32_t timeoutMs, uint32_t queue,
                    uint32_t& count) EXCLUDES(mMutex);
  std::shared_ptr<qor::UsbConnection> Connection() EXCLUDES(mMutex);
  GCircularBuffer& Queue(uint32_t queue) REQUIRES(mMutex);
  void MarkGone() EXCLUDES(mMutex);

  // UsbReader.cpp: the reader thread.
  void Listen(qor::UsbConnection& connection, int32_t readMode);

  const Dialect& mDialect;
  const Spec mSpec;
  std::optional<qor::UsbEndpoint> mBulkIn, mBulkOut, mInterruptIn;
  bool mInUse = false;
  Settings mSettings;
  std::atomic<Status> mLastError = kSuccess;
  std::atomic<uint8_t> mMeasurementsInLastPacket = 0;
  std::unique_ptr<GLiteThread> mReaderThread;

  qor::Mutex mMutex;
  qor::Condition mInputChanged;
  std::shared_ptr<qor::UsbConnection> mConnection GUARDED_BY(mMutex);
  bool mIsQueueing GUARDED_BY(mMutex) = false;  // a reader was started and not yet stopped
  GCircularBuffer mData GUARDED_BY(mMutex);     // measurement reports, or all that a bulk pipe gave
  GCircularBuffer mResponses GUARDED_BY(mMutex);
  DataCallback mCallback GUARDED_BY(mMutex) = nullptr;
  void* mCallbackContext GUARDED_BY(mMutex) = nullptr;
  uint16_t mSubPacketStride GUARDED_BY(mMutex) = 0;
  uint16_t mSubPacketLength GUARDED_BY(mMutex) = 0;
};

}  // namespace sdk_shared::usb
