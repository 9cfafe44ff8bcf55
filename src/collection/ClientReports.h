#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <thread>
#include <vector>

#include "src/collection/ReplayEngine.h"
#include "src/collection/RowRanges.h"
#include "src/dataworld/DataWorldDelegate.h"
#include "src/dataworld/RowReporter.h"
#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

class DataStore;
class Experiment;

// What the client hears of an experiment's data: data sets, columns, rows, graphs and videos. The
// lowest storey of DataCollectionController.
//
// Any thread may report. Rows are queued, and a thread of this class sends them together, about ten
// times a second, but no values before the client has taken the last ones: a slow client gets fewer
// reports, not later ones. Everything else is sent at once, on the calling thread.
class ClientReports : public DataWorldDelegate, public RowReporter, public ReplayEngineDelegate {
 public:
  // Rows that were added to a data set.
  void UpdateDataSetRowAdded(unsigned dataSetId, int row, int count) override {
    QueueRowAdded(dataSetId, row, count);
  }
  void QueueRowAdded(unsigned dataSetId, int row, int count = 1) EXCLUDES(mRowQueueMutex);

  // Row -1 with count 0 asks for the whole column.
  void UpdateDataForColumn(std::shared_ptr<DataStore> store, int row, unsigned count) override
      EXCLUDES(mRowQueueMutex);

  // Sends what is queued now, on the calling thread, however much the client still has to take.
  void FlushRows() EXCLUDES(mFlushMutex, mRowQueueMutex);

  // Rows follow by themselves; only until an import has been taken over they are reported at once.
  // Update caching goes on, or a recalculation would make each sample of a pass a notification.
  void FlushDirtyRows() override;
  void UnitChangedFinishedForColumn(int columnId) override;

  // In between, OnColumnUpdated only notes the column; it is reported once, at the end.
  void EnableUpdateCaching() EXCLUDES(mCacheMutex);
  void FlushUpdateCaches() EXCLUDES(mCacheMutex);

  // ---- events of the data world and of the replay

  void OnDataSetAdded(unsigned dataSetId) override;
  void OnDataSetReady(unsigned dataSetId) override;
  void OnDataSetRemoved(unsigned dataSetId) override;
  void OnDataSetUpdated(unsigned dataSetId) override;
  void OnColumnAdded(unsigned columnId, unsigned siblingId, bool beforeSibling) override;
  void OnColumnRemoved(unsigned columnId) override;
  void OnColumnUpdated(unsigned columnId) override;
  void OnLiveReadoutChanged(std::shared_ptr<DataStore> store) override;
  void OnStrikethroughChanged(unsigned dataSetId, unsigned columnId,
                              pp::VarArray struckRows) override;
  void OnGraphUpdated(unsigned graphId, unsigned index) override;
  void OnVideoUpdated(unsigned videoId, unsigned index) override;
  void OnGroupAdded(std::shared_ptr<DataGroup> group, std::shared_ptr<DataGroup> sibling,
                    bool beforeSibling) override;
  void OnGroupRemoved(std::shared_ptr<DataGroup> group) override;
  void OnGroupPropertiesChanged(std::shared_ptr<DataGroup> group) override;
  void OnReplayEnabled(bool enabled, unsigned dataSetId, unsigned videoId,
                       double timestamp) override;
  void OnEnabledChange(ReplayEngine& engine, bool enabled) override;

 protected:
  // Holds the reports of the row thread back while it exists.
  class RowReportPause {
   public:
    explicit RowReportPause(ClientReports& reports);
    ~RowReportPause();
    RowReportPause(const RowReportPause&) = delete;
    RowReportPause& operator=(const RowReportPause&) = delete;

   private:
    ClientReports& mReports;
  };

  // The row thread runs when this returns. The destructor of the most derived class must stop it.
  explicit ClientReports(Experiment& experiment);
  ~ClientReports() = default;
  void StopRowThread() EXCLUDES(mRowQueueMutex);

  // The data model and the replay report to `self`, this object as they may hold it.
  void Observe(const std::shared_ptr<ClientReports>& self);
  // No event comes any more, and nothing goes out through Notify.
  void EndReports();
  void EndReplay() { mReplayEngine.Disable(false); }

  // Around the loading of a document: rows are only queued.
  void BeginImport(bool isCsv);
  void EndImport();
  // Until the client has taken an imported experiment over, or a new one is set up.
  void EndLoading() { mLoading = false; }

  // Adds "experimentId" and sends, unless the reports have ended. Any thread.
  void Notify(const char* method, pp::VarDictionary params = {}) const;

  Experiment& mExperiment;

 private:
  // A run of rows that were added to a data set.
  struct AddedRow {
    unsigned dataSetId;
    int rowIndex;
    int count;
  };

  struct ColumnChange {
    std::shared_ptr<DataStore> store;
    RowRanges rows;
  };

  // It must never hold the experiment: its end waits for the thread.
  void UpdatedRowsThreadFunc() EXCLUDES(mRowQueueMutex);
  bool HasQueuedRows() const REQUIRES(mRowQueueMutex);
  bool AreRowReportsPaused() const EXCLUDES(mRowQueueMutex);
  bool IsRowThreadStopping() const EXCLUDES(mRowQueueMutex);
  // Like FlushRows, but leaves values in the queue while the client hasn't taken the last ones.
  void ReportRows() EXCLUDES(mFlushMutex, mRowQueueMutex);
  void SendAddedRows() EXCLUDES(mRowQueueMutex);
  void SendChangedCells() REQUIRES(mFlushMutex) EXCLUDES(mRowQueueMutex);
  void SendDataSet(const char* method, unsigned dataSetId) const;

  ReplayEngine mReplayEngine;

  std::atomic<bool> mImportingCsv{false};
  std::atomic<bool> mLoading{false};
  std::atomic<bool> mEnded{false};
  mutable std::atomic<int> mSenders{0};  // threads inside Notify

  mutable Mutex mRowQueueMutex;
  Condition mRowQueueCondition;
  bool mStopRowThread GUARDED_BY(mRowQueueMutex) = false;
  int mRowReportPauses GUARDED_BY(mRowQueueMutex) = 0;
  std::vector<AddedRow> mAddedRows GUARDED_BY(mRowQueueMutex);
  std::map<unsigned, ColumnChange> mUpdatedColumns GUARDED_BY(mRowQueueMutex);  // by column id
  Mutex mFlushMutex;  // one flush at a time, so that the newest values arrive last
  std::weak_ptr<const void> mUntakenValues GUARDED_BY(mFlushMutex);  // there until all are taken
  std::thread mRowThread;
  std::optional<RowReportPause> mImportPause;  // after what it uses when it ends

  Mutex mCacheMutex;
  // Columns whose report waits; none while caching is off.
  std::optional<std::set<unsigned>> mCachedColumnIds GUARDED_BY(mCacheMutex);
};

}  // namespace qor
