/*
 * Turns a formula into a solution that can be computed, and works out which rows a change of its
 * input touches. SetExpression comes first: it evaluates the formula, then gathers the names it
 * uses and the flags of its functions, on which the other methods rely. IsComputable compares
 * those names with the bound coefficients, columns and variables. Compute builds a fresh Context
 * from the bindings, enlarges the changed rows where the formula needs it and runs the solution,
 * while GetRowReach walks the formula call by call.
 */
#include "src/calc/Expression_Package.h"

#include <algorithm>
#include <cstdlib>

#include "src/functions/Database.h"
#include "src/host/Logger.h"

using qor::Expression;
using qor::FunctionCall;
using qor::Log;
using qor::LogLevel;
using qor::SymbolType;
using qor::Evaluation::_Solution;
using qor::Evaluation::ColumnValues;
using qor::Evaluation::Context;
using qor::Evaluation::Error;
using qor::Functions::ArgType;
using qor::Functions::FunctionBase;

namespace {

const FunctionBase& FunctionOf(const FunctionCall& call) {
  return qor::Functions::Database::SharedInstance().LookupFunction(call.name);
}

// Whether a value may differ from row to row.
bool DependsOnRow(const Expression& expression) {
  bool depends = false;
  // Arguments are searched too, so a column inside a call such as "mean" counts although the call
  // may give one value: the answer errs towards true.
  expression.TraverseSymbols([&](const std::shared_ptr<qor::_Symbol>& symbol) {
    if (symbol->GetType() == SymbolType::kColumn) depends = true;
    if (symbol->GetType() == SymbolType::kFunction &&
        FunctionOf(static_cast<const qor::Function&>(*symbol).GetValue()).RequirestDeepEval())
      depends = true;
  });
  return depends;
}

// Joins parts that stand side by side: the wider window covers the narrower, so 3 and 5 rows give
// 5. singleCell is left out, since only GetRowReach sets it, without a walk.
void Merge(RowReach& reach, const RowReach& other) {
  reach.all |= other.all;
  reach.toEnd |= other.toEnd;
  reach.widen = std::max(reach.widen, other.widen);
}

RowReach ReachOf(const Expression& expression, Context& context, bool isWhole);

// Starts from the reach of the arguments and adds what the function itself needs. An argument is
// never the whole formula, hence the false passed down.
RowReach ReachOfCall(const FunctionCall& call, Context& context, bool isWhole) {
  const FunctionBase& function = FunctionOf(call);
  RowReach reach;
  for (const Expression& argument : call.arguments) Merge(reach, ReachOf(argument, context, false));

  const int32_t cells = function.NumberOfDependentCells(call.arguments, context);
  // Nested windows add up, unlike those in Merge: 2 rows around an argument that reaches 3 make 5.
  // Negative results are codes, not counts, and must not get to the cast.
  if (cells > 0) reach.widen += static_cast<unsigned long>(cells);
  reach.toEnd |= cells == -2 || function.Has(qor::Functions::kRunning);
  // A single value that stands beside others belongs to every row.
  reach.all |= cells == -3 || cells == -1;
  reach.all |= function.Has(qor::Functions::kOwnRows) && !isWhole;
  // A window or offset that differs from row to row may reach anywhere.
  const auto& descriptions = function.GetInfo().arguments;
  // A call may have fewer or more arguments than the function describes, so the smaller count
  // bounds the loop.
  for (size_t i = 0; i < std::min(descriptions.size(), call.arguments.size()); ++i)
    reach.all |= descriptions[i].type == ArgType::kScalar && DependsOnRow(call.arguments[i]) &&
                 !function.IsRowByRow();
  return reach;
}

RowReach ReachOf(const Expression& expression, Context& context, bool isWhole) {
  const auto& symbols = expression.GetSymbols();
  // A call stays whole only while each level above it holds a single symbol: in ((f)) it is, in f
  // + g neither call is.
  isWhole = isWhole && symbols.size() == 1;
  RowReach reach;
  for (const auto& symbol : symbols) {
    if (symbol->GetType() == SymbolType::kGroup) {
      const Expression& inner = static_cast<const qor::PrecedenceGroup&>(*symbol).GetValue();
      Merge(reach, ReachOf(inner, context, isWhole));
    } else if (symbol->GetType() == SymbolType::kFunction) {
      const FunctionCall& call = static_cast<const qor::Function&>(*symbol).GetValue();
      Merge(reach, ReachOfCall(call, context, isWhole));
    }
  }
  return reach;
}

bool FollowsTimeUnit(const Expression& expression, unsigned groupId) {
  return std::ranges::any_of(expression.GetSymbols(), [&](const auto& symbol) {
    if (symbol->GetType() == SymbolType::kColumn)
      return static_cast<const qor::Column&>(*symbol).GetValue() == groupId;
    if (symbol->GetType() == SymbolType::kGroup)
      return FollowsTimeUnit(static_cast<const qor::PrecedenceGroup&>(*symbol).GetValue(), groupId);
    if (symbol->GetType() != SymbolType::kFunction) return false;
    const FunctionCall& call = static_cast<const qor::Function&>(*symbol).GetValue();
    const bool isInSeconds = FunctionOf(call).Has(qor::Functions::kSeconds);
    return std::ranges::any_of(call.arguments, [&](const Expression& argument) {
      const bool isColumn = argument.GetSymbols().size() == 1 &&
                            argument.GetSymbols().front()->GetType() == SymbolType::kColumn;
      // Only a lone column symbol is exempt. If f counts in seconds, f(t) doesn't follow the unit
      // of t, but f(t * 2) and f((t)) do, because the search goes on into those arguments.
      return !(isInSeconds && isColumn) && FollowsTimeUnit(argument, groupId);
    });
  });
}

}  // namespace

// An empty formula leaves the package without a solution, so IsComputable stays false until
// SetExpression is called. The error is thrown as a copy, since the original belongs to mSolution
// and goes with the unfinished package.
ExpressionPackage::ExpressionPackage(const Expression& expression, const Names& coefficients,
                                     const Columns& columns, const Names& variables,
                                     unsigned experimentId)
    : mCoefficients(coefficients),
      mColumns(columns),
      mVariables(variables),
      mExperimentId(experimentId) {
  if (expression.IsEmpty()) return;
  if (const Error* error = SetExpression(expression)) throw *error;
}

// Drops all that was derived from the former formula before the new one is evaluated, so a failure
// leaves no old names or flags behind. The bindings stay.
const Error* ExpressionPackage::SetExpression(const Expression& expression) {
  mExpression = expression;
  mColumnGroupIds.clear();
  mCoefficientIds.clear();
  mVariableIds.clear();
  mUpdateOnEndOfCollectionOnly = mMultiDataset = mReturnsDatasetIds = mZeroCellOnly = false;
  mNeighbours = mReadsDataSets = false;
  mOwnRowsInside.clear();
  mNeighbourArguments.clear();
  // A new object, not a cleared one: copies of the package share the old one and may be computing
  // with it. After a failure it is empty, but not null.
  auto rowSources = std::make_shared<qor::Evaluation::RowSources>();
  mRowSources = rowSources;
  try {
    mSolution = qor::Evaluation::Evaluate(mExpression, {}, &mNeighbourArguments);
    if (!mSolution->GetError()) rowSources->Add(mExpression);
  } catch (const std::exception& error) {
    // An exception becomes a solution that holds the error, so mSolution isn't null afterwards and
    // owns the error that is returned.
    mSolution = std::make_shared<_Solution>(Error(error.what()), mExpression);
  }
  if (mSolution->GetError()) return mSolution->GetError();
  CollectNames();
  CollectFlags();
  return nullptr;
}

void ExpressionPackage::CollectNames() {
  mExpression.TraverseSymbols([this](const std::shared_ptr<qor::_Symbol>& symbol) {
    if (symbol->GetType() == SymbolType::kColumn)
      mColumnGroupIds.insert(static_cast<const qor::Column&>(*symbol).GetValue());
    if (symbol->GetType() == SymbolType::kCoefficient)
      mCoefficientIds.insert(static_cast<const qor::Coefficient&>(*symbol).GetValue());
    if (symbol->GetType() == SymbolType::kVariable)
      mVariableIds.insert(static_cast<const qor::Variable&>(*symbol).GetValue());
  });
}

void ExpressionPackage::CollectFlags() {
  const qor::_Symbol& outermost = *mSolution->GetExpression().GetSymbols().front();
  mExpression.TraverseSymbols([&](const std::shared_ptr<qor::_Symbol>& symbol) {
    if (symbol->GetType() != SymbolType::kFunction) return;
    const FunctionBase& function =
        FunctionOf(static_cast<const qor::Function&>(*symbol).GetValue());
    mUpdateOnEndOfCollectionOnly |= function.UpdateOnEndOfCollectionOnly();
    mMultiDataset |= function.MultiDataset();
    mNeighbours |= function.Has(qor::Functions::kNeighbours);
    if (!function.Has(qor::Functions::kOwnRows)) return;
    mReadsDataSets = true;
    // Symbols are compared by identity, so only the outermost call itself sets mReturnsDatasetIds.
    // Any other is evaluated as a formula of its own, which CountOwnRows can compute alone.
    if (symbol.get() == &outermost) {
      mReturnsDatasetIds = function.ReturnsDatasetIds();
    } else {
      mOwnRowsInside.push_back(qor::Evaluation::Evaluate(Expression(symbol)));
    }
  });
  // Expression::ZeroCellOnly passes over groups and what is in them.
  mZeroCellOnly =
      mExpression.ZeroCellOnly() && mSolution->GetExtent() == _Solution::Extent::kScalar;
}

std::vector<unsigned> ExpressionPackage::GetOrderedColumnIds() const {
  std::vector<unsigned> ids;
  mExpression.TraverseSymbols([&ids](const std::shared_ptr<qor::_Symbol>& symbol) {
    if (symbol->GetType() == SymbolType::kColumn)
      ids.push_back(static_cast<const qor::Column&>(*symbol).GetValue());
  });
  return ids;
}

bool ExpressionPackage::FollowsTimeUnitOf(unsigned groupId) const {
  return !mSolution || mSolution->GetError() || FollowsTimeUnit(mExpression, groupId);
}

void ExpressionPackage::SetColumnForId(unsigned groupId, std::shared_ptr<ColumnValues> values) {
  if (values) mColumns[groupId] = std::move(values);
}

bool ExpressionPackage::IsComputable(bool log) const {
  const auto fail = [log](const std::string& reason) {
    if (log) Log("Solution not computable: %s\n", reason.c_str());
    return false;
  };
  // The predicate keeps a reference to the map, so it must be given one that outlives the search,
  // as the members do.
  const auto isMissing = [](const auto& bindings) {
    return [&bindings](const auto& id) { return bindings.find(id) == bindings.end(); };
  };
  // The checks stop at the first gap, so the log names one reason at a time even when several
  // names are unbound.
  if (!mSolution || mSolution->GetError()) {
    return fail("evaluation failed with error: " +
                (mSolution ? mSolution->GetError()->GetMessage() : "unknown"));
  }
  const auto coefficient =
      std::find_if(mCoefficientIds.begin(), mCoefficientIds.end(), isMissing(mCoefficients));
  if (coefficient != mCoefficientIds.end())
    return fail("missing coefficient for key: " + *coefficient);
  const auto variable =
      std::find_if(mVariableIds.begin(), mVariableIds.end(), isMissing(mVariables));
  if (variable != mVariableIds.end()) return fail("missing variable for key: " + *variable);
  const auto column =
      std::find_if(mColumnGroupIds.begin(), mColumnGroupIds.end(), isMissing(mColumns));
  if (column != mColumnGroupIds.end())
    return fail("missing column for groupId " + std::to_string(*column));
  return true;
}

// Computes each inner call alone, asking for row 0, and takes the longest result: 3 and 5 values
// give 5. Without such calls the count is 0.
size_t ExpressionPackage::CountOwnRows() const {
  size_t count = 0;
  for (const auto& call : mOwnRowsInside) {
    Context context(mColumns, mCoefficients, mVariables, 1, nullptr, mExperimentId);
    qor::CalcCellChanges firstRow;
    firstRow.AddBlock(0, 0);
    count = std::max(count, call->Compute(firstRow, context)->size());
  }
  return count;
}

std::shared_ptr<ColumnValues> ExpressionPackage::Compute(
    qor::CalcCellChanges& changes, std::shared_ptr<ColumnValues> target) const {
  const size_t ownRows = CountOwnRows();
  Context context(mColumns, mCoefficients, mVariables, 1, std::move(target), mExperimentId);
  context.CountRowsOf(*mRowSources, ownRows);
  // The last row of a block is included, so 5 own rows add rows 0 to 4. With no own rows the
  // unsigned subtraction would wrap round, hence the test.
  if (ownRows > 0 && !mZeroCellOnly) changes.AddBlock(0, ownRows - 1);
  // Comes after the own rows are added, so that they are taken into account in the widening too.
  if (mNeighbours && !mZeroCellOnly) context.AdjustChangesForNans(changes, mNeighbourArguments);
  return mSolution->Compute(changes, context);
}

// Needs a formula to have been set. One with an error gives an empty vector; otherwise
// coefficients and variables are still the bound ones.
std::shared_ptr<ColumnValues> ExpressionPackage::ComputeForValues(const Columns& columns) const {
  if (mSolution->GetError()) return std::make_shared<qor::Evaluation::ColumnValuesVector>();
  Context context(columns, mCoefficients, mVariables, 1,
                  std::make_shared<qor::Evaluation::ColumnValuesVector>(), mExperimentId);
  return std::make_shared<qor::Evaluation::ShallowValue>(mSolution->ComputeOneValue(0, context));
}

int32_t ExpressionPackage::NumberOfDependentCells() const {
  if (!mSolution || mSolution->GetError()) return 0;
  // Each id is looked up, because unused columns may be bound too: with 2 ids and 3 bound columns,
  // one can still be missing.
  const bool isBound = std::all_of(mColumnGroupIds.begin(), mColumnGroupIds.end(),
                                   [this](unsigned id) { return mColumns.count(id) > 0; });
  if (!isBound) {
    Log(LogLevel::kWarning, "%s, %d: ids size %zu, col size %zu (%s)", "NumberOfDependentCells",
        __LINE__, mColumnGroupIds.size(), mColumns.size(), mExpression.Description().c_str());
    return 0;
  }
  Context context(mColumns, mCoefficients, mVariables, 1, nullptr, mExperimentId);
  context.CountRowsOf(*mRowSources, 0);
  return mExpression.NumberOfDependentCells(context);
}

RowReach ExpressionPackage::GetRowReach() const {
  RowReach reach;
  // The default reach adds nothing to the changed rows themselves.
  if (!mSolution || mSolution->GetError()) return reach;
  // With a single value in row 0, the windows of the calls inside make no difference, so the walk
  // is skipped.
  if (mZeroCellOnly) {
    reach.singleCell = true;
    return reach;
  }
  Context context(mColumns, mCoefficients, mVariables, 1, nullptr, mExperimentId);
  context.CountRowsOf(*mRowSources, 0);
  return ReachOf(mExpression, context, true);
}
