#include "src/FenIO_cpp/GMBLSensor.h"

#include "src/FenIO_cpp/GUtils.h"

namespace fenio_sdk {

sdk_shared::DefaultRecords g_analogSensorDefaultDDSRecs;
sdk_shared::DefaultRecords g_digitalSensorDefaultDDSRecs;

bool GMBLSensor::VerifyDDSChecksum(const tagGSensorDDSRec& record, bool strict) {
  const std::string fault = FindFault(record, strict);
  if (!fault.empty()) GUtils::Trace(kTraceDetail, fault + '\n');
  return fault.empty();
}

void GMBLSensor::SetSensorNumber(uint8_t number) {
  if (number == Record().SensorNumber) return;
  if (number > 0 && number < sdk_shared::kFirstSmartSensorNumber) {
    Record() = g_analogSensorDefaultDDSRecs[number];
  } else {
    Record().SensorNumber = number;
  }
}

int InitSensorDefaultDDSRecs() {
  g_analogSensorDefaultDDSRecs = sdk_shared::AnalogDefaultRecords();
  g_digitalSensorDefaultDDSRecs = sdk_shared::DigitalDefaultRecords("RLX");
  return 0;
}

}  // namespace fenio_sdk
