// The settings of the collection, as the client changes and hears them.

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "src/collection/DataCollectionController.h"
#include "src/collection/photogate.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/TimeStore.h"
#include "src/devices/Device.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"

namespace qor {

// Both conditions must hold. FitsCollectedData relies on the difference: with data present but
// mHasCollected false, it goes on to ask the columns instead of refusing at once.
bool DataCollectionController::HasCollectedData() const {
  return mHasCollected && mExperiment.GetDataWorld().HasData();
}

void DataCollectionController::SetCollectionMode(CollectionMode mode) {
  mDataCollection.SetMode(mode, true);
  StopIfPending();
}

// What gates have measured with one sub-mode makes no sense in another; only the sizes of moving
// objects may still change. During a run no other sub-mode can begin. In a reopened document, and
// for who comes back from another mode, the columns tell the sub-mode, and all measures may change.
template <class Params>
bool DataCollectionController::FitsCollectedData(const Params& params) const {
  // Only gate timing has a restriction. For the other kinds of params this block is dropped at
  // compile time and the answer is true.
  if constexpr (std::is_same_v<Params, PhotogateTimingParams>) {
    Params present;
    const bool isGateMode = mDataCollection.GetModeParams(present);
    // Motion to motion passes before anything else is asked, even during a run, because only the
    // sizes can differ then.
    if (isGateMode && present.subMode == Params::kMotion && params.subMode == Params::kMotion)
      return true;
    if (!mDataCollection.IsRunning() && !HasGateData()) return true;
    // Gate mode is in force and this session has collected, so a change of sub-mode is refused
    // here without a look at the columns.
    if (isGateMode && HasCollectedData()) return false;
    const auto dataSet = GetStoreCollection();
    const auto columns = dataSet ? dataSet->GetQPGCalcColumns() : StoreCollection::Stores();
    // One column made for the requested sub-mode is enough. Without a data set the list is empty,
    // any_of gives false and the change is refused.
    return std::ranges::any_of(columns, [&](const auto& column) {
      const std::string id = column->GetGroup()->GetParams()->sensorMapId;
      return photogate::SubModeOf(id) == params.subMode;
    });
  }
  return true;
}

template <class Params>
bool DataCollectionController::SetModeAndParams(CollectionMode mode, const Params& params) {
  // The check has to come before the switch, since it compares with the params of the mode still
  // in force. When it refuses, the mode stays as it was; a false from StoreParams comes after the
  // switch.
  if (!FitsCollectedData(params)) return false;
  SetCollectionMode(mode);
  return StoreParams(params);
}

template <class Params>
bool DataCollectionController::SetParams(const Params& params) {
  return FitsCollectedData(params) && StoreParams(params);
}

// Times under a name that is no unit are in the document's. Before that changes, they get its name.
void DataCollectionController::NameUnitOfTimes(QorUdmTimeUnit next) {
  const auto dataSet = GetStoreCollection();
  const auto times = dataSet ? dataSet->GetTimeStore() : nullptr;
  const auto group = times ? times->GetGroup() : nullptr;
  // Nothing is renamed without a time column, without data in it, or when IsNameOfUnit rejects the
  // present name.
  if (!group || !times->IsNameOfUnit(group->GetParams()->units) || !GroupHasData(times)) return;
  // If the document is in seconds and minutes come next, the column is named as seconds first, so
  // its old numbers keep their meaning. When both units are equal there is nothing to protect.
  if (const QorUdmTimeUnit unit = times->GetTimeUnit(); unit != next)
    group->SetUnit(TimeStore::UnitName(unit), false, false);
}

template <class Params>
bool DataCollectionController::StoreParams(const Params& params) {
  // This must run before SetModeParams, while the unit that the existing times were measured in
  // can still be read.
  if constexpr (std::is_same_v<Params, TimeGraphParams>) NameUnitOfTimes(params.units);
  // After a refusal the typed session goes on, mTimesChosenFor is kept and the client hears
  // nothing.
  if (!mDataCollection.SetModeParams(params, true)) return false;
  if (mDataCollection.HasSensors()) mExperiment.GetUdm().EndTypedSession();
  mTimesChosenFor.clear();
  Log(LogLevel::kNote, "SettingsChange from %s, %d", "SetParams", __LINE__);
  SettingsChanged();
  return true;
}

// The template bodies are in this source file, so other sources can link only to the kinds
// instantiated here. A new params struct needs its own lines in this list.
template bool DataCollectionController::SetParams(const TimeGraphParams&);
template bool DataCollectionController::SetParams(const EventsModeParams&);
template bool DataCollectionController::SetParams(const DropCountingParams&);
template bool DataCollectionController::SetParams(const PhotogateTimingParams&);
template bool DataCollectionController::SetModeAndParams(CollectionMode, const TimeGraphParams&);
template bool DataCollectionController::SetModeAndParams(CollectionMode, const EventsModeParams&);
template bool DataCollectionController::SetModeAndParams(CollectionMode, const DropCountingParams&);
template bool DataCollectionController::SetModeAndParams(CollectionMode,
                                                         const PhotogateTimingParams&);

void DataCollectionController::SetParams_dev(double delta, double duration, bool continuous) {
  // Fields that are not passed in, such as the units and the triggering, get the defaults of
  // TimeGraphParams and replace what was set before.
  TimeGraphParams params;
  params.delta = delta;
  params.duration = duration;
  params.continuous = continuous;
  Log("Data Collection ModeParams set: %s", SetParams(params) ? "ok" : "failed");
}

// Each branch but the last logs its reason and ends in false. The new duration is the old one
// times the factor, so 10 with a factor of 1.5 becomes 15; it then goes through SetParams like a
// change from the client.
bool DataCollectionController::ExtendCollectionDuration(double factor) {
  TimeGraphParams params;
  const bool isTimeBased = mDataCollection.GetModeParams(params);
  params.duration *= factor;
  // Written as a negation so that NaN fails too, as every comparison with NaN is false. The second
  // test catches a product that overflows to infinity.
  if (!(factor > 0) || !std::isfinite(params.duration)) {
    Log(LogLevel::kError, "%s, %d: invalid factor %f", __func__, __LINE__, factor);
  } else if (!isTimeBased) {
    Log(LogLevel::kError, "%s, %d: collection can only be extended in TIME mode (currently %d)",
        __func__, __LINE__, static_cast<int>(mDataCollection.GetMode()));
  } else if (params.continuous || params.remoteLogging) {
    Log(LogLevel::kError, "%s, %d: cannot extend duration in %s mode", __func__, __LINE__,
        params.continuous ? "continuous" : "remote logging");
  } else if (std::ranges::any_of(mDataCollection.GetCollectionDevices(),
                                 &Device::IsRecordingFiniteRun)) {
    Log(LogLevel::kError, "%s, %d: a device records this run by itself", __func__, __LINE__);
  } else if (!SetParams(params)) {
    Log(LogLevel::kError, "%s, %d: could not set params", __func__, __LINE__);
  } else {
    return true;
  }
  return false;
}

void DataCollectionController::OnSensorUnitChanged(unsigned sensorId, const Conversion* from,
                                                   const Conversion& to) {
  // Only the trigger is converted, so the client is told directly. SettingsChanged is not used,
  // and the data set is not prepared again.
  if (mDataCollection.ConvertTrigger(sensorId, from, to))
    Notify("settings-changed", GetDCParamsDict());
}

void DataCollectionController::SettingsChanged() {
  if (IsYV() || (IsXJ() && !mInExperiment)) return;
  // Within an experiment the data set has to follow the settings, and that work goes through
  // RunOnLoop. Outside one, only the notification below remains.
  if (mInExperiment) {
    Log("in experiment collection settings changed");
    RunOnLoop(&DataCollectionController::PrepareForSettings);
  }
  Notify("settings-changed", GetDCParamsDict());
}

// Brings the data set in line with the settings.
void DataCollectionController::PrepareForSettings() {
  PrepareStoreCollection("");
  const auto dataSet = GetStoreCollection();
  // PrepareStoreCollection may leave no data set, and then there is nothing to adjust.
  if (!dataSet) return;
  const CollectionMode mode = mDataCollection.GetMode();
  if (mode != CollectionMode::kPhotogateTiming) RemoveDigitalEventsCalcColumns();

  const auto times = dataSet->GetTimeStore();
  if (mode == CollectionMode::kPhotogateTiming) {
    // Gate timing has seconds as its fixed unit, whatever TimeGraphParams holds.
    SetTimeUnit(*dataSet, kQorUdmTimeUnitSeconds);
    Precision precision;
    precision.precision = 5;
    if (times && times->GetGroup()) times->GetGroup()->SetPrecision(precision, false, false);
    // PrepareStoreCollection leaves the columns of an imported document alone.
    if (mExperiment.IsImported()) CheckAutoCalcColumns(times);
    dataSet->UpdatePhotogateCoeffs();
  } else if (mode == CollectionMode::kTimeBased) {
    TimeGraphParams params;
    if (times && mDataCollection.GetModeParams(params)) {
      // The unit is set before the precision, because the precision is worked out from a delta
      // that ScaleTime has converted for this column.
      SetTimeUnit(*dataSet, params.units);
      times->SetPrecisionFromDelta(
          times->ScaleTime(mExperiment.GetUdm().GetSmallerDelta(params.delta)));
    }
    AdjustTimeColumnForInstrumentation(kQorUdmSessionSubtypeNone);
  }
}

pp::VarDictionary DataCollectionController::GetDCParamsDict() const {
  pp::VarDictionary result;
  if (IsXJ())
    result.Set("specMode",
               SpectrumDataModeToString(SensorWorld::Instance()->GetSpectrumDataMode()));
  const std::string_view mode = CollectionModeToString(mDataCollection.GetMode());
  if (!mode.empty()) result.Set("mode", mode);

  TimeGraphParams timeBased;
  EventsModeParams events;
  DropCountingParams dropCounting;
  PhotogateTimingParams photogate;
  // GetModeParams also serves as the test for the mode: the first struct it fills supplies
  // "params". In a mode that none of the four fits, the result has no such entry.
  if (mDataCollection.GetModeParams(timeBased)) {
    pp::VarDictionary params = timeBased.GetDictionary();
    // Has no value until GetDataMarksEnabled succeeds, so it may be read only in the branch where
    // that returned true.
    bool dataMarksEnabled;
    if (mExperiment.GetUdm().GetDataMarksEnabled(dataMarksEnabled)) {
      params.Set("dataMarksEnabled", dataMarksEnabled);
    } else {
      Log(LogLevel::kWarning, "Could not get datamarks enabled status.");
    }
    result.Set("params", params);
  } else if (mDataCollection.GetModeParams(events)) {
    result.Set("params", events.GetDictionary());
  } else if (mDataCollection.GetModeParams(dropCounting)) {
    result.Set("params", dropCounting.GetDictionary());
  } else if (mDataCollection.GetModeParams(photogate)) {
    result.Set("params", photogate.GetDictionary());
  }
  return result;
}

}  // namespace qor
