#pragma once

#include <cstddef>
#include <deque>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <span>

#include "src/collection/passes/Pass.h"
#include "src/devices/CollectionParams.h"

namespace qor {

// A time-based run: holds measurements back until the trigger, delivers those just before it and
// all after it with times that count from it, and ends each sensor's data at the duration.
class TimeBasedRun {
 public:
  // How many measurements a sensor's back buffer must hold for this trigger.
  static size_t HistoryFor(const CollectionTrigger& trigger);

  // The run begins now. Trigger and speed stay as `params` has them.
  TimeBasedRun(const TimeGraphParams& params, const SensorList& sensors);

  // `params` are the present ones: the duration may have been extended.
  void Collect(Pass& pass, const TimeGraphParams& params);

  // The user has stopped the run, but devices still hand over what they have recorded: from now on
  // nothing more is taken of the others.
  void EndLive();
  // From now on nothing is delivered beyond the last time that a sensor has delivered.
  void End();
  // Whether a sensor still has values to come for such times: devices don't start at one moment,
  // and the run is to end in whole rows. Those that have fallen silent aren't waited for.
  bool AwaitsSamples() const;

  // Whether the run has gone on so long beyond its duration that nobody will stop it any more.
  bool HasOverrun(const TimeGraphParams& params) const;

  // At the end: hands over what a fast run has gathered instead of delivering it. As after a pass,
  // the caller flushes the delegate's caches.
  void DeliverFastData(DataCollectionDelegate& delegate);

 private:
  using Batch = std::span<const std::shared_ptr<Data>>;

  enum class Phase {
    kWaiting,   // for the trigger
    kCatchUp,   // another sensor has triggered; this one has yet to reach that time
    kLive,      // delivers what comes
    kComplete,  // at the duration; goes on when that is extended
    kFinished,  // no longer collecting
  };

  struct Progress {
    Phase phase = Phase::kWaiting;
    double lastTime = -std::numeric_limits<double>::infinity();  // delivered, in the device's time
    double lastHeard = 0;                                        // by Clock::Seconds
    Measurements surplus{};                                      // that came after the duration
  };

  // Where a measurement lies with respect to a moment, rounding aside.
  enum class Position { kBefore, kAt, kAfter };

  void GoOn(Pass& pass);
  void Take(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch);
  void TakeLast(Pass& pass, const std::shared_ptr<Sensor>& sensor);
  std::optional<size_t> FindTrigger(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch);
  void Trigger(Pass& pass, const Data& measurement);
  void CatchUp(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch);
  void GoLive(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch, size_t first);
  void DeliverUntilEnd(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch);
  void Deliver(Pass& pass, const std::shared_ptr<Sensor>& sensor, Batch batch);

  static Position Locate(double time, double moment);
  Position LocateByEnd(const Data& measurement) const;

  const double mStartTime;  // by Clock::Seconds
  const bool mIsFast;
  const CollectionTrigger mTrigger;  // its threshold in the sensor's base unit
  size_t mPrestore;                  // from the trigger on, at most what its sensor has
  TimeGraphParams mParams;           // of the present pass

  std::map<std::shared_ptr<Sensor>, Progress> mProgress;
  bool mPrestoreReached = false;
  bool mTriggered;
  double mTriggerTime = 0;                                // in the devices' time
  double mEnd = std::numeric_limits<double>::infinity();  // likewise, of a run that was stopped
  bool mCompletionReported = false;
  double mLastProgress = 0;  // when a sensor last brought what was still wanted
  std::map<std::shared_ptr<Sensor>, std::deque<std::shared_ptr<Data>>> mFastData;
};

}  // namespace qor
