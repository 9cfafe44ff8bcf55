#pragma once

#include <algorithm>
#include <map>
#include <memory>

#include "src/platform/UsbHost.h"
#include "src/sdk_shared/Identifiers.h"
#include "tests/support/ScriptedDevice.h"

namespace qor::testing {

// A scripted device with a USB plug: its descriptors, and how its bytes travel in packets.
struct UsbGadget {
  enum class Framing {
    kNone,        // what the device sends is one packet, and what it receives is one transfer
    kLengthByte,  // both ways in reports of 64 bytes: a count, then so many bytes
    kMessages,    // what it sends gets a header of 8 bytes and is cut into packets of 64
  };

  UsbDeviceInfo info;
  Framing framing = Framing::kNone;
  std::shared_ptr<ScriptedDevice> device;  // may be null: a device that takes all and says nothing
  std::map<UsbString, Bytes> stringDescriptors;

  // A HID device without an out endpoint.
  static UsbGadget Hid(uint16_t productId, uint32_t location,
                       std::shared_ptr<ScriptedDevice> device, Framing framing) {
    UsbGadget gadget = Bulk(productId, location, std::move(device), framing);
    const uint16_t packetSize = framing == Framing::kLengthByte ? 64 : 8;
    gadget.info.isHid = true;
    gadget.info.endpoints = {{0x81, UsbTransferType::kInterrupt, packetSize, 1}};
    return gadget;
  }

  static UsbGadget Bulk(uint16_t productId, uint32_t location,
                        std::shared_ptr<ScriptedDevice> device, Framing framing) {
    UsbGadget gadget;
    gadget.info.vendorId = sdk_shared::kUsbVendorId;
    gadget.info.productId = productId;
    gadget.info.location = location;
    gadget.info.endpoints = {{0x81, UsbTransferType::kBulk, 64, 0},
                             {0x02, UsbTransferType::kBulk, 64, 0}};
    gadget.framing = framing;
    gadget.device = std::move(device);
    return gadget;
  }

  // A device of the newer family: over HID as type 0x1E, over bulk pipes as type 0x1F.
  static UsbGadget NewerHid(uint32_t location, std::shared_ptr<ScriptedDevice> device) {
    return Hid(sdk_shared::kGenericProductId, location, std::move(device), Framing::kLengthByte);
  }
  static UsbGadget NewerBulk(uint32_t location, std::shared_ptr<ScriptedDevice> device) {
    return Bulk(sdk_shared::kInstrumentProductId, location, std::move(device), Framing::kMessages);
  }

  // The packets in which bytes that the device sends reach the host.
  static std::vector<Bytes> Frame(Framing framing, Bytes bytes) {
    if (framing == Framing::kNone) return {bytes};
    if (framing == Framing::kMessages) {
      Bytes header(8);
      for (int i = 0; i < 4; ++i) header[i] = static_cast<uint8_t>(bytes.size() >> (8 * i));
      bytes.insert(bytes.begin(), header.begin(), header.end());
    }
    const size_t room = framing == Framing::kLengthByte ? 63 : 64;
    std::vector<Bytes> packets;
    for (size_t at = 0; at < bytes.size(); at += room) {
      Bytes packet(bytes.begin() + at, bytes.begin() + std::min(at + room, bytes.size()));
      if (framing == Framing::kLengthByte) {
        packet.insert(packet.begin(), static_cast<uint8_t>(packet.size()));
        packet.resize(64);
      }
      packets.push_back(std::move(packet));
    }
    return packets;
  }

  // What the device gets of a transfer from the host. It ignores a malformed report.
  static Bytes Unframe(Framing framing, const Bytes& transfer) {
    if (framing != Framing::kLengthByte) return transfer;
    if (transfer.size() != 64 || transfer[0] > 63) return {};
    return {transfer.begin() + 1, transfer.begin() + 1 + transfer[0]};
  }
};

}  // namespace qor::testing
