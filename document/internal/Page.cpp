/*
 * Creates the page and its data table in the document's XML tree on demand, and writes and reads
 * the small elements that page objects have in common. The document keeps pointers to the page and
 * table elements, and a null pointer is what causes one to be made; the table hangs below the
 * page, so the page comes first. A rebuild takes the table's columns from the object index, not
 * from the old element. The other helpers work only on the element they are given: adders create
 * the child, setters fail when it is absent.
 */
#include "document/internal/Page.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <string>

#include "document/internal/Column.h"
#include "document/internal/Text.h"
#include "src/platform/Numbers.h"

namespace udm {

// ---- The page and its data table ----

void ensure_page_node(QorUdmDocument& document) {
  if (document.page != nullptr) return;
  document.page = new_element(document.xml, Tag::Page);
  add_node_int(document.page, Tag::ID, qor_udm_document_id_next(document));
  add_node(document.page, Tag::BroadcastTo, "0");
  // The page goes right behind the data world, failing that behind the end of the header, and
  // otherwise last under the root, so its place doesn't depend on when it is made.
  if (document.data_world != nullptr) {
    xmlAddNextSibling(document.data_world, document.page);
  } else if (document.header_end != nullptr) {
    xmlAddNextSibling(document.header_end, document.page);
  } else {
    xmlAddChild(document.root, document.page);
  }
}

namespace {

uint32_t ensure_table_id(QorUdmDocument& document) REQUIRES(document.lock) {
  // Zero means that no id has been drawn yet. The one drawn here is stored, so later rebuilds
  // write the same id.
  if (document.page_table_id == 0) {
    if (document.objects.CountOf(kQorUdmNodeDataset) > 0) {
      UDM_LOG(kLogError, "document contains datasets, but table_id not assigned");
    }
    document.page_table_id = qor_udm_document_id_next(document);
  }
  return document.page_table_id;
}

void add_table_head(xmlNodePtr table, uint32_t id, bool visible) {
  add_node_int(table, Tag::ID, id);
  add_node(table, Tag::BroadcastTo, "0");
  add_node_int(table, Tag::Visible, int32_t{visible});
}

}  // namespace

void ensure_table_node(QorUdmDocument& document, uint32_t table_id) {
  if (document.page_table != nullptr) return;
  ensure_page_node(document);
  // An id from the caller is written to the element but not stored in page_table_id here; only 0
  // draws on the document's own.
  if (table_id == 0) table_id = ensure_table_id(document);
  document.page_table = add_node(document.page, Tag::PageTable, nullptr);
  add_table_head(document.page_table, table_id, false);
}

// With ordinary data sets 3 (columns 4 and 5) and 8 (column 9) the result is 9, 4, 5. Within a
// data set the columns keep the order in which the index is walked.
std::vector<uint32_t> table_columns(const QorUdmDocument& document) {
  std::map<uint32_t, std::vector<uint32_t>, std::greater<>> columns;  // by data set, newest first
  for (const ObjectIndex::Entry& object : document.objects) {
    if (object->type == kQorUdmNodeDatacolumn) columns[object->parent_id].push_back(object.id);
  }
  std::vector<uint32_t> listed;
  for (const auto& [id, own] : columns) {
    const Dataset* dataset = document.objects.Find<Dataset>(id);
    // Columns are grouped before their parent is looked up, so a parent that is missing or of
    // another kind drops its whole group here.
    if (dataset == nullptr || dataset->kind != kQorUdmDatasetOrdinary) continue;
    listed.insert(listed.end(), own.begin(), own.end());
  }
  return listed;
}

void qor_udm_page_table_fixup(QorUdmDocument& document) {
  if (document.page_table == nullptr) {
    ensure_table_node(document, 0);
  } else {
    // The element is emptied, not replaced, so document.page_table stays valid and the table keeps
    // its place in the page. The loop relies on release_element unlinking the child it is given.
    while (document.page_table->children != nullptr) {
      release_element(document, document.page_table->children);
    }
    add_table_head(document.page_table, ensure_table_id(document), document.page_table_visible);
  }
  for (const uint32_t column : table_columns(document)) {
    // Ids are written as signed numbers: column 7 gives "7 0.9", and 4294967295 would give "-1
    // 0.9".
    add_node(document.page_table, Tag::TableColumn,
             std::to_string(static_cast<int32_t>(column)) + " 0.9");
  }
}

// ---- Info boxes and vertices ----

namespace {

// An info box that was never placed.
double place_or_none(double place) {
  return std::isnan(place) ? -1 : place;
}

}  // namespace

void add_infobox_info(xmlNodePtr parent, const _QorUdmInfoBoxInfo& info) {
  xmlNodePtr box = add_node(parent, Tag::InfoBox, nullptr);
  add_node_double(box, Tag::PosX, info.position_x);
  add_node_double(box, Tag::PosY, info.position_y);
  add_node_int(box, Tag::IsCollapsed, int32_t{info.collapsed});
}

bool set_infobox_info(xmlNodePtr parent, const _QorUdmInfoBoxInfo& info) {
  xmlNodePtr box = find_child(parent, Tag::InfoBox);
  if (box == nullptr) {
    UDM_LOG(kLogError, "XPATH_SET_CTX failed.");
    return false;
  }
  // The setters run in turn and stop at the first failure, so false can leave earlier values
  // already changed.
  return set_tag_double(box, Tag::PosX, info.position_x) &&
         set_tag_double(box, Tag::PosY, info.position_y) &&
         set_tag_bool(box, Tag::IsCollapsed, info.collapsed);
}

_QorUdmInfoBoxInfo get_infobox_info(const xmlNode* parent) {
  const xmlNode* box = find_child(parent, Tag::InfoBox);
  // A missing box isn't logged here: the null goes on to the getters, and a place that comes back
  // as NaN turns into -1.
  return {place_or_none(get_tag_double(box, Tag::PosX)),
          place_or_none(get_tag_double(box, Tag::PosY)), get_tag_bool(box, Tag::IsCollapsed)};
}

void add_vertex(xmlNodePtr parent, Tag tag, double x, double y) {
  xmlNodePtr vertex = add_node(parent, tag, nullptr);
  add_node_double(vertex, Tag::X, x);
  add_node_double(vertex, Tag::Y, y);
}

bool set_vertex(xmlNodePtr parent, Tag tag, double x, double y) {
  xmlNodePtr vertex = find_child(parent, tag);
  if (vertex == nullptr) {
    UDM_LOG(kLogError, "XPATH_SET_CTX failed. `%s`", tag_name(tag));
    return false;
  }
  return set_tag_double(vertex, Tag::X, x) && set_tag_double(vertex, Tag::Y, y);
}

void get_vertex(const xmlNode* parent, Tag tag, double* x, double* y) {
  const xmlNode* vertex = find_child(parent, tag);
  *x = get_tag_double(vertex, Tag::X);
  *y = get_tag_double(vertex, Tag::Y);
}

// ---- Appearances ----

namespace {

// Appearances are placed on whole pixels.
double whole(double place) {
  // The detour through int32_t drops the fraction and bounds the range; the result is a double
  // again because it is written with add_node_double.
  return qor::SaturateCast<int32_t>(place);
}

}  // namespace

// The list is returned unattached, so the caller has to put it into a tree or free it. A null
// array gives an empty list, whatever the count says.
xmlNodePtr appearance_info_to_node(xmlDocPtr xml, uint32_t count,
                                   const _QorUdmMultiGraphAppearance* appearances) {
  xmlNodePtr list = new_element(xml, Tag::Appearances);
  for (uint32_t i = 0; appearances != nullptr && i < count; ++i) {
    xmlNodePtr element = add_node(list, Tag::Appearance, nullptr);
    add_node_int(element, Tag::GraphId, appearances[i].graph_id);
    add_node_int(element, Tag::IsShown, int32_t{appearances[i].is_shown});
    add_node_int(element, Tag::IsCollapsed, int32_t{appearances[i].is_collapsed});
    add_node_double(element, Tag::PosX, whole(appearances[i].x));
    add_node_double(element, Tag::PosY, whole(appearances[i].y));
  }
  return list;
}

bool appearance_node_to_info(const xmlNode* parent, uint32_t* count,
                             const _QorUdmMultiGraphAppearance** appearances) {
  // Gathered in a vector first because the number of elements isn't known beforehand. If no array
  // comes of it, the count is set to 0, so it never promises entries behind a null pointer.
  std::vector<_QorUdmMultiGraphAppearance> found;
  for (const xmlNode* element : children(find_child(parent, Tag::Appearances), Tag::Appearance)) {
    found.push_back({get_tag_uint(element, Tag::GraphId), get_tag_bool(element, Tag::IsShown),
                     get_tag_bool(element, Tag::IsCollapsed), get_tag_double(element, Tag::PosX),
                     get_tag_double(element, Tag::PosY)});
  }
  *appearances = new_array(found);
  *count = *appearances != nullptr ? static_cast<uint32_t>(found.size()) : 0;
  if (found.empty()) UDM_LOG(kLogProgress, "Missing multi-graph appearances.");
  return !found.empty();
}

// The loop walks the siblings and the recursion goes down one level, with one more tab each time;
// a null element prints nothing, which ends it. Text nodes show their content, others their name.
void _dump_node(const xmlNode* element, int depth) {
  const std::string indent(static_cast<size_t>(std::max(depth, 0)), '\t');
  for (; element != nullptr; element = element->next) {
    const bool is_text = element->type == XML_TEXT_NODE && element->content != nullptr;
    const xmlChar* const text = is_text ? element->content : element->name;
    std::printf("%s%s%s\n", indent.c_str(), is_text ? "content: " : "",
                text != nullptr ? reinterpret_cast<const char*>(text) : "");
    _dump_node(element->children, depth + 1);
  }
}

}  // namespace udm
