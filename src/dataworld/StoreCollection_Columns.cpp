// How a data set gets and loses its columns.

#include <algorithm>
#include <cmath>
#include <limits>
#include <string_view>

#include "document/qor_udm_core.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/CalcStoreConfig.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/EventStore.h"
#include "src/dataworld/ManualStore.h"
#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/WavelengthStore.h"
#include "src/devices/GateConstants.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// A sensor column takes the default branch, so a type without a case of its own is written to the
// document as a sensor column.
QorUdmStoreType DocumentTypeOf(StoreType type) {
  switch (type) {
    case StoreType::kTime:
      return kQorUdmStoreTime;
    case StoreType::kOffsetTime:
      return kQorUdmStoreOffsetTime;
    case StoreType::kCalc:
      return kQorUdmStoreCalculated;
    case StoreType::kManual:
      return kQorUdmStoreManual;
    case StoreType::kEvent:
      return kQorUdmStoreEvent;
    case StoreType::kWavelength:
      return kQorUdmStoreWavelength;
    case StoreType::kPixel:
      return kQorUdmStorePixel;
    default:
      return kQorUdmStoreSensor;
  }
}

// Zero stands for no column, which lets callers pass an absent sibling or a missing input straight
// on as an id.
uint32_t IdOf(const std::shared_ptr<DataStore>& store) {
  return store ? store->GetColumnId() : 0;
}

// A store without a group counts as not base, so PlaceByBase appends it.
bool IsBase(const DataStore& store) {
  return store.GetGroup() && store.GetGroup()->GetParams()->base;
}

std::string WithNumber(const std::string& name, int number) {
  return name + " " + std::to_string(number);
}

// Whether a column has the name with a number behind it.
bool IsNumbered(std::string_view numbered, const std::string& name) {
  // The space is part of the prefix: for "Speed", "Speed 12" matches, while "Speedy 1", "Speed "
  // and "Speed 2b" do not.
  if (!numbered.starts_with(name + " ")) return false;
  numbered.remove_prefix(name.size() + 1);
  return !numbered.empty() && numbered.find_first_not_of("0123456789") == numbered.npos;
}

// The name of a sensor's column without any number: that of the active unit, or the sensor's own.
std::string ColumnNameOf(const Sensor& sensor) {
  const auto conversion = sensor.GetActiveConversion();
  return conversion ? conversion->GetColumnName() : sensor.GetName();
}

// The fraction is cut off, not rounded: 430.9 gives " @ 430 nm". Zero or a negative wavelength
// means that none is selected and gives no suffix.
std::string WavelengthSuffix(const Sensor& sensor) {
  const double wavelength = sensor.GetSelectedWavelength();
  return wavelength > 0 ? " @ " + std::to_string(static_cast<int64_t>(wavelength)) + " nm" : "";
}

// Numbers the columns of one name. The second one gets " 2", and the first one then " 1".
class SameNames {
 public:
  // Only the first group is kept, since it is the only one that NameFor may have to rename. A null
  // group still counts towards the number.
  void Add(const std::shared_ptr<DataGroup>& group) {
    if (!mCount++) mFirst = group;
  }

  // The new column's name; `otherwise` when no column has the name yet.
  std::string NameFor(const std::string& name, const std::string& otherwise) const {
    // Despite being const, this renames the first column's group when exactly one was added. With
    // one "Force" present, that becomes "Force 1" and the result is "Force 2". With two present
    // nothing is renamed and the result is "Force 3".
    if (!mCount) return otherwise;
    if (mCount == 1 && mFirst) mFirst->SetName(WithNumber(name, 1), false, false);
    return WithNumber(name, mCount + 1);
  }

 private:
  int mCount = 0;
  std::shared_ptr<DataGroup> mFirst;
};

// The return type is nullptr_t so that one helper can end functions that return different kinds of
// shared_ptr.
std::nullptr_t Failed(const char* operation) {
  Log("%s: failed to create store", operation);
  return nullptr;
}

// The sensor's column in any data set.
std::shared_ptr<SensorStore> FindSensorStore(const DataWorld& world, const Sensor& sensor) {
  for (const auto& dataSet : world.GetStoreCollections())
    if (auto store = dataSet->GetSensorStore(sensor)) return store;
  return nullptr;
}

// The mask asks for the store type alone. A column whose record can't be read counts as not
// holding times, so InputsOfDocument then has no ground for a swap on its account.
bool HoldsTimes(uint32_t documentId, uint32_t columnId) {
  _QorUdmDatacolumnInfo info;
  info.mask = kQorUdmColumnStoreType;
  if (!qor_udm_datacolumn_get_info(documentId, columnId, &info)) return false;
  const bool holds =
      info.store_type == kQorUdmStoreTime || info.store_type == kQorUdmStoreOffsetTime;
  qor_udm_datacolumn_info_destroy(&info);
  return holds;
}

// The columns that a formula reads, by their places in it. A heart rate reads times and a signal;
// documents were once written with the signal first.
std::vector<uint32_t> InputsOfDocument(uint32_t documentId, const _QorUdmDatacolumnInfo& info) {
  constexpr auto kBeatsPerMinute = static_cast<QorUdmEqType>(57);
  std::vector<uint32_t> ids(info.dependent_column_ids,
                            info.dependent_column_ids + info.dependent_column_count);
  // The swap needs both findings, a first input without times and a second one with them. With
  // signal column 12 and time column 11, the stored pair (12, 11) becomes (11, 12). If both or
  // neither hold times, the order stays as it was written.
  if (info.equation_type == kBeatsPerMinute && ids.size() == 2 && !HoldsTimes(documentId, ids[0]) &&
      HoldsTimes(documentId, ids[1]))
    std::swap(ids[0], ids[1]);
  return ids;
}

// What a calculated column's group takes over besides what its document column holds.
void ApplyCalcParams(DataGroup& group, const DataGroupParams& params) {
  // The group's values are set one by one, and the single ApplyParams at the end follows once all
  // of them are in place.
  group.SetSensorMapId(params.sensorMapId, true, false);
  group.SetDeletable(params.deletable, true, false);
  group.SetCalcUserEditable(params.calcUserEditable, true, false);
  group.SetReplaceDependent(params.replaceDependent, true, false);
  group.SetPlotted(params.plotted, true, false);
  group.SetRange(params.range, true, false);
  group.SetScaleMode(params.scaleMode, true, false);
  group.SetSMAXY(params.SMAXY, true, false);
  group.ApplyParams();
}

}  // namespace

// ---- the common path

uint32_t StoreCollection::AddColumn(StoreType type, const DataGroupParams& params,
                                    const std::shared_ptr<Sensor>& sensor, uint32_t afterColumnId,
                                    bool prepend, _QorUdmDatacolumnInfo& info) {
  const uint32_t documentId = GetDocumentId();
  // A caller that passes group 0 wants a new group. The id is drawn from the document and left in
  // the record, from which the store is constructed afterwards.
  if (!info.group_id) info.group_id = qor_udm_document_new_id(documentId);
  info.data_type = kQorUdmDataNumeric;
  info.store_type = DocumentTypeOf(type);
  if (type == StoreType::kTime || type == StoreType::kOffsetTime)
    info.collection_time_unit = kQorUdmTimeUnitSeconds;

  // Declared out here because the record borrows its characters: the string has to live until the
  // insert call below.
  std::string matchTag;
  if (info.store_type == kQorUdmStoreSensor) {
    if (!sensor) {
      Log("Sensor column without sensor?!");
      // Turning the column into a manual one also keeps the code at the end from using the null
      // sensor, as it links a sensor only to a column that is still of the sensor type.
      info.store_type = kQorUdmStoreManual;
    } else if (const auto conversion = sensor->GetActiveConversion()) {
      matchTag = conversion->GetColumnName();
      info.match_tag = matchTag.c_str();
    }
  }

  std::vector<uint32_t> dependentIds;
  if (type == StoreType::kCalc) {
    for (const uint32_t groupId : params.calcDependentGroups)
      if (const auto store = GetDataStoreByGroupId(groupId))
        dependentIds.push_back(store->GetColumnId());
    // The document gets the inputs only if each group has a column in this data set. With groups
    // 5, 6 and 7 and no column for 6, two ids are found for three groups. A shortened list would
    // shift 7 into the place of 6, so none is written.
    if (dependentIds.size() == params.calcDependentGroups.size()) {
      info.dependent_column_ids = dependentIds.data();
      info.dependent_column_count = static_cast<uint32_t>(dependentIds.size());
    }
    // The coefficients, like the name, the units and the custom text, are borrowed from `params`.
    // The caller must keep `params` alive and unchanged for as long as it uses the record.
    info.equation_type = params.calcEquation;
    info.coefficients = params.calcCoefficients.data();
    info.coefficient_count = static_cast<uint32_t>(params.calcCoefficients.size());
    info.user_created = params.calcUserEditable;
    info.replace_dependent = params.replaceDependent;
    // Nothing but its text tells what a formula of the user's own is.
    if (params.calcEquation == CalcStoreEq::kCustom && !params.calcCustomEquation.empty())
      info.custom_equation = params.calcCustomEquation.c_str();
  }

  info.name = params.name.c_str();
  info.units = params.units.c_str();
  info.show_live_readout = params.metered;
  info.precision_digits = static_cast<uint32_t>(params.precision.precision);
  info.significant_figures = params.precision.useSigFigs;
  info.force_scientific = params.precision.useSciNotation;
  info.automatic_precision = params.precision.automatic;
  info.error_bar_type = params.errorBarType;
  info.error_bar_value = params.errorBarValue;
  info.error_bar_column_id = params.errorBarColumnId;

  const uint32_t columnId =
      prepend ? qor_udm_datacolumn_prepend(documentId, mDataSetId, &info)
              : qor_udm_datacolumn_insert(documentId, mDataSetId, afterColumnId, &info);
  // The record outlives the lists that it was lent.
  info.match_tag = nullptr;
  // `dependentIds` and `matchTag` end with this function, while the caller goes on to build the
  // store from the same record. MakeStore fills in its own list of inputs afterwards.
  info.dependent_column_ids = nullptr;
  info.dependent_column_count = 0;

  Log("New column %u", columnId);
  if (!columnId) {
    Log("Failed to insert column");
  } else if (info.store_type == kQorUdmStoreSensor) {
    // The sensor is not null here, because a missing one has changed the store type to manual
    // above. The link is made only after the insert has supplied a column id.
    qor_udm_sensor_set_column(documentId, sensor->GetId(), columnId);
  }
  return columnId;
}

// Tries the bare name first, then the name with rising numbers, until no group has it or only the
// group `groupId` itself does. If "Run" and "Run 1" are taken, the result is "Run 2".
std::string StoreCollection::UniqueName(const std::string& name, uint32_t groupId) const {
  DataGroupCollection& groups = mWorld.GetGroups();
  std::string candidate = name;
  // Columns of one name tend to be made in a row. A group that is there already may keep its name.
  const bool isNew = !groups.HasGroup(groupId);
  // For a new group the search starts behind the numbers noted earlier, which saves trying them
  // all again. If 4 is noted and the bare name is taken, the next candidate is number 5. An
  // existing group starts at 1.
  for (int number = isNew ? groups.GetTakenNumbers(name) + 1 : 1;; ++number) {
    const auto other = groups.GetGroupByName(candidate);
    if (!other || other->GetGroupId() == groupId) {
      // By now `number` is one past the number in the candidate, so the last one found taken is
      // two less. If "Run 2" is free, `number` is 3 and 1 is noted. The max covers a bare name
      // that is free at once, where the difference would be -1.
      if (isNew) groups.NoteTakenNumbers(name, std::max(0, number - 2));
      return candidate;
    }
    Log("%s, %d: Name '%s' already used by group %u", "MakeStore", __LINE__, candidate.c_str(),
        other->GetGroupId());
    candidate = WithNumber(name, number);
    Log("%s, %d: trying '%s'", "MakeStore", __LINE__, candidate.c_str());
  }
}

// Creates the document column first and then the store that stands for it, but doesn't put the
// store into the collection. Callers finish the group's settings and then call AddStoreColumn or
// PlaceByBase. A `groupId` of 0 asks for a new group. The result is null if the type is out of
// range or the document refuses the column.
std::shared_ptr<DataStore> StoreCollection::MakeStore(uint32_t groupId, StoreType type,
                                                      const DataGroupParams& requested,
                                                      std::shared_ptr<Sensor> sensor,
                                                      uint32_t sensorId, uint32_t siblingColumnId,
                                                      bool before) {
  // This check relies on kOffsetTime being the last store type. A type added behind it would be
  // turned away here.
  if (type > StoreType::kOffsetTime) {
    Log("Unhandled store type!");
    return nullptr;
  }
  // A copy, because the name may change and because the record keeps pointers into it until the
  // store has been constructed.
  DataGroupParams params = requested;
  // Only a regular data set looks for a free name. Collections of other kinds take the requested
  // name as it is.
  if (GetKind() == kRegular) params.name = UniqueName(params.name, groupId);

  _QorUdmDatacolumnInfo info;
  info.group_id = groupId;
  const uint32_t columnId = AddColumn(type, params, sensor, siblingColumnId, before, info);
  if (!columnId) return nullptr;

  // The store reads the equation from the record: the groups that have columns here.
  std::vector<uint32_t> dependentIds;
  if (type == StoreType::kCalc) {
    // AddColumn gives the document the text only for a custom equation. The store gets it for each
    // calculated column that has one, so it is set again here, after the insert.
    if (!params.calcCustomEquation.empty())
      info.custom_equation = params.calcCustomEquation.c_str();
    // Unlike the list for the document, this one keeps a 0 in the place of a group without a
    // column here. Groups 5, 6 and 7 with no column for 6 give three entries with 0 in the middle,
    // so the other inputs stay in their places in the formula.
    for (const uint32_t dependentGroup : params.calcDependentGroups)
      dependentIds.push_back(IdOf(GetDataStoreByGroupId(dependentGroup)));
    info.dependent_column_ids = dependentIds.data();
    info.dependent_column_count = static_cast<uint32_t>(dependentIds.size());
  }
  auto store = ConstructStore(type, columnId, params, info, std::move(sensor), sensorId,
                              siblingColumnId, before);
  if (const auto& group = store->GetGroup()) {
    group->SetBase(params.base, false, false);
    group->SetAllowDuplicateName(params.allowDuplicateName);
  }
  return store;
}

// The one place that picks the class for a store type. It never returns null. Only a calculated
// column reads `params`, which is why loading can pass empty ones for the other kinds.
std::shared_ptr<DataStore> StoreCollection::ConstructStore(StoreType type, uint32_t columnId,
                                                           const DataGroupParams& params,
                                                           const _QorUdmDatacolumnInfo& info,
                                                           std::shared_ptr<Sensor> sensor,
                                                           uint32_t sensorId, uint32_t sibling,
                                                           bool before) {
  switch (type) {
    case StoreType::kTime:
      return std::make_shared<TimeStore>(*this, columnId, info, sibling, before);
    case StoreType::kSensor:
      return std::make_shared<SensorStore>(*this, columnId, info, sibling, before,
                                           std::move(sensor), sensorId);
    case StoreType::kCalc:
      return std::make_shared<CalcStore>(*this, columnId, params, info, sibling, before);
    case StoreType::kEvent:
      return std::make_shared<EventStore>(*this, columnId, info, sibling, before);
    case StoreType::kWavelength:
      return std::make_shared<WavelengthStore>(*this, columnId, info, sibling, before);
    case StoreType::kPixel:
      return std::make_shared<PixelStore>(*this, columnId, 0, info, sibling, before,
                                          info.direction);
    case StoreType::kOffsetTime:
      return std::make_shared<OffsetTimeStore>(*this, columnId, info, sibling, before);
    // Manual columns leave the switch and share the return below it, so the function also has a
    // result for a value that matches no case.
    case StoreType::kManual:
      break;
  }
  return std::make_shared<ManualStore>(*this, columnId, info, sibling, before);
}

// The order matters: the store is in the collection, its group's parameters are applied and the
// collection is among its delegates before the world hears of it. Listeners thus find the column
// in place. shared_from_this requires that a shared_ptr owns the collection.
void StoreCollection::AddStoreColumn(std::shared_ptr<DataStore> store,
                                     std::shared_ptr<DataStore> sibling, bool before) {
  InsertStore(store, sibling, before);
  if (const auto& group = store->GetGroup()) group->ApplyParams();
  store->GetDelegates().Append(shared_from_this());
  World()._OnDataStoreAdded(*this, std::move(store), std::move(sibling), before);
}

// A base column goes in front of the first column, any other to the end. In an empty data set
// there is no first column, so `before` turns false and a base column is simply appended.
void StoreCollection::PlaceByBase(const std::shared_ptr<DataStore>& store) {
  const auto first = IsBase(*store) ? GetDataStore(GetColumnIdAtPosition(0)) : nullptr;
  AddStoreColumn(store, first, first != nullptr);
}

// ---- columns of a loaded document

std::shared_ptr<DataStore> StoreCollection::CreateStore(uint32_t documentId, uint32_t columnId) {
  // Released also when a listener throws meanwhile.
  UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy> info;
  if (!qor_udm_datacolumn_get_info(documentId, columnId, &*info)) {
    Log("%s: Failed to retrieve info for column %u", __func__, columnId);
    return nullptr;
  }
  // The record is only borrowed by the calls below. It stays valid until this function returns,
  // also while PlaceByBase notifies listeners.
  const auto store = StoreOfDocumentColumn(documentId, columnId, *info);
  if (!store) {
    Log("WARNING: store creation failed!");
    return nullptr;
  }
  PlaceByBase(store);
  return store;
}

// Builds a store for a column that the document already has, so nothing is inserted there and the
// sibling stays 0. The caller places the result. The parameters are empty except for a calculated
// column, whose formula has to be put together first.
std::shared_ptr<DataStore> StoreCollection::StoreOfDocumentColumn(
    uint32_t documentId, uint32_t columnId, const _QorUdmDatacolumnInfo& info) {
  const auto make = [&](StoreType type) {
    return ConstructStore(type, columnId, {}, info, nullptr, 0, 0, false);
  };
  switch (info.store_type) {
    case kQorUdmStoreSensor:
      // If the document has no usable sensor for the column, it is loaded as a manual one, so its
      // data is still shown.
      if (auto store = SensorStoreOfDocument(documentId, columnId, info)) return store;
      return make(StoreType::kManual);
    case kQorUdmStoreManual:
      return make(StoreType::kManual);
    case kQorUdmStoreEvent:
      return make(StoreType::kEvent);
    case kQorUdmStoreTime:
      return make(StoreType::kTime);
    case kQorUdmStoreWavelength:
      return make(StoreType::kWavelength);
    case kQorUdmStoreOffsetTime:
      return make(StoreType::kOffsetTime);
    case kQorUdmStoreCalculated: {
      const std::vector<uint32_t> inputs = InputsOfDocument(documentId, info);
      // A shallow copy in which only the pointer to the inputs is exchanged. The count still fits,
      // since InputsOfDocument at most swaps two ids. `inputs` must live until the store has been
      // constructed.
      _QorUdmDatacolumnInfo ordered = info;  // owns nothing
      ordered.dependent_column_ids = inputs.data();
      return ConstructStore(StoreType::kCalc, columnId, CalcParamsOfDocument(documentId, ordered),
                            ordered, nullptr, 0, 0, false);
    }
    case kQorUdmStorePixel:
      return CreatePixelStore(info, documentId, columnId);
    default:
      Log("WARNING: Store of udm type %u not supported", info.store_type);
      return nullptr;
  }
}

std::shared_ptr<DataStore> StoreCollection::SensorStoreOfDocument(
    uint32_t documentId, uint32_t columnId, const _QorUdmDatacolumnInfo& info) {
  const uint32_t sensorId = qor_udm_sensor_for_column(documentId, columnId);
  if (!sensorId) {
    Log("No sensor for column id %u in document", columnId);
    return nullptr;
  }
  _QorUdmSensorInfo sensorInfo;
  const bool known = qor_udm_sensor_get_info(documentId, sensorId, &sensorInfo);
  // The number is taken out before the record is released, because it is needed further down for
  // the group.
  const double wavelength = sensorInfo.ocean_optics_wavelength;
  qor_udm_sensor_info_destroy(&sensorInfo);
  if (!known) {
    Log("Failed to retrieve sensor info for sensor %u", sensorId);
    Log("WARNING: failed to create SensorStore; offline?");
    return nullptr;
  }

  auto sensor = World().FindSensor(sensorId);
  // A sensor that the world doesn't know is no failure. The store is then made with a null sensor,
  // and the id passed beside it still tells which sensor the column belongs to.
  if (!sensor) {
    Log("did not find sensor for sensor id %u", sensorId);
  } else if (info.units) {
    sensor->SetUnit(info.units, false);  // the one that the column's numbers are in
  }
  auto store =
      ConstructStore(StoreType::kSensor, columnId, {}, info, std::move(sensor), sensorId, 0, false);
  if (const auto& group = store->GetGroup()) {
    // A negative wavelength in the document is stored as 0, the value for which WavelengthSuffix
    // also adds nothing to a name.
    group->SetWavelength(wavelength >= 0.0 ? wavelength : 0.0);
    group->NotifyParams();
  }
  return store;
}

// Turns a document column's equation into group parameters. The document names the inputs by
// column, whereas parameters name them by group, so that one formula can serve the columns of a
// group in several data sets.
DataGroupParams StoreCollection::CalcParamsOfDocument(uint32_t documentId,
                                                      const _QorUdmDatacolumnInfo& info) const {
  DataGroupParams params;
  params.calcEquation = info.equation_type;
  params.calcCoefficients.assign(info.coefficients, info.coefficients + info.coefficient_count);
  for (uint32_t i = 0; i < info.dependent_column_count; ++i) {
    const uint32_t dependentId = info.dependent_column_ids[i];
    _QorUdmDatacolumnInfo dependent;
    dependent.mask = kQorUdmColumnDataType;  // the group comes with every request
    if (!qor_udm_datacolumn_get_info(documentId, dependentId, &dependent)) {
      Log(LogLevel::kWarning, "Failed to query dependent column %u", dependentId);
      // An input that can't be read is left out and not replaced by a zero. The shorter list is
      // what the comparison with the group's earlier parameters detects below.
      continue;
    }
    // Releasing the record here is fine for the check that follows, because that only reads the
    // plain number `group_id`.
    qor_udm_datacolumn_info_destroy(&dependent);
    if (dependent.group_id) {
      params.calcDependentGroups.push_back(dependent.group_id);
    } else {
      Log(LogLevel::kWarning, "Dependent column %u has no group", dependentId);
    }
  }
  // A column that lacks inputs, such as one in a spectrum's data set, or the text with the gates'
  // measures, says less than an earlier one of its group.
  const auto group = mWorld.GetDataGroup(info.group_id);
  // Without a group the earlier parameters are default ones, so the code below needs no check for
  // null.
  const auto known = group ? group->GetParams() : std::make_shared<const DataGroupParams>();
  // If the group already knows two inputs and this column yields only one, the group's parameters
  // are returned whole, including equation and coefficients. With equal counts the document's
  // values win.
  if (params.calcDependentGroups.size() < known->calcDependentGroups.size()) return *known;
  // The text comes from the first source that has one: the document, then the group's own text if
  // the equation is the same and it contains "$__", and last an expression built from the
  // equation. Building one in the second case would lose the "$__" parts.
  if (info.custom_equation) {
    params.calcCustomEquation = info.custom_equation;
  } else if (known->calcEquation == params.calcEquation &&
             known->calcCustomEquation.find("$__") != std::string::npos) {
    params.calcCustomEquation = known->calcCustomEquation;
  } else {
    params.calcCustomEquation = DataWorld::MakeExpression(params);
  }
  // The flag is tied to the text: it is set exactly when there is something to parse.
  params.calcCustomEqNeedsParsing = !params.calcCustomEquation.empty();
  return params;
}

// ---- columns of each kind

// Joins the group of the other runs, if there is one, so that they share their x axis. `params` are
// then that group's.
std::shared_ptr<DataStore> StoreCollection::MakeBaseStore(StoreType type, DataGroupParams& params) {
  // 0 means that no group has been found yet, and it is also what makes MakeStore create a new
  // one. Once it is set, the loops run on but change nothing, so the first match wins.
  uint32_t groupId = 0;
  for (const auto& other : World().GetStoreCollections()) {
    // Offset times never join a group of another run. Each such column gets a group of its own.
    if (other->GetKind() != kRegular || type == StoreType::kOffsetTime) continue;
    for (const auto& store : other->GetStores()) {
      const auto& group = store->GetGroup();
      // A group that already has a column in this data set is passed over, as a group has one
      // column in each set. This also rules out this collection's own stores when the loop reaches
      // it.
      if (groupId || !group || group->GetStoreType() != type ||
          GetDataStoreByGroupId(group->GetGroupId()))
        continue;
      groupId = group->GetGroupId();
      // Overwrites what the caller has prepared. A time column that joins a group takes that
      // group's units, name and precision, not the ones set in CreateTimeStore.
      params = *group->GetParams();
    }
  }
  return MakeStore(groupId, type, params, nullptr, 0, GetColumnIdAtPosition(0), true);
}

std::shared_ptr<TimeStore> StoreCollection::CreateTimeStore(double delta, QorUdmTimeUnit unit,
                                                            uint32_t preallocateRows,
                                                            StoreType type) {
  if (type != StoreType::kTime && type != StoreType::kOffsetTime) {
    Log("Creating time store with invalid store type %s.", toString(type).c_str());
    return nullptr;
  }
  DataGroupParams params = DefaultDataGroupParams(mWorld.GetHost().GetSessionType(), type);
  params.name = "Time";
  params.precision.precision = 3;
  // A unit without a name leaves the default units of the session in place.
  if (const std::string name = TimeStore::UnitName(unit); !name.empty()) params.units = name;

  auto store = std::dynamic_pointer_cast<TimeStore>(MakeBaseStore(type, params));
  if (!store) return Failed(__func__);
  store->Preallocate(preallocateRows, false);
  if (!store->GetGroup()) return store;
  // A negative `delta` means that no interval is known. Otherwise it is scaled by the store first,
  // and only a result between 0 and 1, both excluded, adjusts the precision. An interval of 2, for
  // instance, leaves it alone.
  if (delta >= 0.0) {
    const double interval = store->ScaleTime(delta);
    if (interval > 0.0 && interval < 1.0)
      store->SetPrecisionFromDelta(mWorld.GetHost().GetSmallerDelta(interval));
  }
  PlaceByBase(store);
  return store;
}

std::shared_ptr<OffsetTimeStore> StoreCollection::CreateOffsetTimeStore(double delta,
                                                                        QorUdmTimeUnit unit,
                                                                        uint32_t preallocateRows) {
  // The cast doesn't lose a column: with this type ConstructStore makes an OffsetTimeStore. A null
  // result of CreateTimeStore stays null.
  return std::dynamic_pointer_cast<OffsetTimeStore>(
      CreateTimeStore(delta, unit, preallocateRows, StoreType::kOffsetTime));
}

// Reuses a column that the sensor already has, here or in another data set, and makes a new one
// only if there is none. A new column is then cloned into the other data sets, so that its group
// covers all of them.
std::shared_ptr<SensorStore> StoreCollection::CreateSensorStore(std::shared_ptr<Sensor> sensor) {
  if (!sensor) {
    Log("Cannot create Sensor store without sensor");
    return nullptr;
  }
  auto present = GetSensorStore(*sensor);
  if (const auto elsewhere = present ? nullptr : FindSensorStore(World(), *sensor)) {
    // One group has one column in each data set: a typed one keeps its place.
    if (!GetDataStoreByGroupId(elsewhere->GetGroupId()))
      present = std::dynamic_pointer_cast<SensorStore>(CloneStore(elsewhere, nullptr));
    if (!present) return Failed(__func__);
  }
  if (const auto& store = present) {
    store->SetSensor(sensor);
    // The sensor's columns in the other data sets are pointed at the same object, so that the sets
    // don't hold different sensor objects for one sensor.
    for (const auto& other : World().GetStoreCollections())
      if (const auto same = other->GetSensorStore(*sensor)) same->SetSensor(sensor);
    if (const auto& group = store->GetGroup()) {
      // For an existing column the group's units and wavelength take precedence over what the
      // sensor brings along, because the group may already hold data in them.
      store->SetUnit(group->GetParams()->units, true);
      store->UpdateGroup(nullptr);
      if (sensor->IsSpectrumDataMode())
        sensor->SetSelectedWavelength(group->GetParams()->wavelength);
    }
    return store;
  }

  const QorUdmSessionType session = mWorld.GetHost().GetSessionType();
  DataGroupParams params = DefaultDataGroupParams(session, StoreType::kSensor);
  params.units = sensor->GetUnits();
  params.metered = sensor->IsMetered();
  params.base = sensor->PrefersBase();
  const std::string baseName = ColumnNameOf(*sensor);
  SameNames sameNames;
  for (const auto& other : GetDataStores<SensorStore>()) {
    const auto otherSensor = other->GetSensor();
    // The other column's name is compared with its wavelength included, so columns at wavelengths
    // of their own don't count. Beside "Absorbance @ 430 nm", a sensor set to 600 nm becomes
    // "Absorbance @ 600 nm" and no number is needed.
    if (otherSensor && ColumnNameOf(*otherSensor) + WavelengthSuffix(*otherSensor) == baseName)
      sameNames.Add(other->GetGroup());
  }
  params.name = sameNames.NameFor(baseName, baseName + WavelengthSuffix(*sensor));

  // Puts a base column first in the document too, matching the place that PlaceByBase gives it in
  // the collection.
  const uint32_t sibling = sensor->PrefersBase() ? GetColumnIdAtPosition(0) : 0;
  auto store = std::dynamic_pointer_cast<SensorStore>(MakeStore(
      0, StoreType::kSensor, params, sensor, sensor->GetId(), sibling, sensor->PrefersBase()));
  if (!store) return Failed(__func__);
  // The new column reserves as many rows as the time column has, since both are filled row by row
  // together.
  if (const auto timeStore = GetTimeStore())
    store->Preallocate(timeStore->GetPreallocated(), false);
  PlaceByBase(store);

  // Must come after PlaceByBase, so that the source column is complete and in its collection
  // before others copy it. A failed clone is logged and doesn't undo the column made here.
  for (const auto& other : World().GetStoreCollections())
    if (other.get() != this && !other->CloneStore(*this, store, nullptr))
      Log("Failed to clone store!");
  return store;
}

std::shared_ptr<WavelengthStore> StoreCollection::CreateWavelengthStore() {
  const QorUdmSessionType session = mWorld.GetHost().GetSessionType();
  DataGroupParams params = DefaultDataGroupParams(session, StoreType::kWavelength);
  params.name = "Wavelength";
  params.units = "nm";
  params.precision = {.precision = 1};
  auto store =
      std::dynamic_pointer_cast<WavelengthStore>(MakeBaseStore(StoreType::kWavelength, params));
  if (!store) return Failed(__func__);
  // MakeBaseStore may have replaced `params` by those of another run's group, and then the
  // precision set here is that group's own. The group is marked as base before PlaceByBase, which
  // reads that mark to put the column first.
  if (const auto& group = store->GetGroup()) {
    group->SetPrecision(params.precision, true, false);
    group->SetBase(true, true, false);
    group->ApplyParams();
  }
  PlaceByBase(store);
  return store;
}

std::shared_ptr<CalcStore> StoreCollection::CreateCalcStore(const CalcStoreConfig& config) {
  const QorUdmSessionType session = mWorld.GetHost().GetSessionType();
  DataGroupParams params = DefaultDataGroupParams(session, StoreType::kCalc);
  params.units = config.units;
  params.precision = config.precision;
  params.deletable = config.deletable;
  params.range = config.range;
  params.metered = config.metered;
  params.plotted = config.plotted;
  params.sensorMapId = config.id;
  params.replaceDependent = config.replaceDependent;
  params.calcEquation = config.equationType;
  params.calcCoefficients = config.coefficients;
  params.calcUserEditable = config.userEditable;
  params.scaleMode = config.scaleMode;
  params.SMAXY = config.SMAXY;
  params.calcCustomEquation = config.expression;
  params.calcCustomEqNeedsParsing = !config.expression.empty();
  // Inputs are kept as groups, not columns. AddColumn and MakeStore look up the column of each
  // group in this data set. The config must not hold a null dependency.
  for (const auto& dependency : config.dependencies)
    params.calcDependentGroups.push_back(dependency->GetGroupId());

  SameNames sameNames;
  for (const auto& other : GetDataStores<CalcStore>()) {
    if (!other->GetGroup()) continue;
    const auto present = other->GetGroup()->GetParams();
    // Those that came before from other sensors of the kind may have their numbers already.
    if (present->name == config.name ||
        (present->sensorMapId == config.id && IsNumbered(present->name, config.name)))
      sameNames.Add(other->GetGroup());
  }
  params.name = sameNames.NameFor(config.name, config.name);

  auto store = std::dynamic_pointer_cast<CalcStore>(
      MakeStore(0, StoreType::kCalc, params, nullptr, 0, 0, false));
  if (!store) return Failed(__func__);
  if (const auto& group = store->GetGroup()) ApplyCalcParams(*group, params);
  // Without a sibling the column goes to the end.
  AddStoreColumn(store, nullptr, false);
  return store;
}

// Makes a column from finished parameters next to a given one. The sibling is passed twice, as an
// id for the document and as a store for the collection, so that both keep the same order. With a
// null sibling the id is 0.
std::shared_ptr<CalcStore> StoreCollection::CreateCalcStore(const DataGroupParams& params,
                                                            std::shared_ptr<DataStore> sibling,
                                                            bool before) {
  auto store = std::dynamic_pointer_cast<CalcStore>(
      MakeStore(0, StoreType::kCalc, params, nullptr, 0, IdOf(sibling), before));
  if (!store) return Failed(__func__);
  if (const auto& group = store->GetGroup()) {
    group->SetBase(params.base, true, false);
    ApplyCalcParams(*group, params);
  }
  AddStoreColumn(store, std::move(sibling), before);
  return store;
}

std::shared_ptr<ManualStore> StoreCollection::CreateSpecialStore(const DataGroupParams& params,
                                                                 uint32_t groupId) {
  // The first column is looked up before MakeStore runs, because afterwards the new base column
  // itself may be the first in the document.
  const uint32_t sibling = params.base ? GetColumnIdAtPosition(0) : 0;
  const auto store =
      MakeStore(groupId, StoreType::kManual, params, nullptr, 0, sibling, params.base);
  if (!store) return Failed(__func__);
  PlaceByBase(store);
  return std::dynamic_pointer_cast<ManualStore>(store);
}

std::shared_ptr<ManualStore> StoreCollection::CreateManualStore(const std::string& name,
                                                                const std::string& units, bool base,
                                                                bool editable) {
  const QorUdmSessionType session = mWorld.GetHost().GetSessionType();
  DataGroupParams params = DefaultDataGroupParams(session, StoreType::kManual);
  params.name = name;
  params.units = units;
  params.base = base;
  params.editable = editable;
  params.deletable = false;
  const auto store = MakeStore(0, StoreType::kManual, params, nullptr, 0, 0, false);
  if (!store) return Failed(__func__);
  if (const auto& group = store->GetGroup()) {
    // MakeStore carries over only the base mark and the permission for duplicate names, so the
    // remaining settings are given to the group here. They have to be set before PlaceByBase,
    // which reads the base mark.
    group->SetDeletable(false, true, false);
    group->SetEditable(editable, true, false);
    group->SetBase(base, true, false);
    group->ApplyParams();
  }
  PlaceByBase(store);
  return std::dynamic_pointer_cast<ManualStore>(store);
}

std::shared_ptr<ManualStore> StoreCollection::CreateManualStore(const DataGroupParams& params,
                                                                std::shared_ptr<DataStore> after) {
  const auto store = MakeStore(0, StoreType::kManual, params, nullptr, 0, IdOf(after), false);
  if (!store) return Failed(__func__);
  AddStoreColumn(store, std::move(after), false);
  return std::dynamic_pointer_cast<ManualStore>(store);
}

std::shared_ptr<EventStore> StoreCollection::CreateEventStore(const std::string& name,
                                                              const std::string& units, bool base) {
  const QorUdmSessionType session = mWorld.GetHost().GetSessionType();
  DataGroupParams params = DefaultDataGroupParams(session, StoreType::kEvent);
  params.name = name;
  params.units = units;
  params.base = base;
  // A base column may join the group of the same kind in another run and then takes that group's
  // name and units instead of the ones passed in. Other event columns get a group of their own.
  const auto store = base ? MakeBaseStore(StoreType::kEvent, params)
                          : MakeStore(0, StoreType::kEvent, params, nullptr, 0, 0, false);
  if (!store) return Failed(__func__);
  if (const auto& group = store->GetGroup()) group->SetBase(base, false, false);
  PlaceByBase(store);
  return std::dynamic_pointer_cast<EventStore>(store);
}

// ---- the pair of typed columns

void StoreCollection::CreateManualXY() {
  // Nothing happens if the pair is complete or if one of the two holds data. If only one is left
  // and it is empty, it is removed and both are made anew, so that X and Y belong together.
  if ((mManualX && mManualY) || !CanRemoveManualXY()) return;
  RemoveManualXY();
  mManualX = CreateManualStore("X", "", true, true);
  mManualY = CreateManualStore("Y", "", false, true);
}

void StoreCollection::RemoveManualXY() {
  // The member is cleared before the removal starts, so code that is notified meanwhile no longer
  // finds the old column in it. A column that is already null is ignored.
  RemoveDataStore(std::exchange(mManualX, nullptr));
  RemoveDataStore(std::exchange(mManualY, nullptr));
}

bool StoreCollection::CanRemoveManualXY() const {
  const auto isUsed = [](const auto& store) {
    // A column that is empty here is still in use if its group has data, which may be in another
    // data set. A missing column counts as unused.
    return store && (store->GetCount() > 0 || GroupHasData(store));
  };
  return !isUsed(mManualX) && !isUsed(mManualY);
}

// ---- removing

bool StoreCollection::RemoveDataStore(std::shared_ptr<DataStore> store) {
  return store && RemoveDataStore(store->GetColumnId());
}

bool StoreCollection::RemoveDataStore(uint32_t columnId) {
  // This shared_ptr keeps the store alive to the end of the function, after the collection has let
  // go of it and while the world is being told.
  const auto store = GetDataStore(columnId);
  if (!store) return false;
  store->GetDelegates().Remove(shared_from_this());
  // Taking the store out comes before the dependents. The lookup above then no longer finds it, so
  // a removal that comes back to the same column returns false instead of running round in
  // circles.
  TakeOutStore(store);
  // Dependents go first. If B is calculated from A and C from B, then removing A tells the world
  // of C, then B, then A, so a listener never hears that an input has gone while a column that
  // needs it is still there.
  RemoveDependentCalcColumnsForStore(columnId);
  if (store->GetGroup()) store->GetGroup()->RemoveColumn(columnId);
  World()._OnDataStoreRemoved(*this, store);
  return true;
}

void StoreCollection::RemoveDependentCalcColumnsForStore(uint32_t columnId) {
  // The list is complete before the first removal, as removing changes the collection. A column
  // can be gone by its turn: if C reads both A and B, and B reads A, then C leaves with B, and the
  // second attempt finds nothing and returns false.
  Stores dependents;
  for (const auto& store : GetDataStores<CalcStore>())
    if (store->NeedsColumn(columnId)) dependents.push_back(store);
  for (const auto& store : dependents) RemoveDataStore(store);
}

StoreCollection::Stores StoreCollection::GetQPGCalcColumns() const {
  // The result is a list of its own, which lets RemoveQPGCalcColumns remove columns while it walks
  // through it.
  Stores stores;
  for (const auto& store : GetDataStores<CalcStore>())
    if (store->GetGroup() && IsGateColumn(store->GetGroup()->GetParams()->sensorMapId))
      stores.push_back(store);
  return stores;
}

void StoreCollection::RemoveQPGCalcColumns() {
  for (const auto& store : GetQPGCalcColumns()) RemoveDataStore(store);
}

void StoreCollection::UpdatePhotogateCoeffs() {
  for (const auto& store : GetDataStores<CalcStore>()) {
    const auto& group = store->GetGroup();
    if (!group) continue;
    // Works on a copy, which goes back to the group through SetCalcParams only after the lookup
    // and both checks have succeeded.
    DataGroupParams params = *group->GetParams();
    const GateConstant* gate = FindGateConstant(params.sensorMapId, params.calcCustomEquation);
    if (!gate) {
      // Most calculated columns have no gate constant and are skipped silently. A warning is given
      // only for a gate velocity, which ought to have one.
      if (IsGateVelocity(params.sensorMapId))
        Log(LogLevel::kWarning, "%s, %d: could not identify gate variable", __func__, __LINE__);
      continue;
    }
    // NaN marks a constant that hasn't been set. If the lookup leaves `value` untouched, the
    // coefficient keeps its old number.
    double value = std::numeric_limits<double>::quiet_NaN();
    World().GetConstants().GetInternalConstant(gate->name, mDataSetId, 0, value);
    if (std::isnan(value)) continue;
    // `coefficient` is an index from 0, so index 1 needs at least two coefficients, and that is
    // why the message adds one. Without the check the assignment below could write past the end of
    // the vector.
    if (gate->coefficient >= params.calcCoefficients.size()) {
      Log(LogLevel::kWarning, "%s, %d: Got %lu params, expected at least %d", __func__, __LINE__,
          params.calcCoefficients.size(), static_cast<int>(gate->coefficient) + 1);
      continue;
    }
    params.calcCoefficients[gate->coefficient] = value;
    group->SetCalcParams(params, false, false);
  }
}

}  // namespace qor
