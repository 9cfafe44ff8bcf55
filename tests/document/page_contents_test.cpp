/*
 * Checks what a document holds besides its graphs: named blocks, data marks, custom curve fits and
 * math constants. Each test adds entries to a fresh document, then reads, changes or removes them,
 * in several cases also in a copy made from the text, so that both the live state and the saved
 * form are covered. What the get calls hand out is released by the matching destroy function, and
 * copies are freed at the end of the test.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "document/qor_udm_page.h"
#include "tests/document/PageElements.h"

using testing::ElementsAre;

namespace {

// Returns the text of a block, or "(none)" if there is no such block or it has no text. The text
// is copied into the string before the record is destroyed. The destroy call also runs after a
// failed get.
std::string Block(QorUdmDocumentId document, const char* name) {
  _QorUdmBlockInfo block;
  const std::string info =
      qor_udm_block_info_get(document, name, &block) && block.info ? block.info : "(none)";
  qor_udm_block_info_destroy(&block);
  return info;
}

}  // namespace

TEST(Blocks, AreFoundByTheirWholeName) {
  const TestDocument document;
  _QorUdmBlockInfo* all = nullptr;
  // Starts at 9 so that the 0 expected below proves the call has written it.
  uint32_t count = 9;
  EXPECT_TRUE(qor_udm_block_info_get_all(document, &all, &count));
  EXPECT_EQ(count, 0);

  // Names that differ only after hundreds of characters, and one with a quote in it.
  const std::string one = std::string(600, 'n') + "1 'quoted'";
  const std::string two = std::string(600, 'n') + "2";
  const _QorUdmBlockInfo blocks[] = {
      {one.c_str(), "{\"a\":\"<&>\"}"}, {two.c_str(), "second"}, {two.c_str(), "again"}};
  const LogLines log;
  // An update doesn't create a missing block. It fails, and the log points the caller to the add
  // function.
  EXPECT_FALSE(qor_udm_block_info_update(document, &blocks[0]));
  EXPECT_TRUE(log.Contain("`qor_udm_block_info_add()`"));
  for (const _QorUdmBlockInfo& block : blocks)
    EXPECT_TRUE(qor_udm_block_info_add(document, &block));
  const _QorUdmBlockInfo newer{two.c_str(), "newer"};
  // Names may occur twice, and the first match is the one that counts. The second name holds
  // "second" and "again"; the update makes that "newer" and "again", and one removal leaves
  // "again".
  EXPECT_TRUE(qor_udm_block_info_update(document, &newer));

  const QorUdmDocumentId copy = Reopen(document);
  for (const QorUdmDocumentId id : {QorUdmDocumentId(document), copy}) {
    EXPECT_EQ(Block(id, one.c_str()), "{\"a\":\"<&>\"}");
    EXPECT_EQ(Block(id, two.c_str()), "newer");
    EXPECT_TRUE(qor_udm_block_info_remove(id, two.c_str()));
    EXPECT_EQ(Block(id, two.c_str()), "again");
    ASSERT_TRUE(qor_udm_block_info_get_all(id, &all, &count));
    ASSERT_EQ(count, 2);
    EXPECT_EQ(all[0].name, one);
    // Two steps are needed: each record frees its own strings, then the array itself goes back
    // with free.
    for (uint32_t i = 0; i < count; ++i) qor_udm_block_info_destroy(&all[i]);
    std::free(all);
    // Both names begin with "n", so a search by prefix would wrongly remove one here.
    EXPECT_FALSE(qor_udm_block_info_remove(id, "n"));
  }
  qor_udm_document_free(copy);
}

TEST(Blocks, ShareNoIdWithOtherObjects) {
  // All documents draw the ids of their blocks from 262144 on. One with blocks gets that far:
  const TestDocument document;
  const _QorUdmBlockInfo block{"name", "info"};
  const _QorUdmDataMark mark;
  for (int i = 0; i < 5; ++i) ASSERT_TRUE(qor_udm_block_info_add(document, &block));
  // Claiming 262143 brings the ordinary ids right up to where those of the blocks begin, so the
  // hundred marks run into that range.
  ASSERT_EQ(qor_udm_document_try_id(document, 262143), 262143);
  for (int i = 0; i < 100; ++i) ASSERT_NE(qor_udm_datamark_add(document, &mark), 0);
  // and now the next blocks find their ids in use.
  for (int i = 0; i < 5; ++i) ASSERT_TRUE(qor_udm_block_info_add(document, &block));
  // Five blocks from before the marks and five from after: all ten must still be found.
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(qor_udm_block_info_remove(document, "name"));
  for (int i = 0; i < 100; ++i) {
    // Index 0 every time, because deleting the first mark moves the next one up.
    EXPECT_TRUE(qor_udm_datamark_delete(document, qor_udm_datamark_get_nth(document, 0)));
  }
}

TEST(DataMarks, KeepLongTextsWhole) {
  const TestDocument document;
  const std::string text(300, 'm');
  const _QorUdmMultiGraphAppearance appearance{7, false, true, 1, 2};
  // The id in the record is 0 here, as add chooses one and returns it.
  _QorUdmDataMark mark{0, 5, 1, -6, text.c_str(), 1, &appearance};
  const uint32_t id = qor_udm_datamark_add(document, &mark);
  EXPECT_NE(id, 0);
  const QorUdmDocumentId copy = Reopen(document);
  EXPECT_EQ(qor_udm_datamark_get_nth(copy, 0), id);
  _QorUdmDataMark read;
  ASSERT_TRUE(qor_udm_datamark_get(copy, id, &read));
  EXPECT_EQ(read.id, id);
  EXPECT_EQ(read.text, text);
  EXPECT_EQ(read.row_index, -6);
  ASSERT_EQ(read.appearance_count, 1);
  EXPECT_TRUE(read.appearances[0].is_collapsed);
  qor_udm_datamark_destroy(&read);

  // An update has no id argument and finds the mark by the id in the record. It replaces the mark
  // as a whole: with a count of 0 the earlier appearance is gone.
  mark = {id, 8, 0, 9, "short", 0, nullptr};
  const uint32_t age = qor_udm_document_age(copy);
  EXPECT_TRUE(qor_udm_datamark_update(copy, &mark));
  EXPECT_GT(qor_udm_document_age(copy), age);
  ASSERT_TRUE(qor_udm_datamark_get(copy, id, &read));
  EXPECT_EQ(read.dataset_id, 8);
  EXPECT_STREQ(read.text, "short");
  EXPECT_EQ(read.appearance_count, 0);
  qor_udm_datamark_destroy(&read);

  EXPECT_TRUE(qor_udm_datamark_delete(copy, id));
  EXPECT_FALSE(qor_udm_datamark_update(copy, &mark));
  // Callers must therefore look at the id, not at the result, to learn whether the mark exists.
  EXPECT_TRUE(qor_udm_datamark_get(copy, id, &read));  // true, with nothing in the record
  EXPECT_EQ(read.id, 0);
  qor_udm_document_free(copy);
}

TEST(CustomFits, ArePairedInOrder) {
  const TestDocument document;
  _QorUdmCustomFits fits;
  EXPECT_TRUE(qor_udm_get_custom_curve_fits(document, &fits));
  EXPECT_EQ(fits.count, 0);
  // A refused fit must leave no name behind. Otherwise the log below would count four names
  // instead of "one", "two" and "three".
  EXPECT_FALSE(qor_udm_add_custom_curve_fit(document, "name", nullptr));
  EXPECT_TRUE(qor_udm_add_custom_curve_fit(document, "one", "A*x<1"));
  EXPECT_TRUE(qor_udm_add_custom_curve_fit(document, "two", "B"));
  std::string text = document.Text();
  // A name without an expression. Names and expressions are matched by position, so the pairs end
  // with the shorter list: three names and two expressions give 2.
  text.insert(text.rfind("</Document>"), "<CustomCurveFit>three</CustomCurveFit>");
  const QorUdmDocumentId copy =
      qor_udm_document_from_string(nullptr, text.data(), static_cast<uint32_t>(text.size()));
  const LogLines log;
  ASSERT_TRUE(qor_udm_get_custom_curve_fits(copy, &fits));
  EXPECT_TRUE(log.Contain("Custom Curve fit size mismatch: name_count=3, expr_count=2"));
  ASSERT_EQ(fits.count, 2);
  EXPECT_STREQ(fits.names[1], "two");
  EXPECT_STREQ(fits.expressions[0], "A*x<1");
  qor_udm_custom_fits_destroy(&fits);
  qor_udm_document_free(copy);
}

TEST(MathConstants, AreKeptWithAllTheirDigits) {
  const TestDocument document;
  // The sum 0.1 + 0.2 is not the double nearest to 0.3. It takes 17 significant digits to write it
  // so that the same value is read back.
  const _QorUdmMathConstant constant{0.1 + 0.2, 1e-9, 3, true, nullptr, "g"};
  const uint32_t id = qor_udm_math_constant_add(document, &constant);
  EXPECT_EQ(qor_udm_math_constant_get_nth(document, 0), id);
  EXPECT_EQ(qor_udm_math_constant_get_nth(document, 1), 0);
  _QorUdmMathConstant read;
  ASSERT_TRUE(qor_udm_math_constant_get_info(document, id, &read));
  EXPECT_EQ(read.value, constant.value);
  EXPECT_TRUE(read.editable);
  // Units given as null come back as an empty string.
  EXPECT_STREQ(read.units, "");
  EXPECT_STREQ(read.name, "g");
  qor_udm_math_constant_destroy(&read);
  const _QorUdmMathConstant changed{2, 1, 4, false, "m", nullptr};
  EXPECT_TRUE(qor_udm_math_constant_set_info(document, id, &changed));
  EXPECT_FALSE(qor_udm_math_constant_set_info(document, id + 1, &changed));
  EXPECT_THAT(Elements(document.Text(), "MathConstantNumPlaces"), ElementsAre("4"));
  EXPECT_TRUE(qor_udm_math_constant_remove(document, id));
  EXPECT_FALSE(qor_udm_math_constant_remove(document, id));
  EXPECT_EQ(qor_udm_math_constant_count(document), 0);
}
