#include "analysis/start_values.h"

#include <libalglib/fasttransforms.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <numeric>
#include <optional>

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

// With the weights of the points. Values that aren't finite, such as logarithms of negative
// numbers, take no part.
LineFit lineThrough(const std::vector<double>& x, const std::vector<double>& y,
                    const Points& points) {
  return linear_fit(x.data(), y.data(), points.w.empty() ? nullptr : points.w.data(), x.size());
}

double logOf(double value) {
  return std::log(value);
}
double logOfNegative(double value) {
  return std::log(-value);
}

// Curves whose height and offset follow from a straight line over their own values.
struct Exponential {
  double growth;
  double operator()(double x) const { return std::exp(growth * x); }
};
struct Bell {
  double center;
  double width;
  double operator()(double x) const {
    const double distance = (x - center) / width;
    return std::exp(-distance * distance / 2);
  }
};

template <class Curve>
struct Scaled {
  Curve curve;
  double height;
  double offset;
  double error;
};

// The curve that runs closest to the points when it is scaled to them.
template <class Curve>
std::optional<Scaled<Curve>> closest(const Points& points, const std::vector<Curve>& curves) {
  std::optional<Scaled<Curve>> best;
  for (const Curve& curve : curves) {
    const LineFit line = lineThrough(mapped(points.x, curve), points.y, points);
    if (line.status != 0 || line.slope == 0 || (best && !(line.rmse < best->error))) continue;
    best = {curve, line.slope, line.intercept, line.rmse};
  }
  return best;
}

// One that grows and one that fades: nearly straight points hardly tell which it is.
std::vector<Scaled<Exponential>> exponent_xtra(const Points& points) {
  const Points some = sample(points);
  const double length = std::ranges::max(points.x) - std::ranges::min(points.x);
  std::vector<Scaled<Exponential>> found;
  for (const double sign : {-1.0, 1.0}) {
    std::vector<Exponential> curves;
    for (double steepness = 0.25; steepness < 90; steepness *= 2)
      curves.push_back({sign * steepness / length});
    if (const auto best = closest(some, curves)) found.push_back(*best);
  }
  return found;
}

// Bells all over the range, as far apart as they are wide.
std::vector<Bell> bellsOver(std::span<const double> x) {
  const auto [first, last] = std::ranges::minmax(x);
  std::vector<Bell> bells;
  for (int parts = 2; parts <= 32; parts *= 2) {
    const double width = (last - first) / parts;
    for (int i = 0; i <= parts; ++i) bells.push_back({first + i * width, width});
  }
  return bells;
}

// A*log(B*x) is a straight line over log|x|, A its slope. `unit` is the logarithm's unit: 1 for
// natural ones.
StartVectors log_xtra(const Points& points, double unit) {
  StartVectors found;
  for (const double sign : {1.0, -1.0}) {
    const LineFit line =
        lineThrough(mapped(points.x, sign > 0 ? logOf : logOfNegative), points.y, points);
    if (line.status != 0) continue;
    found.push_back({line.slope * unit, sign * std::exp(line.intercept / line.slope)});
  }
  return found;
}

// At how many different x there are points. Measured again at the same ones, they tell no more of
// what is between them.
size_t countPlaces(std::vector<double> x) {
  std::ranges::sort(x);
  const double same = 0.01 * (x.back() - x.front()) / static_cast<double>(x.size());
  size_t count = 1;
  for (size_t i = 1; i < x.size(); ++i) count += x[i] - x[i - 1] > same;
  return count;
}

// A bell's standard deviation, from the point at another place that comes closest to half its
// height.
double widthOf(const Points& points, size_t top, double halfHeight) {
  double nearest = INFINITY, width = 0;
  for (size_t i = 0; i < points.x.size(); ++i) {
    const double distance = std::fabs(points.y[i] - halfHeight);
    if (points.x[i] == points.x[top] || !(distance < nearest)) continue;
    nearest = distance;
    width = 2 * std::fabs(points.x[i] - points.x[top]) / kHalfMaximumWidth;
  }
  return width;
}

}  // namespace

Points sample(const Points& all) {
  constexpr double kGoldenRatio = 0.6180339887498949;
  const size_t count = std::min<size_t>(all.x.size(), 100);
  const double step = static_cast<double>(all.x.size()) / static_cast<double>(count);
  Points some;
  for (size_t i = 0; i < count; ++i) {
    const double shift = std::fmod(static_cast<double>(i) * kGoldenRatio, 1);
    const size_t from = static_cast<size_t>((static_cast<double>(i) + shift) * step);
    some.add(all, from);
  }
  return some;
}

// What the best wave of a frequency is follows from the sums of its sines and cosines over the
// points. One transform has those sums for all frequencies.
Wave strongestWave(const Points& points) {
  const auto [first, last] = std::ranges::minmax(points.x);
  const auto [low, high] = std::ranges::minmax(points.y);
  // In place of the number of points, the sum of their weights. None counts more than the middle
  // one: a few points that are known far better than the others would show no wave by themselves.
  std::vector<double> weights = mapped(points.w, [](double w) { return w * w; });
  const auto middle = weights.begin() + static_cast<std::ptrdiff_t>(weights.size() / 2);
  std::ranges::nth_element(weights, middle);
  const auto weight = [&](size_t i) {
    return points.w.empty() ? 1 : std::min(points.w[i] * points.w[i] / *middle, 1.0);
  };
  double count = 0, sum = 0;
  for (size_t i = 0; i < points.x.size(); ++i) {
    count += weight(i);
    sum += weight(i) * points.y[i];
  }
  const size_t places = countPlaces(points.x);
  const size_t length = 4 * std::bit_ceil(places);
  const double step = (last - first) / static_cast<double>(places - 1);
  const double mean = sum / count, height = high - low;
  Wave best{0, 0, 0, mean};
  if (!std::isnormal(step) || !std::isnormal(height)) return best;

  // Each point stands at the nearest place, y as the real part and 1 as the imaginary one.
  alglib::complex_1d_array spectrum;
  spectrum.setlength(static_cast<alglib::ae_int_t>(length));
  alglib::complex* bins = spectrum.getcontent();
  std::fill_n(bins, length, alglib::complex(0, 0));
  for (size_t i = 0; i < points.x.size(); ++i)
    bins[std::lround((points.x[i] - first) / step)] +=
        alglib::complex(weight(i) * (points.y[i] - mean) / height, weight(i));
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

StartVectors power_xtra(const Points& points) {
  const LineFit line = lineThrough(
      mapped(points.x, logOf),
      mapped(points.y, [](double value) { return std::log(std::fabs(value)); }), points);
  if (line.status != 0) return {};
  const auto negative =
      std::count_if(points.y.begin(), points.y.end(), [](double value) { return value < 0; });
  const double sign = 2 * static_cast<size_t>(negative) > points.y.size() ? -1 : 1;
  return {{sign * std::exp(line.intercept), line.slope}};
}

StartVectors natural_exponent_xtra(const Points& points) {
  StartVectors vectors;
  for (const auto& e : exponent_xtra(points))
    vectors.push_back({e.height, e.offset, -e.curve.growth});
  return vectors;
}

StartVectors base10_exponent_xtra(const Points& points) {
  StartVectors vectors;
  for (const auto& e : exponent_xtra(points))
    vectors.push_back({e.height, e.curve.growth / kLn10, e.offset});
  return vectors;
}

StartVectors natural_log_xtra(const Points& points) {
  return log_xtra(points, 1);
}
StartVectors base10_log_xtra(const Points& points) {
  return log_xtra(points, kLn10);
}

StartVectors sine_xtra(const Points& points) {
  std::vector<double> x(points.x.begin(), points.x.end()), y(points.y.begin(), points.y.end());
  const size_t n = x.size();
  sort_QORPoints(x.data(), y.data(), n);
  const double span = x.back() - x.front();
  const double low = find_min(y.data(), n), high = find_max(y.data(), n);
  const int swings = find_num_peaks(y.data(), n, low, high);
  StartVectors vectors;
  const Wave wave = strongestWave(points);
  if (wave.frequency != 0)
    vectors.push_back({wave.amplitude, wave.frequency, wave.phase, wave.offset});
  for (const int halfCycles : {swings, swings >= 3 ? swings - 2 : swings - 1})
    vectors.push_back({(high - low) / 2, halfCycles * kPi / span, 0, (low + high) / 2});
  return vectors;
}

StartVectors cosine_xtra(const Points& points) {
  StartVectors vectors = sine_xtra(points);
  for (std::vector<double>& vector : vectors) vector[2] -= kPi / 2;
  return vectors;
}

// Its height says how wide it is, and the other way round.
StartVectors normalized_gaussian_xtra(const Points& points) {
  const Points some = sample(points);
  Bell best{};
  double bestError = INFINITY;
  for (const Bell& bell : bellsOver(points.x)) {
    double error = 0;
    for (size_t i = 0; i < some.x.size(); ++i)
      error += std::pow(bell(some.x[i]) / (bell.width * kSqrt2Pi) - some.y[i], 2);
    if (!(error < bestError)) continue;
    bestError = error;
    best = bell;
  }
  size_t top = 0;
  const double height = find_max(points.y.data(), points.y.size(), &top);
  return {{best.width, best.center},
          {1 / (std::fabs(height) * kSqrt2Pi), points.x[top]},
          {widthOf(points, top, height / 2), points.x[top]}};
}

StartVectors gaussian_xtra(const Points& points) {
  StartVectors vectors;
  if (const auto bell = closest(sample(points), bellsOver(points.x)))
    vectors.push_back({bell->height, bell->curve.center, bell->curve.width, bell->offset});
  // One that is too narrow for those stands at the highest or lowest point.
  size_t lowest = 0, highest = 0;
  const double low = find_min(points.y.data(), points.y.size(), &lowest);
  const double high = find_max(points.y.data(), points.y.size(), &highest);
  const double middle = std::midpoint(low, high);
  vectors.push_back({low - high, points.x[lowest], widthOf(points, lowest, middle), high});
  vectors.push_back({high - low, points.x[highest], widthOf(points, highest, middle), low});
  return vectors;
}

StartVectors damped_harmonic_xtra(const Points& points) {
  const std::vector<double> wave = sine_xtra(points).front();
  const double length = std::ranges::max(points.x) - std::ranges::min(points.x);
  StartVectors vectors;
  for (const double fading : {0.0, 2.0, 5.0, 15.0})
    vectors.push_back({wave[0], fading / length, wave[1], wave[2], wave[3]});
  return vectors;
}

}  // namespace qoranalysis
