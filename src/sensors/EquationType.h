#pragma once

#include <cstdint>
#include <iosfwd>

namespace qor {

// The calibration equations as a sensor's own memory and the document number them.
enum class EquationType : uint8_t {
  kNone = 0,
  kLinear = 1,
  kQuadratic = 2,
  kPower = 3,
  kModifiedPower = 4,
  kLogarithmic = 5,
  kModifiedLogarithmic = 6,
  kExponential = 7,
  kModifiedExponential = 8,
  kGeometric = 9,
  kModifiedGeometric = 10,
  kReciprocalLog = 11,
  kSteinhartHart = 12,
  kMotion = 13,
  kRotary = 14,
  kHeatPulser = 15,
  kDropCounter = 16,
};

// Writes nothing for another value.
std::ostream& operator<<(std::ostream& out, const EquationType& type);

}  // namespace qor
