#pragma once

#include "src/functions/FunctionBase.h"

namespace qor::Functions {

// A plain formula of one to three numbers, applied row by row. It must do without a lock and
// answer anything, NaN included.
class MathFunction : public FunctionBase {
 public:
  using One = double (*)(double);
  using Two = double (*)(double, double);
  using Three = double (*)(double, double, double);

  MathFunction(const FunctionInfo& info, One formula) : FunctionBase(info), mOne(formula) {}
  MathFunction(const FunctionInfo& info, Two formula) : FunctionBase(info), mTwo(formula) {}
  MathFunction(const FunctionInfo& info, Three formula) : FunctionBase(info), mThree(formula) {}

  bool IsRowByRow() const override { return true; }
  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;

 private:
  One mOne = nullptr;
  Two mTwo = nullptr;
  Three mThree = nullptr;
};

// The number of the row, from 1.
class Indexer : public RowFunction {
 public:
  using RowFunction::RowFunction;

 protected:
  double ValueAt(size_t row, std::span<const double>, const Arguments&, Context&) const override {
    return static_cast<double>(row + 1);
  }
};

// Formulas that the standard library doesn't have.

// NaN in place of minus infinity at 0.
double NaturalLogarithm(double a);
double DecimalLogarithm(double a);

double Larger(double x, double y);   // x when y is NaN, NaN when x is
double Smaller(double x, double y);  // likewise

}  // namespace qor::Functions
