/*
 * Runs small data sets with known answers through the curve fitter and compares status,
 * coefficients, rmse and uncertainties. Most tests go through the fit helper, which packs vectors
 * into one input and returns the library's result; sequence and valuesAt build longer data. The
 * remaining tests call the model evaluators, equation texts, cleanup functions and the sorting and
 * extreme-value helpers directly. Statuses are compared as bare numbers: 0 is an answer, the
 * others are refusals.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include "analysis/fit_forms.h"
#include "analysis/numeric.h"
#include "analysis/qoranalysis.h"

namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr double kPi = qoranalysis::kPi;
using Values = std::vector<double>;

// Takes the vectors by value because the input holds raw pointers into them; the copies live until
// the fit has returned. The point count comes from x alone, so y and any weights must be at least
// as long.
QORAnalysis_FitResult fit(QORAnalysis_FitType type, Values x, Values y, Values w = {},
                          double given = 0, bool radians = true, Values guesses = {}) {
  QORAnalysis_FitInput input = QORAnalysis_initFitInput(type, x.data(), y.data(), x.size());
  if (!w.empty()) input.weights = w.data();
  if (!guesses.empty()) input.guesses = guesses.data();
  input.exponent = given;
  input.degree = static_cast<int>(given);
  input.useRadians = radians;
  return QORAnalysis_fit(&input, false);
}

template <class Function>
Values valuesAt(const Values& x, Function function) {
  Values y;
  for (const double value : x) y.push_back(function(value));
  return y;
}

Values sequence(double from, double step, int count) {
  Values x;
  for (int i = 0; i < count; ++i) x.push_back(from + i * step);
  return x;
}

TEST(LinearFit, ReportsTheLineItsEndsAndUncertainties) {
  // The NaN takes the fourth point out. The rest lie on 2x + 1, so the upper end is at x = 2, not
  // 3.
  const auto line = fit(QORANALYSIS_FIT_LINEAR, {0, 1, 2, 3}, {1, 3, 5, kNaN});
  EXPECT_EQ(line.status, 0);
  EXPECT_EQ(line.coefficients[0], 2);
  EXPECT_EQ(line.coefficients[1], 1);
  EXPECT_EQ(line.rmse, 0);
  EXPECT_EQ(line.minX, 0);
  EXPECT_EQ(line.minY, 1);
  EXPECT_EQ(line.maxX, 2);
  EXPECT_EQ(line.maxY, 5);
  EXPECT_EQ(line.correlation, 1);

  // Residuals 1/6, -1/3, 1/6: worked out by hand.
  const auto scattered = fit(QORANALYSIS_FIT_LINEAR, {1, 2, 3}, {1, 2, 4});
  // The squared residuals add up to 1/6, and three points less two coefficients leave one degree
  // of freedom, hence the rmse. The squared spread of x around its mean 2 is 2, so the slope has a
  // variance of 1/6 / 2 = 1/12 and the intercept 1/6 * (1/3 + 4/2) = 7/18.
  EXPECT_NEAR(scattered.coefficients[0], 1.5, 1e-15);
  EXPECT_NEAR(scattered.rmse, std::sqrt(1.0 / 6), 1e-15);
  EXPECT_NEAR(scattered.uncertainties[0], std::sqrt(1.0 / 12), 1e-15);
  EXPECT_NEAR(scattered.uncertainties[1], std::sqrt(7.0 / 18), 1e-15);
  // Weights multiply the residuals before squaring: a common weight of 2 doubles the rmse but
  // cancels out of the uncertainties. The point of weight 0 must not count as a degree of freedom
  // either, or the rmse would shrink by sqrt(2).
  const auto weighted = fit(QORANALYSIS_FIT_LINEAR, {1, 2, 3, 9}, {1, 2, 4, 0}, {2, 2, 2, 0});
  EXPECT_NEAR(weighted.coefficients[0], 1.5, 1e-14);
  EXPECT_NEAR(weighted.rmse, 2 * scattered.rmse, 1e-14);
  EXPECT_NEAR(weighted.uncertainties[1], scattered.uncertainties[1], 1e-14);
}

TEST(LinearFit, TakesFewPoints) {
  // Two points keep their given order, so the end called min is the first one, at x = 2, though
  // the other lies at x = 1.
  const auto two = fit(QORANALYSIS_FIT_LINEAR, {2, 1}, {5, 3});
  EXPECT_EQ(two.coefficients[0], 2);
  EXPECT_EQ(two.minX, 2);
  EXPECT_EQ(two.maxX, 1);
  EXPECT_EQ(two.correlation, 1);
  EXPECT_EQ(fit(QORANALYSIS_FIT_LINEAR, {1, 2}, {5, 3}).correlation, -1);
  EXPECT_EQ(fit(QORANALYSIS_FIT_LINEAR, {1, 1}, {5, 3}).status, 1);
  EXPECT_EQ(fit(QORANALYSIS_FIT_LINEAR, {1, 2}, {5, kNaN}).status, 1);
  const auto vertical = fit(QORANALYSIS_FIT_LINEAR, {1, 1, 1}, {5, 3, 4});
  EXPECT_EQ(vertical.status, 0);
  EXPECT_EQ(vertical.coefficients[0], 0);
}

TEST(LinearFit, KeepsItsDigitsFarFromTheOrigin) {
  // At 1.7e12 the square of x is near 3e24, far above the 9e15 up to which doubles hold every
  // integer. Sums of raw squares would swallow the spread of the points, so these tolerances call
  // for sums around a nearby origin.
  for (const double origin : {1.7e9, 1.7e12}) {
    const Values x = sequence(origin, 1, 100);
    const auto line = fit(QORANALYSIS_FIT_LINEAR, x,
                          valuesAt(x, [origin](double value) { return 2 * (value - origin) + 5; }));
    EXPECT_NEAR(line.coefficients[0], 2, 1e-12);
    EXPECT_NEAR(line.minY, 5, 1e-9);
    EXPECT_NEAR(line.rmse, 0, 1e-9);
  }
}

TEST(CurveFit, RefusesWhatItCantFit) {
  const Values x{1, 2, 3}, y{1, 2, 4};
  EXPECT_EQ(fit(QORANALYSIS_FIT_NONE, x, y).status, 1);
  EXPECT_EQ(fit(static_cast<QORAnalysis_FitType>(22), x, y).status, 1);
  EXPECT_EQ(fit(QORANALYSIS_FIT_POLYNOMIAL, x, y, {}, 0).status, 1);
  EXPECT_EQ(fit(QORANALYSIS_FIT_POLYNOMIAL, x, y, {}, 3).status, 1);
  const Values many = sequence(0, 1, 100);
  // A hundred points are plenty for 33 coefficients, so here the degree itself is refused, with a
  // status of its own.
  EXPECT_EQ(fit(QORANALYSIS_FIT_POLYNOMIAL, many, many, {}, 32).status, 8);
  const auto failed = fit(QORANALYSIS_FIT_GAUSSIAN, x, y);
  EXPECT_EQ(failed.status, 1);
  EXPECT_TRUE(std::isnan(failed.rmse));
}

TEST(CurveFit, UsesTheUsablePointsOfTheModelsDomain) {
  // Each has a point outside the model's domain, and one that is no number.
  const auto power = fit(QORANALYSIS_FIT_POWER, {-1, 0, 1, 2, 3, 4}, {99, 0, 2, 8, 18, kNaN});
  EXPECT_NEAR(power.coefficients[0], 2, 1e-9);
  EXPECT_NEAR(power.coefficients[1], 2, 1e-9);
  const auto inverse = fit(QORANALYSIS_FIT_INVERSE, {-1, 0, 1, 2}, {-4, 99, 4, 2});
  EXPECT_NEAR(inverse.coefficients[0], 4, 1e-9);
  const double ln2 = std::log(2), ln3 = std::log(3);
  // The logarithm takes x of one sign at a time. Three points left of zero stand against two at
  // 99, and ln(-x) makes the second coefficient -1.
  const auto log = fit(QORANALYSIS_FIT_NATURAL_LOG, {-1, -2, -3, 1, 2}, {0, ln2, ln3, 99, 99});
  EXPECT_NEAR(log.coefficients[0], 1, 1e-9);
  EXPECT_NEAR(log.coefficients[1], -1, 1e-9);
  // As from a column with ln(x) over all x: where it is empty, no points count.
  const auto right =
      fit(QORANALYSIS_FIT_NATURAL_LOG, {-3, -2, -1, 1, 2}, {kNaN, kNaN, kNaN, 0, ln2});
  EXPECT_NEAR(right.coefficients[1], 1, 1e-9);
  // Three points fix three coefficients and leave no degree of freedom: the fit succeeds, but its
  // rmse is not finite.
  const auto exact = fit(QORANALYSIS_FIT_QUADRATIC, {0, 1, 2}, {0, 1, 4});
  EXPECT_EQ(exact.status, 0);
  EXPECT_FALSE(std::isfinite(exact.rmse));
}

TEST(CurveFit, ConstantDataDontFail) {
  const Values x = sequence(0, 1, 20), y(20, 3.0);
  for (int type = 1; type <= 20; ++type) {
    const auto result = fit(static_cast<QORAnalysis_FitType>(type), x, y, {}, 1);
    // Only a bell of area 1 can't follow them; every other model has an answer or says no.
    EXPECT_TRUE(result.status == 0 || result.status == 2) << type;
    EXPECT_TRUE(result.status != 0 || std::isfinite(result.coefficients[0])) << type;
  }
}

TEST(CurveFit, SaysNoWhereItsCoefficientsAreNoNumbers) {
  for (const double rate : {0.3, -0.3}) {
    // The reported amplitude refers to x = 0. Traced back from 1.7e9, 3 * exp(0.3 * 1.7e9)
    // overflows a double and 3 * exp(-0.3 * 1.7e9) vanishes to 0, however well the curve fits
    // where the data are.
    const Values x = sequence(1.7e9, 0.05, 200);
    const Values y = valuesAt(x, [rate](double value) {
      return 3 * std::exp(-rate * (value - 1.7e9)) * std::sin(5 * (value - 1.7e9));
    });
    EXPECT_EQ(fit(QORANALYSIS_FIT_DAMPED_HARMONIC, x, y).status, 2);
  }
}

TEST(CurveFit, AnyDataHaveAnAnswer) {
  std::mt19937_64 random(121);
  const auto value = [&] {
    const double share = std::uniform_real_distribution<double>(-1, 1)(random);
    // Zeros and whole numbers from -3 to 3 bring duplicates, NaN brings gaps, and the squares of
    // 1e300 and 1e-300 overflow and underflow. Three draws in eight are ordinary values.
    switch (random() % 8) {
      case 0:
        return 0.0;
      case 1:
        return kNaN;
      case 2:
        return share * 1e300;
      case 3:
        return share * 1e-300;
      case 4:
        return std::round(share * 3);
      default:
        return share * 100;
    }
  };
  for (int round = 0; round < 3000; ++round) {
    Values x, y, w;
    for (size_t i = random() % 12; i > 0; --i) {
      x.push_back(value());
      y.push_back(value());
      w.push_back(value());
    }
    if (round % 2) w.clear();
    // Each of the 20 types gets 150 rounds. As 20 and 3 share no factor, each type meets both
    // units: radians in 100 rounds, degrees in 50.
    const auto type = static_cast<QORAnalysis_FitType>(round % 20 + 1);
    const auto result = fit(type, x, y, w, 2, round % 3);
    ASSERT_TRUE(result.status >= 0 && result.status <= 2) << "round " << round;
    ASSERT_TRUE(result.status != 0 || std::isfinite(result.coefficients[0])) << "round " << round;
  }
}

TEST(CurveFit, WeightsCount) {
  const Values x = sequence(1, 1, 20);
  Values y = valuesAt(x, [](double value) { return 3 * value * value; }), w(20, 1.0);
  // At x = 11 the curve has 363. The false 10000 is off by almost 1e4, but a weight of 1e-9
  // shrinks that to about 1e-5, below the tolerance of the rmse.
  y[10] = 1e4;
  w[10] = 1e-9;
  const auto result = fit(QORANALYSIS_FIT_QUADRATIC, x, y, w);
  EXPECT_NEAR(result.coefficients[0], 3, 1e-6);
  EXPECT_NEAR(result.rmse, 0, 1e-4);
}

TEST(CurveFit, DegreesChangeFrequencyAndPhaseOnly) {
  const Values x = sequence(5, 0.05, 200);
  const Values y = valuesAt(x, [](double value) {
    // The small fast ripple leaves residuals on purpose: on exact data the uncertainties would be
    // rounding noise and their ratio below would mean nothing.
    return 3 * std::sin(2 * value + 0.5) + 1 + 0.01 * std::sin(1e3 * value);
  });
  for (const auto type :
       {QORANALYSIS_FIT_SINE, QORANALYSIS_FIT_COSINE, QORANALYSIS_FIT_COSINE_SQUARED}) {
    const auto radians = fit(type, x, y);
    const auto degrees = fit(type, x, y, {}, 0, false);
    EXPECT_NEAR(degrees.rmse, radians.rmse, 1e-9);
    EXPECT_NEAR(degrees.coefficients[0], radians.coefficients[0], 1e-9);
    EXPECT_NEAR(degrees.coefficients[1], radians.coefficients[1] * 180 / kPi, 1e-6);
    EXPECT_NEAR(degrees.coefficients[2], radians.coefficients[2] * 180 / kPi, 1e-6);
    for (const size_t angle : {1, 2})
      EXPECT_NEAR(degrees.uncertainties[angle] / radians.uncertainties[angle], 180 / kPi, 1e-6);
  }
  const auto damped = valuesAt(x, [](double value) {
    // The leading 0 makes the evaluator read angles in degrees, so the frequency 200 and the phase
    // 40 must come back as they went in.
    return QORAnalysis_damped_harmonic_eval(0, value, 3, 0.3, 200, 40, 1);
  });
  const auto harmonic = fit(QORANALYSIS_FIT_DAMPED_HARMONIC, x, damped, {}, 0, false);
  EXPECT_NEAR(harmonic.coefficients[1], 0.3, 1e-6);
  EXPECT_NEAR(harmonic.coefficients[2], 200, 1e-6);
  EXPECT_NEAR(harmonic.coefficients[3], 40, 1e-6);
}

TEST(FitForms, ReportedFormsAreNormalised) {
  const auto expectNear = [](const Values& actual, const Values& expected) {
    for (size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(actual[i], expected[i], 1e-12);
  };
  // Each case pairs fitted coefficients with the same curve in normal form. For example, -2 *
  // sin(3x + 0.5) is 2 * sin(3x + 0.5 + pi). The squared cosine is fitted as a plain one: cos(2x +
  // 0.2) + 3 equals 2 * cos^2(x + 0.1) + 2, so the amplitude doubles, frequency and phase are
  // halved and the offset drops by the fitted amplitude. Its phase may then move by pi, the period
  // of cos^2.
  const struct {
    void (*cleanup)(double, Values&, qoranalysis::FitReport*);
    double radians;
    Values fitted, reported;
  } cases[] = {
      {qoranalysis::sine_cleanup, 1, {-2, 3, 0.5, 1}, {2, 3, 0.5 + kPi, 1}},
      {qoranalysis::sine_cleanup, 1, {2, -3, 1, 0}, {2, 3, kPi - 1, 0}},
      {qoranalysis::cosine_cleanup, 1, {2, -3, 1, 0}, {2, 3, 2 * kPi - 1, 0}},
      {qoranalysis::cosine_squared_cleanup, 1, {1, 2, 0.2, 3}, {2, 1, 0.1 - kPi, 2}},
      {qoranalysis::cosine_squared_cleanup, 1, {-1, 2, 0.2, 3}, {2, 1, 0.1 - kPi / 2, 2}},
      {qoranalysis::cosine_squared_cleanup, 0, {1, kPi, kPi / 9, 3}, {2, 90, 10 - 180, 2}},
      {qoranalysis::inverse_exponent_cleanup, 1, {-2, 7, 1}, {2, 5, 1}},
  };
  for (const auto& form : cases) {
    Values c = form.fitted;
    form.cleanup(form.radians, c, nullptr);
    expectNear(c, form.reported);
  }
}

TEST(FitForms, GivenStartValuesAreUnderstoodAsReported) {
  // The data don't say which of many frequencies is meant; the start values do. Sampled every 0.5,
  // sines of 1 and of 4 * pi + 1 are the same.
  const Values x = sequence(30, 0.5, 100);
  const Values y = valuesAt(x, [](double value) { return 3 * std::sin(value + 0.5) + 1; });
  for (const bool radians : {true, false}) {
    const double unit = radians ? 1 : 180 / kPi;
    const auto result =
        fit(QORANALYSIS_FIT_SINE, x, y, {}, 0, radians, {3, (4 * kPi + 1) * unit, 0.5 * unit, 1});
    // One of the two, exactly.
    const double frequency = result.coefficients[1] / unit;
    EXPECT_NEAR(std::remainder(frequency - 1, 4 * kPi), 0, 1e-9);
    EXPECT_NEAR(result.rmse, 0, 1e-9);
  }
}

TEST(FitTypes, EquationTextsNameTheVariable) {
  const auto text = [](int type, const char* variable, double degree) {
    char out[200];
    const int status = QORAnalysis_getEquationString(static_cast<QORAnalysis_FitType>(type),
                                                     variable, out, degree);
    return std::to_string(status) + " " + out;
  };
  EXPECT_EQ(text(10, "t", 0), "0 A*exp(-Ct)+B");
  EXPECT_EQ(text(16, "t", 0), "0 1/(sqrt(2*PI)*S)*exp(-(t-M)^2/(2*S^2))");
  EXPECT_EQ(text(4, "x", 3), "0 A+Bx+Cx^2+Dx^3");
  EXPECT_EQ(text(4, "x", 10), "0 A+Bx+Cx^2+Dx^3+Ex^4+Fx^5+Gx^6+Hx^7+Ix^8+Jx^9+Kx^10");
  // A degree of 10.5 is refused, not cut down to 10. The buffer must hold a terminated, empty
  // string on failure too, since it is read whatever the status.
  for (const double degree : {0.0, 10.5, 11.0, kNaN}) EXPECT_EQ(text(4, "x", degree), "3 ");
  for (const int type : {-1, 0, 21, 22}) EXPECT_EQ(text(type, "x", 0), "3 ");
}

TEST(FitTypes, ModelsHaveNoValueOutsideTheirDomain) {
  EXPECT_TRUE(std::isnan(QORAnalysis_power_eval(-8, 1, 1.0 / 3)));
  EXPECT_EQ(QORAnalysis_power_eval(-2, 1, 3), -8);
  EXPECT_TRUE(std::isnan(QORAnalysis_inverse_eval(0, 1)));
  EXPECT_TRUE(std::isnan(QORAnalysis_nth_inverse_eval(0, 1, 0, 2)));
  EXPECT_TRUE(std::isnan(QORAnalysis_natural_log_eval(-1, 1, 1)));
  EXPECT_TRUE(std::isnan(QORAnalysis_gaussian_eval(0, 1, 1, 0, 0)));
  // The exponent stops at -90, so the value stays a small positive number; exp(-1000) would
  // underflow to 0.
  EXPECT_EQ(QORAnalysis_natural_exponent_eval(1000, 1, 0, 1), std::exp(-90));
  EXPECT_GT(QORAnalysis_normalized_gaussian_eval(1e6, 1, 0), 0);
  EXPECT_NEAR(QORAnalysis_sine_eval(0, 30, 1, 1, 0, 0), 0.5, 1e-15);
}

TEST(Numeric, SortsNaNLastAndRemembersTheOrder) {
  Values x{3, kNaN, 1, 2}, y{30, 0, 10, 20};
  std::vector<size_t> order(4);
  // order[i] is the place where the i-th sorted point stood before: 1 was at 2, 2 at 3, 3 at 0 and
  // the NaN at 1.
  qoranalysis::sort_QORPoints(x.data(), y.data(), 4, order.data());
  EXPECT_EQ(Values(x.begin(), x.end() - 1), (Values{1, 2, 3}));
  EXPECT_EQ(y, (Values{10, 20, 30, 0}));
  EXPECT_EQ(order, (std::vector<size_t>{2, 3, 0, 1}));
}

TEST(Numeric, ExtremesPassOverNaN) {
  size_t index = 7;
  EXPECT_EQ(qoranalysis::find_min(Values{3, kNaN, 1, 1}.data(), 4, &index), 1);
  EXPECT_EQ(index, 2u);
  EXPECT_TRUE(std::isnan(qoranalysis::find_max(Values{kNaN, kNaN}.data(), 2, &index)));
  EXPECT_EQ(index, 1u);
}

}  // namespace
