#include "src/collection/passes/TimeBasedRun.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "src/dataworld/SensorStore.h"
#include "src/devices/Data.h"
#include "src/devices/Device.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// Seconds between samples below which nothing is delivered during the run, and below which the
// trigger sensor's meter rests while the run waits.
constexpr double kFastDelta = 0.0002;
constexpr double kLiveValueDelta = 0.005;

constexpr double kOverrunSeconds = 10;

// A sensor that holds more than this beyond the duration can't go on any more.
constexpr size_t kMostSurplus = Sensor::kRingCapacity;

// How long after its last samples a sensor is still waited for at the end.
constexpr double kPatience = 2;

// How many measurements of a fast run are handed over at once.
constexpr ptrdiff_t kFastPortion = 2000;

// Times are products and sums of decimal fractions: 23 × 0.1 must still be 2.3.
constexpr double kRelativeTimeTolerance = 1e-13;
constexpr double kAbsoluteTimeTolerance = 0x1p-51;

size_t PrestoreOf(const CollectionTrigger& trigger) {
  return static_cast<size_t>(std::max(trigger.prestore, 0));
}

// The client gives the threshold in the unit that it shows; measurements are in the base unit.
CollectionTrigger InBaseUnit(CollectionTrigger trigger, const SensorList& sensors) {
  if (!trigger.enabled) return trigger;
  const auto sensor = std::ranges::find(sensors, trigger.sensor, &Sensor::GetId);
  if (sensor == sensors.end()) {
    Log("Failed to locate sensor for triggering, may produce incorrect results");
    return trigger;
  }
  const auto base = (*sensor)->GetBaseConversion();
  const auto active = (*sensor)->GetActiveConversion();
  if (base && active && base != active) trigger.threshold = active->Unconvert(trigger.threshold);
  return trigger;
}

bool Crosses(const CollectionTrigger& trigger, double previous, double value) {
  if (trigger.slope > 0) return previous < trigger.threshold && trigger.threshold <= value;
  if (trigger.slope < 0) return previous > trigger.threshold && trigger.threshold >= value;
  return false;
}

// A device that has recorded a run may hand over all of one sensor before it begins with that of
// the trigger, so none of it is old.
void Remember(Sensor& sensor, std::span<const std::shared_ptr<Data>> batch) {
  SensorBackBuffer& history = sensor.GetBackBuffer();
  if (const auto device = sensor.GetDevice(); device && device->IsRecordingFiniteRun())
    history.MakeRoomFor(batch.size());
  history.Write(batch.data(), batch.size());
}

// The entries of the sensor's back buffer from `first` to before `end`.
Measurements Recall(Sensor& sensor, size_t first, size_t end) {
  Measurements measurements;
  for (size_t i = first; i < end; ++i) measurements.push_back(sensor.GetBackBuffer()[i]);
  return measurements;
}

size_t StepBack(size_t index, size_t steps) {
  return index - std::min(index, steps);
}

}  // namespace

size_t TimeBasedRun::HistoryFor(const CollectionTrigger& trigger) {
  return trigger.enabled ? 2 * PrestoreOf(trigger) + 5000 : 0;
}

TimeBasedRun::TimeBasedRun(const TimeGraphParams& params, const SensorList& sensors)
    : mStartTime(Clock::Seconds()),
      mIsFast(params.delta < kFastDelta),
      mTrigger(InBaseUnit(params.triggering, sensors)),
      mPrestore(PrestoreOf(mTrigger)),
      mParams(params),
      mTriggered(!mTrigger.enabled) {
  // What a device that didn't start holds is from an earlier run.
  for (const auto& sensor : sensors)
    mProgress[sensor] = {.phase = !sensor->IsCollecting() ? Phase::kFinished
                                  : mTriggered            ? Phase::kLive
                                                          : Phase::kWaiting,
                         .lastHeard = mStartTime};
}

void TimeBasedRun::Collect(Pass& pass, const TimeGraphParams& params) {
  pass.delegate.EnableUpdateCaching();
  const bool isExtended = params.duration > mParams.duration;
  mParams = params;
  if (isExtended) GoOn(pass);
  for (const auto& [sensor, progress] : mProgress)
    if (progress.phase != Phase::kFinished && std::ranges::count(pass.sensors, sensor) == 0)
      TakeLast(pass, sensor);
  for (const auto& sensor : pass.sensors) {
    if (!sensor->IsCollecting()) {
      TakeLast(pass, sensor);
      continue;
    }
    const Batch batch = pass.Drain(*sensor);
    if (batch.empty()) {
      Take(pass, sensor, batch);  // what it has brought before the trigger may be all
      continue;
    }
    Progress& progress = mProgress[sensor];
    progress.lastHeard = Clock::Seconds();
    if (progress.phase < Phase::kComplete) mLastProgress = progress.lastHeard;
    Take(pass, sensor, batch);
    if (IsXJ()) Pass::ShowLive(sensor, batch.front());
  }

  // A sensor that has left the list is not waited for.
  const auto isFinished = [this](const auto& sensor) {
    return mProgress[sensor].phase >= Phase::kComplete;
  };
  if (std::ranges::all_of(pass.sensors, isFinished) && !std::exchange(mCompletionReported, true))
    pass.delegate.OnCompleteCollection();
}

void TimeBasedRun::EndLive() {
  for (auto& [sensor, progress] : mProgress) {
    const auto device = sensor->GetDevice();
    if (progress.phase == Phase::kLive && device && !device->IsRecordingFiniteRun())
      progress.phase = Phase::kFinished;
  }
}

void TimeBasedRun::End() {
  mCompletionReported = true;
  double end = -std::numeric_limits<double>::infinity();
  for (const auto& [sensor, progress] : mProgress) end = std::max(end, progress.lastTime);
  mEnd = end;
}

bool TimeBasedRun::AwaitsSamples() const {
  return std::ranges::any_of(mProgress, [this](const auto& entry) {
    const auto& [sensor, progress] = entry;
    if (progress.phase != Phase::kLive && progress.phase != Phase::kCatchUp) return false;
    const double period = SamplePeriodOf(*sensor, mParams.delta);
    return std::isfinite(mEnd) && Locate(progress.lastTime + period, mEnd) != Position::kAfter &&
           Clock::Seconds() < progress.lastHeard + period + kPatience;
  });
}

// With what the sensors have brought since they were complete.
void TimeBasedRun::GoOn(Pass& pass) {
  for (auto& [sensor, progress] : mProgress) {
    if (progress.phase != Phase::kComplete) continue;
    progress.phase = Phase::kLive;
    mCompletionReported = false;
    Take(pass, sensor, std::exchange(progress.surplus, {}));
  }
}

// What a sensor that no longer collects has left behind.
void TimeBasedRun::TakeLast(Pass& pass, const std::shared_ptr<Sensor>& sensor) {
  Take(pass, sensor, pass.Drain(*sensor));
  mProgress[sensor].phase = Phase::kFinished;
}

void TimeBasedRun::Take(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch) {
  Progress& progress = mProgress[sensor];
  if (batch.empty() && progress.phase != Phase::kCatchUp) return;
  switch (progress.phase) {
    case Phase::kWaiting:
      if (const auto index = FindTrigger(pass, sensor, batch)) {
        // The others give as many, or rows would lack the trigger sensor's value.
        mPrestore = std::min(mPrestore, sensor->GetBackBuffer().GetCount() + *index);
        Trigger(pass, *batch[*index]);
        GoLive(pass, sensor, batch, *index);
      } else {
        Remember(*sensor, batch);
      }
      break;
    case Phase::kCatchUp:
      CatchUp(pass, sensor, batch);
      break;
    case Phase::kLive:
      DeliverUntilEnd(pass, sensor, batch);
      break;
    case Phase::kComplete:
      progress.surplus.insert(progress.surplus.end(), batch.begin(), batch.end());
      if (progress.surplus.size() <= kMostSurplus) break;
      progress.phase = Phase::kFinished;
      progress.surplus.clear();
      break;
    case Phase::kFinished:
      break;
  }
}

// Where in the batch the trigger fires, if this is its sensor. It can't before the prestore is
// full.
std::optional<size_t> TimeBasedRun::FindTrigger(Pass& pass, const std::shared_ptr<Sensor>& sensor,
                                                Batch batch) {
  if (mTriggered || sensor->GetId() != mTrigger.sensor) return std::nullopt;
  if (mParams.delta >= kLiveValueDelta) Pass::ShowLive(sensor, batch.front());

  const SensorBackBuffer& history = sensor->GetBackBuffer();
  const size_t held = history.GetCount();
  size_t index = 0;
  if (!mPrestoreReached) {
    if (held + batch.size() < mPrestore) return std::nullopt;
    mPrestoreReached = true;
    pass.delegate.OnPrestoreReached();
    index = StepBack(mPrestore, held + 1);
  }
  double previous = ValueOf(index > 0  ? *batch[index - 1]
                            : held > 0 ? *history[held - 1]
                                       : *batch.front());
  for (; index < batch.size(); ++index) {
    const double value = ValueOf(*batch[index]);
    if (Crosses(mTrigger, std::exchange(previous, value), value)) return index;
  }
  return std::nullopt;
}

void TimeBasedRun::Trigger(Pass& pass, const Data& measurement) {
  mTriggered = true;
  mTriggerTime = measurement.time;
  for (auto& [sensor, progress] : mProgress)
    if (progress.phase != Phase::kFinished) progress.phase = Phase::kCatchUp;
  pass.delegate.OnTriggerReached();
}

// The moment of the trigger lies in what the sensor has measured before, in the batch, or ahead.
void TimeBasedRun::CatchUp(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch) {
  const auto isReached = [this](const std::shared_ptr<Data>& measurement) {
    return Locate(measurement->time, mTriggerTime) != Position::kBefore;
  };
  const SensorBackBuffer& history = sensor->GetBackBuffer();
  const size_t held = history.GetCount();
  size_t first = 0;
  while (first < held && !isReached(history[first])) ++first;

  if (first < held) {
    mProgress[sensor].phase = Phase::kLive;
    DeliverUntilEnd(pass, sensor, Recall(*sensor, StepBack(first, mPrestore), held));
    Take(pass, sensor, batch);
  } else if (const auto found = std::ranges::find_if(batch, isReached); found != batch.end()) {
    GoLive(pass, sensor, batch, static_cast<size_t>(found - batch.begin()));
  } else {
    Remember(*sensor, batch);
  }
}

// Delivers the prestore before `batch[first]`, and the batch from there on.
void TimeBasedRun::GoLive(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch,
                          size_t first) {
  mProgress[sensor].phase = Phase::kLive;
  const size_t held = sensor->GetBackBuffer().GetCount();
  if (first < mPrestore && held > 0)
    Deliver(pass, sensor, Recall(*sensor, StepBack(held, mPrestore - first), held));
  DeliverUntilEnd(pass, sensor, batch.subspan(StepBack(first, mPrestore)));
}

void TimeBasedRun::DeliverUntilEnd(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch) {
  for (size_t i = 0; i < batch.size(); ++i) {
    const Position position = LocateByEnd(*batch[i]);
    if (position == Position::kBefore) continue;
    const size_t end = position == Position::kAt ? i + 1 : i;
    mProgress[sensor].phase = Phase::kComplete;
    Take(pass, sensor, batch.subspan(end));
    batch = batch.first(end);
    break;
  }
  Deliver(pass, sensor, batch);
}

void TimeBasedRun::Deliver(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch) {
  if (batch.empty()) return;
  mProgress[sensor].lastTime = batch.back()->time;
  // Others read the records too, so the trigger's time is taken off copies.
  Measurements shifted;
  if (mTriggerTime != 0) {
    shifted.reserve(batch.size());
    for (const auto& measurement : batch)
      shifted.emplace_back(std::make_shared<Data>(*measurement))->time -= mTriggerTime;
    batch = shifted;
  }
  if (mIsFast) {
    for (const auto& measurement : batch) mFastData[sensor].push_back(measurement);
  } else {
    pass.delegate.OnSensorData(sensor, batch.data(), static_cast<int>(batch.size()));
  }
}

TimeBasedRun::Position TimeBasedRun::Locate(double time, double moment) {
  const double tolerance = kAbsoluteTimeTolerance + kRelativeTimeTolerance * std::abs(time);
  if (std::abs(time - moment) < tolerance) return Position::kAt;
  return time > moment ? Position::kAfter : Position::kBefore;
}

TimeBasedRun::Position TimeBasedRun::LocateByEnd(const Data& measurement) const {
  const double end = mParams.continuous ? mEnd : std::min(mEnd, mTriggerTime + mParams.duration);
  return Locate(measurement.time, end);
}

bool TimeBasedRun::HasOverrun(const TimeGraphParams& params) const {
  if (params.continuous || !params.stopAtDuration || !mTriggered) return false;
  const double now = Clock::Seconds(), elapsed = now - mStartTime - mTriggerTime;
  // A device that has recorded the run may take longer than that to hand it over.
  if (!(std::min(elapsed - params.duration, now - mLastProgress) > kOverrunSeconds)) return false;
  Log("data collection duration elapsed by more than 10 seconds, stopping collection");
  Log("duration %.2f triggerTime %.2f time Elapsed %.2f", params.duration, mTriggerTime, elapsed);
  return true;
}

// The sensors take turns, oldest first: a time that only a later one has moves all rows behind it.
void TimeBasedRun::DeliverFastData(DataCollectionDelegate& delegate) {
  const auto nextTime = [](const auto& entry) { return entry.second.front()->time; };
  delegate.EnableUpdateCaching();
  while (!mFastData.empty()) {
    const auto oldest = std::ranges::min_element(mFastData, {}, nextTime);
    auto& [sensor, gathered] = *oldest;
    const auto end = gathered.begin() + std::min(std::ssize(gathered), kFastPortion);
    delegate.OnSensorFastData(sensor, {gathered.begin(), end});
    gathered.erase(gathered.begin(), end);
    if (gathered.empty()) mFastData.erase(oldest);
  }
}

}  // namespace qor
