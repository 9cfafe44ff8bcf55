#pragma once

#include <vector>

#include "document/qor_udm_page.h"
#include "src/host/UdmRecord.h"
#include "src/host/Var.h"

namespace qor {

// A text that the user has tied to a point or to a range of columns, or placed freely.
class UdmAnnotation {
 public:
  explicit UdmAnnotation(unsigned document) : docId(document) {}
  // Takes over what the record owns.
  UdmAnnotation(unsigned document, const _QorUdmAnnotationInfo& record)
      : info(record), docId(document) {}

  // All annotations in the document's order. None when the experiment was imported without
  // them.
  static std::vector<UdmAnnotation> GetAllAnnotations(unsigned docId);
  // The same as dictionaries.
  static pp::Var GetAllAnnotationsForExport(unsigned docId);

  // Takes over the keys that the dictionary has; Set() then writes just these. False when it is no
  // dictionary.
  bool Import(const pp::Var& dictionary);
  pp::VarDictionary Export() const;

  // Adds the annotation and takes its id, 0 on failure.
  unsigned Add();
  // Writes what was imported to the annotation with the record's id.
  bool Set();
  // The id 0 means the record's own, here and in Get().
  bool Remove(unsigned id) const;

  // ---- offered, but not called here

  // Becomes a copy, with the other's document.
  void Assign(const UdmAnnotation& other);
  bool Get(unsigned id);

  UdmRecord<_QorUdmAnnotationInfo, qor_udm_annotation_info_destroy> info;
  unsigned docId;
};

}  // namespace qor
