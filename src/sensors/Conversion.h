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
  std::string id;
  std::string columnName;
  std::string units;
  std::string internalUnits;  // as the sensor's own memory writes them
  Range range;
  double SMAXY = 0.0;
  int32_t decimalPlaces = 0;

  virtual ~Conversion() = default;

  const std::string& GetColumnName() const { return columnName; }
  const std::string& GetUnits() const { return units; }
  const Range& GetRange() const { return range; }
  double GetSMAXY() const { return SMAXY; }
  double GetScaleFactor() const { return slope; }

  // From the sensor's base unit into this one, and back.
  virtual double Convert(double value) const { return value * slope + intercept; }
  virtual double Unconvert(double value) const {
    return (value - intercept) / (std::abs(slope) < 1e-9 ? 1.0 : slope);
  }
};

}  // namespace qor
