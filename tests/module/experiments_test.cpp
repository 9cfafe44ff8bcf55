// What becomes of a connected sensor while experiments are opened, imported and closed.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <random>
#include <string>
#include <vector>

#include "src/host/FeatureFlags.h"
#include "src/platform/Clock.h"
#include "tests/module/Session.h"
#include "tests/support/HurriedClock.h"
#include "tests/support/Repetitions.h"
#include "tests/support/Seed.h"

using namespace testing;

namespace qor {
namespace {

// Takes a simulated thermometer through several experiments that are open in one session, and
// checks who has the sensor and what becomes of its ids, units, times, columns and values. The
// newest experiment gets the sensors, and closing it hands them back to an older one, which
// "sensor-ready" announces. Calls go to the current experiment, so tests switch with
// SetExperimentId after a Close. They call Forget before it, or a wait could be met by an earlier
// notification. Tables and shared runs use sessions of their own, without this fixture.
class Experiments : public Test {
 protected:
  // The options are passed on so that a derived fixture can start the session with feature flags.
  explicit Experiments(const Session::Options& options = {}) : session(options) {}

  // Creates an experiment without starting it; it takes "experiment-starting" to do that. Tests
  // use the gap to start one late or to close it unstarted.
  int Create() { return At(session.Call("create-experiment"), "experimentId").AsInt(); }
  static pp::VarDictionary In(int id) { return Json(R"({"experimentId": $})", id); }

  // Makes a run in the current experiment and checks that it has the thermometer and no other
  // sensor: additional columns would fail the check of the names. The values that were streamed
  // must also be the ones that are exported.
  void ExpectRun() {
    session.SetTimes(0.5, 1);
    session.Collect();
    EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature"));
    // A reading every 0.5 for a duration of 1 comes at 0, 0.5 and 1, which makes three.
    EXPECT_THAT(session.Values("Temperature"), SizeIs(3));
    EXPECT_EQ(session.Exported("Temperature"), session.Values("Temperature"));
  }

  // The order of these members matters. The clock is in place before the session starts and
  // outlives it, because members are destroyed in reverse order, and the device can be added only
  // once the session exists.
  const HurriedClock clock{5};
  Session session;
  const Session::SimulatedDevice device = session.AddSimulated("HXL-TMP");
};

TEST_F(Experiments, ThatStartLateLeaveTheSensorsToTheNewest) {
  const int older = Create();
  session.SetExperimentId(older);
  session.Call("sw:ignore-added-sensors", R"({"ignoreSensors": false})");
  // Or the sensor would have the same id in both documents.
  for (const char* name : {"a", "b", "c"})
    session.Call("add-user-constant", Json(R"({"name": $, "value": 1})", name));
  session.Open();
  // The older one starts only now, when the newer one is open and has the sensor. Starting must
  // not take the sensor away, so the run below has to succeed in the newer one.
  session.Call("experiment-starting", In(older));
  session.Call("create-new-dataset");
  ExpectRun();

  session.Forget();
  session.Close();
  session.SetExperimentId(older);
  // With the newer one closed, the older one gets the sensor although it had started without it.
  session.WaitFor("sensor-ready");
  ExpectRun();
}

TEST_F(Experiments, KeepTheirSensorsWhenAnotherNeverComesAbout) {
  // An import that fails must not have taken the sensor from the open experiment on its way.
  EXPECT_EQ(session.ErrorOf("import", Json(R"({"path": "p", "format": "", "content": "hello"})")),
            "-32000 Document content invalid");
  // This one is closed without having been started, so it had no sensor to give back, and the open
  // experiment must still have its own.
  session.Call("experiment-closing", In(Create()));
  session.Sync();
  ExpectRun();
}

TEST_F(Experiments, ThatAreImportedTakeOverAConnectedSensor) {
  ExpectRun();
  const int first = session.GetExperimentId();
  const pp::Var column = session.Column("Temperature").Get("id");
  session.Call("change-column-unit", Json(R"({"id": $, "unit": "K"})", column));
  // The file is saved while the unit is K, and the open document then changes to °F. So the two
  // disagree, and the unit after the import shows which of them counts.
  const std::string saved = session.Export();
  session.Call("change-column-unit", Json(R"({"id": $, "unit": "°F"})", column));

  session.Import(saved);
  // The older experiment goes while the imported one has the sensor, which must stay where it is.
  session.Call("experiment-closing", In(first));
  session.Call("create-new-dataset");
  ExpectRun();
  // The simulated thermometer reads about 0 °C, which is 273.15 K. Had the °F of the closed
  // document stuck to the sensor, the values would be near 32.
  EXPECT_THAT(session.Values("Temperature"), Each(DoubleNear(273.15, 1)));
}

TEST_F(Experiments, ThatAreOpenedBesideAnotherHearOfItsSensors) {
  ExpectRun();
  const int first = session.GetExperimentId();
  const std::string saved = session.Export();
  // An imported copy and a new experiment are told about the sensor by different notifications, so
  // each opening is paired with the one to wait for.
  const struct {
    std::function<int()> open;
    const char* notification;
  } openings[] = {{[&] { return session.Import(saved); }, "sensor-property-change"},
                  {[&] { return session.Open(); }, "sensor-id-changed"}};
  for (const auto& [open, notification] : openings) {
    const int id = open();
    // Experiments share one stream of notifications, so the wait has to pick out the one that is
    // meant for the experiment just opened.
    const pp::Var sensor = session.WaitFor(notification, [&](const pp::Var& params) {
      return At(params, "experimentId").AsInt() == id;
    });
    EXPECT_NE(At(sensor, "oldId").AsInt(), At(sensor, "uniqueId").AsInt());
    // The first experiment has the sensor in °C, and the newer one must hear of it in that unit.
    EXPECT_EQ(At(sensor, "units").AsString(), "°C");
    const pp::Var sensorId = At(sensor, "uniqueId");
    // Names the experiment in the call itself, so the same request can go to either one without
    // switching the current experiment.
    const auto zeroIn = [&](int experiment) {
      return session.ErrorOf(
          "zero-sensor",
          Json(R"({"experimentId": $, "sensorId": $, "value": 1})", experiment, sensorId));
    };
    EXPECT_EQ(zeroIn(id), "");
    EXPECT_EQ(zeroIn(first), "-32000 Failed to zero sensor.");  // which knows it by the same id
  }
}

TEST_F(Experiments, ChangeTheUnitOfASensorWithItsValues) {
  ExpectRun();
  const double celsius = session.Values("Temperature").back();
  const pp::Var sensorId = At(session.Heard("sensor-ready").back(), "uniqueId");
  session.Call("sw:change-sensor-unit", Json(R"({"id": $, "unit": "K"})", sensorId));
  // Changing the unit of the sensor converts the values that were already collected: 0 °C becomes
  // 273.15 K.
  EXPECT_NEAR(session.Exported("Temperature").back(), celsius + 273.15, 0.01);

  const pp::Var group = session.Column("Temperature").Get("groupId");
  // Both units must lead to the original numbers, but in different ways. "°C" is a unit of the
  // sensor, so the values are converted back from K; "degrees" is not, so the numbers stay and
  // only the label changes.
  for (const char* unit : {"°C", "degrees"}) {  // the second is a label of the user's own
    session.Call("update-column-group",
                 Json(R"({"groupId": $, "properties": {"units": $}})", group, unit));
    EXPECT_EQ(session.Column("Temperature").Get("units").AsString(), unit);
    EXPECT_NEAR(session.Exported("Temperature").back(), celsius, 0.01);
  }
}

TEST_F(Experiments, ChangeTheUnitOfASensorThatIsNotThereWithItsValuesToo) {
  ExpectRun();
  const double celsius = session.Values("Temperature").back();
  const std::string saved = session.Export();
  session.Close();
  // The device is gone before the file is imported, so no connected sensor can help with the
  // conversion.
  session.Call("remove-soft2-device", Json(R"({"deviceId": $})", device.address));
  session.Import(saved);
  // Changes the unit and returns the last value of the column. It looks the column up again by
  // name, and the export is read under a heading that carries the new unit, such as
  // "Temperature(K)".
  const auto change = [&](const char* unit) {
    session.Call("change-column-unit",
                 Json(R"({"id": $, "unit": $})", session.Column("Temperature").Get("id"), unit));
    return session.Exported("Temperature(" + std::string(unit) + ")").back();
  };
  EXPECT_NEAR(change("K"), celsius + 273.15, 0.01);
  // The group's properties are the other way to change a unit, and they must convert just as the
  // column's method does.
  session.Call("update-column-group", Json(R"({"groupId": $, "properties": {"units": "°C"}})",
                                           session.Column("Temperature").Get("groupId")));
  EXPECT_NEAR(session.Exported("Temperature(°C)").back(), celsius, 0.01);
  // Goes back to K first, so that the label "warm" is put on kelvins. If it triggered a
  // conversion, the value would move away from celsius + 273.15.
  change("K");
  EXPECT_NEAR(change("warm"), celsius + 273.15, 0.01);  // no unit of the sensor: only a label
}

TEST_F(Experiments, CannotChangeTheUnitOfASensorThatTheyHaveLent) {
  ExpectRun();
  const std::vector<double> celsius = session.Values("Temperature");
  const int first = session.GetExperimentId();
  const pp::Var column = session.Column("Temperature").Get("id");
  // Names the first experiment, because the request is sent while another one is current. It is
  // used again at a time when it must succeed.
  const auto toKelvin = Json(R"({"experimentId": $, "id": $, "unit": "K"})", first, column);
  session.Open();
  // The sensor is now with the newer experiment, and changing its unit from here would change the
  // readings of that one's runs.
  EXPECT_THAT(session.ErrorOf("change-column-unit", toKelvin), HasSubstr("could not be changed"));
  ExpectRun();
  // The simulated sensor repeats its readings from run to run, so equal values show that the
  // sensor is still in °C after the refused change.
  EXPECT_EQ(session.Values("Temperature"), celsius);

  // What the newer one does to the sensor doesn't come back with it.
  session.Call("change-column-unit",
               Json(R"({"id": $, "unit": "K"})", session.Column("Temperature").Get("id")));
  session.Forget();
  session.Close();
  session.SetExperimentId(first);
  session.WaitFor("sensor-ready");
  // The first experiment already has a run, so the next one gets a data set of its own.
  session.Call("create-new-dataset");
  ExpectRun();
  // The newer experiment had switched the sensor to K. Values equal to the first run show that it
  // came back in the unit of this one.
  EXPECT_EQ(session.Values("Temperature"), celsius);
  // The request that was refused while the sensor was lent goes through now that it is back.
  session.Call("change-column-unit", toKelvin);
  EXPECT_NEAR(session.Exported("Temperature").back(), celsius.back() + 273.15, 0.01);

  // Nor does the sensor itself when it goes while it is lent.
  session.Open();
  session.Call("remove-soft2-device", Json(R"({"deviceId": $})", device.address));
  session.WaitFor("sensor-removed");
  session.SetExperimentId(first);
  // The sensor was removed while it was with the newer experiment, so it can't come back. The
  // column must not count as lent for good: the change has to be accepted and turn the kelvins
  // back into °C.
  session.Call("change-column-unit", Json(R"({"id": $, "unit": "°C"})", column));
  EXPECT_NEAR(session.Exported("Temperature").back(), celsius.back(), 0.01);
}

TEST_F(Experiments, FindTheColumnOfALoggedRunAgainAfterAnotherWasOpen) {
  const int first = session.GetExperimentId();
  session.SetTimes(0.5, 60, Json(R"({"remoteLogging": true})"));
  // The device is prepared with the settings the module itself has announced, so that both agree
  // on the run.
  session.Call("prepare-remote-logging",
               Json(R"({"deviceId": $, "config": $})", device.id,
                    At(session.Heard("settings-changed").back(), "params")));
  session.Call("start-measurements");
  // Opening and closing another experiment in the middle of the run takes the sensor away and
  // brings it back. The run must still find its column afterwards.
  session.Open();
  session.Close();
  session.SetExperimentId(first);
  // Gives the device time to log something, as at least two values are expected from it below.
  Clock::Sleep(1);
  session.Call("stop-measurements");
  session.Call("retrieve-logged-data", Json(R"({"deviceId": $, "runNumber": 0})", device.id));
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature"));
  // The values arrive some time after the call, hence the wait. None may be NaN, which is what a
  // row without a reading would show.
  EXPECT_THAT(session.WaitForValues("Temperature", 2), Each(Not(IsNan())));
}

TEST_F(Experiments, CannotTouchWhatADeviceLogsForANewerOne) {
  const int older = session.GetExperimentId();
  const int newer = session.Open();
  session.SetTimes(0.5, 1, Json(R"({"remoteLogging": true})"));
  const pp::Var config = At(session.Heard("settings-changed").back(), "params");
  session.Call("prepare-remote-logging",
               Json(R"({"deviceId": $, "config": $})", device.id, config));
  session.Call("start-measurements");
  // The older experiment is made current while the device logs for the newer one. Detaching would
  // end that run's logging and deleting would lose its data, so both have to fail.
  session.SetExperimentId(older);
  EXPECT_EQ(session.ErrorOf("detach-remote-devices"), "-32000 Failed to detach remote devices.");
  EXPECT_EQ(session.ErrorOf("delete-logged-data", Json(R"({"deviceId": $})", device.id)),
            "-32000 Failed to delete remote data.");
  // The run belongs to the newer experiment and has to be stopped there.
  session.SetExperimentId(newer);
  session.Stop();
}

// An older one gets the sensors back with the settings and columns that the user has given it.
TEST_F(Experiments, KeepTheirTimesAndColumnsWhileANewerOneIsOpen) {
  session.AddSimulated("HXL-FOR");
  // The user has removed the Force column, though its sensor is still connected. The run at the
  // end accepts only Time and Temperature, so it fails if the column returns with the sensors.
  session.Call("remove-column-group",
               Json(R"({"groupId": $})", session.Column("Force").Get("groupId")));
  session.SetTimes(0.5, 1);
  const int own = session.GetExperimentId();
  session.Open();
  session.Close();
  session.SetExperimentId(own);
  ExpectRun();
}

TEST_F(Experiments, ThatBeginEmptyMeasureWithTheSensorsThatWereThereBefore) {
  session.Open(Json(R"({"empty": true})"));
  session.AddSimulated("HXL-GP");
  session.SetTimes(0.5, 1);
  session.Collect();
  // The thermometer was connected before this experiment opened and the pressure sensor after it;
  // both must take part. The order of the columns is left open.
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAre("Time", "Pressure", "Temperature"));
}

// For a client that has one list of sensors: their ids are the same in a file and its copy.
TEST_F(Experiments, TellNothingLaterThatTheSensorsOfAnotherAreGone) {
  const int older = session.GetExperimentId();
  const std::string saved = session.Export();
  // The copy has the same sensor ids as the original, so a removal announced for one would strike
  // the other's sensor from a common list.
  session.Import(saved);
  session.Forget();
  session.Close();
  session.SetExperimentId(older);
  session.WaitFor("sensor-ready");
  const auto history = session.History();
  // Searches from the end for the last word on a sensor. It must be "sensor-added": if the removal
  // for the closed copy came after the addition for the older one, such a client would be left
  // without the sensor.
  const auto last = std::ranges::find_if(history.rbegin(), history.rend(), [](const auto& each) {
    return each.method == "sensor-added" || each.method == "sensor-removed";
  });
  EXPECT_EQ(last->method, "sensor-added");

  const int newer = session.Import(saved);
  session.SetExperimentId(older);
  const size_t before = session.Heard("sensor-removed").size();
  // Now the older one is closed, which does not have the sensor at this point. It must not
  // announce a removal, because the newer one uses the sensor under the same id.
  session.Close();
  EXPECT_THAT(session.Heard("sensor-removed"), SizeIs(before));
  session.SetExperimentId(newer);
  ExpectRun();
}

TEST_F(Experiments, KeepTheirTimesWhileANewerOneUsesOtherChannels) {
  const auto force = session.AddSimulated("HXL-FOR");
  // Forgets first, so that the wait is met by this change of the channel and not by an earlier
  // one.
  const auto enable = [&](int channel, bool on) {
    session.Forget();
    session.Call("enable-device-channel",
                 Json(R"({"deviceId": $, "channelId": $, "enable": $})", force.id, channel, on));
    session.WaitFor(on ? "sensor-ready" : "sensor-removed");
    session.Sync();
  };
  enable(2, true);
  enable(1, false);
  // This file is saved with channel 2 on and channel 1 off. The experiment below ends up the other
  // way round, so opening the file makes the device switch its channels.
  const std::string other = session.Export();
  session.Close();
  session.Forget();
  const int own = session.Open();
  // One wait for the thermometer and one for the force sensor.
  for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
  enable(1, true);
  enable(2, false);
  session.SetTimes(0.25, 1);

  session.Import(other);
  session.Forget();
  session.Close();
  session.SetExperimentId(own);
  // The thermometer comes back as well and may be ready first, so the wait has to ask for the
  // force sensor by name.
  const auto isForce = [](const pp::Var& sensor) {
    return At(sensor, "name").AsString() == "Force";
  };
  const pp::Var id = At(session.WaitFor("sensor-ready", isForce), "uniqueId");
  session.Collect();
  // A reading every 0.25 for a duration of 1 makes five, at 0, 0.25, 0.5, 0.75 and 1. Another
  // count would mean that the times were lost while the other channel was in use.
  EXPECT_THAT(session.Values("Force"), SizeIs(5));
  // The other channel's sensor may have had the same id in the newer one.
  const auto history = session.History();
  // The last word on this id in this experiment must be that the sensor was added. A later
  // removal, meant for the other channel's sensor, would take the wrong one from a client's list.
  const auto last = std::ranges::find_if(history.rbegin(), history.rend(), [&](const auto& each) {
    return (each.method == "sensor-added" || each.method == "sensor-removed") &&
           At(each.params, "experimentId").AsInt() == own &&
           At(each.params, "uniqueId").AsInt() == id.AsInt();
  });
  EXPECT_EQ(last->method, "sensor-added");
}

TEST_F(Experiments, KeepTheirChannelsWhileAFileWithoutTheDeviceIsOpen) {
  // Saved before the gates are added, so this file knows nothing of that device or its channels.
  const std::string other = session.Export();
  const auto gates = session.AddSimulated("HXL-QPG");
  for (const auto& [channel, on] : {std::pair(4, true), std::pair(1, false)}) {
    session.Forget();
    session.Call("enable-device-channel",
                 Json(R"({"deviceId": $, "channelId": $, "enable": $})", gates.id, channel, on));
    session.WaitFor(on ? "sensor-ready" : "sensor-removed");
    session.Sync();
  }
  const int own = session.GetExperimentId();
  session.Import(other);
  session.Forget();
  session.Close();
  session.SetExperimentId(own);
  // The thermometer gets ready here too, so the wait names both the experiment and the sensor. It
  // ends only if the gate's channel has been switched on again for this experiment.
  session.WaitFor("sensor-ready", [own](const pp::Var& sensor) {
    return At(sensor, "experimentId").AsInt() == own &&
           At(sensor, "name").AsString() == "Gate 1 State";
  });
}

TEST_F(Experiments, ThatIgnoreSensorsHearOfThemWhenTheyAskForThem) {
  const int own = session.Open();
  session.Call("sw:ignore-added-sensors", R"({"ignoreSensors": true})");
  session.Open();
  // The sensor arrives while another experiment is the newest, and that one is closed again. So
  // the experiment that ignores sensors is handed one that it has not seen before.
  session.AddSimulated("HXL-FOR");
  session.Close();
  session.SetExperimentId(own);
  // Notifications that are under way have to arrive first, or their absence below would prove
  // nothing.
  session.Sync();
  const auto isHere = [own](const pp::Var& params) {
    return At(params, "experimentId").AsInt() == own && At(params, "name").AsString() == "Force";
  };
  EXPECT_THAT(session.Heard("sensor-added"), Not(Contains(Truly(isHere))));
  // Asking for the sensors must make up for what was held back: the sensor is announced now,
  // though it was connected long before.
  session.Call("sw:ignore-added-sensors", R"({"ignoreSensors": false})");
  session.WaitFor("sensor-ready", isHere);
  EXPECT_THAT(session.Heard("sensor-added"), Contains(Truly(isHere)));
}

TEST_F(Experiments, KeepARunInTheDataSetInWhichItBegan) {
  session.Open(Json(R"({"sessionType": "DataRelay"})"));
  // A session of this type does not take sensors unless it is told to.
  session.Call("sw:ignore-added-sensors", R"({"ignoreSensors": false})");
  ExpectRun();
  const auto whole = session.Values("Temperature");
  const auto dataSet = [&] { return session.Column("Temperature").Get("dataSetId"); };
  const pp::Var first = dataSet();
  // Starts a run in a new data set and lets act interfere while it is going on. Afterwards Set 1,
  // which holds the run made before, must be unchanged, so nothing may have spilled into it.
  const auto runWhile = [&](const std::function<void()>& act) {
    session.Call("create-new-dataset");
    session.Call("start-measurements");
    act();
    session.Call("start-measurements");  // does nothing
    session.WaitFor("complete-collection");
    session.Stop();
    EXPECT_EQ(session.Exported("Set 1:Temperature"), whole);
  };
  // Another computer shares a run, which has no columns yet.
  runWhile([&] { session.Call("create-new-dataset", R"({"foreignId": 7})"); });
  // The run's own set is number 2 and the shared one took number 3, so the whole run must be in
  // Set 2.
  EXPECT_EQ(session.Exported("Set 2:Temperature"), whole);

  const auto choose = [&](const pp::Var& id) {
    session.Call("dw:set-latest-dataset", Json(R"({"dataSetId": $})", id));
  };
  // Set 1 is the latest one both before the run's set is made and again in the middle of the run.
  // The readings must still go to Set 4, where the run began.
  choose(first);
  runWhile([&] { choose(first); });
  EXPECT_EQ(session.Exported("Set 4:Temperature"), whole);

  // One that is made for the run takes the rest of it.
  runWhile([&] { session.Call("create-new-dataset"); });
  std::vector<double> parts;
  for (const char* part : {"Set 5:Temperature", "Set 6:Temperature"})
    std::ranges::copy_if(session.Exported(part), std::back_inserter(parts),
                         [](double value) { return !std::isnan(value); });
  EXPECT_EQ(parts, whole);

  runWhile([&] {
    const pp::Var own = dataSet();
    // Set 1 is made the latest before the set of the run is removed, so the remaining readings
    // would have somewhere to go. The check in runWhile shows that they don't end up there.
    choose(first);
    session.Call("remove-dataset", Json(R"({"datasetId": $})", own));
  });
}

// What a user does in several open ones, in any order and also during runs. The newest has the
// devices; each keeps its runs, and its zero of the sensor.
TEST_F(Experiments, KeepWhatTheyHaveWhateverIsDoneInOthers) {
  // What an experiment is expected to hold. runs[i] belongs to dataSets[i] and is exported as "Set
  // i+1". In the list of opened ones the last is the newest, which has the devices.
  struct Opened {
    int id;
    int sensorId;
    double zero;
    std::vector<int> dataSets;
    std::vector<std::vector<double>> runs;  // one in each of them
  };
  const unsigned seed = Seed();
  // Puts the seed into the message of a failure, so that the same sequence can be run again.
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  // Gives a number from 0 to limit - 1. The limit must not be 0, as it is a divisor.
  const auto below = [&](size_t limit) { return random() % limit; };

  ExpectRun();
  // The simulated sensor repeats these readings in later runs, so they are the reference from
  // which the expected values are worked out.
  const std::vector<double> temperatures = session.Values("Temperature");
  std::vector<Opened> opened = {{session.GetExperimentId(),
                                 At(session.Heard("sensor-ready").back(), "uniqueId").AsInt(),
                                 0,
                                 {session.Column("Temperature").Get("dataSetId").AsInt()},
                                 {temperatures}}};

  // Acts in a random experiment other than the newest and then makes the newest current again.
  // With one open there is no older one, and nothing happens.
  const auto inOlder = [&](const std::function<void(const Opened&)>& act) {
    if (opened.size() == 1) return;
    const Opened& older = opened[below(opened.size() - 1)];
    session.SetExperimentId(older.id);
    act(older);
    session.SetExperimentId(opened.back().id);
  };
  const auto zero = [&](const Opened& experiment, int value) {
    return session.ErrorOf("zero-sensor",
                           Json(R"({"sensorId": $, "value": $})", experiment.sensorId, value));
  };
  // These may strike between the steps and during a run. Apart from closing an older experiment
  // they must change nothing that is expected: an older one can't start a run, zero the sensor or
  // prepare logging, and stopping or setting times there must not touch the newest one's run.
  const std::function<void()> meddling[] = {
      [&] {
        inOlder([&](const Opened&) {
          ASSERT_EQ(session.ErrorOf("start-measurements"), "-32000 Could not start collection.");
        });
      },
      [&] { inOlder([&](const Opened&) { session.Call("stop-measurements"); }); },
      [&] { inOlder([&](const Opened&) { session.SetTimes(0.1, 100); }); },
      [&] {
        inOlder([&](const Opened& older) {
          ASSERT_EQ(zero(older, 100), "-32000 Failed to zero sensor.");
        });
      },
      [&] {
        inOlder([&](const Opened&) {
          const auto config = At(session.Heard("settings-changed").back(), "params");
          ASSERT_EQ(session.ErrorOf("prepare-remote-logging",
                                    Json(R"({"deviceId": $, "config": $})", device.id, config)),
                    "-32000 Failed to prepare remote logging.");
        });
      },
      [&] {
        inOlder([&](const Opened& older) {
          // The id is copied because erase_if moves elements within the vector, and older refers
          // to one of them.
          const int id = older.id;
          session.Close();
          std::erase_if(opened, [&](const Opened& each) { return each.id == id; });
        });
      },
      [&] {
        const auto& dataSets = opened.back().dataSets;
        // During a run this may pick a set other than the one being filled, and the readings must
        // not follow.
        session.Call("dw:set-latest-dataset",
                     Json(R"({"dataSetId": $})", dataSets[below(dataSets.size())]));
      },
  };
  const auto meddle = [&] { meddling[below(std::size(meddling))](); };

  const std::function<void()> steps[] = {
      [&] {
        if (opened.size() == 3) return;
        // The copy carries the zero along in both cases, since the sensor brings it into the next
        // experiment. An imported copy keeps the sets and runs as well.
        Opened next = opened.back();
        if (below(2) == 0) {
          next.id = session.Import(session.Export());
        } else {
          next.id = session.Open();
          next.dataSets = {session.Column("Temperature").Get("dataSetId").AsInt()};
          // A new experiment has one data set that is still empty. An empty run stands for it, so
          // that later runs keep their numbers.
          next.runs = {{}};
        }
        // The sensor may get another id in the experiment just opened; the last change announced
        // for it counts. Without one, the id copied from the previous experiment holds.
        for (const pp::Var& change : session.Heard("sensor-id-changed"))
          if (At(change, "experimentId").AsInt() == next.id)
            next.sensorId = At(change, "uniqueId").AsInt();
        opened.push_back(next);
      },
      [&] {
        if (opened.size() == 1) return;
        session.Forget();
        session.Close();
        opened.pop_back();
        session.SetExperimentId(opened.back().id);
        // The sensor must come back under the id that this experiment knew it by, not the one it
        // had in the closed experiment.
        ASSERT_EQ(At(session.WaitFor("sensor-ready"), "uniqueId").AsInt(), opened.back().sensorId);
      },
      [&] {
        const int value = 1 + static_cast<int>(below(5));
        ASSERT_EQ(zero(opened.back(), value), "");
        // Zeroing is relative to what the sensor shows now, so the offsets add up: after 3 and
        // then 2, a reading of 20 is expected as 15.
        opened.back().zero += value;
      },
      [&] {
        // The times have to be set for this run, because meddling may have left 0.1 and 100 in an
        // experiment that has since become the newest.
        session.SetTimes(0.5, 1);
        const int id = At(session.Call("create-new-dataset"), "datasetId").AsInt();
        session.Call("start-measurements");
        // Recorded before the meddling starts, so that it can also choose the set of the current
        // run.
        opened.back().dataSets.push_back(id);
        // Meddles from zero to seven times while the run is going on.
        for (size_t i = below(8); i > 0; --i) meddle();
        session.WaitFor("complete-collection");
        session.Stop();
        opened.back().runs.push_back(temperatures);
        for (double& value : opened.back().runs.back()) value -= opened.back().zero;
      },
  };
  // A failed ASSERT leaves just the lambda it stands in, so the loop has to look for fatal
  // failures itself.
  for (int step = 0; step < Repetitions(30, 1000) && !HasFatalFailure(); ++step) {
    SCOPED_TRACE(step);
    steps[below(std::size(steps))]();
    meddle();
    // Looks at all the open ones after a step, since the damage may show in an experiment other
    // than the one that was acted on.
    for (const Opened& each : opened) {
      session.SetExperimentId(each.id);
      for (size_t i = 0; i < each.runs.size(); ++i) {
        auto values = session.Exported("Set " + std::to_string(i + 1) + ":Temperature");
        std::erase_if(values, [](double value) { return std::isnan(value); });
        // The expected values had the sum of the zeros taken off at once, which may round a little
        // differently from the module's arithmetic.
        ASSERT_THAT(values, Pointwise(DoubleNear(1e-9), each.runs[i])) << each.id << ", " << i;
      }
    }
  }
}

TEST_F(Experiments, OfTypedDataTakeAnAttachedSensorOnceTheyAreReopened) {
  session.Import("a,b\n1,2\n", "csv");
  EXPECT_THAT(session.ColumnNames(), ElementsAre("a", "b"));
  // The CSV itself brings no sensor column. Saving the document and opening it again is what lets
  // it take the attached sensor.
  session.Import(session.Export());
  EXPECT_EQ(At(session.Heard("dw:session-started").back(), "sessionType").AsString(),
            "ManualEntry");
  // It is still a session of typed data, but with a mode in which it can collect.
  EXPECT_EQ(At(session.Heard("dw:session-started").back(), "mode").AsString(), "time-based");
  session.SetTimes(0.5, 1);
  session.Collect();
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAre("a", "b", "Time", "Temperature"));
  EXPECT_THAT(session.Values("Temperature"), SizeIs(3));
  EXPECT_EQ(session.Exported("Temperature"), session.Values("Temperature"));
}

// A new one, or a CSV, forgets what it was told before its start.
TEST(Tables, TakeTheSensorsThatTheyAreAskedToTake) {
  const HurriedClock clock{5};
  struct Table {
    const char* sessionType;
    const char* format;
  };
  for (const auto& [type, format] :
       {Table{"ManualEntry", "xmbl"}, Table{"DataRelay", "xmbl"}, Table{"ManualEntry", "csv"}}) {
    SCOPED_TRACE(std::string(type) + " " + format);
    Session session;
    // The session has opened an experiment of its own, which is closed to make room for one of the
    // wanted type.
    session.Close();
    session.Open(Json(R"({"sessionType": $})", type));
    session.Call("update-column-values",
                 Json(R"({"id": $, "values": [[0, 4]]})", session.Column("Y").Get("id")));
    const auto expectNoSensor = [&] {
      session.Sync();
      EXPECT_EQ(session.ErrorOf("start-measurements"), "-32000 Could not start collection.");
      EXPECT_THAT(session.Heard("sensor-added"), IsEmpty());
    };
    session.AddSimulated("HXL-TMP", 0);
    // Waits until the sensors of the device have been listed. Before that, a check that none was
    // added would pass too early.
    session.WaitFor("device-sensor-enum-completed");
    expectNoSensor();
    const std::string saved = session.Export(format);
    session.Close();
    session.Forget();
    session.Import(saved, format);
    // The comparison needs a std::string, as two char pointers would be compared by address. A CSV
    // leaves the table without a sensor after the import, so here it has to be asked for; the
    // other format takes it by being reopened.
    if (format == std::string("csv")) {
      expectNoSensor();
      session.Call("sw:ignore-added-sensors", R"({"ignoreSensors": false})");
    }
    session.WaitFor("sensor-ready");
    EXPECT_EQ(At(session.Heard("settings-changed").back(), "mode").AsString(), "time-based");
    session.SetTimes(0.5, 1);
    session.Collect();
    EXPECT_THAT(session.Values("Temperature"), SizeIs(3));
    EXPECT_EQ(session.Exported("Temperature"), session.Values("Temperature"));

    session.Import(session.Export());
    // The duration of 1 set above must have been saved in the document and be announced when the
    // copy starts.
    EXPECT_EQ(At(session.Heard("dw:session-started").back(), "params.duration").AsDouble(), 1);
  }
}

TEST(Tables, KeepTheInputsOfNamedEquationsThroughReopening) {
  Session session;
  const auto groupOf = [&](const std::string& name) {
    return session.Column(name).Get("groupId").AsInt();
  };
  // Makes a typed column if the equation is empty and a calculated one otherwise, whose entries
  // are merged into the common parameters.
  const auto create = [&](const char* name, const pp::VarDictionary& equation) {
    pp::VarDictionary params = Json(R"({"name": $, "unit": "", "automaticPrecision": true,
      "precision": {"precision": 3, "useSciNotation": false, "useSigFigs": true}})",
                                    name);
    for (const auto& [key, value] : equation.Entries()) params.Set(key, value);
    session.Call(
        equation.Entries().empty() ? "create-user-manual-column" : "create-user-calc-column",
        params);
    session.ParseFormulas();
  };
  const auto equation = [&](const char* name, const char* x, const char* y) {
    return Json(R"({"calcEquation": $, "calcDependentGroups": [$, $],
                    "calcCoefficients": [1, 0.4, 0.6, 0, 1]})",
                name, groupOf(x), groupOf(y));
  };
  const auto reopen = [&] {
    const std::string document = session.Export();
    session.Close();
    session.Import(document);
    session.ParseFormulas();
  };
  const auto expectInputs = [&](const char* column, const char* x, const char* y) {
    // Group ids are looked up by name again, so the check doesn't rely on ids from before the
    // reopening.
    const int id = groupOf(column);
    const pp::Var group =
        session.WaitFor("dw:data-group-properties-changed",
                        [id](const pp::Var& each) { return At(each, "id").AsInt() == id; });
    EXPECT_EQ(At(group, "calcDependentGroups.0").AsInt(), groupOf(x));
    EXPECT_EQ(At(group, "calcDependentGroups.1").AsInt(), groupOf(y));
  };

  create("Z", {});
  create("Rate", equation("beatsPerMinute", "X", "Y"));
  create("Radius", equation("polarRadius", "X", "Y"));
  // The second round saves a document that was itself reopened, so inputs that survive a single
  // passage are not enough.
  for (int i = 0; i < 2; ++i) {
    session.Forget();
    reopen();
    expectInputs("Rate", "X", "Y");
  }

  session.Call("update-column-group", Json(R"({"groupId": $, "properties": $})", groupOf("Radius"),
                                           equation("polarRadius", "Z", "Z")));
  session.ParseFormulas();
  // This column uses the same equation as Radius but with the inputs X and Y. After reopening,
  // Radius must still have Z for both and not take over those of its namesake.
  create("Another", equation("polarRadius", "X", "Y"));
  session.Forget();
  reopen();
  expectInputs("Radius", "Z", "Z");
}

class SharedRuns : public Test {
 protected:
  // What a client does with a run that another computer shares.
  void Share(int setId, const std::vector<double>& forces) {
    session.Call("create-new-dataset", Json(R"({"foreignId": $})", setId));
    int groupId = 901;
    for (const auto& [name, values] :
         {std::pair("Time", std::vector<double>{0, 1}), {"Force", forces}}) {
      session.Call("create-new-column",
                   Json(R"({"foreignSetId": $, "foreignGroupId": $, "foreignId": $, "name": $,
                            "units": "u", "editable": false})",
                        setId, groupId, setId * 10 + groupId, name));
      ++groupId;
      const pp::VarDictionary column = session.Column(name);
      session.Call("dw:stream-to-columns",
                   Json(R"({"updates": [{"dataSetId": $, "groupId": $, "rows": [], "values": $,
                                         "wholeColumnFlag": true}]})",
                        column.Get("dataSetId"), column.Get("groupId"),
                        pp::VarArray(std::vector<pp::Var>(values.begin(), values.end()))));
    }
  }

  // The session starts without an experiment, because the test opens an empty one of the type that
  // it needs.
  Session session{{.opens = false}};
};

TEST_F(SharedRuns, HaveTheColumnsAndFormulasOfThoseBeforeThemAlsoAfterReopening) {
  session.Open(Json(R"({"sessionType": "DataRelay", "empty": true})"));
  Share(1, {2, 3});
  EXPECT_FALSE(At(session.Heard("dw:data-group-properties-changed").back(), "editable").AsBool());
  const auto addFormula = [&](const char* name, const char* input) {
    const int groupId = session.Column(input).Get("groupId").AsInt();
    // A formula names its input by the id of the group in quotes, and the parsed form below
    // carries the same id as a number.
    const std::string text = "pow(\"" + std::to_string(groupId) + "\", 2)";
    session.Call("create-user-calc-column",
                 Json(R"({"name": $, "unit": "", "calcEquation": "custom", "calcCoefficients": [],
                          "precision": {"precision": 3, "useSciNotation": false, "useSigFigs": false},
                          "calcCustomEq": {"equStr": $, "parsed": {"expr":
                            {"type": "FUNCTION", "name": "pow", "args": [
                               {"type": "STRING", "columnGroupId": $},
                               {"type": "NUMBER", "value": "2"}]}}}})",
                      name, text, groupId));
  };
  addFormula("Square", "Force");
  // Takes its input from a calculated column, so the fourth power comes out only if the formulas
  // are worked out in the right order.
  addFormula("Fourth", "Square");
  const auto expectRun = [&](const std::vector<double>& fourth) {
    EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Force", "Square", "Fourth"));
    EXPECT_EQ(session.WaitForValues("Fourth", 2), fourth);
    EXPECT_EQ(session.Exported("Fourth"), fourth);
  };
  // The forces 2 and 3 are squared to 4 and 9, and these to 16 and 81.
  expectRun({16, 81});
  Share(2, {1, 3});
  // The second set brought just Time and Force; the formulas made for the first must apply to it
  // too, giving 1 and 81 for 1 and 3.
  expectRun({1, 81});

  const std::string saved = session.Export();
  session.Close();
  session.Import(saved);
  // This set arrives after the reopening but before the formulas are parsed, and the next one
  // after that. Both must get their calculated columns.
  Share(3, {3, 2});
  session.ParseFormulas();
  expectRun({81, 16});
  Share(4, {2, 1});
  expectRun({16, 1});
}

class StudentExperiments : public Experiments {
 protected:
  StudentExperiments()
      : Experiments({.features = {"ff-corvane-required-devices", "ff-corvane-student-mode"}}) {}
};

TEST_F(StudentExperiments, CollectFromTheDeviceThatTheyName) {
  ExpectRun();
  session.Reopen();
  session.WaitFor("sensor-ready");
  session.Call("create-new-dataset");
  ExpectRun();
  // The flags must not outlast the session that was started with them, or they would reach the
  // tests that follow.
  session.Shutdown();
  EXPECT_FALSE(FeatureFlags::Instance()->IsFeatureEnabled("ff-corvane-student-mode"));
}

TEST_F(StudentExperiments, CollectFromBothTwinsThatAnOlderFileHasUnderOneSource) {
  session.AddSimulated("HXL-TMP");
  session.Sync();
  const auto columns = session.ColumnNames();
  ASSERT_THAT(columns, SizeIs(3));
  std::string saved = session.Export();
  const std::string tag = "<MBLSensorSourceID>";
  // Returns the text between the tag at this position and the next "<". The search starts one
  // further on, or it would find the tag's own bracket.
  const auto sourceAt = [&](size_t at) {
    return saved.substr(at + tag.size(), saved.find('<', at + 1) - at - tag.size());
  };
  const std::string first = sourceAt(saved.find(tag)), second = sourceAt(saved.rfind(tag));
  ASSERT_NE(first, second);
  // Gives the second sensor the source of the first, which is how the older file has them.
  saved.replace(saved.rfind(tag) + tag.size(), second.size(), first);
  const size_t id = saved.find("<ID>" + second + "</ID>", saved.find("<DataSourceServer>"));
  // Finds the element around the ID of the second source, from its opening tag. The closing tag is
  // made from the same name: for "<A>" the substring is "A>", which gives "</A>". Then the whole
  // element is cut out, so the file lists one source for both sensors.
  const size_t begin = saved.rfind('<', id - 1);
  const std::string end = "</" + saved.substr(begin + 1, saved.find('>', begin) - begin);
  saved.erase(begin, saved.find(end, id) + end.size() - begin);

  session.Close();
  session.Forget();
  session.Import(saved);
  // Both thermometers have to find their way back to a column, although the file tells them apart
  // by no source.
  for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
  session.SetTimes(0.5, 1);
  session.Collect();
  EXPECT_THAT(session.ColumnNames(), UnorderedElementsAreArray(columns));
  // Starts at 1 because the first column is Time.
  for (size_t i = 1; i < columns.size(); ++i) EXPECT_THAT(session.Values(columns[i]), SizeIs(3));
}

}  // namespace
}  // namespace qor
