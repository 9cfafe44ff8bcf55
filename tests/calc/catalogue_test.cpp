#include <gtest/gtest.h>

#include "src/calc/Expression_App.h"
#include "src/calc/FormulaHost.h"

using namespace qor;

namespace {

// The two numbers of points differ, so a default taken from the wrong one would be noticed.
class NineDerivativePoints : public FormulaHost {
 public:
  unsigned GetDerivativePoints() const override { return 9; }
  unsigned GetSmoothingPoints() const override { return 7; }
  std::vector<GroupColumn> GetColumnsOfGroup(unsigned) const override { return {}; }
};

}  // namespace

TEST(Catalogue, DescribesEveryFunctionToTheClient) {
  FormulaHost::SetFinder([](unsigned) -> std::shared_ptr<const FormulaHost> {
    return std::make_shared<NineDerivativePoints>();
  });
  const pp::VarArray catalogue = ExpressionHelpers::GetAvailableFunctionDescriptions(1);
  FormulaHost::SetFinder(nullptr);

  ASSERT_EQ(catalogue.GetLength(), 96u);
  EXPECT_EQ(pp::VarDictionary(catalogue.Get(0)).Get("functionId").AsString(), "rowNumber");
  EXPECT_EQ(pp::VarDictionary(catalogue.Get(95)).Get("functionId").AsString(), "analysis");
  // Counting the matches catches both a missing and a repeated entry, either of which the loop
  // alone would let through.
  int found = 0;
  for (const pp::Var& element : catalogue.Elements()) {
    const pp::VarDictionary entry(element);
    if (entry.Get("functionId").AsString() != "firstDerivative") continue;
    ++found;
    EXPECT_EQ(entry.Get("category").AsString(), "Calculus");
    EXPECT_EQ(entry.Get("numRequiredArguments").AsInt(), 2);
    EXPECT_FALSE(entry.Get("hidden").AsBool());
    const pp::VarArray arguments(entry.Get("arguments"));
    ASSERT_EQ(arguments.GetLength(), 3u);
    const pp::VarDictionary points(arguments.Get(2));
    EXPECT_EQ(points.Get("argId").AsString(), "numberOfPoints");
    EXPECT_TRUE(points.Get("isOptional").AsBool());
    EXPECT_EQ(points.Get("defaultValue").AsString(), "9");  // the document's
    EXPECT_EQ(points.Get("type").AsString(), "scalar");
  }
  EXPECT_EQ(found, 1);
}
