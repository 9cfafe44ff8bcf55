// What a user lays over a graph or a movie by hand: manual fits and measurement tools.

#include "document/internal/Page.h"
#include "document/internal/PageObjects.h"
#include "document/internal/Records.h"
#include "document/qor_udm_page.h"

namespace udm {
namespace {

// ---- Manual fits ----

constexpr ElementKind kManualFit = {Tag::Page, Tag::ManualFit};

// The equation and its coefficients stand between what is fitted and how well.
constexpr Field kFitFields[] = {
    UDM_FIELD(_QorUdmManualFitInfo, graph_id, kQorUdmManualFitMaskGraph, GraphId),
    UDM_FIELD(_QorUdmManualFitInfo, base_column_id, kQorUdmManualFitMaskColumns, BaseColumnId),
    UDM_FIELD(_QorUdmManualFitInfo, trace_column_id, kQorUdmManualFitMaskColumns, TraceColumnId),
    UDM_FIELD(_QorUdmManualFitInfo, fit_type, kQorUdmManualFitMaskType, Type),
    UDM_FIELD(_QorUdmManualFitInfo, custom_equation, kQorUdmManualFitMaskCustomEquation, CustomEQ),
};
// Like kFitFields, this table serves add, get and set alike; the calls differ only in whether a
// mask is passed, so a new row here reaches the three of them at once.
constexpr Field kFitQualityFields[] = {
    UDM_FIELD(_QorUdmManualFitInfo, rmse, kQorUdmManualFitMaskRmse, RMSE),
    UDM_FIELD(_QorUdmManualFitInfo, correlation, kQorUdmManualFitMaskCorrelation, Correlation),
    UDM_FIELD(_QorUdmManualFitInfo, show_uncertainty, kQorUdmManualFitMaskShowUncertainty,
              ShowUncertainty),
};

// Null when everything could be written, else what went wrong.
const char* set_manual_fit(xmlNodePtr element, const _QorUdmManualFitInfo& info) {
  // The mask alone decides whether coefficients are touched. Without the bit, a count of 0 is no
  // error and the element keeps the coefficients it has.
  const bool sets_coefficients = (info.mask & kQorUdmManualFitMaskCoefficients) != 0;
  // Refused before the first write, so a set that asks for coefficients but brings none leaves the
  // element as it was.
  if (sets_coefficients && info.coefficient_count == 0) return "Could not set manual fit coeffs.";
  // The equation is in this table, hence the wording of the failure. The early return keeps new
  // coefficients from being stored next to an equation that was refused.
  if (!set_fields(element, &info, kFitFields, info.mask)) {
    return "Could not set manual fit custom eq.";
  }
  if (sets_coefficients) {
    set_coeffs(element, info.coefficient_count, info.coefficients, info.uncertainties);
  }
  set_fields(element, &info, kFitQualityFields, info.mask);
  if ((info.mask & kQorUdmManualFitMaskInfoBox) && !set_infobox_info(element, info.info_box)) {
    return "Could not set manual fit infobox.";
  }
  return nullptr;
}

// ---- Measurement tools ----

constexpr ElementKind kMeasurementTool = {Tag::Page, Tag::MeasurementTool};

constexpr Field kToolFields[] = {
    UDM_FIELD(_QorUdmMeasurementTool, movie_id, kQorUdmMeasurementToolMaskMovie, MovieId),
    UDM_FIELD(_QorUdmMeasurementTool, type, kQorUdmMeasurementToolMaskType, Type),
};

// Ties a mask bit to a child element, to the two members of the record that feed it and to the
// text for a failure. Add, get and set loop over the same rows, so a vertex can't be written by
// one and overlooked by another.
struct ToolVertex {
  uint32_t mask;
  Tag tag;
  // Pointers to members, so one row works in both directions: info.*vertex.x reads the number to
  // be written, and &(out->*vertex.x) gives the address to read it into.
  double _QorUdmMeasurementTool::*x;
  double _QorUdmMeasurementTool::*y;
  const char* failure;
};
constexpr ToolVertex kToolVertices[] = {
    {kQorUdmMeasurementToolMaskVertex1, Tag::Vertex1, &_QorUdmMeasurementTool::vertex1_x,
     &_QorUdmMeasurementTool::vertex1_y, "Could not set meas tool v1."},
    {kQorUdmMeasurementToolMaskVertex2, Tag::Vertex2, &_QorUdmMeasurementTool::vertex2_x,
     &_QorUdmMeasurementTool::vertex2_y, "Could not set meas tool v2."},
    {kQorUdmMeasurementToolMaskVertex3, Tag::Vertex3, &_QorUdmMeasurementTool::vertex3_x,
     &_QorUdmMeasurementTool::vertex3_y, "Could not set meas tool v3."},
};

// Null means success, as with set_manual_fit. Vertices whose bit is missing are passed over: with
// the bits for 1 and 3 set, the second keeps its place. The loop ends at the first vertex that
// can't be written, and its row supplies the message.
const char* set_measurement_tool(xmlNodePtr element, const _QorUdmMeasurementTool& info) {
  set_fields(element, &info, kToolFields, info.mask);
  for (const ToolVertex& vertex : kToolVertices) {
    if ((info.mask & vertex.mask) &&
        !set_vertex(element, vertex.tag, info.*vertex.x, info.*vertex.y)) {
      return vertex.failure;
    }
  }
  return nullptr;
}

// Reads the whole record and consults no mask. The unnamed id is needed because get_all_objects is
// handed this function as it stands; the single get goes through a lambda and passes the id along
// for the same signature.
void get_manual_fit(const xmlNode* element, uint32_t, _QorUdmManualFitInfo* out) {
  get_fields(element, out, kFitFields);
  fetch_parse_coeffs(element, &out->coefficient_count, &out->coefficients, &out->uncertainties);
  get_fields(element, out, kFitQualityFields);
  out->info_box = get_infobox_info(element);
}

// Asks for three vertices whatever the tool's type is; a caller has to look at the type to know
// which of them count.
void get_measurement_tool(const xmlNode* element, uint32_t, _QorUdmMeasurementTool* out) {
  get_fields(element, out, kToolFields);
  for (const ToolVertex& vertex : kToolVertices) {
    get_vertex(element, vertex.tag, &(out->*vertex.x), &(out->*vertex.y));
  }
}

// Both families answer a set alike.
bool finish_set(Change& change, uint32_t mask, const char* failure) {
  // The setter has already run when this is entered, since its result is an argument. A failure is
  // logged and ages nothing. A mask of 0 is a success that changed nothing: the answer is true,
  // but the age stays.
  if (failure != nullptr) {
    UDM_LOG(kLogAllocation, "%s", failure);
    return false;
  }
  if (mask != 0) change.BumpAge();
  return true;
}

}  // namespace
}  // namespace udm

using namespace udm;

// An add passes no mask to add_fields, so info->mask has no say in what is written here. A caller
// who fills in only some members still gets the others written from the record.
uint32_t qor_udm_page_manual_fit_add(QorUdmDocumentId doc, const _QorUdmManualFitInfo* info) {
  return add_object(doc, kManualFit, info, [&](xmlNodePtr element) {
    add_fields(element, info, kFitFields);
    add_coef_list(element, info->coefficient_count, info->coefficients, info->uncertainties);
    add_fields(element, info, kFitQualityFields);
    add_infobox_info(element, info->info_box);
  });
}

bool qor_udm_page_manual_fit_get(QorUdmDocumentId doc, uint32_t id, _QorUdmManualFitInfo* out) {
  return get_object(doc, kManualFit, id, out,
                    [&](const xmlNode* element) { get_manual_fit(element, id, out); });
}

// Uses the same reader as the single get, so a record looks the same whichever way it was fetched.
Objects<_QorUdmManualFitInfo> udm::AllManualFits(QorUdmDocumentId document) {
  return get_all_objects<_QorUdmManualFitInfo>(document, kManualFit, get_manual_fit);
}

bool qor_udm_page_manual_fit_set(QorUdmDocumentId doc, uint32_t id,
                                 const _QorUdmManualFitInfo* info) {
  return set_object(doc, kManualFit, id, info, [&](Change& change, xmlNodePtr element) {
    return finish_set(change, info->mask, set_manual_fit(element, *info));
  });
}

// Three vertices are written whatever the mask or the type says, which gives a later set or get
// the same layout for each tool.
uint32_t qor_udm_page_measurement_tool_add(QorUdmDocumentId doc,
                                           const _QorUdmMeasurementTool* info) {
  return add_object(doc, kMeasurementTool, info, [&](xmlNodePtr element) {
    add_fields(element, info, kToolFields);
    for (const ToolVertex& vertex : kToolVertices) {
      add_vertex(element, vertex.tag, info->*vertex.x, info->*vertex.y);
    }
  });
}

bool qor_udm_page_measurement_tool_get(QorUdmDocumentId doc, uint32_t id,
                                       _QorUdmMeasurementTool* out) {
  return get_object(doc, kMeasurementTool, id, out,
                    [&](const xmlNode* element) { get_measurement_tool(element, id, out); });
}

Objects<_QorUdmMeasurementTool> udm::AllMeasurementTools(QorUdmDocumentId document) {
  return get_all_objects<_QorUdmMeasurementTool>(document, kMeasurementTool, get_measurement_tool);
}

bool qor_udm_page_measurement_tool_set(QorUdmDocumentId doc, uint32_t id,
                                       const _QorUdmMeasurementTool* info) {
  return set_object(doc, kMeasurementTool, id, info, [&](Change& change, xmlNodePtr element) {
    return finish_set(change, info->mask, set_measurement_tool(element, *info));
  });
}

// The 0 stands where the helpers of a graph pass the id of their graph. Manual fits and
// measurement tools are counted without one, so n in get_nth runs over the page's whole stock of
// that kind.
#define CHILD_FUNCTIONS(name, kind)                                          \
  bool qor_udm_page_##name##_remove(QorUdmDocumentId doc, uint32_t id) {     \
    return remove_child(doc, kind.section, kind.tag, id, Age::kBump);        \
  }                                                                          \
  uint32_t qor_udm_page_##name##_get_count(QorUdmDocumentId doc) {           \
    return child_count(doc, kind.section, kind.tag, 0);                      \
  }                                                                          \
  uint32_t qor_udm_page_##name##_get_nth(QorUdmDocumentId doc, uint32_t n) { \
    return child_get_nth(doc, kind.section, kind.tag, 0, n);                 \
  }
// The first argument is pasted into the function names and the second supplies section and tag,
// giving for example qor_udm_page_manual_fit_remove for kManualFit.
CHILD_FUNCTIONS(manual_fit, kManualFit)
CHILD_FUNCTIONS(measurement_tool, kMeasurementTool)
#undef CHILD_FUNCTIONS

UDM_RECORD_LIFETIME(qor_udm_manual_fit_destroy, qor_udm_manual_fit_free, _QorUdmManualFitInfo,
                    record->custom_equation, record->coefficients, record->uncertainties)
