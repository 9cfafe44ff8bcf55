/*
 * Checks the set of changed rows, which is kept as sorted blocks whose first and last rows both
 * belong to them. Blocks builds such a set from pairs. Some tests compare the stored blocks
 * directly, while a random one compares rows, counts and limits with a std::set that undergoes the
 * same operations.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "src/calc/CalcCellChanges.h"

namespace qor {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

CalcCellChanges Blocks(const std::vector<CalcCellChanges::Block>& blocks) {
  CalcCellChanges changes;
  for (const auto& [first, last] : blocks) changes.AddBlock(first, last);
  return changes;
}

TEST(ChangedRows, AreMergedWhereTheyTouch) {
  // Blocks merge when they are adjacent, not just when they overlap: 7 and 8 leave no row between
  // them. In the next case row 8 is missing and keeps them apart.
  EXPECT_THAT(Blocks({{5, 7}, {8, 9}}).GetBlocks(), ElementsAre(Pair(5, 9)));
  EXPECT_THAT(Blocks({{5, 7}, {9, 10}}).GetBlocks(), ElementsAre(Pair(5, 7), Pair(9, 10)));
  EXPECT_THAT(Blocks({{10, 12}, {1, 2}}).GetBlocks(), ElementsAre(Pair(1, 2), Pair(10, 12)));
  EXPECT_THAT(Blocks({{1, 2}, {6, 7}, {3, 5}}).GetBlocks(), ElementsAre(Pair(1, 7)));
}

TEST(ChangedRows, EqualASetOfRows) {
  // The fixed seed makes a failing round repeatable.
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    CalcCellChanges changes;
    std::set<unsigned long> rows;
    for (int i = 0; i < 12; ++i) {
      const unsigned long first = random() % 60;
      const unsigned long last = first + random() % 6;
      changes.AddBlock(first, last);
      for (unsigned long row = first; row <= last; ++row) rows.insert(row);
    }
    // The limit is the first row that is dropped. It can be 0, which empties the set and leads to
    // the -1 expected from FirstRow and LastRow.
    const unsigned long limit = random() % 70;
    changes.LimitToRows(limit);
    rows.erase(rows.lower_bound(limit), rows.end());

    std::vector<unsigned long> walked;
    for (auto row = changes.begin(); row != changes.end(); ++row) walked.push_back(*row);
    EXPECT_EQ(walked, std::vector<unsigned long>(rows.begin(), rows.end()));
    EXPECT_EQ(changes.GetRowCount(), rows.size());
    EXPECT_EQ(changes.FirstRow(), rows.empty() ? -1 : static_cast<int>(*rows.begin()));
    EXPECT_EQ(changes.LastRow(), rows.empty() ? -1 : static_cast<int>(*rows.rbegin()));
    for (unsigned long row = 0; row < 70; ++row)
      EXPECT_EQ(changes.IsValidRow(row), rows.contains(row));
  }
}

TEST(ChangedRows, AreWidenedWithinRowZeroAndTheLargestRow) {
  CalcCellChanges changes;
  changes.AddBlocksWithOffset(Blocks({{1, 4}, {10, 10}}), 3);
  // {1, 4} grows by 3 to {0, 7}, stopping at row 0, and {10, 10} to {7, 13}. They overlap and
  // become one block of 14 rows.
  EXPECT_THAT(changes.GetBlocks(), ElementsAre(Pair(0, 13)));
  EXPECT_EQ(changes.GetRowCount(), 14u);
  // Adding the largest offset to 5 must not wrap around to a small row, or the block would end
  // before 19.
  changes.AddBlocksWithOffset(Blocks({{5, 5}}), ~0UL);
  changes.LimitToRows(20);
  EXPECT_THAT(changes.GetBlocks(), ElementsAre(Pair(0, 19)));
}

TEST(ChangedRows, AreShiftedAsTheyStand) {
  CalcCellChanges changes = Blocks({{1, 5}, {10, 12}});
  changes.Shift(-3);
  // {1, 5} would become -2 to 2 and is cut off at row 0.
  EXPECT_THAT(changes.GetBlocks(), ElementsAre(Pair(0, 2), Pair(7, 9)));
  // 8 is the count from before the shift, 5 + 3. The next AddBlock counts afresh: 3 + 1 + 3 = 7.
  EXPECT_EQ(changes.GetRowCount(), 8u);
  changes.AddBlock(3, 3);
  EXPECT_EQ(changes.GetRowCount(), 7u);
  changes.Clear();
  EXPECT_THAT(changes.GetBlocks(), IsEmpty());
  EXPECT_EQ(changes.begin(), changes.end());
}

}  // namespace
}  // namespace qor
