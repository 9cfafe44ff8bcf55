// What the data world hears of the document, and what it tells its observer and the row reporter.

#include <set>

#include "src/dataworld/CalcChangeSet.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/host/Logger.h"

namespace qor {

// Document callbacks run on whatever thread changed the document. Unregistering waits for them, so
// the data world is there while one runs.

void DataWorld::DataSetCallback(QorUdmSignal signal, QorUdmDocumentId, uint32_t dataSetId,
                                uint32_t mask, uint32_t, void* self) {
  if (signal != kQorUdmSignalDatasetProperties) {
    Log("%s: Unexpected signal %d", "udm_dataset_cb", signal);
    return;
  }
  // Dropped only when this is the sole change. A mask that holds other bits as well does not equal
  // it and is passed on.
  if (mask == kQorUdmDatasetLatest) return;  // nobody is shown which one it is
  // The pointer is the one given at registration. It is used as const because this may be a
  // foreign thread: only const methods are called from here.
  const auto& world = *static_cast<const DataWorld*>(self);
  world.OnDataSetUpdated(dataSetId);
  world.CheckDataSetsCalcColumns();  // some show the names of data sets
}

void DataWorld::ColumnCallback(QorUdmSignal signal, QorUdmDocumentId, uint32_t, uint32_t columnId,
                               uint32_t mask, void* self) {
  // One function serves both registrations that ListenToColumn makes, so both signals are expected
  // here.
  if (signal != kQorUdmSignalColumnUpdated && signal != kQorUdmSignalColumnProperties) {
    Log("%s: Unexpected signal %d", "udm_datacolumn_cb", signal);
    return;
  }
  // The observer gets the same report for new values and for new properties; the mask goes no
  // further than the log.
  static_cast<const DataWorld*>(self)->OnColumnUpdated(columnId);
  if (signal == kQorUdmSignalColumnProperties)
    Log("%s: Column[%u] properties changed (mask 0x%x)", "udm_datacolumn_cb", columnId, mask);
}

// Notes which document the registration belongs to, so that StopListening can tell later whether
// the stored ids still mean anything. Call it once per data set: a second call would overwrite the
// id that is needed to unregister the first.
void DataWorld::ListenToDataSet(uint32_t dataSetId) {
  mListenedDocumentId = GetExperimentId();
  mDataSetCallbackIds[dataSetId] =
      qor_udm_dataset_on_properties(mListenedDocumentId, dataSetId, DataSetCallback, this);
}

// A column has two registrations, stored as a pair: first the one for values, then the one for
// properties. StopListeningToColumn takes them apart in the same order.
void DataWorld::ListenToColumn(uint32_t columnId) {
  const uint32_t documentId = mListenedDocumentId = GetExperimentId();
  mColumnCallbackIds[columnId] = {
      qor_udm_datacolumn_on_updated(documentId, columnId, ColumnCallback, this),
      qor_udm_datacolumn_on_properties(documentId, columnId, ColumnCallback, this)};
}

void DataWorld::StopListeningToDataSet(uint32_t dataSetId) {
  // Taking the entry out of the map first makes a second call for the same data set do nothing.
  const auto entry = mDataSetCallbackIds.extract(dataSetId);
  if (entry) qor_udm_dataset_unregister_callback(GetExperimentId(), dataSetId, entry.mapped());
}

void DataWorld::StopListeningToColumn(uint32_t columnId) {
  const auto entry = mColumnCallbackIds.extract(columnId);
  if (!entry) return;
  const auto [updated, properties] = entry.mapped();
  qor_udm_datacolumn_unregister_callback(GetExperimentId(), columnId, updated);
  qor_udm_datacolumn_unregister_callback(GetExperimentId(), columnId, properties);
}

// Ends all registrations. If the current document is not the one listened to, the stored ids are
// only forgotten, and the loops below find nothing to do. Otherwise each call in the loops takes
// its own entry out of the map, so begin() moves on until the map is empty.
void DataWorld::StopListening() {
  // A document that was closed has dropped its callbacks.
  if (mListenedDocumentId != GetExperimentId()) {
    mColumnCallbackIds.clear();
    mDataSetCallbackIds.clear();
  }
  while (!mColumnCallbackIds.empty()) StopListeningToColumn(mColumnCallbackIds.begin()->first);
  while (!mDataSetCallbackIds.empty()) StopListeningToDataSet(mDataSetCallbackIds.begin()->first);
}

// ---- columns that data sets make and lose

void DataWorld::_OnDataStoreAdded(const StoreCollection& dataSet, std::shared_ptr<DataStore> store,
                                  std::shared_ptr<DataStore> sibling, bool before) {
  if (!store) {
    Log("Missing DataStore");
    return;
  }
  // While stores are being created, their creator announces them: CreateColumnGroup calls
  // AddDataColumn itself, and LoadDocument reports its columns once all are loaded. Going on here
  // would announce and register them twice.
  if (mCreatingStores) return;
  AddDataColumn(std::move(store), dataSet.GetId(), sibling ? sibling->GetColumnId() : 0, before);
}

// Losing one column takes its whole group along. RemoveColumnGroupInternal removes the sister
// columns in the other data sets, each of those removals leads back here, and the set
// mGroupsBeingRemoved ends the circle.
void DataWorld::_OnDataStoreRemoved(const StoreCollection&, std::shared_ptr<DataStore> store) {
  if (store->GetColumnId()) {
    RemoveDataColumn(store->GetColumnId());
  } else {
    Log("DataWorld::_OnDataStoreRemoved: Unable to find column for storeId=%d",
        store->GetColumnId());
  }
  if (store->GetGroup()) RemoveColumnGroupInternal(store->GetGroupId());
}

uint32_t DataWorld::AddDataColumn(std::shared_ptr<DataStore> store, uint32_t dataSetId,
                                  uint32_t siblingColumnId, bool prepend) {
  if (!store) {
    Log("Missing DataStore");
    return 0;
  }
  // The id comes from the store, which has its column by now; this method makes it known but does
  // not create it.
  const uint32_t columnId = store->GetColumnId();
  Log("AddDataColumn to ds %u (siblingColId %u, prepend %d)", dataSetId, siblingColumnId, prepend);
  // The foreign ids are on record before the observer hears of the column.
  RecordForeignId(columnId, store->GetForeignId());
  if (store->GetGroup()) RecordForeignId(store->GetGroupId(), store->GetForeignGroupId());
  if (const auto delegate = mDelegate.Lock())
    delegate->OnColumnAdded(columnId, siblingColumnId, prepend);
  // Registered after the announcement, so that the callback reports no update of a column that the
  // observer has not been told of.
  ListenToColumn(columnId);
  CheckDataSetsCalcColumns();
  return columnId;
}

// Undoes AddDataColumn. The callbacks go before the column does, since unregistering names the
// column, and the observer is told last, when the document no longer has it. Id 0 means no column
// and is ignored.
void DataWorld::RemoveDataColumn(uint32_t columnId) {
  if (!columnId) return;
  ForgetForeignId(columnId);
  StopListeningToColumn(columnId);
  qor_udm_datacolumn_remove(GetExperimentId(), columnId);
  if (const auto delegate = mDelegate.Lock()) delegate->OnColumnRemoved(columnId);
}

// ---- reports, passed on

void DataWorld::SetDelegate(std::weak_ptr<DataWorldDelegate> delegate) {
  // The observer is held weakly. Each report below locks it for the length of one call, and
  // without an observer the report is dropped.
  mDelegate.Set(std::move(delegate));
}

void DataWorld::OnGroupAdded(std::shared_ptr<DataGroup> group, std::shared_ptr<DataGroup> sibling,
                             bool before) const {
  if (const auto delegate = mDelegate.Lock()) delegate->OnGroupAdded(group, sibling, before);
}

void DataWorld::OnGroupRemoved(std::shared_ptr<DataGroup> group) const {
  if (const auto delegate = mDelegate.Lock()) delegate->OnGroupRemoved(group);
}

void DataWorld::OnGroupPropertiesChanged(std::shared_ptr<DataGroup> group) const {
  if (const auto delegate = mDelegate.Lock()) delegate->OnGroupPropertiesChanged(group);
}

void DataWorld::OnDataSetUpdated(uint32_t dataSetId) const {
  if (const auto delegate = mDelegate.Lock()) delegate->OnDataSetUpdated(dataSetId);
}

void DataWorld::OnColumnUpdated(uint32_t columnId) const {
  if (const auto delegate = mDelegate.Lock()) delegate->OnColumnUpdated(columnId);
}

void DataWorld::OnVideoUpdated(uint32_t videoId, uint32_t index) const {
  if (const auto delegate = mDelegate.Lock()) delegate->OnVideoUpdated(videoId, index);
}

void DataWorld::OnLiveReadoutChanged(std::shared_ptr<DataStore> store) const {
  if (const auto delegate = mDelegate.Lock()) delegate->OnLiveReadoutChanged(store);
}

void DataWorld::OnStrikethroughChanged(uint32_t dataSetId, uint32_t columnId,
                                       pp::VarArray rows) const {
  if (const auto delegate = mDelegate.Lock())
    delegate->OnStrikethroughChanged(dataSetId, columnId, std::move(rows));
}

void DataWorld::UpdateDataForColumn(const std::shared_ptr<DataStore>& store, int row,
                                    uint32_t count) const {
  if (const auto reporter = mRowReporter.Lock()) reporter->UpdateDataForColumn(store, row, count);
}

void DataWorld::UpdateDataSetRowAdded(uint32_t dataSetId, int row, int count) const {
  if (const auto reporter = mRowReporter.Lock())
    reporter->UpdateDataSetRowAdded(dataSetId, row, count);
}

// Called once at the end of work that touches many columns, as in LoadDocument or
// SetDerivativePoints, and not after each column.
void DataWorld::FlushDirtyRows() const {
  if (const auto reporter = mRowReporter.Lock()) reporter->FlushDirtyRows();
}

// ---- calculated columns of all data sets

void DataWorld::CheckMultiDatasetCalcColumns(const StoreCollection& changed,
                                             const CalcChangeSet& changes) const {
  // The data set that changed is told apart by its address, so the caller must pass the listed
  // object itself and not a copy.
  for (const auto& dataSet : GetStoreCollections())
    if (dataSet.get() != &changed) dataSet->CheckMultiDatasetCalcColumns(changes);
}

void DataWorld::CheckDataSetsCalcColumns() const {
  for (const auto& dataSet : GetStoreCollections()) dataSet->CheckDataSetsCalcColumns();
}

void DataWorld::FinishCalculations() const {
  // Each column that reads data sets may take a round for its values and more for the rows that it
  // adds. The limit is for a running collection, which always has more.
  const DataSets dataSets = GetStoreCollections();
  // One round is due even when no column reads data sets. With two such columns the limit is 1 + 2
  // * 8 = 17 rounds.
  size_t rounds = 1;
  for (const auto& dataSet : dataSets)
    for (const auto index = dataSet->GetIndex();
         const auto& [store, equation] : index->GetCalculated())
      if (equation->ReadsDataSets()) rounds += 8;
  // Ends early after the first round in which no data set reports more to do.
  for (bool again = true; again && rounds > 0; --rounds) {
    again = false;
    // The |= has no short cut: every data set gets its turn in each round, even when an earlier
    // one has already asked for another.
    for (const auto& dataSet : dataSets) again |= dataSet->PerformCalcColumnUpdate();
  }
}

// Follows the formulas from the group to its inputs, to their inputs and so on. The group itself
// is not put into the set at the start, so it is found there at the end only if some formula on
// the way reads it. If 5 reads 7 and 7 reads 5, the set becomes {7, 5} and the answer is true; if
// 7 reads only a measured group 9, it is {7, 9} and the answer is false.
bool DataWorld::IsComputedFromItself(uint32_t groupId) const {
  std::set<uint32_t> seen;
  for (std::vector<uint32_t> ahead{groupId}; !ahead.empty();) {
    const auto stores = GetStoresForGroupId(ahead.back());
    ahead.pop_back();
    for (const auto& store : stores) {
      const auto calculated = std::dynamic_pointer_cast<CalcStore>(store);
      const auto equation = calculated ? calculated->GetEquation() : nullptr;
      // A column without a formula has no inputs; the next column of the group may still have one.
      if (!equation) continue;
      // A group goes on the list only the first time it is met. Without that, a circle that leaves
      // out the starting group would be walked forever.
      for (const uint32_t input : equation->GetInputGroups())
        if (seen.insert(input).second) ahead.push_back(input);
      break;  // all columns of a group have one formula
    }
  }
  return seen.contains(groupId);
}

bool DataWorld::HasMultiDatasetColumns() const {
  // The loop keeps its own hold on the snapshot, so the list stays valid until the last data set
  // has been asked.
  for (const auto dataSets = DataSetSnapshot(); const auto& dataSet : *dataSets)
    if (dataSet->HasMultiDatasetColumns()) return true;
  return false;
}

}  // namespace qor
