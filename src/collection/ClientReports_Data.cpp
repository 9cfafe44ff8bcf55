// What the client hears about data sets, columns and groups.

#include <string>
#include <string_view>

#include "document/qor_udm.h"
#include "src/collection/ClientReports.h"
#include "src/collection/Notification.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"
#include "src/host/Logger.h"
#include "src/host/RPCMessageChannel.h"
#include "src/host/UdmRecord.h"
#include "src/sensors/CalcColumnInfo.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

using ColumnRecord = UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy>;

// Serves both a group's own coefficients and a span over those of a column record. An empty range
// gives an empty array.
template <class Values>
pp::VarArray Array(const Values& values) {
  pp::VarArray array;
  for (const auto& value : values) array.Append(value);
  return array;
}

// Each id passes through Id(), so ids in a list have the same form as the single ids in the
// messages.
pp::VarArray Ids(const std::vector<uint32_t>& ids) {
  pp::VarArray array;
  for (const uint32_t id : ids) array.Append(Id(id));
  return array;
}

// The enum value is the index into the table, so the order of the texts must follow
// QorUdmDatasetType. 3 gives "fft" and 8 "spectrum"; 9 is the first value past the end, which is
// logged and sent as "regular".
std::string DataSetTypeText(QorUdmDatasetType type) {
  constexpr const char* kTypes[] = {"regular",   "graph-match",    "prediction",     "fft",
                                    "histogram", "video-analysis", "function-model", "spark-lines",
                                    "spectrum"};
  if (type < std::size(kTypes)) return kTypes[type];
  Log("Unhandled dataset type %u", static_cast<unsigned>(type));
  return kTypes[0];
}

// The client knows offset times as times.
std::string StoreTypeText(QorUdmStoreType type) {
  switch (type) {
    case kQorUdmStoreSensor:
      return toString(StoreType::kSensor);
    case kQorUdmStoreManual:
      return toString(StoreType::kManual);
    case kQorUdmStoreEvent:
      return toString(StoreType::kEvent);
    case kQorUdmStoreTime:
    case kQorUdmStoreOffsetTime:
      return toString(StoreType::kTime);
    case kQorUdmStoreCalculated:
      return toString(StoreType::kCalc);
    case kQorUdmStoreWavelength:
      return toString(StoreType::kWavelength);
    case kQorUdmStorePixel:
      return toString(StoreType::kPixel);
    // A store type without a case is logged and sent as "unknown", so the message about the column
    // still goes out.
    default:
      Log("%s: WARNING: unhandled store_type %d", "convert_udm_store_type", type);
      return "unknown";
  }
}

// Here too the enum value is the index, so a new type needs its text at the same place. 4 gives
// "text"; from 5 on a value counts as "numeric", without an entry in the log.
std::string DataTypeText(QorUdmColumnDataType type) {
  constexpr const char* kTypes[] = {"numeric", "time-of-day-date", "time-of-day-date-time",
                                    "time-of-day", "text"};
  return type < std::size(kTypes) ? kTypes[type] : kTypes[0];
}

// How the client's printf shows a value.
std::string FormatText(const _QorUdmDatacolumnInfo& column) {
  // Scientific notation wins over significant figures. With 3 digits and both flags set the result
  // is "%.3E", with significant figures alone "%.3g", and with neither "%.3f".
  const char conversion = column.force_scientific ? 'E' : column.significant_figures ? 'g' : 'f';
  return "%." + std::to_string(column.precision_digits) + conversion;
}

// The returned string is built while `text` still exists, so it has its own characters and doesn't
// depend on the text that the document library handed out.
std::string ColorText(const _QorUdmDatacolumnInfo& column) {
  const UdmOwnedText text(qor_udm_color_to_css_string(&column.color));
  return UdmText(text.get());
}

pp::VarDictionary OriginDict(const _QorUdmDatacolumnInfo& column) {
  pp::VarDictionary origin;
  origin.Set("name", UdmText(column.origin_name));
  origin.Set("id", UdmText(column.origin_id));
  // As a double, a whole number stays exact up to 2^53.
  origin.Set("timeStamp", static_cast<double>(column.origin_timestamp));
  return origin;
}

// A store without a group gets default parameters, which lets GetColumnDict and OnColumnAdded read
// the fields without a check of their own.
std::shared_ptr<const DataGroupParams> GroupParams(const DataStore& store) {
  return store.GetGroup() ? store.GetGroup()->GetParams()
                          : std::make_shared<const DataGroupParams>();
}

// What all messages about a column say.
pp::VarDictionary GetColumnDict(const Experiment& experiment, const DataStore& store,
                                const _QorUdmDatacolumnInfo& column) {
  const DataWorld& world = experiment.GetDataWorld();
  const uint32_t columnId = store.GetColumnId();
  std::vector<uint32_t> dependents = world.GetDependentColumns(columnId);
  // Zeros are no columns, as in OnLiveReadoutChanged, and must not reach the client as ids. A list
  // of 0, 7, 0, 9 goes out as 7, 9.
  std::erase(dependents, 0u);
  const auto dataSet = store.GetDataSet();

  pp::VarDictionary result;
  // Set here for the column messages built on this dictionary; OnColumnAdded, OnColumnUpdated and
  // OnLiveReadoutChanged don't add it again.
  result.Set("experimentId", Id(experiment.GetId()));
  result.Set("id", Id(columnId));
  result.Set("unit", UdmText(column.units));
  result.Set("formatStr", FormatText(column));
  result.Set("userCreated", column.user_created);
  // The temporary pointer lives until the end of the statement, which keeps the parameters alive
  // while the dictionary is made from them.
  result.Set("range", GroupParams(store)->range.GetDictionary());
  result.Set("dependentColumns", Ids(dependents));
  // -1 tells that the store belongs to no data set. OnColumnAdded has returned before that can
  // happen, so it concerns the update and live readout messages.
  result.Set("context", dataSet ? dataSet->GetContext() : -1);
  result.Set("dataType", DataTypeText(column.data_type));
  result.Set("frozen", store.IsFrozen());
  return result;
}

// Shared by the message about a new column and those about groups, so that these properties have
// the same keys in both. A key renamed here changes for both.
void AddGroupProperties(pp::VarDictionary& target, const DataGroupParams& group) {
  target.Set("sensorMapId", group.sensorMapId);
  target.Set("editable", group.editable);
  target.Set("base", group.base);
  target.Set("plotted", group.plotted);
  target.Set("SMAXY", group.SMAXY);
  target.Set("replaceDependent", group.replaceDependent);
}

void AddEquation(pp::VarDictionary& target, const DataGroupParams& group,
                 const _QorUdmDatacolumnInfo& column) {
  // Other columns get none of the equation keys, whatever the parameters of their group hold.
  if (column.store_type != kQorUdmStoreCalculated) return;
  SetUnlessEmpty(target, "calcEquation", GetFunctionNameFromEqType(column.equation_type));
  // The dependent groups come from the group, while the equation type and the coefficients come
  // from the column's own record.
  if (!group.calcDependentGroups.empty())
    target.Set("calcDependentGroups", Ids(group.calcDependentGroups));
  // The count is tested before the span is made, so the coefficients of a column that has none are
  // never read and the key is left out.
  if (column.coefficient_count > 0)
    target.Set("calcCoefficients", Array(std::span(column.coefficients, column.coefficient_count)));
}

// Tells two cases apart: a store that isn't a sensor store adds nothing, while a sensor store
// without a sensor still sends "sensorId", made from 0. A wavelength of 0 counts as none and is
// left out.
void AddSensorId(pp::VarDictionary& target, const DataGroupParams& group, const DataStore& store) {
  const auto* const sensorStore = dynamic_cast<const SensorStore*>(&store);
  if (!sensorStore) return;
  if (group.wavelength != 0) target.Set("wavelength", group.wavelength);
  const auto sensor = sensorStore->GetSensor();
  target.Set("sensorId", Id(sensor ? sensor->GetId() : 0));
}

// The meter is looked up on the page, as the column record isn't asked for it. When none is found
// the key is missing and the log has an entry, but the column is reported all the same.
void AddMeter(pp::VarDictionary& target, uint32_t experimentId, uint32_t columnId) {
  const uint32_t meterId = qor_udm_page_meter_for_column(experimentId, columnId);
  SetUnlessZero(target, "meterId", meterId);
  if (meterId == 0) Log("Failed to locate meter for column %u", columnId);
}

// The values are given by position, so their order must stay digits, significant figures,
// scientific, automatic.
Precision PrecisionOf(const _QorUdmDatacolumnInfo& column) {
  return {static_cast<int32_t>(column.precision_digits), column.significant_figures,
          column.force_scientific, column.automatic_precision};
}

// While CSV text is imported the client chooses the digits, whatever the group says.
pp::VarDictionary GetGroupDict(const DataGroup& group, bool forceAutomaticPrecision) {
  const auto params = group.GetParams();
  // A copy, because the group's parameters are shared and const: the automatic flag forced below
  // goes into the message and leaves the group as it is.
  Precision precision = params->precision;
  // Or-ed in, so that a group which is automatic already stays so outside an import as well.
  precision.automatic |= forceAutomaticPrecision;

  pp::VarDictionary result;
  result.Set("id", Id(group.GetGroupId()));
  // The same mapping as in StoreTypeText: offset time goes out as time, for groups as for columns.
  result.Set("type",
             toString(group.GetStoreType() == StoreType::kOffsetTime ? StoreType::kTime
                                                                     : group.GetStoreType()));
  result.Set("name", params->name);
  result.Set("units", params->units);
  result.Set("range", params->range.GetDictionary());
  result.Set("precision", precision.GetDictionary());
  // Read from the changed copy, not from the parameters, so that it agrees with "precision" during
  // a CSV import.
  result.Set("automaticPrecision", precision.automatic);
  result.Set("metered", params->metered);
  AddGroupProperties(result, *params);
  result.Set("deletable", params->deletable);
  result.Set("sensorId", params->sensorId);
  result.Set("meterId", Id(params->meterId));
  result.Set("color", params->color);
  if (params->wavelength != 0) result.Set("wavelength", params->wavelength);
  // Without a direction the key is left out. Whatever is neither none nor X goes out as "y".
  if (params->direction != kQorUdmDirectionNone)
    result.Set("direction", params->direction == kQorUdmDirectionX ? "x" : "y");
  SetUnlessEmpty(result, "scaleMode", toString(params->scaleMode));
  result.Set("_calcEquationEnum", static_cast<int32_t>(params->calcEquation));
  result.Set("calcEquation", GetFunctionNameFromEqType(params->calcEquation));
  result.Set("calcEquationStr", params->calcCustomEquation);
  // Empty lists are sent as empty arrays here, whereas AddEquation leaves the keys out for a
  // column.
  result.Set("calcDependentGroups", Ids(params->calcDependentGroups));
  result.Set("calcCoefficients", Array(params->calcCoefficients));
  result.Set("calcUserEditable", params->calcUserEditable);
  result.Set("calcCustomEqNeedsParsing", params->calcCustomEqNeedsParsing);
  result.Set("errorBarType", static_cast<int32_t>(params->errorBarType));
  result.Set("errorBarValue", params->errorBarValue);
  result.Set("errorBarColumnId", Id(params->errorBarColumnId));
  return result;
}

}  // namespace

// ---- data sets

void ClientReports::SendDataSet(const char* method, unsigned dataSetId) const {
  const uint32_t experimentId = mExperiment.GetId();
  // One that the document doesn't know any more has no name and is a regular one.
  UdmRecord<_QorUdmDatasetInfo, qor_udm_dataset_info_destroy> dataSet;
  // The result isn't checked, so that "dw:data-set-removed" goes out even when the document has
  // dropped the data set already. The id is then what the client can go by.
  qor_udm_dataset_get_info(experimentId, dataSetId, dataSet.Clear());

  pp::VarDictionary params;
  params.Set("experimentId", Id(experimentId));
  params.Set("id", Id(dataSetId));
  params.Set("name", UdmText(dataSet->name));
  // A foreign id of 0 means that there is none, and the key is left out.
  SetUnlessZero(params, "foreignId", mExperiment.GetDataWorld().GetForeignId(dataSetId));
  params.Set("type", DataSetTypeText(dataSet->kind));
  SendNotification(method, params);
}

void ClientReports::OnDataSetAdded(unsigned dataSetId) {
  Log(LogLevel::kNote, "Getting info for dataset %d in exp %d", static_cast<int>(dataSetId),
      static_cast<int>(mExperiment.GetId()));
  SendDataSet("dw:data-set-added", dataSetId);
}

void ClientReports::OnDataSetReady(unsigned dataSetId) {
  SendDataSet("dw:data-set-ready", dataSetId);
}

void ClientReports::OnDataSetRemoved(unsigned dataSetId) {
  SendDataSet("dw:data-set-removed", dataSetId);
}

void ClientReports::OnDataSetUpdated(unsigned dataSetId) {
  const uint32_t experimentId = mExperiment.GetId();
  UdmRecord<_QorUdmDatasetInfo, qor_udm_dataset_info_destroy> dataSet;
  // Stricter than SendDataSet: an update has nothing to tell when the document doesn't know the
  // data set, so it is logged and dropped.
  if (!qor_udm_dataset_get_info(experimentId, dataSetId, dataSet.Clear())) {
    Log("%s: failed to get info for dataSetId %d", __func__, static_cast<int>(dataSetId));
    return;
  }
  pp::VarDictionary params;
  params.Set("id", Id(dataSetId));
  params.Set("name", UdmText(dataSet->name));
  params.Set("experimentId", Id(experimentId));
  SendNotification("dw:data-set-updated", params);
}

// ---- columns

void ClientReports::OnColumnAdded(unsigned columnId, unsigned siblingId, bool beforeSibling) {
  const uint32_t experimentId = mExperiment.GetId();
  const DataWorld& world = mExperiment.GetDataWorld();
  const auto store = world.FindStoreForColumn(columnId);
  const auto dataSet = store ? store->GetDataSet() : nullptr;
  // One test for two cases: dataSet is null when the column has no store and when its store has no
  // data set. The data set is needed below for the position.
  if (!dataSet) {
    Log("%s: failed to get store for colId %d", __func__, static_cast<int>(columnId));
    return;
  }
  ColumnRecord column;
  if (!qor_udm_datacolumn_get_info(experimentId, columnId, column.Clear())) {
    Log("%s: failed to get info for colId %d", __func__, static_cast<int>(columnId));
    return;
  }
  const auto group = GroupParams(*store);
  uint32_t position = 0;
  // Called for the position alone; the store it returns is dropped. Without a write to `position`,
  // 0 is sent.
  dataSet->_GetDataStore(columnId, position);

  // The common part comes first, and what only a new column needs is added to it. The calls below
  // set further keys in the same dictionary.
  pp::VarDictionary params = GetColumnDict(mExperiment, *store, *column);
  SetUnlessZero(params, "siblingId", siblingId);
  params.Set("beforeSibling", beforeSibling);
  AddGroupProperties(params, *group);
  params.Set("type", StoreTypeText(column->store_type));
  params.Set("groupId", Id(column->group_id));
  params.Set("dataSetId", Id(column->dataset_id));
  params.Set("objectId", Id(column->vertex_id));
  params.Set("name", UdmText(column->name));
  // The same text that GetColumnDict has set as "unit"; the message carries it under both keys.
  params.Set("units", UdmText(column->units));
  params.Set("position", static_cast<int32_t>(position));
  params.Set("metered", column->show_live_readout);
  params.Set("scaleMode", toString(group->scaleMode));
  params.Set("symbol", static_cast<int32_t>(column->pp_style));
  pp::VarArray struckRows;
  // The data world fills the array, so a new column arrives with its struck rows and needs no
  // separate strikethrough message.
  world.GetStruckRowsForColumn(column->dataset_id, columnId, struckRows);
  params.Set("struckRows", struckRows);
  // mLoading outlasts EndImport, so columns added between that and EndLoading carry their
  // precision too. At other times "formatStr" alone tells the digits.
  if (mLoading) {
    params.Set("precision", PrecisionOf(*column).GetDictionary());
    params.Set("automaticPrecision", column->automatic_precision);
  }
  if (column->show_live_readout) AddMeter(params, experimentId, columnId);
  // The mask says whether the record has a color at all. Without that bit the key is left out,
  // here and in OnColumnUpdated.
  if (column->mask & kQorUdmColumnColor) params.Set("color", ColorText(*column));
  if (column->direction == kQorUdmDirectionX) params.Set("direction", "x");
  if (column->direction == kQorUdmDirectionY) params.Set("direction", "y");
  AddSensorId(params, *group, *store);
  AddEquation(params, *group, *column);
  SetUnlessZero(params, "foreignId", world.GetForeignId(columnId));
  SetUnlessZero(params, "foreignGroupId", world.GetForeignId(column->group_id));
  params.Set("origin", OriginDict(*column));
  SendNotification("dw:data-column-added", params);
}

void ClientReports::OnColumnUpdated(unsigned columnId) {
  {
    // The lock ends with this block, so the lookups and the sending below run without it and don't
    // hold up other threads that report. While caching is on, a set takes the id: three updates of
    // column 5 leave one entry, and thus one report.
    MutexLock lock(mCacheMutex);
    if (mCachedColumnIds) {
      mCachedColumnIds->insert(columnId);
      return;
    }
  }
  ColumnRecord column;
  if (!qor_udm_datacolumn_get_info(mExperiment.GetId(), columnId, column.Clear())) {
    Log("%s: failed to get info for colId %d", __func__, static_cast<int>(columnId));
    return;
  }
  const auto store = mExperiment.GetDataWorld().FindStoreForColumn(columnId);
  // The document may know a column that has no store. There is nothing to describe then, and the
  // update is dropped without an entry in the log.
  if (!store) return;
  pp::VarDictionary params = GetColumnDict(mExperiment, *store, *column);
  if (column->mask & kQorUdmColumnColor) params.Set("color", ColorText(*column));
  params.Set("origin", OriginDict(*column));
  SendNotification("dw:data-column-updated", params);
}

// Built from the ids alone, without a lookup, so it works when neither the document nor the data
// world knows the column any more.
void ClientReports::OnColumnRemoved(unsigned columnId) {
  pp::VarDictionary params;
  params.Set("id", Id(columnId));
  params.Set("experimentId", Id(mExperiment.GetId()));
  SendNotification("dw:data-column-removed", params);
}

void ClientReports::OnLiveReadoutChanged(std::shared_ptr<DataStore> store) {
  const uint32_t columnId = store->GetColumnId();
  if (columnId == 0) {
    Log("%s: failed to get column for store %d", __func__, 0);
    return;
  }
  double value;
  // `value` has no initial value, so it must not be read unless GetLatest succeeds. A store
  // without a valid last value ends here, before the document is asked.
  if (!store->GetLatest(value)) {
    Log("%s: store %d does not have a valid last value", __func__, static_cast<int>(columnId));
    return;
  }
  ColumnRecord column;
  if (!qor_udm_datacolumn_get_info(mExperiment.GetId(), columnId, column.Clear())) {
    Log("%s: failed to get info for colId %d", __func__, static_cast<int>(columnId));
    return;
  }
  // Columns that only ever hold one value have nothing live to show.
  if (const auto calcStore = std::dynamic_pointer_cast<CalcStore>(store))
    if (const auto equation = calcStore->GetEquation(); equation && equation->ZeroCellOnly())
      return;
  // A calc store without an equation and a sensor store without a sensor pass both tests and are
  // reported.
  if (const auto sensorStore = std::dynamic_pointer_cast<SensorStore>(store))
    if (const auto sensor = sensorStore->GetSensor(); sensor && sensor->IsSingleValue()) return;

  pp::VarDictionary params = GetColumnDict(mExperiment, *store, *column);
  params.Set("columnId", Id(columnId));
  // Constant, because a store without a valid value has returned above.
  params.Set("valid", true);
  params.Set("value", value);
  SendNotification("dw:data-column-live-readout-changed", params);
}

// The rows go out as the caller gives them. Nothing is looked up, so the message doesn't depend on
// the column still being there.
void ClientReports::OnStrikethroughChanged(unsigned dataSetId, unsigned columnId,
                                           pp::VarArray struckRows) {
  pp::VarDictionary params;
  params.Set("experimentId", Id(mExperiment.GetId()));
  params.Set("dataSetId", Id(dataSetId));
  params.Set("columnId", Id(columnId));
  params.Set("struckRows", struckRows);
  SendNotification("dw:strikethrough-changed", params);
}

// ---- groups

void ClientReports::OnGroupAdded(std::shared_ptr<DataGroup> group,
                                 std::shared_ptr<DataGroup> sibling, bool beforeSibling) {
  // mImportingCsv is set between BeginImport(true) and EndImport; groups added in that time are
  // announced with automatic precision.
  pp::VarDictionary params = GetGroupDict(*group, mImportingCsv);
  params.Set("experimentId", Id(mExperiment.GetId()));
  // "beforeSibling" means nothing without a sibling, so both keys are left out together.
  // OnColumnAdded, in contrast, sends it in any case.
  if (sibling) {
    params.Set("siblingId", Id(sibling->GetGroupId()));
    params.Set("beforeSibling", beforeSibling);
  }
  SendNotification("dw:data-group-added", params);
}

// The caller's pointer keeps the group alive, so its id can still be read after the removal.
void ClientReports::OnGroupRemoved(std::shared_ptr<DataGroup> group) {
  pp::VarDictionary params;
  params.Set("experimentId", Id(mExperiment.GetId()));
  params.Set("id", Id(group->GetGroupId()));
  SendNotification("dw:data-group-removed", params);
}

void ClientReports::OnGroupPropertiesChanged(std::shared_ptr<DataGroup> group) {
  // The whole group is described, not just what has changed, so the client needs no earlier
  // message to make sense of this one.
  pp::VarDictionary params = GetGroupDict(*group, mImportingCsv);
  params.Set("experimentId", Id(mExperiment.GetId()));
  SendNotification("dw:data-group-properties-changed", params);
}

}  // namespace qor
