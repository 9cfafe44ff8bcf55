// How calculated columns follow the columns that they are computed from.

#include <algorithm>
#include <cmath>

#include "src/dataworld/CalcChangeSet.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/functions/Database.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// Whether the formula calls a function whose name contains the text, which is in lower case.
bool CallsFunction(const Expression& expression, const char* text) {
  bool found = false;
  expression.TraverseSymbols([&](const std::shared_ptr<_Symbol>& symbol) {
    if (symbol->GetType() != SymbolType::kFunction) return;
    // The cast is sound only because every symbol that is not a kFunction has been turned away
    // just above.
    const std::string& name = static_cast<const Function&>(*symbol).GetValue().name;
    found |= Functions::ToLower(name).find(text) != std::string::npos;
  });
  return found;
}

// Such as "Absorbance @ 525 nm".
bool NamesWavelength(const std::string& name) {
  return name.ends_with(" nm") && name.find(" @ ") != std::string::npos;
}

}  // namespace

// ---- noting changes: any thread

void StoreCollection::CheckCalcColumns(uint32_t columnId, int firstRow, uint32_t count, bool full) {
  const auto index = GetIndex();
  const auto store = index->FindColumn(columnId);
  if (!count || firstRow < 0 || !store) return;
  const auto calculated = std::dynamic_pointer_cast<CalcStore>(store);
  // A plain column that no formula reads can still matter: its rows may be new to the data set,
  // and new rows belong to the calculated columns too. So the early return also needs mCoveredRows
  // to have caught up, unless there are no calculated columns at all.
  if (!calculated && index->GetDependents(*store).empty() && !World().HasMultiDatasetColumns() &&
      (index->GetCalculated().empty() || mCoveredRows >= mRowCount))
    return;

  // The sum is done in 64 bits because an int row plus a uint32_t count can exceed 32 bits. The
  // range is inclusive: firstRow 10 and count 5 give rows 10 to 14. A count of 0 was turned away
  // above, so last never falls below first.
  uint64_t first = static_cast<uint64_t>(firstRow);
  uint64_t last = first + count - 1;
  if (calculated) {
    const auto equation = calculated->GetEquation();
    // Such a column has its value in row 0 alone, so any range asked for comes down to that row.
    if (equation && equation->ZeroCellOnly()) first = last = 0;
  }
  ChangePending(20, [&](CalcChangeSet& changes) {
    changes.AddRows(store, first, last);
    if (full) changes.SetFinal(columnId);
  });
}

// Merges a prepared set into the pending one. An empty set stops here, as it would otherwise
// create a pending set and post an update with nothing to do.
void StoreCollection::ScheduleCalcColumnUpdate(std::shared_ptr<CalcChangeSet> changes,
                                               uint64_t delayMs) {
  if (!changes || changes->IsEmpty()) return;
  ChangePending(delayMs, [&](CalcChangeSet& pending) { pending += *changes; });
}

// Applies the change to the pending set under mPendingMutex, creating the set if there is none.
// Only the call that creates it posts the work item; later calls join that update and their delay
// is ignored. For example, a change with delay 0 that arrives after one with delay 20 still waits
// for the first one's item. The change runs with the mutex held, so it should stay short and must
// not call back into this method.
template <class Change>
void StoreCollection::ChangePending(uint64_t delayMs, const Change& change) {
  {
    MutexLock lock(mPendingMutex);
    const bool isFirst = !mPending;
    if (isFirst) mPending = std::make_shared<CalcChangeSet>(shared_from_this());
    change(*mPending);
    if (!isFirst) return;
  }
  // The set is taken at the earliest by this very item, so it may be posted after the lock.
  mWorld.GetHost().GetMessageLoop().PostWork(
      [dataSet = shared_from_this(), lifetime = mWorld.GetHost().GetLifetime()] {
        if (const auto alive = lifetime.lock()) {
          dataSet->PerformCalcColumnUpdate();
        } else {
          dataSet->Uninit();  // nothing is left to compute for, and the changes hold the data set
        }
      },
      delayMs);
}

// ---- computing: the experiment's loop

bool StoreCollection::PerformCalcColumnUpdate() {
  std::shared_ptr<CalcChangeSet> changes;
  {
    // Swapping leaves mPending null, so a change that arrives during the computing below starts a
    // new set with its own work item and does not touch the set in use.
    MutexLock lock(mPendingMutex);
    changes.swap(mPending);
  }
  if (!changes) return false;
  // The order matters: new rows put further calculated columns into the set, GetCalcChangeSet then
  // follows the dependents of everything in it, and only the completed set is computed.
  AddNewRows(*changes);
  GetCalcChangeSet(*changes);
  changes->Log();
  changes->Update();
  if (GetIndex()->ReadsDataSets()) FollowNewRows(0);  // such columns may have added some
  if (World().HasMultiDatasetColumns()) World().CheckMultiDatasetCalcColumns(*this, *changes);
  return true;
}

// For rows that came without a change of any cell.
void StoreCollection::FollowNewRows(uint64_t delayMs) {
  // An empty change is enough: it gets an update posted, and PerformCalcColumnUpdate adds the
  // uncovered rows itself.
  if (mCoveredRows < mRowCount) ChangePending(delayMs, [](CalcChangeSet&) {});
}

// A new row belongs to every column, also to those whose inputs don't reach that far: a formula may
// have a value where they have none.
void StoreCollection::AddNewRows(CalcChangeSet& changes) {
  // The row count is read once, so rows that arrive after this stay above mCoveredRows and are
  // picked up by a later update. With 10 rows covered and 15 present, rows 10 to 14 are added. If
  // the count has shrunk, the exchange lowers mCoveredRows as well, and rows that grow back count
  // as new.
  const uint32_t rowCount = mRowCount;
  const uint32_t covered = mCoveredRows.exchange(rowCount);
  if (covered >= rowCount) return;
  for (const auto index = GetIndex(); const auto& [store, equation] : index->GetCalculated()) {
    if (equation->ReturnsDatasetIds() || equation->UpdateOnEndOfCollectionOnly()) continue;
    if (!equation->ZeroCellOnly()) {
      changes.AddRows(store, covered, rowCount - 1);
    } else if (covered == 0) {
      // Row 0 is new only once, when nothing was covered before; later rows don't concern such a
      // column.
      changes.AddRows(store, 0, 0);
    }
  }
}

// Extends the set to everything that depends on it, directly or through other calculated columns.
// If B reads A and C reads B, a change of A brings in B, and B as a trigger brings in C. A column
// is queued again only when it is new to the set or turns final, at most twice in all, so the loop
// ends even if columns read each other in a circle.
void StoreCollection::GetCalcChangeSet(CalcChangeSet& changes) const {
  const auto index = GetIndex();
  std::vector<std::shared_ptr<DataStore>> triggers;
  // The starting columns are copied out first because the loop below adds entries to the same set.
  for (const auto& entry : changes.GetChanges()) triggers.push_back(entry.second.GetStore());

  while (!triggers.empty()) {
    const auto trigger = std::move(triggers.back());
    triggers.pop_back();
    const bool isFinal = changes.IsFinal(trigger->GetColumnId());
    Log(LogLevel::kTrace, "%s, %d: getting changes for trigger group %u", __func__, __LINE__,
        trigger->GetGroupId());

    for (const size_t position : index->GetDependents(*trigger)) {
      const auto& [store, equation] = index->GetCalculated()[position];
      if (!isFinal && equation->UpdateOnEndOfCollectionOnly()) continue;
      const uint32_t columnId = store->GetColumnId();
      Log(LogLevel::kTrace, "%s, %d: processing col %u", __func__, __LINE__, columnId);

      // Both questions must be asked before the calls below, which put the column into the set and
      // mark it final.
      const bool isNew = !changes.GetChanges().contains(columnId);
      const bool becomesFinal = isFinal && !changes.IsFinal(columnId);
      changes.GetCellChanges(store).AddTriggerStore(trigger);
      if (becomesFinal) changes.SetFinal(columnId);
      // A column that turns final later is followed once more, so that the mark reaches its
      // dependents, including the end-of-collection ones that were skipped while it was not final.
      if (isNew || becomesFinal) triggers.push_back(store);
    }
  }
}

void StoreCollection::CheckMultiDatasetCalcColumns(const CalcChangeSet& changes) {
  const auto index = GetIndex();
  if (!index->HasMultiDataset()) return;

  auto own = std::make_shared<CalcChangeSet>(shared_from_this());
  for (const auto& [columnId, columnChanges] : changes.GetChanges()) {
    // Columns without changed blocks give the multi-dataset columns nothing to follow.
    if (columnChanges.GetBlocks().empty()) continue;
    for (const size_t position : index->GetDependents(*columnChanges.GetStore())) {
      const auto& [store, equation] = index->GetCalculated()[position];
      if (!equation->MultiDataset()) continue;
      own->GetCellChanges(store);
      own->SetFinal(store->GetColumnId());
    }
  }
  ScheduleCalcColumnUpdate(std::move(own), 0);
}

void StoreCollection::CheckDataSetsCalcColumns() {
  const auto index = GetIndex();
  if (!index->ReadsDataSets()) return;
  auto changes = std::make_shared<CalcChangeSet>(shared_from_this());
  for (const auto& [store, equation] : index->GetCalculated()) {
    if (!equation->ReadsDataSets()) continue;
    changes->GetCellChanges(store);
    changes->SetFinal(store->GetColumnId());
  }
  ScheduleCalcColumnUpdate(std::move(changes));
}

// ---- other reasons to compute

void StoreCollection::Recompute(const std::shared_ptr<CalcStore>& store) {
  CheckCalcColumns(store->GetColumnId(), 0, GetRowCount(), true);
  // With no rows, CheckCalcColumns returns at its count check, so this is the only way such a
  // column gets computed in an empty data set. It schedules all columns that read data sets, not
  // just this one.
  if (!GetRowCount()) CheckDataSetsCalcColumns();  // those have rows of their own
}

// For causes that are not a change of cells, such as a variable or a setting, which the dependents
// in the index would not reveal. Each matching column is recomputed over all rows.
template <class Condition>
void StoreCollection::RecomputeIf(const Condition& condition) {
  for (const auto index = GetIndex(); const auto& [store, equation] : index->GetCalculated())
    if (condition(*equation)) Recompute(store);
}

bool StoreCollection::CheckCalcColumns(const std::string& name) {
  RecomputeIf([&](const CalcStoreEq& equation) {
    return equation.GetPackage().GetVariableIds().contains(name);
  });
  return true;
}

// The name is matched by part, so any function with "derivative" in its name counts. The variable
// is checked as well, for formulas that use the point setting without such a function.
void StoreCollection::DerivativePointsChanged() {
  RecomputeIf([](const CalcStoreEq& equation) {
    return CallsFunction(equation.GetPackage().GetExpression(), "derivative") ||
           equation.GetPackage().GetVariableIds().contains("$__rateBasedDerivativePts");
  });
}

void StoreCollection::SmoothingPointsChanged() {
  RecomputeIf([](const CalcStoreEq& equation) {
    return CallsFunction(equation.GetPackage().GetExpression(), "smooth");
  });
}

bool StoreCollection::UpdateOnEndOfCollectionOnlyCalcColumn(
    const std::shared_ptr<DataStore>& store) {
  const auto calculated = std::dynamic_pointer_cast<CalcStore>(store);
  const auto equation = calculated ? calculated->GetEquation() : nullptr;
  return equation && equation->UpdateOnEndOfCollectionOnly();
}

void StoreCollection::UpdateEndOfCollectionCalcColumns() {
  for (const auto index = GetIndex(); const auto& [store, equation] : index->GetCalculated()) {
    // The other columns have followed their inputs during collection. These were held back by
    // GetCalcChangeSet, and the final mark set below is what lets their dependents through.
    if (!equation->UpdateOnEndOfCollectionOnly()) continue;
    const uint32_t columnId = store->GetColumnId();
    CheckCalcColumns(columnId, 0, GetRowCount(), true);
    if (equation->ZeroCellOnly() && GetRowCount())
      ChangePending(20, [&](CalcChangeSet& changes) { changes.SetLatestAfterUpdate(columnId); });
  }
  if (mHasMovedRows.exchange(false)) ReportMovedStrikes();
  World().OnDataSetUpdated(mDataSetId);
}

bool StoreCollection::UpdateCalcStoreEq(int columnId, const DataGroupParams& params) {
  const auto store =
      std::dynamic_pointer_cast<CalcStore>(GetDataStore(static_cast<uint32_t>(columnId)));
  if (!store) return true;

  CalcStoreEq equation(params.calcEquation, params.expression, GetDocumentId());
  const auto present = store->GetEquation();
  // An equal equation is left alone to spare a full recompute, except for kCenterOfMass, which is
  // set again each time.
  if (equation.GetType() != CalcStoreEq::kCenterOfMass && present && *present == equation) {
    Log("Custom equation has not changed, NOP");
    return true;
  }
  int position = 0;
  for (const uint32_t groupId : params.calcDependentGroups) {
    // The id is tried as a group id first and as a column id only if no group has it.
    auto dependency = GetDataStoreByGroupId(groupId);
    if (!dependency) dependency = GetDataStore(groupId);
    if (dependency) {
      equation.SetColumn(position, dependency->GetColumnId(), dependency->GetGroupId());
    } else {
      Log("StoreCollection::UpdateCalcStoreEq: unable to find store for storeId=%d", columnId);
    }
    // The position advances even when a column was not found, so the others keep their places: if
    // the second of three ids is unknown, the third still goes to position 2.
    ++position;
  }
  // The equation must be in place before Recompute, which reads it back to choose the rows.
  store->SetEquation(equation, *this);
  Recompute(store);
  return true;
}

// Works out what the direct dependents would give for one value of the column, without scheduling
// an update. Columns with more than one input are left out, as a single value doesn't determine
// them. NaN results are dropped, and an entry already in results is kept. False means that the
// column is unknown; true may come with no results.
bool StoreCollection::ComputeCalcColumnsForValue(int columnId, double value,
                                                 std::map<uint32_t, double>& results) const {
  const auto index = GetIndex();
  const auto source = index->FindColumn(static_cast<uint32_t>(columnId));
  if (!source) return false;
  for (const size_t position : index->GetDependents(*source)) {
    const auto& [store, equation] = index->GetCalculated()[position];
    if (equation->GetNumDependentColumns() != 1) continue;
    const double result = store->ComputeForValue(*source, value);
    if (!std::isnan(result)) results.try_emplace(store->GetColumnId(), result);
  }
  return true;
}

// ---- live values

void StoreCollection::OnLiveReadoutChanged(const DataStore& store) {
  // The column is looked up by id in this data set, and the call does nothing if it has none or
  // has no latest value.
  const auto own = GetDataStore(store.GetColumnId());
  double latest;
  if (own && own->GetLatest(latest)) SetDependentLatest(own, latest);
}

// The calculated columns that read this one.
std::vector<std::shared_ptr<CalcStore>> StoreCollection::GetLiveFollowers(
    const DataStore& store) const {
  std::vector<std::shared_ptr<CalcStore>> followers;
  const auto index = GetIndex();
  for (const size_t position : index->GetDependents(store)) {
    const auto& [calculated, equation] = index->GetCalculated()[position];
    if (equation->GetNumDependentColumns()) followers.push_back(calculated);
  }
  return followers;
}

void StoreCollection::SetDependentLatest(const std::shared_ptr<DataStore>& store, double latest) {
  for (const auto& follower : GetLiveFollowers(*store)) follower->SetLatest(store, latest);
}

// Lists the store and all that follow it, nearest first. The list grows while it is walked, so the
// loop goes by index, as push_back may invalidate iterators. The check for duplicates ends circles
// and lists a shared follower once: if B and C read A and D reads both, the result is A, B, C, D.
StoreCollection::Stores StoreCollection::GetLiveChain(std::shared_ptr<DataStore> store) const {
  Stores chain{std::move(store)};
  for (size_t i = 0; i < chain.size(); ++i)
    for (const auto& follower : GetLiveFollowers(*chain[i]))
      if (std::ranges::count(chain, follower) == 0) chain.push_back(follower);
  return chain;
}

void StoreCollection::ResetSelectedWavelength() const {
  for (const auto& store : GetDataStores<SensorStore>()) {
    const auto& group = store->GetGroup();
    if (group) {
      group->SetWavelength(0.0);
      group->NotifyParams();
    }
    const auto sensor = store->GetSensor();
    // The group's wavelength is cleared for every sensor column, but the selection and the name
    // only for sensors in spectrum mode.
    if (!sensor || !sensor->IsSpectrumDataMode()) continue;
    sensor->SetSelectedWavelength(0.0);
    const auto conversion = sensor->GetActiveConversion();
    // Any other name is the user's own.
    if (group && conversion && NamesWavelength(group->GetParams()->name))
      group->SetName(conversion->GetColumnName(), false, false);
  }
}

}  // namespace qor
