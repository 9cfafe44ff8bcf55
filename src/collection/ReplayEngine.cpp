/*
 * Replays recorded data by time: it keeps a number of visible rows and hides the rows after them
 * from readers. Enable picks a time column and starts with no row visible, SetTimestamp turns
 * seconds into a new row count, and Disable drops the state, after which GetVisibleRows no longer
 * limits anything. The state is shared under mMutex, but columns are searched, stores refreshed
 * and the delegate called with the lock released, so the methods first copy what they need.
 */
#include "src/collection/ReplayEngine.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "document/qor_udm_cells.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"

namespace qor {
namespace {

// Seconds in the column's unit.
double SecondsPerUnit(const TimeStore& times) {
  // A column without a group counts as being in seconds.
  return times.GetGroup() ? TimeConversionFactor(times.GetGroup()->GetParams()->units) : 1.0;
}

// The rows before the first one whose time is later than `time`. Times count as they are stored:
// those of a video are shown otherwise.
unsigned CountRowsUpTo(const TimeStore& times, double time) {
  // Reads the column in runs of 4096 values. A full run without a later time leads to the next
  // one; a later time or a short run ends the search. For times 0, 1, 2, 3 and `time` 2 the result
  // is 3, since an equal time still counts.
  const udm::PinnedColumn column(times.GetDocumentId(), times.GetColumnId());
  std::array<double, 4096> run;
  for (unsigned first = 0;;) {
    const unsigned count = column.Read(first, run);
    const auto end = run.begin() + count;
    const auto later =
        std::find_if(run.begin(), end, [time](double value) { return value > time; });
    first += static_cast<unsigned>(later - run.begin());
    if (later != end || count < run.size()) return first;
  }
}

}  // namespace

// Multiplying by the factor gives seconds, dividing gives the column's unit: 90 seconds in a "min"
// column are 90 / 60 = 1.5. Any unit not listed counts as seconds.
double TimeConversionFactor(const std::string& units) {
  if (units == "ms") return 0.001;
  if (units == "min") return 60.0;
  if (units == "h") return 3600.0;
  return 1.0;
}

// For offset time the first data set that has such a store decides, and both ids are ignored.
// Otherwise a video id other than 0 finds nothing.
std::shared_ptr<TimeStore> ReplayEngine::FindTimes(unsigned dataSetId, bool useOffsetTime,
                                                   unsigned videoId) const {
  const DataWorld& world = mExperiment.GetDataWorld();
  if (useOffsetTime) {
    for (const auto& dataSet : world.GetStoreCollections())
      if (auto times = dataSet->GetOffsetTimeStore()) return times;
    return nullptr;
  }
  const auto dataSet = videoId == 0 ? world.GetStoreCollectionForDataset(dataSetId) : nullptr;
  return dataSet ? dataSet->GetTimeStore() : nullptr;
}

bool ReplayEngine::Enable(unsigned dataSetId, bool useOffsetTime, unsigned videoId) {
  auto times = FindTimes(dataSetId, useOffsetTime, videoId);
  const bool enabled = times != nullptr;
  {
    MutexLock lock(mMutex);
    mState.dataSetId = dataSetId;
    // If a replay is already on, only the data set id changes; the time column and the visible
    // rows stay.
    if (mState.times) return true;
    mState.times = std::move(times);
    mState.isOffsetTime = useOffsetTime;
    mState.visibleRows = 0;
  }
  if (enabled) RefreshRows(-1, 0);
  OnEnabledChange(enabled);
  return enabled;
}

bool ReplayEngine::Disable(bool refresh) {
  State old;
  {
    MutexLock lock(mMutex);
    if (!mState.times) return true;
    // Taken out under the lock before anyone is told, so the delegate and the refresh already find
    // the replay off.
    old = std::exchange(mState, State());
  }
  OnEnabledChange(false);
  if (refresh) RefreshRows(-1, 0);
  return true;
}

void ReplayEngine::SetTimestamp(double seconds) {
  std::shared_ptr<TimeStore> times;
  {
    MutexLock lock(mMutex);
    times = mState.times;
  }
  if (!times) return;
  const bool isEndless = std::isinf(seconds) && seconds > 0;  // also rows that are yet to come
  const unsigned visible =
      isEndless ? kAllRows : CountRowsUpTo(*times, seconds / SecondsPerUnit(*times));
  unsigned before;
  {
    MutexLock lock(mMutex);
    before = std::exchange(mState.visibleRows, visible);
  }
  // Only the rows between the old and the new count change, whichever way time moves: from 3 to 7,
  // or back from 7 to 3, refreshes 4 rows from row 3 on. With kAllRows there is no real end to
  // count to, so everything is refreshed.
  const auto [first, end] = std::minmax(before, visible);
  if (end == kAllRows) return RefreshRows(-1, 0);
  RefreshRows(static_cast<int>(first), static_cast<int>(end - first));
}

void ReplayEngine::RefreshRows(int row, int count) const {
  const DataWorld& world = mExperiment.GetDataWorld();
  unsigned dataSetId;
  {
    MutexLock lock(mMutex);
    dataSetId = mState.dataSetId;
  }
  // Without a data set id, or when no data set has it, all data sets are refreshed.
  const auto replayed = dataSetId ? world.GetStoreCollectionForDataset(dataSetId) : nullptr;
  for (const auto& dataSet :
       replayed ? DataWorld::DataSets{replayed} : world.GetStoreCollections()) {
    for (const auto& store : dataSet->GetStores())
      world.UpdateDataForColumn(store, row, static_cast<unsigned>(count));
  }
  world.FlushDirtyRows();
}

unsigned ReplayEngine::GetVisibleRows(unsigned dataSetId) const {
  MutexLock lock(mMutex);
  // Offset time limits every data set, plain time only the one being replayed; the others show all
  // their rows.
  const bool concerned = mState.times && (mState.isOffsetTime || mState.dataSetId == dataSetId);
  return concerned ? mState.visibleRows : kAllRows;
}

bool ReplayEngine::GetDataSetColumnNth(const std::shared_ptr<StoreCollection>& dataSet,
                                       int columnId, int row, double& value) const {
  // With 3 visible rows, rows 0 to 2 pass and row 3 gives false. The store is read first, so go by
  // the result and not by `value`.
  return dataSet->GetNth(columnId, row, value) &&
         static_cast<unsigned>(row) < GetVisibleRows(dataSet->GetId());
}

bool ReplayEngine::GetTimingInformation(unsigned dataSetId, unsigned videoId, double& lastTime,
                                        double& interval) const {
  const auto times = videoId == 0 ? FindTimes(dataSetId, false, 0) : nullptr;
  const int count = times ? static_cast<int>(times->GetCount()) : 0;
  // An interval needs two rows; with fewer, both outputs stay untouched. Last times of 1000 and
  // 1500 in "ms" give lastTime 1.5 and interval 0.5.
  if (count < 2) return false;
  double last, previous;
  times->GetValue(count - 1, last);
  times->GetValue(count - 2, previous);
  const double factor = SecondsPerUnit(*times);
  lastTime = last * factor;
  interval = (last - previous) * factor;
  return true;
}

void ReplayEngine::OnEnabledChange(bool enabled) {
  if (const auto delegate = mDelegate.Lock()) delegate->OnEnabledChange(*this, enabled);
}

}  // namespace qor
