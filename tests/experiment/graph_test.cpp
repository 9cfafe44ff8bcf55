/*
 * Checks graphs and what hangs on them: settings, traces, auxiliary graphs, and the fits and
 * statistics that an import may leave unshown. UdmGraphInfo takes settings from a dictionary and
 * notes in a mask which were given; Add or Change writes them to the document, and FetchDictionary
 * reads back the graph with its traces and objects. The fixture wraps the way in as Add and the
 * way out as Read.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

#include "src/experiment/UdmGraphInfo.h"
#include "src/experiment/UdmGraphObject.h"
#include "tests/experiment/Laboratory.h"

using testing::HasSubstr;
using testing::Not;

namespace qor {
namespace {

class Graphs : public testing::Test {
 protected:
  unsigned Add(const std::string& settings) {
    return UdmGraphInfo(mPlot.With("{\"experimentId\": $E" + settings + "}")).Add();
  }
  pp::VarDictionary Read(unsigned graph) const {
    return UdmGraphInfo(mExperiment->GetId(), graph).FetchDictionary();
  }

  Laboratory mLaboratory;
  const std::shared_ptr<Experiment> mExperiment = mLaboratory.Factory().NewExperiment();
  Plot mPlot{*mExperiment};
};

TEST_F(Graphs, KeepWhatTheClientSets) {
  const std::string settings = R"(, "type": "bar-chart", "title": "Speed", "visible": true,
      "lines": true, "interpolate": true, "legend": true, "tangent": true, "index": 2,
      "examinePoint": 1.5, "baseScalingMode": "manual_scaling", "xMin": 3, "xMax": 4.5,
      "rightYMax": 9, "rightAxisEnabled": true, "baseColumnId": 101)";
  // The x is a dummy in front of the leading comma of the settings, which is why the loop passes
  // over it.
  const pp::VarDictionary given = Json("{\"x\": 0" + settings + "}");
  const pp::VarDictionary read = Read(Add(settings));
  for (const auto& [key, value] : given.Entries())
    if (key != "x") {
      EXPECT_EQ(Text(read.Get(key)), Text(value)) << key;
    }
  EXPECT_EQ(read.Get("leftScalingMode").AsString(), "automatic_scaling");
}

TEST_F(Graphs, PassOverWhatHasAnotherType) {
  // A value of the wrong type counts as not given: 7.5 is no graph id, and 1 is no boolean. Only
  // "type" fits, so its bit is the whole mask. An unknown word for a scaling mode is an error
  // though, and case matters: "manual_scaling" would do.
  const UdmGraphInfo graph(
      Json(R"({"graphId": 7.5, "visible": 1, "xMin": "0", "type": "line", "title": 3})"));
  EXPECT_EQ(graph.graphId, 0u);
  EXPECT_EQ(graph.info->mask, kQorUdmGraphMaskType);
  EXPECT_EQ(graph.info->graph_type, 0);
  EXPECT_THROW(UdmGraphInfo(pp::Var(3)), std::invalid_argument);
  EXPECT_THROW(UdmGraphInfo(Json(R"({"baseScalingMode": "Manual_Scaling"})")),
               std::invalid_argument);
}

// The limits of one axis are written together. With yMax alone, yMin goes back to 0, while xMin
// and the title belong to other groups and stay. To keep yMin, a caller has to send both.
TEST_F(Graphs, WriteAWholeGroupWhenOneKeyOfItIsThere) {
  const unsigned id = Add(R"(, "yMin": 1, "yMax": 2, "xMin": 3, "title": "kept")");
  UdmGraphInfo change(mPlot.With(R"({"experimentId": $E, "yMax": 5})"));
  EXPECT_FALSE(change.Change());
  change.graphId = id;
  EXPECT_TRUE(change.Change());
  const pp::VarDictionary read = Read(id);
  EXPECT_EQ(read.Get("yMax").AsDouble(), 5);
  EXPECT_EQ(read.Get("yMin").AsDouble(), 0);
  EXPECT_EQ(read.Get("xMin").AsDouble(), 3);
  EXPECT_EQ(read.Get("title").AsString(), "kept");
}

TEST_F(Graphs, ListTracesWhoseColumnsTheModelHas) {
  mPlot.graph = Add("");
  const std::string text = R"({"experimentId": $E, "baseColumnId": $X, "traceColumnId": $Y,
                               "isRightAxisTrace": true})";
  UdmPlotInfo plot(mPlot.With(text));
  EXPECT_FALSE(plot.Add());
  // Without a graph id the trace had nowhere to go and Add failed. The same object works once the
  // id is set.
  plot.graphId = mPlot.graph;
  EXPECT_TRUE(plot.Add());
  EXPECT_EQ(Text(Read(mPlot.graph).Get("traces")), "[" + Text(pp::Var(plot.GetDictionary())) + "]");
  EXPECT_TRUE(plot.FetchNth(0));
  EXPECT_FALSE(plot.FetchNth(1));
  EXPECT_TRUE(plot.Remove());
  EXPECT_EQ(Text(Read(mPlot.graph).Get("traces")), "[]");
  for (const char* bad : {"5", "{}", R"({"baseColumnId": 1, "traceColumnId": 2.5})"})
    EXPECT_THROW(UdmPlotInfo(NaClJSON::ToVar(bad)), std::invalid_argument) << bad;
}

TEST_F(Graphs, ShowAnImportedGraphAsFarAsItsSubsetGoes) {
  mPlot.graph = Add("");
  UdmFunctionInfo(mPlot.With(R"({"experimentId": $E, "graphId": $G, "fitType": "LINEAR",
                                 "baseColumnId": $X, "traceColumnId": $Y, "coeffs": [1, 2]})"))
      .Add();
  UdmStatisticsInfo(mPlot.With(R"({"experimentId": $E, "graphId": $G})")).Add();
  const std::string text = Export(*mExperiment);
  // Imports the text with a subset and collects which of the five keys the graph then offers. A
  // null subset shows all of them, a missing one none, and a subset with contents only what it
  // names. The update message has to come just when there is something to show.
  const auto keys = [&](const std::string& subset) {
    pp::VarDictionary params = Json("{\"path\": \"p\"" + subset + "}");
    params.Set("content", text);
    const auto imported = mLaboratory.Factory().NewImportedExperiment(params);
    std::string found;
    const auto graph = UdmGraphInfo(imported->GetId(), mPlot.graph).FetchDictionary();
    for (const char* key : {"curveFits", "statistics", "fftInfo", "histogramInfo", "auxGraphIds"})
      if (graph.HasKey(key)) found += std::string(key) + " ";
    EXPECT_EQ(mLaboratory.Take("dw:data-graph-updated").empty(), found.empty());
    mLaboratory.Factory().CloseExperiment(imported);
    return found;
  };
  EXPECT_EQ(keys(R"(, "subset": null)"), "curveFits statistics fftInfo histogramInfo auxGraphIds ");
  EXPECT_EQ(keys(R"(, "subset": {"graphs": {"statistics": true}})"), "statistics ");
  EXPECT_EQ(keys(""), "");
}

// For AddAux, graphId names the parent. The newest auxiliary graph becomes the current one, and
// removing it sets the current id to 0, not to the one that is left.
TEST_F(Graphs, TieAuxiliaryGraphsToTheirParent) {
  const unsigned parent = Add("");
  const auto addAux = [&](const char* type) {
    pp::VarDictionary params = mPlot.With(R"({"experimentId": $E})");
    params.Set("graphId", static_cast<int32_t>(parent));
    params.Set("type", type);
    return UdmGraphInfo(pp::Var(params)).AddAux();
  };
  const unsigned fft = addAux("fft");
  const unsigned histogram = addAux("histogram");
  const auto ids = [&] {
    return Text(Read(parent).Get("auxGraphIds")) + Text(Read(parent).Get("currentAuxGraphId"));
  };
  EXPECT_EQ(ids(), "[" + std::to_string(fft) + "," + std::to_string(histogram) + "]" +
                       std::to_string(histogram));

  const QorUdmDocumentId document = mExperiment->GetId();
  // The keys stand in alphabetical order and without spaces, because the result is compared as
  // text.
  const std::string settings =
      R"({"columnBindings":[{"inputBaseId":1,"inputTraceId":2,"outputBaseId":3,"outputTraceId":4}],)"
      R"("rangeMax":2,"rangeMin":1,"removeLinearTrend":true,"restrictRange":false,)"
      R"("windowType":"WINDOW_HANN"})";
  EXPECT_TRUE(UdmGraphInfo(document, fft).ChangeAux(Json(settings)));
  EXPECT_EQ(Text(Read(fft).Get("fftInfo")), settings);
  EXPECT_FALSE(UdmGraphInfo(document, histogram).ChangeAux(Json(settings)));

  EXPECT_TRUE(UdmGraphInfo(document, histogram).RemoveAux());
  EXPECT_EQ(ids(), "[" + std::to_string(fft) + "]0");
  // A parent is needed: with no graph id, or one that the document doesn't have, the result is 0.
  EXPECT_EQ(UdmGraphInfo(document).AddAux(), 0u);
  EXPECT_EQ(UdmGraphInfo(document, 999).AddAux(), 0u);
}

TEST(AuxiliarySettings, ReadUntilTheFirstMistake) {
  const std::string good = R"("binWidth": 1, "binStart": 2, "rangeMin": 3, "rangeMax": 4)";
  const struct {
    std::string text;
    bool isRead;
    unsigned bindings;
  } cases[] = {
      {"{" + good +
           R"(, "columnBindings": [{"inputColumn": 1, "outputBaseId": 2, "outputTraceId": 3}]})",
       true, 1},
      {"{" + good + R"(, "columnBindings": 5})", true, 1},  // stay as they were
      {"{" + good + R"(, "columnBindings": [{"inputColumn": 3.5}]})", false, 1},
      {"{" + good + "}", false, 1},
      {"{" + good + R"(, "columnBindings": []})", true, 0},
      {"[]", false, 0},
  };
  // One info serves all cases, so their order counts. The first leaves one binding, which is still
  // there after the number 5 and after the missing list, until the empty array clears it. A
  // missing list is a failure; one of the wrong type is passed over.
  _QorUdmGraphInfo graph;
  for (const auto& each : cases) {
    EXPECT_EQ(Udm::ConvertDictToHistogramInfo(NaClJSON::ToVar(each.text), graph.histogram),
              each.isRead)
        << each.text;
    EXPECT_EQ(graph.histogram.binding_count, each.bindings) << each.text;
  }
  // The bindings live in the shared info, so they are released once, after the last case.
  qor_udm_graph_info_destroy(&graph);
}

}  // namespace
}  // namespace qor
