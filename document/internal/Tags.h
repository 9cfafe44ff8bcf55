#pragma once

#include <cstdint>

namespace udm {

// Every element name of the native document. The value is the tag id, the index into sTagTypes.
enum class Tag : uint32_t {
#define TAG(name) name,
#define AGAIN(name, alias) alias,
#include "document/internal/Tags.inc"
#undef TAG
#undef AGAIN
  NotInTable,
};

inline constexpr uint32_t kTagCount = static_cast<uint32_t>(Tag::NotInTable);

extern const char* const sTagTypes[kTagCount];

inline const char* tag_name(Tag tag) {
  return sTagTypes[static_cast<uint32_t>(tag)];
}

// The tag of an element name, the lowest one when several have it.
Tag qor_udm_tag_to_type(const char* name);

}  // namespace udm
