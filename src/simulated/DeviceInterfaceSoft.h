#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "src/devices/DeviceSpecBase.h"
#include "src/simulated/SimulatedDriver.h"

namespace qor {

// The simple simulated device. In the instrument application it is a gas chromatograph with one
// channel; elsewhere it has none. It describes itself as a spectrometer everywhere.
class DeviceSoft : public DeviceSpecBase {
 public:
  DeviceSoft(DeviceType type, const std::string& name, DeviceInterface& driver);

  // Its samples count from now on.
  void StartSampling();
  double SecondsSampled() const;

  int GetMinSamplesToAverage() const override { return 2; }
  int GetMaxSamplesToAverage() const override { return 2; }
  int GetSamplesToAverage() const override { return 2; }
  int GetWavelengthSmoothing() const override { return 1; }
  int GetMinWavelength() const override { return 380; }
  int GetMaxWavelength() const override { return 950; }
  int GetInitialWarmupTime() const override { return 10; }
  int GetNoSkipTime() const override { return 2; }
  bool GetCalibrated() const override { return true; }
  int GetIntegrationTime() const override { return 30; }
  int GetSpecMode() const override;
  std::vector<int> GetSupportedModes() const override { return {1, 2, 3, 4, 0}; }
  std::vector<double> GetLEDSupportedWavelengths() const override { return {500.0}; }
  double GetLEDWavelength() const override { return 500.0; }
  int GetLEDIntensity() const override { return 50; }

 private:
  std::atomic<double> mStartTime{0};  // by the Clock
};

// Finds a DeviceSoft for each entry of the USBDeviceList with the ids of kSoftDeviceDesc. With the
// feature "ff-fast-soft-device-collection" their time runs ten times as fast.
class DeviceInterfaceSoft : public SimulatedDriver {
 public:
  DeviceInterfaceSoft() : SimulatedDriver(DeviceInterfaceType::SOFT) {}

  void SearchForDevices() override;
  std::shared_ptr<Device> CreateDevice(DeviceDesc description) override;

  bool IsSensorSupported(const DeviceChild&, std::shared_ptr<const SensorInfo>) const override {
    return true;
  }
  bool SetSpecSettings(Device& device, SpecSettings settings) override;

  bool StartCollection(Device& device) override;
  bool StopCollection(Device&) override { return true; }
  int GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* records, int max) override;

 private:
  double Speed() const override;
};

}  // namespace qor
