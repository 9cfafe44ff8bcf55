#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "src/calc/CalcCellChanges.h"
#include "src/calc/Expression_Evaluation.h"

// The built-in functions of formulas. Everything known about a function stands in one row of the
// table in Database.cpp. What it computes is a plain formula of numbers (see MathFunctions.h), or a
// class of its own, derived from one of the three shapes below.
namespace qor::Functions {

using Evaluation::Context;
using Evaluation::kNan;
using Arguments = std::vector<std::shared_ptr<Evaluation::_Solution>>;

enum class ArgType : uint32_t { kScalar = 0, kColumn = 1, kAny = 2 };

struct ArgumentDescription {
  std::string name;
  bool isOptional = false;
  ArgType type = ArgType::kAny;
  std::string defaultValue = {};
};

// What functions throw: a message, a key, and perhaps details.
class Error : public std::exception {
 public:
  explicit Error(std::vector<std::string> texts);

  const char* what() const noexcept override { return mWhat.c_str(); }
  const std::vector<std::string>& GetTexts() const { return mTexts; }

 private:
  std::vector<std::string> mTexts;
  std::string mWhat;
};

enum FunctionFlags : unsigned {
  kDeepEval = 1,         // never folded into a constant: it is no function of its arguments alone
  kEndOfCollection = 2,  // too heavy, or senseless, while rows arrive
  kZeroCell = 4,         // one value for the whole column
  kHidden = 8,           // callable, but not offered to users
  kMultiDataset = 16,    // reads other data sets
  kDatasetIds = 32,      // its values are ids of data sets
  kNeighbours = 64,      // looks for valid neighbours: changes are widened around empty cells
  kOwnResults = 128,     // goes on from its results for earlier rows, or must see all rows
  kRunning = 256,        // an edited row changes the values of all later rows
  kOwnRows = 512,        // decides itself how many rows its result has
  kSeconds = 1024,       // counts a column's times in seconds, whatever unit they are shown in
};

// What the table says of a function.
struct FunctionInfo {
  std::string identifier;
  std::string category;
  std::vector<ArgumentDescription> arguments;
  unsigned flags;
  int32_t dependentCells;  // see FunctionBase::NumberOfDependentCells
};

// A built-in function. One instance serves all formulas and all threads: it keeps nothing.
class FunctionBase {
 public:
  explicit FunctionBase(const FunctionInfo& info) : mInfo(info) {}
  virtual ~FunctionBase() = default;
  FunctionBase(const FunctionBase&) = delete;
  FunctionBase& operator=(const FunctionBase&) = delete;

  const FunctionInfo& GetInfo() const { return mInfo; }
  const std::string& Identifier() const { return mInfo.identifier; }
  const std::string& Category() const { return mInfo.category; }
  unsigned NumberOfRequiredArguments() const;
  // Defaults may come from the experiment's document.
  virtual std::vector<ArgumentDescription> ArgumentDescriptions(unsigned experimentId) const;

  // How far the change of a row reaches: 0 that row only; n > 0 also n rows on each side; -1 row 0
  // only, where the single result is; -2 to the last row; -3 every row.
  virtual int32_t NumberOfDependentCells(const std::vector<Expression>& arguments,
                                         Context& context) const;

  bool RequirestDeepEval() const { return Has(kDeepEval); }
  bool UpdateOnEndOfCollectionOnly() const { return Has(kEndOfCollection); }
  bool ZeroCellOnly() const { return Has(kZeroCell); }
  bool Hidden() const { return Has(kHidden); }
  bool MultiDataset() const { return Has(kMultiDataset); }
  bool ReturnsDatasetIds() const { return Has(kDatasetIds); }
  bool Has(FunctionFlags flag) const { return (mInfo.flags & flag) != 0; }

  // Whether each value hangs only on the arguments' values in its own row.
  virtual bool IsRowByRow() const { return false; }

  // The value in one row. The evaluator asks for it when all arguments are constants.
  virtual double Compute(size_t row, const Arguments& arguments, Context& context) const = 0;

  // One value for each changed row, in ascending order; a single one stands for all of them.
  // There are at least as many arguments as the function requires.
  virtual std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                                      Context& context) const = 0;

 protected:
  // For functions that can't be asked for a single row: logs the text as an error; NaN.
  static double NotByRow(const char* text);

 private:
  FunctionInfo mInfo;
};

// Shape 1: each value is made from the arguments' values in the same row.
class RowFunction : public FunctionBase {
 public:
  using FunctionBase::FunctionBase;
  bool IsRowByRow() const override { return true; }
  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;

 protected:
  // `values` holds the value of each argument that was given.
  virtual double ValueAt(size_t row, std::span<const double> values, const Arguments& arguments,
                         Context& context) const = 0;
};

// Shape 2: one value for the whole column (kZeroCell in the table). It is computed once for each
// computation, however many rows use it.
class SummaryFunction : public FunctionBase {
 public:
  using FunctionBase::FunctionBase;
  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;

 protected:
  virtual double Summarise(const Arguments& arguments, Context& context) const = 0;
};

// Shape 3: values that hang on other rows too. Read the arguments through
// Evaluation::SolutionValues (any row; Rows() and All() give whole arrays) and scalars with
// ScalarArgument. The rows to compute are `for (unsigned long row : changes)`.
class SeriesFunction : public FunctionBase {
 public:
  using FunctionBase::Compute;
  using FunctionBase::FunctionBase;
  double Compute(size_t row, const Arguments& arguments, Context& context) const override;

 protected:
  // Whether any row is to be computed; says so in the log when there is none.
  bool HasChangedRows(const CalcCellChanges& changes) const;
};

// The argument's value in row 0; NaN when it wasn't given.
double ScalarArgument(const Arguments& arguments, size_t index, Context& context);

// Of the argument's column; 1 when that has no unit of time, or the argument is no column.
double SecondsPerUnit(const Evaluation::_Solution& argument, Context& context);

// The last row before `row` that holds a value; nothing when there is none, or no column.
std::optional<size_t> LastValueBefore(const Evaluation::ColumnValues* column, size_t row);

// For running results: calls `value(row)` for every row from `row` to the last changed one, in
// order, and collects what it returns for the changed rows. `row` is at most the first of these.
template <class Value>
std::vector<double> RunningValues(const CalcCellChanges& changes, Value value,
                                  unsigned long row = 0) {
  std::vector<double> result;
  result.reserve(changes.GetRowCount());
  for (const auto& [first, last] : changes.GetBlocks()) {
    while (row < first) value(row++);
    while (row <= last) result.push_back(value(row++));
  }
  return result;
}

// Collects `value(row)` for every changed row.
template <class Value>
std::vector<double> ChangedValues(const CalcCellChanges& changes, Value value) {
  std::vector<double> result;
  result.reserve(changes.GetRowCount());
  for (const auto& [first, last] : changes.GetBlocks()) {
    for (unsigned long row = first; row <= last; ++row) result.push_back(value(row));
  }
  return result;
}

}  // namespace qor::Functions
