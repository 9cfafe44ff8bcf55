/*
 * Gives repeated access to one column's cells without looking up its id again, by holding a shared
 * pointer to the column. Apart from IsValid, the methods reach the column through with_column,
 * which finds the document from the node, takes its reader lock and refuses a disposed column.
 * Reads then take the cells lock themselves, while writes hand a lambda to change_cells. When the
 * column is gone, the methods give false, 0 or something empty.
 */
#include "document/qor_udm_cells.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "document/internal/CellAccess.h"

namespace udm {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
// A cell with either flag reads as NaN, whatever number is stored for it.
constexpr uint8_t kNoValue = kQorUdmCellEmpty | kQorUdmCellCompute;

// Writes NaN over the values of cells that have none. Such cells are rare, so eight are looked at
// together.
void hide_missing(std::span<double> values, const uint8_t* flags) {
  // The multiplication repeats the byte eight times, as 0x05 would become 0x0505050505050505, so
  // that one AND tests eight cells.
  constexpr uint64_t kNoValue8 = kNoValue * 0x0101010101010101u;
  size_t row = 0;
  while (row < values.size()) {
    uint64_t eight = 0;
    // A last group of fewer than eight isn't loaded, as that would read past the flags. With 19
    // rows, two groups are tested whole and rows 16 to 18 go one by one.
    if (row + 8 <= values.size()) {
      std::memcpy(&eight, flags + row, 8);
      if ((eight & kNoValue8) == 0) {
        row += 8;
        continue;
      }
    }
    for (const size_t end = std::min(row + 8, values.size()); row < end; ++row)
      if (flags[row] & kNoValue) values[row] = kNaN;
  }
}

// Returns the number of rows copied: with 10 rows, first 7 and room for 5, it is 3. Empty flags
// mean that the caller doesn't want them; otherwise they need room for as many rows as are copied.
uint32_t copy_run(const Cells& cells, uint32_t first, std::span<double> values,
                  std::span<uint8_t> flags) {
  if (values.empty() || cells.IsText() || first >= cells.Count()) return 0;
  const size_t count = std::min<size_t>(values.size(), cells.Count() - first);
  if (cells.IsWholeColumnEmpty()) {
    std::fill_n(values.begin(), count, kNaN);
    if (!flags.empty()) std::fill_n(flags.begin(), count, uint8_t{kQorUdmCellEmpty});
  } else {
    std::memcpy(values.data(), &cells.Values()[first], count * sizeof(double));
    if (!flags.empty()) std::memcpy(flags.data(), &cells.Flags()[first], count);
    // Looks at the column's own flags, since the caller may have passed none.
    hide_missing(values.first(count), &cells.Flags()[first]);
  }
  return static_cast<uint32_t>(count);
}

// Runs use(column, signals) on a column that is still there.
template <class Use>
bool with_column(const std::shared_ptr<QorUdmNode>& node, Use use) {
  // The node refers to its document weakly, so a pinned column doesn't keep the document alive. It
  // is held just for this call.
  const DocumentRef document = node ? node->document.lock() : nullptr;
  if (!document) return false;
  // Declared before the lock and therefore destroyed after it, when the reader lock has been
  // released.
  Signals signals(*document);
  qor::ReaderLock lock(document->lock);
  // Asked under the lock. The cast holds because the constructor pins nothing but what
  // Find<Column> returned.
  return !node->disposed && use(static_cast<Column&>(*node), signals);
}

// For numeric columns: on a text column the change isn't run and the result is false.
template <class Use>
bool change_column(const std::shared_ptr<QorUdmNode>& node, bool quiet, Use change) {
  return with_column(node, [&](Column& column, Signals& signals) {
    return change_cells(column, report_unless(quiet), signals,
                        [&](Cells& cells) { return !cells.IsText() && change(cells); });
  });
}

}  // namespace

PinnedColumn::PinnedColumn(QorUdmDocumentId document_id, uint32_t id) {
  const DocumentRef document = get_document(document_id);
  if (!document) return;
  qor::ReaderLock lock(document->lock);
  // The shared pointer keeps the node in memory even after it is disposed, which is why the flag
  // has to be checked at each use.
  if (Column* column = document->objects.Find<Column>(id)) mColumn = column->shared_from_this();
}

bool PinnedColumn::IsValid() const {
  return mColumn && !mColumn->disposed;
}

bool PinnedColumn::IsNumeric() const {
  return with_column(mColumn, [](Column& column, Signals&) {
    qor::MutexLock lock(column.cells_lock);
    return !column.cells.IsText();
  });
}

uint32_t PinnedColumn::Count() const {
  // with_column returns a bool, so the result leaves through this variable and stays 0 when the
  // column is gone.
  uint32_t count = 0;
  with_column(mColumn, [&](Column& column, Signals&) {
    qor::MutexLock lock(column.cells_lock);
    count = column.cells.Count();
    return true;
  });
  return count;
}

uint32_t PinnedColumn::Read(uint32_t first, std::span<double> values,
                            std::span<uint8_t> flags) const {
  uint32_t count = 0;
  with_column(mColumn, [&](Column& column, Signals&) {
    qor::MutexLock lock(column.cells_lock);
    count = copy_run(column.cells, first, values, flags);
    return true;
  });
  return count;
}

std::vector<uint32_t> PinnedColumn::StruckRows(uint32_t end) const {
  std::vector<uint32_t> rows;
  with_column(mColumn, [&](Column& column, Signals&) {
    qor::MutexLock lock(column.cells_lock);
    // An end beyond the last row is cut back, so a caller can pass a huge one to get all struck
    // rows.
    end = std::min(end, column.cells.Count());
    for (uint32_t row = 0; row < end; ++row)
      if (column.cells.IsStruck(row)) rows.push_back(row);
    return true;
  });
  return rows;
}

bool PinnedColumn::Write(uint32_t first, std::span<const double> values, bool quiet) {
  return change_column(mColumn, quiet, [&](Cells& cells) {
    // can_reach is asked first, so a refused row leaves the cells as they were.
    return can_reach(cells, first) && cells.Write(first, values);
  });
}

bool PinnedColumn::Write(uint32_t first, std::span<const double> values,
                         std::span<const uint8_t> flags, bool quiet) {
  return change_column(mColumn, quiet, [&](Cells& cells) {
    return can_reach(cells, first) && cells.Write(first, values, flags);
  });
}

bool PinnedColumn::Append(std::span<const double> values, uint32_t* row, bool quiet) {
  return change_column(mColumn, quiet, [&](Cells& cells) {
    // Taken before the write, which raises the count. It is set even if the write then fails.
    if (row) *row = cells.Count();
    return cells.Write(cells.Count(), values);
  });
}

std::string PinnedColumn::ReadText(uint32_t row) const {
  std::string text;
  with_column(mColumn, [&](Column& column, Signals&) {
    qor::MutexLock lock(column.cells_lock);
    const std::vector<std::string>& lines = column.cells.Lines();
    // Gives the text without its cell format. A row past the end gives "".
    if (row < lines.size()) text = ParseTextCell(lines[row]).text;
    return true;
  });
  return text;
}

bool PinnedColumn::WriteText(uint32_t row, const std::string& text, bool quiet) {
  return with_column(mColumn, [&](Column& column, Signals& signals) {
    // Goes to change_cells directly, because change_column turns text columns away.
    return change_cells(column, report_unless(quiet), signals, [&](Cells& cells) {
      return cells.IsText() && replace_text(cells, row, text.c_str());
    });
  });
}

// Lets a caller report a run of quiet writes with a single signal.
void PinnedColumn::SignalUpdated() const {
  with_column(mColumn, [](Column& column, Signals& signals) {
    emit_updated(signals, column);
    return true;
  });
}

}  // namespace udm
