// The columns that the mode and the sensors need.

#include <algorithm>
#include <cmath>

#include "document/qor_udm_cells.h"
#include "document/qor_udm_data.h"
#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/EventStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/TimeStore.h"
#include "src/dataworld/WavelengthStore.h"
#include "src/experiment/Experiment.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/platform/Numbers.h"
#include "src/sensors/Sensor.h"
#include "src/video/VideoAnalysis.h"

namespace qor {
namespace {

constexpr uint32_t kRowsOfOpenRun = 1000;
constexpr uint32_t kMostReservedRows = 1'000'000;

// Only a reservation: a longer run grows as it goes.
uint32_t RowsToReserve(const TimeGraphParams& params) {
  if (params.continuous) return kRowsOfOpenRun;
  const double intervals = std::trunc(params.duration / (params.delta == 0 ? 1.0 : params.delta));
  return std::min(SaturateCast<uint32_t>(intervals + params.triggering.prestore + 1),
                  kMostReservedRows);
}

// In two modes the other sensors only fill up the rows that one kind of sensor makes.
bool MakesRows(const Sensor& sensor, CollectionMode mode) {
  switch (mode) {
    case CollectionMode::kDropCounting:
      return sensor.GetDataMode() == SensorDataMode::kDrop;
    case CollectionMode::kPhotogateTiming:
      return sensor.GetDataMode() == SensorDataMode::kGate;
    default:
      return true;
  }
}

// Whether the sensor has had a column in its document, also if that is gone.
bool HasHadColumn(const Sensor& sensor) {
  const Sensor::Record record = sensor.GetRecord();
  UdmRecord<_QorUdmSensorInfo, qor_udm_sensor_info_destroy> info;
  return qor_udm_sensor_get_info(record.documentId, record.sensorId, info.Clear()) &&
         info->column_id != 0;
}

// The columns that give a row its meaning. Each is null when it isn't there.
struct BaseColumns {
  explicit BaseColumns(const StoreCollection& dataSet)
      : wavelength(dataSet.GetWavelengthStore()),
        event(dataSet.GetFirstEventStore()),
        time(dataSet.GetTimeStore()) {}

  StoreCollection::Stores UnusedIn(CollectionMode mode) const {
    switch (mode) {
      case CollectionMode::kTimeBased:
      case CollectionMode::kPhotogateTiming:
        return {event, wavelength};
      case CollectionMode::kEventsWithEntry:
      case CollectionMode::kSelectedEvents:
        return {time, wavelength};
      case CollectionMode::kDropCounting:
        return {event, time, wavelength};
      case CollectionMode::kFullSpectrum:
        return {event, time};
      default:
        return {};
    }
  }

  std::shared_ptr<DataStore> wavelength, event, time;
};

}  // namespace

std::shared_ptr<StoreCollection> DataCollectionController::PrepareStoreCollection(
    const std::string& name) {
  auto dataSet = GetStoreCollection();
  if (!dataSet) {
    pp::VarDictionary description;
    description.Set("name", name);
    dataSet = mExperiment.GetDataWorld().CreateStoreCollection(&description, nullptr);
  }
  if (!dataSet) return nullptr;
  if (mExperiment.IsImported() && (UsesSensors() || !dataSet->GetStores().empty())) {
    Log("DataCollectionController::PrepareStoreCollection: imported DCC experiment");
  } else if (mDataCollection.IsRunning() || mDataCollection.IsEnding()) {
    mPrepareAfterRun = true;
  } else if (mDataCollection.HasSensors() &&
             !SensorWorld::Instance()->IsSensorAutoConnectDisabled()) {
    FitColumnsToMode(*dataSet);
  } else {
    ReturnToManualColumns(*dataSet);
  }
  return dataSet;
}

void DataCollectionController::FitColumnsToMode(StoreCollection& dataSet) {
  if (dataSet.CanRemoveManualXY()) dataSet.RemoveManualXY();
  const CollectionMode mode = mDataCollection.GetMode();
  if (mode == CollectionMode::kFullSpectrum) dataSet.ResetSelectedWavelength();
  for (const auto& store : BaseColumns(dataSet).UnusedIn(mode))
    if (!GroupHasData(store)) dataSet.RemoveDataStore(store);

  const auto times = dataSet.GetTimeStore();
  AddBaseColumn(dataSet);
  if (!times) return;
  if (TimeGraphParams params; mDataCollection.GetModeParams(params))
    dataSet.PreallocateStores(RowsToReserve(params));
  // Its calculated columns follow the sub-mode.
  if (mode == CollectionMode::kPhotogateTiming) CheckAutoCalcColumns(times);
}

// Makes the base column of the mode, unless the data set has it.
void DataCollectionController::AddBaseColumn(StoreCollection& dataSet) {
  const BaseColumns present(dataSet);
  TimeGraphParams timeBased;
  PhotogateTimingParams photogate;
  EventsModeParams events;
  if (!present.time && mDataCollection.GetModeParams(timeBased)) {
    CheckAutoCalcColumns(
        dataSet.CreateTimeStore(timeBased.delta, timeBased.units, RowsToReserve(timeBased)));
  } else if (!present.time && mDataCollection.GetModeParams(photogate)) {
    CheckAutoCalcColumns(
        dataSet.CreateTimeStore(photogate.delta, kQorUdmTimeUnitSeconds, kRowsOfOpenRun));
  } else if (!present.event && mDataCollection.GetModeParams(events)) {
    dataSet.CreateEventStore("Event", "", true);
  } else if (!present.wavelength && mDataCollection.GetMode() == CollectionMode::kFullSpectrum) {
    dataSet.CreateWavelengthStore();
  }
}

// There is no sensor: the user types the values, and what only a sensor fills goes.
void DataCollectionController::ReturnToManualColumns(StoreCollection& dataSet) {
  if (dataSet.HasFrozenColumns() || HasCollectedData()) return;
  if (!dataSet.GetDataStores<SensorStore>().empty()) return;  // they wait for their sensors
  if (!dataSet.GetPixelStores().empty()) return;              // a video has set it up
  const BaseColumns base(dataSet);
  const auto sensorColumns = {base.wavelength, base.event, base.time};
  if (std::ranges::any_of(sensorColumns, GroupHasData)) return;
  for (const auto& store : sensorColumns) dataSet.RemoveDataStore(store);
  if (IsYV()) {
    mExperiment.GetVideoAnalysis().InitNewExperiment(dataSet.GetId());
  } else {
    dataSet.CreateManualXY();
  }
}

// Whether it was missing.
bool DataCollectionController::AddSensorColumn(StoreCollection& dataSet,
                                               const std::shared_ptr<Sensor>& sensor) {
  if (dataSet.GetSensorStore(*sensor)) return false;
  if (const auto store = dataSet.CreateSensorStore(sensor)) CheckAutoCalcColumns(store, nullptr);
  return true;
}

// Returns the sensors that had none.
DataCollectionController::Sensors DataCollectionController::AddMissingSensorColumns(
    StoreCollection& dataSet) {
  Sensors missing;
  for (const auto& sensor : mDataCollection.GetSensors())
    if (AddSensorColumn(dataSet, sensor)) missing.push_back(sensor);
  return missing;
}

// An imported data set, for one, was never fitted to the mode, and would drop every sample.
void DataCollectionController::AddMissingColumns(StoreCollection& dataSet) {
  AddBaseColumn(dataSet);
  AddMissingSensorColumns(dataSet);
}

// The same for a run that begins, except that what the user has removed stays away: there was a
// column, and it is gone from every data set. Only when nothing would make rows does it all come
// back.
void DataCollectionController::AddColumnsOfRun(StoreCollection& dataSet) {
  const auto dataSets = mExperiment.GetDataWorld().GetStoreCollections();
  const auto hasColumn = [&](const auto& sensor) {
    return std::ranges::any_of(
        dataSets, [&](const auto& any) { return any->GetSensorStore(*sensor) != nullptr; });
  };
  const auto sensors = mDataCollection.GetSensors();
  const bool hasRows = std::ranges::any_of(sensors, [&](const auto& sensor) {
    return MakesRows(*sensor, mDataCollection.GetMode()) && hasColumn(sensor);
  });
  AddBaseColumn(dataSet);
  for (const auto& sensor : sensors)
    if (!hasRows || hasColumn(sensor) || !HasHadColumn(*sensor)) AddSensorColumn(dataSet, sensor);
}

// Somebody may have made them columns of texts, which keep no measurement. Their words are lost, so
// this waits until the run is sure to come.
void DataCollectionController::MakeFilledColumnsNumeric(const StoreCollection& dataSet) {
  for (const auto& store : dataSet.GetStores()) {
    const uint32_t columnId = store->GetColumnId();
    if (IsFilledByRun(dataSet, store) &&
        !udm::PinnedColumn(dataSet.GetDocumentId(), columnId).IsNumeric())
      mExperiment.GetDataWorld().ChangeColumnDataType(columnId, kQorUdmDataNumeric);
  }
}

bool DataCollectionController::IsFilledByRun(const StoreCollection& dataSet,
                                             const std::shared_ptr<DataStore>& store) const {
  if (!store) return false;
  const BaseColumns base(dataSet);
  if (store == base.time || store == base.wavelength) {
    const auto unused = base.UnusedIn(mDataCollection.GetMode());
    return std::ranges::find(unused, store) == unused.end();
  }
  return std::ranges::any_of(mDataCollection.GetSensors(), [&](const auto& sensor) {
    return dataSet.GetSensorStore(*sensor) == store;
  });
}

bool DataCollectionController::IsFilling(uint32_t columnId) const {
  const auto dataSet = mDataCollection.IsRunning() ? GetDataSetOfRun() : nullptr;
  return dataSet && IsFilledByRun(*dataSet, dataSet->GetDataStore(columnId));
}

}  // namespace qor
