#pragma once

// What is common to the objects of a document that are elements only: meters, fits, annotations,
// movies and their like. They have no entry in the index and are found by their "ID".

#include <cstdint>
#include <string>
#include <vector>

#include "document/internal/Document.h"
#include "document/internal/Text.h"
#include "document/qor_udm_lists.h"

namespace udm {

// Where the elements of one kind stand, and their name.
struct ElementKind {
  Tag section;  // Page, or Document for the root
  Tag tag;
};

// Appends an element that holds its "ID" to the section; a missing page is made.
xmlNodePtr append_object(QorUdmDocument& document, ElementKind kind, uint32_t id)
    REQUIRES(document.lock);

xmlNodePtr find_object(QorUdmDocument& document, ElementKind kind, uint32_t id)
    REQUIRES_SHARED(document.lock);

// Adds an object with a new id, which is the answer. `fill(element)` writes what follows the "ID".
template <class Record, class Fill>
uint32_t add_object(QorUdmDocumentId handle, ElementKind kind, const Record* record, Fill&& fill) {
  DocumentRef document = get_document(handle);
  if (document == nullptr || record == nullptr) return 0;
  Change change(*document);
  const uint32_t id = qor_udm_document_id_next(*document);
  fill(append_object(*document, kind, id));
  change.BumpAge();
  return id;
}

// Clears the record; `read(element)` fills it when there is such an object.
template <class Record, class Read>
bool get_object(QorUdmDocumentId handle, ElementKind kind, uint32_t id, Record* out, Read&& read) {
  DocumentRef document = get_document(handle);
  if (document == nullptr || out == nullptr) return false;
  *out = {};
  qor::ReaderLock lock(document->lock);
  const xmlNode* element = find_object(*document, kind, id);
  if (element == nullptr) return false;
  read(element);
  return true;
}

// All objects of the kind. `read(element, id, record)` fills each record.
template <class Record, class Read>
Objects<Record> get_all_objects(QorUdmDocumentId handle, ElementKind kind, Read&& read) {
  Objects<Record> all;
  const DocumentRef document = get_document(handle);
  if (document == nullptr) return all;
  qor::ReaderLock lock(document->lock);
  for (const xmlNode* element : children(section_element(*document, kind.section), kind.tag)) {
    const uint32_t id = get_tag_uint(element, Tag::ID);
    if (id != 0) read(element, id, &all.emplace_back(id, Record()).second);
  }
  return all;
}

// Answers `write(change, element)`, or false when there is no such object.
template <class Record, class Write>
bool set_object(QorUdmDocumentId handle, ElementKind kind, uint32_t id, const Record* record,
                Write&& write) {
  DocumentRef document = get_document(handle);
  if (document == nullptr || record == nullptr) return false;
  Change change(*document);
  xmlNodePtr element = find_object(*document, kind, id);
  return element != nullptr && write(change, element);
}

// The numbers in a child's text; none when there is no such child.
std::vector<uint32_t> get_tag_ids(const xmlNode* parent, Tag tag, Count count);
std::vector<double> get_tag_doubles(const xmlNode* parent, Tag tag, Count count);

// Two reals in a child's text. Reading leaves the values alone and answers false without the child.
std::string pair_text(double x, double y);
bool get_tag_pair(const xmlNode* parent, Tag tag, double* x, double* y);

// Replaces the element's child of the same name; without one the new child becomes the last.
void replace_child(Change& change, xmlNodePtr element, xmlNodePtr child);

// The coefficients of a fit with their uncertainties: two children, each a count and as many
// numbers. Adding none writes nothing; setting none is refused with false. Missing uncertainties
// are written as 0. Reading gives new arrays and the smaller of the two counts.
void add_coef_list(xmlNodePtr element, uint32_t count, const double* coefficients,
                   const double* uncertainties);
bool set_coeffs(xmlNodePtr element, uint32_t count, const double* coefficients,
                const double* uncertainties);
void fetch_parse_coeffs(const xmlNode* element, uint32_t* count, const double** coefficients,
                        const double** uncertainties);

}  // namespace udm
