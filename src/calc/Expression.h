#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace qor {

namespace Evaluation {
class Context;
}

enum class SymbolType : uint32_t {
  kAdd = 0,
  kSubtract = 1,  // also the unary minus
  kMultiply = 2,
  kDivide = 3,
  kPower = 4,
  kAnd = 5,
  kOr = 6,
  kNot = 7,
  kXor = 8,
  // From here on: what has a value.
  kConstant = 9,
  kCoefficient = 10,
  kColumn = 11,
  kGroup = 12,
  kFunction = 13,
  kVariable = 14,
};

// One element of a formula. An operator is a plain _Symbol; the others carry a value. Symbols
// never change once made, so expressions share them.
class _Symbol {
 public:
  explicit _Symbol(SymbolType type) : mType(type) {}
  virtual ~_Symbol() = default;

  SymbolType GetType() const { return mType; }
  bool IsOperator() const { return mType < SymbolType::kConstant; }
  virtual bool operator==(const _Symbol& other) const { return mType == other.mType; }

 private:
  SymbolType mType;
};

template <class Value, SymbolType kType>
class ExtendedSymbol : public _Symbol {
 public:
  explicit ExtendedSymbol(Value value) : _Symbol(kType), mValue(std::move(value)) {}

  const Value& GetValue() const { return mValue; }
  bool operator==(const _Symbol& other) const override {
    return other.GetType() == kType && mValue == static_cast<const ExtendedSymbol&>(other).mValue;
  }

 private:
  Value mValue;
};

using Constant = ExtendedSymbol<double, SymbolType::kConstant>;
using Coefficient = ExtendedSymbol<std::string, SymbolType::kCoefficient>;
// Names a column group; which column that is depends on the data set.
using Column = ExtendedSymbol<unsigned, SymbolType::kColumn>;
using Variable = ExtendedSymbol<std::string, SymbolType::kVariable>;

// A formula as it is written: a flat list of symbols in infix order. A parenthesised group and a
// function's arguments are expressions inside a symbol. Precedence is the evaluator's business.
//
// Copies share their symbols. Looking up the functions that are called throws Functions::Error
// when there is none of that name.
class Expression {
 public:
  using Visitor = std::function<void(const std::shared_ptr<_Symbol>&)>;

  Expression() = default;
  explicit Expression(std::shared_ptr<_Symbol> symbol) { mSymbols.push_back(std::move(symbol)); }

  // Each appends at the end.
  Expression& operator<<(double constant);
  Expression& operator<<(unsigned columnGroupId);
  // One of + - * / ^ && || !; any other text appends nothing.
  Expression& operator<<(const std::string& operatorText);
  Expression& operator<<(std::shared_ptr<_Symbol> symbol);
  // Appends the symbols of `other`, without a group around them.
  Expression& operator<<(const Expression& other);

  const std::vector<std::shared_ptr<_Symbol>>& GetSymbols() const { return mSymbols; }
  bool IsEmpty() const { return mSymbols.empty(); }

  // Same symbols in the same order.
  bool operator==(const Expression& other) const;

  // The formula for people and logs, such as "5 ✕ 2 + 1", with group ids for columns.
  std::string Description() const;

  // Visits every symbol, also those in groups and arguments: each group or call first, then what
  // is in it.
  void TraverseSymbols(const Visitor& visitor) const;

  // What the functions called at the top level answer to the questions of the same names; calls
  // inside groups and arguments aren't asked. ExpressionPackage knows more.
  int32_t NumberOfDependentCells(Evaluation::Context& context) const;
  bool ZeroCellOnly() const;

  // ---- offered, but not called here

  // As ZeroCellOnly.
  bool UpdateOnEndOfCollectionOnly() const;
  bool MultiDataset() const;
  bool ReturnsDatasetIds() const;

 private:
  std::vector<std::shared_ptr<_Symbol>> mSymbols;
};

using PrecedenceGroup = ExtendedSymbol<Expression, SymbolType::kGroup>;

// The name of a function and one expression for each argument.
struct FunctionCall {
  std::string name;
  std::vector<Expression> arguments;
  bool operator==(const FunctionCall&) const = default;
};

class Function : public ExtendedSymbol<FunctionCall, SymbolType::kFunction> {
 public:
  Function(std::string name, std::vector<Expression> arguments)
      : ExtendedSymbol({std::move(name), std::move(arguments)}) {}
};

}  // namespace qor
