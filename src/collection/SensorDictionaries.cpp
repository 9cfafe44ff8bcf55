/*
 * Builds the dictionaries that describe sensors, catalogue entries and calibrations to the client.
 * They nest: GetSensorInfoDict holds a full calibration dictionary, which itself extends the short
 * one from GetCalibrationDict, so a key added there appears in both. Types and data modes travel
 * as printed text. Nothing is kept between calls.
 */
#include "src/collection/SensorDictionaries.h"

#include <sstream>
#include <string>
#include <vector>

#include "src/collection/Notification.h"
#include "src/functions/Database.h"
#include "src/sensors/Calibration.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorInfo.h"

namespace qor {
namespace {

using Functions::ToLower;

// The text is whatever the type's operator<< writes, so a change to that operator also changes
// what is sent.
template <class T>
std::string Printed(const T& value) {
  std::ostringstream text;
  text << value;
  return text.str();
}

pp::VarDictionary GetConversionDict(const Conversion& conversion) {
  pp::VarDictionary result;
  result.Set("units", conversion.units);
  result.Set("id", conversion.id);
  result.Set("columnName", conversion.columnName);
  result.Set("decimalPlaces", conversion.decimalPlaces);
  result.Set("maxRange", conversion.range.max);
  result.Set("minRange", conversion.range.min);
  return result;
}

// Extends the dictionary of type and coefficients. The conversion that equals the base one goes
// under "baseUnit", the others into the array "unit": of three conversions, one of them the base,
// "unit" gets two. With the base alone it is still set, as an empty array.
pp::VarDictionary GetFullCalibrationDict(const Calibration& calibration) {
  pp::VarDictionary result = GetCalibrationDict(calibration);
  result.Set("id", calibration.id);
  result.Set("calibrate", calibration.userCalibration);
  result.Set("onePoint", calibration.singlePoint);
  result.Set("zero", calibration.zero);
  result.Set("reverse", calibration.reverse);
  result.Set("pointSymbols", calibration.pointSymbols);
  result.Set("connectingLines", calibration.connectLines);
  result.Set("color", calibration.color);
  pp::VarArray others;
  for (const auto& conversion : calibration.GetConversions()) {
    if (conversion == calibration.GetBaseConversion()) {
      result.Set("baseUnit", GetConversionDict(*conversion));
    } else {
      others.Append(GetConversionDict(*conversion));
    }
  }
  result.Set("unit", others);
  return result;
}

// Lists the base conversion too, unlike "unit" in the full calibration dictionary. The precision
// is looked up by the unit's text.
pp::VarArray GetUnitsArray(const Calibration& calibration) {
  pp::VarArray units;
  for (const auto& conversion : calibration.GetConversions()) {
    const Precision precision{.precision = calibration.GetPrecision(conversion->units)};
    pp::VarDictionary unit;
    unit.Set("unit", conversion->units);
    unit.Set("columnName", conversion->columnName);
    unit.Set("precision", precision.GetDictionary());
    units.Append(unit);
  }
  return units;
}

}  // namespace

pp::VarDictionary UniqueIdOf(const Sensor& sensor) {
  pp::VarDictionary params;
  params.Set("uniqueId", Id(sensor.GetId()));
  return params;
}

pp::VarDictionary GetSensorDict(const Sensor& sensor) {
  // The sensor must have its catalogue entry by now, since the pointer is dereferenced at once.
  const SensorInfo& info = *sensor.GetInfo();
  pp::VarDictionary result;
  result.Set("uniqueId", Id(sensor.GetId()));
  // The catalogue entry's id, which GetSensorInfoDict sends as "id"; "uniqueId" is the sensor's
  // own.
  result.Set("key", info.id);
  result.Set("name", info.name);
  result.Set("autoId", info.autoId);
  result.Set("units", sensor.GetUnits());
  result.Set("dataMode", Printed(sensor.GetDataMode()));
  // 0 stands for no selected wavelength, and then the key is left out.
  if (const double wavelength = sensor.GetSelectedWavelength(); wavelength != 0)
    result.Set("wavelength", wavelength);
  result.Set("zeroOnCollect", sensor.GetZeroOnCollect());
  result.Set("canZeroOnCollect", sensor.HasZeroOnCollect());
  result.Set("hasX4Mode", sensor.HasModeX4());
  result.Set("x4Mode", sensor.GetModeX4());
  result.Set("reversed", sensor.GetReversed());
  return result;
}

pp::VarDictionary GetCalibrationDict(const Calibration& calibration) {
  // Held in a local so that begin and end below belong to the same vector.
  const std::vector<double> coeffs = calibration.GetCoeffs();
  pp::VarDictionary result;
  result.Set("type", ToLower(Printed(calibration.GetType())));
  result.Set("coeffs", pp::VarArray(std::vector<pp::Var>(coeffs.begin(), coeffs.end())));
  return result;
}

pp::VarDictionary GetSensorInfoDict(const SensorInfo& info) {
  const Calibration& calibration = *info.GetCalibration();
  pp::VarDictionary result;
  result.Set("autoId", info.autoId);
  result.Set("id", info.id);
  result.Set("name", info.name);
  result.Set("family", info.family);
  result.Set("voltageDecimals", info.voltageDecimals);
  result.Set("type", ToLower(Printed(info.type)));
  // The key is absent when the calibration isn't metered.
  if (calibration.metered) result.Set("meter", "digital");
  result.Set("calibration", GetFullCalibrationDict(calibration));
  result.Set("units", GetUnitsArray(calibration));
  result.Set("minimumDelta", info.minimumDelta);
  result.Set("typicalDelta", info.typicalDelta);
  result.Set("typicalDuration", info.typicalDuration);
  return result;
}

}  // namespace qor
