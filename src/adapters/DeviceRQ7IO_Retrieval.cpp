// Reading an offline run back.

#include <algorithm>
#include <utility>

#include "src/adapters/DeviceRQ7IO.h"
#include "src/adapters/RecordedRun.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceHost.h"
#include "src/devices/DeviceNVMStorage.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

using RQ7IO_wire::BytesOf;

// Handed to ReadPlayback as its timeout.
constexpr int kLongestSilenceMs = 2000;
constexpr char kOperation[] = "RetrieveOfflineData";

// Has a device for a retrieval until End or the end of the scope, if it could get it.
class Retrieval {
 public:
  explicit Retrieval(Device& device) : mDevice(device), mOpen(Begin()) {}
  Retrieval(const Retrieval&) = delete;
  Retrieval& operator=(const Retrieval&) = delete;
  ~Retrieval() { End(); }

  explicit operator bool() const { return mOpen; }

  // Safe to call twice: the flag falls before the attempt, so the destructor does nothing after an
  // explicit End, even one that failed. Without an open retrieval it returns true.
  bool End() {
    if (!std::exchange(mOpen, false)) return true;
    Log("%s, %d: stopping REMOTE_RETRIEVAL", kOperation, __LINE__);
    if (mDevice.StopRemoteRetrieval(true)) return true;
    Log(LogLevel::kWarning, "%s, %d: Unable to leave device REMOTE_RETRIEVAL state", kOperation,
        __LINE__);
    return false;
  }

 private:
  // Takes the device to IDLE first and only then into the retrieval. If either step fails, mOpen
  // stays false and End has nothing to undo.
  bool Begin() {
    Log("%s, %d: forcing device into IDLE state", kOperation, __LINE__);
    // One that rests already has nothing to stop.
    if (!mDevice.StopEverything(true) && mDevice.GetRunState() != DeviceRunState::IDLE) {
      Log(LogLevel::kWarning, "%s, %d: Unable to enter device IDLE state", kOperation, __LINE__);
      return false;
    }
    Log("%s, %d: transitioning into REMOTE_RETRIEVAL state", kOperation, __LINE__);
    if (mDevice.StartRemoteRetrieval(true)) return true;
    Log(LogLevel::kWarning, "%s, %d: Unable to enter device REMOTE_RETRIEVAL state", kOperation,
        __LINE__);
    return false;
  }

  // Has to stay ahead of mOpen, whose initializer calls Begin and uses the device. Members are
  // initialized in the order they are declared.
  Device& mDevice;
  bool mOpen;
};

void RestoreTrigger(const Device& device, const RQ7IOOfflineTrigger& stored,
                    CollectionTrigger& trigger) {
  // Channel 0 means that the run had no trigger, and the caller's settings stay as they are.
  if (stored.channel == 0) return;
  trigger.enabled = true;
  trigger.prestore = stored.preStore;
  // Any direction other than falling is taken as rising.
  trigger.slope = stored.direction == RawTrigger::kFalling ? -1 : 1;
  trigger.threshold = stored.threshold;
  const DeviceChild* const channel = device.FindChannel(stored.channel);
  // The stored threshold is a raw value. With a sensor at hand ApplyTo works on the settings once
  // more; without one, the values set above stand.
  if (const auto sensor = channel ? channel->GetSensor() : nullptr)
    RawTrigger{stored.direction, stored.threshold}.ApplyTo(trigger, *sensor);
}

}  // namespace

bool DeviceRQ7IO::RetrieveOfflineData(int /*run*/, bool deleteAfter) {
  Retrieval retrieval(*this);
  if (!retrieval) return false;
  FetchOfflineCollectionStatus();  // with a count that is out of date, the run would lose its end
  // A failure here doesn't end the retrieval. The parameters cached earlier then supply the
  // trigger.
  FetchCachedOfflineCollectionParams();

  const RQ7IOOfflineStatus status = GetCachedOfflineStatus();
  const bool hasRun = GetNumberOfOfflineRuns() > 0;
  if (!hasRun) Log("%s, %d: no runs recorded", __func__, __LINE__);
  // Copied before the retrieval replaces the host's settings, so that a failure can put them back.
  const auto settings = DeviceHost::Get()->GetTimeParams();
  bool ok = hasRun &&
            RetrieveOfflineData(status.channelMask, 0, status.currentSamples, kLongestSilenceMs) &&
            HandRunOver(*this);
  if (ok) {
    NoteRetrieval();
  } else if (hasRun && settings) {
    // With those of the run, the next start would log another one in its place.
    DeviceHost::Get()->SetTimeParams(*settings);
  }
  // Deleted only after the run was read whole and handed over. If the deletion fails, the result
  // is false although the data has arrived.
  if (ok && deleteAfter) {
    Log("%s, %d: clearing offline data", __func__, __LINE__);
    ok = DeleteOfflineData();
  }
  // Called here rather than left to the destructor, which has no way to report that the device
  // didn't leave the retrieval.
  if (!retrieval.End()) return false;
  if (!ok) Log(LogLevel::kWarning, "%s, %d: retrieval failed", __func__, __LINE__);
  return ok;
}

bool DeviceRQ7IO::RetrieveOfflineData(uint32_t mask, uint32_t start, uint32_t length,
                                      int timeoutMs) {
  Log("%s, %d: start %u, len %u", __func__, __LINE__, start, length);
  if (!Ask(RQ7IO_CMD_ID_STOP_MEASUREMENTS)) {
    Log(LogLevel::kError, "%s, %d: failed to stop sensor", __func__, __LINE__);
    return false;
  }
  const RQ7IOOfflineStatus status = GetCachedOfflineStatus();
  // No more than the device holds can come: if 5000 are requested and 3000 are stored, 3000 are
  // awaited.
  const uint32_t samples = std::min(status.currentSamples.Get(), length);
  const double period = static_cast<double>(status.periodMicroseconds) / 1e6;
  const RQ7IOOfflineTrigger trigger =
      SupportsOfflineTriggering() ? GetCachedOfflineParams().trigger : RQ7IOOfflineTrigger();
  // A period of zero gives no time axis, so the run is refused before any settings are touched.
  if (period == 0 || !RestoreRunSettings(mask, period, samples, trigger)) return false;

  if (!SetPeriod(kAllChannels, period)) {
    Log(LogLevel::kWarning, "Failed to set period to %f", period);
    return false;
  }
  EnableChannelsOfRun(*this, mask);
  BeginRunOnSensors(period);
  // Must precede the playback request, or samples left from earlier would be read as the start of
  // the run.
  DiscardWaitingSamples();
  const RQ7IOPlayback request{.first = start, .count = length};
  RQ7IOPlayback answer;
  if (!Ask(RQ7IO_CMD_ID_PLAY_BACK_OFFLINE_RUN, BytesOf(request), BytesOf(answer))) {
    Log(LogLevel::kError, "%s, %d: OfflineLoggingCollect call failed", __func__, __LINE__);
    return false;
  }

  // A prestore of 100 samples at 0.01 seconds makes 1 second. A negative one counts as none.
  const double prestoreTime = std::max(trigger.preStore.Get(), 0) * period;
  const PlaybackResult result = ReadPlayback(*this, {mask, samples, prestoreTime, timeoutMs});
  if (result.isWhole) return true;
  Log(LogLevel::kWarning, "%s, %d: failed to read data; retrievalStarted %d, readSucceeded %d",
      __func__, __LINE__, result.total > 0, 0);
  // Part of a run must not pass for the whole, so what was read so far is dropped.
  ClearRetrievedData(*this);
  return false;
}

bool DeviceRQ7IO::RestoreRunSettings(uint32_t mask, double period, uint32_t samples,
                                     const RQ7IOOfflineTrigger& trigger) {
  const auto host = DeviceHost::Get();
  // Works on a copy, which the host gets back in one piece at the end. Without parameters to start
  // from, nothing is changed.
  auto params = host->GetTimeParams();
  if (!params) return false;
  params->continuous = false;
  params->remoteLogging = true;
  params->delta = period;
  // Samples mark the ends of the intervals, so 101 of them at 0.01 seconds span 1 second. The 1.0
  // makes the subtraction one of doubles, which can't wrap around as an unsigned one would.
  params->duration = (samples - 1.0) * period;

  if (const auto settings = GetNVMStorage()) {
    settings->DebugInfo();
    // Stored settings are used only if they were written for remote logging. Others would belong
    // to a different kind of run.
    if (settings->GetFlags() & DeviceNVMStorage::kRemoteLogging) {
      settings->ApplyToSensors(shared_from_this(), mask);
      settings->ApplyToTimeParams(*params);
    } else {
      Log("%s: %d: NVM storage not applicable to remote data", kOperation, __LINE__);
    }
  }
  // Comes after the stored settings, so that the trigger the device reports has the last word.
  RestoreTrigger(*this, trigger, params->triggering);
  host->SetTimeParams(*params);
  return true;
}

}  // namespace qor
