/*
 * Finds, opens and watches USB devices through one libusb context. List, Open and
 * ReadStringDescriptor enumerate afresh on each call and recognise a device by vendor, product and
 * location, so no libusb device pointer is kept between calls. Arrivals and departures reach
 * TellWatchers from the hotplug callback on the event thread and from Open and the connections it
 * makes; each Watcher then filters by its ids and drops repeats. mMutex guards the list of
 * watchers and also what each of them remembers.
 */
#include <libusb.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <thread>
#include <utility>

#include "src/platform/Mutex.h"
#include "src/platform/Thread.h"
#include "src/platform/linux/Hardware.h"
#include "src/platform/linux/LibusbConnection.h"

namespace qor {
namespace {

// The devices that are attached at one moment.
class DeviceList {
 public:
  // A null context or a failed enumeration, which gives a negative count, leaves an empty range.
  explicit DeviceList(libusb_context* context) {
    if (context) mCount = std::max<ssize_t>(libusb_get_device_list(context, &mDevices), 0);
  }
  // The 1 also gives up the list's reference to each device, so a pointer taken from the list is
  // good only while the list lives, unless something else holds a reference, as an open handle
  // does.
  ~DeviceList() { libusb_free_device_list(mDevices, 1); }
  DeviceList(const DeviceList&) = delete;
  DeviceList& operator=(const DeviceList&) = delete;

  libusb_device** begin() const { return mDevices; }
  libusb_device** end() const { return mDevices + mCount; }

 private:
  libusb_device** mDevices = nullptr;
  ssize_t mCount = 0;
};

libusb_device_descriptor DescriptorOf(libusb_device* device) {
  // Zeroed, so that a failed read gives ids and string indexes of 0 and not stray memory.
  libusb_device_descriptor descriptor{};
  libusb_get_device_descriptor(device, &descriptor);
  return descriptor;
}

bool HasIds(libusb_device* device, uint16_t vendorId, uint16_t productId) {
  const libusb_device_descriptor descriptor = DescriptorOf(device);
  return descriptor.idVendor == vendorId && descriptor.idProduct == productId;
}

// From the top: 7 bits for the bus, which counts from 1, 5 for the machine's port, and 4 for the
// port of each of the five hubs that may follow.
uint32_t LocationOf(libusb_device* device) {
  constexpr int kMostPorts = 6;
  uint8_t ports[kMostPorts] = {};
  const int count = libusb_get_port_numbers(device, ports, kMostPorts);
  // A negative count, as when the ports don't fit, clears them all, and the location then holds
  // the bus alone.
  std::fill(ports + std::max(count, 0), std::end(ports), 0);  // libusb scribbles there
  // Bus 1, machine port 2 and hub port 3 give 0x22 here, 0x223 after the first round of the loop
  // and 0x2230000 after the fifth. That fills 7 + 5 + 5 * 4 = 32 bits.
  uint32_t location = libusb_get_bus_number(device) << 5 | (ports[0] & 0x1F);
  for (int hub = 1; hub < kMostPorts; ++hub) location = location << 4 | (ports[hub] & 0x0F);
  return location;
}

// The defaults for configuration and interface stand when the configuration descriptor can't be
// read.
struct Description {
  UsbDeviceInfo info;
  int configuration = 1;
  int interface = 0;
};

// Looks only at the first alternate setting of the first interface in the first configuration,
// though configurationCount covers them all. If that configuration can't be read, the ids, version
// and location are still returned, without endpoints.
Description Describe(libusb_device* device) {
  const libusb_device_descriptor descriptor = DescriptorOf(device);
  Description description;
  UsbDeviceInfo& info = description.info;
  info.vendorId = descriptor.idVendor;
  info.productId = descriptor.idProduct;
  info.version = descriptor.bcdDevice;
  info.location = LocationOf(device);
  info.configurationCount = descriptor.bNumConfigurations;

  libusb_config_descriptor* configuration = nullptr;
  if (libusb_get_config_descriptor(device, 0, &configuration) != LIBUSB_SUCCESS) return description;
  description.configuration = configuration->bConfigurationValue;
  if (configuration->bNumInterfaces > 0 && configuration->interface[0].num_altsetting > 0) {
    const libusb_interface_descriptor& interface = configuration->interface[0].altsetting[0];
    description.interface = interface.bInterfaceNumber;
    info.isHid = interface.bInterfaceClass == LIBUSB_CLASS_HID;
    for (const auto& endpoint : std::span(interface.endpoint, interface.bNumEndpoints)) {
      // Bits 0 to 10 hold the size; those above hold the extra transactions of fast endpoints.
      // 0x1400 becomes 0x400, or 1024 bytes.
      constexpr uint16_t kPacketSizeMask = 0x07FF;
      info.endpoints.push_back(
          {endpoint.bEndpointAddress,
           static_cast<UsbTransferType>(endpoint.bmAttributes & LIBUSB_TRANSFER_TYPE_MASK),
           static_cast<uint16_t>(endpoint.wMaxPacketSize & kPacketSizeMask), endpoint.bInterval});
    }
  }
  // The interface and its endpoints lie in this memory, so everything needed from them has been
  // copied by now.
  libusb_free_config_descriptor(configuration);
  return description;
}

// An index of 0 is USB's way of saying that the device has no such string.
uint8_t StringIndex(libusb_device* device, UsbString which) {
  const libusb_device_descriptor descriptor = DescriptorOf(device);
  if (which == UsbString::kManufacturer) return descriptor.iManufacturer;
  return which == UsbString::kProduct ? descriptor.iProduct : descriptor.iSerialNumber;
}

// Takes the null that Find returns for a missing device and answers kGone. `connection` is set
// only on success.
UsbResult OpenHandle(libusb_device* device, std::unique_ptr<LibusbConnection>& connection) {
  if (!device) return UsbResult::kGone;
  libusb_device_handle* handle = nullptr;
  const UsbResult result = FromLibusbError(libusb_open(device, &handle));
  if (result == UsbResult::kOk) connection = std::make_unique<LibusbConnection>(handle);
  return result;
}

// The result points into `devices`, so callers keep that list in a variable until they are done
// with the device. The location tells apart two devices with the same ids.
libusb_device* Find(const DeviceList& devices, const UsbDeviceInfo& wanted) {
  for (libusb_device* device : devices) {
    if (HasIds(device, wanted.vendorId, wanted.productId) && LocationOf(device) == wanted.location)
      return device;
  }
  return nullptr;
}

// One thread of its own ends all transfers and tells of arrivals and departures.
class LibusbHost : public UsbHost {
 public:
  LibusbHost() {
    // Without a context the host still works, but finds nothing: lists are empty and Open answers
    // kGone.
    if (IsHardwareOff() || libusb_init(&mContext) != LIBUSB_SUCCESS) {
      mContext = nullptr;
      return;
    }
    // The flags are 0, so devices that are already attached aren't announced; Watch lists those
    // itself.
    libusb_hotplug_register_callback(
        mContext, LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED | LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT, 0,
        LIBUSB_HOTPLUG_MATCH_ANY, LIBUSB_HOTPLUG_MATCH_ANY, LIBUSB_HOTPLUG_MATCH_ANY, OnHotplug,
        this, nullptr);
    mEventThread = std::thread([this] {
      NameCurrentThread("usb events");
      while (!mEnding) libusb_handle_events(mContext);
    });
  }

  ~LibusbHost() override {
    // Without a context no thread was started, and joining it would throw.
    if (!mContext) return;
    // Must be set before the interrupt, or the thread could wake, see it still false and go back
    // to waiting. The context may go only after the join, as the thread uses it until then.
    mEnding = true;
    libusb_interrupt_event_handler(mContext);
    mEventThread.join();
    libusb_exit(mContext);
  }

  std::vector<UsbDeviceInfo> List(uint16_t vendorId, uint16_t productId) override {
    std::vector<UsbDeviceInfo> found;
    for (libusb_device* device : DeviceList(mContext)) {
      if (HasIds(device, vendorId, productId)) found.push_back(Describe(device).info);
    }
    // Makes the order depend on where the devices are plugged in and not on how libusb enumerates
    // them.
    std::ranges::sort(found, {}, &UsbDeviceInfo::location);
    return found;
  }

  // `connection` is left as it was unless the device is found, opened and claimed.
  UsbResult Open(const UsbDeviceInfo& wanted, std::unique_ptr<UsbConnection>& connection) override {
    const DeviceList devices(mContext);
    libusb_device* device = Find(devices, wanted);
    std::unique_ptr<LibusbConnection> opened;
    UsbResult result = OpenHandle(device, opened);
    if (result != UsbResult::kOk) return result;
    auto [info, configuration, interface] = Describe(device);
    result = opened->Claim(configuration, interface, std::move(info.endpoints));
    if (result != UsbResult::kOk) return result;
    // The machine's sleep ends a connection, though the device stays attached: it counts as gone
    // until it is opened anew.
    TellWatchers(device, true);
    // Set after the arrival has been told, so that the departure can't be told first. The callback
    // holds a bare `this` and may run only while the host lives.
    opened->WhenGone([this](libusb_device* gone) { TellWatchers(gone, false); });
    connection = std::move(opened);
    return result;
  }

  // Claims no interface, unlike Open, since a standard request on the control endpoint needs none.
  // A string that the device lacks is a success with an empty descriptor.
  UsbResult ReadStringDescriptor(const UsbDeviceInfo& wanted, UsbString which,
                                 std::vector<uint8_t>& descriptor) override {
    constexpr uint16_t kUsEnglish = 0x0409;
    descriptor.clear();
    const DeviceList devices(mContext);
    libusb_device* device = Find(devices, wanted);
    std::unique_ptr<LibusbConnection> connection;
    UsbResult result = OpenHandle(device, connection);
    if (result != UsbResult::kOk) return result;
    const uint8_t index = StringIndex(device, which);
    if (index == 0) return UsbResult::kOk;
    // A descriptor gives its length in one byte, so none is longer than 255.
    std::vector<uint8_t> bytes(UINT8_MAX);
    // The value has the descriptor type in its high byte and the index in its low one: string 2 is
    // asked for as 0x0302.
    result = connection->Control({LIBUSB_ENDPOINT_IN, LIBUSB_REQUEST_GET_DESCRIPTOR,
                                  static_cast<uint16_t>(LIBUSB_DT_STRING << 8 | index), kUsEnglish},
                                 bytes, std::chrono::seconds(5));
    if (result == UsbResult::kOk) descriptor = std::move(bytes);
    return result;
  }

  std::unique_ptr<UsbWatch> Watch(uint16_t vendorId, uint16_t productId,
                                  Observer observer) override {
    auto watcher = std::make_unique<Watcher>(*this, vendorId, productId, std::move(observer));
    // Held over both registering and listing, so a hotplug event in between waits and is then
    // compared with what was listed. The observer hears of devices already attached on the
    // caller's thread, before Watch returns.
    MutexLock lock(mMutex);
    mWatchers.push_back(watcher.get());
    for (libusb_device* device : DeviceList(mContext)) watcher->Tell(device, true);
    return watcher;
  }

 private:
  class Watcher : public UsbWatch {
   public:
    Watcher(LibusbHost& host, uint16_t vendorId, uint16_t productId, Observer observer)
        : mHost(host), mVendorId(vendorId), mProductId(productId), mObserver(std::move(observer)) {}

    // Waits for the mutex, so once it has returned, the observer is neither running nor going to
    // be called.
    ~Watcher() override {
      MutexLock lock(mHost.mMutex);
      std::erase(mHost.mWatchers, this);
    }

    // A device that arrives as the watch begins is both listed and announced, but told once.
    void Tell(libusb_device* device, bool arrived) {
      if (!HasIds(device, mVendorId, mProductId)) return;
      // Bus and address are unique among attached devices.
      const std::pair address(libusb_get_bus_number(device), libusb_get_device_address(device));
      if (arrived) {
        // The description is stored so that the departure can hand over the same one, when the
        // device can no longer be asked. An address already there leaves the entry alone and tells
        // nothing.
        const auto [entry, isNew] = mAttached.emplace(address, Describe(device).info);
        if (isNew) mObserver(entry->second, true);
      } else if (const auto entry = mAttached.extract(address)) {
        // Reached only if the address was in the map. A device told gone at sleep and unplugged
        // later is therefore not told gone twice.
        mObserver(entry.mapped(), false);
      }
    }

   private:
    LibusbHost& mHost;
    const uint16_t mVendorId;
    const uint16_t mProductId;
    const Observer mObserver;
    // Guarded by the host's mMutex, which both callers of Tell hold.
    std::map<std::pair<uint8_t, uint8_t>, UsbDeviceInfo> mAttached;
  };

  static int LIBUSB_CALL OnHotplug(libusb_context*, libusb_device* device,
                                   libusb_hotplug_event event, void* host) {
    static_cast<LibusbHost*>(host)->TellWatchers(device,
                                                 event == LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED);
    // 0 keeps the callback registered; 1 would remove it.
    return 0;
  }

  void TellWatchers(libusb_device* device, bool arrived) {
    MutexLock lock(mMutex);
    for (Watcher* watcher : mWatchers) watcher->Tell(device, arrived);
  }

  libusb_context* mContext = nullptr;  // null without USB
  // Atomic because the destructor sets it while the event thread reads it.
  std::atomic<bool> mEnding = false;
  std::thread mEventThread;
  Mutex mMutex;  // held while observers are told, so that none is told after its watch has gone
  // Not owned: Watch hands the watcher to its caller, and its destructor takes it out of here.
  std::vector<Watcher*> mWatchers GUARDED_BY(mMutex);
};

}  // namespace

std::shared_ptr<UsbHost> MakeLibusbHost() {
  return std::make_shared<LibusbHost>();
}

}  // namespace qor
