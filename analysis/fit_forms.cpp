/*
 * Rewrites coefficient vectors between the form a user reads and the form that is fitted, along
 * with their covariance. The prefit functions convert start values, the move functions undo a
 * shift of x, and the cleanup functions pick one of several equivalent coefficient sets. Sums of
 * coefficients go through combine(), which lets spread() update the covariance before the
 * coefficient is overwritten. Steps run in place, so a later one reads what an earlier one left.
 */
#include "analysis/fit_forms.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "analysis/numeric.h"

namespace qoranalysis {
namespace {

// Rounding down, not towards zero, lifts negative phases into the period too: reduced(-90, 360) is
// -90 + 360 = 270.
double reduced(double phase, double period) {
  return phase - std::floor(phase / period) * period;
}

double halfTurn(double radians) {
  return radians != 0 ? kPi : 180;
}

// One coefficient's part in a sum of coefficients.
struct Term {
  size_t index;
  double factor;
};

// What the uncertainty of coefficient i becomes when small changes of these add up to its own.
void spread(size_t i, const std::vector<Term>& terms, size_t count, FitReport* report) {
  if (!report) return;
  const auto covariance = [&](size_t a, size_t b) -> double& {
    return report->covariance[a * count + b];
  };
  // The new row is gathered before anything is written, because coefficient i may be one of its
  // own terms.
  std::vector<double> row(count);
  double variance = 0;
  for (const Term& a : terms) {
    for (size_t j = 0; j < count; ++j) row[j] += a.factor * covariance(a.index, j);
    for (const Term& b : terms) variance += a.factor * b.factor * covariance(a.index, b.index);
  }
  for (size_t j = 0; j < count; ++j) covariance(i, j) = covariance(j, i) = row[j];
  // The row holds the covariance with the old coefficient i, so the diagonal needs the double sum.
  // Rounding could take that just below 0, and its root would be NaN.
  covariance(i, i) = std::max(variance, 0.0);
}

// Makes coefficient i a sum of coefficients.
void combine(size_t i, const std::vector<Term>& terms, std::vector<double>& c, FitReport* report) {
  spread(i, terms, c.size(), report);
  double sum = 0;
  for (const Term& term : terms) sum += term.factor * c[term.index];
  c[i] = sum;
}

void scale(size_t i, double factor, std::vector<double>& c, FitReport* report) {
  combine(i, {{i, factor}}, c, report);
}

void toDegrees(double radians, size_t frequency, std::vector<double>& c, FitReport* report) {
  if (radians != 0) return;
  scale(frequency, kDegreesPerRadian, c, report);
  scale(frequency + 1, kDegreesPerRadian, c, report);
}

void toRadians(double radians, size_t frequency, std::vector<double>& c) {
  if (radians != 0) return;
  c[frequency] /= kDegreesPerRadian;
  c[frequency + 1] /= kDegreesPerRadian;
}

// Of amplitude * sin(frequency * x + phase), with the phase behind the frequency.
void cleanSine(double radians, size_t frequency, std::vector<double>& c, FitReport* report) {
  toDegrees(radians, frequency, c, report);
  double &amplitude = c[0], &phase = c[frequency + 1];
  // sin(-u) is -sin(u), so a negative frequency flips both others before the amplitude's sign is
  // settled. In degrees, -2*sin(3x - 30) ends as 2*sin(3x + 150).
  if (c[frequency] < 0) {
    amplitude = -amplitude;
    c[frequency] = -c[frequency];
    phase = -phase;
  }
  if (amplitude < 0) {
    amplitude = -amplitude;
    phase += halfTurn(radians);
  }
  phase = reduced(phase, 2 * halfTurn(radians));
}

// Multiplies the first coefficient by exp(c[rate] * distance).
void moveExponential(double distance, size_t rate, std::vector<double>& c, FitReport* report) {
  const double growth = std::exp(c[rate] * distance);
  // The factors are the derivatives by c[0] and by the rate, and need c[0] from before the move.
  spread(0, {{0, growth}, {rate, c[0] * growth * distance}}, c.size(), report);
  // A growth that underflows to 0 would pass for an amplitude of 0; NAN shows that there is no
  // usable one.
  c[0] *= growth > 0 ? growth : NAN;
}

}  // namespace

void sine_prefit(double radians, std::vector<double>& c) {
  toRadians(radians, 1, c);
}

void cosine_squared_prefit(double radians, std::vector<double>& c) {
  toRadians(radians, 1, c);
  // A*cos(u)^2 + D equals A/2*cos(2u) + D + A/2, so (4, 1, 0.5, 1) becomes (2, 2, 1, 3).
  c = {c[0] / 2, 2 * c[1], 2 * c[2], c[3] + c[0] / 2};
}

void damped_harmonic_prefit(double radians, std::vector<double>& c) {
  toRadians(radians, 2, c);
}

void inverse_exponent_prefit(double radians, std::vector<double>& c) {
  inverse_exponent_cleanup(radians, c, nullptr);
}

void inverse_exponent_cleanup(double, std::vector<double>& c, FitReport* report) {
  // A*(1 - exp(-Cx)) + B is -A*exp(-Cx) + (A + B). The sum needs A before its sign changes.
  // Applied twice this gives the start back, so the prefit shares it.
  combine(1, {{1, 1}, {0, 1}}, c, report);
  scale(0, -1, c, report);
}

void sine_cleanup(double radians, std::vector<double>& c, FitReport* report) {
  cleanSine(radians, 1, c, report);
}

void cosine_cleanup(double radians, std::vector<double>& c, FitReport* report) {
  toDegrees(radians, 1, c, report);
  if (c[0] < 0) {
    c[0] = -c[0];
    c[2] += halfTurn(radians);
  }
  if (c[1] < 0) {
    c[1] = -c[1];
    c[2] = -c[2];
  }
  c[2] = reduced(c[2], 2 * halfTurn(radians));
}

void cosine_squared_cleanup(double radians, std::vector<double>& c, FitReport* report) {
  // The offset becomes the curve's lowest point, and has to be worked out while c[0] still has its
  // fitted sign and size. In radians (-2, 2, 1, 3) gives A = 4, B = 1, D = 1 and the phase (1 +
  // pi)/2 - pi, about -1.07.
  combine(3, {{3, 1}, {0, c[0] < 0 ? 1.0 : -1.0}}, c, report);
  if (c[0] < 0) c[2] += kPi;
  scale(0, c[0] < 0 ? -2 : 2, c, report);
  scale(1, 0.5, c, report);
  scale(2, 0.5, c, report);
  toDegrees(radians, 1, c, report);
  if (c[1] < 0) {
    c[1] = -c[1];
    c[2] = -c[2];
  }
  // A squared cosine repeats after half a turn; the phase is put between minus half a turn and 0.
  c[2] = reduced(c[2], halfTurn(radians)) - halfTurn(radians);
}

void damped_harmonic_cleanup(double radians, std::vector<double>& c, FitReport* report) {
  cleanSine(radians, 2, c, report);
}

void move_sine(double origin, std::vector<double>& c, FitReport* report) {
  combine(2, {{2, 1}, {1, -origin}}, c, report);
}

void move_polynomial(double origin, std::vector<double>& c, FitReport* report) {
  // i has to rise: each sum reads coefficient i and higher ones, which are still unmoved. With
  // origin 2, (0, 0, 1) becomes (4, -4, 1).
  for (size_t i = 0; i < c.size(); ++i) {
    // The part of each power k of (x - origin) in x^i: (k over i) * (-origin)^(k - i).
    std::vector<Term> terms;
    double factor = 1;
    for (size_t k = i; k < c.size(); ++k) {
      terms.push_back({k, factor});
      factor *= -origin * static_cast<double>(k + 1) / static_cast<double>(k + 1 - i);
    }
    combine(i, terms, c, report);
  }
}

void move_quadratic(double origin, std::vector<double>& c, FitReport* report) {
  // The constant goes first because it needs the linear coefficient from before the move.
  combine(2, {{2, 1}, {1, -origin}, {0, origin * origin}}, c, report);
  combine(1, {{1, 1}, {0, -2 * origin}}, c, report);
}

void move_natural_exponent(double origin, std::vector<double>& c, FitReport* report) {
  moveExponential(origin, 2, c, report);
}

void move_base10_exponent(double origin, std::vector<double>& c, FitReport* report) {
  moveExponential(-origin * std::numbers::ln10, 1, c, report);
}

void move_damped_harmonic(double origin, std::vector<double>& c, FitReport* report) {
  moveExponential(origin, 1, c, report);
  combine(3, {{3, 1}, {2, -origin}}, c, report);
}

}  // namespace qoranalysis
