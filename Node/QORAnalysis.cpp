/*
 * Translates between the host's dictionaries and the QORAnalysis library: curve fits, model
 * values, spectra, histograms and custom equations. Most computations come in two forms, one that
 * unpacks a parameter dictionary and one that takes the unpacked values, calls the library and
 * builds the reply. A custom equation starts with ParseEquation(), whose handle then goes into
 * fits and CalcFitValues() until ReleaseHandle() gives it up. The radians and logging settings are
 * shared by later calls without a lock, so all calls belong on one thread, the analysis loop.
 */
#include "Node/QORAnalysis.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "analysis/custom_equations.h"
#include "src/host/Instance.h"

namespace {

// The position is the library's status value, so the order must follow its enum. Status 3, for
// example, reads as QORANALYSIS_ERR_BAD_PARAMETER.
constexpr std::array<const char*, 13> kStatusNames{
    "QORANALYSIS_ERR_NO_ERROR",
    "QORANALYSIS_ERR_TOO_FEW_POINTS",
    "QORANALYSIS_ERR_EXCEPTION",
    "QORANALYSIS_ERR_BAD_PARAMETER",
    "QORANALYSIS_ERR_BAD_CHARACTER",
    "QORANALYSIS_ERR_PARSE",
    "QORANALYSIS_ERR_MISSING_COEFFICIENT",
    "QORANALYSIS_ERR_MISSING_X",
    "QORANALYSIS_ERR_TOO_MANY_COEFFICIENTS",
    "QORANALYSIS_ERR_BAD_ARGUMENT",
    "QORANALYSIS_ERR_DELTA_ZERO",
    "QORANALYSIS_ERR_BAD_HANDLE",
    "QORANALYSIS_ERR_BAD_COEFFICIENT_INDEX",
};

const char* StatusName(int status) {
  // The cast makes a negative status huge, so one comparison catches both ends: -1 and 13 both get
  // the fallback name.
  const auto row = static_cast<size_t>(status);
  return row < kStatusNames.size() ? kStatusNames[row] : "QORANALYSIS_ERR_NO_UNKNOWN";
}

// The reply of a failed fit or FFT. Here "error" is the name and "errorCode" the number, while
// ParseEquation() and ReleaseHandle() put the number in "error" and the name in "errorStr".
pp::Var Failure(int status) {
  pp::VarDictionary reply;
  reply.Set("errorCode", status);
  reply.Set("error", StatusName(status));
  return reply;
}

std::span<double> Doubles(pp::VarArrayBuffer& buffer) {
  // A view of the buffer's own memory, not a copy: it is good only while the buffer is, and
  // writing through it changes the buffer. Bytes that don't fill a double are left out, so 20
  // bytes give 2 values.
  return {static_cast<double*>(buffer.Map()), buffer.ByteLength() / sizeof(double)};
}

pp::VarArray ToArray(std::span<const double> values) {
  pp::VarArray array;
  array.Reserve(static_cast<uint32_t>(values.size()));
  for (const double value : values) array.Append(value);
  return array;
}

// The first values of an array; a missing one and one that is no number are 0.
std::vector<double> FirstNumbers(const pp::VarArray& array, size_t count) {
  std::vector<double> numbers(count);
  for (size_t i = 0; i < count; ++i) numbers[i] = array.Get(static_cast<uint32_t>(i)).AsDouble();
  return numbers;
}

QORAnalysis_FitType FitType(const pp::VarDictionary& params) {
  // The host sends the library's own enum value; nothing is translated here.
  return static_cast<QORAnalysis_FitType>(params.Get("type").AsInt());
}

// A negative handle becomes one that nothing has.
size_t Handle(const pp::Var& value) {
  return static_cast<size_t>(value.AsInt());
}

QORAnalysis_FFTFilterType Window(const std::string& name) {
  // The position is the enum value here, too: "WINDOW_HANN" is found at 1 and becomes filter type
  // 1. Names must match to the letter.
  static constexpr std::array<const char*, 4> names{"NONE", "WINDOW_HANN", "WINDOW_BARTLET",
                                                    "WINDOW_WELCH"};
  const auto found = std::find(names.begin(), names.end(), name);
  if (found != names.end()) return static_cast<QORAnalysis_FFTFilterType>(found - names.begin());
  // An empty name means no filter and is not reported; any other unknown name is.
  if (!name.empty())
    pp::WriteToConsole("Unknown FFT filter string '" + name + "', defaulting to 'NONE'\n");
  return QORANALYSIS_FFT_NONE;
}

}  // namespace

pp::Var QORAnalysis::ComputeCurveFit(const pp::VarDictionary& params) const {
  return ComputeCurveFit(FitType(params), pp::VarArrayBuffer(params.Get("xVals")),
                         pp::VarArrayBuffer(params.Get("yVals")),
                         pp::VarArrayBuffer(params.Get("wVals")),
                         pp::VarArrayBuffer(params.Get("cVals")), Handle(params.Get("handle")));
}

pp::Var QORAnalysis::ComputeCurveFit(QORAnalysis_FitType type, pp::VarArrayBuffer x,
                                     pp::VarArrayBuffer y, pp::VarArrayBuffer w,
                                     pp::VarArrayBuffer c, size_t handle) const {
  const int64_t count = QORAnalysis_getNumCoefficients(type, 0, handle, mLogging);
  // A count of zero or less becomes 0, as a negative one would turn into a huge size. No guesses
  // are passed then, and the fit's status tells whether it worked.
  const size_t k = count > 0 ? static_cast<size_t>(count) : 0;
  // The shorter array sets the number of points, so that the library reads past neither: 10 x
  // values and 8 y values make 8 points.
  QORAnalysis_FitInput input = QORAnalysis_initFitInput(
      type, Doubles(x).data(), Doubles(y).data(), std::min(Doubles(x).size(), Doubles(y).size()));
  // Weights count only when there is one for each x, and guesses only when there is exactly one
  // for each coefficient, 24 bytes for three. Otherwise the input keeps what
  // QORAnalysis_initFitInput() gave it.
  if (w.ByteLength() == x.ByteLength()) input.weights = Doubles(w).data();
  if (k > 0 && c.ByteLength() == k * sizeof(double)) input.guesses = Doubles(c).data();
  input.useRadians = mUseRadians;
  input.handle = handle;
  const QORAnalysis_FitResult fit = QORAnalysis_fit(&input, mLogging);
  if (fit.status != QORANALYSIS_ERR_NO_ERROR) return Failure(fit.status);

  pp::VarDictionary reply;
  reply.Set("rmse", fit.rmse);
  reply.Set("coefficients", ToArray({fit.coefficients, k}));
  reply.Set("uncertainties", ToArray({fit.uncertainties, k}));
  // A line has its coefficients in the order slope, intercept, the same in which GetEvalFunc()
  // passes them to the linear model.
  if (type == QORANALYSIS_FIT_LINEAR) {
    pp::VarDictionary linear;
    linear.Set("slope", fit.coefficients[0]);
    linear.Set("intercept", fit.coefficients[1]);
    linear.Set("minX", fit.minX);
    linear.Set("maxX", fit.maxX);
    linear.Set("minY", fit.minY);
    linear.Set("maxY", fit.maxY);
    linear.Set("correlation", fit.correlation);
    reply.Set("linear", linear);
  }
  return reply;
}

pp::Var QORAnalysis::CalcFitValues(const pp::VarDictionary& params) const {
  return CalcCurveFitValuesSync(FitType(params), pp::VarArrayBuffer(params.Get("values")),
                                pp::VarArray(params.Get("coeffs")), Handle(params.Get("handle")));
}

pp::Var QORAnalysis::CalcCurveFitValuesSync(QORAnalysis_FitType type, pp::VarArrayBuffer values,
                                            const pp::VarArray& coeffs, size_t handle) const {
  // The model is made once and then applied to each value, so results stand in the order of the
  // values, one for each. This reply has no error form.
  const EvalFunc model = GetEvalFunc(type, coeffs, handle);
  pp::VarArray results;
  results.Reserve(static_cast<uint32_t>(Doubles(values).size()));
  for (const double x : Doubles(values)) results.Append(model(x));
  pp::VarDictionary reply;
  reply.Set("values", results);
  return reply;
}

// The returned function owns copies of the coefficients and settings. It can outlive `coeffs`, and
// a later SetUseRadians() doesn't change it.
QORAnalysis::EvalFunc QORAnalysis::GetEvalFunc(QORAnalysis_FitType type, const pp::VarArray& coeffs,
                                               size_t handle) const {
  if (type == QORANALYSIS_FIT_CUSTOM) {
    // How many coefficients a custom equation has depends on its handle. For the built-in models
    // below the type is enough, so they pass 0.
    const auto expected =
        static_cast<uint32_t>(QORAnalysis_getNumCoefficients(type, 0, handle, mLogging));
    const uint32_t found = coeffs.GetLength();
    if (found != expected)
      std::fprintf(stderr,
                   "QORAnalysis::CalcCurveFitValuesSync: mismatch in number of coefficeints: found "
                   "%d, expected %d\n",
                   static_cast<int>(expected), static_cast<int>(found));
    // The smaller of the two counts is used, and the library is told how many there are: with 2
    // given and 3 expected, it gets 2.
    return [c = FirstNumbers(coeffs, std::min(found, expected)), handle, radians = mUseRadians,
            logging = mLogging](double x) {
      return QORAnalysis_custom_eval(c.data(), static_cast<long>(c.size()), handle, radians,
                                     logging, x);
    };
  }

  // Five at least: what a model has no coefficient for reads as 0.
  const int64_t count = std::max<int64_t>(QORAnalysis_getNumCoefficients(type, 0, 0, false), 0);
  std::vector<double> c = FirstNumbers(coeffs, static_cast<size_t>(count));
  // Makes c[0] to c[4] valid for each case below, whatever the library counted. A linear model
  // with [3, 1] becomes {3, 1, 0, 0, 0} and uses the first two.
  c.resize(5);
  // Only the sine, cosine, cosine-squared and damped harmonic models take the angle unit.
  const int r = mUseRadians;
  switch (type) {
    case QORANALYSIS_FIT_PROPORTIONAL:
      return [c](double x) { return QORAnalysis_proportional_eval(x, c[0]); };
    case QORANALYSIS_FIT_LINEAR:
      return [c](double x) { return QORAnalysis_linear_eval(x, c[0], c[1]); };
    case QORANALYSIS_FIT_QUADRATIC:
      return [c](double x) { return QORAnalysis_quadratic_eval(x, c[0], c[1], c[2]); };
    case QORANALYSIS_FIT_POWER:
    case QORANALYSIS_FIT_VARIABLE_POWER:
      return [c](double x) { return QORAnalysis_power_eval(x, c[0], c[1]); };
    case QORANALYSIS_FIT_INVERSE:
      return [c](double x) { return QORAnalysis_inverse_eval(x, c[0]); };
    case QORANALYSIS_FIT_INVERSE_SQUARED:
      return [c](double x) { return QORAnalysis_inverse_squared_eval(x, c[0]); };
    case QORANALYSIS_FIT_NTH_INVERSE:
      return [c](double x) { return QORAnalysis_nth_inverse_eval(x, c[0], c[1], c[2]); };
    case QORANALYSIS_FIT_NATURAL_EXPONENT:
      return [c](double x) { return QORAnalysis_natural_exponent_eval(x, c[0], c[1], c[2]); };
    case QORANALYSIS_FIT_NATURAL_LOG:
      return [c](double x) { return QORAnalysis_natural_log_eval(x, c[0], c[1]); };
    case QORANALYSIS_FIT_BASE10_EXPONENT:
      return [c](double x) { return QORAnalysis_base10_exponent_eval(x, c[0], c[1], c[2]); };
    case QORANALYSIS_FIT_BASE10_LOG:
      return [c](double x) { return QORAnalysis_base10_log_eval(x, c[0], c[1]); };
    case QORANALYSIS_FIT_SINE:
      return [c, r](double x) { return QORAnalysis_sine_eval(r, x, c[0], c[1], c[2], c[3]); };
    case QORANALYSIS_FIT_COSINE_SQUARED:
      return [c, r](double x) {
        return QORAnalysis_cosine_squared_eval(r, x, c[0], c[1], c[2], c[3]);
      };
    case QORANALYSIS_FIT_NORMALIZED_GAUSSIAN:
      return [c](double x) { return QORAnalysis_normalized_gaussian_eval(x, c[0], c[1]); };
    case QORANALYSIS_FIT_GAUSSIAN:
      return [c](double x) { return QORAnalysis_gaussian_eval(x, c[0], c[1], c[2], c[3]); };
    case QORANALYSIS_FIT_COSINE:
      return [c, r](double x) { return QORAnalysis_cosine_eval(r, x, c[0], c[1], c[2], c[3]); };
    case QORANALYSIS_FIT_INVERSE_EXPONENT:
      return [c](double x) { return QORAnalysis_inverse_exponent_eval(x, c[0], c[1], c[2]); };
    case QORANALYSIS_FIT_DAMPED_HARMONIC:
      return [c, r](double x) {
        return QORAnalysis_damped_harmonic_eval(r, x, c[0], c[1], c[2], c[3], c[4]);
      };
    default:
      // A type without a case of its own gives each value back unchanged.
      return [](double x) { return x; };
  }
}

pp::Var QORAnalysis::ComputeFFT(const pp::VarDictionary& params) const {
  // Data from the host counts as unsorted.
  return ComputeFFT(pp::VarArrayBuffer(params.Get("xVals")),
                    pp::VarArrayBuffer(params.Get("yVals")), params.Get("removeLinear").AsBool(),
                    Window(params.Get("filterType").AsString()), false);
}

pp::Var QORAnalysis::ComputeFFT(pp::VarArrayBuffer x, pp::VarArrayBuffer y, bool removeLinearTrend,
                                QORAnalysis_FFTFilterType window, bool isSorted) const {
  const std::span<double> xs = Doubles(x), ys = Doubles(y);
  // The library gets the same memory for input and output. After the call the front of `xs` holds
  // frequencies and that of `ys` amplitudes, so nothing may read the original points from them any
  // more. The reply takes the first `count` of each, which must not exceed either length.
  QORAnalysis_FFTInput input = QORAnalysis_initFFTInput(
      xs.data(), ys.data(), std::min(xs.size(), ys.size()), xs.data(), ys.data());
  input.isSorted = isSorted;
  input.removeLinearTrend = removeLinearTrend;
  input.window = window;
  const QORAnalysis_FFTResult spectrum = QORAnalysis_fft(&input, mLogging);
  if (spectrum.status != QORANALYSIS_ERR_NO_ERROR) return Failure(spectrum.status);

  pp::VarDictionary reply;
  reply.Set("frequencyVals", ToArray(xs.first(spectrum.count)));
  reply.Set("amplitudeVals", ToArray(ys.first(spectrum.count)));
  reply.Set("peakFrequency", spectrum.peakFrequency);
  reply.Set("binWidth", spectrum.binWidth);
  return reply;
}

pp::Var QORAnalysis::ComputeHistogram(const pp::VarDictionary& params) const {
  return ComputeHistogram(pp::VarArrayBuffer(params.Get("inputValues")),
                          params.Get("binWidth").AsDouble(), params.Get("binStart").AsDouble());
}

pp::Var QORAnalysis::ComputeHistogram(pp::VarArrayBuffer values, double binWidth,
                                      double binStart) const {
  const std::span<double> input = Doubles(values);
  const QORAnalysis_HistogramResult histogram =
      QORAnalysis_histogram(input.data(), static_cast<unsigned>(input.size()), binWidth, binStart);
  // The library hands over both arrays, and they are freed with delete[]. Taking them at once
  // frees them even if building the reply throws.
  const std::unique_ptr<double[]> bins(histogram.bins), counts(histogram.counts);
  pp::VarDictionary reply;
  reply.Set("bins", ToArray({bins.get(), histogram.count}));
  reply.Set("counts", ToArray({counts.get(), histogram.count}));
  return reply;
}

pp::Var QORAnalysis::ParseEquation(const pp::Var& equation) {
  constexpr char kVariable[] = "x";
  const std::string text = equation.AsString();
  const QORAnalysis_ParseResult parsed =
      QORAnalysis_parseEquation(text.c_str(), kVariable, mLogging);
  pp::VarDictionary reply;
  // On failure "equation" is the text as it was given, so that "errorPos" can be looked up in it.
  // On success it is the library's own rendering.
  if (parsed.status != QORANALYSIS_ERR_NO_ERROR) {
    reply.Set("error", parsed.status);
    reply.Set("errorStr", StatusName(parsed.status));
    reply.Set("errorPos", parsed.errorPosition);
    reply.Set("equation", text);
    return reply;
  }
  pp::VarArray names;
  for (size_t i = 0; i < qoranalysis::getCustomNumCoefficients(parsed.handle); ++i)
    names.Append(qoranalysis::coefficientName(parsed.handle, kVariable, i));
  reply.Set("coefficients", names);
  reply.Set("isTrig", QORAnalysis_isTrig(parsed.handle));
  reply.Set("equation", qoranalysis::prettyEquation(parsed.handle, kVariable, false));
  // Goes out as a 32-bit integer and comes back through Handle(). The equation stays with the
  // library until the host releases it.
  reply.Set("handle", static_cast<int32_t>(parsed.handle));
  return reply;
}

pp::Var QORAnalysis::ReleaseHandle(const pp::Var& handle) {
  const int status = QORAnalysis_releaseHandle(Handle(handle));
  // Success is an empty dictionary, so the host has to look for "error".
  pp::VarDictionary reply;
  if (status != QORANALYSIS_ERR_NO_ERROR) {
    reply.Set("error", status);
    reply.Set("errorStr", StatusName(status));
  }
  return reply;
}

pp::Var QORAnalysis::SetUseRadians(const pp::Var& on) {
  // Holds for fits and models made from now on.
  mUseRadians = on.AsBool();
  return pp::Var(pp::Var::kNull);
}

pp::Var QORAnalysis::EnableLogging(const pp::Var& on) {
  mLogging = on.AsBool();
  return pp::Var(pp::Var::kNull);
}
