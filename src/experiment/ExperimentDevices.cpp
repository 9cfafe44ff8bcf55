#include "src/experiment/ExperimentDevices.h"

#include <memory>
#include <utility>

#include "src/collection/DataCollectionController.h"
#include "src/collection/DeviceManager.h"
#include "src/dataworld/DataWorld.h"
#include "src/devices/DeviceHost.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/Udm.h"

namespace qor {
namespace {

std::shared_ptr<DataCollectionController> ControllerOf(uint32_t experimentId) {
  const auto experiment = ExperimentFactory::FindExperiment(experimentId);
  return experiment ? experiment->GetController() : nullptr;
}

class ExperimentDevices final : public DeviceHost {
 public:
  uint32_t GetExperimentId() const override {
    return ExperimentFactory::Instance()->GetDeviceExperiment()->GetId();
  }

  bool HasExperiment(uint32_t experimentId) const override {
    return ExperimentFactory::FindExperiment(experimentId) != nullptr;
  }

  void UpdateDevice(std::shared_ptr<Device> device) override {
    DeviceManager::Instance()->UpdateDevice(std::move(device));
  }

  std::optional<GCHeatProfile> GetInstrumentProfile(uint32_t experimentId) const override {
    const auto experiment = ExperimentFactory::FindExperiment(experimentId);
    GCHeatProfile profile;
    if (!experiment || !experiment->GetUdm().GetInstrumentProfile(profile)) return std::nullopt;
    return profile;
  }

  bool SetCache(uint32_t experimentId, std::shared_ptr<ExperimentCache> cache) override {
    const auto experiment = ExperimentFactory::FindExperiment(experimentId);
    if (experiment) experiment->SetCache(std::move(cache));
    return experiment != nullptr;
  }

  std::shared_ptr<ExperimentCache> GetCache(const std::string& id) const override {
    const auto experiment = ExperimentFactory::FindExperiment(0);
    return experiment ? experiment->GetCache(id) : nullptr;
  }

  bool ChangeSensorUnit(uint32_t experimentId, uint32_t sensorId,
                        const std::string& units) override {
    const auto experiment = ExperimentFactory::FindExperiment(experimentId);
    return experiment && experiment->GetDataWorld().ChangeSensorUnit(sensorId, units);
  }

  bool HasController(uint32_t experimentId) const override {
    return ControllerOf(experimentId) != nullptr;
  }

  void SensorPropertiesChanged(uint32_t experimentId, std::shared_ptr<Sensor> sensor) override {
    if (const auto controller = ControllerOf(experimentId))
      controller->SensorPropertiesChanged(std::move(sensor));
  }

  std::optional<TimeGraphParams> GetTimeParams(uint32_t experimentId) const override {
    const auto controller = ControllerOf(experimentId);
    TimeGraphParams params;
    if (!controller || !controller->GetDataCollection().GetModeParams(params)) return std::nullopt;
    return params;
  }

  bool SetTimeParams(uint32_t experimentId, const TimeGraphParams& params) override {
    const auto controller = ControllerOf(experimentId);
    return controller && controller->SetParams(params);
  }
};

}  // namespace

void InstallDeviceHost() {
  DeviceHost::Set(std::make_shared<ExperimentDevices>());
}

}  // namespace qor
