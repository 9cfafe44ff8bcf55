// Setting up and loading; objects, their points and their times.

#include "src/video/VideoAnalysis.h"

#include <algorithm>

#include "src/dataworld/DataWorld.h"
#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"

namespace qor {
namespace {

using Trace = UdmRecord<_QorUdmMovieObjectTraceInfo, qor_udm_movie_object_trace_info_destroy>;

// The cells as the document keeps them, not as the column shows them.
std::vector<double> StoredValues(const DataStoreT<double>& store) {
  std::vector<double> values(store.GetCount());
  // The qualified name calls the base class's reader even where the store's own class overrides
  // it, so nothing that an override would apply gets in.
  store.DataStoreT<double>::ReadValues(0, values, false);
  return values;
}

}  // namespace

// When a movie and pixel columns are there, it returns before the modes are reset. Otherwise the
// time column comes first, then the movie, then the object, whose trace is attached to that movie.
// A movie without pixel columns is kept and just gets the object.
bool VideoAnalysis::InitNewExperiment(uint32_t dataSetId) {
  // GetStoreCollection looks this id up, so it has to be set first.
  mDataSetId = dataSetId;
  const auto dataSet = GetStoreCollection();
  if (!dataSet) {
    Log(LogLevel::kWarning, "Failed to get StoreCollection object");
    return false;
  }
  if (GetVideoId() && !dataSet->GetPixelStores().empty()) return true;

  mCenterOfMassEnabled = mAccelerationEnabled = false;
  mCoordinateMode = VACoordinateMode::RECTANGULAR;
  if (!dataSet->GetTimeStore()) dataSet->CreateOffsetTimeStore(-1.0, kQorUdmTimeUnitSeconds, 0);
  return (GetVideoId() || AddMovie()) && CreateObject("");
}

// Traces are looked up and added through GetDocumentId(), not `documentId`, so the DataWorld must
// already be on this document. If LoadSettings fails the movie isn't announced, but traces added
// before that stay.
bool VideoAnalysis::LoadDocument(uint32_t documentId, uint32_t dataSetId) {
  mDataSetId = dataSetId;
  mAccelerationEnabled = false;
  const uint32_t movieCount = qor_udm_page_movie_count(documentId);
  if (movieCount == 0) {
    Log(LogLevel::kWarning, "Found document without any videos");
    return false;
  }
  if (movieCount > 1)
    Log(LogLevel::kWarning, "Found document with %u videos, ignoring all but the first",
        movieCount);

  // Before the movie is announced, so that the client hears of every object.
  std::vector<uint32_t> objectIds;
  ForEachPixelStore([&](const auto&, const auto& store) {
    // The two pixel columns of an object share its vertex id, so the second one met is skipped.
    if (std::ranges::count(objectIds, store->GetVertexId()) != 0) return;
    objectIds.push_back(store->GetVertexId());
    VAObjectProperties properties;
    // The number counts the distinct objects met so far, with or without a trace: if the first two
    // have one and the third has none, the third becomes "Object 3".
    if (!GetObjectProps(objectIds.back(), properties)) AddTrace(objectIds.back(), objectIds.size());
  });

  const uint32_t videoId = qor_udm_page_movie_get_nth(documentId, 0);
  if (!LoadSettings(videoId)) return false;
  mDataWorld.OnVideoUpdated(videoId, 0);
  return true;
}

uint32_t VideoAnalysis::GetDocumentId() const {
  return mDataWorld.GetExperimentId();
}

std::shared_ptr<StoreCollection> VideoAnalysis::GetStoreCollection() const {
  // The latest collection stands in for an unset id alone; the result for a set id is returned as
  // it is, even when it is null.
  if (mDataSetId != 0) return mDataWorld.GetStoreCollectionForDataset(mDataSetId);
  Log(LogLevel::kError, "VideoAnalysis::mDataSetId is INVALID, using latest.");
  return mDataWorld.GetLatestStoreCollection();
}

std::shared_ptr<StoreCollection> VideoAnalysis::RequireStoreCollection() const {
  auto dataSet = GetStoreCollection();
  if (!dataSet) Log(LogLevel::kWarning, "Failed to locate collection for dataset %u", mDataSetId);
  return dataSet;
}

uint32_t VideoAnalysis::GetVideoId() const {
  const uint32_t documentId = GetDocumentId();
  return qor_udm_page_movie_count(documentId) ? qor_udm_page_movie_get_nth(documentId, 0) : 0;
}

std::string VideoAnalysis::GetText(const std::string& key) const {
  const pp::Var text = mTexts.Get(key);
  return text.is_string() ? text.AsString() : key;
}

// ---- objects

uint32_t VideoAnalysis::CreateObject(const std::string& suffix) {
  Pair<uint32_t> columnIds;
  const uint32_t objectId = CreateObjectStores(suffix, columnIds);
  if (!objectId) return 0;
  // The new object has no trace yet and GetObjectIds counts traces, so after two existing ones it
  // becomes "Object 3".
  AddTrace(objectId, GetObjectIds().size() + 1);
  CreateDerivatives(columnIds);
  if (mCoordinateMode == VACoordinateMode::POLAR)
    CreatePolarCoordColumns(suffix, columnIds.first, columnIds.second);
  // Comes last, when the new object's trace and columns are both in place.
  UpdateCenterOfMassDependencies();
  return objectId;
}

uint32_t VideoAnalysis::CreateObjectStores(const std::string& suffix, Pair<uint32_t>& columnIds) {
  const auto dataSet = RequireStoreCollection();
  if (!dataSet) return 0;
  const std::string units = GetScaleUnits();
  return dataSet->CreateObjectStores("X" + suffix, "Y" + suffix, units, units, kQorUdmDirectionX,
                                     kQorUdmDirectionY, columnIds.first, columnIds.second);
}

void VideoAnalysis::AddTrace(uint32_t objectId, size_t number) const {
  // The record below borrows the text of `usual`, which must therefore live until the call has
  // returned. Mass and unit are the defaults of VAObjectProperties, 1 g.
  const VAObjectProperties usual{.name = "Object " + std::to_string(number)};
  const _QorUdmMovieObjectTraceInfo trace{usual.name.c_str(), usual.mass, usual.massUnits.c_str()};
  qor_udm_page_movie_object_trace_add(GetDocumentId(), GetVideoId(), objectId, &trace);
}

std::vector<uint32_t> VideoAnalysis::GetObjectIds() const {
  const uint32_t documentId = GetDocumentId(), videoId = GetVideoId();
  std::vector<uint32_t> ids(videoId ? qor_udm_page_movie_object_trace_count(documentId, videoId)
                                    : 0);
  for (uint32_t n = 0; n < ids.size(); ++n)
    ids[n] = qor_udm_page_movie_object_trace_get_nth(documentId, videoId, n);
  return ids;
}

std::vector<VAObject> VideoAnalysis::GetObjects() const {
  std::vector<VAObject> objects;
  for (const uint32_t id : GetObjectIds()) {
    objects.push_back({id, {}});
    // The result can be ignored: without info the entry stays in the list with its default
    // properties.
    GetObjectProps(id, objects.back().properties);
  }
  return objects;
}

bool VideoAnalysis::GetObjectProps(uint32_t objectId, VAObjectProperties& properties) const {
  Trace trace;
  if (!qor_udm_page_movie_object_trace_get_info(GetDocumentId(), GetVideoId(), objectId, &*trace))
    return false;
  // Reached on success alone, so a failed lookup leaves the caller's properties as they were.
  properties = {UdmText(trace->name), trace->mass, UdmText(trace->mass_units)};
  return true;
}

// The record is written with name, mass and unit together, so an empty name is filled in first;
// otherwise a change of mass would blank it. For an object "Cart", an empty name and mass 5 store
// "Cart" and 5. Columns are renamed before the write and keep the new name if it fails.
bool VideoAnalysis::UpdateObjectProps(uint32_t objectId, VAObjectProperties properties) {
  if (!properties.name.empty()) {
    UpdateNameForObjectColumns(objectId, properties.name);
  } else if (VAObjectProperties present; GetObjectProps(objectId, present)) {
    properties.name = present.name;
  }
  const _QorUdmMovieObjectTraceInfo trace{properties.name.c_str(), properties.mass,
                                          properties.massUnits.c_str()};
  if (!qor_udm_page_movie_object_trace_set_info(GetDocumentId(), GetVideoId(), objectId, &trace))
    return false;
  // A new mass shifts the centre of mass, so this follows the successful write.
  UpdateCenterOfMassDependencies();
  return true;
}

bool VideoAnalysis::ChangeObjectTraceColor(uint32_t objectId, const std::string& color) {
  const auto stores = GetObjectTracePixelStores(objectId);
  if (!stores) return false;
  pp::VarDictionary properties;
  properties.Set("color", color);
  const uint32_t columnId = stores->second->GetColumnId();
  if (!mDataWorld.ChangeColumnProperties(columnId, properties)) return false;
  mDataWorld.OnColumnUpdated(columnId);
  return true;
}

bool VideoAnalysis::IsObjectTraceColorColumn(uint32_t columnId) const {
  UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy> column;
  if (qor_udm_datacolumn_get_info(GetDocumentId(), columnId, &*column))
    return column->direction == kQorUdmDirectionY;
  Log(LogLevel::kWarning, "%s: failed to get info for colId %u", __func__, columnId);
  return false;
}

// ---- points

bool VideoAnalysis::UpdateObjectValues(uint32_t objectId,
                                       const std::list<std::vector<double>>& points) {
  if (!GetDocumentId()) {
    Log(LogLevel::kWarning, "%s: Attempted to set column values before document setup.", __func__);
    return false;
  }
  const auto dataSet = objectId ? RequireStoreCollection() : nullptr;
  int row = 0;
  // Points accepted before a refusal stay. An empty list gives true as long as there is a data
  // set.
  return dataSet && std::ranges::all_of(points, [&](const std::vector<double>& point) {
           return dataSet->AddObjectTimedData(objectId, point, row);
         });
}

bool VideoAnalysis::RemoveObjectPoint(uint32_t objectId, double time) {
  const auto dataSet = GetStoreCollection();
  return dataSet && dataSet->RemoveObjectPoint(objectId, time);
}

std::shared_ptr<PixelStore> VideoAnalysis::GetPixelStoreX(uint32_t objectId) const {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return nullptr;
  return std::dynamic_pointer_cast<PixelStore>(dataSet->GetPixelStore(objectId, kQorUdmDirectionX));
}

std::shared_ptr<PixelStore> VideoAnalysis::GetPixelStoreY(uint32_t objectId) const {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return nullptr;
  return std::dynamic_pointer_cast<PixelStore>(dataSet->GetPixelStore(objectId, kQorUdmDirectionY));
}

auto VideoAnalysis::GetObjectTracePixelStores(uint32_t objectId) const
    -> std::optional<Pair<std::shared_ptr<PixelStore>>> {
  Pair<std::shared_ptr<PixelStore>> stores;
  ForEachPixelStore([&](const auto&, const auto& store) {
    // Id 0 matches nothing, not even a store whose vertex id is 0.
    if (!objectId || store->GetVertexId() != objectId) return;
    // Goes by the place in the pair, not by direction as GetPixelStoreX does, which lets radius
    // and angle columns match too. One half alone gives no result.
    if (store->IsFirstCoordinate()) stores.first = store;
    if (store->IsSecondCoordinate()) stores.second = store;
  });
  return stores.first && stores.second ? std::optional(stores) : std::nullopt;
}

void VideoAnalysis::ForEachPixelStore(
    const std::function<void(const std::shared_ptr<StoreCollection>&,
                             const std::shared_ptr<PixelStore>&)>& use) const {
  // Without a data set `use` is never called, so callers can't tell that case from a data set
  // without pixel columns.
  if (const auto dataSet = GetStoreCollection())
    for (const auto& store : dataSet->GetDataStores<PixelStore>()) use(dataSet, store);
}

pp::VarArray VideoAnalysis::GetSourcePixels(uint32_t objectId) const {
  pp::VarArray points;
  const auto stores = GetObjectTracePixelStores(objectId);
  if (!stores) return points;
  const std::vector<double> x = StoredValues(*stores->first), y = StoredValues(*stores->second);
  // Rows are paired by index up to the end of the shorter column: 5 x and 4 y values give 4
  // points.
  for (size_t row = 0; row < std::min(x.size(), y.size()); ++row) {
    pp::VarArray point;
    point.Append(x[row]);
    point.Append(y[row]);
    points.Append(point);
  }
  return points;
}

void VideoAnalysis::ReportWholeColumn(StoreCollection& dataSet,
                                      const std::shared_ptr<DataStore>& store) const {
  // The range spans all rows because a change such as a new multiplier alters the whole column at
  // once. The column itself is reported before the calculated columns are checked.
  mDataWorld.UpdateDataForColumn(store, 0, dataSet.GetRowCount());
  dataSet.CheckCalcColumns(store->GetColumnId(), 0, dataSet.GetRowCount(), true);
}

// ---- time

bool VideoAnalysis::SetOffsetTimeMultiplier(double multiplier) {
  // Goes through all data sets, not just the one of mDataSetId. One without an offset time column
  // is skipped, and one whose SetMultiplier returns false isn't reported.
  for (const auto& dataSet : mDataWorld.GetStoreCollections()) {
    const auto times = dataSet->GetOffsetTimeStore();
    if (times && times->SetMultiplier(multiplier)) ReportWholeColumn(*dataSet, times);
  }
  return true;
}

bool VideoAnalysis::ConvertVideoTime(bool toVideo, double time, double& result) const {
  const auto dataSet = GetStoreCollection();
  const auto times = dataSet ? dataSet->GetOffsetTimeStore() : nullptr;
  // Also false when the data set or its offset time column is missing; `result` is then left
  // untouched.
  return times && times->ConvertVideoTime(toVideo, time, result);
}

pp::VarArray VideoAnalysis::GetFrameTimes() const {
  pp::VarArray result;
  const auto dataSet = GetStoreCollection();
  // StoredValues gives the times as kept, which are those in the video. Without an offset time
  // column the array stays empty.
  if (const auto times = dataSet ? dataSet->GetOffsetTimeStore() : nullptr)
    for (const double time : StoredValues(*times)) result.Append(time);
  return result;
}

}  // namespace qor
