#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "src/FenIO_cpp/GPortRef.h"

namespace sdk_shared::usb {
class Device;
}

namespace fenio_sdk {

using Packet = std::array<uint8_t, 8>;

// Moves packets to and from one HID device. While it is open, what the device sends gathers in two
// queues, measurements and answers, whether or not anybody reads them.
//
// One thread at a time uses it and the classes below it: the one that holds the sensor's lock.
// Results are 0 for success and -1 for failure.
class GDeviceIO {
 public:
  // The names of the attached devices with these ids.
  static std::vector<std::string> OSGetAvailableDevicesOfType(int vendorId, int productId);

  virtual ~GDeviceIO();
  GDeviceIO(const GDeviceIO&) = delete;
  GDeviceIO& operator=(const GDeviceIO&) = delete;

  const GPortRef& GetPortRef() const { return mPortRef; }

  // Keeps trying for some seconds while somebody else has the device.
  int Open();
  void Close();

 protected:
  // When the port holds no such device, that is traced and the object can't be opened.
  GDeviceIO(const GPortRef& port, const char* className);

  int OSWriteCmdPacket(const Packet& packet);

  // Waits for the next packet of an answer. 1 with a packet, 0 when none came in time, and -1, at
  // once, when the device is gone.
  int OSReadCmdRespPacket(Packet& packet, uint32_t timeoutMs);

  // All that wait.
  std::vector<Packet> OSReadMeasurementPackets();

  void OSClearMeasurementPacketQueue();
  void OSClearCmdRespPacketQueue();

 private:
  const GPortRef mPortRef;
  sdk_shared::usb::Device* mRecord = nullptr;
};

}  // namespace fenio_sdk
