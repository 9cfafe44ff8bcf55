#include "analysis/fit_forms.h"

#include <cmath>
#include <numbers>
#include <span>
#include <vector>

#include "analysis/numeric.h"

namespace qoranalysis {
namespace {

double reduced(double phase, double period) {
  return phase - std::floor(phase / period) * period;
}

double halfTurn(double radians) {
  return radians != 0 ? kPi : 180;
}

void toDegrees(double radians, double& frequency, double& phase) {
  if (radians != 0) return;
  frequency *= kDegreesPerRadian;
  phase *= kDegreesPerRadian;
}

void toRadians(double radians, double& frequency, double& phase) {
  if (radians != 0) return;
  frequency /= kDegreesPerRadian;
  phase /= kDegreesPerRadian;
}

void cleanSine(double radians, double& amplitude, double& frequency, double& phase) {
  toDegrees(radians, frequency, phase);
  if (frequency < 0) {
    amplitude = -amplitude;
    frequency = -frequency;
    phase = -phase;
  }
  if (amplitude < 0) {
    amplitude = -amplitude;
    phase += halfTurn(radians);
  }
  phase = reduced(phase, 2 * halfTurn(radians));
}

// One coefficient's part in a sum of coefficients.
struct Term {
  size_t index;
  double factor;
};

double uncertaintyOf(const FitReport& report, const std::vector<Term>& terms) {
  const size_t count = report.uncertainties.size();
  double variance = 0;
  for (const Term& a : terms)
    for (const Term& b : terms)
      variance += a.factor * b.factor * report.covariance[a.index * count + b.index];
  return std::sqrt(variance);
}

// Multiplies the first coefficient by exp(c[rate] * distance).
void moveExponential(double distance, size_t rate, std::vector<double>& c, FitReport* report) {
  const double growth = std::exp(c[rate] * distance);
  if (report)
    report->uncertainties[0] = growth * uncertaintyOf(*report, {{0, 1}, {rate, c[0] * distance}});
  c[0] *= growth > 0 ? growth : NAN;
}

}  // namespace

void sine_prefit(double radians, std::vector<double>& c) {
  toRadians(radians, c[1], c[2]);
}

void cosine_squared_prefit(double radians, std::vector<double>& c) {
  toRadians(radians, c[1], c[2]);
  c = {c[0] / 2, 2 * c[1], 2 * c[2], c[3] + c[0] / 2};
}

void damped_harmonic_prefit(double radians, std::vector<double>& c) {
  toRadians(radians, c[2], c[3]);
}

void inverse_exponent_prefit(double, std::vector<double>& c) {
  c[1] += c[0];
  c[0] = -c[0];
}

void inverse_exponent_cleanup(double radians, std::vector<double>& c) {
  inverse_exponent_prefit(radians, c);
}

void sine_cleanup(double radians, std::vector<double>& c) {
  cleanSine(radians, c[0], c[1], c[2]);
}

void cosine_cleanup(double radians, std::vector<double>& c) {
  toDegrees(radians, c[1], c[2]);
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

void cosine_squared_cleanup(double radians, std::vector<double>& c) {
  c = {2 * c[0], c[1] / 2, c[2] / 2, c[3] - c[0]};
  toDegrees(radians, c[1], c[2]);
  if (c[0] < 0) {
    c[0] = -c[0];
    c[3] -= c[0];
    c[2] += halfTurn(radians) / 2;
  }
  if (c[1] < 0) {
    c[1] = -c[1];
    c[2] = -c[2];
  }
  c[2] = reduced(c[2], halfTurn(radians)) - halfTurn(radians);
}

void damped_harmonic_cleanup(double radians, std::vector<double>& c) {
  cleanSine(radians, c[0], c[2], c[3]);
}

void move_sine(double origin, std::vector<double>& c, FitReport* report) {
  c[2] -= c[1] * origin;
  if (report) report->uncertainties[2] = uncertaintyOf(*report, {{2, 1}, {1, -origin}});
}

void move_polynomial(double origin, std::vector<double>& c, FitReport* report) {
  const std::vector<double> fitted = c;
  for (size_t i = 0; i < c.size(); ++i) {
    // The part of each power k of (x - origin) in x^i: (k over i) * (-origin)^(k - i).
    std::vector<Term> terms;
    double factor = 1;
    c[i] = 0;
    for (size_t k = i; k < c.size(); ++k) {
      terms.push_back({k, factor});
      c[i] += factor * fitted[k];
      factor *= -origin * static_cast<double>(k + 1) / static_cast<double>(k + 1 - i);
    }
    if (report) report->uncertainties[i] = uncertaintyOf(*report, terms);
  }
}

void move_quadratic(double origin, std::vector<double>& c, FitReport* report) {
  const double A = c[0], B = c[1];
  if (report) {
    report->uncertainties[2] = uncertaintyOf(*report, {{2, 1}, {1, -origin}, {0, origin * origin}});
    report->uncertainties[1] = uncertaintyOf(*report, {{1, 1}, {0, -2 * origin}});
  }
  c[2] += (A * origin - B) * origin;
  c[1] -= 2 * A * origin;
}

void move_natural_exponent(double origin, std::vector<double>& c, FitReport* report) {
  moveExponential(origin, 2, c, report);
}

void move_base10_exponent(double origin, std::vector<double>& c, FitReport* report) {
  moveExponential(-origin * std::numbers::ln10, 1, c, report);
}

void move_damped_harmonic(double origin, std::vector<double>& c, FitReport* report) {
  moveExponential(origin, 1, c, report);
  if (report) report->uncertainties[3] = uncertaintyOf(*report, {{3, 1}, {2, -origin}});
  c[3] -= c[2] * origin;
}

}  // namespace qoranalysis
