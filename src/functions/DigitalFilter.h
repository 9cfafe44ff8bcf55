#pragma once

#include "src/functions/FunctionBase.h"
#include "src/functions/qor_filter.h"

namespace qor::Functions {

enum class FilterType { kLowPass, kBandPass, kHighPass, kBandStop, kTimeDecay };

// Filters Y, sampled at even steps of X; the first two neighbours with values tell how long. Empty
// cells stay empty and are passed over. Works through a column once, going on from the outputs that
// it holds already.
class DigitalFilter : public SeriesFunction {
 public:
  DigitalFilter(const FunctionInfo& info, FilterType type) : SeriesFunction(info), mType(type) {}

  int32_t NumberOfDependentCells(const std::vector<Expression>& arguments,
                                 Context& context) const override;
  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  // Throws Error for a cut-off above half the sampling rate and for a ripple beyond 0 to 29 %.
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;

 private:
  filter::Section Design(const Arguments& arguments, Context& context) const;
  std::vector<double> ComputeDecay(const CalcCellChanges& changes, const Arguments& arguments,
                                   Context& context) const;

  FilterType mType;
};

}  // namespace qor::Functions
