/*
 * Makes noisy data from known coefficients and checks that fits recover them, for the built-in
 * models and for typed equations. A table supplies, for each built-in model, a random draw of
 * coefficients and x range and a function for its curve. The first test compares coefficients with
 * their uncertainties; the tests of gaps and of typed equations compare curves instead, since
 * different coefficients can describe the same one. Seeds are fixed and draws share an engine, so
 * adding or moving a draw changes the data of later rounds.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <functional>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "analysis/qoranalysis.h"

// How often the fits find the coefficients that noisy data were made from, over many random sets
// of them, most of them away from x = 0.
namespace {

constexpr double kPi = std::numbers::pi;
using Coefficients = std::vector<double>;

// A distribution is made anew for each call, so the engine is the only state and equal seeds give
// equal data.
struct Random {
  std::mt19937_64 engine;
  double between(double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(engine);
  }
  double normal() { return std::normal_distribution<double>()(engine); }
  double sign() { return between(-1, 1) < 0 ? -1 : 1; }
};

struct Case {
  const char* name;
  QORAnalysis_FitType type;
  // Draws the coefficients and the range of x.
  std::function<Coefficients(Random&, double& from, double& to)> draw;
  std::function<double(const Coefficients&, double x)> value;
  double given = 0;   // the exponent or the degree
  // 99 lies past the end of the coefficients of these models and so means that none is an angle.
  size_t phase = 99;  // the coefficient that is an angle
};

// Of a sine or cosine, with 1.2 to 12 periods.
Coefficients drawWave(Random& r, double& from, double& to) {
  // The frequency comes first because the range is measured in its periods: at 0.1 a period is
  // 62.8 long and the range 75 to 754; at 50 they are 0.126 and 0.15 to 1.5.
  const double frequency = r.between(0.1, 50);
  from = r.between(-100, 100), to = from + 2 * kPi / frequency * r.between(1.2, 12);
  return Coefficients{r.between(0.1, 100), frequency, r.between(0, 2 * kPi), r.between(-100, 100)};
}

const std::vector<Case>& cases() {
  static const std::vector<Case> all{
      {"Proportional", QORANALYSIS_FIT_PROPORTIONAL,
       [](Random& r, double& from, double& to) {
         from = r.between(-50, 50), to = from + r.between(1, 50);
         return Coefficients{r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) { return QORAnalysis_proportional_eval(x, c[0]); }},
      {"Linear", QORANALYSIS_FIT_LINEAR,
       [](Random& r, double& from, double& to) {
         from = r.between(-1000, 1000), to = from + r.between(1, 50);
         return Coefficients{r.between(-100, 100), r.between(-1000, 1000)};
       },
       [](const Coefficients& c, double x) { return QORAnalysis_linear_eval(x, c[0], c[1]); }},
      {"Quadratic", QORANALYSIS_FIT_QUADRATIC,
       [](Random& r, double& from, double& to) {
         from = r.between(-100, 100), to = from + r.between(5, 50);
         return Coefficients{r.between(-10, 10), r.between(-100, 100), r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) {
         return QORAnalysis_quadratic_eval(x, c[0], c[1], c[2]);
       }},
      {"Polynomial", QORANALYSIS_FIT_POLYNOMIAL,
       [](Random& r, double& from, double& to) {
         from = r.between(-20, 20), to = from + r.between(5, 20);
         // Degree 3 has four coefficients. The 3 that ends this case becomes the degree of the fit
         // and must agree with the 3 in the evaluation.
         return Coefficients{r.between(-10, 10), r.between(-10, 10), r.between(-10, 10),
                             r.between(-10, 10)};
       },
       [](const Coefficients& c, double x) { return QORAnalysis_polynomial_eval(c.data(), 3, x); },
       3},
      {"Power", QORANALYSIS_FIT_POWER,
       [](Random& r, double& from, double& to) {
         // x stays above 0, as a power with a fractional exponent has no real value for negative
         // x.
         from = r.between(0.1, 20), to = from + r.between(5, 50);
         return Coefficients{r.sign() * r.between(0.1, 100), r.between(-3, 4)};
       },
       [](const Coefficients& c, double x) { return QORAnalysis_power_eval(x, c[0], c[1]); }},
      {"Var power", QORANALYSIS_FIT_VARIABLE_POWER,
       [](Random& r, double& from, double& to) {
         from = r.between(0.1, 20), to = from + r.between(5, 50);
         return Coefficients{r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) { return QORAnalysis_power_eval(x, c[0], 1.7); }, 1.7},
      {"Inverse", QORANALYSIS_FIT_INVERSE,
       [](Random& r, double& from, double& to) {
         from = r.between(-60, 60), to = from + r.between(5, 50);
         return Coefficients{r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) { return QORAnalysis_inverse_eval(x, c[0]); }},
      {"Inverse sqr", QORANALYSIS_FIT_INVERSE_SQUARED,
       [](Random& r, double& from, double& to) {
         from = r.between(-60, 60), to = from + r.between(5, 50);
         return Coefficients{r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) { return QORAnalysis_inverse_squared_eval(x, c[0]); }},
      {"N'th inverse", QORANALYSIS_FIT_NTH_INVERSE,
       [](Random& r, double& from, double& to) {
         from = r.between(0.1, 20), to = from + r.between(5, 50);
         return Coefficients{r.between(-100, 100), r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) {
         return QORAnalysis_nth_inverse_eval(x, c[0], c[1], 1.5);
       },
       1.5},
      {"Nat exp", QORANALYSIS_FIT_NATURAL_EXPONENT,
       [](Random& r, double& from, double& to) {
         // The range is counted in lengths of 1 / |rate|, so the exponent stays within 5 + 6 = 11
         // in size and the data cover at least 1.5 such lengths, whether the rate is 0.01 or 5.
         const double rate = r.sign() * r.between(0.01, 5);
         from = r.between(0, 5) / std::fabs(rate), to = from + r.between(1.5, 6) / std::fabs(rate);
         return Coefficients{r.between(-100, 100), r.between(-100, 100), rate};
       },
       [](const Coefficients& c, double x) {
         return QORAnalysis_natural_exponent_eval(x, c[0], c[1], c[2]);
       }},
      {"Nat log", QORANALYSIS_FIT_NATURAL_LOG,
       [](Random& r, double& from, double& to) {
         const double sign = r.sign();
         from = r.between(0.1, 20), to = from + r.between(5, 50);
         // The argument of the logarithm must be positive, so x takes the sign of its coefficient.
         // A range of 3 to 20 becomes -3 to -20, and x then falls from point to point.
         if (sign < 0) from = -from, to = -to;
         return Coefficients{r.sign() * r.between(1, 100), sign * r.between(0.01, 100)};
       },
       [](const Coefficients& c, double x) { return QORAnalysis_natural_log_eval(x, c[0], c[1]); }},
      {"Base10 exp", QORANALYSIS_FIT_BASE10_EXPONENT,
       [](Random& r, double& from, double& to) {
         const double rate = r.sign() * r.between(0.01, 2);
         from = r.between(0, 2) / std::fabs(rate), to = from + r.between(0.7, 3) / std::fabs(rate);
         return Coefficients{r.between(-100, 100), rate, r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) {
         return QORAnalysis_base10_exponent_eval(x, c[0], c[1], c[2]);
       }},
      {"Base10 log", QORANALYSIS_FIT_BASE10_LOG,
       [](Random& r, double& from, double& to) {
         from = r.between(0.1, 20), to = from + r.between(5, 50);
         return Coefficients{r.sign() * r.between(1, 100), r.between(0.01, 100)};
       },
       [](const Coefficients& c, double x) { return QORAnalysis_base10_log_eval(x, c[0], c[1]); }},
      {"Sine", QORANALYSIS_FIT_SINE, drawWave,
       [](const Coefficients& c, double x) {
         return QORAnalysis_sine_eval(1, x, c[0], c[1], c[2], c[3]);
       },
       0, 2},
      {"Cosine sqr", QORANALYSIS_FIT_COSINE_SQUARED,
       [](Random& r, double& from, double& to) {
         // A squared cosine repeats after pi / frequency, half the period of the cosine, so the
         // range is counted in that and the phase drawn from an interval of pi.
         const double frequency = r.between(0.1, 50);
         from = r.between(-100, 100), to = from + kPi / frequency * r.between(1.2, 12);
         return Coefficients{r.between(0.1, 100), frequency, r.between(-kPi, 0),
                             r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) {
         return QORAnalysis_cosine_squared_eval(1, x, c[0], c[1], c[2], c[3]);
       },
       0, 2},
      {"Normal gaussian", QORANALYSIS_FIT_NORMALIZED_GAUSSIAN,
       [](Random& r, double& from, double& to) {
         const double width = r.between(0.05, 20);
         from = r.between(-100, 100), to = from + width * r.between(5, 25);
         // The center keeps two widths from both ends, so that both flanks are in the data. The
         // range is at least five widths long, which leaves one width or more to draw from.
         return Coefficients{width, r.between(from + 2 * width, to - 2 * width)};
       },
       [](const Coefficients& c, double x) {
         return QORAnalysis_normalized_gaussian_eval(x, c[0], c[1]);
       }},
      {"Gaussian", QORANALYSIS_FIT_GAUSSIAN,
       [](Random& r, double& from, double& to) {
         const double width = r.between(0.05, 20);
         from = r.between(-100, 100), to = from + width * r.between(5, 25);
         return Coefficients{r.sign() * r.between(0.1, 500),
                             r.between(from + 2 * width, to - 2 * width), width,
                             r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) {
         return QORAnalysis_gaussian_eval(x, c[0], c[1], c[2], c[3]);
       }},
      {"Cosine", QORANALYSIS_FIT_COSINE, drawWave,
       [](const Coefficients& c, double x) {
         return QORAnalysis_cosine_eval(1, x, c[0], c[1], c[2], c[3]);
       },
       0, 2},
      {"Inv. Exponent", QORANALYSIS_FIT_INVERSE_EXPONENT,
       [](Random& r, double& from, double& to) {
         const double rate = r.between(0.01, 5);
         from = r.between(0, 5) / rate, to = from + r.between(1.5, 6) / rate;
         return Coefficients{r.between(-100, 100), r.between(-100, 100), rate};
       },
       [](const Coefficients& c, double x) {
         return QORAnalysis_inverse_exponent_eval(x, c[0], c[1], c[2]);
       },
       0},
      {"Damped harmonic", QORANALYSIS_FIT_DAMPED_HARMONIC,
       [](Random& r, double& from, double& to) {
         const double frequency = r.between(0.1, 50), periods = r.between(2, 12);
         const double length = 2 * kPi / frequency * periods;
         from = r.between(0, 2) * length, to = from + length;
         // The damping is set against the length: over the range the amplitude falls to between
         // e^-0.2 = 0.82 and e^-3 = 0.05 of what it was at the start.
         return Coefficients{r.between(0.1, 100), r.between(0.2, 3) / length, frequency,
                             r.between(0, 2 * kPi), r.between(-100, 100)};
       },
       [](const Coefficients& c, double x) {
         return QORAnalysis_damped_harmonic_eval(1, x, c[0], c[1], c[2], c[3], c[4]);
       },
       0, 3},
  };
  return all;
}

// Asks that each coefficient lie within three of its own uncertainties of the truth. With normal
// errors one coefficient misses that in about 0.3 % of fits, so the 95 % asked of a model leaves
// room for its few coefficients.
bool matches(const Case& model, const Coefficients& truth, const QORAnalysis_FitResult& fit) {
  for (size_t i = 0; i < truth.size(); ++i) {
    double distance = fit.coefficients[i] - truth[i];
    // Angles that differ by whole turns are the same: a distance of 6.2 becomes 6.2 - 2 pi =
    // -0.083. One type repeats after half a turn already.
    if (i == model.phase) distance = std::remainder(distance, kPi * (model.type == 15 ? 1 : 2));
    // The width enters a Gaussian squared, so a fit may return it with a minus.
    if (model.type == QORANALYSIS_FIT_GAUSSIAN && i == 2)
      distance = std::fabs(fit.coefficients[i]) - truth[i];
    // Negated so that NaN counts as a miss.
    if (!(std::fabs(distance) <= 3 * fit.uncertainties[i])) return false;
  }
  return true;
}

TEST(FitRecovery, EveryModelFindsTheTruthAwayFromTheOrigin) {
  constexpr int kRounds = 200;
  constexpr unsigned kSeed = 20;
  constexpr size_t kPoints = 150;
  std::printf("seed %u; share of %d fits within 3 uncertainties of the truth:\n", kSeed, kRounds);
  for (const Case& model : cases()) {
    // Each model starts from the same seed, so a new case in the table leaves the data of the
    // others as they were.
    Random random{std::mt19937_64(kSeed)};
    int found = 0;
    for (int round = 0; round < kRounds; ++round) {
      double from = 0, to = 1;
      const Coefficients truth = model.draw(random, from, to);
      std::vector<double> x, y;
      double low = INFINITY, high = -INFINITY;
      for (size_t i = 0; i < kPoints; ++i) {
        x.push_back(from + (to - from) * static_cast<double>(i) / (kPoints - 1));
        y.push_back(model.value(truth, x.back()));
        low = std::min(low, y.back());
        high = std::max(high, y.back());
      }
      // The noise is 1 % of the height of the clean curve, which is known only once all points are
      // made; hence the second loop.
      for (double& value : y) value += 0.01 * (high - low) * random.normal();
      if (round % 2) {  // the order of the points doesn't matter
        // A Fisher-Yates shuffle that swaps both arrays at the same indices, so each y stays with
        // its x.
        for (size_t i = kPoints - 1; i > 0; --i) {
          const size_t other = random.engine() % (i + 1);
          std::swap(x[i], x[other]);
          std::swap(y[i], y[other]);
        }
      }
      QORAnalysis_FitInput input =
          QORAnalysis_initFitInput(model.type, x.data(), y.data(), x.size());
      input.exponent = model.given;
      input.degree = static_cast<int>(model.given);
      const QORAnalysis_FitResult fit = QORAnalysis_fit(&input, false);
      const bool good = fit.status == 0 && matches(model, truth, fit);
      found += good;
    }
    std::printf("  %-16s %5.1f %%\n", model.name, 100.0 * found / kRounds);
    EXPECT_GE(found, 0.95 * kRounds) << model.name;
  }
}

// Places of points from 0 to 1.
std::vector<double> repeatedPlaces() {  // ten readings at each
  std::vector<double> places;
  // i / 10 is a whole division: i from 30 to 39 gives 3 / 11 = 0.27 ten times. The 120 points lie
  // at 12 places.
  for (int i = 0; i < 120; ++i) places.push_back(i / 10 / 11.0);
  return places;
}
std::vector<double> placesWithGap() {
  std::vector<double> places;
  // Leaves out i from 24 to 38, so 45 points remain, with nothing between 23 / 59 = 0.39 and 39 /
  // 59 = 0.66.
  for (int i = 0; i < 60; ++i)
    if (i < 24 || i > 38) places.push_back(i / 59.0);
  return places;
}

// Whether the fit runs as close to noisy points as the curve that they were made from.
bool isAsGoodAsTruth(QORAnalysis_FitInput input, const std::vector<double>& truth,
                     const std::function<double(const double* c, double x)>& value) {
  const QORAnalysis_FitResult fit = QORAnalysis_fit(&input, false);
  double squares = 0, squaresOfTruth = 0;
  for (size_t i = 0; i < truth.size(); ++i) {
    squares += std::pow(value(fit.coefficients, input.x[i]) - input.y[i], 2);
    squaresOfTruth += std::pow(truth[i] - input.y[i], 2);
  }
  // The best fit has the least squares of any curve of the model, the true one included, so a fit
  // with clearly more squares than the truth has stopped elsewhere. The factor 1.0001 allows for
  // one that ends just short of the minimum.
  return fit.status == 0 && squares <= 1.0001 * squaresOfTruth;
}

TEST(FitRecovery, RepeatedReadingsAndGapsLeadNoModelAstray) {
  for (const Case& model : cases()) {
    for (const auto& places : {repeatedPlaces(), placesWithGap()}) {
      Random random{std::mt19937_64(30)};
      int good = 0;
      for (int round = 0; round < 100; ++round) {
        double from = 0, to = 1;
        const Coefficients c = model.draw(random, from, to);
        std::vector<double> x, truth, y;
        for (const double place : places) {
          x.push_back(from + (to - from) * place);
          truth.push_back(model.value(c, x.back()));
        }
        const auto [low, high] = std::ranges::minmax(truth);
        for (const double value : truth) y.push_back(value + 0.02 * (high - low) * random.normal());
        QORAnalysis_FitInput input =
            QORAnalysis_initFitInput(model.type, x.data(), y.data(), x.size());
        input.exponent = model.given;
        input.degree = static_cast<int>(model.given);
        good += isAsGoodAsTruth(input, truth, [&](const double* fitted, double at) {
          return model.value(Coefficients(fitted, fitted + c.size()), at);
        });
      }
      EXPECT_GE(good, 98) << model.name << ", " << places.size() << " points";
    }
  }
}

using Curve = std::function<double(double x)>;  // from 0 to 1, with a height of about 1
struct TypedCurve {
  const char* equation;
  std::function<Curve(Random&)> draw;
};
// x and y are the sizes of one unit of the curve, origin the place of its left end.
struct Units {
  double origin, x, y;
};

// The draws happen in the captures, once per curve, so the returned function gives the same value
// for the same x.
Curve drawBell(Random& r) {
  return [center = r.between(0.3, 0.7), width = r.between(0.05, 0.2)](double x) {
    return std::exp(-std::pow((x - center) / width, 2) / 2);
  };
}
Curve drawPowerOfTen(Random& r) {
  return [rate = r.sign() * r.between(0.5, 3)](double x) { return std::pow(10, rate * x); };
}
Curve drawSquaredWave(Random& r) {
  return [frequency = r.between(3, 20), phase = r.between(-kPi, 0)](double x) {
    return std::pow(std::cos(frequency * x + phase), 2);
  };
}
Curve drawStep(Random& r) {
  // The rise from 10 % to 90 % takes 4.39 / rate, so between 0.55 and 0.07 of the range.
  return [rate = r.between(8, 60), center = r.between(0.3, 0.7)](double x) {
    return 1 / (1 + std::exp(-rate * (x - center)));
  };
}
Curve drawRoot(Random& r) {
  // The root begins left of the data, so x - begin is at least 0.02. A trial value of B right of
  // the first x would ask for roots of negative numbers.
  return [begin = r.between(-0.3, -0.02)](double x) { return std::sqrt(x - begin); };
}

void expectFound(const TypedCurve& typed, const Units& units) {
  const size_t handle = QORAnalysis_parseEquation(typed.equation, "x", false).handle;
  const auto value = [handle](const double* c, double x) {
    return QORAnalysis_custom_eval(c, 4, handle, true, false, x);
  };
  // The same seed in each call gives an equation the same curves and noise in other units, so a
  // failure in one set of units alone is due to the units.
  Random random{std::mt19937_64(8)};
  int found = 0;
  for (int round = 0; round < 12; ++round) {
    const Curve curve = typed.draw(random);
    std::vector<double> x, truth, y;
    for (int i = 0; i < 40; ++i) {
      x.push_back(units.origin + units.x * i / 39);
      // The curve gets a height of 5 and an offset of -8 before the units: 0 becomes -8 and 1
      // becomes -3. The noise below is 1 % of that height.
      truth.push_back((5 * curve(i / 39.0) - 8) * units.y);
      y.push_back(truth.back() + 0.05 * units.y * random.normal());
    }
    QORAnalysis_FitInput input =
        QORAnalysis_initFitInput(QORANALYSIS_FIT_CUSTOM, x.data(), y.data(), x.size());
    input.handle = handle;
    found += isAsGoodAsTruth(input, truth, value);
  }
  QORAnalysis_releaseHandle(handle);
  EXPECT_EQ(found, 12) << typed.equation << ", units " << units.x << " and " << units.y;
}

// Milliseconds and pascals make numbers that are nowhere near 1.
TEST(FitRecovery, TypedEquationsAreFoundInAnyUnits) {
  // In the first units, a bell with center 0.5 and width 0.1 has B = 50000 and C = 10000, while A
  // is still 5.
  for (const TypedCurve& typed : {TypedCurve{"A*10^(B*x)+C", drawPowerOfTen},
                                  {"A*exp(-(x-B)^2/(2*C^2))+D", drawBell},
                                  {"A*cos(B*x+C)^2+D", drawSquaredWave}})
    for (const Units& units : {Units{0, 1e5, 1}, {0, 1, 1e5}, {0, 1e-3, 1e-3}})
      expectFound(typed, units);
}

// A spectral line, or what begins late in a run.
TEST(FitRecovery, TypedEquationsAreFoundFarFromTheOrigin) {
  // x runs from 1000 to 1010, so a bell with center 0.5 and width 0.1 has B = 1005 and C = 1. Seen
  // from B = 0 the data would show no bell at all.
  for (const TypedCurve& typed : {TypedCurve{"A*exp(-(x-B)^2/(2*C^2))+D", drawBell},
                                  {"A/(1+exp(-B*(x-C)))+D", drawStep},
                                  {"A*sqrt(x-B)+C", drawRoot}})
    expectFound(typed, {1000, 10, 1});
}

// The root-mean-square error, as a share of the amplitude, of a sine fit of 150 samples, each at a
// place of its own when `evenly` is false.
double relativeErrorOfSineFit(Random& random, double origin, bool evenly) {
  const double amplitude = random.between(0.5, 50), periods = random.between(2, 15);
  const double phase = random.between(0, 2 * kPi), offset = random.between(-100, 100);
  std::vector<double> x, y;
  for (int i = 0; i < 150; ++i) {
    // Even samples are 0.1 apart in x, with at least 10 to a period; random places can bunch up
    // and leave gaps.
    const double place = evenly ? i : random.between(0, 150);
    x.push_back(origin + 0.1 * place);
    // Computed from the place and not from x, so the truth is free of the rounding that x suffers
    // at large origins.
    y.push_back(amplitude * std::sin(2 * kPi * periods * place / 150 + phase) + offset +
                0.01 * amplitude * random.normal());
  }
  const QORAnalysis_FitInput input =
      QORAnalysis_initFitInput(QORANALYSIS_FIT_SINE, x.data(), y.data(), x.size());
  const QORAnalysis_FitResult fit = QORAnalysis_fit(&input, false);
  const double* c = fit.coefficients;
  double squares = 0;
  for (size_t i = 0; i < x.size(); ++i)
    squares += std::pow(QORAnalysis_sine_eval(1, x[i], c[0], c[1], c[2], c[3]) - y[i], 2);
  return fit.status == 0 ? std::sqrt(squares / 150) / amplitude : INFINITY;
}

// With noise of 1 % of the amplitude, a good fit has an error near 0.01, well below the bound.
// Even samples must succeed in each round, random places in 396 of 400.
TEST(FitRecovery, SinesOfAnyPhaseAreFoundAnywhere) {
  Random random{std::mt19937_64(14)};
  for (const double origin : {0.0, 20.0, 1.7e9})
    for (int round = 0; round < 400; ++round)
      ASSERT_LT(relativeErrorOfSineFit(random, origin, true), 0.05)
          << "round " << round << ", x from " << origin;
  int found = 0;
  for (int round = 0; round < 400; ++round)
    found += relativeErrorOfSineFit(random, 20, false) < 0.05;
  EXPECT_GE(found, 396);
}

TEST(FitRecovery, SinesAreFoundAmongPointsOfAnyWeight) {
  Random random{std::mt19937_64(9)};
  for (const double exception : {5.0, 1e-5}) {  // points that are far worse, or better
    for (int round = 0; round < 60; ++round) {
      const double frequency = random.between(1, 6);
      std::vector<double> x, y, weights;
      for (int i = 0; i < 40; ++i) {
        // Four of the 40 points, i = 4, 13, 22 and 31, have the other deviation. Their noise of 5
        // drowns the amplitude of 1, or their weight of 100000 dwarfs the usual 50; neither may
        // mislead the search for the frequency.
        const double deviation = i % 9 == 4 ? exception : 0.02;
        x.push_back(0.25 * i);
        y.push_back(std::sin(frequency * x.back()) + deviation * random.normal());
        weights.push_back(1 / deviation);
      }
      QORAnalysis_FitInput input =
          QORAnalysis_initFitInput(QORANALYSIS_FIT_SINE, x.data(), y.data(), x.size());
      input.weights = weights.data();
      EXPECT_NEAR(QORAnalysis_fit(&input, false).coefficients[1], frequency, 0.02) << round;
    }
  }
}

// Noise spread evenly from -0.5 to 0.5 has a root mean square of 0.29, so an rmse below 0.4 leaves
// little room for a peak that is missed or misshapen.
void expectGaussian(Random& random, double A, double B, double C, double D) {
  std::vector<double> x, y;
  for (int i = 0; i < 80; ++i) {
    x.push_back(100 + 0.1 * i);
    y.push_back(QORAnalysis_gaussian_eval(x.back(), A, B, C, D) + random.between(-0.5, 0.5));
  }
  const QORAnalysis_FitInput input =
      QORAnalysis_initFitInput(QORANALYSIS_FIT_GAUSSIAN, x.data(), y.data(), x.size());
  const QORAnalysis_FitResult fit = QORAnalysis_fit(&input, false);
  SCOPED_TRACE("A " + std::to_string(A) + " B " + std::to_string(B) + " C " + std::to_string(C));
  EXPECT_EQ(fit.status, 0);
  EXPECT_LT(fit.rmse, 0.4);
  EXPECT_NEAR(fit.coefficients[0], A, 5);
  EXPECT_NEAR(fit.coefficients[1], B, 0.01);
  EXPECT_NEAR(std::fabs(fit.coefficients[2]), C, 0.01);
  EXPECT_NEAR(fit.coefficients[3], D, 1);
}

TEST(FitRecovery, GaussianPeaksAndDipsAreFound) {
  Random random{std::mt19937_64(17)};
  expectGaussian(random, 500, 106, 0.3, 20);
  // Points are 0.1 apart, so at C = 0.1 just a few stand out from the offset and a peak is easily
  // missed. B stays at least 0.9 from the ends of the data, which are at 100 and 107.9.
  for (int round = 0; round < 200; ++round)
    expectGaussian(random, random.sign() * 500, random.between(101, 107), random.between(0.1, 1),
                   20);
}

}  // namespace
