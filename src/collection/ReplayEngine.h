#pragma once

#include <memory>

#include "src/platform/DelegateSlot.h"
#include "src/platform/Mutex.h"

namespace qor {

class Experiment;
class ReplayEngine;
class StoreCollection;

class ReplayEngineDelegate {
 public:
  virtual void OnEnabledChange(ReplayEngine& engine, bool enabled) = 0;

 protected:
  ~ReplayEngineDelegate() = default;
};

// Plays a collected data set back: while it is on, the client sees only the rows up to the replay
// time. The loop switches it; the row reports read through it on their own thread.
class ReplayEngine {
 public:
  explicit ReplayEngine(Experiment& experiment);

  void SetDelegate(std::weak_ptr<ReplayEngineDelegate> delegate) { mDelegate.Set(delegate); }

  // True when replay is on afterwards.
  bool Enable(unsigned dataSetId, bool useOffsetTime, unsigned videoId);
  bool Disable(bool refresh);
  bool IsEnabled() const EXCLUDES(mMutex);

  void SetTimestamp(double seconds);

  // Has rows of the replayed data set, or of all data sets, reported again.
  void RefreshRows(int row, int count);

  // Reads a cell; false when it can't be read or the replay hasn't reached it. Any thread.
  bool GetDataSetColumnNth(std::shared_ptr<StoreCollection> dataSet, int columnId, int row,
                           double& value) const;

  // The last time and the last sampling interval of a data set, in seconds.
  bool GetTimingInformation(unsigned dataSetId, unsigned videoId, double& lastTime,
                            double& interval) const;

 private:
  struct State {
    bool enabled = false;
    unsigned dataSetId = 0;
    unsigned videoId = 0;
    bool useOffsetTime = false;
    double timestamp = 0;
    int rowCount = 0;
  };

  void OnEnabledChange(bool enabled);

  Experiment& mExperiment;
  DelegateSlot<ReplayEngineDelegate> mDelegate;
  mutable Mutex mMutex;
  State mState GUARDED_BY(mMutex);
};

}  // namespace qor
