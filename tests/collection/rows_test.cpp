/*
 * Checks how rows of changed cells are gathered into ranges and reported to a client. RowRanges is
 * tested alone first, then a whole experiment runs through Client and Table: a test changes cells
 * or queues rows and reads the messages that come out. Tests that compare or count messages flush
 * and take what is pending first, so that the reports of starting up don't mix with their own. The
 * last two tests look at closing, alone and while other threads still deliver.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "src/collection/RowRanges.h"
#include "src/host/LoopThread.h"
#include "tests/collection/Client.h"

using testing::Each;
using testing::ElementsAre;
using testing::Pair;
using testing::SizeIs;

namespace qor {
namespace {

constexpr char kValuesUpdated[] = "dw:data-column-values-updated";

TEST(RowRanges, MergeWhatOverlapsOrTouches) {
  // Runs are pairs of a first row and the row after the last. The rows 5-7, 8-9 and 3-4 touch and
  // become 3 to 10. Row 0 stays apart because rows 1 and 2 are missing, and a count of 0 adds
  // nothing.
  RowRanges ranges;
  ranges.Add(5, 3);
  ranges.Add(8, 2);
  ranges.Add(3, 2);
  ranges.Add(0, 1);
  ranges.Add(4, 0);
  EXPECT_THAT(ranges.GetRuns(), ElementsAre(Pair(0, 1), Pair(3, 10)));
  // The end would be 2147483651, which a 32-bit int can't hold.
  ranges.Add(2147483647, 4);  // past the end of int
  // Once all rows are in, a further Add changes nothing. The list of runs is then empty, so an
  // empty list alone doesn't mean that there are no rows; IsAll tells the two apart.
  ranges.AddAll();
  ranges.Add(1, 1);
  EXPECT_TRUE(ranges.IsAll());
  EXPECT_THAT(ranges.GetRuns(), SizeIs(0));
}

TEST(RowRanges, HoldTheSameRowsAsASet) {
  constexpr unsigned kSeed = 8;
  // A fixed seed gives the same rounds on each run, so a failure can be repeated from the seed and
  // round in its message.
  std::mt19937 random(kSeed);
  for (int round = 0; round < 200; ++round) {
    RowRanges ranges;
    std::set<int64_t> expected;
    for (int i = 0; i < 20; ++i) {
      // Twenty runs of 0 to 5 rows among the first 64 rows overlap, touch and repeat often, and
      // some are empty.
      const int first = static_cast<int>(random() % 60);
      const unsigned count = random() % 6;
      ranges.Add(first, count);
      for (unsigned row = 0; row < count; ++row) expected.insert(first + row);
    }
    std::set<int64_t> rows;
    int64_t previousEnd = -1;
    for (const auto& [first, end] : ranges.GetRuns()) {
      // A run that began right at the previous end should have been merged with it, so equality
      // fails too. Starting from -1 lets the first run begin at row 0.
      EXPECT_GT(first, previousEnd);
      for (int64_t row = first; row < end; ++row) rows.insert(row);
      previousEnd = end;
    }
    ASSERT_EQ(rows, expected) << "seed " << kSeed << ", round " << round;
  }
}

// A manual experiment with its two columns.
struct Table {
  // Members are set in the order of their declaration: the experiment comes first because the
  // others are taken from it, and the data set comes before the ids of its columns. Holding the
  // experiment keeps the world reference valid.
  explicit Table(Client& client)
      : experiment(client.StartExperiment()),
        world(experiment->GetDataWorld()),
        controller(experiment->GetController()),
        dataSet(world.GetLatestStoreCollection()),
        x(dataSet->GetColumnIdAtPosition(0)),
        y(dataSet->GetColumnIdAtPosition(1)) {}

  bool Type(unsigned columnId, int row, const pp::Var& value) const {
    return world.UpdateData(columnId, {{row, value}}, false);
  }

  const std::shared_ptr<Experiment> experiment;
  DataWorld& world;
  const std::shared_ptr<DataCollectionController> controller;
  const std::shared_ptr<StoreCollection> dataSet;
  const unsigned x;
  const unsigned y;
};

TEST(RowReports, SendTypedCells) {
  Client client;
  const Table table(client);
  client.Take();
  EXPECT_TRUE(table.Type(table.x, 1, 2.5));
  const pp::VarDictionary report(pp::VarArray(client.WaitFor(kValuesUpdated)).Get(0));
  EXPECT_EQ(report.Get("columnId").AsInt(), static_cast<int>(table.x));
  EXPECT_EQ(report.Get("experimentId").AsInt(), static_cast<int>(table.experiment->GetId()));
}

TEST(RowReports, ReadEachCellsOwnValue) {
  Client client;
  const Table table(client);
  // In a text column "007" has to come back with its zeros, which a number would lose.
  ASSERT_TRUE(table.world.ChangeColumnDataType(table.y, kQorUdmDataText));
  table.Type(table.x, 0, 1.5);
  table.Type(table.x, 2, 3);
  table.Type(table.y, 0, "007");
  table.Type(table.y, 2, "end");
  table.controller->FlushRows();
  client.Take();
  table.controller->PrepareForImportingExperiment({});  // holds the thread back

  const auto x = table.dataSet->GetDataStore(table.x);
  const auto y = table.dataSet->GetDataStore(table.y);
  // Sends what waits and gives the first report as text. With no report at all, at(0) throws and
  // the test fails.
  const auto report = [&] {
    table.controller->FlushRows();
    return Text(pp::VarArray(client.Take(kValuesUpdated).at(0)).Get(0));
  };
  const std::string start = R"({"columnId":)" + std::to_string(table.x) + R"(,"experimentId":)" +
                            std::to_string(table.experiment->GetId());
  // Four rows from row 1. Row 2 alone has a value; row 1 was left out and rows 3 and 4 lie past
  // the last typed cell, so these three give null.
  table.controller->UpdateDataForColumn(x, 1, 4);
  EXPECT_EQ(report(), start + R"(,"rows":[1,2,3,4],"values":[null,3,null,null],)"
                              R"("wholeColumnFlag":false})");
  // The whole column takes the place of the rows that wait.
  table.controller->UpdateDataForColumn(x, 2, 1);
  // Row -1 asks for the whole column. The waiting row 2 is not listed a second time.
  table.controller->UpdateDataForColumn(x, -1, 0);
  EXPECT_EQ(report(), start + R"(,"rows":[0,1,2],"values":[1.5,null,3],"wholeColumnFlag":true})");
  table.controller->UpdateDataForColumn(y, -1, 0);
  // An empty cell is "" in a text column, where a number column has null.
  EXPECT_THAT(report(), testing::HasSubstr(R"("values":["007","","end"],"wholeColumnFlag":true)"));
}

TEST(RowReports, CollectAddedRowsInRuns) {
  Client client;
  const Table table(client);
  table.controller->FlushRows();
  client.Take();
  table.controller->PrepareForImportingExperiment({});
  // Added rows join only the run just before them. Row 10 of data set 7 comes after one of data
  // set 8, so it starts a run of its own and the order of arrival is kept.
  for (int row = 0; row < 10; ++row) table.controller->QueueRowAdded(7, row);
  table.controller->QueueRowAdded(8, 10);
  table.controller->QueueRowAdded(7, 10);
  // During an import even this flush sends nothing; the rows stay queued until the import is
  // finished.
  table.controller->FlushDirtyRows();
  EXPECT_THAT(client.Take(), SizeIs(0));
  table.controller->FinishImportingExperiment();
  std::string runs;
  const pp::VarArray report(client.WaitFor("dw:data-set-row-added"));
  for (const pp::Var& each : report.Elements()) {
    const pp::VarDictionary run(each);
    for (const char* key : {"dataSetId", "rowIndex", "count"})
      runs += std::to_string(run.Get(key).AsInt()) + (*key == 'c' ? ";" : ",");
  }
  EXPECT_EQ(runs, "7,0,10;8,10,1;7,10,1;");
}

TEST(RowReports, SendAThousandEditsOfASecondTenTimes) {
  constexpr int kEdits = 1000;
  Client client;
  const Table table(client);
  table.controller->FlushRows();
  client.Take();
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kEdits; ++i) {
    // Each edit has its own due time counted from the start, so delays don't add up and the edits
    // take about a second.
    std::this_thread::sleep_until(start + std::chrono::milliseconds(i));
    table.Type(table.x, i % 100, i);
  }
  std::map<int, double> seen;
  int reports = 0;
  // The last edit, 999, goes to row 99, so its arrival means that the end is reached. A row not
  // yet seen reads as 0.
  while (seen[99] != kEdits - 1) {
    const pp::VarArray columns(client.WaitFor(kValuesUpdated));
    ASSERT_EQ(columns.GetLength(), 1u);
    ++reports;
    const pp::VarDictionary column(columns.Get(0));
    const pp::VarArray rows(column.Get("rows")), values(column.Get("values"));
    for (uint32_t n = 0; n < rows.GetLength(); ++n)
      seen[rows.Get(n).AsInt()] = values.Get(n).AsDouble();
  }
  // A busy machine takes longer for the edits.
  const auto seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start);
  // One second allows 12 reports. The limit grows with the time that really passed, and at least
  // two show that the values didn't all wait for the end.
  EXPECT_LE(reports, 10 * seconds.count() + 2);
  EXPECT_GE(reports, 2);
  // Each row is written ten times and its last value must win: row 5 ends with 905.
  for (int row = 0; row < 100; ++row) EXPECT_EQ(seen[row], kEdits - 100 + row);
}

TEST(RowReports, GiveABusyClientFewerValuesNotLaterOnes) {
  Client client;
  const Table table(client);
  table.controller->FlushRows();
  client.Take();
  const auto type = [&](int row, int value) {
    table.Type(table.x, row, value);
    // Added rows are told at once. With the second ones the thread has passed the values.
    for (int pass = 0; pass < 2; ++pass) {
      table.controller->QueueRowAdded(7, pass);
      EXPECT_FALSE(client.WaitFor("dw:data-set-row-added").is_undefined());
    }
  };
  const auto cells = [](const pp::Var& reports) {
    const pp::VarDictionary report(pp::VarArray(reports).Get(0));
    return Text(report.Get("rows")) + Text(report.Get("values"));
  };

  client.SetBusy(true);
  // The first value goes out and stays untaken, so 2 and 3 wait behind it. Once the client is free
  // they arrive in one report, in which row 0 has its newest value.
  type(0, 1);
  type(0, 2);
  type(1, 3);
  const std::vector<pp::Var> untaken = client.Take(kValuesUpdated);
  ASSERT_THAT(untaken, SizeIs(1));
  EXPECT_EQ(cells(untaken[0]), "[0][1]");
  client.SetBusy(false);
  EXPECT_EQ(cells(client.WaitFor(kValuesUpdated)), "[0,1][2,3]");

  // The last values of a run don't wait, nor does the end of the experiment.
  client.SetBusy(true);
  type(2, 4);
  // This value waits behind the untaken 4 until FlushRows sends it to the client although it is
  // busy.
  type(2, 5);
  table.controller->FlushRows();
  const std::vector<pp::Var> last = client.Take(kValuesUpdated);
  ASSERT_THAT(last, SizeIs(2));
  EXPECT_EQ(cells(last[1]), "[2][5]");
}

TEST(RowReports, DoNotHoldUpClosing) {
  constexpr int kRounds = 10;
  Client client;
  std::chrono::steady_clock::duration closing{};
  for (int round = 0; round < kRounds; ++round) {
    const Table table(client);
    table.Type(table.x, 0, 1);
    ASSERT_FALSE(client.WaitFor(kValuesUpdated).is_undefined());  // the thread rests now
    const auto start = std::chrono::steady_clock::now();
    // Only this call is timed. The table still holds the experiment, so its destruction falls
    // outside the measurement.
    client.Factory().CloseExperiment(table.experiment);
    closing += std::chrono::steady_clock::now() - start;
  }
  EXPECT_LT(closing, kRounds * std::chrono::milliseconds(50));
}

// Measurements arrive and are sent while experiments close; whoever delivers them may be the last
// to hold the experiment.
TEST(RowReports, EndWithTheirExperimentWhateverStillArrives) {
  pp::LoopThread loop("experiments");
  ExperimentFactory::Init(loop.GetLoop());
  loop.Start();
  std::atomic<bool> stop{false};
  const auto deliver = [&stop](bool flush) {
    for (int row = 0; !stop; ++row) {
      // Looked up anew in each pass. The local pointers keep the experiment and its controller
      // alive to the end of the pass, even if it closes meanwhile.
      const auto experiment = ExperimentFactory::FindExperiment(0);
      const auto controller = experiment ? experiment->GetController() : nullptr;
      if (!controller) continue;
      if (const auto dataSet = experiment->GetDataWorld().GetLatestStoreCollection())
        for (const auto& store : dataSet->GetStores()) {
          store->SetValue(row % 50, row, true);
          controller->UpdateDataForColumn(store, row % 50, 1);
        }
      controller->QueueRowAdded(1, row);
      if (flush) controller->FlushRows();
    }
  };
  // One thread only queues while the other also flushes, so reports are sent from outside the
  // controller as well.
  std::thread first(deliver, false), second(deliver, true);
  for (int round = 0; round < 50; ++round) {
    loop.GetLoop().PostWork([] {
      ExperimentFactory& factory = *ExperimentFactory::Instance();
      const auto experiment = factory.NewExperiment();
      experiment->Configure(Json(R"({"sessionType": "ManualEntry"})"));
      factory.CloseExperiment(experiment);
    });
    loop.WaitForPostedWork();
  }
  // Both threads must have ended before the loop stops and the factory is released, because they
  // look up experiments in it until then.
  stop = true;
  first.join();
  second.join();
  loop.Stop();
  ExperimentFactory::Release();
}

}  // namespace
}  // namespace qor
