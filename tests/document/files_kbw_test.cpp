/*
 * Checks the import of experiments stored as JSON fragments in one file: a header of 1024 bytes
 * gives the size of a table of contents, and the table gives the offset and size of each fragment
 * behind it. File() builds such bytes from a map, as 8-bit text or as UTF-16, and Import() turns
 * them into a document or returns 0. The tests first check what arrives from intact files. Then
 * they cut, empty or damage the bytes and check when the import has to fail.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <map>
#include <string>

#include "tests/document/damaged_input.h"
#include "tests/document/files_helpers.h"
#include "tests/document/temporary_folder.h"

namespace {

using Fragments = std::map<std::string, std::string>;

// Writes UTF-16 with the low byte first and no byte order mark. The input must be valid UTF-8 with
// sequences of one or two bytes, since a longer one would be decoded wrongly.
std::string Utf16(const std::string& utf8) {
  std::string wide;
  for (size_t i = 0; i < utf8.size(); ++i) {
    unsigned char c = static_cast<unsigned char>(utf8[i]);
    // Ü is C3 9C: the low five bits of the first byte, shifted by six, give C0, and the low six
    // bits of the second give 1C, together DC. The increment steps over the second byte.
    unsigned unit = c < 0x80 ? c : (c & 0x1F) << 6 | (utf8[++i] & 0x3F);  // up to U+07FF
    wide += static_cast<char>(unit & 0xFF);
    wide += static_cast<char>(unit >> 8);
  }
  return wide;
}

// A whole file. `past_end` names a fragment that the table of contents makes too long.
std::string File(const Fragments& fragments, bool wide, const std::string& past_end = "") {
  const auto encode = [&](const std::string& text) { return wide ? Utf16(text) : text; };
  std::string toc = "{";
  std::string body;
  for (const auto& [name, text] : fragments) {
    // Encoded before it is measured, because offsets and sizes count bytes, and UTF-16 takes two
    // for each character used here.
    const std::string bytes = encode(text);
    // Four billion still fits in 32 bits but lies far beyond the end of the input.
    const size_t size = name == past_end ? 4'000'000'000 : bytes.size();
    // The table is just "{" before the first entry, so a length above 1 means that a comma is due.
    // The offset counts from the start of the body, where the first fragment has 0.
    toc += (toc.size() > 1 ? ", \"" : "\"") + name +
           "\": {\"offset\": " + std::to_string(body.size()) +
           ", \"size\": " + std::to_string(size) + "}";
    body += bytes;
  }
  // The table is closed and encoded before the header is written, since tocSize must be its final
  // length in bytes.
  toc = encode(toc + "}");
  std::string header = encode("{\"tocSize\": " + std::to_string(toc.size()) + "}");
  header.resize(1024, '\0');
  return header + toc + body;
}

// Returns 0 if the import fails. Otherwise the caller owns the document.
QorUdmDocumentId Import(const std::string& bytes) {
  _QorUdmImportOptions options;
  options.format = kQorUdmFileJson;
  options.new_document = NewInfo("imported.xmbl");
  return qor_udm_document_import_from_string(bytes.data(), static_cast<uint32_t>(bytes.size()),
                                             &options);
}

// Mixes the forms that the import has to cope with: ids as numbers and as text, data sets out of
// order and one without a position, a null among the values, and values given as an object instead
// of a list.
const Fragments kExperiment = {
    {"dc-settings", R"({"stateName": "time-based", "stateParams": {"duration": 10, "delta": 0.5,
        "triggering": {"enabled": true, "slope": -1, "threshold": 3, "prestore": 4}}})"},
    {"datasets", R"([{"id": "2", "position": 3, "name": "Third"}, {"id": 1, "name": "Last"},
        {"id": 3, "position": 1, "name": "First"}])"},
    {"columns", R"([
        {"id": 5, "setID": 3, "groupID": 9, "name": "Time", "units": "s", "type": "time",
         "values": [0, 1, 2]},
        {"id": "6", "setID": "3", "groupID": 10, "name": "Temp", "units": "\u00b0C", "type": "sensor",
         "pureName": "Temperature", "sensorId": 77, "preferredColor": "#ff0000",
         "formatStr": "%.3f", "values": [1, null, 3]},
        {"id": 7, "setID": 3, "groupID": 11, "name": "Ü", "type": "wavelength",
         "values": {"a": 1, "b": "2", "c": ""}}])"},
    {"viewprefs", R"({"meters": [{"meterId": 8, "name": "Temperature"}]})"},
};

// These fragments refer to columns 5, 6 and 7 of kExperiment, so they are of use only when merged
// with it. The point [3] lacks its second number on purpose.
const Fragments kGraphs = {
    {"graphprefsmanager", R"({"graphMaps": [{"prefs": {"id": 1, "enabled": true, "values":
      {"baseColumnID": 5, "leftTraceColIDs": [6, "7"], "baseRange": {"min": 0, "max": 2}}},
      "selections": [{"fitType": "SINE", "statsEnabled": true}]}]})"},
    {"rawTraces", R"([{"id": 1, "type": "graph-match", "name": "Match",
      "matchType": "Temperature", "points": [[0, 1], [1, 2], [3]]}, {"id": 2, "type": "other"}])"},
};

// The name is copied before the info is destroyed, because the string goes with it.
std::string Name(QorUdmDocumentId document, uint32_t dataset) {
  _QorUdmDatasetInfo info;
  qor_udm_dataset_get_info(document, dataset, &info);
  const std::string name = info.name != nullptr ? info.name : "(none)";
  qor_udm_dataset_info_destroy(&info);
  return name;
}

TEST(ImportedJson, ReadsBothEncodings) {
  for (const bool wide : {false, true}) {
    SCOPED_TRACE(wide ? "UTF-16" : "8-bit");
    const OwnedDocument document(Import(File(kExperiment, wide)));
    ASSERT_NE(document, 0u);
    ASSERT_EQ(qor_udm_dataset_count(document), 3u);
    const std::string text = Take(qor_udm_document_to_string(document, nullptr));
    const size_t first = text.find(">First<");
    const size_t third = text.find(">Third<");
    // Saved by position: First has 1, Third has 3, and Last, which has none, comes at the end. The
    // file lists them as Third, Last, First.
    EXPECT_LT(first, third);
    EXPECT_LT(third, text.find(">Last<"));

    // The ids follow the order in which the file names the objects.
    const uint32_t dataset = qor_udm_dataset_get_nth(document, 2);
    EXPECT_EQ(Name(document, dataset), "First");
    ASSERT_EQ(qor_udm_datacolumn_count(document, dataset), 3u);
    const uint32_t column = qor_udm_datacolumn_get_nth(document, dataset, 1);
    _QorUdmDatacolumnInfo info;
    ASSERT_TRUE(qor_udm_datacolumn_get_info(document, column, &info));
    EXPECT_STREQ(info.name, "Temp");
    EXPECT_STREQ(info.units, "°C");
    // The three digits come from the format "%.3f", and the full red below from the color #ff0000.
    EXPECT_EQ(info.precision_digits, 3u);
    EXPECT_EQ(info.color.red, 1.0);
    EXPECT_EQ(info.row_count, 3u);
    qor_udm_datacolumn_info_destroy(&info);
    EXPECT_EQ(qor_udm_datacell_get_double(document, column, 0), 1.0);
    // The null keeps its row, which is why the row count above is 3, but its cell is empty.
    EXPECT_TRUE(qor_udm_datacell_is_empty(document, column, 1));
    EXPECT_NE(qor_udm_sensor_for_column(document, column), 0u);
    // The meter in "viewprefs" carries the column's pureName, Temperature, and not its name, Temp.
    EXPECT_NE(qor_udm_page_meter_for_column(document, column), 0u);
    // The values of this column are the members of an object, taken in their order. The text "2"
    // becomes a number in row 1, and the empty text leaves row 2 empty.
    const uint32_t spectrum = qor_udm_datacolumn_get_nth(document, dataset, 2);
    EXPECT_EQ(qor_udm_datacell_get_double(document, spectrum, 1), 2.0);
    EXPECT_TRUE(qor_udm_datacell_is_empty(document, spectrum, 2));

    _QorUdmMBLBrainInfo settings;
    ASSERT_TRUE(qor_udm_mbl_brain_get_info(document, &settings));
    // The duration of 10 and the pre-trigger value of 4 below are the ones in "dc-settings".
    EXPECT_EQ(settings.max_duration, 10.0);
    EXPECT_EQ(settings.time_unit, kQorUdmTimeUnitMilliseconds);
    EXPECT_EQ(settings.trigger_type, 1u);
    EXPECT_EQ(settings.pre_trigger_data, 4u);
    qor_udm_mbl_brain_info_destroy(&settings);
  }
}

TEST(ImportedJson, CountsIdsOnWithRoomToSpare) {
  // A new document has used 101 and 102; the data sets take 103 to 140.
  std::string datasets;
  for (int i = 1; i <= 38; ++i) {
    datasets += (i > 1 ? ", {\"id\": " : "[{\"id\": ") + std::to_string(i) + "}";
  }
  const OwnedDocument document(Import(File({{"datasets", datasets + "]"}}, false)));
  // 140 is the last id in use, and the next new one is 191, so 50 ids in between stay free.
  EXPECT_EQ(qor_udm_document_new_id(document), 191u);
}

TEST(ImportedJson, ReadsGraphsAndTracesDrawnByHand) {
  Fragments fragments = kExperiment;
  fragments.insert(kGraphs.begin(), kGraphs.end());
  const OwnedDocument document(Import(File(fragments, false)));
  ASSERT_EQ(qor_udm_page_graph_count(document), 1u);
  const uint32_t graph = qor_udm_page_graph_get_nth(document, 0);
  // The single selection of the graph yields both the statistics here and the function model
  // below, as it has statsEnabled and a fitType.
  ASSERT_EQ(qor_udm_page_graph_statistics_count(document, graph), 1u);
  ASSERT_EQ(qor_udm_page_graph_function_model_count(document, graph), 1u);
  _QorUdmFunctionInfo fit;
  const uint32_t model = qor_udm_page_graph_function_model_get_nth(document, graph, 0);
  ASSERT_TRUE(qor_udm_page_graph_function_model_get_info(document, model, &fit));
  EXPECT_EQ(fit.equation_type, 32u);
  // The selection names no range, so this is 0 and not the 2 of the graph's baseRange.
  EXPECT_EQ(fit.range_max, 0.0);
  qor_udm_function_info_destroy(&fit);

  // Stays 0 if no data set has the name of the trace, and the column count below then fails.
  uint32_t match = 0;
  for (uint32_t i = 0; i < qor_udm_dataset_count(document); ++i) {
    const uint32_t dataset = qor_udm_dataset_get_nth(document, i);
    if (Name(document, dataset) == "Match") match = dataset;
  }
  ASSERT_EQ(qor_udm_datacolumn_count(document, match), 2u);
  const char* names[] = {"Time", "Temp"};  // lent by the columns that it was matched against
  for (uint32_t i = 0; i < 2; ++i) {
    _QorUdmDatacolumnInfo info;
    const uint32_t column = qor_udm_datacolumn_get_nth(document, match, i);
    ASSERT_TRUE(qor_udm_datacolumn_get_info(document, column, &info));
    EXPECT_STREQ(info.name, names[i]);
    // Three points are listed, but the one without a second number is left out of both columns.
    EXPECT_EQ(info.row_count, 2u);
    qor_udm_datacolumn_info_destroy(&info);
  }
}

TEST(ImportedJson, ReadsNothingOutsideTheInput) {
  for (const bool wide : {false, true}) {
    // The table claims far too many bytes for "columns", so reading has to be held back by the
    // real end of the input.
    const std::string file = File(kExperiment, wide, "columns");
    // The copy ends where the input ends, so that a sanitizer sees every step beyond.
    for (const size_t size : {file.size(), file.size() - 40, size_t{1100}, size_t{1024}}) {
      const std::vector<char> bytes(file.begin(), file.begin() + size);
      const OwnedDocument document(Import(std::string(bytes.begin(), bytes.end())));
      // The whole input still gives a document, despite the overlong fragment. The cuts hit the
      // last fragment, the table and the end of the header, and each must give 0.
      EXPECT_EQ(document != 0, size == file.size()) << size;
    }
    // One byte less than a header.
    EXPECT_EQ(Import(file.substr(0, 1023)), 0u);
  }
  // A readable header that announces an empty table. The all-zero input below has no header text
  // at all.
  std::string no_table = "{\"tocSize\": 0}";
  no_table.resize(2000, ' ');
  EXPECT_EQ(Import(no_table), 0u);
  EXPECT_EQ(Import(std::string(2000, '\0')), 0u);
}

TEST(ImportedJson, FailsWhenItsDataCannotBeRead) {
  for (const bool wide : {false, true}) {
    // With a single fragment, cutting 200 bytes off the end is sure to hit the columns.
    const std::string file = File({{"columns", kExperiment.at("columns")}}, wide);
    // The temporary owner frees the document at the end of this statement.
    EXPECT_NE(OwnedDocument(Import(file)), 0u);
    EXPECT_EQ(Import(file.substr(0, file.size() - 200)), 0u);
    EXPECT_EQ(Import(File({{"datasets", "rubbish"}}, wide)), 0u);
    // Broken view preferences are no reason to fail, unlike the unreadable data sets above.
    EXPECT_NE(OwnedDocument(Import(File({{"columns", "[]"}, {"viewprefs", "{"}}, wide))), 0u);
  }
}

TEST(ImportedJson, OpensFromAFile) {
  const TemporaryFolder folder;
  _QorUdmImportOptions options;
  options.format = kQorUdmFileJson;
  options.new_document = NewInfo("imported.xmbl");
  for (const bool wide : {false, true}) {
    const std::string path = folder.Write("experiment", File(kExperiment, wide));
    // The same bytes as in the tests from memory, now read through a path. The options are used
    // again for each call, the failing ones below included.
    const OwnedDocument document(qor_udm_document_import(path.c_str(), &options));
    EXPECT_EQ(qor_udm_dataset_count(document), 3u);
  }
  EXPECT_EQ(qor_udm_document_import((folder / "missing").c_str(), &options), 0u);
  EXPECT_EQ(qor_udm_document_import(folder.Write("empty", "").c_str(), &options), 0u);
}

TEST_F(DamagedInput, IsAnsweredAsJson) {
  Fragments fragments = kExperiment;
  // Adding the graph fragments lets the damage reach the reading of graphs and traces too.
  fragments.insert(kGraphs.begin(), kGraphs.end());
  for (const bool wide : {false, true}) {
    // The lambda hands over the bare id. An OwnedDocument inside it would free the document before
    // Run gets to see it.
    Run(File(fragments, wide), FlipBytes, [](const std::string& bytes) { return Import(bytes); });
  }
}

}  // namespace
