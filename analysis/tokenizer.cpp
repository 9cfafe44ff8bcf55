/*
 * Turns the text of an equation into a list of tokens and leads errors in that list back to places
 * in the text. Each character is first marked with what it belongs to; one pass from left to right
 * then cuts the text into tokens along those marks. The multiplications left unwritten are added
 * after that, "**" becomes one power, and the tokens are numbered last. checkParentheses answers
 * with those numbers, so it needs a list that stringToTokens has finished, and errorPosition turns
 * such a number into a position in the text.
 */
#include "analysis/tokenizer.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "src/platform/Numbers.h"

namespace qoranalysis {

// The rows stand in the order of OperatorType, whose values index them: a row that moves must move
// in both. The numbers are how tightly the operator binds and how many operands it takes. The text
// is its derivative, where $A and $B stand for the operands and $A' and $B' for their derivatives.
const std::array<OperatorInfo, kOperatorCount> operatorInfo{{
    {"+", 1, 2, "$A' + $B'"},
    {"-", 1, 2, "$A' - $B'"},
    {"*", 2, 2, "$A' * $B + $A * $B'"},
    {"/", 2, 2, "($A' * $B - $A * $B') / $B ^ 2"},
    {"^", 4, 2, "($A ^ $B) * ($B' * ln($A) + $B * $A' * (1 / $A))"},
    {"negate", 3, 1, "- $A'"},
    {"(", 0, 0, ""},
    {")", 0, 0, ""},
    {"arcsin", 5, 1, "$A' / sqrt (1 - $A ^ 2)"},
    {"arccos", 5, 1, "- $A' / sqrt (1 - $A ^ 2)"},
    {"arctan", 5, 1, "$A' / (1 + $A^2)"},
    {"asin", 5, 1, "$A' / sqrt (1 - $A ^ 2)"},
    {"acos", 5, 1, "- $A' / sqrt (1 - $A ^ 2)"},
    {"atan", 5, 1, "$A' / (1 + $A^2)"},
    {"sinh", 5, 1, "$A' * cosh ($A)"},
    {"cosh", 5, 1, "$A' * sinh ($A)"},
    {"tanh", 5, 1, "$A' / cosh ($A) ^ 2"},
    {"sin", 5, 1, "$A' * cos ($A)"},
    {"cos", 5, 1, "$A' * - sin ($A)"},
    {"tan", 5, 1, "$A' / cos ($A) ^ 2"},
    {"exp", 5, 1, "$A' * exp ($A)"},
    {"log10", 5, 1, "$A' / ($A * ln (10))"},
    {"log", 5, 1, "$A' / ($A * ln (10))"},
    {"ln", 5, 1, "$A' / $A"},
    {"sqrt", 5, 1, "$A' / (2 * sqrt ($A))"},
}};

const OperatorInfo& infoOf(OperatorType type) {
  return operatorInfo[static_cast<size_t>(type)];
}

// Compares places in the enumeration, so the inverse functions must stay next to each other there,
// from kArcSin to kATan.
bool isInverseAngleFunction(OperatorType type) {
  return type >= OperatorType::kArcSin && type <= OperatorType::kATan;
}

bool isAngleFunction(OperatorType type) {
  return type >= OperatorType::kArcSin && type <= OperatorType::kTan;
}

namespace {

constexpr std::string_view badCharacters = "~!@#$%&=|\\:\";'<>?";

bool isBlank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}
bool isDigit(char c) {
  return c >= '0' && c <= '9';
}
// A sign doesn't count, since it is an operator of its own; a point does, for numbers such as
// ".5".
bool startsNumber(char c) {
  return isDigit(c) || c == '.';
}

// What each character of the equation belongs to.
constexpr int8_t kFree = -1;
constexpr int8_t kExponentNumber = -2;  // 1.5e-3: its sign and its "e" mean nothing else
// Ends a word but gives no token: "a b" is two names, "ab" is one.
constexpr int8_t kSeparator = -3;
constexpr int8_t kVariable = -4;

// Both vectors are as long as the equation. The second one keeps neighbours with the same owner
// apart: without it, "((" would be cut as a single parenthesis.
struct Marks {
  std::vector<int8_t> owner;     // an operator's row, or one of the marks above
  std::vector<bool> startsItem;  // the first character of an operator, variable or such number
};

void mark(Marks& marks, size_t begin, size_t length, int8_t owner) {
  std::fill_n(marks.owner.begin() + static_cast<std::ptrdiff_t>(begin), length, owner);
  marks.startsItem[begin] = true;
}

// Must run before the operators are marked, or the minus of "1.5e-3" would be taken for a
// subtraction. Numbers without an exponent stay free, as nothing in them can be mistaken.
void markExponentNumbers(std::string_view equation, Marks& marks) {
  for (size_t i = 0; i < equation.size();) {
    size_t used = 0;
    if (startsNumber(equation[i])) qor::ParseDouble(equation.substr(i), &used);
    if (equation.substr(i, used).find_first_of("eE") != std::string_view::npos)
      mark(marks, i, used, kExponentNumber);
    // Moves on by one character at least, also where no number could be read.
    i += std::max<size_t>(used, 1);
  }
}

// Takes only places where all characters are still free, so whoever comes first keeps them.
// `symbol` must not be empty, as the search moves on by its length.
void markAll(std::string_view equation, std::string_view symbol, int8_t owner, Marks& marks) {
  for (size_t i = equation.find(symbol); i != std::string_view::npos;) {
    const auto begin = marks.owner.begin() + static_cast<std::ptrdiff_t>(i);
    const bool free = std::all_of(begin, begin + static_cast<std::ptrdiff_t>(symbol.size()),
                                  [](int8_t mark) { return mark == kFree; });
    if (free) mark(marks, i, symbol.size(), owner);
    i = equation.find(symbol, i + (free ? symbol.size() : 1));
  }
}

Marks markEquation(std::string_view equation, std::string_view variable) {
  Marks marks{std::vector<int8_t>(equation.size(), kFree),
              std::vector<bool>(equation.size(), false)};
  markExponentNumbers(equation, marks);
  for (size_t i = 0; i < equation.size(); ++i) {
    const char c = equation[i];
    if (isBlank(c)) mark(marks, i, 1, kSeparator);
    // From here on the kinds of brackets are one; only the source text still tells them apart.
    if (c == '[' || c == '{') mark(marks, i, 1, static_cast<int8_t>(OperatorType::kOpen));
    if (c == ']' || c == '}') mark(marks, i, 1, static_cast<int8_t>(OperatorType::kClose));
  }
  // Earlier rows win: "sinh" has to stand before "sin" and "log10" before "log". The variable
  // comes last, so that a variable "t" doesn't break up "tan".
  for (int row = 0; row < kOperatorCount; ++row)
    markAll(equation, operatorInfo[static_cast<size_t>(row)].symbol, static_cast<int8_t>(row),
            marks);
  markAll(equation, variable, kVariable, marks);
  return marks;
}

Token makeToken(std::string_view text) {
  Token token;
  token.sourceText = token.text = text;
  token.tokenType = Token::Coefficient;
  // Only the whole text makes a constant; any other text is a coefficient. Callers with a number
  // set the type and value afterwards.
  for (size_t i = 0; i < constantInfo.size(); ++i) {
    if (text != constantInfo[i].name) continue;
    token.tokenType = Token::Constant;
    token.value = constantInfo[i].value;
    token.constantIndex = static_cast<int>(i);
  }
  return token;
}

Token makeOperator(OperatorType type, std::string_view sourceText) {
  Token token;
  token.tokenType = Token::Operator;
  token.operatorType = type;
  token.sourceText = sourceText;
  token.text = infoOf(type).symbol;
  return token;
}

bool isOperand(const Token& token) {
  return token.tokenType != Token::Operator && token.tokenType != Token::Unknown;
}

// A number, a name, or a number with a name behind it. False when a number follows the number.
bool appendWord(std::string_view word, std::vector<Token>& tokens) {
  // Stays 0 when the word doesn't begin with a readable number; all of it is a name then.
  size_t used = 0;
  const double value = startsNumber(word[0]) ? qor::ParseDouble(word, &used) : 0;
  if (used == 0) {
    tokens.push_back(makeToken(word));
    return true;
  }
  Token number = makeToken(word.substr(0, used));
  number.tokenType = std::isfinite(value) ? Token::Number : Token::Unknown;
  number.value = value;
  tokens.push_back(number);
  if (number.tokenType == Token::Unknown) return false;

  const std::string_view rest = word.substr(used);
  if (rest.empty()) return true;
  tokens.push_back(makeToken(rest));
  // "1.2.3" is read as 1.2 with ".3" behind it, and that second number is the error.
  if (!startsNumber(rest[0])) return true;
  tokens.back().tokenType = Token::Unknown;
  return false;
}

void appendOperator(OperatorType type, std::string_view sourceText, std::vector<Token>& tokens) {
  const bool hasLeftOperand = !tokens.empty() && (isOperand(tokens.back()) ||
                                                  tokens.back().isOperator(OperatorType::kClose));
  // A minus at the start, after an operator or after an opening parenthesis is a sign: "2*-x"
  // negates x, while "a-b" and "(a)-b" subtract.
  if (type == OperatorType::kSubtract && !hasLeftOperand) type = OperatorType::kNegate;
  tokens.push_back(makeOperator(type, sourceText));
}

// True where the left token can end an operand and the right one can begin one: "2a(x+1)" becomes
// 2*a*(x+1). Two numbers side by side get no sign between them.
bool needsMultiply(const Token& left, const Token& right) {
  if (left.tokenType == Token::Operator && left.operatorType != OperatorType::kClose) return false;
  if (right.tokenType == Token::Operator &&
      (infoOf(right.operatorType).operands == 2 || right.operatorType == OperatorType::kClose))
    return false;
  return !(left.tokenType == Token::Number && right.tokenType == Token::Number);
}

std::vector<Token> insertMultiply(const std::vector<Token>& tokens) {
  std::vector<Token> result;
  result.reserve(2 * tokens.size());
  for (const Token& token : tokens) {
    // The added sign has an empty source text, so errorPosition doesn't count it as a character of
    // the equation.
    if (!result.empty() && needsMultiply(result.back(), token))
      result.push_back(makeOperator(OperatorType::kMultiply, {}));
    result.push_back(token);
  }
  return result;
}

// "**" is a power. The two signs may stand apart: "x * * 2".
void doubleMultToExp(std::vector<Token>& tokens) {
  size_t out = 0;
  for (size_t i = 0; i < tokens.size(); ++i, ++out) {
    tokens[out] = tokens[i];
    if (i + 1 == tokens.size() || !tokens[i].isOperator(OperatorType::kMultiply) ||
        !tokens[i + 1].isOperator(OperatorType::kMultiply))
      continue;
    // The source text keeps both signs, also when they stood apart, so that the count of
    // characters in errorPosition still comes out right.
    tokens[out] = makeOperator(OperatorType::kPower, "**");
    ++i;
  }
  tokens.resize(out);
}

}  // namespace

std::string Token::toString() const {
  // In the order of the token types, which index it.
  static constexpr std::string_view names[] = {"UNKNOWN", "NUMBER", "CONSTANT", "COEFFICIENT",
                                               "OPERATOR"};
  std::string line(names[tokenType]);
  if (tokenType == Number || tokenType == Constant) {
    line += ' ';
    qor::AppendDouble(line, value, 6);
  }
  line += ' ';
  line += text;
  line += " [" + std::to_string(position) + "]";
  return line;
}

// Answers -1, or the index of the token that can't be read. Reading stops there, so that token is
// the last one, and the list stays without added multiplications.
int stringToTokens(std::string_view equation, std::string_view variable,
                   std::vector<Token>* tokens) {
  const Marks marks = markEquation(equation, variable);
  tokens->clear();
  bool good = true;
  for (size_t i = 0; i < equation.size() && good;) {
    const int8_t owner = marks.owner[i];
    size_t end = i + 1;
    if (owner == kFree || owner == kExponentNumber) {
      // A word ends at the next operator, blank or variable, and where a number such as 1e-3
      // follows a letter.
      while (end < equation.size() &&
             (marks.owner[end] == kFree ||
              (marks.owner[end] == kExponentNumber &&
               !(marks.startsItem[end] && !startsNumber(equation[end - 1])))))
        ++end;
      good = appendWord(equation.substr(i, end - i), *tokens);
    } else {
      while (end < equation.size() && marks.owner[end] == owner && !marks.startsItem[end]) ++end;
      const std::string_view text = equation.substr(i, end - i);
      // The variable passes through makeToken like any name and gets no type of its own.
      if (owner == kVariable) tokens->push_back(makeToken(text));
      if (owner >= 0) appendOperator(static_cast<OperatorType>(owner), text, *tokens);
    }
    i = end;
  }
  if (tokens->empty()) tokens->push_back(makeToken(" "));  // a name, so that the variable is missed
  const int error = good ? -1 : static_cast<int>(tokens->size()) - 1;
  if (good) {
    *tokens = insertMultiply(*tokens);
    // An added multiplication never stands beside a written one, so this joins only signs that
    // were typed.
    doubleMultToExp(*tokens);
  }
  // Only now, because adding and joining tokens shifts the ones behind them.
  for (size_t i = 0; i < tokens->size(); ++i) (*tokens)[i].position = static_cast<int>(i);
  return error;
}

// Answers the position of the first closing parenthesis without a partner, else of the last
// opening one that stays open, else of the closing one of an empty pair, else -1. "((x" gives 1.
int checkParentheses(const std::vector<Token>& tokens) {
  std::vector<int> open;
  for (const Token& token : tokens) {
    if (token.isOperator(OperatorType::kOpen)) open.push_back(token.position);
    if (!token.isOperator(OperatorType::kClose)) continue;
    if (open.empty()) return token.position;
    open.pop_back();
  }
  if (!open.empty()) return open.back();
  for (size_t i = 1; i < tokens.size(); ++i)
    if (tokens[i - 1].isOperator(OperatorType::kOpen) && tokens[i].isOperator(OperatorType::kClose))
      return tokens[i].position;
  return -1;
}

// Counts the characters of the tokens up to and including `index`, then walks through the equation
// until as many have passed. Blanks count on neither side, as the tokens have dropped them. In "2x
// + [ ]", with x the variable, the closing bracket is token 5; the source texts up to it have 5
// characters, and the fifth in the equation ends at position 8.
int errorPosition(std::string_view equation, const std::vector<Token>& tokens, int index) {
  size_t characters = 0;
  for (size_t i = 0; i < tokens.size() && i <= static_cast<size_t>(index); ++i)
    for (char c : tokens[i].sourceText) characters += !isBlank(c);
  size_t position = 0;
  for (; position < equation.size() && characters > 0; ++position)
    characters -= !isBlank(equation[position]);
  return static_cast<int>(position);
}

// Like errorPosition, answers the position just past the character: 1 for a bad first one.
int getFirstBadCharPosition(std::string_view equation) {
  // All of them are ASCII, so no byte of a longer character can be taken for one.
  const size_t position = equation.find_first_of(badCharacters);
  return position == std::string_view::npos ? -1 : static_cast<int>(position) + 1;
}

}  // namespace qoranalysis
