// Rows that arrive from sensors, devices, movies and the client.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "document/qor_udm_page.h"
#include "src/dataworld/EventStore.h"
#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/WavelengthStore.h"
#include "src/devices/Data.h"
#include "tests/dataworld/Recorder.h"
#include "tests/support/FakeDriver.h"

namespace qor {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsNan;

// Starts each test with an empty data set that has a time column and one column for each of two
// sensors. The sensor and the store of the same index belong together.
class Intake : public testing::Test, public RecordedModel {
 protected:
  Intake() {
    time = dataSet->CreateTimeStore(1.0, kQorUdmTimeUnitSeconds, 0);
    for (const char* name : {"A", "B"}) {
      sensors.push_back(MakeSensor(name));
      stores.push_back(dataSet->CreateSensorStore(sensors.back()));
    }
  }
  // A measurement.
  static std::shared_ptr<Data> At(double seconds, double value) {
    auto data = std::make_shared<Data>();
    data->kind = Data::kCalibrated;
    data->time = seconds;
    // Raw and calibrated value are equal, so a test needn't care which of them a column takes.
    data->rawValue = data->calibratedValue = value;
    return data;
  }
  std::shared_ptr<TimeStore> time;
  std::vector<std::shared_ptr<Sensor>> sensors;
  std::vector<std::shared_ptr<SensorStore>> stores;
};

TEST_F(Intake, OneRowForOneTime) {
  dataSet->AddSensorTimedData(sensors[0], At(1, 10));
  dataSet->AddSensorTimedData(sensors[0], At(3, 30));
  recorder->Take();
  // Time 3 has its row already, so the value is filled in there and the column of the other sensor
  // isn't reported.
  dataSet->AddSensorTimedData(sensors[1], At(3, 31));
  EXPECT_THAT(recorder->Take(), ElementsAre(Rows(stores[1], "1+1"), Rows(time, "1+1")));
  // The new row moves the one behind it. Each column therefore reports two rows from row 1 on,
  // also the one that got no value.
  dataSet->AddSensorTimedData(sensors[1], At(2, 21));  // late: a row between the others
  EXPECT_THAT(recorder->Take(),
              ElementsAre(Rows(stores[0], "1+2"), Rows(stores[1], "1+2"), Rows(time, "1+2")));
  dataSet->AddSensorTimedData(sensors[0], At(kEmpty, 99));  // a time that can't be stored
  EXPECT_THAT(recorder->Take(), IsEmpty());

  EXPECT_THAT(Values(time), ElementsAre(1, 2, 3));
  EXPECT_THAT(Values(stores[0]), ElementsAre(10, IsNan(), 30));
  EXPECT_THAT(Values(stores[1]), ElementsAre(IsNan(), 21, 31));
}

TEST_F(Intake, ResultsThatMoveWithTheirRowsAreReported) {
  const auto x = dataSet->GetSensorStore(*sensors[0]);
  const auto above = AddFormula("A", Group(x) << "-" << Expression(Call("min", {Group(x)})));
  // Before the late value, A holds 0, 2 and 3.
  for (const int seconds : {1, 3, 4}) dataSet->AddSensorTimedData(sensors[0], At(seconds, seconds));
  RunLoop();
  recorder->Take();
  dataSet->AddSensorTimedData(sensors[0], At(2, 2));  // late
  RunLoop();
  // The 2 and the 3 are the same numbers as before but stand one row further down. The note must
  // cover them as well, or whoever follows the notes would keep them in the old rows.
  EXPECT_THAT(recorder->Take(), testing::Contains(Rows(above, "1+3")));
  EXPECT_THAT(Values(above), ElementsAre(0, 1, 2, 3));
}

TEST_F(Intake, MeasurementsFillRowsThatWereTypedAhead) {
  const auto typed = AddColumn("Typed", {1, 2, 3});
  const auto sum = AddFormula("Sum", Group(typed) << "+" << Group(stores[0]));
  Settle();
  // Time 2 comes last and goes between the others, yet the row count stays 3: the typed rows are
  // used up before new ones are made. The typed 2 stays in row 1 and meets the measured 20 there.
  for (const double seconds : {1.0, 3.0, 2.0}) {
    dataSet->AddSensorTimedData(sensors[0], At(seconds, 10 * seconds));
    EXPECT_EQ(dataSet->GetRowCount(), 3u);
  }
  Settle();
  EXPECT_THAT(Values(sum), ElementsAre(11, 22, 33));
  EXPECT_EQ(sum->GetCount(), 3u);
  // The three typed rows are taken, so this time needs a fourth.
  dataSet->AddSensorTimedData(sensors[0], At(4, 40));
  EXPECT_EQ(dataSet->GetRowCount(), 4u);

  // Only the row that is filled is reported, however many are there.
  Write(typed, 9, {1});
  recorder->Take();
  dataSet->AddSensorTimedData(sensors[0], At(5, 50));
  EXPECT_THAT(recorder->Take(),
              ElementsAre(Rows(stores[0], "4+1"), Rows(stores[1], "4+1"), Rows(time, "4+1")));
  EXPECT_EQ(dataSet->GetRowCount(), 10u);
}

TEST_F(Intake, AMissingCompanionMovesNoDrop) {
  EXPECT_TRUE(dataSet->AppendVolumeData(sensors[0], At(0, 1), {{sensors[1], At(0, 7.1)}}));
  // The answer is false, but the drop keeps its row, with a gap in the second column. Otherwise
  // the 7.3 would slide up beside the second drop.
  EXPECT_FALSE(dataSet->AppendVolumeData(sensors[0], At(0, 2), {{sensors[1], nullptr}}));
  EXPECT_TRUE(dataSet->AppendVolumeData(sensors[0], At(0, 3), {{sensors[1], At(0, 7.3)}}));
  EXPECT_THAT(Values(stores[0]), ElementsAre(1, 2, 3));
  EXPECT_THAT(Values(stores[1]), ElementsAre(7.1, IsNan(), 7.3));
}

TEST_F(Intake, ColumnsForTheEndOfACollectionWaitForIt) {
  const auto pulse = AddFormula("P", Expression(Call("pulse", {Group(stores[0]), Group(time)})));
  const auto peaks =
      AddFormula("O", Expression(Call("oscillatoryPeaks", {Group(stores[0]), Group(time)})));
  Settle();
  // Settling after these values would fill ordinary formulas. The two columns stay empty until the
  // end of the collection is announced below.
  for (int i = 0; i < 5; ++i) dataSet->AddSensorTimedData(sensors[0], At(i, i));
  Settle();
  EXPECT_EQ(pulse->GetCount() + peaks->GetCount(), 0u);

  recorder->Take();
  dataSet->UpdateEndOfCollectionCalcColumns();
  Settle();
  EXPECT_EQ(peaks->GetCount(), 5u);
  EXPECT_THAT(recorder->Take(), Contains(HasSubstr("live")));
}

TEST_F(Intake, GateEventsBringWhatOthersMeasured) {
  EXPECT_TRUE(dataSet->AddDigitalEventData(sensors[0], At(1, 1), {{sensors[1], At(0, 20)}}));
  EXPECT_TRUE(dataSet->AddDigitalEventData(sensors[0], At(2, 0), {}));
  // The event itself is stored although its companion has nothing; false only tells that something
  // was missing.
  EXPECT_FALSE(dataSet->AddDigitalEventData(sensors[0], At(3, 1), {{sensors[1], nullptr}}));
  EXPECT_THAT(Values(stores[0]), ElementsAre(1, 0, 1));
  EXPECT_THAT(Values(stores[1]), ElementsAre(20, IsNan(), IsNan()));

  // A companion that has nothing doesn't cost those behind it their values.
  EXPECT_FALSE(dataSet->AddDigitalEventData(sensors[0], At(4, 0),
                                            {{sensors[0], nullptr}, {sensors[1], At(0, 23)}}));
  EXPECT_EQ(Values(stores[1]).back(), 23);

  Model without;  // a time column
  EXPECT_FALSE(without.dataSet->AddDigitalEventData(sensors[0], At(1, 1), {}));
}

TEST_F(Intake, EachSpectrumReplacesTheLast) {
  const auto wavelengths = dataSet->CreateWavelengthStore();
  Data spectrum;
  spectrum.kind = Data::kPoints;
  dataSet->AddFullSpectrumData(sensors[0], std::make_shared<Data>(spectrum));  // nothing measured
  spectrum.points = {{400, 1}, {500, 2}, {600, 3}};
  dataSet->AddFullSpectrumData(sensors[0], std::make_shared<Data>(spectrum));
  spectrum.points = {{400, 4}, {500, 5}, {600, 6}};
  recorder->Take();
  // The wavelengths are the same as before, so only the column of the sensor is reported.
  dataSet->AddFullSpectrumData(sensors[0], std::make_shared<Data>(spectrum));
  EXPECT_THAT(recorder->Take(), ElementsAre(Rows(stores[0], "0+3")));
  EXPECT_THAT(Values(wavelengths), ElementsAre(400, 500, 600));
  EXPECT_THAT(Values(stores[0]), ElementsAre(4, 5, 6));

  // Nothing stays of an axis that was longer.
  spectrum.points = {{455, 7}, {525, 8}};
  dataSet->AddFullSpectrumData(sensors[0], std::make_shared<Data>(spectrum));
  // The data set keeps its three rows. The last is emptied in both columns, so the 600 and the 6
  // don't remain behind the shorter spectrum.
  EXPECT_THAT(Values(wavelengths), ElementsAre(455, 525, IsNan()));
  EXPECT_THAT(Values(stores[0]), ElementsAre(7, 8, IsNan()));
}

// A device that logged the data for the sensor while nobody was connected.
std::shared_ptr<Device> MakeLogger(const std::shared_ptr<Sensor>& sensor,
                                   std::vector<std::shared_ptr<Data>> data) {
  // Sensors in these tests have no device of their own. This one gets a channel with the sensor
  // attached, through which the import can find the log.
  const auto device = std::make_shared<FakeDriver>()->MakeDevice("logger");
  // The serial number ends up as the origin of the imported column, which the test reads back.
  device->UpdateInfo([](DeviceInfo& info) { info.serialNumber = "0815"; });
  device->SetOfflineStartTime(1'700'000'000'000);
  FakeChannel& channel = device->AddChannel();
  channel.AttachSensor(sensor);
  channel.SetRemoteData(std::move(data));
  return device;
}

TEST_F(Intake, TheLongestLogBringsTheTimes) {
  const auto twice = AddFormula("T", Group(stores[0]) << "*" << 2.0);
  // No device with a log exists for the sensor yet, so there is nothing to import.
  EXPECT_FALSE(dataSet->ImportSensorRemoteData(sensors[0]));
  const auto shorter = MakeLogger(sensors[0], {At(0, 1), At(1, 2)});
  const auto longer = MakeLogger(sensors[1], {At(0, 4), At(1, 5), At(2, 6)});
  // The longer log goes first and brings the times 0, 1 and 2. The shorter one that follows must
  // not cut them to its own two; its column ends in a gap instead.
  EXPECT_TRUE(dataSet->ImportSensorRemoteData(sensors[1]));
  EXPECT_TRUE(dataSet->ImportSensorRemoteData(sensors[0]));
  EXPECT_FALSE(dataSet->ImportSensorRemoteData(sensors[0]));  // it is taken over only once
  Settle();
  EXPECT_THAT(Values(time), ElementsAre(0, 1, 2));
  EXPECT_THAT(Values(stores[0]), ElementsAre(1, 2, IsNan()));
  EXPECT_THAT(Values(stores[1]), ElementsAre(4, 5, 6));
  EXPECT_THAT(Values(twice), ElementsAre(2, 4, IsNan()));

  _QorUdmDatacolumnInfo info;
  // Fills the struct with texts that the destroy call releases, so origin_id has to be compared
  // before that.
  qor_udm_datacolumn_get_info(experiment->GetId(), stores[0]->GetColumnId(), &info);
  EXPECT_STREQ(info.origin_id, "0815");
  qor_udm_datacolumn_info_destroy(&info);
}

TEST_F(Intake, EventsAreNumberedUnlessTheyAreNamed) {
  const auto events = dataSet->CreateEventStore("Event", "", true);
  const int column = static_cast<int>(events->GetColumnId());
  const int sensorColumn = static_cast<int>(stores[0]->GetColumnId());
  EXPECT_TRUE(dataSet->AppendEventData(column, {{sensorColumn, 7.0}}));
  // A given number is kept as the event's value. The entry for a column that doesn't exist is
  // passed over without spoiling the event.
  EXPECT_TRUE(dataSet->AppendEventData(column, pp::Var(12.5), {{4711, 1.0}}));
  // Null asks for a number, and that is the place in the column: 3 in the third row, whatever the
  // 12.5 before it says.
  EXPECT_TRUE(dataSet->AppendEventData(column, pp::Var(pp::Var::kNull), {{sensorColumn, 9.0}}));
  // A text that is no number leaves the event empty, but its row and the value of the sensor are
  // kept.
  EXPECT_TRUE(dataSet->AppendEventData(column, pp::Var("no number"), {{sensorColumn, 10.0}}));
  EXPECT_TRUE(dataSet->AppendEventData(column, {{sensorColumn, 11.0}}));
  // The first argument has to be a column of events; the column of a sensor is refused.
  EXPECT_FALSE(dataSet->AppendEventData(sensorColumn, {}));
  EXPECT_THAT(Values(events), ElementsAre(1, 12.5, 3, IsNan(), 5));
  EXPECT_THAT(Values(stores[0]), ElementsAre(7, IsNan(), 9, 10, 11));
}

TEST_F(Intake, AColumnOfTextsCostsNoEarlierPoint) {
  const auto makeText = [](const auto& store) {
    return qor_udm_datacolumn_set_data_type(store->GetDocumentId(), store->GetColumnId(),
                                            kQorUdmDataText);
  };
  const auto events = dataSet->CreateEventStore("Event", "", true);
  const int column = static_cast<int>(events->GetColumnId());
  const int sensorColumn = static_cast<int>(stores[0]->GetColumnId());
  // From here on the events are texts, and one that comes without a name must still add a row.
  ASSERT_TRUE(makeText(events));
  EXPECT_TRUE(dataSet->AppendEventData(column, pp::Var("water"), {{sensorColumn, 7.0}}));
  EXPECT_TRUE(dataSet->AppendEventData(column, {{sensorColumn, 9.0}}));
  EXPECT_EQ(events->GetCount(), 2u);

  ASSERT_TRUE(makeText(stores[1]));
  // The leading column can't take the measured number, so the whole drop is refused. The
  // companion's 3 isn't stored, and the two earlier points stay as they were.
  EXPECT_FALSE(dataSet->AppendVolumeData(sensors[1], At(0, 1), {{sensors[0], At(0, 3)}}));
  EXPECT_THAT(Values(stores[0]), ElementsAre(7, 9));
}

TEST_F(Intake, ForcedValuesAreWrittenAllOrNone) {
  EXPECT_TRUE(dataSet->ForceSetColumnValues(stores[0]->GetGroupId(), {{0, 1.0}, {2, 3.0}}));
  // The bad row stands in the middle of the list. Not even the 5 before it may be written, so the
  // rows have to be checked before the first write.
  EXPECT_FALSE(dataSet->ForceSetColumnValues(time->GetGroupId(), {{0, 5.0}, {-1, 6.0}, {1, 7.0}}));
  EXPECT_FALSE(dataSet->ForceSetColumnValues(4711, {}));
  EXPECT_THAT(Values(stores[0]), ElementsAre(1, IsNan(), 3));
  EXPECT_THAT(Values(time), ElementsAre(IsNan(), IsNan(), IsNan()));

  dataSet->SetSensorData(sensors[0], At(0, 2), 1);
  // A negative row is ignored; the line above fills the gap in row 1.
  dataSet->SetSensorData(sensors[0], At(0, 2), -1);
  EXPECT_THAT(Values(stores[0]), ElementsAre(1, 2, 3));
}

TEST_F(Intake, AColumnForOneValueRefusesOthersHoweverTheyCome) {
  constexpr int kGivesOneValue = 531;
  const auto store =
      dataSet->CreateSensorStore(MakeLooseSensor(MakeEntry("", "Once", {}, kGivesOneValue), 4711));
  for (const int row : {0, 5}) {
    // Row 0 must be accepted and row 5 refused, both by the ordinary way and by the forced one
    // below. In the end the column holds the 2 that was written last, and no second row.
    EXPECT_EQ(world.UpdateData(store->GetColumnId(), {{row, 1.0}}, false), row == 0);
    EXPECT_EQ(world.ForceSetColumnValues(0, store->GetGroupId(), {{row, 2.0}}), row == 0);
  }
  EXPECT_THAT(Values(store), ElementsAre(2));
}

// ---- points that are tracked on a movie

class TrackedPoint : public testing::Test, public RecordedModel {
 protected:
  TrackedPoint() {
    _QorUdmMovieInfo movie;
    movie.origin_x = 10;
    movie.origin_y = 20;
    // An ASSERT can't stand in a constructor, as it returns from the function, so EXPECT is used
    // here and in the test the pointers are asserted before use.
    EXPECT_TRUE(qor_udm_page_movie_add(experiment->GetId(), &movie));
    time = dataSet->CreateOffsetTimeStore(1.0, kQorUdmTimeUnitSeconds, 0);
    uint32_t xId = 0, yId = 0;
    // The call returns the id under which the point is addressed and sets the ids of its two
    // columns, from which the stores are looked up.
    object = dataSet->CreateObjectStores("X", "Y", "m", "m", kQorUdmDirectionX, kQorUdmDirectionY,
                                         xId, yId);
    x = dataSet->GetDataStore(xId);
    y = dataSet->GetDataStore(yId);
  }
  uint32_t object = 0;
  std::shared_ptr<OffsetTimeStore> time;
  std::shared_ptr<DataStore> x, y;
};

TEST_F(TrackedPoint, HasARowForEachFrame) {
  ASSERT_TRUE(x && y);
  const auto twice = AddFormula("T", Group(x) << "*" << 2.0);
  const auto further = AddFormula("F", Group(twice) << "+" << 1.0);
  int row = 0;
  // The three numbers are time, x and y. The movie's origin of 10 and 20 is subtracted on reading,
  // so 110 and 220 become 100 and 200.
  EXPECT_TRUE(dataSet->AddObjectTimedData(object, {1.0, 110, 220}, row));
  EXPECT_TRUE(dataSet->AddObjectTimedData(object, {3.0, 130, 240}, row));
  // A frame that comes late gets the row between the others, and the row of time 3 moves on to 2.
  EXPECT_TRUE(dataSet->AddObjectTimedData(object, {2.0, 120, 230}, row));
  EXPECT_EQ(row, 1);
  // A second point for the same frame replaces the first: x goes from 130 to 135 and is read as
  // 125.
  EXPECT_TRUE(dataSet->AddObjectTimedData(object, {3.0, 135, 240}, row));
  EXPECT_EQ(row, 2);
  EXPECT_FALSE(dataSet->AddObjectTimedData(object, {1, 2, 3, 4}, row));
  EXPECT_FALSE(dataSet->AddObjectTimedData(4711, {1, 2, 3}, row));
  Settle();
  EXPECT_THAT(Values(x), ElementsAre(100, 110, 125));
  EXPECT_THAT(Values(y), ElementsAre(200, 210, 220));
  EXPECT_THAT(Values(twice), ElementsAre(200, 220, 250));

  // A frame without any point loses its row.
  EXPECT_TRUE(dataSet->RemoveObjectPoint(object, 2.0));
  // The point is gone already, so there is nothing to remove a second time.
  EXPECT_FALSE(dataSet->RemoveObjectPoint(object, 2.0));
  Settle();
  EXPECT_THAT(Values(x), ElementsAre(100, 125));
  // The results must move up along with their sources, also in the column that depends on X only
  // through another one.
  EXPECT_THAT(Values(twice), ElementsAre(200, 250));
  EXPECT_THAT(Values(further), ElementsAre(201, 251));
}

}  // namespace
}  // namespace qor
