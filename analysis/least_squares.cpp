#include "analysis/least_squares.h"

#include <libalglib/interpolation.h>

#include <algorithm>
#include <cmath>
#include <new>

namespace qoranalysis {

struct LeastSquares::Points {
  alglib::real_2d_array x;  // one column
  alglib::real_1d_array y;
  alglib::real_1d_array w;
};

double FitReport::rmse(size_t points, size_t coefficients) const {
  const double n = static_cast<double>(points);
  return std::sqrt(rms * rms * n / (n - static_cast<double>(coefficients)));
}

namespace {

// How far each coefficient has to move for the same effect on the model's values. Without it the
// fitter neither moves nor judges a coefficient that matters little beside another.
alglib::real_1d_array scalesAt(const alglib::real_2d_array& points, const Model& model,
                               const alglib::real_1d_array& c) {
  alglib::real_1d_array x, gradient, scales;
  x.setlength(1);
  gradient.setlength(c.length());
  std::vector<double> squares(static_cast<size_t>(c.length()));
  for (alglib::ae_int_t i = 0; i < points.rows(); ++i) {
    double value = 0;
    x[0] = points[i][0];
    model.gradient(c, x, value, gradient, model.context);
    for (size_t j = 0; j < squares.size(); ++j) squares[j] += gradient[j] * gradient[j];
  }
  for (double& square : squares) {
    square = 1 / std::sqrt(square);
    if (!std::isfinite(square) || square == 0) square = 1;
  }
  scales.setcontent(c.length(), squares.data());
  return scales;
}

}  // namespace

LeastSquares::LeastSquares(std::span<const double> x, std::span<const double> y,
                           std::span<const double> w) try {
  auto points = std::make_unique<Points>();
  const auto count = static_cast<alglib::ae_int_t>(x.size());
  points->x.setcontent(count, 1, x.data());
  points->y.setcontent(count, y.data());
  if (!w.empty()) points->w.setcontent(count, w.data());
  mPoints = std::move(points);
} catch (const alglib::ap_error&) {
  throw std::bad_alloc();
}

LeastSquares::~LeastSquares() = default;

bool LeastSquares::fit(const Model& model, int maxSteps, std::vector<double>& c,
                       FitReport& report) const {
  const auto count = static_cast<alglib::ae_int_t>(c.size());
  const bool weighted = mPoints->w.length() > 0;
  alglib::ae_int_t info = 0;
  alglib::real_1d_array solution;
  alglib::lsfitreport result;
  try {
    solution.setcontent(count, c.data());
    alglib::lsfitstate state;
    if (weighted)
      alglib::lsfitcreatewfg(mPoints->x, mPoints->y, mPoints->w, solution, true, state);
    else
      alglib::lsfitcreatefg(mPoints->x, mPoints->y, solution, true, state);
    alglib::lsfitsetcond(state, 0, maxSteps);
    alglib::lsfitsetscale(state, scalesAt(mPoints->x, model, solution));
    alglib::lsfitfit(state, model.value, model.gradient, nullptr, model.context);
    alglib::lsfitresults(state, info, solution, result);
  } catch (const alglib::ap_error&) {
    return false;
  }
  // A fit that failed reports an error of 0 and no coefficients.
  if (info <= 0 || solution.length() != count) return false;
  const double* fitted = solution.getcontent();
  if (!std::all_of(fitted, fitted + count, [](double value) { return std::isfinite(value); }))
    return false;

  c.assign(fitted, fitted + count);
  report.rms = weighted ? result.wrmserror : result.rmserror;
  report.uncertainties.assign(result.errpar.getcontent(), result.errpar.getcontent() + count);
  report.covariance.clear();
  for (alglib::ae_int_t i = 0; i < count; ++i)
    report.covariance.insert(report.covariance.end(), result.covpar[i], result.covpar[i] + count);
  return true;
}

}  // namespace qoranalysis
