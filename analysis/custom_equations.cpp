#include "analysis/custom_equations.h"

#include <libalglib/ap.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <utility>

#include "analysis/expression.h"
#include "analysis/least_squares.h"
#include "analysis/numeric.h"
#include "analysis/program.h"

namespace qoranalysis {
namespace {

struct EquationInfo {
  Node::Ptr root;
  std::vector<std::string> coefficientNames;
  Program inRadians;
  Program inDegrees;

  Program& program(bool useRadians) { return useRadians ? inRadians : inDegrees; }
};

// A handle is an index. Released ones are null.
std::vector<std::unique_ptr<EquationInfo>> equations;

EquationInfo* equationOf(size_t handle) {
  return handle < equations.size() ? equations[handle].get() : nullptr;
}

size_t store(std::unique_ptr<EquationInfo> equation) {
  const auto free = std::find(equations.begin(), equations.end(), nullptr);
  const auto place = free != equations.end() ? free : equations.insert(free, nullptr);
  *place = std::move(equation);
  return static_cast<size_t>(place - equations.begin());
}

QORAnalysis_ParseResult parseError(QORAnalysis_Status status, int position = -1) {
  return {status, position, ~uint64_t{0}};
}

QORAnalysis_ParseResult parse(std::string_view text, std::string_view variable, bool debug) {
  const int badCharacter = getFirstBadCharPosition(text);
  if (badCharacter >= 0) return parseError(QORANALYSIS_ERR_BAD_CHARACTER, badCharacter);
  int position = -1;
  const Node::Ptr root = buildTree(text, variable, &position, debug);
  if (!root) return parseError(QORANALYSIS_ERR_PARSE, position);

  std::vector<std::string> names;
  root->getCoefficientNames(names);
  if (names.size() > QORANALYSIS_MAX_COEFFICIENTS)
    return parseError(QORANALYSIS_ERR_TOO_MANY_COEFFICIENTS);
  if (names.empty()) return parseError(QORANALYSIS_ERR_MISSING_COEFFICIENT);
  if (!root->usesVariable()) return parseError(QORANALYSIS_ERR_MISSING_X);
  root->setArrayPos(names);

  std::vector<Node::Ptr> derivatives;
  for (size_t i = 0; i < names.size(); ++i)
    derivatives.push_back(getDerivativeTree(root, static_cast<int>(i)));
  const size_t handle = store(std::make_unique<EquationInfo>(
      EquationInfo{root, std::move(names), Program(*root, derivatives, true),
                   Program(*root, derivatives, false)}));
  return {QORANALYSIS_ERR_NO_ERROR, -1, handle};
}

// Copies as many whole UTF-8 characters as fit into `room` bytes, and a zero.
void copyCharacters(std::string_view text, size_t room, char* out) {
  size_t length = std::min(text.size(), room);
  const auto continues = [&](size_t i) { return (text[i] & 0xC0) == 0x80; };
  while (length > 0 && length < text.size() && continues(length)) --length;
  std::memcpy(out, text.data(), length);
  out[length] = '\0';
}

// What the fitter's callbacks see: the equation and, while one coefficient is fitted alone, the
// values at which the others are held.
struct FitContext {
  Program& program;
  std::vector<double> held;
  size_t free = 0;
};

void parser_evaluateRoot(const alglib::real_1d_array& c, const alglib::real_1d_array& x,
                         double& value, void* context) {
  value = static_cast<FitContext*>(context)->program.value(c.getcontent(), x[0]);
}

void parser_evaluateDerivative(const alglib::real_1d_array& c, const alglib::real_1d_array& x,
                               double& value, alglib::real_1d_array& gradient, void* context) {
  value = static_cast<FitContext*>(context)->program.gradient(c.getcontent(), x[0],
                                                              gradient.getcontent());
}

void evaluateRootOfOne(const alglib::real_1d_array& c, const alglib::real_1d_array& x,
                       double& value, void* context) {
  auto& fit = *static_cast<FitContext*>(context);
  fit.held[fit.free] = c[0];
  value = fit.program.value(fit.held.data(), x[0]);
}

void evaluateDerivativeOfOne(const alglib::real_1d_array& c, const alglib::real_1d_array& x,
                             double& value, alglib::real_1d_array& gradient, void* context) {
  auto& fit = *static_cast<FitContext*>(context);
  fit.held[fit.free] = c[0];
  double all[QORANALYSIS_MAX_COEFFICIENTS];
  value = fit.program.gradient(fit.held.data(), x[0], all);
  gradient[0] = all[fit.free];
}

struct Sample {
  std::vector<double> x;
  std::vector<double> y;
  std::vector<double> w;
};

Sample usablePoints(PointsView points, std::span<const double> w) {
  Sample usable;
  const double* weights = w.empty() ? nullptr : w.data();
  for (size_t i = 0; i < points.x.size(); ++i) {
    if (!isUsablePoint(points.x.data(), points.y.data(), weights, i)) continue;
    usable.x.push_back(points.x[i]);
    usable.y.push_back(points.y[i]);
    if (weights) usable.w.push_back(weights[i]);
  }
  return usable;
}

// At most 100 points, spread over all but at uneven distances: to an even sample, a sine and its
// much faster aliases are the same.
Sample sample(const Sample& all) {
  constexpr double kGoldenRatio = 0.6180339887498949;
  const size_t count = std::min<size_t>(all.x.size(), 100);
  const double step = static_cast<double>(all.x.size()) / static_cast<double>(count);
  Sample some;
  for (size_t i = 0; i < count; ++i) {
    const double shift = std::fmod(static_cast<double>(i) * kGoldenRatio, 1);
    const size_t from = static_cast<size_t>((static_cast<double>(i) + shift) * step);
    some.x.push_back(all.x[from]);
    some.y.push_back(all.y[from]);
    if (!all.w.empty()) some.w.push_back(all.w[from]);
  }
  return some;
}

double rangeOf(const std::vector<double>& values) {
  return find_max(values.data(), values.size()) - find_min(values.data(), values.size());
}

// Calls `tryStart` with every start vector, one at a time: there can be thousands.
template <class TryStart>
void forEachStart(const std::vector<double>& given, const Sample& points, TryStart tryStart) {
  const size_t k = given.size();
  std::vector<double> start(k);
  // All combinations of signs, or only both extremes where they would be too many.
  constexpr size_t kMaxFree = 12;
  const size_t all = (size_t{1} << k) - 1;
  for (size_t signs = 0; signs <= all; signs += k <= kMaxFree ? 1 : all) {
    for (size_t j = 0; j < k; ++j) start[j] = signs >> j & 1 ? given[j] : -given[j];
    tryStart(start);
  }

  // Coefficients are about as large as the data or, as rates over a long range, as small as its
  // reciprocal.
  const double xRange = rangeOf(points.x), yRange = rangeOf(points.y);
  const std::pair<double, size_t> families[] = {
      {1000 * xRange, 2},
      {100 * xRange, 5},
      {10 * xRange, 11},
      {xRange, 11},
      {1000 * yRange, 2},
      {100 * yRange, 5},
      {10 * yRange, 11},
      {yRange, 11},
      {1, 11},
      {5, 5},
      {10, 5},
      {10 / xRange, 11},
      {50 / xRange, 17},
  };
  for (const auto& [range, count] : families) {
    for (size_t v = 0; v < count; ++v) {
      // Spreads the vectors over 17 values from -range to range.
      for (size_t j = 0; j < k; ++j)
        start[j] = range * (static_cast<double>((7 * v + 19 * j) % 17) / 8 - 1);
      tryStart(start);
    }
  }
}

std::vector<double> searchStart(const Sample& points, const std::vector<double>& given,
                                FitContext& context) {
  const LeastSquares fitter(points.x, points.y, points.w);
  const Model model{parser_evaluateRoot, parser_evaluateDerivative, &context};
  FitReport report;
  std::vector<double> best = given;
  double bestError = NAN;
  // An error that is smaller by rounding alone keeps the earlier fit, which is the simpler one.
  const double rounding = 1e-9 * rangeOf(points.y);
  const auto improves = [&] {
    return std::isfinite(report.rms) &&
           !(report.rms >= bestError - std::max(rounding, 1e-6 * bestError));
  };

  int maxSteps = 25;
  forEachStart(given, points, [&](std::vector<double>& start) {
    if (fitter.fit(model, maxSteps, start, report) && improves()) {
      bestError = report.rms;
      best = start;
    }
    maxSteps = 10;
  });

  if (given.size() < 2 || !(bestError > 0.001)) return best;
  const Model ofOne{evaluateRootOfOne, evaluateDerivativeOfOne, &context};
  for (size_t j = 0; j < best.size(); ++j) {
    context.held = best;
    context.free = j;
    std::vector<double> one{best[j]};
    if (!fitter.fit(ofOne, 10, one, report) || !improves()) continue;
    bestError = report.rms;
    best[j] = one[0];
  }
  return best;
}

}  // namespace

size_t getCustomNumCoefficients(size_t handle) {
  const EquationInfo* equation = equationOf(handle);
  return equation ? equation->coefficientNames.size() : 0;
}

std::string coefficientName(size_t handle, std::string_view variableText, size_t index) {
  const std::vector<std::string>& names = equationOf(handle)->coefficientNames;
  std::string name = names[index];
  if (name != variableText) return name;
  do {
    name += std::to_string(index);
  } while (std::find(names.begin(), names.end(), name) != names.end());
  return name;
}

std::string prettyEquation(size_t handle, std::string_view variableText, bool compact) {
  std::vector<std::string> names;
  for (size_t i = 0; i < getCustomNumCoefficients(handle); ++i)
    names.push_back(coefficientName(handle, variableText, i));
  return equationOf(handle)->root->toString({compact, names, variableText});
}

CurveFit custom_fit_fit(PointsView points, std::span<const double> w, const double* guesses,
                        size_t handle, bool useRadians) {
  EquationInfo* equation = equationOf(handle);
  if (!equation) return {QORANALYSIS_ERR_BAD_HANDLE, 0, {}, {}};
  const size_t k = equation->coefficientNames.size();
  const Sample usable = usablePoints(points, w);
  if (usable.x.empty()) return {QORANALYSIS_ERR_EXCEPTION, 0, {}, {}};

  std::vector<double> c(k, 1.0);
  if (guesses) c.assign(guesses, guesses + k);
  FitContext context{equation->program(useRadians), {}, 0};
  c = searchStart(sample(usable), c, context);

  const Model model{parser_evaluateRoot, parser_evaluateDerivative, &context};
  FitReport report;
  if (!LeastSquares(usable.x, usable.y, usable.w).fit(model, 50, c, report))
    return {QORANALYSIS_ERR_EXCEPTION, 0, {}, {}};
  return {QORANALYSIS_ERR_NO_ERROR, report.rmse(usable.x.size(), k), std::move(c),
          std::move(report.uncertainties)};
}

}  // namespace qoranalysis

using qoranalysis::copyCharacters;
using qoranalysis::equationOf;

QORAnalysis_ParseResult QORAnalysis_parseEquation(const char* equation, const char* variable,
                                                  bool debug) {
  try {
    return qoranalysis::parse(equation, variable, debug);
  } catch (const std::exception&) {
    return qoranalysis::parseError(QORANALYSIS_ERR_EXCEPTION);
  }
}

int QORAnalysis_releaseHandle(size_t handle) {
  if (!equationOf(handle)) return QORANALYSIS_ERR_BAD_HANDLE;
  qoranalysis::equations[handle].reset();
  return QORANALYSIS_ERR_NO_ERROR;
}

int QORAnalysis_getCoefficientName(size_t handle, const char* variableText, size_t index, bool,
                                   char* out) {
  if (!equationOf(handle)) return QORANALYSIS_ERR_BAD_HANDLE;
  if (index >= qoranalysis::getCustomNumCoefficients(handle))
    return QORANALYSIS_ERR_BAD_COEFFICIENT_INDEX;
  copyCharacters(qoranalysis::coefficientName(handle, variableText, index), 11, out);
  return QORANALYSIS_ERR_NO_ERROR;
}

int QORAnalysis_getPrettyEquation(size_t handle, const char* variableText, bool compact, bool,
                                  char* out) {
  if (!equationOf(handle)) return QORANALYSIS_ERR_BAD_HANDLE;
  copyCharacters(qoranalysis::prettyEquation(handle, variableText, compact), 255, out);
  return QORANALYSIS_ERR_NO_ERROR;
}

double QORAnalysis_custom_eval(const double* coefficients, long count, size_t handle,
                               bool useRadians, bool, double x) {
  qoranalysis::EquationInfo* equation = equationOf(handle);
  if (!equation) return NAN;
  double all[QORANALYSIS_MAX_COEFFICIENTS] = {};
  const size_t given = count > 0 ? static_cast<size_t>(count) : 0;
  std::copy_n(coefficients, std::min(given, equation->coefficientNames.size()), all);
  return equation->program(useRadians).value(all, x);
}

bool QORAnalysis_isTrig(size_t handle) {
  const qoranalysis::EquationInfo* equation = equationOf(handle);
  return equation && equation->root->isTrig();
}
