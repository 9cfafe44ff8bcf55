#pragma once

#include "src/functions/FunctionBase.h"

// Functions that read a column's group in every data set of the experiment. They put the rows that
// they produce in the place of the changed ones.
namespace qor::Functions {

// The ids of the data sets that have a column of the group: each once, or once for each row of a
// block of rows.
class DataSets : public SeriesFunction {
 public:
  using SeriesFunction::SeriesFunction;
  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

// A block of rows of the group's column in every data set, one block after the other.
class Analysis : public SeriesFunction {
 public:
  using SeriesFunction::SeriesFunction;
  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;
};

}  // namespace qor::Functions
