#pragma once

// What the objects of a document's page share. Callers hold the document's lock: for writing where
// something is added or set.

#include <vector>

#include "document/internal/Document.h"

namespace udm {

// Create the page, and the data table with this id (0: the document's own), unless they exist.
void ensure_page_node(QorUdmDocument& document) REQUIRES(document.lock);
void ensure_table_node(QorUdmDocument& document, uint32_t table_id) REQUIRES(document.lock);

// Builds the data table's element anew from the document's data sets and columns.
void qor_udm_page_table_fixup(QorUdmDocument& document) REQUIRES(document.lock);

// The columns that the data table lists, in its order: the newest ordinary data set first, its
// columns in ascending order of their ids.
std::vector<uint32_t> table_columns(const QorUdmDocument& document) REQUIRES_SHARED(document.lock);

// The "InfoBox" child of an element. A place that can't be read is -1. Setting one that doesn't
// exist is logged and false.
void add_infobox_info(xmlNodePtr parent, const _QorUdmInfoBoxInfo& info);
bool set_infobox_info(xmlNodePtr parent, const _QorUdmInfoBoxInfo& info);
_QorUdmInfoBoxInfo get_infobox_info(const xmlNode* parent);

// A point in a child of its own, such as "Vertex1".
void add_vertex(xmlNodePtr parent, Tag tag, double x, double y);
bool set_vertex(xmlNodePtr parent, Tag tag, double x, double y);
void get_vertex(const xmlNode* parent, Tag tag, double* x, double* y);

// The "Appearances" element of an annotation or a data mark: where it is shown on which graph.
// `appearance_info_to_node` makes one that isn't in the tree yet. Reading takes the element that
// holds "Appearances" and gives a new array; false, with a log line, when there is none in it.
xmlNodePtr appearance_info_to_node(xmlDocPtr xml, uint32_t count,
                                   const _QorUdmMultiGraphAppearance* appearances);
bool appearance_node_to_info(const xmlNode* parent, uint32_t* count,
                             const _QorUdmMultiGraphAppearance** appearances);

// For a debugger: prints the element, its following siblings and all below them on standard output.
void _dump_node(const xmlNode* element, int depth);

}  // namespace udm
