// Names, units and other properties of columns and data sets.

#include <algorithm>
#include <set>

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/Color.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/TimeStore.h"
#include "src/host/Logger.h"
#include "src/sensors/Conversion.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

// The column in which a motion sensor's velocity is to be matched.
constexpr char kVelocityMatch[] = "CC_MDV";

// From seconds; null for what is no unit of time.
std::shared_ptr<const Conversion> FromSeconds(const std::string& unit) {
  // The slope is how many of the unit make one second, so a unit with 1000 to the second gets
  // 1000. Only the slope is set here; the rest of the conversion keeps its defaults.
  const auto perSecond = TimeStore::PerSecond(unit);
  if (!perSecond) return nullptr;
  const auto conversion = std::make_shared<Conversion>();
  conversion->slope = *perSecond;
  return conversion;
}

// Converts a column whose sensor isn't here. Null when it isn't known to have the new unit.
std::shared_ptr<Sensor> StandInFor(const SensorStore& store, const std::string& oldUnit,
                                   const std::string& newUnit) {
  // The document and sensor ids kept by the store are enough to make a substitute. A missing unit
  // gives null as well, so a caller that gets a sensor knows that it can convert to the new unit.
  auto sensor = SensorWorld::Instance()->MakeStandIn(store.GetDocumentId(), store.GetSensorId());
  if (!sensor || !sensor->GetCalibration()->GetConversionByUnit(newUnit)) return nullptr;
  sensor->SetActiveConversion(oldUnit);  // or else that of its record: the user may name it freely
  return sensor;
}

// The column that says in which unit a group's times are; null when it has none.
std::shared_ptr<TimeStore> TimesAmong(const std::vector<std::shared_ptr<DataStore>>& stores) {
  // The first time column found speaks for the whole group, whose columns share one unit.
  for (const auto& store : stores)
    if (auto times = std::dynamic_pointer_cast<TimeStore>(store)) return times;
  return nullptr;
}

}  // namespace

// Both refusals come before anything is written, so a request that mixes a name with a color
// changes nothing at all.
bool DataWorld::ChangeColumnProperties(uint32_t columnId, const pp::VarDictionary& properties) {
  if (properties.Get("name").is_string()) {
    Log("DataWorld::ChangeColumn called for 'name' -- use ChangeColumnName() instead");
    return false;
  }
  if (properties.Get("unit").is_string()) {
    Log("DataWorld::ChangeColumn called for 'unit' -- use ChangeUnit() instead");
    return false;
  }
  // The mask collects only what could be read. A color text that can't be converted leaves its bit
  // unset, and if nothing else was given the call ends below with true and the document untouched.
  _QorUdmDatacolumnInfo info;
  const pp::Var color = properties.Get("color");
  if (color.is_string() && Color::ConvertStringToUDMColor(color.AsString(), info.color))
    info.mask |= kQorUdmColumnColor;
  const pp::Var symbol = properties.Get("symbol");
  if (symbol.is_number()) {
    info.pp_style = static_cast<uint32_t>(symbol.AsInt());
    info.mask |= kQorUdmColumnPPStyle;
  }
  if (!info.mask) {
    Log("DataWorld::ChangeColumn: nothing to change?!");
    return true;
  }
  return qor_udm_datacolumn_set_info(GetExperimentId(), columnId, &info);
}

bool DataWorld::ChangeUnit(uint32_t columnId, const std::string& unit) {
  Log("Unit change: %s", unit.c_str());
  const auto store = FindStoreForColumn(columnId);
  const auto group = store ? store->GetGroup() : nullptr;
  if (!group) {
    Log("Could not find store for column %u", columnId);
    return false;
  }
  // The group's label is the measure of what the numbers are in now. Returning here keeps a
  // repeated request from converting the values a second time.
  if (group->GetParams()->units == unit) {
    Log("No unit change.");
    return true;
  }

  // A data set may hold a typed copy of measured values or times: the group has one unit all the
  // same.
  const auto measured = SensorStoresOf(*group);
  // True also covers the case that there was nothing to convert, where only the label changes. On
  // false the label must stay, as the numbers are still in the old unit.
  if (!(measured.empty() ? ConvertTimes(*group, unit) : ConvertMeasured(*group, measured, unit)))
    return false;
  group->SetUnit(unit, false, false);
  if (const auto reporter = mRowReporter.Lock())
    reporter->UnitChangedFinishedForColumn(static_cast<int>(columnId));
  return true;
}

bool DataWorld::ConvertMeasured(const DataGroup& group,
                                const std::vector<std::shared_ptr<SensorStore>>& stores,
                                const std::string& unit) {
  const std::string oldUnit = group.GetParams()->units;
  // The last store's sensor decides for the whole group. The list must not be empty, which
  // ChangeUnit ensures by choosing ConvertTimes in that case.
  const auto& sensorStore = stores.back();
  const uint32_t columnId = sensorStore->GetColumnId();
  auto sensor = sensorStore->GetSensor();
  // 0 stands for no sensor or one whose record names no document; neither counts as lent.
  const uint32_t served = sensor ? sensor->GetRecord().documentId : 0;
  const bool isLent = served != 0 && served != GetExperimentId();
  // Its unit is then that of another experiment's column, which would get values in this one's.
  if (isLent && sensor->HasChannel()) {
    Log(LogLevel::kWarning, "The sensor of column %u serves experiment %u", columnId, served);
    return false;
  }
  const bool isSensorAway = !sensor || isLent;
  // A lent sensor without a channel is treated like an absent one: a substitute takes its place
  // for the conversion, so the other experiment's sensor is not touched.
  if (isSensorAway) sensorStore->SetSensor(sensor = StandInFor(*sensorStore, oldUnit, unit));
  // Without a substitute the numbers stay as they are, and true lets ChangeUnit put the new label
  // above them.
  if (!sensor) return true;
  // This has to be read before SetUnit below, after which the active conversion is asked for again
  // as the target.
  const auto from = sensor->GetActiveConversion();
  // Only the label would change, above numbers that stay in the old unit.
  if (from && !sensor->GetCalibration()->GetConversionByUnit(unit)) {
    Log(LogLevel::kWarning, "The sensor of column %u has no unit '%s'", columnId, unit.c_str());
    // A substitute was checked for this unit when it was made, so leaving here doesn't leave one
    // attached to the store.
    return false;
  }
  // Each store held here is released after the conversion. A return added in between would leave
  // them held and a substitute attached.
  for (const auto& each : stores) each->HoldUnit();
  sensorStore->SetUnit(unit, false);
  if (const auto to = sensor->GetActiveConversion()) {
    ConvertColumns(group, {.from = from, .to = to, .oldUnit = oldUnit, .newUnit = unit},
                   sensor->GetDataMode() == SensorDataMode::kMotion);
    // The converted rows go out before the observer hears of the new unit.
    FlushDirtyRows();
    if (const auto delegate = mDelegate.Lock())
      delegate->OnSensorUnitChanged(sensorStore->GetSensorId(), from.get(), *to);
  }
  for (const auto& each : stores) each->ReleaseUnit();
  // The substitute served this conversion only; the store is left without a sensor.
  if (isSensorAway) sensorStore->SetSensor(nullptr);
  return true;
}

bool DataWorld::ConvertTimes(DataGroup& group, const std::string& unit) {
  const auto times = TimesAmong(GetStoresForGroupId(group.GetGroupId()));
  // A group with neither sensor nor time columns, such as one of typed values, takes any unit as a
  // mere label.
  if (!times) return true;
  const auto to = FromSeconds(unit);
  if (!to) {
    // A word that is no unit of time is accepted if the column takes it as a name of its present
    // unit, or while the group has no data that it could misdescribe.
    if (times->IsNameOfUnit(unit) ||
        !qor_udm_datacolumn_group_has_data(GetExperimentId(), group.GetGroupId()))
      return true;
    // Later runs add to them.
    Log(LogLevel::kWarning, "The times of column %u can't be in '%s'", times->GetColumnId(),
        unit.c_str());
    return false;
  }
  // The old unit comes from the time column, not from the group's label, which may be a free name
  // that FromSeconds wouldn't know.
  const std::string oldUnit = TimeStore::UnitName(times->GetTimeUnit());
  const auto from = FromSeconds(oldUnit);
  // All time columns of the group are held before its unit changes below, ahead of their values.
  for (const uint32_t id : group.GetColumnIds())
    if (const auto each = std::dynamic_pointer_cast<TimeStore>(FindStoreForColumn(id)))
      each->HoldUnit();
  group.SetPrecision(times->PrecisionIn(unit), true, false);
  group.SetUnit(unit, false, false);
  // Both conversions start from seconds, so their slopes relate the two units: with 1000 for the
  // old and 1 for the new, 1500 corresponds to 1.5.
  ConvertColumns(group, {.from = from, .to = to, .oldUnit = oldUnit, .newUnit = unit}, false);
  FlushDirtyRows();
  return true;
}

// For times the answer is true whatever the unit, even one that ConvertTimes then refuses. For
// measured values one store that knows the unit is enough; a substitute made for the question is
// dropped again.
bool DataWorld::IsUnitOfValues(const DataGroup& group, const std::string& unit) const {
  const StoreType type = group.GetStoreType();
  if (type == StoreType::kTime || type == StoreType::kOffsetTime) return true;
  return std::ranges::any_of(SensorStoresOf(group), [&](const auto& store) {
    const auto sensor = store->GetSensor();
    return sensor ? sensor->GetCalibration()->GetConversionByUnit(unit) != nullptr
                  : StandInFor(*store, group.GetParams()->units, unit) != nullptr;
  });
}

// Typed copies in the same group are left out. An empty result is what sends ChangeUnit to
// ConvertTimes.
std::vector<std::shared_ptr<SensorStore>> DataWorld::SensorStoresOf(const DataGroup& group) const {
  std::vector<std::shared_ptr<SensorStore>> stores;
  for (const auto& store : GetStoresForGroupId(group.GetGroupId()))
    if (auto sensorStore = std::dynamic_pointer_cast<SensorStore>(store))
      stores.push_back(std::move(sensorStore));
  return stores;
}

void DataWorld::ConvertColumns(const DataGroup& group, const UnitChange& change, bool isMotion) {
  // Data sets share groups: the unit of each calculated group changes once.
  std::set<uint32_t> changedGroups{group.GetGroupId()};
  // Values come first, then the units of what is calculated from them, then the report of all
  // rows. A failed transformation is only logged, and the other steps still follow.
  const auto convert = [&](const std::shared_ptr<DataStore>& store) {
    const auto dataSet = store->GetDataSet();
    if (!store->TransformValues(change.from, change.to))
      Log("Failed to transform data for store %u", store->GetColumnId());
    dataSet->OnStoreUnitChanged(store->GetColumnId(), change.oldUnit, change.newUnit,
                                changedGroups);
    UpdateDataForColumn(store, 0, dataSet->GetRowCount());
  };

  for (const uint32_t columnId : group.GetColumnIds()) {
    const auto store = FindStoreForColumn(columnId);
    if (!store) continue;
    convert(store);
    const auto dataSet = store->GetDataSet();
    // Dependent columns are recomputed over all rows, and only once this column holds its
    // converted values.
    dataSet->CheckCalcColumns(columnId, 0, dataSet->GetRowCount(), true);
  }
  if (!isMotion) return;
  for (const auto& dataSet : GetStoreCollections()) {
    const auto kind = ReadKind(dataSet->GetId());
    if (!kind) Log("Unaible to ascertain dataset type for ds %u", dataSet->GetId());
    // An unknown kind is an empty optional, which equals no value, so such a data set is skipped.
    if (kind != kQorUdmDatasetGraphMatch) continue;
    for (const auto& store : dataSet->GetStores()) {
      if (!store->GetGroup()) continue;
      const auto params = store->GetGroup()->GetParams();
      // Match columns belong to other groups, so the loop above doesn't reach them. They are
      // converted but trigger no recomputation here.
      if (!params->base && params->sensorMapId == kVelocityMatch) convert(store);
    }
  }
}

bool DataWorld::ChangeSensorUnit(uint32_t sensorId, const std::string& unit) {
  const uint32_t columnId = GetDataColumnForSensor(sensorId);
  return columnId && ChangeUnit(columnId, unit);
}

bool DataWorld::ChangeColumnName(uint32_t columnId, const std::string& name) {
  // Only a column of the latest data set can be renamed this way; any other id is refused.
  const auto latest = GetLatestStoreCollection();
  const auto store = latest ? latest->GetDataStore(columnId) : nullptr;
  if (!store) {
    Log(LogLevel::kError, "%s, %d: no store for col %u", __func__, __LINE__, columnId);
    return false;
  }
  const auto& group = store->GetGroup();
  if (!group) {
    Log(LogLevel::kError, "%s, %d: no group for col %u", __func__, __LINE__, columnId);
    return false;
  }
  // Finding the group itself under the name is no conflict, so setting the name it already has
  // passes.
  const auto other = mGroups.GetGroupByName(name);
  if (!group->GetParams()->allowDuplicateName && other && other != group) {
    Log(LogLevel::kError, "%s, %d: Name '%s' already used by group %u", __func__, __LINE__,
        name.c_str(), other->GetGroupId());
    return false;
  }
  Log("%s: changing column name to %s", __func__, name.c_str());
  _QorUdmDatacolumnInfo info;
  info.name = name.c_str();
  info.mask = kQorUdmColumnName;
  // The document goes first: if it refuses, the group keeps its old name and the two still agree.
  if (!qor_udm_datacolumn_set_info(GetExperimentId(), columnId, &info)) {
    Log("Failed to update column name in UDM");
    return false;
  }
  group->SetName(name, false, false);
  return true;
}

bool DataWorld::ChangeDataSetName(uint32_t dataSetId, const std::string& name) {
  _QorUdmDatasetInfo info;
  info.name = name.c_str();
  info.mask = kQorUdmDatasetName;
  const bool done = qor_udm_dataset_set_info(GetExperimentId(), dataSetId, &info);
  if (!done) Log("Failed to update dataset name in UDM");
  return done;
}

bool DataWorld::ChangeColumnDataType(uint32_t columnId, QorUdmColumnDataType type) {
  const auto store = FindStoreForColumn(columnId);
  // The formula decides: results couldn't be written into a column of the other type.
  const auto calculated = std::dynamic_pointer_cast<CalcStore>(store);
  // A formula that returns data set ids needs a text column and any other formula a column that
  // isn't text. A numeric formula asked to become text compares false with true and is refused.
  if (calculated && calculated->ReturnsDatasetIds() != (type == kQorUdmDataText)) return false;
  // The document's answer decides the result; a column without a store skips the reports below and
  // still gives true.
  if (!qor_udm_datacolumn_set_data_type(GetExperimentId(), columnId, type)) return false;
  if (store) {
    const uint32_t count = store->GetCount();
    UpdateDataForColumn(store, 0, count);
    // Formulas see no numbers in texts.
    store->GetDataSet()->CheckCalcColumns(columnId, 0, count, true);
  }
  return true;
}

}  // namespace qor
