/*
 * Feeds random syntax trees through conversion and computation to find crashes, endless work and
 * stale results. TreeMaker builds a tree from the same random generator that later fills the
 * columns, so one seed fixes a whole round. The first test asks for an answer or an exception
 * within a time limit. The second edits a sheet step by step and compares it after each change
 * with a copy computed from nothing. Both require that enough rounds were really computed, as a
 * test whose formulas were nearly all refused would prove little.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <iostream>
#include <random>

#include "src/calc/Expression_App.h"
#include "src/calc/FormulaHost.h"
#include "src/functions/Database.h"
#include "src/host/Logger.h"
#include "tests/support/Repetitions.h"
#include "tests/support/Sheet.h"

using namespace qor;
using namespace qor::testing;

namespace {

// Round n seeds its own generator with this number plus n, so the round in a failure message can
// be repeated alone: round 12 has seed 18.
constexpr unsigned kSeed = 6;

// An experiment with three data sets of the same few columns.
class SmallHost : public FormulaHost {
 public:
  unsigned GetDerivativePoints() const override { return 7; }
  unsigned GetSmoothingPoints() const override { return 5; }
  // The columns get ids that differ between groups: group 88, the code of X, has columns 881, 882
  // and 883.
  std::vector<GroupColumn> GetColumnsOfGroup(unsigned groupId) const override {
    std::vector<GroupColumn> columns;
    for (uint32_t dataSet = 1; dataSet <= 3; ++dataSet) {
      columns.push_back(
          {dataSet, groupId * 10 + dataSet,
           std::make_shared<Evaluation::ColumnValuesVector>(std::vector<double>{1, 2})});
    }
    return columns;
  }
};

// Syntax trees as a client could send them, sensible or not.
class TreeMaker {
 public:
  // The generator is kept by reference and advances with each draw, so it has to outlive the
  // maker.
  explicit TreeMaker(std::mt19937& random)
      : mRandom(random), mFunctions(Functions::Database::SharedInstance().AllFunctions()) {}

  // At depth 0 only columns, numbers and variables are drawn, and each nested call passes a
  // smaller depth, so the tree ends. Above that, out of 20 draws, 3 are columns, 2 numbers, 1 a
  // variable, 9 calls, 4 operators and 1 a parenthesis, minus or not.
  pp::Var Make(int depth) {
    pp::VarDictionary node;
    const int kind = Draw(depth > 0 ? 20 : 6);
    if (kind < 3) {
      node.Set("type", "STRING");
      node.Set("columnGroupId", static_cast<int32_t>('W' + Draw(4)));
    } else if (kind < 5) {
      // Besides ordinary values there are texts that don't fit: x is no number, 1e999 is beyond a
      // double, and 4294967296 is one more than 32 bits hold.
      static const char* const numbers[] = {
          "0",     "1",     "2",     "3",          "0.5", "-1", "7",   "40", "0.1", "1e10",
          "-1e10", "1e300", "1e999", "4294967296", "x",   "29", "0.6", "5",  "10",  "2e7"};
      node.Set("type", "NUMBER");
      node.Set("value", numbers[Draw(std::size(numbers))]);
    } else if (kind == 5) {
      node.Set("type", Draw(9) ? "VAR" : "NONSENSE");
      node.Set("name", Draw(9) ? "nan" : "unbound");
    } else if (kind < 15) {
      MakeCall(node, depth);
    } else if (kind < 19) {
      static const char* const operators[] = {"ADD", "SUB", "MULT", "DIV",
                                              "EXP", "AND", "OR",   "XOR"};
      node.Set("type", operators[Draw(8)]);
      node.Set("left", Make(depth - 1));
      // One operator in 50 is left without its right side.
      if (Draw(50)) node.Set("right", Make(depth - 1));
    } else {
      static const char* const types[] = {"PARENS", "UMINUS", "NOT"};
      node.Set("type", types[Draw(3)]);
      // The same subtree goes under both names, so the node serves a type that reads either of
      // them.
      node.Set("expr", Make(depth - 1));
      node.Set("factor", node.Get("expr"));
    }
    return node;
  }

 private:
  // The count must not be 0. The standard fixes the numbers of mt19937, and a remainder keeps them
  // the same everywhere, where a distribution may differ between libraries.
  size_t Draw(size_t count) { return mRandom() % count; }

  void MakeCall(pp::VarDictionary& node, int depth) {
    // Functions that look at other rows are where the faults are.
    size_t chosen = Draw(mFunctions.size());
    // A second draw makes row by row functions rarer without ruling them out: a share of one half
    // falls to a quarter.
    if (mFunctions[chosen]->IsRowByRow()) chosen = Draw(mFunctions.size());
    const Functions::FunctionBase& function = *mFunctions[chosen];
    const auto& arguments = function.GetInfo().arguments;
    size_t count = arguments.size();
    while (count > 0 && arguments[count - 1].isOptional && Draw(2)) --count;
    // One call in ten gets from 0 to 8 arguments whatever the function takes, which can be more
    // than it describes. The loop below therefore checks the index before it looks up a type.
    if (Draw(10) == 0) count = Draw(9);
    pp::VarArray values;
    for (size_t i = 0; i < count; ++i) {
      // Mostly what the function asks for, so that it has something to compute.
      const bool isColumn =
          i < arguments.size() && arguments[i].type == Functions::ArgType::kColumn;
      // A plain number in the place of a column is drawn again up to three times. At depth 0 a
      // third of the nodes are numbers, so about one in 81 is still a number afterwards.
      pp::Var argument = Make(depth - 1);
      for (int i = 0;
           i < 3 && isColumn && pp::VarDictionary(argument).Get("type").AsString() == "NUMBER"; ++i)
        argument = Make(depth - 1);
      values.Append(argument);
    }
    node.Set("type", "FUNCTION");
    node.Set("name", Draw(50) ? function.Identifier() : "unknown");
    node.Set("args", values);
  }

  std::mt19937& mRandom;
  std::vector<const Functions::FunctionBase*> mFunctions;
};

std::vector<double> MakeColumn(std::mt19937& random) {
  // A quarter of the columns have at most 2 rows and the others up to 59, so short and empty
  // columns come up often.
  std::vector<double> values(random() % 4 == 0 ? random() % 3 : random() % 60);
  double value = 0;
  for (double& cell : values) {
    // The value grows by 0 to 4 a row, also beneath empty cells, so a column can serve as times
    // that never run backwards but may repeat.
    value += static_cast<double>(random() % 5);
    cell = random() % 8 == 0 ? kNan : value;
  }
  return values;
}

// The number of rounds of a test, which is printed with the first seed.
int GetRounds(int usual) {
  const int rounds = Repetitions(usual, 100000);
  std::cout << rounds << " rounds, seeds from " << kSeed << std::endl;
  return rounds;
}

// Formulas without log lines, in an experiment.
class RandomFormulas : public ::testing::Test {
 protected:
  // The finder gives a SmallHost for any id. Finder and logger belong to the whole process, so the
  // destructor puts both back for the tests that follow.
  RandomFormulas() {
    Logger::Instance().Enable(false);
    FormulaHost::SetFinder([](unsigned) -> std::shared_ptr<const FormulaHost> {
      return std::make_shared<SmallHost>();
    });
  }
  ~RandomFormulas() override {
    FormulaHost::SetFinder(nullptr);
    Logger::Instance().Enable(true);
  }
};

// Whether the formula gives the same values each time, from its own columns.
bool IsRepeatable(const Expression& expression) {
  // The return inside the lambda leaves one symbol, not the traversal. The cast below it is valid
  // only because the type has been checked first.
  bool repeatable = true;
  expression.TraverseSymbols([&](const std::shared_ptr<_Symbol>& symbol) {
    if (symbol->GetType() != SymbolType::kFunction) return;
    const std::string& name = static_cast<const Function&>(*symbol).GetValue().name;
    for (const char* other : {"randReal", "randInt", "analysis", "dataSets"})
      repeatable = repeatable && name != other;
  });
  return repeatable;
}

bool AreClose(double a, double b) {
  // The plain comparison comes first because equal infinities have a difference of NaN, which
  // would fail the last test. The tolerance is 1e-9 up to a size of 1 and grows with the value
  // beyond it: at 1e6 it is 1e-3.
  return a == b || (std::isnan(a) && std::isnan(b)) ||
         std::abs(a - b) <= 1e-9 * std::max(1.0, std::abs(b));
}

}  // namespace

// Whatever a client sends, there is an answer or an error, soon.
TEST_F(RandomFormulas, AreAnsweredOrRefused) {
  const int rounds = GetRounds(2500);
  int computed = 0;
  double longest = 0;
  for (int round = 0; round < rounds; ++round) {
    std::mt19937 random(kSeed + static_cast<unsigned>(round));
    pp::VarDictionary root;
    root.Set("expr", TreeMaker(random).Make(static_cast<int>(random() % 6)));
    const auto start = std::chrono::steady_clock::now();
    // This text stands in the failure message if the conversion throws before there is a formula
    // to describe.
    std::string formula = "not read";
    try {
      const Expression expression = ExpressionHelpers::ConvertExpression(root);
      formula = expression.Description();
      ExpressionPackage package;
      // The variable nan gets a value here, while unbound gets none, so formulas can also reach
      // the check with a variable missing.
      if (package.SetExpression(expression)) continue;
      package.SetVariableForId("nan", kNan);
      // The letters W to Z are the group ids that Make writes into its column nodes.
      for (char name = 'W'; name <= 'Z'; ++name)
        package.SetColumnForId(
            name, std::make_shared<Evaluation::ColumnValuesVector>(MakeColumn(random)));
      if (!package.IsComputable(false)) continue;
      package.GetRowReach();
      package.NumberOfDependentCells();
      package.ComputeForValues({});
      // The target already holds values and has a length of its own, so results are written over
      // old cells and past the end alike.
      const auto target = std::make_shared<Evaluation::ColumnValuesVector>(MakeColumn(random));
      // The first pass starts at row 0 and the second anywhere up to row 69, which may lie beyond
      // columns of at most 59 rows.
      for (unsigned long first : {0UL, random() % 70UL}) {
        CalcCellChanges changes;
        // The block spans at most 40 rows and ends no later than first + 39, so the second one,
        // from first + 50, leaves a gap between them.
        changes.AddBlock(first, first + random() % 40);
        if (random() % 3 == 0) changes.AddBlock(first + 50, first + 52);
        package.Compute(changes, target);
      }
      ++computed;
    } catch (const std::exception&) {
      // An error that names its reason is an answer.
    }
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    longest = std::max(longest, time.count());
    ASSERT_LT(time.count(), 20) << "round " << round << ": " << formula;
  }
  std::cout << computed << " computed, the longest took " << longest << " s" << std::endl;
  // With 2500 rounds more than 625 have to get as far as a result.
  EXPECT_GT(computed, rounds / 4);
}

// After any edit, what is recomputed and what is left alone together equal a computation of all
// rows from nothing.
TEST_F(RandomFormulas, FollowChanges) {
  const int rounds = GetRounds(3000);
  int computed = 0;
  for (int round = 0; round < rounds; ++round) {
    std::mt19937 random(kSeed + static_cast<unsigned>(round));
    // Small whole numbers repeat often, which brings up equal neighbours and divisions by zero.
    const auto drawCell = [&] {
      return random() % 6 == 0 ? kNan : static_cast<double>(random() % 20);
    };
    try {
      pp::VarDictionary root;
      root.Set("expr", TreeMaker(random).Make(1 + static_cast<int>(random() % 3)));
      const Expression formula = ExpressionHelpers::ConvertExpression(root);
      // A formula that draws new numbers on each run can't be compared with a second computation.
      if (formula.IsEmpty() || !IsRepeatable(formula)) continue;
      Sheet sheet = MakeSheet({{'W', {}}, {'X', {}}, {'Y', {}}, {'Z', {}}});
      // Here unbound has a value too, so it doesn't stop the formula from being computed.
      sheet.variables = {{"nan", kNan}, {"unbound", 1}};
      const size_t initialRows = 1 + random() % 30;
      for (auto& [name, values] : sheet.columns) {
        for (size_t row = 0; row < initialRows; ++row) values.push_back(drawCell());
      }
      // All rows are computed once, and the changes below build on this result.
      sheet.Follow(formula, 0, initialRows - 1);
      for (int change = 0; change < 6; ++change) {
        const size_t rows = sheet.GetRowCount();
        // For an appended row both ends are the old row count, which is the index of the new row.
        size_t first = rows;
        size_t last = rows;
        if (random() % 3 == 0) {
          for (auto& [name, values] : sheet.columns) values.push_back(drawCell());
        } else {
          // An edit touches one to three neighbouring cells of a single column and is cut off at
          // the last row.
          first = random() % rows;
          last = std::min(rows - 1, first + random() % 3);
          std::vector<double>& column = sheet.columns[static_cast<char>('W' + random() % 4)];
          for (size_t row = first; row <= last; ++row) column[row] = drawCell();
        }
        sheet.Follow(formula, first, last);
        // The copy keeps columns and variables but loses its results, so nothing stale can carry
        // over into the comparison.
        Sheet anew = sheet;
        anew.result.clear();
        anew.Follow(formula, 0, anew.GetRowCount() - 1);
        for (size_t row = 0; row < sheet.result.size(); ++row) {
          // A failed ASSERT_TRUE reports and returns by default instead of throwing, so the catch
          // below doesn't swallow it.
          ASSERT_TRUE(AreClose(sheet.result[row], anew.result[row]))
              << "round " << round << ", change " << change << " of rows " << first << " to "
              << last << ": " << sheet.result[row] << " in place of " << anew.result[row]
              << " in row " << row << " of " << formula.Description();
        }
      }
      ++computed;
    } catch (const std::exception&) {
      // No formula.
    }
  }
  EXPECT_GT(computed, rounds / 4);
}
