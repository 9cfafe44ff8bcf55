// Annotations, in their current form and in the form that older documents use.

#include <cmath>
#include <map>

#include "document/internal/Graph.h"
#include "document/internal/Page.h"
#include "document/internal/PageObjects.h"
#include "document/internal/Records.h"
#include "document/qor_udm_page.h"
#include "src/platform/Numbers.h"

namespace udm {
namespace {

// ---- Current form ----

constexpr ElementKind kAnnotation = {Tag::Page, Tag::Annotation};

constexpr Field kAnnotationFields[] = {
    UDM_FIELD(_QorUdmAnnotationInfo, type, kQorUdmAnnotationMaskType, Type),
    UDM_FIELD(_QorUdmAnnotationInfo, text, kQorUdmAnnotationMaskText, Text),
};

constexpr Field kTargetFields[] = {
    UDM_FIELD(_QorUdmAnnotationTarget, column_id, ~0ull, ColumnId),
    UDM_FIELD(_QorUdmAnnotationTarget, point_index, ~0ull, PointIndex),
    UDM_FIELD(_QorUdmAnnotationTarget, range_start_index, ~0ull, RangeStartIndex),
    UDM_FIELD(_QorUdmAnnotationTarget, range_end_index, ~0ull, RangeEndIndex),
};

xmlNodePtr new_targets(xmlDocPtr xml, const _QorUdmAnnotationInfo& info) {
  xmlNodePtr targets = new_element(xml, Tag::Targets);
  for (uint32_t i = 0; i < info.target_count && info.targets != nullptr; ++i) {
    add_fields(xmlAddChild(targets, new_element(xml, Tag::Target)), &info.targets[i],
               kTargetFields);
  }
  return targets;
}

void get_targets(const xmlNode* element, _QorUdmAnnotationInfo* out) {
  std::vector<_QorUdmAnnotationTarget> targets;
  for (xmlNodePtr target : children(find_child(element, Tag::Targets), Tag::Target)) {
    get_fields(target, &targets.emplace_back(), kTargetFields);
  }
  if (targets.empty()) {
    UDM_LOG(kLogProgress, "Annotation has no targets.");
    UDM_LOG(kLogProgress, "Unable to generate annotation targets from xml node.");
  }
  out->target_count = static_cast<uint32_t>(targets.size());
  out->targets = new_array(targets);
}

void get_annotation(const xmlNode* element, uint32_t id, _QorUdmAnnotationInfo* out) {
  out->id = id;
  get_fields(element, out, kAnnotationFields);
  get_targets(element, out);
  if (!appearance_node_to_info(element, &out->appearance_count, &out->appearances)) {
    UDM_LOG(kLogProgress, "Unable to generate annotation multi-graph appearances from xml node.");
  }
}

void fill_annotation(xmlNodePtr element, const _QorUdmAnnotationInfo& info) {
  add_fields(element, &info, kAnnotationFields);
  xmlAddChild(element, new_targets(element->doc, info));
  xmlAddChild(element,
              appearance_info_to_node(element->doc, info.appearance_count, info.appearances));
}

// ---- Old form: the text, and an arrow of its own that names it ----

constexpr ElementKind kOldAnnotation = {Tag::Page, Tag::PageTextAnnotation};

constexpr Field kOldFields[] = {
    UDM_FIELD(_QorUdmAnnotationInfo_DEPR, text, ~0ull, TextText),
    UDM_FIELD(_QorUdmAnnotationInfo_DEPR, plot_x, ~0ull, UDMGraphAnnotationPlotX),
    UDM_FIELD(_QorUdmAnnotationInfo_DEPR, plot_y, ~0ull, UDMGraphAnnotationPlotY),
};

xmlNodePtr find_arrow(const xmlNode* page, uint32_t annotation_id) {
  return find_child_with(page, Tag::PageArrowhead, Tag::SubordinateToID, annotation_id);
}

std::string anchor_text(const _QorUdmAnnotationInfo_DEPR& info) {
  return qor::FormatFixed(info.anchor_x, 6) + ' ' + qor::FormatFixed(info.anchor_y, 6);
}

// Where a position lies between two ends, in thousandths; 0 when that can't be told.
double per_mille(double position, double from, double to) {
  const double result = (position - from) / (to - from) * 1000;
  return std::isfinite(result) ? result : 0;
}

void convert_annotation(QorUdmDocument& document, const xmlNode* graph, xmlNodePtr old)
    REQUIRES(document.lock) {
  _QorUdmAnnotationInfo_DEPR from;
  get_fields(old, &from, kOldFields);

  _QorUdmMultiGraphAppearance appearance;
  appearance.graph_id = get_tag_uint(graph, Tag::ID);
  appearance.is_shown = true;
  appearance.x = per_mille(from.plot_x, get_tag_double(graph, Tag::GraphPlotXMin),
                           get_tag_double(graph, Tag::GraphPlotXMax));
  appearance.y = per_mille(from.plot_y, get_tag_double(graph, Tag::GraphPlotYMax),
                           get_tag_double(graph, Tag::GraphPlotYMin));
  _QorUdmAnnotationInfo to;
  to.text = from.text;
  to.type = kQorUdmAnnotationFreeform;
  to.appearance_count = 1;
  to.appearances = &appearance;
  fill_annotation(append_object(document, kAnnotation, qor_udm_document_id_next(document)), to);
  release_members(from.text);

  if (const uint32_t id = get_tag_uint(old, Tag::ID)) {
    release_element(document, find_arrow(document.page, id));
  }
  release_element(document, old);
}

}  // namespace
}  // namespace udm

using namespace udm;

uint32_t qor_udm_page_annotation_add(QorUdmDocumentId doc, const _QorUdmAnnotationInfo* info) {
  return add_object(doc, kAnnotation, info,
                    [&](xmlNodePtr element) { fill_annotation(element, *info); });
}

bool qor_udm_page_annotation_get_info(QorUdmDocumentId doc, uint32_t id,
                                      _QorUdmAnnotationInfo* out) {
  return get_object(doc, kAnnotation, id, out,
                    [&](const xmlNode* element) { get_annotation(element, id, out); });
}

Objects<_QorUdmAnnotationInfo> udm::AllAnnotations(QorUdmDocumentId document) {
  return get_all_objects<_QorUdmAnnotationInfo>(document, kAnnotation, get_annotation);
}

bool qor_udm_page_annotation_set_info(QorUdmDocumentId doc, uint32_t id,
                                      const _QorUdmAnnotationInfo* info) {
  return set_object(doc, kAnnotation, id, info, [&](Change& change, xmlNodePtr element) {
    const uint32_t mask = info->mask;
    uint64_t written = 0;
    const bool sound = set_fields(element, info, kAnnotationFields, mask, &written);
    if (!sound) {
      UDM_LOG(kLogAllocation, "Could not set annotation text.");
    } else {
      if (mask & kQorUdmAnnotationMaskAppearances) {
        replace_child(
            change, element,
            appearance_info_to_node(element->doc, info->appearance_count, info->appearances));
      }
      if (mask & kQorUdmAnnotationMaskTargets) {
        replace_child(change, element, new_targets(element->doc, *info));
      }
      written = mask;
    }
    if (written != 0) change.BumpAge();
    return sound;
  });
}

bool qor_udm_page_annotation_remove(QorUdmDocumentId doc, uint32_t id) {
  return remove_child(doc, kAnnotation.section, kAnnotation.tag, id, Age::kBump);
}

uint32_t qor_udm_page_annotation_count(QorUdmDocumentId doc) {
  return child_count(doc, kAnnotation.section, kAnnotation.tag, 0);
}

uint32_t qor_udm_page_annotation_get_nth(QorUdmDocumentId doc, uint32_t n) {
  return child_get_nth(doc, kAnnotation.section, kAnnotation.tag, 0, n);
}

uint32_t qor_udm_page_annotation_add_DEPR(QorUdmDocumentId doc,
                                          const _QorUdmAnnotationInfo_DEPR* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return 0;
  Change change(*document);
  const uint32_t id = qor_udm_document_id_next(*document);
  QorUdmNode* owner = document->objects.Find(info->owner_id);
  if (owner == nullptr) {
    UDM_LOG(kLogError, "No object with id %d", info->owner_id);
    return 0;
  }
  const uint32_t arrow_id = qor_udm_document_id_next(*document);
  xmlNodePtr annotation = append_object(*document, kOldAnnotation, id);
  add_node(annotation, Tag::BroadcastTo, "1 " + std::to_string(arrow_id));
  add_node(annotation, Tag::Visible, "1");
  add_node_int(annotation, Tag::SubordinateToID, info->owner_id);
  add_node_double(annotation, Tag::UDMGraphAnnotationPlotX, info->plot_x);
  add_node_double(annotation, Tag::UDMGraphAnnotationPlotY, info->plot_y);
  add_node(annotation, Tag::TextText, info->text);

  xmlNodePtr arrow = append_object(*document, {Tag::Page, Tag::PageArrowhead}, arrow_id);
  add_node(arrow, Tag::BroadcastTo, "0");
  add_node(arrow, Tag::Visible, "1");
  add_node_int(arrow, Tag::SubordinateToID, id);
  add_node(arrow, Tag::ArrowAnchorPoint, anchor_text(*info));
  change.BumpAge(*owner);
  return id;
}

bool qor_udm_page_annotation_get_info_DEPR(QorUdmDocumentId doc, uint32_t id,
                                           _QorUdmAnnotationInfo_DEPR* out) {
  return get_object(doc, kOldAnnotation, id, out, [&](const xmlNode* element) {
    out->owner_id = get_tag_uint(element, Tag::SubordinateToID);
    get_fields(element, out, kOldFields);
    get_tag_pair(find_arrow(element->parent, id), Tag::ArrowAnchorPoint, &out->anchor_x,
                 &out->anchor_y);
  });
}

bool qor_udm_page_annotation_set_info_DEPR(QorUdmDocumentId doc, uint32_t id,
                                           const _QorUdmAnnotationInfo_DEPR* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return false;
  Change change(*document);
  xmlNodePtr annotation = find_object(*document, kOldAnnotation, id);
  if (annotation == nullptr) return false;
  const uint32_t owner_id = get_tag_uint(annotation, Tag::SubordinateToID);
  if (owner_id == 0) {
    UDM_LOG(kLogError, "No parent_id?!");
    return true;
  }
  if (!set_fields(annotation, info, kOldFields)) return false;
  xmlNodePtr arrow = find_arrow(document->page, id);
  if (arrow == nullptr) return false;
  set_tag_string(arrow, Tag::ArrowAnchorPoint, anchor_text(*info));
  if (QorUdmNode* owner = document->objects.Find(owner_id)) {
    change.BumpAge(*owner);
  } else {
    UDM_LOG(kLogError, "No parent with id %d", owner_id);
  }
  return true;
}

bool qor_udm_page_annotation_remove_DEPR(QorUdmDocumentId doc, uint32_t id) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return false;
  Change change(*document);
  xmlNodePtr annotation = find_object(*document, kOldAnnotation, id);
  xmlNodePtr arrow = find_arrow(document->page, id);
  const bool complete = annotation != nullptr && arrow != nullptr;
  if (arrow != nullptr && get_tag_uint(arrow, Tag::ID) == 0) {
    UDM_LOG(kLogError, "No sub_id?!");
    arrow = nullptr;
  }
  for (xmlNodePtr element : {arrow, annotation}) {
    if (element == nullptr) continue;
    release_element(*document, element);
    change.BumpAge();
  }
  return complete;
}

uint32_t qor_udm_page_annotation_count_DEPR(QorUdmDocumentId doc, uint32_t owner_id) {
  return child_count(doc, kOldAnnotation.section, kOldAnnotation.tag, owner_id);
}

uint32_t qor_udm_page_annotation_get_nth_DEPR(QorUdmDocumentId doc, uint32_t owner_id, uint32_t n) {
  return child_get_nth(doc, kOldAnnotation.section, kOldAnnotation.tag, owner_id, n);
}

bool qor_udm_page_annotation_update_all(QorUdmDocumentId doc) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return false;
  Change change(*document);
  std::multimap<uint32_t, xmlNodePtr> annotations;  // by graph, in document order
  for (xmlNodePtr old : children(document->page, kOldAnnotation.tag)) {
    const uint32_t owner_id = get_tag_uint(old, Tag::SubordinateToID);
    if (document->objects.Find<Graph>(owner_id) != nullptr) annotations.emplace(owner_id, old);
  }
  for (const auto& [graph_id, old] : annotations) {
    convert_annotation(*document, document->objects.Find<Graph>(graph_id)->element, old);
    change.BumpAge();
  }
  const uint32_t graph_count = document->objects.CountOf(kQorUdmNodeGraph);
  return graph_count != 0 &&
         annotations.contains(document->objects.NthOf(kQorUdmNodeGraph, graph_count - 1));
}

UDM_RECORD_LIFETIME(qor_udm_annotation_info_destroy, qor_udm_annotation_info_free,
                    _QorUdmAnnotationInfo, record->text, record->targets, record->appearances)
