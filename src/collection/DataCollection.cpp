#include "src/collection/DataCollection.h"

#include <algorithm>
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

DataCollection::DataCollection(Experiment& experiment)
    : mExperiment(experiment), mSensors(std::make_shared<SensorList>()) {}

DataCollection::~DataCollection() = default;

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

std::shared_ptr<const DataCollection::SensorList> DataCollection::Sensors() const {
  MutexLock lock(mSensorsMutex);
  return mSensors;
}

bool DataCollection::AddSensor(std::shared_ptr<Sensor> sensor) {
  MutexLock lock(mSensorsMutex);
  auto sensors = std::make_shared<SensorList>(*mSensors);
  sensors->push_back(std::move(sensor));
  mSensors = std::move(sensors);
  return true;
}

bool DataCollection::RemoveSensor(std::shared_ptr<Sensor> sensor) {
  MutexLock lock(mSensorsMutex);
  auto sensors = std::make_shared<SensorList>(*mSensors);
  const auto found = std::ranges::find(*sensors, sensor);
  if (found == sensors->end()) return false;
  sensors->erase(found);  // `sensor` keeps it alive past the lock
  mSensors = std::move(sensors);
  return true;
}

std::shared_ptr<Sensor> DataCollection::GetSensorById(unsigned id) const {
  const auto sensors = Sensors();
  const auto found = std::ranges::find(*sensors, id, &Sensor::GetId);
  return found != sensors->end() ? *found : nullptr;
}

}  // namespace qor
