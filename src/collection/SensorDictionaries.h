#pragma once

#include "src/host/Var.h"

// Sensors as the client's notifications describe them. Any thread.
namespace qor {

class Calibration;
class Sensor;
class SensorInfo;

// Just its id, as most events name it.
pp::VarDictionary UniqueIdOf(const Sensor& sensor);
// Who the sensor is, and how the user has set it.
pp::VarDictionary GetSensorDict(const Sensor& sensor);

// The model and its present coefficients.
pp::VarDictionary GetCalibrationDict(const Calibration& calibration);

// A catalogue entry with its whole calibration and all units.
pp::VarDictionary GetSensorInfoDict(const SensorInfo& info);

}  // namespace qor
