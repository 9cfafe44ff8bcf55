// What a device is and has. Device_Requests.cpp has what it does.

#include "src/devices/Device.h"

#include <algorithm>
#include <limits>

#include "src/devices/CalibrationProcess.h"
#include "src/devices/Contained.h"
#include "src/devices/DeviceAttribute.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceDelegate.h"
#include "src/devices/DeviceHost.h"
#include "src/devices/DeviceInterface.h"
#include "src/devices/DeviceRunner.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

// For SOFT the answer depends on the running application, not on the type alone.
bool IsChromatograph(DeviceType type) {
  return type == DeviceType::GC_USB || type == DeviceType::GC_BLE ||
         (type == DeviceType::SOFT && IsQZ());
}

// Answers the first match, or null. The caller gets its own share, so the item outlives a removal
// from the list.
template <class Item>
std::shared_ptr<Item> FindById(const std::vector<std::shared_ptr<Item>>& items, int id) {
  const auto found = std::ranges::find(items, id, &Item::GetId);
  return found != items.end() ? *found : nullptr;
}

}  // namespace

// weak_from_this().lock() gives null for a driver that no shared_ptr owns, where
// shared_from_this() would throw. Calls go through the reference in either case.
Device::Device(DeviceType type, const std::string& name, DeviceInterface& driver)
    : mLiveReadoutsEnabled(!IsChromatograph(type)),
      mType(type),
      mName(name),
      mInterface(driver),
      mInterfaceOwner(driver.weak_from_this().lock()),
      mRunner(std::make_unique<DeviceRunner>(*this)) {}

// Defined here, where DeviceChild is complete: destroying the unique_ptrs to the channels requires
// that.
Device::~Device() = default;

// ---- what it is

bool Device::IsGCDevice() const {
  return IsChromatograph(mType);
}

bool Device::IsCVSDevice() const {
  return mType == DeviceType::HXL_CVS_USB || mType == DeviceType::HXL_CVS_BLE;
}

bool Device::IsInstrumentDevice() const {
  return IsGCDevice() || IsCVSDevice() || mType == DeviceType::FEN_DIRECT_INSTRUMENT ||
         mType == DeviceType::FEN_DIRECT_INSTRUMENT_BLE;
}

DeviceInfo Device::GetInfo() const {
  MutexLock lock(mMutex);
  return mInfo;
}

// `change` runs with mMutex held, so it should be short and stay away from methods that lock it,
// such as GetInfo. Nobody is notified; that is left to the caller.
void Device::UpdateInfo(const std::function<void(DeviceInfo&)>& change) {
  MutexLock lock(mMutex);
  change(mInfo);
}

void Device::SetBattery(bool charging, int percent) {
  // Both values are exchanged before either is compared, so a change of both gives one report and
  // neither store is skipped. Repeating the same values reports nothing.
  const bool wasCharging = mCharging.exchange(charging);
  const int percentBefore = mBatteryPercent.exchange(percent);
  if (charging != wasCharging || percent != percentBefore) ReportInfoChanged();
}

void Device::SetRSSI(int rssi) {
  if (mRSSI.exchange(rssi) != rssi) ReportInfoChanged();
}

double Device::SensorMapVersion() const {
  // NaN equals nothing, not even itself, so callers have to test with std::isnan instead of
  // comparing.
  return std::numeric_limits<double>::quiet_NaN();
}

// ---- its place in the application

uint32_t Device::GetExperimentId() const {
  return DeviceHost::Get()->GetExperimentId();
}

void Device::SetDelegate(std::weak_ptr<DeviceDelegate> delegate) {
  // Asked before the move, which empties the pointer. A live delegate also resets the error, so
  // that the next one is reported to it.
  const bool hears = !delegate.expired();
  mDelegate.Set(std::move(delegate));
  if (hears) mError = DeviceError::NONE;
}

void Device::SetError(DeviceError error) {
  // Only the step from NONE to an error is reported. A second error replaces the stored one
  // silently, until NONE or a new delegate resets it.
  if (mError.exchange(error) != DeviceError::NONE || error == DeviceError::NONE) return;
  if (WouldLog()) Log("Device [" + mName + "] Error: " + toString(error));
  if (const auto delegate = mDelegate.Lock())
    Contained(__func__, [&] { delegate->OnDeviceError(*this, error); });
}

void Device::UnfreezeNotifications() {
  // Freezes nest: with two of them, the first call takes the count from 2 to 1 and returns, the
  // second takes it to 0 and reports.
  const int before = mNotificationFreezeCount--;
  if (before > 1) return;
  if (before < 0) {
    Log(LogLevel::kWarning, "%s, %d: error in freeze notifications accounting", __func__, __LINE__);
    mNotificationFreezeCount = 0;
  }
  Log(LogLevel::kNote, "%s, %d: calling DM::UpdateDevice()", __func__, __LINE__);
  ReportToHost();
}

// Nobody hears of a device that has lost its last owner. This way leads through the experiment that
// has the devices; the other one goes straight to the device manager, whose list so stays true
// while there is no experiment.
void Device::ReportInfoChanged() {
  if (auto self = weak_from_this().lock())
    SensorWorld::Instance()->OnDeviceInfoChanged(std::move(self));
}

void Device::ReportToHost() {
  if (const auto self = weak_from_this().lock())
    Contained("UpdateDevice", [&] { DeviceHost::Get()->UpdateDevice(self); });
}

void Device::ReportLoggingEnd() {
  if (const auto delegate = mDelegate.Lock())
    Contained(__func__, [&] { delegate->OnLoggingEnded(*this); });
}

void Device::ForgetConnection() {
  {
    // The lock ends with this block because DetachAllSensors takes mMutex again through
    // GetChildren.
    MutexLock lock(mMutex);
    mCalibrationProcesses.clear();
  }
  DetachAllSensors();
}

// ---- logging on the device

void Device::SetRetrievalProgressCallback(std::function<void(int)> callback) {
  MutexLock lock(mMutex);
  // Swapping leaves the old callback in the parameter, which is destroyed after the lock is
  // released, so its captures can't run code under mMutex.
  mRetrievalProgress.swap(callback);
}

void Device::ReportRetrievalProgress(int percent) const {
  MutexLock lock(mMutex);
  // The copy lets the callback run unlocked, so it may call back into the device, even to replace
  // itself. One replaced at this very moment can still be called once more.
  const auto callback = mRetrievalProgress;
  lock.Unlock();
  if (callback) callback(percent);
}

std::shared_ptr<DeviceNVMStorage> Device::GetNVMStorage() const {
  MutexLock lock(mMutex);
  return mNVMStorage;
}

void Device::SetNVMStorage(std::shared_ptr<DeviceNVMStorage> storage) {
  MutexLock lock(mMutex);
  mNVMStorage.swap(storage);
}

// ---- channels

std::vector<DeviceChild*> Device::GetChildren() const {
  // The pointers are plain, but they survive a ReplaceChild, which keeps the channels it takes
  // out.
  MutexLock lock(mMutex);
  std::vector<DeviceChild*> children(mChildren.size());
  std::ranges::transform(mChildren, children.begin(), &std::unique_ptr<DeviceChild>::get);
  return children;
}

DeviceChild* Device::FindChannel(int number) const {
  const auto channels = GetChildren();
  const auto found = std::ranges::find(channels, number, &DeviceChild::GetChannel);
  return found != channels.end() ? *found : nullptr;
}

std::vector<std::shared_ptr<Sensor>> Device::GetSensors() const {
  std::vector<std::shared_ptr<Sensor>> sensors;
  // Channels without a sensor are left out, so positions here don't match those of GetChildren.
  for (const DeviceChild* channel : GetChildren())
    if (auto sensor = channel->GetSensor()) sensors.push_back(std::move(sensor));
  return sensors;
}

void Device::AddChild(std::unique_ptr<DeviceChild> child) {
  MutexLock lock(mMutex);
  mChildren.push_back(std::move(child));
}

void Device::ReplaceChild(int index, std::unique_ptr<DeviceChild> child) {
  MutexLock lock(mMutex);
  // With a bad index the new channel is dropped and nothing changes. std::ssize is signed, which
  // keeps the comparison with an int honest.
  if (index < 0 || index >= std::ssize(mChildren)) return;
  // The device's thread may be at work on the old one.
  DeviceChild& old =
      *mRetiredChildren.emplace_back(std::exchange(mChildren[index], std::move(child)));
  // Retire runs without the mutex. `old` refers to the channel itself and not to its slot, so it
  // holds even if the list of retired ones grows meanwhile.
  lock.Unlock();
  old.Retire();
}

bool Device::ResetChannel(DeviceChild& child) {
  return mInterface.ResetChannel(child);
}

void Device::DetachAllSensors() {
  for (DeviceChild* channel : GetChildren()) {
    // Contained for each channel, so that an exception in one neither stops the rest nor keeps its
    // id from being reset.
    Contained(__func__, [&] { channel->DetachSensor(); });
    channel->SetSensorId(0);
  }
}

// Three answers: false for a disabled channel, true for a sensor in place, and nothing when the
// channel or its sensor isn't there yet.
std::optional<bool> Device::HasChildSensor(int channelNumber) const {
  const DeviceChild* const channel = FindChannel(channelNumber);
  if (channel && !channel->IsEnabled()) return false;
  return channel && channel->GetSensor() ? std::optional(true) : std::nullopt;
}

bool Device::WaitForChildSensor(int channelNumber) const {
  for (int look = 0; look <= 100; ++look) {
    const auto found = HasChildSensor(channelNumber);
    // True only for a definite false. An empty optional doesn't equal false and so goes on
    // waiting; `!found` would mix the two up.
    if (found == false) return false;
    Clock::Sleep(0.1);  // also for one that was found: a sensor is attached before it is announced
    if (found) return true;
  }
  // Reached after 101 looks, each followed by a pause, so the calling thread is blocked for all
  // that time.
  return false;
}

// ---- attributes

std::shared_ptr<DeviceAttribute> Device::AddDeviceAttribute(int id, AttributeType type,
                                                            const std::string& name) {
  MutexLock lock(mMutex);
  // An id that is already taken gives null, and the first attribute stays.
  if (FindById(mAttributes, id)) return nullptr;
  return mAttributes.emplace_back(
      std::make_shared<DeviceAttribute>(weak_from_this(), id, type, name));
}

std::vector<std::shared_ptr<DeviceAttribute>> Device::GetAttributes() const {
  MutexLock lock(mMutex);
  return mAttributes;
}

std::shared_ptr<DeviceAttribute> Device::GetAttributeForId(int id) const {
  return FindById(GetAttributes(), id);
}

bool Device::HasDeviceAttributes() const {
  // The test for empty is needed because all_of holds for an empty list, so a device without
  // attributes has no invalid ones either.
  return !GetAttributes().empty() && !HasInvalidDeviceAttributes();
}

bool Device::HasInvalidDeviceAttributes() const {
  return !std::ranges::all_of(GetAttributes(), &DeviceAttribute::IsValid);
}

// The driver is called without mMutex, on a copy of the list. Hosts hear of it only when the set
// as a whole becomes valid or stops being so, not when a single value changes.
bool Device::ReadAllDeviceAttributes() {
  const bool hadAll = HasDeviceAttributes();
  for (const auto& attribute : GetAttributes())
    mInterface.ReadDeviceAttributeValue(*this, attribute);
  if (HasDeviceAttributes() != hadAll) ReportInfoChanged();
  return true;
}

void Device::EnableMonitoredAttributes(const std::vector<int>& ids) {
  MutexLock lock(mMutex);
  // Replaces the earlier selection instead of adding to it; an empty list ends it.
  mMonitoredAttributeIds = ids;
}

std::vector<int> Device::GetMonitoredAttributes() const {
  MutexLock lock(mMutex);
  return mMonitoredAttributeIds;
}

// ---- calibration processes

std::shared_ptr<CalibrationProcess> Device::AddCalibrationProcess(int id, const std::string& name) {
  MutexLock lock(mMutex);
  return mCalibrationProcesses.emplace_back(
      std::make_shared<CalibrationProcess>(weak_from_this(), id, name));
}

std::vector<std::shared_ptr<CalibrationProcess>> Device::GetAllCalibrationProcesses() const {
  MutexLock lock(mMutex);
  return mCalibrationProcesses;
}

std::shared_ptr<CalibrationProcess> Device::GetCalibrationProcess(int id) const {
  return FindById(GetAllCalibrationProcesses(), id);
}

std::vector<std::shared_ptr<CalibrationProcess>> Device::GetCalibrationProcesses(
    const std::shared_ptr<Sensor>& sensor) const {
  const auto channel = sensor ? sensor->GetChannel() : nullptr;
  if (!channel) return {};
  // A copy, so the filter leaves the device's own list alone and AppliesTo runs without the lock.
  auto processes = GetAllCalibrationProcesses();
  std::erase_if(processes, [&](const auto& process) {
    return !process->AppliesTo(channel->GetChannelMask());
  });
  return processes;
}

}  // namespace qor
