#pragma once

#include <memory>

namespace qor {

class CalibrationStep;
class Data;
class Device;
class Sensor;

// Hears what happens to devices and sensors, on the thread where it happens. The sensor world holds
// one for each experiment, weakly. An observer overrides what it wants to hear.
class SensorWorldDelegate {
 public:
  virtual void OnDeviceAdded(std::shared_ptr<Device>) {}
  virtual void OnDeviceRemoved(std::shared_ptr<Device>) {}
  virtual void OnDeviceInfoChanged(std::shared_ptr<Device>) {}
  virtual void OnSensorAdded(std::shared_ptr<Sensor>) {}
  virtual void OnSensorRemoved(std::shared_ptr<Sensor>) {}
  virtual void OnSensorIdChanged(std::shared_ptr<Sensor>, unsigned /*oldId*/) {}
  virtual void OnSensorOnline(std::shared_ptr<Sensor>) {}
  virtual void OnSensorOffline(std::shared_ptr<Sensor>) {}
  virtual void OnSensorLiveValue(std::shared_ptr<Sensor>, std::shared_ptr<Data>) {}
  virtual void OnSensorLiveVoltageValue(std::shared_ptr<Sensor>, std::shared_ptr<Data>) {}
  virtual void OnSensorCalibrationChanged(std::shared_ptr<Sensor>) {}
  virtual void OnCalibrationStepResult(std::shared_ptr<Device>, std::shared_ptr<CalibrationStep>) {}
  virtual void OnSpecSettingsUpdated(std::shared_ptr<Device>) {}
  virtual void OnChildEnumerationComplete(std::shared_ptr<Device>) {}

 protected:
  ~SensorWorldDelegate() = default;
};

}  // namespace qor
