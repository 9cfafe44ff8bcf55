#pragma once

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <limits>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "src/calc/Expression_Package.h"

namespace qor::testing {

inline constexpr double kNan = std::numeric_limits<double>::quiet_NaN();

// Reads a formula as people write it: "(X - mean(X)) ^ 2 + k". Capital letters are columns, whose
// group id is the letter; other names are functions or variables. "&", "|", "!" and "#" stand for
// and, or, not and exclusive or. No precedence here: that is the evaluator's.
class FormulaReader {
 public:
  static Expression Read(const std::string& text) {
    FormulaReader reader(text);
    Expression expression = reader.ReadLevel();
    if (reader.mNext != text.size()) throw std::invalid_argument("formula: " + text);
    return expression;
  }

 private:
  explicit FormulaReader(const std::string& text) : mText(text) {}

  char Peek() {
    while (mNext < mText.size() && mText[mNext] == ' ') ++mNext;
    return mNext < mText.size() ? mText[mNext] : '\0';
  }

  Expression ReadLevel() {
    static const std::map<char, SymbolType> operators = {
        {'+', SymbolType::kAdd},    {'-', SymbolType::kSubtract}, {'*', SymbolType::kMultiply},
        {'/', SymbolType::kDivide}, {'^', SymbolType::kPower},    {'&', SymbolType::kAnd},
        {'|', SymbolType::kOr},     {'!', SymbolType::kNot},      {'#', SymbolType::kXor}};
    Expression level;
    for (char c = Peek(); c && c != ')' && c != ','; c = Peek()) {
      const auto found = operators.find(c);
      if (found != operators.end()) {
        ++mNext;
        level << std::make_shared<_Symbol>(found->second);
      } else if (c == '(') {
        level << std::make_shared<PrecedenceGroup>(ReadArguments().at(0));
      } else if (std::isalpha(static_cast<unsigned char>(c)) || c == '$') {
        ReadName(level);
      } else {
        char* end = nullptr;
        level << std::strtod(mText.c_str() + mNext, &end);
        if (end == mText.c_str() + mNext) throw std::invalid_argument("formula: " + mText);
        mNext = static_cast<size_t>(end - mText.c_str());
      }
    }
    return level;
  }

  void ReadName(Expression& level) {
    const size_t start = mNext;
    while (mNext < mText.size() && (std::isalnum(static_cast<unsigned char>(mText[mNext])) ||
                                    mText[mNext] == '$' || mText[mNext] == '_'))
      ++mNext;
    const std::string name = mText.substr(start, mNext - start);
    if (Peek() == '(') {
      level << std::make_shared<Function>(name, ReadArguments());
    } else if (name.size() == 1 && std::isupper(static_cast<unsigned char>(name[0]))) {
      level << static_cast<unsigned>(name[0]);
    } else {
      level << std::make_shared<Variable>(name);
    }
  }

  std::vector<Expression> ReadArguments() {
    std::vector<Expression> arguments;
    ++mNext;
    if (Peek() == ')') return ++mNext, arguments;
    do {
      arguments.push_back(ReadLevel());
    } while (Peek() == ',' && ++mNext);
    if (Peek() != ')') throw std::invalid_argument("formula: " + mText);
    ++mNext;
    return arguments;
  }

  const std::string& mText;
  size_t mNext = 0;
};

// A formula as text or as an expression, whichever a test has.
struct Formula {
  Formula(const char* text) : expression(FormulaReader::Read(text)) {}
  Formula(const std::string& text) : expression(FormulaReader::Read(text)) {}
  Formula(Expression expression) : expression(std::move(expression)) {}
  Expression expression;
};

// Columns of plain numbers with one calculated column, which keeps its values between computations
// as a column of a document does.
struct Sheet {
  std::map<char, std::vector<double>> columns;
  std::map<std::string, double> variables;
  std::vector<double> result;

  size_t GetRowCount() const {
    size_t count = 0;
    for (const auto& [name, values] : columns) count = std::max(count, values.size());
    return count;
  }

  ExpressionPackage Bind(const Formula& formula) const {
    ExpressionPackage package(formula.expression, {}, {}, variables, 0);
    for (const auto& [name, values] : columns)
      package.SetColumnForId(static_cast<unsigned>(name),
                             std::make_shared<Evaluation::ColumnValuesVector>(values));
    return package;
  }

  // Computes the rows first to last, and those that the formula adds to them, into `result`.
  void Update(const Formula& formula, size_t first, size_t last) {
    CalcCellChanges changes;
    changes.AddBlock(first, last);
    const auto values =
        Bind(formula).Compute(changes, std::make_shared<Evaluation::ColumnValuesVector>(result));
    result.resize(std::max(GetRowCount(), last + 1), kNan);
    size_t position = 0;
    for (unsigned long row : changes) {
      if (row < result.size()) result[row] = (*values)[values->size() == 1 ? 0 : position];
      ++position;
    }
  }

  // Recomputes what the change of some rows reaches, as the data model does.
  void Follow(const Formula& formula, size_t first, size_t last) {
    const RowReach reach = Bind(formula).GetRowReach();
    const size_t end = GetRowCount() - 1;
    if (reach.singleCell) return Update(formula, 0, 0);
    if (reach.all) return Update(formula, 0, end);
    Update(formula, first - std::min<size_t>(first, reach.widen),
           reach.toEnd ? end : std::min<size_t>(end, last + reach.widen));
  }

  // All rows, from nothing. `rows` is for formulas without columns.
  std::vector<double> Compute(const Formula& formula, size_t rows = 0) {
    result.clear();
    if (rows == 0) rows = GetRowCount();
    if (rows > 0) Update(formula, 0, rows - 1);
    return result;
  }
};

inline Sheet MakeSheet(std::map<char, std::vector<double>> columns) {
  return {std::move(columns), {}, {}};
}

// The value of a formula without columns.
inline double Value(const std::string& formula) {
  return Sheet().Compute(formula, 1).at(0);
}

}  // namespace qor::testing
