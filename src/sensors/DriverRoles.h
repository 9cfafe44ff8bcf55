#pragma once

#include <memory>
#include <string>
#include <vector>

#include "src/host/Var.h"

namespace qor {

class Device;

// What single drivers can do beyond a DeviceInterface. A driver derives from its role as well; the
// sensor world hands each request to the first driver that has the role.

// Looks for Bluetooth LE devices.
class BluetoothScanner {
 public:
  virtual int NumScannedBleDevices() = 0;
  virtual std::vector<std::string> ScannedBleDevices() = 0;
  virtual bool StartBluetoothDiscovery() = 0;
  virtual bool StopBluetoothDiscovery() = 0;

 protected:
  ~BluetoothScanner() = default;
};

// Simulates devices that the client puts together. `deviceId` is a device's unique id.
class DeviceSimulator {
 public:
  // Null for an order code that can't be simulated.
  virtual std::shared_ptr<Device> AddDevice(const std::string& orderCode) = 0;
  virtual bool RemoveDevice(const std::string& deviceId) = 0;
  virtual pp::VarDictionary GetDeviceConfig(const std::string& deviceId) = 0;
  virtual bool SetDeviceConfig(const std::string& deviceId, const pp::VarDictionary& config) = 0;
  virtual bool AddSensor(const std::string& deviceId, int channel, int autoId) = 0;
  virtual bool AddSensor(const std::string& deviceId, int channel,
                         const std::string& orderCode) = 0;
  virtual bool RemoveSensor(const std::string& deviceId, int channel) = 0;
  virtual bool FreezeDevice(const std::string& deviceId, int atTimeCount) = 0;
  virtual bool UnfreezeDevice(const std::string& deviceId) = 0;

 protected:
  ~DeviceSimulator() = default;
};

}  // namespace qor
