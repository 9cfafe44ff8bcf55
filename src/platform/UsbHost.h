#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace qor {

enum class UsbResult {
  kOk,
  kTimedOut,
  kStalled,    // the endpoint refuses all transfers until ClearStall
  kGone,       // unplugged, or lost by the machine's sleep; final for a connection
  kBusy,       // somebody else has the device open: worth trying again
  kDenied,     // no right to open it: not worth trying again
  kCancelled,  // see UsbConnection::Cancel
  kFailed,
};

enum class UsbTransferType { kControl, kIsochronous, kBulk, kInterrupt };

struct UsbEndpoint {
  uint8_t address = 0;  // bit 7 is set for the direction from the device to the host
  UsbTransferType type = UsbTransferType::kBulk;
  uint16_t maxPacketSize = 64;
  uint8_t interval = 0;

  bool IsIn() const { return address & 0x80; }
};

// One input or output item of a HID report descriptor.
struct UsbHidElement {
  uint32_t cookie = 0;  // tells the elements of one device apart
  uint16_t usagePage = 0;
  uint16_t usage = 0;
  uint32_t bits = 0;
};

// What is known of an attached device without opening it.
struct UsbDeviceInfo {
  uint16_t vendorId = 0;
  uint16_t productId = 0;
  uint16_t version = 0;   // binary-coded decimal
  uint32_t location = 0;  // names the socket: never 0, and the same when it is plugged in again
  uint8_t configurationCount = 1;
  // The rest describes the first interface of the first configuration.
  bool isHid = false;
  std::vector<UsbEndpoint> endpoints;
  std::vector<UsbHidElement> hidElements;  // empty where the host can't tell
};

enum class UsbString { kManufacturer, kProduct, kSerialNumber };

// The set-up of a control transfer. Bit 7 of `type` says that the device sends the data.
struct UsbControlRequest {
  uint8_t type = 0;
  uint8_t request = 0;
  uint16_t value = 0;
  uint16_t index = 0;
};

// The first interface of a device, held exclusively until the object is destroyed. One thread may
// read while others write. Destroy it only when no call is running: Cancel ends them.
class UsbConnection {
 public:
  using Limit = std::chrono::milliseconds;

  virtual ~UsbConnection() = default;

  // Waits for the next packet of an in endpoint, which for a HID device is an input report, and
  // puts it into `packet` whole. Empty packets are passed over. From the first read of an endpoint
  // on, packets that come between two reads are kept in order.
  virtual UsbResult Read(uint8_t endpoint, std::vector<uint8_t>& packet,
                         std::optional<Limit> limit) = 0;

  // One transfer of any length to an out endpoint.
  virtual UsbResult Write(uint8_t endpoint, std::span<const uint8_t> bytes, Limit limit) = 0;

  // One output report without a report id, by whichever way the HID device takes it.
  virtual UsbResult WriteReport(std::span<const uint8_t> report, Limit limit) = 0;

  // Sends `data`, or receives up to its size into it and cuts it to what came.
  virtual UsbResult Control(const UsbControlRequest& request, std::vector<uint8_t>& data,
                            Limit limit) = 0;

  virtual UsbResult ClearStall(uint8_t endpoint) = 0;

  // Ends the calls that are waiting, and all later ones, with kCancelled. From any thread.
  virtual void Cancel() = 0;
};

// Reports arrivals and departures until it is destroyed; no call runs or comes after that.
class UsbWatch {
 public:
  virtual ~UsbWatch() = default;
};

// The machine's USB, as far as the device libraries need it. Any thread may call it. Whoever holds
// a connection or a watch holds the host too, and lets go of the host last.
class UsbHost {
 public:
  // Called on any thread, one call at a time. It must be brief, and call neither the host nor a
  // connection. A device whose connection the machine's sleep has ended counts as departed until it
  // is opened anew.
  using Observer = std::function<void(const UsbDeviceInfo& device, bool arrived)>;

  // The host that was set, or else the system's, which lives for as long as somebody holds it.
  static std::shared_ptr<UsbHost> Current();

  // Puts another host in the system's place; null takes it away again. For tests.
  static void Set(std::shared_ptr<UsbHost> host);

  virtual ~UsbHost() = default;

  // The attached devices with these ids, also those that Open would deny. Empty without USB.
  virtual std::vector<UsbDeviceInfo> List(uint16_t vendorId, uint16_t productId) = 0;

  // Selects the first configuration and takes the first interface from whatever driver has it.
  // kGone when the location holds no device with these ids any more.
  virtual UsbResult Open(const UsbDeviceInfo& device,
                         std::unique_ptr<UsbConnection>& connection) = 0;

  // A string descriptor in US English as the device sends it: two bytes of header, then UTF-16.
  // Empty when the device has no such string. The device may be open or not.
  virtual UsbResult ReadStringDescriptor(const UsbDeviceInfo& device, UsbString which,
                                         std::vector<uint8_t>& descriptor) = 0;

  // The devices that are attached already have been reported as arrivals when this returns.
  virtual std::unique_ptr<UsbWatch> Watch(uint16_t vendorId, uint16_t productId,
                                          Observer observer) = 0;
};

}  // namespace qor
