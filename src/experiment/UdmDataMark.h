#pragma once

#include <vector>

#include "document/qor_udm_page.h"
#include "src/host/UdmRecord.h"
#include "src/host/Var.h"

namespace qor {

// A note on one row of a data set, made by the user or by the collection.
class UdmDataMark {
 public:
  explicit UdmDataMark(unsigned document) : docId(document) {}
  // Takes over what the record owns.
  UdmDataMark(unsigned document, const _QorUdmDataMark& record) : info(record), docId(document) {}

  // All data marks, in ascending order of their ids.
  static std::vector<UdmDataMark> GetAllDataMarks(unsigned docId);

  // Reads the client's dictionary. For a change every key must be there; a new data mark does with
  // what there is.
  bool Import(const pp::Var& dictionary, bool adding);
  pp::VarDictionary Export() const;

  // Adds the data mark and takes its id, 0 on failure.
  unsigned Add();
  // Writes everything to the data mark with the record's id.
  bool Update() const;
  bool Delete(unsigned id) const;

  // ---- offered, but not called here

  // Takes a copy of the record, which keeps what it owns.
  void Assign(const _QorUdmDataMark& record);
  // True for every open document; the record's id is then 0 when there is no such data mark. The id
  // 0 means the record's own.
  bool Fetch(unsigned id);

  UdmRecord<_QorUdmDataMark, qor_udm_datamark_destroy> info;
  unsigned docId;
};

}  // namespace qor
