/*
 * Checks that a document survives being written and read, and that damaged input still gets an
 * answer. FillWithEverything builds a rich document whose text must be the same after a trip
 * through the reader, and Everything hands that text to the damage tests as sound input. Those
 * give Run a sound input, a function that spoils it with a random generator, and a function that
 * opens the result and returns an id, which may be 0. XML, archives and CSV are treated in turn.
 */
#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <vector>

#include "tests/document/damaged_input.h"
#include "tests/document/files_helpers.h"
#include "tests/document/temporary_folder.h"

namespace {

// Adds at least one of everything that a document can hold.
void FillWithEverything(QorUdmDocumentId document) {
  // Order matters from here on, because later objects name the ids of earlier ones: the sensor its
  // source, the graph its columns, the annotations and the manual fit their graph. The structs
  // hold bare pointers, so the arrays and strings must live until the call that takes them.
  _QorUdmDataWorldInfo world;
  world.experiment_name = "Cooling";
  world.run_prefix = "Run";
  // This sign, the & in the data set's name and the tag in the text cell must be escaped on
  // writing and come back as they were.
  world.block_info = "a < b";
  EXPECT_TRUE(qor_udm_dataworld_add(document, &world));

  _QorUdmEventcolumnInfo event_columns[] = {{"Volume", "mL"}, {"Colour", ""}};
  _QorUdmMBLBrainInfo brain;
  brain.collection_mode = 1;
  brain.event_column_count = 2;
  brain.event_columns = event_columns;
  brain.max_duration = 10;
  brain.delta_t = 0.1;
  EXPECT_TRUE(qor_udm_mbl_brain_set_info(document, &brain));

  _QorUdmSourceInfo source;
  source.type = kQorUdmSourceVantle;
  source.name = "Interface";
  const uint32_t source_id = qor_udm_source_add(document, &source);
  EXPECT_NE(source_id, 0u);

  uint32_t columns[4] = {};
  uint32_t dataset_id = 0;
  for (const QorUdmDatasetType kind :
       {kQorUdmDatasetOrdinary, kQorUdmDatasetPrediction, kQorUdmDatasetFFT}) {
    _QorUdmDatasetInfo dataset;
    dataset.name = "Run & more";
    dataset.kind = kind;
    dataset.latest = kind == kQorUdmDatasetOrdinary;
    const uint32_t id = qor_udm_dataset_add(document, &dataset);
    // Keeps the first of the three, the ordinary data set, for the movie and the data mark; 0
    // means none yet.
    if (dataset_id == 0) dataset_id = id;
  }
  EXPECT_TRUE(qor_udm_dataset_mbl_brain_set_info(document, dataset_id, &brain));
  // The calculated column comes last because it depends on columns[1], which the second round has
  // filled by then.
  const QorUdmStoreType stores[] = {kQorUdmStoreTime, kQorUdmStoreSensor, kQorUdmStoreManual,
                                    kQorUdmStoreCalculated};
  for (int i = 0; i < 4; ++i) {
    // Neither 0.1 nor 2/3 has an exact binary form, so they come back the same just when enough
    // digits are written.
    const double coefficients[] = {0.1, 2.0 / 3};
    const char* const placeholders[] = {"%A", "%B"};
    const char* const names[] = {"Temp"};
    _QorUdmDatacolumnInfo column;
    column.name = "Temp";
    column.units = "°C";
    column.store_type = stores[i];
    column.data_type = i == 2 ? kQorUdmDataText : kQorUdmDataNumeric;
    column.color = {1, 0.5, 0, 1};
    column.start_time = 5'000'000'000;
    column.mask = kQorUdmColumnColor;
    if (stores[i] == kQorUdmStoreCalculated) {
      column.equation_type = static_cast<QorUdmEqType>(6);
      column.dependent_column_count = 1;
      column.dependent_column_ids = &columns[1];
      column.dependent_column_names = names;
      column.coefficient_count = 2;
      column.coefficients = coefficients;
      column.coefficient_placeholders = placeholders;
    }
    columns[i] = qor_udm_datacolumn_add(document, dataset_id, &column);
    EXPECT_NE(columns[i], 0u);
    // The manual column holds text and takes no numbers. Row 1 is set and row 0 is not, so the gap
    // before it has to be kept too.
    if (i == 2) {
      EXPECT_TRUE(qor_udm_datacell_set_string(document, columns[i], 1, "a <text> & more"));
      continue;
    }
    // A third can need 17 significant digits, and -1e300 adds a sign and a large exponent.
    const double values[] = {1.0 / 3, 2, -1e300, 4};
    EXPECT_TRUE(qor_udm_datacell_set_doubles(document, columns[i], i, values, 4, true));
    EXPECT_TRUE(qor_udm_datacell_set_struck(document, columns[i], true, i + 1));
  }

  const double calibration[] = {0.25, 1.0 / 3};
  _QorUdmSensorInfo sensor;
  sensor.source_id = source_id;
  sensor.column_id = columns[1];
  sensor.channel = 2;
  sensor.id_name = "Thermometer";
  sensor.device_name = "Device";
  sensor.calibration_units = "C";
  sensor.calibration_pretty_units = "°C";
  sensor.coefficient_count = 2;
  sensor.coefficients = calibration;
  EXPECT_NE(qor_udm_sensor_add(document, &sensor), 0u);

  _QorUdmGraphInfo graph;
  graph.visible = graph.show_legend = graph.show_tangent = true;
  graph.base_column_id = columns[0];
  graph.x_max = 10;
  graph.title = "Temperature";
  const uint32_t graph_id = qor_udm_page_graph_add(document, &graph);
  EXPECT_NE(graph_id, 0u);
  // The fields are base column, trace column and right axis. One plot on either side fills both
  // lists of pairs.
  const _QorUdmPlotInfo left = {columns[0], columns[1], false};
  const _QorUdmPlotInfo right = {columns[0], columns[3], true};
  EXPECT_TRUE(qor_udm_page_graph_plot_add(document, graph_id, &left));
  EXPECT_TRUE(qor_udm_page_graph_plot_add(document, graph_id, &right));

  _QorUdmIntegralInfo integral;
  integral.base_column_id = columns[0];
  integral.trace_column_id = columns[1];
  integral.range_max = 2;
  EXPECT_NE(qor_udm_page_graph_integral_add(document, graph_id, &integral), 0u);
  _QorUdmStatisticsInfo statistics;
  statistics.base_column_id = columns[0];
  statistics.trace_column_id = columns[1];
  EXPECT_NE(qor_udm_page_graph_statistics_add(document, graph_id, &statistics), 0u);
  _QorUdmGCIntegralInfo peak;
  peak.base_column_id = columns[0];
  peak.trace_column_id = columns[1];
  peak.compound_name = "Ethanol";
  EXPECT_NE(qor_udm_page_graph_gc_integral_add(document, graph_id, &peak), 0u);
  _QorUdmFunctionInfo fit;
  fit.base_column_id = columns[0];
  fit.trace_column_id = columns[1];
  fit.equation_type = 6;
  fit.coefficient_count = 2;
  fit.coefficients = calibration;
  EXPECT_NE(qor_udm_page_graph_function_model_add(document, graph_id, &fit), 0u);

  _QorUdmMeterInfo meter;
  meter.column_id = columns[1];
  EXPECT_NE(qor_udm_page_meter_add(document, &meter), 0u);

  // Names the graph by its id and serves the annotation here and the data mark further down.
  const _QorUdmMultiGraphAppearance appearance = {graph_id, true, false, 1.5, 2.5};
  _QorUdmAnnotationInfo annotation;
  const std::string long_text(300, 'x');
  annotation.text = long_text.c_str();
  annotation.appearance_count = 1;
  annotation.appearances = &appearance;
  EXPECT_NE(qor_udm_page_annotation_add(document, &annotation), 0u);

  _QorUdmAnnotationInfo_DEPR old_annotation;
  old_annotation.text = "old";
  old_annotation.owner_id = graph_id;
  EXPECT_NE(qor_udm_page_annotation_add_DEPR(document, &old_annotation), 0u);

  _QorUdmManualFitInfo manual;
  manual.graph_id = graph_id;
  manual.base_column_id = columns[0];
  manual.trace_column_id = columns[1];
  manual.custom_equation = "A*x";
  // The array has two values; the count of 1 offers just the first.
  manual.coefficient_count = 1;
  manual.coefficients = calibration;
  EXPECT_NE(qor_udm_page_manual_fit_add(document, &manual), 0u);

  _QorUdmMovieInfo movie;
  movie.dataset_id = dataset_id;
  movie.base_column_id = columns[0];
  movie.graph_id = graph_id;
  movie.archive_path = "movie.mp4";
  movie.scale_units = "m";
  movie.vectors = {1, 2, 3, "red", "green", "blue"};
  const uint32_t movie_id = qor_udm_page_movie_add(document, &movie);
  EXPECT_NE(movie_id, 0u);
  _QorUdmMovieObjectTraceInfo object;
  object.name = "Ball";
  object.mass = 0.1;
  object.mass_units = "kg";
  // The caller draws the id for a traced object, while the other add calls here that give an id
  // return it. Drawing it moves the document's counter on.
  EXPECT_TRUE(qor_udm_page_movie_object_trace_add(document, movie_id,
                                                  qor_udm_document_new_id(document), &object));
  _QorUdmMeasurementTool tool;
  tool.movie_id = movie_id;
  tool.vertex2_x = 0.1;
  EXPECT_NE(qor_udm_page_measurement_tool_add(document, &tool), 0u);

  _QorUdmLayoutFlags layout;
  layout.graph1 = layout.table = true;
  EXPECT_TRUE(qor_udm_page_layout_set_flags(document, &layout));
  const _QorUdmBlockInfo block = {"settings", "{\"a\": [1, 2]}"};
  EXPECT_TRUE(qor_udm_block_info_add(document, &block));
  _QorUdmDataMark mark;
  mark.dataset_id = dataset_id;
  mark.text = long_text.c_str();
  mark.appearance_count = 1;
  mark.appearances = &appearance;
  EXPECT_NE(qor_udm_datamark_add(document, &mark), 0u);
  EXPECT_TRUE(qor_udm_add_custom_curve_fit(document, "Mine", "A*x^2"));
  _QorUdmMathConstant constant;
  constant.value = 0.1;
  constant.name = "g";
  constant.units = "m/s²";
  EXPECT_NE(qor_udm_math_constant_add(document, &constant), 0u);
  _QorUdmNotesPageInfo notes;
  // A line break inside a text has to survive as well.
  notes.text = "Line 1\nLine 2";
  notes.visible = true;
  EXPECT_TRUE(qor_udm_page_notes_set(document, &notes));
}

TEST(RoundTrip, GivesTheSameTextAgain) {
  const OwnedDocument document(NewDocument("everything.xmbl"));
  FillWithEverything(document);
  const std::string first = Take(qor_udm_document_to_string(document, nullptr));
  // Without a path, the name has to come from the text, or the second text would differ.
  const OwnedDocument opened(qor_udm_document_from_string(nullptr, first.data(), first.size()));
  ASSERT_NE(opened, 0u);
  const std::string second = Take(qor_udm_document_to_string(opened, nullptr));
  // Equal texts show that reading loses nothing that writing puts down, to the last digit.
  EXPECT_EQ(first, second);
  // The opened document must also count on from the same id, although the counter was moved by
  // more than one kind of object.
  EXPECT_EQ(qor_udm_document_new_id(opened), qor_udm_document_new_id(document));
}

// ---- Damaged input ----

std::string Everything() {
  const OwnedDocument document(NewDocument("everything.xmbl"));
  FillWithEverything(document);
  return Take(qor_udm_document_to_string(document, nullptr));
}

// Drops, doubles and moves whole elements, and gives others texts that they shouldn't have. The
// result is still XML, so the damage gets further than flipped bytes do.
void ShuffleElements(std::string& xml, std::mt19937& random) {
  // The tag is 15 characters long, so this hits the first digit after it, in about half of the
  // calls.
  if (random() % 2 != 0) xml[xml.find("<UDMFileFormat>") + 15] = '1';  // an older one is brought up
  // Among these are an empty text, a negative number, numbers beyond 32 bits, a list that
  // announces 2 entries and has 1, and cell rows with incomplete markers.
  const char* const texts[] = {"",     "0",          "-1",  "2 1", "99999999999 1",    "4294967295",
                               "1e99", "0xffff 0x1", "nan", "a b", "\n1\nZ3 1:\nZ9\n", "\n"};
  std::vector<std::string> lines;
  std::istringstream stream(xml);
  for (std::string line; std::getline(stream, line);) lines.push_back(line + "\n");
  for (unsigned n = 1 + random() % 20; n > 0; --n) {
    const size_t i = random() % lines.size();
    std::string& line = lines[i];
    // In two blanks followed by an ID element with the text 31, start is 6 and end is 8, so a
    // replacement hits exactly the 31.
    const size_t end = line.find("</");
    const size_t start = line.find('>') + 1;
    // Goes on just with lines that hold an opening tag, a text and a closing tag. A lone closing
    // tag has its end at the first character that isn't blank, a lone opening tag has no end at
    // all, and where a last cell stands before a closing tag, start lies behind end.
    if (line.find_first_not_of(' ') + 1 >= end || end == line.npos || start > end) continue;
    switch (random() % 6) {
      case 0:
        line.clear();
        break;
      case 1:
        line += line;
        break;
      case 2:
        // The partner is drawn from 1 to size - 2, so it is neither the first nor the last line.
        lines[i].swap(lines[1 + random() % (lines.size() - 2)]);
        break;
      // Three of the six draws end here, so a new text is the most frequent damage.
      default:
        line.replace(start, end - start, texts[random() % std::size(texts)]);
    }
  }
  xml.clear();
  for (const std::string& line : lines) xml += line;
}

TEST_F(DamagedInput, IsAnsweredAsXml) {
  const auto open = [](const std::string& bytes) {
    return qor_udm_document_from_string(nullptr, bytes.data(), bytes.size());
  };
  Run(Everything(), FlipBytes, open);
  Run(Everything(), ShuffleElements, open);
}

// Changes a few bytes and puts the sums of the headers right again.
void FlipBytesOfArchive(std::string& bytes, std::mt19937& random) {
  FlipBytes(bytes, random);
  // A tar file consists of blocks of 512 bytes, and a header has its owner's name at byte 265. A
  // block with qorudm there is taken for a header and gets a matching sum; otherwise the check of
  // the sum would stop most damage before the changed fields were read. A tail shorter than a
  // block is left alone.
  for (size_t i = 0; i + 512 <= bytes.size(); i += 512) {
    if (bytes.compare(i + 265, 6, "qorudm") == 0) SealHeader(&bytes[i]);
  }
}

TEST_F(DamagedInput, IsAnsweredAsArchive) {
  const TemporaryFolder folder;
  const std::string path = folder / "run.xmbl";
  {
    // The inner block closes the document before its file is spoiled. The empty attachment adds an
    // entry without data.
    const OwnedDocument document(NewDocument(path, true));
    AddColumn(document, {1, 2, 3});
    Attach(document, "a", std::string(100, 'a'));
    Attach(document, "b", "");
    ASSERT_TRUE(qor_udm_document_write(document, nullptr));
  }
  Run(TemporaryFolder::Read(path), FlipBytesOfArchive, [&](const std::string& bytes) {
    folder.Write("run.xmbl", bytes);
    const QorUdmDocumentId document = qor_udm_document_open(path.c_str());
    // What opens is used further: an attachment is read and the file is saved over itself. The
    // answers are ignored, since either may fail on damaged bytes.
    if (document != 0) {
      Attachment(document, "a");
      qor_udm_document_write(document, nullptr);
    }
    return document;
  });
}

TEST_F(DamagedInput, IsAnsweredAsCsv) {
  _QorUdmImportOptions options;
  options.format = kQorUdmFileCsv;
  options.new_document = NewInfo("data.xmbl");
  options.decimal_mark = '.';
  options.column_separator = ',';
  // Mixes a quoted name with doubled quotes, both kinds of line end, an empty cell, a quoted
  // number, nan and a last line without an end.
  const std::string sound = "Run 1:Time(s),\"a \"\"b\"\"\"\r\n1,2.5\r\n,\"-3e5\"\r\n4,nan\n5,6";
  const TemporaryFolder folder;
  Run(sound, FlipBytes, [&](const std::string& bytes) {
    const std::string path = folder.Write("data.csv", bytes);
    // The same bytes go in as a file and as a string. The lambda can return one document, so the
    // other is dealt with here.
    Use(qor_udm_document_import(path.c_str(), &options));
    return qor_udm_document_import_from_string(bytes.data(), bytes.size(), &options);
  });
}

}  // namespace
