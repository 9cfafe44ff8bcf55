/*
 * Clones a store as a plain ManualStore, even when called on a PixelStore.
 */
#include "src/dataworld/ManualStore.h"

namespace qor {

std::shared_ptr<DataStore> ManualStore::Clone(uint32_t columnId, StoreCollection& dataSet) const {
  return std::make_shared<ManualStore>(*this, columnId, dataSet);
}

}  // namespace qor
