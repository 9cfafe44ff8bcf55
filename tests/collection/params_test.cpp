/*
 * Checks how the collection settings are read from JSON, written back to a dictionary, and refused
 * with an exact message when they are wrong. A settings object is built straight from a parsed
 * value, so its constructor is where input is judged. FaultOf turns the outcome into text, which
 * lets accepted and refused input be compared in the same way. The last test covers the number
 * parsing by itself, for text and for values that are already typed.
 */
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

#include "src/devices/CollectionParams.h"
#include "src/host/NaClJSON.h"

namespace qor {
namespace {

template <class Params>
std::string FaultOf(const char* json) {
  try {
    // Only the constructor's throw matters here, so the object is dropped at once. An exception of
    // another type is not caught and fails the test.
    Params params(NaClJSON::ToVar(json));
  } catch (const std::invalid_argument& error) {
    return error.what();
  }
  return "";
}

TEST(CollectionParams, TimeBasedKeepsItsSettingsOnTheWayToTheClientAndBack) {
  const TimeGraphParams params(NaClJSON::ToVar(
      R"({"delta":1,"duration":2.5,"continuous":true,"remoteLogging":false,"units":"minutes",
          "triggering":{"enabled":true,"prestore":3.9,"sensor":7,"slope":-1,"threshold":0.5}})"));
  EXPECT_EQ(params.units, kQorUdmTimeUnitMinutes);
  // The input has no key of this name, so true comes from the type itself.
  EXPECT_TRUE(params.waitForArm);
  // The fraction is cut off, not rounded: 3.9 becomes 3.
  EXPECT_EQ(params.triggering.prestore, 3);

  const TimeGraphParams again(params.GetDictionary());
  EXPECT_EQ(again.delta, 1.0);
  EXPECT_EQ(again.duration, 2.5);
  EXPECT_TRUE(again.continuous);
  EXPECT_EQ(again.units, kQorUdmTimeUnitMinutes);
  EXPECT_EQ(again.triggering.sensor, 7u);
  EXPECT_EQ(again.triggering.slope, -1);
  EXPECT_EQ(again.triggering.threshold, 0.5);
}

TEST(CollectionParams, SayWhatIsWrong) {
  // The whole text is compared, with the type's name and the number in it, so a change to either
  // has to be made here too.
  EXPECT_EQ(FaultOf<TimeGraphParams>("[1]"), "TimeGraphParams, 60: Input is not a dictionary");
  EXPECT_EQ(FaultOf<TimeGraphParams>(R"({"delta":1,"duration":1,"continuous":0,
                "remoteLogging":false,"units":"s","triggering":{}})"),
            R"(TimeGraphParams, 108: Incomplete input: "continuous" must be a bool)");
  // A trigger that is switched off accepts a threshold of the wrong type; once enabled, as below,
  // an incomplete one is refused.
  EXPECT_EQ(FaultOf<CollectionTrigger>(R"({"enabled":false,"threshold":"high"})"), "");
  EXPECT_EQ(FaultOf<CollectionTrigger>(R"({"enabled":"yes"})"),
            "CollectionTrigger, 129: Invalid triggering configuration");
  EXPECT_EQ(FaultOf<CollectionTrigger>(R"({"enabled":true,"threshold":1})"),
            "CollectionTrigger, 163: Incomplete triggering configuration");
  EXPECT_EQ(FaultOf<EventsModeParams>("{}"),
            R"(EventsModeParams, 151: Incomplete input: "delta" must be a number)");
}

TEST(CollectionParams, PhotogateSettingsDependOnTheSubMode) {
  const char* invalid = "PhotogateTimingParams, 213: Invalid input";
  // An empty fault means that the input is accepted. The pairs differ in one point: motion takes
  // "rad" but not "m" along with a barWidth, a unit may have nine characters but not ten, and
  // "Gate" is not "gate".
  const struct {
    const char* json;
    const char* fault;
  } cases[] = {
      {R"({"subMode":"pendulum","numEvents":-1})", ""},
      {R"({"subMode":"motion","numEvents":5,"params":{"units":"rad","barWidth":0.1}})", ""},
      {R"({"subMode":"motion","numEvents":5,"params":{"units":"m","barWidth":0.1}})", invalid},
      {R"({"subMode":"gate","numEvents":5,"params":{"units":"123456789","flagWidth":1}})", ""},
      {R"({"subMode":"gate","numEvents":5,"params":{"units":"1234567890","flagWidth":1}})",
       invalid},
      {R"({"subMode":"Gate","numEvents":5})", invalid},
      {R"({"subMode":"pulse"})", invalid},
  };
  for (const auto& c : cases) EXPECT_EQ(FaultOf<PhotogateTimingParams>(c.json), c.fault) << c.json;

  const PhotogateTimingParams projectile(NaClJSON::ToVar(
      R"({"subMode":"projectile","numEvents":1,
          "params":{"type":"projectile-diameter","units":"cm","value":2}})"));
  EXPECT_FALSE(projectile.projectileUsesGateSeparation);
  const pp::VarDictionary params(projectile.GetDictionary().Get("params"));
  EXPECT_EQ(params.Get("type").AsString(), "projectile-diameter");
  EXPECT_EQ(params.Get("value").AsDouble(), 2.0);
  // Settings that were never filled leave the key out instead of writing a placeholder.
  EXPECT_FALSE(PhotogateTimingParams().GetDictionary().HasKey("subMode"));
}

TEST(ParseDouble, TellsHowMuchOfATextIsANumber) {
  double value = -1;
  EXPECT_EQ(ParseDouble(std::string(" 2.5\n"), value), ParseResult::kComplete);
  EXPECT_EQ(value, 2.5);
  EXPECT_EQ(ParseDouble(std::string("2.5 m"), value), ParseResult::kPartial);
  EXPECT_EQ(ParseDouble(std::string("word"), value), ParseResult::kNone);
  EXPECT_EQ(ParseDouble(std::string("  "), value), ParseResult::kEmpty);
  // A value that is neither number nor text counts as empty, not as a failed parse.
  EXPECT_EQ(ParseVarDouble(pp::Var(true), value), ParseResult::kEmpty);
  EXPECT_EQ(ParseVarDouble(pp::Var(3), value), ParseResult::kComplete);
  EXPECT_EQ(value, 3.0);
}

}  // namespace
}  // namespace qor
