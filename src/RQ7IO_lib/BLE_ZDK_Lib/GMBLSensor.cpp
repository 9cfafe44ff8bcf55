/*
 * Judges and converts sensor records with the shared record code, and fills the two global sets of
 * default records on request.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLSensor.h"

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

namespace RQ7IO_sdk {

sdk_shared::DefaultRecords g_analogSensorDefaultDDSRecs;
sdk_shared::DefaultRecords g_digitalSensorDefaultDDSRecs;

bool GMBLSensor::VerifyDDSChecksum(const tagGSensorDDSRec& record, bool strict) {
  // An empty text means that no fault was found, so the same string decides the answer and gives
  // the trace its reason.
  const std::string fault = FindFault(record, strict);
  if (!fault.empty()) GUtils::Trace(1, fault);
  return fault.empty();
}

void GMBLSensor::MarshallDDSRec(tagGSensorDDSRec* destination, const tagGSensorDDSRec& source) {
  UnMarshallDDSRec(destination, source);
  // Calculated last and over the destination, so that the checksum matches the stored form, not
  // the source's.
  destination->Checksum = CalculateDDSDataChecksum(*destination);
}

std::string GMBLSensor::GetUnits() const {
  return GTextUtils::FieldText(ActivePage().Units, sizeof ActivePage().Units);
}

int InitSensorDefaultDDSRecs() {
  g_analogSensorDefaultDDSRecs = sdk_shared::AnalogDefaultRecords();
  g_digitalSensorDefaultDDSRecs = sdk_shared::DigitalDefaultRecords("DCU");
  return 0;
}

}  // namespace RQ7IO_sdk
