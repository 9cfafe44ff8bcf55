/*
 * Drives an experiment's controller as the client would and checks what becomes of data sets,
 * columns, sensor records, spark lines and layout flags. Results are read from the data world,
 * from the qor_udm document functions or from the messages that Client::Take hands over. Take also
 * removes what it returns, so a test that wants one particular message calls it once beforehand to
 * drop those from the set-up.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/dataworld/TimeStore.h"
#include "tests/collection/Client.h"

using testing::ElementsAre;

namespace qor {
namespace {

// Names come in the order of GetStores(), so ElementsAre on the result also checks the order of
// the columns.
std::vector<std::string> ColumnNames(const StoreCollection& dataSet) {
  std::vector<std::string> names;
  for (const auto& store : dataSet.GetStores())
    names.push_back(store->GetGroup()->GetParams()->name);
  return names;
}

TEST(PrepareDataSet, GivesColumnsToTypeInto) {
  Client client;
  const auto experiment = client.StartExperiment(R"({"datasetName": "run"})");
  const auto controller = experiment->GetController();
  const auto dataSet = experiment->GetDataWorld().GetLatestStoreCollection();
  EXPECT_THAT(ColumnNames(*dataSet), ElementsAre("X", "Y"));

  // What a sensor would have filled goes, unless it holds data.
  const auto times = dataSet->CreateTimeStore(0.5, kQorUdmTimeUnitSeconds, 0);
  // Read before the store is dropped; the second time store below is expected to have the same
  // name.
  const std::string timeName = times->GetGroup()->GetParams()->name;
  // The empty time column goes, and the existing data set is returned instead of a new one.
  EXPECT_EQ(controller->PrepareStoreCollection(""), dataSet);
  EXPECT_THAT(ColumnNames(*dataSet), ElementsAre("X", "Y"));
  // A single value is enough for the column to stay.
  dataSet->CreateTimeStore(0.5, kQorUdmTimeUnitSeconds, 0)->AddValue(0.5);
  controller->PrepareStoreCollection("");
  EXPECT_THAT(ColumnNames(*dataSet), testing::UnorderedElementsAre(timeName, "X", "Y"));
}

TEST(PrepareDataSet, LeavesImportedOnesAlone) {
  Client client;
  const auto source = client.StartExperiment("{}");
  // An empty time column is what the test above sees dropped, so the exported document would show
  // it if an import were treated the same way.
  source->GetDataWorld().GetLatestStoreCollection()->CreateTimeStore(1, kQorUdmTimeUnitSeconds, 0);
  // The second member is appended to the import parameters: the exported document needs none,
  // while the CSV text has its format named.
  const std::pair<std::string, std::string> documents[] = {
      {Export(*source), ""}, {"t,y\n0.0,1.5\n", R"(, "format": "csv")"}};
  for (const auto& [content, more] : documents) {
    const auto imported = client.Import(content, more);
    const auto dataSet = imported->GetDataWorld().GetLatestStoreCollection();
    const auto before = ColumnNames(*dataSet);
    // Makes sure that there are columns to lose; two empty lists would also compare equal.
    EXPECT_GE(before.size(), 2u);
    // Neither finishing the restore nor a change of settings may add or remove columns.
    imported->Restored();
    imported->GetController()->SettingsChanged();
    EXPECT_EQ(ColumnNames(*dataSet), before);
  }
}

TEST(NewColumn, GoesWhereTheClientWantsIt) {
  Client client;
  const auto experiment = client.StartExperiment();
  const auto controller = experiment->GetController();
  const DataWorld& world = experiment->GetDataWorld();
  const unsigned first = world.GetLatestStoreCollection()->GetId();
  // The new set becomes the latest one, so it receives columns for which no set is named. The
  // client's own number for it is 7.
  const unsigned second = controller->CreateNewDataSet(Json(R"({"foreignId": 7})"));

  // The text is appended to the column's parameters, and dataSetId is the set that should receive
  // the column, with 0 for none. The "dataSetId" key takes a real id or a foreign one, so 7 finds
  // the second set. "foreignSetId" takes foreign ids alone, so the real id of the first set finds
  // nothing there.
  const struct {
    std::string where;
    unsigned dataSetId;
  } cases[] = {
      {"", second},
      {R"(, "foreignSetId": 7)", second},
      {R"(, "dataSetId": 7)", second},
      {R"(, "dataSetId": )" + std::to_string(first), first},
      {R"(, "foreignSetId": )" + std::to_string(first), 0},
      {R"(, "dataSetId": -1)", 0},
  };
  int number = 0;
  for (const auto& each : cases) {
    // The counter gives the columns different names, c1 to c6. The returned id is 0 when no set
    // matches.
    const unsigned columnId = controller->CreateNewDataColumn(
        Json(R"({"name": "c)" + std::to_string(++number) + '"' + each.where + "}"));
    const auto dataSet = columnId ? world.GetContainingStoreCollection(columnId) : nullptr;
    EXPECT_EQ(dataSet ? dataSet->GetId() : 0, each.dataSetId) << each.where;
  }

  // An older set can be made the latest again, and GetStoreCollection then returns it.
  EXPECT_TRUE(controller->ForceSetLatestDataSet(first));
  EXPECT_EQ(controller->GetStoreCollection()->GetId(), first);
  EXPECT_FALSE(controller->ForceSetLatestDataSet(99999));
  // The cast gives 4294967295, an id that no data set has, and it is refused like the unknown one
  // above.
  EXPECT_FALSE(controller->RemoveOrClearDataSet(static_cast<unsigned>(-1)));
  EXPECT_TRUE(controller->RemoveOrClearDataSet(second));
  // The second set is gone altogether and not just emptied; the first remains.
  EXPECT_EQ(world.GetStoreCollectionForDataset(second), nullptr);
}

TEST(FreezeColumn, TellsTheClient) {
  Client client;
  const auto experiment = client.StartExperiment();
  const auto dataSet = experiment->GetDataWorld().GetLatestStoreCollection();
  const auto controller = experiment->GetController();
  const unsigned columnId = dataSet->GetColumnIdAtPosition(0);
  // Without this, at(0) below might find an update sent during the set-up.
  client.Take();
  for (const bool freeze : {true, false}) {
    EXPECT_TRUE(controller->FreezeColumn(columnId, freeze));
    const pp::VarDictionary column(client.Take("dw:data-column-updated").at(0));
    EXPECT_EQ(column.Get("frozen").AsBool(), freeze);
  }
  EXPECT_FALSE(controller->FreezeColumn(99999, true));
}

TEST(SensorRecords, GoWithTheirColumns) {
  Client client;
  const auto experiment = client.StartExperiment();
  const uint32_t document = experiment->GetId();
  const uint32_t columnId =
      experiment->GetDataWorld().GetLatestStoreCollection()->GetColumnIdAtPosition(0);
  // The info struct keeps just a pointer to this array, so the array has to last until the records
  // are added.
  const double coefficients[] = {0, 1};
  _QorUdmSensorInfo info;
  info.coefficients = coefficients;
  info.coefficient_count = 2;
  info.calibration_equation_type = 1;
  uint32_t kept = 0;
  // The record to keep lies between two whose columns do not exist. A purge that skipped the entry
  // after a removed one, or that always kept the first, would be noticed.
  for (const uint32_t column : {99998u, columnId, 99999u}) {
    info.column_id = column;
    const uint32_t id = qor_udm_sensor_add(document, &info);
    if (column == columnId) kept = id;
  }
  ASSERT_EQ(qor_udm_sensor_count(document), 3u);
  experiment->GetController()->PurgeOrphanedSensorRecords();
  ASSERT_EQ(qor_udm_sensor_count(document), 1u);
  // The same id shows that the record itself survived and was not made anew.
  EXPECT_EQ(qor_udm_sensor_get_nth(document, 0), kept);
}

TEST(TimeColumn, HasTheDigitsThatAnInstrumentNeeds) {
  Client client;
  const auto experiment = client.StartExperiment("{}");
  const auto times = experiment->GetDataWorld().GetLatestStoreCollection()->CreateTimeStore(
      0.5, kQorUdmTimeUnitSeconds, 0);
  // Fetches the group's parameters anew on each call, so it sees the digits as they are after an
  // adjustment.
  const auto digits = [&] { return times->GetGroup()->GetParams()->precision.precision; };
  const int before = digits();
  experiment->GetController()->AdjustTimeColumnForInstrumentation(kQorUdmSessionSubtypeNone);
  EXPECT_EQ(digits(), before);
  experiment->GetController()->AdjustTimeColumnForInstrumentation(kQorUdmSessionSubtypeGC);
  EXPECT_EQ(digits(), 3);
  // Setting the subtype adjusts the column by itself; there is no explicit call before the check.
  experiment->SetSubtype("qz-pol-ki");
  EXPECT_EQ(digits(), 2);
}

TEST(SparkLines, ShowColumnsAndGraphs) {
  Client client;
  const auto experiment = client.StartExperiment("{\"empty\": true}");
  const auto controller = experiment->GetController();
  Plot plot(*experiment);
  // Without a base column, and below without a graph in the document, the answer is an empty
  // object and not an error.
  EXPECT_EQ(Text(controller->CalculateSparkLine(0, plot.trace, 10)), "{}");
  EXPECT_EQ(Text(controller->GetSparkLines(experiment->GetId())), "{}");
  // Two columns are expected, base first and trace second, so index 1 holds the plotted values.
  const auto traceOf = [](const pp::VarDictionary& lines) {
    const pp::VarArray columns(lines.Get("columns"));
    EXPECT_EQ(columns.GetLength(), 2u);
    return Text(pp::VarDictionary(columns.Get(1)).Get("values"));
  };
  EXPECT_EQ(traceOf(controller->CalculateSparkLine(plot.base, plot.trace, 100)), "[10,20,30,40]");

  _QorUdmGraphInfo graph;
  graph.base_column_id = plot.base;
  graph.connect_lines = true;
  const uint32_t graphId = qor_udm_page_graph_add(experiment->GetId(), &graph);
  // The plot ties the same two columns to the graph, so GetSparkLines has to find them through the
  // document and arrive at the same values.
  const _QorUdmPlotInfo trace{plot.base, plot.trace, false};
  ASSERT_TRUE(qor_udm_page_graph_plot_add(experiment->GetId(), graphId, &trace));
  const pp::VarDictionary lines = controller->GetSparkLines(experiment->GetId());
  EXPECT_EQ(traceOf(lines), "[10,20,30,40]");
  // The lines flag follows connect_lines, set above.
  EXPECT_EQ(Text(lines.Get("style")), R"({"lines":true,"points":false})");
}

TEST(LegacyLayout, ShowsWhatTheDocumentShows) {
  Client client;
  const auto experiment = client.StartExperiment("{\"empty\": true}");
  const uint32_t document = experiment->GetId();
  // Joins the names of the flags that are on, with a blank after each. That blank lets a check for
  // "graph_1 " match the whole name and not just the start of a longer one. All eight flags have
  // to be present even when they are off.
  const auto shown = [&] {
    std::string names;
    const pp::VarDictionary flags(experiment->GetController()->ComputeLegacyLayout());
    EXPECT_EQ(flags.Entries().size(), 8u);
    for (const auto& [name, isShown] : flags.Entries())
      if (isShown.AsBool()) names += name + " ";
    return names;
  };
  // With no graph added yet, the first one is shown by default.
  const std::string start = shown();
  EXPECT_THAT(start, testing::StartsWith("graph_1 "));

  const auto addGraph = [&](uint32_t index, bool visible) {
    _QorUdmGraphInfo graph;
    graph.graph_index = index;
    graph.visible = visible;
    qor_udm_page_graph_add(document, &graph);
  };
  // Graph 1 exists but is hidden, so the default no longer holds and graph_2 becomes the first
  // name.
  addGraph(1, false);
  addGraph(2, true);
  addGraph(4, true);
  _QorUdmMeterInfo meter;
  meter.meter_visibility_override = kQorUdmMeterUserVisibilityHidden;
  qor_udm_page_meter_add(document, &meter);
  EXPECT_THAT(shown(), testing::StartsWith("graph_2 "));
  EXPECT_THAT(shown(), testing::Not(testing::HasSubstr("meter")));
  // The hidden meter stays in the document; one shown meter beside it is enough to turn the flag
  // on.
  meter.meter_visibility_override = kQorUdmMeterUserVisibilityShown;
  qor_udm_page_meter_add(document, &meter);
  _QorUdmNotesPageInfo notes;
  notes.text = "n";
  notes.visible = true;
  // The mask names the two fields filled in above.
  notes.mask = kQorUdmNotesText | kQorUdmNotesVisible;
  qor_udm_page_notes_set(document, &notes);
  EXPECT_THAT(shown(), testing::StartsWith("graph_2 meter notes "));
}

}  // namespace
}  // namespace qor
