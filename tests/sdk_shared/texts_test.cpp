/*
 * Pins down how device texts are converted, parsed and logged, including malformed and truncated
 * input. The conversion tests separate strict functions, which throw on unsound text, from the
 * lenient one for device fields, which substitutes a replacement character. The port tests write a
 * record as a tag and read it back, then show which fields survive a damaged tag. The trace test
 * follows a message first to the console and then to an installed log function.
 */
#include <gmock/gmock.h>

#include <climits>
#include <cstdarg>
#include <sstream>
#include <stdexcept>

#include "src/sdk_shared/GTextUtils.h"
#include "src/sdk_shared/PortText.h"
#include "src/sdk_shared/Trace.h"
#include "tests/support/ConsoleLines.h"

namespace sdk_shared {
namespace {

using testing::ElementsAre;

TEST(Texts, WideTextsAreUtf16AndMustBeSound) {
  const std::wstring wide = {0xB0, 'C', 0xD83D, 0xDE00};
  // The nine bytes are two for the degree sign, one for C, four for the emoji, then a zero and an
  // x. Conversion ends at the zero.
  EXPECT_EQ(GTextUtils::ConvertNarrowStringToWide(std::string("°C😀\0x", 9)), wide);
  EXPECT_EQ(GTextUtils::ConvertWideStringToNarrow(wide), "°C😀");
  EXPECT_THROW(GTextUtils::ConvertNarrowStringToWide("\xB0"), std::range_error);
  // Three units cut the surrogate pair in half, and a lone half has no UTF-8 form.
  EXPECT_THROW(GTextUtils::ConvertWideStringToNarrow(wide.substr(0, 3)), std::range_error);
}

TEST(Texts, AFieldOfADeviceAlwaysGivesAText) {
  // The literal is split because a hex escape would otherwise take the C as another digit.
  EXPECT_EQ(GTextUtils::FieldText("(\xB0"
                                  "C)\0xy",
                                  7),
            "(\uFFFDC)");
  // Seven bytes hold the six letters and only the first byte of the degree sign, which becomes the
  // replacement character.
  EXPECT_EQ(GTextUtils::FieldText("abcdef°", 7), "abcdef\uFFFD");
}

TEST(Texts, NumbersAreReadFromTheStart) {
  const struct {
    std::string text;
    bool isNumber;
    int value;
  } cases[] = {{" 42abc", true, 42}, {"-7", true, -7}, {"99999999999", true, INT_MAX},
               {"abc", false, 0},    {" ", false, 0},  {"", false, 0}};
  for (const auto& c : cases) {
    // Starts at 1 to show that a text without a number still sets the value to 0.
    int value = 1;
    EXPECT_EQ(GTextUtils::IsStringLong(c.text, &value), c.isNumber) << c.text;
    EXPECT_EQ(value, c.value);
  }
  int number = 1;
  EXPECT_EQ(GTextUtils::ExtractBaseName("Gas Probe 3", &number), "Gas Probe");
  EXPECT_EQ(number, 3);
  for (const char* name : {"Gas Probe", "Probe ", "7"}) {
    EXPECT_EQ(GTextUtils::ExtractBaseName(name, &number), name);
    EXPECT_EQ(number, 0);
  }
}

TEST(Texts, ReplacingAndMatching) {
  // Inserted text isn't searched again, or this replacement would never end.
  EXPECT_EQ(GTextUtils::StringReplace("aaa", "a", "aa"), "aaaaaa");
  EXPECT_EQ(GTextUtils::StringReplace("aaa", "", "b"), "aaa");
  EXPECT_EQ(GTextUtils::MatchSubString("id=[42]", "[*]", "*"), "42");
  // A closing bracket ahead of the opening one doesn't count, and without a later one the match
  // runs to the end of the text.
  EXPECT_EQ(GTextUtils::MatchSubString("]id=[42", "[*]", "*"), "42");
  EXPECT_EQ(GTextUtils::MatchSubString("id=[42]", "[]", "*"), "");
  EXPECT_EQ(GTextUtils::MatchSubString("id=42]", "[*]", "*"), "");
}

TEST(PortText, IsReadBackFromItsOwnText) {
  const PortText port = {2, "0x1a", "Probe"};
  std::stringstream stream;
  port.EncodeToStream(&stream);
  EXPECT_EQ(stream.str(), R"(<PortRef PortType="2" Location="0x1a" DisplayName="Probe" />)");
  PortText read;
  read.DecodeFromStream(&stream);
  EXPECT_EQ(read, port);
}

TEST(PortText, KeepsWhatATextDoesNotSay) {
  // Each read starts from {2, "L", "D"}. An absent or empty attribute keeps its old value, but a
  // port type that isn't a number becomes 0. An unclosed quote or tag, or another tag name,
  // changes nothing.
  const std::pair<std::string, PortText> cases[] = {
      {R"(<PortRef DisplayName="b" PortType="x">)", {0, "L", "b"}},
      {R"(<PortRef Location="a"b" DisplayName="">)", {2, "a", "D"}},
      {R"(<PortRef Location="a>)", {2, "L", "D"}},
      {R"(<PortRef PortType="4")", {2, "L", "D"}},
      {R"(<Port PortType="4" />)", {2, "L", "D"}},
  };
  for (const auto& [text, expected] : cases) {
    PortText port = {2, "L", "D"};
    port.DecodeFromString(text);
    EXPECT_EQ(port, expected) << text;
  }
}

void LogToConsole(const char* domain, int level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  ConsoleLine("%s/%d %s", domain, level, GTextUtils::StringFromArgs(format, arguments).c_str());
  va_end(arguments);
}

TEST(Trace, TheThresholdCountsOnlyWithoutALogFunction) {
  qor::testing::ConsoleLines console;
  const std::atomic<int> threshold = 1;
  TraceChannel channel("LIB", "SDK: ", "*** ", threshold);
  channel.Trace(7, "dropped", "a/b/dev", 57);
  channel.Trace(1, "kept", "a/b/dev", 57);
  EXPECT_FALSE(channel.Assert(false, "a/b/dev", 58));
  channel.SetLogFunc(LogToConsole);
  // The text must pass through a log function unformatted, so its %s stays as it is. The line
  // number -1 leaves out the place.
  channel.Trace(7, "100%s", "dev", -1);
  // Nothing follows the last slash here, so the path is kept whole instead of being cut to an
  // empty name.
  channel.Trace(7, "whole", "a/", 3);
  EXPECT_THAT(console.Take(), ElementsAre("SDK: dev(57) : kept", "*** a/b/dev Line: 58",
                                          "LIB/7 100%s\n", "LIB/7 a/(3) : whole\n"));
}

}  // namespace
}  // namespace sdk_shared
