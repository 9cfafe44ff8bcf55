/*
 * Hands out new object ids by asking the document, once there is one.
 */
#include "src/dataworld/UniqueId.h"

#include "document/qor_udm_core.h"
#include "src/host/Logger.h"

namespace qor {

uint32_t GetUniqueId(uint32_t document) {
  if (document == 0) {
    Log("%s called before document initialized", "GetUniqueId");
    return 0;
  }
  return qor_udm_document_new_id(document);
}

}  // namespace qor
