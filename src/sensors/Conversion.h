#pragma once

#include <cmath>
#include <string>

#include "src/host/DisplayFormat.h"

namespace qor {

// A unit in which a sensor's values can be shown, and what a column in that unit looks like. It
// never changes once the sensor has it.
class Conversion {
 public:
  double slope = 1.0;
  double intercept = 0.0;
  std::string id;  // the conversion with its calibration's id is the base unit
  std::string columnName;
  std::string units;
  std::string internalUnits;  // as the sensor's own memory writes them
  Range range;
  double SMAXY = 0.0;
  int32_t decimalPlaces = 0;  // negative: automatic, see Calibration::GetPrecision

  virtual ~Conversion() = default;

  const std::string& GetId() const { return id; }
  const std::string& GetColumnName() const { return columnName; }
  const std::string& GetUnits() const { return units; }
  const std::string& GetInternalUnits() const { return internalUnits; }
  const Range& GetRange() const { return range; }
  double GetSMAXY() const { return SMAXY; }
  double GetScaleFactor() const { return slope; }
  // The slope, or 1 where a faulty map makes it 0.
  double GetDivisor() const { return std::abs(slope) < 1e-9 ? 1.0 : slope; }

  // From the sensor's base unit into this one, and back.
  virtual double Convert(double value) const { return value * slope + intercept; }
  virtual double Unconvert(double value) const { return (value - intercept) / GetDivisor(); }
};

// From an angle to the distance along the rim of a wheel.
class PositionConversion final : public Conversion {
 public:
  double diameter = 2.0;

  double Convert(double value) const override { return value * (diameter * 0.5); }
  double Unconvert(double value) const override { return value * (2.0 / diameter); }
};

}  // namespace qor
