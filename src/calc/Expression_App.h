#pragma once

#include <cstdint>
#include <string>

#include "src/calc/Expression.h"
#include "src/functions/FunctionBase.h"
#include "src/host/Var.h"

// Where formulas meet the client: its syntax trees, and the list of functions that it shows.
namespace qor::ExpressionHelpers {

// The expression of a syntax tree {"expr": node}, or of the first element of an array of them. It
// is empty for anything else, and parts that make no sense are left out. Throws
// std::invalid_argument for a number text without a number and for trees deeper than kMaxTreeDepth,
// std::out_of_range for a number that no double holds.
Expression ConvertExpression(const pp::Var& parsed);

// As deep as the JSON text of a request can be: a sum of 300 terms has 300 levels.
inline constexpr unsigned long kMaxTreeDepth = 1000;

// All built-in functions with their arguments, as the client lists them.
pp::VarArray GetAvailableFunctionDescriptions(unsigned experimentId);

// "scalar", "column" or "any".
std::string ConvertArgumentType(Functions::ArgType type);

// Forgets what functions keep for an experiment; called when it closes.
void ClearFunctionCaches(unsigned experimentId);

}  // namespace qor::ExpressionHelpers
