#pragma once

#include "src/functions/FunctionBase.h"

namespace qor::Functions {

// One number for a whole column. The formula sees all rows, empty ones as NaN.
class ColumnSummary : public SummaryFunction {
 public:
  using Formula = double (*)(std::span<const double> values);

  ColumnSummary(const FunctionInfo& info, Formula formula)
      : SummaryFunction(info), mFormula(formula) {}

 protected:
  double Summarise(const Arguments& arguments, Context& context) const override;

 private:
  Formula mFormula;
};

// Empty rows don't count; without any value the result is NaN.
double Max(std::span<const double> values);
double Min(std::span<const double> values);
double Mean(std::span<const double> values);
double Median(std::span<const double> values);
// Of a sample; 0 for a single value.
double StdDev(std::span<const double> values);

// How many rows there are, empty ones included.
class NumRows : public SummaryFunction {
 public:
  using SummaryFunction::SummaryFunction;

 protected:
  double Summarise(const Arguments&, Context& context) const override {
    return static_cast<double>(context.GetRowCount());
  }
};

// The root mean square of all values so far; 0 before the first.
class Rms : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

// A random number in each of the first `count` rows, or in all without a count.
class RandReal : public RowFunction {
 public:
  using RowFunction::RowFunction;

 protected:
  double ValueAt(size_t row, std::span<const double> values, const Arguments& arguments,
                 Context& context) const override;
  virtual double Draw(double min, double max) const;
};

// Whole numbers, both ends included; NaN when there are none between them.
class RandInt : public RandReal {
 public:
  using RandReal::RandReal;

 protected:
  double Draw(double min, double max) const override;
};

}  // namespace qor::Functions
