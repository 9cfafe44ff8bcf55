#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "src/calc/CalcCellChanges.h"
#include "src/calc/Expression.h"
#include "src/calc/Expression_Evaluation.h"

// How far a change of the input rows [first, last] reaches into a calculated column.
struct RowReach {
  bool singleCell = false;  // row 0 only: the column holds one value
  bool all = false;         // every row
  bool toEnd = false;       // from the first row on, to the last row of the data set
  unsigned long widen = 0;  // and this many rows before the first and after the last

  bool operator==(const RowReach&) const = default;
};

// What a calculated column computes with: a formula, and what its names stand for.
//
// Operations that are const may run on several threads at once. To change bindings while others
// compute, change a copy and hand that over.
class ExpressionPackage {
 public:
  using Columns = qor::Evaluation::Context::Columns;
  using Names = qor::Evaluation::Context::Names;

  ExpressionPackage() = default;
  // Throws the qor::Evaluation::Error of a formula that can't be evaluated. An empty one isn't.
  ExpressionPackage(const qor::Expression& expression, const Names& coefficients,
                    const Columns& columns, const Names& variables, unsigned experimentId);

  // Evaluates the formula and collects the names that it uses. Returns null, or why it can't be
  // computed, unknown functions and missing arguments included; that error lives as long as the
  // package keeps this formula. Never throws on account of the formula.
  const qor::Evaluation::Error* SetExpression(const qor::Expression& expression);
  void SetExperimentId(unsigned experimentId) { mExperimentId = experimentId; }

  const qor::Expression& GetExpression() const { return mExpression; }
  const std::set<unsigned>& GetColumnGroupIds() const { return mColumnGroupIds; }
  const std::set<std::string>& GetVariableIds() const { return mVariableIds; }
  // The group of every column symbol as the formula is read, repeats included.
  std::vector<unsigned> GetOrderedColumnIds() const;
  // Whether the values change with the unit of that group's times: not where all that reads them
  // are functions that count in seconds. True for a formula that can't be evaluated (yet).
  bool FollowsTimeUnitOf(unsigned groupId) const;

  // Names that the formula doesn't use may be bound too.
  void SetVariableForId(const std::string& name, double value) { mVariables[name] = value; }
  // Null values are ignored.
  void SetColumnForId(unsigned groupId, std::shared_ptr<qor::Evaluation::ColumnValues> values);

  // Whether the formula makes sense and all its names are bound; says in the log what is missing.
  bool IsComputable(bool log) const;

  // One value for each changed row, or one that stands for all. Rows are widened first where the
  // formula looks for neighbours, and "dataSets" and "analysis" put their own rows in place: write
  // to the rows that `changes` holds afterwards. `target` shows the column being computed.
  // Needs IsComputable(). Throws what functions throw.
  std::shared_ptr<qor::Evaluation::ColumnValues> Compute(
      qor::CalcCellChanges& changes, std::shared_ptr<qor::Evaluation::ColumnValues> target) const;

  // The value for row 0 of the given columns, which take the place of those bound.
  std::shared_ptr<qor::Evaluation::ColumnValues> ComputeForValues(const Columns& columns) const;

  // What the formula's functions answer; false for a formula that can't be evaluated.
  // Calls inside groups and arguments count.
  bool UpdateOnEndOfCollectionOnly() const { return mUpdateOnEndOfCollectionOnly; }
  bool MultiDataset() const { return mMultiDataset; }
  bool ReturnsDatasetIds() const { return mReturnsDatasetIds; }
  // It calls "analysis" or "dataSets": its values, and how many there are, hang on all data sets.
  bool ReadsDataSets() const { return mReadsDataSets; }
  // The result is one number, kept in row 0: every column stands inside a function such as "mean".
  bool ZeroCellOnly() const { return mZeroCellOnly; }

  // The rows that must be recomputed when input rows change, all calls considered, wherever they
  // stand. Needs the columns and variables bound, since some windows come from arguments. Hangs on
  // the formula, its variables and the document's derivative and smoothing points.
  RowReach GetRowReach() const;

  // ---- offered, but not called here

  void SetCoefficientForId(const std::string& name, double value) { mCoefficients[name] = value; }
  // The code of Expression::NumberOfDependentCells; 0, with a warning, while columns are missing.
  int32_t NumberOfDependentCells() const;

 private:
  void CollectNames();
  void CollectFlags();
  size_t CountOwnRows() const;

  qor::Expression mExpression;
  std::shared_ptr<const qor::Evaluation::_Solution> mSolution;
  Names mCoefficients;
  Columns mColumns;
  Names mVariables;
  std::set<unsigned> mColumnGroupIds;
  std::set<std::string> mCoefficientIds;
  std::set<std::string> mVariableIds;
  unsigned mExperimentId = 0;
  bool mUpdateOnEndOfCollectionOnly = false;
  bool mMultiDataset = false;
  bool mReturnsDatasetIds = false;
  bool mReadsDataSets = false;
  bool mZeroCellOnly = false;
  std::shared_ptr<const qor::Evaluation::RowSources> mRowSources;
  std::vector<std::shared_ptr<qor::Evaluation::_Solution>> mNeighbourArguments;
  bool mNeighbours = false;  // changes are widened around empty cells
  // The calls of "analysis" and "dataSets" within a larger formula.
  std::vector<std::shared_ptr<qor::Evaluation::_Solution>> mOwnRowsInside;
};
