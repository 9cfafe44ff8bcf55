/*
 * Checks formulas that gather rows across data sets: analysis lays a block of rows from each data
 * set end to end, and dataSets names the set each of those rows comes from. The fixture builds two
 * sets that share the group of X, so a formula on that group sees both columns. Calculation isn't
 * immediate: Settle has to run after each change and before results are read.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/dataworld/Model.h"

namespace qor {
namespace {

using testing::NanSensitiveDoubleEq;
using testing::Pointwise;

// Two data sets with a column X of four rows each.
class MultiDatasetFormula : public testing::Test {
 protected:
  // The second set is made from the first and has its own column in the same group, which is why
  // it is looked up by group id.
  MultiDatasetFormula() {
    first = model.AddColumn("X", {1, 2, 3, 4});
    model.Settle();
    secondSet = model.world.CreateStoreCollection(nullptr, model.dataSet.get());
    second = secondSet->GetDataStoreByGroupId(first->GetGroupId());
    model.Write(second, 0, {10, 20, 30, 40});
    model.Settle();
  }

  // analysis(X, start, end), or dataSets.
  Expression CallWithRows(const char* function, double start, double end) const {
    // start and end count rows from 1 and include both ends: 2 to 4 of {1, 2, 3, 4} is 2, 3, 4.
    return Expression(Call(function, {Group(first), Expression() << start, Expression() << end}));
  }

  std::vector<std::string> Texts(const std::shared_ptr<DataStore>& column) const {
    std::vector<std::string> texts;
    for (uint32_t row = 0; row < model.dataSet->GetRowCount(); ++row) {
      // The string belongs to the caller and may be null for a cell without text.
      char* text =
          qor_udm_datacell_get_string(model.experiment->GetId(), column->GetColumnId(), row);
      texts.emplace_back(text ? text : "");
      free(text);
    }
    return texts;
  }

  Model model;
  std::shared_ptr<DataStore> first;
  std::shared_ptr<StoreCollection> secondSet;
  std::shared_ptr<DataStore> second;
};

TEST_F(MultiDatasetFormula, LaysTheRowsOfAllDataSetsEndToEnd) {
  const auto rows = model.AddFormula("A", CallWithRows("analysis", 2, 4));
  model.Settle();
  EXPECT_THAT(model.Values(rows), testing::ElementsAre(2, 3, 4, 20, 30, 40));

  // Only what lies in the block follows, whichever data set it comes from.
  model.Write(second, 0, {-10, -20});
  model.Settle();
  EXPECT_THAT(model.Values(rows), testing::ElementsAre(2, 3, 4, -20, 30, 40));
  // Rows 4 and 5 are written, but only -4 lies in the block that ends at row 4.
  model.Write(first, 3, {-4, 5});
  model.Write(second, 2, {-30});
  model.Settle();
  EXPECT_THAT(model.Values(rows), testing::ElementsAre(2, 3, -4, -20, -30, 40));
}

TEST_F(MultiDatasetFormula, ComputesWithTheRowsOfAllDataSets) {
  // The block has six rows and X has four, so the sum stops after four: 2 * 2 + 1 = 5, and at last
  // 2 * 20 + 4 = 44.
  const auto doubled = model.AddFormula(
      "A", Expression() << 2.0 << "*" << CallWithRows("analysis", 2, 4) << "+" << Group(first));
  model.Settle();
  EXPECT_THAT(model.Values(doubled), testing::ElementsAre(5, 8, 11, 44));
}

TEST_F(MultiDatasetFormula, RefusesBlocksThatAreNone) {
  // An end before the start, a start of 0, an end far past the rows and an empty start each leave
  // four empty rows.
  for (const auto& [start, end] : {std::pair(4.0, 2.0), {0.0, 2.0}, {1.0, 2e9}, {kEmpty, 2.0}}) {
    const auto rows = model.AddFormula("A", CallWithRows("analysis", start, end));
    model.Settle();
    EXPECT_THAT(model.Values(rows),
                Pointwise(NanSensitiveDoubleEq(), {kEmpty, kEmpty, kEmpty, kEmpty}));
  }
}

TEST_F(MultiDatasetFormula, NamesTheDataSetOfEachRow) {
  const auto names = model.AddFormula("N", CallWithRows("dataSets", 2, 3));
  model.Settle();
  EXPECT_THAT(Texts(names),
              testing::ElementsAre("Data Set 1", "Data Set 1", "Data Set 2", "Data Set 2"));
}

// Without start and end there is one name per data set. Clearing removes the names as well, so the
// formula must write them anew.
TEST_F(MultiDatasetFormula, NamesFillAClearedDataSetAgain) {
  const auto names = model.AddFormula("N", Expression(Call("dataSets", {Group(first)})));
  model.Settle();
  model.world.ClearDataSet(model.dataSet->GetId(), false);
  model.Settle();
  EXPECT_THAT(Texts(names), testing::ElementsAre("Data Set 1", "Data Set 2"));
}

TEST_F(MultiDatasetFormula, FollowsDataSetsThatGo) {
  const auto rows = model.AddFormula("A", CallWithRows("analysis", 2, 3));
  const auto names = model.AddFormula("N", CallWithRows("dataSets", 2, 3));
  model.Settle();
  EXPECT_THAT(model.Values(rows), testing::ElementsAre(2, 3, 20, 30));

  // The latest data set would only be emptied, so the first is made the latest to let the second
  // really go.
  model.world.ForceSetLatestDataSet(model.dataSet->GetId());
  EXPECT_TRUE(model.world.RemoveOrClearStoreCollection(secondSet->GetId()));
  model.Settle();
  // The result keeps its four rows; those of the removed set become empty.
  EXPECT_THAT(model.Values(rows), Pointwise(NanSensitiveDoubleEq(), {2.0, 3.0, kEmpty, kEmpty}));
  EXPECT_THAT(Texts(names), testing::ElementsAre("Data Set 1", "Data Set 1", "", ""));
}

}  // namespace
}  // namespace qor
