/*
 * Tests how experiments are created, found, closed and imported through the factory, and what they
 * tell the client. Most of this runs inside a Laboratory, which has to exist before the first
 * experiment because it sets up the factory and the message channel; notifications gather there
 * until a test takes them. One test does without it and runs the factory on a loop thread, so that
 * a second thread can ask for experiments meanwhile.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>

#include "src/collection/DataCollectionController.h"
#include "src/host/LoopThread.h"
#include "src/sensors/SensorWorld.h"
#include "tests/experiment/Laboratory.h"
#include "tests/host/log_lines.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace qor {
namespace {

// Turns the message of a thrown std::runtime_error into a value that can be compared. Exceptions
// of other types pass through and fail the test.
std::string ErrorOf(const std::function<void()>& action) {
  try {
    action();
    return "";
  } catch (const std::runtime_error& error) {
    return error.what();
  }
}

TEST(Factory, FindsOpenExperiments) {
  const Laboratory laboratory;
  ExperimentFactory& factory = laboratory.Factory();
  // The id 0 means the active experiment, and there is none yet. Further down it yields the one
  // created last.
  EXPECT_EQ(ErrorOf([&] { factory.GetExperiment(0); }), "Experiment not created");
  const auto first = factory.NewExperiment();
  const auto second = factory.NewExperiment();
  const uint32_t closed = second->GetId();
  EXPECT_NE(first->GetId(), closed);
  EXPECT_EQ(factory.GetExperiment(0), second);
  EXPECT_EQ(factory.GetExperiment(first->GetId()), first);

  factory.CloseExperiment(second);
  // Closing an experiment again must do no harm. The one before it has become active by then.
  factory.CloseExperiment(second);
  EXPECT_EQ(factory.GetActiveExperiment(), first);
  // For an id that is closed GetExperiment throws, whereas FindExperiment returns null.
  EXPECT_EQ(ErrorOf([&] { factory.GetExperiment(closed); }),
            "experiment id " + std::to_string(closed) + " is not valid.");
  EXPECT_EQ(ExperimentFactory::FindExperiment(closed), nullptr);

  LogLines log;
  EXPECT_TRUE(factory.CheckExperimentId(first->GetId()));
  EXPECT_FALSE(factory.CheckExperimentId(closed));
  EXPECT_FALSE(factory.CheckExperimentId(99999));
  // Two lines for three checks: the open experiment logs nothing, and an id that was closed is
  // told apart from one that was never given out.
  EXPECT_THAT(log.Take(), ElementsAre(HasSubstr("was already closed!"),
                                      HasSubstr("Experiment with id 99999 doesn't exist.")));
}

TEST(Factory, ClosesExperimentsByIdOrAllButTheActiveOne) {
  const Laboratory laboratory;
  ExperimentFactory& factory = laboratory.Factory();
  // Must also work while there is no experiment at all.
  factory.PruneExperiments();
  const auto first = factory.NewExperiment();
  const auto second = factory.NewExperiment();
  const auto third = factory.NewExperiment();
  factory.DeleteExperiment(0);  // here it doesn't mean the active one
  EXPECT_EQ(factory.GetActiveExperiment(), third);
  factory.DeleteExperiment(third->GetId());
  // The test's own pointer keeps the object alive after it has been closed, so the missing
  // controller is what shows the closing.
  EXPECT_FALSE(third->GetController());

  // The second experiment has become active through the deletion of the third, so pruning spares
  // it and closes the first.
  factory.PruneExperiments();
  EXPECT_EQ(factory.GetActiveExperiment(), second);
  EXPECT_TRUE(second->GetController());
  EXPECT_FALSE(first->GetController());
  EXPECT_FALSE(ExperimentFactory::FindExperiment(first->GetId()));
}

TEST(Factory, LeavesNothingOfAFailedImport) {
  Laboratory laboratory;
  const auto active = laboratory.Factory().NewExperiment();
  EXPECT_EQ(ErrorOf([&] { laboratory.Import("hello"); }), "Document content invalid");
  // The failed import must neither stay open nor take the place of the active experiment.
  EXPECT_EQ(laboratory.Factory().GetExperiment(0), active);
}

TEST(Factory, MakesAnImportActiveWhenAllOfItIsThere) {
  Laboratory laboratory;
  const auto before = laboratory.Factory().NewExperiment();
  std::set<std::shared_ptr<Experiment>> active;
  std::set<std::shared_ptr<Experiment>> found;
  const auto self = std::this_thread::get_id();
  // The observer runs on whichever thread sends, outside the laboratory's lock, and the two sets
  // have no lock of their own. Other threads therefore leave before they touch them. The thread id
  // is captured by value, so that this check doesn't depend on the test's local variables.
  laboratory.OnNotification([&, self](const pp::VarDictionary& params) {
    // Rows are reported from another thread, also later.
    if (std::this_thread::get_id() != self || !params.HasKey("experimentId")) return;
    const auto id = static_cast<uint32_t>(params.Get("experimentId").AsInt());
    active.insert(ExperimentFactory::FindExperiment(0));
    found.insert(ExperimentFactory::FindExperiment(id));
  });
  const auto imported = laboratory.Import("t,y\n0.0,1.5\n0.1,1.6\n", R"(, "format": "csv")");
  // The sets are destroyed before the laboratory, whose row threads send until its destructor has
  // closed them. So the observer has to go first.
  laboratory.OnNotification(nullptr);
  // During the import the id 0 still led to the earlier experiment, while the id in the
  // notifications already led to the new one. A set with exactly one member also proves that at
  // least one notification came.
  EXPECT_THAT(active, ElementsAre(before));
  EXPECT_THAT(found, ElementsAre(imported));
  EXPECT_EQ(laboratory.Factory().GetExperiment(0), imported);
}

// Devices ask while experiments come, go and end with the module, and their threads may be the last
// to hold one.
TEST(Factory, AnswersOtherThreadsWhileExperimentsComeAndGo) {
  pp::LoopThread loop("experiments");
  ExperimentFactory::Init(loop.GetLoop());
  loop.Start();
  std::atomic<bool> stop{false};
  std::thread device([&stop] {
    while (!stop) {
      const auto experiment = ExperimentFactory::FindExperiment(0);
      // Happens before the first experiment exists and after the release.
      if (!experiment) continue;
      experiment->GetUdm().GetDerivativePoints();
      // Closing takes the controller away while this thread still holds the experiment, so it is
      // fetched once and checked.
      if (const auto controller = experiment->GetController()) controller->HasCollectedData();
      for (const auto& dataSet : experiment->GetDataWorld().GetStoreCollections())
        experiment->GetDataWorld().UpdateDataSetRowAdded(dataSet->GetId(), 0);
    }
  });
  for (int round = 0; round < 100; ++round) {
    // Rounds 0, 10, 20 and so on up to 90 leave their experiment open. Ninety are closed at once,
    // and ten are left for the release to deal with.
    loop.GetLoop().PostWork([isClosed = round % 10 != 0] {
      ExperimentFactory& factory = *ExperimentFactory::Instance();
      const auto experiment = factory.NewExperiment();
      experiment->Configure(Json(R"({"sessionType": "ManualEntry"})"));
      const Plot plot(*experiment);
      experiment->GetDataWorld().UpdateData(plot.trace, {{0, 1.5}, {1, 2.5}}, false);
      if (isClosed) factory.CloseExperiment(experiment);
    });
  }
  loop.WaitForPostedWork();
  loop.Stop();
  // The loop has stopped, so no posted work can still use the factory. The device thread is
  // stopped only afterwards, because its questions have to get an answer during and after the
  // release too.
  ExperimentFactory::Release();
  stop = true;
  device.join();
}

TEST(Experiment, TellsTheClientWhenItIsSetUp) {
  Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  experiment->Configure(Json(R"({"sessionType": "ManualEntry", "sessionSubtype": "qz-gc"})"));
  const auto messages = laboratory.Take("dw:session-started");
  ASSERT_EQ(messages.size(), 1u);
  const pp::VarDictionary started(messages[0]);
  EXPECT_EQ(started.Get("experimentId").AsInt(), static_cast<int32_t>(experiment->GetId()));
  EXPECT_EQ(started.Get("sessionType").AsString(), "ManualEntry");
  EXPECT_EQ(started.Get("sessionSubtype").AsString(), "qz-gc");
  EXPECT_FALSE(started.Get("imported").AsBool());
  EXPECT_TRUE(started.HasKey("mode"));
}

TEST(Experiment, HasNoControllerOnceItCloses) {
  Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  const Plot plot(*experiment);
  EXPECT_TRUE(experiment->GetController());
  experiment->Close();
  EXPECT_FALSE(experiment->GetController());
  // Drops what has come so far, so that the check below sees just what the refused calls sent.
  laboratory.Take();
  EXPECT_FALSE(experiment->Restored());
  EXPECT_THROW(experiment->Configure(Json("{}")), std::runtime_error);
  EXPECT_TRUE(laboratory.Take("dw:session-started").empty());
  // Its document can still be read.
  EXPECT_THAT(Export(*experiment), HasSubstr("<Document>"));
}

TEST(Experiment, LetsSensorsAttachWhenItCouldNotBeSetUp) {
  const Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  experiment->GetUdm().ClearAll();  // nothing can be set up without a document
  // The exception must not leave the attachment of sensors locked.
  EXPECT_THROW(experiment->Configure(Json("{}")), std::runtime_error);
  const auto lock = SensorWorld::Instance()->LockAttachment();  // or this waits for ever
}

TEST(Experiment, ReportsEachChangeOfItsDocumentOrOnlyTheFirst) {
  Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  const auto change = [&] {
    // Successive names differ, also from one call to the next, where "0" follows "2". So one call
    // makes three real changes.
    for (int i = 0; i < 3; ++i) experiment->SetExperimentName(std::to_string(i));
    return laboratory.Take("dw:document-age-updated").size();
  };
  EXPECT_EQ(change(), 0u);
  experiment->StartAgeNotifications();
  // Starting twice must not report twice: three changes give 3 notifications, not 6.
  experiment->StartAgeNotifications();
  EXPECT_EQ(change(), 3u);
  // From here the first change is reported and the rest are held back: three changes give 1
  // notification, and three more give none.
  experiment->ReportAgeOnce(true);
  EXPECT_EQ(change(), 1u);
  EXPECT_EQ(change(), 0u);
  experiment->ReportAgeOnce(false);
  EXPECT_EQ(change(), 4u);  // with one for what was held back
  laboratory.Factory().CloseExperiment(experiment);
  EXPECT_EQ(change(), 0u);
  experiment->StartAgeNotifications();  // a request that waited behind the closing
  EXPECT_EQ(change(), 0u);
}

TEST(Experiment, NamesItsConstants) {
  const Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  const unsigned id = experiment->AddUserConstant(Json(R"({"name": "k", "value": 2})"));
  EXPECT_NE(id, 0u);
  // A name that is taken is refused with the id 0, and the first constant keeps it.
  EXPECT_EQ(experiment->AddUserConstant(Json(R"({"name": "k", "value": 3})")), 0u);
  EXPECT_EQ(experiment->GetUserConstantName(id), "k");
  EXPECT_FALSE(experiment->DeleteUserConstant(Json("{}")));
  EXPECT_FALSE(experiment->DeleteUserConstant(Json(R"({"constantId": 9999})")));
}

TEST(Experiment, KeepsOneCacheForEachName) {
  // All objects of this type share one id, so that they compete for the same place.
  struct Named : Experiment::Cache {
    std::string Id() const override { return "n"; }
  };
  const Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  // Null is accepted and stores nothing.
  experiment->SetCache(nullptr);
  EXPECT_FALSE(experiment->GetCache("n"));
  experiment->SetCache(std::make_shared<Named>());
  const auto second = std::make_shared<Named>();
  // Replaces the first cache under that name.
  experiment->SetCache(second);
  EXPECT_EQ(experiment->GetCache("n"), second);
}

}  // namespace
}  // namespace qor
