#pragma once

#include <atomic>
#include <cstdint>
#include <iosfwd>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "document/qor_udm_core.h"
#include "src/platform/Mutex.h"
#include "src/sensors/Conversion.h"
#include "src/sensors/EquationType.h"

namespace qor {

struct CalcColumnInfo;
class Data;
class SensorDDS;

enum class CalibrationType : uint32_t {
  kLinear = 0,
  kThermistor = 1,
  kQuadratic = 2,
  kPower = 3,
  kModifiedPower = 4,
  kOffset = 5,
  kRotary = 6,
  kLinearPosition = 7,
};

// Writes nothing for another value.
std::ostream& operator<<(std::ostream& out, const CalibrationType& type);
// Whether a sensor's own record with this equation holds coefficients for this model.
bool operator==(CalibrationType type, EquationType equation);

// What a map says about a calibration besides its model.
struct CalibrationTraits {
  std::string id;      // that of the base conversion
  double SMAXY = 0.0;  // the smallest maximum of the y scale, in the base unit

  // How the sensor's column is shown at first.
  bool metered = false;
  bool plotted = true;
  bool pointSymbols = false;
  bool connectLines = true;
  std::string color = "auto";

  // What the user is offered.
  bool userCalibration = false;
  bool singlePoint = false;
  bool reverse = false;
  bool zero = false;
};

// Turns a sensor's raw readings, called volts, into values in its base unit, and knows the units in
// which these can be shown and the calculated columns that come with them.
//
// The traits, conversions and calculated columns are filled in before the calibration is shared.
// From then on any thread may use it; only the coefficients and the choice of a unit change.
class Calibration : public CalibrationTraits {
 public:
  using ConversionPtr = std::shared_ptr<const Conversion>;
  using CalcColumns = std::vector<std::shared_ptr<const CalcColumnInfo>>;

  // The number of coefficients never changes. Those that a model misses count as 0.
  Calibration(CalibrationType type, std::vector<double> coeffs);
  // With `count` coefficients of 0. Throws std::length_error for a negative count.
  Calibration(CalibrationType type, int count)
      : Calibration(type, std::vector<double>(static_cast<size_t>(count))) {}
  // The copy shares nothing that can change. It keeps the active unit, but not the default one.
  Calibration(const Calibration& other);
  Calibration& operator=(const Calibration&) = delete;

  CalibrationType GetType() const { return mType; }

  // ---- coefficients

  std::vector<double> GetCoeffs() const EXCLUDES(mMutex);
  // Out of range a coefficient reads as 0 and can't be set.
  double GetNthCoeff(int n) const EXCLUDES(mMutex);
  void SetNthCoeff(int n, double value) EXCLUDES(mMutex);
  // False, and no change, for another number of coefficients.
  bool SetCoeffs(const std::vector<double>& coeffs) EXCLUDES(mMutex);
  // Sets as many as there are.
  void SetCoeffs(double a, double b, double c, double d) EXCLUDES(mMutex);
  // Changes the sign of the values, in one step, so that no reading gets only half of it. False,
  // and no change, for a thermistor or an offset: no coefficients of theirs would do that.
  bool Negate() EXCLUDES(mMutex);
  std::vector<double> Negated(std::vector<double> coeffs) const;

  // ---- the model

  double CalibrateVolts(double volts) const EXCLUDES(mMutex);
  // For a sensor that counts from wherever it is: the raw value that Calibrate takes for 0.
  void SetRawZero(double raw) { mRawZero = raw; }
  double GetRawZero() const { return mRawZero; }
  // Calibrates the records that hold only a raw value, all with the same coefficients.
  void Calibrate(std::span<const std::shared_ptr<Data>> records) const EXCLUDES(mMutex);

  // The coefficients with which the readings give the values, which are in the active unit; the
  // calibration itself stays as it is. False, with `coeffs` untouched, when the model can't be
  // fitted or the points give no finite coefficients.
  bool CalculateCoeffsFromPoints(const std::vector<double>& voltages,
                                 const std::vector<double>& values,
                                 std::vector<double>& coeffs) const EXCLUDES(mMutex);

  // ---- units; a lookup gives the first match, or null

  void AddConversion(ConversionPtr conversion);
  const std::vector<ConversionPtr>& GetConversions() const { return mConversions; }

  ConversionPtr GetConversionByUnit(const std::string& units) const;
  ConversionPtr GetConversionByInternalUnit(const std::string& units) const;
  ConversionPtr GetConversionByIndex(size_t index) const;
  ConversionPtr GetBaseConversion() const;
  // The unit of the sensor's own record, or else the base unit.
  ConversionPtr GetDefaultConversion() const EXCLUDES(mMutex);

  // The unit chosen for display, or else the base unit.
  ConversionPtr GetActiveConversion() const EXCLUDES(mMutex);
  // 0 while none was chosen.
  size_t GetActiveConversionIndex() const EXCLUDES(mMutex);
  // Null, and no change, when there is no such conversion.
  ConversionPtr SetActiveConversion(const std::string& units) EXCLUDES(mMutex);
  ConversionPtr SetActiveConversion(size_t index) EXCLUDES(mMutex);

  // The decimal places of a unit, or of the active one; 0 when there is none. Automatic ones are
  // worked out once, from the resolution of a reading.
  int GetPrecision(const std::string& units) const EXCLUDES(mMutex);
  int GetPrecision() const EXCLUDES(mMutex);

  // ---- calculated columns

  void AddCalcColumnInfo(std::shared_ptr<const CalcColumnInfo> column);
  const CalcColumns& GetCalcColumns() const { return mCalcColumns; }

  // ---- the sensor's own record, whose pages after the first are in units of their own

  // Takes over the coefficients, and the unit, of the active page.
  void ApplyDDS(const SensorDDS& record) EXCLUDES(mMutex);
  // Turns coefficients for the base unit into those of a page with these internal units.
  bool ConvertForDDS(const std::string& units, std::vector<double>& coeffsInOut) const;

  // ---- offered, but not called here

  int GetNumCoeffs() const EXCLUDES(mMutex);
  std::vector<std::string> GetUnits() const;
  // Null when it brings no such column.
  std::shared_ptr<const CalcColumnInfo> GetCalcColumnInfo(QorUdmEqType type) const;

 private:
  ConversionPtr Activate(ConversionPtr conversion) EXCLUDES(mMutex);

  const CalibrationType mType;
  std::vector<ConversionPtr> mConversions;
  CalcColumns mCalcColumns;

  std::atomic<double> mRawZero{0};

  mutable Mutex mMutex;
  std::vector<double> mCoeffs GUARDED_BY(mMutex);
  ConversionPtr mActiveConversion GUARDED_BY(mMutex);
  ConversionPtr mDefaultConversion GUARDED_BY(mMutex);
  mutable std::map<const Conversion*, int> mAutomaticDecimals GUARDED_BY(mMutex);
};

std::ostream& operator<<(std::ostream& out, const Calibration& calibration);

// The models by name, for a reading x. They add nothing to a Calibration but their coefficients.

// k0 + k1 x
struct LinearCalibration final : Calibration {
  LinearCalibration(double k0, double k1) : Calibration(CalibrationType::kLinear, {k0, k1}) {}
};

// Degrees Celsius by the Steinhart-Hart equation, for a thermistor in series with 15 kΩ at 5 V.
struct ThermistorCalibration final : Calibration {
  ThermistorCalibration(double k0, double k1, double k2)
      : Calibration(CalibrationType::kThermistor, {k0, k1, k2}) {}
};

// k0 + k1 x + k2 x²
struct QuadraticCalibration final : Calibration {
  QuadraticCalibration(double k0, double k1, double k2)
      : Calibration(CalibrationType::kQuadratic, {k0, k1, k2}) {}
};

// k0 x^k1
struct PowerCalibration final : Calibration {
  PowerCalibration(double k0, double k1) : Calibration(CalibrationType::kPower, {k0, k1}) {}
};

// k0 k1^x
struct ModifiedPowerCalibration final : Calibration {
  ModifiedPowerCalibration(double k0, double k1)
      : Calibration(CalibrationType::kModifiedPower, {k0, k1}) {}
};

// x - k0
struct OffsetCalibration final : Calibration {
  explicit OffsetCalibration(double k0) : Calibration(CalibrationType::kOffset, std::vector{k0}) {}
};

// x / k0, wrapped into [0, k2) when k2 is positive.
struct RotaryCalibration final : Calibration {
  RotaryCalibration(double k0, double k1, double k2)
      : Calibration(CalibrationType::kRotary, {k0, k1, k2}) {}
};

// k0 x
struct LinearPositionCalibration final : Calibration {
  explicit LinearPositionCalibration(double k0)
      : Calibration(CalibrationType::kLinearPosition, std::vector{k0}) {}
};

}  // namespace qor
