/*
 * Lets other threads ask a device's own thread for an activity and wait for the outcome. A request
 * goes into mWaiting, one for each run state, and its caller sleeps on mChanged until there is an
 * answer, patience ends or the connection goes. mCurrent is the activity under way, and mStop asks
 * for its end. mMutex guards this state: helpers such as Raise, Refuse and those given a MutexLock
 * expect it to be held, while ReleaseSection and AwaitThreadEnd take it themselves and must be
 * called without it.
 */
#include "src/devices/DeviceRunner.h"

#include <utility>

#include "src/devices/CalibrationStep.h"
#include "src/devices/Device.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

using enum DeviceState;
using enum DeviceRunState;
using enum DeviceCollectionState;

constexpr std::chrono::seconds kPatience{30};
constexpr std::chrono::minutes kConnectingPatience{3};  // a radio link takes many long commands
constexpr double kSourceIdWait = 1.0;

// NOT_READY and READY don't count, so a device that is being prepared can still be configured or
// calibrated.
bool IsUnderWay(DeviceCollectionState state) {
  return state == STARTING || state == COLLECTING || state == STOPPING;
}

}  // namespace

// ---- requests

DeviceRunner::RealTime DeviceRunner::PatienceEnds() {
  return RealTime::clock::now() + kPatience;
}

DeviceRunState DeviceRunner::GetActivity() const {
  return mCurrent ? mCurrent->state : IDLE;
}

// A waiting request is reason enough, even one for the same state: that is how a requery cuts a
// Pause short.
bool DeviceRunner::MustLeave() const {
  return !IsConnected() || mStop || !mWaiting.empty();
}

// Idle, or on its way there.
bool DeviceRunner::IsIdle() const {
  return IsConnected() && (!mCurrent || mStop);
}

// Busy with nothing that lasts.
bool DeviceRunner::IsAvailable() const {
  const DeviceRunState activity = GetActivity();
  if (!IsConnected() || IsUnderWay(mCollectionState)) return false;
  return IsIdle() || activity == QUERYING || activity == CONFIGURING || activity == REMOTE_CHECK;
}

DeviceRunner::RequestPtr DeviceRunner::Raise(DeviceRunState state) {
  // A second request for the same state joins the first, and both callers wait for the same
  // answer.
  RequestPtr& request = mWaiting[state];
  if (!request) request = std::make_shared<Request>(Request{state});
  mChanged.NotifyAll();
  return request;
}

DeviceRunner::RequestPtr DeviceRunner::RaiseStop() {
  // Callers who stop the same activity share one request. With nothing under way, its state is
  // IDLE.
  if (!mStop) mStop = std::make_shared<Request>(Request{GetActivity()});
  mChanged.NotifyAll();
  return mStop;
}

void DeviceRunner::Refuse(DeviceRunState state) {
  const auto waiting = mWaiting.extract(state);
  if (!waiting) return;
  // Waiting callers hold the request by shared pointer, so they still find this answer after it
  // has left mWaiting.
  waiting.mapped()->answer = false;
  if (state == MEASURING || state == REMOTE_MEASURING) SetCollectionState(NOT_COLLECTING);
  mChanged.NotifyAll();
}

void DeviceRunner::RefuseAll() {
  while (!mWaiting.empty()) Refuse(mWaiting.begin()->first);
}

void DeviceRunner::Withdraw(DeviceRunState state) {
  if (!mWaiting.contains(state)) return;
  Refuse(state);
  RaiseRequery();  // live readouts may have been left off for it
}

void DeviceRunner::SetCollectionState(DeviceCollectionState state) {
  // Sensors marked by StartMeasuring stay marked until the collection is over, however it ends.
  // The exchange empties the list, so a repeated NOT_COLLECTING doesn't touch them again.
  if (state == NOT_COLLECTING)
    for (const auto& sensor : std::exchange(mMarkedSensors, {})) sensor->SetCollecting(false);
  mCollectionState = state;
  mChanged.NotifyAll();
}

// False when there is no use in waiting any longer.
bool DeviceRunner::WaitUntil(MutexLock& lock, RealTime limit) {
  return IsConnected() && mChanged.WaitUntil(lock, limit) == std::cv_status::no_timeout;
}

bool DeviceRunner::Await(MutexLock& lock, const RequestPtr& request, bool wait) {
  // Without waiting, true means that the request was raised, not that it was carried out.
  if (!wait) return true;
  const RealTime limit = PatienceEnds();
  while (!request->answer && WaitUntil(lock, limit)) {
  }
  return request->answer.value_or(false);
}

// What its requester has given up must not happen later.
bool DeviceRunner::AwaitStart(MutexLock& lock, const RequestPtr& request, bool wait) {
  if (Await(lock, request, wait)) return true;
  // After a failed wait the request is either running and gets stopped, or still waiting and gets
  // withdrawn. One that was refused already needs neither.
  if (mCurrent == request) {
    RaiseStop();
  } else if (!request->answer) {
    Withdraw(request->state);
  }
  return false;
}

bool DeviceRunner::StartFromIdle(DeviceRunState state, bool wait) {
  MutexLock lock(mMutex);
  if (IsIdle()) return AwaitStart(lock, Raise(state), wait && MayWait());
  // Whoever asks for the activity that is under way shares its answer. The copy of mCurrent is
  // needed because waiting gives up the mutex, and mCurrent may be replaced meanwhile.
  return IsConnected() && state != QUERYING && GetActivity() == state &&
         Await(lock, RequestPtr(mCurrent), wait && MayWait());
}

bool DeviceRunner::Stop(DeviceRunState state, bool wait) {
  MutexLock lock(mMutex);
  // Looked up before Withdraw removes it: taking back a request that hadn't begun counts as a
  // successful stop.
  const bool withdrawn = mWaiting.contains(state);
  Withdraw(state);
  if (GetActivity() != state) return withdrawn;
  return Await(lock, RaiseStop(), wait && MayWait());
}

bool DeviceRunner::StopQuerying(bool wait) {
  MutexLock lock(mMutex);
  // With no activity current, a device that isn't resting, or has a query waiting, counts as
  // querying too. mResting then keeps RaiseRequery from raising another query.
  const bool aboutToQuery = !mCurrent && (!mResting || mWaiting.contains(QUERYING));
  if (!IsConnected() || (GetActivity() != QUERYING && !aboutToQuery)) return false;
  mResting = true;
  Refuse(QUERYING);
  return !mCurrent || Await(lock, RaiseStop(), wait && MayWait());
}

bool DeviceRunner::StopEverything(bool wait) {
  MutexLock lock(mMutex);
  if (!IsConnected()) return false;
  DropPreparation();
  if (mResting && !mCurrent && mWaiting.empty()) return false;
  mResting = true;
  RefuseAll();
  if (!mCurrent) return true;

  // Raised before the section is released, so ReleaseSection finds this same stop and doesn't
  // create a second one. The caller's own section must go before the wait, or the caller would
  // wait for itself.
  const RequestPtr stop = RaiseStop();
  if (HasSection()) {
    lock.Unlock();
    ReleaseSection();
    lock.Lock();
  }
  return Await(lock, stop, wait && MayWait());
}

void DeviceRunner::Requery() {
  MutexLock lock(mMutex);
  RaiseRequery();
}

void DeviceRunner::RaiseRequery() {
  if (IsConnected() && GetActivity() == QUERYING && !mResting) Raise(QUERYING);
}

bool DeviceRunner::Pause(double seconds) {
  const Deadline end = Deadline::In(seconds);
  MutexLock lock(mMutex);
  // The loop goes back to sleep after a wake-up that concerns something else, so true means that
  // the whole time has passed.
  while (!MustLeave() && mChanged.WaitUntil(lock, end)) {
  }
  return !MustLeave();
}

// ---- connection

bool DeviceRunner::BeginConnecting(std::function<void()> whenDone) {
  MutexLock lock(mMutex);
  // A finished thread must be joined before mThread is assigned, since assigning to a joinable
  // std::thread terminates the program. The state is checked again each time because the mutex was
  // free and another caller may have begun to connect.
  while (mState == DISCONNECTED && mThread.joinable() && !IsOnOwnThread()) {
    lock.Unlock();
    AwaitThreadEnd();
    lock.Lock();
  }
  // A caller with a callback may join a connection attempt under way; without one, the second
  // attempt is an error.
  const bool joinsIn = whenDone && mState == CONNECTING;
  if (!joinsIn && (mState != DISCONNECTED || IsOnOwnThread())) {
    Log(LogLevel::kError, "Connect, %d: mState %d", __LINE__, static_cast<int>(GetState()));
    return false;
  }
  if (!joinsIn) {
    // Created before the state changes: if the thread can't be started, the exception leaves the
    // runner DISCONNECTED.
    mThread = std::thread(&DeviceRunner::Run, this);
    mState = CONNECTING;
  }
  if (whenDone) mWhenConnectingIsDone.push_back(std::move(whenDone));
  return true;
}

bool DeviceRunner::Connect(bool wait) {
  if (!BeginConnecting({})) return false;
  if (!wait) return true;

  MutexLock lock(mMutex);
  const RealTime limit = RealTime::clock::now() + kConnectingPatience;
  // The member WaitUntil won't do here, as it gives up whenever the device isn't connected, which
  // is the case while connecting.
  while (mState == CONNECTING && mChanged.WaitUntil(lock, limit) == std::cv_status::no_timeout) {
  }
  if (IsConnected()) return true;
  if (mState == CONNECTING) {
    mState = DISCONNECTING;  // the thread closes whatever it still opens
    return false;
  }
  lock.Unlock();
  AwaitThreadEnd();
  return false;
}

DeviceState DeviceRunner::BeginDisconnecting(std::function<void()> whenDone) {
  // Comes before the lock because it takes the mutex itself, and gives back the device's lock if
  // the caller has a section.
  ReleaseSection();
  MutexLock lock(mMutex);
  const DeviceState before = mState;
  // When already disconnected, the callback is dropped; the returned state tells the caller so.
  if (whenDone && before != DISCONNECTED) mWhenDisconnected.push_back(std::move(whenDone));
  if (before == DISCONNECTED || before == DISCONNECTING) {
    Log("Already disconnected so don't do anything. this=%p", static_cast<void*>(&mDevice));
    return before;
  }
  Log("Stopping run connected thread");
  mState = DISCONNECTING;
  RefuseAll();
  if (GetActivity() == REMOTE_RETRIEVAL && mCurrent->requester == std::this_thread::get_id())
    RaiseStop();
  mChanged.NotifyAll();
  return before;
}

bool DeviceRunner::Disconnect() {
  const DeviceState before = BeginDisconnecting({});
  // Another disconnect is under way, and this call doesn't wait for it. A device that was
  // disconnected before still has its finished thread joined below.
  if (before == DISCONNECTING) return false;
  AwaitThreadEnd();
  if (before == DISCONNECTED) mDevice.ForgetConnection();
  return true;
}

void DeviceRunner::AwaitThreadEnd() {
  // A thread can't join itself.
  if (IsOnOwnThread()) return;
  MutexLock lock(mMutex);
  while (mState == DISCONNECTING) mChanged.Wait(lock);
  if (mState != DISCONNECTED || !mThread.joinable()) return;
  // Moving the thread out under the mutex lets one caller alone join it; others find mThread not
  // joinable and return. The mutex is released before the join, so the ending thread can still
  // take it.
  std::thread thread = std::move(mThread);
  lock.Unlock();

  void* const address = &mDevice;
  if (WouldLog()) Log("Device::StopDeviceThread - this=%p: %s", address, toString(mDevice).c_str());
  Log("Device::StopDeviceThread this=%p - Signaling that we want the thread to stop", address);
  Log("Joining device thread... this=%p", address);
  thread.join();
  Log("Joining device thread: JOINED  this=%p", address);
}

void DeviceRunner::SetSourceId(uint32_t sourceId) {
  MutexLock lock(mMutex);
  mSourceId = sourceId;
  mSourceIdDeadline.reset();
  mChanged.NotifyAll();
}

uint32_t DeviceRunner::WaitForSourceId() {
  MutexLock lock(mMutex);
  if (mSourceId != 0) return mSourceId;
  Log("Waiting for device source id ...");
  // The deadline is shared by successive calls. If a request interrupts the first after 0.4
  // seconds, the next waits 0.6 at most, and once the second is over, calls return 0 at once.
  // SetSourceId clears it.
  if (!mSourceIdDeadline) mSourceIdDeadline = Deadline::In(kSourceIdWait);
  const Deadline end = *mSourceIdDeadline;
  while (mSourceId == 0 && !MustLeave() && mChanged.WaitUntil(lock, end)) {
  }
  return mSourceId;
}

// ---- sections

bool DeviceRunner::OpenSection(int timeouts) {
  if (IsOnOwnThread()) return true;
  MutexLock lock(mMutex);
  if (HasSection()) {
    // Inner sections are just counted: after two openings the first CloseSection leaves one, and
    // the device stays locked until the second.
    ++mSectionDepth;
    return true;
  }
  if (!EnterSection(lock, timeouts)) return false;
  lock.Unlock();
  if (mDevice.Lock()) return true;
  CloseSection();
  return false;
}

bool DeviceRunner::EnterSection(MutexLock& lock, int timeouts) {
  // This limit is for what may be waiting for the caller in turn: another section, or an observer
  // in a query. A driver that is merely slow has all our patience.
  const RealTime limit =
      RealTime::clock::now() + timeouts * std::chrono::milliseconds(mLockTimeoutMs);
  const auto giveUp = [] {
    Log(LogLevel::kError, "Device::StartConfiguring(): Failed to acquire lock on mFlagsMutex.");
    return false;
  };
  const std::thread::id nobody;
  while (IsAvailable() && mSectionOwner != nobody && WaitUntil(lock, limit)) {
  }
  // Leaves without the error message, which is kept for the case that another section lasted too
  // long.
  if (!IsAvailable()) return false;
  if (mSectionOwner != nobody) return giveUp();

  // The section is claimed before the request is served, so other threads already wait in the loop
  // above.
  mSectionOwner = std::this_thread::get_id();
  mSectionDepth = 1;
  const RequestPtr request = Raise(CONFIGURING);
  request->held = true;
  // The short limit applies until the query is over or the request is answered; after that
  // AwaitStart allows the usual 30 seconds.
  while (mInQuery && !request->answer && WaitUntil(lock, limit)) {
  }
  if (mInQuery && !request->answer) {
    // The refusal also answers the request, so AwaitStart below returns false at once and the
    // claim is undone.
    Refuse(CONFIGURING);
    giveUp();
  }
  // A positive answer isn't enough: the activity may have ended again before this thread woke up.
  if (AwaitStart(lock, request, true) && mCurrent == request) return true;
  request->held = false;
  mSectionOwner = nobody;
  mChanged.NotifyAll();
  return false;
}

bool DeviceRunner::CloseSection() {
  if (IsOnOwnThread()) return true;
  MutexLock lock(mMutex);
  if (!HasSection()) return false;
  if (--mSectionDepth > 0) return true;
  lock.Unlock();
  const RequestPtr stop = ReleaseSection();
  lock.Lock();
  return stop && Await(lock, stop, true);
}

DeviceRunner::RequestPtr DeviceRunner::ReleaseSection() {
  MutexLock lock(mMutex);
  if (!HasSection()) return nullptr;
  const RequestPtr section = mCurrent;
  const bool open = section && section->held;  // unless a disconnect lost patience with it
  lock.Unlock();
  // The device's lock is given back before the owner is cleared, so the next owner doesn't find it
  // still taken. Any nesting ends here at once, whatever the depth.
  if (open) mDevice.Unlock();
  lock.Lock();
  mSectionOwner = {};
  mChanged.NotifyAll();
  // The mutex was free in between. If another activity has taken over, a stop raised now would end
  // the wrong one.
  if (!open || mCurrent != section) return nullptr;
  section->held = false;
  return RaiseStop();
}

// ---- collecting

bool DeviceRunner::BeginPreparation() {
  MutexLock lock(mMutex);
  if (!IsConnected() || IsUnderWay(mCollectionState)) return false;
  SetCollectionState(NOT_READY);
  return true;
}

bool DeviceRunner::EndPreparation(bool prepared) {
  MutexLock lock(mMutex);
  // Something else changed the state during the preparation, so its result no longer counts.
  if (mCollectionState != NOT_READY) return false;
  // READY comes first even after a failure, because DropPreparation acts in that state alone; it
  // then sets NOT_COLLECTING and asks for a requery.
  SetCollectionState(READY);
  if (!prepared) DropPreparation();
  return prepared;
}

void DeviceRunner::CancelPreparation() {
  MutexLock lock(mMutex);
  DropPreparation();
}

void DeviceRunner::DropPreparation() {
  if (mCollectionState != READY) return;
  SetCollectionState(NOT_COLLECTING);
  RaiseRequery();
}

CollectionParams DeviceRunner::GetCollectionParams() const {
  MutexLock lock(mMutex);
  return mCollectionParams;
}

void DeviceRunner::SetCollectionParams(const CollectionParams& params) {
  MutexLock lock(mMutex);
  mCollectionParams = params;
}

bool DeviceRunner::StartMeasuring(Sensors sensors, bool wait) {
  MutexLock lock(mMutex);
  if (!IsConnected() || mCollectionState != READY) return false;
  mMarkedSensors = std::move(sensors);
  // If the start is refused or withdrawn, Refuse sets NOT_COLLECTING, which takes these marks
  // back.
  for (const auto& sensor : mMarkedSensors) sensor->SetCollecting(true);
  SetCollectionState(STARTING);
  Refuse(CALIBRATING);  // served second, it would end the collection as soon as that began
  return AwaitStart(lock, Raise(MEASURING), wait && MayWait());
}

bool DeviceRunner::StopMeasuring() {
  MutexLock lock(mMutex);
  // Lets a start under way be decided first. If it is still waiting after that, it is withdrawn,
  // and the result is false because nothing was measuring.
  AwaitCollectionStart(lock);
  Withdraw(MEASURING);
  if (GetActivity() != MEASURING) return false;
  SetCollectionState(STOPPING);
  return Await(lock, RaiseStop(), MayWait());
}

bool DeviceRunner::StartRemoteMeasuring(bool wait) {
  MutexLock lock(mMutex);
  if (!IsConnected() || GetActivity() == MEASURING || mWaiting.contains(MEASURING)) return false;
  // Unlike StartMeasuring, this needs no READY state, and a second call shares the answer of the
  // run under way.
  if (GetActivity() == REMOTE_MEASURING)
    return Await(lock, RequestPtr(mCurrent), wait && MayWait());
  SetCollectionState(STARTING);
  return AwaitStart(lock, Raise(REMOTE_MEASURING), wait && MayWait());
}

bool DeviceRunner::IsCollecting(bool wait) {
  MutexLock lock(mMutex);
  if (wait) AwaitCollectionStart(lock);
  return mCollectionState == COLLECTING;
}

void DeviceRunner::AwaitCollectionStart(MutexLock& lock) {
  const RealTime limit = PatienceEnds();
  while (mCollectionState == STARTING && MayWait() && WaitUntil(lock, limit)) {
  }
}

// ---- calibrating

bool DeviceRunner::StartCalibrating(std::shared_ptr<CalibrationProcess> process) {
  MutexLock lock(mMutex);
  // Raise would return the request already waiting, and the line after it would replace that
  // caller's process.
  if (!IsAvailable() || mWaiting.contains(CALIBRATING)) return false;
  const RequestPtr request = Raise(CALIBRATING);
  // Set under the same lock that raised the request, so the request isn't seen without its
  // process.
  request->process = std::move(process);
  return AwaitStart(lock, request, MayWait());
}

bool DeviceRunner::StopCalibrating() {
  MutexLock lock(mMutex);
  Refuse(CALIBRATING);
  if (GetActivity() != CALIBRATING) return false;
  // Kept because mCurrent may change during the wait, while saveFailed is read after it.
  const RequestPtr calibration = mCurrent;
  return Await(lock, RaiseStop(), MayWait()) && !calibration->saveFailed;
}

bool DeviceRunner::StopStep(CalibrationStep& step) {
  using enum CalibrationStepState;
  MutexLock lock(mMutex);
  const RealTime limit = PatienceEnds();
  // Tells a step whose start is still to come from one left behind. With 4 runs before,
  // STEP_START_REQUESTED is waited for while the count is 4; at 5 the call gives up.
  const unsigned runsBefore = mStepRuns;
  while (!step.MoveState({STEP_EXECUTED}, STEP_STOPPED)) {
    const CalibrationStepState state = step.GetState();
    const bool mustWait =
        state == STEP_EXECUTING || (state == STEP_START_REQUESTED && mStepRuns == runsBefore);
    if (GetActivity() != CALIBRATING || !mustWait || !MayWait() || !WaitUntil(lock, limit))
      return false;
  }
  return true;
}

std::shared_ptr<CalibrationProcess> DeviceRunner::GetCalibrationProcess() const {
  MutexLock lock(mMutex);
  return mCurrent ? mCurrent->process : nullptr;
}

}  // namespace qor
