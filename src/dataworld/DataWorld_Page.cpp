// What the client asks about the document's page.

#include "document/qor_udm_page.h"
#include "src/dataworld/DataWorld.h"
#include "src/host/UdmRecord.h"

namespace qor {
namespace {

// How the client learns whether an object of the page is shown. The table and the notes have no id.
pp::VarDictionary Visibility(bool isVisible, uint32_t id = 0) {
  // An id of 0 leaves the key out instead of sending 0, so the same helper serves objects with and
  // without an id.
  pp::VarDictionary dictionary;
  if (id) dictionary.Set("id", static_cast<int32_t>(id));
  dictionary.Set("visible", isVisible);
  return dictionary;
}

}  // namespace

// Asks the document afresh on each call. An object whose info cannot be read is left out, so an
// array can be shorter than the matching count.
pp::VarDictionary DataWorld::GetPageAttributes() const {
  const uint32_t documentId = GetExperimentId();
  pp::VarArray graphs, videos, tables, notes;
  const uint32_t graphCount = qor_udm_page_graph_count(documentId);
  for (uint32_t i = 0; i < graphCount; ++i) {
    const uint32_t graphId = qor_udm_page_graph_get_nth(documentId, i);
    UdmRecord<_QorUdmGraphInfo, qor_udm_graph_info_destroy> graph;
    if (qor_udm_page_graph_get_info(documentId, graphId, graph.Clear()))
      graphs.Append(Visibility(graph->visible, graphId));
  }

  const uint32_t movieCount = qor_udm_page_movie_count(documentId);
  for (uint32_t i = 0; i < movieCount; ++i) {
    const uint32_t movieId = qor_udm_page_movie_get_nth(documentId, i);
    UdmRecord<_QorUdmMovieInfo, qor_udm_movie_info_destroy> movie;
    // The mask has to be set before the call; `visible` is the one field read from the record
    // afterwards.
    movie->mask = kQorUdmMovieMaskVisible;
    if (qor_udm_page_movie_get_info(documentId, movieId, &*movie))
      videos.Append(Visibility(movie->visible, movieId));
  }

  _QorUdmTableInfo table;
  // The table and the notes give one entry each at most. When the read fails, the array stays
  // empty.
  if (qor_udm_page_table_get_info(documentId, 0, &table)) tables.Append(Visibility(table.visible));
  _QorUdmNotesPageInfo page;
  page.mask = kQorUdmNotesVisible;
  if (qor_udm_page_notes_get(documentId, &page)) notes.Append(Visibility(page.visible));

  // Each array is set even when it is empty, so the client finds every key and sees absent objects
  // as an empty list.
  pp::VarDictionary attributes;
  attributes.Set("meters", mHost.DescribeMeters());
  attributes.Set("graphs", graphs);
  attributes.Set("tables", tables);
  attributes.Set("videos", videos);
  attributes.Set("notes", notes);
  return attributes;
}

}  // namespace qor
