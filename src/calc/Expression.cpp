/*
 * Builds formulas as flat lists of shared symbols, writes them as text, and asks the functions
 * they call about themselves. Groups and arguments hold expressions of their own, so the text and
 * TraverseSymbols recurse into them, while the questions stay at the top level and look functions
 * up by name in the shared database. Nothing here checks that operators and values come in a
 * sensible order.
 */
#include "src/calc/Expression.h"

#include <algorithm>

#include "src/functions/Database.h"
#include "src/platform/Numbers.h"

namespace qor {
namespace {

const char* OperatorText(SymbolType type) {
  switch (type) {
    case SymbolType::kAdd:
      return " + ";
    case SymbolType::kSubtract:
      return " - ";
    case SymbolType::kMultiply:
      return " \u2715 ";
    case SymbolType::kDivide:
      return " / ";
    case SymbolType::kPower:
      return "^";
    case SymbolType::kAnd:
      return " && ";
    case SymbolType::kOr:
      return " || ";
    case SymbolType::kNot:
      return " ! ";
    case SymbolType::kXor:
      return " XOR ";
    default:
      return "";
  }
}

// The superscript for a power of 2 or 3, null for any other.
const char* Superscript(const _Symbol& exponent) {
  // Type and value must both match, so a group that holds 2 gets no superscript and is written out
  // after the ^.
  if (exponent == Constant(2)) return "\u00b2";
  if (exponent == Constant(3)) return "\u00b3";
  return nullptr;
}

// Declared ahead because Describe and DescribeValue call each other for groups and arguments.
void Describe(const Expression& expression, std::string& text);

void DescribeValue(const _Symbol& symbol, std::string& text) {
  // Each cast relies on the type to name the class: a symbol of type kConstant must be a Constant,
  // since nothing checks it.
  switch (symbol.GetType()) {
    case SymbolType::kConstant:
      AppendDouble(text, static_cast<const Constant&>(symbol).GetValue(), 6);
      break;
    case SymbolType::kCoefficient:
      text += static_cast<const Coefficient&>(symbol).GetValue();
      break;
    case SymbolType::kVariable:
      text += static_cast<const Variable&>(symbol).GetValue();
      break;
    case SymbolType::kColumn:
      text += std::to_string(static_cast<const Column&>(symbol).GetValue());
      break;
    case SymbolType::kGroup:
      text += "(";
      Describe(static_cast<const PrecedenceGroup&>(symbol).GetValue(), text);
      text += ")";
      break;
    case SymbolType::kFunction: {
      const FunctionCall& call = static_cast<const Function&>(symbol).GetValue();
      text += call.name + "(";
      for (size_t i = 0; i < call.arguments.size(); ++i) {
        if (i > 0) text += ", ";
        Describe(call.arguments[i], text);
      }
      text += ")";
      break;
    }
    default:
      break;
  }
}

void Describe(const Expression& expression, std::string& text) {
  const auto& symbols = expression.GetSymbols();
  for (size_t i = 0; i < symbols.size(); ++i) {
    if (!symbols[i]->IsOperator()) {
      DescribeValue(*symbols[i], text);
      continue;
    }
    // A power of 2 or 3 becomes a superscript and its exponent is skipped, so x to the 2 gives x²
    // while x to the 4 gives x^4. The bound matters for a formula that ends with the operator,
    // which is then written as ^.
    if (symbols[i]->GetType() == SymbolType::kPower && i + 1 < symbols.size()) {
      if (const char* superscript = Superscript(*symbols[i + 1])) {
        text += superscript;
        ++i;
        continue;
      }
    }
    text += OperatorText(symbols[i]->GetType());
  }
}

// Calls `visit` with the function and the call of every function symbol at the top level, until it
// returns false.
template <class Visit>
void VisitCalls(const Expression& expression, Visit visit) {
  for (const auto& symbol : expression.GetSymbols()) {
    if (symbol->GetType() != SymbolType::kFunction) continue;
    const FunctionCall& call = static_cast<const Function&>(*symbol).GetValue();
    // The lookup comes before the visit, so an unknown name throws here unless an earlier visit
    // has ended the walk.
    if (!visit(Functions::Database::SharedInstance().LookupFunction(call.name), call)) return;
  }
}

// True at the first call whose flag is set, and the calls after it aren't looked up. Without calls
// it is false.
bool AnyCall(const Expression& expression, bool (Functions::FunctionBase::*flag)() const) {
  bool any = false;
  VisitCalls(expression, [&](const Functions::FunctionBase& function, const FunctionCall&) {
    any = (function.*flag)();
    return !any;
  });
  return any;
}

}  // namespace

// The type of the argument decides what is appended: 3.0 becomes a constant, 3u a column group.
Expression& Expression::operator<<(double constant) {
  return *this << std::make_shared<Constant>(constant);
}

Expression& Expression::operator<<(unsigned columnGroupId) {
  return *this << std::make_shared<Column>(columnGroupId);
}

Expression& Expression::operator<<(const std::string& operatorText) {
  static constexpr std::pair<const char*, SymbolType> kTexts[] = {
      {"+", SymbolType::kAdd},    {"-", SymbolType::kSubtract}, {"*", SymbolType::kMultiply},
      {"/", SymbolType::kDivide}, {"^", SymbolType::kPower},    {"&&", SymbolType::kAnd},
      {"||", SymbolType::kOr},    {"!", SymbolType::kNot},
  };
  for (const auto& [text, type] : kTexts) {
    if (operatorText == text) return *this << std::make_shared<_Symbol>(type);
  }
  return *this;
}

Expression& Expression::operator<<(std::shared_ptr<_Symbol> symbol) {
  mSymbols.push_back(std::move(symbol));
  return *this;
}

Expression& Expression::operator<<(const Expression& other) {
  // A vector can't insert a range of its own elements into itself, hence the copy. It holds
  // pointers, so both expressions share the symbols.
  const std::vector<std::shared_ptr<_Symbol>> symbols = other.mSymbols;  // it may be this one
  mSymbols.insert(mSymbols.end(), symbols.begin(), symbols.end());
  return *this;
}

bool Expression::operator==(const Expression& other) const {
  // Lengths must match too. Symbols are compared by value and not by pointer, which recurses into
  // groups and arguments.
  return std::equal(mSymbols.begin(), mSymbols.end(), other.mSymbols.begin(), other.mSymbols.end(),
                    [](const auto& a, const auto& b) { return *a == *b; });
}

std::string Expression::Description() const {
  std::string text;
  Describe(*this, text);
  return text;
}

void Expression::TraverseSymbols(const Visitor& visitor) const {
  for (const auto& symbol : mSymbols) {
    // For f(x, (1 + 2)) the order is f, x, the group, 1, +, 2.
    visitor(symbol);
    if (symbol->GetType() == SymbolType::kGroup) {
      static_cast<const PrecedenceGroup&>(*symbol).GetValue().TraverseSymbols(visitor);
    } else if (symbol->GetType() == SymbolType::kFunction) {
      for (const Expression& argument : static_cast<const Function&>(*symbol).GetValue().arguments)
        argument.TraverseSymbols(visitor);
    }
  }
}

int32_t Expression::NumberOfDependentCells(Evaluation::Context& context) const {
  int32_t lowest = 0;
  int32_t highest = 0;
  VisitCalls(*this, [&](const Functions::FunctionBase& function, const FunctionCall& call) {
    const int32_t cells = function.NumberOfDependentCells(call.arguments, context);
    lowest = std::min(lowest, cells);
    highest = std::max(highest, cells);
    return true;
  });
  // A negative answer outweighs positive ones: -1 and 5 give -1, while 2 and 5 give 5. Without
  // calls the result is 0.
  return lowest < 0 ? lowest : highest;
}

bool Expression::UpdateOnEndOfCollectionOnly() const {
  return AnyCall(*this, &Functions::FunctionBase::UpdateOnEndOfCollectionOnly);
}

bool Expression::MultiDataset() const {
  return AnyCall(*this, &Functions::FunctionBase::MultiDataset);
}

bool Expression::ReturnsDatasetIds() const {
  return AnyCall(*this, &Functions::FunctionBase::ReturnsDatasetIds);
}

// A constant or a column at the top level settles it as false. Operators, groups, coefficients and
// variables are passed over, and every function called must agree; a formula without a call gives
// false as well.
bool Expression::ZeroCellOnly() const {
  bool anyCall = false;
  for (const auto& symbol : mSymbols) {
    if (symbol->GetType() == SymbolType::kConstant || symbol->GetType() == SymbolType::kColumn)
      return false;
    if (symbol->GetType() != SymbolType::kFunction) continue;
    const std::string& name = static_cast<const Function&>(*symbol).GetValue().name;
    if (!Functions::Database::SharedInstance().LookupFunction(name).ZeroCellOnly()) return false;
    anyCall = true;
  }
  return anyCall;
}

}  // namespace qor
