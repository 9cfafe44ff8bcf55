/*
 * Checks the table of functions that formulas can call. The tests read the one shared Database:
 * its full list with the order and the categories, the lookup of a name, and the argument
 * descriptions that each function carries. A failed lookup is an Error whose texts hold a readable
 * message and then a key, and both are compared.
 */
#include "src/functions/Database.h"

#include <gtest/gtest.h>

#include <map>

using namespace qor::Functions;

TEST(Database, ListsAllFunctionsInTheClientsOrder) {
  const auto functions = Database::SharedInstance().AllFunctions();
  // The category counts below add up to the same 96, so a new function changes this number and one
  // of them.
  ASSERT_EQ(functions.size(), 96u);
  EXPECT_EQ(functions.front()->Identifier(), "rowNumber");
  EXPECT_EQ(functions[1]->Identifier(), "tanh");
  EXPECT_EQ(functions.back()->Identifier(), "analysis");
  std::map<std::string, int> counts;
  for (const FunctionBase* function : functions) ++counts[function->Category()];
  const std::map<std::string, int> expected = {
      {"Math", 24},         {"Auxiliary", 16},    {"Trigonometric", 13},    {"Statistics", 11},
      {"Manipulative", 10}, {"Bloodpressure", 6}, {"Digital Filtering", 5}, {"Calculus", 3},
      {"Miscellaneous", 3}, {"Analysis", 2},      {"Smoothing", 2},         {"Utility", 1}};
  EXPECT_EQ(counts, expected);
}

TEST(Database, FindsNamesInAnyCase) {
  const Database& database = Database::SharedInstance();
  // Comparing addresses shows that both spellings reach one object and not two equal ones.
  EXPECT_EQ(&database.LookupFunction("SIN"), &database.LookupFunction("sin"));
  EXPECT_EQ(database.LookupFunction("ROWNUMBER").Identifier(), "rowNumber");
  for (const char* name : {"sine", "", "ifElse", "timeDecay"}) {
    try {
      database.LookupFunction(name);
      ADD_FAILURE() << name;
    } catch (const Error& error) {
      // The name stands in the message as it was asked for, so the empty name leaves the message
      // ending in a space.
      const std::vector<std::string> texts = {std::string("could not find function: ") + name,
                                              "function-not-found"};
      EXPECT_EQ(error.GetTexts(), texts);
    }
  }
}

TEST(Database, KnowsWhichArgumentsAreNeeded) {
  const std::pair<const char*, unsigned> cases[] = {
      {"rowNumber", 0}, {"sin", 1},      {"atan2", 2}, {"rate", 2},           {"dataSets", 1},
      {"analysis", 3},  {"randReal", 2}, {"step", 5},  {"firstDerivative", 2}};
  // Optional arguments don't count here: randInt below describes three, but the last may be left
  // out.
  for (const auto& [name, count] : cases)
    EXPECT_EQ(Database::SharedInstance().LookupFunction(name).NumberOfRequiredArguments(), count);
  const auto arguments =
      Database::SharedInstance().LookupFunction("randInt").ArgumentDescriptions(0);
  ASSERT_EQ(arguments.size(), 3u);
  EXPECT_EQ(arguments[0].name, "min");
  EXPECT_EQ(arguments[0].type, ArgType::kScalar);
  EXPECT_FALSE(arguments[0].isOptional);
  EXPECT_EQ(arguments[2].name, "count");
  EXPECT_EQ(arguments[2].type, ArgType::kAny);
  EXPECT_TRUE(arguments[2].isOptional);
}
