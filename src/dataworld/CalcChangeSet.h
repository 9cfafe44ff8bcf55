#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "src/dataworld/StoreChanges.h"

namespace qor {

class CalcStore;
class StoreCollection;

// The calculated columns of one data set that wait to be recomputed, each with its rows, together
// with the changes of the ordinary columns that caused them.
//
// The data set fills one while columns change and hands it over to the data-collection loop, which
// then is its only user: there is no lock in here.
class CalcChangeSet : public std::enable_shared_from_this<CalcChangeSet> {
 public:
  // Columns that need each other's values: none of them can be computed first.
  class circular_dependency : public std::runtime_error {
   public:
    circular_dependency(uint32_t first, uint32_t second, const std::string& message)
        : std::runtime_error(message), mColumnIds{first, second} {}
    circular_dependency(std::vector<uint32_t> columnIds, const std::string& message)
        : std::runtime_error(message), mColumnIds(std::move(columnIds)) {}

    const std::vector<uint32_t>& ColumnIds() const { return mColumnIds; }

   private:
    std::vector<uint32_t> mColumnIds;
  };

  // The caller keeps the data world alive for as long as Update may run.
  explicit CalcChangeSet(std::shared_ptr<StoreCollection> dataSet);

  // Merges changes into those already held for the same column.
  CalcChangeSet& operator+=(const StoreChanges& changes);
  CalcChangeSet& operator+=(const CalcChangeSet& other);

  // The entry of a calculated column, made empty when there was none.
  StoreChanges& GetCellChanges(const std::shared_ptr<CalcStore>& store);

  const std::map<uint32_t, StoreChanges>& GetChanges() const { return mChanges; }
  bool IsEmpty() const { return mChanges.empty(); }

  // Rows first to last of a column changed; the same as merging changes with this one block.
  void AddRows(const std::shared_ptr<DataStore>& store, uint64_t first, uint64_t last);

  // The column's changes are final: columns that wait for the end of a collection follow them, too.
  void SetFinal(uint32_t columnId) { mFinal.insert(columnId); }
  bool IsFinal(uint32_t columnId) const { return mFinal.contains(columnId); }

  // Once the column is computed, its first cell becomes its live value.
  void SetLatestAfterUpdate(uint32_t columnId) { mLatest.insert(columnId); }

  // The calculated columns in an order that computes each after those that feed it. Throws
  // circular_dependency, after one line in the log, when there is no such order.
  std::vector<uint32_t> Sort() const;

  // Computes every calculated column, in order, and reports the rows. Which rows those are follows
  // from what its triggers changed, besides the rows that the set names. One that reads data sets
  // is computed even without rows. A column that fails, or that belongs to a cycle, is emptied,
  // with an error in the log, and the others are computed. Afterwards the set holds the rows that
  // did change. Throws nothing.
  void Update();

  // Writes the set in evaluation order to the log, at debug level. Throws nothing.
  void Log() const;

  // ---- offered, but not called here

  // Whether there are rows to recompute for `store`.
  bool HasCellChangesForStore(const std::shared_ptr<CalcStore>& store) const;

 private:
  // Sorts; instead of failing it puts the columns of cycles first, and into `cycles`.
  std::vector<uint32_t> SortWithCycles(std::vector<uint32_t>& cycles) const;
  std::vector<uint32_t> FindCycles() const;

  void AddReachedRows(StoreChanges& changes, const CalcStore& store) const;
  bool ReadsItself(const CalcStore& store) const;
  void UpdateColumn(StoreChanges& changes, const std::shared_ptr<CalcStore>& store, bool isInCycle);

  std::map<uint32_t, StoreChanges> mChanges;
  std::set<uint32_t> mFinal;
  std::set<uint32_t> mLatest;
  std::shared_ptr<StoreCollection> mDataSet;
};

}  // namespace qor
