#pragma once

#include <string>

#include "src/sdk_shared/DefaultRecords.h"
#include "src/sdk_shared/SensorRecord.h"

namespace RQ7IO_sdk {

using sdk_shared::EProbeType;

// A sensor's record as the newer library treats it.
class GMBLSensor : public sdk_shared::SensorRecord {
 public:
  using SensorRecord::SensorRecord;

  // Whether a record from a sensor may be used; the reason why not is traced at level 1.
  static bool VerifyDDSChecksum(const tagGSensorDDSRec& record, bool strict);

  // From the host's form to the stored one, with a new checksum.
  static void MarshallDDSRec(tagGSensorDDSRec* destination, const tagGSensorDDSRec& source);

  // The active page's units, as sound UTF-8 whatever the sensor holds.
  std::string GetUnits() const;
};

// The records of sensors without a memory; all zero until InitSensorDefaultDDSRecs.
extern sdk_shared::DefaultRecords g_analogSensorDefaultDDSRecs;
extern sdk_shared::DefaultRecords g_digitalSensorDefaultDDSRecs;

// Returns 0.
int InitSensorDefaultDDSRecs();

}  // namespace RQ7IO_sdk
