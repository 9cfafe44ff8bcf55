/*
 * Checks the property tree in both directions: parsing JSON text into it and writing it back, then
 * converting, comparing and copying its values. Compact turns a tree, or a failed parse, into one
 * line of text, so most results can be compared as strings.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORProperty.h"

namespace RQ7IO_sdk {
namespace {

// A null property becomes "nothing", which lets the table of parser cases hold failures next to
// successes.
std::string Compact(const QORProperty* property) {
  if (!property) return "nothing";
  std::ostringstream out;
  property->StreamJSON(out, 0, false);
  return out.str();
}

TEST(Properties, AreWrittenIndentedOrCompact) {
  const auto tree = QORProperty::ParseJSONText(R"({"b":[1,"x"],"a":1.5})");
  // Keys come out sorted, not in the order they were read: `b` was first in the text.
  EXPECT_EQ(QORProperty::GenerateJSONText(tree.get()),
            "\n{\n\t\"a\": 1.5,\n\t\"b\": \n\t[\n\t\t1,\n\t\t\"x\"\n\t]\n}");
  EXPECT_EQ(Compact(tree.get()), R"({"a": 1.5,"b": [1,"x"]})");

  const QORRealArray reals({1.5, 2});
  // An array of reals ends with a comma, which the parser accepts, as the first lenient case
  // shows.
  EXPECT_EQ(Compact(&reals), "[1.5,2,]");
  const QORDataProperty bytes({0, 1, 2, 3, 4, 5, 6, 7, 8, 0xAB});
  // A space follows the first byte and then the next eight.
  EXPECT_EQ(Compact(&bytes), "\"00 0102030405060708 AB\"");
}

TEST(Properties, AreReadLeniently) {
  const std::pair<const char*, const char*> cases[] = {
      {"[true false null -7 1.5e3,] rest", "[true,false,null,-7,1500]"},
      {R"({"a" 1 "b" 2 "a" 3})", R"({"a": 3,"b": 2})"},
      {R"("q\"b\\s\/\u0041")", R"("q\"b\\s/0041")"},
      {"4000000000", "2147483647"},
      {"1e+20", "1"},
      {R"({"a": 1e+20})", "nothing"},
      {"[1,", "nothing"},
      {"[", "nothing"},
      {"\"open\\", "nothing"},
      {"word", "nothing"},
      {"", "nothing"},
  };
  for (const auto& [text, expected] : cases)
    EXPECT_EQ(Compact(QORProperty::ParseJSONText(text).get()), expected) << text;
}

TEST(Properties, NestAThousandLevelsAndNoMore) {
  const auto nested = [](size_t levels) {
    return QORProperty::ParseJSONText(std::string(levels, '[') + std::string(levels, ']'));
  };
  EXPECT_NE(nested(1000), nullptr);
  EXPECT_EQ(nested(1001), nullptr);
  // Unlimited recursion could exhaust the stack at this depth.
  EXPECT_EQ(nested(1'000'000), nullptr);
}

TEST(Properties, ConvertAndCompareAcrossTheirTypes) {
  // A negative double loses its sign here, whereas the string "-1" below wraps around to
  // 0xFFFFFFFF.
  EXPECT_EQ(QORValue(-3.7).GetUInt(), 3u);
  EXPECT_EQ(QORValue(-3.7).GetInt(), -3);
  EXPECT_EQ(QORValue(1.123456788).GetString(), "1.12346");
  EXPECT_EQ(QORValue("-1").GetUInt(), 0xFFFFFFFFu);
  EXPECT_EQ(QORValue(true).GetDouble(), 0);
  EXPECT_TRUE(std::isnan(QORValue("").GetDouble()));
  EXPECT_TRUE(QORValue("1").GetBool());
  EXPECT_FALSE(QORValue("yes").GetBool());
  EXPECT_FALSE(QORValue(0.5).GetBool());

  EXPECT_TRUE(QORValue(5).Equals(QORValue("5")));
  EXPECT_TRUE(QORValue(5.0).Equals(QORValue(5)));
  EXPECT_FALSE(QORValue(std::nan("")).Equals(QORValue(std::nan(""))));
  EXPECT_TRUE(QORValue(10) > QORValue(9));
  // With a string on the left the comparison goes by characters, and '9' sorts after the '1' of
  // "10". As numbers the result would be the opposite.
  EXPECT_TRUE(QORValue("9") > QORValue(10));
}

TEST(Properties, AreCopiedDeeplyAlsoIntoThemselves) {
  const auto original = QORProperty::ParseJSONText(R"([1, {"a": [1.123456788]}])");
  const auto copy = original->Copy();
  EXPECT_TRUE(copy->Equals(*original));
  auto& array = dynamic_cast<QORArray&>(*copy);
  // The source is also the target, so its elements must be those from before the insertion:
  // [1,{...}] put into itself at index 1 gives [1,1,{...},{...}].
  array.InsertAtIndex(array, 1);
  EXPECT_FALSE(copy->Equals(*original));
  EXPECT_EQ(Compact(&array), R"([1,1,{"a": [1.123456788]},{"a": [1.123456788]}])");
}

}  // namespace
}  // namespace RQ7IO_sdk
