// How sensors come and go, and the data mode that they are all given.

#include <strings.h>

#include <algorithm>
#include <chrono>

#include "document/qor_udm_data.h"
#include "src/devices/Contained.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceHost.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"
#include "src/sensors/SensorWorldDelegate.h"

namespace qor {
namespace {

// How often a device that waits for the attachment lock looks whether it is being disconnected.
constexpr std::chrono::milliseconds kDisconnectPoll{10};

constexpr std::pair<const char*, SpectrumDataMode> kSpectrumCalibrations[] = {
    {"spec_absorbance", SpectrumDataMode::kAbsorbance},
    {"spec_transmittance", SpectrumDataMode::kTransmittance},
    {"spec_intensity", SpectrumDataMode::kIntensity},
    {"spec_fluorescence", SpectrumDataMode::kFluorescence},
};

}  // namespace

// ---- the attachment lock

SensorWorld::AttachmentLock SensorWorld::LockAttachment() {
  MutexLock lock(mAttachmentMutex);
  while (mAttachmentLocked) mAttachmentReleased.Wait(lock);
  mAttachmentLocked = true;
  return AttachmentLock(this);
}

SensorWorld::AttachmentLock SensorWorld::LockAttachmentFor(const Device& device) {
  do {
    MutexLock lock(mAttachmentMutex);
    if (mAttachmentLocked) mAttachmentReleased.WaitFor(lock, kDisconnectPoll);
    if (!std::exchange(mAttachmentLocked, true)) return AttachmentLock(this);
  } while (device.IsConnected());
  return nullptr;
}

void SensorWorld::ReleaseAttachment() {
  MutexLock lock(mAttachmentMutex);
  mAttachmentLocked = false;
  mAttachmentReleased.NotifyAll();
}

// ---- coming and going

bool SensorWorld::CreateAndAttachSensor(std::shared_ptr<SensorInfo> info, int autoId,
                                        DeviceChild& channel) {
  channel.WaitForSourceId();  // not under the lock, which the loop may need before it gives one
  if (!DeviceHost::Get()->TakesSensorsOf(channel.GetDevice())) return false;
  const auto sensor = std::make_shared<Sensor>(std::move(info), autoId);
  if (!channel.AttachSensor(sensor)) {
    Log("Failed to attach sensor to DeviceChild instance");
    return false;
  }
  AttachmentLock attachment = LockAttachmentFor(channel.GetDevice());
  if (!attachment) {
    channel.DetachSensor();
    return false;
  }
  Admit(sensor);
  attachment.reset();

  // Another thread may have detached it before the world listened.
  if (channel.GetSensor() != sensor) RemoveSensor(sensor);
  sensor->OnConnected();
  return true;
}

void SensorWorld::Admit(const std::shared_ptr<Sensor>& sensor) {
  Contained("CreateAndAttachSensor", [&] { SetSensorId(*sensor); });  // it may call the driver
  const SpectrumDataMode mode = sensor->GetInfo()->GetSpectrumDataMode();
  if (mSpectrumDataModePending && mode != mSpectrumDataMode) {
    Log(LogLevel::kWarning,
        "CreateAndAttachSensor(): pending spec mode change to 0x%x, but currently 0x%x",
        static_cast<unsigned>(mSpectrumDataMode.load()), static_cast<unsigned>(mode));
  }

  MutexLock lock(mMutex);
  mArrivingSensor = sensor;
  lock.Unlock();
  Tell("CreateAndAttachSensor", [&](auto& delegate) {
    Log("CreateAndAttachSensor: sensor id %u", sensor->GetId());
    delegate.OnSensorAdded(sensor);
  });
  sensor->GetDelegates().Append(mAsObserver);
  lock.Lock();
  mSensors.push_back(std::exchange(mArrivingSensor, nullptr));
}

void SensorWorld::OnConnected(Sensor& connected) {
  const auto sensor = LookupSensor(&connected);
  const auto channel = connected.GetChannel();
  if (!sensor || !channel) return;
  const AttachmentLock attachment = LockAttachmentFor(channel->GetDevice());
  if (!attachment) return;

  if (const Sensor::Record record = sensor->GetRecord(); record.sensorId != 0) {
    qor_udm_sensor_set_channel(record.documentId, record.sensorId, channel->GetChannel());
    qor_udm_sensor_set_source(record.documentId, record.sensorId, channel->GetSourceId());
  }
  ApplySpectrumDataMode();
  Tell(__func__, [&](auto& delegate) { delegate.OnSensorOnline(sensor); });
}

void SensorWorld::OnDisconnected(Sensor& disconnected) {
  if (const auto sensor = LookupSensor(&disconnected)) Dismiss(__func__, sensor);
}

bool SensorWorld::RemoveSensor(std::shared_ptr<Sensor> sensor) {
  return Dismiss(__func__, sensor);
}

// Off the list first: of two threads that get here at once, only one reports.
bool SensorWorld::Dismiss(const char* operation, const std::shared_ptr<Sensor>& sensor) {
  MutexLock lock(mMutex);
  if (std::erase(mSensors, sensor) == 0) return false;
  lock.Unlock();
  sensor->GetDelegates().Remove(mAsObserver);
  Tell(operation, [&](auto& delegate) { delegate.OnSensorRemoved(sensor); });
  return true;
}

// ---- lookups

SensorWorld::Sensors SensorWorld::GetSensors() const {
  MutexLock lock(mMutex);
  return mSensors;
}

std::shared_ptr<Sensor> SensorWorld::FindSensor(
    const std::function<bool(const Sensor&)>& matches) const {
  MutexLock lock(mMutex);
  Sensors sensors = mSensors;
  if (mArrivingSensor) sensors.push_back(mArrivingSensor);
  lock.Unlock();
  const auto found = std::ranges::find_if(sensors, [&](auto& sensor) { return matches(*sensor); });
  return found != sensors.end() ? *found : nullptr;
}

std::shared_ptr<Sensor> SensorWorld::GetSensorById(uint32_t sensorId) const {
  return FindSensor([&](const Sensor& sensor) { return sensor.GetId() == sensorId; });
}

std::shared_ptr<Sensor> SensorWorld::GetSensorByAutoId(int autoId) const {
  return FindSensor([&](const Sensor& sensor) { return sensor.GetAutoId() == autoId; });
}

std::shared_ptr<Sensor> SensorWorld::LookupSensor(const Sensor* wanted) const {
  return FindSensor([&](const Sensor& sensor) { return &sensor == wanted; });
}

// ---- spectrometers

void SensorWorld::SetSpectrumDataMode(SpectrumDataMode mode, bool deferApply) {
  if (mSpectrumDataMode.exchange(mode) == mode) return;
  mSpectrumDataModePending = true;
  if (!deferApply) ApplySpectrumDataMode();
}

void SensorWorld::QueueSpectrumDataModeFromCalibration(const char* name) {
  if (!name) return;
  for (const auto& [calibration, mode] : kSpectrumCalibrations)
    if (strcasecmp(name, calibration) == 0) SetSpectrumDataMode(mode, true);
}

void SensorWorld::ApplySpectrumDataMode() {
  if (!mSpectrumDataModePending) return;
  const Sensors sensors = GetSensors();
  if (sensors.empty()) {
    Log("SensorWorld::ApplySpectrumDataMode() called, but sensor list is empty. Ignoring.");
    return;
  }
  mSpectrumDataModePending = false;  // first, so that a mode that is set meanwhile isn't lost
  for (const auto& sensor : sensors) {
    const auto channel = sensor->GetChannel();
    const auto device = sensor->GetDevice();
    if (!channel || !device) continue;
    channel->Update();
    Tell(__func__, [&](auto& delegate) { delegate.OnSpecSettingsUpdated(device); });
  }
}

}  // namespace qor
