#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "src/functions/FunctionBase.h"

namespace qor::Functions {

// All built-in functions, found by name in any case. Filled once, at the first use, and only read
// from then on: any thread may look functions up, and they live as long as the process.
class Database {
 public:
  static const Database& SharedInstance();

  Database();

  // Throws Error {"could not find function: <name>", "function-not-found"}.
  const FunctionBase& LookupFunction(const std::string& name) const;

  // In descending order of "category/identifier": "rowNumber" first, "analysis" last.
  std::vector<const FunctionBase*> AllFunctions() const;

  // Replaces a function whose name differs in case only.
  void AddFunction(std::unique_ptr<FunctionBase> function);

 private:
  void PopulateInitialFunctionList();

  std::map<std::string, std::unique_ptr<FunctionBase>> mFunctions;  // by lower-case identifier
};

// ASCII letters only: function names have no others.
std::string ToLower(const std::string& text);

}  // namespace qor::Functions
