/*
 * Checks that changes which leave a document's age alone at first are still counted when the age
 * is settled. The test builds a meter, a column and a graph with an integral, and settles the age
 * so that nothing from this setup is pending. Then it runs a table of changes one after another on
 * the same document, so each starts from what the ones before have left.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "document/qor_udm.h"
#include "tests/document/DataFixture.h"

// What a user would lose if nobody saved a document whose age is the same.
TEST(HiddenChanges, RaiseTheAgeOnceItIsSettled) {
  const TestDocument document;
  const _QorUdmMeterInfo meter;
  const uint32_t first_meter = qor_udm_page_meter_add(document, &meter);
  const uint32_t column = AddColumn(document, AddDataset(document, "Run 1"), "Temp", {1, 2});
  const _QorUdmGraphInfo graph_info;
  const uint32_t graph = qor_udm_page_graph_add(document, &graph_info);
  const _QorUdmIntegralInfo integral_info;
  const uint32_t integral = qor_udm_page_graph_integral_add(document, graph, &integral_info);
  // The graph goes but the id of its integral is kept, because one of the changes removes that
  // integral after its graph is gone.
  ASSERT_TRUE(qor_udm_page_graph_remove(document, graph));
  qor_udm_document_settle_age(document);

  const std::vector<std::pair<std::string, std::function<bool()>>> changes = {
      {"notes",
       [&] {
         _QorUdmNotesPageInfo notes;
         notes.text = "n";
         return qor_udm_page_notes_set(document, &notes);
       }},
      {"custom fit", [&] { return qor_udm_add_custom_curve_fit(document, "name", "A*x"); }},
      {"new meter", [&] { return qor_udm_page_meter_add(document, &meter) != 0; }},
      {"meter removed", [&] { return qor_udm_page_meter_remove(document, first_meter); }},
      {"integral of a removed graph",
       [&] { return qor_udm_page_graph_integral_remove(document, integral); }},
      {"row struck", [&] { return qor_udm_datacell_set_struck(document, column, true, 1); }},
      {"quiet value", [&] { return qor_udm_datacell_set_double(document, column, 1, true, 3); }},
  };
  for (const auto& [name, change] : changes) {
    SCOPED_TRACE(name);
    const uint32_t age = qor_udm_document_age(document);
    EXPECT_TRUE(change());
    EXPECT_EQ(qor_udm_document_age(document), age);
    qor_udm_document_settle_age(document);
    // The first settling counts the pending change, so an age of 7 becomes 8. The second finds
    // nothing pending and must leave it at 8.
    EXPECT_EQ(qor_udm_document_age(document), age + 1);
    qor_udm_document_settle_age(document);
    EXPECT_EQ(qor_udm_document_age(document), age + 1);
  }
}
