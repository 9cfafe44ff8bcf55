// The flat functions for the library as a whole, for finding devices and for opening them.

#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"

#include <algorithm>
#include <chrono>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLSensor.h"
#include "src/RQ7IO_lib/DeviceNames.h"
#include "src/RQ7IO_lib/FenWirelessMgr.h"
#include "src/RQ7IO_lib/GUSBPipeDevice.h"
#include "src/RQ7IO_lib/RQ7DeviceMgr.h"
#include "src/RQ7IO_lib/RQ7IO_lib_instance.h"
#include "src/RQ7IO_lib/TraceFormat.h"
#include "src/RQ7IO_lib/Wireless.h"
#include "src/sdk_shared/Identifiers.h"

using namespace RQ7IO_sdk;

namespace {

constexpr uint16_t kMajorVersion = 1;
constexpr uint16_t kMinorVersion = 66;

// Shows in a log how fine the system's clock is.
void TraceClockSteps() {
  const auto now = [] {
    return static_cast<long long>(std::chrono::system_clock::now().time_since_epoch().count());
  };
  long long readings[3] = {now()};
  // Spins until the clock's value changes, twice, so the differences between the three readings
  // show its steps. Readings of 5000, 6000 and 7000 would mean steps of 1000 counts.
  for (int i = 1; i < 3; ++i) {
    do readings[i] = now();
    while (readings[i] == readings[i - 1]);
  }
  // The message below has level 7, so the threshold is raised to 7 for it; `exchange` hands back
  // the earlier value, which is restored afterwards.
  const int threshold = g_RQ7IOsubsystemTraceThreshold.exchange(7);
  RQ7IO_TRACE(7, "chrono timestamps = %lld , %lld , %lld", readings[0], readings[1], readings[2]);
  g_RQ7IOsubsystemTraceThreshold = threshold;
}

std::vector<GPortRef> UsbPorts(const DeviceKind& kind) {
  std::vector<GPortRef> ports;
  for (const std::string& location :
       GUSBPipeDevice::OSGetAvailableDevicesOfType(sdk_shared::kUsbVendorId, kind.productId)) {
    // A USB port brings no display name of its own, so its location fills both texts.
    ports.emplace_back(kPortTypeUSB, static_cast<int>(kind.type), location, location);
  }
  return ports;
}

// Nothing when devices of this type can't be on this transport.
std::optional<std::vector<GPortRef>> ListPorts(uint32_t deviceType, uint32_t transport) {
  // An empty list and no list differ for the caller: the first becomes a snapshot with 0 entries,
  // the second a null handle. A `productId` of 0 rules a kind out on USB, an `interfaceType` of 0
  // on Bluetooth LE.
  const DeviceKind* kind = FindDeviceKind(deviceType);
  if (!kind) return std::nullopt;
  if (transport == RQ7IO_TRANSPORT_USB && kind->productId != 0) return UsbPorts(*kind);
  if (transport == RQ7IO_TRANSPORT_BLE && kind->interfaceType != 0) return WirelessPorts(*kind);
  return std::nullopt;
}

// Null for a port that can't be opened.
CRQ7IODevice::Manager ManagerFor(const GPortRef& port) {
  // The manager depends on the transport and on whether the kind speaks packets. USB takes only
  // kinds that do; a wireless port takes both sorts, but its location must also be a known
  // peripheral, so a well-formed name alone isn't enough to open it.
  const DeviceKind* kind = FindDeviceKind(port.deviceType);
  if (!kind) return nullptr;
  if (port.portType == kPortTypeUSB)
    return kind->speaksPackets ? genericRQ7DeviceMgrCallback : nullptr;
  if (kind->interfaceType == 0 || !IsKnownPeripheral(port.location)) return nullptr;
  return kind->speaksPackets ? purpleRQ7DeviceMgrCallback : blueRQ7DeviceMgrCallback;
}

// Needs a live library as well as the right transport, so the scan functions below fail after
// RQ7IO_Uninit.
bool IsWireless(RQ7IO_LIBRARY_HANDLE library, uint32_t transport) {
  return transport == RQ7IO_TRANSPORT_BLE && RQ7IO_lib_instance::Find(library);
}

RQ7IOOpenParams ReadOpenParams(const void* parameters, uint32_t size) {
  // Only sizes 1 and 8, the whole record, are read. With another size, such as 2, the bytes are
  // ignored and both options stay off, yet the open goes ahead.
  if (!parameters || (size != 1 && size != sizeof(RQ7IOOpenParams))) return {};
  return RQ7IO_wire::RecordFrom<RQ7IOOpenParams>({static_cast<const uint8_t*>(parameters), size});
}

// One more hold than the calling function's own.
bool LockAndKeep(RQ7IO_DEVICE_HANDLE handle, int waitMs) {
  const LockedDevice device(handle, waitMs);
  // `device` gives up its own hold on return, so this second one is what the caller keeps. It can
  // be taken with no wait, because this thread already has the lock and locks nest.
  return device && device->DeviceLock().TryLock(0);
}

}  // namespace

RQ7IO_LIBRARY_HANDLE RQ7IO_Init(uint8_t, uint8_t enableBluetooth) {
  TraceClockSteps();
  // Runs before the instance is made, and so before a first device can be opened.
  InitSensorDefaultDDSRecs();
  RQ7IO_lib_instance* const instance = RQ7IO_lib_instance::Init(enableBluetooth != 0);
  RQ7IO_TRACE(5, "RQ7IO_Init() reports version %d.%d of RQ7IO library", kMajorVersion,
              kMinorVersion);
  return instance;
}

int32_t RQ7IO_Uninit(RQ7IO_LIBRARY_HANDLE library) {
  return RQ7IO_lib_instance::Uninit(library) ? 0 : -1;
}

// The handle isn't looked at, so this works before RQ7IO_Init too. Either pointer may be null.
int32_t RQ7IO_GetLibVersion(RQ7IO_LIBRARY_HANDLE, uint16_t* majorNumber, uint16_t* minorNumber) {
  if (majorNumber) *majorNumber = kMajorVersion;
  if (minorNumber) *minorNumber = kMinorVersion;
  return 0;
}

RQ7IOLogFunc RQ7IO_Log_SetFunc(RQ7IOLogFunc function) {
  return GUtils::SetLogFunc(function);
}

void RQ7IO_Log_SetFilter(bool (*filter)(const char* domain, int level)) {
  GUtils::SetLogFilter(filter);
}

int32_t RQ7IO_Diags_SetDebugTraceThreshold(RQ7IO_LIBRARY_HANDLE, int32_t threshold) {
  // The threshold is one global for the whole process, not a part of the instance; the handle is
  // ignored.
  g_RQ7IOsubsystemTraceThreshold = threshold;
  return 0;
}

int32_t RQ7IO_Diags_GetDebugTraceThreshold(RQ7IO_LIBRARY_HANDLE, int32_t* threshold) {
  if (threshold) *threshold = g_RQ7IOsubsystemTraceThreshold;
  return 0;
}

int32_t RQ7IO_EnableAutoDeviceDiscoveryAcrossCommTransport(RQ7IO_LIBRARY_HANDLE library, uint32_t,
                                                           uint32_t transport) {
  // Passes on the answer of SwitchWirelessScan, so a caller must be ready for codes other than 0
  // and -1.
  return IsWireless(library, transport) ? SwitchWirelessScan(true) : -1;
}

int32_t RQ7IO_DisableAutoDeviceDiscoveryAcrossCommTransport(RQ7IO_LIBRARY_HANDLE library, uint32_t,
                                                            uint32_t transport) {
  return IsWireless(library, transport) ? SwitchWirelessScan(false) : -1;
}

int32_t RQ7IO_IsAutoDeviceDiscoveryEnabledAcrossCommTransport(RQ7IO_LIBRARY_HANDLE library,
                                                              uint32_t, uint32_t transport) {
  // A wrong transport or a dead handle also answers 0, just like a scan that is off.
  return IsWireless(library, transport) && IsWirelessScanOn() ? 1 : 0;
}

int32_t RQ7IO_SearchForDevices(RQ7IO_LIBRARY_HANDLE library, uint32_t, uint32_t transport,
                               const void*, uint32_t* newDevices) {
  if (newDevices) *newDevices = 0;
  return RQ7IO_lib_instance::Find(library) && transport == RQ7IO_TRANSPORT_USB ? 0 : -1;
}

RQ7IO_SNAPSHOT_HANDLE RQ7IO_OpenDeviceListSnapshot(RQ7IO_LIBRARY_HANDLE library,
                                                   uint32_t deviceType, uint32_t transport,
                                                   uint32_t* count, uint32_t* reserved) {
  // Cleared before the checks, so that a call that fails leaves zeros.
  if (count) *count = 0;
  if (reserved) *reserved = 0;
  const auto instance = RQ7IO_lib_instance::Find(library);
  if (!instance) return nullptr;
  const auto ports = ListPorts(deviceType, transport);
  if (!ports) return nullptr;
  RQ7IO_lib_instance::Snapshot names;
  for (const GPortRef& port : *ports) {
    // With its zero byte, a name must fit the buffer that callers bring.
    const auto name = RQ7IO_ConvertPortRefToDeviceName(port);
    // So 219 bytes is the longest name listed. Ports dropped here aren't counted either, which
    // keeps `count` equal to the valid indexes.
    if (name && name->size() < RQ7IO_MAX_SIZE_DEVICE_NAME) names.push_back(*name);
  }
  // Must come before the move, which gives the names away.
  if (count) *count = static_cast<uint32_t>(names.size());
  return instance->AddSnapshot(std::move(names));
}

int32_t RQ7IO_DeviceListSnapshot_GetNthEntry(RQ7IO_SNAPSHOT_HANDLE snapshot, uint32_t index,
                                             char* name, uint32_t nameSize, char* displayName,
                                             uint32_t displayNameSize, int32_t* signal) {
  const auto instance = RQ7IO_lib_instance::Current();
  const auto entry = instance ? instance->SnapshotEntry(snapshot, index) : std::nullopt;
  // The snapshot holds only full device names, so the display name and the location are parsed out
  // of the entry again. Each step passes an empty result on, and the one test below catches them
  // all.
  const auto port = entry ? RQ7IO_ConvertDeviceNameToPortRef(entry->c_str()) : std::nullopt;
  if (!port || !name || nameSize == 0) return -1;
  CopyText(*entry, name, nameSize);
  CopyText(port->displayName, displayName, displayNameSize);
  if (signal) *signal = port->portType == kPortTypeBluetoothLE ? WirelessSignal(port->location) : 0;
  return 0;
}

int32_t RQ7IO_CloseDeviceListSnapshot(RQ7IO_SNAPSHOT_HANDLE snapshot) {
  const auto instance = RQ7IO_lib_instance::Current();
  return instance && instance->RemoveSnapshot(snapshot) ? 0 : -1;
}

int32_t RQ7IO_GetDeviceTypeFromDeviceName(const char* name, uint32_t* deviceType) {
  const std::optional<uint32_t> type = DeviceTypeInName(name);
  // A null `deviceType` fails even when the name holds a type.
  if (!type || !deviceType) return -1;
  *deviceType = *type;
  return FindDeviceKind(*type) ? 0 : -1;
}

RQ7IO_DEVICE_HANDLE RQ7IO_Device_Open(RQ7IO_LIBRARY_HANDLE library, const char* name,
                                      const void* parameters, uint32_t parametersSize,
                                      uint32_t timeoutMs, RQ7IONotificationCallback callback,
                                      void* context) {
  const auto instance = RQ7IO_lib_instance::Find(library);
  const auto port = RQ7IO_ConvertDeviceNameToPortRef(name);
  if (!instance || !port) return nullptr;
  const CRQ7IODevice::Manager manager = ManagerFor(*port);
  // All refusals up to here come before anything is listed or started, so a null result leaves
  // nothing to close.
  if (!manager) return nullptr;
  const RQ7IOOpenParams params = ReadOpenParams(parameters, parametersSize);
  return instance->OpenDevice(*port,
                              {.openTimeoutMs = timeoutMs,
                               .readNVCacheAtOpen = params.readPrimaryBlock != 0,
                               .checkFiniteDataAtOpen = params.fetchFiniteData != 0,
                               .callback = callback,
                               .callbackContext = context},
                              manager);
}

int32_t RQ7IO_Device_GetOpenStatus(RQ7IO_DEVICE_HANDLE handle, uint32_t* status) {
  if (!status) return -1;
  // Waits 1 ms at most. A device that another thread holds therefore gives "error" together with
  // -1; only with the answer 0 is the status the device's own.
  const LockedDevice device(handle);
  *status = device ? device->GetOpenStatus() : RQ7IO_DEVICE_OPEN_STATUS_ERROR;
  return device ? 0 : -1;
}

int32_t RQ7IO_Device_Close(RQ7IO_DEVICE_HANDLE handle) {
  const auto instance = RQ7IO_lib_instance::Current();
  // Shares the device, so it outlives its removal from the list until this function returns.
  // Declared after `instance`, it is released first.
  const LockedDevice device(handle);
  if (!instance || !device) return -1;
  instance->CloseDevice(*device);
  return 0;
}

int32_t RQ7IO_Device_Lock(RQ7IO_DEVICE_HANDLE handle, uint32_t timeoutMs) {
  const uint32_t start = GUtils::OSGetTimeStamp();
  // Set before the first attempt, whose wait thus counts toward the limit. That attempt is made
  // even with a `timeoutMs` of 0.
  const auto deadline = qor::Deadline::InMilliseconds(timeoutMs);
  if (LockAndKeep(handle, 1)) return 0;
  GUtils::Trace(1,
                "**************** Very, very, very bad code detected - lock failed, now retry.***");
  RQ7IO_TRACE(7, "First lock attempt at time %u", start);
  while (!deadline.HasPassed()) {
    const auto instance = RQ7IO_lib_instance::Current();
    // Looked up again on each pass, so that the wait ends early once the device is closed or the
    // library has ended.
    if (!instance || !instance->FindDevice(handle)) break;
    RQ7IO_TRACE(7, "Lock retry time is %u", GUtils::OSGetTimeStamp());
    // Waits in slices of at most 100 ms, to get back to the check above. With a limit of 250 ms
    // the slices are about 100, 100 and 49 ms after the first attempt's 1 ms. The lower bound
    // keeps a remainder under 1 ms from being cut to 0.
    const double waitMs = std::clamp(deadline.SecondsLeft() * 1000, 1.0, 100.0);
    if (LockAndKeep(handle, static_cast<int>(waitMs))) return 0;
  }
  return -1;
}

int32_t RQ7IO_Device_Unlock(RQ7IO_DEVICE_HANDLE handle) {
  const LockedDevice device(handle);
  if (!device) return -1;
  // Drops a hold from an earlier open or lock; `device` drops its own on return. Straight after an
  // open the holds go from 1 to 2, then to 1 here and to 0 at the end, when other threads can take
  // the device.
  device->DeviceLock().Unlock();
  return 0;
}

RQ7IO_DEVICE_HANDLE RQ7IO_ConvertPersistentDeviceIdToDeviceHandle(uint32_t deviceId) {
  const auto instance = RQ7IO_lib_instance::Current();
  // Neither locks the device nor keeps it alive: the result is a bare handle, which the other
  // functions look up again. A thread that doesn't have the device must still call
  // RQ7IO_Device_Lock.
  return instance ? instance->FindDeviceById(deviceId) : nullptr;
}

int32_t RQ7IO_GetNthAvailableCommTransport() {
  return -1;
}

int32_t RQ7IO_RegisterCallbackForDeviceListNotifications() {
  return -1;
}

int32_t RQ7IO_DeregisterCallbackForDeviceListNotifications() {
  return -1;
}

int32_t RQ7IO_TimeSyncAllDevices() {
  // Sets no clock, yet answers 0, so success here tells a caller nothing about the devices' time.
  GUtils::Trace(1, "RQ7IO_TimeSyncAllDevices() is stubbed out.");
  return 0;
}
