#pragma once

#include "src/dataworld/DataStore.h"

namespace qor {

// What the user entered for each point of a collection with events.
class EventStore : public DataStoreT<double> {
 public:
  using DataStoreT<double>::DataStoreT;

  std::shared_ptr<DataStore> Clone(uint32_t columnId, StoreCollection& dataSet) const override;
};

}  // namespace qor
