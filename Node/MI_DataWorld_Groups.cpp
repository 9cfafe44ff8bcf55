// The methods on column groups that the user makes, and the readers of a document's page and
// source.

#include <algorithm>
#include <chrono>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>

#include "Node/CalcParams.h"
#include "Node/MI_DataWorld.h"
#include "Node/Module_Instance.h"
#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"

namespace remote {

namespace {

using qor::DataGroup;
using qor::DataGroupParams;

pp::VarDictionary Attributes(const pp::Var& attributes) {
  pp::VarDictionary result;
  result.Set("attributes", attributes);
  return result;
}

// Does no work and reports no outcome; being answered is all that a caller gets from it.
void Sync(const InExperiment&) {}

pp::Var GetPageAttributes(const InExperiment& in) {
  return Attributes(in.dataWorld.GetPageAttributes());
}

// There are three outcomes: no sourceId in the source gives null, a sourceId of 0 gives an error,
// and another id gives the source wrapped as attributes.
pp::Var GetDataRelaySource(const InExperiment& in, int sourceId) {
  const pp::VarDictionary source = in.dataWorld.GetDataRelaySource(sourceId);
  const pp::Var id = source.Get("sourceId");
  // A missing id is tested before the number is read, so that it is not taken for an id of 0,
  // which is an error.
  if (id.is_undefined()) return pp::Var::kNull;
  return id.AsInt() ? Attributes(source) : Module_Instance::ErrorVar("sourceId not found");
}

// ---- new groups

bool ParseScaleModeType(qor::ScaleModeType& mode, std::string_view text) {
  // Accepts exactly the names that toString gives these two modes. On other text the mode is left
  // untouched, which ReadCalcGroup uses to keep its default. A further mode has to be added to
  // this list before clients can set it.
  for (const auto known : {qor::ScaleModeType::kScaleToFit, qor::ScaleModeType::kAutoscaleFromZero})
    if (text == qor::toString(known)) {
      mode = known;
      return true;
    }
  return false;
}

// Reads what manual and calculated groups have in common.
DataGroupParams ReadCommonParams(const pp::VarDictionary& params, qor::StoreType type) {
  // Starts from the defaults for the store type, so what the request leaves out below keeps a
  // usable value.
  DataGroupParams group = qor::DefaultDataGroupParams({}, type);
  group.name = Text("name")(params);
  // Requests that create a group call this key "unit", while an update calls it "units".
  group.units = Text("unit")(params);
  const pp::VarDictionary precision = Dictionary("precision")(params);
  // A faulty precision refuses the whole request here. When a group is updated, SetRecords just
  // logs it and goes on.
  try {
    group.precision = qor::Precision::From(precision);
  } catch (const std::invalid_argument& e) {
    throw RefusedParameters(e.what());
  }
  group.deletable = true;
  group.metered = Boolean("metered").Or(false)(params);
  group.oneDataSetOnly = Boolean("doNotClone").Or(false)(params);
  // An absent type leaves the default in place. The two values after it do the same by passing the
  // current value as their fallback.
  if (const auto bars = Integer("errorBarType", Strength::kNumbers).Find(params))
    group.errorBarType = static_cast<QorUdmErrorBarType>(*bars);
  group.errorBarValue = Number("errorBarValue").Or(group.errorBarValue)(params);
  group.errorBarColumnId =
      Integer("errorBarColumnId", Strength::kNumbers).Or(group.errorBarColumnId)(params);
  return group;
}

DataGroupParams ReadManualGroup(const pp::VarDictionary& params) {
  WarnOfPosition(params, "create-user-manual-column");
  DataGroupParams group = ReadCommonParams(params, qor::StoreType::kManual);
  // The flag stands beside the precision object in the request, not inside it. It has to be set
  // after ReadCommonParams, which fills the whole precision and would otherwise overwrite it.
  group.precision.automatic = Boolean("automaticPrecision")(params);
  return group;
}

DataGroupParams ReadCalcGroup(const pp::VarDictionary& params) {
  WarnOfPosition(params, "create-user-calc-column");
  DataGroupParams group = ReadCommonParams(params, qor::StoreType::kCalc);
  try {
    CalcParams(params).CopyTo(group);
  } catch (CalcParams::Error error) {
    throw RefusedParameters(CalcParams::GetErrorDescription(error));
  }
  // The fallback counts the dependent groups, so CopyTo must have filled them first. Unless the
  // client decides, one dependent group gives true, while none or two give false.
  group.replaceDependent =
      Boolean("replaceDependent").Or(group.calcDependentGroups.size() == 1)(params);
  // The result is ignored on purpose of the fallback: text that names no known mode leaves the
  // default scale mode.
  ParseScaleModeType(group.scaleMode, params.Get("scaleMode").AsStringView());
  return group;
}

pp::Var GroupOrError(unsigned groupId) {
  if (!groupId) return Module_Instance::ErrorVar("column group could not be created");
  pp::VarDictionary result;
  result.Set("groupId", static_cast<int32_t>(groupId));
  return result;
}

pp::Var CreateManualGroup(const InExperiment& in, const DataGroupParams& group, int previousId,
                          const std::string& dataType) {
  // Only the exact word "text" makes a text column. Everything else, such as "Text" or the empty
  // string that stands for a missing key, makes a numeric one.
  return GroupOrError(in.dataWorld.CreateManualColumnGroup(
      group, previousId, dataType == "text" ? kQorUdmDataText : kQorUdmDataNumeric));
}

pp::Var CreateCalcGroup(const InExperiment& in, const DataGroupParams& group, int previousId) {
  const unsigned groupId = in.dataWorld.CreateCalcColumnGroup(group, previousId);
  // Flushes only when a group was made, and before the reply is built.
  if (groupId && in.controller) in.controller->FlushDirtyRows();
  return GroupOrError(groupId);
}

// ---- changes of a group

// The name, or the name with the first number that makes it one of its own.
std::string MakeUnique(const std::string& name, const DataGroup& group,
                       const qor::DataWorld& world) {
  // The group's own name is left out, so giving it the name it already has adds no number. With
  // "Speed" and "Speed 1" taken by others, "Speed" becomes "Speed 2". The set is finite, so the
  // loop ends.
  std::set<std::string> others;
  for (const auto& other : world.GetGroups().GetGroups())
    if (other->GetGroupId() != group.GetGroupId()) others.insert(other->GetParams()->name);
  std::string unique = name;
  for (int number = 1; others.contains(unique); ++number)
    unique = name + " " + std::to_string(number);
  return unique;
}

// The changes wait for ApplyParams, which writes all of them at once.
constexpr bool kDefer = true;
constexpr bool kNotifyOnly = false;

// One row of the table of simple properties. SetProperties calls hasType on the value first, so
// set may rely on the type.
struct GroupProperty {
  const char* key;
  bool (pp::Var::*hasType)() const;
  void (*set)(DataGroup& group, const pp::Var& value, const qor::DataWorld& world);
};

// The setter's parameter type selects how the value is read. Enums and unsigned ids take the last
// branch, where -1 for a uint32_t becomes 4294967295. The two flags are both bool, so swapping
// them would go unnoticed by the compiler.
template <class Value, void (DataGroup::*Setter)(Value, bool, bool)>
void Set(DataGroup& group, const pp::Var& value, const qor::DataWorld&) {
  if constexpr (std::is_same_v<Value, bool>)
    (group.*Setter)(value.AsBool(), kDefer, kNotifyOnly);
  else if constexpr (std::is_same_v<Value, double>)
    (group.*Setter)(value.AsDouble(), kDefer, kNotifyOnly);
  else if constexpr (std::is_same_v<Value, const std::string&>)
    (group.*Setter)(value.AsString(), kDefer, kNotifyOnly);
  else
    (group.*Setter)(static_cast<Value>(value.AsInt()), kDefer, kNotifyOnly);
}

// Needs the world to compare with the other groups' names, which is why the setters in the table
// share a third parameter that the others leave unused.
void SetUniqueName(DataGroup& group, const pp::Var& value, const qor::DataWorld& world) {
  group.SetName(MakeUnique(value.AsString(), group, world), kDefer, kNotifyOnly);
}

void SetAutomaticPrecision(DataGroup& group, const pp::Var& value, const qor::DataWorld&) {
  // Works on a copy of the whole precision, so that just the flag differs when it is set again.
  qor::Precision precision = group.GetParams()->precision;
  precision.automatic = value.AsBool();
  group.SetPrecision(precision, kDefer, kNotifyOnly);
}

constexpr GroupProperty kGroupProperties[] = {
    {"name", &pp::Var::is_string, SetUniqueName},
    {"units", &pp::Var::is_string, Set<const std::string&, &DataGroup::SetUnit>},
    {"metered", &pp::Var::is_bool, Set<bool, &DataGroup::SetMetered>},
    {"base", &pp::Var::is_bool, Set<bool, &DataGroup::SetBase>},
    {"replaceDependent", &pp::Var::is_bool, Set<bool, &DataGroup::SetReplaceDependent>},
    {"plotted", &pp::Var::is_bool, Set<bool, &DataGroup::SetPlotted>},
    {"automaticPrecision", &pp::Var::is_bool, SetAutomaticPrecision},
    {"errorBarType", &pp::Var::is_number, Set<QorUdmErrorBarType, &DataGroup::SetErrorBarType>},
    {"errorBarValue", &pp::Var::is_number, Set<double, &DataGroup::SetErrorBarValue>},
    {"errorBarColumnId", &pp::Var::is_number, Set<uint32_t, &DataGroup::SetErrorBarColumnId>},
};

// What can't be read stays as it is; the rest of the update goes on.
void SetRecords(DataGroup& group, const pp::VarDictionary& properties) {
  // Precision, scale mode and range need parsing that can fail, so they are handled here and not
  // in kGroupProperties.
  if (const auto precision = Dictionary("precision").Find(properties)) {
    try {
      group.SetPrecision(qor::Precision::From(*precision), kDefer, kNotifyOnly);
    } catch (const std::invalid_argument& e) {
      qor::Log("Failed to parse precision object: %s", e.what());
    }
  }
  if (const auto name = Text("scaleMode").Find(properties)) {
    qor::ScaleModeType mode{};
    if (ParseScaleModeType(mode, *name))
      group.SetScaleMode(mode, kDefer, kNotifyOnly);
    else
      qor::Log("Failed to recognize scale mode");
  }
  if (const auto range = Dictionary("range").Find(properties)) {
    try {
      group.SetRange(qor::Range::From(*range), kDefer, kNotifyOnly);
    } catch (const std::invalid_argument& e) {
      qor::Log("Failed to parse range object%s", e.what());
    }
  }
}

void SetProperties(DataGroup& group, const pp::VarDictionary& properties,
                   const qor::DataWorld& world) {
  // Records go first: a precision object replaces the whole precision, and in the reverse order it
  // would overwrite an automaticPrecision sent in the same request.
  SetRecords(group, properties);
  for (const auto& [key, value] : properties.Entries()) {
    // The key from the request is a string object, so the comparison with the table's char
    // pointers is by text and not by address.
    const auto* property = std::ranges::find(kGroupProperties, key, &GroupProperty::key);
    // An unknown key is skipped without a log entry, since the same dictionary also carries keys
    // read elsewhere, such as "range" and the parameters of an equation.
    if (property == std::end(kGroupProperties)) continue;
    if ((value.*property->hasType)())
      property->set(group, value, world);
    else
      qor::Log("Invalid group property for type for update: %s", key.c_str());
  }
}

void FlushRows(qor::DataCollectionController& controller) {
  using Clock = std::chrono::steady_clock;
  // A steady clock is not affected when the system time is set, so the measured duration can't
  // jump. The cast cuts off fractions: 12.9 ms is logged as 12.
  const auto start = Clock::now();
  controller.FlushDirtyRows();
  const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
  qor::Log(qor::LogLevel::kNote, "update-column-group: flush rows took %.0f ms.",
           static_cast<double>(time.count()));
}

pp::Var UpdateEquation(const InExperiment& in, const std::shared_ptr<DataGroup>& group,
                       const pp::VarDictionary& properties) {
  const std::string id = std::to_string(static_cast<int32_t>(group->GetGroupId()));
  // Built from defaults and the request alone, not from the group's current parameters, so the
  // request has to bring a complete equation.
  DataGroupParams params = qor::DefaultDataGroupParams({}, qor::StoreType::kCalc);
  try {
    CalcParams(properties).CopyTo(params);
  } catch (CalcParams::Error error) {
    const std::string reason = CalcParams::GetErrorDescription(error);
    // A calculated group can be renamed without sending its equation. Missing parameters therefore
    // end in success, with a warning in the log.
    if (error == CalcParams::Error::kMissingParameters) {  // only the display changes
      qor::Log(qor::LogLevel::kWarning, "%s", reason.c_str());
      return pp::Var::kNull;
    }
    const std::string text = "Failed to parse calc group info " + id + ": " + reason;
    // UpdateGroup has already applied the simple properties at this point, so the group is
    // announced as changed even though the client gets an error for the equation.
    in.dataWorld.OnGroupPropertiesChanged(group);
    qor::Log(qor::LogLevel::kError, "%s", text.c_str());
    return Module_Instance::ErrorVar(text);
  }
  if (!in.dataWorld.UpdateGroupCalcParams(group->GetGroupId(), params))
    return Module_Instance::ErrorVar("Calc group " + id + " could not be changed.");
  // With suppressUpdate set to true the new equation is stored but the rows are not flushed here.
  if (in.controller && !properties.Get("suppressUpdate").AsBool()) FlushRows(*in.controller);
  return pp::Var::kNull;
}

pp::Var UpdateGroup(const InExperiment& in, int groupId, const pp::VarDictionary& properties) {
  WarnOfPosition(properties, "update-column-group");
  const auto group = in.dataWorld.GetDataGroup(groupId);
  // An unknown group is answered with null, as a success is, and not with an error.
  if (!group) return pp::Var::kNull;
  const auto failed = [groupId] {
    return Module_Instance::ErrorVar("Group " + std::to_string(groupId) + " could not be changed.");
  };
  // A new label alone would make measured values and times wrong.
  const auto columnIds = group->GetColumnIds();
  const auto unit = Text("units").Find(properties);
  // The order of the tests matters: front() on an empty list is undefined behaviour, and
  // ChangeUnit must run only for a unit that concerns the values. It runs before SetProperties
  // stores the new label, so a failed change returns with the properties untouched.
  if (unit && !columnIds.empty() && in.dataWorld.IsUnitOfValues(*group, *unit) &&
      !in.dataWorld.ChangeUnit(columnIds.front(), *unit))
    return failed();
  SetProperties(*group, properties, in.dataWorld);
  // The setters have only deferred their changes; without this call none of them would be written.
  if (!group->ApplyParams()) return failed();
  // Other kinds of group have no equation, so their update is complete here.
  if (group->GetStoreType() != qor::StoreType::kCalc) return pp::Var::kNull;
  return UpdateEquation(in, group, properties);
}

}  // namespace

// Both create methods share the reader for previousId, which gives 0 when the key is missing.
// ReadManualGroup and ReadCalcGroup each turn the whole request into one argument, and the readers
// after them pick further keys from that same request.
Methods ColumnGroupMethods() {
  const auto previousId = Integer("previousId", Strength::kAnything).Or(0);
  return {
      {"sync", BeforeInit::kWorks, Takes(), Sync},
      {"page-attributes", BeforeInit::kFails, Takes(), GetPageAttributes},
      {"data-relay-source", BeforeInit::kFails, Takes(Integer("sourceId").Or(0)),
       GetDataRelaySource},
      {"create-user-manual-column", BeforeInit::kFails,
       Takes(ReadManualGroup, previousId, Text("dataType").Or("")), CreateManualGroup},
      {"create-user-calc-column", BeforeInit::kFails, Takes(ReadCalcGroup, previousId),
       CreateCalcGroup},
      {"update-column-group", BeforeInit::kFails,
       Takes(Integer("groupId"), Dictionary("properties")), UpdateGroup},
  };
}

}  // namespace remote
