#pragma once

#include <cstdint>

namespace qor {

// What a spectrometer's measurements say. The document and the client keep the numbers.
enum class SpectrumDataMode : int32_t {
  Raw = 0,
  Absorbance = 1,
  Transmittance = 2,
  Intensity = 3,
  Fluorescence = 4,
};

}  // namespace qor
