#include "src/simulated/DeviceInterfaceSoft.h"

#include <cstdio>

#include "src/devices/USBDeviceList.h"
#include "src/host/Application.h"
#include "src/host/FeatureFlags.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/SensorWorld.h"
#include "src/simulated/Sampling.h"
#include "src/simulated/SoftChannels.h"

namespace qor {
namespace {

constexpr char ORVEL_GC_PLUS_NAME[] = "Orvel GC Plus";
constexpr double kFastCollectionFactor = 10;

}  // namespace

DeviceSoft::DeviceSoft(DeviceType type, const std::string& name, DeviceInterface& driver)
    : DeviceSpecBase(type, name, driver) {
  mUseRawMeasurements = false;
  if (!IsQZ()) return;
  AddChild(std::make_unique<SoftGCChannel>(*this, "SOFT", 0, 0, 0));
  UpdateInfo([](DeviceInfo& info) { info.deviceName = info.productName = ORVEL_GC_PLUS_NAME; });
}

void DeviceSoft::StartSampling() {
  for (DeviceChild* channel : GetChildren())
    if (auto* const chromatogram = dynamic_cast<SoftGCChannel*>(channel)) chromatogram->Rewind();
  mStartTime = Clock::Seconds();
}

double DeviceSoft::SecondsSampled() const {
  return Clock::Seconds() - mStartTime;
}

int DeviceSoft::GetSpecMode() const {
  return static_cast<int>(SensorWorld::Instance()->GetSpectrumDataMode());
}

void DeviceInterfaceSoft::SearchForDevices() {
  std::vector<DeviceDesc> found;
  for (const USBDeviceDesc& entry :
       USBDeviceList::Instance()->GetDevices(kSoftDeviceDesc.vendorId, kSoftDeviceDesc.productId)) {
    char name[16];
    std::snprintf(name, sizeof name, "0x%x", static_cast<unsigned>(entry.deviceId));
    found.push_back({DeviceType::SOFT, name, 0});
  }
  UpdateDeviceList(found);
}

std::shared_ptr<Device> DeviceInterfaceSoft::CreateDevice(DeviceDesc description) {
  return Device::Create<DeviceSoft>(description.type, description.name, *this);
}

bool DeviceInterfaceSoft::SetSpecSettings(Device& device, SpecSettings settings) {
  if (auto* const spectrometer = dynamic_cast<DeviceSpecBase*>(&device)) {
    spectrometer->SetCustomWavelengthRange(settings.customRangeMin, settings.customRangeMax);
  } else {
    Log(LogLevel::kError, "Could not set spec settings on soft device.");
  }
  return true;
}

bool DeviceInterfaceSoft::StartCollection(Device& device) {
  dynamic_cast<DeviceSoft&>(device).StartSampling();
  return true;
}

int DeviceInterfaceSoft::GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* records,
                                         int max) {
  const double elapsed = dynamic_cast<DeviceSoft&>(channel.GetDevice()).SecondsSampled() * Speed();
  return MakeDueSamples(channel, elapsed, records, max,
                        [&](const auto& sample) { channel.GenerateData(sample); });
}

double DeviceInterfaceSoft::Speed() const {
  const bool isFast = FeatureFlags::Instance()->IsFeatureEnabled("ff-fast-soft-device-collection");
  return isFast ? kFastCollectionFactor : 1;
}

}  // namespace qor
