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

// What devices and their drivers need of the application above them: the experiments and the list
// of devices that the client sees. As it stands here it is an application without either; the
// module installs the real one.
class DeviceHost {
 public:
  virtual ~DeviceHost() = default;

  // Never null. Any thread.
  static std::shared_ptr<DeviceHost> Get();
  // Null goes back to the host that has nothing.
  static void Set(std::shared_ptr<DeviceHost> host);

  // The experiment to which the news of all devices go: the one that is being imported, or else the
  // active one. Throws std::runtime_error when there is none. Any thread.
  virtual uint32_t GetExperimentId() const;
  virtual bool HasExperiment(uint32_t /*experimentId*/) const { return false; }

  // Tells the client of a device's present state. Harmless for one that isn't listed. Any thread.
  virtual void UpdateDevice(std::shared_ptr<Device>) {}

  // The heat profile that the experiment's document holds. Any thread.
  virtual std::optional<GCHeatProfile> GetInstrumentProfile(uint32_t /*experimentId*/) const {
    return std::nullopt;
  }

  // False without such an experiment. Any thread.
  virtual bool SetCache(uint32_t /*experimentId*/, std::shared_ptr<ExperimentCache>) {
    return false;
  }
  // From the experiment that the devices serve; null when it has none, or there is none. Any
  // thread.
  virtual std::shared_ptr<ExperimentCache> GetCache(const std::string& /*id*/) const {
    return nullptr;
  }

  // The rest serves the retrieval of a logged run, on the experiment's loop. Each fails when the
  // experiment or its controller is gone.

  // Shows the sensor's column of the latest data set in another unit.
  virtual bool ChangeSensorUnit(uint32_t /*experimentId*/, uint32_t /*sensorId*/,
                                const std::string& /*units*/) {
    return false;
  }
  virtual bool HasController(uint32_t /*experimentId*/) const { return false; }
  virtual void SensorPropertiesChanged(uint32_t /*experimentId*/, std::shared_ptr<Sensor>) {}
  virtual std::optional<TimeGraphParams> GetTimeParams(uint32_t /*experimentId*/) const {
    return std::nullopt;
  }
  virtual bool SetTimeParams(uint32_t /*experimentId*/, const TimeGraphParams&) { return false; }
};

}  // namespace qor
