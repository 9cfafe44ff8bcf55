/*
 * Prints an equation type by name, using its number as the index into a table.
 */
#include "src/sensors/EquationType.h"

#include <iterator>
#include <ostream>

namespace qor {

std::ostream& operator<<(std::ostream& out, const EquationType& type) {
  // The names stand in the order of the enumerators, whose numbers run from 0 without a gap: 12
  // gives SteinhartHart. A new enumerator needs its name at the matching place.
  constexpr const char* kNames[] = {"None",
                                    "Linear",
                                    "Quadratic",
                                    "Power",
                                    "ModifiedPower",
                                    "Logarithmic",
                                    "ModifiedLogarithmic",
                                    "Exponential",
                                    "ModifiedExponential",
                                    "Geometric",
                                    "ModifiedGeometric",
                                    "ReciprocalLog",
                                    "SteinhartHart",
                                    "Motion",
                                    "Rotary",
                                    "HeatPulser",
                                    "DropCounter"};
  // The underlying type is unsigned, so the upper bound is the only one to check.
  const auto index = static_cast<size_t>(type);
  return index < std::size(kNames) ? out << kNames[index] : out;
}

}  // namespace qor
