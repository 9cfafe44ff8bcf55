#pragma once

#include <string>

#include "document/qor_udm.h"
#include "src/host/UdmRecord.h"
#include "src/host/Var.h"

namespace qor {

// How the document library is called for one kind of object that hangs on a graph.
template <class Record>
struct UdmGraphObjectCalls {
  const char* idName;  // in the log
  uint32_t (*add)(QorUdmDocumentId, uint32_t graphId, const Record*);
  bool (*change)(QorUdmDocumentId, uint32_t id, const Record*);
  bool (*remove)(QorUdmDocumentId, uint32_t id);
  bool (*fetch)(QorUdmDocumentId, uint32_t id, Record*);
  uint32_t (*count)(QorUdmDocumentId, uint32_t graphId);
  uint32_t (*nth)(QorUdmDocumentId, uint32_t graphId, uint32_t n);
};

// An analysis object of a graph: a curve fit, an integral, a peak integral or statistics. It turns
// the object's record into the client's dictionary and back, and stores it in the document.
template <class Record, void (*Destroy)(Record*)>
class UdmGraphObject {
 public:
  UdmGraphObject() = default;
  UdmGraphObject(QorUdmDocumentId document, unsigned graph, unsigned object)
      : id(object), graphId(graph), documentId(document) {}
  virtual ~UdmGraphObject() = default;

  // Throws std::invalid_argument for an object without an id.
  virtual pp::VarDictionary GetDictionary() const = 0;

  // Reads the record of the object `id`.
  bool Fetch();
  // The same, as a dictionary; an empty one when there is no such object.
  pp::VarDictionary FetchDictionary();
  // Takes the n-th object of the graph.
  bool FetchNth(unsigned n);
  static unsigned Count(QorUdmDocumentId documentId, unsigned graphId);

  // The new object's id, 0 on failure. `id` stays as it is.
  unsigned Add() const;
  // Writes the whole record.
  virtual bool Change() const;
  // `id` becomes 0.
  bool Remove();

  unsigned id = 0;
  unsigned graphId = 0;
  UdmRecord<Record, Destroy> info;
  QorUdmDocumentId documentId = 0;

 protected:
  // What all kinds read from the client: whose they are, their columns and their range.
  void ReadPlace(const pp::VarDictionary& dictionary, const char* idKey);

 private:
  static const UdmGraphObjectCalls<Record> kCalls;
};

// A function fitted to a trace.
class UdmFunctionInfo : public UdmGraphObject<_QorUdmFunctionInfo, qor_udm_function_info_destroy> {
 public:
  using UdmGraphObject::UdmGraphObject;
  // Each kind reads the client's dictionary, leaving out what is missing or of another type. Throws
  // std::invalid_argument when it is no dictionary.
  explicit UdmFunctionInfo(const pp::Var& dictionary);

  // Throws std::domain_error for a power that the client doesn't know.
  pp::VarDictionary GetDictionary() const override;

  // The client's name of a type of fit; "NONE" for one that it doesn't know.
  static std::string TranslateUdmFitType(QorUdmEqType type);
};

// The area under a trace.
class UdmIntegralInfo : public UdmGraphObject<_QorUdmIntegralInfo, qor_udm_integral_info_destroy> {
 public:
  using UdmGraphObject::UdmGraphObject;
  explicit UdmIntegralInfo(const pp::Var& dictionary);
  pp::VarDictionary GetDictionary() const override;
};

// The area of one peak of a chromatogram over its baseline.
class UdmGCIntegralInfo
    : public UdmGraphObject<_QorUdmGCIntegralInfo, qor_udm_gc_integral_info_destroy> {
 public:
  using UdmGraphObject::UdmGraphObject;
  explicit UdmGCIntegralInfo(const pp::Var& dictionary);
  pp::VarDictionary GetDictionary() const override;
  // Without a name the stored one stays.
  bool Change() const override;
};

class UdmStatisticsInfo
    : public UdmGraphObject<_QorUdmStatisticsInfo, qor_udm_statistics_info_destroy> {
 public:
  using UdmGraphObject::UdmGraphObject;
  explicit UdmStatisticsInfo(const pp::Var& dictionary);
  pp::VarDictionary GetDictionary() const override;
};

}  // namespace qor
