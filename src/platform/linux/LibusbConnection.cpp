#include "src/platform/linux/LibusbConnection.h"

#include <algorithm>
#include <climits>
#include <deque>
#include <list>
#include <new>
#include <utility>

namespace qor {
namespace {

// So many reads wait in the kernel, so that the device is served while we deal with a packet. Each
// asks for one packet: a longer one would wait for more, a shorter one overflow.
constexpr int kReadsInFlight = 4;

// With so many unread packets no more are fetched: the device then has to keep them.
constexpr size_t kMostUnreadPackets = 16384;

UsbResult FromTransferStatus(libusb_transfer_status status) {
  switch (status) {
    case LIBUSB_TRANSFER_COMPLETED:
      return UsbResult::kOk;
    case LIBUSB_TRANSFER_TIMED_OUT:
      return UsbResult::kTimedOut;
    case LIBUSB_TRANSFER_CANCELLED:
      return UsbResult::kCancelled;
    case LIBUSB_TRANSFER_STALL:
      return UsbResult::kStalled;
    case LIBUSB_TRANSFER_NO_DEVICE:
      return UsbResult::kGone;
    case LIBUSB_TRANSFER_ERROR:  // a glitch, or a pulled plug before the hub has noticed it
    case LIBUSB_TRANSFER_OVERFLOW:
      break;
  }
  return UsbResult::kFailed;
}

}  // namespace

UsbResult FromLibusbError(int error) {
  switch (error) {
    case LIBUSB_SUCCESS:
      return UsbResult::kOk;
    case LIBUSB_ERROR_TIMEOUT:
      return UsbResult::kTimedOut;
    case LIBUSB_ERROR_PIPE:
      return UsbResult::kStalled;
    case LIBUSB_ERROR_NO_DEVICE:
      return UsbResult::kGone;
    case LIBUSB_ERROR_BUSY:
      return UsbResult::kBusy;
    case LIBUSB_ERROR_ACCESS:
      return UsbResult::kDenied;
    default:
      return UsbResult::kFailed;
  }
}

static_assert(static_cast<int>(UsbTransferType::kControl) == LIBUSB_TRANSFER_TYPE_CONTROL &&
              static_cast<int>(UsbTransferType::kBulk) == LIBUSB_TRANSFER_TYPE_BULK &&
              static_cast<int>(UsbTransferType::kInterrupt) == LIBUSB_TRANSFER_TYPE_INTERRUPT);

struct LibusbConnection::Transfer {
  Transfer(LibusbConnection& owner, const UsbEndpoint& endpoint, std::vector<uint8_t> buffer)
      : connection(owner), bytes(std::move(buffer)), native(libusb_alloc_transfer(0)) {
    if (!native) throw std::bad_alloc();
    libusb_fill_bulk_transfer(native, owner.mHandle, endpoint.address, bytes.data(),
                              static_cast<int>(bytes.size()), OnTransferEnded, this, 0);
    native->type = static_cast<unsigned char>(endpoint.type);
  }
  ~Transfer() { libusb_free_transfer(native); }
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;

  LibusbConnection& connection;
  std::vector<uint8_t> bytes;
  libusb_transfer* const native;
  Pipe* pipe = nullptr;  // of a read
  bool inFlight = false;
  UsbResult result = UsbResult::kOk;
};

struct LibusbConnection::Pipe {
  struct Input {
    UsbResult result;
    std::vector<uint8_t> packet;
  };

  std::list<Transfer> reads;
  std::deque<Input> input;
  // A failure stands in its place among the packets. It stops the reading until it has been told,
  // when all reads are back.
  bool hasFailure = false;
};

LibusbConnection::~LibusbConnection() {
  Cancel();
  {
    MutexLock lock(mMutex);
    while (!mInFlight.empty()) mChanged.Wait(lock);
    mPipes.clear();
  }
  if (mInterface) libusb_release_interface(mHandle, *mInterface);
  libusb_close(mHandle);
}

UsbResult LibusbConnection::Claim(int configuration, int interface,
                                  std::vector<UsbEndpoint> endpoints) {
  libusb_set_auto_detach_kernel_driver(mHandle, 1);
  // While a kernel driver has the device, even selecting the active configuration is refused.
  int active = 0;
  int error = libusb_get_configuration(mHandle, &active);
  if (!error && active != configuration) error = libusb_set_configuration(mHandle, configuration);
  if (!error) error = libusb_claim_interface(mHandle, interface);
  if (!error) {
    mInterface = interface;
    mEndpoints = std::move(endpoints);
  }
  return FromLibusbError(error);
}

UsbResult LibusbConnection::Read(uint8_t address, std::vector<uint8_t>& packet,
                                 std::optional<Limit> limit) {
  const UsbEndpoint* endpoint = FindEndpoint(address);
  if (!endpoint || !endpoint->IsIn()) return UsbResult::kFailed;
  const auto end = std::chrono::steady_clock::now() + limit.value_or(Limit());

  MutexLock lock(mMutex);
  Pipe& pipe = PipeOf(*endpoint);
  while (!mCancelled) {
    KeepReading(pipe);
    if (!pipe.input.empty() && (pipe.input.front().result == UsbResult::kOk ||
                                std::ranges::none_of(pipe.reads, &Transfer::inFlight))) {
      const UsbResult result = pipe.input.front().result;
      packet = std::move(pipe.input.front().packet);
      pipe.input.pop_front();
      if (result == UsbResult::kOk) return result;
      pipe.hasFailure = false;
      return mGone ? UsbResult::kGone : result;
    }
    if (!limit) {
      mChanged.Wait(lock);
    } else if (std::chrono::steady_clock::now() < end) {
      mChanged.WaitUntil(lock, end);
    } else {
      return UsbResult::kTimedOut;
    }
  }
  return UsbResult::kCancelled;
}

UsbResult LibusbConnection::Write(uint8_t address, std::span<const uint8_t> bytes, Limit limit) {
  const UsbEndpoint* endpoint = FindEndpoint(address);
  if (!endpoint || endpoint->IsIn() || bytes.size() > INT_MAX) return UsbResult::kFailed;
  Transfer transfer(*this, *endpoint, {bytes.begin(), bytes.end()});
  const UsbResult result = SubmitAndWait(transfer, limit);
  const bool isCutShort = transfer.native->actual_length < transfer.native->length;
  return result == UsbResult::kOk && isCutShort ? UsbResult::kFailed : result;
}

UsbResult LibusbConnection::WriteReport(std::span<const uint8_t> report, Limit limit) {
  for (const UsbEndpoint& endpoint : mEndpoints) {
    if (endpoint.type == UsbTransferType::kInterrupt && !endpoint.IsIn())
      return Write(endpoint.address, report, limit);
  }
  constexpr uint8_t kSetReport = 0x09;
  constexpr uint16_t kOutputReportWithoutId = 0x0200;
  std::vector<uint8_t> data(report.begin(), report.end());
  return Control(
      {uint8_t{LIBUSB_REQUEST_TYPE_CLASS} | uint8_t{LIBUSB_RECIPIENT_INTERFACE}, kSetReport,
       kOutputReportWithoutId, static_cast<uint16_t>(mInterface.value_or(0))},
      data, limit);
}

UsbResult LibusbConnection::Control(const UsbControlRequest& request, std::vector<uint8_t>& data,
                                    Limit limit) {
  if (data.size() > UINT16_MAX) return UsbResult::kFailed;
  std::vector<uint8_t> bytes(LIBUSB_CONTROL_SETUP_SIZE);
  libusb_fill_control_setup(bytes.data(), request.type, request.request, request.value,
                            request.index, static_cast<uint16_t>(data.size()));
  bytes.insert(bytes.end(), data.begin(), data.end());
  Transfer transfer(*this, {.address = 0, .type = UsbTransferType::kControl}, std::move(bytes));
  const UsbResult result = SubmitAndWait(transfer, limit);
  if (result == UsbResult::kOk && (request.type & LIBUSB_ENDPOINT_IN)) {
    const uint8_t* received = libusb_control_transfer_get_data(transfer.native);
    data.assign(received, received + transfer.native->actual_length);
  }
  return result;
}

UsbResult LibusbConnection::ClearStall(uint8_t endpoint) {
  {
    MutexLock lock(mMutex);
    if (mCancelled) return UsbResult::kCancelled;
    if (mGone) return UsbResult::kGone;
  }
  return FromLibusbError(libusb_clear_halt(mHandle, endpoint));
}

void LibusbConnection::Cancel() {
  MutexLock lock(mMutex);
  mCancelled = true;
  for (const Transfer* transfer : mInFlight) libusb_cancel_transfer(transfer->native);
  mChanged.NotifyAll();
}

const UsbEndpoint* LibusbConnection::FindEndpoint(uint8_t address) const {
  const auto found = std::ranges::find(mEndpoints, address, &UsbEndpoint::address);
  return found == mEndpoints.end() ? nullptr : &*found;
}

LibusbConnection::Pipe& LibusbConnection::PipeOf(const UsbEndpoint& endpoint) {
  std::shared_ptr<Pipe>& pipe = mPipes[endpoint.address];
  if (pipe) return *pipe;
  pipe = std::make_shared<Pipe>();
  for (int i = 0; i < kReadsInFlight; ++i) {
    pipe->reads.emplace_back(*this, endpoint, std::vector<uint8_t>(endpoint.maxPacketSize)).pipe =
        pipe.get();
  }
  return *pipe;
}

void LibusbConnection::KeepReading(Pipe& pipe) {
  for (Transfer& read : pipe.reads) {
    if (pipe.hasFailure || pipe.input.size() >= kMostUnreadPackets) return;
    if (read.inFlight) continue;
    if (const UsbResult result = Submit(read); result != UsbResult::kOk) Fail(pipe, result);
  }
}

void LibusbConnection::TakeInput(Pipe& pipe, Transfer& read) {
  // A read that was cancelled too late to stop it has its packet all the same.
  const bool isSound = read.result == UsbResult::kOk || read.result == UsbResult::kCancelled;
  if (isSound && read.native->actual_length > 0) {
    const uint8_t* const first = read.bytes.data();
    pipe.input.push_back({UsbResult::kOk, {first, first + read.native->actual_length}});
  }
  if (read.result == UsbResult::kOk) {
    KeepReading(pipe);
  } else {
    Fail(pipe, read.result);
  }
}

// The other reads are called back: they would report the same failure again, even after it has been
// put right.
void LibusbConnection::Fail(Pipe& pipe, UsbResult failure) {
  if (std::exchange(pipe.hasFailure, true)) return;
  pipe.input.push_back({failure, {}});
  for (const Transfer& read : pipe.reads) {
    if (read.inFlight) libusb_cancel_transfer(read.native);
  }
}

UsbResult LibusbConnection::SubmitAndWait(Transfer& transfer, Limit limit) {
  // To libusb 0 means no limit.
  transfer.native->timeout =
      static_cast<unsigned>(std::clamp<Limit::rep>(limit.count(), 1, INT_MAX));
  MutexLock lock(mMutex);
  if (const UsbResult result = Submit(transfer); result != UsbResult::kOk) return result;
  while (transfer.inFlight) mChanged.Wait(lock);
  return transfer.result;
}

UsbResult LibusbConnection::Submit(Transfer& transfer) {
  if (mCancelled) return UsbResult::kCancelled;
  if (mGone) return UsbResult::kGone;
  const int error = libusb_submit_transfer(transfer.native);
  const UsbResult result = error == LIBUSB_ERROR_IO ? UsbResult::kGone : FromLibusbError(error);
  if (result == UsbResult::kGone) NoteGone();
  transfer.inFlight = result == UsbResult::kOk;
  if (transfer.inFlight) mInFlight.push_back(&transfer);
  return result;
}

// Of an unplugged device the host hears from libusb, when that lists it no longer.
void LibusbConnection::NoteGone() {
  if (std::exchange(mGone, true) || !mWhenGone) return;
  if (libusb_kernel_driver_active(mHandle, *mInterface) != LIBUSB_ERROR_NO_DEVICE)
    mWhenGone(libusb_get_device(mHandle));
}

void LibusbConnection::OnTransferEnded(libusb_transfer* native) {
  Transfer& transfer = *static_cast<Transfer*>(native->user_data);
  LibusbConnection& self = transfer.connection;
  MutexLock lock(self.mMutex);
  std::erase(self.mInFlight, &transfer);
  transfer.inFlight = false;
  transfer.result = FromTransferStatus(native->status);
  if (transfer.result == UsbResult::kGone) self.NoteGone();
  if (transfer.pipe) self.TakeInput(*transfer.pipe, transfer);
  self.mChanged.NotifyAll();
}

}  // namespace qor
