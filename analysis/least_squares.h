#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "analysis/points.h"

namespace alglib {
class minlmstate;
}

// The one place that runs the non-linear least-squares fitter.
namespace qoranalysis {

// Where a model puts what it works out for a run of points.
struct ModelOutput {
  double* values;
  // Null when only values are wanted. The derivatives by coefficient j begin at
  // gradients[j * stride].
  double* gradients = nullptr;
  size_t stride = 0;
};

// Works a model with the coefficients `c` out at every x.
using Model = std::function<void(const double* c, std::span<const double> x, ModelOutput out)>;

struct FitReport {
  double rms;                      // weighted when the points are
  std::vector<double> covariance;  // of the coefficients: k rows of k

  // A standard deviation for each coefficient.
  std::vector<double> uncertainties() const;

  // The standard error: `rms` with the coefficients taken off the number of points. Not a number
  // when there are no more points than coefficients.
  double rmse(size_t points, size_t coefficients) const;
};

// A set of points to fit models to, as often as needed.
//
// Both fits start from the coefficients `c` and leave the fitted ones there. Running out of steps
// is a success. They give nothing, with `c` untouched, when the fitter gives up: the start isn't
// finite.
class LeastSquares {
 public:
  // All values are finite, and the points outlive this object.
  explicit LeastSquares(const Points& points);
  ~LeastSquares();

  // For comparing start vectors: gives the root mean square of the weighted residuals. `best` is
  // the smallest one so far, or infinite: a start that is still far from it after a few steps is
  // given up.
  std::optional<double> approach(const Model& model, int maxSteps, double best,
                                 std::vector<double>& c);

  // For a model that is a linear function of `c`: moves `c` to the minimum at once. Does nothing
  // where the model isn't finite.
  void solve(const Model& linear, std::vector<double>& c);

  // Approaches, then settles on the minimum also where coefficients can nearly stand in for each
  // other, and says how well the points determine them. Needs as many points as coefficients.
  std::optional<FitReport> fit(const Model& model, int maxSteps, std::vector<double>& c);

 private:
  const Points& mPoints;
  std::unique_ptr<alglib::minlmstate> mState;  // the fitter's memory
};

}  // namespace qoranalysis
