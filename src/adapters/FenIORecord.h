#pragma once

#include <optional>

#include "src/adapters/FenIOTrace.h"
#include "src/host/Logger.h"
#include "src/sdk_shared/SensorRecord.h"

namespace qor {

// Reads the record from the memory of an older device or its sensor. Empty when the handle is null,
// and when there is no sound record. For the thread that has the device.
template <class Tracer>
std::optional<tagGSensorDDSRec> ReadFenIORecord(const Tracer& tracer, void* handle) {
  if (!handle) return std::nullopt;
  const int result =
      FENIO_TRACED(tracer, FenIO_Sensor_DDSMem_ReadRecord, handle, 0, VANTLE_TIMEOUT_MS_DEFAULT);
  if (result != 0) return std::nullopt;
  tagGSensorDDSRec record;
  if (FENIO_TRACED(tracer, FenIO_Sensor_DDSMem_GetRecord, handle, &record) == 0) return record;
  Log("DeviceInterfaceFenIO::GetSensorDDS - unable to read DDS record off sensor");
  return std::nullopt;
}

}  // namespace qor
