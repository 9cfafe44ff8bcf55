// Documents become data models; documents of older versions are corrected on the way.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "document/qor_udm_page.h"
#include "src/experiment/Udm.h"
#include "tests/dataworld/Model.h"
#include "tests/dataworld/Recorder.h"

namespace qor {
namespace {

using testing::ElementsAre;

// The tests pass this value as an equation type although it is written as a bare number, so it has
// to follow the numbering of QorUdmEqType.
constexpr auto kArctangent = static_cast<QorUdmEqType>(49);

// A document with a data set whose column "Temp" belongs to the group 106.
class WorldLoad : public testing::Test, public Model {
 protected:
  // Model is a base, so experiment and dataSet exist before the document id is taken. The id 106
  // is requested before the column names it as its group, and the tests then rely on that fixed
  // number in rewritten equations.
  WorldLoad() : document(experiment->GetId()) {
    qor_udm_document_try_id(document, 106);
    temperature = AddDocumentColumn("Temp", kQorUdmStoreManual, 106);
  }

  // Writes straight to the document; the tests hand it to the world afterwards with LoadAs. A
  // column added with group 0 has no group id known beforehand, so the tests read it back from the
  // loaded store.
  uint32_t AddDocumentColumn(const char* name, QorUdmStoreType type, uint32_t groupId = 0) {
    _QorUdmDatacolumnInfo info;
    info.name = name;
    info.store_type = type;
    info.group_id = groupId;
    return qor_udm_datacolumn_add(document, dataSet->GetId(), &info);
  }

  uint32_t AddEquation(const std::string& text) {
    _QorUdmDatacolumnInfo info;
    info.name = "C";
    info.store_type = kQorUdmStoreCalculated;
    info.equation_type = kQorUdmEqCustom;
    // The info holds a bare pointer, and the caller's string keeps the characters alive until the
    // call below has returned.
    info.custom_equation = text.c_str();
    return qor_udm_datacolumn_add(document, dataSet->GetId(), &info);
  }

  uint32_t AddDocumentDataSet(QorUdmDatasetType kind, bool latest = false) {
    _QorUdmDatasetInfo info;
    info.name = "D";
    info.kind = kind;
    info.latest = latest;
    return qor_udm_dataset_add(document, &info);
  }

  std::string EquationOf(uint32_t columnId) const {
    _QorUdmDatacolumnInfo info;
    qor_udm_datacolumn_get_info(document, columnId, &info);
    // A null pointer must not initialise a std::string, so it becomes an empty text. The
    // characters are copied before the info is destroyed, because the pointer must not be read
    // after that.
    std::string text = info.custom_equation ? info.custom_equation : "";
    qor_udm_datacolumn_info_destroy(&info);
    return text;
  }

  // The order matters: application and version are written first, ParseDocumentVersion takes them
  // up, and the load then decides by them what to correct. A test may load the same document
  // repeatedly, and corrections written into it are still there at the next load.
  void LoadAs(QorUdmAppType app, const char* version) {
    qor_udm_document_set_app_type(document, app);
    qor_udm_document_set_app_version(document, version, "today");
    experiment->GetUdm().ParseDocumentVersion();
    EXPECT_TRUE(world.LoadDocument(document));
  }

  std::vector<uint32_t> LoadedDataSets() const {
    std::vector<uint32_t> ids;
    for (const auto& each : world.GetStoreCollections()) ids.push_back(each->GetId());
    return ids;
  }

  const uint32_t document;
  uint32_t temperature;
};

// At 6.2.0 the text stays; at 6.1.0 the quoted column name becomes the id of its group, so
// "Temp"*2 turns into "106"*2. The newer version is loaded first, while the document still holds
// the original text.
TEST_F(WorldLoad, OldFormulasNameGroupsInsteadOfColumns) {
  const uint32_t column = AddEquation("\"Temp\"*2");
  LoadAs(kQorUdmAppKelbrin, "6.2.0");
  EXPECT_EQ(EquationOf(column), "\"Temp\"*2");
  EXPECT_FALSE(world.UpdateDocument());

  LoadAs(kQorUdmAppKelbrin, "6.1.0");
  EXPECT_EQ(EquationOf(column), "\"106\"*2");
  EXPECT_TRUE(world.UpdateDocument());
  // The correction has to reach two places: the text in the document, checked above, and the
  // parameters of the group that the world built from it.
  const auto store = world.FindStoreForColumn(column);
  EXPECT_EQ(store->GetGroup()->GetParams()->calcCustomEquation, "\"106\"*2");

  // What one document needs says nothing about the next.
  LoadAs(kQorUdmAppRamsett, "6.0.0");
  // The version is lower than the 6.1.0 that needed an update, but it belongs to another
  // application, so the number alone does not decide.
  EXPECT_FALSE(world.UpdateDocument());
}

TEST_F(WorldLoad, OnlyKnownNamesInQuotesAreReplaced) {
  const std::string longText = '"' + std::string(200000, 'x') + '"';
  // Pairs of the text before and after loading. A stray quote in front, or one left open at the
  // end, does not keep a properly quoted "Temp" from being replaced. An unknown name such as
  // "Nobody" leaves the whole equation as it was, including the known "Temp" beside it. The last
  // text has 200,002 characters and must come through unchanged.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"1+2", "1+2"},
      {"\"Temp\"-\"Temp\" + 1", "\"106\"-\"106\" + 1"},
      {"\"\"Temp\"", "\"\"106\""},
      {"\"Temp\" + \"Temp", "\"106\" + \"Temp"},
      {"\"Temp\" + \"Nobody\"", "\"Temp\" + \"Nobody\""},
      {longText, longText},
  };
  std::vector<uint32_t> columns;
  // The columns share the name "C" and are told apart by their ids, kept in the order of the
  // cases. A single load then corrects them together.
  for (const auto& [before, after] : cases) columns.push_back(AddEquation(before));
  LoadAs(kQorUdmAppKelbrin, "6.1.0");
  for (size_t i = 0; i < cases.size(); ++i) EXPECT_EQ(EquationOf(columns[i]), cases[i].second);
}

TEST_F(WorldLoad, OldArctangentsHadTheirArgumentsTheOtherWayRound) {
  const uint32_t y = AddDocumentColumn("Y", kQorUdmStoreManual, 0);
  // The info keeps only a pointer and a count, so this vector has to live until the column has
  // been added.
  const std::vector<uint32_t> dependents{temperature, y};
  _QorUdmDatacolumnInfo info;
  info.name = "Angle";
  info.store_type = kQorUdmStoreCalculated;
  info.equation_type = kArctangent;
  info.dependent_column_ids = dependents.data();
  info.dependent_column_count = 2;
  const uint32_t angle = qor_udm_datacolumn_add(document, dataSet->GetId(), &info);

  // The document is not renewed between the passes. 2.12.1 first keeps the stored order, 2.12.0
  // swaps it, a second load as 2.12.0 must not swap it back, and 2.12.1 then finds the swapped
  // order still in place.
  for (const auto& [version, isReversed] :
       {std::pair("2.12.1", false), {"2.12.0", true}, {"2.12.0", true}, {"2.12.1", true}}) {
    LoadAs(kQorUdmAppTennor, version);
    // The column "Y" was added without a group, so its group id is known only from the loaded
    // world.
    const uint32_t groupOfY = world.FindStoreForColumn(y)->GetGroupId();
    const auto groups =
        world.FindStoreForColumn(angle)->GetGroup()->GetParams()->calcDependentGroups;
    EXPECT_EQ(groups, isReversed ? (std::vector{groupOfY, 106u}) : (std::vector{106u, groupOfY}));
  }
}

// The equation text and the column list use opposite orders: the text names the group of the
// values, 106, before the group of the times, while GetColumnIds gives the times first. Both
// stored orders must lead to this same result.
TEST_F(WorldLoad, AHeartRateReadsTheTimesFirstHoweverTheyAreStored) {
  const uint32_t times = AddDocumentColumn("Time", kQorUdmStoreTime, 0);
  for (const std::vector<uint32_t>& stored :
       {std::vector{times, temperature}, {temperature, times}}) {
    const std::vector<double> coefficients(5, 1.0);
    _QorUdmDatacolumnInfo info;
    info.name = "Rate";
    info.store_type = kQorUdmStoreCalculated;
    info.equation_type = static_cast<QorUdmEqType>(57);
    info.dependent_column_ids = stored.data();
    info.dependent_column_count = 2;
    info.coefficients = coefficients.data();
    info.coefficient_count = 5;
    const uint32_t rate = qor_udm_datacolumn_add(document, dataSet->GetId(), &info);
    LoadAs(kQorUdmAppKelbrin, "6.2.0");
    const auto store = std::dynamic_pointer_cast<CalcStore>(world.FindStoreForColumn(rate));
    const std::string timeGroup = std::to_string(world.FindStoreForColumn(times)->GetGroupId());
    // Only the beginning of the text is compared; what follows the two groups is left open here.
    EXPECT_TRUE(store->GetGroup()->GetParams()->calcCustomEquation.starts_with(
        "beatsPerMinute(\"106\", \"" + timeGroup + "\""));
    EXPECT_THAT(store->GetEquation()->GetColumnIds(), ElementsAre(times, temperature));
  }
}

TEST_F(WorldLoad, OldColumnsOfTheUsersOwnBecomeEditable) {
  const auto add = [&](uint32_t equation) {
    _QorUdmDatacolumnInfo info;
    info.name = "C";
    info.store_type = kQorUdmStoreCalculated;
    info.equation_type = static_cast<QorUdmEqType>(equation);
    return qor_udm_datacolumn_add(document, dataSet->GetId(), &info);
  };
  // The mask names the one field that is asked for, and the answer comes from the document, not
  // from the world.
  const auto isUsers = [&](uint32_t column) {
    _QorUdmDatacolumnInfo info;
    info.mask = kQorUdmColumnUserCreated;
    EXPECT_TRUE(qor_udm_datacolumn_get_info(document, column, &info));
    return info.user_created;
  };
  const uint32_t own = add(1);
  const uint32_t ofSensor = add(59);
  // 5.16.0 has to come before 5.15.9, because the older version writes the mark into the document,
  // where a later load would still find it. Of the two columns only the one with equation type 1
  // receives the mark; type 59 stays without it.
  LoadAs(kQorUdmAppKelbrin, "5.16.0");
  EXPECT_FALSE(isUsers(own));
  LoadAs(kQorUdmAppKelbrin, "5.15.9");
  EXPECT_TRUE(isUsers(own));
  EXPECT_FALSE(isUsers(ofSensor));
}

TEST_F(WorldLoad, TakesOverTheKindsThatAreAskedFor) {
  const uint32_t first = dataSet->GetId();
  const uint32_t fft = AddDocumentDataSet(kQorUdmDatasetFFT);
  const uint32_t prediction = AddDocumentDataSet(kQorUdmDatasetPrediction);
  AddDocumentDataSet(kQorUdmDatasetSparkLines);
  AddDocumentDataSet(kQorUdmDatasetCurveFitFunctions);
  const uint32_t match = AddDocumentDataSet(kQorUdmDatasetGraphMatch);

  LoadAs(kQorUdmAppKelbrin, "6.2.0");
  // Spark lines and curve fit functions are passed over, and the rest keep the order in which they
  // were added.
  EXPECT_THAT(LoadedDataSets(), ElementsAre(first, fft, prediction, match));
  // The data sets added after the first one do not take its place as the latest.
  EXPECT_EQ(world.GetLatestStoreCollection()->GetId(), first);

  // The subset is set before the load, because it decides which kinds are taken over. With kFFT
  // the prediction drops out, with kMeters the FFT as well, while the match stays in both cases.
  experiment->SetSubset(ExperimentSubset(ExperimentSubset::kFFT));
  LoadAs(kQorUdmAppKelbrin, "6.2.0");
  EXPECT_THAT(LoadedDataSets(), ElementsAre(first, fft, match));

  // Without the graphs, nothing that hangs on them.
  experiment->SetSubset(ExperimentSubset(ExperimentSubset::kMeters));
  const uint32_t last = AddDocumentDataSet(kQorUdmDatasetOrdinary);
  // The first pass marks the first data set as latest, and the mark wins over the order. The
  // second pass removes the mark, and the choice falls on the ordinary data set that was added
  // last.
  for (const bool isNamed : {true, false}) {
    _QorUdmDatasetInfo info;
    info.latest = isNamed;
    // The mask names the latest flag as the field to write, so the default name and kind in this
    // info are not meant for the document.
    info.mask = kQorUdmDatasetLatest;
    qor_udm_dataset_set_info(document, first, &info);
    LoadAs(kQorUdmAppKelbrin, "6.2.0");
    EXPECT_THAT(LoadedDataSets(), ElementsAre(first, match, last));
    EXPECT_EQ(world.GetLatestStoreCollection()->GetId(), isNamed ? first : last);
  }
}

// Both data sets hold a column "Time", stored as manual in the older match and as time in the
// newer run. The common group has to take its store type from the run, although the match comes
// first in the document.
TEST_F(WorldLoad, GroupsTakeAfterRunsAndNotAfterOlderCurvesToMatch) {
  const uint32_t match = AddDocumentDataSet(kQorUdmDatasetGraphMatch);
  const uint32_t run = AddDocumentDataSet(kQorUdmDatasetOrdinary);
  _QorUdmDatacolumnInfo info;
  info.name = "Time";
  info.store_type = kQorUdmStoreManual;
  qor_udm_datacolumn_add(document, match, &info);
  info.store_type = kQorUdmStoreTime;
  const uint32_t times = qor_udm_datacolumn_add(document, run, &info);

  LoadAs(kQorUdmAppKelbrin, "6.2.0");
  EXPECT_EQ(world.FindStoreForColumn(times)->GetGroup()->GetStoreType(), StoreType::kTime);
  EXPECT_THAT(LoadedDataSets(), ElementsAre(dataSet->GetId(), match, run));
}

// The store type of the "Time" column makes the difference: with kQorUdmStoreTime the match can
// become the latest data set, with kQorUdmStoreManual it is refused. Each pass adds a further
// match to the same document and asks about that one by its id.
TEST_F(WorldLoad, AMatchThatWasMadeWithoutACurveTakesRuns) {
  for (const auto type : {kQorUdmStoreTime, kQorUdmStoreManual}) {
    const uint32_t match = AddDocumentDataSet(kQorUdmDatasetGraphMatch);
    _QorUdmDatacolumnInfo info;
    info.name = "Time";
    info.store_type = type;
    qor_udm_datacolumn_add(document, match, &info);
    LoadAs(kQorUdmAppKelbrin, "6.2.0");
    EXPECT_EQ(world.ForceSetLatestDataSet(match), type == kQorUdmStoreTime);
  }
}

// Notes what loading tells and what the document's changes tell later.
class LoadRecorder : public Recorder {
  // Every override turns its call into a short text with the id, so a test can compare one ordered
  // list. The lines for rows, added columns and flushes come from Recorder.
  void OnDataSetAdded(unsigned id) override { Note("data set " + std::to_string(id)); }
  void OnDataSetUpdated(unsigned id) override { Note("renamed " + std::to_string(id)); }
  void OnColumnUpdated(unsigned id) override { Note("changed " + std::to_string(id)); }
  void OnGraphUpdated(unsigned id, unsigned index) override {
    Note("graph " + std::to_string(id) + " " + std::to_string(index));
  }
};

TEST_F(WorldLoad, AnnouncesEverythingAndHearsOfEachChangeOnce) {
  const double values[] = {1, 2, 3};
  qor_udm_datacell_set_doubles(document, temperature, 0, values, 3, true);
  // The temporary info lives until the end of this whole expression, which is long enough for the
  // call.
  const uint32_t graph =
      qor_udm_page_graph_add(document, std::make_unique<_QorUdmGraphInfo>().get());
  ASSERT_TRUE(graph);
  const auto recorder = std::make_shared<LoadRecorder>();
  // One object serves as delegate and as row reporter, so both kinds of calls land in one list and
  // their relative order can be checked.
  world.SetDelegate(recorder);
  world.SetRowReporter(recorder);
  LoadAs(kQorUdmAppKelbrin, "6.2.0");
  // The notes of the first load are thrown away. The second load shows that a repetition announces
  // the same things once, and that the listeners of the first load do not double the later
  // changes.
  recorder->Take();
  LoadAs(kQorUdmAppKelbrin, "6.2.0");
  const std::string column = std::to_string(temperature);
  const std::string set = std::to_string(world.GetLatestStoreCollection()->GetId());
  // The rows are reported before the data set and the column, as "0+3" for three rows from row 0.
  // The graph follows after the flush.
  EXPECT_THAT(recorder->Take(),
              ElementsAre("rows " + column + ": 0+3", "data set " + set, "added " + column, "flush",
                          "graph " + std::to_string(graph) + " 0"));
  EXPECT_EQ(world.GetLatestStoreCollection()->GetRowCount(), 3u);

  EXPECT_TRUE(world.ChangeDataSetName(world.GetLatestStoreCollection()->GetId(), "Run"));
  pp::VarDictionary properties;
  properties.Set("symbol", 3);
  EXPECT_TRUE(world.ChangeColumnProperties(temperature, properties));
  EXPECT_THAT(recorder->Take(), ElementsAre("renamed " + set, "changed " + column));
  // This change goes directly to the document, past the world, and must still be heard exactly
  // once.
  qor_udm_datacell_set_double(document, temperature, 0, false, 5.0);
  EXPECT_THAT(recorder->Take(), ElementsAre("changed " + column));
}

TEST_F(WorldLoad, AnotherDocumentTakesThePlaceOfTheFirst) {
  LoadAs(kQorUdmAppKelbrin, "6.2.0");
  Udm& udm = experiment->GetUdm();
  udm.ClearAll();
  udm.NewExperiment();
  const uint32_t other = experiment->GetId();
  // The member document keeps the id of the first experiment, so the rest of the test is worth
  // something only if the new id differs. LoadAs would load the old id, which is why the world is
  // called directly below.
  ASSERT_NE(other, document);
  _QorUdmDatasetInfo info;
  info.name = "Other";
  const uint32_t dataSetId = qor_udm_dataset_add(other, &info);
  _QorUdmMBLBrainInfo brain;
  brain.delta_t = 0.25;
  qor_udm_dataset_mbl_brain_set_info(other, dataSetId, &brain);

  EXPECT_TRUE(world.LoadDocument(other));
  EXPECT_THAT(LoadedDataSets(), ElementsAre(dataSetId));
  // The group 106 came from the first document and must not survive the change.
  EXPECT_TRUE(world.GetGroups().GetGroups().empty());
  // The constant of the data set is taken from the delta_t that was stored with it above.
  EXPECT_EQ(world.GetConstants().GetConstant("$__dcDelta", dataSetId, 0), 0.25);
}

}  // namespace
}  // namespace qor
