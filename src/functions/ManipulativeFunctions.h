#pragma once

#include "src/functions/FunctionBase.h"

// Functions that build columns, or move values between rows. A row that gets nothing is NaN.
namespace qor::Functions {

// The argument's value `offset` rows further on.
class ValueFunc : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
  int32_t NumberOfDependentCells(const std::vector<Expression>& arguments,
                                 Context& context) const override;
};

// A number in the first `count` rows, or in as many rows as a column has.
class ConstantFunc : public RowFunction {
 public:
  using RowFunction::RowFunction;

 protected:
  double ValueAt(size_t row, std::span<const double> values, const Arguments& arguments,
                 Context& context) const override;
};

// Cuts off the decimals.
class IntegerFunc : public RowFunction {
 public:
  using RowFunction::RowFunction;

 protected:
  double ValueAt(size_t row, std::span<const double> values, const Arguments& arguments,
                 Context& context) const override;
};

// The sum of all values so far. A number instead of a column stands in row 0 only.
class SumFunc : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

// Keeps value number `start` and every `step`-th from there on; empty rows aren't counted.
class SubsetFunc : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

// Moves the values up over empty rows. A number instead of a column stands in row 0 only.
class CollapseFunc : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

// The rows of X in which Y has a value, moved up.
class CollapseIndirectFunc : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

// start, start + increment, … in every (skip + 1)-th row from `firstRow` (from 1) on.
class StepFunc : public RowFunction {
 public:
  using RowFunction::RowFunction;

 protected:
  double ValueAt(size_t row, std::span<const double> values, const Arguments& arguments,
                 Context& context) const override;
};

// The same, in the rows where a column has its `firstRow`-th value and every (skip + 1)-th after.
class StepColumnBasedFunc : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

// Fills the gaps of X in proportion to Y; by row position when both are the same column.
class InterpolateFunc : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

}  // namespace qor::Functions
