/*
 * Carries readings from the device's thread through calibration into the ring, and keeps the
 * user's choices of unit, wavelength, sign and zero. Units and coefficients live in the
 * calibration object, while the record, the latest reading and the remembered coefficients are
 * guarded here by mMutex. Setters that matter to others change the state first, then write the
 * record, then tell the observers. Where both locks are needed, mMutex is taken before the
 * calibration's.
 */
#include "src/sensors/Sensor.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

#include "document/qor_udm_data.h"
#include "src/devices/Data.h"
#include "src/host/Logger.h"

namespace qor {

// mInfo is declared first and so is initialized first, which lets the later initializers read x4
// and zeroOnCollect from it even when a blank entry had to be made.
Sensor::Sensor(std::shared_ptr<SensorInfo> info, int autoId)
    : mInfo(info ? std::move(info) : SensorInfo::Create("", SensorType::kAnalog, "", autoId)),
      mAutoId(autoId),
      mSingleValue(IsSingleValueAutoId(autoId)),
      mModeX4(mInfo->x4),
      mZeroOnCollect(mInfo->zeroOnCollect) {
  // Gives RestoreCalibration something to go back to from the start.
  SaveCalibration();
}

// ---- who it is

bool Sensor::IsSingleValueAutoId(int autoId) {
  constexpr std::array kSingleValueSensorAutoIds = {530, 531, 532, 534};
  return std::ranges::find(kSingleValueSensorAutoIds, autoId) != kSingleValueSensorAutoIds.end();
}

// Returns a copy made under the lock, so the document id and the sensor id belong together.
Sensor::Record Sensor::GetRecord() const {
  MutexLock lock(mMutex);
  return mRecord;
}

void Sensor::SetRecord(Record record) {
  MutexLock lock(mMutex);
  mRecord = record;
}

bool Sensor::IsSpectrumDataMode() const {
  const SensorDataMode mode = GetDataMode();
  return mode == SensorDataMode::kTransmittance || mode == SensorDataMode::kAbsorbance ||
         mode == SensorDataMode::kIntensity;
}

// ---- observers

void Sensor::OnConnected() {
  // mMutex isn't held during these calls, so a delegate can use getters that lock it.
  mDelegates.ForEach([this](const auto& delegate) { delegate->OnConnected(*this); });
}

void Sensor::OnDisconnected() {
  mDelegates.ForEach([this](const auto& delegate) { delegate->OnDisconnected(*this); });
}

void Sensor::OnPropertiesChanged() {
  mDelegates.ForEach([this](const auto& delegate) { delegate->OnPropertiesChanged(*this); });
}

// ---- measurements

size_t Sensor::AddMeasurements(std::span<std::shared_ptr<Data>> records) {
  // front() and back() below need at least one record.
  if (records.empty()) return 0;
  // The exchange lets one batch at most answer each request for a zero. It must come before
  // Calibrate, so that this batch is already measured from the new zero.
  if (mTakesZero.exchange(false)) GetCalibration()->SetRawZero(records.front()->rawValue);
  GetCalibration()->Calibrate(records);
  {
    // Has to precede Append, which moves the records out of the span. The latest reading is
    // therefore kept even if the ring has no room for it.
    MutexLock lock(mMutex);
    mLatestMeasurement = records.back();
  }
  return mBuffer.Append(records);
}

void Sensor::ClearMeasurements() {
  // Needs both the setting and a sensor that supports it; otherwise a request left from an earlier
  // run is withdrawn.
  mTakesZero = GetZeroOnCollect() && HasZeroOnCollect();
  mBuffer.Clear();
  MutexLock lock(mMutex);
  mLatestMeasurement.reset();
}

std::shared_ptr<Data> Sensor::GetLatestMeasurement() const {
  MutexLock lock(mMutex);
  return mLatestMeasurement;
}

// ---- how it is shown

std::string Sensor::GetUnits() const {
  const auto conversion = GetActiveConversion();
  return conversion ? conversion->GetUnits() : "";
}

Range Sensor::GetRange() const {
  const auto conversion = GetActiveConversion();
  return conversion ? conversion->GetRange() : Range();
}

// The mode adds one digit, so 2 becomes 3. The cap at one below the largest int keeps that
// addition from overflowing.
Precision Sensor::GetPrecision() const {
  if (!GetActiveConversion()) return {};
  constexpr int kMost = std::numeric_limits<int>::max() - 1;
  return {.precision = std::min(GetCalibration()->GetPrecision(), kMost) + (mModeX4 ? 1 : 0)};
}

// Scales the calibration's value to the active unit: 2 with a scale factor of 100 gives 200.
double Sensor::GetSMAXY() const {
  const auto conversion = GetActiveConversion();
  return GetCalibration()->SMAXY * (conversion ? conversion->GetScaleFactor() : 1.0);
}

bool Sensor::SetUnit(const std::string& units, bool force) {
  const auto before = GetActiveConversion();
  if (before && before->GetUnits() == units && !force) return false;
  if (!SetActiveConversion(units)) return false;

  _QorUdmSensorInfo info;  // owns nothing
  DescribeUnits(info);
  info.mask = kQorUdmSensorUnits;
  Log("Changing sensor units: internal %s, usr %s", info.calibration_units, units.c_str());
  Log("Conversion index %d", static_cast<int>(info.conversion_index));
  // A failed write is only logged: the unit has already changed, so the observers are told and the
  // result is still true.
  if (!WriteRecord(info)) Log("Failed to updated Sensor in UDM.");
  OnPropertiesChanged();
  return true;
}

Sensor::ConversionPtr Sensor::SetActiveConversion(const std::string& units) {
  return GetCalibration()->SetActiveConversion(units);
}

Sensor::ConversionPtr Sensor::SetActiveConversion(size_t index) {
  return GetCalibration()->SetActiveConversion(index);
}

bool Sensor::SetSelectedWavelength(double wavelength) {
  // Swapping and comparing in one step means that of two threads setting the same new value only
  // one goes on to write it.
  if (mSelectedWavelength.exchange(wavelength) == wavelength) return false;
  _QorUdmSensorInfo info;
  info.ocean_optics_wavelength = wavelength;
  info.mask = kQorUdmSensorWavelength;
  if (!WriteRecord(info)) {
    Log("Failed to set sensor %u wavelength", GetId());
    return false;
  }
  OnPropertiesChanged();
  return true;
}

// ---- its record

void Sensor::DescribeUnits(_QorUdmSensorInfo& info) const {
  // The pointers stored below outlast these local owners because the calibration keeps its
  // conversions. Missing ones become empty texts, never null, so the fields can be printed.
  const auto base = GetBaseConversion();
  const auto active = GetActiveConversion();
  info.calibration_units = base ? base->internalUnits.c_str() : "";
  info.calibration_pretty_units = base ? base->units.c_str() : "";
  info.calibration_id_name = base ? base->id.c_str() : "";
  info.conversion_base_unit = active ? active->units.c_str() : "";
  info.conversion_index = static_cast<uint32_t>(GetActiveConversionIndex());
}

bool Sensor::WriteRecord(const _QorUdmSensorInfo& info) const {
  // Works on a copy, so mMutex is free during the call into the document. A document id of 0 means
  // no record, and the call is skipped.
  const Record record = GetRecord();
  return record.documentId != 0 &&
         qor_udm_sensor_set_info(record.documentId, record.sensorId, &info);
}

// ---- calibration

void Sensor::SaveCalibration() {
  // One lock covers coefficients and flag, so the remembered pair fits together. Clearing
  // mUserCoeffs makes the saved set the one in force.
  MutexLock lock(mMutex);
  mSavedCoeffs = GetCalibration()->GetCoeffs();
  mSavedReversed = mReversed;
  mUserCoeffs.clear();
}

void Sensor::RestoreCalibration() {
  MutexLock lock(mMutex);
  GetCalibration()->SetCoeffs(mSavedCoeffs);
  // A zero taken since then is dropped too, as it isn't part of the saved coefficients.
  GetCalibration()->SetRawZero(0);
  mReversed = mSavedReversed;
  mUserCoeffs.clear();
}

bool Sensor::SetUserCoeffs(const std::vector<double>& coeffs) {
  MutexLock lock(mMutex);
  if (!GetCalibration()->SetCoeffs(coeffs)) return false;
  // Kept without the reversal, whatever the present sign. A rejected set has returned above and
  // leaves the earlier one in place.
  mUserCoeffs = mReversed ? GetCalibration()->Negated(coeffs) : coeffs;
  return true;
}

bool Sensor::GetReversed() const {
  MutexLock lock(mMutex);
  return mReversed;
}

bool Sensor::SetReverse() {
  MutexLock lock(mMutex);
  // The flag turns only after the coefficients did, so the two can't disagree.
  if (!GetCalibration()->Negate()) return false;
  mReversed = !mReversed;
  return true;
}

bool Sensor::SetReversed(bool reversed) {
  MutexLock lock(mMutex);
  mReversed = reversed;
  return true;
}

// ---- settings

Sensor::Settings Sensor::GetSettings() const {
  // GetUnits and GetCoeffs don't take mMutex, so they can be called under it. GetRecord and
  // GetReversed do, which is why those members are read directly.
  MutexLock lock(mMutex);
  return {.record = mRecord,
          .coeffs = GetCalibration()->GetCoeffs(),
          .units = GetUnits(),
          .selectedWavelength = mSelectedWavelength,
          .reversed = mReversed,
          .modeX4 = mModeX4,
          .zeroOnCollect = mZeroOnCollect};
}

void Sensor::RestoreSettings(const Settings& settings) {
  // Done before the lock is taken and before the coefficients are set, so the saved coefficients
  // have the last word.
  if (settings.modeX4 != mModeX4) SetModeX4(settings.modeX4);
  if (settings.units != GetUnits()) SetActiveConversion(settings.units);
  mSelectedWavelength = settings.selectedWavelength;
  mZeroOnCollect = settings.zeroOnCollect;
  MutexLock lock(mMutex);
  mRecord = settings.record;
  GetCalibration()->SetCoeffs(settings.coeffs);
  mReversed = settings.reversed;
}

}  // namespace qor
