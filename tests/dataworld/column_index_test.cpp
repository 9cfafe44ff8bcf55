// The columns of a data set, made and removed one by one.

#include <gtest/gtest.h>

#include "src/dataworld/ColumnIndex.h"
#include "src/dataworld/DataGroup.h"
#include "tests/dataworld/Model.h"

namespace qor {
namespace {

class Index : public testing::Test, public Model {
 protected:
  // All ways to find a column must agree with the order.
  void Check(const ColumnIndex& index, const std::vector<std::shared_ptr<DataStore>>& expected) {
    EXPECT_EQ(index.GetStores(), expected);
    for (uint32_t i = 0; i < expected.size(); ++i) {
      EXPECT_EQ(index.PositionOf(expected[i]->GetColumnId()), i);
      EXPECT_EQ(index.FindColumn(expected[i]->GetColumnId()), expected[i]);
      EXPECT_EQ(index.FindGroup(expected[i]->GetGroupId()), expected[i]);
    }
  }
};

TEST_F(Index, KeepsItsPictureWhileColumnsComeAndGo) {
  std::vector<std::shared_ptr<DataStore>> stores;
  std::vector<std::shared_ptr<const ColumnIndex>> indexes;
  for (int i = 0; i < 11; ++i) {
    // Taken before the column of this round is added, so indexes[i] stands for the first i columns
    // and indexes[0] for none.
    indexes.push_back(dataSet->GetIndex());
    stores.push_back(i == 5 ? AddFormula("F", Group(stores[0]) << "*" << 2.0) : AddColumn("C"));
  }
  Check(*dataSet->GetIndex(), stores);
  for (size_t i = 0; i < indexes.size(); ++i) {
    // An index that was handed out earlier must still show its own i columns, although the data
    // set has grown to 11 since.
    Check(*indexes[i], {stores.begin(), stores.begin() + static_cast<ptrdiff_t>(i)});
    EXPECT_EQ(indexes[i]->FindColumn(stores[i]->GetColumnId()), nullptr);
    // The only formula is stores[5], so indexes[6] is the first to contain it.
    EXPECT_EQ(indexes[i]->GetCalculated().size(), i > 5 ? 1u : 0u);
  }
  dataSet->RemoveDataStore(stores[3]->GetColumnId());
  // The expected list closes the gap and takes the new column at its end: the column that was at
  // position 4 moves to 3, and the new one gets position 10.
  stores.erase(stores.begin() + 3);
  stores.push_back(AddColumn("C"));
  Check(*dataSet->GetIndex(), stores);
}

TEST_F(Index, NamesGroupsByTheFirstFreeNumber) {
  std::vector<std::shared_ptr<DataStore>> stores;
  // Looks the name up at each call, so it sees renames and columns added later.
  const auto name = [&](size_t i) { return stores[i]->GetGroup()->GetParams()->name; };
  for (int i = 0; i < 4; ++i) stores.push_back(AddColumn("Mass"));
  EXPECT_EQ(name(0) + "," + name(3), "Mass,Mass 3");
  stores[1]->GetGroup()->SetName("Weight", false, false);
  EXPECT_EQ(world.GetGroups().GetGroupByName("Weight"), stores[1]->GetGroup());
  // The store stays in stores, so the next columns land at 4 to 6. The rename has freed "Mass 1"
  // and this removal frees "Mass 2", while "Mass 3" is still taken; the three new columns
  // therefore get 1, 2 and 4.
  dataSet->RemoveDataStore(stores[2]->GetColumnId());
  for (int i = 0; i < 3; ++i) stores.push_back(AddColumn("Mass"));
  EXPECT_EQ(name(4) + "," + name(5) + "," + name(6), "Mass 1,Mass 2,Mass 4");
}

}  // namespace
}  // namespace qor
