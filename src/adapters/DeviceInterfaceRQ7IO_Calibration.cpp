/*
 * Discovers the calibration sequences a device offers, runs them for the client, and stores or
 * drops their outcome. The device keeps its own place in a sequence: a run request names no step,
 * it just makes the device carry out the next command. The code therefore tracks whether the
 * device has moved on, and uses that to decide if a step has to be restarted. A calibration that
 * is to be saved is run to its end, kept, committed to storage and then adopted by the sensors, in
 * that order.
 */
#include <cinttypes>
#include <optional>

#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/adapters/DeviceRQ7IO.h"
#include "src/devices/CalibrationProcess.h"
#include "src/devices/CalibrationStep.h"
#include "src/devices/DeviceChild.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/platform/TimeZone.h"
#include "src/platform/Unicode.h"
#include "src/sdk_shared/GTextUtils.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

using RQ7IO_wire::BytesOf;

// Handed to each blocking start step as its duration.
constexpr double kBlockingStartSeconds = 60;
constexpr double kLongestFinishSeconds = 120;

std::tm LocalDate(int64_t seconds) {
  const std::optional<ZonedTime> time = ToZonedTime(seconds);
  // A time that can't be converted falls back to the date of second 0, and if that fails too, to
  // empty fields.
  return time ? time->fields : ToZonedTime(0).value_or(ZonedTime()).fields;
}

// Only writes to the trace; the limits that hold for the input are set in MakeStep.
void TraceInputPrompt(const DeviceInterface& driver, const RQ7IOStepInfo& info, const char* unit) {
  const double value = info.value, lower = info.lower, upper = info.upper;
  // With tolerances, the limits are distances from the value: value 7, lower 0.5 and upper 1 read
  // as "between 6.5 and 8". With bounds they are printed as they are.
  const bool relative = info.inputKind == RQ7IOStepInfo::kValueWithTolerances;
  switch (info.inputKind) {
    case RQ7IOStepInfo::kValue:
      return driver.TraceLog("\t\t\tEnter an value for %g %s", value, unit);
    case RQ7IOStepInfo::kRange:
      return driver.TraceLog("\t\t\tEnter a value between %f %s and %f %s", lower, unit, upper,
                             unit);
    case RQ7IOStepInfo::kValueInBounds:
    case RQ7IOStepInfo::kValueWithTolerances:
      return driver.TraceLog("\t\t\tEnter a value for %g %s between %g %s and %g %s", value, unit,
                             relative ? value - lower : lower, unit,
                             relative ? value + upper : upper, unit);
    default:
      return driver.TraceLog("\t\t\tI don't know what you want man!");
  }
}

// Null for a type that is no step.
std::shared_ptr<CalibrationStep> MakeStep(const DeviceInterface& driver, int id,
                                          const RQ7IOStepInfo& info) {
  // Names and units come from the device as raw bytes, so they are made valid UTF-8 before the
  // client gets them.
  const std::string name = MakeValidUtf8(info.name.View()), unit = MakeValidUtf8(info.unit.View());
  const auto mask = static_cast<int>(info.commandValue);
  const Range range{info.lower, info.upper};
  switch (info.type) {
    case RQ7IOStepInfo::kInput: {
      TraceInputPrompt(driver, info, unit.c_str());
      auto step = std::make_shared<InputCalibrationStep>(id, name, mask, unit, range);
      step->SetInputValue(info.value);
      // Input and status steps get a restart code here, the other kinds don't.
      // RestartCalibrationStep sends this code as its action.
      step->SetRestartCode(RQ7IO_PROCEDURE_SEQUENCE_CONTROL_RESTART_INPUT);
      return step;
    }
    case RQ7IOStepInfo::kBlockingStart:
      return std::make_shared<BlockingStartCalibrationStep>(id, name, mask, kBlockingStartSeconds);
    case RQ7IOStepInfo::kBlockingStatus: {
      auto step = std::make_shared<BlockingStatusCalibrationStep>(id, name, mask);
      step->SetRestartCode(RQ7IO_PROCEDURE_SEQUENCE_CONTROL_RESTART_STATUS);
      return step;
    }
    case RQ7IOStepInfo::kBlockingResult:
      return std::make_shared<BlockingResultCalibrationStep>(id, name, mask);
    case RQ7IOStepInfo::kBlockingInput:
      return std::make_shared<BlockingInputCalibrationStep>(id, name, mask, unit, range);
    default:
      // Null isn't an error by itself: the caller then decides whether this is a command that
      // belongs to the step before it.
      return nullptr;
  }
}

// True means that the exchange succeeded. The status byte in the answer is traced but doesn't
// change the result.
bool ControlSequence(Device& anyDevice, const CalibrationProcess* process, uint8_t action) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device || !process) return false;
  const RQ7IOSequenceControl control{.sequence = static_cast<uint8_t>(process->GetId()),
                                     .action = action,
                                     .secondsSinceEpoch = Clock::WholeSecondsSinceEpoch()};
  // Both are preset, so the trace below has defined values to print when the exchange fails.
  uint8_t status = 0;
  uint32_t size = 0;
  const int result = device->Exchange(RQ7IO_CMD_ID_PROCEDURE_SEQUENCE_CONTROL, BytesOf(control),
                                      BytesOf(status), &size);
  device->GetInterface().TraceLog(
      "RQ7IO_Device_SendCmdAndGetResponse: %d (nRespBytes: %d response.status: %d)", result, size,
      status);
  return result == 0;
}

bool ControlStorage(DeviceRQ7IO& device, RQ7IOStorageControl::Action action) {
  const RQ7IOStorageControl control{.action = action};
  return device.Ask(RQ7IO_CMD_ID_PROCEDURE_STORAGE_CONTROL, BytesOf(control));
}

// The device runs its next command, whichever that is. On a failure the result's status is the
// reason.
bool RunNextCommand(DeviceRQ7IO& device, double input, RQ7IOStepResult& result) {
  // The wire format has single precision, so the input is narrowed here.
  const RQ7IO_wire::F32 payload = static_cast<float>(input);
  return device.Ask(RQ7IO_CMD_ID_PROCEDURE_STEP_RUN, BytesOf(payload), BytesOf(result));
}

std::string Describe(const RQ7IOStepResult& result) {
  // Copied into a string because the %s conversions need a terminated text.
  const std::string text(result.unit.View());
  const char* const unit = text.c_str();
  return sdk_shared::GTextUtils::Format(
      "Result: status=%s, status=%d, value=%g %s {%g %s - %g %s} {%g %s - %g %s}, noisePeek=%f "
      "noiseLimit=%f",
      result.status == RQ7IOStepResult::kPass ? "PASS" : "FAIL", result.status, result.value.Get(),
      unit, result.firstLow.Get(), unit, result.firstHigh.Get(), unit, result.secondLow.Get(), unit,
      result.secondHigh.Get(), unit, result.noisePeak.Get(), result.noiseLimit.Get());
}

// What the client is told, if this kind of result has anything for it.
std::optional<float> ValueOf(const RQ7IOStepResult& result) {
  switch (result.type) {
    case RQ7IOStepResult::kShareOfSecondRange:  // in ten-thousandths
      // With a second range from 2 to 6, a value of 3 lies a quarter of the way up and gives 2500.
      return (result.value - result.secondLow) * 10000 / (result.secondHigh - result.secondLow);
    case RQ7IOStepResult::kStatus:
    case RQ7IOStepResult::kResult:
      return result.value.Get();
    default:
      // Makes ExecuteCalibrationStep go on to the step's next command.
      return std::nullopt;
  }
}

}  // namespace

bool DeviceInterfaceRQ7IO::GetCalibrationInfo(DeviceRQ7IO& device) {
  constexpr uint8_t kPayload[] = {0};
  RQ7IOStorageInfo storage;
  if (!device.Ask(RQ7IO_CMD_ID_GET_PROCEDURE_STORAGE_INFO, kPayload, BytesOf(storage)))
    return false;
  TraceLog("Calibration Storage Info: \n\t\t Factory: %d User: %d Session: %d (%" PRId64 " %" PRId64
           " %" PRId64 ")",
           storage.factoryState, storage.userState, storage.inUse, storage.factoryTime.Get(),
           storage.userTime.Get(), storage.sessionTime.Get());
  // Converted ahead of the update, so the callback only has to assign.
  const std::tm factoryDate = LocalDate(storage.factoryTime),
                userDate = LocalDate(storage.userTime);
  device.UpdateInfo([&](DeviceInfo& info) {
    // Having a calibration and using it are told by separate fields, so a device can hold both
    // kinds while its session runs on one.
    info.hasFactoryCalibration = storage.factoryState == RQ7IOStorageInfo::kFactory;
    info.usingFactoryCalibration = storage.inUse == RQ7IOStorageInfo::kFactory;
    info.factoryCalibrationDate = factoryDate;
    info.hasUserCalibration = storage.userState == RQ7IOStorageInfo::kUser;
    info.usingUserCalibration = storage.inUse == RQ7IOStorageInfo::kUser;
    info.userCalibrationDate = userDate;
  });
  return true;
}

// The device tells that it has no more sequences by refusing the next.
void DeviceInterfaceRQ7IO::DiscoverCalibrationSteps(DeviceRQ7IO& device) {
  // The counter is an int because an 8-bit one would wrap from 255 to 0 and never pass the limit.
  // Only the copy that is sent is 8 bits wide.
  for (int id = 0; id <= UINT8_MAX && !device.IsLeaving(); ++id) {
    const auto index = static_cast<uint8_t>(id);
    RQ7IOSequenceInfo info;
    if (!device.Ask(RQ7IO_CMD_ID_GET_PROCEDURE_SEQUENCE_INFO, BytesOf(index), BytesOf(info)))
      return;
    // Sequences of other kinds are passed over but still use up an id, so the process ids can have
    // gaps.
    if (info.kind != RQ7IOSequenceInfo::kUserCalibration) continue;
    const auto process = device.AddCalibrationProcess(id, MakeValidUtf8(info.name.View()));
    if (!process) continue;
    // Starts out empty for each sequence, so a command can't be attached to a step of the sequence
    // before.
    std::shared_ptr<CalibrationStep> current;
    for (int step = 0; step < info.steps; ++step) {
      DiscoverCalibrationStepInfo(device, *process, step, current);
    }
    TraceLog("User Calibration %d: %s - %d steps", id, process->GetName().c_str(), info.steps);
    TraceLog("-------------------");
    for (const auto& step : process->GetSteps()) {
      TraceLog("\tStep %d: %s ", step->GetId(), step->GetName().c_str());
    }
  }
}

void DeviceInterfaceRQ7IO::DiscoverCalibrationStepInfo(DeviceRQ7IO& device,
                                                       CalibrationProcess& process, int index,
                                                       std::shared_ptr<CalibrationStep>& current) {
  const RQ7IOStepAddress address{static_cast<uint8_t>(process.GetId()),
                                 static_cast<uint8_t>(index)};
  RQ7IOStepInfo info;
  // The order of these branches matters. An entry that makes a step becomes the current one; a
  // type above the known ones is only logged; whatever remains is a command that is added to the
  // current step. If entry 0 is an input, entry 1 a plain command and entry 2 a blocking status,
  // the process gets two steps and entry 1 goes to the first.
  if (!device.Ask(RQ7IO_CMD_ID_GET_PROCEDURE_STEP_INFO, BytesOf(address), BytesOf(info))) {
    Log("Step Error %d: reading sequence [%d]", index, process.GetId());
  } else if (const auto step = MakeStep(*this, index, info)) {
    process.AddStep(current = step);
  } else if (info.type > RQ7IOStepInfo::kBlockingInput) {
    Log("Unknown step type");
  } else if (current) {
    current->AddStepCommand(index, MakeValidUtf8(info.name.View()),
                            static_cast<int>(info.commandValue));
  } else {
    Log("Error: We should have a current step to add this command to at this point.");
  }
}

bool DeviceInterfaceRQ7IO::StartCalibrationProcess(Device& device,
                                                   std::shared_ptr<CalibrationProcess> process) {
  // A sequence whose start wasn't confirmed is stopped again, and the caller is told that it
  // failed whether or not the stop gets through.
  if (ControlSequence(device, process.get(), RQ7IO_PROCEDURE_SEQUENCE_CONTROL_START)) return true;
  // Perhaps only the answer was lost, and the device waits for the first step.
  ControlSequence(device, process.get(), RQ7IO_PROCEDURE_SEQUENCE_CONTROL_STOP);
  return false;
}

bool DeviceInterfaceRQ7IO::ExecuteCalibrationStep(Device& anyDevice,
                                                  std::shared_ptr<CalibrationProcess> process,
                                                  std::shared_ptr<CalibrationStep> step) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  const auto* const inputStep = dynamic_cast<InputCalibrationStep*>(step.get());
  // Sent with each command of the step; a step that takes no input sends 0.
  const double input = inputStep ? inputStep->GetInputValue() : 0.0;
  std::optional<RQ7IOStepResult> result;
  // Once set it stays set for the rest of this step, even if later commands are refused.
  bool hasGoneOn = false;  // perhaps only an answer was lost
  // Without an open device the list is empty, so the code falls through to the failed result at
  // the end.
  for (const StepCommand& command : device ? step->GetCommands() : std::vector<StepCommand>()) {
    TraceLog("Running Calibration: %d Step: %d Value: %f", process->GetId(), command.code, 0.0);
    // Each command gets a fresh result, so nothing of the previous answer can be taken for the new
    // one. The code in the trace isn't sent; the device picks the command itself.
    const bool isRun = RunNextCommand(*device, input, result.emplace());
    hasGoneOn |= isRun || result->status == RQ7IO_STATUS_NOT_COMPLETED;
    // RestartCalibrationStep relies on this: while it is true, the device hasn't left the
    // beginning of the step.
    device->SetIsAtStep(!hasGoneOn);
    if (!isRun) {
      // A failed command leaves no result, but the loop still tries the next one. Whether the step
      // succeeds is therefore decided by the last command that ran.
      result.reset();
      continue;
    }
    TraceLog("Calibration: %d Step: %d (Type: %d) %s", process->GetId(), command.code, result->type,
             Describe(*result).c_str());
    if (const std::optional<float> value = ValueOf(*result)) {
      TraceLog("Real Result Value: %g %s  rsr: %g", result->value.Get(),
               std::string(result->unit.View()).c_str(), *value);
      // The first result with a value for the client ends the step, and its remaining commands
      // aren't run. A value that didn't pass is still delivered, marked as failed, and the method
      // returns true because the step did run.
      step->SetResultValue(*value, result->status == RQ7IOStepResult::kPass);
      return true;
    }
  }
  // If the last command succeeded but had nothing to tell, the step's result is left as it is and
  // the method still returns true. With no result at all, the step is marked as failed with a
  // value of 0.
  if (!result) step->SetResultValue(0.0, false);
  return result.has_value();
}

bool DeviceInterfaceRQ7IO::RestartCalibrationStep(Device& device,
                                                  std::shared_ptr<CalibrationProcess> process,
                                                  std::shared_ptr<CalibrationStep> step) {
  const DeviceRQ7IO* const newer = DeviceRQ7IO::IfOpen(device);
  // The device still stands at the step, so there is nothing to send and the step can simply be
  // run again.
  if (newer && newer->IsAtStep()) return true;
  // A code of 0 means that this kind of step can't be restarted.
  const auto action = static_cast<uint8_t>(step->GetRestartCode());
  return action != 0 && ControlSequence(device, process.get(), action);
}

bool DeviceInterfaceRQ7IO::CalibrationTurnCrank(DeviceRQ7IO& device) {
  // The deadline is looked at between commands and doesn't interrupt one, so the last command may
  // end after it.
  const auto deadline = Deadline::In(kLongestFinishSeconds);
  while (!deadline.HasPassed()) {
    RQ7IOStepResult result;
    // Goes on after a success and also while the device answers that a command isn't completed.
    // Any other refusal is taken as the end of the sequence.
    if (RunNextCommand(device, 0.0, result)) {
      TraceLog("Calibration: Step Type: %d %s", result.type, Describe(result).c_str());
    } else if (result.status != RQ7IO_STATUS_NOT_COMPLETED) {
      return true;  // it has no more steps
    }
  }
  return false;
}

bool DeviceInterfaceRQ7IO::StopCalibrationProcess(Device& anyDevice,
                                                  std::shared_ptr<CalibrationProcess> process,
                                                  bool save) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) return false;
  // The rest of the sequence is run only if the result is to be saved. If that doesn't end in
  // time, the sequence is stopped without keeping it, and the method returns false even when the
  // stop succeeds. Without saving, a successful stop is all that is asked for.
  if (!save || !CalibrationTurnCrank(*device)) {
    return ControlSequence(*device, process.get(), RQ7IO_PROCEDURE_SEQUENCE_CONTROL_STOP) && !save;
  }
  // The result has to be kept before it can be committed, so the commit isn't sent when the first
  // request fails. The sensors on this side change only after both have succeeded.
  if (!ControlSequence(*device, process.get(), RQ7IO_PROCEDURE_SEQUENCE_CONTROL_STOP_AND_KEEP) ||
      !ControlStorage(*device, RQ7IOStorageControl::kCommit)) {
    return false;
  }
  AdoptStoredCalibration(*device);
  return true;
}

bool DeviceInterfaceRQ7IO::ResetFactoryCalibration(Device& anyDevice) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  // The reset takes two requests in this order; the second isn't sent if the first fails, and
  // nothing is adopted unless both succeed.
  if (!device || !ControlStorage(*device, RQ7IOStorageControl::kBeginFactoryReset) ||
      !ControlStorage(*device, RQ7IOStorageControl::kFinishFactoryReset)) {
    return false;
  }
  AdoptStoredCalibration(*device);
  return true;
}

// What the user had corrected on this side was meant for the calibration before, but not the sign,
// which says how the sensor is held.
void DeviceInterfaceRQ7IO::AdoptStoredCalibration(DeviceRQ7IO& device) {
  // Its result isn't needed: the sensors are restored even if the storage information can't be
  // read.
  GetCalibrationInfo(device);
  for (const DeviceChild* channel : device.GetChildren()) {
    const auto sensor = channel->GetSensor();
    if (!sensor) continue;
    // Read before the restore, which may change the sign; the comparison below puts it back only
    // if it did.
    const bool isReversed = sensor->GetReversed();
    sensor->RestoreCalibration();
    if (sensor->GetReversed() != isReversed) sensor->SetReverse();
    // Announced last, so that listeners find the sensor with its sign already settled.
    SensorWorld::Instance()->OnSensorCalibrationChanged(sensor);
  }
}

}  // namespace qor
