// The columns of objects that are tracked on a movie.

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "document/qor_udm_page.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace qor {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// How the document's first movie turns pixels into lengths.
struct MovieGeometry {
  double scale = 1.0;
  double originX = 0.0;
  double originY = 0.0;
  double rotation = 0.0;
  std::string units;
};

// The test is negated so that NaN, which fails a comparison, ends as 0 along with values too small
// to matter. The int is made for the log line; the double is returned uncut.
double OriginOf(const char* axis, double value) {
  if (!(std::abs(value) >= std::numeric_limits<double>::epsilon())) return 0.0;
  Log("setting %s origin to %.3f cast to int %d", axis, value, SaturateCast<int>(value));
  return value;
}

// The defaults (scale 1, origin 0, no rotation, no units) stand when the document has no movie or
// its info can't be read, so callers need no check for failure.
MovieGeometry GeometryOfMovie(uint32_t documentId) {
  MovieGeometry geometry;
  uint32_t movieId = 0;
  const uint32_t count = qor_udm_page_movie_count(documentId);
  // Ids of 0 are passed over; the loop ends at the first movie that has one.
  for (uint32_t i = 0; i < count && !movieId; ++i)
    movieId = qor_udm_page_movie_get_nth(documentId, i);
  if (!movieId) return geometry;

  _QorUdmMovieInfo movie;
  if (!qor_udm_page_movie_get_info(documentId, movieId, &movie)) {
    Log("%s: failed to get info for videoId %u", "CreatePixelStore", movieId);
    return geometry;
  }
  geometry.scale = MovieScaleFactor(movie);
  geometry.originX = OriginOf("x", movie.origin_x);
  geometry.originY = OriginOf("y", movie.origin_y);
  geometry.rotation = movie.rotation_angle;
  // Copied into the string here because the record is destroyed on the next line.
  if (movie.scale_units) geometry.units = movie.scale_units;
  qor_udm_movie_info_destroy(&movie);
  return geometry;
}

void ApplyPixelParams(DataGroup& group, QorUdmDatacolumnDirection direction) {
  group.SetDeletable(false, true, false);
  group.SetEditable(false, true, false);
  group.SetDirection(direction, true, false);
  group.SetPrecision({.precision = 3}, true, false);
}

}  // namespace

// Null for a column that isn't a pixel column. The direction comes from the first source that
// knows it: the info, then the column's group, then the place of the column within its object.
std::shared_ptr<DataStore> StoreCollection::CreatePixelStore(const _QorUdmDatacolumnInfo& info,
                                                             uint32_t documentId,
                                                             uint32_t columnId) {
  if (info.store_type != kQorUdmStorePixel) return nullptr;
  const MovieGeometry geometry = GeometryOfMovie(documentId);

  // Older documents lack the direction of a copy for a later data set. It is that of the group, or
  // follows from the order of the object's columns where the copy has taken it from the group too.
  QorUdmDatacolumnDirection direction = info.direction;
  // A group without a direction leaves it at zero, so the order of the columns below still gets
  // its turn.
  if (const auto group = mWorld.GetDataGroup(info.group_id); group && !direction)
    direction = group->GetParams()->direction;

  uint32_t partnerId = 0;
  std::array<uint32_t, 2> columns{};
  // With columns {7, 8} and column 8, isFirst is false: the partner is 7 and a direction still
  // open becomes Y. When the object's columns can't be had, the partner stays 0 and the direction
  // stays as it was.
  if (qor_udm_vertex_get_columns(documentId, mDataSetId, info.vertex_id, columns.data(), 2)) {
    const bool isFirst = columns[0] == columnId;
    partnerId = columns[isFirst ? 1 : 0];
    if (!direction) direction = isFirst ? kQorUdmDirectionX : kQorUdmDirectionY;
  }

  auto store = std::make_shared<PixelStore>(*this, columnId, partnerId, info, 0, false, direction);
  store->SetOrigin(geometry.originX, geometry.originY);
  store->SetRotation(geometry.rotation);
  // A scale of zero, below zero or NaN fails this test too, and the store then keeps the factor it
  // was made with.
  if (geometry.scale >= 1e-9) store->SetScaleFactor(geometry.scale);
  if (const auto& group = store->GetGroup()) {
    ApplyPixelParams(*group, store->GetDirection());
    // Without a movie or its units, the group keeps the unit that it has.
    if (!geometry.units.empty()) group->SetUnit(geometry.units, true, false);
    group->ApplyParams();
  }
  return store;
}

// Makes the object with its two columns in the document, then a store for each of them. Gives the
// object's id, or 0 on failure; the two column ids are written only once both are known.
uint32_t StoreCollection::CreateObjectStores(const std::string& xName, const std::string& yName,
                                             const std::string& xUnits, const std::string& yUnits,
                                             QorUdmDatacolumnDirection xDirection,
                                             QorUdmDatacolumnDirection yDirection,
                                             uint32_t& xColumnId, uint32_t& yColumnId) {
  const uint32_t documentId = GetDocumentId();
  std::array<_QorUdmDatacolumnInfo, 2> infos;
  // The infos only point into the caller's strings, which live until this method returns.
  infos[0].name = xName.c_str();
  infos[0].units = xUnits.c_str();
  infos[0].direction = xDirection;
  infos[1].name = yName.c_str();
  infos[1].units = yUnits.c_str();
  infos[1].direction = yDirection;
  for (auto& info : infos) info.store_type = kQorUdmStorePixel;

  const uint32_t objectId = qor_udm_vertex_create(documentId, mDataSetId, infos.data(), 2);
  std::array<uint32_t, 2> columns{};
  if (!objectId || !qor_udm_vertex_get_columns(documentId, mDataSetId, objectId, columns.data(), 2))
    return 0;
  xColumnId = columns[0];
  yColumnId = columns[1];

  std::array<std::shared_ptr<DataStore>, 2> stores;
  for (size_t i = 0; i < 2; ++i) {
    // The id exists only now that the object is made, and CreatePixelStore needs it to look up the
    // partner column.
    infos[i].vertex_id = objectId;
    stores[i] = CreatePixelStore(infos[i], documentId, columns[i]);
  }
  // One NaN for each row there is, so that the new columns are as long as the others. The stores
  // are filled before they join the collection.
  const std::vector<double> empty(GetRowCount(), kNaN);
  for (const auto& store : stores) {
    if (!empty.empty()) store->InsertValues(empty, 0);
    AddStoreColumn(store, nullptr, false);
  }
  return objectId;
}

// Blanks the object's cells at this time, and what is calculated from them, then drops the row if
// nothing else needs it. True when a column of the object was found, whether or not the row went.
// The time is in the unit that the time column stores.
bool StoreCollection::RemoveObjectPoint(uint32_t objectId, double time) {
  const auto timeStore = GetTimeStore();
  int row = 0;
  if (!timeStore || !timeStore->FindTime(time, row)) return false;
  const auto index = static_cast<uint32_t>(row);

  bool removed = false;
  for (const auto& store : GetPixelStores()) {
    if (store->GetVertexId() != objectId) continue;
    store->SetValue(row, pp::Var(kNaN), true);
    ReportRows(store, index, 1, true);
    for (const auto& calculated : GetDataStores<CalcStore>()) {
      if (!calculated->IsDependentStore(store)) continue;
      calculated->SetData(kNaN, index);
      ReportRows(calculated, index, 1, true);
    }
    removed = true;
  }

  // What is computed doesn't keep a row; some of it still has to follow the point.
  const Stores stores = GetStores();
  // A second object's point at the same time, for example, keeps the row.
  const bool hasValue = std::ranges::any_of(stores, [&](const auto& store) {
    double value;
    return !std::dynamic_pointer_cast<OffsetTimeStore>(store) &&
           !std::dynamic_pointer_cast<CalcStore>(store) && store->GetValue(row, value);
  });
  if (hasValue) return removed;

  const uint32_t rowCount = GetRowCount();
  {
    // The cells and the row count change under one lock, so that whoever takes it finds them in
    // step. Observers are told after it is released.
    MutexLock lock(mRowsMutex);
    for (const auto& store : stores) store->Remove(row, true);
    SetRowCount(rowCount - 1);
  }
  for (const auto& store : stores) {
    store->SignalUpdated();
    // The rows behind the removed one have moved up, so the report runs to the old end: with 10
    // rows and index 7 it covers 3 rows, from 7 to 9.
    ReportRows(store, index, rowCount - index, true);
  }
  return removed;
}

}  // namespace qor
