/*
 * Keeps a column of times free of duplicates and finds the row of a time. Adding and finding both
 * go through Locate, which tries the row used last, then a binary search if the cells are known to
 * be sorted, and otherwise a scan from the end. mTimeMutex guards the remembered row, the known
 * order and the held unit; writes that bypass Locate must make the order unknown again. When the
 * unit changes, HoldUnit comes first and TransformValues ends the hold.
 */
#include "src/dataworld/TimeStore.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <string_view>

#include "src/dataworld/DataGroup.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace qor {
namespace {

// Two times that are closer are the same; beyond 1, as a part of the time. One device multiplies
// the number of a sample by the period, another counts microseconds.
constexpr double kSameTime = 100 * std::numeric_limits<double>::epsilon();

// In the order of QorUdmTimeUnit.
constexpr struct Unit {
  std::string_view name;
  // A factor for seconds: 90 s times 1/60 is 1.5 min.
  double perSecond;
  int32_t moreDecimals;  // than seconds, to tell the same times apart
} kUnits[] = {{"ms", 1000.0, -3}, {"s", 1.0, 0}, {"min", 1.0 / 60.0, 2}, {"h", 1.0 / 3600.0, 4}};

// The tolerance grows with the second time: about 2.2e-14 up to 1, and about 2.2e-11 at 1000. NaN
// is the same as nothing, not even NaN.
bool IsSame(double a, double b) {
  return std::abs(a - b) < kSameTime * std::max(1.0, std::abs(b));
}

double InUnit(double seconds, QorUdmTimeUnit unit) {
  if (unit < std::size(kUnits)) return seconds * kUnits[unit].perSecond;
  Log("Unhandled Units");
  return seconds;
}

}  // namespace

std::string TimeStore::UnitName(QorUdmTimeUnit unit) {
  return unit < std::size(kUnits) ? std::string(kUnits[unit].name) : "";
}

std::optional<double> TimeStore::PerSecond(std::string_view unit) {
  const auto* found = std::ranges::find(kUnits, unit, &Unit::name);
  return found != std::end(kUnits) ? std::optional(found->perSecond) : std::nullopt;
}

// From "s" with 1 decimal to "min", more is 2 - 0 and gives 3 decimals. From "min" with 3 to "ms",
// it is -3 - 2, and the sum of -2 is raised to 0. Significant figures, scientific and automatic
// formats pass unchanged. The column must have a group.
Precision TimeStore::PrecisionIn(std::string_view unit) const {
  const auto moreDecimals = [](std::string_view name) {
    const auto* found = std::ranges::find(kUnits, name, &Unit::name);
    return found != std::end(kUnits) ? found->moreDecimals : 0;
  };
  Precision precision = GetGroup()->GetParams()->precision;
  if (precision.useSigFigs || precision.useSciNotation || precision.automatic) return precision;
  const int more = moreDecimals(unit) - moreDecimals(UnitName(GetTimeUnit()));
  // The leading 0.0 makes the sum a double, so that a huge precision can't overflow an int before
  // the cast limits it.
  precision.precision = SaturateCast<int32_t>(std::max(0.0, 0.0 + precision.precision + more));
  return precision;
}

QorUdmTimeUnit TimeStore::GetTimeUnit() const {
  if (const auto& group = GetGroup()) {
    const auto* own = std::ranges::find(kUnits, group->GetParams()->units, &Unit::name);
    // The index serves as the enum value, which is why the table has to keep the enum's order.
    if (own != std::end(kUnits)) return static_cast<QorUdmTimeUnit>(own - kUnits);
  }
  return qor_udm_mbl_brain_get_time_unit(GetDocumentId());
}

// False for a label that is itself in the table, and for a column that shows another unit than the
// document's.
bool TimeStore::IsNameOfUnit(const std::string& label) const {
  return !PerSecond(label) && GetTimeUnit() == qor_udm_mbl_brain_get_time_unit(GetDocumentId());
}

double TimeStore::ScaleTime(double seconds) const {
  return IsReady("ScaleTime") ? InUnit(seconds, GetTimeUnit()) : 0.0;
}

// Has to run before the group takes its new unit, since it records what GetTimeUnit says now.
void TimeStore::HoldUnit() {
  const QorUdmTimeUnit unit = GetTimeUnit();
  MutexLock lock(mTimeMutex);
  mHeldUnit = unit;
}

bool TimeStore::TransformValues(const std::shared_ptr<const Conversion>& from,
                                const std::shared_ptr<const Conversion>& to) {
  // Ending the hold and converting the cells under one lock means that Insert meets either the old
  // unit with old cells or the new unit with new ones.
  MutexLock lock(mTimeMutex);
  mHeldUnit.reset();
  return DataStoreT<double>::TransformValues(from, to);
}

// Changes nothing without a group, for an unknown unit, for the unit already set, or once the
// group has data.
bool TimeStore::SetUnitIfEmpty(QorUdmTimeUnit unit) {
  const auto& group = GetGroup();
  const std::string name = UnitName(unit);
  if (!group || name.empty() || group->GetParams()->units == name ||
      qor_udm_datacolumn_group_has_data(GetDocumentId(), GetGroupId()))
    return false;
  group->SetUnit(name, false, false);
  return true;
}

bool TimeStore::IsReady(const char* operation) const {
  if (!GetDocumentId()) {
    Log("%s, %d: Document not yet set up", operation, __LINE__);
    return false;
  }
  if (!GetColumnId()) {
    Log("%s, %d: Failed to locate column", operation, __LINE__);
    return false;
  }
  return true;
}

bool TimeStore::FindTime(double time, int& row) const {
  if (!IsReady("FindTime")) return false;
  MutexLock lock(mTimeMutex);
  const Place place = Locate(time);
  if (place.exists) row = mLastRow = place.row;
  return place.exists;
}

// Scans, because the known order is that of the stored cells and not of the transformed ones. The
// transform must keep later times later, as the scan stops at the first earlier cell. The
// remembered row is left alone.
bool TimeStore::FindTime(double time, int& row,
                         const std::function<double(double)>& transform) const {
  if (!IsReady("FindTime")) return false;
  MutexLock lock(mTimeMutex);
  const Place place = Scan(time, static_cast<int>(GetCount()), transform);
  if (place.exists) row = place.row;
  return place.exists;
}

TimeStore::Place TimeStore::Locate(double time) const {
  const int count = static_cast<int>(GetCount());
  if (!count) return {0, false};

  // Samples come in order, and several sensors share one time: look where the last one was.
  const int near = std::min(mLastRow, count - 1);
  std::array<double, 2> cells;
  DataStoreT<double>::ReadValues(static_cast<uint32_t>(near), cells, false);
  if (IsSame(cells[0], time)) return {near, true};
  // In the last row there is no second cell to read, and this flag keeps cells[1] from being used.
  const bool atEnd = near + 1 == count;
  // The usual case while sampling: a time later than the last cell is appended without a search.
  if (atEnd && cells[0] < time) return {count, false};
  if (!atEnd && IsSame(cells[1], time)) return {near + 1, true};

  return IsAscending() ? Search(time, count) : Scan(time, count, {});
}

// Needs ascending cells with none empty. For time 3 in {1, 2, 4}, the middle cell 2 moves first to
// row 2, then 4 moves last to 2, and the time belongs at row 2.
TimeStore::Place TimeStore::Search(double time, int count) const {
  int first = 0;
  for (int last = count; first < last;) {
    const int middle = first + (last - first) / 2;
    const double cell = DataStoreT<double>::_GetNth(middle);
    if (IsSame(cell, time)) return {middle, true};
    if (cell < time) {
      first = middle + 1;
    } else {
      last = middle;
    }
  }
  return {first, false};
}

// Goes backwards in runs, so 600 rows are read as 344 to 599, 88 to 343 and 0 to 87. A new time
// goes right behind the last earlier cell. Without one it goes before the first row that has a
// time: in {empty, 5, empty}, time 3 belongs at row 1. If all cells are empty, it goes to the end.
TimeStore::Place TimeStore::Scan(double time, int count,
                                 const std::function<double(double)>& transform) const {
  constexpr int kRun = 256;
  std::array<double, kRun> cells;
  int earliest = count;  // of the rows with a time that were seen
  for (int end = count; end > 0; end -= kRun) {
    const int first = std::max(0, end - kRun);
    const std::span<double> run(cells.data(), static_cast<size_t>(end - first));
    DataStoreT<double>::ReadValues(static_cast<uint32_t>(first), run, false);
    for (int row = end - 1; row >= first; --row) {
      double cell = run[static_cast<size_t>(row - first)];
      if (transform) cell = transform(cell);
      // An empty cell is neither the same nor earlier.
      if (IsSame(cell, time)) return {row, true};
      if (cell < time) return {row + 1, false};
      if (!std::isnan(cell)) earliest = row;
    }
  }
  return {earliest, false};
}

// Reads the whole column once and remembers the answer until ForgetOrder.
bool TimeStore::IsAscending() const {
  if (mOrder == Order::kUnknown) {
    std::vector<double> cells(GetCount());
    DataStoreT<double>::ReadValues(0, cells, false);
    const bool ascending =
        std::ranges::none_of(cells, [](double cell) { return std::isnan(cell); }) &&
        std::ranges::is_sorted(cells);
    mOrder = ascending ? Order::kAscending : Order::kMixed;
  }
  return mOrder == Order::kAscending;
}

void TimeStore::ForgetOrder() {
  MutexLock lock(mTimeMutex);
  mOrder = Order::kUnknown;
}

// The known order survives an insertion, since Locate's place keeps sorted cells sorted. A time
// that isn't finite fails before anything is touched.
TimeStore::Added TimeStore::Insert(double time, Scale scale, int& row, bool quiet) {
  row = 0;
  if (!IsReady("InsertTime") || !std::isfinite(time)) return Added::kFailed;
  {
    MutexLock lock(mTimeMutex);
    if (scale == Scale::kSeconds) time = InUnit(time, mHeldUnit ? *mHeldUnit : GetTimeUnit());
    const Place place = Locate(time);
    row = place.row;
    if (!place.exists) {
      const bool atEnd = place.row == static_cast<int>(GetCount());
      // Calls the base directly: this class's own InsertValue would lock mTimeMutex a second time
      // and forget the order.
      if (atEnd ? !Cells().Append({&time, 1}, nullptr, true)
                : !DataStoreT<double>::InsertValue(place.row, time, true)) {
        row = 0;
        return Added::kFailed;
      }
    }
    mLastRow = place.row;
    if (place.exists) return Added::kExists;
  }
  // Signalled after the lock is released, so that an observer can look up times in this store.
  if (!quiet) SignalUpdated();
  return Added::kInserted;
}

bool TimeStore::InsertTime(double time, int& row) {
  return Insert(time, Scale::kStored, row, false) == Added::kInserted;
}

TimeStore::Added TimeStore::StoreTime(double seconds, int& row, bool quiet) {
  return Insert(seconds, Scale::kSeconds, row, quiet);
}

bool TimeStore::AddTime(double seconds, int& row) {
  return StoreTime(seconds, row, false) == Added::kInserted;
}

// Gives the row whether the time is new or was there already; a failure gives 0 as well.
uint32_t TimeStore::AddValue(double seconds) {
  int row = 0;
  AddTime(seconds, row);
  return static_cast<uint32_t>(row);
}

bool TimeStore::SetValue(int row, const pp::Var& value, bool quiet) {
  const bool done = DataStoreT<double>::SetValue(row, value, quiet);
  // The written cell may break the order, so the next search has to check it again.
  ForgetOrder();
  return done;
}

bool TimeStore::InsertValue(int row, double value, bool quiet) {
  const bool done = DataStoreT<double>::InsertValue(row, value, quiet);
  ForgetOrder();
  return done;
}

bool TimeStore::InsertValues(const std::vector<double>& values, uint32_t firstRow) {
  const bool done = DataStoreT<double>::InsertValues(values, firstRow);
  ForgetOrder();
  return done;
}

void TimeStore::SetPrecisionFromDelta(double delta) {
  Precision precision;
  // For 0.05 the logarithm is about -1.3, which rounds up to 2 decimals. An interval of 0, of 1 or
  // more, or NaN leaves the default precision.
  if (delta > 0.0 && delta < 1.0)
    precision.precision = static_cast<int32_t>(std::ceil(std::abs(std::log10(delta))));
  if (const auto& group = GetGroup()) group->SetPrecision(precision, false, false);
}

std::shared_ptr<DataStore> TimeStore::Clone(uint32_t columnId, StoreCollection& dataSet) const {
  return std::make_shared<TimeStore>(*this, columnId, dataSet);
}

}  // namespace qor
