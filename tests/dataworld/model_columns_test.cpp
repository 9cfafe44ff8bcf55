/*
 * Checks how columns place and convert the values they are given: times and wavelengths in
 * ascending order, offset times counted from the first, pixels as movie coordinates, and sensor
 * readings in the active unit. Most tests make a column through the model's data set, feed it
 * directly and compare the row or value that comes back. The calls that add a time or wavelength
 * return whether it was new and set the row in either case. Expected values are small enough to be
 * reckoned by hand.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/TimeStore.h"
#include "src/dataworld/WavelengthStore.h"
#include "src/devices/Data.h"
#include "tests/dataworld/Model.h"

namespace qor {
namespace {

using testing::ElementsAre;
using testing::IsNan;

// A time column with the times 0, 1, 2 and 3.
struct FourTimes {
  // The model is declared before the column, because this initialiser already uses the model's
  // data set.
  FourTimes() : time(model.dataSet->CreateTimeStore(1.0, kQorUdmTimeUnitSeconds, 0)) {
    for (const double each : {0.0, 1.0, 2.0, 3.0}) time->AddValue(each);
  }
  Model model;
  std::shared_ptr<TimeStore> time;
};

TEST(TimeColumn, PutsEachTimeInItsPlace) {
  struct Case {
    double time;
    bool isNew;
    int row;
  };
  // 1.5 goes between 1 and 2 into row 2, 4 to the end and -1 to the front. A time that differs
  // from a stored one by no more than rounding counts as known. An empty or infinite time is
  // refused, and the row is then set to 0.
  for (const Case& each : {Case{1.5, true, 2},
                           {4, true, 4},
                           {-1, true, 0},
                           {2, false, 2},
                           {1 + 1e-15, false, 1},
                           {kEmpty, false, 0},
                           {1 / 0.0, false, 0}}) {
    FourTimes fresh;
    // The 99 is no possible result, so a row that was left unset would be noticed.
    int row = 99;
    EXPECT_EQ(fresh.time->AddTime(each.time, row), each.isNew) << each.time;
    EXPECT_EQ(row, each.row) << each.time;
    EXPECT_EQ(fresh.time->GetCount(), each.isNew ? 5 : 4) << each.time;
  }
}

TEST(TimeColumn, FindsTimesAfterEditsAndAroundEmptyCells) {
  FourTimes four;
  const auto& time = four.time;
  int row = 0;
  // Searched once before the edit, so that the searches below run on a column that has been
  // searched already.
  EXPECT_TRUE(time->FindTime(0.0, row));
  time->SetValue(1, pp::Var(), true);  // 0, empty, 2, 3
  EXPECT_FALSE(time->FindTime(1.0, row));
  EXPECT_TRUE(time->FindTime(0.0, row));
  EXPECT_EQ(row, 0);
  // The empty cell must not mislead the search: 1 belongs between 0 and 2, which is row 1.
  EXPECT_TRUE(time->AddTime(1.0, row));
  EXPECT_EQ(row, 1);
}

// One device multiplies the number of a sample by the period, another counts microseconds.
TEST(TimeColumn, KnowsATimeThatWasReckonedInAnotherWay) {
  // The times are passed in seconds, whichever unit the column has.
  for (const QorUdmTimeUnit unit : {kQorUdmTimeUnitSeconds, kQorUdmTimeUnitMilliseconds}) {
    Model model;
    const auto time = model.dataSet->CreateTimeStore(0.1, unit, 0);
    for (int i = 0; i < 3000; ++i) {
      int row = 0;
      ASSERT_TRUE(time->AddTime(i * 0.1, row));
      // The two ways of reckoning differ in their last bits: 3 * 0.1 gives 0.30000000000000004,
      // 300000 / 1e6 gives 0.3. Both must lead to the same row, otherwise the sample would get a
      // second one.
      ASSERT_FALSE(time->AddTime(i * 100'000 / 1e6, row)) << i;
      ASSERT_EQ(row, i);
    }
  }
}

TEST(TimeColumn, IsKeptInItsOwnUnitOrElseTheDocuments) {
  FourTimes four;
  const auto& time = four.time;
  _QorUdmMBLBrainInfo brain;
  brain.time_unit = kQorUdmTimeUnitMinutes;
  ASSERT_TRUE(qor_udm_mbl_brain_set_info(four.model.experiment->GetId(), &brain));
  // The column still has seconds as its own unit, so the document's minutes don't touch the value.
  EXPECT_EQ(time->ScaleTime(90.0), 90.0);
  // From here on the document's unit counts, and 90 s are stored as 1.5. Row 2 shows that the
  // times already there are compared as they stand: 1.5 lies between 1 and 2.
  time->GetGroup()->SetUnit("", false, false);
  int row = 0;
  time->AddTime(90.0, row);
  EXPECT_EQ(row, 2);
  EXPECT_EQ(time->_GetNth(row), 1.5);
}

TEST(OffsetTimeColumn, ShowsTimesFromZeroOn) {
  Model model;
  const auto time = model.dataSet->CreateOffsetTimeStore(1.0, kQorUdmTimeUnitSeconds, 0);
  for (const double each : {5.0, 6.0, 7.0}) time->AddValue(each);
  // True only if the multiplier changes: the same value again and an empty one are both refused.
  EXPECT_TRUE(time->SetMultiplier(2.0));
  EXPECT_FALSE(time->SetMultiplier(2.0));
  EXPECT_FALSE(time->SetMultiplier(kEmpty));
  model.dataSet->SetRowCount(3);
  // The first time is subtracted before multiplying: (6 - 5) * 2 = 2 and (7 - 5) * 2 = 4.
  EXPECT_THAT(model.Values(time), ElementsAre(0, 2, 4));

  double stored = 0;
  // The way back from a shown time to a stored one: 4 / 2 + 5 = 7.
  EXPECT_TRUE(time->ConvertVideoTime(true, 4.0, stored));
  EXPECT_EQ(stored, 7.0);
  // Without the 5, the zero point moves on to 6, and the stored 7 is shown as (7 - 6) * 2 = 2.
  time->Remove(0, true);
  EXPECT_EQ(time->_GetNth(1), 2.0);
}

TEST(WavelengthColumn, StaysInOrder) {
  Model model;
  const auto wavelengths = model.dataSet->CreateWavelengthStore();
  for (const double each : {400.0, 500.0, 600.0}) wavelengths->AddValue(each);
  int row = 0;
  // A wavelength this close to a stored one is taken for the same and adds no row. Of the three
  // calls only 550 and 300 do, hence the count of 5.
  EXPECT_FALSE(wavelengths->AddWavelength(500.0000000001, row));
  EXPECT_EQ(row, 1);
  EXPECT_TRUE(wavelengths->AddWavelength(550, row));
  EXPECT_EQ(row, 2);
  EXPECT_TRUE(wavelengths->AddWavelength(300, row));
  EXPECT_EQ(row, 0);
  EXPECT_EQ(wavelengths->GetCount(), 5u);
}

TEST(PixelColumn, IsReadInTheMoviesCoordinates) {
  Model model;
  const auto radius = static_cast<QorUdmDatacolumnDirection>(3);
  const auto angle = static_cast<QorUdmDatacolumnDirection>(4);
  // Origin and scale turn the pixel (300, 250) into ((300 - 100) * 0.5, (250 - 50) * 0.5) = (100,
  // 100). Its distance from the origin is the root of 20000, its angle a quarter of pi, and a
  // quarter turn makes x -100.
  for (const auto& [direction, rotation, expected] : {std::tuple{kQorUdmDirectionX, 0.0, 100.0},
                                                      {kQorUdmDirectionY, 0.0, 100.0},
                                                      {radius, 0.0, 141.42135623730951},
                                                      {kQorUdmDirectionX, M_PI / 2, -100.0},
                                                      {angle, 0.0, M_PI / 4}}) {
    // The store takes its own column first and the partner second. For x and the radius the own
    // column is x, for y and the angle it is y.
    const bool ownIsX = direction == kQorUdmDirectionX || direction == radius;
    const auto x = model.AddColumn("x", {300});
    const auto y = model.AddColumn("y", {250});
    _QorUdmDatacolumnInfo info;
    info.group_id = x->GetGroupId();
    const auto pixels =
        std::make_shared<PixelStore>(*model.dataSet, (ownIsX ? x : y)->GetColumnId(),
                                     (ownIsX ? y : x)->GetColumnId(), info, 0, false, direction);
    pixels->SetScaleFactor(0.5);
    pixels->SetOrigin(100, 50);
    pixels->SetRotation(rotation);
    EXPECT_DOUBLE_EQ(pixels->_GetNth(0), expected);
    // There is no second pixel, so row 1 is empty rather than 0.
    EXPECT_THAT(pixels->_GetNth(1), IsNan());
  }
}

// ---- sensors

TEST(SensorColumns, OfOneNameAreNumbered) {
  Model model;
  std::vector<std::shared_ptr<SensorStore>> stores;
  for (int i = 0; i < 3; ++i)
    stores.push_back(model.dataSet->CreateSensorStore(model.MakeSensor("Force")));
  // The names are read once all three columns exist. By then the first one carries a number, too.
  std::vector<std::string> names;
  for (const auto& store : stores) names.push_back(store->GetGroup()->GetParams()->name);
  EXPECT_THAT(names, ElementsAre("Force 1", "Force 2", "Force 3"));
}

TEST(SensorColumns, TakeTheActiveUnitAndAverageSpectra) {
  Model model;
  std::vector<Conversion> units(2);
  units[0].units = "a";
  units[1].units = "b";
  units[1].slope = 2.0;
  units[1].intercept = 1.0;
  for (Conversion& unit : units) unit.columnName = "Temperature";
  const auto sensor = model.MakeSensor("Temperature", units);
  const auto store = model.dataSet->CreateSensorStore(sensor);
  store->AddValue(3.0);
  model.dataSet->SetRowCount(1);

  // The change also affects what was measured before: the 3 is now read as 3 * 2 + 1 = 7. Values
  // that follow are still passed in unconverted, so 4 gives 9.
  EXPECT_TRUE(model.world.ChangeUnit(store->GetColumnId(), "b"));
  EXPECT_EQ(store->GetGroup()->GetParams()->units, "b");
  EXPECT_EQ(store->_GetNth(0), 7.0);
  EXPECT_EQ(store->AddValue(4.0), 1u);
  EXPECT_EQ(store->_GetNth(1), 9.0);

  Data spectrum;
  spectrum.kind = Data::kPoints;
  spectrum.points = {{95, 1}, {100, 2}, {104, 3}, {106, 4}, {101, kEmpty}};
  spectrum.windowCenter = 100;
  // The mean of the points around 100: (1 + 2 + 3) / 3 = 2. The point at 106 is too far away, and
  // the empty one at 101 isn't counted, not even in the divisor.
  EXPECT_EQ(ValueOf(spectrum), 2.0);
  // No point lies near 0, and the mean of nothing is NaN.
  spectrum.windowCenter = 0;
  EXPECT_TRUE(std::isnan(ValueOf(spectrum)));
}

}  // namespace
}  // namespace qor
