#include "src/functions/MiscellaneousFunctions.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "src/host/Logger.h"

namespace qor::Functions {
namespace {

using Evaluation::SolutionValues;

struct RateSettings {
  double interval;   // the length of a window in units of X
  double rearm;      // a peak ends below this fraction of a window's range
  double detect;     // and begins above this one
  double threshold;  // windows whose range is no larger hold no peak
  double offset;     // from the start of one window to that of the next, when windows overlap

  // Windows that don't overlap follow each other.
  bool HasOffset() const { return interval > offset; }
};

// A fraction; above 1 it is meant as a percentage.
double Fraction(double value) {
  return value > 1 ? value / 100 : value;
}

RateSettings ReadSettings(const Arguments& arguments, Context& context) {
  const auto read = [&](size_t index, double otherwise) {
    return index < arguments.size() ? ScalarArgument(arguments, index, context) : otherwise;
  };
  const double m1 = Fraction(read(3, 0.4));
  const double m2 = Fraction(read(4, 0.6));
  const double interval = read(2, kNan);
  return {interval, std::min(m1, m2), std::max(m1, m2), read(5, 0), read(6, interval)};
}

// The peaks in a unit of X. Every value counts that rises to the upper level after one at the lower
// level; it moves to the highest one before the next of those.
double RateOfPeaks(std::span<const double> x, std::span<const double> y,
                   const RateSettings& settings) {
  double min = std::numeric_limits<double>::infinity();
  double max = -min;
  for (const double value : y) {
    if (value < min) min = value;
    if (value > max) max = value;
  }
  const double range = max - min;
  if (settings.threshold >= range) return 0;
  const double upper = min + range * settings.detect;
  const double lower = min + range * settings.rearm;

  size_t peaks = 0;
  size_t firstPeak = 0;
  size_t lastPeak = 0;
  bool isArmed = true;
  for (size_t i = 0; i < y.size(); ++i) {
    if (y[i] >= upper && (isArmed || y[i] > y[lastPeak])) {
      peaks += isArmed;
      isArmed = false;
      lastPeak = i;
      if (peaks == 1) firstPeak = i;
    }
    if (y[i] <= lower) isArmed = true;
  }
  if (peaks < 2 || x[lastPeak] == x[firstPeak]) return 0;
  return static_cast<double>(peaks - 1) / (x[lastPeak] - x[firstPeak]);
}

// The first row after `row` that lies so far from it; x.size() when there is none.
size_t FindDistance(std::span<const double> x, size_t row, double distance) {
  size_t found = row + 1;
  while (found < x.size() && !(std::abs(x[found] - x[row]) >= distance)) ++found;
  return std::min(found, x.size());
}

}  // namespace

std::vector<double> Delta::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                   Context& context) const {
  if (changes.GetRowCount() == 0) return {};
  const SolutionValues x(arguments[0], context);
  const size_t first = std::min<size_t>(changes.GetBlocks().front().first, x.size());
  double previous = kNan;
  return RunningValues(
      changes,
      [&](size_t row) {
        if (row >= x.size() || std::isnan(x[row])) return kNan;
        const double delta = x[row] - previous;
        previous = x[row];
        return delta;
      },
      LastValueBefore(&x, first).value_or(first));
}

double Rate::Compute(size_t, const Arguments&, Context&) const {
  return NotByRow("Rate::Compute(index): this path should never be hit!");
}

std::vector<double> Rate::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                  Context& context) const {
  const std::span<const double> y = SolutionValues(arguments[0], context).All();
  const std::span<const double> x = SolutionValues(arguments[1], context).All();
  if (x.empty()) {
    Log(LogLevel::kWarning, "%s, %d: startIndex %d exceeds data size (%zu)", __func__, __LINE__, 0,
        x.size());
    return {kNan};
  }
  const auto isNumber = [](double value) { return !std::isnan(value); };
  const auto first = std::find_if(x.begin(), x.end(), isNumber);
  const auto last = std::find_if(x.rbegin(), x.rend(), isNumber);
  if (first == x.end()) return {kNan};

  RateSettings settings = ReadSettings(arguments, context);
  const double delta = std::abs(*last - *first);
  if (std::isnan(settings.interval)) settings.interval = delta / 10;
  if (settings.interval <= 0 || settings.interval > delta) {
    Log("%s, %d: invalid interval %f (delta %f)", "Compute", __LINE__, settings.interval, delta);
    return {kNan};
  }
  Log("%s, %d: interval %f, tMin %f, tMax %f (delta %f), offset %f", "Compute", __LINE__,
      settings.interval, *first, *last, delta, settings.offset);

  // A rate by itself counts in X's own unit.
  const double unit = mUnit == 1 ? 1 : mUnit / SecondsPerUnit(*arguments[1], context);

  // Where windows begin hangs on all those before, so there is no going on from a later row.
  std::vector<double> rates(x.size(), kNan);
  for (auto row = static_cast<size_t>(first - x.begin());
       row < x.size() && !(settings.offset > *last - x[row]);) {
    const size_t end = FindDistance(x, row, settings.interval);
    if (end < x.size()) {
      rates[row] =
          unit * RateOfPeaks(x.subspan(row, end - row), y.subspan(row, end - row), settings);
    }
    row = settings.HasOffset() ? FindDistance(x, row, settings.offset) : end + 1;
    while (row < x.size() && std::isnan(x[row])) ++row;
  }
  return ChangedValues(changes, [&](size_t row) { return row < rates.size() ? rates[row] : kNan; });
}

}  // namespace qor::Functions
