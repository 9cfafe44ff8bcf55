#pragma once

// The library of the newer devices: everything that its users call. It lists devices on USB and
// Bluetooth LE, opens them, carries their commands and buffers their measurements.
//
// A function answers 0 for success and -1 for failure unless it says otherwise. Texts are UTF-8;
// one that is copied into a buffer is cut to fit, and the buffer is filled up with zero bytes.
// Times are ticks of a microsecond, time limits milliseconds.
//
// Any thread may call, but an open device belongs to one thread at a time: first to the thread that
// opened it, until that calls RQ7IO_Device_Unlock; then to whoever calls RQ7IO_Device_Lock. While
// it is another thread's, and after it was closed, every function on it fails.

#include <cstdint>

#include "src/RQ7IO_lib/RQ7IO_records.h"

#pragma GCC visibility push(default)  // the module exports these functions by name
extern "C" {

using RQ7IO_LIBRARY_HANDLE = void*;
using RQ7IO_SNAPSHOT_HANDLE = void*;
using RQ7IO_DEVICE_HANDLE = void*;

enum RQ7IOTransport : uint32_t {
  RQ7IO_TRANSPORT_USB = 1,
  RQ7IO_TRANSPORT_BLE = 4,
};

enum RQ7IODeviceType : uint32_t {
  RQ7IO_DEVTYPE_WIRELESS_TEMP = 0x15,
  RQ7IO_DEVTYPE_WIRELESS_PH = 0x16,
  RQ7IO_DEVTYPE_WIRELESS_EA = 0x17,
  RQ7IO_DEVTYPE_WIRELESS_RESERVED = 0x18,  // a known number that can't be listed or opened
  RQ7IO_DEVTYPE_HEART_RATE = 0x19,
  RQ7IO_DEVTYPE_GENERIC = 0x1E,
  RQ7IO_DEVTYPE_INSTRUMENT = 0x1F,
};

enum RQ7IOOpenStatus : uint32_t {
  RQ7IO_DEVICE_OPEN_STATUS_ERROR = 1,  // the open failed, or communication did afterwards
  RQ7IO_DEVICE_OPEN_STATUS_IN_PROGRESS = 2,
  RQ7IO_DEVICE_OPEN_STATUS_TIMEOUT = 3,
  RQ7IO_DEVICE_OPEN_STATUS_SUCCESS = 4,
  RQ7IO_DEVICE_OPEN_STATUS_CLOSED = 5,
};

// A device's name is ";type;transport;location;display name", the two numbers in hexadecimal.
constexpr uint32_t RQ7IO_MAX_SIZE_DEVICE_NAME = 220;

constexpr uint32_t RQ7IO_MAX_CHANNELS = 32;

// What RQ7IO_Device_GetNextResponse answers while the exchange runs.
constexpr int32_t RQ7IO_RESPONSE_PENDING = -200;

// ---- The library ----

// Makes the one instance, or returns it again. `flag` has no meaning.
RQ7IO_LIBRARY_HANDLE RQ7IO_Init(uint8_t flag, uint8_t enableBluetooth);

// Closes every device, also one that another thread holds, and ends every thread of the library.
int32_t RQ7IO_Uninit(RQ7IO_LIBRARY_HANDLE library);

int32_t RQ7IO_GetLibVersion(RQ7IO_LIBRARY_HANDLE library, uint16_t* majorNumber,
                            uint16_t* minorNumber);

// Receives every message of the library, on any thread. Levels run from 1 (errors) to 7.
using RQ7IOLogFunc = void (*)(const char* domain, int level, const char* format, ...);

// Installs the log function and returns the one before. Without one, messages up to the threshold
// go to standard error.
RQ7IOLogFunc RQ7IO_Log_SetFunc(RQ7IOLogFunc function);
// Says which messages the log function would keep, so that the others aren't built.
void RQ7IO_Log_SetFilter(bool (*filter)(const char* domain, int level));
int32_t RQ7IO_Diags_SetDebugTraceThreshold(RQ7IO_LIBRARY_HANDLE library, int32_t threshold);
int32_t RQ7IO_Diags_GetDebugTraceThreshold(RQ7IO_LIBRARY_HANDLE library, int32_t* threshold);

// ---- Finding devices ----

// Bluetooth LE only: starts, stops and tells (1 or 0) the scanning, which is for all device types.
// With the radio off, starting answers -300, and the scan begins when the radio comes on.
int32_t RQ7IO_EnableAutoDeviceDiscoveryAcrossCommTransport(RQ7IO_LIBRARY_HANDLE library,
                                                           uint32_t deviceType, uint32_t transport);
int32_t RQ7IO_DisableAutoDeviceDiscoveryAcrossCommTransport(RQ7IO_LIBRARY_HANDLE library,
                                                            uint32_t deviceType,
                                                            uint32_t transport);
int32_t RQ7IO_IsAutoDeviceDiscoveryEnabledAcrossCommTransport(RQ7IO_LIBRARY_HANDLE library,
                                                              uint32_t deviceType,
                                                              uint32_t transport);

// USB only, where a snapshot needs no search before it: the count is always 0.
int32_t RQ7IO_SearchForDevices(RQ7IO_LIBRARY_HANDLE library, uint32_t deviceType,
                               uint32_t transport, const void* parameters, uint32_t* newDevices);

// The devices of one type that are on one transport now; null when the type can't be there.
// `reserved` may be null and is set to 0.
RQ7IO_SNAPSHOT_HANDLE RQ7IO_OpenDeviceListSnapshot(RQ7IO_LIBRARY_HANDLE library,
                                                   uint32_t deviceType, uint32_t transport,
                                                   uint32_t* count, uint32_t* reserved);

// `displayName` and `signal` may be null. The signal is 0 on USB, and for a wireless device that
// wasn't heard in the last three seconds.
int32_t RQ7IO_DeviceListSnapshot_GetNthEntry(RQ7IO_SNAPSHOT_HANDLE snapshot, uint32_t index,
                                             char* name, uint32_t nameSize, char* displayName,
                                             uint32_t displayNameSize, int32_t* signal);
int32_t RQ7IO_CloseDeviceListSnapshot(RQ7IO_SNAPSHOT_HANDLE snapshot);

// Fails for a number that is no device type, which it stores all the same.
int32_t RQ7IO_GetDeviceTypeFromDeviceName(const char* name, uint32_t* deviceType);

// ---- Opening and closing ----

// Receives a notification, whose first byte is an RQ7IONotification. `device` is null in those that
// the device itself sent. It runs on a thread that closing waits for, so it must be quick and must
// not call the library. Its result is ignored.
using RQ7IONotificationCallback = int32_t (*)(const uint8_t* payload, uint32_t length,
                                              RQ7IO_DEVICE_HANDLE device, void* context);

// The parameters of an open: all of this record, its first byte alone, or none.
struct RQ7IOOpenParams {
  uint8_t readPrimaryBlock = 0;  // keep a copy of the memory's primary block
  uint8_t fetchFiniteData = 0;   // fetch a finite collection that the device holds
  uint8_t reserved[6] = {};
};

// Begins to open a device and returns at once; the open status tells how it goes. Null for a name
// that is no device's or is open already. A device whose open fails must still be closed. USB needs
// a time limit of at least 2,000 ms.
RQ7IO_DEVICE_HANDLE RQ7IO_Device_Open(RQ7IO_LIBRARY_HANDLE library, const char* name,
                                      const void* parameters, uint32_t parametersSize,
                                      uint32_t timeoutMs, RQ7IONotificationCallback callback,
                                      void* context);
int32_t RQ7IO_Device_GetOpenStatus(RQ7IO_DEVICE_HANDLE device, uint32_t* status);

// The callback's last call reports the status "closed", on this thread.
int32_t RQ7IO_Device_Close(RQ7IO_DEVICE_HANDLE device);

// Locks nest, and the open counts as one.
int32_t RQ7IO_Device_Lock(RQ7IO_DEVICE_HANDLE device, uint32_t timeoutMs);
int32_t RQ7IO_Device_Unlock(RQ7IO_DEVICE_HANDLE device);

// Ids count the opens of an instance, from 1.
RQ7IO_DEVICE_HANDLE RQ7IO_ConvertPersistentDeviceIdToDeviceHandle(uint32_t deviceId);

// ---- Commands ----
// One exchange at a time: send, wait, fetch. One that gets no answer in time ends the device: its
// open status becomes "error", and it takes no command until it is opened again.

// At most 2,000 bytes of payload. `reserved` is not used.
int32_t RQ7IO_Device_SendCmd(RQ7IO_DEVICE_HANDLE device, uint8_t command, const void* payload,
                             uint32_t payloadSize, void* reserved, uint32_t timeoutMs);
int32_t RQ7IO_Device_WaitForNextResponse(RQ7IO_DEVICE_HANDLE device);

// Fetches the response of an exchange that has ended. `responseSize` holds the buffer's size and
// receives the number of bytes copied; both may be null. After a failed exchange `isError` is 1 and
// the response is one byte, an RQ7IOFailure or the device's own code.
int32_t RQ7IO_Device_GetNextResponse(RQ7IO_DEVICE_HANDLE device, void* response,
                                     uint32_t* responseSize, uint8_t* command, uint8_t* isError);

// All three steps. A failed exchange answers -1 and leaves its one byte as the response.
int32_t RQ7IO_Device_SendCmdAndGetResponse(RQ7IO_DEVICE_HANDLE device, uint8_t command,
                                           const void* payload, uint32_t payloadSize,
                                           void* response, uint32_t* responseSize,
                                           uint32_t timeoutMs);

// ---- Channels and periods ----
// Of a channel number only the low byte counts, as a signed one.

// These two fail while the open is in progress.
int32_t RQ7IO_GetMeasurementChannelAvailabilityMask(RQ7IO_DEVICE_HANDLE device, uint32_t* mask);
int32_t RQ7IO_GetMeasurementChannelDefaultActivationMask(RQ7IO_DEVICE_HANDLE device,
                                                         uint32_t* mask);

// Stores the available channels of `mask` in the device.
int32_t RQ7IO_SetMeasurementChannelDefaultActivationMask(RQ7IO_DEVICE_HANDLE device, uint32_t mask,
                                                         uint32_t timeoutMs);

// The tick in seconds.
double RQ7IO_Device_GetMeasurementTick();

// Channel -1 means all. The device may choose a period near the one asked for. NaN and negative
// periods are refused.
int32_t RQ7IO_Device_SetMeasurementPeriod(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                          uint32_t timeoutMs, double seconds);

// A device that doesn't tell leaves 1,000,000 s in `seconds`; an unknown one leaves 1 s.
int32_t RQ7IO_Device_GetMeasurementPeriod(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                          double* seconds, uint32_t timeoutMs);

// ---- Measurements ----
// A channel keeps its newest 40,000, as raw integers or as calibrated values; the functions for the
// other kind fail. A time range excludes its start and includes its end.

// Throws away the measurements of all channels, whatever `channel` says.
int32_t RQ7IO_Device_ClearIO(RQ7IO_DEVICE_HANDLE device, int32_t channel);

int32_t RQ7IO_Device_GetNumMeasurementsAvailable(RQ7IO_DEVICE_HANDLE device, int32_t channel);
int32_t RQ7IO_Device_GetNumMeasurementsAvailableInTimeRange(RQ7IO_DEVICE_HANDLE device,
                                                            int32_t channel, int64_t start,
                                                            int64_t end);

// These take the oldest measurements out and answer how many. `times` may be null.
int32_t RQ7IO_Device_ReadMeasurements(RQ7IO_DEVICE_HANDLE device, int32_t channel, double* values,
                                      int64_t* times, uint32_t maxCount);
int32_t RQ7IO_Device_ReadRawMeasurements(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                         int32_t* values, int64_t* times, uint32_t maxCount);

// These leave the measurements in place and answer how many they copied.
int32_t RQ7IO_Device_CopyMeasurements(RQ7IO_DEVICE_HANDLE device, int32_t channel, int64_t start,
                                      int64_t end, double* values, int64_t* times,
                                      uint32_t maxCount);
int32_t RQ7IO_Device_CopyRawMeasurements(RQ7IO_DEVICE_HANDLE device, int32_t channel, int64_t start,
                                         int64_t end, int32_t* values, int64_t* times,
                                         uint32_t maxCount);

// The newest measurement, also when it has been read. `time` may be null.
int32_t RQ7IO_Device_CopyLatestMeasurement(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                           double* value, int64_t* time);
int32_t RQ7IO_Device_CopyLatestRawMeasurement(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                              int32_t* value, int64_t* time);

// ---- The device's memory ----

int32_t RQ7IO_Device_NVMemBlk_GetAddrRange(RQ7IO_DEVICE_HANDLE device, uint32_t* first,
                                           uint32_t* last);

// All bytes or failure; a range that leaves the memory is refused.
int32_t RQ7IO_Device_NVMemBlk_Read(RQ7IO_DEVICE_HANDLE device, void* bytes, uint32_t address,
                                   uint32_t count, uint32_t timeoutMs);
int32_t RQ7IO_Device_NVMemBlk_Write(RQ7IO_DEVICE_HANDLE device, const void* bytes, uint32_t address,
                                    uint32_t count, uint32_t timeoutMs);

// ---- What the device told about itself when it was opened ----

// Either buffer may be null.
int32_t RQ7IO_Device_GetOpenDeviceName(RQ7IO_DEVICE_HANDLE device, char* name, uint32_t nameSize,
                                       char* displayName, uint32_t displayNameSize);
int32_t RQ7IO_Device_GetDeviceDescription(RQ7IO_DEVICE_HANDLE device, char* text, uint32_t size);

// Answers the type.
int32_t RQ7IO_Device_GetOpenDeviceType(RQ7IO_DEVICE_HANDLE device);

// The rest fails while the open is in progress; the two texts also when they had to be cut.
int32_t RQ7IO_Device_GetOrderCode(RQ7IO_DEVICE_HANDLE device, char* text, uint32_t size);
int32_t RQ7IO_Device_GetSerialNumber(RQ7IO_DEVICE_HANDLE device, char* text, uint32_t size);
int32_t RQ7IO_Device_GetManufacturingInfo(RQ7IO_DEVICE_HANDLE device, uint16_t* id, uint16_t* year,
                                          uint8_t* month, uint8_t* day);
int32_t RQ7IO_Device_GetFirmwareVersionInfo(RQ7IO_DEVICE_HANDLE device, uint8_t* primaryMajor,
                                            uint8_t* primaryMinor, uint16_t* primaryBuild,
                                            uint8_t* secondaryMajor, uint8_t* secondaryMinor,
                                            uint16_t* secondaryBuild);

// Six bytes.
int32_t RQ7IO_Device_GetBLE_Address(RQ7IO_DEVICE_HANDLE device, uint8_t* address, uint32_t size);

// ---- What it told about a channel ----
// These need the open status "success". A channel that isn't available answers with zeros.

// Either text buffer may be null.
int32_t RQ7IO_Device_GetMeasurementChannelInfo(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                               uint32_t* sensorId, uint8_t* numericType,
                                               uint8_t* samplingMode, char* description,
                                               uint32_t descriptionSize, char* unit,
                                               uint32_t unitSize);
int32_t RQ7IO_Device_GetMeasurementChannelSensorId(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                   uint32_t* sensorId);
int32_t RQ7IO_Device_GetMeasurementChannelNumericType(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                      uint8_t* numericType);
int32_t RQ7IO_Device_GetMeasurementChannelSamplingMode(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                       uint8_t* samplingMode);
int32_t RQ7IO_Device_GetMeasurementChannelSensorDescription(RQ7IO_DEVICE_HANDLE device,
                                                            int32_t channel, char* text,
                                                            uint32_t size);
int32_t RQ7IO_Device_GetMeasurementChannelSensorUnit(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                     char* text, uint32_t size);
int32_t RQ7IO_Device_GetMeasurementChannelRangeInfo(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                    double* first, double* minimum,
                                                    double* maximum);

// In seconds.
int32_t RQ7IO_Device_GetMeasurementChannelPeriodInfo(RQ7IO_DEVICE_HANDLE device, int32_t channel,
                                                     double* minimum, double* maximum,
                                                     double* typical, double* step);
int32_t RQ7IO_Device_GetMeasurementChannelIncompatibilityMask(RQ7IO_DEVICE_HANDLE device,
                                                              int32_t channel, uint32_t* mask);

// ---- Functions that callers may link against, and that have nothing to tell ----

// These always fail.
int32_t RQ7IO_GetNthAvailableCommTransport();
int32_t RQ7IO_RegisterCallbackForDeviceListNotifications();
int32_t RQ7IO_DeregisterCallbackForDeviceListNotifications();
int32_t RQ7IO_Device_SetCurrentTime();
int32_t RQ7IO_Device_GetCurrentTime();

int32_t RQ7IO_TimeSyncAllDevices();

// These succeed on a device that is the caller's, and set their outputs to 0.
int32_t RQ7IO_Device_GetLastCmdResponseStatus(RQ7IO_DEVICE_HANDLE device, uint8_t* command,
                                              uint8_t* status, uint8_t* errorCommand,
                                              uint8_t* errorCode);
int32_t RQ7IO_Diags_SetIOTraceEnableFlag(RQ7IO_DEVICE_HANDLE device, uint8_t enable);
int32_t RQ7IO_Diags_GetIOTraceEnableFlag(RQ7IO_DEVICE_HANDLE device, uint8_t* enabled);
int32_t RQ7IO_Diags_GetNumInputTraceBytesAvailable(RQ7IO_DEVICE_HANDLE device);
int32_t RQ7IO_Diags_ReadInputTraceBytes(RQ7IO_DEVICE_HANDLE device, uint8_t* bytes, uint32_t size);
int32_t RQ7IO_Diags_GetNumOutputTraceBytesAvailable(RQ7IO_DEVICE_HANDLE device);
int32_t RQ7IO_Diags_ReadOutputTraceBytes(RQ7IO_DEVICE_HANDLE device, uint8_t* bytes, uint32_t size);

}  // extern "C"
#pragma GCC visibility pop
