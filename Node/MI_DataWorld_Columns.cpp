// The methods on single columns: making them, typing and streaming values into them, and how they
// are named and shown.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

#include "Node/MI_DataWorld.h"
#include "Node/Module_Instance.h"
#include "document/qor_udm_cells.h"
#include "src/collection/DataCollectionController.h"
#include "src/collection/DeviceManager.h"
#include "src/dataworld/DataStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/devices/CollectionParams.h"
#include "src/experiment/Experiment.h"
#include "src/host/Logger.h"

namespace remote {

namespace {

pp::Var CreateColumn(const InExperiment& in, const pp::VarDictionary& description, int foreignId) {
  WarnOfPosition(description, "create-new-column");
  // The id 0 means that no column was made. Without a controller the client gets this 0 as a
  // normal answer and not an error.
  const unsigned id = in.controller ? in.controller->CreateNewDataColumn(description) : 0;
  pp::VarDictionary result;
  result.Set("columnId", static_cast<int32_t>(id));
  // Sent back unchanged, so that the client can match the answer with its request. The table gives
  // 0 when it was missing, and then it is left out.
  if (foreignId) result.Set("foreignId", foreignId);
  return result;
}

// ---- values from a program

struct ColumnUpdate {
  int dataSetId;
  int groupId;
  qor::DataWorld::RowValues values;
};

ColumnUpdate ReadUpdate(const pp::VarDictionary& params) {
  ColumnUpdate update{Integer("dataSetId", Strength::kAnything)(params),
                      Integer("groupId", Strength::kAnything)(params),
                      {}};
  const pp::VarArray values = Array("values")(params);
  const pp::VarArray rows = Array("rows")(params);
  // With the flag set, a value's position is its row: the values [5, 6] go to rows 0 and 1, and
  // the content of "rows" is ignored. Without it both lists must be equally long, and the rows [4,
  // 9] put 5 into row 4 and 6 into row 9.
  const bool wholeColumn = Boolean("wholeColumnFlag", Strength::kAnything)(params);
  if (!wholeColumn && values.GetLength() != rows.GetLength())
    throw RefusedParameters("ERROR: Values and rows arrays length mismatch");
  update.values.reserve(values.GetLength());
  for (uint32_t i = 0; i < values.GetLength(); ++i) {
    // A null, which is how JSON sends NaN, is no reading of 0.
    const pp::Var value = values.Get(i);
    update.values.emplace_back(wholeColumn ? static_cast<int>(i) : rows.Get(i).AsInt(),
                               value.is_number() ? value.AsDouble() : std::nan(""));
  }
  return update;
}

// Reads the whole list before StreamToColumns gets it, so one refused element stops the request
// before anything is written.
std::vector<ColumnUpdate> ReadUpdates(const pp::VarDictionary& params) {
  const pp::VarArray list = Array("updates")(params);
  std::vector<ColumnUpdate> updates;
  for (const pp::Var& element : list.Elements())
    updates.push_back(ReadUpdate(pp::VarDictionary(element)));
  return updates;
}

// A data set or group that isn't there counts as within reach. It is left to ForceSetColumnValues
// to fail on it, after the updates before it have been written.
bool IsOutOfReach(const qor::DataWorld& world, const ColumnUpdate& update) {
  const auto dataSet = world.GetStoreCollectionForDataset(update.dataSetId);
  const auto store = dataSet ? dataSet->GetDataStoreByGroupId(update.groupId) : nullptr;
  return store && !store->CanReach(update.values);
}

// Writes nothing when any row is out of reach, and stops at the first column that isn't there. The
// client hears of each column before the next.
pp::Var StreamToColumns(const InExperiment& in, const std::vector<ColumnUpdate>& updates) {
  bool done = std::ranges::none_of(
      updates, [&](const ColumnUpdate& update) { return IsOutOfReach(in.dataWorld, update); });
  for (const auto& [dataSetId, groupId, values] : updates) {
    // Once done is false, the && skips all further writes, though the loop still runs to its end.
    // If the second of three updates fails, the first stays written and the third is never tried.
    done = done && in.dataWorld.ForceSetColumnValues(dataSetId, groupId, values);
    if (in.controller) in.controller->FlushDirtyRows();
  }
  return DoneOr(done, "Failed to set column values");
}

// ---- values that somebody types

struct TypedValues {
  std::vector<std::pair<int, pp::Var>> cells;  // numbers may still be texts, without blanks around
  // Stays true for an empty list. A single text among the cells makes it false for all of them.
  bool areNumbers = true;
};

// What was typed, "007" included: only the column knows whether that is a number or a text.
pp::Var TrimNumber(const pp::Var& value, bool& isNumber) {
  double number;
  const qor::ParseResult result = qor::ParseVarDouble(value, number);
  // An empty value passes as a number, so clearing a cell never turns a numeric column into one of
  // texts.
  isNumber = result == qor::ParseResult::kEmpty || result == qor::ParseResult::kComplete;
  // Only a text that is a number as a whole gets trimmed. A text such as " abc " is returned as
  // typed, with its blanks.
  if (!value.is_string() || result != qor::ParseResult::kComplete) return value;
  constexpr std::string_view kBlanks = " \t\n\v\f\r";
  const std::string_view text = value.AsStringView();
  const size_t first = text.find_first_not_of(kBlanks);
  // A complete number has at least one character that isn't blank, so both searches succeed. For "
  // 007 " the first is at 1 and the last at 3, which gives a length of 3 + 1 - 1 = 3.
  return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

TypedValues ReadTypedValues(const pp::VarDictionary& params) {
  // The id is read here for the log line alone. UpdateValues gets it from a reader of its own.
  qor::Log("update-column-values for %d", Integer("id", Strength::kAnything)(params));
  const pp::VarArray entries = Array("values")(params);
  TypedValues typed;
  typed.cells.reserve(entries.GetLength());
  for (uint32_t i = 0; i < entries.GetLength(); ++i) {
    const pp::Var entry = entries.Get(i);
    const pp::Var row = pp::VarArray(entry).Get(0);
    const pp::Var value = pp::VarArray(entry).Get(1);
    // An undefined or null value is accepted as a cell without content. Booleans, lists and
    // dictionaries are refused.
    const bool isCell =
        value.is_undefined() || value.is_null() || value.is_number() || value.is_string();
    if (!entry.is_array() || !row.is_int() || !isCell)
      throw RefusedParameters("entry " + std::to_string(i) +
                              " of \"values\" must be an array of a row and a value");
    bool isNumber;
    typed.cells.emplace_back(row.AsInt(), TrimNumber(value, isNumber));
    typed.areNumbers = typed.areNumbers && isNumber;
  }
  return typed;
}

// For numeric columns only: "007" becomes 7 there, while a column of texts keeps the zeros. What
// doesn't parse as a complete number is left as it is.
void TurnIntoNumbers(std::vector<std::pair<int, pp::Var>>& cells) {
  for (auto& [row, value] : cells) {
    double number;
    if (qor::ParseVarDouble(value, number) == qor::ParseResult::kComplete) value = number;
  }
}

// A column that a run is filling becomes none of texts: the rest of its numbers would be lost.
bool SetDataType(const InExperiment& in, int columnId, QorUdmColumnDataType type) {
  // A change to numbers is never held back by a run. When the change to texts is, the column stays
  // untouched and the caller gets false, the same as for a change that failed.
  const bool wouldLoseRun =
      type == kQorUdmDataText && in.controller && in.controller->IsFilling(columnId);
  return !wouldLoseRun && in.dataWorld.ChangeColumnDataType(columnId, type);
}

// Checks the rows, then the reach, then the type, and writes the values last. The cells come by
// non-const reference, because their texts are turned into numbers in place.
pp::Var UpdateValues(const InExperiment& in, int columnId, TypedValues& typed, bool trim) {
  for (const auto& [row, value] : typed.cells) {
    if (row >= 0) continue;
    return Module_Instance::ErrorVar(
        "Index of column value is out of range: " + std::to_string(row) +
        " is not a valid index. (update-column-values)");
  }
  const std::string failure = "Could not update values of column " + UnsignedText(columnId) +
                              "See qor-native-modules log for details.";
  const auto store = in.dataWorld.FindStoreForColumn(columnId);
  // A column without a store isn't stopped here but goes on to the steps below.
  if (store && !store->CanReach(typed.cells)) return Module_Instance::ErrorVar(failure);
  const udm::PinnedColumn column(in.experiment->GetId(), columnId);
  // The times of day in older documents can't change, but are texts already.
  const bool isText = column.IsValid() && !column.IsNumeric();
  // One text typed into a numeric column changes the whole column, and the write is given up if
  // that isn't possible. It works in this direction only: numbers typed into a column of texts
  // don't make it numeric.
  if (!typed.areNumbers && !isText && !SetDataType(in, columnId, kQorUdmDataText)) {
    return Module_Instance::ErrorVar("Column " + UnsignedText(columnId) +
                                     " could not be change to text/categorical type.");
  }
  // Asked only now, after a possible change to texts. Converting earlier would lose the zeros of
  // "007" when another cell in the same request is a text.
  if (column.IsNumeric()) TurnIntoNumbers(typed.cells);
  return DoneOr(in.dataWorld.UpdateData(columnId, typed.cells, trim), failure);
}

// ---- properties

pp::Var ChangeDataType(const InExperiment& in, int id, const std::string& type) {
  // Every type other than "numeric" is taken as text.
  const bool done = SetDataType(in, id, type == "numeric" ? kQorUdmDataNumeric : kQorUdmDataText);
  if (done && in.controller) in.controller->FlushUpdateCaches();
  return DoneOr(done, "Data type of column " + UnsignedText(id) + " could not be changed.");
}

pp::Var ChangeUnit(const InExperiment& in, int id, const std::string& unit) {
  return DoneOr(in.dataWorld.ChangeUnit(id, unit),
                "Unit of column " + std::to_string(id) + " could not be changed.");
}

// Clients also change columns that are about to come or to go.
pp::Var ChangeProperties(const InExperiment& in, const pp::VarDictionary& properties, int id) {
  WarnOfPosition(properties, "change-column-properties");
  if (!in.dataWorld.GetStoreForColumn(id)) {
    qor::Log(
        "Cannot change properties of non-existent column %u. Assuming columns are in "
        "transition, and ignoring for now.",
        id);
    // The client gets the answer of a success, and the properties it sent are dropped.
    return pp::Var::kNull;
  }
  return DoneOr(in.dataWorld.ChangeColumnProperties(id, properties),
                "Properties of column " + UnsignedText(id) + " could not be changed.");
}

pp::Var ChangeName(const InExperiment& in, int id, const std::string& name) {
  return DoneOr(in.dataWorld.ChangeColumnName(id, name),
                "Name of column " + std::to_string(id) + " could not be changed.");
}

pp::Var ChangeSensorUnit(const InExperiment& in, int sensorId, const std::string& unit) {
  return DoneOr(in.dataWorld.ChangeSensorUnit(sensorId, unit),
                "Name of sensor " + std::to_string(sensorId) + " could not be changed.");
}

// Works on the device manager alone and so takes no experiment, unlike the other functions in the
// table.
pp::Var SavePreferences(int deviceId) {
  return DoneOr(qor::DeviceManager::Instance()->SavePreferences(deviceId),
                "Failed to save preferences of device " + std::to_string(deviceId));
}

pp::Var GetSparkLine(const InExperiment& in, int traceId, int baseId, int width) {
  pp::VarDictionary result;
  // The order of the ids changes here: the request and this function have the trace first,
  // CalculateSparkLine wants the base first. Without a controller the answer keeps its shape, with
  // an empty dictionary as the sparkline.
  result.Set("sparkline", in.controller ? in.controller->CalculateSparkLine(baseId, traceId, width)
                                        : pp::VarDictionary());
  return result;
}

}  // namespace

// The readers in Takes supply the functions' arguments by position. "create-new-column" and
// "change-column-properties" pass the whole request on as the description and read one id from it
// besides. NotEmpty and AtLeast put further demands on a value, such as a sparkline's width of at
// least 1 pixel.
Methods ColumnMethods() {
  constexpr Strength kNumbers = Strength::kNumbers;
  constexpr Strength kAnything = Strength::kAnything;
  return {
      {"create-new-column", BeforeInit::kFails, Takes(Everything, Integer("foreignId").Or(0)),
       CreateColumn},
      {"dw:stream-to-columns", BeforeInit::kFails, Takes(ReadUpdates), StreamToColumns},
      {"update-column-values", BeforeInit::kFails,
       Takes(Integer("id", kAnything), ReadTypedValues, Boolean("trim").Or(false)), UpdateValues},
      {"change-column-data-type", BeforeInit::kFails, Takes(Integer("id"), Text("type")),
       ChangeDataType},
      {"change-column-unit", BeforeInit::kFails, Takes(Integer("id"), Text("unit")), ChangeUnit},
      {"change-column-properties", BeforeInit::kFails, Takes(Everything, Integer("id").NotEmpty()),
       ChangeProperties},
      {"change-column-name", BeforeInit::kFails, Takes(Integer("id"), Text("name")), ChangeName},
      {"sw:change-sensor-unit", BeforeInit::kFails, Takes(Integer("id"), Text("unit")),
       ChangeSensorUnit},
      {"force-save-preferences", BeforeInit::kFails, Takes(Integer("deviceId", kNumbers)),
       SavePreferences},
      {"sparkline-for-column", BeforeInit::kFails,
       Takes(Integer("traceColId").NotEmpty(), Integer("baseColId").NotEmpty(),
             Integer("pixelWidth", kNumbers).AtLeast(1)),
       GetSparkLine},
  };
}

}  // namespace remote
