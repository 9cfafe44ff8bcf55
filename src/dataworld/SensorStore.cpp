/*
 * Reduces a sensor's measurements to single numbers, converts them from the sensor's base unit to
 * the unit of the cells and writes them into the column. Conversion and writing share one hold of
 * mUnitMutex, and any update signal follows once that lock is gone. For a change of unit, HoldUnit
 * pins the present conversion, and TransformValues converts the cells and ends the pin in one
 * locked step. Beside the cells, UpdateGroup carries unit, range, precision and the like from the
 * sensor to the column's group.
 */
#include "src/dataworld/SensorStore.h"

#include <cmath>

#include "src/dataworld/Color.h"
#include "src/dataworld/DataGroup.h"
#include "src/devices/Data.h"
#include "src/devices/RemoteLog.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// How far from the chosen wavelength a point of a spectrum still counts.
constexpr double kWindow = 5.0;

}  // namespace

double ValueOf(const Data& data) {
  if (data.kind != Data::kPoints) return data.calibratedValue;
  double sum = 0.0;
  int count = 0;
  for (const auto& [x, y] : data.points) {
    // The negated test also drops a point whose distance is NaN, which a plain `>` would let
    // through. With the centre at 500, the points (494, 0.9), (496, 0.2) and (503, 0.4) give (0.2
    // + 0.4) / 2 = 0.3, because 494 is 6 away.
    if (!(std::abs(x - data.windowCenter) <= kWindow) || std::isnan(y)) continue;
    sum += y;
    ++count;
  }
  // 0 would be a plausible absorbance.
  return count ? sum / count : std::nan("");
}

// The pointer is copied into mSensor, not moved, because the body still reads `sensor`.
SensorStore::SensorStore(StoreCollection& dataSet, uint32_t columnId,
                         const _QorUdmDatacolumnInfo& info, uint32_t siblingColumnId, bool before,
                         std::shared_ptr<Sensor> sensor, uint32_t sensorId)
    : DataStoreT<double>(dataSet, columnId, info, siblingColumnId, before),
      mSensorId(sensorId),
      mSensor(sensor) {
  const auto& group = GetGroup();
  if (sensor && group) {
    const double wavelength = sensor->GetSelectedWavelength();
    // A group wavelength of 0 counts as not chosen, so one that is set already is kept. A negative
    // wavelength of the sensor passes this test and is stored as 0.
    if (group->GetParams()->wavelength == 0.0 && wavelength != 0.0) {
      group->SetWavelength(wavelength >= 0.0 ? wavelength : 0.0);
      group->NotifyParams();
    }
    // A colour that SetHexColor refuses becomes "auto".
    Color color;
    group->SetColor(color.SetHexColor(sensor->GetColor()) ? color.GetHexColor() : "auto", false,
                    false);
  }
  UpdateGroup(&info);
}

// A unit held by the original isn't carried over: mHeldUnit starts empty in the copy, which shares
// the sensor.
SensorStore::SensorStore(const SensorStore& other, uint32_t columnId, StoreCollection& dataSet)
    : DataStoreT<double>(other, columnId, dataSet),
      mSensorId(other.mSensorId),
      mSensor(other.GetSensor()) {}

std::shared_ptr<Sensor> SensorStore::GetSensor() const {
  MutexLock lock(mSensorMutex);
  return mSensor;
}

// After the swap the parameter owns the former sensor, which is let go when the lock has been
// released already.
void SensorStore::SetSensor(std::shared_ptr<Sensor> sensor) {
  MutexLock lock(mSensorMutex);
  mSensor.swap(sensor);
}

void SensorStore::UpdateGroup(const _QorUdmDatacolumnInfo* info) {
  const auto& group = GetGroup();
  if (!group) return;
  const auto sensor = GetSensor();
  group->SetSensorId(static_cast<int>(mSensorId), true, false);
  // Without a sensor, just its id and a live readout setting from `info` are set; unit, range and
  // precision stay as they are.
  if (!sensor) {
    if (info && info->mask & kQorUdmColumnShowLiveReadout)
      group->SetMetered(info->show_live_readout, true, false);
    group->ApplyParams();
    return;
  }

  std::string unit = sensor->GetUnits();
  Range range = sensor->GetRange();
  double smaxy = sensor->GetSMAXY();
  if (const auto conversion = sensor->GetActiveConversion()) {
    unit = conversion->GetUnits();
    range = conversion->GetRange();
    // A conversion whose SMAXY is within 1e-9 of 0 leaves the sensor's own value in place.
    if (std::abs(conversion->GetSMAXY()) >= 1e-9) smaxy = conversion->GetSMAXY();
  }
  Precision precision = sensor->GetPrecision();
  if (info && info->mask & kQorUdmColumnPrecision) {
    precision = {.precision = static_cast<int32_t>(info->precision_digits),
                 .useSigFigs = info->significant_figures,
                 .useSciNotation = info->force_scientific,
                 .automatic = info->automatic_precision};
  }
  // A sensor without this preference leaves the group's base flag alone rather than clearing it.
  if (sensor->PrefersBase()) group->SetBase(true, true, false);
  group->SetPrecision(precision, true, false);
  group->SetPlotted(sensor->IsPlotted(), true, false);
  group->SetMetered(sensor->IsMetered(), true, false);
  group->SetUnit(unit, true, false);
  group->SetSMAXY(smaxy, true, false);
  group->SetRange(range, true, false);
  group->ApplyParams();
}

void SensorStore::SetUnit(const std::string& unit, bool force) {
  const auto sensor = GetSensor();
  if (sensor && sensor->SetUnit(unit, force)) UpdateGroup(nullptr);
}

bool SensorStore::HoldsSingleValue() const {
  const auto sensor = GetSensor();
  return sensor && sensor->IsSingleValue();
}

void SensorStore::WarnAboutSingleValue() const {
  const std::string name = GetGroup() ? GetGroup()->GetParams()->name : "";
  Log(LogLevel::kWarning, "Sensor column '%s' can hold only one value", name.c_str());
}

bool SensorStore::CanHold(uint32_t row) const {
  const bool can = !row || !HoldsSingleValue();
  if (!can) WarnAboutSingleValue();
  return can;
}

void SensorStore::ConvertToCellUnit(std::span<double> values) const {
  const auto sensor = GetSensor();
  // mHeldUnit has three states. Empty, it follows the sensor's active conversion; holding a
  // conversion, it applies that one whatever the sensor says; holding a null pointer, it pins the
  // base unit, so the values stay as they are. Testing the inner pointer instead of the optional
  // would lose the last case.
  const auto conversion = mHeldUnit ? *mHeldUnit : sensor ? sensor->GetActiveConversion() : nullptr;
  if (!conversion) return;
  for (double& value : values) value = conversion->Convert(value);
}

bool SensorStore::ConvertAndWrite(uint32_t row, std::span<double> values, size_t count,
                                  bool quiet) {
  {
    // One lock spans both steps, so TransformValues can't convert the cells between them and leave
    // a value in the former unit behind. `values` stays converted even when the write fails.
    MutexLock lock(mUnitMutex);
    ConvertToCellUnit(values);
    if (!Cells().Write(row, values.first(count), true)) return false;
  }
  if (!quiet) SignalUpdated();
  return true;
}

void SensorStore::HoldUnit() {
  const auto sensor = GetSensor();
  MutexLock lock(mUnitMutex);
  mHeldUnit = sensor ? sensor->GetActiveConversion() : nullptr;
}

void SensorStore::ReleaseUnit() {
  MutexLock lock(mUnitMutex);
  mHeldUnit.reset();
}

bool SensorStore::TransformValues(const std::shared_ptr<const Conversion>& from,
                                  const std::shared_ptr<const Conversion>& to) {
  // The hold ends and the cells are converted under one lock, so the next write meets converted
  // cells together with the sensor's current conversion.
  MutexLock lock(mUnitMutex);
  mHeldUnit.reset();
  return DataStoreT<double>::TransformValues(from, to);
}

// Returns the new row, or 0 when the value is refused or the append fails; 0 is also the number of
// the first row. A NaN from ValueOf is appended like a number.
uint32_t SensorStore::AppendData(const std::shared_ptr<Data>& data) {
  if (HoldsSingleValue() && GetCount()) {
    WarnAboutSingleValue();
    return 0;
  }
  double value = ValueOf(*data);
  uint32_t row = 0;
  {
    MutexLock lock(mUnitMutex);
    ConvertToCellUnit({&value, 1});
    if (!Cells().Append({&value, 1}, &row, true)) return 0;
  }
  SignalUpdated();
  return row;
}

// Wrapped as a calibrated measurement, the value takes AppendData's path: it is converted from the
// base unit, and a single-value sensor can refuse it.
uint32_t SensorStore::AddValue(double value) {
  auto data = std::make_shared<Data>();
  data->kind = Data::kCalibrated;
  data->calibratedValue = value;
  return AppendData(data);
}

bool SensorStore::SetData(uint32_t row, const std::shared_ptr<Data>& data, bool quiet) {
  if (!CanHold(row)) return false;
  double value = ValueOf(*data);
  return ConvertAndWrite(row, {&value, 1}, 1, quiet);
}

bool SensorStore::SetData(uint32_t row, double* values, uint32_t count) {
  if (!HoldsSingleValue()) return ConvertAndWrite(row, {values, count}, count, false);
  if (row && GetCount()) {
    WarnAboutSingleValue();
    return true;
  }
  // The whole span goes in, so all of the caller's values come back converted, while at most one
  // is written: count 4 writes one, count 0 none.
  return ConvertAndWrite(row, {values, count}, std::min(count, 1U), false);
}

bool SensorStore::SetLoggedData(uint32_t row, std::span<double> values) {
  return ConvertAndWrite(row, values, values.size(), true);
}

bool SensorStore::SetConvertedData(uint32_t row, const std::shared_ptr<Data>& data) {
  const double value = ValueOf(*data);
  return !CanHold(row) || Cells().Write(row, {&value, 1}, false);
}

bool SensorStore::UpdateOfflineOriginData(const Sensor& sensor) {
  const auto log = sensor.GetRemoteLog();
  if (!log || !log->GetLoggingStartTime()) return false;
  // `info` keeps raw pointers into these strings, so they have to live until the document call
  // below has returned.
  const std::string name = log->GetOrderCode();
  const std::string id = log->GetSerialNumber();
  _QorUdmDatacolumnInfo info;
  info.origin_name = name.c_str();
  info.origin_id = id.c_str();
  info.origin_timestamp = static_cast<int64_t>(log->GetLoggingStartTime());
  info.mask = kQorUdmColumnOrigin;
  return qor_udm_datacolumn_set_info(GetDocumentId(), GetColumnId(), &info);
}

std::shared_ptr<DataStore> SensorStore::Clone(uint32_t columnId, StoreCollection& dataSet) const {
  return std::make_shared<SensorStore>(*this, columnId, dataSet);
}

}  // namespace qor
