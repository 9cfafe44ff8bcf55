// The client's commands for calibrating devices and sensors, and for a sensor's settings.

#include "document/qor_udm_data.h"
#include "src/collection/DeviceControl.h"
#include "src/collection/DeviceManager.h"
#include "src/collection/SensorDictionaries.h"
#include "src/dataworld/DataWorld.h"
#include "src/devices/Data.h"
#include "src/devices/Device.h"
#include "src/experiment/Experiment.h"
#include "src/host/Logger.h"
#include "src/sdk_shared/SensorRecord.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

std::shared_ptr<Device> FindDevice(int deviceId) {
  return DeviceManager::Instance()->GetDeviceForId(deviceId);
}

// The device for a command, which is logged; or null.
std::shared_ptr<Device> BeginCommand(const char* command, int deviceId) {
  auto device = FindDevice(deviceId);
  if (device) Log("%s: Executing on device %d", command, deviceId);
  return device;
}

bool RunStepCommand(const char* command, int deviceId, const std::function<bool(Device&)>& run) {
  const auto device = FindDevice(deviceId);
  if (!device) return false;
  const bool done = run(*device);
  Log("%s: Executing on device %d (success: %d)", command, deviceId, done);
  return done;
}

void RecordSetting(const Sensor& sensor, QorUdmSensorInfoMask setting) {
  _QorUdmSensorInfo info;
  info.reverse = sensor.GetReversed();
  info.x4_mode = sensor.GetModeX4();
  info.reset_on_collect = sensor.GetZeroOnCollect();
  info.mask = setting;
  sensor.WriteRecord(info);
}

}  // namespace

// ---- calibrations that a device runs itself

bool DeviceControl::StartCalibrationProcess(int deviceId, int processId) {
  const auto device = BeginCommand(__func__, deviceId);
  const auto process = device ? device->GetCalibrationProcess(processId) : nullptr;
  return process && device->StartCalibrating(process);
}

bool DeviceControl::StopCalibrationProcess(int deviceId, int /*processId*/, bool keep) {
  const auto device = BeginCommand(__func__, deviceId);
  return device && device->StopCalibrating(keep);
}

bool DeviceControl::ResetFactoryCalibration(int deviceId) {
  const auto device = BeginCommand(__func__, deviceId);
  return device && device->ResetFactoryCalibration();
}

bool DeviceControl::UsingFactoryCalibration(int deviceId) {
  const auto device = FindDevice(deviceId);
  if (!device) return false;
  const bool isUsing = device->GetInfo().usingFactoryCalibration;
  Log("%s: Executing on device %d (%d)", __func__, deviceId, isUsing);
  return isUsing;
}

bool DeviceControl::StartCalibrationStep(int deviceId, int processId, int stepId,
                                         double inputValue) {
  return RunStepCommand(__func__, deviceId, [&](Device& device) {
    return device.StartCalibrationStep(processId, stepId, inputValue);
  });
}

bool DeviceControl::UpdateCalibrationStep(int deviceId, int processId, int stepId,
                                          double inputValue) {
  return RunStepCommand(__func__, deviceId, [&](Device& device) {
    return device.UpdateCalibrationStep(processId, stepId, inputValue);
  });
}

bool DeviceControl::StopCalibrationStep(int deviceId, int processId, int stepId, bool keep) {
  return RunStepCommand(__func__, deviceId, [&](Device& device) {
    return device.StopCalibrationStep(processId, stepId, keep);
  });
}

// ---- a sensor's coefficients

std::shared_ptr<Sensor> DeviceControl::FindSensor(int sensorId) const {
  return SensorWorld::Instance()->GetOwner(mExperiment.GetId(), static_cast<uint32_t>(sensorId));
}

bool DeviceControl::CalculateCoeffsFromPoints(int sensorId, const std::vector<double>& voltages,
                                              const std::vector<double>& references,
                                              std::vector<double>& coefficients) {
  for (const double voltage : voltages) Log(LogLevel::kNote, "voltage %f", voltage);
  const auto sensor = FindSensor(sensorId);
  return sensor &&
         sensor->GetCalibration()->CalculateCoeffsFromPoints(voltages, references, coefficients);
}

bool DeviceControl::SetSensorCalibration(int sensorId, const std::vector<double>& coefficients) {
  const auto sensor = FindSensor(sensorId);
  if (!sensor) return false;
  if (sensor->SetUserCoeffs(coefficients)) return true;
  Log(LogLevel::kError, "%s, %d: failed to set coeffs", __func__, __LINE__);
  return false;
}

bool DeviceControl::SaveSensorCalibrationToDDS(int sensorId, const std::string& units, int page,
                                               bool makeDefault) {
  if (page < 0 || page > sdk_shared::kHighestCalPage) {
    Log(LogLevel::kError, "%s, %d: invalid calibration page index (%d)", __func__, __LINE__, page);
    return false;
  }
  const auto sensor = FindSensor(sensorId);
  if (!sensor) {
    Log(LogLevel::kError, "%s, %d: invalid sensorId (%d)", __func__, __LINE__, sensorId);
    return false;
  }
  if (sensor->SaveCalibrationToDDS(units, page, makeDefault)) return true;
  Log(LogLevel::kError, "%s, %d: failed to save calibration in DDS", __func__, __LINE__);
  return false;
}

pp::VarDictionary DeviceControl::GetSensorCalibrationSaveParams(int sensorId) {
  if (const auto sensor = FindSensor(sensorId)) return sensor->GetSensorCalibrationSaveParams();
  Log(LogLevel::kError, "%s, %d: invalid sensorId (%d)", __func__, __LINE__, sensorId);
  return {};
}

// ---- a sensor's settings

bool DeviceControl::SetSensorZero(int sensorId, double value) {
  const auto sensor = FindSensor(sensorId);
  if (!sensor || !sensor->SetZero(value)) return false;
  OnSensorCalibrationChanged(sensor);
  // So that the meter needn't wait for the next reading.
  const auto zero = std::make_shared<Data>();
  zero->kind = Data::kCalibrated;
  SensorWorld::Instance()->SensorLiveValueAvailable(sensor, zero);
  return true;
}

bool DeviceControl::SetSensorReverse(int sensorId) {
  const auto sensor = FindSensor(sensorId);
  if (!sensor || !sensor->SetReverse()) return false;
  RecordSetting(*sensor, kQorUdmSensorReverse);
  OnSensorCalibrationChanged(sensor);
  OnPropertiesChanged(*sensor);
  return true;
}

bool DeviceControl::SetSensorModeX4(int sensorId, bool on) {
  const auto sensor = FindSensor(sensorId);
  if (!sensor || !sensor->HasModeX4()) return false;
  sensor->SetModeX4(on);
  RecordSetting(*sensor, kQorUdmSensorX4Mode);
  OnPropertiesChanged(*sensor);
  mExperiment.GetDataWorld().UpdateSensorGroup(sensor->GetId());
  return true;
}

bool DeviceControl::SetSensorZeroOnCollect(int sensorId, bool on) {
  const auto sensor = FindSensor(sensorId);
  if (!sensor || !sensor->HasZeroOnCollect()) return false;
  sensor->SetZeroOnCollect(on);
  RecordSetting(*sensor, kQorUdmSensorResetOnCollect);
  OnPropertiesChanged(*sensor);
  return true;
}

void DeviceControl::OnSensorCalibrationChanged(std::shared_ptr<Sensor> sensor) {
  pp::VarDictionary params = UniqueIdOf(*sensor);
  params.Set("calibration", GetCalibrationDict(*sensor->GetCalibration()));
  Notify("sensor-calibration-changed", params);
}

void DeviceControl::OnPropertiesChanged(Sensor& sensor) {
  Notify("sensor-property-change", GetSensorDict(sensor));
}

}  // namespace qor
