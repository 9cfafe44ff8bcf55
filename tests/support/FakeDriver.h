#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "src/devices/CalibrationProcess.h"
#include "src/devices/CalibrationStep.h"
#include "src/devices/Data.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceAttribute.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceInterface.h"
#include "src/platform/Mutex.h"
#include "src/sensors/SensorInfo.h"
#include "tests/support/Eventually.h"

namespace qor {

// A channel that has whatever sensor a test plugs in, and measures what the test feeds it.
class FakeChannel : public DeviceChild {
 public:
  // With an entry, that sensor is built in. Channel n has the mask bit n.
  FakeChannel(Device& device, int number, std::shared_ptr<SensorInfo> builtIn = nullptr)
      : DeviceChild(device, "CH" + std::to_string(number), number, number, 1u << number, !builtIn,
                    true) {
    SetSensorInfo(std::move(builtIn));
  }

  // An auto id of the sensor world's catalogue; 0 unplugs.
  void Plug(int autoId) { mPlugged = autoId; }
  int GetPlugged() const { return mPlugged; }

  // Raw readings for the next collection, or the one that runs; they come one period apart.
  void Feed(const std::vector<double>& readings) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mReadings.insert(mReadings.end(), readings.begin(), readings.end());
  }
  // The raw reading that each query finds; none at first.
  void SetLiveReading(double reading) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mLiveReading = {reading};
  }

  int Deliver(std::shared_ptr<Data>* records, int max) EXCLUDES(mMutex) {
    const bool live = mDevice.GetRunState() == DeviceRunState::QUERYING;
    MutexLock lock(mMutex);
    std::deque<double> liveReading = mLiveReading;
    std::deque<double>& readings = live ? liveReading : mReadings;
    int count = 0;
    for (; count < max && !readings.empty(); ++count, readings.pop_front()) {
      records[count] = std::make_shared<Data>();
      records[count]->kind = Data::kRaw;
      records[count]->rawValue = readings.front();
      records[count]->time = (GetSampleCount() + count) * GetSamplePeriod();
    }
    SetSampleCount(GetSampleCount() + count);
    return count;
  }

 private:
  std::atomic<int> mPlugged{0};
  Mutex mMutex;
  std::deque<double> mReadings GUARDED_BY(mMutex);
  std::deque<double> mLiveReading GUARDED_BY(mMutex);
};

class FakeDevice : public Device {
 public:
  FakeDevice(DeviceType type, const std::string& name, DeviceInterface& driver)
      : Device(type, name, driver) {
    mUseRawMeasurements = false;
  }

  // Numbered from 1.
  template <class Channel = FakeChannel>
  Channel& AddChannel(std::shared_ptr<SensorInfo> builtIn = nullptr) {
    const int number = static_cast<int>(GetChildren().size()) + 1;
    auto channel = std::make_unique<Channel>(*this, number, std::move(builtIn));
    Channel& added = *channel;
    AddChild(std::move(channel));
    return added;
  }
};

// A driver whose operations succeed unless a test scripts them otherwise, and which notes them by
// their names. Make it with std::make_shared, and call Shutdown (or the sensor world's Uninit) at
// the end. Any thread.
//
//   auto device = driver->MakeDevice("dev-1");
//   device->AddChannel(MakeEntry("TMP", "Temperature")).Feed({20.0, 20.5});
//   driver->Refuse("StartCollection");
//   driver->Plug(device);  // or device->Connect(true), if nobody needs to find it
//
// Sensors are attached only while the sensor world's auto-connect is on, and each connection waits
// a second for a source id unless the device has one.
class FakeDriver : public DeviceInterface {
 public:
  // Runs inside the operation, on the caller's thread, and gives its answer. It may block or throw.
  using Script = std::function<bool(Device&)>;

  explicit FakeDriver(DeviceInterfaceType type = DeviceInterfaceType::SOFT2)
      : DeviceInterface(type) {}

  // Without channels, and in no list.
  std::shared_ptr<FakeDevice> MakeDevice(const std::string& name,
                                         DeviceType type = DeviceType::FEN_DIRECT) {
    return Device::Create<FakeDevice>(type, name, *this);
  }

  // Both search at once, so the sensor world hears of the change.
  void Plug(std::shared_ptr<Device> device) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mPlugged.push_back(std::move(device));
    lock.Unlock();
    SearchForDevices();
  }
  void Unplug(const std::shared_ptr<Device>& device) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    std::erase(mPlugged, device);
    lock.Unlock();
    SearchForDevices();
  }

  // An empty script makes the operation succeed again.
  void On(const std::string& operation, Script script) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mScripts[operation].swap(script);
  }
  void Refuse(const std::string& operation) {
    On(operation, [](Device&) { return false; });
  }

  // How often the operation has begun.
  int Count(const std::string& operation) const EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    const auto found = mCounts.find(operation);
    return found != mCounts.end() ? found->second : 0;
  }
  bool WaitFor(const std::string& operation, int count = 1) const {
    return Eventually([&] { return Count(operation) >= count; });
  }

  bool Init() override { return true; }
  void Uninit() override { TakePlugged(); }

  void SearchForDevices() override {
    std::vector<DeviceDesc> found;
    for (const auto& device : GetPlugged())
      found.push_back({device->GetType(), device->GetName(), device->GetRSSI()});
    UpdateDeviceList(found);
  }
  std::shared_ptr<Device> CreateDevice(DeviceDesc description) override {
    const Devices plugged = GetPlugged();
    const auto found = std::ranges::find(plugged, description.name, &Device::GetName);
    return found != plugged.end() ? *found : MakeDevice(description.name, description.type);
  }

  bool ConnectDevice(Device& device) override { return Do(__func__, device); }
  bool DisconnectDevice(Device& device) override { return Do(__func__, device); }
  bool LockDevice(Device& device) override { return Do(__func__, device); }
  bool UnlockDevice(Device& device) override { return Do(__func__, device); }
  bool SavePreferences(Device& device) override { return Do(__func__, device); }
  void CheckBattery(Device& device) override { Do(__func__, device); }
  bool Identify(Device& device) override { return Do(__func__, device); }
  bool CanIdentify(Device& device) override { return Do(__func__, device); }

  bool IsSensorSupported(const DeviceChild& channel,
                         std::shared_ptr<const SensorInfo>) const override {
    return Do(__func__, channel.GetDevice());
  }
  int QuerySensorId(DeviceChild& channel) override {
    return Do(__func__, channel.GetDevice()) ? static_cast<FakeChannel&>(channel).GetPlugged() : 0;
  }

  bool PrepareCollection(Device& device) override {
    for (DeviceChild* channel : device.GetChildren()) {
      channel->SetSamplePeriod(device.GetCollectionParams().delta);
      channel->SetSampleCount(0);
    }
    return Do(__func__, device);
  }
  bool IsAnswering(Device& device) override { return Do(__func__, device); }
  bool StartCollection(Device& device) override { return Do(__func__, device); }
  bool StopCollection(Device& device) override { return Do(__func__, device); }
  int GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* records, int max) override {
    return Do(__func__, channel.GetDevice())
               ? static_cast<FakeChannel&>(channel).Deliver(records, max)
               : -1;
  }

  bool CanLog(Device& device, const CollectionParams&) override { return Do(__func__, device); }
  bool PrepareRemoteLogging(Device& device, const CollectionParams&, bool) override {
    return Do(__func__, device);
  }
  bool RetrieveRemoteData(Device& device, int, bool) override { return Do(__func__, device); }
  bool DeleteRemoteData(Device& device) override { return Do(__func__, device); }

  // The device reports the value that the attribute has.
  bool ReadDeviceAttributeValue(Device& device,
                                std::shared_ptr<DeviceAttribute> attribute) override {
    if (!Do(__func__, device)) return false;
    attribute->SetValue(attribute->GetValue());
    return true;
  }
  bool WriteDeviceAttributeValue(Device& device, std::shared_ptr<DeviceAttribute> attribute,
                                 double& value, bool) override {
    if (!Do(__func__, device) || !attribute) return false;
    attribute->ValidateValueForWriting(value);
    attribute->SetValue(value);
    return true;
  }

  bool StartCalibrationProcess(Device& device, std::shared_ptr<CalibrationProcess>) override {
    return Do(__func__, device);
  }
  // A step's result is its id.
  bool ExecuteCalibrationStep(Device& device, std::shared_ptr<CalibrationProcess>,
                              std::shared_ptr<CalibrationStep> step) override {
    if (!Do(__func__, device)) return false;
    step->SetResultValue(step->GetId(), true);
    return true;
  }
  bool RestartCalibrationStep(Device& device, std::shared_ptr<CalibrationProcess>,
                              std::shared_ptr<CalibrationStep>) override {
    return Do(__func__, device);
  }
  // One that saves counts as "SaveCalibration" as well.
  bool StopCalibrationProcess(Device& device, std::shared_ptr<CalibrationProcess>,
                              bool save) override {
    return Do(__func__, device) && (!save || Do("SaveCalibration", device));
  }
  bool ResetFactoryCalibration(Device& device) override { return Do(__func__, device); }

 private:
  bool Do(const std::string& operation, Device& device) const EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    ++mCounts[operation];
    const auto found = mScripts.find(operation);
    const Script script = found != mScripts.end() ? found->second : nullptr;
    lock.Unlock();
    return !script || script(device);
  }
  Devices GetPlugged() const EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    return mPlugged;
  }
  Devices TakePlugged() EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    return std::exchange(mPlugged, {});
  }

  mutable Mutex mMutex;
  mutable std::map<std::string, int> mCounts GUARDED_BY(mMutex);
  std::map<std::string, Script> mScripts GUARDED_BY(mMutex);
  Devices mPlugged GUARDED_BY(mMutex);
};

}  // namespace qor
