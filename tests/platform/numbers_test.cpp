/*
 * Checks number conversion at its edges: casts out of range, text that is only partly a number,
 * and output under a foreign locale.
 */
#include "src/platform/Numbers.h"

#include <gtest/gtest.h>

#include <clocale>

namespace qor {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();

TEST(Numbers, SaturateCastStaysInRange) {
  EXPECT_EQ(SaturateCast<int32_t>(1e20), std::numeric_limits<int32_t>::max());
  EXPECT_EQ(SaturateCast<int32_t>(-kInfinity), std::numeric_limits<int32_t>::min());
  // Fractions are cut off towards zero, and not a number becomes 0.
  EXPECT_EQ(SaturateCast<int32_t>(-2.9), -2);
  EXPECT_EQ(SaturateCast<uint32_t>(-1.0), 0u);
  EXPECT_EQ(SaturateCast<uint32_t>(4294967295.0), 4294967295u);
  EXPECT_EQ(SaturateCast<int64_t>(9.3e18), std::numeric_limits<int64_t>::max());
  EXPECT_EQ(SaturateCast<uint64_t>(1.9e19), std::numeric_limits<uint64_t>::max());
  EXPECT_EQ(SaturateCast<int32_t>(std::nan("")), 0);
}

TEST(Numbers, ParseDoubleReadsLikeStrtod) {
  // The last field counts the characters read, leading blanks included: blank, tab and "+1.5" make
  // 6. An exponent without digits is left unread, so "1e" uses 1. The exponent counts together
  // with the digits: 0.0001e400 is 1e396, too large for a double.
  const struct {
    const char* text;
    double value;
    size_t used;
  } cases[] = {
      {" \t+1.5kg", 1.5, 6},
      {"-2e3", -2000, 4},
      {".5", 0.5, 2},
      {"5.", 5, 2},
      {"1e999", kInfinity, 5},
      {"-1e999", -kInfinity, 6},
      {"1e-999", 0, 6},
      {"0.0001e400", kInfinity, 10},
      {"123e-400", 0, 8},
      {"kg", 0, 0},
      {"", 0, 0},
      {"--1", 0, 0},
      {"+-1", 0, 0},
      {"1e", 1, 1},
      {"inf", kInfinity, 3},
  };
  for (const auto& c : cases) {
    // Starts at 99 so that a count left unset shows up, even where 0 is expected.
    size_t used = 99;
    EXPECT_EQ(ParseDouble(c.text, &used), c.value) << c.text;
    EXPECT_EQ(used, c.used) << c.text;
  }
  double value = 0;
  EXPECT_TRUE(ParseWholeDouble(" 7 ", &value));
  EXPECT_EQ(value, 7);
  EXPECT_FALSE(ParseWholeDouble("7 kg", &value));
}

TEST(Numbers, FormatsLikePrintfWithoutLocale) {
  // German writes a decimal comma, which must not appear in the results.
  std::setlocale(LC_ALL, "de_DE.UTF-8");
  EXPECT_EQ(FormatDouble(0.1, 17), "0.10000000000000001");
  EXPECT_EQ(FormatDouble(1e-7, 16), "1e-07");
  EXPECT_EQ(FormatDouble(100000, 6), "100000");
  EXPECT_EQ(FormatDouble(-std::nan(""), 6), "nan");
  EXPECT_EQ(FormatDoubleExact(0.25), "0.25");
  EXPECT_EQ(FormatDoubleExact(1.0 / 3), "0.33333333333333331");
  EXPECT_EQ(FormatFixed(1.5, 6), "1.500000");
  std::setlocale(LC_ALL, "C");
}

}  // namespace
}  // namespace qor
