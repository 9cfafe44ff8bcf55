/*
 * Takes a collection from its settings to the records it yields. PrepareCollection picks a route
 * from the settings and the device's state: logging without the client, a fast run that the device
 * records first, or live samples. StartCollection then sends the start command, and
 * GetMeasurements hands over what has arrived. The steps share the finite collection status kept
 * on the device: preparing a recorded run sets it to prepared, StartMeasurements turns that into
 * collecting, and reads yield nothing in that state until the run can be fetched. So preparation
 * has to precede the start.
 */
#include <algorithm>
#include <cmath>

#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/adapters/DeviceRQ7IO.h"
#include "src/adapters/RQ7IOChannel.h"
#include "src/host/FeatureFlags.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

using Finite = FiniteCollectionStatus;

// In seconds, like delta. A run with a period of 0.001 and a set duration is recorded by the
// device first; one of exactly 0.005 is still read live.
constexpr double kShortestLivePeriod = 0.005;
// Bounds the two arrays that ReadRecords puts on the stack: with 8-byte values and times, 10000 of
// each take 160 kB.
constexpr int kLargestBatch = 10000;

// Enabled channels with masks 0b010 and 0b100 give 0b110. In live readouts a channel must also be
// wanted there. An empty result makes StartMeasurements fail.
uint32_t ChannelsToStart(const Device& device, bool liveReadouts) {
  uint32_t mask = 0;
  for (const DeviceChild* channel : device.GetChildren()) {
    if (channel->IsEnabled() && (!liveReadouts || channel->GetLiveReadoutPref())) {
      mask |= channel->GetChannelMask();
    }
  }
  return mask;
}

template <class Value>
int ReadRecords(RQ7IOChannel& channel, std::shared_ptr<Data>* records, int max) {
  Value values[kLargestBatch];
  long long times[kLargestBatch];
  // The clamp keeps the read within the arrays: a max of 25000 asks for 10000, and a negative one
  // asks for none.
  const int count = channel.ReadSamples(values, times, std::clamp(max, 0, kLargestBatch));
  if (count <= 0) return 0;
  // Counts the samples read, not the records made from them, and does so before
  // ProcessMeasurements runs.
  channel.SetSampleCount(channel.GetSampleCount() + count);
  return channel.ProcessMeasurements(records, values, times, count);
}

// Whether the device holds a fast run that was cut off, which nobody can retrieve or delete without
// the client's help. A device that doesn't say what it holds keeps it.
bool HoldsAbandonedRun(DeviceRQ7IO& device) {
  if (device.GetNumberOfLoggedRuns() == 0 ||
      FeatureFlags::Instance()->IsFeatureEnabled("ff-enable-logging")) {
    return false;
  }
  // Preset to true, so that a run counts as abandoned only when the answer overwrites this with
  // false.
  RQ7IOFiniteParams held{.remote = true};
  return device.Ask(RQ7IO_CMD_ID_GET_FINITE_COLLECTION_PARAMS, {}, RQ7IO_wire::BytesOf(held)) &&
         !held.remote;
}

}  // namespace

int DeviceInterfaceRQ7IO::QuerySensorId(DeviceChild& anyChannel) {
  const auto* const channel = dynamic_cast<RQ7IOChannel*>(&anyChannel);
  return channel && channel->IsEnabled() ? channel->GetHardwareSensorId() : 0;
}

bool DeviceInterfaceRQ7IO::PrepareCollection(Device& anyDevice) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) return false;
  const CollectionParams params = device->GetCollectionParams();
  const Finite finite = device->GetFiniteCollectionStatus();
  if (params.remoteLogging) {
    if (device->LogsOffline()) return device->PrepareOfflineCollection(params);
    // A run that is already being logged counts as prepared, so no new settings are sent to the
    // device while it is under way.
    return finite == Finite::FINITE_REMOTE_LOGGING ||
           PrepareFiniteCollection(*device, params, true);
  }
  const bool isLive = params.mode == CollectionMode::kLiveReadouts;
  // At once: the next run may need the room.
  if (!isLive && HoldsAbandonedRun(*device)) ClearFiniteCollection(*device);
  if (device->IsReservedForLoggedRun()) {
    TraceLog(
        "### PrepareCollection() is exiting because our device has remote data on it or we are "
        "waiting to disconnect for remote collection.");
    // Live readouts may go on, because StartCollection also returns true for a reserved device
    // without sending it a command.
    return isLive;
  }
  // A run without a duration stays live however short its period, since a recorded run needs a
  // number of samples.
  const bool isFast = params.delta < kShortestLivePeriod && params.duration > 0;
  if (isFast && finite != Finite::FINITE_UNSUPPORTED) {
    return PrepareFiniteCollection(*device, params, false);
  }
  // If a prepared run were left, StartMeasurements would mark it as collecting and GetMeasurements
  // would hold back the live samples.
  ClearFiniteCollection(*device);
  if (!device->SetPeriod(DeviceRQ7IO::kAllChannels, params.delta)) return false;
  device->BeginRunOnSensors(params.delta);
  return true;
}

// A device that is busy answers the question for its status with an error. Or it tells its status
// all the same, but takes no settings meanwhile, and says why.
bool DeviceInterfaceRQ7IO::IsAnswering(Device& anyDevice) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device || !device->Ask(RQ7IO_CMD_ID_GET_STATUS)) return false;
  // Seconds become whole microseconds. The added 0.5 makes up for a product that falls just below
  // a whole number, as 4999.9999 would for 0.005.
  const double microseconds = device->GetCollectionParams().delta * 1e6 + 0.5;
  const RQ7IOPeriod period{.microseconds = SaturateCast<uint64_t>(microseconds)};
  uint8_t reason = 0;
  // A refusal for another reason than being busy still counts as an answer.
  return device->Ask(RQ7IO_CMD_ID_SET_MEASUREMENT_PERIOD, RQ7IO_wire::BytesOf(period),
                     RQ7IO_wire::BytesOf(reason)) ||
         reason != RQ7IO_STATUS_BUSY;
}

bool DeviceInterfaceRQ7IO::StartCollection(Device& anyDevice) {
  if (anyDevice.IsReservedForLoggedRun()) return true;
  const OfflineLoggingStatus offline = anyDevice.GetOfflineLoggingStatus();
  if (offline == OfflineLoggingStatus::WAITING) {
    Log(LogLevel::kError, "%s, %d: offline logging in progress!", __func__, __LINE__);
    return false;
  }
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) return false;
  const Finite finite = device->GetFiniteCollectionStatus();
  // Samples left from before would otherwise be read as the first of the new run.
  if (finite == Finite::FINITE_UNSUPPORTED || finite == Finite::FINITE_IDLE) {
    device->DiscardWaitingSamples();
  }

  const CollectionParams params = device->GetCollectionParams();
  const bool liveReadouts = params.mode == CollectionMode::kLiveReadouts;
  Log("%s, %d: remoteLogging %d, liveReadouts %d, offlineStatus %d", __func__, __LINE__,
      params.remoteLogging, liveReadouts, static_cast<int>(offline));
  if (params.remoteLogging) {
    return device->LogsOffline() ? device->StartOfflineCollection() : StartFiniteLogging(*device);
  }
  if (!StartMeasurements(*device, ChannelsToStart(*device, liveReadouts))) return false;
  device->BeginRecording();
  // A trigger may take its time.
  device->ExpectSamples(params.trigger.enabled ? INFINITY : params.duration);
  return true;
}

bool DeviceInterfaceRQ7IO::StartMeasurements(DeviceRQ7IO& device, uint32_t channelMask) {
  if (channelMask == 0) return false;
  const RQ7IOStart start{.sampleAtZero = device.SamplesAtZero(), .channelMask = channelMask};
  if (!device.Ask(RQ7IO_CMD_ID_START_MEASUREMENTS, RQ7IO_wire::BytesOf(start))) return false;
  // Live runs stay as they are. For a logged run StartFiniteLogging replaces this status right
  // afterwards.
  if (device.GetFiniteCollectionStatus() == Finite::FINITE_PREPARED) {
    device.UpdateFiniteCollectionStatus(Finite::FINITE_COLLECTING);
  }
  return true;
}

bool DeviceInterfaceRQ7IO::StopCollection(Device& anyDevice) {
  if (anyDevice.IsReservedForLoggedRun()) return true;
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) return false;
  // Comes before the stop commands, while the status still tells whether a retrieval is under way.
  EndFastRun(*device);
  // A value means that offline logging has dealt with the stop, and its result is final. Only an
  // empty one leads to the ordinary stop command.
  if (const auto stopped = device->StopOfflineCollection()) return *stopped;
  return device->Ask(RQ7IO_CMD_ID_STOP_MEASUREMENTS);
}

int DeviceInterfaceRQ7IO::GetMeasurements(DeviceChild& anyChannel, std::shared_ptr<Data>* records,
                                          int max) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyChannel.GetDevice());
  if (!device) return 0;
  device->NoteHandOver();
  // Until the recorded run can be fetched, each read asks the device for its state again and
  // returns no records.
  if (device->GetFiniteCollectionStatus() == Finite::FINITE_COLLECTING &&
      !FetchFiniteRunIfComplete(*device)) {
    return 0;
  }
  auto& channel = static_cast<RQ7IOChannel&>(anyChannel);
  // A recorded run comes as fast as the device can send. What the sensor's ring has no room for
  // waits in the library, which has more.
  if (const auto sensor = channel.GetSensor(); sensor && device->IsRecordingFiniteRun())
    max = std::min(max, static_cast<int>(Sensor::kRingCapacity - sensor->GetBuffer().GetCount()));
  const int count = channel.IsReal64() ? ReadRecords<double>(channel, records, max)
                                       : ReadRecords<int>(channel, records, max);
  if (count > 0) device->ExpectSamples();
  return count;
}

// Returns -1 when the device isn't open or nothing waits. Unlike GetMeasurements it leaves the
// channel's sample count alone and makes no records.
int DeviceInterfaceRQ7IO::GetRawMeasurements(DeviceChild& anyChannel, int* counts, long long* times,
                                             int max) {
  if (!DeviceRQ7IO::IfOpen(anyChannel.GetDevice())) return -1;
  auto& channel = static_cast<RQ7IOChannel&>(anyChannel);
  TraceLog("RAW: RQ7IO_Device_GetNumMeasurementsAvailable(%p, %d)", channel.GetDevice().GetHandle(),
           channel.GetSensorNumber());
  if (channel.CountWaitingSamples() < 1) return -1;
  return channel.ReadSamples(counts, times, std::max(max, 0));
}

}  // namespace qor
