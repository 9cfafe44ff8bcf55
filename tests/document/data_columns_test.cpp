/*
 * Exercises data columns, and at the end data sets, through the qor_udm functions: records go in
 * by add or set calls and are compared with what the get calls, the saved XML and the signals give
 * back. Ids link the steps, since a data set has to exist before a column can be added to it, and
 * an id of 0 means that nothing was made or found. For set calls the mask of a record names the
 * fields to change. Text and arrays in a record that was read are released by the matching destroy
 * call, so they are compared or copied before it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "document/qor_udm.h"
#include "document/qor_udm_cells.h"
#include "tests/document/DataFixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

class Columns : public testing::Test {
 protected:
  // Mask 0 asks for the ordinary fields, which do not include the last value. A failed read is
  // reported but does not stop the test. Text and arrays in the result are the caller's to
  // release.
  _QorUdmDatacolumnInfo Get(uint32_t column, uint64_t mask = 0) {
    _QorUdmDatacolumnInfo info;
    info.mask = mask;
    EXPECT_TRUE(qor_udm_datacolumn_get_info(document, column, &info));
    return info;
  }

  LogLines log;
  TestDocument document;
  // Members are initialised in the order of declaration, so this has to stay below document, which
  // it uses. The log comes before both and is therefore destroyed last.
  uint32_t dataset = AddDataset(document, "Run 1");
};

}  // namespace

TEST_F(Columns, RemovingTheirDatasetRemovesThemFirst) {
  const uint32_t a = AddColumn(document, dataset, "a");
  const uint32_t b = AddColumn(document, dataset, "b");
  const uint32_t c = AddColumn(document, dataset, "c");
  // One listener takes both kinds of signal, so the comparison covers their order too: a, b and c
  // as they were added, then the data set, whose signal carries 0 in place of a column.
  Heard heard;
  qor_udm_dataset_on_column_removed(document, dataset, Heard::Signal, &heard);
  qor_udm_document_on_dataset_removed(document, Heard::Signal, &heard);
  EXPECT_TRUE(qor_udm_dataset_remove(document, dataset));
  EXPECT_EQ(heard.signals, SignalText(kQorUdmSignalColumnRemoved, dataset, a) +
                               SignalText(kQorUdmSignalColumnRemoved, dataset, b) +
                               SignalText(kQorUdmSignalColumnRemoved, dataset, c) +
                               SignalText(kQorUdmSignalDatasetRemoved, dataset, 0));
  EXPECT_THAT(document.Text(), Not(HasSubstr("DataColumn")));
  // The id is gone after the first removal, so a second attempt answers false.
  EXPECT_FALSE(qor_udm_dataset_remove(document, dataset));
}

TEST_F(Columns, HaveAnOrderOfTheirOwn) {
  const uint32_t a = AddColumn(document, dataset, "a");
  const uint32_t b = AddColumn(document, dataset, "b");
  _QorUdmDatacolumnInfo info = ColumnInfo("c");
  // The call writes the new column's group into the record. The inserts below reuse that record
  // and so join the same group.
  const uint32_t first = qor_udm_datacolumn_prepend(document, dataset, &info);
  const uint32_t group = info.group_id;
  EXPECT_NE(group, 0u);
  const uint32_t after_a = qor_udm_datacolumn_insert(document, dataset, a, &info);
  EXPECT_EQ(info.group_id, group) << "the record's group is shared";
  // A sibling of another data set is none: the column would be saved there.
  const uint32_t stranger = AddColumn(document, AddDataset(document, "Run 2"), "d");
  // The foreign sibling does not make the insert fail: it is logged, and the column goes to the
  // end, behind b.
  const uint32_t last = qor_udm_datacolumn_insert(document, dataset, stranger, &info);
  EXPECT_TRUE(log.Contain("Unable to locate sibling column " + std::to_string(stranger)));
  EXPECT_THAT(udm::ColumnIds(document, dataset), ElementsAre(first, a, after_a, b, last));
  // Places count from 0: in first, a, after_a, b, last, place 2 is after_a, while place 5 is one
  // past the end and gives 0.
  EXPECT_EQ(qor_udm_datacolumn_get_nth(document, dataset, 2), after_a);
  EXPECT_EQ(qor_udm_datacolumn_get_nth(document, dataset, 5), 0u);
  // Stepping with next does not follow the arrangement above: 0 starts at a, though first stands
  // in front of it, and b is followed by first, which was created after it.
  EXPECT_EQ(qor_udm_datacolumn_next(document, dataset, 0), a);
  EXPECT_EQ(qor_udm_datacolumn_next(document, dataset, b), first);
  EXPECT_EQ(qor_udm_datacolumn_count(document, dataset), 5u);
  // Nor is the id that the new column is about to get.
  ASSERT_EQ(qor_udm_datacolumn_insert(document, dataset, last + 1, &info), last + 1);
  // A column cannot be its own sibling, so this one lands at the end as well. Its id can be
  // foretold because info already carries a group, so no new group takes a number in between.
  EXPECT_EQ(udm::ColumnIds(document, dataset).back(), last + 1);
  EXPECT_EQ(qor_udm_datacolumn_add(document, 4711, &info), 0u);
}

TEST_F(Columns, RememberWhatFeedsThem) {
  const uint32_t spark_lines = AddDataset(document, "Sparks", kQorUdmDatasetSparkLines);
  // Pairs a store type with what the saved text must say for it. The time column, for example,
  // gets the tag Time instead of the one in its record and counts as protected and as sensor
  // input, but not as a sensor.
  const struct {
    QorUdmStoreType type;
    const char* tag;
    int is_protected, sensor, sensor_input;
  } cases[] = {
      {kQorUdmStoreSensor, "probe", 1, 1, 1},
      {kQorUdmStoreManual, "(none)", 0, 0, 0},
      {kQorUdmStoreEvent, "EWE3", 0, 0, 0},
      {kQorUdmStoreTime, "Time", 1, 0, 1},
      {kQorUdmStoreCalculated, "(none)", 1, 0, 0},
      {kQorUdmStoreRowIndex, "RowIndex", 1, 0, 0},
      {kQorUdmStoreWavelength, "Wavelength", 1, 0, 0},
      {kQorUdmStoreUserEvent, "EWE3", 1, 0, 0},
      {kQorUdmStorePixel, "Pixel", 1, 0, 0},
      {kQorUdmStoreOffsetTime, "OffsetTime", 1, 0, 0},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.type);
    _QorUdmDatacolumnInfo info = ColumnInfo("a", expected.type);
    // Set for all types alike, to show that the store type decides what is kept: the index 2 comes
    // back for the two event types and as 0 for the others, and the tag probe survives for the
    // sensor type alone.
    info.event_index = 2;
    info.match_tag = "probe";
    const uint32_t column = qor_udm_datacolumn_add(document, dataset, &info);
    const std::string xml = document.Text();
    EXPECT_EQ(ElementText(xml, "ColumnMatchTag"), expected.tag);
    EXPECT_EQ(ElementText(xml, "ColumnProtected"), std::to_string(expected.is_protected));
    EXPECT_EQ(ElementText(xml, "ColumnSensorColumn"), std::to_string(expected.sensor));
    EXPECT_EQ(ElementText(xml, "ColumnSensorInputColumn"), std::to_string(expected.sensor_input));
    _QorUdmDatacolumnInfo read = Get(column);
    EXPECT_EQ(read.store_type, expected.type);
    const bool event = expected.type == kQorUdmStoreEvent || expected.type == kQorUdmStoreUserEvent;
    EXPECT_EQ(read.event_index, event ? 2u : 0u);
    qor_udm_datacolumn_info_destroy(&read);
    // Leaves the data set without columns again, so that the tag lookups of the next round cannot
    // meet an older column.
    qor_udm_datacolumn_remove(document, column);
  }
  _QorUdmDatacolumnInfo info = ColumnInfo("a");
  info.mask = kQorUdmColumnSourceId;
  info.source_id = 77;
  const uint32_t typed_in = qor_udm_datacolumn_add(document, spark_lines, &info);
  EXPECT_EQ(Get(typed_in, kQorUdmColumnStoreType).store_type, kQorUdmStoreManual);
}

TEST_F(Columns, ThatAreCalculatedKeepTheirFormula) {
  const uint32_t temp = AddColumn(document, dataset, "Temp");
  const double coefficients[] = {2, 3};
  const char* placeholders[] = {"%A", "%B"};
  const char* names[] = {"Temp"};
  _QorUdmDatacolumnInfo info = ColumnInfo("Twice", kQorUdmStoreCalculated);
  // Equation 6 is a line with two coefficients, A*X+B: 2, 3 and the column Temp are saved as
  // 2*"Temp"+3. That text uses the column's name, while CalcFunctionColumnArray holds its id.
  info.equation_type = static_cast<QorUdmEqType>(6);
  info.coefficient_count = 2;
  info.coefficients = coefficients;
  info.coefficient_placeholders = placeholders;
  info.dependent_column_count = 1;
  // The record merely points at the id, the names and the coefficients, so these locals have to
  // outlive the add call.
  info.dependent_column_ids = &temp;
  info.dependent_column_names = names;
  const uint32_t column = qor_udm_datacolumn_add(document, dataset, &info);
  std::string xml = document.Text();
  EXPECT_EQ(ElementText(xml, "CalcEquation"), "2*\"Temp\"+3");
  EXPECT_EQ(ElementText(xml, "CalcFunction"), "AdotXaddB()");
  EXPECT_EQ(ElementText(xml, "CalcFunctionColumnArray"), std::to_string(temp));

  // Coefficients come back as they were given; what was there before is replaced.
  const double precise[] = {0.1234567890123, 1e-300};
  info.coefficients = precise;
  info.mask = kQorUdmColumnCalculated;
  EXPECT_TRUE(qor_udm_datacolumn_set_info(document, column, &info));
  _QorUdmDatacolumnInfo read = Get(column);
  ASSERT_EQ(read.coefficient_count, 2u);
  EXPECT_EQ(read.coefficients[0], precise[0]);
  EXPECT_EQ(read.coefficients[1], precise[1]);
  EXPECT_EQ(read.equation_type, 6u);
  EXPECT_THAT(std::vector(read.dependent_column_ids, read.dependent_column_ids + 1),
              ElementsAre(temp));
  qor_udm_datacolumn_info_destroy(&read);
  xml = document.Text();
  // Index 1 picks the second match. If the old formula had been left beside the new one, it would
  // show up here.
  EXPECT_EQ(ElementText(xml, "CalcColumnSource2", 1), "(none)");
  EXPECT_EQ(ElementText(xml, "DataObjectDataSource", 1), std::to_string(read.source_id));
}

TEST_F(Columns, ThatAreCalculatedFollowTheFirstOfTheirSources) {
  _QorUdmDatacolumnInfo info = ColumnInfo("Sum", kQorUdmStoreCalculated);
  info.equation_type = kQorUdmEqCustom;
  info.custom_equation = "first";
  const uint32_t column = qor_udm_datacolumn_add(document, dataset, &info);
  // No fixture owns the documents opened this way, so the test frees them itself at its end.
  const auto open = [](const std::string& xml) {
    return qor_udm_document_from_string(nullptr, xml.data(), static_cast<uint32_t>(xml.size()));
  };
  // Copies the equation before the record that owns it is destroyed. A failed read and a missing
  // equation both come out as (none).
  const auto formula = [column](QorUdmDocumentId id) {
    _QorUdmDatacolumnInfo read;
    read.mask = kQorUdmColumnCalculated;
    const bool found = qor_udm_datacolumn_get_info(id, column, &read);
    const std::string text = found && read.custom_equation ? read.custom_equation : "(none)";
    qor_udm_datacolumn_info_destroy(&read);
    return text;
  };

  std::string xml = document.Text();
  const std::string end = "</CalcColumnSource2>";
  const size_t first = xml.find("<CalcColumnSource2>");
  // Cuts out the whole source element, closing tag included, and puts a copy behind it in which
  // first, five characters long, is changed to second. The rest of the copy is identical, so two
  // sources now claim the same column.
  std::string second = xml.substr(first, xml.find(end) + end.size() - first);
  second.replace(second.find("first"), 5, "second");
  const QorUdmDocumentId doubled = open(xml.insert(xml.find(end) + end.size(), second));
  EXPECT_EQ(formula(doubled), "first");
  EXPECT_EQ(qor_udm_source_count(doubled), 2u);

  // A new formula takes the place of both.
  info.custom_equation = "third";
  info.mask = kQorUdmColumnCalculated;
  EXPECT_TRUE(qor_udm_datacolumn_set_info(doubled, column, &info));
  EXPECT_EQ(formula(doubled), "third");
  // Saving and reopening shows that the set call dropped the second source instead of hiding it:
  // the count is 1 afterwards, not 2.
  const QorUdmDocumentId reopened = open(Take(qor_udm_document_to_string(doubled, nullptr)));
  EXPECT_EQ(formula(reopened), "third");

  // Sources are found by their place and their id, whatever came and went before.
  ASSERT_EQ(qor_udm_source_count(reopened), 1u);
  const uint32_t source = qor_udm_source_get_nth(reopened, 0);
  _QorUdmSourceInfo device;
  device.type = kQorUdmSourceSoft;
  const uint32_t added = qor_udm_source_add(reopened, &device);
  EXPECT_EQ(qor_udm_source_get_nth(reopened, 1), added);
  // The remaining source moves from place 1 to place 0 but keeps its id. The column loses its
  // formula together with its source.
  EXPECT_TRUE(qor_udm_source_remove(reopened, source));
  EXPECT_EQ(formula(reopened), "(none)");
  EXPECT_EQ(qor_udm_source_get_nth(reopened, 0), added);
  EXPECT_FALSE(qor_udm_source_get_info(reopened, source, &device));
  EXPECT_TRUE(qor_udm_source_get_info(reopened, added, &device));
  qor_udm_source_info_destroy(&device);
  qor_udm_document_free(doubled);
  qor_udm_document_free(reopened);
}

TEST_F(Columns, KeepTheirProperties) {
  // The name holds characters that have a meaning in XML. They must come back as plain text, not
  // as entities.
  _QorUdmDatacolumnInfo info = ColumnInfo("Temp & <time>", kQorUdmStoreTime);
  info.units = "°C";
  info.start_time = 4102444800;  // 2100: more than 31 bits
  info.precision_digits = 3;
  info.significant_figures = true;
  info.collection_time_unit = kQorUdmTimeUnitHours;
  info.has_geo = true;
  info.geo_role = "latitude";
  info.color = {1, 0.5, 0, 1};
  // For a new column the mask does not limit what is stored: units, start time and digits come
  // back below although the mask names the colour alone.
  info.mask = kQorUdmColumnColor;
  info.error_bar_value = 0.25;
  const uint32_t column = qor_udm_datacolumn_add(document, dataset, &info);
  _QorUdmDatacolumnInfo read = Get(column);
  EXPECT_STREQ(read.name, "Temp & <time>");
  EXPECT_STREQ(read.units, "°C");
  EXPECT_EQ(read.start_time, 4102444800);
  EXPECT_EQ(read.precision_digits, 3u);
  EXPECT_TRUE(read.significant_figures);
  EXPECT_EQ(read.collection_time_unit, kQorUdmTimeUnitHours);
  EXPECT_TRUE(read.has_geo);
  EXPECT_NEAR(read.color.green, 0.5, 1e-4);
  EXPECT_EQ(read.error_bar_value, 0.25);
  EXPECT_EQ(read.dataset_id, dataset);
  EXPECT_EQ(read.group_id, info.group_id);
  EXPECT_EQ(read.mask & kQorUdmColumnLastValue, 0u);
  qor_udm_datacolumn_info_destroy(&read);

  Heard heard;
  qor_udm_datacolumn_on_properties(document, column, Heard::Signal, &heard);
  _QorUdmDatacolumnInfo change;
  // Pairs a mask with whether the change is accepted and whether listeners hear of it. The two can
  // differ: kQorUdmColumnUserCreated is accepted without a signal. The record keeps its defaults
  // except for the mask, so naming the colour or the units asks for a value that it lacks, which
  // is refused.
  const struct {
    uint64_t mask;
    bool done;
    bool signal;
  } cases[] = {
      {0, false, false},
      {kQorUdmColumnStoreType | kQorUdmColumnUnits, false, false},
      {kQorUdmColumnColor, false, false},  // without a colour
      {kQorUdmColumnUserCreated, true, false},
      {kQorUdmColumnUnits, false, false},  // without a text
      {kQorUdmColumnMatrixStyle | kQorUdmColumnErrorBars, true, true},
  };
  for (const auto& [mask, done, signal] : cases) {
    // Drops what the row before left behind, so that a signal counts for its own mask.
    heard.signals.clear();
    change.mask = mask;
    EXPECT_EQ(qor_udm_datacolumn_set_info(document, column, &change), done) << mask;
    EXPECT_EQ(!heard.signals.empty(), signal) << mask;
  }
}

TEST_F(Columns, AnswerForTheirLastValue) {
  const uint32_t column = AddColumn(document, dataset, "Temp", {1, 2});
  // The last value has to be asked for by its bit, and the same bit in the answer tells whether
  // there is one. Rows 0 and 1 hold 1 and 2, so it is 2 here.
  _QorUdmDatacolumnInfo read = Get(column, kQorUdmColumnLastValue);
  EXPECT_EQ(read.last_value, 2);
  EXPECT_EQ(read.row_count, 2u);
  EXPECT_NE(read.mask & kQorUdmColumnLastValue, 0u);
  // Strikes row 1, the last one. The answer does not fall back to the 1 in row 0; its bit is
  // missing instead.
  qor_udm_datacell_set_struck(document, column, true, 1);
  EXPECT_EQ(Get(column, kQorUdmColumnLastValue).mask & kQorUdmColumnLastValue, 0u);
}

TEST_F(Columns, OfAVertexAreFoundInTheirOrder) {
  _QorUdmDatacolumnInfo records[5];
  for (auto& record : records) record = ColumnInfo("x", kQorUdmStorePixel);
  const uint32_t vertex = qor_udm_vertex_create(document, dataset, records, 2);
  // Columns and groups take their ids from one sequence: after the vertex come x, the group of x,
  // y and the group of y, which makes vertex + 1 to vertex + 4. Creating anything else in between
  // would shift these numbers.
  const uint32_t x = vertex + 1, y = vertex + 3;
  EXPECT_EQ(records[0].group_id, vertex + 2);
  EXPECT_EQ(records[1].group_id, vertex + 4);
  uint32_t columns[3] = {};
  EXPECT_TRUE(qor_udm_vertex_get_columns(document, dataset, vertex, columns, 2));
  EXPECT_THAT(columns, ElementsAre(x, y, 0));
  const double point[] = {1, 2, 3};
  // Three numbers do not fit a vertex of two columns. They are refused as a whole, so x still has
  // no rows.
  EXPECT_FALSE(qor_udm_vertex_set_double(document, dataset, vertex, 0, point, 3, true));
  EXPECT_EQ(qor_udm_datacell_count(document, x), 0u);
  // Writing to row 2 of columns without rows first puts empty cells into rows 0 and 1. Rows shows
  // these as Z1 1:, and y ends up with three rows.
  EXPECT_TRUE(qor_udm_vertex_set_double(document, dataset, vertex, 2, point, 2, true));
  EXPECT_EQ(Rows(document, y), "Z1 1:|Z1 1:|2|");
  // Five records give a vertex of three columns; with x and y from before, the data set holds 2 +
  // 3 = 5.
  EXPECT_NE(qor_udm_vertex_create(document, dataset, records, 5), 0u);
  EXPECT_EQ(qor_udm_datacolumn_count(document, dataset), 5u) << "three dimensions at most";
}

TEST_F(Columns, RefuseMissingRecordsAndOutputs) {
  const uint32_t column = AddColumn(document, dataset, "a", {1, 2});
  const uint32_t source = [&] {
    const _QorUdmSourceInfo info = {.type = kQorUdmSourceVantle};
    return qor_udm_source_add(document, &info);
  }();
  const uint32_t sensor = [&] {
    const _QorUdmSensorInfo info = {.source_id = source, .column_id = column};
    return qor_udm_sensor_add(document, &info);
  }();
  // Ids and pointers are compared with 0 or nullptr, so that false means a refusal throughout. The
  // answers are gathered first, and a wrong one is reported by its index in this list.
  const bool answers[] = {
      qor_udm_dataset_get_info(document, dataset, nullptr),
      qor_udm_dataset_set_info(document, dataset, nullptr),
      qor_udm_dataset_mbl_brain_get_info(document, dataset, nullptr),
      qor_udm_dataset_mbl_brain_set_info(document, dataset, nullptr),
      qor_udm_datacolumn_get_info(document, column, nullptr),
      qor_udm_datacolumn_set_info(document, column, nullptr),
      column_is_user_created(nullptr),
      qor_udm_datacolumn_transform(document, column, nullptr, nullptr),
      qor_udm_datacolumn_last_value(document, column, nullptr),
      qor_udm_datacell_add(document, column, nullptr, nullptr, true),
      qor_udm_datacell_insert(document, column, nullptr, 0, true),
      qor_udm_datacell_get(document, column, 0, nullptr),
      qor_udm_datacell_set_doubles(document, column, 0, nullptr, 1, true),
      qor_udm_vertex_create(document, dataset, nullptr, 2) != 0,
      qor_udm_create_vertex_columns(document, dataset, nullptr, 2) != 0,
      qor_udm_vertex_get_columns(document, dataset, 0, nullptr, 1),
      qor_udm_vertex_set_double(document, dataset, 0, 0, nullptr, 1, true),
      qor_udm_sensor_add(document, nullptr) != 0,
      qor_udm_sensor_get_info(document, sensor, nullptr),
      qor_udm_sensor_set_info(document, sensor, nullptr),
      qor_udm_source_add(document, nullptr) != 0,
      qor_udm_source_get_info(document, source, nullptr),
      qor_udm_precision_to_str(nullptr) != nullptr,
      qor_udm_precision_from_str(nullptr, "%.3f"),
  };
  for (size_t i = 0; i < std::size(answers); ++i) EXPECT_FALSE(answers[i]) << i;
  // The flags may be left out, in contrast to the outputs above: the call still gives the value of
  // row 1.
  EXPECT_EQ(qor_udm_datacell_get_double_with_flags(document, column, 1, nullptr), 2);
  // The refused writes must have left both cells as they were.
  EXPECT_EQ(Rows(document, column), "1|2|");
}

TEST(Datasets, KeepTheirProperties) {
  const LogLines log;
  const TestDocument document;
  _QorUdmDatasetInfo info;
  info.name = "a < b & c";
  info.matrix_latest = true;  // only counts for the latest one
  info.replay_data_sync_time = 0.1;
  const uint32_t dataset = qor_udm_dataset_add(document, &info);
  // A data set for curve fits does not keep the name it is given: any is replaced by a fixed one,
  // as the read below shows.
  const uint32_t fits = AddDataset(document, "any", kQorUdmDatasetCurveFitFunctions);
  EXPECT_EQ(qor_udm_dataset_get_nth(document, 1), fits);
  EXPECT_EQ(qor_udm_dataset_get_nth(document, 2), 0u);

  _QorUdmDatasetInfo read;
  EXPECT_TRUE(qor_udm_dataset_get_info(document, dataset, &read));
  EXPECT_STREQ(read.name, "a < b & c");
  EXPECT_FALSE(read.matrix_latest);
  EXPECT_EQ(read.replay_data_sync_time, 0.1);
  EXPECT_EQ(read.mask, 63u);
  EXPECT_EQ(read.table_id, 101u);
  qor_udm_dataset_info_destroy(&read);
  EXPECT_TRUE(qor_udm_dataset_get_info(document, fits, &read));
  EXPECT_STREQ(read.name, "&#38;&#38;^% CurveFitFunctions %^&#38;&#38;");
  EXPECT_EQ(read.kind, kQorUdmDatasetCurveFitFunctions);
  qor_udm_dataset_info_destroy(&read);

  Heard heard;
  qor_udm_dataset_on_properties(document, dataset, Heard::Signal, &heard);
  // Naming the kind is accepted, yet listeners hear nothing of it.
  info.mask = kQorUdmDatasetKind;
  EXPECT_TRUE(qor_udm_dataset_set_info(document, dataset, &info));
  EXPECT_EQ(heard.signals, "");
  // Two fields changed in one call give a single signal, not two.
  info.mask = kQorUdmDatasetLatest | kQorUdmDatasetReplay;
  EXPECT_TRUE(qor_udm_dataset_set_info(document, dataset, &info));
  EXPECT_EQ(heard.signals, SignalText(kQorUdmSignalDatasetProperties, dataset, 34));

  EXPECT_FALSE(qor_udm_dataset_has_data(document, dataset));
  const uint32_t column = AddColumn(document, dataset, "a");
  qor_udm_datacell_set_compute(document, column, 0);
  EXPECT_TRUE(qor_udm_dataset_has_data(document, dataset)) << "an empty cell is a row";

  _QorUdmMBLBrainInfo brain;
  EXPECT_FALSE(qor_udm_dataset_mbl_brain_get_info(document, dataset, &brain));
  brain.collection_mode = 7;
  EXPECT_TRUE(qor_udm_dataset_mbl_brain_set_info(document, dataset, &brain));
  // Clears the 7 set above, so that the one compared below can only come from the document.
  brain = {};
  EXPECT_TRUE(qor_udm_dataset_mbl_brain_get_info(document, dataset, &brain));
  EXPECT_EQ(brain.collection_mode, 7u);
  qor_udm_mbl_brain_info_destroy(&brain);
}
