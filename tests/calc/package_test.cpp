/*
 * Checks what ExpressionPackage knows about a formula: the columns and variables it names, whether
 * it can be computed, which error it reports and how far a changed row reaches. FormulaReader
 * turns text into an expression, SetExpression accepts it or returns an error, and values are then
 * set by id before computing. The later tests bind their formulas through a sheet instead.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/Sheet.h"

using namespace qor;
using namespace qor::testing;
using ::testing::ElementsAre;
using ::testing::NanSensitiveDoubleEq;
using ::testing::Pointwise;

namespace {

// The columns hold 50 zeros: reach is asked of the bound package, without computing anything
// first.
RowReach Reach(const std::string& formula) {
  return MakeSheet({{'X', std::vector<double>(50)}, {'Y', std::vector<double>(50)}})
      .Bind(formula)
      .GetRowReach();
}

}  // namespace

TEST(ExpressionPackage, KnowsWhatItsFormulaNames) {
  ExpressionPackage package;
  ASSERT_EQ(package.SetExpression(FormulaReader::Read("(B + abs(A)) * B + k")), nullptr);
  // Ordered ids follow the formula and keep repeats, so B comes twice; the group ids below hold
  // each column once.
  EXPECT_THAT(package.GetOrderedColumnIds(), ElementsAre('B', 'A', 'B'));
  EXPECT_THAT(package.GetColumnGroupIds(), ElementsAre('A', 'B'));
  EXPECT_THAT(package.GetVariableIds(), ElementsAre("k"));

  const auto values = std::make_shared<Evaluation::ColumnValuesVector>(std::vector<double>{1, 2});
  package.SetColumnForId('A', values);
  package.SetColumnForId('B', values);
  // Both columns have values, but k has not been set yet.
  EXPECT_FALSE(package.IsComputable(true));
  package.SetVariableForId("k", 0.5);
  EXPECT_TRUE(package.IsComputable(true));
  package.SetColumnForId('A', nullptr);
  // A column set back to null does not make the package uncomputable, unlike the missing variable
  // above.
  EXPECT_TRUE(package.IsComputable(true));
  // The values passed here serve for A, whose own are null. Row 0 gives (1 + abs(1)) * 1 + 0.5 =
  // 2.5.
  EXPECT_EQ((*package.ComputeForValues({{'A', values}, {'B', values}}))[0], 2.5);
}

// Nothing that a client or a document can hold in a formula may throw past the package.
TEST(ExpressionPackage, AnswersFormulasThatCannotBeComputed) {
  // The number that ends a count mismatch is how many arguments the function wants, not how many
  // it got: pow(X) has one and reports 2.
  const std::pair<const char*, const char*> cases[] = {
      {"timeDecay(X, 3)", "could not find function: timeDecay, function-not-found"},
      {"pow(X)", "pow, argument-count-mismatch, 2"},
      {"mean()", "mean, argument-count-mismatch, 1"},
      {"X +", "Expecting value type to right of operator."},
  };
  for (const auto& [formula, message] : cases) {
    ExpressionPackage package;
    const Evaluation::Error* error = package.SetExpression(FormulaReader::Read(formula));
    ASSERT_NE(error, nullptr) << formula;
    EXPECT_EQ(error->GetMessage(), message);
    // After a refused formula, the package still answers the questions below with neutral values,
    // and ComputeForValues returns an empty vector rather than null.
    EXPECT_FALSE(package.IsComputable(true));
    EXPECT_FALSE(package.ZeroCellOnly() || package.MultiDataset());
    EXPECT_EQ(package.NumberOfDependentCells(), 0);
    EXPECT_EQ(package.GetRowReach(), RowReach());
    EXPECT_EQ(package.ComputeForValues({})->size(), 0u);
    // A constructor cannot return the error, so it throws it.
    EXPECT_THROW(ExpressionPackage(FormulaReader::Read(formula), {}, {}, {}, 0), Evaluation::Error);
  }
}

TEST(ExpressionPackage, KeepsOneNumberInRowZeroOnlyWhenThatIsAll) {
  // A quotient of two statistics is still a single number. A column outside a statistic needs a
  // result per row, and a constant factor also makes the answer false, as 2 * mean(X) shows.
  const std::pair<const char*, bool> cases[] = {
      {"mean(X)", true},      {"mean(X) / stddev(Y)", true},
      {"X - mean(X)", false}, {"(X - mean(X)) / stddev(X)", false},
      {"2 * mean(X)", false}, {"X", false}};
  for (const auto& [formula, zeroCell] : cases)
    EXPECT_EQ(MakeSheet({}).Bind(formula).ZeroCellOnly(), zeroCell) << formula;
}

TEST(ExpressionPackage, KnowsHowFarAChangeReaches) {
  EXPECT_EQ(Reach("X * 2 + sqrt(Y)"), RowReach());
  EXPECT_EQ(Reach("mean(X)"), (RowReach{.singleCell = true}));
  EXPECT_EQ(Reach("X - mean(X)"), (RowReach{.all = true}));
  EXPECT_EQ(Reach("abs(value(-3, X))"), (RowReach{.widen = 3}));
  // Nested shifts add up by size whatever their direction, 3 + 2 = 5, while separate terms take
  // the larger, so value(1, X) adds nothing.
  EXPECT_EQ(Reach("value(-3, value(2, X)) + value(1, X)"), (RowReach{.widen = 5}));
  EXPECT_EQ(Reach("1 + rms(X)"), (RowReach{.toEnd = true}));
  // A running sum carries a change on to the last row, and the shift inside it still widens the
  // start by 2.
  EXPECT_EQ(Reach("sum(value(2, X))"), (RowReach{.toEnd = true, .widen = 2}));
  // The offset comes from a column, so the formula alone cannot tell which rows are read.
  EXPECT_TRUE(Reach("value(Y, X)").all);
  EXPECT_TRUE(Reach("interpolate(X, Y) + 1").all);
  EXPECT_TRUE(Reach("analysis(X, 1, 2) + 1").all);
  // Standing alone, analysis does not reach all rows; with + 1 in the line above it does.
  EXPECT_FALSE(Reach("analysis(X, 1, 2)").all);
}
