// Sensors that come, go, change and show their readings.

#include <algorithm>
#include <iterator>
#include <utility>

#include "src/collection/DataCollectionController.h"
#include "src/collection/DeviceManager.h"
#include "src/collection/Notification.h"
#include "src/collection/SensorDictionaries.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/devices/Data.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/experiment/Experiment.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// The potential of a voltammetry instrument, by either of the two numbers that it may report.
bool IsVoltammetryPotential(const Sensor& sensor) {
  const int autoId = sensor.GetInfo()->autoId;
  const auto channel = sensor.GetChannel();
  return autoId == 565 || (autoId == 547 && channel && channel->GetSensorUnit().starts_with("mV"));
}

}  // namespace

// ---- coming and going

void DataCollectionController::OnSensorAdded(std::shared_ptr<Sensor> sensor) {
  // First, so that the client knows the sensor when it hears of its column.
  TellOfNewSensor(*sensor);
  RunOnLoop(&DataCollectionController::AddSensor, sensor);
}

void DataCollectionController::TellOfNewSensor(const Sensor& sensor) {
  pp::VarDictionary params = GetSensorDict(sensor);
  params.Set("autoId", sensor.GetAutoId());
  params.Set("calibration", GetCalibrationDict(*sensor.GetCalibration()));
  params.Set("sensorInfo", GetSensorInfoDict(*sensor.GetInfo()));
  Notify("sensor-added", params);
}

// The two numbers in the log are fixed marks for the beginning and the end of this work.
void DataCollectionController::AddSensor(std::shared_ptr<Sensor> sensor) {
  Log("OnSensorAdded, %d (sensorId %u)", 1557, sensor->GetId());
  // A removal that happens on the loop overtakes this.
  if (!sensor->HasChannel() || !HasDevices() || !TakesSensors()) return;
  // The document has chosen other channels of the device meanwhile.
  if (const auto channel = sensor->GetChannel(); channel && !channel->IsEnabled()) {
    channel->DetachSensor();
    channel->SetSensorId(0);
    return;
  }
  const bool endsTyping =
      mDataCollection.GetMode() == CollectionMode::kManual && mDataCollection.GetSensors().empty();
  if (endsTyping) mDataCollection.SetMode(CollectionMode::kTimeBased, true);
  Enlist(sensor);
  const auto dataSet = PrepareStoreCollection("");
  if (!dataSet) return;
  const bool isNew = !dataSet->GetSensorStore(*sensor);
  Log("Existing store for sensor: %s", isNew ? "NO" : "YES");
  if (IsQZ() && IsVoltammetryPotential(*sensor))
    AdjustTimeColumnForInstrumentation(kQorUdmSessionSubtypeCyclicVoltammetry);
  // Times that were chosen for the others suit it too in the end, whoever comes first.
  const bool isLate = !mTimesChosenFor.empty() && !mTimesChosenFor.contains(sensor->GetId());
  if (isNew || endsTyping || isLate)
    RecomputeCollectionParams(mDataCollection.GetSensors(), isNew ? Sensors{sensor} : Sensors());

  // A column that was there takes the sensor, which takes the column's unit and wavelength.
  const auto store = dataSet->CreateSensorStore(sensor);
  if (mDataCollection.GetMode() == CollectionMode::kFullSpectrum)
    dataSet->ResetSelectedWavelength();
  if (isNew && store) CheckAutoCalcColumns(store, nullptr);

  TellOfReadySensor(sensor);
  Log("OnSensorAdded, %d", 1638);
  DistributeRemoteData();
}

void DataCollectionController::TellOfReadySensor(const std::shared_ptr<Sensor>& sensor) {
  pp::VarDictionary params = UniqueIdOf(*sensor);
  params.Set("name", sensor->GetName());
  // The client has heard of its removal if it went meanwhile; and hears of it once more if it may
  // have heard that first.
  if (sensor->HasChannel()) {
    Notify("sensor-ready", params);
    if (!sensor->HasChannel()) OnSensorRemoved(sensor);
  }
}

bool DataCollectionController::IsEnlisted(const std::shared_ptr<Sensor>& sensor) const {
  return std::ranges::count(mDataCollection.GetSensors(), sensor) > 0;
}

// From now on the sensor takes part in runs, and the client hears when it changes.
void DataCollectionController::Enlist(const std::shared_ptr<Sensor>& sensor) {
  if (IsEnlisted(sensor)) return;
  Log("Adding Sensor to DataCollection: success %d", mDataCollection.AddSensor(sensor));
  if (const auto self = shared_from_this(); !sensor->GetDelegates().Contains(self))
    sensor->GetDelegates().Append(self);
  // Its channel had no sensor when the user enabled it again, so the document wasn't told.
  const Sensor::Record record = sensor->GetRecord();
  UdmRecord<_QorUdmSensorInfo, qor_udm_sensor_info_destroy> info;
  const auto channel = sensor->GetChannel();
  if (qor_udm_sensor_get_info(record.documentId, record.sensorId, info.Clear()) && info->offline &&
      channel && channel->IsEnabled())
    DeviceManager::UpdateChannelUDM(sensor, true);
}

// Those that were announced to an earlier experiment. Who ignores sensors keeps those it has.
void DataCollectionController::EnlistAttachedSensors() {
  if (!TakesSensors()) return;
  const auto dataSet = GetStoreCollection();
  for (const auto& sensor : SensorWorld::Instance()->GetSensors()) {
    // One that is about to go, as the document uses other channels, mustn't change the settings.
    const auto channel = sensor->GetChannel();
    if (!channel || !channel->IsEnabled()) continue;
    if (!mSensorAutoConnectDisabled || (dataSet && dataSet->GetSensorStore(*sensor)))
      Enlist(sensor);
  }
}

// Without a word, and their columns stay.
void DataCollectionController::DismissSensors() {
  for (const auto& sensor : mDataCollection.GetSensors()) {
    sensor->GetDelegates().Remove(shared_from_this());
    mDataCollection.RemoveSensor(sensor);
  }
}

// To a newer experiment, whose document gives them other ids.
void DataCollectionController::LendSensors() {
  mRestoreSensors = SensorWorld::Instance()->RememberSensors();
  for (const auto& sensor : mDataCollection.GetSensors())
    mLentSensors.emplace_back(UniqueIdOf(*sensor), sensor);
  DismissSensors();
}

// As they were lent, whatever was done to them since. The client still counts on all of them: it
// hears that they went, and the result is to be announced anew.
SensorWorld::Sensors DataCollectionController::TakeBackSensors() {
  if (const auto restore = std::exchange(mRestoreSensors, {})) restore();
  const auto lent = std::exchange(mLentSensors, {});
  SensorWorld::Sensors present;
  for (const auto& [params, sensor] : lent)
    if (sensor->HasChannel()) present.push_back(sensor);
  for (auto [params, sensor] : lent) {
    // Who ignores sensors keeps those it has, without a word.
    if (mSensorAutoConnectDisabled && std::ranges::count(present, sensor) > 0) continue;
    params.Set("haveSensors", !present.empty());
    Notify("sensor-removed", params);
  }
  return present;
}

void DataCollectionController::Announce(const SensorWorld::Sensors& sensors, bool areBack) {
  if (mSensorAutoConnectDisabled) return;
  for (const auto& sensor : sensors) {
    const auto channel = sensor->GetChannel();
    if (!channel || !channel->IsEnabled()) continue;
    TellOfNewSensor(*sensor);
    OnSensorOnline(sensor);
    const auto dataSet = GetStoreCollection();
    if (areBack && dataSet && !dataSet->GetSensorStore(*sensor)) {
      // The user has removed its column: that stays away, and the settings stay.
      Enlist(sensor);
      TellOfReadySensor(sensor);
    } else {
      AddSensor(sensor);
    }
  }
}

// Of the sensors that only another experiment has heard of. Who ignores sensors hears of them when
// it doesn't any more.
void DataCollectionController::AnnounceNewcomers() {
  std::ranges::move(SensorWorld::Instance()->EnterNewcomers(), std::back_inserter(mUnheardSensors));
  if (!mSensorAutoConnectDisabled) Announce(std::exchange(mUnheardSensors, {}), false);
}

void DataCollectionController::OnSensorRemoved(std::shared_ptr<Sensor> sensor) {
  // The list may still hold sensors whose removal waits on the loop.
  const auto remains = [&](const auto& other) { return other != sensor && other->HasChannel(); };
  pp::VarDictionary params = UniqueIdOf(*sensor);
  params.Set("haveSensors", std::ranges::any_of(mDataCollection.GetSensors(), remains));
  // Its id may still be one of another experiment's, and that of another sensor here.
  const bool isKnown = sensor->GetRecord().documentId == mExperiment.GetId();
  RunOnLoop(&DataCollectionController::RemoveSensor, sensor, sensor->GetDevice());
  if (isKnown) Notify("sensor-removed", params);
}

void DataCollectionController::RemoveSensor(std::shared_ptr<Sensor> sensor,
                                            std::shared_ptr<Device> device) {
  sensor->GetDelegates().Remove(shared_from_this());
  DeviceManager::Instance()->UpdateDevice(device);
  const bool wasListed = mDataCollection.RemoveSensor(sensor);
  Log("Removing Sensor from DataCollection: success %d\n", wasListed);
  // Then its id is that of another document, or its column was never made.
  if (!wasListed) return;
  const bool hasSensors = mDataCollection.HasSensors();
  mSensorsThatLeft.push_back(sensor);
  // Before the column is judged: the end of a run may still bring values.
  if (!hasSensors) EndLocalRun();
  StopIfPending();

  // With a device that has gone. It may have let go of this one already.
  const auto isLeaving = [&](const auto& other) {
    return !(device && device->IsConnected()) &&
           (!other->HasChannel() || other->GetDevice() == device);
  };
  // During a run its last values may be yet to come. The columns of a device are judged together.
  if (!mDataCollection.IsRunning() && std::ranges::none_of(mDataCollection.GetSensors(), isLeaving))
    RemoveColumnsLeftEmpty();

  const auto dataSet = GetStoreCollection();
  if (!dataSet) return;
  // Whoever has prepared something for the sensor has made the settings for it, too.
  const auto store = dataSet->GetSensorStore(*sensor);
  const bool isAwaited = store && !GroupHasData(store) && IsReadByUser(store);
  if (hasSensors) {
    // A device that comes back into reach finds the user's settings: its other sensors don't count.
    if (!isAwaited && !std::ranges::all_of(mDataCollection.GetSensors(), isLeaving))
      RecomputeCollectionParams(mDataCollection.GetSensors(), Sensors{sensor});
  } else if (!mExperiment.IsImported()) {
    ReturnToManualColumns(*dataSet);
  }
}

void DataCollectionController::RemoveColumnsLeftEmpty() {
  const auto left = std::exchange(mSensorsThatLeft, {});
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return;
  // A device that comes back gets the channels that have columns. So all of them stay for one that
  // has given a value or that the user computes with, or the others would be switched off.
  if (std::ranges::any_of(left, [&](const auto& sensor) {
        const auto store = dataSet->GetSensorStore(*sensor);
        return store && (GroupHasData(store) || IsReadByUser(store));
      }))
    return;
  for (const auto& sensor : left) {
    const auto store = dataSet->GetSensorStore(*sensor);
    // Another sensor of its kind may have taken the column up.
    if (store && !mDataCollection.GetSensorById(sensor->GetId()) && !store->IsFrozen())
      Log("Sensor Removed from store collection: %d", dataSet->RemoveDataStore(store));
  }
}

void DataCollectionController::OnSensorOnline(std::shared_ptr<Sensor> sensor) {
  pp::VarDictionary params = UniqueIdOf(*sensor);
  DeviceManager& manager = *DeviceManager::Instance();
  const auto channel = sensor->GetChannel();
  const auto device = sensor->GetDevice();
  if (channel && device) {
    manager.UpdateDevice(device);
    SetUnlessEmpty(params, "calibrationProcesses", device->GetCalibrationProcessesArray(sensor));
    SetUnlessEmpty(params, "deviceAttributes", device->GetDeviceAttributesArray());
    params.Set("channelId", channel->GetSensorNumber());
  }
  params.Set("deviceId", manager.GetIdForDevice(device));
  Notify("sensor-online", params);
}

void DataCollectionController::OnSensorOffline(std::shared_ptr<Sensor> sensor) {
  RunOnLoop(&DataCollectionController::RemoveOfflineSensor, sensor);
  Notify("sensor-offline", UniqueIdOf(*sensor));
}

void DataCollectionController::RemoveOfflineSensor(std::shared_ptr<Sensor> sensor) {
  Log("Removing Offline Sensor from DataCollection: %s\n",
      mDataCollection.RemoveSensor(sensor) ? "ok" : "fail");
}

// ---- changes

void DataCollectionController::OnSensorIdChanged(std::shared_ptr<Sensor> sensor, unsigned oldId) {
  // The document may have given it other settings than those that the client knows.
  if (sensor->GetId() == oldId) {
    // Who follows a change of ids would delete the old one.
    OnPropertiesChanged(*sensor);
    OnSensorCalibrationChanged(sensor);
    return;
  }
  pp::VarDictionary params = GetSensorDict(*sensor);
  params.Set("calibration", GetCalibrationDict(*sensor->GetCalibration()));
  params.Set("oldId", Id(oldId));
  Notify("sensor-id-changed", params);
}

// ---- live values

void DataCollectionController::OnSensorLiveValue(std::shared_ptr<Sensor> sensor,
                                                 std::shared_ptr<Data> data) {
  if (!mInExperiment) return;
  {
    MutexLock lock(mLiveValuesMutex);
    if (!mLiveValues.insert_or_assign(sensor.get(), std::move(data)).second) return;
  }
  RunOnLoop(&DataCollectionController::ShowLiveValue, sensor);
}

void DataCollectionController::ShowLiveValue(std::shared_ptr<Sensor> sensor) {
  std::shared_ptr<Data> data;
  {
    MutexLock lock(mLiveValuesMutex);
    data = std::move(mLiveValues.extract(sensor.get()).mapped());
  }
  const auto dataSet = GetStoreCollection();
  const auto store = dataSet ? dataSet->GetSensorStore(*sensor) : nullptr;
  if (!store) return;
  if (data->kind == Data::kPoints) SensorLiveSpectrum(sensor, data->points);

  const auto conversion = sensor->GetActiveConversion();
  // The data set hands it on to the calculated columns.
  store->SetLatest(conversion ? conversion->Convert(ValueOf(*data)) : ValueOf(*data));
  for (const auto& each : dataSet->GetLiveChain(store)) OnLiveReadoutChanged(each);
}

void DataCollectionController::SensorLiveSpectrum(
    std::shared_ptr<Sensor> sensor, const std::vector<std::pair<double, double>>& points) {
  pp::VarArray spectrum;
  for (const auto& [x, y] : points) spectrum.Append(pp::VarArray(std::vector<pp::Var>{x, y}));
  pp::VarDictionary params = UniqueIdOf(*sensor);
  params.Set("spectrum", spectrum);
  Notify("sensor-live-spectrum", params);
}

void DataCollectionController::OnSensorLiveVoltageValue(std::shared_ptr<Sensor> sensor,
                                                        std::shared_ptr<Data> data) {
  pp::VarDictionary params = UniqueIdOf(*sensor);
  params.Set("value", data->rawValue);
  Notify("sensor-live-voltage", params);
}

}  // namespace qor
