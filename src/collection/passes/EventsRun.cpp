/*
 * Answers keeps while the meters run. Each pass drains every sensor and, while a request is
 * pending, looks for one value per sensor in mKeptValues: a single near measurement, or a sum or
 * average gathered over several passes. When all sensors have one, or the deadline is over, the
 * values go to the delegate. Requests are timed by Clock::Seconds but measurements from the start
 * of the run, so mStartTime is taken off before they are compared.
 */
#include "src/collection/passes/EventsRun.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "src/dataworld/SensorStore.h"
#include "src/devices/Data.h"
#include "src/devices/DeviceChild.h"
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
    // The raised delta is the floor for the next sensor, so the largest period wins: from 0.1,
    // with devices at 0.5 and 0.2, it becomes 0.5 and stays there.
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
  // A new number means that the work so far belongs to an earlier, perhaps cancelled, request.
  // PendingKeep numbers from 1, so the first request differs from the initial 0 too.
  if (request && std::exchange(mRequestNumber, request->number) != request->number) {
    mAccumulations.clear();
    mKeptValues.clear();
  }
  const bool accumulates = request && request->accumulate > 0;
  const bool isWindowOver = request && Clock::Seconds() >= request->time + request->accumulate;

  for (const auto& sensor : pass.sensors) {
    auto batch = pass.Drain(*sensor);
    // Declared outside the branch because the batch may point at it until the end of this turn of
    // the loop.
    std::shared_ptr<Data> latest;
    if (request && (!accumulates || isWindowOver) && batch.empty() && mPeriod >= kSlowPeriod) {
      latest = sensor->GetLatestMeasurement();
      if (latest) batch = {&latest, 1};
    }
    if (batch.empty()) continue;
    // A sensor that has its value is still drained, but the value isn't replaced.
    if (request && !mKeptValues.contains(IdOf(*sensor))) Serve(*request, sensor, batch);
    if (!accumulates) Pass::ShowLive(sensor, batch.front());
  }
  if (!request) return;

  // Past the deadline, unfinished accumulations are used as they are; try_emplace spares values
  // already kept. A sensor that brought nothing is missing from the map.
  const bool isLate = Clock::Seconds() > request->deadline;
  if (isLate) {
    for (const auto& [sensorId, accumulation] : mAccumulations)
      if (accumulation.count > 0)
        mKeptValues.try_emplace(sensorId, accumulation.Result(request->average));
  }
  const auto isKept = [this](const auto& sensor) { return mKeptValues.contains(IdOf(*sensor)); };
  // Finish must come last, as it ends the request. It fails if the request was cancelled since
  // Get, and then nothing is reported.
  if ((isLate || std::ranges::all_of(pass.sensors, isKept)) && keep.Finish(request->number))
    pass.delegate.OnKeepDataReady(mKeptValues);
}

void EventsRun::Serve(const KeepRequest& request, const std::shared_ptr<Sensor>& sensor,
                      std::span<const std::shared_ptr<Data>> batch) {
  const double keepTime = request.time - mStartTime;
  if (request.accumulate > 0) {
    Accumulate(request, sensor, batch);
    return;
  }
  // Takes the oldest measurement that is near enough; later ones than the keep pass as well. With
  // a period of 0.5 and a keep at 10, of 9.0, 9.5 and 10.0 it picks 9.5, as 9.0 is more than 0.75
  // away.
  const auto match = std::ranges::find_if(batch, [&](const auto& measurement) {
    return keepTime - measurement->time < kMatchWindow * mPeriod;
  });
  if (match != batch.end()) mKeptValues[IdOf(*sensor)] = *match;
}

// Every reading of the time that was asked for counts: of pulses, a part would be too few.
void EventsRun::Accumulate(const KeepRequest& request, const std::shared_ptr<Sensor>& sensor,
                           std::span<const std::shared_ptr<Data>> batch) {
  const double start = request.time - mStartTime;
  const double end = start + request.accumulate;
  const auto channel = sensor->GetChannel();
  const double period = channel ? channel->GetSamplePeriod() : mPeriod;

  Accumulation& accumulation = mAccumulations[IdOf(*sensor)];
  const int countBefore = accumulation.count;
  std::shared_ptr<Data> last;  // behind which none is due before the end
  for (const auto& measurement : batch) {
    const double time = measurement->time;
    const double value = ValueOf(*measurement);
    // The latest measurement may come a second time.
    if (time >= start && time < end && time > accumulation.latest && !std::isnan(value)) {
      accumulation.sum += value;
      accumulation.latest = time;
      ++accumulation.count;
    }
    // Another reading is due before the end. With the end at 12 and a period of 0.5, 11.0 goes on,
    // while 11.5 closes the window: the next would come at 12.0, which no longer counts.
    if (end - time > period) continue;
    last = measurement;
    break;
  }
  const auto result = accumulation.Result(request.average);
  if (accumulation.count > countBefore) Pass::ShowLive(sensor, result);
  // Readings that are slower than the window may leave it empty.
  if (last) mKeptValues[IdOf(*sensor)] = accumulation.count > 0 ? result : last;
}

std::shared_ptr<Data> EventsRun::Accumulation::Result(bool average) const {
  auto result = std::make_shared<Data>();
  result->kind = Data::kCalibrated;
  // Without readings the sum of 0 is returned, which avoids a division by zero.
  result->calibratedValue = static_cast<double>(average && count > 0 ? sum / count : sum);
  return result;
}

}  // namespace qor
