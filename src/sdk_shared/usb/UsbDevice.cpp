#include "src/sdk_shared/usb/UsbDevice.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "src/platform/Clock.h"
#include "src/sdk_shared/Trace.h"

namespace sdk_shared::usb {
namespace {

using namespace std::chrono_literals;
using qor::UsbTransferType;

constexpr int kMeasurementQueueSize = 8192;
constexpr int kResponseQueueSize = 4096;
constexpr int kBulkQueueSize = 32768;

constexpr uint32_t kRetryPauseMs = 1000;
constexpr auto kReportLimit = 500ms;
constexpr auto kTransferLimit = 5000ms;
constexpr EThreadPriority kReaderPriority = 4;

constexpr qor::UsbControlRequest kGetStatus = {0x80, 0, 0, 0};

constexpr qor::UsbControlRequest kSerialSetUp[] = {
    {0x40, 0, 2, 0},       // purge transmit
    {0x40, 0, 1, 0},       // purge receive
    {0x40, 1, 0x0303, 0},  // raise DTR and RTS
    {0x40, 0, 2, 0},       // purge transmit
    {0x40, 0, 1, 0},       // purge receive
    {0x40, 2, 0, 0},       // no flow control
    {0x40, 3, 0x4138, 0},  // 9600 baud
    {0x40, 4, 8, 0},       // 8 data bits, no parity, 1 stop bit
    {0x40, 3, 0xC04E, 0},  // 38400 baud
    {0x40, 3, 0x04E2, 0},  // 2400 baud
    {0x40, 4, 7, 0},       // 7 data bits
};

// Only the last request's result counts.
Status SetUpSerialConverter(qor::UsbConnection& connection) {
  Status status = kSuccess;
  std::vector<uint8_t> noData;
  for (const auto& request : kSerialSetUp) {
    status = ToStatus(connection.Control(request, noData, kTransferLimit));
  }
  return status;
}

std::optional<qor::UsbEndpoint> FirstEndpoint(const Spec& spec, UsbTransferType type, bool in) {
  for (const qor::UsbEndpoint& endpoint : spec.info.endpoints) {
    if (endpoint.type == type && endpoint.IsIn() == in) return endpoint;
  }
  return std::nullopt;
}

}  // namespace

Device::Device(const Dialect& dialect, const Spec& spec)
    : mDialect(dialect),
      mSpec(spec),
      mData(spec.isHid ? kMeasurementQueueSize : kBulkQueueSize),
      mResponses(spec.isHid ? kResponseQueueSize : 0) {
  if (spec.isHid || dialect.hasInterruptPipe) {
    mInterruptIn = FirstEndpoint(spec, UsbTransferType::kInterrupt, true);
  }
  if (!spec.isHid) {
    mBulkIn = FirstEndpoint(spec, UsbTransferType::kBulk, true);
    mBulkOut = FirstEndpoint(spec, UsbTransferType::kBulk, false);
  }
}

std::unique_ptr<Device> Device::Make(const Dialect& dialect, const Spec& spec) {
  std::unique_ptr<Device> device(new Device(dialect, spec));
  if (spec.isHid) {
    device->FindCookies();
  } else if (!device->ProbeBulkInterface()) {
    return nullptr;
  }
  return device;
}

void Device::FindCookies() {
  for (const qor::UsbHidElement& element : mSpec.info.hidElements) {
    if (element.usagePage != mDialect.usagePage || element.usage != mDialect.usage) continue;
    if (element.bits < mDialect.fewestBits || element.bits > mDialect.mostBits) continue;
    if (mSettings.inputCookie != kNoCookie) {
      mSettings.outputCookie = element.cookie;
      return;
    }
    mSettings.inputCookie = element.cookie;
  }
}

bool Device::ProbeBulkInterface() {
  if (mSpec.info.configurationCount == 0) {
    ConsoleLine("*** Unable to obtain the number of configurations. 0x%x.", kSuccess);
    return false;
  }
  std::shared_ptr<qor::UsbConnection> connection;
  const Status status = Connect(connection, 2, [](Status busy, int retry) {
    if (retry > 0) return;
    ConsoleLine("*** USBDeviceOpen Exclusive access error (0x%x). Will retry.", busy);
  });
  if (status == kIOReturnError) {
    ConsoleLine("*** Failed to open bulk USB interface. Err 0x%x", status);
    mInUse = true;
  } else if (status != kSuccess) {
    ConsoleLine("*** Unable to open device err 0x%x.", status);
    mInUse = status == kIOReturnExclusiveAccess;
    if (mInUse) ConsoleLine("*** (Device is opened by other process?)");
    return mInUse;
  }
  if (mDialect.keepsUnusableDevice || (!mInUse && !mSpec.info.endpoints.empty())) return true;
  ConsoleLine("*** USBDeviceFromService: local_GetInterfaceInfoForUSBBulkDevice failed. Dammit.");
  return false;
}

Status Device::Connect(std::shared_ptr<qor::UsbConnection>& connection, int retries,
                       void (*announceRetry)(Status status, int retry)) {
  for (int retry = 0;; ++retry) {
    std::unique_ptr<qor::UsbConnection> opened;
    const Status status = OpenOnce(mSpec, opened);
    connection = std::move(opened);
    if (status != kIOReturnExclusiveAccess || retry == retries) return status;
    if (announceRetry) announceRetry(status, retry);
    if (!PauseUnlessStopped(kRetryPauseMs)) return kIOReturnAborted;
  }
}

Status Device::Open() {
  if (Connection()) return kSuccess;
  std::shared_ptr<qor::UsbConnection> connection;
  if (mSpec.isHid) {
    const Status status = Connect(connection, 2, [](Status busy, int) {
      ConsoleLine("*** HID Device Exclusive access err 0x%x. Will retry.", busy);
    });
    if (status == kSuccess) return StartReader(connection);
    ConsoleLine("*** HID Device Open err 0x%x. Exit.", status);
    return status;
  }

  if (const Status status = Connect(connection, 1, nullptr); status != kSuccess) {
    ConsoleLine("*** HID Open Seize err 0x%x", status);
    return status;
  }
  const Status setUp = mSettings.isSerialConverter ? SetUpSerialConverter(*connection) : kSuccess;
  if (mSettings.readMode != kReadDirect) return StartReader(connection);
  qor::MutexLock lock(mMutex);
  if (setUp == kSuccess) mConnection = connection;
  return setUp;
}

Status Device::StartReader(const std::shared_ptr<qor::UsbConnection>& connection) {
  {
    qor::MutexLock lock(mMutex);
    mConnection = connection;
    mIsQueueing = true;
  }
  mReaderThread = std::make_unique<GLiteThread>(
      "usb reader",
      [this, connection, mode = mSettings.readMode.load()] { Listen(*connection, mode); });
  if (mReaderThread->OSStartThread(kReaderPriority)) return kSuccess;
  Close();
  return kStepFailed;
}

void Device::Close() {
  const auto connection = Connection();
  if (!connection) return;
  connection->Cancel();
  mReaderThread.reset();

  qor::MutexLock lock(mMutex);
  mConnection = nullptr;
  mIsQueueing = false;
  mData.Clear();
  mResponses.Clear();
  mInputChanged.NotifyAll();
}

bool Device::IsStillValid() {
  const auto connection = Connection();
  if (mSpec.isHid || !connection) return mSpec.IsAttached();
  std::vector<uint8_t> status(4);
  return connection->Control(kGetStatus, status, kTransferLimit) == qor::UsbResult::kOk;
}

void Device::SetDataCallback(DataCallback callback, void* context) {
  qor::MutexLock lock(mMutex);
  mCallback = callback;
  mCallbackContext = context;
}

Status Device::ExpectSubPackets(uint16_t stride, uint16_t length) {
  if (length > stride || stride > MaxPacketSize()) return kBadSubPackets;
  qor::MutexLock lock(mMutex);
  mSubPacketStride = stride;
  mSubPacketLength = length;
  return kSuccess;
}

Status Device::Write(std::span<const uint8_t> bytes) {
  const auto connection = Connection();
  if (!connection) return kNoDevice;
  if (mSpec.isHid) {
    const Status status = ToStatus(connection->WriteReport(bytes, kReportLimit));
    if (status != kSuccess) {
      ConsoleLine("*** IOHIDDeviceInterface121::setReport() return err 0x%x", status);
    }
    return status;
  }

  if (!mBulkOut) return kNoDevice;
  if (mLastError == kIOReturnNotResponding) {
    ConsoleLine("*** %sWriteBytes bulk -- uncleared nError: kIOReturnNotResponding. Exiting?",
                mDialect.prefix);
    return kIOReturnNotResponding;
  }
  const Status status = ToStatus(connection->Write(mBulkOut->address, bytes, kTransferLimit));
  if (status != kSuccess) {
    ConsoleLine("*** %sWriteBytes WritePipeTO error %d (0x%x)", mDialect.prefix, status, status);
  }
  return status;
}

Status Device::Read(void* buffer, uint32_t& count, uint32_t timeoutMs, uint32_t queue) {
  const bool direct = !mSpec.isHid && mSettings.readMode == kReadDirect;
  const uint32_t wanted = std::exchange(count, 0);
  const Status status = direct ? ReadDirect(buffer, wanted, timeoutMs, queue, count)
                               : ReadQueued(buffer, wanted, timeoutMs, queue, count);
  if (status != kSuccess && (direct || status != kIOReturnNotResponding)) {
    ConsoleLine("*** %sReadBytes err %d, (0x%x)", mDialect.prefix, status, status);
  }
  return status;
}

Status Device::ReadDirect(void* buffer, uint32_t wanted, uint32_t timeoutMs, uint32_t pipe,
                          uint32_t& count) {
  if (!buffer) return kBadParameter;
  const auto& endpoints = mSpec.info.endpoints;
  auto endpoint = pipe == kBulkInPipe ? mBulkIn : std::nullopt;
  if (pipe >= 1 && pipe <= endpoints.size()) endpoint = endpoints[pipe - 1];
  const auto connection = Connection();
  if (!connection || !endpoint) return kNoDevice;
  if (mLastError == kIOReturnNotResponding) return kIOReturnNotResponding;

  std::vector<uint8_t> packet;
  Status status =
      ToStatus(connection->Read(endpoint->address, packet, std::chrono::milliseconds(timeoutMs)));
  switch (status) {
    case kSuccess:
      count = std::min<size_t>(wanted, packet.size());
      std::copy_n(packet.begin(), count, static_cast<uint8_t*>(buffer));
      return count < packet.size() ? kOverflow : kSuccess;
    case kIOUSBTransactionTimeout:
      ConsoleLine("===LISTEN=== Read Pipe Direct is kIOUSBTransactionTimeout. Resetting.");
      return kSuccess;
    case kIOUSBPipeStalled:
      ConsoleLine("===LISTEN=== Read Pipe Direct is kIOUSBPipeStalled.");
      return ToStatus(connection->ClearStall(endpoint->address));
    case kIOReturnNoDevice:
      MarkGone();
      status = kIOReturnNotResponding;
  }
  ConsoleLine("===LISTEN=== Read Pipe Direct failed err 0x%x", status);
  return status;
}

Status Device::ReadQueued(void* buffer, uint32_t wanted, uint32_t timeoutMs, uint32_t queue,
                          uint32_t& count) {
  const auto deadline = qor::Deadline::InMilliseconds(timeoutMs);
  qor::MutexLock lock(mMutex);
  if (!mSpec.isHid && mCallback) {
    lock.Unlock();
    ConsoleLine("*** %sReadBytes called. This should not happen as we have a callback. Please fix.",
                mDialect.prefix);
    return kNoDevice;
  }
  if (!buffer || wanted == 0) return kNoDevice;
  while (true) {
    if (!mIsQueueing) return kNoDevice;
    if (mLastError == kIOReturnNotResponding) return kIOReturnNotResponding;
    const uint32_t available = Queue(queue).NumBytesAvailable();
    if (available >= wanted || deadline.HasPassed()) {
      count = Queue(queue).RetrieveBytes(buffer, std::min(available, wanted));
      return mLastError;
    }
    mInputChanged.WaitUntil(lock, deadline);
  }
}

uint32_t Device::BytesAvailable(uint32_t queue) {
  qor::MutexLock lock(mMutex);
  return mLastError == kIOReturnNotResponding ? 0 : Queue(queue).NumBytesAvailable();
}

Status Device::ClearInput(uint32_t queue) {
  qor::MutexLock lock(mMutex);
  if (!mIsQueueing) return kNoDevice;
  if (mLastError == kIOReturnNotResponding) return kIOReturnNotResponding;
  Queue(queue).Clear();
  return kSuccess;
}

std::shared_ptr<qor::UsbConnection> Device::Connection() {
  qor::MutexLock lock(mMutex);
  return mConnection;
}

GCircularBuffer& Device::Queue(uint32_t queue) {
  return !mSpec.isHid || queue == kMeasurementQueue ? mData : mResponses;
}

void Device::MarkGone() {
  qor::MutexLock lock(mMutex);
  mLastError = kIOReturnNotResponding;
  mInputChanged.NotifyAll();
}

}  // namespace sdk_shared::usb
