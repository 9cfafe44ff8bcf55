#pragma once

#include <string>

#include "src/sdk_shared/DefaultRecords.h"
#include "src/sdk_shared/SensorRecord.h"

namespace fenio_sdk {

using sdk_shared::EProbeType;

// A sensor's record as the older library treats it.
class GMBLSensor : public sdk_shared::SensorRecord {
 public:
  using SensorRecord::SensorRecord;

  // Whether a record from a sensor may be used; the reason why not is traced.
  static bool VerifyDDSChecksum(const tagGSensorDDSRec& record, bool strict);

  // From the host's form to the stored one. The checksum stays as it is.
  static void MarshallDDSRec(tagGSensorDDSRec* destination, const tagGSensorDDSRec& source) {
    UnMarshallDDSRec(destination, source);
  }

  // All 7 bytes of the active page's units, with the zeros that pad them.
  std::string GetUnits() const { return {ActivePage().Units, sizeof ActivePage().Units}; }

  // Another number from 1 to 19 brings its whole default record; any other changes only itself.
  void SetSensorNumber(uint8_t number);
};

// The records of sensors without a memory; all zero until InitSensorDefaultDDSRecs.
extern sdk_shared::DefaultRecords g_analogSensorDefaultDDSRecs;
extern sdk_shared::DefaultRecords g_digitalSensorDefaultDDSRecs;

// Returns 0.
int InitSensorDefaultDDSRecs();

}  // namespace fenio_sdk
