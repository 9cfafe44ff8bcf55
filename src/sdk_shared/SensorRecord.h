#pragma once

// The 128 bytes in which a sensor describes itself and its calibration, as they stand in its
// memory. Texts are padded with zeros and have no terminator when they fill their field. The
// fields are not aligned: copy them, and bind no reference or pointer to one.

#include <cstdint>
#include <string>

#pragma pack(push, 1)

struct GCalibrationPage {
  float CalibrationCoefficientA;
  float CalibrationCoefficientB;
  float CalibrationCoefficientC;
  char Units[7];
};

struct tagGSensorDDSRec {
  uint8_t MemMapVersion;
  uint8_t SensorNumber;
  uint8_t SerialNumber[3];
  uint8_t LotCode[2];  // two decimal digits in each
  uint8_t ManufacturerID;
  char LongName[20];
  char ShortName[12];
  uint8_t Uncertainty;
  uint8_t SignificantFigures;
  uint8_t CurrentRequirement;  // mA
  uint8_t Averaging;
  float MinSamplePeriod;  // seconds
  float TypSamplePeriod;
  uint16_t TypNumberofSamples;
  uint16_t WarmUpTime;
  uint8_t ExperimentType;
  uint8_t OperationType;
  int8_t CalibrationEquation;  // sdk_shared::ECalibrationEquation
  float YminValue;
  float YmaxValue;
  uint8_t Yscale;
  uint8_t HighestValidCalPageIndex;
  uint8_t ActiveCalPage;
  GCalibrationPage CalPage[3];
  uint8_t Checksum;
};

#pragma pack(pop)

static_assert(sizeof(tagGSensorDDSRec) == 128);

namespace sdk_shared {

inline constexpr uint8_t kHighestCalPage = 2;

// Sensors with a lower number have no memory; a default record stands in for it.
inline constexpr int kFirstSmartSensorNumber = 20;

inline constexpr uint8_t kMotionDetectorSensorNumber = 69;

// The OperationType of analog sensors names the input that they need.
inline constexpr uint8_t kOperationAnalog10V = 2;
inline constexpr uint8_t kOperationAnalog5V = 14;

// Any other code leaves values as they are.
enum ECalibrationEquation : int8_t {
  kEquationLinear = 1,
  kEquationQuadratic = 2,
  kEquationModifiedPower = 4,
  kEquationSteinhartHart = 12,
};

// The kind of input that a raw value comes from.
enum EProbeType : int {
  kProbeTypeAnalog5V = 2,   // 0 to 5 V
  kProbeTypeAnalog10V = 3,  // -10 to 10 V
  kProbeTypeMotionDetector = 6,
};

double CalibrateData_Linear(double x, double a, double b);
double CalibrateData_Quadratic(double x, double a, double b, double c);
double CalibrateData_ModifiedPower(double x, double a, double b);

// The temperature of a thermistor that has the voltage x across it, in a divider with a fixed
// resistor. `unit` is 'C' or 'F' in either case; anything else means kelvin.
double CalibrateData_SteinhartHart(double x, double a, double b, double c, double resistance,
                                   double supply, char unit);

// Holds a record and does what both libraries' GMBLSensor do alike. Its holder guards it.
class SensorRecord {
 public:
  // The default record, which calibrates as the identity in volts.
  SensorRecord();
  explicit SensorRecord(const tagGSensorDDSRec& record) : mRecord(record) {}

  // The exclusive or of all bytes but the last.
  static uint8_t CalculateDDSDataChecksum(const tagGSensorDDSRec& record);

  // Why a record from a sensor can't be used; empty when it can. Unless `strict`, the checksum may
  // be complemented or mirrored, or wrong altogether beside a lot code that looks right.
  static std::string FindFault(const tagGSensorDDSRec& record, bool strict);

  // From the stored form to the host's: a copy whose highest page index is at most 2.
  static void UnMarshallDDSRec(tagGSensorDDSRec* destination, const tagGSensorDDSRec& source);

  tagGSensorDDSRec& Record() { return mRecord; }
  const tagGSensorDDSRec& Record() const { return mRecord; }

  // Page 0 when the record names one that isn't valid.
  const GCalibrationPage& ActivePage() const;

  double CalibrateData(double raw) const;

  EProbeType GetProbeType() const;

  // ---- offered, but not called here

  // The reverse of the linear equation; other equations leave the value as it is.
  double UncalibrateData(double value) const;

 private:
  tagGSensorDDSRec mRecord;
};

}  // namespace sdk_shared
