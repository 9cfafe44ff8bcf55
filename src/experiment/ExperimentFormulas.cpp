#include "src/experiment/ExperimentFormulas.h"

#include "src/dataworld/DataStore.h"
#include "src/dataworld/DataStoreValues.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/Udm.h"

namespace qor {

unsigned ExperimentFormulas::GetDerivativePoints() const {
  return mExperiment->GetUdm().GetDerivativePoints();
}

unsigned ExperimentFormulas::GetSmoothingPoints() const {
  return mExperiment->GetUdm().GetSmoothingPoints();
}

std::vector<FormulaHost::GroupColumn> ExperimentFormulas::GetColumnsOfGroup(
    unsigned groupId) const {
  std::vector<GroupColumn> columns;
  for (const auto& dataSet : mExperiment->GetDataWorld().GetStoreCollections())
    if (auto store = dataSet->GetDataStoreByGroupId(groupId))
      columns.push_back({dataSet->GetId(), store->GetColumnId(),
                         std::make_shared<Evaluation::DataStoreValues>(store)});
  return columns;
}

void ExperimentFormulas::Install() {
  FormulaHost::SetFinder([](unsigned experimentId) -> std::shared_ptr<const FormulaHost> {
    return std::make_shared<ExperimentFormulas>(
        ExperimentFactory::Instance()->GetExperiment(experimentId));
  });
}

}  // namespace qor
