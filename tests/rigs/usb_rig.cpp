// Plays the kernel's USB for libusb: a device tree by umockdev, and the requests on a device's
// node.
//
//   plug PORT bulk|hid|newer-bulk|newer-hid    the first two echo
//   unplug PORT ERRNO      ends the waiting transfers with that error; does nothing on a free port
//   sleep PORT ERRNO       the same by the machine's sleep: the device stays, and a driver has it
//   stream PORT COUNT      numbered packets
//   empty PORT             a packet without bytes
//   stall PORT             of the in endpoint
//   glitch PORT            the transfers that wait end with an error, and the next ones go well
//   skip PORT              the oldest waiting transfer ends with an error, the next with a packet
//   deaf PORT              writes are never taken
//   forbid PORT            nobody may open the node
//   driver PORT            answers "kernel" or "ours": who has the interface

#include <linux/usb/ch9.h>
#include <linux/usbdevice_fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <umockdev.h>

#include <cstring>
#include <deque>
#include <list>
#include <mutex>
#include <thread>

#include "tests/rigs/Firmware.h"
#include "tests/rigs/Rig.h"
#include "tests/support/UsbGadget.h"

namespace qor::testing {
namespace {

constexpr char kPreload[] = "libumockdev-preload.so.0";

// Commands come on the main thread, the child's requests on umockdev's.
std::recursive_mutex gMutex;

// A part of the child's memory, which is written back when the request is answered.
using ChildMemory = std::shared_ptr<UMockdevIoctlData>;

// Follows the child's pointer at `pointerOffset` in `holder` and fetches `size` bytes from behind
// it. The result is a copy on this side.
ChildMemory Resolve(UMockdevIoctlData* holder, size_t pointerOffset, size_t size) {
  UMockdevIoctlData* data = umockdev_ioctl_data_resolve(holder, pointerOffset, size, nullptr);
  if (!data) std::abort();
  return {data, g_object_unref};
}

// A transfer that the child has submitted. The record's client_addr is its address in the child,
// by which Discard finds it.
struct Urb {
  UMockdevIoctlClient* client;
  ChildMemory record;
  ChildMemory buffer;

  usbdevfs_urb& Fields() const { return *reinterpret_cast<usbdevfs_urb*>(record->data); }
};

Bytes Descriptors(const UsbDeviceInfo& info) {
  const auto low = [](unsigned number) { return static_cast<uint8_t>(number); };
  const auto high = [](unsigned number) { return static_cast<uint8_t>(number >> 8); };
  // The configuration's total length counts 9 bytes for itself, 9 for the interface and 7 for each
  // endpoint: 32 with two endpoints.
  const uint8_t count = low(info.endpoints.size());
  // clang-format off
  Bytes bytes = {
      18, USB_DT_DEVICE, 0x00, 0x02, 0, 0, 0, 64, low(info.vendorId), high(info.vendorId),
          low(info.productId), high(info.productId), 0x23, 0x01, 0, /* product string */ 2, 0, 1,
      9, USB_DT_CONFIG, low(18 + 7 * count), 0, 1, 1, 0, 0x80, 50,
      9, USB_DT_INTERFACE, 0, 0, count, low(info.isHid ? USB_CLASS_HID : 0xFF), 0, 0, 0};
  // clang-format on
  for (const UsbEndpoint& endpoint : info.endpoints) {
    // The transfer types of an endpoint descriptor: 2 is bulk, 3 is interrupt. The high byte of
    // the packet size is written as 0, so sizes up to 255 fit.
    const uint8_t type = endpoint.type == UsbTransferType::kBulk ? 2 : 3;
    bytes.insert(bytes.end(), {7, USB_DT_ENDPOINT, endpoint.address, type,
                               low(endpoint.maxPacketSize), 0, endpoint.interval});
  }
  return bytes;
}

// A device from plugging in until the rig ends: the child may keep its node open that long.
class PluggedDevice {
 public:
  PluggedDevice(UMockdevTestbed* testbed, int port, int address, UsbGadget gadget)
      : mTestbed(testbed),
        mGadget(std::move(gadget)),
        mPath("/devices/usb3/3-" + std::to_string(port)) {
    // What the device says is framed into packets and queued; the child gets them when it reaps.
    mGadget.device->Attach([this](const Bytes& bytes) {
      for (Bytes& packet : UsbGadget::Frame(mGadget.framing, bytes)) Send(std::move(packet));
    });
    char node[32];
    std::snprintf(node, sizeof node, "/dev/bus/usb/003/%03d", address);
    mNode = node;
    // The handler is attached before the tree gets the device, so whoever finds the device there
    // can already use its node.
    UMockdevIoctlBase* handler = umockdev_ioctl_base_new();
    g_signal_connect(handler, "handle-ioctl", G_CALLBACK(OnRequest), this);
    g_signal_connect(handler, "client-vanished", G_CALLBACK(OnClosed), this);
    umockdev_testbed_attach_ioctl(mTestbed, node, handler, nullptr);

    // umockdev's text format: the path, the node without "/dev/", then properties, attributes and
    // the descriptors as hex digits.
    std::string text = "P: " + mPath + "\nN: " + mNode.substr(5) + "\nE: DEVNAME=" + mNode +
                       "\nE: SUBSYSTEM=usb\nE: DEVTYPE=usb_device\nA: busnum=3\\n\nA: devnum=" +
                       std::to_string(address) +
                       "\\n\nA: speed=12\\n\nA: bConfigurationValue=1\\n\nH: descriptors=";
    for (const uint8_t byte : Descriptors(mGadget.info))
      text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    if (!umockdev_testbed_add_from_string(mTestbed, (text + "\n").c_str(), nullptr)) std::abort();
  }

  void Unplug(int error) {
    {
      // The lock covers only the state, not the calls into the testbed, so the child's requests go
      // on being answered during those.
      const std::lock_guard lock(gMutex);
      // From here requests get ENODEV, except that transfers completed below can still be reaped.
      mIsPlugged = false;
      while (!mWaiting.empty()) Complete(mWaiting.begin(), error);
    }
    umockdev_testbed_uevent(mTestbed, ("/sys" + mPath).c_str(), "remove");
    umockdev_testbed_remove_device(mTestbed, ("/sys" + mPath).c_str());
  }

  void Sleep(int error) {
    const std::lock_guard lock(gMutex);
    while (!mWaiting.empty()) Complete(mWaiting.begin(), error);
    // The child loses its claim without being told: its next submit gets EBUSY and its release
    // EINVAL, until it claims again.
    mOwner = nullptr;
    mHasKernelDriver = true;
  }

  void Send(Bytes packet) {
    const std::lock_guard lock(gMutex);
    // Without an owner nobody could read the packet, so it is dropped. Otherwise it only waits
    // here; ServeReads puts it into a transfer.
    if (mOwner) mToHost.push_back(std::move(packet));
  }
  void Stall() { mIsStalled = true; }
  void Glitch() {
    const std::lock_guard lock(gMutex);
    while (!mWaiting.empty()) Complete(mWaiting.begin(), EPROTO);
  }
  void Skip() {
    const std::lock_guard lock(gMutex);
    // Needs a transfer that waits, and a second one to take the packet. Both complete under one
    // lock, so the child reaps the error first.
    Complete(mWaiting.begin(), EPROTO);
    mToHost.push_back(NumberedPacket(0));
    ServeReads();
  }
  void Deafen() { mIsDeaf = true; }
  void Forbid() { chmod((umockdev_testbed_get_root_dir(mTestbed) + mNode).c_str(), 0); }
  bool HasKernelDriver() const { return mHasKernelDriver; }

 private:
  static gboolean OnRequest(UMockdevIoctlBase*, UMockdevIoctlClient* client, PluggedDevice* self) {
    std::unique_lock lock(gMutex);
    const int error = self->Answer(client);
    // Let go before the sleep, so commands on the main thread don't have to wait for it.
    lock.unlock();
    // The node is a plain file, always ready, so libusb asks without rest.
    if (error == EAGAIN) std::this_thread::sleep_for(std::chrono::microseconds(200));
    // The child's ioctl returns -1 with this errno, or 0.
    umockdev_ioctl_client_complete(client, error ? -1 : 0, error);
    return true;
  }

  static void OnClosed(UMockdevIoctlBase*, UMockdevIoctlClient* client, PluggedDevice* self) {
    const std::lock_guard lock(gMutex);
    const auto isIts = [client](const Urb& urb) { return urb.client == client; };
    // Nobody is left to reap these, and their client pointer is about to become invalid. Closing
    // the node doesn't bring the kernel's driver back.
    self->mWaiting.remove_if(isIts);
    self->mCompleted.remove_if(isIts);
    if (self->mOwner == client) self->mOwner = nullptr;
  }

  // 0 or an errno.
  int Answer(UMockdevIoctlClient* client) {
    UMockdevIoctlData* argument = umockdev_ioctl_client_get_arg(client);
    const gulong request = umockdev_ioctl_client_get_request(client);
    // Comes before the check for unplugging, since what was completed by then is still to be
    // handed out, as the capabilities below promise.
    if (request == USBDEVFS_REAPURBNDELAY) return Reap(client, argument);
    if (!mIsPlugged) return ENODEV;
    switch (request) {
      case USBDEVFS_GET_CAPABILITIES:
        *reinterpret_cast<uint32_t*>(Resolve(argument, 0, sizeof(uint32_t))->data) =
            USBDEVFS_CAP_NO_PACKET_SIZE_LIM | USBDEVFS_CAP_REAP_AFTER_DISCONNECT;
        return 0;
      case USBDEVFS_SETCONFIGURATION:
        // Refused while anyone has the interface, even if it is the caller.
        return mHasKernelDriver || mOwner ? EBUSY : 0;
      case USBDEVFS_CLAIMINTERFACE:
        return mHasKernelDriver ? EBUSY : Claim(client);
      // Takes the interface from the kernel's driver, where a plain claim is refused, but not from
      // another owner.
      case USBDEVFS_DISCONNECT_CLAIM:
        return Claim(client);
      case USBDEVFS_RELEASEINTERFACE:
        if (mOwner != client) return EINVAL;
        mOwner = nullptr;
        return 0;
      case USBDEVFS_IOCTL:  // libusb uses it only to give the device back to its driver
        // The driver comes back only once the interface has been released.
        mHasKernelDriver = !mOwner;
        return 0;
      case USBDEVFS_CLEAR_HALT:
        mIsStalled = false;
        return 0;
      case USBDEVFS_SUBMITURB:
        return Submit(client, argument);
      case USBDEVFS_DISCARDURB:
        // The argument is the address of the child's URB itself, so it is taken as a number and
        // not followed.
        return Discard(*reinterpret_cast<gulong*>(argument->data));
      default:
        return ENOTTY;
    }
  }

  int Claim(UMockdevIoctlClient* client) {
    if (mOwner) return EBUSY;
    mOwner = client;
    mHasKernelDriver = false;
    // A new owner starts with an empty queue, without packets meant for the one before.
    mToHost.clear();
    return 0;
  }

  int Submit(UMockdevIoctlClient* client, UMockdevIoctlData* argument) {
    Urb urb{client, Resolve(argument, 0, sizeof(usbdevfs_urb)), nullptr};
    // A copy, because `urb` is moved into the list before the fields are used for the last time.
    // Endpoint 0 works without a claim.
    const usbdevfs_urb fields = urb.Fields();
    if (fields.endpoint != 0 && client != mOwner) return EBUSY;
    urb.buffer = Resolve(urb.record.get(), offsetof(usbdevfs_urb, buffer), fields.buffer_length);
    const Bytes bytes(urb.buffer->data, urb.buffer->data + fields.buffer_length);
    // Queued before it is handled, as Complete moves transfers out of mWaiting. Reads just stay
    // there until ServeReads finds a packet for them.
    const auto waiting = mWaiting.insert(mWaiting.end(), std::move(urb));
    if (fields.type == USBDEVFS_URB_TYPE_CONTROL) {
      Control(waiting, bytes);
    } else if (!(fields.endpoint & USB_DIR_IN)) {
      Take(waiting, bytes);
    }
    return 0;
  }

  void Control(std::list<Urb>::iterator urb, const Bytes& bytes) {
    // The last two of the 8 set-up bytes, the length, are left out of the comparison.
    const Bytes setUp(bytes.begin(), bytes.begin() + 6);
    // HID's SET_REPORT for an output report, which is how writes can come over endpoint 0. The
    // report starts after the set-up bytes.
    if (setUp == Hex("21 09 00 02 00 00") && mGadget.info.isHid)
      return Take(urb, {bytes.begin() + 8, bytes.end()});
    Bytes answer;
    if (setUp == Hex("80 06 02 03 09 04")) {
      // The first byte is the length: 0x12 is 18, for 2 bytes of header and 8 characters of 2
      // bytes each.
      answer = Hex("12 03 50 00 72 00 6f 00 62 00 65 00 20 00 b5 00 b0 00");  // "Probe µ°"
    } else if (setUp == Hex("80 00 00 00 00 00")) {
      answer = Hex("00 00");
    } else {
      // Any other request is refused as a stalled endpoint would do it.
      return Complete(urb, EPIPE);
    }
    // The buffer includes the 8 set-up bytes, so one of 12 bytes leaves room for 4. The reported
    // length doesn't count them.
    answer.resize(std::min(answer.size(), bytes.size() - 8));
    std::memcpy(urb->buffer->data + 8, answer.data(), answer.size());
    Complete(urb, 0, answer.size());
  }

  void Take(std::list<Urb>::iterator urb, const Bytes& bytes) {
    // The transfer stays in mWaiting until it is discarded or ended by another command.
    if (mIsDeaf) return;
    Complete(urb, 0, bytes.size());
    // The device may answer from within this call, through Send, which locks the mutex a second
    // time on this thread. The write is already completed, so the child reaps it before the
    // answer.
    mGadget.device->Receive(UsbGadget::Unframe(mGadget.framing, bytes));
  }

  int Discard(gulong address) {
    const auto urb = std::ranges::find(mWaiting, address,
                                       [](const Urb& urb) { return urb.record->client_addr; });
    // A transfer that has completed in the meantime can't be discarded; the child still gets it by
    // reaping.
    if (urb == mWaiting.end()) return EINVAL;
    Complete(urb, ENOENT);
    return 0;
  }

  // A read that has room for more than a packet would go on into the next one.
  void ServeReads() {
    for (auto next = mWaiting.begin(); next != mWaiting.end();) {
      // The iterator moves on first, because Complete puts this element into the other list.
      const auto urb = next++;
      if (!(urb->Fields().endpoint & USB_DIR_IN)) continue;
      const size_t room = urb->Fields().buffer_length;
      if (mToHost.empty()) {
        // A stall shows only after the queued packets have been read.
        if (mIsStalled) Complete(urb, EPIPE);
      } else if (room != mGadget.info.endpoints[0].maxPacketSize) {
        // The packet isn't used up and goes to the next read that has the right size.
        Complete(urb, EOVERFLOW);
      } else {
        std::ranges::copy(mToHost.front(), urb->buffer->data);
        Complete(urb, 0, mToHost.front().size());
        mToHost.pop_front();
      }
    }
  }

  // Expects the lock to be held and `urb` to be in mWaiting. Errors are stored negative, as the
  // kernel does. Splicing appends it to mCompleted, which keeps the order of completion for Reap.
  void Complete(std::list<Urb>::iterator urb, int error, size_t length = 0) {
    urb->Fields().status = -error;
    urb->Fields().actual_length = static_cast<int>(length);
    mCompleted.splice(mCompleted.end(), mWaiting, urb);
  }

  int Reap(UMockdevIoctlClient* client, UMockdevIoctlData* argument) {
    // Packets meet transfers here, when the child asks, and not when they are sent.
    ServeReads();
    const auto urb = std::ranges::find(mCompleted, client, &Urb::client);
    // An unplugged device gives ENODEV only after the client's last completed transfer has been
    // handed out.
    if (urb == mCompleted.end()) return mIsPlugged ? EAGAIN : ENODEV;
    // The child gets the address of its own URB back, with the status and data filled in.
    umockdev_ioctl_data_set_ptr(Resolve(argument, 0, sizeof(void*)).get(), 0, urb->record.get());
    mCompleted.erase(urb);
    return 0;
  }

  UMockdevTestbed* const mTestbed;
  const UsbGadget mGadget;
  const std::string mPath;
  std::string mNode;
  // These three are atomic because the main thread uses them without gMutex. The fields after them
  // need the lock.
  std::atomic<bool> mIsStalled = false;
  std::atomic<bool> mIsDeaf = false;
  std::atomic<bool> mHasKernelDriver = true;

  bool mIsPlugged = true;
  UMockdevIoctlClient* mOwner = nullptr;
  // Packets from the device that no transfer has taken yet.
  std::deque<Bytes> mToHost;
  std::list<Urb> mWaiting;
  std::list<Urb> mCompleted;
};

UsbGadget MakeGadget(const std::string& kind) {
  if (kind == "newer-hid") return UsbGadget::NewerHid(0, MakeMeasuringDevice());
  if (kind == "newer-bulk") return UsbGadget::NewerBulk(0, MakeMeasuringDevice());
  // Any kind but the three named ones gives a bulk gadget.
  return (kind == "hid" ? UsbGadget::Hid : UsbGadget::Bulk)(1, 0, std::make_shared<Echo>(),
                                                            UsbGadget::Framing::kNone);
}

int Run(char** command) {
  UMockdevTestbed* testbed = umockdev_testbed_new();
  // A list, because umockdev's handlers keep pointers to the devices. Entries stay after
  // unplugging; `ports` holds just what is plugged in now.
  std::list<PluggedDevice> devices;
  std::map<int, PluggedDevice*> ports;
  // Takes a lambda or a pointer to a member function. A free port makes `at` throw.
  const auto onDevice = [&](auto action) {
    return [&ports, action](std::istream& words) {
      std::invoke(action, *ports.at(Next<int>(words)));
      return "";
    };
  };
  const RigChild::Commands commands = {
      {"plug",
       [&](std::istream& words) {
         // Read in a statement of its own, since the order in which a call's arguments are
         // evaluated isn't fixed.
         const int port = Next<int>(words);
         // The list never shrinks, so addresses go 2, 3, 4 and a device plugged in again gets a
         // new one.
         ports[port] = &devices.emplace_back(testbed, port, 2 + devices.size(),
                                             MakeGadget(Next<std::string>(words)));
         return "";
       }},
      {"unplug",
       [&](std::istream& words) {
         // Extracting from a free port gives an empty handle, and the command does nothing.
         if (const auto port = ports.extract(Next<int>(words)))
           port.mapped()->Unplug(Next<int>(words));
         return "";
       }},
      {"sleep",
       [&](std::istream& words) {
         PluggedDevice& device = *ports.at(Next<int>(words));
         device.Sleep(Next<int>(words));
         return "";
       }},
      {"stream",
       [&](std::istream& words) {
         PluggedDevice& device = *ports.at(Next<int>(words));
         // The count is read once, at the start; packets are numbered from 0.
         for (int i = 0, count = Next<int>(words); i < count; ++i) device.Send(NumberedPacket(i));
         return "";
       }},
      {"empty", onDevice([](PluggedDevice& device) { device.Send({}); })},
      {"stall", onDevice(&PluggedDevice::Stall)},
      {"glitch", onDevice(&PluggedDevice::Glitch)},
      {"skip", onDevice(&PluggedDevice::Skip)},
      {"deaf", onDevice(&PluggedDevice::Deafen)},
      {"forbid", onDevice(&PluggedDevice::Forbid)},
      {"driver",
       [&](std::istream& words) {
         return ports.at(Next<int>(words))->HasKernelDriver() ? "kernel" : "ours";
       }},
  };

  RigChild child(command, {
                              // That sanitizer wants to be the first library; umockdev's has to be.
                              {"ASAN_OPTIONS", "verify_asan_link_order=0"},
                              // The radio is the other rig's, and must not be the machine's own.
                              {"DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nonexistent"},
                          });
  while (child.Serve(commands)) {
  }
  const int code = child.ExitCode();
  g_object_unref(testbed);
  return code;
}

}  // namespace
}  // namespace qor::testing

int main(int, char** argv) {
  // The preload library takes effect only when a program starts, so the first run sets the
  // variable and starts itself again with the same arguments. The second run finds it and goes on,
  // and its child inherits it.
  const char* preloaded = std::getenv("LD_PRELOAD");
  if (preloaded && std::strstr(preloaded, qor::testing::kPreload))
    return qor::testing::Run(argv + 1);
  setenv("LD_PRELOAD", qor::testing::kPreload, 1);
  execv("/proc/self/exe", argv);
  // Reached only if the program couldn't be started again.
  return 127;
}
