#include "src/collection/RowRanges.h"

#include <algorithm>

namespace qor {

void RowRanges::Add(int firstRow, unsigned count) {
  if (mAll || count == 0) return;
  int64_t first = firstRow;
  int64_t end = first + count;

  // Swallow the run that reaches up to the new one, and those that begin inside or right after it.
  auto next = mRuns.upper_bound(first);
  if (next != mRuns.begin() && std::prev(next)->second >= first) --next;
  while (next != mRuns.end() && next->first <= end) {
    first = std::min(first, next->first);
    end = std::max(end, next->second);
    next = mRuns.erase(next);
  }
  mRuns.emplace_hint(next, first, end);
}

void RowRanges::AddAll() {
  mAll = true;
  mRuns.clear();
}

}  // namespace qor
