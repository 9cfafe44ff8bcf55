#pragma once

#include "src/dataworld/DataStore.h"

namespace qor {

// The wavelength axis of a spectrum.
class WavelengthStore : public DataStoreT<double> {
 public:
  using DataStoreT<double>::DataStoreT;

  // Puts one wavelength where the ascending order wants it. False when it is there already; `row`
  // is its row either way.
  bool AddWavelength(double wavelength, int& row);

  // Writes the whole axis in the order given.
  bool SetWavelengths(const double* wavelengths, uint32_t count);

  uint32_t AddValue(double wavelength) override;
  using DataStoreT<double>::AddValue;

  std::shared_ptr<DataStore> Clone(uint32_t columnId, StoreCollection& dataSet) const override;
};

}  // namespace qor
