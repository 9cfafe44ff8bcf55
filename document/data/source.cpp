/*
 * Adds, removes, counts and reads back the data source elements under a document's data source
 * server element. A source's type is kept as the tag of its element: adding looks the tag up in a
 * table by type, and reading searches the same table for the tag's index. Both directions then
 * pick the child fields through one function, so a field table serves writing and reading alike.
 */
#include <algorithm>

#include "document/internal/Column.h"
#include "document/internal/Records.h"

using namespace udm;

namespace {

using Info = _QorUdmSourceInfo;

// The element of each source type, by type.
constexpr Tag kSourceTags[] = {
    Tag::NotInTable,
    Tag::MBLUSBDirectTempSource,
    Tag::MBLVantleSource,
    Tag::MBLMorrowSource,
    Tag::MBLDravikSource,
    Tag::MBLOceanOpticsSource,
    Tag::MBLGPSGarminSource,
    Tag::MBLOrvelGCSource,
    Tag::MBLCrashTestDummySource,
    Tag::MBLWattsUpSource,
    Tag::MBLOhausScoutProSource,
    Tag::MBLFenWirelessTempSource,
    Tag::MBLFenWirelessPHSource,
    Tag::NotInTable,
    Tag::MBLFenWirelessLinkSource,
    Tag::UDMDataRelaySource,
    Tag::MBLGenericBLESource,
    Tag::MBLFenDirectSource,
    Tag::MBLFenDirectBLESource,
    Tag::UDMSoftSource,
    Tag::MBLCVSSource,
    Tag::MBLPolarimeterSource,
};

constexpr Field kNames[] = {
    UDM_FIELD(Info, name, 1, Name),
    UDM_FIELD(Info, full_name, 1, UDMHxlFullName),
};
constexpr Field kRelay[] = {
    UDM_FIELD(Info, relay_name, 1, UDMDataSourceName, Omit::kNull),
    UDM_FIELD(Info, relay_address, 1, UDMDataSourceUri, Omit::kNull),
};
constexpr Field kSpectrometer[] = {
    UDM_FIELD(Info, wavelength_sample_mode, 1, MBLSpectrometerWavelengthSampleMode),
};

// What the element of a type holds. The names of most types are read, but never written.
std::span<const Field> fields_of(QorUdmSourceType type) {
  if (type == kQorUdmSourceDataRelay) return kRelay;
  if (type == kQorUdmSourceOceanOptics) return kSpectrometer;
  return kNames;
}

// Compares by enum order, so a type placed between these two would get written names as well.
bool has_written_names(QorUdmSourceType type) {
  return type >= kQorUdmSourceGenericBLE && type <= kQorUdmSourceFenDirectBLE;
}

constexpr char kDefaultName[] = "HXL";

}  // namespace

namespace udm {

bool _qor_udm_source_add(QorUdmDocument& document, uint32_t id, const Info& info) {
  // The bounds test has to come before the lookup. Types 0 and 13 hold a placeholder and are
  // refused, like any type from 22 on.
  if (info.type >= std::size(kSourceTags) || kSourceTags[info.type] == Tag::NotInTable) {
    UDM_LOG(kLogError, "Could not translate source type %d to tag", info.type);
    return false;
  }
  // Begun only after the type check, so a refused type leaves the document as it was.
  Change change(document);
  xmlNodePtr source =
      add_node(ensure_data_source_server(document), kSourceTags[info.type], nullptr);
  add_node_int(source, Tag::ID, id);
  document.forget_found();
  add_node(source, Tag::BroadcastTo, "0");
  // The caller's record is const, so the default names go into a copy. It shares the caller's
  // strings and owns none.
  Info stored = info;
  if (!stored.name) stored.name = kDefaultName;
  if (!stored.full_name) stored.full_name = kDefaultName;
  const std::span<const Field> fields = fields_of(info.type);
  // Compares the address of the table, not its content. Relay and spectrometer fields are always
  // added, names only for the types that have them written.
  if (fields.data() != kNames || has_written_names(info.type)) add_fields(source, &stored, fields);
  change.BumpAge();
  return true;
}

}  // namespace udm

UDM_RECORD_LIFETIME(qor_udm_source_info_destroy, qor_udm_source_info_free, Info, record->name,
                    record->full_name, record->relay_name, record->relay_address)

uint32_t qor_udm_source_add(QorUdmDocumentId document_id, const Info* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return 0;
  // Drawn before the type is checked; when the type is refused, the id goes unused and the caller
  // gets 0.
  const uint32_t id = qor_udm_document_id_next(*document);
  return _qor_udm_source_add(*document, id, *info) ? id : 0;
}

// Sources have differing tags, so no particular child tag is passed here.
bool qor_udm_source_remove(QorUdmDocumentId document, uint32_t source) {
  return remove_child(document, Tag::DataSourceServer, Tag::NotInTable, source, Age::kBump);
}

uint32_t qor_udm_source_count(QorUdmDocumentId document) {
  return child_count(document, Tag::DataSourceServer, Tag::NotInTable, 0);
}

uint32_t qor_udm_source_get_nth(QorUdmDocumentId document_id, uint32_t n) {
  const DocumentRef document = get_document(document_id);
  if (!document) return 0;
  qor::ReaderLock lock(document->lock);
  const auto sources = document->sources();
  // Counts from zero. With no sources, the message gives -1 as the maximum.
  if (n < sources->size()) return (*sources)[n].id;
  UDM_LOG(kLogError, "Child index %d is OOB (max %d)", n, static_cast<int>(sources->size()) - 1);
  return 0;
}

// Clears the record first, so a failure leaves no old values in it.
bool qor_udm_source_get_info(QorUdmDocumentId document_id, uint32_t id, Info* info) {
  if (!info) return false;
  *info = {};
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  qor::ReaderLock lock(document->lock);
  if (!document->data_source_server) return false;
  const auto sources = document->sources();
  const auto found = std::ranges::find(*sources, id, &QorUdmDocument::Source::id);
  if (found == sources->end()) {
    UDM_LOG(kLogError, "Unable to set context node.");
    return false;
  }
  const xmlNode* source = found->element;
  const char* name = reinterpret_cast<const char*>(source->name);
  const Tag tag = qor_udm_tag_to_type(name);
  if (tag == Tag::NotInTable) {
    UDM_LOG(kLogError, "Could not translate node name '%s' to type", name);
    return false;
  }
  // The placeholder tag was turned away above, so the search can't stop at index 0 or 13. The
  // Ocean Optics tag, for one, is found at index 5, which becomes the type. A tag outside the
  // table leaves the type as cleared.
  const Tag* known = std::find(std::begin(kSourceTags), std::end(kSourceTags), tag);
  if (known != std::end(kSourceTags))
    info->type = static_cast<QorUdmSourceType>(known - kSourceTags);
  get_fields(source, info, fields_of(info->type));
  return true;
}
