/*
 * Makes y values from known curves, fits them again and demands either the true coefficients or
 * the expected error status. Each case is a HardFit that goes through Fit, which samples the
 * truth, adds a repeatable ripple, parses the equation if there is one and runs the fitter. One
 * table holds the independent cases; the later tests check values between the points or compare
 * two fits of the same data with each other.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "analysis/qoranalysis.h"

// Fits on which a fitter readily answers success with a wrong result.
namespace {

using Values = std::vector<double>;

Values Steps(double from, double step, int count) {
  Values x;
  for (int i = 0; i < count; ++i) x.push_back(from + step * i);
  return x;
}

Values Joined(Values a, const Values& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

struct Expected {
  size_t index;
  double value, tolerance;
  double uncertainty = 0;  // within 5 %; 0 for any
};

struct HardFit {
  const char* name;
  const char* equation;  // null for a built-in type
  QORAnalysis_FitType type;
  Values x;
  std::function<double(double x)> truth;
  // The sine of the squared index looks like scatter but is the same in each run, so tolerances
  // can be tight without a random seed.
  double noise;  // times sin(i^2)
  Values guesses;
  std::vector<Expected> expected;
  int status = 0;
};

constexpr auto kTyped = QORANALYSIS_FIT_CUSTOM;
constexpr char kCubic[] = "A*x^3+B*x^2+C*x+D";

// Written as A*exp(-C*x) this has C = 50, and the evaluator cuts exponents off at -90. Shifted to
// x from 1.5 to 1.6, the exponent runs from -75 to -80 and can be evaluated. Unshifted, from x = 5
// on, it starts at -250, so no coefficients could reproduce the data and an error is the right
// answer.
double Decay(double x) {
  return 5 * std::exp(-50 * (x - 5));
}
double Decades(double x) {
  return 0.001 * std::pow(x - 2005, 3) + x - 2000;
}

QORAnalysis_FitResult Fit(HardFit fit, int degree = 0) {
  Values y;
  // y.size() is read before the new value is appended, so it is the index of the current point.
  for (const double x : fit.x)
    y.push_back(fit.truth(x) + fit.noise * std::sin(static_cast<double>(y.size() * y.size())));
  auto input = QORAnalysis_initFitInput(fit.type, fit.x.data(), y.data(), y.size());
  input.degree = degree;
  if (!fit.guesses.empty()) input.guesses = fit.guesses.data();
  // The handle has to stay valid until the fit has returned. The result is a value of its own and
  // outlives the release.
  if (fit.equation) input.handle = QORAnalysis_parseEquation(fit.equation, "x", false).handle;
  const QORAnalysis_FitResult result = QORAnalysis_fit(&input, false);
  if (fit.equation) QORAnalysis_releaseHandle(input.handle);
  return result;
}

TEST(HardFits, EndAtTheOptimumOrSayThatTheyCannot) {
  // clang-format off
  const HardFit fits[] = {
      {"a pulse that the sample misses", "A*exp(-(x-B)^2/(2*C^2))+D", kTyped, Steps(0, 0.001, 5000),
       [](double x) { return 20 * std::exp(-std::pow((x - 2) / 0.005, 2) / 2); }, 0.05,
       {20, 2, 0.005, 0}, {{0, 20, 0.1}, {1, 2, 1e-4}, {2, 0.005, 1e-4}}},
      {"a long curved valley", "A*exp(-B/x)", kTyped, Steps(280, 7, 8),
       [](double x) { return 2e9 * std::exp(-7200 / x); }, 0.001, {}, {{1, 7196, 1, 11}}},
      {"the given signs", "A*sin(B*x+C)+D", kTyped, Steps(0, 0.05, 200),
       [](double x) { return 2 * std::sin(3 * x + 1) + 5; }, 0.01,
       {2, 3, 1, 5}, {{0, 2, 0.01}, {1, 3, 0.01}, {2, 1, 0.01}, {3, 5, 0.01}}},
      {"powers that are nearly parallel", kCubic, kTyped, Steps(100, 0.05, 41),
       [](double x) { return std::pow(x - 101, 3); }, 0.001, {}, {{0, 1, 0.005}, {1, -303, 1.5}}},
      {"a sine with a gap", nullptr, QORANALYSIS_FIT_SINE, Joined(Steps(0, 0.05, 61), Steps(7, 0.05, 61)),
       [](double x) { return std::sin(6 * x + 1); }, 0.01, {}, {{0, 1, 0.01}, {1, 6, 0.01}}},
      {"a slow sine with a gap", nullptr, QORANALYSIS_FIT_SINE,
       Joined(Steps(0, 1 / 30.0, 90), Steps(181 / 30.0, 1 / 30.0, 120)),
       [](double x) { return 2 * std::sin(1.5708 * x) + 5; }, 0.02, {}, {{0, 2, 0.01}, {1, 1.5708, 0.001}}},
      {"swings that don't fade", nullptr, QORANALYSIS_FIT_DAMPED_HARMONIC, Steps(0, 0.05, 201),
       [](double x) { return 0.2 * std::sin(2.5 * x + 2) + 0.5; }, 0.01, {}, {{0, 0.2, 0.01}, {1, 0, 0.01}, {2, 2.5, 0.01}}},
      {"a late decay within the evaluator's limit", nullptr, QORANALYSIS_FIT_NATURAL_EXPONENT,
       Steps(1.5, 0.001, 101), [](double x) { return Decay(x + 3.5); }, 0.001, {}, {{2, 50, 0.05}}},
      {"a decay that is over long before the limit", nullptr, QORANALYSIS_FIT_NATURAL_EXPONENT,
       Steps(0, 0.005, 500), [](double x) { return Decay(x + 5); }, 0.001, {}, {{2, 50, 0.05}}},
      {"a late decay beyond it", nullptr, QORANALYSIS_FIT_NATURAL_EXPONENT, Steps(5, 0.001, 101),
       Decay, 0.001, {}, {}, QORANALYSIS_ERR_EXCEPTION},
      {"the same in powers of ten", nullptr, QORANALYSIS_FIT_BASE10_EXPONENT, Steps(5, 0.001, 101),
       Decay, 0.001, {}, {}, QORANALYSIS_ERR_EXCEPTION},
      {"too few points", kCubic, kTyped, Steps(0, 1, 3), Decades, 0, {}, {},
       QORANALYSIS_ERR_TOO_FEW_POINTS},
  };
  // clang-format on
  for (const HardFit& fit : fits) {
    SCOPED_TRACE(fit.name);
    const QORAnalysis_FitResult result = Fit(fit);
    EXPECT_EQ(result.status, fit.status);
    for (const auto& [index, value, tolerance, uncertainty] : fit.expected) {
      EXPECT_NEAR(result.coefficients[index], value, tolerance) << index;
      // Most rows leave the uncertainty at its default 0, which can't serve as an expected value
      // for that reason.
      if (uncertainty == 0) continue;
      EXPECT_NEAR(result.uncertainties[index], uncertainty, 0.05 * uncertainty) << index;
    }
  }
}

// Evenly spaced points lie on many sines. All but one run up and down between any two of them.
TEST(HardFits, TypedSinesSwingNoFasterThanTheirPoints) {
  for (const char* equation : {"A*sin(B*x+C)+D", "A*sin(2*pi*B*x+C)+D", "A*sin(2*pi*x/T+C)+D"}) {
    // This handle serves the evaluations below and is released after the last frequency; Fit
    // parses the same equation again for its own use.
    const size_t handle = QORAnalysis_parseEquation(equation, "x", false).handle;
    for (const double frequency : {0.1, 0.2, 0.4, 0.6, 1.0}) {
      const auto truth = [&](double x) { return 2 * std::sin(frequency * x + 1) + 5; };
      const Values x = Steps(0, 0.5, 150);
      const auto fit = Fit({"", equation, kTyped, x, truth, 0.01, {}, {}});
      // With points every 0.5, a frequency higher by 4 * pi gives the same values at all of them.
      // At 30.19, between the points at 30 and 30.5, such a sine would be far off, so the check is
      // made there.
      const double between =
          QORAnalysis_custom_eval(fit.coefficients, 4, handle, true, false, 30.19);
      EXPECT_NEAR(between, truth(30.19), 0.02) << equation << ", " << frequency;
    }
    QORAnalysis_releaseHandle(handle);
  }
}

// The built-in polynomial is fitted from the first year on, where its powers are far from parallel.
TEST(HardFits, ATypedCubicOverYearsIsAsUncertainAsTheBuiltInOne) {
  const Values years = Steps(1990, 1, 31);
  const auto typed = Fit({"", kCubic, kTyped, years, Decades, 0.5, {}, {}});
  const auto built = Fit({"", nullptr, QORANALYSIS_FIT_POLYNOMIAL, years, Decades, 0.5, {}, {}}, 3);
  for (size_t i = 0; i < 4; ++i) {
    // The typed cubic names its coefficients from the highest power down, the built-in polynomial
    // from the constant up, hence 3 - i. Ratios are compared because the sizes run from 0.001 for
    // the cube to about -8e6 for the constant.
    EXPECT_NEAR(typed.coefficients[i] / built.coefficients[3 - i], 1, 1e-5) << i;
    EXPECT_NEAR(typed.uncertainties[i] / built.uncertainties[3 - i], 1, 1e-5) << i;
  }
}

TEST(HardFits, CoefficientsThatStandInForEachOtherAreUncertainAndLeaveTheRestAlone) {
  const auto line = [](double x) { return 6 * x + 1; };
  const auto twice = Fit({"", "A*x+B*x+C", kTyped, Steps(0, 1, 50), line, 0.1, {}, {}});
  const auto once = Fit({"", "A*x+C", kTyped, Steps(0, 1, 50), line, 0.1, {}, {}});
  EXPECT_NEAR(twice.coefficients[0] + twice.coefficients[1], once.coefficients[0], 1e-9);
  // The data fix just the sum of A and B, near 6; either could grow if the other shrinks as much,
  // so their uncertainty must be huge. C is not part of that trade and has to stay as certain as
  // in the plain line, where its index is 1.
  EXPECT_GT(twice.uncertainties[0], 1e3);
  EXPECT_NEAR(twice.uncertainties[2] / once.uncertainties[1], 1, 0.05);
}

}  // namespace
