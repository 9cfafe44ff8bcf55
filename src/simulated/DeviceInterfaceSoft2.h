#pragma once

#include <memory>
#include <string>

#include "src/sensors/DriverRoles.h"
#include "src/simulated/SimulatedDriver.h"

namespace qor {

class DeviceSoft2;
class DeviceSoft2TRBO;

// The driver of the configurable simulated devices. It searches for nothing: the client orders a
// device by its code, and the driver announces it as if it had been found. Devices are numbered
// from 1 throughout the process; the number as text is a device's id. Any thread.
class DeviceInterfaceSoft2 : public SimulatedDriver, public DeviceSimulator {
 public:
  DeviceInterfaceSoft2() : SimulatedDriver(DeviceInterfaceType::SOFT2) {}

  // ---- for the client; an id that no device has gives false, or an empty dictionary

  // "HXL-" and the code of a built-in map, "FEN-MOTION", "FEN-TEMP", "QW-HR" or "DRAV2".
  std::shared_ptr<Device> AddDevice(const std::string& orderCode) override;
  bool RemoveDevice(const std::string& deviceId) override;

  pp::VarDictionary GetDeviceConfig(const std::string& deviceId) override;
  bool SetDeviceConfig(const std::string& deviceId, const pp::VarDictionary& config) override;
  bool FreezeDevice(const std::string& deviceId, int atTimeCount) override;
  bool UnfreezeDevice(const std::string& deviceId) override;

  // Only on the handheld logger. No order code stands for a sensor so far.
  bool AddSensor(const std::string& deviceId, int channel, int autoId) override;
  bool AddSensor(const std::string& deviceId, int channel, const std::string& orderCode) override;
  bool RemoveSensor(const std::string& deviceId, int channel) override;

  // ---- for the devices

  void SearchForDevices() override {}
  std::shared_ptr<Device> CreateDevice(DeviceDesc) override;
  bool IsSensorSupported(const DeviceChild& channel,
                         std::shared_ptr<const SensorInfo> info) const override;

  bool StartCollection(Device& device) override;
  bool StopCollection(Device& device) override;
  int GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* records, int max) override;

  // Only a device that is prepared.
  bool CanLog(Device& device, const CollectionParams& params) override;
  bool PrepareRemoteLogging(Device& device, const CollectionParams& params, bool) override;
  bool RetrieveRemoteData(Device& device, int run, bool deleteAfter) override;
  bool DeleteRemoteData(Device& device) override;

 private:
  static int SensorIdFromOrderCode(const std::string& orderCode);
  std::shared_ptr<Device> MakeDevice(const std::string& orderCode);
  std::shared_ptr<DeviceSoft2> Find(const std::string& deviceId) const;
  std::shared_ptr<DeviceSoft2TRBO> FindHandheld(const std::string& deviceId) const;
};

}  // namespace qor
