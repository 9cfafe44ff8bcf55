// The work of the collection thread in each mode, pass by pass, on rings that are filled by hand.

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "src/collection/passes/DigitalRuns.h"
#include "src/collection/passes/EventsRun.h"
#include "src/collection/passes/TimeBasedRun.h"
#include "src/devices/Data.h"
#include "src/platform/Clock.h"
#include "src/platform/Numbers.h"
#include "src/sensors/Sensor.h"
#include "tests/support/Sensors.h"

namespace qor {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using SensorPtr = std::shared_ptr<Sensor>;

// Differences of times leave tiny remainders, so anything smaller than 1e-9 is written as 0 and
// the expected lines stay readable.
std::string Text(double value) {
  return FormatDouble(std::abs(value) < 1e-9 ? 0 : value, 6);
}

// Writes down what the delegate hears, a line for each call: "sensor: time time ...".
class Passes : public testing::Test, public DataCollectionDelegate {
 protected:
  static constexpr double kStart = 1000;  // of the run, by both clocks

  // The clock stands still until a test calls Clock::Advance, so waiting times are exact. The
  // destructor has to release it, or later tests would run with a stopped clock.
  Passes() { Clock::Hold(kStart); }
  ~Passes() override { Clock::Release(); }

  // Ids follow the order of adding and begin at 1, which is why the first sensor shows up as "kept
  // 1=...". The sensor is already collecting and has room for its history, so a run can be built
  // right after.
  SensorPtr Add(const std::string& name, SensorDataMode mode = SensorDataMode::kAnalog5V) {
    const auto entry = MakeEntry(name, name, MakeUnits({{"m", 1}, {"cm", 100}}));
    entry->SetId(name, mode);
    const auto sensor = MakeLooseSensor(entry, static_cast<uint32_t>(sensors.size()) + 1);
    sensors.push_back(sensor);
    sensor->SetCollecting(true);
    sensor->GetBackBuffer().Resize(kPartnerHistory);
    return sensor;
  }

  // Values at even steps from `time` on.
  static void Measure(const SensorPtr& sensor, double time, double step,
                      const std::vector<double>& values) {
    Measurements batch;
    for (const double value : values) {
      const auto& data = batch.emplace_back(std::make_shared<Data>());
      data->kind = Data::kCalibrated;
      // The new entry is already in the batch, hence the minus one: with time 0.5 and step 0.5,
      // three values lie at 0.5, 1 and 1.5.
      data->time = time + step * static_cast<double>(batch.size() - 1);
      data->calibratedValue = value;
    }
    sensor->AddMeasurements(batch);
  }
  // Each value equals its time, so a kept value tells which measurement was taken.
  static void MeasureAt(const SensorPtr& sensor, std::initializer_list<double> times) {
    for (const double time : times) Measure(sensor, time, 0, {time});
  }

  template <class Run, class Params>
  std::vector<std::string> Collect(Run& run, Params& params) {
    // A new pass sees the list as it is now, so sensors that a test has removed are gone from it,
    // while the run keeps its state from pass to pass.
    Pass pass(sensors, *this, mReadBuffer);
    run.Collect(pass, params);
    // Hands the lines over and leaves the list empty, so each check sees just what its own pass
    // has said.
    return std::exchange(heard, {});
  }

  void OnSensorData(SensorPtr sensor, const std::shared_ptr<Data>* data, int count) override {
    heard.push_back(sensor->GetName() + ":");
    for (int i = 0; i < count; ++i) heard.back() += " " + Text(data[i]->time);
  }
  void OnSensorFastData(SensorPtr sensor, Measurements data) override {
    heard.push_back("fast " + sensor->GetName() + " x" + std::to_string(data.size()));
  }
  void OnPrestoreReached() override { heard.push_back("prestore"); }
  void OnTriggerReached() override { heard.push_back("trigger"); }
  void OnCompleteCollection() override { heard.push_back("complete"); }
  void OnDropCountingData(SensorPtr sensor, std::shared_ptr<Data> data,
                          const std::vector<SensorData>& others) override {
    OnSensorData(sensor, &data, 1);
    for (const auto& [other, partner] : others)
      heard.back() += " " + other->GetName() + "@" + (partner ? Text(partner->time) : "none");
  }
  void OnDigitalEventData(SensorPtr sensor, std::shared_ptr<Data> data,
                          const std::vector<SensorData>& others) override {
    OnDropCountingData(sensor, data, others);
  }
  void OnFullSpectrumData(SensorPtr sensor, std::shared_ptr<Data> data) override {
    OnSensorData(sensor, &data, 1);
  }
  void OnKeepDataReady(const std::map<int, std::shared_ptr<Data>>& kept) override {
    heard.push_back("kept");
    // The map is sorted by id, so the order of the text does not depend on which sensor was ready
    // first.
    for (const auto& [id, data] : kept)
      heard.back() += " " + std::to_string(id) + "=" + Text(data->calibratedValue);
  }

  SensorList sensors;
  std::vector<std::string> heard;
  Measurements mReadBuffer;
};

// ---- time-based

struct TimeBased : Passes {
  TimeBased() { params.delta = 1; }

  void TriggerOn(const SensorPtr& sensor, int slope, double threshold, int prestore) {
    params.triggering.enabled = true;
    params.triggering.sensor = sensor->GetId();
    params.triggering.slope = slope;
    params.triggering.threshold = threshold;
    params.triggering.prestore = prestore;
  }

  TimeGraphParams params;
};

TEST_F(TimeBased, EndsEachSensorAtTheDurationAndCompletesOnce) {
  const auto a = Add("a"), b = Add("b");
  params.duration = 2.3;
  TimeBasedRun run(params, sensors);
  // In floating point 23 * 0.1 is slightly more than 2.3, yet it has to count as lying within the
  // duration; 2.4 does not.
  MeasureAt(a, {2.2, 23 * 0.1, 2.4});
  MeasureAt(b, {2});
  EXPECT_THAT(Collect(run, params), ElementsAre("a: 2.2 2.3", "b: 2"));
  MeasureAt(a, {2.5});
  // The 3 is past the duration, so it is not delivered, but it shows that b is done, and with that
  // the run is complete.
  MeasureAt(b, {3});
  EXPECT_THAT(Collect(run, params), ElementsAre("complete"));
  EXPECT_THAT(Collect(run, params), IsEmpty());
}

TEST_F(TimeBased, FollowsAnExtendedDurationAndIgnoresItWhenContinuous) {
  const auto a = Add("a");
  params.duration = 1;
  TimeBasedRun run(params, sensors);
  // The run was built with a duration of 1. It gets the parameters again with each pass, so the 2
  // is delivered under the new limit.
  params.duration = 3;
  MeasureAt(a, {1, 2});
  EXPECT_THAT(Collect(run, params), ElementsAre("a: 1 2"));
  params.continuous = true;
  // The 4 lies past the duration of 3 and is delivered all the same, as the run is now continuous.
  MeasureAt(a, {3, 4});
  EXPECT_THAT(Collect(run, params), ElementsAre("a: 3 4"));
}

TEST_F(TimeBased, DoesNotWaitForSensorsThatStoppedOrLeft) {
  const auto stays = Add("stays"), stops = Add("stops"), leaves = Add("leaves");
  TimeBasedRun run(params, sensors);
  MeasureAt(stays, {10});
  stops->SetCollecting(false);
  EXPECT_THAT(Collect(run, params), ElementsAre("stays: 10"));
  // Takes out the sensor that was added last. Until then the run still waits for it, although the
  // first has delivered and the second has stopped.
  sensors.pop_back();
  EXPECT_THAT(Collect(run, params), ElementsAre("complete"));
}

TEST_F(TimeBased, TriggersWhereTheThresholdIsCrossed) {
  const struct {
    int slope;
    std::vector<double> values;
    // Index of the value that fires, or -1 for none. Reaching the threshold of 2 is enough, but
    // the value before has to lie on the other side: {2, 2.5} starts on it and never fires, and
    // {2.5, 1, 3} has to fall below it first. NAN breaks the comparison on both sides, and a slope
    // of 0 never fires.
    int firesAt;
  } kCases[] = {
      {1, {1, 1.5, 2, 9}, 2}, {1, {2.5, 1, 3, 9}, 2},  {1, {2, 2.5}, -1},  {1, {1, NAN, 3}, -1},
      {-1, {3, 2, 1}, 1},     {-1, {1, 3, 2.5, 0}, 3}, {0, {1, 3, 1}, -1},
  };
  for (const auto& c : kCases) {
    sensors.clear();
    const auto a = Add("a");
    // A negative prestore must not keep the trigger from firing; it asks for no earlier values.
    TriggerOn(a, c.slope, 2, -7);
    TimeBasedRun run(params, sensors);
    // One at a time, so that each is compared with one of the pass before.
    int firedAt = -1;
    for (int i = 0; i < std::ssize(c.values); ++i) {
      Measure(a, i, 0, {c.values[i]});
      // A later firing would overwrite the index, so this also shows that the trigger is reached
      // just once.
      if (std::ranges::count(Collect(run, params), "trigger")) firedAt = i;
    }
    EXPECT_EQ(firedAt, c.firesAt) << testing::PrintToString(c.values);
  }
}

TEST_F(TimeBased, TheThresholdIsInTheUnitThatIsShown) {
  const auto a = Add("a");
  ASSERT_TRUE(a->SetActiveConversion("cm"));
  TriggerOn(a, 1, 150, 0);
  TimeBasedRun run(params, sensors);
  // The values are stored in m and the threshold is 150 cm, so it is crossed between 1 m and 2 m,
  // at time 1. Without the conversion only the 200 would fire, and the line would end at 0.
  Measure(a, 0, 1, {1, 2, 200});
  EXPECT_THAT(Collect(run, params), ElementsAre("prestore", "trigger", "a: 0 1"));
}

TEST_F(TimeBased, DeliversThePrestoreOldestFirstAndNotBeforeItIsFull) {
  const auto a = Add("a");
  TriggerOn(a, 1, 5, 4);
  params.duration = 1;
  TimeBasedRun run(params, sensors);
  // The 9 crosses the threshold as the second value, when four are needed, so it is passed over.
  Measure(a, 0, 1, {0, 9, 0});
  EXPECT_THAT(Collect(run, params), IsEmpty());
  Measure(a, 3, 1, {0, 0});
  EXPECT_THAT(Collect(run, params), ElementsAre("prestore"));
  // The 9 at time 6 fires and becomes time 0. The first line, -4 to -2, holds times 2 to 4, which
  // earlier passes had read; the second begins with time 5 of this pass. Time 8 would be 2 and
  // lies past the duration.
  Measure(a, 5, 1, {0, 9, 9, 9});
  EXPECT_THAT(Collect(run, params), ElementsAre("trigger", "a: -4 -3 -2", "a: -1 0 1", "complete"));
  // The sensor's own latest measurement keeps the time of the run, not the one counted from the
  // trigger.
  EXPECT_EQ(a->GetLatestMeasurement()->time, 8);
}

TEST_F(TimeBased, TheFirstValueThatMayTriggerIsComparedWithTheOneBeforeIt) {
  const auto a = Add("a");
  TriggerOn(a, 1, 5, 3);
  TimeBasedRun run(params, sensors);
  // The third value fills the prestore and is the first that may fire, but it is a 9 after a 9 and
  // so no crossing. Taken without its predecessor it would fire at time 2; the right place is time
  // 5, after the 0.
  Measure(a, 0, 1, {0, 9, 9, 9, 0, 9});
  EXPECT_THAT(Collect(run, params), ElementsAre("prestore", "trigger", "a: -3 -2 -1 0"));
}

TEST_F(TimeBased, AHugePrestoreCostsOnlyWhatWasMeasured) {
  const auto a = Add("a");
  TriggerOn(a, 1, 5, INT32_MAX);
  // The ring is sized for the largest possible prestore, yet it holds just the four values
  // measured. Nothing fires, as the prestore never fills.
  a->GetBackBuffer().Resize(TimeBasedRun::HistoryFor(params.triggering));
  TimeBasedRun run(params, sensors);
  Measure(a, 0, 1, {0, 9, 0, 9});
  EXPECT_THAT(Collect(run, params), IsEmpty());
  EXPECT_EQ(a->GetBackBuffer().GetCount(), 4u);
}

TEST_F(TimeBased, OtherSensorsCatchUpWhereverTheyAre) {
  const auto ahead = Add("ahead"), trigger = Add("trigger"), level = Add("level"),
             behind = Add("behind");
  TriggerOn(trigger, 1, 5, 2);
  TimeBasedRun run(params, sensors);
  MeasureAt(ahead, {0, 1, 2, 3, 4, 5});
  // Fires at time 4. The sensors stand in different places by then: one was read before the
  // trigger was found, one has just reached time 4, and one has not got there.
  Measure(trigger, 0, 1, {0, 0, 0, 0, 9});
  MeasureAt(level, {0, 1, 2, 3, 4});
  MeasureAt(behind, {0, 1, 2, 3});
  EXPECT_THAT(Collect(run, params),
              ElementsAre("prestore", "trigger", "trigger: -2 -1 0", "level: -2 -1 0"));
  // The sensor that was read first now gives times 2 to 5 from its history, as -2 to 1, and then
  // the new 6 as 2.
  MeasureAt(ahead, {6});
  // This sensor had stopped at time 3, before the trigger, so its prestore also waits until
  // something newer arrives.
  MeasureAt(behind, {4.5});
  EXPECT_THAT(Collect(run, params),
              ElementsAre("ahead: -2 -1 0 1", "ahead: 2", "behind: -2 -1", "behind: 0.5"));
}

TEST_F(TimeBased, ASensorThatIsFarAheadFinishesWhileCatchingUp) {
  const auto ahead = Add("ahead"), trigger = Add("trigger");
  TriggerOn(trigger, 1, 5, 0);
  params.duration = 1.5;
  TimeBasedRun run(params, sensors);
  // The trigger comes at time 1, so the history reaches 3 seconds past it, twice the duration.
  // Catching up has to stop at 1 and mark the sensor as finished; the 5 that follows is not
  // needed.
  MeasureAt(ahead, {0, 1, 2, 3, 4});
  Measure(trigger, 0, 1, {0, 9, 9, 9});
  Collect(run, params);
  MeasureAt(ahead, {5});
  EXPECT_THAT(Collect(run, params), ElementsAre("ahead: 0 1", "complete"));
}

TEST_F(TimeBased, ASensorCatchesUpAlsoWhenItHadBroughtAllBeforeTheTriggerWasFound) {
  const auto done = Add("done"), trigger = Add("trigger");
  TriggerOn(trigger, 1, 5, 1);
  params.duration = 2;
  TimeBasedRun run(params, sensors);
  MeasureAt(done, {0, 1, 2, 3});
  Measure(trigger, 0, 1, {0, 9, 9, 9});
  EXPECT_THAT(Collect(run, params), ElementsAre("prestore", "trigger", "trigger: -1 0 1 2"));
  // Nothing was measured since the last pass. The history alone must be enough, or a sensor that
  // has already brought everything would hold up the end.
  EXPECT_THAT(Collect(run, params), ElementsAre("done: -1 0 1 2", "complete"));
}

TEST_F(TimeBased, AnEarlyTriggerTakesFromTheOthersWhatItsSensorHas) {
  const auto trigger = Add("trigger"), other = Add("other");
  TriggerOn(trigger, 1, 5, 2);
  TimeBasedRun run(params, sensors);
  // The second value fills the prestore of 2 and crosses the threshold at once. Only one value
  // lies before it, so the rows start at -1, and the other sensor starts there too.
  Measure(trigger, 0, 1, {0, 9});
  Measure(other, 0, 1, {0, 0});
  EXPECT_THAT(Collect(run, params),
              ElementsAre("prestore", "trigger", "trigger: -1 0", "other: -1 0"));
}

TEST_F(TimeBased, TakesWhatSensorsHaveLeftThatGo) {
  const auto unplugged = Add("unplugged"), stopped = Add("stopped");
  TimeBasedRun run(params, sensors);
  MeasureAt(unplugged, {0, 1});
  // The sensor is gone from the list, but the run still knows it from its construction and
  // delivers what it had measured.
  std::erase(sensors, unplugged);
  MeasureAt(stopped, {0});
  stopped->SetCollecting(false);
  EXPECT_THAT(Collect(run, params), ElementsAre("unplugged: 0 1", "stopped: 0", "complete"));
}

TEST_F(TimeBased, EndsInWholeRows) {
  const auto a = Add("a"), late = Add("late");
  TimeBasedRun run(params, sensors);
  MeasureAt(a, {0, 1, 2});
  MeasureAt(late, {0});
  Collect(run, params);
  // Time 2 is the last row that the first sensor delivered. From here its 3 is turned away, while
  // the late one is still awaited until it has reached 2, so that no row stays half filled.
  run.End();
  MeasureAt(a, {3});
  MeasureAt(late, {1});
  EXPECT_THAT(Collect(run, params), ElementsAre("late: 1"));
  EXPECT_TRUE(run.AwaitsSamples());
  MeasureAt(late, {2, 3});
  EXPECT_THAT(Collect(run, params), ElementsAre("late: 2"));
  EXPECT_FALSE(run.AwaitsSamples());
}

TEST_F(TimeBased, DoesNotWaitForSilentSensorsAtItsEnd) {
  const auto a = Add("a"), silent = Add("silent");
  TimeBasedRun emptyRun(params, sensors), run(params, sensors);
  // Without any row there is nothing to fill up, so the end comes at once.
  emptyRun.End();
  EXPECT_FALSE(emptyRun.AwaitsSamples());
  MeasureAt(a, {0, 1});
  Collect(run, params);
  run.End();
  EXPECT_TRUE(run.AwaitsSamples());
  // Patience with a silent sensor runs out by the clock, not by samples, as none may ever come.
  Clock::Advance(4);
  EXPECT_FALSE(run.AwaitsSamples());
}

TEST_F(TimeBased, GoesOnWithAllSensorsWhenItsDurationIsExtended) {
  const auto a = Add("a"), b = Add("b");
  params.duration = 1;
  TimeBasedRun run(params, sensors);
  // Time 2 is past the duration but must not be lost: after the extension it is delivered before
  // anything newer.
  MeasureAt(a, {0, 1, 2});
  MeasureAt(b, {0});
  Collect(run, params);
  params.duration = 2;
  MeasureAt(a, {3});
  MeasureAt(b, {1, 2});
  EXPECT_THAT(Collect(run, params), ElementsAre("a: 2", "b: 1 2", "complete"));
  // The run had already completed. With more time it takes up the held-back 3 of the first sensor,
  // which measures nothing new here, and completes a second time.
  params.duration = 3;
  MeasureAt(b, {3});
  EXPECT_THAT(Collect(run, params), ElementsAre("a: 3", "b: 3", "complete"));
}

TEST_F(TimeBased, AFastRunDeliversAtItsEnd) {
  const auto a = Add("a");
  params.delta = 0.0001;
  params.duration = 0.0003;
  TimeBasedRun run(params, sensors);
  Measure(a, 0, 0.0001, {1, 2});
  EXPECT_THAT(Collect(run, params), IsEmpty());
  // With so small a delta, passes report only the end. The values are held for DeliverFastData,
  // which brings the four up to 0.0003 and leaves out the one at 0.0004.
  Measure(a, 0.0002, 0.0001, {3, 4, 5});
  EXPECT_THAT(Collect(run, params), ElementsAre("complete"));
  run.DeliverFastData(*this);
  EXPECT_THAT(heard, ElementsAre("fast a x4"));
}

TEST_F(TimeBased, TheSensorsOfALongFastRunTakeTurnsByTime) {
  const auto a = Add("a"), b = Add("b");
  params.delta = 0.0001;
  TimeBasedRun run(params, sensors);
  Measure(a, 0, 0.0001, std::vector<double>(5000));
  // Blocks hold at most 2000 values and go out in the order of their first times: a at 0, b at
  // 0.00005, a at 0.2, a at 0.4, b at 0.40005.
  Measure(b, 0.00005, 0.0002, std::vector<double>(2500));
  Collect(run, params);
  run.DeliverFastData(*this);
  EXPECT_THAT(heard, ElementsAre("fast a x2000", "fast b x2000", "fast a x2000", "fast a x1000",
                                 "fast b x500"));
}

TEST_F(TimeBased, OverrunsTenSecondsAfterTheDurationCountedFromTheTrigger) {
  const auto a = Add("a");
  TriggerOn(a, 1, 5, 0);
  TimeBasedRun run(params, sensors);
  // A run that has not triggered cannot overrun, however long it waits.
  Clock::Advance(100);
  EXPECT_FALSE(run.HasOverrun(params));
  // Fires at second 100, which is now by the clock. The limit counts from there: 20 seconds later
  // it is not yet passed, 0.1 later it is.
  Measure(a, 99, 1, {0, 9});
  Collect(run, params);
  Clock::Advance(20);
  EXPECT_FALSE(run.HasOverrun(params));
  Clock::Advance(0.1);
  EXPECT_TRUE(run.HasOverrun(params));
  params.stopAtDuration = false;
  EXPECT_FALSE(run.HasOverrun(params));
}

// ---- events

struct Keeps : Passes {
  // Requests are taken only between Open and Close.
  Keeps() { keep.Open(); }

  // At that second of the run, with one more second of patience.
  bool Keep(double time, int accumulate = 0, bool average = false) {
    // The last value is the deadline. It counts from the held clock, not from the requested
    // moment, so only Clock::Advance can bring it nearer.
    return keep.Request({kStart + time, accumulate, average, Clock::Seconds() + accumulate + 1});
  }

  PendingKeep keep;
};

TEST_F(Keeps, TakeTheFirstMeasurementNearTheMomentAndGiveUpOnSilentSensors) {
  const auto a = Add("a"), b = Add("b");
  EventsRun run(0.25);
  Keep(5);
  // A request that is pending must not be replaced: the result below belongs to second 5.
  Keep(9);  // ignored
  // The moment is 5 and the tolerance 0.25, so 4.75 is the first that fits and 5 is not used. The
  // other sensor's 4.25 is too early, so the keep waits and later takes 5.5, the first it gets
  // after that.
  MeasureAt(a, {4.5, 4.75, 5});
  MeasureAt(b, {4.25});
  EXPECT_THAT(Collect(run, keep), IsEmpty());
  MeasureAt(a, {5.25});
  MeasureAt(b, {5.5});
  EXPECT_THAT(Collect(run, keep), ElementsAre("kept 1=4.75 2=5.5"));

  Keep(6);
  MeasureAt(b, {6});
  EXPECT_THAT(Collect(run, keep), IsEmpty());
  // Passes the deadline of one second. The first sensor has nothing near 6, so it is left out
  // instead of holding up the other.
  Clock::Advance(1.1);
  EXPECT_THAT(Collect(run, keep), ElementsAre("kept 2=6"));
}

TEST_F(Keeps, SumOrAverageOverPasses) {
  const auto a = Add("a");
  for (const bool average : {false, true}) {
    EventsRun run(0.5);
    Keep(1, 2, average);
    // The span runs from 1 up to, but not including, 3. The two values of 100, at 0.5 and 3, must
    // stay out: 1 + 2 + 3 + 6 is 12, and over four readings the mean is 3. The first half has to
    // survive until the next pass.
    Measure(a, 0.5, 0.5, {100, 1, 2});
    EXPECT_THAT(Collect(run, keep), IsEmpty());
    Measure(a, 2, 0.5, {3, 6, 100});
    EXPECT_THAT(Collect(run, keep), ElementsAre(average ? "kept 1=3" : "kept 1=12"));
  }

  // One that falls silent meanwhile.
  EventsRun run(0.5);
  Keep(5, 2);
  Measure(a, 5, 0.5, {4, 4});
  EXPECT_THAT(Collect(run, keep), IsEmpty());
  // The deadline is the span of 2 seconds plus 1, so the sum of what did arrive, 4 + 4, is kept.
  Clock::Advance(3.1);
  EXPECT_THAT(Collect(run, keep), ElementsAre("kept 1=8"));
}

TEST_F(Keeps, AMeanOverLessThanAReadingIsTheNearestReading) {
  const auto a = Add("a");
  EventsRun run(1), slowRun(10);
  Keep(5.3, 1, true);
  MeasureAt(a, {5});
  EXPECT_THAT(Collect(run, keep), IsEmpty());
  // The span from 5.3 to 6.3 holds this one reading, which therefore is the mean.
  MeasureAt(a, {6});
  EXPECT_THAT(Collect(run, keep), ElementsAre("kept 1=6"));

  Clock::Advance(7);
  Keep(7, 1, true);
  EXPECT_THAT(Collect(slowRun, keep), IsEmpty());
  // The clock reaches the end of the span, 8, a second before the deadline. No reading falls into
  // the span, so the latest one, at 6, is used.
  Clock::Advance(1);
  EXPECT_THAT(Collect(slowRun, keep), ElementsAre("kept 1=6"));
}

TEST_F(Keeps, ASlowSensorGivesItsLatestMeasurement) {
  const auto a = Add("a");
  EventsRun run(2);
  MeasureAt(a, {4});
  Collect(run, keep);
  Keep(5);
  // Nothing new was measured after the request; at an interval of 2 the reading from second 4
  // still counts for second 5.
  EXPECT_THAT(Collect(run, keep), ElementsAre("kept 1=4"));
}

TEST_F(Keeps, ACancelledOneLeavesNothingToTheNextAndNoneOutlivesItsRun) {
  const auto a = Add("a"), b = Add("b");
  EventsRun run(0.25);
  Keep(1);
  MeasureAt(a, {1});
  Collect(run, keep);
  // Has to be read before cancelling, as it identifies the request that a late Finish would refer
  // to.
  const uint64_t cancelled = keep.Get()->number;
  EXPECT_TRUE(keep.Cancel());
  Keep(2);
  // The number belongs to the cancelled request, so the new one stays pending.
  EXPECT_FALSE(keep.Finish(cancelled));
  MeasureAt(a, {2});
  MeasureAt(b, {2});
  EXPECT_THAT(Collect(run, keep), ElementsAre("kept 1=2 2=2"));

  Keep(3);
  // Closing also discards the pending request, so afterwards there is nothing left to cancel.
  keep.Close();
  EXPECT_FALSE(Keep(4));
  EXPECT_FALSE(keep.Cancel());
}

// ---- drops, gates, spectra

TEST_F(Passes, ADropTakesTheOldestPartnerNearItOrComesWithoutAfterAHundredSamples) {
  const auto drops = Add("drop", SensorDataMode::kDrop), ph = Add("ph");
  const DropCountingParams params;
  DropCountingRun run;
  MeasureAt(ph, {12.1, 12.2, 12.35});
  // Of the readings near 12.3 the oldest is 12.2, as 12.1 is too far off. Drop 13 finds none near
  // it and waits.
  MeasureAt(drops, {12.3, 12.45, 13, 14});
  EXPECT_THAT(Collect(run, params), ElementsAre("drop: 12.3 ph@12.2", "drop: 12.45 ph@12.35"));
  MeasureAt(ph, {14});
  // At 9.9 seconds drop 13 still waits, and drop 14 waits behind it although its partner is there,
  // so drops keep their order.
  Clock::Advance(9.9);
  EXPECT_THAT(Collect(run, params), IsEmpty());
  Clock::Advance(0.2);
  EXPECT_THAT(Collect(run, params), ElementsAre("drop: 13 ph@none", "drop: 14 ph@14"));
}

TEST_F(Passes, DropsWaitForASilentPartnerTogether) {
  const auto drops = Add("drop", SensorDataMode::kDrop), silent = Add("ph");
  const DropCountingParams params;
  DropCountingRun run;
  for (const double time : {0, 4, 8}) {
    MeasureAt(drops, {time});
    EXPECT_THAT(Collect(run, params), IsEmpty());
    // Each drop's patience counts from its own arrival: at second 12 only the first has waited
    // more than ten, and at 14.1 the second has too.
    Clock::Advance(4);
  }
  EXPECT_THAT(Collect(run, params), ElementsAre("drop: 0 ph@none"));
  Clock::Advance(2.1);
  EXPECT_THAT(Collect(run, params), ElementsAre("drop: 4 ph@none"));
}

TEST_F(Passes, GateEventsCountFromTheEarliestAndTakeTheNewestPartner) {
  const auto a = Add("a", SensorDataMode::kGate), b = Add("b", SensorDataMode::kGate);
  const auto force = Add("force");
  const PhotogateTimingParams params;
  PhotogateRun run(params, sensors);
  // Read by a pass without any gate event, these have to remain available for the events that come
  // later.
  MeasureAt(force, {3, 3.1, 3.2, 3.3});
  EXPECT_THAT(Collect(run, params), IsEmpty());
  MeasureAt(a, {3.2});
  MeasureAt(b, {3.1});
  // Events are counted from 3.1, the earliest of both gates, while partners keep their own times.
  // The newest reading close enough wins: 3.3 for the event at 3.2, and 3.2 for the one at 3.1.
  EXPECT_THAT(Collect(run, params), ElementsAre("a: 0.1 force@3.3", "b: 0 force@3.2"));
  MeasureAt(a, {5.1});
  // Unlike a drop, a gate event does not wait for a partner.
  EXPECT_THAT(Collect(run, params), ElementsAre("a: 2 force@none"));
}

TEST_F(Passes, GatesCompleteAfterTheEventsThatAreWanted) {
  const auto a = Add("a", SensorDataMode::kGate), b = Add("b", SensorDataMode::kGate);
  const struct {
    int subMode, numEvents;
    bool keepCollecting;
    // Lines for the events out of the twelve measured. Five wanted events make ten lines in gate
    // mode but five in pulse mode; -1 sets no limit, and the largest int must not overflow into a
    // small one.
    size_t delivered;
    bool completes;
  } kCases[] = {
      {PhotogateTimingParams::kGate, 5, false, 10, true},
      {PhotogateTimingParams::kPulse, 5, false, 5, true},
      {PhotogateTimingParams::kGate, 5, true, 12, false},
      {PhotogateTimingParams::kGate, -1, false, 12, false},
      {PhotogateTimingParams::kMotion, INT32_MAX, false, 12, false},
  };
  for (const auto& c : kCases) {
    PhotogateTimingParams params;
    params.subMode = c.subMode;
    params.numEvents = c.numEvents;
    params.keepCollecting = c.keepCollecting;
    PhotogateRun run(params, sensors);
    for (const auto& gate : sensors) MeasureAt(gate, {1, 2, 3, 4, 5, 6});
    const auto lines = Collect(run, params);
    // The completion adds one line of its own, so the first case has eleven.
    EXPECT_EQ(lines.size(), c.delivered + c.completes);
    EXPECT_EQ(lines.back() == "complete", c.completes);
  }
}

TEST_F(Passes, OnlyTheNewestSpectrumIsDelivered) {
  MeasureAt(Add("spectrum", SensorDataMode::kAbsorbance), {1, 2, 3});
  // A sensor of another kind shows that only spectra are taken here.
  MeasureAt(Add("other"), {1});
  Pass pass(sensors, *this, mReadBuffer);
  DeliverSpectra(pass);
  EXPECT_THAT(heard, ElementsAre("spectrum: 3"));
}

}  // namespace
}  // namespace qor
