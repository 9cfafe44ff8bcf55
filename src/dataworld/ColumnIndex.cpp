/*
 * Builds lookup tables over a data set's columns and answers from them by id, position or
 * dependency. One constructor puts a whole list of stores into a single part and collects their
 * roles; the other appends one column, reuses the roles and merges short parts at the end. Lookups
 * by column or group go through the parts in order, while sensors and dependents come from the
 * shared roles.
 */
#include "src/dataworld/ColumnIndex.h"

#include <typeinfo>
#include <utility>

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/EventStore.h"
#include "src/dataworld/ManualStore.h"
#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/WavelengthStore.h"

namespace qor {
namespace {

// Keeps the first store of its kind.
template <class T>
void KeepFirst(std::shared_ptr<T>& first, const std::shared_ptr<DataStore>& store) {
  if (!first) first = std::dynamic_pointer_cast<T>(store);
}

}  // namespace

ColumnIndex::ColumnIndex(Stores stores) {
  auto roles = std::make_shared<Roles>();
  for (const auto& store : stores) {
    // Wide tables have thousands of these: spare them the casts.
    const DataStore& column = *store;
    // Compares the exact type, so a class derived from ManualStore would still be looked at.
    if (typeid(column) != typeid(ManualStore)) roles->Add(store);
  }
  mRoles = std::move(roles);
  mParts.push_back(std::make_shared<const Part>(std::move(stores), 0));
}

// Shares the roles unchanged, since a plain ManualStore has none. A store with a role needs an
// index built from the whole list.
ColumnIndex::ColumnIndex(const ColumnIndex& former, std::shared_ptr<ManualStore> last)
    : mRoles(former.mRoles), mParts(former.mParts) {
  // Parts that are no longer than what follows them are joined with it. So a column is copied only
  // a few times, however many come after it.
  Stores stores{std::move(last)};
  uint32_t first = mParts.back()->first + static_cast<uint32_t>(mParts.back()->stores.size());
  // With parts of 4, 2 and 1 columns, the new one joins 1, then 2, then 4, which leaves one part
  // of 8 starting at 0. With parts of 4 and 2 it stays alone and starts at 6.
  for (; !mParts.empty() && mParts.back()->stores.size() <= stores.size(); mParts.pop_back()) {
    const Part& joined = *mParts.back();
    stores.insert(stores.begin(), joined.stores.begin(), joined.stores.end());
    first = joined.first;
  }
  mParts.push_back(std::make_shared<const Part>(std::move(stores), first));
}

// ---- columns

ColumnIndex::Part::Part(Stores ownStores, uint32_t firstPosition)
    : stores(std::move(ownStores)), first(firstPosition) {
  byColumn.reserve(stores.size());
  byGroup.reserve(stores.size());
  for (uint32_t place = 0; place < stores.size(); ++place) {
    // An id that occurs twice keeps its first place, because try_emplace doesn't overwrite. Group
    // id 0 counts as no group and isn't entered.
    byColumn.try_emplace(stores[place]->GetColumnId(), place);
    if (stores[place]->GetGroupId()) byGroup.try_emplace(stores[place]->GetGroupId(), place);
  }
}

const ColumnIndex::Stores& ColumnIndex::GetStores() const {
  if (mParts.size() == 1) return mParts.front()->stores;
  // Threads may share one index, so the joined list is built under the flag, once, and only read
  // from then on.
  std::call_once(mJoined, [this] {
    for (const auto& part : mParts)
      mStores.insert(mStores.end(), part->stores.begin(), part->stores.end());
  });
  return mStores;
}

bool ColumnIndex::IsLast(const DataStore& store) const {
  const Stores& last = mParts.back()->stores;
  return !last.empty() && last.back().get() == &store;
}

std::pair<const ColumnIndex::Part*, uint32_t> ColumnIndex::Find(Places Part::*places,
                                                                uint32_t id) const {
  for (const auto& part : mParts) {
    const auto entry = (*part.*places).find(id);
    if (entry != (*part.*places).end()) return {part.get(), entry->second};
  }
  return {};
}

std::shared_ptr<DataStore> ColumnIndex::FindColumn(uint32_t columnId) const {
  const auto [part, place] = Find(&Part::byColumn, columnId);
  return part ? part->stores[place] : nullptr;
}

std::shared_ptr<DataStore> ColumnIndex::FindGroup(uint32_t groupId) const {
  const auto [part, place] = Find(&Part::byGroup, groupId);
  return part ? part->stores[place] : nullptr;
}

uint32_t ColumnIndex::PositionOf(uint32_t columnId) const {
  const auto [part, place] = Find(&Part::byColumn, columnId);
  // Places count from the start of their part: place 1 in a part that starts at 4 is position 5.
  return part ? part->first + place : kNoPosition;
}

// ---- what they do

void ColumnIndex::Roles::Add(const std::shared_ptr<DataStore>& store) {
  KeepFirst(timeStore, store);
  KeepFirst(offsetTimeStore, store);
  KeepFirst(wavelengthStore, store);
  KeepFirst(eventStore, store);
  // The id is read before the pointer is given up: std::move is only a cast, and try_emplace takes
  // the pointer after its arguments have been evaluated.
  if (auto sensorStore = std::dynamic_pointer_cast<SensorStore>(store))
    bySensor.try_emplace(sensorStore->GetSensorId(), std::move(sensorStore));
  if (auto calculatedStore = std::dynamic_pointer_cast<CalcStore>(store))
    AddCalculated(std::move(calculatedStore));
}

void ColumnIndex::Roles::AddCalculated(std::shared_ptr<CalcStore> store) {
  auto equation = store->GetEquation();
  if (!equation || equation->IsEmpty()) return;
  hasMultiDataset |= equation->MultiDataset();
  readsDataSets |= equation->ReadsDataSets();

  // The place that the store gets in the push_back at the end; nothing may be added to the list in
  // between.
  const size_t position = calculated.size();
  if (equation->GetType() == CalcStoreEq::kCenterOfMass) {
    for (const uint32_t columnId : equation->GetColumnIds())
      followersOfColumn[columnId].push_back(position);
  } else if (equation->GetInputGroups().empty()) {
    followersOfAll.push_back(position);
  } else {
    for (const uint32_t groupId : equation->GetInputGroups())
      followersOfGroup[groupId].push_back(position);
  }
  calculated.push_back({std::move(store), std::move(equation)});
}

std::shared_ptr<SensorStore> ColumnIndex::FindSensor(uint32_t sensorId) const {
  const auto entry = mRoles->bySensor.find(sensorId);
  return entry == mRoles->bySensor.end() ? nullptr : entry->second;
}

// AddCalculated files a column in just one of the three tables, so their answers don't overlap.
// They are appended table by table, so the result as a whole needn't be in column order.
std::vector<size_t> ColumnIndex::GetDependents(const DataStore& store) const {
  std::vector<size_t> result;
  const auto add = [&](const std::vector<size_t>& positions) {
    for (const size_t position : positions)
      if (mRoles->calculated[position].store.get() != &store) result.push_back(position);
  };
  const auto addOf = [&](const auto& followers, uint32_t id) {
    const auto entry = followers.find(id);
    if (entry != followers.end()) add(entry->second);
  };
  addOf(mRoles->followersOfGroup, store.GetGroupId());
  addOf(mRoles->followersOfColumn, store.GetColumnId());
  if (!mRoles->followersOfAll.empty() && !dynamic_cast<const CalcStore*>(&store))
    add(mRoles->followersOfAll);
  return result;
}

}  // namespace qor
