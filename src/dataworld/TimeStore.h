#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "src/dataworld/DataStore.h"
#include "src/host/DisplayFormat.h"
#include "src/platform/Mutex.h"

namespace qor {

// The column that gives each row its time, in ascending order.
class TimeStore : public DataStoreT<double> {
 public:
  // What became of a time that was to be stored.
  enum class Added { kInserted, kExists, kFailed };

  using DataStoreT<double>::DataStoreT;

  // Such as "min"; empty for a unit that there isn't.
  static std::string UnitName(QorUdmTimeUnit unit);
  // How many of them make a second; nothing for what is no unit of time.
  static std::optional<double> PerSecond(std::string_view unit);

  // The unit that the column shows; the document's where that is no unit of time.
  QorUdmTimeUnit GetTimeUnit() const;
  // The column's precision in another unit, with the decimals that tell the same times apart there:
  // 0.1 s is 0.002 min.
  Precision PrecisionIn(std::string_view unit) const;
  // Whether this would only be another name for it, such as "sec".
  bool IsNameOfUnit(const std::string& label) const;
  // Seconds in that unit.
  double ScaleTime(double seconds) const;
  // Once there are times, in whichever data set, later runs keep to their unit. True when it
  // has changed.
  bool SetUnitIfEmpty(QorUdmTimeUnit unit);

  // Finds a row with this time, in the stored unit. `row` is written only on success.
  virtual bool FindTime(double time, int& row) const;
  bool FindTime(double time, int& row, const std::function<double(double)>& transform) const;

  // Puts a time where the order wants it. False when it is there already or can't be stored; `row`
  // is then the row that has it, or 0.
  virtual bool AddTime(double seconds, int& row);

  // The same, telling an existing time from a failure. Looking and inserting are one step, so two
  // threads never store one time twice. With `quiet` the caller tells the column's observers.
  virtual Added StoreTime(double seconds, int& row, bool quiet);

  uint32_t AddValue(double seconds) override;
  using DataStoreT<double>::AddValue;

  bool SetValue(int row, const pp::Var& value, bool quiet) override;
  bool InsertValue(int row, double value, bool quiet) override;
  bool InsertValues(const std::vector<double>& values, uint32_t firstRow) override;

  // Times that arrive keep to the present unit until TransformValues has converted the cells,
  // whatever unit the group takes meanwhile.
  void HoldUnit() EXCLUDES(mTimeMutex);
  bool TransformValues(const std::shared_ptr<const Conversion>& from,
                       const std::shared_ptr<const Conversion>& to) override EXCLUDES(mTimeMutex);

  // Shows as many decimal places as the sampling interval (in the stored unit) needs.
  void SetPrecisionFromDelta(double delta);

  std::shared_ptr<DataStore> Clone(uint32_t columnId, StoreCollection& dataSet) const override;

  // ---- offered, but not called here

  // AddTime for a time in the stored unit.
  bool InsertTime(double time, int& row);

 private:
  // Where a time is, or where it belongs.
  struct Place {
    int row;
    bool exists;
  };

  bool IsReady(const char* operation) const;
  enum class Scale { kStored, kSeconds };
  Added Insert(double time, Scale scale, int& row, bool quiet) EXCLUDES(mTimeMutex);
  Place Locate(double time) const REQUIRES(mTimeMutex);
  Place Search(double time, int count) const REQUIRES(mTimeMutex);
  Place Scan(double time, int count, const std::function<double(double)>& transform) const;
  bool IsAscending() const REQUIRES(mTimeMutex);
  void ForgetOrder() EXCLUDES(mTimeMutex);

  // Held while a time is converted and put in its place, so that the cells never mix units.
  mutable Mutex mTimeMutex;
  std::optional<QorUdmTimeUnit> mHeldUnit GUARDED_BY(mTimeMutex);
  mutable int mLastRow GUARDED_BY(mTimeMutex) = 0;  // where the last time was found or put
  // Whether the cells are in ascending order with none empty, as far as that is known.
  enum class Order { kUnknown, kAscending, kMixed };
  mutable Order mOrder GUARDED_BY(mTimeMutex) = Order::kUnknown;
};

}  // namespace qor
