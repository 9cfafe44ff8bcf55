#pragma once

#include <cstddef>

#include "analysis/qoranalysis.h"

namespace alglib {
class real_1d_array;
}

// The steps of the spectrum that are useful alone.
namespace qoranalysis {

// Takes the least-squares line out of y. Points that make no line stay as they are.
void fft_low_pass_filter(const double* x, double* y, size_t n);

// The window's factor for sample i of n is multiplied into each value.
void fft_apply_window(double* data, size_t n, QORAnalysis_FFTFilterType window);

// The smallest power of two above n; 0 for 0.
size_t fft_next_power_of_two(size_t n);

// The length that n samples are padded to: a power of two of which at least a tenth is zeros.
size_t fft_padded_length(size_t n);

// Gives `out` that length: the samples, then zeros. A status: it fails when there is no memory.
int fft_pad_data(const double* data, size_t n, alglib::real_1d_array& out);

}  // namespace qoranalysis
