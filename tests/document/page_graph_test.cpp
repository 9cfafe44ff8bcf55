/*
 * Checks graphs: their settings, the plots on both axes, and how plots follow the columns they
 * draw. FullGraph makes records with distinct values, which lets a test tell from the text which
 * fields a call has written, and Plots turns the plot array into plain numbers to compare. Several
 * tests read the same graph from the live document and from a reopened copy. The last one changes
 * plots while other threads read and save, which relies on arrays handed out by get_plots staying
 * unchanged.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "document/qor_udm_page.h"
#include "tests/document/PageElements.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Gives each plot as base column, trace column and axis, where 1 is the right axis. The array
// isn't freed here, since it stays with the library.
std::vector<std::vector<uint32_t>> Plots(QorUdmDocumentId document, uint32_t graph) {
  uint32_t count = 0;
  const _QorUdmPlotInfo* plots = nullptr;
  EXPECT_TRUE(qor_udm_page_graph_get_plots(document, graph, &count, &plots));
  std::vector<std::vector<uint32_t>> all;
  for (uint32_t i = 0; i < count; ++i) {
    all.push_back({plots[i].base_column_id, plots[i].trace_column_id, plots[i].right_axis});
  }
  return all;
}

// Every field has a value of its own.
_QorUdmGraphInfo FullGraph(uint32_t seed) {
  // These are static because the record points to them. The next call overwrites them, so a record
  // from an earlier call then sees the new ids. Use a record up before making another.
  static uint32_t associated[3];
  static _QorUdmFFTColumnBinding fft;
  static _QorUdmHistogramColumnBinding histogram[2];
  // Seed 1 gives 141, 142 and 143, and seed 2 gives 241, 242 and 243.
  for (uint32_t i = 0; i < 3; ++i) associated[i] = 41 + i + 100 * seed;
  fft = {seed + 1, 2, 3, 4};
  histogram[0] = {seed + 5, 6, 7};
  histogram[1] = {8, 9, 10};
  // Odd and even seeds give opposite flags, so graphs made with seeds 1 and 2 differ in each flag
  // as well as in the numbers.
  const bool flag = seed % 2 != 0;
  const double n = seed;
  _QorUdmGraphInfo info;
  info.graph_type = flag ? kQorUdmGraphFft : kQorUdmGraphBarChart;
  info.visible = info.connect_lines = info.show_point_protectors = info.draw_rainbow = flag;
  info.interpolate = info.right_y_enabled = flag;
  info.x_min = n + 0.1, info.x_max = n + 0.2, info.y_min = n + 0.3, info.y_max = n + 0.4;
  info.right_y_min = n + 0.5, info.right_y_max = n + 0.6, info.examine_point = n + 0.7;
  info.x_autoscale = seed + 1, info.y_autoscale = seed + 2, info.right_y_autoscale = seed + 3;
  info.base_column_id = seed + 50;
  info.title = flag ? "a < b & c" : "other";
  info.assoc_graph_count = 3;
  info.assoc_graph_ids = associated;
  info.current_assoc_graph_id = seed + 42;
  info.fft = {flag, seed + 3, flag, n + 0.8, n + 0.9, 1, &fft};
  info.histogram = {n + 1.1, n + 1.2, n + 1.3, n + 1.4, 2, histogram};
  info.graph_index = seed + 7;
  return info;
}

}  // namespace

TEST(Graph, ReadsBackWhatWasAdded) {
  const TestDocument document;
  _QorUdmGraphInfo info = FullGraph(1);
  // FullGraph leaves these two alone. They are kept as elements of their own after the graph, as
  // the order checked at the end shows.
  info.show_tangent = info.show_legend = true;
  const uint32_t graph = qor_udm_page_graph_add(document, &info);
  // The text and the copy are taken before the loop adds a second graph, so the lists checked
  // below hold one entry each.
  const std::string text = document.Text();
  const QorUdmDocumentId copy = Reopen(document);

  for (const QorUdmDocumentId id : {QorUdmDocumentId(document), copy}) {
    _QorUdmGraphInfo read;
    ASSERT_TRUE(qor_udm_page_graph_get_info(id, graph, &read));
    EXPECT_TRUE(read.show_tangent && read.show_legend && read.visible && read.interpolate);
    EXPECT_STREQ(read.title, "a < b & c");
    EXPECT_EQ(read.right_y_max, info.right_y_max);
    EXPECT_EQ(read.fft.bindings[0].output_trace_column_id, 4);
    EXPECT_EQ(read.histogram.binding_count, 2);
    EXPECT_EQ(read.histogram.bindings[1].output_trace_column_id, 10);
    // Written again it is the same text, so nothing of it was lost.
    const uint32_t again = qor_udm_page_graph_add(id, &read);
    _QorUdmGraphInfo second;
    ASSERT_TRUE(qor_udm_page_graph_get_info(id, again, &second));
    // The ids have now gone through a record twice: 41 + 2 + 100 is 143.
    EXPECT_EQ(second.assoc_graph_ids[2], 143);
    qor_udm_graph_info_destroy(&second);
    qor_udm_graph_info_destroy(&read);
  }
  qor_udm_document_free(copy);

  // The ids are written with their count in front. The column bindings below have none: the first
  // 2 there is already a column, seed + 1.
  EXPECT_THAT(Elements(text, "GraphAssocGraphIDs"), ElementsAre("3 141 142 143"));
  EXPECT_THAT(Elements(text, "FFTInfoColumnBindings"), ElementsAre("2 2 3 4"));
  const size_t at = text.find("<PageGraphCartesian>");
  EXPECT_LT(at, text.find("<PageHelperPointsTangent>"));
  EXPECT_LT(text.find("<PageHelperPointsTangent>"), text.find("<PageHelperLegend>"));
}

// Sets one bit at a time and compares the names of the elements that changed. The names in each
// row must be in alphabetical order. Bits 256 and 262144 are left to the next test, since they add
// and remove elements.
TEST(Graph, EachMaskBitWritesItsFields) {
  const TestDocument document;
  const _QorUdmGraphInfo first = FullGraph(1);
  // Must come before the second FullGraph call, which overwrites the arrays this record points to.
  const uint32_t graph = qor_udm_page_graph_add(document, &first);
  const struct {
    uint32_t mask;
    const char* elements;
  } cases[] = {
      {1, "GraphPlotBaseColumnID"},
      {2, "GraphPlotXMax GraphPlotXMin"},
      {4, "GraphPlotYMax GraphPlotYMin"},
      {8, "GraphPlotXAutoscale GraphPlotYAutoscale UDMGraphPlotRightYAutoscale"},
      {16, "Visible"},
      {32, "GraphConnectLines"},
      {64, "GraphShowPointProtectors"},
      {128, "GraphDrawRainbow"},
      {512, "GraphTitle"},
      {1024, "GraphInterpolate"},
      {2048, "UDMGraphPlotRightYEnabled"},
      {4096, "UDMGraphPlotRightYMax UDMGraphPlotRightYMin"},
      {8192, "GraphType"},
      {16384, "GraphAssocGraphIDs GraphCurrentAssocGraphId"},
      {32768,
       "FFTInfoColumnBindings FFTInfoRangeMax FFTInfoRangeMin FFTInfoRemoveLinearTrend "
       "FFTInfoRestrictRange FFTInfoWindowType"},
      {65536,
       "HistogramInfoBinStart HistogramInfoBinWidth HistogramInfoColumnBindings "
       "HistogramInfoRangeMax HistogramInfoRangeMin"},
      {131072, "GraphIndex"},
      {524288, "GraphExaminePoint"},
  };
  // Seed 2 differs from seed 1 in each field the table covers. A field with equal values would not
  // show as changed, even if it had been written.
  _QorUdmGraphInfo second = FullGraph(2);
  for (const auto& [mask, elements] : cases) {
    second.mask = mask;
    EXPECT_EQ(
        ChangedBy(document,
                  [&] { EXPECT_TRUE(qor_udm_page_graph_set_info(document, graph, &second)); }),
        elements)
        << mask;
  }

  // A mask of 0 and a title that isn't there are refused.
  second.mask = 0;
  EXPECT_FALSE(qor_udm_page_graph_set_info(document, graph, &second));
  second.title = nullptr;
  // The same bit worked in the table, where a title was given, so it is the null title that is
  // refused.
  second.mask = 512;
  EXPECT_FALSE(qor_udm_page_graph_set_info(document, graph, &second));
}

TEST(Graph, TangentAndLegendComeAndGo) {
  const TestDocument document;
  const _QorUdmGraphInfo plain;
  const uint32_t graph = qor_udm_page_graph_add(document, &plain);
  const struct {
    uint32_t mask;
    const char* element;
  } cases[] = {{256, "GraphShowTangent"}, {262144, "GraphShowLegend"}};
  for (const auto& [mask, element] : cases) {
    _QorUdmGraphInfo info;
    // Both flags are set but the mask picks one, so each round tests a single element.
    info.show_tangent = info.show_legend = true;
    info.mask = mask;
    EXPECT_TRUE(qor_udm_page_graph_set_info(document, graph, &info));
    const uint32_t age = qor_udm_document_age(document);
    // Setting what is already set must not count as a change: the age stays the same and there is
    // still one element, not two.
    EXPECT_TRUE(qor_udm_page_graph_set_info(document, graph, &info));
    EXPECT_EQ(qor_udm_document_age(document), age);
    EXPECT_THAT(Elements(document.Text(), element), ElementsAre("1"));
    info.show_tangent = info.show_legend = false;
    EXPECT_TRUE(qor_udm_page_graph_set_info(document, graph, &info));
    // Switched off means that the element is gone, not that it holds 0.
    EXPECT_THAT(Elements(document.Text(), element), IsEmpty());
  }
}

TEST(Graph, PlotsOfBothAxesFollowTheColumns) {
  const TestDocument document;
  const SomeRun run(document, 4);
  const uint32_t base = run.columns[0];
  const uint32_t one = run.columns[1];
  const uint32_t two = run.columns[2];
  const uint32_t other = run.columns[3];
  const _QorUdmGraphInfo info;
  const uint32_t graph = qor_udm_page_graph_add(document, &info);
  const auto id = [](uint32_t number) { return std::to_string(number); };

  const _QorUdmPlotInfo first{base, one, false};
  // The same columns as the first plot, on the other axis. A plot counts as a duplicate only if
  // the axis matches too, so this one is accepted.
  const _QorUdmPlotInfo right{base, one, true};
  const _QorUdmPlotInfo second{base, two, false};
  const _QorUdmPlotInfo apart{other, two, true};
  EXPECT_TRUE(qor_udm_page_graph_plot_add(document, graph, &first));
  EXPECT_FALSE(qor_udm_page_graph_plot_add(document, graph, &first));
  EXPECT_TRUE(qor_udm_page_graph_plot_add(document, graph, &right));
  EXPECT_TRUE(qor_udm_page_graph_plot_add(document, graph, &second));
  EXPECT_TRUE(qor_udm_page_graph_plot_add(document, graph, &apart));

  std::string text = document.Text();
  // Each axis has a list of its own, in the order of adding, with the number of pairs in front.
  EXPECT_THAT(Elements(text, "GraphPlotTraceIDPairs"),
              ElementsAre("2 " + id(base) + ' ' + id(one) + ' ' + id(base) + ' ' + id(two)));
  EXPECT_THAT(Elements(text, "UDMGraphPlotRightTraceIDPairs"),
              ElementsAre("2 " + id(base) + ' ' + id(one) + ' ' + id(other) + ' ' + id(two)));
  // The closing "<" makes sure that the list ends with the graph, so four plots from one data set
  // name it just once.
  EXPECT_NE(text.find("<BroadcastTo>2 " + id(101) + ' ' + id(graph) + '<'), std::string::npos);

  const QorUdmDocumentId copy = Reopen(document);
  EXPECT_EQ(Plots(copy, graph).size(), 4);
  qor_udm_document_free(copy);

  // What was handed out stays as it was.
  uint32_t count = 0;
  const _QorUdmPlotInfo* before = nullptr;
  ASSERT_TRUE(qor_udm_page_graph_get_plots(document, graph, &count, &before));
  // Three of the four plots use this column as their base and go with it. The plot of the other
  // two columns stays.
  EXPECT_TRUE(qor_udm_datacolumn_remove(document, base));
  EXPECT_THAT(Plots(document, graph), ElementsAre(ElementsAre(other, two, 1)));
  EXPECT_TRUE(qor_udm_page_graph_plot_remove(document, graph, &apart));
  // Removing a plot that is already gone succeeds, as long as the graph exists.
  EXPECT_TRUE(qor_udm_page_graph_plot_remove(document, graph, &apart));
  text = document.Text();
  EXPECT_THAT(Elements(text, "GraphPlotTraceIDPairs"), IsEmpty());
  EXPECT_THAT(Elements(text, "UDMGraphPlotRightTraceIDPairs"), IsEmpty());
  EXPECT_TRUE(qor_udm_page_graph_remove(document, graph));
  ASSERT_EQ(count, 4);
  // The left plots come first, then the right ones, so index 3 is the plot based on the fourth
  // column. Reading it after the column, the plots and the graph are gone shows that the array
  // doesn't depend on them.
  EXPECT_EQ(before[3].base_column_id, other);
  EXPECT_EQ(qor_udm_page_graph_count(document), 0);
  EXPECT_FALSE(qor_udm_page_graph_get_plots(document, graph, &count, &before));
}

TEST(Graph, RefusesPlotsAcrossDataSets) {
  const TestDocument document;
  const SomeRun one(document), two(document);
  const _QorUdmGraphInfo info;
  const uint32_t graph = qor_udm_page_graph_add(document, &info);
  // Both columns exist but belong to different data sets, whereas the next plot names a column
  // that exists nowhere.
  const _QorUdmPlotInfo across{one.columns[0], two.columns[0], false};
  const _QorUdmPlotInfo missing{one.columns[0], 9999, false};
  const LogLines log;
  EXPECT_FALSE(qor_udm_page_graph_plot_add(document, graph, &across));
  EXPECT_FALSE(qor_udm_page_graph_plot_add(document, graph, &missing));
  EXPECT_TRUE(log.Contain("Mismatch between trace datasets"));
  EXPECT_TRUE(log.Contain("Could not find trace column 9999"));
}

// Lists whose length doesn't fit are read as far as they go. Eleven numbers make two bindings of
// four, with three left over. The left plots claim 3 pairs but hold 2. The right ones claim 1, so
// the pair 9 and 10 is ignored.
TEST(Graph, ReadsWhatOldFilesHold) {
  const std::string text =
      "<Document><UDMFileFormat>2</UDMFileFormat><Page><ID>5</ID><PageGraphCartesian>"
      "<GraphType>7</GraphType><ID>6</ID>"
      "<FFTInfoColumnBindings>1 2 3 4 5 6 7 8 9 10 11</FFTInfoColumnBindings>"
      "<GraphPlotTraceIDPairs>3 3 4 5 6</GraphPlotTraceIDPairs>"
      "<UDMGraphPlotRightTraceIDPairs>1 7 8 9 10</UDMGraphPlotRightTraceIDPairs>"
      "</PageGraphCartesian></Page></Document>";
  // Has to exist before the document is opened, because the message about the pairs is expected
  // right after loading.
  const LogLines log;
  const QorUdmDocumentId document =
      qor_udm_document_from_string(nullptr, text.data(), static_cast<uint32_t>(text.size()));
  EXPECT_TRUE(log.Contain("Expected to read 3 pairs, only 2 read."));
  EXPECT_THAT(Plots(document, 6),
              ElementsAre(ElementsAre(3, 4, 0), ElementsAre(5, 6, 0), ElementsAre(7, 8, 1)));
  _QorUdmGraphInfo info;
  ASSERT_TRUE(qor_udm_page_graph_get_info(document, 6, &info));
  // The type 7 in the text reads as 0.
  EXPECT_EQ(info.graph_type, 0);
  EXPECT_EQ(info.fft.binding_count, 2);
  qor_udm_graph_info_destroy(&info);
  qor_udm_document_free(document);
}

// Columns go while others plot them, read the plots and save: for the thread sanitizer above all.
TEST(Graph, IsUsedByManyThreads) {
  const TestDocument document;
  const LogLines log;
  const _QorUdmGraphInfo info;
  const uint32_t graph = qor_udm_page_graph_add(document, &info);
  std::atomic<bool> done{false};
  std::thread reader([&] {
    while (!done) {
      uint32_t count = 0;
      const _QorUdmPlotInfo* plots = nullptr;
      EXPECT_TRUE(qor_udm_page_graph_get_plots(document, graph, &count, &plots));
      // A base column of 0 would mean that the reader saw an array while it was being changed.
      for (uint32_t i = 0; i < count; ++i) EXPECT_NE(plots[i].base_column_id, 0);
    }
  });
  std::thread saver([&] {
    while (!done) EXPECT_FALSE(document.Text().empty());
  });
  for (int round = 0; round < 50; ++round) {
    // A fresh run each round: its first column is the base and the other four are traces. Removing
    // the data set takes all four plots away while the other threads are at work.
    const SomeRun run(document, 5);
    for (int i = 1; i < 5; ++i) {
      const _QorUdmPlotInfo plot{run.columns[0], run.columns[i], false};
      // Checks in this loop must not return early. Leaving the test before the joins would destroy
      // running threads, which ends the program.
      EXPECT_TRUE(qor_udm_page_graph_plot_add(document, graph, &plot));
    }
    EXPECT_TRUE(qor_udm_dataset_remove(document, run.dataset));
  }
  done = true;
  reader.join();
  saver.join();
  // Every round removed its data set, so no plot may be left over from any of them.
  EXPECT_THAT(Plots(document, graph), IsEmpty());
}
