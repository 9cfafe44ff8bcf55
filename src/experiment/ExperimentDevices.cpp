/*
 * Answers what devices ask of their host by passing it on to the experiment that has the devices
 * at that moment, to its controller, or to the device manager. The class keeps no state: the
 * experiment is looked up anew through ExperimentFactory on a call, so the answers follow the
 * devices when they change hands. Without an experiment the calls mostly fall back to null, false
 * or an empty optional, but GetExperimentId throws and TakesSensorsOf says yes.
 * ExperimentFactory::Init registers the instance through InstallDeviceHost.
 */
#include "src/experiment/ExperimentDevices.h"

#include <memory>
#include <stdexcept>
#include <utility>

#include "src/collection/DataCollectionController.h"
#include "src/collection/DeviceManager.h"
#include "src/dataworld/DataWorld.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceHost.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/Udm.h"

namespace qor {
namespace {

// Null both when there is no experiment and when it has no controller, so callers cover the two
// cases with one check.
std::shared_ptr<DataCollectionController> FindController() {
  const auto experiment = ExperimentFactory::FindDeviceExperiment();
  return experiment ? experiment->GetController() : nullptr;
}

class ExperimentDevices final : public DeviceHost {
 public:
  uint32_t GetExperimentId() const override {
    if (const auto experiment = ExperimentFactory::FindDeviceExperiment())
      return experiment->GetId();
    throw std::runtime_error("Experiment not created");
  }

  // Students work with the devices that the document names.
  bool TakesSensorsOf(const Device& device) const override {
    const auto experiment = ExperimentFactory::FindDeviceExperiment();
    // Source id 0 is turned away in student mode alone. Without an experiment, or outside that
    // mode, a device passes whatever its id.
    return !experiment || !experiment->IsStudentMode() || device.GetSourceId() != 0;
  }

  void UpdateDevice(std::shared_ptr<Device> device) override {
    DeviceManager::Instance()->UpdateDevice(std::move(device));
  }

  std::optional<GCHeatProfile> GetInstrumentProfile() const override {
    const auto experiment = ExperimentFactory::FindDeviceExperiment();
    GCHeatProfile profile;
    // A false from the document counts the same as no experiment, so the caller never gets to see
    // the default profile made above.
    if (!experiment || !experiment->GetUdm().GetInstrumentProfile(profile)) return std::nullopt;
    return profile;
  }

  void SetCache(std::shared_ptr<ExperimentCache> cache) override {
    if (const auto experiment = ExperimentFactory::FindDeviceExperiment())
      experiment->SetCache(std::move(cache));
  }

  std::shared_ptr<ExperimentCache> GetCache(const std::string& id) const override {
    const auto experiment = ExperimentFactory::FindDeviceExperiment();
    return experiment ? experiment->GetCache(id) : nullptr;
  }

  bool HasController() const override { return FindController() != nullptr; }

  bool ChangeSensorUnit(uint32_t sensorId, const std::string& units) override {
    const auto experiment = ExperimentFactory::FindDeviceExperiment();
    return experiment && experiment->GetDataWorld().ChangeSensorUnit(sensorId, units);
  }

  void SensorPropertiesChanged(std::shared_ptr<Sensor> sensor) override {
    if (const auto controller = FindController())
      controller->SensorPropertiesChanged(std::move(sensor));
  }

  std::optional<TimeGraphParams> GetTimeParams() const override {
    const auto controller = FindController();
    TimeGraphParams params;
    if (!controller || !controller->GetDataCollection().GetModeParams(params)) return std::nullopt;
    return params;
  }

  bool SetTimeParams(const TimeGraphParams& params) override {
    const auto controller = FindController();
    return controller && controller->SetParams(params);
  }

  bool TakeLoggedRun() override {
    const auto controller = FindController();
    return controller && controller->TakeLoggedRun();
  }
};

}  // namespace

void InstallDeviceHost() {
  DeviceHost::Set(std::make_shared<ExperimentDevices>());
}

}  // namespace qor
