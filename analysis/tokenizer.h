#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

// Splits a typed equation into numbers, names, operators and functions. It is lenient as users
// expect: "2Ax" is 2 * A * x, "**" is a power, brackets and braces are parentheses.
namespace qoranalysis {

// The row of an operator in the table. Names are searched in this order, so a longer one stands
// before those that it contains.
enum class OperatorType : int {
  kAdd,
  kSubtract,
  kMultiply,
  kDivide,
  kPower,
  kNegate,
  kOpen,
  kClose,
  kArcSin,
  kArcCos,
  kArcTan,
  kASin,
  kACos,
  kATan,
  kSinH,
  kCosH,
  kTanH,
  kSin,
  kCos,
  kTan,
  kExp,
  kLog10,
  kLog,
  kLn,
  kSqrt,
};
inline constexpr int kOperatorCount = 25;

struct OperatorInfo {
  std::string_view symbol;
  int precedence;  // a larger one binds tighter
  int operands;    // none for parentheses
  // The operator's derivative in the equation language: $A and $B are the operands, $A' and $B'
  // their derivatives.
  std::string_view derivative;
};
extern const std::array<OperatorInfo, kOperatorCount> operatorInfo;
const OperatorInfo& infoOf(OperatorType type);

// Functions whose argument (sine, ...) or result (arc sine, ...) is an angle.
bool isAngleFunction(OperatorType type);
bool isInverseAngleFunction(OperatorType type);

struct ConstantInfo {
  std::string_view name;
  double value;
};
inline constexpr std::array<ConstantInfo, 1> constantInfo{{{"pi", 3.141592653589793}}};

struct Token {
  enum Type { Unknown, Number, Constant, Coefficient, Operator };

  Type tokenType = Unknown;
  int position = -1;            // its place in the sequence
  std::string_view sourceText;  // what the user typed for it; empty for an inserted "*"
  std::string_view text;
  double value = 0;
  int constantIndex = -1;
  OperatorType operatorType = OperatorType::kAdd;

  std::string toString() const;
  bool isOperator(OperatorType type) const { return tokenType == Operator && operatorType == type; }
};

// Fills `tokens`, whose texts point into `equation`, and returns -1; or returns the index of the
// token at which the text stops making sense. Multiplications that the user left out are inserted.
int stringToTokens(std::string_view equation, std::string_view variable,
                   std::vector<Token>* tokens);

// -1, or the index of the first token at which the parentheses go wrong.
int checkParentheses(const std::vector<Token>& tokens);

// The place in the text just past the token at `index`, as it is shown to the user.
int errorPosition(std::string_view equation, const std::vector<Token>& tokens, int index);

// The byte position just past the first character that no equation may hold, or -1.
int getFirstBadCharPosition(std::string_view equation);

}  // namespace qoranalysis
