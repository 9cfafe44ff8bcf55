#pragma once

#include <array>
#include <span>

// Recursive Chebyshev filters for sampled signals: low-pass and high-pass with two poles, band-pass
// and band-stop with four. Cut-offs are fractions of the sampling rate, ripples percentages of the
// pass band (0 for none: a Butterworth filter).
namespace qor::filter {

// y[n] = a[0] x[n] + a[1] x[n-1] + … + b[1] y[n-1] + b[2] y[n-2] + …
struct Section {
  size_t poles = 0;
  std::array<double, 5> a{};
  std::array<double, 5> b{};  // b[0] has no use

  // The output for the last of the inputs. Both arrays end with the newest value; where either is
  // short, the terms that it lacks are left out.
  double Next(std::span<const double> x, std::span<const double> y) const;
};

Section LowOrHighPass(bool isHighPass, double cutoff, double ripple);
Section BandPassOrStop(bool isBandStop, double lowCutoff, double highCutoff, double ripple);

}  // namespace qor::filter

// The same as plain functions over arrays, the newest value last, which the module exports. Those
// that return an int return 1, or 0 when the arguments make no sense.
#pragma GCC visibility push(default)
extern "C" {

int qor_filter_calculate_coeffs(double* a0, double* a1, double* a2, double* b1, double* b2,
                                int highPass, double cutoff, double ripple);

// The output for x[nx - 1], given the `ny` outputs before it. The functions with "nth_value" in
// their name need ny + 1 == nx; without outputs they give the input's own term.
int qor_filter_compute_nth_value_cheby_2pole(const double* x, int nx, const double* y, unsigned ny,
                                             double* out, int highPass, double cutoff,
                                             double ripple);
int qor_filter_compute_value_cheby_2pole_lowhigh(const double* x, int nx, const double* y,
                                                 unsigned ny, unsigned highPass, double* out,
                                                 double cutoff, double ripple);
int qor_filter_compute_nth_value_cheby_4pole(const double* x, int nx, const double* y, unsigned ny,
                                             double* out, int bandStop, double lowCutoff,
                                             double highCutoff, double ripple);

// Filter a whole array into y[0] to y[n - 1]. Arrays with fewer than 3 (4 poles: 4) samples give
// zeros.
void qor_filter_apply_cheby_2pole_lowhigh(const double* x, double* y, int n, unsigned highPass,
                                          double cutoff, double ripple);
void qor_filter_apply_cheby_4pole_stoppass(const double* x, double* y, int n, unsigned bandStop,
                                           double lowCutoff, double highCutoff, double ripple);

}  // extern "C"
#pragma GCC visibility pop
