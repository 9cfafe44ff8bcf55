/*
 * Fits a weighted straight line, sorts points by x, and scans arrays for extremes and swings. The
 * line fit counts the usable points and finds their x range, then builds sums, then measures
 * residuals; the same usability test in each pass keeps all three on the same points. Sorting
 * moves x, y and the old position together as one record. Both searches for an extreme share one
 * scan and differ only in the comparison.
 */
#include "analysis/numeric.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace qoranalysis {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

struct QORPoint {
  double x;
  double y;
  size_t index;  // before sorting
};

// NaN sorts last, which keeps this a strict weak order.
bool sort_func(const QORPoint& a, const QORPoint& b) {
  return a.x < b.x || (std::isnan(b.x) && !std::isnan(a.x));
}

// A NaN in `current` means that no number has been seen yet, so whatever comes next is taken.
// Later a NaN fails the comparison, and so does an equal value: for the smallest of {NaN, 3, 1, 1}
// the index goes 0, 1, 2 and stays there.
template <class Replaces>
double findExtreme(const double* v, size_t n, size_t* index, Replaces replaces) {
  double current = kNaN;
  for (size_t i = 0; i < n; ++i) {
    if (!std::isnan(current) && !replaces(v[i], current)) continue;
    current = v[i];
    if (index) *index = i;
  }
  return current;
}

LineFit lineThroughTwo(const double* x, const double* y, size_t first, size_t second) {
  LineFit fit;
  fit.minX = x[first];
  fit.maxX = x[second];
  // A vertical pair has no slope. The status says so, but the ends still hold both points.
  if (fit.minX == fit.maxX) {
    fit.status = 1;
    fit.minY = y[first];
    fit.maxY = y[second];
    return fit;
  }
  fit.slope = (y[second] - y[first]) / (x[second] - x[first]);
  fit.intercept = y[second] - fit.slope * x[second];
  fit.minY = fit.slope * fit.minX + fit.intercept;
  fit.maxY = fit.slope * fit.maxX + fit.intercept;
  fit.correlation = fit.slope > 0 ? 1 : fit.slope < 0 ? -1 : 0;
  return fit;
}

}  // namespace

bool isUsablePoint(const double* x, const double* y, const double* w, size_t i) {
  return std::isfinite(x[i]) && std::isfinite(y[i]) && (!w || (std::isfinite(w[i]) && w[i] != 0));
}

LineFit linear_fit(const double* x, const double* y, const double* w, size_t n) {
  size_t count = 0, first = 0, second = 0;
  LineFit fit;
  for (size_t i = 0; i < n; ++i) {
    if (!isUsablePoint(x, y, w, i)) continue;
    if (count == 0) {
      first = i;
      fit.minX = fit.maxX = x[i];
    }
    if (count == 1) second = i;
    fit.minX = std::min(fit.minX, x[i]);
    fit.maxX = std::max(fit.maxX, x[i]);
    ++count;
  }
  // Drops the x range that a single usable point has already left in `fit`.
  if (count < 2) {
    fit = LineFit{};
    fit.status = 1;
    return fit;
  }
  if (count == 2) return lineThroughTwo(x, y, first, second);

  // Sums over coordinates that start at the first point: far from the origin the plain sums would
  // cancel to nothing. Sxx keeps its distance from x = 0, which the intercept's uncertainty needs.
  const double x0 = x[first], y0 = y[first];
  double W = 0, Sx = 0, Sy = 0, Suu = 0, Svv = 0, Suv = 0, Sxx = 0;
  for (size_t i = 0; i < n; ++i) {
    if (!isUsablePoint(x, y, w, i)) continue;
    const double q = w ? w[i] * w[i] : 1.0;
    const double u = x[i] - x0, v = y[i] - y0;
    W += q;
    Sx += q * u;
    Sy += q * v;
    Suu += q * u * u;
    Svv += q * v * v;
    Suv += q * u * v;
    Sxx += q * x[i] * x[i];
  }
  // When all x are equal, every u is 0 and so is D; dividing by it would give no slope.
  const double D = W * Suu - Sx * Sx;
  if (D == 0) return fit;

  fit.slope = (W * Suv - Sx * Sy) / D;
  // The line's height above y0 at x0. For (10, 1), (11, 3), (12, 5) the slope is 2 and the offset
  // 0, so the intercept is 1 + 0 - 2 * 10 = -19.
  const double offset = (Suu * Sy - Sx * Suv) / D;
  fit.intercept = y0 + offset - fit.slope * x0;
  // Zero when all y are equal; rounding could also push it below zero, where the root has no
  // value.
  const double spread = (W * Svv - Sy * Sy) * D;
  fit.correlation = spread > 0 ? (W * Suv - Sx * Sy) / std::sqrt(spread) : 0;

  double squares = 0;
  for (size_t i = 0; i < n; ++i) {
    if (!isUsablePoint(x, y, w, i)) continue;
    const double residual = (y[i] - y0) - (fit.slope * (x[i] - x0) + offset);
    squares += (w ? w[i] * w[i] : 1.0) * residual * residual;
  }
  // At least three points get here, so the divisor is 1 or more.
  const double variance = squares / static_cast<double>(count - 2);
  fit.rmse = std::sqrt(variance);
  fit.slopeUncertainty = std::sqrt(variance * W / D);
  fit.interceptUncertainty = std::sqrt(variance * Sxx / D);
  fit.minY = fit.slope * (fit.minX - x0) + offset + y0;
  fit.maxY = fit.slope * (fit.maxX - x0) + offset + y0;
  return fit;
}

void sort_QORPoints(double* x, double* y, size_t n, size_t* order) {
  bool sorted = true;
  // A comparison with NaN is false, so a NaN among two or more points leads to the full sort.
  for (size_t i = 1; i < n && sorted; ++i) sorted = x[i - 1] <= x[i];
  if (sorted) {
    if (order) std::iota(order, order + n, size_t{0});
    return;
  }
  std::vector<QORPoint> points(n);
  for (size_t i = 0; i < n; ++i) points[i] = {x[i], y[i], i};
  std::sort(points.begin(), points.end(), sort_func);
  for (size_t i = 0; i < n; ++i) {
    x[i] = points[i].x;
    y[i] = points[i].y;
    if (order) order[i] = points[i].index;
  }
}

double find_min(const double* v, size_t n, size_t* index) {
  return findExtreme(v, n, index, [](double a, double b) { return a < b; });
}

double find_max(const double* v, size_t n, size_t* index) {
  return findExtreme(v, n, index, [](double a, double b) { return a > b; });
}

int find_num_peaks(const double* y, size_t n, double min, double max) {
  // The gap between the thresholds keeps small wiggles from counting. With a range of 0 to 10 they
  // are 8 and 2, and 5, 9, 7, 9, 1 counts 2: the first 9 and the 1.
  const double high = min + 0.8 * (max - min), low = min + 0.2 * (max - min);
  enum { kNeutral, kHigh, kLow } state = kNeutral;
  int count = 0;
  for (size_t i = 0; i < n; ++i) {
    if (state != kHigh && y[i] > high) {
      state = kHigh;
      ++count;
    } else if (state != kLow && y[i] < low) {
      state = kLow;
      ++count;
    }
  }
  return count;
}

}  // namespace qoranalysis
