/*
 * Keeps the columns of a data set in a constant ColumnIndex that is replaced as a whole, copies
 * data sets and reads cells. Lookups fetch the present index through GetIndex and work on it
 * without a lock, while insertions, removals and equation changes go through ReplaceIndex. A
 * column copied by CloneStore is first inserted into the document, then cloned, cleared, bound to
 * what it reads and put in the list. Calculated columns copied ahead of the columns they read are
 * bound by FixCalcStoreDependencies, which has to run after the last copy.
 */
#include "src/dataworld/StoreCollection.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <string_view>
#include <typeinfo>

#include "src/dataworld/CalcChangeSet.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/EventStore.h"
#include "src/dataworld/ManualStore.h"
#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/WavelengthStore.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"
#include "src/sensors/Sensor.h"

namespace qor {

StoreCollection::StoreCollection(DataWorld& world, uint32_t dataSetId, int context)
    : mWorld(world),
      mDataSetId(dataSetId),
      mContext(context),
      mIndex(std::make_shared<const ColumnIndex>()) {}

StoreCollection::~StoreCollection() {
  Log("StoreCollection %u destroyed", mDataSetId);
}

void StoreCollection::Uninit() {
  // Declared outside the locked block, so that the change set and the stores it may hold are
  // released without mPendingMutex.
  std::shared_ptr<CalcChangeSet> dropped;
  {
    MutexLock lock(mPendingMutex);
    dropped.swap(mPending);
  }
  if (dropped) Log(LogLevel::kWarning, "%s, %d: pending CC changes on uninit", __func__, __LINE__);
}

uint32_t StoreCollection::GetDocumentId() const {
  return mWorld.GetExperimentId();
}

void StoreCollection::SetRowCount(uint32_t count) {
  mRowCount = count;
  // Rows that are cut off lose their computed state. With 10 rows covered, a count of 4 lowers the
  // mark to 4, so rows 4 to 9 count as not computed when they come back.
  if (mCoveredRows > count) mCoveredRows = count;
}

void StoreCollection::RaiseRowCount(uint32_t count) {
  uint32_t present = mRowCount;
  // A failed exchange puts the current count into `present`, and the loop then decides anew.
  // Raising 5 to 8 while another thread stores 10 fails once, reads 10 and stops, so the count
  // isn't lowered.
  while (present < count && !mRowCount.compare_exchange_weak(present, count)) {
  }
}

// ---- columns

std::shared_ptr<const ColumnIndex> StoreCollection::GetIndex() const {
  MutexLock lock(mIndexMutex);
  return mIndex;
}

// `make` runs with mIndexMutex held, so it must not call GetIndex or anything else that takes this
// lock. It gets the present index and returns the next, which makes concurrent changes follow each
// other without losing one.
template <class Make>
void StoreCollection::ReplaceIndex(const Make& make) {
  std::shared_ptr<const ColumnIndex> old;  // released after the lock
  MutexLock lock(mIndexMutex);
  old = std::exchange(mIndex, make(*mIndex));
  // Set under the same lock as the index, so the flag, which is read without a lock, can't be left
  // at the value of an earlier index.
  mHasMultiDataset = mIndex->HasMultiDataset();
}

template <class Change>
void StoreCollection::ChangeStores(const Change& change) {
  // The list is copied from the index inside the lock and edited there; readers that hold the old
  // index go on seeing the old list.
  ReplaceIndex([&](const ColumnIndex& index) {
    Stores stores = index.GetStores();
    change(stores);
    return std::make_shared<const ColumnIndex>(std::move(stores));
  });
}

void StoreCollection::OnEquationChanged() {
  // The list stays the same, but a new index is built from it, and with that the dependencies are
  // looked up again.
  ChangeStores([](Stores&) {});
}

void StoreCollection::InsertStore(std::shared_ptr<DataStore> store,
                                  const std::shared_ptr<DataStore>& sibling, bool before) {
  const DataStore& column = *store;
  const bool isLast = !before && (!sibling || GetIndex()->IsLast(*sibling));
  // A manual column at the end takes a shorter way: the new index is made from the old one plus
  // this store. The typeid test wants exactly ManualStore, so a class derived from it takes the
  // general way below.
  if (isLast && typeid(column) == typeid(ManualStore)) {
    ReplaceIndex([&](const ColumnIndex& index) {
      return std::make_shared<const ColumnIndex>(
          index, std::static_pointer_cast<ManualStore>(std::move(store)));
    });
    return;
  }
  ChangeStores([&](Stores& stores) {
    auto place = sibling ? std::ranges::find(stores, sibling) : stores.end();
    // A sibling that isn't in the list counts as none. For columns A, B, C and sibling B, the new
    // X gives A, X, B, C with `before` and A, B, X, C without; with no sibling it goes first or
    // last.
    if (place == stores.end()) {
      place = before ? stores.begin() : stores.end();
    } else if (!before) {
      ++place;
    }
    stores.insert(place, std::move(store));
  });
}

void StoreCollection::TakeOutStore(const std::shared_ptr<DataStore>& store) {
  ChangeStores([&](Stores& stores) { std::erase(stores, store); });
}

std::shared_ptr<DataStore> StoreCollection::GetDataStore(uint32_t columnId) const {
  return GetIndex()->FindColumn(columnId);
}

std::shared_ptr<DataStore> StoreCollection::_GetDataStore(uint32_t columnId,
                                                          uint32_t& position) const {
  // Both lookups use one index, so position and store belong together even when columns change
  // meanwhile.
  const auto index = GetIndex();
  const uint32_t found = index->PositionOf(columnId);
  if (found == ColumnIndex::kNoPosition) return nullptr;
  position = found;
  return index->FindColumn(columnId);
}

std::shared_ptr<DataStore> StoreCollection::GetDataStoreByGroupId(uint32_t groupId) const {
  return GetIndex()->FindGroup(groupId);
}

std::shared_ptr<TimeStore> StoreCollection::GetTimeStore() const {
  return GetIndex()->GetTimeStore();
}

std::shared_ptr<OffsetTimeStore> StoreCollection::GetOffsetTimeStore() const {
  return GetIndex()->GetOffsetTimeStore();
}

std::shared_ptr<WavelengthStore> StoreCollection::GetWavelengthStore() const {
  return GetIndex()->GetWavelengthStore();
}

std::shared_ptr<EventStore> StoreCollection::GetFirstEventStore() const {
  return GetIndex()->GetFirstEventStore();
}

std::shared_ptr<SensorStore> StoreCollection::GetSensorStore(uint32_t sensorId) const {
  return GetIndex()->FindSensor(sensorId);
}

std::shared_ptr<SensorStore> StoreCollection::GetSensorStore(const Sensor& sensor) const {
  return GetSensorStore(sensor.GetId());
}

StoreCollection::Stores StoreCollection::GetStoresOfType(StoreType type) const {
  Stores result;
  // The index declared in the loop header keeps the list alive while it is walked. Stores without
  // a group are left out, which lets callers use the group of a result unchecked.
  for (const auto index = GetIndex(); const auto& store : index->GetStores())
    if (store->GetGroup() && store->GetGroup()->GetStoreType() == type) result.push_back(store);
  return result;
}

StoreCollection::Stores StoreCollection::GetManualStores() const {
  return GetStoresOfType(StoreType::kManual);
}

StoreCollection::Stores StoreCollection::GetPixelStores() const {
  return GetStoresOfType(StoreType::kPixel);
}

std::shared_ptr<DataStore> StoreCollection::GetPixelStore(
    uint32_t objectId, QorUdmDatacolumnDirection direction) const {
  // One object can have several columns, so the direction has to match as well as the object's id.
  for (const auto& store : GetPixelStores())
    if (store->GetVertexId() == objectId && store->GetGroup()->GetParams()->direction == direction)
      return store;
  return nullptr;
}

uint32_t StoreCollection::GetColumnIdAtPosition(int position) const {
  const auto index = GetIndex();
  const Stores& stores = index->GetStores();
  // The sign is tested first, because the cast would turn a negative position into a huge one.
  if (position < 0 || static_cast<size_t>(position) >= stores.size()) return 0;
  return stores[static_cast<size_t>(position)]->GetColumnId();
}

bool StoreCollection::HasFrozenColumns() const {
  return std::ranges::any_of(GetStores(), [](const auto& store) { return store->IsFrozen(); });
}

bool StoreCollection::HasData() const {
  return qor_udm_dataset_has_data(GetDocumentId(), mDataSetId);
}

// ---- copies

std::shared_ptr<StoreCollection> StoreCollection::Clone(uint32_t dataSetId, int context) const {
  Log("%s, %d", __func__, __LINE__);
  auto copy = std::make_shared<StoreCollection>(mWorld, dataSetId, context);
  copy->SetKind(GetKind());
  // A column that can't be copied is left out, and the copy goes on with the next.
  for (const auto& store : GetStores()) copy->CloneStore(*this, store, nullptr);
  // Needs all columns in place: a calculated column may stand before one that it reads.
  copy->FixCalcStoreDependencies();
  // The members are reached through pointers to members, so one body serves both manual columns.
  // The counterpart in the copy is found by group id, since column ids differ between data sets;
  // without one, the member stays null.
  for (const auto typed : {&StoreCollection::mManualX, &StoreCollection::mManualY})
    if (const auto& own = this->*typed)
      (*copy).*typed =
          std::dynamic_pointer_cast<ManualStore>(copy->GetDataStoreByGroupId(own->GetGroupId()));
  Log("%s, %d", __func__, __LINE__);
  return copy;
}

std::shared_ptr<DataStore> StoreCollection::CloneStore(std::shared_ptr<DataStore> store,
                                                       std::shared_ptr<DataStore> sibling) {
  // This pointer keeps the source data set alive for the whole copy. A null store, or one whose
  // data set is gone, gives null.
  const auto source = store ? store->GetDataSet() : nullptr;
  return source ? CloneStore(*source, std::move(store), std::move(sibling)) : nullptr;
}

std::shared_ptr<DataStore> StoreCollection::CloneStore(const StoreCollection& source,
                                                       std::shared_ptr<DataStore> store,
                                                       std::shared_ptr<DataStore> sibling) {
  if (!store) return nullptr;
  _QorUdmDatacolumnInfo info;
  if (!qor_udm_datacolumn_get_info(GetDocumentId(), store->GetColumnId(), &info)) {
    Log("Could not get infor for column %u", store->GetColumnId());
    return nullptr;
  }
  // The document takes a spectrum's calculated columns for typed ones. A typed copy of a calculated
  // column may carry the id of a formula, which would make its own copy a calculated one.
  const auto calculated = std::dynamic_pointer_cast<CalcStore>(store);
  if (calculated) {
    info.store_type = kQorUdmStoreCalculated;
  } else {
    info.source_id = 0;
  }
  const uint32_t columnId = qor_udm_datacolumn_insert(GetDocumentId(), mDataSetId,
                                                      sibling ? sibling->GetColumnId() : 0, &info);
  // A new column is written without its direction.
  info.mask = kQorUdmColumnDirection;
  if (columnId && info.direction != kQorUdmDirectionNone)
    qor_udm_datacolumn_set_info(GetDocumentId(), columnId, &info);
  // Has to come after the second write, which still uses `info`, and before the check of the id,
  // so that a failed insertion releases it too.
  qor_udm_datacolumn_info_destroy(&info);
  if (!columnId) {
    Log("Failed to add column for store clone");
    return nullptr;
  }

  auto copy = store->Clone(columnId, *this);
  // The copy takes over the column's settings but starts without values.
  copy->Clear();
  if (calculated) {
    // The dependencies are looked up in the source data set, because the original's equation names
    // columns of that one.
    BindCopy(source, *calculated, dynamic_cast<CalcStore&>(*copy));
  } else if (const auto sensorStore = std::dynamic_pointer_cast<SensorStore>(copy)) {
    Log("Old store sensorId %d, new %d", static_cast<const SensorStore&>(*store).GetSensorId(),
        sensorStore->GetSensorId());
    qor_udm_sensor_set_column(GetDocumentId(), sensorStore->GetSensorId(), columnId);
  }
  // The list gets the store last, so readers don't find a calculated column that is still being
  // bound here.
  AddStoreColumn(copy, std::move(sibling), false);
  return copy;
}

// Binds a copied column to this data set's columns of the groups that the original reads. When one
// isn't here yet, the groups are noted for FixCalcStoreDependencies.
void StoreCollection::BindCopy(const StoreCollection& source, const CalcStore& original,
                               CalcStore& copy) const {
  // The result is dropped on purpose: it clears group ids that came along from the original, which
  // would otherwise mix with those noted below.
  copy.TakeDependentGroupIds();
  const auto equation = original.GetEquation();
  if (!equation) return;
  std::vector<uint32_t> groups;
  bool missing = false;
  for (const uint32_t dependentId : equation->GetColumnIds()) {
    const auto dependency = source.GetDataStore(dependentId);
    if (!dependency) {
      Log("Failed to look up datastore for column %u in dataset %u", dependentId, source.GetId());
      continue;
    }
    const uint32_t groupId = dependency->GetGroupId();
    if (const auto own = GetDataStoreByGroupId(groupId)) {
      // The size of `groups` before the push is the operand's position in the equation, counted
      // from 0.
      copy.SetDependentColumn(static_cast<int>(groups.size()), own->GetColumnId(), groupId);
    } else {
      missing = true;
    }
    groups.push_back(groupId);
  }
  // All groups are noted, not just the missing ones, because FixCalcStoreDependencies derives the
  // position from the order. For groups 4 and 9 with 9 missing, both are noted; 4 is bound again
  // at position 0 and 9 at position 1.
  if (missing)
    for (const uint32_t groupId : groups) copy.PushDependentGroupId(groupId);
}

void StoreCollection::FixCalcStoreDependencies(const std::shared_ptr<DataStore>& only) {
  for (const auto& store : GetDataStores<CalcStore>()) {
    if (only && store != only) continue;
    int position = 0;
    for (const uint32_t groupId : store->TakeDependentGroupIds()) {
      if (const auto dependency = GetDataStoreByGroupId(groupId)) {
        store->SetDependentColumn(position, dependency->GetColumnId(), groupId);
      } else {
        Log("Failed to translate groupId %u to store", groupId);
      }
      // Advances for a group that wasn't found too, so that the operands after it keep their
      // positions.
      ++position;
    }

    // Read after the loop above, so that it has the column ids just bound. Columns without noted
    // groups get here as well and are written to the document again.
    const auto equation = store->GetEquation();
    if (!equation || !store->GetGroup()) continue;
    // Kept in a local because `info` points into its coefficients and equation text until the
    // document call returns.
    const auto params = store->GetGroup()->GetParams();
    _QorUdmDatacolumnInfo info;
    info.dependent_column_ids = equation->GetColumnIds().data();
    info.dependent_column_count = static_cast<uint32_t>(equation->GetColumnIds().size());
    info.coefficients = params->calcCoefficients.data();
    info.coefficient_count = static_cast<uint32_t>(params->calcCoefficients.size());
    info.equation_type = equation->GetType();
    if (!params->calcCustomEquation.empty())
      info.custom_equation = params->calcCustomEquation.c_str();
    info.mask = kQorUdmColumnCalculated;
    if (!qor_udm_datacolumn_set_info(GetDocumentId(), store->GetColumnId(), &info))
      Log("%s: Failed to update column %d dep_col_ids in UDM", __func__, store->GetColumnId());
  }
  // Once for all columns, after the last binding, since each call rebuilds the index.
  OnEquationChanged();
}

std::shared_ptr<StoreCollection> StoreCollection::CloneForGraphMatch(uint32_t dataSetId,
                                                                     uint32_t groupId,
                                                                     int context) const {
  auto copy = std::make_shared<StoreCollection>(mWorld, dataSetId, context);
  copy->SetKind(kQorUdmDatasetGraphMatch);
  for (const auto& store : GetStores()) {
    // Two columns are enough for a match, and the search goes in column order: with a base column
    // first and the wanted group third, the second column is skipped. When fewer are found, the
    // copy is returned with those.
    if (copy->GetStores().size() == 2) break;
    Log("store group id %u, want %u", store->GetGroupId(), groupId);
    const auto& group = store->GetGroup();
    if (!group || (!group->GetParams()->base && group->GetGroupId() != groupId)) continue;
    if (!copy->AddManualCopy(*group)) {
      Log("%s: failed to clone store", __func__);
      return nullptr;
    }
  }
  return copy;
}

std::shared_ptr<StoreCollection> StoreCollection::CloneSpecial(uint32_t dataSetId,
                                                               int context) const {
  auto copy = std::make_shared<StoreCollection>(mWorld, dataSetId, context);
  for (const auto& store : GetStores()) {
    // A column without a group can't be copied and makes the whole copy fail, unlike in Clone,
    // which leaves out what it can't copy.
    if (store->GetGroup() && copy->AddManualCopy(*store->GetGroup())) continue;
    Log("%s: failed to clone store", __func__);
    return nullptr;
  }
  return copy;
}

bool StoreCollection::AddManualCopy(const DataGroup& group) {
  // A copy of the parameters, so that allowing a duplicate name doesn't alter the original's
  // group. The new store is made with the same group id and may therefore keep the name.
  DataGroupParams params = *group.GetParams();
  Log("**** Adding Cloned Match Store %s", params.name.c_str());
  params.allowDuplicateName = true;
  const auto store =
      MakeStore(group.GetGroupId(), StoreType::kManual, params, nullptr, 0, 0, false);
  if (!store) return false;
  store->Clear();
  AddStoreColumn(store, nullptr, false);
  return true;
}

// ---- cells

bool StoreCollection::GetNth(int columnId, int row, pp::Var& value) const {
  const auto store = GetDataStore(static_cast<uint32_t>(columnId));
  // A negative row becomes a huge number, -1 turning into 4294967295, and so fails the row count
  // test below.
  const auto index = static_cast<uint32_t>(row);
  if (!store || index >= GetRowCount()) return false;

  _QorUdmCellInfo cell;
  // A text in the document wins over the store's number; the number is read when the cell has no
  // text.
  if (qor_udm_datacell_get(GetDocumentId(), store->GetColumnId(), index, &cell) && cell.kind &&
      cell.text) {
    std::string_view text = cell.text;
    // What the document puts before empty and struck texts.
    for (const std::string_view mark : {"Z3 1:", "Z2 1:", "Z1 1:"}) {
      // At most one mark is cut, so "Z1 1:4.5" becomes "4.5" and a bare "Z1 1:" an empty text.
      if (!text.starts_with(mark)) continue;
      text.remove_prefix(mark.size());
      break;
    }
    value = pp::Var(text);
    // remove_prefix moved the view but not cell.text, which still points to the start of the
    // allocation, as free requires. The view must not be used after this.
    std::free(cell.text);
    return true;
  }

  double number = 0.0;
  bool valid = true;
  // A pixel column reports by itself whether the row has a value, and its refusal becomes the
  // result. For other columns a missing value shows as NaN, which gives an undefined `value` and
  // true.
  if (std::dynamic_pointer_cast<PixelStore>(store)) {
    valid = store->GetValue(row, number);
  } else {
    number = store->_GetNth(row);
  }
  value = valid && !std::isnan(number) ? pp::Var(number) : pp::Var();
  return valid;
}

bool StoreCollection::GetNth(int columnId, int row, double& value) const {
  pp::Var cell;
  // Goes through the other overload, so texts and numbers are chosen in the same way. A text
  // counts when ParseWholeDouble accepts it; an undefined cell is neither number nor text, gives
  // false and leaves `value` as it was.
  if (!GetNth(columnId, row, cell)) return false;
  if (cell.is_number()) {
    value = cell.AsDouble();
    return true;
  }
  return cell.is_string() && ParseWholeDouble(cell.AsStringView(), &value);
}

}  // namespace qor
