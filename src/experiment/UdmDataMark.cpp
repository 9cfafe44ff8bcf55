/*
 * Converts data marks between the client's dictionaries and the library's records, and stores them
 * in a document. No mask of changed fields is kept here, so Update() sends the whole record;
 * Import() therefore insists on every key unless a mark is being added. GetAllDataMarks() hands
 * each record to an object that then owns it, ready for Export().
 */
#include "src/experiment/UdmDataMark.h"

#include "document/qor_udm_lists.h"
#include "src/experiment/DHelper.h"
#include "src/experiment/UdmFields.h"
#include "src/experiment/UdmMultiGraph.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

constexpr const char* kTypes[] = {"collected", "user-tagged"};

}  // namespace

std::vector<UdmDataMark> UdmDataMark::GetAllDataMarks(unsigned docId) {
  std::vector<UdmDataMark> marks;
  for (const auto& [id, record] : udm::AllDataMarks(docId)) marks.emplace_back(docId, record);
  return marks;
}

void UdmDataMark::Assign(const _QorUdmDataMark& record) {
  _QorUdmDataMark copy = record;
  OwnUdmText(copy.text);
  OwnUdmArray(copy.appearances, copy.appearance_count);
  *info.Clear() = copy;
}

bool UdmDataMark::Import(const pp::Var& value, bool adding) {
  const bool required = !adding;
  try {
    const DHelper values(value);
    // The fields are filled one by one, so a key missing further down leaves the earlier ones
    // already overwritten when false is returned.
    info->id = static_cast<uint32_t>(values.GetInt("id", required));
    info->dataset_id = static_cast<uint32_t>(values.GetInt("dataSetId", required));
    info->type =
        static_cast<int32_t>(ValueOfName(values.GetString("type", required), kTypes).value_or(0));
    info->row_index = values.GetInt("rowIndex", required);
    SetUdmText(info->text, values.GetString("text", required));
    // The result is dropped: this only checks that the key is there, and the appearances are
    // converted below.
    values.GetArray("appearanceInfo", required);
  } catch (const DHelper::Error& error) {
    Log(LogLevel::kWarning, "Error parsing data-mark pp::Var: %s", error.Description().c_str());
    return false;
  }
  // The conversion stands first because it must run for a new mark too, even though its failure is
  // accepted there.
  if (UdmMultiGraph::ConvertFromDictionary(value, info->appearance_count, info->appearances) ||
      adding) {
    return true;
  }
  Log(LogLevel::kWarning, "Could not parse appearance information from passed in values.");
  return false;
}

pp::VarDictionary UdmDataMark::Export() const {
  pp::VarDictionary dictionary =
      UdmMultiGraph::ConvertFromStruct(info->appearance_count, info->appearances);
  dictionary.Set("id", static_cast<int32_t>(info->id));
  dictionary.Set("dataSetId", static_cast<int32_t>(info->dataset_id));
  // A negative type turns into a large unsigned number, so -1 is past the table and is exported as
  // "collected".
  dictionary.Set("type", NameOfValue(static_cast<uint32_t>(info->type), kTypes, kTypes[0]));
  dictionary.Set("rowIndex", info->row_index);
  dictionary.Set("text", info->text);
  return dictionary;
}

bool UdmDataMark::Fetch(unsigned id) {
  const unsigned wanted = id ? id : info->id;
  return qor_udm_datamark_get(docId, wanted, info.Clear());
}

unsigned UdmDataMark::Add() {
  return info->id = qor_udm_datamark_add(docId, &*info);
}

bool UdmDataMark::Update() const {
  return qor_udm_datamark_update(docId, &*info);
}

bool UdmDataMark::Delete(unsigned id) const {
  // Unlike in Fetch(), the id 0 isn't replaced by the record's own.
  return qor_udm_datamark_delete(docId, id);
}

}  // namespace qor
