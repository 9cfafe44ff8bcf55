/*
 * Feeds JSON text to the two profile classes, checks which settings they accept or refuse, and
 * writes accepted profiles back to dictionaries to compare them with their source. Refusal() turns
 * a thrown CVSError into an optional, so that acceptance and each kind of refusal fit the same
 * comparison. The remaining tests change copies of the default profiles and watch the computed
 * time and validity.
 */
#include "src/devices/InstrumentProfile.h"

#include <gtest/gtest.h>

#include <optional>
#include <stdexcept>

#include "src/host/NaClJSON.h"

namespace qor {
namespace {

pp::Var Json(const char* text) {
  return NaClJSON::ToVar(text);
}

// The error that the programme is refused with; none for a good one.
std::optional<CVSError> Refusal(const char* text) {
  try {
    CVSProfile profile(Json(text));
    return std::nullopt;
  } catch (CVSError error) {
    // Only a CVSError is caught. An exception of another type passes through and fails the test
    // instead of looking like a refusal.
    return error;
  }
}

TEST(GCHeatProfile, NeedsItsSixNumbers) {
  EXPECT_THROW(GCHeatProfile(Json(R"({"startTemp": 40})")), std::invalid_argument);
  EXPECT_THROW(GCHeatProfile(pp::Var(1)), std::invalid_argument);

  const GCHeatProfile profile(
      Json(R"({"startTemp": 35, "startHoldTime": 2.0, "rampRate": 5, "finalTemp": 65,
               "finalHoldTime": 12, "pressure": 7, "useStandardSensitivity": "no"})"));
  EXPECT_EQ(profile, ORVEL_GC_DEFAULT_PROFILE);
  EXPECT_EQ(GCHeatProfile(profile.GetDictionary()), profile);
}

TEST(CVSProfile, RefusesWhatItCannotRead) {
  EXPECT_EQ(Refusal("5"), CVSError::kNotADictionary);
  EXPECT_EQ(Refusal(R"({"mode": "cv"})"), CVSError::kBadSetting);
  EXPECT_EQ(Refusal(R"({"mode": "mode-cv"})"), CVSError::kBadSetting);
  EXPECT_EQ(Refusal(R"({"mode": "mode-ocp", "sampleRate": 10, "duration": 5})"), std::nullopt);
  // Neither piece is complete JSON: the loop joins them with a comma, then adds the range and the
  // closing brace. The range is the one thing that varies, so it alone decides the result.
  const char* bulk[] = {R"({"mode":"mode-be","sampleRate":2,"potential":1,"duration":1)",
                        R"("currentRange":)"};
  for (const auto& [range, refusal] :
       std::initializer_list<std::pair<const char*, std::optional<CVSError>>>{
           {R"("low")", std::nullopt},
           {R"("Low")", CVSError::kBadCurrentRange},
           {"2", CVSError::kBadCurrentRange}}) {
    EXPECT_EQ(Refusal((std::string(bulk[0]) + "," + bulk[1] + range + "}").c_str()), refusal)
        << range;
  }
}

TEST(CVSProfile, LastsAsLongAsItsPotentialsTake) {
  CVSProfile profile = CVSProfile::defaultCVProfile;
  EXPECT_EQ(profile.GetTotalTime(), 25.0);
  EXPECT_TRUE(profile.IsValid());
  profile.finalPotential = 50;
  profile.numSegments = 2;
  // The two segments cover 750 and then 700 at a rate of 100, which makes 14.5. A single segment
  // covers just 50, hence 0.5 below.
  EXPECT_EQ(profile.GetTotalTime(), (750.0 + 700.0) / 100.0);
  profile.numSegments = 1;
  EXPECT_EQ(profile.GetTotalTime(), 0.5);
  profile.numSegments = 4;
  EXPECT_EQ(profile.GetTotalTime(), 0.0);
  EXPECT_FALSE(profile.IsValid());
  EXPECT_EQ(CVSProfile::defaultOCPProfile.GetTotalTime(), 180.0);
}

TEST(CVSProfile, WritesWhatItReads) {
  for (const CVSProfile* profile : {&CVSProfile::defaultCVProfile, &CVSProfile::defaultBEProfile,
                                    &CVSProfile::defaultOCPProfile}) {
    const pp::VarDictionary dictionary = profile->GetDictionary();
    EXPECT_EQ(CVSProfile(dictionary).GetDictionary().DebugString(), dictionary.DebugString());
  }
  CVSProfile bulk = CVSProfile::defaultBEProfile;
  bulk.sampleRate = 1.0;
  EXPECT_FALSE(bulk.IsValid());
  bulk.sampleRate = 2.0;
  EXPECT_TRUE(bulk.IsValid());
  // A mode outside the enumeration gives an empty dictionary, not a partly filled one.
  bulk.mode = static_cast<CVSMode>(7);
  EXPECT_EQ(bulk.GetDictionary().GetKeys().GetLength(), 0u);
  EXPECT_FALSE(bulk.IsValid());
}

}  // namespace
}  // namespace qor
