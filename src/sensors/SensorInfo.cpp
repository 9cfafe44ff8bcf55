/*
 * Describes a kind of sensor and derives its data mode from its id. One table, indexed by the
 * value of SensorDataMode, supplies the printed name, the ids that select a mode and the spectrum
 * mode, so its rows must stay in the order of the enum. Entries that are made here or copied have
 * a calibration from the start, and the copy constructor depends on that.
 */
#include "src/sensors/SensorInfo.h"

#include <iterator>
#include <ostream>
#include <string_view>
#include <utility>

#include "src/sensors/Calibration.h"

namespace qor {
namespace {

// Indexed by the value of SensorType, so the order must match that enum.
constexpr const char* kTypeNames[] = {"ANALOG", "DIGITAL", "SPECTRUM"};

// A row may name fewer than four ids; the remaining slots are empty views, which the id search has
// to keep in mind.
struct Mode {
  const char* name;
  std::string_view ids[4] = {};  // of the sensors, and the name in a device map, that select it
  SpectrumDataMode spectrum = SpectrumDataMode::kRaw;
};

// In the order of SensorDataMode.
constexpr Mode kModes[] = {
    {"Analog 10v", {"VP", "30VP"}},
    {"Analog 5v"},
    {"Digital Motion", {"MD", "USB_MD", "motion"}},
    {"Gate", {"QPG", "QPL", "gate"}},
    {"Radiation", {"HXL_RM", "RM", "SRM", "radiation"}},
    {"Drop", {"QDC", "HXLDC", "drop"}},
    {"Spectrum (Transmittance)",
     {"OO_FULL", "spec_transmittance"},
     SpectrumDataMode::kTransmittance},
    {"Spectrum (Absorbance)", {"spec_absorbance"}, SpectrumDataMode::kAbsorbance},
    {"Rotation", {"LPS", "ENC", "RMS"}},
    {"Spectrum (Intensity)", {"spec_intensity"}, SpectrumDataMode::kIntensity},
    {"Spectrum (Fluorescence)", {"spec_fluorescence"}, SpectrumDataMode::kFluorescence},
    {"Blood Pressure"},
};

}  // namespace

std::ostream& operator<<(std::ostream& out, const SensorType& type) {
  const auto index = static_cast<size_t>(type);
  return index < std::size(kTypeNames) ? out << kTypeNames[index] : out;
}

std::ostream& operator<<(std::ostream& out, const SensorDataMode& mode) {
  // The bound is checked because an enum variable can hold a number without a row, such as 12.
  const auto index = static_cast<size_t>(mode);
  return index < std::size(kModes) ? out << kModes[index].name : out;
}

SensorInfo::SensorInfo(const std::string& id, SensorType type, const std::string& name,
                       int autoId) {
  SetId(id);
  this->type = type;
  this->name = name;
  this->autoId = autoId;
  SetCalibration(nullptr);
}

// Dereferences the other's calibration, which is why SetCalibration must never leave it null. The
// origin isn't taken over: a plain copy has none until CopyOf sets it.
SensorInfo::SensorInfo(const SensorInfo& other)
    : SensorTraits(other), mCalibration(std::make_shared<Calibration>(*other.mCalibration)) {}

std::shared_ptr<SensorInfo> SensorInfo::Create(const std::string& id, SensorType type,
                                               const std::string& name, int autoId) {
  return std::make_shared<SensorInfo>(id, type, name, autoId);
}

std::shared_ptr<SensorInfo> SensorInfo::CopyOf(std::shared_ptr<const SensorInfo> entry) {
  auto copy = std::make_shared<SensorInfo>(*entry);
  // Holding the entry keeps its address from being reused, so the pointer comparison in IsCopyOf
  // stays valid for as long as the copy lives.
  copy->mOrigin = std::move(entry);
  return copy;
}

SensorDataMode SensorInfo::GetSensorDataModeFromId(const std::string& id) {
  // An empty id would otherwise match an unused slot of the first row and give kAnalog10V.
  if (id.empty()) return SensorDataMode::kAnalog5V;
  // The row number is the mode: "RMS" stands in row 8, which is kRotation. Modes without ids, such
  // as kBloodPressure, can't be found this way and must be set through the SetId that takes a
  // mode.
  for (size_t mode = 0; mode < std::size(kModes); ++mode)
    for (const std::string_view known : kModes[mode].ids)
      if (known == id) return static_cast<SensorDataMode>(mode);
  return SensorDataMode::kAnalog5V;
}

void SensorInfo::SetId(const std::string& newId, SensorDataMode mode) {
  id = newId;
  dataMode = mode;
}

SpectrumDataMode SensorInfo::GetSpectrumDataMode() const {
  const auto index = static_cast<size_t>(dataMode);
  return index < std::size(kModes) ? kModes[index].spectrum : SpectrumDataMode::kRaw;
}

void SensorInfo::SetCalibration(std::shared_ptr<Calibration> calibration) {
  mCalibration = calibration ? std::move(calibration) : std::make_shared<LinearCalibration>(0, 1);
}

}  // namespace qor
