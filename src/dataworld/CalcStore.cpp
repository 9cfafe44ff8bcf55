/*
 * Computes the cells of a column from a formula or as a center of mass, and keeps track of the
 * rows this touches. ComputeAndStore is the way in for stored cells: it binds a copy of the
 * formula to the present columns and constants, evaluates it for the changed rows, writes the
 * results and hands back the rows to report. SetLatest does the same for a single live value, from
 * the latest inputs. An equation in use isn't altered but replaced by a changed copy under the
 * mutex, so readers take the pointer and compute without the lock. After a failure the column is
 * emptied, and the next success fills it completely.
 */
#include "src/dataworld/CalcStore.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdarg>
#include <limits>

#include "src/calc/CalcCellChanges.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataStoreValues.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/VideoModel.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/platform/Numbers.h"

namespace qor {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

constexpr size_t kRunLength = 4096;  // what the evaluator computes at a time

// The same rows in sets of at most kRunLength.
std::vector<CalcCellChanges> SplitIntoRuns(const CalcCellChanges& changes) {
  std::vector<CalcCellChanges> runs;
  for (auto [first, last] : changes.GetBlocks()) {
    while (first <= last) {
      // A run is filled up before the next one starts, so it may span several blocks. Rows 0 to
      // 4999 and 6000 to 6999 become one run with 0 to 4095 and another with 4096 to 4999 and 6000
      // to 6999.
      if (runs.empty() || runs.back().GetRowCount() == kRunLength) runs.emplace_back();
      const auto end = std::min(last, first + kRunLength - runs.back().GetRowCount() - 1);
      runs.back().AddBlock(first, end);
      first = end + 1;
    }
  }
  return runs;
}

// How many cells a column of numbers has in a data set of that many rows.
uint32_t LengthOf(const ExpressionPackage& package, uint32_t rowCount) {
  // A formula for the zero cell has one cell at most, and none while the data set has no rows.
  return package.ZeroCellOnly() ? std::min(rowCount, 1U) : rowCount;
}

// NaN counts as equal to NaN here, unlike with ==; otherwise empty cells would look changed after
// every computation. 0.0 and -0.0 count as different.
bool IsSame(double a, double b) {
  return std::isnan(a) ? std::isnan(b) : a == b && std::signbit(a) == std::signbit(b);
}

// Callers go on to read the first value, so null and empty results must be turned away here.
bool HasValues(const std::shared_ptr<Evaluation::ColumnValues>& values) {
  if (values && values->size()) return true;
  Log(LogLevel::kError, "%s, %d: zero size return", __func__, __LINE__);
  return false;
}

// One value for each row; a single one stands for all of them.
std::vector<double> Spread(const Evaluation::ColumnValues& values, size_t rowCount) {
  // Needs at least one value. The first one fills all rows, and the others are read over it when
  // there are more.
  std::vector<double> result(rowCount, values[0]);
  if (values.size() > 1) values.Read(0, result);
  return result;
}

// The results that the column holds already, for functions that go on from them. A struck result is
// still one.
class OwnResults final : public Evaluation::ColumnValues {
 public:
  // Keeps a plain reference, so it must not outlive the column.
  explicit OwnResults(CalcStore& store) : mStore(store) {}

  size_t size() const override { return mStore.GetCount(); }
  void push(double value) override { mStore.AddValue(value); }
  double operator[](size_t row) const override { return mStore._GetNth(static_cast<int>(row)); }
  // Does nothing, so that an evaluator that clears its output doesn't wipe the stored results it
  // is to go on from.
  void clear() override {}
  void Read(size_t first, std::span<double> out) const override {
    mStore.ReadValues(static_cast<uint32_t>(first), out, false);
  }

 private:
  CalcStore& mStore;
};

// Logs how long each phase of a computation took.
class Phases {
 public:
  // Measures from the previous call, or from construction for the first one, and then starts the
  // clock anew. The format must take exactly one double.
  void End(const char* format) {
    const auto now = std::chrono::steady_clock::now();
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(now - mStart);
    LogPhase(format, static_cast<double>(elapsed.count()));
    mStart = now;
  }

 private:
  // Variadic because LogArguments wants a va_list, which has to come from a function with variable
  // arguments.
  __attribute__((format(printf, 1, 2))) static void LogPhase(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Logger::Instance().LogArguments("NM", LogLevel::kTrace, format, arguments);
    va_end(arguments);
  }

  std::chrono::steady_clock::time_point mStart = std::chrono::steady_clock::now();
};

// Marks a column whose live value is being computed on this thread: each one sets off those that
// follow it, and columns that feed each other would do so for ever.
class LiveUpdate {
 public:
  explicit LiveUpdate(const CalcStore& store)
      : mClosesCircle(std::ranges::count(sUnderWay, &store) != 0) {
    // The constructor has looked for the column before it is added here; the other way round it
    // would find itself. It is added even when it closes a circle, so that the destructor has an
    // entry to remove in either case.
    sUnderWay.push_back(&store);
  }
  ~LiveUpdate() { sUnderWay.pop_back(); }
  LiveUpdate(const LiveUpdate&) = delete;
  LiveUpdate& operator=(const LiveUpdate&) = delete;

  bool ClosesCircle() const { return mClosesCircle; }

 private:
  // One list per thread: two threads that compute the same column at the same time are no circle.
  static thread_local std::vector<const CalcStore*> sUnderWay;
  const bool mClosesCircle;
};
thread_local std::vector<const CalcStore*> LiveUpdate::sUnderWay;

}  // namespace

// ---- CalcStoreEq

CalcStoreEq::CalcStoreEq(QorUdmEqType type, const Expression& expression, uint32_t experimentId)
    : mEqType(type) {
  // An empty expression is a normal state for a new column, so its error isn't logged.
  const Evaluation::Error* error = mPackage.SetExpression(expression);
  if (error && !expression.IsEmpty())
    Log(LogLevel::kError, "Got error when setting custom expression: %s",
        error->GetMessage().c_str());
  mPackage.SetExperimentId(experimentId);
  // Comes after SetExpression, since the groups of a formula are taken from the package. A center
  // of mass has none until SetColumn adds them.
  CollectInputGroups();
}

// Has to run after each change of mGroupIds, because the result is a stored copy that
// GetInputGroups relies on.
void CalcStoreEq::CollectInputGroups() {
  if (mEqType == kCenterOfMass) {
    mInputGroups = mGroupIds;
  } else {
    const auto& groups = mPackage.GetColumnGroupIds();
    mInputGroups.assign(groups.begin(), groups.end());
  }
  // Zeros stand in places that SetColumn skipped or whose group is unknown; they are no inputs.
  std::erase(mInputGroups, 0U);
}

// The bound columns don't count, so the same formula in two data sets compares equal.
bool CalcStoreEq::operator==(const CalcStoreEq& other) const {
  return mEqType == other.mEqType && mPackage.GetExpression() == other.mPackage.GetExpression();
}

void CalcStoreEq::SetColumn(int index, uint32_t columnId, uint32_t groupId) {
  if (index < 0) return;
  const auto position = static_cast<size_t>(index);
  if (mColumnIds.size() <= position) {
    // Skipped places are filled with 0: setting place 2 of an empty list gives 0, 0 and the new
    // id.
    mColumnIds.resize(position + 1);
    mGroupIds.resize(position + 1);
  }
  mColumnIds[position] = columnId;
  mGroupIds[position] = groupId;
  CollectInputGroups();
}

void CalcStoreEq::ClearColumns() {
  mColumnIds.clear();
  mGroupIds.clear();
  CollectInputGroups();
}

// For a center of mass this counts places, including those that are still 0; for a formula it
// counts the groups that the package names.
uint32_t CalcStoreEq::GetNumDependentColumns() const {
  return static_cast<uint32_t>(mEqType == kCenterOfMass ? mColumnIds.size()
                                                        : mPackage.GetColumnGroupIds().size());
}

// Handles the center of mass alone; formulas are evaluated through their package. When it gives
// false, `result` is left as it was.
bool CalcStoreEq::Compute(VideoModel& video, const std::vector<double>& values,
                          double& result) const {
  if (mEqType != kCenterOfMass) {
    Log(LogLevel::kWarning, "Unsupported equation type %u.", static_cast<unsigned>(mEqType));
    return false;
  }
  result = video.ComputeCenterOfMass(values);
  return true;
}

// ---- CalcStore

CalcStore::CalcStore(StoreCollection& dataSet, uint32_t columnId, const DataGroupParams& params,
                     const _QorUdmDatacolumnInfo& info, uint32_t siblingColumnId, bool before)
    : DataStoreT<double>(dataSet, columnId, info, siblingColumnId, before) {
  // Must come before the loop below: it clears the list of dependent groups, and
  // SetDependentColumn has no effect without an equation.
  SetEquation(CalcStoreEq(info.equation_type, params.expression, GetDocumentId()), dataSet);

  // The two lists come from different sources and may differ in length, so the shorter one sets
  // the limit.
  const size_t bound =
      std::min<size_t>(info.dependent_column_count, params.calcDependentGroups.size());
  for (size_t i = 0; i < bound; ++i) {
    const uint32_t groupId = params.calcDependentGroups[i];
    PushDependentGroupId(groupId);
    SetDependentColumn(static_cast<int>(i), info.dependent_column_ids[i], groupId);
  }

  if (const auto& group = GetGroup()) {
    group->SetCalcParams(params, false, true);
    group->SetReplaceDependent(info.replace_dependent, false, true);
    if (info.sensor_map_id) group->SetSensorMapId(info.sensor_map_id, false, true);
  }
}

// The equation is shared with the other column, which works because nobody alters it in place. It
// still names the other's columns until UpdateCustomExpression looks them up again. Live inputs
// start as NaN, since none has arrived for this column.
CalcStore::CalcStore(const CalcStore& other, uint32_t columnId, StoreCollection& dataSet)
    : DataStoreT<double>(other, columnId, dataSet), mEquation(other.GetEquation()) {
  mLatestInputs.fill(kNaN);
  if (ReturnsDatasetIds()) SetColumnType(true);
}

std::shared_ptr<DataStore> CalcStore::Clone(uint32_t columnId, StoreCollection& dataSet) const {
  return std::make_shared<CalcStore>(*this, columnId, dataSet);
}

// The caller's pointer keeps the equation alive, even if another one takes its place during a
// computation.
std::shared_ptr<const CalcStoreEq> CalcStore::GetEquation() const {
  MutexLock lock(mMutex);
  return mEquation;
}

// Only the loop changes equations, so a copy can be changed without the lock.
template <class Change>
void CalcStore::ChangeEquation(const Change& change) {
  const auto present = GetEquation();
  if (!present) return;
  // `change` works on a private copy without the lock, so it is free to look up stores. Readers
  // see either the old equation or the finished new one.
  auto equation = std::make_shared<CalcStoreEq>(*present);
  change(*equation);
  MutexLock lock(mMutex);
  mEquation = std::move(equation);
}

void CalcStore::SetEquation(const CalcStoreEq& equation, StoreCollection& dataSet) {
  // Asked before the equation is replaced, to notice below whether the column turns from numbers
  // to names or back.
  const bool hadNames = ReturnsDatasetIds();
  {
    auto copy = std::make_shared<const CalcStoreEq>(equation);
    MutexLock lock(mMutex);
    mEquation = std::move(copy);
    // The live inputs are kept by place, and the same place may belong to another column in the
    // new equation.
    mLatestInputs.fill(kNaN);
  }
  mDependentGroupIds.clear();  // those of the former equation
  if (ReturnsDatasetIds() != hadNames) SetColumnType(!hadNames);
  // The ids that came with the equation may not be those of this data set, so they are looked up
  // before the data set is told.
  UpdateCustomExpression(dataSet);
  dataSet.OnEquationChanged();
}

void CalcStore::SetColumnType(bool text) {
  if (!qor_udm_datacolumn_set_data_type(GetDocumentId(), GetColumnId(),
                                        text ? kQorUdmDataText : kQorUdmDataNumeric))
    Log(LogLevel::kWarning, "Could not change column %u to %s", GetColumnId(),
        text ? "text" : "numeric");
}

void CalcStore::SetDependentColumn(int index, uint32_t columnId, uint32_t groupId) {
  ChangeEquation([&](CalcStoreEq& equation) { equation.SetColumn(index, columnId, groupId); });
}

void CalcStore::UpdateCustomExpression(const StoreCollection& dataSet) {
  ChangeEquation([&](CalcStoreEq& equation) {
    int position = 0;
    for (const uint32_t groupId : DataWorld::InputsByPlace(
             equation.GetType(), equation.GetPackage().GetOrderedColumnIds())) {
      const auto store = dataSet.GetDataStoreByGroupId(groupId);
      // The place is used up even when the data set has no column of that group. If the second of
      // three groups has none, the ids become a, 0, c, and the third keeps its place.
      equation.SetColumn(position++, store ? store->GetColumnId() : 0, groupId);
    }
  });
}

// Hands the list over once; the next call gets an empty one unless more groups were added.
std::vector<uint32_t> CalcStore::TakeDependentGroupIds() {
  return std::exchange(mDependentGroupIds, {});
}

// Drops the inputs but keeps the type and the formula.
void CalcStore::Clear() {
  ChangeEquation([](CalcStoreEq& equation) { equation.ClearColumns(); });
}

QorUdmEqType CalcStore::GetEquationType() const {
  const auto equation = GetEquation();
  return equation ? equation->GetType() : QorUdmEqType{};
}

bool CalcStore::ReturnsDatasetIds() const {
  const auto equation = GetEquation();
  return equation && equation->ReturnsDatasetIds();
}

std::vector<uint32_t> CalcStore::GetInputGroups() const {
  const auto equation = GetEquation();
  const auto params = GetGroup() ? GetGroup()->GetParams() : nullptr;
  // The group's own list serves while its formula still has to be parsed, or when there is no
  // equation to ask.
  if (params && (params->calcCustomEqNeedsParsing || !equation)) return params->calcDependentGroups;
  return equation ? equation->GetInputGroups() : std::vector<uint32_t>();
}

bool CalcStore::IsDependentStore(uint32_t columnId) const {
  const auto equation = GetEquation();
  const auto dataSet = GetDataSet();
  if (!equation || !dataSet) return false;
  if (equation->GetType() == CalcStoreEq::kCenterOfMass)
    return std::ranges::count(equation->GetColumnIds(), columnId) != 0;

  const DataGroupCollection& groups = dataSet->World().GetGroups();
  // A formula names groups, not columns, so any column that belongs to one of its groups counts.
  return std::ranges::any_of(equation->GetInputGroups(), [&](uint32_t groupId) {
    const auto group = groups.GetGroup(groupId);
    if (!group)
      Log(LogLevel::kError, "%s, %d: column groupId %u does not match any existing groups",
          "IsDependentStore", __LINE__, groupId);
    return group && group->HasColumn(columnId);
  });
}

bool CalcStore::IsDependentStore(const std::shared_ptr<DataStore>& store) const {
  return store && IsDependentStore(store->GetColumnId());
}

// Goes further than IsDependentStore: GetInputGroups may take the groups from the parameters while
// a formula waits to be parsed.
bool CalcStore::NeedsColumn(uint32_t columnId) const {
  if (IsDependentStore(columnId)) return true;
  const auto dataSet = GetDataSet();
  return dataSet && std::ranges::any_of(GetInputGroups(), [&](uint32_t groupId) {
           const auto input = dataSet->World().GetDataGroup(groupId);
           return input && input->HasColumn(columnId);
         });
}

void CalcStore::SetData(double value, uint32_t row) {
  Cells().Write(row, {&value, 1}, false);
}

bool CalcStore::SetData(const std::vector<double>& values, uint32_t firstRow) {
  return Cells().Write(firstRow, values, false);
}

// Writes the name of a data set into a cell and tells whether the text changed. For id 0 or a data
// set that can't be read it gives false and leaves the cell alone.
bool CalcStore::SetData(uint32_t dataSetId, uint32_t row) {
  Log("setting ds name @%u for %u", row, dataSetId);
  UdmRecord<_QorUdmDatasetInfo, qor_udm_dataset_info_destroy> info;
  info->mask = kQorUdmDatasetName;
  if (!dataSetId || !qor_udm_dataset_get_info(GetDocumentId(), dataSetId, &*info)) return false;
  // A nameless data set gets a single space.
  const std::string name = info->name && *info->name ? info->name : " ";
  // Comparing first keeps an equal name from counting as a change; ReplaceNames reports rows by
  // this result.
  return Cells().ReadText(row) != name && Cells().WriteText(row, name, true);
}

void CalcStore::SetLatest(const std::shared_ptr<DataStore>& source, double value) {
  // If A feeds B and B feeds A, a live value of A reaches B and then A again; the second visit to
  // A finds the first one still under way and stops.
  const LiveUpdate update(*this);
  const auto dataSet = GetDataSet();
  if (update.ClosesCircle() || !dataSet) return;

  std::shared_ptr<const CalcStoreEq> equation;
  ExpressionPackage::Columns columns;
  {
    // Storing the new input and taking a picture of all of them happen under one lock, so the
    // inputs belong to the equation they are used with.
    MutexLock lock(mMutex);
    equation = mEquation;
    if (!equation) return;
    const auto& ids = equation->GetColumnIds();
    for (size_t i = 0; i < std::min(ids.size(), mLatestInputs.size()); ++i) {
      // The other inputs keep their last live value, which is NaN until one has arrived under this
      // equation. Places beyond the size of mLatestInputs aren't filled.
      if (ids[i] == source->GetColumnId()) mLatestInputs[i] = value;
      columns[equation->GetGroupIds()[i]] =
          std::make_shared<Evaluation::ShallowValue>(mLatestInputs[i]);
    }
  }

  // Runs without the lock, on the equation and inputs taken above. Without a result the former
  // live value stays.
  if (const auto result = ComputeForValues(*equation, *dataSet, columns)) SetLatest((*result)[0]);
}

// Puts `value` in place of the source's column and leaves the other inputs bound to theirs.
// Nothing is stored.
double CalcStore::ComputeForValue(const DataStore& source, double value) const {
  const auto equation = GetEquation();
  const auto dataSet = GetDataSet();
  if (!equation || !dataSet) return kNaN;
  const auto result =
      ComputeForValues(*equation, *dataSet,
                       {{source.GetGroupId(), std::make_shared<Evaluation::ShallowValue>(value)}});
  return result ? (*result)[0] : kNaN;
}

// Null when there is no value.
std::shared_ptr<Evaluation::ColumnValues> CalcStore::ComputeForValues(
    const CalcStoreEq& equation, const StoreCollection& dataSet,
    const ExpressionPackage::Columns& columns) const {
  try {
    auto result = Bind(equation, dataSet).ComputeForValues(columns);
    // An empty result becomes null as well, so callers can read the first value without asking for
    // the size.
    if (result && result->size()) return result;
  } catch (const std::exception& error) {
    Log(LogLevel::kError, "Could not compute a single value of column %u: %s", GetColumnId(),
        error.what());
  }
  return nullptr;
}

// Columns and constants are looked up for each computation, so a changed one counts at once.
ExpressionPackage CalcStore::Bind(const CalcStoreEq& equation,
                                  const StoreCollection& dataSet) const {
  // A copy is bound, so the shared equation stays unbound and several computations can run from it
  // at once.
  ExpressionPackage package = equation.GetPackage();
  const CalcConstantStore& constants = dataSet.World().GetConstants();
  for (const std::string& name : package.GetVariableIds())
    package.SetVariableForId(name, constants.GetConstant(name, dataSet.GetId(), GetColumnId()));
  for (const unsigned groupId : package.GetColumnGroupIds())
    if (auto store = dataSet.GetDataStoreByGroupId(groupId))
      package.SetColumnForId(groupId,
                             std::make_shared<Evaluation::DataStoreValues>(std::move(store)));
  return package;
}

// A center of mass, like a missing equation, gets the default reach: ComputeCenterOfMass reads its
// inputs at the very row it writes.
RowReach CalcStore::GetRowReach(const StoreCollection& dataSet) const {
  const auto equation = GetEquation();
  if (!equation || equation->GetType() == CalcStoreEq::kCenterOfMass) return {};
  const ExpressionPackage package = Bind(*equation, dataSet);
  try {
    return package.IsComputable(false) ? package.GetRowReach() : RowReach{};
  } catch (const std::exception&) {
    return {.all = true};  // computing fails the same way, and says why
  }
}

// On success `changes` holds the rows to report. Without an equation it gives false and touches
// nothing; a formula that fails empties the column.
bool CalcStore::ComputeAndStore(CalcCellChanges& changes,
                                const std::shared_ptr<StoreCollection>& dataSet) {
  const auto equation = GetEquation();
  if (!equation || equation->IsEmpty()) return false;
  if (equation->GetType() == CalcStoreEq::kCenterOfMass)
    return ComputeCenterOfMass(*equation, changes, *dataSet);

  // The computation works on a copy, because it may alter the rows before it fails, and
  // StoreNothing needs them as they came in.
  CalcCellChanges rows = changes;
  const uint32_t length = LengthOf(equation->GetPackage(), dataSet->GetRowCount());
  // After a failure there are no earlier results to keep, so the whole column is computed. With
  // 100 rows and just row 5 changed, that means rows 0 to 99.
  if (mHoldsNothing && length) rows.AddBlock(0, length - 1);
  bool done = false;
  try {
    done = ComputeFormula(*equation, rows, *dataSet);
  } catch (const std::exception& error) {
    Log(LogLevel::kError, "Could not compute column %u: %s", GetColumnId(), error.what());
  }
  if (!done) {
    StoreNothing(changes, *dataSet);
    return false;
  }
  mHoldsNothing = false;
  changes = std::move(rows);
  if (changes.GetRowCount()) SignalUpdated();
  return true;
}

// A column of names loses all its cells, as its length is 0 here; a column of numbers keeps its
// length and is filled with NaN.
void CalcStore::StoreNothing(CalcCellChanges& changes, StoreCollection& dataSet) {
  const uint32_t length =
      ReturnsDatasetIds() ? 0 : LengthOf(GetEquation()->GetPackage(), dataSet.GetRowCount());
  // The first failure makes the whole column count as changed. Later ones add no rows, since the
  // column was empty already.
  if (!std::exchange(mHoldsNothing, true) && length) changes.AddBlock(0, length - 1);
  // Writing must not go past the length, while `changes` keeps the rows beyond it, so the limit
  // applies to a copy.
  CalcCellChanges rows = changes;
  rows.LimitToRows(length);
  WriteValues(Evaluation::ShallowValue(kNaN), rows);
  CutTo(length, changes, dataSet);
  if (changes.GetRowCount()) SignalUpdated();
}

bool CalcStore::ComputeFormula(const CalcStoreEq& equation, CalcCellChanges& changes,
                               StoreCollection& dataSet) {
  Phases phases;
  const ExpressionPackage package = Bind(equation, dataSet);
  phases.End("CalcStore::ComputeAndStore: column population took %.0f ms.");
  if (!package.IsComputable(true)) {
    Log("Expression `%s` is not computable. See log above for more information.",
        package.GetExpression().Description().c_str());
    return false;
  }

  bool done = true;
  // There are three ways: formulas over data sets compute the whole column, large sets of
  // independent rows go in runs, and the rest is computed in one piece because a value may need
  // other rows.
  if (equation.ReadsDataSets()) {
    done = ComputeOverDataSets(package, changes, dataSet);
  } else if (changes.GetRowCount() > kRunLength && package.GetRowReach() == RowReach{}) {
    // Values that hang on nothing but their own row are computed run by run, so that they never
    // leave the processor's cache on their way.
    for (CalcCellChanges& run : SplitIntoRuns(changes))
      done = done && ComputeRun(package, run, dataSet);
  } else {
    done = ComputeRun(package, changes, dataSet);
  }
  // Cells from a time when the formula filled more than one row are removed.
  if (done && equation.ZeroCellOnly()) CutTo(1, changes, dataSet);
  phases.End("CalcStore::ComputeAndStore: expression compute took %.0f ms.");
  return done;
}

bool CalcStore::ComputeRun(const ExpressionPackage& package, CalcCellChanges& changes,
                           const StoreCollection& dataSet) {
  const auto values = package.Compute(changes, std::make_shared<OwnResults>(*this));
  if (!HasValues(values)) return false;
  // Comes after the computation and takes rows off the end, so the first value still belongs to
  // the first row, and so on.
  changes.LimitToRows(LengthOf(package, dataSet.GetRowCount()));
  const auto& blocks = changes.GetBlocks();
  if (package.GetRowReach().all && blocks.size() == 1 && blocks[0].first == 0) {
    // Every new row of a run brings all the rows before it along, of which few may differ.
    const std::vector<double> column = Spread(*values, changes.GetRowCount());
    // Emptied after Spread has used the row count, so that ReplaceValues puts in just the range
    // that differs.
    changes.Clear();
    ReplaceValues(column, changes);
  } else {
    WriteValues(*values, changes);
  }
  return true;
}

// Such formulas decide for themselves how many rows they fill. The data set grows with them, up to
// the last row that has a value. Only what differs counts as changed, so that data sets which read
// each other come to rest.
bool CalcStore::ComputeOverDataSets(const ExpressionPackage& package, CalcCellChanges& changes,
                                    StoreCollection& dataSet) {
  const uint32_t rowCount = LengthOf(package, dataSet.GetRowCount());
  CalcCellChanges rows;
  // At least row 0 is asked for, so that a formula can fill a data set that is still empty; this
  // also keeps 0 - 1 from wrapping around.
  rows.AddBlock(0, std::max(rowCount, 1U) - 1);
  const auto result = package.Compute(rows, nullptr);
  if (!HasValues(result)) return false;
  std::vector<double> values = Spread(*result, rows.GetRowCount());

  const bool isList = package.ReturnsDatasetIds();
  // Cuts what has no value off the end: 3, NaN, 5, NaN keeps three values, and the NaN in the
  // middle stays. For a list, an entry counts if it is above 0, which NaN isn't.
  while (!values.empty() && (isList ? !(values.back() > 0) : std::isnan(values.back())))
    values.pop_back();
  dataSet.RaiseRowCount(static_cast<uint32_t>(values.size()));
  if (isList) {
    ReplaceNames(values, changes);
  } else {
    // Numbers are filled up with NaN to the length of the column, so 4 values in 10 rows leave NaN
    // in rows 4 to 9. A list of names isn't filled up; CutTo removes its remaining cells.
    values.resize(std::max<size_t>(values.size(), rowCount), kNaN);
    ReplaceValues(values, changes);
  }
  CutTo(static_cast<uint32_t>(values.size()), changes, dataSet);
  return true;
}

// The rows in `changes` are computed as given and stay the ones to report. Without a video model
// it gives false and leaves the cells alone.
bool CalcStore::ComputeCenterOfMass(const CalcStoreEq& equation, const CalcCellChanges& changes,
                                    const StoreCollection& dataSet) {
  VideoModel* video = dataSet.World().GetVideoModel();
  if (!video) return false;

  std::vector<std::shared_ptr<DataStore>> inputs;
  for (const uint32_t columnId : equation.GetColumnIds()) {
    // A column that isn't found keeps its place as null and reads as NaN below, so the other
    // inputs don't move to a wrong place.
    inputs.push_back(dataSet.GetDataStore(columnId));
    if (!inputs.back())
      Log(LogLevel::kWarning, "%s, %d: failed to resolve column %u in dataset %u",
          "ComputeAndStore", __LINE__, columnId, dataSet.GetId());
  }
  for (const auto& [first, last] : changes.GetBlocks()) {
    const size_t count = last - first + 1;
    // Inputs are read a block at a time and column by column; the loop below then gathers them row
    // by row, as ComputeCenterOfMass of the model takes one row.
    std::vector<std::vector<double>> columns(inputs.size(), std::vector<double>(count, kNaN));
    for (size_t i = 0; i < inputs.size(); ++i)
      if (inputs[i]) inputs[i]->ReadValues(static_cast<uint32_t>(first), columns[i], true);

    std::vector<double> centers(count);
    std::vector<double> row(inputs.size());
    for (size_t k = 0; k < count; ++k) {
      for (size_t i = 0; i < inputs.size(); ++i) row[i] = columns[i][k];
      if (!equation.Compute(*video, row, centers[k])) return false;
    }
    SetData(centers, static_cast<uint32_t>(first));
  }
  return true;
}

// Rows are compared one by one, so unchanged names between changed ones aren't reported.
void CalcStore::ReplaceNames(std::span<const double> dataSetIds, CalcCellChanges& changes) {
  Log("have %lu values for <%d,%d>", dataSetIds.size(), 0, static_cast<int>(dataSetIds.size()) - 1);
  for (uint32_t row = 0; row < dataSetIds.size(); ++row)
    if (SetData(SaturateCast<uint32_t>(dataSetIds[row]), row)) changes.AddBlock(row, row);
}

void CalcStore::ReplaceValues(std::span<const double> values, CalcCellChanges& changes) {
  // Just as long as there are cells to compare with; rows beyond that count as different.
  std::vector<double> old(std::min<size_t>(values.size(), GetCount()));
  ReadValues(0, old, false);
  const auto isSame = [&](size_t row) { return row < old.size() && IsSame(old[row], values[row]); };
  // Equal rows are trimmed from both ends, and what lies between is written in one piece. From 1,
  // 2, 3, 4 to 1, 9, 3, 8, 5 that is rows 1 to 4, including row 2, which is the same.
  size_t first = 0;
  size_t end = values.size();
  while (first < end && isSame(first)) ++first;
  while (first < end && isSame(end - 1)) --end;
  // Nothing differs, so nothing is written and `changes` stays as it was.
  if (first == end) return;
  Cells().Write(static_cast<uint32_t>(first), values.subspan(first, end - first), true);
  changes.AddBlock(first, end - 1);
}

void CalcStore::CutTo(uint32_t length, CalcCellChanges& changes, StoreCollection& dataSet) {
  const uint32_t cells = GetCount();
  if (cells <= length) return;
  // Counted before the removal, because struck rows may disappear with their cells; the data set
  // is told if the number differs afterwards.
  const uint32_t struck = dataSet.CountStruckRows(GetColumnId());
  qor_udm_datacell_remove(GetDocumentId(), GetColumnId(), length,
                          static_cast<int32_t>(cells - length), true);
  // Removed rows count as changed, so that whatever reads them is computed again. Cutting 10 cells
  // to 4 reports rows 4 to 9.
  changes.AddBlock(length, cells - 1);
  if (dataSet.CountStruckRows(GetColumnId()) != struck) dataSet.ReportStruckRows(GetColumnId());
}

// The values are packed without gaps for the rows that aren't in `changes`: for blocks 2 to 3 and
// 7 to 7, the first two go to rows 2 and 3 and the third to row 7.
void CalcStore::WriteValues(const Evaluation::ColumnValues& values,
                            const CalcCellChanges& changes) {
  const std::span<const double> all = values.Array();
  size_t k = 0;
  std::vector<double> copy;
  for (const auto& [first, last] : changes.GetBlocks()) {
    const size_t count = last - first + 1;
    std::span<const double> run;
    // Tested first, since a single value stands for all rows and must not be used up by the first
    // block.
    if (values.size() == 1) {
      copy.assign(count, values[0]);
      run = copy;
    } else if (k + count <= all.size()) {
      run = all.subspan(k, count);
    } else {
      copy.resize(count);
      // For values that don't lie in memory as one array; they are copied out for this block.
      values.Read(k, copy);
      run = copy;
    }
    Cells().Write(static_cast<uint32_t>(first), run, true);
    k += count;
  }
}

}  // namespace qor
