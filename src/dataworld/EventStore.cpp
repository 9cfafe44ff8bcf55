/*
 * Makes clones requested through the DataStore base come out as EventStore objects.
 */
#include "src/dataworld/EventStore.h"

namespace qor {

std::shared_ptr<DataStore> EventStore::Clone(uint32_t columnId, StoreCollection& dataSet) const {
  return std::make_shared<EventStore>(*this, columnId, dataSet);
}

}  // namespace qor
