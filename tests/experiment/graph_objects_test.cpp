/*
 * Checks the objects that lie on a graph: curve fits, integrals, statistics and peak integrals.
 * Their classes work alike: they are built from a dictionary or from ids, Add stores them in the
 * document and returns the id, and the Fetch methods read them back. The fixture gives each test a
 * new experiment with one graph, and Plot::With puts the ids in place of marks such as $E and $G.
 */
#include "src/experiment/UdmGraphObject.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

#include "src/experiment/UdmGraphInfo.h"
#include "tests/experiment/Laboratory.h"

using testing::HasSubstr;
using testing::Not;

namespace qor {
namespace {

// The members are built in the order they stand, the experiment from the laboratory and the plot
// from the experiment. Only then can the constructor's body add the graph that $G stands for.
class GraphObjects : public testing::Test {
 protected:
  GraphObjects() { mPlot.graph = UdmGraphInfo(mPlot.With(R"({"experimentId": $E})")).Add(); }

  const Laboratory mLaboratory;
  const std::shared_ptr<Experiment> mExperiment = mLaboratory.Factory().NewExperiment();
  Plot mPlot{*mExperiment};
};

TEST_F(GraphObjects, ReadBackAsTheyWereStored) {
  const std::string place = R"({"experimentId": $E, "graphId": $G, "baseColumnId": $X,
                                "traceColumnId": $Y, "xMin": 1, "xMax": 2.5)";
  const std::string box = R"(, "infoBox": {"x": 3, "y": 4.5, "isCollapsed": true})";
  // The object comes as a temporary, so Object is the bare type, which the lambda needs to call
  // Count and to build a second reader. Before Add there is no id, and GetDictionary throws.
  // Remove clears the id of the reader only; the first object keeps its stale one and finds
  // nothing more to remove or fetch with it.
  const auto check = [&]<class Object>(Object&& object, std::string expected) {
    SCOPED_TRACE(expected);
    EXPECT_THROW(object.GetDictionary(), std::invalid_argument);
    object.id = object.Add();
    ASSERT_NE(object.id, 0u);
    EXPECT_EQ(Object::Count(mExperiment->GetId(), mPlot.graph), 1u);
    Object read(mExperiment->GetId(), mPlot.graph, 0);
    EXPECT_TRUE(read.FetchNth(0));
    EXPECT_FALSE(Object(mExperiment->GetId(), mPlot.graph, 0).FetchNth(1));
    expected.replace(expected.find("$I"), 2, std::to_string(object.id));
    EXPECT_EQ(Text(pp::Var(read.GetDictionary())), Text(pp::Var(mPlot.With(expected))));
    EXPECT_TRUE(read.Remove());
    EXPECT_EQ(read.id, 0u);
    EXPECT_FALSE(object.Remove());
    EXPECT_EQ(object.FetchDictionary().GetKeys().GetLength(), 0u);
  };
  const std::string columns = R"("baseColumnId": $X, "traceColumnId": $Y)";
  // What goes in as xMin and xMax comes out as "min" and "max" in a range of its own. Peak
  // integrals keep the longer names inside theirs.
  const std::string range = R"(, "range": {"min": 1.0, "max": 2.5})";
  // The coefficient "x" is no number and is stored as 0, so the others keep their places. There
  // are as many uncertainties as coefficients.
  check(UdmFunctionInfo(mPlot.With(place + box + R"(, "fitType": "LINEAR", "rmse": 0.5,
            "correlation": 1, "showUncertainty": true, "coeffs": [1, 2.5, "x"]})")),
        "{" + columns + range + box + R"(, "fitId": $I, "fitType": "LINEAR", "rmse": 0.5,
            "correlation": 1, "showUncertainty": true, "coeffs": [1, 2.5, 0],
            "uncertanties": [0, 0, 0]})");
  check(UdmIntegralInfo(mPlot.With(place + box + "}")),
        "{" + columns + range + box + R"(, "integralId": $I})");
  check(UdmStatisticsInfo(mPlot.With(place + box + "}")),
        "{" + columns + range + box + R"(, "statisticId": $I})");
  check(UdmGCIntegralInfo(mPlot.With(place + R"(, "name": "ethanol", "peakNumber": 2,
            "leftmostId": 5, "rightmostId": 6, "baselineIntercept": 7, "baselineSlope": 8.5})")),
        "{" + columns + R"(, "graphId": $G, "integralId": $I, "range": {"xMin": 1, "xMax": 2.5},
            "peakName": "ethanol", "peakNumber": 2, "leftmostId": 5, "rightmostId": 6,
            "baselineIntercept": 7, "baselineSlope": 8.5})");
}

// Names are compared with their case, so "linear" is stored as "CUSTOM". "Decay" keeps its name
// because the document was given a custom curve called that beforehand.
TEST_F(GraphObjects, NameFitsAsTheClientDoes) {
  qor_udm_add_custom_curve_fit(mExperiment->GetId(), "Decay", "A*exp(-x)");
  const struct {
    const char* given;
    const char* stored;
  } cases[] = {
      {"COSINE_SQUARED", "COSINE_SQUARED"},
      {"linear", "CUSTOM"},
      {"Decay", "Decay"},
      {"INVERSE_SQUARED", "INVERSE_SQUARED"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.given);
    pp::VarDictionary params = mPlot.With(
        R"({"experimentId": $E, "graphId": $G, "baseColumnId": $X, "traceColumnId": $Y,
            "coeffs": [3]})");
    params.Set("fitType", each.given);
    UdmFunctionInfo fit{pp::Var(params)};
    fit.id = fit.Add();
    const pp::VarDictionary dictionary = fit.FetchDictionary();
    EXPECT_EQ(dictionary.Get("fitType").AsString(), each.stored);
    EXPECT_EQ(pp::VarArray(dictionary.Get("coeffs")).GetLength(), 1u);
  }
}

// INVERSE_SQUARED can be read with one coefficient, as the test above shows, but with two
// FetchDictionary throws. The graph that lists its fits has to skip such a fit and stay readable.
// Fetch alone still gets the raw info.
TEST_F(GraphObjects, LeaveOutAFitThatTheClientDoesNotKnow) {
  UdmFunctionInfo fit(mPlot.With(
      R"({"experimentId": $E, "graphId": $G, "baseColumnId": $X, "traceColumnId": $Y,
          "fitType": "INVERSE_SQUARED", "coeffs": [1, 3]})"));
  fit.id = fit.Add();
  EXPECT_THROW(fit.FetchDictionary(), std::domain_error);
  const pp::VarDictionary graph = UdmGraphInfo(mExperiment->GetId(), mPlot.graph).FetchDictionary();
  EXPECT_EQ(Text(graph.Get("curveFits")), "[]");
  // Its box can be moved all the same.
  EXPECT_TRUE(Udm::SetInfoboxInfo(mExperiment->GetId(), fit.id, Json(R"({"infoBox": {"x": 8}})")));
  EXPECT_TRUE(fit.Fetch());
  EXPECT_EQ(fit.info->info_box.position_x, 8);
}

TEST_F(GraphObjects, KeepTheNameOfAPeakThatAChangeDoesNotGive) {
  UdmGCIntegralInfo peak(
      mPlot.With(R"({"experimentId": $E, "graphId": $G, "name": "ethanol", "peakNumber": 1})"));
  const unsigned id = peak.Add();
  UdmGCIntegralInfo change(mPlot.With(R"({"experimentId": $E, "graphId": $G, "peakNumber": 2})"));
  // The id points the change at the stored peak. The change holds no name, so "ethanol" has to
  // come from the document.
  change.id = id;
  EXPECT_TRUE(change.Change());
  const pp::VarDictionary stored = change.FetchDictionary();
  EXPECT_EQ(stored.Get("peakName").AsString(), "ethanol");
  EXPECT_EQ(stored.Get("peakNumber").AsInt(), 2);
}

TEST_F(GraphObjects, MoveTheInfoBoxOfAnyKind) {
  const QorUdmDocumentId document = mExperiment->GetId();
  const pp::VarDictionary place = mPlot.With(R"({"experimentId": $E, "graphId": $G})");
  _QorUdmManualFitInfo manual;
  const double coefficient = 1;
  manual.coefficient_count = 1;
  manual.coefficients = &coefficient;
  const unsigned manualFit = qor_udm_page_manual_fit_add(document, &manual);
  const unsigned statistics = UdmStatisticsInfo(pp::Var(place)).Add();
  const unsigned peak = UdmGCIntegralInfo(pp::Var(place)).Add();

  // A 1 is no boolean, so "isCollapsed" stays false without failing the whole call, and x, which
  // isn't given, stays 0.
  const pp::VarDictionary params = Json(R"({"infoBox": {"y": 7, "isCollapsed": 1}})");
  EXPECT_TRUE(Udm::SetInfoboxInfo(document, statistics, params));
  UdmStatisticsInfo moved(document, 0, statistics);
  EXPECT_EQ(Text(moved.FetchDictionary().Get("infoBox")), R"({"isCollapsed":false,"x":0,"y":7})");
  EXPECT_TRUE(Udm::SetInfoboxInfo(document, manualFit, params));
  EXPECT_TRUE(qor_udm_page_manual_fit_get(document, manualFit, &manual));
  EXPECT_EQ(manual.info_box.position_y, 7);
  qor_udm_manual_fit_destroy(&manual);
  // For a peak integral the call fails, unlike for statistics and manual fits.
  EXPECT_FALSE(Udm::SetInfoboxInfo(document, peak, params));
}

}  // namespace
}  // namespace qor
