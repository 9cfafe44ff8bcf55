/*
 * Gives formula functions the settings, columns and time units of one experiment. Install
 * registers a finder that asks ExperimentFactory for the experiment by id and wraps it in a fresh
 * ExperimentFormulas, which shares ownership, so the experiment outlives the calculation that uses
 * it. The methods then read straight from its document and data world.
 */
#include "src/experiment/ExperimentFormulas.h"

#include <algorithm>

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataStoreValues.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/TimeStore.h"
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
  // Data sets without a store in this group are left out, so the result can be shorter than the
  // number of data sets.
  for (const auto& dataSet : mExperiment->GetDataWorld().GetStoreCollections())
    if (auto store = dataSet->GetDataStoreByGroupId(groupId))
      columns.push_back({dataSet->GetId(), store->GetColumnId(),
                         std::make_shared<Evaluation::DataStoreValues>(store)});
  return columns;
}

uint32_t ExperimentFormulas::GetRowLimit(unsigned groupId) const {
  const DataWorld& world = mExperiment->GetDataWorld();
  const auto group = world.GetDataGroup(groupId);
  // UINT32_MAX stands for no limit. A calculated group is limited by the longest store that isn't
  // calculated, over all data sets: with counts of 10 and 25 and a CalcStore of 40 the limit is
  // 25.
  if (!group || group->GetStoreType() != StoreType::kCalc) return UINT32_MAX;
  uint32_t longest = 0;
  for (const auto& dataSet : world.GetStoreCollections())
    for (const auto& store : dataSet->GetStores())
      if (!std::dynamic_pointer_cast<CalcStore>(store))
        longest = std::max(longest, store->GetCount());
  return longest;
}

double ExperimentFormulas::GetSecondsPerUnit(unsigned groupId) const {
  const DataWorld& world = mExperiment->GetDataWorld();
  const auto group = world.GetDataGroup(groupId);
  if (!group) return 1;
  std::string unit = group->GetParams()->units;
  // Times may have another name for their unit, such as "sec".
  for (const auto& store : world.GetStoresForGroupId(groupId))
    if (const auto times = std::dynamic_pointer_cast<TimeStore>(store))
      unit = TimeStore::UnitName(times->GetTimeUnit());
  // The inverse of units per second: 1000 per second gives 0.001. An unknown unit counts as
  // seconds.
  return 1 / TimeStore::PerSecond(unit).value_or(1);
}

void ExperimentFormulas::Install() {
  // An id of 0 finds the active experiment; an unknown one makes GetExperiment throw.
  FormulaHost::SetFinder([](unsigned experimentId) -> std::shared_ptr<const FormulaHost> {
    return std::make_shared<ExperimentFormulas>(
        ExperimentFactory::Instance()->GetExperiment(experimentId));
  });
}

}  // namespace qor
