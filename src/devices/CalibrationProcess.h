#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

class CalibrationStep;
class Device;

// A calibration procedure of a device: steps in a fixed order, through which the client walks. The
// driver builds it while it connects the device. Always held by a shared pointer. Any thread.
class CalibrationProcess : public std::enable_shared_from_this<CalibrationProcess> {
 public:
  using Steps = std::vector<std::shared_ptr<CalibrationStep>>;
  static constexpr int kNoStep = -1;

  // For Device::AddCalibrationProcess.
  CalibrationProcess(std::weak_ptr<Device> device, int id, std::string name);

  std::shared_ptr<Device> GetDevice() const { return mDevice.lock(); }
  int GetId() const { return mId; }
  const std::string& GetName() const { return mName; }

  void AddStep(std::shared_ptr<CalibrationStep> step) EXCLUDES(mMutex);
  Steps GetSteps() const EXCLUDES(mMutex);
  // The first step with the id, or null.
  std::shared_ptr<CalibrationStep> GetStep(int id) const;

  // Makes the first step the current one, and all steps idle.
  void Start();
  // After the last step there is no current one.
  void GotToNextStep();
  int GetCurrentStepId() const { return mCurrentStepId; }
  std::shared_ptr<CalibrationStep> GetCurrentStep() const { return GetStep(mCurrentStepId); }

  // Notes whether the new calibration is to be kept. False while a step is still current: a process
  // that ends early keeps nothing.
  bool Stop(bool save);
  bool GetSaveOnStop() const { return mSaveOnStop; }

  // Whether one of its commands calibrates all channels of the mask.
  bool AppliesTo(uint32_t channelMask) const;

  pp::VarDictionary GetDictionary() const;

  // ---- offered, but not called here

  bool IsFirstStep(const std::shared_ptr<CalibrationStep>& step) const;
  bool IsLastStep(const std::shared_ptr<CalibrationStep>& step) const;

 private:
  const std::weak_ptr<Device> mDevice;
  const int mId;
  const std::string mName;
  std::atomic<int> mCurrentStepId{kNoStep};
  std::atomic<bool> mSaveOnStop{false};

  mutable Mutex mMutex;
  Steps mSteps GUARDED_BY(mMutex);
};

}  // namespace qor
