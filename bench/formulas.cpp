// Formulas over columns of plain numbers, against the loops that somebody would write by hand for
// the same values; then how the time of every built-in function grows with the rows.
//
// Aims: X - mean(X) within 5 times, a 7-point derivative within 3 times, ten operators within 8
// times; and ten times the rows in little more than ten times the time.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <functional>
#include <limits>
#include <map>
#include <string>
#include <vector>

#include "bench/ratio.h"
#include "src/calc/Expression_App.h"
#include "src/calc/FormulaHost.h"
#include "src/functions/Database.h"
#include "src/host/Logger.h"
#include "tests/support/Sheet.h"

using namespace qor;
using namespace qor::testing;

namespace {

constexpr size_t kRows = 1'000'000;

// The documents' default settings; a second data set for the functions that look for one.
class DefaultHost : public FormulaHost {
 public:
  unsigned GetDerivativePoints() const override { return 7; }
  unsigned GetSmoothingPoints() const override { return 7; }
  std::vector<GroupColumn> GetColumnsOfGroup(unsigned) const override {
    const auto values = std::make_shared<Evaluation::ColumnValuesVector>(std::vector<double>{1, 2});
    return {{1, 1, values}, {2, 2, values}};
  }
};

// The best of several, in milliseconds.
double TimeOf(const std::function<void()>& work, int times = 3) {
  double best = std::numeric_limits<double>::max();
  for (int i = 0; i < times; ++i) {
    const auto start = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
  }
  return best;
}

std::vector<double> Compute(const ExpressionPackage& package, size_t rows) {
  ExpressionHelpers::ClearFunctionCaches(0);
  CalcCellChanges changes;
  changes.AddBlock(0, rows - 1);
  const auto values = package.Compute(changes, nullptr);
  const auto array = values->Array();
  return array.empty() ? std::vector<double>{(*values)[0]}
                       : std::move(static_cast<Evaluation::ColumnValuesVector&>(*values).Values());
}

// Times a formula against a loop that fills a new array with the same values.
template <class Loop>
void Compare(const Sheet& sheet, const std::string& formula, const Loop& loop) {
  const ExpressionPackage package = sheet.Bind(formula);
  std::vector<double> ours;
  std::vector<double> plain;
  CompareWithFloor(
      formula.c_str(), kRows, [&] { ours = Compute(package, kRows); },
      [&] {
        std::vector<double> result(kRows);
        loop(result);
        plain = std::move(result);
      },
      20);
  for (size_t i = 0; i < kRows; ++i) {
    if (std::abs(ours[i] - plain[i]) > 1e-9) return void(std::puts("wrong result"));
  }
}

// A signal with a beat and a few empty cells, its times, a gate that opens and closes, and the
// pressure in a cuff that is let down all the while.
Sheet MakeSignal(size_t rows) {
  std::vector<double> y(rows);
  std::vector<double> x(rows);
  std::vector<double> gate(rows);
  std::vector<double> pressure(rows);
  for (size_t i = 0; i < rows; ++i) {
    x[i] = static_cast<double>(i) * 0.01;
    y[i] = i % 1000 == 999 ? kNan : std::sin(x[i] * 6) + 2;
    gate[i] = static_cast<double>(i % 2);
    pressure[i] = 180 - 120 * x[i] / (static_cast<double>(rows) * 0.01) + std::sin(x[i] * 6);
  }
  return MakeSheet({{'X', x}, {'Y', y}, {'G', gate}, {'P', pressure}});
}

// A call of the function with columns and numbers that give it something to do.
std::string CallOf(const Functions::FunctionBase& function) {
  static const std::map<std::string, char> columns = {
      {"G1", 'G'}, {"G2", 'G'}, {"Pressure", 'P'}, {"Time", 'X'}};
  const std::string& name = function.Identifier();
  std::string text = name + "(";
  for (const auto& argument : function.GetInfo().arguments) {
    if (argument.isOptional) continue;
    if (text.back() != '(') text += ", ";
    const bool isTime = argument.name == "X" && function.GetInfo().arguments.size() > 1;
    if (argument.type == Functions::ArgType::kScalar) {
      text += argument.name == "lowCutoff" ? "5" : argument.name == "highCutoff" ? "10" : "1";
    } else {
      const auto found = columns.find(argument.name);
      text += found != columns.end() ? found->second : isTime ? 'X' : 'Y';
    }
  }
  return text + ")";
}

}  // namespace

int main() {
  Logger::Instance().Enable(false);
  FormulaHost::SetFinder([](unsigned) -> std::shared_ptr<const FormulaHost> {
    return std::make_shared<DefaultHost>();
  });

  std::vector<double> x(kRows);
  std::vector<double> y(kRows);
  for (size_t i = 0; i < kRows; ++i) {
    x[i] = static_cast<double>(i) * 0.001;
    y[i] = std::sin(x[i]);
  }
  const Sheet sheet = MakeSheet({{'X', x}, {'Y', y}});

  Compare(sheet, "X - mean(X)", [&](std::vector<double>& result) {
    double sum = 0;
    for (double value : x) sum += value;
    const double mean = sum / static_cast<double>(kRows);
    for (size_t i = 0; i < kRows; ++i) result[i] = x[i] - mean;
  });
  Compare(sheet, "firstDerivative(Y, X, 7)", [&](std::vector<double>& result) {
    for (size_t i = 0; i < kRows; ++i) {
      double sum = 0;
      for (size_t j = 1; j <= 3; ++j) {
        const size_t low = i < j ? 0 : i - j;
        const size_t high = std::min(i + j, kRows - 1);
        sum += static_cast<double>(4 - j) * (y[high] - y[low]) / (x[high] - x[low]);
      }
      result[i] = sum / 6;
    }
  });
  Compare(sheet, "(X + 1) * Y - X / 2 + Y * 3 - (X - Y) * X + 5", [&](std::vector<double>& result) {
    for (size_t i = 0; i < kRows; ++i)
      result[i] = (x[i] + 1) * y[i] - x[i] / 2 + y[i] * 3 - (x[i] - y[i]) * x[i] + 5;
  });

  std::printf("\n%-70s %11s %11s   growth\n", "all functions", "10,000 rows", "100,000");
  const Sheet small = MakeSignal(10'000);
  const Sheet large = MakeSignal(100'000);
  for (const Functions::FunctionBase* function :
       Functions::Database::SharedInstance().AllFunctions()) {
    const std::string formula = CallOf(*function) + " + 0 * X";
    try {
      const ExpressionPackage few = small.Bind(formula);
      const ExpressionPackage many = large.Bind(formula);
      const double before = TimeOf([&] { Compute(few, 10'000); });
      const double after = TimeOf([&] { Compute(many, 100'000); });
      std::printf("%-70s %8.3f ms %8.3f ms   %6.1f\n", formula.c_str(), before, after,
                  after / before);
    } catch (const std::exception& error) {
      std::printf("%-70s %s\n", formula.c_str(), error.what());
    }
  }
}
