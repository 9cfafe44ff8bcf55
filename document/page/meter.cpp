// Meters and the data table.

#include "document/internal/Graph.h"
#include "document/internal/Page.h"
#include "document/internal/PageObjects.h"
#include "document/internal/Records.h"

namespace udm {
namespace {

// Reads and writes the meters and the data table kept as elements of a document's page. Functions
// that search the tree themselves resolve the document id with get_document, then hold a
// ReaderLock to read or a Change to edit until they return. One field table maps a meter's record
// to its element and serves adding, reading and setting alike. The table's visibility is held both
// in the document object and in its element, so a set has to update the two together.
constexpr ElementKind kMeter = {Tag::Page, Tag::PageMeter};

// Selects the match name, which a set leaves alone when it is null.
constexpr uint64_t kMatchName = uint64_t{1} << 32;

// One mask bit can cover two members: each visibility shares its bit with its override, so a
// caller can't set one without the other. match_name has a bit of its own above the 32 bits that
// callers can pass.
constexpr Field kMeterFields[] = {
    UDM_FIELD(_QorUdmMeterInfo, column_id, kQorUdmMeterMaskColumn, MeterColumnID),
    UDM_FIELD(_QorUdmMeterInfo, sensor_id, kQorUdmMeterMaskSensor, SensorID),
    UDM_FIELD(_QorUdmMeterInfo, size, kQorUdmMeterMaskSize, Size),
    UDM_FIELD(_QorUdmMeterInfo, match_auto_id, kQorUdmMeterMaskMatch, MatchAutoID),
    UDM_FIELD(_QorUdmMeterInfo, match_name, kMatchName, MatchName, Omit::kNull),
    UDM_FIELD(_QorUdmMeterInfo, index, kQorUdmMeterMaskIndex, Index),
    UDM_FIELD(_QorUdmMeterInfo, math_constant_id, kQorUdmMeterMaskMathConstant, MathConstantId),
    UDM_FIELD(_QorUdmMeterInfo, meter_visibility, kQorUdmMeterMaskMeterVisibility, MeterVisibility),
    UDM_FIELD(_QorUdmMeterInfo, meter_visibility_override, kQorUdmMeterMaskMeterVisibility,
              MeterVisibilityOverride),
    UDM_FIELD(_QorUdmMeterInfo, bar_visibility, kQorUdmMeterMaskBarVisibility, BarVisibility),
    UDM_FIELD(_QorUdmMeterInfo, bar_visibility_override, kQorUdmMeterMaskBarVisibility,
              BarVisibilityOverride),
};

// A missing column is logged here, and the caller decides whether it matters: adding or setting a
// meter goes on, while a search by column gives up.
const QorUdmNode* find_column(const QorUdmDocument& document, uint32_t column_id)
    REQUIRES_SHARED(document.lock) {
  const QorUdmNode* column = document.objects.Find(column_id, kQorUdmNodeDatacolumn);
  if (column == nullptr) UDM_LOG(kLogError, "No column with id %d", column_id);
  return column;
}

// The first meter of the column, null without one.
const xmlNode* find_meter(const QorUdmDocument& document, uint32_t column_id)
    REQUIRES_SHARED(document.lock) {
  return find_child_with(document.page, Tag::PageMeter, Tag::MeterColumnID, column_id);
}

// The fields must be read first, because the column lookup uses the column_id they put in out. The
// two older flags can only turn a visibility on; when they are false or absent, the value from the
// meter's own fields stands.
void get_meter(const QorUdmDocument& document, const xmlNode* meter, _QorUdmMeterInfo* out)
    REQUIRES_SHARED(document.lock) {
  get_fields(meter, out, kMeterFields);
  // Older documents have one flag for the meter, and one at the column for the bar.
  if (get_tag_bool(meter, Tag::Visible)) out->meter_visibility = true;
  const QorUdmNode* column = document.objects.Find(out->column_id, kQorUdmNodeDatacolumn);
  if (column != nullptr && get_tag_bool(column->element, Tag::ColumnShowLiveReadout)) {
    out->bar_visibility = true;
  }
}

// Null when the document has no such table; 0 stands for the one that it has.
xmlNodePtr find_table(const QorUdmDocument& document, uint32_t table_id)
    REQUIRES_SHARED(document.lock) {
  return table_id == 0 || table_id == document.page_table_id ? document.page_table : nullptr;
}

}  // namespace

// The caller supplies the id, and false comes back only for a null info. An unknown column or a
// second meter for the same column is logged and the meter is still added. The Change has to exist
// before the lookups, which need the document's lock.
bool _qor_udm_page_meter_add(QorUdmDocument& document, uint32_t meter_id,
                             const _QorUdmMeterInfo* info) {
  if (info == nullptr) return false;
  Change change(document);
  find_column(document, info->column_id);
  if (find_meter(document, info->column_id) != nullptr) {
    UDM_LOG(kLogError, "Meter for column %d already exists", info->column_id);
  }
  add_fields(append_object(document, kMeter, meter_id), info, kMeterFields);
  // Adding a meter doesn't bump the age, in line with Age::kKeep in the removal below.
  change.HideChange();
  return true;
}

}  // namespace udm

using namespace udm;

// Returns the new meter's id, or 0 on failure. The id is requested before info is checked, so a
// null info also gets that far.
uint32_t qor_udm_page_meter_add(QorUdmDocumentId doc, const _QorUdmMeterInfo* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return 0;
  const uint32_t id = qor_udm_document_id_next(*document);
  return _qor_udm_page_meter_add(*document, id, info) ? id : 0;
}

// 0 can mean an unknown document, an unknown column or a column without a meter; of the last two,
// only the unknown column is logged.
uint32_t qor_udm_page_meter_for_column(QorUdmDocumentId doc, uint32_t column_id) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  if (find_column(*document, column_id) == nullptr) return 0;
  const xmlNode* meter = find_meter(*document, column_id);
  return meter != nullptr ? get_tag_uint(meter, Tag::ID) : 0;
}

// The record is emptied before the search, so an unknown meter leaves it blank. Pointers it held
// before are overwritten and not released, which leaves an earlier match_name to the caller.
bool qor_udm_page_meter_get_info(QorUdmDocumentId doc, uint32_t meter_id, _QorUdmMeterInfo* out) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || out == nullptr) return false;
  *out = {};
  qor::ReaderLock lock(document->lock);
  const xmlNode* meter = find_object(*document, kMeter, meter_id);
  if (meter == nullptr) return false;
  get_meter(*document, meter, out);
  return true;
}

// Collects every meter under a single reader lock, so the list shows one state of the document. An
// unknown document gives an empty list.
Objects<_QorUdmMeterInfo> udm::AllMeters(QorUdmDocumentId document) {
  Objects<_QorUdmMeterInfo> all;
  const DocumentRef open = get_document(document);
  if (open == nullptr) return all;
  qor::ReaderLock lock(open->lock);
  for (const xmlNode* meter : children(open->page, Tag::PageMeter)) {
    // Meters whose id reads as 0 are left out. The record is filled in place in the list, and its
    // address is used before the next emplace_back could move it.
    if (const uint32_t id = get_tag_uint(meter, Tag::ID))
      get_meter(*open, meter, &all.emplace_back(id, _QorUdmMeterInfo()).second);
  }
  return all;
}

bool qor_udm_page_meter_set_info(QorUdmDocumentId doc, uint32_t meter_id,
                                 const _QorUdmMeterInfo* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return false;
  Change change(*document);
  xmlNodePtr meter = find_object(*document, kMeter, meter_id);
  if (meter == nullptr) return false;
  // A mask of 0 selects all 32 public bits but not kMatchName. With a null match_name it stays
  // 0xFFFFFFFF and the old name is kept; with a name given it becomes 0x1FFFFFFFF.
  uint64_t mask = info->mask != 0 ? info->mask : UINT32_MAX;
  if (mask & kQorUdmMeterMaskColumn) find_column(*document, info->column_id);
  if ((mask & kQorUdmMeterMaskMatch) && info->match_name != nullptr) mask |= kMatchName;
  uint64_t written = 0;
  if (!set_fields(meter, info, kMeterFields, mask, &written)) return false;
  // The age moves only if set_fields reports that something was written.
  if (written != 0) change.BumpAge();
  return true;
}

bool qor_udm_page_meter_remove(QorUdmDocumentId doc, uint32_t meter_id) {
  return remove_child(doc, kMeter.section, kMeter.tag, meter_id, Age::kKeep);
}

uint32_t qor_udm_page_meter_count(QorUdmDocumentId doc) {
  return child_count(doc, kMeter.section, kMeter.tag, 0);
}

uint32_t qor_udm_page_meter_get_nth(QorUdmDocumentId doc, uint32_t n) {
  return child_get_nth(doc, kMeter.section, kMeter.tag, 0, n);
}

uint32_t qor_udm_page_table_count(QorUdmDocumentId doc) {
  return child_count(doc, Tag::Page, Tag::PageTable, 0);
}

uint32_t qor_udm_page_table_get_nth(QorUdmDocumentId doc, uint32_t n) {
  return child_get_nth(doc, Tag::Page, Tag::PageTable, 0, n);
}

bool qor_udm_page_table_get_info(QorUdmDocumentId doc, uint32_t table_id, _QorUdmTableInfo* out) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || out == nullptr) return false;
  *out = {};
  qor::ReaderLock lock(document->lock);
  const xmlNode* table = find_table(*document, table_id);
  if (table == nullptr) return false;
  out->visible = get_tag_bool(table, Tag::Visible);
  return true;
}

// Unlike for meters, a mask of 0 selects nothing here: the call then succeeds without changing the
// visibility or the age.
bool qor_udm_page_table_set_info(QorUdmDocumentId doc, uint32_t table_id,
                                 const _QorUdmTableInfo* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return false;
  Change change(*document);
  // This has to come before find_table, which only hands out the page_table that the document
  // already holds.
  ensure_table_node(*document, 0);
  xmlNodePtr table = find_table(*document, table_id);
  if (table == nullptr) return false;
  if (info->mask & kQorUdmTableMaskVisible) {
    document->page_table_visible = info->visible;
    set_tag_bool(table, Tag::Visible, info->visible);
    change.BumpAge();
  }
  return true;
}

// Fails without touching count or columns when the document has no objects. Otherwise the order is
// that of table_columns, and each entry gets the same second value, 0.9.
bool qor_udm_page_table_get_columns(QorUdmDocumentId doc, uint32_t* count,
                                    _QorUdmTablecolumnInfo** columns) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || count == nullptr || columns == nullptr) return false;
  qor::ReaderLock lock(document->lock);
  if (document->objects.empty()) return false;
  std::vector<_QorUdmTablecolumnInfo> listed;
  for (uint32_t id : table_columns(*document)) listed.push_back({id, 0.9});
  *count = static_cast<uint32_t>(listed.size());
  *columns = const_cast<_QorUdmTablecolumnInfo*>(new_array(listed));
  return true;
}

// The trailing arguments name the texts that belong to the record. A new text member has to be
// listed here too; the table record has none.
UDM_RECORD_LIFETIME(qor_udm_meter_info_destroy, qor_udm_meter_info_free, _QorUdmMeterInfo,
                    record->match_name)
UDM_RECORD_LIFETIME(qor_udm_table_info_destroy, qor_udm_table_info_free, _QorUdmTableInfo)
