// What the client hears about added rows, changed cells and changed columns.

#include <chrono>
#include <cmath>
#include <exception>
#include <utility>

#include "document/qor_udm_cells.h"
#include "src/collection/ClientReports.h"
#include "src/collection/Notification.h"
#include "src/dataworld/DataStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"
#include "src/host/Logger.h"
#include "src/host/RPCMessageChannel.h"
#include "src/platform/Thread.h"

namespace qor {
namespace {

// The row thread rests this long after each pass. Changes that arrive in the meantime merge in the
// queue and go out together.
constexpr std::chrono::milliseconds kPauseBetweenReports{100};

// Closing an experiment waits for the notification under way, so none goes on to another column
// after so many.
constexpr size_t kCellsPerNotification = 50'000;

// Runs are half-open: {0,3} and {5,6} make 3 + 1 = 4 rows.
size_t CountRows(const RowRanges::Runs& runs) {
  size_t count = 0;
  for (const auto& [first, end] : runs) count += static_cast<size_t>(end - first);
  return count;
}

// Lists the rows in the order of the runs, which is also the order of ReadCells, so the number at
// an index belongs to the value at the same index.
pp::VarArray RowNumbers(const RowRanges::Runs& runs) {
  std::vector<pp::Var> rows;
  rows.reserve(CountRows(runs));
  for (const auto& [first, end] : runs)
    for (int64_t row = first; row < end; ++row) rows.emplace_back(static_cast<int32_t>(row));
  return pp::VarArray(std::move(rows));
}

// The cells as the client gets them, null for those that can't be read or aren't shown yet.
pp::VarArray ReadCells(const StoreCollection& dataSet, const DataStore& store,
                       const RowRanges::Runs& runs, uint32_t visibleRows) {
  const udm::PinnedColumn column(store.GetDocumentId(), store.GetColumnId());
  // With 10 rows stored and 4 visible, only rows 0 to 3 are read.
  const int64_t readableRows = std::min(dataSet.GetRowCount(), visibleRows);
  std::vector<pp::Var> cells;
  cells.reserve(CountRows(runs));
  std::vector<double> numbers;
  size_t count = 0;
  for (const auto& [first, end] : runs) {
    // With 4 readable rows, the run {2,8} is cut to {2,4}: two cells are read and the resize below
    // adds the other four. For a run that starts past the limit the end falls before `first`, and
    // nothing is read.
    const int64_t readableEnd = std::min(end, readableRows);
    if (first < readableEnd && column.IsNumeric()) {
      numbers.resize(static_cast<size_t>(readableEnd - first));
      store.ReadValues(static_cast<uint32_t>(first), numbers, false);
      for (const double number : numbers)
        cells.push_back(std::isnan(number) ? pp::Var() : pp::Var(number));
    } else {
      for (int64_t row = first; row < readableEnd; ++row)
        dataSet.GetNth(static_cast<int>(store.GetColumnId()), static_cast<int>(row),
                       cells.emplace_back());
    }
    count += static_cast<size_t>(end - first);
    // Pads with empty Vars up to the full length of the runs so far. Without this the values of
    // the next run would slip forward against the row numbers.
    cells.resize(count);
  }
  return pp::VarArray(std::move(cells));
}

}  // namespace

// ---- the queue

bool ClientReports::HasQueuedRows() const {
  // Looks at both queues without locking: the caller holds mRowQueueMutex.
  return !mAddedRows.empty() || !mUpdatedColumns.empty();
}

bool ClientReports::AreRowReportsPaused() const {
  MutexLock lock(mRowQueueMutex);
  return mRowReportPauses > 0;
}

void ClientReports::QueueRowAdded(unsigned dataSetId, int row, int count) {
  MutexLock lock(mRowQueueMutex);
  // Only the first change in an empty queue has to wake the thread. Notifying before the push is
  // fine, as the thread can't look at the queue until this lock is released.
  if (!HasQueuedRows()) mRowQueueCondition.NotifyAll();
  if (!mAddedRows.empty()) {
    AddedRow& last = mAddedRows.back();
    // Only the latest entry is tried. Rows 5 and 6 (row 5, count 2) followed by row 7 become row
    // 5, count 3; a gap or another data set starts a new entry.
    if (last.dataSetId == dataSetId && last.rowIndex + last.count == row) {
      last.count += count;
      return;
    }
  }
  mAddedRows.push_back({dataSetId, row, count});
}

void ClientReports::UpdateDataForColumn(std::shared_ptr<DataStore> store, int row, unsigned count) {
  // A negative row means the whole column, whatever the count, so only a real row with a count of
  // 0 has nothing to report.
  if (row >= 0 && count == 0) return;
  MutexLock lock(mRowQueueMutex);
  if (!HasQueuedRows()) mRowQueueCondition.NotifyAll();
  ColumnChange& change = mUpdatedColumns[store->GetColumnId()];
  if (row < 0) {
    change.rows.AddAll();
  } else {
    change.rows.Add(row, count);
  }
  // The entry keeps the store alive until its report is made. The move comes last, since the id is
  // read from `store` above.
  if (!change.store) change.store = std::move(store);
}

// ---- the thread

void ClientReports::UpdatedRowsThreadFunc() {
  NameCurrentThread("Row Reports");
  MutexLock lock(mRowQueueMutex);
  while (!mStopRowThread) {
    // Checked again after each wake-up, because waits can end without cause and a notification may
    // come while another pause still holds.
    if (mRowReportPauses > 0 || !HasQueuedRows()) {
      mRowQueueCondition.Wait(lock);
      continue;
    }
    // The report takes this mutex itself, and other threads must be able to queue changes while it
    // is being sent.
    lock.Unlock();
    try {
      ReportRows();
    } catch (const std::exception& error) {
      // An exception that left the thread function would terminate the process; here it costs only
      // this pass.
      Log(LogLevel::kError, "Reporting rows: %s", error.what());
    }
    lock.Lock();
    const auto next = std::chrono::steady_clock::now() + kPauseBetweenReports;
    // New rows notify the same condition, so the wait is repeated until the time is up. Only a
    // stop cuts it short.
    while (!mStopRowThread && std::chrono::steady_clock::now() < next)
      mRowQueueCondition.WaitUntil(lock, next);
  }
}

void ClientReports::StopRowThread() {
  {
    MutexLock lock(mRowQueueMutex);
    mStopRowThread = true;
    mRowQueueCondition.NotifyAll();
  }
  // Joined outside the lock, because the thread needs the mutex to see the flag. A second call
  // finds nothing to join.
  if (mRowThread.joinable()) mRowThread.join();
}

// Pauses are counted, so they may overlap, and reports resume when the last one is gone. A pass
// already under way isn't waited for.
ClientReports::RowReportPause::RowReportPause(ClientReports& reports) : mReports(reports) {
  MutexLock lock(mReports.mRowQueueMutex);
  ++mReports.mRowReportPauses;
}

ClientReports::RowReportPause::~RowReportPause() {
  MutexLock lock(mReports.mRowQueueMutex);
  --mReports.mRowReportPauses;
  // Rows queued during the pause may have had no notification of their own that counted, so the
  // thread must look again now.
  mReports.mRowQueueCondition.NotifyAll();
}

// ---- the reports

void ClientReports::FlushRows() {
  // Held over both steps, so that a flush and a pass of the thread can't mix and rows are
  // announced ahead of their cells. Unlike ReportRows, this sends the cells even while earlier
  // values are still untaken.
  MutexLock flush(mFlushMutex);
  SendAddedRows();
  SendChangedCells();
}

void ClientReports::ReportRows() {
  MutexLock flush(mFlushMutex);
  SendAddedRows();
  // The weak pointer expires when nobody holds the receipt of the last values any more. Until then
  // changed cells stay queued and go on merging, so a slow client gets fewer, larger reports.
  if (mUntakenValues.expired()) SendChangedCells();
}

bool ClientReports::IsRowThreadStopping() const {
  MutexLock lock(mRowQueueMutex);
  return mStopRowThread;
}

void ClientReports::SendAddedRows() {
  std::vector<AddedRow> runs;
  {
    MutexLock lock(mRowQueueMutex);
    // The swap empties the queue in one step, and the report is built without blocking those who
    // add rows.
    runs.swap(mAddedRows);
  }
  if (runs.empty()) return;
  pp::VarArray reports;
  for (const AddedRow& run : runs) {
    pp::VarDictionary report;
    report.Set("experimentId", Id(mExperiment.GetId()));
    report.Set("dataSetId", Id(run.dataSetId));
    report.Set("rowIndex", run.rowIndex);
    report.Set("count", run.count);
    reports.Append(report);
  }
  SendNotification("dw:data-set-row-added", reports);
}

void ClientReports::SendChangedCells() {
  // Checked before the queue is taken. As the queue stays filled, the row thread tries again after
  // each pause.
  if (!mExperiment.GetDataWorld().GetLatestStoreCollection()) {
    Log("WARNING: no current dataset");
    return;  // the columns wait for one
  }
  std::map<unsigned, ColumnChange> columns;
  {
    MutexLock lock(mRowQueueMutex);
    columns.swap(mUpdatedColumns);
  }
  // Only the lifetime of the receipt matters, not its char. An unexpired one is used again, so
  // that values of several flushes count as untaken together; the local copy keeps a new one alive
  // until it has been sent.
  pp::Receipt receipt = mUntakenValues.lock();
  if (!receipt) mUntakenValues = receipt = std::make_shared<char>();
  pp::VarArray reports;
  RowRanges::Runs runs;
  pp::VarArray rows;
  size_t cells = 0;
  const auto send = [&] {
    if (reports.GetLength() > 0)
      SendNotification("dw:data-column-values-updated", reports, receipt);
    reports = pp::VarArray();
    cells = 0;
  };
  for (const auto& [columnId, change] : columns) {
    // Asked before each column, so a stop waits for one column at most. Reports gathered but not
    // yet sent are dropped.
    if (IsRowThreadStopping()) return;
    const auto dataSet = mExperiment.GetDataWorld().GetContainingStoreCollection(columnId);
    if (!dataSet) {
      Log("Failed to located store colletion for storeId=%d", static_cast<int>(columnId));
      continue;
    }
    // Columns tend to change in the same rows: they then share the list.
    const auto changed =
        change.rows.IsAll() ? RowRanges::Runs{{0, dataSet->GetRowCount()}} : change.rows.GetRuns();
    // The exchange hands back the runs of the column before, so the list is rebuilt only when they
    // differ. At the start both are empty and already match.
    if (std::exchange(runs, changed) != changed) rows = RowNumbers(changed);
    Log("sending %u rows", rows.GetLength());

    pp::VarDictionary report;
    report.Set("experimentId", Id(mExperiment.GetId()));
    report.Set("columnId", Id(columnId));
    report.Set("rows", rows);
    report.Set("values", ReadCells(*dataSet, *change.store, changed,
                                   mReplayEngine.GetVisibleRows(dataSet->GetId())));
    report.Set("wholeColumnFlag", change.rows.IsAll());
    reports.Append(report);
    cells += rows.GetLength();
    // Columns are never split: with 30,000 cells each, the second brings the sum to 60,000 and
    // both go out in one notification.
    if (cells >= kCellsPerNotification) send();
  }
  send();
}

void ClientReports::UnitChangedFinishedForColumn(int columnId) {
  pp::VarDictionary params;
  params.Set("columnId", columnId);
  params.Set("experimentId", Id(mExperiment.GetId()));
  SendNotification("dw:unit-change-finished", params);
}

// ---- columns that change again and again

void ClientReports::EnableUpdateCaching() {
  MutexLock lock(mCacheMutex);
  // The set's presence is what switches caching on. A second call keeps the ids gathered so far.
  if (!mCachedColumnIds) mCachedColumnIds.emplace();
}

void ClientReports::FlushUpdateCaches() {
  std::optional<std::set<unsigned>> columnIds;
  {
    MutexLock lock(mCacheMutex);
    // Takes the ids and switches caching off in one step, so OnColumnUpdated runs below without
    // the lock and isn't cached again.
    columnIds.swap(mCachedColumnIds);
  }
  if (columnIds)
    for (const unsigned columnId : *columnIds) OnColumnUpdated(columnId);
  FlushDirtyRows();
}

void ClientReports::FlushDirtyRows() {
  // While loading, the report is made on the caller's thread rather than left to the row thread's
  // next pass.
  if (mLoading && !AreRowReportsPaused()) ReportRows();
}

}  // namespace qor
