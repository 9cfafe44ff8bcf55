#pragma once

#include <span>
#include <vector>

#include "analysis/qoranalysis.h"
#include "analysis/start_values.h"

// Fits the built-in models to measured points.
namespace qoranalysis {

struct CurveFit {
  int status = 0;
  double rmse = 0;
  std::vector<double> coefficients;
  std::vector<double> uncertainties;
};

// -1 for a type outside 1 to 20 and for a polynomial of degree 0 or less.
int get_lm_num_coefficients(QORAnalysis_FitType type, int degree);

// Fits the points that are finite and lie where the model has values. `w` is empty or holds
// reciprocal standard deviations; `guesses` is null or holds a start value for each coefficient, in
// the form in which the fit reports them. `parameter` is the model's given number: a polynomial's
// degree, the n of a power, or 1 for angles in radians and 0 for degrees.
CurveFit lm_curve_fit(QORAnalysis_FitType type, PointsView points, std::span<const double> w,
                      const double* guesses, double parameter);

}  // namespace qoranalysis
