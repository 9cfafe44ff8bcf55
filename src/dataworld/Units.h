#pragma once

// What follows when the unit of a column changes.

#include <string>
#include <string_view>

namespace qor {

class Conversion;

// A number that people read or have typed, in another unit. Null stands for the base unit. It comes
// without the noise of computing: 25.3 °C are 77.54 °F, not 77.539999999999992, and back again.
double ConvertReading(double value, const Conversion* from, const Conversion* to);

// The unit of a calculated column follows those of its inputs. Units are only texts: one that
// doesn't spell out the input's unit stays as it is.

// For an input in "ft" instead of "m", "m/s" becomes "ft/s".
std::string WithInputUnit(std::string unit, std::string_view from, std::string_view to);

// For times in "min" instead of "s", "m/s²" becomes "m/min²" and "N·s" becomes "N·min". Only where
// the unit stands alone: not in "lbs".
std::string WithTimeUnit(std::string_view unit, std::string_view from, std::string_view to);

}  // namespace qor
