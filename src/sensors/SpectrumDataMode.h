#pragma once

#include <cstdint>

namespace qor {

// What a spectrometer's measurements say. The document and the client keep the numbers.
enum class SpectrumDataMode : int32_t {
  kRaw = 0,
  kAbsorbance = 1,
  kTransmittance = 2,
  kIntensity = 3,
  kFluorescence = 4,
};

}  // namespace qor
