// Data sets and column groups of an experiment, as clients make, change and ask about them.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/dataworld/Color.h"
#include "src/dataworld/SensorStore.h"
#include "src/experiment/Udm.h"
#include "src/sensors/Sensor.h"
#include "tests/dataworld/Model.h"
#include "tests/dataworld/Recorder.h"

namespace qor {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class WorldDataSets : public testing::Test, public Model {
 protected:
  // Passes no data set to copy from; types that copy columns have to find their source in the
  // world.
  std::shared_ptr<StoreCollection> Create(const std::string& type, int matchGroupId = 0) {
    pp::VarDictionary description;
    description.Set("type", type);
    description.Set("matchGroupId", matchGroupId);
    return world.CreateStoreCollection(&description, nullptr);
  }

  std::string NameOf(uint32_t dataSetId) const {
    _QorUdmDatasetInfo info;
    qor_udm_dataset_get_info(experiment->GetId(), dataSetId, &info);
    // The name is copied first, because destroying the info releases its strings.
    std::string name = info.name;
    qor_udm_dataset_info_destroy(&info);
    return name;
  }

  // Joins name and unit with a space, so a column without a unit reads "X " with the space at its
  // end.
  static std::vector<std::string> NamesAndUnits(const StoreCollection& dataSet) {
    std::vector<std::string> texts;
    for (const auto& store : dataSet.GetStores()) {
      const auto params = store->GetGroup()->GetParams();
      texts.push_back(params->name + " " + params->units);
    }
    return texts;
  }
};

// Numbers aren't used again, even after ClearAll: the next unnamed set is 3, not 1. A set that was
// given the name "Data Set 4" takes that name out of use, so the one after it is 5.
TEST_F(WorldDataSets, UnnamedOnesAreNumberedForEver) {
  EXPECT_EQ(NameOf(dataSet->GetId()), "Data Set 1");
  EXPECT_EQ(NameOf(world.AddDataSet("", kQorUdmDatasetOrdinary, 0)), "Data Set 2");
  world.ClearAll();
  EXPECT_EQ(NameOf(world.AddDataSet("", kQorUdmDatasetOrdinary, 0)), "Data Set 3");
  EXPECT_EQ(NameOf(world.AddDataSet("Mine", kQorUdmDatasetOrdinary, 0)), "Mine");
  world.AddDataSet("Data Set 4", kQorUdmDatasetOrdinary, 0);  // as a reopened document may have
  EXPECT_EQ(NameOf(world.AddDataSet("", kQorUdmDatasetOrdinary, 0)), "Data Set 5");
}

TEST_F(WorldDataSets, HaveTheColumnsOfTheirType) {
  const auto x = AddColumn("X", {1, 2});
  AddColumn("Y");
  EXPECT_THAT(NamesAndUnits(*Create("fft")), ElementsAre("Frequency Hz", "Amplitude Hz"));
  EXPECT_THAT(NamesAndUnits(*Create("histogram")), ElementsAre("Bins ", "Frequency "));
  EXPECT_EQ(Create("prediction")->GetStores().size(), 2u);
  EXPECT_THAT(NamesAndUnits(*Create("spark-lines")), ElementsAre("X ", "Y "));
  // Only the column of the group asked for is copied, so Y is missing here.
  const auto match = Create("graph-match", static_cast<int>(x->GetGroupId()));
  EXPECT_THAT(NamesAndUnits(*match), ElementsAre("X "));
  EXPECT_FALSE(world.ForceSetLatestDataSet(match->GetId()));  // no run would be kept there
  // None of the sets made so far has taken over as the latest. An unknown type below does: it
  // gives a set without columns that becomes the latest.
  EXPECT_EQ(world.GetLatestStoreCollection(), dataSet);

  const auto unknown = Create("nonsense");
  EXPECT_THAT(unknown->GetStores(), IsEmpty());
  EXPECT_EQ(world.GetLatestStoreCollection(), unknown);
}

TEST_F(WorldDataSets, PassTheFormulasOfASpectrumOn) {
  const auto x = AddColumn("X");
  const auto spectrum = Create("spectrum");
  ASSERT_TRUE(world.ForceSetLatestDataSet(spectrum->GetId()));
  const auto formula = AddFormula("F", Group(x));
  _QorUdmDatacolumnInfo info;
  ASSERT_TRUE(qor_udm_datacolumn_get_info(formula->GetDocumentId(), formula->GetColumnId(), &info));
  EXPECT_EQ(info.store_type, kQorUdmStoreCalculated);
  EXPECT_EQ(info.equation_type, CalcStoreEq::kCustom);
  qor_udm_datacolumn_info_destroy(&info);
}

// The column in the graph-match set holds typed values although its group has a formula. When that
// formula changes and the set is copied, the copy must still be entered as manual, or the formula
// would take over what was typed.
TEST_F(WorldDataSets, CopyTypedColumnsOfACalculatedGroupAsTyped) {
  const auto x = AddColumn("X");
  const uint32_t groupId = AddFormula("F", Group(x))->GetGroupId();
  const auto match = Create("graph-match", static_cast<int>(groupId));
  DataGroupParams changed = *world.GetDataGroup(groupId)->GetParams();
  changed.expression = Expression() << 1.0;
  ASSERT_TRUE(world.UpdateGroupCalcParams(groupId, changed));

  const auto next = world.CreateStoreCollection(nullptr, match.get());
  const auto copy = next->GetDataStoreByGroupId(groupId);
  _QorUdmDatacolumnInfo info;
  ASSERT_TRUE(qor_udm_datacolumn_get_info(copy->GetDocumentId(), copy->GetColumnId(), &info));
  EXPECT_EQ(info.store_type, kQorUdmStoreManual);
  qor_udm_datacolumn_info_destroy(&info);
}

// With the world empty there is nothing to copy columns from. The calls return null, and the count
// in the document shows that no half-made data set stays behind.
TEST_F(WorldDataSets, CopiesNeedADataSetToCopy) {
  world.ClearAll();
  const uint32_t document = experiment->GetId();
  const uint32_t before = qor_udm_dataset_count(document);
  EXPECT_FALSE(Create("spark-lines"));
  EXPECT_FALSE(Create("graph-match", 5));
  EXPECT_EQ(qor_udm_dataset_count(document), before);
  EXPECT_THAT(world.GetStoreCollections(), IsEmpty());

  // Columns made afterwards are announced as ever.
  dataSet = Create("regular");
  const auto recorder = std::make_shared<Recorder>();
  world.SetDelegate(recorder);
  const auto column = AddColumn("X");
  EXPECT_THAT(recorder->Take(), ElementsAre("added " + std::to_string(column->GetColumnId())));
}

TEST_F(WorldDataSets, AreFoundByTheClientsIdsAndTheirColumns) {
  const auto x = AddColumn("X");
  pp::VarDictionary description;
  description.Set("foreignId", 7);
  const auto second = world.CreateStoreCollection(&description, dataSet.get());
  const uint32_t copy = second->GetDataStoreByGroupId(x->GetGroupId())->GetColumnId();
  EXPECT_EQ(world.GetStoreCollectionForForeignId(7), second);
  // The client's own number 7 leads to the id that the document gave the data set.
  EXPECT_EQ(world.GetNativeId(7), second->GetId());
  // Positions count from 0, so the second data set is at 1, and -1 means that no data set has the
  // column.
  EXPECT_EQ(world.GetStoreCollectionPosition(copy), 1);
  EXPECT_EQ(world.GetStoreCollectionPosition(4711), -1);

  // A column outside the latest data set is found, and the latest one named.
  std::shared_ptr<StoreCollection> searched;
  // An empty searched lets the call look through the data sets. It finds x in the first one, yet
  // sets searched to the latest, which is the second.
  EXPECT_EQ(world.GetStoreForColumn(x->GetColumnId(), searched), x);
  EXPECT_EQ(searched, second);
  // searched is set by now and confines the search to the second data set, where x isn't. This
  // check depends on the call above.
  EXPECT_FALSE(world.GetStoreForColumn(x->GetColumnId(), searched));

  EXPECT_THAT(world.GetDatasetNamesForGroupName("X"), ElementsAre("Data Set 1", "Data Set 2"));
  EXPECT_THAT(world.GetDatasetNamesForGroupName("Z"), IsEmpty());
  EXPECT_THAT(world.GetDatasetIdsForGroupId(x->GetGroupId()),
              ElementsAre(dataSet->GetId(), second->GetId()));
  EXPECT_EQ(world.GetStoresForGroupId(x->GetGroupId()).size(), 2u);

  // The latest one is emptied, any other goes.
  Write(second->GetDataStore(copy), 0, {1, 2});
  // The id 0 means the latest data set, here the second. It stays in the world without rows.
  EXPECT_TRUE(world.RemoveOrClearStoreCollection(0));
  EXPECT_EQ(second->GetRowCount(), 0u);
  EXPECT_TRUE(world.RemoveOrClearStoreCollection(dataSet->GetId()));
  EXPECT_THAT(world.GetStoreCollections(), ElementsAre(second));
  // The column of the removed set has left the group, though x still holds the store itself. The
  // second attempt to remove the set then fails.
  EXPECT_THAT(x->GetGroup()->GetColumnIds(), ElementsAre(copy));
  EXPECT_FALSE(world.RemoveOrClearStoreCollection(dataSet->GetId()));
}

TEST_F(WorldDataSets, RenamingOneReachesTheFormulasThatNameIt) {
  const auto x = AddColumn("X", {1, 2});
  const auto names = AddFormula(
      "N", Expression(Call("dataSets", {Group(x), Expression() << 1.0, Expression() << 2.0})));
  Settle();
  EXPECT_TRUE(world.ChangeDataSetName(dataSet->GetId(), "Run"));
  // Here 0 doesn't stand for the latest data set, as it does when removing one.
  EXPECT_FALSE(world.ChangeDataSetName(0, "Run"));
  // The quit is delayed by 50 so that work queued by the rename can run in the loop first,
  // including the formula that writes the names.
  loop.PostWork([this] { loop.PostQuit(); }, 50);
  loop.Run();
  char* text = qor_udm_datacell_get_string(experiment->GetId(), names->GetColumnId(), 0);
  EXPECT_STREQ(text, "Run");
  free(text);
}

// The dependent columns are those the formula reads, not those that read it: the sum has x and y,
// while x has none although the sum uses it.
TEST_F(WorldDataSets, ColumnsFollowTheirFormulasInputs) {
  const auto x = AddColumn("X", {1, 2});
  const auto y = AddColumn("Y", {3, 4});
  const auto sum = AddFormula("S", Group(y) << "+" << Group(x));
  EXPECT_THAT(world.GetDependentColumns(sum->GetColumnId()),
              testing::UnorderedElementsAre(x->GetColumnId(), y->GetColumnId()));
  EXPECT_THAT(world.GetDependentColumns(x->GetColumnId()), IsEmpty());
  EXPECT_THAT(world.GetDependentColumns(4711), IsEmpty());

  // There are no numbers in texts.
  Settle();
  EXPECT_THAT(Values(sum), ElementsAre(4, 6));
  EXPECT_TRUE(world.ChangeColumnDataType(x->GetColumnId(), kQorUdmDataText));
  Settle();
  // Y still holds 3, but X has only texts now, and a sum with one missing number is missing too.
  EXPECT_THAT(Values(sum)[0], testing::IsNan());
}

// A name is refused if another group has it, while a column may be given the name it already has.
TEST_F(WorldDataSets, ColumnNamesBelongToOneGroup) {
  const uint32_t x = AddColumn("X")->GetColumnId();
  AddColumn("Y");
  EXPECT_FALSE(world.ChangeColumnName(x, "Y"));
  EXPECT_TRUE(world.ChangeColumnName(x, "X"));
  EXPECT_TRUE(world.ChangeColumnName(x, "Z"));
  EXPECT_TRUE(world.GetGroups().GetGroupByName("Z"));
  EXPECT_FALSE(world.ChangeColumnName(4711, "A"));
  const auto fft = Create("fft");
  // Groups of special data sets count as well: "Amplitude" is taken as long as the fft set exists.
  // That set isn't the latest, so removing it really frees the name.
  EXPECT_FALSE(world.ChangeColumnName(x, "Amplitude"));
  EXPECT_TRUE(world.RemoveOrClearStoreCollection(fft->GetId()));
  EXPECT_TRUE(world.ChangeColumnName(x, "Amplitude"));
  EXPECT_TRUE(world.ChangeUnit(x, "m"));
  EXPECT_EQ(world.FindStoreForColumn(x)->GetGroup()->GetParams()->units, "m");
}

TEST_F(WorldDataSets, ColoursAndSymbolsAreAllThatPropertiesChange) {
  const uint32_t column = AddColumn("X")->GetColumnId();
  // The colour is set first and key afterwards, so each call carries a valid colour unless key is
  // "color" and replaces it.
  const auto change = [&](const char* key, const pp::Var& value) {
    pp::VarDictionary properties;
    properties.Set("color", "#ff8000");
    properties.Set(key, value);
    return world.ChangeColumnProperties(column, properties);
  };
  const auto red = [&] {
    _QorUdmDatacolumnInfo info;
    // The mask has to be set before the call, as it selects what is fetched.
    info.mask = kQorUdmColumnColor;
    qor_udm_datacolumn_get_info(experiment->GetId(), column, &info);
    return info.color.red;
  };
  const double before = red();
  // A text for the name or unit refuses the whole call, the colour included. A colour that can't
  // be read is accepted but changes nothing, so red is still as before after all three calls.
  EXPECT_FALSE(change("name", "Y"));
  EXPECT_FALSE(change("unit", "m"));
  EXPECT_TRUE(change("color", "no colour"));
  EXPECT_EQ(red(), before);
  // A name that isn't a text doesn't count as an attempt to rename, so the colour goes through: ff
  // becomes 1.0.
  EXPECT_TRUE(change("name", 5));
  EXPECT_EQ(red(), 1.0);
}

// The typed target velocities have no sensor of their own, but must change along with the motion
// sensor: at 100 cm to the metre, 2 becomes 200 and 3 becomes 300.
TEST_F(WorldDataSets, VelocitiesToMatchFollowTheMotionSensorsUnit) {
  const auto sensor =
      MakeLooseSensor(MakeEntry("MD", "Position", MakeUnits({{"m", 1}, {"cm", 100}})),
                      qor_udm_document_new_id(experiment->GetId()));
  const auto position = dataSet->CreateSensorStore(sensor);
  position->AddValue(2.0);
  const auto velocity = AddColumn("Velocity");
  velocity->GetGroup()->SetSensorMapId("CC_MDV", false, false);
  const auto match = Create("graph-match", static_cast<int>(velocity->GetGroupId()));
  const auto target = match->GetDataStoreByGroupId(velocity->GetGroupId());
  Write(target, 0, {3});

  // The document knows what a data set is for, also when it was loaded.
  match->SetKind(StoreCollection::kRegular);
  // The kind held in memory was just set to regular, so the target is converted only if the
  // purpose of the set is read from the document.
  EXPECT_TRUE(world.ChangeSensorUnit(sensor->GetId(), "cm"));
  EXPECT_EQ(position->_GetNth(0), 200.0);
  EXPECT_EQ(target->_GetNth(0), 300.0);
  EXPECT_FALSE(world.ChangeSensorUnit(4711, "cm"));
}

TEST(ColorText, IsHexadecimalOrCss) {
  // A failed conversion gives an empty list, which no colour does, as a colour has four parts.
  const auto convert = [](const std::string& text) -> std::vector<double> {
    _QorUdmColor color;
    if (!Color::ConvertStringToUDMColor(text, color)) return {};
    return {color.red, color.green, color.blue, color.alpha};
  };
  // Parts are scaled to 0 to 1, so 0x80 is 128 / 255. Without an alpha in the text, alpha is 1.
  EXPECT_THAT(convert("#FF8000"), ElementsAre(1, 128 / 255.0, 0, 1));
  EXPECT_THAT(convert("orange"), ElementsAre(1, 165 / 255.0, 0, 1));
  // Exactly six hexadecimal digits must follow the "#". The sign in "#+10000" matters because
  // common number parsers accept one and would read the rest.
  for (const char* text : {"", "#ff8000aa", "#f80", " #ff8000", "0xff8000", "#gg0000", "#+10000"})
    EXPECT_THAT(convert(text), IsEmpty()) << text;

  Color color;
  // This one also takes "0x", which the conversion above refuses, but it does need a prefix. It is
  // always written back with "#".
  EXPECT_TRUE(color.SetHexColor("0xff8000"));
  EXPECT_EQ(color.GetHexColor(), "#ff8000");
  EXPECT_FALSE(color.SetHexColor("ff8000"));
}

// Builds the text of a formula from its type number, group ids and coefficients. Ids are quoted
// and coefficients have six decimals.
TEST(FormulaText, NamesGroupsAndKeepsCoefficients) {
  struct Case {
    uint32_t type;
    std::vector<uint32_t> groups;
    std::vector<double> coefficients;
    std::string text;
  };
  // 1e-7 gets more decimals, since six would make it 0. Type 57 names its groups in reverse order,
  // and 45 puts a fixed 0.5 before its coefficients. Types 44, 14 and 3 give no text for these
  // inputs, and 1000 passes the custom equation through unchanged.
  for (const Case& each : {
           Case{6, {12}, {2, 0.5}, "2.000000 * \"12\" + 0.500000"},
           {1, {12}, {1e-7}, "\"12\" + 0.0000001"},
           {57,
            {3, 4},
            {1, 2, 3, 4, 5},
            "beatsPerMinute(\"4\", \"3\", 1.000000, 2.000000, 3.000000, 4.000000, 5.000000)"},
           {45, {3, 4}, {1, 2}, "bandPassFilter(\"3\", \"4\", 0.5,1.000000, 2.000000)"},
           {47, {3, 4}, {1}, "timeDecayFilter(\"3\", \"4\", 1.000000)"},
           {78, {3, 4, 5}, {}, "\"3\"/(\"4\"-\"5\")"},
           {86, {3, 4}, {1, 2, 3}, "1.000000 * pow(\"3\", 2.000000) * pow(\"4\", 3.000000)"},
           {44, {3, 4}, {1}, ""},
           {14, {3}, {}, ""},
           {3, {3, 4}, {1}, ""},
           {1000, {}, {}, "own"},
       }) {
    DataGroupParams params;
    params.calcEquation = static_cast<QorUdmEqType>(each.type);
    params.calcDependentGroups = each.groups;
    params.calcCoefficients = each.coefficients;
    params.calcCustomEquation = "own";
    EXPECT_EQ(DataWorld::MakeExpression(params), each.text) << each.type;
  }
}

}  // namespace
}  // namespace qor
