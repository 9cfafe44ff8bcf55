#include "src/RQ7IO_lib/RQ7DeviceMgr.h"

#include <algorithm>
#include <bit>

#include "src/RQ7IO_lib/CRQ7IODevice.h"
#include "src/RQ7IO_lib/GMBLTRBBlobSource.h"
#include "src/RQ7IO_lib/WirelessConnection.h"

namespace RQ7IO_sdk {
namespace {

using RQ7IO_wire::BytesOf;
using sdk_shared::PauseUnlessStopped;

constexpr uint32_t kCommandTimeoutMs = 8000;
constexpr uint32_t kHandshakeTimeoutMs = 2000;  // for the first command and the last
constexpr uint32_t kShortestUsbOpenMs = 2000;
constexpr uint32_t kUsbSettlingMs = 1000;

class BlobDeviceManager {
 public:
  explicit BlobDeviceManager(CRQ7IODevice& device)
      : mDevice(device), mSource(dynamic_cast<GMBLTRBBlobSource&>(device.Source())) {}

  bool Open();
  void Serve();

 private:
  bool Ask(uint8_t command, std::span<const uint8_t> payload = {}, std::span<uint8_t> response = {},
           size_t* length = nullptr);
  bool Identify(DeviceIdentity& identity);
  bool IdentifyChannels(DeviceIdentity& identity, const qor::Deadline& openDeadline);
  bool ReadMemory(uint32_t address, std::span<uint8_t> bytes);
  bool CopyPrimaryBlock(const RQ7IOMemoryHeader& header, uint32_t memorySize);
  void FetchFiniteData();
  void ReportErrorTime();
  void Run(const CRQ7IODevice::Command& command);

  CRQ7IODevice& mDevice;
  GMBLTRBBlobSource& mSource;
};

bool BlobDeviceManager::Open() {
  const CRQ7IODevice::Options& options = mDevice.GetOptions();
  const auto deadline = qor::Deadline::InMilliseconds(options.openTimeoutMs);
  DeviceIdentity identity;
  if (!Identify(identity) || !IdentifyChannels(identity, deadline)) return false;
  if (identity.availableChannelMask == 0 && mDevice.portType == kPortTypeBluetoothLE) return false;

  RQ7IOMemoryHeader header;
  if (!ReadMemory(0, BytesOf(header))) return false;
  if (options.readNVCacheAtOpen && !CopyPrimaryBlock(header, identity.info.memorySize))
    return false;
  if (options.checkFiniteDataAtOpen) FetchFiniteData();
  mDevice.SetIdentity(std::move(identity));
  return !mDevice.InterruptToken().stop_requested();
}

bool BlobDeviceManager::Ask(uint8_t command, std::span<const uint8_t> payload,
                            std::span<uint8_t> response, size_t* length) {
  const uint32_t timeoutMs = command == RQ7IO_CMD_ID_INIT ? kHandshakeTimeoutMs : kCommandTimeoutMs;
  return mSource.SendCmdAndGetResponse(command, payload, response, length, timeoutMs,
                                       mDevice.InterruptToken()) == 0;
}

bool BlobDeviceManager::Identify(DeviceIdentity& identity) {
  RQ7IO_wire::U32 available, active;
  if (!Ask(RQ7IO_CMD_ID_INIT)) return false;
  if (!Ask(RQ7IO_CMD_ID_GET_AVAILABLE_CHANNELS, {}, BytesOf(available))) return false;
  identity.availableChannelMask = available;
  if (Ask(RQ7IO_CMD_ID_GET_DEFAULT_CHANNELS, {}, BytesOf(active))) {
    identity.defaultActivationMask = active;
  }
  size_t length = 0;
  if (!Ask(RQ7IO_CMD_ID_GET_DEVICE_INFO, {}, BytesOf(identity.info), &length)) return false;
  if (length < sizeof identity.info) identity.info.description.Set(identity.info.name.View());
  return true;
}

bool BlobDeviceManager::IdentifyChannels(DeviceIdentity& identity,
                                         const qor::Deadline& openDeadline) {
  identity.channels.resize(RQ7IO_MAX_CHANNELS);
  uint32_t rawMask = 0;
  for (uint8_t channel = 0; channel < RQ7IO_MAX_CHANNELS; ++channel) {
    RQ7IOChannelInfo& info = identity.channels[channel];
    info.channel = channel;
    if (!(identity.availableChannelMask >> channel & 1)) continue;
    if (!Ask(RQ7IO_CMD_ID_GET_CHANNEL_INFO, {&channel, 1}, BytesOf(info))) return false;
    if (info.numericType == RQ7IOChannelInfo::kInt32) rawMask |= 1u << channel;
    if (openDeadline.HasPassed()) {
      mDevice.SetOpenStatus(RQ7IO_DEVICE_OPEN_STATUS_TIMEOUT);
      return false;
    }
  }
  mSource.SetNumChannels(std::bit_width(identity.availableChannelMask), rawMask);
  return true;
}

// At most one command's worth.
bool BlobDeviceManager::ReadMemory(uint32_t address, std::span<uint8_t> bytes) {
  const RQ7IOMemoryRange range{.address = address, .count = static_cast<uint8_t>(bytes.size())};
  size_t length = 0;
  const bool isHeader = address == 0 && bytes.size() == sizeof(RQ7IOMemoryHeader);
  return Ask(RQ7IO_CMD_ID_READ_NV_MEMORY, BytesOf(range), bytes, &length) &&
         (length == bytes.size() || isHeader);  // a device without memory has no header to give
}

// The copy grows with what really arrives, not with what the header promises.
bool BlobDeviceManager::CopyPrimaryBlock(const RQ7IOMemoryHeader& header, uint32_t memorySize) {
  const uint32_t address = header.primaryAddress;
  if (address >= memorySize) return true;
  const size_t size = std::min(header.primaryLength.Get(), memorySize - address);
  std::vector<uint8_t> copy;
  for (uint32_t done = 0; done < size; done = static_cast<uint32_t>(copy.size())) {
    copy.resize(std::min(size, size_t{done} + RQ7IOMemoryRange::kMaxRead));
    if (!ReadMemory(address + done, std::span(copy).subspan(done))) return false;
  }
  mDevice.SetNVCache(address, std::move(copy));
  return true;
}

// Waits until the samples have all come, or have stopped coming.
void BlobDeviceManager::FetchFiniteData() {
  RQ7IOFiniteStatus status;
  if (!Ask(RQ7IO_CMD_ID_GET_FINITE_COLLECTION_STATUS, {}, BytesOf(status))) return;
  if (status.state < RQ7IOFiniteStatus::kCollecting) return;
  if (!Ask(RQ7IO_CMD_ID_START_FINITE_COLLECTION_RETRIEVAL)) return;
  if (status.state != RQ7IOFiniteStatus::kCollectingRemotely &&
      status.state != RQ7IOFiniteStatus::kDataAvailable) {
    return;
  }
  for (uint32_t seen = 0; seen < status.measurements && PauseUnlessStopped(100);) {
    const auto now = static_cast<uint32_t>(mSource.MeasurementsAvailable(status.channel));
    if (now == seen) return;
    seen = now;
  }
}

void BlobDeviceManager::Serve() {
  mDevice.SetOpenStatus(RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
  while (!mDevice.AbortRequested()) {
    mDevice.ReportOpenStatus();
    mDevice.WaitForWake();
    ReportErrorTime();
    if (mDevice.InterruptToken().stop_requested()) continue;
    if (const auto command = mDevice.TakeCommand()) Run(*command);
  }
  mDevice.ReportOpenStatus();  // a connection that was lost just now gets no goodbye
  if (mDevice.GetOpenStatus() == RQ7IO_DEVICE_OPEN_STATUS_SUCCESS) {
    mSource.SendCmdAndGetResponse(RQ7IO_CMD_ID_DISCONNECT, {}, {}, nullptr, kHandshakeTimeoutMs,
                                  {});
  }
}

void BlobDeviceManager::ReportErrorTime() {
  const int64_t time = mSource.TakeErrorTimestamp();
  if (time < 0) return;
  uint8_t payload[1 + sizeof time] = {RQ7IO_NOTIFICATION_COMM_ERROR};
  sdk_shared::StoreLittleEndian(payload + 1, time);
  mDevice.Notify(payload);
}

void BlobDeviceManager::Run(const CRQ7IODevice::Command& command) {
  const auto response =
      mSource.Exchange(command.id, command.payload, command.timeoutMs, mDevice.InterruptToken());
  if (!response && mDevice.AbortRequested()) return;
  if (!response) {
    mDevice.FailCommand(RQ7IO_STATUS_TIMED_OUT, true);
  } else if (response->isError || response->command != command.id) {
    const uint8_t status = response->payload.empty() ? 0 : response->payload[0];
    mDevice.FailCommand(status,
                        status == RQ7IO_STATUS_TIMED_OUT || response->command != command.id);
  } else {
    mDevice.FinishCommand(response->payload);
  }
  constexpr uint8_t kResponseReady[] = {RQ7IO_NOTIFICATION_RESPONSE_READY, 0};
  mDevice.Notify(kResponseReady);
}

// What is the same on every transport, once the source has opened it.
void ServeBlobDevice(CRQ7IODevice& device) {
  BlobDeviceManager manager(device);
  if (manager.Open()) manager.Serve();
}

}  // namespace

void genericRQ7DeviceMgrCallback(CRQ7IODevice& device) {
  if (device.GetOptions().openTimeoutMs < kShortestUsbOpenMs) return;
  if (!PauseUnlessStopped(kUsbSettlingMs)) return;
  if (device.Source().OpenDevice(&device) == 0) ServeBlobDevice(device);
}

void purpleRQ7DeviceMgrCallback(CRQ7IODevice& device) {
  if (WirelessConnection connection(device); connection.Open()) ServeBlobDevice(device);
  GUtils::Trace(7, "Exiting purpleRQ7DeviceMgrCallback().");
}

}  // namespace RQ7IO_sdk
