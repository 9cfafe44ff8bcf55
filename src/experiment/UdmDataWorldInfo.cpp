/*
 * Keeps a local copy of a document's settings, with a mask of the fields set since the last
 * Fetch(). Fetch() replaces the copy and empties the mask, the setters change a field and add its
 * bit, and Store() sends the record with that mask. Call Fetch() before the setters, since a
 * successful one discards whatever they left.
 */
#include "src/experiment/UdmDataWorldInfo.h"

#include "src/experiment/UdmFields.h"

namespace qor {

bool UdmDataWorldInfo::Fetch(uint32_t mask) {
  _QorUdmDataWorldInfo info;
  info.mask = mask;
  if (!qor_udm_dataworld_get_info(mDocumentId, &info)) return false;
  *mInfo.Clear() = info;
  mInfo->mask = 0;
  return true;
}

bool UdmDataWorldInfo::Store() {
  if (mInfo->mask == 0) return true;
  // The probe uses a separate object, because fetching into this one would drop the values waiting
  // to be written.
  if (UdmDataWorldInfo(mDocumentId).Fetch(kQorUdmDataWorldSessionType))
    return qor_udm_dataworld_set_info(mDocumentId, &*mInfo);
  // Only newly added settings get the default prefix; existing ones are left as they are.
  if (!(mInfo->mask & kQorUdmDataWorldRunPrefix)) SetRunPrefix("Run");
  return qor_udm_dataworld_add(mDocumentId, &*mInfo);
}

void UdmDataWorldInfo::Assign(const UdmDataWorldInfo& other) {
  _QorUdmDataWorldInfo copy = *other.mInfo;
  // Every text field must be listed: one left out would stay shared by two records that both
  // destroy it.
  for (const char** text : {&copy.experiment_name, &copy.run_prefix, &copy.block_info,
                            &copy.session_guid, &copy.foreign_session_guid})
    OwnUdmText(*text);
  *mInfo.Clear() = copy;
  mDocumentId = other.mDocumentId;
}

// One row for each field: how it is set, where it stands, and its bit.
#define TEXT_FIELD(setter, field, bit)                     \
  void UdmDataWorldInfo::setter(const std::string& text) { \
    SetUdmText(mInfo->field, text);                        \
    mInfo->mask |= bit;                                    \
  }
#define FIELD(setter, type, field, bit)       \
  void UdmDataWorldInfo::setter(type value) { \
    mInfo->field = value;                     \
    mInfo->mask |= bit;                       \
  }
// The three replay setters share one bit, so after SetReplayRate(2.0) Store() also sends the data
// set id and the active flag as they stand here. Fetch the replay fields first to keep the
// document's values.
TEXT_FIELD(SetExperimentName, experiment_name, kQorUdmDataWorldExperimentName)
TEXT_FIELD(SetRunPrefix, run_prefix, kQorUdmDataWorldRunPrefix)
FIELD(SetMatrixPreference, int, matrix_preference, kQorUdmDataWorldMatrixPreference)
FIELD(SetSessionType, QorUdmSessionType, session_type, kQorUdmDataWorldSessionType)
FIELD(SetSessionSubtype, QorUdmSessionSubtype, session_subtype, kQorUdmDataWorldSessionSubtype)
TEXT_FIELD(SetBlockInfo, block_info, kQorUdmDataWorldBlockInfo)
TEXT_FIELD(SetSessionGUID, session_guid, kQorUdmDataWorldSessionGuid)
TEXT_FIELD(SetForeignSessionGUID, foreign_session_guid, kQorUdmDataWorldForeignSessionGuid)
FIELD(SetReplayDatasetId, unsigned, replay_dataset_id, kQorUdmDataWorldReplay)
FIELD(SetReplayActive, bool, replay_active, kQorUdmDataWorldReplay)
FIELD(SetReplayRate, double, replay_rate, kQorUdmDataWorldReplay)
FIELD(SetDerivativePoints, unsigned, derivative_points, kQorUdmDataWorldDerivativePoints)
FIELD(SetSmoothingPoints, unsigned, smoothing_points, kQorUdmDataWorldSmoothingPoints)
#undef TEXT_FIELD
#undef FIELD

}  // namespace qor
