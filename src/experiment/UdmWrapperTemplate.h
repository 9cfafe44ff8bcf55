#pragma once

#include "document/qor_udm_page.h"
#include "src/experiment/UdmWrapper.h"
#include "src/host/UdmRecord.h"

namespace qor {

// How the document library is called for one kind of page object.
template <class Record>
struct UdmWrapperCalls {
  uint32_t (*add)(QorUdmDocumentId, const Record*);
  bool (*remove)(QorUdmDocumentId, uint32_t id);
  bool (*fetch)(QorUdmDocumentId, uint32_t id, Record*);
  bool (*store)(QorUdmDocumentId, uint32_t id, const Record*);
  void (*destroy)(Record*);
};

// A page object with a record whose mask names the fields to store. A kind adds its dictionary.
template <class Record, const UdmWrapperCalls<Record>& kCalls>
class UdmWrapperTemplate : public UdmWrapper {
 public:
  explicit UdmWrapperTemplate(unsigned object = 0) : id(object) {}
  // Takes over what the record owns.
  UdmWrapperTemplate(unsigned object, const Record& record) : id(object), info(record) {}

  unsigned Add(unsigned docId) override { return id = kCalls.add(docId, &*info); }
  bool Remove(unsigned docId) override { return kCalls.remove(docId, id); }
  bool Fetch(unsigned docId) override { return kCalls.fetch(docId, id, info.Clear()); }
  bool Store(unsigned docId) override { return kCalls.store(docId, id, &*info); }
  unsigned GetId() const override { return id; }

  unsigned id;
  UdmRecord<Record, kCalls.destroy> info;
};

}  // namespace qor
