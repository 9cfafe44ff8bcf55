#include "src/collection/DataCollection.h"

#include <type_traits>

#include "src/experiment/Experiment.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// Whether a record is that of the mode.
bool IsFor(const TimeGraphParams*, CollectionMode mode) {
  return mode == CollectionMode::kTimeBased;
}
bool IsFor(const EventsModeParams*, CollectionMode mode) {
  return mode == CollectionMode::kEventsWithEntry || mode == CollectionMode::kSelectedEvents;
}
bool IsFor(const DropCountingParams*, CollectionMode mode) {
  return mode == CollectionMode::kDropCounting;
}
bool IsFor(const PhotogateTimingParams*, CollectionMode mode) {
  return mode == CollectionMode::kPhotogateTiming;
}

}  // namespace

void DataCollection::SetMode(CollectionMode mode, bool save) {
  if (mMode.exchange(mode) != mode && save) SaveSettings(true);
}

template <class Params>
bool DataCollection::SetModeParams(const Params& params, bool save) {
  if (!IsFor(&params, mMode)) return false;
  {
    MutexLock lock(mParamsMutex);
    std::get<Params>(mParams) = params;
  }
  if constexpr (std::is_same_v<Params, PhotogateTimingParams>) {
    SetConstant("$__gateMotionBarWidth", params.barWidth);
    SetConstant("$__gateFlagWidth", params.flagWidth);
    SetConstant("$__pulseGateSeparation", params.gateSeparation);
    SetConstant("$__projectileValue", params.projectileValue);
  }
  return !save || SaveSettings(true);
}

template <class Params>
bool DataCollection::GetModeParams(Params& params) const {
  if (!IsFor(&params, mMode)) return false;
  MutexLock lock(mParamsMutex);
  params = std::get<Params>(mParams);
  return true;
}

template bool DataCollection::SetModeParams(const TimeGraphParams&, bool);
template bool DataCollection::SetModeParams(const EventsModeParams&, bool);
template bool DataCollection::SetModeParams(const DropCountingParams&, bool);
template bool DataCollection::SetModeParams(const PhotogateTimingParams&, bool);
template bool DataCollection::GetModeParams(TimeGraphParams&) const;
template bool DataCollection::GetModeParams(EventsModeParams&) const;
template bool DataCollection::GetModeParams(DropCountingParams&) const;
template bool DataCollection::GetModeParams(PhotogateTimingParams&) const;

void DataCollection::Reset() {
  mMode = CollectionMode::kTimeBased;
  MutexLock lock(mParamsMutex);
  mParams = {};
}

// ---- sensors

bool DataCollection::AddSensor(std::shared_ptr<Sensor> sensor) {
  MutexLock lock(mSensorsMutex);
  mSensors.push_back(std::move(sensor));
  return true;
}

bool DataCollection::RemoveSensor(std::shared_ptr<Sensor> sensor) {
  MutexLock lock(mSensorsMutex);
  const auto found = std::ranges::find(mSensors, sensor);
  if (found == mSensors.end()) return false;
  mSensors.erase(found);  // `sensor` keeps it alive past the lock
  return true;
}

std::shared_ptr<Sensor> DataCollection::GetSensorById(unsigned id) const {
  MutexLock lock(mSensorsMutex);
  const auto found = std::ranges::find(mSensors, id, &Sensor::GetId);
  return found != mSensors.end() ? *found : nullptr;
}

std::vector<std::shared_ptr<Sensor>> DataCollection::GetSensors() const {
  MutexLock lock(mSensorsMutex);
  return mSensors;
}

}  // namespace qor
