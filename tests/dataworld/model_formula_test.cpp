#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/dataworld/Model.h"

namespace qor {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

TEST(ModelFormula, FollowsEditsAndNewRows) {
  Model model;
  const auto x = model.AddColumn("A", {1, 2, 3});
  const Expression meanOfX(Call("mean", {Group(x)}));
  const auto centred = model.AddFormula("C", Expression() << x->GetGroupId() << "-" << meanOfX);
  model.Settle();
  EXPECT_THAT(model.Values(centred), ElementsAre(-1, 0, 1));

  model.Write(x, 3, {6});
  model.Settle();
  EXPECT_THAT(model.Values(centred), ElementsAre(-2, -1, 0, 3));
}

}  // namespace
}  // namespace qor
