#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"
#include "src/sensors/SpectrumDataMode.h"

namespace qor {

class Sensor;
class SensorWorldDelegate;

// The owner of the device drivers and the sensors, one for the process. The module has no drivers
// yet, so there is nothing to find. Any thread, unless an operation says otherwise.
class SensorWorld {
 public:
  struct UnlockAttachment {
    void operator()(SensorWorld* world) const { world->ReleaseAttachment(); }
  };
  // While somebody has it, no sensor is attached or identified. It may be released by another
  // operation than the one that took it, and on another thread.
  using AttachmentLock = std::unique_ptr<SensorWorld, UnlockAttachment>;

  static SensorWorld* Instance();

  // Starts the drivers; false when one of them fails.
  bool Init(const pp::VarDictionary& sensorMap);

  // Disconnects all devices and stops the drivers. Harmless when nothing was started.
  void Uninit();

  // Waits until nobody else has the lock.
  [[nodiscard]] AttachmentLock LockAttachment() EXCLUDES(mAttachmentMutex);

  // ---- experiments

  // Each experiment has one observer, held weakly. None takes the experiment off the list.
  void SetDelegate(uint32_t experimentId, const std::shared_ptr<SensorWorldDelegate>& delegate)
      EXCLUDES(mDelegatesMutex);
  std::shared_ptr<SensorWorldDelegate> GetDelegate(uint32_t experimentId) const
      EXCLUDES(mDelegatesMutex);

  // Tells the experiment's observer of its devices again.
  void PopulateExperiment(uint32_t experimentId);

  // Enters the connected sensors into a new document. False for document 0. The caller has the
  // attachment lock.
  bool SetupDocument(uint32_t documentId);

  // Finds the sensors that a loaded document names among the connected ones. False for document 0.
  bool LoadDocument(uint32_t documentId);

  // Brings an older document's names of sensors up to date before it is saved. False when there was
  // nothing to do, or a sensor is missing.
  bool UpdateDocument(uint32_t documentId);

  // Takes the devices away from an experiment that closes.
  void UntagDevices(uint32_t experimentId);

  // ---- devices and sensors

  // Has every driver look for devices now.
  void SearchForDevices();
  // Null when no such sensor is connected.
  std::shared_ptr<Sensor> GetSensorById(uint32_t sensorId) const;

  // Whether sensors that are found stay unattached until the client asks for them.
  void SetSensorAutoConnectDisabled(bool disabled) { mSensorAutoConnectDisabled = disabled; }
  bool IsSensorAutoConnectDisabled() const { return mSensorAutoConnectDisabled; }

  // With `deferApply` spectrometers take the mode over when they are next set up.
  void SetSpectrumDataMode(SpectrumDataMode mode, bool deferApply);
  SpectrumDataMode GetSpectrumDataMode() const { return mSpectrumDataMode; }

 private:
  void ReleaseAttachment() EXCLUDES(mAttachmentMutex);

  Mutex mAttachmentMutex;
  Condition mAttachmentReleased;
  bool mAttachmentLocked GUARDED_BY(mAttachmentMutex) = false;

  mutable Mutex mDelegatesMutex;
  std::map<uint32_t, std::weak_ptr<SensorWorldDelegate>> mDelegates GUARDED_BY(mDelegatesMutex);

  std::atomic<bool> mSensorAutoConnectDisabled{true};
  std::atomic<SpectrumDataMode> mSpectrumDataMode{SpectrumDataMode::kAbsorbance};
};

}  // namespace qor
