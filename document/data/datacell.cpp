/*
 * Reads and changes cells by document and column id, and moves a column's cells between memory and
 * the ColumnCells element. The public functions pass a lambda to read_cells, change_cells or
 * change_numbers, and the lambda does the work on the Cells. Text columns hold one formatted line
 * per row, numeric ones a value and a flag byte. The cells in memory lead: after a change, the
 * element's text is out of date from row FirstChanged() on, until WriteCells writes those rows
 * again. qor_udm_datacell_get_string relies on this to tell which rows it may take from the
 * element.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>

#include "document/internal/CellAccess.h"
#include "document/internal/Records.h"
#include "document/internal/Text.h"
#include "src/platform/Numbers.h"

using namespace udm;

namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// A row of a text column is one line, so a line break inside a text becomes a blank.
std::string one_line(const char* text) {
  std::string line = clean_text(text);
  // Packs the line in place; end can't overtake i, as each step writes at most one character.
  size_t end = 0;
  for (size_t i = 0; i < line.size(); ++i) {
    // Skips the first half of a Windows line break, so that the pair gives one blank: "a\r\nb"
    // becomes "a b".
    if (line[i] == '\r' && i + 1 < line.size() && line[i + 1] == '\n') continue;
    line[end++] = line[i] == '\r' || line[i] == '\n' ? ' ' : line[i];
  }
  line.resize(end);
  return line;
}

// A text value with a null text counts as empty. Callers ask this first and can then use
// value.text without a check.
bool is_empty_value(const _QorUdmDatacellValue& value) {
  return value.empty || (value.is_text && !value.text);
}

std::string line_of(const _QorUdmDatacellValue& value) {
  if (is_empty_value(value)) return FormatCell({}, true, value.struck);
  if (value.is_text) return FormatCell(one_line(value.text), false, value.struck);
  return FormatCell(value.number, value.struck ? uint8_t{kQorUdmCellStruck} : uint8_t{0});
}

// False for a text that is no number.
bool number_of(const _QorUdmDatacellValue& value, double* number, uint8_t* flags) {
  const bool empty = is_empty_value(value);
  *flags = static_cast<uint8_t>((empty ? kQorUdmCellEmpty : 0u) |
                                (value.struck ? kQorUdmCellStruck : 0u));
  *number = empty ? kNaN : value.number;
  // An empty value is a success: it gives NaN with the empty flag, and nothing is parsed.
  if (empty || !value.is_text) return true;
  size_t used = 0;
  *number = qor::ParseDouble(value.text, &used);
  if (used == 0) UDM_LOG(kLogError, "could not convert value '%s' to double", value.text);
  return used > 0;
}

// Where row n starts in the text of "ColumnCells": after its n-th line feed, the first character
// aside. npos when the text has fewer rows.
size_t row_start(std::string_view text, uint32_t row) {
  // In "\n1\n2\n" row 0 starts at 1 and row 1 at 3. Row 2 gives 5, the size of the text, which is
  // where WriteCells appends; row 3 gives npos. When find fails, npos + 1 is 0, which ends the
  // loop and marks the row as missing.
  size_t start = 1;
  for (; row > 0 && start != 0 && start < text.size(); --row) start = text.find('\n', start) + 1;
  return row == 0 && start != 0 ? start : std::string_view::npos;
}

}  // namespace

namespace udm {

// Serves both qor_udm_datacell_set_string and PinnedColumn::WriteText. An empty text or a row out
// of reach is refused and leaves the cells alone.
bool replace_text(Cells& cells, uint32_t row, const char* text) {
  const std::string line = one_line(text);
  if (line.empty()) {
    UDM_LOG(kLogError, "Missing required parameter.");
    return false;
  }
  if (!can_reach(cells, row)) return false;
  // A struck row stays struck under its new text. If the text brings the mark along, it isn't
  // added a second time. The count is checked first, since a row past the end has no old line.
  const bool gets_mark = row < cells.Count() && ParseTextCell(cells.Lines()[row]).struck &&
                         !ParseTextCell(line).struck;
  cells.SetLine(row, FormatCell(line, false, gets_mark));
  return true;
}

// ---- Cells in the element ----

void Column::WriteCells(QorUdmDocument& /*document*/) {
  qor::MutexLock lock(cells_lock);
  const uint32_t first = cells.FirstChanged();
  if (first == Cells::kNothingChanged) return;
  xmlNodePtr holder = find_child(element, Tag::ColumnCells);
  if (!holder) holder = add_node(element, Tag::ColumnCells, nullptr);

  // Keep the rows before the first changed one and write the others again.
  TextBuffer text;
  // How many bytes of the old text stay; npos means that the whole text is written again.
  size_t kept = std::string_view::npos;
  // True when the element still holds the text node that an earlier call put there, so mTextLength
  // and mTextRows describe it.
  if (mText && holder->children == mText) {
    if (mText->content) {
      // The buffer moves from the node to text without a copy. The node's content is null
      // meanwhile, so the buffer has one owner.
      text.Adopt(reinterpret_cast<char*>(std::exchange(mText->content, nullptr)), mTextLength);
      // Rows added at the end are the cheap case: if 1000 rows were written and row 1000 is the
      // first changed, the whole text stays and no line feed has to be searched for.
      kept = first == mTextRows ? mTextLength : row_start(text.Text(), first);
    }
  } else {
    std::string scratch;
    const std::string_view old = text_of(holder, scratch);
    if (first > 0) kept = row_start(old, first);
    // Must come before the content is replaced, because old may point into the element's present
    // text.
    if (kept != std::string_view::npos) text.Append(old.substr(0, kept));
    xmlNodeSetContent(holder, nullptr);
    mText = nullptr;
  }
  // Drops what was adopted, if anything, and starts with the line feed that row_start expects
  // before row 0.
  if (kept == std::string_view::npos) {
    text.Truncate(0);
    text.Append('\n');
    cells.Format(0, text);
  } else {
    text.Truncate(kept);
    cells.Format(first, text);
  }

  if (!mText) {
    // Linked by hand: xmlAddChild may copy a text into a neighbour.
    mText = xmlNewDocText(holder->doc, nullptr);
    if (!mText) throw std::bad_alloc();
    mText->parent = holder;
    holder->children = holder->last = mText;
  }
  // These two let the next call recognise an append. The size has to be read before Take() gives
  // the buffer away.
  mTextLength = text.Size();
  mTextRows = cells.Count();
  mText->content = reinterpret_cast<xmlChar*>(text.Take());  // libxml2 uses malloc, too
  // Comes last, so that an exception on the way here doesn't mark the rows as written.
  cells.Written();
}

bool Column::ReadCells(bool is_text) {
  qor::MutexLock lock(cells_lock);
  // The element may hold another text by now, so the next WriteCells has to look at it afresh.
  mText = nullptr;
  const xmlNode* holder = find_child(element, Tag::ColumnCells);
  std::string scratch;
  const std::string_view text = holder ? text_of(holder, scratch) : std::string_view();
  // A missing element is worth just a progress message, an empty one is an error. Both are parsed
  // as an empty text, so the cells are set in either case.
  if (!holder) {
    UDM_LOG(kLogProgress, "No cells!");
  } else if (text.empty()) {
    UDM_LOG(kLogError, "Corrupt document -- cells have no content");
  }
  Cells::Unread unread;
  // Fails for lack of memory alone. Cells that can't be read don't stop the load; they are
  // counted, and one message names the first of them.
  const bool done = cells.Parse(text, is_text, &unread);
  if (!done) UDM_LOG(kLogAllocation, "No memory for the cells of column %u.", id);
  if (unread.count) {
    // The line is a view without a final zero, so the format limits it, to 10 characters at most.
    UDM_LOG(kLogError, "Unable to parse cell[%u,%u,%u]: '%.*s' (%u cells)", parent_id, id,
            unread.first_row, static_cast<int>(std::min<size_t>(unread.first_line.size(), 10)),
            unread.first_line.data(), unread.count);
  }
  return done;
}

}  // namespace udm

UDM_RECORD_LIFETIME(qor_udm_cell_info_destroy, qor_udm_cell_info_free, _QorUdmCellInfo)

// ---- Adding ----

bool qor_udm_datacell_add(QorUdmDocumentId document, uint32_t column,
                          const _QorUdmDatacellValue* value, uint32_t* row, bool quiet) {
  if (!value) return false;
  return change_cells(document, column, report_unless(quiet), [&](Cells& cells) {
    if (cells.IsText()) {
      cells.InsertLine(cells.Count(), line_of(*value));
      if (row) *row = 0;
      return true;
    }
    double number = 0;
    uint8_t flags = 0;
    // The value is converted before it is appended, so a text that is no number leaves the column
    // unchanged.
    if (!number_of(*value, &number, &flags) || !cells.Append(number, flags)) return false;
    if (row) *row = cells.Count() - 1;
    return true;
  });
}

bool qor_udm_datacell_add_double(QorUdmDocumentId document, uint32_t column, uint32_t* row,
                                 bool quiet, double number) {
  _QorUdmDatacellValue value;
  value.number = number;
  return qor_udm_datacell_add(document, column, &value, row, quiet);
}

bool qor_udm_datacell_insert(QorUdmDocumentId document, uint32_t column,
                             const _QorUdmDatacellValue* value, uint32_t row, bool quiet) {
  if (!value) return false;
  return change_cells(document, column, report_unless(quiet), [&](Cells& cells) {
    // The row just past the end is allowed and appends: with 3 rows, 0 to 3 are accepted and 4 is
    // refused.
    if (row > cells.Count()) {
      UDM_LOG(kLogError, "Asked to insert cell at row %u, but only have %u rows.", row,
              cells.Count());
      return false;
    }
    if (cells.IsText()) {
      cells.InsertLine(row, line_of(*value));
      return true;
    }
    double number = 0;
    uint8_t flags = 0;
    return number_of(*value, &number, &flags) && cells.Insert(row, number, flags);
  });
}

bool qor_udm_datacell_insert_double(QorUdmDocumentId document, uint32_t column, uint32_t row,
                                    bool quiet, double number) {
  _QorUdmDatacellValue value;
  // NaN goes in as an empty cell, not as a number.
  value.empty = std::isnan(number);
  value.number = number;
  return qor_udm_datacell_insert(document, column, &value, row, quiet);
}

// ---- Reading ----

bool qor_udm_datacell_get(QorUdmDocumentId document, uint32_t column, uint32_t row,
                          _QorUdmCellInfo* cell) {
  if (!cell) return false;
  return read_cells(document, column, false, [&](const Column&, const Cells& cells) {
    cell->kind = cells.IsText();
    // Comes before the bounds check: in such a column, whatever row is asked for is an empty cell.
    if (cells.IsWholeColumnEmpty()) {
      cell->flags = kQorUdmCellEmpty;
      if (cells.IsText())
        cell->text = nullptr;
      else
        cell->number = kNaN;
      return true;
    }
    if (row >= cells.Count()) {
      UDM_LOG(kLogError, "Row index %d is out of bounds, max %d", row, cells.Count());
      return false;
    }
    if (cells.IsText()) {
      // The line as stored, with its cell format, unlike PinnedColumn::ReadText, which takes the
      // text out of it.
      cell->text = new_text(cells.Lines()[row]);
    } else {
      cell->flags = cells.Flags()[row];
      cell->number = cells.Values()[row];
    }
    return true;
  });
}

double qor_udm_datacell_get_double(QorUdmDocumentId document, uint32_t column, uint32_t row) {
  return qor_udm_datacell_get_double_with_flags(document, column, row, nullptr);
}

double qor_udm_datacell_get_double_with_flags(QorUdmDocumentId document, uint32_t column,
                                              uint32_t row, uint32_t* flags) {
  // Gives the code below somewhere to write when the caller wants no flags.
  uint32_t unwanted;
  if (!flags) flags = &unwanted;
  *flags = 0;
  // NaN has several causes. Flags that stay 0 along with it can mean a missing column, a text
  // column or a row out of range; an empty cell has its flag set.
  return read_cells(document, column, kNaN, [&](const Column&, const Cells& cells) {
    if (cells.IsText()) {
      UDM_LOG(kLogError, "Column data is not of type double");
      return kNaN;
    }
    if (cells.IsWholeColumnEmpty()) {
      *flags = kQorUdmCellEmpty;
      return kNaN;
    }
    if (row >= cells.Count()) {
      UDM_LOG(kLogProgress, "Row index %d is out of bounds, max %d (col %u)", row, cells.Count(),
              column);
      return kNaN;
    }
    *flags = cells.Flags()[row];
    return *flags & (kQorUdmCellEmpty | kQorUdmCellCompute) ? kNaN : cells.Values()[row];
  });
}

namespace {

// The row as the element's text has it, null when it isn't there: a file may say 2.50.
char* saved_row(const Column& column, uint32_t row) {
  const xmlNode* holder = find_child(column.element, Tag::ColumnCells);
  if (!holder) return nullptr;
  std::string scratch;
  const std::string_view text = text_of(holder, scratch);
  const size_t start = row_start(text, row);
  // A row right after the last one starts at the text's size and a missing one at npos; neither is
  // below the size. If the last row has no line feed, the length is too large and substr cuts it
  // to what is there.
  return start < text.size() ? new_text(text.substr(start, text.find('\n', start) - start))
                             : nullptr;
}

}  // namespace

char* qor_udm_datacell_get_string(QorUdmDocumentId document, uint32_t column_id, uint32_t row) {
  return read_cells(document, column_id, static_cast<char*>(nullptr),
                    [&](const Column& column, const Cells& cells) {
                      // Rows before the first changed one still match the element, so a number
                      // comes back as the file spells it. Later rows, and those of text columns,
                      // are formatted from memory.
                      const bool is_saved = !cells.IsText() && row < cells.FirstChanged();
                      char* text = is_saved ? saved_row(column, row) : nullptr;
                      if (!text && row < cells.Count()) text = new_text(cells.FormatRow(row));
                      if (!text) UDM_LOG(kLogError, "Corrupted document (no row %u)", row);
                      return text;
                    });
}

uint32_t qor_udm_datacell_count(QorUdmDocumentId document, uint32_t column) {
  return read_cells(document, column, 0u,
                    [](const Column&, const Cells& cells) { return cells.Count(); });
}

bool qor_udm_datacell_is_empty(QorUdmDocumentId document, uint32_t column, uint32_t row) {
  return read_cells(document, column, false, [&](const Column&, const Cells& cells) {
    // Holds for any row number, so it is asked before the bounds check.
    if (cells.IsWholeColumnEmpty()) return true;
    if (row >= cells.Count()) {
      UDM_LOG(kLogError, "row %d is out of bounds", row);
      return false;
    }
    return cells.IsEmpty(row);
  });
}

bool qor_udm_datacell_is_struck(QorUdmDocumentId document, uint32_t column, uint32_t row) {
  return read_cells(document, column, false, [&](const Column&, const Cells& cells) {
    if (row >= cells.Count()) {
      UDM_LOG(kLogProgress, "row %d is out of bounds", row);
      return false;
    }
    return cells.IsStruck(row);
  });
}

// ---- Writing ----

bool qor_udm_datacell_set_double(QorUdmDocumentId document, uint32_t column, uint32_t row,
                                 bool quiet, double value) {
  return change_numbers(__func__, document, column, report_unless(quiet), [&](Cells& cells) {
    // An existing row is overwritten in place; a row further on makes the column grow through
    // Write.
    if (row < cells.Count()) {
      cells.Set(row, value);
      return true;
    }
    return can_reach(cells, row) && cells.Write(row, {&value, 1});
  });
}

bool qor_udm_datacell_set_doubles(QorUdmDocumentId document, uint32_t column, uint32_t first_row,
                                  const double* values, uint32_t n, bool quiet) {
  // Null values are accepted when n is 0.
  if (!values && n > 0) return false;
  return change_numbers(__func__, document, column, report_unless(quiet), [&](Cells& cells) {
    if (!can_reach(cells, first_row)) return false;
    if (cells.Write(first_row, {values, n})) return true;
    UDM_LOG(kLogAllocation, "Realloc failed while requesting %lu bytes.",
            (static_cast<unsigned long>(first_row) + n) * (sizeof(double) + 1));
    return false;
  });
}

bool qor_udm_datacell_set_string(QorUdmDocumentId document, uint32_t column, uint32_t row,
                                 const char* text) {
  // Carries the real outcome, as the lambda's result just decides about the signal. It stays false
  // if the lambda isn't run.
  bool replaced = false;
  change_cells(document, column, Report::kUpdated, [&](Cells& cells) {
    if (!cells.IsText()) {
      UDM_LOG(kLogError, "Column is numeric, cant use %s", "qor_udm_datacell_set_string");
      return false;
    }
    replaced = replace_text(cells, row, text ? text : "");
    return true;  // callers count on the signal, also when the text was refused
  });
  return replaced;
}

bool qor_udm_datacell_remove(QorUdmDocumentId document, uint32_t column, uint32_t first_row,
                             int32_t n, bool quiet) {
  return change_cells(document, column, report_unless(quiet), [&](Cells& cells) {
    // A negative n removes all rows, whatever first_row says; qor_udm_datacell_remove_all uses
    // this.
    if (n < 0) {
      cells.Remove(0, cells.Count());
      return true;
    }
    // Added in 64 bits: row 4294967295 plus 2 would wrap to 1 in 32 bits and pass the check.
    const uint64_t end = uint64_t{first_row} + static_cast<uint32_t>(n);
    if (end > cells.Count()) {
      UDM_LOG(kLogError, "Cannot remove rows %d-%d; only have %d", first_row,
              static_cast<int>(end) - 1, cells.Count());
      return false;
    }
    cells.Remove(first_row, static_cast<uint32_t>(n));
    return true;
  });
}

bool qor_udm_datacell_remove_all(QorUdmDocumentId document, uint32_t column, bool quiet) {
  return qor_udm_datacell_remove(document, column, 0, -1, quiet);
}

bool qor_udm_datacell_clear_all(QorUdmDocumentId document, uint32_t column, bool quiet) {
  return change_numbers(__func__, document, column, report_unless(quiet), [](Cells& cells) {
    cells.Clear();
    return true;
  });
}

bool qor_udm_datacell_set_struck(QorUdmDocumentId document, uint32_t column, bool struck,
                                 uint32_t row) {
  // A run of one row, starting at row.
  return qor_udm_datacolumn_set_struck(document, column, struck, row, 1);
}

bool qor_udm_datacell_set_compute(QorUdmDocumentId document, uint32_t column, uint32_t row) {
  return change_cells(document, column, Report::kNothing, [&](Cells& cells) {
    if (cells.IsText()) return true;  // a text carries no such mark
    // FillTo makes the row exist before its flag is touched. The sum is in 64 bits, as the highest
    // row plus 1 would otherwise wrap to 0.
    if (!can_reach(cells, row) || !cells.FillTo(uint64_t{row} + 1)) return false;
    // Adds the mark to the flags already there, such as a strike. The stored number stays, but
    // reads give NaN from now on.
    cells.Flags()[row] |= kQorUdmCellCompute;
    return true;
  });
}
