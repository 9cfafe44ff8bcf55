/*
 * Finds USB devices through the host, opens them and translates the host's results into status
 * codes. FindSpecs pairs each match with a shared pointer to the host, so a Spec can be read or
 * opened later without a new search. OpenOnce and IsDenied share one set of locations behind a
 * mutex: the first records refusals, the second looks them up by device name. Notifications keeps
 * two queues, which the host's watch fills and Take empties.
 */
#include "src/sdk_shared/usb/UsbSpec.h"

#include <algorithm>
#include <cstdlib>
#include <set>

#include "src/platform/Unicode.h"
#include "src/sdk_shared/ByteOrder.h"

namespace sdk_shared::usb {
namespace {

// USB ids have 16 bits, so a wider value such as 0x10005 fits no device and the host is not asked.
bool AreUsbIds(uint32_t vendorId, uint32_t productId) {
  return vendorId <= UINT16_MAX && productId <= UINT16_MAX;
}

struct Denials {
  qor::Mutex mutex;
  std::set<uint64_t> locations GUARDED_BY(mutex);
};

// Never destroyed: a device's thread may still use it while the process ends.
Denials& TheDenials() {
  static Denials* const denials = new Denials();
  return *denials;
}

}  // namespace

bool Spec::IsAttached() const {
  return std::ranges::any_of(host->List(info.vendorId, info.productId),
                             [&](const auto& other) { return other.location == info.location; });
}

Status Spec::ReadString(qor::UsbString which, std::string& text) const {
  constexpr size_t kHeaderSize = 2;
  std::vector<uint8_t> descriptor;
  const Status status = ToStatus(host->ReadStringDescriptor(info, which, descriptor));
  if (status != kSuccess) return status;
  std::u16string units;
  // A string descriptor starts with a length and a type byte, then holds UTF-16 with the low byte
  // first: 04 03 41 00 gives "A". An odd last byte is ignored.
  for (size_t at = kHeaderSize; at + 1 < descriptor.size(); at += 2) {
    units += LoadLittleEndian<char16_t>(&descriptor[at]);
  }
  text = qor::Utf8FromUtf16(units);
  return kSuccess;
}

SpecArray FindSpecs(uint32_t vendorId, uint32_t productId, bool isHid) {
  SpecArray specs;
  if (!AreUsbIds(vendorId, productId)) return specs;
  const auto host = qor::UsbHost::Current();
  for (qor::UsbDeviceInfo& info : host->List(vendorId, productId)) {
    // The spec records the requested use, so a HID device that was searched for by its pipes gets
    // isHid false.
    if (info.isHid || !isHid) specs.push_back({host, std::move(info), isHid});
  }
  return specs;
}

Status ToStatus(qor::UsbResult result) {
  switch (result) {
    case qor::UsbResult::kOk:
      return kSuccess;
    case qor::UsbResult::kTimedOut:
      return kIOUSBTransactionTimeout;
    case qor::UsbResult::kStalled:
      return kIOUSBPipeStalled;
    case qor::UsbResult::kGone:
      return kIOReturnNoDevice;
    case qor::UsbResult::kBusy:
      return kIOReturnExclusiveAccess;
    case qor::UsbResult::kDenied:
      return kIOReturnNotPermitted;
    case qor::UsbResult::kCancelled:
      return kIOReturnAborted;
    case qor::UsbResult::kFailed:
      break;
  }
  return kIOReturnError;
}

Status OpenOnce(const Spec& spec, std::unique_ptr<qor::UsbConnection>& connection) {
  const qor::UsbResult result = spec.host->Open(spec.info, connection);
  Denials& denials = TheDenials();
  qor::MutexLock lock(denials.mutex);
  // Each attempt replaces the verdict: any result but a refusal, even busy, removes the location.
  if (result == qor::UsbResult::kDenied)
    denials.locations.insert(spec.info.location);
  else
    denials.locations.erase(spec.info.location);
  return ToStatus(result);
}

bool IsDenied(const std::string& name) {
  Denials& denials = TheDenials();
  qor::MutexLock lock(denials.mutex);
  // Base 0 accepts the "0x" prefix and parsing stops at the first character that is no digit.
  return denials.locations.contains(std::strtoull(name.c_str(), nullptr, 0));
}

Notifications::Notifications(uint32_t vendorId, uint32_t productId, bool isHid) {
  if (!AreUsbIds(vendorId, productId)) return;
  // mWatch is the last member and so is destroyed first, before the queues its callback fills.
  mWatch = mHost->Watch(vendorId, productId, [this, isHid](const auto& device, bool arrived) {
    if (isHid && !device.isHid) return;
    qor::MutexLock lock(mMutex);
    (arrived ? mAdded : mRemoved).push_back(device.location);
  });
}

uint32_t Notifications::Take(bool arrived) {
  qor::MutexLock lock(mMutex);
  std::deque<uint32_t>& locations = arrived ? mAdded : mRemoved;
  if (locations.empty()) return 0;
  const uint32_t oldest = locations.front();
  locations.pop_front();
  return oldest;
}

}  // namespace sdk_shared::usb
