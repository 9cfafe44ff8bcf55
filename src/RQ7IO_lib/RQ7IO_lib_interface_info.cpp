// The flat functions that tell what a device said about itself when it was opened.

#include <algorithm>

#include "src/RQ7IO_lib/DeviceNames.h"
#include "src/RQ7IO_lib/RQ7IO_lib_instance.h"
#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"

using namespace RQ7IO_sdk;

namespace {

// An output that the caller doesn't want is null.
template <class T, class Value>
void Put(T* output, Value value) {
  // Value may differ from T: a wire number converts to the caller's plain type in this assignment.
  if (output) *output = value;
}

// Null while the open is in progress, and for a device that isn't the caller's.
std::shared_ptr<const DeviceIdentity> IdentityOf(RQ7IO_DEVICE_HANDLE handle) {
  // The shared pointer outlives the lock, so callers read a steady snapshot even if a new identity
  // is set meanwhile. A failed open still gives its identity here, unlike in ChannelOf.
  const LockedDevice device(handle);
  if (!device || device->GetOpenStatus() == RQ7IO_DEVICE_OPEN_STATUS_IN_PROGRESS) return nullptr;
  return device->GetIdentity();
}

// Returns a copy of the record, so nothing refers to the device once the lock is gone. Channels
// need an open that succeeded, not just one that ended.
std::optional<RQ7IOChannelInfo> ChannelOf(RQ7IO_DEVICE_HANDLE handle, int32_t channel) {
  const LockedDevice device(handle);
  if (!device || device->GetOpenStatus() != RQ7IO_DEVICE_OPEN_STATUS_SUCCESS) return std::nullopt;
  const auto identity = device->GetIdentity();
  const auto number = static_cast<uint8_t>(channel);  // a negative one is far too high
  if (number >= identity->channels.size()) return std::nullopt;
  return identity->channels[number];
}

// `field` picks which 16-byte text to copy. A size of 0 succeeds and copies nothing, but null text
// fails even then. A code that doesn't fit gives -1, since part of a code is of no use.
int32_t CopyCode(RQ7IO_DEVICE_HANDLE handle, RQ7IO_wire::Text<16> RQ7IODeviceInfo::*field,
                 char* text, uint32_t size) {
  const auto identity = IdentityOf(handle);
  if (!identity || !text) return -1;
  return size == 0 || CopyText((identity->info.*field).View(), text, size) ? 0 : -1;
}

// Takes 64 bits because a channel's longest period has that width; the 32-bit periods widen to it.
// 250000 gives 0.25.
double Seconds(uint64_t microseconds) {
  return static_cast<double>(microseconds) / 1e6;
}

// The device is held just for the test and released before this returns.
int32_t IsCallers(RQ7IO_DEVICE_HANDLE handle) {
  return LockedDevice(handle) ? 0 : -1;
}

}  // namespace

int32_t RQ7IO_GetMeasurementChannelAvailabilityMask(RQ7IO_DEVICE_HANDLE device, uint32_t* mask) {
  const auto identity = IdentityOf(device);
  // Written on failure too, so a mask of 0 can mean no channels or no identity; the result tells
  // which.
  Put(mask, identity ? identity->availableChannelMask : 0);
  return identity ? 0 : -1;
}

int32_t RQ7IO_GetMeasurementChannelDefaultActivationMask(RQ7IO_DEVICE_HANDLE device,
                                                         uint32_t* mask) {
  const auto identity = IdentityOf(device);
  // This is the mask as last recorded, which RQ7IO_SetMeasurementChannelDefaultActivationMask
  // replaces without a new open.
  Put(mask, identity ? identity->defaultActivationMask : 0);
  return identity ? 0 : -1;
}

int32_t RQ7IO_Device_NVMemBlk_GetAddrRange(RQ7IO_DEVICE_HANDLE device, uint32_t* first,
                                           uint32_t* last) {
  const auto identity = IdentityOf(device);
  // A memory size of 0 has no last address; subtracting 1 would wrap to 0xFFFFFFFF. For 128 bytes
  // the range is 0 to 127, both included.
  if (!identity || identity->info.memorySize == 0) return -1;
  Put(first, 0);
  Put(last, identity->info.memorySize - 1);
  return 0;
}

// Answers while the open is in progress too, since it doesn't look at the open status. The result
// is 0 even when the name had to be emptied, so a caller must look at the text itself.
int32_t RQ7IO_Device_GetOpenDeviceName(RQ7IO_DEVICE_HANDLE handle, char* name, uint32_t nameSize,
                                       char* displayName, uint32_t displayNameSize) {
  const LockedDevice device(handle);
  if (!device) return -1;
  // A name that is cut would be another device's, or nobody's.
  if (!CopyText(RQ7IO_ConvertPortRefToDeviceName(*device).value_or(""), name, nameSize)) {
    CopyText("", name, nameSize);
  }
  const auto identity = device->GetIdentity();
  // Over USB the name comes from the device's own record, otherwise from the one kept with the
  // open device. It is there to be shown, so a cut one is accepted.
  CopyText(device->portType == kPortTypeUSB ? identity->info.name.View() : device->displayName,
           displayName, displayNameSize);
  return 0;
}

// Unlike CopyCode, this refuses a size of 0 and doesn't report a description that was cut.
int32_t RQ7IO_Device_GetDeviceDescription(RQ7IO_DEVICE_HANDLE handle, char* text, uint32_t size) {
  const LockedDevice device(handle);
  if (!device || !text || size == 0) return -1;
  CopyText(device->GetIdentity()->info.description.View(), text, size);
  return 0;
}

int32_t RQ7IO_Device_GetOpenDeviceType(RQ7IO_DEVICE_HANDLE handle) {
  const LockedDevice device(handle);
  // The type is known apart from the identity, so the open needn't have ended.
  return device ? device->deviceType : -1;
}

int32_t RQ7IO_Device_GetOrderCode(RQ7IO_DEVICE_HANDLE device, char* text, uint32_t size) {
  return CopyCode(device, &RQ7IODeviceInfo::orderCode, text, size);
}

int32_t RQ7IO_Device_GetSerialNumber(RQ7IO_DEVICE_HANDLE device, char* text, uint32_t size) {
  return CopyCode(device, &RQ7IODeviceInfo::serialNumber, text, size);
}

// Each output may be null. On failure none is written, so the caller's values stay as they were.
int32_t RQ7IO_Device_GetManufacturingInfo(RQ7IO_DEVICE_HANDLE device, uint16_t* id, uint16_t* year,
                                          uint8_t* month, uint8_t* day) {
  const auto identity = IdentityOf(device);
  if (!identity) return -1;
  Put(id, identity->info.manufacturerId);
  Put(year, identity->info.year);
  Put(month, identity->info.month);
  Put(day, identity->info.day);
  return 0;
}

int32_t RQ7IO_Device_GetFirmwareVersionInfo(RQ7IO_DEVICE_HANDLE device, uint8_t* primaryMajor,
                                            uint8_t* primaryMinor, uint16_t* primaryBuild,
                                            uint8_t* secondaryMajor, uint8_t* secondaryMinor,
                                            uint16_t* secondaryBuild) {
  const auto identity = IdentityOf(device);
  if (!identity) return -1;
  // This reference is good for as long as `identity` holds the record.
  const RQ7IODeviceInfo& info = identity->info;
  Put(primaryMajor, info.primary.majorNumber);
  Put(primaryMinor, info.primary.minorNumber);
  Put(primaryBuild, info.primary.build);
  Put(secondaryMajor, info.secondary.majorNumber);
  Put(secondaryMinor, info.secondary.minorNumber);
  Put(secondaryBuild, info.secondary.build);
  return 0;
}

int32_t RQ7IO_Device_GetBLE_Address(RQ7IO_DEVICE_HANDLE device, uint8_t* address, uint32_t size) {
  const auto identity = IdentityOf(device);
  // The room must take the whole address of 6 bytes; a shorter buffer is refused, not filled in
  // part.
  if (!identity || !address || size < sizeof identity->info.bleAddress) return -1;
  // Clears the full buffer first, so with a size of 8 the last two bytes are zero. After the copy
  // it would wipe the address.
  std::fill_n(address, size, 0);
  std::ranges::copy(identity->info.bleAddress, address);
  return 0;
}

// The getters for a single property go through here with null for the rest. Put skips null
// numbers, and CopyText must go on accepting null with a size of 0. A text that is cut still
// counts as success.
int32_t RQ7IO_Device_GetMeasurementChannelInfo(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                               uint32_t* sensorId, uint8_t* numericType,
                                               uint8_t* samplingMode, char* description,
                                               uint32_t descriptionSize, char* unit,
                                               uint32_t unitSize) {
  const auto info = ChannelOf(device, channel);
  if (!info) return -1;
  Put(sensorId, info->sensorId);
  Put(numericType, info->numericType);
  Put(samplingMode, info->samplingMode);
  CopyText(info->description.View(), description, descriptionSize);
  CopyText(info->unit.View(), unit, unitSize);
  return 0;
}

int32_t RQ7IO_Device_GetMeasurementChannelSensorId(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                   uint32_t* sensorId) {
  // The sizes of 0 go with the null texts, so `sensorId` alone can be written.
  return RQ7IO_Device_GetMeasurementChannelInfo(device, channel, sensorId, nullptr, nullptr,
                                                nullptr, 0, nullptr, 0);
}

int32_t RQ7IO_Device_GetMeasurementChannelNumericType(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                      uint8_t* numericType) {
  return RQ7IO_Device_GetMeasurementChannelInfo(device, channel, nullptr, numericType, nullptr,
                                                nullptr, 0, nullptr, 0);
}

int32_t RQ7IO_Device_GetMeasurementChannelSamplingMode(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                       uint8_t* samplingMode) {
  return RQ7IO_Device_GetMeasurementChannelInfo(device, channel, nullptr, nullptr, samplingMode,
                                                nullptr, 0, nullptr, 0);
}

int32_t RQ7IO_Device_GetMeasurementChannelSensorDescription(RQ7IO_DEVICE_HANDLE device,
                                                            int32_t channel, char* text,
                                                            uint32_t size) {
  // Checked here because the shared function takes null text as unwanted and would report success.
  if (!text || size == 0) return -1;
  return RQ7IO_Device_GetMeasurementChannelInfo(device, channel, nullptr, nullptr, nullptr, text,
                                                size, nullptr, 0);
}

int32_t RQ7IO_Device_GetMeasurementChannelSensorUnit(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                     char* text, uint32_t size) {
  // As for the description, a missing buffer is an error here although the shared function allows
  // it.
  if (!text || size == 0) return -1;
  return RQ7IO_Device_GetMeasurementChannelInfo(device, channel, nullptr, nullptr, nullptr, nullptr,
                                                0, text, size);
}

// The values pass as the device gave them, in the channel's own unit, with no check that the
// minimum is below the maximum.
int32_t RQ7IO_Device_GetMeasurementChannelRangeInfo(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                    double* first, double* minimum,
                                                    double* maximum) {
  const auto info = ChannelOf(device, channel);
  if (!info) return -1;
  Put(first, info->firstRangeValue);
  Put(minimum, info->minimum);
  Put(maximum, info->maximum);
  return 0;
}

int32_t RQ7IO_Device_GetMeasurementChannelPeriodInfo(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                     double* minimum, double* maximum,
                                                     double* typical, double* step) {
  const auto info = ChannelOf(device, channel);
  if (!info) return -1;
  // The record has microseconds and the caller gets seconds: 10000 becomes 0.01.
  Put(minimum, Seconds(info->minPeriod));
  Put(maximum, Seconds(info->maxPeriod));
  Put(typical, Seconds(info->typicalPeriod));
  Put(step, Seconds(info->periodStep));
  return 0;
}

int32_t RQ7IO_Device_GetMeasurementChannelIncompatibilityMask(RQ7IO_DEVICE_HANDLE device,
                                                              int32_t channel, uint32_t* mask) {
  const auto info = ChannelOf(device, channel);
  // Get() makes both branches plain numbers. A wire number and 0 convert to each other, which the
  // conditional operator rejects as ambiguous.
  Put(mask, info ? info->incompatibilityMask.Get() : 0);
  return info ? 0 : -1;
}

// All four outputs are required, unlike those that go through Put. They are zeroed before the
// handle is checked, and the result tells just whether the handle is the caller's.
int32_t RQ7IO_Device_GetLastCmdResponseStatus(RQ7IO_DEVICE_HANDLE device, uint8_t* command,
                                              uint8_t* status, uint8_t* errorCommand,
                                              uint8_t* errorCode) {
  if (!command || !status || !errorCommand || !errorCode) return -1;
  *command = *status = *errorCommand = *errorCode = 0;
  return IsCallers(device);
}

// The flag is ignored, and RQ7IO_Diags_GetIOTraceEnableFlag goes on reporting 0.
int32_t RQ7IO_Diags_SetIOTraceEnableFlag(RQ7IO_DEVICE_HANDLE device, uint8_t) {
  return IsCallers(device);
}

int32_t RQ7IO_Diags_GetIOTraceEnableFlag(RQ7IO_DEVICE_HANDLE device, uint8_t* enabled) {
  // Written before the handle is checked, so a bad handle reads as disabled too.
  Put(enabled, 0);
  return IsCallers(device);
}

// The 0 of IsCallers doubles as a byte count here: a good handle has no trace bytes waiting.
int32_t RQ7IO_Diags_GetNumInputTraceBytesAvailable(RQ7IO_DEVICE_HANDLE device) {
  return IsCallers(device);
}

// The buffer is left untouched, which agrees with the result of 0 bytes read.
int32_t RQ7IO_Diags_ReadInputTraceBytes(RQ7IO_DEVICE_HANDLE device, uint8_t*, uint32_t) {
  return IsCallers(device);
}

// The same double use of 0 as for the input trace.
int32_t RQ7IO_Diags_GetNumOutputTraceBytesAvailable(RQ7IO_DEVICE_HANDLE device) {
  return IsCallers(device);
}

int32_t RQ7IO_Diags_ReadOutputTraceBytes(RQ7IO_DEVICE_HANDLE device, uint8_t*, uint32_t) {
  return IsCallers(device);
}
