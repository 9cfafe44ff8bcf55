#pragma once

// Blocks and data marks as objects of a document. Data marks keep nothing in memory.

#include <string>

#include "document/internal/Document.h"

namespace udm {

struct Block final : QorUdmNode {
  static constexpr QorUdmNodeType kType = kQorUdmNodeBlock;
  Block(uint32_t block_id, std::string block_name)
      : QorUdmNode(block_id, kType, 0), name(std::move(block_name)) {}

  const std::string name;
};

// Find the sections "Blocks" and "DataMarks" of a document that is being loaded, and make objects
// of what they hold. A block gets a new id each time; it is never saved.
void qor_udm_document_load_blocks(Change& change);
void qor_udm_document_load_datamarks(Change& change);

}  // namespace udm
