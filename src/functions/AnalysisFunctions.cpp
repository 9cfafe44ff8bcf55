/*
 * Collects what a column group holds in the data sets of an experiment into one result column,
 * either as data set ids or as blocks of rows stacked on each other. Both functions get the
 * group's columns from FormulaHost and check the row block before they read anything. On success
 * they rewrite the CalcCellChanges, which come in naming the changed rows and go out naming the
 * result's rows, so the returned values must match them in number and order. The overloads for a
 * single row just hand over to NotByRow.
 */
#include "src/functions/AnalysisFunctions.h"

#include <algorithm>
#include <cmath>

#include "document/qor_udm_data.h"
#include "src/calc/FormulaHost.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace qor::Functions {
namespace {

// The rows `first` to first + length - 1 of each data set's column.
struct RowBlock {
  // Counted from 0, unlike the arguments. The 64 bits keep the length and its product with the
  // number of columns from overflowing.
  int64_t first = 0;
  int64_t length = 0;
};

double EndRow(const Arguments& arguments, Context& context) {
  double end = ScalarArgument(arguments, 2, context);
  arguments[2]->GetSource().TraverseSymbols([&](const std::shared_ptr<_Symbol>& symbol) {
    if (symbol->GetType() != SymbolType::kColumn) return;
    const unsigned groupId = static_cast<const Column&>(*symbol).GetValue();
    // Every column named in the expression for the end row caps it: an end of 500 with a row limit
    // of 200 becomes 200. A NaN stays NaN, because std::min keeps its first argument when the
    // comparison fails.
    end = std::min<double>(end, FormulaHost::For(context.GetExperimentId())->GetRowLimit(groupId));
  });
  return end;
}

// Reads the arguments "startRow" and "endRow", which count from 1. False, with a warning, when they
// make no block, or one that is too long for `columns` of them in one column.
bool ReadRowBlock(const Arguments& arguments, Context& context, size_t columns, RowBlock& block) {
  const double start = ScalarArgument(arguments, 1, context);
  const double end = EndRow(arguments, context);
  // Rows 3 to 7 become first 2, last 6 and length 5; with 4 columns the total is 20. NaN turns
  // into -1, which the test below rejects, and SaturateCast keeps huge numbers within range.
  const int64_t first = std::isnan(start) ? -1 : SaturateCast<int32_t>(start - 1);
  const int64_t last = std::isnan(end) ? -1 : SaturateCast<int32_t>(end - 1);
  block = {first, last - first + 1};
  const int64_t total = static_cast<int64_t>(columns) * block.length;
  if (first >= 0 && last >= first && total <= kQorUdmMaxRowsPastEnd) return true;
  Log(LogLevel::kWarning, "%s, %d: invalid row block <%d,%d> len %lld", "Compute", __LINE__,
      static_cast<int>(first), static_cast<int>(last), static_cast<long long>(block.length));
  return false;
}

// The columns of the group that the argument names; nothing, with a warning, when it isn't a
// column.
bool FindColumns(const Evaluation::_Solution& argument, const Context& context,
                 std::vector<FormulaHost::GroupColumn>& columns) {
  if (const unsigned* groupId = argument.GetColumnGroup()) {
    // A group without columns still counts as found, so callers must cope with an empty list.
    columns = FormulaHost::For(context.GetExperimentId())->GetColumnsOfGroup(*groupId);
    return true;
  }
  const auto& symbols = argument.GetExpression().GetSymbols();
  Log(LogLevel::kWarning, "%s, %d: symbol type, %d", "Compute", __LINE__,
      symbols.empty() ? -1 : static_cast<int>(symbols[0]->GetType()));
  return false;
}

bool HasRows(const CalcCellChanges& changes) {
  if (changes.GetRowCount() > 0) return true;
  Log(LogLevel::kWarning, "%s, %d: invalid CalcCellChanges, first %d, last %d", "Compute", __LINE__,
      changes.FirstRow(), changes.LastRow());
  return false;
}

void ReplaceRows(CalcCellChanges& changes, size_t count) {
  changes.Clear();
  // With a count of 0, count - 1 would wrap around to a huge row number.
  if (count > 0) changes.AddBlock(0, count - 1);
}

}  // namespace

double DataSets::Compute(size_t, const Arguments&, Context&) const {
  return NotByRow("DataSets::Compute(index): this path should never be hit!");
}

std::vector<double> DataSets::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                      Context& context) const {
  std::vector<FormulaHost::GroupColumn> columns;
  if (!FindColumns(*arguments[0], context, columns)) return {0.0};
  // Without row arguments this block of length 1 stands, which gives each id once. For data sets
  // 1, 2 and 5 and rows 1 to 2 the result is 1, 1, 2, 2, 5, 5.
  RowBlock block{0, 1};
  if (arguments.size() > 2 &&
      (!HasRows(changes) || !ReadRowBlock(arguments, context, columns.size(), block)))
    return {0.0};

  std::vector<double> ids;
  for (const FormulaHost::GroupColumn& column : columns)
    ids.insert(ids.end(), static_cast<size_t>(block.length), column.dataSetId);
  ReplaceRows(changes, ids.size());
  return ids;
}

double Analysis::Compute(size_t, const Arguments&, Context&) const {
  return NotByRow("Analysis::Compute(index): this path should never be hit!");
}

std::vector<double> Analysis::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                      Context& context) const {
  if (!HasRows(changes)) return {kNan};
  // As long as the changed rows, since `changes` isn't rewritten when the arguments are unusable;
  // those rows are blanked.
  const std::vector<double> nothing(changes.GetRowCount(), kNan);
  std::vector<FormulaHost::GroupColumn> columns;
  RowBlock block;
  if (!FindColumns(*arguments[0], context, columns) ||
      !ReadRowBlock(arguments, context, columns.size(), block))
    return nothing;
  const auto length = static_cast<size_t>(block.length);
  const auto source = std::find_if(columns.begin(), columns.end(), [&](const auto& column) {
    return column.columnId == changes.GetOnlyTrigger();
  });
  if (source == columns.end()) {
    // The changed rows are the result's own, or can't be told apart by data set: all is new.
    const auto last = static_cast<size_t>(changes.LastRow());
    // Reaches at least to the last changed row, so that older values behind a shorter result are
    // overwritten: 3 columns of 5 rows with a last row of 19 give 20 values, the last five NaN.
    std::vector<double> values(std::max(last + 1, columns.size() * length), kNan);
    for (size_t i = 0; i < columns.size(); ++i) {
      columns[i].values->Read(static_cast<size_t>(block.first),
                              std::span(values).subspan(i * length, length));
    }
    ReplaceRows(changes, values.size());
    return values;
  }

  // Only the rows of one data set have changed: those that lie in the block are taken.
  const size_t offset = static_cast<size_t>(source - columns.begin()) * length;
  // Must be fetched before Clear, as `changes` is refilled below with rows of the result.
  const std::vector<CalcCellChanges::Block> changed = changes.GetBlocks();
  std::vector<double> values;
  changes.Clear();
  for (auto [first, last] : changed) {
    const auto start = static_cast<unsigned long>(block.first);
    // Rows are cut to the block and then moved to the data set's place. For a block of rows 10 to
    // 19, the second data set has offset 10; changed rows 15 to 30 shrink to 15 to 19 and land in
    // result rows 15 to 19.
    first = std::max(first, start);
    last = std::min(last, start + length - 1);
    // Has to come before the length is computed, which would wrap around for a block outside the
    // range.
    if (first > last) continue;
    const size_t position = values.size();
    values.resize(position + (last - first + 1));
    source->values->Read(first, std::span(values).subspan(position));
    changes.AddBlock(offset + first - start, offset + last - start);
  }
  return values.empty() ? std::vector<double>{kNan} : values;
}

}  // namespace qor::Functions
