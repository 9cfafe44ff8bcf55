#pragma once

#include "src/functions/FunctionBase.h"

namespace qor::Functions {

// The mean of the rows around each row, the nearer ones weighing more. The document says over how
// many rows; near the ends the window is shifted, not shortened. Empty cells don't count.
class SmoothAve : public SeriesFunction {
 public:
  using SeriesFunction::Compute;
  using SeriesFunction::SeriesFunction;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
  int32_t NumberOfDependentCells(const std::vector<Expression>& arguments,
                                 Context& context) const override;
};

}  // namespace qor::Functions
