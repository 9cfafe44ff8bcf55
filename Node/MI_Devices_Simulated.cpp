// The methods that set up simulated devices.

#include <memory>
#include <string>

#include "Node/MI_Devices.h"
#include "Node/Module_Instance.h"
#include "src/collection/DataCollectionController.h"
#include "src/host/Logger.h"
#include "src/sensors/SensorWorld.h"
#include "src/simulated/DeviceInterfaceSoft2.h"

namespace remote {
namespace {

using qor::Log;

// Shared by the sine wave sensor and the chromatograph's, so that a client sees one text for both
// failures.
constexpr char kConfigureFailed[] = "Failed to configure soft sensor";

// The sensor world must exist by the time a method here runs, as the pointer is not tested.
qor::SensorWorld& World() {
  return *qor::SensorWorld::Instance();
}

// ---- the simple device

void EnableDevice(const InExperiment& in) {
  // Logged before the controller is called, so the line records the request and not its outcome.
  // The other methods on the simple device do the same.
  Log("SensorWorld: Added Software Only Device");
  in.Controller().EnableSoftDevice();
}

void DisableDevice(const InExperiment& in) {
  Log("SensorWorld: Removed Software Only Device");
  in.Controller().DisableSoftDevice();
}

// The type id tells which kind of sensor the sine wave stands in for. DisableSine has to be given
// the same id to take it away again.
void EnableSine(const InExperiment& in, int sensorTypeId) {
  Log("SensorWorld: Added Software Generated Sinewave sensor");
  in.Controller().EnableSoftSineWaveSensor(sensorTypeId);
}

// The params go to the controller unread, so it judges them. Unlike EnableSine, this reports a
// failure to the client.
pp::Var EnableAndConfigureSine(const InExperiment& in, const pp::VarDictionary& params) {
  Log("SensorWorld: Adding Software Generated Sinewave sensor");
  return DoneOr(in.Controller().EnableAndConfigureSoftSineWaveSensor(params), kConfigureFailed);
}

void DisableSine(const InExperiment& in, int sensorTypeId) {
  Log("SensorWorld: Removed Software Generated Sinewave sensor");
  in.Controller().DisableSoftSineWaveSensor(sensorTypeId);
}

void EnableSensor(const InExperiment& in) {
  Log("SensorWorld: Added Software Generated Spec sensor");
  in.Controller().EnableSoftSensor();
}

// The chromatograph's sensor has no settings, and goes only with its device.

pp::Var ConfigureSensor(const InExperiment&) {
  // No setting could be applied, so the answer is a failure whatever the client sends, and no
  // device is touched.
  Log("SensorWorld: Configuring Software Generated Spec sensor");
  return DoneOr(false, kConfigureFailed);
}

// Just the log line is written and the request succeeds, so a client that pairs enabling with
// disabling gets no error.
void DisableSensor(const InExperiment&) {
  Log("SensorWorld: Removed Software Generated Spec sensor");
}

// ---- the configurable devices

std::string OrderCode(const pp::VarDictionary& params) {
  // A function and not a reader object, so that the table can use it directly and SensorOrderCode
  // can call it when it needs a code.
  return OrLog(Text("orderCode").NotEmpty(), "missing orderCode parameter")(params);
}

// Needed only where no id names the sensor.
std::string SensorOrderCode(const pp::VarDictionary& params) {
  // With a "sensorId" of 12 the result is an empty text, which AddSensor does not look at. With 0
  // the order code is required, and OrderCode refuses the request if it is missing.
  return params.Get("sensorId").AsInt() != 0 ? std::string() : OrderCode(params);
}

pp::Var InitInterface() {
  // Each call makes a new interface and hands it over. No reference is kept here, so it lives on
  // just if the sensor world holds it.
  return DoneOr(World().InitSoft2Interface(std::make_shared<qor::DeviceInterfaceSoft2>()),
                "Failed to initialize Soft2Device interace.");
}

// The text returned as "deviceId" is what the other methods on configurable devices expect under
// that key. An empty one means that no device was added.
pp::Var AddDevice(const std::string& orderCode) {
  const std::string deviceId = World().AddSoft2Device(orderCode);
  if (deviceId.empty()) return Module_Instance::ErrorVar("Failed to add Soft2 device.");
  pp::VarDictionary result;
  result.Set("deviceId", deviceId);
  return result;
}

pp::Var RemoveDevice(const std::string& deviceId) {
  return DoneOr(World().RemoveSoft2Device(deviceId), "Failed to remove Soft2 device.");
}

// The configuration is passed on as it comes, and this method adds no error of its own for an
// unknown device.
pp::Var GetConfig(const std::string& deviceId) {
  return World().GetSoft2DeviceConfig(deviceId);
}

pp::Var SetConfig(const std::string& deviceId, const pp::VarDictionary& config) {
  return DoneOr(World().SetSoft2DeviceConfig(deviceId, config),
                "Failed to get config for Soft2 device.");
}

// The first argument after the channel decides: an id other than 0 picks the overload by number,
// and 0 the one by order code. If a client sends both, the id wins, because SensorOrderCode has
// then already dropped the code.
pp::Var AddSensor(const std::string& deviceId, int channel, int autoId,
                  const std::string& orderCode) {
  return DoneOr(autoId != 0 ? World().AddSoft2Sensor(deviceId, channel, autoId)
                            : World().AddSoft2Sensor(deviceId, channel, orderCode),
                "Failed to add Soft2 sensor.");
}

// The device and the channel are enough to name the sensor, so neither its id nor its order code
// is asked for.
pp::Var RemoveSensor(const std::string& deviceId, int channel) {
  return DoneOr(World().RemoveSoft2Sensor(deviceId, channel), "Failed to remove Soft2 sensor.");
}

// The time count is 0 when the client leaves it out, by the default in the table, and is passed on
// unchanged.
pp::Var Freeze(const std::string& deviceId, int atTimeCount) {
  return DoneOr(World().FreezeSoft2Device(deviceId, atTimeCount), "Failed to freeze Soft2 device.");
}

pp::Var Unfreeze(const std::string& deviceId) {
  return DoneOr(World().UnfreezeSoft2Device(deviceId), "Failed to unfreeze Soft2 device.");
}

}  // namespace

Methods SimulatedDeviceMethods() {
  // One value for the whole table: these rows share the same treatment before "init", unlike the
  // other devices' rows, which differ among themselves.
  constexpr BeforeInit kIgnores = BeforeInit::kIgnores;
  // Readers used in several rows are built once, so that enabling and disabling, or adding and
  // removing, read the same key by the same rules.
  const auto sensorTypeId = Integer("sensorTypeId", Strength::kNumbers);
  // The driver's number for the device, as text: not the id of the device manager's record.
  const auto deviceId = OrLog(Text("deviceId").NotEmpty(), "missing deviceId parameter");
  const auto channel = OrLog(Integer("channelNumber", Strength::kAnything).NotEmpty(),
                             "Invalid channelNumber parameter");
  // The readers must stand in the order of the method's parameters. For "add-soft2-sensor" the key
  // "sensorId" is read twice: once for the number, with 0 if absent, and once in SensorOrderCode
  // to decide whether an order code is needed.
  return {
      {"enable-soft-device", kIgnores, Takes(), EnableDevice},
      {"disable-soft-device", kIgnores, Takes(), DisableDevice},
      {"enable-soft-sine-wave-sensor", kIgnores, Takes(sensorTypeId), EnableSine},
      {"enable-and-configure-soft-sine-wave-sensor", kIgnores, Takes(Everything),
       EnableAndConfigureSine},
      {"disable-soft-sine-wave-sensor", kIgnores, Takes(sensorTypeId), DisableSine},
      {"enable-soft-sensor", kIgnores, Takes(), EnableSensor},
      {"configure-soft-sensor", kIgnores, Takes(), ConfigureSensor},
      {"disable-soft-sensor", kIgnores, Takes(), DisableSensor},

      {"init-soft2-device-interface", kIgnores, Takes(), InitInterface},
      {"add-soft2-device", kIgnores, Takes(OrderCode), AddDevice},
      {"remove-soft2-device", kIgnores, Takes(deviceId), RemoveDevice},
      {"get-soft2-device-config", kIgnores, Takes(deviceId), GetConfig},
      {"set-soft2-device-config", kIgnores,
       Takes(deviceId, OrLog(Dictionary("config"), "missing config parameter")), SetConfig},
      {"add-soft2-sensor", kIgnores,
       Takes(deviceId, channel, Integer("sensorId", Strength::kAnything).Or(0), SensorOrderCode),
       AddSensor},
      {"remove-soft2-sensor", kIgnores, Takes(deviceId, channel), RemoveSensor},
      {"freeze-soft2-device", kIgnores,
       Takes(deviceId, Integer("atTimeCount", Strength::kAnything).Or(0)), Freeze},
      {"unfreeze-soft2-device", kIgnores, Takes(deviceId), Unfreeze},
  };
}

}  // namespace remote
