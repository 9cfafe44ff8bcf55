#pragma once

#include <vector>

#include "analysis/points.h"

// Start values of the fits whose models have more than one minimum: a few guesses from the data, of
// which the fit tries each.
namespace qoranalysis {

using StartVectors = std::vector<std::vector<double>>;

StartVectors power_xtra(PointsView points);
StartVectors natural_exponent_xtra(PointsView points);
StartVectors base10_exponent_xtra(PointsView points);
StartVectors natural_log_xtra(PointsView points);
StartVectors base10_log_xtra(PointsView points);
StartVectors sine_cosine_xtra(PointsView points);
StartVectors normalized_gaussian_xtra(PointsView points);
StartVectors gaussian_xtra(PointsView points);
StartVectors damped_harmonic_xtra(PointsView points);

}  // namespace qoranalysis
