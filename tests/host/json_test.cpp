/*
 * Pins down the JSON that NaClJSON writes, to the last space and digit, and what it accepts,
 * repairs or refuses when reading. Byte buffers travel as an object with the key __array_buffer__,
 * so several tests check where that form begins and ends. Text that can't be read gives an
 * undefined Var, while Reread sends text through reader and writer so that whole structures can be
 * compared as strings.
 */
#include "src/host/NaClJSON.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "tests/support/ConsoleLines.h"

using pp::Var;
using pp::VarArray;
using pp::VarArrayBuffer;
using pp::VarDictionary;

namespace {

// Text that can't be read comes out as "null", as an undefined Var is written so. Tests of refusal
// therefore ask is_undefined instead.
std::string Reread(std::string_view text) {
  return NaClJSON::ToJSON(NaClJSON::ToVar(text));
}

}  // namespace

TEST(Json, WritesEveryKindOfValue) {
  // Only index 1 is set: index 0 and the added index 2 stay undefined and are written as null.
  VarArray holes;
  holes.Set(1, true);
  holes.SetLength(3);
  VarDictionary dictionary;
  // Set before "a" but written after it, since keys come out sorted.
  dictionary.Set("b\"", 2);
  dictionary.Set("a", VarArray());
  // Doubles are written with up to 16 significant digits, so 9.7 shows as 9.699999999999999, and
  // 1e16 is the first power of ten with an exponent. NaN and infinities have no form in JSON and
  // become null.
  const struct {
    Var value;
    std::string text;
  } cases[] = {
      {Var(), "null"},
      {Var::kNull, "null"},
      {false, "false"},
      {std::numeric_limits<int32_t>::min(), "-2147483648"},
      {0.1, "0.1"},
      {2.0, "2"},
      {-0.0, "-0"},
      {1e-7, "1e-07"},
      {0.0001, "0.0001"},
      {1e15, "1000000000000000"},
      {1e16, "1e+16"},
      {123456789012345678.0, "1.234567890123457e+17"},
      {1 / 3.0, "0.3333333333333333"},
      {9.7, "9.699999999999999"},
      {std::numeric_limits<double>::lowest(), "-1.797693134862315e+308"},
      {std::nan(""), "null"},
      {-std::numeric_limits<double>::infinity(), "null"},
      {"a\"\\\n\x7f\u00e9", "\"a\\u0022\\u005c\\u000a\x7f\u00e9\""},
      {holes, "[ null, true, null ]"},
      {VarArray(), "[  ]"},
      {VarDictionary(), "{\n\n}"},
      {dictionary, "{\n\"a\": [  ],\n\"b\\u0022\": 2\n}"},
      {VarArrayBuffer(Var::ArrayBuffer{1, 255}), "{ \"__array_buffer__\": [ 1, 255 ] }"},
      {VarArrayBuffer(), "{ \"__array_buffer__\": [  ] }"},
  };
  for (const auto& c : cases) EXPECT_EQ(NaClJSON::ToJSON(c.value), c.text);
}

TEST(Json, ReadsNumbersByTheirValue) {
  // The value decides, not the spelling: 2.0 and 1e3 are whole and fit 32 bits, so they are ints.
  // 2147483648 is one too large and becomes a double.
  for (const char* text : {"7", "2.0", "-0", "1e3", "-2147483648", "2147483647"})
    EXPECT_TRUE(NaClJSON::ToVar(text).is_int()) << text;
  for (const char* text : {"2.5", "2147483648", "4294967296", "18446744073709551615", "1e300"})
    EXPECT_TRUE(NaClJSON::ToVar(text).is_double()) << text;
  EXPECT_TRUE(NaClJSON::ToVar("null").is_null());
}

TEST(Json, ReadsByteBuffersOfAnyContent) {
  // Numbers from 0 to 4294967295 lose their fraction and keep the low byte: 300 - 256 gives 44,
  // and 2.9 gives 2. Others, and elements that are no numbers, give 0, except true, which gives 1.
  // A value that is no array makes an empty buffer.
  const struct {
    std::string elements, bytes;
  } cases[] = {
      {"[1, 2, 3]", "1, 2, 3"},
      {"[255, 256, 300, 4294967295, 2.9, true]", "255, 0, 44, 255, 2, 1"},
      {"[-1, 4294967296, 1e300, \"7\", [7], {}, null]", "0, 0, 0, 0, 0, 0, 0"},
      {"\"text\"", ""},
      {"{\"0\": 1}", ""},
      {"null", ""},
  };
  for (const auto& c : cases) {
    // The key makes the whole object a buffer, so "other" is dropped.
    EXPECT_EQ(Reread("{\"other\": 1, \"__array_buffer__\": " + c.elements + "}"),
              "{ \"__array_buffer__\": [ " + c.bytes + " ] }");
  }
}

TEST(Json, KeepsByteBuffersApart) {
  // The outer array is left open so that each check below can append one more element.
  const std::string buffers =
      "[{\"__array_buffer__\":[1]},7,{\"a\": {\"__array_buffer__\" :\n[ 2 , 300 ]}},"
      "{\"__array_buffer__\":[]}";
  const std::string read =
      "[ { \"__array_buffer__\": [ 1 ] }, 7, {\n\"a\": { \"__array_buffer__\": [ 2, 44 ] }\n}, "
      "{ \"__array_buffer__\": [  ] }";
  EXPECT_EQ(Reread(buffers + "]"), read + " ]");
  // One that isn't plain, and texts that look like one.
  EXPECT_EQ(Reread(buffers + ",{\"__array_buffer__\":[-1]}]"),
            read + ", { \"__array_buffer__\": [ 0 ] } ]");
  EXPECT_EQ(Reread(buffers + ",\"__array_buffer__\"]"), read + ", \"__array_buffer__\" ]");
  // This key starts with an escaped quote, so it is another key, although the raw text contains
  // the quoted name.
  EXPECT_EQ(Reread(buffers + ",{\"\\\"__array_buffer__\":[1]}]"),
            read + ", {\n\"\\u0022__array_buffer__\": [ 1 ]\n} ]");
  // A malformed list spoils the whole text; it must not pass for an empty buffer.
  for (const std::string broken : {"[1 2]", "[,1]", "[1;2]", "[1"})
    EXPECT_TRUE(NaClJSON::ToVar("{\"__array_buffer__\":" + broken + "}").is_undefined());
}

TEST(Json, RefusesWhatIsNoJson) {
  // 900 levels can be read when closed. The same 900 left open, and 5000 open brackets, must give
  // undefined.
  std::string deep(900, '[');
  EXPECT_TRUE(NaClJSON::ToVar(deep + std::string(900, ']')).is_array());
  for (const std::string& text :
       {std::string(), std::string("{"), std::string("nul"), std::string(5000, '['), deep,
        std::string("[1,]"), std::string("{\"a\":1,}")})
    EXPECT_TRUE(NaClJSON::ToVar(text).is_undefined());
}

TEST(Json, ReadsTheFirstValueAndLogsThatMoreFollowed) {
  qor::testing::ConsoleLines console;
  // Surrounding white space and a leading UTF-8 byte order mark don't count as more text.
  for (const char* whole : {"{}", " [1] \r\n", "\xEF\xBB\xBF{\"a\": 1}"}) {
    EXPECT_FALSE(NaClJSON::ToVar(whole).is_undefined());
    EXPECT_TRUE(console.Take().empty()) << whole;
  }
  for (const std::string first : {"{\"a\": 1}", "{\"__array_buffer__\": [1, 2]}", "[\"\\ud83d\"]"})
    for (const char* rest : {"\n{\"a\": 2}", "]", " nonsense"}) {
      // Both calls run before the log is taken, so the single line expected next also shows that
      // the first value alone logs nothing.
      EXPECT_EQ(Reread(first + rest), Reread(first));
      EXPECT_EQ(console.Take().size(), 1u) << first << rest;
    }
}

// As JavaScript writes a text that was cut within an emoji.
TEST(Json, ReplacesHalfCharacters) {
  const auto read = [](const char* json) { return NaClJSON::ToVar(json).AsString(); };
  EXPECT_EQ(read(R"("a\ud83d")"), "a\uFFFD");
  // The lone half becomes U+FFFD, the escaped backslash keeps its letters as plain text, and the
  // true pair joins into one character.
  EXPECT_EQ(read(R"("\ud83d\n\\ud83d\ud83d\ude00")"), "\uFFFD\n\\ud83d\U0001F600");
}

TEST(Json, TextSurvivesARoundTrip) {
  // The fixed seed makes every run draw the same numbers, so a failing round can be repeated.
  std::mt19937 random(20240917);
  const auto pick = [&](int count) {
    return static_cast<int>(random() % static_cast<unsigned>(count));
  };
  const auto make = [&](auto&& self, int depth) -> Var {
    // At depth 0 only cases 0 to 4 can be drawn, which ends the recursion: make(make, 4) nests at
    // most four containers.
    switch (pick(depth > 0 ? 7 : 5)) {
      case 0:
        return Var::kNull;
      case 1:
        return pick(2) == 0;
      case 2:
        return static_cast<int32_t>(random());
      case 3:
        // Adding 0.5 gives a fraction, and the scaling by 2^-100 to 2^99 reaches both small and
        // large exponents.
        return std::ldexp(static_cast<double>(random()) + 0.5, pick(200) - 100);
      case 4: {
        std::string text;
        // Draws 1 to 127, so control characters, quotes and backslashes occur, but no zero byte.
        for (int i = pick(8); i > 0; --i) text += static_cast<char>(pick(127) + 1);
        return text;
      }
      case 5: {
        VarArray array;
        for (int i = pick(5); i > 0; --i) array.Append(self(self, depth - 1));
        return array;
      }
      default: {
        VarDictionary dictionary;
        for (int i = pick(5); i > 0; --i)
          dictionary.Set(std::to_string(random()), self(self, depth - 1));
        return dictionary;
      }
    }
  };
  for (int round = 0; round < 2000; ++round) {
    const std::string text = NaClJSON::ToJSON(make(make, 4));
    // Texts are compared, not values, because writing may round: 123456789012345678.0 becomes
    // 1.234567890123457e+17, which is another number.
    ASSERT_EQ(Reread(text), text);
  }
}
