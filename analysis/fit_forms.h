#pragma once

#include "analysis/least_squares.h"

// Some models are fitted in another form than the one in which their coefficients are reported:
// with angles in radians, as a plain cosine, on x counted from the smallest one. These functions
// change a coefficient vector in place, and its uncertainties when there is a report. `radians` is
// 1 or 0, for degrees.
namespace qoranalysis {

// Start values as a user gives them, into the fitted form.
void sine_prefit(double radians, std::vector<double>& c);
void cosine_squared_prefit(double radians, std::vector<double>& c);
void damped_harmonic_prefit(double radians, std::vector<double>& c);
void inverse_exponent_prefit(double, std::vector<double>& c);

// Fitted coefficients into the reported form: positive amplitudes and frequencies, phases within
// one period.
void sine_cleanup(double radians, std::vector<double>& c, FitReport* report);
void cosine_cleanup(double radians, std::vector<double>& c, FitReport* report);
void cosine_squared_cleanup(double radians, std::vector<double>& c, FitReport* report);
void damped_harmonic_cleanup(double radians, std::vector<double>& c, FitReport* report);
void inverse_exponent_cleanup(double, std::vector<double>& c, FitReport* report);

// Coefficients fitted on x - origin into those for x.
void move_quadratic(double origin, std::vector<double>& c, FitReport* report);
void move_polynomial(double origin, std::vector<double>& c, FitReport* report);
void move_natural_exponent(double origin, std::vector<double>& c, FitReport* report);
void move_base10_exponent(double origin, std::vector<double>& c, FitReport* report);
void move_sine(double origin, std::vector<double>& c, FitReport* report);
void move_damped_harmonic(double origin, std::vector<double>& c, FitReport* report);

}  // namespace qoranalysis
