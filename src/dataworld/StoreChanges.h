#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "src/calc/CalcCellChanges.h"

namespace qor {

class DataStore;

// The changed rows of one store, with the stores whose changes caused them. Copies share the
// stores.
class StoreChanges : public CalcCellChanges {
 public:
  explicit StoreChanges(std::shared_ptr<DataStore> store) : mStore(std::move(store)) {}

  const std::shared_ptr<DataStore>& GetStore() const { return mStore; }

  // By column id.
  const std::map<uint32_t, std::shared_ptr<DataStore>>& GetTriggerStores() const {
    return mTriggerStores;
  }
  void AddTriggerStore(std::shared_ptr<DataStore> store);

  // Joins the blocks and trigger stores of changes to the same column; changes of another column
  // are refused with a warning.
  StoreChanges& operator+=(const StoreChanges& other);

  // Writes the rows and trigger columns to the log, at debug level.
  void Log() const;

 private:
  std::shared_ptr<DataStore> mStore;
  std::map<uint32_t, std::shared_ptr<DataStore>> mTriggerStores;
};

}  // namespace qor
