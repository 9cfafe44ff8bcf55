// Curve fits and spectra against the numeric library alone: its `lsfitfit`, the same runs from the
// same start vectors with models written by hand, and the bare transform of the same padded length.
// And the JSON text of a large fit against the fit.
//
// Prints the time for a point, then the ratio. Aims: built-in models at most 0.5 at 300 points and
// 0.2 at 100,000, typed equations at most 0.5, spectra within 1.2 times, reading the JSON text
// within 1 time of the fit.

#include <libalglib/fasttransforms.h>
#include <libalglib/interpolation.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "Node/QORAnalysis.h"
#include "analysis/curve_fit.h"
#include "analysis/custom_equations.h"
#include "analysis/custom_fit.h"
#include "analysis/fft.h"
#include "analysis/start_values.h"
#include "bench/ratio.h"
#include "src/host/NaClJSON.h"

namespace {

using alglib::real_1d_array;
using Values = std::vector<double>;

// Each timed body stores its result here. A write to a volatile is an effect that the compiler has
// to keep, so it cannot drop the work behind the value.
volatile double sResult;

using ValueFunction = void (*)(const real_1d_array& c, const real_1d_array& x, double& f, void*);
using GradientFunction = void (*)(const real_1d_array& c, const real_1d_array& x, double& f,
                                  real_1d_array& g, void*);

// A row ties a fit type to the same model written by hand. The coefficients must stand in one
// order in `truth`, `value`, `gradient` and the vectors from `starts`, since they are matched by
// index alone. The length of `truth` also tells how many coefficients there are.
struct Case {
  const char* name;
  QORAnalysis_FitType type;
  // Trial runs from several starts get a tenth of it: 100 here means 10 for a trial. The 0 of the
  // custom row is not read, as that row goes only to CompareTyped, which has step counts of its
  // own.
  int steps;  // of the final run
  Values truth;
  ValueFunction value;
  GradientFunction gradient;
  // Null for a model without start vectors; CompareBuiltIn then starts from ones alone.
  qoranalysis::StartVectors (*starts)(const qoranalysis::Points&) = nullptr;
};

// Far from x = 0, so that no model is given an easy start.
const Case kCases[] = {
    {"Ax",
     QORANALYSIS_FIT_PROPORTIONAL,
     25,
     {3},
     [](auto& c, auto& x, double& f, void*) { f = c[0] * x[0]; },
     [](auto& c, auto& x, double& f, auto& g, void*) { f = c[0] * x[0], g[0] = x[0]; }},
    {"Ax^2+Bx+C",
     QORANALYSIS_FIT_QUADRATIC,
     50,
     {3, 2, 1},
     [](auto& c, auto& x, double& f, void*) { f = c[0] * x[0] * x[0] + c[1] * x[0] + c[2]; },
     [](auto& c, auto& x, double& f, auto& g, void*) {
       f = c[0] * x[0] * x[0] + c[1] * x[0] + c[2];
       g[0] = x[0] * x[0], g[1] = x[0], g[2] = 1;
     }},
    {"Ax^B",
     QORANALYSIS_FIT_POWER,
     300,
     {3, 1.5},
     [](auto& c, auto& x, double& f, void*) { f = c[0] * std::pow(x[0], c[1]); },
     [](auto& c, auto& x, double& f, auto& g, void*) {
       // x^B is the derivative by A and also a factor of the value, so one call of pow serves
       // both. The derivative by B is f * ln(x), which needs x > 0. With A = 3, B = 1.5 and x = 4:
       // g[0] = 8, f = 24, g[1] = 24 * ln(4), about 33.3.
       g[0] = std::pow(x[0], c[1]);
       f = c[0] * g[0], g[1] = f * std::log(x[0]);
     },
     qoranalysis::power_xtra},
    {"A/x",
     QORANALYSIS_FIT_INVERSE,
     100,
     {3},
     [](auto& c, auto& x, double& f, void*) { f = c[0] / x[0]; },
     [](auto& c, auto& x, double& f, auto& g, void*) { f = c[0] / x[0], g[0] = 1 / x[0]; }},
    {"A*exp(-Cx)+B",
     QORANALYSIS_FIT_NATURAL_EXPONENT,
     500,
     {30, 2, 0.4},
     [](auto& c, auto& x, double& f, void*) {
       // The clamp keeps the exponential finite when a trial step makes C large: it stays between
       // exp(-90) and exp(90). In this row C is the rate and B the offset, unlike in the custom
       // row below.
       f = c[0] * std::exp(-std::clamp(c[2] * x[0], -90.0, 90.0)) + c[1];
     },
     [](auto& c, auto& x, double& f, auto& g, void*) {
       // The same clamp as in the value function, so that both callbacks give the same f for the
       // same coefficients.
       g[0] = std::exp(-std::clamp(c[2] * x[0], -90.0, 90.0));
       g[1] = 1, g[2] = -c[0] * x[0] * g[0];
       f = c[0] * g[0] + c[1];
     },
     qoranalysis::natural_exponent_xtra},
    // Without the limits of the above, and with the coefficients as they stand in the text.
    {"A*exp(-B*x)+C",
     QORANALYSIS_FIT_CUSTOM,
     0,
     {30, 0.4, 2},
     [](auto& c, auto& x, double& f, void*) { f = c[0] * std::exp(-c[1] * x[0]) + c[2]; },
     [](auto& c, auto& x, double& f, auto& g, void*) {
       // Comma expressions run from left to right, so g[0] is ready when g[1] uses it.
       g[0] = std::exp(-c[1] * x[0]), g[1] = -c[0] * x[0] * g[0], g[2] = 1;
       f = c[0] * g[0] + c[2];
     }},
    {"A*ln(Bx)",
     QORANALYSIS_FIT_NATURAL_LOG,
     100,
     {3, 2},
     [](auto& c, auto& x, double& f, void*) { f = c[0] * std::log(c[1] * x[0]); },
     [](auto& c, auto& x, double& f, auto& g, void*) {
       // The derivative by B is A / B, because x cancels out: 3 / 2 = 1.5 at every point. The
       // logarithm needs B * x > 0.
       g[0] = std::log(c[1] * x[0]), g[1] = c[0] / c[1];
       f = c[0] * g[0];
     },
     qoranalysis::natural_log_xtra},
    {"A*sin(Bx+C)+D",
     QORANALYSIS_FIT_SINE,
     100,
     {3, 4, 1, 2},
     [](auto& c, auto& x, double& f, void*) { f = c[0] * std::sin(c[1] * x[0] + c[2]) + c[3]; },
     [](auto& c, auto& x, double& f, auto& g, void*) {
       // The derivative by the phase C is A * cos(angle), and the one by B is the same times x, so
       // a single cosine is enough.
       const double angle = c[1] * x[0] + c[2], cosine = std::cos(angle);
       g[0] = std::sin(angle), g[1] = c[0] * x[0] * cosine, g[2] = c[0] * cosine, g[3] = 1;
       f = c[0] * g[0] + c[3];
     },
     qoranalysis::sine_xtra},
    {"A*exp(-Bx)*sin(Cx+D)+E",
     QORANALYSIS_FIT_DAMPED_HARMONIC,
     100,
     {3, 0.2, 4, 1, 2},
     [](auto& c, auto& x, double& f, void*) {
       f = c[0] * std::exp(-c[1] * x[0]) * std::sin(c[2] * x[0] + c[3]) + c[4];
     },
     [](auto& c, auto& x, double& f, auto& g, void*) {
       const double decay = std::exp(-c[1] * x[0]), angle = c[2] * x[0] + c[3];
       // The order matters from here on: g[1] reuses g[0], and on the next line g[2] reuses g[3].
       g[0] = decay * std::sin(angle), g[1] = -x[0] * c[0] * g[0], g[4] = 1;
       g[3] = c[0] * decay * std::cos(angle), g[2] = x[0] * g[3];
       f = c[0] * g[0] + c[4];
     },
     qoranalysis::damped_harmonic_xtra},
    {"A*exp(-(x-B)^2/(2*C^2))+D",
     QORANALYSIS_FIT_GAUSSIAN,
     100,
     {30, 5, 0.8, 2},
     [](auto& c, auto& x, double& f, void*) {
       const double d = x[0] - c[1];
       f = c[0] * std::exp(-d * d / (2 * c[2] * c[2])) + c[3];
     },
     [](auto& c, auto& x, double& f, auto& g, void*) {
       const double d = x[0] - c[1], square = c[2] * c[2];
       g[0] = std::exp(-d * d / (2 * square)), g[3] = 1;
       // Both follow from g[0] by the chain rule: A * g[0] * d / C^2 for B, and that times d / C
       // for C. With A = 30, C = 0.8 and d = 0.8, g[0] is exp(-0.5), about 0.607, and g[1] and
       // g[2] are both about 22.7.
       g[1] = c[0] * g[0] * d / square, g[2] = g[1] * d / c[2];
       f = c[0] * g[0] + c[3];
     },
     qoranalysis::gaussian_xtra},
};

// One run of the fitter as its manual shows it, with the coefficients' scales set.
double Run(const Case& model, const alglib::real_2d_array& x, const real_1d_array& y, int steps,
           real_1d_array& c) {
  real_1d_array point, gradient, scales;
  point.setlength(1);
  gradient.setlength(c.length());
  scales.setlength(c.length());
  // The array first gathers the sum of squared derivatives for each coefficient, taken at the
  // start vector, and is turned into scales afterwards.
  for (alglib::ae_int_t j = 0; j < c.length(); ++j) scales[j] = 0;
  for (alglib::ae_int_t i = 0; i < x.rows(); ++i) {
    double f = 0;
    point[0] = x[i][0];
    model.gradient(c, point, f, gradient, nullptr);
    for (alglib::ae_int_t j = 0; j < c.length(); ++j) scales[j] += gradient[j] * gradient[j];
  }
  // A coefficient to which the model responds strongly gets a small scale: a sum of 400 gives 1 /
  // 20 = 0.05. A sum of zero or NaN fails the comparison and gives 1, which avoids a division by
  // zero.
  for (alglib::ae_int_t j = 0; j < c.length(); ++j)
    scales[j] = scales[j] > 0 ? 1 / std::sqrt(scales[j]) : 1;
  alglib::lsfitstate state;
  alglib::lsfitreport report;
  alglib::ae_int_t info;
  alglib::lsfitcreatefg(x, y, c, true, state);
  // With a step tolerance of 0, the number of iterations is the limit that is set here.
  alglib::lsfitsetcond(state, 0, steps);
  alglib::lsfitsetscale(state, scales);
  alglib::lsfitfit(state, model.value, model.gradient);
  // Overwrites `c`, until now the start vector, with the coefficients that were found. A failed
  // run has an `info` that is not positive and returns infinity, which Try never takes for an
  // improvement.
  alglib::lsfitresults(state, info, c, report);
  return info > 0 ? report.rmserror : INFINITY;
}

// Runs on one set of points, and where the best of them has ended.
class BareSearch {
 public:
  // The best vector begins as ones, so Best() has the right length and can serve as a start even
  // if no run has succeeded. The model is held by reference and must outlive the search; the
  // points are copied into the library's arrays, one row for each.
  BareSearch(const Case& model, const Values& x, const Values& y)
      : mModel(model), mBest(model.truth.size(), 1.0) {
    mX.setcontent(static_cast<alglib::ae_int_t>(x.size()), 1, x.data());
    mY.setcontent(static_cast<alglib::ae_int_t>(y.size()), y.data());
  }

  // The handler covers the whole body. The members change only after Run has returned, so a start
  // that throws leaves the earlier best untouched.
  void Try(const Values& start, int steps) try {
    real_1d_array c;
    // Run overwrites its vector, so it works on a copy. This also lets a caller pass Best()
    // itself, which refers to the member that is assigned below.
    c.setcontent(static_cast<alglib::ae_int_t>(start.size()), start.data());
    const double rms = Run(mModel, mX, mY, steps, c);
    sResult = rms;
    // Written as a negation so that a NaN error is turned away too; `rms >= mError` would let it
    // through.
    if (!(rms < mError)) return;
    mError = rms;
    mBest.assign(c.getcontent(), c.getcontent() + c.length());
  } catch (const alglib::ap_error&) {
    // A start at which the model has no value.
  }

  const Values& Best() const { return mBest; }

 private:
  const Case& mModel;
  alglib::real_2d_array mX;
  real_1d_array mY;
  Values mBest;
  double mError = INFINITY;
};

// Large sets get fewer rounds to keep the run short: 15 at 300 points, 3 at 100,000.
int RoundsFor(const Values& x) {
  return x.size() < 10000 ? 15 : 3;
}

void CompareBuiltIn(const Case& model, Values x, Values y) {
  // For these models a shift of x only changes the coefficients, not the quality of the fit.
  // Moving x by 2 turns sin(4x + 1) into sin(4x + 9), and 30 * exp(-0.4x) into about 13.5 *
  // exp(-0.4x).
  const bool shifted = model.type == QORANALYSIS_FIT_SINE ||
                       model.type == QORANALYSIS_FIT_QUADRATIC ||
                       model.type == QORANALYSIS_FIT_NATURAL_EXPONENT ||
                       model.type == QORANALYSIS_FIT_DAMPED_HARMONIC;
  Values fittedX = x;
  // Subtracts the first value of the untouched `x`. `fittedX[0]` would not do, as it is 0 after
  // the first step.
  if (shifted)
    for (double& value : fittedX) value -= x[0];
  // The start vectors are found before the timing, so the bare side's time does not include them.
  // Ones are added last, which leaves at least one start for every model.
  qoranalysis::StartVectors starts;
  if (model.starts) starts = model.starts({fittedX, y, {}});
  starts.push_back(Values(model.truth.size(), 1.0));

  CompareWithFloor(
      model.name, static_cast<double>(x.size()),
      [&] {
        const auto input = QORAnalysis_initFitInput(model.type, x.data(), y.data(), x.size());
        sResult = QORAnalysis_fit(&input, false).rmse;
      },
      [&] {
        // A new search for each round, so that none profits from the best of an earlier one. Its
        // copying of the points is part of the measured time.
        BareSearch search(model, fittedX, y);
        // With ones as the only start, a trial would just repeat the beginning of the final run,
        // since Best() is ones already. A sine gets 10 steps from each start, then 100 from the
        // best.
        if (starts.size() > 1)
          for (const Values& start : starts) search.Try(start, model.steps / 10);
        search.Try(search.Best(), model.steps);
      },
      RoundsFor(x));
}

// The same sample and start vectors, then one run on all points.
void CompareTyped(const Case& model, const char* equation, Values x, Values y) {
  // The handle serves all rounds, so it is released only after the comparison.
  const auto parsed = QORAnalysis_parseEquation(equation, "x", false);
  const qoranalysis::Points all{x, y, {}}, some = qoranalysis::sample(all);
  // The indexes of all coefficients, such as 0, 1, 2, 3 for a sine.
  std::vector<size_t> coefficients(model.truth.size());
  std::iota(coefficients.begin(), coefficients.end(), size_t{0});
  CompareWithFloor(
      equation, static_cast<double>(x.size()),
      [&] {
        sResult = qoranalysis::fitEquation({x, y}, {}, nullptr, parsed.handle, true).rmse;
      },
      [&] {
        BareSearch search(model, some.x, some.y);
        qoranalysis::forEachStart(Values(model.truth.size(), 1.0), coefficients, some,
                                  [&](Values& start, int steps) { search.Try(start, steps); });
        // A second search, because an error on the sample says nothing about one on all points:
        // its own best error starts at infinity, and only the vector is carried over.
        BareSearch(model, x, y).Try(search.Best(), 50);
      },
      RoundsFor(x));
  QORAnalysis_releaseHandle(parsed.handle);
}

// The end is left out: five values from 0 to 10 are 0, 2, 4, 6, 8. Each is computed from its
// index, so rounding errors do not add up.
Values Sequence(size_t count, double from, double to) {
  Values x(count);
  for (size_t i = 0; i < count; ++i)
    x[i] = from + (to - from) * static_cast<double>(i) / static_cast<double>(count);
  return x;
}

// The seed is fixed, so a model gets the same noise on the same x in every run, and results can be
// compared between runs.
Values Noisy(const Case& model, const Values& x) {
  std::mt19937_64 random(1);
  std::normal_distribution<double> noise(0, 0.05);
  real_1d_array c, point;
  c.setcontent(static_cast<alglib::ae_int_t>(model.truth.size()), model.truth.data());
  point.setlength(1);
  Values y;
  for (const double value : x) {
    point[0] = value;
    double f = 0;
    model.value(c, point, f, nullptr);
    y.push_back(f + noise(random));
  }
  return y;
}

void CompareSpectrum(size_t count) {
  const Values x = Sequence(count, 0, 100);
  Values y, frequencies(count), amplitudes(count);
  for (const double value : x) y.push_back(std::sin(70 * value) + value);
  Values sortedX = x;
  // The bare transform takes its length from the same function that the analysis library offers,
  // so that both sides can work on equally long data.
  const auto length = static_cast<alglib::ae_int_t>(qoranalysis::fft_padded_length(count));
  CompareWithFloor(
      "spectrum", static_cast<double>(count),
      [&] {
        const auto input = QORAnalysis_initFFTInput(sortedX.data(), y.data(), count,
                                                    frequencies.data(), amplitudes.data());
        sResult = QORAnalysis_fft(&input, false).peakFrequency;
      },
      [&] {
        real_1d_array data;
        data.setlength(length);
        // The zeros must come before the samples, or they would erase them. What remains behind
        // the samples is the padding, so `length` must be at least `count`.
        std::fill(data.getcontent(), data.getcontent() + length, 0.0);
        std::copy(y.begin(), y.end(), data.getcontent());
        alglib::complex_1d_array spectrum;
        alglib::fftr1d(data, length, spectrum);
        sResult = spectrum[1].x;
      },
      15);
}

// The length is in bytes and has 32 bits: 100,000 values take 800,000 bytes. The doubles are
// copied as they lie in memory.
pp::VarArrayBuffer Bytes(const Values& values) {
  pp::VarArrayBuffer buffer(static_cast<uint32_t>(values.size() * sizeof(double)));
  std::copy(values.begin(), values.end(), static_cast<double*>(buffer.Map()));
  return buffer;
}

// A fit's way through the module: its request's text and its answer's, against the work.
void CompareJson(const Case& model, size_t count) {
  const Values x = Sequence(count, 20, 30);
  pp::VarDictionary params;
  params.Set("type", static_cast<int32_t>(model.type));
  params.Set("xVals", Bytes(x));
  params.Set("yVals", Bytes(Noisy(model, x)));
  // The text and the answer are made once, before the timing, so the first body below pays only
  // for parsing the request and writing out the answer.
  const std::string text = NaClJSON::ToJSON(params);
  const QORAnalysis analysis;
  const pp::Var answer = analysis.ComputeCurveFit(params);
  CompareWithFloor(
      "JSON of a sine fit, against the fit", static_cast<double>(count),
      [&] {
        const pp::VarDictionary request(NaClJSON::ToVar(text));
        sResult =
            static_cast<double>(request.Get("type").AsInt() + NaClJSON::ToJSON(answer).size());
      },
      [&] { sResult = analysis.ComputeCurveFit(params).is_dictionary(); }, 5);
}

}  // namespace

int main() {
  for (const size_t count : {300, 100000}) {
    std::printf("%zu points\n", count);
    const Values x = Sequence(count, 2, 12);
    for (const Case& model : kCases)
      if (model.type != QORANALYSIS_FIT_CUSTOM) CompareBuiltIn(model, x, Noisy(model, x));
    // The numbers are rows of kCases, counted from 0, so a row inserted there shifts them. The
    // exponential uses row 5 rather than 4, because there B is the rate and C the offset, as in
    // the typed text.
    const std::pair<int, const char*> typed[] = {{2, "A*x^B"},
                                                 {5, "A*exp(-B*x)+C"},
                                                 {7, "A*sin(B*x+C)+D"},
                                                 {9, "A*exp(-(x-B)^2/(2*C^2))+D"}};
    for (const auto& [row, equation] : typed)
      CompareTyped(kCases[row], equation, x, Noisy(kCases[row], x));
  }
  std::printf("1000000 samples\n");
  CompareSpectrum(1000000);
  std::printf("100000 points\n");
  CompareJson(kCases[7], 100000);
}
