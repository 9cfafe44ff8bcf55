/*
 * Provides small sensor formulas and measures times between two states of a gate. GateTimeFunc
 * passes a whole column to ComputeStateToState, which walks through the rows, waits for the first
 * state, passes over some second states and writes the time difference. Earlier results in the
 * target column tell it where to go on, so rows have to be visited in rising order.
 */
#include "src/functions/AuxiliaryFunctions.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>

namespace qor::Functions {
namespace {

using Evaluation::SolutionValues;

bool IsInState(double gate, bool state) {
  // Fractions are cut off: 1.4 counts as 1 and 0.9 as 0, while 2 is neither state.
  return !std::isnan(gate) && std::trunc(gate) == (state ? 1.0 : 0.0);
}

}  // namespace

double Log100DivX(double x) {
  // The limits keep the result between 0 and 3: an x of 0 is taken as 0.1 and gives 3, and 150
  // gives 0.
  return std::log10(100 / std::clamp(x, 0.1, 100.0));
}

double Resistance(double y, double x) {
  return x == 0 ? kNan : y * 1000 / x;
}

double Power(double y, double x) {
  return x * y;
}

double DEVelocity(double x, double factor) {
  return x == 0 ? kNan : factor / x;
}

double PolarRadius(double x, double y) {
  return std::sqrt(x * x + y * y);
}

double PolarTheta(double x, double y) {
  constexpr double pi = std::numbers::pi;
  // Keeps y / x from dividing by 0; the origin has no angle.
  if (x == 0) return y > 0 ? pi / 2 : y < 0 ? 3 * pi / 2 : kNan;
  const double angle = std::atan(y / x);
  // atan covers just the right half plane. (-1, 1) gives -π/4 + π = 3π/4, and (1, -1) gives -π/4 +
  // 2π = 7π/4.
  if (x < 0) return angle + pi;
  return y < 0 ? angle + 2 * pi : angle;
}

double SqrtXXaddYYaddZZ(double x, double y, double z) {
  return std::sqrt(x * x + y * y + z * z);
}

double GateTimeFunc::Compute(size_t, const Arguments&, Context&) const {
  return NotByRow(
      ("index based qor::Functions::" + Identifier() + "Func::Compute() should not be used")
          .c_str());
}

std::vector<double> GateTimeFunc::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                          Context& context) const {
  const bool isMeasured =
      mMeasurement.firstOnly && changes.GetRowCount() > 0 &&
      LastValueBefore(context.GetTarget().get(), changes.GetBlocks().front().first).has_value();
  if (isMeasured) return std::vector<double>(changes.GetRowCount(), kNan);
  return ComputeStateToState(changes, arguments, context, mMeasurement);
}

std::vector<double> ComputeStateToState(const CalcCellChanges& changes, const Arguments& arguments,
                                        Context& context, const StateToState& measurement) {
  if (changes.GetRowCount() == 0) return {};
  const SolutionValues x(arguments[0], context);
  const SolutionValues g1(arguments[1], context);
  const SolutionValues g2(arguments[2], context);

  // The row of the last measurement is also where the next one may start, so the walk resumes
  // there and not behind it.
  const size_t start =
      LastValueBefore(context.GetTarget().get(), changes.GetBlocks().front().first).value_or(0);
  bool started = false;
  double startTime = 0;
  size_t toSkip = 0;
  bool found = false;

  const auto tryToStart = [&](size_t row) {
    started = IsInState(g1[row], measurement.firstState) && !std::isnan(x[row]);
    startTime = x[row];
    toSkip = measurement.skipCount;
  };
  const auto valueAt = [&](size_t row) {
    if (row >= x.size() || (found && measurement.firstOnly)) return kNan;
    if (!started) {
      tryToStart(row);
      return kNan;
    }
    if (!IsInState(g2[row], measurement.secondState)) return kNan;
    // With both states 1, a skipCount of 1 and blocks at 1, 2 and 3 seconds, the second is skipped
    // and the third yields 2.
    if (toSkip > 0) {
      --toSkip;
      return kNan;
    }
    const double time = x[row];
    if (std::isnan(time)) return kNan;
    const double value = time - startTime;
    found = true;
    // The same row may open the next measurement; if it doesn't, later rows are tried.
    tryToStart(row);
    return value;
  };
  return RunningValues(changes, valueAt, start);
}

}  // namespace qor::Functions
