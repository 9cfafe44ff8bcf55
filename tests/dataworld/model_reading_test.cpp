// Values and pairs of values for analysis, and the units of what is computed from columns.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/dataworld/SensorStore.h"
#include "src/dataworld/TimeStore.h"
#include "src/dataworld/Units.h"
#include "tests/dataworld/Model.h"

namespace qor {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The fixture is itself a Model, so helpers and test bodies work on the same dataSet, and each
// test gets fresh ones.
class Pairs : public testing::Test, public Model {
 protected:
  int Column(std::vector<double> values) {
    return static_cast<int>(AddColumn("C", std::move(values))->GetColumnId());
  }
  // Keeps only the row numbers, so an expectation tells which rows took part.
  static std::vector<int> RowsOf(const std::vector<DataPair>& pairs) {
    std::vector<int> rows;
    for (const DataPair& pair : pairs) rows.push_back(pair.row);
    return rows;
  }
};

// A pair needs a number in both columns. Row 2 has a y of 30 but no x, so rows 0 to 3 give 0, 1
// and 3.
TEST_F(Pairs, LeaveOutRowsWithoutANumber) {
  const int x = Column({1, 2, kEmpty, 4}), y = Column({10, 20, 30, 40});
  const auto rows = [&](int first, int last) {
    return RowsOf(dataSet->GetDataPairs(x, y, first, last));
  };
  EXPECT_THAT(rows(0, 3), ElementsAre(0, 1, 3));
  // A last row far past the end is cut to the rows there are.
  EXPECT_THAT(rows(0, 2'000'000'000), ElementsAre(0, 1, 3));
  EXPECT_THAT(rows(2, 3), IsEmpty());  // the first row decides
  // A range of a single row gives nothing, although row 1 has both numbers. A first row of -1 is
  // refused as well, not moved up to 0.
  EXPECT_THAT(rows(1, 1), IsEmpty());
  EXPECT_THAT(rows(-1, 3), IsEmpty());

  DataPair pair;
  EXPECT_TRUE(dataSet->GetNonInterpolatedDataPair(x, y, 3, pair));
  // 4 + 40 shows that both numbers were read from row 3.
  EXPECT_EQ(pair.x + pair.y, 44);
  EXPECT_FALSE(dataSet->GetNonInterpolatedDataPair(x, 4711, 3, pair));
}

// The half width counts usable rows on each side, not a distance in rows. Around row 3 with half
// width 1, the gap in row 2 is passed over and row 1 is taken in its place.
TEST_F(Pairs, AroundARowReachPastGaps) {
  const int full = Column({0, 1, 2, 3, 4, 5}), gap = Column({0, 1, kEmpty, 3, 4, 5});
  // No result below has the index 9, so the first check of center proves that the call wrote it.
  int center = 9;
  // center is captured by reference and overwritten by the calls, so it has to be checked right
  // after the call it belongs to.
  const auto rows = [&](int column, int row, int halfWidth) {
    return RowsOf(dataSet->GetCenteredDataPairs(column, full, row, halfWidth, center));
  };
  EXPECT_THAT(rows(full, 3, 1), ElementsAre(2, 3, 4));
  // This is an index into the returned pairs, not a row: row 3 is the second of 2, 3, 4.
  EXPECT_EQ(center, 1);
  EXPECT_THAT(rows(gap, 3, 1), ElementsAre(1, 3, 4));
  EXPECT_EQ(center, 1);
  // At the edge the window gets shorter and doesn't shift. Row 0 has no left neighbour, so it
  // comes first and center is 0.
  EXPECT_THAT(rows(full, 0, 1), ElementsAre(0, 1));
  EXPECT_EQ(center, 0);
  // Twice this half width doesn't fit into a 32-bit int, so a window size of 2 * halfWidth + 1
  // would overflow.
  EXPECT_THAT(rows(full, 4, 2'000'000'000), ElementsAre(0, 1, 2, 3, 4, 5));
  EXPECT_EQ(center, 4);
  // Half width 0 leaves the row itself, and a negative one leaves nothing. Nor is there a result
  // when the row asked for is the gap, whatever its neighbours hold.
  EXPECT_THAT(rows(full, 3, 0), ElementsAre(3));
  EXPECT_THAT(rows(full, 3, -1), IsEmpty());
  EXPECT_THAT(rows(gap, 2, 1), IsEmpty());
}

TEST_F(Pairs, SingleValuesAndTheLastOne) {
  const int column = Column({1, 2, kEmpty, kEmpty}), empty = Column({kEmpty, kEmpty});
  double value = 0;
  EXPECT_TRUE(dataSet->GetNonInterpolatedValue(column, 1, value));
  EXPECT_EQ(value, 2);
  // Row 2 exists but is empty, row 4 lies past the end; both fail in the same way.
  EXPECT_FALSE(dataSet->GetNonInterpolatedValue(column, 2, value));
  EXPECT_FALSE(dataSet->GetNonInterpolatedValue(column, 4, value));
  // With -1 the search starts at the last row, as it does with a row past the end. Rows 2 and 3
  // are empty, so it goes back to row 1. A start at row 0 can't see row 1.
  EXPECT_EQ(dataSet->GetLastValidRowIndex(column, -1), 1u);
  EXPECT_EQ(dataSet->GetLastValidRowIndex(column, 10), 1u);
  EXPECT_EQ(dataSet->GetLastValidRowIndex(column, 0), 0u);
  // The result is unsigned, so "none" is -1 with all bits set, both for a column without numbers
  // and for an unknown column.
  EXPECT_EQ(dataSet->GetLastValidRowIndex(empty, -1), 0xFFFFFFFF);
  EXPECT_EQ(dataSet->GetLastValidRowIndex(4711, -1), 0xFFFFFFFF);
}

class Units : public testing::Test, public Model {
 protected:
  // The unit is set by hand after the formula is added, so each test knows the text it starts from
  // and sees what a later change of an input's unit makes of it.
  std::shared_ptr<CalcStore> AddWithUnit(const std::string& unit, const Expression& formula) {
    auto store = AddFormula("F", formula);
    store->GetGroup()->SetUnit(unit, false, false);
    return store;
  }
  static std::string UnitOf(const std::shared_ptr<DataStore>& store) {
    return store->GetGroup()->GetParams()->units;
  }
};

// A new unit is put into the units of formulas that use the column, directly or through another
// formula: velocity uses position, acceleration uses velocity. The angle follows position too, but
// "rad" holds no "m" to replace. The unrelated column has the unit "m" and keeps it, as it doesn't
// use position.
TEST_F(Units, FollowThoseOfTheInputs) {
  std::vector<Conversion> units(2);
  units[0].units = "m";
  units[1].units = "cm";
  units[1].slope = 100.0;
  const auto position = dataSet->CreateSensorStore(MakeSensor("Motion", units));
  const auto other = AddColumn("O");
  const auto velocity = AddWithUnit("m/s", Group(position) << "*" << 2.0);
  const auto acceleration = AddWithUnit("m/s/s", Group(velocity) << "*" << 2.0);
  const auto angle = AddWithUnit("rad", Group(position) << "*" << 3.0);
  const auto unrelated = AddWithUnit("m", Group(other) << "*" << 2.0);
  EXPECT_TRUE(world.CreateStoreCollection(nullptr, dataSet.get()));  // shares the groups
  EXPECT_TRUE(world.ChangeUnit(position->GetColumnId(), "cm"));
  EXPECT_EQ(UnitOf(position), "cm");
  EXPECT_EQ(UnitOf(velocity), "cm/s");
  EXPECT_EQ(UnitOf(acceleration), "cm/s/s");
  EXPECT_EQ(UnitOf(angle), "rad");
  EXPECT_EQ(UnitOf(unrelated), "m");
}

// AddValue takes metres whatever the unit is, and the column holds centimetres after the change.
// The 3.0 arrives in the middle of the change: it would read 3 if nobody converted it and 30000 if
// both the arrival and the pass over the stored rows did.
TEST_F(Units, MeasurementsThatArriveMeanwhileAreConvertedOnce) {
  std::vector<Conversion> units(2);
  units[0].units = "m";
  units[1].units = "cm";
  units[1].slope = 100.0;
  const auto sensor = MakeSensor("Motion", units);
  const auto position = dataSet->CreateSensorStore(sensor);
  position->AddValue(2.0);

  // Measures as soon as the sensor has its new unit.
  struct Measuring final : SensorDelegate {
    explicit Measuring(SensorStore& column) : column(column) {}
    void OnPropertiesChanged(Sensor&) override { column.AddValue(3.0); }
    SensorStore& column;
  };
  const auto measuring = std::make_shared<Measuring>(*position);
  sensor->GetDelegates().Append(measuring);
  EXPECT_TRUE(world.ChangeUnit(position->GetColumnId(), "cm"));
  position->AddValue(4.0);
  EXPECT_EQ(position->_GetNth(0), 200.0);
  EXPECT_EQ(position->_GetNth(1), 300.0);
  EXPECT_EQ(position->_GetNth(2), 400.0);
}

// The unit is changed through a column of a third data set, and has to reach the sensor and the
// columns in the other two.
TEST_F(Units, BelongToAllColumnsOfASensor) {
  const auto entry = MakeEntry("", "", MakeUnits({{"m", 1}, {"cm", 100}}));
  const auto sensor = MakeLooseSensor(entry, qor_udm_document_new_id(experiment->GetId()));
  const auto first = dataSet->CreateSensorStore(sensor);
  first->AddValue(2.0);
  const auto second = world.CreateStoreCollection(nullptr, dataSet.get());
  pp::VarDictionary copies;
  copies.Set("type", "spark-lines");
  const auto copy = world.CreateStoreCollection(&copies, nullptr)->GetStores().front();

  // The sensor is plugged in again.
  const auto again = MakeLooseSensor(entry, sensor->GetId());
  // This is another Sensor object with the id of the first, so the columns of both count as
  // columns of one sensor.
  const auto present = second->CreateSensorStore(again);
  EXPECT_TRUE(world.ChangeUnit(copy->GetColumnId(), "cm"));
  EXPECT_EQ(again->GetUnits(), "cm");
  first->AddValue(3.0);
  present->AddValue(4.0);
  EXPECT_EQ(first->_GetNth(0), 200.0);
  EXPECT_EQ(first->_GetNth(1), 300.0);
  EXPECT_EQ(present->_GetNth(0), 400.0);
}

// EXPECT_EQ compares doubles exactly, so results have to be the short decimal numbers a reader
// expects. In plain doubles -17 * 1.8 + 32 misses 1.4 by a tiny amount.
TEST(Readings, ChangeTheirUnitWithoutNoise) {
  Conversion celsius, fahrenheit, micro;
  fahrenheit.slope = 1.8;
  fahrenheit.intercept = 32;
  micro.slope = 1e6;
  for (const auto& [warm, hot] : {std::pair(25.3, 77.54), {0.003, 32.0054}, {-17, 1.4}, {0, 32}}) {
    EXPECT_EQ(ConvertReading(warm, &celsius, &fahrenheit), hot);
    // A null conversion stands for the base unit, so this goes back the way the line above came.
    EXPECT_EQ(ConvertReading(hot, &fahrenheit, nullptr), warm);
  }
  // Cleaning up must go by significant digits: rounding to a fixed number of decimals would turn
  // this value into 0.
  EXPECT_EQ(ConvertReading(1.23456789e-9, &micro, nullptr), 1.23456789e-15);
}

// A time unit is replaced wherever it is a word of its own, so "m/s/s" changes twice. Signs,
// spaces, digits and superscripts end a word. Letters don't, and these include µ and Ω, so the "s"
// in "lbs", "µs" and "Ωs" stays.
TEST(TimeUnits, AreReplacedWhereTheyStandAlone) {
  struct {
    const char *unit, *from, *to, *expected;
  } const cases[] = {
      {"s", "s", "min", "min"},
      {"m/s²", "s", "ms", "m/ms²"},
      {"m/s/s", "s", "h", "m/h/h"},
      {"N·s", "s", "min", "N·min"},
      {"kg m² s⁻¹", "s", "min", "kg m² min⁻¹"},
      {"m²s^-1", "s", "min", "m²min^-1"},
      {"°/s", "s", "h", "°/h"},
      {"1/min", "min", "s", "1/s"},
      {"kW*h", "h", "s", "kW*s"},
      {"lbs", "s", "min", "lbs"},
      {"ms", "s", "min", "ms"},
      {"µs", "s", "min", "µs"},
      {"Ωs", "s", "min", "Ωs"},
      {"kWh", "h", "s", "kWh"},
      {"mol/L", "min", "s", "mol/L"},
      {"", "s", "min", ""},
  };
  for (const auto& each : cases)
    EXPECT_EQ(WithTimeUnit(each.unit, each.from, each.to), each.expected) << each.unit;
}

TEST_F(Units, OfTimesReachAllThatFollowsThem) {
  const auto times = dataSet->CreateTimeStore(0.1, kQorUdmTimeUnitSeconds, 0, StoreType::kTime);
  const auto force = AddColumn("F");
  const auto impulse =
      AddWithUnit("N·s", Expression(Call("integral", {Group(force), Group(times)})));
  const auto rate = AddWithUnit("1/s", Expression() << 1.0 << "/" << Group(times));
  const auto change =
      AddWithUnit("(1/s)/s", Expression(Call("firstDerivative", {Group(rate), Group(times)})));
  // These count in seconds themselves.
  const auto energy = AddWithUnit("W·s", Expression(Call("energy", {Group(force), Group(times)})));
  const auto pulse =
      AddWithUnit("1/min", Expression(Call("beatsPerMinute", {Group(force), Group(times)})));
  const auto precision = [&] { return times->GetGroup()->GetParams()->precision.precision; };
  ASSERT_EQ(precision(), 1);

  // The units have to follow both while the time column is empty and once it has a row.
  for (const bool hasTimes : {false, true}) {
    if (hasTimes) times->AddValue(60.0);
    for (const std::string unit : {"min", "h", "s"}) {
      EXPECT_TRUE(world.ChangeUnit(times->GetColumnId(), unit));
      // The decimals grow so that steps of 0.1 s stay visible: 0.1 s is about 0.0017 min, which
      // needs 3, and about 0.000028 h, which needs 5.
      EXPECT_EQ(precision(), unit == "min" ? 3 : unit == "h" ? 5 : 1);
      EXPECT_EQ(UnitOf(impulse), "N·" + unit);
      EXPECT_EQ(UnitOf(rate), "1/" + unit);
      EXPECT_EQ(UnitOf(change), "(1/" + unit + ")/" + unit);
      EXPECT_EQ(UnitOf(energy), "W·s");
      EXPECT_EQ(UnitOf(pulse), "1/min");
    }
  }
  // The value went from 60 s to 1 min, to 1/60 h and back. 1/60 has no exact double, hence the
  // tolerance.
  EXPECT_NEAR(times->_GetNth(0), 60, 1e-9);
}

// In a text column, cells that are numbers are converted and others are left alone. "30 or so"
// begins with a number but isn't one. The slope of 1.8 is applied without an offset here, so 20
// becomes 36. The strike on row 1 outlasts both changes.
TEST_F(Units, BelongToTheNumbersAmongWords) {
  const auto sensor = MakeSensor("Thermometer", MakeUnits({{"°C", 1}, {"°F", 1.8}}));
  const auto column = dataSet->CreateSensorStore(sensor);
  Write(column, 0, {20, 25.3, kEmpty, 30});
  dataSet->StrikeRows(true, 1, 1);
  ASSERT_TRUE(world.ChangeColumnDataType(column->GetColumnId(), kQorUdmDataText));
  column->SetValue(3, "30 or so", false);
  const auto texts = [&] {
    std::vector<std::string> result;
    for (int row = 0; row < 4; ++row) {
      pp::Var cell;
      dataSet->GetNth(static_cast<int>(column->GetColumnId()), row, cell);
      result.push_back(cell.AsString());
    }
    return result;
  };
  EXPECT_TRUE(world.ChangeUnit(column->GetColumnId(), "°F"));
  EXPECT_THAT(texts(), ElementsAre("36", "45.54", " ", "30 or so"));
  EXPECT_TRUE(column->IsCellStruck(1));
  EXPECT_TRUE(world.ChangeUnit(column->GetColumnId(), "°C"));
  EXPECT_THAT(texts(), ElementsAre("20", "25.3", " ", "30 or so"));
}

// After the update a is b + P while b is still 2 * a, so each depends on the other. A walk along
// the dependents that didn't remember where it had been would never end.
TEST_F(Units, GoOnceAroundACircle) {
  const auto position = AddColumn("P");
  const auto a = AddWithUnit("m", Group(position) << "*" << 2.0);
  const auto b = AddWithUnit("m", Group(a) << "*" << 2.0);
  DataGroupParams params = *a->GetGroup()->GetParams();
  params.expression = Group(b) << "+" << Group(position);
  world.UpdateGroupCalcParams(a->GetGroupId(), params);
  dataSet->OnStoreUnitChanged(position->GetColumnId(), "m", "km");
  EXPECT_EQ(UnitOf(a), "km");
  EXPECT_EQ(UnitOf(b), "km");
}

}  // namespace
}  // namespace qor
