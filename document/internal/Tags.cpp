#include "document/internal/Tags.h"

#include <cstring>

namespace udm {

const char* const sTagTypes[kTagCount] = {
#define TAG(name) #name,
#define AGAIN(name, alias) #name,
#include "document/internal/Tags.inc"
#undef TAG
#undef AGAIN
};

Tag qor_udm_tag_to_type(const char* name) {
  for (uint32_t i = 0; i < kTagCount; ++i) {
    if (std::strcmp(sTagTypes[i], name) == 0) return static_cast<Tag>(i);
  }
  return Tag::NotInTable;
}

}  // namespace udm
