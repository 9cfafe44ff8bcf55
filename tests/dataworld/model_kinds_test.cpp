// Columns of every kind: those that come with sensors and movies, and what a document brings back.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "src/dataworld/CalcStoreConfig.h"
#include "src/dataworld/EventStore.h"
#include "src/dataworld/OffsetTimeStore.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/VideoModel.h"
#include "src/dataworld/WavelengthStore.h"
#include "tests/dataworld/Model.h"

namespace qor {
namespace {

using testing::ElementsAre;

// Tests how columns of each kind are created, named, computed, removed and read back from a saved
// document. Every test works on the world, experiment and data set that come with Model: it
// creates columns through the data set, edits them, and compares names, parameters or values.
// Calculated columns need a call to Settle between an edit and the look at their values. Names are
// compared in the order of GetStores, so the order of creation matters.
class Kinds : public testing::Test, public Model {
 protected:
  std::vector<std::string> ColumnNames() const {
    std::vector<std::string> names;
    for (const auto& store : dataSet->GetStores())
      names.push_back(store->GetGroup()->GetParams()->name);
    return names;
  }
};

TEST_F(Kinds, ComeBackFromTheDocument) {
  const uint32_t document = experiment->GetId();
  _QorUdmSensorInfo record;
  // The wavelength is set in the document's record only, so finding 450 in the loaded column shows
  // that the record was read.
  record.ocean_optics_wavelength = 450;
  const uint32_t sensorId = qor_udm_sensor_add(document, &record);
  const auto sensor =
      MakeLooseSensor(MakeEntry("", "S", MakeUnits({{"C", 1}, {"F", 1}})), sensorId);
  const auto sensorStore = dataSet->CreateSensorStore(sensor);
  // The column is saved in F, the second unit of the sensor, to differ from the unit that the
  // sensor is given before loading.
  ASSERT_TRUE(world.ChangeUnit(sensorStore->GetColumnId(), "F"));
  ASSERT_TRUE(qor_udm_sensor_set_column(document, sensorId, sensorStore->GetColumnId()));
  const std::vector<std::shared_ptr<DataStore>> others = {
      dataSet->CreateOffsetTimeStore(1.0, kQorUdmTimeUnitSeconds, 0),
      dataSet->CreateWavelengthStore(), dataSet->CreateEventStore("E", "", false)};
  uint32_t x = 0, y = 0;
  dataSet->CreateObjectStores("X", "Y", "m", "m", kQorUdmDirectionX, kQorUdmDirectionY, x, y);
  const uint32_t unbound = dataSet->CreateSensorStore(MakeSensor("U"))->GetColumnId();

  const uint32_t dataSetId = dataSet->GetId();
  // A newer data set had the sensor last.
  const auto newer = world.CreateStoreCollection(nullptr, dataSet.get());
  ASSERT_TRUE(newer->GetSensorStore(sensorId));
  // The older set has to be the latest again, and the newer one gone, so that loading must tie the
  // sensor to a column of the older set.
  ASSERT_TRUE(world.ForceSetLatestDataSet(dataSetId));
  ASSERT_TRUE(world.RemoveOrClearStoreCollection(newer->GetId()));

  // The finder knows one id and returns null for others, so loading can reach the very same sensor
  // object, but none for the column "U".
  world.SetSensorFinder([&](uint32_t id) { return id == sensorId ? sensor : nullptr; });
  world.ClearAll();
  // With the sensor back in C, the F expected below can only come from the document, and loading
  // must pass it on to the sensor too.
  sensor->SetUnit("C", false);
  world.LoadDocument(document);
  // ClearAll emptied the world, so the data set is looked up again by its id; the old pointer
  // would show the state before loading.
  dataSet = world.GetStoreCollectionForDataset(dataSetId);
  ASSERT_TRUE(dataSet);
  const auto loaded = dataSet->GetSensorStore(sensorId);
  ASSERT_TRUE(loaded);
  EXPECT_EQ(loaded->GetSensor(), sensor);
  EXPECT_EQ(loaded->GetGroup()->GetParams()->units, "F");
  EXPECT_EQ(sensor->GetUnits(), "F");
  EXPECT_EQ(loaded->GetGroup()->GetParams()->wavelength, 450);
  EXPECT_TRUE(dataSet->GetOffsetTimeStore());
  EXPECT_TRUE(dataSet->GetWavelengthStore());
  EXPECT_TRUE(dataSet->GetFirstEventStore());
  EXPECT_EQ(dataSet->GetPixelStores().size(), 2u);
  // Without a record of its sensor, a column is as good as typed.
  EXPECT_TRUE(std::dynamic_pointer_cast<ManualStore>(dataSet->GetDataStore(unbound)));
}

TEST_F(Kinds, GateColumnsTakeTheGatesMeasures) {
  CalcStoreConfig config;
  config.name = "Distance";
  config.id = "CC_QPG_DIST";
  config.coefficients = {1.0, 2.0};
  config.expression = "1*2";
  const auto distance = dataSet->CreateCalcStore(config);
  config.id = "CC_QPL_VELOCITY";
  config.coefficients = {};
  // The name is still "Distance" while the id differs, so this becomes "Distance 2": numbers are
  // given by name, not by id.
  const auto velocity = dataSet->CreateCalcStore(config);
  config.id = "CC_OTHER";
  config.name = "Other";
  for (int i = 0; i < 3; ++i) dataSet->CreateCalcStore(config);
  EXPECT_THAT(ColumnNames(),
              ElementsAre("Distance 1", "Distance 2", "Other 1", "Other 2", "Other 3"));

  world.GetConstants().SetInternalConstant("$__gateMotionBarWidth", 0, 0, 0.05);
  world.GetConstants().SetInternalConstant("$__projectileValue", 0, 0, 0.02);
  dataSet->UpdatePhotogateCoeffs();
  // Only the second coefficient follows the gate: {1.0, 2.0} becomes {1.0, 0.05}, the bar width
  // set above. A column without coefficients stays without.
  EXPECT_THAT(distance->GetGroup()->GetParams()->calcCoefficients, ElementsAre(1.0, 0.05));
  EXPECT_TRUE(velocity->GetGroup()->GetParams()->calcCoefficients.empty());

  // Takes away the CC_QPG_ and the CC_QPL_ column alike; the others keep their numbers.
  dataSet->RemoveQPGCalcColumns();
  EXPECT_THAT(ColumnNames(), ElementsAre("Other 1", "Other 2", "Other 3"));
}

TEST_F(Kinds, CentresOfMassAreTheMoviesAffair) {
  struct Average : VideoModel {
    bool LoadDocument(uint32_t, uint32_t) override { return true; }
    double ComputeCenterOfMass(const std::vector<double>& values) override {
      return (values[0] + values[1]) / 2;
    }
  };
  world.SetVideoModel(std::make_unique<Average>());
  const auto a = AddColumn("A", {1, 2, 3}), b = AddColumn("B", {3, 4, 5});
  CalcStoreConfig config;
  config.name = "C";
  // There is no expression here: the equation type sends the values of the dependencies to the
  // video model, a first and b second.
  config.equationType = CalcStoreEq::kCenterOfMass;
  config.dependencies = {a, b};
  const auto center = dataSet->CreateCalcStore(config);
  // Asks for the first calculation of rows 0 to 2. The later edit of b needs no such call, just
  // Settle.
  dataSet->CheckCalcColumns(center->GetColumnId(), 0, 3, true);
  Settle();
  EXPECT_THAT(Values(center), ElementsAre(2, 3, 4));
  Write(b, 1, {8});
  Settle();
  // Row 1 is now (2 + 8) / 2 = 5; the rows around it keep their results.
  EXPECT_THAT(Values(center), ElementsAre(2, 5, 4));
}

TEST_F(Kinds, LongColumnsAreComputedInRuns) {
  std::vector<double> values(10'000);
  for (size_t i = 0; i < values.size(); ++i) values[i] = static_cast<double>(i);
  const auto x = AddColumn("X");
  x->InsertValues(values, 0);
  dataSet->SetRowCount(10'000);
  const auto twice = AddFormula("T", Group(x) << "*" << 2.0);
  Settle();
  for (double& value : values) value *= 2;
  // Exact comparison is fine, as doubling whole numbers below 10,000 brings no rounding.
  EXPECT_EQ(Values(twice), values);
}

TEST_F(Kinds, TypedColumnsStandInForSensors) {
  dataSet->CreateManualXY();
  // A second call must not add another pair.
  dataSet->CreateManualXY();
  EXPECT_THAT(ColumnNames(), ElementsAre("X", "Y"));
  EXPECT_TRUE(dataSet->CanRemoveManualXY());
  // One typed value is enough to make the pair count as used. RemoveManualXY doesn't ask and
  // removes it all the same.
  Write(dataSet->GetStores()[0], 0, {1});
  EXPECT_FALSE(dataSet->CanRemoveManualXY());
  dataSet->RemoveManualXY();
  EXPECT_TRUE(dataSet->GetStores().empty());
}

// ---- constants

TEST_F(Kinds, ConstantsHaveOneNameEach) {
  CalcConstantStore& constants = world.GetConstants();
  pp::VarDictionary g;
  g.Set("name", "g");
  EXPECT_EQ(constants.AddUserConstant(g), 0u);  // no value
  g.Set("value", pp::Var(pp::Var::kNull));
  EXPECT_EQ(constants.AddUserConstant(g), 0u);
  g.Set("value", 9.8);
  const uint32_t id = constants.AddUserConstant(g);
  EXPECT_NE(id, 0u);
  // The name is taken, so the same entry that was accepted a moment ago now gives 0, the sign of
  // refusal.
  EXPECT_EQ(constants.AddUserConstant(g), 0u);
  g.Set("name", "$__x");
  EXPECT_EQ(constants.AddUserConstant(g), 0u);
  // A name with "$__" gets no id and stays out of the user's list, yet its value can be read, here
  // with a channel of numbers that were never set.
  EXPECT_EQ(constants.GetConstant("$__x", 7, 3), 9.8);

  const pp::VarArray list(constants.GetUserConstants());
  ASSERT_EQ(list.GetLength(), 1u);
  const pp::VarDictionary entry(list.Get(0));
  EXPECT_EQ(entry.Get("name").AsString(), "g");
  // Increment, digits and editable were never given: these are the defaults.
  EXPECT_EQ(entry.Get("increment").AsDouble(), 1.0);
  EXPECT_EQ(entry.Get("digits").AsInt(), 3);
  EXPECT_TRUE(entry.Get("editable").AsBool());

  const auto x = AddColumn("X", {1, 2});
  const auto scaled = AddFormula("S", Group(x) << "*" << std::make_shared<Variable>("g"));
  Settle();
  EXPECT_THAT(Values(scaled), ElementsAre(9.8, 19.6));
  // The entry's name is "$__x" by now, so it is the id that picks the constant g. Once it is gone,
  // formulas that use it give NaN.
  g.Set("constantId", static_cast<int32_t>(id));
  EXPECT_TRUE(experiment->DeleteUserConstant(g));
  EXPECT_FALSE(experiment->DeleteUserConstant(g));
  Settle();
  EXPECT_THAT(Values(scaled), ElementsAre(testing::IsNan(), testing::IsNan()));
}

TEST_F(Kinds, DerivativePointsFollowTheSamplingInterval) {
  CalcConstantStore& constants = world.GetConstants();
  // Shorter intervals take more points, so that points times interval stays between 0.28 and 0.4;
  // all counts are odd. An interval of 0 gives 5.
  for (const auto& [interval, points] :
       {std::pair{0.04, 7.0}, {0.02, 15.0}, {0.1, 3.0}, {0.08, 5.0}, {0.0, 5.0}}) {
    constants.SetInternalConstant("$__dcDelta", 4, 0, interval);
    EXPECT_EQ(constants.GetConstant("$__rateBasedDerivativePts", 4, 0), points) << interval;
  }
  // Internal constants need the "$__" in front of their name.
  EXPECT_FALSE(constants.SetInternalConstant("dcDelta", 4, 0, 1));
}

}  // namespace
}  // namespace qor
