#pragma once

#include <libxml/tree.h>

#include <functional>
#include <span>

#include "document/qor_udm_core.h"

namespace udm {

// Sets up the XML library and reads QOR_UDM_LOG_LEVEL, the first time only. It comes before any use
// of the XML library, whose own setting-up on demand is not safe with several threads.
void qor_udm_init();

// Fills the buffer with the next bytes of a text; returns how many, 0 at its end, or -1.
using TextSource = std::function<int(std::span<char> buffer)>;

// Parses a document's text, of any size. Nothing outside the text is read, and a text with an
// internal DTD subset is refused. Null on failure, and for XML that is no document.
xmlDocPtr parse_document_text(const TextSource& source);

// Makes an open document of a tree, which it takes over. What the tree lacks is logged and left
// out. The path may be null.
QorUdmDocumentId qor_udm_document_load(xmlDocPtr tree, const char* path);

}  // namespace udm
