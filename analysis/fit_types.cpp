/*
 * Implements the library's public functions: the text of an equation, the fit of one to points,
 * and its value at one x. QORAnalysis_fit sends a line to fitLine() and the other types to
 * fitCurve(), which passes custom equations on by handle and built-in models by type. Both fill in
 * a result only after success, so a failed fit shows in its status and in an rmse of NAN. The eval
 * functions take coefficients in the reported form and share no state. Several of them return NAN
 * where the fitted models use 0.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <string>
#include <string_view>

#include "analysis/curve_fit.h"
#include "analysis/custom_equations.h"
#include "analysis/fit_models.h"
#include "analysis/numeric.h"
#include "analysis/qoranalysis.h"

using qoranalysis::CurveFit;
using qoranalysis::get_exponent_arg;

namespace {

// Indexed by fit type; the polynomial's depends on its degree.
constexpr std::array<std::string_view, 21> equationTexts{
    "",
    "Ax",
    "mx+b",
    "Ax^2+Bx+C",
    "",
    "Ax^B",
    "Ax^n",
    "A/x",
    "A/x^2",
    "A/x^n+B",
    "A*exp(-Cx)+B",
    "A*ln(Bx)",
    "A*10^Bx+C",
    "A*log(Bx)",
    "A*sin(Bx+C)+D",
    "A*cos(Bx+C)^2+D",
    "1/(sqrt(2*PI)*S)*exp(-(x-M)^2/(2*S^2))",
    "A*exp(-(x-B)^2/(2*C^2))+D",
    "A*cos(Bx+C)+D",
    "A*(1-exp(-Cx))+B",
    "A*exp(-Bx)*sin(Cx+D)+E",
};

std::string polynomialText(double degree) {
  // The negated test refuses NaN too. The limit of 10 ends the letters at K; degree 3 gives
  // "A+Bx+Cx^2+Dx^3".
  if (!(degree >= 1 && degree <= 10) || degree != std::floor(degree)) return {};
  std::string text = "A+Bx";
  for (int k = 2; k <= static_cast<int>(degree); ++k) {
    text += '+';
    text += static_cast<char>('A' + k);
    text += "x^" + std::to_string(k);
  }
  return text;
}

// Replaces each x but the one in "exp".
std::string withVariable(std::string_view text, std::string_view name) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    // With the name t, "A*exp(-Cx)+B" becomes "A*exp(-Ct)+B". A variable directly behind an e
    // would be missed, so no equation text may have one there.
    if (text[i] == 'x' && !(i > 0 && text[i - 1] == 'e'))
      result += name;
    else
      result += text[i];
  }
  return result;
}

// The number that the fit of a built-in model is given.
double parameterOf(const QORAnalysis_FitInput& input) {
  switch (input.type) {
    case QORANALYSIS_FIT_POLYNOMIAL:
      return input.degree;
    case QORANALYSIS_FIT_VARIABLE_POWER:
    case QORANALYSIS_FIT_NTH_INVERSE:
      return input.exponent;
    case QORANALYSIS_FIT_SINE:
    case QORANALYSIS_FIT_COSINE_SQUARED:
    case QORANALYSIS_FIT_COSINE:
    case QORANALYSIS_FIT_DAMPED_HARMONIC:
      // The angle unit travels as the one given number, in the same 1 or 0 that fit_forms takes as
      // `radians`.
      return input.useRadians ? 1 : 0;
    default:
      return 0;
  }
}

void fitLine(const QORAnalysis_FitInput& input, QORAnalysis_FitResult& result) {
  const qoranalysis::LineFit line =
      qoranalysis::linear_fit(input.x, input.y, input.weights, input.count);
  result.status = line.status;
  // The squares of values beyond 1e154 are no numbers any more.
  if (!std::isfinite(line.slope) || !std::isfinite(line.intercept))
    result.status = QORANALYSIS_ERR_EXCEPTION;
  // Leaves the NAN and the zeros that QORAnalysis_fit put into the result.
  if (result.status != 0) return;
  result.rmse = line.rmse;
  result.coefficients[0] = line.slope;
  result.coefficients[1] = line.intercept;
  result.uncertainties[0] = line.slopeUncertainty;
  result.uncertainties[1] = line.interceptUncertainty;
  result.minX = line.minX;
  result.minY = line.minY;
  result.maxX = line.maxX;
  result.maxY = line.maxY;
  result.correlation = line.correlation;
}

// Null also when one of them is no number, as from a field that was left empty: no fit could begin.
const double* startValuesOf(const QORAnalysis_FitInput& input) {
  const int64_t count =
      QORAnalysis_getNumCoefficients(input.type, input.degree, input.handle, false);
  const auto isNumber = [](double value) { return std::isfinite(value); };
  // Null guesses are caught before anything is read. A negative count is taken as 0, since the
  // range would otherwise end before it begins.
  const bool areNumbers =
      input.guesses &&
      std::all_of(input.guesses, input.guesses + std::max<int64_t>(count, 0), isNumber);
  return areNumbers ? input.guesses : nullptr;
}

void fitCurve(const QORAnalysis_FitInput& input, QORAnalysis_FitResult& result) {
  const double* guesses = startValuesOf(input);
  const qoranalysis::PointsView points{{input.x, input.count}, {input.y, input.count}};
  // Without weights the span is empty, so its length never promises values behind a null pointer.
  const std::span<const double> weights(input.weights, input.weights ? input.count : 0);
  const CurveFit fit =
      input.type == QORANALYSIS_FIT_CUSTOM
          ? qoranalysis::fitEquation(points, weights, guesses, input.handle, input.useRadians)
          : qoranalysis::lm_curve_fit(input.type, points, weights, guesses, parameterOf(input));
  result.status = fit.status;
  if (fit.status != 0) return;
  result.rmse = fit.rmse;
  // The copies go by the fit's own number of coefficients, so the result's arrays need room for
  // the largest model.
  std::copy(fit.coefficients.begin(), fit.coefficients.end(), result.coefficients);
  std::copy(fit.uncertainties.begin(), fit.uncertainties.end(), result.uncertainties);
}

// Converts the whole argument, since frequency and phase are both in the chosen unit: with r = 0,
// 90 becomes pi/2.
double angle(int r, double argument) {
  return r ? argument : argument * qoranalysis::kRadiansPerDegree;
}

}  // namespace

int QORAnalysis_get_version_major() {
  return 3;
}
int QORAnalysis_get_version_minor() {
  return 0;
}
int QORAnalysis_get_version_minor_minor() {
  return 3;
}

int QORAnalysis_getEquationString(QORAnalysis_FitType type, const char* variableName, char* out,
                                  double degree) {
  // Stays empty for a type outside the table or a refused degree. Then `out` gets just the
  // terminator and the status is an error.
  std::string text;
  if (type == QORANALYSIS_FIT_POLYNOMIAL)
    text = polynomialText(degree);
  else if (type > 0 && static_cast<size_t>(type) < equationTexts.size())
    text = equationTexts[static_cast<size_t>(type)];
  text = withVariable(text, variableName);
  // `out` must have room for the text and its terminator; a longer variable name adds its length
  // at each place it is put in.
  std::memcpy(out, text.c_str(), text.size() + 1);
  return text.empty() ? QORANALYSIS_ERR_BAD_PARAMETER : QORANALYSIS_ERR_NO_ERROR;
}

int64_t QORAnalysis_getNumCoefficients(QORAnalysis_FitType type, int degree, size_t handle, bool) {
  // A custom equation is counted through its handle, and type and degree play no part; for
  // built-in models it is the reverse.
  if (type == QORANALYSIS_FIT_CUSTOM)
    return static_cast<int64_t>(qoranalysis::getCustomNumCoefficients(handle));
  return qoranalysis::get_lm_num_coefficients(type, degree);
}

QORAnalysis_FitInput QORAnalysis_initFitInput(QORAnalysis_FitType type, double* x, double* y,
                                              size_t count) {
  // Starts from zeros, so there are no weights or guesses until the caller sets them. The points
  // aren't copied: x and y have to live until the fit is done.
  QORAnalysis_FitInput input{};
  input.type = type;
  input.x = x;
  input.y = y;
  input.count = count;
  input.useRadians = true;
  return input;
}

QORAnalysis_FitResult QORAnalysis_fit(const QORAnalysis_FitInput* input, bool) {
  QORAnalysis_FitResult result{};
  result.rmse = NAN;
  // Exceptions end here as a status, so callers need no handler of their own.
  try {
    if (input->type == QORANALYSIS_FIT_LINEAR)
      fitLine(*input, result);
    else
      fitCurve(*input, result);
  } catch (...) {  // the numeric library's errors are no std::exception
    result.status = QORANALYSIS_ERR_EXCEPTION;
  }
  return result;
}

double QORAnalysis_proportional_eval(double x, double A) {
  return A * x;
}

double QORAnalysis_linear_eval(double x, double m, double b) {
  return m * x + b;
}

double QORAnalysis_quadratic_eval(double x, double A, double B, double C) {
  return A * x * x + B * x + C;
}

double QORAnalysis_polynomial_eval(const double* coefficients, int degree, double x) {
  double sum = 0;
  // Reads degree + 1 coefficients, the constant first, and works down from the highest power.
  for (int i = degree; i >= 0; --i) sum = sum * x + coefficients[i];
  return sum;
}

double QORAnalysis_power_eval(double x, double A, double B) {
  // A negative x has a real power only for a whole exponent: x = -8 with B = 2 gives 64 * A, with
  // B = 0.5 NAN. Unlike in the fitted model, x = 0 is let through to pow().
  if (!(x >= 0) && B != std::floor(B)) return NAN;
  return A * std::pow(x, B);
}

double QORAnalysis_inverse_eval(double x, double A) {
  return x == 0 ? NAN : A / x;
}

double QORAnalysis_inverse_squared_eval(double x, double A) {
  // The square can underflow to 0 for a tiny x, so it is tested in place of x.
  return x * x == 0 ? NAN : A / (x * x);
}

double QORAnalysis_nth_inverse_eval(double x, double A, double B, double n) {
  const double power = std::pow(x, n);
  // A power of 0 or infinity, as at x = 0, and NaN from a fractional power of a negative x all end
  // as NAN.
  return std::isfinite(power) && power != 0 ? A / power + B : NAN;
}

double QORAnalysis_natural_exponent_eval(double x, double A, double B, double C) {
  return A * std::exp(-get_exponent_arg(C, x)) + B;
}

double QORAnalysis_inverse_exponent_eval(double x, double A, double B, double C) {
  // Starts at B for x = 0 and nears A + B as C * x grows: with A = 3 and B = 1 it climbs from 1
  // towards 4.
  return A * (1 - std::exp(-get_exponent_arg(C, x))) + B;
}

double QORAnalysis_base10_exponent_eval(double x, double A, double B, double C) {
  return A * std::pow(10, get_exponent_arg(B, x)) + C;
}

double QORAnalysis_natural_log_eval(double x, double A, double B) {
  return B * x > 0 ? A * std::log(B * x) : NAN;
}

double QORAnalysis_base10_log_eval(double x, double A, double B) {
  return B * x > 0 ? A * std::log10(B * x) : NAN;
}

double QORAnalysis_sine_eval(int r, double x, double A, double B, double C, double D) {
  return A * std::sin(angle(r, B * x + C)) + D;
}

double QORAnalysis_cosine_eval(int r, double x, double A, double B, double C, double D) {
  return A * std::cos(angle(r, B * x + C)) + D;
}

double QORAnalysis_cosine_squared_eval(int r, double x, double A, double B, double C, double D) {
  const double cosine = std::cos(angle(r, B * x + C));
  // The square hides the cosine's sign, so the values lie between D and D + A and repeat after
  // half a turn.
  return A * cosine * cosine + D;
}

double QORAnalysis_damped_harmonic_eval(int r, double x, double A, double B, double C, double D,
                                        double E) {
  // B is a plain rate, so the angle unit applies to C * x + D alone.
  return A * std::exp(-B * x) * std::sin(angle(r, C * x + D)) + E;
}

double QORAnalysis_normalized_gaussian_eval(double x, double S, double M) {
  if (S == 0) return NAN;
  // Twice the squared width divides the squared distance: one width from M gives -0.5.
  const double exponent = -(x - M) * (x - M) / (2 * S * S);
  return std::exp(exponent < -90 ? -90 : exponent) / (S * qoranalysis::kSqrt2Pi);
}

double QORAnalysis_gaussian_eval(double x, double A, double B, double C, double D) {
  if (C == 0) return NAN;
  const double exponent = -(x - B) * (x - B) / (C * C + C * C);
  // Below -90 the exponent is held, so far from B the bell adds about 8e-40 * A. NaN fails the
  // comparison and comes out as NaN.
  return A * std::exp(exponent < -90 ? -90 : exponent) + D;
}
