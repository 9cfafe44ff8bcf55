/*
 * Plans an offline run, sets the device up for it, and later collects its playback into the
 * channels. PlanRun works out the channels and the trigger, and SetUpRun then settles a period
 * with the device. For the playback, ReadPlayback makes a reader for each channel of the run,
 * polls them in turn until they are full or the device falls silent, and has each hand its records
 * to its channel. HandRunOver offers the result to the host and clears it if it isn't taken.
 * Thresholds are translated between the user's units and raw readings in both directions.
 */
#include "src/adapters/RecordedRun.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <utility>
#include <vector>

#include "src/adapters/DeviceRQ7IO.h"
#include "src/adapters/RQ7IOChannel.h"
#include "src/devices/Data.h"
#include "src/devices/DeviceHost.h"
#include "src/devices/DeviceInterface.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

constexpr int kBatch = 1000;
constexpr double kPollPause = 0.02;
constexpr double kProgressPeriod = 1;
constexpr char kRetrieval[] = "RetrieveOfflineData";

// The slope of a calibration that can be undone; else 0.
double InvertibleSlope(const Calibration& calibration) {
  // A linear calibration with a slope of 0 also gives 0, so callers need a single test before they
  // divide.
  return calibration.GetType() == CalibrationType::kLinear ? calibration.GetNthCoeff(1) : 0;
}

// The sensor's, as the user has set it; else the map's. Null when there is neither.
std::shared_ptr<const Calibration> CalibrationOf(RQ7IOChannel& channel) {
  if (const auto sensor = channel.GetSensor()) return sensor->GetCalibration();
  const auto info = channel.GetSensorInfo();
  return info ? info->GetCalibration() : nullptr;
}

// Collects one channel's share of a playback.
class ChannelReader {
 public:
  // Keeps a reference to the playback, which must outlive the reader. The calibration is looked up
  // once, so the whole share is converted by the same one.
  ChannelReader(RQ7IOChannel& channel, const Playback& playback)
      : mChannel(channel), mPlayback(playback), mCalibration(CalibrationOf(channel)) {}

  // Takes a batch out of the library, and answers its size; negative on failure.
  int Read() {
    const int waiting = mChannel.CountWaitingSamples();
    // With nothing waiting, or a negative answer, the library isn't read and the result is 0. That
    // counts as silence in ReadAll, not as a failed read.
    const int count = waiting < 1           ? 0
                      : mChannel.IsReal64() ? ReadAs<double>("ReadMeasurements")
                                            : ReadAs<int>("ReadRawMeasurements");
    Log("%s, %d: channel %d: got %d; @ %d of %lu", kRetrieval, __LINE__, Number(), waiting, Count(),
        Expected());
    return count;
  }

  // A playback of 0 samples is complete from the start, which also keeps Percent from dividing by
  // zero.
  bool IsComplete() const { return mRecords.size() >= mPlayback.samples; }
  int Percent() const {
    return IsComplete() ? 100 : static_cast<int>(mRecords.size() * 100 / mPlayback.samples);
  }

  // Hands the records to the channel, and answers how many they are.
  size_t Finish() {
    if (IsComplete()) {
      Log("%s, %d: channel %lu: retrieved %d of %lu measurements", kRetrieval, __LINE__,
          static_cast<unsigned long>(Number()), Count(), Expected());
    } else {
      Log(LogLevel::kError,
          "%s, %d: channel %lu timed out waiting %dms for %lu measurements (got %d)", kRetrieval,
          __LINE__, static_cast<unsigned long>(Number()), mPlayback.timeoutMs, Expected(), Count());
    }
    // Taken before the records are moved away. Afterwards the reader is empty, so Finish is for
    // one call at the very end.
    const size_t count = mRecords.size();
    mChannel.SetRemoteData(std::move(mRecords));
    return count;
  }

 private:
  int Number() const { return mChannel.GetSensorNumber(); }
  int Count() const { return static_cast<int>(mRecords.size()); }
  unsigned long Expected() const { return mPlayback.samples; }

  template <class Value>
  int ReadAs(const char* function) {
    Value values[kBatch];
    long long times[kBatch];
    const int count = mChannel.ReadSamples(values, times, kBatch);
    mChannel.GetDevice().GetInterface().TraceLog(
        ">>> RQ7IO_Device_%s: %d, total = %d, expecting = %d", function, count, Count(),
        static_cast<int>(Expected()));
    if (count < 0) Log(LogLevel::kError, "%s, %d: %s failed", kRetrieval, __LINE__, function);
    // A device that was asked twice plays the run twice.
    for (int i = 0; i < count && !IsComplete(); ++i) {
      const double value = mCalibration ? mCalibration->CalibrateVolts(values[i]) : values[i];
      // Ticks are microseconds: 2500000 with an origin of 2 s gives 0.5 s.
      const double time = static_cast<double>(times[i]) / 1e6 - mPlayback.timeOrigin;
      mRecords.push_back(Data::MakeRaw(value, time));
    }
    return count;
  }

  RQ7IOChannel& mChannel;
  const Playback& mPlayback;
  const std::shared_ptr<const Calibration> mCalibration;
  std::vector<std::shared_ptr<Data>> mRecords;
};

// Until all are complete, a read fails, or the device has gone or is silent for too long. It
// doesn't pause while samples wait: the library keeps only the newest 40,000.
void ReadAll(DeviceRQ7IO& device, std::vector<ChannelReader>& readers, int timeoutMs) {
  // Limits the silence, not the whole playback: it starts again whenever a channel that still
  // lacks samples gets some.
  Deadline giveUp = Deadline::InMilliseconds(timeoutMs);
  Deadline nextReport = Deadline::In(kProgressPeriod);
  while (!std::ranges::all_of(readers, &ChannelReader::IsComplete) && !device.IsLeaving()) {
    bool hasAdvanced = false;
    for (ChannelReader& reader : readers) {
      // Noted before the read, which may complete the channel. Samples for a channel that was
      // already full don't count as progress, so a repeated playback can't put off the timeout.
      const bool wasWanting = !reader.IsComplete();
      const int count = reader.Read();
      if (count < 0) return;
      hasAdvanced |= wasWanting && count > 0;
    }
    if (nextReport.HasPassed()) {
      // The first channel stands for all of them. There is one, because the loop isn't entered
      // without readers.
      device.ReportRetrievalProgress(readers.front().Percent());
      nextReport = Deadline::In(kProgressPeriod);
    }
    if (hasAdvanced) {
      giveUp = Deadline::InMilliseconds(timeoutMs);
      continue;
    }
    if (giveUp.HasPassed() || !device.IsResponsive()) return;
    Clock::Sleep(kPollPause);
  }
}

}  // namespace

std::optional<uint32_t> CountSamples(double period, double duration, uint32_t extra) {
  // Written as negated comparisons so that NaN is refused as well.
  if (!(period > 0) || !std::isfinite(period) || !(duration >= 0)) return std::nullopt;
  double last = std::trunc(duration / period);
  // Rounds up to the sample that reaches the end. A period of 0.3 s over 1 s gives 3 whole
  // periods, which end at 0.9 s, so a fourth is added.
  if (last * period < duration) ++last;
  // The 1 is the sample at time 0: the four periods of 0.3 s make 5 samples, before any extra
  // ones.
  const double count = last + 1 + extra;
  // Checked while still a double, since converting a value out of range is undefined. An infinite
  // duration ends here too.
  if (count > std::numeric_limits<uint32_t>::max()) return std::nullopt;
  return static_cast<uint32_t>(count);
}

RawTrigger RawTrigger::From(const CollectionTrigger& trigger) {
  // A slope of 0 counts as falling.
  return {trigger.slope > 0 ? kRising : kFalling, trigger.threshold};
}

RawTrigger RawTrigger::From(const CollectionTrigger& trigger, const Sensor& sensor) {
  constexpr char kOperation[] = "PrepareOfflineCollection";
  RawTrigger raw = From(trigger);
  if (const auto unit = sensor.GetActiveConversion()) {
    // The unit conversion was applied last, so it is undone first; the calibration follows below.
    raw.threshold = unit->Unconvert(trigger.threshold);
    Log("%s, %d: unconverted threshold is %f (%f)", kOperation, __LINE__, raw.threshold,
        trigger.threshold);
  }
  const Calibration& calibration = *sensor.GetCalibration();
  const double slope = InvertibleSlope(calibration);
  // Without a usable slope the threshold stays a calibrated value, and the direction is the user's
  // own.
  if (slope == 0) return raw;
  const double reading = (raw.threshold - calibration.GetNthCoeff(0)) / slope;
  Log("%s, %d: calibrated threshold is %f (%f)", kOperation, __LINE__, reading, raw.threshold);
  // A negative slope turns the direction round. With a calibration of 2 - 4x, rising through 10
  // becomes falling through (10 - 2) / -4 = -2.
  return {trigger.slope * slope > 0 ? kRising : kFalling, reading};
}

// Goes the opposite way to From: calibration first, then the unit.
void RawTrigger::ApplyTo(CollectionTrigger& trigger, const Sensor& sensor) const {
  const Calibration& calibration = *sensor.GetCalibration();
  const double slope = InvertibleSlope(calibration);
  const double value = slope == 0 ? threshold : calibration.CalibrateVolts(threshold);
  const auto unit = sensor.GetActiveConversion();
  trigger.sensor = sensor.GetId();
  trigger.threshold = unit ? unit->Convert(value) : value;
  // Rising unless exactly one of the two is reversed. Falling through -2 under 2 - 4x gives 1
  // again, with a threshold of 2 + 8 = 10.
  trigger.slope = (direction == kFalling) == (slope < 0) ? 1 : -1;
}

// Only works out the setup and changes nothing on the device. If the trigger is disabled, or none
// of the sensors is the trigger's, the trigger channel stays empty and the threshold is the
// user's, unconverted.
RunSetup PlanRun(const DeviceRQ7IO& device, const CollectionParams& params) {
  RunSetup setup{0, params.delta, std::nullopt, RawTrigger::From(params.trigger)};
  for (const DeviceChild* channel : device.GetChildren()) {
    const auto sensor = channel->GetSensor();
    if (!sensor) continue;
    setup.channelMask |= channel->GetChannelMask();
    if (!params.trigger.enabled || sensor->GetId() != params.trigger.sensor) continue;
    device.GetInterface().TraceLog("Found Trigger Channel: %d [%d]", channel->GetChannel(),
                                   sensor->GetId());
    setup.triggerChannel = static_cast<uint8_t>(channel->GetChannel());
    setup.trigger = RawTrigger::From(params.trigger, *sensor);
  }
  return setup;
}

RunSetup SetUpRun(DeviceRQ7IO& device, const CollectionParams& params) {
  RunSetup setup = PlanRun(device, params);
  for (DeviceChild* channel : device.GetChildren()) {
    if (!channel->GetSensor()) continue;
    // A refusal is only logged, because the next call asks the device which period it really has.
    if (!device.SetPeriod(channel->GetChannel(), setup.period)) {
      Log(LogLevel::kWarning, "%s, %d: Failed to set period to %f", __func__, __LINE__,
          setup.period);
    }
    static_cast<RQ7IOChannel*>(channel)->BeginRunAtDevicesPeriod(setup.period);
    // Passes the settled period on to the next channel. If 0.1 s was asked for and the first
    // channel reports 0.125 s, the second is asked for 0.125 s.
    setup.period = channel->GetSamplePeriod();
  }
  return setup;
}

void EnableChannelsOfRun(DeviceRQ7IO& device, uint32_t channelMask) {
  for (DeviceChild* channel : device.GetChildren()) {
    // Enabling a channel may also disable others that it excludes, so among channels that exclude
    // each other the last one in the mask stays enabled.
    channel->SetChannelEnabled(channel->GetChannelMask() & channelMask);
  }
}

void ClearRetrievedData(DeviceRQ7IO& device) {
  for (DeviceChild* channel : device.GetChildren()) channel->SetRemoteData({});
}

PlaybackResult ReadPlayback(DeviceRQ7IO& device, const Playback& playback) {
  // Clears all channels, also those outside this playback, so that nothing from an earlier
  // retrieval is mixed with it.
  ClearRetrievedData(device);
  std::vector<ChannelReader> readers;
  for (DeviceChild* channel : device.GetChildren()) {
    if (channel->GetChannelMask() & playback.channelMask) {
      readers.emplace_back(*static_cast<RQ7IOChannel*>(channel), playback);
    }
  }
  ReadAll(device, readers, playback.timeoutMs);
  PlaybackResult result;
  // Has to be found out before Finish, which empties the readers. A mask that matches no channel
  // doesn't count as a whole playback.
  result.isWhole = !readers.empty() && std::ranges::all_of(readers, &ChannelReader::IsComplete);
  // An incomplete channel hands over what it has got, so the total can be above 0 when the
  // playback isn't whole.
  for (ChannelReader& reader : readers) result.total += reader.Finish();
  return result;
}

bool HandRunOver(DeviceRQ7IO& device) {
  // When the host doesn't take the run, the records are dropped so that they don't linger in the
  // channels.
  if (DeviceHost::Get()->TakeLoggedRun()) return true;
  ClearRetrievedData(device);
  return false;
}

}  // namespace qor
