#include <algorithm>
#include <cmath>
#include <memory>
#include <new>

#include "analysis/qoranalysis.h"

namespace {

constexpr double kMaxBins = 99999;
// A value this close below a bin's edge, in bins, belongs to the next bin: it lies on the edge but
// for rounding.
constexpr double kEdgeTolerance = 1e-9;

// How many bins lie below the value, counting from `first`.
double binOf(double value, double first, double width) {
  const double position = (value - first) / width;
  const double next = std::ceil(position);
  return next - position < kEdgeTolerance ? next : std::floor(position);
}

}  // namespace

QORAnalysis_HistogramResult QORAnalysis_histogram(const double* values, unsigned n, double binWidth,
                                                  double binStart) {
  constexpr QORAnalysis_HistogramResult empty{nullptr, nullptr, 0};
  const double width = std::fabs(binWidth);
  if (!std::isfinite(width) || width == 0 || !std::isfinite(binStart) || !values) return empty;

  double min = INFINITY, max = -INFINITY;
  for (unsigned i = 0; i < n; ++i) {
    if (!std::isfinite(values[i])) continue;
    min = std::min(min, values[i]);
    max = std::max(max, values[i]);
  }
  if (min > max) return empty;

  const double first = std::floor((min - binStart) / width) * width + binStart;
  const double bins = binOf(max, first, width) + 1;
  // Also refuses what overflowed on the way here.
  if (!(bins >= 1 && bins <= kMaxBins)) return empty;

  const auto count = static_cast<uint32_t>(bins);
  std::unique_ptr<double[]> centers(new (std::nothrow) double[count]);
  std::unique_ptr<double[]> counts(new (std::nothrow) double[count]());
  if (!centers || !counts) return empty;
  for (uint32_t i = 0; i < count; ++i) centers[i] = first + i * width + width / 2;
  for (unsigned i = 0; i < n; ++i) {
    if (!std::isfinite(values[i])) continue;
    const double bin = std::clamp(binOf(values[i], first, width), 0.0, bins - 1);
    ++counts[static_cast<uint32_t>(bin)];
  }
  return {centers.release(), counts.release(), count};
}
