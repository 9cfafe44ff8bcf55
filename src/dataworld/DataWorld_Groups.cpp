// Column groups: one quantity with its columns in all data sets.

#include <algorithm>

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataSetOfColumn.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/ManualStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// The formula of a built-in equation goes to the client as text.
DataGroupParams WithFormulaText(const DataGroupParams& params) {
  // Works on a copy, so the caller's parameters keep their empty text. A text that is already
  // there is never replaced.
  DataGroupParams result = params;
  if (result.calcCustomEqNeedsParsing && result.calcCustomEquation.empty())
    result.calcCustomEquation = DataWorld::MakeExpression(result);
  return result;
}

}  // namespace

std::shared_ptr<DataGroup> DataWorld::CreateDefaultDataGroup(StoreType type, uint32_t groupId,
                                                             uint32_t siblingColumnId,
                                                             bool before) {
  // The defaults depend on the kind of session as well as on the type of store.
  const QorUdmSessionType session = mHost.GetSessionType();
  return mGroups.CreateGroup(type, DefaultDataGroupParams(session, type), groupId, siblingColumnId,
                             before);
}

// Makes the first column with `create`, then copies it to the other data sets. Returns the id of
// the new group, or 0 when there is no data set to put it in or no store with a group came out.
template <class Create>
uint32_t DataWorld::CreateColumnGroup(const DataGroupParams& params, uint32_t siblingColumnId,
                                      const Create& create) {
  // Without a sibling, or with one that is not found, the new column goes to the latest data set.
  const auto sibling = siblingColumnId ? FindStoreForColumn(siblingColumnId) : nullptr;
  const auto target = sibling ? sibling->GetDataSet() : GetLatestStoreCollection();
  if (!target) {
    Log(LogLevel::kWarning, "%s, %d: cannot create group without storecollection", __func__,
        __LINE__);
    return 0;
  }

  // Stays until the function returns. The new stores are announced by the calls of AddDataColumn
  // below, and _OnDataStoreAdded leaves them alone meanwhile.
  const StoreCreation creation(*this);
  // The columns of the sibling's group: beside them go the copies.
  const auto siblingGroup = sibling ? sibling->GetGroup() : nullptr;
  const std::shared_ptr<DataStore> store = create(*target, sibling);
  if (!store || !store->GetGroup()) return 0;
  // The first column is announced before any of its copies.
  AddDataColumn(store, target->GetId(), siblingColumnId, false);

  if (!params.oneDataSetOnly) {
    for (const auto& dataSet : GetStoreCollections()) {
      // This data set already has the original.
      if (dataSet == target) continue;
      const auto after =
          siblingGroup ? dataSet->GetDataStoreByGroupId(siblingGroup->GetGroupId()) : nullptr;
      // Where a data set has no column of the sibling's group, the copy is made without a
      // neighbour and announced with sibling 0.
      const auto copy = dataSet->CloneStore(*target, store, after);
      AddDataColumn(copy, dataSet->GetId(), after ? after->GetColumnId() : 0, false);
    }
  }
  return store->GetGroupId();
}

uint32_t DataWorld::CreateManualColumnGroup(const DataGroupParams& params, uint32_t siblingColumnId,
                                            QorUdmColumnDataType dataType) {
  return CreateColumnGroup(
      params, siblingColumnId,
      [&](StoreCollection& dataSet, const std::shared_ptr<DataStore>& sibling) {
        const auto store = dataSet.CreateManualStore(params, sibling);
        // Set as soon as the column exists, before CreateColumnGroup announces or clones it.
        if (store) ChangeColumnDataType(store->GetColumnId(), dataType);
        return store;
      });
}

// Works in two passes. The first creates the column in all data sets that get one; the second
// connects and reports each of them in its own data set, when all the columns exist.
uint32_t DataWorld::CreateCalcColumnGroup(const DataGroupParams& params, uint32_t siblingColumnId) {
  const uint32_t groupId =
      CreateColumnGroup(params, siblingColumnId,
                        [&](StoreCollection& dataSet, const std::shared_ptr<DataStore>& sibling) {
                          return dataSet.CreateCalcStore(WithFormulaText(params), sibling, false);
                        });
  if (!groupId) return 0;

  for (const auto& dataSet : GetStoreCollections()) {
    const auto store = dataSet->GetDataStoreByGroupId(groupId);
    // With oneDataSetOnly the other data sets have no column of this group.
    if (!store) continue;
    // The copies were cloned from a column of another data set, so their dependencies are put
    // right before their rows are reported and the calculated columns are checked.
    dataSet->FixCalcStoreDependencies(store);
    UpdateDataForColumn(store, 0, dataSet->GetRowCount());
    dataSet->CheckCalcColumns(store->GetColumnId(), 0, dataSet->GetRowCount(), true);
  }
  return groupId;
}

// Removes only the first column itself. The data set reports that to _OnDataStoreRemoved, which
// calls RemoveColumnGroupInternal for the others. False means that nothing was started: the group
// is unknown or empty, or the data set of its first column cannot be found.
bool DataWorld::RemoveColumnGroup(uint32_t groupId) {
  const auto group = GetDataGroup(groupId);
  if (!group) return false;
  const auto columnIds = group->GetColumnIds();
  if (columnIds.empty()) return false;
  const auto dataSetId = DataSetOfColumn(GetExperimentId(), columnIds.front());
  if (!dataSetId) {
    Log("%s: Failed to retrieve column info for %u", __func__, columnIds.front());
    return false;
  }
  const auto dataSet = GetStoreCollectionForDataset(*dataSetId);
  if (!dataSet) {
    Log("%s: Failed to get store collection for dataset %u", __func__, *dataSetId);
    return false;
  }
  // The data set reports the removal, and that removes the rest of the group.
  return dataSet->HasStore(columnIds.front()) && dataSet->RemoveDataStore(columnIds.front());
}

// Removes the columns of a group from all data sets and then the group. Returns false if there was
// no such group.
bool DataWorld::RemoveColumnGroupInternal(uint32_t groupId) {
  if (!GetExperimentId()) {
    Log("%s called before document set up", __func__);
    return false;
  }
  const auto group = GetDataGroup(groupId);
  // Each removal below reports back and leads here again with the same id. The id is then already
  // in the set, and the inner call returns at once and leaves the work to the outer one.
  if (group && !mGroupsBeingRemoved.insert(groupId).second) return true;
  if (group) {
    // A column that is in no data set any more, such as the one whose removal began this, is
    // passed over.
    for (const uint32_t columnId : group->GetColumnIds())
      if (const auto dataSet = GetContainingStoreCollection(columnId))
        dataSet->RemoveDataStore(columnId);
    // The group goes before its mark does. A later call finds no group and does not start again.
    mGroups.RemoveGroup(groupId);
    mGroupsBeingRemoved.erase(groupId);
  }
  // Done even without a group, so that no foreign id is left behind for it.
  ForgetForeignId(groupId);
  return group != nullptr;
}

bool DataWorld::UpdateGroupCalcParams(uint32_t groupId, const DataGroupParams& params) {
  const auto group = GetDataGroup(groupId);
  if (!group || group->GetStoreType() != StoreType::kCalc) return false;
  const DataGroupParams complete = WithFormulaText(params);
  // The group takes the new parameters even if there is no document yet; in that case its columns
  // are not updated and the result is false.
  group->SetCalcParams(complete, false, false);
  if (!GetExperimentId()) {
    Log("%s called before document set up", __func__);
    return false;
  }

  bool done = true;
  // One column without a data set does not stop the others from getting the new equation; it only
  // turns the result to false.
  for (const uint32_t columnId : group->GetColumnIds()) {
    if (const auto dataSet = GetContainingStoreCollection(columnId)) {
      dataSet->UpdateCalcStoreEq(static_cast<int>(columnId), complete);
    } else {
      Log(LogLevel::kWarning, "%s, %d: Failed to get store collection for colId %u", __func__,
          __LINE__, columnId);
      done = false;
    }
  }
  return done;
}

bool DataWorld::SetDerivativePoints(uint32_t points) {
  // An unchanged number counts as success and spares all data sets the recalculation.
  if (mHost.GetDerivativePoints() == points) return true;
  // If the host refuses the number, nothing else has been touched yet.
  if (!mHost.SetDerivativePoints(points)) return false;
  // Comes before the data sets are told, so that what they recalculate finds the constants up to
  // date.
  mConstants.UpdateRateBasedDerivativePoints();
  for (const auto& dataSet : GetStoreCollections()) dataSet->DerivativePointsChanged();
  // One flush for the changes of all data sets together.
  FlushDirtyRows();
  return true;
}

bool DataWorld::SetSmoothingPoints(uint32_t points) {
  if (mHost.GetSmoothingPoints() == points) return true;
  if (!mHost.SetSmoothingPoints(points)) return false;
  // Unlike the derivative points, these have no constants to update first.
  for (const auto& dataSet : GetStoreCollections()) dataSet->SmoothingPointsChanged();
  FlushDirtyRows();
  return true;
}

bool DataWorld::CheckCalcColumnsForConstant(const std::string& name) {
  bool done = true;
  // The &= has no short cut, so a failure in one data set does not keep the others from being
  // checked.
  for (const auto& dataSet : GetStoreCollections()) done &= dataSet->CheckCalcColumns(name);
  FlushDirtyRows();
  return done;
}

// Looks only in the latest data set: a column for the sensor in an older one is not found, and the
// result is 0.
uint32_t DataWorld::GetDataColumnForSensor(uint32_t sensorId) const {
  const auto latest = GetLatestStoreCollection();
  const auto store = latest ? latest->GetSensorStore(sensorId) : nullptr;
  return store ? store->GetColumnId() : 0;
}

std::shared_ptr<DataGroup> DataWorld::GetDataGroupForSensor(uint32_t sensorId) const {
  const auto store = FindStoreForColumn(GetDataColumnForSensor(sensorId));
  return store ? store->GetGroup() : nullptr;
}

void DataWorld::UpdateSensorGroup(uint32_t sensorId) {
  // If the latest data set has no store for this sensor, there is nothing to update.
  const auto latest = GetLatestStoreCollection();
  if (const auto store = latest ? latest->GetSensorStore(sensorId) : nullptr)
    store->UpdateGroup(nullptr);
}

}  // namespace qor
