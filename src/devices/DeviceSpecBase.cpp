/*
 * Builds the description of a spectrometer for the client and resets its channels for a new
 * experiment. Three tables, one per value type, pair each key with a getter; GetDictionary starts
 * from the description of Device and adds the tables' values, then the modes, the LED wavelengths
 * and the custom range, which need more than one plain call.
 */
#include "src/devices/DeviceSpecBase.h"

#include "src/devices/DeviceChild.h"

namespace qor {
namespace {

// The getters are virtual, so a call through the pointer reaches the override of the actual
// device.
template <class Value>
struct Setting {
  const char* key;
  Value (DeviceSpecBase::*get)() const;
};

constexpr Setting<bool> kFlags[] = {
    {"calibrated", &DeviceSpecBase::GetCalibrated},
    {"LEDCustomWavelengthSupport", &DeviceSpecBase::GetLEDCustomWavelengthSupport},
};

// The keys are what the client reads and may differ from the getter: temporalAveraging comes from
// GetSamplesToAverage.
constexpr Setting<int> kIntegers[] = {
    {"LEDIntensity", &DeviceSpecBase::GetLEDIntensity},
    {"minWavelength", &DeviceSpecBase::GetMinWavelength},
    {"maxWavelength", &DeviceSpecBase::GetMaxWavelength},
    {"wavelengthSmoothing", &DeviceSpecBase::GetWavelengthSmoothing},
    {"minWavelengthSmoothing", &DeviceSpecBase::GetMinWavelengthSmoothing},
    {"maxWavelengthSmoothing", &DeviceSpecBase::GetMaxWavelengthSmoothing},
    {"temporalAveraging", &DeviceSpecBase::GetSamplesToAverage},
    {"minTemporalAveraging", &DeviceSpecBase::GetMinSamplesToAverage},
    {"maxTemporalAveraging", &DeviceSpecBase::GetMaxSamplesToAverage},
    {"initialWarmupTime", &DeviceSpecBase::GetInitialWarmupTime},
    {"recalibrationTime", &DeviceSpecBase::GetRecalibrationWarmupTime},
    {"noSkipTime", &DeviceSpecBase::GetNoSkipTime},
    {"integrationTime", &DeviceSpecBase::GetIntegrationTime},
};

constexpr Setting<double> kNumbers[] = {
    {"LEDWavelength", &DeviceSpecBase::GetLEDWavelength},
    {"minCollectionDelta", &DeviceSpecBase::GetMinCollectionDelta},
    {"maxCollectionDelta", &DeviceSpecBase::GetMaxCollectionDelta},
    {"defaultCollectionDelta", &DeviceSpecBase::GetDefaultCollectionDelta},
    {"collectionDelta", &DeviceSpecBase::GetCollectionDelta},
    {"spectraTimeScale", &DeviceSpecBase::GetSpectraTimeScale},
    {"spectraTransportTime", &DeviceSpecBase::GetSpectraTransportTime},
};

std::string_view ModeName(int mode) {
  return SpectrumDataModeToString(static_cast<SpectrumDataMode>(mode));
}

}  // namespace

void DeviceSpecBase::PrepareForNewExperiment() {
  // Channel 1 is switched on and all others are switched off, whatever they were before.
  for (DeviceChild* channel : GetChildren()) channel->SetChannelEnabled(channel->GetChannel() == 1);
}

pp::VarDictionary DeviceSpecBase::GetDictionary() {
  pp::VarDictionary description = Device::GetDictionary();
  // Generic because the three tables hold different value types.
  const auto add = [&](const auto& settings) {
    for (const auto& setting : settings) description.Set(setting.key, (this->*setting.get)());
  };
  add(kFlags);
  add(kIntegers);
  add(kNumbers);

  pp::VarArray modes;
  // A mode without a name is left out of the list.
  for (const int mode : GetSupportedModes())
    if (!ModeName(mode).empty()) modes.Append(ModeName(mode));
  description.Set("supportedSpectrumModes", modes);
  const int mode = GetSpecMode();
  // The raw mode is reported as an empty string, not by its name.
  description.Set("spectrumMode",
                  mode == static_cast<int>(SpectrumDataMode::kRaw) ? "" : ModeName(mode));

  pp::VarArray wavelengths;
  for (const double wavelength : GetLEDSupportedWavelengths()) wavelengths.Append(wavelength);
  description.Set("supportedLEDWavelengths", wavelengths);

  // Stay 0 for a device that doesn't override GetCustomWavelengthRange, as the base version writes
  // nothing.
  int min = 0, max = 0;
  GetCustomWavelengthRange(min, max);
  description.Set("customRangeMin", min);
  description.Set("customRangeMax", max);
  return description;
}

}  // namespace qor
