#include "src/functions/CalculusFunctions.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "src/calc/FormulaHost.h"
#include "src/platform/Numbers.h"

namespace qor::Functions {
namespace {

using Evaluation::SolutionValues;

// Points of a curve, none of them empty.
struct Curve {
  std::span<const double> x;
  std::span<const double> y;
};

bool IsPoint(double x, double y) {
  return !std::isnan(x) && !std::isnan(y);
}

// The points in a range of rows.
class Points {
 public:
  Points(std::span<const double> x, std::span<const double> y) : mCurve{x, y} {
    size_t empty = 0;
    for (size_t i = 0; i < x.size(); ++i) empty += !IsPoint(x[i], y[i]);
    if (empty == 0) return;
    mX.reserve(x.size() - empty);
    mY.reserve(x.size() - empty);
    for (size_t i = 0; i < x.size(); ++i) {
      if (!IsPoint(x[i], y[i])) continue;
      mX.push_back(x[i]);
      mY.push_back(y[i]);
    }
    mCurve = {mX, mY};
  }
  const Curve& GetCurve() const { return mCurve; }

 private:
  std::vector<double> mX;
  std::vector<double> mY;
  Curve mCurve;
};

// Computes the changed rows, block by block, with a function that gives a value for each point of a
// curve. It sees the points of the block and `margin` more on each side.
template <class Function>
std::vector<double> ValuesOfCurve(const CalcCellChanges& changes, const Arguments& arguments,
                                  Context& context, size_t margin, Function function) {
  const SolutionValues y(arguments[0], context);
  const SolutionValues x(arguments[1], context);
  const size_t rowCount = x.size();
  std::vector<double> result;
  result.reserve(changes.GetRowCount());
  for (const auto& [first, last] : changes.GetBlocks()) {
    size_t start = std::min<size_t>(first, rowCount);
    size_t pointsBefore = 0;
    while (start > 0 && pointsBefore < margin) {
      --start;
      pointsBefore += IsPoint(x[start], y[start]);
    }
    size_t end = std::min<size_t>(last + 1, rowCount);
    for (size_t found = 0; end < rowCount && found < margin; ++end)
      found += IsPoint(x[end], y[end]);

    const Points points(x.Rows(start, end - start), y.Rows(start, end - start));
    const std::vector<double> values = function(points.GetCurve());
    auto value = values.begin() + static_cast<std::ptrdiff_t>(pointsBefore);
    for (size_t row = first; row <= last; ++row)
      result.push_back(row < rowCount && IsPoint(x[row], y[row]) ? *value++ : kNan);
  }
  return result;
}

// For the point at `center`: the weighted sum of the slopes of the lines between the points at 1,
// 2, … halfWidth places before and after it. The innermost line weighs halfWidth, the outermost 1.
// Where the curve ends, its last point stands in for those beyond.
double SlopeAt(const Curve& curve, size_t center, size_t halfWidth) {
  const size_t lastPoint = curve.x.size() - 1;
  const auto weighted = [&](size_t distance, double weight) {
    const size_t low = center - std::min(center, distance);
    const size_t high = std::min(center + distance, lastPoint);
    return (curve.y[high] - curve.y[low]) * weight / (curve.x[high] - curve.x[low]);
  };
  // From here on all lines are the one between the ends of the curve.
  const size_t reach = std::min(halfWidth, std::max(center, lastPoint - center));
  double sum = 0;
  for (size_t distance = 1; distance <= reach; ++distance)
    sum += weighted(distance, static_cast<double>(halfWidth - distance + 1));
  if (const auto rest = static_cast<double>(halfWidth - reach); rest > 0)
    sum += weighted(halfWidth, rest * (rest + 1) / 2);
  return sum;
}

// The mean of which SlopeAt() gives the sum; NaN when a line joins points with the same X.
double MeanSlope(double sum, size_t halfWidth) {
  const auto width = static_cast<double>(halfWidth);
  const double slope = sum / (width * (width + 1) / 2);
  return std::abs(slope) <= std::numeric_limits<double>::max() ? slope : kNan;
}

// The slope at each point; NaN where points of the window have the same X.
std::vector<double> Slopes(const Curve& curve, size_t halfWidth) {
  const size_t count = curve.x.size();
  std::vector<double> slopes(count);

  // Points that have their whole window: line by line over runs of them, which takes the processor
  // a fraction of the time.
  constexpr size_t kRunLength = 1024;
  const size_t innerFirst = std::min(halfWidth, count);
  const size_t innerEnd = std::max(innerFirst, count - innerFirst);
  for (size_t first = innerFirst; first < innerEnd; first += kRunLength) {
    const size_t length = std::min(kRunLength, innerEnd - first);
    double* const sums = slopes.data() + first;
    for (size_t distance = 1; distance <= halfWidth; ++distance) {
      const auto weight = static_cast<double>(halfWidth - distance + 1);
      const double* const lowX = curve.x.data() + first - distance;
      const double* const lowY = curve.y.data() + first - distance;
      const double* const highX = curve.x.data() + first + distance;
      const double* const highY = curve.y.data() + first + distance;
      for (size_t i = 0; i < length; ++i)
        sums[i] += (highY[i] - lowY[i]) * weight / (highX[i] - lowX[i]);
    }
  }
  for (size_t i = 0; i < innerFirst; ++i) slopes[i] = SlopeAt(curve, i, halfWidth);
  for (size_t i = innerEnd; i < count; ++i) slopes[i] = SlopeAt(curve, i, halfWidth);

  for (double& slope : slopes) slope = MeanSlope(slope, halfWidth);
  return slopes;
}

// The slopes of the slopes. Where some are missing, the others of the window do; a point without a
// slope counts from the last one before it that has one. Nothing outside the window is looked at,
// so that a value doesn't hang on rows that are far away.
std::vector<double> SecondSlopes(const Curve& curve, size_t halfWidth) {
  const std::vector<double> first = Slopes(curve, halfWidth);
  std::vector<double> second = Slopes({curve.x, first}, halfWidth);
  for (size_t i = 0; i < second.size(); ++i) {
    if (!std::isnan(second[i])) continue;
    const size_t start = i - std::min(i, halfWidth);
    const size_t length = std::min(i + halfWidth + 1, first.size()) - start;
    const auto window = std::span(first).subspan(start, length);
    const auto upToHere = std::ranges::count_if(window.first(i - start + 1),
                                                [](double slope) { return !std::isnan(slope); });
    if (upToHere == 0) continue;
    const Points points(curve.x.subspan(start, length), window);
    const auto center = static_cast<size_t>(upToHere - 1);
    second[i] = MeanSlope(SlopeAt(points.GetCurve(), center, halfWidth), halfWidth);
  }
  return second;
}

double ParabolaSlope(const double* x, const double* y, int order) {
  const double before = x[0] - x[-1];
  const double after = x[1] - x[0];
  const double whole = x[1] - x[-1];
  if (before == 0 || after == 0 || whole == 0) return kNan;
  const double rise = y[0] - y[-1];
  const double nextRise = y[1] - y[0];
  return order == 1 ? (rise * after / before + nextRise * before / after) / whole
                    : 2 * (nextRise / after - rise / before) / whole;
}

// The window that a formula asks for; nothing when it leaves that to the document.
std::optional<double> WantedPoints(double argument) {
  return argument >= 3 ? std::optional(argument) : std::nullopt;
}

unsigned DocumentPoints(unsigned experimentId) {
  return FormulaHost::For(experimentId)->GetDerivativePoints();
}

}  // namespace

std::vector<ArgumentDescription> Derivative::ArgumentDescriptions(unsigned experimentId) const {
  std::vector<ArgumentDescription> arguments = GetInfo().arguments;
  arguments.back().defaultValue = std::to_string(DocumentPoints(experimentId));
  return arguments;
}

int32_t Derivative::NumberOfDependentCells(const std::vector<Expression>& arguments,
                                           Context& context) const {
  std::optional<double> wanted;
  if (arguments.size() > 2 && !arguments[2].IsEmpty())
    wanted = WantedPoints(Evaluation::Evaluate(arguments[2])->ComputeOneValue(0, context));
  // The client is told the whole window where a formula names it.
  const double reach = wanted ? std::trunc(*wanted) : DocumentPoints(context.GetExperimentId()) / 2;
  return SaturateCast<int32_t>(reach * mOrder);
}

double Derivative::Compute(size_t, const Arguments&, Context&) const {
  return NotByRow("index based qor::Functions::Derivative::Compute() should not be used");
}

std::vector<double> Derivative::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                        Context& context) const {
  if (context.GetRowCount() == 0 || !HasChangedRows(changes)) return {kNan};
  const std::optional<double> wanted = WantedPoints(ScalarArgument(arguments, 2, context));
  const size_t points = wanted ? SaturateCast<uint32_t>(std::nearbyint(*wanted))
                               : DocumentPoints(context.GetExperimentId());
  const size_t halfWidth = points / 2;
  if (mOrder == 1) {
    return ValuesOfCurve(changes, arguments, context, halfWidth,
                         [&](const Curve& curve) { return Slopes(curve, halfWidth); });
  }
  return ValuesOfCurve(changes, arguments, context, 2 * halfWidth,
                       [&](const Curve& curve) { return SecondSlopes(curve, halfWidth); });
}

double DerivativeTimeShift::Compute(size_t, const Arguments&, Context&) const {
  return NotByRow("index based qor::Functions::DerivativeTimeShift::Compute() should not be used");
}

std::vector<double> DerivativeTimeShift::Compute(CalcCellChanges& changes,
                                                 const Arguments& arguments,
                                                 Context& context) const {
  if (context.GetRowCount() == 0 || !HasChangedRows(changes)) return {kNan};
  return ValuesOfCurve(changes, arguments, context, 1, [this](const Curve& curve) {
    std::vector<double> values(curve.x.size(), kNan);
    for (size_t i = 1; i + 1 < values.size(); ++i)
      values[i] = ParabolaSlope(&curve.x[i], &curve.y[i], mOrder);
    return values;
  });
}

double Integral::Compute(size_t, const Arguments&, Context&) const {
  return NotByRow("Integral::Compute(index): this path should never be hit!");
}

std::vector<double> Integral::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                      Context& context) const {
  if (!HasChangedRows(changes)) return {kNan};
  const std::span<const double> y = SolutionValues(arguments[0], context).All();
  const std::span<const double> x = SolutionValues(arguments[1], context).All();
  const double unit = Has(kSeconds) ? SecondsPerUnit(*arguments[1], context) : 1;
  double sum = 0;
  double previousX = 0;
  double previousY = 0;
  return RunningValues(changes, [&](size_t row) {
    if (row >= x.size() || !IsPoint(x[row], y[row])) return kNan;
    sum += unit * (x[row] - previousX) * (previousY + y[row]) * 0.5;
    previousX = x[row];
    previousY = y[row];
    return sum;
  });
}

}  // namespace qor::Functions
