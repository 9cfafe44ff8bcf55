/*
 * Keeps the ordered steps of a calibration and the id of the current one. Start resets the steps
 * and picks the first, GotToNextStep walks on until no step is current, and only then does Stop
 * accept the wish to save. Methods work on a copy of the list, so the lock is not held while they
 * call into steps.
 */
#include "src/devices/CalibrationProcess.h"

#include <algorithm>
#include <utility>

#include "src/devices/CalibrationStep.h"

namespace qor {

CalibrationProcess::CalibrationProcess(std::weak_ptr<Device> device, int id, std::string name)
    : mDevice(std::move(device)), mId(id), mName(std::move(name)) {}

void CalibrationProcess::AddStep(std::shared_ptr<CalibrationStep> step) {
  // The step learns its process before it joins the list, so whoever finds it there can already
  // reach the process.
  step->mProcess.Set(shared_from_this());
  MutexLock lock(mMutex);
  mSteps.push_back(std::move(step));
}

CalibrationProcess::Steps CalibrationProcess::GetSteps() const {
  MutexLock lock(mMutex);
  return mSteps;
}

std::shared_ptr<CalibrationStep> CalibrationProcess::GetStep(int id) const {
  const Steps steps = GetSteps();
  const auto found = std::ranges::find(steps, id, &CalibrationStep::GetId);
  return found != steps.end() ? *found : nullptr;
}

bool CalibrationProcess::IsFirstStep(const std::shared_ptr<CalibrationStep>& step) const {
  const Steps steps = GetSteps();
  return !steps.empty() && steps.front() == step;
}

bool CalibrationProcess::IsLastStep(const std::shared_ptr<CalibrationStep>& step) const {
  const Steps steps = GetSteps();
  return !steps.empty() && steps.back() == step;
}

void CalibrationProcess::Start() {
  const Steps steps = GetSteps();
  mSaveOnStop = false;
  for (const auto& step : steps) step->mStepState = CalibrationStepState::STEP_IDLE;
  mCurrentStepId = steps.empty() ? kNoStep : steps.front()->GetId();
}

void CalibrationProcess::GotToNextStep() {
  const Steps steps = GetSteps();
  // With steps 1, 2 and 3, 2 leads to 3, and 3 to kNoStep. When no step is current the search
  // finds nothing, and it stays that way.
  auto next = std::ranges::find(steps, GetCurrentStepId(), &CalibrationStep::GetId);
  if (next != steps.end()) ++next;
  mCurrentStepId = next != steps.end() ? (*next)->GetId() : kNoStep;
}

bool CalibrationProcess::Stop(bool save) {
  if (mCurrentStepId != kNoStep) return false;
  mSaveOnStop = save;
  return true;
}

bool CalibrationProcess::AppliesTo(uint32_t channelMask) const {
  // A single command must cover the whole mask: for channels 0b0101 a command with 0b0111 will do,
  // but two with 0b0001 and 0b0100 won't.
  for (const auto& step : GetSteps())
    for (const StepCommand& command : step->GetCommands())
      if ((channelMask & ~static_cast<uint32_t>(command.mask)) == 0) return true;
  return false;
}

pp::VarDictionary CalibrationProcess::GetDictionary() const {
  pp::VarArray steps;
  for (const auto& step : GetSteps()) steps.Append(step->GetDictionary());
  return pp::VarDictionary({{"id", mId}, {"description", mName}, {"steps", steps}});
}

}  // namespace qor
