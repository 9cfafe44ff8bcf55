// The collection thread: its start, its passes and its end.

#include <algorithm>
#include <iterator>

#include "src/collection/DataCollection.h"
#include "src/collection/passes/DigitalRuns.h"
#include "src/collection/passes/EventsRun.h"
#include "src/collection/passes/TimeBasedRun.h"
#include "src/devices/Contained.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/platform/Thread.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

constexpr char kThreadName[] = "Data Collection Thread";

// In seconds. Events are entered by hand, so their passes can be rarer.
constexpr double kSettleTime = 0.08;
constexpr double kPassPause = 0.1;
constexpr double kEventsPassPause = 0.25;
constexpr double kLastPassPause = 0.02;
// Bounds the extra passes of FinishRows: with 0.02 s between them that is at most about 250, after
// which a device that still owes values no longer holds up the end of the run.
constexpr double kLongestEnd = 5;

// The engine whose collection thread this is.
thread_local const DataCollection* tCollecting = nullptr;

bool IsEventsMode(CollectionMode mode) {
  return mode == CollectionMode::kEventsWithEntry || mode == CollectionMode::kSelectedEvents;
}

// Without a delegate the rings are emptied all the same.
std::shared_ptr<DataCollectionDelegate> OrNobody(std::shared_ptr<DataCollectionDelegate> delegate) {
  struct Nobody final : DataCollectionDelegate {};
  return delegate ? std::move(delegate) : std::make_shared<Nobody>();
}

}  // namespace

// What the thread remembers during one run. The mode may change meanwhile, so each has its part.
struct DataCollection::Run {
  TimeBasedRun timeBased;
  EventsRun events;
  DropCountingRun drops;
  PhotogateRun gates;
  Measurements readBuffer;
  TimeGraphParams timeParams{};  // of the last pass before a stop
  SensorList silent;             // their devices have no part in the run: nothing is due from them
};

// Holds the new thread at a handshake: the thread reports through mThreadStartOk, whenStarted runs
// while it waits, and the reset of mThreadStartOk lets it go on. So whenStarted is over before the
// first pass. If a run is already on, the answer is true and whenStarted is not called.
bool DataCollection::Start(const std::function<void()>& whenStarted) {
  if (mRunning) {
    Log("DataCollection Already Running");
    return true;
  }
  SaveSettings(false);
  // Prepare does nothing during a run, and that run may have ended by itself since.
  if (mThread.joinable() && !Prepare()) return false;
  // This branch starts no thread; mLogging alone marks the run, until EndLoggedRun clears it.
  if (TimeGraphParams params; GetModeParams(params) && params.remoteLogging) {
    mLogging = SensorWorld::Instance()->StartRemoteCollection();
    if (mLogging) whenStarted();
    return mLogging;
  }

  // The lock is held until the wait below, so the new thread blocks in its first Pause and finds
  // mRunning already true. Otherwise it could skip the settling time.
  MutexLock lock(mWakeMutex);
  mIsEnding = false;
  // mThread must not be joinable here, as assigning to a joinable std::thread terminates the
  // program.
  mThread = std::thread([this] { CollectionThreadFunc(); });
  mRunning = true;
  while (!mThreadStartOk) mWake.Wait(lock);
  const bool isStarted = *mThreadStartOk;
  lock.Unlock();
  if (isStarted) Contained(__func__, whenStarted);
  lock.Lock();
  mThreadStartOk.reset();
  mWake.NotifyAll();
  lock.Unlock();
  // Only after the thread has been released and the lock dropped: StopLocalRun takes the same
  // mutex and then joins.
  if (!isStarted) StopLocalRun();
  return isStarted;
}

// Tries three ways in turn. If EndRecording returns true, the thread is left running with
// mIsEnding set, and RunPass ends the run once EndRecording returns false, so a result of true
// need not mean that the run is over. Else the local thread is joined, and if there was none,
// remote collection is stopped.
bool DataCollection::Stop() {
  if (mRunning && SensorWorld::Instance()->EndRecording()) {
    MutexLock lock(mWakeMutex);
    if (mRunning) return mIsEnding = true;  // else it has just ended by itself
  }
  if (StopLocalRun()) return true;
  const bool stopped = SensorWorld::Instance()->StopRemoteCollection();
  return EndLoggedRunIfOver() || stopped;
}

bool DataCollection::EndLoggedRun() {
  if (!std::exchange(mLogging, false)) return false;
  OrNobody(mDelegate.Lock())->OnCollectionEnded();
  return true;
}

bool DataCollection::EndLoggedRunIfOver() {
  return SensorWorld::Instance()->GetRemoteLoggingDevices().empty() && EndLoggedRun();
}

bool DataCollection::StopLocalRun() {
  AskRunToEnd();
  // The thread cannot join itself, for instance when a delegate calls this during a pass. Its loop
  // ends after that pass, and mThread stays joinable until another thread joins it.
  if (tCollecting == this) return true;
  if (!mThread.joinable()) return false;
  mThread.join();
  return true;
}

void DataCollection::AskRunToEnd() {
  MutexLock lock(mWakeMutex);
  // Cleared under the mutex, so a Pause that has tested mRunning but not yet begun to wait cannot
  // miss the wake-up.
  mRunning = false;
  mWake.NotifyAll();
}

void DataCollection::Pause(double seconds) {
  const auto deadline = Deadline::In(seconds);
  MutexLock lock(mWakeMutex);
  // A wake-up with mRunning still set only resumes the wait, up to the same deadline; a cleared
  // mRunning ends the pause early.
  while (mRunning && mWake.WaitUntil(lock, deadline)) {
  }
}

void DataCollection::CollectionThreadFunc() {
  NameCurrentThread(kThreadName);
  tCollecting = this;
  Pause(kSettleTime);

  const auto timeParams = ParamsOf<TimeGraphParams>();
  Log("Starting Data Collection (remotedLogging %d) ...", timeParams.remoteLogging);
  const bool started =
      Contained(kThreadName, [] { return SensorWorld::Instance()->StartCollection(); });
  Log("Starting Data Collection: %s, remoteLogging %d", started ? "started" : "failed to start",
      timeParams.remoteLogging);

  const SensorList all = GetSensors();
  SensorList sensors, silent;
  // Sorted once, after StartCollection: sensors that are not collecting now are left out of every
  // pass of this run, even if they begin later.
  std::partition_copy(all.begin(), all.end(), std::back_inserter(sensors),
                      std::back_inserter(silent),
                      [](const auto& sensor) { return sensor->IsCollecting(); });
  double eventsPeriod = ParamsOf<EventsModeParams>().delta;
  if (IsEventsMode(mMode)) eventsPeriod = EventsRun::SlowestPeriod(eventsPeriod, sensors);
  Run run{TimeBasedRun(timeParams, sensors),
          EventsRun(eventsPeriod),
          DropCountingRun(),
          PhotogateRun(ParamsOf<PhotogateTimingParams>(), sensors),
          {},
          {},
          silent};
  run.readBuffer.reserve(Sensor::kRingCapacity);
  if (started) mKeep.Open();
  {
    MutexLock lock(mWakeMutex);
    // A failed start is reported too. The wait that follows tests whether a value is present, not
    // whether it is true, so the thread is held in both cases until Start resets it.
    mThreadStartOk = started;
    mWake.NotifyAll();
    while (mThreadStartOk) mWake.Wait(lock);
  }

  while (started && mRunning) {
    Contained(kThreadName, [&] { RunPass(run); });
    Pause(IsEventsMode(mMode) ? kEventsPassPause : kPassPause);
  }
  if (started) Contained(kThreadName, [&] { FinishRows(run); });
  EndRun(run);
}

void DataCollection::RunPass(Run& run) {
  const auto delegate = OrNobody(mDelegate.Lock());
  SensorList sensors = GetSensors();
  std::erase_if(sensors,
                [&](const auto& sensor) { return std::ranges::count(run.silent, sensor) > 0; });
  Pass pass(sensors, *delegate, run.readBuffer);
  // Settings that are made while a device hands over a run, which is one by time, are for the next.
  const bool isEnding = mIsEnding;
  if (!isEnding) run.timeParams = ParamsOf<TimeGraphParams>();
  switch (isEnding ? CollectionMode::kTimeBased : mMode.load()) {
    case CollectionMode::kTimeBased:
      run.timeBased.Collect(pass, run.timeParams);
      if (isEnding) run.timeBased.EndLive();
      // Clears mRunning from within the pass, so the thread's loop stops by itself after it.
      if (run.timeBased.HasOverrun(run.timeParams)) AskRunToEnd();
      break;
    case CollectionMode::kEventsWithEntry:
    case CollectionMode::kSelectedEvents:
      run.events.Collect(pass, mKeep);
      break;
    case CollectionMode::kDropCounting:
      run.drops.Collect(pass, ParamsOf<DropCountingParams>());
      break;
    case CollectionMode::kPhotogateTiming:
      run.gates.Collect(pass, ParamsOf<PhotogateTimingParams>());
      break;
    case CollectionMode::kFullSpectrum:
      DeliverSpectra(pass);
      break;
    case CollectionMode::kManual:
      Log("DC thread should not be running in manual mode!");
      break;
    case CollectionMode::kLiveReadouts:
      Log("DC thread should not be running in live readouts mode!");
      break;
  }
  delegate->FlushUpdateCaches();
  // Reads mIsEnding afresh, since Stop may have set it during this pass.
  if (mIsEnding && !SensorWorld::Instance()->EndRecording()) AskRunToEnd();
}

// What has come since the last pass, and the values of devices that are behind the others.
void DataCollection::FinishRows(Run& run) {
  RunPass(run);
  const CollectionMode mode = mIsEnding ? CollectionMode::kTimeBased : mMode.load();
  run.timeBased.End();
  run.drops.End();
  const auto isIncomplete = [&] {
    return mode == CollectionMode::kTimeBased      ? run.timeBased.AwaitsSamples()
           : mode == CollectionMode::kDropCounting ? run.drops.IsWaiting()
                                                   : false;
  };
  // The mode was fixed above, so a change now cannot alter what is waited for. The pauses use
  // Clock::Sleep because Pause returns at once when mRunning is false.
  for (const auto limit = Deadline::In(kLongestEnd); isIncomplete() && !limit.HasPassed();
       RunPass(run))
    Clock::Sleep(kLastPassPause);
}

// Reached after a failed start too, when the loop never ran and mRunning may still be set. Fast
// data is delivered before the back buffers are cleared, and OnCollectionEnded follows the last
// data of the run.
void DataCollection::EndRun(Run& run) {
  mKeep.Close();
  AskRunToEnd();
  Log("Stopping Data Collection...");
  const bool stopped =
      Contained(kThreadName, [] { return SensorWorld::Instance()->StopCollection(); });
  Log("Stopping Data Collection: %s", stopped ? "ok" : "failed");

  const auto delegate = OrNobody(mDelegate.Lock());
  Contained(kThreadName, [&] {
    run.timeBased.DeliverFastData(*delegate);
    delegate->FlushUpdateCaches();
  });
  for (const auto& sensor : GetSensors()) sensor->GetBackBuffer().Clear();
  Contained(kThreadName, [&] { delegate->OnCollectionEnded(); });
  mIsEnding = false;
  Log("Exiting Data Collection Thread");
}

}  // namespace qor
