#pragma once

#include <memory>
#include <span>
#include <vector>

namespace alglib {
class real_1d_array;
}

// The one place that runs the non-linear least-squares fitter.
namespace qoranalysis {

// The fitter's two callbacks: a model's value, and its value with the derivatives by coefficient,
// at x[0]. They are called for every point of every step, so a model implements them directly.
using ValueCallback = void (*)(const alglib::real_1d_array& c, const alglib::real_1d_array& x,
                               double& value, void* context);
using GradientCallback = void (*)(const alglib::real_1d_array& c, const alglib::real_1d_array& x,
                                  double& value, alglib::real_1d_array& gradient, void* context);

struct Model {
  ValueCallback value;
  GradientCallback gradient;
  void* context;
};

struct FitReport {
  double rms;  // weighted when the points are
  std::vector<double> uncertainties;
  std::vector<double> covariance;  // k rows of k

  // The standard error: `rms` with the coefficients taken off the number of points. Not a number
  // when there are no more points than coefficients.
  double rmse(size_t points, size_t coefficients) const;
};

// A set of points to fit one model to, as often as needed.
class LeastSquares {
 public:
  // All values are finite. `w` is empty for equal weights.
  LeastSquares(std::span<const double> x, std::span<const double> y, std::span<const double> w);
  ~LeastSquares();

  // Runs from the coefficients `c` and leaves the fitted ones there. Running out of steps is a
  // success. False, with `c` untouched, when the fitter gives up: the start isn't finite, or the
  // model becomes infinite on the way.
  bool fit(const Model& model, int maxSteps, std::vector<double>& c, FitReport& report) const;

 private:
  struct Points;
  std::unique_ptr<const Points> mPoints;
};

}  // namespace qoranalysis
