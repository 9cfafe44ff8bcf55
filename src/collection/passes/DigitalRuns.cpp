#include "src/collection/passes/DigitalRuns.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "src/devices/Data.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

using SensorData = DataCollectionDelegate::SensorData;

// In sample periods: how near a partner's measurement must be, and how long a drop waits for it.
constexpr double kMatchWindow = 1.5;
constexpr double kPatience = 100;

// The same in seconds, once the run has been stopped.
constexpr double kLastPatience = 1;

// A pass ends even when drops come faster than they are stored.
constexpr int kMaxDropsInPass = 1000;

// The sensors whose measurements make rows, and the others.
struct Roles {
  SensorList sources;
  SensorList partners;
};

Roles RolesOf(const SensorList& sensors, SensorDataMode sourceMode) {
  Roles roles;
  for (const auto& sensor : sensors)
    (sensor->GetDataMode() == sourceMode ? roles.sources : roles.partners).push_back(sensor);
  return roles;
}

void FeedHistory(Pass& pass, const SensorList& partners) {
  for (const auto& sensor : partners) {
    const auto batch = pass.Drain(*sensor);
    if (batch.empty()) continue;
    sensor->GetBackBuffer().Write(batch.data(), batch.size());
    Pass::ShowLive(sensor, batch.front());
  }
}

enum class Prefer { kOldest, kNewest };

// A remembered measurement of the partner near that time; null when there is none.
std::shared_ptr<Data> FindNear(Sensor& partner, double time, double delta, Prefer prefer) {
  const SensorBackBuffer& history = partner.GetBackBuffer();
  const size_t held = history.GetCount();
  const double window = kMatchWindow * SamplePeriodOf(partner, delta);
  for (size_t i = 0; i < held; ++i) {
    const auto& measurement = history[prefer == Prefer::kOldest ? i : held - 1 - i];
    if (std::abs(measurement->time - time) < window) return measurement;
  }
  return nullptr;
}

}  // namespace

void DropCountingRun::Collect(Pass& pass, const DropCountingParams& params) {
  const Roles roles = RolesOf(pass.sensors, SensorDataMode::kDrop);
  FeedHistory(pass, roles.partners);
  // One that has left may still have drops that wait.
  if (!roles.sources.empty()) mCounter = roles.sources.back();
  if (!mCounter) return;

  for (int i = 0; i < kMaxDropsInPass && (mDrop || TakeDrop(*mCounter, params.delta)); ++i) {
    if (!FindPartners(roles.partners, params.delta)) {
      if (!(Clock::Seconds() > std::min(mDrop->deadline, mEnd))) return;
      Log("We gave up looking for data to match the Drop at %f", mDrop->measurement->time);
    }
    const Drop drop = *std::exchange(mDrop, std::nullopt);
    pass.delegate.OnDropCountingData(mCounter, drop.measurement, drop.partners);
  }
}

void DropCountingRun::End() {
  mEnd = Clock::Seconds() + kLastPatience;
}

bool DropCountingRun::IsWaiting() const {
  return mDrop || (mCounter && mCounter->GetBuffer().GetCount() > 0);
}

bool DropCountingRun::TakeDrop(Sensor& counter, double delta) {
  Measurements taken;
  if (counter.GetBuffer().Read(taken, 1, true, true) == 0) return false;
  const double time = taken.front()->time;
  // It has waited since it fell, also for the drops before it: a silent partner would otherwise
  // hold the table up ever longer.
  mStart = std::min(mStart, Clock::Seconds() - time);
  mDrop = {taken.front(), mStart + time + std::trunc(kPatience * delta), {}};
  Log("Got a new Drop to look for %f (Delta: %f)", time, delta);
  return true;
}

// Whether all have a measurement now. What was found earlier stays.
bool DropCountingRun::FindPartners(const SensorList& partners, double delta) {
  bool complete = true;
  for (const auto& partner : partners) {
    auto entry = std::ranges::find(mDrop->partners, partner, &SensorData::first);
    if (entry == mDrop->partners.end()) entry = mDrop->partners.insert(entry, {partner, nullptr});
    if (!entry->second)
      entry->second = FindNear(*partner, mDrop->measurement->time, delta, Prefer::kOldest);
    if (!entry->second) complete = false;
  }
  return complete;
}

PhotogateRun::PhotogateRun(const PhotogateTimingParams& params, const SensorList& sensors)
    : mEventsWanted(params.numEvents) {
  const bool countsForEachGate = params.subMode == PhotogateTimingParams::kMotion ||
                                 params.subMode == PhotogateTimingParams::kGate;
  if (mEventsWanted > 0 && countsForEachGate)
    mEventsWanted *= std::ssize(RolesOf(sensors, SensorDataMode::kGate).sources);
}

void PhotogateRun::Collect(Pass& pass, const PhotogateTimingParams& params) {
  const Roles roles = RolesOf(pass.sensors, SensorDataMode::kGate);
  FeedHistory(pass, roles.partners);

  std::vector<std::pair<std::shared_ptr<Sensor>, Measurements>> gates;
  double earliest = std::numeric_limits<double>::max();
  for (const auto& gate : roles.sources) {
    const auto events = pass.Drain(*gate);
    if (events.empty()) continue;
    earliest = std::min(earliest, events.front()->time);
    gates.emplace_back(gate, Measurements(events.begin(), events.end()));
  }
  if (mEventsCounted == 0) mFirstEventTime = earliest;

  const bool isLimited = mEventsWanted >= 0 && params.endAfterTrial && !params.keepCollecting;
  for (const auto& [gate, events] : gates) {
    for (const auto& event : events) {
      Log("Got a new event to look for %f (Delta: %f)", event->time, params.delta);
      if (!isLimited || mEventsCounted < mEventsWanted)
        Deliver(pass, gate, *event, roles.partners, params.delta);
      ++mEventsCounted;
      if (isLimited && mEventsCounted >= mEventsWanted && !std::exchange(mCompletionReported, true))
        pass.delegate.OnCompleteCollection();
    }
  }
}

void PhotogateRun::Deliver(Pass& pass, const std::shared_ptr<Sensor>& gate, const Data& event,
                           const SensorList& partners, double delta) const {
  std::vector<SensorData> others;
  for (const auto& partner : partners)
    others.emplace_back(partner, FindNear(*partner, event.time, delta, Prefer::kNewest));
  if (std::ranges::find(others, nullptr, &SensorData::second) != others.end())
    Log("We gave up looking for data to match the event at %f", event.time);

  // Others read the record too, so the time is changed in a copy.
  const auto shifted = std::make_shared<Data>(event);
  shifted->time -= mFirstEventTime;
  pass.delegate.OnDigitalEventData(gate, shifted, others);
}

}  // namespace qor
