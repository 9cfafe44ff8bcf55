/*
 * Smooths a column with a weighted moving average whose width comes from the experiment's
 * FormulaHost. Compute places a window for each row asked for, and WeightedMean averages it around
 * that row, which need not be in the middle.
 */
#include "src/functions/SmoothingFunctions.h"

#include <algorithm>
#include <cmath>

#include "src/calc/FormulaHost.h"
#include "src/platform/Numbers.h"

namespace qor::Functions {
namespace {

// The mean of the window's values, whose weights fall from its width by one with each row away from
// `center`.
double WeightedMean(std::span<const double> window, size_t center) {
  double sum = 0;
  double weights = 0;
  for (size_t i = 0; i < window.size(); ++i) {
    // An empty cell adds to neither total. For 10, NaN, 40 around the middle, the weights 2 and 2
    // give 100 / 4 = 25.
    if (std::isnan(window[i])) continue;
    const size_t distance = i > center ? i - center : center - i;
    const auto weight = static_cast<double>(window.size() - distance);
    sum += weight * window[i];
    weights += weight;
  }
  return weights > 0 ? sum / weights : kNan;
}

}  // namespace

std::vector<double> SmoothAve::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                       Context& context) const {
  const size_t points = FormulaHost::For(context.GetExperimentId())->GetSmoothingPoints();
  const Evaluation::SolutionValues x(arguments[0], context);
  // Must come before the width, where 0 - 1 would wrap round.
  if (x.size() == 0) return {kNan};
  // Rounds down to an odd width, so 8 points give 7.
  const size_t width = (std::min(x.size(), points) - 1) / 2 * 2 + 1;
  return ChangedValues(changes, [&](size_t row) {
    if (row >= x.size()) return kNan;
    if (width == 1) return x[row];
    // With 10 rows and width 5, row 1 starts at 0 and row 9 at 5, with centers 1 and 4.
    const size_t first = std::min(row - std::min(row, width / 2), x.size() - width);
    return WeightedMean(x.Rows(first, width), row - first);
  });
}

int32_t SmoothAve::NumberOfDependentCells(const std::vector<Expression>&, Context& context) const {
  // Not halved, because a shifted window at an end reaches up to its width less one row away.
  return SaturateCast<int32_t>(FormulaHost::For(context.GetExperimentId())->GetSmoothingPoints());
}

}  // namespace qor::Functions
