/*
 * Feeds JSON trees to ExpressionHelpers::ConvertExpression and checks the flat expression that
 * comes out, by its Description or by the number it computes. The small builders return node text,
 * so trees are made by nesting one call in another. The tests go from precedence to the kinds of
 * node, then to number text that is refused with an exception, and finally to how deep a tree may
 * be.
 */
#include <gtest/gtest.h>

#include <stdexcept>

#include "src/calc/Expression_App.h"
#include "src/calc/Expression_Package.h"
#include "src/host/NaClJSON.h"

using namespace qor;

namespace {

Expression Convert(const std::string& node) {
  return ExpressionHelpers::ConvertExpression(NaClJSON::ToVar("{\"expr\":" + node + "}"));
}

std::string Number(const std::string& text) {
  return R"({"type":"NUMBER","value":")" + text + "\"}";
}

std::string Binary(const std::string& type, const std::string& left, const std::string& right) {
  return "{\"type\":\"" + type + "\",\"left\":" + left + ",\"right\":" + right + "}";
}

// Binds no columns or variables, so it suits formulas made of constants; their result is read from
// row 0.
double Compute(const Expression& expression) {
  CalcCellChanges changes;
  changes.AddBlock(0, 0);
  return (*ExpressionPackage(expression, {}, {}, {}, 0).Compute(changes, nullptr))[0];
}

}  // namespace

TEST(TreeIntake, FlattensTreesAndKeepsParentheses) {
  const std::string sum = Binary("ADD", Number("1"), Number("2"));
  // An ADD below a MULT gets no brackets when flattened, so precedence decides: 1 + 2 * 3 = 7. The
  // PARENS node in the next check keeps them: (1 + 2) * 3 = 9.
  EXPECT_EQ(Compute(Convert(Binary("MULT", sum, Number("3")))), 7);
  EXPECT_EQ(
      Compute(Convert(Binary("MULT", R"({"type":"PARENS","expr":)" + sum + "}", Number("3")))), 9);
}

TEST(TreeIntake, ReadsEveryKindOfNode) {
  // Pairs a node with the Description expected of it. Text after a number is dropped, a CONST
  // whose value is a JSON string counts as 0, and a column group id that is 0 or not whole yields
  // nothing. Type names are case-sensitive, so "add" gives an empty expression.
  const std::pair<std::string, const char*> cases[] = {
      {Number(" 7kg"), "7"},
      {Number("2.5e3"), "2500"},
      {R"({"type":"CONST","value":3})", "3"},
      {R"({"type":"CONST","value":"3"})", "0"},
      {R"({"type":"VAR","name":"k"})", "k"},
      {R"({"type":"STRING","columnGroupId":12})", "12"},
      {R"({"type":"STRING","columnGroupId":12.5})", ""},
      {R"({"type":"STRING","columnGroupId":0})", ""},
      {R"({"type":"UMINUS","factor":{"type":"STRING","columnGroupId":4}})", " - 4"},
      {R"({"type":"NOT","factor":{"type":"VAR","name":"a"}})", " ! a"},
      {R"({"type":"FUNCTION","name":"f","args":[)" + Number("1") + "," + Number("2") + "]}",
       "f(1, 2)"},
      {R"({"type":"FUNCTION","name":"f"})", "f()"},
      {Binary("EXP", R"({"type":"VAR","name":"a"})", Number("2")), "a\u00b2"},
      {Binary("XOR", Number("1"), Binary("AND", Number("0"), Number("1"))), "1 XOR 0 && 1"},
      {R"({"type":"ADD","left":)" + Number("1") + "}", "1 + "},
      {R"({"type":"add"})", ""},
      {"5", ""},
  };
  for (const auto& [node, description] : cases)
    EXPECT_EQ(Convert(node).Description(), description) << node;
  // From a list, the first element's "expr" is converted and the 1 after it has no effect.
  const pp::Var list = NaClJSON::ToVar("[{\"expr\":" + Number("2.5") + "}, 1]");
  EXPECT_EQ(ExpressionHelpers::ConvertExpression(list).Description(), "2.5");
  EXPECT_TRUE(ExpressionHelpers::ConvertExpression("text").IsEmpty());
}

TEST(TreeIntake, RefusesWhatIsNoNumber) {
  // "inf" and "nan" need a refusal of their own, because the standard library's conversions accept
  // them as numbers.
  for (const char* text : {"kg", "", "inf", "nan", "-"})
    EXPECT_THROW(Convert(Number(text)), std::invalid_argument) << text;
  // This is well-formed but larger than a double can hold, hence the different exception type.
  EXPECT_THROW(Convert(Number("1e999")), std::out_of_range);
  // The value has to be a JSON string; a bare 7 is refused although it is a number.
  EXPECT_THROW(Convert(R"({"type":"NUMBER","value":7})"), std::invalid_argument);
}

// As deep as the JSON reader goes, formulas can be computed; made in code, they can be deeper.
TEST(TreeIntake, ComputesTheDeepestTreesAndRefusesDeeperOnes) {
  std::string sum = Number("1");
  std::string groups = Number("1");
  std::string negations = Number("1");
  std::string calls = Number("1");
  for (int i = 0; i < 990; ++i) {
    sum = Binary("ADD", sum, Number("1"));
    groups = R"({"type":"PARENS","expr":)" + groups + "}";
    // A call nests an object and an array, two JSON levels, so wrapping in every second round
    // gives 495 calls and about the same depth as the 990 groups.
    if (i % 2) calls = R"({"type":"FUNCTION","name":"abs","args":[)" + calls + "]}";
  }
  // The innermost 1 plus 990 additions of 1.
  EXPECT_EQ(Compute(Convert(sum)), 991);
  EXPECT_EQ(Compute(Convert(groups)), 1);
  EXPECT_EQ(Compute(Convert(calls)), 1);

  pp::VarDictionary node;
  node.Set("type", "NUMBER");
  node.Set("value", "1");
  for (int i = 0; i < 1001; ++i) {
    pp::VarDictionary outer;
    outer.Set("type", "PARENS");
    outer.Set("expr", node);
    node = outer;
  }
  // Convert's wrapper is not needed here, as the outermost PARENS already holds its content under
  // "expr".
  EXPECT_THROW(ExpressionHelpers::ConvertExpression(node), std::invalid_argument);
}
