#include "analysis/custom_fit.h"

#include <libalglib/ap.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace qoranalysis {
namespace {

// At most 100 points, spread over all but at uneven distances: to an even sample, a sine and its
// much faster aliases are the same.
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

double rangeOf(const std::vector<double>& values) {
  return find_max(values.data(), values.size()) - find_min(values.data(), values.size());
}

// Calls `tryStart` with every start vector, one at a time: there can be thousands.
template <class TryStart>
void forEachStart(const std::vector<double>& given, const Points& points, TryStart tryStart) {
  const size_t k = given.size();
  std::vector<double> start(k);
  // All combinations of signs, or only both extremes where they would be too many.
  constexpr size_t kMaxFree = 12;
  const size_t all = (size_t{1} << k) - 1;
  for (size_t signs = 0; signs <= all; signs += k <= kMaxFree ? 1 : all) {
    for (size_t j = 0; j < k; ++j) start[j] = signs >> j & 1 ? given[j] : -given[j];
    tryStart(start);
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
      // Spreads the vectors over 17 values from -range to range.
      for (size_t j = 0; j < k; ++j)
        start[j] = range * (static_cast<double>((7 * v + 19 * j) % 17) / 8 - 1);
      tryStart(start);
    }
  }
}

// Fits one coefficient of a model while the others are held.
struct OneFree {
  const Model& model;
  alglib::real_1d_array all;
  alglib::real_1d_array gradient;
  alglib::ae_int_t free = 0;
};

void valueOfOneFree(const alglib::real_1d_array& c, const alglib::real_1d_array& x, double& value,
                    void* context) {
  auto& one = *static_cast<OneFree*>(context);
  one.all[one.free] = c[0];
  one.model.value(one.all, x, value, one.model.context);
}

void gradientOfOneFree(const alglib::real_1d_array& c, const alglib::real_1d_array& x,
                       double& value, alglib::real_1d_array& gradient, void* context) {
  auto& one = *static_cast<OneFree*>(context);
  one.all[one.free] = c[0];
  one.model.gradient(one.all, x, value, one.gradient, one.model.context);
  gradient[0] = one.gradient[one.free];
}

// The best coefficients so far.
class Search {
 public:
  Search(const Points& points, const Model& model, const std::vector<double>& start)
      : mFitter(points.x, points.y, points.w),
        mModel(model),
        mBest(start),
        mRounding(1e-9 * rangeOf(points.y)) {}

  void tryStart(std::vector<double>& start, int maxSteps) {
    if (mFitter.fit(mModel, maxSteps, start, mReport) && improves()) mBest = start;
  }

  // Fits each coefficient alone.
  void refine() {
    const auto count = static_cast<alglib::ae_int_t>(mBest.size());
    if (count < 2 || !(mError > 0.001)) return;
    OneFree one{mModel, {}, {}};
    one.gradient.setlength(count);
    for (; one.free < count; ++one.free) {
      one.all.setcontent(count, mBest.data());
      std::vector<double> value{one.all[one.free]};
      if (mFitter.fit({valueOfOneFree, gradientOfOneFree, &one}, 10, value, mReport) && improves())
        mBest[static_cast<size_t>(one.free)] = value[0];
    }
  }

  const std::vector<double>& best() const { return mBest; }

 private:
  // Takes the last fit's error if it is smaller. An error that is smaller by rounding alone keeps
  // the earlier fit, which is the simpler one.
  bool improves() {
    if (!std::isfinite(mReport.rms)) return false;
    if (mReport.rms >= mError - std::max(mRounding, 1e-6 * mError)) return false;
    mError = mReport.rms;
    return true;
  }

  const LeastSquares mFitter;
  const Model& mModel;
  std::vector<double> mBest;
  const double mRounding;
  double mError = NAN;
  FitReport mReport;
};

}  // namespace

CurveFit custom_fit_fit(PointsView points, std::span<const double> w,
                        const std::vector<double>& start, const Model& model) {
  const Points usable = usablePoints(points, w, [](double) { return true; });
  if (usable.x.empty()) return {QORANALYSIS_ERR_EXCEPTION, 0, {}, {}};

  const Points some = sample(usable);
  Search search(some, model, start);
  int maxSteps = 25;
  forEachStart(start, some, [&](std::vector<double>& vector) {
    search.tryStart(vector, maxSteps);
    maxSteps = 10;
  });
  search.refine();

  std::vector<double> c = search.best();
  FitReport report;
  if (!LeastSquares(usable.x, usable.y, usable.w).fit(model, 50, c, report))
    return {QORANALYSIS_ERR_EXCEPTION, 0, {}, {}};
  return {QORANALYSIS_ERR_NO_ERROR, report.rmse(usable.x.size(), c.size()), std::move(c),
          std::move(report.uncertainties)};
}

}  // namespace qoranalysis
