// The mode and the parameters that suit the sensors.

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

#include "src/collection/DataCollectionController.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/devices/Device.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

using SensorSpan = std::span<const std::shared_ptr<Sensor>>;

// Auto ids of the channels of gates that ask for something special.
constexpr int kProjectileLaunchers[] = {511, 9};
constexpr int kGateTimers[] = {496, 543};
constexpr int kTimedOnDevice[] = {514, 540, 544, 545};  // they deliver results, not events

constexpr char kOperation[] = "RecomputeCollectionParams";

bool Has(const Sensor& sensor, std::span<const int> autoIds) {
  return std::ranges::count(autoIds, sensor.GetAutoId()) > 0;
}

// What the sensors say about the kind of a run.
struct Survey {
  explicit Survey(SensorSpan sensors) {
    for (const auto& sensor : sensors) {
      hasDrops = sensor->GetDataMode() == SensorDataMode::kDrop;
      if (hasDrops) break;
      if (sensor->GetDataMode() == SensorDataMode::kGate) {
        ++gates;
        hasLauncher |= Has(*sensor, kProjectileLaunchers);
      }
      hasChromatograph |= sensor->IsGCDevice();
      hasGateTimer |= Has(*sensor, kGateTimers);
      isTimedOnDevice |= Has(*sensor, kTimedOnDevice);
    }
  }

  // Whether there is the sensor that makes the mode's rows.
  bool CanFill(CollectionMode mode) const {
    return mode == CollectionMode::kDropCounting      ? hasDrops
           : mode == CollectionMode::kPhotogateTiming ? gates > 0
                                                      : true;
  }

  PhotogateTimingParams GetPhotogateParams() const {
    PhotogateTimingParams params;
    if (hasLauncher) {
      params.subMode = PhotogateTimingParams::kProjectile;
      params.numEvents = 4;
    } else if (hasGateTimer) {
      params.subMode = PhotogateTimingParams::kGate;
    } else if (gates == 1) {
      params.subMode = PhotogateTimingParams::kMotion;
      params.numEvents = 16;
    } else {
      params.subMode = PhotogateTimingParams::kPulse;
    }
    return params;
  }

  int gates = 0;
  bool hasLauncher = false;
  bool hasGateTimer = false;
  bool isTimedOnDevice = false;
  bool hasDrops = false;
  bool hasChromatograph = false;
};

// Whether the settings have changed.
bool ChooseMode(DataCollection& collection, const Survey& survey, bool keepsGateSettings) {
  const CollectionMode mode = collection.GetMode();
  const bool changes = survey.hasDrops ? mode != CollectionMode::kDropCounting
                                       : survey.isTimedOnDevice || !survey.CanFill(mode);
  if (changes)
    collection.SetMode(survey.hasDrops ? CollectionMode::kDropCounting : CollectionMode::kTimeBased,
                       true);
  if (survey.gates == 0 || survey.isTimedOnDevice) return changes;
  collection.SetMode(CollectionMode::kPhotogateTiming, true);
  if (!keepsGateSettings || collection.ParamsOf<PhotogateTimingParams>().subMode == 0)
    collection.SetModeParams(survey.GetPhotogateParams(), true);
  return true;
}

// The quickest sensor sets the pace, unless there is a motion detector: echoes take their time.
void TakeTypicalTimes(TimeGraphParams& params, SensorSpan sensors) {
  const auto deltaOf = [](const auto& sensor) { return sensor->GetInfo()->typicalDelta; };
  const auto durationOf = [](const auto& sensor) { return sensor->GetInfo()->typicalDuration; };
  const auto motion = std::ranges::find(sensors, SensorDataMode::kMotion, &Sensor::GetDataMode);
  const double delta =
      deltaOf(motion != sensors.end() ? *motion : std::ranges::min(sensors, {}, deltaOf));
  if (std::isfinite(delta) && delta > 0) params.delta = delta;
  params.duration = durationOf(std::ranges::min(sensors, {}, durationOf));
}

// Stretches the interval until the run fits into that many samples.
void FitToCapacity(TimeGraphParams& params, uint32_t capacity) {
  if (capacity == 0) {
    Log(LogLevel::kError, "%s, %d: remote logging device reports no capacity", kOperation,
        __LINE__);
    return;
  }
  if ((capacity - 1) * params.delta >= params.duration) return;
  const double delta = params.duration / std::max(capacity - 1, 1u) + 0.00009999999999999;
  Log("%s, %d: remote logging exceeded measurement capacity, adjusting delta %.17f -> %.17f",
      kOperation, __LINE__, params.delta, delta);
  params.delta = delta;
}

}  // namespace

// Data that were collected keep the mode when its sensor goes, as it may come back. A run without
// it would have no row.
void DataCollectionController::LeaveModeWithoutItsSensor() {
  const auto sensors = mDataCollection.GetSensors();
  if (sensors.empty() || Survey(sensors).CanFill(mDataCollection.GetMode())) return;
  mDataCollection.SetMode(CollectionMode::kTimeBased, true);
  RecomputeCollectionParams(sensors);
}

// Whether a column waits for its sensor, which is yet to come or was unplugged.
bool DataCollectionController::AwaitsSensor() const {
  const auto dataSet = GetStoreCollection();
  return dataSet &&
         std::ranges::any_of(dataSet->GetDataStores<SensorStore>(), [](const auto& store) {
           const auto sensor = store->GetSensor();
           return !sensor || !sensor->HasChannel();
         });
}

void DataCollectionController::RecomputeCollectionParams(const Sensors& sensors,
                                                         const std::optional<Sensors>& changed) {
  if (sensors.empty()) return;
  if (mDataCollection.IsRunning()) {
    const Sensors& more = changed ? *changed : sensors;
    if (!mChangedDuringRun) mChangedDuringRun.emplace();
    mChangedDuringRun->insert(mChangedDuringRun->end(), more.begin(), more.end());
    return;
  }
  bool hasChanged = false;
  bool isChromatography = false;
  if (!HasCollectedData()) {
    const Survey survey(sensors);
    // Data that came with a document keep the settings that they were collected with.
    const bool keepsGateSettings =
        HasGateData() || (changed && Survey(*changed).gates == 0 &&
                          mDataCollection.GetMode() == CollectionMode::kPhotogateTiming);
    // The gate or drop counter that the experiment was prepared for may still come. A start does
    // without it.
    const bool isPrepared =
        !survey.isTimedOnDevice && !survey.CanFill(mDataCollection.GetMode()) && AwaitsSensor();
    if (!isPrepared) hasChanged = ChooseMode(mDataCollection, survey, keepsGateSettings);
    isChromatography = survey.hasChromatograph;
  }
  if (TimeGraphParams params; mDataCollection.GetModeParams(params)) {
    TakeTypicalTimes(params, sensors);
    if (isChromatography) params.units = kQorUdmTimeUnitMinutes;
    FitToLoggingDevices(params);
    mDataCollection.SetModeParams(params, true);
    mTimesChosenFor.clear();
    for (const auto& sensor : sensors) mTimesChosenFor.insert(sensor->GetId());
    hasChanged = true;
  }
  if (!hasChanged) return;
  Log(LogLevel::kNote, "SettingsChange from %s, %d", __func__, __LINE__);
  SettingsChanged();
}

void DataCollectionController::FitToLoggingDevices(TimeGraphParams& params) {
  uint32_t capacity = std::numeric_limits<uint32_t>::max();
  for (const auto& device : GetActiveDevices()) {
    if (!device->IsConnected() ||
        device->GetOfflineLoggingStatus() == OfflineLoggingStatus::NOT_SUPPORTED)
      continue;
    device->UpdateOfflineChannelMask();
    if (params.remoteLogging)
      capacity = std::min(capacity, static_cast<uint32_t>(device->GetMaxNumberOfSamples()));
  }
  if (params.remoteLogging) FitToCapacity(params, capacity);
}

}  // namespace qor
