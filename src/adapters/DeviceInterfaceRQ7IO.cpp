/*
 * Finds the devices of this family on USB and Bluetooth LE, and offers the small operations that
 * need one exchange or one library call. A search takes the USB departures noted so far, lists
 * each transport through library snapshots, and hands the result to the device list, twice if a
 * listed device had been unplugged. All listing goes through the library handle that Init stores
 * and Uninit takes away, so Init has to come first. BusyWait is the shared polling loop for
 * commands whose answer has to be asked for repeatedly.
 */
#include "src/adapters/DeviceInterfaceRQ7IO.h"

#include <algorithm>
#include <string_view>

#include "src/adapters/DeviceRQ7IO.h"
#include "src/adapters/TracedCall.h"
#include "src/host/Application.h"
#include "src/host/FeatureFlags.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sdk_shared/GTextUtils.h"
#include "src/sdk_shared/Identifiers.h"

namespace qor {
namespace {

// SearchForDevices goes through these rows in order and picks the instrument type when IsQZ()
// holds, else the plain one.
constexpr struct {
  RQ7IOTransport transport;
  DeviceType type;
  DeviceType instrumentType;  // in the instrument application
} kTransports[] = {
    {RQ7IO_TRANSPORT_USB, DeviceType::FEN_DIRECT, DeviceType::FEN_DIRECT_INSTRUMENT},
    {RQ7IO_TRANSPORT_BLE, DeviceType::FEN_DIRECT_BLE, DeviceType::FEN_DIRECT_INSTRUMENT_BLE},
};

// How the wireless devices that the instrument application offers begin their names.
constexpr std::string_view kInstrumentNames[] = {"HXL-GC ", "HXL-CVS ", "HXL-POL "};

constexpr std::string_view kSTMicroSerialNumbers[] = {
    "0P1", "0M1", "0H1", "0I1", "0K1", "0L1", "0F1", "061",
    "091", "021", "0C1", "031", "071", "011", "051", "0G1",
};

bool BeginsWithOneOf(std::string_view text, std::span<const std::string_view> beginnings) {
  return std::ranges::any_of(beginnings, [&](auto start) { return text.starts_with(start); });
}

std::vector<uint32_t> LibraryTypesToSearch() {
  const bool instruments = FeatureFlags::Instance()->IsFeatureEnabled(
      IsQZ() ? "ff-qz-use-rq7io-hxl-instrument-device-type"
             : "ff-kb-use-rq7io-hxl-instrument-device-type");
  // The feature flag chooses between the instrument and the generic type, so the two are never
  // searched for together. The heart-rate type comes on top.
  std::vector<uint32_t> types = {instruments ? RQ7IO_DEVTYPE_INSTRUMENT : RQ7IO_DEVTYPE_GENERIC};
  if (IsKB()) types.push_back(RQ7IO_DEVTYPE_HEART_RATE);
  return types;
}

uint16_t ProductIdOf(const std::string& usbName) {
  // Starts at 0 because the result of the call below isn't looked at. Whatever isn't the
  // instrument type gets the generic product id.
  uint32_t type = 0;
  RQ7IO_GetDeviceTypeFromDeviceName(usbName.c_str(), &type);
  return type == RQ7IO_DEVTYPE_INSTRUMENT ? sdk_shared::kInstrumentProductId
                                          : sdk_shared::kGenericProductId;
}

// A USB name ends in its location: for location 0x1420 the name has to end in ";0x1420", in
// lower-case hex without leading zeros.
bool IsAtOneOf(const std::string& usbName, const std::vector<uint32_t>& locations) {
  return std::ranges::any_of(locations, [&](uint32_t location) {
    return usbName.ends_with(sdk_shared::GTextUtils::Format(";0x%x", location));
  });
}

}  // namespace

bool DeviceInterfaceRQ7IO::Init() {
  mLibrary = TRACED(*this, RQ7IO_Init, 1, 1);
  uint16_t majorNumber = 0, minorNumber = 0;
  RQ7IO_GetLibVersion(mLibrary, &majorNumber, &minorNumber);
  // The version is asked for and traced even when the library gave no handle; only the handle
  // decides the result.
  TraceLog("RQ7IO Version: %d.%d", majorNumber, minorNumber);
  return mLibrary != nullptr;
}

void DeviceInterfaceRQ7IO::Uninit() {
  // The exchange happens before the library is called, so other threads already read null from
  // mLibrary while the library shuts down.
  TRACED(*this, RQ7IO_Uninit, mLibrary.exchange(nullptr));
  mDepartures.StopWatching();
}

void DeviceInterfaceRQ7IO::EnableLogging(bool on) {
  TRACED(*this, RQ7IO_Diags_SetDebugTraceThreshold, mLibrary, on ? 6 : 1);
}

std::vector<DeviceInterfaceRQ7IO::Listing> DeviceInterfaceRQ7IO::List(
    std::span<const uint32_t> libraryTypes, uint32_t transport) {
  std::vector<Listing> found;
  for (const uint32_t type : libraryTypes) {
    uint32_t count = 0;
    // Each type needs a snapshot of its own. One that can't be opened is skipped and the other
    // types are still listed; one that was opened is closed after its entries are copied out. An
    // entry that can't be read is left out.
    const auto snapshot =
        TRACED(*this, RQ7IO_OpenDeviceListSnapshot, mLibrary, type, transport, &count, nullptr);
    if (!snapshot) continue;
    for (uint32_t i = 0; i < count; ++i) {
      char name[RQ7IO_MAX_SIZE_DEVICE_NAME], friendlyName[RQ7IO_MAX_SIZE_DEVICE_NAME];
      int32_t signal = 0;
      if (TRACED(*this, RQ7IO_DeviceListSnapshot_GetNthEntry, snapshot, i, name, sizeof name,
                 friendlyName, sizeof friendlyName, &signal) == 0) {
        found.push_back({name, friendlyName, signal});
      }
    }
    TRACED(*this, RQ7IO_CloseDeviceListSnapshot, snapshot);
  }
  return found;
}

void DeviceInterfaceRQ7IO::SearchForDevices() {
  // Taken before the listing, so that the list is compared with departures that came before it.
  const std::vector<uint32_t> departed = mDepartures.Take();
  std::vector<DeviceDesc> found, stayed;
  for (const auto& [transport, type, instrumentType] : kTransports) {
    const bool isUsb = transport == RQ7IO_TRANSPORT_USB;
    uint32_t newDevices = 0;
    // USB is searched explicitly before it is listed. Bluetooth isn't, since its discovery is
    // switched on by StartBluetoothDiscovery. If the USB search fails, the USB row adds nothing to
    // this round's list.
    if (isUsb && TRACED(*this, RQ7IO_SearchForDevices, mLibrary, RQ7IO_DEVTYPE_GENERIC, transport,
                        nullptr, &newDevices) != 0) {
      continue;
    }
    for (const Listing& entry : List(LibraryTypesToSearch(), transport)) {
      // The filter looks at the friendly name, while the description below carries the library's
      // name.
      if (IsQZ() && !isUsb && !BeginsWithOneOf(entry.friendlyName, kInstrumentNames)) continue;
      found.push_back({IsQZ() ? instrumentType : type, entry.name, entry.signal});
      if (isUsb) mDepartures.Watch(ProductIdOf(entry.name));
      // A device at a location that was unplugged is missing from `stayed` even though it is
      // listed again. Bluetooth devices are in both lists.
      if (!isUsb || !IsAtOneOf(entry.name, departed)) stayed.push_back(found.back());
    }
  }
  // With two devices found and one of them replugged, the first update lists one and the second
  // lists two, so the replugged one drops out of the list before it is entered again. When nobody
  // left, the lists are equally long and one update is enough.
  if (stayed.size() < found.size()) UpdateDeviceList(stayed);
  UpdateDeviceList(found);
}

std::shared_ptr<Device> DeviceInterfaceRQ7IO::CreateDevice(DeviceDesc description) {
  return Device::Create<DeviceRQ7IO>(description.type, description.name, *this);
}

bool DeviceInterfaceRQ7IO::StartBluetoothDiscovery() {
  return TRACED(*this, RQ7IO_EnableAutoDeviceDiscoveryAcrossCommTransport, mLibrary,
                RQ7IO_DEVTYPE_GENERIC, RQ7IO_TRANSPORT_BLE) == 0;
}

bool DeviceInterfaceRQ7IO::StopBluetoothDiscovery() {
  return TRACED(*this, RQ7IO_DisableAutoDeviceDiscoveryAcrossCommTransport, mLibrary,
                RQ7IO_DEVTYPE_GENERIC, RQ7IO_TRANSPORT_BLE) == 0;
}

int DeviceInterfaceRQ7IO::NumScannedBleDevices() {
  return static_cast<int>(ScannedBleDevices().size());
}

std::vector<std::string> DeviceInterfaceRQ7IO::ScannedBleDevices() {
  // These types are fixed and don't follow the feature flag, and the names aren't filtered as they
  // are in a search.
  constexpr uint32_t kTypes[] = {RQ7IO_DEVTYPE_GENERIC, RQ7IO_DEVTYPE_HEART_RATE};
  std::vector<std::string> names;
  for (const Listing& entry : List(kTypes, RQ7IO_TRANSPORT_BLE)) names.push_back(entry.name);
  return names;
}

bool DeviceInterfaceRQ7IO::LockDevice(Device& device) {
  // Without a handle the library isn't called, and the attempt is traced as failed.
  const bool locked = device.GetHandle() &&
                      RQ7IO_Device_Lock(device.GetHandle(), KBW_RQ7IO_TIMEOUT_MS_DEFAULT) == 0;
  TraceLog("RQ7IO_Device_Lock(%p): %s", device.GetHandle(), locked ? "success" : "failed");
  return locked;
}

bool DeviceInterfaceRQ7IO::UnlockDevice(Device& device) {
  const bool unlocked = device.GetHandle() && RQ7IO_Device_Unlock(device.GetHandle()) == 0;
  TraceLog("RQ7IO_Device_Unlock(%p): %s", device.GetHandle(), unlocked ? "success" : "failed");
  return unlocked;
}

bool DeviceInterfaceRQ7IO::Identify(Device& device) {
  DeviceRQ7IO* const newer = DeviceRQ7IO::IfOpen(device);
  return newer && newer->Ask(RQ7IO_CMD_ID_IDENTIFY);
}

void DeviceInterfaceRQ7IO::CheckBattery(Device& device) {
  DeviceRQ7IO* const newer = DeviceRQ7IO::IfOpen(device);
  RQ7IOStatus status;
  // The status is read only after a successful answer; otherwise the battery keeps its last known
  // state.
  if (newer && newer->Ask(RQ7IO_CMD_ID_GET_STATUS, {}, RQ7IO_wire::BytesOf(status))) {
    device.SetBattery(status.chargerState == 1, status.batteryPercent);
  }
}

// While a device connects its channels follow what it has stored, which mustn't be written back
// half done.
bool DeviceInterfaceRQ7IO::SavePreferences(Device& device) {
  const DeviceRQ7IO* const newer = DeviceRQ7IO::IfOpen(device);
  // Having nothing to store counts as success.
  if (!newer || !newer->StoresChannelMask() || !device.IsConnected()) return true;
  const uint32_t mask = newer->GetEnabledChannelMask();
  Log(LogLevel::kNote, "Setting new Default channel Mask: %d", mask);
  return TRACED(*this, RQ7IO_SetMeasurementChannelDefaultActivationMask, device.GetHandle(), mask,
                KBW_RQ7IO_TIMEOUT_MS_DEFAULT) == 0;
}

void DeviceInterfaceRQ7IO::SignalError(Device& device, DeviceError error) {
  if (error == DeviceError::REMOTE_LOGGING_SETUP_FAILED ||
      error == DeviceError::REMOTE_LOGGING_RETRIEVAL_FAILED) {
    // Neither of the two logging errors reaches SetError from here; the client sees the closed
    // device and a communication failure.
    DisconnectDevice(device);
    error = DeviceError::COMMUNICATION_FAILED;
  }
  device.SetError(error);
}

bool DeviceInterfaceRQ7IO::DeviceHasSTMicro(const Device& device) {
  return BeginsWithOneOf(device.GetSerialNumber(), kSTMicroSerialNumbers);
}

int DeviceInterfaceRQ7IO::BusyWait(DeviceRQ7IO& device, RQ7IOCommand command,
                                   std::span<const uint8_t> payload, std::span<uint8_t> response,
                                   int timeoutMs, const std::function<bool()>& goOn,
                                   int intervalMs) {
  // The deadline is set once, before the first exchange, so the time spent in exchanges counts
  // too.
  const auto deadline = Deadline::InMilliseconds(timeoutMs);
  while (!device.IsLeaving()) {
    TraceLog("RQ7IO BusyWait loop iteration!");
    // The exchange fills the buffer that goOn looks at, so it has to come first in each round.
    if (const int result = device.Exchange(command, payload, response); result != 0) {
      TraceLog(
          "RQ7IO BusyWait: command = 0x%x. SendCmdAndGetResponse() got non-zero result code = "
          "%d. Exiting.",
          command, result);
      return result;
    }
    if (!goOn()) {
      TraceLog("RQ7IO BusyWait: command = 0x%x. Loop evaluation canceled wait loop. Exiting.",
               command);
      return 0;
    }
    // Checked only after goOn has seen the answer, so an answer that ends the wait counts even if
    // it came late. With a timeout of 1000 ms and 20 ms between rounds, the sleeps alone limit the
    // loop to about 50 exchanges.
    if (timeoutMs != 0 && deadline.HasPassed()) {
      TraceLog("RQ7IO BusyWait: command = 0x%x. Timed out while waiting %d ms.", command,
               timeoutMs);
      break;
    }
    Clock::Sleep(intervalMs / 1000.0);
  }
  return -1;
}

}  // namespace qor
