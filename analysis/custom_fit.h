#pragma once

#include <functional>
#include <span>
#include <vector>

#include "analysis/curve_fit.h"
#include "analysis/least_squares.h"
#include "analysis/points.h"

namespace qoranalysis {

struct TypedModel {
  Model model;
  size_t coefficients;
  std::vector<size_t> linear;  // those that follow from the others: see Program
  double fullTurn;             // the angle of a whole cycle, in the model's unit
};

// Fits a model of whose coefficients nothing is known: short runs on a sample of the points, from
// vectors all over the range of the data, find where the long run on all points begins. `guesses`
// is null or holds a start value for each. They get a long run of their own, and the search has to
// beat it.
CurveFit custom_fit_fit(PointsView points, std::span<const double> w, const double* guesses,
                        const TypedModel& typed);

// Calls `tryStart` with start vectors and their numbers of steps, one at a time: there can be
// thousands. `given` is the first. `searched` are the coefficients that matter.
void forEachStart(const std::vector<double>& given, const std::vector<size_t>& searched,
                  const Points& points,
                  const std::function<void(std::vector<double>& start, int maxSteps)>& tryStart);

}  // namespace qoranalysis
