/*
 * Checks the texts that clients read about a document's columns, graphs, meters and data sets, and
 * the calls with which they add a value or start and stop a collection. The fixture holds one
 * experiment and its document id: the tests change the document through the C functions or the
 * Plot helper and read the result back as JSON. Status() parses a new text at each call, so a
 * dictionary taken before a change doesn't show it. The clock is held still, so timestamps can be
 * compared exactly. The last test needs no document and drives the JSON writer alone.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "src/dataworld/datarelay/data.h"
#include "src/dataworld/datarelay/json.h"
#include "src/experiment/UdmGraphInfo.h"
#include "src/experiment/UdmGraphObject.h"
#include "src/experiment/UdmMeterInfo.h"
#include "src/platform/Clock.h"
#include "tests/experiment/Laboratory.h"

namespace qor {
namespace {

// The members are initialised in the order of their declaration: the laboratory makes the
// experiment, and the document id is read from the experiment. Moving one of them up would use
// another before it exists.
class DataRelay : public testing::Test {
 protected:
  DataRelay() : experiment(laboratory.Factory().NewExperiment()), document(experiment->GetId()) {
    // The counter is static and goes up before it is used, so no two tests of this fixture share a
    // session id. The test of the texts rebuilds its expected id from the same counter.
    qor_udm_document_set_session_id(document, std::to_string(++sSessions).c_str());
    Clock::Hold(1000);
  }
  // Without the release, the held time would stay in force for tests that run later in the same
  // process.
  ~DataRelay() override { Clock::Release(); }

  pp::VarDictionary Status() const { return Json(experiment->GetUdm().GetDataSharingStatusJSON()); }
  // Columns, data sets and views are filed under their id as decimal text, hence the to_string.
  pp::VarDictionary Get(const char* part, unsigned id) const {
    const pp::VarDictionary all(Status().Get(part));
    return pp::VarDictionary(all.Get(std::to_string(id)));
  }

  static int sSessions;
  Laboratory laboratory;
  const std::shared_ptr<Experiment> experiment;
  const unsigned document;
};
int DataRelay::sSessions = 0;

TEST_F(DataRelay, WritesTheTextsOfItsClients) {
  const UdmOwnedText info(data_get_info());
  EXPECT_STREQ(info.get(),
               R"({"agent": "n/a", "agentVers": "n/a", "apiVers": "1.0.2", "platform": "Linux"})");
  // The text is compared as a whole, so the order of its keys and the absence of spaces are part
  // of what is checked. A document without graphs or meters has no "views" key at all.
  const std::string status = experiment->GetUdm().GetDataSharingStatusJSON();
  EXPECT_EQ(status,
            "{\"sessionID\":\"" + std::to_string(sSessions) +
                R"(","sessionDesc":"","columns":{},)"
                R"("collection":{"isCollecting":false,"canControl":false},)"
                R"("columnListTimeStamp":0,"requestTimeStamp":0,"viewListTimeStamp":1000})");
}

TEST_F(DataRelay, SharesTheValuesOfAColumn) {
  Plot plot(*experiment);
  const double infinite = std::numeric_limits<double>::infinity();
  // JSON has no NaN or infinity, so both become null. 1e20 is written out in full with six
  // decimals, not with an exponent.
  const unsigned column = plot.AddColumn("a", {1.5, NAN, -infinite, 1e20, 2});
  // A strike doesn't take a value out of the text: all five cells are still listed below.
  qor_udm_datacell_set_struck(document, column, true, 4);
  const auto values = [&] { return experiment->GetUdm().GetDataSharingColumnJSON(column); };
  EXPECT_EQ(values(), R"({"values":[1.500000,null,null,100000000000000000000.000000,2.000000]})");
  // The value is appended behind the five others as the sixth, which is why the column of texts
  // below has six elements.
  EXPECT_TRUE(data_set_col(document, column, 0.125));
  EXPECT_TRUE(values().ends_with(",0.125000]}"));

  // Once the column holds texts, the same call delivers strings. The quotes in cell 0 have to be
  // escaped, otherwise the text couldn't be parsed on the next line.
  ASSERT_TRUE(qor_udm_datacolumn_set_data_type(document, column, kQorUdmDataText));
  qor_udm_datacell_set_string(document, column, 0, "a \"b\"");
  const pp::VarArray texts(Json(values()).Get("values"));
  EXPECT_EQ(texts.GetLength(), 6u);
  EXPECT_EQ(texts.Get(0).AsString(), "a \"b\"");

  // A long column arrives complete, in one text. An id that belongs to no column gives an empty
  // list and no error.
  const unsigned longColumn = plot.AddColumn("b", std::vector<double>(5000, 1));
  const pp::VarDictionary all = Json(experiment->GetUdm().GetDataSharingColumnJSON(longColumn));
  EXPECT_EQ(pp::VarArray(all.Get("values")).GetLength(), 5000u);
  EXPECT_EQ(experiment->GetUdm().GetDataSharingColumnJSON(4711), R"({"values":[]})");
}

TEST_F(DataRelay, ShowsVisibleMetersAndGraphsWithTheirTraces) {
  Plot plot(*experiment);
  // The JSON begun here has no closing brace: the argument must bring it, alone or behind further
  // members.
  const auto addGraph = [&](const char* more) {
    return UdmGraphInfo(plot.With(std::string(R"({"experimentId": $E, "baseColumnId": $X)") + more))
        .Add();
  };
  // The key "views" appears with the first graph, even if that graph is hidden and the object
  // stays empty.
  EXPECT_FALSE(Status().HasKey("views"));
  const unsigned hidden = addGraph("}");
  EXPECT_EQ(Text(Status().Get("views")), "{}");
  // The id is stored in the plot before the fit is added further down, because With() has to fill
  // in $G there.
  plot.graph = addGraph(R"(, "visible": true, "type": "bar-chart", "title": "A", "xMax": 3})");
  UdmPlotInfo trace(document, plot.graph);
  // The same column is added twice, first on the left axis and then on the right, so it must turn
  // up once in each of the two lists. The fit on the same trace adds no entry to either.
  trace.info = {plot.base, plot.trace, false};
  EXPECT_TRUE(trace.Add());
  trace.info.right_axis = true;
  EXPECT_TRUE(trace.Add());
  EXPECT_NE(UdmFunctionInfo(plot.With(R"({"experimentId": $E, "graphId": $G, "baseColumnId": $X,
                                          "traceColumnId": $Y, "fitType": "LINEAR",
                                          "coeffs": [1, 2]})"))
                .Add(),
            0u);

  UdmMeterInfo meter;
  meter.info->column_id = plot.trace;
  // This first meter has no visibility override and isn't listed. With the second, which has one,
  // and the visible graph, two views are expected.
  meter.Add(document);
  meter.info->meter_visibility_override = kQorUdmMeterUserVisibilityShown;
  const unsigned shown = meter.Add(document);

  const pp::VarDictionary views(Status().Get("views"));
  EXPECT_EQ(views.Entries().size(), 2u);
  EXPECT_FALSE(views.HasKey(std::to_string(hidden)));
  const std::string y = "\"" + std::to_string(plot.trace) + "\"";
  EXPECT_EQ(
      Text(views.Get(std::to_string(shown))),
      "{\"colID\":" + y + ",\"id\":\"" + std::to_string(shown) + "\",\"viewType\":\"meter\"}");
  const pp::VarDictionary graph(views.Get(std::to_string(plot.graph)));
  EXPECT_EQ(graph.Get("graphType").AsString(), "bar-chart");
  EXPECT_EQ(graph.Get("title").AsString(), "A");
  // The graph's "xMax" of 3 comes back under the name "baseMax".
  EXPECT_EQ(graph.Get("baseMax").AsDouble(), 3);
  EXPECT_EQ(Text(graph.Get("leftTraceColIDs")), "[" + y + "]");
  EXPECT_EQ(Text(graph.Get("rightTraceColIDs")), "[" + y + "]");
}

TEST_F(DataRelay, DatesWhatHasChanged) {
  Plot plot(*experiment);
  // Gives the stamps of the base column, of the trace column and of the column list, in this
  // order.
  const auto timestamps = [&] {
    const pp::VarDictionary status = Status();
    const pp::VarDictionary columns(status.Get("columns"));
    const auto of = [&](unsigned id) {
      return pp::VarDictionary(columns.Get(std::to_string(id))).Get("valuesTimeStamp").AsInt();
    };
    return std::array{of(plot.base), of(plot.trace), status.Get("columnListTimeStamp").AsInt()};
  };
  using Stamps = std::array<int, 3>;
  EXPECT_EQ(timestamps(), (Stamps{0, 0, 0}));
  // Time that merely passes dates nothing. Stamps are milliseconds since the held start at 1000: a
  // change at 1000.5 gives 500, one at 1002 gives 2000.
  Clock::Hold(1000.5);
  EXPECT_EQ(timestamps(), (Stamps{0, 0, 0}));
  // Within the second in which the column was filled.
  qor_udm_datacell_set_double(document, plot.trace, 0, false, 11);
  EXPECT_EQ(timestamps(), (Stamps{0, 500, 0}));
  Clock::Hold(1002);
  // A new column dates the list of columns but not the values of those that were there before.
  plot.AddColumn("z", {});
  EXPECT_EQ(timestamps(), (Stamps{0, 500, 2000}));

  // A new session sets all stamps back to 0, including the 500 and the 2000 of the former one.
  qor_udm_document_set_session_id(document, "another");
  EXPECT_EQ(timestamps(), (Stamps{0, 0, 0}));
}

TEST_F(DataRelay, DescribesColumnsAndDataSets) {
  Plot plot(*experiment);
  const unsigned column = plot.AddColumn("a \"b\"", {1, 2});
  const pp::VarDictionary description = Get("columns", column);
  EXPECT_EQ(description.Get("name").AsString(), "a \"b\"");
  // Positions count from 0: the base and trace columns of the plot hold 0 and 1.
  EXPECT_EQ(description.Get("position").AsInt(), 2);
  EXPECT_EQ(description.Get("valueCount").AsInt(), 2);
  EXPECT_EQ(description.Get("formatStr").AsString().front(), '%');
  EXPECT_TRUE(description.Get("color").AsString().starts_with("rgba("));
  const pp::VarDictionary dataSet = Get("sets", plot.dataSet->GetId());
  EXPECT_EQ(Text(dataSet.Get("colIDs")), "[\"" + std::to_string(plot.base) + "\",\"" +
                                             std::to_string(plot.trace) + "\",\"" +
                                             std::to_string(column) + "\"]");
}

TEST_F(DataRelay, ControlsTheCollectionWhereItMay) {
  // Without the permission there is no answer at all. With it, the result is 1 if the call changed
  // the state and 0 if it didn't: stopping an idle collection gives 0, starting it 1, starting it
  // again 0.
  EXPECT_EQ(data_start(document), nullptr);
  EXPECT_EQ(data_stop(document), nullptr);
  qor_udm_document_set_can_control(document, true);
  EXPECT_STREQ(data_stop(document), R"({"result":0})");
  EXPECT_STREQ(data_start(document), R"({"result":1})");
  EXPECT_STREQ(data_start(document), R"({"result":0})");
  EXPECT_TRUE(qor_udm_document_get_is_collecting(document));
  EXPECT_STREQ(data_stop(document), R"({"result":1})");
}

TEST(JsonWriter, SeparatesElementsAndKeepsItsText) {
  json_t* const json = json_new();
  json_object_start(json, nullptr);
  // The third argument is inserted as it stands: [1] appears without quotes, so the caller must
  // pass valid JSON.
  json_object_add_object(json, "o", "[1]");
  json_array_start(json, "a");
  json_array_add_int(json, 1);
  json_array_add_bool(json, true);
  json_object_start(json, "");
  json_object_end(json);
  json_array_end(json);
  json_object_add_string(json, "s", std::string(1000, 'x').c_str());
  json_object_end(json);
  // The text is fetched before the writer is freed and compared afterwards, so it must outlive the
  // writer. Its string of 1000 characters makes the writer handle more than a short text.
  const UdmOwnedText text(json_get_string(json));
  json_free(json, false);
  EXPECT_EQ(text.get(), R"({"o":[1],"a":[1,true,{}],"s":")" + std::string(1000, 'x') + "\"}");
}

}  // namespace
}  // namespace qor
