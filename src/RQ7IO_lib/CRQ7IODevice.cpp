#include "src/RQ7IO_lib/CRQ7IODevice.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLBluetoothSmartSource.h"
#include "src/RQ7IO_lib/DeviceNames.h"
#include "src/RQ7IO_lib/GMBLTRBBlobSource.h"
#include "src/RQ7IO_lib/TraceFormat.h"

namespace RQ7IO_sdk {
namespace {

std::unique_ptr<GMBLSource> MakeSource(CRQ7IODevice& device, const CRQ7IODevice::Options& options) {
  if (!FindDeviceKind(device.deviceType)->speaksPackets) {
    auto source = std::make_unique<GMBLBluetoothSmartSource>(&device);
    source->SetNumChannels(1, device.deviceType == RQ7IO_DEVTYPE_WIRELESS_TEMP ? 1 : 0);
    return source;
  }
  auto source = std::make_unique<GMBLTRBBlobSource>(device.deviceType, &device);
  if (options.callback) {
    source->RegisterCallbackForDeviceNotifications([options](std::span<const uint8_t> payload) {
      options.callback(payload.data(), static_cast<uint32_t>(payload.size()), nullptr,
                       options.callbackContext);
    });
  }
  return source;
}

}  // namespace

CRQ7IODevice::CRQ7IODevice(const GPortRef& port, const Options& options)
    : GPortRef(port),
      mOptions(options),
      mIdentity(std::make_shared<DeviceIdentity>()),
      mSource(MakeSource(*this, options)) {
  mDeviceLock.TryLock(0);
}

CRQ7IODevice::~CRQ7IODevice() {
  Stop();
}

RQ7IOOpenStatus CRQ7IODevice::GetOpenStatus() const {
  qor::MutexLock lock(mMutex);
  return mOpenStatus;
}

std::shared_ptr<const DeviceIdentity> CRQ7IODevice::GetIdentity() const {
  qor::MutexLock lock(mMutex);
  return mIdentity;
}

void CRQ7IODevice::SetIdentity(DeviceIdentity identity) {
  auto shared = std::make_shared<const DeviceIdentity>(std::move(identity));
  qor::MutexLock lock(mMutex);
  mIdentity = std::move(shared);
}

void CRQ7IODevice::HandleCommunicationError() {
  {
    qor::MutexLock lock(mMutex);
    mCommunicationError = true;
  }
  mInterrupt.request_stop();
  Wake();
}

void CRQ7IODevice::Wake() {
  qor::MutexLock lock(mMutex);
  mWakePending = true;
  mManagerWakes.NotifyOne();
}

bool CRQ7IODevice::Start(Manager manager) {
  qor::MutexLock lock(mThreadMutex);
  if (mStopped) return false;
  mThread = std::make_unique<GQORLiteThread>("RQ7IO manager", [=, this] { RunManager(manager); });
  return mThread->OSStartThread(1);
}

bool CRQ7IODevice::Stop() {
  mAbort.request_stop();
  mInterrupt.request_stop();
  Wake();
  qor::MutexLock lock(mThreadMutex);
  mThread.reset();
  return !std::exchange(mStopped, true);
}

void CRQ7IODevice::RunManager(Manager manager) {
  try {
    manager(*this);
  } catch (const std::exception& exception) {
    RQ7IO_TRACE(1, "The manager thread of %s failed: %s", displayName.c_str(), exception.what());
  }
  mSource->CloseDevice();
  mSource->DeleteDevice();
  if (AbortRequested()) return SetOpenStatus(RQ7IO_DEVICE_OPEN_STATUS_CLOSED);
  if (GetOpenStatus() != RQ7IO_DEVICE_OPEN_STATUS_TIMEOUT) {
    SetOpenStatus(RQ7IO_DEVICE_OPEN_STATUS_ERROR);
  }
  ReportOpenStatus();
}

void CRQ7IODevice::Notify(std::span<const uint8_t> payload) {
  if (!mOptions.callback) return;
  mOptions.callback(payload.data(), static_cast<uint32_t>(payload.size()), this,
                    mOptions.callbackContext);
}

int CRQ7IODevice::SendCmd(uint8_t id, std::span<const uint8_t> payload, uint32_t timeoutMs) {
  qor::MutexLock lock(mMutex);
  if (mOpenStatus != RQ7IO_DEVICE_OPEN_STATUS_SUCCESS || mCmdState != CmdState::kIdle ||
      payload.size() > Command::kMaxPayload) {
    return -1;
  }
  mCommand = {id, {payload.begin(), payload.end()}, timeoutMs};
  mCmdState = CmdState::kRequested;
  mWakePending = true;
  mManagerWakes.NotifyOne();
  return 0;
}

bool CRQ7IODevice::ExchangeHasEnded() const {
  return mCmdState == CmdState::kAnswered || mCmdState == CmdState::kFailed;
}

bool CRQ7IODevice::ExchangeIsRunning() const {
  return mOpenStatus == RQ7IO_DEVICE_OPEN_STATUS_SUCCESS &&
         (mCmdState == CmdState::kRequested || mCmdState == CmdState::kRunning);
}

int CRQ7IODevice::WaitForNextResponse() {
  qor::MutexLock lock(mMutex);
  while (ExchangeIsRunning()) mCallerWakes.Wait(lock);
  return ExchangeHasEnded() ? 0 : -1;
}

int CRQ7IODevice::GetNextResponse(std::span<uint8_t> buffer, uint32_t* copied, uint8_t* id,
                                  bool* isError) {
  qor::MutexLock lock(mMutex);
  if (!ExchangeHasEnded()) return ExchangeIsRunning() ? RQ7IO_RESPONSE_PENDING : -1;
  *copied = static_cast<uint32_t>(std::min(buffer.size(), mResponse.size()));
  std::copy_n(mResponse.begin(), *copied, buffer.begin());
  *id = mCommand.id;
  *isError = mCmdState == CmdState::kFailed;
  mCmdState = CmdState::kIdle;
  return 0;
}

void CRQ7IODevice::SetNVCache(uint32_t address, std::vector<uint8_t> bytes) {
  qor::MutexLock lock(mMutex);
  mNVCacheAddress = address;
  mNVCache = std::move(bytes);
}

bool CRQ7IODevice::ReadNVCache(uint32_t address, std::span<uint8_t> bytes) const {
  qor::MutexLock lock(mMutex);
  if (address < mNVCacheAddress) return false;
  const size_t offset = address - mNVCacheAddress;
  if (offset + bytes.size() > mNVCache.size()) return false;
  std::copy_n(mNVCache.begin() + offset, bytes.size(), bytes.begin());
  return true;
}

bool CRQ7IODevice::WaitForWake(std::optional<qor::Deadline> deadline) {
  qor::MutexLock lock(mMutex);
  while (!mWakePending) {
    if (!deadline) {
      mManagerWakes.Wait(lock);
    } else if (!mManagerWakes.WaitUntil(lock, *deadline)) {
      return false;
    }
  }
  mWakePending = false;
  return true;
}

void CRQ7IODevice::SetOpenStatus(RQ7IOOpenStatus status) {
  qor::MutexLock lock(mMutex);
  mOpenStatus = status;
  mCallerWakes.NotifyAll();
}

void CRQ7IODevice::ReportOpenStatus() {
  qor::MutexLock lock(mMutex);
  if (mCommunicationError) {
    mOpenStatus = RQ7IO_DEVICE_OPEN_STATUS_ERROR;
    mCallerWakes.NotifyAll();
  }
  const RQ7IOOpenStatus status = mOpenStatus;
  const RQ7IOOpenStatus before = std::exchange(mReportedOpenStatus, status);
  const bool isUnplugged = mCommunicationError && portType == kPortTypeUSB;
  lock.Unlock();
  // That a device was unplugged shows in the list of devices; it is no failure to tell of.
  if (status == before || isUnplugged) return;
  const uint8_t payload[] = {RQ7IO_NOTIFICATION_OPEN_STATUS, static_cast<uint8_t>(status)};
  Notify(payload);
  RQ7IO_TRACE(7, "RQ7IO_DEVICE_OPEN_STATUS changing from %u to %u", before, status);
}

std::optional<CRQ7IODevice::Command> CRQ7IODevice::TakeCommand() {
  qor::MutexLock lock(mMutex);
  if (!ExchangeIsRunning() || mCmdState != CmdState::kRequested) return std::nullopt;
  mCmdState = CmdState::kRunning;
  return mCommand;
}

void CRQ7IODevice::FinishCommand(std::span<const uint8_t> response) {
  response = response.first(std::min(response.size(), Command::kMaxResponse));
  qor::MutexLock lock(mMutex);
  mResponse.assign(response.begin(), response.end());
  mCmdState = CmdState::kAnswered;
  mCallerWakes.NotifyAll();
}

void CRQ7IODevice::FailCommand(uint8_t status, bool endsDevice) {
  qor::MutexLock lock(mMutex);
  mResponse = {status == 0 ? uint8_t{RQ7IO_STATUS_CMD_FAILED} : status};
  mCmdState = CmdState::kFailed;
  if (endsDevice) mOpenStatus = RQ7IO_DEVICE_OPEN_STATUS_ERROR;
  mCallerWakes.NotifyAll();
}

}  // namespace RQ7IO_sdk
