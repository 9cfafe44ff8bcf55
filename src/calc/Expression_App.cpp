/*
 * Turns the tree of a parsed formula, made of pp dictionaries, into a flat Expression, and
 * describes the available functions in the same kind of values. ConvertExpression picks the root
 * and hands its formula to Parse, which calls itself for child nodes and joins the results in
 * infix order. A bad number or too deep nesting ends the conversion with an exception.
 */
#include "src/calc/Expression_App.h"

#include <cmath>
#include <stdexcept>

#include "src/functions/BloodPressureFunctions.h"
#include "src/functions/Database.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace qor::ExpressionHelpers {
namespace {

using pp::Var;
using pp::VarArray;
using pp::VarDictionary;

double NumberOf(std::string_view text) {
  size_t used = 0;
  const double value = ParseDouble(text, &used);
  // The digit must be in the part that was parsed, so an empty text or one such as "inf" is
  // refused as no number.
  const bool isNumber = text.substr(0, used).find_first_of("0123456789") != std::string_view::npos;
  if (!isNumber) throw std::invalid_argument("no number: " + std::string(text));
  if (!std::isfinite(value)) throw std::out_of_range("number out of range: " + std::string(text));
  return value;
}

struct Operator {
  std::string_view name;
  SymbolType type;
};

constexpr Operator kBinary[] = {
    {"ADD", SymbolType::kAdd},    {"SUB", SymbolType::kSubtract}, {"MULT", SymbolType::kMultiply},
    {"DIV", SymbolType::kDivide}, {"EXP", SymbolType::kPower},    {"AND", SymbolType::kAnd},
    {"OR", SymbolType::kOr},      {"XOR", SymbolType::kXor},
};
// UMINUS shares its symbol with SUB; the place in the list tells the two apart.
constexpr Operator kUnary[] = {{"UMINUS", SymbolType::kSubtract}, {"NOT", SymbolType::kNot}};

template <size_t count>
const Operator* Find(const Operator (&operators)[count], std::string_view name) {
  for (const Operator& entry : operators) {
    if (entry.name == name) return &entry;
  }
  return nullptr;
}

Expression Parse(const Var& node, unsigned long depth) {
  // A missing child isn't a dictionary and gives an empty expression, which ends the recursion.
  if (!node.is_dictionary()) return {};
  if (depth >= kMaxTreeDepth) throw std::invalid_argument("formula nested too deeply");
  const VarDictionary dictionary(node);
  // Both operands are converted before the type is looked at, so the log shows a node after its
  // left and right children, which have one more tab.
  Expression left = Parse(dictionary.Get("left"), depth + 1);
  const Expression right = Parse(dictionary.Get("right"), depth + 1);

  const Var typeVar = dictionary.Get("type");
  const Var value = dictionary.Get("value");
  const std::string_view type = typeVar.AsStringView();
  const std::string text = value.AsString();
  Log("%s", std::string(depth + 1, '\t').c_str());
  if (text.empty()) {
    Log("Type = %s\n", typeVar.AsString().c_str());
  } else {
    Log("Type = %s: value = %s\n", typeVar.AsString().c_str(), text.c_str());
  }

  Expression result;
  // No group is put around the operands: ADD of 1 and a MULT of 2 and 3 gives 1 + 2 ✕ 3.
  // Parentheses come from PARENS nodes.
  if (const Operator* binary = Find(kBinary, type))
    return left << std::make_shared<_Symbol>(binary->type) << right;
  if (const Operator* unary = Find(kUnary, type)) {
    return result << std::make_shared<_Symbol>(unary->type)
                  << Parse(dictionary.Get("factor"), depth + 1);
  }
  // NUMBER carries its value as text, CONST as a number.
  if (type == "NUMBER") return result << NumberOf(text);
  if (type == "CONST") return result << value.AsDouble();
  if (type == "VAR") return result << std::make_shared<Variable>(dictionary.Get("name").AsString());
  if (type == "STRING") {
    const Var groupId = dictionary.Get("columnGroupId");
    // The cast selects the overload for column groups; an int would fit those for double and
    // unsigned equally well. Without an id other than 0 the result is empty.
    if (groupId.is_int() && groupId.AsInt() != 0) result << static_cast<unsigned>(groupId.AsInt());
    return result;
  }
  if (type == "PARENS") {
    return result << std::make_shared<PrecedenceGroup>(Parse(dictionary.Get("expr"), depth + 1));
  }
  if (type == "FUNCTION") {
    std::vector<Expression> arguments;
    const VarArray nodes(dictionary.Get("args"));
    // An argument that isn't a dictionary still adds an empty expression, so those after it keep
    // their positions.
    for (uint32_t i = 0; i < nodes.GetLength(); ++i)
      arguments.push_back(Parse(nodes.Get(i), depth + 1));
    return result << std::make_shared<Function>(dictionary.Get("name").AsString(),
                                                std::move(arguments));
  }
  return result;
}

}  // namespace

Expression ConvertExpression(const Var& parsed) {
  // Of an array, only the first element is converted.
  const Var root = parsed.is_array() ? VarArray(parsed).Get(0) : parsed;
  const Expression expression = Parse(VarDictionary(root).Get("expr"), 0);
  if (WouldLog()) Log("Got expression:\t\t\t%s\n", expression.Description().c_str());
  return expression;
}

pp::VarArray GetAvailableFunctionDescriptions(unsigned experimentId) {
  VarArray catalogue;
  for (const Functions::FunctionBase* function :
       Functions::Database::SharedInstance().AllFunctions()) {
    VarArray arguments;
    for (const auto& description : function->ArgumentDescriptions(experimentId)) {
      VarDictionary argument;
      argument.Set("argId", description.name);
      argument.Set("isOptional", description.isOptional);
      argument.Set("defaultValue", description.defaultValue);
      argument.Set("type", ConvertArgumentType(description.type));
      arguments.Append(argument);
    }
    VarDictionary entry;
    entry.Set("functionId", function->Identifier());
    entry.Set("category", function->Category());
    entry.Set("numRequiredArguments", static_cast<int32_t>(function->NumberOfRequiredArguments()));
    entry.Set("hidden", function->Hidden());
    entry.Set("arguments", arguments);
    catalogue.Append(entry);
  }
  return catalogue;
}

std::string ConvertArgumentType(Functions::ArgType type) {
  switch (type) {
    case Functions::ArgType::kScalar:
      return "scalar";
    case Functions::ArgType::kColumn:
      return "column";
    case Functions::ArgType::kAny:
      return "any";
  }
  // Reached only by a value outside the cases above. Without a default label, a compiler can warn
  // when a new ArgType has no case.
  return "";
}

void ClearFunctionCaches(unsigned experimentId) {
  Functions::BloodPressureCache::SharedInstance().Clear(experimentId);
}

}  // namespace qor::ExpressionHelpers
