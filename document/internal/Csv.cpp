/*
 * Turns CSV text into the columns of a new document, and a document's ordinary columns back into
 * CSV text. Both import functions hand their text to an ImportedTable, whose Read makes a column
 * for each header name, gathers the rows in a block and appends that block column by column. The
 * number ranges it collects on the way serve AddGraph, which needs a Read that succeeded. Export
 * works on a copy of the columns and builds the whole text in memory before it hands it over or
 * replaces a file.
 */
#include "document/internal/Csv.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>

#include "document/internal/Cells.h"
#include "document/internal/Column.h"
#include "document/internal/CsvText.h"
#include "document/internal/Log.h"
#include "document/qor_udm_cells.h"
#include "document/qor_udm_page.h"
#include "src/platform/Files.h"

namespace udm {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// The longest line that is read from a file, without its line feed.
constexpr size_t kLongestFileLine = 2046;

// As many as a spreadsheet has. A line of a million separators would take hours and all memory.
constexpr size_t kMostColumns = 16384;

// Starts inverted, so the first number sets both ends. NaN fails both comparisons, so empty cells
// leave the range alone; without a single number, min stays above max.
struct Range {
  double min = std::numeric_limits<double>::max();
  double max = std::numeric_limits<double>::lowest();
  void Include(double value) {
    if (value < min) min = value;
    if (value > max) max = value;
  }
};

// The columns of the new document's one data set. Rows are gathered and appended to the columns a
// block at a time.
class ImportedTable {
 public:
  explicit ImportedTable(QorUdmDocumentId document) : mDocument(document) {}

  // A file has a limit on the length of its rows; a buffer has none, but its columns get a
  // precision and colors.
  enum class Origin { kBuffer, kFile };

  // Makes the columns and fills them. False for a text that can't be read whole.
  bool Read(std::string_view text, char decimal_mark, char separator, Origin origin);

  void AddGraph() const;

 private:
  bool Create(const std::vector<std::string>& names, bool with_appearance);
  bool AddRow(CsvReader& reader, char decimal_mark);

  // Appends the rows that are still gathered.
  bool Flush();

  QorUdmDocumentId mDocument;
  std::vector<uint32_t> mIds;
  // Runs parallel to mIds: entry i appends to the column mIds[i].
  std::vector<PinnedColumn> mColumns;
  size_t mBlockRows = 0;
  // Rows gathered but not yet appended; below mBlockRows whenever AddRow returns.
  size_t mRows = 0;
  // Row r of column i is at i * mBlockRows + r, so that Flush can pass each column as one
  // contiguous span.
  std::vector<double> mBlock;  // mBlockRows values of each column
  // The first column's range; mY spans all the others together.
  Range mX;
  Range mY;
};

bool ImportedTable::Read(std::string_view text, char decimal_mark, char separator, Origin origin) {
  // Skips a byte order mark and a leading "sep=;" line. That line's separator counts only if the
  // caller passed 0.
  text = csv_table(text, &separator);
  while (text.ends_with('\0')) text.remove_suffix(1);
  // NULs at the end, such as a counted terminator, are gone by now. One further in, as UTF-16 text
  // has, refuses the import.
  if (text.find('\0') != text.npos) {
    UDM_LOG(kLogError, "Malformed CSV, not 8-bit text.");
    return false;
  }
  if (!text.ends_with('\n')) UDM_LOG(kLogProgress, "Malformed CSV, missing trailing \\n.");

  CsvReader reader(text, separator);
  const bool is_file = origin == Origin::kFile;
  std::vector<std::string> names;
  // Takes the header row and leaves the reader at the first row of numbers.
  reader.Texts([&](std::string_view name) { names.emplace_back(name); });
  if (is_file && (text.empty() || reader.RowLength() > kLongestFileLine)) {
    UDM_LOG(kLogError, "Malformed CSV. Line too long?");
    return false;
  }
  if (!Create(names, !is_file)) return false;
  bool too_long = false;
  while (!reader.AtEnd() && !too_long) {
    if (!AddRow(reader, decimal_mark)) return false;
    // The length is known only once the row is read, so a row that is too long is already in the
    // block when the loop stops.
    too_long = is_file && reader.RowLength() > kLongestFileLine;
  }
  if (too_long || reader.IsCutOff()) {
    UDM_LOG(kLogError, "Malformed CSV.");
    return false;
  }
  // The last block is rarely full; without this its rows would be lost.
  return Flush();
}

bool ImportedTable::Create(const std::vector<std::string>& names, bool with_appearance) {
  if (names.size() > kMostColumns) {
    UDM_LOG(kLogError, "CSV header has too many columns (%zu)", names.size());
    return false;
  }
  _QorUdmDatasetInfo dataset_info;
  dataset_info.name = "CSV dataset";
  dataset_info.latest = true;
  const uint32_t dataset = qor_udm_dataset_add(mDocument, &dataset_info);
  if (!dataset) {
    UDM_LOG(kLogError, "Failed to create initial dataset for CSV import");
    return false;
  }
  // Also keeps the division by names.size() below from a zero divisor, and guarantees AddGraph its
  // mIds[0].
  if (names.empty()) {
    UDM_LOG(kLogError, "Failed to parse CSV header row");
    return false;
  }
  for (const std::string& name : names) {
    _QorUdmDatacolumnInfo info;
    info.name = name.c_str();
    info.store_type = kQorUdmStoreManual;
    if (with_appearance) {
      info.precision_digits = 1;
      // mIds is still empty for the first column, the x values, so that one draws no color.
      if (!mIds.empty() && qor_udm_color_from_xmbl_string(&info.color, get_column_color()))
        info.mask |= kQorUdmColumnColor;
    }
    const uint32_t column = qor_udm_datacolumn_add(mDocument, dataset, &info);
    if (!column) {
      UDM_LOG(kLogError, "Failed to create columns for CSV import");
      return false;
    }
    mIds.push_back(column);
    mColumns.emplace_back(mDocument, column);
  }
  // Aims at 65536 values in a block: 2 columns get 4096 rows (32768 capped), 100 get 655, and
  // 16384 get 16 instead of 4.
  mBlockRows = std::clamp<size_t>(65536 / names.size(), 16, 4096);
  mBlock.resize(mBlockRows * names.size());
  return true;
}

bool ImportedTable::AddRow(CsvReader& reader, char decimal_mark) {
  size_t fields = 0;
  // Steps from column to column within one row: with 4096 block rows and mRows at 5, the fields go
  // to 5, 4101 and 8197.
  double* cell = &mBlock[mRows];
  reader.Numbers(decimal_mark, [&](double value) {
    // Surplus fields are counted for the message but not stored, as they would land outside the
    // block.
    if (fields < mColumns.size()) {
      *cell = value;
      cell += mBlockRows;
      (fields ? mY : mX).Include(value);
    }
    ++fields;
  });
  if (fields != mColumns.size()) {
    UDM_LOG(kLogError, "Expected %u columns, but row has %u",
            static_cast<unsigned>(mColumns.size()), static_cast<unsigned>(fields));
    // A short row is kept. Its missing cells must be overwritten, because the block still holds
    // values of rows flushed earlier.
    for (size_t i = fields; i < mColumns.size(); ++i) mBlock[i * mBlockRows + mRows] = kNaN;
  }
  return ++mRows < mBlockRows || Flush();
}

// Tries every column even after one has failed, and empties the block either way.
bool ImportedTable::Flush() {
  bool appended = true;
  for (size_t i = 0; i < mColumns.size(); ++i)
    appended &= mColumns[i].Append({&mBlock[i * mBlockRows], mRows}, nullptr, true);
  mRows = 0;
  return appended;
}

void ImportedTable::AddGraph() const {
  _QorUdmGraphInfo info;
  info.visible = true;
  info.connect_lines = true;
  info.x_min = mX.min;
  info.x_max = mX.max;
  info.y_min = mY.min;
  info.y_max = mY.max;
  info.base_column_id = mIds[0];
  const uint32_t graph = qor_udm_page_graph_add(mDocument, &info);
  if (!graph) {
    UDM_LOG(kLogError, "Failed to create graph for csv document.");
    return;
  }
  // Pairs the first column with each other one: three columns make two plots, a single column
  // none. A plot that fails is logged and the rest still follow.
  for (size_t i = 1; i < mIds.size(); ++i) {
    const _QorUdmPlotInfo plot{mIds[0], mIds[i], false};
    if (!qor_udm_page_graph_plot_add(mDocument, graph, &plot))
      UDM_LOG(kLogError, "Failed to add plot for column %u", mIds[i]);
  }
}

bool ReadFile(const char* path, TextBuffer& text) {
  std::FILE* file = std::fopen(path, "r");
  if (!file) return false;
  constexpr size_t kBlock = 1 << 20;
  size_t read = 0;
  do {
    char* block = text.Room(kBlock);
    read = std::fread(block, 1, kBlock, file);
    text.Advance(block + read);
  } while (read > 0);
  // fread returns 0 at the end of the file and on an error alike; only the error flag, asked
  // before closing, tells them apart.
  const bool whole = std::ferror(file) == 0;
  std::fclose(file);
  return whole;
}

}  // namespace

std::vector<std::string> csv_split_row(std::string_view line, char separator) {
  std::vector<std::string> texts;
  CsvReader(line, separator).Texts([&](std::string_view text) { texts.emplace_back(text); });
  return texts;
}

void csv_split_row(std::string_view line, char decimal_mark, char separator,
                   std::vector<double>& numbers) {
  numbers.clear();
  CsvReader(line, separator).Numbers(decimal_mark, [&](double value) { numbers.push_back(value); });
}

void csv_escape_string(std::string_view text, char separator, TextBuffer& out) {
  const char special[] = {separator, '"', '\n', '\r'};
  // The length is passed because the array has no terminator.
  if (text.find_first_of(special, 0, sizeof special) == text.npos) {
    out.Append(text);
    return;
  }
  out.Append('"');
  for (char c : text) {
    // Doubles a quote inside the field: 5" pipe becomes "5"" pipe".
    if (c == '"') out.Append('"');
    out.Append(c);
  }
  out.Append('"');
}

void csv_escape_double(char decimal_mark, char separator, TextBuffer& out, double value) {
  // If both marks are commas, 1.5 must be written as "1,5" in quotes, or it would read as two
  // fields.
  const bool quoted = decimal_mark == separator;
  // Covers the 32 characters put_number may need and the two quotes.
  char* const start = out.Room(40);
  char* end = start;
  if (quoted) *end++ = '"';
  end = put_number(end, value);
  if (decimal_mark != '.') std::replace(start, end, '.', decimal_mark);
  if (quoted) *end++ = '"';
  out.Advance(end);
}

void csv_header_row(std::span<const std::string> texts, char separator, TextBuffer& out) {
  for (size_t i = 0; i < texts.size(); ++i) {
    csv_escape_string(texts[i], separator, out);
    // The line feed takes the place of the last separator, so an empty span writes nothing at all.
    out.Append(i + 1 < texts.size() ? separator : '\n');
  }
}

void csv_number_row(std::span<const double> numbers, char decimal_mark, char separator,
                    TextBuffer& out) {
  for (size_t i = 0; i < numbers.size(); ++i) {
    if (!std::isnan(numbers[i])) csv_escape_double(decimal_mark, separator, out, numbers[i]);
    out.Append(i + 1 < numbers.size() ? separator : '\n');
  }
}

bool qor_udm_document_as_csv_internal(QorUdmDocumentId document, const char* path,
                                      char decimal_mark, char separator, char** text,
                                      uint32_t* length, const ShowNumbers& show) {
  std::vector<OrdinaryColumn> columns;
  if (!copy_ordinary_columns(document, columns)) return false;

  TextBuffer out;
  if (!columns.empty()) {
    size_t rows = 0;
    std::vector<std::string> header;
    for (OrdinaryColumn& column : columns) {
      // Changes only the copy, and runs before the row count is taken from it.
      if (show) show(column.id, column.values);
      rows = std::max(rows, column.values.size());
      header.push_back(column.title);
    }
    csv_header_row(header, separator, out);
    std::vector<double> row(columns.size());
    // Shorter columns are padded with NaN: columns of 1, 2, 3 and of 4 give the rows "1,4", "2,"
    // and "3,".
    for (size_t r = 0; r < rows; ++r) {
      for (size_t i = 0; i < columns.size(); ++i)
        row[i] = r < columns[i].values.size() ? columns[i].values[r] : kNaN;
      csv_number_row(row, decimal_mark, separator, out);
    }
  }

  if (text) {
    // The length is handed out in 32 bits, so a longer text is refused.
    if (out.Size() > UINT32_MAX) return false;
    *length = static_cast<uint32_t>(out.Size());
    *text = out.Take();
    return true;
  }
  if (path && out.Size() > 0 && qor::ReplaceFile(path, out.Text())) return true;
  // Only chooses the message: whether the path can't be opened, or the writing itself failed. An
  // export without columns ends up here too.
  if (path && qor::FileReplacement(path).IsReady())
    UDM_LOG(kLogError, "Failed to write CSV to file");
  else
    UDM_LOG(kLogError, "Could not open '%s' for writing", path ? path : "");
  return false;
}

char* ExportCsv(QorUdmDocumentId document, const char* path, const _QorUdmExportOptions& options,
                const ShowNumbers& show) {
  char* text = nullptr;
  uint32_t length = 0;
  // As a text is always asked for, no file is written; the path serves only the messages. The
  // caller releases the result with free().
  if (qor_udm_document_as_csv_internal(document, path, options.decimal_mark,
                                       options.column_separator, &text, &length, show))
    return text;
  UDM_LOG(kLogError, "QorUdmDocument: failed to export CSV string (file_name '%s')",
          path ? path : "");
  return nullptr;
}

bool parse_csv_buffer(QorUdmDocumentId document, const char* buffer, uint32_t length,
                      char decimal_mark, char separator) {
  if (!buffer) {
    UDM_LOG(kLogError, "Failed to parse CSV header row");
    return false;
  }
  ImportedTable table(document);
  if (!table.Read({buffer, length}, decimal_mark, separator, ImportedTable::Origin::kBuffer))
    return false;
  // The ranges are complete only now that Read has succeeded. A graph that can't be added is
  // logged, and the import still counts as done.
  table.AddGraph();
  return true;
}

bool parse_csv_file(QorUdmDocumentId document, const char* path, char decimal_mark,
                    char separator) {
  TextBuffer file;
  if (!path || !ReadFile(path, file)) {
    UDM_LOG(kLogError, "Failed to open '%s' for reading", path ? path : "");
    return false;
  }
  return ImportedTable(document).Read(file.Text(), decimal_mark, separator,
                                      ImportedTable::Origin::kFile);
}

}  // namespace udm
