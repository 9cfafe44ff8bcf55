#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "src/calc/Expression.h"
#include "src/calc/Expression_Evaluation.h"
#include "src/functions/FunctionBase.h"
#include "src/host/Var.h"

namespace qor {
class DataStore;
}

// Where formulas meet the rest of the system: the client's syntax trees, the columns and constants
// of an experiment, the list of functions.
namespace qor::ExpressionHelpers {

// The expression of a syntax tree {"expr": node}, or of the first element of an array of them. It
// is empty for anything else, and parts that make no sense are left out. Throws
// std::invalid_argument for a number text without a number and for trees deeper than kMaxTreeDepth,
// std::out_of_range for a number that no double holds.
Expression ConvertExpression(const pp::Var& parsed);

// As deep as the JSON text of a request can be: a sum of 300 terms has 300 levels.
inline constexpr unsigned long kMaxTreeDepth = 1000;

// In the following, data set 0 means the latest one. An experiment that doesn't exist throws
// std::runtime_error.

// The column that stands for the group in the data set; 0 when there is none.
unsigned ColumnIdFor(unsigned experimentId, unsigned dataSetId, unsigned groupId);
// Its values; null when there is none.
std::shared_ptr<Evaluation::ColumnValues> ColumnValuesFor(unsigned experimentId, unsigned dataSetId,
                                                          unsigned groupId);
std::shared_ptr<Evaluation::ColumnValues> ColumnValuesFor(std::shared_ptr<DataStore> store);

// The value of a constant or variable as one column of a data set sees it.
double VariableValueFor(unsigned experimentId, unsigned dataSetId, unsigned columnId,
                        const std::string& name);

// All built-in functions with their arguments, as the client lists them.
pp::VarArray GetAvailableFunctionDescriptions(unsigned experimentId);

// "scalar", "column" or "any".
std::string ConvertArgumentType(Functions::ArgType type);

// Forgets what functions keep for an experiment; called when it closes.
void ClearFunctionCaches(unsigned experimentId);

}  // namespace qor::ExpressionHelpers
