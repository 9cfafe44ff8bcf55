/*
 * Leaves the frame times as stored and works out the shown ones at each read, as (stored - offset)
 * * multiplier. Changes go through TimeStore first; then the offset is taken anew from row 0, so
 * the first time shows as 0 again. Offset and multiplier are two separate atomics that all reads
 * share.
 */
#include "src/dataworld/OffsetTimeStore.h"

#include <cmath>

namespace qor {
namespace {

constexpr double kNoMultiplier = 1e-9;  // a difference that is none

}  // namespace

OffsetTimeStore::OffsetTimeStore(StoreCollection& dataSet, uint32_t columnId,
                                 const _QorUdmDatacolumnInfo& info, uint32_t siblingColumnId,
                                 bool before)
    : TimeStore(dataSet, columnId, info, siblingColumnId, before) {
  ResetOffset();
}

OffsetTimeStore::OffsetTimeStore(const OffsetTimeStore& other, uint32_t columnId,
                                 StoreCollection& dataSet)
    : TimeStore(other, columnId, dataSet), mOffset(other.mOffset.load()) {}

void OffsetTimeStore::ResetOffset() {
  // Reads the stored value, since _GetNth() would subtract the old offset. Stored times 2.5 and
  // 3.0 with a multiplier of 2 show as 0 and 1.0.
  const double first = GetCount() ? _GetNthUnmodified(0) : 0.0;
  // A NaN offset would turn every shown time into NaN.
  mOffset = std::isnan(first) ? 0.0 : first;
}

bool OffsetTimeStore::SetMultiplier(double multiplier) {
  if (!(std::abs(multiplier) >= kNoMultiplier)) return false;  // also NaN
  // exchange() stores the new value and returns the old one in a single step. Going from 1 to 2
  // gives true, setting 2 again gives false.
  return std::abs(mMultiplier.exchange(multiplier) - multiplier) >= kNoMultiplier;
}

double OffsetTimeStore::_GetNth(int row) const {
  return ModifyTime(_GetNthUnmodified(row));
}

void OffsetTimeStore::ReadValues(uint32_t first, std::span<double> values, bool skipStruck) const {
  TimeStore::ReadValues(first, values, skipStruck);
  ToShown(first, values);
}

// The row does not matter, as the same formula holds for all of them; empty cells stay NaN.
void OffsetTimeStore::ToShown(uint32_t /*first*/, std::span<double> values) const {
  for (double& value : values) value = ModifyTime(value);
}

bool OffsetTimeStore::GetValue(int row, double& value) const {
  value = _GetNth(row);
  return true;
}

bool OffsetTimeStore::SetValue(int row, const pp::Var& value, bool quiet) {
  const bool done = TimeStore::SetValue(row, value, quiet);
  // Must follow the write, because it reads row 0.
  ResetOffset();
  return done;
}

bool OffsetTimeStore::InsertValue(int row, double value, bool quiet) {
  const bool done = TimeStore::InsertValue(row, value, quiet);
  ResetOffset();
  return done;
}

bool OffsetTimeStore::InsertValues(const std::vector<double>& values, uint32_t firstRow) {
  const bool done = TimeStore::InsertValues(values, firstRow);
  ResetOffset();
  return done;
}

TimeStore::Added OffsetTimeStore::StoreTime(double seconds, int& row, bool quiet) {
  const Added added = TimeStore::StoreTime(seconds, row, quiet);
  // Any other outcome leaves the offset as it is.
  if (added == Added::kInserted) ResetOffset();
  return added;
}

bool OffsetTimeStore::Remove(int row, bool quiet) {
  const bool removed = TimeStore::Remove(row, quiet);
  // If stored times 2, 3, 5 lose the 2, the rest shows as 0 and 2 instead of 1 and 3 (multiplier
  // 1).
  ResetOffset();
  return removed;
}

bool OffsetTimeStore::TransformValues(const std::shared_ptr<const Conversion>& from,
                                      const std::shared_ptr<const Conversion>& to) {
  const bool done = TimeStore::TransformValues(from, to);
  // The offset is in the unit of the stored times, so it has to be taken again after a conversion.
  ResetOffset();
  return done;
}

// Looks for a row with the given time and returns that row's own value in the other form. When no
// row is found, `result` is left untouched.
bool OffsetTimeStore::ConvertVideoTime(bool toStored, double time, double& result) const {
  int row = 0;
  if (toStored) {
    // The search compares shown times here, hence the conversion of each stored one.
    if (!FindTime(time, row, [this](double stored) { return ModifyTime(stored); })) return false;
    result = _GetNthUnmodified(row);
  } else {
    if (!FindTime(time, row)) return false;
    result = _GetNth(row);
  }
  return true;
}

std::shared_ptr<DataStore> OffsetTimeStore::Clone(uint32_t columnId,
                                                  StoreCollection& dataSet) const {
  return std::make_shared<OffsetTimeStore>(*this, columnId, dataSet);
}

}  // namespace qor
