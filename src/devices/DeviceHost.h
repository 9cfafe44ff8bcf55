#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "src/devices/CollectionParams.h"
#include "src/devices/InstrumentProfile.h"

namespace qor {

class Device;
class ExperimentCache;
class Sensor;

// What devices and their drivers need of the application above them: the experiment that has them,
// and the list of devices that the client sees. As it stands here it is an application without
// either; the module installs the real one.
class DeviceHost {
 public:
  virtual ~DeviceHost() = default;

  // Never null. Any thread.
  static std::shared_ptr<DeviceHost> Get();
  // Null goes back to the host that has nothing.
  static void Set(std::shared_ptr<DeviceHost> host);

  // The experiment that has the devices: the one that is being imported, or else the active one.
  // All that follows is about it. Throws std::runtime_error when there is none. Any thread.
  virtual uint32_t GetExperimentId() const;

  // Whether the experiment wants the sensors of the device. Any thread.
  virtual bool TakesSensorsOf(const Device&) const { return true; }

  // Tells the client of a device's present state. Harmless for one that isn't listed. Any thread.
  virtual void UpdateDevice(std::shared_ptr<Device>) {}

  // The heat profile that the document holds. Any thread.
  virtual std::optional<GCHeatProfile> GetInstrumentProfile() const { return std::nullopt; }

  // What the experiment keeps for a device. Null when it has nothing by that id. Any thread.
  virtual void SetCache(std::shared_ptr<ExperimentCache>) {}
  virtual std::shared_ptr<ExperimentCache> GetCache(const std::string& /*id*/) const {
    return nullptr;
  }

  // The rest serves the retrieval of a logged run, on the experiment's loop. Each fails when there
  // is no experiment, or it is closing.

  virtual bool HasController() const { return false; }
  // Shows the sensor's column of the latest data set in another unit.
  virtual bool ChangeSensorUnit(uint32_t /*sensorId*/, const std::string& /*units*/) {
    return false;
  }
  virtual void SensorPropertiesChanged(std::shared_ptr<Sensor>) {}
  virtual std::optional<TimeGraphParams> GetTimeParams() const { return std::nullopt; }
  virtual bool SetTimeParams(const TimeGraphParams&) { return false; }
  // Moves what the channels hold of a run into the latest data set. False when no sensor is there,
  // or on its way, to bring it.
  virtual bool TakeLoggedRun() { return false; }
};

}  // namespace qor
