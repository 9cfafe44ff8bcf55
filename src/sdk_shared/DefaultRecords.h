#pragma once

#include <array>

#include "src/sdk_shared/SensorRecord.h"

namespace sdk_shared {

// The records of sensors without a memory, by sensor number. A number that no sensor has gives 128
// zero bytes.
using DefaultRecords = std::array<tagGSensorDDSRec, kFirstSmartSensorNumber>;

const DefaultRecords& AnalogDefaultRecords();

// The two libraries call digital sensor 3, the control unit, by different names.
DefaultRecords DigitalDefaultRecords(const char* controlUnitName);

}  // namespace sdk_shared
