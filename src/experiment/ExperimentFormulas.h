#pragma once

#include <memory>

#include "src/calc/FormulaHost.h"

namespace qor {

class Experiment;

// Shows an experiment's settings and data sets to the functions of formulas. Any thread.
class ExperimentFormulas : public FormulaHost {
 public:
  explicit ExperimentFormulas(std::shared_ptr<Experiment> experiment)
      : mExperiment(std::move(experiment)) {}

  unsigned GetDerivativePoints() const override;
  unsigned GetSmoothingPoints() const override;
  std::vector<GroupColumn> GetColumnsOfGroup(unsigned groupId) const override;
  uint32_t GetRowLimit(unsigned groupId) const override;
  double GetSecondsPerUnit(unsigned groupId) const override;

  // From now on formulas find their experiment through the experiment factory.
  static void Install();

 private:
  const std::shared_ptr<Experiment> mExperiment;
};

}  // namespace qor
