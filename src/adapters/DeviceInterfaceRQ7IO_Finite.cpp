/*
 * Handles runs that the device records in its own memory. A run is checked, prepared and armed
 * here, then started through StartMeasurements. A fast run is fetched by way of GetMeasurements as
 * soon as it is recorded, whereas a logged one is played back on request by RetrieveRemoteData.
 * The finite collection status on the device ties this together and has to follow what the device
 * really does, since reading, clearing and reconnecting go by it. A run held by the device is
 * erased for a new one only after the new one was found to fit or the old one was already
 * retrieved.
 */
#include <algorithm>
#include <bit>

#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/adapters/DeviceRQ7IO.h"
#include "src/adapters/RQ7IOChannel.h"
#include "src/adapters/RecordedRun.h"
#include "src/devices/DeviceHost.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

using Finite = FiniteCollectionStatus;
using RQ7IO_wire::BytesOf;

// How long a device that is still recording is waited for when it is connected.
constexpr int kRecordingWaitMs = 60000;
// For the time between a stop command and the end of the recording.
constexpr int kStopWaitMs = 2000;
// For the time a device may take to arm after it has accepted its settings.
constexpr int kArmingWaitMs = 35000;

// How long a device may be silent in a playback: so long for each sample, within these limits.
constexpr uint64_t kSilenceMsPerSample = 5, kLeastSilenceMs = 2000, kMostSilenceMs = 60000;

// Devices with this in their order code aren't waited for while they arm.
constexpr char kArmsAtOnce[] = "HXL-SND";

// Empty when the device can't record such a run.
std::optional<RQ7IOFiniteParams> RequestFor(const CollectionParams& params, const RunSetup& setup) {
  RQ7IOFiniteParams request{.channelMask = setup.channelMask};
  if (params.trigger.enabled) {
    // A trigger without a channel to watch can't be passed on to the device.
    if (!setup.triggerChannel) return std::nullopt;
    request.triggerChannel = *setup.triggerChannel;
    request.triggerSlope = setup.trigger.direction;
    request.triggerThreshold = setup.trigger.threshold;
    // Asks for at least one sample before the trigger: a prestore of 0 becomes 1. Taking the
    // maximum before the cast also keeps a negative number from turning into a huge unsigned one.
    request.preTriggerCount = static_cast<uint32_t>(std::max(params.trigger.prestore, 1));
  }
  const auto samples = CountSamples(setup.period, params.duration, request.preTriggerCount);
  if (!samples) return std::nullopt;
  request.samples = *samples;
  return request;
}

// How many samples the device would record: fewer than asked for when it has no room. Empty when it
// refuses, which it may do with any run while it holds one. What it holds stays.
std::optional<uint32_t> CheckRequest(DeviceRQ7IO& device, RQ7IOFiniteParams request, double period,
                                     double duration) {
  // The request is a copy, so the caller's own stays usable for the real command. With this set,
  // the device answers without taking on the run.
  request.checkOnly = true;
  RQ7IOFiniteParams answer;
  if (!device.Ask(RQ7IO_CMD_ID_SET_FINITE_COLLECTION_PARAMS, BytesOf(request), BytesOf(answer))) {
    return std::nullopt;
  }
  device.GetInterface().TraceLog("FINITE: Num %d Period %f duration: %f [%f]", answer.samples.Get(),
                                 period, answer.samples * period, duration);
  return answer.samples;
}

// Samples may come without their times, and the connection that knew the period is gone. The
// device knows it best, and then the experiment.
void RestorePeriods(DeviceRQ7IO& device, uint32_t channelMask) {
  // Without time settings there is no period to fall back on, and the channels are left as they
  // are.
  const auto settings = DeviceHost::Get()->GetTimeParams();
  if (!settings) return;
  for (DeviceChild* channel : device.GetChildren()) {
    // Channels that have no part in the run keep their periods.
    if (!(channel->GetChannelMask() & channelMask)) continue;
    if (!static_cast<RQ7IOChannel*>(channel)->BeginRunAtDevicesPeriod(settings->delta))
      device.SetPeriod(channel->GetChannel(), settings->delta);
  }
}

}  // namespace

// Returns false only when the wait for a remotely started run fails. No answer to the first query
// counts as success, and the connection goes on without a known run.
bool DeviceInterfaceRQ7IO::ReadFiniteState(DeviceRQ7IO& device) {
  // Anything may have happened since an earlier connection, and every status can follow this one.
  device.EndFiniteCollection();
  RQ7IOFiniteStatus status;
  if (!device.Ask(RQ7IO_CMD_ID_GET_FINITE_COLLECTION_STATUS, {}, BytesOf(status))) return true;
  if (status.state == RQ7IOFiniteStatus::kCollecting) {
    AwaitFastRun(device, status);
  } else if (status.state == RQ7IOFiniteStatus::kCollectingRemotely) {
    TraceLog("RQ7IO Connect -- device is currently collecting remote data. We will wait a minute.");
    // Keeps the latest status for the code after the wait. True means wait on: a remote run is
    // done once the device is armed or has data.
    const auto isStillRunning = [&](const RQ7IOFiniteStatus& latest) {
      status = latest;
      return status.state != RQ7IOFiniteStatus::kArmed &&
             status.state != RQ7IOFiniteStatus::kDataAvailable;
    };
    if (BusyWait<RQ7IOFiniteStatus>(device, RQ7IO_CMD_ID_GET_FINITE_COLLECTION_STATUS,
                                    kRecordingWaitMs, isStillRunning) != 0) {
      return false;
    }
  }
  // RetrieveFiniteRun later takes channel mask, counts and start time from this copy.
  device.CacheFiniteStatus(status);
  if (status.measurements != 0) {
    TraceLog("\n\nDEVICE HAS %d LOGGED MEASUREMENTS!!!!\n\n", status.measurements.Get());
  }
  if (status.state == RQ7IOFiniteStatus::kDataAvailable) {
    device.UpdateFiniteCollectionStatus(Finite::FINITE_DATA_AVAILABLE);
  } else if (status.state != RQ7IOFiniteStatus::kIdle) {
    // The next start, also that of live readings, would start this run. So it is cleared first.
    device.UpdateFiniteCollectionStatus(Finite::FINITE_PREPARED);
  }
  return true;
}

// The connection for which it is recorded was lost, but the run needn't be.
void DeviceInterfaceRQ7IO::AwaitFastRun(DeviceRQ7IO& device, RQ7IOFiniteStatus& status) {
  // Writes each answer to the caller's status, so ReadFiniteState sees the last known state even
  // if the wait runs out.
  const auto isStillRunning = [&](const RQ7IOFiniteStatus& latest) {
    status = latest;
    return status.state == RQ7IOFiniteStatus::kCollecting;
  };
  const auto endsWithin = [&](int timeoutMs) {
    return BusyWait<RQ7IOFiniteStatus>(device, RQ7IO_CMD_ID_GET_FINITE_COLLECTION_STATUS, timeoutMs,
                                       isStillRunning) == 0;
  };
  RQ7IOFiniteParams run;
  device.Ask(RQ7IO_CMD_ID_GET_FINITE_COLLECTION_PARAMS, {}, BytesOf(run));
  const bool mayWaitForItsTrigger = run.triggerSlope != 0;
  // A run with a trigger might never end by itself, so it isn't waited for but stopped at once.
  // One without gets up to a minute before it is stopped too.
  if (!mayWaitForItsTrigger && endsWithin(kRecordingWaitMs)) return;
  // The stop ends the recording early, and the status is then polled for up to 2 seconds more. A
  // device that is leaving isn't sent the command.
  if (!device.IsLeaving() && device.Ask(RQ7IO_CMD_ID_STOP_MEASUREMENTS)) endsWithin(kStopWaitMs);
}

bool DeviceInterfaceRQ7IO::PrepareFiniteCollection(Device& anyDevice,
                                                   const CollectionParams& params, bool remote) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) {
    TraceLog("*** PrepareFiniteCollection() exiting because devHandle or rq7io == null.");
    return false;
  }
  // The run that the device holds isn't given up for one that it can't record.
  const bool holdsRun = device->GetNumberOfLoggedRuns() > 0;
  // With no run to lose, leftover settings can be cleared right away.
  if (!holdsRun) ClearFiniteCollection(*device);
  const RunSetup setup = SetUpRun(*device, params);
  auto request = RequestFor(params, setup);
  if (!request) return false;
  const auto check = [&] { return CheckRequest(*device, *request, setup.period, params.duration); };
  // A dry run: the device says how many samples it would record, but takes nothing on yet.
  auto samples = check();
  // The experiment has the run that may be the reason.
  if (!samples && device->IsFiniteRunRetrieved() && ClearFiniteCollection(*device))
    samples = check();
  // A refusal counts as 0 samples. If 10000 are requested and there is room for 8000, preparation
  // fails here, before a run that hasn't been retrieved is erased.
  if (samples.value_or(0) < request->samples) return false;
  // The new run is known to fit, so the old one can make way for it.
  if (holdsRun && !ClearFiniteCollection(*device)) {
    TraceLog(
        "*** PrepareFiniteCollection() attempted to clear data off of device, but this failed.");
    return false;
  }

  // Set after the check, which is made without this mark. HoldsAbandonedRun reads it back to tell
  // a logged run from a fast one.
  request->remote = remote;
  request->samples = *samples;
  device->CacheFiniteParams(*request);
  RQ7IOFiniteParams answer;
  if (!device->Ask(RQ7IO_CMD_ID_SET_FINITE_COLLECTION_PARAMS, BytesOf(*request), BytesOf(answer))) {
    return false;
  }
  // Set before the wait, so that a run which fails to arm can still be cleared: EraseFiniteRun
  // sends nothing while the status is idle.
  device->UpdateFiniteCollectionStatus(Finite::FINITE_PREPARED);
  return WaitUntilArmed(*device);
}

bool DeviceInterfaceRQ7IO::WaitUntilArmed(DeviceRQ7IO& device) {
  // The code may stand anywhere in the order code.
  if (device.GetOrderCode().find(kArmsAtOnce) != std::string::npos) return true;
  uint8_t state = 0;
  // Ends the wait at the first state other than arming, and keeps that state for the check below.
  const auto isArming = [&](const RQ7IOFiniteStatus& latest) {
    state = latest.state;
    return state == RQ7IOFiniteStatus::kArming;
  };
  const int result = BusyWait<RQ7IOFiniteStatus>(device, RQ7IO_CMD_ID_GET_FINITE_COLLECTION_STATUS,
                                                 kArmingWaitMs, isArming);
  // A wait that ended well isn't enough, since the device may have left the arming state for
  // another one than armed.
  if (result == 0 && state == RQ7IOFiniteStatus::kArmed) return true;
  Log("Bad things happened with finite collection");
  SignalError(device, DeviceError::REMOTE_LOGGING_SETUP_FAILED);
  return false;
}

// A run that is being logged is left alone, and the call still reports success. EraseFiniteRun has
// no such exception.
bool DeviceInterfaceRQ7IO::ClearFiniteCollection(Device& anyDevice) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) return false;
  return device->GetFiniteCollectionStatus() == Finite::FINITE_REMOTE_LOGGING ||
         EraseFiniteRun(*device);
}

bool DeviceInterfaceRQ7IO::EraseFiniteRun(DeviceRQ7IO& device) {
  const Finite status = device.GetFiniteCollectionStatus();
  // Having nothing to erase counts as success, and no command is sent.
  if (status == Finite::FINITE_UNSUPPORTED || status == Finite::FINITE_IDLE) return true;
  TraceLog(
      "DeviceInterfaceRQ7IO::ClearFiniteCollection() -- issuing "
      "RQ7IO_CMD_ID_CLEAR_FINITE_COLLECTION_PARAMS command.");
  if (!device.Ask(RQ7IO_CMD_ID_CLEAR_FINITE_COLLECTION_PARAMS)) {
    TraceLog("*** Unable to clear FINITE COLLECTION PARAMS. I am disappoint.");
    // Count and status are left unchanged, so the run is still known and the call can be repeated.
    return false;
  }
  // Reached only after the device has confirmed. The host is told last, when count and status are
  // already up to date.
  device.ResetLoggedMeasurementCount();
  device.EndFiniteCollection();  // or reads would wait for that run
  DeviceHost::Get()->UpdateDevice(device.shared_from_this());
  return true;
}

// ---- a fast run, which is read as soon as it is recorded

bool DeviceInterfaceRQ7IO::FetchFiniteRunIfComplete(DeviceRQ7IO& device) {
  // GetMeasurements comes here on each read while the status is collecting. The result tells it
  // whether to read on: false means no samples yet.
  if (device.MustEndRecording()) {
    device.Ask(RQ7IO_CMD_ID_STOP_MEASUREMENTS);
    device.ExpectSamples();
  }
  RQ7IOFiniteStatus status;
  // Without an answer the caller goes on to read what the library has waiting.
  if (!device.Ask(RQ7IO_CMD_ID_GET_FINITE_COLLECTION_STATUS, {}, BytesOf(status))) return true;
  if (status.state != RQ7IOFiniteStatus::kCollectingRemotely &&
      status.state != RQ7IOFiniteStatus::kDataAvailable) {
    // One that keeps no part of a run has nothing to hand over.
    const bool isOver = status.state != RQ7IOFiniteStatus::kCollecting;
    // The recording has ended and the device has no data, so the run is limited to 0 samples
    // instead of being waited for.
    if (device.HasEndedRecording() && isOver) device.LimitRun(0);
    return false;
  }
  device.CacheFiniteStatus(status);
  // Samples for each channel: 100 before the trigger and 900 after it make 1000.
  const uint32_t kept = status.preTriggerCount + status.measurements;
  // A count of 0 limits the run only once the recording has ended; before that it is not taken as
  // final.
  if (kept > 0 || device.HasEndedRecording()) device.LimitRun(kept);
  device.ExpectSamples(KBW_RQ7IO_TIMEOUT_MS_DEFAULT / 1000.0);  // a lost command takes that long
  const RQ7IORetrieval all;
  // The status stays at collecting, so the next read tries to start the retrieval again.
  if (!device.Ask(RQ7IO_CMD_ID_START_FINITE_COLLECTION_RETRIEVAL, BytesOf(all))) return false;
  // From now on GetMeasurements no longer comes here, so the retrieval is started just once.
  device.UpdateFiniteCollectionStatus(Finite::FINITE_RETRIEVING);
  device.ExpectSamples();
  return true;
}

void DeviceInterfaceRQ7IO::EndFastRun(DeviceRQ7IO& device) {
  // A live run, or a recorded one whose samples have arrived in full, needs nothing here.
  if (!device.IsRecordingFiniteRun() || !device.IsMissingSamples()) return;
  // The device has the only whole copy, which can still be retrieved like that of a logged run.
  if (device.GetFiniteCollectionStatus() == Finite::FINITE_RETRIEVING) {
    // Stops the playback but doesn't erase the run. The new status then makes it known as data to
    // retrieve.
    device.Ask(RQ7IO_CMD_ID_STOP_FINITE_COLLECTION_RETRIEVAL);
    device.UpdateFiniteCollectionStatus(Finite::FINITE_DATA_AVAILABLE);
    DeviceHost::Get()->UpdateDevice(device.shared_from_this());
  }
  // Also set when the retrieval hadn't begun, because the samples are missing then too.
  device.SetError(DeviceError::REMOTE_LOGGING_RETRIEVAL_FAILED);
}

// ---- logging while the device is away

bool DeviceInterfaceRQ7IO::PrepareRemoteLogging(Device& anyDevice, const CollectionParams& params,
                                                bool remote) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) return false;
  // A run under way must not be disturbed, and CanLog finds out whether the new one fits before
  // settings are changed.
  if (device->GetFiniteCollectionStatus() == Finite::FINITE_REMOTE_LOGGING ||
      !device->CanLog(params)) {
    return false;
  }
  // Offline logging is just prepared here, whereas the finite route below also starts the run.
  if (device->LogsOffline()) return device->PrepareOfflineCollection(params);
  // Held until the function returns, so it covers both preparation and start. It tests false when
  // it couldn't be entered.
  const ConfiguringSection section(*device);
  return section && PrepareFiniteCollection(*device, params, remote) && StartFiniteLogging(*device);
}

bool DeviceInterfaceRQ7IO::CanLog(Device& anyDevice, const CollectionParams& params) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) return false;
  if (device->LogsOffline()) return device->AgreesToLogOffline(params);
  const Finite status = device->GetFiniteCollectionStatus();
  // An empty request means that the trigger or the sample count can't be expressed for the device.
  const auto request = RequestFor(params, PlanRun(*device, params));
  if (status == Finite::FINITE_UNSUPPORTED || !request) return false;
  // The device isn't asked while it logs. PrepareRemoteLogging turns this state away by itself.
  if (status == Finite::FINITE_REMOTE_LOGGING) return true;
  const auto samples = CheckRequest(*device, *request, params.delta, params.duration);
  // A refusal may come from the run the device holds. If that was retrieved,
  // PrepareFiniteCollection can clear it and ask again, so the answer is yes.
  return samples ? *samples >= request->samples : device->IsFiniteRunRetrieved();
}

// StartMeasurements leaves the status at collecting, in which reads would try to fetch the run.
// Remote logging replaces it and also keeps ClearFiniteCollection from erasing the run.
bool DeviceInterfaceRQ7IO::StartFiniteLogging(DeviceRQ7IO& device) {
  return StartMeasurements(device, device.GetEnabledChannelMask()) &&
         device.UpdateFiniteCollectionStatus(Finite::FINITE_REMOTE_LOGGING);
}

bool DeviceInterfaceRQ7IO::RetrieveRemoteData(Device& anyDevice, int run, bool deleteAfter) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) {
    TraceLog("*** RetrieveRemoteData could not get RQ7IO device. Exiting with failure.");
    return false;
  }
  // A finite run comes first: it is in the way of others.
  if (device->GetNumberOfLoggedRuns() == 0) {
    // The run number matters only here, as the finite route below has a single run to retrieve.
    return device->LogsOffline() && device->RetrieveOfflineData(run, deleteAfter);
  }
  // In any other mode the experiment would drop the run.
  if (!DeviceHost::Get()->GetTimeParams()) return false;
  const ConfiguringSection section(*device);
  return section && RetrieveFiniteRun(*device, deleteAfter);
}

// True doesn't mean that the run came over whole: a partial one also counts as success but isn't
// marked as retrieved. False means that no samples came, a command failed, or the handover did.
bool DeviceInterfaceRQ7IO::RetrieveFiniteRun(DeviceRQ7IO& device, bool deleteAfter) {
  const RQ7IOFiniteStatus status = device.GetCachedFiniteStatus();
  const uint32_t mask = status.channelMask;
  const double startTime = status.startMicroseconds / 1e6;
  TraceLog("LOGGGING:\n %d Mask\n %d Measurements\n %d Trigger\n %f Time across %d channels", mask,
           status.measurements.Get(), status.preTriggerCount.Get(), startTime, std::popcount(mask));
  // Channels and their periods are set up before the playback, which brings samples for just the
  // channels in this mask.
  EnableChannelsOfRun(device, mask);
  FetchCachedFiniteCollectionParams(device);
  RestorePeriods(device, mask);

  // Widened before adding, so that two large 32-bit counts can't wrap around.
  const uint64_t samples = uint64_t{status.preTriggerCount} + status.measurements;
  // Each channel sends its own samples: 1000 samples with mask 0b101 make 2000.
  const uint64_t expected = samples * std::popcount(mask);
  // 100 samples would give 500 ms and are raised to 2000; 4000 give 20000; 20000 would give 100000
  // and are cut to 60000.
  const uint64_t timeoutMs =
      std::clamp(expected * kSilenceMsPerSample, kLeastSilenceMs, kMostSilenceMs);
  const auto result =
      RetrieveFiniteData(device, {mask, samples, startTime, static_cast<int>(timeoutMs)});
  if (!result) return false;
  // An incomplete run stays on the device even if deletion was asked for, so it can be retrieved
  // again.
  if (!result->isWhole || result->total < expected) return true;
  // Only a run that was handed over is noted as retrieved, since that note lets a later
  // preparation erase it.
  if (!HandRunOver(device)) return false;
  device.NoteFiniteRetrieval();
  if (!deleteAfter) return true;
  TraceLog("### Clearing data on device.");
  return EraseFiniteRun(device);
}

bool DeviceInterfaceRQ7IO::FetchCachedFiniteCollectionParams(DeviceRQ7IO& device) {
  TraceLog("Fetching Finite Collection Parameters...");
  RQ7IOFiniteParams params{.checkOnly = true};
  // On failure the parameters cached before stay in place, and RetrieveFiniteRun carries on with
  // them.
  if (!device.Ask(RQ7IO_CMD_ID_GET_FINITE_COLLECTION_PARAMS, {}, BytesOf(params))) return false;
  device.CacheFiniteParams(params);
  return true;
}

std::optional<PlaybackResult> DeviceInterfaceRQ7IO::RetrieveFiniteData(DeviceRQ7IO& device,
                                                                       const Playback& playback) {
  // Used for the log only. RetrieveFiniteRun compares the total with its own 64-bit count.
  const auto expected = static_cast<int>(playback.samples * std::popcount(playback.channelMask));
  TraceLog("RetrieveFiniteData is expecting %d number of measurements.", expected);
  device.DiscardWaitingSamples();  // what an earlier attempt has left would count as the run's
  const RQ7IORetrieval all;
  if (!device.Ask(RQ7IO_CMD_ID_START_FINITE_COLLECTION_RETRIEVAL, BytesOf(all))) {
    TraceLog("*** RQ7IO RetrieveFiniteData failed to start collection.");
    SignalError(device, DeviceError::REMOTE_LOGGING_RETRIEVAL_FAILED);
    return std::nullopt;
  }
  const PlaybackResult result = ReadPlayback(device, playback);
  if (result.isWhole) {
    TraceLog(
        "DeviceInterfaceRQ7IO::RetrieveFiniteData received %d measurements (expected %d). Will "
        "exit now.",
        static_cast<int>(result.total), expected);
  } else {
    TraceLog("*** RetrieveFiniteData() timed out.");
    if (result.total > 0) {
      TraceLog(
          "*** RetrieveFiniteData() did in fact receive some data, so we won't report it as an "
          "error to FE.");
    }
  }
  // Sent after a timeout as well, because the device may still be in its playback.
  const bool hasStopped = device.Ask(RQ7IO_CMD_ID_STOP_FINITE_COLLECTION_RETRIEVAL);
  // Samples that arrived don't count if the device won't stop, and a playback without samples is a
  // failure even if the stop succeeds.
  if (!hasStopped || result.total == 0) return std::nullopt;
  return result;
}

bool DeviceInterfaceRQ7IO::DeleteRemoteData(Device& anyDevice) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) return false;
  const ConfiguringSection section(*device);
  if (!section) return false;
  const bool holdsOfflineRun = device->GetOfflineLoggingStatus() == OfflineLoggingStatus::COMPLETED;
  // A completed offline run is deleted unless the device is reserved for a logged run. Otherwise
  // the finite run goes, through EraseFiniteRun directly, so that one still marked as remote
  // logging is erased too.
  return holdsOfflineRun && !device->IsReservedForLoggedRun() ? device->DeleteOfflineData()
                                                              : EraseFiniteRun(*device);
}

}  // namespace qor
