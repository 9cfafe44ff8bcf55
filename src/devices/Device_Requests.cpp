// What a device is asked to do. The runner decides what fits its state.

#include <algorithm>
#include <cmath>

#include "src/devices/CalibrationProcess.h"
#include "src/devices/CalibrationStep.h"
#include "src/devices/Contained.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceInterface.h"
#include "src/devices/DeviceRunner.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

using enum CalibrationStepState;

// Five seconds as a rule. A run without the device would lack its measurements, and a lost answer
// keeps a query for some seconds.
constexpr int kTimeoutsBeforeRun = 20;

// A step of another kind takes no input and is left alone. So is a null step, as dynamic_cast
// turns null into null; UpdateCalibrationStep relies on that for a step ID that isn't found.
void SetInput(CalibrationStep* step, double input) {
  if (auto* inputStep = dynamic_cast<InputCalibrationStep*>(step)) inputStep->SetInputValue(input);
}

bool IsCurrent(const CalibrationProcess& process, int stepId) {
  // Read once, so that the logged number is the one that was compared. If step 3 is asked for
  // while the process is at step 2, the result is false and both numbers are logged.
  const int current = process.GetCurrentStepId();
  if (current != stepId)
    Log("Error: Calbiration Steps called out of order wanted to do %d but was on %d", stepId,
        current);
  return current == stepId;
}

}  // namespace

// ---- connection

DeviceState Device::GetState() const {
  return mRunner->GetState();
}

DeviceRunState Device::GetRunState() const {
  return mRunner->GetRunState();
}

DeviceCollectionState Device::GetCollectionState() const {
  return mRunner->GetCollectionState();
}

bool Device::Connect(bool wait) {
  // Cleared before the attempt, so that an error found afterwards doesn't stem from an earlier
  // one.
  mError = DeviceError::NONE;
  return mRunner->Connect(wait);
}

bool Device::BeginConnecting(std::function<void()> whenDone) {
  // A device that is already connected or on its way keeps its error, because this call doesn't
  // begin a new attempt for it.
  if (GetState() == DeviceState::DISCONNECTED) mError = DeviceError::NONE;
  return mRunner->BeginConnecting(std::move(whenDone));
}

// The argument is ignored: true and false lead to the same call.
bool Device::Disconnect(bool) {
  return mRunner->Disconnect();
}

bool Device::BeginDisconnecting(std::function<void()> whenDone) {
  // False means that the device was reported as disconnected, so the caller has nothing to wait
  // for.
  return mRunner->BeginDisconnecting(std::move(whenDone)) != DeviceState::DISCONNECTED;
}

bool Device::Reconnect() {
  return Disconnect(true) && Connect(true);
}

uint32_t Device::GetSourceId() const {
  return mRunner->GetSourceId();
}

void Device::SetSourceId(uint32_t sourceId) {
  mRunner->SetSourceId(sourceId);
  // The runner has the new id before the sensor world hears of it, so GetSourceId already agrees
  // with the announcement. An id of 0 is stored but not announced.
  if (sourceId != 0) SensorWorld::Instance()->OnSourceIdChanged(*this);
}

uint32_t Device::WaitForSourceId() const {
  return mRunner->WaitForSourceId();
}

// ---- having the device to oneself

bool Device::StartConfiguring(int timeouts) {
  return mRunner->OpenSection(timeouts);
}

bool Device::StopConfiguring() {
  return mRunner->CloseSection();
}

void Device::SetLockTimeoutMs(int milliseconds) {
  // This also scales the waits that are counted in timeouts: the 20 of kTimeoutsBeforeRun make
  // five seconds at 250 ms each, and ten at 500 ms.
  mRunner->SetLockTimeoutMs(milliseconds);
}

bool Device::Lock() {
  // __func__ is evaluated outside the lambda, where it is "Lock"; inside, it would name the
  // lambda's call operator.
  return Contained(__func__, [this] { return mInterface.LockDevice(*this); });
}

bool Device::Unlock() {
  return Contained(__func__, [this] { return mInterface.UnlockDevice(*this); });
}

bool Device::SavePreferences() {
  // The section tests false if the device couldn't be had, and the driver isn't called then. It is
  // a named local so that it lasts until the driver's call has returned.
  const ConfiguringSection section(*this);
  return section && mInterface.SavePreferences(*this);
}

bool Device::Identify() {
  const ConfiguringSection section(*this);
  return section && mInterface.Identify(*this);
}

bool Device::CanIdentify() {
  return mInterface.CanIdentify(*this);
}

bool Device::WriteDeviceAttributeValues(const std::vector<std::pair<int, double>>& values,
                                        bool force) {
  const ConfiguringSection section(*this);
  if (!section) return false;
  bool ok = true;
  // A failed write doesn't keep the later ones from being tried, as &= doesn't short-circuit. The
  // result is true only if each write succeeded, which includes an empty list.
  for (auto [id, value] : values)
    ok &= mInterface.WriteDeviceAttributeValue(*this, GetAttributeForId(id), value, force);
  return ok;
}

// ---- querying

bool Device::StartQuerying(bool wait) {
  return mRunner->StartFromIdle(DeviceRunState::QUERYING, wait);
}

bool Device::StopQuerying(bool wait) {
  return mRunner->StopQuerying(wait);
}

bool Device::StopEverything(bool wait) {
  return mRunner->StopEverything(wait);
}

void Device::SetLiveReadoutRate(double seconds) {
  // NaN, infinity, zero and negative rates are dropped: the old rate stays and the query isn't
  // disturbed. A valid rate is stored before Requery, so that the renewed query finds it.
  if (!std::isfinite(seconds) || seconds <= 0) return;
  mLiveReadoutRate = seconds;
  mRunner->Requery();
}

void Device::SetLiveReadoutRefreshRate(int milliseconds) {
  // Out of range values are moved to the nearest bound: 10 becomes 50 and 1000 becomes 500.
  mLiveReadoutRefreshRate = std::clamp(milliseconds, 50, 500);
}

// ---- collecting

bool Device::ReadyForCollection() const {
  const auto sensors = GetSensors();
  // The last sensor stands for them all. The check for emptiness must come first, because back()
  // of an empty vector is undefined.
  return !sensors.empty() && !sensors.back()->IsCollecting();
}

bool Device::PrepareForCollection(const CollectionParams& params) {
  // Reset before the early return, so that a refusal of an earlier run isn't taken for one of this
  // run.
  mHasRefusedRun = false;
  // Once BeginPreparation has succeeded there must be no further early return: the failures below,
  // too, have to reach EndPreparation.
  if (!ReadyForCollection() || !mRunner->BeginPreparation()) return false;
  const ConfiguringSection section(*this, kTimeoutsBeforeRun);
  // The driver's PrepareCollection isn't handed the parameters, so they must be in the runner
  // before it is called.
  if (section) mRunner->SetCollectionParams(params);
  const bool prepared =
      section && Contained(__func__, [this] { return PrepareInterfaceForCollection(); });
  // A refusal is a failed preparation of a device that still answers, as opposed to one that was
  // lost. The driver is asked last, and just after a failure, so a successful preparation costs no
  // extra exchange.
  mHasRefusedRun = section && !prepared && !IsReservedForLoggedRun() &&
                   Contained(__func__, [this] { return mInterface.IsAnswering(*this); });
  // Settled inside the section: the query that follows it must know whether to show live readings.
  return mRunner->EndPreparation(prepared);
}

void Device::CancelPreparation() {
  mRunner->CancelPreparation();
}

CollectionParams Device::GetCollectionParams() const {
  return mRunner->GetCollectionParams();
}

bool Device::StartCollection(bool wait) {
  return mRunner->StartMeasuring(GetSensors(), wait);
}

bool Device::StopCollection() {
  const bool stopped = mRunner->StopMeasuring();
  CancelPreparation();
  // Done even if the runner couldn't stop. A flag left on the last sensor would make
  // ReadyForCollection refuse the next run.
  for (const auto& sensor : GetSensors()) sensor->SetCollecting(false);
  return stopped;
}

bool Device::IsCollecting(bool wait) {
  return mRunner->IsCollecting(wait);
}

bool Device::PrepareInterfaceForCollection() {
  // The channels are prepared after the driver has succeeded, and the first one that fails ends
  // the preparation.
  return mInterface.PrepareCollection(*this) &&
         std::ranges::all_of(GetChildren(), &DeviceChild::PrepareForCollection);
}

bool Device::StartInterfaceCollection() {
  return mInterface.StartCollection(*this);
}

bool Device::StopInterfaceCollection() {
  // The driver stops before its channels are cleaned up, and they are cleaned up even if it fails
  // to stop.
  const bool stopped = mInterface.StopCollection(*this);
  for (DeviceChild* channel : GetChildren()) channel->CleanUpCollection();
  return stopped;
}

bool Device::CheckQuitWaitingForData() const {
  return !mRunner->Pause(0);
}

bool Device::WaitForQuitWaitingForData(uint32_t timeoutMs) const {
  // A timeout of 0 means waiting without a limit, not returning at once; CheckQuitWaitingForData
  // is there for that. Otherwise milliseconds become seconds: 250 gives 0.25, which an integer
  // division would cut to 0.
  return !mRunner->Pause(timeoutMs == 0 ? INFINITY : timeoutMs / 1000.0);
}

// ---- logging on the device

bool Device::CanLog(const CollectionParams& params) {
  const ConfiguringSection section(*this, kTimeoutsBeforeRun);
  return section && Contained(__func__, [&] { return mInterface.CanLog(*this, params); });
}

bool Device::StartRemoteMeasuring(bool wait) {
  // If the runner's call hangs, the log ends with this line and lacks the one after the call.
  Log("%s, %d", __func__, __LINE__);
  const bool started = mRunner->StartRemoteMeasuring(wait);
  Log("%s, %d", __func__, __LINE__);
  return started;
}

bool Device::StopRemoteMeasuring(bool wait) {
  Log("%s, %d", __func__, __LINE__);
  const bool stopped = mRunner->Stop(DeviceRunState::REMOTE_MEASURING, wait);
  Log("%s, %d", __func__, __LINE__);
  return stopped;
}

bool Device::StartRemoteRetrieval(bool wait) {
  return mRunner->StartFromIdle(DeviceRunState::REMOTE_RETRIEVAL, wait);
}

bool Device::StopRemoteRetrieval(bool wait) {
  return mRunner->Stop(DeviceRunState::REMOTE_RETRIEVAL, wait);
}

bool Device::StartRemoteCheck(bool wait) {
  return mRunner->StartFromIdle(DeviceRunState::REMOTE_CHECK, wait);
}

bool Device::StopRemoteCheck(bool wait) {
  return mRunner->Stop(DeviceRunState::REMOTE_CHECK, wait);
}

// ---- calibration

bool Device::StartCalibrating(std::shared_ptr<CalibrationProcess> process) {
  return process && mRunner->StartCalibrating(std::move(process));
}

bool Device::StopCalibrating(bool save) {
  const auto process = mRunner->GetCalibrationProcess();
  // The process is stopped before the runner. When saving, success needs a complete process as
  // well, so saving without a process returns false; when discarding, only the runner's answer
  // counts.
  const bool isComplete = process && process->Stop(save);
  const bool stopped = mRunner->StopCalibrating();
  if (save) ReportInfoChanged();
  return stopped && (isComplete || !save);
}

bool Device::StartCalibrationStep(int processId, int stepId, double input) {
  const auto process = GetCalibrationProcess(processId);
  const auto step = process ? process->GetStep(stepId) : nullptr;
  if (!step) {
    Log("Error: StartCalibrationStep was called with a nonexistent step ID (%d) or process ID (%d)",
        stepId, processId);
    return false;
  }
  // The input is in place before the step is marked as requested, so whoever acts on the request
  // finds it there. It is also stored if the step then turns out not to be the current one.
  SetInput(step.get(), input);
  return IsCurrent(*process, stepId) &&
         step->MoveState({STEP_IDLE, STEP_STOPPED}, STEP_START_REQUESTED);
}

bool Device::UpdateCalibrationStep(int processId, int stepId, double input) {
  const auto process = GetCalibrationProcess(processId);
  if (process) SetInput(process->GetStep(stepId).get(), input);
  return process != nullptr;
}

bool Device::StopCalibrationStep(int processId, int stepId, bool advance) {
  const auto process = GetCalibrationProcess(processId);
  const auto step = process ? process->GetStep(stepId) : nullptr;
  if (!step || !IsCurrent(*process, stepId)) return false;
  if (!mRunner->StopStep(*step)) return false;
  // The process is fetched again from the runner, since the calibration may have ended while the
  // step was stopping. Then nothing is advanced, but the step still counts as stopped.
  if (const auto active = mRunner->GetCalibrationProcess(); active && advance)
    active->GotToNextStep();
  return true;
}

bool Device::ResetFactoryCalibration() {
  bool ok = false;
  // The section ends with this statement, so the report below goes out after the device has been
  // released, and also if the reset failed.
  if (const ConfiguringSection section{*this}) ok = mInterface.ResetFactoryCalibration(*this);
  ReportInfoChanged();
  return ok;
}

}  // namespace qor
