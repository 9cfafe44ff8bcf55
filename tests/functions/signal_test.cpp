/*
 * Tests the functions that look at neighbouring rows or at the whole column: smoothing,
 * derivatives, integrals, filters and beats. The fixture installs a host that reads the static
 * settings, so a test changes a setting by assigning to it before it computes. Most tests compare
 * whole columns with worked values. The last one lets rows arrive and edits cells, recomputes just
 * the rows that GetRowReach names, and expects the result of a full computation.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "src/calc/FormulaHost.h"
#include "src/functions/Database.h"
#include "tests/support/Sheet.h"

using namespace qor;
using namespace qor::testing;
using ::testing::Each;
using ::testing::NanSensitiveDoubleNear;
using ::testing::Pointwise;

namespace {

constexpr double kPi = std::numbers::pi;

// Functions over neighbouring rows, in a document with settings of its own.
class SignalFunctions : public ::testing::Test {
 protected:
  SignalFunctions() {
    // Static fields outlive a test, so the numbers of points are set again before each one.
    sDerivativePoints = sSmoothingPoints = 7;
    // Each lookup makes new Settings that read the static fields at the time of the call, so
    // nothing has to be installed again after a change.
    FormulaHost::SetFinder([](unsigned) -> std::shared_ptr<const FormulaHost> {
      return std::make_shared<Settings>();
    });
  }
  ~SignalFunctions() override { FormulaHost::SetFinder(nullptr); }

  static void ExpectValues(std::map<char, std::vector<double>> columns, const std::string& formula,
                           const std::vector<double>& values, double tolerance = 1e-12) {
    Sheet sheet = MakeSheet(std::move(columns));
    EXPECT_THAT(sheet.Compute(formula), Pointwise(NanSensitiveDoubleNear(tolerance), values))
        << formula;
  }

  static inline unsigned sDerivativePoints;
  static inline unsigned sSmoothingPoints;
  // The constructor doesn't set this one again, so a test that changes it puts it back to 1 before
  // it ends.
  static inline double sSecondsPerUnit = 1;

 private:
  struct Settings : FormulaHost {
    unsigned GetDerivativePoints() const override { return sDerivativePoints; }
    unsigned GetSmoothingPoints() const override { return sSmoothingPoints; }
    std::vector<GroupColumn> GetColumnsOfGroup(unsigned) const override { return {}; }
    double GetSecondsPerUnit(unsigned) const override { return sSecondsPerUnit; }
  };
};

std::vector<double> Steps(size_t count, double step) {
  std::vector<double> values(count);
  // Multiplying keeps the rounding error of each value small, where adding up the step would let
  // it grow along the column.
  for (size_t i = 0; i < count; ++i) values[i] = static_cast<double>(i) * step;
  return values;
}

template <class Function>
std::vector<double> Map(std::vector<double> values, Function function) {
  for (double& value : values) value = function(value);
  return values;
}

// Computes what a change of the rows first to last reaches, as a data set does.
void Change(Sheet& sheet, const std::string& formula, size_t first, size_t last) {
  // Widening counts rows on both sides: in 60 rows, a change of row 30 with a reach of 3
  // recomputes rows 27 to 33. A reach to the end keeps the widened start, and a reach of all
  // starts at row 0.
  const RowReach reach = sheet.Bind(formula).GetRowReach();
  const size_t end = sheet.GetRowCount() - 1;
  // The smaller of the two is subtracted because first is unsigned: row 1 with a reach of 3 must
  // give 0 and not wrap round.
  first = reach.all ? 0 : first - std::min(first, reach.widen);
  last = reach.all || reach.toEnd ? end : std::min(end, last + reach.widen);
  sheet.Update(formula, first, last);
}

}  // namespace

TEST_F(SignalFunctions, SmoothOverTheDocumentsWindow) {
  sSmoothingPoints = 3;
  // With three points the weights are 2, 3, 2 around the row, so row 2 is (2 * 1 + 3 * 2 + 2 * 3)
  // / 7. At the ends the window moves inwards and keeps three rows with weights 3, 2, 1, so row 1
  // is (3 * 1 + 2 * 2 + 1 * 3) / 6.
  const std::vector<double> smooth = {10. / 6, 14. / 7, 3, 28. / 7, 26. / 6};
  ExpectValues({{'X', {1, 2, 3, 4, 5}}}, "smoothAve(X)", smooth);
  ExpectValues({{'X', {1, 2, 3, 4, 5}}, {'Y', {9, 8, 7, 6, 5}}}, "smoothSG(X, Y)", smooth);
  // Empty cells drop out together with their weight: the first row is (3 * 1 + 1 * 3) / 4. A row
  // gets a value if its window holds any, so row 4 has 3 from its neighbour and rows 5 and 6 stay
  // empty.
  ExpectValues({{'X', {1, kNan, 3, kNan, kNan, kNan}}}, "smoothAve(X)",
               {(3 + 3.) / 4, 2, 3, 3, kNan, kNan});
  // A width of 4 acts like 3, and one of 2 leaves the values as they are.
  sSmoothingPoints = 4;
  ExpectValues({{'X', {1, 2, 3, 4, 5}}}, "smoothAve(X)", smooth);
  sSmoothingPoints = 2;
  ExpectValues({{'X', {1, 5, 3}}}, "smoothAve(X)", {1, 5, 3});
  sSmoothingPoints = 7;
  ExpectValues({{'X', {1, 5}}}, "smoothAve(X)", {1, 5});
}

TEST_F(SignalFunctions, DeriveSquaresExactly) {
  // For Y = X * X the slope is 2 * X, which a window with as many rows on both sides gives
  // exactly.
  const std::vector<double> x = Steps(21, 1);
  Sheet sheet = MakeSheet({{'X', x}, {'Y', Map(x, [](double v) { return v * v; })}});
  // Given 2 or 6 points, the function has to give the same slopes as with 7.
  for (const char* formula :
       {"firstDerivative(Y, X)", "firstDerivative(Y, X, 7)", "firstDerivative(Y, X, 2)",
        "firstDerivative(Y, X, 6)", "abs(firstDerivative(Y, X))"}) {
    const std::vector<double> slopes = sheet.Compute(formula);
    EXPECT_NEAR(slopes[0], 1.66667, 1e-5) << formula;
    EXPECT_NEAR(slopes[1], 2.66667, 1e-5) << formula;
    // Seven points reach three rows to each side, so rows 3 to 17 of the 21 have a full window.
    for (size_t row = 3; row < 18; ++row) EXPECT_EQ(slopes[row], 2 * x[row]) << formula;
  }
  const std::vector<double> second = sheet.Compute("secondDerivative(Y, X)");
  // The second derivative is taken from slopes that need full windows themselves, so six rows at
  // each end are left out.
  for (size_t row = 6; row < 15; ++row) EXPECT_NEAR(second[row], 2, 1e-12);
  // A window beyond all rows weighs the line between the ends most.
  EXPECT_NEAR(sheet.Compute("firstDerivative(Y, X, 4e9)")[3], 20, 1e-6);
}

TEST_F(SignalFunctions, DerivePastEmptyCells) {
  // The row without Y gets no slope, but those beside it still find theirs from the filled cells.
  ExpectValues({{'X', {0, 1, 2, 3, 4}}, {'Y', {0, 2, kNan, 6, 8}}}, "firstDerivative(Y, X, 3)",
               {2, 2, kNan, 2, 2});
  // The points on both sides have the same X.
  ExpectValues({{'X', {0, 1, 0, 3, 4}}, {'Y', {0, 2, 4, 6, 8}}}, "firstDerivative(Y, X, 3)",
               {2, kNan, 2, 1, 2});
  // One point has no slope.
  ExpectValues({{'X', {5}}, {'Y', {5}}}, "firstDerivative(Y, X)", {kNan});
  // Row 3 has no X and is passed over, so row 2 lies between X = 0 and X = 3. The slopes 1 and 4
  // on its sides are weighted by the distance on the other side, (2 * 1 + 1 * 4) / 3 = 2, exact
  // for a square. The first and last rows lack a neighbour on one side.
  ExpectValues({{'X', {0, 1, kNan, 3}}, {'Y', {0, 1, 5, 9}}}, "firstDerivativeTimeShift(Y, X)",
               {kNan, 2, kNan, kNan});
  // The slopes 1 and 4 differ by 3 over half the span of 3, which gives 2 also at uneven
  // distances.
  ExpectValues({{'X', {0, 1, 3}}, {'Y', {0, 1, 9}}}, "secondDerivativeTimeShift(Y, X)",
               {kNan, 2, kNan});
}

TEST_F(SignalFunctions, TellHowFarAChangeReaches) {
  // Without a number of points the document's 7 count, and 7 points reach (7 - 1) / 2 = 3 rows. A
  // number in the formula is taken whole as the reach, and the second derivative doubles either.
  // If it isn't a number, the document's value counts again, and 1e300 is held at the largest
  // 32-bit signed integer.
  const std::pair<const char*, unsigned> cases[] = {{"firstDerivative(Y, X)", 3},
                                                    {"secondDerivative(Y, X)", 6},
                                                    {"firstDerivative(Y, X, 9)", 9},
                                                    {"secondDerivative(Y, X, 9)", 18},
                                                    {"firstDerivative(Y, X, 0/0)", 3},
                                                    {"firstDerivative(Y, X, 1e300)", 2147483647},
                                                    {"smoothAve(X)", 7}};
  const Sheet sheet = MakeSheet({{'X', {1, 2}}, {'Y', {1, 2}}});
  for (const auto& [formula, rows] : cases)
    EXPECT_EQ(sheet.Bind(formula).GetRowReach(), RowReach{.widen = rows}) << formula;

  const auto arguments = Functions::Database::SharedInstance()
                             .LookupFunction("firstDerivative")
                             .ArgumentDescriptions(1);
  ASSERT_EQ(arguments.size(), 3u);
  EXPECT_EQ(arguments[2].name, "numberOfPoints");
  EXPECT_TRUE(arguments[2].isOptional);
  // The default is the document's setting, which the constructor put at 7.
  EXPECT_EQ(arguments[2].defaultValue, "7");
}

TEST_F(SignalFunctions, Integrate) {
  // The area is summed by trapezoids: 0, then 1, 3 and 5 more, giving 0, 1, 4 and 9.
  ExpectValues({{'X', {0, 1, 2, 3}}, {'Y', {0, 2, 4, 6}}}, "integral(Y, X)", {0, 1, 4, 9});
  ExpectValues({{'X', {0, 1, 2, 3}}, {'Y', {0, 2, 4, 6}}}, "energy(Y, X)", {0, 1, 4, 9});
  sSecondsPerUnit = 60;  // joules, whatever the times are in
  ExpectValues({{'X', {0, 1, 2, 3}}, {'Y', {0, 2, 4, 6}}}, "energy(Y, X)", {0, 60, 240, 540});
  // The unit of time changes energy but not integral.
  ExpectValues({{'X', {0, 1, 2, 3}}, {'Y', {0, 2, 4, 6}}}, "integral(Y, X)", {0, 1, 4, 9});
  sSecondsPerUnit = 1;
  // The first row already holds the triangle from the origin to (1, 2), which is 1, and the next
  // adds 2.
  ExpectValues({{'X', {1, 2}}, {'Y', {2, 2}}}, "integral(Y, X)", {1, 3});
  // The row without Y stays empty, and the next trapezoid spans the gap from X = 1 to X = 3,
  // adding 2.
  ExpectValues({{'X', {0, 1, 2, 3}}, {'Y', {1, 1, kNan, 1}}}, "integral(Y, X)", {0, 1, kNan, 3});
  // The difference is taken from the last filled cell, so 4 - 1 = 3.
  ExpectValues({{'X', {1, kNan, 4}}}, "delta(X)", {kNan, kNan, 3});
}

TEST_F(SignalFunctions, FadeFromEachMaximum) {
  const double e = std::exp(-1);
  // The last maximum fades by a factor of e for each time constant, and a larger Y takes its
  // place: after two units 10 has become 1.35, so 8 counts.
  ExpectValues({{'X', {0, 1, 2}}, {'Y', {10, 0, 8}}}, "timeDecayFilter(Y, X, 1)", {10, 10 * e, 8});
  // An empty Y gets the faded value once there is a maximum, and a row without X passes its own Y
  // through.
  ExpectValues({{'X', {0, 1, 2, 3, kNan}}, {'Y', {kNan, 10, kNan, 9, 7}}},
               "timeDecayFilter(Y, X, 1)", {kNan, 10, 10 * e, 9, 7});
  // A time constant of 0 can't fade anything and leaves all rows empty.
  ExpectValues({{'X', {0, 1}}, {'Y', {10, 0}}}, "timeDecayFilter(Y, X, 0)", {kNan, kNan});
}

TEST_F(SignalFunctions, FilterEvenlySampledSignals) {
  // Ten samples per unit turn a cutoff of 1 into 0.1 of the sampling rate, the fraction that the
  // filters work with.
  const std::vector<double> x = Steps(400, 0.1);
  const std::vector<double> constant(400, 5);
  Sheet sheet = MakeSheet({{'X', x}, {'Y', constant}});
  // The last row is taken because a filter needs some rows to settle. A constant passes the low
  // pass and the band stop and vanishes in the other two.
  EXPECT_NEAR(sheet.Compute("lowPassFilter(Y, X, 0, 1)").back(), 5, 1e-9);
  EXPECT_NEAR(sheet.Compute("highPassFilter(Y, X, 0.5, 1)").back(), 0, 1e-9);
  EXPECT_NEAR(sheet.Compute("bandPassFilter(Y, X, 0, 0.5, 1.5)").back(), 0, 1e-9);
  EXPECT_NEAR(sheet.Compute("bandStopFilter(Y, X, 0, 0.5, 1.5)").back(), 5, 1e-9);
  // A ripple that isn't a number gives the signal back as it is.
  EXPECT_EQ(sheet.Compute("lowPassFilter(Y, X, 0/0, 1)"), constant);

  // The message names the function, the reason and the value refused. A cutoff of 6 shows as 0.6
  // because it has been divided by the sampling rate of 10, and it lies above the half that
  // samples can hold.
  const std::pair<const char*, const char*> cases[] = {
      {"lowPassFilter(Y, X, 0, 6)", "lowPassFilter, invalid-cutoff, 0.600000"},
      {"lowPassFilter(Y, X, 30, 1)", "lowPassFilter, invalid-ripple, 30.000000"},
      {"bandPassFilter(Y, X, 0, 1)", "bandPassFilter, argument-count-mismatch, 5"}};
  for (const auto& [formula, message] : cases) {
    try {
      sheet.Compute(formula);
      ADD_FAILURE() << formula;
    } catch (const std::exception& error) {
      EXPECT_STREQ(error.what(), message);
    }
  }
}

TEST_F(SignalFunctions, CountBeats) {
  // The sine beats once a unit and runs for 10 units with 100 rows each.
  const std::vector<double> x = Steps(1001, 0.01);
  Sheet sheet =
      MakeSheet({{'X', x}, {'Y', Map(x, [](double v) { return std::sin(2 * kPi * v); })}});
  std::vector<double> beats(1001, kNan);
  // Windows of 2 units follow one another, and each writes its result in its first row. A fifth
  // would begin after X = 8 and run past the last X of 10, so it gives nothing.
  for (const size_t row : {0, 201, 403, 604}) beats[row] = 60;
  for (const char* formula : {"beatsPerMinute(Y, X, 2)", "round(beatsPerMinute(Y, X, 2))",
                              "60 * rate(Y, X, 2)", "beatsPerMinute(Y, X, 2, 60, 40)"}) {
    EXPECT_THAT(sheet.Compute(formula), Pointwise(NanSensitiveDoubleNear(1e-9), beats)) << formula;
  }

  // Beats a minute, whatever the times are in.
  sSecondsPerUnit = 60;
  EXPECT_NEAR(sheet.Compute("beatsPerMinute(Y, X, 2)")[0], 1, 1e-9);
  EXPECT_NEAR(sheet.Compute("rate(Y, X, 2)")[0], 1, 1e-9);
  sSecondsPerUnit = 1;

  // Windows that overlap, and a struck first row.
  sheet.columns['X'][0] = kNan;
  // The first window now begins at row 1, as row 0 has no X. With an overlap of one half far more
  // windows fit than the four above.
  const std::vector<double> rates = sheet.Compute("rate(Y, X, 2, 0.4, 0.6, 0, 0.5)");
  EXPECT_TRUE(std::isnan(rates[0]));
  EXPECT_NEAR(rates[1], 1, 0.02);
  // Comparisons with NaN are false, so the empty rows between the windows aren't counted.
  EXPECT_GE(std::count_if(rates.begin(), rates.end(), [](double rate) { return rate > 0.98; }), 15);

  // A signal without beats has a rate of 0, which is a result, but a window of 21 is longer than
  // the 20 units of X and gives no result at all.
  Sheet flat = MakeSheet({{'X', Steps(21, 1)}, {'Y', std::vector<double>(21, 3)}});
  EXPECT_EQ(flat.Compute("rate(Y, X)")[0], 0);
  EXPECT_THAT(flat.Compute("rate(Y, X, 21)"), Each(::testing::IsNan()));
}

// Rows that arrive one by one and rows edited later end in what a computation of all rows gives.
TEST_F(SignalFunctions, FollowNewAndEditedRows) {
  std::mt19937 random(5);
  std::vector<double> x = Steps(60, 0.1);
  std::vector<double> y(x.size());
  // About one cell in six is empty, so the functions meet gaps while the rows arrive.
  for (double& value : y) value = random() % 6 == 0 ? kNan : static_cast<double>(random() % 100);
  for (const char* formula :
       {"smoothAve(Y)", "firstDerivative(Y, X)", "secondDerivative(Y, X, 4)",
        "firstDerivativeTimeShift(Y, X)", "Y + firstDerivative(Y, X)", "integral(Y, X)", "delta(Y)",
        "rms(Y)", "lowPassFilter(Y, X, 0, 1)", "highPassFilter(Y, X, 5, 2)",
        "bandPassFilter(Y, X, 0, 1, 2)", "bandStopFilter(Y, X, 0, 1, 2)",
        "1 + lowPassFilter(delta(Y), X, 0, 1)", "timeDecayFilter(Y, X, 2)",
        "timeDecayFilter(Y, X, 2) * 2", "beatsPerMinute(Y, X, 1)"}) {
    Sheet sheet;
    const auto expectAll = [&](const char* what) {
      // The second sheet has the same columns but no earlier results, so its values can't depend
      // on the order in which cells came.
      Sheet whole = MakeSheet(sheet.columns);
      EXPECT_THAT(sheet.result, Pointwise(NanSensitiveDoubleNear(1e-9), whole.Compute(formula)))
          << formula << what;
    };
    // After each new row only the rows it reaches are recomputed, so too small a reach leaves
    // stale rows that the comparison finds.
    for (size_t row = 0; row < x.size(); ++row) {
      sheet.columns['X'].push_back(x[row]);
      sheet.columns['Y'].push_back(y[row]);
      Change(sheet, formula, row, row);
    }
    expectAll(" after its rows arrived");
    // The edits empty a cell in the middle, put an outlier beside it, change the first row and
    // empty the last. They add up, as the sheet isn't set back between them.
    for (const auto& [row, value] : {std::pair{30, kNan}, {31, 500.}, {0, 7.}, {59, kNan}}) {
      sheet.columns['Y'][static_cast<size_t>(row)] = value;
      Change(sheet, formula, static_cast<size_t>(row), static_cast<size_t>(row));
      expectAll(" after an edit");
    }
  }
}
