/*
 * Checks how the host program names itself and its platform, how feature flags are read, and how
 * wide text becomes UTF-8. Application type, platform and flags are shared by the whole process,
 * so the order of the cases matters. LogLines collects what was logged in between.
 */
#include "src/host/Application.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/host/FeatureFlags.h"
#include "src/host/NaClJSON.h"
#include "src/host/Runtime.h"
#include "tests/host/log_lines.h"

using testing::ElementsAre;

TEST(Application, KnowsItselfByNameAndAbbreviation) {
  LogLines lines;
  const struct {
    const char *name, *abbreviation;
    bool (*test)();
  } cases[] = {{"Kelbrin", "KB", qor::IsKB},
               {"Ramsett", "XJ", qor::IsXJ},
               {"Tennor", "YV", qor::IsYV},
               {"Lowdry", "QZ", qor::IsQZ}};
  for (const auto& c : cases) {
    // Holds for each entry because the type is still that of the entry before it.
    EXPECT_FALSE(c.test());
    EXPECT_TRUE(qor::SetApplicationTypeByName(c.abbreviation));
    EXPECT_TRUE(c.test());
    EXPECT_EQ(qor::GetApplicationName(), c.name);
  }
  lines.Take();
  // Names are matched by case, and a refused one leaves the last type, QZ, in place.
  EXPECT_FALSE(qor::SetApplicationTypeByName("kb"));
  EXPECT_TRUE(qor::IsQZ());
  EXPECT_THAT(lines.Take(), ElementsAre("error[NM]: Unhandled Application name 'kb'"));
}

TEST(Application, FindsThePlatformInItsName) {
  LogLines lines;
  // "Winter Mac" shows that Win is looked for before Mac. "darwin" has it only in lower case, so
  // it is logged and the platform stays as the case before left it.
  const std::pair<const char*, QorUdmOsType> cases[] = {
      {"Windows 11", kQorUdmOsWindows}, {"Macintosh; Intel", kQorUdmOsMacintosh},
      {"Mac OS X", kQorUdmOsMac},       {"Linux on a PC", kQorUdmOsLinux},
      {"Winter Mac", kQorUdmOsWindows}, {"darwin", kQorUdmOsWindows}};
  for (const auto& [name, platform] : cases) {
    qor::SetApplicationPlatformByName(name);
    EXPECT_EQ(qor::GetApplicationPlatform(), platform) << name;
  }
  EXPECT_THAT(lines.Take(), ElementsAre("error[NM]: Unable to parse platform darwin"));
}

TEST(FeatureFlags, KeepTheFirstValueOfAName) {
  qor::FeatureFlags& flags = *qor::FeatureFlags::Instance();
  const auto init = [&](const char* text) {
    return flags.Init(pp::VarDictionary(NaClJSON::ToVar(text)));
  };
  // Init fails when no entry can be used: 7 is no dictionary, the next lacks a description, and
  // the last has a number for "enabled".
  for (const char* text : {R"({})", R"({"feature": 1})", R"({"feature": []})",
                           R"({"feature": [7, {"name": "a", "enabled": true},
                                          {"name": "a", "description": "", "enabled": 1}]})"})
    EXPECT_FALSE(init(text)) << text;

  EXPECT_TRUE(init(R"({"feature": [{"name": "on", "description": "", "enabled": true},
                                   {"name": "Y", "description": "", "enabled": "Y"},
                                   {"name": "yes", "description": "", "enabled": "yes"}]})"));
  // Succeeds, but "on" keeps its first value, true.
  EXPECT_TRUE(init(R"({"feature": [{"name": "on", "description": "", "enabled": false}]})"));
  EXPECT_TRUE(flags.IsFeatureEnabled("on"));
  EXPECT_TRUE(flags.IsFeatureEnabled("Y"));
  EXPECT_FALSE(flags.IsFeatureEnabled("yes"));
  // The instance outlives the test, so the flags are cleared.
  flags.Uninit();
  EXPECT_FALSE(flags.IsFeatureEnabled("on"));
}

TEST(Runtime, TurnsUtf16UnitsIntoUtf8) {
  EXPECT_EQ(qor::wackstr_to_normstr(L"a\u00e9\u20ac"), "a\u00e9\u20ac");
  // Each wide character counts as one UTF-16 unit: the pair gives 0x10000 + (0x3D << 10) + 0x200 =
  // 0x1F600.
  EXPECT_EQ(qor::wackstr_to_normstr({0xD83D, 0xDE00}), "\U0001F600");
  // Unpaired halves throw, and so does 0x1F600 as a single character, being no 16-bit unit.
  for (const std::wstring& text : {std::wstring{0xD83D}, std::wstring{0xD83D, 'a'},
                                   std::wstring{0xDE00}, std::wstring{0x1F600}})
    EXPECT_THROW(qor::wackstr_to_normstr(text), std::range_error);
}
