/*
 * Builds result columns by shifting, packing, thinning, summing, generating or interpolating
 * values. The ValueAt methods answer for a single row from argument values already worked out,
 * while the Compute methods read whole columns through SolutionValues and hand a lambda to
 * ChangedValues or RunningValues, which asks it for rows. Several of those lambdas carry counters
 * or sums from one row to the next, so they depend on being called in ascending row order. That
 * state is local to one Compute call. Steps holds the row arithmetic that both step functions
 * share.
 */
#include "src/functions/ManipulativeFunctions.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace qor::Functions {
namespace {

using Evaluation::SolutionValues;

bool IsNumber(const Evaluation::_Solution& argument) {
  return argument.GetExtent() == Evaluation::_Solution::Extent::kScalar;
}

// The rows of a column that follow each other without the empty ones.
template <class Keep>
std::vector<double> MovedUp(const CalcCellChanges& changes, std::span<const double> values,
                            Keep keep) {
  // Packed in full before any row is answered, since the value for a row depends on how many were
  // kept above it. With 4, NaN, 7 and a test for NaN, `kept` is 4, 7 and the third row becomes
  // NaN.
  std::vector<double> kept;
  for (size_t row = 0; row < values.size(); ++row) {
    if (keep(row)) kept.push_back(values[row]);
  }
  return ChangedValues(changes, [&](size_t row) { return row < kept.size() ? kept[row] : kNan; });
}

// How many rows a `count` argument asks for: those of a column, or a number.
double CountOfRows(const Evaluation::_Solution& argument, double value, const Context& context) {
  // Without the truncation a count of 2.7 would let row 2 pass a `row < count` test and give three
  // rows instead of two. NaN stays NaN and fails that test for every row.
  return argument.GetColumnGroup() ? static_cast<double>(context.GetRowCount()) : std::trunc(value);
}

// Which rows or values get a step: the first from 0, then every `every`-th.
struct Steps {
  bool valid = false;
  int64_t first = 0;
  int64_t every = 1;

  // Takes `firstRow` counted from 1 and turns it into a position from 0. At most one error is
  // logged, and `valid` stays false after it, so callers must check it before using At().
  Steps(const std::string& function, double firstRow, double skip, Context& context) {
    // Written so that NaN fails, too.
    if (!(firstRow - 1 > -1)) {
      context.LogError((function + "() firstRow argument must be > 0").c_str());
    } else if (!(skip > -1)) {
      context.LogError((function + "() skip argument must be >= 0").c_str());
    } else {
      valid = true;
      first = SaturateCast<int32_t>(firstRow - 1);
      // Widened to 64 bits before adding 1, so the largest int32_t skip doesn't overflow. A skip
      // of 2 gives every third position.
      every = int64_t{SaturateCast<int32_t>(skip)} + 1;
    }
  }

  // The number of the step at a position; -1 when there is none.
  int64_t At(int64_t position) const {
    const int64_t distance = position - first;
    // The sign is tested first because a negative distance can also be divisible. With first = 1
    // and every = 3, position 7 is step 2, and position 5 is none.
    return distance >= 0 && distance % every == 0 ? distance / every : -1;
  }
};

}  // namespace

std::vector<double> ValueFunc::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                       Context& context) const {
  const auto offsets = arguments[0]->Compute(changes, context);
  const SolutionValues x(arguments[1], context);
  // `offsets` holds values for the changed rows only, so it is read by a running position and not
  // by row number. This needs exactly one call per changed row, in order.
  size_t position = 0;
  return ChangedValues(changes, [&](size_t row) {
    const double offset = (*offsets)[position++];
    // 64-bit arithmetic keeps a large offset from overflowing. Row 5 with offset -2 reads row 3; a
    // source before row 0 or past the end gives NaN.
    const int64_t source = static_cast<int64_t>(row) + SaturateCast<int32_t>(offset);
    const bool exists =
        !std::isnan(offset) && source >= 0 && source < static_cast<int64_t>(x.size());
    return exists ? x[static_cast<size_t>(source)] : kNan;
  });
}

// Tells how far away the rows read by Compute can lie, judged by the offset at row 0. The sign is
// dropped, so -3 and 3 both give 3; a NaN offset is logged and counts as 0.
int32_t ValueFunc::NumberOfDependentCells(const std::vector<Expression>& arguments,
                                          Context& context) const {
  if (arguments.empty()) return 0;
  const double offset = Evaluation::Evaluate(arguments[0])->ComputeOneValue(0, context);
  if (std::isnan(offset)) {
    Log(LogLevel::kWarning, "expression '%s' is not supported as a value of offset",
        arguments[0].Description().c_str());
    return 0;
  }
  return SaturateCast<int32_t>(std::abs(offset));
}

double ConstantFunc::ValueAt(size_t row, std::span<const double> values, const Arguments& arguments,
                             Context& context) const {
  const double count = CountOfRows(*arguments[1], values[1], context);
  return static_cast<double>(row) < count ? values[0] : kNan;
}

double IntegerFunc::ValueAt(size_t, std::span<const double> values, const Arguments&,
                            Context&) const {
  // Rounds toward zero, so -2.7 becomes -2, where floor would give -3.
  return std::trunc(values[0]);
}

std::vector<double> SumFunc::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                     Context& context) const {
  const SolutionValues x(arguments[0], context);
  if (IsNumber(*arguments[0]))
    return ChangedValues(changes, [&](size_t row) { return row == 0 ? x[0] : kNan; });
  // Carried from row to row, so a change in one row affects all later sums.
  double sum = 0;
  return RunningValues(changes, [&](size_t row) {
    const double value = x[row];
    if (!std::isnan(value)) sum += value;
    // Row 0 shows its own value, so an empty first row stays empty, while later empty rows repeat
    // the sum: NaN, 2, NaN, 3 gives NaN, 2, 2, 5.
    return row == 0 ? value : sum;
  });
}

std::vector<double> SubsetFunc::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                        Context& context) const {
  const SolutionValues x(arguments[0], context);
  const double start = ScalarArgument(arguments, 1, context);
  const double step = ScalarArgument(arguments, 2, context);
  if (std::isnan(start) || std::isnan(step))
    return std::vector<double>(changes.GetRowCount(), kNan);
  // `next` is the number, from 0, of the value to keep next, and `number` counts the values met.
  // Start 2 and step 3 keep numbers 1, 4 and 7, each in its own row.
  uint64_t next = SaturateCast<uint64_t>(start - 1);
  // A step below 1 counts as 1; with 0, `next` would stay put and nothing after the first match
  // would be kept.
  const uint64_t distance = std::max<uint64_t>(1, SaturateCast<uint64_t>(step));
  uint64_t number = 0;
  return RunningValues(changes, [&](size_t row) {
    // The order of the tests matters: `number` goes up only for a row that has a value.
    if (row >= x.size() || std::isnan(x[row]) || number++ != next) return kNan;
    // The addition is capped so that `next` stops at the largest number instead of wrapping round
    // to a small one.
    next += std::min(distance, std::numeric_limits<uint64_t>::max() - next);
    return x[row];
  });
}

std::vector<double> CollapseFunc::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                          Context& context) const {
  const SolutionValues x(arguments[0], context);
  if (IsNumber(*arguments[0]))
    return ChangedValues(changes, [&](size_t row) { return row == 0 ? x[0] : kNan; });
  const std::span<const double> values = x.All();
  return MovedUp(changes, values, [&](size_t row) { return !std::isnan(values[row]); });
}

std::vector<double> CollapseIndirectFunc::Compute(CalcCellChanges& changes,
                                                  const Arguments& arguments,
                                                  Context& context) const {
  const std::span<const double> y = SolutionValues(arguments[1], context).All();
  // Only Y decides, so an empty row of X is moved up as NaN when Y has a value there.
  return MovedUp(changes, SolutionValues(arguments[0], context).All(),
                 [&](size_t row) { return !std::isnan(y[row]); });
}

double StepFunc::ValueAt(size_t row, std::span<const double> values, const Arguments& arguments,
                         Context& context) const {
  // Values 0 to 4 are start, increment, count, firstRow and skip.
  const Steps steps(Identifier(), values[3], values[4], context);
  if (!steps.valid) return kNan;
  // The count of rows is measured from row 0, whatever the first row is.
  const double rows =
      CountOfRows(*arguments[2], values[2], context) * static_cast<double>(steps.every);
  const int64_t step = steps.At(static_cast<int64_t>(row));
  // With start 10, increment 5, count 3, firstRow 2 and skip 1, `rows` is 6 and rows 1, 3 and 5
  // get 10, 15 and 20. With firstRow 4 just rows 3 and 5 are left, holding 10 and 15.
  if (step < 0 || !(static_cast<double>(row) < rows)) return kNan;
  return values[0] + static_cast<double>(step) * values[1];
}

std::vector<double> StepColumnBasedFunc::Compute(CalcCellChanges& changes,
                                                 const Arguments& arguments,
                                                 Context& context) const {
  const SolutionValues x(arguments[0], context);
  const double start = ScalarArgument(arguments, 1, context);
  const double increment = ScalarArgument(arguments, 2, context);
  const Steps steps(Identifier(), ScalarArgument(arguments, 3, context),
                    ScalarArgument(arguments, 4, context), context);
  // The increment is only complained about when the steps are valid, so one call logs one error at
  // most.
  if (steps.valid && std::isnan(increment))
    context.LogError("stepColumnBased() increment argument cannot be NAN");
  if (steps.valid && increment == 0)
    context.LogError("stepColumnBased() increment argument cannot be 0");
  if (!steps.valid || std::isnan(increment) || increment == 0)
    return std::vector<double>(changes.GetRowCount(), kNan);

  // Counts values, not rows, and is what Steps takes as the position. For 8, NaN, 9, 7 with start
  // 1, increment 2, firstRow 1 and skip 1, row 0 gets 1 and row 3 gets 3.
  int64_t number = 0;
  return RunningValues(changes, [&](size_t row) {
    if (row >= x.size() || std::isnan(x[row])) return kNan;
    const int64_t step = steps.At(number++);
    return step < 0 ? kNan : start + static_cast<double>(step) * increment;
  });
}

std::vector<double> InterpolateFunc::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                             Context& context) const {
  const std::span<const double> x = SolutionValues(arguments[0], context).All();
  const SolutionValues y(arguments[1], context);
  // Measured against itself, a column would have no Y in the very gaps to be filled, so the row
  // number takes its place.
  const bool byPosition = arguments[0]->GetSource() == arguments[1]->GetSource();
  const auto place = [&](size_t row) { return byPosition ? static_cast<double>(row) : y[row]; };

  size_t next = 0;  // the first row with a value after the present one
  // x.size() means that no value has been met yet.
  size_t previous = x.size();
  return ChangedValues(changes, [&](size_t row) {
    if (row >= x.size()) return kNan;
    // Both markers only move forward, so the column is walked once for all rows together. Rows
    // that aren't asked for are still passed here, which keeps `previous` at the last value up to
    // `row`.
    for (; next < x.size() && (next <= row || std::isnan(x[next])); ++next) {
      if (!std::isnan(x[next])) previous = next;
    }
    if (!std::isnan(x[row])) return x[row];
    // Gaps before the first value or after the last have just one neighbour and stay empty.
    if (previous == x.size() || next == x.size()) return kNan;
    // For 10, NaN, NaN, 16 by position, row 1 gets 10 + 6 * 1 / 3 = 12. With Y at 0, 1, 2, 4 it
    // gets 10 + 6 * 1 / 4 = 11.5.
    return x[previous] + (x[next] - x[previous]) * (place(row) - place(previous)) /
                             (place(next) - place(previous));
  });
}

}  // namespace qor::Functions
