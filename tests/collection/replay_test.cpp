/*
 * Checks that a replay shows the client only the rows up to its time and brings the others back
 * when it ends. Recording prepares an experiment with known times and typed values and clears what
 * the client has heard so far. The first two tests go through the controller or a saved document
 * and read the messages that reach the client. The others ask a ReplayEngine of their own, for its
 * visible rows, its timing and its answer when there is no time column.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/collection/ReplayEngine.h"
#include "src/dataworld/TimeStore.h"
#include "tests/collection/Client.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace qor {
namespace {

// A data set with the times 0, 0.5, 1 and 1.5 and a column of typed values.
struct Recording {
  explicit Recording(Client& owner) : client(owner), experiment(owner.StartExperiment("{}")) {
    DataWorld& world = experiment->GetDataWorld();
    dataSet = world.GetLatestStoreCollection();
    const auto times = dataSet->CreateTimeStore(0.5, kQorUdmTimeUnitSeconds, 0);
    for (int row = 0; row < 4; ++row) times->AddValue(row * 0.5);
    valueId = dataSet->GetManualStores()[0]->GetColumnId();
    world.UpdateData(valueId, {{0, 10}, {1, 11}, {2, 12}, {3, 13}}, false);
    // The reports go out only when the test asks.
    experiment->GetController()->PrepareForImportingExperiment({});
    // Sends out what filling the columns has caused, so that Take can drop it and a test hears
    // only what it brings about itself.
    experiment->GetController()->FlushRows();
    client.Take();
  }

  // What the client hears of the typed column: "row:value" for each cell.
  std::string Heard() const {
    // Reports are held back until they are flushed, so this has to come before Take.
    experiment->GetController()->FlushRows();
    std::string heard;
    for (const pp::Var& report : client.Take("dw:data-column-values-updated")) {
      const pp::VarArray columns(report);
      for (const pp::Var& each : columns.Elements()) {
        const pp::VarDictionary column(each);
        // A report can carry several columns; only the typed one is of interest.
        if (column.Get("columnId").AsInt() != static_cast<int>(valueId)) continue;
        const pp::VarArray rows(column.Get("rows")), values(column.Get("values"));
        for (uint32_t n = 0; n < rows.GetLength(); ++n)
          heard += Text(rows.Get(n)) + ":" + Text(values.Get(n)) + " ";
      }
    }
    return heard;
  }

  Client& client;
  const std::shared_ptr<Experiment> experiment;
  std::shared_ptr<StoreCollection> dataSet;
  unsigned valueId = 0;
};

TEST(Replay, ShowsTheRowsUpToItsTime) {
  Client client;
  const Recording recording(client);
  // At time 0 only row 0 is visible. The hidden rows are reported as null, which empties their
  // cells at the client.
  recording.experiment->GetController()->OnReplayEnabled(true, recording.dataSet->GetId(), 0, 0.0);
  EXPECT_EQ(
      Text(client.Take("replay-engine-update").at(0)),
      R"({"enabled":true,"experimentId":)" + std::to_string(recording.experiment->GetId()) + "}");
  EXPECT_EQ(recording.Heard(), "0:10 1:null 2:null 3:null ");
  // Only rows that change are reported: times 0.5 and 1 come into view, row 0 already was, and row
  // 3 stays hidden.
  recording.experiment->GetController()->OnReplayEnabled(true, recording.dataSet->GetId(), 0, 1.0);
  EXPECT_EQ(recording.Heard(), "1:11 2:12 ");
  recording.experiment->GetController()->OnReplayEnabled(true, recording.dataSet->GetId(), 0, 0.2);
  EXPECT_EQ(recording.Heard(), "1:null 2:null ");
  // Ending the replay reports all rows again, also row 0, which was visible throughout.
  recording.experiment->GetController()->OnReplayEnabled(false, 0, 0, 0);
  EXPECT_EQ(recording.Heard(), "0:10 1:11 2:12 3:13 ");
}

TEST(Replay, HidesNothingOfADocumentThatWasSavedDuringOne) {
  Client client;
  const Recording recording(client);
  _QorUdmDataWorldInfo info;
  info.mask = kQorUdmDataWorldReplay;
  // Sets the state directly in the document, as if it had been saved in the middle of a replay.
  info.replay_active = true;
  info.replay_dataset_id = recording.dataSet->GetId();
  ASSERT_TRUE(qor_udm_dataworld_set_info(recording.experiment->GetId(), &info));
  const std::string saved = Export(*recording.experiment);
  // Drops what the saving side has said, so the text below comes from the import alone.
  client.Take();
  const auto again = client.Import(saved);
  again->GetController()->FlushRows();
  std::string heard;
  for (const auto& message : client.Take()) heard += message.method + Text(message.params) + "\n";
  EXPECT_THAT(heard, HasSubstr(R"(replay-engine-update{"enabled":true)"));
  EXPECT_THAT(heard, HasSubstr(R"("values":[10,11,12,13])"));
}

TEST(Replay, CountsTimeInTheColumnsUnit) {
  Client client;
  const Recording recording(client);
  const uint32_t dataSetId = recording.dataSet->GetId();
  // The stored numbers stay 0 to 1.5 but now count as milliseconds, while the engine is given
  // seconds. A timestamp of 0.0011 is 1.1 ms and shows the rows at 0, 0.5 and 1.
  recording.dataSet->GetTimeStore()->GetGroup()->SetUnit("ms", false, false);
  ReplayEngine replay(*recording.experiment);
  ASSERT_TRUE(replay.Enable(dataSetId, false, 0));
  replay.SetTimestamp(0.0011);
  EXPECT_EQ(replay.GetVisibleRows(dataSetId), 3u);
  // The replay concerns one data set; for another id nothing is hidden.
  EXPECT_EQ(replay.GetVisibleRows(dataSetId + 1), ReplayEngine::kAllRows);
  double last = 0, interval = 0, value = -1;
  EXPECT_TRUE(replay.GetTimingInformation(dataSetId, 0, last, interval));
  EXPECT_DOUBLE_EQ(last, 0.0015);
  EXPECT_DOUBLE_EQ(interval, 0.0005);
  const int columnId = static_cast<int>(recording.valueId);
  EXPECT_TRUE(replay.GetDataSetColumnNth(recording.dataSet, columnId, 0, value));
  EXPECT_EQ(value, 10);
  // Row 3 has a value but lies past the timestamp, so it cannot be read.
  EXPECT_FALSE(replay.GetDataSetColumnNth(recording.dataSet, columnId, 3, value));
}

TEST(Replay, NeedsATimeColumn) {
  Client client;
  const auto experiment = client.StartExperiment();
  ReplayEngine replay(*experiment);
  const uint32_t dataSetId = experiment->GetDataWorld().GetLatestStoreCollection()->GetId();
  // Starting at -1 shows that a failed query leaves the caller's value alone.
  double last = -1, interval = -1;
  EXPECT_FALSE(replay.Enable(dataSetId, false, 0));
  EXPECT_FALSE(replay.Enable(dataSetId, true, 0));
  EXPECT_EQ(replay.GetVisibleRows(dataSetId), ReplayEngine::kAllRows);
  EXPECT_FALSE(replay.GetTimingInformation(dataSetId, 0, last, interval));
  EXPECT_EQ(last, -1);
}

}  // namespace
}  // namespace qor
