#include "document/internal/Csv.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <limits>

#include "document/internal/Cells.h"
#include "document/internal/Column.h"
#include "document/internal/Log.h"
#include "document/qor_udm_cells.h"
#include "document/qor_udm_page.h"
#include "src/platform/Files.h"
#include "src/platform/Numbers.h"

namespace udm {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// The longest line that is read from a file, without its line feed.
constexpr size_t kLongestFileLine = 2046;

// As many as a spreadsheet has. A line of a million separators would take hours and all memory.
constexpr size_t kMostColumns = 16384;

// The end of the field that starts at `field`: a separator outside quotes or the line's end.
// `closed` tells whether the field's quotes are.
const char* FieldEnd(const char* field, const char* end, char separator, bool* closed) {
  bool quoted = false;
  for (; field < end; ++field) {
    if (*field == '"')
      quoted = !quoted;  // a pair of quotes inside a field ends and reopens it at once
    else if (*field == separator && !quoted)
      break;
  }
  *closed = !quoted;
  return field;
}

// Calls `take` with each field of the line.
template <class Take>
void SplitFields(std::string_view line, char separator, Take take) {
  const char* field = line.data();
  const char* const end = field + line.size();
  for (;;) {
    bool closed = false;
    const char* field_end = FieldEnd(field, end, separator, &closed);
    if (closed) take(std::string_view(field, static_cast<size_t>(field_end - field)));
    if (field_end == end) return;
    field = field_end + 1;
  }
}

std::string Unquote(std::string_view field) {
  if (field.empty() || field[0] != '"') return std::string(field);
  std::string text;
  for (size_t i = 1; i < field.size(); ++i) {
    if (field[i] == '"') {
      if (i + 1 == field.size()) break;
      if (field[i + 1] != '"') UDM_LOG(kLogError, "Unescaped '\"'!");
      ++i;
    }
    text += field[i];
  }
  return text;
}

double FieldNumber(std::string_view field, char decimal_mark) {
  if (!field.empty() && field[0] == '"')
    field = field.size() < 2 ? std::string_view() : field.substr(1, field.size() - 2);
  if (field.empty()) return kNaN;
  if (decimal_mark == '.') return qor::ParseDouble(field);
  std::string number(field);
  std::replace(number.begin(), number.end(), decimal_mark, '.');
  return qor::ParseDouble(number);
}

bool IsNumberCharacter(char c) {
  return (c >= '0' && c <= '9') || c == '-' || c == '+' || c == '.' || c == 'e' || c == 'E';
}

// Whether plain numbers can be read without looking for their ends first.
bool CanReadInPlace(char decimal_mark, char separator) {
  return decimal_mark == '.' && !IsNumberCharacter(separator);
}

// Calls `take` with the number of each field of the line.
template <class Take>
void SplitNumbers(std::string_view line, char decimal_mark, char separator, Take take) {
  const bool in_place = CanReadInPlace(decimal_mark, separator);
  const char* field = line.data();
  const char* const end = field + line.size();
  for (;;) {
    double value = 0;
    if (in_place && field < end && IsNumberCharacter(*field)) {
      auto [after, error] = std::from_chars(field, end, value);
      if (error == std::errc() && (after == end || *after == separator)) {
        take(value);
        if (after == end) return;
        field = after + 1;
        continue;
      }
    }
    bool closed = false;
    const char* field_end = FieldEnd(field, end, separator, &closed);
    if (closed) take(FieldNumber({field, static_cast<size_t>(field_end - field)}, decimal_mark));
    if (field_end == end) return;
    field = field_end + 1;
  }
}

std::string_view WithoutCarriageReturn(std::string_view line) {
  if (!line.empty() && line.back() == '\r') line.remove_suffix(1);
  return line;
}

// Spreadsheets begin a text in UTF-8 with a mark that belongs to no column's name.
std::string_view WithoutByteOrderMark(std::string_view text) {
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  if (text.starts_with(kMark)) text.remove_prefix(kMark.size());
  return text;
}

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

  bool Create(const std::vector<std::string>& names, bool with_appearance);

  // `line` comes without its line feed.
  bool AddRow(std::string_view line, char decimal_mark, char separator);

  // Appends the rows that are still gathered.
  bool Flush();

  void AddGraph() const;

 private:
  QorUdmDocumentId mDocument;
  std::vector<uint32_t> mIds;
  std::vector<PinnedColumn> mColumns;
  size_t mBlockRows = 0;
  size_t mRows = 0;
  std::vector<double> mBlock;  // mBlockRows values of each column
  Range mX;
  Range mY;
};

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
  mBlockRows = std::clamp<size_t>(65536 / names.size(), 16, 4096);
  mBlock.resize(mBlockRows * names.size());
  return true;
}

bool ImportedTable::AddRow(std::string_view line, char decimal_mark, char separator) {
  size_t fields = 0;
  double* cell = &mBlock[mRows];
  SplitNumbers(WithoutCarriageReturn(line), decimal_mark, separator, [&](double value) {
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
    for (size_t i = fields; i < mColumns.size(); ++i) mBlock[i * mBlockRows + mRows] = kNaN;
  }
  return ++mRows < mBlockRows || Flush();
}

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
  for (size_t i = 1; i < mIds.size(); ++i) {
    const _QorUdmPlotInfo plot{mIds[0], mIds[i], false};
    if (!qor_udm_page_graph_plot_add(mDocument, graph, &plot))
      UDM_LOG(kLogError, "Failed to add plot for column %u", mIds[i]);
  }
}

// Cuts the first line off the text. False when it isn't ended by a line feed.
bool TakeLine(std::string_view& text, std::string_view& line) {
  const size_t feed = text.find('\n');
  line = text.substr(0, feed);
  text.remove_prefix(feed == std::string_view::npos ? text.size() : feed + 1);
  return feed != std::string_view::npos;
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
  std::fclose(file);
  return true;
}

}  // namespace

std::vector<std::string> csv_split_row(std::string_view line, char separator) {
  std::vector<std::string> texts;
  SplitFields(line, separator, [&](std::string_view field) { texts.push_back(Unquote(field)); });
  return texts;
}

void csv_split_row(std::string_view line, char decimal_mark, char separator,
                   std::vector<double>& numbers) {
  numbers.clear();
  SplitNumbers(line, decimal_mark, separator, [&](double value) { numbers.push_back(value); });
}

void csv_escape_string(std::string_view text, char separator, TextBuffer& out) {
  if (text.find(separator) == std::string_view::npos && text.find('"') == std::string_view::npos) {
    out.Append(text);
    return;
  }
  out.Append('"');
  for (char c : text) {
    if (c == '"') out.Append('"');
    out.Append(c);
  }
  out.Append('"');
}

void csv_escape_double(char decimal_mark, char separator, TextBuffer& out, double value) {
  const bool quoted = decimal_mark == ',' && separator == ',';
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
                                      uint32_t* length) {
  std::vector<OrdinaryColumn> columns;
  if (!copy_ordinary_columns(document, columns)) return false;

  TextBuffer out;
  if (!columns.empty()) {
    size_t rows = 0;
    std::vector<std::string> header;
    for (const OrdinaryColumn& column : columns) {
      rows = std::max(rows, column.values.size());
      header.push_back(column.title);
    }
    csv_header_row(header, separator, out);
    std::vector<double> row(columns.size());
    for (size_t r = 0; r < rows; ++r) {
      for (size_t i = 0; i < columns.size(); ++i)
        row[i] = r < columns[i].values.size() ? columns[i].values[r] : kNaN;
      csv_number_row(row, decimal_mark, separator, out);
    }
  }

  if (text) {
    if (out.Size() > UINT32_MAX) return false;
    *length = static_cast<uint32_t>(out.Size());
    *text = out.Take();
    return true;
  }
  if (path && out.Size() > 0 && qor::ReplaceFile(path, out.Text())) return true;
  UDM_LOG(kLogError, "Failed to write CSV to file");
  return false;
}

bool parse_csv_buffer(QorUdmDocumentId document, const char* buffer, uint32_t length,
                      char decimal_mark, char separator) {
  if (!buffer) {
    UDM_LOG(kLogError, "Failed to parse CSV header row");
    return false;
  }
  std::string_view text = WithoutByteOrderMark({buffer, length});
  std::string_view line;
  if (!TakeLine(text, line)) UDM_LOG(kLogProgress, "Malformed CSV, missing trailing \\n.");
  ImportedTable table(document);
  if (!table.Create(csv_split_row(WithoutCarriageReturn(line), separator), true)) return false;
  while (!text.empty() && text[0] != '\0') {
    if (!TakeLine(text, line)) UDM_LOG(kLogProgress, "Malformed CSV, missing trailing \\n.");
    if (!table.AddRow(line, decimal_mark, separator)) return false;
  }
  if (!table.Flush()) return false;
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
  std::string_view text = WithoutByteOrderMark(file.Text());
  std::string_view line;
  TakeLine(text, line);
  if (file.Size() == 0 || line.size() > kLongestFileLine) {
    UDM_LOG(kLogError, "Malformed CSV. Line too long?");
    return false;
  }
  ImportedTable table(document);
  if (!table.Create(csv_split_row(WithoutCarriageReturn(line), separator), false)) return false;
  while (!text.empty()) {
    TakeLine(text, line);
    if (line.size() > kLongestFileLine) {
      UDM_LOG(kLogError, "Malformed CSV.");
      return false;
    }
    if (!table.AddRow(line, decimal_mark, separator)) return false;
  }
  return table.Flush();
}

}  // namespace udm
