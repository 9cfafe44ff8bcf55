/*
 * Serves one device on its own thread, from opening the driver to closing it. A loop takes one
 * request at a time, passes it to the function for its run state and then settles the answers in
 * ReturnToIdle. Each such function enters its state, grants the request and works until it is
 * stopped; one that returns before the grant has failed. The requests, the stop and the collection
 * state are shared with the requesters under mMutex, which is released for calls to the driver,
 * and mChanged wakes whoever waits for a change.
 */
#include <utility>

#include "src/devices/CalibrationProcess.h"
#include "src/devices/CalibrationStep.h"
#include "src/devices/Contained.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceInterface.h"
#include "src/devices/DeviceReader.h"
#include "src/devices/DeviceRunner.h"
#include "src/host/Logger.h"
#include "src/platform/Thread.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

using enum DeviceState;
using enum DeviceRunState;
using enum DeviceCollectionState;
using enum CalibrationStepState;

// Searched from the front: when QUERYING and CONFIGURING both wait, the query goes first and the
// other stays in mWaiting for a later round. A state that is missing here would never be taken up.
constexpr DeviceRunState kByPriority[] = {QUERYING,    CONFIGURING,      MEASURING,
                                          CALIBRATING, REMOTE_MEASURING, REMOTE_RETRIEVAL,
                                          REMOTE_CHECK};

// Seconds between two rounds.
constexpr double kMeasuringPause = 0.01;
constexpr double kCalibratingPause = 0.1;
constexpr double kRemoteLoggingPause = 0.3;

// A logging device says when its run is over, but that may get lost.
constexpr double kLogStatusPeriod = 10;

// Milliseconds, unlike the pauses above. Between two such waits the thread looks whether it has to
// leave.
constexpr uint32_t kDataWaitMs = 500;

void LogStateChange(DeviceRunState from, DeviceRunState to) {
  if (WouldLog()) Log("Run State Change: " + toString(from) + " -> " + toString(to));
}

}  // namespace

// ---- a connection from its beginning to its end

void DeviceRunner::Run() {
  // From here on IsOnOwnThread() is true for whatever this thread calls, observers too, so that
  // they don't wait for the thread they run on.
  tCurrent = this;
  const Device::BorrowingThread borrowing;
  NameCurrentThread(mDevice.GetLabel());
  const bool opened = RunConnect();
  // After a failure the observers aren't told yet; they hear of it below, once the state is
  // DISCONNECTED.
  if (IsConnected()) Tell(&DeviceRunner::mWhenConnectingIsDone);
  // Goes by the driver, not by the state: if a disconnect came during the opening, RunConnected
  // finds nothing to serve and returns, and the device still gets closed.
  if (opened) {
    RunConnected();
    RunDisconnect();
  }
  mDevice.ForgetConnection();
  {
    MutexLock lock(mMutex);
    mResting = false;
    mSourceIdDeadline.reset();
    SetCollectionState(NOT_COLLECTING);
    mState = DISCONNECTED;
  }
  // Reaches those who weren't told above. Tell empties the list, so nobody hears twice.
  Tell(&DeviceRunner::mWhenConnectingIsDone);
  Tell(&DeviceRunner::mWhenDisconnected);
  if (opened && mDevice.GetType() == DeviceType::DRAVIK_STREAM_RFCOMM) mDevice.ReportToHost();
  Log("Device Thread Exiting.");
}

void DeviceRunner::LogConnectionState(DeviceState state) const {
  if (WouldLog()) Log("CUR STATE: " + toString(state) + " " + toString(mDevice));
}

// Answers whether the driver has opened the device, which isn't the same as being CONNECTED: a
// disconnect during the opening leaves the state alone and still answers true.
bool DeviceRunner::RunConnect() {
  MutexLock lock(mMutex);
  // A disconnect may have come before the thread got this far; then the driver isn't called at
  // all.
  if (mState != CONNECTING) return false;
  lock.Unlock();

  LogConnectionState(CONNECTING);
  mDevice.AwaitNamesakes();
  Log("Device::RunConnect - Connecting");
  // Thawed in silence: the client hears of the device once it is set up in the document.
  ++mDevice.mNotificationFreezeCount;
  const bool opened =
      Contained(__func__, [this] { return mDevice.GetInterface().ConnectDevice(mDevice); });
  if (opened) {
    Log("Device::RunConnect - Connecting: SUCCESS");
  } else if (mDevice.GetError() == DeviceError::BLE_INVALID_DEVICE) {
    // This error says more than CONNECT_FAILED, so it is kept.
    Log("Device::RunConnect - Connecting: FAILURE (Invalid BLE Device)");
  } else {
    Log("Device::RunConnect - Connecting: FAILURE");
    mDevice.SetError(DeviceError::CONNECT_FAILED);
  }
  --mDevice.mNotificationFreezeCount;

  lock.Lock();
  // Looked at again because the mutex was free during the opening.
  if (opened && mState == CONNECTING) {
    // Taken up before anybody can ask for something else.
    mCurrent = std::make_shared<Request>(Request{REMOTE_CHECK});
    mState = CONNECTED;
    mChanged.NotifyAll();
    Log("DEVICE IS CONNECTED!!!");
  }
  return opened;
}

void DeviceRunner::Tell(Observers DeviceRunner::*observers) {
  MutexLock lock(mMutex);
  // Taken out under the mutex but called without it, so an observer may call the runner or
  // register another function without a deadlock.
  const Observers told = std::exchange(this->*observers, {});
  lock.Unlock();
  for (const auto& tell : told) Contained(__func__, tell);
}

void DeviceRunner::RunConnected() {
  LogConnectionState(CONNECTED);
  DeviceReader reader(mDevice);
  // This pointer keeps the request alive after ReturnToIdle has cleared mCurrent; its state is
  // still needed at the end of the round. The first round serves the REMOTE_CHECK that RunConnect
  // has put there.
  while (const RequestPtr request = RunConnected_IDLE()) {
    switch (request->state) {
      case CONFIGURING:
        RunConnected_CONFIGURING();
        break;
      case QUERYING:
        RunConnected_QUERYING(reader);
        break;
      case MEASURING:
        RunConnected_MEASURING(reader);
        break;
      case CALIBRATING:
        RunConnected_CALIBRATING(reader);
        break;
      case REMOTE_MEASURING:
        RunConnected_REMOTE_MEASURING();
        break;
      case REMOTE_RETRIEVAL:
        RunConnected_REMOTE_RETRIEVAL();
        break;
      case REMOTE_CHECK:
        RunConnected_REMOTE_CHECK(reader);
        break;
      case IDLE:
        break;
    }
    ReturnToIdle();
    // Comes after ReturnToIdle, so the thread is already IDLE and no longer collecting when the
    // end is reported. A run that failed to start is reported too.
    if (request->state == REMOTE_MEASURING) mDevice.ReportLoggingEnd();
  }
}

void DeviceRunner::RunDisconnect() {
  void* const address = &mDevice;
  LogConnectionState(DISCONNECTING);
  if (WouldLog()) Log("Device::RunDisconnect - this=%p: %s", address, toString(mDevice).c_str());
  Log("Device::RunDisconnect - this=%p, Attempting to disconnect device", address);
  if (!Contained(__func__, [this] { return mDevice.GetInterface().DisconnectDevice(mDevice); }))
    mDevice.SetError(DeviceError::DISCONNECT_FAILED);
  Log("Device::RunDisconnect - this=%p, device is disconnected", address);
}

// ---- into a run state and out of it

DeviceRunner::RequestPtr DeviceRunner::RunConnected_IDLE() {
  Log("Entered IDLE state");
  MutexLock lock(mMutex);
  // Skipped when mCurrent is already set, as it is right after connecting.
  while (IsConnected() && !mCurrent) {
    // With this, the wait below is reached only while resting. Any request that is taken up ends
    // the rest.
    if (mWaiting.empty() && !mResting) Raise(QUERYING);
    for (const DeviceRunState state : kByPriority) {
      if (auto waiting = mWaiting.extract(state)) {
        mCurrent = std::move(waiting.mapped());
        mResting = false;
        break;
      }
    }
    if (!mCurrent) mChanged.Wait(lock);
  }
  Log("leaving IDLE state");
  return mCurrent;
}

// Needs no mutex, as only this thread writes the run state. It comes before Grant, so a requester
// that gets its answer finds the state entered.
void DeviceRunner::EnterRunState(DeviceRunState state) {
  LogStateChange(IDLE, state);
  mRunState = state;
}

void DeviceRunner::Grant() {
  MutexLock lock(mMutex);
  mCurrent->answer = true;
  const bool collects = mCurrent->state == MEASURING || mCurrent->state == REMOTE_MEASURING;
  // Only STARTING moves on. If the state has changed meanwhile, that change is kept.
  if (collects && mCollectionState == STARTING) SetCollectionState(COLLECTING);
  mChanged.NotifyAll();
}

void DeviceRunner::ReturnToIdle() {
  if (mRunState != IDLE) LogStateChange(mRunState, IDLE);
  MutexLock lock(mMutex);
  const RequestPtr served = std::exchange(mCurrent, nullptr);
  if (served->state == MEASURING || served->state == REMOTE_MEASURING)
    SetCollectionState(NOT_COLLECTING);
  mRunState = IDLE;
  // No answer yet means that the state function returned before its Grant, for example because the
  // driver didn't start the collection.
  if (!served->answer) served->answer = false;
  // The stop is answered only now that the state has been left. Remote logging that couldn't be
  // stopped has already answered false and cleared mStop.
  if (const RequestPtr stop = std::exchange(mStop, nullptr)) stop->answer = true;
  // Not after a query: QUERYING comes first in kByPriority, so raising it again would keep a
  // waiting CONFIGURING from ever getting its turn. Not while STARTING either, as a query would
  // get in ahead of the collection.
  if (IsConnected() && !mResting && served->state != QUERYING && mCollectionState != STARTING)
    Raise(QUERYING);
  mChanged.NotifyAll();
}

// ---- another thread has the device

void DeviceRunner::RunConnected_CONFIGURING() {
  LendDevice(CONFIGURING);
}

void DeviceRunner::RunConnected_REMOTE_RETRIEVAL() {
  Log("Entered REMOTE_RETRIEVAL state");
  LendDevice(REMOTE_RETRIEVAL);
  Log("Leaving REMOTE_RETRIEVAL state");
}

void DeviceRunner::LendDevice(DeviceRunState state) {
  EnterRunState(state);
  // Given up before the Grant, so that the requester finds the device free as soon as it has its
  // answer.
  mDevice.Unlock();
  Grant();
  {
    MutexLock lock(mMutex);
    // Only its owner ends a section, whoever else asks for that; and not even a disconnect closes
    // the device under the hands of who has it, unless it is never given back.
    std::optional<RealTime> limit;
    // Both are needed: a stop has been asked for and the section's owner has let go.
    while (!mStop || mCurrent->held) {
      if (IsConnected()) {
        mChanged.Wait(lock);
        continue;
      }
      // Set once, at the first look after the disconnect; later wakeups don't extend it.
      if (!limit) limit = PatienceEnds();
      if (mChanged.WaitUntil(lock, *limit) == std::cv_status::timeout) break;
    }
  }
  mDevice.Lock();
}

// ---- querying

void DeviceRunner::RunConnected_QUERYING(DeviceReader& reader) {
  EnterRunState(QUERYING);
  if (SetUpForLiveReadouts()) reader.StartLiveReadouts();
  Grant();

  Log("Entered QUERYING state");
  for (unsigned cycle = 0; BeginQuery(); ++cycle) {
    const bool requery = reader.Query(cycle);
    EndQuery();
    // The refresh rate counts as milliseconds: 500 makes a pause of 0.5 seconds. A requery leaves
    // the state after the pause, and entering it again sets the live readouts up anew.
    if (!Pause(mDevice.GetLiveReadoutRefreshRate() / 1000.0) || requery) break;
  }
  // A device that is being disconnected may be gone: it isn't asked to stop.
  if (IsConnected()) reader.StopLiveReadouts();
  Log("Leaving QUERYING state");
}

// False when there are to be none: they would undo the preparation of a collection.
bool DeviceRunner::SetUpForLiveReadouts() {
  MutexLock lock(mMutex);
  if (!mDevice.mLiveReadoutsEnabled || mCollectionState != NOT_COLLECTING) return false;
  mCollectionParams = {};
  mCollectionParams.delta = mDevice.GetLiveReadoutRate();
  mCollectionParams.mode = CollectionMode::kLiveReadouts;
  return true;
}

bool DeviceRunner::BeginQuery() {
  MutexLock lock(mMutex);
  // The look for a stop and the mark are made under one lock, so no stop can slip in between them.
  mInQuery = !MustLeave();
  return mInQuery;
}

void DeviceRunner::EndQuery() {
  MutexLock lock(mMutex);
  mInQuery = false;
  mChanged.NotifyAll();
}

// ---- measuring

void DeviceRunner::RunConnected_MEASURING(DeviceReader& reader) {
  // Started before the run state is entered, so a failed start never shows as MEASURING.
  const bool started = Contained(__func__, [this] { return mDevice.StartInterfaceCollection(); });
  Log("Device::RunStartMeasuring: Collection Started: %s", started ? "OK" : "FAIL");
  for (const auto& sensor : mDevice.GetSensors()) sensor->ClearMeasurements();
  if (!started) return;
  EnterRunState(MEASURING);
  Grant();

  Log("Entered MEASURING state");
  // Measures at least once, even if a stop is already waiting.
  do {
    reader.UpdateMonitoredAttributes();
    WaitForData();
    reader.Measure();
  } while (Pause(kMeasuringPause));

  const auto stop = [this] { return mDevice.GetInterface().StopCollection(mDevice); };
  if (IsConnected() && !Contained(__func__, stop))
    mDevice.SetError(DeviceError::COMMUNICATION_FAILED);
  Log("Leaving MEASURING state");
}

// Returns once there is data or the thread has to leave. A finite collection doesn't wait here at
// all.
void DeviceRunner::WaitForData() {
  const auto mustWait = [this] {
    return mDevice.GetFiniteCollectionStatus() != FiniteCollectionStatus::FINITE_COLLECTING &&
           !mDevice.WaitForData(kDataWaitMs);
  };
  // Pause(0) lets no time pass; it only asks whether to go on.
  while (Contained(__func__, mustWait) && Pause(0)) {
  }
}

// ---- calibrating

void DeviceRunner::RunConnected_CALIBRATING(DeviceReader& reader) {
  DeviceInterface& driver = mDevice.GetInterface();
  const auto process = GetCalibrationProcess();
  process->Start();
  if (!Contained(__func__, [&] { return driver.StartCalibrationProcess(mDevice, process); }))
    return;
  EnterRunState(CALIBRATING);
  Grant();

  std::shared_ptr<CalibrationStep> lastRun;
  while (Pause(0)) {
    reader.UpdateMonitoredAttributes();
    RunCalibrationStep(process, lastRun);
    // Its answer can be ignored, since the loop's condition asks again.
    Pause(kCalibratingPause);
  }

  const bool save = process->GetSaveOnStop();
  const bool stopped =
      Contained(__func__, [&] { return driver.StopCalibrationProcess(mDevice, process, save); });
  MutexLock lock(mMutex);
  // Set before ReturnToIdle answers the stop, so who waited for that finds it in place.
  mCurrent->saveFailed = save && !stopped;
}

// Runs the current step once, if it was requested or has been executed before. An executed step is
// thus repeated each round until its state or the current step changes.
void DeviceRunner::RunCalibrationStep(const std::shared_ptr<CalibrationProcess>& process,
                                      std::shared_ptr<CalibrationStep>& lastRun) {
  const auto step = process->GetCurrentStep();
  if (!step) return;
  const bool isRequested = step->MoveState({STEP_START_REQUESTED}, STEP_EXECUTING);
  if (!isRequested && !step->MoveState({STEP_EXECUTED}, STEP_EXECUTING)) return;

  // The device goes on to its next step after each run, even after one whose answer was lost.
  DeviceInterface& driver = mDevice.GetInterface();
  const auto restart = [&] { return driver.RestartCalibrationStep(mDevice, process, step); };
  // The first run of a step needs no restart, because lastRun is still another step or null.
  // Running the same step again does.
  const bool isReady = lastRun != step || Contained(__func__, restart);
  if (isReady) lastRun = step;
  const auto execute = [&] { return driver.ExecuteCalibrationStep(mDevice, process, step); };
  const bool executed = isReady && Contained(__func__, execute);
  if (!isReady && isRequested) step->SetResultValue(0, false);

  MutexLock lock(mMutex);
  // A failed execution goes back to STEP_START_REQUESTED and is tried again next round. If the
  // restart fails, a requested run does the same, while a repetition stays STEP_EXECUTED.
  const bool isDone = executed || (!isReady && !isRequested);
  // Moves only from STEP_EXECUTING, so a state that was set during the run is kept.
  step->MoveState({STEP_EXECUTING}, isDone ? STEP_EXECUTED : STEP_START_REQUESTED);
  ++mStepRuns;
  mChanged.NotifyAll();
}

// ---- logging on the device

// A finite run is logged once the device has been disconnected.
bool DeviceRunner::IsLogging() const {
  return mDevice.GetOfflineLoggingStatus() == OfflineLoggingStatus::WAITING ||
         mDevice.GetFiniteCollectionStatus() == FiniteCollectionStatus::FINITE_REMOTE_LOGGING;
}

void DeviceRunner::RunConnected_REMOTE_CHECK(DeviceReader& reader) {
  EnterRunState(REMOTE_CHECK);
  mDevice.Unlock();
  Grant();
  Log("Entered REMOTE_CHECK state, offline status is 0x%x",
      static_cast<unsigned>(mDevice.GetOfflineLoggingStatus()));
  if (IsLogging()) {
    MutexLock lock(mMutex);
    RefuseAll();  // what was asked for meanwhile would disturb the run
    // Set before the mutex is released, so that no live readouts are set up while the sensors are
    // attached.
    SetCollectionState(STARTING);
    lock.Unlock();
    reader.AttachBuiltInSensors();
    lock.Lock();
    if (IsConnected()) {
      // Set again because it may have changed while the mutex was free; Grant turns only STARTING
      // into COLLECTING.
      SetCollectionState(STARTING);
      Raise(REMOTE_MEASURING);
    }
  }
  mDevice.Lock();
  Log("Leaving REMOTE_CHECK state");
}

void DeviceRunner::RunConnected_REMOTE_MEASURING() {
  // A run that the device is already logging is joined, not started a second time.
  if (!IsLogging() && !Contained(__func__, [this] { return mDevice.StartInterfaceCollection(); }))
    return;
  EnterRunState(REMOTE_MEASURING);
  Grant();

  Log("Entered REMOTE_MEASURING state");
  // On a disconnect the loop ends without stopping the run, which goes on in the device. Otherwise
  // a stop that fails leads back to following it.
  while (FollowRemoteLogging() &&
         !Contained(__func__, [this] { return mDevice.StopInterfaceCollection(); })) {
    // It logs on, and nobody is kept waiting for the end of that.
    MutexLock lock(mMutex);
    // Taken out of mStop, so that FollowRemoteLogging waits again and ReturnToIdle doesn't answer
    // true later.
    if (const RequestPtr stop = std::exchange(mStop, nullptr)) stop->answer = false;
    mResting = false;
    RefuseAll();
    mChanged.NotifyAll();
  }
  Log("Leaving REMOTE_MEASURING state");
}

// True when the run has ended or is to be stopped; false on a disconnect, which it outlasts.
bool DeviceRunner::FollowRemoteLogging() {
  Deadline nextQuestion = Deadline::In(kLogStatusPeriod);
  MutexLock lock(mMutex);
  do {
    const Deadline nextLook = Deadline::In(kRemoteLoggingPause);
    // Wakeups for other changes go back to waiting until the next look is due.
    while (IsConnected() && !mStop && mChanged.WaitUntil(lock, nextLook)) {
    }
    const bool logsOffline = mDevice.GetOfflineLoggingStatus() == OfflineLoggingStatus::WAITING;
    // Goes on to the loop's condition, so a stop still ends the loop there.
    if (mStop || !logsOffline || !nextQuestion.HasPassed()) continue;
    lock.Unlock();
    Contained(__func__, [this] { mDevice.FetchOfflineCollectionStatus(); });
    // Counted from the end of the question, so a slow answer isn't followed at once by the next
    // one.
    nextQuestion = Deadline::In(kLogStatusPeriod);
    lock.Lock();
  } while (IsConnected() && !mStop && IsLogging());
  return mStop || IsConnected();
}

}  // namespace qor
