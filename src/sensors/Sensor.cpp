#include "src/sensors/Sensor.h"

#include <algorithm>
#include <array>
#include <utility>

namespace qor {

Sensor::Sensor(SensorInfo info, int autoId, uint32_t sensorId)
    : mInfo(std::move(info)),
      mSensorId(sensorId),
      mSingleValue(IsSingleValueAutoId(autoId)),
      mActiveConversion(mInfo.conversions.empty() ? nullptr : mInfo.conversions.front()) {}

bool Sensor::IsSingleValueAutoId(int autoId) {
  constexpr std::array kSingleValueSensorAutoIds = {530, 531, 532, 534};
  return std::ranges::find(kSingleValueSensorAutoIds, autoId) != kSingleValueSensorAutoIds.end();
}

bool Sensor::IsSpectrumDataMode() const {
  return mInfo.dataMode == SensorDataMode::kTransmittance ||
         mInfo.dataMode == SensorDataMode::kAbsorbance ||
         mInfo.dataMode == SensorDataMode::kIntensity;
}

std::shared_ptr<const Conversion> Sensor::GetActiveConversion() const {
  MutexLock lock(mMutex);
  return mActiveConversion;
}

std::string Sensor::GetUnits() const {
  const auto conversion = GetActiveConversion();
  return conversion ? conversion->GetUnits() : "";
}

Range Sensor::GetRange() const {
  const auto conversion = GetActiveConversion();
  return conversion ? conversion->GetRange() : Range();
}

Precision Sensor::GetPrecision() const {
  const auto conversion = GetActiveConversion();
  return {.precision = conversion ? conversion->decimalPlaces : 0};
}

double Sensor::GetSMAXY() const {
  const auto conversion = GetActiveConversion();
  return conversion ? mInfo.SMAXY * conversion->GetScaleFactor() : mInfo.SMAXY;
}

bool Sensor::SetUnit(const std::string& units, bool force) {
  {
    MutexLock lock(mMutex);
    if (mActiveConversion && mActiveConversion->GetUnits() == units && !force) return false;
    const auto found = std::ranges::find_if(
        mInfo.conversions, [&](const auto& conversion) { return conversion->GetUnits() == units; });
    if (found == mInfo.conversions.end()) return false;
    mActiveConversion = *found;
  }
  mDelegates.ForEach([this](const auto& delegate) { delegate->OnPropertiesChanged(*this); });
  return true;
}

bool Sensor::SetSelectedWavelength(double wavelength) {
  if (mSelectedWavelength.exchange(wavelength) == wavelength) return false;
  mDelegates.ForEach([this](const auto& delegate) { delegate->OnPropertiesChanged(*this); });
  return true;
}

std::shared_ptr<RemoteLog> Sensor::GetRemoteLog() const {
  MutexLock lock(mMutex);
  return mRemoteLog;
}

void Sensor::SetRemoteLog(std::shared_ptr<RemoteLog> log) {
  MutexLock lock(mMutex);
  mRemoteLog.swap(log);
}

}  // namespace qor
