/*
 * Turns a formula into a solution once, then computes that solution for chosen rows. Evaluate()
 * runs a Frame over each level of the expression: signs and negations first, then binary operators
 * from tight to loose, with groups and function arguments handled by nested calls. A computed
 * solution wraps a function that calls the solutions of its operands, so control goes down the
 * tree and arrays with one value for each changed row come back up. The context handed along holds
 * the bound columns, the row count, the caches and the kept results of one computation. Its row
 * count has to be settled before computing, because caches and kept results are filed under it.
 */
#include "src/calc/Expression_Evaluation.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>

#include "src/calc/Operators.h"
#include "src/calc/RowCache.h"
#include "src/functions/Database.h"
#include "src/host/Logger.h"

namespace qor::Evaluation {
namespace {

// Formulas that hang on single rows are computed in runs of this many, so that everything in
// between stays in the processor's cache.
constexpr unsigned long kRunLength = 4096;

using Extent = _Solution::Extent;
using Solution = std::shared_ptr<_Solution>;

// The values as an array of one's own with one entry for each changed row.
std::vector<double> TakeValues(std::shared_ptr<ColumnValues> values, size_t count) {
  // A single value is spread over the rows: 7 with a count of 3 becomes 7, 7, 7.
  if (values->is_shallow()) return std::vector<double>(count, (*values)[0]);
  std::vector<double> result;
  auto* vector = dynamic_cast<ColumnValuesVector*>(values.get());
  // The array is taken over without copying when this is its last owner. A result that the context
  // keeps has a second owner and is still needed for later runs, so it is copied instead.
  if (vector && values.use_count() == 1) {
    result = std::move(vector->Values());
    // A short sequence is filled up with NaN. A failed solution returns no values at all and so
    // becomes NaN in every row.
    result.resize(count, kNan);
  } else {
    result.resize(count);
    values->Read(0, result);
  }
  return result;
}

// Tells the rows in which any of several columns has no value.
class EmptyRows {
 public:
  explicit EmptyRows(std::vector<std::shared_ptr<const ColumnValues>> columns)
      : mColumns(std::move(columns)) {}

  // Row 600 is entry 88 of stride 2. One stride is held at a time, so neighbouring rows are cheap,
  // while going back to an earlier stride reads all columns again.
  bool operator[](size_t row) {
    if (row / kStride != mStride) Load(row / kStride);
    return mEmpty[row % kStride];
  }

 private:
  static constexpr size_t kStride = 256;

  void Load(size_t stride) {
    mStride = stride;
    mEmpty.fill(false);
    std::array<double, kStride> values;
    for (const auto& column : mColumns) {
      // Read() gives NaN past the end, so the rows beyond a shorter column count as empty.
      column->Read(stride * kStride, values);
      for (size_t i = 0; i < kStride; ++i) mEmpty[i] |= std::isnan(values[i]);
    }
  }

  std::vector<std::shared_ptr<const ColumnValues>> mColumns;
  // Stands for "nothing loaded yet": a row number divided by the stride length can't get this
  // large.
  size_t mStride = std::numeric_limits<size_t>::max();
  std::array<bool, kStride> mEmpty;
};

}  // namespace

// ---- Value sequences ----

void ColumnValues::Read(size_t first, std::span<double> out) const {
  // An empty span means that the values don't lie in one array, or that there are none. Both cases
  // go through operator[] below, one value at a time.
  const std::span<const double> all = Array();
  if (!all.empty()) {
    // Clamping keeps the subtraction from wrapping around: with 8 values and `first` at 10, start
    // is 8 and count 0, and all of `out` becomes NaN.
    const size_t start = std::min(first, all.size());
    const size_t count = std::min(out.size(), all.size() - start);
    std::copy_n(all.begin() + start, count, out.begin());
    std::fill(out.begin() + count, out.end(), kNan);
    return;
  }
  for (size_t i = 0; i < out.size(); ++i) out[i] = (*this)[first + i];
}

double ColumnValuesVector::operator[](size_t index) const {
  return index < mValues.size() ? mValues[index] : kNan;
}

void ShallowValue::Read(size_t, std::span<double> out) const {
  std::fill(out.begin(), out.end(), mValue);
}

// Members are set in the order of their declaration, so mSolution is in place when CacheFor()
// receives it. The size is the context's row count at this moment: an object made while a summary
// runs gets the summary's count.
SolutionValues::SolutionValues(std::shared_ptr<_Solution> solution, Context& context)
    : mSolution(std::move(solution)),
      mContext(context),
      mSize(context.GetRowCount()),
      mCache(context.CacheFor(mSolution)),
      mReady(mCache.GetReady()) {}

double SolutionValues::ReadOne(size_t row) const {
  // Past the rows that all columns have, one of them may still hold values; and a formula without
  // columns has any row.
  if (row >= mSize) return mSolution->ComputeOneValue(row, mContext);
  const double value = mCache.Rows(row, 1)[0];
  // Reading may have completed the cache. With the fresh span, operator[] answers later rows
  // without coming here.
  mReady = mCache.GetReady();
  return value;
}

void SolutionValues::Read(size_t first, std::span<double> out) const {
  const std::span<const double> rows = Rows(first, out.size());
  std::copy(rows.begin(), rows.end(), out.begin());
  std::fill(out.begin() + rows.size(), out.end(), kNan);
}

std::span<const double> SolutionValues::Rows(size_t first, size_t count) const {
  // Without this limit `mSize - first` would wrap around. For 10 rows, a request for 5 from row 12
  // becomes one for 0 rows from row 10.
  first = std::min(first, mSize);
  return mCache.Rows(first, std::min(count, mSize - first));
}

// ---- Solutions ----

_Solution::_Solution(double constant, std::shared_ptr<_Symbol> symbol)
    : mKind(Kind::kConstant),
      mExtent(Extent::kScalar),
      mExpression(std::move(symbol)),
      mValue(constant) {}

_Solution::_Solution(ComputeFunction compute, Expression expression, Extent extent)
    : mKind(Kind::kComputed),
      mExtent(extent),
      mExpression(std::move(expression)),
      mValue(kNan),
      mCompute(std::move(compute)) {}

// A failed solution counts as scalar and holds NaN, so ComputeOneValue() gives NaN for it and
// Compute() gives an empty sequence.
_Solution::_Solution(Error error, Expression expression)
    : mKind(Kind::kFailed),
      mExtent(Extent::kScalar),
      mExpression(std::move(expression)),
      mValue(kNan),
      mError(std::make_shared<const Error>(std::move(error))) {}

// Looks at the one symbol the solution stands for. A sum stands for its operator and gives null,
// while a column in parentheses still counts, since a group takes over the solution of its
// content. The pointer leads into the symbol, so it must not be used after the solution is gone.
const unsigned* _Solution::GetColumnGroup() const {
  const auto& symbols = mExpression.GetSymbols();
  if (symbols.size() != 1 || symbols[0]->GetType() != SymbolType::kColumn) return nullptr;
  return &static_cast<const Column&>(*symbols[0]).GetValue();
}

std::shared_ptr<ColumnValues> _Solution::Compute(CalcCellChanges& changes, Context& context) const {
  if (mKind == Kind::kConstant) return std::make_shared<ShallowValue>(mValue);
  if (mKind == Kind::kFailed) return std::make_shared<ColumnValuesVector>();
  // Values that hang on other rows too must be computed in one go, since a run would show the
  // function only part of the changes. Everything else is cut: 10000 rows become runs of 4096,
  // 4096 and 1808. The operands then receive at most one run and aren't cut again.
  if (mExtent != Extent::kColumn && changes.GetRowCount() > kRunLength)
    return ComputeInRuns(changes, context);
  return mCompute(changes, context);
}

std::shared_ptr<ColumnValues> _Solution::ComputeInRuns(CalcCellChanges& changes,
                                                       Context& context) const {
  std::vector<double> result;
  result.reserve(changes.GetRowCount());
  // Gathers rows across blocks until the run is full, so that many small blocks share one call.
  CalcCellChanges run;
  const auto computeRun = [&] {
    // There must be exactly one value for each row of the run, or all later values would land in
    // the wrong rows. TakeValues() spreads single values and fills up short ones.
    const std::vector<double> values = TakeValues(mCompute(run, context), run.GetRowCount());
    result.insert(result.end(), values.begin(), values.end());
    run.Clear();
  };
  for (auto [first, last] : changes.GetBlocks()) {
    while (first <= last) {
      // With 4000 rows in the run and a block 10 to 500, 96 more fit: end is 106, rows 10 to 105
      // are added, and the block goes on at 106. A full run is computed and cleared at once, so
      // there is room at this point and each pass moves forward.
      const unsigned long end = std::min(last + 1, first + kRunLength - run.GetRowCount());
      run.AddBlock(first, end - 1);
      first = end;
      if (run.GetRowCount() == kRunLength) computeRun();
    }
  }
  if (run.GetRowCount() > 0) computeRun();
  return std::make_shared<ColumnValuesVector>(std::move(result));
}

double _Solution::ComputeOneValue(size_t row, Context& context) const {
  if (mKind != Kind::kComputed) return mValue;
  CalcCellChanges changes;
  changes.AddBlock(row, row);
  // Results are numbered by changed row, not by row of the column, so the value for any row is at
  // index 0.
  return (*mCompute(changes, context))[0];
}

// ---- Context ----

void RowSources::Add(const Expression& expression) {
  // Groups are looked into as if their parentheses weren't there. Constants, coefficients,
  // variables and operators have no influence on the number of rows.
  for (const auto& symbol : expression.GetSymbols()) {
    if (symbol->GetType() == SymbolType::kColumn)
      byRow.insert(static_cast<const Column&>(*symbol).GetValue());
    if (symbol->GetType() == SymbolType::kGroup)
      Add(static_cast<const PrecedenceGroup&>(*symbol).GetValue());
    if (symbol->GetType() != SymbolType::kFunction) continue;

    const FunctionCall& call = static_cast<const Function&>(*symbol).GetValue();
    const auto& function = Functions::Database::SharedInstance().LookupFunction(call.name);
    hasOwnRows |= function.Has(Functions::kOwnRows);
    const bool isByRow = !function.ZeroCellOnly() && !function.Has(Functions::kOwnRows);
    RowSources inner;
    // In A + mean(B), A goes to byRow and B to others, so a short B doesn't shorten the formula.
    // Whether something inside a summary has rows of its own is dropped with `inner`, because the
    // summary gives just one value.
    for (const Expression& argument : call.arguments) (isByRow ? *this : inner).Add(argument);
    others.merge(inner.byRow);
    others.merge(inner.others);
  }
}

// One generator serves all contexts. Drawing changes its state, so each draw holds this lock.
Mutex Context::sRandomMutex;
std::mt19937 Context::_rgen{std::random_device{"/dev/urandom"}()};
std::uniform_real_distribution<double> Context::_realDist{0.0, 1.0};
std::uniform_int_distribution<int32_t> Context::_intDist{0, std::numeric_limits<int32_t>::max()};

Context::Context(const Columns& columns, const Names& coefficients, const Names& variables,
                 size_t rowCount, std::shared_ptr<ColumnValues> target, unsigned experimentId)
    : mColumns(columns),
      mCoefficients(coefficients),
      mVariables(variables),
      mRowCount(rowCount),
      mTarget(std::move(target)),
      mExperimentId(experimentId) {
  // Sizes are taken once, so that all parts of a computation agree on them even when a column
  // grows meanwhile. A null column gets no size and is treated as unbound when rows are counted.
  for (const auto& [groupId, column] : mColumns)
    if (column) mColumnSizes[groupId] = column->size();
}

// The own row count is stored first because CountRows() reads it. The count from the constructor
// remains when no source is bound.
void Context::CountRowsOf(const RowSources& sources, size_t ownRowCount) {
  mOwnRowCount = ownRowCount;
  mRowCount = CountRows(sources);
}

// Defined here because destroying the unique_ptrs needs the complete RowCache, which the header
// only declares.
Context::~Context() = default;

double Context::GetCoefficient(const std::string& name) const {
  const auto found = mCoefficients.find(name);
  return found == mCoefficients.end() ? 0.0 : found->second;
}

double Context::GetVariable(const std::string& name) const {
  const auto found = mVariables.find(name);
  return found == mVariables.end() ? 0.0 : found->second;
}

void Context::LogError(const char* text) {
  // The set compares the text itself, not its address. The "%s" keeps percent signs in the text
  // from being read as a format.
  if (mLoggedErrors.insert(text).second) Log(LogLevel::kError, "%s", text);
}

double Context::DrawReal() {
  const MutexLock lock(sRandomMutex);
  return _realDist(_rgen);
}

int32_t Context::DrawInt(int32_t min, int32_t max) {
  const MutexLock lock(sRandomMutex);
  // The parameters replace the range of the shared distribution for this one draw.
  return _intDist(_rgen, std::uniform_int_distribution<int32_t>::param_type(min, max));
}

void Context::AdjustChangesForNans(CalcCellChanges& changes,
                                   const std::vector<std::shared_ptr<_Solution>>& arguments) {
  // front() and back() below need at least one block.
  if (changes.GetRowCount() == 0 || mRowCount == 0) return;
  const size_t first = changes.GetBlocks().front().first;
  const size_t last = changes.GetBlocks().back().second;
  // One block over all rows can't grow, which saves reading the columns.
  if (changes.GetBlocks().size() == 1 && first == 0 && last + 1 >= mRowCount) return;

  std::vector<std::shared_ptr<const ColumnValues>> columns;
  for (const auto& [groupId, column] : mColumns) {
    if (column) columns.push_back(column);
  }
  for (const auto& argument : arguments)
    columns.push_back(std::make_shared<SolutionValues>(argument, *this));
  // Columns that are bound but not used by the formula count here too, as all of mColumns is
  // scanned.
  EmptyRows isEmpty(std::move(columns));
  // Reading the arguments would use up the flag and make them look like the whole formula. It is
  // taken away during the scan and put back at the end for the real computation.
  const bool isOutermost = TakeOutermost();  // the arguments aren't

  size_t empty = 0;
  for (const auto& [blockFirst, blockLast] : changes.GetBlocks()) {
    for (size_t row = blockFirst; row <= blockLast && row < mRowCount; ++row) empty += isEmpty[row];
  }
  if (empty > 0) {
    // On each side as many rows with values as there are empty ones, and the empty ones among them.
    size_t newFirst = first;
    // Only rows with values use up `needed`; empty ones are passed over. With rows 5 and 6 changed
    // and row 6 empty, one is needed: if row 4 is empty and row 3 isn't, the range starts at row
    // 3.
    for (size_t needed = empty; newFirst > 0 && needed > 0;) needed -= !isEmpty[--newFirst];
    size_t newLast = last;
    for (size_t needed = empty; newLast + 1 < mRowCount && needed > 0;)
      needed -= !isEmpty[++newLast];
    Log(LogLevel::kTrace, "have %zu NANs in range, expanding changes from %zu, %zu to %zu, %zu",
        empty, first, last, newFirst, newLast);
    // The block reaches from below the first changed row to beyond the last, so gaps between
    // separate blocks are computed as well.
    changes.AddBlock(newFirst, newLast);
  }
  mOutermost = isOutermost;
}

RowCache& Context::CacheForColumn(unsigned groupId) {
  std::unique_ptr<RowCache>& cache = mColumnCaches[groupId];
  if (cache) return *cache;
  // at() throws for a group that isn't bound; CacheFor() comes here only after finding its size.
  const std::shared_ptr<ColumnValues> column = mColumns.at(groupId);
  const size_t size = mColumnSizes.at(groupId);
  // Values that already lie in one array are used in place, cut to the size noted at the start.
  // Otherwise the cache reads through a function that shares ownership of the column.
  if (column->Array().size() >= size) {
    cache = std::make_unique<RowCache>(column->Array().first(size));
  } else {
    cache = std::make_unique<RowCache>(
        size, false, [column](size_t first, std::span<double> out) { column->Read(first, out); });
  }
  return *cache;
}

RowCache& Context::CacheFor(const std::shared_ptr<_Solution>& solution) {
  // A column in a summary or a block's bounds may be shorter than the formula around it.
  const unsigned* groupId = solution->GetColumnGroup();
  const auto size = groupId ? mColumnSizes.find(*groupId) : mColumnSizes.end();
  // A column with 8 rows in a formula of 10 can't use the shared cache, which ends at 8. It gets
  // one of its own below, in which the last two rows are NaN.
  if (size != mColumnSizes.end() && size->second >= mRowCount) return CacheForColumn(*groupId);

  // The address alone wouldn't do as a key: the same solution may be read with 10 rows in a
  // formula and 8 in a summary. The function captures the solution and so keeps it alive, and its
  // address with it.
  std::unique_ptr<RowCache>& cache = mArgumentCaches[{solution.get(), mRowCount}];
  if (!cache) {
    cache = std::make_unique<RowCache>(mRowCount, solution->GetExtent() == Extent::kColumn,
                                       [this, solution](size_t first, std::span<double> out) {
                                         CalcCellChanges rows;
                                         // Both ends of a block are included, so `out` must have
                                         // room for at least one row.
                                         rows.AddBlock(first, first + out.size() - 1);
                                         // The result starts at the first requested row, hence
                                         // Read() from 0 and not from `first`.
                                         solution->Compute(rows, *this)->Read(0, out);
                                       });
  }
  return *cache;
}

size_t Context::CountRows(const RowSources& sources) const {
  // Columns read row by row take precedence over functions that have their own rows, and those
  // over columns that stand only in summaries.
  if (sources.byRow.empty() && sources.hasOwnRows) return mOwnRowCount;
  std::optional<size_t> count;
  for (const unsigned groupId : sources.byRow.empty() ? sources.others : sources.byRow) {
    const auto size = mColumnSizes.find(groupId);
    // The shortest column decides: sizes 10 and 8 give 8 rows. Unbound groups are skipped.
    if (size != mColumnSizes.end()) count = std::min(count.value_or(size->second), size->second);
  }
  return count.value_or(mRowCount);
}

void Context::ReadColumn(unsigned groupId, const CalcCellChanges& changes, std::span<double> out) {
  // The group must be bound, as the result of find() isn't checked here; ColumnReader does that
  // before calling.
  const std::shared_ptr<ColumnValues>& column = mColumns.find(groupId)->second;
  const auto cache = mColumnCaches.find(groupId);
  // Once a cache exists, its finished rows are used. That spares a column without an array from
  // being read again.
  const std::span<const double> ready =
      cache == mColumnCaches.end() ? column->Array() : cache->second->GetReady();
  for (const auto& [first, last] : changes.GetBlocks()) {
    const size_t count = last - first + 1;
    if (last < ready.size()) {
      std::copy_n(ready.begin() + first, count, out.begin());
    } else {
      column->Read(first, out.first(count));
    }
    // Blocks are written back to back: rows 2 to 3 and row 7 fill out[0], out[1] and out[2]. So
    // `out` needs one entry for each changed row.
    out = out.subspan(count);
  }
}

// ---- What solutions compute ----

class ColumnReader {
 public:
  explicit ColumnReader(unsigned groupId) : mGroupId(groupId) {}

  std::shared_ptr<ColumnValues> operator()(CalcCellChanges& changes, Context& context) const {
    const auto found = context.mColumns.find(mGroupId);
    // A missing or null column gives an empty sequence and a line in the log, not an exception.
    if (found == context.mColumns.end() || !found->second) {
      Log(LogLevel::kError, "Could not find column with groupId \"%u\" in map", mGroupId);
      return std::make_shared<ColumnValuesVector>();
    }
    std::vector<double> values(changes.GetRowCount());
    context.ReadColumn(mGroupId, changes, values);
    return std::make_shared<ColumnValuesVector>(std::move(values));
  }

 private:
  unsigned mGroupId;
};

// Gives something another value until the end of the scope.
template <class Value>
class Temporarily {
 public:
  Temporarily(Value& place, Value value)
      : mPlace(place), mFormer(std::exchange(place, std::move(value))) {}
  // Runs also when a function throws, so the context doesn't keep a borrowed row count or target.
  ~Temporarily() { mPlace = std::move(mFormer); }
  Temporarily(const Temporarily&) = delete;
  Temporarily& operator=(const Temporarily&) = delete;

 private:
  Value& mPlace;
  Value mFormer;
};

// A function with its arguments.
class FunctionCaller {
 public:
  FunctionCaller(const Functions::FunctionBase& function, Functions::Arguments arguments)
      : mFunction(function), mArguments(std::move(arguments)) {
    if (!function.ZeroCellOnly()) return;
    // The source is the whole expression of the argument. GetExpression() would name only the
    // operator of a sum and miss its columns.
    for (const Solution& argument : mArguments) mSummarised.Add(argument->GetSource());
  }

  std::shared_ptr<ColumnValues> Compute(CalcCellChanges& changes, Context& context) const {
    // Taken before anything is computed, so that functions among the arguments find the flag
    // already false.
    const bool outermost = context.TakeOutermost();
    if (mFunction.ZeroCellOnly()) {
      return Keep(context, [&] {
        // The mean of a column is the same wherever it stands, also beside a shorter column.
        const Temporarily rowCount(context.mRowCount, context.CountRows(mSummarised));
        // A summary is asked for row 0 alone, and its value stands for all rows. Keep() makes
        // later runs reuse it.
        return std::make_shared<ShallowValue>(mFunction.Compute(0, mArguments, context));
      });
    }
    // As the whole formula, the function gets just the changed rows and may go on from the target,
    // which still shows its earlier results.
    if (outermost) return Values(mFunction.Compute(changes, mArguments, context));

    // The column being computed doesn't hold this function's results, so none are handed on.
    const Temporarily target(context.mTarget, std::shared_ptr<ColumnValues>());
    if (!mFunction.Has(Functions::kOwnResults) && !mFunction.Has(Functions::kOwnRows))
      return Values(mFunction.Compute(changes, mArguments, context));

    // Such a function can't start in the middle without its earlier results, or numbers its rows
    // itself. It is computed from row 0 once, and each run then picks its rows from the kept
    // result.
    const std::shared_ptr<ColumnValues> all = Keep(context, [&] {
      CalcCellChanges rows;
      if (mFunction.Has(Functions::kOwnRows)) {
        // One row is enough to ask for: the function decides how many it returns.
        rows.AddBlock(0, 0);
      } else if (context.mRowCount > 0) {
        rows.AddBlock(0, context.mRowCount - 1);
      }
      return Values(mFunction.Compute(rows, mArguments, context));
    });
    std::vector<double> values(changes.GetRowCount());
    std::span<double> rest(values);
    for (const auto& [first, last] : changes.GetBlocks()) {
      // The kept result starts at row 0, so row numbers serve as indexes. Rows past its end become
      // NaN.
      all->Read(first, rest.first(last - first + 1));
      rest = rest.subspan(last - first + 1);
    }
    return Values(std::move(values));
  }

 private:
  static std::shared_ptr<ColumnValues> Values(std::vector<double> values) {
    return std::make_shared<ColumnValuesVector>(std::move(values));
  }

  // The result of `compute`, asked for once in each computation.
  template <class Function>
  std::shared_ptr<ColumnValues> Keep(Context& context, Function compute) const {
    // The caller's address tells two calls of the same function apart. The row count is part of
    // the key because a summary's result may differ with the rows around it.
    const Context::Computed key(this, context.mRowCount);
    const auto found = context.mKept.find(key);
    if (found != context.mKept.end()) return found->second;
    // Stored only after success: if this throws, nothing is kept and the next request computes
    // again.
    const std::shared_ptr<ColumnValues> values = compute();
    context.mKept[key] = values;
    return values;
  }

  const Functions::FunctionBase& mFunction;
  Functions::Arguments mArguments;
  RowSources mSummarised;  // what a summary reads
};

// A value and what is done to it, step by step: a + b - c is one of these, not a tree, so that a
// sum of a hundred thousand terms doesn't nest a hundred thousand calls.
class OperatorChain {
 public:
  explicit OperatorChain(Solution first) : mFirst(std::move(first)), mExtent(mFirst->GetExtent()) {}

  void Append(BinaryOperator operation, Solution right) {
    // Relies on the order of the enumerators: the widest extent among the operands is that of the
    // chain.
    mExtent = std::max(mExtent, right->GetExtent());
    mSteps.emplace_back(operation, std::move(right));
  }
  Extent GetExtent() const { return mExtent; }

  std::shared_ptr<ColumnValues> Compute(CalcCellChanges& changes, Context& context) const {
    // The answer doesn't matter; asking clears the flag, so that a function among the operands
    // isn't taken for the whole formula.
    context.TakeOutermost();
    const size_t count = changes.GetRowCount();
    // 2 * X is computed as X * 2: that saves filling a column with twos.
    const auto& [firstOperation, second] = mSteps.front();
    // Only the first step may swap, and only for addition and multiplication, where order doesn't
    // change the result; 2 - X stays as it is.
    const bool swap = mFirst->GetKind() == _Solution::Kind::kConstant &&
                      second->GetKind() == _Solution::Kind::kComputed &&
                      (firstOperation == addOp || firstOperation == multiplyOp);
    std::vector<double> result =
        TakeValues((swap ? second : mFirst)->Compute(changes, context), count);
    if (swap) firstOperation(result, Operand(mFirst->GetValue()));
    // A swapped first step is already done and is skipped. For 2 * X + 1 with X = 3, the result
    // starts as 3, becomes 6 through the swap, and this loop adds 1 to give 7.
    for (const auto& [operation, right] : std::span(mSteps).subspan(swap ? 1 : 0)) {
      if (right->GetKind() == _Solution::Kind::kConstant) {
        operation(result, Operand(right->GetValue()));
        continue;
      }
      // The pointer must live until the operator has run, since the operand is built from its
      // array.
      const std::shared_ptr<ColumnValues> values = right->Compute(changes, context);
      operation(result, values->is_shallow() ? Operand((*values)[0]) : Operand(values->Array()));
    }
    return std::make_shared<ColumnValuesVector>(std::move(result));
  }

 private:
  Solution mFirst;
  Extent mExtent;
  std::vector<std::pair<BinaryOperator, Solution>> mSteps;
};

namespace {

std::shared_ptr<ColumnValues> ComputeUnary(const _Solution& operand, SymbolType type,
                                           CalcCellChanges& changes, Context& context) {
  std::vector<double> values = TakeValues(operand.Compute(changes, context), changes.GetRowCount());
  if (type == SymbolType::kSubtract) {
    for (double& value : values) value = -value;
  } else {
    // NaN isn't equal to 0, so the negation of an empty cell is 0, whereas a minus sign leaves it
    // NaN.
    for (double& value : values) value = value == 0.0 ? 1.0 : 0.0;
  }
  return std::make_shared<ColumnValuesVector>(std::move(values));
}

// ---- From symbols to solutions ----

BinaryOperator OperatorFor(SymbolType type) {
  switch (type) {
    case SymbolType::kAdd:
      return addOp;
    case SymbolType::kSubtract:
      return subtractOp;
    case SymbolType::kMultiply:
      return multiplyOp;
    case SymbolType::kDivide:
      return divideOp;
    case SymbolType::kPower:
      return exponentOp;
    case SymbolType::kAnd:
      return boolAndOp;
    case SymbolType::kOr:
      return boolOrOp;
    default:
      return boolXorOp;
  }
}

// Binary operators from the tightest to the loosest. All group from the left, powers too.
constexpr int kLooseness[] = {2, 2, 1, 1, 0, 3, 5, -1, 4};  // by SymbolType
// Must be the largest number in the table, since Evaluate() stops after it. The entry -1 matches
// no pass, so that operator isn't applied between two values.
constexpr int kLoosest = 5;

// One level of an expression: its symbols, of which fewer and fewer take part as operators absorb
// their operands. Those that still do are linked to each other.
class Frame {
 public:
  Frame(const Expression& expression, const Error::Positions& positions,
        std::vector<Solution>* neighbourArguments)
      : mPositions(positions),
        mNeighbourArguments(neighbourArguments),
        mEntries(expression.GetSymbols().size()) {
    const auto& symbols = expression.GetSymbols();
    // Symbol i has place i + 1, with i to its left and i + 2 to its right. Of three symbols the
    // first has 0 on its left and the last 4 on its right, neither of which exists.
    for (size_t i = 0; i < symbols.size(); ++i) mEntries[i] = {symbols[i], i, i + 2, {}, {}};
  }

  // The value of the whole level. Throws Error.
  Solution Evaluate() {
    if (mEntries.empty()) throw Error("Expression contains no symbols.", mPositions);
    // A lone group passes its solution on unchanged, so a failure inside it keeps its message and
    // positions.
    if (mEntries.size() == 1) {
      EvaluateSymbol(0);
      return mEntries[0].solution;
    }
    // Signs bind tighter than all binary operators: -2 ^ 2 is read as (-2) ^ 2, which is 4.
    PerformUnaryOperations();
    for (int looseness = 0; looseness <= kLoosest; ++looseness) PerformOperations(looseness);
    return TheOneValue();
  }

 private:
  // Places are indexes plus one; 0 is before the first entry.
  struct Entry {
    std::shared_ptr<_Symbol> symbol;
    size_t left;   // place of the nearest entry to the left that takes part
    size_t right;  // and to the right
    Solution solution;
    std::shared_ptr<OperatorChain> chain;  // when the solution is one
  };

  bool Exists(size_t place) const { return place > 0 && place <= mEntries.size(); }
  Entry& At(size_t place) { return mEntries[place - 1]; }
  SymbolType TypeAt(size_t place) { return At(place).symbol->GetType(); }

  // An operator that has been applied is a value.
  bool IsOpenOperator(size_t place) {
    return !At(place).solution && At(place).symbol->IsOperator();
  }

  void Consume(size_t place) {
    // The entry leaves the chain of links but keeps its own, so a loop standing on it can still
    // move on.
    const Entry& entry = At(place);
    (Exists(entry.left) ? At(entry.left).right : mFirst) = entry.right;
    if (Exists(entry.right)) At(entry.right).left = entry.left;
  }

  [[noreturn]] void Fail(const char* message, size_t place) const {
    Error::Positions positions = mPositions;
    // Places start at 1 and reported positions at 0. The index goes on top of a copy of the path
    // to this level.
    positions.push(place - 1);
    throw Error(message, std::move(positions));
  }

  Solution TheOneValue() {
    Solution value;
    for (size_t place = mFirst; Exists(place); place = At(place).right) {
      if (!At(place).solution) continue;
      // In 1 + 2 3 + 4, both sums are computed but nothing joins them; the second one is reported.
      if (value) Fail("Expression yielded ambiguous results.", place);
      value = At(place).solution;
    }
    if (!value) throw Error("Expression could not be evaluated.");
    return value;
  }

  void PerformUnaryOperations() {
    for (size_t place = mFirst; Exists(place); place = At(place).right) {
      const SymbolType type = TypeAt(place);
      if (type != SymbolType::kAdd && type != SymbolType::kSubtract && type != SymbolType::kNot)
        continue;
      const size_t left = At(place).left;
      // A plus or minus is a sign at the start or after another operator. In 3 - -2 the first
      // minus has a value on its left and stays binary, and the second is a sign.
      if (type != SymbolType::kNot && Exists(left) && !At(left).symbol->IsOperator()) continue;
      Consume(place);
      // A plus sign simply disappears and leaves its operand untouched.
      if (type == SymbolType::kAdd) continue;

      const size_t right = At(place).right;
      if (!Exists(right)) {
        Fail("Expected a value type to the right of the expression, but ran off end of expression.",
             place);
      }
      // The sign to the right hasn't been applied yet, because the pass goes from left to right.
      // So two minus signs in front of a value fail here.
      if (IsOpenOperator(right)) {
        Fail("Expected a value type to the right of the expression, but found operator.", place);
      }
      const Solution operand = ValueAt(right);
      // The result takes the place of the operand, whose symbol isn't an operator, so a minus
      // after it is read as binary. The lambda holds the former solution, which this replaces.
      At(right).solution = std::make_shared<_Solution>(
          [operand, type](CalcCellChanges& changes, Context& context) {
            context.TakeOutermost();
            return ComputeUnary(*operand, type, changes, context);
          },
          Expression(At(place).symbol), operand->GetExtent());
    }
  }

  void PerformOperations(int looseness) {
    for (size_t place = mFirst; Exists(place); place = At(place).right) {
      if (!IsOpenOperator(place)) continue;
      const SymbolType type = TypeAt(place);
      if (kLooseness[static_cast<size_t>(type)] != looseness) continue;
      const size_t left = At(place).left;
      const size_t right = At(place).right;
      if (!Exists(left)) Fail("Expecting value type to left of operator.", place);
      if (!Exists(right)) Fail("Expecting value type to right of operator.", place);
      const Solution leftValue = ValueAt(left);
      const Solution rightValue = ValueAt(right);

      // In a + b - c the plus has become the left value of the minus and brings its chain, which
      // just grows by a step. The solution of the plus shares that chain and would now include the
      // minus, so it must not be used again; Consume() takes it out of the links.
      std::shared_ptr<OperatorChain> chain = std::move(At(left).chain);
      if (!chain) chain = std::make_shared<OperatorChain>(leftValue);
      chain->Append(OperatorFor(type), rightValue);
      At(place).solution = std::make_shared<_Solution>(
          [chain](CalcCellChanges& changes, Context& context) {
            return chain->Compute(changes, context);
          },
          Expression(At(place).symbol), chain->GetExtent());
      At(place).chain = std::move(chain);
      // The operator stays behind as the value, and both operands leave. The next operator then
      // finds this entry as its neighbour.
      Consume(left);
      Consume(right);
    }
  }

  const Solution& ValueAt(size_t place) {
    // Symbols are evaluated when an operator first needs them, and the solution is kept in the
    // entry.
    if (!At(place).solution) EvaluateSymbol(place - 1);
    return At(place).solution;
  }

  void EvaluateSymbol(size_t index) {
    Entry& entry = mEntries[index];
    const std::shared_ptr<_Symbol>& symbol = entry.symbol;
    if (symbol->IsOperator()) Fail("Expecting value type but found operator.", index + 1);
    // The computing functions capture a name or a group number, not a value. Values are looked up
    // in the context each time, so one solution serves many contexts.
    const auto computed = [&](_Solution::ComputeFunction compute, Extent extent) {
      entry.solution = std::make_shared<_Solution>(std::move(compute), Expression(symbol), extent);
    };
    switch (symbol->GetType()) {
      case SymbolType::kConstant:
        entry.solution =
            std::make_shared<_Solution>(static_cast<const Constant&>(*symbol).GetValue(), symbol);
        break;
      case SymbolType::kCoefficient:
        computed(
            [name = static_cast<const Coefficient&>(*symbol).GetValue()](CalcCellChanges&,
                                                                         Context& context) {
              return std::make_shared<ShallowValue>(context.GetCoefficient(name));
            },
            Extent::kScalar);
        break;
      case SymbolType::kVariable:
        computed(
            [name = static_cast<const Variable&>(*symbol).GetValue()](CalcCellChanges&,
                                                                      Context& context) {
              return std::make_shared<ShallowValue>(context.GetVariable(name));
            },
            Extent::kScalar);
        break;
      case SymbolType::kColumn:
        computed(ColumnReader(static_cast<const Column&>(*symbol).GetValue()), Extent::kRow);
        break;
      case SymbolType::kGroup:
        // A group that can't be evaluated counts as NaN, unless it is all there is.
        entry.solution =
            Evaluation::Evaluate(static_cast<const PrecedenceGroup&>(*symbol).GetValue(),
                                 PositionsAt(index), mNeighbourArguments);
        break;
      case SymbolType::kFunction:
        entry.solution = EvaluateCall(index);
        break;
      default:
        Fail("Unexpected symbol type.", index + 1);
    }
  }

  Error::Positions PositionsAt(size_t index) const {
    Error::Positions positions = mPositions;
    positions.push(index);
    return positions;
  }

  Solution EvaluateCall(size_t index) {
    const std::shared_ptr<_Symbol>& symbol = mEntries[index].symbol;
    const FunctionCall& call = static_cast<const Function&>(*symbol).GetValue();
    Functions::Arguments arguments;
    bool allConstant = true;
    Extent extent = Extent::kScalar;
    for (const Expression& expression : call.arguments) {
      const Solution argument =
          Evaluation::Evaluate(expression, PositionsAt(index), mNeighbourArguments);
      // Unlike a failed group among operators, a failed argument makes the whole level around the
      // call fail: Evaluate() catches this error there.
      if (argument->GetError()) throw *argument->GetError();
      allConstant = allConstant && argument->GetKind() == _Solution::Kind::kConstant;
      extent = std::max(extent, argument->GetExtent());
      arguments.push_back(argument);
    }
    const Functions::FunctionBase& function =
        Functions::Database::SharedInstance().LookupFunction(call.name);
    if (arguments.size() < function.NumberOfRequiredArguments())
      throw Functions::Error({function.Identifier(), "argument-count-mismatch",
                              std::to_string(function.NumberOfRequiredArguments())});

    // A call on constants alone, or without arguments, is computed now in a context without
    // columns and becomes a constant. Whatever the function throws then comes out of Evaluate()
    // itself.
    if (allConstant && !function.RequirestDeepEval()) {
      Context context({}, {}, {}, 1, nullptr, 0);
      return std::make_shared<_Solution>(function.Compute(0, arguments, context), symbol);
    }
    // Scalars have no neighbouring rows, and plain columns are left out because
    // AdjustChangesForNans() scans all bound columns anyway.
    if (mNeighbourArguments && function.Has(Functions::kNeighbours)) {
      std::copy_if(arguments.begin(), arguments.end(), std::back_inserter(*mNeighbourArguments),
                   [](const Solution& argument) {
                     return argument->GetExtent() != Extent::kScalar && !argument->GetColumnGroup();
                   });
    }
    // A summary is scalar whatever its arguments are. A function that looks at other rows is
    // kColumn, which keeps Compute() from cutting it into runs. One that needs deep evaluation is
    // at least kRow, even if all its arguments are scalar.
    if (function.ZeroCellOnly()) {
      extent = Extent::kScalar;
    } else if (!function.IsRowByRow()) {
      extent = Extent::kColumn;
    } else if (function.RequirestDeepEval()) {
      extent = std::max(extent, Extent::kRow);
    }
    // Shared, so that copies of the solution's function lead to the same caller: its address is
    // the key under which Keep() files results.
    const auto caller = std::make_shared<const FunctionCaller>(function, std::move(arguments));
    return std::make_shared<_Solution>(
        [caller](CalcCellChanges& changes, Context& context) {
          return caller->Compute(changes, context);
        },
        Expression(symbol), extent);
  }

  const Error::Positions& mPositions;
  std::vector<Solution>* const mNeighbourArguments;
  std::vector<Entry> mEntries;
  // The place of the first entry that still takes part; Consume() moves it on when that entry
  // leaves.
  size_t mFirst = 1;
};

}  // namespace

std::shared_ptr<_Solution> Evaluate(const Expression& expression, const Error::Positions& positions,
                                    std::vector<Solution>* neighbourArguments) {
  // Only Error becomes a failed solution. Exceptions of other types, such as those for unknown
  // functions, pass through to the caller.
  try {
    Solution solution = Frame(expression, positions, neighbourArguments).Evaluate();
    // A lone group hands up the solution of its content, whose source is replaced here by the
    // outer expression.
    solution->mSource = expression;
    return solution;
  } catch (const Error& error) {
    return std::make_shared<_Solution>(error, expression);
  }
}

}  // namespace qor::Evaluation
