#pragma once

#include "src/functions/FunctionBase.h"

namespace qor::Functions {

// The change since the last row that has a value.
class Delta : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

// How often a signal Y peaks in a unit of X, window by window. A window's rate stands in its first
// row; the other rows stay empty.
class Rate : public SeriesFunction {
 public:
  // `unit` is what rates are counted in: 60 gives beats a minute for an X in seconds.
  Rate(const FunctionInfo& info, int unit) : SeriesFunction(info), mUnit(unit) {}

  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;

 private:
  int mUnit;
};

}  // namespace qor::Functions
