/*
 * Holds a step's commands, its state and its latest result. The state changes by compare and
 * exchange, so threads that compete for a step can't both make the same move out of a state. A
 * result is stored here first and then passed to SensorWorld, along with the device found through
 * the process.
 */
#include "src/devices/CalibrationStep.h"

#include <algorithm>
#include <utility>

#include "src/devices/CalibrationProcess.h"
#include "src/host/Logger.h"
#include "src/sensors/SensorWorld.h"

namespace qor {

CalibrationStep::CalibrationStep(int id, const std::string& name, int mask) : mId(id), mName(name) {
  AddStepCommand(id, name, mask);
}

pp::VarDictionary CalibrationStep::GetDictionary() const {
  return pp::VarDictionary({{"id", mId}, {"description", mName}, {"type", GetStepType()}});
}

void CalibrationStep::AddStepCommand(int code, const std::string& description, int mask) {
  Log("Add Command: %d, Desc: '%s', Mask: %d", code, description.c_str(), mask);
  MutexLock lock(mMutex);
  mCommands.push_back({code, description, mask});
}

std::vector<StepCommand> CalibrationStep::GetCommands() const {
  MutexLock lock(mMutex);
  return mCommands;
}

void CalibrationStep::SetResultValue(double value, bool success) {
  mResultValue = value;
  mResultSuccess = success;
  const auto process = GetProcess();
  // The process and the device are held weakly and may be gone; the result is then kept in the
  // step, but nobody is told.
  if (auto device = process ? process->GetDevice() : nullptr)
    SensorWorld::Instance()->CalibrationStepResult(std::move(device), shared_from_this());
}

bool CalibrationStep::MoveState(std::initializer_list<CalibrationStepState> from,
                                CalibrationStepState to) {
  CalibrationStepState state = mStepState;
  // A failed exchange loads the present state, which is then checked against the list again. If
  // another thread has moved the step from idle to stopped, a move from idle ends here with false.
  while (std::ranges::find(from, state) != from.end())
    if (mStepState.compare_exchange_weak(state, to)) return true;
  return false;
}

InputCalibrationStep::InputCalibrationStep(int id, const std::string& name, int mask,
                                           std::string units, Range range)
    : CalibrationStep(id, name, mask),
      mInputRange(range),
      mInputUnits(std::move(units)),
      mInputValue(range.min) {}

pp::VarDictionary InputCalibrationStep::GetDictionary() const {
  // Adds to the base entries, so clients find id, description and type in the same place for every
  // step.
  pp::VarDictionary dictionary = CalibrationStep::GetDictionary();
  dictionary.Set("inputValue", GetInputValue());
  dictionary.Set("inputUnits", mInputUnits);
  dictionary.Set("inputMin", mInputRange.min);
  dictionary.Set("inputMax", mInputRange.max);
  return dictionary;
}

}  // namespace qor
