#pragma once

#include "analysis/least_squares.h"

// The built-in models in the form in which they are fitted: angles in radians, and 0 where the
// model has no value. `given` is the number that is not fitted: a polynomial's degree, the n of a
// power.
namespace qoranalysis {

using ModelFunction = void (*)(const double* c, double given, std::span<const double> x,
                               ModelOutput out);

extern const ModelFunction kProportionalModel;        // A*x
extern const ModelFunction kLinearModel;              // m*x + b
extern const ModelFunction kQuadraticModel;           // A*x^2 + B*x + C
extern const ModelFunction kPolynomialModel;          // sum of c[i]*x^i
extern const ModelFunction kPowerModel;               // A*x^B
extern const ModelFunction kVariablePowerModel;       // A*x^n
extern const ModelFunction kInverseModel;             // A/x
extern const ModelFunction kInverseSquaredModel;      // A/x^2
extern const ModelFunction kNthInverseModel;          // A/x^n + B
extern const ModelFunction kNaturalExponentModel;     // A*exp(-C*x) + B
extern const ModelFunction kNaturalLogModel;          // A*ln(B*x)
extern const ModelFunction kBase10ExponentModel;      // A*10^(B*x) + C
extern const ModelFunction kBase10LogModel;           // A*log10(B*x)
extern const ModelFunction kSineModel;                // A*sin(B*x + C) + D
extern const ModelFunction kCosineModel;              // A*cos(B*x + C) + D
extern const ModelFunction kNormalizedGaussianModel;  // exp(-(x-M)^2/(2*S^2)) / (S*sqrt(2*pi))
extern const ModelFunction kGaussianModel;            // A*exp(-(x-B)^2/(2*C^2)) + D
extern const ModelFunction kDampedHarmonicModel;      // A*exp(-B*x)*sin(C*x + D) + E

// r*x within the range in which its exponential is a number: -90 to 90.
double get_exponent_arg(double r, double x);

}  // namespace qoranalysis
