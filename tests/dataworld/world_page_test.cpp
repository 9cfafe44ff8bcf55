// What the client asks about the page and the sources of a document.

#include <gtest/gtest.h>

#include "document/qor_udm_page.h"
#include "src/host/NaClJSON.h"
#include "tests/dataworld/Model.h"

namespace qor {
namespace {

// The same text for the same value, however it is written.
std::string Normal(const std::string& json) {
  // Parsing and writing again gives the expected text the layout of the writer that also produces
  // the actual text, so a plain string comparison is enough.
  return NaClJSON::ToJSON(NaClJSON::ToVar(json));
}

// Graphs and movies are listed with id and visibility, in the order they were added; notes and
// tables have no id in their entries. A kind without objects, here the meters, still appears as an
// empty list.
TEST(WorldPage, SaysWhichObjectsAreShown) {
  Model model;
  const uint32_t document = model.experiment->GetId();
  _QorUdmGraphInfo graph;
  graph.visible = true;
  const uint32_t shownGraph = qor_udm_page_graph_add(document, &graph);
  // The same info is used again with one field changed, so the two graphs differ in visibility
  // alone.
  graph.visible = false;
  const uint32_t hiddenGraph = qor_udm_page_graph_add(document, &graph);
  _QorUdmMovieInfo movie;
  movie.dataset_id = model.dataSet->GetId();
  movie.visible = true;
  const uint32_t movieId = qor_udm_page_movie_add(document, &movie);
  _QorUdmNotesPageInfo notes;
  notes.visible = true;
  notes.mask = kQorUdmNotesVisible;
  qor_udm_page_notes_set(document, &notes);
  _QorUdmTableInfo table;
  // Whether a new document has a table is asked and not assumed, and the expected text below
  // follows the answer.
  const bool hasTable = qor_udm_page_table_get_info(document, 0, &table);

  const auto entry = [](uint32_t id, const char* visible) {
    return "{\"id\": " + std::to_string(id) + ", \"visible\": " + visible + "}";
  };
  EXPECT_EQ(NaClJSON::ToJSON(model.world.GetPageAttributes()),
            Normal("{\"meters\": [], \"graphs\": [" + entry(shownGraph, "true") + "," +
                   entry(hiddenGraph, "false") + "], \"videos\": [" + entry(movieId, "true") +
                   "], \"notes\": [{\"visible\": true}], \"tables\": [" +
                   (hasTable ? std::string("{\"visible\": ") + (table.visible ? "true}" : "false}")
                             : "") +
                   "]}"));
}

// The id 0 asks for whichever relay the document has. A source of another type and an unknown id
// such as 4711 both give an empty object and not an error.
TEST(WorldPage, FindsTheSourceOfRelayedData) {
  Model model;
  const uint32_t document = model.experiment->GetId();
  const auto source = [&](uint32_t id) {
    return NaClJSON::ToJSON(model.world.GetDataRelaySource(id));
  };
  _QorUdmSourceInfo other;
  other.type = kQorUdmSourceSoft;
  const uint32_t otherId = qor_udm_source_add(document, &other);
  // This has to be asked before the relay is added: with just a soft source present, 0 finds
  // nothing.
  EXPECT_EQ(source(0), Normal("{}"));

  _QorUdmSourceInfo relay;
  relay.type = kQorUdmSourceDataRelay;
  relay.relay_address = "http://relay";
  const uint32_t relayId = qor_udm_source_add(document, &relay);
  const std::string expected =
      Normal(R"({"uri": "http://relay", "sourceId": )" + std::to_string(relayId) + "}");
  EXPECT_EQ(source(0), expected);
  EXPECT_EQ(source(relayId), expected);
  EXPECT_EQ(source(otherId), Normal("{}"));
  EXPECT_EQ(source(4711), Normal("{}"));
}

}  // namespace
}  // namespace qor
