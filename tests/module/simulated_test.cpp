// Runs of every kind with simulated devices, from the request to the client's table.

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <ctime>
#include <numbers>
#include <string>
#include <thread>
#include <vector>

#include "src/host/NaClJSON.h"
#include "src/platform/Clock.h"
#include "tests/module/Answers.h"
#include "tests/module/Session.h"
#include "tests/support/Repetitions.h"

namespace qor {
namespace {

using testing::Contains;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pointwise;
using testing::SizeIs;

// Pointwise also compares the sizes, so a table with a row too many or too few fails here as well.
auto Near(const std::vector<double>& values) {
  return Pointwise(DoubleNear(1e-9), values);
}

// Each value is multiplied out rather than summed up, so that rounding doesn't grow along a long
// column. Steps(16, 0.05, -0.25) goes from -0.25 to 0.5.
std::vector<double> Steps(size_t count, double step, double first = 0) {
  std::vector<double> values(count);
  for (size_t i = 0; i < count; ++i) values[i] = first + static_cast<double>(i) * step;
  return values;
}

// An entry of the sensor map whose readings are its values.
std::string MapWith(int autoId, const std::string& column) {
  // The map holds its numbers as texts, hence to_string. With k0 = 0 and k1 = 1 the linear
  // calibration leaves a reading as it is.
  return NaClJSON::ToJSON(Json(R"({"sensor": {
      "id": "S", "_name": "S", "type": "analog", "auto-id": $,
      "typical-delta": "0.25", "typical-duration": "600",
      "calibration": {"id": "C", "type": "linear", "k0": "0", "k1": "1", "unit": {
          "id": "C", "_column-name": $, "internal-units": "V", "units": "V",
          "min-range": "0", "max-range": "5"}}}})",
                               std::to_string(autoId), column));
}

// The Clock runs at its usual speed, and may be moved.
class Simulation : public testing::Test {
 protected:
  Simulation() { Clock::Hurry(1); }
  // Each test has its own fixture, so a clock that one test has hurried or moved isn't handed on
  // to the next.
  ~Simulation() override { Clock::Release(); }

  // Returns when the client has heard of the start. A clock that is moved earlier would spend its
  // seconds before the run instead of in it.
  static void Start(Session& session) {
    session.Call("start-measurements");
    session.WaitFor("collection-started");
  }

  // Runs for that many seconds, which is at least the duration, without taking the time.
  static void CollectAtOnce(Session& session, double seconds) {
    Start(session);
    Clock::Advance(seconds);
    // The run must be complete before it is stopped, or the stop could cut off rows that are still
    // on their way.
    session.WaitFor("complete-collection");
    session.Stop();
  }

  // Needs a sensor that has been added already, and takes the first one. With two devices the
  // trigger therefore watches the one that was added first.
  static pp::VarDictionary RisingTrigger(Session& session, double threshold, int prestore) {
    return Json(R"({"triggering": {"enabled": true, "sensor": $, "slope": 1, "threshold": $,
                                   "prestore": $}})",
                At(session.Heard("sensor-added").front(), "uniqueId"), threshold, prestore);
  }

  // Settings of other modes are passed over. The matching settings are returned, so that a test
  // can look at their params.
  static pp::Var WaitForMode(Session& session, const std::string& mode) {
    return session.WaitFor("settings-changed", [&](const pp::Var& settings) {
      return At(settings, "mode").AsString() == mode;
    });
  }

  // Which of these were heard, in their order.
  static std::vector<std::string> Order(const Session& session, std::vector<std::string> methods) {
    // The sequence is that of the history and not that of the argument. A method that was heard
    // twice is listed twice, so ElementsAre also finds a repeated notification.
    std::vector<std::string> heard;
    for (const auto& each : session.History())
      if (std::ranges::count(methods, each.method)) heard.push_back(each.method);
    return heard;
  }
};

// ---- time-based runs

TEST_F(Simulation, AnotherDevicesLiveReadoutsLeaveNoGapInARun) {
  Session session;
  session.AddSimulated("HXL-TMP");
  const auto handheld = session.AddSimulated("DRAV2", 0);
  session.SetTimes(0.5, 2);
  Start(session);
  // Between the second row at 0.5 s and the third at 1 s, so that the other device's new rate
  // arrives in the middle of the run. With the 1.5 s below the clock passes the duration of 2 s.
  Clock::Advance(0.6);
  session.WaitForValues("Temperature", 2);
  session.Call("set-live-readout-rate",
               Json(R"({"deviceAddress": $, "typicalDelta": 0.1})", handheld.address));
  Clock::Advance(1.5);
  session.WaitFor("complete-collection");
  session.Stop();

  // The simulated temperature is 0.003 times the square of the sample's number: row 4 has 0.003 *
  // 16 = 0.048. A skipped or repeated sample would shift all values after it.
  const std::vector<double> expected = {0, 0.003, 0.012, 0.027, 0.048};
  EXPECT_THAT(session.Values("Time"), Near(Steps(5, 0.5)));
  EXPECT_THAT(session.Values("Temperature"), Near(expected));
  EXPECT_THAT(session.Exported("Temperature"), Near(expected));
}

TEST_F(Simulation, ATriggerMakesItsMomentZeroAndKeepsWhatCameJustBefore) {
  Session session;
  session.AddSimulated("HXL-TMP");
  // Sample 25 has 0.003 * 625 = 1.875 and sample 26 has 2.028, so the threshold of 2 is crossed
  // 1.3 s after the start. The run then needs another 0.5 s, which the 2 s below cover.
  session.SetTimes(0.05, 0.5, RisingTrigger(session, 2, 5));
  CollectAtOnce(session, 2);

  EXPECT_THAT(Order(session, {"trigger-reached", "prestore-reached", "complete-collection"}),
              ElementsAre("prestore-reached", "trigger-reached", "complete-collection"));
  // Five rows from before the trigger and eleven from 0 to 0.5 s. The first is sample 21, with
  // 0.003 * 441 = 1.323, and row 5 is sample 26, the one that triggered.
  EXPECT_THAT(session.Values("Time"), Near(Steps(16, 0.05, -0.25)));
  const auto temperatures = session.Values("Temperature");
  ASSERT_THAT(temperatures, SizeIs(16));
  EXPECT_NEAR(temperatures[0], 1.323, 1e-9);
  EXPECT_NEAR(temperatures[5], 2.028, 1e-9);
  EXPECT_THAT(session.Exported("Temperature"), Near(temperatures));
}

TEST_F(Simulation, TwoTriggeredSensorsShareTheirRows) {
  Session session;
  session.AddSimulated("HXL-TMP");
  session.AddSimulated("HXL-FOR");
  // The trigger watches the temperature, which was added first, and comes at 1.3 s as with one
  // sensor. The run is complete at 2.3 s, within the 3 s below.
  session.SetTimes(0.05, 1, RisingTrigger(session, 2, 5));
  CollectAtOnce(session, 3);

  // The sensor that catches up may bring one more row from before the trigger, and lack the last.
  const auto times = session.Values("Time"), forces = session.Values("Force");
  ASSERT_THAT(times.size(), testing::AnyOf(26u, 27u));
  // From -0.25 to 1 in steps of 0.05 there are 26 rows; with one more at the front they begin at
  // -0.3.
  EXPECT_THAT(times, Near(Steps(times.size(), 0.05, times.size() == 26 ? -0.25 : -0.3)));
  // The force is a sine of ten seconds' period that began with the run, so 1.3 s are added to the
  // times, which count from the trigger. The last row is left out because its force may be
  // missing.
  for (size_t row = 0; row + 1 < times.size(); ++row)
    EXPECT_NEAR(forces.at(row), 100 * std::sin(0.2 * std::numbers::pi * (times[row] + 1.3)), 1e-6);
}

TEST_F(Simulation, ARunThatIsTooFastToFollowComesAtItsEnd) {
  Session session;
  session.AddSimulated("HXL-FOR");
  session.SetTimes(0.0001, 0.05);
  Start(session);
  session.WaitFor("complete-collection");
  // No force is notified while the run goes on; the values are there after the stop.
  EXPECT_THAT(session.Values("Force"), IsEmpty());
  // Counted just before the stop, so that the difference below is what the stop itself brings. It
  // has to deliver 501 rows in fewer than 100 notifications, that is, many rows in one.
  const size_t heardBefore = session.History().size();
  session.Stop();
  EXPECT_LT(session.History().size() - heardBefore, 100u) << "a notification for each sample";
  EXPECT_THAT(session.Values("Time"), Near(Steps(501, 0.0001)));
}

TEST_F(Simulation, ARunThatNobodyStopsEndsByItselfAndAnotherCanFollow) {
  Session session;
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  // The first run gets a stop after it has ended by itself, the second gets none. After either one
  // the next start must work.
  for (const bool isStoppedLate : {true, false}) {
    Start(session);
    Clock::Advance(1);
    session.WaitFor("complete-collection");
    // The run is complete but nobody has stopped it; once this time has passed it ends without a
    // request.
    Clock::Advance(10.5);
    session.WaitFor("collection-ended");
    if (isStoppedLate) session.Call("stop-measurements");
  }
  CollectAtOnce(session, 1);
  // Two runs that ended by themselves and the last one, which was stopped. The late stop adds no
  // fourth notification.
  EXPECT_THAT(session.Heard("collection-ended"), SizeIs(3));
}

TEST_F(Simulation, ASecondStartLeavesTheRunAlone) {
  Session session;
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 60);
  Start(session);
  Clock::Advance(30);
  // At 30 s the rows from 0 to 30 are due, 61 of them. Waiting for 60 makes sure that the second
  // start meets a run that is well under way.
  session.WaitForValues("Temperature", 60);
  session.Call("start-measurements");
  // If the second start had begun a new run, that one would have only half of its 60 s behind it
  // now and wouldn't be complete.
  Clock::Advance(30);
  session.WaitFor("complete-collection");
  session.Stop();
  EXPECT_THAT(session.Values("Time"), Near(Steps(121, 0.5)));
  EXPECT_THAT(session.Heard("collection-started"), SizeIs(2));  // each start hears that it worked
}

TEST_F(Simulation, NoSampleOfALongRunIsLost) {
  const int seconds = Repetitions(15, 600);
  // One row for each millisecond and one for the moment zero.
  const size_t rows = 1000 * static_cast<size_t>(seconds) + 1;
  Session session;
  session.AddSimulated("HXL-FOR");
  session.SetTimes(0.001, seconds);
  Clock::Hurry(0.5);
  Start(session);
  // The clock is never more than two steps ahead of the table, and a ring holds ten seconds.
  const double start = Clock::Seconds();
  for (size_t due = 1; due < rows;) {
    // Taken before the clock is moved. The first pass waits for about one row and moves the clock
    // to 2 s; the second waits for about 2001 rows while the clock goes on to 4 s. When all rows
    // are due the clock is left alone and the loop ends after this wait.
    due = std::min(rows, static_cast<size_t>((Clock::Seconds() - start) * 1000) + 1);
    if (due < rows) Clock::Advance(2);
    session.WaitForValues("Force", due);
  }
  session.WaitFor("complete-collection");
  session.Stop();

  // The times come from the notifications and the forces from the export, so both ways out of the
  // module are checked.
  const auto times = session.Values("Time"), forces = session.Exported("Force");
  ASSERT_THAT(times, SizeIs(rows));
  ASSERT_THAT(forces, SizeIs(rows));
  // Each row is compared with its own number, so a lost sample shows at its place. ASSERT stops at
  // the first one instead of reporting every row behind it.
  for (size_t row = 0; row < rows; ++row) {
    ASSERT_NEAR(times[row], static_cast<double>(row) / 1000, 1e-9);
    ASSERT_NEAR(forces[row], 100 * std::sin(0.2 * std::numbers::pi * times[row]), 1e-6);
  }
}

// ---- logging

TEST_F(Simulation, OnlyADeviceThatIsPreparedLogs) {
  for (const char* code : {"FEN-TEMP", "HXL-TMP"}) {
    SCOPED_TRACE(code);
    Session session({.sensorMap = MapWith(60, "Probe")});
    const auto device = session.AddSimulated(code);
    session.SetTimes(0.5, 5, Json(R"({"remoteLogging": true})"));
    // The request carries the settings as the module last announced them, so it must be built
    // after SetTimes.
    const pp::VarDictionary settings =
        Json(R"({"deviceId": $, "runNumber": 0, "config": $})", device.id,
             At(session.Heard("settings-changed").back(), "params"));
    // Both requests come before any preparation, and must fail even for the device that can log.
    EXPECT_EQ(session.ErrorOf("start-measurements"), "-32000 Could not start collection.");
    EXPECT_NE(session.ErrorOf("retrieve-logged-data", settings), "");
    const bool canLog = session.ErrorOf("prepare-remote-logging", settings).empty();
    // One side has to be a std::string, since two plain literals would be compared by address.
    EXPECT_EQ(canLog, code == std::string("HXL-TMP"));
    if (!canLog) continue;

    // What was prepared for a log can still be collected plainly.
    session.SetTimes(0.5, 1);
    CollectAtOnce(session, 1);
    EXPECT_THAT(session.Values("Temperature"), SizeIs(3));
  }
}

TEST_F(Simulation, TheNextLoggedRunTakesThePlaceOfTheLast) {
  Session session;
  const int id = session.AddSimulated("HXL-TMP").id;
  session.SetTimes(0.5, 5, Json(R"({"remoteLogging": true})"));
  const pp::VarDictionary request = Json(R"({"deviceId": $, "runNumber": 0, "config": $})", id,
                                         At(session.Heard("settings-changed").back(), "params"));
  // Both runs are stopped before their 5 s are over. The first takes samples from 0 to 4 s, nine
  // of them, and the second only those at 0, 0.5 and 1 s. Three retrieved rows mean that nothing
  // of the longer log is left.
  for (const double seconds : {4.1, 1.1}) {
    session.Call("prepare-remote-logging", request);
    Start(session);
    Clock::Advance(seconds);
    session.Stop();
  }
  session.Call("retrieve-logged-data", request);
  EXPECT_THAT(session.Exported("Time"), Near(Steps(3, 0.5)));
}

// ---- careless settings

TEST_F(Simulation, AbsurdSettingsStillStartAndStop) {
  const struct {
    double delta;
    // The first prestore is far more than could be kept, and the second is a number whose negative
    // doesn't fit into an int. The last case asks for 1000 s in steps of 1e-9, which is a million
    // million samples.
    int prestore;  // 0: no trigger
  } kCases[] = {{0.01, 2'000'000'000}, {0.01, INT32_MIN}, {1e-9, 0}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(std::to_string(c.delta) + ", prestore " + std::to_string(c.prestore));
    Session session;
    session.AddSimulated("HXL-TMP");
    session.SetTimes(c.delta, 1000,
                     c.prestore ? RisingTrigger(session, 1e9, c.prestore) : pp::VarDictionary());
    Start(session);
    Clock::Sleep(0.15);
    session.Stop();
    // In 0.15 s the temperature comes nowhere near the threshold of 1e9, so a run with a trigger
    // has nothing to show. The case without a trigger may have values, and how many isn't fixed.
    if (c.delta != 1e-9) {
      EXPECT_THAT(session.Values("Temperature"), IsEmpty());
    }
  }
}

TEST_F(Simulation, ManualModeDuringARunKeepsNoCoreBusy) {
  // Processor time is compared with real time below, so the clock mustn't be a hurried one.
  Clock::Release();
  Session session;
  session.AddSimulated("HXL-TMP");
  Start(session);
  session.Call("set-collection-params", R"({"mode": "manual", "params": {}})");
  const std::clock_t before = std::clock();
  std::this_thread::sleep_for(std::chrono::milliseconds(600));
  // std::clock adds up the processor time of all threads, while this one sleeps. A thread that
  // spins would use about 0.6 s in that time, well above the limit.
  EXPECT_LT(static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC, 0.25);
  session.Stop();
}

// ---- drops, gates and the chromatograph

TEST_F(Simulation, ADropCounterMakesARowOfEachDropWithTheOtherSensorsValue) {
  Session session;
  session.AddSimulated("HXL-TMP");
  session.AddSimulated("HXL-DC");
  // Adding the drop counter is enough to change the mode. The other sensor is then sampled each
  // 0.1 s, which gives the 30 values awaited below in 3 s.
  EXPECT_EQ(At(WaitForMode(session, "drop-counting"), "params.delta").AsDouble(), 0.1);
  Start(session);
  Clock::Advance(3);
  session.WaitForValues("Temperature", 30);
  session.Stop();

  // The volume takes the place of the time as the base column, against which the other values
  // stand.
  EXPECT_THAT(session.ColumnNames(), testing::Not(Contains("Time")));
  EXPECT_TRUE(session.Column("Volume").Get("base").AsBool());
  EXPECT_FALSE(session.Column("Temperature").Get("base").AsBool());
  const auto volumes = session.Values("Volume"), temperatures = session.Values("Temperature");
  EXPECT_THAT(volumes, Near(Steps(volumes.size(), 0.035714286)));
  // The oldest sample that is near enough is the one before the drop.
  for (size_t row = 1; row < volumes.size(); ++row)
    EXPECT_NEAR(temperatures.at(row), 0.003 * std::pow(row - 1, 2), 1e-9);

  const std::string saved = session.Export();
  session.Close();
  session.Forget();
  session.Import(saved);
  // That the volume is the base has to survive saving and loading.
  session.WaitFor("dw:data-group-properties-changed",
                  [](const pp::Var& group) { return At(group, "base").AsBool(); });
}

TEST_F(Simulation, OneGateMeasuresSixteenEventsOfMotion) {
  Session session;
  const auto gate = session.AddSimulated("HXL-QPG");
  // Channel 1 is switched off first and channel 4 on afterwards; the mode follows from that
  // without a request of its own.
  for (const int channel : {1, 4})
    session.Call("enable-device-channel", Json(R"({"deviceId": $, "channelId": $, "enable": $})",
                                               gate.id, channel, channel == 4));
  const pp::Var settings = WaitForMode(session, "photogate-timing");
  EXPECT_EQ(At(settings, "params.subMode").AsString(), "motion");
  EXPECT_EQ(At(settings, "params.numEvents").AsInt(), 16);
  session.WaitFor("sensor-ready");

  // Sixteen events at intervals of 0.1 s are over after 1.5 s, so it is their number that
  // completes the run.
  CollectAtOnce(session, 3);
  EXPECT_THAT(session.Values("Time"), Near(Steps(16, 0.1)));
  const auto states = session.Values("Gate 1 State");
  ASSERT_THAT(states, SizeIs(16));
  // The gate's state changes with each event, beginning with 1.
  for (size_t row = 0; row < 16; ++row) EXPECT_EQ(states[row], row % 2 == 0);
}

TEST_F(Simulation, TheChromatographPlaysItsTraceInMinutes) {
  Session session({.application = "QZ",
                   .sensorMap = MapWith(80, "Signal"),
                   .features = {"ff-soft-gc-enabled"}});
  session.Call("enable-soft-device");
  session.WaitFor("device-connection-changed");
  session.Call("enable-soft-sensor");
  session.WaitFor("sensor-ready");
  Start(session);
  // The trace has a row each 0.25 s, so 50 s bring 200 rows and the one at zero. Waiting in two
  // steps keeps the clock from running far ahead of the table.
  for (const size_t rows : {200, 400}) {
    Clock::Advance(50);
    session.WaitForValues("Signal", rows);
  }
  session.Stop();

  EXPECT_THAT(session.Heard("gc-collection-started"), SizeIs(1));
  // Row 396 is at 396 * 0.25 = 99 s, which is 1.65 minutes.
  EXPECT_NEAR(session.Values("Time").at(396), 1.65, 1e-9);
  EXPECT_EQ(session.Values("Signal").at(396), 165);

  session.Call("disable-soft-device");
  session.WaitFor("sensor-removed");
}

// ---- setting simulated devices up

TEST_F(Simulation, TheHandheldMeasuresWhatItIsToldWithTheSensorThatIsPluggedIn) {
  Session session({.sensorMap = MapWith(54, "Potential")});
  const std::string id = session.AddSimulated("DRAV2", 0).address;
  const auto socket = [&](int channel, int autoId) {
    return Json(R"({"deviceId": $, "channelNumber": $, "sensorId": $})", id, channel, autoId);
  };
  // Each differs from the fitting pair of channel 1 and sensor 54 in the channel, the sensor or
  // the order code. They are tried while the socket is still empty, so a refusal isn't due to a
  // sensor that is there already.
  for (const auto& misfit : {socket(4, 54), socket(1, 55), socket(6, 54), socket(-1, 54),
                             Json(R"({"deviceId": $, "channelNumber": 1, "orderCode": "X"})", id)})
    EXPECT_EQ(session.ErrorOf("add-soft2-sensor", misfit), "-32000 Failed to add Soft2 sensor.");
  session.Call("add-soft2-sensor", socket(1, 54));
  session.WaitFor("sensor-ready");

  const auto device = Json(R"({"deviceId": $})", id);
  EXPECT_EQ(At(session.Call("get-soft2-device-config", device), "channels.0.function").AsString(),
            "const");
  session.Call("set-soft2-device-config", Json(R"({"deviceId": $, "config": {"channels": [
      {"function": "polynomial", "coefficients": [1, 2]}]}})",
                                               id));
  session.SetTimes(0.5, 1);
  CollectAtOnce(session, 1);
  // The polynomial is 1 + 2t with t in seconds: the samples at 0, 0.5 and 1 s give 1, 2 and 3.
  EXPECT_THAT(session.Values("Potential"), ElementsAre(1, 2, 3));

  const auto shows = [](double value) {
    // The value is captured by copy, because the returned function is used after the parameter is
    // gone.
    return [value](const pp::Var& live) { return At(live, "value").AsDouble() == value; };
  };
  // The time is given as a count of samples: 1000 of them at 0.5 s are 500 s, and 1 + 2 * 500 =
  // 1001.
  session.Call("freeze-soft2-device", Json(R"({"deviceId": $, "atTimeCount": 1000})", id));
  session.WaitFor("dw:data-column-live-readout-changed", shows(1001));
  session.Call("unfreeze-soft2-device", device);

  // The channel decides what is removed; the 0 isn't the id of the sensor that is plugged in.
  session.Call("remove-soft2-sensor", socket(1, 0));
  session.WaitFor("sensor-removed");
}

TEST_F(Simulation, RequestsThatMakeNoSenseAreRefused) {
  Session session;
  // A known order code is refused too as long as the interface hasn't been initialized.
  EXPECT_EQ(session.ErrorOf("add-soft2-device", Json(R"({"orderCode": "HXL-TMP"})")),
            "-32000 Failed to add Soft2 device.");
  session.Call("init-soft2-device-interface");

  // An empty answer means that the request succeeds. Parameters of a wrong type or that are
  // missing mostly give kInvalid, while well-formed ones that name no device get the request's own
  // error. No device is added here, so "0" names none.
  const std::vector<Exchange> exchanges = {
      {"add-soft2-device", R"({"orderCode": 5})", kInvalid},
      {"add-soft2-device", R"({"orderCode": "HXL-?"})", "-32000 Failed to add Soft2 device."},
      {"remove-soft2-device", R"({"deviceId": 3})", kInvalid},
      {"remove-soft2-device", R"({"deviceId": "0"})", "-32000 Failed to remove Soft2 device."},
      {"get-soft2-device-config", R"({"deviceId": "0"})", ""},
      {"set-soft2-device-config", R"({"deviceId": "0", "config": []})", kInvalid},
      {"set-soft2-device-config", R"({"deviceId": "0", "config": {}})",
       "-32000 Failed to get config for Soft2 device."},
      {"add-soft2-sensor", R"({"deviceId": "0", "channelNumber": 1})", kInvalid},
      {"add-soft2-sensor", R"({"deviceId": "0", "sensorId": 2})", kInvalid},
      {"remove-soft2-sensor", R"({"deviceId": "0", "channelNumber": 1})",
       "-32000 Failed to remove Soft2 sensor."},
      {"freeze-soft2-device", R"({"deviceId": "0"})", "-32000 Failed to freeze Soft2 device."},
      {"enable-soft-sine-wave-sensor", "{}", kInvalid},
      {"enable-soft-sine-wave-sensor", R"({"sensorTypeId": 2.9})", ""},
      {"enable-and-configure-soft-sine-wave-sensor", R"({"sensorTypeId": 0})",
       "-32000 Failed to configure soft sensor"},
      {"configure-soft-sensor", "{}", "-32000 Failed to configure soft sensor"},
      {"disable-soft-sensor", "{}", ""},
  };
  ExpectAnswers(session, exchanges);
}

}  // namespace
}  // namespace qor
