#pragma once

#include "src/functions/FunctionBase.h"

// Derivatives and integrals of a column Y over a column X. Rows in which either is empty get no
// value and are passed over: their neighbours take the next rows that have both.
namespace qor::Functions {

// The mean slope over a window of points around each row, whose size is the optional third argument
// or the document's setting. At the ends of the data it becomes one-sided.
class Derivative : public SeriesFunction {
 public:
  Derivative(const FunctionInfo& info, int order) : SeriesFunction(info), mOrder(order) {}

  std::vector<ArgumentDescription> ArgumentDescriptions(unsigned experimentId) const override;
  int32_t NumberOfDependentCells(const std::vector<Expression>& arguments,
                                 Context& context) const override;
  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;

 private:
  int mOrder;  // 1 or 2
};

// The derivative of the parabola through a row's point and the two beside it.
class DerivativeTimeShift : public SeriesFunction {
 public:
  DerivativeTimeShift(const FunctionInfo& info, int order) : SeriesFunction(info), mOrder(order) {}

  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;

 private:
  int mOrder;  // 1 or 2
};

// The area under Y up to each row, by the trapezoid rule. The first trapezoid starts from (0, 0).
// An energy counts in joules, so its times are in seconds.
class Integral : public SeriesFunction {
 public:
  using SeriesFunction::SeriesFunction;
  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

}  // namespace qor::Functions
