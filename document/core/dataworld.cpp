/*
 * Creates, changes and reads the one data world element that a document may have. Adding comes
 * first: the other two calls return false until document->data_world is set. All three share the
 * tables of fields below, which tie record members to tags and mask bits, and they write through a
 * Change or read under a ReaderLock.
 */
#include <cmath>

#include "document/internal/Document.h"
#include "document/internal/Records.h"

using namespace udm;

namespace {

// __VA_OPT__ puts in the comma only when an Omit rule follows the tag.
#define FIELD(member, mask, tag, ...) \
  UDM_FIELD(_QorUdmDataWorldInfo, member, mask, tag __VA_OPT__(, ) __VA_ARGS__)

// Has a table of its own because adding writes the prefix whatever the mask says.
constexpr Field kRunPrefix[] = {FIELD(run_prefix, kQorUdmDataWorldRunPrefix, DataWorldRunPrefix)};
constexpr Field kExperimentName[] = {
    FIELD(experiment_name, kQorUdmDataWorldExperimentName, UDMExperimentName, Omit::kNull)};
constexpr Field kSession[] = {
    FIELD(matrix_preference, kQorUdmDataWorldMatrixPreference, MatrixDefaultPref),
    FIELD(session_type, kQorUdmDataWorldSessionType, UDMSessionType, Omit::kEmpty),
    FIELD(session_subtype, kQorUdmDataWorldSessionSubtype, UDMSessionSubtype),
    FIELD(block_info, kQorUdmDataWorldBlockInfo, UDMSessionBlockInfo),
    FIELD(session_guid, kQorUdmDataWorldSessionGuid, SessionGUID),
    FIELD(foreign_session_guid, kQorUdmDataWorldForeignSessionGuid, ForeignSessionGUID),
    FIELD(replay_dataset_id, kQorUdmDataWorldReplay, UDMReplayDataSetId),
    FIELD(replay_active, kQorUdmDataWorldReplay, UDMReplayActive),
    FIELD(replay_rate, kQorUdmDataWorldReplay, UDMReplayRate),
};
constexpr Field kPoints[] = {
    FIELD(derivative_points, kQorUdmDataWorldDerivativePoints, UDMDerivativePoints),
    FIELD(smoothing_points, kQorUdmDataWorldSmoothingPoints, UDMSmoothingPoints),
};

#undef FIELD

}  // namespace

bool qor_udm_dataworld_add(QorUdmDocumentId id, const _QorUdmDataWorldInfo* info) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) return false;
  Change change(*document);
  if (document->data_world != nullptr) {
    UDM_LOG(kLogError, "%s already called on this document", __func__);
    return false;
  }
  // Checked before the element is made, so a refusal leaves nothing to release.
  if (info == nullptr || info->run_prefix == nullptr) {
    UDM_LOG(kLogError, "required argument is NULL");
    return false;
  }
  const uint64_t mask = all_if_zero(info->mask);
  xmlNodePtr element = new_element(document->xml, Tag::DataWorld);
  add_fields(element, info, kRunPrefix);
  // The order of these calls differs from that in qor_udm_dataworld_set_info, with the session
  // before the experiment name.
  add_fields(element, info, kSession, mask);
  add_fields(element, info, kExperimentName, mask);
  add_fields(element, info, kPoints, mask);
  // The element goes right behind the header where there is one, and otherwise to the end of the
  // root.
  if (document->header_end != nullptr) {
    xmlAddNextSibling(document->header_end, element);
  } else {
    xmlAddChild(document->root, element);
  }
  document->data_world = element;
  change.HideChange();
  return true;
}

bool qor_udm_dataworld_set_info(QorUdmDocumentId id, const _QorUdmDataWorldInfo* info) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || info == nullptr) return false;
  Change change(*document);
  xmlNodePtr element = document->data_world;
  if (element == nullptr) return false;
  // Gathers what all four calls write.
  uint64_t written = 0;
  // The first table that fails stops the rest, but what earlier ones wrote stays.
  const bool done = set_fields(element, info, kRunPrefix, info->mask, &written) &&
                    set_fields(element, info, kExperimentName, info->mask, &written) &&
                    set_fields(element, info, kSession, info->mask, &written) &&
                    set_fields(element, info, kPoints, info->mask, &written);
  // Depends on what was written and not on `done`, so a call that failed halfway still counts as a
  // change.
  if (written != 0) change.BumpAge();
  return done;
}

bool qor_udm_dataworld_get_info(QorUdmDocumentId id, _QorUdmDataWorldInfo* info) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || info == nullptr) return false;
  // Taken before the record is cleared, as the caller passes its choice of fields in the same
  // record.
  const uint64_t mask = all_if_zero(info->mask);
  *info = {};
  qor::ReaderLock lock(document->lock);
  if (document->data_world == nullptr) return false;
  // Spans let one loop run over arrays of different lengths.
  for (const std::span<const Field> fields :
       {std::span<const Field>(kRunPrefix), std::span<const Field>(kExperimentName),
        std::span<const Field>(kSession), std::span<const Field>(kPoints)}) {
    get_fields(document->data_world, info, fields, mask);
  }
  // A missing number reads as NaN, which callers would otherwise get as the rate.
  if (std::isnan(info->replay_rate)) info->replay_rate = 0;  // none is stored
  return true;
}

// Names the members to release; another one that owns its text has to be added here.
UDM_RECORD_LIFETIME(qor_udm_dataworld_info_destroy, qor_udm_dataworld_info_free,
                    _QorUdmDataWorldInfo, record->experiment_name, record->run_prefix,
                    record->block_info, record->session_guid, record->foreign_session_guid)
