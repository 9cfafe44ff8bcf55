#include "analysis/least_squares.h"

#include <libalglib/linalg.h>
#include <libalglib/optimization.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace qoranalysis {

double FitReport::rmse(size_t points, size_t coefficients) const {
  const double n = static_cast<double>(points);
  return std::sqrt(rms * rms * n / (n - static_cast<double>(coefficients)));
}

namespace {

double dot(std::span<const double> a, std::span<const double> b) {
  return std::transform_reduce(a.begin(), a.end(), b.begin(), 0.0);
}

// The weighted distances of a model from the points.
struct Residuals {
  const Points& points;
  const Model& model;
  size_t coefficients;

  size_t size() const { return points.x.size(); }

  void fill(const double* c, ModelOutput out) const {
    model(c, points.x, out);
    for (size_t i = 0; i < size(); ++i) out.values[i] -= points.y[i];
    for (size_t i = 0; i < points.w.size(); ++i) {
      out.values[i] *= points.w[i];
      if (!out.gradients) continue;
      for (size_t j = 0; j < coefficients; ++j) out.gradients[i * out.stride + j] *= points.w[i];
    }
  }

  double squaresAt(const std::vector<double>& c) const {
    std::vector<double> values(size());
    fill(c.data(), {values.data()});
    return dot(values, values);
  }
};

// How far each coefficient has to move for the same effect on the model's values. Without it the
// fitter neither moves nor judges a coefficient that matters little beside another.
alglib::real_1d_array scalesAt(const Residuals& residuals, const std::vector<double>& c) {
  const size_t k = c.size();
  std::vector<double> values(residuals.size()), gradients(residuals.size() * k), squares(k);
  residuals.model(c.data(), residuals.points.x, {values.data(), gradients.data(), k});
  for (size_t at = 0; at < gradients.size(); at += k)
    for (size_t j = 0; j < k; ++j) squares[j] += gradients[at + j] * gradients[at + j];
  for (double& square : squares) {
    square = 1 / std::sqrt(square);
    if (!std::isfinite(square) || square == 0) square = 1;
  }
  alglib::real_1d_array scales;
  scales.setcontent(static_cast<alglib::ae_int_t>(k), squares.data());
  return scales;
}

// One run of the fitter.
struct Descent {
  const Residuals& residuals;
  alglib::minlmstate state;
  double lastSquares = NAN;
  int idleTrials = 0;

  // At the minimum the fitter would go on trying ever shorter steps, a dozen passes over all points
  // that change nothing. It is stopped when its trials differ by rounding alone.
  void tryOut(const double* c, std::span<double> values) {
    residuals.fill(c, {values.data()});
    const double squares = dot(values, values);
    idleTrials = std::fabs(squares - lastSquares) <= 1e-14 * squares ? idleTrials + 1 : 0;
    lastSquares = squares;
    if (idleTrials == 2) alglib::minlmrequesttermination(state);
  }
};

// Levenberg and Marquardt's damped steps. Throws alglib::ap_error.
bool descend(const Residuals& residuals, int maxSteps, std::vector<double>& c) {
  const auto k = static_cast<alglib::ae_int_t>(c.size());
  alglib::real_1d_array solution;
  solution.setcontent(k, c.data());
  Descent descent{residuals, {}};
  alglib::minlmstate& state = descent.state;
  alglib::minlmcreatevj(k, static_cast<alglib::ae_int_t>(residuals.size()), solution, state);
  alglib::minlmsetcond(state, 0, maxSteps);
  alglib::minlmsetscale(state, scalesAt(residuals, c));
  alglib::minlmoptimize(
      state,
      [](const alglib::real_1d_array& at, alglib::real_1d_array& values, void* context) {
        auto& run = *static_cast<Descent*>(context);
        run.tryOut(at.getcontent(), {values.getcontent(), run.residuals.size()});
      },
      [](const alglib::real_1d_array& at, alglib::real_1d_array& values,
         alglib::real_2d_array& jacobian, void* context) {
        const auto stride = static_cast<size_t>(jacobian.getstride());
        static_cast<Descent*>(context)->residuals.fill(at.getcontent(),
                                                       {values.getcontent(), jacobian[0], stride});
      },
      nullptr, &descent);
  alglib::minlmreport report;
  alglib::minlmresults(state, solution, report);

  const double* fitted = solution.getcontent();
  const auto isFinite = [](double value) { return std::isfinite(value); };
  if (report.terminationtype <= 0 || !std::all_of(fitted, fitted + k, isFinite)) return false;
  c.assign(fitted, fitted + k);
  return true;
}

// The residuals as a linear function of the coefficients around one set of them, through the
// singular values of the Jacobian with columns of length 1. The damped steps work with the
// Jacobian's square, which has lost half of the digits where its columns are nearly parallel.
class Linearization {
 public:
  // Throws alglib::ap_error when the model isn't finite there.
  Linearization(const Residuals& residuals, const std::vector<double>& c);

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
  double mSquares = 0;
};

Linearization::Linearization(const Residuals& residuals, const std::vector<double>& c)
    : mLengths(c.size()), mProjected(c.size()) {
  const size_t n = residuals.size(), k = c.size();
  // The Jacobian's columns, then the residuals as one more.
  std::vector<double> rows(n * k), columns(n * (k + 1));
  const auto column = [&](size_t j) { return std::span(columns).subspan(j * n, n); };
  residuals.fill(c.data(), {column(k).data(), rows.data(), k});
  mSquares = dot(column(k), column(k));
  for (size_t j = 0; j < k; ++j) {
    double largest = 0;
    for (size_t i = 0; i < n; ++i) largest = std::max(largest, std::fabs(rows[i * k + j]));
    if (!std::isnormal(largest)) largest = 1;
    // In two steps, or the squares of large derivatives would overflow.
    for (size_t i = 0; i < n; ++i) column(j)[i] = rows[i * k + j] / largest;
    const double length = std::max(std::sqrt(dot(column(j), column(j))), 1.0);
    for (double& value : column(j)) value /= length;
    mLengths[j] = largest * length;
  }

  // Modified Gram-Schmidt leaves a small triangle with the same singular values.
  const auto size = static_cast<alglib::ae_int_t>(k);
  alglib::real_2d_array triangle;
  triangle.setcontent(size, size, std::vector<double>(k * k).data());
  for (size_t j = 0; j < k; ++j) {
    const std::span<const double> axis = column(j);
    const double length = triangle[j][j] = std::sqrt(dot(axis, axis));
    if (!std::isfinite(length)) throw alglib::ap_error("the derivatives are not finite");
    for (size_t later = j + 1; later <= k && length > 0; ++later) {
      const std::span<double> other = column(later);
      const double share = dot(axis, other) / length, factor = share / length;
      (later < k ? triangle[j][later] : mProjected[j]) = share;
      for (size_t i = 0; i < n; ++i) other[i] -= factor * axis[i];
    }
  }
  if (!alglib::rmatrixsvd(triangle, size, size, 2, 2, 0, mSingular, mU, mVt))
    throw alglib::ap_error("no singular values");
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

// A few undamped steps while they help, and the report for where they end.
FitReport settle(const Residuals& residuals, std::vector<double>& c) {
  constexpr int kMaxSteps = 8;
  constexpr double kSmallestGain = 1e-13;
  std::optional<Linearization> here(std::in_place, residuals, c);
  for (int step = 0; step < kMaxSteps; ++step) {
    std::vector<double> next = c;
    if (!(here->step(next) > kSmallestGain * here->squares())) break;
    if (!(residuals.squaresAt(next) < here->squares())) break;
    c = std::move(next);
    here.emplace(residuals, c);
  }

  const size_t n = residuals.size(), k = c.size();
  FitReport report{std::sqrt(here->squares() / static_cast<double>(n)), {}, {}};
  report.covariance = here->covariance(n > k ? here->squares() / static_cast<double>(n - k) : 0);
  for (size_t j = 0; j < k; ++j)
    report.uncertainties.push_back(std::sqrt(report.covariance[j * k + j]));
  return report;
}

}  // namespace

std::optional<double> LeastSquares::approach(const Model& model, int maxSteps,
                                             std::vector<double>& c) const try {
  const Residuals residuals{mPoints, model, c.size()};
  if (!descend(residuals, maxSteps, c)) return std::nullopt;
  return std::sqrt(residuals.squaresAt(c) / static_cast<double>(residuals.size()));
} catch (const alglib::ap_error&) {
  return std::nullopt;
}

std::optional<FitReport> LeastSquares::fit(const Model& model, int maxSteps,
                                           std::vector<double>& c) const try {
  const Residuals residuals{mPoints, model, c.size()};
  std::vector<double> fitted = c;
  if (!descend(residuals, maxSteps, fitted)) return std::nullopt;
  FitReport report = settle(residuals, fitted);
  c = std::move(fitted);
  return report;
} catch (const alglib::ap_error&) {
  return std::nullopt;
}

}  // namespace qoranalysis
