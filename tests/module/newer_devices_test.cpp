// The newer USB devices as the application sees them, from JSON-RPC down to the bytes on the wire.

#include <gmock/gmock.h>

#include <atomic>
#include <mutex>
#include <numeric>
#include <thread>

#include "tests/module/NewerDevices.h"
#include "tests/support/Eventually.h"
#include "tests/support/Repetitions.h"

namespace qor::testing {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsNan;

// The cell of a NaN stays in its row and reads as NaN, both in the export and in the values of the
// column.
TEST_F(NewerDevices, AMissingValueLeavesItsCellEmpty) {
  Make({});
  // The floats alternate between the two channels, so the rows are 1 and 10, 2 and NaN (00 00 c0
  // 7f), 3 and 30. Dropping the NaN would move 30 up into the second row.
  firmware->On(0x18, Reply{{},
                           {Hex("38 21 00 b5 06 03 00 03 00  00 00 80 3f 00 00 20 41"
                                "  00 00 00 40 00 00 c0 7f  00 00 40 40 00 00 f0 41")}});
  Plug();
  session.SetTimes(0.5, 1);
  session.Collect();
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 0.5, 1));
  EXPECT_THAT(session.Exported("Force"), ElementsAre(1, 2, 3));
  EXPECT_THAT(session.Exported("Angle"), ElementsAre(10, IsNan(), 30));
  EXPECT_THAT(session.Values("Angle"), ElementsAre(10, IsNan(), 30));
}

TEST_F(NewerDevices, TheClientHearsThatARightIsMissing) {
  Make();
  // Ninety-nine refusals are lined up, so that a second or third try to open the device doesn't
  // succeed by chance and hide the error.
  usb->Plug(UsbGadget::NewerHid(0x1a, firmware))->ScriptOpens(std::deque(99, UsbResult::kDenied));
  session.Call("-poll-devices");
  const pp::Var error = session.WaitFor("device-error");
  EXPECT_EQ(At(error, "errorCode").AsInt(), 1);
  EXPECT_EQ(At(error, "errorStr").AsString(), "Connect Failed: no right to open the USB device.");
}

TEST_F(NewerDevices, SensorsAreWhatTheMapSaysOrElseWhatTheChannelsSay) {
  Make();
  Plug();
  EXPECT_THAT(AddedSensors(), ElementsAre("Force/Pull/newton", "Angle/Tilt/deg"));
  // The two waits take the events in the order of the channels, so the second must bring channel 2
  // and not channel 1 again.
  EXPECT_EQ(At(session.WaitFor("sensor-online"), "channelId").AsInt(), 1);
  EXPECT_EQ(At(session.WaitFor("sensor-online"), "channelId").AsInt(), 2);
  session.Call("identify-device", ForDevice());
  EXPECT_THAT(firmware->Codes(), Contains(0x58));
  Unplug();

  // Cut after 300 characters, the map has lost its end. None of its names may survive: "Pull" and
  // "newton" give way to the "Force" and "N" of the channel itself.
  Make(TwoChannelModel(TwoChannelMap().substr(0, 300)));
  Plug();
  EXPECT_THAT(AddedSensors(), ElementsAre("Force/Force/N", "Angle/Angle/rad"));
}

// The columns must be the same in three situations: after plugging in again, in the reopened
// document while no device is there, and once the device joins that document.
TEST_F(NewerDevices, WithoutAMapFindTheirColumnsAgain) {
  Make(TwoChannelModel(""));
  Plug();
  session.SetTimes(0.5, 1);
  session.Collect();
  const auto columns = session.ColumnNames();
  Unplug();
  Plug();
  EXPECT_EQ(session.ColumnNames(), columns);
  Unplug();
  // Exported while the device is away, so the names have to be found from what the document holds.
  const std::string saved = session.Export();
  session.Close();
  session.Import(saved);
  EXPECT_EQ(session.ColumnNames(), columns);
  Plug();
  EXPECT_EQ(session.ColumnNames(), columns);
}

TEST_F(NewerDevices, MapsOfAnyLengthArriveWholeFromASlowDevice) {
  for (const size_t length : {400, 495, 10000}) {
    // The opening takes 13 characters, and each number after it is the offset at which it stands,
    // beginning with 13. A piece that is lost, doubled or swapped therefore shows in the
    // comparison.
    std::string map = "<HXLMap><!-- ";
    while (map.size() < length) map += std::to_string(map.size()) + " ";
    // The ending is 13 characters long too, so the map gets exactly the wanted length: for 400 it
    // is cut at 387 and closed with 13 more. The loop above has made it long enough for the cut.
    map.replace(length - 13, std::string::npos, " --></HXLMap>");
    Make(TwoChannelModel(map));
    // The answer comes from another thread, while the library's wait for it runs.
    NewerDevice memory(TwoChannelModel(map));
    // A second device does the answering. What it sends goes out through the first one, which is
    // the one that is plugged in.
    memory.Attach([&](const Bytes& bytes) { firmware->Send(bytes); });
    // Declared after the map and the second device, so it is destroyed first. Its destructor joins
    // the thread, which uses that device by reference.
    std::jthread late;
    firmware->On(0x27, [&](const Bytes&) {
      // The request is copied into the thread, because the list of packets can grow while the
      // thread sleeps. Assigning to a jthread that still runs joins the old thread first.
      late = std::jthread([&, packet = firmware->Packets().back()] {
        Clock::Sleep(0.05);
        memory.Receive(packet);
      });
      // The plugged device itself stays silent, or the request would be answered twice, and the
      // first answer would come without the delay.
      return Reply::Silence();
    });
    Plug();
    EXPECT_EQ(At(session.Call("get-hxldevice-map", ForDevice()), "map").AsString(), map);
    Unplug();
  }
}

TEST_F(NewerDevices, ARunHasTheEnabledChannelsCalibratedByTheMap) {
  Make(TwoChannelModel(TwoChannelMap("<StoreChanMask>1</StoreChanMask>")));
  Plug();
  session.SetTimes(0.5, 1);
  session.Call("start-measurements");
  // The byte 06 has bits 1 and 2 set, for channels 1 and 2. The StoreChanMask of 1 in the map
  // doesn't narrow it.
  EXPECT_EQ(firmware->PayloadsOf(0x18).back(), Hex("ff 01 06 00 00 00", 14));
  // The bytes 20 a1 07 are 0x07a120 with the lowest byte first, which is 500,000 microseconds or
  // the 0.5 s that was set.
  EXPECT_EQ(firmware->PayloadsOf(0x1B).back(), Hex("ff 00 20 a1 07", 10));
  session.WaitFor("complete-collection");
  session.Stop();
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 0.5, 1));
  // The map doubles the first channel, so readings of 1, 2 and 3 come out as 2, 4 and 6. The
  // second channel passes unchanged.
  EXPECT_THAT(session.Exported("Pull"), ElementsAre(2, 4, 6));
  EXPECT_THAT(session.Values("Tilt"), ElementsAre(10, 20, 30));

  session.Call("enable-device-channel", ForDevice(R"({"channelId": 2, "enable": false})"));
  session.WaitFor("sensor-removed");
  // Channel 2 with a zero behind it, sent once: the device is told as well, not only the list of
  // sensors.
  EXPECT_THAT(firmware->PayloadsOf(0x57), ElementsAre(Hex("02 00 00 00")));
  session.Call("create-new-dataset");
  session.SetTimes(0.5, 1);
  session.Call("start-measurements");
  // Without channel 2 only bit 1 is left, so 06 has become 02.
  EXPECT_EQ(firmware->PayloadsOf(0x18).back(), Hex("ff 01 02 00 00 00", 14));
  session.WaitFor("complete-collection");
  session.Stop();
  EXPECT_THAT(session.Values("Pull"), ElementsAre(2, 4, 6));
}

TEST_F(NewerDevices, AChannelThatIsSlowerThanTheRunHasItsValuesInTheirRows) {
  Make();
  firmware->On(0x1C, [](const Bytes& channel) {
    return Reply{Hex(channel[0] == 2 ? "02 00 40 0d 03" : "01 00 a0 86 01", 10)};  // 0.2 and 0.1 s
  });
  Plug();
  session.SetTimes(0.1, 0.2);
  session.Collect();
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 0.1, 0.2));
  EXPECT_THAT(session.Exported("Pull"), ElementsAre(2, 4, 6));
  // The second reading of the slower channel was taken at 0.2 s, so it belongs in the third row.
  // Filling the rows in order of arrival would put 20 at 0.1 s.
  EXPECT_THAT(session.Exported("Tilt"), ElementsAre(10, IsNan(), 20));
}

// Its period travels in whole microseconds.
TEST_F(NewerDevices, SharesItsRowsWithDevicesOfOtherKinds) {
  // A single channel with the number 0, so the lowest bit and the lowest number have to work as
  // well.
  Make({.channels = {{0, {}}}});
  firmware->On(0x18, Reply{{}, NewerDevice::Floats(0, std::vector<float>(61, 7))});
  Plug(1);
  session.AddSimulated("HXL-TMP");
  // A sixtieth of a second is 16,666.67 microseconds, so a whole number of them is off by at least
  // a third of one in each row. By row 30 the device's times are 10 microseconds or more away from
  // the experiment's, and its values must still find their rows.
  session.SetTimes(1.0 / 60, 0.5);
  session.Collect();
  // Rows 0 to 30 cover 0.5 s, which makes 31. An empty cell would be a NaN and fail the
  // comparison, and the readings beyond the 31st must not add rows.
  EXPECT_EQ(session.Exported("Force"), std::vector<double>(31, 7));
}

TEST_F(NewerDevices, AFastRunKeepsEverySampleAndNoneOfTheLiveReadouts) {
  Make();
  firmware->On(0x19, Reply{{}, NewerDevice::Floats(1, {-1})});  // one that was on its way
  Plug();
  // A run of 8 s at 0.001 s has 8000 steps and so 8001 samples, counting the one at 0. Floats hold
  // whole numbers of this size exactly, so the values can be compared for equality.
  std::vector<float> sent(8001);
  std::iota(sent.begin(), sent.end(), 0.0f);
  std::vector<Bytes> packets = NewerDevice::Floats(1, sent);
  // All samples of channel 1 go out before the first of channel 2, so one column is complete while
  // the other is still empty.
  for (const Bytes& packet : NewerDevice::Floats(2, sent)) packets.push_back(packet);
  firmware->On(0x18, [this, packets](const Bytes&) {
    // Live readouts and the run start with the same command. The last period that was set tells
    // them apart: 1000 microseconds is the run, and any other period gets a single reading of -2.
    const bool isRun = NumberAt<uint32_t>(firmware->PayloadsOf(0x1B).back(), 2) == 1000;
    return Reply{{}, isRun ? packets : NewerDevice::Floats(2, {-2})};
  });
  session.SetTimes(0.001, 8);
  session.Collect();
  // A stray -2 from the live readouts would stand in this column and make it one value too long.
  EXPECT_EQ(session.Values("Tilt"), std::vector<double>(sent.begin(), sent.end()));
  EXPECT_EQ(session.Exported("Pull"), session.Values("Pull"));
  EXPECT_EQ(session.Values("Pull").back(), 16000);
  EXPECT_DOUBLE_EQ(session.Values("Time").back(), 8);
}

TEST_F(NewerDevices, LostMeasurementsAreReportedEachTime) {
  Make();
  Plug();
  // A loss is told in two ways, by a notification of 26 and by a packet 0x38 that begins with 0d.
  // Both must lead to the same message, and the second must be reported although the first already
  // was.
  for (const Bytes& packet :
       {NewerDevice::Notification({26}), NewerDevice::Packet(0x38, Hex("0d", 13))}) {
    firmware->SendPackets({packet});
    EXPECT_EQ(At(session.WaitFor("device-error"), "errorStr").AsString(), "Dropped Measurement");
    session.Call("identify-device", ForDevice());  // the report has ended by then
  }
}

TEST_F(NewerDevices, OneThatFallsSilentIsToldOfAndConnectedAgain) {
  Make();
  Plug();
  // Drops the events of the first connection, so that the waits for "sensor-ready" below are met
  // by the second one.
  session.Forget();
  firmware->On(0x58, Reply::Silence());
  // The clock runs faster while the request waits in vain for its answer, which shortens the
  // timeout for the test. It goes back to normal before the new connection.
  Clock::Hurry(20);
  EXPECT_NE(session.ErrorOf("identify-device", ForDevice()), "");
  Clock::Hurry(1);
  EXPECT_EQ(At(session.WaitFor("device-error"), "errorStr").AsString(), "Communication Failed");
  firmware->On(0x58, Reply{});
  // One event for each of the two channels. The measurement may begin only when both are back.
  for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
  session.SetTimes(0.5, 1);
  session.Collect();
  EXPECT_THAT(session.Exported("Pull"), ElementsAre(2, 4, 6));
  // The command that met silence is on record too. Without this the last check would pass even if
  // the new request never reached the device.
  firmware->ForgetCommands();
  session.Call("identify-device", ForDevice());
  EXPECT_THAT(firmware->Codes(), Contains(0x58));
}

TEST_F(NewerDevices, AnAttributeIsWrittenOnItsStepsAndOnlyWhenItChanges) {
  Make();
  AddAttributes(*firmware, {{}});
  Plug();
  const auto write = [&](double value) {
    return session.ErrorOf("write-device-attributes",
                           ForDevice(R"({"attributes": [{"attribID": 0, "value": $}]})", value));
  };
  EXPECT_EQ(write(7.3), "");
  const pp::Var changed = session.WaitFor("devmgr:device-attributes-changed");
  EXPECT_EQ(At(changed, "deviceAttributes.0.value").AsDouble(), 7.5);
  // Asking for 7.3 again leads to the 7.5 that is already set, so nothing is sent.
  EXPECT_EQ(write(7.3), "");
  // One write in all: four bytes for attribute 0, then 7.5 as a double with the lowest byte first.
  EXPECT_THAT(firmware->PayloadsOf(0x6B), ElementsAre(Hex("00 00 00 00  00 00 00 00 00 00 1e 40")));
  // The device can refuse in two ways, with an ordinary reply that begins with 02 or with an
  // error. The value 3 is asked for both times, so a refused value must not count as the current
  // one, or the second write would be skipped and succeed.
  for (const Reply& refusal : {Reply{Hex("02", 9)}, Reply::Error(0)}) {
    firmware->On(0x6B, refusal);
    EXPECT_EQ(write(3), "-32000 Failed to write device attributes.");
  }
}

TEST_F(NewerDevices, ACalibrationIsRunAndKept) {
  Make();
  // Two steps, of the kinds 0 and 3. The first takes a number from the user, the second gives a
  // measured one.
  AddCalibration(*firmware, {0, 3});
  firmware->On(0x64, StepResult(3, 2.5));
  Plug();
  EXPECT_EQ(At(session.WaitFor("sensor-online"), "calibrationProcesses.0.description").AsString(),
            "Two points");
  const auto sensor =
      Json(R"({"sensorId": $, "value": 5})", At(session.Heard("sensor-ready").front(), "uniqueId"));
  session.Call("reverse-sensor", sensor);
  session.Call("zero-sensor", sensor);
  // Reversing and zeroing the sensor change its calibration as well. Their events must be gone
  // before the test waits for the change that the procedure causes.
  session.Forget();
  const auto step = ForDevice(R"({"processId": 1, "stepId": 0, "inputValue": 10, "keep": true})");
  session.Call("start-calibration-process", step);
  session.Call("start-calibration-step", step);
  const pp::Var result = session.WaitFor("devmgr:calibration-step-result");
  EXPECT_EQ(At(result, "result.value").AsInt(), 5000);
  // The number that the user entered, 10, travels as a float.
  EXPECT_EQ(firmware->PayloadsOf(0x64).front(), Hex("00 00 20 41"));
  session.Call("stop-calibration-step", step);

  // An input of four zero bytes is accepted twice and refused from the third time on, while other
  // inputs are accepted without being counted. The counter is shared, because the lambda is const
  // and may be copied.
  firmware->On(0x64, [left = std::make_shared<int>(2)](const Bytes& input) {
    return input != Bytes(4) || (*left)-- > 0 ? StepResult(1, 0) : Reply::Error(0);
  });
  firmware->On(0x66, Reply{Hex("01 02 02", 27)});
  session.Call("using-factory-calibration", step);
  session.Call("stop-calibration-process", step);
  const Bytes codes = firmware->Codes();
  // The order matters: the remaining steps come first, then 0x63 to keep the result, then 0x65 and
  // 0x66. The codes must follow each other directly, with no other command between them.
  EXPECT_THAT(std::string(codes.begin(), codes.end()),
              ::testing::HasSubstr("\x64\x64\x64\x63\x65\x66"));
  // The second byte of 0x63 says what to do. The scripted device of the two-point test below takes
  // 3 as the order to save its points.
  EXPECT_EQ(firmware->PayloadsOf(0x63).back()[1], 3);
  EXPECT_THAT(firmware->PayloadsOf(0x65), ElementsAre(Bytes(17)));
  // The procedure has ended, so a request that belongs to it must fail.
  EXPECT_NE(session.ErrorOf("using-factory-calibration", step), "");

  // The zero belonged to the calibration before; the sign is the user's.
  const pp::Var changed = session.WaitFor("sensor-calibration-changed");
  EXPECT_EQ(At(changed, "calibration.coeffs.0").AsDouble(), 0);
  // The factor 2 comes from the map, and the minus sign from reversing the sensor before the
  // calibration.
  EXPECT_EQ(At(changed, "calibration.coeffs.1").AsDouble(), -2);
}

// It hasn't gone on to the next step, and this kind of step has no way back.
TEST_F(NewerDevices, ACalibrationStepThatTheDeviceRefusesAtFirstIsAskedForAgain) {
  Make();
  AddCalibration(*firmware, {6});
  firmware->On(
      0x63, [](const Bytes& payload) { return payload[1] == 0xFF ? Reply::Error(0) : Reply{{1}}; });
  // The step is refused twice and succeeds at the third request, so the result of 42 can only
  // arrive if the client's one call leads to repeated requests.
  firmware->On(0x64, [refusals = std::make_shared<int>(2)](const Bytes&) {
    return (*refusals)-- > 0 ? Reply::Error(0x30) : StepResult(6, 42);
  });
  Plug();
  const auto step = ForDevice(R"({"processId": 1, "stepId": 0, "keep": true})");
  session.Call("start-calibration-process", step);
  session.Call("start-calibration-step", step);
  // Passes over results with another value until the 42 arrives.
  session.WaitFor("devmgr:calibration-step-result",
                  [](const pp::Var& told) { return At(told, "result.value").AsInt() == 42; });
  session.Call("stop-calibration-step", step);
}

// A procedure of two points, each the number that the user enters with what is measured after it.
// As in a device, every command leads on to the next, and only a restart leads back.
struct TwoPoints {
  // Held by both handlers while they use the fields below.
  std::mutex mutex;
  // The step that the next 0x64 runs. Steps 0 and 2 take a number, 1 and 3 measure, and 4 means
  // that the procedure is through.
  size_t next = 0;
  std::vector<float> points;
  // What the device would keep: a copy of the points made when the order to save arrives,
  // untouched by what follows.
  std::vector<float> saved;

  bool IsAtInput() const { return next % 2 == 0; }
};

TEST_F(NewerDevices, ACalibrationSavesThePointsThatTheClientHasPassed) {
  Make();
  AddCalibration(*firmware, {0, 3, 0, 3});
  const auto procedure = std::make_shared<TwoPoints>();
  const auto isStopSent = std::make_shared<std::atomic<bool>>(false);
  firmware->On(0x63, [=](const Bytes& payload) {
    if (payload[1] == 4) {
      // Late, so that the client's stop comes while the device goes back to the step.
      Eventually([&] { return isStopSent->load(); });
      std::this_thread::sleep_for(std::chrono::milliseconds(30));
    }
    const std::scoped_lock lock(procedure->mutex);
    // In the second byte, 1 starts from the beginning, 3 saves and 4 goes back to the input of the
    // current point. Other values, such as 2, are accepted and change nothing.
    if (payload[1] == 1) procedure->next = 0;
    if (payload[1] == 3) procedure->saved = procedure->points;
    // If a point has just been measured, its input lies two steps back, so 2 becomes 0 and 4
    // becomes 2. If only its number has been entered, it lies one step back, so 3 becomes 2.
    if (payload[1] == 4) procedure->next -= procedure->IsAtInput() ? 2 : 1;
    return Reply{{1}};
  });
  firmware->On(0x64, [=](const Bytes& payload) {
    const std::scoped_lock lock(procedure->mutex);
    if (procedure->next == 4) return Reply::Error(0);
    if (procedure->IsAtInput()) {
      // Cuts off the current point and any later one before the new number is added. With 4 and 7
      // entered and step 2 run again with 8, the list shrinks to 4 and then becomes 4, 8.
      procedure->points.resize(procedure->next / 2);
      procedure->points.push_back(NumberAt<float>(payload, 0));
    }
    // The kind follows from the step before it is counted up: 0 for an input, 3 for a measurement.
    return StepResult(procedure->next++ % 2 == 0 ? 0 : 3, 2.5);
  });
  Plug();
  const auto step = [&](int id, double input, bool keep) {
    return ForDevice(R"({"processId": 1, "stepId": $, "inputValue": $, "keep": $})", id, input,
                     keep);
  };

  session.Call("start-calibration-process", step(0, 4, true));
  session.Call("start-calibration-step", step(0, 4, true));
  ASSERT_TRUE(firmware->WaitFor(0x63, 2)) << "an input step runs again and again";
  // Sent without waiting for the answer. The device holds back its reply until the flag in the
  // next line is set, so a call that waits here would keep both sides waiting.
  session.Send("stop-calibration-step", step(0, 4, true));
  *isStopSent = true;
  session.Call("start-calibration-step", step(2, 7, true));
  // Stopped without keeping, so 7 is no point that the client has passed, and step 2 is open for
  // another number.
  session.Call("stop-calibration-step", step(2, 7, false));
  session.Call("start-calibration-step", step(2, 8, true));
  // Step 2 was started with 8 but never stopped, so the client hasn't passed it. The request to
  // keep the calibration must fail, and the 0x63 checked below carries 2 instead of the 3 that
  // saves.
  EXPECT_EQ(session.ErrorOf("stop-calibration-process", step(0, 0, true)),
            "-32000 Failed to stop calibration process.");
  EXPECT_EQ(firmware->PayloadsOf(0x63).back()[1], 2);

  session.Call("start-calibration-process", step(0, 4, true));
  // The same course, but now step 2 is stopped and kept with 8. The flag is still set, so going
  // back to a step no longer waits for it.
  for (const auto& [id, input, keep] :
       {std::tuple(0, 4, true), std::tuple(2, 7, false), std::tuple(2, 8, true)}) {
    session.Call("start-calibration-step", step(id, input, keep));
    session.Call("stop-calibration-step", step(id, input, keep));
  }
  session.Call("stop-calibration-process", step(0, 0, true));
  // The 7 was replaced by 8 and left no trace.
  EXPECT_THAT(procedure->saved, ElementsAre(4, 8));
}

TEST_F(NewerDevices, UnpluggedInAnyStateItAnswersEachRequestAndWorksWhenItIsBack) {
  const struct {
    const char* method;
    uint8_t unpluggedAt;  // the command that is the last to arrive; 0: after the request
  } kMoments[] = {
      {"search-for-sensors", 0},        {"identify-device", 0x58},
      {"start-measurements", 0x1B},     {"start-measurements", 0x18},
      {"start-measurements", 0},        {"start-calibration-process", 0x63},
      {"start-calibration-process", 0}, {"write-device-attributes", 0x6B},
  };
  // The requests to write an attribute and to start a calibration need a device that has both.
  const auto makeFully = [&] {
    Make();
    AddAttributes(*firmware, {{}});
    AddCalibration(*firmware, {0});
  };
  std::atomic<bool> hasLeft;
  // The device leaves from within its own handler, so the command has arrived but is never
  // answered. With code 0 the test unplugs it later instead.
  const auto unplugAt = [&](uint8_t code) {
    hasLeft = false;
    firmware->On(code, [&](const Bytes&) {
      usb->Unplug(0x1a);
      // Set only after the unplugging is through, since another thread waits for it.
      hasLeft = true;
      return Reply::Silence();
    });
  };
  // Or it would pull the next one out.
  const auto awaitUnplugging = [&](uint8_t code) {
    // If the command never came, the handler hasn't run and there is nothing to wait for.
    return firmware->PayloadsOf(code).empty() || Eventually([&] { return hasLeft.load(); });
  };
  const Bytes connectCommands = Hex("50 10 27 62 6a");
  // Each round tests two departures, one while connecting and one around a request. Eight rounds
  // meet each of the eight moments once and each of the five connect commands at least once; all
  // 40 pairs take 40 rounds.
  for (int round = 0; round < Repetitions(8, 300); ++round) {
    makeFully();
    session.Forget();
    unplugAt(connectCommands[round % connectCommands.size()]);
    {
      const auto socket = usb->Plug(UsbGadget::NewerHid(0x1a, firmware));
      const SkipSettling skip(socket);
      // Sent without waiting, because the device disappears while the poll is at work.
      session.Send("-poll-devices");
      ASSERT_TRUE(firmware->WaitFor(connectCommands[round % connectCommands.size()]));
      ASSERT_TRUE(awaitUnplugging(connectCommands[round % connectCommands.size()]));
    }
    Unplug();

    const char* const method = kMoments[round % std::size(kMoments)].method;
    const uint8_t code = kMoments[round % std::size(kMoments)].unpluggedAt;
    makeFully();
    Plug();
    unplugAt(code);
    const int request = session.Send(
        method,
        ForDevice(
            R"({"force": true, "processId": 1, "attributes": [{"attribID": 0, "value": 2}]})"));
    // Goes on when the request has been answered or its command has reached the device. With code
    // 0 only the answer counts, so the device is unplugged after it.
    ASSERT_TRUE(Eventually([&] {
      return session.CountAnswers(request) > 0 ||
             (code != 0 && !firmware->PayloadsOf(code).empty());
    }));
    ASSERT_TRUE(awaitUnplugging(code));
    Unplug();
    // Exactly one answer: none would leave the client waiting, and two would answer a request that
    // is already closed.
    EXPECT_EQ(session.CountAnswers(request), 1) << method;
  }
  // After all these departures a fresh device in the same session must connect and measure as
  // usual.
  Make();
  Plug();
  session.Call("create-new-dataset");
  session.SetTimes(0.5, 1);
  session.Collect();
  EXPECT_THAT(session.Values("Pull"), ElementsAre(2, 4, 6));
}

}  // namespace
}  // namespace qor::testing
