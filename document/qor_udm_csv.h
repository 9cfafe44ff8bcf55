#pragma once

// CSV for a program that shows its users other numbers than the document stores.

#include <cstdint>
#include <functional>
#include <span>

#include "document/qor_udm_files.h"

namespace udm {

// Turns a column's stored numbers, from row 0 on and NaN where a cell has none, into those that are
// shown. No lock is held meanwhile.
using ShowNumbers = std::function<void(uint32_t column, std::span<double> values)>;

// What qor_udm_document_export_to_string gives for CSV, but with the numbers that `show` makes.
char* ExportCsv(QorUdmDocumentId document, const char* path, const _QorUdmExportOptions& options,
                const ShowNumbers& show);

}  // namespace udm
