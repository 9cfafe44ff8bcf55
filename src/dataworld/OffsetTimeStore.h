#pragma once

#include <atomic>

#include "src/dataworld/TimeStore.h"

namespace qor {

// The times of a video's frames: stored as they come, shown from 0 on and scaled by the playback
// multiplier.
class OffsetTimeStore : public TimeStore {
 public:
  OffsetTimeStore(StoreCollection& dataSet, uint32_t columnId, const _QorUdmDatacolumnInfo& info,
                  uint32_t siblingColumnId, bool before);
  OffsetTimeStore(const OffsetTimeStore& other, uint32_t columnId, StoreCollection& dataSet);

  // The first stored time is shown as 0 from now on; while its cell is empty, 0 is.
  void ResetOffset();
  double GetOffset() const { return mOffset; }

  // True when that changes the multiplier; NaN and 0 are refused.
  bool SetMultiplier(double multiplier);

  // What is shown for a stored time.
  double ModifyTime(double stored) const { return (stored - mOffset) * mMultiplier; }

  double _GetNth(int row) const override;
  double _GetNthUnmodified(int row) const { return DataStoreT<double>::_GetNth(row); }
  void ReadValues(uint32_t first, std::span<double> values, bool skipStruck) const override;
  void ToShown(uint32_t first, std::span<double> values) const override;

  // Always true, also for an empty cell.
  bool GetValue(int row, double& value) const override;

  // Another first time moves all that are shown.
  bool SetValue(int row, const pp::Var& value, bool quiet) override;
  bool InsertValue(int row, double value, bool quiet) override;
  bool InsertValues(const std::vector<double>& values, uint32_t firstRow) override;
  Added StoreTime(double seconds, int& row, bool quiet) override;
  bool Remove(int row, bool quiet) override;
  bool TransformValues(const std::shared_ptr<const Conversion>& from,
                       const std::shared_ptr<const Conversion>& to) override;

  // Translates a shown time into the stored one (`toStored`) or back; false when no row has it.
  bool ConvertVideoTime(bool toStored, double time, double& result) const;

  std::shared_ptr<DataStore> Clone(uint32_t columnId, StoreCollection& dataSet) const override;

  // ---- offered, but not called here

  void SetOffset(double offset) { mOffset = offset; }

 private:
  std::atomic<double> mOffset{0.0};
  std::atomic<double> mMultiplier{1.0};
};

}  // namespace qor
