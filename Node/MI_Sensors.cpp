// The methods on sensors and their calibration.

#include "Node/Method.h"
#include "Node/Module_Instance.h"
#include "src/collection/DataCollectionController.h"

namespace remote {
namespace {

void SearchForSensors(const InExperiment& in, bool force) {
  in.Controller().ReconfigDeviceAutoConnect(force);
}

void IgnoreAddedSensors(const InExperiment& in, bool ignore) {
  in.Controller().SetSensorAutoConnectDisabled(ignore);
}

Methods SensorMethods() {
  constexpr BeforeInit kFails = BeforeInit::kFails;
  constexpr Strength kAnything = Strength::kAnything;
  return {
      {"search-for-sensors", kFails, Takes(Boolean("force", kAnything)), SearchForSensors},
      {"sw:ignore-added-sensors", kFails, Takes(Boolean("ignoreSensors", kAnything)),
       IgnoreAddedSensors},
  };
}

}  // namespace
}  // namespace remote

void Module_Instance::InitSensorMethods(RPCMessageServer& server) {
  AddMethods(server, remote::SensorMethods());
}
