/*
 * Checks curve fits, manual fits, integrals, statistics and peak integrals through the page API,
 * partly by the records read back and partly by the XML text of the document. GraphDocument
 * supplies a run with columns and a graph, and its Fit record is the starting point of the
 * function model tests. CheckFamily runs one script of adding, changing, reading and removing over
 * three kinds of record, reached through a table of function pointers. Fit and peak integral
 * records filled by a get call are destroyed afterwards, and a document opened from text is freed
 * by the test that opened it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "document/qor_udm_page.h"
#include "tests/document/PageElements.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Members are initialised in the order they stand, so the run and its columns exist before the
// graph is added. The object converts to the document id, which is why it can be passed straight
// to the API.
struct GraphDocument : TestDocument {
  SomeRun run{*this};
  uint32_t graph = AddGraph();

  uint32_t AddGraph() const {
    const _QorUdmGraphInfo info;
    return qor_udm_page_graph_add(*this, &info);
  }

  _QorUdmFunctionInfo Fit() const {
    // Static, because the returned record carries bare pointers to this array and they must stay
    // valid after Fit has returned.
    static const double coefficients[] = {0.5, 1, 2};
    _QorUdmFunctionInfo info;
    info.base_column_id = run.columns[0];
    info.trace_column_id = run.columns[1];
    info.range_min = 1.5;
    info.range_max = 2.5;
    info.degree = true;
    info.equation_type = 7;
    info.coefficient_count = 3;
    info.coefficients = coefficients;
    // Both lists share one array, so entry 2 of the uncertainties reads 2 as well.
    info.uncertainties = coefficients;
    info.rmse = 0.25;
    info.info_box = {10, 20, true};
    return info;
  }
};

}  // namespace

TEST(FunctionModel, LivesInAHiddenDataSetAndOnTheGraph) {
  const GraphDocument document;
  const _QorUdmFunctionInfo info = document.Fit();
  const uint32_t first = qor_udm_page_graph_function_model_add(document, document.graph, &info);
  ASSERT_NE(first, 0);
  const uint32_t second = qor_udm_page_graph_function_model_add(document, document.graph, &info);

  std::string text = document.Text();
  const std::string name = "&amp;#38;&amp;#38;^% CurveFitFunctions %^&amp;#38;&amp;#38;";
  // Two models were added but there is one extra name, so both live in the same hidden data set.
  // The name is compared in its escaped form, as it stands in the text.
  EXPECT_THAT(Elements(text, "DataSetName"), testing::UnorderedElementsAre("Run", name));
  EXPECT_THAT(Elements(text, "FunctionCoefficientArray"), ElementsAre("3 0.5 1 2", "3 0.5 1 2"));
  // The flag is true in the record while the element holds 0. Reading it back below gives true
  // again, so the two must be turned round together.
  EXPECT_THAT(Elements(text, "FunctionModelDegree"), ElementsAre("0", "0"));
  const std::string base = std::to_string(info.base_column_id);
  // The leading 2 counts pairs, not numbers. The id of a model takes the place of the trace
  // column, next to the base column it was fitted to.
  EXPECT_THAT(Elements(text, "GraphPlotTraceIDPairs"),
              ElementsAre("2 " + base + ' ' + std::to_string(first) + ' ' + base + ' ' +
                          std::to_string(second)));
  EXPECT_EQ(qor_udm_dataset_count(document), 2);
  // The data sets come last: after the final one there is nothing but the end of the document.
  EXPECT_STREQ(text.substr(text.rfind("</DataSet>")).c_str(), "</DataSet>\n</Document>\n");

  const QorUdmDocumentId copy = Reopen(document);
  for (const QorUdmDocumentId id : {QorUdmDocumentId(document), copy}) {
    EXPECT_EQ(qor_udm_page_graph_function_model_get_nth(id, document.graph, 1), second);
    // Graph 0 means different things to these two calls: get_nth finds nothing there, while the
    // count takes it as all graphs and gives 2.
    EXPECT_EQ(qor_udm_page_graph_function_model_get_nth(id, 0, 0), 0);
    EXPECT_EQ(qor_udm_page_graph_function_model_count(id, 0), 2);
    _QorUdmFunctionInfo read;
    ASSERT_TRUE(qor_udm_page_graph_function_model_get_info(id, first, &read));
    EXPECT_EQ(read.range_max, 2.5);
    EXPECT_EQ(read.equation_type, 7);
    EXPECT_EQ(read.equation, nullptr);
    EXPECT_TRUE(read.degree);
    EXPECT_EQ(read.coefficient_count, 3);
    EXPECT_EQ(read.uncertainties[2], 2);
    EXPECT_EQ(read.info_box.position_y, 20);
    qor_udm_function_info_destroy(&read);

    EXPECT_TRUE(qor_udm_page_graph_function_model_remove(id, first));
    // The hidden data set stays as long as a model is in it. It goes with the second model, which
    // leaves the run alone and a count of 1.
    EXPECT_EQ(qor_udm_dataset_count(id), 2);
    EXPECT_TRUE(qor_udm_page_graph_function_model_remove(id, second));
    EXPECT_EQ(qor_udm_dataset_count(id), 1);
    EXPECT_FALSE(qor_udm_page_graph_function_model_remove(id, second));
  }
  qor_udm_document_free(copy);
  // Taken afresh, since the earlier text still holds the fits. Without models the pair list is
  // gone altogether, not written as a count of 0.
  text = document.Text();
  EXPECT_THAT(Elements(text, "GraphPlotTraceIDPairs"), IsEmpty());
  EXPECT_THAT(Elements(text, "PageHelperDataCurveFit"), IsEmpty());
}

TEST(FunctionModel, StaysAsItWasWhenAChangeIsRefused) {
  const GraphDocument document;
  _QorUdmFunctionInfo info = document.Fit();
  const uint32_t model = qor_udm_page_graph_function_model_add(document, document.graph, &info);
  const std::string before = document.Text();
  // Several fields change at once, so a call that wrote some of them before refusing the record
  // would show up in the comparison of the texts.
  info.equation_type = 32;
  info.range_max = 99;
  info.coefficient_count = 0;
  EXPECT_FALSE(qor_udm_page_graph_function_model_set_info(document, model, &info));
  EXPECT_EQ(document.Text(), before);
}

TEST(FunctionModel, ChangesBetweenCustomAndBuiltIn) {
  const GraphDocument document;
  _QorUdmFunctionInfo info = document.Fit();
  // The equation outweighs the equation_type of 7 that Fit left in the record, and the model is
  // written with type 1000.
  info.equation = "A*x";
  const uint32_t model = qor_udm_page_graph_function_model_add(document, document.graph, &info);
  EXPECT_THAT(Elements(document.Text(), "DataObjectName"), testing::Contains("custom"));
  EXPECT_THAT(Elements(document.Text(), "FunctionModelType"), ElementsAre("1000"));

  info.equation = nullptr;
  info.equation_type = kQorUdmEqCustom;  // a caller who doesn't know the equation
  EXPECT_TRUE(qor_udm_page_graph_function_model_set_info(document, model, &info));
  // A custom type without an equation leaves the stored text alone instead of clearing it.
  EXPECT_THAT(Elements(document.Text(), "FunctionModelString"), ElementsAre("A*x"));
  info.equation_type = 6;
  EXPECT_TRUE(qor_udm_page_graph_function_model_set_info(document, model, &info));
  // Reading the record and writing it back, as a caller does to move the info box, changes nothing.
  _QorUdmFunctionInfo read;
  // If the old equation came back with the record, writing it again would make the model custom
  // once more, as the first add did.
  ASSERT_TRUE(qor_udm_page_graph_function_model_get_info(document, model, &read));
  EXPECT_TRUE(qor_udm_page_graph_function_model_set_info(document, model, &read));
  qor_udm_function_info_destroy(&read);
  EXPECT_THAT(Elements(document.Text(), "FunctionModelType"), ElementsAre("6"));

  // Also in a file that still holds the old equation.
  std::string text = document.Text();
  // The equation is put in by hand next to type 6. On reading, the built-in type must win and the
  // equation stay null.
  text.insert(text.find("<FunctionModelType>"), "<FunctionModelString>A*x</FunctionModelString>");
  const QorUdmDocumentId old =
      qor_udm_document_from_string("old.xmbl", text.data(), static_cast<uint32_t>(text.size()));
  ASSERT_TRUE(qor_udm_page_graph_function_model_get_info(old, model, &read));
  EXPECT_EQ(read.equation_type, 6);
  EXPECT_EQ(read.equation, nullptr);
  qor_udm_function_info_destroy(&read);
  qor_udm_document_free(old);

  // An empty coefficient list is refused as a change, yet the same record is accepted for a new
  // model.
  info.coefficient_count = 0;
  EXPECT_FALSE(qor_udm_page_graph_function_model_set_info(document, model, &info));
  EXPECT_NE(qor_udm_page_graph_function_model_add(document, document.graph, &info), 0);
}

// The first number of a list is what it claims to hold. Here it says 3 and two values follow, so
// the record must report 2, or a caller would read past the end.
TEST(CoefficientList, IsAsLongAsWhatIsThere) {
  const std::string text =
      "<Document><UDMFileFormat>2</UDMFileFormat><Page><ID>5</ID><ManualFit><ID>6</ID>"
      "<FunctionCoefficientArray>3 0.5 1</FunctionCoefficientArray>"
      "<FunctionCoefficientUncertaintyArray>2 1 2</FunctionCoefficientUncertaintyArray>"
      "</ManualFit></Page></Document>";
  const LogLines log;
  const QorUdmDocumentId document =
      qor_udm_document_from_string(nullptr, text.data(), static_cast<uint32_t>(text.size()));
  _QorUdmManualFitInfo fit;
  ASSERT_TRUE(qor_udm_page_manual_fit_get(document, 6, &fit));
  EXPECT_TRUE(log.Contain("Expected to read 3 coeffs, only 2 read."));
  EXPECT_EQ(fit.coefficient_count, 2);
  // The text has no info box, and a position that isn't there reads as -1.
  EXPECT_EQ(fit.info_box.position_x, -1);
  qor_udm_manual_fit_destroy(&fit);
  // Destroying a record twice must do no harm, so the first call has to leave nothing behind to
  // free.
  qor_udm_manual_fit_destroy(&fit);
  qor_udm_document_free(document);
}

// ---- Integrals, statistics and peak integrals behave alike ----

template <class R>
struct Family {
  using Record = R;
  // The six signatures all differ, so functions given in the wrong order don't compile.
  uint32_t (*add)(QorUdmDocumentId, uint32_t, const R*);
  bool (*get)(QorUdmDocumentId, uint32_t, R*);
  bool (*set)(QorUdmDocumentId, uint32_t, const R*);
  bool (*remove)(QorUdmDocumentId, uint32_t);
  uint32_t (*count)(QorUdmDocumentId, uint32_t);
  uint32_t (*nth)(QorUdmDocumentId, uint32_t, uint32_t);
};

// The record is taken by value because the script fills in its columns and range. Those ids
// needn't belong to real columns: 1 and 2 are simply stored and read back.
template <class Record>
void CheckFamily(const Family<Record>& family, Record info) {
  const GraphDocument document;
  info.base_column_id = 1;
  info.trace_column_id = 2;
  info.range_min = 3.5;
  info.range_max = 4.5;
  const uint32_t id = family.add(document, document.graph, &info);
  EXPECT_EQ(family.add(document, 9999, &info), 0);
  const uint32_t other = document.AddGraph();
  EXPECT_EQ(other, id + 2);  // the refused one used an id as well
  const uint32_t second = family.add(document, other, &info);
  // Graph 0 counts over all graphs, here one record on each of the two. An index past the end, as
  // below, gives 0 and no error.
  EXPECT_EQ(family.count(document, 0), 2);
  EXPECT_EQ(family.count(document, document.graph), 1);
  EXPECT_EQ(family.nth(document, other, 0), second);
  EXPECT_EQ(family.nth(document, other, 1), 0);

  info.range_max = 5.5;
  // It is the age of the graph that is watched, not that of the record: a change to a record
  // counts as exactly one change to its graph.
  const uint32_t age = qor_udm_document_object_age(document, document.graph);
  EXPECT_TRUE(family.set(document, id, &info));
  EXPECT_EQ(qor_udm_document_object_age(document, document.graph), age + 1);
  Record read;
  ASSERT_TRUE(family.get(document, id, &read));
  EXPECT_EQ(read.base_column_id, 1);
  EXPECT_EQ(read.trace_column_id, 2);
  EXPECT_EQ(read.range_min, 3.5);
  EXPECT_EQ(read.range_max, 5.5);
  // The branch must be chosen at compile time, because the peak integral record has other fields
  // than the two kinds with an info box.
  if constexpr (std::is_same_v<Record, _QorUdmGCIntegralInfo>) {
    EXPECT_STREQ(read.compound_name, "ethanol");
    EXPECT_EQ(read.peak_number, -1);
    EXPECT_EQ(read.baseline_slope, 0.125);
    qor_udm_gc_integral_info_destroy(&read);
  } else {
    EXPECT_EQ(read.info_box.position_x, 7);
  }
  EXPECT_TRUE(family.remove(document, id));
  EXPECT_FALSE(family.remove(document, id));
  EXPECT_FALSE(family.get(document, id, &read));
}

TEST(GraphHelpers, AreKeptForTheirGraph) {
  // The record type is spelled out because it can't be deduced from braced lists. The four leading
  // zeros are overwritten by CheckFamily.
  CheckFamily<_QorUdmIntegralInfo>(
      {qor_udm_page_graph_integral_add, qor_udm_page_graph_integral_get_info,
       qor_udm_page_graph_integral_set_info, qor_udm_page_graph_integral_remove,
       qor_udm_page_graph_integral_count, qor_udm_page_graph_integral_get_nth},
      {0, 0, 0, 0, {7, 8, false}});
  CheckFamily<_QorUdmStatisticsInfo>(
      {qor_udm_page_graph_statistics_add, qor_udm_page_graph_statistics_get_info,
       qor_udm_page_graph_statistics_set_info, qor_udm_page_graph_statistics_remove,
       qor_udm_page_graph_statistics_count, qor_udm_page_graph_statistics_get_nth},
      {0, 0, 0, 0, {7, 8, false}});
  CheckFamily<_QorUdmGCIntegralInfo>(
      {qor_udm_page_graph_gc_integral_add, qor_udm_page_graph_gc_integral_get_info,
       qor_udm_page_graph_gc_integral_set_info, qor_udm_page_graph_gc_integral_remove,
       qor_udm_page_graph_gc_integral_count, qor_udm_page_graph_gc_integral_get_nth},
      {0, 0, 0, 0, "ethanol", -1, 11, 12, 0.5, 0.125});
}
