#pragma once

#include <cstddef>

#include "analysis/qoranalysis.h"

// The steps of the spectrum that are useful alone.
namespace qoranalysis {

// The window's factor for sample i of n is multiplied into each value.
void fft_apply_window(double* data, size_t n, QORAnalysis_FFTFilterType window);

// The smallest power of two above n; 0 for 0.
size_t fft_next_power_of_two(size_t n);

// The length that n samples are padded to: a power of two of which at least a tenth is zeros.
size_t fft_padded_length(size_t n);

}  // namespace qoranalysis
