/*
 * Gives every spectrometer setting a neutral default, so that a concrete device overrides only
 * what it has. GetDictionary reads the getters through virtual calls, and a setting without an
 * override still appears in the description with its default.
 */
#pragma once

#include <vector>

#include "src/devices/Device.h"

namespace qor {

// What all spectrometers are. Each overrides the settings that it has; the client finds them in the
// device's description. Modes are the numbers of SpectrumDataMode.
class DeviceSpecBase : public Device {
 public:
  using Device::Device;

  // Channel 1 alone.
  uint32_t GetDefaultChannelMask() const override { return 2; }
  // Leaves the same channel enabled that the default mask names: bit 1 of the mask, value 2, is
  // channel 1.
  void PrepareForNewExperiment() override;
  pp::VarDictionary GetDictionary() override;

  virtual int GetMinSamplesToAverage() const { return 0; }
  virtual int GetMaxSamplesToAverage() const { return 0; }
  virtual int GetSamplesToAverage() const { return 0; }
  virtual int GetMinWavelengthSmoothing() const { return 0; }
  virtual int GetMaxWavelengthSmoothing() const { return 0; }
  virtual int GetWavelengthSmoothing() const { return 0; }
  virtual int GetMinWavelength() const { return 0; }
  virtual int GetMaxWavelength() const { return 0; }
  virtual int GetInitialWarmupTime() const { return 0; }
  virtual int GetRecalibrationWarmupTime() const { return 0; }
  virtual int GetNoSkipTime() const { return 0; }
  virtual bool GetCalibrated() const { return false; }
  virtual int GetIntegrationTime() const { return 0; }
  virtual double GetMinCollectionDelta() const { return 0.0; }
  virtual double GetMaxCollectionDelta() const { return 0.0; }
  virtual double GetCollectionDelta() const { return 0.0; }
  virtual double GetDefaultCollectionDelta() const { return 0.0; }
  // A number of SpectrumDataMode, like those of GetSupportedModes; an override has to keep to that
  // enumeration.
  virtual int GetSpecMode() const { return 1; }
  virtual std::vector<int> GetSupportedModes() const { return {}; }
  virtual std::vector<double> GetLEDSupportedWavelengths() const { return {}; }
  virtual double GetLEDWavelength() const { return 0.0; }
  virtual int GetLEDIntensity() const { return 0; }
  virtual bool GetLEDCustomWavelengthSupport() const { return false; }
  virtual double GetSpectraTimeScale() const { return 0.0; }
  virtual double GetSpectraTransportTime() const { return 0.0; }
  virtual void SetCustomWavelengthRange(int /*min*/, int /*max*/) {}
  // Leaves both arguments as they are, so the caller has to set them first.
  virtual void GetCustomWavelengthRange(int& /*min*/, int& /*max*/) const {}
  // False unless a device overrides it; the default changes nothing.
  virtual bool EnableChannel(unsigned /*channel*/, double /*value*/) { return false; }
};

}  // namespace qor
