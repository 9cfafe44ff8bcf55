// Rows of a data set as a whole, and the cells that the client sends.

#include "src/dataworld/DataSetOfColumn.h"
#include "src/dataworld/DataStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/host/Logger.h"

namespace qor {

// The lookup for callers that want a missing data set logged; the others call
// GetStoreCollectionForDataset() directly and fail silently.
std::shared_ptr<StoreCollection> DataWorld::RequireDataSet(uint32_t dataSetId) const {
  auto dataSet = GetStoreCollectionForDataset(dataSetId);
  if (!dataSet) Log("No StoreCollection for dataSetId %u", dataSetId);
  return dataSet;
}

// With `flush` false the dirty rows are left alone, so several changes can share one later flush.
// The result tells about the removal, not about the flush.
bool DataWorld::ClearDataSet(uint32_t dataSetId, bool flush) {
  const auto dataSet = RequireDataSet(dataSetId);
  if (!dataSet) return false;
  const bool cleared = dataSet->RemoveAllRows();
  if (flush) FlushDirtyRows();
  return cleared;
}

bool DataWorld::ForceDataSetRowCount(uint32_t dataSetId, int rowCount, bool flush) {
  const auto dataSet = RequireDataSet(dataSetId);
  if (!dataSet) return false;
  const bool done = dataSet->ShortenTo(rowCount);
  if (flush) FlushDirtyRows();
  return done;
}

// A group id of 0 is refused, and so is an unknown data set. Nothing is flushed here, unlike in
// UpdateData().
bool DataWorld::ForceSetColumnValues(uint32_t dataSetId, uint32_t groupId,
                                     const RowValues& values) {
  const auto dataSet = GetStoreCollectionForDataset(dataSetId);
  return dataSet && groupId && dataSet->ForceSetColumnValues(groupId, values);
}

// Checks the document, the column id and the store in that order, and logs the first that is
// missing. Nothing is written or flushed until all three are there.
bool DataWorld::UpdateData(uint32_t columnId, const std::vector<std::pair<int, pp::Var>>& values,
                           bool wholeColumn) {
  if (!GetExperimentId()) {
    Log("%s: Attempted to set column values before document setup.", __func__);
    return false;
  }
  if (!columnId) {
    Log("%s: Invalid column id.", __func__);
    return false;
  }
  const auto store = FindStoreForColumn(columnId);
  if (!store) {
    // Retraces the lookup to log where it broke off: no data set for the column, no collection for
    // the data set, or no store in the collection.
    const auto dataSetId = DataSetOfColumn(GetExperimentId(), columnId);
    if (!dataSetId) {
      Log("%s: Failed to get dataset for column", __func__);
    } else if (!GetStoreCollectionForDataset(*dataSetId)) {
      Log("Failed to locate collection for dataset %u", *dataSetId);
    } else {
      Log("Failed to locate store for column %u in dataset %u", columnId, *dataSetId);
    }
    return false;
  }

  // The cells are written through the store's collection, not the store itself. The result is kept
  // because the flush below runs whether or not the update succeeded.
  const bool done = store->GetDataSet()->UpdateStoreCells(columnId, values);
  if (wholeColumn && store->GetCount() > values.size())
    Log("WARNING: missing API to remove datacells, old len %u, new len %u", store->GetCount(),
        static_cast<unsigned>(values.size()));
  FlushDirtyRows();
  return done;
}

// The result tells only whether the data set exists. Calculations are finished and rows flushed
// even when it does not.
bool DataWorld::StrikeRows(uint32_t dataSetId, bool strike, int firstRow, int count) {
  const auto dataSet = GetStoreCollectionForDataset(dataSetId);
  FinishCalculations();  // results that are still to come belong to the rows, too
  if (dataSet) dataSet->StrikeRows(strike, firstRow, count);
  FlushDirtyRows();
  return dataSet != nullptr;
}

void DataWorld::UnstrikeAllRows() {
  // One flush after the loop serves all collections.
  for (const auto& dataSet : GetStoreCollections()) dataSet->UnstrikeAllRows();
  FlushDirtyRows();
}

// True means that the data set exists, even if no row is struck. Without a data set `rows` is left
// as it was.
bool DataWorld::GetStruckRowsForColumn(uint32_t dataSetId, uint32_t columnId,
                                       pp::VarArray& rows) const {
  const auto dataSet = GetStoreCollectionForDataset(dataSetId);
  if (dataSet) dataSet->GetStruckRows(columnId, rows);
  return dataSet != nullptr;
}

// Passes an undefined value as the entry.
bool DataWorld::AppendEventData(uint32_t columnId, const RowValues& values) {
  return AppendEventData(columnId, pp::Var(), values);
}

// The values go to the latest collection; the column is not used to look up a data set. Without a
// collection, or with a column id of 0, the result is false.
bool DataWorld::AppendEventData(uint32_t columnId, const pp::Var& entry, const RowValues& values) {
  const auto latest = GetLatestStoreCollection();
  return columnId && latest && latest->AppendEventData(static_cast<int>(columnId), entry, values);
}

}  // namespace qor
