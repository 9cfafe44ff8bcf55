// Data sets and columns that the client asks for.

#include <list>
#include <utility>

#include "document/qor_udm.h"
#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/TimeStore.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"

namespace qor {

// Carries out requests to create data sets and columns, to freeze columns and to tidy sensor
// records, and builds small previews of plotted columns. Work that names no data set falls back on
// the latest one of the experiment's DataWorld. A new data set can also take over a run in
// progress, through mDataSetOfRun. The creating methods return the new id, or 0 on failure. Both
// preview methods list column ids with the base column first, let Udm compute a line for each, and
// hand the two lists to DescribeLines, which pairs them by position.
std::shared_ptr<StoreCollection> DataCollectionController::GetStoreCollection() const {
  return mExperiment.GetDataWorld().GetLatestStoreCollection();
}

unsigned DataCollectionController::CreateNewDataSet(const pp::VarDictionary& params) {
  // Must be read before the creation, since afterwards the latest data set may be the new one. It
  // also goes to the creation call, and is null when there is no data set yet.
  const auto previous = GetStoreCollection();
  const auto created = mExperiment.GetDataWorld().CreateStoreCollection(&params, previous.get());
  if (!created) return 0;
  // A run that isn't to end yet goes on in the next data set. One without columns is for a run that
  // another computer shares.
  const bool goesOn =
      mDataCollection.IsRunning() && !mDataCollection.IsEnding() && !mStopAfterSpectrum;
  // The run moves only if it was filling the data set that was the latest until now, and the new
  // one has become the latest. Otherwise mDataSetOfRun stays as it is.
  if (goesOn && previous == GetDataSetOfRun() && created == GetStoreCollection() &&
      !created->GetStores().empty())
    mDataSetOfRun = created->GetId();
  return created->GetId();
}

bool DataCollectionController::RemoveOrClearDataSet(unsigned dataSetId) {
  return mExperiment.GetDataWorld().RemoveOrClearStoreCollection(dataSetId);
}

// Returns the id of the new column, or 0 when no data set matches or the store can't be made. A
// nonzero dataSetId wins over foreignSetId, and with both 0 the latest data set takes the column.
unsigned DataCollectionController::CreateNewDataColumn(const pp::VarDictionary& params) {
  Log("%s", __func__);
  const DataWorld& world = mExperiment.GetDataWorld();
  const auto dataSetId = static_cast<unsigned>(params.Get("dataSetId").AsInt());
  const auto foreignSetId = static_cast<unsigned>(params.Get("foreignSetId").AsInt());

  // Clients know a data set by the id that they gave it, or by ours.
  std::shared_ptr<StoreCollection> dataSet;
  if (dataSetId) {
    // The client's own numbering goes first: with dataSetId 7, a data set that the client calls 7
    // is taken before one whose own id is 7.
    dataSet = world.GetStoreCollectionForForeignId(dataSetId);
    if (!dataSet) dataSet = world.GetStoreCollectionForDataset(dataSetId);
  } else {
    dataSet =
        foreignSetId ? world.GetStoreCollectionForForeignId(foreignSetId) : GetStoreCollection();
  }
  if (!dataSet) {
    Log("Could not locate collection; dataSetId %u, foreignSetId %u", dataSetId, foreignSetId);
    return 0;
  }
  if (const auto store = dataSet->CreateStore(params)) return store->GetColumnId();
  Log(LogLevel::kError,
      "Could not create new store/column. StoreCollection::CreateStore() returned null.");
  return 0;
}

bool DataCollectionController::ForceSetLatestDataSet(unsigned dataSetId) {
  return mExperiment.GetDataWorld().ForceSetLatestDataSet(dataSetId);
}

// Returns false when no store has the column. The update is announced after the flag is set, so
// that whoever handles it finds the new state.
bool DataCollectionController::FreezeColumn(unsigned columnId, bool freeze) {
  const auto store = mExperiment.GetDataWorld().FindStoreForColumn(columnId);
  if (!store) return false;
  store->SetFrozen(freeze);
  OnColumnUpdated(columnId);
  return true;
}

// Only the listed subtypes change the precision, which is set on the time column's group. Others
// leave it alone, as does a data set without a time column or group.
void DataCollectionController::AdjustTimeColumnForInstrumentation(QorUdmSessionSubtype subtype) {
  const auto dataSet = GetStoreCollection();
  const auto times = dataSet ? dataSet->GetTimeStore() : nullptr;
  const auto group = times ? times->GetGroup() : nullptr;
  if (!group) return;
  // None stands for "not given" here, so the subtype of the experiment's shared session decides.
  if (subtype == kQorUdmSessionSubtypeNone)
    subtype = Udm::GetSharedSessionSubtype(mExperiment.GetId());
  Precision precision;
  switch (subtype) {
    case kQorUdmSessionSubtypeOpticalRotation:
    case kQorUdmSessionSubtypeKinetics:
      precision.precision = 2;
      break;
    case kQorUdmSessionSubtypeGC:
      precision.precision = 3;
      break;
    default:
      return;
  }
  group->SetPrecision(precision, false, false);
}

// A record counts as orphaned when it can be read itself but the column it names can't. Unreadable
// records stay.
void DataCollectionController::PurgeOrphanedSensorRecords() {
  const uint32_t document = mExperiment.GetId();
  std::vector<uint32_t> orphans;
  UdmRecord<_QorUdmSensorInfo, qor_udm_sensor_info_destroy> sensor;
  UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy> column;
  const uint32_t count = qor_udm_sensor_count(document);
  for (uint32_t n = 0; n < count; ++n) {
    const uint32_t id = qor_udm_sensor_get_nth(document, n);
    if (!qor_udm_sensor_get_info(document, id, sensor.Clear()) ||
        qor_udm_datacolumn_get_info(document, sensor->column_id, column.Clear()))
      continue;
    Log("%s, %d: Removing sensor record %d whose column %d is non-existent", __func__, __LINE__,
        static_cast<int>(id), static_cast<int>(sensor->column_id));
    orphans.push_back(id);
  }
  // Removal waits until the walk is over, because the walk goes by position up to a count taken
  // once, and removing on the way could shift the records still to come.
  for (const uint32_t id : orphans) qor_udm_sensor_remove(document, id);
}

// ---- previews

namespace {

// One entry for each column that can be read, as far as there are values.
pp::VarArray DescribeLines(uint32_t document, const std::list<unsigned>& columnIds,
                           const std::list<std::list<double>>& lines) {
  pp::VarArray result;
  auto columnId = columnIds.begin();
  for (const auto& line : lines) {
    if (columnId == columnIds.end()) break;
    UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy> column;
    // The id advances even when its column can't be read, which keeps ids and lines in step. With
    // ids 4 and 9 and column 4 unreadable, the result holds one entry, made of column 9 and the
    // second line.
    if (!qor_udm_datacolumn_get_info(document, *columnId++, column.Clear())) continue;
    pp::VarDictionary entry;
    entry.Set("values", pp::VarArray(std::vector<pp::Var>(line.begin(), line.end())));
    if (column->mask & kQorUdmColumnColor) {
      const UdmOwnedText color(qor_udm_color_to_css_string(&column->color));
      entry.Set("color", UdmText(color.get()));
    }
    result.Append(entry);
  }
  return result;
}

}  // namespace

pp::VarDictionary DataCollectionController::CalculateSparkLine(unsigned baseColumnId,
                                                               unsigned traceColumnId,
                                                               unsigned maxPoints) const {
  pp::VarDictionary result;
  // A missing id gives an empty dictionary, without the "columns" key.
  if (baseColumnId == 0 || traceColumnId == 0) return result;
  const std::list<unsigned> columnIds = {baseColumnId, traceColumnId};
  const auto lines = mExperiment.GetUdm().SparkLinesForTraces(columnIds, maxPoints);
  result.Set("columns", DescribeLines(mExperiment.GetId(), columnIds, lines));
  return result;
}

// Previews the first graph of the document with its base column and the traces of its plots. The
// result stays empty unless there is a base column and at least one trace.
pp::VarDictionary DataCollectionController::GetSparkLines(unsigned documentId) const {
  constexpr unsigned kMaxPoints = 100;
  pp::VarDictionary result;
  std::list<unsigned> columnIds;
  const uint32_t graphId = qor_udm_page_graph_get_nth(documentId, 0);
  UdmRecord<_QorUdmGraphInfo, qor_udm_graph_info_destroy> graph;
  if (graphId && qor_udm_page_graph_get_info(documentId, graphId, graph.Clear())) {
    columnIds.push_back(graph->base_column_id);
    uint32_t count = 0;
    // Null and a count of 0 let a failed call fall through: the loop adds nothing, and the check
    // for two columns ends the method.
    const _QorUdmPlotInfo* plots = nullptr;
    if (!qor_udm_page_graph_get_plots(documentId, graphId, &count, &plots))
      Log("Failed to retrive graph plots");
    for (uint32_t n = 0; plots && n < count; ++n) columnIds.push_back(plots[n].trace_column_id);
  }
  if (columnIds.size() < 2) {
    Log("Not enough graph data to calculate sparklines");
    return result;
  }
  const auto lines = mExperiment.GetUdm().SparkLinesForTraces(columnIds, kMaxPoints);
  result.Set("columns", DescribeLines(documentId, columnIds, lines));
  pp::VarDictionary style;
  // The graph record is sure to be filled here, since two ids can only have come from the branch
  // that read it.
  style.Set("lines", graph->connect_lines);
  style.Set("points", graph->show_point_protectors);
  result.Set("style", style);
  return result;
}

}  // namespace qor
