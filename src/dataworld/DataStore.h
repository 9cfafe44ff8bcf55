#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "document/qor_udm_cells.h"
#include "document/qor_udm_data.h"
#include "src/host/Var.h"
#include "src/platform/WeakList.h"

namespace qor {

class Conversion;
class DataGroup;
class DataStore;
class StoreCollection;

class DataStoreDelegate {
 public:
  virtual void OnLiveReadoutChanged(const DataStore& store) = 0;
  virtual ~DataStoreDelegate() = default;
};

// The handle of one column of one data set. The cells live in the document; a store keeps what
// belongs to the column besides them: its identity, its group and its live value.
//
// A data set makes its stores and others share them. Cells, the live value and the data set may be
// used from any thread; everything else belongs to the experiment's loop.
class DataStore : public std::enable_shared_from_this<DataStore> {
 public:
  // For a column that the document has. The store joins the column's group or makes it, beside the
  // group of the sibling column.
  DataStore(StoreCollection& dataSet, uint32_t columnId, const _QorUdmDatacolumnInfo& info,
            uint32_t siblingColumnId, bool before);

  // For a new column of the other store's group. The live value and the observers stay behind.
  DataStore(const DataStore& other, uint32_t columnId, StoreCollection& dataSet);

  virtual ~DataStore();
  DataStore(const DataStore&) = delete;
  DataStore& operator=(const DataStore&) = delete;

  uint32_t GetColumnId() const { return mColumnId; }
  uint32_t GetDocumentId() const { return mDocumentId; }
  // The data set that the column was made for, also when it has been removed from there. Null once
  // the data set itself is gone.
  std::shared_ptr<StoreCollection> GetDataSet() const { return mDataSet.lock(); }
  const std::shared_ptr<DataGroup>& GetGroup() const { return mGroup; }  // may be null
  uint32_t GetGroupId() const;                                           // 0 without a group

  // The tracked video object that the column belongs to; 0 for other columns.
  uint32_t GetVertexId() const { return mVertexId; }

  // The ids under which the client asked for the column; 0 unless it did.
  uint32_t GetForeignId() const { return mForeignId; }
  uint32_t GetForeignGroupId() const { return mForeignGroupId; }
  void SetForeignIds(uint32_t columnId, uint32_t groupId);

  // A frozen column keeps its cells through the next collection.
  bool IsFrozen() const { return mFrozen; }
  void SetFrozen(bool frozen) { mFrozen = frozen; }

  virtual uint32_t GetCount() const { return 0; }

  // Forgets what the store knows about its cells, not the cells.
  virtual void Clear() {}

  // False when the cell holds no number; `value` is NaN then.
  virtual bool GetValue(int row, double& value) const = 0;

  // `quiet` writes raise no column-updated event. Numbers, and undefined or null for an empty cell;
  // text columns take texts.
  virtual bool SetValue(int row, const pp::Var& value, bool quiet) = 0;

  // Whether this kind of column has such a row at all; says in the log why not.
  virtual bool CanHold(uint32_t /*row*/) const { return true; }

  // Whether a row may be written by naming it, in a column of that many cells: an absurd row must
  // not fill the memory.
  static bool CanReach(int row, uint32_t cells) {
    return row >= 0 && static_cast<uint64_t>(row) <= uint64_t{cells} + kQorUdmMaxRowsPastEnd;
  }
  // The same for all (row, value) pairs of a request, from the present end. Values that follow the
  // end without a gap are really there, and not limited.
  template <class Value>
  bool CanReach(const std::vector<std::pair<int, Value>>& values) const {
    const uint32_t cells = GetCount();
    int64_t end = cells;
    for (const auto& [row, value] : values) {
      if (row == end) {
        ++end;
      } else if (!CanReach(row, cells)) {
        return false;
      }
      if (!CanHold(static_cast<uint32_t>(row))) return false;
    }
    return true;
  }

  // Moves the later cells down.
  virtual bool InsertValue(int row, double value, bool quiet) = 0;

  // The live value, shown in meters while collecting; observers hear of it before this returns.
  virtual void SetLatest(double value) = 0;
  virtual bool GetLatest(double& value) const = 0;

  // Appends a cell, or puts it where the column's order wants it, and returns its row.
  virtual uint32_t AddValue(double value) = 0;
  virtual uint32_t AddValue(const pp::Var& value) = 0;

  virtual bool IsCellStruck(int /*row*/) const { return false; }
  virtual double _GetNth(int /*row*/) const { return 0.0; }

  // Reads `values.size()` cells from `first` on, as _GetNth does; struck cells are NaN when
  // `skipStruck` is set, and so is what lies past the end. One lock for the whole run.
  virtual void ReadValues(uint32_t first, std::span<double> values, bool skipStruck) const = 0;

  // Turns a run of stored numbers, which begins at row `first`, into those that the column shows.
  virtual void ToShown(uint32_t /*first*/, std::span<double> /*values*/) const {}

  virtual std::shared_ptr<DataStore> Clone(uint32_t columnId, StoreCollection& dataSet) const = 0;

  // Changes the unit of the whole group.
  virtual void SetUnit(const std::string& unit, bool force);

  // Removes one cell; the later ones move up.
  virtual bool Remove(int row, bool quiet);

  // Reserves room for `count` cells in all, or for `count` more than there are.
  bool Preallocate(uint32_t count, bool add);
  uint32_t GetPreallocated() const { return mPreallocated; }

  // Converts every stored number from one unit to another. Null stands for the base unit.
  virtual bool TransformValues(const std::shared_ptr<const Conversion>& from,
                               const std::shared_ptr<const Conversion>& to);

  // Writes a run of cells without an event.
  virtual bool InsertValues(const std::vector<double>& values, uint32_t firstRow);

  // Tells the observers again about the live value.
  void OnLiveReadoutChanged() const;

  // Reports changed cells to the document's observers, for writers that had to be quiet.
  void SignalUpdated() const;

  WeakList<DataStoreDelegate>& GetDelegates() { return mDelegates; }

  // ---- offered, but not called here

  // Seconds since 1970 of the last write; 0 for an unknown column.
  uint64_t GetModificationTime() const;

 protected:
  // The document's column; its calls take care of locking.
  udm::PinnedColumn& Cells() const { return mCells; }

 private:
  void JoinGroup(StoreCollection& dataSet, const _QorUdmDatacolumnInfo& info,
                 uint32_t siblingColumnId, bool before);

  const std::weak_ptr<StoreCollection> mDataSet;
  const uint32_t mColumnId;
  const uint32_t mDocumentId;
  const uint32_t mVertexId;
  std::shared_ptr<DataGroup> mGroup;
  mutable udm::PinnedColumn mCells;
  uint32_t mForeignId = 0;
  uint32_t mForeignGroupId = 0;
  std::atomic<uint32_t> mPreallocated{0};
  std::atomic<bool> mFrozen{false};
  WeakList<DataStoreDelegate> mDelegates;
};

// The base of every kind of column: cells of type T over the document.
template <class T>
class DataStoreT;

template <>
class DataStoreT<double> : public DataStore {
 public:
  using DataStore::DataStore;

  uint32_t GetCount() const override;
  bool GetValue(int row, double& value) const override;
  bool SetValue(int row, const pp::Var& value, bool quiet) override;
  bool InsertValue(int row, double value, bool quiet) override;
  void SetLatest(double value) override;
  bool GetLatest(double& value) const override;
  uint32_t AddValue(double value) override;
  uint32_t AddValue(const pp::Var& value) override;
  bool IsCellStruck(int row) const override;
  double _GetNth(int row) const override;
  void ReadValues(uint32_t first, std::span<double> values, bool skipStruck) const override;

 private:
  std::atomic<double> mLatest{0.0};
  std::atomic<bool> mHasLatest{false};
};

// Whether a column of the store's group has a value, in whichever data set: removing the store
// would take all of them along. False for null.
bool GroupHasData(const std::shared_ptr<DataStore>& store);

}  // namespace qor

// The document's column transform calls this with a pair of conversions, source then target.
double convertUdmData(void* conversions, double value);
