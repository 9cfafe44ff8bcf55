// Columns of data from elsewhere, such as the runs that another computer shares.

#include <algorithm>

#include "document/qor_udm_core.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// The document doesn't keep the client's ids of shared groups, so after reopening their names tell
// which one goes on. Null when it is a new one.
std::shared_ptr<DataGroup> FindSharedGroup(const StoreCollection& dataSet,
                                           const DataGroupParams& params) {
  const DataWorld& world = dataSet.World();
  const auto group = world.GetGroups().GetGroupByName(params.name);
  if (!group || group->GetStoreType() != StoreType::kManual || group->GetColumnIds().empty())
    return nullptr;
  const auto run = world.GetContainingStoreCollection(group->GetColumnIds().front());
  const bool goesOn = run && run->GetKind() == StoreCollection::kRegular &&
                      group->GetParams()->units == params.units &&
                      !dataSet.GetDataStoreByGroupId(group->GetGroupId());
  return goesOn ? group : nullptr;
}

// Whether the data set has the columns that the formula reads.
bool HasInputsOf(const StoreCollection& dataSet, const CalcStore& formula) {
  return std::ranges::all_of(formula.GetInputGroups(), [&](uint32_t groupId) {
    return dataSet.GetDataStoreByGroupId(groupId) != nullptr;
  });
}

// A formula that the earlier runs have and this one doesn't, although its inputs are here.
std::shared_ptr<CalcStore> FindMissingFormula(const StoreCollection& dataSet) {
  for (const auto& other : dataSet.World().GetStoreCollections())
    for (const auto& formula : other->GetDataStores<CalcStore>())
      if (formula->GetGroup() && !dataSet.GetDataStoreByGroupId(formula->GetGroupId()) &&
          HasInputsOf(*other, *formula) && HasInputsOf(dataSet, *formula))
        return formula;
  return nullptr;
}

// A shared run comes column by column, and each may be the last that a formula has waited for.
void AddMissingFormulas(StoreCollection& dataSet) {
  while (const auto formula = FindMissingFormula(dataSet)) {
    const auto copy = dataSet.CloneStore(formula, nullptr);
    if (!copy) return;
    dataSet.FixCalcStoreDependencies(copy);
    dataSet.World().UpdateDataForColumn(copy, 0, dataSet.GetRowCount());
    dataSet.CheckCalcColumns(copy->GetColumnId(), 0, dataSet.GetRowCount(), true);
  }
}

}  // namespace

std::shared_ptr<DataStore> StoreCollection::CreateStore(const pp::VarDictionary& description) {
  const QorUdmSessionType session = mWorld.GetHost().GetSessionType();
  const bool isShared = session == kQorUdmSessionDataSharing;
  DataGroupParams params = DefaultDataGroupParams(session, StoreType::kManual);
  const auto integer = [&](const char* key) {
    const pp::Var value = description.Get(key);
    return value.is_int() ? static_cast<uint32_t>(value.AsInt()) : 0;
  };
  const uint32_t foreignGroupId = integer("foreignGroupId");
  const uint32_t previousId = integer("previousId");
  if (const pp::Var name = description.Get("name"); name.is_string()) params.name = name.AsString();
  if (const pp::Var units = description.Get("units"); units.is_string())
    params.units = units.AsString();
  const pp::Var editable = description.Get("editable");
  if (editable.is_bool()) params.editable = editable.AsBool();
  params.base = true;
  _QorUdmPrecision precision;
  if (qor_udm_precision_from_str(&precision, description.Get("formatStr").AsString().c_str())) {
    params.precision = {.precision = static_cast<int32_t>(precision.digits),
                        .useSigFigs = precision.significant_figures,
                        .useSciNotation = precision.scientific,
                        .automatic = false};
  }

  uint32_t groupId = foreignGroupId ? World().GetNativeId(foreignGroupId) : 0;
  if (!groupId && foreignGroupId && isShared)
    if (const auto group = FindSharedGroup(*this, params)) groupId = group->GetGroupId();
  const bool isNewGroup = !groupId;
  if (isNewGroup) groupId = qor_udm_document_new_id(GetDocumentId());
  auto store = MakeStore(groupId, StoreType::kManual, params, nullptr, 0, previousId, false);
  if (!store) {
    Log("%s: failed to create store", __func__);
    return nullptr;
  }
  if (const auto& group = store->GetGroup(); group && (isNewGroup || editable.is_bool()))
    group->SetEditable(params.editable, true, false);
  store->SetForeignIds(integer("foreignId"), foreignGroupId);
  AddStoreColumn(store, previousId ? GetDataStore(previousId) : nullptr, false);
  if (isShared) AddMissingFormulas(*this);
  return store;
}

}  // namespace qor
