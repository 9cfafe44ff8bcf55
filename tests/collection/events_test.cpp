/*
 * Checks the "dw:data-" messages that tell the client about data sets, columns, graphs and movies.
 * A test changes the data world or calls one of the controller's On... handlers directly, then
 * takes the messages and compares single keys or the whole JSON text. Since taking removes them,
 * calls whose result is ignored are there to clear the way for the next check. Order and number
 * matter as well: a set is announced before its columns, and cached updates are merged.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/sensors/CalcColumnInfo.h"
#include "tests/collection/Client.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

namespace qor {
namespace {

// Those that tell of data sets and columns: a name without its "dw:data-" and the id.
std::vector<std::string> Structure(Client& client) {
  // The prefix has 8 characters, so "dw:data-set-added" for "second" becomes "set-added second".
  // Sending order is kept, which lets tests check that the columns come between a set's "added"
  // and its "ready".
  std::vector<std::string> names;
  for (const auto& [method, params] : client.Take())
    for (const char* about : {"dw:data-set-", "dw:data-column-"})
      if (method.starts_with(about) && params.is_dictionary())
        names.push_back(method.substr(8) + " " + pp::VarDictionary(params).Get("name").AsString());
  return names;
}

TEST(DataSetEvents, TellOfANewDataSetAndItsColumns) {
  Client client;
  const auto experiment = client.StartExperiment();
  // This also uses up the messages of the set-up, so the next check sees just those of the second
  // set.
  EXPECT_THAT(Structure(client), testing::Contains("column-added X"));
  const auto controller = experiment->GetController();
  const unsigned second =
      controller->CreateNewDataSet(Json(R"({"foreignId": 7, "name": "second"})"));
  // The new set gets the columns of the one before it, and is reported ready once they have been
  // announced.
  EXPECT_THAT(Structure(client), ElementsAre("set-added second", "column-added X", "column-added Y",
                                             "set-ready second"));
  EXPECT_EQ(controller->GetStoreCollection()->GetId(), second);

  // Structure has already taken the first message, so the handler is called again to have the full
  // text to compare.
  controller->OnDataSetAdded(second);
  EXPECT_EQ(Text(client.Take("dw:data-set-added").at(0)),
            R"({"experimentId":)" + std::to_string(experiment->GetId()) +
                R"(,"foreignId":7,"id":)" + std::to_string(second) +
                R"(,"name":"second","type":"regular"})");
}

TEST(DataSetEvents, AfterAnImportNewDataSetsHaveItsColumns) {
  Client client;
  const auto experiment = client.Import("t,y\n0.0,1.5\n0.1,1.6\n", R"(, "format": "csv")");
  // Called to discard the import's own messages.
  Structure(client);
  // The names t and y come from the imported file; a set started by hand would have X and Y.
  experiment->GetController()->CreateNewDataSet(Json(R"({"name": "n"})"));
  EXPECT_THAT(Structure(client),
              ElementsAre("set-added n", "column-added t", "column-added y", "set-ready n"));
}

TEST(ColumnEvents, DescribeTheColumn) {
  Client client;
  const auto experiment = client.StartExperiment();
  const auto controller = experiment->GetController();
  const auto dataSet = experiment->GetDataWorld().GetLatestStoreCollection();
  const uint32_t columnId = dataSet->GetColumnIdAtPosition(1);
  const auto store = dataSet->GetDataStore(columnId);
  // The column has existed since the set-up; calling the handler merely has it described again,
  // with its current properties. Earlier messages are dropped first, so at(0) is this description.
  const auto describe = [&] {
    client.Take();
    controller->OnColumnAdded(columnId, 0, false);
    return pp::VarDictionary(client.Take("dw:data-column-added").at(0));
  };

  // The number is the count of digits. The first flag selects significant figures, giving "%.2g"
  // for 2, and the second adds scientific notation, giving "%.4E" for 4. With neither, the digits
  // are decimals, as in "%.3f".
  const struct {
    Precision precision;
    const char* format;
  } formats[] = {{{3, false, false, false}, "%.3f"},
                 {{2, true, false, false}, "%.2g"},
                 {{4, true, true, false}, "%.4E"}};
  for (const auto& each : formats) {
    store->GetGroup()->SetPrecision(each.precision, false, false);
    EXPECT_EQ(describe().Get("formatStr").AsString(), each.format);
  }
  pp::VarDictionary column = describe();
  EXPECT_EQ(column.Get("position").AsInt(), 1);
  // What does not apply to a plain column is left out of the message, so the client has to test
  // for a key before using it.
  for (const char* key : {"siblingId", "foreignId", "direction", "wavelength", "sensorId",
                          "calcEquation", "meterId", "precision", "automaticPrecision"})
    EXPECT_FALSE(column.HasKey(key)) << key;

  // An import also says how precise its columns are.
  controller->PrepareForImportingExperiment(Json(R"({"format": "csv"})"));
  column = describe();
  // The values are those of the last format in the loop above, which the group still has.
  EXPECT_EQ(Text(column.Get("precision")),
            R"({"automatic":false,"precision":4,"useSciNotation":true,"useSigFigs":true})");
  // This message carries the automatic flag twice, beside the precision and inside it, and both
  // are expected to be true.
  controller->OnGroupPropertiesChanged(store->GetGroup());
  const pp::VarDictionary group(client.Take("dw:data-group-properties-changed").at(0));
  EXPECT_TRUE(group.Get("automaticPrecision").AsBool());
  EXPECT_TRUE(pp::VarDictionary(group.Get("precision")).Get("automatic").AsBool());
}

TEST(ColumnEvents, NameTheEquationOfACalculatedColumn) {
  Client client;
  const auto experiment = client.StartExperiment();
  const auto dataSet = experiment->GetDataWorld().GetLatestStoreCollection();
  DataGroupParams params = DefaultDataGroupParams(kQorUdmSessionManualEntry, StoreType::kCalc);
  params.name = "shifted";
  // The equation is stored as a type looked up by its name, and the message has to turn it back
  // into the same name.
  params.calcEquation = GetEqTypeFromFunctionName("XaddA", true);
  // The column depends on the group of the second column, Y, and not on a single column id.
  params.calcDependentGroups = {
      dataSet->GetDataStore(dataSet->GetColumnIdAtPosition(1))->GetGroupId()};
  params.calcCoefficients = {2};
  client.Take();
  // The id is 0 if the group could not be made, and then there would be no message to read.
  ASSERT_NE(experiment->GetDataWorld().CreateCalcColumnGroup(params, 0), 0u);
  const pp::VarDictionary column(client.Take("dw:data-column-added").at(0));
  EXPECT_EQ(column.Get("type").AsString(), "calc");
  EXPECT_EQ(column.Get("calcEquation").AsString(), "XaddA");
  EXPECT_EQ(Text(column.Get("calcCoefficients")), "[2]");
  EXPECT_EQ(pp::VarArray(column.Get("calcDependentGroups")).GetLength(), 1u);
}

TEST(ColumnEvents, AreSentOnceAfterManyChanges) {
  Client client;
  const auto experiment = client.StartExperiment();
  const auto controller = experiment->GetController();
  const auto dataSet = experiment->GetDataWorld().GetLatestStoreCollection();
  const uint32_t x = dataSet->GetColumnIdAtPosition(0), y = dataSet->GetColumnIdAtPosition(1);
  client.Take();
  controller->EnableUpdateCaching();
  // Enabling twice does not nest: the single FlushUpdateCaches below ends the caching.
  controller->EnableUpdateCaching();
  // Flushing rows must not let the held column updates out early.
  controller->FlushDirtyRows();  // as a recalculation does meanwhile
  // Four updates concern two columns, so two messages are left after merging.
  for (const uint32_t id : {y, x, y, y}) controller->OnColumnUpdated(id);
  EXPECT_THAT(client.Take("dw:data-column-updated"), IsEmpty());
  controller->FlushUpdateCaches();
  EXPECT_THAT(client.Take("dw:data-column-updated"), SizeIs(2));
  // Caching is over after the flush, so this update goes out at once.
  controller->OnColumnUpdated(x);
  EXPECT_THAT(client.Take("dw:data-column-updated"), SizeIs(1));
}

TEST(ColumnEvents, ShowLiveValues) {
  Client client;
  const auto experiment = client.StartExperiment();
  const auto dataSet = experiment->GetDataWorld().GetLatestStoreCollection();
  const auto store = dataSet->GetDataStore(dataSet->GetColumnIdAtPosition(1));
  experiment->GetController()->OnLiveReadoutChanged(store);
  // The store has had no live value so far, and in that case nothing is sent.
  EXPECT_THAT(client.Take("dw:data-column-live-readout-changed"), IsEmpty());
  store->SetLatest(2.5);
  experiment->GetController()->OnLiveReadoutChanged(store);
  EXPECT_THAT(Text(client.Take("dw:data-column-live-readout-changed").at(0)),
              HasSubstr(R"("valid":true,"value":2.5)"));
}

TEST(GraphEvents, NumberGraphsThatHaveNoIndex) {
  Client client;
  const auto experiment = client.StartExperiment();
  const uint32_t document = experiment->GetId();
  uint32_t ids[3];
  for (uint32_t& id : ids) {
    _QorUdmGraphInfo graph;
    // The second graph asks for index 5, while the first and third have 0, which means no index.
    graph.graph_index = &id == &ids[1] ? 5 : 0;
    id = qor_udm_page_graph_add(document, &graph);
  }
  // A graph without an index is numbered by its position plus one, so positions 0 and 2 give 1 and
  // 3, while the 5 is kept. The second round shows that the numbers stay the same when the graphs
  // are reported again.
  for (int round = 0; round < 2; ++round) {
    for (unsigned n = 0; n < 3; ++n) experiment->GetController()->OnGraphUpdated(ids[n], n);
    std::vector<int> indexes;
    for (const pp::Var& graph : client.Take("dw:data-graph-updated"))
      indexes.push_back(pp::VarDictionary(graph).Get("index").AsInt());
    EXPECT_THAT(indexes, ElementsAre(1, 5, 3));
  }
}

TEST(VideoEvents, DescribeTheMovie) {
  Client client;
  const auto experiment = client.StartExperiment();
  _QorUdmMovieInfo movie;
  movie.polar_coordinates = true;
  movie.frame_advance_multiplier = 3;
  movie.vectors.position_color = movie.vectors.velocity_color = movie.vectors.acceleration_color =
      "red";
  const uint32_t id = qor_udm_page_movie_add(experiment->GetId(), &movie);
  // The trace ids become string keys in "objectTraces", and the expected text has 12 before 3.
  for (const uint32_t trace : {12u, 3u}) {
    _QorUdmMovieObjectTraceInfo object;
    object.name = "ball";
    object.mass = 2;
    object.mass_units = "g";
    qor_udm_page_movie_object_trace_add(experiment->GetId(), id, trace, &object);
  }
  experiment->GetController()->OnVideoUpdated(id, 0);
  // No movie has this id, so the call sends nothing and one message remains.
  experiment->GetController()->OnVideoUpdated(id + 1000, 0);
  const auto videos = client.Take("dw:data-video-updated");
  ASSERT_THAT(videos, SizeIs(1));
  const pp::VarDictionary video(videos[0]);
  EXPECT_EQ(video.Get("frameAdavnceMultiplier").AsInt(), 3);
  EXPECT_EQ(video.Get("coordinateMode").AsString(), "polar");
  // No archive was given, so the key is absent and not an empty string.
  EXPECT_FALSE(video.HasKey("archivePath"));
  // The centre of mass is described even while it is disabled, with 0 for a column that it does
  // not have.
  EXPECT_THAT(Text(video.Get("centerOfMass")), HasSubstr(R"({"enabled":false,"xAccColumnId":0,)"));
  EXPECT_EQ(Text(video.Get("objectTraces")),
            R"({"12":{"id":12,"mass":2,"name":"ball","units":"g"},)"
            R"("3":{"id":3,"mass":2,"name":"ball","units":"g"}})");
}

}  // namespace
}  // namespace qor
