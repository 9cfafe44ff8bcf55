/*
 * Computes formulas over small columns and compares the rows with listed values, where kNan stands
 * for an empty cell. Formulas with a single value go through Value, and those over columns go
 * through ExpectValues, which builds a Sheet and computes it. The matchers take two NaNs as equal,
 * which a plain comparison would not. The gate times are computed twice, over whole columns and
 * again while the sheet grows row by row, and both ways have to give the same rows.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/support/Sheet.h"

using namespace qor::testing;
using ::testing::NanSensitiveDoubleEq;
using ::testing::NanSensitiveDoubleNear;
using ::testing::Pointwise;

namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kPi = std::numbers::pi;

struct Case {
  const char* formula;
  std::vector<double> values;
};

// Computes each formula over the columns. A formula that gives one value for the column gives it in
// every row here.
void ExpectValues(std::map<char, std::vector<double>> columns, const std::vector<Case>& cases) {
  // One sheet serves all cases of a call, so they read the same columns.
  Sheet sheet = MakeSheet(std::move(columns));
  for (const Case& test : cases) {
    // The length of the listed values sets how many rows are computed, so a case can ask for rows
    // past the end of its columns or use no column at all.
    EXPECT_THAT(sheet.Compute(test.formula, test.values.size()),
                Pointwise(NanSensitiveDoubleNear(1e-12), test.values))
        << test.formula;
  }
}

}  // namespace

TEST(MathFunctions, GiveTheirValues) {
  // Several cases sit on an edge. Halves round away from zero, and 0.49999999999999994 must give
  // 0, although adding 0.5 to it in floating point gives 1. mod keeps the sign of its first
  // argument, while remainder takes the nearest even quotient: 7 / 2 is 3.5, taken as 4, and 7 - 8
  // is -1. log2(0) is minus infinity, but ln(0) and log(0) are empty. An argument too many, as in
  // sin(0, 7), is passed over.
  const std::pair<const char*, double> cases[] = {
      {"ln(0)", kNan},          {"ln(-1)", kNan},        {"log(1000)", 3},
      {"log(0)", kNan},         {"log2(0)", -kInfinity}, {"log2(8)", 3},
      {"round(0.5)", 1},        {"round(-0.5)", -1},     {"round(0.49999999999999994)", 0},
      {"trunc(-1.7)", -1},      {"ceiling(-1.5)", -1},   {"floor(-1.5)", -2},
      {"mod(-7, 3)", -1},       {"mod(5, 0)", kNan},     {"remainder(7, 2)", -1},
      {"atan2(1, 0)", kPi / 2}, {"atan2(0, -1)", kPi},   {"hypot(3, 4, 5)", 5},
      {"dim(2, 5)", 0},         {"dim(5, 2)", 3},        {"copysign(3, -0.0)", -3},
      {"sqrt(-4)", kNan},       {"cbrt(-8)", -2},        {"acos(2)", kNan},
      {"atanh(1)", kInfinity},  {"pow(2, 10)", 1024},    {"sin(0, 7)", 0},
      {"abs(-2)", 2},           {"exp(0)", 1},           {"exp2(3)", 8},
      {"logb(9)", 3},           {"erf(0) + erfc(0)", 1}, {"SQRT(16)", 4},
  };
  for (const auto& [formula, value] : cases)
    EXPECT_THAT(Value(formula), NanSensitiveDoubleEq(value)) << formula;
  // An argument too few is an error and not an empty value.
  EXPECT_THROW(Value("pow(2)"), qor::Evaluation::Error);
}

TEST(StatisticsFunctions, PassOverEmptyCells) {
  // The empty cell counts for numRows but not for the others: mean is (1 + 3) / 2, and stddev
  // divides by one less than the two values, so it is the root of (1 + 1) / 1. rms runs down the
  // rows, repeats its value at the empty cell and ends at the root of (1 + 9) / 2. max2 and min2
  // work row by row and stay empty where X is.
  ExpectValues({{'X', {1, kNan, 3}}}, {{"mean(X)", {2, 2, 2}},
                                       {"median(X)", {2, 2, 2}},
                                       {"max(X)", {3, 3, 3}},
                                       {"min(X)", {1, 1, 1}},
                                       {"numRows(X)", {3, 3, 3}},
                                       {"stddev(X)", {std::sqrt(2), std::sqrt(2), std::sqrt(2)}},
                                       {"rms(X)", {1, 1, std::sqrt(5)}},
                                       {"max2(X, 2)", {2, kNan, 3}},
                                       {"min2(2, X)", {1, 2, 2}},
                                       {"X - mean(X)", {-1, kNan, 1}}});
  // A summary is that of its own column, also beside a shorter one.
  ExpectValues({{'X', {1, 2, 6}}, {'Y', {5}}},
               {{"Y - mean(X)", {2, kNan, kNan}}, {"Y / numRows(X + 1)", {5. / 3, kNan, kNan}}});
  // With an even count the median is the mean of the middle two in order, here 2 and 3.
  ExpectValues({{'X', {4, 1, 3, 2}}}, {{"median(X)", {2.5, 2.5, 2.5, 2.5}}});
  // Without any value numRows still gives 2 and rms gives 0, while the rest are empty.
  ExpectValues({{'X', {kNan, kNan}}}, {{"mean(X)", {kNan, kNan}},
                                       {"median(X)", {kNan, kNan}},
                                       {"max(X)", {kNan, kNan}},
                                       {"stddev(X)", {kNan, kNan}},
                                       {"numRows(X)", {2, 2}},
                                       {"rms(X)", {0, 0}}});
  // A single value has a deviation of 0, where dividing by one less than the count would be 0 / 0.
  ExpectValues({{'X', {5}}}, {{"stddev(X)", {0}}, {"median(X)", {5}}});
}

TEST(RandomFunctions, StayInTheirRange) {
  // The term 0 * X below leaves the drawn values as they are but brings the 1000 rows of the
  // column into the formula.
  Sheet sheet = MakeSheet({{'X', std::vector<double>(1000)}});
  for (double value : sheet.Compute("randReal(2, 4) + 0 * X")) {
    EXPECT_GE(value, 2);
    EXPECT_LT(value, 4);
  }
  // The limits 1.9 and 6.9 are cut to 1 and 6. Places 0 and 7 catch draws just outside, and at()
  // throws for those further off. Each face should come about 167 times in 1000, so more than 50
  // leaves chance plenty of room.
  std::vector<int> counts(8);
  for (double value : sheet.Compute("randInt(1.9, 6.9, X)"))
    ++counts.at(static_cast<size_t>(value));
  EXPECT_EQ(counts[0] + counts[7], 0);
  for (int face = 1; face <= 6; ++face) EXPECT_GT(counts[face], 50);

  // The third argument is the number of rows to fill: row 2 is the last with a value and row 3 is
  // empty.
  const std::vector<double> three = sheet.Compute("randReal(0, 1, 3)", 5);
  EXPECT_FALSE(std::isnan(three[2]));
  EXPECT_TRUE(std::isnan(three[3]));
  // Limits in the wrong order, a limit that is no number and a negative count give empty cells,
  // not an error.
  for (const char* formula : {"randInt(6, 1)", "randInt(0 / 0, 5)", "randReal(0, 1, -1)"})
    EXPECT_TRUE(std::isnan(sheet.Compute(formula, 1)[0])) << formula;
}

TEST(ManipulativeFunctions, BuildColumns) {
  // The arguments of step are the first value, the increment, the number of values, the first row
  // counted from 1, and the rows left free between values. Three values with one free row fill
  // rows 1, 3 and 5. A first row of 0 or a negative gap gives nothing, and counts or gaps of 1e300
  // must neither overflow nor run on.
  ExpectValues({}, {{"constant(5, 2)", {5, 5, kNan, kNan}},
                    {"constant(5, -1)", {kNan}},
                    {"step(0, 1, 3, 1, 0)", {0, 1, 2, kNan}},
                    {"step(0, 1, 3, 1, 1)", {0, kNan, 1, kNan, 2, kNan, kNan}},
                    {"step(0, 1, 3, 2, 0)", {kNan, 0, 1, kNan}},
                    {"step(0, 1, 3, 0, 0)", {kNan, kNan}},
                    {"step(0, 1, 3, 1, -1)", {kNan, kNan}},
                    {"step(0, 1, 1e300, 1, 1e300)", {0, kNan}},
                    {"integer(-2.7)", {-2, -2}},
                    {"sum(5)", {5, kNan}},
                    {"collapse(5)", {5, kNan}},
                    {"rowNumber()", {1, 2, 3}}});
  // A column in the place of a count stands for its number of rows, not for its values: X holds
  // zeros, yet two rows are filled.
  ExpectValues({{'X', {0, 0}}},
               {{"constant(5, X)", {5, 5, kNan}}, {"step(1, 1, X, 1, 0)", {1, 2}}});
}

TEST(ManipulativeFunctions, MoveValuesBetweenRows) {
  // The first argument is an offset from the current row, cut to a whole number, so 0.9 reads the
  // row itself. It may differ from row to row: rowNumber() - 2 is -1, 0 and 1, and only the middle
  // one lands inside the column. Offsets past either end give empty cells, however large.
  ExpectValues({{'X', {10, 20, 30}}}, {{"value(-1, X)", {kNan, 10, 20}},
                                       {"value(1, X)", {20, 30, kNan}},
                                       {"value(0.9, X)", {10, 20, 30}},
                                       {"value(1000000000, X)", {kNan, kNan, kNan}},
                                       {"value(-1e300, X)", {kNan, kNan, kNan}},
                                       {"value(rowNumber() - 2, X)", {kNan, 20, kNan}}});
  // subset keeps a first row, counted from 1, and each further row at the given distance. Zeros
  // for both keep all rows, and a distance of 1e300 leaves the first row alone.
  ExpectValues({{'X', {1, 2, 3, 4, 5, 6}}},
               {{"subset(X, 2, 2)", {kNan, 2, kNan, 4, kNan, 6}},
                {"subset(X, 0, 0)", {1, 2, 3, 4, 5, 6}},
                {"subset(X, 3, 1e300)", {kNan, kNan, 3, kNan, kNan, kNan}}});
  // X and Y have no row where both are filled, so collapseIndirect finds nothing to move up in
  // either order.
  ExpectValues({{'X', {1, kNan, 3, kNan, 5}}, {'Y', {kNan, 7, kNan, 8, kNan}}},
               {{"collapse(X)", {1, 3, 5, kNan, kNan}},
                {"collapseIndirect(X, Y)", {kNan, kNan, kNan, kNan, kNan}},
                {"collapseIndirect(Y, X)", {kNan, kNan, kNan, kNan, kNan}},
                {"subset(X, 2, 1)", {kNan, kNan, 3, kNan, 5}},
                {"integer(X / 2)", {0, kNan, 1, kNan, 2}}});
  // Y is filled in rows 2 and 4, so the X of these rows, 2 and 4, move to the top.
  ExpectValues({{'X', {1, 2, 3, 4}}, {'Y', {kNan, 7, kNan, 8}}},
               {{"collapseIndirect(X, Y)", {2, 4, kNan, kNan}}});
  // The running sum repeats its total at an empty cell, but before the first value there is no
  // total to show.
  ExpectValues({{'X', {1, kNan, 2, 3}}}, {{"sum(X)", {1, 1, 3, 6}}});
  ExpectValues({{'X', {kNan, 1, 2}}}, {{"sum(X)", {kNan, 1, 3}}});
  // Only the filled cells of X are counted, here rows 1, 3, 4 and 6. With a gap of 1 the first and
  // third of them get 10 and 11. Starting at the second with an increment of 2 gives 10, 12 and
  // 14.
  ExpectValues({{'X', {5, kNan, 6, 7, kNan, 8}}},
               {{"stepColumnBased(X, 10, 1, 1, 1)", {10, kNan, kNan, 11, kNan, kNan}},
                {"stepColumnBased(X, 10, 2, 2, 0)", {kNan, kNan, 10, 12, kNan, 14}},
                {"stepColumnBased(X, 10, 0, 1, 0)", {kNan, kNan, kNan, kNan, kNan, kNan}}});
}

TEST(ManipulativeFunctions, FillGaps) {
  // Given the same column twice, interpolate goes by the row. With Y it goes by distance: from (0,
  // 1) to (4, 4) the slope is 0.75, so Y = 1 gives 1.75 and Y = 3 gives 3.25.
  ExpectValues({{'X', {1, kNan, kNan, 4}}, {'Y', {0, 1, 3, 4}}},
               {{"interpolate(X, X)", {1, 2, 3, 4}},
                {"interpolate(X, Y)", {1, 1.75, 3.25, 4}},
                // Formulas that look alike from outside aren't the same column.
                {"interpolate(X * 1, Y * 1)", {1, 1.75, 3.25, 4}}});
  // Gaps before the first value and after the last have no second point and stay empty.
  ExpectValues({{'X', {kNan, 1, kNan, 2, kNan}}}, {{"interpolate(X, X)", {kNan, 1, 1.5, 2, kNan}}});
}

TEST(AuxiliaryFunctions, ApplyTheFormulasOfSensors) {
  // log100divX is the decimal logarithm of 100 / X, held between 0 and 3: 0.05 would give 3.3 and
  // 250 would give -0.4. resistance is 1000 times the quotient, 1000 * 2 / 4 = 500. polarTheta
  // takes x before y and gives angles from 0 up to a full turn, so (1, -1) is 7/4 pi and not -1/4
  // pi. DEVelocity divides its second argument by its first.
  const std::pair<const char*, double> cases[] = {
      {"log100divX(50)", std::log10(2)},
      {"log100divX(0.05)", 3},
      {"log100divX(250)", 0},
      {"resistance(2, 4)", 500},
      {"resistance(2, 0)", kNan},
      {"power(2, 4)", 8},
      {"polarTheta(1, 1)", kPi / 4},
      {"polarTheta(-1, 1)", 3 * kPi / 4},
      {"polarTheta(-1, -1)", 5 * kPi / 4},
      {"polarTheta(1, -1)", 7 * kPi / 4},
      {"polarTheta(0, 2)", kPi / 2},
      {"polarTheta(0, -2)", 3 * kPi / 2},
      {"polarTheta(0, 0)", kNan},
      {"polarRadius(3, 4)", 5},
      {"sqrtXXaddYYaddZZ(1, 2, 2)", 3},
      {"DEVelocity(0.05, 0.02)", 0.4},
      {"DEVelocity(0, 1)", kNan},
  };
  for (const auto& [formula, value] : cases)
    EXPECT_THAT(Value(formula), NanSensitiveDoubleNear(value, 1e-15)) << formula;
}

TEST(GateTimes, AreTheSameWhenEventsArriveOneByOne) {
  // States are cut to whole numbers, so 0.7 reads as 0 and 1.9 as 1, and the empty state at 4.2
  // starts or ends nothing. The state is 1 at 1.00, 2.00, 3.5, 4.1 and 5.5. A pendulum period
  // spans two steps between these, 3.5 - 1.00 = 2.5 and then 5.5 - 3.5 = 2, and is written at its
  // last event.
  const std::vector<double> times = {1.00, 1.05, 2.00, 2.06, 3.5, 3.6, 4.1, 4.2, 5.5};
  const std::vector<double> states = {1, 0, 1, 0.7, 1.9, 0, 1, kNan, 1};
  const std::vector<Case> cases = {
      {"DEBlockToUnblock(T, G, G)", {kNan, 0.05, kNan, 0.06, kNan, 0.1, kNan, kNan, kNan}},
      {"DEBlockToBlock(T, G, G)", {kNan, kNan, 1, kNan, 1.5, kNan, 0.6, kNan, 1.4}},
      {"DEPLGateTime(T, G, G)", {kNan, 0.05, kNan, kNan, kNan, kNan, kNan, kNan, kNan}},
      {"DEPLPulseTime(T, G, G)", {kNan, kNan, 1, kNan, kNan, kNan, kNan, kNan, kNan}},
      {"DEPendulumPeriod(T, G, G)", {kNan, kNan, kNan, kNan, 2.5, kNan, kNan, kNan, 2}},
      {"DEPLTimeOfFlight(T, G, G)", {kNan, kNan, kNan, kNan, 2.5, kNan, kNan, kNan, 2}}};
  ExpectValues({{'T', times}, {'G', states}}, cases);

  for (const Case& test : cases) {
    Sheet sheet;
    for (size_t row = 0; row < times.size(); ++row) {
      sheet.columns['T'].push_back(times[row]);
      sheet.columns['G'].push_back(states[row]);
      // Just the new row is computed and the earlier results stay, so the function has to find the
      // events before it in the columns.
      sheet.Update(test.formula, row, row);
    }
    EXPECT_THAT(sheet.result, Pointwise(NanSensitiveDoubleNear(1e-12), test.values))
        << test.formula;
  }
}
