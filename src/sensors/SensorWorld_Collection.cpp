// Collections on all devices at once.

#include <algorithm>

#include "src/devices/Device.h"
#include "src/devices/DeviceInterface.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

bool Contains(const SensorWorld::Devices& devices, const std::shared_ptr<Device>& device) {
  return std::ranges::find(devices, device) != devices.end();
}

// Asks every device, whatever the others have answered.
bool AskAll(const SensorWorld::Devices& devices, const std::function<bool(Device&)>& request) {
  bool all = true;
  for (const auto& device : devices) all = request(*device) && all;
  return all;
}

bool HaveAllStarted(const SensorWorld::Devices& devices) {
  return AskAll(devices, [](Device& device) { return device.IsCollecting(true); });
}

// Not without a sensor, nor while it still collects or logs.
bool HasPartInRun(const Device& device) {
  const DeviceCollectionState state = device.GetCollectionState();
  return device.ReadyForCollection() && state != DeviceCollectionState::STARTING &&
         state != DeviceCollectionState::COLLECTING && state != DeviceCollectionState::STOPPING;
}

bool HoldsRun(const Device& device) {
  return device.GetNumberOfLoggedRuns() > 0 || device.GetNumberOfOfflineRuns() > 0;
}

void WarnOfFailedStop(const Device& device) {
  Log("Warning: " + toString(device) + " failed to stop");
}

}  // namespace

SensorWorld::Devices SensorWorld::GetCollectionDevices() const {
  MutexLock lock(mMutex);
  return mCollectionDevices;
}

SensorWorld::Devices SensorWorld::TakeCollectionDevices() {
  MutexLock lock(mMutex);
  return std::exchange(mCollectionDevices, {});
}

bool SensorWorld::PrepareForCollection(const Devices& devices, const CollectionParams& params) {
  // Nobody has stopped a run that a device took away with it, or that ended by itself.
  for (const auto& device : GetCollectionDevices()) {
    if (device->GetCollectionState() != DeviceCollectionState::NOT_COLLECTING) continue;
    MutexLock lock(mMutex);
    std::erase(mCollectionDevices, device);
  }
  if (PrepareDevices(devices, params)) return true;
  CancelCollection();
  return false;
}

bool SensorWorld::PrepareDevices(Devices devices, const CollectionParams& params) {
  std::erase(devices, nullptr);
  if (params.remoteLogging) {
    // To prepare a device for logging costs the run that it holds. So all are asked before that,
    // and those that have something to lose are the last.
    std::stable_partition(devices.begin(), devices.end(),
                          [](const auto& device) { return !HoldsRun(*device); });
    if (!std::ranges::all_of(devices, [&](const auto& each) { return each->CanLog(params); }))
      return false;
  }
  Devices refusing;
  for (const auto& device : devices) {
    if (!params.remoteLogging && !HasPartInRun(*device)) continue;
    if (!device->PrepareForCollection(params)) {
      if (!params.remoteLogging && !device->IsConnected()) continue;
      if (!params.remoteLogging && device->HasRefusedRun()) {
        refusing.push_back(device);
        continue;
      }
      // Its columns would stay empty throughout the run.
      Log(LogLevel::kError, "%s: %s can't take part", __func__, toString(*device).c_str());
      return false;
    }
    MutexLock lock(mMutex);
    if (!Contains(mCollectionDevices, device)) mCollectionDevices.push_back(device);
  }
  const Devices prepared = GetCollectionDevices();
  const auto isTrigger = [&](const Sensor& sensor) {
    return sensor.GetId() == params.trigger.sensor && Contains(prepared, sensor.GetDevice());
  };
  if (prepared.empty() || (params.trigger.enabled && !FindSensor(isTrigger))) return false;
  for (const auto& device : refusing) device->SetError(DeviceError::RUN_REFUSED);
  return true;
}

void SensorWorld::CancelCollection() {
  for (const auto& device : TakeCollectionDevices()) device->CancelPreparation();
}

bool SensorWorld::StartCollection() {
  Log("SensorWorld::StartCollection - Starting Collection");
  const Devices devices = GetCollectionDevices();
  for (const auto& device : devices)
    if (!device->StartCollection(false)) break;
  const bool started = HaveAllStarted(devices);
  Log("SensorWorld::StartCollection - Starting Collection: %s", started ? "OK" : "FAILED");
  if (started) return true;

  // Stopping also takes those that never started back to their live readouts.
  for (const auto& device : TakeCollectionDevices()) {
    const bool wasCollecting = device->IsCollecting(false);
    if (!device->StopCollection() && wasCollecting) WarnOfFailedStop(*device);
  }
  return false;
}

bool SensorWorld::EndRecording() {
  bool isHandingOver = false;
  for (const auto& device : GetCollectionDevices()) isHandingOver |= device->EndRecording();
  return isHandingOver;
}

bool SensorWorld::StopCollection() {
  Log("SensorWorld::StopCollection - Stopping Collection");
  return AskAll(TakeCollectionDevices(), &Device::StopCollection);
}

// ---- logging on the devices

SensorWorld::Devices SensorWorld::GetRemoteLoggingDevices() const {
  Devices logging;
  for (const auto& sensor : GetSensors()) {
    const auto device = sensor->GetDevice();
    if (device && !Contains(logging, device) &&
        device->GetCollectionState() == DeviceCollectionState::COLLECTING &&
        device->GetRunState() == DeviceRunState::REMOTE_MEASURING) {
      logging.push_back(device);
    }
  }
  return logging;
}

bool SensorWorld::StartRemoteCollection() {
  Log("SensorWorld::StartRemoteCollection - Starting Collection");
  Log("%s, %d", __func__, __LINE__);
  const Devices devices = GetCollectionDevices();
  const bool asked =
      AskAll(devices, [](Device& device) { return device.StartRemoteMeasuring(false); });
  Log("%s, %d: success %d", __func__, __LINE__, asked);
  // Also after a refusal: a start that is still under way couldn't be stopped.
  if (HaveAllStarted(devices) && asked) {
    TakeCollectionDevices();  // they are left to themselves, and others may collect meanwhile
    return true;
  }

  for (const auto& device : devices)
    if (!device->StopRemoteMeasuring(true)) WarnOfFailedStop(*device);
  CancelCollection();
  return false;
}

bool SensorWorld::StopRemoteCollection() {
  if (GetSensors().empty()) return false;
  Log("SensorWorld::StopRemoteCollection - Stopping Collection");
  const Devices logging = GetRemoteLoggingDevices();
  const bool stopped =
      AskAll(logging, [](Device& device) { return device.StopRemoteMeasuring(true); });
  CancelCollection();
  return stopped && !logging.empty();
}

}  // namespace qor
