#include "src/collection/passes/TimeBasedRun.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "src/dataworld/SensorStore.h"
#include "src/devices/Data.h"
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

void Remember(Sensor& sensor, std::span<const std::shared_ptr<Data>> batch) {
  sensor.GetBackBuffer().Write(batch.data(), batch.size());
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
      mTriggered(!mTrigger.enabled) {
  for (const auto& sensor : sensors) mPhases[sensor] = mTriggered ? Phase::kLive : Phase::kWaiting;
}

void TimeBasedRun::Collect(Pass& pass, const TimeGraphParams& params) {
  mParams = params;
  pass.delegate.EnableUpdateCaching();
  for (const auto& sensor : pass.sensors) {
    if (!sensor->IsCollecting()) {
      mPhases[sensor] = Phase::kFinished;
      continue;
    }
    const Batch batch = pass.Drain(*sensor);
    if (batch.empty()) continue;
    if (mPhases[sensor] != Phase::kFinished) mLastProgress = Clock::Seconds();
    Take(pass, sensor, batch);
    if (IsXJ()) Pass::ShowLive(sensor, batch.front());
  }

  // A sensor that has left the list is not waited for.
  const auto isFinished = [this](const auto& sensor) {
    return mPhases[sensor] == Phase::kFinished;
  };
  if (std::ranges::all_of(pass.sensors, isFinished) && !std::exchange(mCompletionReported, true))
    pass.delegate.OnCompleteCollection();
}

void TimeBasedRun::Take(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch) {
  switch (mPhases[sensor]) {
    case Phase::kWaiting:
      if (const auto index = FindTrigger(pass, sensor, batch)) {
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
      DeliverUntilDuration(pass, sensor, batch);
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
  double previous = ValueOf(held > 0 ? *history[held - 1] : *batch.front());
  size_t index = 0;
  if (!mPrestoreReached) {
    if (held + batch.size() < mPrestore) return std::nullopt;
    mPrestoreReached = true;
    pass.delegate.OnPrestoreReached();
    index = StepBack(mPrestore, held + 1);
  }
  for (; index < batch.size(); ++index) {
    const double value = ValueOf(*batch[index]);
    if (Crosses(mTrigger, std::exchange(previous, value), value)) return index;
  }
  return std::nullopt;
}

void TimeBasedRun::Trigger(Pass& pass, const Data& measurement) {
  mTriggered = true;
  mTriggerTime = measurement.time;
  for (const auto& sensor : pass.sensors) mPhases[sensor] = Phase::kCatchUp;
  pass.delegate.OnTriggerReached();
}

// The moment of the trigger lies in what the sensor has measured before, in the batch, or ahead.
void TimeBasedRun::CatchUp(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch) {
  const auto isReached = [this](const std::shared_ptr<Data>& measurement) {
    return Locate(*measurement, mTriggerTime) != Position::kBefore;
  };
  const SensorBackBuffer& history = sensor->GetBackBuffer();
  const size_t held = history.GetCount();
  size_t first = 0;
  while (first < held && !isReached(history[first])) ++first;

  if (first < held) {
    size_t end = first;
    while (end < held && LocateByDuration(*history[end]) == Position::kBefore) ++end;
    Deliver(pass, sensor, Recall(*sensor, StepBack(first, mPrestore + 1), end));
    mPhases[sensor] = end < held ? Phase::kFinished : Phase::kLive;
    if (end == held) DeliverUntilDuration(pass, sensor, batch);
  } else if (const auto found = std::ranges::find_if(batch, isReached); found != batch.end()) {
    GoLive(pass, sensor, batch, static_cast<size_t>(found - batch.begin()));
  } else {
    Remember(*sensor, batch);
  }
}

// Delivers the prestore before `batch[first]`, and the batch from there on.
void TimeBasedRun::GoLive(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch,
                          size_t first) {
  mPhases[sensor] = Phase::kLive;
  const size_t held = sensor->GetBackBuffer().GetCount();
  if (first < mPrestore && held > 0)
    Deliver(pass, sensor, Recall(*sensor, StepBack(held, mPrestore - first), held));
  DeliverUntilDuration(pass, sensor, batch.subspan(StepBack(first, mPrestore)));
}

void TimeBasedRun::DeliverUntilDuration(Pass& pass, const std::shared_ptr<Sensor>& sensor,
                                        Batch batch) {
  for (size_t i = 0; i < batch.size(); ++i) {
    const Position position = LocateByDuration(*batch[i]);
    if (position == Position::kBefore) continue;
    batch = batch.first(position == Position::kAt ? i + 1 : i);
    mPhases[sensor] = Phase::kFinished;
    break;
  }
  Deliver(pass, sensor, batch);
}

void TimeBasedRun::Deliver(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch) {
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

TimeBasedRun::Position TimeBasedRun::Locate(const Data& measurement, double moment) {
  const double tolerance =
      kAbsoluteTimeTolerance + kRelativeTimeTolerance * std::abs(measurement.time);
  if (std::abs(measurement.time - moment) < tolerance) return Position::kAt;
  return measurement.time > moment ? Position::kAfter : Position::kBefore;
}

TimeBasedRun::Position TimeBasedRun::LocateByDuration(const Data& measurement) const {
  if (mParams.continuous) return Position::kBefore;
  return Locate(measurement, mTriggerTime + mParams.duration);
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
