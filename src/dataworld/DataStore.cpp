/*
 * Ties each column of the document to its data set and its group, and reads and writes its cells.
 * A new store takes the group named in the column's record, or has one created from that record,
 * and adds its column there; the destructor takes the column out again. The copying constructor
 * makes a counterpart in another data set that shares the group. Units and other shared properties
 * thus belong to the group, while the cell access of DataStoreT concerns one column and uses NaN
 * for a number that is missing.
 */
#include "src/dataworld/DataStore.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "document/qor_udm_page.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/Units.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"
#include "src/sensors/Conversion.h"

namespace qor {
namespace {

using Conversions = std::pair<const Conversion*, const Conversion*>;  // source, target

// What a column of each kind is, and which flags its group starts with.
struct ColumnKind {
  StoreType type;
  bool editable;
  bool base;
  bool deletable;
};
constexpr ColumnKind kTyped = {StoreType::kManual, true, false, false};
// KindOf uses store_type as the index, so the rows must stand in the order of the enum's values
// named beside them.
constexpr std::array<ColumnKind, 10> kColumnKinds = {{
    {StoreType::kSensor, false, false, false},     // kQorUdmStoreSensor
    {StoreType::kManual, true, false, true},       // kQorUdmStoreManual
    {StoreType::kEvent, true, true, false},        // kQorUdmStoreEvent
    {StoreType::kTime, false, true, false},        // kQorUdmStoreTime
    {StoreType::kCalc, false, false, false},       // kQorUdmStoreCalculated
    kTyped,                                        // kQorUdmStoreRowIndex
    {StoreType::kWavelength, false, true, false},  // kQorUdmStoreWavelength
    kTyped,                                        // kQorUdmStoreUserEvent
    {StoreType::kPixel, false, false, false},      // kQorUdmStorePixel
    {StoreType::kOffsetTime, false, true, false},  // kQorUdmStoreOffsetTime
}};

ColumnKind KindOf(const _QorUdmDatacolumnInfo& info) {
  const auto index = static_cast<size_t>(info.store_type);
  ColumnKind kind = index < kColumnKinds.size() ? kColumnKinds[index] : kTyped;
  if (kind.type == StoreType::kCalc) kind.deletable = info.user_created;
  return kind;
}

// The parameters of a group that a column of the document brings with it.
DataGroupParams ParamsOf(const _QorUdmDatacolumnInfo& info, QorUdmSessionType session,
                         uint32_t documentId, uint32_t columnId) {
  const ColumnKind kind = KindOf(info);
  DataGroupParams params = DefaultDataGroupParams(session, kind.type);
  // The kind's flags replace the defaults. An event column gets base set, which its defaults leave
  // off, and a calculated one is deletable only if a user created it, though its defaults say yes.
  params.editable = kind.editable;
  params.base = kind.base;
  params.deletable = kind.deletable;
  params.calcUserEditable = info.user_created;
  params.replaceDependent = info.replace_dependent;
  if (info.name) params.name = info.name;
  if (info.units) params.units = info.units;
  if (info.direction != kQorUdmDirectionNone) params.direction = info.direction;
  // An empty mask stands for a record read in full. With a mask that lacks precision the fields
  // weren't requested, so the defaults stay.
  if (!info.mask || info.mask & kQorUdmColumnPrecision) {
    params.precision = {.precision = static_cast<int32_t>(info.precision_digits),
                        .useSigFigs = info.significant_figures,
                        .useSciNotation = info.force_scientific,
                        .automatic = info.automatic_precision};
  }
  if (info.show_live_readout) {
    params.metered = true;
    if (const uint32_t meterId = qor_udm_page_meter_for_column(documentId, columnId)) {
      params.meterId = meterId;
    } else {
      Log("Failed to create meter for metered column %u", columnId);
    }
  }
  params.errorBarType = info.error_bar_type;
  params.errorBarValue = std::isnan(info.error_bar_value) ? 0.0 : info.error_bar_value;
  params.errorBarColumnId = info.error_bar_column_id;
  params.color = "auto";
  if (info.custom_equation) {
    params.calcCustomEquation = info.custom_equation;
    params.calcCustomEqNeedsParsing = true;
  }
  params.calcEquation = info.equation_type;
  params.calcCoefficients.insert(params.calcCoefficients.end(), info.coefficients,
                                 info.coefficients + info.coefficient_count);
  return params;
}

// Struck cells are rare: this sees whether there are any before it touches the values.
void HideStruck(std::span<double> values, std::span<const uint8_t> flags) {
  // The first pass only gathers the flags with OR. For flags 0, struck, 0 the second pass runs and
  // turns just the middle value into NaN. There must be at least as many flags as values.
  uint8_t any = 0;
  for (size_t i = 0; i < values.size(); ++i) any |= flags[i];
  if (!(any & kQorUdmCellStruck)) return;
  for (size_t i = 0; i < values.size(); ++i)
    if (flags[i] & kQorUdmCellStruck) values[i] = std::numeric_limits<double>::quiet_NaN();
}

// What a text column keeps for a value; never empty.
std::string TextOf(const pp::Var& value) {
  std::string text;
  if (value.is_string()) text = value.AsString();
  if (value.is_number() && !std::isnan(value.AsDouble()))
    text = FormatDoubleForPeople(value.AsDouble());
  return text.empty() ? " " : text;
}

}  // namespace

DataStore::DataStore(StoreCollection& dataSet, uint32_t columnId, const _QorUdmDatacolumnInfo& info,
                     uint32_t siblingColumnId, bool before)
    : mDataSet(dataSet.weak_from_this()),
      mColumnId(columnId),
      mDocumentId(dataSet.GetDocumentId()),
      mVertexId(info.vertex_id),
      mCells(mDocumentId, columnId) {
  JoinGroup(dataSet, info, siblingColumnId, before);
}

DataStore::DataStore(const DataStore& other, uint32_t columnId, StoreCollection& dataSet)
    : mDataSet(dataSet.weak_from_this()),
      mColumnId(columnId),
      mDocumentId(other.mDocumentId),
      mVertexId(other.mVertexId),
      mGroup(other.mGroup),
      mCells(mDocumentId, columnId),
      mForeignId(other.mForeignId),
      mForeignGroupId(other.mForeignGroupId) {
  // The copy's column goes to the end of the same group. Only space is prepared here; the values
  // aren't copied.
  if (mGroup) mGroup->AddColumn(columnId, 0);
  if (other.mPreallocated) Preallocate(other.mPreallocated, false);
}

DataStore::~DataStore() {
  // The group stays in the collection even when this was its last column, until RemoveGroup or
  // Clear takes it out.
  if (mGroup) mGroup->RemoveColumn(mColumnId);
}

void DataStore::JoinGroup(StoreCollection& dataSet, const _QorUdmDatacolumnInfo& info,
                          uint32_t siblingColumnId, bool before) {
  DataGroupCollection& groups = dataSet.World().GetGroups();
  // A group that already exists keeps its parameters; those in the record count only for a new
  // one. If the record has an id that isn't known yet, the new group takes it over, so later
  // columns with that id find it.
  if (info.group_id) mGroup = groups.GetGroup(info.group_id);
  if (!mGroup) {
    const QorUdmSessionType session = dataSet.World().GetHost().GetSessionType();
    mGroup = groups.CreateGroup(KindOf(info).type, ParamsOf(info, session, mDocumentId, mColumnId),
                                info.group_id, siblingColumnId, before);
  }
  // The sibling has placed a new group among the groups above and now places the column within its
  // group. A new group was announced without any column, and GetGroupByName passes over it until
  // this line.
  mGroup->AddColumn(mColumnId, siblingColumnId);
}

uint32_t DataStore::GetGroupId() const {
  return mGroup ? mGroup->GetGroupId() : 0;
}

void DataStore::SetForeignIds(uint32_t columnId, uint32_t groupId) {
  mForeignId = columnId;
  mForeignGroupId = groupId;
}

void DataStore::SetUnit(const std::string& unit, bool /*force*/) {
  if (mGroup) mGroup->SetUnit(unit, false, false);
}

bool DataStore::Remove(int row, bool quiet) {
  return row >= 0 &&
         qor_udm_datacell_remove(mDocumentId, mColumnId, static_cast<uint32_t>(row), 1, quiet);
}

bool DataStore::Preallocate(uint32_t count, bool add) {
  // With add, count means that many more rows, otherwise the total. From 100, a total of 80 does
  // nothing, a total of 150 gives 150, and adding 50 gives 150. On failure mPreallocated keeps its
  // value.
  if (!count || (!add && mPreallocated >= count)) return true;
  if (!qor_udm_datacolumn_preallocate(mDocumentId, mColumnId, count, add)) return false;
  mPreallocated = add ? mPreallocated + count : count;
  return true;
}

bool DataStore::TransformValues(const std::shared_ptr<const Conversion>& from,
                                const std::shared_ptr<const Conversion>& to) {
  if (mCells.IsValid() && !mCells.IsNumeric()) {
    // The numbers among the words have the unit, too.
    for (uint32_t row = 0, count = mCells.Count(); row < count; ++row)
      if (double value = 0; ParseWholeDouble(mCells.ReadText(row), &value) && std::isfinite(value))
        mCells.WriteText(row, FormatDoubleForPeople(ConvertReading(value, from.get(), to.get())),
                         true);
    return true;
  }
  Conversions conversions{from.get(), to.get()};
  const bool done =
      qor_udm_datacolumn_transform(mDocumentId, mColumnId, convertUdmData, &conversions);
  if (!done) Log("WARNING: failed to convert UDM data");
  return done;
}

uint64_t DataStore::GetModificationTime() const {
  _QorUdmDatacolumnInfo info;
  info.mask = kQorUdmColumnDataType;  // the time comes with every request
  if (!qor_udm_datacolumn_get_info(mDocumentId, mColumnId, &info)) return 0;
  const auto time = static_cast<uint64_t>(info.modification_time);
  qor_udm_datacolumn_info_destroy(&info);
  return time;
}

bool DataStore::InsertValues(const std::vector<double>& values, uint32_t firstRow) {
  return mCells.Write(firstRow, values, true);
}

void DataStore::OnLiveReadoutChanged() const {
  mDelegates.ForEach([this](const auto& delegate) { delegate->OnLiveReadoutChanged(*this); });
}

void DataStore::SignalUpdated() const {
  mCells.SignalUpdated();
}

// ---- DataStoreT<double>

uint32_t DataStoreT<double>::GetCount() const {
  return Cells().Count();
}

bool DataStoreT<double>::GetValue(int row, double& value) const {
  value = DataStoreT<double>::_GetNth(row);
  return !std::isnan(value);
}

double DataStoreT<double>::_GetNth(int row) const {
  double value = std::numeric_limits<double>::quiet_NaN();
  if (row >= 0) Cells().Read(static_cast<uint32_t>(row), {&value, 1});
  return value;
}

void DataStoreT<double>::ReadValues(uint32_t first, std::span<double> values,
                                    bool skipStruck) const {
  uint32_t count = 0;
  if (!skipStruck) {
    count = Cells().Read(first, values);
  } else {
    // Flags are read in runs of at most 4096 to fit a fixed buffer. Asked for 10000 values from
    // row 0 of a column with 5000 cells, the loop reads 4096, then 904, and stops at the short
    // read; the fill below turns the other 5000 into NaN.
    std::array<uint8_t, 4096> buffer;
    for (std::span<double> rest = values; !rest.empty(); rest = values.subspan(count)) {
      const auto run = rest.first(std::min(rest.size(), buffer.size()));
      const std::span<uint8_t> flags(buffer.data(), run.size());
      const uint32_t read = Cells().Read(first + count, run, flags);
      // Only the part just read is looked at, since the flags beyond it weren't filled in this
      // run.
      HideStruck(run.first(read), flags);
      count += read;
      if (read < run.size()) break;
    }
  }
  std::ranges::fill(values.subspan(count), std::numeric_limits<double>::quiet_NaN());
}

bool DataStoreT<double>::SetValue(int row, const pp::Var& value, bool quiet) {
  if (row < 0 || !Cells().IsValid()) return false;
  const auto index = static_cast<uint32_t>(row);
  // A text column takes any value, as text. In a numeric one undefined and null blank the cell
  // with NaN, and a string is refused.
  if (!Cells().IsNumeric()) return Cells().WriteText(index, TextOf(value), quiet);

  double number = std::numeric_limits<double>::quiet_NaN();
  if (value.is_number()) {
    number = value.AsDouble();
  } else if (!value.is_undefined() && !value.is_null()) {
    Log("DataStore::SetValue cannot store non-numeric values with this data type: 0x%x",
        kQorUdmDataNumeric);
    return false;
  }
  return Cells().Write(index, {&number, 1}, quiet);
}

bool DataStoreT<double>::InsertValue(int row, double value, bool quiet) {
  return row >= 0 && qor_udm_datacell_insert_double(GetDocumentId(), GetColumnId(),
                                                    static_cast<uint32_t>(row), quiet, value);
}

void DataStoreT<double>::SetLatest(double value) {
  // The latest value is kept beside the cells and not written to the column. It is stored before
  // the call below so that a delegate that asks GetLatest gets the new one.
  mLatest = value;
  mHasLatest = true;
  OnLiveReadoutChanged();
}

bool DataStoreT<double>::GetLatest(double& value) const {
  if (!mHasLatest) return false;
  value = mLatest;
  return true;
}

uint32_t DataStoreT<double>::AddValue(double value) {
  uint32_t row = 0;
  return Cells().Append({&value, 1}, &row, false) ? row : 0;
}

uint32_t DataStoreT<double>::AddValue(const pp::Var& value) {
  // The count before writing is the next free row: with 3 cells, rows 0 to 2 are used and the
  // value goes to row 3.
  const uint32_t row = GetCount();
  SetValue(static_cast<int>(row), value, false);
  return row;
}

bool DataStoreT<double>::IsCellStruck(int row) const {
  return row >= 0 &&
         qor_udm_datacell_is_struck(GetDocumentId(), GetColumnId(), static_cast<uint32_t>(row));
}

bool GroupHasData(const std::shared_ptr<DataStore>& store) {
  // Asks about the whole group, not just this store's column. A null store has no data.
  return store && qor_udm_datacolumn_group_has_data(store->GetDocumentId(), store->GetGroupId());
}

}  // namespace qor

double convertUdmData(void* conversions, double value) {
  const auto& [from, to] = *static_cast<qor::Conversions*>(conversions);
  // The value first goes back through the old conversion and then on through the new one. A null
  // from skips the first step, a null to the second, and with both null the value is unchanged.
  if (from) value = from->Unconvert(value);
  return to ? to->Convert(value) : value;
}
