#include "analysis/least_squares.h"

#include <libalglib/linalg.h>
#include <libalglib/optimization.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace qoranalysis {

std::vector<double> FitReport::uncertainties() const {
  const auto k = static_cast<size_t>(std::sqrt(covariance.size()));
  std::vector<double> deviations(k);
  for (size_t j = 0; j < k; ++j) deviations[j] = std::sqrt(covariance[j * k + j]);
  return deviations;
}

double FitReport::rmse(size_t points, size_t coefficients) const {
  const double n = static_cast<double>(points);
  return std::sqrt(rms * rms * n / (n - static_cast<double>(coefficients)));
}

namespace {

// How many points are worked out at a time. What is known of them stays in the processor's cache
// until it has been summed up.
constexpr size_t kBlock = 128;

// In eight sums side by side, of which the processor adds to several at once.
double dot(std::span<const double> a, std::span<const double> b) {
  double sums[8] = {};
  size_t i = 0;
  for (; i + 8 <= a.size(); i += 8)
    for (size_t j = 0; j < 8; ++j) sums[j] += a[i + j] * b[i + j];
  for (; i < a.size(); ++i) sums[0] += a[i] * b[i];
  return std::reduce(sums, sums + 8);
}

// The weighted distances of a model from the points.
struct Residuals {
  const Points& points;
  const Model& model;
  size_t coefficients;

  size_t size() const { return points.x.size(); }

  // Calls use(count) for one block of points after the other. Their derivatives by each coefficient
  // and, as one more, their residuals then stand in columns that begin `stride` apart.
  template <class Use>
  void forEachBlock(const double* c, double* columns, size_t stride, const Use& use) const {
    double* residuals = columns + coefficients * stride;
    for (size_t first = 0; first < size(); first += kBlock) {
      const size_t count = std::min(kBlock, size() - first);
      model(c, std::span(points.x).subspan(first, count), {residuals, columns, stride});
      for (size_t i = 0; i < count; ++i) residuals[i] -= points.y[first + i];
      for (size_t j = 0; j <= coefficients && !points.w.empty(); ++j)
        for (size_t i = 0; i < count; ++i) columns[j * stride + i] *= points.w[first + i];
      use(count);
    }
  }
};

// One run of Levenberg and Marquardt's damped steps. All that it needs to know of the points are
// the sums of products of any two of the columns above.
class Descent {
 public:
  Descent(const Residuals& residuals, const std::vector<double>& start);

  // False when there is no way down from the start because the model isn't finite there.
  bool canRun() const { return std::isfinite(mSquares); }

  // Gives up when the sum of squares is above `hopeless` after a few steps. Throws
  // alglib::ap_error.
  void run(alglib::minlmstate& state, int maxSteps, double hopeless);

  // Where the sum of squares was smallest.
  const std::vector<double>& best() const { return mBest; }
  double squares() const { return mSquares; }

 private:
  double& product(size_t a, size_t b) { return mProducts[a * (mBest.size() + 1) + b]; }

  void moveTo(const double* c);
  double tryOut(const double* c);
  alglib::real_1d_array scales();

  const Residuals& mResiduals;
  std::vector<double> mColumns;
  std::vector<double> mAt;        // where the products were summed up
  std::vector<double> mProducts;  // the lower triangle; the residuals' own come last
  std::vector<double> mBest;
  double mSquares = INFINITY;
  double mHopeless = INFINITY;
  int mSteps = 0;
  double mLastTrial = NAN;
  int mIdleTrials = 0;
  alglib::minlmstate* mState = nullptr;
};

Descent::Descent(const Residuals& residuals, const std::vector<double>& start)
    : mResiduals(residuals),
      mColumns((start.size() + 1) * kBlock),
      mProducts((start.size() + 1) * (start.size() + 1)),
      mBest(start) {
  moveTo(start.data());
  mSquares = mProducts.back();
}

void Descent::moveTo(const double* c) {
  if (std::equal(mAt.begin(), mAt.end(), c, c + mBest.size())) return;
  mAt.assign(c, c + mBest.size());
  std::fill(mProducts.begin(), mProducts.end(), 0.0);
  mResiduals.forEachBlock(c, mColumns.data(), kBlock, [this](size_t count) {
    const auto column = [&](size_t j) { return std::span(mColumns).subspan(j * kBlock, count); };
    for (size_t a = 0; a <= mBest.size(); ++a)
      for (size_t b = 0; b <= a; ++b) product(a, b) += dot(column(a), column(b));
  });
}

double Descent::tryOut(const double* c) {
  moveTo(c);
  const double squares = mProducts.back();
  if (!std::isfinite(squares)) return std::numeric_limits<double>::max();  // for a shorter step
  if (squares < mSquares) {
    mSquares = squares;
    mBest = mAt;
    if (++mSteps == 4 && squares > mHopeless) alglib::minlmrequesttermination(*mState);
  }
  // At the minimum the fitter would go on trying ever shorter steps, a dozen passes over all points
  // that change nothing.
  mIdleTrials = std::fabs(squares - mLastTrial) <= 1e-12 * squares ? mIdleTrials + 1 : 0;
  mLastTrial = squares;
  if (mIdleTrials == 2) alglib::minlmrequesttermination(*mState);
  return squares;
}

// How far each coefficient has to move for the same effect on the model's values. Without it the
// fitter neither moves nor judges a coefficient that matters little beside another.
alglib::real_1d_array Descent::scales() {
  alglib::real_1d_array scales;
  scales.setlength(static_cast<alglib::ae_int_t>(mBest.size()));
  for (size_t j = 0; j < mBest.size(); ++j) {
    const double scale = 1 / std::sqrt(product(j, j));
    scales[static_cast<alglib::ae_int_t>(j)] = std::isfinite(scale) && scale > 0 ? scale : 1;
  }
  return scales;
}

void Descent::run(alglib::minlmstate& state, int maxSteps, double hopeless) {
  mState = &state;
  mHopeless = hopeless;
  const auto k = static_cast<alglib::ae_int_t>(mBest.size());
  alglib::real_1d_array start;
  start.setcontent(k, mBest.data());
  // A state takes longer to make than a few hundred points to fit.
  if (state.x.length() == k)
    alglib::minlmrestartfrom(state, start);
  else
    alglib::minlmcreatefgh(k, start, state);
  alglib::minlmsetcond(state, 0, maxSteps);
  alglib::minlmsetscale(state, scales());
  alglib::minlmoptimize(
      state,
      [](const alglib::real_1d_array& at, double& squares, void* context) {
        squares = static_cast<Descent*>(context)->tryOut(at.getcontent());
      },
      // Has to be there, but isn't called.
      [](const alglib::real_1d_array&, double&, alglib::real_1d_array&, void*) {},
      [](const alglib::real_1d_array& at, double& squares, alglib::real_1d_array& gradient,
         alglib::real_2d_array& hessian, void* context) {
        auto& run = *static_cast<Descent*>(context);
        run.moveTo(at.getcontent());
        squares = run.mProducts.back();
        const size_t k = run.mBest.size();
        for (size_t a = 0; a < k; ++a) {
          gradient.getcontent()[a] = 2 * run.product(k, a);
          for (size_t b = 0; b <= a; ++b) hessian[a][b] = hessian[b][a] = 2 * run.product(a, b);
        }
      },
      nullptr, this);
}

// The residuals as a linear function of the coefficients around one set of them, through the
// singular values of the Jacobian with columns of length 1. The damped steps work with the
// Jacobian's square, which has lost half of the digits where its columns are nearly parallel.
class Linearization {
 public:
  Linearization(const Residuals& residuals, const std::vector<double>& c);

  // NaN when the model or a derivative isn't finite there. The rest is of no use then.
  double squares() const { return mSquares; }

  // Moves `c` to the linear function's minimum, and says by how much the squares should shrink.
  double step(std::vector<double>& c) const;

  // For residuals of this variance.
  std::vector<double> covariance(double variance) const;

 private:
  // Directions with a smaller share of the largest singular value are rounding's.
  static constexpr double kSmallestShare = 1e-14;

  // The change of coefficient j along the i-th singular direction.
  double direction(size_t i, size_t j) const { return mVt[i][j] / mLengths[j]; }

  std::vector<double> mLengths;    // of the Jacobian's columns
  std::vector<double> mProjected;  // the residuals in the orthonormal basis of those
  alglib::real_1d_array mSingular;
  alglib::real_2d_array mU, mVt;
  double mSquares = NAN;
};

Linearization::Linearization(const Residuals& residuals, const std::vector<double>& c)
    : mLengths(c.size()), mProjected(c.size()) {
  // Modified Gram-Schmidt leaves a small triangle of the Jacobian's columns and the residuals, with
  // the same lengths and angles. Each block has the triangle of those before it on top.
  const size_t k = c.size(), top = k + 1, stride = top + kBlock;
  std::vector<double> columns(top * stride), triangle(top * top);
  residuals.forEachBlock(c.data(), &columns[top], stride, [&](size_t count) {
    const auto column = [&](size_t j) {
      return std::span(columns).subspan(j * stride, top + count);
    };
    for (size_t j = 0; j <= k; ++j) std::copy_n(&triangle[j * top], top, column(j).begin());
    for (size_t j = 0; j <= k; ++j) {
      const std::span<const double> axis = column(j);
      const double length = triangle[j * top + j] = std::sqrt(dot(axis, axis));
      for (size_t later = j + 1; later <= k; ++later) {
        const std::span<double> other = column(later);
        const double share = length > 0 ? dot(axis, other) / length : 0;
        const double factor = length > 0 ? share / length : 0;
        triangle[later * top + j] = share;
        for (size_t i = 0; i < other.size(); ++i) other[i] -= factor * axis[i];
      }
    }
  });

  const auto size = static_cast<alglib::ae_int_t>(k);
  alglib::real_2d_array unit;
  unit.setlength(size, size);
  for (size_t j = 0; j < k; ++j) {
    const auto column = std::span<const double>(triangle).subspan(j * top, top);
    const double length = std::sqrt(dot(column, column));
    if (!std::isfinite(length)) return;
    mLengths[j] = length > 0 ? length : 1;
    for (size_t i = 0; i < k; ++i) unit[i][j] = column[i] / mLengths[j];
  }
  if (!alglib::rmatrixsvd(unit, size, size, 2, 2, 0, mSingular, mU, mVt)) return;
  const auto projected = std::span<const double>(triangle).last(top);
  std::copy_n(projected.begin(), k, mProjected.begin());
  mSquares = dot(projected, projected);
}

double Linearization::step(std::vector<double>& c) const {
  double gain = 0;
  for (size_t i = 0; i < c.size() && mSingular[i] > kSmallestShare * mSingular[0]; ++i) {
    double share = 0;
    for (size_t j = 0; j < c.size(); ++j) share += mU[j][i] * mProjected[j];
    for (size_t j = 0; j < c.size(); ++j) c[j] -= share / mSingular[i] * direction(i, j);
    gain += share * share;
  }
  return gain;
}

std::vector<double> Linearization::covariance(double variance) const {
  const size_t k = mLengths.size();
  std::vector<double> result(k * k);
  for (size_t i = 0; i < k; ++i) {
    // What the points don't determine at all gets a huge uncertainty, but one that is a number.
    const double singular = std::max(mSingular[i], kSmallestShare * std::max(mSingular[0], 1.0));
    const double weight = variance / (singular * singular);
    for (size_t a = 0; a < k; ++a)
      for (size_t b = 0; b < k; ++b)
        result[a * k + b] += weight * direction(i, a) * direction(i, b);
  }
  return result;
}

}  // namespace

LeastSquares::LeastSquares(const Points& points)
    : mPoints(points), mState(std::make_unique<alglib::minlmstate>()) {}

LeastSquares::~LeastSquares() = default;

std::optional<double> LeastSquares::approach(const Model& model, int maxSteps, double best,
                                             std::vector<double>& c) try {
  const Residuals residuals{mPoints, model, c.size()};
  Descent descent(residuals, c);
  if (!descent.canRun()) return std::nullopt;
  const double n = static_cast<double>(residuals.size()), hopeless = 10 * best;
  descent.run(*mState, maxSteps, hopeless * hopeless * n);
  c = descent.best();
  return std::sqrt(descent.squares() / n);
} catch (const alglib::ap_error&) {
  return std::nullopt;
}

void LeastSquares::solve(const Model& linear, std::vector<double>& c) try {
  const Linearization here({mPoints, linear, c.size()}, c);
  if (std::isfinite(here.squares())) here.step(c);
} catch (const alglib::ap_error&) {
  // As for one that isn't finite.
}

std::optional<FitReport> LeastSquares::fit(const Model& model, int maxSteps,
                                           std::vector<double>& c) try {
  const Residuals residuals{mPoints, model, c.size()};
  Descent descent(residuals, c);
  if (!descent.canRun()) return std::nullopt;
  descent.run(*mState, maxSteps, INFINITY);

  // A few undamped steps while they help.
  constexpr int kMaxSettlingSteps = 8;
  constexpr double kSmallestGain = 1e-13;
  std::vector<double> fitted = descent.best();
  Linearization here(residuals, fitted);
  if (!std::isfinite(here.squares())) return std::nullopt;
  for (int step = 0; step < kMaxSettlingSteps; ++step) {
    std::vector<double> next = fitted;
    if (!(here.step(next) > kSmallestGain * here.squares())) break;
    Linearization there(residuals, next);
    if (!(there.squares() < here.squares())) break;
    fitted = std::move(next);
    here = std::move(there);
  }

  c = std::move(fitted);
  const size_t n = residuals.size(), k = c.size();
  const double variance = n > k ? here.squares() / static_cast<double>(n - k) : 0;
  return FitReport{std::sqrt(here.squares() / static_cast<double>(n)), here.covariance(variance)};
} catch (const alglib::ap_error&) {
  return std::nullopt;
}

}  // namespace qoranalysis
