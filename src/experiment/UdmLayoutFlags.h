#pragma once

#include "document/qor_udm_page.h"
#include "src/host/Var.h"

namespace qor {

// Which panes a document's page shows.
struct UdmLayoutFlags : _QorUdmLayoutFlags {
  // False when nobody has chosen a layout in this document yet.
  bool Fetch(unsigned docId) { return qor_udm_page_layout_get_flags(docId, this); }
  bool Store(unsigned docId) const { return qor_udm_page_layout_set_flags(docId, this); }

  // False, with a line in the log, unless the dictionary has every flag.
  bool Import(const pp::Var& dictionary);
  pp::VarDictionary Export() const;
};

}  // namespace qor
