#pragma once

#include "document/internal/Document.h"

namespace udm {

// Collection settings in an "MBLBrain" element, the document's own or a data set's.

// Fills the whole record, under the document's lock.
void get_brain_info(const xmlNode* brain, _QorUdmMBLBrainInfo* info);

// Writes the groups that the record's mask names (0: all) and raises the document's age. An element
// without a collection mode needs group 1: false otherwise.
bool set_brain_info(Change& change, xmlNodePtr brain, const _QorUdmMBLBrainInfo& info);

}  // namespace udm
