#pragma once

#include <cstdint>
#include <optional>

#include "document/qor_udm_data.h"
#include "src/host/UdmRecord.h"

namespace qor {

// The data set in which the document has the column; nothing when it has no such column. The data
// world may not know that data set: it leaves those of curve fits and spark lines to the document.
inline std::optional<uint32_t> DataSetOfColumn(uint32_t documentId, uint32_t columnId) {
  UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy> info;
  info->mask = kQorUdmColumnName;  // an empty mask would read every field
  if (!qor_udm_datacolumn_get_info(documentId, columnId, &*info)) return std::nullopt;
  return info->dataset_id;
}

}  // namespace qor
