// When and in which order calculated columns are computed, and what is told about it.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/dataworld/CalcChangeSet.h"
#include "src/platform/LogOutput.h"
#include "tests/dataworld/Model.h"
#include "tests/dataworld/Recorder.h"

namespace qor {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

// Both tests of circles build on this beginning. The logged message for two columns joins their
// ids with "and", the exception for three puts a space behind each id.
const std::string kCircular =
    "CalcChangeSet::Sort: Detected circular dependency between calc columns ";

// The recorder collects notes on what the model reports, and Take() hands them over and starts
// afresh. In the notes on rows, "3+1" means one row from row 3 on. Tests call Take() after their
// preparations so that only the step under test is left to compare.
class ModelFollow : public testing::Test, public RecordedModel {};

TEST_F(ModelFollow, EditsWithinTwentyMillisecondsAreOneRecomputation) {
  const auto x = AddColumn("X", {1, 2, 3, 4, 5});
  const auto twice = AddFormula("T", Group(x) << "*" << 2.0);
  const auto more = AddFormula("M", Group(twice) << "+" << 1.0);
  RunLoop();
  recorder->Take();

  // Both edits are made before the loop runs. Each dependent column is then reported once for each
  // edited row, source before result, and a single flush ends it all. The untouched row 2 is in no
  // note.
  dataSet->UpdateStoreCell(static_cast<int>(x->GetColumnId()), 1, 20.0, false);
  dataSet->UpdateStoreCell(static_cast<int>(x->GetColumnId()), 3, 40.0, false);
  RunLoop();
  EXPECT_THAT(recorder->Take(),
              ElementsAre(Rows(x, "1+1"), Rows(x, "3+1"), Rows(twice, "1+1"), Rows(twice, "3+1"),
                          Rows(more, "1+1"), Rows(more, "3+1"), "flush"));
  EXPECT_THAT(Values(more), ElementsAre(3, 41, 7, 81, 11));
}

TEST_F(ModelFollow, OfAWholeColumnOnlyWhatDiffersIsReported) {
  const auto x = AddColumn("X", {3, 1, 2, 4});
  // The minimum depends on the whole column, so each edit of X may change each row of A, and what
  // really changed shows only by comparison.
  const auto above = AddFormula("A", Group(x) << "-" << Expression(Call("min", {Group(x)})));
  RunLoop();
  recorder->Take();

  // The minimum stays 1, so only row 2 gets another result.
  dataSet->UpdateStoreCell(static_cast<int>(x->GetColumnId()), 2, 7.0, false);
  RunLoop();
  EXPECT_THAT(recorder->Take(), ElementsAre(Rows(x, "2+1"), Rows(above, "2+1"), "flush"));
  // The minimum rises from 1 to 2, and the results go from 2, 0, 6, 3 to 1, 0, 5, 2. Row 1 keeps
  // its 0 but lies between rows that differ, and the note spans from the first of these to the
  // last.
  dataSet->UpdateStoreCell(static_cast<int>(x->GetColumnId()), 1, 2.0, false);
  RunLoop();
  EXPECT_THAT(recorder->Take(), ElementsAre(Rows(x, "1+1"), Rows(above, "0+4"), "flush"));
  EXPECT_THAT(Values(above), ElementsAre(1, 0, 5, 2));
}

TEST_F(ModelFollow, ColumnsAreComputedAfterThoseThatFeedThem) {
  const auto x = AddColumn("X", {1, 2});
  // Made first, with a formula that needs no column, so that it gets the smaller id. It is made to
  // depend on the second only afterwards. An order by id would compute it too early.
  const auto later = AddFormula("L", Expression() << 0.0);
  const auto first = AddFormula("F", Group(x) << "*" << 2.0);
  DataGroupParams params = *later->GetGroup()->GetParams();
  params.calcEquation = CalcStoreEq::kCustom;
  params.expression = Group(first) << "+" << 1.0;
  world.UpdateGroupCalcParams(later->GetGroupId(), params);
  ASSERT_LT(later->GetColumnId(), first->GetColumnId());

  CalcChangeSet changes(dataSet);
  // Only the rows of X are entered by hand; the next call adds the calculated columns that follow
  // from them. Sort() then puts a column behind those it reads.
  changes.AddRows(x, 0, 1);
  dataSet->GetCalcChangeSet(changes);
  EXPECT_THAT(changes.Sort(), ElementsAre(first->GetColumnId(), later->GetColumnId()));
  Settle();
  // Each value passes through both formulas: 1 * 2 + 1 = 3 and 2 * 2 + 1 = 5.
  EXPECT_THAT(Values(later), ElementsAre(3, 5));
}

TEST_F(ModelFollow, AColumnThatIsRemovedWhileItWaitsAddsNoRows) {
  const auto names = AddFormula("D", Expression() << Call("dataSets", {Group(AddColumn("X"))}));
  // The first pass shows that the waiting formula really adds a row after the clearing, without
  // which the 0 of the second would prove nothing. The removal can't be undone, so it has to come
  // last.
  for (const bool isRemoved : {false, true}) {
    // Finishes what is pending, so that only the work caused by the clearing waits when the column
    // is removed.
    Settle();
    ASSERT_TRUE(world.ClearDataSet(dataSet->GetId(), true));
    if (isRemoved) {
      ASSERT_TRUE(world.RemoveColumnGroup(names->GetGroupId()));
    }
    Settle();
    EXPECT_EQ(dataSet->GetRowCount(), isRemoved ? 0u : 1u);
  }
}

TEST_F(ModelFollow, CirclesEndInOneErrorAndTheRestIsComputed) {
  std::vector<std::string> log;
  // The sink refers to the local log, so it has to be replaced before the test returns, which the
  // last line does.
  SetLogOutputSink([&](std::string_view line) { log.emplace_back(line); });
  const auto x = AddColumn("X", {1, 2});
  const auto a = AddFormula("A", Group(x) << "+" << 1.0);
  const auto b = AddFormula("B", Group(a) << "+" << 1.0);
  const auto other = AddFormula("O", Group(x) << "*" << 3.0);
  const auto behind = AddFormula("D", Group(a) << "*" << 0.0);
  Settle();
  EXPECT_THAT(log, IsEmpty());

  DataGroupParams params = *a->GetGroup()->GetParams();
  // B already reads A, so letting A read B closes the circle.
  params.expression = Group(b) << "+" << Group(x);
  world.UpdateGroupCalcParams(a->GetGroupId(), params);
  Write(x, 0, {5});
  Settle();
  EXPECT_THAT(log, Contains(HasSubstr(kCircular + std::to_string(a->GetColumnId()) + " and " +
                                      std::to_string(b->GetColumnId()))));
  // The column outside the circle is still computed, 5 * 3 = 15 and 2 * 3 = 6. The one that reads
  // A isn't part of the circle but gets no numbers either: its factor 0 doesn't turn NaN into 0.
  EXPECT_THAT(Values(other), ElementsAre(15, 6));
  EXPECT_THAT(Values(a), testing::Each(testing::IsNan()));
  EXPECT_THAT(Values(behind), testing::Each(testing::IsNan()));

  x->SetLatest(1.0);  // comes back, too
  dataSet->OnStoreUnitChanged(x->GetColumnId(), "m", "cm");
  SetLogOutputSink({});
}

TEST_F(ModelFollow, ALongCircleNamesAllItsColumns) {
  const auto x = AddColumn("X", {1});
  std::vector<std::shared_ptr<CalcStore>> stores;
  CalcChangeSet changes(dataSet);
  for (const char* name : {"A", "B", "C"}) {
    // The formulas themselves read only X. The circle exists solely in the change set, through the
    // triggers added below.
    stores.push_back(AddFormula(name, Group(x)));
    changes.GetCellChanges(stores.back());
  }
  std::string ids;
  for (size_t i = 0; i < 3; ++i) {
    // (i + 2) % 3 is the predecessor: A is triggered by C, B by A and C by B.
    changes.GetCellChanges(stores[i]).AddTriggerStore(stores[(i + 2) % 3]);
    ids += std::to_string(stores[i]->GetColumnId()) + " ";
  }
  try {
    changes.Sort();
    // Reached only if Sort() returns instead of throwing.
    ADD_FAILURE();
  } catch (const CalcChangeSet::circular_dependency& error) {
    EXPECT_EQ(error.what(), kCircular + ids);
    EXPECT_EQ(error.ColumnIds().size(), 3u);
  }
}

TEST_F(ModelFollow, AFailingColumnStopsNoOther) {
  const auto x = AddColumn("X", {1, 2, 3});
  // A known function with arguments it can't work with, next to a function that doesn't exist.
  // Both leave their column without numbers, while the third column is computed in the same run.
  const auto broken = AddFormula(
      "B", Expression(Call("lowPassFilter",
                           {Group(x), Group(x), Expression() << 0.0, Expression() << 7.0})));
  const auto unknown = AddFormula("U", Expression(Call("nonsense", {Group(x)})));
  const auto sound = AddFormula("S", Group(x) << "+" << 1.0);
  Settle();
  EXPECT_THAT(Values(broken), testing::Each(testing::IsNan()));
  EXPECT_THAT(Values(unknown), testing::Each(testing::IsNan()));
  EXPECT_THAT(Values(sound), ElementsAre(2, 3, 4));
}

TEST_F(ModelFollow, AGroupHasAColumnInEveryDataSet) {
  AddColumn("X", {1, 2});
  // Afterwards the member points to the newest of three data sets, so the formulas below are added
  // from there.
  for (int i = 0; i < 2; ++i) dataSet = world.CreateStoreCollection(nullptr, dataSet.get());
  const auto x = dataSet->GetStores().front();
  recorder->Take();

  const auto calculated = AddFormula("C", Group(x) << "+" << 1.0);
  const auto onTop = AddFormula("T", Group(calculated) << "+" << 1.0);
  const auto columns = calculated->GetGroup()->GetColumnIds();
  ASSERT_EQ(columns.size(), 3u);
  // The column of the set in which the formula was added comes first, before those of the other
  // sets.
  EXPECT_EQ(columns.front(), calculated->GetColumnId());
  auto notes = recorder->Take();
  std::erase_if(notes, [](const std::string& note) { return !note.starts_with("added"); });
  ASSERT_EQ(notes.size(), 6u);
  // The first three notes belong to C, in the order of its ids. The other three are those of T.
  for (size_t i = 0; i < 3; ++i) EXPECT_EQ(notes[i], "added " + std::to_string(columns[i]));

  const uint32_t groupId = calculated->GetGroupId();
  const uint32_t onTopGroup = onTop->GetGroupId();
  // Removing C takes T along, since T reads it. Each removal is told exactly once, and only X is
  // left in each of the sets.
  EXPECT_TRUE(world.RemoveColumnGroup(groupId));
  notes = recorder->Take();
  EXPECT_EQ(std::ranges::count(notes, "group removed " + std::to_string(groupId)), 1);
  for (const uint32_t columnId : columns)
    EXPECT_EQ(std::ranges::count(notes, "removed " + std::to_string(columnId)), 1);
  EXPECT_FALSE(world.GetDataGroup(onTopGroup));
  for (const auto& each : world.GetStoreCollections()) EXPECT_EQ(each->GetStores().size(), 1u);
}

TEST_F(ModelFollow, StrikesAreCutToTheRowsThatExist) {
  const auto x = AddColumn("X", {1, 2, 3, 4});
  const auto mean = AddFormula("M", Group(x) << "-" << Expression(Call("mean", {Group(x)})));
  Settle();
  recorder->Take();
  // The number is the largest int, so adding it to the start row would overflow. It has to be cut
  // to the four rows there are, which leaves rows 2 and 3.
  dataSet->StrikeRows(true, 2, 2147483647);
  EXPECT_THAT(recorder->Take(), ElementsAre("struck 2 3", "struck 2 3"));
  Settle();
  // Struck values don't enter the mean: it is (1 + 2) / 2 = 1.5, and 1 - 1.5 = -0.5. A struck row
  // has no result itself.
  EXPECT_EQ(mean->_GetNth(0), -0.5);
  EXPECT_THAT(Values(mean)[3], testing::IsNan());
  dataSet->StrikeRows(false, -5, 3);
  EXPECT_THAT(recorder->Take(), Contains("struck 2 3"));
}

TEST_F(ModelFollow, RowsOutOfReachAreRefused) {
  const auto x = AddColumn("X", {1});
  const int id = static_cast<int>(x->GetColumnId());
  // Three ways to make a data set longer, and each must refuse both a negative number and one far
  // too large. Nothing may be left of the attempts, hence the single row afterwards.
  for (const int row : {-1, 2000000000}) {
    EXPECT_FALSE(dataSet->UpdateStoreCell(id, row, 1.0, false));
    EXPECT_FALSE(dataSet->ForceSetColumnValues(x->GetGroupId(), {{row, 1.0}}));
    EXPECT_FALSE(world.ForceDataSetRowCount(0, row, true));
  }
  EXPECT_EQ(dataSet->GetRowCount(), 1u);
  // A row a little beyond the end is allowed, and the data set grows to include it.
  EXPECT_TRUE(dataSet->UpdateStoreCell(id, 3, 1.0, false));
  EXPECT_EQ(dataSet->GetRowCount(), 4u);
}

TEST_F(ModelFollow, ColumnsOfUnequalLengthAreShortenedToOneRow) {
  const auto x = AddColumn("X", {1, 2, 3, 4, 5});
  const auto y = AddColumn("Y", {1, 2, 3});
  const auto sum = AddFormula("S", Expression(Call("sum", {Group(x)})));
  Settle();
  // X had five values, Y three and the sum a single result. All of them end at the same length, so
  // it isn't only a matter of cutting off.
  EXPECT_TRUE(world.ForceDataSetRowCount(0, 2, true));
  Settle();
  for (const auto& store : {std::shared_ptr<DataStore>(x), std::shared_ptr<DataStore>(y),
                            std::shared_ptr<DataStore>(sum)})
    EXPECT_EQ(store->GetCount(), 2u);
  EXPECT_TRUE(world.ClearDataSet(0, true));
  EXPECT_EQ(x->GetCount() + y->GetCount() + sum->GetCount() + dataSet->GetRowCount(), 0u);
}

TEST_F(ModelFollow, LiveValuesPassDownTheLine) {
  const auto x = AddColumn("X", {1});
  const auto twice = AddFormula("T", Group(x) << "*" << 2.0);
  const auto more = AddFormula("M", Group(twice) << "+" << 1.0);
  // A live value adds no row but runs through both formulas: 4 * 2 + 1 = 9.
  x->SetLatest(4.0);
  double latest = 0;
  EXPECT_TRUE(more->GetLatest(latest));
  EXPECT_EQ(latest, 9.0);

  std::map<uint32_t, double> results;
  // Only the column that reads X directly is in the result. M, which reads T, is not.
  EXPECT_TRUE(
      dataSet->ComputeCalcColumnsForValue(static_cast<int>(x->GetColumnId()), 5.0, results));
  EXPECT_THAT(results, ElementsAre(Pair(twice->GetColumnId(), 10.0)));
}

TEST_F(ModelFollow, ConstantsAndPointsCountAtOnce) {
  const auto x = AddColumn("X", {1, 2, 3, 4});
  pp::VarDictionary constant;
  constant.Set("name", "g");
  constant.Set("value", 2.0);
  const uint32_t id = world.GetConstants().AddUserConstant(constant);
  const auto scaled = AddFormula("S", Group(x) << "*" << std::make_shared<Variable>("g"));
  Settle();
  EXPECT_THAT(Values(scaled), ElementsAre(2, 4, 6, 8));

  // The id makes this a change of the existing constant.
  constant.Set("constantId", static_cast<int32_t>(id));
  constant.Set("value", 3.0);
  EXPECT_TRUE(world.GetConstants().ChangeUserConstant(constant));
  // The columns that use the constant are marked for recomputation by its name.
  world.CheckCalcColumnsForConstant("g");
  Settle();
  EXPECT_THAT(Values(scaled), ElementsAre(3, 6, 9, 12));

  // Renamed: nobody knows the old name any more.
  constant.Set("name", "h");
  // This time CheckCalcColumnsForConstant() isn't called: the change of name itself has the column
  // computed again, and g no longer leads to a value.
  EXPECT_TRUE(world.GetConstants().ChangeUserConstant(constant));
  Settle();
  EXPECT_THAT(Values(scaled)[0], testing::IsNan());
}

}  // namespace
}  // namespace qor
