#pragma once

#include <cstdint>

#include "src/host/Var.h"

namespace qor {

// From() reads a client's dictionary and throws std::invalid_argument when it won't do.

// How many digits of a column's or sensor's values are shown.
struct Precision {
  static Precision From(const pp::Var& value);
  pp::VarDictionary GetDictionary() const;

  int32_t precision = 0;  // decimal places, or significant figures
  bool useSigFigs = false;
  bool useSciNotation = false;
  bool automatic = false;

  bool operator==(const Precision&) const = default;
};

// How far an axis reaches when it follows the data.
enum class ScaleModeType : uint32_t { kScaleToFit = 0, kAutoscaleFromZero = 1 };

// The part of an axis that is shown when nobody has chosen another.
struct Range {
  static Range From(const pp::Var& value);
  pp::VarDictionary GetDictionary() const;

  double min = 0.0;
  double max = 1.0;

  bool operator==(const Range&) const = default;
};

}  // namespace qor
