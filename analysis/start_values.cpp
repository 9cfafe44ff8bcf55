#include "analysis/start_values.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "analysis/curve_fit.h"
#include "analysis/numeric.h"
#include "analysis/qoranalysis.h"

namespace qoranalysis {
namespace {

constexpr double kLn10 = std::numbers::ln10;
// The full width at half maximum of a normal distribution with a standard deviation of 1.
constexpr double kHalfMaximumWidth = 2.35482;

template <class Function>
std::vector<double> mapped(std::span<const double> values, Function function) {
  std::vector<double> result(values.size());
  std::transform(values.begin(), values.end(), result.begin(), function);
  return result;
}

// Values that aren't finite, such as logarithms of negative numbers, take no part.
LineFit lineThrough(std::span<const double> x, std::span<const double> y) {
  return linear_fit(x.data(), y.data(), nullptr, x.size());
}

double logOf(double value) {
  return std::log(value);
}
double logOfNegative(double value) {
  return std::log(-value);
}

// multiplier * exp(growth * x) + offset
struct Exponential {
  double multiplier;
  double offset;
  double growth;
};

// From the slopes of a smoothed copy: between neighbours they shrink by the same factor. The
// candidate that runs closest to the smoothed points wins.
void addFromSlopes(PointsView points, std::vector<Exponential>& found) {
  const size_t count = std::min<size_t>(points.x.size(), 100);
  if (count < 2) return;
  std::vector<double> allX(points.x.begin(), points.x.end()),
      allY(points.y.begin(), points.y.end());
  sort_QORPoints(allX.data(), allY.data(), allX.size());
  std::vector<double> x(count), y(count);
  smooth(x.data(), y.data(), count, allX.data(), allY.data(), allX.size(), count);
  double best = NAN;
  Exponential chosen{};
  double slope = derivativeAtIndex(x.data(), y.data(), count, 0, 11);
  for (size_t i = 0; i + 1 < count; ++i) {
    const double next = derivativeAtIndex(x.data(), y.data(), count, i + 1, 11);
    const double growth = std::log(next / slope) / (x[i + 1] - x[i]);
    slope = next;
    const double from = std::exp(growth * x[i]), to = std::exp(growth * x[i + 1]);
    const double multiplier = (y[i + 1] - y[i]) / (to - from);
    const double offset = y[i] - multiplier * from;
    double squares = 0;
    for (size_t j = 0; j < count; ++j) {
      const double residual = y[j] - (multiplier * std::exp(growth * x[j]) + offset);
      squares += residual * residual;
    }
    if (!std::isfinite(squares) || squares >= best) continue;
    best = squares;
    chosen = {multiplier, offset, growth};
  }
  if (std::isfinite(best)) found.push_back(chosen);
}

std::vector<Exponential> exponent_xtra(PointsView points) {
  std::vector<Exponential> found;
  for (const double sign : {1.0, -1.0}) {
    const LineFit line = lineThrough(points.x, mapped(points.y, sign > 0 ? logOf : logOfNegative));
    if (line.status == 0) found.push_back({sign * std::exp(line.intercept), 0, line.slope});
  }
  addFromSlopes(points, found);
  return found;
}

// A*log(B*x) is a straight line over log|x|, A its slope. `unit` is the logarithm's unit: 1 for
// natural ones.
StartVectors log_xtra(PointsView points, double unit) {
  StartVectors found;
  for (const double sign : {1.0, -1.0}) {
    const LineFit line = lineThrough(mapped(points.x, sign > 0 ? logOf : logOfNegative), points.y);
    if (line.status != 0) continue;
    found.push_back({line.slope * unit, sign * std::exp(line.intercept / line.slope)});
  }
  return found;
}

// Replaces sorted points by as many at even distances on the lines between them. A long
// gap gets the level `middle` instead: a line across it would look like a slow wave.
void spaceEvenly(std::vector<double>& x, std::vector<double>& y, double middle) {
  constexpr double kLongGap = 8;  // steps; chance alone seldom leaves more
  const std::vector<double> fromX = x, fromY = y;
  const double step = (x.back() - x.front()) / static_cast<double>(x.size() - 1);
  size_t next = 1;
  for (size_t i = 1; i + 1 < x.size(); ++i) {
    x[i] = fromX[0] + static_cast<double>(i) * step;
    while (next + 1 < fromX.size() && fromX[next] < x[i]) ++next;
    const double width = fromX[next] - fromX[next - 1];
    const double part = width > 0 ? (x[i] - fromX[next - 1]) / width : 0;
    y[i] = width > kLongGap * step ? middle : std::lerp(fromY[next - 1], fromY[next], part);
  }
}

// A bell from its highest point and the first one at half its height. `sign` is -1 for a dip.
std::vector<double> bellFrom(PointsView points, double sign) {
  const std::vector<double> y = mapped(points.y, [sign](double value) { return sign * value; });
  size_t top = 0, half = 0;
  const double low = find_min(y.data(), y.size());
  const double high = find_max(y.data(), y.size(), &top);
  const double middle = low + (high - low) / 2;
  find_min(mapped(y, [middle](double value) { return std::fabs(value - middle); }).data(), y.size(),
           &half);
  return {sign * (high - low), points.x[top],
          2 * (points.x[top] - points.x[half]) / kHalfMaximumWidth, sign * low};
}

}  // namespace

StartVectors power_xtra(PointsView points) {
  const LineFit line =
      lineThrough(mapped(points.x, logOf),
                  mapped(points.y, [](double value) { return std::log(std::fabs(value)); }));
  if (line.status != 0) return {};
  const auto negative =
      std::count_if(points.y.begin(), points.y.end(), [](double value) { return value < 0; });
  const double sign = 2 * static_cast<size_t>(negative) > points.y.size() ? -1 : 1;
  return {{sign * std::exp(line.intercept), line.slope}};
}

StartVectors natural_exponent_xtra(PointsView points) {
  StartVectors vectors;
  for (const Exponential& e : exponent_xtra(points))
    vectors.push_back({e.multiplier, e.offset, -e.growth});
  return vectors;
}

StartVectors base10_exponent_xtra(PointsView points) {
  StartVectors vectors;
  for (const Exponential& e : exponent_xtra(points))
    vectors.push_back({e.multiplier, e.growth / kLn10, e.offset});
  return vectors;
}

StartVectors natural_log_xtra(PointsView points) {
  return log_xtra(points, 1);
}
StartVectors base10_log_xtra(PointsView points) {
  return log_xtra(points, kLn10);
}

StartVectors sine_cosine_xtra(PointsView points) {
  std::vector<double> x(points.x.begin(), points.x.end()), y(points.y.begin(), points.y.end());
  const size_t n = x.size();
  sort_QORPoints(x.data(), y.data(), n);
  const double low = find_min(y.data(), n), high = find_max(y.data(), n);
  const int swings = find_num_peaks(y.data(), n, low, high);
  const double span = x.back() - x.front();
  std::vector<double> frequencies{swings / span * kPi,
                                  (swings >= 3 ? swings - 2 : swings - 1) / span * kPi};
  if (!isConstantDelta(x.data(), n)) spaceEvenly(x, y, (low + high) / 2);
  QORAnalysis_FFTInput input = QORAnalysis_initFFTInput(x.data(), y.data(), n, nullptr, nullptr);
  input.isSorted = true;
  const QORAnalysis_FFTResult spectrum = QORAnalysis_fft(&input, false);
  if (spectrum.status == 0) frequencies.push_back(2 * kPi * spectrum.peakFrequency);
  StartVectors vectors;
  for (const double frequency : frequencies)
    vectors.push_back({(high - low) / 2, frequency, 0, (low + high) / 2});
  return vectors;
}

StartVectors normalized_gaussian_xtra(PointsView points) {
  size_t top = 0, half = 0;
  const double middle = find_max(points.y.data(), points.y.size(), &top) / 2;
  find_min(mapped(points.y, [middle](double value) { return std::fabs(value - middle); }).data(),
           points.y.size(), &half);
  return {{std::fabs(2 * (points.x[top] - points.x[half])) / kHalfMaximumWidth, points.x[top]}};
}

StartVectors gaussian_xtra(PointsView points) {
  return {bellFrom(points, -1), bellFrom(points, 1)};
}

StartVectors damped_harmonic_xtra(PointsView points) {
  const double radians = 1;
  const CurveFit sine = lm_curve_fit(QORANALYSIS_FIT_SINE, points, {}, nullptr, radians);
  if (sine.status != 0) return {};
  const double frequency = sine.coefficients[1], phase = sine.coefficients[2],
               offset = sine.coefficients[3];
  std::vector<double> x, envelope;
  for (size_t i = 0; i < points.x.size(); ++i) {
    const double swing = std::sin(frequency * points.x[i] + phase);
    if (std::fabs(swing) <= 0.01) continue;
    x.push_back(points.x[i]);
    envelope.push_back((points.y[i] - offset) / swing);
  }
  const CurveFit decay =
      lm_curve_fit(QORANALYSIS_FIT_NATURAL_EXPONENT, {x, envelope}, {}, nullptr, 0);
  const double amplitude = decay.status == 0 ? decay.coefficients[0] : 1;
  const double rate = decay.status == 0 ? decay.coefficients[2] : 1;
  return {{amplitude, rate, frequency, phase, offset}};
}

}  // namespace qoranalysis
