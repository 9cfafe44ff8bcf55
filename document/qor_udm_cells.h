#pragma once

// Access to many cells of one column at a time, for code that computes on columns, shows them or
// fills them during a collection.

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "document/qor_udm_data.h"

struct QorUdmNode;

namespace udm {

// The ids of a data set's columns in the order in which it shows them: what counting up with
// qor_udm_datacolumn_get_nth gives, at once.
std::vector<uint32_t> ColumnIds(QorUdmDocumentId document, uint32_t dataset);

// Keeps one column of a document at hand: it is looked up once, and each call then takes one lock
// for the whole run and sends at most one signal.
//
// May be used from any thread and kept between calls. A column that is removed, or whose document
// is freed, stays safe to use but is no longer valid: reads give nothing and writes fail.
class PinnedColumn {
 public:
  PinnedColumn() = default;
  PinnedColumn(QorUdmDocumentId document, uint32_t column);

  // False for a column that doesn't exist (any more).
  bool IsValid() const;
  bool IsNumeric() const;
  uint32_t Count() const;

  // Copies cells from `first` on and returns how many there were. A value is NaN where
  // qor_udm_datacell_get_double would say so. `flags` (QorUdmCellFlags) is empty or as long as
  // `values`. Nothing is read from a text column.
  uint32_t Read(uint32_t first, std::span<double> values, std::span<uint8_t> flags = {}) const;

  // The struck rows before row `end`, in ascending order.
  std::vector<uint32_t> StruckRows(uint32_t end) const;

  // Overwrites cells from `first` on and adds those that are missing, as
  // qor_udm_datacell_set_doubles does: NaN makes an empty cell, struck cells stay struck.
  bool Write(uint32_t first, std::span<const double> values, bool quiet);

  // The same, and the cells' flags become the given ones; `flags` is as long as `values`.
  bool Write(uint32_t first, std::span<const double> values, std::span<const uint8_t> flags,
             bool quiet);

  // Appends cells; NaN makes an empty cell. `row` (may be null) receives the first new row.
  bool Append(std::span<const double> values, uint32_t* row, bool quiet);

  // The text of a text column's cell without its marks; empty when there is none.
  std::string ReadText(uint32_t row) const;

  // Writes a text column's cell as qor_udm_datacell_set_string does.
  bool WriteText(uint32_t row, const std::string& text, bool quiet);

  // Says that the cells changed, as a write that isn't quiet does: for who wrote quietly because it
  // held a lock of its own.
  void SignalUpdated() const;

 private:
  std::shared_ptr<QorUdmNode> mColumn;
};

}  // namespace udm
