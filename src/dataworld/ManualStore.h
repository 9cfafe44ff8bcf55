#pragma once

#include "src/dataworld/DataStore.h"

namespace qor {

// Values that somebody typed, or that the system writes by itself.
class ManualStore : public DataStoreT<double> {
 public:
  using DataStoreT<double>::DataStoreT;

  std::shared_ptr<DataStore> Clone(uint32_t columnId, StoreCollection& dataSet) const override;
};

}  // namespace qor
