#include "src/simulated/DeviceInterfaceSoft2.h"

#include <algorithm>
#include <atomic>
#include <stdexcept>
#include <string_view>

#include "src/host/Logger.h"
#include "src/sensors/SensorInfo.h"
#include "src/simulated/DeviceSoft2.h"
#include "src/simulated/Soft2Channel.h"

namespace qor {
namespace {

// A product that can be simulated without a device map.
struct HWEntry {
  std::string_view orderCode;
  DeviceType type;
  int autoId;                // of a single probe's sensor; 0 for the handheld logger
  Soft2Funcs (*waveform)();  // of a single probe
};

// clang-format off
constexpr HWEntry hwMap[] = {
    {"FEN-MOTION", DeviceType::FEN_MOTION, 69,  [] { return Soft2Funcs::ConfigureSin(0.25, 1, 0); }},
    {"FEN-TEMP",   DeviceType::FEN_TEMP,   60,  [] { return Soft2Funcs(FuncType::kPolynomial, {2.705078125, 1.0 / 1024}); }},
    {"QW-HR",      DeviceType::FEN_DIRECT, 322, [] { return Soft2Funcs::ConfigureSin(0.007, 5, 60); }},
    {"DRAV2",      DeviceType::DRAVIK2,    0,   nullptr},
};
// clang-format on

std::atomic<int> gLastDeviceNumber{0};

const HWEntry* GetHWEntry(const std::string& orderCode) {
  const auto* found = std::ranges::find(hwMap, orderCode, &HWEntry::orderCode);
  return found != std::end(hwMap) ? found : nullptr;
}

DeviceSoft2& Simulated(Device& device) {
  return dynamic_cast<DeviceSoft2&>(device);
}

}  // namespace

std::shared_ptr<Device> DeviceInterfaceSoft2::MakeDevice(const std::string& orderCode) {
  const HWEntry* const entry = GetHWEntry(orderCode);
  if (!entry && !orderCode.starts_with("HXL-")) {
    Log(LogLevel::kError, "Unsupported DeviceSoft2 '%s'", orderCode.c_str());
    return nullptr;
  }
  const int number = ++gLastDeviceNumber;
  const std::string name = orderCode + " (SOFT) " + std::to_string(number);
  if (entry && entry->waveform)
    return Device::Create<DeviceSoft2Simple>(entry->type, orderCode, name, number, *this,
                                             entry->autoId, entry->waveform());
  if (entry) return Device::Create<DeviceSoft2TRBO>(entry->type, orderCode, number, *this);
  try {
    return Device::Create<DeviceSoft2HXL>(DeviceType::FEN_DIRECT, orderCode, name, number, *this);
  } catch (const std::out_of_range&) {
    Log(LogLevel::kError, "%s: %d: sensor map for %s not found", __func__, __LINE__,
        orderCode.c_str());
    return nullptr;
  }
}

std::shared_ptr<DeviceSoft2> DeviceInterfaceSoft2::Find(const std::string& deviceId) const {
  for (const auto& device : GetDevices())
    if (device->GetUniqueId() == deviceId) return std::dynamic_pointer_cast<DeviceSoft2>(device);
  return nullptr;
}

std::shared_ptr<DeviceSoft2TRBO> DeviceInterfaceSoft2::FindHandheld(
    const std::string& deviceId) const {
  const auto device = Find(deviceId);
  const auto handheld = std::dynamic_pointer_cast<DeviceSoft2TRBO>(device);
  if (device && !handheld) Log(LogLevel::kWarning, "device '%s' is not a Dravik", deviceId.c_str());
  return handheld;
}

std::shared_ptr<Device> DeviceInterfaceSoft2::AddDevice(const std::string& orderCode) {
  const auto device = MakeDevice(orderCode);
  if (!device) return nullptr;
  AccessDeviceList([&](Devices& devices) { devices.push_back(device); });
  DeviceAdded(device);
  return device;
}

bool DeviceInterfaceSoft2::RemoveDevice(const std::string& deviceId) {
  const std::shared_ptr<Device> device = Find(deviceId);
  bool removed = false;
  AccessDeviceList([&](Devices& devices) { removed = std::erase(devices, device) > 0; });
  if (removed) DeviceRemoved(device);
  return removed;
}

pp::VarDictionary DeviceInterfaceSoft2::GetDeviceConfig(const std::string& deviceId) {
  const auto device = Find(deviceId);
  return device ? device->GetDeviceConfig() : pp::VarDictionary();
}

bool DeviceInterfaceSoft2::SetDeviceConfig(const std::string& deviceId,
                                           const pp::VarDictionary& config) {
  const auto device = Find(deviceId);
  if (device) device->SetDeviceConfig(config);
  return device != nullptr;
}

bool DeviceInterfaceSoft2::FreezeDevice(const std::string& deviceId, int atTimeCount) {
  const auto device = Find(deviceId);
  if (device) device->Freeze(atTimeCount);
  return device != nullptr;
}

bool DeviceInterfaceSoft2::UnfreezeDevice(const std::string& deviceId) {
  const auto device = Find(deviceId);
  if (device) device->Unfreeze();
  return device != nullptr;
}

bool DeviceInterfaceSoft2::AddSensor(const std::string& deviceId, int channel, int autoId) {
  const auto handheld = FindHandheld(deviceId);
  return handheld && handheld->SetChannel(channel, autoId);
}

bool DeviceInterfaceSoft2::AddSensor(const std::string& deviceId, int channel,
                                     const std::string& orderCode) {
  const auto handheld = FindHandheld(deviceId);
  return handheld && handheld->SetChannel(channel, SensorIdFromOrderCode(orderCode));
}

bool DeviceInterfaceSoft2::RemoveSensor(const std::string& deviceId, int channel) {
  const auto handheld = FindHandheld(deviceId);
  return handheld && handheld->ClearChannel(channel);
}

int DeviceInterfaceSoft2::SensorIdFromOrderCode(const std::string& orderCode) {
  if (GetHWEntry(orderCode)) {
    Log(LogLevel::kWarning, "order code '%s' does not represent a sensor", orderCode.c_str());
  } else {
    Log(LogLevel::kWarning, "unsupported order code '%s'", orderCode.c_str());
  }
  return 0;
}

std::shared_ptr<Device> DeviceInterfaceSoft2::CreateDevice(DeviceDesc) {
  Log(LogLevel::kError, "DeviceInterfaceSoft2::CreateDevice should never be called.");
  return nullptr;
}

bool DeviceInterfaceSoft2::IsSensorSupported(const DeviceChild& channel,
                                             std::shared_ptr<const SensorInfo> info) const {
  const auto* const socket = dynamic_cast<const Soft2ChannelTRBO*>(&channel);
  return !socket ||
         info->type != (socket->IsDigital() ? SensorType::kAnalog : SensorType::kDigital);
}

bool DeviceInterfaceSoft2::StartCollection(Device& device) {
  return Simulated(device).StartCollecting();
}

bool DeviceInterfaceSoft2::StopCollection(Device& device) {
  return Simulated(device).StopCollecting();
}

int DeviceInterfaceSoft2::GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* records,
                                          int max) {
  return Simulated(channel.GetDevice()).GetMeasurements(channel, records, max);
}

bool DeviceInterfaceSoft2::CanLog(Device& device, const CollectionParams& params) {
  return device.GetOfflineLoggingStatus() == OfflineLoggingStatus::READY && !params.trigger.enabled;
}

bool DeviceInterfaceSoft2::PrepareRemoteLogging(Device& device, const CollectionParams& params,
                                                bool) {
  return Simulated(device).PrepareOfflineCollection(params);
}

// A simulated device holds one run.
bool DeviceInterfaceSoft2::RetrieveRemoteData(Device& device, int, bool deleteAfter) {
  return Simulated(device).RetrieveOfflineData(deleteAfter);
}

bool DeviceInterfaceSoft2::DeleteRemoteData(Device& device) {
  return Simulated(device).DeleteOfflineData();
}

}  // namespace qor
