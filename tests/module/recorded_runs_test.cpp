// Runs that a newer device records by itself, under a careless user: they are lost neither in a
// device nor in silence, and each start has its end.

#include <gmock/gmock.h>

#include <functional>
#include <random>

#include "src/host/NaClJSON.h"
#include "tests/module/RecordingDevices.h"
#include "tests/support/Repetitions.h"
#include "tests/support/Seed.h"

namespace qor::testing {
namespace {

using ::testing::Contains;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;

// Plays a user and a USB device against each other. The fixtures set the fake device's state and
// its answers by command code, the session sends the client's requests, and the tests compare what
// is heard with what the device still holds. The usual order is to plug in, set up or start a run,
// disturb it, and then retrieve it or start another. Fixture members such as `state`, `samples`,
// `room` and `runsTo` are shared with the fake, so assigning them changes the device behind the
// module's back. Handlers given to `On` and `Intercept` stay in force for the later steps of a
// test.
constexpr char kNotStarted[] = "-32000 Could not start collection.";

// ---- the device's copy

TEST_F(OfflineRuns, ASetUpThatIsRefusedCostsNothing) {
  state = kCompleted;
  Plug();
  const auto foreign =
      Json(R"({"enabled": true, "prestore": 0, "sensor": 999, "slope": 1, "threshold": 1})");
  // Each of these is refused on both ways to a logged run: by the preparation alone and by a start
  // with the same configuration.
  for (const auto& config :
       {Logging(0.001, 10), Logging(0, 10), Logging(1e-12, 10), Logging(0.5, -1),
        Logging(0.5, 10, Trigger(5000, 4)), Logging(0.5, 10, foreign)}) {
    SCOPED_TRACE(NaClJSON::ToJSON(config));
    EXPECT_NE(Prepare(config), "");
    session.SetTimes(0, 0, config);
    EXPECT_EQ(session.ErrorOf("start-measurements"), kNotStarted);
  }
  // The untouched run comes out whole: 10 s at 0.5 s are 20 steps and thus 21 rows. Retrieving
  // with `true` also empties the device, so the second attempt must fail.
  EXPECT_EQ(Retrieve(true), "");
  ExpectRun(21, 0, 0.5);
  EXPECT_EQ(Retrieve(true), kRetrievalFailed) << "the log is empty";
  // Neither the twelve refusals nor the failed retrieval may leave a data set behind.
  EXPECT_THAT(session.Heard("dw:data-set-added"), SizeIs(1));
}

// There is no way to ask a device whether it would take settings but to send them.
TEST_F(OfflineRuns, OnlySettingsThatTheDeviceTakesCostItsRun) {
  constexpr char kInTheWay[] =
      "-32000 Failed to prepare remote logging. A device holds a logged run: retrieve or delete it "
      "first.";
  state = kCompleted;
  Plug();
  refusesSettings = true;
  EXPECT_EQ(Prepare(Logging(0.5, 10)), kInTheWay);
  EXPECT_EQ(state, kCompleted);
  refusesSettings = false;
  // Three ways in which a device may treat settings that reach it while it holds a run. Where it
  // replaces or keeps the run, the set-up goes through; where it refuses, the run has to be
  // retrieved first.
  for (const OverRun effect : {kReplaces, kKeeps, kRefuses}) {
    SCOPED_TRACE(effect);
    overRun = effect;
    ComeBackWithRun();
    if (effect == kRefuses) {
      EXPECT_EQ(Prepare(Logging(0.5, 10)), kInTheWay);
      EXPECT_EQ(state, kCompleted);
      // Retrieving with `false` is enough: once the experiment has the data, the copy in the
      // device no longer stands in the way.
      EXPECT_EQ(Retrieve(false), "");
    }
    EXPECT_EQ(Prepare(Logging(0.5, 10)), "");
    EXPECT_EQ(state, kReady);
  }
}

TEST_F(OfflineRuns, ADeviceWithoutARunJudgesItselfWhatItHasRoomFor) {
  // The device accepts any settings by sending them back. The same 10 s at 0.001 s, 10,001
  // samples, are refused above where a run is at stake; without one the verdict is the device's.
  firmware->On(0x70, [](const Bytes& settings) { return Reply{settings}; });
  Plug();
  EXPECT_EQ(Prepare(Logging(0.001, 10)), "") << "more than its enabled channels would fill";
}

TEST_F(OfflineRuns, ARunThatTheExperimentHasGivesWayToTheNextAfterANewConnection) {
  overRun = kRefuses;
  Plug();
  // The second round shows that the permission belongs to one run and not to the device: once a
  // new run is recorded, a set-up must fail again until that one is retrieved too.
  for (int run = 0; run < 2; ++run) {
    Start(Logging(0.5, 10));
    ComeBackWithRun();
    EXPECT_NE(Prepare(Logging(0.5, 10)), "");
    EXPECT_EQ(Retrieve(false), "");
    // The connection is new but the run is the one just retrieved, so what the module knows of it
    // has to outlast the unplugging.
    ComeBackWithRun();
    EXPECT_EQ(Prepare(Logging(0.5, 10)), "");
  }
}

TEST_F(FiniteRuns, ASetUpThatIsRefusedCostsNothing) {
  LogWhileAway();
  // Room for 1,000 samples, while 10 s at 0.001 s need 10,001. The set-up accepted at the end
  // needs only 11.
  room = 1000;
  for (const auto& config : {Logging(0.001, 10), Logging(0, 10)}) {
    EXPECT_NE(Prepare(config), "");
    session.SetTimes(0, 0, config);
    EXPECT_EQ(session.ErrorOf("start-measurements"), kRunInTheWay);
  }
  EXPECT_EQ(samples, 51u);
  EXPECT_EQ(state, kDone);
  EXPECT_EQ(Prepare(Logging(0.1, 1)), "") << "the next run takes its place";
}

TEST_F(FiniteRuns, ARetrievedOneGivesWayToTheNextOnADeviceThatRefusesAnyWhileItHoldsOne) {
  LogWhileAway();
  PlayBack(51);
  // Code 0x35 carries the settings here and is turned down as long as the device holds a run. An
  // empty optional lets the fake answer as usual.
  firmware->Intercept([this](const NewerDevice::Command& command) {
    const bool refuses = command.code == 0x35 && state == kDone;
    return refuses ? std::optional(Reply::Error(0)) : std::nullopt;
  });
  EXPECT_EQ(Prepare(Logging(0.1, 1)),
            "-32000 Failed to prepare remote logging. A device holds a logged run: retrieve or "
            "delete it first.");
  EXPECT_EQ(state, kDone);
  // The interception is still active, so the last set-up can succeed only if the module clears the
  // retrieved run from the device before it sends the settings.
  EXPECT_EQ(Retrieve(false), "");
  EXPECT_EQ(Prepare(Logging(0.1, 1)), "");
}

// It neither tells its period nor takes one while it holds a run, and sends no times.
TEST_F(FiniteRuns, KeepTheExperimentsPeriodWhereTheDeviceSaysNothingOfIt) {
  LogWhileAway();
  // Both codes answer with an error, so the 0.1 s must come from the experiment's own times. The
  // 51 rows then reach from -1 to 4 s.
  for (const uint8_t code : Hex("1b 1c")) firmware->On(code, Reply::Error(0));
  session.SetTimes(0.1, 4.95);
  EXPECT_EQ(Retrieve(true), "");
  ExpectRun(51, -1, 0.1);
}

TEST_F(FiniteRuns, NoOtherRunTakesThePlaceOfOneThatWaits) {
  Plug();
  ASSERT_EQ(Prepare(Logging(0.1, 3.95)), "");
  const auto expectRefusal = [&] {
    for (const double delta : {0.001, 0.1}) {
      session.SetTimes(delta, 1);
      EXPECT_EQ(session.ErrorOf("start-measurements"), kRunInTheWay);
    }
  };
  expectRefusal();  // the device is to be sent away
  // While it is unplugged the device records the run, which then waits there finished at the next
  // connection.
  Unplug();
  Plug();
  expectRefusal();
  EXPECT_EQ(state, kDone);
  const auto runsShown = [&] {
    const pp::Var device = session.Heard("devmgr:usb-device-updated").back();
    return At(device, "numberOfLoggedRuns").AsInt();
  };
  EXPECT_EQ(runsShown(), 1);
  // Deleting is the way out: the count drops to 0, and an ordinary run of 1 s at 0.5 s gives its 3
  // rows.
  session.Call("delete-logged-data", ForDevice());
  EXPECT_EQ(runsShown(), 0);
  session.SetTimes(0.5, 1);
  session.Collect();
  ExpectRun(3, 0, 0.5);
}

TEST_F(FiniteRuns, ALoggedRunThatIsNotWantedAnyMoreCanBeDeletedBeforeItBegins) {
  Plug();
  ASSERT_EQ(Prepare(Logging(0.1, 3.95)), "");
  // There are no samples yet. Deleting takes back the set-up itself, which would otherwise refuse
  // the start as in the test above.
  session.Call("delete-logged-data", ForDevice());
  session.SetTimes(0.5, 1);
  session.Collect();
  ExpectRun(3, 0, 0.5);
}

TEST_F(OfflineRuns, ADeviceWhoseStatusWentMissingIsAskedAgainBeforeItIsSetUp) {
  state = kCompleted;
  // The device holds a run, but the question for its status fails. Since the module can't know of
  // the run, it must not send settings, code 0x70, which could cost it.
  firmware->On(0x6C, Reply::Error(0));
  Plug();
  EXPECT_THAT(firmware->PayloadsOf(0x70), IsEmpty());

  // From now on the status is answered. Switching a channel off and on makes the module turn to
  // the device again, and it has to learn of the run before it configures anything.
  firmware->On(0x6C, [this](const Bytes&) { return Reply{Status()}; });
  for (const bool on : {false, true})
    session.Call("enable-device-channel", ForDevice(R"({"channelId": 1, "enable": $})", on));
  EXPECT_TRUE(Eventually([&] { return Retrieve(false).empty(); }));
  EXPECT_THAT(firmware->PayloadsOf(0x70), IsEmpty());
}

TEST_F(OfflineRuns, AfterARetrievalThatFailedTheNextRunIsNoLoggedOne) {
  state = kCompleted;
  Plug();
  session.SetTimes(0.5, 1);
  firmware->On(0x72, Reply{{}, Samples(10)});
  RetrieveImpatiently(kRetrievalFailed);
  // The failed retrieval must not leave the experiment waiting for a logged run: the next
  // collection is an ordinary one, and the device's run stays for another attempt.
  session.Collect();
  ExpectRun(3, 0, 0.5);
  EXPECT_EQ(state, kCompleted);
}

// In any order. `isThere` looks into the device.
void DoAll(std::vector<std::function<void()>> actions, const std::function<bool()>& isThere) {
  // The seed goes into the trace, so that an order which fails can be played again.
  const unsigned seed = Seed();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  for (int round = 0; round < Repetitions(1, 50); ++round) {
    std::ranges::shuffle(actions, random);
    for (const auto& act : actions) {
      act();
      // Checked after each single action, so the loop stops at the first one that loses the run.
      ASSERT_TRUE(isThere());
    }
  }
}

TEST_F(OfflineRuns, ARunSurvivesWhateverTheUserDoesMeanwhile) {
  state = kCompleted;
  Plug();
  DoAll(HarmlessActions(), [&] { return state == kCompleted; });
  // These times would give 3 rows, but they don't limit what is retrieved: all 21 samples arrive,
  // and the device is empty afterwards.
  session.SetTimes(0.5, 1);
  session.Call("create-new-dataset");
  EXPECT_EQ(Retrieve(true), "");
  EXPECT_EQ(session.WaitForValues("Tilt", 21), Ramp(21, 2, 2));
  EXPECT_EQ(state, kNotSetUp);
}

TEST_F(FiniteRuns, ARunSurvivesWhateverTheUserDoesMeanwhile) {
  LogWhileAway();
  PlayBack(51);
  room = 1000;
  // The state alone wouldn't do: a new fast run in place of the old one would end in `kDone` as
  // well, only with another number of samples.
  DoAll(HarmlessActions(), [&] { return state == kDone && samples == 51; });
  session.SetTimes(0.5, 1);
  session.Call("create-new-dataset");
  EXPECT_EQ(Retrieve(true), "");
  EXPECT_EQ(session.WaitForValues("Tilt", 51), Ramp(51, 2, 2));
  EXPECT_EQ(state, kIdle);
}

// ---- handing a fast run over

class HandOvers : public FiniteRuns {
 protected:
  // The request for the samples is answered without any, so nothing arrives until a test sends
  // packets itself.
  HandOvers() { firmware->On(0x39, Reply{}); }

  // Starts a run of 1,001 samples; the test plays its hand-over.
  void Record() {
    Plug();
    session.SetTimes(0.001, 1);
    session.Call("start-measurements");
    // Packets may be sent only after the module has asked for them, so the tests must not go on
    // earlier.
    ASSERT_TRUE(firmware->WaitFor(0x39));
  }
  // One of four shares, of 250 samples or so.
  void HandOver(size_t share) {
    // The first half of the packets belongs to one sensor and the second half to the other; sent
    // in pairs, they let both columns grow together. With 61 samples in a packet, 1,001 samples
    // take 17 packets for each sensor. Integer division ends the shares at packets 4, 8, 12 and
    // 17, so the fourth is the largest.
    const std::vector<Bytes> packets = Samples(1001);
    const size_t half = packets.size() / 2, end = half * (share + 1) / 4;
    for (size_t i = half * share / 4; i < end; ++i)
      firmware->SendPackets({packets[i], packets[half + i]});
    // Waits until the module has taken the share, for example 4 x 61 = 244 samples after the
    // first. The last packet isn't full, hence the limit of 1,001.
    session.WaitForValues("Tilt", std::min<size_t>(end * 61, 1001));
  }
  // A hand-over that broke off leaves the run in the device, where it blocks a new start until it
  // has been retrieved.
  void ExpectToRetrieveIt() {
    EXPECT_EQ(session.ErrorOf("start-measurements"), kRunInTheWay);
    ExpectToRetrieveTheFastRun();
    EXPECT_EQ(state, kIdle);
  }
};

TEST_F(HandOvers, LastAsLongAsSamplesCome) {
  Record();
  for (size_t share = 0; share < 4; ++share) {
    HandOver(share);
    // Three pauses of 8 s add up to 24 s, more than the 11 s of standstill that end a hand-over in
    // a later test. The time limit therefore has to count from the last samples and not from the
    // beginning.
    if (share < 3) Clock::Advance(8);
  }
  session.WaitFor("complete-collection");
  session.Stop();
  ExpectRun(1001, 0, 0.001);
  EXPECT_THAT(session.Heard("device-error"), IsEmpty());
}

TEST_F(HandOvers, GoOnAfterAStopWithoutKeepingOthersWaiting) {
  Record();
  HandOver(0);
  // Sent without waiting, since the answer is due only when all samples have arrived. The request
  // after it has to be answered meanwhile, and its new times must not touch the run that is still
  // coming in.
  const int stop = session.Send("stop-measurements");
  session.SetTimes(0.5, 0.1);  // for the next run
  EXPECT_EQ(session.CountAnswers(stop), 0);
  EXPECT_THAT(session.Heard("collection-ended"), IsEmpty());
  for (size_t share = 1; share < 4; ++share) HandOver(share);
  session.Sync();
  EXPECT_EQ(session.CountAnswers(stop), 1);
  EXPECT_THAT(session.Heard("collection-ended"), SizeIs(1));
  ExpectRun(1001, 0, 0.001);
}

TEST_F(FiniteRuns, StoppedEarlyGiveWhatTheDeviceHasKept) {
  // The device has either kept 400 samples when it is stopped or has none and falls back to idle.
  // An empty run is a valid result and not an error.
  for (const auto& [after, kept] : {std::pair(kDone, 400u), std::pair(kIdle, 0u)}) {
    SCOPED_TRACE(kept);
    runsTo = kCollecting;
    // The handler outlives this pass of the loop, so it takes copies of the pair's values. It acts
    // only while the run is going on, so a repeated stop can't bring samples back.
    firmware->On(0x19, [this, after = after, kept = kept](const Bytes&) {
      if (state == kCollecting) {
        samples = kept;
        state = after;
      }
      return Reply{};
    });
    Plug();
    session.Call("create-new-dataset");
    session.SetTimes(0.001, 1);
    session.Call("start-measurements");
    session.Stop();
    EXPECT_EQ(session.Values("Pull"), Ramp(kept, 2, 2));
    EXPECT_THAT(session.Heard("device-error"), IsEmpty());
    Unplug();
  }
}

TEST_F(FiniteRuns, StoppedEarlyOutlastALostMessage) {
  runsTo = kCollecting;
  Plug();
  firmware->On(0x19, [this](const Bytes&) {
    samples = 400;
    state = kDone;
    return Reply{};
  });
  // Swallows the first request for the samples and lets later ones through, as `exchange` returns
  // false just once. The flag is shared because a lambda that owned an atomic couldn't be copied.
  // The 400 samples can then arrive only if the module asks again.
  firmware->Intercept([isLost = std::make_shared<std::atomic<bool>>()](const auto& command) {
    const bool loses = command.code == 0x39 && !isLost->exchange(true);
    return loses ? std::optional(Reply::Silence()) : std::nullopt;
  });
  session.SetTimes(0.001, 1);
  session.Call("start-measurements");
  Clock::Hurry(20);
  session.Stop();
  Clock::Hurry(1);
  EXPECT_EQ(session.Values("Pull"), Ramp(400, 2, 2));
}

TEST_F(FiniteRuns, OutlastALostConnection) {
  runsTo = kCollecting;
  Plug();
  session.SetTimes(0.001, 1);
  session.Call("start-measurements");
  session.Forget();
  const auto isSilent = std::make_shared<std::atomic<bool>>(true);  // until the next connection
  // Silent to everything until code 0x1A comes. The flag is cleared before it is read, so that
  // very command is answered already.
  firmware->Intercept([isSilent](const NewerDevice::Command& command) -> std::optional<Reply> {
    if (command.code == 0x1A) *isSilent = false;
    return *isSilent ? std::optional(Reply::Silence()) : std::nullopt;
  });
  // The device finishes its run while nobody hears it.
  state = kDone;
  Clock::Hurry(20);
  session.WaitFor("device-error");
  Clock::Hurry(1);
  for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
  session.Call("stop-measurements");
  ExpectToRetrieveTheFastRun();
}

TEST_F(FiniteRuns, GoOnWhileTheDeviceIsConnectedAgain) {
  runsTo = kCollecting;
  Plug();
  session.SetTimes(0.001, 1);
  session.Call("start-measurements");
  Unplug();
  const auto timesAsked = std::make_shared<std::atomic<int>>(0);
  firmware->Intercept([this, timesAsked](const NewerDevice::Command& command) {
    // The run ends when the code arrives for the third time, so the module meets it unfinished
    // after the reconnection and has to keep asking. Comparing with `== 3` sets the state once and
    // leaves later changes alone.
    if (command.code == 0x38 && ++*timesAsked == 3) state = kDone;
    return std::nullopt;
  });
  Plug();
  session.Call("stop-measurements");
  ExpectToRetrieveTheFastRun();
}

TEST_F(FiniteRuns, AreNotStartedByLiveReadingsWhenTheyWereOnlySetUp) {
  // The device arrives armed but not started. Live readings must not set that run off: it has to
  // end up idle and not done.
  state = kArmed;
  Plug();
  ExpectLiveReadouts();
  EXPECT_EQ(state, kIdle);
}

TEST_F(FiniteRuns, MayBeLongerThanASensorsRing) {
  Plug();
  // 25 s at 0.001 s make 25,001 rows, counting both ends.
  session.SetTimes(0.001, 25);
  session.Collect();
  EXPECT_EQ(session.Exported("Pull"), Ramp(25001, 2, 2));
  EXPECT_THAT(session.Heard("device-error"), IsEmpty());
}

// The device sends one sensor after the other, and either may have the trigger.
TEST_F(FiniteRuns, GiveTheValuesOfAllSensorsWhicheverTriggers) {
  Plug();
  const auto sensors = session.Heard("sensor-added");
  // The 10 samples before the trigger come on top: 0.2 s gives 201 + 10 = 211 rows, and 12 s gives
  // 12,001 + 10 = 12,011. Time zero is at the trigger, hence the first time of -10 x 0.001 = -0.01
  // s.
  for (const auto& [duration, rows] : {std::pair(0.2, 211u), {12.0, 12011u}}) {
    for (const pp::Var& sensor : std::span(sensors).last(2)) {
      SCOPED_TRACE(At(sensor, "uniqueId").AsString() + " " + std::to_string(rows));
      session.Call("create-new-dataset");
      pp::VarDictionary trigger = Trigger(10, 21);
      trigger.Set("sensor", At(sensor, "uniqueId"));
      session.SetTimes(0.001, duration, Json(R"({"triggering": $})", trigger));
      session.Collect();
      ExpectRun(rows, -0.01, 0.001);
    }
  }
}

TEST_F(HandOvers, EndWithAnErrorWhenTheyStandStill) {
  Record();
  HandOver(0);
  // Longer than the 8 s that a hand-over survives between its shares.
  Clock::Advance(11);
  session.WaitFor("collection-ended");
  EXPECT_EQ(At(session.WaitFor("device-error"), "errorStr").AsString(),
            "Remote Logging Data Retrieval Failed");
  EXPECT_THAT(session.Heard("complete-collection"), IsEmpty());
  ExpectToRetrieveIt();
}

TEST_F(HandOvers, CanBeRepeatedAfterTheDeviceWasUnplugged) {
  Record();
  HandOver(0);
  // Here the collection ends without the clock being moved. The share that had come doesn't count
  // as a retrieval, so the run is still in the way afterwards.
  Unplug();
  session.WaitFor("collection-ended");
  Plug();
  ExpectToRetrieveIt();
}

// What follows when the cable is pulled, or the application ends, at any moment of a fast run.
class WithoutLogging : public FiniteRuns {
 protected:
  WithoutLogging() : FiniteRuns(std::vector<std::string>()) {}

  void CutOffFastRun(State at) {
    // Lets the fake get as far as `at`: still collecting, or done with everything handed over.
    runsTo = at;
    Plug();
    session.SetTimes(0.001, 1);
    session.Call("start-measurements");
    if (at == kDone) session.WaitFor("complete-collection");
    Unplug();
    // In both cases the device is found with a finished run at the next connection.
    state = kDone;
    Plug();
    EXPECT_EQ(state, kDone) << "live readings leave it alone";
    runsTo = kDone;
    session.Call("create-new-dataset");
  }
};

TEST_F(WithoutLogging, TheNextRunTakesThePlaceOfAFastOneThatWasCutOff) {
  for (const State at : {kCollecting, kDone}) {
    SCOPED_TRACE(at);
    room = 1200;  // the run that it holds leaves too little for the next
    CutOffFastRun(at);
    // Beside the 1,001 samples of a full run these 501 would need 1,502, so the old run has to go
    // first.
    session.SetTimes(0.001, 0.5);
    session.Collect();
    EXPECT_EQ(session.Values("Pull"), Ramp(501, 2, 2));
    Unplug();

    CutOffFastRun(at);
    // The second pass tries a slow run with one channel fewer. The channel is switched on again
    // afterwards, as the next round needs both.
    session.Call("enable-device-channel", ForDevice(R"({"channelId": 2, "enable": false})"));
    session.WaitFor("sensor-removed");
    session.SetTimes(0.5, 1);
    session.Collect();
    EXPECT_EQ(session.Values("Pull"), Ramp(3, 2, 2));
    session.Call("enable-device-channel", ForDevice(R"({"channelId": 2, "enable": true})"));
    session.WaitFor("sensor-ready");
    Unplug();
  }
}

TEST_F(WithoutLogging, ARunThatWasLoggedStays) {
  LogWhileAway();
  // Unlike a fast run that was cut off, a logged one blocks a fast and a slower start alike.
  for (const double delta : {0.001, 0.1}) {
    session.SetTimes(delta, 1);
    EXPECT_EQ(session.ErrorOf("start-measurements"), kRunInTheWay);
  }
  EXPECT_EQ(state, kDone);
}

// A retrieval may wait a minute for a device that is merely silent.
TEST_F(FiniteRuns, ThatAreRetrievedKeepNobodyWaitingForADeviceThatHasGone) {
  Plug();
  // 2,000 s at 0.1 s are 20,001 samples, of which the device will send only 100, so the retrieval
  // is still waiting when the cable is pulled.
  ASSERT_EQ(Prepare(Logging(0.1, 2000)), "");
  Unplug();
  Plug();
  firmware->On(0x39, Reply{{}, Samples(100)});
  const double start = Clock::Seconds();
  const int retrieval = session.Send("retrieve-logged-data", Retrieval(true));
  ASSERT_TRUE(firmware->WaitFor(0x39));
  usb->Unplug(0x1a);
  session.Sync();
  EXPECT_EQ(session.CountAnswers(retrieval), 1);
  EXPECT_LT(Clock::Seconds() - start, 30);
}

TEST_F(HandOvers, AreNotExtended) {
  Record();
  EXPECT_NE(session.ErrorOf("extend-collection-duration", Json(R"({"factor": 2})")), "");
}

TEST_F(FiniteRuns, ARunWithoutAnEndIsNotRecorded) {
  Plug();
  // Continuous mode counts for more than the duration of 1 s, so the settings for a recording,
  // code 0x35, must not be sent.
  session.SetTimes(0.001, 1, Json(R"({"continuous": true})"));
  session.Call("start-measurements");
  session.WaitForValues("Pull", 3);
  session.Stop();
  EXPECT_THAT(firmware->Codes(), Not(Contains(0x35)));
}

// ---- errors

TEST_F(OfflineRuns, AStayingDeviceIsHeardAfterItWasDetachedAndAfterAnErrorBetweenExperiments) {
  const auto fail = [&] { firmware->SendPackets({NewerDevice::Notification({26})}); };
  Plug();
  Start(Logging(0.5, 10));
  session.Call("detach-remote-devices");
  fail();
  session.WaitFor("device-error");

  session.Call("stop-measurements");
  session.Close();
  // This error falls between two experiments. It must not end the listening: the same error has to
  // be heard once the next experiment is open.
  fail();
  firmware->ForgetCommands();
  session.Open();
  ASSERT_TRUE(firmware->WaitFor(0x18));  // it has dealt with what came before
  fail();
  session.WaitFor("device-error");
}

// ---- what starts and ends

TEST_F(OfflineRuns, EachStartHasOneEnd) {
  // Each entry is something that happens to a running log before it is stopped. The first does
  // nothing, so there the stop itself is the end.
  const std::pair<const char*, std::function<void()>> kCases[] = {
      {"stopped", [] {}},
      {"completed",
       [&] {
         Complete();
         session.WaitFor("collection-ended");
       }},
      {"completed without a word",
       [&] {
         // No notification is sent, so the module has to find out by itself as the time passes.
         state = kCompleted;
         Clock::Advance(11);
         session.WaitFor("collection-ended");
       }},
      {"stopped after it had completed without a word",
       [&] {
         // The module hasn't heard of the end, and the stop that it sends is answered with an
         // error.
         state = kCompleted;
         firmware->On(0x6E, Reply::Error(0));
       }},
      {"detached", [&] { session.Call("detach-remote-devices"); }},
      {"started again", [&] { session.Call("start-measurements"); }},
      {"retrieved", [&] { EXPECT_EQ(Retrieve(true), ""); }},
      {"unplugged for a moment",
       [&] {
         Unplug();
         Plug();
       }},
      {"completed while away", [&] { ComeBackWithRun(); }},
      {"devices lent to another experiment",
       [&] {
         // Opening another experiment switches the session to it, so the own id has to be put back
         // before the log is stopped.
         const int own = session.GetExperimentId();
         session.Open();
         session.Close();
         session.SetExperimentId(own);
       }},
      {"closed",
       [&] {
         session.Close();
         session.Open();
       }},
  };
  for (const auto& [name, happen] : kCases) {
    SCOPED_TRACE(name);
    MakeLogger();
    state = kNotSetUp;
    Plug();
    const size_t before = session.Heard("collection-ended").size();
    const size_t startedBefore = session.Heard("collection-started").size();
    // `name` is a character pointer, so one side has to be a string for the contents to be
    // compared. A second start during the run is announced too, yet both starts share a single
    // end.
    const size_t starts = name == std::string("started again") ? 2 : 1;
    Start(Logging(0.5, 10));
    happen();
    session.Call("stop-measurements");
    session.Call("stop-measurements");
    EXPECT_THAT(session.Heard("collection-ended"), SizeIs(before + 1));
    EXPECT_THAT(session.Heard("collection-started"), SizeIs(startedBefore + starts));
    Unplug();
  }
}

TEST_F(OfflineRuns, ALogWithoutASampleLeavesTheDeviceFree) {
  for (const State next : {kReady, kNotSetUp}) {
    SCOPED_TRACE(next);
    MakeLogger();
    // After the stop the device is ready or not set up instead of completed, so it holds no run.
    // Live readings and an ordinary collection then have to work without a retrieval.
    firmware->On(0x6E, [this, next](const Bytes&) {
      state = next;
      return Reply{};
    });
    Plug();
    Start(Logging(0.5, 10));
    session.Stop();
    ExpectLiveReadouts();
    session.Call("create-new-dataset");
    session.SetTimes(0.5, 1);
    session.Collect();
    ExpectRun(3, 0, 0.5);
    Unplug();
  }
}

TEST_F(OfflineRuns, ALogMayBeOverBeforeItsStartIsAnswered) {
  samples = 2;
  // The end is reported from inside the handler, before the reply to the start goes out, so the
  // module hears that a run is over before it knows that it has begun.
  firmware->On(0x6D, [this](const Bytes&) {
    ReportEnd();
    return Reply{};
  });
  Plug();
  session.SetTimes(0, 0, Logging(0.5, 0.5));
  session.Call("start-measurements");
  session.WaitFor("collection-ended");
  EXPECT_EQ(Retrieve(true), "");
  ExpectRun(2, 0, 0.5);
}

// ---- several devices, and devices of several kinds

// The fixture's device and another one.
class TwoLoggers : public OfflineRuns {
 protected:
  TwoLoggers() { second.AnswerFor(*secondFirmware); }

  void PlugBoth() {
    Plug();
    const SkipSettling skip(usb->Plug(UsbGadget::NewerHid(0x2b, secondFirmware)));
    session.Call("-poll-devices");
    for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
    session.Sync();
  }

  // Static, because a member initializer calls it while the object is still being built.
  static NewerDevice::Model LoggerModel() {
    NewerDevice::Model model = TwoChannelModel();
    model.serialNumber = "0A1B2C3E";
    model.statusFlags = 2;
    return model;
  }

  OfflineLogger second;
  const std::shared_ptr<NewerDevice> secondFirmware = std::make_shared<NewerDevice>(LoggerModel());
};

TEST_F(OfflineRuns, OneThatRecordsFastRunsTooLogsOfflineWhenItIsToLog) {
  MakeLogger(3);
  Plug();
  Start(Logging(0.5, 10));
  // The device knows both ways to record; the settings for fast runs, code 0x35, must not be used
  // for a log.
  EXPECT_THAT(firmware->Codes(), Not(Contains(0x35)));
}

// A device that logs is left to itself also by the end of the experiment.
TEST_F(OfflineRuns, ALogGoesOnWhenTheExperimentIsClosed) {
  Plug();
  Start(Logging(0.5, 10));
  session.Call("detach-remote-devices");
  session.Close();
  session.Open();
  EXPECT_EQ(state, kLogging);
  session.Call("stop-measurements");
  EXPECT_EQ(state, kCompleted);
  EXPECT_EQ(Retrieve(true), "");
  EXPECT_EQ(session.WaitForValues("Tilt", 21), Ramp(21, 2, 2));
}

TEST_F(OfflineRuns, AnotherDeviceCollectsBesideALog) {
  Plug();
  Start(Logging(0.5, 10));
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  session.Collect();
  EXPECT_THAT(session.Values("Temperature"), SizeIs(3));
  // The log has had its end as far as the notifications go, while the device itself logs on.
  EXPECT_EQ(state, kLogging);
  EXPECT_THAT(session.Heard("collection-started"), SizeIs(2));
  EXPECT_THAT(session.Heard("collection-ended"), SizeIs(2));
}

TEST_F(TwoLoggers, LogBothOrNeither) {
  state = kCompleted;
  PlugBoth();
  const auto expectRefusal = [&](const pp::VarDictionary& config) {
    session.SetTimes(0, 0, config);
    EXPECT_EQ(session.ErrorOf("start-measurements"), kNotStarted);
    EXPECT_EQ(state, kCompleted) << "it costs this device its run";
    EXPECT_NE(second.state, kLogging);
  };
  expectRefusal(Logging(0.5, 10, Trigger(0, 4)));
  second.refusesSettings = true;
  // Where the first device replaces its run, merely sending it the settings would cost that run,
  // so the second one's refusal has to be known before.
  for (const OverRun effect : {kKeeps, kReplaces}) {
    overRun = effect;
    expectRefusal(Logging(0.5, 10));
  }
  second.refusesSettings = false;
  // `overRun` is still `kReplaces` from the loop, so the first device gives up its old run now
  // that both agree.
  Start(Logging(0.5, 10));
  EXPECT_EQ(second.state, kLogging);

  // The run lasts as long as one of them logs.
  Complete();
  session.Sync();
  EXPECT_THAT(session.Heard("collection-ended"), IsEmpty());
  session.Stop();
  EXPECT_EQ(second.state, kCompleted);
  session.Sync();

  // Both hold a run now, and the one that is asked first agrees.
  overRun = second.overRun = kKeeps;
  // The cast brings both pointers to one type, as the fixture is itself a logger. Whichever
  // refuses, the other's consent must not cost a run.
  for (OfflineLogger* const refuser : {&second, static_cast<OfflineLogger*>(this)}) {
    refuser->refusesSettings = true;
    EXPECT_EQ(session.ErrorOf("start-measurements"), kRunInTheWay);
    EXPECT_EQ(state, kCompleted);
    EXPECT_EQ(second.state, kCompleted);
    refuser->refusesSettings = false;
  }

  // Nor does the trigger of a run that the other refuses move this one's times.
  session.SetTimes(0, 0, Logging(0.5, 10, Trigger(3, 4)));
  EXPECT_EQ(session.ErrorOf("start-measurements"), kRunInTheWay);
  EXPECT_EQ(Retrieve(false), "");
  // The refused trigger asked for 3 samples before it, which at 0.5 s would have moved the first
  // time to -1.5 s.
  EXPECT_EQ(session.Exported("Time").front(), 0);
}

}  // namespace
}  // namespace qor::testing
