/*
 * Checks which columns the data table of a saved document lists and in what order, by looking for
 * pieces of the saved text.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "tests/document/DataFixture.h"

using testing::HasSubstr;
using testing::Not;

namespace {

std::string Row(uint32_t column) {
  return "<TableColumn>" + std::to_string(column) + " 0.9</TableColumn>\n      ";
}

}  // namespace

TEST(DataTable, ListsTheNewestOrdinaryDatasetFirst) {
  const TestDocument document;
  const uint32_t first = AddDataset(document, "Run");
  const uint32_t second = AddDataset(document, "Run");
  const uint32_t hidden = AddDataset(document, "FFT", kQorUdmDatasetFFT);
  const uint32_t a = AddColumn(document, first, "a");
  const uint32_t b = AddColumn(document, second, "b");
  const uint32_t c = AddColumn(document, first, "c");
  const uint32_t never = AddColumn(document, hidden, "never");
  const std::string text = document.Text();
  // The second dataset is newer, so b comes before a and c, which keep the order they were added
  // in. The piece for c stops at its bracket, without the line break and indent that Row adds.
  EXPECT_THAT(text, HasSubstr(Row(b) + Row(a) + "<TableColumn>" + std::to_string(c) + " 0.9<"));
  // The opening tag takes 13 of the 20 characters. For id 12 the piece ends with 0.9 and one
  // bracket.
  EXPECT_THAT(text, Not(HasSubstr(Row(never).substr(0, 20))));

  ASSERT_TRUE(qor_udm_datacolumn_remove(document, a));
  EXPECT_THAT(document.Text(), Not(HasSubstr("<TableColumn>" + std::to_string(a) + " ")));
}
