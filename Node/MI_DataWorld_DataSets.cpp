// The methods on whole data sets and on column groups as a whole.

#include <sstream>
#include <string>

#include "Node/MI_DataWorld.h"
#include "Node/Module_Instance.h"
#include "document/qor_udm.h"
#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"
#include "src/host/Instance.h"
#include "src/host/UdmRecord.h"

namespace remote {

namespace {

// The outcome and an error text built beforehand go to DoneOr, which makes the reply. Most
// handlers here that return a pp::Var follow this pattern.
pp::Var RemoveColumnGroup(const InExperiment& in, int groupId) {
  return DoneOr(in.dataWorld.RemoveColumnGroup(groupId),
                "Column group " + std::to_string(groupId) + " could not be removed.");
}

// The description is the whole request, because the table reads it with Everything. The foreign id
// is read from the same request a second time, just to be echoed in the reply: a new id 7 with
// foreignId 3 gives {datasetId: 7, foreignId: 3}.
pp::Var CreateDataSet(const InExperiment& in, const pp::VarDictionary& description, int foreignId) {
  // An id of 0 stands for failure, so a missing controller ends in the same error as a refused
  // creation.
  const unsigned id = in.controller ? in.controller->CreateNewDataSet(description) : 0;
  if (!id) return Module_Instance::ErrorVar("Dataset could not be created.");
  pp::VarDictionary result;
  result.Set("datasetId", static_cast<int32_t>(id));
  // The table turns a missing foreignId into 0, so 0 means there is nothing to echo and the key is
  // left out of the reply.
  if (foreignId) result.Set("foreignId", foreignId);
  return result;
}

pp::Var RemoveDataSet(const InExperiment& in, int id) {
  // The null check comes first in the &&, so without a controller the client gets the error text
  // and nothing is dereferenced.
  return DoneOr(in.controller && in.controller->RemoveOrClearDataSet(id),
                "Dataset " + UnsignedText(id) + " could not be removed.");
}

pp::Var ClearDataSet(const InExperiment& in, int id) {
  // ClearAllDataSets passes false as the last argument and flushes once after its loop; a single
  // data set is cleared with true and needs no flush here.
  return DoneOr(in.dataWorld.ClearDataSet(id, true),
                "Dataset " + UnsignedText(id) + " could not be cleared.");
}

pp::Var SetRowCount(const InExperiment& in, int id, int rows) {
  return DoneOr(
      in.dataWorld.ForceDataSetRowCount(id, rows, true),
      "Dataset " + UnsignedText(id) + " could not set to " + std::to_string(rows) + " rows.");
}

// Stops at the first data set that can't be cleared. The client hears of all others at once.
pp::Var ClearAllDataSets(const InExperiment& in) {
  // Starts as true, so a world without data sets counts as success. After a failure the && skips
  // the call for the remaining sets: if the second of three fails, the first is cleared and the
  // third keeps its data.
  bool done = true;
  for (const auto& dataSet : in.dataWorld.GetStoreCollections())
    done = done && in.dataWorld.ClearDataSet(dataSet->GetId(), false);
  // Runs after a failure too, because the sets before the failing one have been cleared by then.
  if (in.controller) in.controller->FlushDirtyRows();
  return DoneOr(done, "Failed to clear all datasets");
}

pp::Var RenameDataSet(const InExperiment& in, int id, const std::string& name) {
  return DoneOr(in.dataWorld.ChangeDataSetName(id, name),
                "Dataset " + std::to_string(id) + " name could not be changed.");
}

// The name sits one level deeper than the id, as in {"id": 4, "params": {"name": "Run 2"}}, so the
// inner dictionary is read first and the text is read from that.
std::string ReadNewName(const pp::VarDictionary& params) {
  return Text("name", Strength::kAnything)(Dictionary("params")(params));
}

pp::Var StrikeRows(const InExperiment& in, int dataSetId, int row, int count, bool strike) {
  // DataWorld takes the strike flag before the row and count, unlike the request. Bool and int
  // convert into each other silently, so a wrong order here would still compile.
  return DoneOr(in.dataWorld.StrikeRows(dataSetId, strike, row, count), "Failed to strike rows");
}

void UnstrikeAllRows(const InExperiment& in) {
  in.dataWorld.UnstrikeAllRows();
}

pp::Var SetLatestDataSet(const InExperiment& in, int id) {
  return DoneOr(in.controller && in.controller->ForceSetLatestDataSet(id),
                "Failed to set active dataset");
}

// The name comes from the document, looked up by document and column id; the other values come
// from the store itself.
void DumpColumn(std::ostream& out, const qor::DataStore& store) {
  qor::UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy> column;
  qor_udm_datacolumn_get_info(store.GetDocumentId(), store.GetColumnId(), column.Clear());
  // Streaming a null char pointer is undefined behaviour, so a column without a name is printed as
  // "(null)".
  out << "  \"" << (column->name ? column->name : "(null)") << "\": groupId: " << store.GetGroupId()
      << ", columnId: " << store.GetColumnId() << ", foreignId: " << store.GetForeignId()
      << ", count: " << store.GetCount() << '\n';
}

// For developers at a terminal.
void DumpInfo(const InExperiment& in) {
  const std::string line(66, '=');
  // The text is gathered here and written in one call at the end, so the dump reaches the console
  // as one message.
  std::ostringstream out;
  out << line << "\n========================= NM: Data World =========================\n"
      << line << '\n';
  for (const auto& dataSet : in.dataWorld.GetStoreCollections()) {
    qor::UdmRecord<_QorUdmDatasetInfo, qor_udm_dataset_info_destroy> record;
    qor_udm_dataset_get_info(in.experiment->GetId(), dataSet->GetId(), record.Clear());
    // The foreign id is printed twice, first as the data set holds it and then as the data world
    // finds it by id, so that a mismatch between the two shows up.
    out << '"' << (record->name ? record->name : "(null)") << "\": dataSetId: " << dataSet->GetId()
        << ", foreignId: " << dataSet->GetForeignId() << ','
        << in.dataWorld.GetForeignId(dataSet->GetId()) << '\n';
    for (const auto& store : dataSet->GetStores()) DumpColumn(out, *store);
    out << '\n';
  }
  out << std::string(22, '=') << '\n';
  pp::WriteToConsole(out.str());
}

}  // namespace

// The readers in Takes must stand in the order of the handler's parameters after the first. The id
// is called datasetId, dataSetId or id depending on the method; handlers receive a plain int, so
// these spellings matter only in this table.
Methods DataSetMethods() {
  constexpr Strength kAnything = Strength::kAnything;
  return {
      {"remove-column-group", BeforeInit::kFails, Takes(Integer("groupId")), RemoveColumnGroup},
      {"create-new-dataset", BeforeInit::kFails, Takes(Everything, Integer("foreignId").Or(0)),
       CreateDataSet},
      {"remove-dataset", BeforeInit::kFails, Takes(Integer("datasetId").NotEmpty()), RemoveDataSet},
      {"clear-dataset", BeforeInit::kFails, Takes(Integer("datasetId").NotEmpty()), ClearDataSet},
      {"dw:prepare-dataset-for-stream", BeforeInit::kFails,
       Takes(Integer("datasetId").NotEmpty(), Integer("length").AtLeast(0)), SetRowCount},
      {"clear-all-datasets", BeforeInit::kFails, Takes(), ClearAllDataSets},
      {"update-dataset-properties", BeforeInit::kRefuses,
       Takes(Integer("id", kAnything), ReadNewName), RenameDataSet},
      {"strike-rows", BeforeInit::kWorks,
       Takes(Integer("dataSetId"), Integer("row"), Integer("count"), Boolean("strikethrough")),
       StrikeRows},
      {"unstrike-all-rows", BeforeInit::kWorks, Takes(), UnstrikeAllRows},
      {"dw:set-latest-dataset", BeforeInit::kFails, Takes(Integer("dataSetId", kAnything)),
       SetLatestDataSet},
      {"dw:dump-info", BeforeInit::kFails, Takes(), DumpInfo},
  };
}

}  // namespace remote
