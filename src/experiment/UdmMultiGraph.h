#pragma once

#include <cstdint>

#include "document/qor_udm_core.h"
#include "src/host/Var.h"

namespace qor {

// Data marks and annotations are drawn on several graphs, on each in its own way. This is the list
// of their appearances, as the client's "appearanceInfo".
class UdmMultiGraph {
 public:
  static pp::VarDictionary ConvertFromStruct(uint32_t count,
                                             const _QorUdmMultiGraphAppearance* list);

  // Replaces a record's own list. False without such an array, which leaves the list alone, and for
  // an array that can't be read, which leaves none.
  static bool ConvertFromDictionary(const pp::Var& dictionary, uint32_t& count,
                                    const _QorUdmMultiGraphAppearance*& list);
};

}  // namespace qor
