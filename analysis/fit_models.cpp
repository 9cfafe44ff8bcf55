/*
 * Computes the built-in models and their derivatives for a run of points, as a least-squares
 * fitter needs them. Each struct holds one formula in two versions: value() alone, and at() with
 * the derivative by each coefficient. evaluate() runs one of the two over the points, and the
 * constants at the end hand out one evaluate() per formula as a plain function pointer. Where a
 * formula has no value, the derivatives are 0 as well, so such a point adds a fixed residual but
 * pulls at no coefficient.
 */
#include "analysis/fit_models.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "analysis/numeric.h"

namespace qoranalysis {
namespace {

constexpr double kLn10 = std::numbers::ln10;

bool isWhole(double value) {
  return value == std::floor(value);
}

// The derivatives at one point, each in the column of its coefficient.
struct Gradient {
  // evaluate() points this at its point's entry in the first column. With a stride of 128,
  // coefficient 2 of point 5 is gradients[5 + 2 * 128].
  double* first;
  size_t stride;
  double& operator[](size_t j) const { return first[j * stride]; }
};

// Each model has its value and, in `at`, its value and gradient. `p` is the given number.

struct Proportional {
  static double value(const double* c, double x, double) { return c[0] * x; }
  static double at(const double* c, double x, double, Gradient gradient) {
    gradient[0] = x;
    return c[0] * x;
  }
};

struct Linear {
  static double value(const double* c, double x, double) { return c[0] * x + c[1]; }
  static double at(const double* c, double x, double p, Gradient gradient) {
    gradient[0] = x;
    gradient[1] = 1;
    return value(c, x, p);
  }
};

struct Quadratic {
  static double value(const double* c, double x, double) { return (c[0] * x + c[1]) * x + c[2]; }
  static double at(const double* c, double x, double p, Gradient gradient) {
    gradient[0] = x * x;
    gradient[1] = x;
    gradient[2] = 1;
    return value(c, x, p);
  }
};

// Coefficients rise with the power here, c[0] being the constant, while Quadratic starts with the
// highest power. Degree n reads n + 1 of them.
struct Polynomial {
  static double value(const double* c, double x, double degree) {
    double sum = 0;
    // Works from the highest power down: 1 + 2x + 3x^2 at x = 2 runs 3, 3*2 + 2 = 8, 8*2 + 1 = 17.
    for (int i = static_cast<int>(degree); i >= 0; --i) sum = sum * x + c[i];
    return sum;
  }
  static double at(const double* c, double x, double degree, Gradient gradient) {
    double power = 1;
    for (size_t i = 0; i <= static_cast<size_t>(degree); ++i, power *= x) gradient[i] = power;
    return value(c, x, degree);
  }
};

struct Power {
  // Zero is left out whatever the exponent, since the logarithm in the gradient and negative
  // powers have no value there. While a fit moves the exponent between whole numbers, points with
  // negative x count as 0.
  static bool hasValue(double x, double exponent) { return x > 0 || (x < 0 && isWhole(exponent)); }
  static double value(const double* c, double x, double) {
    return hasValue(x, c[1]) ? c[0] * std::pow(x, c[1]) : 0;
  }
  static double at(const double* c, double x, double, Gradient gradient) {
    if (!hasValue(x, c[1])) return gradient[0] = gradient[1] = 0;
    gradient[0] = std::pow(x, c[1]);
    // For negative x this derivative would need the logarithm of a negative number, so those
    // points act on c[0] alone.
    gradient[1] = x > 0 ? c[0] * std::log(x) * gradient[0] : 0;
    return c[0] * gradient[0];
  }
};

struct VariablePower {
  static double power(double x, double exponent) {
    return Power::hasValue(x, exponent) ? std::pow(x, exponent) : 0;
  }
  static double value(const double* c, double x, double exponent) {
    return c[0] * power(x, exponent);
  }
  static double at(const double* c, double x, double exponent, Gradient gradient) {
    gradient[0] = power(x, exponent);
    return c[0] * gradient[0];
  }
};

struct Inverse {
  static double value(const double* c, double x, double) { return x == 0 ? 0 : c[0] / x; }
  static double at(const double* c, double x, double p, Gradient gradient) {
    gradient[0] = x == 0 ? 0 : 1 / x;
    return value(c, x, p);
  }
};

struct InverseSquared {
  // The square is tested, not x, because it can underflow to 0 when x doesn't, as at x = 1e-200.
  static double value(const double* c, double x, double) { return x * x == 0 ? 0 : c[0] / (x * x); }
  static double at(const double* c, double x, double p, Gradient gradient) {
    gradient[0] = x * x == 0 ? 0 : 1 / (x * x);
    return value(c, x, p);
  }
};

struct NthInverse {
  // Covers NaN from a negative x with a fractional exponent, 0 or infinity from x = 0, and powers
  // that underflow or overflow.
  static bool hasValue(double power) { return std::isfinite(power) && power != 0; }
  static double value(const double* c, double x, double exponent) {
    const double power = std::pow(x, exponent);
    return hasValue(power) ? c[0] / power + c[1] : 0;
  }
  static double at(const double* c, double x, double exponent, Gradient gradient) {
    const double power = std::pow(x, exponent);
    if (!hasValue(power)) return gradient[0] = gradient[1] = 0;
    gradient[0] = 1 / power;
    gradient[1] = 1;
    return c[0] / power + c[1];
  }
};

// The constant stands at c[1] and the rate at c[2], unlike in Base10Exponent;
// move_natural_exponent() relies on this order.
struct NaturalExponent {
  static double value(const double* c, double x, double) {
    return c[0] * std::exp(-get_exponent_arg(c[2], x)) + c[1];
  }
  static double at(const double* c, double x, double, Gradient gradient) {
    const double decay = std::exp(-get_exponent_arg(c[2], x));
    gradient[0] = decay;
    gradient[1] = 1;
    gradient[2] = -c[0] * x * decay;
    return c[0] * decay + c[1];
  }
};

struct Base10Exponent {
  static double value(const double* c, double x, double) {
    return c[0] * std::pow(10, get_exponent_arg(c[1], x)) + c[2];
  }
  static double at(const double* c, double x, double, Gradient gradient) {
    const double power = std::pow(10, get_exponent_arg(c[1], x));
    gradient[0] = power;
    // 10^(Bx) is exp(Bx * ln 10), hence the last factor.
    gradient[1] = c[0] * power * x * kLn10;
    gradient[2] = 1;
    return c[0] * power + c[2];
  }
};

// The sign of the product decides, so a negative c[1] can describe points with negative x.
struct NaturalLog {
  static double value(const double* c, double x, double) {
    return c[1] * x > 0 ? c[0] * std::log(c[1] * x) : 0;
  }
  static double at(const double* c, double x, double, Gradient gradient) {
    // The negated test also stops NaN. Past it c[1] can't be 0, which the division below needs.
    if (!(c[1] * x > 0)) return gradient[0] = gradient[1] = 0;
    gradient[0] = std::log(c[1] * x);
    gradient[1] = c[0] / c[1];
    return c[0] * gradient[0];
  }
};

struct Base10Log {
  static double value(const double* c, double x, double) {
    return c[1] * x > 0 ? c[0] * std::log10(c[1] * x) : 0;
  }
  static double at(const double* c, double x, double, Gradient gradient) {
    if (!(c[1] * x > 0)) return gradient[0] = gradient[1] = 0;
    gradient[0] = std::log10(c[1] * x);
    gradient[1] = c[0] / c[1] / kLn10;
    return c[0] * gradient[0];
  }
};

struct Sine {
  static double value(const double* c, double x, double) {
    return c[0] * std::sin(c[1] * x + c[2]) + c[3];
  }
  static double at(const double* c, double x, double, Gradient gradient) {
    const double angle = c[1] * x + c[2], sine = std::sin(angle), cosine = std::cos(angle);
    gradient[0] = sine;
    // One unit of frequency turns the angle by x, so this is the phase's derivative times x.
    gradient[1] = c[0] * x * cosine;
    gradient[2] = c[0] * cosine;
    gradient[3] = 1;
    return c[0] * sine + c[3];
  }
};

struct Cosine {
  static double value(const double* c, double x, double) {
    return c[0] * std::cos(c[1] * x + c[2]) + c[3];
  }
  static double at(const double* c, double x, double, Gradient gradient) {
    const double angle = c[1] * x + c[2], sine = std::sin(angle), cosine = std::cos(angle);
    gradient[0] = cosine;
    gradient[1] = -c[0] * x * sine;
    gradient[2] = -c[0] * sine;
    gradient[3] = 1;
    return c[0] * cosine + c[3];
  }
};

struct NormalizedGaussian {
  static double value(const double* c, double x, double) {
    if (c[0] == 0) return 0;
    const double distance = (x - c[1]) / c[0];
    // The limit of -90 is reached about 13.4 widths from the centre; farther out the height stays
    // tiny instead of falling to 0. A negative c[0] makes the height negative.
    return std::exp(std::max(-distance * distance / 2, -90.0)) / (c[0] * kSqrt2Pi);
  }
  static double at(const double* c, double x, double p, Gradient gradient) {
    if (c[0] == 0) return gradient[0] = gradient[1] = 0;
    const double height = value(c, x, p), distance = (x - c[1]) / c[0];
    // Changes sign one width from the centre: with S = 2 and x - M = 2 the distance is 1 and the
    // derivative 0.
    gradient[0] = height * (distance * distance - 1) / c[0];
    gradient[1] = height * distance / c[0];
    return height;
  }
};

struct Gaussian {
  static double value(const double* c, double x, double) {
    if (c[2] == 0) return 0;
    const double distance = (x - c[1]) / c[2];
    return c[0] * std::exp(-distance * distance / 2) + c[3];
  }
  static double at(const double* c, double x, double, Gradient gradient) {
    if (c[2] == 0) return gradient[0] = gradient[1] = gradient[2] = gradient[3] = 0;
    const double distance = (x - c[1]) / c[2], bell = std::exp(-distance * distance / 2);
    gradient[0] = bell;
    gradient[1] = c[0] * bell * distance / c[2];
    // This is A * bell * distance^2 / C, which is the centre's derivative times the distance.
    gradient[2] = gradient[1] * distance;
    gradient[3] = 1;
    return c[0] * bell + c[3];
  }
};

struct DampedHarmonic {
  static double value(const double* c, double x, double) {
    return c[0] * std::exp(-get_exponent_arg(c[1], x)) * std::sin(c[2] * x + c[3]) + c[4];
  }
  static double at(const double* c, double x, double, Gradient gradient) {
    const double decay = std::exp(-get_exponent_arg(c[1], x));
    const double angle = c[2] * x + c[3];
    // The decay goes into both products because the first four derivatives all carry it.
    const double sine = decay * std::sin(angle), cosine = decay * std::cos(angle);
    gradient[0] = sine;
    gradient[1] = -x * c[0] * sine;
    gradient[2] = c[0] * x * cosine;
    gradient[3] = c[0] * cosine;
    gradient[4] = 1;
    return c[0] * sine + c[4];
  }
};

// With the formula as a template argument, the pointer is followed once per run of points and not
// once per point.
template <class Form>
void evaluate(const double* c, double given, std::span<const double> x, ModelOutput out) {
  // Null gradients ask for values alone; the stride isn't read then.
  if (!out.gradients) {
    for (size_t i = 0; i < x.size(); ++i) out.values[i] = Form::value(c, x[i], given);
    return;
  }
  for (size_t i = 0; i < x.size(); ++i)
    out.values[i] = Form::at(c, x[i], given, {out.gradients + i, out.stride});
}

}  // namespace

// The header's extern declarations give these constants external linkage. constinit demands that
// they are set at compile time, so static objects in other files can read them whatever the order
// of initialization.
constinit const ModelFunction kProportionalModel = evaluate<Proportional>;
constinit const ModelFunction kLinearModel = evaluate<Linear>;
constinit const ModelFunction kQuadraticModel = evaluate<Quadratic>;
constinit const ModelFunction kPolynomialModel = evaluate<Polynomial>;
constinit const ModelFunction kPowerModel = evaluate<Power>;
constinit const ModelFunction kVariablePowerModel = evaluate<VariablePower>;
constinit const ModelFunction kInverseModel = evaluate<Inverse>;
constinit const ModelFunction kInverseSquaredModel = evaluate<InverseSquared>;
constinit const ModelFunction kNthInverseModel = evaluate<NthInverse>;
constinit const ModelFunction kNaturalExponentModel = evaluate<NaturalExponent>;
constinit const ModelFunction kNaturalLogModel = evaluate<NaturalLog>;
constinit const ModelFunction kBase10ExponentModel = evaluate<Base10Exponent>;
constinit const ModelFunction kBase10LogModel = evaluate<Base10Log>;
constinit const ModelFunction kSineModel = evaluate<Sine>;
constinit const ModelFunction kCosineModel = evaluate<Cosine>;
constinit const ModelFunction kNormalizedGaussianModel = evaluate<NormalizedGaussian>;
constinit const ModelFunction kGaussianModel = evaluate<Gaussian>;
constinit const ModelFunction kDampedHarmonicModel = evaluate<DampedHarmonic>;

// The limits keep both exp() and pow(10, ...) finite: r = 2 and x = 50 give 90, not 100. NaN fails
// both comparisons and passes through.
double get_exponent_arg(double r, double x) {
  const double argument = r * x;
  return argument > 90 ? 90 : argument < -90 ? -90 : argument;
}

}  // namespace qoranalysis
