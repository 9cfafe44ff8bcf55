/*
 * Adds, finds and edits the elements of page objects, and converts number lists between their text
 * in the tree and arrays. Coefficient lists carry their own count as the first number, which the
 * writers put there and parse_coeff_list takes off and checks. Coefficients and uncertainties are
 * written as a pair of lists with the same count, and reading them back yields a count that both
 * lists can satisfy.
 */
#include "document/internal/PageObjects.h"

#include <algorithm>

#include "document/internal/Page.h"
#include "src/platform/Numbers.h"

namespace udm {
namespace {

std::string child_text(const xmlNode* parent, Tag tag, bool* found) {
  const xmlNode* child = find_child(parent, tag);
  *found = child != nullptr;
  if (child == nullptr) return {};
  std::string scratch;
  // Copied before scratch goes out of scope, since the text may lie in it.
  return std::string(text_of(child, scratch));
}

// Null values are written as zeros, so the numbers that follow always match the count in front.
std::string coefficient_text(uint32_t count, const double* values) {
  std::string text = std::to_string(count);
  for (uint32_t i = 0; i < count; ++i) {
    text += ' ';
    qor::AppendDouble(text, values != nullptr ? values[i] : 0, 17);
  }
  return text;
}

// The text "3 1.5 2.5" promises three numbers but has two: that is logged and both are returned.
// From "2 1 2 3" the surplus 3 is dropped without a log line.
std::vector<double> parse_coeff_list(const xmlNode* element, Tag tag) {
  std::vector<double> numbers = get_tag_doubles(element, tag, Count::kWithout);
  if (numbers.empty()) return {};
  const uint32_t expected = qor::SaturateCast<uint32_t>(numbers.front());
  numbers.erase(numbers.begin());
  if (numbers.size() < expected) {
    UDM_LOG(kLogError, "Expected to read %d coeffs, only %d read.", expected,
            static_cast<int>(numbers.size()));
  }
  // Taking the smaller size means the list is only ever shortened, never padded with zeros.
  numbers.resize(std::min<size_t>(numbers.size(), expected));
  return numbers;
}

}  // namespace

xmlNodePtr append_object(QorUdmDocument& document, ElementKind kind, uint32_t id) {
  // Has to come before section_element, which is asked for the page's element below.
  if (kind.section == Tag::Page) ensure_page_node(document);
  xmlNodePtr element =
      xmlAddChild(section_element(document, kind.section), new_element(document.xml, kind.tag));
  add_node_int(element, Tag::ID, id);
  document.forget_found();
  return element;
}

xmlNodePtr find_object(QorUdmDocument& document, ElementKind kind, uint32_t id) {
  return find_child_with(section_element(document, kind.section), kind.tag, Tag::ID, id);
}

std::vector<uint32_t> get_tag_ids(const xmlNode* parent, Tag tag, Count count) {
  bool found;
  const std::string text = child_text(parent, tag, &found);
  return found ? parse_id_list(text.c_str(), count) : std::vector<uint32_t>();
}

std::vector<double> get_tag_doubles(const xmlNode* parent, Tag tag, Count count) {
  bool found;
  const std::string text = child_text(parent, tag, &found);
  return found ? parse_double_list(text.c_str(), count) : std::vector<double>();
}

std::string pair_text(double x, double y) {
  return qor::FormatDouble(x, 17) + ' ' + qor::FormatDouble(y, 17);
}

// True means that the element exists, not that both numbers were read. With the text "4" only x is
// set and y keeps its value, so callers should initialise both.
bool get_tag_pair(const xmlNode* parent, Tag tag, double* x, double* y) {
  if (find_child(parent, tag) == nullptr) return false;
  const std::vector<double> values = get_tag_doubles(parent, tag, Count::kWithout);
  if (!values.empty()) *x = values[0];
  if (values.size() > 1) *y = values[1];
  return true;
}

void replace_child(Change& change, xmlNodePtr element, xmlNodePtr child) NO_THREAD_SAFETY_ANALYSIS {
  const Tag tag = qor_udm_tag_to_type(reinterpret_cast<const char*>(child->name));
  // Looked up before the new child is linked in, or the search could find the new one.
  xmlNodePtr old = find_child(element, tag);
  if (old == nullptr) {
    xmlAddChild(element, child);
    return;
  }
  // The old element marks the place, so the new one is linked behind it before it is released; the
  // order among the siblings stays the same.
  xmlAddNextSibling(old, child);
  release_element(change.document(), old);
}

void add_coef_list(xmlNodePtr element, uint32_t count, const double* coefficients,
                   const double* uncertainties) {
  if (count == 0) return;
  add_node(element, Tag::FunctionCoefficientArray, coefficient_text(count, coefficients));
  add_node(element, Tag::FunctionCoefficientUncertaintyArray,
           coefficient_text(count, uncertainties));
}

bool set_coeffs(xmlNodePtr element, uint32_t count, const double* coefficients,
                const double* uncertainties) {
  // An empty list is refused and the stored ones stay as they are, whereas add_coef_list just
  // writes nothing.
  if (count == 0) return false;
  return set_tag_string(element, Tag::FunctionCoefficientArray,
                        coefficient_text(count, coefficients)) &&
         set_tag_string(element, Tag::FunctionCoefficientUncertaintyArray,
                        coefficient_text(count, uncertainties));
}

// The count is the smaller of the two sizes, while each array is made from its whole list: 3
// coefficients and 2 uncertainties give a count of 2. If one list is missing, the count is 0.
void fetch_parse_coeffs(const xmlNode* element, uint32_t* count, const double** coefficients,
                        const double** uncertainties) {
  const std::vector<double> values = parse_coeff_list(element, Tag::FunctionCoefficientArray);
  const std::vector<double> errors =
      parse_coeff_list(element, Tag::FunctionCoefficientUncertaintyArray);
  if (values.size() != errors.size()) {
    UDM_LOG(kLogError, "Mistmatch between n_coeffs (%d) and n_uncerts (%d)",
            static_cast<int>(values.size()), static_cast<int>(errors.size()));
  }
  *count = static_cast<uint32_t>(std::min(values.size(), errors.size()));
  *coefficients = new_array(values);
  *uncertainties = new_array(errors);
}

}  // namespace udm
