#pragma once

#include <cstddef>
#include <functional>
#include <limits>
#include <memory>
#include <string>
#include <vector>

#include "src/calc/Expression.h"

namespace qor {

// A second opinion on formulas: evaluates all rows of whole columns, one function after the other,
// in the plainest way there is. It shares no code with the evaluator.
class PlainFormula {
 public:
  using Rows = std::vector<double>;
  using Node = std::shared_ptr<const PlainFormula>;

  static Node Number(double value);
  static Node Column(size_t index);
  // One of + - * / ^ && || and "xor".
  static Node Binary(const std::string& op, Node left, Node right);
  // "-" or "!".
  static Node Unary(const std::string& op, Node operand);
  static Node Call(const std::string& function, std::vector<Node> arguments);

  bool IsColumn() const { return mKind == Kind::kColumn; }

  bool ReadsColumns() const;

  // The formula for the evaluator; `groupIds` names the groups of the columns.
  Expression ToExpression(const std::vector<unsigned>& groupIds) const;
  std::string ToText() const;

  // What the formulas' functions ask of the document.
  struct Settings {
    unsigned derivativePoints = 7;
    unsigned smoothingPoints = 7;
  };
  // All rows. The columns are equally long, and struck cells are NaN in them.
  Rows Evaluate(const std::vector<Rows>& columns, const Settings& settings) const;

 private:
  enum class Kind { kNumber, kColumn, kBinary, kUnary, kCall };
  PlainFormula(Kind kind, std::string name, std::vector<Node> arguments)
      : mKind(kind), mName(std::move(name)), mArguments(std::move(arguments)) {}

  Kind mKind;
  std::string mName;
  std::vector<Node> mArguments;
  double mValue = 0.0;
  size_t mColumn = 0;
};

}  // namespace qor
