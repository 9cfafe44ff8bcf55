/*
 * Follows formulas from an edit to their results: a column or a definition is changed, Settle()
 * lets the model finish its computing, and the values are compared. The formulas mix single
 * results such as a mean with values of each row, so a single edit can change the whole column.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "tests/dataworld/Model.h"

namespace qor {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsNan;
using testing::Pointwise;

TEST(ModelFormula, FollowsEditsAndNewRows) {
  Model model;
  const auto x = model.AddColumn("A", {1, 2, 3});
  const Expression meanOfX(Call("mean", {Group(x)}));
  const auto centred = model.AddFormula("C", Expression() << x->GetGroupId() << "-" << meanOfX);
  model.Settle();
  EXPECT_THAT(model.Values(centred), ElementsAre(-1, 0, 1));

  // The new row lifts the mean from 2 to 3, so the three older results change, too.
  model.Write(x, 3, {6});
  model.Settle();
  EXPECT_THAT(model.Values(centred), ElementsAre(-2, -1, 0, 3));

  const Expression deviation(Call("stddev", {Group(x)}));
  const auto standardised = model.AddFormula(
      "S", Expression() << std::make_shared<PrecedenceGroup>(Group(x) << "-" << meanOfX) << "/"
                        << deviation);
  model.Settle();
  // The squares of the distances from the mean add up to 4 + 1 + 0 + 9 = 14, divided by one less
  // than the four values.
  const double unit = std::sqrt(14 / 3.0);
  EXPECT_THAT(model.Values(standardised),
              Pointwise(DoubleNear(1e-12), {-2 / unit, -1 / unit, 0.0, 3 / unit}));
}

TEST(ModelFormula, ASingleResultLeavesNothingOfTheFormerOnes) {
  Model model;
  const auto x = model.AddColumn("A", {1, 2, 3});
  const auto first = model.AddFormula("F", Group(x) << "*" << 2.0);
  const auto second = model.AddFormula("S", Group(first) << "+" << 1.0);
  model.Settle();
  EXPECT_THAT(model.Values(second), ElementsAre(3, 5, 7));

  DataGroupParams params = *first->GetGroup()->GetParams();
  // The mean fills only row 0. The 4 and 6 of the former formula must go from rows 1 and 2,
  // otherwise S would keep its 5 and 7 there.
  params.expression = Expression(Call("mean", {Group(x)}));
  model.world.UpdateGroupCalcParams(first->GetGroupId(), params);
  model.Settle();
  EXPECT_THAT(model.Values(first), ElementsAre(2, IsNan(), IsNan()));
  EXPECT_THAT(model.Values(second), ElementsAre(3, IsNan(), IsNan()));
}

}  // namespace
}  // namespace qor
