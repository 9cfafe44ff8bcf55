/*
 * Keeps the experiment's list of data sets in step with the document. A new data set is added to
 * the document first, then wrapped in a StoreCollection, listed, made the latest if it can take
 * runs, and reported with its columns. Removal takes it from the list before the document drops
 * it, while the latest one is cleared instead. The list is a constant vector behind mMutex:
 * writers swap in a changed copy, and readers search a snapshot without holding the lock. Where a
 * StoreCollection is looked up by its data set id, 0 asks for the latest one.
 */
#include "src/dataworld/DataWorld.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "src/dataworld/CalcChangeSet.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataStore.h"
#include "src/dataworld/ManualStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/VideoModel.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"

namespace qor {
namespace {

// The empty text has its own row, so that a data set made without a description counts as ordinary
// and logs nothing.
constexpr std::array<std::pair<std::string_view, QorUdmDatasetType>, 10> kDataSetTypes = {{
    {"", kQorUdmDatasetOrdinary},
    {"regular", kQorUdmDatasetOrdinary},
    {"graph-match", kQorUdmDatasetGraphMatch},
    {"prediction", kQorUdmDatasetPrediction},
    {"fft", kQorUdmDatasetFFT},
    {"histogram", kQorUdmDatasetHistogram},
    {"video-analysis", kQorUdmDatasetVideoAnalysis},
    {"function-model", kQorUdmDatasetCurveFitFunctions},
    {"spark-lines", kQorUdmDatasetSparkLines},
    {"spectrum", kQorUdmDatasetSpectrum},
}};

// An unknown text is logged and treated as ordinary, so creation goes on.
QorUdmDatasetType DataSetTypeOf(const std::string& text) {
  const auto type =
      std::ranges::find(kDataSetTypes, text, [](const auto& row) { return row.first; });
  if (type != kDataSetTypes.end()) return type->second;
  Log("Unknown dataset type: %s", text.c_str());
  return kQorUdmDatasetOrdinary;
}

// Documents aren't loaded with these: a run would be lost there.
bool CanTakeRuns(QorUdmDatasetType type) {
  return type != kQorUdmDatasetCurveFitFunctions && type != kQorUdmDatasetSparkLines;
}

// The two columns that a computed data set starts with.
void AddSpecialColumns(StoreCollection& dataSet, QorUdmDatasetType type,
                       QorUdmSessionType session) {
  // Both columns are made from this one object: what isn't set again further down holds for the
  // second column too.
  DataGroupParams params = DefaultDataGroupParams(session, StoreType::kManual);
  params.allowDuplicateName = true;
  params.base = true;
  if (type == kQorUdmDatasetFFT) {
    params.name = "Frequency";
    params.units = "Hz";
  } else if (type == kQorUdmDatasetHistogram) {
    params.name = "Bins";
  }
  dataSet.CreateSpecialStore(params, 0);

  params.base = false;
  // A prediction or a spectrum matches none of these names, so both of its columns keep the
  // default one. That needs allowDuplicateName.
  if (type == kQorUdmDatasetFFT) params.name = "Amplitude";
  if (type == kQorUdmDatasetHistogram) params.name = "Frequency";
  dataSet.CreateSpecialStore(params, 0);
}

void LogCreation(const char* what) {
  Log(LogLevel::kNote, "************** CREATE STORE COLLECTION%s", what);
}

// Asks the document rather than mStoreCollections, so that a name counts also when no
// StoreCollection stands for its data set.
bool HasDataSetNamed(uint32_t documentId, const std::string& name) {
  UdmRecord<_QorUdmDatasetInfo, qor_udm_dataset_info_destroy> info;
  // Counts down from the last index: with 3 data sets `n` is 2, 1, 0 in the body, and with none
  // the body is skipped before the unsigned value could matter.
  for (uint32_t n = qor_udm_dataset_count(documentId); n-- > 0;) {
    if (qor_udm_dataset_get_info(documentId, qor_udm_dataset_get_nth(documentId, n),
                                 info.Clear()) &&
        UdmText(info->name) == name)
      return true;
  }
  return false;
}

}  // namespace

// The list starts as an empty vector, not as null, because snapshots of it are dereferenced
// without a check.
DataWorld::DataWorld(DataWorldHost& host)
    : mHost(host),
      mStoreCollections(std::make_shared<const DataSets>()),
      mGroups(*this),
      mConstants(*this) {
  mConstants.SetGateDefaults();
}

DataWorld::~DataWorld() {
  ClearAll();
}

void DataWorld::SetVideoModel(std::unique_ptr<VideoModel> model) {
  mVideoModel = std::move(model);
}

// Listening stops first, so that taking the data sets down isn't answered as a change to them.
// Each is uninitialized while it can still be looked up; only then is the list emptied.
void DataWorld::ClearAll() {
  StopListening();
  for (const auto& dataSet : GetStoreCollections()) dataSet->Uninit();

  // Declared outside the locked block, so that the last references go after mMutex is released:
  // destructors of data sets then don't run under it.
  std::shared_ptr<const DataSets> dataSets;
  std::shared_ptr<StoreCollection> latest;
  {
    MutexLock lock(mMutex);
    dataSets = std::exchange(mStoreCollections, std::make_shared<const DataSets>());
    latest.swap(mLatestStoreCollection);
    mForeignIds.clear();
  }
  mGroups.Clear();
  mConstants.ClearInternalConstants();
  mConstants.ClearUserConstantCache();
}

uint32_t DataWorld::GetExperimentId() const {
  return mHost.GetId();
}

// ---- data sets

template <class Change>
void DataWorld::ChangeDataSets(const Change& change) {
  std::shared_ptr<const DataSets> old;  // released after the lock
  MutexLock lock(mMutex);
  // The copy is made under the same lock as the exchange, or two changes at once could start from
  // the same list and one would be lost. Snapshots taken earlier keep the old vector, unchanged.
  auto dataSets = std::make_shared<DataSets>(*mStoreCollections);
  change(*dataSets);
  old = std::exchange(mStoreCollections, std::move(dataSets));
}

void DataWorld::AddToList(std::shared_ptr<StoreCollection> dataSet) {
  ChangeDataSets([&](DataSets& dataSets) {
    // Keeps the list sorted by id, which GetStoreCollectionPosition relies on for a steady order:
    // 7 goes into 2, 5, 9 between 5 and 9.
    const auto place = std::ranges::upper_bound(dataSets, dataSet->GetId(), {},
                                                [](const auto& other) { return other->GetId(); });
    dataSets.insert(place, std::move(dataSet));
  });
}

void DataWorld::SetLatest(std::shared_ptr<StoreCollection> dataSet) {
  MutexLock lock(mMutex);
  // The swap leaves the former latest in the parameter, which is destroyed after the lock, so its
  // destructor can't run under mMutex.
  mLatestStoreCollection.swap(dataSet);
}

// One map serves data sets and columns alike. 0 means that the client gave no id and isn't stored;
// an entry that exists already is kept, not overwritten.
void DataWorld::RecordForeignId(uint32_t nativeId, uint32_t foreignId) {
  if (!foreignId) return;
  MutexLock lock(mMutex);
  mForeignIds.try_emplace(nativeId, foreignId);
}

void DataWorld::ForgetForeignId(uint32_t nativeId) {
  MutexLock lock(mMutex);
  mForeignIds.erase(nativeId);
}

// Returns 0 when the document refuses the data set; nothing has been recorded or reported then.
// Otherwise the foreign id is recorded before the delegate is called, so that it can already be
// looked up from there.
uint32_t DataWorld::AddDataSet(const std::string& requested, QorUdmDatasetType type,
                               uint32_t foreignId) {
  std::string name = requested;
  if (name.empty()) {
    Log("%s: No dataset name supplied, making one up", __func__);
    // A reopened document has the first ones already.
    do {
      // With the counter at 0 and "Data Set 1" and "Data Set 2" in the document, two rounds fail
      // and the third gives "Data Set 3".
      name = "Data Set " + std::to_string(++mDefaultNameCounter);
    } while (HasDataSetNamed(GetExperimentId(), name));
  }
  _QorUdmDatasetInfo info;
  info.name = name.c_str();
  info.kind = type;
  // While sharing data, the foreign id stays out of the document but is still kept in mForeignIds.
  if (mHost.GetSessionType() != kQorUdmSessionDataSharing) info.foreign_id = foreignId;
  Log(LogLevel::kNote, "Adding dataset");
  const uint32_t dataSetId = qor_udm_dataset_add(GetExperimentId(), &info);
  Log(LogLevel::kNote, "Added dataset %d to exp %d", dataSetId, GetExperimentId());
  if (!dataSetId) return 0;

  RecordForeignId(dataSetId, foreignId);
  ListenToDataSet(dataSetId);
  if (const auto delegate = mDelegate.Lock()) delegate->OnDataSetAdded(dataSetId);
  return dataSetId;
}

// `description` and `source` may both be null: the result is then an ordinary, empty data set with
// a made-up name. Returns null when the document refuses it or no StoreCollection can be made.
std::shared_ptr<StoreCollection> DataWorld::CreateStoreCollection(
    const pp::VarDictionary* description, StoreCollection* source) {
  LogCreation("");
  const auto integer = [&](const char* key, int otherwise) {
    const pp::Var value = description ? description->Get(key) : pp::Var();
    // A value of another type, a floating-point number included, gives the default as a missing
    // one does.
    return value.is_int() ? value.AsInt() : otherwise;
  };
  const auto text = [&](const char* key) {
    return description ? description->Get(key).AsString() : std::string();
  };
  const auto foreignId = static_cast<uint32_t>(integer("foreignId", 0));
  const QorUdmDatasetType type = DataSetTypeOf(text("type"));
  const uint32_t dataSetId = AddDataSet(text("name"), type, foreignId);
  if (!dataSetId) return nullptr;

  NewDataSet made = MakeDataSet({.dataSetId = dataSetId,
                                 .type = type,
                                 .typeText = text("type"),
                                 .matchGroupId = static_cast<uint32_t>(integer("matchGroupId", 0)),
                                 .context = integer("context", -1),
                                 .foreignId = foreignId,
                                 .source = source});
  if (!made.dataSet) {
    // The document and the delegate know the data set by now, so both have to be told that it is
    // gone again.
    RemoveDataSet(dataSetId);
    return nullptr;
  }
  made.dataSet->SetForeignId(foreignId);
  // Must come before ForceSetLatestDataSet, which finds the data set by its id in this list.
  AddToList(made.dataSet);
  if (made.isLatest) ForceSetLatestDataSet(dataSetId);
  // Cloned and computed data sets arrive with their columns, which are reported here, before
  // OnDataSetReady. A fresh one has none yet.
  if (made.hasColumns)
    for (const auto& store : made.dataSet->GetStores()) AddDataColumn(store, 0, 0, false);

  if (const auto delegate = mDelegate.Lock()) delegate->OnDataSetReady(dataSetId);
  CheckDataSetsCalcColumns();
  LogCreation(": Done");
  return made.dataSet;
}

// Makes the StoreCollection for an id that the document has already, and changes neither the list
// nor the latest. An empty result tells CreateStoreCollection to take the id back.
DataWorld::NewDataSet DataWorld::MakeDataSet(const NewDataSetPlan& plan) {
  const QorUdmSessionType session = mHost.GetSessionType();
  const auto latest = GetLatestStoreCollection();
  const StoreCreation creation(*this);
  switch (plan.type) {
    case kQorUdmDatasetGraphMatch:
      // Without a group to match, it is made like an ordinary data set, by the code after the
      // switch.
      if (!plan.matchGroupId) break;
      LogCreation(": base & trace");
      // The columns are copied from the latest data set, so without one there is nothing to build
      // from.
      if (!latest) return {};
      return {
          .dataSet = latest->CloneForGraphMatch(plan.dataSetId, plan.matchGroupId, plan.context),
          .hasColumns = true};
    case kQorUdmDatasetSparkLines: {
      LogCreation(": spark-lines");
      if (!latest) return {};
      auto dataSet = latest->CloneSpecial(plan.dataSetId, plan.context);
      if (dataSet) dataSet->SetKind(plan.type);
      return {.dataSet = std::move(dataSet), .hasColumns = true};
    }
    case kQorUdmDatasetPrediction:
    case kQorUdmDatasetFFT:
    case kQorUdmDatasetHistogram:
    case kQorUdmDatasetSpectrum: {
      LogCreation((": " + plan.typeText).c_str());
      auto dataSet = std::make_shared<StoreCollection>(*this, plan.dataSetId, plan.context);
      dataSet->SetKind(plan.type);
      AddSpecialColumns(*dataSet, plan.type, session);
      return {.dataSet = std::move(dataSet), .hasColumns = true};
    }
    default:
      break;
  }
  const bool isLatest = CanTakeRuns(plan.type);
  // While sharing data, a data set that has a foreign id starts empty even if a source is given.
  if (plan.source && !(plan.foreignId && session == kQorUdmSessionDataSharing)) {
    LogCreation(": cloned");
    return {.dataSet = plan.source->Clone(plan.dataSetId, plan.context),
            .isLatest = isLatest,
            .hasColumns = true};
  }
  LogCreation(": fresh");
  return {.dataSet = std::make_shared<StoreCollection>(*this, plan.dataSetId, plan.context),
          .isLatest = isLatest};
}

// Undoes AddDataSet, not the listing, which is the caller's part. The delegate is called while the
// document still has the data set, so it can be read there a last time.
bool DataWorld::RemoveDataSet(uint32_t dataSetId) {
  if (!dataSetId) return false;
  ForgetForeignId(dataSetId);
  StopListeningToDataSet(dataSetId);
  if (const auto delegate = mDelegate.Lock()) delegate->OnDataSetRemoved(dataSetId);
  return qor_udm_dataset_remove(GetExperimentId(), dataSetId);
}

// An id of 0 finds the latest data set, which is cleared and stays in the list. Any other is
// removed with its columns.
bool DataWorld::RemoveOrClearStoreCollection(uint32_t dataSetId) {
  Log("************** REMOVE STORE COLLECTION %u **********************", dataSetId);
  const auto dataSet = GetStoreCollectionForDataset(dataSetId);
  if (!dataSet) {
    Log("No StoreCollection for dataSetId %u", dataSetId);
    return false;
  }
  bool done;
  if (dataSet == GetLatestStoreCollection()) {
    Log("Clearing out latest data set");
    done = ClearDataSet(dataSetId, true);
  } else {
    // From here on lookups no longer find the data set; the local pointer keeps it alive for the
    // steps below.
    ChangeDataSets([&](DataSets& dataSets) { std::erase(dataSets, dataSet); });
    dataSet->Uninit();
    for (const auto& store : dataSet->GetStores()) {
      ForgetForeignId(store->GetColumnId());
      StopListeningToColumn(store->GetColumnId());
      if (store->GetGroup()) store->GetGroup()->RemoveColumn(store->GetColumnId());
    }
    // Has to follow the loop above: only when the removed columns have left their groups do the
    // remaining ids belong to other data sets.
    KeepSensorsBound(*dataSet);
    done = RemoveDataSet(dataSet->GetId());
    // A group can span several data sets, so it goes only when this removal took its last column.
    for (const auto& store : dataSet->GetStores())
      if (store->GetGroup() && store->GetGroup()->GetColumnIds().empty())
        RemoveColumnGroupInternal(store->GetGroupId());
    CheckDataSetsCalcColumns();
  }
  Log("************** REMOVE STORE COLLECTION: Done");
  return done;
}

// The document names one column for each sensor. Where that one goes with its data set, another of
// the group takes its place, or the sensor would be lost to all of them.
void DataWorld::KeepSensorsBound(const StoreCollection& removed) const {
  for (const auto& store : removed.GetDataStores<SensorStore>()) {
    const auto columnIds =
        store->GetGroup() ? store->GetGroup()->GetColumnIds() : std::vector<uint32_t>();
    // If column 14 is removed from a group of 4, 9 and 14, the sensor is bound to 9. An empty
    // group leaves the binding as it is.
    if (!columnIds.empty())
      qor_udm_sensor_set_column(GetExperimentId(), store->GetSensorId(), columnIds.back());
  }
}

namespace {

void SaveWhetherLatest(uint32_t documentId, uint32_t dataSetId, bool isLatest) {
  _QorUdmDatasetInfo info;
  info.mask = kQorUdmDatasetLatest;
  // Nothing is written when the flag is right already, so the document sees a change only where
  // there is one.
  if (!qor_udm_dataset_get_info(documentId, dataSetId, &info) || info.latest == isLatest) return;
  info.latest = isLatest;
  info.mask = kQorUdmDatasetLatest;
  qor_udm_dataset_set_info(documentId, dataSetId, &info);
}

}  // namespace

// Returns false and leaves the latest as it was for an unknown data set or one that can't take
// runs.
bool DataWorld::ForceSetLatestDataSet(uint32_t dataSetId) {
  auto dataSet = GetStoreCollectionForDataset(dataSetId);
  const auto type = dataSet ? ReadKind(dataSet->GetId()) : std::nullopt;
  if (!type || !CanTakeRuns(*type)) return false;
  // A curve to match has typed columns in the sensors' places: this run and all later ones would be
  // lost. One without a group to match is like any other, which a reopened one shows by its times.
  if (dataSet->GetKind() == kQorUdmDatasetGraphMatch && !dataSet->GetTimeStore()) return false;
  // Read before the next line moves the pointer away.
  const uint32_t latestId = dataSet->GetId();
  SetLatest(std::move(dataSet));
  // Goes through the whole list to clear the former one's flag too: when 7 follows 3, 3 is written
  // as false and 7 as true.
  for (const auto& each : GetStoreCollections())
    SaveWhetherLatest(GetExperimentId(), each->GetId(), each->GetId() == latestId);
  return true;
}

// ---- looking up

DataWorld::DataSets DataWorld::GetStoreCollections() const {
  // Returns a copy of the vector, so the caller may add or remove data sets while going through
  // it.
  return *DataSetSnapshot();
}

// Copies just the pointer under the lock. The vector behind it isn't changed any more, so it can
// be read for as long as the pointer is held.
std::shared_ptr<const DataWorld::DataSets> DataWorld::DataSetSnapshot() const {
  MutexLock lock(mMutex);
  return mStoreCollections;
}

std::shared_ptr<StoreCollection> DataWorld::GetLatestStoreCollection() const {
  MutexLock lock(mMutex);
  return mLatestStoreCollection;
}

template <class Condition>
std::shared_ptr<StoreCollection> DataWorld::FindDataSet(const Condition& condition) const {
  // The condition runs without mMutex, so it may call methods that take it.
  const auto dataSets = DataSetSnapshot();
  const auto found = std::ranges::find_if(*dataSets, condition);
  return found == dataSets->end() ? nullptr : *found;
}

std::shared_ptr<StoreCollection> DataWorld::GetStoreCollectionForDataset(uint32_t dataSetId) const {
  if (!dataSetId) return GetLatestStoreCollection();
  return FindDataSet([&](const auto& dataSet) { return dataSet->GetId() == dataSetId; });
}

std::shared_ptr<StoreCollection> DataWorld::GetStoreCollectionForForeignId(
    uint32_t foreignId) const {
  // Data sets without a foreign id hold 0, and the first of them would match.
  if (!foreignId) return nullptr;
  return FindDataSet([&](const auto& dataSet) { return dataSet->GetForeignId() == foreignId; });
}

std::shared_ptr<StoreCollection> DataWorld::GetContainingStoreCollection(uint32_t columnId) const {
  return FindDataSet([&](const auto& dataSet) { return dataSet->HasStore(columnId); });
}

// The index in the order of ids, or -1 when no data set has the column. It holds only until the
// list changes.
int DataWorld::GetStoreCollectionPosition(uint32_t columnId) const {
  const auto dataSets = DataSetSnapshot();
  const auto found = std::ranges::find_if(
      *dataSets, [&](const auto& dataSet) { return dataSet->HasStore(columnId); });
  return found == dataSets->end() ? -1 : static_cast<int>(found - dataSets->begin());
}

// A data set passed in is the only one searched. A null one is set to the latest, and stays so
// even when the column is then found in another data set: don't take it for the column's owner.
std::shared_ptr<DataStore> DataWorld::GetStoreForColumn(
    uint32_t columnId, std::shared_ptr<StoreCollection>& dataSet) const {
  if (dataSet) return dataSet->GetDataStore(columnId);
  dataSet = GetLatestStoreCollection();
  if (!dataSet) return nullptr;
  if (auto store = dataSet->GetDataStore(columnId)) return store;
  return FindStoreForColumn(columnId);
}

std::shared_ptr<DataStore> DataWorld::GetStoreForColumn(uint32_t columnId) const {
  std::shared_ptr<StoreCollection> latest;
  return GetStoreForColumn(columnId, latest);
}

std::shared_ptr<DataStore> DataWorld::FindStoreForColumn(uint32_t columnId) const {
  // The snapshot is a variable of the loop, so the vector outlives the iteration even if the list
  // is replaced meanwhile.
  for (const auto dataSets = DataSetSnapshot(); const auto& dataSet : *dataSets)
    if (auto store = dataSet->GetDataStore(columnId)) return store;
  return nullptr;
}

// The last store of the latest data set; 0 when there is no such data set or it has no columns.
uint32_t DataWorld::GetLatestDataColumn() const {
  const auto latest = GetLatestStoreCollection();
  if (!latest) return 0;
  const auto stores = latest->GetStores();
  return stores.empty() ? 0 : stores.back()->GetColumnId();
}

std::shared_ptr<DataGroup> DataWorld::GetDataGroup(uint32_t groupId) const {
  return mGroups.GetGroup(groupId);
}

uint32_t DataWorld::GetForeignId(uint32_t nativeId) const {
  MutexLock lock(mMutex);
  const auto entry = mForeignIds.find(nativeId);
  return entry == mForeignIds.end() ? 0 : entry->second;
}

// The map is keyed by native id, so this goes through its values. 0 finds nothing, as
// RecordForeignId never stores it.
uint32_t DataWorld::GetNativeId(uint32_t foreignId) const {
  MutexLock lock(mMutex);
  const auto entry =
      std::ranges::find_if(mForeignIds, [&](const auto& ids) { return ids.second == foreignId; });
  return entry == mForeignIds.end() ? 0 : entry->first;
}

// Asks the document, so it can be true for an id that has no StoreCollection in the list.
bool DataWorld::CheckDataSetId(uint32_t dataSetId) const {
  _QorUdmDatasetInfo info;
  if (!qor_udm_dataset_get_info(GetExperimentId(), dataSetId, &info)) return false;
  qor_udm_dataset_info_destroy(&info);
  return true;
}

std::optional<QorUdmDatasetType> DataWorld::ReadKind(uint32_t dataSetId) const {
  _QorUdmDatasetInfo info;
  info.mask = kQorUdmDatasetKind;
  if (!qor_udm_dataset_get_info(GetExperimentId(), dataSetId, &info)) return std::nullopt;
  // Copied out before the record is destroyed. The mask asks for the kind alone; nullopt means
  // that the document doesn't know the id.
  const QorUdmDatasetType kind = info.kind;
  qor_udm_dataset_info_destroy(&info);
  return kind;
}

// Stops at the first data set that has data; an empty list gives false.
bool DataWorld::HasData() const {
  return FindDataSet([](const auto& dataSet) { return dataSet->HasData(); }) != nullptr;
}

}  // namespace qor
