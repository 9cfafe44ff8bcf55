/*
 * Checks how cells of number and text columns are written, marked, saved and read back, through
 * the public calls and through udm::Cells and udm::PinnedColumn. Cells have flags in memory: 1 for
 * empty, 2 for struck and 4 for waiting to be computed. The saved text has one line for each cell,
 * where Z1 1: stands for an empty cell and Z3 1: goes before the value of a struck one. Rows gives
 * the same lines with a bar in place of each line break, and most tests compare its result after a
 * few changes.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "document/internal/Cells.h"
#include "document/qor_udm_cells.h"
#include "document/qor_udm_files.h"
#include "tests/document/DataFixture.h"

namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

class Cells : public testing::Test {
 protected:
  // Callers that want the value alone can leave out flags; the library call still gets a place to
  // write them to.
  double Get(uint32_t column, uint32_t row, uint32_t* flags = nullptr) {
    uint32_t unused = 0;
    return qor_udm_datacell_get_double_with_flags(document, column, row, flags ? flags : &unused);
  }
  // Saves the whole document on each call and takes the cells of one column from it. Columns count
  // from 0, so Saved(1) is the second.
  std::string Saved(int nth = 0) { return ElementText(document.Text(), "ColumnCells", nth); }

  LogLines log;
  TestDocument document;
  // Members are made in the order they stand here. The dataset is added to the document, so it
  // must stay below it.
  uint32_t dataset = AddDataset(document, "Run 1");
};

}  // namespace

TEST_F(Cells, AreSavedAsOneLineForEachRow) {
  const uint32_t column = AddColumn(document, dataset, "Temp", {1.5});
  _QorUdmDatacellValue value;
  value.empty = true;
  // Starting at 99 shows that the call really writes the new row's number.
  uint32_t row = 99;
  EXPECT_TRUE(qor_udm_datacell_add(document, column, &value, &row, false));
  EXPECT_EQ(row, 1u);
  value = {};
  value.struck = true;
  value.number = 2;
  EXPECT_TRUE(qor_udm_datacell_add(document, column, &value, &row, false));
  // An empty cell keeps its line, so the rows after it keep their numbers. The struck cell is
  // saved with its value 2 behind the mark.
  EXPECT_EQ(Saved(), "\n1.5\nZ1 1:\nZ3 1:2\n");

  // Later saves keep what didn't change and write the rest again.
  EXPECT_TRUE(qor_udm_datacell_set_double(document, column, 1, true, 0.1));
  // Saved numbers have up to 17 significant digits, enough to read back the same double, which is
  // why 0.1 looks like this.
  EXPECT_EQ(Saved(), "\n1.5\n0.10000000000000001\nZ3 1:2\n");
  EXPECT_TRUE(qor_udm_datacell_add_double(document, column, nullptr, true, kNaN));
  // An appended NaN is saved as the value nan, unlike the empty cell before it, which had a mark.
  EXPECT_EQ(Saved(), "\n1.5\n0.10000000000000001\nZ3 1:2\nnan\n");
  // Two rows are removed from row 0 on, so the struck cell moves up to row 0 and keeps its mark.
  EXPECT_TRUE(qor_udm_datacell_remove(document, column, 0, 2, true));
  EXPECT_EQ(Saved(), "\nZ3 1:2\nnan\n");
  EXPECT_TRUE(qor_udm_datacell_remove_all(document, column, true));
  EXPECT_EQ(Saved(), "\n");
}

TEST_F(Cells, AreSavedLikeWholeTextsWhateverHappenedBefore) {
  // Many small changes with saves in between must leave the same text as one save at the end.
  const unsigned seed = 20260;
  // The seed is fixed and printed with the round when a comparison fails, so the same changes can
  // be run again.
  std::mt19937 random(seed);
  const uint32_t numbers = AddColumn(document, dataset, "Numbers");
  const uint32_t texts = AddTextColumn(document, dataset, {});
  for (int round = 0; round < 400; ++round) {
    const uint32_t count = qor_udm_datacell_count(document, numbers);
    // The row can be up to two past the end: with 5 rows it is 0 to 7. Some calls therefore fill a
    // gap and others are refused, and their results are not checked here.
    const uint32_t row = random() % (count + 3);
    const double value = random() % 7 ? static_cast<double>(random()) / 1024 : kNaN;
    const std::string text = "word " + std::to_string(random() % 1000);
    switch (random() % 6) {
      case 0:
        qor_udm_datacell_set_double(document, numbers, row, true, value);
        qor_udm_datacell_set_string(document, texts, row, text.c_str());
        break;
      case 1:
        qor_udm_datacell_insert_double(document, numbers, row, true, value);
        qor_udm_datacell_insert_double(document, texts, row, true, value);
        break;
      case 2:
        // The number of rows to remove is drawn separately for each column, and can be 0, so the
        // two columns may come to differ in length.
        qor_udm_datacell_remove(document, numbers, row, random() % 3, true);
        qor_udm_datacell_remove(document, texts, row, random() % 3, true);
        break;
      case 3:
        qor_udm_datacell_set_struck(document, numbers, random() % 2, row);
        qor_udm_datacell_set_struck(document, texts, random() % 2, row);
        break;
      // Two of the six draws end here and append, which keeps the columns growing despite the
      // removals.
      default:
        qor_udm_datacell_add_double(document, numbers, nullptr, true, value);
        qor_udm_datacell_add_double(document, texts, nullptr, true, value);
    }
    // About one round in four saves. The changes of several rounds can thus pile up between two
    // saves, which tests that lines kept from an earlier save are still right.
    if (random() % 4) continue;
    const std::string xml = document.Text();
    const uint32_t columns[] = {numbers, texts};
    for (int i = 0; i < 2; ++i) {
      // The expected text is built from the cells as they are now, row by row, and so does not
      // depend on what earlier saves have kept.
      std::string expected = "\n";
      for (char c : Rows(document, columns[i])) expected += c == '|' ? '\n' : c;
      ASSERT_EQ(ElementText(xml, "ColumnCells", i), expected) << "seed " << seed << " " << round;
    }
  }
}

TEST_F(Cells, OpenAgainAsTheyWere) {
  // The values cover an empty cell, a negative zero, whose sign must survive, a very large number,
  // and 0.1, which has no exact binary form.
  const uint32_t column = AddColumn(document, dataset, "Temp", {1.5, kNaN, -0.0, 1e300, 0.1});
  qor_udm_datacell_set_struck(document, column, true, 4);
  const uint32_t texts =
      AddTextColumn(document, dataset, {"<b> & \"c\"", "", "x\x01y", "a\r\nb\nc"});
  const std::string text = document.Text();
  const QorUdmDocumentId copy =
      qor_udm_document_from_string(nullptr, text.c_str(), static_cast<uint32_t>(text.size()));
  ASSERT_NE(copy, 0u);
  EXPECT_EQ(Rows(copy, column), "1.5|Z1 1:|-0|1.0000000000000001e+300|Z3 1:0.10000000000000001|");
  // Markup characters come back unchanged and the empty text keeps its row. The control character
  // is dropped, and the line breaks inside the last text, one of them made of two characters, each
  // become a single space, because a cell takes one line.
  EXPECT_EQ(Rows(copy, texts), "<b> & \"c\"||xy|a b c|");
  uint32_t flags = 0;
  EXPECT_EQ(qor_udm_datacell_get_double_with_flags(copy, column, 4, &flags), 0.1);
  // The cell was saved with Z3, but because a value follows the mark it is read as struck alone
  // and not as empty too.
  EXPECT_EQ(flags, uint32_t{kQorUdmCellStruck});
  // The rows that follow continue the loaded text.
  qor_udm_datacell_add_double(copy, column, nullptr, true, 7);
  // The appended 7 must get a line of its own and not run on from the last loaded row.
  EXPECT_TRUE(Rows(copy, column).ends_with("|7|"));
  qor_udm_document_free(copy);
}

TEST(CellText, IsReadLineByLine) {
  udm::Cells cells;
  udm::Cells::Unread unread;
  // Rows lie between line breaks. The leading break opens the first row, and the 9 at the end is
  // left out because no break closes it, so nine rows are read.
  ASSERT_TRUE(cells.Parse("\n1.5\nZ1 1:\nZ3 1:2.5\nword\n +2.50 \nZ2 1:4\nZ3 1:\n1e999\n\n9", false,
                          &unread));
  const std::vector<uint8_t> flags(cells.Flags().begin(), cells.Flags().end());
  // Z1 gives 1. Z3 gives 2 with a value behind it and 3 without one, as that cell is both struck
  // and empty. Z2 on a single row gives 1, although its 4 is kept as the value. The word and the
  // blank line get no flag, yet their value is NaN.
  EXPECT_THAT(flags, testing::ElementsAre(0, 1, 2, 0, 0, 1, 3, 0, 0));
  // Blanks around a number and a leading plus are accepted, and 1e999, which is too large for a
  // double, becomes infinity.
  const double expected[] = {1.5, kNaN, 2.5, kNaN, 2.5, 4, kNaN, HUGE_VAL, kNaN};
  for (size_t row = 0; row < 9; ++row) {
    // NaN is not equal to itself, so those rows need a check of their own.
    if (std::isnan(expected[row]))
      EXPECT_TRUE(std::isnan(cells.Values()[row])) << row;
    else
      EXPECT_EQ(cells.Values()[row], expected[row]) << row;
  }
  EXPECT_EQ(unread.count, 2u);
  EXPECT_EQ(unread.first_line, "word");
  // The mark of an empty column hides no values that follow it.
  ASSERT_TRUE(cells.Parse("\nZ2 1:\n5\n", false));
  // Z2 in the first row stands for a whole empty column when nothing follows it. Here a 5 follows,
  // so the first row becomes an ordinary empty cell, which is written as Z1, and the 5 stays
  // readable.
  EXPECT_FALSE(cells.IsWholeColumnEmpty());
  EXPECT_EQ(cells.FormatRow(0), "Z1 1:");
  EXPECT_EQ(cells.Values()[1], 5);
  // The last text has a number but no line break, so it has no complete row either.
  for (const char* empty : {"", "\n", "5"}) {
    ASSERT_TRUE(cells.Parse(empty, false));
    EXPECT_EQ(cells.Count(), 0u) << empty;
  }
}

TEST_F(Cells, RowsFarPastTheEndAreRefused) {
  const uint32_t column = AddColumn(document, dataset, "Temp", {1, 2, 3, 4});
  const uint32_t texts = AddTextColumn(document, dataset, {"a"});
  const double two[] = {8, 9};
  // 4294967295 is the largest 32-bit row. Adding 1 to it gives 0, so a check that computes the new
  // row count in 32 bits would let it pass.
  EXPECT_FALSE(qor_udm_datacell_set_double(document, column, 4294967295u, false, 1));
  EXPECT_FALSE(qor_udm_datacell_set_doubles(document, column, 4294967295u, two, 2, false));
  // The limit moves with the column. With 4 rows, 10000005 lies 10000001 past the count and is
  // refused. Further down, with 8 rows, 10000008 lies 10000000 past it and is accepted.
  EXPECT_FALSE(qor_udm_datacell_set_double(document, column, 10000005, false, 1));
  EXPECT_FALSE(qor_udm_datacell_set_compute(document, column, 4294967295u));
  EXPECT_FALSE(qor_udm_datacolumn_set_compute(document, column, 4294967295u));
  EXPECT_FALSE(qor_udm_datacell_set_string(document, texts, 4294967295u, "b"));
  // Inserting does not fill a gap as setting does: with 4 rows, row 5 is refused.
  EXPECT_FALSE(qor_udm_datacell_insert_double(document, column, 5, false, 1));
  // Rows 2 to 4 are asked for but the last row is 3. The call removes nothing, not even the two
  // rows that exist.
  EXPECT_FALSE(qor_udm_datacell_remove(document, column, 2, 3, false));
  EXPECT_TRUE(log.Contain("Cannot remove rows 2-4; only have 4"));
  EXPECT_FALSE(qor_udm_datacell_remove(document, column, 4294967295u, 2, false));
  EXPECT_EQ(Rows(document, column), "1|2|3|4|");
  EXPECT_EQ(qor_udm_datacell_count(document, texts), 1u);

  // Writing from row 6 on first fills rows 4 and 5 with empty cells, so the column grows from 4
  // rows to 8.
  EXPECT_TRUE(qor_udm_datacell_set_doubles(document, column, 6, two, 2, false));
  EXPECT_EQ(Rows(document, column), "1|2|3|4|Z1 1:|Z1 1:|8|9|");
  EXPECT_TRUE(qor_udm_datacell_set_double(document, column, 10000008, true, 1));
  EXPECT_EQ(qor_udm_datacell_count(document, column), 10000009u);
}

TEST_F(Cells, KeepTheirMarksApartFromTheirValues) {
  const uint32_t column = AddColumn(document, dataset, "Temp", {1, 2, 3});
  uint32_t flags = 0;
  // Struck: stays struck when a value is written, and still has its value.
  EXPECT_TRUE(qor_udm_datacell_set_struck(document, column, true, 1));
  // In a number column, striking a cell that is already struck succeeds. Text columns answer false
  // to the same call.
  EXPECT_TRUE(qor_udm_datacell_set_struck(document, column, true, 1));
  EXPECT_TRUE(qor_udm_datacell_set_double(document, column, 1, true, 5));
  EXPECT_EQ(Get(column, 1, &flags), 5);
  EXPECT_EQ(flags, 2u);
  // Waiting for computation: no value until one is written.
  EXPECT_TRUE(qor_udm_datacolumn_set_compute(document, column, 0));
  // The 1 that was there is no longer given out once the cell waits for its computation; writing 6
  // ends the wait.
  EXPECT_TRUE(std::isnan(Get(column, 0, &flags)));
  EXPECT_EQ(flags, 4u);
  EXPECT_TRUE(qor_udm_datacell_set_double(document, column, 0, true, 6));
  EXPECT_EQ(Get(column, 0, &flags), 6);
  // The 5 is a number of rows here: the column grows from 3 to 5. Row 4 never had a value, so it
  // is waiting and empty at once, 4 + 1 = 5.
  EXPECT_TRUE(qor_udm_datacolumn_set_compute(document, column, 5));
  EXPECT_TRUE(std::isnan(Get(column, 4, &flags)));
  EXPECT_EQ(flags, 5u);
  // A NaN is a value when it is appended, and an empty cell when it is set or inserted.
  uint32_t row = 0;
  EXPECT_TRUE(qor_udm_datacell_add_double(document, column, &row, true, kNaN));
  EXPECT_FALSE(qor_udm_datacell_is_empty(document, column, row));
  EXPECT_TRUE(qor_udm_datacell_set_double(document, column, row, true, kNaN));
  EXPECT_TRUE(qor_udm_datacell_is_empty(document, column, row));
  EXPECT_TRUE(qor_udm_datacell_clear_all(document, column, true));
  EXPECT_TRUE(std::isnan(Get(column, 1)));
  // Clearing takes the values but not the rows: 5 from before and the one appended make 6.
  EXPECT_EQ(qor_udm_datacell_count(document, column), 6u);
}

TEST_F(Cells, OfTextAreLines) {
  const uint32_t column = AddTextColumn(document, dataset, {"one", "two"});
  // A text cell cannot be set to an empty text, and a text column does not take a number through
  // this call.
  EXPECT_FALSE(qor_udm_datacell_set_string(document, column, 0, ""));
  EXPECT_FALSE(qor_udm_datacell_set_double(document, column, 0, true, 1));
  // Setting row 5 of a column with 2 rows fills rows 2 to 4 with empty lines, which have no mark,
  // unlike empty cells among numbers.
  EXPECT_TRUE(qor_udm_datacell_set_string(document, column, 5, "six"));
  EXPECT_EQ(Rows(document, column), "one|two||||six|");
  EXPECT_TRUE(qor_udm_datacell_set_struck(document, column, true, 1));
  EXPECT_FALSE(qor_udm_datacell_set_struck(document, column, true, 1));
  EXPECT_TRUE(qor_udm_datacell_is_struck(document, column, 1));
  // The bound of 9 lies past the 6 rows there are, which is allowed.
  EXPECT_THAT(udm::PinnedColumn(document, column).StruckRows(9), testing::ElementsAre(1));
  // Rows 2 to 4 go and six moves up to row 2. Row 1 keeps both its text and its mark.
  EXPECT_TRUE(qor_udm_datacell_remove(document, column, 2, 3, true));
  EXPECT_EQ(Rows(document, column), "one|Z3 1:two|six|");
  EXPECT_TRUE(qor_udm_datacolumn_set_struck(document, column, false, 1, 1));
  _QorUdmCellInfo cell;
  EXPECT_TRUE(qor_udm_datacell_get(document, column, 1, &cell));
  EXPECT_EQ(cell.kind, 1u);
  // The mark is kept apart from the text, so once it is gone the text is plain two again.
  EXPECT_EQ(Take(cell.text), "two");
}

TEST_F(Cells, TellTheirColumnOnceForEachChange) {
  const uint32_t column = AddColumn(document, dataset, "Temp", {1, 2, 3});
  Heard heard;
  const uint32_t id = qor_udm_datacolumn_on_updated(document, column, Heard::Signal, &heard);
  const double values[] = {4, 5, 6};
  qor_udm_datacell_set_doubles(document, column, 0, values, 3, true);
  EXPECT_EQ(heard.signals, "");
  // The age is taken after the quiet write, so only the second write is measured.
  const uint32_t age = qor_udm_document_age(document);
  // The same values are written again, and still the column is told. There is one signal and one
  // step of the age for the call, not one for each of the three cells.
  qor_udm_datacell_set_doubles(document, column, 0, values, 3, false);
  EXPECT_EQ(heard.signals, SignalText(kQorUdmSignalColumnUpdated, dataset, column));
  EXPECT_EQ(qor_udm_document_age(document), age + 1);
  qor_udm_datacolumn_unregister_callback(document, column, id);
}

TEST_F(Cells, ChangeBetweenNumbersAndText) {
  const uint32_t column = AddColumn(document, dataset, "Temp", {0.1, kNaN, 1.0 / 3});
  Heard heard;
  qor_udm_datacolumn_on_updated(document, column, Heard::Signal, &heard);
  // A change to dates is refused and sends nothing: the single signal checked below belongs to the
  // change to text.
  EXPECT_FALSE(qor_udm_datacolumn_set_data_type(document, column, kQorUdmDataDate));
  EXPECT_TRUE(qor_udm_datacolumn_set_data_type(document, column, kQorUdmDataText));
  // As text, 0.1 is written short and not with the 17 digits of a saved number. The empty cell
  // becomes one space, so it still differs from a text that is empty.
  EXPECT_EQ(Rows(document, column), "0.1| |0.3333333333333333|");
  EXPECT_EQ(heard.signals, SignalText(kQorUdmSignalColumnUpdated, dataset, column));
  qor_udm_datacell_set_string(document, column, 0, "12abc");
  qor_udm_datacell_set_string(document, column, 2, "abc");
  EXPECT_TRUE(qor_udm_datacolumn_set_data_type(document, column, kQorUdmDataNumeric));
  // The number at the start of 12abc is kept and the rest is lost. Text without a number gives an
  // empty cell.
  EXPECT_EQ(Rows(document, column), "12|Z1 1:|Z1 1:|");
  EXPECT_TRUE(qor_udm_datacell_clear_all(document, column, true));
  EXPECT_TRUE(qor_udm_datacolumn_set_data_type(document, column, kQorUdmDataText));
  EXPECT_EQ(Rows(document, column), " | | |") << "cleared values don't come back";

  // Changing the property alone converts nothing: going back finds the same texts.
  const uint32_t texts = AddTextColumn(document, dataset, {"abc", "4"});
  _QorUdmDatacolumnInfo info;
  // The mask names the type alone, so the other fields of this fresh record do not overwrite the
  // column's name or group.
  info.mask = kQorUdmColumnDataType;
  info.data_type = kQorUdmDataNumeric;
  EXPECT_TRUE(qor_udm_datacolumn_set_info(document, texts, &info));
  // Read as a number, the text 4 gives 4, while the saved lines still hold the original texts.
  EXPECT_EQ(Get(texts, 1), 4);
  EXPECT_EQ(Saved(1), "\nabc\n4\n");
  info.data_type = kQorUdmDataText;
  EXPECT_TRUE(qor_udm_datacolumn_set_info(document, texts, &info));
  EXPECT_EQ(Rows(document, texts), "abc|4|");
}

TEST_F(Cells, AreNumbersAsAWholeOrEmpty) {
  const uint32_t column = AddTextColumn(document, dataset,
                                        {"5 kg", "9.5 m/s2", "9.5m/s^-2", "5 ± 0.1", "0.5 (2)",
                                         "3,5", "2024-01-05", "12:30", "5 Jan 2024", "1/2"});
  EXPECT_TRUE(qor_udm_datacolumn_set_data_type(document, column, kQorUdmDataNumeric));
  // A unit or an uncertainty behind the number is dropped, so 5 kg gives 5 and 0.5 (2) gives 0.5.
  // A decimal comma, a date, a time or a fraction gives an empty cell, and not its first digits,
  // such as 3 or 2024, which would be a wrong value.
  EXPECT_EQ(Rows(document, column), "5|9.5|9.5|5|0.5|Z1 1:|Z1 1:|Z1 1:|Z1 1:|Z1 1:|");
}

TEST(StruckCells, StayStruckThroughTypingAndChangesOfType) {
  const TestDocument document;
  const uint32_t column = AddColumn(document, AddDataset(document, "Run"), "a", {1, 2, NAN, 4, 5});
  // Rows 1 to 3 are struck, and row 2 among them has no value, so the mark must survive the change
  // to text for an empty cell as well.
  ASSERT_TRUE(qor_udm_datacolumn_set_struck(document, column, true, 1, 3));
  ASSERT_TRUE(qor_udm_datacolumn_set_data_type(document, column, kQorUdmDataText));
  ASSERT_TRUE(qor_udm_datacell_set_string(document, column, 3, "40"));
  // This text begins like a mark but is what someone typed, so it must not strike the cell. As it
  // holds no number, the change back to numbers leaves row 4 empty.
  ASSERT_TRUE(qor_udm_datacell_set_string(document, column, 4, "Z30"));
  EXPECT_FALSE(qor_udm_datacell_is_struck(document, column, 4));
  // A row that nobody has written can lose its mark again.
  ASSERT_TRUE(qor_udm_datacell_set_string(document, column, 6, "7"));
  EXPECT_TRUE(qor_udm_datacell_set_struck(document, column, true, 5));
  EXPECT_TRUE(qor_udm_datacell_set_struck(document, column, false, 5));
  ASSERT_TRUE(qor_udm_datacolumn_set_data_type(document, column, kQorUdmDataNumeric));
  // Row 2 is struck without a value and row 3 shows the 40 typed while it was struck. Row 5 was
  // struck and released again, so it is merely empty.
  EXPECT_EQ(Rows(document, column), "1|Z3 1:2|Z3 1:|Z3 1:40|Z1 1:|Z1 1:|7|");
}

TEST_F(Cells, OfAColumnThatIsEmptyAsAWhole) {
  _QorUdmDatacolumnInfo info = ColumnInfo("Temp");
  info.whole_column_empty = true;
  const uint32_t column = qor_udm_datacolumn_add(document, dataset, &info);
  uint32_t flags = 0;
  // Row 7 was never written, but reading it from such a column gives an empty cell and not an
  // error.
  EXPECT_TRUE(std::isnan(Get(column, 7, &flags)));
  EXPECT_EQ(flags, 1u);
  EXPECT_EQ(Saved(), "\nZ2 1:\n");
  EXPECT_FALSE(qor_udm_datacolumn_group_has_data(document, info.group_id));
  EXPECT_TRUE(qor_udm_datacell_clear_all(document, column, true));
  // Clearing turns the mark for the whole column into one ordinary empty cell, so the line changes
  // from Z2 to Z1.
  EXPECT_EQ(Saved(), "\nZ1 1:\n");

  // A value that is written into such a column must not stay hidden, nor be lost at save.
  info.group_id = 0;
  const uint32_t other = qor_udm_datacolumn_add(document, dataset, &info);
  EXPECT_TRUE(qor_udm_datacell_set_double(document, other, 1, true, 8));
  EXPECT_EQ(Get(other, 1), 8);
  // Writing row 1 ends the state of the whole column. Row 0 becomes an ordinary empty cell, and
  // the 8 is both read and saved.
  EXPECT_EQ(Saved(1), "\nZ1 1:\n8\n");
  EXPECT_TRUE(qor_udm_datacolumn_group_has_data(document, info.group_id));
}

TEST_F(Cells, AreTransformedInPlace) {
  const uint32_t column = AddColumn(document, dataset, "Temp", {1, kNaN, 0, 4});
  qor_udm_datacell_remove(document, column, 2, 1, true);
  // The lambda captures nothing, so it can be passed as a plain function pointer. The factor
  // reaches it through the untyped pointer.
  const auto twice = [](void* factor, double value) {
    return value * *static_cast<double*>(factor);
  };
  double factor = 2;
  EXPECT_TRUE(qor_udm_datacolumn_transform(document, column, twice, &factor));
  // The 0 in row 2 was removed first, leaving 1, empty and 4. The numbers are doubled and the
  // empty cell stays empty.
  EXPECT_EQ(Rows(document, column), "2|Z1 1:|8|");
  _QorUdmCellInfo last;
  EXPECT_TRUE(qor_udm_datacolumn_last_value(document, column, &last));
  EXPECT_EQ(last.number, 8);
  EXPECT_TRUE(qor_udm_datacolumn_preallocate(document, column, 1000, true));
  // Preallocating for 1000 rows adds no rows; the count stays at 3.
  EXPECT_EQ(qor_udm_datacell_count(document, column), 3u);
}

TEST_F(Cells, AreReadAndWrittenInRuns) {
  const uint32_t id = AddColumn(document, dataset, "Temp");
  udm::PinnedColumn column(document, id);
  std::vector<double> values(20);
  // Row 13 gets a NaN and the other rows their own number, so a value that was read shows which
  // row it came from.
  for (size_t i = 0; i < values.size(); ++i) values[i] = i == 13 ? kNaN : static_cast<double>(i);
  uint32_t row = 99;
  EXPECT_TRUE(column.Append(values, &row, true));
  EXPECT_EQ(row, 0u);
  qor_udm_datacell_set_compute(document, id, 2);
  std::vector<double> read(30);
  std::vector<uint8_t> flags(30);
  // Reading starts at row 1 with room for 30, but 19 of the 20 rows are left. Index k therefore
  // holds row k + 1: index 1 is row 2, which waits for computation, and index 12 is row 13, the
  // NaN, which is marked empty.
  EXPECT_EQ(column.Read(1, read, flags), 19u);
  EXPECT_EQ(read[0], 1);
  EXPECT_TRUE(std::isnan(read[1]));
  EXPECT_EQ(flags[1], 4);
  EXPECT_TRUE(std::isnan(read[12]));
  EXPECT_EQ(flags[12], 1);
  EXPECT_EQ(read[18], 19);
  const double two[] = {-1, -2};
  const uint8_t marks[] = {2, 0};
  EXPECT_TRUE(column.Write(19, two, marks, true));
  // The write starts at the last row, 19, so it replaces one value and adds one row: 20 + 1 = 21.
  // The first mark, 2, strikes row 19.
  EXPECT_EQ(column.Count(), 21u);
  EXPECT_THAT(column.StruckRows(21), testing::ElementsAre(19));
  // The bound itself is not included: 19 leaves out row 19, while 21 takes it in.
  EXPECT_THAT(column.StruckRows(19), testing::IsEmpty());

  // What is gone can be asked, but has nothing.
  qor_udm_datacolumn_remove(document, id);
  // The pinned column outlives the removal of the column. Calls on it answer with 0 or false, so
  // code that holds one need not fear a removal in between.
  EXPECT_FALSE(column.IsValid());
  EXPECT_EQ(column.Read(0, read), 0u);
  EXPECT_FALSE(column.Append(values, nullptr, true));
}
