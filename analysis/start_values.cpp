#include "analysis/start_values.h"

#include <libalglib/fasttransforms.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <numeric>

#include "analysis/numeric.h"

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

// What the best wave of a frequency is follows from the sums of its sines and cosines over the
// points. One transform has those sums for all frequencies.
Wave strongestWave(PointsView points) {
  const size_t n = points.x.size(), length = 2 * std::bit_ceil(n);
  const auto [first, last] = std::ranges::minmax(points.x);
  const auto [low, high] = std::ranges::minmax(points.y);
  const double count = static_cast<double>(n), step = (last - first) / (count - 1);
  const double mean = std::reduce(points.y.begin(), points.y.end()) / count, height = high - low;
  Wave best{0, 0, 0, mean};
  if (!std::isnormal(step) || !std::isnormal(height)) return best;

  // Each point stands at the nearest of n places, y as the real part and 1 as the imaginary one.
  alglib::complex_1d_array spectrum;
  spectrum.setlength(static_cast<alglib::ae_int_t>(length));
  alglib::complex* bins = spectrum.getcontent();
  std::fill_n(bins, length, alglib::complex(0, 0));
  for (size_t i = 0; i < n; ++i)
    bins[std::lround((points.x[i] - first) / step)] +=
        alglib::complex((points.y[i] - mean) / height, 1);
  alglib::fftc1d(spectrum);

  double bestGain = 0;
  for (size_t k = 1; k < length / 2; ++k) {
    const alglib::complex &here = bins[k], &mirrored = bins[length - k];
    const alglib::complex &twice = bins[2 * k], &twiceMirrored = bins[length - 2 * k];
    const double yCos = (here.x + mirrored.x) / 2, ySin = (mirrored.y - here.y) / 2;
    const double cos = (here.y + mirrored.y) / 2, sin = (here.x - mirrored.x) / 2;
    const double cos2 = (twice.y + twiceMirrored.y) / 2, sin2 = (twice.x - twiceMirrored.x) / 2;
    // Of squares and products, for waves without their means.
    const double cosCos = (count + cos2) / 2 - cos * cos / count;
    const double sinSin = (count - cos2) / 2 - sin * sin / count;
    const double cosSin = sin2 / 2 - cos * sin / count;
    const double determinant = cosCos * sinSin - cosSin * cosSin;
    if (!(determinant > 1e-4 * count * count)) continue;  // the points tell no wave from a constant
    const double a = (yCos * sinSin - ySin * cosSin) / determinant;
    const double b = (ySin * cosCos - yCos * cosSin) / determinant;
    const double gain = a * yCos + b * ySin;
    if (!(gain > bestGain)) continue;
    bestGain = gain;
    const double frequency =
        2 * kPi * static_cast<double>(k) / (static_cast<double>(length) * step);
    best = {height * std::hypot(a, b), frequency, std::atan2(a, b) - frequency * first,
            mean - height * (a * cos + b * sin) / count};
  }
  return best;
}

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

StartVectors sine_xtra(PointsView points) {
  std::vector<double> x(points.x.begin(), points.x.end()), y(points.y.begin(), points.y.end());
  const size_t n = x.size();
  sort_QORPoints(x.data(), y.data(), n);
  const double span = x.back() - x.front();
  const double low = find_min(y.data(), n), high = find_max(y.data(), n);
  const int swings = find_num_peaks(y.data(), n, low, high);
  const Wave wave = strongestWave(points);
  if (wave.frequency == 0) return {};
  StartVectors vectors{{wave.amplitude, wave.frequency, wave.phase, wave.offset}};
  for (const int halfCycles : {swings, swings >= 3 ? swings - 2 : swings - 1})
    vectors.push_back({(high - low) / 2, halfCycles * kPi / span, 0, (low + high) / 2});
  return vectors;
}

StartVectors cosine_xtra(PointsView points) {
  StartVectors vectors = sine_xtra(points);
  for (std::vector<double>& vector : vectors) vector[2] -= kPi / 2;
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
  const Wave wave = strongestWave(points);
  if (wave.frequency == 0) return {};
  const auto [first, last] = std::ranges::minmax(points.x);
  StartVectors vectors;
  for (const double fading : {0.0, 2.0, 5.0, 15.0})
    vectors.push_back(
        {wave.amplitude, fading / (last - first), wave.frequency, wave.phase, wave.offset});
  return vectors;
}

}  // namespace qoranalysis
