#pragma once

#include <functional>
#include <span>
#include <vector>

#include "analysis/curve_fit.h"
#include "analysis/least_squares.h"
#include "analysis/points.h"

namespace qoranalysis {

// Fits a model with k coefficients of which nothing is known: short runs on a sample of the points,
// from vectors all over the range of the data, find where the long run on all points begins.
// `guesses` is null or holds k start values. They get a long run of their own, and the search has
// to beat it. `fullTurn` is the angle of a whole cycle, in the model's unit.
CurveFit custom_fit_fit(PointsView points, std::span<const double> w, const double* guesses,
                        size_t k, const Model& model, double fullTurn);

// At most 100 points, spread over all but at uneven distances: to an even sample, a sine and its
// much faster aliases are the same.
Points sample(const Points& all);

// Calls `tryStart` with every start vector of the search and its number of steps, one at a time:
// there can be thousands. `given` is the first.
void forEachStart(const std::vector<double>& given, const Points& points,
                  const std::function<void(std::vector<double>& start, int maxSteps)>& tryStart);

}  // namespace qoranalysis
