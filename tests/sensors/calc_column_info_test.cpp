/*
 * Tests how calculated columns name their function and write it as a formula. Names and equation
 * types are checked in both directions, then placeholders in a function name are replaced by
 * quoted column groups. The lists of dependents and coefficients are checked for growing on
 * demand.
 */
#include "src/sensors/CalcColumnInfo.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host/log_lines.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace qor {
namespace {

TEST(EquationTypes, HaveOneNameEach) {
  const struct {
    const char* name;
    bool useAutoTable;
    uint32_t type;
  } cases[] = {
      {"derivative", true, 55},     {"derivative", false, 35}, {"derivative(x)", true, 55},
      {"custom", true, 1000},       {"CUSTOM", true, 0},       {"", true, 0},
      {"log(100/%sID)", true, 54},  {"log(100/%s)", true, 0},  {"XaddA", true, 1},
      {"beatsPerMinute", false, 0},
  };
  for (const auto& each : cases)
    EXPECT_EQ(GetEqTypeFromFunctionName(each.name, each.useAutoTable), each.type) << each.name;

  int named = 0;
  for (uint32_t number = 0; number <= 1000; ++number) {
    const auto type = static_cast<QorUdmEqType>(number);
    const std::string name = GetFunctionNameFromEqType(type);
    if (name.empty()) continue;
    ++named;
    // Two types can share a name, told apart by the flag: "derivative" is 55 with it and 35
    // without. A round trip therefore has to succeed for one of the two values.
    EXPECT_TRUE(GetEqTypeFromFunctionName(name, true) == type ||
                GetEqTypeFromFunctionName(name, false) == type)
        << name;
  }
  EXPECT_EQ(named, 61);
}

TEST(CalcColumnInfo, WritesItsFormulaOverColumns) {
  const struct {
    const char* function;
    std::vector<uint32_t> groups;
    const char* formula;
  } cases[] = {
      {"beatsPerMinute", {}, "beatsPerMinute"},
      {"beatsPerMinute", {12, 7}, R"(beatsPerMinute("12","7"))"},
      {"derivativeTimeShift", {3}, R"(firstDerivativeTimeShift("3"))"},
      {"secondDerivative", {3}, R"(secondDerivative("3"))"},
      {"log(100/%sID)", {9}, R"(log(100/"9"))"},
      {"f(%T,%sID) % %cc1", {1, 2}, R"(f("1","2") % "")"},
      {"f(%T)", {0}, R"(f(""))"},
  };
  LogLines log;
  for (const auto& each : cases) {
    CalcColumnInfo info;
    info.functionName = each.function;
    EXPECT_EQ(info.GetExpressionStr(each.groups), each.formula);
  }
  // The first message comes from the third placeholder, which has index 2 but finds two groups;
  // the second comes from group 0. Both leave empty quotes in the formula instead of stopping it.
  EXPECT_THAT(log.Take(), ElementsAre(HasSubstr("index 2 is out of range (max 1)"),
                                      HasSubstr("store not in group!")));
}

TEST(CalcColumnInfo, FillsListsUpToTheIndex) {
  CalcColumnInfo info;
  info.SetColumnId(3, "TIME");
  // A negative index is ignored, while index 3 has filled places 0 to 2 with empty text.
  info.SetColumnId(-1, "x");
  EXPECT_THAT(info.dependents, ElementsAre("", "", "", "TIME"));
  info.SetCoeff(1, 2.5);
  info.SetCoeff(-1, 1);
  EXPECT_THAT(info.coefficients, ElementsAre(0, 2.5));
}

}  // namespace
}  // namespace qor
