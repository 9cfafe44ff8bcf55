/*
 * Tests the parser that turns an XML device map into sensor entries with units, calculated columns
 * and simulation functions. The built-in maps are written out as text and compared with a stored
 * table, then single properties are looked at. The rest builds small maps around one channel to
 * show which default replaces an element that is missing, empty or unreadable. Size limits and
 * refused documents come last.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <iomanip>
#include <sstream>
#include <stdexcept>

#include "src/sensors/CalcColumnInfo.h"
#include "src/sensors/Calibration.h"
#include "src/sensors/HXLMapParser.h"
#include "src/sensors/SensorInfo.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace qor {
namespace {

// Pairs an order code with the text that Describe has to give for it, so a change to the wording
// or number format there invalidates the whole table.
constexpr std::pair<const char*, const char*> kBuiltInMaps[] = {
#include "tests/sensors/built_in_maps.inc"
};

std::string DescribeUnits(const Calibration& calibration) {
  std::ostringstream text;
  // Ten digits keep factors such as 0.035714286 whole; the default of six would hide small
  // differences.
  text << std::setprecision(10);
  for (const auto& unit : calibration.GetConversions()) {
    text << "  [" << unit->units << "] " << unit->slope << " x + " << unit->intercept << ", "
         << unit->range.min << " to " << unit->range.max << ", at least " << unit->SMAXY << ", "
         << unit->decimalPlaces << " places\n";
  }
  return text.str();
}

// A channel's units are left out where they are those of the channel before.
std::string Describe(const HXLMapParser& map) {
  std::ostringstream text;
  text << std::hex << "\nchannels 0x" << map.GetChannelMask() << ", on 0x"
       << map.GetDefaultChannelMask() << std::dec << ", every " << map.GetDeltaMin() << " s or "
       << map.GetDeltaTypical() << " s for " << map.GetDuration() << " s\n";
  std::string before;
  // Bit n of the mask stands for channel n, so bit 0 is passed over and 31 is the last channel.
  for (int channel = 1; channel < 32; ++channel) {
    if (!(map.GetChannelMask() >> channel & 1)) continue;
    const auto entry = map.ParseHXLMapForChannel(channel, "", "");
    text << channel << " " << entry->id << " " << entry->autoId << " " << entry->name << "\n";
    const std::string units = DescribeUnits(*entry->GetCalibration());
    // std::exchange hands back the previous channel's text while storing this one, so the
    // comparison and the update happen in one step.
    if (std::exchange(before, units) != units) text << units;
  }
  return text.str();
}

// The parser and the entry are gone when this returns; the shared pointer alone keeps the
// calibration alive.
std::shared_ptr<Calibration> CalibrationOf(const std::string& orderCode, int channel) {
  return HXLMapParser(orderCode).ParseHXLMapForChannel(channel, "", "")->GetCalibration();
}

// Channel 1 of a map with these elements; the device calls it "Fallback" and its unit "fb".
std::shared_ptr<SensorInfo> Parse(const std::string& sensor, const std::string& rest = "") {
  // The huge Number does not fit an int, which lets a test see that autoId stops at INT_MAX
  // instead of overflowing.
  HXLMapParser map;
  map.SetSensorMap(R"(<HXLMap><Channels><Sensor Channel="1" ID="RMS" Number="1e300">)" + sensor +
                   "</Sensor></Channels>" + rest + "</HXLMap>");
  EXPECT_TRUE(map.HasMap());
  return map.ParseHXLMapForChannel(1, "fb", "Fallback");
}

TEST(BuiltInMaps, GiveTheChannelsAndUnitsOfAllModels) {
  // Comparing the sizes first catches a built-in map that has no row in the table, which the loop
  // alone would miss.
  EXPECT_EQ(HXLMapParser::SensorMaps().size(), std::size(kBuiltInMaps));
  for (const auto& [orderCode, expected] : kBuiltInMaps)
    EXPECT_EQ(Describe(HXLMapParser(orderCode)), expected) << orderCode;
  EXPECT_THROW(HXLMapParser("HXL-XXX"), std::out_of_range);
}

TEST(BuiltInMaps, SayHowChannelsAreShownAndWhatIsCalculatedFromThem) {
  const auto position = CalibrationOf("HXL-CART-G", 1);
  EXPECT_EQ(position->color, "0x007377");
  EXPECT_TRUE(position->reverse && position->zero && position->metered && position->plotted);
  EXPECT_EQ(position->GetActiveConversion()->units, "m");
  ASSERT_EQ(position->GetCalcColumns().size(), 2u);
  const CalcColumnInfo& acceleration = *position->GetCalcColumns()[1];
  EXPECT_EQ(acceleration.name, "Acceleration G");
  EXPECT_THAT(acceleration.dependents, ElementsAre("s0V2_479", "c_TIME"));
  EXPECT_FALSE(acceleration.plotted || acceleration.metered || acceleration.replaceDependent);
  EXPECT_EQ(acceleration.range, (Range{-2, 2}));

  EXPECT_TRUE(CalibrationOf("HXL-COL", 1)->GetCalcColumns().at(0)->replaceDependent);
  const auto volume = CalibrationOf("HXL-DC", 1);
  EXPECT_THAT(volume->GetCoeffs(), ElementsAre(0, 0.035714286));
  EXPECT_TRUE(volume->userCalibration);
  EXPECT_FALSE(volume->plotted || volume->connectLines);
  EXPECT_EQ(HXLMapParser("HXL-QPG").ParseHXLMapForChannel(4, "", "")->dataMode,
            SensorDataMode::kGate);
}

// Channel 2 has a function with three coefficients, channel 3 has none and reports kAuto with an
// empty list. An index past the end gives NaN, which has to be tested with isnan because it equals
// nothing.
TEST(BuiltInMaps, SayHowChannelsAreSimulated) {
  const HXLMapParser force("HXL-FOR");
  EXPECT_EQ(force.GetFunctionForChannel(2), FuncType::kSin);
  EXPECT_THAT(force.GetCoefficients(2), ElementsAre(12, 0.1, 0));
  EXPECT_EQ(force.GetCoefficient(1, 0), 100);
  EXPECT_TRUE(std::isnan(force.GetCoefficient(1, 3)));
  EXPECT_EQ(force.GetFunctionForChannel(3), FuncType::kAuto);
  EXPECT_THAT(force.GetCoefficients(3), IsEmpty());
  // 0xA0 has bits 5 and 7 set, the neighbours of channel 6.
  EXPECT_EQ(HXLMapParser("HXL-MD").GetChannelExclusivityMask(6), 0xA0u);

  // A parser without a map answers with neutral values and does not throw.
  const HXLMapParser none;
  EXPECT_EQ(none.GetChannelExclusivityMask(1), 0u);
  EXPECT_TRUE(std::isnan(none.GetCoefficient(1, 0)));
  EXPECT_EQ(none.GetSoftSensorMap(), "");
}

TEST(DeviceMap, TellsWhatIsMissingFromWhatIsEmpty) {
  // Without a name and a symbol, the column and the unit take what the device supplied, "Fallback"
  // and "fb".
  const auto missing =
      Parse("<Column><BaseUnit>u</BaseUnit></Column>", R"(<Units><Unit ID="u"/></Units>)");
  EXPECT_EQ(missing->dataMode, SensorDataMode::kRotation);
  EXPECT_EQ(missing->autoId, INT_MAX);
  EXPECT_EQ(missing->GetCalibration()->GetBaseConversion()->columnName, "Fallback");
  EXPECT_EQ(DescribeUnits(*missing->GetCalibration()),
            "  [fb] 1 x + 0, 0 to 10, at least 0, 1 places\n");

  // The same elements are now there but empty. Empty text counts as given, so nothing is taken
  // from the device, and an empty DataMode gives kAnalog5V where a missing one gave kRotation.
  const auto empty = Parse("<DataMode/><Column><_Name/><BaseUnit>u</BaseUnit></Column>",
                           R"(<Units><Unit ID="u"><_Symbol/></Unit></Units>)");
  EXPECT_EQ(empty->dataMode, SensorDataMode::kAnalog5V);
  EXPECT_EQ(empty->GetCalibration()->GetBaseConversion()->columnName, "");
  EXPECT_THAT(empty->GetCalibration()->GetUnits(), ElementsAre(""));
}

TEST(DeviceMap, FlagsAreTrueOnlyForOne) {
  // The text is read as a number and compared with 1: " 1.0 " with its spaces passes, 2 and "yes"
  // do not.
  const auto entry =
      Parse("<LiveReadouts>2</LiveReadouts><Reverse> 1.0 </Reverse><Zero>yes</Zero>");
  EXPECT_FALSE(entry->liveReadouts);
  EXPECT_TRUE(entry->GetCalibration()->reverse);
  EXPECT_FALSE(entry->GetCalibration()->zero);
}

TEST(DeviceMap, UnitsThatCannotBeReadFallBackToTheDevicesOwn) {
  const auto entry = Parse(
      R"(<Column><BaseUnit>none</BaseUnit><UnitConversions>odd wheel x"or"1</UnitConversions>
           <CalcColumnIDs>none odd</CalcColumnIDs></Column>)",
      R"(<Units><Unit ID="odd"><ConversionID>a</ConversionID></Unit>
                <Unit ID="wheel"><_Symbol>m</_Symbol><ConversionID>b</ConversionID></Unit></Units>
         <Conversions><Conversion ID="a"><Form Type="cubic"/></Conversion>
           <Conversion ID="b" Type="position"><Coeff N="1">3</Coeff></Conversion></Conversions>
         <CalcColumns><CalcColumn ID="odd"><Equation><Form>nothing</Form></Equation></CalcColumn>
         </CalcColumns>)");
  const std::string fallback = "  [fb] 1 x + 0, 0 to 1, at least 0, 3 places\n";
  // The base unit comes first, then the conversions in the order listed. "none" has no Unit, "odd"
  // has a conversion of an unknown form, and x"or"1 is one ID, quotes included, that matches
  // nothing. Each of these keeps its place as a fallback, so one bad unit does not shift the
  // others; "wheel" is sound and gives 3 x.
  EXPECT_EQ(DescribeUnits(*entry->GetCalibration()),
            fallback + fallback + "  [m] 3 x + 0, 0 to 10, at least 0, 1 places\n" + fallback);
  // One ID has no CalcColumn and the other has an unknown form. Calculated columns are dropped in
  // that case, not replaced by a fallback as units are.
  EXPECT_THAT(entry->GetCalibration()->GetCalcColumns(), IsEmpty());
}

TEST(DeviceMap, ChannelsInheritTheTimesOfASupportedMode) {
  // A collection without a Mode counts as supported: its typical delta of 0.2 is inherited. The
  // "events" mode is not, so the delta is ignored and 0 and 1 stand in. The duration of 7 is the
  // sensor's own and holds in both cases.
  const auto times = [](const std::string& mode) {
    const auto entry = Parse("<Duration>7</Duration>", "<Device><DataCollection>" + mode +
                                                           R"(<Delta Typical="0.2"/>)"
                                                           "</DataCollection></Device>");
    return std::vector{entry->minimumDelta, entry->typicalDelta, entry->typicalDuration};
  };
  EXPECT_THAT(times(""), ElementsAre(0.001, 0.2, 7));
  EXPECT_THAT(times("<Mode>events</Mode>"), ElementsAre(0, 1, 7));
}

TEST(DeviceMap, MayHoldThousandsOfIdsInUpTo64Kilobytes) {
  std::string ids, units, dependents;
  for (int i = 0; i < 2500; ++i) {
    ids += std::to_string(i) + " ";
    units += "<Unit ID=\"" + std::to_string(i) + "\"/>";
    dependents += "c ";
  }
  const std::string map =
      R"(<HXLMap><Channels><Sensor Channel="1" ID="s"><Column ID="c"><BaseUnit>7</BaseUnit>
           <UnitConversions>)" +
      ids + "</UnitConversions><CalcColumnIDs>a a a</CalcColumnIDs></Column></Sensor></Channels>" +
      "<CalcColumns><CalcColumn ID=\"a\"><Equation><Form>derivative</Form><Dependents>" +
      dependents + "</Dependents></Equation></CalcColumn></CalcColumns><Units>" + units +
      "</Units></HXLMap>";
  HXLMapParser parser;
  parser.SetSensorMap(map);
  const auto calibration = parser.ParseHXLMapForChannel(1, "", "")->GetCalibration();
  // The base unit 7 is also among the conversions and must not be counted twice, or there would be
  // 2501.
  EXPECT_EQ(calibration->GetUnits().size(), 2500u);
  // The ID listed three times gives one column. Dependents do keep their repeats, and the column
  // ID "c" is replaced there by the sensor's ID "s".
  ASSERT_EQ(calibration->GetCalcColumns().size(), 1u);
  EXPECT_EQ(calibration->GetCalcColumns()[0]->dependents, std::vector<std::string>(2500, "s"));

  // Spaces after the root element fill the text up to the limit exactly. The map itself has to
  // stay shorter than that, or the unsigned count of spaces would wrap round.
  parser.SetSensorMap(map + std::string(64 * 1024 - map.size(), ' '));
  EXPECT_TRUE(parser.HasMap());
  parser.SetSensorMap(map + std::string(64 * 1024 + 1 - map.size(), ' '));
  // One byte more is refused, and the map set before is gone too.
  EXPECT_FALSE(parser.HasMap());
}

TEST(DeviceMap, BrokenTextsAndEntitiesLeaveNoMap) {
  for (const char* text :
       {"<HXLMap><Channels>", "\xFF\xFF\xFF",
        R"(<!DOCTYPE m [<!ENTITY e "x">]><HXLMap>&e;</HXLMap>)",
        R"(<!DOCTYPE m [<!ENTITY e SYSTEM "file:///etc/hostname">]><HXLMap>&e;</HXLMap>)"}) {
    // Starts from a map that works, so the checks prove that a refused text also removes the
    // earlier one. The channel then falls back to the unit passed in.
    HXLMapParser map("HXL-TMP");
    map.SetSensorMap(text);
    EXPECT_FALSE(map.HasMap()) << text;
    EXPECT_THAT(map.ParseHXLMapForChannel(1, "V", "")->GetCalibration()->GetUnits(),
                ElementsAre("V"));
  }
}

}  // namespace
}  // namespace qor
