/*
 * Keeps the data sets of a document, each as an object in the document's index and as an XML
 * element that holds its settings. A field table drives the copying between the public record and
 * the element's children, with mask bits choosing the fields. Calls that modify open a `Change`,
 * which also carries the signals, while calls that only read take the reader lock. The kind lives
 * in the object; it is written as a marker child or a fixed name when a data set is added, and
 * worked out again from these after loading.
 */
#include <algorithm>

#include "document/internal/Brain.h"
#include "document/internal/Column.h"
#include "document/internal/Records.h"
#include "document/internal/Text.h"

using namespace udm;

namespace {

// Used for adding, reading and writing alike, so a field added here takes part in all three. The
// four replay fields share one mask bit and are therefore read and written together.
constexpr Field kDatasetFields[] = {
    UDM_FIELD(_QorUdmDatasetInfo, name, kQorUdmDatasetName, DataSetName),
    UDM_FIELD(_QorUdmDatasetInfo, foreign_id, kQorUdmDatasetForeignId, ForeignID),
    UDM_FIELD(_QorUdmDatasetInfo, latest, kQorUdmDatasetLatest, DataSetLatest),
    UDM_FIELD(_QorUdmDatasetInfo, matrix_latest, kQorUdmDatasetMatrixLatest, DataSetMatrixLatest),
    UDM_FIELD(_QorUdmDatasetInfo, replay_video_id, kQorUdmDatasetReplay, UDMReplayVideoId),
    UDM_FIELD(_QorUdmDatasetInfo, replay_data_sync_time, kQorUdmDatasetReplay,
              UDMReplayDataSyncTime),
    UDM_FIELD(_QorUdmDatasetInfo, replay_video_sync_time, kQorUdmDatasetReplay,
              UDMReplayVideoSyncTime),
    UDM_FIELD(_QorUdmDatasetInfo, replay_sync_enabled, kQorUdmDatasetReplay, UDMReplaySyncEnabled),
};
// The bits that reading can answer from the table. The kind is missing because it comes from the
// object, not from a field of the element.
constexpr uint32_t kReadableFields = kQorUdmDatasetName | kQorUdmDatasetForeignId |
                                     kQorUdmDatasetLatest | kQorUdmDatasetMatrixLatest |
                                     kQorUdmDatasetReplay;

// The child that marks a data set of that kind. The other kinds have none.
struct KindElement {
  QorUdmDatasetType kind;
  Tag tag;
};
// The order matters when an element carries several markers, because the first match wins on
// loading. Curve fits are missing here since they are recognised by their name.
constexpr KindElement kKindElements[] = {
    {kQorUdmDatasetGraphMatch, Tag::DataSetGraphMatch},
    {kQorUdmDatasetPrediction, Tag::DataSetPrediction},
    {kQorUdmDatasetFFT, Tag::DataSetFFT},
    {kQorUdmDatasetHistogram, Tag::DataSetHistogram},
    {kQorUdmDatasetVideoAnalysis, Tag::DataSetVideoAnalysis},
    {kQorUdmDatasetSparkLines, Tag::UDMDataSetSparkLines},
    {kQorUdmDatasetSpectrum, Tag::UDMDataSetSpectrum},
};

// The list is written with its count, and `AfterLoad` parses it with the same setting; the two
// have to stay in step.
std::string table_receiver(const QorUdmDocument& document) REQUIRES_SHARED(document.lock) {
  return printf_int_array({document.page_table_id}, Count::kWith);
}

// Finds a data set for set_info and the collection settings, which report a missing one alike.
Dataset* find_for_settings(QorUdmDocument& document, uint32_t id) REQUIRES_SHARED(document.lock) {
  Dataset* dataset = document.objects.Find<Dataset>(id);
  if (!dataset) UDM_LOG(kLogError, "Failed to find xml node for dataset %u", id);
  return dataset;
}

}  // namespace

namespace udm {

// Works out the kind and makes sure that the broadcast list names the page table. It returns true
// on every path, since a bad list is logged or repaired and never a reason to refuse the data set.
// The compiler's lock check is off here, so the caller has to see to the document lock that
// `table_receiver` needs.
bool Dataset::AfterLoad(QorUdmDocument& document) NO_THREAD_SAFETY_ANALYSIS {
  const auto* marked = std::find_if(
      std::begin(kKindElements), std::end(kKindElements),
      [&](const KindElement& candidate) { return get_tag_bool(element, candidate.tag); });
  std::string scratch;
  if (marked != std::end(kKindElements)) {
    kind = marked->kind;
  } else if (const xmlNode* name = find_child(element, Tag::DataSetName)) {
    if (text_of(name, scratch) == kCurveFitDatasetName) kind = kQorUdmDatasetCurveFitFunctions;
  }

  const xmlNode* receivers = find_child(element, Tag::BroadcastTo);
  if (!receivers) {
    UDM_LOG(kLogError, "Dataset does not have broadcast list ... fixing.");
    add_node(element, Tag::BroadcastTo, table_receiver(document));
    return true;
  }
  // Copied into a string because `parse_id_list` is given a C string, and a string view need not
  // end in a null character.
  const std::string list(text_of(receivers, scratch));
  const std::vector<uint32_t> ids = parse_id_list(list.c_str(), Count::kWith);
  if (list.empty()) {
    UDM_LOG(kLogError, "Broadcast list has no content? Fixing ...");
  } else if (ids.size() > 1) {
    UDM_LOG(kLogError, "expected only one broadcast id, got %u", static_cast<unsigned>(ids.size()));
  }
  if (!ids.empty() && ids[0] != document.page_table_id) {
    UDM_LOG(kLogError, "Expected DS broadcast id %u, got %u -- fixing", document.page_table_id,
            ids[0]);
  }
  // Only the first id decides. With page table 7, a list of 7 and 9 is logged but kept, while a
  // list that starts with 9 is replaced by one that names 7 alone.
  if (list.empty() || (!ids.empty() && ids[0] != document.page_table_id))
    set_tag_string(element, Tag::BroadcastTo, table_receiver(document));
  return true;
}

// The caller supplies an id that is free. The object is registered before the element is filled,
// so a refusal leaves nothing to undo but the bare element, which is not in the tree yet and has
// to be released here.
bool _qor_udm_dataset_add(QorUdmDocument& document, uint32_t id, const _QorUdmDatasetInfo& info) {
  Change change(document);
  xmlNodePtr element = new_element(document.xml, Tag::DataSet);
  if (!change.AddObject(std::make_shared<Dataset>(id, info.kind), element)) {
    release_element(document, element);
    return false;
  }
  // The receiver list written below contains this id, so it must exist before that.
  if (document.page_table_id == 0) {
    UDM_LOG(kLogError, "table_id was not set yet!");
    document.page_table_id = qor_udm_document_id_next(document);
  }

  add_node_int(element, Tag::ID, id);
  add_node(element, Tag::BroadcastTo, table_receiver(document));
  // A copy, because two fields may differ from what the caller passed. It borrows the caller's
  // pointers and must not be destroyed as a record.
  _QorUdmDatasetInfo stored = info;
  // Any name given for a curve fit is replaced, because the name is the only thing that identifies
  // this kind after loading.
  if (info.kind == kQorUdmDatasetCurveFitFunctions) stored.name = kCurveFitDatasetName;
  // The matrix flag holds only together with `latest`: false and true are stored as false and
  // false.
  stored.matrix_latest = info.latest && info.matrix_latest;
  add_fields(element, &stored, kDatasetFields);
  for (const KindElement& marked : kKindElements)
    if (marked.kind == info.kind) add_node(element, marked.tag, "1");

  // Data sets go in front of the data source server, or else the brain, and to the end of the root
  // only when neither exists.
  if (xmlNodePtr next = document.data_source_server ? document.data_source_server : document.brain)
    xmlAddPrevSibling(next, element);
  else
    xmlAddChild(document.root, element);
  change.Emit(kQorUdmSignalDatasetAdded, id);
  return true;
}

}  // namespace udm

UDM_RECORD_LIFETIME(qor_udm_dataset_info_destroy, qor_udm_dataset_info_free, _QorUdmDatasetInfo,
                    record->name)

uint32_t qor_udm_dataset_add(QorUdmDocumentId document_id, const _QorUdmDatasetInfo* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return 0;
  const uint32_t id = qor_udm_document_id_next(*document);
  return _qor_udm_dataset_add(*document, id, *info) ? id : 0;
}

bool qor_udm_dataset_remove(QorUdmDocumentId document_id, uint32_t id) {
  const DocumentRef document = get_document(document_id);
  if (!document) {
    UDM_LOG(kLogError, "No dataset with id %u", id);
    return false;
  }
  Change change(*document);
  Dataset* dataset = document->objects.Find<Dataset>(id);
  if (!dataset) {
    UDM_LOG(kLogError, "No dataset with id %u", id);
    return false;
  }
  // Removing a column moves the next one to position 0, so asking for the first again and again
  // reaches them all, until 0 says that none is left. The data set itself goes last because it is
  // still needed to emit each column's signal.
  while (const uint32_t column = document->objects.NthOf(kQorUdmNodeDatacolumn, 0, id)) {
    change.RemoveObject(column, kQorUdmNodeDatacolumn);
    change.Emit(*dataset, kQorUdmSignalColumnRemoved, id, column);
  }
  change.RemoveObject(id, kQorUdmNodeDataset);
  change.Emit(kQorUdmSignalDatasetRemoved, id);
  return true;
}

uint32_t qor_udm_dataset_count(QorUdmDocumentId document_id) {
  const DocumentRef document = get_document(document_id);
  if (!document) return 0;
  qor::ReaderLock lock(document->lock);
  return document->objects.CountOf(kQorUdmNodeDataset);
}

// Positions count from 0, and the result is 0 when there is no data set at that position.
uint32_t qor_udm_dataset_get_nth(QorUdmDocumentId document_id, uint32_t n) {
  const DocumentRef document = get_document(document_id);
  if (!document) return 0;
  qor::ReaderLock lock(document->lock);
  return document->objects.NthOf(kQorUdmNodeDataset, n);
}

bool qor_udm_dataset_get_info(QorUdmDocumentId document_id, uint32_t id, _QorUdmDatasetInfo* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return false;
  // The mask has to be read before the record is cleared; 0 asks for everything. Clearing does not
  // free what the record pointed to, so a record that is used again must be destroyed first.
  const uint32_t wanted = (info->mask ? info->mask : ~0u) & kReadableFields;
  *info = {};
  qor::ReaderLock lock(document->lock);
  const Dataset* dataset = document->objects.Find<Dataset>(id);
  if (!dataset) return false;
  get_fields(dataset->element, info, kDatasetFields, wanted);
  info->kind = dataset->kind;
  info->table_id = document->page_table_id;
  // Tells the caller which fields were asked for and can be read, plus the kind, which is always
  // filled in.
  info->mask = wanted | kQorUdmDatasetKind;
  return true;
}

// Unlike in reading, a mask of 0 is an error. The kind is not in the field table and cannot be
// changed here.
bool qor_udm_dataset_set_info(QorUdmDocumentId document_id, uint32_t id,
                              const _QorUdmDatasetInfo* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return false;
  if (info->mask == 0) {
    UDM_LOG(kLogError, "Valid mask must be set");
    return false;
  }
  Change change(*document);
  Dataset* dataset = find_for_settings(*document, id);
  if (!dataset) return false;
  uint64_t written = 0;
  const bool done = set_fields(dataset->element, info, kDatasetFields, info->mask, &written);
  // Tests what was written, not `done`: if a later field fails, the earlier ones have already
  // changed and listeners still have to hear of them.
  if (written) {
    change.BumpAge(*dataset);
    change.Emit(*dataset, kQorUdmSignalDatasetProperties, id, static_cast<uint32_t>(written));
  }
  return done;
}

// Counts rows, not values, so a column whose cells are all empty is data here, though not for
// `qor_udm_datacolumn_group_has_data`.
bool qor_udm_dataset_has_data(QorUdmDocumentId document_id, uint32_t id) {
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  qor::ReaderLock lock(document->lock);
  return std::any_of(document->objects.begin(), document->objects.end(),
                     [id](const ObjectIndex::Entry& object) {
                       if (object->type != Column::kType || object->parent_id != id) return false;
                       const auto& column = static_cast<const Column&>(*object);
                       qor::MutexLock cells_lock(column.cells_lock);
                       return column.cells.Count() > 0;
                     });
}

bool qor_udm_dataset_mbl_brain_get_info(QorUdmDocumentId document_id, uint32_t id,
                                        _QorUdmMBLBrainInfo* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return false;
  qor::ReaderLock lock(document->lock);
  const Dataset* dataset = find_for_settings(*document, id);
  if (!dataset) return false;
  const xmlNode* brain = find_child(dataset->element, Tag::MBLBrain);
  if (!brain) {
    UDM_LOG(kLogError, "Dataset level brain node not found.");
    return false;
  }
  get_brain_info(brain, info);
  return true;
}

bool qor_udm_dataset_mbl_brain_set_info(QorUdmDocumentId document_id, uint32_t id,
                                        const _QorUdmMBLBrainInfo* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return false;
  Change change(*document);
  Dataset* dataset = find_for_settings(*document, id);
  if (!dataset) return false;
  xmlNodePtr brain = find_child(dataset->element, Tag::MBLBrain);
  // The first write creates the settings element. Until then `qor_udm_dataset_mbl_brain_get_info`
  // fails for this data set.
  if (!brain) brain = add_node(dataset->element, Tag::MBLBrain, nullptr);
  return set_brain_info(change, brain, *info);
}

uint32_t qor_udm_dataset_on_column_added(QorUdmDocumentId document, uint32_t dataset,
                                         QorUdmCallback callback, void* user_data) {
  return object_register(document, dataset, kQorUdmNodeDataset, kQorUdmSignalColumnAdded, callback,
                         user_data);
}

// The signal also comes once per column when the whole data set is removed, before the data set
// goes.
uint32_t qor_udm_dataset_on_column_removed(QorUdmDocumentId document, uint32_t dataset,
                                           QorUdmCallback callback, void* user_data) {
  return object_register(document, dataset, kQorUdmNodeDataset, kQorUdmSignalColumnRemoved,
                         callback, user_data);
}

uint32_t qor_udm_dataset_on_properties(QorUdmDocumentId document, uint32_t dataset,
                                       QorUdmCallback callback, void* user_data) {
  return object_register(document, dataset, kQorUdmNodeDataset, kQorUdmSignalDatasetProperties,
                         callback, user_data);
}

void qor_udm_dataset_unregister_callback(QorUdmDocumentId document, uint32_t dataset,
                                         uint32_t callback_id) {
  object_unregister(document, dataset, kQorUdmNodeDataset, callback_id);
}
