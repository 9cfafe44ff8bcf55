#include "src/RQ7IO_lib/GMBLTRBBlobSource.h"

#include <chrono>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GBluetoothSmartDeviceIO.h"
#include "src/RQ7IO_lib/GUSBPipeDevice.h"
#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"
#include "src/RQ7IO_lib/TraceFormat.h"
#include "src/platform/Numbers.h"
#include "src/sdk_shared/Identifiers.h"

namespace RQ7IO_sdk {
namespace {

std::unique_ptr<GDeviceIO> MakeUsbTransport(GPortRef* port) {
  if (sdk_shared::IsHidProduct(port->productId)) return std::make_unique<GUSBHIDPipeDevice>(*port);
  auto bulk = std::make_unique<GUSBBulkPipeDevice>(*port);
  bulk->SetWriteMode(GDeviceIO::WriteMode::kSignalled);
  return bulk;
}

}  // namespace

GMBLTRBBlobSource::GMBLTRBBlobSource(uint32_t deviceType, SourceContext* context)
    : GMBLBufferedMeasurementSource(context),
      mHasUsualPayloads(deviceType == RQ7IO_DEVTYPE_GENERIC ||
                        deviceType == RQ7IO_DEVTYPE_INSTRUMENT) {}

GMBLTRBBlobSource::~GMBLTRBBlobSource() {
  DeleteDevice();
}

int GMBLTRBBlobSource::InitDevice(GPortRef* port) {
  if (!port) return -1;
  mPortRef = *port;
  DeleteDevice();
  if (port->portType == kPortTypeUSB) mDeviceIO = MakeUsbTransport(port);
  if (port->portType == kPortTypeBluetoothLE)
    mDeviceIO = std::make_unique<GBluetoothSmartDeviceIO>(*port);
  if (!mDeviceIO) return -1;
  mDeviceIO->SetTroubleCallback([this](GDeviceIO::Trouble trouble) { TakeTrouble(trouble); });
  return mDeviceIO->OSRegisterReadCallback(
      [](unsigned char* bytes, unsigned count, void* source) {
        static_cast<GMBLTRBBlobSource*>(source)->Receive({bytes, count});
        return 0;
      },
      this);
}

void GMBLTRBBlobSource::TakeTrouble(GDeviceIO::Trouble trouble) {
  if (trouble == GDeviceIO::Trouble::kLost) return HandleTroubleCommunicating();
  qor::MutexLock lock(mMutex);
  mWriteFailed = true;
  mResponseQueued.NotifyAll();
}

void GMBLTRBBlobSource::RegisterCallbackForDeviceNotifications(NotificationCallback callback) {
  mNotificationCallback = std::move(callback);
}

void GMBLTRBBlobSource::Receive(std::span<const uint8_t> bytes) {
  if (mAssemblerOrder.load() != kCarryOn) {
    const int order = mAssemblerOrder.exchange(kCarryOn);
    if (order == kDropPacket) {
      mAssembler.Clear();
    } else {
      mAssembler.SearchForInitResponse(static_cast<uint8_t>(order));
    }
  }
  while (const std::optional<Blob> blob = mAssembler.Next(bytes)) Dispatch(*blob);
}

void GMBLTRBBlobSource::Dispatch(const Blob& blob) {
  const bool beginsRun = blob.GetType() == Blob::kMeasurement && !mIsMeasuring.exchange(true);
  if (!blob.IsSound()) {
    GUtils::Trace(1, "Input blob discarded because of bad checksum.");
    // It counts where its counter is sound, so that the next packet doesn't look like another loss.
    BlobCounting counting = mCounting;
    if (counting.Check(blob, beginsRun) == BlobCounting::Verdict::kFits) mCounting = counting;
    return TakeLoss(&blob);
  }
  const BlobCounting::Verdict counting = mCounting.Check(blob, beginsRun);
  if (counting == BlobCounting::Verdict::kGap) TakeLoss(nullptr);
  if (counting == BlobCounting::Verdict::kRepeated || blob.Body().empty()) return;
  switch (blob.GetType()) {
    case Blob::kMeasurement:
      return ProcessMeasurementBlob(blob);
    case Blob::kTunneled:
      return;
    case Blob::kResponse:
    case Blob::kInitResponse:
      return QueueResponse(blob);
    case Blob::kNotification:
      return Notify(blob.Body());
    default:
      RQ7IO_TRACE(3, "Unrecognized blob received: type = %xh ; length = %zxh", blob.GetType(),
                  blob.Bytes().size());
  }
}

// A packet is missing, or `damaged`. An answer is asked for again; all else may be measurements.
void GMBLTRBBlobSource::TakeLoss(const Blob* damaged) {
  {
    qor::MutexLock lock(mMutex);
    mHasLoss = true;
  }
  if (damaged && damaged->GetType() == Blob::kResponse) return;
  if (damaged && damaged->GetType() == Blob::kMeasurement && !damaged->Body().empty()) {
    ProcessMeasurementBlob(*damaged);
  }
  if (mIsMeasuring) ReportDroppedMeasurement(0);
}

void GMBLTRBBlobSource::ReportDroppedMeasurement(int64_t time) {
  SetErrorTimestamp(time);
  if (mContext) mContext->Wake();
}

void GMBLTRBBlobSource::ProcessMeasurementBlob(const Blob& blob) {
  qor::MutexLock lock(mMutex);
  const MeasurementNews news = DecodeMeasurementBlob(blob, mChannels);
  lock.Unlock();
  if (news.unsupportedSubType) {
    RQ7IO_TRACE(3, "RQ7IO lib does not support TRBO protocol packet %s", news.unsupportedSubType);
  }
  if (news.errorTime) ReportDroppedMeasurement(*news.errorTime);
}

void GMBLTRBBlobSource::QueueResponse(const Blob& blob) {
  if (blob.Bytes().size() < Blob::kResponseHeaderSize) {
    return GUtils::Trace(1, "Reported blob length is too small for cmd response header!");
  }
  qor::MutexLock lock(mMutex);
  if (mResponses.size() == kMaxQueuedResponsePackets) mResponses.pop_front();
  mResponses.emplace_back(blob.Bytes().begin(), blob.Bytes().end());
  mResponseQueued.NotifyOne();
}

void GMBLTRBBlobSource::Notify(std::span<const uint8_t> notification) {
  if (!mNotificationCallback) return;
  const auto start = std::chrono::steady_clock::now();
  mNotificationCallback(notification);
  const long long took = (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1);
  static std::atomic<bool> sComplained = false;
  if (took > 20 && !sComplained.exchange(true)) {
    RQ7IO_TRACE(3, "RQ7IO Notification Callback took %lld milliseconds to run. That is too slow!",
                took);
  }
}

int GMBLTRBBlobSource::ClearCmdRespQueue() {
  qor::MutexLock lock(mMutex);
  mResponses.clear();
  return 0;
}

void GMBLTRBBlobSource::StartSearchingForInitCmdResponse(uint8_t signature) {
  mAssemblerOrder = signature;
  ClearCmdRespQueue();
}

int GMBLTRBBlobSource::ClearIO() {
  const int result = mDeviceIO ? mDeviceIO->ClearIO() : -1;
  if (result != 0) return result;
  int noOrder = kCarryOn;  // a search that is about to begin drops the packet too
  mAssemblerOrder.compare_exchange_strong(noOrder, kDropPacket);
  ClearCmdRespQueue();
  return ClearMeasurementBuffer(-1, ~0u);
}

template <MeasurementValue T>
int GMBLTRBBlobSource::CopyLatest(int channel, T* value, int64_t* time) const {
  qor::MutexLock lock(mMutex);
  const MeasurementChannel* found = FindChannel(channel);
  if (!found || !found->Holds<T>() || !value) return -1;
  *value = found->Latest<T>();
  if (time) *time = found->LastTime();
  return 0;
}

int GMBLTRBBlobSource::CopyLatestRawMeasurement(int channel, int32_t* value, int64_t* time) const {
  return CopyLatest(channel, value, time);
}

int GMBLTRBBlobSource::CopyLatestMeasurement(int channel, double* value, int64_t* time) const {
  return CopyLatest(channel, value, time);
}

int32_t GMBLTRBBlobSource::GetLatestRawMeasurementAndFlushBuffer(int channel) {
  qor::MutexLock lock(mMutex);
  MeasurementChannel* found = FindChannel(channel);
  if (!found) return 0;
  found->Clear();
  return found->Holds<int32_t>() ? found->Latest<int32_t>() : 0;
}

int GMBLTRBBlobSource::SetMeasurementPeriod(double seconds, int channel) {
  const double ticks = seconds / GetMeasurementTickInSeconds() + 0.5;
  return SetPeriodInTicks(channel, qor::SaturateCast<int64_t>(ticks));
}

int GMBLTRBBlobSource::SetPeriodInTicks(int channel, int64_t ticks) {
  qor::MutexLock lock(mMutex);
  if (channel != -1 && !FindChannel(channel)) return -1;
  for (int i = 0; i < std::ssize(mChannels); ++i) {
    if (channel == -1 || channel == i) mChannels[i].SetPeriod(ticks);
  }
  return 0;
}

double GMBLTRBBlobSource::GetMeasurementPeriod(int channel) const {
  qor::MutexLock lock(mMutex);
  const MeasurementChannel* found = FindChannel(channel);
  return found ? static_cast<double>(found->Period()) * GetMeasurementTickInSeconds() : 0;
}

uint32_t GMBLTRBBlobSource::GetMaxNonVolatileMemAddr(int channel) const {
  qor::MutexLock lock(mMutex);
  return FindChannel(channel) ? 128 : 65535;
}

int GMBLTRBBlobSource::AddChildSource(uint32_t id, ChildCallback callback, void* context) {
  qor::MutexLock lock(mMutex);
  return mChildren.try_emplace(id, callback, context).second ? 0 : -1;
}

int GMBLTRBBlobSource::RemoveChildSource(uint32_t id) {
  qor::MutexLock lock(mMutex);
  return mChildren.erase(id) != 0 ? 0 : -1;
}

}  // namespace RQ7IO_sdk
