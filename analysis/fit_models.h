#pragma once

#include "analysis/least_squares.h"

// The built-in models in the form in which they are fitted: angles in radians, and 0 where the
// model has no value. The context of each is the number that is given, not fitted: a polynomial's
// degree, the n of a power.
namespace qoranalysis {

struct ModelFunctions {
  ValueCallback value = nullptr;
  GradientCallback gradient = nullptr;
};

extern const ModelFunctions kProportionalModel;        // A*x
extern const ModelFunctions kLinearModel;              // m*x + b
extern const ModelFunctions kQuadraticModel;           // A*x^2 + B*x + C
extern const ModelFunctions kPolynomialModel;          // sum of c[i]*x^i
extern const ModelFunctions kPowerModel;               // A*x^B
extern const ModelFunctions kVariablePowerModel;       // A*x^n
extern const ModelFunctions kInverseModel;             // A/x
extern const ModelFunctions kInverseSquaredModel;      // A/x^2
extern const ModelFunctions kNthInverseModel;          // A/x^n + B
extern const ModelFunctions kNaturalExponentModel;     // A*exp(-C*x) + B
extern const ModelFunctions kNaturalLogModel;          // A*ln(B*x)
extern const ModelFunctions kBase10ExponentModel;      // A*10^(B*x) + C
extern const ModelFunctions kBase10LogModel;           // A*log10(B*x)
extern const ModelFunctions kSineModel;                // A*sin(B*x + C) + D
extern const ModelFunctions kCosineModel;              // A*cos(B*x + C) + D
extern const ModelFunctions kNormalizedGaussianModel;  // exp(-(x-M)^2/(2*S^2)) / (S*sqrt(2*pi))
extern const ModelFunctions kGaussianModel;            // A*exp(-(x-B)^2/(2*C^2)) + D
extern const ModelFunctions kDampedHarmonicModel;      // A*exp(-B*x)*sin(C*x + D) + E

// r*x within the range in which its exponential is a number: -90 to 90.
double get_exponent_arg(double r, double x);

}  // namespace qoranalysis
