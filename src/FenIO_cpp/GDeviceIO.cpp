#include "src/FenIO_cpp/GDeviceIO.h"

#include "src/FenIO_cpp/FenIO_USB.h"
#include "src/FenIO_cpp/GUtils.h"

namespace fenio_sdk {

std::vector<std::string> GDeviceIO::OSGetAvailableDevicesOfType(int vendorId, int productId) {
  std::vector<std::string> names = kUsbLayer.ListLocations(vendorId, productId, true);
  for (std::string& name : names) name += " (USB)";
  return names;
}

GDeviceIO::GDeviceIO(const GPortRef& port, const char* className) : mPortRef(port) {
  mRecord = kUsbLayer.Bind(port.vendorId, port.productId, port.displayName, true).device;
  if (!mRecord) {
    GUtils::Trace(
        1, GTextUtils::Format("Error - %s constructor, OSInitialize() returned false.", className));
  }
}

GDeviceIO::~GDeviceIO() {
  FENIO_QOR_ReleaseUSBBulkDevice(mRecord);
}

int GDeviceIO::Open() {
  return mRecord && kUsbLayer.OpenPersistently(mRecord) == usb::kSuccess ? 0 : -1;
}

void GDeviceIO::Close() {
  if (mRecord) FENIO_QOR_CloseUSBPort(mRecord);
}

int GDeviceIO::OSWriteCmdPacket(const Packet& packet) {
  return FENIO_QOR_WriteBytes(mRecord, packet.data(), packet.size()) == usb::kSuccess ? 0 : -1;
}

int GDeviceIO::OSReadCmdRespPacket(Packet& packet, uint32_t timeoutMs) {
  uint32_t count = packet.size();
  const usb::Status status =
      FENIO_QOR_ReadBytes(mRecord, packet.data(), &count, timeoutMs, usb::kResponseQueue);
  return status == usb::kSuccess ? count == packet.size() : -1;
}

std::vector<Packet> GDeviceIO::OSReadMeasurementPackets() {
  uint32_t count = FENIO_QOR_BytesAvailable(mRecord, usb::kMeasurementQueue);
  std::vector<Packet> packets(count / sizeof(Packet));
  if (packets.empty()) return packets;
  FENIO_QOR_ReadBytes(mRecord, packets.data(), &count, 0, usb::kMeasurementQueue);
  packets.resize(count / sizeof(Packet));
  return packets;
}

void GDeviceIO::OSClearMeasurementPacketQueue() {
  FENIO_QOR_ClearInput(mRecord, usb::kMeasurementQueue);
}

void GDeviceIO::OSClearCmdRespPacketQueue() {
  FENIO_QOR_ClearInput(mRecord, usb::kResponseQueue);
}

}  // namespace fenio_sdk
