// What the client hears about added rows, changed cells and changed columns.

#include <chrono>
#include <cmath>
#include <exception>
#include <utility>

#include "document/qor_udm_cells.h"
#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"
#include "src/host/Logger.h"
#include "src/host/RPCMessageChannel.h"
#include "src/platform/Thread.h"

namespace qor {
namespace {

// Counted from the end of a flush, so one that takes 30 ms leaves about 130 ms between the starts
// of two reports.
constexpr std::chrono::milliseconds kPauseBetweenReports{100};

// The rows of a column and their cells as the client gets them. Cells that can't be shown are null.
class CellList {
 public:
  // Rows beyond the visible ones are listed but not read: with 50 rows, 20 of them visible,
  // mReadableRows is 20. The data set and the store are held by reference and must outlive this
  // object.
  CellList(const StoreCollection& dataSet, const DataStore& store, unsigned visibleRows)
      : mDataSet(dataSet),
        mStore(store),
        mIsNumeric(udm::PinnedColumn(store.GetDocumentId(), store.GetColumnId()).IsNumeric()),
        mReadableRows(std::min(dataSet.GetRowCount(), visibleRows)) {}

  // Takes the rows from first up to, but not including, end. With 20 readable rows, Add(18, 23)
  // lists rows 18 to 22, reads 18 and 19 and leaves three empty values.
  void Add(int64_t first, int64_t end) {
    for (int64_t row = first; row < end; ++row) mRows.emplace_back(static_cast<int32_t>(row));
    const int64_t readableEnd = std::min<int64_t>(end, mReadableRows);
    if (first < readableEnd)
      Read(static_cast<uint32_t>(first), static_cast<uint32_t>(readableEnd - first));
    // Both lists have the same length after each call, so a value belongs to the row at its own
    // index.
    mValues.resize(mRows.size());
  }

  // The lists are moved out, so take each once and only after the last Add.
  pp::VarArray TakeRows() { return pp::VarArray(std::move(mRows)); }
  pp::VarArray TakeValues() { return pp::VarArray(std::move(mValues)); }

 private:
  void Read(uint32_t first, uint32_t count) {
    if (mIsNumeric) {
      std::vector<double> numbers(count);
      mStore.ReadValues(first, numbers, false);
      for (const double number : numbers) {
        // A NaN stands for a cell without a number and becomes an empty value, which keeps its
        // place in the list.
        if (std::isnan(number))
          mValues.emplace_back();
        else
          mValues.emplace_back(number);
      }
      return;
    }
    for (uint32_t row = first; row < first + count; ++row) {
      pp::Var text;
      mDataSet.GetNth(static_cast<int>(mStore.GetColumnId()), static_cast<int>(row), text);
      mValues.push_back(std::move(text));
    }
  }

  const StoreCollection& mDataSet;
  const DataStore& mStore;
  const bool mIsNumeric;
  const uint32_t mReadableRows;
  std::vector<pp::Var> mRows;
  std::vector<pp::Var> mValues;
};

}  // namespace

// ---- the queue

bool DataCollectionController::HasQueuedRows() const {
  // Takes no lock itself: the callers hold mRowQueueMutex.
  return !mAddedRows.empty() || !mUpdatedColumns.empty();
}

bool DataCollectionController::AreRowReportsPaused() const {
  MutexLock lock(mRowQueueMutex);
  return mRowReportPauses > 0;
}

void DataCollectionController::QueueRowAdded(unsigned dataSetId, int row) {
  MutexLock lock(mRowQueueMutex);
  // Only the first entry in an empty queue has to wake the thread. It can't look at the queue
  // before this method lets go of the lock.
  if (!HasQueuedRows()) mRowQueueCondition.NotifyAll();
  if (!mAddedRows.empty()) {
    AddedRow& last = mAddedRows.back();
    // A run with rowIndex 5 and count 3 covers rows 5 to 7, so row 8 extends it, while row 9
    // starts a new run.
    if (last.dataSetId == dataSetId && last.rowIndex + last.count == row) {
      ++last.count;
      return;
    }
  }
  mAddedRows.push_back({dataSetId, row, 1});
}

void DataCollectionController::UpdateDataForColumn(std::shared_ptr<DataStore> store, int row,
                                                   unsigned count) {
  // A negative row means the whole column, whatever the count; otherwise a count of 0 changes
  // nothing.
  if (row >= 0 && count == 0) return;
  MutexLock lock(mRowQueueMutex);
  if (!HasQueuedRows()) mRowQueueCondition.NotifyAll();
  // Changes to one column gather in one entry until the next flush, and the entry keeps the store
  // alive until then.
  ColumnChange& change = mUpdatedColumns[store->GetColumnId()];
  if (row < 0) {
    change.rows.AddAll();
  } else {
    change.rows.Add(row, count);
  }
  if (!change.store) change.store = std::move(store);
}

// ---- the thread

void DataCollectionController::UpdatedRowsThreadFunc() {
  NameCurrentThread("Row Reports");
  MutexLock lock(mRowQueueMutex);
  while (!mStopRowThread) {
    // Checked again after each wait, as a wake-up may also come from a stop or from a pause that
    // is only one of several.
    if (mRowReportPauses > 0 || !HasQueuedRows()) {
      mRowQueueCondition.Wait(lock);
      continue;
    }
    // FlushRows takes this mutex itself, and rows can be queued while the messages are built.
    lock.Unlock();
    try {
      FlushRows();
    } catch (const std::exception& error) {
      // An exception that left the thread's function would end the program.
      Log(LogLevel::kError, "Reporting rows: %s", error.what());
    }
    lock.Lock();
    const auto next = std::chrono::steady_clock::now() + kPauseBetweenReports;
    // New rows may wake this wait, but only a stop cuts it short. It also limits the retries while
    // changed columns wait for a current data set.
    while (!mStopRowThread && std::chrono::steady_clock::now() < next)
      mRowQueueCondition.WaitUntil(lock, next);
  }
}

void DataCollectionController::StopRowThread() {
  {
    MutexLock lock(mRowQueueMutex);
    mStopRowThread = true;
    // The flag is set under the mutex, so the thread can't miss it between its check and its wait.
    // The lock is released before the join, because the thread needs it to finish. Rows still
    // queued are not sent.
    mRowQueueCondition.NotifyAll();
  }
  if (mRowThread.joinable()) mRowThread.join();
}

DataCollectionController::RowReportPause::RowReportPause(DataCollectionController& controller)
    : mController(controller) {
  MutexLock lock(mController.mRowQueueMutex);
  // Pauses are counted, so they may overlap. They hold back the thread, but not a direct call of
  // FlushRows such as the one in OnCollectionEnded.
  ++mController.mRowReportPauses;
}

DataCollectionController::RowReportPause::~RowReportPause() {
  MutexLock lock(mController.mRowQueueMutex);
  --mController.mRowReportPauses;
  mController.mRowQueueCondition.NotifyAll();
}

// ---- the reports

void DataCollectionController::FlushRows() {
  // The thread and other callers flush one after the other, so batches don't overtake each other,
  // and the client hears of added rows before their cells.
  MutexLock flush(mFlushMutex);
  SendAddedRows();
  SendChangedCells();
}

void DataCollectionController::SendAddedRows() {
  std::vector<AddedRow> runs;
  {
    MutexLock lock(mRowQueueMutex);
    // Only the swap needs the queue's lock; the reports are built from the local list.
    runs.swap(mAddedRows);
  }
  if (runs.empty()) return;
  pp::VarArray reports;
  for (const AddedRow& run : runs) {
    pp::VarDictionary report;
    report.Set("experimentId", static_cast<int32_t>(mExperiment.GetId()));
    report.Set("dataSetId", static_cast<int32_t>(run.dataSetId));
    report.Set("rowIndex", run.rowIndex);
    report.Set("count", run.count);
    reports.Append(report);
  }
  SendNotification("dw:data-set-row-added", reports);
}

void DataCollectionController::SendChangedCells() {
  // This comes before the swap, or the waiting columns would be lost.
  if (!GetCurrentDataSet()) {
    Log("WARNING: no current dataset");
    return;  // the columns wait for one
  }
  std::map<unsigned, ColumnChange> columns;
  {
    MutexLock lock(mRowQueueMutex);
    columns.swap(mUpdatedColumns);
  }
  pp::VarArray reports;
  for (const auto& [columnId, change] : columns) {
    // A column may have left its data set since it was queued; its change is then dropped.
    if (const auto dataSet = mExperiment.GetDataWorld().GetContainingStoreCollection(columnId)) {
      reports.Append(DescribeChange(change, *dataSet));
    } else {
      Log("Failed to located store colletion for storeId=%d", static_cast<int>(columnId));
    }
  }
  if (reports.GetLength() > 0) SendNotification("dw:data-column-values-updated", reports);
}

pp::VarDictionary DataCollectionController::DescribeChange(const ColumnChange& change,
                                                           const StoreCollection& dataSet) const {
  CellList cells(dataSet, *change.store, mReplayEngine.GetVisibleRows(dataSet.GetId()));
  if (change.rows.IsAll()) cells.Add(0, dataSet.GetRowCount());
  for (const auto& [first, end] : change.rows.GetRuns()) cells.Add(first, end);

  const pp::VarArray rows = cells.TakeRows();
  Log("sending %u rows", rows.GetLength());
  pp::VarDictionary report;
  report.Set("experimentId", static_cast<int32_t>(mExperiment.GetId()));
  report.Set("columnId", static_cast<int32_t>(change.store->GetColumnId()));
  report.Set("rows", rows);
  report.Set("values", cells.TakeValues());
  report.Set("wholeColumnFlag", change.rows.IsAll());
  return report;
}

void DataCollectionController::UnitChangedFinishedForColumn(int columnId) {
  pp::VarDictionary params;
  params.Set("columnId", columnId);
  params.Set("experimentId", static_cast<int32_t>(mExperiment.GetId()));
  SendNotification("dw:unit-change-finished", params);
}

// ---- columns that change again and again

void DataCollectionController::EnableUpdateCaching() {
  MutexLock lock(mCacheMutex);
  // An existing set, even an empty one, means that caching is on. A second call keeps the ids
  // gathered so far.
  if (!mCachedColumnIds) mCachedColumnIds.emplace();
}

void DataCollectionController::FlushUpdateCaches() {
  std::optional<std::set<unsigned>> columnIds;
  {
    MutexLock lock(mCacheMutex);
    // The swap takes the ids and turns caching off in one step, before the columns are updated
    // without the lock.
    columnIds.swap(mCachedColumnIds);
  }
  if (columnIds)
    for (const unsigned columnId : *columnIds) OnColumnUpdated(columnId);
  // While an experiment loads, the rows go out now instead of waiting for the thread.
  if (mLoadingExperiment && !AreRowReportsPaused()) FlushRows();
}

}  // namespace qor
