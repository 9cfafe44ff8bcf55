/*
 * Builds the descriptions of device connections and keeps the TCP/IP name in step with the address
 * and port.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GPortRef.h"

#include "src/sdk_shared/GTextUtils.h"

namespace RQ7IO_sdk {

GPortRef::GPortRef(EPortType type, int deviceType, std::string location, std::string displayName)
    : PortText{type, std::move(location), std::move(displayName)}, deviceType(deviceType) {}

GPortRef::GPortRef(EPortType type, std::string location, std::string displayName, uint32_t vendorId,
                   uint32_t productId, std::span<const uint8_t> extraData)
    : GPortRef(type, location, std::move(displayName), location, extraData) {
  this->vendorId = vendorId;
  this->productId = productId;
}

GPortRef::GPortRef(EPortType type, std::string location, std::string displayName,
                   std::string alternateLocation, std::span<const uint8_t> extraData)
    : PortText{type, std::move(location), std::move(displayName)},
      alternateLocation(std::move(alternateLocation)),
      extraData(extraData.begin(), extraData.end()) {}

void GPortRef::SetIPAddress(uint32_t address) {
  ipAddress = address;
  alternateLocation = formatTCPIPName(ipAddress, tcpPort);
  if (location.empty()) location = alternateLocation;
  if (displayName.empty()) displayName = alternateLocation;
}

void GPortRef::SetTCPPort(uint16_t port) {
  tcpPort = port;
  SetIPAddress(ipAddress);
}

std::string formatTCPIPName(uint32_t address, uint16_t port) {
  return sdk_shared::GTextUtils::Format("IPAddr=%x.%x.%x.%x;Port=%x", address >> 24,
                                        (address >> 16) & 0xFF, (address >> 8) & 0xFF,
                                        address & 0xFF, port);
}

}  // namespace RQ7IO_sdk
