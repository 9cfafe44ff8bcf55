#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "src/platform/Mutex.h"
#include "src/platform/UsbHost.h"
#include "src/sdk_shared/usb/UsbCodes.h"

namespace sdk_shared::usb {

// A device that was found, and whether it is to be used as a HID device or through bulk pipes.
struct Spec {
  std::shared_ptr<qor::UsbHost> host;
  qor::UsbDeviceInfo info;
  bool isHid = false;

  bool IsAttached() const;

  // One of the device's strings in UTF-8; empty when it has none.
  Status ReadString(qor::UsbString which, std::string& text) const;
};

using SpecArray = std::vector<Spec>;

// Every device can be used through its pipes, but only HID devices are found as such.
SpecArray FindSpecs(uint32_t vendorId, uint32_t productId, bool isHid);

Status ToStatus(qor::UsbResult result);

// Opens the device, and remembers whether this process had the right to.
Status OpenOnce(const Spec& spec, std::unique_ptr<qor::UsbConnection>& connection);

// Whether the right was missing when the device at the location with which `name` starts was last
// opened. The libraries' flat functions only say that opening failed.
bool IsDenied(const std::string& name);

// Collects the locations at which devices of one kind come and go. Those that are attached at the
// start count as having come. Any thread may take them.
class Notifications {
 public:
  Notifications(uint32_t vendorId, uint32_t productId, bool isHid);

  // The oldest location; 0 when there is none.
  uint32_t Take(bool arrived) EXCLUDES(mMutex);

 private:
  qor::Mutex mMutex;
  std::deque<uint32_t> mAdded GUARDED_BY(mMutex);
  std::deque<uint32_t> mRemoved GUARDED_BY(mMutex);
  const std::shared_ptr<qor::UsbHost> mHost = qor::UsbHost::Current();
  std::unique_ptr<qor::UsbWatch> mWatch;
};

}  // namespace sdk_shared::usb
