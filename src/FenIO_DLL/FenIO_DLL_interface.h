#pragma once

// The library for the older USB devices: the temperature probe, the one-port interface, the motion
// detector and the gas chromatograph. Their ids are in src/sdk_shared/Identifiers.h.
//
// An open sensor belongs to one thread, at first to the one that opened it. Calls from other
// threads fail until that thread has unlocked it. Unless something else is said, a function answers
// 0 for success and -1 for failure, also for a handle that isn't open or a null pointer. Time
// limits are in milliseconds, periods in seconds.

#include <cstdint>

#include "src/FenIO_cpp/VantleCommands.h"
#include "src/sdk_shared/SensorRecord.h"

#pragma GCC visibility push(default)  // the module exports these functions by name
extern "C" {

using FENIO_SENSOR_HANDLE = void*;

// ---- The library

int FenIO_GetDLLVersion(uint16_t* major, uint16_t* minor);

// Sensors can be opened from now on. FENIO_LOG_LEVEL in the environment sets the trace threshold.
int FenIO_Init();

// Closes every sensor, also those of other threads: one that is in a call closes when that ends.
int FenIO_Uninit();

// Receives every trace line, from any thread, and returns the function before. Without one, lines
// up to the threshold go to the console.
using FenIOLogFunc = void (*)(const char* domain, int level, const char* format, ...);
FenIOLogFunc FENIO_Log_SetFunc(FenIOLogFunc function);

// Says which lines the log function would keep, so that the others aren't built.
void FENIO_Log_SetFilter(bool (*filter)(const char* domain, int level));

int FenIO_Diags_SetDebugTraceThreshold(int level);
int FenIO_Diags_GetDebugTraceThreshold(int* level);

// ---- Finding and opening

// Looks which devices of one product are attached, and returns how many.
int FenIO_UpdateListOfAvailableDevices(int vendorId, int productId);

// A name from that list, such as "0x1a (USB)". It fails when the name didn't fit.
int FenIO_GetNthAvailableDeviceName(char* buffer, int size, int vendorId, int productId, int n);

// Initialises the device, finds out which sensor it has and gets that sensor's record, which with
// `strict` must have exactly the right checksum. Null on failure and when it is open already.
FENIO_SENSOR_HANDLE FenIO_Sensor_Open(const char* name, int vendorId, int productId, int strict);

int FenIO_Sensor_Close(FENIO_SENSOR_HANDLE handle);
int FenIO_Sensor_GetOpenDeviceName(FENIO_SENSOR_HANDLE handle, char* buffer, int size,
                                   int* vendorId, int* productId);

// A thread must unlock as often as it has locked, and once more if it opened the sensor.
int FenIO_Sensor_Lock(FENIO_SENSOR_HANDLE handle, int timeoutMs);
int FenIO_Sensor_Unlock(FENIO_SENSOR_HANDLE handle);

// 1 for success, 0 for failure. The system manages the power of a port itself.
int FenIO_Sensor_Suspend(FENIO_SENSOR_HANDLE handle, unsigned timeMs);
int FenIO_Sensor_Resume(FENIO_SENSOR_HANDLE handle, unsigned timeMs);

// ---- Commands: a VANTLE_CMD_ID and up to 7 bytes of parameters

// `length` holds the size of `response` and receives the length of the answer; both may be null.
// A command that the device refuses fails.
int FenIO_Sensor_SendCmdAndGetResponse(FENIO_SENSOR_HANDLE handle, uint8_t command,
                                       const void* parameters, int count, void* response,
                                       int* length, int timeoutMs);

// The same in two steps. Here a refusal succeeds, and sets `isStatus`.
int FenIO_Sensor_SendCmd(FENIO_SENSOR_HANDLE handle, uint8_t command, const void* parameters,
                         int count);
int FenIO_Sensor_GetNextResponse(FENIO_SENSOR_HANDLE handle, void* response, int* length,
                                 uint8_t* command, int* isStatus, int timeoutMs);

// The last exchange with its status, 0 for success; then the last refused one with the reason.
int FenIO_Sensor_GetLastCmdResponseStatus(FENIO_SENSOR_HANDLE handle, uint8_t* lastCommand,
                                          uint8_t* lastCommandStatus, uint8_t* lastStatusCommand,
                                          uint8_t* lastStatus);

// Drops the answers and measurements that wait.
int FenIO_Sensor_ClearIO(FENIO_SENSOR_HANDLE handle);

// ---- Measurements

// The device takes the nearest whole number of ticks within its limits.
int FenIO_Sensor_SetMeasurementPeriod(FENIO_SENSOR_HANDLE handle, double period, int timeoutMs);

// These four answer -1 for failure; the first answers 1,000,000 when the device names no period.
double FenIO_Sensor_GetMeasurementPeriod(FENIO_SENSOR_HANDLE handle, int timeoutMs);
double FenIO_Sensor_GetMeasurementTickInSeconds(FENIO_SENSOR_HANDLE handle);
double FenIO_Sensor_GetMinimumMeasurementPeriod(FENIO_SENSOR_HANDLE handle);
double FenIO_Sensor_GetMaximumMeasurementPeriod(FENIO_SENSOR_HANDLE handle);

// These six answer 0 for failure.
int FenIO_Sensor_GetNumMeasurementsAvailable(FENIO_SENSOR_HANDLE handle);
// Takes the oldest values and returns how many. A negative maximum drops all that wait.
int FenIO_Sensor_ReadRawMeasurements(FENIO_SENSOR_HANDLE handle, int32_t* values, int maximum);
// The same, with the number of each value since they were cleared. One that is lost is left out.
int FenIO_Sensor_ReadNumberedMeasurements(FENIO_SENSOR_HANDLE handle, int32_t* values,
                                          int32_t* numbers, int maximum);
// Drops the older ones.
int32_t FenIO_Sensor_GetLatestRawMeasurement(FENIO_SENSOR_HANDLE handle);
// For the motion detector, metres.
double FenIO_Sensor_ConvertToVoltage(FENIO_SENSOR_HANDLE handle, int32_t raw);
double FenIO_Sensor_CalibrateData(FENIO_SENSOR_HANDLE handle, double volts);

// An sdk_shared::EProbeType; the 5 V type for failure.
int FenIO_Sensor_GetProbeType(FENIO_SENSOR_HANDLE handle);

// ---- The sensor's record. The library holds a copy; only the first three talk to the device.

// -2 when the record is rejected. On an interface, both fail unless the sensor has a memory.
int FenIO_Sensor_DDSMem_ReadRecord(FENIO_SENSOR_HANDLE handle, int strict, int timeoutMs);
// Gives the copy a new checksum first.
int FenIO_Sensor_DDSMem_WriteRecord(FENIO_SENSOR_HANDLE handle, int timeoutMs);

// With `query`, an interface is asked which sensor it has, and the copy follows as with the next.
int FenIO_Sensor_DDSMem_GetSensorNumber(FENIO_SENSOR_HANDLE handle, uint8_t* number, int query,
                                        int timeoutMs);
// For interfaces only. Another number from 1 to 19 brings its whole default record.
int FenIO_Sensor_DDSMem_SetSensorNumber(FENIO_SENSOR_HANDLE handle, uint8_t number);

int FenIO_Sensor_DDSMem_SetRecord(FENIO_SENSOR_HANDLE handle, const tagGSensorDDSRec* record);
int FenIO_Sensor_DDSMem_GetRecord(FENIO_SENSOR_HANDLE handle, tagGSensorDDSRec* record);
int FenIO_Sensor_DDSMem_ClearRecord(FENIO_SENSOR_HANDLE handle);
// Doesn't store it.
int FenIO_Sensor_DDSMem_CalculateChecksum(FENIO_SENSOR_HANDLE handle, uint8_t* checksum);

// Field by field; setters leave the checksum alone. Texts are cut to what fits.
#define RECORD_FIELD(name, Type)                                             \
  int FenIO_Sensor_DDSMem_Set##name(FENIO_SENSOR_HANDLE handle, Type value); \
  int FenIO_Sensor_DDSMem_Get##name(FENIO_SENSOR_HANDLE handle, Type* value);
#include "src/FenIO_DLL/RecordFields.inc"
#undef RECORD_FIELD
int FenIO_Sensor_DDSMem_SetSerialNumber(FENIO_SENSOR_HANDLE handle, uint8_t low, uint8_t middle,
                                        uint8_t high);
int FenIO_Sensor_DDSMem_GetSerialNumber(FENIO_SENSOR_HANDLE handle, uint8_t* low, uint8_t* middle,
                                        uint8_t* high);
int FenIO_Sensor_DDSMem_SetLotCode(FENIO_SENSOR_HANDLE handle, uint8_t first, uint8_t second);
int FenIO_Sensor_DDSMem_GetLotCode(FENIO_SENSOR_HANDLE handle, uint8_t* first, uint8_t* second);
int FenIO_Sensor_DDSMem_SetLongName(FENIO_SENSOR_HANDLE handle, const char* name);
int FenIO_Sensor_DDSMem_GetLongName(FENIO_SENSOR_HANDLE handle, char* buffer, uint16_t size);
int FenIO_Sensor_DDSMem_SetShortName(FENIO_SENSOR_HANDLE handle, const char* name);
int FenIO_Sensor_DDSMem_GetShortName(FENIO_SENSOR_HANDLE handle, char* buffer, uint16_t size);
int FenIO_Sensor_DDSMem_SetCalPage(FENIO_SENSOR_HANDLE handle, uint8_t page, float a, float b,
                                   float c, const char* units);
int FenIO_Sensor_DDSMem_GetCalPage(FENIO_SENSOR_HANDLE handle, uint8_t page, float* a, float* b,
                                   float* c, char* units, uint16_t size);

// ---- Traces of the packets

// Sensors that are opened while this is set keep the newest 10,000 bytes of each direction.
void FenIO_Diags_SetIOTraceEnableFlag(uint8_t flag);
void FenIO_Diags_GetIOTraceEnableFlag(uint8_t* flag);

// These answer a number of bytes; 0 for failure.
int FenIO_Diags_GetNumInputTraceBytesAvailable(FENIO_SENSOR_HANDLE handle);
int FenIO_Diags_GetNumOutputTraceBytesAvailable(FENIO_SENSOR_HANDLE handle);
int FenIO_Diags_ReadInputTraceBytes(FENIO_SENSOR_HANDLE handle, uint8_t* bytes, int maximum);
int FenIO_Diags_ReadOutputTraceBytes(FENIO_SENSOR_HANDLE handle, uint8_t* bytes, int maximum);

}  // extern "C"
#pragma GCC visibility pop
