// The functions on a sensor's record.

#include <algorithm>
#include <cstring>

#include "src/FenIO_DLL/CheckedSensor.h"
#include "src/FenIO_cpp/GUtils.h"

using namespace fenio_sdk;

namespace {

using Record = tagGSensorDDSRec;

// Hands the library's copy of the record to `use`, if the handle and the arguments are good.
template <class Function>
int WithRecord(FENIO_SENSOR_HANDLE handle, bool areArgumentsGood, Function use) {
  const CheckedSensor sensor(handle);
  if (!sensor || !areArgumentsGood) return -1;
  use(sensor->Record());
  return 0;
}

void SetText(std::span<char> field, const char* text) {
  std::ranges::fill(field, '\0');
  std::string_view(text).copy(field.data(), field.size());
}

void GetText(std::span<const char> field, char* buffer, int size) {
  GTextUtils::CopyToBuffer({field.data(), strnlen(field.data(), field.size())}, buffer, size);
}

}  // namespace

int FenIO_Sensor_DDSMem_ReadRecord(FENIO_SENSOR_HANDLE handle, int strict, int timeoutMs) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->ReadRecord(strict != 0, timeoutMs) : -1;
}

int FenIO_Sensor_DDSMem_WriteRecord(FENIO_SENSOR_HANDLE handle, int timeoutMs) {
  const CheckedSensor sensor(handle);
  return sensor ? sensor->WriteRecord(timeoutMs) : -1;
}

int FenIO_Sensor_DDSMem_GetSensorNumber(FENIO_SENSOR_HANDLE handle, uint8_t* number, int query,
                                        int timeoutMs) {
  const CheckedSensor sensor(handle);
  if (!sensor || !number) return -1;
  if (!query || !sensor->Interface()) {
    *number = sensor->Record().SensorNumber;
    return 0;
  }
  const std::optional<uint8_t> plugged = sensor->Interface()->ReadSensorNumber(timeoutMs);
  if (!plugged) return -1;
  sensor->Sensor().SetSensorNumber(*plugged);
  *number = *plugged;
  return 0;
}

int FenIO_Sensor_DDSMem_SetSensorNumber(FENIO_SENSOR_HANDLE handle, uint8_t number) {
  const CheckedSensor sensor(handle);
  if (!sensor || !sensor->Interface()) return -1;
  sensor->Sensor().SetSensorNumber(number);
  return 0;
}

int FenIO_Sensor_DDSMem_SetRecord(FENIO_SENSOR_HANDLE handle, const Record* record) {
  return WithRecord(handle, record, [&](Record& own) { own = *record; });
}

int FenIO_Sensor_DDSMem_GetRecord(FENIO_SENSOR_HANDLE handle, Record* record) {
  return WithRecord(handle, record, [&](Record& own) { *record = own; });
}

int FenIO_Sensor_DDSMem_ClearRecord(FENIO_SENSOR_HANDLE handle) {
  return WithRecord(handle, true, [](Record& record) { record = GMBLSensor().Record(); });
}

int FenIO_Sensor_DDSMem_CalculateChecksum(FENIO_SENSOR_HANDLE handle, uint8_t* checksum) {
  return WithRecord(handle, checksum, [&](Record& record) {
    *checksum = GMBLSensor::CalculateDDSDataChecksum(record);
  });
}

#define RECORD_FIELD(name, Type)                                                     \
  int FenIO_Sensor_DDSMem_Set##name(FENIO_SENSOR_HANDLE handle, Type value) {        \
    return WithRecord(handle, true, [&](Record& record) { record.name = value; });   \
  }                                                                                  \
  int FenIO_Sensor_DDSMem_Get##name(FENIO_SENSOR_HANDLE handle, Type* value) {       \
    return WithRecord(handle, value, [&](Record& record) { *value = record.name; }); \
  }
#include "src/FenIO_DLL/RecordFields.inc"
#undef RECORD_FIELD

int FenIO_Sensor_DDSMem_SetSerialNumber(FENIO_SENSOR_HANDLE handle, uint8_t low, uint8_t middle,
                                        uint8_t high) {
  return WithRecord(handle, true, [&](Record& record) {
    std::ranges::copy(std::array{low, middle, high}, record.SerialNumber);
  });
}

int FenIO_Sensor_DDSMem_GetSerialNumber(FENIO_SENSOR_HANDLE handle, uint8_t* low, uint8_t* middle,
                                        uint8_t* high) {
  return WithRecord(handle, low && middle && high, [&](Record& record) {
    *low = record.SerialNumber[0];
    *middle = record.SerialNumber[1];
    *high = record.SerialNumber[2];
  });
}

int FenIO_Sensor_DDSMem_SetLotCode(FENIO_SENSOR_HANDLE handle, uint8_t first, uint8_t second) {
  return WithRecord(handle, true, [&](Record& record) {
    record.LotCode[0] = first;
    record.LotCode[1] = second;
  });
}

int FenIO_Sensor_DDSMem_GetLotCode(FENIO_SENSOR_HANDLE handle, uint8_t* first, uint8_t* second) {
  return WithRecord(handle, first && second, [&](Record& record) {
    *first = record.LotCode[0];
    *second = record.LotCode[1];
  });
}

int FenIO_Sensor_DDSMem_SetLongName(FENIO_SENSOR_HANDLE handle, const char* name) {
  return WithRecord(handle, name, [&](Record& record) { SetText(record.LongName, name); });
}

int FenIO_Sensor_DDSMem_GetLongName(FENIO_SENSOR_HANDLE handle, char* buffer, uint16_t size) {
  return WithRecord(handle, buffer,
                    [&](Record& record) { GetText(record.LongName, buffer, size); });
}

int FenIO_Sensor_DDSMem_SetShortName(FENIO_SENSOR_HANDLE handle, const char* name) {
  return WithRecord(handle, name, [&](Record& record) { SetText(record.ShortName, name); });
}

int FenIO_Sensor_DDSMem_GetShortName(FENIO_SENSOR_HANDLE handle, char* buffer, uint16_t size) {
  return WithRecord(handle, buffer,
                    [&](Record& record) { GetText(record.ShortName, buffer, size); });
}

int FenIO_Sensor_DDSMem_SetCalPage(FENIO_SENSOR_HANDLE handle, uint8_t page, float a, float b,
                                   float c, const char* units) {
  return WithRecord(handle, page <= sdk_shared::kHighestCalPage && units, [&](Record& record) {
    record.CalPage[page] = {a, b, c, ""};
    SetText(record.CalPage[page].Units, units);
  });
}

int FenIO_Sensor_DDSMem_GetCalPage(FENIO_SENSOR_HANDLE handle, uint8_t page, float* a, float* b,
                                   float* c, char* units, uint16_t size) {
  const bool areArgumentsGood = page <= sdk_shared::kHighestCalPage && a && b && c && units;
  return WithRecord(handle, areArgumentsGood, [&](Record& record) {
    const GCalibrationPage& stored = record.CalPage[page];
    *a = stored.CalibrationCoefficientA;
    *b = stored.CalibrationCoefficientB;
    *c = stored.CalibrationCoefficientC;
    GetText(stored.Units, units, size);
  });
}
