#pragma once

// One operation on the cells of one column: finds the column, takes its lock, and reports the
// change afterwards. Everything that touches cells goes through these.

#include <cstdint>
#include <new>

#include "document/internal/Column.h"
#include "src/platform/Clock.h"

namespace udm {

// Null, with a log line, when there is no such column.
inline Column* find_column(const QorUdmDocument& document, uint32_t id)
    REQUIRES_SHARED(document.lock) {
  Column* column = document.objects.Find<Column>(id);
  if (!column) UDM_LOG(kLogError, "No column with id %d", id);
  return column;
}

// Says that the cells of a column have changed.
inline void emit_updated(Signals& signals, Column& column) {
  signals.BumpAge(column);
  signals.Emit(column, kQorUdmSignalColumnUpdated, column.parent_id, column.id);
}

// The result of use(const Column&, const Cells&), or `missing` without such a column.
template <class Result, class Use>
Result read_cells(QorUdmDocumentId document_id, uint32_t id, Result missing, Use use) {
  const DocumentRef document = get_document(document_id);
  if (!document) return missing;
  qor::ReaderLock lock(document->lock);
  const Column* column = find_column(*document, id);
  if (!column) return missing;
  qor::MutexLock cells_lock(column->cells_lock);
  return use(*column, column->cells);
}

// Whatever is not reported still has to be saved, so it counts as a hidden change.
enum class Report {
  kUpdated,  // the modification time changes, and the column says "updated"
  kQuietly,  // the modification time changes
  kNothing,
};
inline Report report_unless(bool quiet) {
  return quiet ? Report::kQuietly : Report::kUpdated;
}

// Runs bool change(Cells&), which leaves the cells as they were when it answers false. The
// document's lock is held.
template <class Use>
bool change_cells(Column& column, Report report, Signals& signals, Use change) {
  {
    qor::MutexLock cells_lock(column.cells_lock);
    try {
      if (!change(column.cells)) return false;
    } catch (const std::bad_alloc&) {
      UDM_LOG(kLogAllocation, "No memory for the cells of column %u.", column.id);
      return false;
    }
    if (report != Report::kNothing) column.modified = qor::Clock::WholeSecondsSinceEpoch();
    if (report != Report::kUpdated && column.cells.FirstChanged() != Cells::kNothingChanged)
      signals.HideQuietly();
  }
  if (report == Report::kUpdated) emit_updated(signals, column);
  return true;
}

template <class Use>
bool change_cells(QorUdmDocumentId document_id, uint32_t id, Report report, Use change) {
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  Signals signals(*document);
  qor::ReaderLock lock(document->lock);
  Column* column = find_column(*document, id);
  return column && change_cells(*column, report, signals, change);
}

// The same for an operation that only numeric columns have.
template <class Use>
bool change_numbers(const char* operation, QorUdmDocumentId document, uint32_t id, Report report,
                    Use change) {
  return change_cells(document, id, report, [&](Cells& cells) {
    if (!cells.IsText()) return change(cells);
    UDM_LOG(kLogError, "Column is not numeric, can't use %s", operation);
    return false;
  });
}

// Whether a column may be made longer by naming this row.
inline bool can_reach(const Cells& cells, uint64_t row) {
  if (row <= uint64_t{cells.Count()} + kQorUdmMaxRowsPastEnd) return true;
  UDM_LOG(kLogError, "Row %u is too far past the end, have %u rows", static_cast<unsigned>(row),
          cells.Count());
  return false;
}

// Puts a text into a row of a text column; a struck cell stays struck. An empty text fails.
bool replace_text(Cells& cells, uint32_t row, const char* text);

}  // namespace udm
