/*
 * Tests the calibration models, from single formulas to their use in sensor entries and in the
 * memory record of a sensor. Coefficients are held in the base unit; fitting points and loading or
 * saving a page converts them from or to another unit by its slope and intercept. Copies, cached
 * decimals and changes from a second thread are checked for not leaking into each other. The last
 * tests feed the memory record odd text and meaningless bytes.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <optional>
#include <sstream>
#include <thread>

#include "src/devices/Data.h"
#include "src/sensors/Calibration.h"
#include "src/sensors/SensorDDS.h"
#include "src/sensors/SensorInfo.h"

using testing::DoubleNear;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pointwise;

namespace qor {
namespace {

using Numbers = std::vector<double>;

// "C", the base unit, and "F".
void AddUnits(Calibration& calibration) {
  for (const auto& [name, slope, intercept] : {std::tuple("F", 1.8, 32.0), {"C", 1.0, 0.0}}) {
    const auto unit = std::make_shared<Conversion>();
    unit->id = unit->units = unit->internalUnits = name;
    unit->slope = slope;
    unit->intercept = intercept;
    // Asks for decimals worked out from the calibration instead of a fixed number.
    unit->decimalPlaces = -1;
    calibration.AddConversion(unit);
  }
  // Makes "C" the base although it was added last; F is then 1.8 C + 32.
  calibration.id = "C";
}

// Units and coefficients go into the active page, so the page has to be chosen before they are
// set.
SensorDDS RecordWithActivePage(int page, const char* units, float a, float b) {
  SensorDDS record;
  record.HighestValidCalPageIndex = 2;
  record.SetActiveCalPage(page);
  record.SetDDSUnits(units);
  record.SetDDSCoeffs(a, b, 3);
  return record;
}

TEST(Calibration, EachModelHasItsFormula) {
  EXPECT_EQ(LinearCalibration(1.5, 2).CalibrateVolts(2), 5.5);
  EXPECT_NEAR(ThermistorCalibration(1e-3, 2e-4, 1e-7).CalibrateVolts(2.5), 58.847331166, 1e-9);
  EXPECT_EQ(QuadraticCalibration(1, 2, 3).CalibrateVolts(4), 57);
  EXPECT_EQ(PowerCalibration(3, 2).CalibrateVolts(5), 75);
  EXPECT_EQ(ModifiedPowerCalibration(3, 2).CalibrateVolts(5), 96);
  EXPECT_EQ(OffsetCalibration(3).CalibrateVolts(5), 2);
  // 1000 counts at 2 per unit are 500, which wraps at 360 to 140; -20 counts give -10 and wrap to
  // 350. A range of 0 turns wrapping off.
  EXPECT_EQ(RotaryCalibration(2, 0, 360).CalibrateVolts(1000), 140);
  EXPECT_EQ(RotaryCalibration(2, 0, 360).CalibrateVolts(-20), 350);
  EXPECT_EQ(RotaryCalibration(2, 0, 0).CalibrateVolts(1000), 500);
  EXPECT_EQ(LinearPositionCalibration(3).CalibrateVolts(5), 15);
}

TEST(Calibration, TurnsItsValuesRoundWhateverTheirFormula) {
  // Takes the model by value and with its own type, so the formula under test is that of the
  // concrete class.
  const auto expectOpposite = [](auto calibration) {
    const double value = calibration.CalibrateVolts(5);
    EXPECT_TRUE(calibration.Negate());
    EXPECT_EQ(calibration.CalibrateVolts(5), -value) << calibration;
  };
  expectOpposite(LinearCalibration(1.5, 2));
  expectOpposite(QuadraticCalibration(1, 2, 3));
  expectOpposite(PowerCalibration(3, 2));
  expectOpposite(ModifiedPowerCalibration(3, 2));
  // Without a range, because a wrapped value would come back as 360 less the value and not as its
  // negative.
  expectOpposite(RotaryCalibration(2, 0, 0));
  expectOpposite(LinearPositionCalibration(3));

  // An offset has no factor whose sign could be turned, so Negate refuses and leaves the values as
  // they were.
  OffsetCalibration counts(3);
  EXPECT_FALSE(counts.Negate());
  EXPECT_EQ(counts.CalibrateVolts(5), 2);
}

TEST(Calibration, KeepsItsNumberOfCoefficients) {
  Calibration calibration(CalibrationType::kLinear, 2);
  // A list of the wrong length is refused whole, and an index outside the list changes nothing.
  EXPECT_FALSE(calibration.SetCoeffs({1, 2, 3}));
  calibration.SetNthCoeff(2, 9);
  calibration.SetNthCoeff(-1, 9);
  EXPECT_THAT(calibration.GetCoeffs(), ElementsAre(0, 0));
  EXPECT_THROW(Calibration(CalibrationType::kLinear, -1), std::length_error);
}

TEST(Calibration, IsFittedToPointsInTheActiveUnit) {
  using enum CalibrationType;
  // The expected coefficients are in the base unit, whatever unit the points are in: 32 and 212 F
  // are 0 and 100 C, hence {0, 100}. With one point the slope of 3 stays and the intercept becomes
  // 7 - 3 * 2 = 1. An empty expectation means that the fit is refused, as for equal volts, equal
  // values, lists of unequal length or NAN.
  const struct {
    CalibrationType type;
    const char* unit;
    Numbers volts, values;
    std::optional<Numbers> expected;
  } kCases[] = {
      {kLinear, "C", {1, 3}, {10, 30}, {{0, 10}}},
      {kLinear, "F", {0, 1}, {32, 212}, {{0, 100}}},
      {kLinear, "C", {2}, {7}, {{1, 3}}},  // one point keeps the slope
      {kLinear, "C", {2, 2}, {7, 9}, {}},
      {kLinear, "C", {2, 3}, {7, 7}, {}},
      {kLinear, "C", {}, {}, {}},
      {kLinear, "C", {1, 2}, {1}, {}},
      {kLinear, "C", {1, 2}, {1, NAN}, {}},
      {kPower, "C", {1, 4}, {2, 32}, {{2, 2}}},
      {kPower, "C", {1, 4}, {2, 2}, {}},
      {kPower, "C", {1, 4}, {2, -32}, {}},
      {kPower, "C", {1, 2, 3}, {1, 2, 3}, {}},
      {kModifiedPower, "C", {1, 3}, {6, 24}, {{3, 2}}},
      {kModifiedPower, "C", {1, 1}, {6, 24}, {}},
      {kQuadratic, "C", {1, 3}, {6, 24}, {}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    Calibration calibration(test.type, {5, 3});
    AddUnits(calibration);
    calibration.SetActiveConversion(test.unit);
    // A refused fit must leave the output alone, so this value has to survive it.
    Numbers found = {-1};
    EXPECT_EQ(calibration.CalculateCoeffsFromPoints(test.volts, test.values, found),
              test.expected.has_value());
    EXPECT_THAT(found, Pointwise(DoubleNear(1e-12), test.expected.value_or(Numbers{-1})));
    // The fit is a proposal: the calibration keeps its own coefficients even when it succeeds.
    EXPECT_THAT(calibration.GetCoeffs(), ElementsAre(5, 3));
  }
}

TEST(Calibration, WorksOutAutomaticDecimalsOnce) {
  LinearCalibration calibration(0, 10);
  AddUnits(calibration);
  const Calibration copy(calibration);
  EXPECT_EQ(calibration.GetPrecision(), 2);
  calibration.SetCoeffs({0, 0.01});
  // Still 2 after the slope has changed, because the decimals for C were worked out by the call
  // before. F had not been asked for yet, so its 5 comes from the new slope.
  EXPECT_EQ(calibration.GetPrecision(), 2);
  EXPECT_EQ(calibration.GetPrecision("F"), 5);
  // The copy keeps its slope of 10 and does not see the decimals worked out for the original.
  EXPECT_EQ(copy.GetPrecision("F"), 2);
  EXPECT_EQ(calibration.GetPrecision("K"), 0);
}

// Page 0 is taken without conversion, even though its unit is known, and so is a page whose unit
// is unknown. Neither changes the active unit.
TEST(Calibration, TakesTheActivePageOfASensorsMemoryAndGivesItBack) {
  LinearCalibration calibration(0, 1);
  AddUnits(calibration);
  calibration.ApplyDDS(RecordWithActivePage(0, "(F)", 1, 2));
  EXPECT_THAT(calibration.GetCoeffs(), ElementsAre(1, 2));
  calibration.ApplyDDS(RecordWithActivePage(2, "(K)", 3, 4));
  EXPECT_THAT(calibration.GetCoeffs(), ElementsAre(3, 4));
  EXPECT_EQ(calibration.GetActiveConversion()->units, "C");

  // Converted to the base unit: (32 - 32) / 1.8 = 0 and 18 / 1.8 = 10. The page's unit also
  // becomes both the active and the default one.
  calibration.ApplyDDS(RecordWithActivePage(1, "(F)", 32, 18));
  Numbers coeffs = calibration.GetCoeffs();
  EXPECT_THAT(coeffs, ElementsAre(0, 10));
  EXPECT_EQ(calibration.GetActiveConversion()->units, "F");
  EXPECT_EQ(calibration.GetDefaultConversion()->units, "F");
  EXPECT_FALSE(calibration.ConvertForDDS("K", coeffs));
  EXPECT_TRUE(calibration.ConvertForDDS("F", coeffs));
  // The way back gives 0 * 1.8 + 32 and 10 * 1.8, filled up to three coefficients. The refused
  // unit "K" before it has left the list untouched.
  EXPECT_THAT(coeffs, ElementsAre(32, 18, 0));
}

TEST(Calibration, AUnitWithoutSlopeDividesByNothing) {
  const auto flat = std::make_shared<Conversion>();
  flat->internalUnits = "X";
  flat->slope = 0;
  flat->intercept = 5;
  LinearCalibration calibration(0, 1);
  calibration.AddConversion(flat);
  calibration.ApplyDDS(RecordWithActivePage(1, "X", 12, 2));
  // The intercept is still taken off, 12 - 5 = 7, but the division by the slope is left out.
  EXPECT_THAT(calibration.GetCoeffs(), ElementsAre(7, 2));
}

TEST(Calibration, ABatchGetsOneSetOfCoefficientsWhileTheyAreReversed) {
  LinearCalibration calibration(1, 2);
  // Declared after the calibration, so it is stopped and joined before the calibration goes away.
  std::jthread reverser([&](std::stop_token stop) {
    while (!stop.stop_requested()) calibration.Negate();
  });
  for (int round = 0; round < 200; ++round) {
    std::vector<std::shared_ptr<Data>> batch(50);
    for (auto& record : batch) {
      record = std::make_shared<Data>();
      record->kind = Data::kRaw;
      record->rawValue = 3;
    }
    calibration.Calibrate(batch);
    // 1 + 2 * 3 is 7, or -7 when reversed; a change in the middle of a batch would mix the two
    // signs.
    ASSERT_EQ(std::abs(batch[0]->calibratedValue), 7);
    for (const auto& record : batch) ASSERT_EQ(record->calibratedValue, batch[0]->calibratedValue);
  }
}

TEST(SensorInfo, ACopyHasACalibrationOfItsOwnThatLooksTheSame) {
  const auto entry = SensorInfo::Create("RMS", SensorType::kDigital, "Angle", 3);
  entry->SetCalibration(std::make_shared<RotaryCalibration>(2, 0, 360));
  entry->GetCalibration()->color = "0x007377";
  entry->GetCalibration()->connectLines = false;
  const auto copy = SensorInfo::CopyOf(entry);
  copy->GetCalibration()->Negate();

  EXPECT_TRUE(copy->IsCopyOf(*entry));
  EXPECT_EQ(copy->dataMode, SensorDataMode::kRotation);
  EXPECT_EQ(copy->GetCalibration()->color, "0x007377");
  EXPECT_FALSE(copy->GetCalibration()->connectLines);
  // 20 counts are 10, and the reversed copy wraps -10 to 350, while the entry it came from still
  // gives 10.
  EXPECT_EQ(copy->GetCalibration()->CalibrateVolts(20), 350);
  EXPECT_EQ(entry->GetCalibration()->CalibrateVolts(20), 10);
}

TEST(SensorDDS, CleansTheUnitsOfItsPages) {
  // Brackets are removed and the text ends at a closing bracket or a space. Eight characters lose
  // the last one, and a byte that is not UTF-8 becomes the replacement character.
  for (const auto& [stored, read] : {std::pair("(V)", "V"),
                                     {"deg C", "deg"},
                                     {"(m/s) x", "m/s"},
                                     {"", ""},
                                     {"(", ""},
                                     {"(\xB5S)", "\uFFFDS"},  // not UTF-8
                                     {"12345678", "1234567"}}) {
    EXPECT_EQ(RecordWithActivePage(2, stored, 0, 1).GetCalibrations().at(2).units, read);
  }
}

TEST(SensorDDS, StaysInsideItsBytesWhateverTheySay) {
  tagGSensorDDSRec bytes;
  std::memset(&bytes, 'x', sizeof bytes);
  SensorDDS record(bytes);
  record.SetDDSUnits("K");
  record.SetDDSCoeffs(1, 2, 3);
  // With every byte 'x' the page number is 120, far beyond the three pages, so neither setter may
  // write anything. Comparing from the start of the object relies on SensorDDS beginning with the
  // bytes of the record.
  EXPECT_EQ(std::memcmp(&record, &bytes, sizeof bytes), 0);
  // The name field has no terminator here, so reading has to stop at its 20 characters.
  EXPECT_EQ(record.GetSensorLongName(), std::string(20, 'x'));
  EXPECT_EQ(record.GetCalibrations().size(), 3u);
  std::ostringstream text;
  text << record;
  EXPECT_THAT(text.str(), HasSubstr(" Calibrations: (3 calibrations)\n   page 0\n"));
}

}  // namespace
}  // namespace qor
