// Operations on all cells of a column, or of many columns, at once.

#include <algorithm>
#include <cmath>
#include <limits>

#include "document/internal/CellAccess.h"
#include "document/qor_udm_cells.h"
#include "src/platform/Numbers.h"

using namespace udm;

namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// Each line gives exactly one row, so row numbers survive the conversion. Room for all rows is
// reserved first, which makes lack of memory the one failure and lets it happen before anything is
// appended.
bool lines_to_numbers(const Cells& lines, Cells& numbers) {
  if (!numbers.Reserve(lines.Count())) return false;
  for (const std::string& line : lines.Lines()) {
    const TextCell cell = ParseTextCell(line);
    const double value = leading_number(cell.text);
    // The strike mark is part of the text in a line but a flag bit in a number column, so it has
    // to be carried over separately from the value.
    const uint8_t struck = cell.struck ? uint8_t{kQorUdmCellStruck} : uint8_t{0};
    numbers.Append(value, struck | EmptyIfNaN(value));
  }
  return true;
}

void numbers_to_lines(const Cells& numbers, Cells& lines) {
  // The target starts out empty, so inserting at `row` appends. Rows without a value still get a
  // line, a single blank, because skipping them would shift all later rows up.
  for (uint32_t row = 0; row < numbers.Count(); ++row) {
    const double value = numbers.Values()[row];
    const bool has_value = !numbers.IsEmpty(row) && !std::isnan(value);  // a cleared cell keeps one
    const bool struck = (numbers.Flags()[row] & kQorUdmCellStruck) != 0;
    lines.InsertLine(
        row, FormatCell(has_value ? qor::FormatDoubleForPeople(value) : " ", false, struck));
  }
}

// A text that is already as it should be is refused. `touched_text` is set when the column has to
// say that a text changed.
bool strike(Cells& cells, uint32_t row, bool struck, bool* touched_text) {
  // Only the strike bit changes; the other flags of the cell, such as the empty mark, stay as they
  // are. A number row counts as changed even when the bit already had the wanted value.
  if (!cells.IsText()) {
    uint8_t& flags = cells.Flags()[row];
    flags = static_cast<uint8_t>(struck ? flags | kQorUdmCellStruck : flags & ~kQorUdmCellStruck);
    cells.Changed(row);
    return true;
  }
  const TextCell cell = ParseTextCell(cells.Lines()[row]);
  if (cell.struck == struck) return false;
  *touched_text = true;
  // The line is rebuilt from the parsed text, not from the raw line, so the old strike mark does
  // not end up inside the new one.
  cells.SetLine(row, FormatCell(cell.text, cell.text.empty(), struck));
  return true;
}

// "Run 1:Position(m)", with stand-ins for names that are missing.
std::string column_title(const Dataset& dataset, const Column& column, uint32_t dataset_number,
                         uint32_t column_number) {
  const auto name = [](const xmlNode* parent, Tag tag, const char* kind, uint32_t number) {
    const xmlNode* child = find_child(parent, tag);
    std::string scratch;
    return child ? std::string(text_of(child, scratch)) : kind + std::to_string(number);
  };
  std::string title = name(dataset.element, Tag::DataSetName, "Data Set ", dataset_number) + ':' +
                      name(column.element, Tag::DataObjectName, "Column ", column_number);
  if (const xmlNode* units = find_child(column.element, Tag::ColumnUnits)) {
    std::string scratch;
    const std::string_view text = text_of(units, scratch);
    if (!text.empty()) ((title += '(') += text) += ')';
  }
  return title;
}

// The lines that are numbers and nothing else; NaN for the others.
std::vector<double> numbers_among(const std::vector<std::string>& lines) {
  // Starting from NaN keeps the result as long as the input, with a line that does not parse
  // holding its place.
  std::vector<double> numbers(lines.size(), kNaN);
  for (size_t row = 0; row < lines.size(); ++row) {
    double number = 0;
    if (qor::ParseWholeDouble(ParseTextCell(lines[row]).text, &number)) numbers[row] = number;
  }
  return numbers;
}

// Takes the cells lock itself and returns a copy, so the result can be used after the lock is
// gone. A cell marked empty may still hold its old number, which is why the flags decide what
// becomes NaN.
std::vector<double> visible_values(const Column& column) {
  qor::MutexLock lock(column.cells_lock);
  if (column.cells.IsText()) return numbers_among(column.cells.Lines());
  const std::span<const double> values = column.cells.Values();
  const std::span<const uint8_t> flags = column.cells.Flags();
  std::vector<double> visible(values.begin(), values.end());
  for (size_t row = 0; row < flags.size(); ++row)
    if (flags[row] & kQorUdmCellEmpty) visible[row] = kNaN;
  return visible;
}

}  // namespace

// Converts the cells first and changes the type in the element only after that worked, so a failed
// conversion leaves both at the old type. Asking for the type the column already has succeeds
// without any signal; changes other than between numbers and text are refused.
bool qor_udm_datacolumn_set_data_type(QorUdmDocumentId document_id, uint32_t id,
                                      QorUdmColumnDataType type) {
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  Change change(*document);
  Column* column = find_column(*document, id);
  if (!column) return false;
  const uint32_t old_type = get_tag_uint(column->element, Tag::ColumnDataType);
  if (old_type == type) return true;
  const bool to_text = old_type == kQorUdmDataNumeric && type == kQorUdmDataText;
  const bool to_numbers = old_type == kQorUdmDataText && type == kQorUdmDataNumeric;
  if (!to_text && !to_numbers) return false;

  Signals& signals = change;
  const bool converted = change_cells(*column, Report::kQuietly, signals, [&](Cells& cells) {
    // The conversion fills a separate store and moves it in at the end. If `lines_to_numbers` runs
    // out of memory, the column still has its old cells.
    Cells other;
    other.Parse({}, to_text);
    if (to_text)
      numbers_to_lines(cells, other);
    else if (!lines_to_numbers(cells, other))
      return false;
    cells = std::move(other);
    // Every row was replaced, so the change starts at row 0.
    cells.Changed(0);
    return true;
  });
  if (!converted) return false;
  set_tag_int(column->element, Tag::ColumnDataType, type);
  change.BumpAge(*column);
  change.Emit(*column, kQorUdmSignalColumnProperties, column->parent_id, id, kQorUdmColumnDataType);
  if (to_text) emit_updated(change, *column);
  return true;
}

// Calls `function` in row order, once for each cell that has a value, and stores the result in
// place. Empty cells and NaN are skipped and the flags are not touched. Text columns and columns
// without any value give false.
bool qor_udm_datacolumn_transform(QorUdmDocumentId document, uint32_t column,
                                  double (*function)(void* context, double value), void* context) {
  if (!function) return false;
  return change_cells(document, column, Report::kNothing, [&](Cells& cells) {
    if (cells.IsText()) {
      UDM_LOG(kLogError, "Column data is not of type double");
      return false;
    }
    if (cells.IsWholeColumnEmpty()) return false;
    const std::span<double> values = cells.Values();
    const std::span<const uint8_t> flags = cells.Flags();
    for (size_t row = 0; row < values.size(); ++row)
      if (!(flags[row] & kQorUdmCellEmpty) && !std::isnan(values[row]))
        values[row] = function(context, values[row]);
    cells.Changed(0);
    return true;
  });
}

bool qor_udm_datacolumn_set_compute(QorUdmDocumentId document, uint32_t column, uint32_t n) {
  return change_cells(document, column, Report::kNothing, [&](Cells& cells) {
    if (cells.IsText()) return true;  // a text carries no such mark
    // `first(n)` below is valid only if there are at least n flags, so the column is filled up to
    // n beforehand. With n = 0 all present rows are marked: a column of 3 rows gets 3 marks, while
    // n = 5 extends it and marks 5.
    if (!can_reach(cells, n) || !cells.FillTo(n)) return false;
    for (uint8_t& flags : cells.Flags().first(n ? n : cells.Count())) flags |= kQorUdmCellCompute;
    return true;
  });
}

bool qor_udm_datacolumn_set_struck(QorUdmDocumentId document_id, uint32_t id, bool struck,
                                   uint32_t first_row, uint32_t n) {
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  // Declared before the locks, so it is destroyed only after they have been released.
  Signals signals(*document);
  qor::ReaderLock lock(document->lock);
  Column* column = find_column(*document, id);
  if (!column) return false;
  bool done = true;
  bool touched_text = false;
  {
    qor::MutexLock cells_lock(column->cells_lock);
    Cells& cells = column->cells;
    // Summed in 64 bits because first_row + n can exceed 32 bits; a wrapped end would make a range
    // far outside look valid.
    const uint64_t end = uint64_t{first_row} + n;
    const uint64_t present = std::min<uint64_t>(end, cells.Count());
    // One refused row does not stop the others. With 10 rows, first_row 8 and n 5, the end is 13:
    // rows 8 and 9 are handled, row 12 is logged as out of bounds and the result is false.
    for (uint64_t row = first_row; row < present; ++row)
      done &= strike(cells, static_cast<uint32_t>(row), struck, &touched_text);
    if (n > 0 && end > cells.Count()) {
      UDM_LOG(kLogError, "row %u is out of bounds for col %u", static_cast<unsigned>(end - 1), id);
      done = false;
    }
    if (touched_text) column->modified = qor::Clock::WholeSecondsSinceEpoch();
    if (cells.FirstChanged() != Cells::kNothingChanged) signals.HideChange();
  }
  if (touched_text) emit_updated(signals, *column);
  return done;
}

bool qor_udm_datacolumn_preallocate(QorUdmDocumentId document, uint32_t column, uint32_t n,
                                    bool relative) {
  if (n == 0) return false;
  return change_numbers(__func__, document, column, Report::kNothing, [&](Cells& cells) {
    // With 100 rows present and n = 50, a relative request asks for room for 150 rows, an absolute
    // one for 50.
    const uint64_t rows = relative ? uint64_t{cells.Count()} + n : n;
    if (cells.Reserve(rows)) return true;
    // A row takes one double for its value and one byte for its flags.
    UDM_LOG(kLogAllocation, "Realloc failed while requesting %lu bytes.",
            static_cast<unsigned long>(rows) * (sizeof(double) + 1));
    return false;
  });
}

bool qor_udm_datacolumn_last_value(QorUdmDocumentId document, uint32_t column,
                                   _QorUdmCellInfo* cell) {
  const uint32_t rows = qor_udm_datacell_count(document, column);
  // The test for zero rows comes first because rows - 1 would otherwise wrap to the largest row
  // number.
  return rows > 0 && qor_udm_datacell_get(document, column, rows - 1, cell);
}

// True as soon as one cell in any column of the group holds something; rows that are all empty do
// not count. Group 0 stands for no group and is answered with false.
bool qor_udm_datacolumn_group_has_data(QorUdmDocumentId document_id, uint32_t group) {
  const DocumentRef document = get_document(document_id);
  if (!document || group == 0) return false;
  qor::ReaderLock lock(document->lock);
  return std::any_of(document->objects.begin(), document->objects.end(),
                     [group](const ObjectIndex::Entry& object) {
                       if (object->type != Column::kType) return false;
                       const auto& column = static_cast<const Column&>(*object);
                       if (column.group_id != group) return false;
                       // Each column's lock is taken inside the document lock and released before
                       // the next column is looked at.
                       qor::MutexLock cells_lock(column.cells_lock);
                       const Cells& cells = column.cells;
                       if (cells.IsWholeColumnEmpty()) return false;
                       for (uint32_t row = 0; row < cells.Count(); ++row)
                         if (!cells.IsEmpty(row)) return true;
                       return false;
                     });
}

namespace udm {

bool copy_ordinary_columns(QorUdmDocumentId document_id, std::vector<OrdinaryColumn>& columns) {
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  // For writing, because that is what makes all cells stand still.
  qor::WriterLock lock(document->lock);
  uint32_t dataset_number = 0;
  for (const ObjectIndex::Entry& object : document->objects) {
    if (object->type != Dataset::kType) continue;
    const auto& dataset = static_cast<const Dataset&>(*object);
    if (dataset.kind != kQorUdmDatasetOrdinary) continue;
    ++dataset_number;
    uint32_t column_number = 0;
    for (const ObjectIndex::Entry& other : document->objects) {
      if (other->type != Column::kType || other->parent_id != dataset.id) continue;
      const auto& column = static_cast<const Column&>(*other);
      columns.push_back({column.id, column_title(dataset, column, dataset_number, ++column_number),
                         visible_values(column)});
    }
  }
  return true;
}

// An unknown document gives an empty list, just like a data set without columns.
std::vector<uint32_t> ColumnIds(QorUdmDocumentId document_id, uint32_t dataset) {
  std::vector<uint32_t> ids;
  const DocumentRef document = get_document(document_id);
  if (!document) return ids;
  qor::ReaderLock lock(document->lock);
  for (const Column* column : columns_in_order(*document, dataset)) ids.push_back(column->id);
  return ids;
}

}  // namespace udm
