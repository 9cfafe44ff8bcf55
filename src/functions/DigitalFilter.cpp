/*
 * Filters a Y column recursively, or follows its maximum as that decays along X. The block-wise
 * Compute sends the decay type to ComputeDecay; for the others, Design makes a filter section from
 * the X spacing, ripple and cut-offs. Both paths recover their state from the rows before the
 * first changed one, using the inputs and the results in the target column. RunningValues then
 * walks the rows in order while a lambda carries that state along.
 */
#include "src/functions/DigitalFilter.h"

#include <algorithm>
#include <cmath>

#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace qor::Functions {
namespace {

using Evaluation::SolutionValues;

// The last values before `row`, at most `count` of them, the newest last.
std::vector<double> LastValues(const Evaluation::ColumnValues* column, size_t row, size_t count) {
  // LastValueBefore looks strictly before its row, so feeding each found row back in steps over
  // gaps. From row 5 with values in rows 4 and 2, this collects row 4, then row 2; the reversal
  // restores column order. A null column gives an empty result.
  std::vector<double> values;
  while (values.size() < count) {
    const std::optional<size_t> found = LastValueBefore(column, row);
    if (!found) break;
    row = *found;
    values.push_back((*column)[row]);
  }
  std::reverse(values.begin(), values.end());
  return values;
}

std::span<const double> Newest(const std::vector<double>& values, size_t count) {
  // The span points into `values`, so a later push_back to that vector may leave it dangling.
  return std::span(values).last(std::min(count, values.size()));
}

// The first row that has a value, as the one before it has: the two give the spacing of all.
std::optional<size_t> SecondOfNeighbours(const SolutionValues& x) {
  for (size_t row = 1; row < x.size(); ++row)
    if (!std::isnan(x[row]) && !std::isnan(x[row - 1])) return row;
  return std::nullopt;
}

// A maximum that fades: the last point at which the output followed the input.
struct Envelope {
  double x = kNan;
  double y = kNan;

  bool IsKnown() const { return !std::isnan(x) && !std::isnan(y); }
};

// The envelope before `row`, found in the outputs that the column holds.
Envelope FindEnvelope(const Evaluation::ColumnValues* outputs, const SolutionValues& x,
                      const SolutionValues& y, size_t row) {
  if (!outputs) return {};
  while (row > 0) {
    --row;
    const Envelope envelope{x[row], y[row]};
    // Where ComputeDecay lets an input through, the output is that very number, so exact equality
    // marks the row. Rows without X are skipped: no decay can be measured from them.
    if (envelope.IsKnown() && (*outputs)[row] == envelope.y) return envelope;
  }
  return {};
}

}  // namespace

double DigitalFilter::Compute(size_t, const Arguments&, Context&) const {
  return NotByRow("index based qor::Functions::DigitalFilter::Compute() should not be used");
}

// An edit that changes the spacing lies no later than the neighbours that now give it, and must
// reach back to row 0.
int32_t DigitalFilter::NumberOfDependentCells(const std::vector<Expression>& arguments,
                                              Context& context) const {
  const int32_t cells = GetInfo().dependentCells;
  if (mType == FilterType::kTimeDecay || arguments.size() < 2) return cells;
  const auto row = SecondOfNeighbours(SolutionValues(Evaluation::Evaluate(arguments[1]), context));
  // If rows 6 and 7 give the spacing, the reach is at least 7 rows. Without neighbours every row
  // is recomputed.
  return row ? std::max(cells, SaturateCast<int32_t>(static_cast<double>(*row))) : -3;
}

filter::Section DigitalFilter::Design(const Arguments& arguments, Context& context) const {
  const SolutionValues x(arguments[1], context);
  const std::optional<size_t> row = SecondOfNeighbours(x);
  const double samplingRate = row ? 1 / (x[*row] - x[*row - 1]) : kNan;
  const double ripple = ScalarArgument(arguments, 2, context);
  // As a fraction of the sampling rate: X steps of 0.05 give a rate of 20, so a cut-off of 5
  // becomes 0.25.
  const double cutoff = ScalarArgument(arguments, 3, context) / samplingRate;
  const bool isBand = mType == FilterType::kBandPass || mType == FilterType::kBandStop;
  if (!isBand && (cutoff < 0 || cutoff > 0.5))
    throw Error({Identifier(), "invalid-cutoff", FormatFixed(cutoff, 6)});
  if (ripple < 0 || ripple > 29)
    throw Error({Identifier(), "invalid-ripple", FormatFixed(ripple, 6)});
  if (!isBand) return filter::LowOrHighPass(mType == FilterType::kHighPass, cutoff, ripple);
  const double highCutoff = ScalarArgument(arguments, 4, context) / samplingRate;
  return filter::BandPassOrStop(mType == FilterType::kBandStop, cutoff, highCutoff, ripple);
}

std::vector<double> DigitalFilter::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                           Context& context) const {
  if (mType == FilterType::kTimeDecay) return ComputeDecay(changes, arguments, context);
  if (context.GetRowCount() == 0) {
    Log(LogLevel::kWarning, "%s: no data", Identifier().c_str());
    return {kNan};
  }
  // Must precede front() below, which needs a block to exist.
  if (!HasChangedRows(changes)) return {kNan};

  const filter::Section section = Design(arguments, context);
  const SolutionValues y(arguments[0], context);
  const size_t first = changes.GetBlocks().front().first;
  std::vector<double> inputs = LastValues(&y, first, section.poles);
  std::vector<double> outputs = LastValues(context.GetTarget().get(), first, section.poles);
  return RunningValues(
      changes,
      [&](size_t row) {
        const double input = row < y.size() ? y[row] : kNan;
        // Returns before either history grows, so filtering continues across a gap as if it
        // weren't there.
        if (std::isnan(input)) return kNan;
        inputs.push_back(input);
        const std::span<const double> newestInputs = Newest(inputs, section.poles + 1);
        const std::span<const double> newestOutputs = Newest(outputs, section.poles);
        double output = section.Next(newestInputs, newestOutputs);
        // Four poles need the whole past to stay stable. What can't be filtered goes through.
        const bool isComplete = newestOutputs.size() + 1 == newestInputs.size();
        // With four poles, four earlier inputs and no stored outputs, the first four values pass
        // unfiltered. Each adds an output, so the fifth finds 4 + 1 = 5 and can be filtered.
        if (std::isnan(output) || (section.poles == 4 && !isComplete)) output = input;
        outputs.push_back(output);
        return output;
      },
      first);
}

std::vector<double> DigitalFilter::ComputeDecay(const CalcCellChanges& changes,
                                                const Arguments& arguments,
                                                Context& context) const {
  const double timeConstant = ScalarArgument(arguments, 2, context);
  // Zero would be a divisor below, and NaN is also what a missing argument gives.
  if (timeConstant == 0 || std::isnan(timeConstant)) {
    Log(LogLevel::kWarning, "%s: invalid coefficient %f", Identifier().c_str(), timeConstant);
    return {kNan};
  }
  if (!HasChangedRows(changes)) return {kNan};
  const SolutionValues y(arguments[0], context);
  const SolutionValues x(arguments[1], context);
  const size_t first = changes.GetBlocks().front().first;
  if (x.size() <= first) {
    Log(LogLevel::kWarning, "%s: not enough data, need %zu, have %zu", Identifier().c_str(),
        first + 1, x.size());
    return {kNan};
  }

  Envelope envelope = FindEnvelope(context.GetTarget().get(), x, y, first);
  return RunningValues(
      changes,
      [&](size_t row) {
        if (row >= x.size()) return kNan;
        const Envelope input{x[row], y[row]};
        // Measured from the envelope's own point, not the previous row: from y 10 at x 0 with time
        // constant 2, x 2 gives about 3.68. An input of 3 then yields 3.68, while 5 passes and
        // becomes the new envelope.
        const double faded = envelope.y * std::exp(-(input.x - envelope.x) / timeConstant);
        // An empty Y takes the faded value; it needs its own test because comparisons with NaN are
        // false.
        if (input.y < faded || (std::isnan(input.y) && !std::isnan(faded))) return faded;
        if (input.IsKnown()) envelope = input;
        return input.y;
      },
      first);
}

}  // namespace qor::Functions
