/*
 * Checks how documents are written as CSV and read back, both through memory and through files.
 * Export and Import wrap the two directions for text in memory, and Content turns the first data
 * set into one line of text, so that a whole import can be compared at once. The decimal mark and
 * the separator are passed separately in both directions and may even be the same character. The
 * last test sends many rows through both directions and expects the very same numbers.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>

#include "document/internal/Csv.h"
#include "document/qor_udm_cells.h"
#include "document/qor_udm_page.h"
#include "tests/document/DataFixture.h"

using testing::ElementsAre;

namespace {

// The text is handed over in a buffer that the caller frees with std::free. A failure gives
// (failed), which keeps it apart from an empty document, whose export succeeds with no text.
std::string Export(QorUdmDocumentId document, char decimal_mark = '.', char separator = ',') {
  char* text = nullptr;
  uint32_t length = 0;
  if (!udm::qor_udm_document_as_csv_internal(document, nullptr, decimal_mark, separator, &text,
                                             &length))
    return "(failed)";
  const std::string result(text, length);
  std::free(text);
  return result;
}

bool Import(QorUdmDocumentId document, const std::string& text, char decimal_mark = '.',
            char separator = ',') {
  return udm::parse_csv_buffer(document, text.data(), static_cast<uint32_t>(text.size()),
                               decimal_mark, separator);
}

// The columns of the first data set as "name:rows;".
std::string Content(QorUdmDocumentId document) {
  std::string content;
  for (uint32_t column : udm::ColumnIds(document, qor_udm_dataset_get_nth(document, 0))) {
    _QorUdmDatacolumnInfo info;
    qor_udm_datacolumn_get_info(document, column, &info);
    // The inner parentheses make a std::string first; without them a name and a literal, both
    // plain pointers, would be added.
    content += info.name + (":" + Rows(document, column)) + ";";
    qor_udm_datacolumn_info_destroy(&info);
  }
  return content;
}

}  // namespace

TEST(CsvExport, WritesOrdinaryDatasetsSideBySide) {
  const LogLines log;
  const TestDocument document;
  EXPECT_EQ(Export(document), "");
  const uint32_t run = AddDataset(document, "Run 1");
  _QorUdmDatacolumnInfo info = ColumnInfo("Position");
  info.units = "m";
  const uint32_t position = qor_udm_datacolumn_add(document, run, &info);
  // The missing number becomes an empty field, and 0.1 is written with 17 significant digits,
  // enough to read back the same double.
  const double values[] = {1.5, NAN, 0.1};
  qor_udm_datacell_set_doubles(document, position, 0, values, 3, true);
  // Being struck does not keep a cell out of the export: 1.5 is still written.
  qor_udm_datacell_set_struck(document, position, true, 0);
  // A data set of this kind is left out of the export altogether.
  AddColumn(document, AddDataset(document, "FFT", kQorUdmDatasetFFT), "hidden", {1});
  // The quotes in this name force the header field into quotes and are doubled inside it. With
  // four rows against three, the last line starts with an empty field.
  AddColumn(document, AddDataset(document, "a,\"b\""), "c", {1, 2, 3, 4});
  EXPECT_EQ(Export(document),
            "Run 1:Position(m),\"a,\"\"b\"\":c\"\n1.5,1\n,2\n0.10000000000000001,3\n,4\n");
  EXPECT_EQ(Export(document, ',', ';').substr(0, 39),
            "Run 1:Position(m);\"a,\"\"b\"\":c\"\n1,5;1\n;2\n");
  // When the decimal mark is also the separator, all numbers are quoted, even 1, which has no
  // decimals.
  EXPECT_THAT(Export(document, ',', ','), testing::HasSubstr("\n\"1,5\",\"1\"\n"));
  EXPECT_THAT(Export(document, ';', ';'), testing::HasSubstr("\n\"1;5\";\"1\"\n"));

  _QorUdmExportOptions options;
  options.format = kQorUdmFileCsv;
  char* const text = qor_udm_document_export_to_string(document, nullptr, &options);
  EXPECT_EQ(text, Export(document));
  std::free(text);
}

TEST(CsvExport, KeepsTheNumbersOfATextColumnAndALineFeedInAName) {
  const LogLines log;
  const TestDocument document;
  const uint32_t column =
      AddColumn(document, AddDataset(document, "Run"), "a\nb", {1.5, 2, 3, NAN});
  qor_udm_datacell_set_struck(document, column, true, 2);
  ASSERT_TRUE(qor_udm_datacolumn_set_data_type(document, column, kQorUdmDataText));
  // 1o is not a number, so row 1 is exported as an empty line, while 1.5 and the struck 3 remain.
  ASSERT_TRUE(qor_udm_datacell_set_string(document, column, 1, "1o"));
  EXPECT_EQ(Export(document), "\"Run:a\nb\"\n1.5\n\n3\n\n");
}

TEST(CsvExport, ReplacesAFileOnlyByData) {
  const LogLines log;
  const std::string path = testing::TempDir() + "data_csv_export.csv";
  const auto write = [&](QorUdmDocumentId document) {
    return udm::qor_udm_document_as_csv_internal(document, path.c_str(), '.', ',', nullptr,
                                                 nullptr);
  };
  const TestDocument document;
  AddColumn(document, AddDataset(document, "Run 1"), "a", {1, 2});
  EXPECT_TRUE(write(document));
  // Writing an empty document to a file fails, although its export to memory succeeds. The import
  // below shows that the data written before is still there.
  EXPECT_FALSE(write(TestDocument()));
  const TestDocument copy;
  EXPECT_TRUE(udm::parse_csv_file(copy, path.c_str(), '.', ','));
  EXPECT_EQ(Content(copy), "Run 1:a:1|2|;");
  std::remove(path.c_str());
}

TEST(CsvImport, MakesColumnsAndAGraph) {
  const LogLines log;
  const TestDocument document;
  ASSERT_TRUE(Import(document, "a,b\n1,2\n3,4\n"));
  EXPECT_EQ(Content(document), "a:1|3|;b:2|4|;");
  _QorUdmDatasetInfo dataset;
  EXPECT_TRUE(qor_udm_dataset_get_info(document, qor_udm_dataset_get_nth(document, 0), &dataset));
  EXPECT_STREQ(dataset.name, "CSV dataset");
  EXPECT_TRUE(dataset.latest);
  qor_udm_dataset_info_destroy(&dataset);

  _QorUdmGraphInfo graph;
  // Importing from memory also makes a graph, whose ranges come from the data: x runs from 1 to 3
  // as in column a, y from 2 to 4 as in column b.
  const uint32_t graph_id = qor_udm_page_graph_get_nth(document, 0);
  ASSERT_TRUE(qor_udm_page_graph_get_info(document, graph_id, &graph));
  EXPECT_EQ(graph.x_min, 1);
  EXPECT_EQ(graph.x_max, 3);
  EXPECT_EQ(graph.y_min, 2);
  EXPECT_EQ(graph.y_max, 4);
  qor_udm_graph_info_destroy(&graph);
}

TEST(CsvImport, ReadsWhatOthersWrite) {
  // Unreadable or missing cells become empty ones, shown as Z1 1:. With a decimal point, 1,234.50
  // is read as 1234.5, but 1,234 alone stays empty. Surplus cells are dropped and short rows
  // filled up: from 1,2,3 the 3 is lost, and a row with just 4 leaves b empty. A leading byte
  // order mark or sep= line is skipped.
  const struct {
    const char* text;
    char decimal_mark;
    char separator;
    const char* content;
  } cases[] = {
      {"a,b\r\n1,\r\n3,4\r\n", '.', ',', "a:1|3|;b:Z1 1:|4|;"},
      {"\xEF\xBB\xBF\"a\",b\n1,2\n3,4", '.', ',', "a:1|3|;b:2|4|;"},
      {"a;b\n1,5;-2,5e3\n", ',', ';', "a:1.5|;b:-2500|;"},
      {"a,b\n\"1,5\",\"2\"\n", ',', ',', "a:1.5|;b:2|;"},
      {"\"a\"\"b\",\"x,y\"\nabc,NaN\n", '.', ',', "a\"b:Z1 1:|;x,y:Z1 1:|;"},
      {"a,b\nn/a, \ninfo,-inf\n", '.', ',', "a:Z1 1:|Z1 1:|;b:Z1 1:|-inf|;"},
      {"\"a\nb\",c,d\n1,\"x\r\n\"\"y\"\",\",2\n3,,4\n", '.', ',',
       "a\nb:1|3|;c:Z1 1:|Z1 1:|;d:2|4|;"},
      {"size 5\",b\n1\",2\n3,4\n", '.', ',', "size 5\":1|3|;b:2|4|;"},
      {"\"a\"x,b\r1,2\r\r\n3,4\r", '.', ',', "ax:1|3|;b:2|4|;"},
      {"a,b\n1,2,3\n4\n 5 ,+6\n", '.', ',', "a:1|4|5|;b:2|Z1 1:|6|;"},
      {"a\tb\n1\t2x\n\n", '.', '\t', "a:1|Z1 1:|;b:2|Z1 1:|;"},
      {"a;b\n1,234.50;1,234\n-12,345,678.5 kg;1.234,5\n", '.', ';',
       "a:1234.5|-12345678.5|;b:Z1 1:|Z1 1:|;"},
      {"a;b\n1.234,50;1.5\n0.123,5;12.34,5\n", ',', ';', "a:1234.5|Z1 1:|;b:1.5|Z1 1:|;"},
      {"sep=,\n\"a\", \"b\"\n\"1\", \"2\"\n", '.', ',', "a:1|;b:2|;"},
  };
  const LogLines log;
  for (const auto& [text, decimal_mark, separator, content] : cases) {
    const TestDocument document;
    EXPECT_TRUE(Import(document, text, decimal_mark, separator)) << text;
    EXPECT_EQ(Content(document), content) << text;
  }
  EXPECT_TRUE(log.Contain("Expected 2 columns, but row has 3"));
  const TestDocument document;
  EXPECT_FALSE(Import(document, "\"never closed\n1\n"));
  EXPECT_FALSE(Import(document, "a,b\n1,\"cut off\n2,3\n"));
  // This is UTF-16 text, two bytes for each of seven characters. The length 14 has to be given
  // because the string would otherwise end at the first zero byte, and the literal is split so
  // that \0 and a following digit do not merge into one escape.
  EXPECT_FALSE(Import(document, std::string("a\0,\0b\0\n\0"
                                            "1\0,\0"
                                            "2\0",
                                            14)));
  EXPECT_FALSE(Import(document, std::string(1'000'000, ',')));
}

TEST(CsvImport, ReadsFiles) {
  const LogLines log;
  const std::string path = testing::TempDir() + "data_csv_test.csv";
  // A line of this length in a file makes the import fail as a whole.
  const std::string long_line(2100, '1');
  const struct {
    std::string text;
    bool read;
  } cases[] = {{"a,b\r\n1,2\r\n3,4", true}, {"", false}, {"a,b\n" + long_line + "\n", false}};
  for (const auto& [text, read] : cases) {
    std::FILE* file = std::fopen(path.c_str(), "w");
    std::fputs(text.c_str(), file);
    std::fclose(file);
    const TestDocument document;
    EXPECT_EQ(udm::parse_csv_file(document, path.c_str(), '.', ','), read) << text.substr(0, 20);
    if (read) {
      EXPECT_EQ(Content(document), "a:1|3|;b:2|4|;");
      // Unlike an import from memory, reading a file adds no graph.
      EXPECT_EQ(qor_udm_page_graph_count(document), 0u);
    }
  }
  std::remove(path.c_str());
}

TEST(CsvExport, ReadsBackWithManyRows) {
  const LogLines log;
  const TestDocument document;
  const uint32_t run = AddDataset(document, "Run 1");
  std::vector<double> values(10000);
  // Most sevenths have no exact binary or short decimal form, so a loss of digits in the text
  // would show in the comparison.
  for (size_t i = 0; i < values.size(); ++i) values[i] = static_cast<double>(i) / 7;
  AddColumn(document, run, "a", values);
  // With one row against 10000, nearly all lines end in an empty field for b.
  AddColumn(document, run, "b", {1});
  const std::string text = Export(document);
  const TestDocument copy;
  ASSERT_TRUE(Import(copy, text));
  const std::vector<uint32_t> columns = udm::ColumnIds(copy, qor_udm_dataset_get_nth(copy, 0));
  ASSERT_EQ(columns.size(), 2u);
  // One element more than there are rows, so that a surplus row would raise the count that Read
  // returns. The spare element is removed before the values are compared.
  std::vector<double> read(values.size() + 1);
  EXPECT_EQ(udm::PinnedColumn(copy, columns[0]).Read(0, read), values.size());
  read.pop_back();
  EXPECT_EQ(read, values);
}
