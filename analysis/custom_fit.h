#pragma once

#include <span>
#include <vector>

#include "analysis/curve_fit.h"
#include "analysis/least_squares.h"
#include "analysis/points.h"

namespace qoranalysis {

// Fits a model of which nothing is known: short runs on a sample of the points, from `start` and
// from vectors all over the range of the data, find where the long run on all points begins.
CurveFit custom_fit_fit(PointsView points, std::span<const double> w,
                        const std::vector<double>& start, const Model& model);

}  // namespace qoranalysis
