/*
 * Supplies the behaviour that built-in functions share, mostly by turning one form of Compute into
 * the other. Row functions gather argument values and hand them to ValueAt, summaries repeat one
 * result for the changed rows, and a series answers for a single row by computing a block of one.
 * The free helpers read scalars, units and earlier values for the derived classes.
 */
#include "src/functions/FunctionBase.h"

#include <algorithm>
#include <cmath>

#include "src/calc/FormulaHost.h"
#include "src/host/Logger.h"

namespace qor::Functions {

Error::Error(std::vector<std::string> texts) : mTexts(std::move(texts)) {
  // Joined once here, because what() returns a pointer into the stored string: "a" and "b" become
  // "a, b".
  for (const std::string& text : mTexts) mWhat += (mWhat.empty() ? "" : ", ") + text;
}

unsigned FunctionBase::NumberOfRequiredArguments() const {
  return static_cast<unsigned>(
      std::count_if(mInfo.arguments.begin(), mInfo.arguments.end(),
                    [](const ArgumentDescription& argument) { return !argument.isOptional; }));
}

std::vector<ArgumentDescription> FunctionBase::ArgumentDescriptions(unsigned) const {
  return mInfo.arguments;
}

int32_t FunctionBase::NumberOfDependentCells(const std::vector<Expression>&, Context&) const {
  return mInfo.dependentCells;
}

double FunctionBase::NotByRow(const char* text) {
  Log(LogLevel::kError, "%s", text);
  return kNan;
}

double RowFunction::Compute(size_t row, const Arguments& arguments, Context& context) const {
  std::vector<double> values;
  for (const auto& argument : arguments) values.push_back(argument->ComputeOneValue(row, context));
  return ValueAt(row, values, arguments, context);
}

std::vector<double> RowFunction::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                         Context& context) const {
  std::vector<std::shared_ptr<Evaluation::ColumnValues>> columns;
  for (const auto& argument : arguments) columns.push_back(argument->Compute(changes, context));
  std::vector<double> values(arguments.size());
  size_t position = 0;
  return ChangedValues(changes, [&](size_t row) {
    // The argument columns are indexed by position among the changed rows, not by row number: for
    // rows 3, 4 and 9 the positions are 0, 1 and 2. This relies on ChangedValues calling once per
    // row, in ascending order.
    for (size_t i = 0; i < values.size(); ++i) values[i] = (*columns[i])[position];
    ++position;
    return ValueAt(row, values, arguments, context);
  });
}

double SummaryFunction::Compute(size_t, const Arguments& arguments, Context& context) const {
  return Summarise(arguments, context);
}

std::vector<double> SummaryFunction::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                             Context& context) const {
  // Summarise runs once, even when no row has changed and the result is empty.
  return std::vector<double>(changes.GetRowCount(), Summarise(arguments, context));
}

double SeriesFunction::Compute(size_t row, const Arguments& arguments, Context& context) const {
  CalcCellChanges changes;
  changes.AddBlock(row, row);
  const std::vector<double> values = Compute(changes, arguments, context);
  // An empty result becomes NaN, so callers get a number either way.
  return values.empty() ? kNan : values[0];
}

bool SeriesFunction::HasChangedRows(const CalcCellChanges& changes) const {
  if (changes.GetRowCount() > 0) return true;
  Log(LogLevel::kWarning, "%s: invalid CalcCellChanges, first %d, last %d", Identifier().c_str(),
      changes.FirstRow(), changes.LastRow());
  return false;
}

std::optional<size_t> LastValueBefore(const Evaluation::ColumnValues* column, size_t row) {
  if (!column) return std::nullopt;
  std::vector<double> values;
  // Reads backwards in blocks of up to 256 rows, so a nearby value is found without loading the
  // whole column. From row 600 the blocks start at 344, 88 and 0. The inner loop leaves `end` at
  // `first`, where the next block stops.
  for (size_t end = row; end > 0;) {
    const size_t first = end - std::min<size_t>(end, 256);
    values.resize(end - first);
    column->Read(first, values);
    for (; end > first; --end) {
      if (!std::isnan(values[end - 1 - first])) return end - 1;
    }
  }
  return std::nullopt;
}

double ScalarArgument(const Arguments& arguments, size_t index, Context& context) {
  // NaN lets callers treat an omitted argument like an empty cell.
  return index < arguments.size() ? arguments[index]->ComputeOneValue(0, context) : kNan;
}

double SecondsPerUnit(const Evaluation::_Solution& argument, Context& context) {
  const unsigned* const groupId = argument.GetColumnGroup();
  return groupId ? FormulaHost::For(context.GetExperimentId())->GetSecondsPerUnit(*groupId) : 1;
}

}  // namespace qor::Functions
