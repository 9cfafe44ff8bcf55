#include "src/sdk_shared/usb/UsbLayer.h"

#include <cstdlib>

#include "src/platform/Unicode.h"
#include "src/sdk_shared/GTextUtils.h"
#include "src/sdk_shared/Trace.h"
#include "src/sdk_shared/usb/UsbDevice.h"

namespace sdk_shared::usb {
namespace {

constexpr int kAttempts = 5;

template <class Object>
Status Release(Object* object) {
  if (!object) return kBadParameter;
  delete object;
  return kSuccess;
}

template <class Value>
Status Set(Device* device, std::atomic<Value> Device::Settings::*setting, Value value,
           Status withoutDevice = kBadParameter) {
  if (!device) return withoutDevice;
  device->GetSettings().*setting = value;
  return kSuccess;
}

Status GetString(Device* device, qor::UsbString which, char* buffer, int size) {
  if (!GTextUtils::CopyToBuffer("", buffer, size)) return kBadParameter;
  if (!device) return kNoDevice;
  std::string text;
  const Status status = device->GetSpec().ReadString(which, text);
  GTextUtils::CopyToBuffer(qor::Utf8Prefix(text, size - 1), buffer, size);
  return status;
}

}  // namespace

Status Layer::GetUSBSpecsForDevice(uint32_t vendorId, uint32_t productId, bool isHid,
                                   SpecArray** specs) const {
  if (!specs) return kBadParameter;
  *specs = new SpecArray(FindSpecs(vendorId, productId, isHid));
  return kSuccess;
}

Status Layer::ReleaseUSBSpecArray(SpecArray* specs) const {
  return Release(specs);
}

Status Layer::GetUSBSpecByLocation(uint32_t vendorId, uint32_t productId, uint32_t location,
                                   bool isHid, Spec** spec) const {
  if (!spec) return kBadParameter;
  for (Spec& candidate : FindSpecs(vendorId, productId, isHid)) {
    if (candidate.info.location != location) continue;
    *spec = new Spec(std::move(candidate));
    break;
  }
  return kSuccess;
}

Status Layer::ReleaseUSBSpec(Spec* spec) const {
  return Release(spec);
}

Status Layer::GetUSBSpecLocation(const Spec* spec, uint32_t* location) const {
  if (!spec || !location) return kBadParameter;
  *location = spec->info.location;
  return kSuccess;
}

Device* Layer::MakeUSBBulkDeviceFromSpec(const Spec* spec) const {
  Device* device = spec ? Device::Make(mDialect, *spec).release() : nullptr;
  if (!device) ConsoleLine("*** %sMakeUSBBulkDeviceFromSpec failed.", mDialect.prefix);
  return device;
}

Status Layer::ReleaseUSBBulkDevice(Device* device) const {
  return Release(device);
}

bool Layer::IsDeviceInUse(Device* device) const {
  return device && device->IsInUse();
}

bool Layer::IsDeviceHID(Device* device) const {
  return device && device->GetSpec().isHid;
}

bool Layer::IsDeviceStillValid(Device* device) const {
  return device && device->IsStillValid();
}

uint16_t Layer::GetMaxPacketSize(Device* device) const {
  return device ? device->MaxPacketSize() : 0;
}

uint8_t Layer::GetNumberOfMeasurementsInLastPacket(Device* device) const {
  return device ? device->MeasurementsInLastPacket() : 0;
}

Status Layer::GetManufactureString(Device* device, char* buffer, int size) const {
  return GetString(device, qor::UsbString::kManufacturer, buffer, size);
}

Status Layer::GetProductString(Device* device, char* buffer, int size) const {
  return GetString(device, qor::UsbString::kProduct, buffer, size);
}

Status Layer::GetSerialNumberString(Device* device, char* buffer, int size) const {
  return GetString(device, qor::UsbString::kSerialNumber, buffer, size);
}

Status Layer::GetVersionNumberString(Device* device, char* buffer, int size) const {
  if (!GTextUtils::CopyToBuffer("", buffer, size)) return kBadParameter;
  if (!IsDeviceHID(device)) return kNoDevice;
  const auto digit = [&](int i) { return device->GetSpec().info.version >> (4 * i) & 0x0F; };
  GTextUtils::CopyToBuffer(GTextUtils::Format("%d%d.%d%d", digit(3), digit(2), digit(1), digit(0)),
                           buffer, size);
  return kSuccess;
}

Status Layer::SetBulkUSBDataCallback(Device* device, DataCallback callback, void* context) const {
  if (!device) return kBadParameter;
  device->SetDataCallback(callback, context);
  return kSuccess;
}

Status Layer::SetBulkReadMode(Device* device, int32_t mode) const {
  return Set(device, &Device::Settings::readMode, mode);
}

Status Layer::SetBulkUSBDeviceDirectRead(Device* device, bool direct) const {
  return SetBulkReadMode(device, direct ? kReadDirect : kReadPackets);
}

Status Layer::SetDeviceIsFTDISerialConverter(Device* device, bool isConverter) const {
  return Set(device, &Device::Settings::isSerialConverter, isConverter);
}

Status Layer::SetUSBHIDInputCookie(Device* device, uint32_t cookie) const {
  return Set(device, &Device::Settings::inputCookie, cookie);
}

Status Layer::SetUSBHIDOutputCookie(Device* device, uint32_t cookie) const {
  return Set(device, &Device::Settings::outputCookie, cookie);
}

Status Layer::SetWantsHIDInputFiltering(Device* device, bool wanted) const {
  return Set(device, &Device::Settings::filtersReports, wanted);
}

Status Layer::SetTextMode(Device* device, bool textMode) const {
  return Set(device, &Device::Settings::textMode, textMode, kNoDevice);
}

Status Layer::ExpectSubPackets(Device* device, uint16_t stride, uint16_t length) const {
  return device ? device->ExpectSubPackets(stride, length) : kNoDevice;
}

Status Layer::NoSubPackets(Device* device) const {
  return ExpectSubPackets(device, 0, 0);
}

Status Layer::OpenUSBPortForIO(Device* device) const {
  const Status status = device ? device->Open() : kBadParameter;
  if (!device) {
    ConsoleLine("*** %sOpenUSBPortForIO *** %p (NULL. Already been destroyed?), err=%0x0",
                mDialect.prefix, static_cast<void*>(device), status);
  }
  if (status != kSuccess) {
    ConsoleLine("*** %sOpenUSBPortForIO failed, err %d (0x%x).", mDialect.prefix, status, status);
  }
  return status;
}

Status Layer::CloseUSBPort(Device* device) const {
  if (!device) {
    ConsoleLine("*** %sCloseUSBPort *** %p (NULL. Already been destroyed?).", mDialect.prefix,
                static_cast<void*>(device));
    return kBadParameter;
  }
  device->Close();
  return kSuccess;
}

Status Layer::WriteBytes(Device* device, const void* bytes, uint32_t count) const {
  if (!device) return kNoDevice;
  if (!bytes && count > 0) return kBadParameter;
  return device->Write({static_cast<const uint8_t*>(bytes), count});
}

Status Layer::ReadBytes(Device* device, void* buffer, uint32_t* count, uint32_t timeoutMs,
                        uint32_t queue) const {
  if (!count) return kBadParameter;
  if (device) return device->Read(buffer, *count, timeoutMs, queue);
  *count = 0;
  return kNoDevice;
}

uint32_t Layer::BytesAvailable(Device* device, uint32_t queue) const {
  return device ? device->BytesAvailable(queue) : 0;
}

Status Layer::ClearInput(Device* device, uint32_t queue) const {
  return device ? device->ClearInput(queue) : kNoDevice;
}

Status Layer::RegisterForUSBNotification(uint32_t vendorId, uint32_t productId, bool isHid,
                                         Notifications** record) const {
  if (!record) return kBadParameter;
  *record = new Notifications(vendorId, productId, isHid);
  return kSuccess;
}

int32_t Layer::GetDeviceAdded(Notifications* record) const {
  return record ? record->Take(true) : 0;
}

int32_t Layer::GetDeviceRemoved(Notifications* record) const {
  return record ? record->Take(false) : 0;
}

Status Layer::DestroyUSBNotificationThread(Notifications* record) const {
  return Release(record);
}

std::vector<std::string> Layer::ListLocations(uint32_t vendorId, uint32_t productId,
                                              bool isHid) const {
  std::vector<std::string> locations;
  for (const Spec& spec : FindSpecs(vendorId, productId, isHid)) {
    locations.push_back(GTextUtils::Format("0x%x", spec.info.location));
  }
  return locations;
}

Layer::Binding Layer::Bind(uint32_t vendorId, uint32_t productId, const std::string& name,
                           bool isHid) const {
  const unsigned long long location = std::strtoull(name.c_str(), nullptr, 0);
  Binding binding;
  for (const Spec& spec : FindSpecs(vendorId, productId, isHid)) {
    if (spec.info.location != location) continue;
    binding.found = true;
    for (int attempt = 0; attempt < kAttempts && !binding.device; ++attempt) {
      binding.device = MakeUSBBulkDeviceFromSpec(&spec);
    }
  }
  return binding;
}

Status Layer::OpenPersistently(Device* device) const {
  Status status = kIOReturnExclusiveAccess;
  for (int attempt = 0; attempt < kAttempts && status == kIOReturnExclusiveAccess; ++attempt) {
    status = OpenUSBPortForIO(device);
  }
  return status;
}

}  // namespace sdk_shared::usb
