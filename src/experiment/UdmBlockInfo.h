#pragma once

#include <string>
#include <vector>

#include "src/host/Var.h"

namespace qor {

// A named text that the client keeps in a document. Its name is its id.
class UdmBlockInfo {
 public:
  UdmBlockInfo() = default;
  explicit UdmBlockInfo(std::string id) : blockId(std::move(id)) {}

  // Takes both texts. False, and nothing changes, when one of them is missing.
  bool Assign(const pp::Var& dictionary);
  pp::VarDictionary GetDictionary() const;

  bool Get(const std::string& id, unsigned docId);
  // Adds a second block when there is one with that id.
  bool Add(unsigned docId) const;
  // False when there is no such block.
  bool Update(unsigned docId) const;
  bool Remove(unsigned docId) const;

  // In the document's order.
  static bool GetAllBlockInfos(std::vector<UdmBlockInfo>& out, unsigned docId);

  std::string blockId;
  std::string info;
};

}  // namespace qor
