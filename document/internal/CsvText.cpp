#include "document/internal/CsvText.h"

#include <algorithm>
#include <cmath>

#include "document/internal/Cells.h"
#include "src/platform/Unicode.h"

namespace udm {
namespace {

// The usual separators; a name is least likely to hold the first.
constexpr std::string_view kSeparators = "\t;,";

// How many rows have a say in which one it is.
constexpr int kFirstRows = 20;

bool Has(std::string_view text, char c) {
  return text.find(c) != text.npos;
}

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// What can be said of a text before its separator is known.
struct Outline {
  std::string separators;  // the usual ones that the header has outside quotes
  std::string_view header;
  std::string_view rows;  // from the header's line end on; empty without one
};

Outline OutlineOf(std::string_view text) {
  Outline outline;
  bool quoted = false;
  bool may_open = true;  // at the start of a field, or between the two quotes that stand for one
  size_t i = 0;
  for (; i < text.size() && (quoted || (text[i] != '\n' && text[i] != '\r')); ++i) {
    const char c = text[i];
    if (c == '"' && (quoted || may_open)) {
      quoted = !quoted;
    } else if (!quoted && Has(kSeparators, c)) {
      outline.separators += c;
      may_open = true;
    } else if (c != ' ') {
      may_open = false;
    }
  }
  outline.header = text.substr(0, i);
  outline.rows = text.substr(i);
  return outline;
}

// How many of the first rows have as many fields as the header.
int RowsLikeHeader(std::string_view text, char separator) {
  CsvReader reader(text, separator);
  const auto count_fields = [&] {
    size_t fields = 0;
    reader.Texts([&](std::string_view) { ++fields; });
    return fields;
  };
  const size_t columns = count_fields();
  int rows = 0;
  for (int i = 0; i < kFirstRows && !reader.AtEnd(); ++i) rows += count_fields() == columns;
  return rows;
}

// Whether commas belong to numbers, such as "1,5" or "1,234.50", in all of the first lines but
// those of plain words, such as "Length, m". "Time (s), Length (m)" names two columns.
bool HasCommasInNumbersOnly(std::string_view rows) {
  bool only = true;
  CsvReader reader(rows, ';');
  for (int i = 0; i <= kFirstRows && !reader.AtEnd(); ++i) {
    reader.Texts([&](std::string_view line) {
      const auto is_number = [&](char mark) { return !std::isnan(csv_number(line, mark)); };
      const bool is_words =
          line.find(", ") != line.npos && !Has(line, '(') && std::ranges::none_of(line, IsDigit);
      only &= !Has(line, ',') || is_words || is_number('.') || is_number(',');
    });
  }
  return only;
}

char FindSeparator(std::string_view text, const Outline& outline) {
  const bool has_rows = outline.rows.find_first_not_of("\r\n") != text.npos;
  char best = 0;
  int most = -1;
  for (const char separator : kSeparators) {
    if (!Has(outline.separators, separator)) continue;
    // One that no row has belongs to a name such as "Time, s".
    const bool is_in_name = outline.header.find(std::string{separator, ' '}) != text.npos;
    if (has_rows && is_in_name && !Has(outline.rows, separator)) continue;
    const int rows = RowsLikeHeader(text, separator);
    if (rows > most) best = separator;
    most = std::max(most, rows);
  }
  if (best) return best;

  // A single column. What else its rows hold is cut off.
  for (const char separator : {'\t', ';'})
    if (Has(outline.rows, separator)) return separator;
  if (Has(outline.rows, ',') && !HasCommasInNumbersOnly(outline.rows)) return ',';
  return Has(outline.separators, ';') ? '\t' : ';';
}

// The place behind "1,234,567" at the start of a field, whose digits `mark` parts in groups of
// three; 0 for anything else.
size_t EndOfGroups(std::string_view field, char mark) {
  const auto end_of_digits = [&](size_t i) {
    while (i < field.size() && IsDigit(field[i])) ++i;
    return i;
  };
  const size_t start = std::min(field.find_first_not_of(" +-"), field.size());
  size_t end = end_of_digits(start);
  if (end == start || end > start + 3 || field[start] == '0') return 0;
  const size_t first_group = end;
  for (; end < field.size() && field[end] == mark; end += 4)
    if (end_of_digits(end + 1) != end + 4) return 0;
  return end == first_group ? 0 : end;
}

// The same for a field whose marks can only part groups: "1,234" alone could be either.
size_t EndOfThousands(std::string_view field, char decimal_mark) {
  const char mark = decimal_mark == '.' ? ',' : '.';
  const size_t end = EndOfGroups(field, mark);
  const bool has_decimals = end != 0 && end < field.size() && field[end] == decimal_mark;
  return has_decimals || std::ranges::count(field.substr(0, end), mark) > 1 ? end : 0;
}

// What parts the thousands of a number in many countries, besides points and commas.
constexpr std::string_view kGroupMarks[] = {" ", "\u00A0", "\u2009", "\u202F", "'", "\u2019"};

// The field with a plain minus, and without such marks in its number.
std::string InPlainDigits(std::string_view field) {
  constexpr char kMark = '\'';
  constexpr std::string_view kMinus = "\u2212";
  std::string plain(field);
  if (const size_t minus = plain.find(kMinus); minus != plain.npos)
    plain.replace(minus, kMinus.size(), "-");
  for (size_t i = 1; i < plain.size(); ++i) {
    if (!IsDigit(plain[i - 1])) continue;
    for (const std::string_view mark : kGroupMarks) {
      const size_t group = i + mark.size();
      if (plain.compare(i, mark.size(), mark) == 0 && group < plain.size() && IsDigit(plain[group]))
        plain.replace(i, mark.size(), 1, kMark);
    }
  }
  const auto end = plain.begin() + static_cast<ptrdiff_t>(EndOfGroups(plain, kMark));
  plain.erase(std::remove(plain.begin(), end, kMark), end);
  return plain;
}

double NumberInPlainDigits(std::string_view field, char decimal_mark) {
  const char thousands_mark = decimal_mark == '.' ? ',' : '.';
  if (decimal_mark == '.' && !Has(field, thousands_mark)) return leading_number(field);
  std::string number(field);
  const auto end = number.begin() + static_cast<ptrdiff_t>(EndOfThousands(field, decimal_mark));
  number.erase(std::remove(number.begin(), end, thousands_mark), end);
  std::replace(number.begin(), number.end(), decimal_mark, '.');
  return leading_number(number);
}

// Whether the field is a number with decimals behind that mark.
bool HasDecimals(std::string_view field, char mark) {
  const size_t at = field.find(mark);
  return at != field.npos && at + 1 < field.size() && IsDigit(field[at + 1]) &&
         !std::isnan(csv_number(field, mark));
}

char FindDecimalMark(std::string_view rows, char separator) {
  // Where commas part the fields, those of a number are in quotes.
  const bool commas_part = separator == ',';
  if (!Has(rows, commas_part ? '"' : ',')) return '.';
  bool commas = false, points = false;
  CsvReader reader(rows, separator);
  while (!reader.AtEnd()) {
    bool sure = false;
    reader.Texts([&](std::string_view field) {
      if (HasDecimals(field, ',')) {
        commas = true;
        sure |= EndOfGroups(field, ',') == 0;
      } else {
        points |= HasDecimals(field, '.') || EndOfThousands(field, '.') != 0;
      }
    });
    // Points may be those of short dates. Beside them "1,5" in quotes is rather a list.
    if (sure && !commas_part) return ',';
    if (points && commas_part) return '.';
  }
  return commas && !points ? ',' : '.';
}

}  // namespace

std::string_view csv_table(std::string_view text, char* separator) {
  constexpr std::string_view kLineEnds = "\r\n";
  text = qor::WithoutByteOrderMark(text);
  if (!text.starts_with("sep=") || text.find_first_of(kLineEnds) != 5) return text;
  if (*separator == 0) *separator = text[4];
  return text.substr(text.substr(5).starts_with(kLineEnds) ? 7 : 6);
}

bool find_csv_marks(std::string_view text, char* decimal_mark, char* separator) {
  text = csv_table(text, separator);
  const Outline outline = OutlineOf(text);
  const bool needs_rows =
      *decimal_mark == 0 || (*decimal_mark == ',' && (*separator == 0 || *separator == ','));
  if (needs_rows && outline.rows.empty()) return false;

  // A comma is both only where numbers are in quotes.
  if (*decimal_mark == ',' && *separator == ',' && Has(outline.rows, ';')) *separator = 0;
  if (*separator == 0) *separator = FindSeparator(text, outline);
  if (*decimal_mark == 0) *decimal_mark = FindDecimalMark(outline.rows, *separator);
  return true;
}

double csv_number(std::string_view field, char decimal_mark) {
  const double value = NumberInPlainDigits(field, decimal_mark);
  if (!std::isnan(value) || std::ranges::none_of(field, IsDigit)) return value;
  const std::string plain = InPlainDigits(field);
  return plain == field ? value : NumberInPlainDigits(plain, decimal_mark);
}

}  // namespace udm
