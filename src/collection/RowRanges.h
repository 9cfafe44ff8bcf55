#pragma once

#include <cstdint>
#include <map>

namespace qor {

// A set of rows of one column, kept as runs that neither overlap nor touch: a burst of changes
// becomes a few runs, however it is ordered.
class RowRanges {
 public:
  // From the first row of a run to the row after its last.
  using Runs = std::map<int64_t, int64_t>;

  void Add(int firstRow, unsigned count);

  // The whole column, whatever rows it has when they are read. No single run matters any more.
  void AddAll();

  bool IsAll() const { return mAll; }
  const Runs& GetRuns() const { return mRuns; }

 private:
  Runs mRuns;
  bool mAll = false;
};

}  // namespace qor
