/*
 * Tests how the browser's JSON sensor map becomes the list of known sensors in SensorWorld. Small
 * builders put the JSON together from a head, a model and units, so that a test can spoil one part
 * and keep the rest sound. The fixture loads a map, collects the log and judges from it whether
 * there were faults. The tests then look at which entries, units and columns survived.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/host/NaClJSON.h"
#include "src/sensors/CalcColumnInfo.h"
#include "src/sensors/Calibration.h"
#include "src/sensors/SensorInfo.h"
#include "src/sensors/SensorWorld.h"
#include "tests/host/log_lines.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace qor {
namespace {

const std::string kHead = R"("id": "TMP", "_name": "Probe", "auto-id": "10", "type": "analog")";
const std::string kLine = R"("type": "linear", "k0": "0", "k1": 2.5)";

// Mixes numbers as text ("0") with a real number (50.5), since both forms are accepted. Further
// properties in more have to start with their own comma.
std::string Unit(const std::string& name, const std::string& more = "") {
  return R"({"id": ")" + name + R"(", "units": ")" + name + R"(", "internal-units": "",
             "_column-name": "Temperature", "min-range": "0", "max-range": 50.5)" +
         more + "}";
}

const std::string kBaseUnit = R"("baseunit": )" + Unit("C");

std::string Entry(const std::string& head, const std::string& model,
                  const std::string& units = kBaseUnit) {
  return "{" + head + R"(, "calibration": {"id": "C", )" + model + ", " + units + "}}";
}

class SensorMap : public testing::Test {
 protected:
  // Whether the map with this "sensor" was sound.
  bool Parse(const std::string& sensors) {
    const pp::Var map = NaClJSON::ToVar(R"({"sensor": )" + sensors + "}");
    EXPECT_TRUE(map.is_dictionary()) << sensors;
    // Init succeeds for a faulty map as well, so the verdict has to come from the log. Take also
    // empties the log, which keeps messages of one map from counting against the next.
    EXPECT_TRUE(world.Init(pp::VarDictionary(map)));
    lines = log.Take();
    return !testing::Matches(Contains(HasSubstr("while parsing sensor map!")))(lines);
  }

  // Looks at the first entry that was kept, which is not the first one in the JSON if that was
  // dropped. The reference is good until the next Parse replaces the list.
  const Calibration& Parsed() { return *world.GetSensorMap().at(0)->GetCalibration(); }

  // One world is shared by all tests, so a test has to load its own map before it looks at the
  // list.
  SensorWorld& world = *SensorWorld::Instance();
  LogLines log{LogLevel::kDebug};
  std::vector<std::string> lines;
};

TEST_F(SensorMap, TheBaseUnitComesLastAndIsActive) {
  ASSERT_TRUE(Parse(
      Entry(kHead + R"(, "typical-delta": "0.1", "minimum-delta": 3, "x4": "YES", "zoc": 1)",
            kLine + R"(, "meter": "digital", "calibrate": "Yes", "zero": "yes", "plot": "no")",
            kBaseUnit + R"(, "unit": )" + Unit("F", R"(, "slope": 1.8, "decimal-places": "1")"))));
  EXPECT_THAT(Parsed().GetUnits(), ElementsAre("F", "C"));
  EXPECT_EQ(Parsed().GetActiveConversion()->units, "C");
  EXPECT_EQ(Parsed().GetConversionByUnit("F")->slope, 1.8);
  EXPECT_EQ(Parsed().GetPrecision("F"), 1);
  EXPECT_EQ(Parsed().GetPrecision(), 3);
  EXPECT_THAT(Parsed().GetCoeffs(), ElementsAre(0, 2.5));
  EXPECT_TRUE(Parsed().metered && Parsed().zero);
  // "YES" has turned x4 on below, but "Yes" leaves userCalibration off: the spelling matters for
  // this property.
  EXPECT_FALSE(Parsed().userCalibration || Parsed().plotted);

  const auto entry = world.FindSensorInfo(10);
  EXPECT_EQ(entry->typicalDelta, 0.1);
  EXPECT_EQ(entry->minimumDelta, 1);  // a whole number counts as missing
  EXPECT_TRUE(entry->x4);
  EXPECT_FALSE(entry->zeroOnCollect);
}

// The coefficients present have to be those of the model: linearposition goes with k0 and k2, and
// radiation, read as an offset, with none.
TEST_F(SensorMap, AModelNeedsExactlyItsCoefficients) {
  using enum CalibrationType;
  for (const auto& [model, type] :
       {std::pair(R"("type": "thermistor", "k0": "1", "k1": "2", "k2": "3")", kThermistor),
        {R"("type": "modifiedpower", "k0": "1", "k1": "2")", kModifiedPower},
        {R"("type": "linearposition", "k0": "1", "k2": "3")", kLinearPosition},
        {R"("type": "radiation")", kOffset}}) {
    ASSERT_TRUE(Parse(Entry(kHead, model))) << model;
    EXPECT_EQ(Parsed().GetType(), type);
  }
  // The first has one coefficient too many. The second gives k0 as a bare 0, a whole number, which
  // counts as missing.
  for (const std::string& model :
       {kLine + R"(, "k2": "1")", std::string(R"("type": "linear", "k0": 0, "k1": "1")")}) {
    EXPECT_FALSE(Parse(Entry(kHead, model)));
    // With its model refused the entry is dropped, although its head and its units are sound.
    EXPECT_THAT(world.GetSensorMap(), IsEmpty());
    EXPECT_THAT(
        lines,
        Contains(HasSubstr("ParseSensorMap: Unknown calibration type 'linear' for sensor: Probe")));
  }
}

TEST_F(SensorMap, AFaultCostsOnlyWhatItIsIn) {
  const std::string named = R"("id": "X", "_name": "X", "type": "odd", "auto-id": )";
  // Whether a fault is logged and whether the entry stays are separate questions. An auto-id of
  // "5x" is read as far as its digits go and passes quietly, "x5" and a number too large for an
  // int do not. An entry without a base unit is dropped without a message, while a broken extra
  // unit is logged and costs that unit alone.
  const struct {
    std::string entry;
    bool sound, kept;
  } kCases[] = {
      {"7", false, false},
      {"{" + kHead + "}", false, false},
      {Entry(named + "5", kLine), false, false},
      {Entry(named + R"("x5")", kLine), false, false},
      {Entry(named + R"("99999999999")", kLine), false, false},
      {Entry(named + R"("5x")", kLine), true, true},
      {Entry(kHead, kLine, R"("unit": 3)"), true, false},
      {Entry(kHead, kLine, kBaseUnit + R"(, "unit": [3, {"id": "F"}])"), false, true},
      {Entry(kHead, kLine, kBaseUnit + R"(, "unit": )" + Unit("F", R"(, "type": "Linear")")), true,
       true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.entry);
    // A sound entry follows the one under test, which shows that parsing goes on after a fault.
    EXPECT_EQ(Parse("[" + test.entry + ", " + Entry(kHead, kLine) + "]"), test.sound);
    EXPECT_EQ(world.GetSensorMap().size(), test.kept ? 2u : 1u);
    // If the tested entry was kept it comes first, so this also shows that its unit "F" was left
    // out.
    EXPECT_THAT(Parsed().GetUnits(), ElementsAre("C"));
  }
  // An empty list counts as a fault.
  EXPECT_FALSE(Parse("[]"));
}

TEST_F(SensorMap, CalculatedColumnsNeedAKnownFunction) {
  const auto column = [](const std::string& function) {
    return R"({"id": "V", "_column-name": "Velocity", "units": "m/s", "min-range": "-1",
               "max-range": "1", "plot": "yes", "meter": false, "replace-dependent": "no",
               "decimal-places": 2, "k0": "4", "k1": "5", "k3": "6", "column0": "TMP",
               "column1": "TIME", "equation-id": ")" +
           function + "\"}";
  };
  ASSERT_TRUE(Parse(Entry(
      kHead, kLine + R"(, "calccolumn": [)" + column("odd") + ", " + column("derivative") + "]")));
  // The column with the unknown function "odd" is dropped, and the one after it is still read.
  ASSERT_EQ(Parsed().GetCalcColumns().size(), 1u);
  const CalcColumnInfo& velocity = *Parsed().GetCalcColumns()[0];
  // Reading stops at the first gap: k2 is missing, so k3 with its 6 is not taken.
  EXPECT_THAT(velocity.coefficients, ElementsAre(4, 5));
  EXPECT_THAT(velocity.dependents, ElementsAre("TMP", "TIME"));
  EXPECT_EQ(velocity.precision.precision, 2);
  EXPECT_TRUE(velocity.plotted);
}

}  // namespace
}  // namespace qor
