// Runs with simulated devices, as the application sees them.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <map>
#include <random>
#include <regex>
#include <set>
#include <string>
#include <vector>

#include "src/platform/Clock.h"
#include "tests/module/Session.h"
#include "tests/support/Eventually.h"
#include "tests/support/HurriedClock.h"
#include "tests/support/Repetitions.h"
#include "tests/support/Seed.h"

using namespace testing;

namespace qor {
namespace {

// The cells that have a value, by row.
std::map<size_t, double> Filled(const std::vector<double>& cells) {
  // Rows stay as keys, so a test can check where values are as well as what they are: {NaN, 7}
  // gives {1: 7}. Without NaN, which equals nothing, two results can also be compared with ==.
  std::map<size_t, double> filled;
  for (size_t row = 0; row < cells.size(); ++row)
    if (!std::isnan(cells[row])) filled[row] = cells[row];
  return filled;
}

class Collection : public Test {
 protected:
  void SetMode(const std::string& mode, const char* params = R"({"delta": 0.25})") {
    session.Call("set-collection-params", Json(R"({"mode": $, "params": $})", mode, Json(params)));
  }
  // Waits for one "sensor-removed" and then for the rest of the work on the loop, so the columns
  // can be checked right after it. For a device with several sensors, the further notifications
  // stay untaken.
  void Remove(const Session::SimulatedDevice& device) {
    session.Call("remove-soft2-device", Json(R"({"deviceId": $})", device.address));
    session.WaitFor("sensor-removed");
    session.Sync();
  }
  // The column is named, but its whole group goes, and so its columns in other data sets too.
  void RemoveGroupOf(const char* column) {
    session.Call("remove-column-group",
                 Json(R"({"groupId": $})", session.Column(column).Get("groupId")));
  }
  void EnableChannel(const Session::SimulatedDevice& device, int channel) {
    // AddSimulated leaves its "sensor-ready" untaken, and WaitFor would return that one at once
    // instead of the new channel's.
    session.Forget();
    session.Call("enable-device-channel",
                 Json(R"({"deviceId": $, "channelId": $, "enable": true})", device.id, channel));
    session.WaitFor("sensor-ready");
  }
  // A plain gate, in place of what the device computes by itself.
  Session::SimulatedDevice AddGate() {
    const auto gate = session.AddSimulated("HXL-QPG");
    session.Forget();
    // Channel 1 is switched off and then channel 4 on, each followed by a wait for its own
    // notification, so the two changes can't overlap.
    for (const int channel : {1, 4}) {
      session.Call("enable-device-channel", Json(R"({"deviceId": $, "channelId": $, "enable": $})",
                                                 gate.id, channel, channel == 4));
      session.WaitFor(channel == 4 ? "sensor-ready" : "sensor-removed");
      session.Sync();
    }
    return gate;
  }
  // The newest settings that the module has announced; it must have announced some.
  pp::Var Settings() { return session.Heard("settings-changed").back(); }
  // Where the last such notification stands among all.
  size_t PositionOf(const std::string& method) {
    // Counted from the front and from 1: a last occurrence at index 4 gives 5, and none gives 0.
    // Only the order of two results matters to the tests.
    const auto history = session.History();
    return history.rend() - std::ranges::find(history.rbegin(), history.rend(), method,
                                              &Session::Notification::method);
  }

  // Declared before the session, so that it is in force when the module starts and is destroyed
  // after the module has ended.
  const HurriedClock clock{5};
  Session session;
};

TEST_F(Collection, BringsAMotionDetectorsCurveIntoTheTable) {
  const auto device = session.AddSimulated("HXL-MD");
  const pp::Var connection = session.WaitFor("device-connection-changed");
  EXPECT_EQ(At(connection, "id").AsInt(), device.id);
  EXPECT_EQ(At(connection, "state").AsString(), "connected");
  const pp::Var sensor = session.WaitFor("sensor-added");
  EXPECT_EQ(At(sensor, "autoId").AsInt(), 424);
  EXPECT_EQ(At(sensor, "sensorInfo.calibration.baseUnit.units").AsString(), "m");
  EXPECT_EQ(At(sensor, "sensorInfo.calibration.type").AsString(), "linear");
  EXPECT_EQ(At(session.WaitFor("sensor-online"), "deviceId").AsInt(), device.id);
  // The module has chosen these times for the detector by itself, before the test sets any.
  EXPECT_EQ(At(Settings(), "params.delta").AsDouble(), 0.05);
  EXPECT_EQ(At(Settings(), "params.duration").AsDouble(), 5);
  session.SetTimes(0.05, 5);
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Position", "Velocity", "Acceleration"));
  session.WaitFor("dw:data-column-live-readout-changed");

  // Velocity and Acceleration are calculated columns and wait for the trees of their formulas,
  // which the application would send.
  session.ParseFormulas();
  session.Collect();
  const auto positions = session.Values("Position");   // all have come before the end
  const auto velocities = session.Values("Velocity");  // and these before the stop's answer
  // 5 s in steps of 0.05 s are 100 steps, and the reading at time zero makes 101 rows.
  ASSERT_EQ(positions.size(), 101u);
  EXPECT_THAT(session.Exported("Velocity"), Pointwise(DoubleNear(1e-9), velocities));
  EXPECT_LT(PositionOf("collection-started"), PositionOf("complete-collection"));
  EXPECT_THAT(session.Exported("Position"), Pointwise(DoubleNear(1e-3), positions));
  const auto times = session.Exported("Time");
  for (size_t row = 0; row < times.size(); ++row) EXPECT_NEAR(times[row], row * 0.05, 1e-9);
  // Row 40 lies at 40 * 0.05 = 2 s. The simulated motion repeats itself, so its velocity there can
  // be given as a number.
  EXPECT_NEAR(session.Exported("Velocity").at(40), -1.565, 0.001);
}

TEST_F(Collection, KeepsEventsWithTheirEntries) {
  session.AddSimulated("HXL-TMP");
  SetMode("events-with-entry", R"({"delta": 10})");  // a keep waits four times as long
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAre("Event", "Temperature"));
  const int events = session.Column("Event").Get("id").AsInt();
  const int temperatures = session.Column("Temperature").Get("id").AsInt();
  // The timestamp is in milliseconds, hence the factor of 1000.
  const auto keep = [&] {
    session.Call("keep-event", Json(R"({"timestamp": $, "accumulate": 0, "average": false})",
                                    Clock::SecondsSinceEpoch() * 1000));
  };
  // Must have no effect. It shows further down, where two keeps have led to a single
  // "keep-values-ready".
  keep();  // nothing is collected yet
  session.Call("start-measurements");
  // The date jumps by an hour during the run, and the timestamp of the next keep with it. The keep
  // has to find its readings all the same.
  Clock::SetDate(Clock::SecondsSinceEpoch() + 3600);
  keep();
  const pp::Var kept = At(session.WaitFor("keep-values-ready"), "values");
  // The values are keyed by the column's id, written as text.
  const pp::Var value = At(kept, std::to_string(temperatures));
  ASSERT_TRUE(value.is_number());
  // A keep only reports readings. The row comes into being when the client sends them back with
  // the entry, here 7.
  session.Call("add-event-data",
               Json(R"({"id": $, "value": 7, "readings": [[$, $]]})", events, temperatures, value));
  session.Stop();
  EXPECT_THAT(session.Heard("keep-values-ready"), SizeIs(1));
  EXPECT_THAT(session.Values("Event"), ElementsAre(7));
  EXPECT_THAT(session.Values("Temperature"), ElementsAre(DoubleNear(value.AsDouble(), 1e-12)));

  // A word as an entry must be saved beside the number before it, and an event without readings is
  // still a row.
  session.Call("add-event-data", Json(R"({"id": $, "value": "ice", "readings": []})", events));
  EXPECT_THAT(session.Export(), HasSubstr("7\nice\n"));

  // As "keep-values-ready" tells of a sensor that is out of range.
  session.Call("add-event-data",
               Json(R"({"id": $, "value": "fog", "readings": [[$, null]]})", events, temperatures));
  // Three events stand in the table, but only the first has a temperature: the second came without
  // readings and the third with null.
  EXPECT_THAT(Filled(session.Exported("Temperature")), SizeIs(1));
}

TEST_F(Collection, KeepsEventsInTheDataSetThatIsChosenDuringTheirRun) {
  session.AddSimulated("HXL-TMP");
  SetMode("events-with-entry", R"({"delta": 10})");
  // Taken before the next data set exists, since afterwards the name would mean the newer column.
  const pp::VarDictionary event = session.Column("Event");
  session.Call("create-new-dataset");
  session.Call("start-measurements");
  // Goes back to the first data set while the run is on; the event kept next has to land there and
  // not in the newer one.
  session.Call("dw:set-latest-dataset", Json(R"({"dataSetId": $})", event.Get("dataSetId")));
  session.Call("keep-event", Json(R"({"timestamp": $, "accumulate": 0, "average": false})",
                                  Clock::SecondsSinceEpoch() * 1000));
  const pp::VarDictionary kept(At(session.WaitFor("keep-values-ready"), "values"));
  // Turns the object of values by column id into the pairs of id and value that "add-event-data"
  // takes.
  pp::VarArray readings;
  for (const auto& [columnId, value] : kept.Entries())
    readings.Append(pp::VarArray(std::vector<pp::Var>{std::stoi(columnId), value}));
  session.Call("add-event-data",
               Json(R"({"id": $, "value": 7, "readings": $})", event.Get("id"), readings));
  session.Stop();
  // Headings begin with the name of their data set, as in "Set 1:Temperature", so "1:" picks the
  // first one.
  EXPECT_THAT(Filled(session.Exported("1:Event")), ElementsAre(Pair(0, 7)));
  EXPECT_THAT(Filled(session.Exported("1:Temperature")), ElementsAre(Pair(0, _)));
}

TEST_F(Collection, PutsEventsAndTimedRunsOneBehindTheOther) {
  session.AddSimulated("HXL-TMP");
  // In this mode an event can be added without a run, and its reading is given by hand, which
  // makes it easy to find again.
  const auto keep = [&](double reading) {
    SetMode("selected-events");
    session.Call("add-event-data", Json(R"({"id": $, "value": null, "readings": [[$, $]]})",
                                        session.Column("Event").Get("id"),
                                        session.Column("Temperature").Get("id"), reading));
  };
  const auto collect = [&] {
    session.SetTimes(0.5, 1);
    session.Collect();
    return session.Values("Temperature");
  };
  const auto run = collect();
  ASSERT_THAT(run, SizeIs(3));
  keep(7);
  // The run has filled rows 0 to 2, so the event follows in row 3 and overwrites nothing.
  EXPECT_THAT(session.Exported("Temperature"),
              Pointwise(DoubleNear(1e-3), std::vector{run[0], run[1], run[2], 7.0}));

  session.Call("create-new-dataset");
  keep(8);
  collect();
  // The other way round: the event takes row 0 and the run rows 1 to 3. The event has no time, so
  // the times start at row 1. Both data sets have such headings, and Exported takes the last,
  // which is the newer one's.
  EXPECT_THAT(Filled(session.Exported(":Temperature")),
              ElementsAre(Pair(0, 8), Pair(1, _), Pair(2, _), Pair(3, _)));
  EXPECT_THAT(Filled(session.Exported(":Time")), ElementsAre(Pair(1, 0), Pair(2, 0.5), Pair(3, 1)));
}

TEST_F(Collection, RefusesARunThatCanHaveNoRow) {
  session.AddSimulated("HXL-TMP");
  // A step of 0 or less is refused even for a continuous run, and so is a negative duration. A
  // duration of 0 is accepted when the run is continuous.
  const struct {
    double delta, duration;
    bool continuous;
    const char* error;
  } kCases[] = {
      {0, 1, false, "-32000 Could not start collection."},
      {-1, 1, true, "-32000 Could not start collection."},
      {0.5, -1, false, "-32000 Could not start collection."},
      {0.5, 0, true, ""},
  };
  for (const auto& c : kCases) {
    session.SetTimes(c.delta, c.duration, Json(R"({"continuous": $})", c.continuous));
    EXPECT_EQ(session.ErrorOf("start-measurements"), c.error) << c.delta << " " << c.duration;
  }
  // The last case is still running. That a second row comes shows that its duration of 0 doesn't
  // end it.
  session.WaitForValues("Temperature", 2);
}

TEST_F(Collection, GoesByTimeAgainAfterAGate) {
  // First with a gate that was merely there and then with one that has measured, as the columns
  // that a run has filled can't just be dropped.
  for (const bool hasRun : {false, true}) {
    const auto gate = AddGate();
    ASSERT_EQ(At(Settings(), "mode").AsString(), "photogate-timing");
    if (hasRun) {
      session.Call("start-measurements");
      session.WaitForValues("Gate 1 State", 1);
      session.Stop();
      session.Call("create-new-dataset");
    }
    Remove(gate);
    const auto thermometer = session.AddSimulated("HXL-TMP");
    // The mode isn't set by the test: the module itself must go back to times once a thermometer
    // has taken the gate's place.
    session.Call("start-measurements");
    Clock::Sleep(2);
    session.Stop();
    EXPECT_THAT(Filled(session.Exported("Temperature")), SizeIs(Ge(2u)));
    EXPECT_EQ(At(Settings(), "mode").AsString(), "time-based");
    Remove(thermometer);
    // The next round needs an experiment that knows nothing of this one.
    session.Close();
    session.Open();
  }
}

TEST_F(Collection, TakesGatesIntoAnExperimentWithAnotherRun) {
  const char* settings =
      R"({"subMode": "gate", "numEvents": 4, "params": {"flagWidth": 0.2, "units": "m"}})";
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 600);
  session.Call("start-measurements");
  session.WaitForValues("Temperature", 1);
  // The mode can't change under a run. The refusal must leave the settings as they were, and the
  // run goes on until Stop.
  EXPECT_EQ(session.ErrorOf("set-collection-params",
                            Json(R"({"mode": "photogate-timing", "params": $})", Json(settings))),
            "-32000 Could not set collection parameters.");
  EXPECT_EQ(At(Settings(), "mode").AsString(), "time-based");
  session.Stop();

  session.Call("create-new-dataset");
  AddGate();
  SetMode("photogate-timing", settings);
  session.ParseFormulas();
  session.Collect();
  // The 0.2 m flag blocks the gate for 0.1 s, which is 2 m/s. A velocity is known only when the
  // gate is free again, so of the four events the second and fourth have one.
  EXPECT_THAT(session.Exported("Set 2:Velocity(m/s)"),
              ElementsAre(IsNan(), DoubleNear(2, 1e-9), IsNan(), DoubleNear(2, 1e-9)));
}

// Saves an experiment with 0.1 s and 1 s, then imports it with two devices present, added in
// either order. Both times the module has to choose 0.05 s and 5 s instead of what was saved.
TEST_F(Collection, ChoosesTimesForAllSensorsInWhateverOrderTheyCome) {
  std::vector devices = {session.AddSimulated("HXL-MD")};
  session.SetTimes(0.1, 1);
  session.Collect();
  const std::string saved = session.Export();
  for (const auto& codes : {std::array{"HXL-TMP", "HXL-MD"}, std::array{"HXL-MD", "HXL-TMP"}}) {
    session.Close();
    // The experiment is closed, so this doesn't wait for "sensor-removed" as Remove does.
    for (const auto& device : devices)
      session.Call("remove-soft2-device", Json(R"({"deviceId": $})", device.address));
    devices.clear();
    // Waits for 0 sensors, as they become ready only when the import below has opened an
    // experiment.
    for (const char* code : codes) devices.push_back(session.AddSimulated(code, 0));
    session.Forget();
    session.Import(saved);
    for (size_t i = 0; i < codes.size(); ++i) session.WaitFor("sensor-ready");
    session.Sync();
    EXPECT_EQ(At(Settings(), "params.delta").AsDouble(), 0.05) << codes[0];
    EXPECT_EQ(At(Settings(), "params.duration").AsDouble(), 5) << codes[0];
  }
}

// A column made by the user refers to the gate's Velocity by the id of its group. The file is then
// opened with a thermometer in place of the gate, and neither column may get lost when the start
// changes the mode.
TEST_F(Collection, KeepsWhatWasPreparedForAGateWhenItIsStartedWithoutOne) {
  const auto gate = AddGate();
  const int velocities = session.Column("Velocity").Get("groupId").AsInt();
  session.Call("create-user-calc-column",
               Json(R"({"name": "Mine", "unit": "", "calcEquation": "custom", "calcCustomEq": {
                        "equStr": $, "parsed": {"expr": {"type": "STRING", "columnGroupId": $}}},
                        "precision": {"precision": 3, "useSciNotation": false,
                                      "useSigFigs": false}})",
                    '"' + std::to_string(velocities) + '"', velocities));
  const std::string saved = session.Export();
  session.Close();
  session.Call("remove-soft2-device", Json(R"({"deviceId": $})", gate.address));
  session.Import(saved);
  session.AddSimulated("HXL-TMP");
  // Adding the thermometer doesn't change the mode yet; the start does.
  EXPECT_EQ(At(Settings(), "mode").AsString(), "photogate-timing");
  session.Call("start-measurements");
  EXPECT_EQ(At(Settings(), "mode").AsString(), "time-based");
  session.WaitForValues("Temperature", 1);
  session.Stop();
  EXPECT_THAT(session.ColumnNames(), IsSupersetOf({"Velocity", "Mine"}));
}

TEST_F(Collection, TriggersAtTheSameReadingInAnyUnit) {
  session.AddSimulated("HXL-TMP");
  const int sensor = At(session.WaitFor("sensor-added"), "uniqueId").AsInt();
  session.SetTimes(0.5, 1,
                   Json(R"({"triggering": {"enabled": true, "prestore": 0, "slope": 1,
                                    "sensor": $, "threshold": 25.3}})",
                        sensor));
  // 25.3 °C are 25.3 * 1.8 + 32 = 77.54 °F. The comparisons are exact, so neither the conversion
  // and back nor the saved file may leave a rounding error.
  const auto threshold = [&] { return At(Settings(), "params.triggering.threshold").AsDouble(); };
  const auto changeUnit = [&](const char* unit) {
    session.Call("change-column-unit",
                 Json(R"({"id": $, "unit": $})", session.Column("Temperature").Get("id"), unit));
  };
  changeUnit("°F");
  EXPECT_EQ(threshold(), 77.54);
  const std::string document = session.Export();
  session.Close();
  session.Import(document);
  EXPECT_EQ(threshold(), 77.54);
  // Column looks in the experiment that was imported, so this changes the reopened table.
  changeUnit("°C");
  EXPECT_EQ(threshold(), 25.3);
}

// Builds a chain in which A is Temperature + 1, B is A + 1 and C is B + 1. The trees are sent
// along at once, as ParseFormulas knows no operators.
TEST_F(Collection, ShowsLiveWhatIsCalculatedFromCalculatedColumns) {
  session.AddSimulated("HXL-TMP");
  std::string input = "Temperature";
  for (const std::string name : {"A", "B", "C"}) {
    const pp::Var group = session.Column(input).Get("groupId");
    session.Call(
        "create-user-calc-column",
        Json(R"({"name": $, "unit": "", "automaticPrecision": true, "calcEquation": "custom",
                          "precision": {"precision": 3, "useSciNotation": false, "useSigFigs": true},
                          "calcCustomEq": {"equStr": "", "parsed": {"expr": {"type": "ADD",
                            "left": {"type": "STRING", "value": "", "columnGroupId": $},
                            "right": {"type": "CONST", "value": 1}}}}})",
             name, group));
    // The next column is calculated from this one.
    input = name;
  }
  const auto live = [&](const std::string& name) {
    const int id = session.Column(name).Get("id").AsInt();
    // The columns report live under the same method, so the filter picks those of one column. Each
    // call takes the oldest that is left.
    const pp::Var readout = session.WaitFor(
        "dw:data-column-live-readout-changed",
        [id](const pp::Var& params) { return At(params, "columnId").AsInt() == id; });
    return At(readout, "value").AsDouble();
  };
  // Readouts from before the last column was made must not be mixed with later ones.
  session.Forget();
  const double reading = live("Temperature");
  // Three additions of 1 lie between the reading and C.
  EXPECT_NEAR(live("C"), reading + 3, 1e-9);
}

// Saves a gate run with a 0.25 m flag, then changes the coefficient in the file to 0.05 and leaves
// the settings alone, so that the two disagree. The settings have to win.
TEST_F(Collection, FindsTheMeasureThatSomeFilesHaveOnlyInTheirSettings) {
  AddGate();
  SetMode("photogate-timing",
          R"({"subMode": "gate", "numEvents": 4, "params": {"flagWidth": 0.25, "units": "m"}})");
  session.ParseFormulas();
  session.Collect();
  const std::regex coefficient("(CoefficientArray>)0.25<");
  const std::string saved = session.Export();
  ASSERT_TRUE(std::regex_search(saved, coefficient));
  session.Close();
  // "$01" is the first group written with two digits, followed by "0.05<". With "$1" the next 0
  // would be read as part of the group's number.
  session.Import(std::regex_replace(saved, coefficient, "$010.05<"));
  const pp::Var started = session.Heard("dw:session-started").back();
  EXPECT_EQ(At(started, "params.params.flagWidth").AsDouble(), 0.25);
  session.ParseFormulas();
  // 0.25 m in 0.1 s are 2.5 m/s; the coefficient in the file would give 0.5. The column is
  // calculated after the answer has come, hence the repeated look.
  EXPECT_TRUE(Eventually([&] { return std::abs(session.Exported("Velocity")[1] - 2.5) < 1e-9; }));
}

TEST_F(Collection, ConvertsTimesToAnotherUnit) {
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  session.Collect();
  const pp::VarDictionary time = session.Column("Time");
  const auto change = [&](const char* unit) {
    return session.ErrorOf("change-column-unit",
                           Json(R"({"id": $, "unit": $})", time.Get("id"), unit));
  };
  EXPECT_EQ(change("ms"), "");
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 500, 1000));
  EXPECT_NE(change("apples"), "");
  // The same change by another request: setting the group's unit to "s" converts the values back
  // too and doesn't just rename them.
  session.Call("update-column-group",
               Json(R"({"groupId": $, "properties": {"units": "s"}})", time.Get("groupId")));
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 0.5, 1));

  // A curve to match has times of its own, in the same unit.
  session.Call("create-new-dataset", Json(R"({"type": "graph-match", "matchGroupId": $})",
                                          session.Column("Temperature").Get("groupId")));
  const pp::Var copy = session.Column("Time").Get("id");
  // Makes sure that the name now leads to the copy, or the next change would try the first column
  // again.
  ASSERT_NE(copy.AsInt(), time.Get("id").AsInt());
  session.Call("change-column-unit", Json(R"({"id": $, "unit": "ms"})", copy));
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 500, 1000));
}

TEST_F(Collection, RetrievesALoggedRunIntoADataSetOfItsOwn) {
  // A live run comes first, because the simulator gives the same readings in each run and so
  // provides the values to expect from the logged one.
  const auto device = session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  session.Collect();
  const auto live = session.Values("Temperature");

  session.SetTimes(0.5, 60, Json(R"({"remoteLogging": true})"));
  session.Call("prepare-remote-logging",
               Json(R"({"deviceId": $, "config": $})", device.id, At(Settings(), "params")));
  session.Call("start-measurements");
  // Long enough for several readings at 0.5 s; the run is stopped far before its 60 s are over.
  Clock::Sleep(2);
  session.Stop();
  // So that the data set found below is the one that retrieving makes.
  session.Forget();
  const pp::Var result =
      session.Call("retrieve-logged-data", Json(R"({"deviceId": $, "runNumber": 0})", device.id));

  const pp::Var dataSet = session.WaitFor("dw:data-set-added");
  EXPECT_THAT(At(dataSet, "name").AsString(), StartsWith("[HXL-TMP , "));
  EXPECT_EQ(At(result, "newDataSetIDs.0").AsInt(), At(dataSet, "id").AsInt());
  // The cells may come after the answer, so the test waits for two rows before it compares the
  // second.
  EXPECT_NEAR(session.WaitForValues("Temperature", 2)[1], live[1], 1e-9);
  EXPECT_NEAR(session.WaitForValues("Time", 2)[1], 0.5, 1e-9);
}

// Once the remote run is under way, detaching must end the collection for the client, and when the
// device goes, its empty columns have to stay.
TEST_F(Collection, LeavesADeviceThatLogsToItself) {
  const auto device = session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 60, Json(R"({"remoteLogging": true})"));
  session.Call("prepare-remote-logging",
               Json(R"({"deviceId": $, "config": $})", device.id, At(Settings(), "params")));
  session.Call("start-measurements");
  session.Call("detach-remote-devices");
  EXPECT_THAT(session.Heard("collection-ended"), SizeIs(1));
  Remove(device);
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature"));  // they wait for the run
}

// A new experiment has the typed columns X and Y. While they are empty in all data sets, a
// sensor's columns replace them, and they return when it goes. A single typed value is enough to
// keep them beside the sensor's.
TEST_F(Collection, SwapsEmptyTypedColumnsForThoseOfASensorInEveryDataSet) {
  session.Call("create-new-dataset");
  session.SetTimes(1, 10);
  EXPECT_THAT(session.ColumnNames(), ElementsAre("X", "Y"));
  Remove(session.AddSimulated("HXL-TMP"));
  EXPECT_THAT(session.ColumnNames(), ElementsAre("X", "Y"));

  // Each pair is a row and its value: 4 goes into row 0.
  session.Call("update-column-values",
               Json(R"({"id": $, "values": [[0, 4]]})", session.Column("Y").Get("id")));
  session.Call("create-new-dataset");
  session.AddSimulated("HXL-TMP");
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAre("X", "Y", "Time", "Temperature"));
}

TEST_F(Collection, ReturnsToTypedColumnsWhenTheLastSensorGoesUnused) {
  const auto thermometer = session.AddSimulated("HXL-TMP");
  const auto detector = session.AddSimulated("HXL-MD");
  Remove(detector);
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature"));
  // With the detector gone, the step is that of a thermometer alone and no longer the detector's
  // 0.05 s.
  EXPECT_EQ(At(Settings(), "params.delta").AsDouble(), 0.5);
  Remove(thermometer);
  EXPECT_THAT(session.ColumnNames(), ElementsAre("X", "Y"));
  const auto removals = session.Heard("sensor-removed");
  // The flag speaks of the sensors that are left: one after the first removal, none after the
  // second.
  EXPECT_TRUE(At(removals.at(0), "haveSensors").AsBool());
  EXPECT_FALSE(At(removals.at(1), "haveSensors").AsBool());
}

// Runs are made in a newer and then in an older data set, and an event is added to each. Time and
// Event must then each be one group with a column in both data sets, not two groups of similar
// names.
TEST_F(Collection, SharesItsBaseWithAnOlderDataSetThatIsTheLatestAgain) {
  const int older = session.Column("Y").Get("dataSetId").AsInt();
  // The typed value keeps the older data set's columns in use, so that it stays when the next one
  // is made.
  session.Call("update-column-values",
               Json(R"({"id": $, "values": [[0, 4]]})", session.Column("Y").Get("id")));
  session.Call("create-new-dataset");
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  session.Collect();
  const int newer = session.Column("Time").Get("dataSetId").AsInt();
  const auto makeLatest = [&](int dataSet) {
    session.Call("dw:set-latest-dataset", Json(R"({"dataSetId": $})", dataSet));
  };
  makeLatest(older);
  session.Collect();
  for (const int dataSet : {newer, older}) {
    makeLatest(dataSet);
    SetMode("selected-events");
    session.Call("add-event-data", Json(R"({"id": $, "value": null, "readings": []})",
                                        session.Column("Event").Get("id")));
  }
  session.SetTimes(0.5, 1);

  for (const char* name : {"Time", "Event"}) {
    std::set<int> groups, dataSets;
    // Goes by all columns ever added rather than by the table, so one that came and went counts
    // too.
    for (const pp::Var& column : session.Heard("dw:data-column-added")) {
      // Compares the beginning, so a second group named "Time 2" would be noticed.
      if (!At(column, "name").AsString().starts_with(name)) continue;
      groups.insert(At(column, "groupId").AsInt());
      dataSets.insert(At(column, "dataSetId").AsInt());
    }
    EXPECT_THAT(groups, SizeIs(1)) << name;
    // A set is sorted, so this also asks that the older data set has the lower id.
    EXPECT_THAT(dataSets, ElementsAre(older, newer)) << name;
  }

  // Its columns aren't saved, so no run goes there.
  session.Call("create-new-dataset", R"({"type": "function-model"})");
  session.Collect();
  EXPECT_THAT(Filled(session.Exported("Temperature")), SizeIs(3));
}

// The latest data set lacks the column twice, first because it was removed and then because a
// spectrum never had one. Each time the run has to make it and fill all three rows.
TEST_F(Collection, FillsADataSetThatHasNoColumnForTheSensor) {
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  RemoveGroupOf("Temperature");
  session.Collect();
  EXPECT_THAT(session.Values("Temperature"), SizeIs(3));

  const pp::Var spectrum = session.Call("create-new-dataset", R"({"type": "fft"})");
  // The answer spells it "datasetId" and this request "dataSetId". At gives undefined for the
  // wrong spelling, so the two can't be exchanged.
  session.Call("dw:set-latest-dataset", Json(R"({"dataSetId": $})", At(spectrum, "datasetId")));
  session.Collect();
  EXPECT_THAT(session.Values("Temperature"), SizeIs(3));
  EXPECT_THAT(session.ColumnNames(),
              UnorderedElementsAre("Frequency", "Amplitude", "Time", "Temperature"));
}

// Differs from the test before in that Temperature can still make the rows. The column that the
// user removed must then stay away, also in data sets that are made later.
TEST_F(Collection, LeavesARemovedColumnAwayWhileAnotherSensorMakesTheRows) {
  session.AddSimulated("HXL-TMP");
  session.AddSimulated("HXL-FOR");
  session.SetTimes(0.5, 1);
  RemoveGroupOf("Force");
  for (int run = 0; run < 2; ++run) {
    session.Call("create-new-dataset");
    session.Collect();
    EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature"));
    EXPECT_THAT(session.Values("Temperature"), SizeIs(3));
  }
}

// The thermometer alone makes no row in the drop counter's runs, so here the removed column has to
// return. It must be there when the start is answered, as WaitForValues throws if it can't find
// it.
TEST_F(Collection, BringsBackTheColumnWithoutWhichADropMakesNoRow) {
  session.AddSimulated("HXL-TMP");
  session.AddSimulated("HXL-DC");
  RemoveGroupOf("Volume");
  session.Call("start-measurements");
  session.WaitForValues("Volume", 3);
  session.Stop();
}

// A word in one cell makes the whole column one of texts, and its copies too.
TEST_F(Collection, MeasuresNumbersAfterSomebodyHasTypedAWord) {
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  const auto typeAWord = [&](const char* column) {
    return session.ErrorOf("update-column-values", Json(R"({"id": $, "values": [[0, "windy"]]})",
                                                        session.Column(column).Get("id")));
  };
  // The word goes first into the times and then into the readings. Each following run must store
  // numbers in the new data set, although its columns are copies of one that holds a text.
  for (const char* column : {"Time", "Temperature"}) {
    EXPECT_EQ(typeAWord(column), "");
    session.Call("create-new-dataset");
    session.Collect();
    EXPECT_THAT(session.Values("Time"), ElementsAre(0, 0.5, 1));
    EXPECT_THAT(session.Exported("Temperature"), SizeIs(3));
  }

  session.Call("create-new-dataset");
  session.Call("start-measurements");
  // While a run fills the column it can't turn into one of texts, so the same edit is refused.
  EXPECT_THAT(typeAWord("Temperature"), testing::HasSubstr("could not be change to text"));
  session.Stop();
}

// Position belongs to a detector that is gone, and Time isn't used by a run that keeps events. The
// words typed there must outlast runs that fill other columns.
TEST_F(Collection, LeavesWordsInTheColumnsThatARunDoesNotFill) {
  const auto typeAWord = [&](const char* column, const char* word) {
    session.Call("update-column-values",
                 Json(R"({"id": $, "values": [[0, $]]})", session.Column(column).Get("id"), word));
  };
  const auto detector = session.AddSimulated("HXL-MD");
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  session.Collect();
  Remove(detector);
  typeAWord("Position", "windy");
  session.SetTimes(0.5, 1);  // they follow the sensors that remain
  session.Collect();
  EXPECT_THAT(session.Export(), testing::HasSubstr("windy"));

  typeAWord("Time", "noon");
  SetMode("selected-events");
  // Nothing is kept in this run; starting and stopping it is enough to show whether the typed time
  // is cleared.
  session.Call("start-measurements");
  session.Stop();
  EXPECT_THAT(session.Export(), testing::HasSubstr("noon"));
}

TEST_F(Collection, TellsWhereStruckRowsAreWhenARunFillsTheGaps) {
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  session.Collect();
  const pp::VarDictionary column = session.Column("Temperature");
  // Strikes the reading at 0.5 s, which is row 1 among 0, 0.5 and 1.
  session.Call("strike-rows",
               Json(R"({"dataSetId": $, "row": 1, "count": 1, "strikethrough": true})",
                    column.Get("dataSetId")));
  // The finer run puts new rows between the old ones: 0, 0.25, 0.5, 0.75, 1. The reading at 0.5 s
  // moves to row 2, and the module has to report the mark there.
  session.SetTimes(0.25, 1);
  session.Collect();
  const auto reports = session.Heard("dw:strikethrough-changed");
  // Searches from the end, since each column gets reports of its own and only the last one for
  // this column counts.
  const auto last =
      std::ranges::find(reports.rbegin(), reports.rend(), column.Get("id").AsInt(),
                        [](const pp::Var& each) { return At(each, "columnId").AsInt(); });
  ASSERT_NE(last, reports.rend());
  EXPECT_EQ(pp::VarArray(At(*last, "struckRows")).GetLength(), 1u);
  EXPECT_EQ(At(*last, "struckRows.0").AsInt(), 2);
}

TEST_F(Collection, TellsOfAGroupThatGoesWithItsLastColumn) {
  const pp::Var histogram = session.Call("create-new-dataset", R"({"type": "histogram"})");
  // Must be read before the data set goes, as the column then leaves the table and its name finds
  // nothing.
  const int group = session.Column("Bins").Get("groupId").AsInt();
  session.Call("remove-dataset", Json(R"({"datasetId": $})", At(histogram, "datasetId")));
  // The wait is the check: if no such group is reported within a minute, WaitFor throws.
  session.WaitFor("dw:data-group-removed",
                  [&](const pp::Var& removed) { return At(removed, "id").AsInt() == group; });
}

TEST_F(Collection, NeverLosesAnEarlierRun) {
  const auto detector = session.AddSimulated("HXL-MD");
  session.ParseFormulas();
  session.SetTimes(0.1, 1);
  session.Collect();
  const auto velocities = session.Exported("Velocity");
  session.Call("create-new-dataset");
  session.Forget();

  // Each of these modes wants other columns; none may cost the earlier run its own.
  for (const char* mode : {"events-with-entry", "drop-counting", "full-spectrum", "manual"})
    SetMode(mode);
  // Sensors are ignored while the detector is unplugged, and its columns have to survive that too.
  session.Call("sw:ignore-added-sensors", R"({"ignoreSensors": true})");
  session.SetTimes(0.1, 1);
  Remove(detector);
  EXPECT_THAT(session.ColumnNames(), IsSupersetOf({"Time", "Position", "Velocity"}));
  session.Call("sw:ignore-added-sensors", R"({"ignoreSensors": false})");

  // The same kind of sensor takes its columns up again.
  session.AddSimulated("HXL-MD");
  session.Collect();
  // A second set of columns would have names such as "Velocity 2".
  EXPECT_THAT(session.ColumnNames(), Not(Contains(HasSubstr("2"))));
  // The new run repeats the simulated motion with the same times, so its velocities equal the old
  // ones. The next line checks that the first data set still holds its own. ParseFormulas isn't
  // called again: the columns have kept their trees.
  EXPECT_THAT(session.Exported("Velocity"), Pointwise(DoubleEq(), velocities));
  EXPECT_THAT(session.Exported("1:Velocity"), Pointwise(DoubleEq(), velocities));
}

TEST_F(Collection, GoesOnWithItsColumnsAndDurationWhateverHappensMeanwhile) {
  session.AddSimulated("HXL-TMP");
  const auto other = session.AddSimulated("HXL-FOR");
  session.SetTimes(100, 200);
  session.Call("start-measurements");
  // Taken right after the start, so that Advance below skips just what is left of 400 s, whatever
  // time the requests in between have used.
  const Deadline end = Deadline::In(400);
  // Twice the 200 s makes 400, which gives the rows 0, 100, 200, 300 and 400.
  session.Call("extend-collection-duration", R"({"factor": 2})");
  // A second start during the run must be answered without an error, as Call would throw, and must
  // not begin anew.
  session.Call("start-measurements");
  Remove(other);
  Clock::Advance(end.SecondsLeft());
  session.WaitFor("complete-collection");
  // The removed sensor must not change the settings before the run is stopped.
  EXPECT_EQ(At(Settings(), "params.duration").AsDouble(), 400);
  session.Stop();
  EXPECT_THAT(session.Values("Time"), ElementsAre(0, 100, 200, 300, 400));
  EXPECT_THAT(session.Values("Temperature"), SizeIs(5));
  EXPECT_EQ(At(Settings(), "params.delta").AsDouble(), 0.5);  // now those of the remaining sensor
}

// The threshold can't be reached, so the run waits for its trigger until it is stopped. With a
// prestore of 0, "prestore-reached" comes without delay, and it must still follow
// "collection-started".
TEST_F(Collection, ThatWaitsInVainTellsItsStartFirstAndLeavesNoEmptyColumn) {
  session.AddSimulated("HXL-TMP");
  const auto other = session.AddSimulated("HXL-FOR");
  const int sensor = At(session.Heard("sensor-added").front(), "uniqueId").AsInt();
  session.SetTimes(0.1, 1,
                   Json(R"({"triggering": {"enabled": true, "sensor": $, "slope": 1,
                                                   "threshold": 1e9, "prestore": 0}})",
                        sensor));
  session.Call("start-measurements");
  session.WaitFor("prestore-reached");
  EXPECT_LT(PositionOf("collection-started"), PositionOf("prestore-reached"));
  Remove(other);
  // A column isn't taken away under a run, even though its sensor has gone. After the stop it is
  // empty and goes.
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature", "Force"));
  session.Stop();
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature"));
}

// Unlike a negative duration, 0 is allowed without "continuous" and gives one row.
TEST_F(Collection, OfNoDurationGivesTheReadingAtTimeZero) {
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 0);
  session.Collect();
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0));
  EXPECT_THAT(session.Exported("Temperature"), ElementsAre(session.Values("Temperature").at(0)));
}

TEST_F(Collection, StoresTimesInTheUnitThatTheirColumnShows) {
  session.AddSimulated("HXL-TMP");
  // The unit applies to the stored times only. Step and duration stay in seconds, so 0.5 is stored
  // as 500.
  session.SetTimes(0.5, 1, Json(R"({"units": "ms"})"));
  session.Collect();
  EXPECT_EQ(session.Column("Time").Get("units").AsString(), "ms");
  EXPECT_THAT(session.Values("Time"), ElementsAre(0, 500, 1000));

  // The runs share their unit.
  session.Call("create-new-dataset");
  // Minutes are asked for, but Time is one group for all data sets, so the new run is stored in
  // milliseconds like the first.
  session.SetTimes(0.5, 1, Json(R"({"units": "min"})"));
  session.Collect();
  EXPECT_EQ(session.Column("Time").Get("units").AsString(), "ms");
  EXPECT_THAT(session.Values("Time"), ElementsAre(0, 500, 1000));
}

TEST_F(Collection, LetsTheUnitOfTimesHaveAnotherName) {
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1);
  session.Collect();
  const pp::Var group = session.Column("Time").Get("groupId");
  // Changes name and label together and returns the error, which is empty when the change was
  // accepted. From then on the column is found as "t".
  const auto update = [&](const char* name, const char* units) {
    const auto change =
        Json(R"({"groupId": $, "properties": {"name": $, "units": $}})", group, name, units);
    return session.ErrorOf("update-column-group", change);
  };
  EXPECT_EQ(update("t", "sec"), "");
  EXPECT_EQ(session.Column("t").Get("units").AsString(), "sec");

  session.Call("create-new-dataset");
  session.SetTimes(0.5, 1, Json(R"({"units": "min"})"));
  session.Collect();
  // The label "sec" was accepted while the settings said seconds. They now say minutes, so the
  // column falls back to "s", and its values stay in seconds.
  EXPECT_EQ(session.Column("t").Get("units").AsString(), "s") << "which the settings don't say now";
  EXPECT_THAT(session.Values("t"), ElementsAre(0, 0.5, 1));
  EXPECT_NE(update("t", "sec"), "") << "later times would be in minutes";
}

TEST_F(Collection, KeepsTheTimesInTheirUnitWhateverItIsCalled) {
  session.AddSimulated("HXL-TMP");
  const auto call = [&](const char* label) {
    session.Call("update-column-group", Json(R"({"groupId": $, "properties": {"units": $}})",
                                             session.Column("Time").Get("groupId"), label));
  };
  // Sync comes first, as a label may change after the request was answered.
  const auto units = [&] {
    session.Sync();
    return session.Column("Time").Get("units").AsString();
  };
  session.SetTimes(0.5, 1);
  session.Collect();
  // An empty label hides the unit, but the values are still seconds. Asking for minutes must
  // therefore bring "s" back and not call them minutes.
  call("");
  session.SetTimes(0.5, 1, Json(R"({"units": "min"})"));
  EXPECT_EQ(units(), "s");

  // This converts the values, and the next call only renames their unit. As the settings below ask
  // for minutes again, the label "minutes" is still true and may stay, even across a change of
  // mode and a saved file.
  session.Call("change-column-unit",
               Json(R"({"id": $, "unit": "min"})", session.Column("Time").Get("id")));
  call("minutes");
  session.Call("set-collection-params",
               R"({"mode": "events-with-entry", "params": {"delta": 0.5}})");
  session.Import(session.Export());
  session.SetTimes(0.5, 1, Json(R"({"units": "min"})"));
  EXPECT_EQ(units(), "minutes");
}

// Takes the temperatures for powers. The times are stored in minutes under a label that isn't the
// usual one, and the energy must still be computed with seconds.
TEST_F(Collection, ComputesAnEnergyByTheUnitOfTheTimesWhateverItIsCalled) {
  session.AddSimulated("HXL-TMP");
  session.SetTimes(0.5, 1, Json(R"({"units": "min"})"));
  session.Collect();
  const int power = session.Column("Temperature").Get("groupId").AsInt();
  const int times = session.Column("Time").Get("groupId").AsInt();
  session.Call("update-column-group",
               Json(R"({"groupId": $, "properties": {"units": "minutes"}})", times));
  session.Call("create-user-calc-column",
               Json(R"({"name": "Energy", "unit": "J", "calcEquation": "custom",
                        "calcCoefficients": [],
                        "precision": {"precision": 3, "useSciNotation": false, "useSigFigs": false},
                        "calcCustomEq": {"equStr": $, "parsed": {"expr":
                          {"type": "FUNCTION", "name": "energy", "args": [
                             {"type": "STRING", "columnGroupId": $},
                             {"type": "STRING", "columnGroupId": $}]}}}})",
                    "energy(\"" + std::to_string(power) + "\", \"" + std::to_string(times) + "\")",
                    power, times));
  const auto powers = session.Values("Temperature");
  ASSERT_THAT(powers, SizeIs(3));
  // The trapezoids over 0, 0.5 and 1 s give 0.5 / 2 * (p0 + 2 * p1 + p2). Had the minutes been
  // taken for seconds, the result would be 60 times too small.
  EXPECT_NEAR(session.WaitForValues("Energy", 3).at(2),
              0.25 * (powers[0] + 2 * powers[1] + powers[2]), 1e-9);
}

TEST_F(Collection, LabelsAVelocityWithTheUnitsThatItIsComputedIn) {
  const auto units = [&] {
    session.Sync();
    return session.Column("Velocity").Get("units").AsString() + " " +
           session.Column("Acceleration").Get("units").AsString();
  };
  const auto changeUnit = [&](const char* unit) {
    return session.ErrorOf("change-column-unit", Json(R"({"id": $, "unit": $})",
                                                      session.Column("Position").Get("id"), unit));
  };
  session.AddSimulated("HXL-MD");
  session.ParseFormulas();
  // The unit of the times goes into the labels of both derivatives, squared for the acceleration.
  session.SetTimes(0.05, 1, Json(R"({"units": "min"})"));
  EXPECT_EQ(units(), "m/min m/min²");
  EXPECT_THAT(changeUnit("cm"), HasSubstr("could not be changed"));  // the sensor has none
  EXPECT_EQ(session.Column("Position").Get("units").AsString(), "m");
  // A refused unit leaves everything as it was; an accepted one also reaches the columns that are
  // calculated from Position.
  EXPECT_EQ(changeUnit("ft"), "");
  EXPECT_EQ(units(), "ft/min ft/min²");

  // They go with the time column, and are made anew.
  SetMode("selected-events");
  session.Sync();
  ASSERT_THAT(session.ColumnNames(), Not(Contains("Velocity")));
  session.SetTimes(0.05, 2.5, Json(R"({"units": "ms"})"));
  EXPECT_EQ(units(), "ft/ms ft/ms²");
  // The new columns wait for their trees again, though the old ones had been answered.
  session.ParseFormulas();
  session.Collect();
  // At 0.05 s, row 40 is at 2 s, where the velocity is -1.565 m/s. Dividing by 0.3048 gives feet
  // and by 1000 gives milliseconds. The duration of 2.5 s makes sure that this row exists.
  EXPECT_NEAR(session.Values("Velocity").at(40), -1.565 / 0.3048 / 1000, 1e-5);
}

TEST_F(Collection, BuildsTheColumnsOfGatesOnceAndForTheSubMode) {
  const auto gate = session.AddSimulated("HXL-QPG");
  const auto enable = [&](int channel, bool on) {
    session.Call("enable-device-channel",
                 Json(R"({"deviceId": $, "channelId": $, "enable": $})", gate.id, channel, on));
    session.WaitFor(on ? "sensor-ready" : "sensor-removed");
    session.Sync();
  };
  session.Forget();
  enable(1, false);
  enable(4, true);
  const auto motion = session.ColumnNames();
  EXPECT_THAT(motion, IsSupersetOf({"Time", "Gate 1 State", "Velocity", "Acceleration"}));
  // Sends the current settings back unchanged, which must not build the columns a second time.
  session.Call("set-collection-params", pp::VarDictionary(Settings()));
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAreArray(motion));

  // A second gate makes the module choose the pulse sub-mode, which has a Pulse Time and no
  // Acceleration.
  enable(5, true);
  EXPECT_EQ(At(Settings(), "params.subMode").AsString(), "pulse");
  EXPECT_THAT(session.ColumnNames(), AllOf(Contains("Pulse Time"), Not(Contains("Acceleration"))));
  // Going by time leaves the states of the gates and drops what only the timing of gates
  // calculates.
  session.SetTimes(0.5, 1);
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAre("Time", "Gate 1 State", "Gate 2 State"));

  session.Reopen();
  for (int sensor = 0; sensor < 2; ++sensor) session.WaitFor("sensor-ready");
  for (const std::string subMode : {"pulse", "gate"}) {
    // The joined text is a temporary that lives until SetMode has returned, so its c_str can be
    // passed on.
    SetMode("photogate-timing", (R"({"subMode": ")" + subMode + R"(", "numEvents": 4,
                                     "params": {"gateSeparation": 1, "flagWidth": 1, "units": "m"}})")
                                    .c_str());
    session.Sync();
    const auto has = [](const char* name) { return Contains(StartsWith(name)); };
    const bool isPulse = subMode == "pulse";
    // Each sub-mode must show its own column and take away the other's, also in a document that
    // was reopened.
    EXPECT_THAT(session.ColumnNames(), has(isPulse ? "Pulse Time" : "Gate Time"));
    EXPECT_THAT(session.ColumnNames(), Not(has(isPulse ? "Gate Time" : "Pulse Time")));
  }
}

// The key is a piece of JSON that ends with the name of the measure. Other members that the
// sub-mode needs may stand before it, as for "motion".
struct GateMeasure {
  const char *subMode, *key, *column, *units;
};
constexpr GateMeasure kGateMeasures[] = {
    {"motion", R"("endAfterTrial": true, "objectId": "user_defined", "barWidth")", "Distance",
     "cm"},
    {"gate", R"("flagWidth")", "Velocity", "cm/s"},
    {"projectile", R"("type": "projectile-diameter", "value")", "Launch Speed", "cm/s"},
};

class GateMeasures : public Collection, public ::testing::WithParamInterface<GateMeasure> {
 protected:
  std::string Set(const GateMeasure& which, double measure) {
    // Puts the key between the unit and the last '$'. For "gate" this gives {"units": "cm",
    // "flagWidth": $}. The sub-mode's '$' comes first in the whole text, so the values follow in
    // that order.
    const std::string params = std::string(R"({"units": "cm", )") + which.key + ": $}";
    return session.ErrorOf("set-collection-params", Json(R"({"mode": "photogate-timing", "params":
                                    {"subMode": $, "numEvents": 8, "params": )" +
                                                             params + "}}",
                                                         which.subMode, measure));
  }
};

// All three results grow in proportion to the measure. So the test measures once with 0.2, then
// sets multiples of it and expects the earlier run's values multiplied by the same factor.
TEST_P(GateMeasures, ReachEarlierRunsWhenTheyChange) {
  const GateMeasure& tried = GetParam();
  const auto gate = session.AddSimulated("HXL-QPG");
  session.Forget();  // the sensor of channel 4 is yet to come
  for (const int channel : {1, 4})
    session.Call("enable-device-channel", Json(R"({"deviceId": $, "channelId": $, "enable": $})",
                                               gate.id, channel, channel == 4));
  session.WaitFor("sensor-ready");
  session.Sync();
  ASSERT_EQ(Set(tried, 0.2), "");
  session.ParseFormulas();
  session.Collect();
  const auto measured = session.Exported(tried.column);
  // Without one real value, the comparisons below would pass on empty cells alone.
  EXPECT_THAT(measured, Contains(Gt(0)));
  const auto units = [&] { return session.Column(tried.column).Get("units").AsString(); };
  EXPECT_EQ(units(), tried.units);
  const auto isMeasured = [&](double factor) {
    const auto anew = session.Exported(tried.column);
    // Lists of different lengths aren't equal, and a cell that was empty must still be empty.
    return std::ranges::equal(anew, measured, [&](double now, double then) {
      return std::isnan(then) ? std::isnan(now) : std::abs(now - then * factor) < 1e-9;
    });
  };
  // Doubled and then set back to the first measure. SetTimes leaves the gate mode in between, so
  // the change must also work on the way back into it.
  for (const double factor : {2, 1}) {
    session.SetTimes(0.5, 1);
    ASSERT_EQ(Set(tried, 0.2 * factor), "") << "who comes back from another mode";
    EXPECT_TRUE(Eventually([&] { return isMeasured(factor); })) << factor;
  }
  // Each file holds the measure of the round before: factor 1 is saved when 2 is tried, and 2 when
  // 3 is tried. That is why factor - 1 is expected after the import.
  for (const double factor : {2, 3}) {
    const std::string saved = session.Export();
    session.Close();
    session.Import(saved);
    session.Sync();
    session.ParseFormulas();
    const auto thermometer = session.AddSimulated("HXL-TMP");
    session.Sync();
    // Reopening, parsing and a further sensor may each lead to a new calculation, and none may
    // alter the result.
    EXPECT_TRUE(isMeasured(factor - 1)) << "nobody has asked for another measure";
    const pp::Var type = At(session.Heard("dw:session-started").back(), "params.params.type");
    // Only the projectile's settings have a type, and it must come back from the file.
    EXPECT_TRUE(type.is_undefined() || type.AsString() == "projectile-diameter");
    EXPECT_EQ(units(), tried.units);
    // Picks a sub-mode other than the tried one: the first, or the second if the first is being
    // tried. Comparing with a string_view compares the text and not the pointers.
    const bool isFirst = tried.subMode == std::string_view(kGateMeasures[0].subMode);
    EXPECT_NE(Set(kGateMeasures[isFirst ? 1 : 0], 1), "") << "that is another sub-mode";
    ASSERT_EQ(Set(tried, 0.2 * factor), "");
    EXPECT_TRUE(Eventually([&] { return isMeasured(factor); })) << factor;
    // The next round again begins with the gate alone.
    session.Call("remove-soft2-device", Json(R"({"deviceId": $})", thermometer.address));
  }
}
INSTANTIATE_TEST_SUITE_P(, GateMeasures, ::testing::ValuesIn(kGateMeasures),
                         [](const auto& test) { return std::string(test.param.subMode); });

// The choice of channels has to come from the file. Another experiment is opened and closed before
// the import, so nothing can be left over from the first.
TEST_F(Collection, ContinuesASavedExperimentWithItsChannels) {
  const auto device = session.AddSimulated("HXL-FOR");
  const auto enable = [&](int channel, bool on) {
    session.Forget();
    // This passes the device's address, where the other tests give its number; the request takes
    // either.
    session.Call("enable-device-channel", Json(R"({"deviceId": $, "channelId": $, "enable": $})",
                                               device.address, channel, on));
    session.WaitFor(on ? "sensor-ready" : "sensor-removed");
  };
  enable(2, true);
  enable(2, false);
  enable(2, true);
  enable(1, false);
  session.SetTimes(0.25, 1);
  session.Collect();
  const auto firstRun = session.Values("X-axis acceleration");
  const std::string saved = session.Export();
  session.Close();

  session.Open();
  session.Close();
  session.Forget();
  session.Import(saved);
  // Channel 1 was switched off, so the sensor that gets ready is that of channel 2.
  EXPECT_EQ(At(session.WaitFor("sensor-ready"), "name").AsString(), "X-axis acceleration");
  session.Call("create-new-dataset");
  session.Collect();
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "X-axis acceleration"));
  // The simulator repeats its readings, so the second run must match the first exactly.
  EXPECT_EQ(session.Values("X-axis acceleration"), firstRun);
}

TEST_F(Collection, GoesOnWithTheChannelsOfADeviceThatIsPluggedInAgain) {
  const auto device = session.AddSimulated("HXL-FOR");
  EnableChannel(device, 4);
  session.SetTimes(0.25, 1);
  session.Collect();
  Remove(device);
  // Waits for two sensors without enabling any: the channel chosen before must come back by
  // itself.
  session.AddSimulated("HXL-FOR", 2);
  // The document knows of one device, or it would ask for two when it is reopened.
  EXPECT_EQ(pp::VarArray(session.Call("get-hxl-device-sources")).GetLength(), 1u);
}

// Two devices of one kind differ only in their channel. The twin ends on channel 6 and the first
// stays on 5, so the reopened file must give one to each.
TEST_F(Collection, IsReopenedWithTheChannelsThatEachDeviceHad) {
  session.AddSimulated("HXL-MD");
  const auto twin = session.AddSimulated("HXL-MD");
  session.Forget();
  // Each pushes the one before aside.
  for (const int channel : {7, 6}) {
    session.Call("enable-device-channel",
                 Json(R"({"deviceId": $, "channelId": $, "enable": true})", twin.id, channel));
    session.WaitFor("sensor-ready");
    // One channel replaces the other, so both notifications belong to the same change and have to
    // be taken before the next.
    session.WaitFor("sensor-removed");
    session.Sync();
  }
  const auto columns = session.ColumnNames();
  session.Reopen();
  const auto nextChannel = [&] {
    session.WaitFor("sensor-ready");
    return At(session.WaitFor("sensor-online"), "channelId").AsInt();
  };
  // The extra parentheses keep the macro from splitting at the comma in the braces. The order in
  // which the devices come back doesn't matter.
  EXPECT_THAT((std::vector{nextChannel(), nextChannel()}), UnorderedElementsAre(5, 6));
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAreArray(columns));
}

TEST_F(Collection, TakesATwinIntoAReopenedFileWithChannelsOfItsOwn) {
  session.AddSimulated("HXL-FOR");
  const auto reopen = [&] {
    session.Reopen();
    session.WaitFor("sensor-ready");
  };
  reopen();
  const auto twin = session.AddSimulated("HXL-FOR");
  EnableChannel(twin, 2);
  session.Sync();
  const auto columns = session.ColumnNames();
  // The time, the sensor of the first device, and two of the twin.
  ASSERT_THAT(columns, SizeIs(4));
  reopen();
  // There are three sensors by now, and reopen has already waited for one.
  for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
  session.SetTimes(0.5, 1);
  session.Collect();
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAreArray(columns));
}

// Makes such a file by giving every source in the saved text the number of the first. Both devices
// then seem to be one with four sensors, which have to be shared out again without any change to
// the columns.
TEST_F(Collection, PartsTheChannelsOfTwinsThatAnOlderFileHasUnderOneSource) {
  for (int i = 0; i < 2; ++i) {
    const auto device = session.AddSimulated("HXL-FOR");
    EnableChannel(device, 3);
  }
  session.Sync();
  const auto columns = session.ColumnNames();
  const std::string saved = session.Export();
  const std::regex source("<MBLSensorSourceID>[0-9]+<");
  std::smatch first;
  ASSERT_TRUE(std::regex_search(saved, first, source));
  session.Close();
  session.Forget();
  // The match includes the tag around the number, so the whole match can stand in for every other.
  session.Import(std::regex_replace(saved, source, first.str()));
  for (int i = 0; i < 4; ++i) session.WaitFor("sensor-ready");
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAreArray(columns));
}

// The second thermometer keeps the name that it got beside the first, even when it is the only one
// in the file.
TEST_F(Collection, IsReopenedWithTheColumnOfTheTwinThatStayed) {
  const auto first = session.AddSimulated("HXL-TMP");
  session.AddSimulated("HXL-TMP");
  Remove(first);
  session.Reopen();
  session.WaitFor("sensor-ready");
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature 2"));
}

TEST_F(Collection, LendsTheSensorsToANewerExperiment) {
  const auto expectRun = [&] {
    session.SetTimes(0.5, 1);
    session.Collect();
    EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature"));
    EXPECT_THAT(session.Values("Temperature"), SizeIs(3));
  };
  const int first = session.GetExperimentId();
  session.AddSimulated("HXL-TMP");
  const int second = session.Open();
  // The newest experiment has the sensors, so the older one can't measure.
  EXPECT_EQ(session.ErrorOf("start-measurements", Json(R"({"experimentId": $})", first)),
            "-32000 Could not start collection.");

  session.Open();
  session.Call("start-measurements");
  // Closes an experiment that isn't the newest while the newest measures. The sensors must stay
  // with the one that has them, which the run after it shows.
  session.Call("experiment-closing", Json(R"({"experimentId": $})", second));
  expectRun();

  session.Forget();
  session.Close();
  // Close leaves the id of the closed experiment, so the test has to go back to the first one
  // itself. The "sensor-ready" after Forget shows that the sensors have returned to it.
  session.SetExperimentId(first);
  session.WaitFor("sensor-ready");
  expectRun();
}

TEST_F(Collection, HearsOfASensorThatWentWhileANewerExperimentHadIt) {
  const int first = session.GetExperimentId();
  const auto leaving = session.AddSimulated("HXL-FOR");
  session.AddSimulated("HXL-TMP");
  // The first sensor announced is that of the device added first, which is the one about to leave.
  const int id = At(session.Heard("sensor-added").front(), "uniqueId").AsInt();
  session.Open();
  Remove(leaving);
  session.Close();
  // The newer experiment was told of the removal too, and Remove has taken that notification. The
  // filter asks for the one that goes to the first experiment.
  session.WaitFor("sensor-removed", [&](const pp::Var& params) {
    return At(params, "experimentId").AsInt() == first && At(params, "uniqueId").AsInt() == id;
  });
}

TEST(RunOfTwoDevices, EndsCleanlyHoweverItIsBrokenOff) {
  const HurriedClock clock{5};
  // The remainders by 2 and by 3 choose whether a reading has come and how the run is broken off:
  // with devices removed and the experiment closed, with it closed only, or with neither. Six
  // rounds cover every pair.
  for (int round = 0; round < Repetitions(2, 200) * 3; ++round) {
    Session session;
    const auto first = session.AddSimulated("HXL-MD");
    const auto second = session.AddSimulated("HXL-FOR");
    session.ParseFormulas();
    session.SetTimes(0.01, 600);
    session.Call("start-measurements");
    if (round % 2 == 1) session.WaitForValues("Position", 1);

    std::vector<int> requests;
    if (round % 3 == 0)
      for (const auto& device : {first, second})
        requests.push_back(
            session.Send("remove-soft2-device", Json(R"({"deviceId": $})", device.address)));
    // 0 stands for no closing; it can't be a request's id, as they count from 1.
    const int closing = round % 3 == 2 ? 0 : session.Send("experiment-closing");
    for (const char* method : {"stop-measurements", "start-measurements", "keep-cancel"})
      requests.push_back(session.Send(method));
    if (closing) session.Sync();
    session.Shutdown();

    for (const int request : requests)
      ASSERT_THAT(session.CountAnswers(request), closing ? Matcher<int>(1) : Le(1));
    ASSERT_THAT(session.Heard("collection-ended"), SizeIs(Le(2u)));
    bool isClosed = false;
    for (const auto& [method, params] : session.History()) {
      const bool isAnswer = method == "answer";
      // Once the closing is answered, further answers may follow, but no notification.
      ASSERT_TRUE(isAnswer || !isClosed) << method;
      isClosed |= isAnswer && params.AsInt() == closing;
    }
    ASSERT_EQ(isClosed, closing != 0);
  }
}

// Whenever it is stopped, and whoever measures beside whom.
TEST(StoppedRun, EndsInWholeRows) {
  const HurriedClock clock{2};
  const unsigned seed = Seed();
  // Shows the seed when a check fails, so that the same run can be repeated.
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  Session session;
  session.AddSimulated("HXL-MD");
  session.AddSimulated("HXL-FOR");
  session.AddSimulated("HXL-TMP");
  for (int run = 0; run < Repetitions(5, 200); ++run) {
    SCOPED_TRACE(run);
    session.SetTimes(0.05, 600);
    session.Call("start-measurements");
    // Stops after 0 to 4.99 s in steps of 0.01 s, while rows come every 0.05 s, so the stop often
    // falls inside a row.
    Clock::Sleep(0.01 * static_cast<double>(random() % 500));
    session.Stop();
    // The colon and the parenthesis frame the full name, as in ":Time(s)", and the last such
    // heading belongs to the newest data set.
    const auto times = Filled(session.Exported(":Time("));
    for (const char* name : {":Position(", ":Force(", ":Temperature("})
      ASSERT_THAT(Filled(session.Exported(name)), SizeIs(times.size())) << name;
    session.Call("create-new-dataset");
  }
}

// Does things in any order, also during runs. What it was told must be what the document holds.
TEST(CarelessUser, SeesWhatIsSaved) {
  const HurriedClock clock{5};
  const unsigned seed = Seed();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  const auto oneOf = [&](std::vector<const char*> texts) { return texts[random() % texts.size()]; };

  for (int round = 0; round < Repetitions(3, 100); ++round) {
    Session session;
    std::vector<Session::SimulatedDevice> devices = {session.AddSimulated("HXL-TMP")};
    // Devices stay in the list after their removal, so this may pick one that is gone.
    const auto any = [&] { return devices[random() % devices.size()]; };
    // Actions that may rightly be refused at some moment go through ErrorOf, which ignores the
    // refusal here. Those sent with Call must succeed in every state, or they throw and end the
    // test.
    const std::function<void()> actions[] = {
        [&] { session.ErrorOf("start-measurements"); },
        [&] {
          session.ErrorOf("start-measurements");
          Clock::Sleep(0.5);
        },
        [&] { session.Call("stop-measurements"); },
        [&] { session.Call("create-new-dataset"); },
        [&] { session.ErrorOf("extend-collection-duration", Json(R"({"factor": 2})")); },
        [&] {
          session.SetTimes(0.05, 1, Json(R"({"units": $})", oneOf({"s", "ms"})));
        },
        [&] {
          const char* mode =
              oneOf({"events-with-entry", "drop-counting", "full-spectrum", "manual"});
          session.Call("set-collection-params",
                       Json(R"({"mode": $, "params": {"delta": 0.1}})", mode));
        },
        [&] {
          session.Call("sw:ignore-added-sensors",
                       Json(R"({"ignoreSensors": $})", random() % 4 == 0));
        },
        [&] {
          // Waits for no sensor, since an earlier action may have told the module to ignore new
          // ones.
          devices.push_back(session.AddSimulated(oneOf({"HXL-MD", "HXL-QPG", "HXL-DC"}), 0));
        },
        [&] { session.ErrorOf("remove-soft2-device", Json(R"({"deviceId": $})", any().address)); },
        [&] {
          session.Call("enable-device-channel",
                       Json(R"({"deviceId": $, "channelId": $, "enable": $})", any().id,
                            static_cast<int>(1 + random() % 6), random() % 2 == 0));
        },
        [&] {
          session.ErrorOf("retrieve-logged-data",
                          Json(R"({"deviceId": $, "runNumber": 0})", any().id));
        },
        [&] {
          // Another experiment borrows the sensors for a moment, perhaps during a run; then the
          // session goes on with its own.
          const int own = session.GetExperimentId();
          session.Open();
          session.Close();
          session.SetExperimentId(own);
        },
    };
    session.SetTimes(0.1, 0.3);
    session.Collect();
    // What the first data set holds now must be the same after all that follows, since the actions
    // go to later data sets.
    const auto firstRun = session.Exported("Set 1:Temperature");
    session.Call("create-new-dataset");
    for (int step = 0; step < 30; ++step) actions[random() % std::size(actions)]();

    // Without devices nothing changes any more.
    for (const auto& device : devices)
      session.ErrorOf("remove-soft2-device", Json(R"({"deviceId": $})", device.address));
    session.Sync();
    ASSERT_EQ(Filled(session.Exported("Set 1:Temperature")), Filled(firstRun));
    for (const std::string name : {"Time", "Temperature"}) {
      const auto saved = Filled(session.Exported(":" + name + "("));
      // Gives late notifications time to arrive. Its result isn't used, as the assertion after it
      // shows both tables if they still differ.
      Eventually([&] { return Filled(session.Values(name)) == saved; });
      ASSERT_EQ(Filled(session.Values(name)), saved) << name;
    }
    // However often sensors and modes have changed, these columns must have been taken up again
    // and not made a second time.
    ASSERT_THAT(session.ColumnNames(), Not(Contains(AnyOf("Time 2", "Event 2", "X 2"))));
  }
}

}  // namespace
}  // namespace qor
