/*
 * Keeps the notes of a document's page, a text and a visible mark, in an element that is made by
 * the first call to set them. The mask in the caller's record chooses the fields, after
 * all_if_zero has dealt with a mask of zero. Setting runs within a Change, reading under the
 * reader lock.
 */
#include "document/internal/Page.h"
#include "document/internal/Records.h"
#include "document/internal/Text.h"

using namespace udm;

bool qor_udm_page_notes_set(QorUdmDocumentId id, const _QorUdmNotesPageInfo* info) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || info == nullptr) return false;
  Change change(*document);
  change.HideChange();
  const uint64_t mask = all_if_zero(info->mask);
  const bool sets_visible = (mask & kQorUdmNotesVisible) != 0;
  const char* text = info->text != nullptr ? info->text : "";
  if (document->notes == nullptr) {
    // The notes hang below the page element, so that has to exist first.
    ensure_page_node(*document);
    document->notes = add_node(document->page, Tag::PageText, nullptr);
    add_node_int(document->notes, Tag::ID, qor_udm_document_id_next(*document));
    add_node(document->notes, Tag::BroadcastTo, "0");
    add_node(document->notes, Tag::TextText, text);
    // New notes take the text whatever the mask says, but are visible just when the mask names the
    // field and the record asks for it. A mask with the text bit alone makes hidden notes.
    add_node_int(document->notes, Tag::Visible, int32_t{sets_visible && info->visible});
    return true;
  }
  if ((mask & kQorUdmNotesText) != 0) set_tag_string(document->notes, Tag::TextText, text);
  if (sets_visible) set_tag_bool(document->notes, Tag::Visible, info->visible);
  return true;
}

bool qor_udm_page_notes_get(QorUdmDocumentId id, _QorUdmNotesPageInfo* info) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || info == nullptr) return false;
  const uint64_t mask = all_if_zero(info->mask);
  qor::ReaderLock lock(document->lock);
  if ((mask & kQorUdmNotesText) != 0) {
    // Without notes the text is a new empty one, not null.
    info->text =
        document->notes != nullptr ? get_tag_string(document->notes, Tag::TextText) : new_text("");
  }
  if ((mask & kQorUdmNotesVisible) != 0) {
    info->visible = get_tag_bool(document->notes, Tag::Visible);
  }
  return true;
}

UDM_RECORD_LIFETIME(qor_udm_notes_page_info_destroy, qor_udm_notes_page_info_free,
                    _QorUdmNotesPageInfo, record->text)
UDM_RECORD_LIFETIME(qor_udm_tablecolumn_info_destroy, qor_udm_tablecolumn_info_free,
                    _QorUdmTablecolumnInfo)
