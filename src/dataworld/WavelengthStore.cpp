/*
 * Keeps a column of wavelengths, either inserted one by one in ascending order without duplicates
 * or written whole as given. Both ways refuse to work before the document exists.
 */
#include "src/dataworld/WavelengthStore.h"

#include <cmath>

#include "src/host/Logger.h"

namespace qor {
namespace {

constexpr double kSameWavelength = 1e-9;

}  // namespace

bool WavelengthStore::AddWavelength(double wavelength, int& row) {
  row = 0;
  if (!GetDocumentId()) {
    Log("%s, %d: Document not yet set up", __func__, __LINE__);
    return false;
  }
  std::vector<double> stored(GetCount());
  ReadValues(0, stored, false);
  // Empty cells compare as neither equal nor smaller, so the search passes over them.
  for (size_t i = stored.size(); i-- > 0;) {
    if (std::abs(stored[i] - wavelength) < kSameWavelength) {
      row = static_cast<int>(i);
      return false;
    }
    if (wavelength > stored[i]) {
      row = static_cast<int>(i + 1);
      break;
    }
  }
  return InsertValue(row, wavelength, false);
}

bool WavelengthStore::SetWavelengths(const double* wavelengths, uint32_t count) {
  if (!GetDocumentId()) {
    Log("%s, %d: Document not yet set up", __func__, __LINE__);
    return false;
  }
  // Neither sorts nor looks for duplicates, so the caller answers for the order that AddWavelength
  // relies on.
  return Cells().Write(0, {wavelengths, count}, false);
}

uint32_t WavelengthStore::AddValue(double wavelength) {
  int row = 0;
  // The result is dropped because the row is right for a new and for an existing wavelength.
  AddWavelength(wavelength, row);
  return static_cast<uint32_t>(row);
}

std::shared_ptr<DataStore> WavelengthStore::Clone(uint32_t columnId,
                                                  StoreCollection& dataSet) const {
  return std::make_shared<WavelengthStore>(*this, columnId, dataSet);
}

}  // namespace qor
