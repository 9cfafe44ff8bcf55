#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "src/sdk_shared/PortText.h"

namespace RQ7IO_sdk {

enum EPortType : int {
  kPortTypeNone = -1,
  kPortTypeUSB = 2,
  kPortTypeBluetoothLE = 4,
};

// Names the connection to one device. The location is the text of the USB location id, or a
// peripheral's identifier. An open device is recognised again by comparing these.
struct GPortRef : sdk_shared::PortText {
  GPortRef() = default;
  GPortRef(EPortType type, int deviceType, std::string location, std::string displayName);
  // The alternate location is the location.
  GPortRef(EPortType type, std::string location, std::string displayName, uint32_t vendorId,
           uint32_t productId, std::span<const uint8_t> extraData = {});
  GPortRef(EPortType type, std::string location, std::string displayName,
           std::string alternateLocation, std::span<const uint8_t> extraData = {});

  // Both make the TCP/IP name the alternate location, and the location and the display name where
  // these are empty.
  void SetIPAddress(uint32_t address);
  void SetTCPPort(uint16_t port);

  bool operator==(const GPortRef&) const = default;

  std::string alternateLocation;
  int deviceType = 0;
  uint32_t vendorId = 0;
  uint32_t productId = 0;
  uint32_t ipAddress = 0;
  uint16_t tcpPort = 0;
  std::vector<uint8_t> extraData;
};

// 192.168.1.2 with port 80 is "IPAddr=c0.a8.1.2;Port=50".
std::string formatTCPIPName(uint32_t address, uint16_t port);

}  // namespace RQ7IO_sdk
