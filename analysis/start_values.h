#pragma once

#include <vector>

#include "analysis/points.h"

// Start values of the fits whose models have more than one minimum: a few guesses from the data, of
// which the fit tries each.
namespace qoranalysis {

using StartVectors = std::vector<std::vector<double>>;

// At most 100 points, spread over all but at uneven distances: to an even sample, a sine and its
// much faster aliases are the same.
Points sample(const Points& all);

// amplitude * sin(frequency * x + phase) + offset
struct Wave {
  double amplitude;
  double frequency;
  double phase;
  double offset;
};

// The wave that runs closest to the points, of those whose frequencies are at most a quarter of a
// cycle over the range of x apart, up to a cycle for two points. Its frequency is 0 when there is
// none.
Wave strongestWave(const Points& points);

StartVectors power_xtra(const Points& points);
StartVectors natural_exponent_xtra(const Points& points);
StartVectors base10_exponent_xtra(const Points& points);
StartVectors natural_log_xtra(const Points& points);
StartVectors base10_log_xtra(const Points& points);
StartVectors sine_xtra(const Points& points);
StartVectors cosine_xtra(const Points& points);
StartVectors normalized_gaussian_xtra(const Points& points);
StartVectors gaussian_xtra(const Points& points);
StartVectors damped_harmonic_xtra(const Points& points);

}  // namespace qoranalysis
