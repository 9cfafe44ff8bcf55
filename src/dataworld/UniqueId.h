#pragma once

#include <cstdint>

namespace qor {

// A new object id of the open document, for objects that the application makes itself, such as
// column groups: it never meets the id of one of the document's own objects. 0, with a log line,
// before there is a document (0). Any thread may call it.
uint32_t GetUniqueId(uint32_t document);

}  // namespace qor
