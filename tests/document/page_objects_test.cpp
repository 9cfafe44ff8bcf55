/*
 * Drives the page objects of a document through their C functions: meters, the table, annotations,
 * manual fits, measurement tools, movies and the layout. A typical test fills an info struct, adds
 * an object and then changes it through the struct's mask, whose bits choose the fields to be
 * written. The result shows in the struct that a get call fills or in the document's text, where
 * ChangedBy names the elements that an action altered. Strings and arrays that a get call hands
 * out belong to the caller, who releases them with the matching destroy function or std::free.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "document/qor_udm_page.h"
#include "tests/document/PageElements.h"

using testing::ElementsAre;
using testing::IsEmpty;

// ---- Meters and the table ----

namespace {

// Derives the fields from the seed, so that the structs of two seeds differ wherever a mask bit
// can write. The name and the two visibilities depend just on whether the seed is odd: seeds 1 and
// 2 differ in them, 1 and 3 would not. Use neighbouring seeds where a change has to show.
_QorUdmMeterInfo FullMeter(uint32_t seed) {
  _QorUdmMeterInfo info;
  info.column_id = seed, info.sensor_id = seed, info.match_auto_id = seed;
  info.match_name = seed % 2 ? "odd" : "even";
  info.size = seed, info.index = seed, info.math_constant_id = seed;
  info.meter_visibility = info.bar_visibility = seed % 2 != 0;
  info.meter_visibility_override = info.bar_visibility_override = seed;
  return info;
}

// A mask and the names of the elements that it should alter. The names are in alphabetical order
// with one space between them, because the comparison is made on the string as a whole.
struct MaskCase {
  uint32_t mask;
  const char* elements;
};

}  // namespace

TEST(Meter, EachMaskBitWritesItsFields) {
  const TestDocument document;
  const _QorUdmMeterInfo first = FullMeter(1);
  const uint32_t meter = qor_udm_page_meter_add(document, &first);
  _QorUdmMeterInfo info = FullMeter(2);
  // The meter starts with the values of seed 1, and each round writes one bit's share of seed 2.
  // The rounds build on one another: what an earlier round has written no longer differs, so a
  // later one that wrote it again would go unnoticed.
  for (const MaskCase& one : {MaskCase{1, "MeterColumnID"},
                              {2, "SensorID"},
                              {4, ""},
                              {8, "Size"},
                              {16, "MatchAutoID MatchName"},
                              {32, "Index"},
                              {64, "MathConstantId"},
                              {128, "MeterVisibility MeterVisibilityOverride"},
                              {256, "BarVisibility BarVisibilityOverride"}}) {
    info.mask = one.mask;
    EXPECT_EQ(ChangedBy(document,
                        [&] { EXPECT_TRUE(qor_udm_page_meter_set_info(document, meter, &info)); }),
              one.elements);
  }
  // All fields; a name that isn't given stays.
  info = FullMeter(3);
  info.match_name = nullptr;
  EXPECT_TRUE(qor_udm_page_meter_set_info(document, meter, &info));
  _QorUdmMeterInfo read;
  ASSERT_TRUE(qor_udm_page_meter_get_info(document, meter, &read));
  // The loop has written "even" from seed 2, and seed 3 would have made it "odd". Finding "even"
  // beside a constant of 3 shows that the null pointer spared the name while the other fields were
  // written.
  EXPECT_STREQ(read.match_name, "even");
  EXPECT_EQ(read.math_constant_id, 3);
  EXPECT_TRUE(read.bar_visibility);
  qor_udm_meter_info_destroy(&read);
}

TEST(Meter, BelongsToAColumn) {
  const TestDocument document;
  const SomeRun run(document);
  _QorUdmMeterInfo info;
  info.column_id = run.columns[1];
  // Taken before the first meter is added. The comparison below therefore covers two additions and
  // a removal, none of which may count as a change of the document's age.
  const uint32_t age = qor_udm_document_age(document);
  const uint32_t meter = qor_udm_page_meter_add(document, &info);
  const LogLines log;
  // A second meter for the same column is logged but not refused: it gets stored and the count
  // rises to 2. Looking up the column still yields the first meter, and a column without one
  // yields 0.
  const uint32_t second = qor_udm_page_meter_add(document, &info);
  EXPECT_TRUE(log.Contain("already exists"));
  EXPECT_EQ(qor_udm_page_meter_count(document), 2);
  EXPECT_EQ(qor_udm_page_meter_for_column(document, run.columns[1]), meter);
  EXPECT_EQ(qor_udm_page_meter_for_column(document, run.columns[0]), 0);

  EXPECT_TRUE(qor_udm_page_meter_remove(document, meter));
  // The id is spent after the first removal, so this call reports failure. The second meter then
  // moves up to position 0.
  EXPECT_FALSE(qor_udm_page_meter_remove(document, meter));
  EXPECT_EQ(qor_udm_document_age(document), age);
  EXPECT_EQ(qor_udm_page_meter_get_nth(document, 0), second);

  _QorUdmDatacolumnInfo column;
  // This bit selects the live readout setting of the column, not a field of the meter. With the
  // first meter removed, the second one belongs to the column, and the setting must reach it as
  // its bar visibility.
  column.mask = 64;
  column.show_live_readout = true;
  ASSERT_TRUE(qor_udm_datacolumn_set_info(document, run.columns[1], &column));
  ASSERT_TRUE(qor_udm_page_meter_get_info(document, second, &info));
  EXPECT_TRUE(info.bar_visibility);
}

TEST(Table, IsAddressedWithZero) {
  const TestDocument document;
  // An arbitrary start value: a call that fails because there is no table column yet must leave it
  // as it is.
  uint32_t count = 7;
  _QorUdmTablecolumnInfo* columns = nullptr;
  EXPECT_FALSE(qor_udm_page_table_get_columns(document, &count, &columns));
  EXPECT_EQ(count, 7);
  // The later run comes first in the table, while the columns within a run keep their order. With
  // two columns in the first run and one in the second, index 0 is the second run's column and
  // index 2 the last column of the first run. The width of 0.9 is what a column has when nobody
  // has set one.
  const SomeRun one(document, 2), two(document, 1);
  ASSERT_TRUE(qor_udm_page_table_get_columns(document, &count, &columns));
  ASSERT_EQ(count, 3);
  EXPECT_EQ(columns[0].column_id, two.columns[0]);
  EXPECT_EQ(columns[2].column_id, one.columns[1]);
  EXPECT_EQ(columns[2].width, 0.9);
  std::free(columns);

  _QorUdmTableInfo info{true, kQorUdmTableMaskVisible};
  // The id 0 stands for the page's table, so a caller can set it without asking for its id.
  EXPECT_TRUE(qor_udm_page_table_set_info(document, 0, &info));
  document.Text();  // a save builds the table anew
  // Cleared so that the value checked below has to come from the document. The id is asked for
  // after the save, since the table built by it needn't be the object that was there before.
  info = {};
  const uint32_t table = qor_udm_page_table_get_nth(document, 0);
  EXPECT_TRUE(qor_udm_page_table_get_info(document, table, &info));
  EXPECT_TRUE(info.visible);
  EXPECT_FALSE(qor_udm_page_table_get_info(document, 9999, &info));
}

// ---- Annotations ----

TEST(Annotation, KeepsLongTextsWhole) {
  const TestDocument document;
  const std::string text(5000, 'x');
  const _QorUdmAnnotationTarget targets[] = {{1, 2, 3, 4}, {5, 6, 7, 8}};
  // The last two values are fractions on purpose: positions are cut towards zero, so 12.9 comes
  // back as 12 and -3.7 as -3. Rounding would give 13 and -4, and rounding down would also give
  // -4.
  const _QorUdmMultiGraphAppearance appearance{9, true, false, 12.9, -3.7};
  _QorUdmAnnotationInfo info;
  info.text = text.c_str();
  info.type = kQorUdmAnnotationRange;
  info.target_count = 2;
  info.targets = targets;
  info.appearance_count = 1;
  info.appearances = &appearance;
  const uint32_t id = qor_udm_page_annotation_add(document, &info);

  _QorUdmAnnotationInfo read;
  ASSERT_TRUE(qor_udm_page_annotation_get_info(document, id, &read));
  // Compares all 5000 characters, because the right side is a std::string.
  EXPECT_EQ(read.text, text);
  EXPECT_EQ(read.targets[1].range_end_index, 8);
  EXPECT_EQ(read.appearances[0].x, 12);
  EXPECT_EQ(read.appearances[0].y, -3);
  qor_udm_annotation_info_destroy(&read);

  _QorUdmAnnotationInfo other;
  other.text = "short";
  const uint32_t age = qor_udm_document_age(document);
  EXPECT_TRUE(qor_udm_page_annotation_set_info(document, id, &other));  // the mask is 0
  EXPECT_EQ(qor_udm_document_age(document), age);
  // These bits cover the text, the targets and the appearances. The struct has no entries in its
  // two lists, so writing them empties the lists of the annotation, whereas the type, which isn't
  // selected, stays a range.
  other.mask = 2 | 4 | 8;
  EXPECT_TRUE(qor_udm_page_annotation_set_info(document, id, &other));
  ASSERT_TRUE(qor_udm_page_annotation_get_info(document, id, &read));
  EXPECT_STREQ(read.text, "short");
  EXPECT_EQ(read.type, kQorUdmAnnotationRange);
  EXPECT_EQ(read.target_count + read.appearance_count, 0);
  qor_udm_annotation_info_destroy(&read);
  EXPECT_TRUE(qor_udm_page_annotation_remove(document, id));
}

TEST(OldAnnotation, BecomesACurrentOneOnGraphs) {
  const TestDocument document;
  const SomeRun run(document);
  _QorUdmGraphInfo graph;
  // The range gives the later conversion its scale: x runs from 10 to 20 and y ends at 100.
  graph.x_min = 10, graph.x_max = 20, graph.y_max = 100;
  const uint32_t ranged = qor_udm_page_graph_add(document, &graph);
  // Start and end of the x range are now both 10, so a position can't be divided by the width of
  // this graph.
  graph.x_max = 10;
  const uint32_t empty = qor_udm_page_graph_add(document, &graph);
  // The point lies at x 15 and y 25, and the anchor at 0.5 and 1. The last member names the owner,
  // which may be a graph or, as further down, a column.
  _QorUdmAnnotationInfo_DEPR old{"peak", 15, 25, 0.5, 1, ranged};
  const uint32_t id = qor_udm_page_annotation_add_DEPR(document, &old);
  old.owner_id = empty;
  qor_udm_page_annotation_add_DEPR(document, &old);
  old.owner_id = run.columns[0];
  const uint32_t on_column = qor_udm_page_annotation_add_DEPR(document, &old);
  old.owner_id = 9999;
  // An owner that doesn't exist is refused with the id 0, and no annotation is made.
  EXPECT_EQ(qor_udm_page_annotation_add_DEPR(document, &old), 0);

  EXPECT_THAT(Elements(document.Text(), "ArrowAnchorPoint"),
              testing::Contains("0.500000 1.000000"));
  old.anchor_x = 2;
  // The struct still names 9999 as owner from the refused addition. The call succeeds all the
  // same, and the annotation stays with its graph: the owner is settled when an annotation is
  // added, and setting the info doesn't move it.
  EXPECT_TRUE(qor_udm_page_annotation_set_info_DEPR(document, id, &old));
  _QorUdmAnnotationInfo_DEPR read;
  ASSERT_TRUE(qor_udm_page_annotation_get_info_DEPR(document, id, &read));
  EXPECT_EQ(read.owner_id, ranged);
  EXPECT_EQ(read.anchor_x, 2);
  std::free(const_cast<char*>(read.text));

  // Converts the two annotations owned by graphs and leaves the one on the column in the old form.
  // Of three old ones, one remains, and two current ones appear, in the order in which the old
  // ones were added.
  EXPECT_TRUE(qor_udm_page_annotation_update_all(document));
  EXPECT_EQ(qor_udm_page_annotation_count_DEPR(document, 0), 1);
  EXPECT_EQ(qor_udm_page_annotation_get_nth_DEPR(document, run.columns[0], 0), on_column);
  ASSERT_EQ(qor_udm_page_annotation_count(document), 2);
  // Positions become thousandths of the graph. On the first graph x is (15 - 10) / (20 - 10) *
  // 1000 = 500; the second has no width, which gives 0 in place of a division by zero. On both, y
  // 25 of 100 counts from the top: 1000 - 250 = 750.
  const double x[] = {500, 0};
  for (uint32_t n = 0; n < 2; ++n) {
    _QorUdmAnnotationInfo now;
    ASSERT_TRUE(qor_udm_page_annotation_get_info(
        document, qor_udm_page_annotation_get_nth(document, n), &now));
    EXPECT_STREQ(now.text, "peak");
    EXPECT_EQ(now.appearances[0].x, x[n]);
    EXPECT_EQ(now.appearances[0].y, 750);
    EXPECT_TRUE(now.appearances[0].is_shown);
    qor_udm_annotation_info_destroy(&now);
  }
  EXPECT_TRUE(qor_udm_page_annotation_remove_DEPR(document, on_column));
  // With the last old annotation removed no such element may be left, so the conversion must also
  // have taken away the two that it replaced.
  EXPECT_THAT(Elements(document.Text(), "PageArrowhead"), IsEmpty());
}

// ---- Manual fits and measurement tools ----

TEST(ManualFit, EachMaskBitWritesItsFields) {
  const TestDocument document;
  const double ones[] = {1, 1}, twos[] = {2, 2.5};
  // Long enough to show whether the equation is stored whole.
  const std::string equation(300, 'x');
  _QorUdmManualFitInfo info{1, 1, 1, 1, equation.c_str(), 2, ones, ones, 1, 1, true, {1, 1, true}};
  const uint32_t fit = qor_udm_page_manual_fit_add(document, &info);
  EXPECT_THAT(Elements(document.Text(), "CustomEQ"), ElementsAre(equation));
  // Differs from the stored fit in each value that a mask bit below can write, the flags included.
  // The mask is set anew in each round.
  info = {2, 2, 2, 2, "A", 2, twos, twos, 2, 2, false, {2, 2, false}};
  for (const MaskCase& one : {MaskCase{0, ""},
                              {1, "GraphId"},
                              {2, "BaseColumnId TraceColumnId"},
                              {4, "Type"},
                              {8, "CustomEQ"},
                              {16, "FunctionCoefficientArray FunctionCoefficientUncertaintyArray"},
                              {32, "RMSE"},
                              {64, "Correlation"},
                              {128, "IsCollapsed PosX PosY"},
                              {256, "ShowUncertainty"}}) {
    info.mask = one.mask;
    EXPECT_EQ(ChangedBy(document,
                        [&] { EXPECT_TRUE(qor_udm_page_manual_fit_set(document, fit, &info)); }),
              one.elements);
  }
  // The new type would be acceptable, but a list without coefficients is not. The call must refuse
  // both together: the type stays 2 and the coefficients stay as the loop wrote them, so nothing
  // may be written before all of it has been checked.
  info.mask = 4 | 16;
  info.fit_type = 3;
  info.coefficient_count = 0;
  EXPECT_FALSE(qor_udm_page_manual_fit_set(document, fit, &info));
  _QorUdmManualFitInfo read;
  ASSERT_TRUE(qor_udm_page_manual_fit_get(document, fit, &read));
  EXPECT_EQ(read.fit_type, 2);
  EXPECT_EQ(read.coefficients[1], 2.5);
  qor_udm_manual_fit_destroy(&read);
}

TEST(MeasurementTool, EachMaskBitWritesItsFields) {
  const TestDocument document;
  _QorUdmMeasurementTool info{1, 1, 1, 1, 1, 1, 1, 1};
  const uint32_t tool = qor_udm_page_measurement_tool_add(document, &info);
  for (const uint32_t mask : {1u, 2u, 4u, 8u, 16u}) {
    // Six different coordinates, in the order x, y for three vertices: the first is at 2.5 and
    // 3.5, the third at 6.5 and 7.5.
    info = {2, 2, 2.5, 3.5, 4.5, 5.5, 6.5, 7.5, mask};
    // The bits 4, 8 and 16 select one vertex each. Since the vertices use the same element names,
    // all three bits are expected to alter X and Y.
    const char* const expected = mask == 1 ? "Type" : mask == 2 ? "MovieId" : "X Y";
    EXPECT_EQ(
        ChangedBy(document,
                  [&] { EXPECT_TRUE(qor_udm_page_measurement_tool_set(document, tool, &info)); }),
        expected);
  }
  ASSERT_TRUE(qor_udm_page_measurement_tool_get(document, tool, &info));
  EXPECT_EQ(info.vertex1_y, 3.5);
  EXPECT_EQ(info.vertex3_x, 6.5);
  EXPECT_EQ(qor_udm_page_measurement_tool_get_nth(document, 0), tool);
  EXPECT_TRUE(qor_udm_page_measurement_tool_remove(document, tool));
  EXPECT_EQ(qor_udm_page_measurement_tool_get_count(document), 0);
}

// ---- Movies ----

namespace {

// Works like FullMeter: the texts and flags follow the parity of the seed, so neighbouring seeds
// differ in them. The run and the graph come from the caller because their ids must exist in the
// document; an unknown id makes the set call report failure.
_QorUdmMovieInfo FullMovie(int seed, const SomeRun& run, uint32_t graph) {
  // An unsigned copy for the lists in braces below, where a conversion from int would be a
  // narrowing one and wouldn't compile.
  const uint32_t u = seed;
  const double d = seed + 0.5;
  const char* const text = seed % 2 ? "odd" : "even";
  _QorUdmMovieInfo info;
  info.dataset_id = run.dataset, info.base_column_id = run.columns[0], info.graph_id = graph;
  info.visible = info.toggle_trails = info.polar_coordinates = seed % 2 != 0;
  info.archive_path = info.scale_units = text;
  info.start_scale_x = d, info.start_scale_y = d + 1, info.end_scale_x = d + 2;
  info.end_scale_y = d + 3, info.actual_distance = d, info.origin_x = d, info.origin_y = d + 4;
  // Negative, so that a loss of the sign would show: seed 2 has to come back as -2.
  info.selected_frame = -seed, info.frame_advance_multiplier = seed;
  info.frame_rate_multiplier = info.rotation_angle = d;
  // Just the first member varies. That is enough, as all six are stored in the one element
  // VACenterOfMass.
  info.center_of_mass = {u, 2, 3, 4, 5, 6};
  info.vectors = {u, u, u, text, text, text};
  info.velocity_scale = info.acceleration_scale = info.vector_frequency = d;
  info.trim_start_frame = info.trim_end_frame = u;
  return info;
}

}  // namespace

TEST(Movie, EachMaskBitWritesItsFields) {
  const TestDocument document;
  // Two runs and two graphs, so that the ids of data set, column and graph also change between the
  // seeds.
  const SomeRun one(document), two(document);
  const _QorUdmGraphInfo graph;
  const uint32_t graphs[] = {qor_udm_page_graph_add(document, &graph),
                             qor_udm_page_graph_add(document, &graph)};
  _QorUdmMovieInfo info = FullMovie(1, one, graphs[0]);
  const uint32_t movie = qor_udm_page_movie_add(document, &info);
  info = FullMovie(2, two, graphs[1]);
  for (const MaskCase& one_case :
       {MaskCase{1, "VAMovieBaseColumnID VAMovieDataSetID"},
        {2, "VAMovieGraphID"},
        {4, "VAMovieActualDistance VAMovieEndScalePoint VAMovieScaleUnits VAMovieStartScalePoint"},
        {8, "VAMovieOrigin VAMovieRotationAngle"},
        {16, "UDMArchivePath"},
        {32, "VASelectedFrame"},
        {64, "VAFrameAdvanceMultiplier"},
        {128, "Visible"},
        {256, "VAFrameRateMultiplier"},
        {512, "VAMovieToggleTrails"},
        {1024, "VACenterOfMass"},
        {2048, "VAVideoTrimEndFrame VAVideoTrimStartFrame"},
        {4096,
         "VAVectorAccColor VAVectorAccScale VAVectorAccState VAVectorFrequency VAVectorPosColor "
         "VAVectorPosState VAVectorVelColor VAVectorVelScale VAVectorVelState"},
        {8192, "VAPolarCoords"}}) {
    info.mask = one_case.mask;
    EXPECT_EQ(ChangedBy(document,
                        [&] { EXPECT_TRUE(qor_udm_page_movie_set_info(document, movie, &info)); }),
              one_case.elements);
  }
  _QorUdmMovieInfo read;
  ASSERT_TRUE(qor_udm_page_movie_get_info(document, movie, &read));
  EXPECT_EQ(read.dataset_id, two.dataset);
  // Seed 2 makes the base value 2.5, and the end of the scale has 3 added to it in y.
  EXPECT_EQ(read.end_scale_y, 5.5);
  EXPECT_EQ(read.selected_frame, -2);
  EXPECT_EQ(read.center_of_mass.y_acceleration, 6);
  EXPECT_STREQ(read.vectors.acceleration_color, "even");
  qor_udm_movie_info_destroy(&read);

  // An id that nothing has doesn't stop the other fields, but isn't passed over in silence.
  info.mask = 2 | 32;
  info.graph_id = 9999;
  info.selected_frame = 77;
  EXPECT_FALSE(qor_udm_page_movie_set_info(document, movie, &info));
  EXPECT_THAT(Elements(document.Text(), "VASelectedFrame"), ElementsAre("77"));
  // The unknown id doesn't replace the graph that the movie had.
  EXPECT_THAT(Elements(document.Text(), "VAMovieGraphID"), ElementsAre(std::to_string(graphs[1])));
}

TEST(Movie, MayHoldLittle) {
  const TestDocument document;
  _QorUdmMovieInfo info;
  info.visible = true;
  info.mask = 2;
  const uint32_t movie = qor_udm_page_movie_add(document, &info);
  info.mask = 0;
  const uint32_t colorless = qor_udm_page_movie_add(document, &info);
  const std::string text = Elements(document.Text(), "PageMovie").at(0);
  // Counts closing tags: each of the three elements contributes one slash. The visibility is
  // stored although its bit, 128, isn't in the mask.
  EXPECT_EQ(std::count(text.begin(), text.end(), '/'), 3);  // "ID", "Visible", "VAMovieGraphID"

  // Without a scale, reading ends there; asked for on their own, the later fields have defaults.
  info.mask = 4 | 4096;
  // The call succeeds although it stops early, so a caller can't tell from the result that the
  // vectors weren't filled in.
  ASSERT_TRUE(qor_udm_page_movie_get_info(document, movie, &info));
  EXPECT_EQ(info.vectors.position_color, nullptr);
  for (const uint32_t id : {movie, colorless}) {
    info.mask = 4096;
    ASSERT_TRUE(qor_udm_page_movie_get_info(document, id, &info));
    EXPECT_STREQ(info.vectors.velocity_color, "#d92638");
    EXPECT_EQ(info.vector_frequency, 1);
    qor_udm_movie_info_destroy(&info);
  }
}

TEST(Movie, KeepsItsTrackedObjects) {
  const TestDocument document;
  const _QorUdmMovieInfo info;
  const uint32_t movie = qor_udm_page_movie_add(document, &info);
  _QorUdmMovieObjectTraceInfo trace{"ball", 0.25, "kg"};
  EXPECT_FALSE(qor_udm_page_movie_object_trace_add(document, 9999, 4, &trace));
  EXPECT_TRUE(qor_udm_page_movie_object_trace_add(document, movie, 4, &trace));
  // The caller chooses the ids, and they needn't ascend. Positions follow the order of adding, so
  // position 1 holds 3, and a position past the end gives 0.
  EXPECT_TRUE(qor_udm_page_movie_object_trace_add(document, movie, 3, &trace));
  EXPECT_EQ(qor_udm_page_movie_object_trace_count(document, movie), 2);
  EXPECT_EQ(qor_udm_page_movie_object_trace_get_nth(document, movie, 1), 3);
  EXPECT_EQ(qor_udm_page_movie_object_trace_get_nth(document, movie, 2), 0);
  // A null name keeps the stored one, while mass and units are replaced. It also makes sure that
  // the "ball" read below comes from the document.
  trace = {nullptr, 0.5, "g"};
  EXPECT_TRUE(qor_udm_page_movie_object_trace_set_info(document, movie, 3, &trace));
  EXPECT_FALSE(qor_udm_page_movie_object_trace_set_info(document, movie, 5, &trace));
  ASSERT_TRUE(qor_udm_page_movie_object_trace_get_info(document, movie, 3, &trace));
  EXPECT_STREQ(trace.name, "ball");
  EXPECT_EQ(trace.mass, 0.5);
  EXPECT_STREQ(trace.mass_units, "g");
  qor_udm_movie_object_trace_info_destroy(&trace);
}

TEST(Layout, ExistsOnceItIsSet) {
  const TestDocument document;
  _QorUdmLayoutFlags flags;
  EXPECT_FALSE(qor_udm_page_layout_get_flags(document, &flags));
  // Three of the eight flags, spread over the struct. The check at the end names all eight, so a
  // flag stored in the place of another would be noticed.
  flags.graph2 = flags.meter = flags.configurator = true;
  EXPECT_TRUE(qor_udm_page_layout_set_flags(document, &flags));
  flags = {};
  ASSERT_TRUE(qor_udm_page_layout_get_flags(document, &flags));
  EXPECT_TRUE(!flags.graph1 && flags.graph2 && !flags.graph3 && !flags.table && flags.meter &&
              !flags.video && !flags.notes && flags.configurator);
}
