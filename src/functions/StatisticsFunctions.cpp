/*
 * Summarises columns and draws random numbers. The free functions reduce a span to one number and
 * pass over NaN; ColumnSummary feeds a whole column to whichever formula it holds. Rms instead
 * gives a running result per row, and RandReal decides which rows get a number before Draw makes
 * it.
 */
#include "src/functions/StatisticsFunctions.h"

#include <algorithm>
#include <cmath>

#include "src/platform/Numbers.h"

namespace qor::Functions {
namespace {

template <class Better>
double Best(std::span<const double> values, Better better) {
  double best = kNan;
  for (double value : values) {
    // Comparisons with NaN are false, so the first number replaces the initial NaN and later NaNs
    // never win. Without any number the result is NaN.
    if (better(value, best) || std::isnan(best)) best = value;
  }
  return best;
}

}  // namespace

double ColumnSummary::Summarise(const Arguments& arguments, Context& context) const {
  return mFormula(Evaluation::SolutionValues(arguments[0], context).All());
}

double Max(std::span<const double> values) {
  return Best(values, [](double a, double b) { return a > b; });
}

double Min(std::span<const double> values) {
  return Best(values, [](double a, double b) { return a < b; });
}

double Mean(std::span<const double> values) {
  double sum = 0;
  size_t count = 0;
  for (double value : values) {
    const bool counts = !std::isnan(value);
    sum += counts ? value : 0;
    count += counts;
  }
  return count == 0 ? kNan : sum / static_cast<double>(count);
}

// Works on a copy, because nth_element reorders its input and can't order NaN.
double Median(std::span<const double> values) {
  std::vector<double> sorted;
  sorted.reserve(values.size());
  std::copy_if(values.begin(), values.end(), std::back_inserter(sorted),
               [](double value) { return !std::isnan(value); });
  if (sorted.empty()) return kNan;
  const auto middle = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 2);
  // Afterwards `middle` holds what a full sort would put there, with nothing larger before it.
  std::nth_element(sorted.begin(), middle, sorted.end());
  if (sorted.size() % 2 == 1) return *middle;
  // For an even count the lower middle value is the largest of the front part: 7, 1, 5, 3 gives (3
  // + 5) / 2 = 4.
  return 0.5 * (*std::max_element(sorted.begin(), middle) + *middle);
}

double StdDev(std::span<const double> values) {
  const double mean = Mean(values);
  if (std::isnan(mean)) return kNan;
  double sum = 0;
  size_t count = 0;
  for (double value : values) {
    if (std::isnan(value)) continue;
    sum += (value - mean) * (value - mean);
    ++count;
  }
  // Divides by one less than the count, so a single value is answered with 0 to avoid 0 / 0. For
  // 2, 4, 6 the squares add up to 8, and the root of 8 / 2 is 2.
  return count < 2 ? 0 : std::sqrt(sum / static_cast<double>(count - 1));
}

std::vector<double> Rms::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                 Context& context) const {
  const Evaluation::SolutionValues x(arguments[0], context);
  // Both totals carry over between rows, so rows must come in order from the first.
  double sum = 0;
  size_t count = 0;
  return RunningValues(changes, [&](size_t row) {
    const double value = x[row];
    if (!std::isnan(value)) {
      sum += value * value;
      ++count;
    }
    // Rows before the first value give 0, and later empty rows repeat the result: 3, NaN, 4 gives
    // 3, 3 and about 3.54.
    return count == 0 ? 0 : std::sqrt(sum / static_cast<double>(count));
  });
}

double RandReal::ValueAt(size_t row, std::span<const double> values, const Arguments& arguments,
                         Context& context) const {
  // The count is optional; without it every row gets a number. A column stands for the row count
  // of the context.
  if (arguments.size() > 2) {
    size_t count = context.GetRowCount();
    if (!arguments[2]->GetColumnGroup()) {
      // Written so that a NaN count is refused as well.
      if (!(values[2] > -1)) {
        context.LogError((Identifier() + "() count argument cannot be negative").c_str());
        return kNan;
      }
      count = SaturateCast<size_t>(values[2]);
    }
    if (row >= count) return kNan;
  }
  return Draw(values[0], values[1]);
}

double RandReal::Draw(double min, double max) const {
  return min + Context::DrawReal() * (max - min);
}

double RandInt::Draw(double min, double max) const {
  // Tested before the casts, since an integer can't hold NaN.
  if (std::isnan(min) || std::isnan(max)) return kNan;
  const int32_t first = SaturateCast<int32_t>(min);
  const int32_t last = SaturateCast<int32_t>(max);
  // Limits in the wrong order give NaN here, while the real-valued draw accepts them.
  return first <= last ? Context::DrawInt(first, last) : kNan;
}

}  // namespace qor::Functions
