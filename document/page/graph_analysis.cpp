// What hangs off a graph: integrals, statistics, the peak integrals of chromatograms, and fitted
// functions. Each is a helper element on the page that names its graph.

#include "document/internal/Column.h"
#include "document/internal/Graph.h"
#include "document/internal/Page.h"
#include "document/internal/PageObjects.h"
#include "document/internal/Records.h"

namespace udm {
namespace {

// The part of the page that all of them cover.
#define RANGE_FIELDS(Record)                                             \
  UDM_FIELD(Record, range_min, ~0ull, GUIHelperRangeMin),                \
      UDM_FIELD(Record, range_max, ~0ull, GUIHelperRangeMax),            \
      UDM_FIELD(Record, trace_column_id, ~0ull, GUIHelperTraceColumnID), \
      UDM_FIELD(Record, base_column_id, ~0ull, GUIHelperBaseColumnID)

// ~0ull has each bit set, and the calls below pass no mask, so a set writes the whole record. A
// caller who wants to change one value reads the record first and writes it back complete.
constexpr Field kIntegralFields[] = {RANGE_FIELDS(_QorUdmIntegralInfo)};
constexpr Field kStatisticsFields[] = {RANGE_FIELDS(_QorUdmStatisticsInfo)};
constexpr Field kGCIntegralFields[] = {
    RANGE_FIELDS(_QorUdmGCIntegralInfo),
    UDM_FIELD(_QorUdmGCIntegralInfo, compound_name, ~0ull, GCPeakIntegralCompoundName),
    UDM_FIELD(_QorUdmGCIntegralInfo, peak_number, ~0ull, GCPeakIntegralPeakNumber),
    UDM_FIELD(_QorUdmGCIntegralInfo, group_leftmost_id, ~0ull, GCPeakIntegralGroupLeftmostID),
    UDM_FIELD(_QorUdmGCIntegralInfo, group_rightmost_id, ~0ull, GCPeakIntegralGroupRightmostID),
    UDM_FIELD(_QorUdmGCIntegralInfo, baseline_intercept, ~0ull, GCPeakIntegralBaselineIntercept),
    UDM_FIELD(_QorUdmGCIntegralInfo, baseline_slope, ~0ull, GCPeakIntegralBaselineSlope),
};
// A fitted function is spread over two elements. These rows and the look belong to the helper on
// the page, the quality to the function in its data set, so each table must be used with the right
// element.
constexpr Field kFunctionRangeFields[] = {RANGE_FIELDS(_QorUdmFunctionInfo)};
// Apart from the range because an add puts the function's id between the two.
constexpr Field kFunctionLookFields[] = {
    UDM_FIELD(_QorUdmFunctionInfo, curve_fit_method, ~0ull, CurveFitMethod),
    UDM_FIELD(_QorUdmFunctionInfo, show_uncertainty, ~0ull, CurveFitShowUncertainty),
};
constexpr Field kFunctionQualityFields[] = {
    UDM_FIELD(_QorUdmFunctionInfo, rmse, ~0ull, FunctionModelRMSE),
    UDM_FIELD(_QorUdmFunctionInfo, correlation, ~0ull, FunctionModelCorrelation),
};
#undef RANGE_FIELDS

constexpr Tag kFunctionHelper = Tag::PageHelperDataCurveFit;

// ---- Helpers in general ----

xmlNodePtr append_helper(QorUdmDocument& document, Tag tag, uint32_t id, uint32_t graph_id)
    REQUIRES(document.lock) {
  // The id comes from the caller, since a fitted function also needs one for its model and draws
  // that first. SubordinateToID makes the helper findable by graph; counting and get_nth go by it.
  xmlNodePtr helper = append_object(document, {Tag::Page, tag}, id);
  add_node(helper, Tag::BroadcastTo, "0");
  add_node(helper, Tag::Visible, "1");
  add_node_int(helper, Tag::SubordinateToID, graph_id);
  return helper;
}

// The helper has changed: its graph ages with it. Helpers outlive their graph, and a change of such
// a one must still be saved.
void bump_graph(Change& change, uint32_t graph_id) NO_THREAD_SAFETY_ANALYSIS {
  // A helper without a graph is logged and nothing ages. If it names graph 12 and that graph has
  // been removed, find_graph logs the miss and the last branch is taken.
  if (graph_id == 0) {
    UDM_LOG(kLogError, "No graph_id?!");
  } else if (Graph* graph = find_graph(change.document(), graph_id)) {
    change.BumpAge(*graph);
  } else {
    change.HideChange();
  }
}

// ---- The families whose helper element says it all ----

template <class Record>
struct Family {
  // What tells one family from another, so that the templates below can do the work for each of
  // them. Info boxes are reached through a pointer to member, because they belong to different
  // record types.
  Tag tag;
  // A view and no copy: the tables have to outlive it, which those at namespace scope do.
  std::span<const Field> fields;
  _QorUdmInfoBoxInfo Record::*info_box;  // null: the family has none
  bool needs_graph;                      // a helper that names no graph isn't written any more
};
constexpr Family<_QorUdmIntegralInfo> kIntegral = {Tag::PageHelperDataIntegral, kIntegralFields,
                                                   &_QorUdmIntegralInfo::info_box, false};
constexpr Family<_QorUdmStatisticsInfo> kStatistics = {
    Tag::PageHelperDataStatistics, kStatisticsFields, &_QorUdmStatisticsInfo::info_box, true};
constexpr Family<_QorUdmGCIntegralInfo> kGCIntegral = {Tag::PageHelperDataGCPeakIntegral,
                                                       kGCIntegralFields, nullptr, false};

template <class Record>
uint32_t helper_add(QorUdmDocumentId doc, uint32_t graph_id, const Family<Record>& family,
                    const Record* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return 0;
  Change change(*document);
  // Drawn before the graph is looked up, so an add that fails may use up an id. Nothing may rely
  // on ids being consecutive.
  const uint32_t id = qor_udm_document_id_next(*document);
  Graph* graph = find_graph(*document, graph_id);
  if (graph == nullptr) return 0;
  xmlNodePtr helper = append_helper(*document, family.tag, id, graph_id);
  add_fields(helper, info, family.fields);
  if (family.info_box != nullptr) add_infobox_info(helper, info->*family.info_box);
  // The graph ages and not the helper, as in bump_graph; here it is already at hand and known to
  // exist.
  change.BumpAge(*graph);
  return id;
}

// Fills the same members that helper_add writes, in the same order. A family without an info box
// leaves that part of the work out.
template <class Record>
bool helper_get(QorUdmDocumentId doc, uint32_t id, const Family<Record>& family, Record* out) {
  return get_object(doc, {Tag::Page, family.tag}, id, out, [&](const xmlNode* helper) {
    get_fields(helper, out, family.fields);
    if (family.info_box != nullptr) out->*family.info_box = get_infobox_info(helper);
  });
}

template <class Record>
bool helper_set(QorUdmDocumentId doc, uint32_t id, const Family<Record>& family,
                const Record* info) {
  return set_object(doc, {Tag::Page, family.tag}, id, info, [&](Change& change, xmlNodePtr helper) {
    const uint32_t graph_id = get_tag_uint(helper, Tag::SubordinateToID);
    // Statistics that name no graph are skipped here, and the call still answers true after
    // bump_graph has logged it. Integrals in the same state are written.
    if (graph_id != 0 || !family.needs_graph) {
      // A refusal returns before the graph ages.
      if (!set_fields(helper, info, family.fields)) return false;
      if (family.info_box != nullptr && !set_infobox_info(helper, info->*family.info_box)) {
        return false;
      }
    }
    bump_graph(change, graph_id);
    return true;
  });
}

bool qor_udm_page_graph_helper_remove(QorUdmDocumentId doc, Tag tag, uint32_t id) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return false;
  Change change(*document);
  xmlNodePtr helper = find_object(*document, {Tag::Page, tag}, id);
  if (helper == nullptr) return false;
  // Read before the helper is released, since afterwards there is nothing left to read it from.
  const uint32_t graph_id = get_tag_uint(helper, Tag::SubordinateToID);
  // A helper that names no graph stays on the page, yet the answer is true; false means that there
  // was no such helper or document.
  if (graph_id != 0) release_element(*document, helper);
  bump_graph(change, graph_id);
  return true;
}

// ---- Fitted functions: a helper on the page and the function itself in a hidden data set ----

Dataset* find_function_dataset(const QorUdmDocument& document) REQUIRES_SHARED(document.lock) {
  // Goes through the index, so it sees a data set once AddObject has registered it. The type is
  // tested before the cast, which checks nothing itself.
  for (const ObjectIndex::Entry& object : document.objects) {
    if (object->type != kQorUdmNodeDataset) continue;
    auto* dataset = static_cast<Dataset*>(object.node.get());
    if (dataset->kind == kQorUdmDatasetCurveFitFunctions) return dataset;
  }
  return nullptr;
}

xmlNodePtr ensure_function_dataset(Change& change) NO_THREAD_SAFETY_ANALYSIS {
  QorUdmDocument& document = change.document();
  // At most one is made: the first data set of this kind is used again for later functions.
  if (const Dataset* dataset = find_function_dataset(document)) return dataset->element;
  const uint32_t id = qor_udm_document_id_next(document);
  xmlNodePtr element = append_object(document, {Tag::Document, Tag::DataSet}, id);
  add_node(element, Tag::BroadcastTo, "0");
  add_node(element, Tag::Visible, "1");
  add_node(element, Tag::DataSetName, kCurveFitDatasetName);
  add_node(element, Tag::DataSetCurveFit, "1");
  // Keeps the data set out of the data browser, although it is marked visible like other objects.
  add_node(element, Tag::DataSetShowInDataBrowser, "0");
  // Without this step the next add wouldn't find the data set through the index and would make a
  // second one.
  change.AddObject(std::make_shared<Dataset>(id, kQorUdmDatasetCurveFitFunctions), element);
  return element;
}

// Older documents keep functions in other data sets as well.
xmlNodePtr find_function(const QorUdmDocument& document, uint32_t model_id)
    REQUIRES_SHARED(document.lock) {
  // Searches the elements, since find_function_dataset would give just one data set.
  for (xmlNodePtr dataset : children(document.root, Tag::DataSet)) {
    if (xmlNodePtr function = find_child_with(dataset, Tag::FunctionModel, Tag::ID, model_id)) {
      return function;
    }
  }
  return nullptr;
}

// Asks across the data sets and not only the hidden one. qor_udm_page_graph_function_model_remove
// uses it to decide whether the hidden one may go.
bool has_functions(const QorUdmDocument& document) REQUIRES_SHARED(document.lock) {
  for (xmlNodePtr dataset : children(document.root, Tag::DataSet)) {
    if (find_child(dataset, Tag::FunctionModel) != nullptr) return true;
  }
  return false;
}

xmlNodePtr find_function_helper(const QorUdmDocument& document, uint32_t model_id)
    REQUIRES_SHARED(document.lock) {
  // Searches by the function's id, which is what callers know; the helper has another id of its
  // own.
  return find_child_with(document.page, kFunctionHelper, Tag::CurveFitFunctionID, model_id);
}

void add_function(xmlNodePtr dataset, uint32_t model_id, uint32_t graph_id,
                  const _QorUdmFunctionInfo& info) {
  xmlNodePtr function = xmlAddChild(dataset, new_element(dataset->doc, Tag::FunctionModel));
  add_node_int(function, Tag::ID, model_id);
  add_node(function, Tag::BroadcastTo, "1 " + std::to_string(graph_id));
  add_node(function, Tag::Visible, "1");
  add_node(function, Tag::DataObjectPrecisionDecimal, "0");
  add_node(function, Tag::DataObjectPrecision, "4");
  // A given equation makes the model a custom one, whatever equation_type says; the type written
  // below follows the same test. A name is stored only together with an equation, and "custom"
  // fills in for a missing one.
  if (info.equation != nullptr) {
    if (info.name == nullptr) {
      UDM_LOG(kLogError, "No name set for custom function: %s", info.equation);
    }
    add_node(function, Tag::DataObjectName, info.name != nullptr ? info.name : "custom");
    add_node(function, Tag::FunctionModelString, info.equation);
  }
  add_node_int(function, Tag::FunctionModelType,
               info.equation != nullptr ? kQorUdmEqCustom : info.equation_type);
  add_coef_list(function, info.coefficient_count, info.coefficients, info.uncertainties);
  add_fields(function, &info, kFunctionQualityFields);
  // The element holds the opposite of the member: a record with degree true is stored as 0.
  // Reading and setting turn it round in the same way, so the three places must change together.
  add_node_int(function, Tag::FunctionModelDegree, !info.degree);
}

// The equation leads, as in add_function. If there is one, the type becomes custom even if the
// record names another. If there is none, the type is taken from the record, and choosing a
// built-in model also clears what a former custom fit left behind.
void set_function(QorUdmDocument& document, xmlNodePtr function, const _QorUdmFunctionInfo& info)
    REQUIRES(document.lock) {
  set_tag_bool(function, Tag::FunctionModelDegree, !info.degree);
  set_fields(function, &info, kFunctionQualityFields);
  if (info.equation != nullptr) {
    set_tag_string(function, Tag::FunctionModelString, info.equation);
    set_tag_int(function, Tag::FunctionModelType, kQorUdmEqCustom);
  } else {
    // A custom equation that stayed behind would make the model a custom one again as soon as
    // somebody reads the record and writes it back. Who only says "custom", or nothing, keeps it.
    if (info.equation_type != kQorUdmEqCustom && info.equation_type != kQorUdmEqNone) {
      release_element(document, find_child(function, Tag::FunctionModelString));
      if (info.name == nullptr)
        release_element(document, find_child(function, Tag::DataObjectName));
    }
    set_tag_int(function, Tag::FunctionModelType, info.equation_type);
  }
  // A null name keeps the present one, except in the change to a built-in model above, where it
  // has just been released.
  if (info.name != nullptr) set_tag_string(function, Tag::DataObjectName, info.name);
  // Not tied to a mask, so the old coefficients are replaced each time. The caller has made sure
  // that the count isn't 0.
  set_coeffs(function, info.coefficient_count, info.coefficients, info.uncertainties);
}

void forget_function_plot(Change& change, uint32_t model_id,
                          uint32_t graph_id) NO_THREAD_SAFETY_ANALYSIS {
  // The plot of a function has the model's id in place of a trace column, which is how it is
  // recognised.
  if (Graph* graph = change.document().objects.Find<Graph>(graph_id)) {
    for (const _QorUdmPlotInfo& plot : *graph->plots()) {
      if (plot.trace_column_id != model_id) continue;
      qor_udm_page_graph_remove_trace(change, *graph, plot);
      // Has to leave the loop at once: the removal has replaced the list that the loop was walking
      // through.
      return;
    }
  }
  // Reached when the graph is gone as well as when it has no such plot. Neither stops the removal
  // of the function.
  UDM_LOG(kLogError, "Could not remove plotted func %u from graph %u. Ignoring.", model_id,
          graph_id);
}

}  // namespace
}  // namespace udm

using namespace udm;

// The three families have the same six functions.
#define HELPER_FUNCTIONS(name, family, Record)                                                \
  uint32_t qor_udm_page_graph_##name##_add(QorUdmDocumentId doc, uint32_t graph_id,           \
                                           const Record* info) {                              \
    return helper_add(doc, graph_id, family, info);                                           \
  }                                                                                           \
  bool qor_udm_page_graph_##name##_get_info(QorUdmDocumentId doc, uint32_t id, Record* out) { \
    return helper_get(doc, id, family, out);                                                  \
  }                                                                                           \
  bool qor_udm_page_graph_##name##_set_info(QorUdmDocumentId doc, uint32_t id,                \
                                            const Record* info) {                             \
    return helper_set(doc, id, family, info);                                                 \
  }                                                                                           \
  bool qor_udm_page_graph_##name##_remove(QorUdmDocumentId doc, uint32_t id) {                \
    return qor_udm_page_graph_helper_remove(doc, family.tag, id);                             \
  }                                                                                           \
  uint32_t qor_udm_page_graph_##name##_count(QorUdmDocumentId doc, uint32_t graph_id) {       \
    return child_count(doc, Tag::Page, family.tag, graph_id);                                 \
  }                                                                                           \
  uint32_t qor_udm_page_graph_##name##_get_nth(QorUdmDocumentId doc, uint32_t graph_id,       \
                                               uint32_t n) {                                  \
    return child_get_nth(doc, Tag::Page, family.tag, graph_id, n);                            \
  }
// Each line makes six functions, which pass on the family and hold no logic of their own. The
// graph's id given to count and get_nth limits them to the helpers of that graph.
HELPER_FUNCTIONS(integral, kIntegral, _QorUdmIntegralInfo)
HELPER_FUNCTIONS(statistics, kStatistics, _QorUdmStatisticsInfo)
HELPER_FUNCTIONS(gc_integral, kGCIntegral, _QorUdmGCIntegralInfo)
#undef HELPER_FUNCTIONS

uint32_t qor_udm_page_graph_function_model_add(QorUdmDocumentId doc, uint32_t graph_id,
                                               const _QorUdmFunctionInfo* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return 0;
  Change change(*document);
  // The model's id comes first, then one for the data set if it has to be made, then the helper's.
  // Only the model's is returned, and the other function_model calls expect that one.
  const uint32_t model_id = qor_udm_document_id_next(*document);
  Graph* graph = find_graph(*document, graph_id);
  // Tested before ensure_function_dataset, so a refused fit doesn't leave an empty hidden data set
  // behind. The columns tested are those that the fit was made from.
  if (graph == nullptr ||
      !qor_udm_page_graph_check_trace(*document, info->base_column_id, info->trace_column_id)) {
    return 0;
  }
  add_function(ensure_function_dataset(change), model_id, graph_id, *info);

  // Written after the function, and tied to two things: to the graph by SubordinateToID and to the
  // function by CurveFitFunctionID.
  xmlNodePtr helper =
      append_helper(*document, kFunctionHelper, qor_udm_document_id_next(*document), graph_id);
  add_fields(helper, info, kFunctionRangeFields);
  add_node_int(helper, Tag::CurveFitFunctionID, model_id);
  add_fields(helper, info, kFunctionLookFields);
  add_infobox_info(helper, info->info_box);

  // The curve is plotted on the left axis over the base of its data, with the model's id as trace.
  // That id is new, so it can't be a duplicate, and the result needs no look.
  qor_udm_page_graph_add_trace(*graph, {info->base_column_id, model_id, false});
  change.BumpAge(*graph);
  return model_id;
}

bool qor_udm_page_graph_function_model_get_info(QorUdmDocumentId doc, uint32_t model_id,
                                                _QorUdmFunctionInfo* out) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || out == nullptr) return false;
  *out = {};
  qor::ReaderLock lock(document->lock);
  // Both halves must be there. If either is missing, the answer is false and the record stays
  // empty.
  const xmlNode* helper = find_function_helper(*document, model_id);
  const xmlNode* function = find_function(*document, model_id);
  if (helper == nullptr || function == nullptr) return false;
  get_fields(helper, out, kFunctionRangeFields);
  get_fields(helper, out, kFunctionLookFields);
  out->info_box = get_infobox_info(helper);
  out->degree = !get_tag_bool(function, Tag::FunctionModelDegree);
  get_fields(function, out, kFunctionQualityFields);
  // Read before the equation, which is fetched only for a custom model.
  out->equation_type = get_tag_uint(function, Tag::FunctionModelType);
  // Files may still hold the equation of a custom fit that has become another model.
  if (out->equation_type == kQorUdmEqCustom)
    out->equation = get_tag_string(function, Tag::FunctionModelString);
  out->name = get_tag_string(function, Tag::DataObjectName);
  // Count and arrays are filled together; the arrays are among the members named in the record's
  // lifetime line at the end.
  fetch_parse_coeffs(function, &out->coefficient_count, &out->coefficients, &out->uncertainties);
  return true;
}

// The tests in the condition stand in a fixed order: set_infobox_info writes as well as refuses,
// so it comes after the missing elements and the empty list of coefficients have been ruled out.
bool qor_udm_page_graph_function_model_set_info(QorUdmDocumentId doc, uint32_t model_id,
                                                const _QorUdmFunctionInfo* info) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || info == nullptr) return false;
  Change change(*document);
  xmlNodePtr helper = find_function_helper(*document, model_id);
  xmlNodePtr function = find_function(*document, model_id);
  // Whatever refuses does so before the first write: half a fit would be saved as a whole one.
  if (helper == nullptr || function == nullptr || info->coefficient_count == 0 ||
      !set_infobox_info(helper, info->info_box)) {
    return false;
  }
  // From here on nothing turns back. Range and look go to the helper, the rest to the function.
  set_fields(helper, info, kFunctionRangeFields);
  set_fields(helper, info, kFunctionLookFields);
  set_function(*document, function, *info);
  bump_graph(change, get_tag_uint(helper, Tag::SubordinateToID));
  return true;
}

bool qor_udm_page_graph_function_model_remove(QorUdmDocumentId doc, uint32_t model_id) {
  DocumentRef document = get_document(doc);
  if (document == nullptr) return false;
  Change change(*document);
  xmlNodePtr helper = find_function_helper(*document, model_id);
  if (helper == nullptr) return false;
  // Read while the helper still exists; both the ageing and the search for the plot need it after
  // the release.
  const uint32_t graph_id = get_tag_uint(helper, Tag::SubordinateToID);
  // A helper without a graph is left alone together with its function, and the answer is true.
  if (graph_id == 0) {
    UDM_LOG(kLogError, "No graph_id?!");
    return true;
  }
  // If the function is missing, the helper stays and the answer is false, but the plot is still
  // taken off the graph.
  xmlNodePtr function = find_function(*document, model_id);
  if (function != nullptr) {
    release_element(*document, helper);
    release_element(*document, function);
    bump_graph(change, graph_id);
    // Asked after the function has been released, or it would be found itself and the data set
    // would never go. The hidden data set is removed with the last function in the document; a
    // function in another data set keeps it.
    const Dataset* dataset = find_function_dataset(*document);
    if (dataset != nullptr && !has_functions(*document)) {
      change.RemoveObject(dataset->id, kQorUdmNodeDataset);
    }
  }
  forget_function_plot(change, model_id, graph_id);
  // The element may be gone by now. The pointer is only compared with null and must not be
  // followed.
  return function != nullptr;
}

// Counts helpers and not functions, so a function without a helper doesn't appear here, just as
// get_nth doesn't find it.
uint32_t qor_udm_page_graph_function_model_count(QorUdmDocumentId doc, uint32_t graph_id) {
  return child_count(doc, Tag::Page, kFunctionHelper, graph_id);
}

uint32_t qor_udm_page_graph_function_model_get_nth(QorUdmDocumentId doc, uint32_t graph_id,
                                                   uint32_t n) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || graph_id == 0) return 0;
  qor::ReaderLock lock(document->lock);
  // A loop of its own, because the answer is the function's id from inside the helper and not the
  // id of the helper itself.
  for (xmlNodePtr helper : children(document->page, kFunctionHelper)) {
    if (get_tag_uint(helper, Tag::SubordinateToID) != graph_id) continue;
    // Counts n down over the helpers of this graph. For n = 1 the first match lowers it to 0, and
    // the second one is returned. With too few matches the loop runs out and gives 0.
    if (n-- == 0) return get_tag_uint(helper, Tag::CurveFitFunctionID);
  }
  return 0;
}

// Integrals and statistics name no members to release. The peak's compound name and the function's
// texts and arrays are named because their gets fill them.
UDM_RECORD_LIFETIME(qor_udm_integral_info_destroy, qor_udm_integral_info_free, _QorUdmIntegralInfo)
UDM_RECORD_LIFETIME(qor_udm_statistics_info_destroy, qor_udm_statistics_info_free,
                    _QorUdmStatisticsInfo)
UDM_RECORD_LIFETIME(qor_udm_gc_integral_info_destroy, qor_udm_gc_integral_info_free,
                    _QorUdmGCIntegralInfo, record->compound_name)
UDM_RECORD_LIFETIME(qor_udm_function_info_destroy, qor_udm_function_info_free, _QorUdmFunctionInfo,
                    record->equation, record->name, record->coefficients, record->uncertainties)
