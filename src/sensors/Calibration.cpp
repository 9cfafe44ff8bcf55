/*
 * Turns raw sensor readings into values in a base unit, and keeps the units in which they can be
 * shown. Each calibration type has one row in kModels with its formula, its sign rule and, for
 * some, a way to fit coefficients to points. The constructor rejects types without a row, so the
 * methods use the row unchecked. The mutex guards the coefficients, the chosen conversions and the
 * cached decimals. The lists of conversions and calculated columns are not guarded, so they must
 * be filled before other threads use the object.
 */
#include "src/sensors/Calibration.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <ostream>
#include <stdexcept>
#include <utility>

#include "src/devices/Data.h"
#include "src/host/Logger.h"
#include "src/sensors/CalcColumnInfo.h"
#include "src/sensors/SensorDDS.h"

namespace qor {
namespace {

using K = std::array<double, 3>;
using Points = std::span<const double>;
using Fit = std::optional<std::array<double, 2>>;

// Gives each formula exactly three coefficients to index: {1, 2} becomes {1, 2, 0}, and a fourth
// is ignored.
K Padded(const std::vector<double>& coeffs) {
  K k{};
  std::copy_n(coeffs.begin(), std::min(coeffs.size(), k.size()), k.begin());
  return k;
}

// The logarithm is taken of a resistance, 15000 ohms at 2.5 V. The Steinhart-Hart equation then
// gives kelvins, which are turned into degrees Celsius. Only volts strictly between 0 and 5 have a
// finite logarithm.
double Thermistor(const K& k, double volts) {
  const double logOhms = std::log(15000.0 * volts / (5.0 - volts));
  return 1.0 / (k[0] + k[1] * logOhms + k[2] * logOhms * logOhms * logOhms) - 273.15;
}

// With k[2] above 0 the value wraps into the range from 0 up to k[2]. For k = {4, 0, 360}, a count
// of 1480 gives 370 and then 10. Because floor rounds down, a count of -40 gives -10 and then 350.
// With k[2] at 0 nothing wraps.
double Rotary(const K& k, double count) {
  const double value = count / k[0];
  return k[2] > 0.0 ? value - std::floor(value / k[2]) * k[2] : value;
}

// Two points that say the same would make a sensor that reads the same for ever.
bool Differ(Points x, Points y) {
  return x[0] != x[1] && y[0] != y[1];
}

// One point moves the offset and keeps the slope.
Fit FitLinear(const K& k, Points x, Points y) {
  // Points (1, 10) and (3, 20) give slope 5 and offset 5. The single point (2, 7) with a present
  // slope of 3 gives offset 1. Points after the second are not used.
  if (x.empty() || (x.size() > 1 && !Differ(x, y))) return std::nullopt;
  const double slope = x.size() > 1 ? (y[1] - y[0]) / (x[1] - x[0]) : k[1];
  return Fit({y[0] - x[0] * slope, slope});
}

Fit FitPower(const K&, Points x, Points y) {
  if (x.size() != 2 || !Differ(x, y)) return std::nullopt;
  // Logarithms make y = a * x^b a straight line with slope b: (1, 3) and (2, 12) give b = log 4 /
  // log 2 = 2 and a = 3. A negative coordinate yields NaN, which CalculateCoeffsFromPoints
  // refuses.
  const double exponent = (std::log(y[1]) - std::log(y[0])) / (std::log(x[1]) - std::log(x[0]));
  return Fit({y[0] / std::pow(x[0], exponent), exponent});
}

Fit FitModifiedPower(const K&, Points x, Points y) {
  if (x.size() != 2 || !Differ(x, y)) return std::nullopt;
  // For y = a * b^x the ratio of the values is b to the power of the distance: (0, 3) and (2, 12)
  // give b = 2 and a = 3. Two negative values work too, since only their ratio goes into the
  // logarithm.
  const double base = std::exp(std::log(y[1] / y[0]) / (x[1] - x[0]));
  return Fit({y[0] / std::pow(base, x[0]), base});
}

// A row without a `fit` belongs to a type whose coefficients cannot be found from points.
struct Model {
  const char* name;
  EquationType equation;
  double (*calibrate)(const K& k, double x);
  size_t signs;  // as many coefficients, from the first on, change the value's sign with theirs
  Fit (*fit)(const K& present, Points x, Points y) = nullptr;
};

// In the order of CalibrationType.
// clang-format off
constexpr Model kModels[] = {
    {"Linear",         EquationType::kLinear,        [](const K& k, double x) { return k[0] + k[1] * x; }, 2, FitLinear},
    {"Thermistor",     EquationType::kSteinhartHart, Thermistor, 0},
    {"Quadratic",      EquationType::kQuadratic,     [](const K& k, double x) { return k[0] + k[1] * x + k[2] * x * x; }, 3},
    {"Power",          EquationType::kPower,         [](const K& k, double x) { return k[0] * std::pow(x, k[1]); }, 1, FitPower},
    {"ModifiedPower",  EquationType::kModifiedPower, [](const K& k, double x) { return k[0] * std::pow(k[1], x); }, 1, FitModifiedPower},
    {"Offset",         EquationType::kLinear,        [](const K& k, double x) { return x - k[0]; }, 0},
    {"Rotary",         EquationType::kRotary,        Rotary, 1},
    {"LinearPosition", EquationType::kRotary,        [](const K& k, double x) { return k[0] * x; }, 1},
};
// clang-format on

const Model* FindModel(CalibrationType type) {
  // The type is the row number, so a new type needs its row at the same position. A negative value
  // becomes a huge index and finds nothing either.
  const auto index = static_cast<size_t>(type);
  return index < std::size(kModels) ? &kModels[index] : nullptr;
}

Calibration::ConversionPtr FindConversion(
    const std::vector<Calibration::ConversionPtr>& conversions, std::string Conversion::*field,
    const std::string& text) {
  for (const auto& conversion : conversions)
    if ((*conversion).*field == text) return conversion;
  return nullptr;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const CalibrationType& type) {
  const Model* const model = FindModel(type);
  return model ? out << model->name : out;
}

// Several types can equal one equation: Linear and Offset are both kLinear.
bool operator==(CalibrationType type, EquationType equation) {
  const Model* const model = FindModel(type);
  return model && model->equation == equation;
}

std::ostream& operator<<(std::ostream& out, const Calibration& calibration) {
  out << "Calibration: type=" << calibration.GetType() << "Coeffs: ";
  int index = 0;
  for (const double coeff : calibration.GetCoeffs()) out << "[" << index++ << "] " << coeff << " ";
  return out;
}

Calibration::Calibration(CalibrationType type, std::vector<double> coeffs)
    : mType(type), mCoeffs(std::move(coeffs)) {
  if (!FindModel(type)) throw std::invalid_argument("unknown calibration type");
}

Calibration::Calibration(const Calibration& other)
    : CalibrationTraits(other),
      mType(other.mType),
      mConversions(other.mConversions),
      mCalcColumns(other.mCalcColumns) {
  // The other object may be in use, so what its setters can change is copied under its lock. The
  // conversions themselves are shared by both objects, not duplicated.
  MutexLock lock(other.mMutex);
  mCoeffs = other.mCoeffs;
  mActiveConversion = other.mActiveConversion;
}

// ---- coefficients

int Calibration::GetNumCoeffs() const {
  MutexLock lock(mMutex);
  return static_cast<int>(mCoeffs.size());
}

std::vector<double> Calibration::GetCoeffs() const {
  MutexLock lock(mMutex);
  return mCoeffs;
}

double Calibration::GetNthCoeff(int n) const {
  MutexLock lock(mMutex);
  // An index outside the list reads as 0, the value Padded also assumes for a missing coefficient.
  return n >= 0 && n < std::ssize(mCoeffs) ? mCoeffs[n] : 0.0;
}

void Calibration::SetNthCoeff(int n, double value) {
  MutexLock lock(mMutex);
  if (n >= 0 && n < std::ssize(mCoeffs)) mCoeffs[n] = value;
}

bool Calibration::SetCoeffs(const std::vector<double>& coeffs) {
  MutexLock lock(mMutex);
  // The number of coefficients is fixed at construction; a list of another length changes nothing.
  if (coeffs.size() != mCoeffs.size()) return false;
  mCoeffs = coeffs;
  return true;
}

void Calibration::SetCoeffs(double a, double b, double c, double d) {
  const std::array coeffs{a, b, c, d};
  MutexLock lock(mMutex);
  // Only as many as the calibration already has are taken: one with two coefficients keeps a and b
  // and drops c and d.
  std::copy_n(coeffs.begin(), std::min(coeffs.size(), mCoeffs.size()), mCoeffs.begin());
}

std::vector<double> Calibration::Negated(std::vector<double> coeffs) const {
  // Linear {2, 3} becomes {-2, -3}, which negates 2 + 3x as a whole. Power {2, 3} becomes {-2, 3},
  // because changing the exponent would change the curve.
  const size_t signs = std::min(FindModel(mType)->signs, coeffs.size());
  for (size_t i = 0; i < signs; ++i) coeffs[i] = -coeffs[i];
  return coeffs;
}

bool Calibration::Negate() {
  MutexLock lock(mMutex);
  mCoeffs = Negated(std::move(mCoeffs));
  // False for types such as Offset, whose value cannot be turned round through its coefficients;
  // they stay as they were.
  return FindModel(mType)->signs > 0;
}

// ---- the model

double Calibration::CalibrateVolts(double volts) const {
  MutexLock lock(mMutex);
  // Takes the volts as given; unlike Calibrate it does not subtract mRawZero.
  return FindModel(mType)->calibrate(Padded(mCoeffs), volts);
}

void Calibration::Calibrate(std::span<const std::shared_ptr<Data>> records) const {
  MutexLock lock(mMutex);
  const K k = Padded(mCoeffs);
  // The copy in `k` lets the loop run without the lock, and all records of the call get the same
  // coefficients even if a setter runs meanwhile.
  lock.Unlock();

  const auto calibrate = FindModel(mType)->calibrate;
  const double zero = mRawZero;
  for (const auto& record : records) {
    // Records that are not raw are left alone, so passing one twice does not calibrate it twice.
    if (record->kind != Data::kRaw) continue;
    record->calibratedValue = calibrate(k, record->rawValue - zero);
    record->kind = Data::kCalibrated;
  }
}

bool Calibration::CalculateCoeffsFromPoints(const std::vector<double>& voltages,
                                            const std::vector<double>& values,
                                            std::vector<double>& coeffs) const {
  const auto fit = FindModel(mType)->fit;
  if (!fit || voltages.size() != values.size()) return false;
  // The values are in the active unit, but the formulas yield the base unit, so they are converted
  // back before fitting.
  std::vector<double> inBaseUnit = values;
  if (const auto unit = GetActiveConversion())
    for (double& value : inBaseUnit) value = unit->Unconvert(value);

  const Fit found = fit(Padded(GetCoeffs()), voltages, inBaseUnit);
  // Rejects fits that ended in NaN or infinity. `coeffs` is written only on success, and the
  // calibration itself is not changed; the caller has to set the result.
  if (!found || !std::ranges::all_of(*found, [](double k) { return std::isfinite(k); }))
    return false;
  coeffs.assign(found->begin(), found->end());
  return true;
}

// ---- units

void Calibration::AddConversion(ConversionPtr conversion) {
  if (FindConversion(mConversions, &Conversion::id, conversion->id))
    Log("Calibration::AddConversion - Conversion already exists!");
  mConversions.push_back(std::move(conversion));
}

std::vector<std::string> Calibration::GetUnits() const {
  std::vector<std::string> units;
  for (const auto& conversion : mConversions) units.push_back(conversion->units);
  return units;
}

Calibration::ConversionPtr Calibration::GetConversionByUnit(const std::string& units) const {
  return FindConversion(mConversions, &Conversion::units, units);
}

Calibration::ConversionPtr Calibration::GetConversionByInternalUnit(
    const std::string& units) const {
  return FindConversion(mConversions, &Conversion::internalUnits, units);
}

Calibration::ConversionPtr Calibration::GetConversionByIndex(size_t index) const {
  return index < mConversions.size() ? mConversions[index] : nullptr;
}

Calibration::ConversionPtr Calibration::GetBaseConversion() const {
  // The base unit is the conversion that has the calibration's own id.
  return FindConversion(mConversions, &Conversion::id, id);
}

Calibration::ConversionPtr Calibration::GetDefaultConversion() const {
  MutexLock lock(mMutex);
  // GetBaseConversion takes no lock, so it can be called with the mutex held. The result is null
  // when there is no base conversion either.
  return mDefaultConversion ? mDefaultConversion : GetBaseConversion();
}

Calibration::ConversionPtr Calibration::GetActiveConversion() const {
  MutexLock lock(mMutex);
  return mActiveConversion ? mActiveConversion : GetBaseConversion();
}

size_t Calibration::GetActiveConversionIndex() const {
  MutexLock lock(mMutex);
  const auto found = std::ranges::find(mConversions, mActiveConversion);
  return found != mConversions.end() ? found - mConversions.begin() : 0;
}

Calibration::ConversionPtr Calibration::SetActiveConversion(const std::string& units) {
  return Activate(GetConversionByUnit(units));
}

Calibration::ConversionPtr Calibration::SetActiveConversion(size_t index) {
  return Activate(GetConversionByIndex(index));
}

Calibration::ConversionPtr Calibration::Activate(ConversionPtr conversion) {
  MutexLock lock(mMutex);
  // An unknown unit or index leaves the active conversion as it is, and the null result tells the
  // caller.
  if (conversion) mActiveConversion = conversion;
  return conversion;
}

int Calibration::GetPrecision(const std::string& units) const {
  const auto unit = GetConversionByUnit(units);
  if (!unit) return 0;
  if (unit->decimalPlaces >= 0) return unit->decimalPlaces;

  // One step of a 12-bit reading between 0 and 5 V.
  const double step =
      std::abs(unit->Convert(CalibrateVolts(5.0)) - unit->Convert(CalibrateVolts(0.0))) / 4096;
  // A range of 100 units gives a step of 100 / 4096 = 0.0244, whose -log10 is 1.61, so 2 decimals.
  // Steps of 0, of 1 or more, or NaN give none.
  const int decimals = step > 0 && step < 1 ? static_cast<int>(std::ceil(-std::log10(step))) : 0;
  MutexLock lock(mMutex);
  // The first result for a unit is kept, so later changes of the coefficients do not alter its
  // decimals. The lock is taken only now because CalibrateVolts takes it itself.
  return mAutomaticDecimals.try_emplace(unit.get(), decimals).first->second;
}

int Calibration::GetPrecision() const {
  const auto unit = GetActiveConversion();
  return unit ? GetPrecision(unit->units) : 0;
}

// ---- calculated columns

void Calibration::AddCalcColumnInfo(std::shared_ptr<const CalcColumnInfo> column) {
  mCalcColumns.push_back(std::move(column));
}

std::shared_ptr<const CalcColumnInfo> Calibration::GetCalcColumnInfo(QorUdmEqType type) const {
  for (const auto& column : mCalcColumns)
    if (column->eqType == type) return column;
  return nullptr;
}

// ---- the sensor's own record

void Calibration::ApplyDDS(const SensorDDS& record) {
  const auto pages = record.GetCalibrations();
  const auto page = std::ranges::find_if(pages, &DDSCalibration::active);
  // Without an active page the coefficients stay as they were.
  if (page == pages.end()) return;

  K k{page->coefficientA, page->coefficientB, page->coefficientC};
  if (page->index == 0) {
    // The first page is in the base unit, whatever it says.
  } else if (mType != CalibrationType::kLinear) {
    Log("Unsupported base-unit back-conversion for type: %s", FindModel(mType)->name);
  } else if (const auto unit = GetConversionByInternalUnit(page->units)) {
    // The offset is a value in the page's unit and is converted back in full. The slope is a
    // change per volt, so it is only divided and the unit's intercept stays out of it. This undoes
    // ConvertForDDS.
    k = {unit->Unconvert(k[0]), k[1] / unit->GetDivisor(), 0.0};
    // The page's unit also becomes the one shown and the default. This call locks the mutex
    // itself, so it has to come before the lock below.
    SetActiveConversion(unit->units);
    MutexLock lock(mMutex);
    mDefaultConversion = unit;
  } else {
    Log("WARNING: Calibration::ApplyDDS - Unable to locate conversion for " + page->units);
  }
  // Also reached after the two logged cases, with the page's coefficients unconverted.
  SetCoeffs(k[0], k[1], k[2], 0.0);
}

bool Calibration::ConvertForDDS(const std::string& units, std::vector<double>& coeffsInOut) const {
  // True does not mean converted: other types keep their coefficients as they are.
  if (mType != CalibrationType::kLinear) return true;
  if (coeffsInOut.size() < 2) {
    Log(LogLevel::kError, "%s, %d: not enough coeffsInOut (have %lu, need 2)", __func__, __LINE__,
        coeffsInOut.size());
    return false;
  }
  const auto unit = GetConversionByInternalUnit(units);
  if (!unit) {
    Log(LogLevel::kError, "%s, %d: cannot find conversion for units '%s'", __func__, __LINE__,
        units.c_str());
    return false;
  }
  const double k0 = coeffsInOut[0];
  const double k1 = coeffsInOut[1];
  // For a unit with slope 1.8 and intercept 32, {10, 10} becomes {10 * 1.8 + 32, 10 * 1.8, 0} =
  // {50, 18, 0}. The list has three entries afterwards, whatever its length was.
  coeffsInOut = {k0 * unit->slope + unit->intercept, k1 * unit->slope, 0.0};
  Log("%s, %d: units '%s' conversion [%f,%f] -> [%f,%f]", __func__, __LINE__, units.c_str(), k0, k1,
      coeffsInOut[0], coeffsInOut[1]);
  return true;
}

}  // namespace qor
