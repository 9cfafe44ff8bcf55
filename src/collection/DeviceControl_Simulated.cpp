// The simple simulated device and its channels.

#include <memory>
#include <vector>

#include "src/collection/DeviceControl.h"
#include "src/devices/Device.h"
#include "src/devices/USBDeviceList.h"
#include "src/host/Application.h"
#include "src/simulated/SoftChannels.h"

namespace qor {
namespace {

constexpr int kNoSensor = 0;
constexpr int kChromatographSensor = 80;

// Of each device, the first channel of that class with that sensor.
template <class Channel>
std::vector<Channel*> ChannelsWith(const std::vector<std::shared_ptr<Device>>& devices,
                                   int autoId) {
  std::vector<Channel*> channels;
  for (const auto& device : devices) {
    for (DeviceChild* child : device->GetChildren()) {
      auto* const channel = dynamic_cast<Channel*>(child);
      if (!channel || channel->GetManualSensorId() != autoId) continue;
      channels.push_back(channel);
      break;
    }
  }
  return channels;
}

}  // namespace

void DeviceControl::EnableSoftDevice() {
  if (USBDeviceList::Instance()->Add(kSoftDeviceDesc)) SearchForDevices();
}

void DeviceControl::DisableSoftDevice() {
  if (USBDeviceList::Instance()->Remove(kSoftDeviceDesc)) SearchForDevices();
}

void DeviceControl::EnableSoftSineWaveSensor(int sensorTypeId) {
  for (auto* channel : ChannelsWith<SoftSineChannel>(GetDevices(), kNoSensor))
    channel->SetManualSensorId(sensorTypeId);
}

void DeviceControl::DisableSoftSineWaveSensor(int sensorTypeId) {
  for (auto* channel : ChannelsWith<SoftSineChannel>(GetDevices(), sensorTypeId))
    channel->SetManualSensorId(kNoSensor);
}

bool DeviceControl::EnableAndConfigureSoftSineWaveSensor(const pp::VarDictionary& params) {
  const int sensorTypeId = params.Get("sensorTypeId").AsInt();
  if (sensorTypeId == kNoSensor) return false;
  for (auto* channel : ChannelsWith<SoftSineChannel>(GetDevices(), kNoSensor)) {
    channel->Configure(params.Get("frequency").AsDouble(), params.Get("amplitude").AsDouble(),
                       params.Get("offset").AsDouble());
    channel->SetManualSensorId(sensorTypeId);
  }
  return true;
}

void DeviceControl::EnableSoftSensor() {
  if (!IsQZ()) return;
  for (auto* channel : ChannelsWith<SoftGCChannel>(GetDevices(), kNoSensor))
    channel->SetManualSensorId(kChromatographSensor);
}

}  // namespace qor
