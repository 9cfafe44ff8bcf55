/*
 * Keeps what a run is made from, namely the mode, one parameter record per kind of run and the
 * list of sensors, and turns it into instructions for the devices. The mode picks the record;
 * Prepare translates that record into CollectionParams, sizes the sensors' buffers and hands both
 * devices and parameters to SensorWorld. Records and the sensor list have a mutex each, while the
 * mode is atomic, so other threads can read them during a run. Changes made with `save` go on to
 * SaveSettings. Keeps are only filed here as requests, and data logged by a device is fetched
 * through its interface and then imported into the latest data set.
 */
#include "src/collection/DataCollection.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "src/collection/DeviceManager.h"
#include "src/collection/passes/DigitalRuns.h"
#include "src/collection/passes/TimeBasedRun.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/Units.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceInterface.h"
#include "src/devices/GateConstants.h"
#include "src/experiment/Experiment.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

// Whether a record is that of the mode.
bool IsFor(const TimeGraphParams*, CollectionMode mode) {
  return mode == CollectionMode::kTimeBased;
}
// The pointer serves only to choose the overload by record type and is never read. This record is
// shared by two modes.
bool IsFor(const EventsModeParams*, CollectionMode mode) {
  return mode == CollectionMode::kEventsWithEntry || mode == CollectionMode::kSelectedEvents;
}
bool IsFor(const DropCountingParams*, CollectionMode mode) {
  return mode == CollectionMode::kDropCounting;
}
bool IsFor(const PhotogateTimingParams*, CollectionMode mode) {
  return mode == CollectionMode::kPhotogateTiming;
}

// What the devices are told of a run that has no end of its own.
CollectionParams Every(double delta) {
  CollectionParams result;
  result.delta = delta;
  // -1 stands for no end; ForDevices replaces it where the run has one.
  result.duration = -1;
  return result;
}

CollectionParams ForDevices(const TimeGraphParams& params) {
  CollectionParams result = Every(params.delta);
  // What a device logs has an end in any case.
  if (!params.continuous || params.remoteLogging) result.duration = params.duration;
  result.trigger = params.triggering;
  result.remoteLogging = params.remoteLogging;
  result.units = params.units;
  return result;
}

}  // namespace

// The list starts out empty rather than null, so Sensors() can be dereferenced without a check.
DataCollection::DataCollection(Experiment& experiment)
    : mExperiment(experiment), mSensors(std::make_shared<SensorList>()) {}

DataCollection::~DataCollection() {
  // Destroying a std::thread that is still joinable would terminate the process.
  StopLocalRun();
}

void DataCollection::SetMode(CollectionMode mode, bool save) {
  // The exchange sets the mode and yields the old one in one step, so setting the same mode again
  // doesn't write the settings.
  if (mMode.exchange(mode) != mode && save) SaveSettings(true);
}

template <class Params>
bool DataCollection::SetModeParams(const Params& params, bool save) {
  if (!IsFor(&params, mMode)) return false;
  KeepParams(params);
  // SaveSettings comes after the record is set, as it writes what is kept here. Without `save` the
  // answer is true at once.
  return !save || SaveSettings(true);
}

template <class Params>
void DataCollection::KeepParams(const Params& params) {
  {
    MutexLock lock(mParamsMutex);
    std::get<Params>(mParams) = params;
  }
  if constexpr (std::is_same_v<Params, PhotogateTimingParams>) {
    // `gate.measure` is a pointer to a member, so each constant gets its own field of the record.
    // The values come from the caller's copy, and SetConstant runs after the lock is released.
    for (const GateConstant& gate : kGateConstants) SetConstant(gate.name, params.*gate.measure);
  }
}

// The templates are defined in this source file, so a record type used from another one needs its
// instantiation listed here or the program won't link.
template void DataCollection::KeepParams(const TimeGraphParams&);
template void DataCollection::KeepParams(const PhotogateTimingParams&);

template <class Params>
bool DataCollection::GetModeParams(Params& params) const {
  if (!IsFor(&params, mMode)) return false;
  params = ParamsOf<Params>();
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

bool DataCollection::ConvertTrigger(unsigned sensorId, const Conversion* from,
                                    const Conversion& to) {
  auto params = ParamsOf<TimeGraphParams>();
  // Without the test for 0, a call with no sensor would match a record that has no trigger sensor.
  if (!sensorId || params.triggering.sensor != sensorId) return false;
  // A trigger at 20 °C becomes one at 68 °F.
  params.triggering.threshold = ConvertReading(params.triggering.threshold, from, &to);
  KeepParams(params);
  // In another mode the record is converted all the same, but nothing is saved and the answer is
  // false.
  return mMode == CollectionMode::kTimeBased && SaveSettings(true);
}

void DataCollection::Reset() {
  mMode = CollectionMode::kTimeBased;
  {
    MutexLock lock(mParamsMutex);
    // Clears the records of all modes, not just the current one. Nothing is written to the
    // document here.
    mParams = {};
  }
  ResetSensors();
}

// ---- sensors

std::shared_ptr<const DataCollection::SensorList> DataCollection::Sensors() const {
  MutexLock lock(mSensorsMutex);
  // A published list is never altered; adding and removing put a new one in its place. Whoever
  // holds this pointer can go through it without the lock.
  return mSensors;
}

bool DataCollection::AddSensor(std::shared_ptr<Sensor> sensor) {
  MutexLock lock(mSensorsMutex);
  // Copying and replacing happen under one lock, or two changes at the same time could lose one of
  // them.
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
  // The local keeps this list alive while `found` points into it.
  const auto sensors = Sensors();
  const auto found = std::ranges::find(*sensors, id, &Sensor::GetId);
  return found != sensors->end() ? *found : nullptr;
}

bool DataCollection::HasSensors() const {
  return std::ranges::any_of(*Sensors(), [](const auto& sensor) {
    const auto device = sensor->GetDevice();
    // A sensor without a device counts only if it has no channel either. An empty list gives
    // false.
    return device ? device->IsConnected() : !sensor->HasChannel();
  });
}

std::vector<std::shared_ptr<Device>> DataCollection::GetCollectionDevices() const {
  std::vector<std::shared_ptr<Device>> devices;
  for (const auto& sensor : GetSensors()) {
    auto device = sensor->GetDevice();
    // Two sensors on one device yield one entry, at the place of the first. Sensors without a
    // device are skipped.
    if (device && std::ranges::find(devices, device) == devices.end())
      devices.push_back(std::move(device));
  }
  return devices;
}

void DataCollection::ResetSensors() {
  for (const auto& sensor : GetSensors()) {
    sensor->RestoreCalibration();
    if (const auto conversion = sensor->GetDefaultConversion())
      sensor->SetUnit(conversion->GetUnits(), false);
    sensor->SetModeX4(sensor->GetInfo()->x4);
    sensor->SetZeroOnCollect(sensor->GetInfo()->zeroOnCollect);
    // Told last, when calibration, unit and options are all back.
    if (sensor->HasChannel()) SensorWorld::Instance()->OnSensorCalibrationChanged(sensor);
  }
}

void DataCollection::EnableLiveVoltages(bool on) {
  SensorWorld::Instance()->EnableLiveVoltageReadouts(on);
}

// ---- preparing a run

bool DataCollection::Prepare() {
  if (mRunning) return true;
  // A run that ends by itself may still be stopping the devices.
  if (mThread.joinable()) {
    Log("Collection thread is non-null");
    // A thread that has finished stays joinable until it is joined, and assigning a new
    // std::thread over it would terminate the process.
    mThread.join();
  }

  // Shared by all modes that know runs. The buffers get their size before the devices are
  // prepared; a history of 0 is for modes that don't look back.
  const auto prepare = [this](const CollectionParams& params, size_t history) {
    for (const auto& sensor : GetSensors()) sensor->GetBackBuffer().Resize(history);
    return SensorWorld::Instance()->PrepareForCollection(GetCollectionDevices(), params);
  };
  switch (mMode) {
    case CollectionMode::kTimeBased: {
      const auto params = ParamsOf<TimeGraphParams>();
      return prepare(ForDevices(params), TimeBasedRun::HistoryFor(params.triggering));
    }
    case CollectionMode::kEventsWithEntry:
    case CollectionMode::kSelectedEvents:
      return prepare(Every(ParamsOf<EventsModeParams>().delta), 0);
    case CollectionMode::kDropCounting:
      return prepare(Every(ParamsOf<DropCountingParams>().delta), kPartnerHistory);
    case CollectionMode::kPhotogateTiming:
      return prepare(Every(ParamsOf<PhotogateTimingParams>().delta), kPartnerHistory);
    case CollectionMode::kFullSpectrum:
      // This mode has no record of its own, hence the fixed delta.
      return prepare(Every(1), 0);
    case CollectionMode::kManual:
    case CollectionMode::kLiveReadouts:
      break;  // they know no runs
  }
  return false;
}

// ---- keeps

bool DataCollection::KeepValues(uint64_t timestamp,
                                std::pair<int, bool> accumulateAndAverage) const {
  KeepRequest request;
  // By the clock that nobody sets: the date may change while the run goes on.
  request.time =
      Clock::Seconds() - (Clock::SecondsSinceEpoch() - static_cast<double>(timestamp) / 1000);
  request.accumulate = std::max(accumulateAndAverage.first, 0);
  request.average = accumulateAndAverage.second;
  // A reading needs its time to arrive, however fast they follow each other.
  const double patience = std::max(std::trunc(4 * ParamsOf<EventsModeParams>().delta), 1.0);
  // With a delta of 0.5 the patience is 2 s; with 0.1 it is trunc(0.4) = 0, raised to 1 s. Summing
  // over 10 s with the former gives a deadline 12 s from now.
  request.deadline = Clock::Seconds() + patience + request.accumulate;
  return mKeep.Request(request);
}

bool DataCollection::CancelKeep() const {
  return mKeep.Cancel();
}

// ---- what devices log on their own

bool DataCollection::PrepareRemoteLogging(const TimeGraphParams& params, int deviceId) {
  const auto device = DeviceManager::Instance()->GetDeviceForId(deviceId);
  if (!device) return false;
  if (!params.remoteLogging)
    Log(LogLevel::kWarning, "%s, %d: remoteLogging flag not set!", __func__, __LINE__);
  CollectionParams logging = ForDevices(params);
  // Set whatever the record says, since a missing flag is only logged above. The units are
  // likewise always seconds here.
  logging.remoteLogging = true;
  logging.units = kQorUdmTimeUnitSeconds;
  return device->GetInterface().PrepareRemoteLogging(*device, logging, true);
}

bool DataCollection::RetrieveRemoteData(int deviceId, int runNumber, bool deleteAfterwards) {
  const auto device = DeviceManager::Instance()->GetDeviceForId(deviceId);
  return device && device->GetInterface().RetrieveRemoteData(*device, runNumber, deleteAfterwards);
}

bool DataCollection::DeleteRemoteData(int deviceId) {
  const auto device = DeviceManager::Instance()->GetDeviceForId(deviceId);
  return device && device->GetInterface().DeleteRemoteData(*device);
}

bool DataCollection::DistributeRemoteData() {
  if (mMode != CollectionMode::kTimeBased) {
    Log(" Remote data is only implemented for Time based data collections.");
    return false;
  }
  const auto dataSet = mExperiment.GetDataWorld().GetLatestStoreCollection();
  if (!dataSet) return false;
  bool imported = false;
  for (const auto& sensor : GetSensors()) {
    if (!dataSet->ImportSensorRemoteData(sensor)) continue;
    imported = true;
    // Flushed after each sensor, so its data needn't wait for the import of the next. The import
    // counts even if the delegate is gone.
    if (const auto delegate = mDelegate.Lock()) delegate->FlushUpdateCaches();
  }
  return imported;
}

}  // namespace qor
