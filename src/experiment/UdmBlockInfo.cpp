/*
 * Moves block texts between the client's dictionaries, plain strings and the document library.
 * Add() and Update() lend the library pointers into the strings, while Get() and
 * GetAllBlockInfos() copy the library's texts and then release its records. The document id is
 * passed in where it is needed rather than kept, so one object can serve several documents.
 */
#include "src/experiment/UdmBlockInfo.h"

#include <memory>
#include <span>

#include "document/qor_udm_page.h"
#include "src/host/UdmRecord.h"

namespace qor {
namespace {

constexpr char kIdKey[] = "blockId";
constexpr char kInfoKey[] = "info";

}  // namespace

bool UdmBlockInfo::Assign(const pp::Var& value) {
  const pp::VarDictionary dictionary(value);
  if (!dictionary.HasKey(kIdKey) || !dictionary.HasKey(kInfoKey)) return false;
  blockId = dictionary.Get(kIdKey).AsString();
  info = dictionary.Get(kInfoKey).AsString();
  return true;
}

pp::VarDictionary UdmBlockInfo::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set(kIdKey, blockId);
  dictionary.Set(kInfoKey, info);
  return dictionary;
}

bool UdmBlockInfo::Get(const std::string& id, unsigned docId) {
  UdmRecord<_QorUdmBlockInfo, qor_udm_block_info_destroy> record;
  // On failure both members keep their old texts.
  if (!qor_udm_block_info_get(docId, id.c_str(), &*record)) return false;
  blockId = UdmText(record->name);
  info = UdmText(record->info);
  return true;
}

bool UdmBlockInfo::Add(unsigned docId) const {
  // A plain record, not a UdmRecord: the texts belong to the strings, so the library's destroy
  // function must not run on them.
  const _QorUdmBlockInfo record = {blockId.c_str(), info.c_str()};
  return qor_udm_block_info_add(docId, &record);
}

bool UdmBlockInfo::Update(unsigned docId) const {
  const _QorUdmBlockInfo record = {blockId.c_str(), info.c_str()};
  return qor_udm_block_info_update(docId, &record);
}

bool UdmBlockInfo::Remove(unsigned docId) const {
  return qor_udm_block_info_remove(docId, blockId.c_str());
}

bool UdmBlockInfo::GetAllBlockInfos(std::vector<UdmBlockInfo>& out, unsigned docId) {
  _QorUdmBlockInfo* list = nullptr;
  uint32_t count = 0;
  if (!qor_udm_block_info_get_all(docId, &list, &count)) return false;
  // Frees the array itself; the texts in each record are released by the destroy call in the loop.
  const std::unique_ptr<_QorUdmBlockInfo, UdmFree> owner(list);
  out.clear();
  for (_QorUdmBlockInfo& record : std::span(list, count)) {
    UdmBlockInfo& block = out.emplace_back(UdmText(record.name));
    block.info = UdmText(record.info);
    qor_udm_block_info_destroy(&record);
  }
  return true;
}

}  // namespace qor
