/*
 * Carries commands to a device through the RQ7IO library, takes in the library's notifications,
 * and keeps what the device has told about its channels and finite runs. Exchange is the way out
 * for commands; OnNotification is the way in, on a thread that closing the device waits for. Two
 * mutexes guard the kept state: mMapMutex the map with its text, mCacheMutex the status and
 * parameters of a finite run. The course of a recording is atomic instead: EndRecording requests
 * the end from any thread, and the device's thread takes the request up through MustEndRecording.
 */
#include "src/adapters/DeviceRQ7IO.h"

#include <algorithm>
#include <utility>

#include "src/adapters/RQ7IOChannel.h"
#include "src/adapters/TracedCall.h"
#include "src/host/Logger.h"
#include "src/sensors/HXLMapParser.h"
#include "src/sensors/SensorInfo.h"

namespace qor {
namespace {

// In seconds, while the user waits for the samples of a fast run.
constexpr double kLongestSilence = 5;

// The included list expands to one case for each command, so the names follow the library's list
// by themselves. They serve the trace log only.
const char* NameOfCommand(RQ7IOCommand command) {
  switch (command) {
#define RQ7IO_COMMAND(name, code) \
  case RQ7IO_CMD_ID_##name:       \
    return "RQ7IO_CMD_ID_" #name;
#include "src/RQ7IO_lib/RQ7IO_commands.inc"
#undef RQ7IO_COMMAND
  }
  return "?";
}

}  // namespace

DeviceRQ7IO::DeviceRQ7IO(DeviceType type, const std::string& name, DeviceInterface& driver)
    : Device(type, name, driver), mMap(std::make_unique<HXLMapParser>()) {
  mUseRawMeasurements = false;
}

// A handle is left only by a close that failed because another thread had the device just then.
DeviceRQ7IO::~DeviceRQ7IO() {
  if (GetHandle()) RQ7IO_Device_Close(GetHandle());
}

DeviceRQ7IO* DeviceRQ7IO::IfOpen(Device& device) {
  return device.GetHandle() ? dynamic_cast<DeviceRQ7IO*>(&device) : nullptr;
}

int DeviceRQ7IO::Exchange(RQ7IOCommand command, std::span<const uint8_t> payload,
                          std::span<uint8_t> response, uint32_t* responseSize) {
  const DeviceInterface& driver = GetInterface();
  driver.TraceLog("RQ7IO_Device_SendCmdAndGetResponse(%p, %s, ...)", GetHandle(),
                  NameOfCommand(command));
  // Goes in as the room in `response` and comes back as the size that the library reports.
  auto size = static_cast<uint32_t>(response.size());
  const int result = RQ7IO_Device_SendCmdAndGetResponse(
      GetHandle(), command, payload.data(), static_cast<uint32_t>(payload.size()), response.data(),
      &size, KBW_RQ7IO_TIMEOUT_MS_DEFAULT);
  driver.TraceLog("RQ7IO_Device_SendCmdAndGetResponse: %d", result);
  // Handed over after a failure too, since the response may then hold the reason.
  if (responseSize) *responseSize = size;
  return result;
}

bool DeviceRQ7IO::SetPeriod(int channel, double period) {
  return TRACED(GetInterface(), RQ7IO_Device_SetMeasurementPeriod, GetHandle(), channel,
                KBW_RQ7IO_TIMEOUT_MS_DEFAULT, period) == 0;
}

void DeviceRQ7IO::BeginRunOnSensors(double askedFor) {
  for (DeviceChild* channel : GetChildren()) {
    // The cast is unchecked and relies on every child being an RQ7IOChannel.
    if (channel->GetSensor())
      static_cast<RQ7IOChannel*>(channel)->BeginRunAtDevicesPeriod(askedFor);
  }
}

void DeviceRQ7IO::DiscardWaitingSamples() {
  TRACED(GetInterface(), RQ7IO_Device_ClearIO, GetHandle(), kAllChannels);
}

bool DeviceRQ7IO::IsResponsive() {
  uint32_t status = 0;
  TRACED(GetInterface(), RQ7IO_Device_GetOpenStatus, GetHandle(), &status);
  return status == RQ7IO_DEVICE_OPEN_STATUS_SUCCESS;
}

// The context serves as a key for LookupDevicePtr, and a notification whose device isn't found is
// dropped. It must have been registered as a Device*, because a cast from void* adjusts no
// address.
int32_t DeviceRQ7IO::OnNotification(const uint8_t* payload, uint32_t length, RQ7IO_DEVICE_HANDLE,
                                    void* context) {
  // Also ensures the first byte that HandleNotification reads without a check.
  if (length == 0 || payload[0] == RQ7IO_NOTIFICATION_RESPONSE_READY) return 0;
  const BorrowingThread borrowing;  // closing the device joins this thread
  const auto device = LookupDevicePtr(static_cast<Device*>(context));
  if (auto* newer = dynamic_cast<DeviceRQ7IO*>(device.get())) {
    newer->HandleNotification({payload, length});
  }
  return 0;
}

// The library's own reports and a device's share their codes, and mean much the same.
void DeviceRQ7IO::HandleNotification(std::span<const uint8_t> payload) {
  switch (payload[0]) {
    case RQ7IO_NOTIFICATION_OFFLINE_STATUS:
    case RQ7IO_NOTIFICATION_OFFLINE_STATUS_CHANGED:
      return HandleOfflineNotification(payload.subspan(1));
    case RQ7IO_NOTIFICATION_COMM_ERROR:
      return SetError(DeviceError::DROPPED_MEASUREMENT);
    case RQ7IO_NOTIFICATION_OPEN_STATUS:
      // The second byte is the status, so a payload of one byte says nothing. Only the error
      // status is acted on.
      if (payload.size() < 2 || payload[1] != RQ7IO_DEVICE_OPEN_STATUS_ERROR) return;
      // Over BLE the error is set whether or not the device counts as connected; over another
      // transport only while it does.
      if (GetTransport() == DeviceTransport::BLE) {
        SetError(DeviceError::BLE_COMMUNICATION_ERROR);
      } else if (IsConnected()) {
        SetError(DeviceError::COMMUNICATION_FAILED);
      }
      return;
  }
}

uint32_t DeviceRQ7IO::GetEnabledChannelMask() const {
  uint32_t mask = 0;
  for (const DeviceChild* channel : GetChildren()) {
    if (channel->IsEnabled()) mask |= channel->GetChannelMask();
  }
  return mask;
}

// The text is parsed into a map of its own before the lock is taken, so other threads don't wait
// for the parsing. Text and map are then replaced under one lock, and can't be seen out of step.
void DeviceRQ7IO::SetHXLMap(const std::string& text) {
  auto map = std::make_unique<HXLMapParser>();
  map->SetSensorMap(text);
  if (!map->HasMap()) map->ParseHXLMapForDeviceInfo();
  // Has to come before the move below, which leaves `map` null.
  Log("HXLMap: SchemaVersion: %f MapVersion: %f",
      map->ParseHXLMapForValueAtPath("/HXLMap/@SchemaVersion", 1.4), map->GetMapVersion());
  MutexLock lock(mMapMutex);
  mMapText = text;
  mMap = std::move(map);
}

std::string DeviceRQ7IO::SensorMap() const {
  MutexLock lock(mMapMutex);
  return mMapText;
}

double DeviceRQ7IO::SensorMapVersion() const {
  MutexLock lock(mMapMutex);
  return mMap->GetMapVersion();
}

bool DeviceRQ7IO::StoresChannelMask() const {
  MutexLock lock(mMapMutex);
  return mMap->HasStoreChanMask();
}

bool DeviceRQ7IO::SamplesAtZero() const {
  MutexLock lock(mMapMutex);
  return mMap->SamplesAtZero();
}

std::shared_ptr<SensorInfo> DeviceRQ7IO::ParseHXLMapForChannel(const RQ7IOChannel& channel) const {
  const RQ7IOChannel::Hardware hardware = channel.GetHardware();
  MutexLock lock(mMapMutex);
  auto info = mMap->ParseHXLMapForChannel(channel.GetChannel(), hardware.unit, hardware.description,
                                          hardware.typicalPeriod);
  // The entry is new and known only to this call, and the name comes from the channel, so the
  // map's lock is no longer needed.
  lock.Unlock();
  info->name = channel.GetName();
  return info;
}

// Answers 0 or 1, from the cache alone. ResetLoggedMeasurementCount therefore brings it to 0
// without a word to the device.
int DeviceRQ7IO::GetNumberOfLoggedRuns() const {
  MutexLock lock(mCacheMutex);
  return GetFiniteCollectionStatus() == FiniteCollectionStatus::FINITE_DATA_AVAILABLE &&
         mFiniteStatus.measurements != 0;
}

void DeviceRQ7IO::CacheFiniteStatus(const RQ7IOFiniteStatus& status) {
  MutexLock lock(mCacheMutex);
  mFiniteStatus = status;
}

RQ7IOFiniteStatus DeviceRQ7IO::GetCachedFiniteStatus() const {
  MutexLock lock(mCacheMutex);
  return mFiniteStatus;
}

void DeviceRQ7IO::CacheFiniteParams(const RQ7IOFiniteParams& params) {
  MutexLock lock(mCacheMutex);
  mFiniteParams = params;
}

void DeviceRQ7IO::ResetLoggedMeasurementCount() {
  MutexLock lock(mCacheMutex);
  mFiniteStatus.measurements = 0;
}

void DeviceRQ7IO::EndFiniteCollection() {
  using enum FiniteCollectionStatus;
  mIsFiniteRunRetrieved = false;
  auto away = FINITE_REMOTE_LOGGING;
  // Remote logging turns idle right here, without UpdateFiniteCollectionStatus. Any other status
  // fails the exchange and, unless it is idle already, takes the usual way on the next line.
  mFiniteCollectionStatus.compare_exchange_strong(away, FINITE_IDLE);
  if (mFiniteCollectionStatus != FINITE_IDLE) UpdateFiniteCollectionStatus(FINITE_IDLE);
}

// ExpectSamples(2) sets the deadline 7 seconds from now, and the default 0 sets it 5 seconds from
// now.
void DeviceRQ7IO::ExpectSamples(double seconds) {
  mSamplesDue = Deadline::In(seconds + kLongestSilence);
}

// The result doesn't tell whether the request was taken: that stands even when the answer is false
// because all samples are handed over or the deadline has passed. A repeated request changes
// nothing, as the exchange succeeds only from kGoesOn.
bool DeviceRQ7IO::EndRecording() {
  if (!IsConnected() || !IsRecordingFiniteRun()) return false;
  Recording from = Recording::kGoesOn;
  mRecording.compare_exchange_strong(from, Recording::kIsToEnd);
  return !mHasHandedOver && !mSamplesDue.load().HasPassed();
}

// Testing and moving on to kEnded are one atomic step, so a request is answered with true a single
// time. HasEndedRecording tells it from then on, until BeginRecording.
bool DeviceRQ7IO::MustEndRecording() {
  Recording from = Recording::kIsToEnd;
  return mRecording.compare_exchange_strong(from, Recording::kEnded);
}

// Can only lower the count: 1000 limited to 400 becomes 400, and a later 600 leaves it there.
// OwesSamples then stops waiting for the rest.
void DeviceRQ7IO::LimitRun(uint32_t samples) {
  MutexLock lock(mCacheMutex);
  mFiniteParams.samples = std::min(mFiniteParams.samples.Get(), samples);
}

bool DeviceRQ7IO::OwesSamples() const {
  MutexLock lock(mCacheMutex);
  // A copy, so that the lock is released before the channels are asked for their counts.
  const RQ7IOFiniteParams run = mFiniteParams;
  lock.Unlock();
  // Channels outside the run's mask don't count. In a run of 100 samples, one channel of the mask
  // with 99 is enough for the device to owe some.
  const auto isIncomplete = [&](const DeviceChild* channel) {
    return (channel->GetChannelMask() & run.channelMask) &&
           static_cast<uint32_t>(channel->GetSampleCount()) < run.samples;
  };
  return std::ranges::any_of(GetChildren(), isIncomplete);
}

}  // namespace qor
