// Blocks and data marks: contents of a document that are objects, each kind in a section of its
// own.

#include "document/internal/Blocks.h"

#include "document/internal/Page.h"
#include "document/internal/PageObjects.h"
#include "document/internal/Records.h"
#include "document/qor_udm_page.h"

namespace udm {
namespace {

constexpr Field kBlockFields[] = {
    UDM_FIELD(_QorUdmBlockInfo, name, ~0ull, ID),
    UDM_FIELD(_QorUdmBlockInfo, info, ~0ull, Info),
};

constexpr Field kMarkFields[] = {
    UDM_FIELD(_QorUdmDataMark, dataset_id, ~0ull, DatasetId),
    UDM_FIELD(_QorUdmDataMark, type, ~0ull, Type),
    UDM_FIELD(_QorUdmDataMark, row_index, ~0ull, RowIndex),
    UDM_FIELD(_QorUdmDataMark, text, ~0ull, Text),
};

xmlNodePtr ensure_section(QorUdmDocument& document, xmlNodePtr& section, Tag tag)
    REQUIRES(document.lock) {
  if (section == nullptr) section = xmlAddChild(document.root, new_element(document.xml, tag));
  return section;
}

// Makes an object of a "Block" element, with the next id that the document doesn't use otherwise.
void add_block(Change& change, xmlNodePtr element, std::string name) {
  std::shared_ptr<Block> block;
  do {
    block = std::make_shared<Block>(next_block_id(), name);
  } while (!change.AddObject(block, element));
}

// The first block of that name in ascending order of the ids.
Block* find_block(const QorUdmDocument& document, const char* name) REQUIRES_SHARED(document.lock) {
  const std::string wanted = clean_text(name != nullptr ? name : "");
  for (const ObjectIndex::Entry& object : document.objects) {
    if (object->type != kQorUdmNodeBlock) continue;
    auto* block = static_cast<Block*>(object.node.get());
    if (block->name == wanted) return block;
  }
  return nullptr;
}

void get_datamark(const xmlNode* element, uint32_t id, _QorUdmDataMark* out) {
  out->id = id;
  get_fields(element, out, kMarkFields);
  if (!appearance_node_to_info(element, &out->appearance_count, &out->appearances)) {
    UDM_LOG(kLogProgress, "Unable to generate appearances from xml nodes.");
  }
}

}  // namespace

void qor_udm_document_load_blocks(Change& change) NO_THREAD_SAFETY_ANALYSIS {
  QorUdmDocument& document = change.document();
  document.blocks = find_child(document.root, Tag::Blocks);
  if (document.blocks == nullptr) {
    UDM_LOG(kLogProgress, "Document contains no blocks.");
    return;
  }
  if (find_child(document.blocks, Tag::Block) == nullptr) {
    UDM_LOG(kLogProgress, "Document blocks section has no blocks.");
  }
  for (xmlNodePtr block : children(document.blocks, Tag::Block)) {
    std::string scratch;
    const xmlNode* name = find_child(block, Tag::ID);
    add_block(change, block, name != nullptr ? std::string(text_of(name, scratch)) : "");
  }
}

void qor_udm_document_load_datamarks(Change& change) NO_THREAD_SAFETY_ANALYSIS {
  QorUdmDocument& document = change.document();
  document.data_marks = find_child(document.root, Tag::DataMarks);
  if (document.data_marks == nullptr) return;
  if (find_child(document.data_marks, Tag::DataMark) == nullptr) {
    UDM_LOG(kLogProgress, "Document datamarks section has no datamarks.");
  }
  for (xmlNodePtr mark : children(document.data_marks, Tag::DataMark)) {
    const uint32_t id = get_tag_uint(mark, Tag::ID);
    if (!change.AddObject(std::make_shared<QorUdmNode>(id, kQorUdmNodeDataMark, 0), mark)) {
      UDM_LOG(kLogError, "The id %u of a data mark is missing or in use", id);
    }
  }
}

}  // namespace udm

using namespace udm;

// ---- Blocks ----

bool qor_udm_block_info_add(QorUdmDocumentId doc, const _QorUdmBlockInfo* block) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || block == nullptr) {
    UDM_LOG(kLogError, "Invalid document ID.");
    return false;
  }
  Change change(*document);
  xmlNodePtr element = xmlAddChild(ensure_section(*document, document->blocks, Tag::Blocks),
                                   new_element(document->xml, Tag::Block));
  add_fields(element, block, kBlockFields);
  add_block(change, element, clean_text(block->name != nullptr ? block->name : ""));
  change.BumpAge();
  return true;
}

bool qor_udm_block_info_update(QorUdmDocumentId doc, const _QorUdmBlockInfo* block) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || block == nullptr) return false;
  Change change(*document);
  Block* found = find_block(*document, block->name);
  if (found == nullptr) {
    UDM_LOG(kLogError,
            "Failed to find xml node for block %s. You might wish to first call "
            "`qor_udm_block_info_add()`.",
            block->name != nullptr ? block->name : "");
    return false;
  }
  if (!set_tag_string(found->element, Tag::Info, block->info)) return false;
  change.BumpAge(*found);
  return true;
}

bool qor_udm_block_info_remove(QorUdmDocumentId doc, const char* name) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) {
    UDM_LOG(kLogError, "block remove got bad document id %d", doc);
    return false;
  }
  Change change(*document);
  if (document->blocks == nullptr) UDM_LOG(kLogError, "block remove has no blocks_node.");
  const Block* block = find_block(*document, name);
  if (block == nullptr) {
    UDM_LOG(kLogError, "Remove block: block %s does not exists", name != nullptr ? name : "");
    return false;
  }
  change.RemoveObject(block->id, kQorUdmNodeBlock);
  change.BumpAge();
  return true;
}

bool qor_udm_block_info_get(QorUdmDocumentId doc, const char* name, _QorUdmBlockInfo* out) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || out == nullptr) return false;
  *out = {};
  qor::ReaderLock lock(document->lock);
  if (document->blocks == nullptr) return false;
  const Block* block = find_block(*document, name);
  if (block == nullptr) {
    UDM_LOG(kLogError, "Could not create xpath context for %s[%s='%s']", tag_name(Tag::Block),
            tag_name(Tag::ID), name != nullptr ? name : "");
    return false;
  }
  get_fields(block->element, out, kBlockFields);
  return true;
}

bool qor_udm_block_info_get_all(QorUdmDocumentId doc, _QorUdmBlockInfo** blocks, uint32_t* count) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || blocks == nullptr || count == nullptr) return false;
  qor::ReaderLock lock(document->lock);
  std::vector<_QorUdmBlockInfo> all;
  for (const ObjectIndex::Entry& object : document->objects) {
    if (object->type != kQorUdmNodeBlock) continue;
    get_fields(object->element, &all.emplace_back(), kBlockFields);
  }
  *count = static_cast<uint32_t>(all.size());
  *blocks = const_cast<_QorUdmBlockInfo*>(new_array(all));
  return true;
}

// ---- Data marks ----

uint32_t qor_udm_datamark_add(QorUdmDocumentId doc, const _QorUdmDataMark* mark) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || mark == nullptr) return 0;
  Change change(*document);
  const uint32_t id = qor_udm_document_id_next(*document);
  xmlNodePtr element = xmlAddChild(ensure_section(*document, document->data_marks, Tag::DataMarks),
                                   new_element(document->xml, Tag::DataMark));
  add_node_int(element, Tag::ID, id);
  add_fields(element, mark, kMarkFields);
  xmlAddChild(element,
              appearance_info_to_node(document->xml, mark->appearance_count, mark->appearances));
  change.AddObject(std::make_shared<QorUdmNode>(id, kQorUdmNodeDataMark, 0), element);
  return id;
}

bool qor_udm_datamark_update(QorUdmDocumentId doc, const _QorUdmDataMark* mark) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || mark == nullptr) return false;
  Change change(*document);
  QorUdmNode* found = document->objects.Find(mark->id, kQorUdmNodeDataMark);
  if (found == nullptr) {
    UDM_LOG(kLogError, "Failed to find xml node for datamark %u", mark->id);
    return false;
  }
  const bool complete = set_fields(found->element, mark, kMarkFields);
  if (!complete) UDM_LOG(kLogError, "Failed to set one or more data mark properties.");
  replace_child(change, found->element,
                appearance_info_to_node(document->xml, mark->appearance_count, mark->appearances));
  change.BumpAge(*found);
  return complete;
}

bool qor_udm_datamark_get(QorUdmDocumentId doc, uint32_t id, _QorUdmDataMark* out) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || out == nullptr) {
    UDM_LOG(kLogError, "Could not get document.");
    return false;
  }
  *out = {};
  qor::ReaderLock lock(document->lock);
  const QorUdmNode* mark = document->objects.Find(id, kQorUdmNodeDataMark);
  if (mark != nullptr) get_datamark(mark->element, id, out);
  return true;
}

Objects<_QorUdmDataMark> udm::AllDataMarks(QorUdmDocumentId document) {
  Objects<_QorUdmDataMark> all;
  const DocumentRef open = get_document(document);
  if (open == nullptr) return all;
  qor::ReaderLock lock(open->lock);
  for (const ObjectIndex::Entry& object : open->objects) {
    if (object->type != kQorUdmNodeDataMark) continue;
    get_datamark(object->element, object.id,
                 &all.emplace_back(object.id, _QorUdmDataMark()).second);
  }
  return all;
}

uint32_t qor_udm_datamark_count(QorUdmDocumentId doc) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  return document->objects.CountOf(kQorUdmNodeDataMark);
}

uint32_t qor_udm_datamark_get_nth(QorUdmDocumentId doc, uint32_t n) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  return document->objects.NthOf(kQorUdmNodeDataMark, n);
}

bool qor_udm_datamark_delete(QorUdmDocumentId doc, uint32_t id) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return false;
  Change change(*document);
  return change.RemoveObject(id, kQorUdmNodeDataMark);
}

UDM_RECORD_LIFETIME(qor_udm_block_info_destroy, qor_udm_block_info_free, _QorUdmBlockInfo,
                    record->name, record->info)

void qor_udm_datamark_destroy(_QorUdmDataMark* mark) {
  if (mark != nullptr) release_members(mark->text, mark->appearances);
}
