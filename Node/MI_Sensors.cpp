// The methods on sensors and their calibration.

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "Node/Method.h"
#include "Node/Module_Instance.h"
#include "src/collection/DataCollectionController.h"
#include "src/host/Logger.h"
#include "src/host/MessageLoop.h"

namespace remote {
namespace {

using Controller = qor::DataCollectionController;

// ---- parameters

Parameter<int> Id(const char* key) {
  // Takes numbers with a fraction too and cuts it off, so an id sent as 3.0 or 3.7 reads as 3.
  return Integer(key, Strength::kNumbers);
}

// Being a reader, this logs on the host's thread before the search itself runs. Without "force"
// the request is refused and the line isn't logged.
bool Force(const pp::VarDictionary& params) {
  const bool force = Boolean("force", Strength::kAnything)(params);
  qor::Log("DataCollection: search-for-sensors, force %d", force);
  return force;
}

bool IgnoreSensors(const pp::VarDictionary& params) {
  const bool ignore = Boolean("ignoreSensors", Strength::kAnything)(params);
  qor::Log("DataCollection: ignore-sensors: %s", ignore ? "TRUE" : "FALSE");
  return ignore;
}

// The whole doubles of a byte buffer.
auto Doubles(const char* key) {
  return [key](const pp::VarDictionary& params) {
    pp::VarArrayBuffer bytes = Parameter<pp::VarArrayBuffer>(
        key, "bytes, as {\"__array_buffer__\": [...]}", &pp::Var::is_array_buffer)(params);
    // Rounds down to whole doubles: 20 bytes give 2 values, and the last 4 bytes are dropped.
    std::vector<double> values(bytes.ByteLength() / sizeof(double));
    // Copied bytewise, in the machine's own byte order, so the buffer needs no alignment for
    // doubles. An empty vector may have a null data(), which memcpy must not get even for a size
    // of 0.
    if (!values.empty()) std::memcpy(values.data(), bytes.Map(), values.size() * sizeof(double));
    return values;
  };
}

// As they came, because the answer repeats them.
pp::VarArray Coefficients(const pp::VarDictionary& params) {
  const pp::VarArray array = Array("coeffs")(params);
  // An empty array passes, as all_of finds nothing against it.
  if (!std::ranges::all_of(array.Elements(), &pp::Var::is_number))
    throw RefusedParameters("\"coeffs\" must be numbers");
  return array;
}

// ---- work

// A method that hands its parameters to an operation of the controller, which may refuse.
template <class Storey, class... Arguments>
auto Command(bool (Storey::*operation)(Arguments...), const char* error) {
  // The argument types come from the operation's signature, so the readers in a row must yield
  // values for them in the same order. Once the experiment has closed, Controller() throws and the
  // operation isn't called.
  return [operation, error](const InExperiment& in, Arguments... arguments) {
    return DoneOr((in.Controller().*operation)(arguments...), error);
  };
}

// A command on the calibration that a device runs. Such commands may wait for the device, so they
// have a loop of their own, which keeps them in their order.
template <class... Arguments>
auto Calibrate(const pp::MessageLoop& loop, bool (*command)(Arguments...), const char* error) {
  return [=](const Reply& reply, const InExperiment& in, Arguments... arguments) {
    // Called only for its exception: once the experiment has closed, the request fails here and
    // nothing is posted. The command itself is a plain function and needs no controller object.
    in.Controller();
    // The outer Guard has returned by the time this runs, so the posted work needs a Guard of its
    // own to turn an exception into an answer. The reply and the arguments are copied into it,
    // because the references end with this call.
    loop.PostWork([=] { Guard(reply, [&] { reply(DoneOr(command(arguments...), error)); }); });
  };
}

void SearchForSensors(const Reply& reply, const InExperiment& in, bool force) {
  // The copied reply answers null when the controller calls back, not when this function returns.
  // Taking a Reply is what keeps Method from answering by itself.
  in.Controller().ReconfigDeviceAutoConnect(force, [reply] { reply(pp::Var::kNull); });
}

void IgnoreAddedSensors(const InExperiment& in, bool ignore) {
  in.Controller().SetSensorAutoConnectDisabled(ignore);
}

pp::Var CoeffsAnswer(const pp::VarArray& coeffs) {
  pp::VarDictionary answer;
  answer.Set("coeffs", coeffs);
  return answer;
}

// Both vectors are trimmed in place, which is why they come as non-const references: they are the
// request's own values, kept by Method.
pp::Var CalculateCoefficients(const InExperiment& in, int sensorId, std::vector<double>& voltages,
                              std::vector<double>& references) {
  // A point is a pair, so the longer list loses its tail: 5 voltages and 4 references give 4
  // points.
  const size_t points = std::min(voltages.size(), references.size());
  voltages.resize(points);
  references.resize(points);
  std::vector<double> coeffs;
  if (!in.Controller().CalculateCoeffsFromPoints(sensorId, voltages, references, coeffs))
    return DoneOr(false, "Failed to calculate calibration coefficients.");
  pp::VarArray array;
  for (const double coeff : coeffs) array.Append(coeff);
  return CoeffsAnswer(array);
}

pp::Var SetCalibration(const InExperiment& in, int sensorId, const pp::VarArray& array) {
  std::vector<double> coeffs;
  // Each element converts, because Coefficients let only numbers through.
  for (const pp::Var& coeff : array.Elements()) coeffs.push_back(coeff.AsDouble());
  if (!in.Controller().SetSensorCalibration(sensorId, coeffs))
    return DoneOr(false, "Failed to set sensor calibration.");
  // The answer repeats the client's array, not what the sensor reports, so a whole number stays
  // whole.
  return CoeffsAnswer(array);
}

pp::Var GetSaveParams(const InExperiment& in, int sensorId) {
  const pp::VarDictionary params = in.Controller().GetSensorCalibrationSaveParams(sensorId);
  // The call gives a dictionary either way, so the presence of the key is the sign of success. Its
  // value isn't looked at: false is an answer too.
  if (params.HasKey("saveToSensorSupported")) return params;
  return DoneOr(false, "Failed to query calibration save params.");
}

// Each Calibrate row keeps a copy of the loop object, so the reference has to hold only while the
// table is built.
Methods SensorMethods(const pp::MessageLoop& calibration) {
  constexpr BeforeInit kFails = BeforeInit::kFails;
  constexpr Strength kAnything = Strength::kAnything;
  // Rows take copies of these readers. The ids are all ints, so a row that has them in the wrong
  // order would still compile and then address the wrong device, process or step.
  const auto device = Id("deviceId"), process = Id("processId"), step = Id("stepId");
  const auto sensor = Id("sensorId");
  return {
      {"search-for-sensors", kFails, Takes(Force), SearchForSensors},
      {"sw:ignore-added-sensors", kFails, Takes(IgnoreSensors), IgnoreAddedSensors},

      {"start-calibration-step", kFails, Takes(device, process, step, Number("inputValue").Or(0)),
       Calibrate(calibration, &Controller::StartCalibrationStep,
                 "Failed to start calibration step.")},
      {"update-calibration-step", kFails, Takes(device, process, step, Number("inputValue")),
       Calibrate(calibration, &Controller::UpdateCalibrationStep,
                 "Failed to update calibration step.")},
      {"stop-calibration-step", kFails, Takes(device, process, step, Boolean("keep")),
       Calibrate(calibration, &Controller::StopCalibrationStep,
                 "Failed to stop calibration step.")},
      {"start-calibration-process", kFails, Takes(device, process),
       Calibrate(calibration, &Controller::StartCalibrationProcess,
                 "Failed to start calibration process.")},
      {"stop-calibration-process", kFails, Takes(device, process, Boolean("keep")),
       Calibrate(calibration, &Controller::StopCalibrationProcess,
                 "Failed to stop calibration process.")},
      {"reset-factory-calibration", kFails, Takes(device),
       Calibrate(calibration, &Controller::ResetFactoryCalibration,
                 "Failed to reset factory calibration.")},
      {"using-factory-calibration", kFails, Takes(device),
       Calibrate(calibration, &Controller::UsingFactoryCalibration,
                 "Failed to use factory calibration.")},

      {"calculate-calibration-coefficients", kFails,
       Takes(sensor, Doubles("voltages"), Doubles("references")), CalculateCoefficients},
      {"set-sensor-calibration", kFails, Takes(sensor, Coefficients), SetCalibration},
      {"save-sensor-calibration-to-sensor", kFails,
       Takes(sensor, Text("units").NotEmpty(), Integer("saveToPage", kAnything),
             Boolean("makePageDefault", kAnything).Or(false)),
       Command(&Controller::SaveSensorCalibrationToDDS, "Failed to save sensor calibration.")},
      {"get-sensor-calibration-save-params", kFails, Takes(sensor), GetSaveParams},

      {"set-sensor-selected-wavelength", kFails, Takes(sensor, Number("wavelength")),
       Command(&Controller::SetSensorSelectedWavelength, "Failed to set sensor wavelength.")},
      {"zero-sensor", kFails, Takes(sensor, Number("value")),
       Command(&Controller::SetSensorZero, "Failed to zero sensor.")},
      {"reverse-sensor", kFails, Takes(sensor),
       Command(&Controller::SetSensorReverse, "Failed to reverse sensor.")},
      {"set-sensor-mode-x4", kFails, Takes(sensor, Boolean("enable")),
       Command(&Controller::SetSensorModeX4, "Failed to set sensor x4 mode.")},
      {"set-sensor-zero-on-collect", kFails, Takes(sensor, Boolean("enable")),
       Command(&Controller::SetSensorZeroOnCollect, "Failed to set sensor zero on collect.")},
  };
}

}  // namespace
}  // namespace remote

void Module_Instance::InitSensorMethods(RPCMessageServer& server) {
  AddMethods(server, remote::SensorMethods(mCalibration.GetLoop()));
}
