#pragma once

#include <cstdint>

namespace qor {

// How many digits of a column's or sensor's values are shown.
struct Precision {
  int32_t precision = 0;  // decimal places, or significant figures
  bool useSigFigs = false;
  bool useSciNotation = false;
  bool automatic = false;

  bool operator==(const Precision&) const = default;
};

// The part of an axis that is shown when nobody has chosen another.
struct Range {
  double min = 0.0;
  double max = 1.0;

  bool operator==(const Range&) const = default;
};

}  // namespace qor
