#include <libxml/parser.h>
#include <libxml/parserInternals.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "document/internal/Blocks.h"
#include "document/internal/Column.h"
#include "document/internal/Document.h"
#include "document/internal/Graph.h"
#include "document/internal/Load.h"
#include "document/qor_udm.h"
#include "src/platform/Numbers.h"

namespace udm {

namespace {

// ---- Parsing ----

int read_source(void* source, char* buffer, int size) {
  return (*static_cast<const TextSource*>(source))({buffer, static_cast<size_t>(size)});
}

// The library declares nothing in a document type. Others may do so to blow up a small text, with
// entities or the defaults of attributes, or to reach for files.
void refuse_internal_subset(void* user_data, const xmlChar*, const xmlChar*, const xmlChar*) {
  const auto context = static_cast<xmlParserCtxtPtr>(user_data);
  xmlParserInputGrow(context->input, INPUT_CHUNK);
  if (*context->input->cur != '[') return;
  UDM_LOG(kLogError, "The document has an internal DTD subset");
  xmlStopParser(context);
}

// Keeps errors from the handler that the process may have set for itself.
void ignore_error(void*, xmlErrorPtr) {}

// The element after this one in document order, null after the last one below `root`.
xmlNodePtr next_element(xmlNodePtr element, const xmlNode* root) {
  xmlNodePtr next = xmlFirstElementChild(element);
  while (next == nullptr && element != root) {
    next = xmlNextElementSibling(element);
    element = element->parent;
  }
  return next;
}

// Drops the blank text between elements, which a save writes anew. The parser's own option for this
// guesses from the piece of text at hand, and takes blank rows of a column for indentation.
void drop_indentation(xmlNodePtr root) {
  for (xmlNodePtr element = root; element != nullptr; element = next_element(element, root)) {
    if (xmlFirstElementChild(element) == nullptr) continue;
    for (xmlNodePtr next = element->children; next != nullptr;) {
      const xmlNodePtr child = std::exchange(next, next->next);
      if (!xmlIsBlankNode(child)) continue;
      xmlUnlinkNode(child);
      xmlFreeNode(child);
    }
  }
}

// ---- Ids ----

// The elements that hold ids: an object's own, and those of others. A fit, a sensor or an error
// bar may outlive the column that it names, and would turn to a new one that got the same id.
constexpr Tag kIds[] = {Tag::ID,
                        Tag::ColumnGroupID,
                        Tag::BaseColumnId,
                        Tag::ColumnId,
                        Tag::DatasetId,
                        Tag::ErrorBarColumnId,
                        Tag::FFTInfoColumnBindings,
                        Tag::GUIHelperBaseColumnID,
                        Tag::GUIHelperTraceColumnID,
                        Tag::GraphAssocGraphIDs,
                        Tag::GraphCurrentAssocGraphId,
                        Tag::GraphId,
                        Tag::GraphPlotBaseColumnID,
                        Tag::HistogramInfoColumnBindings,
                        Tag::MBLChannelMatch0,
                        Tag::MBLSensorSourceID,
                        Tag::MeterColumnID,
                        Tag::MovieId,
                        Tag::TraceColumnId,
                        Tag::UDMReplayDataSetId,
                        Tag::VAMovieBaseColumnID,
                        Tag::VAMovieDataSetID,
                        Tag::VAMovieGraphID};

// The highest number in the element that can be an object's id. Objects count up from 100, so a
// very high number is damage, and counting on from there would soon run out of ids; the more so
// where clients write what they like. The "ID" of a block is its name, which they choose too: it
// may well look like a number, or begin like one.
uint32_t highest_plausible_id(const xmlNode* element) {
  if (has_tag(element->parent, Tag::Block)) return 0;
  const bool is_own = has_tag(element, Tag::ID) || has_tag(element, Tag::ColumnGroupID);
  const double limit = is_own ? INT32_MAX : INT32_MAX / 2;
  std::string scratch;
  std::istringstream words{std::string(text_of(element, scratch))};
  uint32_t highest = 0;
  for (std::string word; words >> word;) {
    double number = 0;
    if (qor::ParseWholeDouble(word, &number) && number >= 0 && number <= limit)
      highest = std::max(highest, static_cast<uint32_t>(number));
  }
  return highest;
}

uint32_t highest_id(xmlNodePtr root) {
  uint32_t highest = 0;
  for (xmlNodePtr element = root; element != nullptr; element = next_element(element, root)) {
    if (element != root && std::any_of(std::begin(kIds), std::end(kIds),
                                       [element](Tag tag) { return has_tag(element, tag); }))
      highest = std::max(highest, highest_plausible_id(element));
  }
  if (highest == 0) UDM_LOG(kLogError, "No ids in this document?!");
  return highest;
}

// The id of an object that is being loaded. One that is missing or taken would leave the object out
// of everybody's reach, so it gets a new one.
uint32_t claim_id(QorUdmDocument& document, xmlNodePtr element) REQUIRES(document.lock) {
  const uint32_t id = get_tag_uint(element, Tag::ID);
  if (id != 0 && document.objects.Find(id) == nullptr) return id;
  const uint32_t new_id = qor_udm_document_id_next(document);
  UDM_LOG(kLogError, "%s has no id of its own (%u); it becomes %u",
          reinterpret_cast<const char*>(element->name), id, new_id);
  set_tag_int(element, Tag::ID, new_id);
  return new_id;
}

// ---- Sections ----

void load_header(QorUdmDocument& document, const char* path) REQUIRES(document.lock) {
  const xmlNodePtr root = document.root;
  const std::unique_ptr<char, decltype(&std::free)> version(get_tag_string(root, Tag::Version),
                                                            &std::free);
  const std::unique_ptr<char, decltype(&std::free)> build_date(
      get_tag_string(root, Tag::ApplicationBuildDateTime), &std::free);
  _QorUdmDocumentInfo info;
  info.creator_app = static_cast<QorUdmAppType>(get_tag_int(root, Tag::CreatorApp));
  info.creator_os = static_cast<QorUdmOsType>(get_tag_int(root, Tag::CreatorOS));
  info.file_format = get_tag_uint(root, Tag::UDMFileFormat);
  if (version != nullptr) info.app_version = version.get();
  if (build_date != nullptr) info.build_date = build_date.get();
  if (info.creator_app == 0) UDM_LOG(kLogError, "Missing creator info");
  if (version == nullptr) UDM_LOG(kLogError, "Missing version");
  UDM_LOG(kLogProgress, "CreatorApp: %d", info.creator_app);
  UDM_LOG(kLogProgress, "Version is %s", info.app_version);
  document.set_info(info);

  document.file_name = find_child(root, Tag::FileName);
  if (document.file_name == nullptr) document.file_name = add_node(root, Tag::FileName, "");
  if (path != nullptr) {
    document.data_path = path;
    set_text(document.file_name, file_basename(path));
  } else {
    // A save without a path goes there, so the text must not lead into another folder.
    std::string scratch;
    const std::string name(text_of(document.file_name, scratch));
    document.data_path = name.substr(name.rfind('/') + 1);
    if (document.data_path.empty()) {
      document.data_path = "Untitled.xmbl";
      set_text(document.file_name, document.data_path);
    }
  }

  constexpr Tag kHeaderTags[] = {
      Tag::Version,   Tag::charset,    Tag::ApplicationBuildDateTime, Tag::Copyright, Tag::FileName,
      Tag::CreatorOS, Tag::CreatorApp, Tag::AbsoluteVersion};
  for (const xmlNodePtr element : children(root)) {
    const bool in_header = std::any_of(std::begin(kHeaderTags), std::end(kHeaderTags),
                                       [&](Tag tag) { return has_tag(element, tag); });
    if (in_header) document.header_end = element;
  }
  if (document.header_end == nullptr) UDM_LOG(kLogError, "Failed to locate end of file header.");
}

void load_page_table(QorUdmDocument& document) REQUIRES(document.lock) {
  document.page = find_child(document.root, Tag::Page);
  document.page_table = find_child(document.page, Tag::PageTable);
  document.page_table_id = get_tag_uint(document.page_table, Tag::ID);
  document.page_table_visible = get_tag_bool(document.page_table, Tag::Visible);
  if (document.page_table == nullptr) UDM_LOG(kLogError, "PageTable missing from document");
  if (document.page_table_id == 0) document.page_table_id = qor_udm_document_id_next(document);
}

// Makes an element an object, which reads what it keeps in memory, and answers its id.
template <class Kind, class... Parent>
uint32_t load_object(QorUdmDocument& document, Change& change, xmlNodePtr element, Parent... parent)
    REQUIRES(document.lock) {
  const uint32_t id = claim_id(document, element);
  const auto object = std::make_shared<Kind>(id, parent...);
  object->element = element;
  if (!object->AfterLoad(document) || !change.AddObject(object, element)) object->element = nullptr;
  return id;
}

void qor_udm_document_load_datacolumns(QorUdmDocument& document, Change& change, xmlNodePtr dataset,
                                       uint32_t dataset_id) REQUIRES(document.lock) {
  uint32_t count = 0;
  for (const xmlNodePtr element : children(dataset, Tag::DataColumn)) {
    load_object<Column>(document, change, element, dataset_id);
    ++count;
  }
  if (count == 0) UDM_LOG(kLogError, "dataset %u has no columns!", dataset_id);
}

void qor_udm_document_load_datasets(QorUdmDocument& document, Change& change)
    REQUIRES(document.lock) {
  uint32_t count = 0;
  for (const xmlNodePtr element : children(document.root, Tag::DataSet)) {
    const uint32_t id = load_object<Dataset>(document, change, element);
    UDM_LOG(kLogProgress, "dataset[%u] has id %u", count++, id);
    qor_udm_document_load_datacolumns(document, change, element, id);
  }
  if (count == 0) UDM_LOG(kLogProgress, "No datasets in this document.");
}

void qor_udm_document_load_graphs(QorUdmDocument& document, Change& change)
    REQUIRES(document.lock) {
  uint32_t count = 0;
  for (const xmlNodePtr element : children(document.page, Tag::PageGraphCartesian)) {
    const uint32_t id = load_object<Graph>(document, change, element);
    UDM_LOG(kLogProgress, "graph[%u] has id %u", count++, id);
  }
  if (count == 0) UDM_LOG(kLogProgress, "No graphs in this document.");
}

void qor_udm_document_load_sensors(QorUdmDocument& document, Change& change)
    REQUIRES(document.lock) {
  if (document.brain == nullptr) {
    UDM_LOG(kLogError, "MBLBrain missing from document");
    return;
  }
  if (document.data_source_server == nullptr) {
    UDM_LOG(kLogProgress, "No sources in this document.");
    return;
  }
  uint32_t count = 0;
  for (const xmlNodePtr element : children(document.brain, Tag::MBLChannel)) {
    const uint32_t id = load_object<Sensor>(document, change, element);
    UDM_LOG(kLogProgress, "sensor[%u] has id %u", count++, id);
  }
  if (count == 0) UDM_LOG(kLogProgress, "No sensors in this document.");
}

void load_objects(QorUdmDocument& document, Change& change) REQUIRES(document.lock) {
  const xmlNodePtr root = document.root;
  document.notes = find_child(document.page, Tag::PageText);
  document.brain = find_child(root, Tag::MBLBrain);
  document.data_source_server = find_child(root, Tag::DataSourceServer);
  document.data_world = find_child(root, Tag::DataWorld);
  if (document.data_source_server == nullptr) {
    UDM_LOG(kLogError, "DataSourceServer missing from document");
  }
  for (const xmlNodePtr source : children(document.data_source_server, Tag::CalcColumnSource2)) {
    if (find_child(source, Tag::CalcOutColumnID) != nullptr)
      document.calculated_sources.emplace(get_tag_uint(source, Tag::CalcOutColumnID), source);
  }
  if (document.data_world == nullptr) UDM_LOG(kLogError, "DataWorld is missing from document");

  qor_udm_document_load_datasets(document, change);
  qor_udm_document_load_graphs(document, change);
  qor_udm_document_load_sensors(document, change);
  qor_udm_document_load_datamarks(change);
  qor_udm_document_load_blocks(change);  // last: they take ids that nothing else has
}

}  // namespace

xmlDocPtr parse_document_text(const TextSource& source) {
  qor_udm_init();
  const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> context(xmlNewParserCtxt(),
                                                                             &xmlFreeParserCtxt);
  if (context == nullptr) return nullptr;
  context->sax->internalSubset = refuse_internal_subset;
  context->sax->serror = ignore_error;
  // A long column is one long text, which the parser takes for an attack unless it is told not to.
  constexpr int kOptions = XML_PARSE_HUGE | XML_PARSE_NONET | XML_PARSE_NOCDATA |
                           XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
  const xmlDocPtr tree =
      xmlCtxtReadIO(context.get(), read_source, nullptr, const_cast<TextSource*>(&source), nullptr,
                    nullptr, kOptions);
  const xmlNodePtr root = tree != nullptr ? xmlDocGetRootElement(tree) : nullptr;
  // A web page or a picture is XML, too, and would open as an empty document.
  if (root == nullptr || !has_tag(root, Tag::Document)) {
    xmlFreeDoc(tree);
    return nullptr;
  }
  drop_indentation(root);
  return tree;
}

QorUdmDocumentId qor_udm_document_load(xmlDocPtr tree, const char* path) {
  const DocumentRef document = register_document();
  uint32_t file_format;
  {
    Change change(*document);
    document->xml = tree;
    document->root = xmlDocGetRootElement(tree);
    document->id_counter = std::max(document->id_counter.load(), highest_id(document->root));
    UDM_LOG(kLogProgress, "id_seed is %u", document->id_counter.load());
    load_header(*document, path);
    load_page_table(*document);
    load_objects(*document, change);
    if (document->blocks == nullptr) {
      UDM_LOG(kLogNote,
              "This document hasn't any blocks. Blocks are crucial for Tarvish Corvane "
              "persistence.");
    }
    if (document->data_marks == nullptr) UDM_LOG(kLogNote, "This document hasn't any data marks.");
    file_format = document->info().file_format;
  }
  if (file_format < kFileFormat) {
    qor_udm_page_annotation_update_all(document->id);
    qor_udm_document_update_file_format(document->id);
  }
  qor_udm_document_new_session_id(document->id);
  return document->id;
}

}  // namespace udm
