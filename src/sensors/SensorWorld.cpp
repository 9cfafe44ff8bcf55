// The sensor world's drivers, and how it passes events on.

#include "src/sensors/SensorWorld.h"

#include "src/devices/Contained.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceHost.h"
#include "src/devices/DeviceInterface.h"
#include "src/host/Logger.h"
#include "src/sensors/DriverRoles.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorldDelegate.h"

namespace qor {
namespace {

// Gives the first driver that also implements the role. It works on the caller's copy of the list,
// so no mutex is held, and the result keeps the driver alive while it is used.
template <class Role>
std::shared_ptr<Role> FindDriver(const SensorWorld::Drivers& drivers) {
  for (const auto& driver : drivers)
    if (auto found = std::dynamic_pointer_cast<Role>(driver)) return found;
  return nullptr;
}

}  // namespace

SensorWorld* SensorWorld::Instance() {
  // Created once, even when threads race for it, and never deleted, so no destructor runs at exit
  // under a thread that still uses it.
  static SensorWorld* const world = new SensorWorld();
  return world;
}

// ---- drivers

bool SensorWorld::Init(const pp::VarDictionary& sensorMap, const Drivers& drivers) {
  {
    // ParseSensorMap appends, so the old catalogue has to go first. The block ends the lock before
    // the call, because ParseSensorMap takes the same mutex.
    MutexLock lock(mMutex);
    mSensorMap.clear();
  }
  // A faulty map is only logged; the drivers start with the entries that could be read.
  if (!ParseSensorMap(sensorMap)) Log("Errors/Warnings found while parsing sensor map!");

  Drivers started;
  for (const auto& driver : drivers) {
    // Entered before its Init, so that the driver that fails is shut down as well. If the third of
    // four fails, three are shut down and the fourth is never touched.
    started.push_back(driver);
    if (driver->Init()) continue;
    for (const auto& stopped : started) stopped->Shutdown();
    return false;
  }
  // The drivers join the shared list only after all have started, so a failed Init adds none.
  for (const auto& driver : started) {
    driver->EnableLogging(false);
    driver->EnableTrace(false);
    AddDriver(driver);
  }
  return true;
}

void SensorWorld::Uninit() {
  MutexLock lock(mMutex);
  // Emptying the list under the lock leaves this call as the one that shuts these drivers down,
  // and a second Uninit finds none. Shutdown then runs without the mutex, which a driver's events
  // need in Tell.
  Drivers drivers = std::exchange(mDrivers, {});
  lock.Unlock();
  for (const auto& driver : drivers) driver->Shutdown();
  while (!drivers.empty()) drivers.pop_back();  // they end in the reverse of their order

  // Must come while the mutex is free, as it takes it itself. The devices it returns are simply
  // let go.
  TakeCollectionDevices();
  // These three go back to the values that the members start with.
  mLiveVoltageReadouts = false;
  mSensorAutoConnectDisabled = true;
  mSpectrumDataMode = SpectrumDataMode::kAbsorbance;
  lock.Lock();
  mSensors.clear();
}

void SensorWorld::AddDriver(std::shared_ptr<DeviceInterface> driver) {
  MutexLock lock(mMutex);
  mDrivers.push_back(std::move(driver));
}

SensorWorld::Drivers SensorWorld::GetDrivers() const {
  // The copy lets callers go through the drivers without the lock and keeps them alive meanwhile.
  // A driver that is added during such a loop is reached only by the next one.
  MutexLock lock(mMutex);
  return mDrivers;
}

void SensorWorld::SearchForDevices() {
  for (const auto& driver : GetDrivers()) driver->SearchForDevices();
}

void SensorWorld::PopulateExperiment(uint32_t experimentId) {
  for (const auto& driver : GetDrivers()) driver->PopulateExperiment(experimentId);
}

// ---- events

void SensorWorld::SetDelegate(uint32_t experimentId,
                              const std::shared_ptr<SensorWorldDelegate>& delegate) {
  MutexLock lock(mMutex);
  // Replaces an earlier observer. A null one leaves an entry that can't be locked, which Tell
  // passes over in silence.
  mDelegates[experimentId] = delegate;
}

// Runs the call on the current thread for the experiment that the host names at that moment. When
// the host throws a runtime_error instead, the event is logged and dropped.
void SensorWorld::Tell(const char* operation, const DelegateCall& call) const {
  uint32_t id = 0;
  try {
    id = DeviceHost::Get()->GetExperimentId();
  } catch (const std::runtime_error& nobody) {
    Log("%s: %s", operation, nobody.what());
    return;
  }
  MutexLock lock(mMutex);
  const auto found = mDelegates.find(id);
  // The strong reference keeps the observer alive through the call, even if its owner lets go of
  // it meanwhile.
  const auto delegate = found == mDelegates.end() ? nullptr : found->second.lock();
  // Released before the call, so that the observer may call back into the world, for example for
  // GetSensors.
  lock.Unlock();
  if (delegate) Contained(operation, [&] { call(*delegate); });
}

void SensorWorld::DeviceAdded(std::shared_ptr<Device> device) {
  // __func__ is taken outside the lambda, so that the log names the event. The lambda refers to
  // the parameters of this method, so it must not be kept after Tell returns; the other events
  // work alike.
  Tell(__func__, [&](auto& delegate) { delegate.OnDeviceAdded(device); });
}

void SensorWorld::DeviceRemoved(std::shared_ptr<Device> device) {
  Tell(__func__, [&](auto& delegate) { delegate.OnDeviceRemoved(device); });
}

void SensorWorld::OnDeviceInfoChanged(std::shared_ptr<Device> device) {
  Tell(__func__, [&](auto& delegate) { delegate.OnDeviceInfoChanged(device); });
}

void SensorWorld::OnChildEnumerationComplete(std::shared_ptr<Device> device) {
  Tell(__func__, [&](auto& delegate) { delegate.OnChildEnumerationComplete(device); });
}

void SensorWorld::CalibrationStepResult(std::shared_ptr<Device> device,
                                        std::shared_ptr<CalibrationStep> step) {
  Tell(__func__, [&](auto& delegate) { delegate.OnCalibrationStepResult(device, step); });
}

void SensorWorld::SensorLiveValueAvailable(std::shared_ptr<Sensor> sensor,
                                           std::shared_ptr<Data> data) {
  if (!sensor->HasChannel()) return;  // the client has heard that it is gone
  // Both calls share one Tell and so reach the same observer. If the first throws, the second is
  // skipped.
  Tell(__func__, [&](auto& delegate) {
    delegate.OnSensorLiveValue(sensor, data);
    delegate.OnSensorLiveVoltageValue(sensor, data);
  });
}

void SensorWorld::OnSensorCalibrationChanged(std::shared_ptr<Sensor> sensor) {
  Tell(__func__, [&](auto& delegate) { delegate.OnSensorCalibrationChanged(sensor); });
}

// ---- the Bluetooth scanner

int SensorWorld::NumDiscoveredDevices() {
  // Looked up anew for each request, so a scanner that AddDriver brings later is found, and none
  // is after Uninit.
  const auto scanner = FindDriver<BluetoothScanner>(GetDrivers());
  return scanner ? scanner->NumScannedBleDevices() : 0;
}

std::vector<std::string> SensorWorld::GetDiscoveredDevices() {
  const auto scanner = FindDriver<BluetoothScanner>(GetDrivers());
  return scanner ? scanner->ScannedBleDevices() : std::vector<std::string>();
}

bool SensorWorld::StartBluetoothDiscovery() {
  const auto scanner = FindDriver<BluetoothScanner>(GetDrivers());
  return scanner && scanner->StartBluetoothDiscovery();
}

bool SensorWorld::StopBluetoothDiscovery() {
  const auto scanner = FindDriver<BluetoothScanner>(GetDrivers());
  return scanner && scanner->StopBluetoothDiscovery();
}

// ---- the simulator

bool SensorWorld::InitSoft2Interface(std::shared_ptr<DeviceInterface> simulator) {
  // Joins the list without an Init here, so the simulator has to be ready. GetSimulator takes the
  // first one, so another added later isn't reached while that one is listed.
  AddDriver(std::move(simulator));
  return true;
}

std::shared_ptr<DeviceSimulator> SensorWorld::GetSimulator() const {
  auto simulator = FindDriver<DeviceSimulator>(GetDrivers());
  if (!simulator) Log(LogLevel::kWarning, "DeviceInterfaceSoft2 is not available");
  return simulator;
}

std::string SensorWorld::AddSoft2Device(const std::string& orderCode) {
  const auto simulator = GetSimulator();
  // An empty id has two causes, which only the log tells apart: no simulator, or an order code
  // that gave no device.
  if (!simulator) return {};
  if (const auto device = simulator->AddDevice(orderCode)) return device->GetUniqueId();
  Log(LogLevel::kWarning, "DeviceInterfaceSoft2: failed to add '%s'", orderCode.c_str());
  return {};
}

bool SensorWorld::RemoveSoft2Device(const std::string& deviceId) {
  const auto simulator = GetSimulator();
  return simulator && simulator->RemoveDevice(deviceId);
}

pp::VarDictionary SensorWorld::GetSoft2DeviceConfig(const std::string& deviceId) {
  const auto simulator = GetSimulator();
  return simulator ? simulator->GetDeviceConfig(deviceId) : pp::VarDictionary();
}

bool SensorWorld::SetSoft2DeviceConfig(const std::string& deviceId,
                                       const pp::VarDictionary& config) {
  const auto simulator = GetSimulator();
  // False covers both a missing simulator and one that refuses; the operations below answer in the
  // same way.
  return simulator && simulator->SetDeviceConfig(deviceId, config);
}

bool SensorWorld::AddSoft2Sensor(const std::string& deviceId, int channel,
                                 const std::string& orderCode) {
  const auto simulator = GetSimulator();
  return simulator && simulator->AddSensor(deviceId, channel, orderCode);
}

bool SensorWorld::AddSoft2Sensor(const std::string& deviceId, int channel, int autoId) {
  const auto simulator = GetSimulator();
  // The type of the third argument picks the simulator's overload: a number is an auto id, a
  // string an order code.
  return simulator && simulator->AddSensor(deviceId, channel, autoId);
}

bool SensorWorld::RemoveSoft2Sensor(const std::string& deviceId, int channel) {
  const auto simulator = GetSimulator();
  return simulator && simulator->RemoveSensor(deviceId, channel);
}

bool SensorWorld::FreezeSoft2Device(const std::string& deviceId, int atTimeCount) {
  const auto simulator = GetSimulator();
  return simulator && simulator->FreezeDevice(deviceId, atTimeCount);
}

bool SensorWorld::UnfreezeSoft2Device(const std::string& deviceId) {
  const auto simulator = GetSimulator();
  return simulator && simulator->UnfreezeDevice(deviceId);
}

}  // namespace qor
