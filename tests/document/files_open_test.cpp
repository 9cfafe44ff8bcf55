/*
 * Feeds small XML documents to the library and checks the opened document, the lines it logs and
 * the text it writes back. FromText passes a string in, OldDocument wraps sections in an old root
 * element, and OwnedDocument holds the id that comes back, where 0 means that nothing was opened.
 * Writing the document to a string again shows how the library settled names and references.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "document/internal/Document.h"
#include "tests/document/files_helpers.h"
#include "tests/document/temporary_folder.h"

namespace {

// With a null path, the document has to take its name from its own text. The id that comes back is
// the caller's to own.
QorUdmDocumentId FromText(const std::string& text, const char* path = nullptr) {
  return qor_udm_document_from_string(path, text.data(), static_cast<uint32_t>(text.size()));
}

// A document as an older application wrote it, with sections that the caller adds.
std::string OldDocument(const std::string& sections) {
  // Format 1 makes opening bring the document up to date, which shows as format 2 afterwards.
  return "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<Document><UDMFileFormat>1</UDMFileFormat>"
         "<Version>5.0</Version><FileName>old.xmbl</FileName><CreatorApp>4</CreatorApp>" +
         sections + "</Document>";
}

TEST(Open, ReadsCellsAndCountsIdsOn) {
  const OwnedDocument document(FromText(OldDocument(
      "<Blocks><Block><ID>1e9d-42</ID></Block><Block><ID>77777</ID></Block></Blocks>"  // names
      "<Page><PageTable><ID>12</ID></PageTable>"
      "<PageGraphCartesian><ID>60</ID><GraphPlotTraceIDPairs>2 31 32 31 33</GraphPlotTraceIDPairs>"
      "<UDMGraphPlotRightTraceIDPairs>1 31 33</UDMGraphPlotRightTraceIDPairs>"
      "</PageGraphCartesian></Page>"
      "<DataSet><ID>30</ID><BroadcastTo>1 7</BroadcastTo><DataSetName>Run 1</DataSetName>"
      "<DataColumn><ID>31</ID><ColumnGroupID>950</ColumnGroupID><ColumnDataType>0</ColumnDataType>"
      "<ColumnCells>\n1.5\nZ1 1:\nZ3 1:2.5\nword\n</ColumnCells></DataColumn>"
      "<DataColumn><ID>32</ID><ColumnDataType>0</ColumnDataType><ColumnCells></ColumnCells>"
      "</DataColumn>"
      "<DataColumn><ID>33</ID><ColumnDataType>4</ColumnDataType>"
      "<ColumnCells>\na &amp; b\nc\n</ColumnCells></DataColumn></DataSet>")));
  ASSERT_NE(document, 0u);
  // The highest id outside the blocks is the 950 that a ColumnGroupID mentions. Block ids are
  // names, so 77777 doesn't count.
  EXPECT_EQ(qor_udm_document_new_id(document), 951u);
  EXPECT_EQ(qor_udm_document_get_file_format(document), 2u);
  EXPECT_STREQ(qor_udm_document_get_info(document)->app_version, "5.0");

  // The lines give four rows: 1.5 without a flag, Z1 without a value and with flag 1, Z3 with the
  // value 2.5 and flag 2, and a word that is no number and has no flag.
  ASSERT_EQ(qor_udm_datacell_count(document, 31), 4u);
  const struct {
    double value;
    uint32_t flags;
  } cells[] = {{1.5, 0}, {NAN, 1}, {2.5, 2}, {NAN, 0}};
  for (uint32_t row = 0; row < 4; ++row) {
    // Starts at a value that no row expects, so a call that leaves flags alone is caught even
    // where 0 is right.
    uint32_t flags = 99;
    const double value = qor_udm_datacell_get_double_with_flags(document, 31, row, &flags);
    EXPECT_EQ(flags, cells[row].flags) << row;
    EXPECT_TRUE(value == cells[row].value || std::isnan(cells[row].value)) << row;
  }
  // Column 32 came without cells; this first row must survive the writing and reopening below.
  EXPECT_TRUE(qor_udm_datacell_set_double(document, 32, 0, false, 4));
  EXPECT_EQ(Take(qor_udm_datacell_get_string(document, 33, 0)), "a & b");

  uint32_t count = 0;
  const _QorUdmPlotInfo* plots = nullptr;
  // A list starts with its number of pairs: 2 31 32 31 33 gives (31, 32) and (31, 33) on the left,
  // and the right list adds (31, 33) again. The left plots come first, so plots[2] is the right
  // one.
  ASSERT_TRUE(qor_udm_page_graph_get_plots(document, 60, &count, &plots));
  ASSERT_EQ(count, 3u);
  EXPECT_EQ(plots[1].trace_column_id, 33u);
  EXPECT_TRUE(plots[2].right_axis);
  EXPECT_FALSE(plots[1].right_axis);

  const std::string text = Take(qor_udm_document_to_string(document, nullptr));
  // The 7 that the data set named is no id in this document; the written text names the table, 12,
  // in its place.
  EXPECT_NE(text.find("<BroadcastTo>1 12</BroadcastTo>"), text.npos);
  const OwnedDocument again(FromText(text));
  EXPECT_EQ(qor_udm_datacell_get_double(again, 32, 0), 4.0);
}

TEST(Open, KeepsBlankRowsWhateverEndsTheLinesAndWhereverTheyLie) {
  for (const std::string end : {"\n", "\r\n"}) {
    for (size_t padding = 3600; padding < 4100; ++padding) {  // across the edge of a buffer
      const OwnedDocument document(
          FromText("<!DOCTYPE Document><Document>" + std::string(padding, ' ') +
                   "<DataSet><ID>30</ID><DataColumn><ID>31</ID><ColumnDataType>4</ColumnDataType>" +
                   end + "<ColumnCells>" + end + " " + end + " " + end + "3.5" + end + "high" +
                   end + "</ColumnCells>" + end + "</DataColumn></DataSet></Document>"));
      // The two blank lines are rows of their own, which puts 3.5 at index 2.
      ASSERT_EQ(qor_udm_datacell_count(document, 31), 4u) << padding;
      ASSERT_EQ(Take(qor_udm_datacell_get_string(document, 31, 2)), "3.5") << padding;
      // Text shorter than the padding shows that blanks between elements aren't kept.
      ASSERT_LT(Take(qor_udm_document_to_string(document, nullptr)).size(), padding);
    }
  }
}

TEST(Open, GivesObjectsWithoutAnIdOfTheirOwnANewOne) {
  const OwnedDocument document(FromText(OldDocument(
      "<DataSet><DataColumn><ID>0</ID><ColumnCells>\n1\n</ColumnCells></DataColumn></DataSet>"
      "<DataSet><ID>5</ID></DataSet><DataSet><ID>5</ID></DataSet><DataSet><ID>-1</ID></DataSet>")));
  EXPECT_EQ(qor_udm_dataset_count(document), 4u);
  // Index 0 is the data set that kept 5. The value 1.0 shows that the one found here is the first
  // in the text, together with its column whose id was 0.
  const uint32_t first = qor_udm_dataset_get_nth(document, 1);  // after 5
  EXPECT_EQ(first, 102u);
  EXPECT_EQ(
      qor_udm_datacell_get_double(document, qor_udm_datacolumn_get_nth(document, first, 0), 0),
      1.0);
  EXPECT_GT(qor_udm_document_new_id(document), 100u);
  // As an unsigned number, -1 would be 4294967295; it must not drag the count up there.
  EXPECT_LT(qor_udm_document_new_id(document), 1000u);
}

TEST(Open, GivesNoBlockTheIdOfADataMark) {
  // Block ids come from a counter outside the document. The mark claims the number after the one
  // just drawn, which the block, read first, could otherwise get.
  const uint32_t id = udm::next_block_id() + 1;
  const OwnedDocument document(FromText(
      OldDocument("<Blocks><Block><ID>name</ID></Block></Blocks><DataMarks><DataMark><ID>" +
                  std::to_string(id) + "</ID></DataMark></DataMarks>")));
  EXPECT_EQ(qor_udm_datamark_get_nth(document, 0), id);
}

// What is left of a removed column must not turn to a new one.
TEST(Open, GivesNoIdAgainThatIsStillNamed) {
  // The document also holds a table with id 110, so a mention that is passed over leaves 111 as
  // the next id, as with the two huge ones at the end. In a list the largest counts wherever it
  // stands: 123 127 125 gives 128.
  const struct {
    const char* mention;
    uint32_t next;
  } cases[] = {
      {"<ErrorBarColumnId>120</ErrorBarColumnId>", 121},
      {"<HistogramInfoColumnBindings>123 127 125</HistogramInfoColumnBindings>", 128},
      {"<DataMarks><DataMark><DatasetId>130</DatasetId></DataMark></DataMarks>", 131},
      {"<PageMovie><VAMovieDataSetID>140</VAMovieDataSetID></PageMovie>", 141},
      {"<MBLChannelMatch0>140</MBLChannelMatch0>", 141},
      {"<ErrorBarColumnId>4294967295</ErrorBarColumnId>", 111},
      {"<ErrorBarColumnId>2147483647</ErrorBarColumnId>", 111},
  };
  for (const auto& [mention, next] : cases) {
    const OwnedDocument document(FromText(
        OldDocument("<Page><PageTable><ID>110</ID></PageTable></Page>" + std::string(mention))));
    EXPECT_EQ(qor_udm_document_new_id(document), next) << mention;
  }
}

TEST(Open, NotesThatBlocksOrDataMarksAreMissing) {
  for (const bool has_blocks : {false, true}) {
    // Declared before the document, so that it is there when loading writes its lines.
    const LogLines log;
    const OwnedDocument document(FromText(OldDocument(has_blocks ? "<Blocks/>" : "<DataMarks/>")));
    EXPECT_TRUE(log.Contain("4 qor_udm_document_load, "));
    // An empty Blocks element counts as present, so the note about blocks is expected just in the
    // other round.
    EXPECT_EQ(log.Contain("hasn't any blocks"), !has_blocks);
    EXPECT_EQ(log.Contain("hasn't any data marks"), has_blocks);
  }
}

TEST(Open, NamesADocumentThatHasNoName) {
  for (const char* text : {"<Document><FileName></FileName></Document>", "<Document/>"}) {
    const OwnedDocument document(FromText(text));
    const std::string written = Take(qor_udm_document_to_string(document, nullptr));
    EXPECT_NE(written.find("<FileName>Untitled.xmbl<"), written.npos) << written;
  }
  // A name in the text loses its folders, and its foreign extension is replaced.
  const OwnedDocument outside(FromText("<Document><FileName>../a/b.txt</FileName></Document>"));
  EXPECT_NE(Take(qor_udm_document_to_string(outside, nullptr)).find("<FileName>b.xmbl<"),
            std::string::npos);
  const OwnedDocument document(FromText("<Document/>", "/data/run1.xmbl"));
  const std::string written = Take(qor_udm_document_to_string(document, nullptr));
  EXPECT_NE(written.find("<FileName>run1.xmbl<"), written.npos) << written;
}

TEST(Open, AnswersWhatIsNoDocument) {
  // The first would grow to just 50 letters and is refused all the same. The next two name an
  // outside file through a general and a parameter entity, the fourth declares a namespace through
  // a default attribute, and the last three are unfinished, no XML and empty.
  const std::string bombs[] = {
      "<!DOCTYPE Document [<!ENTITY a \"aaaaaaaaaa\"><!ENTITY b \"&a;&a;&a;&a;&a;\">]>"
      "<Document><Version>&b;</Version></Document>",
      "<!DOCTYPE Document [<!ENTITY a SYSTEM \"file:///etc/passwd\">]>"
      "<Document><Version>&a;</Version></Document>",
      "<!DOCTYPE Document [<!ENTITY % a SYSTEM \"file:///etc/passwd\"> %a;]><Document/>",
      "<!DOCTYPE Document [<!ATTLIST a xmlns:b CDATA \"long\">]><Document><a/><a/></Document>",
      "<Document>",
      "no document",
      "",
  };
  const TemporaryFolder folder;
  for (const std::string& bomb : bombs) {
    EXPECT_EQ(FromText(bomb), 0u) << bomb;
    EXPECT_EQ(qor_udm_document_open(folder.Write("bomb", bomb).c_str()), 0u) << bomb;
  }
  EXPECT_EQ(qor_udm_document_open(nullptr), 0u);
  EXPECT_EQ(qor_udm_document_open((folder / "missing").c_str()), 0u);
  // This is the folder itself, which exists but holds no document.
  EXPECT_EQ(qor_udm_document_open((folder / "").c_str()), 0u);
  EXPECT_EQ(qor_udm_document_from_string(nullptr, nullptr, 5), 0u);
  EXPECT_EQ(qor_udm_document_import("x", nullptr), 0u);
  _QorUdmImportOptions options;
  options.format = 3;
  EXPECT_EQ(qor_udm_document_import("x", &options), 0u);
  EXPECT_EQ(qor_udm_document_import_from_string("x", 1, &options), 0u);
}

}  // namespace
