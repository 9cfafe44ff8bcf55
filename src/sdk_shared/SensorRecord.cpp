/*
 * Checks a sensor's 128-byte record and turns raw readings into calibrated values with it.
 * FindFault judges a record as it was read, and UnMarshallDDSRec then makes the copy to work with.
 * From the record held, ActivePage picks the coefficients, and the equation code decides which
 * formula CalibrateData applies to them.
 */
#include "src/sdk_shared/SensorRecord.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <numeric>

#include "src/sdk_shared/GTextUtils.h"

namespace sdk_shared {
namespace {

// This sensor's record names the 10 V input, but it needs the other.
constexpr uint8_t kAlways5VSensorNumber = 60;

// The divider in which an interface reads a thermistor.
constexpr double kDividerOhms = 15000;
constexpr double kDividerVolts = 5;

// A copy of the bytes, so that the packed record is never read through a pointer of another type.
auto BytesOf(const tagGSensorDDSRec& record) {
  return std::bit_cast<std::array<uint8_t, sizeof record>>(record);
}

// Bit 0 goes in first and is pushed to the top: 0x13 becomes 0xC8.
uint8_t Mirrored(uint8_t byte) {
  uint8_t mirrored = 0;
  for (int bit = 0; bit < 8; ++bit) mirrored = mirrored << 1 | (byte >> bit & 1);
  return mirrored;
}

// Each half of the byte is one decimal digit. Against 0x59, 0x5A fails the first comparison, while
// 0x4A passes it and fails on its low digit.
bool IsDecimalUpTo(uint8_t digits, uint8_t highest) {
  return digits <= highest && (digits & 0x0F) <= 9;
}

bool ChecksumPasses(const tagGSensorDDSRec& record, uint8_t computed, bool strict) {
  const auto bytes = BytesOf(record);
  // A record of 128 equal bytes always matches its own checksum, because the exclusive or of 127
  // equal bytes is that byte. Blank memory would therefore pass, so it is singled out; unless
  // `strict`, only its lot code counts.
  const bool isBlank = std::ranges::count(bytes, bytes[0]) == std::ssize(bytes);
  const uint8_t stored = record.Checksum;
  if (!isBlank && stored == computed) return true;
  if (strict) return false;
  if (!isBlank && (stored == (computed ^ 0xFF) || stored == Mirrored(computed))) return true;
  return IsDecimalUpTo(record.LotCode[0], 0x99) && IsDecimalUpTo(record.LotCode[1], 0x59);
}

}  // namespace

// The coefficients run from the constant term upwards: a is the offset and b the slope.
double CalibrateData_Linear(double x, double a, double b) {
  return b * x + a;
}

double CalibrateData_Quadratic(double x, double a, double b, double c) {
  return x * (c * x) + b * x + a;
}

double CalibrateData_ModifiedPower(double x, double a, double b) {
  return a * std::pow(b, x);
}

double CalibrateData_SteinhartHart(double x, double a, double b, double c, double resistance,
                                   double supply, char unit) {
  // Keeps x off both ends of the supply, where the next line would take the logarithm of 0 or
  // divide by 0. With 5 V the range is 0.005 to 4.995 V.
  x = std::min(std::max(x, 0.001 * supply), 0.999 * supply);
  // The divider solved for the thermistor: with 15000 ohms and 5 V, x = 1 gives 15000 * 1 / 4 =
  // 3750 ohms.
  const double logOhms = std::log(resistance * x / (supply - x));
  const double kelvin = 1 / (c * std::pow(logOhms, 3) + b * logOhms + a);
  const double celsius = kelvin - 273.15;
  if (unit == 'C' || unit == 'c') return celsius;
  if (unit == 'F' || unit == 'f') return celsius * 1.8 + 32;
  return kelvin;
}

SensorRecord::SensorRecord() : mRecord{} {
  mRecord.MinSamplePeriod = 0.001f;
  mRecord.TypSamplePeriod = 0.001f;
  mRecord.OperationType = kOperationAnalog5V;
  mRecord.CalibrationEquation = kEquationLinear;
  mRecord.YmaxValue = 1000;
  for (GCalibrationPage& page : mRecord.CalPage) page = {0, 1, 0, "Volts"};
  // Comes last, since it covers all the fields set above.
  mRecord.Checksum = CalculateDDSDataChecksum(mRecord);
}

uint8_t SensorRecord::CalculateDDSDataChecksum(const tagGSensorDDSRec& record) {
  const auto bytes = BytesOf(record);
  return std::accumulate(bytes.begin(), bytes.end() - 1, uint8_t{0}, std::bit_xor<uint8_t>());
}

std::string SensorRecord::FindFault(const tagGSensorDDSRec& record, bool strict) {
  const uint8_t computed = CalculateDDSDataChecksum(record);
  if (!ChecksumPasses(record, computed, strict)) {
    return GTextUtils::Format(
        "DDS CHECKSUM FAILED\nmy checksum value : 0x%x\nSensors's checksum value : 0x%x", computed,
        record.Checksum);
  }
  // The order counts: once the highest index is known to be at most 2, the next test also proves
  // that the active page lies within CalPage.
  const int highest = record.HighestValidCalPageIndex;
  if (highest > kHighestCalPage) {
    return GTextUtils::Format("DDS ERROR: HighestValidCalPageIndex = %d", highest);
  }
  if (record.ActiveCalPage > highest) {
    return GTextUtils::Format("DDS ERROR: HighestValidCalPageIndex = %d ; ActiveCalPage = %d",
                              highest, record.ActiveCalPage);
  }
  return {};
}

void SensorRecord::UnMarshallDDSRec(tagGSensorDDSRec* destination, const tagGSensorDDSRec& source) {
  static_assert(std::endian::native == std::endian::little, "the stored order is the host's");
  *destination = source;
  // Run FindFault on the source first: this limit hides an index above 2, and the checksum is
  // copied as it was stored.
  destination->HighestValidCalPageIndex =
      std::min(source.HighestValidCalPageIndex, kHighestCalPage);
}

// Checks the indices again, because the constructor and Record() accept any record. With 1 as the
// highest page and 2 as the active one, page 0 is used. The reference points into this object's
// record.
const GCalibrationPage& SensorRecord::ActivePage() const {
  const uint8_t highest = std::min(mRecord.HighestValidCalPageIndex, kHighestCalPage);
  return mRecord.CalPage[mRecord.ActiveCalPage <= highest ? mRecord.ActiveCalPage : 0];
}

double SensorRecord::CalibrateData(double raw) const {
  const GCalibrationPage& page = ActivePage();
  const double a = page.CalibrationCoefficientA;
  const double b = page.CalibrationCoefficientB;
  const double c = page.CalibrationCoefficientC;
  switch (mRecord.CalibrationEquation) {
    case kEquationLinear:
      return CalibrateData_Linear(raw, a, b);
    case kEquationQuadratic:
      return CalibrateData_Quadratic(raw, a, b, c);
    case kEquationModifiedPower:
      return CalibrateData_ModifiedPower(raw, a, b);
    // Units may be written as "(C)", in which case the letter that selects the scale is the second
    // character.
    case kEquationSteinhartHart:
      return CalibrateData_SteinhartHart(raw, a, b, c, kDividerOhms, kDividerVolts,
                                         page.Units[page.Units[0] == '(' ? 1 : 0]);
    default:
      return raw;
  }
}

double SensorRecord::UncalibrateData(double value) const {
  if (mRecord.CalibrationEquation != kEquationLinear) return value;
  const GCalibrationPage& page = ActivePage();
  // A slope of 0 can't be reversed; the result is 0 instead of a division by zero.
  if (page.CalibrationCoefficientB == 0) return 0;
  return (value - page.CalibrationCoefficientA) / page.CalibrationCoefficientB;
}

// The sensor number goes before OperationType. Any operation type but the 10 V one counts as 5 V.
EProbeType SensorRecord::GetProbeType() const {
  if (mRecord.SensorNumber == kMotionDetectorSensorNumber) return kProbeTypeMotionDetector;
  if (mRecord.SensorNumber == kAlways5VSensorNumber) return kProbeTypeAnalog5V;
  return mRecord.OperationType == kOperationAnalog10V ? kProbeTypeAnalog10V : kProbeTypeAnalog5V;
}

}  // namespace sdk_shared
