#include "src/dataworld/ColumnIndex.h"

#include <algorithm>
#include <typeinfo>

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

template <class Value>
Value Find(const std::unordered_map<uint32_t, Value>& map, uint32_t id, Value otherwise) {
  const auto entry = map.find(id);
  return entry == map.end() ? otherwise : entry->second;
}

}  // namespace

ColumnIndex::ColumnIndex(Stores stores) : mStores(std::move(stores)) {
  mByColumn.reserve(mStores.size());
  mByGroup.reserve(mStores.size());
  for (uint32_t position = 0; position < mStores.size(); ++position) {
    const auto& store = mStores[position];
    mByColumn.try_emplace(store->GetColumnId(), position);
    if (store->GetGroupId()) mByGroup.try_emplace(store->GetGroupId(), position);
    // Wide tables have thousands of these: spare them the casts.
    const DataStore& column = *store;
    if (typeid(column) == typeid(ManualStore)) continue;
    KeepFirst(mTimeStore, store);
    KeepFirst(mOffsetTimeStore, store);
    KeepFirst(mWavelengthStore, store);
    KeepFirst(mEventStore, store);
    if (auto sensorStore = std::dynamic_pointer_cast<SensorStore>(store))
      mBySensor.try_emplace(sensorStore->GetSensorId(), std::move(sensorStore));
    if (auto calculated = std::dynamic_pointer_cast<CalcStore>(store))
      AddCalculated(std::move(calculated));
  }
  for (const auto& store : mStores) mIsFollowed.push_back(!GetDependents(*store).empty());
}

void ColumnIndex::AddCalculated(std::shared_ptr<CalcStore> store) {
  auto equation = store->GetEquation();
  if (!equation || equation->IsEmpty()) return;
  mHasMultiDataset |= equation->MultiDataset();
  mReadsDataSets |= equation->ReadsDataSets();

  const size_t position = mCalculated.size();
  if (equation->GetType() == CalcStoreEq::kCenterOfMass) {
    for (const uint32_t columnId : equation->GetColumnIds())
      mFollowersOfColumn[columnId].push_back(position);
  } else if (equation->GetInputGroups().empty()) {
    mFollowersOfAll.push_back(position);
  } else {
    for (const uint32_t groupId : equation->GetInputGroups())
      mFollowersOfGroup[groupId].push_back(position);
  }
  mCalculated.push_back({std::move(store), std::move(equation)});
}

uint32_t ColumnIndex::PositionOf(uint32_t columnId) const {
  return Find(mByColumn, columnId, kNoPosition);
}

std::shared_ptr<DataStore> ColumnIndex::FindColumn(uint32_t columnId) const {
  const uint32_t position = PositionOf(columnId);
  return position == kNoPosition ? nullptr : mStores[position];
}

std::shared_ptr<DataStore> ColumnIndex::FindGroup(uint32_t groupId) const {
  const uint32_t position = Find(mByGroup, groupId, kNoPosition);
  return position == kNoPosition ? nullptr : mStores[position];
}

std::shared_ptr<SensorStore> ColumnIndex::FindSensor(uint32_t sensorId) const {
  return Find(mBySensor, sensorId, std::shared_ptr<SensorStore>());
}

std::vector<size_t> ColumnIndex::GetDependents(const DataStore& store) const {
  std::vector<size_t> result;
  const auto add = [&](const std::vector<size_t>& positions) {
    for (const size_t position : positions)
      if (mCalculated[position].store.get() != &store) result.push_back(position);
  };
  const auto group = mFollowersOfGroup.find(store.GetGroupId());
  if (group != mFollowersOfGroup.end()) add(group->second);
  const auto column = mFollowersOfColumn.find(store.GetColumnId());
  if (column != mFollowersOfColumn.end()) add(column->second);
  if (!mFollowersOfAll.empty() && !dynamic_cast<const CalcStore*>(&store)) add(mFollowersOfAll);
  return result;
}

}  // namespace qor
