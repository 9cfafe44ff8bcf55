/*
 * Tests formulas from their text to their values: precedence, error messages, empty cells, and
 * computing just the rows that changed. ErrorOf reads and evaluates a formula without columns,
 * while Sheet binds one to columns and returns a value for each row. Empty cells are NaN
 * throughout, hence the comparisons that treat two NaNs as equal. Long columns and very long
 * formulas check that results don't depend on size.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "src/calc/Expression_App.h"
#include "src/functions/Database.h"
#include "tests/support/Sheet.h"

using namespace qor;
using namespace qor::testing;
using ::testing::DoubleNear;
using ::testing::ElementsAre;
using ::testing::NanSensitiveDoubleEq;
using ::testing::NanSensitiveDoubleNear;
using ::testing::Pointwise;

namespace {

// A success also yields an Error, with the text "no error", so callers can compare messages
// without testing for null.
Evaluation::Error ErrorOf(const std::string& formula) {
  const auto solution = Evaluation::Evaluate(FormulaReader::Read(formula));
  return solution->GetError() ? *solution->GetError() : Evaluation::Error("no error");
}

}  // namespace

TEST(Evaluator, AppliesPrecedenceFromTheLeft) {
  // Powers group from the left, (2 ^ 3) ^ 2 = 64, and a sign binds tighter than a power, so -2 ^ 2
  // is 4. & comes before |: from the left, 1 | 0 & 0 would give 0. # comes before | as well, since
  // 1 # (1 | 1) would be 0.
  const std::pair<const char*, double> cases[] = {
      {"1 + 2 * 3", 7},  {"(1 + 2) * 3", 9},    {"2 ^ 3 ^ 2", 64}, {"8 / 2 / 2", 2},
      {"-2 ^ 2", 4},     {"2 ^ -2", 0.25},      {"3 - -2", 5},     {"2 * + 3", 6},
      {"1 | 0 & 0", 1},  {"1 # 1 | 1", 1},      {"!0", 1},         {"!3 + 1", 1},
      {"10 - 4 - 3", 3}, {"2 * 3 + 4 * 5", 26}, {"-(1 + 2)", -3},  {"abs(-3) * 2", 6},
  };
  for (const auto& [formula, value] : cases) EXPECT_EQ(Value(formula), value) << formula;
}

TEST(Evaluator, SaysWhatIsWrongAndWhere) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "Expression contains no symbols."},
      {"+", "Expecting value type but found operator."},
      {"3 -", "Expecting value type to right of operator."},
      {"* 3", "Expecting value type to left of operator."},
      {"! ! X", "Expected a value type to the right of the expression, but found operator."},
      {"3 + -",
       "Expected a value type to the right of the expression, but ran off end of expression."},
      {"X Y", "Expression could not be evaluated."},
      {"1 + 2 3 + 4", "Expression yielded ambiguous results."},
      {"sin()", "no error"},
  };
  for (const auto& [formula, message] : cases) {
    // A wrong number of arguments is thrown as Functions::Error instead of being returned in the
    // solution, so the text in the table isn't compared.
    if (std::string(formula) == "sin()") {
      EXPECT_THROW(ErrorOf(formula), Functions::Error);
    } else {
      EXPECT_EQ(ErrorOf(formula).GetMessage(), message) << formula;
    }
  }
  EXPECT_EQ(ErrorOf("- - 3").GetPositions(), Evaluation::Error::Positions({0}));
  // Positions form a path counted from 0: symbol 2 is `sin`, and within its argument symbol 1 is
  // the `*`.
  EXPECT_EQ(ErrorOf("1 + sin(2 *)").GetPositions(), Evaluation::Error::Positions({2, 1}));
  EXPECT_THROW(ErrorOf("1 + sine(2)"), Functions::Error);
}

TEST(Evaluator, TreatsEmptyCellsAndZeroDivisorsAsNoValue) {
  Sheet sheet = MakeSheet({{'X', {0, 1, kNan, -0.0}}});
  EXPECT_THAT(sheet.Compute("X / 0"), Pointwise(NanSensitiveDoubleEq(), {kNan, kNan, kNan, kNan}));
  EXPECT_THAT(sheet.Compute("2 / X"), Pointwise(NanSensitiveDoubleEq(), {kNan, 2.0, kNan, kNan}));
  // Even an empty cell to the power of 0 gives 1.
  EXPECT_THAT(sheet.Compute("X ^ 0"), ElementsAre(1, 1, 1, 1));
  // In logic an empty cell counts as true and -0.0 as false.
  EXPECT_THAT(sheet.Compute("X & 1"), ElementsAre(0, 1, 1, 0));
  EXPECT_THAT(sheet.Compute("X | 0"), ElementsAre(0, 1, 1, 0));
  EXPECT_THAT(sheet.Compute("X # X"), ElementsAre(0, 0, 0, 0));
  EXPECT_THAT(sheet.Compute("!X"), ElementsAre(1, 0, 0, 1));
}

TEST(Evaluator, ComputesChangedRowsOnly) {
  Sheet sheet = MakeSheet({{'X', {1, 2, 3, 4}}, {'Y', {10, 20, 30}}});
  sheet.variables["k"] = 100;
  CalcCellChanges changes;
  changes.AddBlock(0, 0);
  changes.AddBlock(2, 3);
  const auto values = sheet.Bind("k + X * Y").Compute(changes, nullptr);
  ASSERT_EQ(values->size(), 3u);
  // Rows 0, 2 and 3 are changed: 100 + 1 * 10 = 110 and 100 + 3 * 30 = 190. Row 1 is not among
  // them and stays NaN although both columns have a value there.
  EXPECT_EQ((*values)[0], 110);
  EXPECT_EQ((*values)[1], 190);
  EXPECT_TRUE(std::isnan((*values)[2]));
  EXPECT_TRUE(std::isnan((*values)[3]));
}

// Columns longer than one run of the evaluator.
TEST(Evaluator, ComputesLongColumnsLikeShortOnes) {
  std::vector<double> x(10000);
  for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<double>(i);
  Sheet sheet = MakeSheet({{'X', x}});
  const std::vector<double> values = sheet.Compute("(X - mean(X)) * 2 + rowNumber()");
  ASSERT_EQ(values.size(), x.size());
  // The mean of 0 to 9999 is 4999.5, and rowNumber() counts from 1. These values are exact in a
  // double, so they can be compared without tolerance.
  for (size_t i = 0; i < x.size(); ++i) ASSERT_EQ(values[i], (x[i] - 4999.5) * 2 + x[i] + 1);
}

TEST(Evaluator, ComputesSumsOfAnyLength) {
  Expression sum;
  // Signs alternate, beginning with a minus, so the 50000 pairs of -1 and +1 cancel and leave the
  // leading 1. The length would exhaust the stack of an evaluator that recursed for each operator.
  for (int i = 0; i < 100000; ++i) sum << 1.0 << std::string(i % 2 ? "+" : "-");
  sum << 1.0;
  ExpressionPackage package(sum, {}, {}, {}, 0);
  CalcCellChanges changes;
  changes.AddBlock(0, 0);
  EXPECT_EQ((*package.Compute(changes, nullptr))[0], 1);

  Expression plusses;  // all of them unary
  for (int i = 0; i < 100000; ++i) plusses << std::string("+");
  EXPECT_EQ(Evaluation::Evaluate(plusses)->GetError()->GetMessage(),
            "Expression could not be evaluated.");
}

TEST(Evaluator, GivesArgumentsOfOtherRowsAllTheirRows) {
  Sheet sheet = MakeSheet({{'X', {1, 2, 3, 4}}});
  EXPECT_THAT(sheet.Compute("sum(X * 2)"), ElementsAre(2, 6, 12, 20));
  EXPECT_THAT(sheet.Compute("value(-1, sum(X)) + 0 * X"),
              Pointwise(NanSensitiveDoubleEq(), {kNan, 1.0, 3.0, 6.0}));
  // The same when only the last row is new.
  sheet.Update("value(-1, sum(X)) + 0 * X", 3, 3);
  // The value comes from row 2, where the sum is 1 + 2 + 3 = 6. The argument therefore has to be
  // computed for rows outside the changed block.
  EXPECT_EQ(sheet.result[3], 6);
}

TEST(Evaluator, WidensChangesAroundEmptyCells) {
  std::vector<double> x(100, 1.0);
  x[11] = kNan;
  const auto widened = [&](unsigned long first, unsigned long last) {
    // Copies `x` on each call, so the cells emptied further down take effect. The null column must
    // be tolerated.
    Evaluation::Context context(
        {{1, std::make_shared<Evaluation::ColumnValuesVector>(x)}, {2, nullptr}}, {}, {}, x.size(),
        nullptr, 0);
    CalcCellChanges changes;
    changes.AddBlock(first, last);
    context.AdjustChangesForNans(changes);
    return changes.GetBlocks();
  };
  using Blocks = std::vector<CalcCellChanges::Block>;
  // A block that contains an empty cell, here row 11, grows on both sides to the nearest filled
  // row outside it. Without one, as in 20 to 22, it stays as it is.
  EXPECT_EQ(widened(10, 12), (Blocks{{9, 13}}));
  EXPECT_EQ(widened(20, 22), (Blocks{{20, 22}}));
  x[8] = x[9] = kNan;
  // Rows 9 and 8 are empty now, so the lower end moves on to 7.
  EXPECT_EQ(widened(10, 12), (Blocks{{7, 13}}));
  x[0] = x[99] = kNan;
  EXPECT_EQ(widened(0, 0), (Blocks{{0, 1}}));
  EXPECT_EQ(widened(99, 99), (Blocks{{98, 99}}));  // there is no row after the last
}
