/*
 * Collects which rows of which columns have changed and recalculates the columns that depend on
 * them. Update sorts the calculated columns so that each comes after its triggers, then
 * UpdateColumn derives the rows to compute from the triggers' changes, computes them and adds them
 * to the column's own entry in mChanges. The next columns read that entry, so a change travels
 * down the chain within one Update, and the order is essential. Columns in a circle come first and
 * are made to store nothing, so that the others can still be computed.
 */
#include "src/dataworld/CalcChangeSet.h"

#include <algorithm>
#include <chrono>
#include <cstdarg>

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// The attribute lets the compiler check the arguments against the format, as it does for printf.
__attribute__((format(printf, 1, 2))) void Trace(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Logger::Instance().LogArguments("NM", LogLevel::kTrace, format, arguments);
  va_end(arguments);
}

constexpr char kCircular[] =
    "CalcChangeSet::Sort: Detected circular dependency between calc columns ";

// The time since the last call, or since it was made.
class Stopwatch {
 public:
  // Each call starts the next interval, so successive calls time successive steps. The cast drops
  // fractions: 2.9 ms are returned as 2.0.
  double Milliseconds() {
    const auto now = std::chrono::steady_clock::now();
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(now - mStart);
    mStart = now;
    return static_cast<double>(elapsed.count());
  }

 private:
  std::chrono::steady_clock::time_point mStart = std::chrono::steady_clock::now();
};

// The column when it is calculated, else null.
std::shared_ptr<CalcStore> Calculated(const std::shared_ptr<DataStore>& store) {
  return std::dynamic_pointer_cast<CalcStore>(store);
}

// The column id alone doesn't decide it; the document has to be the same too.
bool IsSameColumn(const DataStore& a, const DataStore& b) {
  return a.GetColumnId() == b.GetColumnId() && a.GetDocumentId() == b.GetDocumentId();
}

}  // namespace

CalcChangeSet::CalcChangeSet(std::shared_ptr<StoreCollection> dataSet)
    : mDataSet(std::move(dataSet)) {}

// There is one entry per column id. A second change to the same column is merged into it instead
// of replacing it.
CalcChangeSet& CalcChangeSet::operator+=(const StoreChanges& changes) {
  const auto [entry, isNew] = mChanges.try_emplace(changes.GetStore()->GetColumnId(), changes);
  if (!isNew) entry->second += changes;
  return *this;
}

CalcChangeSet& CalcChangeSet::operator+=(const CalcChangeSet& other) {
  for (const auto& [id, changes] : other.mChanges) *this += changes;
  mFinal.insert(other.mFinal.begin(), other.mFinal.end());
  mLatest.insert(other.mLatest.begin(), other.mLatest.end());
  return *this;
}

// Both ends belong to the block, so a single row has first equal to last.
void CalcChangeSet::AddRows(const std::shared_ptr<DataStore>& store, uint64_t first,
                            uint64_t last) {
  mChanges.try_emplace(store->GetColumnId(), store).first->second.AddBlock(first, last);
}

// Makes an entry without rows when the column has none. Such an entry still takes part in sorting,
// but HasCellChangesForStore answers false for it.
StoreChanges& CalcChangeSet::GetCellChanges(const std::shared_ptr<CalcStore>& store) {
  return mChanges.try_emplace(store->GetColumnId(), store).first->second;
}

bool CalcChangeSet::HasCellChangesForStore(const std::shared_ptr<CalcStore>& store) const {
  const auto entry = mChanges.find(store->GetColumnId());
  return entry != mChanges.end() && entry->second.GetRowCount() != 0;
}

// Goes over the changes repeatedly and places each calculated column once all its calculated
// triggers are placed. If 5 is triggered by 8, and 8 only by measured data, the first pass places
// 8 and the second 5, giving 8, 5. A calculated trigger needs an entry of its own in mChanges,
// since otherwise it is never placed and the column waiting for it can't be either.
std::vector<uint32_t> CalcChangeSet::Sort() const {
  std::vector<uint32_t> order;
  std::set<uint32_t> placed;
  const auto fail = [](std::vector<uint32_t> ids, const std::string& message) {
    qor::Log(LogLevel::kError, "%s", message.c_str());
    throw circular_dependency(std::move(ids), message);
  };

  for (bool again = !mChanges.empty(); again;) {
    Trace("Start of a pass.");
    again = false;
    const size_t placedBefore = placed.size();
    std::set<std::pair<uint32_t, uint32_t>> waiting;

    for (const auto& [id, changes] : mChanges) {
      Trace("column %u", id);
      const auto store = Calculated(changes.GetStore());
      if (!store) {
        Trace("not CC, moving on");
        // Columns that aren't calculated count as placed but stay out of the order. Inserting them
        // again in later passes leaves the size unchanged, so it doesn't pass for progress.
        placed.insert(id);
        continue;
      }
      if (placed.contains(id)) continue;

      bool missing = false;
      for (const auto& [triggerId, trigger] : changes.GetTriggerStores()) {
        Trace("testing trigger %u", triggerId);
        if (IsSameColumn(*trigger, *store)) {
          Trace("trigger is self (%u)", triggerId);
          continue;
        }
        if (!Calculated(trigger)) {
          Trace("skipping non-CC trigger %u", triggerId);
          continue;
        }
        Trace("col %u has trigger %u", id, triggerId);
        if (placed.contains(triggerId)) {
          Trace("trigger already added");
          continue;
        }
        Trace("not found in already added map");
        // A column adds at most one pair per pass, and the pair is ordered by size. It can
        // therefore be there already only if the two wait for each other: 4 waiting for 7 and 7
        // for 4 both give (4, 7).
        if (!waiting.insert(std::minmax(id, triggerId)).second)
          fail({triggerId, id},
               kCircular + std::to_string(triggerId) + " and " + std::to_string(id));
        missing = true;
        break;
      }
      if (missing) {
        Trace("missing deps, requesting another pass");
        again = true;
      } else {
        Trace("Not missing deps, adding to added");
        placed.insert(id);
        order.push_back(id);
      }
      Trace("proceeding to next set of changes");
    }

    // A pass that placed nothing would repeat forever. This catches circles of three or more
    // columns; the ids listed also include columns that merely depend on such a circle.
    if (placed.size() == placedBefore && again) {
      std::vector<uint32_t> unplaced;
      std::string message = kCircular;
      for (const auto& entry : mChanges) {
        if (placed.contains(entry.first)) continue;
        unplaced.push_back(entry.first);
        message += std::to_string(entry.first) + " ";
      }
      fail(std::move(unplaced), message);
    }
    Trace("End of a pass");
  }
  return order;
}

// Returns only the members of circles, not the columns behind them: with 3 and 4 triggering each
// other and 6 triggered by 4, the result is 3 and 4. The callers use binary search on it, so it
// must stay in ascending order.
std::vector<uint32_t> CalcChangeSet::FindCycles() const {
  std::vector<uint32_t> result;
  for (const auto& entry : mChanges) {
    // Follow the triggers from this column; it is part of a cycle when that leads back to it.
    std::vector<uint32_t> ahead{entry.first};
    // The starting column is left out at first, so finding it here later means that a trigger led
    // back to it.
    std::set<uint32_t> seen;
    while (!ahead.empty()) {
      const auto changes = mChanges.find(ahead.back());
      ahead.pop_back();
      if (changes == mChanges.end()) continue;
      const auto store = Calculated(changes->second.GetStore());
      if (!store) continue;
      for (const auto& [triggerId, trigger] : changes->second.GetTriggerStores())
        if (!IsSameColumn(*trigger, *store) && seen.insert(triggerId).second)
          ahead.push_back(triggerId);
    }
    if (seen.contains(entry.first)) result.push_back(entry.first);
  }
  return result;
}

// `cycles` is written only when Sort fails, so callers pass it in empty. The columns in circles
// are then put in front of the sorted rest, because those that depend on them must be updated
// later.
std::vector<uint32_t> CalcChangeSet::SortWithCycles(std::vector<uint32_t>& cycles) const {
  try {
    return Sort();
  } catch (const circular_dependency&) {
    // Sort has said so in the log.
  }
  CalcChangeSet rest(mDataSet);
  cycles = FindCycles();
  const auto isCircular = [&](uint32_t id) { return std::ranges::binary_search(cycles, id); };
  for (const auto& [id, changes] : mChanges) {
    if (isCircular(id)) continue;
    // This copy serves only for sorting, so it carries the triggers but no rows. Leaving out the
    // circular triggers lets the columns behind a circle be placed.
    StoreChanges reduced(changes.GetStore());
    for (const auto& [triggerId, trigger] : changes.GetTriggerStores())
      if (!isCircular(triggerId)) reduced.AddTriggerStore(trigger);
    rest += reduced;
  }
  std::vector<uint32_t> order = rest.Sort();
  order.insert(order.begin(), cycles.begin(), cycles.end());
  return order;
}

// Extends `changes` by the rows that the triggers' changes affect. The triggers must have been
// updated before, since their entries are read as they stand now.
void CalcChangeSet::AddReachedRows(StoreChanges& changes, const CalcStore& store) const {
  std::vector<const StoreChanges*> triggers;
  for (const auto& [triggerId, trigger] : changes.GetTriggerStores()) {
    const auto entry = mChanges.find(triggerId);
    if (entry == mChanges.end() || IsSameColumn(*trigger, store)) continue;
    if (!entry->second.GetBlocks().empty()) triggers.push_back(&entry->second);
  }
  // Without this, a column whose triggers have no changed rows would still be recalculated in full
  // where its reach is everything.
  if (triggers.empty()) return;

  const RowReach reach = store.GetRowReach(*mDataSet);
  const uint64_t rowCount = mDataSet->GetRowCount();
  for (const StoreChanges* trigger : triggers) {
    if (reach.singleCell) {
      changes.AddBlock(0, 0);
    } else if (reach.all) {
      // At least one row, so that columns behind this one hear that it became shorter.
      changes.AddBlock(0, std::max<uint64_t>(rowCount, 1) - 1);
    } else if (reach.toEnd) {
      // Everything from the first changed row on is affected, and `widen` rows before it, but not
      // below row 0: first 10 and widen 2 give 8, first 3 and widen 5 give 0. With 20 rows and a
      // trigger changed up to row 24 the block ends at 24, so that columns behind this one hear of
      // removed rows too.
      const uint64_t first = trigger->GetBlocks().front().first;
      changes.AddBlock(first - std::min<uint64_t>(first, reach.widen),
                       std::max<uint64_t>(rowCount, trigger->GetBlocks().back().second + 1) - 1);
    } else {
      changes.AddBlocksWithOffset(*trigger, reach.widen);
    }
  }
}

// Circles that sorting doesn't see: the shortest one, and those that lead through other data sets.
bool CalcChangeSet::ReadsItself(const CalcStore& store) const {
  // An equation that reads other data sets can come back to its group through them, which only the
  // world can tell. For the others it is enough to look for the group among the direct inputs.
  const uint32_t groupId = store.GetGroupId();
  const auto equation = store.GetEquation();
  const bool readsItself = equation->ReadsDataSets()
                               ? mDataSet->World().IsComputedFromItself(groupId)
                               : std::ranges::count(equation->GetInputGroups(), groupId) != 0;
  if (readsItself)
    qor::Log(LogLevel::kError, "%s%u and %u", kCircular, store.GetColumnId(), store.GetColumnId());
  return readsItself;
}

// `changes` is the column's entry in mChanges itself, so what is added here is what later columns
// see. That holds for an early return as well: the reached rows stay recorded although nothing was
// computed.
void CalcChangeSet::UpdateColumn(StoreChanges& changes, const std::shared_ptr<CalcStore>& store,
                                 bool isInCycle) {
  const auto equation = store->GetEquation();
  // One that was removed while it waited must not add rows.
  if (!equation || equation->IsEmpty() || !mDataSet->HasStore(store->GetColumnId())) return;
  const bool isCircular = isInCycle || ReadsItself(*store);
  const bool isWhole = isCircular || equation->ReadsDataSets();
  // Rows of its own have moved: the client has other values there, also where none comes to differ.
  CalcCellChanges moved = changes;
  if (!isWhole) AddReachedRows(changes, *store);
  CalcCellChanges computed = changes;
  if (!isWhole) {
    // Reached rows may lie beyond the present end. They are cut from what is computed but kept in
    // `changes`.
    const uint32_t rowCount = mDataSet->GetRowCount();
    computed.LimitToRows(rowCount);
    // A circle may open elsewhere, without a change of any input.
    const bool triesAgain = store->HoldsNothing() && rowCount;
    if (computed.GetBlocks().empty() && !triesAgain) return;
  }

  Stopwatch stopwatch;
  if (isCircular) {
    store->StoreNothing(computed, *mDataSet);
  } else {
    store->ComputeAndStore(computed, mDataSet);
  }
  Trace("CalcChangeSet::Update(): CC %u compute took %.1f ms.", store->GetColumnId(),
        stopwatch.Milliseconds());

  // Limited only now, because computing may have changed the number of values in the column.
  moved.LimitToRows(store->GetCount());
  computed << moved;
  // Rows may have been added around empty cells; what follows this column hears of them.
  changes << computed;
  const DataWorld& world = mDataSet->World();
  // Blocks include their last row, so 4 to 9 is passed on as 6 rows from row 4.
  for (const auto& [first, last] : computed.GetBlocks())
    world.UpdateDataForColumn(store, static_cast<int>(first),
                              static_cast<uint32_t>(last - first + 1));
  Trace("CalcChangeSet::Update(): DCC update took %.1f ms.", stopwatch.Milliseconds());

  if (mLatest.contains(store->GetColumnId())) {
    world.OnColumnUpdated(store->GetColumnId());
    store->SetLatest(store->_GetNth(0));
    world.OnLiveReadoutChanged(store);
  }
}

void CalcChangeSet::Update() {
  Stopwatch stopwatch;
  std::vector<uint32_t> cycles;
  const std::vector<uint32_t> order = SortWithCycles(cycles);
  Trace("CalcChangeSet::Update(): sort took %.1f ms.", stopwatch.Milliseconds());

  for (const uint32_t id : order) {
    const auto entry = mChanges.find(id);
    if (entry == mChanges.end()) {
      qor::Log(LogLevel::kWarning, "Could not lookup changes for column %u", id);
      continue;
    }
    StoreChanges& changes = entry->second;
    // A failure is confined to its column: the remaining ones are still computed, and the flush
    // after the loop still takes place.
    try {
      // After a successful sort `cycles` is empty, so no column is treated as part of a circle.
      UpdateColumn(changes, Calculated(changes.GetStore()), std::ranges::binary_search(cycles, id));
    } catch (const std::exception& error) {
      qor::Log(LogLevel::kError, "Could not compute column %u: %s", id, error.what());
    }
  }
  Trace("CalcChangeSet::Update(): Changes update took %.1f ms.", stopwatch.Milliseconds());

  // Flushed once after all columns rather than after each.
  mDataSet->World().FlushDirtyRows();
  Trace("CalcChangeSet::Update(): DCC flush took %.1f ms.", stopwatch.Milliseconds());
}

void CalcChangeSet::Log() const {
  // Tested first because the sorting below is done for the log alone.
  if (mChanges.empty() || !WouldLog()) return;

  qor::Log("%s ----------------- start -----------------", "Log");
  std::vector<uint32_t> cycles;
  const std::vector<uint32_t> order = SortWithCycles(cycles);
  std::string line = "Evaluation order: ";
  for (const uint32_t id : order) line += std::to_string(id) + " ";
  qor::Log(line);
  for (const uint32_t id : order) {
    qor::Log("  CalcChangeSet: col %u", id);
    mChanges.at(id).Log();
  }
  qor::Log("%s ----------------- end -----------------", "Log");
}

}  // namespace qor
