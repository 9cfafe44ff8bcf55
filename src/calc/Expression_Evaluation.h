#pragma once

#include <cstddef>
#include <exception>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <span>
#include <stack>
#include <string>
#include <utility>
#include <vector>

#include "src/calc/CalcCellChanges.h"
#include "src/calc/Expression.h"
#include "src/platform/Mutex.h"

namespace qor {}

// How a formula becomes numbers. Evaluate() reads an expression once and makes a solution, which
// can be computed any number of times, for any set of changed rows, in a context that binds its
// columns and variables. Solutions never change, so several threads may compute one at a time,
// each in a context of its own.
namespace qor::Evaluation {

class Context;
class RowCache;
class _Solution;

// The empty cell.
inline constexpr double kNan = std::numeric_limits<double>::quiet_NaN();

// A sequence of numbers, NaN being the empty cell. What is bound to a context stands for a whole
// column and is read by row number; what a computation returns holds one value for each changed
// row, in ascending row order.
class ColumnValues {
 public:
  virtual ~ColumnValues() = default;

  virtual size_t size() const = 0;
  virtual void push(double value) = 0;
  // NaN past the end.
  virtual double operator[](size_t index) const = 0;
  virtual void clear() = 0;
  // True when a single value stands for every row.
  virtual bool is_shallow() const { return false; }

  // Copies the values from `first` on; NaN past the end. The way to read more than a few.
  virtual void Read(size_t first, std::span<double> out) const;
  // All values where they lie in one array that stays as it is during a computation; else nothing.
  virtual std::span<const double> Array() const { return {}; }
};

class ColumnValuesVector final : public ColumnValues {
 public:
  ColumnValuesVector() = default;
  explicit ColumnValuesVector(std::vector<double> values) : mValues(std::move(values)) {}

  size_t size() const override { return mValues.size(); }
  void push(double value) override { mValues.push_back(value); }
  double operator[](size_t index) const override;
  void clear() override { mValues.clear(); }
  std::span<const double> Array() const override { return mValues; }
  std::vector<double>& Values() { return mValues; }

 private:
  std::vector<double> mValues;
};

class ShallowValue final : public ColumnValues {
 public:
  explicit ShallowValue(double value) : mValue(value) {}

  size_t size() const override { return 1; }
  void push(double value) override { mValue = value; }
  double operator[](size_t) const override { return mValue; }
  void clear() override {}
  bool is_shallow() const override { return true; }
  void Read(size_t first, std::span<double> out) const override;

 private:
  double mValue;
};

// A function's argument, read by row number: for functions that look at other rows than the one
// they compute. Ask for rows in any order; each is read or computed once and kept for the rest of
// the computation, also for other functions that read the same column.
class SolutionValues final : public ColumnValues {
 public:
  // The context must outlive this object.
  SolutionValues(std::shared_ptr<_Solution> solution, Context& context);

  // The context's row count.
  size_t size() const override { return mSize; }
  void push(double) override {}
  double operator[](size_t row) const override {
    return row < mReady.size() ? mReady[row] : ReadOne(row);
  }
  void clear() override {}
  void Read(size_t first, std::span<double> out) const override;

  // The rows from `first` on, in one array that lives as long as the context. Rows past the end
  // are cut off.
  std::span<const double> Rows(size_t first, size_t count) const;
  std::span<const double> All() const { return Rows(0, mSize); }

 private:
  double ReadOne(size_t row) const;

  std::shared_ptr<_Solution> mSolution;
  Context& mContext;
  size_t mSize;
  RowCache& mCache;
  // The whole column, once all of it is there.
  mutable std::span<const double> mReady;
};

// Why an expression has no value, and where: the positions are the path of symbol indexes from the
// outermost expression down to the symbol at fault, which is on top.
class Error : public std::exception {
 public:
  using Positions = std::stack<unsigned long>;

  explicit Error(std::string message, Positions positions = {})
      : mMessage(std::move(message)), mPositions(std::move(positions)) {}

  const char* what() const noexcept override { return mMessage.c_str(); }
  const std::string& GetMessage() const { return mMessage; }
  const Positions& GetPositions() const { return mPositions; }

 private:
  std::string mMessage;
  Positions mPositions;
};

// What one symbol or expression comes to.
class _Solution {
 public:
  enum class Kind { kConstant, kComputed, kFailed };

  // What a value hangs on; each kind includes those before it.
  enum class Extent {
    kScalar,  // one value for every row: numbers, variables, "mean"
    kRow,     // the same row of each column
    kColumn,  // other rows too
  };

  using ComputeFunction =
      std::function<std::shared_ptr<ColumnValues>(CalcCellChanges& changes, Context& context)>;

  _Solution(double constant, std::shared_ptr<_Symbol> symbol);
  _Solution(ComputeFunction compute, Expression expression, Extent extent);
  _Solution(Error error, Expression expression);

  Kind GetKind() const { return mKind; }
  Extent GetExtent() const { return mExtent; }
  // The symbol that the solution stands for: an operator for the result of one. All symbols for a
  // failed solution.
  const Expression& GetExpression() const { return mExpression; }
  // The whole expression that was evaluated to this: tells arguments apart, and names the columns.
  const Expression& GetSource() const { return mSource; }
  // NaN unless it is a constant.
  double GetValue() const { return mValue; }
  // Null unless it has failed.
  const Error* GetError() const { return mError.get(); }
  // The column group when the solution is a column and nothing else, else null.
  const unsigned* GetColumnGroup() const;

  // One value for each changed row, or a shallow value. Nothing when the solution has failed.
  // Throws what the functions throw.
  std::shared_ptr<ColumnValues> Compute(CalcCellChanges& changes, Context& context) const;

  // The value in one row. For scalar arguments; to look at many rows, use SolutionValues.
  double ComputeOneValue(size_t row, Context& context) const;

 private:
  friend std::shared_ptr<_Solution> Evaluate(const Expression&, const Error::Positions&,
                                             std::vector<std::shared_ptr<_Solution>>*);

  std::shared_ptr<ColumnValues> ComputeInRuns(CalcCellChanges& changes, Context& context) const;

  Kind mKind;
  Extent mExtent;
  Expression mExpression;
  Expression mSource;
  double mValue;
  ComputeFunction mCompute;
  std::shared_ptr<const Error> mError;
};

// What decides how many rows a formula has, or the arguments of a summary in it. A summary or a
// function over data sets inside it doesn't limit them to the length of its own columns.
struct RowSources {
  void Add(const Expression& expression);

  std::set<unsigned> byRow;   // the column groups that are read row by row
  bool hasOwnRows = false;    // a function decides itself how many rows it has
  std::set<unsigned> others;  // count only when there is neither
};

// What a formula's names stand for during one computation, and what that computation keeps.
class Context {
 public:
  using Columns = std::map<unsigned, std::shared_ptr<ColumnValues>>;
  using Names = std::map<std::string, double>;

  // `target` shows the column being computed as it is now; it may be null.
  Context(const Columns& columns, const Names& coefficients, const Names& variables,
          size_t rowCount, std::shared_ptr<ColumnValues> target, unsigned experimentId);
  ~Context();
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;

  // Takes the number of rows from the bound columns, before a computation. `ownRowCount` is the
  // longest result of the formula's functions that decide themselves how many rows they have.
  void CountRowsOf(const RowSources& sources, size_t ownRowCount);
  // The rows of the formula; within a summary, such as "mean", those of its arguments.
  size_t GetRowCount() const { return mRowCount; }
  unsigned GetExperimentId() const { return mExperimentId; }

  // The column being computed, for a function that goes on from its own earlier results. Null when
  // the function isn't the whole formula: then it is asked for all rows, from row 0.
  const std::shared_ptr<ColumnValues>& GetTarget() const { return mTarget; }

  // 0 when the name isn't bound.
  double GetCoefficient(const std::string& name) const;
  double GetVariable(const std::string& name) const;

  // Widens the changed rows on both sides by as many rows as there are empty ones among them: a
  // value that looks for its neighbours past empty rows changes with them. A row is empty when a
  // bound column or one of the arguments has no value there. Called once, before a computation.
  void AdjustChangesForNans(CalcCellChanges& changes,
                            const std::vector<std::shared_ptr<_Solution>>& arguments = {});

  // Writes a line about a bad argument, once for each text and computation however many rows have
  // it.
  void LogError(const char* text);

  // True for the first who asks: the function or operator that is the whole formula.
  bool TakeOutermost() { return std::exchange(mOutermost, false); }

  // Draws from the generator that all random functions share. Any thread.
  static double DrawReal();                          // in [0, 1)
  static int32_t DrawInt(int32_t min, int32_t max);  // both included; needs min <= max

 private:
  friend class SolutionValues;
  friend class FunctionCaller;
  friend class ColumnReader;

  // Has at least GetRowCount() rows.
  RowCache& CacheFor(const std::shared_ptr<_Solution>& solution);
  RowCache& CacheForColumn(unsigned groupId);
  // GetRowCount() when none of the sources is bound.
  size_t CountRows(const RowSources& sources) const;
  void ReadColumn(unsigned groupId, const CalcCellChanges& changes, std::span<double> out);

  static Mutex sRandomMutex;
  static std::mt19937 _rgen GUARDED_BY(sRandomMutex);
  static std::uniform_real_distribution<double> _realDist GUARDED_BY(sRandomMutex);
  static std::uniform_int_distribution<int32_t> _intDist GUARDED_BY(sRandomMutex);

  Columns mColumns;
  Names mCoefficients;
  Names mVariables;
  size_t mRowCount;
  std::shared_ptr<ColumnValues> mTarget;
  unsigned mExperimentId;

  bool mOutermost = true;
  size_t mOwnRowCount = 0;
  std::set<std::string> mLoggedErrors;
  std::map<unsigned, size_t> mColumnSizes;  // at the start: rows may be arriving
  std::map<unsigned, std::unique_ptr<RowCache>> mColumnCaches;
  // With the number of rows: what stands in a summary may be looked at with those of the formula.
  using Computed = std::pair<const void*, size_t>;
  std::map<Computed, std::unique_ptr<RowCache>> mArgumentCaches;
  // Results of calls that are the same for every row or come only for all rows at once.
  std::map<Computed, std::shared_ptr<ColumnValues>> mKept;
};

// Reads an expression. A malformed one gives a failed solution. Throws Functions::Error for an
// unknown function and for missing arguments, and what a function of constants throws.
// `positions` is where the expression stands in those around it. `neighbourArguments`, unless null,
// receives the computed arguments of all functions that look for valid neighbours.
std::shared_ptr<_Solution> Evaluate(
    const Expression& expression, const Error::Positions& positions = {},
    std::vector<std::shared_ptr<_Solution>>* neighbourArguments = nullptr);

}  // namespace qor::Evaluation
