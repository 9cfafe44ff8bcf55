// The functions that talk to an open device: commands, measurements and traces.

#include <algorithm>

#include "src/FenIO_DLL/CheckedSensor.h"

using namespace fenio_sdk;
using sdk_shared::GCircularBuffer;

namespace {

bool AreParameters(const void* parameters, int count) {
  return count == 0 || (count > 0 && parameters);
}

Parameters ToParameters(const void* parameters, int count) {
  return {static_cast<const uint8_t*>(parameters), static_cast<size_t>(count)};
}

Response ToResponse(void* buffer, const int* length) {
  if (!buffer || !length || *length < 1) return {};
  return {{static_cast<uint8_t*>(buffer), static_cast<size_t>(*length)}};
}

using TraceOf = GCircularBuffer* (GVantleBaseDevice::*)();

int CountTraceBytes(FENIO_SENSOR_HANDLE handle, TraceOf traceOf) {
  const CheckedSensor sensor(handle);
  const GCircularBuffer* trace = sensor ? (sensor->Device().*traceOf)() : nullptr;
  return trace ? trace->NumBytesAvailable() : 0;
}

int ReadTraceBytes(FENIO_SENSOR_HANDLE handle, TraceOf traceOf, uint8_t* bytes, int maximum) {
  const CheckedSensor sensor(handle);
  GCircularBuffer* trace = sensor && bytes ? (sensor->Device().*traceOf)() : nullptr;
  return trace ? trace->RetrieveBytes(bytes, maximum) : 0;
}

}  // namespace

int FenIO_Sensor_SendCmdAndGetResponse(FENIO_SENSOR_HANDLE handle, uint8_t command,
                                       const void* parameters, int count, void* response,
                                       int* length, int timeoutMs) {
  const CheckedSensor sensor(handle);
  if (!sensor || !AreParameters(parameters, count)) return -1;
  Response answer = ToResponse(response, length);
  const int result = sensor->Device().SendCmdAndGetResponse(
      command, ToParameters(parameters, count), answer, timeoutMs);
  if (length) *length = answer.length;
  return result;
}

int FenIO_Sensor_SendCmd(FENIO_SENSOR_HANDLE handle, uint8_t command, const void* parameters,
                         int count) {
  const CheckedSensor sensor(handle);
  if (!sensor || !AreParameters(parameters, count)) return -1;
  return sensor->Device().SendCmd(command, ToParameters(parameters, count));
}

int FenIO_Sensor_GetNextResponse(FENIO_SENSOR_HANDLE handle, void* response, int* length,
                                 uint8_t* command, int* isStatus, int timeoutMs) {
  const CheckedSensor sensor(handle);
  if (!sensor) return -1;
  Response answer = ToResponse(response, length);
  const int result = sensor->Device().GetNextResponse(answer, timeoutMs);
  if (length) *length = answer.length;
  if (command) *command = answer.echo;
  if (isStatus && result == 0) *isStatus = answer.isStatus;
  return result;
}

int FenIO_Sensor_GetLastCmdResponseStatus(FENIO_SENSOR_HANDLE handle, uint8_t* lastCommand,
                                          uint8_t* lastCommandStatus, uint8_t* lastStatusCommand,
                                          uint8_t* lastStatus) {
  const CheckedSensor sensor(handle);
  if (!sensor || !lastCommand || !lastCommandStatus || !lastStatusCommand || !lastStatus) return -1;
  const auto& status = sensor->Device().GetLastCmdResponseStatus();
  *lastCommand = status.lastCommand;
  *lastCommandStatus = status.lastCommandStatus;
  *lastStatusCommand = status.lastStatusCommand;
  *lastStatus = status.lastStatus;
  return 0;
}

int FenIO_Sensor_ClearIO(FENIO_SENSOR_HANDLE handle) {
  const CheckedSensor sensor(handle);
  if (!sensor) return -1;
  sensor->Device().ClearIO();
  return 0;
}

int FenIO_Sensor_SetMeasurementPeriod(FENIO_SENSOR_HANDLE handle, double period, int timeoutMs) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Device().SetMeasurementPeriod(period, timeoutMs) : -1;
}

double FenIO_Sensor_GetMeasurementPeriod(FENIO_SENSOR_HANDLE handle, int timeoutMs) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Device().GetMeasurementPeriod(timeoutMs) : -1;
}

double FenIO_Sensor_GetMeasurementTickInSeconds(FENIO_SENSOR_HANDLE handle) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Device().GetMeasurementTickInSeconds() : -1;
}

double FenIO_Sensor_GetMinimumMeasurementPeriod(FENIO_SENSOR_HANDLE handle) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Device().GetMinimumMeasurementPeriodInSeconds() : -1;
}

double FenIO_Sensor_GetMaximumMeasurementPeriod(FENIO_SENSOR_HANDLE handle) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Device().GetMaximumMeasurementPeriodInSeconds() : -1;
}

int FenIO_Sensor_GetNumMeasurementsAvailable(FENIO_SENSOR_HANDLE handle) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Device().MeasurementsAvailable() : 0;
}

int FenIO_Sensor_ReadRawMeasurements(FENIO_SENSOR_HANDLE handle, int32_t* values, int maximum) {
  return FenIO_Sensor_ReadNumberedMeasurements(handle, values, nullptr, maximum);
}

int FenIO_Sensor_ReadNumberedMeasurements(FENIO_SENSOR_HANDLE handle, int32_t* values,
                                          int32_t* numbers, int maximum) {
  using Measurement = GVantleBaseDevice::Measurement;
  const CheckedSensor sensor(handle);
  if (!sensor || (!values && maximum > 0)) return 0;
  const std::vector<Measurement> taken = sensor->Device().ReadRawMeasurements(maximum);
  if (maximum < 1) return 0;
  std::ranges::transform(taken, values, &Measurement::raw);
  if (numbers) std::ranges::transform(taken, numbers, &Measurement::number);
  return taken.size();
}

int32_t FenIO_Sensor_GetLatestRawMeasurement(FENIO_SENSOR_HANDLE handle) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Device().GetLatestRawMeasurement() : 0;
}

double FenIO_Sensor_ConvertToVoltage(FENIO_SENSOR_HANDLE handle, int32_t raw) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Device().ConvertToVoltage(raw, sensor->Sensor().GetProbeType(), true) : 0;
}

double FenIO_Sensor_CalibrateData(FENIO_SENSOR_HANDLE handle, double volts) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Sensor().CalibrateData(volts) : 0;
}

int FenIO_Sensor_GetProbeType(FENIO_SENSOR_HANDLE handle) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->Sensor().GetProbeType() : sdk_shared::kProbeTypeAnalog5V;
}

int FenIO_Diags_GetNumInputTraceBytesAvailable(FENIO_SENSOR_HANDLE handle) {
  return CountTraceBytes(handle, &GVantleBaseDevice::InputTrace);
}

int FenIO_Diags_GetNumOutputTraceBytesAvailable(FENIO_SENSOR_HANDLE handle) {
  return CountTraceBytes(handle, &GVantleBaseDevice::OutputTrace);
}

int FenIO_Diags_ReadInputTraceBytes(FENIO_SENSOR_HANDLE handle, uint8_t* bytes, int maximum) {
  return ReadTraceBytes(handle, &GVantleBaseDevice::InputTrace, bytes, maximum);
}

int FenIO_Diags_ReadOutputTraceBytes(FENIO_SENSOR_HANDLE handle, uint8_t* bytes, int maximum) {
  return ReadTraceBytes(handle, &GVantleBaseDevice::OutputTrace, bytes, maximum);
}
