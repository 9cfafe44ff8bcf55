#pragma once

// The cells of one column, in memory: numbers with their flags, or lines of text. The column's
// lock guards them (document/internal/Column.h).

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "document/internal/TextBuffer.h"

namespace udm {

// The flags of a cell that a value is written into: NaN makes it empty.
inline uint8_t EmptyIfNaN(double value) {
  return value != value ? 1 : 0;
}

class Cells {
 public:
  static constexpr uint32_t kNothingChanged = UINT32_MAX;

  bool IsText() const { return mText; }
  uint32_t Count() const { return mText ? static_cast<uint32_t>(mLines.size()) : mCount; }

  // Reads of any row report an empty cell while this is set. The first cell that is written ends
  // it.
  bool IsWholeColumnEmpty() const { return mWholeColumnEmpty; }

  // Whether a row has no value: of a text column, a row that was never written or that is marked.
  bool IsEmpty(uint32_t row) const {
    if (!mText) return (mFlags[row] & 1) != 0;
    const std::string& line = mLines[row];
    return line.empty() || line == "Z1 1:" || line == "Z3 1:";
  }

  bool IsStruck(uint32_t row) const {
    return mText ? IsLineStruck(row) : (mFlags[row] & kStruck) != 0;
  }

  // The first row that differs from what was last written or parsed.
  uint32_t FirstChanged() const { return mFirstChanged; }

  // ---- Numbers. All fail without a change when memory runs out. ----

  std::span<const double> Values() const { return {mValues.get(), mCount}; }
  std::span<const uint8_t> Flags() const { return {mFlags.get(), mCount}; }

  // For changes in place; the caller reports them with Changed().
  std::span<double> Values() { return {mValues.get(), mCount}; }
  std::span<uint8_t> Flags() { return {mFlags.get(), mCount}; }
  void Changed(uint32_t row) {
    if (row < mFirstChanged) mFirstChanged = row;
  }

  // Room for `rows` rows in all.
  bool Reserve(uint64_t rows);

  bool Append(double value, uint8_t flags) {
    if (mCount == mCapacity && !Grow(uint64_t{mCount} + 1)) return false;
    if (mWholeColumnEmpty) EndWholeColumnEmpty();
    mValues[mCount] = value;
    mFlags[mCount] = flags;
    Changed(mCount++);
    return true;
  }

  bool Insert(uint32_t row, double value, uint8_t flags);

  // Overwrites a row that exists, as Write does.
  void Set(uint32_t row, double value) {
    if (mWholeColumnEmpty) EndWholeColumnEmpty();
    mValues[row] = value;
    mFlags[row] = static_cast<uint8_t>((mFlags[row] & kStruck) | EmptyIfNaN(value));
    Changed(row);
  }

  // Adds empty cells until there are `rows` rows.
  bool FillTo(uint64_t rows);

  // Overwrites cells from `first` on, adding those that are missing. NaN makes an empty cell; a
  // struck cell stays struck.
  bool Write(uint32_t first, std::span<const double> values);

  // The same with flags for every cell.
  bool Write(uint32_t first, std::span<const double> values, std::span<const uint8_t> flags);

  // Empties every cell.
  void Clear();

  // ---- Text ----

  const std::vector<std::string>& Lines() const { return mLines; }
  void InsertLine(uint32_t row, std::string line);

  // Replaces a line; rows missing before it become empty lines.
  void SetLine(uint32_t row, std::string line);

  // ---- Both ----

  // `first + n` must not exceed the count.
  void Remove(uint32_t first, uint32_t n);

  // Appends the rows from `first` on in the document's text form, a line for each.
  void Format(uint32_t first, TextBuffer& out) const;

  // The document's text form of one row, without its line feed.
  std::string FormatRow(uint32_t row) const;

  // Replaces everything by what the text of a "ColumnCells" element holds: a line feed, then a
  // line for each row. What doesn't end with a line feed is not read. False when memory ran out.
  // A line that is no number makes a row without a value; `unread` (may be null) tells of them.
  struct Unread {
    uint32_t count = 0;
    uint32_t first_row = 0;
    std::string_view first_line;
  };
  bool Parse(std::string_view text, bool is_text, Unread* unread = nullptr);

  void Written() { mFirstChanged = kNothingChanged; }

 private:
  struct Free {
    void operator()(void* memory) const { std::free(memory); }
  };

  static constexpr uint8_t kStruck = 2;

  bool IsLineStruck(uint32_t row) const;
  bool Grow(uint64_t rows);
  void EndWholeColumnEmpty();
  void ParseLines(std::string_view lines);
  bool ParseNumbers(std::string_view lines, Unread* unread);

  bool mText = false;
  bool mWholeColumnEmpty = false;
  uint32_t mFirstChanged = kNothingChanged;
  uint32_t mCount = 0;
  uint32_t mCapacity = 0;
  // Grown with realloc, which moves large blocks without copying them.
  std::unique_ptr<double[], Free> mValues;
  std::unique_ptr<uint8_t[], Free> mFlags;
  std::vector<std::string> mLines;
};

// Writes the number as "%.17g" does, NaN as "nan", and returns its end; 32 characters are enough.
char* put_number(char* out, double value);

// The number that a text begins with, as "5 kg" does; NaN when there is none or it goes on, as a
// date does. A word like "info" is no infinity.
double leading_number(std::string_view text);

// A line of a text column, taken apart. The text of an empty cell is empty.
struct TextCell {
  std::string_view text;
  bool struck = false;
};
TextCell ParseTextCell(std::string_view line);

// The lines of single cells, without their line feeds.
std::string FormatCell(double value, uint8_t flags);
std::string FormatCell(std::string_view text, bool empty, bool struck);

}  // namespace udm
