#pragma once

#include <vector>

#include "analysis/points.h"

// Start values of the fits whose models have more than one minimum: a few guesses from the data, of
// which the fit tries each.
namespace qoranalysis {

using StartVectors = std::vector<std::vector<double>>;

// amplitude * sin(frequency * x + phase) + offset
struct Wave {
  double amplitude;
  double frequency;
  double phase;
  double offset;
};

// The wave that runs closest to the points, of those whose frequencies are at most half a cycle
// over the range of x apart, up to a cycle for two points. Its frequency is 0 when there is none.
Wave strongestWave(PointsView points);

StartVectors power_xtra(PointsView points);
StartVectors natural_exponent_xtra(PointsView points);
StartVectors base10_exponent_xtra(PointsView points);
StartVectors natural_log_xtra(PointsView points);
StartVectors base10_log_xtra(PointsView points);
StartVectors sine_xtra(PointsView points);
StartVectors cosine_xtra(PointsView points);
StartVectors normalized_gaussian_xtra(PointsView points);
StartVectors gaussian_xtra(PointsView points);
StartVectors damped_harmonic_xtra(PointsView points);

}  // namespace qoranalysis
