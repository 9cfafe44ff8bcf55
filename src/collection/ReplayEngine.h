#pragma once

#include <memory>
#include <string>

#include "src/platform/DelegateSlot.h"
#include "src/platform/Mutex.h"

namespace qor {

class Experiment;
class ReplayEngine;
class StoreCollection;
class TimeStore;

class ReplayEngineDelegate {
 public:
  virtual void OnEnabledChange(ReplayEngine& engine, bool enabled) = 0;

 protected:
  ~ReplayEngineDelegate() = default;
};

// Shows a recorded data set as if it were being collected again: while it is on, the client sees
// only the rows up to the replay time. The experiment's loop switches it; any thread may ask what
// it shows.
class ReplayEngine {
 public:
  static constexpr unsigned kAllRows = 0xFFFFFFFF;

  explicit ReplayEngine(Experiment& experiment) : mExperiment(experiment) {}

  void SetDelegate(std::weak_ptr<ReplayEngineDelegate> delegate) {
    mDelegate.Set(std::move(delegate));
  }

  // Replays the time column of a data set, or the first offset-time column that any data set has.
  // True when replay is on afterwards; when it was on already, only the data set's id changes.
  bool Enable(unsigned dataSetId, bool useOffsetTime, unsigned videoId) EXCLUDES(mMutex);

  // With `refresh` all rows are reported again. Always true.
  bool Disable(bool refresh) EXCLUDES(mMutex);

  // Moves the replay time and has the rows reported that appear or disappear.
  void SetTimestamp(double seconds) EXCLUDES(mMutex);

  // Has rows of the replayed data set, or of all data sets, reported again. Row -1 with count 0
  // means all rows.
  void RefreshRows(int row, int count) const EXCLUDES(mMutex);

  // How many leading rows of a data set may be shown.
  unsigned GetVisibleRows(unsigned dataSetId) const EXCLUDES(mMutex);

  // ---- offered, but not called here

  // Reads a cell; false when it can't be read or the replay hasn't reached it.
  bool GetDataSetColumnNth(const std::shared_ptr<StoreCollection>& dataSet, int columnId, int row,
                           double& value) const;

  // The last time and the last sampling interval of a data set, in seconds. False, and nothing is
  // written, without a time column of at least two rows.
  bool GetTimingInformation(unsigned dataSetId, unsigned videoId, double& lastTime,
                            double& interval) const;

 private:
  struct State {
    unsigned dataSetId = 0;
    std::shared_ptr<TimeStore> times;  // null while replay is off
    bool isOffsetTime = false;
    unsigned visibleRows = 0;
  };

  std::shared_ptr<TimeStore> FindTimes(unsigned dataSetId, bool useOffsetTime,
                                       unsigned videoId) const;
  void OnEnabledChange(bool enabled);

  Experiment& mExperiment;
  DelegateSlot<ReplayEngineDelegate> mDelegate;
  mutable Mutex mMutex;
  State mState GUARDED_BY(mMutex);
};

// The seconds in a unit of time, by its text: "ms", "min", "h"; anything else counts seconds.
double TimeConversionFactor(const std::string& units);

}  // namespace qor
