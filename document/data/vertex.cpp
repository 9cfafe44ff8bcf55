/*
 * Treats several columns of a dataset as one vertex: creates them together, finds them again and
 * writes one row across them. What ties them together is a vertex id stored in each column, so a
 * lookup walks the dataset's columns in order and compares that id. Setting a row relies on this
 * lookup, and the order it yields decides which value goes to which column.
 */
#include <algorithm>

#include "document/internal/Column.h"

using namespace udm;

namespace {

constexpr uint32_t kMaxDimension = 3;

// Adds a column of the vertex for each record. A record's group is kept only where the caller
// allows it.
uint32_t create_vertex(QorUdmDocumentId document_id, uint32_t dataset,
                       std::span<_QorUdmDatacolumnInfo> records, bool keep_groups) {
  const DocumentRef document = get_document(document_id);
  if (!document) return 0;
  const uint32_t vertex = qor_udm_document_id_next(*document);
  // Taken by reference: the caller's records receive the group and vertex ids.
  for (_QorUdmDatacolumnInfo& record : records) {
    const uint32_t column = qor_udm_document_id_next(*document);
    // With groups kept, records of groups 0, 7 and 7 end up as one new group and twice 7.
    if (!keep_groups || record.group_id == 0) record.group_id = qor_udm_document_id_next(*document);
    record.vertex_id = vertex;
    if (!_qor_udm_datacolumn_add(*document, dataset, column, 0, false, &record)) return 0;
  }
  return vertex;
}

}  // namespace

// Every column gets a new group. A dimension of 5 is logged, then only the first three records are
// used.
uint32_t qor_udm_vertex_create(QorUdmDocumentId document, uint32_t dataset,
                               _QorUdmDatacolumnInfo records[], uint32_t dimension) {
  if (!records) return 0;
  if (dimension > kMaxDimension)
    UDM_LOG(kLogError, "Requested unsuported vertex dimension of %u", dimension);
  return create_vertex(document, dataset, {records, std::min(dimension, kMaxDimension)}, false);
}

// Has no upper limit on the count, unlike the function above.
uint32_t qor_udm_create_vertex_columns(QorUdmDocumentId document, uint32_t dataset,
                                       _QorUdmDatacolumnInfo records[], uint32_t count) {
  if (!records) return 0;
  return create_vertex(document, dataset, {records, count}, true);
}

bool qor_udm_vertex_get_columns(QorUdmDocumentId document_id, uint32_t dataset, uint32_t vertex,
                                uint32_t columns[], uint32_t dimension) {
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  // Asking for no columns succeeds even without an array.
  if (dimension == 0) return true;
  if (!columns) return false;
  qor::ReaderLock lock(document->lock);
  uint32_t found = 0;
  for (const Column* column : columns_in_order(*document, dataset)) {
    if (column->vertex_id != vertex) continue;
    columns[found++] = column->id;
    // Leaving here keeps the index below the dimension; further columns of the vertex are ignored.
    if (found == dimension) return true;
  }
  UDM_LOG(kLogError, "requested vertex dimension %u but found only %u", dimension, found);
  return false;
}

bool qor_udm_vertex_set_double(QorUdmDocumentId document, uint32_t dataset, uint32_t vertex,
                               uint32_t row, const double values[], uint32_t dimension,
                               bool quiet) {
  // Must precede the lookup, which fills a fixed array of three.
  if (dimension > kMaxDimension) {
    UDM_LOG(kLogError, "max supported vertex dimension is %u", kMaxDimension);
    return false;
  }
  if (!values) return false;
  uint32_t columns[kMaxDimension] = {};
  if (!qor_udm_vertex_get_columns(document, dataset, vertex, columns, dimension)) return false;
  // A failing cell doesn't stop the others: if the second of three fails, the third is still
  // attempted and the result is false.
  bool done = true;
  for (uint32_t i = 0; i < dimension; ++i)
    done &= qor_udm_datacell_set_double(document, columns[i], row, quiet, values[i]);
  return done;
}
