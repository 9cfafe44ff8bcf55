#pragma once

#include <list>
#include <memory>
#include <string>

#include "src/host/Var.h"

namespace qor {

// The kinds of document objects that the client handles without a method of their own.
enum class UdmObjectType { kNone = 0, kManualFit = 1, kMeasurementTool = 2 };

// One document object of such a kind: its record, and the record's dictionary for the client.
// Every operation names the document; the wrapper lives for one request.
class UdmWrapper {
 public:
  virtual ~UdmWrapper() = default;

  // The object's id in its document; 0 for one that isn't there yet.
  virtual unsigned GetId() const = 0;

  // Takes over the keys that the dictionary has; Store() then writes just these. Fetch() first: a
  // document may write some fields only together with others. False for a wrong dictionary.
  virtual bool ApplyDictionary(const pp::VarDictionary& dictionary) = 0;
  virtual pp::VarDictionary GetDictionary() const = 0;

  // The new object's id, 0 on failure.
  virtual unsigned Add(unsigned docId) = 0;
  virtual bool Remove(unsigned docId) = 0;
  virtual bool Fetch(unsigned docId) = 0;
  virtual bool Store(unsigned docId) = 0;

  // "manual-fit" and "measurement-tool"; None for any other name.
  static UdmObjectType StringToType(const std::string& name);

  // Null, and an error line, for a kind that is none.
  static std::unique_ptr<UdmWrapper> MakeWrapperOfType(UdmObjectType type, unsigned id);

  // All objects of the kind in the document's order, already fetched.
  static std::list<std::unique_ptr<UdmWrapper>> GetAllObjectsOfType(UdmObjectType type,
                                                                    unsigned docId);

  // ---- offered, but not called here

  static std::string TypeToString(UdmObjectType type);
};

}  // namespace qor
