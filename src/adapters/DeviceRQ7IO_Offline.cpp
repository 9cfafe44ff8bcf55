// Offline logging: its status, and setting a run up, starting, stopping and deleting it.

#include <algorithm>
#include <limits>

#include "src/adapters/DeviceRQ7IO.h"
#include "src/adapters/RecordedRun.h"
#include "src/devices/DeviceChild.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"
#include "src/sensors/SensorInfo.h"

namespace qor {
namespace {

using enum OfflineLoggingStatus;
using RQ7IO_wire::BytesOf;

// How often a device is asked for its status while it goes on reporting.
constexpr int kStatusQuestions = 3;

// Indexed by the device's state.
constexpr OfflineLoggingStatus kStatusOfState[] = {NOT_SETUP, READY, WAITING, COMPLETED};

// Pairs a trigger status with the name that the status dictionary shows. A value without a row
// here gets the fallback of NameOfTriggerStatus.
constexpr struct {
  RQ7IOOfflineStatus::Trigger status;
  const char* name;
} kTriggerNames[] = {
    {RQ7IOOfflineStatus::kConfigured, "configured"}, {RQ7IOOfflineStatus::kPreFill, "prefill"},
    {RQ7IOOfflineStatus::kArmed, "armed"},           {RQ7IOOfflineStatus::kPostFill, "postfill"},
    {RQ7IOOfflineStatus::kDone, "completed"},
};

const char* NameOfTriggerStatus(uint8_t status) {
  for (const auto& row : kTriggerNames) {
    if (row.status == status) return row.name;
  }
  return "not-configured";
}

// A record that tells its size to a device of this feature version.
template <class Record>
Record SizedFor(uint8_t featureVersion) {
  // Feature version 1 gets the short size and any other the whole record. That includes 0, the
  // value before a device has told its version, so the first question goes out at full size.
  Record record;
  record.size = featureVersion == 1 ? Record::kSizeOfVersion1 : sizeof record;
  return record;
}

// Takes the first record by value, because its size and feature version are overwritten with those
// of the second. Only a difference in the remaining bytes counts as news.
bool SayTheSame(RQ7IOOfflineStatus a, const RQ7IOOfflineStatus& b) {
  a.size = b.size;
  a.featureVersion = b.featureVersion;
  return std::ranges::equal(BytesOf(a), BytesOf(b));
}

bool AskToStop(DeviceRQ7IO& device) {
  constexpr uint8_t kPayload[] = {1};
  return device.Ask(RQ7IO_CMD_ID_STOP_OFFLINE_LOGGING, kPayload);
}

bool AskToClear(DeviceRQ7IO& device, bool reset) {
  const RQ7IOOfflineClear clear{.reset = reset};
  return device.Ask(RQ7IO_CMD_ID_CLEAR_OFFLINE_DATA, BytesOf(clear));
}

// With ever more force.
bool Clear(DeviceRQ7IO& device, const char* operation) {
  // Each step runs only if the one before didn't settle it. A plain clear comes first, then a stop
  // and a second plain clear. If the stop is refused, that second clear is skipped and the reset
  // follows at once.
  if (AskToClear(device, false)) return true;
  Log("%s, %d: clear failed -- attempting stop & clear", operation, __LINE__);
  if (AskToStop(device)) {
    Log("%s, %d: stop succeeded, retrying clear", operation, __LINE__);
    if (AskToClear(device, false)) return true;
  }
  Log(LogLevel::kWarning, "%s, %d: using clear-with-reset as last resort", operation, __LINE__);
  return AskToClear(device, true);
}

}  // namespace

// ---- the status

bool DeviceRQ7IO::InitOfflineCollection(bool supported) {
  EnableOfflineCollections(supported);
  if (!supported) return false;
  // With version 0 the question below goes out at full size, and the lowered flag lets its answer
  // set the version anew.
  mOfflineFeatureVersion = 0;
  mKnowsOfflineFeatureVersion = false;
  // Anything may have happened since an earlier connection, and every status can follow this one.
  MoveOfflineStatus(NOT_SETUP);
  mIgnoreOfflineNotifications = false;
  RQ7IOOfflineStatus status;
  // On failure the status stays at NOT_SETUP and the version unknown. UpdateOfflineChannelMask
  // looks for that and asks again.
  if (!OfflineCollectionStatus(status)) return false;
  CacheOfflineCollectionStatus(status, true);
  return true;
}

bool DeviceRQ7IO::OfflineCollectionStatus(RQ7IOOfflineStatus& status) {
  const auto request = SizedFor<RQ7IOOfflineStatus>(mOfflineFeatureVersion);
  // The answer has a buffer of its own, whose size field starts at full length, while the request
  // tells the size that suits the device's version.
  status.size = sizeof status;
  if (!Ask(RQ7IO_CMD_ID_GET_OFFLINE_STATUS, BytesOf(request), BytesOf(status))) {
    Log(LogLevel::kError, "%s, %d: failed to fetch status", __func__, __LINE__);
    return false;
  }
  // The exchange lets only the first answer after InitOfflineCollection set the version. Later
  // ones leave it as it is.
  if (!mKnowsOfflineFeatureVersion.exchange(true)) mOfflineFeatureVersion = status.featureVersion;
  return true;
}

void DeviceRQ7IO::FetchOfflineCollectionStatus() {
  RQ7IOOfflineStatus status;
  // A report that comes meanwhile may be newer than the answer.
  for (int tries = kStatusQuestions, reports = -1; tries > 0 && reports != mOfflineReports;
       --tries) {
    // The count is taken before the question. If it is 5 here and still 5 after the answer, the
    // loop ends. If a report has made it 6, the device is asked again, up to kStatusQuestions
    // times in all.
    reports = mOfflineReports;
    if (!OfflineCollectionStatus(status))
      return Log(LogLevel::kError, "%s, %d: failed to fetch status", __func__, __LINE__);
  }
  Log(LogLevel::kTrace, "offlineStatus %d, currentNumSamples %d", status.state,
      status.currentSamples.Get());
  // An answer that matches the cache is not cached again, so it sets off no move here. The check
  // below still compares the status itself.
  if (!SayTheSame(status, GetCachedOfflineStatus())) CacheOfflineCollectionStatus(status, true);
  if (status.state >= std::size(kStatusOfState)) return;
  // Reports may be out of date, and are passed over when they make no sense. An answer holds.
  const OfflineLoggingStatus to = kStatusOfState[status.state];
  // If the status still differs, the direct move was refused or never tried. Going back to
  // NOT_SETUP first opens the way to every status, and caching the same answer again then makes
  // the move.
  if (GetOfflineLoggingStatus() == to || !MoveOfflineStatus(NOT_SETUP)) return;
  CacheOfflineCollectionStatus(status, true);
}

void DeviceRQ7IO::HandleOfflineNotification(std::span<const uint8_t> record) {
  Log("DeviceInterfaceRQ7IO: Got offline status notification");
  // A report that is ignored isn't counted either, so it doesn't make FetchOfflineCollectionStatus
  // ask again.
  if (mIgnoreOfflineNotifications) {
    return Log("DeviceInterfaceRQ7IO: Ignorning offline status notification");
  }
  // One that is cut short would read as a device without a run.
  if (record.size() < RQ7IOOfflineStatus::kSizeOfVersion1) return;
  // Counted before it is cached, so that a fetch under way notices that its answer may be the
  // older of the two.
  ++mOfflineReports;
  CacheOfflineCollectionStatus(RQ7IO_wire::RecordFrom<RQ7IOOfflineStatus>(record), true);
}

// Stores the record in any case and, if update is set, moves the status to match. Returns false if
// the state has no entry in the table, if there was nothing to move from NOT_SETUP to NOT_SETUP,
// or if the move was refused.
bool DeviceRQ7IO::CacheOfflineCollectionStatus(const RQ7IOOfflineStatus& status, bool update) {
  {
    // The lock covers the copy alone. It is released before the move, so that code reached from
    // there can take mCacheMutex itself.
    MutexLock lock(mCacheMutex);
    mOfflineStatus = status;
  }
  if (!update) return true;
  if (status.state >= std::size(kStatusOfState)) return false;
  const OfflineLoggingStatus to = kStatusOfState[status.state];
  return (to != NOT_SETUP || GetOfflineLoggingStatus() != NOT_SETUP) && MoveOfflineStatus(to);
}

bool DeviceRQ7IO::MoveOfflineStatus(OfflineLoggingStatus to) {
  // Both flags speak of a completed run, so they fall with any move to another status. A repeated
  // report of COMPLETED keeps them, and a run that was retrieved still counts as retrieved.
  if (to != COMPLETED) mIsRunRetrieved = mIsRunInTheWay = false;
  return UpdateOfflineCollectionStatus(weak_from_this().lock(), to);
}

// Hands out a copy made under the lock, so that a caller sees fields of one and the same record
// even if a report replaces it meanwhile.
RQ7IOOfflineStatus DeviceRQ7IO::GetCachedOfflineStatus() const {
  MutexLock lock(mCacheMutex);
  return mOfflineStatus;
}

void DeviceRQ7IO::ClearOfflineCaches() {
  MutexLock lock(mCacheMutex);
  // Size, sample width, buffer size and feature version describe the device and are kept, so
  // GetMaxNumberOfSamples goes on working. What belongs to a run returns to its defaults.
  mOfflineStatus = {.size = mOfflineStatus.size,
                    .bytesPerSample = mOfflineStatus.bytesPerSample,
                    .bufferBytes = mOfflineStatus.bufferBytes,
                    .featureVersion = mOfflineStatus.featureVersion};
  mOfflineParams = {};
}

// Yields 0 or 1, as a device holds one run at most. A completed run without samples counts as
// none, which DeleteOfflineData relies on when it zeroes the count.
int DeviceRQ7IO::GetNumberOfOfflineRuns() const {
  return GetOfflineLoggingStatus() == COMPLETED && GetCachedOfflineStatus().currentSamples != 0;
}

int DeviceRQ7IO::GetMaxNumberOfSamples() const {
  const RQ7IOOfflineStatus status = GetCachedOfflineStatus();
  const auto channels = std::ranges::count_if(GetChildren(), &DeviceChild::IsEnabled);
  // A row holds one value of each enabled channel. Two channels of 4 bytes make 8 bytes a row, so
  // a buffer of 12000 bytes has room for 1500 samples.
  const auto rowBytes = static_cast<uint32_t>(channels * status.bytesPerSample);
  // Without enabled channels the largest unsigned value becomes -1 as an int. CountOfflineSamples
  // casts it back to unsigned, where it again means practically no limit.
  return static_cast<int>(rowBytes == 0 ? std::numeric_limits<uint32_t>::max()
                                        : status.bufferBytes / rowBytes);
}

pp::Var DeviceRQ7IO::GetOfflineCollectionStatusDictionary() const {
  if (GetOfflineLoggingStatus() == NOT_SUPPORTED) return pp::Var::kNull;
  const RQ7IOOfflineStatus status = GetCachedOfflineStatus();
  pp::VarArray channels;
  for (const DeviceChild* channel : GetChildren()) {
    // The mask is that of the cached status, so the list names the channels the device reports and
    // not those enabled at the moment.
    if (channel->GetChannelMask() & status.channelMask) channels.Append(channel->GetName());
  }
  // The period goes out in seconds: 10000 microseconds become 0.01.
  pp::VarDictionary description({
      {"offlineStatus", NameOf(GetOfflineLoggingStatus())},
      {"channelSize", int32_t{status.bytesPerSample}},
      {"runId", int32_t{status.runId}},
      {"bufferSize", static_cast<int32_t>(status.bufferBytes)},
      {"totalNumSamples", static_cast<int32_t>(status.totalSamples)},
      {"currentNumSamples", static_cast<int32_t>(status.currentSamples)},
      {"measurementPeriod", static_cast<double>(status.periodMicroseconds) / 1e6},
      {"haveNVM", mHasNVM.load()},
      {"enabledChannels", channels},
      {"originTimeStamp", static_cast<double>(static_cast<int64_t>(GetOfflineStartTime()))},
  });
  // These entries are absent on a device without triggering, so a reader has to look for
  // supportsTriggering first.
  if (SupportsOfflineTriggering()) {
    description.Set("supportsTriggering", true);
    description.Set("triggerStatus", NameOfTriggerStatus(status.triggerStatus));
    description.Set("storedNumRecords", static_cast<int32_t>(status.storedRecords));
  }
  return description;
}

// ---- the parameters of a run

void DeviceRQ7IO::CacheOfflineCollectionParams(const RQ7IOGetOfflineParams& params) {
  MutexLock lock(mCacheMutex);
  mOfflineParams = params;
}

void DeviceRQ7IO::CacheOfflineCollectionParams(const RQ7IOSetOfflineParams& params) {
  // Settings that were sent are kept in the form of an answer from the device, so the cache has
  // one type whichever way they came.
  CacheOfflineCollectionParams(
      RQ7IOGetOfflineParams{.channelMask = params.channelMask,
                            .measurements = params.measurements,
                            .periodMicroseconds = params.periodMicroseconds,
                            .trigger = params.trigger});
}

RQ7IOGetOfflineParams DeviceRQ7IO::GetCachedOfflineParams() const {
  MutexLock lock(mCacheMutex);
  return mOfflineParams;
}

bool DeviceRQ7IO::FetchCachedOfflineCollectionParams() {
  const auto request = SizedFor<RQ7IOGetOfflineParams>(mOfflineFeatureVersion);
  RQ7IOGetOfflineParams params = request;
  // The cache changes only on success. After a failure the earlier parameters stay in place for
  // callers that go on regardless.
  if (!Ask(RQ7IO_CMD_ID_GET_OFFLINE_PARAMS, BytesOf(request), BytesOf(params))) {
    Log(LogLevel::kError, "%s, %d: RQ7IO_CMD_ID_GET_OFFLINE_PARAMS failed; status 0x%02x", __func__,
        __LINE__, params.size);
    return false;
  }
  CacheOfflineCollectionParams(params);
  return true;
}

std::optional<uint32_t> DeviceRQ7IO::CountOfflineSamples(const CollectionParams& params,
                                                         const RunSetup& setup) const {
  // Channel 0 stands for no trigger: the device would start at once.
  const bool canTrigger = SupportsOfflineTriggering() && setup.triggerChannel.value_or(0) != 0;
  // A trigger that can't be carried out makes the whole request fail, rather than being dropped in
  // silence.
  if (params.trigger.enabled && !canTrigger) return std::nullopt;
  const auto count =
      CountSamples(setup.period, params.duration, std::max(params.trigger.prestore, 0));
  // The device judges that itself, but what it holds mustn't depend on it.
  const auto room = static_cast<uint32_t>(GetMaxNumberOfSamples());  // 0: it doesn't say
  // The room matters only while a run is held: with room for 1500, a count of 1501 is then refused
  // here, but without a run it is left to the device. An empty count compares as less than any
  // room and so is returned empty.
  return GetNumberOfOfflineRuns() == 0 || room == 0 || count <= room ? count : std::nullopt;
}

std::optional<RQ7IOSetOfflineParams> DeviceRQ7IO::SetOfflineParams(const CollectionParams& params,
                                                                   const RunSetup& setup) {
  // Nothing is sent unless the count holds up. This method leaves the cached parameters alone,
  // which AgreesToLogOffline needs for giving the old ones back.
  const auto requested = CountOfflineSamples(params, setup);
  if (!requested) return std::nullopt;
  auto request = SizedFor<RQ7IOSetOfflineParams>(mOfflineFeatureVersion);
  RQ7IOSetOfflineParams answer = request;
  request.channelMask = setup.channelMask;
  request.measurements = *requested;
  // The half turns truncation into rounding, so that a product such as 999.9999 becomes 1000
  // microseconds and not 999.
  request.periodMicroseconds = SaturateCast<uint64_t>(setup.period * 1e6 + 0.5);
  request.trigger = {.channel = setup.triggerChannel.value_or(0),
                     .direction = setup.trigger.direction,
                     .preStore = params.trigger.prestore,
                     .threshold = static_cast<float>(setup.trigger.threshold)};
  if (!Ask(RQ7IO_CMD_ID_SET_OFFLINE_PARAMS, BytesOf(request), BytesOf(answer))) {
    Log(LogLevel::kWarning, "Failed to set offline logging params.");
    return std::nullopt;
  }
  // The device answers with the count it can manage. A run is not shortened: if 2000 are wanted
  // and 1500 offered, the request fails.
  if (answer.measurements < *requested) {
    Log("%s, %d: requested number of measurements %u cannot be achived (max %u)", __func__,
        __LINE__, *requested, answer.measurements.Get());
    return std::nullopt;
  }
  // The caller gets the settings with the device's own count, which may be higher than the one
  // requested.
  request.measurements = answer.measurements;
  return request;
}

bool DeviceRQ7IO::AgreesToLogOffline(const CollectionParams& params) {
  mIsRunInTheWay = false;
  const RunSetup setup = PlanRun(*this, params);
  // Checked before the device is asked for anything, so a hopeless request costs no exchange with
  // it.
  if (!CountOfflineSamples(params, setup)) return false;
  FetchOfflineCollectionStatus();
  if (GetNumberOfOfflineRuns() == 0) return SetOfflineParams(params, setup).has_value();
  // A run that was already retrieved may go, and PrepareOfflineCollection will delete it. So there
  // is no need to try the settings against it.
  if (mIsRunRetrieved) return true;
  // Such a device may take no settings before its run is deleted, and there is no other way to ask.
  // Then that is for the owner to decide. One that takes them gets those of its run back, which the
  // retrieval needs.
  mIsRunInTheWay = true;
  // Without the run's own parameters nothing could be given back after the trial, so it isn't
  // made, and the run stays marked as in the way.
  if (!FetchCachedOfflineCollectionParams()) return false;
  const bool agrees = SetOfflineParams(params, setup).has_value();
  // Needed after a refusal as well as after consent, and before anything else replaces the cached
  // parameters.
  ReturnOfflineParams();
  mIsRunInTheWay = !agrees;
  return agrees;
}

void DeviceRQ7IO::ReturnOfflineParams() {
  const RQ7IOGetOfflineParams own = GetCachedOfflineParams();
  auto request = SizedFor<RQ7IOSetOfflineParams>(mOfflineFeatureVersion);
  request.channelMask = own.channelMask;
  request.measurements = own.measurements;
  request.periodMicroseconds = own.periodMicroseconds;
  request.trigger = own.trigger;
  RQ7IOSetOfflineParams answer = request;
  Ask(RQ7IO_CMD_ID_SET_OFFLINE_PARAMS, BytesOf(request), BytesOf(answer));
}

bool DeviceRQ7IO::PrepareOfflineCollection(const CollectionParams& params) {
  // Held until the method returns, by whichever way, so the deletion and the new settings fall
  // into one configuring section.
  const ConfiguringSection section(*this);
  if (!section) {
    Log(LogLevel::kError, "Failed to start configuring.");
    return false;
  }
  const RunSetup setup = SetUpRun(*this, params);
  // This has to come before the deletion. Otherwise a request that can't be met would still cost
  // the owner the run on the device.
  if (!CountOfflineSamples(params, setup)) return false;
  if (GetNumberOfOfflineRuns() > 0 && !DeleteOfflineData()) {
    Log("%s, %d: attempted to clear data off of device, but this failed.", __func__, __LINE__);
    return false;
  }
  const auto accepted = SetOfflineParams(params, setup);
  if (!accepted) return false;
  // Cached only once accepted, because the retrieval takes the trigger of the run from here.
  CacheOfflineCollectionParams(*accepted);
  // StartOfflineCollection insists on READY, and this way it needn't wait for the device to report
  // it.
  MoveOfflineStatus(READY);
  Log("%s, %d: success", __func__, __LINE__);
  return true;
}

bool DeviceRQ7IO::UpdateOfflineChannelMask() {
  Log("%s, %d: started", __func__, __LINE__);
  // New settings could disturb a run that is held, so it is left alone and that counts as success.
  if (GetNumberOfOfflineRuns() > 0) return true;
  const ConfiguringSection section(*this);
  if (!section) {
    Log(LogLevel::kError, "%s, %d: Failed to start configuring.", __func__, __LINE__);
    return false;
  }
  // One that didn't tell its status when it was connected may hold a run all the same.
  if (!mKnowsOfflineFeatureVersion) FetchOfflineCollectionStatus();
  // One return serves two cases: false if the device still hasn't told its status, true if it
  // turns out to hold a run.
  if (!mKnowsOfflineFeatureVersion || GetNumberOfOfflineRuns() > 0) {
    return mKnowsOfflineFeatureVersion;
  }

  RQ7IOGetOfflineParams params = GetCachedOfflineParams();
  // The command goes out even if no run was ever set up, so a count of zero is replaced by the
  // smallest that isn't.
  if (params.measurements == 0) params.measurements = 1;
  uint32_t mask = 0;
  for (DeviceChild* channel : GetChildren()) {
    // A period that is already known is kept. Otherwise the first channel with a usable typical
    // delta supplies it: 0.1 seconds become 100000 microseconds.
    if (const auto info = channel->GetSensorInfo(); info && params.periodMicroseconds == 0) {
      params.periodMicroseconds = SaturateCast<uint64_t>(info->typicalDelta * 1e6);
    }
    // Channels count if they have a sensor, whether or not they are enabled.
    if (channel->GetSensor()) mask |= channel->GetChannelMask();
  }
  params.channelMask = mask;

  // Here the command carries the longer record, that of the answer to GET_OFFLINE_PARAMS.
  auto answer = SizedFor<RQ7IOSetOfflineParams>(mOfflineFeatureVersion);
  if (!Ask(RQ7IO_CMD_ID_SET_OFFLINE_PARAMS, BytesOf(params), BytesOf(answer))) {
    Log(LogLevel::kError, "%s, %d: Failed to set offline logging params.", __func__, __LINE__);
    return false;
  }
  FetchOfflineCollectionStatus();
  Log("%s, %d: finished", __func__, __LINE__);
  return true;
}

// ---- the run

bool DeviceRQ7IO::StartOfflineCollection() {
  if (GetOfflineLoggingStatus() != READY) {
    Log(LogLevel::kError, "%s, %d: remoteLogging requested, but device not configured", __func__,
        __LINE__);
    return false;
  }
  if (!Ask(RQ7IO_CMD_ID_STOP_MEASUREMENTS)) {
    Log(LogLevel::kError, "%s, %d: failed to stop sensor", __func__, __LINE__);
    return false;
  }
  KeepRunSettings();
  const RQ7IOOfflineStart start{.sampleAtZero = SamplesAtZero()};
  const bool isAnswered = Ask(RQ7IO_CMD_ID_START_OFFLINE_LOGGING, BytesOf(start));
  // The move doesn't touch the cached record. If a report of the end came before this answer, the
  // record still says completed although the status now says WAITING, and the fetch below puts
  // that right.
  if (isAnswered) MoveOfflineStatus(WAITING);
  // Perhaps only the answer was lost, or a short run has ended before it.
  const bool hasEnded = GetCachedOfflineStatus().state == RQ7IOOfflineStatus::kCompleted;
  if (!isAnswered || hasEnded) FetchOfflineCollectionStatus();
  const OfflineLoggingStatus status = GetOfflineLoggingStatus();
  // The status decides, not the answer. A device that did start is a success even if its answer
  // was lost.
  if (status == WAITING || status == COMPLETED) return true;
  Log(LogLevel::kWarning, "%s, %d: failed to start offline logging", __func__, __LINE__);
  return false;
}

std::optional<bool> DeviceRQ7IO::StopOfflineCollection() {
  const OfflineLoggingStatus status = GetOfflineLoggingStatus();
  // Leans on the order of OfflineLoggingStatus: with anything before READY there is no run to
  // stop, which the empty result tells apart from a failed stop.
  if (status < READY) return std::nullopt;
  Log("%s, %d", __func__, __LINE__);
  // No run is under way here, so only live measurements are stopped, and a refusal of that doesn't
  // matter.
  if (status != WAITING) {
    Ask(RQ7IO_CMD_ID_STOP_MEASUREMENTS);
    return true;
  }
  const bool isStopped = AskToStop(*this);
  // Live readouts or a retrieval follow before it has said so. And one whose run is over may
  // refuse.
  FetchOfflineCollectionStatus();
  // It fails only if the stop was refused and the device is still waiting.
  if (isStopped || GetOfflineLoggingStatus() != WAITING) return true;
  Log(LogLevel::kWarning, "%s, %d: failed to stop offline logging", __func__, __LINE__);
  return false;
}

bool DeviceRQ7IO::DeleteOfflineData() {
  const OfflineLoggingStatus status = GetOfflineLoggingStatus();
  if (status == NOT_SUPPORTED || status == NOT_SETUP) {
    Log("%s, %d: nothing to clear, status is '%s'", __func__, __LINE__, toString(status).c_str());
    return true;
  }
  if (!Clear(*this, __func__)) {
    Log(LogLevel::kWarning, "%s, %d: OfflineLoggingClear() failed", __func__, __LINE__);
    return false;
  }
  {
    // Zeroed by hand so that GetNumberOfOfflineRuns says 0 even if the fetch below fails. The
    // deletion itself has succeeded by then.
    MutexLock lock(mCacheMutex);
    mOfflineStatus.currentSamples = 0;
  }
  FetchOfflineCollectionStatus();
  return true;
}

}  // namespace qor
