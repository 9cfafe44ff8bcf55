#include "analysis/custom_fit.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace qoranalysis {
namespace {

constexpr int kSteps = 30;  // of a short run

double rangeOf(const std::vector<double>& values) {
  return find_max(values.data(), values.size()) - find_min(values.data(), values.size());
}

// Whether an error is smaller than the best so far (infinite for none). One that is smaller by
// rounding alone is not: the earlier fit is nearer to what the user gave, or simpler.
bool improves(double error, double best, const Points& points) {
  const double rounding = std::max(1e-9 * rangeOf(points.y), 1e-6 * best);
  return std::isfinite(error) && !(error >= best - rounding);
}

// Tells a curve from others that run through the same points. Evenly spaced ones lie on many sines,
// of which all but the slowest run up and down between any two of them.
class Calmness {
 public:
  explicit Calmness(const std::vector<double>& x) {
    std::vector<double> sorted = x;
    std::ranges::sort(sorted);
    for (size_t i = 0; i < sorted.size(); ++i) {
      if (i > 0) mX.push_back(std::lerp(sorted[i - 1], sorted[i], kPart));
      mX.push_back(sorted[i]);
    }
  }

  // The sum of a curve's distances from the straight lines between the points.
  double unrest(const Model& model, const std::vector<double>& c) const {
    std::vector<double> y(mX.size());
    model(c.data(), mX, {y.data()});
    double sum = 0;
    for (size_t i = 1; i < y.size(); i += 2)
      sum += std::fabs(y[i] - std::lerp(y[i - 1], y[i + 1], kPart));
    return sum;
  }

 private:
  // Not the middle, where every other one of those sines meets the slowest.
  static constexpr double kPart = 0.382;

  std::vector<double> mX;  // the points, and a place between each two of them
};

// The model as one of some coefficients, while the others are held.
Model withFree(const Model& model, std::vector<double> all, const std::vector<size_t>& free) {
  return [&, all](const double* c, std::span<const double> x, ModelOutput out) mutable {
    for (size_t i = 0; i < free.size(); ++i) all[free[i]] = c[i];
    if (!out.gradients) return model(all.data(), x, out);
    std::vector<double> gradients(x.size() * all.size());
    model(all.data(), x, {out.values, gradients.data(), x.size()});
    for (size_t i = 0; i < free.size(); ++i)
      std::copy_n(&gradients[free[i] * x.size()], x.size(), out.gradients + i * out.stride);
  };
}

// Tries the frequency of the points in the place of each coefficient, as an equation may have it:
// in angles, in half of them for a squared wave, in cycles, or as a period. The others follow from
// rough values once that one is right.
template <class TryStart>
void forEachWaveStart(size_t k, const std::vector<size_t>& searched, const Points& points,
                      double fullTurn, const TryStart& tryStart) {
  const double cycles = strongestWave(points).frequency / (2 * kPi);
  if (cycles == 0) return;
  const double xRange = rangeOf(points.x), yRange = rangeOf(points.y);
  for (const double frequency : {fullTurn * cycles, fullTurn / 2 * cycles, cycles, 1 / cycles}) {
    for (const double other : {yRange / 2, xRange, 1 / xRange}) {
      for (const size_t j : searched) {
        std::vector<double> start(k, other);
        start[j] = frequency;
        tryStart(start, kSteps);
      }
    }
  }
}

// Tries places in and near the range of x for each coefficient: it may be where a curve begins, or
// has its middle. Another is then a width or, as a rate, the reciprocal of one.
template <class TryStart>
void forEachPlaceStart(size_t k, const std::vector<size_t>& searched, const Points& points,
                       const TryStart& tryStart) {
  const double first = std::ranges::min(points.x), width = rangeOf(points.x) / 10;
  for (const size_t j : searched) {
    for (const double other : {width, 1 / width}) {
      for (int i = -1; i <= 10; ++i) {
        std::vector<double> start(k, other);
        start[j] = first + (i + 0.5) * width;
        tryStart(start, kSteps);
      }
    }
  }
}

// The best coefficients that short runs find.
std::vector<double> search(const Points& points, const TypedModel& typed,
                           const std::vector<double>& given) {
  const Model& model = typed.model;
  const std::vector<size_t>& linear = typed.linear;
  const size_t k = typed.coefficients;
  std::vector<size_t> searched;
  for (size_t j = 0; j < k; ++j)
    if (std::ranges::find(linear, j) == linear.end()) searched.push_back(j);
  if (searched.empty()) return given;  // any start leads to the minimum
  LeastSquares fitter(points);
  std::vector<double> best = given;
  double bestError = INFINITY, bestUnrest = INFINITY;
  const Calmness calmness(points.x);
  const auto getsBetter = [&](const Model& tried, int maxSteps, std::vector<double>& c) {
    const double error = fitter.approach(tried, maxSteps, bestError, c).value_or(INFINITY);
    const double little = std::max(1e-6 * rangeOf(points.y), 0.01 * bestError);
    if (error > bestError + little) return false;
    const double unrest = calmness.unrest(tried, c);
    const bool isAsGood = error > bestError - little;
    if (isAsGood && unrest > 2 * bestUnrest) return false;
    const bool isCalmer = isAsGood && 2 * unrest < bestUnrest;
    if (!isCalmer && !improves(error, bestError, points)) return false;
    bestError = error;
    bestUnrest = unrest;
    return true;
  };
  // However large the data are, only the other coefficients have to be near.
  std::vector<double> solved(linear.size());
  const auto tryStart = [&](std::vector<double>& start, int maxSteps) {
    for (size_t i = 0; i < linear.size(); ++i) solved[i] = start[linear[i]];
    if (!linear.empty()) fitter.solve(withFree(model, start, linear), solved);
    for (size_t i = 0; i < linear.size(); ++i) start[linear[i]] = solved[i];
    if (getsBetter(model, maxSteps, start)) best = start;
  };
  forEachWaveStart(k, searched, points, typed.fullTurn, tryStart);
  forEachPlaceStart(k, searched, points, tryStart);
  forEachStart(given, searched, points, tryStart);
  if (k < 2 || !(bestError > 0.001)) return best;
  for (size_t j = 0; j < k; ++j) {
    std::vector<double> alone{best[j]};
    const std::vector<size_t> free{j};
    if (getsBetter(withFree(model, best, free), kSteps, alone)) best[j] = alone[0];
  }
  return best;
}

}  // namespace

void forEachStart(const std::vector<double>& given, const std::vector<size_t>& searched,
                  const Points& points,
                  const std::function<void(std::vector<double>& start, int maxSteps)>& tryStart) {
  const size_t k = given.size();
  // All combinations of signs, or only both extremes where they would be too many.
  constexpr size_t kMaxFree = 8;
  const size_t all = (size_t{1} << searched.size()) - 1;
  for (size_t flips = 0; flips <= all; flips += searched.size() <= kMaxFree ? 1 : all) {
    std::vector<double> start = given;
    for (size_t i = 0; i < searched.size(); ++i)
      if (flips >> i & 1) start[searched[i]] *= -1;
    tryStart(start, flips == 0 ? 25 : kSteps);
  }

  // Coefficients are about as large as the data or, as rates over a long range, as small as its
  // reciprocal.
  const double xRange = rangeOf(points.x), yRange = rangeOf(points.y);
  const std::pair<double, size_t> families[] = {
      {1000 * xRange, 2},
      {100 * xRange, 5},
      {10 * xRange, 11},
      {xRange, 11},
      {1000 * yRange, 2},
      {100 * yRange, 5},
      {10 * yRange, 11},
      {yRange, 11},
      {1, 11},
      {5, 5},
      {10, 5},
      {10 / xRange, 11},
      {50 / xRange, 17},
  };
  for (const auto& [range, count] : families) {
    for (size_t v = 0; v < count; ++v) {
      std::vector<double> start(k);
      // Spreads the vectors over 17 values from -range to range.
      for (size_t j = 0; j < k; ++j)
        start[j] = range * (static_cast<double>((7 * v + 19 * j) % 17) / 8 - 1);
      tryStart(start, kSteps);
    }
  }
}

CurveFit custom_fit_fit(PointsView points, std::span<const double> w, const double* guesses,
                        const TypedModel& typed) {
  const size_t k = typed.coefficients;
  const Points usable = usablePoints(points, w, [](double) { return true; });
  const size_t n = usable.x.size();
  if (n < k) return {QORANALYSIS_ERR_TOO_FEW_POINTS, 0, {}, {}};

  // Few points afford many steps.
  const int maxSteps = static_cast<int>(std::clamp<size_t>(500'000 / n, 50, 2000));
  LeastSquares fitter(usable);
  std::vector<double> c = guesses ? std::vector(guesses, guesses + k) : std::vector(k, 1.0);
  std::vector<double> found = search(sample(usable), typed, c);
  std::optional<FitReport> report = guesses ? fitter.fit(typed.model, maxSteps, c) : std::nullopt;
  std::optional<FitReport> rival = fitter.fit(typed.model, maxSteps, found);
  if (rival && (!report || improves(rival->rms, report->rms, usable))) {
    report = std::move(rival);
    c = std::move(found);
  }
  if (!report) return {QORANALYSIS_ERR_EXCEPTION, 0, {}, {}};
  return {QORANALYSIS_ERR_NO_ERROR, report->rmse(n, k), std::move(c), report->uncertainties()};
}

}  // namespace qoranalysis
