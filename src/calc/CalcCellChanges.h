#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace qor {

// The rows of one column that changed, as inclusive blocks [first, last]. This is the unit in which
// recalculation is described: a calculated column is computed over exactly the rows of one of
// these.
//
// Blocks are sorted, disjoint and never touch. A value type without a lock: whoever owns one
// uses it on one thread at a time.
class CalcCellChanges {
 public:
  using Row = unsigned long;
  using Block = std::pair<Row, Row>;

  // Walks every row of every block in ascending order. Valid while the owner's blocks stay as
  // they are.
  class const_iterator {
   public:
    // What the position past the last row holds in place of a row.
    static constexpr Row kEnd = 1UL << 63;

    Row operator*() const { return mRow; }
    const_iterator& operator++();
    const_iterator operator++(int);
    bool operator==(const const_iterator& other) const { return mRow == other.mRow; }

   private:
    friend class CalcCellChanges;
    const_iterator(const std::vector<Block>& blocks, size_t block);

    const std::vector<Block>* mBlocks;
    size_t mBlock;
    Row mRow;
  };

  const std::vector<Block>& GetBlocks() const { return mBlocks; }

  // The number of rows that the blocks cover.
  uint64_t GetRowCount() const { return mRowCount; }

  const_iterator begin() const { return {mBlocks, 0}; }
  const_iterator end() const { return {mBlocks, mBlocks.size()}; }

  // Merges [first, last] into `block` when the two overlap or are neighbours; says whether it did.
  static bool Expand(Block& block, Row first, Row last);

  // Adds the rows first to last; needs first <= last. Appending rows at the end costs the same
  // however many blocks there are.
  void AddBlock(Row first, Row last);

  // Adds the blocks of `other`, each widened by `offset` rows on both sides. The lower end stops
  // at row 0, the upper end at no row: see LimitToRows.
  void AddBlocksWithOffset(const CalcCellChanges& other, Row offset);

  // Merges blocks that overlap or touch, and counts the rows again. Does not sort.
  void Coalesce();

  // Drops every row at or past `rowCount`, so that a wide window never makes anybody compute
  // rows that don't exist.
  void LimitToRows(Row rowCount);

  // Removes all blocks; the trigger stays.
  void Clear();

  // -1 without blocks.
  int32_t FirstRow() const;
  int32_t LastRow() const;

  // The id of the column whose change caused these; 0 when there is none, or more than one.
  uint32_t GetOnlyTrigger() const { return mOnlyTrigger; }
  void SetOnlyTrigger(uint32_t columnId) { mOnlyTrigger = columnId; }

  // Adds the blocks of any column's changes, and nothing else.
  CalcCellChanges& operator<<(const CalcCellChanges& other);

  // ---- offered, but not called here

  // Moves every block by n rows; no bound becomes negative. Neither merges nor counts again.
  void Shift(int n);
  bool IsValidRow(Row row) const;

 private:
  void CountRows();

  std::vector<Block> mBlocks;
  uint32_t mOnlyTrigger = 0;
  uint64_t mRowCount = 0;
  bool mShifted = false;  // blocks may overlap, and their rows are not counted
};

}  // namespace qor
