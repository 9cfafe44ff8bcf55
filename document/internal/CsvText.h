#pragma once

// Comma-separated text as others write it: its marks, its rows and its numbers.

#include <charconv>
#include <string>
#include <string_view>
#include <vector>

#include "document/internal/Log.h"

namespace udm {

// The table in a text: what comes behind a byte order mark and a first line "sep=;", in which
// spreadsheets name the separator. A caller who has none gets that one.
std::string_view csv_table(std::string_view text, char* separator);

// Looks at the text to find those of its marks that are 0, or a separator that can't be the decimal
// mark as well. False when it has no row to look at.
bool find_csv_marks(std::string_view text, char* decimal_mark, char* separator);

// The number in a field; NaN for one that is no number as a whole.
double csv_number(std::string_view field, char decimal_mark);

// Takes rows off a text. A quote is special only at the start of a field, behind blanks perhaps; up
// to its partner, separators and line ends belong to the field and two quotes are one.
class CsvReader {
 public:
  CsvReader(std::string_view text, char separator)
      : mNext(text.data()), mEnd(text.data() + text.size()), mSeparator(separator) {}

  bool AtEnd() const { return mNext == mEnd; }

  // Whether the text ended inside quotes. That field was dropped.
  bool IsCutOff() const { return mCutOff; }

  // Of the last row, without its line end.
  size_t RowLength() const { return mRowLength; }

  // Calls `take` with the text of each field of the next row, which is gone after the call.
  template <class Take>
  void Texts(Take take) {
    ReadRow([&] {
      const std::string_view field = Field();
      if (!mCutOff) take(field);
    });
  }

  // Calls `take` with the number of each field of the next row, NaN where there is none.
  template <class Take>
  void Numbers(char decimal_mark, Take take) {
    const bool in_place = decimal_mark == '.' && !IsNumberCharacter(mSeparator);
    ReadRow([&] {
      double value = 0;
      if (!in_place || !PlainNumber(&value)) value = csv_number(Field(), decimal_mark);
      if (!mCutOff) take(value);
    });
  }

 private:
  static bool IsNumberCharacter(char c) {
    return (c >= '0' && c <= '9') || c == '-' || c == '+' || c == '.' || c == 'e' || c == 'E';
  }

  bool EndsField(const char* at) const {
    return at == mEnd || *at == mSeparator || *at == '\n' || *at == '\r';
  }

  template <class ReadField>
  void ReadRow(ReadField read_field) {
    const char* const start = mNext;
    for (read_field(); !AtEnd() && *mNext == mSeparator; read_field()) ++mNext;
    mRowLength = static_cast<size_t>(mNext - start);
    while (!AtEnd() && *mNext == '\r') ++mNext;
    if (!AtEnd() && *mNext == '\n') ++mNext;
  }

  // Most fields are just a number, which is read without looking for its end first.
  bool PlainNumber(double* value) {
    if (AtEnd() || !IsNumberCharacter(*mNext)) return false;
    const auto [after, error] = std::from_chars(mNext, mEnd, *value);
    if (error != std::errc() || !EndsField(after)) return false;
    mNext = after;
    return true;
  }

  // Valid until the next call.
  std::string_view Field() {
    const char* first = mNext;
    while (!EndsField(first) && *first == ' ') ++first;
    const bool quoted = !EndsField(first) && *first == '"';
    if (quoted) ReadQuoted(first + 1);
    const char* const start = mNext;
    while (!EndsField(mNext)) ++mNext;
    if (!quoted) return {start, mNext};
    if (mNext != start) UDM_LOG(kLogError, "Unescaped '\"'!");
    return mUnquoted.append(start, mNext);
  }

  void ReadQuoted(const char* start) {
    mUnquoted.clear();
    for (mNext = start; !AtEnd(); mUnquoted += *mNext++) {
      if (*mNext != '"') continue;
      ++mNext;
      if (AtEnd() || *mNext != '"') return;
    }
    mCutOff = true;
  }

  const char* mNext;
  const char* const mEnd;
  const char mSeparator;
  std::string mUnquoted;
  size_t mRowLength = 0;
  bool mCutOff = false;
};

}  // namespace udm
