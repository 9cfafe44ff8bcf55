/*
 * Checks the filters through their coefficients, the frequencies they let through, and their calls
 * for a single value. Gain turns the answer to one pulse into the strength left at a frequency,
 * given as a fraction of the sampling rate. The functions that calculate coefficients or one value
 * return 1 when they succeed and 0 when they refuse.
 */
#include "src/functions/qor_filter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

namespace {

// How much of a frequency, a fraction of the sampling rate, is left of a signal, measured on what
// the filter makes of a single pulse.
double Gain(const std::vector<double>& response, double frequency) {
  // This is one term of a Fourier transform. A recursive filter's answer never quite ends, so
  // Pulse is long enough for the part cut off to be negligible.
  std::complex<double> sum = 0;
  for (size_t i = 0; i < response.size(); ++i)
    sum += std::polar(response[i], -2 * std::numbers::pi * frequency * static_cast<double>(i));
  return std::abs(sum);
}

std::vector<double> Pulse() {
  std::vector<double> pulse(2000);
  pulse[0] = 1;
  return pulse;
}

}  // namespace

TEST(Filter, HasTheCoefficientsOfItsDesign) {
  double a0, a1, a2, b1, b2;
  ASSERT_EQ(qor_filter_calculate_coeffs(&a0, &a1, &a2, &b1, &b2, 0, 0.1, 0), 1);
  EXPECT_NEAR(a0, 0.0674552739, 1e-10);
  EXPECT_NEAR(b1, 1.1429805025, 1e-10);
  EXPECT_NEAR(b2, -0.4128015981, 1e-10);
  // A constant signal is multiplied by (a0 + a1 + a2) / (1 - b1 - b2), so equal sides mean that
  // the low pass leaves it unchanged.
  EXPECT_NEAR(a0 + a1 + a2, 1 - b1 - b2, 1e-12);
  ASSERT_EQ(qor_filter_calculate_coeffs(&a0, &a1, &a2, &b1, &b2, 1, 0.1, 5), 1);
  // At half the sampling rate the samples alternate in sign, which flips a1 and b1. Equal sides
  // mean that the high pass keeps this frequency whole.
  EXPECT_NEAR(a0 - a1 + a2, 1 + b1 - b2, 1e-12);
  // A null pointer for a coefficient is refused.
  EXPECT_EQ(qor_filter_calculate_coeffs(&a0, &a1, nullptr, &b1, &b2, 0, 0.1, 0), 0);
}

TEST(Filter, HalvesThePowerAtItsCutoffs) {
  const std::vector<double> pulse = Pulse();
  const int count = static_cast<int>(pulse.size());
  std::vector<double> response(pulse.size());
  // Power goes with the square of the amplitude, so half the power is an amplitude of 0.707.
  const double half = std::sqrt(0.5);

  qor_filter_apply_cheby_4pole_stoppass(pulse.data(), response.data(), count, 0, 0.05, 0.15, 0);
  EXPECT_NEAR(Gain(response, 0.05), half, 1e-4);
  EXPECT_NEAR(Gain(response, 0.15), half, 1e-4);
  // The pass band peaks near the geometric mean of its cutoffs, the root of 0.05 * 0.15, which is
  // 0.087.
  EXPECT_NEAR(Gain(response, 0.087), 1, 0.01);
  EXPECT_NEAR(Gain(response, 0), 0, 1e-9);

  qor_filter_apply_cheby_4pole_stoppass(pulse.data(), response.data(), count, 1, 0.05, 0.15, 0);
  EXPECT_NEAR(Gain(response, 0.05), half, 1e-4);
  EXPECT_NEAR(Gain(response, 0.15), half, 1e-4);
  EXPECT_NEAR(Gain(response, 0), 1, 1e-9);

  qor_filter_apply_cheby_2pole_lowhigh(pulse.data(), response.data(), count, 1, 0.1, 0);
  // 0.5 is the highest frequency that samples can hold.
  EXPECT_NEAR(Gain(response, 0.5), 1, 1e-9);
  EXPECT_NEAR(Gain(response, 0.1), half, 1e-3);
}

TEST(Filter, GivesSingleValuesLikeWholeArrays) {
  const std::vector<double> x = {1, 5, 2, 8, 3, 9};
  std::vector<double> y(x.size());
  double value = 0;
  qor_filter_apply_cheby_2pole_lowhigh(x.data(), y.data(), 6, 0, 0.1, 5);
  EXPECT_EQ(qor_filter_compute_nth_value_cheby_2pole(x.data(), 6, y.data(), 5, &value, 0, 0.1, 5),
            1);
  EXPECT_EQ(value, y[5]);
  // Three inputs and the two outputs before the wanted one are all that a filter with two poles
  // looks at, so the tail of the arrays is enough.
  EXPECT_EQ(qor_filter_compute_value_cheby_2pole_lowhigh(x.data() + 3, 3, y.data() + 3, 2, 0,
                                                         &value, 0.1, 5),
            1);
  EXPECT_EQ(value, y[5]);
  // With six inputs, a 4 in place of the 5 is refused.
  EXPECT_EQ(qor_filter_compute_nth_value_cheby_2pole(x.data(), 6, y.data(), 4, &value, 0, 0.1, 5),
            0);
  qor_filter_apply_cheby_4pole_stoppass(x.data(), y.data(), 6, 1, 0.1, 0.2, 0);
  EXPECT_EQ(
      qor_filter_compute_nth_value_cheby_4pole(x.data(), 6, y.data(), 5, &value, 1, 0.1, 0.2, 0),
      1);
  EXPECT_EQ(value, y[5]);
  // Three samples are fewer than the five inputs that four poles combine, and the first result is
  // 0.
  qor_filter_apply_cheby_4pole_stoppass(x.data(), y.data(), 3, 1, 0.1, 0.2, 0);
  EXPECT_EQ(y[0], 0);
}
