#include "src/RQ7IO_lib/GUSBPipeDevice.h"

#include <algorithm>

#include "src/RQ7IO_lib/TraceFormat.h"

namespace RQ7IO_sdk {
namespace {

int ZeroOrFailure(usb::Status status) {
  return status == usb::kSuccess ? 0 : -1;
}

}  // namespace

GUSBPipeDevice::GUSBPipeDevice(const GPortRef& port, const char* className, bool isHid)
    : GDeviceIO(port), mClassName(className), mIsHid(isHid) {
  if (!OSInitialize()) {
    RQ7IO_TRACE(1, "Error - %s constructor, OSInitialize() returned false.", mClassName);
  }
}

GUSBPipeDevice::~GUSBPipeDevice() {
  OSDestroy();
}

std::vector<std::string> GUSBPipeDevice::OSGetAvailableDevicesOfType(uint32_t vendorId,
                                                                     uint32_t productId) {
  return kUsbLayer.ListLocations(vendorId, productId, false);
}

bool GUSBPipeDevice::OSInitialize() {
  const usb::Layer::Binding binding =
      kUsbLayer.Bind(mPortRef.vendorId, mPortRef.productId, mPortRef.location, mIsHid);
  mDevice = binding.device;
  if (binding.found && !mDevice) {
    RQ7IO_TRACE(1, "%s::OSInitialize -- Couldn't create USB device.", mClassName);
  }
  return mDevice != nullptr;
}

void GUSBPipeDevice::OSDestroy() {
  if (mDevice) usb::RQ7IO_QOR_ReleaseUSBBulkDevice(mDevice);
  mDevice = nullptr;
}

int GUSBPipeDevice::OSOpen(GPortRef*) {
  usb::RQ7IO_QOR_SetBulkUSBDataCallback(
      mDevice,
      [](unsigned char* bytes, unsigned count, void* self) {
        return static_cast<GUSBPipeDevice*>(self)->TakeInput(bytes, count);
      },
      this);
  usb::RQ7IO_QOR_SetBulkReadMode(mDevice, mIsHid ? usb::kReadPackets : usb::kReadMessages);
  return ZeroOrFailure(kUsbLayer.OpenPersistently(mDevice));
}

int GUSBPipeDevice::TakeInput(unsigned char* bytes, unsigned count) {
  if (bytes) return mReadCallback ? mReadCallback(bytes, count, mReadContext) : 0;
  Report(Trouble::kLost);
  return 0;
}

int GUSBPipeDevice::OSClose() {
  usb::RQ7IO_QOR_SetBulkUSBDataCallback(mDevice, nullptr, nullptr);
  return ZeroOrFailure(usb::RQ7IO_QOR_CloseUSBPort(mDevice));
}

int GUSBPipeDevice::OSBytesAvailable() {
  return static_cast<int>(usb::RQ7IO_QOR_BytesAvailable(mDevice, usb::kMeasurementQueue));
}

int GUSBPipeDevice::OSClearIO() {
  return ZeroOrFailure(usb::RQ7IO_QOR_ClearInput(mDevice, usb::kMeasurementQueue));
}

int GUSBPipeDevice::Transfer(const void* bytes, int count) {
  return ZeroOrFailure(usb::RQ7IO_QOR_WriteBytes(mDevice, bytes, count));
}

int GUSBHIDPipeDevice::OSWrite(const void* bytes, int* length) {
  constexpr int kReportSize = 64;
  for (int sent = 0; sent < *length; sent += kReportSize - 1) {
    uint8_t report[kReportSize] = {static_cast<uint8_t>(std::min(*length - sent, kReportSize - 1))};
    std::copy_n(static_cast<const uint8_t*>(bytes) + sent, report[0], report + 1);
    if (Transfer(report, kReportSize) != 0) {
      *length = sent;
      return -1;
    }
  }
  return 0;
}

}  // namespace RQ7IO_sdk
