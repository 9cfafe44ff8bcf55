/*
 * Keeps a driver's list of devices in step with what its searches find, and tells the sensor world
 * of the changes. The mutex covers only the reading and altering of the list: devices are created,
 * disconnected and announced outside it, mostly from copies of the list. Devices leave through
 * TakeDevices, whether a search misses them, the wireless clean-up picks them or the driver shuts
 * down.
 */
#include "src/devices/DeviceInterface.h"

#include <algorithm>
#include <cstdarg>
#include <utility>

#include "src/devices/Device.h"
#include "src/host/Logger.h"
#include "src/sdk_shared/GTextUtils.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

bool HasName(const DeviceInterface::Devices& devices, const std::string& name) {
  return std::ranges::find(devices, name, &Device::GetName) != devices.end();
}

}  // namespace

DeviceInterface::~DeviceInterface() = default;

void DeviceInterface::Shutdown() {
  // The devices are disconnected before Uninit, while the driver is still up, and the list is
  // emptied last. The sensor world isn't told of this removal.
  DisconnectAllDevices();
  Uninit();
  TakeDevices([](const Device&) { return true; });
}

void DeviceInterface::EnableLogging(bool) {
  Log("Logging Not Implemented for DeviceInterface");
}

void DeviceInterface::TraceLog(const std::string& text) const {
  if (mTraceEnabled) Log(toString(mInterfaceType) + ": " + text);
}

void DeviceInterface::TraceLog(const char* format, ...) const {
  // Asked before formatting, so that a trace that is off costs next to nothing.
  if (!mTraceEnabled) return;
  va_list arguments;
  va_start(arguments, format);
  const std::string text = sdk_shared::GTextUtils::StringFromArgs(format, arguments);
  va_end(arguments);
  TraceLog(text);
}

void DeviceInterface::UpdateDeviceList(const std::vector<DeviceDesc>& found) {
  const auto describe = [&found](const Device& device) {
    return std::ranges::find(found, device.GetName(), &DeviceDesc::name);
  };

  Devices added;
  for (const DeviceDesc& description : found) {
    // Spares building a device that is already listed. The lock isn't held during CreateDevice, so
    // the name is checked again before the device is added.
    if (HasName(GetDevices(), description.name)) continue;
    const auto device = CreateDevice(description);
    if (!device) continue;
    device->mRSSI = description.rssi;  // no news yet: nobody knows the device
    MutexLock lock(mDeviceListMutex);
    if (HasName(mDevices, device->GetName())) continue;  // another search was quicker
    mDevices.push_back(device);
    added.push_back(device);
  }

  // A wireless spectrometer is neither removed for being missing from `found` nor given a signal
  // strength from it.
  const auto isSearched = [](const Device& device) {
    return device.GetType() != DeviceType::SPEC_BLE;
  };
  const Devices removed = TakeDevices([&](const Device& device) {
    // A device made in this call stays even if its own name differs from the description's, which
    // would make it look missing.
    const bool isNew = std::ranges::count(added, &device, &std::shared_ptr<Device>::get) > 0;
    return !isNew && isSearched(device) && describe(device) == found.end();
  });
  for (const auto& device : GetDevices())
    if (const auto seen = describe(*device); seen != found.end() && isSearched(*device))
      device->SetRSSI(seen->rssi);

  // Told only now, with the list changed and unlocked, so a receiver that asks for the list sees
  // the new state.
  for (const auto& device : added) DeviceAdded(device);
  for (const auto& device : removed) DeviceRemoved(device);
}

void DeviceInterface::ClearUnconnectedBLEDevicesFromList() {
  const Devices removed = TakeDevices([](const Device& device) {
    return device.GetTransport() == DeviceTransport::BLE && !device.IsConnected();
  });
  for (const auto& device : removed) DeviceRemoved(device);
}

DeviceInterface::Devices DeviceInterface::GetDevices() const {
  MutexLock lock(mDeviceListMutex);
  return mDevices;
}

void DeviceInterface::AccessDeviceList(const std::function<void(Devices&)>& function) {
  Devices before;  // a device that is taken off must not end under the lock
  MutexLock lock(mDeviceListMutex);
  before = mDevices;
  function(mDevices);
}

DeviceInterface::Devices DeviceInterface::TakeDevices(
    const std::function<bool(const Device&)>& pick) {
  Devices taken, kept;
  MutexLock lock(mDeviceListMutex);
  // Both lists keep the order of finding. `pick` runs under the mutex, so it must not ask for the
  // list itself.
  for (auto& device : mDevices) (pick(*device) ? taken : kept).push_back(std::move(device));
  mDevices = std::move(kept);
  return taken;
}

void DeviceInterface::DeviceAdded(std::shared_ptr<Device> device) {
  if (mTraceEnabled) TraceLog("*** DEVICE Added  : " + device->GetLabel());
  SensorWorld::Instance()->DeviceAdded(std::move(device));
}

void DeviceInterface::DeviceRemoved(std::shared_ptr<Device> device) {
  if (mTraceEnabled) TraceLog("*** DEVICE Removed: " + device->GetLabel());
  SensorWorld::Instance()->DeviceRemoved(std::move(device));
}

void DeviceInterface::PopulateExperiment(unsigned experimentId) {
  Devices announced;
  // Every device is prepared before the first is announced, and only those that then carry this
  // experiment's id are announced.
  for (const auto& device : GetDevices()) {
    device->PrepareForNewExperiment();
    if (device->GetExperimentId() == experimentId) announced.push_back(device);
  }
  for (const auto& device : announced) DeviceAdded(device);
}

void DeviceInterface::DisconnectAllDevices() {
  Device::DisconnectAllOf(*this);
}

}  // namespace qor
