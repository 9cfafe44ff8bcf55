// Answers that are put together from the data model and its document.

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataSetOfColumn.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/host/Logger.h"

namespace qor {

// Returns the column ids that the equation of this column's own store reports. Other columns are
// not searched for equations that use `columnId`.
std::vector<uint32_t> DataWorld::GetDependentColumns(uint32_t columnId) const {
  const auto store = FindStoreForColumn(columnId);
  if (!store) {
    // The data set is looked up just to log which step failed; the result is empty either way.
    const auto dataSetId = DataSetOfColumn(GetExperimentId(), columnId);
    if (!dataSetId) {
      Log("Failed to look up column info for %u", columnId);
    } else if (!GetStoreCollectionForDataset(*dataSetId)) {
      Log("Failed to locate collection for dataset %u", *dataSetId);
    }
    return {};
  }
  // The cast gives null for a store that is not calculated. That case and a calculated store
  // without an equation both end in an empty list.
  const auto calculated = std::dynamic_pointer_cast<CalcStore>(store);
  const auto equation = calculated ? calculated->GetEquation() : nullptr;
  return equation ? equation->GetColumnIds() : std::vector<uint32_t>();
}

// The ids come in the order of GetStoreCollections(), the same order in which
// GetStoresForGroupId() returns its stores.
std::vector<uint32_t> DataWorld::GetDatasetIdsForGroupId(uint32_t groupId) const {
  std::vector<uint32_t> ids;
  for (const auto& dataSet : GetStoreCollections())
    if (dataSet->GetDataStoreByGroupId(groupId)) ids.push_back(dataSet->GetId());
  return ids;
}

// A data set whose info cannot be read is skipped. The names can therefore be fewer than the ids
// and must not be paired with them by index.
std::vector<std::string> DataWorld::GetDatasetNamesForGroupId(uint32_t groupId) const {
  std::vector<std::string> names;
  for (const uint32_t dataSetId : GetDatasetIdsForGroupId(groupId)) {
    _QorUdmDatasetInfo info;
    info.mask = kQorUdmDatasetName;
    if (!qor_udm_dataset_get_info(GetExperimentId(), dataSetId, &info)) continue;
    // A null name still adds an entry, as an empty string. The text is copied here because the
    // info is destroyed on the next line.
    names.emplace_back(info.name ? info.name : "");
    qor_udm_dataset_info_destroy(&info);
  }
  return names;
}

std::vector<std::shared_ptr<DataStore>> DataWorld::GetStoresForGroupId(uint32_t groupId) const {
  std::vector<std::shared_ptr<DataStore>> stores;
  for (const auto& dataSet : GetStoreCollections())
    if (auto store = dataSet->GetDataStoreByGroupId(groupId)) stores.push_back(std::move(store));
  return stores;
}

// An unknown name gives an empty list, just like a group that no data set has.
std::vector<std::string> DataWorld::GetDatasetNamesForGroupName(const std::string& name) const {
  const auto group = mGroups.GetGroupByName(name);
  return group ? GetDatasetNamesForGroupId(group->GetGroupId()) : std::vector<std::string>();
}

std::vector<std::shared_ptr<DataStore>> DataWorld::GetStoresForGroupName(
    const std::string& name) const {
  const auto group = mGroups.GetGroupByName(name);
  return group ? GetStoresForGroupId(group->GetGroupId())
               : std::vector<std::shared_ptr<DataStore>>();
}

// A `sourceId` of 0 searches all sources of the document, any other value checks that one alone.
// The first data relay wins; without one the dictionary stays empty.
pp::VarDictionary DataWorld::GetDataRelaySource(uint32_t sourceId) const {
  const uint32_t documentId = GetExperimentId();
  std::vector<uint32_t> candidates{sourceId};
  if (!sourceId) {
    // Resizing also disposes of the initial 0: with no sources the list becomes empty and the loop
    // below does not run, with three sources all three entries are overwritten.
    candidates.resize(qor_udm_source_count(documentId));
    Log("Document %u, got %u sources", documentId, static_cast<unsigned>(candidates.size()));
    for (uint32_t i = 0; i < candidates.size(); ++i) {
      candidates[i] = qor_udm_source_get_nth(documentId, i);
      Log("%d-th sourceId: %u", i, candidates[i]);
    }
  }

  pp::VarDictionary result;
  for (const uint32_t id : candidates) {
    _QorUdmSourceInfo info;
    if (!qor_udm_source_get_info(documentId, id, &info)) continue;
    // Kept in a variable because the info has to be destroyed before the loop may be left.
    const bool found = info.type == kQorUdmSourceDataRelay;
    if (found) {
      // A missing name or address leaves its key out, while `sourceId` is set for every relay
      // found.
      if (info.relay_name) result.Set("name", info.relay_name);
      if (info.relay_address) result.Set("uri", info.relay_address);
      result.Set("sourceId", static_cast<int32_t>(id));
    }
    qor_udm_source_info_destroy(&info);
    if (found) break;
  }
  return result;
}

void DataWorld::DumpStateHACK() const {
  if (GetLatestStoreCollection()) Log("--- DataWorld ---");
}

}  // namespace qor
