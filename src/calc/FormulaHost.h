#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "src/calc/Expression_Evaluation.h"

namespace qor {

// What formulas ask of the experiment that they belong to, beyond their own columns. The
// experiment implements it; formulas over plain arrays need none.
class FormulaHost {
 public:
  // A column of one data set.
  struct GroupColumn {
    uint32_t dataSetId;
    uint32_t columnId;
    std::shared_ptr<Evaluation::ColumnValues> values;
  };

  virtual ~FormulaHost() = default;

  // The document's settings; never 0.
  virtual unsigned GetDerivativePoints() const = 0;
  virtual unsigned GetSmoothingPoints() const = 0;

  // The column that stands for the group in each data set that has one, in the order of data sets.
  virtual std::vector<GroupColumn> GetColumnsOfGroup(unsigned groupId) const = 0;

  // How far a block of rows may reach whose end is computed from this group's columns. Calculated
  // columns grow with the rows that such a block adds to their data set, and would move its end on
  // for ever: for them it is the longest column that isn't calculated.
  virtual uint32_t GetRowLimit(unsigned /*groupId*/) const { return UINT32_MAX; }

  // The length of one unit of the group's columns; 1 for a unit that is no time.
  virtual double GetSecondsPerUnit(unsigned /*groupId*/) const { return 1; }

  // The host of an experiment; 0 means the active one. Throws std::runtime_error when there is no
  // such experiment, or none at all.
  static std::shared_ptr<const FormulaHost> For(unsigned experimentId);

  // Says how hosts are found, once, before formulas are computed. The function may be called from
  // any thread and throws as For does. Null makes every search fail.
  using Finder = std::shared_ptr<const FormulaHost> (*)(unsigned experimentId);
  static void SetFinder(Finder finder);
};

}  // namespace qor
