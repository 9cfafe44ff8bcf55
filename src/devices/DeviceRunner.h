#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <thread>
#include <vector>

#include "src/devices/CollectionParams.h"
#include "src/devices/DeviceTypes.h"
#include "src/platform/Mutex.h"

namespace qor {

class CalibrationProcess;
class CalibrationStep;
class Device;
class DeviceReader;
class Sensor;

// The thread of a device, its three states and the requests that move them; Device.h has the
// contracts. DeviceRunner.cpp is the requesters' side and DeviceRunner_Thread.cpp the thread's.
//
// One mutex guards it all, and nothing is called under it. The thread takes up one request at a
// time, stays in that run state until it is stopped or asked for another, and returns to IDLE; with
// nothing to do it queries, unless it was told to rest. A requester waits for the answer to its own
// request, never for a state, which may have passed before it wakes.
//
// The limits of these waits guard against a thread that is stuck, so they go by real time. The
// thread's own pauses go by the Clock.
class DeviceRunner {
 public:
  using Sensors = std::vector<std::shared_ptr<Sensor>>;

  explicit DeviceRunner(Device& device) : mDevice(device) {}

  DeviceState GetState() const { return mState; }
  DeviceRunState GetRunState() const { return mRunState; }
  DeviceCollectionState GetCollectionState() const { return mCollectionState; }

  bool Connect(bool wait) EXCLUDES(mMutex);
  // Without a function, as for Connect, it is false also while connecting.
  bool BeginConnecting(std::function<void()> whenDone) EXCLUDES(mMutex);
  bool Disconnect() EXCLUDES(mMutex);
  // Answers the state before. The function, if there is one, is called unless that was
  // DISCONNECTED.
  DeviceState BeginDisconnecting(std::function<void()> whenDone) EXCLUDES(mMutex);
  // Waits for a disconnect that is under way, and joins a thread that has ended by itself.
  void AwaitThreadEnd() EXCLUDES(mMutex);

  uint32_t GetSourceId() const { return mSourceId; }
  void SetSourceId(uint32_t sourceId) EXCLUDES(mMutex);
  uint32_t WaitForSourceId() EXCLUDES(mMutex);

  bool OpenSection(int timeouts) EXCLUDES(mMutex);
  bool CloseSection() EXCLUDES(mMutex);
  void SetLockTimeoutMs(int milliseconds) { mLockTimeoutMs = milliseconds; }

  // To be in that state already counts as success, except for querying.
  bool StartFromIdle(DeviceRunState state, bool wait) EXCLUDES(mMutex);
  bool Stop(DeviceRunState state, bool wait) EXCLUDES(mMutex);
  bool StopQuerying(bool wait) EXCLUDES(mMutex);
  bool StopEverything(bool wait) EXCLUDES(mMutex);
  // A device that queries sets its live readouts up again.
  void Requery() EXCLUDES(mMutex);

  // False while it collects. Each beginning has its end, which answers whether it is READY.
  bool BeginPreparation() EXCLUDES(mMutex);
  bool EndPreparation(bool prepared) EXCLUDES(mMutex);
  void CancelPreparation() EXCLUDES(mMutex);
  CollectionParams GetCollectionParams() const EXCLUDES(mMutex);
  void SetCollectionParams(const CollectionParams& params) EXCLUDES(mMutex);

  // The sensors are marked as collecting until the collection ends, or fails to start.
  bool StartMeasuring(Sensors sensors, bool wait) EXCLUDES(mMutex);
  bool StopMeasuring() EXCLUDES(mMutex);
  bool StartRemoteMeasuring(bool wait) EXCLUDES(mMutex);
  bool IsCollecting(bool wait) EXCLUDES(mMutex);

  bool StartCalibrating(std::shared_ptr<CalibrationProcess> process) EXCLUDES(mMutex);
  bool StopCalibrating() EXCLUDES(mMutex);
  // Waits for the step's run that is under way or was asked for. False when that has failed, and
  // for a step that has no run to stop.
  bool StopStep(CalibrationStep& step) EXCLUDES(mMutex);
  // The one that it runs, or null.
  std::shared_ptr<CalibrationProcess> GetCalibrationProcess() const EXCLUDES(mMutex);

  // Lets the time pass. False as soon as the thread has to leave its run state.
  bool Pause(double seconds) EXCLUDES(mMutex);

 private:
  using RealTime = std::chrono::steady_clock::time_point;

  // To enter a run state, or to leave it. All who ask for the same share one.
  struct Request {
    DeviceRunState state;
    std::thread::id requester = std::this_thread::get_id();
    std::optional<bool> answer = std::nullopt;
    std::shared_ptr<CalibrationProcess> process = nullptr;  // to calibrate with
    bool held = false;        // the requester of a section still counts on it
    bool saveFailed = false;  // the driver didn't keep its result
  };
  using RequestPtr = std::shared_ptr<Request>;

  static RealTime PatienceEnds();

  // ---- both sides

  bool IsOnOwnThread() const { return tCurrent == this; }
  bool IsConnected() const { return mState == DeviceState::CONNECTED; }
  // What the thread has taken up: unlike the run state it includes the ways in and out.
  DeviceRunState GetActivity() const REQUIRES(mMutex);
  bool MustLeave() const REQUIRES(mMutex);

  RequestPtr Raise(DeviceRunState state) REQUIRES(mMutex);
  // Of what the thread has taken up; there must be something.
  RequestPtr RaiseStop() REQUIRES(mMutex);
  void Refuse(DeviceRunState state) REQUIRES(mMutex);
  void RefuseAll() REQUIRES(mMutex);
  void SetCollectionState(DeviceCollectionState state) REQUIRES(mMutex);

  // ---- the requesters' side

  bool IsIdle() const REQUIRES(mMutex);
  bool IsAvailable() const REQUIRES(mMutex);
  bool HasSection() const REQUIRES(mMutex) { return mSectionOwner == std::this_thread::get_id(); }
  // A thread that has the device would wait for itself.
  bool MayWait() const REQUIRES(mMutex) { return !IsOnOwnThread() && !HasSection(); }
  bool WaitUntil(MutexLock& lock, RealTime limit) REQUIRES(mMutex);
  bool Await(MutexLock& lock, const RequestPtr& request, bool wait) REQUIRES(mMutex);
  bool AwaitStart(MutexLock& lock, const RequestPtr& request, bool wait) REQUIRES(mMutex);
  void AwaitCollectionStart(MutexLock& lock) REQUIRES(mMutex);
  bool EnterSection(MutexLock& lock, int timeouts) REQUIRES(mMutex);
  // Gives the driver's hold and the device back, however deep the section is.
  RequestPtr ReleaseSection() EXCLUDES(mMutex);
  // Takes back a request that the thread hasn't taken up, if there is one.
  void Withdraw(DeviceRunState state) REQUIRES(mMutex);
  void DropPreparation() REQUIRES(mMutex);
  void RaiseRequery() REQUIRES(mMutex);

  // ---- the thread's side

  void Run() EXCLUDES(mMutex);
  bool RunConnect() EXCLUDES(mMutex);
  using Observers = std::vector<std::function<void()>>;
  // Calls them once.
  void Tell(Observers DeviceRunner::*observers) EXCLUDES(mMutex);
  void RunConnected() EXCLUDES(mMutex);
  void RunDisconnect();
  void LogConnectionState(DeviceState state) const;

  // The request to serve next; null on a disconnect.
  RequestPtr RunConnected_IDLE() EXCLUDES(mMutex);
  // Each goes into its state, serves it and stops the driver again, or returns without a Grant.
  void RunConnected_CONFIGURING() EXCLUDES(mMutex);
  void RunConnected_QUERYING(DeviceReader& reader) EXCLUDES(mMutex);
  void RunConnected_MEASURING(DeviceReader& reader) EXCLUDES(mMutex);
  void RunConnected_CALIBRATING(DeviceReader& reader) EXCLUDES(mMutex);
  void RunConnected_REMOTE_MEASURING() EXCLUDES(mMutex);
  void RunConnected_REMOTE_RETRIEVAL() EXCLUDES(mMutex);
  void RunConnected_REMOTE_CHECK(DeviceReader& reader) EXCLUDES(mMutex);

  void EnterRunState(DeviceRunState state);
  void Grant() EXCLUDES(mMutex);
  void ReturnToIdle() EXCLUDES(mMutex);
  void LendDevice(DeviceRunState state) EXCLUDES(mMutex);
  bool SetUpForLiveReadouts() EXCLUDES(mMutex);
  bool BeginQuery() EXCLUDES(mMutex);
  void EndQuery() EXCLUDES(mMutex);
  void WaitForData() EXCLUDES(mMutex);
  // `lastRun` is the step that the device has run last, if any.
  void RunCalibrationStep(const std::shared_ptr<CalibrationProcess>& process,
                          std::shared_ptr<CalibrationStep>& lastRun) EXCLUDES(mMutex);
  bool FollowRemoteLogging() EXCLUDES(mMutex);
  bool IsLogging() const;

  static inline thread_local const DeviceRunner* tCurrent = nullptr;

  Device& mDevice;
  std::atomic<int> mLockTimeoutMs{250};

  mutable Mutex mMutex;
  Condition mChanged;

  // Read at any time. Only the thread writes the run state; the others change under the mutex.
  std::atomic<DeviceState> mState{DeviceState::DISCONNECTED};
  std::atomic<DeviceRunState> mRunState{DeviceRunState::IDLE};
  std::atomic<DeviceCollectionState> mCollectionState{DeviceCollectionState::NOT_COLLECTING};
  std::atomic<uint32_t> mSourceId{0};

  std::thread mThread GUARDED_BY(mMutex);
  Observers mWhenConnectingIsDone GUARDED_BY(mMutex);
  Observers mWhenDisconnected GUARDED_BY(mMutex);
  std::map<DeviceRunState, RequestPtr> mWaiting GUARDED_BY(mMutex);
  RequestPtr mCurrent GUARDED_BY(mMutex);
  RequestPtr mStop GUARDED_BY(mMutex);  // of mCurrent
  bool mResting GUARDED_BY(mMutex) = false;
  bool mInQuery GUARDED_BY(mMutex) = false;  // observers may keep the thread for any time

  std::thread::id mSectionOwner GUARDED_BY(mMutex);  // from its request on
  int mSectionDepth GUARDED_BY(mMutex) = 0;

  unsigned mStepRuns GUARDED_BY(mMutex) = 0;  // how many have ended, well or not

  CollectionParams mCollectionParams GUARDED_BY(mMutex);
  Sensors mMarkedSensors GUARDED_BY(mMutex);
  // One wait serves all sensors of a connection.
  std::optional<Deadline> mSourceIdDeadline GUARDED_BY(mMutex);
};

}  // namespace qor
