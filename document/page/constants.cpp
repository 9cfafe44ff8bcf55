// Math constants and custom curve fits, which stand directly in the document.

#include <algorithm>

#include "document/internal/PageObjects.h"
#include "document/internal/Records.h"
#include "document/qor_udm_page.h"

namespace udm {
namespace {

constexpr ElementKind kMathConstant = {Tag::Document, Tag::MathConstant};

constexpr Field kConstantFields[] = {
    UDM_FIELD(_QorUdmMathConstant, value, ~0ull, MathConstantValue),
    UDM_FIELD(_QorUdmMathConstant, increment, ~0ull, MathConstantIncrement),
    UDM_FIELD(_QorUdmMathConstant, num_places, ~0ull, MathConstantNumPlaces),
    UDM_FIELD(_QorUdmMathConstant, editable, ~0ull, MathConstantEditable),
    UDM_FIELD(_QorUdmMathConstant, units, ~0ull, MathConstantUnits),
    UDM_FIELD(_QorUdmMathConstant, name, ~0ull, MathConstantName),
};

std::vector<const char*> texts_of(const xmlNode* parent, Tag tag) {
  std::vector<const char*> texts;
  for (xmlNodePtr child : children(parent, tag)) {
    std::string scratch;
    texts.push_back(new_text(text_of(child, scratch)));
  }
  return texts;
}

// Keeps the first `count` texts.
const char* const* take(std::vector<const char*>& texts, size_t count) {
  for (size_t i = count; i < texts.size(); ++i) release_members(texts[i]);
  texts.resize(count);
  return new_array(texts);
}

}  // namespace
}  // namespace udm

using namespace udm;

// ---- Math constants ----

uint32_t qor_udm_math_constant_add(QorUdmDocumentId doc, const _QorUdmMathConstant* constant) {
  return add_object(doc, kMathConstant, constant,
                    [&](xmlNodePtr element) { add_fields(element, constant, kConstantFields); });
}

bool qor_udm_math_constant_set_info(QorUdmDocumentId doc, uint32_t id,
                                    const _QorUdmMathConstant* constant) {
  return set_object(doc, kMathConstant, id, constant, [&](Change& change, xmlNodePtr element) {
    _QorUdmMathConstant complete = *constant;
    if (complete.units == nullptr) complete.units = "";
    if (complete.name == nullptr) complete.name = "";
    set_fields(element, &complete, kConstantFields);
    change.BumpAge();
    return true;
  });
}

bool qor_udm_math_constant_get_info(QorUdmDocumentId doc, uint32_t id, _QorUdmMathConstant* out) {
  return get_object(doc, kMathConstant, id, out,
                    [&](const xmlNode* element) { get_fields(element, out, kConstantFields); });
}

uint32_t qor_udm_math_constant_count(QorUdmDocumentId doc) {
  return child_count(doc, kMathConstant.section, kMathConstant.tag, 0);
}

uint32_t qor_udm_math_constant_get_nth(QorUdmDocumentId doc, uint32_t n) {
  return child_get_nth(doc, kMathConstant.section, kMathConstant.tag, 0, n);
}

bool qor_udm_math_constant_remove(QorUdmDocumentId doc, uint32_t id) {
  return remove_child(doc, kMathConstant.section, kMathConstant.tag, id, Age::kBump);
}

UDM_RECORD_LIFETIME(qor_udm_math_constant_destroy, qor_udm_math_constant_free, _QorUdmMathConstant,
                    record->units, record->name)

// ---- Custom curve fits ----

bool qor_udm_add_custom_curve_fit(QorUdmDocumentId doc, const char* name, const char* expression) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || name == nullptr || expression == nullptr) return false;
  Change change(*document);
  add_node(document->root, Tag::CustomCurveFit, name);
  add_node(document->root, Tag::CustomCurveFitDescription, expression);
  change.HideChange();
  return true;
}

bool qor_udm_get_custom_curve_fits(QorUdmDocumentId doc, _QorUdmCustomFits* out) {
  DocumentRef document = get_document(doc);
  if (document == nullptr || out == nullptr) return false;
  qor::ReaderLock lock(document->lock);
  std::vector<const char*> names = texts_of(document->root, Tag::CustomCurveFit);
  std::vector<const char*> expressions = texts_of(document->root, Tag::CustomCurveFitDescription);
  const size_t count = std::min(names.size(), expressions.size());
  if (names.size() != expressions.size() && count != 0) {
    UDM_LOG(kLogError, "Custom Curve fit size mismatch: name_count=%d, expr_count=%d",
            static_cast<int>(names.size()), static_cast<int>(expressions.size()));
  }
  const char* const* paired_names = take(names, count);
  const char* const* paired_expressions = take(expressions, count);
  if (count != 0) *out = {paired_names, paired_expressions, count};
  return true;
}

void qor_udm_custom_fits_destroy(_QorUdmCustomFits* fits) {
  if (fits == nullptr) return;
  for (size_t i = 0; i < fits->count; ++i) {
    std::free(const_cast<char*>(fits->names[i]));
    std::free(const_cast<char*>(fits->expressions[i]));
  }
  std::free(const_cast<const char**>(fits->names));
  std::free(const_cast<const char**>(fits->expressions));
  *fits = {};
}

void qor_udm_custom_fits_free(_QorUdmCustomFits* fits) {
  qor_udm_custom_fits_destroy(fits);
  std::free(fits);
}
