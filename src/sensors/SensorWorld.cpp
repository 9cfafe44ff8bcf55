#include "src/sensors/SensorWorld.h"

#include "src/sensors/SensorWorldDelegate.h"

namespace qor {

SensorWorld* SensorWorld::Instance() {
  static SensorWorld* const world = new SensorWorld();
  return world;
}

bool SensorWorld::Init(const pp::VarDictionary&, const Drivers&) {
  return true;
}

void SensorWorld::Uninit() {
  mSensorAutoConnectDisabled = true;
  mSpectrumDataMode = SpectrumDataMode::kAbsorbance;
}

SensorWorld::AttachmentLock SensorWorld::LockAttachment() {
  MutexLock lock(mAttachmentMutex);
  while (mAttachmentLocked) mAttachmentReleased.Wait(lock);
  mAttachmentLocked = true;
  return AttachmentLock(this);
}

void SensorWorld::ReleaseAttachment() {
  MutexLock lock(mAttachmentMutex);
  mAttachmentLocked = false;
  mAttachmentReleased.NotifyOne();
}

void SensorWorld::SetDelegate(uint32_t experimentId,
                              const std::shared_ptr<SensorWorldDelegate>& delegate) {
  MutexLock lock(mMutex);
  if (delegate) {
    mDelegates[experimentId] = delegate;
  } else {
    mDelegates.erase(experimentId);
  }
}

std::shared_ptr<SensorWorldDelegate> SensorWorld::GetDelegate(uint32_t experimentId) const {
  MutexLock lock(mMutex);
  const auto found = mDelegates.find(experimentId);
  return found != mDelegates.end() ? found->second.lock() : nullptr;
}

void SensorWorld::OnConnected(Sensor&) {}

void SensorWorld::OnDisconnected(Sensor&) {}

std::function<void()> SensorWorld::RememberSensors() {
  return [] {};
}

void SensorWorld::PopulateExperiment(uint32_t) {}

bool SensorWorld::SetupDocument(uint32_t documentId) {
  return documentId != 0;
}

bool SensorWorld::LoadDocument(uint32_t documentId) {
  return documentId != 0;
}

bool SensorWorld::UpdateDocument(uint32_t) {
  return false;
}

void SensorWorld::UntagDevices(uint32_t) {}

void SensorWorld::SearchForDevices() {}

std::shared_ptr<Sensor> SensorWorld::GetSensorById(uint32_t) const {
  return nullptr;
}

void SensorWorld::SetSpectrumDataMode(SpectrumDataMode mode, bool) {
  mSpectrumDataMode = mode;
}

}  // namespace qor
