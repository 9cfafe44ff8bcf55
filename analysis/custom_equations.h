#pragma once

#include <string>

#include "analysis/curve_fit.h"

// Typed equations and their fit. The flat functions of qoranalysis.h cut texts to their callers'
// room; these give them whole.
namespace qoranalysis {

// 0 for a bad handle.
size_t getCustomNumCoefficients(size_t handle);

// The name by which a coefficient is shown: its own, unless that is the variable's. The handle and
// the index are valid.
std::string coefficientName(size_t handle, std::string_view variableText, size_t index);

// The equation as it was understood. The handle is valid.
std::string prettyEquation(size_t handle, std::string_view variableText, bool compact);

// Answers status 11 for a bad handle. `guesses` is null or holds a start value for each
// coefficient.
CurveFit fitEquation(PointsView points, std::span<const double> w, const double* guesses,
                     size_t handle, bool useRadians);

}  // namespace qoranalysis
