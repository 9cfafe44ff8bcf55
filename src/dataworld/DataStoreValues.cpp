/*
 * Lets an expression read and write a document's column through its store. A single read is a run
 * of one cell, so both kinds of reading treat struck cells alike.
 */
#include "src/dataworld/DataStoreValues.h"

#include <algorithm>
#include <limits>

#include "src/dataworld/CalcStore.h"

namespace qor::Evaluation {

DataStoreValues::DataStoreValues(std::shared_ptr<DataStore> store) : mStore(std::move(store)) {
  const auto* calculated = dynamic_cast<const CalcStore*>(mStore.get());
  const auto equation = calculated ? calculated->GetEquation() : nullptr;
  // Stays true for a store that isn't calculated or has no equation, as both leave `equation`
  // null.
  mSkipsStruck = !equation || !equation->ZeroCellOnly();
}

size_t DataStoreValues::size() const {
  return mStore->GetCount();
}

void DataStoreValues::push(double value) {
  mStore->AddValue(value);
}

void DataStoreValues::clear() {
  mStore->Clear();
}

double DataStoreValues::operator[](size_t index) const {
  double value = kNan;
  Read(index, {&value, 1});
  return value;
}

void DataStoreValues::Read(size_t first, std::span<double> out) const {
  // A larger index would wrap in the cast and read a real row.
  if (first <= std::numeric_limits<uint32_t>::max()) {
    mStore->ReadValues(static_cast<uint32_t>(first), out, mSkipsStruck);
  } else {
    std::ranges::fill(out, kNan);
  }
}

}  // namespace qor::Evaluation
