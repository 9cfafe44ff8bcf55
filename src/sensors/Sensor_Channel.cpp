// What a sensor needs its channel, or the channel's device, for.

#include <cmath>

#include "src/devices/Contained.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceHost.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

void LogNoChannel(const char* operation, int line) {
  Log(LogLevel::kError, "%s, %d: no channel for sensor, disconnected?", operation, line);
}

}  // namespace

void Sensor::Connect(DeviceChild* channel) {
  if (HasChannel()) Disconnect();
  SetChannel(channel);
  OnConnected();
}

void Sensor::Disconnect() {
  // The channel may be about to end: it must be forgotten whatever an observer does.
  Contained("OnDisconnected", [this] { OnDisconnected(); });
  SetChannel(nullptr);
}

void Sensor::SetChannel(DeviceChild* channel) {
  MutexLock lock(mMutex);
  mChannel = channel;
}

bool Sensor::HasChannel() const {
  MutexLock lock(mMutex);
  return mChannel != nullptr;
}

bool Sensor::IsAttachedTo(const DeviceChild& channel) const {
  MutexLock lock(mMutex);
  return mChannel == &channel;
}

std::shared_ptr<DeviceChild> Sensor::GetChannel() const {
  // Under the lock, because a channel can't end before it has taken itself out.
  MutexLock lock(mMutex);
  return mChannel ? mChannel->Share() : nullptr;
}

std::shared_ptr<Device> Sensor::GetDevice() const {
  const auto channel = GetChannel();
  return channel ? std::shared_ptr<Device>(channel, &channel->GetDevice()) : nullptr;
}

uint32_t Sensor::GetExperimentId() const {
  // Not through the device, which may have lost its last owner and still has news to give.
  return HasChannel() ? DeviceHost::Get()->GetExperimentId() : 0;
}

bool Sensor::IsHXL() const {
  const auto channel = GetChannel();
  return channel && channel->IsHXL();
}

bool Sensor::IsGCDevice() const {
  const auto device = GetDevice();
  return device && device->IsGCDevice();
}

std::shared_ptr<RemoteLog> Sensor::GetRemoteLog() const {
  const auto channel = GetChannel();
  return channel ? channel->GetRemoteLog() : nullptr;
}

bool Sensor::SaveCalibrationToDDS(const std::string& units, int page, bool makeActive) {
  const auto channel = GetChannel();
  if (!channel) {
    LogNoChannel(__func__, __LINE__);
    return false;
  }
  MutexLock lock(mMutex);
  std::vector<double> coeffs = mUserCoeffs.empty() ? mSavedCoeffs : mUserCoeffs;
  lock.Unlock();

  if (page != 0 && !GetCalibration()->ConvertForDDS(units, coeffs)) {
    Log(LogLevel::kError, "%s, %d: failed to apply DDS conversion", __func__, __LINE__);
    return false;
  }
  return channel->SaveCalibrationToDDS(page, makeActive, coeffs);
}

pp::VarDictionary Sensor::GetSensorCalibrationSaveParams() {
  if (const auto channel = GetChannel()) return channel->GetSensorCalibrationSaveParams();
  LogNoChannel(__func__, __LINE__);
  return {};
}

bool Sensor::SetZero(double value) {
  Calibration& calibration = *GetCalibration();
  const bool isRotary = calibration.GetType() == CalibrationType::kRotary;
  if (isRotary || calibration.GetType() == CalibrationType::kLinear) {
    if (!std::isfinite(value)) return false;
    const auto base = GetBaseConversion();
    const auto active = GetActiveConversion();
    if (base && active != base) value = active->Unconvert(value);
    if (isRotary) {
      calibration.SetRawZero(calibration.GetRawZero() + value * calibration.GetNthCoeff(0));
    } else {
      calibration.SetNthCoeff(0, calibration.GetNthCoeff(0) - value);
    }
    return true;
  }
  const auto channel = GetChannel();
  if (!channel) return false;
  const ConfiguringSection section(channel->GetDevice());
  return section && channel->Zero();
}

bool Sensor::HasModeX4() const {
  return HasZeroOnCollect() && mInfo->id != "ENC";
}

void Sensor::SetModeX4(bool on) {
  if (!HasModeX4()) {
    Log("Sensor::SetModeX4: failed to set, mode not supported");
    return;
  }
  mModeX4 = on;
  const auto channel = GetChannel();
  if (!channel) return;
  const ConfiguringSection section(channel->GetDevice());
  if (section && channel->ReSetup()) channel->Zero();
}

bool Sensor::HasZeroOnCollect() const {
  return IsRotary() && !IsHXL() && mInfo->id != "LPS";
}

void Sensor::SetZeroOnCollect(bool on) {
  if (!HasZeroOnCollect()) {
    Log("Sensor::SetZeroOnCollect: failed to set, mode not supported");
    return;
  }
  mZeroOnCollect = on;
}

}  // namespace qor
