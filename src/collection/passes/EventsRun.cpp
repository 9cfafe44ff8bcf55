#include "src/collection/passes/EventsRun.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "src/dataworld/SensorStore.h"
#include "src/devices/Data.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// From this period on a pass may find nothing new, and a keep makes do with the latest measurement.
constexpr double kSlowPeriod = 0.5;

// A measurement this many periods before a moment is near enough to stand for it.
constexpr double kMatchWindow = 1.5;

int IdOf(const Sensor& sensor) {
  return static_cast<int>(sensor.GetId());
}

}  // namespace

double EventsRun::SlowestPeriod(double delta, const SensorList& sensors) {
  for (const auto& sensor : sensors) {
    const double period = SamplePeriodOf(*sensor, delta);
    if (!(period > delta)) continue;
    delta = period;
    Log("One of the sensors is going slower than we thought so adjust the time we are looking for "
        "events to: %f",
        period);
  }
  return delta;
}

EventsRun::EventsRun(double period) : mStartTime(Clock::Seconds()), mPeriod(period) {}

void EventsRun::Collect(Pass& pass, PendingKeep& keep) {
  const auto request = keep.Get();
  if (request && std::exchange(mRequestNumber, request->number) != request->number) {
    mAccumulations.clear();
    mKeptValues.clear();
  }
  const bool accumulates = request && request->accumulate > 0;
  const bool isWindowOver = request && Clock::Seconds() >= request->time + request->accumulate;

  for (const auto& sensor : pass.sensors) {
    auto batch = pass.Drain(*sensor);
    std::shared_ptr<Data> latest;
    if (request && (!accumulates || isWindowOver) && batch.empty() && mPeriod >= kSlowPeriod) {
      latest = sensor->GetLatestMeasurement();
      if (latest) batch = {&latest, 1};
    }
    if (batch.empty()) continue;
    if (request && !mKeptValues.contains(IdOf(*sensor))) Serve(*request, sensor, batch);
    if (!accumulates) Pass::ShowLive(sensor, batch.front());
  }
  if (!request) return;

  const auto isKept = [this](const auto& sensor) { return mKeptValues.contains(IdOf(*sensor)); };
  const bool isOver =
      std::ranges::all_of(pass.sensors, isKept) || Clock::Seconds() > request->deadline;
  if (isOver && keep.Finish(request->number)) pass.delegate.OnKeepDataReady(mKeptValues);
}

void EventsRun::Serve(const KeepRequest& request, const std::shared_ptr<Sensor>& sensor,
                      std::span<const std::shared_ptr<Data>> batch) {
  const double keepTime = request.time - mStartTime;
  const double target = keepTime + request.accumulate;
  const auto match = std::ranges::find_if(batch, [&](const auto& measurement) {
    return target - measurement->time < kMatchWindow * mPeriod;
  });
  if (request.accumulate == 0) {
    if (match != batch.end()) mKeptValues[IdOf(*sensor)] = *match;
    return;
  }

  Accumulation& accumulation = mAccumulations[IdOf(*sensor)];
  const int countBefore = accumulation.count;
  for (const auto& measurement : std::span(batch.begin(), match)) {
    const double value = ValueOf(*measurement);
    if (!(measurement->time >= keepTime) || std::isnan(value)) continue;
    accumulation.sum += value;
    ++accumulation.count;
  }
  const auto result = accumulation.Result(request.average);
  if (accumulation.count > countBefore) Pass::ShowLive(sensor, result);
  if (match == batch.end()) return;
  // Readings that are slower than the window may leave it empty.
  mKeptValues[IdOf(*sensor)] = accumulation.count > 0 ? result : *match;
}

std::shared_ptr<Data> EventsRun::Accumulation::Result(bool average) const {
  auto result = std::make_shared<Data>();
  result->kind = Data::kCalibrated;
  result->calibratedValue = static_cast<double>(average && count > 0 ? sum / count : sum);
  return result;
}

}  // namespace qor
