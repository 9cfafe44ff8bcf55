/*
 * Opens a device and collects what the program needs to know about it: identity, firmware,
 * channels, runs it still holds, calibration and attributes. ConnectDevice leads through the
 * steps, whose order matters: Open sets the handle that the later queries pass to the library, and
 * ReadStatusAndChannels settles the default channel mask before SetUpChannel reads it. Many
 * queries that fail are merely logged or passed over, so ConnectDevice asks at the end whether the
 * device is still responsive and closes it if not. Channels known from an earlier connection are
 * updated rather than replaced.
 */
#include <algorithm>
#include <string_view>

#include "src/RQ7IO_lib/DeviceNames.h"
#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/adapters/DeviceRQ7IO.h"
#include "src/adapters/RQ7IOChannel.h"
#include "src/adapters/TracedCall.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/platform/Unicode.h"
#include "src/sdk_shared/usb/UsbSpec.h"

namespace qor {
namespace {

using RQ7IO_wire::BytesOf;

constexpr uint32_t kUsbOpenTimeoutMs = 3000;
constexpr uint32_t kBleOpenTimeoutMs = 25000;
constexpr uint32_t kOpenPollMs = 100;
// In bytes, 1048576. The length comes from the device's memory, so this bounds what ReadHXLMap
// allocates for it.
constexpr uint32_t kLongestMap = 1 << 20;
// A map of 1000 bytes gets 20 seconds. Even the longest one allowed gives 20971520 ms, which fits
// in 32 bits.
constexpr uint32_t kMapMsPerByte = 20;

// The order code has to match as a whole. The transport then decides between the two types.
constexpr struct {
  std::string_view orderCode;
  DeviceType onUsb;
  DeviceType onBle;
} kInstruments[] = {
    {"HXL-GC", DeviceType::GC_USB, DeviceType::GC_BLE},
    {"HXL-CVS", DeviceType::HXL_CVS_USB, DeviceType::HXL_CVS_BLE},
};

bool IsWireless(const Device& device) {
  return device.GetTransport() == DeviceTransport::BLE;
}

std::string VersionText(const RQ7IOFirmwareVersion& version) {
  return std::to_string(version.majorNumber) + "." + std::to_string(version.minorNumber) + "." +
         std::to_string(version.build.Get());
}

}  // namespace

bool DeviceInterfaceRQ7IO::ConnectDevice(Device& anyDevice) {
  auto* const device = dynamic_cast<DeviceRQ7IO*>(&anyDevice);
  if (!device) return false;
  DisconnectDevice(*device);  // after a close that failed, the name counts as open still
  if (!Open(*device)) {
    // The port is looked up just to explain the failure. Denied access is checked by USB location,
    // so wireless devices are left out.
    const auto port = RQ7IO_sdk::RQ7IO_ConvertDeviceNameToPortRef(device->GetName().c_str());
    if (port && !IsWireless(*device) && sdk_shared::usb::IsDenied(port->location))
      device->SetError(DeviceError::CONNECT_DENIED);
    return false;
  }
  ReadIdentity(*device);
  GetCalibrationInfo(*device);

  // A device that doesn't answer the status query yields flags of 0 and is treated as one that
  // can't record finite runs.
  const bool recordsFiniteRuns = ReadStatusAndChannels(*device) & RQ7IOStatus::kFiniteCollections;
  device->EnableFiniteCollections(recordsFiniteRuns);
  // False means that the wait for a run still being recorded didn't end well. The error is set
  // after the close.
  if (recordsFiniteRuns && !ReadFiniteState(*device)) {
    DisconnectDevice(*device);
    device->SetError(DeviceError::COMMUNICATION_FAILED);
    return false;
  }

  DiscoverCalibrationSteps(*device);
  DiscoverDeviceAttributes(*device);
  // Written on each connection, whatever the device was set to before.
  if (device->IsCVSDevice()) {
    double external = 1.0;
    WriteDeviceAttributeValue(*device, device->GetAttributeForId(kElectrodeType), external, true);
  }
  device->ReadNVMScratch();
  // The steps above mostly don't report their failures, so a device lost on the way is noticed
  // here.
  if (device->IsResponsive()) return true;
  DisconnectDevice(*device);
  return false;
}

// The handle is dropped only after a close that succeeded. After a failure it stays, so that a
// later call can try again. Without a handle the result is false.
bool DeviceInterfaceRQ7IO::DisconnectDevice(Device& device) {
  if (!device.GetHandle() || TRACED(*this, RQ7IO_Device_Close, device.GetHandle()) != 0) {
    return false;
  }
  device.SetHandle(nullptr);
  return true;
}

bool DeviceInterfaceRQ7IO::Open(DeviceRQ7IO& device) {
  const char* const name = device.GetName().c_str();
  const uint32_t timeoutMs = IsWireless(device) ? kBleOpenTimeoutMs : kUsbOpenTimeoutMs;
  const auto handle = TRACED(*this, RQ7IO_Device_Open, mLibrary, name, nullptr, 0, timeoutMs,
                             DeviceRQ7IO::OnNotification, static_cast<Device*>(&device));
  if (!handle) {
    Log("Failed to open RQ7IO device %s \n", name);
    return false;
  }
  uint32_t polls = 0;
  // The library gets timeoutMs for opening, and the loop allows 10 polls more, about a second, so
  // that the library can report its own failure first. That makes 10 + 3000 / 100 = 40 polls for
  // USB and 260 for BLE. A device that is leaving ends the wait early.
  while (polls < 10 + timeoutMs / kOpenPollMs && !device.IsLeaving()) {
    uint32_t status = 0;
    TRACED(*this, RQ7IO_Device_GetOpenStatus, handle, &status);
    ++polls;
    if (status == RQ7IO_DEVICE_OPEN_STATUS_SUCCESS) {
      // Set only now, so a device whose opening is still in progress has no handle that others
      // could use.
      device.SetHandle(handle);
      return true;
    }
    // Whatever is neither success nor in progress is final, and more polling wouldn't help.
    if (status != RQ7IO_DEVICE_OPEN_STATUS_IN_PROGRESS) break;
    Clock::Sleep(kOpenPollMs / 1000.0);
    TraceLog("Still waiting for the device");
  }
  Log("Failed to open RQ7IO device %s TryCount: %d\n", name, polls);
  // The device never got this handle, so DisconnectDevice couldn't close it later.
  TRACED(*this, RQ7IO_Device_Close, handle);
  return false;
}

// Results of the queries aren't checked. The buffers start out zeroed, so a field that isn't
// filled in reads as an empty text.
void DeviceInterfaceRQ7IO::ReadIdentity(DeviceRQ7IO& device) {
  void* const handle = device.GetHandle();
  // Each has room for a field that is full, and a zero byte.
  char name[RQ7IO_MAX_SIZE_DEVICE_NAME] = {}, orderCode[17] = {}, serialNumber[17] = {};
  char description[65] = {};
  TRACED(*this, RQ7IO_Device_GetOpenDeviceName, handle, nullptr, 0, name, sizeof name);
  TRACED(*this, RQ7IO_Device_GetOrderCode, handle, orderCode, sizeof orderCode);
  TRACED(*this, RQ7IO_Device_GetSerialNumber, handle, serialNumber, sizeof serialNumber);
  TRACED(*this, RQ7IO_Device_GetDeviceDescription, handle, description, sizeof description);
  Log("Successfully opened RQ7IO device %s [%s] OrderCode: %s SerialNum: %s ProductName: %s\n",
      device.GetName().c_str(), name, orderCode, serialNumber, description);

  // Only instrument devices change their type here; others keep theirs even if the order code
  // matches.
  for (const auto& instrument : kInstruments) {
    if (device.IsInstrumentDevice() && instrument.orderCode == orderCode) {
      device.SetType(IsWireless(device) ? instrument.onBle : instrument.onUsb);
    }
  }

  uint16_t manufacturer = 0, year = 0;
  uint8_t month = 0, day = 0;
  TRACED(*this, RQ7IO_Device_GetManufacturingInfo, handle, &manufacturer, &year, &month, &day);
  // The C calendar counts months from 0 and years from 1900, so March 2021 is stored as month 2
  // and year 121. The texts come from the device and are made valid UTF-8 first.
  device.UpdateInfo([&](DeviceInfo& info) {
    info.orderCode = MakeValidUtf8(orderCode);
    info.serialNumber = MakeValidUtf8(serialNumber);
    info.deviceName = info.orderCode + " " + info.serialNumber;
    info.productName = MakeValidUtf8(description);
    info.manufactureDate = {};
    info.manufactureDate.tm_mday = day;
    info.manufactureDate.tm_mon = month - 1;
    info.manufactureDate.tm_year = year - 1900;
  });
}

// Returns the status flags, or 0 when the device doesn't answer, in which case no channels are
// read.
uint8_t DeviceInterfaceRQ7IO::ReadStatusAndChannels(DeviceRQ7IO& device) {
  RQ7IOStatus status;
  if (!device.Ask(RQ7IO_CMD_ID_GET_STATUS, {}, BytesOf(status))) return 0;
  device.UpdateInfo([&](DeviceInfo& info) {
    info.firmwareVersionPrimary = VersionText(status.primary);
    info.firmwareVersionSecondary = VersionText(status.secondary);
  });

  void* const handle = device.GetHandle();
  // Both start at 0, which below means no sensors, or no default from the device.
  uint32_t available = 0, enabled = 0;
  int result = TRACED(*this, RQ7IO_GetMeasurementChannelAvailabilityMask, handle, &available);
  if (result != 0)
    Log("RQ7IO_GetMeasurementChannelAvailabilityMask: FAILED with status %d", result);
  result = TRACED(*this, RQ7IO_GetMeasurementChannelDefaultActivationMask, handle, &enabled);
  TraceLog("Default channel mask: %d, status %d", enabled, result);
  // Channels of a run held from offline logging take precedence over the device's own default.
  if (const uint32_t logged = ReadOfflineState(device, status.flags)) enabled = logged;

  if (available == 0) {
    Log("DeviceInterfaceRQ7IO: No sensors found.");
    // The flags are still returned without sensors, as the caller needs them to see whether finite
    // runs are supported.
    return status.flags;
  }
  // The map comes first: a channel keeps the entry that it is first asked for, by whichever thread.
  ReadHXLMap(device);
  // Keeps the lowest set bit: 0b0110 gives 0b0010. It is the fallback when no default is known, so
  // that one channel is enabled.
  const uint32_t firstAvailable = available & -available;
  device.SetDefaultChannelMask(enabled != 0 ? enabled : firstAvailable);
  for (uint32_t number = 0; number < RQ7IO_MAX_CHANNELS; ++number) {
    // The shift binds more tightly than the mask: 0b0101 sets up channels 0 and 2.
    if (available >> number & 1) SetUpChannel(device, static_cast<int>(number), available);
  }
  return status.flags;
}

// Returns the channel mask of a run that is being logged or is completed. 0 tells the caller to
// keep the default mask, and is also returned when offline logging isn't supported.
uint32_t DeviceInterfaceRQ7IO::ReadOfflineState(DeviceRQ7IO& device, uint8_t statusFlags) {
  const bool logsOffline = statusFlags & RQ7IOStatus::kOfflineLogging;
  device.SetHasNVM(statusFlags & RQ7IOStatus::kLoggingMemory);
  device.InitOfflineCollection(logsOffline);
  if (!logsOffline) return 0;

  RQ7IOScratchSize scratch;
  if (device.Ask(RQ7IO_CMD_ID_GET_SCRATCH_SIZE, {}, BytesOf(scratch))) {
    device.SetScratchSize(scratch.bytes);
    if (scratch.bytes != 0) {
      Log(LogLevel::kNote, "%s, %d: got %uB of scratch", "ConnectDevice", __LINE__,
          scratch.bytes.Get());
    }
  }
  const RQ7IOOfflineStatus run = device.GetCachedOfflineStatus();
  const bool hasRun =
      run.state == RQ7IOOfflineStatus::kLogging || run.state == RQ7IOOfflineStatus::kCompleted;
  return hasRun ? run.channelMask.Get() : 0;
}

void DeviceInterfaceRQ7IO::SetUpChannel(DeviceRQ7IO& device, int number, uint32_t availableMask) {
  void* const handle = device.GetHandle();
  uint32_t sensorId = 0;
  uint8_t numericType = 0, samplingMode = 0;
  char description[61] = {}, unit[33] = {};
  TRACED(*this, RQ7IO_Device_GetMeasurementChannelInfo, handle, number, &sensorId, &numericType,
         &samplingMode, description, sizeof description, unit, sizeof unit);
  RQ7IOChannel::Hardware hardware{MakeValidUtf8(description), MakeValidUtf8(unit)};
  // The null arguments stand for values that aren't wanted; just the typical period is kept.
  TRACED(*this, RQ7IO_Device_GetMeasurementChannelPeriodInfo, handle, number, nullptr, nullptr,
         &hardware.typicalPeriod, nullptr);
  TRACED(*this, RQ7IO_Device_GetMeasurementChannelIncompatibilityMask, handle, number,
         &hardware.exclusiveMask);
  TraceLog("Setting Hardware Info Des: %s (%s) Delta: %f", description, unit,
           hardware.typicalPeriod);
  TraceLog("Exclusive Mask: %d", hardware.exclusiveMask);
  TraceLog("Sensor id in channel [%d] %d = %d (%d) [%s] %s Mode:%d Mask: %d", 1u << number, number,
           sensorId, numericType, unit, description, samplingMode, availableMask);

  const bool enabled = device.GetDefaultChannelMask() >> number & 1;
  // A channel from an earlier connection stays the same object, so what refers to it remains
  // valid. Its hardware data and enabled state are renewed, but the sensor id and numeric type
  // read above go only to new channels.
  if (auto* const known = static_cast<RQ7IOChannel*>(device.FindChannel(number))) {
    known->SetHardware(hardware);
    known->SetChannelEnabled(enabled);
    return;
  }
  auto channel = std::make_unique<RQ7IOChannel>(device, hardware.description, number,
                                                static_cast<int>(sensorId), numericType, enabled);
  // The channel gets its hardware data before the device takes ownership and others can find it.
  channel->SetHardware(hardware);
  device.AddChild(std::move(channel));
}

// A failure at some step is logged and leaves the device's map as it was.
void DeviceInterfaceRQ7IO::ReadHXLMap(DeviceRQ7IO& device) {
  void* const handle = device.GetHandle();
  uint32_t first = 0, last = 0;
  int result = TRACED(*this, RQ7IO_Device_NVMemBlk_GetAddrRange, handle, &first, &last);
  if (result != 0) return TraceLog("RQ7IO_Device_NVMemBlk_GetAddrRange failed: %d\n", result);

  RQ7IOMemoryHeader header;
  // Read in pieces of 4 bytes. The same offset serves as device address and as place in the
  // header, so the header lies at address 0.
  for (uint32_t at = 0; at < sizeof header; at += 4) {
    result = TRACED(*this, RQ7IO_Device_NVMemBlk_Read, handle, &BytesOf(header)[at], at, 4,
                    KBW_RQ7IO_TIMEOUT_MS_DEFAULT);
    if (result != 0) return TraceLog("_read_device_nvmem_header failed: %d\n", result);
  }
  const uint32_t address = header.primaryAddress, length = header.primaryLength;
  TraceLog("_read_device_nvmem_header: primary: [%d:%d] secondary [%d:%d]\n", address, length,
           header.secondaryAddress.Get(), header.secondaryLength.Get());
  if (length > kLongestMap) return;

  std::string text(length, '\0');
  // The timeout grows with the length but never falls below the library's default, which short
  // maps would otherwise undercut.
  result = TRACED(*this, RQ7IO_Device_NVMemBlk_Read, handle, text.data(), address, length,
                  std::max(length * kMapMsPerByte, KBW_RQ7IO_TIMEOUT_MS_DEFAULT));
  if (result != 0) return Log("RQ7IO_Device_NVMemBlk_Read failed: %d\n", result);
  // The text ends at its first zero byte. Without one, find gives npos and substr keeps the whole
  // text.
  device.SetHXLMap(text.substr(0, text.find('\0')));
}

}  // namespace qor
