/*
 * Keeps a sorted list of inclusive row blocks with a running count of their rows. Blocks enter
 * through AddBlock, which finds the place by binary search, merges what overlaps or touches, and
 * adjusts the count. Shift may leave touching blocks and a stale count, so it sets a flag that
 * makes the next AddBlock coalesce first.
 */
#include "src/calc/CalcCellChanges.h"

#include <algorithm>

#include "src/host/Logger.h"

namespace qor {

// Past the last block the row is kEnd, and the row is all that a comparison with end() looks at.
CalcCellChanges::const_iterator::const_iterator(const std::vector<Block>& blocks, size_t block)
    : mBlocks(&blocks), mBlock(block), mRow(block < blocks.size() ? blocks[block].first : kEnd) {}

CalcCellChanges::const_iterator& CalcCellChanges::const_iterator::operator++() {
  if (mBlock >= mBlocks->size()) return *this;
  if (mRow < (*mBlocks)[mBlock].second) {
    ++mRow;
  } else {
    *this = const_iterator(*mBlocks, mBlock + 1);
  }
  return *this;
}

CalcCellChanges::const_iterator CalcCellChanges::const_iterator::operator++(int) {
  const_iterator before = *this;
  ++*this;
  return before;
}

bool CalcCellChanges::Expand(Block& block, Row first, Row last) {
  // Ranges with a gap between them stay apart: [2,4] takes in 5 to 6 and becomes [2,6], but not 6
  // to 7, since row 5 is missing.
  if (block.first > last + 1 || block.second + 1 < first) return false;
  if (first > last || block.first > block.second) {
    Log(LogLevel::kWarning, "unexpected block configuration b1 %lu-%lu, b2 %lu-%lu", block.first,
        block.second, first, last);
    return false;
  }
  block = {std::min(block.first, first), std::max(block.second, last)};
  return true;
}

void CalcCellChanges::AddBlock(Row first, Row last) {
  if (mShifted) Coalesce();

  // The first block that the range touches, or before which it goes. Rows mostly arrive at the end.
  auto block = mBlocks.end();
  if (!mBlocks.empty() && mBlocks.back().second + 1 >= first)
    block =
        std::ranges::partition_point(mBlocks, [&](const Block& b) { return b.second + 1 < first; });

  if (block == mBlocks.end() || block->first > last + 1) {
    mBlocks.insert(block, {first, last});
    mRowCount += last - first + 1;
    return;
  }
  // The old rows of each merged block leave the count, and those of the grown block join it at the
  // end. Adding 3 to 4 to [0,2], [5,6], [9,9] gives [0,6], [9,9], and the count goes from 6 to 8.
  mRowCount -= block->second - block->first + 1;
  Expand(*block, first, last);
  auto next = block + 1;
  for (; next != mBlocks.end() && next->first <= block->second + 1; ++next) {
    mRowCount -= next->second - next->first + 1;
    Expand(*block, next->first, next->second);
  }
  mRowCount += block->second - block->first + 1;
  mBlocks.erase(block + 1, next);
}

void CalcCellChanges::AddBlocksWithOffset(const CalcCellChanges& other, Row offset) {
  constexpr Row kLast = const_iterator::kEnd - 1;
  // Subtracting the smaller of first and offset keeps the unsigned difference from wrapping: [3,5]
  // with offset 4 gives [0,9].
  for (const auto& [first, last] : other.mBlocks)
    AddBlock(first - std::min(first, offset), offset < kLast - last ? last + offset : kLast);
}

void CalcCellChanges::Coalesce() {
  std::vector<Block> merged;
  for (const Block& block : mBlocks)
    if (merged.empty() || !Expand(merged.back(), block.first, block.second))
      merged.push_back(block);
  mBlocks.swap(merged);
  mShifted = false;
  CountRows();
}

void CalcCellChanges::LimitToRows(Row rowCount) {
  while (!mBlocks.empty() && mBlocks.back().first >= rowCount) mBlocks.pop_back();
  // With a rowCount of 0 the loop has removed every block, so rowCount - 1 isn't reached.
  if (!mBlocks.empty()) mBlocks.back().second = std::min(mBlocks.back().second, rowCount - 1);
  CountRows();
}

void CalcCellChanges::Shift(int n) {
  // Row is unsigned, so the sum is made in signed 64 bits and then held at 0: [2,4] moved by -3
  // becomes [0,1].
  const auto shifted = [n](Row row) {
    return static_cast<Row>(std::max<int64_t>(0, static_cast<int64_t>(row) + n));
  };
  for (auto& [first, last] : mBlocks) {
    first = shifted(first);
    last = shifted(last);
  }
  mShifted = true;
}

void CalcCellChanges::Clear() {
  mBlocks.clear();
  mRowCount = 0;
}

int32_t CalcCellChanges::FirstRow() const {
  return mBlocks.empty() ? -1 : static_cast<int32_t>(mBlocks.front().first);
}

int32_t CalcCellChanges::LastRow() const {
  return mBlocks.empty() ? -1 : static_cast<int32_t>(mBlocks.back().second);
}

bool CalcCellChanges::IsValidRow(Row row) const {
  const auto block =
      std::ranges::partition_point(mBlocks, [&](const Block& b) { return b.second < row; });
  return block != mBlocks.end() && block->first <= row;
}

CalcCellChanges& CalcCellChanges::operator<<(const CalcCellChanges& other) {
  // AddBlock would change the very list that the loop is walking.
  if (this == &other) return *this;
  for (const auto& [first, last] : other.mBlocks) AddBlock(first, last);
  return *this;
}

void CalcCellChanges::CountRows() {
  mRowCount = 0;
  for (const auto& [first, last] : mBlocks) mRowCount += last - first + 1;
}

}  // namespace qor
