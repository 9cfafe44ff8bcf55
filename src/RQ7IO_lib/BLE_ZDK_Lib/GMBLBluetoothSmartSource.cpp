#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLBluetoothSmartSource.h"

#include <cstring>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GBluetoothSmartDeviceIO.h"

namespace RQ7IO_sdk {
namespace {

bool HoldsRecord(const unsigned char* bytes, int length) {
  return bytes && length >= static_cast<int>(sizeof(tagGSensorDDSRec));
}

}  // namespace

int GMBLBluetoothSmartSource::InitDevice(GPortRef* port) {
  if (!port) return -1;
  mPortRef = *port;
  DeleteDevice();
  if (port->portType == kPortTypeNone || port->location.empty()) return 0;
  mDeviceIO = std::make_unique<GBluetoothSmartDeviceIO>(*port);
  mDeviceIO->SetTroubleCallback([this](GDeviceIO::Trouble) { HandleTroubleCommunicating(); });
  return 0;
}

ZDK::InterfacePtr GMBLBluetoothSmartSource::Interface() const {
  return mDeviceIO ? static_cast<GBluetoothSmartDeviceIO&>(*mDeviceIO).Interface() : nullptr;
}

double GMBLBluetoothSmartSource::GetFastestPossibleDeltaT(double, bool, bool) {
  constexpr double kByInterfaceType[] = {1, 0.5, 0.5, 0.5, 0.05};
  const auto interface = Interface();
  const size_t type = interface ? static_cast<size_t>(interface->Type()) : 0;
  return type < std::size(kByInterfaceType) ? kByInterfaceType[type] : 1;
}

std::string GMBLBluetoothSmartSource::GetPortDescription() const {
  const auto interface = Interface();
  return interface ? interface->UserDisplayableName() : "";
}

int GMBLBluetoothSmartSource::MBLReadSensorDDSMemoryBlock(unsigned long channel,
                                                          unsigned char* record, int length) {
  const auto interface = Interface();
  if (channel != 1 || !HoldsRecord(record, length) || !interface || !interface->SupportsDDSRead(1))
    return -1;
  const tagGSensorDDSRec stored = interface->GetDDS(0);
  std::memcpy(record, &stored, sizeof stored);
  return 0;
}

int GMBLBluetoothSmartSource::MBLWriteSensorDDSMemoryBlock(unsigned long channel,
                                                           const unsigned char* record,
                                                           int length) {
  const auto interface = Interface();
  if (!HoldsRecord(record, length) || !interface) return -1;
  tagGSensorDDSRec stored;
  std::memcpy(&stored, record, sizeof stored);
  interface->WriteDDS(channel, stored, {});
  return 0;
}

}  // namespace RQ7IO_sdk
