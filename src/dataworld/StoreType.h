#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>

#include "src/host/DisplayFormat.h"

namespace qor {

// What a column holds, and with it the class of its store.
enum class StoreType : uint32_t {
  kTime = 0,
  kSensor = 1,
  kCalc = 2,
  kManual = 3,
  kEvent = 4,
  kWavelength = 5,
  kPixel = 6,
  kOffsetTime = 7,
};

// "time", "sensor", "calc", "manual", "event", "wavelength", "pixel", "offsettime".
std::ostream& operator<<(std::ostream& stream, StoreType type);

// "scale_to_fit", "autoscale_from_zero".
std::ostream& operator<<(std::ostream& stream, ScaleModeType mode);

// The text that the stream operator of either type writes; empty for an unknown value.
template <class T>
std::string toString(const T& value);

}  // namespace qor
