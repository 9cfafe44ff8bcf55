// Runs that a newer device records by itself, from JSON-RPC down to the bytes on the wire.

#include <gmock/gmock.h>

#include <random>

#include "src/host/NaClJSON.h"
#include "tests/module/RecordingDevices.h"
#include "tests/support/Repetitions.h"

namespace qor::testing {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;

TEST_F(FiniteRuns, AFastRunIsCheckedCommittedAndReadAfterwards) {
  Plug();
  session.SetTimes(0.001, 1);
  session.Collect();
  Bytes commit = Hex("00 00 06", 34);
  // The number of samples lies at offset 22: 0x03e9 is 1001, for 1 s in steps of 0.001 s with both
  // ends counted.
  std::ranges::copy(Hex("e9 03 00 00"), &commit[22]);
  Bytes check = commit;
  // Byte 30 turns the record into a mere question whether the run is possible. The same record
  // without it then commits the run, so the two must agree in all the rest.
  check[30] = 1;
  EXPECT_THAT(firmware->PayloadsOf(0x35), ElementsAre(check, commit));
  ExpectRun(1001, 0, 0.001);
  ExpectLiveReadouts();
}

TEST_F(FiniteRuns, ATriggerGoesOutInRawUnitsWithAtLeastOneSampleBeforeIt) {
  Plug();
  session.SetTimes(0.002, 0.5, Json(R"({"triggering": $})", Trigger(0, 5)));
  session.Call("start-measurements");
  const Bytes record = firmware->PayloadsOf(0x35).back();
  EXPECT_EQ(Bytes(record.begin(), record.begin() + 2), Hex("01 01"));
  // The map doubles the reading, so a threshold of 5 is crossed at a raw value of 2.5.
  EXPECT_EQ(NumberAt<double>(record, 6), 2.5);
  // The run has 251 samples, from 0 to 0.5 s in steps of 0.002 s. One more comes before the
  // trigger although none was asked for, which makes 252.
  EXPECT_EQ(NumberAt<uint32_t>(record, 22), 252u);
  EXPECT_EQ(NumberAt<uint32_t>(record, 26), 1u);
}

TEST_F(FiniteRuns, ARunThatTheDeviceCannotRecordDoesNotStart) {
  Plug();
  session.SetTimes(0.001, 1);
  // Room for 900 samples isn't enough for 1001. Only the check goes out, and the commit doesn't
  // follow.
  room = 900;
  EXPECT_EQ(session.ErrorOf("start-measurements"), "-32000 Could not start collection.");
  EXPECT_THAT(firmware->PayloadsOf(0x35), SizeIs(1));

  room = 100000;
  firmware->On(0x1C, Reply{Bytes(10)});  // a period of 0
  EXPECT_NE(session.ErrorOf("start-measurements"), "");
  // Still the one record from before: with a period of 0 not even the check is sent.
  EXPECT_THAT(firmware->PayloadsOf(0x35), SizeIs(1));

  firmware->On(0x1C, Reply::Error(0));  // the period that was asked for counts
  // The device takes the run but falls back to idle instead of waiting for the start. The 1001
  // samples below show that the record did reach it this time.
  armsTo = kIdle;
  EXPECT_NE(session.ErrorOf("start-measurements"), "");
  EXPECT_EQ(samples, 1001u);
  EXPECT_EQ(At(session.WaitFor("device-error"), "errorStr").AsString(), "Communication Failed");
}

TEST_F(FiniteRuns, AfterOneThatWasStoppedEarlyAnOrdinaryRunHasItsRows) {
  // The device stays in the middle of its run, so stopping finds it unfinished. The slow run that
  // follows must get its own three rows and nothing of the fast one.
  runsTo = kCollecting;
  Plug();
  session.SetTimes(0.001, 1);
  session.Call("start-measurements");
  session.Stop();
  session.SetTimes(0.5, 1);
  session.Collect();
  ExpectRun(3, 0, 0.5);
}

TEST_F(FiniteRuns, ALoggedRunIsLeftAloneUntilItHasArrivedWhole) {
  Plug();
  ASSERT_EQ(Prepare(Logging(0.1, 3.95)), "");
  // Byte 31 marks a run that is logged, in contrast to one that is read out at once.
  EXPECT_EQ(firmware->PayloadsOf(0x35).back()[31], 1);
  EXPECT_EQ(state, kDone);
  // Clears the commands of the preparation, so the check below sees only what the refused requests
  // sent.
  firmware->ForgetCommands();
  EXPECT_NE(Prepare(Logging(0.1, 1)), "");
  session.SetTimes(0.001, 1);
  EXPECT_EQ(session.ErrorOf("start-measurements"), kRunInTheWay);
  // A run lies finished in the device. Neither a second preparation nor an ordinary measurement
  // may send one of these commands while it is there.
  for (const uint8_t code : Hex("18 19 35 37")) EXPECT_THAT(firmware->Codes(), Not(Contains(code)));
  Unplug();

  Plug();
  PlayBack(0);
  RetrieveImpatiently(kRetrievalFailed);
  // With no samples the retrieval failed. With 20 of the 41 it succeeds and shows the rows it has,
  // but the device keeps its run, although the state would change if it were deleted.
  PlayBack(20);
  RetrieveImpatiently("");
  EXPECT_THAT(session.Exported("Pull"), SizeIs(20));
  EXPECT_EQ(state, kDone);

  PlayBack(41);
  // Now all 41 samples arrive, and only then is the run released and the device idle. A further
  // retrieval finds nothing.
  EXPECT_EQ(Retrieve(true), "");
  ExpectRun(41, -1, 0.1);
  EXPECT_THAT(session.Export("csv"), HasSubstr("[HXL-FOR 0A1B2C3D]:Time"))
      << "begun who knows when";
  EXPECT_EQ(state, kIdle);
  EXPECT_EQ(Retrieve(true), kRetrievalFailed);
  ExpectLiveReadouts();
}

// It sends neither times nor its period with the samples.
TEST_F(FiniteRuns, ALoggedRunHasThePeriodThatTheDeviceKeepsOrElseTheExperiment) {
  // First the device tells its period of 0.1 s, which wins over the 0.5 s of the experiment. Then
  // it refuses to tell, and the 0.1 s set in the experiment has to serve.
  for (const bool isTold : {true, false}) {
    LogWhileAway();
    session.SetTimes(isTold ? 0.5 : 0.1, 1);
    if (!isTold) firmware->On(0x1C, Reply::Error(0));
    EXPECT_EQ(Retrieve(true), "");
    ExpectRun(51, -1, 0.1);
    Unplug();
  }
}

TEST_F(OfflineRuns, ARunIsPreparedStartedAndReported) {
  Plug();
  // Connecting sends a setup of one sample at 1,000,000 microseconds. It begins with 0, where the
  // setups of real runs carry their own size.
  EXPECT_THAT(firmware->PayloadsOf(0x70), Contains(Hex("00 06 00 00 00 01 00 00 00 40 42 0f", 31)));
  ASSERT_EQ(Prepare(Logging(0.5, 10)), "");
  // In order: the size of 27 bytes, the mask of channels 1 and 2, 0x15 or 21 samples, and a period
  // of 500,000 microseconds in eight bytes. From 0 to 10 s in steps of 0.5 s there are 21 samples.
  EXPECT_EQ(firmware->PayloadsOf(0x70).back(),
            Hex("1b 06 00 00 00  15 00 00 00  20 a1 07 00 00 00 00 00  00 02", 27));
  session.Call("reverse-sensor", Json(R"({"sensorId": $})", PullSensor()));
  // Five samples before the trigger raise the count from 21 to 26, or 0x1a. The reversed sensor
  // has the factor -2, so the threshold of 4 becomes a raw -2.
  ASSERT_EQ(Prepare(Logging(0.5, 10, Trigger(5, 4))), "");
  EXPECT_EQ(
      firmware->PayloadsOf(0x70).back(),  // falling through a reading of -2
      Hex("1b 06 00 00 00  1a 00 00 00  20 a1 07 00 00 00 00 00  01 02 05 00 00 00 00 00 00 c0"));
  ASSERT_EQ(Prepare(Logging(0.3, 1, Trigger(-3, 4))), "");
  // The -3 is not taken off the number of samples.
  EXPECT_EQ(NumberAt<uint32_t>(firmware->PayloadsOf(0x70).back(), 5), 5u);
  // Periods that can't be used are refused before a run is set up. In whole microseconds, 1e-12 s
  // comes to 0.
  for (const double delta : {0.001, 1e-12, 0.0}) EXPECT_NE(Prepare(Logging(delta, 10)), "");

  Start(Logging(0.5, 10));
  const Bytes codes = firmware->Codes();
  // The live readouts are stopped right before the run starts, with no other command in between.
  EXPECT_EQ(Bytes(codes.end() - 2, codes.end()), Hex("19 6d"));
  EXPECT_THAT(firmware->PayloadsOf(0x6D), ElementsAre(Hex("0a 01", 10)));

  const pp::Var status = Complete();
  EXPECT_EQ(At(status, "currentNumSamples").AsInt(), 21);
  EXPECT_EQ(At(status, "measurementPeriod").AsDouble(), 0.5);
  EXPECT_EQ(At(status, "enabledChannels.1").AsString(), "Angle");
  EXPECT_EQ(At(status, "triggerStatus").AsString(), "completed");
  EXPECT_GT(At(status, "originTimeStamp").AsDouble(), 0);

  // The next run takes its place, but not one that can't be.
  EXPECT_NE(Prepare(Logging(0, 10)), "");
  EXPECT_EQ(state, kCompleted);
  // Repeated until it succeeds. The finished run is deleted once to make room, which the check
  // below confirms.
  EXPECT_TRUE(Eventually([&] { return Prepare(Logging(0.5, 10)).empty(); }));
  EXPECT_THAT(firmware->PayloadsOf(0x6F), ElementsAre(Hex("02 00")));
}

TEST_F(OfflineRuns, ARunIsRetrievedCalibratedAndDeletedOnlyWhenAskedFor) {
  state = kCompleted;
  samples = 2500;
  Plug();
  // A setup on connecting, as for an empty device, would have replaced the finished run.
  EXPECT_THAT(firmware->PayloadsOf(0x70), IsEmpty());
  const pp::Var result = session.Call("retrieve-logged-data", Retrieval(false));
  EXPECT_THAT(pp::VarArray(At(result, "newDataSetIDs")).GetLength(), 1u);
  // The request gives its size of 9, the first sample 0 and the count: c4 09 is 0x09c4, or 2500.
  EXPECT_THAT(firmware->PayloadsOf(0x72), ElementsAre(Hex("09 00 00 00 00 c4 09 00 00")));
  ExpectRun(2500, 0, 0.5);
  // 2500 samples have 2499 intervals of 0.5 s between them, so the duration is 1249.5 and not
  // 1250.
  EXPECT_EQ(At(session.Heard("settings-changed").back(), "params.duration").AsDouble(), 1249.5);
  EXPECT_THAT(firmware->PayloadsOf(0x6F), IsEmpty());

  EXPECT_EQ(Retrieve(false), "");
  // The run can be fetched as often as wanted. Only this third time asks for the deletion, and
  // exactly one is sent.
  EXPECT_EQ(Retrieve(true), "");
  EXPECT_THAT(session.Export("csv"), Not(HasSubstr("] ["))) << "a run is named once";
  EXPECT_NE(session.Column("Pull").Get("dataSetId").AsInt(), At(result, "newDataSetIDs.0").AsInt());
  ExpectRun(2500, 0, 0.5);
  EXPECT_THAT(firmware->PayloadsOf(0x6F), ElementsAre(Hex("02 00")));
}

TEST_F(OfflineRuns, ARunThatDoesNotReachTheDataSetIsNotDeleted) {
  state = kCompleted;
  Plug();
  // In this mode the rows come from events, so a run with rows at fixed times has no place in the
  // data set.
  session.Call("set-collection-params", R"({"mode": "selected-events",
                                            "params": {"delta": 0.25, "average": false}})");
  EXPECT_EQ(Retrieve(true), kRetrievalFailed);
  session.SetTimes(0.5, 1);
  period = 0;
  EXPECT_EQ(Retrieve(true), kRetrievalFailed);

  period = 500'000;
  // Fewer samples than the 21 that the run is said to have. The rows that did arrive are dropped
  // again, as the empty column below shows.
  firmware->On(0x72, Reply{{}, Samples(10)});
  RetrieveImpatiently(kRetrievalFailed);
  EXPECT_THAT(session.Heard("devmgr:retrieval-progress"), Not(IsEmpty()));
  // The announced count is far beyond what arrives. It must lead to an ordinary failure, not to an
  // attempt to wait for or hold that many rows.
  samples = 4'000'000'000;
  RetrieveImpatiently(kRetrievalFailed);
  EXPECT_THAT(firmware->PayloadsOf(0x6F), IsEmpty());
  EXPECT_THAT(session.Values("Pull"), IsEmpty());
  ExpectLiveReadouts();
}

TEST_F(OfflineRuns, ARunThatCannotBeDeletedArrivesAllTheSame) {
  state = kCompleted;
  firmware->On(0x6F, Reply::Error(0));
  Plug();
  // The request reports a failure because the deletion failed, yet the rows have reached the data
  // set.
  EXPECT_EQ(Retrieve(true), kRetrievalFailed);
  ExpectRun(21, 0, 0.5);
  // The deletion is tried twice in its plain form and once with 01 in the second byte.
  EXPECT_THAT(firmware->PayloadsOf(0x6F), ElementsAre(Hex("02 00"), Hex("02 00"), Hex("02 01")));
  EXPECT_THAT(firmware->PayloadsOf(0x6E), ElementsAre(Hex("01")));
  firmware->On(0x6F, Reply{});
  session.Call("delete-logged-data", ForDevice());
  // Three attempts came before, so this request needed just one.
  EXPECT_THAT(firmware->PayloadsOf(0x6F), SizeIs(4));
}

TEST_F(OfflineRuns, ARunComesBackWithItsCalibrationAndTriggerFromTheScratchArea) {
  AddScratchArea();
  Plug();
  session.Call("reverse-sensor", Json(R"({"sensorId": $})", PullSensor()));
  Start(Logging(0.5, 10, Trigger(5, -4)));
  // Closing loses what the experiment knew about the run. Its calibration, trigger and start can
  // now come only from the device.
  session.Close();
  session.Open();
  samples = 26;
  ComeBackWithRun();
  // The experiment now has another calibration, which must not be applied to the older run.
  CalibratePull(1, 1);
  EXPECT_EQ(Retrieve(false), "");
  // Five samples lie before the trigger, so the time begins at -5 times 0.5 s, or -2.5. The factor
  // -2 is the reversed one from when the run was started.
  ExpectRun(26, -2.5, 0.5, -2);
  EXPECT_EQ(NaClJSON::ToJSON(At(session.Heard("settings-changed").back(), "params.triggering")),
            NaClJSON::ToJSON(Trigger(5, -4)));

  // The next run has settings of its own, also without a new connection.
  session.Call("reverse-sensor", Json(R"({"sensorId": $})", PullSensor()));
  Start(Logging(0.5, 10, Trigger(-5, 4)));
  session.Stop();
  EXPECT_EQ(Retrieve(false), "");
  // The time begins at 0. The -2.5 and the factor of the first run, read back earlier, must not be
  // used again.
  ExpectRun(26, 0, 0.5);
}

TEST_F(OfflineRuns, WithoutAScratchAreaTheExperimentKeepsTheSettings) {
  version = 1;
  Plug();
  CalibratePull(0, 0.1);
  Start(Logging(0.5, 10));
  Complete();
  EXPECT_EQ(Retrieve(false), "");
  // The first raw reading is 1, so the factor 0.1 gives exactly 0.1.
  EXPECT_EQ(session.WaitForValues("Pull", 21)[0], 0.1);  // as live, with all its digits
  ComeBackWithRun();
  CalibratePull(1, 1);
  EXPECT_EQ(Retrieve(false), "");
  // With the calibration set just above, the same reading would be 1 + 1 = 2. After the
  // reconnection the old factor is only required to within 1e-7.
  EXPECT_NEAR(session.WaitForValues("Pull", 21)[0], 0.1, 1e-7);

  // The first feature version is told short sizes, once it is known.
  EXPECT_EQ(firmware->PayloadsOf(0x6C).front(), Hex("22", 34));
  EXPECT_EQ(firmware->PayloadsOf(0x6C).back(), Hex("1d", 34));
  EXPECT_EQ(firmware->PayloadsOf(0x71).back(), Hex("15", 31));
  // The short setup has 17 bytes, where that of a later version has 27.
  EXPECT_EQ(firmware->PayloadsOf(0x70).back()[0], 17);
}

TEST_F(OfflineRuns, ADeviceThatLogsIsFoundWithTheChannelsOfItsRunAndNotDisturbed) {
  state = kLogging;
  // Only bit 2 is set, so just channel 2 appears, although the device has two channels.
  mask = 4;
  Plug(1);
  EXPECT_EQ(At(session.WaitFor("sensor-added"), "name").AsString(), "Angle");
  firmware->SendPackets({NewerDevice::Notification({1})});  // too short to say anything
  EXPECT_NE(Prepare(Logging(0.5, 10)), "");
  EXPECT_NE(session.ErrorOf("delete-logged-data", ForDevice()), "");
  // The device is at work on a run that this session didn't start. Neither connecting nor the
  // refused requests may send a command that would stop or replace it.
  for (const uint8_t code : Hex("18 19 6e 70")) EXPECT_THAT(firmware->Codes(), Not(Contains(code)));
  // It may still be at work on what the device told when it came.
  EXPECT_TRUE(Eventually([&] { return Retrieve(true).empty(); }));
  EXPECT_EQ(session.Exported("Tilt"), Ramp(21, 2, 2));
}

TEST_F(OfflineRuns, AWirelessDeviceLogsWhileAwayAndFillsItsColumnsInTheReopenedFile) {
  const auto connect = [&] {
    constexpr char kDiscovered[] = "devmgr:bluetooth-device-discovered";
    // The device may not be discovered yet, or may refuse the first connection, so the whole
    // sequence repeats until one attempt succeeds. The newest discovery sets the id that the later
    // requests use.
    Eventually([&] {
      radio->Advertise("f");
      session.Call("-poll-devices");
      if (session.Heard(kDiscovered).empty()) return false;
      deviceId = At(session.Heard(kDiscovered).back(), "id").AsInt();
      return session.ErrorOf("connect-bluetooth-device", ForDevice()).empty();
    });
    for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
    session.Sync();
  };
  AddScratchArea();
  radio->Place(BleGadget::NewerDevice("f", "HXL-FOR 0A1B2C3D", firmware));
  session.Call("start-bluetooth-discovery");
  connect();
  CalibratePull(0, 3);
  const auto columns = session.ColumnNames();
  Start(Logging(0.5, 10));
  session.Call("detach-remote-devices");
  session.WaitFor("collection-ended");
  // The link is gone, but the device must go on logging, as the check after closing shows.
  EXPECT_EQ(radio->LinkOf("f"), 0u);
  const std::string saved = session.Export();
  session.Close();
  ASSERT_EQ(state, kLogging);

  state = kCompleted;
  // Otherwise the discovery from the first connection would pass for a new one and supply an
  // outdated id.
  session.Forget();
  session.Import(saved);
  connect();
  EXPECT_EQ(Retrieve(true), "");
  // The factor 3 was set before the run started, so it applies here in place of the map's 2.
  ExpectRun(21, 0, 0.5, 3);
  EXPECT_EQ(session.ColumnNames(), columns);
  EXPECT_EQ(state, kNotSetUp);
}

TEST_F(OfflineRuns, ARunGetsTheColumnsThatTheDocumentLacks) {
  // Taken before a device is plugged in, so the document has none of its columns. One that the
  // device then adds is removed again below, and the retrieval has to supply whatever is missing.
  const std::string withoutTimes = session.Export();
  session.Close();
  session.Import(withoutTimes);
  state = kCompleted;
  Plug();
  session.Call("remove-column-group",
               Json(R"({"groupId": $})", session.Column("Tilt").Get("groupId")));
  EXPECT_EQ(Retrieve(true), "");
  ExpectRun(21, 0, 0.5);
}

TEST_F(OfflineRuns, RandomAnswersAndNotificationsHarmNothing) {
  // The fixed seed makes every run of the test meet the same bytes, so a failure can be repeated.
  std::mt19937 random(1);
  const auto noise = [&](size_t size) {
    Bytes bytes(size);
    // About a third of the bytes become 0xFF, so extreme sizes and counts turn up far more often
    // than by pure chance.
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random() % 3 ? random() : 0xFF);
    return bytes;
  };
  for (int round = 0; round < Repetitions(4, 300); ++round) {
    MakeLogger();
    // Answers of 0 to 39 bytes, so some are empty or end in the middle of a field.
    for (const uint8_t code : Hex("5e 5f 70 71")) firmware->On(code, Reply{noise(random() % 40)});
    Bytes status = noise(34), block = noise(136), notification = noise(random() % 60 + 1);
    // Among the noise, the state and the two channel bits are made valid. Otherwise the device
    // would seem to have no run, and the retrieval would end before it met the rest.
    status[1] = kCompleted;
    status[4] |= 6;
    Put<uint16_t>(block, 8, 0xF0E1);  // the beginning of settings, of any size
    notification[0] = 1;
    firmware->On(0x6C, Reply{status});
    firmware->On(0x60, Reply{block});
    firmware->On(0x72, Reply{{}, Samples(5)});
    Plug();
    // The size of the settings is random, but reading them must stop after a bounded number of
    // blocks.
    EXPECT_LE(firmware->PayloadsOf(0x60).size(), 256u);
    RetrieveImpatiently(kRetrievalFailed);
    firmware->SendPackets({NewerDevice::Notification(notification)});
    // The result doesn't matter here, only that the call returns.
    Prepare(Logging(0.5, 10));
    Unplug();
  }
}

TEST_F(OfflineRuns, UnpluggedOrClosedAroundARetrievalEachRequestIsAnsweredAndTheRunStays) {
  state = kCompleted;
  const Bytes moments = Hex("00 19 6c 71 1b 1c 72");  // 0: the experiment closes instead
  for (int round = 0; round < Repetitions(7, 300); ++round) {
    const uint8_t code = moments[round % moments.size()];
    MakeLogger();
    Plug();
    firmware->ForgetCommands();
    // Set after connecting, so the device leaves during the retrieval and not before it.
    firmware->On(code, [&](const Bytes&) {
      usb->Unplug(0x1a);
      return Reply::Silence();
    });
    // Not waited for, so the retrieval is requested while the experiment is closing.
    if (code == 0) session.Send("experiment-closing");
    const int request = session.Send("retrieve-logged-data", Retrieval(true));
    if (code == 0) {
      session.Open();
    } else {
      ASSERT_TRUE(firmware->WaitFor(code));
    }
    Unplug();
    EXPECT_EQ(session.CountAnswers(request), 1);
    // The deletion was asked for, but the rows never arrived whole, so the run must still be in
    // the device.
    ASSERT_EQ(state, kCompleted) << int{code};
  }
  MakeLogger();
  Plug();
  // The same run, after all the broken attempts, arrives complete.
  EXPECT_EQ(Retrieve(true), "");
  ExpectRun(21, 0, 0.5);
}

}  // namespace
}  // namespace qor::testing
