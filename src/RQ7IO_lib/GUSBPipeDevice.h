#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GDeviceIO.h"
#include "src/RQ7IO_lib/RQ7IO_USB.h"

namespace RQ7IO_sdk {

// A transport over USB, bound to the device at its port's location. When no device is there, it
// says so in the trace and every operation fails. What the device sends goes to the read callback,
// on the USB layer's reader thread; Read has nothing to give.
class GUSBPipeDevice : public GDeviceIO {
 public:
  ~GUSBPipeDevice() override;

  // The locations of the attached devices with these ids, such as "0x1a".
  static std::vector<std::string> OSGetAvailableDevicesOfType(uint32_t vendorId,
                                                              uint32_t productId);

 protected:
  GUSBPipeDevice(const GPortRef& port, const char* className, bool isHid);

  // One transfer or report.
  int Transfer(const void* bytes, int count);

 private:
  bool OSInitialize() final;
  void OSDestroy() final;
  int OSOpen(GPortRef* port) final;
  int OSClose() final;
  int OSBytesAvailable() final;
  int OSRead(void*, int*, int) final { return -1; }
  int OSClearIO() final;
  int OSTunneledWriteFromFifo(const void* bytes, int* length) final {
    return OSWrite(bytes, length);
  }

  int TakeInput(unsigned char* bytes, unsigned count);

  const char* const mClassName;
  const bool mIsHid;
  usb::Device* mDevice = nullptr;
};

// Writes go out as they are; what comes in are messages with a header, which the USB layer cuts
// off.
class GUSBBulkPipeDevice final : public GUSBPipeDevice {
 public:
  explicit GUSBBulkPipeDevice(const GPortRef& port)
      : GUSBPipeDevice(port, "GUSBBulkPipeDevice", false) {}
  ~GUSBBulkPipeDevice() override { CloseIfOpen(); }

 private:
  int OSWrite(const void* bytes, int* length) override { return Transfer(bytes, *length); }
};

// Both ways in reports of 64 bytes, of which the first counts those that matter.
class GUSBHIDPipeDevice final : public GUSBPipeDevice {
 public:
  explicit GUSBHIDPipeDevice(const GPortRef& port)
      : GUSBPipeDevice(port, "GUSBHIDPipeDevice", true) {}
  ~GUSBHIDPipeDevice() override { CloseIfOpen(); }

 private:
  // After a failure `length` says how many bytes went out.
  int OSWrite(const void* bytes, int* length) override;
};

}  // namespace RQ7IO_sdk
