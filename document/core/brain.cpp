/*
 * Moves the data-collection settings of a document between its brain element in the XML tree and
 * the _QorUdmMBLBrainInfo record. Plain members go through the kFields table under the caller's
 * mask, while the mode, time unit, averaging flag and event columns have helpers of their own. The
 * public functions find the document by id, then read under a ReaderLock or write through a
 * Change, and leave the work to get_brain_info and set_brain_info. A record that was read holds an
 * array of columns, so it has to go to the destroy or free function at the end.
 */
#include <cmath>
#include <vector>

#include "document/internal/Brain.h"
#include "document/internal/Records.h"
#include "document/internal/Text.h"
#include "src/platform/Numbers.h"

using namespace udm;

namespace {

#define FIELD(member, mask, tag) UDM_FIELD(_QorUdmMBLBrainInfo, member, mask, tag)

// Each group is a kind of collection and its settings; the mode itself and the columns of events
// need more than a field.
constexpr Field kFields[] = {
    FIELD(radiation_interval, kQorUdmBrainRadiation, MBLRadiationInterval),
    FIELD(radiation_interval_time_unit, kQorUdmBrainRadiation, MBLRadiationIntervalTimeUnit),

    FIELD(start_temperature, kQorUdmBrainGC, MBLCollectionOrvelGCStartTemp),
    FIELD(hold_time, kQorUdmBrainGC, MBLCollectionOrvelGCHoldTime),
    FIELD(final_temperature, kQorUdmBrainGC, MBLCollectionOrvelGCFinalTemp),
    FIELD(final_hold_time, kQorUdmBrainGC, MBLCollectionOrvelGCFinalHoldTime),
    FIELD(ramp_rate, kQorUdmBrainGC, MBLCollectionOrvelGCRampRate),
    FIELD(pressure, kQorUdmBrainGC, MBLCollectionOrvelGCPressure),
    FIELD(sensitivity, kQorUdmBrainGC, MBLCollectionOrvelGCSensitivity),

    FIELD(cv_segment_count, kQorUdmBrainCVS, MBLCollectionCVSCVNumSegments),
    FIELD(cv_initial_potential, kQorUdmBrainCVS, MBLCollectionCVSCVInitialPotential),
    FIELD(cv_switching_potential1, kQorUdmBrainCVS, MBLCollectionCVSCVSwitchingPotential1),
    FIELD(cv_switching_potential2, kQorUdmBrainCVS, MBLCollectionCVSCVSwitchingPotential2),
    FIELD(cv_final_potential, kQorUdmBrainCVS, MBLCollectionCVSCVFinalPotential),
    FIELD(cv_sweep_rate, kQorUdmBrainCVS, MBLCollectionCVSCVSweepRate),
    FIELD(cv_current_range, kQorUdmBrainCVS, MBLCollectionCVSCVCurrentRange),
    FIELD(be_sample_rate, kQorUdmBrainCVS, MBLCollectionCVSBESampleRate),
    FIELD(be_duration, kQorUdmBrainCVS, MBLCollectionCVSBEDuration),
    FIELD(be_potential, kQorUdmBrainCVS, MBLCollectionCVSBEPotential),
    FIELD(be_current_range, kQorUdmBrainCVS, MBLCollectionCVSBECurrentRange),
    FIELD(ocp_sample_rate, kQorUdmBrainCVS, MBLCollectionCVSOCPSampleRate),
    FIELD(ocp_duration, kQorUdmBrainCVS, MBLCollectionCVSOCPDuration),

    // Two names for one setting; get_brain_info brings them together.
    FIELD(average_data, kQorUdmBrainEventsWithEntry, MBLEWEAverageData),
    FIELD(average_data, kQorUdmBrainEventsWithEntry, MBLSEAverageData),
    FIELD(selected_event_time, kQorUdmBrainEventsWithEntry, MBLCollectionSelectedEventTime),

    FIELD(delta_t, kQorUdmBrainTiming | kQorUdmBrainEventsWithEntry | kQorUdmBrainDigital,
          MBLCollectionDeltaT),
    FIELD(max_duration, kQorUdmBrainTiming, MBLCollectionMaxDuration),
    FIELD(time_unit, kQorUdmBrainTiming, MBLCollectionTimeUnit),
    FIELD(oversampling, kQorUdmBrainTiming, MBLCollectionOversampling),
    FIELD(repeat, kQorUdmBrainTiming, MBLCollectionRepeat),

    FIELD(smallest_actual_delta, kQorUdmBrainSmallestDelta, MBLCollectionSmallestActualDelta),
    FIELD(data_marks_enabled, kQorUdmBrainDataMarks, MBLCollectionDataMarksEnabled),

    FIELD(trigger_enabled, kQorUdmBrainTrigger, MBLCollectionTriggerEnabled),
    FIELD(trigger_type, kQorUdmBrainTrigger, MBLTriggerType),
    FIELD(trigger_value, kQorUdmBrainTrigger, MBLTriggerValue),
    FIELD(pre_trigger_data, kQorUdmBrainTrigger, MBLTriggerPreTriggerData),

    FIELD(collect_sub_mode, kQorUdmBrainDigital, MBLCollectionUserCollectSubMode),
    FIELD(end_digital_after_number, kQorUdmBrainDigital, MBLCollectionEndDigitalAfterNum),
    FIELD(digital_event_count, kQorUdmBrainDigital, MBLCollectionNumDigitalEvents),
    FIELD(digital_device_type, kQorUdmBrainDigital, MBLCollectionDigitalModeDeviceType),
    FIELD(bar_width, kQorUdmBrainDigital, MBLCollectionDigitalModeBarWidth),
    FIELD(flag_width, kQorUdmBrainDigital, MBLCollectionDigitalModeFlagWidth),
    FIELD(gate_separation, kQorUdmBrainDigital, MBLCollectionDigitalModeGateSeperation),
    FIELD(motion_unit, kQorUdmBrainDigital, MBLCollectionMotionUnit),
};

#undef FIELD

// Modes that are stored as another mode and an element that marks them.
struct MarkedMode {
  // The number that callers see in collection_mode; `stored` is what the element holds in its
  // place.
  uint32_t mode;
  uint32_t stored;
  Tag mark;
};
// Mode 7, for example, is written as 1 with MBLCollectionMatrixMode true, and mode 6 as 3 with
// MBLCollectionDropCounterMode true.
constexpr MarkedMode kMarkedModes[] = {
    {7, 1, Tag::MBLCollectionMatrixMode},
    {6, 3, Tag::MBLCollectionDropCounterMode},
};

// Goes through both marks even after a match, so that a change from 7 to 6 sets the drop counter
// mark, clears the matrix mark and stores 3.
void set_mode(xmlNodePtr brain, uint32_t mode) {
  uint32_t stored = mode;
  for (const MarkedMode& marked : kMarkedModes) {
    if (mode == marked.mode) {
      stored = marked.stored;
      set_tag_bool(brain, marked.mark, true);
    } else if (find_child(brain, marked.mark) != nullptr) {
      // Without this, going from 7 to 1 would leave the mark true and get_mode would still answer
      // 7. A mark that isn't there is not added just to say false.
      set_tag_bool(brain, marked.mark, false);
    }
  }
  set_tag_int(brain, Tag::MBLCollectionUserCollectMode, stored);
}

// The reverse of set_mode. A mark counts only beside its own stored number: a true matrix mark
// next to a stored 3 is passed over.
uint32_t get_mode(const xmlNode* brain) {
  const uint32_t stored = get_tag_uint(brain, Tag::MBLCollectionUserCollectMode);
  for (const MarkedMode& marked : kMarkedModes) {
    if (stored == marked.stored && get_tag_bool(brain, marked.mark)) return marked.mode;
  }
  return stored;
}

// Seconds where nothing was set yet.
QorUdmTimeUnit get_time_unit(const xmlNode* brain) {
  // Read as a double first, because NaN is what tells a missing value from a stored one.
  if (std::isnan(get_tag_double(brain, Tag::MBLCollectionTimeUnit))) return kQorUdmTimeUnitSeconds;
  return static_cast<QorUdmTimeUnit>(get_tag_uint(brain, Tag::MBLCollectionTimeUnit));
}

// A null event_columns leaves the stored count and headers as they are, whereas a pointer that
// isn't null with a count of 0 removes all headers.
void set_event_columns(QorUdmDocument& document, xmlNodePtr brain, const _QorUdmMBLBrainInfo& info)
    REQUIRES(document.lock) {
  if (info.event_columns == nullptr) return;
  set_tag_int(brain, Tag::MBLCollectionNumEWEColumns, info.event_column_count);
  std::vector<xmlNodePtr> headers;
  // Gathered before any header is released or added, so that the walk over the children has ended
  // when they change.
  for (xmlNodePtr header : children(brain, Tag::MBLColumnHeader)) headers.push_back(header);
  // Headers beyond the new count would come back as columns.
  while (headers.size() > info.event_column_count) {
    // Taken from the back, so the headers that stay keep their positions: with four headers and a
    // count of 2, the last two go and the first two are used again.
    release_element(document, headers.back());
    headers.pop_back();
  }
  for (uint32_t i = 0; i < info.event_column_count; ++i) {
    const _QorUdmEventcolumnInfo& column = info.event_columns[i];
    xmlNodePtr header =
        i < headers.size() ? headers[i] : add_node(brain, Tag::MBLColumnHeader, nullptr);
    // A null name or null units keeps what a reused header already had.
    if (column.name != nullptr) {
      set_tag_string(header, Tag::MBLColumnHeaderName, column.name);
      set_tag_string(header, Tag::MBLColumnHeaderShortName, column.name);
    }
    if (column.units != nullptr) set_tag_string(header, Tag::MBLColumnHeaderUnits, column.units);
  }
}

// Expects a cleared record, since with a count of 0 it returns without touching event_columns.
void get_event_columns(const xmlNode* brain, _QorUdmMBLBrainInfo* info) {
  info->event_column_count = get_tag_uint(brain, Tag::MBLCollectionNumEWEColumns);
  if (info->event_column_count == 0) return;
  std::vector<_QorUdmEventcolumnInfo> columns;
  for (const xmlNode* header : children(brain, Tag::MBLColumnHeader)) {
    const char* name = get_tag_string(header, Tag::MBLColumnHeaderName);
    // Some headers may carry only the short name; set_event_columns writes the same text to both.
    if (name == nullptr) name = get_tag_string(header, Tag::MBLColumnHeaderShortName);
    columns.push_back({name, get_tag_string(header, Tag::MBLColumnHeaderUnits)});
  }
  const auto found = static_cast<uint32_t>(columns.size());
  // The headers that exist win over the stored count. The count must match the array's length, as
  // qor_udm_mbl_brain_info_destroy walks the array by it.
  if (found != info->event_column_count) {
    UDM_LOG(kLogError, "Expected %d ewe columns but found %d", info->event_column_count, found);
    info->event_column_count = found;
  }
  info->event_columns = new_array(columns);
}

}  // namespace

namespace udm {

// Overwrites the whole record without releasing what it pointed to, so a used record must be
// destroyed first. The table is read before the helpers, whose results replace its plain values
// for time_unit and average_data.
void get_brain_info(const xmlNode* brain, _QorUdmMBLBrainInfo* info) {
  *info = {};
  get_fields(brain, info, kFields);
  info->collection_mode = get_mode(brain);
  info->time_unit = get_time_unit(brain);
  // The table has two rows for this member, and the later one alone would decide; here either
  // element being true is enough.
  info->average_data =
      get_tag_bool(brain, Tag::MBLEWEAverageData) || get_tag_bool(brain, Tag::MBLSEAverageData);
  get_event_columns(brain, info);
  // With all bits set, the record can be handed back to set_brain_info and writes every group.
  info->mask = ~uint32_t{0};
}

// The compiler's lock check is off here, so the caller has to make sure that the document's lock
// is held, as set_event_columns demands.
bool set_brain_info(Change& change, xmlNodePtr brain,
                    const _QorUdmMBLBrainInfo& info) NO_THREAD_SAFETY_ANALYSIS {
  QorUdmDocument& document = change.document();
  const uint64_t mask = all_if_zero(info.mask);
  // Other settings are accepted only once a mode is given now or stored already. The test comes
  // before the first field is written, so a refused call changes none of the element's settings.
  if ((mask & kQorUdmBrainMode) != 0) {
    set_mode(brain, info.collection_mode);
  } else if (find_child(brain, Tag::MBLCollectionUserCollectMode) == nullptr) {
    UDM_LOG(kLogError, "Core MBL parameters must be set.");
    return false;
  }
  // Writes average_data under both of its names, so no old true is left under one of them for
  // get_brain_info to find.
  set_fields(brain, &info, kFields, mask);
  if ((mask & kQorUdmBrainEventsWithEntry) != 0) set_event_columns(document, brain, info);
  if ((mask & kQorUdmBrainTiming) != 0) {
    // Counts the samples at both ends: 10 seconds at a delta of 0.5 give 21. A delta of zero or
    // less gives 0 instead of a division by zero.
    const double samples = info.delta_t > 0 ? info.max_duration / info.delta_t + 1 : 0;
    // The count has no member in the record and is derived anew whenever the timing group is
    // written; one too large for 32 bits stops at the limit.
    set_tag_int(brain, Tag::MBLCollectionNumSamples, qor::SaturateCast<int32_t>(samples));
  }
  change.BumpAge();
  return true;
}

}  // namespace udm

// Once the document is found, the record is cleared before the brain element is looked for, so
// after that failure it has a null event_columns and can still be destroyed.
bool qor_udm_mbl_brain_get_info(QorUdmDocumentId id, _QorUdmMBLBrainInfo* info) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || info == nullptr) return false;
  *info = {};
  qor::ReaderLock lock(document->lock);
  if (document->brain == nullptr) {
    UDM_LOG(kLogError, "Document level brain node not present");
    return false;
  }
  get_brain_info(document->brain, info);
  return true;
}

bool qor_udm_mbl_brain_set_info(QorUdmDocumentId id, const _QorUdmMBLBrainInfo* info) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || info == nullptr) return false;
  Change change(*document);
  if (document->brain == nullptr) {
    // A new element has no mode yet, so set_brain_info refuses the first call unless its mask
    // includes the mode.
    document->brain = add_node(document->root, Tag::MBLBrain, nullptr);
  }
  return set_brain_info(change, document->brain, *info);
}

// Seconds is also the answer for an unknown id, so the caller can't tell that case from stored
// seconds except by the log.
QorUdmTimeUnit qor_udm_mbl_brain_get_time_unit(QorUdmDocumentId id) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) {
    UDM_LOG(kLogError, "No document for id %u", id);
    return kQorUdmTimeUnitSeconds;
  }
  qor::ReaderLock lock(document->lock);
  return get_time_unit(document->brain);
}

UDM_RECORD_LIFETIME(qor_udm_eventcolumn_info_destroy, qor_udm_eventcolumn_info_free,
                    _QorUdmEventcolumnInfo, record->name, record->units)

void qor_udm_mbl_brain_info_destroy(_QorUdmMBLBrainInfo* info) {
  if (info == nullptr || info->event_columns == nullptr) return;
  for (uint32_t i = 0; i < info->event_column_count; ++i) {
    // The copy shares its pointers with the array's record, so destroying it releases the strings
    // of that record.
    _QorUdmEventcolumnInfo column = info->event_columns[i];
    qor_udm_eventcolumn_info_destroy(&column);
  }
  // The array goes last, since the loop still reads the columns from it.
  release_members(info->event_columns);
}

// For records allocated with malloc; one on the stack takes only the destroy function. Null is
// fine, as both steps ignore it.
void qor_udm_mbl_brain_info_free(_QorUdmMBLBrainInfo* info) {
  qor_udm_mbl_brain_info_destroy(info);
  std::free(info);
}
