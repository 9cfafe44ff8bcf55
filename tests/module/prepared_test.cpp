// What a teacher prepares without a run, and a student measures on another day.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <optional>
#include <ostream>
#include <string>
#include <tuple>
#include <vector>

#include "src/host/NaClJSON.h"
#include "tests/module/Session.h"
#include "tests/support/Eventually.h"
#include "tests/support/HurriedClock.h"

using namespace testing;

namespace qor {
namespace {

// One way of measuring, as a row of the table below. The teacher sets mode and params, a formula
// is built on column, and the student later changes key to value before measuring.
struct Preparation {
  const char* name;
  const char* device;
  // When this is empty, the device keeps the channel that it starts with.
  std::vector<int> channels;  // in place of its first one
  const char *mode, *params;
  const char* column;        // which the teacher's formula reads
  const char* key;           // the one thing that the student changes
  double value;              // its new value
  size_t rows = 3;           // to compare; those behind them may be the run's last
  bool isTriggered = false;  // by that column's sensor
};

// GoogleTest finds this by the argument's type and prints the name where it would otherwise dump
// the bytes of the struct.
void PrintTo(const Preparation& preparation, std::ostream* out) {
  *out << preparation.name;
}

// clang-format off
const Preparation kPreparations[] = {
    {"Motion", "HXL-QPG", {4}, "photogate-timing",
     R"({"subMode": "motion", "numEvents": 6, "params": {"barWidth": 0.1, "units": "cm",
         "endAfterTrial": true, "objectId": "user_defined"}})",
     "Distance", "barWidth", 0.2},
    {"Gate", "HXL-QPG", {4}, "photogate-timing",
     R"({"subMode": "gate", "numEvents": 6, "params": {"flagWidth": 0.1, "units": "m"}})",
     "Velocity", "numEvents", 8},
    {"Pulse", "HXL-QPG", {4, 5}, "photogate-timing",
     R"({"subMode": "pulse", "numEvents": 60, "params": {"gateSeparation": 0.3, "units": "m"}})",
     "Velocity", "gateSeparation", 0.4},
    {"Pendulum", "HXL-QPG", {4}, "photogate-timing",
     R"({"subMode": "pendulum", "numEvents": 6, "params": {}})",
     "Period", "numEvents", 8, 5},
    {"Projectile", "HXL-QPG", {4, 5}, "photogate-timing",
     R"({"subMode": "projectile", "numEvents": 60, "params": {"type": "projectile-diameter",
         "value": 0.1, "units": "m"}})",
     "Launch Speed", "value", 0.2},
    {"Times", "HXL-MD", {}, "time-based",
     R"({"delta": 0.2, "duration": 2, "continuous": false, "remoteLogging": false, "units": "ms",
         "triggering": {}})",
     "Position", "duration", 1},
    {"Trigger", "HXL-FOR", {3}, "time-based",
     R"({"delta": 0.2, "duration": 2, "continuous": false, "remoteLogging": false, "units": "s"})",
     "Y-axis acceleration", "duration", 1, 3, true},
    {"Entries", "HXL-TMP", {}, "events-with-entry", R"({"delta": 2, "average": true})",
     "Temperature", "delta", 3},
    {"Selection", "HXL-TMP", {}, "selected-events", R"({"delta": 2, "average": true})",
     "Temperature", "delta", 3},
    {"Drops", "HXL-DC", {}, "drop-counting", R"({"delta": 0.2})",
     "Volume", "delta", 0.3},
};
// clang-format on

// Where the sensor is until the first run.
enum class Sensor { kThere, kThereWithAnother, kLate, kBehindAnother, kBehindTheChange, kLoose };

// Measure() plays the whole story once, either with a save between teacher and student or without,
// and the test compares the two results. Sensor decides when the device is unplugged and comes
// back. Both stories end with a reopened file, so what is compared has been read back from a file
// each time.
class Prepared : public TestWithParam<std::tuple<Preparation, Sensor>> {
 protected:
  // Columns are known here by name and not by id, as ids may differ from one session to the next.
  struct Result {
    std::string settings;
    std::map<std::string, std::vector<double>> columns;  // by name and unit
    std::vector<std::string> shown;                      // by the graph, and by the meter
  };

  // The teacher's work and the student's, on one day or on two.
  Result Measure(bool isSaved) {
    const Sensor sensor = std::get<1>(GetParam());
    // A loose sensor counts as there at first, and is pulled out later, once the student has the
    // file open.
    const bool isThere = sensor == Sensor::kThere || sensor == Sensor::kLoose;
    const bool hasAnother = sensor == Sensor::kThereWithAnother;
    // This also ends the session of an earlier call, so that each story starts from nothing.
    session.emplace();
    Prepare();
    const auto meanwhile = [&] {
      if (!isThere) Unplug();
      session->Forget();
      // The other sensor is plugged in first, so that the wanted one is not the first that the
      // application finds.
      if (hasAnother) session->AddSimulated("HXL-CO2", 0);
      if (hasAnother) Plug();
    };
    // With a save, this happens while the file is closed; without one, under the eyes of the open
    // session.
    isSaved ? Reopen(meanwhile) : meanwhile();
    // In the unsaved case a sensor that stayed is not announced again, so waiting for it would
    // never end.
    if (hasAnother || (isThere && isSaved)) AwaitSensors(hasAnother);
    if (sensor == Sensor::kBehindAnother) session->AddSimulated("HXL-CO2");
    if (sensor == Sensor::kLoose) Unplug();
    // Here the setting is changed while no sensor is connected; in the other cases the sensor is
    // back before the change.
    if (sensor == Sensor::kBehindTheChange) ChangeOneThing();
    if (sensor != Sensor::kThere && !hasAnother) {
      session->Forget();
      Plug();
      AwaitSensors();
    }
    if (sensor != Sensor::kBehindTheChange) ChangeOneThing();
    Collect();
    // The last values may reach the client or the export a little later, so each column is given
    // time to agree before the file is closed.
    for (const std::string& name : session->ColumnNames())
      EXPECT_TRUE(Eventually([&] { return IsSavedAsTold(name); })) << name;
    Reopen();
    return Describe();
  }

 private:
  const Preparation& way = std::get<0>(GetParam());

  void Plug() { device = session->AddSimulated(way.device, 0); }
  void Unplug() {
    session->Call("remove-soft2-device", Json(R"({"deviceId": $})", device.address));
    session->Sync();
  }
  void AwaitSensors(size_t others = 0) {
    // Each enabled channel reports once, and a device without a list has one. Pulse with its
    // channels 4 and 5 and one other sensor makes three reports.
    for (size_t i = 0; i < std::max<size_t>(way.channels.size(), 1) + others; ++i)
      session->WaitFor("sensor-ready");
    session->Sync();
  }

  void Prepare() {
    Plug();
    session->WaitFor("sensor-ready");
    const auto enable = [&](int channel, bool on) {
      session->Call("enable-device-channel", Json(R"({"deviceId": $, "channelId": $, "enable": $})",
                                                  device.id, channel, on));
      session->WaitFor(on ? "sensor-ready" : "sensor-removed");
      session->Sync();
    };
    // The wanted channels are switched on before channel 1 goes off, so the device has a sensor at
    // every moment.
    for (const int channel : way.channels) enable(channel, true);
    if (!way.channels.empty()) enable(1, false);
    // The trigger needs the unique id of a sensor, which is known only at run time, so it is added
    // here and not in the table. It takes the sensor that was added last, and so must follow the
    // enabling of the channels.
    pp::VarDictionary params = Json(way.params);
    if (way.isTriggered)
      params.Set("triggering", Json(R"({"enabled": true, "prestore": 0, "sensor": $, "slope": 1,
                                        "threshold": 0.1})",
                                    At(session->Heard("sensor-added").back(), "uniqueId")));
    session->Call("set-collection-params", Json(R"({"mode": $, "params": $})", way.mode, params));
    // The formula comes last, because the column that it reads has to exist by now.
    AddFormula();
  }

  // With a graph and a meter.
  void AddFormula() {
    const auto input = session->Column(way.column);
    const int group = input.Get("groupId").AsInt();
    // The equation is sent as text and as a parsed tree, and both must name the same group: for
    // group 7 the text is abs("7"). Formulas refer to the group, whereas the graph and the meter
    // below take column ids.
    session->Call("create-user-calc-column",
                  Json(R"({"name": "Mine", "unit": "N/s", "calcEquation": "custom",
                           "precision": {"precision": 3, "useSciNotation": false, "useSigFigs": false},
                           "calcCustomEq": {"equStr": $, "parsed": {"expr": {"type": "FUNCTION",
                             "name": "abs", "args": [{"type": "STRING", "columnGroupId": $}]}}}})",
                       "abs(\"" + std::to_string(group) + "\")", group));
    const pp::Var mine = session->Column("Mine").Get("id");
    const int experiment = session->GetExperimentId();
    const pp::Var graph =
        At(session->Call("add-graph", Json(R"({"experimentId": $})", experiment)), "graphId");
    session->Call("add-graph-traces", Json(R"({"experimentId": $, "graphId": $, "traces": [
                           {"baseColumnId": $, "traceColumnId": $, "isRightAxisTrace": false}]})",
                                           experiment, graph, input.Get("id"), mine));
    session->Call("udm:add-meter", Json(R"({"columnId": $})", input.Get("id")));
  }

  void Reopen(const std::function<void()>& meanwhile = [] {}) {
    const std::string saved = session->Export();
    session->Close();
    // This runs when the old document is closed and the new one is not yet open, so neither sees
    // the devices change.
    meanwhile();
    session->Forget();
    session->Import(saved);
  }

  pp::VarDictionary Settings() {
    pp::Var latest;
    // Opening a file reports its settings by dw:session-started and later changes come as
    // settings-changed, so the last of either kind is what holds now.
    for (const auto& [method, params] : session->History())
      if (method == "settings-changed" || method == "dw:session-started") latest = params;
    return Json(R"({"mode": $, "params": $})", At(latest, "mode"), At(latest, "params"));
  }
  void ChangeOneThing() {
    const pp::VarDictionary settings = Settings();
    const auto change = [&](const pp::Var& params) {
      // A VarDictionary made from a Var refers to the same dictionary, not to a copy, so Set()
      // changes the settings that are sent below.
      pp::VarDictionary named(params);
      if (named.HasKey(way.key)) named.Set(way.key, way.value);
    };
    // The key may be on either level, and HasKey() keeps it from being added where it does not
    // belong: numEvents is in the outer params, barWidth in the inner ones.
    change(At(settings, "params"));
    change(At(settings, "params.params"));  // the measures of gates
    session->Call("set-collection-params", settings);
    EXPECT_EQ(At(Settings(), "mode").AsString(), way.mode);
  }

  void Collect() {
    session->ParseFormulas();
    const std::string mode = way.mode;
    // These runs end by themselves, after their duration or their events. Drop counting has to be
    // stopped by hand once enough rows are there, and the remaining two modes take readings that
    // are entered one by one.
    if (mode == "time-based" || mode == "photogate-timing") return session->Collect();
    if (mode == "drop-counting") {
      session->Call("start-measurements");
      session->WaitForValues(way.column, way.rows);
      return session->Stop();
    }
    for (const int reading : {7, 8, 9})
      session->Call("add-event-data", Json(R"({"id": $, "value": 1, "readings": [[$, $]]})",
                                           session->Column("Event").Get("id"),
                                           session->Column(way.column).Get("id"), reading));
  }

  bool IsSavedAsTold(const std::string& name) {
    auto told = session->Values(name), saved = session->Exported(":" + name);
    // Both lists are brought to the same length: rows beyond those to compare are cut off, and
    // missing ones become NAN, so a value that is on one side only counts as a difference.
    for (auto* values : {&told, &saved}) values->resize(way.rows, NAN);
    return std::ranges::equal(told, saved, [](double a, double b) {
      // NAN is not equal to itself, so two gaps have to be matched explicitly.
      return std::isnan(a) ? std::isnan(b) : std::abs(a - b) < 1e-9;
    });
  }

  Result Describe() {
    Result result;
    const pp::VarDictionary settings = Settings();
    if (way.isTriggered) {  // each time by another id
      pp::VarDictionary trigger(At(settings, "params.triggering"));
      // The id is replaced by whether there is one, so that the settings can be compared while a
      // lost trigger sensor still shows.
      trigger.Set("sensor", trigger.Get("sensor").AsInt() != 0);
    }
    result.settings = NaClJSON::ToJSON(settings);
    std::map<int, std::string> names;
    for (const std::string& name : session->ColumnNames()) {
      const pp::VarDictionary column = session->Column(name);
      names[column.Get("id").AsInt()] = name;
      // The additional sensor's column is no part of the comparison, but its name is noted first,
      // so that a graph or meter that wrongly shows it can be told.
      if (name.starts_with("CO")) continue;
      auto values = session->Exported(":" + name);
      values.resize(way.rows);
      // With the unit in the key, a column that changed its unit is missed by name when the
      // results are compared.
      result.columns[name + " " + column.Get("units").AsString()] = values;
    }
    const pp::Var trace = At(session->Heard("dw:data-graph-updated").back(), "traces.0");
    const pp::Var meter = At(session->Call("udm:get-all-meters"), "0");
    for (const pp::Var& id :
         {At(trace, "baseColumnId"), At(trace, "traceColumnId"), At(meter, "columnId")})
      result.shown.push_back(names[id.AsInt()]);
    return result;
  }

  // Declared before the session and so destroyed after it, the clock outlasts whatever in the
  // session waits by it.
  const HurriedClock clock{10};
  std::optional<Session> session;
  Session::SimulatedDevice device;
};

TEST_P(Prepared, IsMeasuredAsIfItHadNeverBeenSaved) {
  const char* column = std::get<0>(GetParam()).column;
  // The two stories run one after the other, and the second begins by ending the session of the
  // first.
  const Result saved = Measure(true), unsaved = Measure(false);
  EXPECT_THAT(saved.shown, ElementsAre(column, "Mine", column));
  EXPECT_EQ(saved.shown, unsaved.shown);
  EXPECT_EQ(saved.settings, unsaved.settings);
  // The formula takes an absolute value, so a real result is at least 0. Without this check, two
  // columns full of NAN would pass as equal.
  ASSERT_THAT(saved.columns, Contains(Pair("Mine N/s", Contains(Ge(0)))));
  // A difference in number stops the test here, before the columns are looked up by name.
  ASSERT_EQ(saved.columns.size(), unsaved.columns.size());
  for (const auto& [name, values] : saved.columns)
    EXPECT_THAT(values, Pointwise(NanSensitiveDoubleNear(1e-9), unsaved.columns.at(name))) << name;
}

std::string NameOf(const TestParamInfo<std::tuple<Preparation, Sensor>>& test) {
  // The order must be that of the enum, whose value is the index. Pulse with kLate is called
  // PulseLate.
  constexpr const char* kSensors[] = {"There",         "ThereWithAnother", "Late",
                                      "BehindAnother", "BehindTheChange",  "Loose"};
  return std::get<0>(test.param).name +
         std::string(kSensors[static_cast<int>(std::get<1>(test.param))]);
}
// Ten preparations with six places of the sensor give 60 tests, each of which measures twice.
INSTANTIATE_TEST_SUITE_P(, Prepared,
                         Combine(ValuesIn(kPreparations),
                                 Values(Sensor::kThere, Sensor::kThereWithAnother, Sensor::kLate,
                                        Sensor::kBehindAnother, Sensor::kBehindTheChange,
                                        Sensor::kLoose)),
                         NameOf);

}  // namespace
}  // namespace qor
