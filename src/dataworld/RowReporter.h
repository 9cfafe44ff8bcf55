#pragma once

#include <memory>

namespace qor {

class DataStore;

// Tells the client which rows changed. The data model reports every changed row of every column
// here, from any thread and with none of its locks held.
class RowReporter {
 public:
  // Rows `row` to row + count - 1 of the column changed. Row -1 with count 0: all of it did.
  virtual void UpdateDataForColumn(std::shared_ptr<DataStore> store, int row, unsigned count) = 0;

  virtual void UpdateDataSetRowAdded(unsigned dataSetId, int row, int count) = 0;

  // Sends what waits now rather than at the next round.
  virtual void FlushDirtyRows() = 0;

  virtual void UnitChangedFinishedForColumn(int columnId) = 0;

 protected:
  ~RowReporter() = default;
};

}  // namespace qor
