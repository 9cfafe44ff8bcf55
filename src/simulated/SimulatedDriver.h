#pragma once

#include <memory>

#include "src/devices/DeviceInterface.h"
#include "src/platform/Mutex.h"

namespace qor {

// What the two drivers without hardware share: nothing can fail, a channel reports the sensor that
// was put on it, and there is one chromatograph's oven for all of the driver's devices.
class SimulatedDriver : public DeviceInterface {
 public:
  using DeviceInterface::DeviceInterface;

  bool Init() override { return true; }
  void Uninit() override {}
  void EnableLogging(bool) override {}

  bool ConnectDevice(Device&) override { return true; }
  bool DisconnectDevice(Device&) override { return true; }
  bool LockDevice(Device&) override { return true; }
  bool UnlockDevice(Device&) override { return true; }

  int QuerySensorId(DeviceChild& channel) override;
  // Each channel begins at sample 0 again, with the period of the device's parameters.
  bool PrepareCollection(Device& device) override;

  // The oven begins at 22 degrees whenever a profile is set, and gains one in ten seconds up to the
  // profile's start temperature.
  bool GetGCDeviceInfo(Device&, GCDeviceInfo& info) override;
  bool CheckGCReady(Device&, bool& ready, double& temperature, double& pressure) override
      EXCLUDES(mOvenMutex);
  bool SetGCHeatProfile(Device&, const GCHeatProfile& profile) override EXCLUDES(mOvenMutex);
  bool ClearGCHeatProfile(Device&) override EXCLUDES(mOvenMutex);

 protected:
  // How many simulated seconds pass in one of the Clock.
  virtual double Speed() const { return 1; }

 private:
  Mutex mOvenMutex;
  GCHeatProfile mHeatProfile GUARDED_BY(mOvenMutex);
  double mHeatStartTime GUARDED_BY(mOvenMutex) = 0;
};

}  // namespace qor
