// A run from its start to its end, and what it delivers.

#include <algorithm>
#include <string>
#include <utility>

#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/devices/Data.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// What the columns of the sensors, and those calculated from them, would hold, by column id.
std::map<uint32_t, double> ProcessRawEventData(const StoreCollection& dataSet,
                                               const std::map<int, std::shared_ptr<Data>>& kept) {
  std::map<uint32_t, double> values;
  for (const auto& [sensorId, data] : kept) {
    const auto store = dataSet.GetSensorStore(static_cast<uint32_t>(sensorId));
    if (!store) {
      Log("DataCollectionController::ProcessRawEventData: Failed to find store for sensorId=%d",
          sensorId);
      continue;
    }
    const auto sensor = store->GetSensor();
    const auto conversion = sensor ? sensor->GetActiveConversion() : nullptr;
    const double value = conversion ? conversion->Convert(ValueOf(*data)) : ValueOf(*data);
    values.emplace(store->GetColumnId(), value);
    const int columnId = static_cast<int>(store->GetColumnId());
    if (!dataSet.ComputeCalcColumnsForValue(columnId, value, values))
      Log("DataCollectionController::ProcessRawEventData: Failed to compute calc columns for "
          "event, storeId=%d",
          columnId);
  }
  return values;
}

}  // namespace

// ---- starting and stopping

bool DataCollectionController::StartCollection() {
  if (!HasDevices()) return false;
  if (!mDataCollection.IsRunning()) LeaveModeWithoutItsSensor();
  TimeGraphParams params;
  const bool isTimeBased = mDataCollection.GetModeParams(params);
  const bool isLogged = isTimeBased && params.remoteLogging;
  const auto latest = GetStoreCollection();
  // A run that was stopped, but waits for its spectrum still, counts as a new one.
  if (std::exchange(mStopAfterSpectrum, false) && latest) mDataSetOfRun = latest->GetId();
  // The end of a logged run may have gone unheard.
  if (mDataCollection.IsRunning() ||
      (isLogged && mDataCollection.IsLogging() && !mDataCollection.EndLoggedRunIfOver())) {
    Log("DataCollection Already Running");
    Notify("collection-started");  // for whoever has asked now
    return true;
  }
  const bool hasEnd = isLogged || !params.continuous;
  if (isTimeBased && (!(params.delta > 0) || (hasEnd && !(params.duration >= 0)))) {
    Log(LogLevel::kError, "A run of %g s with a sample each %g s would have no row",
        params.duration, params.delta);
    return false;
  }
  if (isTimeBased) {
    Udm& udm = mExperiment.GetUdm();
    udm.SetSmallestActualDelta(udm.GetSmallerDelta(params.delta));
  }
  mWaitingForSpectrum = mDataCollection.GetMode() == CollectionMode::kFullSpectrum;
  mDataCollection.StopLocalRun();  // the thread of the last run may be at its last lines
  mDataSetOfRun = latest && !isLogged ? latest->GetId() : 0;
  const auto dataSet = GetDataSetToFill();
  if (dataSet && mDataCollection.HasSensors()) AddColumnsOfRun(*dataSet);
  if (!isLogged) {
    SensorWorld::Instance()->SetSensorAutoConnectDisabled(true);
    DisableDeviceAutoConnect();
  }
  if (isLogged) PrepareSensorColumnsForRemoteLogging();

  const auto announce = [&] {
    // Once more, for the devices that the client had not prepared.
    if (isLogged) PrepareSensorColumnsForRemoteLogging();
    if (!isLogged) {
      mDataCollection.EndLoggedRun();  // its devices log on
      if (dataSet) MakeFilledColumnsNumeric(*dataSet);
      const bool hasTimes =
          isTimeBased || mDataCollection.GetMode() == CollectionMode::kPhotogateTiming;
      if (dataSet && hasTimes) dataSet->BeginTimesBehindFilledRows();
    }
    Log("Collecting Measurements…");
    mHasCollected = true;
    mExperiment.ReportAgeOnce(true);
    Notify("collection-started");
  };
  if (mDataCollection.Prepare() && mDataCollection.Start(announce)) return true;
  Log("Collection Failed to Start…");
  AfterRun();
  return false;
}

void DataCollectionController::StopCollection() {
  if (!HasDevices()) return;  // they may be in the middle of a newer experiment's run
  mStopAfterSpectrum = mWaitingForSpectrum && CanSpectrumStillCome();
  if (mStopAfterSpectrum) {
    Log("DCC::StopCollection() called, but still waiting for spectrum data.");
    return;
  }
  if (mDataCollection.Stop()) {
    Log("Measurements Stopped");
    AfterRun();
  }
  mExperiment.ReportAgeOnce(false);
}

bool DataCollectionController::CanSpectrumStillCome() const {
  const auto measuresSpectra = [](const auto& sensor) {
    return sensor->IsSpectrumDataMode() && sensor->IsCollecting();
  };
  return mDataCollection.IsRunning() &&
         mDataCollection.GetMode() == CollectionMode::kFullSpectrum &&
         std::ranges::any_of(mDataCollection.GetSensors(), measuresSpectra);
}

// For when the spectrum has come, or may not come any more.
void DataCollectionController::StopIfPending() {
  if (mStopAfterSpectrum) StopCollection();
}

// Waits for no spectrum, and leaves alone the devices that log on their own.
void DataCollectionController::EndLocalRun() {
  if (mDataCollection.StopLocalRun()) AfterRun();
}

// Takes up what has rested during a run. Harmless when that was done already.
void DataCollectionController::AfterRun() {
  if (mDataCollection.IsRunning() || IsClosing()) return;
  mDataCollection.StopLocalRun();  // its thread may be at its last lines
  mWaitingForSpectrum = false;
  mStopAfterSpectrum = false;
  mDataSetOfRun = 0;
  mExperiment.ReportAgeOnce(false);
  ApplySensorAutoConnect();
  CanConfigure(true);
  RemoveColumnsLeftEmpty();
  if (std::exchange(mPrepareAfterRun, false)) PrepareForSettings();
  if (const auto changed = std::exchange(mChangedDuringRun, std::nullopt))
    RecomputeCollectionParams(mDataCollection.GetSensors(), changed);
}

bool DataCollectionController::KeepValues(uint64_t timestamp,
                                          std::pair<int, bool> accumulateAndAverage) const {
  return mDataCollection.KeepValues(timestamp, accumulateAndAverage);
}

bool DataCollectionController::CancelKeep() const {
  return mDataCollection.CancelKeep();
}

// ---- measurements

std::shared_ptr<StoreCollection> DataCollectionController::GetDataSetOfRun() const {
  return mExperiment.GetDataWorld().GetStoreCollectionForDataset(mDataSetOfRun);
}

std::shared_ptr<StoreCollection> DataCollectionController::GetDataSetToFill() {
  return mInExperiment ? GetDataSetOfRun() : nullptr;
}

void DataCollectionController::OnSensorData(std::shared_ptr<Sensor> sensor,
                                            const std::shared_ptr<Data>* data, int count) {
  const auto dataSet = GetDataSetToFill();
  if (!dataSet || count <= 0) return;
  if (IsQZ() && dataSet->GetRowCount() == 0 && sensor->IsGCDevice())
    Notify("gc-collection-started");
  for (int i = 0; i < count; ++i) dataSet->AddSensorTimedData(sensor, data[i]);
}

void DataCollectionController::OnSensorFastData(std::shared_ptr<Sensor> sensor,
                                                std::vector<std::shared_ptr<Data>> data) {
  if (const auto dataSet = GetDataSetToFill())
    for (const auto& each : data) dataSet->AddSensorTimedData(sensor, each);
}

void DataCollectionController::OnDropCountingData(std::shared_ptr<Sensor> sensor,
                                                  std::shared_ptr<Data> drop,
                                                  const std::vector<SensorData>& others) {
  if (const auto dataSet = GetDataSetToFill()) dataSet->AppendVolumeData(sensor, drop, others);
}

void DataCollectionController::OnDigitalEventData(std::shared_ptr<Sensor> sensor,
                                                  std::shared_ptr<Data> event,
                                                  const std::vector<SensorData>& others) {
  if (const auto dataSet = GetDataSetToFill()) dataSet->AddDigitalEventData(sensor, event, others);
}

void DataCollectionController::OnFullSpectrumData(std::shared_ptr<Sensor> sensor,
                                                  std::shared_ptr<Data> spectrum) {
  if (const auto dataSet = GetDataSetToFill()) dataSet->AddFullSpectrumData(sensor, spectrum);
  // On the loop, as stopping waits for this thread.
  if (mWaitingForSpectrum.exchange(false)) RunOnLoop(&DataCollectionController::StopIfPending);
}

void DataCollectionController::OnKeepDataReady(const std::map<int, std::shared_ptr<Data>>& kept) {
  pp::VarDictionary values;
  if (const auto dataSet = GetStoreCollection())
    for (const auto& [columnId, value] : ProcessRawEventData(*dataSet, kept))
      values.Set(std::to_string(columnId), value);
  pp::VarDictionary params;
  params.Set("values", values);
  Notify("keep-values-ready", params);
}

// ---- how far the run has come

void DataCollectionController::OnPrestoreReached() {
  Notify("prestore-reached");
}

void DataCollectionController::OnTriggerReached() {
  Notify("trigger-reached");
}

void DataCollectionController::OnCompleteCollection() {
  Notify("complete-collection");
}

void DataCollectionController::OnCollectionEnded() {
  if (const auto dataSet = GetDataSetOfRun()) {
    dataSet->UpdateEndOfCollectionCalcColumns();
    FlushRows();
  }
  Notify("collection-ended");
  // A run may end by itself, and no stop may ever follow.
  RunOnLoop(&DataCollectionController::AfterRun);
}

}  // namespace qor
