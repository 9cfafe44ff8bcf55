// Gas chromatographs, voltammetry instruments and spectrometers.

#include <algorithm>
#include <array>
#include <cmath>

#include "src/collection/DeviceControl.h"
#include "src/collection/DeviceManager.h"
#include "src/dataworld/DataWorld.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceInterface.h"
#include "src/devices/InstrumentProfile.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// In the order in which the document keeps their profiles.
constexpr struct VoltammetryKind {
  const char* name;
  QorUdmSessionSubtype subtype;
  const CVSProfile* defaults;
} kVoltammetryKinds[] = {
    {"cv", kQorUdmSessionSubtypeCyclicVoltammetry, &CVSProfile::defaultCVProfile},
    {"be", kQorUdmSessionSubtypeBulkElectrolysis, &CVSProfile::defaultBEProfile},
    {"ocp", kQorUdmSessionSubtypeOpenCircuit, &CVSProfile::defaultOCPProfile},
};
using VoltammetryProfiles = std::array<CVSProfile, std::size(kVoltammetryKinds)>;

double MinutesOf(const GCHeatProfile& profile) {
  const double rise = std::abs(profile.finalTemp - profile.startTemp);
  const double ramp = std::abs(profile.rampRate) < 1e-9 ? 0 : rise / profile.rampRate;
  return ramp + profile.startHoldTime + profile.finalHoldTime;
}

std::shared_ptr<Device> FindInstrument(int deviceId) {
  const auto device = DeviceManager::Instance()->GetDeviceForId(deviceId);
  return device && device->IsInstrumentDevice() ? device : nullptr;
}

// Those of the document's profiles that an instrument could run.
pp::VarDictionary DescribeStoredProfiles(const Udm& udm, const GCDeviceInfo& info) {
  pp::VarDictionary result;
  if (VoltammetryProfiles stored; udm.GetInstrumentProfile(stored[0], stored[1], stored[2]))
    for (size_t i = 0; i < stored.size(); ++i)
      if (stored[i].IsValid()) result.Set(kVoltammetryKinds[i].name, stored[i].GetDictionary());
  if (GCHeatProfile heat; udm.GetInstrumentProfile(heat) && info.Allows(heat))
    result.Set("gc", heat.GetDictionary());
  return result;
}

}  // namespace

bool DeviceControl::GetInstrumentProfiles(int deviceId, pp::VarDictionary& profiles) {
  GCDeviceInfo info = GCDeviceInfo::GetStandardDeviceInfo();
  const auto device = FindInstrument(deviceId);
  if (GCDeviceInfo own; device && device->GetInterface().GetGCDeviceInfo(*device, own)) info = own;

  pp::VarDictionary ranges = CVSProfileRanges().GetDictionary();
  ranges.Set("gc", info.GetDictionary());
  pp::VarDictionary defaults;
  for (const auto& kind : kVoltammetryKinds)
    defaults.Set(kind.name, kind.defaults->GetDictionary());
  defaults.Set("gc", info.GetDefaultProfile().GetDictionary());

  profiles.Set("ranges", ranges);
  profiles.Set("defaults", defaults);
  profiles.Set("persisted", DescribeStoredProfiles(mExperiment.GetUdm(), info));
  return true;
}

// ---- gas chromatographs

bool DeviceControl::SetGCHeatProfile(int deviceId, const GCHeatProfile& profile) {
  mExperiment.GetUdm().SetInstrumentProfile(profile);
  const auto device = FindInstrument(deviceId);
  GCDeviceInfo info;
  if (!device || !device->GetInterface().GetGCDeviceInfo(*device, info)) return false;
  const bool isSet = device->GetInterface().SetGCHeatProfile(*device, info.Clamp(profile));
  OnSpecSettingsUpdated(device);

  const double minutes = MinutesOf(profile);
  if (TimeGraphParams params; isSet && minutes > 0 && mDataCollection.GetModeParams(params)) {
    params.duration = minutes * 60;
    params.stopAtDuration = false;
    mDataCollection.SetModeParams(params, false);
  }
  return isSet;
}

bool DeviceControl::ClearGCHeatProfile(int deviceId) {
  const auto device = FindInstrument(deviceId);
  return device && device->GetInterface().ClearGCHeatProfile(*device);
}

bool DeviceControl::IsGCReadyToCollect(int deviceId, bool& ready, double& temperature,
                                       double& pressure) {
  const auto device = FindInstrument(deviceId);
  return device && device->GetInterface().CheckGCReady(*device, ready, temperature, pressure);
}

// ---- voltammetry

bool DeviceControl::SetCVSProfile(int deviceId, const CVSProfile& profile) {
  Udm& udm = mExperiment.GetUdm();
  VoltammetryProfiles stored;
  udm.GetInstrumentProfile(stored[0], stored[1], stored[2]);
  const auto* const kind =
      std::ranges::find(kVoltammetryKinds, Udm::GetSharedSessionSubtype(mExperiment.GetId()),
                        &VoltammetryKind::subtype);
  if (kind != std::end(kVoltammetryKinds)) {
    stored[static_cast<size_t>(kind - kVoltammetryKinds)] = profile;
  } else {
    Log("Sesison subtype is not CVS type.");
  }
  udm.SetInstrumentProfile(stored[0], stored[1], stored[2]);

  const auto device = FindInstrument(deviceId);
  if (!device) return false;
  const bool isSet = device->GetInterface().SetCVSProfile(*device, profile);
  OnSpecSettingsUpdated(device);

  const double seconds = profile.GetTotalTime();
  if (TimeGraphParams params; isSet && seconds > 0 && mDataCollection.GetModeParams(params)) {
    params.duration = seconds;
    mDataCollection.SetModeParams(params, false);
  }
  return isSet;
}

bool DeviceControl::SetCVSElectrodeType(int deviceId, const std::string& type) {
  if (type != "internal" && type != "external") return false;
  const auto device = FindInstrument(deviceId);
  if (!device) return true;
  const bool isSet = device->GetInterface().SetCVSElectrodeType(
      *device, type == "internal" ? CVSElectrodeType::kInternal : CVSElectrodeType::kExternal);
  OnSpecSettingsUpdated(device);
  return isSet;
}

// ---- spectrometers

std::shared_ptr<Device> DeviceControl::FindSpectrometer(int sensorId) const {
  const auto sensor = FindSensor(sensorId);
  return sensor ? sensor->GetDevice() : nullptr;
}

void DeviceControl::SpecTakeDarkReference2(int sensorId) {
  const auto device = FindSpectrometer(sensorId);
  if (!device) return;
  device->GetInterface().PrepareForCalibrate(*device);
  OnSpecSettingsUpdated(device);
  if (const ConfiguringSection section{*device}) device->GetInterface().TakeDarkReference(*device);
}

int DeviceControl::SpecCalibrate(int sensorId, int& out) {
  const auto device = FindSpectrometer(sensorId);
  if (!device) return DeviceInterface::kCannotCalibrate;
  const ConfiguringSection section{*device};
  if (!section) return DeviceInterface::kCannotCalibrate;
  const int result = device->GetInterface().Calibrate(*device, out);
  OnSpecSettingsUpdated(device);
  return result;
}

bool DeviceControl::SpecSetSettings(int sensorId, const SpecSettings& settings) {
  const auto device = FindSpectrometer(sensorId);
  if (!device) return false;
  const bool isSet = device->GetInterface().SetSpecSettings(*device, settings);
  OnSpecSettingsUpdated(device);
  return isSet;
}

bool DeviceControl::SetSensorSelectedWavelength(int sensorId, double wavelength) {
  const auto sensor = FindSensor(sensorId);
  if (!sensor || !sensor->IsSpectrumDataMode()) return false;
  sensor->SetSelectedWavelength(wavelength);
  const auto group = mExperiment.GetDataWorld().GetDataGroupForSensor(sensor->GetId());
  if (!group) return false;
  group->SetWavelength(wavelength > 0 ? wavelength : 0.0);
  group->NotifyParams();
  return true;
}

void DeviceControl::SetSpectrumDataMode(SpectrumDataMode mode) {
  SensorWorld::Instance()->SetSpectrumDataMode(mode, false);
}

}  // namespace qor
