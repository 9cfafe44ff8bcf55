/*
 * Manages one channel of a device: the sensor attached to it, the stored sensor settings, the
 * calibration record and the data logged remotely. The channel's lock covers only the swapping of
 * pointers and lists; sensor and driver calls run outside it. AttachSensor therefore checks again
 * after connecting, and a retired channel accepts no further sensor. Work on the calibration
 * record happens inside a configuring section of the device.
 */
#include "src/devices/DeviceChild.h"

#include <utility>

#include "src/devices/Contained.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceInterface.h"
#include "src/devices/RemoteLog.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorDDS.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

class ChannelLog final : public RemoteLog {
 public:
  // The pointer comes from Share, so a log that outlives its caller keeps the whole device alive,
  // and the channel with it.
  explicit ChannelLog(std::shared_ptr<DeviceChild> channel) : mChannel(std::move(channel)) {}

  std::vector<std::shared_ptr<Data>> GetRemoteData() const override {
    return mChannel->GetRemoteData();
  }
  void ClearRemoteData() override { mChannel->SetRemoteData({}); }
  std::string GetOrderCode() const override { return mChannel->GetDevice().GetOrderCode(); }
  std::string GetSerialNumber() const override { return mChannel->GetDevice().GetSerialNumber(); }
  // The start time belongs to the device, so the logs of all its channels give the same one.
  uint64_t GetLoggingStartTime() const override {
    return mChannel->GetDevice().GetOfflineStartTime();
  }

 private:
  const std::shared_ptr<DeviceChild> mChannel;
};

void LogNoSection(const char* operation, int line) {
  Log(LogLevel::kError, "%s, %d: failed to set device to configuring state", operation, line);
}

}  // namespace

DeviceChild::DeviceChild(Device& device, const std::string& name, int channel, int sensorNumber,
                         unsigned channelMask, bool autoId, bool enabled)
    : mDevice(device),
      mEnabled(enabled),
      mChannel(channel),
      mSensorNumber(sensorNumber),
      mChannelMask(channelMask),
      mAutoId(autoId),
      mName(name) {}

DeviceChild::~DeviceChild() {
  // Unlike DetachSensor, this disconnects the sensor without calling TearDown.
  if (const auto sensor = TakeSensor("DeviceChild:ReleaseSensor")) sensor->Disconnect();
}

// The result points to the channel but shares ownership of the device, which owns the channel. It
// is null once the device has no owner left.
std::shared_ptr<DeviceChild> DeviceChild::Share() {
  const auto device = mDevice.weak_from_this().lock();
  return device ? std::shared_ptr<DeviceChild>(device, this) : nullptr;
}

std::string DeviceChild::GetName() const {
  MutexLock lock(mMutex);
  return mName;
}

void DeviceChild::SetName(std::string name) {
  MutexLock lock(mMutex);
  mName = std::move(name);
}

void DeviceChild::SetChannelEnabled(bool enabled) {
  // The exchange returns the old value, so preferences are saved only on a real change, and once
  // when two threads set the same new value.
  if (mEnabled.exchange(enabled) != enabled) mDevice.SavePreferences();
}

uint32_t DeviceChild::GetSourceId() const {
  return mDevice.GetSourceId();
}

uint32_t DeviceChild::WaitForSourceId() const {
  return mDevice.WaitForSourceId();
}

// ---- its sensor

std::shared_ptr<Sensor> DeviceChild::GetSensor() const {
  MutexLock lock(mMutex);
  return mSensor;
}

bool DeviceChild::AttachSensor(std::shared_ptr<Sensor> sensor) {
  // The old sensor goes first, whatever becomes of the new one: a null argument or a failed Setup
  // leaves the channel empty.
  DetachSensor();
  if (!sensor || !Setup(sensor)) return false;
  {
    MutexLock lock(mMutex);
    // Checked under the same lock that stores the sensor. Retire sets the flag before it detaches,
    // so it either prevents the store or finds the sensor and removes it.
    if (mRetired) return false;
    mSensor = sensor;
  }
  sensor->Connect(this);
  // Connect ran without the lock, so the sensor may have been taken meanwhile. Success means that
  // the channel still holds this very sensor.
  if (GetSensor() == sensor) return true;
  // Another thread detached it before it knew its channel.
  if (sensor->IsAttachedTo(*this)) sensor->Disconnect();
  return false;
}

void DeviceChild::DetachSensor() {
  const auto sensor = TakeSensor("DeviceChild::DetachSensor");
  if (!sensor) return;
  // TearDown runs before the sensor is disconnected. It gets the sensor as an argument because the
  // channel has already let go of it.
  Contained(__func__, [&] { return TearDown(sensor); });
  sensor->Disconnect();
}

void DeviceChild::Retire() {
  {
    MutexLock lock(mMutex);
    mRetired = true;
  }
  DetachSensor();
}

// Empties the slot under the lock, so of several threads detaching at once just one gets the
// sensor and the others get null. A sensor attached elsewhere is logged but still returned.
std::shared_ptr<Sensor> DeviceChild::TakeSensor(const char* operation) {
  MutexLock lock(mMutex);
  auto sensor = std::exchange(mSensor, nullptr);
  lock.Unlock();
  if (sensor && !sensor->IsAttachedTo(*this))
    Log("%s - Attempting to remove sensor that doesn't belong to us", operation);
  return sensor;
}

std::shared_ptr<SensorInfo> DeviceChild::GetStoredSensorInfo() const {
  MutexLock lock(mMutex);
  return mSensorInfo;
}

void DeviceChild::SetSensorInfo(std::shared_ptr<SensorInfo> info) {
  MutexLock lock(mMutex);
  // After the swap the parameter holds the old settings, which are released only after the lock
  // is.
  mSensorInfo.swap(info);
}

std::vector<std::shared_ptr<const SensorInfo>> DeviceChild::GetSupportedSensors() const {
  auto entries = SensorWorld::Instance()->GetSensorMap();
  // Filters a local copy of the list, so the sensor world keeps its entries.
  std::erase_if(entries, [this](const auto& entry) {
    return !mDevice.GetInterface().IsSensorSupported(*this, entry);
  });
  return entries;
}

bool DeviceChild::GetLiveReadoutPref() const {
  // Such a sensor gets false whatever its stored settings say. For others the settings decide, and
  // without settings the answer is true.
  if (const auto sensor = GetSensor(); sensor && sensor->IsGCDevice()) return false;
  const auto info = GetStoredSensorInfo();
  return !info || info->liveReadouts;
}

// ---- the record in the sensor's own memory

std::unique_ptr<SensorDDS> DeviceChild::GetSensorDDS() const {
  return nullptr;
}

bool DeviceChild::SaveCalibrationToDDS(int page, bool makeActive,
                                       const std::vector<double>& coefficients) {
  if (page < 0 || page > 2) {
    Log(LogLevel::kError, "%s, %d: invalid page index %d", __func__, __LINE__, page);
    return false;
  }
  // Stays open until the method returns, so no other thread's section can come between reading the
  // record and writing it back.
  const ConfiguringSection section(mDevice);
  if (!section) {
    LogNoSection(__func__, __LINE__);
    return false;
  }
  const auto record = GetSensorDDS();
  if (!record) {
    Log(LogLevel::kError, "%s, %d: no record to save into", __func__, __LINE__);
    return false;
  }

  const int lastPage = record->GetNumCalibrations() - 1;
  Log("%s, %d: activeCalPage before update %d, max %d", __func__, __LINE__,
      record->GetActiveCalPage(), lastPage);
  // The record may hold fewer pages than the general limit allows: with two calibrations lastPage
  // is 1 and page 2 is refused; with none it is -1 and every page is.
  if (page > lastPage) {
    Log(LogLevel::kError, "%s, %d: invalid page index %d (max %d)", __func__, __LINE__, page,
        lastPage);
    return false;
  }
  if (makeActive) record->SetActiveCalPage(static_cast<unsigned char>(page));
  // Page and coefficients are changed in the record first; SetSensorDDS then takes both together.
  // Without makeActive the active page stays as it was.
  record->SetPageCoeffs(page, coefficients);
  return SetSensorDDS(record);
}

pp::VarDictionary DeviceChild::GetSensorCalibrationSaveParams() {
  pp::VarDictionary params;
  params.Set("saveToSensorSupported", false);
  return params;
}

// Has three outcomes: an empty dictionary on failure, saveToSensorSupported false when there is no
// record to expect, and otherwise the full list of pages.
pp::VarDictionary DeviceChild::_GetSensorCalibrationSaveParams() {
  const ConfiguringSection section(mDevice);
  if (!section) {
    LogNoSection(__func__, __LINE__);
    return {};
  }
  const auto record = GetSensorDDS();
  // A missing record is an error only if this channel reads records and its sensor has memory of
  // its own.
  if (!record && ReadsSensorDDS() && HasOwnMemory(GetSensorId())) {
    Log(LogLevel::kError, "%s, %d: failed to read the record", __func__, __LINE__);
    return {};
  }
  // The qualified name selects this class's version, so an override that calls the present method
  // can't end up in endless recursion.
  if (!record) return DeviceChild::GetSensorCalibrationSaveParams();

  pp::VarArray pages;
  for (const DDSCalibration& page : record->GetCalibrations()) {
    pages.Append(pp::VarDictionary({
        {"number", page.index},
        {"unit", page.units},
        {"coefficientA", page.coefficientA},
        {"coefficientB", page.coefficientB},
        {"coefficientC", page.coefficientC},
    }));
  }
  return pp::VarDictionary({
      {"saveToSensorSupported", true},
      {"defaultCalibrationPage", record->GetActiveCalPage()},
      {"numberOfCalibrations", record->GetNumCalibrations()},
      {"calibrationPages", pages},
  });
}

// ---- collecting

int DeviceChild::ProcessMeasurements(std::shared_ptr<Data>*, const int*, const long long*, int) {
  return -1;
}

int DeviceChild::ProcessMeasurements(std::shared_ptr<Data>*, const double*, const long long*, int) {
  return -1;
}

// ---- what the device logged on its own

std::vector<std::shared_ptr<Data>> DeviceChild::GetRemoteData() const {
  MutexLock lock(mMutex);
  return mRemoteData;
}

bool DeviceChild::HasRemoteData() const {
  MutexLock lock(mMutex);
  return !mRemoteData.empty();
}

void DeviceChild::SetRemoteData(std::vector<std::shared_ptr<Data>> records) {
  MutexLock lock(mMutex);
  // As with the sensor settings, the old records are released after the lock.
  mRemoteData.swap(records);
}

std::shared_ptr<RemoteLog> DeviceChild::GetRemoteLog() {
  auto channel = Share();
  return channel ? std::make_shared<ChannelLog>(std::move(channel)) : nullptr;
}

}  // namespace qor
