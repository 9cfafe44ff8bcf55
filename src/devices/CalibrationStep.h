#pragma once

#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <memory>
#include <string>
#include <vector>

#include "src/host/DisplayFormat.h"
#include "src/host/Var.h"
#include "src/platform/DelegateSlot.h"
#include "src/platform/Mutex.h"

namespace qor {

class CalibrationProcess;

enum class CalibrationStepState : uint32_t {
  STEP_IDLE = 0,
  STEP_START_REQUESTED,  // the device's thread will execute it
  STEP_EXECUTING,
  STEP_EXECUTED,
  STEP_STOPPED,  // by the client
};

// One of the commands that a driver sends to the device for a step.
struct StepCommand {
  int code = 0;
  std::string description;
  int mask = 0;  // the channels that it calibrates
};

// One step of a calibration that a device runs itself. Its class tells the client how to present
// it. Always held by a shared pointer. Any thread.
class CalibrationStep : public std::enable_shared_from_this<CalibrationStep> {
 public:
  // The step's first command has the step's id and name.
  CalibrationStep(int id, const std::string& name, int mask);
  virtual ~CalibrationStep() = default;

  virtual std::string GetStepType() const = 0;
  virtual pp::VarDictionary GetDictionary() const;

  int GetId() const { return mId; }
  const std::string& GetName() const { return mName; }
  std::shared_ptr<CalibrationProcess> GetProcess() const { return mProcess.Lock(); }

  void AddStepCommand(int code, const std::string& description, int mask) EXCLUDES(mMutex);
  std::vector<StepCommand> GetCommands() const EXCLUDES(mMutex);

  // The driver's own note on how an executed step is run again.
  int GetRestartCode() const { return mRestartCode; }
  void SetRestartCode(int code) { mRestartCode = code; }

  // For the driver, while it executes the step. The client hears of each result.
  void SetResultValue(double value, bool success);
  double GetResultValue() const { return mResultValue; }
  bool GetResultSuccess() const { return mResultSuccess; }

  CalibrationStepState GetState() const { return mStepState; }
  // False, and no change, when the step is in none of the states `from`.
  bool MoveState(std::initializer_list<CalibrationStepState> from, CalibrationStepState to);

 private:
  friend class CalibrationProcess;

  const int mId;
  const std::string mName;
  DelegateSlot<CalibrationProcess> mProcess;
  std::atomic<CalibrationStepState> mStepState{CalibrationStepState::STEP_IDLE};
  std::atomic<double> mResultValue{std::numeric_limits<double>::quiet_NaN()};
  std::atomic<bool> mResultSuccess{false};
  std::atomic<int> mRestartCode{-1};

  mutable Mutex mMutex;
  std::vector<StepCommand> mCommands GUARDED_BY(mMutex);
};

// Asks the user for a number, which starts at the range's minimum.
class InputCalibrationStep : public CalibrationStep {
 public:
  InputCalibrationStep(int id, const std::string& name, int mask, std::string units, Range range);

  std::string GetStepType() const override { return "Input"; }
  pp::VarDictionary GetDictionary() const override;

  double GetInputValue() const { return mInputValue; }
  void SetInputValue(double value) { mInputValue = value; }

 private:
  const Range mInputRange;
  const std::string mInputUnits;
  std::atomic<double> mInputValue;
};

class BlockingInputCalibrationStep : public InputCalibrationStep {
 public:
  using InputCalibrationStep::InputCalibrationStep;
  std::string GetStepType() const override { return "BlockingInput"; }
};

class BlockingStartCalibrationStep : public CalibrationStep {
 public:
  BlockingStartCalibrationStep(int id, const std::string& name, int mask, double value)
      : CalibrationStep(id, name, mask), mStartValue(value) {}
  std::string GetStepType() const override { return "BlockingStart"; }
  double GetStartValue() const { return mStartValue; }

 private:
  const double mStartValue;
};

class BlockingStatusCalibrationStep : public CalibrationStep {
 public:
  using CalibrationStep::CalibrationStep;
  std::string GetStepType() const override { return "BlockingStatus"; }
};

class BlockingResultCalibrationStep : public CalibrationStep {
 public:
  using CalibrationStep::CalibrationStep;
  std::string GetStepType() const override { return "BlockingResult"; }
};

}  // namespace qor
