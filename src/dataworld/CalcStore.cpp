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
      if (runs.empty() || runs.back().GetRowCount() == kRunLength) runs.emplace_back();
      const auto end = std::min(last, first + kRunLength - runs.back().GetRowCount() - 1);
      runs.back().AddBlock(first, end);
      first = end + 1;
    }
  }
  return runs;
}

// The results that the column holds already, for functions that go on from them. A struck result is
// still one.
class OwnResults final : public Evaluation::ColumnValues {
 public:
  explicit OwnResults(CalcStore& store) : mStore(store) {}

  size_t size() const override { return mStore.GetCount(); }
  void push(double value) override { mStore.AddValue(value); }
  double operator[](size_t row) const override { return mStore._GetNth(static_cast<int>(row)); }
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
  void End(const char* format) {
    const auto now = std::chrono::steady_clock::now();
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(now - mStart);
    LogPhase(format, static_cast<double>(elapsed.count()));
    mStart = now;
  }

 private:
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
    sUnderWay.push_back(&store);
  }
  ~LiveUpdate() { sUnderWay.pop_back(); }
  LiveUpdate(const LiveUpdate&) = delete;
  LiveUpdate& operator=(const LiveUpdate&) = delete;

  bool ClosesCircle() const { return mClosesCircle; }

 private:
  static thread_local std::vector<const CalcStore*> sUnderWay;
  const bool mClosesCircle;
};
thread_local std::vector<const CalcStore*> LiveUpdate::sUnderWay;

}  // namespace

// ---- CalcStoreEq

CalcStoreEq::CalcStoreEq(QorUdmEqType type, const Expression& expression, uint32_t experimentId)
    : mEqType(type) {
  const Evaluation::Error* error = mPackage.SetExpression(expression);
  if (error && !expression.IsEmpty())
    Logger::Instance().Log("NM", LogLevel::kError, "Got error when setting custom expression: %s",
                           error->GetMessage().c_str());
  mPackage.SetExperimentId(experimentId);
  CollectInputGroups();
}

void CalcStoreEq::CollectInputGroups() {
  if (mEqType == kCenterOfMass) {
    mInputGroups = mGroupIds;
  } else {
    const auto& groups = mPackage.GetColumnGroupIds();
    mInputGroups.assign(groups.begin(), groups.end());
  }
  std::erase(mInputGroups, 0U);
}

bool CalcStoreEq::operator==(const CalcStoreEq& other) const {
  return mEqType == other.mEqType && mPackage.GetExpression() == other.mPackage.GetExpression();
}

void CalcStoreEq::SetColumn(int index, uint32_t columnId, uint32_t groupId) {
  if (index < 0) return;
  const auto position = static_cast<size_t>(index);
  if (mColumnIds.size() <= position) {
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

uint32_t CalcStoreEq::GetNumDependentColumns() const {
  return static_cast<uint32_t>(mEqType == kCenterOfMass ? mColumnIds.size()
                                                        : mPackage.GetColumnGroupIds().size());
}

// ---- CalcStore

CalcStore::CalcStore(StoreCollection& dataSet, uint32_t columnId, const DataGroupParams& params,
                     const _QorUdmDatacolumnInfo& info, uint32_t siblingColumnId, bool before)
    : DataStoreT<double>(dataSet, columnId, info, siblingColumnId, before),
      mDataSet(dataSet.weak_from_this()) {
  SetEquation(CalcStoreEq(info.equation_type, params.expression, GetDocumentId()), dataSet);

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

CalcStore::CalcStore(const CalcStore& other, uint32_t columnId, StoreCollection& dataSet)
    : DataStoreT<double>(other, columnId, dataSet),
      mDataSet(dataSet.weak_from_this()),
      mEquation(other.GetEquation()) {
  mLatestInputs.fill(kNaN);
  if (ReturnsDatasetIds()) SetColumnType(true);
}

std::shared_ptr<DataStore> CalcStore::Clone(uint32_t columnId, StoreCollection& dataSet) const {
  return std::make_shared<CalcStore>(*this, columnId, dataSet);
}

std::shared_ptr<const CalcStoreEq> CalcStore::GetEquation() const {
  MutexLock lock(mMutex);
  return mEquation;
}

// Only the loop changes equations, so a copy can be changed without the lock.
template <class Change>
void CalcStore::ChangeEquation(const Change& change) {
  const auto present = GetEquation();
  if (!present) return;
  auto equation = std::make_shared<CalcStoreEq>(*present);
  change(*equation);
  MutexLock lock(mMutex);
  mEquation = std::move(equation);
}

void CalcStore::SetEquation(const CalcStoreEq& equation, StoreCollection& dataSet) {
  const bool hadNames = ReturnsDatasetIds();
  {
    auto copy = std::make_shared<const CalcStoreEq>(equation);
    MutexLock lock(mMutex);
    mEquation = std::move(copy);
    mLatestInputs.fill(kNaN);
  }
  if (ReturnsDatasetIds() != hadNames) SetColumnType(!hadNames);
  UpdateCustomExpression(dataSet);
  dataSet.OnEquationChanged();
}

void CalcStore::SetColumnType(bool text) {
  if (!qor_udm_datacolumn_set_data_type(GetDocumentId(), GetColumnId(),
                                        text ? kQorUdmDataText : kQorUdmDataNumeric))
    Logger::Instance().Log("NM", LogLevel::kWarning, "Could not change column %u to %s",
                           GetColumnId(), text ? "text" : "numeric");
}

void CalcStore::SetDependentColumn(int index, uint32_t columnId, uint32_t groupId) {
  ChangeEquation([&](CalcStoreEq& equation) { equation.SetColumn(index, columnId, groupId); });
}

void CalcStore::UpdateCustomExpression(const StoreCollection& dataSet) {
  ChangeEquation([&](CalcStoreEq& equation) {
    int position = 0;
    for (const uint32_t groupId : equation.GetPackage().GetOrderedColumnIds()) {
      const auto store = dataSet.GetDataStoreByGroupId(groupId);
      equation.SetColumn(position++, store ? store->GetColumnId() : 0, groupId);
    }
  });
}

std::vector<uint32_t> CalcStore::TakeDependentGroupIds() {
  return std::exchange(mDependentGroupIds, {});
}

void CalcStore::Clear() {
  ChangeEquation([](CalcStoreEq& equation) { equation.ClearColumns(); });
}

QorUdmEqType CalcStore::GetEquationType() const {
  const auto equation = GetEquation();
  return equation ? equation->GetType() : QorUdmEqType{};
}

bool CalcStore::IsMultiDataset() const {
  const auto equation = GetEquation();
  return equation && equation->MultiDataset();
}

bool CalcStore::ReturnsDatasetIds() const {
  const auto equation = GetEquation();
  return equation && equation->ReturnsDatasetIds();
}

bool CalcStore::IsDependentStore(uint32_t columnId) const {
  const auto equation = GetEquation();
  const auto dataSet = mDataSet.lock();
  if (!equation || !dataSet) return false;
  if (equation->GetType() == CalcStoreEq::kCenterOfMass)
    return std::ranges::count(equation->GetColumnIds(), columnId) != 0;

  const DataGroupCollection& groups = dataSet->World().GetGroups();
  return std::ranges::any_of(equation->GetInputGroups(), [&](uint32_t groupId) {
    const auto group = groups.GetGroup(groupId);
    return group && group->HasColumn(columnId);
  });
}

bool CalcStore::IsDependentStore(const std::shared_ptr<DataStore>& store) const {
  return store && IsDependentStore(store->GetColumnId());
}

void CalcStore::SetData(double value, uint32_t row) {
  Cells().Write(row, {&value, 1}, false);
}

bool CalcStore::SetData(const std::vector<double>& values, uint32_t firstRow) {
  return Cells().Write(firstRow, values, false);
}

void CalcStore::SetData(uint32_t dataSetId, uint32_t row) {
  Logger::Instance().Log("NM", LogLevel::kDebug, "setting ds name @%u for %u", row, dataSetId);
  _QorUdmDatasetInfo info;
  info.mask = kQorUdmDatasetName;
  if (!dataSetId || !qor_udm_dataset_get_info(GetDocumentId(), dataSetId, &info)) return;
  if (info.name) qor_udm_datacell_set_string(GetDocumentId(), GetColumnId(), row, info.name);
  qor_udm_dataset_info_destroy(&info);
}

void CalcStore::SetLatest(const std::shared_ptr<DataStore>& source, double value) {
  const LiveUpdate update(*this);
  const auto dataSet = mDataSet.lock();
  if (update.ClosesCircle() || !dataSet) return;

  std::shared_ptr<const CalcStoreEq> equation;
  ExpressionPackage::Columns columns;
  {
    MutexLock lock(mMutex);
    equation = mEquation;
    if (!equation) return;
    const auto& ids = equation->GetColumnIds();
    for (size_t i = 0; i < std::min(ids.size(), mLatestInputs.size()); ++i) {
      if (ids[i] == source->GetColumnId()) mLatestInputs[i] = value;
      columns[equation->GetGroupIds()[i]] =
          std::make_shared<Evaluation::ShallowValue>(mLatestInputs[i]);
    }
  }

  if (const auto result = ComputeForValues(*equation, *dataSet, columns)) SetLatest((*result)[0]);
}

double CalcStore::ComputeForValue(const DataStore& source, double value) const {
  const auto equation = GetEquation();
  const auto dataSet = mDataSet.lock();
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
    if (result && result->size()) return result;
  } catch (const std::exception& error) {
    Logger::Instance().Log("NM", LogLevel::kError,
                           "Could not compute a single value of column %u: %s", GetColumnId(),
                           error.what());
  }
  return nullptr;
}

// Columns and constants are looked up for each computation, so a changed one counts at once.
ExpressionPackage CalcStore::Bind(const CalcStoreEq& equation,
                                  const StoreCollection& dataSet) const {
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

RowReach CalcStore::GetRowReach(const StoreCollection& dataSet) const {
  const auto equation = GetEquation();
  if (!equation || equation->GetType() == CalcStoreEq::kCenterOfMass) return {};
  const ExpressionPackage package = Bind(*equation, dataSet);
  return package.IsComputable(false) ? package.GetRowReach() : RowReach{};
}

bool CalcStore::ComputeAndStore(unsigned long firstRow, unsigned long count,
                                const std::shared_ptr<StoreCollection>& dataSet) {
  CalcCellChanges changes;
  changes.AddBlock(firstRow, firstRow + count - 1);
  return ComputeAndStore(changes, dataSet);
}

bool CalcStore::ComputeAndStore(CalcCellChanges& changes,
                                const std::shared_ptr<StoreCollection>& dataSet) {
  const auto equation = GetEquation();
  if (!equation) return false;
  if (equation->GetType() == CalcStoreEq::kCenterOfMass)
    return ComputeCenterOfMass(*equation, changes, *dataSet);

  Phases phases;
  const ExpressionPackage package = Bind(*equation, *dataSet);
  phases.End("CalcStore::ComputeAndStore: column population took %.0f ms.");
  if (!package.IsComputable(true)) {
    Log("Expression `%s` is not computable. See log above for more information.",
        package.GetExpression().Description().c_str());
    return false;
  }

  // Values that hang on nothing but their own row are computed run by run, so that they never leave
  // the processor's cache on their way.
  const bool rowByRow = changes.GetRowCount() > kRunLength && package.GetRowReach() == RowReach{} &&
                        !equation->MultiDataset() && !equation->ReturnsDatasetIds();
  bool done = true;
  if (rowByRow) {
    for (CalcCellChanges& run : SplitIntoRuns(changes))
      done = done && ComputeRun(package, run, *equation, *dataSet);
  } else {
    done = ComputeRun(package, changes, *equation, *dataSet);
  }
  SignalUpdated();
  phases.End("CalcStore::ComputeAndStore: expression compute took %.0f ms.");
  return done;
}

bool CalcStore::ComputeRun(const ExpressionPackage& package, CalcCellChanges& changes,
                           const CalcStoreEq& equation, StoreCollection& dataSet) {
  const auto values = package.Compute(changes, std::make_shared<OwnResults>(*this));
  if (!values || !values->size()) {
    Logger::Instance().Log("NM", LogLevel::kError, "%s, %d: zero size return", __func__, __LINE__);
    return false;
  }
  if (equation.ReturnsDatasetIds()) {
    WriteDataSetNames(*values, changes, dataSet);
  } else if (equation.MultiDataset()) {
    WriteBeyondRows(*values, changes, dataSet);
  } else {
    // A single result stays one, also where rows were added around empty cells.
    changes.LimitToRows(equation.ZeroCellOnly() ? std::min(dataSet.GetRowCount(), 1U)
                                                : dataSet.GetRowCount());
    WriteValues(*values, changes);
  }
  return true;
}

bool CalcStore::ComputeCenterOfMass(const CalcStoreEq& equation, const CalcCellChanges& changes,
                                    const StoreCollection& dataSet) {
  VideoModel* video = dataSet.World().GetVideoModel();
  if (!video) return false;

  std::vector<std::shared_ptr<DataStore>> inputs;
  for (const uint32_t columnId : equation.GetColumnIds()) {
    inputs.push_back(dataSet.GetDataStore(columnId));
    if (!inputs.back())
      Logger::Instance().Log("NM", LogLevel::kWarning,
                             "%s, %d: failed to resolve column %u in dataset %u", "ComputeAndStore",
                             __LINE__, columnId, dataSet.GetId());
  }
  for (const auto& [first, last] : changes.GetBlocks()) {
    const size_t count = last - first + 1;
    std::vector<std::vector<double>> columns(inputs.size(), std::vector<double>(count, kNaN));
    for (size_t i = 0; i < inputs.size(); ++i)
      if (inputs[i]) inputs[i]->ReadValues(static_cast<uint32_t>(first), columns[i], true);

    std::vector<double> centers(count);
    std::vector<double> row(inputs.size());
    for (size_t k = 0; k < count; ++k) {
      for (size_t i = 0; i < inputs.size(); ++i) row[i] = columns[i][k];
      centers[k] = video->ComputeCenterOfMass(row);
    }
    SetData(centers, static_cast<uint32_t>(first));
  }
  return true;
}

void CalcStore::WriteDataSetNames(const Evaluation::ColumnValues& values, CalcCellChanges& changes,
                                  StoreCollection& dataSet) {
  Logger::Instance().Log("NM", LogLevel::kDebug, "have %lu values for <%d,%d>", values.size(),
                         changes.FirstRow(), changes.LastRow());
  size_t k = 0;
  for (auto row = changes.begin(); row != changes.end() && k < values.size(); ++row, ++k)
    SetData(SaturateCast<uint32_t>(values[k]), static_cast<uint32_t>(*row));
  const auto end = static_cast<uint32_t>(changes.LastRow() + 1);
  dataSet.RaiseRowCount(end);

  // The list is always made anew: what is left behind it names data sets that are gone.
  const uint32_t cells = GetCount();
  if (cells <= end) return;
  qor_udm_datacell_remove(GetDocumentId(), GetColumnId(), end, static_cast<int32_t>(cells - end),
                          false);
  changes.AddBlock(end, cells - 1);
}

// Functions over several data sets decide for themselves how many rows they fill. The data set
// grows with them, up to the last row that has a value.
void CalcStore::WriteBeyondRows(const Evaluation::ColumnValues& values,
                                const CalcCellChanges& changes, StoreCollection& dataSet) {
  WriteValues(values, changes);
  uint32_t rowCount = 0;
  size_t k = 0;
  for (auto row = changes.begin(); row != changes.end(); ++row, ++k)
    if (!std::isnan(values[k])) rowCount = static_cast<uint32_t>(*row + 1);
  dataSet.RaiseRowCount(rowCount);
}

void CalcStore::WriteValues(const Evaluation::ColumnValues& values,
                            const CalcCellChanges& changes) {
  const std::span<const double> all = values.Array();
  size_t k = 0;
  std::vector<double> copy;
  for (const auto& [first, last] : changes.GetBlocks()) {
    const size_t count = last - first + 1;
    std::span<const double> run;
    if (values.size() == 1) {
      copy.assign(count, values[0]);
      run = copy;
    } else if (k + count <= all.size()) {
      run = all.subspan(k, count);
    } else {
      copy.resize(count);
      values.Read(k, copy);
      run = copy;
    }
    Cells().Write(static_cast<uint32_t>(first), run, true);
    k += count;
  }
}

}  // namespace qor
