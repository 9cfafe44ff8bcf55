/*
 * Keeps the cells of one column, as numbers with a flag byte each or as lines of text, and
 * converts them to and from the document's text form. Methods that add rows of numbers make room
 * first, so that a lack of memory leaves the cells as they were; then they end the whole-column
 * mark and tell Changed the first row they touch. A number's empty and struck states are in its
 * flags, while a text line carries its marks within itself. Nothing here takes a lock: read_cells
 * and change_cells hold the column's cells_lock meanwhile.
 */
#include "document/internal/Cells.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "document/qor_udm_data.h"
#include "src/platform/Numbers.h"

namespace udm {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr uint32_t kFirstCapacity = 512;
constexpr char kWholeColumnEmpty[] = "Z2 1:";

// The longest line: a struck mark, 17 digits with sign, point and exponent, and the line feed.
constexpr size_t kLongestNumberLine = 40;

char* PutMark(char* out, const char (&mark)[6]) {
  std::memcpy(out, mark, 5);
  return out + 5;
}

char* PutCell(char* out, double value, uint8_t flags) {
  // A struck 2.5 becomes "Z3 1:2.5". A struck cell that is empty is the mark alone, and an empty
  // cell's value is not written.
  if (flags & kQorUdmCellStruck) out = PutMark(out, "Z3 1:");
  if (flags & kQorUdmCellEmpty) return flags & kQorUdmCellStruck ? out : PutMark(out, "Z1 1:");
  return put_number(out, value);
}

// The defaults describe a line that couldn't be read: NaN, but without the empty flag.
struct Cell {
  double value = kNaN;
  uint8_t flags = 0;
  bool whole_column_empty = false;
  bool is_read = false;
};

// "Z<state> <type>:<number>", where state 3 is a struck cell and state 2 an empty one; without a
// number, state 1 is an empty cell and state 2 a column without any value.
Cell ParseMarkedCell(std::string_view line) {
  if (line == "Z1 1:") return {kNaN, kQorUdmCellEmpty, false, true};
  if (line == "Z3 1:") return {kNaN, kQorUdmCellEmpty | kQorUdmCellStruck, false, true};
  if (line == kWholeColumnEmpty) return {kNaN, 0, true, true};

  int state = 0, type = 0;
  const char* end = line.data() + line.size();
  // In "Z2 1:7" the state is 2 and the type 1, so 7 is kept as the value beneath the empty flag.
  // The type may be any integer, but without a number only the three exact lines above are
  // understood.
  auto [after_state, state_error] = std::from_chars(line.data() + 1, end, state);
  if (state_error != std::errc() || after_state == end || *after_state != ' ') return {};
  auto [after_type, type_error] = std::from_chars(after_state + 1, end, type);
  if (type_error != std::errc() || after_type == end || *after_type != ':') return {};
  size_t used = 0;
  const std::string_view number(after_type + 1, static_cast<size_t>(end - after_type - 1));
  const double value = qor::ParseDouble(number, &used);
  if (used == 0) return {};
  Cell cell{value, 0, false, true};
  if (state == 3) cell.flags = kQorUdmCellStruck;
  if (state == 2) cell.flags = kQorUdmCellEmpty;
  return cell;
}

// A line that is not just a number.
Cell ParseOddCell(std::string_view line) {
  if (!line.empty() && line[0] == 'Z') return ParseMarkedCell(line);
  size_t used = 0;
  const double value = qor::ParseDouble(line, &used);
  return {used ? value : kNaN, 0, false, used > 0};
}

template <class T, class D>
bool Resize(std::unique_ptr<T[], D>& array, size_t n) {
  // If realloc fails, the old block is still valid and owned. If it succeeds, the old pointer is
  // void, so it is released rather than freed a second time. Added elements are uninitialised.
  void* grown = std::realloc(array.get(), n * sizeof(T));
  if (!grown) return false;
  (void)array.release();
  array.reset(static_cast<T*>(grown));
  return true;
}

}  // namespace

char* put_number(char* out, double value) {
  if (std::isnan(value)) {
    std::memcpy(out, "nan", 3);
    return out + 3;
  }
  // Whole numbers are common, look the same as integers, and are much quicker then.
  if (std::fabs(value) < 1e15) {
    // The cast is defined because NaN and large values are excluded by now. Negative zero goes the
    // slower way below, which keeps its sign.
    const auto whole = static_cast<int64_t>(value);
    if (static_cast<double>(whole) == value && (whole != 0 || !std::signbit(value)))
      return std::to_chars(out, out + kLongestNumberLine, whole).ptr;
  }
  // With 17 significant digits the same double is read back: 0.1 is written as
  // 0.10000000000000001.
  return std::to_chars(out, out + kLongestNumberLine, value, std::chars_format::general, 17).ptr;
}

bool Cells::Reserve(uint64_t rows) {
  if (rows <= mCapacity) return true;
  if (rows > UINT32_MAX) return false;
  // If only the first array grows, mCapacity keeps the old size, which both arrays still have.
  if (!Resize(mValues, rows) || !Resize(mFlags, rows)) return false;
  mCapacity = static_cast<uint32_t>(rows);
  return true;
}

bool Cells::Grow(uint64_t rows) {
  if (rows <= mCapacity) return true;
  // Growing by half keeps repeated appends cheap: a full store of 512 goes to 768 for one more
  // row. If there is no memory for that, the exact number is tried.
  const uint64_t half_more = std::max<uint64_t>(kFirstCapacity, uint64_t{mCapacity} * 3 / 2);
  return (half_more > rows && Reserve(half_more)) || Reserve(rows);
}

// The mark makes Format write one line instead of the values, so it must end before rows are added
// or overwritten. The row it stood for becomes an ordinary empty cell.
void Cells::EndWholeColumnEmpty() {
  mWholeColumnEmpty = false;
  for (uint32_t row = 0; row < mCount; ++row)
    if (std::isnan(mValues[row])) mFlags[row] |= kQorUdmCellEmpty;
  for (std::string& line : mLines)
    if (line == kWholeColumnEmpty) line = "Z1 1:";
  Changed(0);
}

bool Cells::Insert(uint32_t row, double value, uint8_t flags) {
  if (!Grow(uint64_t{mCount} + 1)) return false;
  if (mWholeColumnEmpty) EndWholeColumnEmpty();
  std::memmove(&mValues[row + 1], &mValues[row], (mCount - row) * sizeof(double));
  std::memmove(&mFlags[row + 1], &mFlags[row], mCount - row);
  mValues[row] = value;
  mFlags[row] = flags;
  ++mCount;
  Changed(row);
  return true;
}

bool Cells::FillTo(uint64_t rows) {
  if (rows <= mCount) return true;
  if (!Grow(rows)) return false;
  if (mWholeColumnEmpty) EndWholeColumnEmpty();
  // Called before mCount is raised: the old end is the first row that changes.
  Changed(mCount);
  std::fill(&mValues[mCount], &mValues[0] + rows, kNaN);
  std::fill(&mFlags[mCount], &mFlags[0] + rows, uint8_t{kQorUdmCellEmpty});
  mCount = static_cast<uint32_t>(rows);
  return true;
}

// Whether any of the values is NaN, in whole-number steps that the compiler does side by side.
static bool HasNaN(const double* values, size_t count) {
  constexpr uint64_t kInfinity = 0x7FF0000000000000u;
  uint64_t below = 0;  // its top bit is set when a magnitude is above infinity
  // The sign is masked off. For a quiet NaN, 0x7FF0000000000000 - 0x7FF8000000000000 wraps to
  // 0xFFF8000000000000, which has the top bit set; infinity gives 0, and finite values leave that
  // bit clear.
  for (size_t i = 0; i < count; ++i)
    below |= kInfinity - (std::bit_cast<uint64_t>(values[i]) & ~(uint64_t{1} << 63));
  return below >> 63 != 0;
}

// Sets the flags for new values: empty where one is NaN, struck as before.
static void MarkEmpty(std::span<uint8_t> flags, const double* values) {
  constexpr size_t kTogether = 64;  // empty cells are rare
  for (size_t first = 0; first < flags.size(); first += kTogether) {
    const std::span<uint8_t> some = flags.subspan(first, std::min(kTogether, flags.size() - first));
    // Struck alone survives. A run without NaN is finished after this, and only the others are
    // gone through cell by cell.
    for (uint8_t& flag : some) flag &= kQorUdmCellStruck;
    if (!HasNaN(values + first, some.size())) continue;
    for (size_t i = 0; i < some.size(); ++i) some[i] |= EmptyIfNaN(values[first + i]);
  }
}

bool Cells::Write(uint32_t first, std::span<const double> values) {
  const uint64_t end = uint64_t{first} + values.size();
  // Room for everything is made first, so FillTo can't fail after it. If first lies beyond the
  // end, the rows between become empty cells. The values must not come from this store, as Grow
  // may move it.
  if (!Grow(end) || !FillTo(first)) return false;
  if (values.empty()) return true;
  if (mWholeColumnEmpty) EndWholeColumnEmpty();
  std::memcpy(&mValues[first], values.data(), values.size_bytes());
  const auto old_end = static_cast<uint32_t>(std::min<uint64_t>(end, mCount));
  // Flags of rows behind the old end are uninitialised and must not look struck. With 10 rows and
  // five values from row 8 on, rows 10 to 12 are zeroed, while 8 and 9 keep their struck flag.
  std::fill(&mFlags[old_end], &mFlags[end], uint8_t{0});
  MarkEmpty({&mFlags[first], values.size()}, values.data());
  mCount = std::max(mCount, static_cast<uint32_t>(end));
  Changed(first);
  return true;
}

bool Cells::Write(uint32_t first, std::span<const double> values, std::span<const uint8_t> flags) {
  const uint64_t end = uint64_t{first} + values.size();
  if (!Grow(end) || !FillTo(first)) return false;
  if (values.empty()) return true;
  if (mWholeColumnEmpty) EndWholeColumnEmpty();
  std::memcpy(&mValues[first], values.data(), values.size_bytes());
  // The given flags, one for each value, replace the old ones, struck included. A NaN doesn't set
  // the empty flag here.
  std::memcpy(&mFlags[first], flags.data(), flags.size());
  mCount = std::max(mCount, static_cast<uint32_t>(end));
  Changed(first);
  return true;
}

void Cells::Clear() {
  std::fill_n(mFlags.get(), mCount, uint8_t{kQorUdmCellEmpty});
  mWholeColumnEmpty = false;
  Changed(0);
}

void Cells::InsertLine(uint32_t row, std::string line) {
  if (mWholeColumnEmpty) EndWholeColumnEmpty();
  mLines.insert(mLines.begin() + row, std::move(line));
  Changed(row);
}

void Cells::SetLine(uint32_t row, std::string line) {
  if (mWholeColumnEmpty) EndWholeColumnEmpty();
  if (row >= mLines.size()) {
    Changed(Count());
    mLines.resize(size_t{row} + 1);
  }
  mLines[row] = std::move(line);
  Changed(row);
}

void Cells::Remove(uint32_t first, uint32_t n) {
  if (mText) {
    mLines.erase(mLines.begin() + first, mLines.begin() + first + n);
  } else if (n > 0) {
    const uint32_t after = mCount - first - n;
    std::memmove(&mValues[first], &mValues[first + n], after * sizeof(double));
    std::memmove(&mFlags[first], &mFlags[first + n], after);
    mCount -= n;
  }
  // With no rows left, the mark would still make Format write a line.
  if (Count() == 0) mWholeColumnEmpty = false;
  Changed(first);
}

void Cells::Format(uint32_t first, TextBuffer& out) const {
  if (mText) {
    for (size_t row = first; row < mLines.size(); ++row) {
      out.Append(mLines[row]);
      out.Append('\n');
    }
  } else if (mWholeColumnEmpty) {
    if (first == 0) out.Append("Z2 1:\n");
  } else {
    for (uint32_t row = first; row < mCount; ++row) {
      char* end = PutCell(out.Room(kLongestNumberLine), mValues[row], mFlags[row]);
      *end++ = '\n';
      out.Advance(end);
    }
  }
}

std::string Cells::FormatRow(uint32_t row) const {
  if (mText) return mLines[row];
  if (mWholeColumnEmpty) return kWholeColumnEmpty;
  return FormatCell(mValues[row], mFlags[row]);
}

bool Cells::Parse(std::string_view text, bool is_text, Unread* unread) {
  *this = Cells();
  mText = is_text;
  const size_t end = text.rfind('\n');
  if (end == std::string_view::npos || end == 0) return true;
  // Drops the first character and whatever follows the last line feed: "\n1\n2\n" gives the rows 1
  // and 2. A lone line feed has given no rows above.
  const std::string_view lines = text.substr(1, end);
  if (is_text) {
    ParseLines(lines);
  } else if (!ParseNumbers(lines, unread)) {
    *this = Cells();  // without changes: the text must outlive a save
    return false;
  }
  Written();
  return true;
}

void Cells::ParseLines(std::string_view lines) {
  mLines.reserve(static_cast<size_t>(std::count(lines.begin(), lines.end(), '\n')));
  while (!lines.empty()) {
    // Each line has to end in a line feed, as Parse ensures: without one, length + 1 would wrap to
    // 0 and nothing would be removed.
    const size_t length = lines.find('\n');
    mLines.emplace_back(lines.substr(0, length));
    lines.remove_prefix(length + 1);
  }
  mWholeColumnEmpty = mLines.size() == 1 && mLines[0] == kWholeColumnEmpty;
}

bool Cells::ParseNumbers(std::string_view lines, Unread* unread) {
  // A guess that fits measured values; whole numbers take less text and make the store grow.
  if (!Reserve(std::max<size_t>(kFirstCapacity, lines.size() / 18))) return false;
  const char* line = lines.data();
  const char* const end = line + lines.size();
  bool whole_column_empty = false;
  while (line < end) {
    double value = 0;
    auto [feed, error] = std::from_chars(line, end, value);
    uint8_t flags = 0;
    // feed can be looked at because the text ends in a line feed, which is never part of a number,
    // so parsing stops before the end.
    if (error != std::errc() || *feed != '\n') {
      feed = static_cast<const char*>(std::memchr(line, '\n', static_cast<size_t>(end - line)));
      const std::string_view odd(line, static_cast<size_t>(feed - line));
      const Cell cell = ParseOddCell(odd);
      // A line that can't be read still becomes a row with NaN, so the rows after it keep their
      // numbers. The first one is noted, the others are only counted.
      if (!cell.is_read && unread && unread->count++ == 0) {
        unread->first_row = mCount;
        unread->first_line = odd;
      }
      value = cell.value;
      flags = cell.flags;
      whole_column_empty |= cell.whole_column_empty;
    }
    if (!Append(value, flags)) return false;
    line = feed + 1;
  }
  // With other rows beside it the line is only an empty cell: their values must not stay hidden.
  if (whole_column_empty && mCount > 1) EndWholeColumnEmpty();
  mWholeColumnEmpty = whole_column_empty && mCount == 1;
  return true;
}

// Whether a text that goes on in this way began with a whole number: as in "5 kg", "9.8m/s^-2" and
// "5 ± 0.1 kg", but not in "12:30" or "5 Jan 2024". The only digits behind one are a unit's
// exponents.
static bool is_remark(std::string_view rest) {
  for (const std::string_view doubt : {"±", "+/-", "("}) rest = rest.substr(0, rest.find(doubt));
  const auto is_digit = [&](size_t i) {
    return i < rest.size() && rest[i] >= '0' && rest[i] <= '9';
  };
  // In "m/s^-2" no digit follows the 2, the minus is skipped, and the caret makes it an exponent.
  // A letter does the same, as in "m2". Two digits in a row don't pass.
  const auto is_raised = [&](size_t i) {
    if (is_digit(i + 1)) return false;
    if (i > 1 && rest[i - 1] == '-') --i;
    return i > 0 &&
           (rest[i - 1] == '^' || ((rest[i - 1] | 0x20) >= 'a' && (rest[i - 1] | 0x20) <= 'z'));
  };
  for (size_t i = 0; i < rest.size(); ++i) {
    // A unit follows a blank, or has a slash or caret before the digit. So "5 m2" counts as a
    // number, but "5a3" doesn't.
    const bool is_in_unit = rest[0] == ' ' || rest.find_first_of("/^") < i;
    if (is_digit(i) && !(is_in_unit && is_raised(i))) return false;
  }
  return true;
}

double leading_number(std::string_view text) {
  size_t used = 0;
  double value = qor::ParseDouble(text, &used);
  // An infinite value is accepted only if the entire text is a number; a finite one may have a
  // remark behind it.
  if (used == 0 || !is_remark(text.substr(used)) ||
      (std::isinf(value) && !qor::ParseWholeDouble(text, &value)))
    return kNaN;
  return value;
}

bool Cells::IsLineStruck(uint32_t row) const {
  return ParseTextCell(mLines[row]).struck;
}

TextCell ParseTextCell(std::string_view line) {
  // Other writers give other types than 1. A label such as "Z30" is no mark.
  const bool struck = line.size() >= 5 && line.starts_with("Z3 ") && line[4] == ':';
  if (struck) line.remove_prefix(5);
  // Both empty marks become an empty text, just as a struck mark with nothing behind it does.
  if (line == "Z1 1:" || line == kWholeColumnEmpty) line = {};
  return {line, struck};
}

std::string FormatCell(double value, uint8_t flags) {
  char line[kLongestNumberLine];
  return std::string(line, PutCell(line, value, flags));
}

std::string FormatCell(std::string_view text, bool empty, bool struck) {
  if (empty) return struck ? "Z3 1:" : "Z1 1:";
  // ParseTextCell takes this apart again: "Z3 1:abc" is the struck text "abc".
  std::string line = struck ? "Z3 1:" : "";
  line += text;
  return line;
}

}  // namespace udm
