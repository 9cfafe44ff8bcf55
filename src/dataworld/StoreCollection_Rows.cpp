// How rows come into a data set, change and leave it.

#include <algorithm>
#include <cmath>
#include <limits>

#include "src/calc/CalcCellChanges.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/EventStore.h"
#include "src/dataworld/ManualStore.h"
#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/WavelengthStore.h"
#include "src/devices/Data.h"
#include "src/devices/RemoteLog.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

constexpr double kSameWavelength = 1e-6;  // in nm: documents round

bool IsManual(const DataStore& store) {
  return dynamic_cast<const ManualStore*>(&store);
}
bool IsCalculated(const DataStore& store) {
  return dynamic_cast<const CalcStore*>(&store);
}

bool IsRowAligned(const DataStore& store) {
  const auto* calculated = dynamic_cast<const CalcStore*>(&store);
  const auto equation = calculated ? calculated->GetEquation() : nullptr;
  return !equation || equation->IsRowAligned();
}

// Makes room in a column for a new row. One that goes between others moves them; one at the end may
// have been typed ahead and be there already.
void InsertRow(DataStore& store, int row, bool moves) {
  if (!IsRowAligned(store)) return;
  const bool exists = static_cast<uint32_t>(row) < store.GetCount();
  // Results are written where they are missing anyway.
  if (IsCalculated(store) ? moves && exists : moves || !exists) store.InsertValue(row, kNaN, true);
}

std::shared_ptr<Data> Measurement(double value) {
  auto data = std::make_shared<Data>();
  data->kind = Data::kCalibrated;
  data->calibratedValue = value;
  return data;
}

}  // namespace

void StoreCollection::ReportRows(const std::shared_ptr<DataStore>& store, uint32_t firstRow,
                                 uint32_t count, bool full) {
  World().UpdateDataForColumn(store, static_cast<int>(firstRow), count);
  CheckCalcColumns(store->GetColumnId(), static_cast<int>(firstRow), count, full);
}

// ---- measurements

uint32_t StoreCollection::CountFilledRows() const {
  uint32_t count = 0;
  for (const auto index = GetIndex(); const auto& store : index->GetStores())
    if (std::dynamic_pointer_cast<SensorStore>(store) ||
        std::dynamic_pointer_cast<EventStore>(store))
      count = std::max(count, store->GetCount());
  return count;
}

void StoreCollection::BeginTimesBehindFilledRows() {
  const auto times = GetTimeStore();
  const uint32_t count = times ? times->GetCount() : 0;
  const uint32_t filled = CountFilledRows();
  if (times && count < filled)
    times->InsertValues(std::vector<double>(filled - count, kNaN), count);
}

bool StoreCollection::IntakeTimed(const std::shared_ptr<Sensor>& sensor,
                                  const std::shared_ptr<Data>& data, bool full, int& row) {
  const auto index = GetIndex();
  const auto& timeStore = index->GetTimeStore();
  const auto sensorStore = index->FindSensor(sensor->GetId());
  if (!timeStore || !sensorStore) return false;

  TimeStore::Added added;
  bool stored = false;
  bool moved = false;  // whether rows moved to make room
  uint32_t changed = 0;
  {
    MutexLock lock(mRowsMutex);
    added = timeStore->StoreTime(data->time, row, true);
    if (added == TimeStore::Added::kInserted) {
      moved = static_cast<uint32_t>(row) + 1 < timeStore->GetCount();
      // Typed values stay where they were typed.
      for (const auto& store : index->GetStores())
        if (store != timeStore && !IsManual(*store)) InsertRow(*store, row, moved);
      // Last, or results could be written to the new row before its room.
      CountNewRow(*index, row, moved);
      changed = moved ? mRowCount - static_cast<uint32_t>(row) : 1;
    }
    if (added != TimeStore::Added::kFailed)
      stored = sensorStore->SetData(static_cast<uint32_t>(row), data, true);
  }
  if (added == TimeStore::Added::kFailed) {
    Log(LogLevel::kWarning, "Dropped a measurement of column %u: its time can't be stored",
        sensorStore->GetColumnId());
    return false;
  }
  if (stored) {
    sensorStore->SignalUpdated();
  } else {
    Log("Failed to set sensor data at row %d", row);
  }

  const auto first = static_cast<uint32_t>(row);
  if (added == TimeStore::Added::kExists) {
    ReportRows(sensorStore, first, 1, full);
    ReportRows(timeStore, first, 1, full);
    return true;
  }
  timeStore->SignalUpdated();
  for (const auto& store : index->GetStores())
    if (store != timeStore && !IsManual(*store) && !IsCalculated(*store))
      ReportRows(store, first, changed, full);
  ReportRows(timeStore, first, changed, full);
  if (!moved) return true;
  RecomputeMovedRows(*index, first);
  mHasMovedRows = true;
  return true;
}

// The data set is as long as its longest column.
void StoreCollection::CountNewRow(const ColumnIndex& index, int row, bool moved) {
  RaiseRowCount(static_cast<uint32_t>(row) + 1);
  if (!moved) return;
  for (const auto& store : index.GetStores())
    if (!IsCalculated(*store)) RaiseRowCount(store->GetCount());
  // Results moved with the measurements, but end with the rows.
  for (const auto& [store, equation] : index.GetCalculated())
    if (IsRowAligned(*store) && store->GetCount() > mRowCount)
      store->Remove(static_cast<int>(mRowCount), true);
}

// Calculated cells have moved with the rows, so that struck ones stay struck. Their values follow
// even where none of their inputs has moved.
void StoreCollection::RecomputeMovedRows(const ColumnIndex& index, uint32_t firstRow) {
  for (const auto& [store, equation] : index.GetCalculated())
    if (IsRowAligned(*store) && !equation->UpdateOnEndOfCollectionOnly())
      CheckCalcColumns(store->GetColumnId(), static_cast<int>(firstRow), GetRowCount() - firstRow,
                       false);
}

void StoreCollection::AddSensorTimedData(const std::shared_ptr<Sensor>& sensor,
                                         const std::shared_ptr<Data>& data, int& row) {
  IntakeTimed(sensor, data, false, row);
}

void StoreCollection::AddSensorTimedData(const std::shared_ptr<Sensor>& sensor,
                                         const std::shared_ptr<Data>& data) {
  int row = 0;
  AddSensorTimedData(sensor, data, row);
}

bool StoreCollection::AddDigitalEventData(const std::shared_ptr<Sensor>& sensor,
                                          const std::shared_ptr<Data>& data,
                                          const Companions& companions) {
  int row = 0;
  return IntakeTimed(sensor, data, true, row) &&
         SetCompanions(static_cast<uint32_t>(row), companions);
}

bool StoreCollection::AppendVolumeData(const std::shared_ptr<Sensor>& dropSensor,
                                       const std::shared_ptr<Data>& data,
                                       const Companions& companions) {
  const auto dropStore = GetSensorStore(*dropSensor);
  if (!dropStore) return false;
  const uint32_t row = CountFilledRows();
  if (!dropStore->SetData(row, data)) return false;
  RaiseRowCount(row + 1);
  ReportRows(dropStore, row, 1, true);
  return SetCompanions(row, companions);
}

// One companion without a value costs the others nothing.
bool StoreCollection::SetCompanions(uint32_t row, const Companions& companions) {
  bool complete = true;
  for (const auto& [companion, measurement] : companions) {
    const auto store = GetSensorStore(*companion);
    if (!store || !measurement) {
      complete = false;
      continue;
    }
    store->SetData(row, measurement);
    ReportRows(store, row, 1, true);
  }
  return complete;
}

void StoreCollection::AddFullSpectrumData(const std::shared_ptr<Sensor>& sensor,
                                          const std::shared_ptr<Data>& data) {
  const auto index = GetIndex();
  const auto wavelengths = GetWavelengthStore();
  const auto sensorStore = GetSensorStore(*sensor);
  if (!wavelengths || !sensorStore) {
    Log("%s: missing required stores", __func__);
    return;
  }
  if (data->points.empty()) return;
  std::vector<double> x, y;
  for (const auto& point : data->points) {
    x.push_back(point.first);
    y.push_back(point.second);
  }
  RaiseRowCount(static_cast<uint32_t>(x.size()));
  ReplaceWavelengths(*index, wavelengths, std::move(x));
  // One that is shorter leaves nothing of the one before.
  y.resize(std::max<size_t>(y.size(), sensorStore->GetCount()), kNaN);
  const auto count = static_cast<uint32_t>(y.size());
  if (sensorStore->SetData(0, y.data(), count)) {
    ReportRows(sensorStore, 0, count, true);
  } else {
    Log("Failed to bulk insert sensor data");
  }
}

// Where the axis changes, the spectra that are there would stand at wrong wavelengths.
void StoreCollection::ReplaceWavelengths(const ColumnIndex& index,
                                         const std::shared_ptr<WavelengthStore>& wavelengths,
                                         std::vector<double> axis) {
  axis.resize(std::max<size_t>(axis.size(), wavelengths->GetCount()), kNaN);
  std::vector<double> present(axis.size());
  wavelengths->ReadValues(0, present, false);
  const auto isSame = [](double a, double b) {
    return std::abs(a - b) < kSameWavelength || (std::isnan(a) && std::isnan(b));
  };
  if (std::ranges::equal(axis, present, isSame)) return;

  const auto count = static_cast<uint32_t>(axis.size());
  if (!wavelengths->SetWavelengths(axis.data(), count)) {
    Log("Failed to bulk store wavelengths");
    return;
  }
  ReportRows(wavelengths, 0, count, true);
  for (const auto& store : index.GetStores()) {
    const auto spectrum = std::dynamic_pointer_cast<SensorStore>(store);
    const auto sensor = spectrum ? spectrum->GetSensor() : nullptr;
    if (!sensor || !sensor->IsSpectrumDataMode() || !store->GetCount()) continue;
    store->InsertValues(std::vector<double>(store->GetCount(), kNaN), 0);
    ReportRows(store, 0, store->GetCount(), true);
  }
}

void StoreCollection::SetSensorData(const std::shared_ptr<Sensor>& sensor,
                                    const std::shared_ptr<Data>& data, int row) {
  const auto store = GetSensorStore(*sensor);
  if (!store) return;
  if (row >= 0 && store->SetData(static_cast<uint32_t>(row), data)) {
    ReportRows(store, static_cast<uint32_t>(row), 1, true);
  } else {
    Log("Failed to insert sensor data at row %d", row);
  }
}

bool StoreCollection::ImportSensorRemoteData(const std::shared_ptr<Sensor>& sensor) {
  const auto log = sensor->GetRemoteLog();
  if (!log) {
    Log(LogLevel::kError, "*** Sensor %s's channel is null!", sensor->GetName().c_str());
    return false;
  }
  const auto measurements = log->GetRemoteData();
  if (measurements.empty()) {
    Log("*** Sensor %s's remote data buffer is empty!", sensor->GetName().c_str());
    return false;
  }
  const auto sensorStore = GetSensorStore(*sensor);
  const auto timeStore = GetTimeStore();
  if (!sensorStore || !timeStore) {
    Log(LogLevel::kError, "ImportSensorRemoteData() could not find correct data stores.");
    return false;
  }
  if (sensorStore->UpdateOfflineOriginData(*sensor))
    World().OnColumnUpdated(sensorStore->GetColumnId());

  std::vector<double> values, times;
  for (const auto& measurement : measurements) {
    values.push_back(measurement->rawValue);
    times.push_back(timeStore->ScaleTime(measurement->time));
  }
  if (!sensorStore->SetLoggedData(0, values)) return false;
  // The first sensor brings the times; one that logged longer brings those that are missing.
  const uint32_t known = timeStore->GetCount();
  if (known < times.size())
    timeStore->InsertValues({times.begin() + static_cast<ptrdiff_t>(known), times.end()}, known);

  const auto count = static_cast<uint32_t>(values.size());
  RaiseRowCount(count);
  // Final at once: no end of a collection follows an import.
  CheckCalcColumns(sensorStore->GetColumnId(), 0, count, true);
  CheckCalcColumns(timeStore->GetColumnId(), 0, count, true);
  sensorStore->SignalUpdated();
  timeStore->SignalUpdated();
  log->ClearRemoteData();
  return true;
}

bool StoreCollection::AddObjectTimedData(uint32_t objectId, const std::vector<double>& values,
                                         int& row) {
  const auto timeStore = GetOffsetTimeStore();
  if (values.empty() || values.size() > 3 || !timeStore) return false;
  const auto dimension = static_cast<uint32_t>(values.size() - 1);
  std::array<uint32_t, 2> columns{};
  if (!qor_udm_vertex_get_columns(GetDocumentId(), mDataSetId, objectId, columns.data(), dimension))
    return false;

  const auto index = GetIndex();
  TimeStore::Added added;
  bool stored = false;
  uint32_t changed = 0;
  {
    MutexLock lock(mRowsMutex);
    added = timeStore->StoreTime(values.front(), row, true);
    if (added == TimeStore::Added::kFailed) return false;
    if (added == TimeStore::Added::kInserted) {
      const bool moved = static_cast<uint32_t>(row) + 1 < timeStore->GetCount();
      for (const auto& store : index->GetStores())
        if (store != timeStore) InsertRow(*store, row, moved);
      CountNewRow(*index, row, moved);
      changed = moved ? mRowCount - static_cast<uint32_t>(row) : 1;
    }
    stored =
        qor_udm_vertex_set_double(GetDocumentId(), mDataSetId, objectId, static_cast<uint32_t>(row),
                                  values.data() + 1, dimension, true);
  }
  for (uint32_t i = 0; i < dimension; ++i)
    if (const auto store = GetDataStore(columns[i])) store->SignalUpdated();

  const auto first = static_cast<uint32_t>(row);
  if (added == TimeStore::Added::kExists) {
    if (!stored) return false;
    for (uint32_t i = 0; i < dimension; ++i)
      if (const auto store = GetDataStore(columns[i])) ReportRows(store, first, 1, true);
    ReportRows(timeStore, first, 1, true);
    return true;
  }
  timeStore->SignalUpdated();
  for (const auto& store : index->GetStores())
    if (store != timeStore) ReportRows(store, first, changed, true);
  ReportRows(timeStore, first, changed, true);
  if (changed > 1) ReportMovedStrikes();
  return stored;
}

// ---- what the client changes

bool StoreCollection::AppendEventData(int columnId, const RowValues& columnValues) {
  return AppendEventData(columnId, pp::Var(), columnValues);
}

bool StoreCollection::AppendEventData(int columnId, const pp::Var& entry,
                                      const RowValues& columnValues) {
  const auto store =
      std::dynamic_pointer_cast<EventStore>(GetDataStore(static_cast<uint32_t>(columnId)));
  if (!store) {
    Log(LogLevel::kError, "Invalid EventStore id %d", columnId);
    return false;
  }
  const bool numbered = entry.is_undefined() || entry.is_null();
  const uint32_t row = CountFilledRows();
  store->SetValue(static_cast<int>(row), numbered ? pp::Var(row + 1.0) : entry, false);
  // An entry that the column can't hold leaves its cell empty, not the row to the next event.
  if (store->GetCount() <= row && !store->SetValue(static_cast<int>(row), pp::Var(), false)) {
    Log(LogLevel::kError, "Failed to add row to EventStore");
    return false;
  }
  RaiseRowCount(row + 1);
  ReportRows(store, row, 1, true);

  for (const auto& [sensorColumnId, value] : columnValues) {
    const auto sensorStore =
        std::dynamic_pointer_cast<SensorStore>(GetDataStore(static_cast<uint32_t>(sensorColumnId)));
    if (!sensorStore) continue;
    sensorStore->SetConvertedData(row, Measurement(value));
    ReportRows(sensorStore, row, 1, true);
  }
  return true;
}

// Whatever is typed or streamed into a column comes this way. A text for which a numeric column has
// no use leaves its cell as it was, and is no failure.
template <class Values>
bool StoreCollection::WriteCells(const std::shared_ptr<DataStore>& store, const Values& values,
                                 bool quiet) {
  if (!store || !store->CanReach(values)) return false;
  const uint32_t formerCells = store->GetCount();
  const auto times = std::dynamic_pointer_cast<OffsetTimeStore>(store);
  const double formerOffset = times ? times->GetOffset() : 0;
  std::vector<uint32_t> rows;
  bool done = true;
  for (const auto& cell : values) {
    const auto row = static_cast<uint32_t>(cell.first);
    const pp::Var& value = cell.second;
    if (store->SetValue(cell.first, value, true) || value.is_string()) {
      rows.push_back(row);
    } else {
      Log("Failed to set data %u[%u] to %s", store->GetColumnId(), row,
          value.DebugString().c_str());
      done = false;
    }
  }
  if (!rows.empty() && !quiet) store->SignalUpdated();
  std::ranges::sort(rows);  // blocks that come in any order are slow to gather
  CalcCellChanges written;
  for (const uint32_t row : rows) written.AddBlock(row, row);
  if (times && times->GetOffset() != formerOffset) written.AddBlock(0, times->GetCount() - 1);
  const auto pixels = std::dynamic_pointer_cast<PixelStore>(store);
  const auto partner = pixels ? GetDataStore(pixels->GetTurnedColumnId()) : nullptr;
  for (const auto& [firstRow, lastRow] : written.GetBlocks()) {
    const auto first = static_cast<uint32_t>(firstRow);
    const auto end = static_cast<uint32_t>(lastRow + 1);
    RaiseRowCount(end);
    World().UpdateDataForColumn(store, static_cast<int>(first), end - first);
    // The empty cells that a write past the column's end has made are news to formulas, not to the
    // client.
    const uint32_t changed = std::min(first, formerCells);
    CheckCalcColumns(store->GetColumnId(), static_cast<int>(changed), end - changed, true);
    if (!partner || first >= partner->GetCount()) continue;
    const uint32_t count = std::min(end, partner->GetCount()) - first;
    World().UpdateDataForColumn(partner, static_cast<int>(first), count);
    CheckCalcColumns(partner->GetColumnId(), static_cast<int>(first), count, true);
  }
  return done;
}

bool StoreCollection::ForceSetColumnValues(uint32_t groupId, const RowValues& values) {
  return WriteCells(GetDataStoreByGroupId(groupId), values, false);
}

bool StoreCollection::UpdateStoreCells(uint32_t columnId, const CellValues& values) {
  return WriteCells(GetDataStore(columnId), values, false);
}

bool StoreCollection::UpdateStoreCell(int columnId, int row, const pp::Var& value, bool quiet) {
  return WriteCells(GetDataStore(static_cast<uint32_t>(columnId)), CellValues{{row, value}}, quiet);
}

// ---- fewer rows, loaded rows

bool StoreCollection::ShortenTo(int count) {
  if (!DataStore::CanReach(count, GetRowCount())) return false;
  const auto newCount = static_cast<uint32_t>(count);
  const uint32_t oldCount = GetRowCount();
  if (oldCount <= newCount) {
    RaiseRowCount(newCount);  // rows may be arriving
    FollowNewRows(20);
    return true;
  }
  const bool removed = RemoveRowsFrom(newCount);
  for (const auto& store : GetStores())
    World().UpdateDataForColumn(store, count, oldCount - newCount);
  return removed;
}

bool StoreCollection::RemoveAllRows() {
  const bool removed = RemoveRowsFrom(0);
  for (const auto& store : GetStores()) World().UpdateDataForColumn(store, -1, 0);
  return removed;
}

// Leaves it to the caller to tell the client of the cells.
bool StoreCollection::RemoveRowsFrom(uint32_t newCount) {
  const Stores stores = GetStores();
  std::vector<uint32_t> struck;
  for (const auto& store : stores) struck.push_back(CountStruckRows(store->GetColumnId()));
  const uint32_t oldCount = GetRowCount();
  const bool removed = RemoveCellsFrom(newCount);
  for (size_t i = 0; i < stores.size(); ++i) {
    const uint32_t columnId = stores[i]->GetColumnId();
    stores[i]->SignalUpdated();
    if (struck[i] && CountStruckRows(columnId) != struck[i]) ReportStruckRows(columnId);
    CheckCalcColumns(columnId, static_cast<int>(newCount), oldCount - newCount, true);
  }
  return removed;
}

// Columns may be of different lengths: each loses what it has beyond the new count.
bool StoreCollection::RemoveCellsFrom(uint32_t newCount) {
  const uint32_t documentId = GetDocumentId();
  bool removed = true;
  MutexLock lock(mRowsMutex);
  for (const uint32_t columnId : udm::ColumnIds(documentId, mDataSetId)) {
    const uint32_t cells = qor_udm_datacell_count(documentId, columnId);
    if (cells > newCount)
      removed &= qor_udm_datacell_remove(documentId, columnId, newCount,
                                         static_cast<int32_t>(cells - newCount), true);
  }
  SetRowCount(newCount);
  return removed;
}

void StoreCollection::LoadRows(uint32_t count) {
  SetRowCount(count);
  mCoveredRows = count;  // calculated columns are loaded with their values
  if (count > 0) World().UpdateDataSetRowAdded(mDataSetId, 0, static_cast<int>(count));
}

void StoreCollection::PreallocateStores(uint32_t count) {
  for (const auto& store : GetStores()) {
    const bool isTime = std::dynamic_pointer_cast<TimeStore>(store) &&
                        !std::dynamic_pointer_cast<OffsetTimeStore>(store);
    if (isTime || std::dynamic_pointer_cast<CalcStore>(store) ||
        std::dynamic_pointer_cast<SensorStore>(store))
      store->Preallocate(count, false);
  }
}

// ---- struck rows

void StoreCollection::StrikeRows(bool struck, int firstRow, int count) {
  const int64_t first = std::max(firstRow, 0);
  const int64_t end = std::min<int64_t>(static_cast<int64_t>(firstRow) + count, GetRowCount());
  const auto rows = static_cast<uint32_t>(std::max<int64_t>(end - first, 0));
  for (const auto& store : GetStores()) {
    const uint32_t columnId = store->GetColumnId();
    qor_udm_datacolumn_set_struck(GetDocumentId(), columnId, struck, static_cast<uint32_t>(first),
                                  rows);
    CheckCalcColumns(columnId, static_cast<int>(first), rows, true);
    ReportStruckRows(columnId);
  }
}

uint32_t StoreCollection::CountStruckRows(uint32_t columnId) const {
  pp::VarArray rows;
  GetStruckRows(columnId, rows);
  return rows.GetLength();
}

void StoreCollection::ReportStruckRows(uint32_t columnId) const {
  pp::VarArray rows;
  GetStruckRows(columnId, rows);
  World().OnStrikethroughChanged(mDataSetId, columnId, rows);
}

// The marks have moved with the cells.
void StoreCollection::ReportMovedStrikes() const {
  for (const auto& store : GetStores())
    if (CountStruckRows(store->GetColumnId()) > 0) ReportStruckRows(store->GetColumnId());
}

void StoreCollection::UnstrikeAllRows() {
  StrikeRows(false, 0, static_cast<int>(GetRowCount()));
}

bool StoreCollection::GetStruckRows(uint32_t columnId, pp::VarArray& rows) const {
  if (!HasStore(columnId)) return false;
  const udm::PinnedColumn cells(GetDocumentId(), columnId);
  for (const uint32_t row : cells.StruckRows(GetRowCount()))
    rows.Append(pp::Var(static_cast<int32_t>(row)));
  return true;
}

}  // namespace qor
