#pragma once

#include <cstddef>
#include <cstdint>

// The analysis library: curve fits of built-in models and of typed equations, the values of a
// fitted model, spectra and histograms.
//
// Plain functions over plain records. Failures are status codes inside the results; no exception
// leaves the library. The table of parsed equations is its only state and has no lock: equations
// are parsed, used and released on one thread. Everything else may run on any thread.

#if defined(__GNUC__)
#define QORANALYSIS_API __attribute__((visibility("default")))
#else
#define QORANALYSIS_API
#endif

enum QORAnalysis_Status : int32_t {
  QORANALYSIS_ERR_NO_ERROR = 0,
  QORANALYSIS_ERR_TOO_FEW_POINTS = 1,
  QORANALYSIS_ERR_EXCEPTION = 2,
  QORANALYSIS_ERR_BAD_PARAMETER = 3,
  QORANALYSIS_ERR_BAD_CHARACTER = 4,
  QORANALYSIS_ERR_PARSE = 5,
  QORANALYSIS_ERR_MISSING_COEFFICIENT = 6,
  QORANALYSIS_ERR_MISSING_X = 7,
  QORANALYSIS_ERR_TOO_MANY_COEFFICIENTS = 8,
  QORANALYSIS_ERR_BAD_ARGUMENT = 9,
  QORANALYSIS_ERR_DELTA_ZERO = 10,
  QORANALYSIS_ERR_BAD_HANDLE = 11,
  QORANALYSIS_ERR_BAD_COEFFICIENT_INDEX = 12,
};

// Stored in documents and sent by clients: the numbers never change. Coefficients stand in every
// record in the order of their letters, but for the polynomial, whose constant term comes first.
enum QORAnalysis_FitType : int32_t {
  QORANALYSIS_FIT_NONE = 0,
  QORANALYSIS_FIT_PROPORTIONAL = 1,          // Ax
  QORANALYSIS_FIT_LINEAR = 2,                // mx+b
  QORANALYSIS_FIT_QUADRATIC = 3,             // Ax^2+Bx+C
  QORANALYSIS_FIT_POLYNOMIAL = 4,            // A+Bx+Cx^2+...
  QORANALYSIS_FIT_POWER = 5,                 // Ax^B
  QORANALYSIS_FIT_VARIABLE_POWER = 6,        // Ax^n, n given
  QORANALYSIS_FIT_INVERSE = 7,               // A/x
  QORANALYSIS_FIT_INVERSE_SQUARED = 8,       // A/x^2
  QORANALYSIS_FIT_NTH_INVERSE = 9,           // A/x^n+B, n given
  QORANALYSIS_FIT_NATURAL_EXPONENT = 10,     // A*exp(-Cx)+B
  QORANALYSIS_FIT_NATURAL_LOG = 11,          // A*ln(Bx)
  QORANALYSIS_FIT_BASE10_EXPONENT = 12,      // A*10^Bx+C
  QORANALYSIS_FIT_BASE10_LOG = 13,           // A*log(Bx)
  QORANALYSIS_FIT_SINE = 14,                 // A*sin(Bx+C)+D
  QORANALYSIS_FIT_COSINE_SQUARED = 15,       // A*cos(Bx+C)^2+D
  QORANALYSIS_FIT_NORMALIZED_GAUSSIAN = 16,  // 1/(sqrt(2*PI)*S)*exp(-(x-M)^2/(2*S^2))
  QORANALYSIS_FIT_GAUSSIAN = 17,             // A*exp(-(x-B)^2/(2*C^2))+D
  QORANALYSIS_FIT_COSINE = 18,               // A*cos(Bx+C)+D
  QORANALYSIS_FIT_INVERSE_EXPONENT = 19,     // A*(1-exp(-Cx))+B
  QORANALYSIS_FIT_DAMPED_HARMONIC = 20,      // A*exp(-Bx)*sin(Cx+D)+E
  QORANALYSIS_FIT_CUSTOM = 21,               // a parsed equation
};

enum : size_t { QORANALYSIS_MAX_COEFFICIENTS = 32 };

struct QORAnalysis_FitInput {
  QORAnalysis_FitType type;
  double* x;  // the points; a fit leaves them as they are
  double* y;
  double* weights;  // reciprocal standard deviations, or null
  uint64_t count;
  double* guesses;  // one start value for each coefficient, or null
  double exponent;  // the n of the two models that take one
  int32_t degree;   // of a polynomial; set by the caller
  bool useRadians;  // false: angles in degrees
  uint64_t handle;  // of a custom equation; set by the caller
};

struct QORAnalysis_FitResult {
  int32_t status;
  double rmse;  // NaN until a fit succeeds, infinite or NaN when it has no degrees of freedom
  double coefficients[QORANALYSIS_MAX_COEFFICIENTS];
  double uncertainties[QORANALYSIS_MAX_COEFFICIENTS];
  // The linear fit only: the ends of the fitted line, and the correlation coefficient.
  double minX;
  double minY;
  double maxX;
  double maxY;
  double correlation;
};

struct QORAnalysis_ParseResult {
  int32_t status;
  int32_t errorPosition;  // just past the offending character, or -1
  uint64_t handle;        // all ones unless the parse succeeded
};

enum QORAnalysis_FFTFilterType : int32_t {
  QORANALYSIS_FFT_NONE = 0,
  QORANALYSIS_FFT_WINDOW_HANN = 1,
  QORANALYSIS_FFT_WINDOW_BARTLETT = 2,
  QORANALYSIS_FFT_WINDOW_WELCH = 3,
};

struct QORAnalysis_FFTInput {
  double* x;  // evenly spaced positions; sorted in place, with y, unless isSorted is set
  double* y;
  // The spectrum, n values of room each. Both or neither; they may be x and y themselves.
  double* frequencies;
  double* amplitudes;
  size_t n;
  bool isSorted;
  bool removeLinearTrend;
  QORAnalysis_FFTFilterType window;
};

// Nothing but the status carries meaning unless it is 0.
struct QORAnalysis_FFTResult {
  int32_t status;
  double peakFrequency;
  double binWidth;
  size_t count;
};

// The arrays come from new[] and belong to the caller; both are null when count is 0.
struct QORAnalysis_HistogramResult {
  double* bins;  // centres
  double* counts;
  uint32_t count;
};

extern "C" {

QORANALYSIS_API int QORAnalysis_get_version_major();
QORANALYSIS_API int QORAnalysis_get_version_minor();
QORANALYSIS_API int QORAnalysis_get_version_minor_minor();

// Writes the model's equation with the variable's name in place of x. `out` has room for 50
// characters in which the name stands up to ten times. `degree` counts for polynomials only (1 to
// 10). Answers status 3 and the empty text for a type without an equation.
QORANALYSIS_API int QORAnalysis_getEquationString(QORAnalysis_FitType type,
                                                  const char* variableName, char* out,
                                                  double degree);

// -1 for a type, or a polynomial's degree, that can't be fitted; 0 for a bad equation handle.
QORANALYSIS_API int64_t QORAnalysis_getNumCoefficients(QORAnalysis_FitType type, int degree,
                                                       size_t handle, bool logging);

QORANALYSIS_API QORAnalysis_FitInput QORAnalysis_initFitInput(QORAnalysis_FitType type, double* x,
                                                              double* y, size_t count);
QORANALYSIS_API QORAnalysis_FitResult QORAnalysis_fit(const QORAnalysis_FitInput* input,
                                                      bool logging);

// The models' values at x; NaN where a model has none. `r` is true for angles in radians.
QORANALYSIS_API double QORAnalysis_proportional_eval(double x, double A);
QORANALYSIS_API double QORAnalysis_linear_eval(double x, double m, double b);
QORANALYSIS_API double QORAnalysis_quadratic_eval(double x, double A, double B, double C);
QORANALYSIS_API double QORAnalysis_polynomial_eval(const double* coefficients, int degree,
                                                   double x);
QORANALYSIS_API double QORAnalysis_power_eval(double x, double A, double B);
QORANALYSIS_API double QORAnalysis_inverse_eval(double x, double A);
QORANALYSIS_API double QORAnalysis_inverse_squared_eval(double x, double A);
QORANALYSIS_API double QORAnalysis_nth_inverse_eval(double x, double A, double B, double n);
QORANALYSIS_API double QORAnalysis_natural_exponent_eval(double x, double A, double B, double C);
QORANALYSIS_API double QORAnalysis_inverse_exponent_eval(double x, double A, double B, double C);
QORANALYSIS_API double QORAnalysis_base10_exponent_eval(double x, double A, double B, double C);
QORANALYSIS_API double QORAnalysis_natural_log_eval(double x, double A, double B);
QORANALYSIS_API double QORAnalysis_base10_log_eval(double x, double A, double B);
QORANALYSIS_API double QORAnalysis_sine_eval(int r, double x, double A, double B, double C,
                                             double D);
QORANALYSIS_API double QORAnalysis_cosine_eval(int r, double x, double A, double B, double C,
                                               double D);
QORANALYSIS_API double QORAnalysis_cosine_squared_eval(int r, double x, double A, double B,
                                                       double C, double D);
QORANALYSIS_API double QORAnalysis_damped_harmonic_eval(int r, double x, double A, double B,
                                                        double C, double D, double E);
QORANALYSIS_API double QORAnalysis_normalized_gaussian_eval(double x, double S, double M);
QORANALYSIS_API double QORAnalysis_gaussian_eval(double x, double A, double B, double C, double D);

// Custom equations. A handle names a parsed equation until it is released; released handles are
// given out again, lowest first.

// `debug` writes the tokens to standard output.
QORANALYSIS_API QORAnalysis_ParseResult QORAnalysis_parseEquation(const char* equation,
                                                                  const char* variable, bool debug);
QORANALYSIS_API int QORAnalysis_releaseHandle(size_t handle);

// Writes at most 11 bytes and a zero: whole characters of the name by which `index` is shown.
QORANALYSIS_API int QORAnalysis_getCoefficientName(size_t handle, const char* variableText,
                                                   size_t index, bool logging, char* out);

// Writes at most 255 bytes and a zero: whole characters of the equation as it was understood.
QORANALYSIS_API int QORAnalysis_getPrettyEquation(size_t handle, const char* variableText,
                                                  bool compact, bool logging, char* out);

// NaN for a bad handle. Coefficients that are not given read as 0.
QORANALYSIS_API double QORAnalysis_custom_eval(const double* coefficients, long count,
                                               size_t handle, bool useRadians, bool logging,
                                               double x);

// True when the equation uses a function that follows the angle unit.
QORANALYSIS_API bool QORAnalysis_isTrig(size_t handle);

QORANALYSIS_API QORAnalysis_FFTInput QORAnalysis_initFFTInput(double* x, double* y, size_t n,
                                                              double* frequencies,
                                                              double* amplitudes);
QORANALYSIS_API QORAnalysis_FFTResult QORAnalysis_fft(const QORAnalysis_FFTInput* input,
                                                      bool logging);

// Counts the finite values in bins on the grid binStart + k * binWidth; empty when that makes no
// sense or takes more than 99999 bins.
QORANALYSIS_API QORAnalysis_HistogramResult QORAnalysis_histogram(const double* values, unsigned n,
                                                                  double binWidth, double binStart);
}
