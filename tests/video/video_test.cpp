/*
 * Tests video analysis through a whole experiment, from points marked in a film to the columns
 * computed from them. A test enters points as film time, x and y in pixels, changes settings such
 * as scale, axes, masses or speed, and reads the resulting columns by name. Reading first supplies
 * the formula trees that the client would send and then brings the calculated columns up to date.
 * Many checks run again after the experiment has been exported and imported, which replaces it, so
 * stores are looked up anew while object ids are kept.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <random>
#include <sstream>

#include "src/collection/DataCollectionController.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/TimeStore.h"
#include "src/sensors/CalcColumnInfo.h"
#include "src/video/VideoAnalysis.h"
#include "tests/experiment/Laboratory.h"

namespace qor {
namespace {

using testing::Contains;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;
using testing::UnorderedElementsAre;

// Gives each test a configured experiment with its first object, and helpers that find columns by
// name. The helpers go through the current experiment, so they also work after Reopen.
class Video : public testing::Test {
 protected:
  Video() {
    // Set for each test, since one of them switches to another application.
    SetApplicationTypeByName("YV");
    experiment = laboratory.Factory().NewExperiment();
    experiment->Configure(Json("{}"));
    first = Model().GetObjectIds().at(0);
  }

  VideoAnalysis& Model() const { return experiment->GetVideoAnalysis(); }

  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    for (const auto& store : Model().GetStoreCollection()->GetStores())
      names.push_back(store->GetGroup()->GetParams()->name);
    return names;
  }

  // Relies on Names listing the stores in the order of the collection. For an unknown name the
  // index equals the size, and at() throws.
  std::shared_ptr<DataStore> Store(const std::string& name) const {
    const std::vector<std::string> names = Names();
    return Model().GetStoreCollection()->GetStores().at(std::ranges::find(names, name) -
                                                        names.begin());
  }

  std::string Unit(const std::string& name) const {
    return Store(name)->GetGroup()->GetParams()->units;
  }

  // Sends the tree of each formula that waits for one, as the client does.
  void Parse() const {
    for (const auto& store : Model().GetStoreCollection()->GetDataStores<CalcStore>()) {
      DataGroupParams params = *store->GetGroup()->GetParams();
      // A formula that has its tree already is left alone, so calling this repeatedly does no
      // harm.
      if (!store->GetEquation()->IsEmpty()) continue;
      FunctionCall call;
      // Only the function's name is taken from the text. The arguments come from the list of
      // groups, in its order: "f(A, B)" with the groups 7 and 9 becomes a call of f with the
      // columns 7 and 9.
      call.name = params.calcCustomEquation.substr(0, params.calcCustomEquation.find('('));
      for (const unsigned group : params.calcDependentGroups)
        call.arguments.push_back(Expression() << group);
      params.expression = Expression(std::make_shared<Function>(call.name, call.arguments));
      params.calcEquation =
          GetEqTypeFromFunctionName(GetFunctionNameFromEqType(params.calcEquation), true);
      params.calcCustomEqNeedsParsing = false;
      experiment->GetDataWorld().UpdateGroupCalcParams(store->GetGroupId(), params);
    }
  }

  // The order matters: a formula without its tree can't be computed, so the trees are sent before
  // the update, and the values are read last. There is one value for each row of the data set.
  std::vector<double> Values(const std::string& name) const {
    Parse();
    const auto dataSet = Model().GetStoreCollection();
    dataSet->PerformCalcColumnUpdate();
    std::vector<double> values(dataSet->GetRowCount());
    Store(name)->ReadValues(0, values, false);
    return values;
  }

  // Stores and data sets fetched earlier belong to the old experiment. Take ids or names across
  // this call, not pointers.
  void Reopen() {
    experiment = laboratory.Import(Export(*experiment));
    ASSERT_TRUE(experiment);
  }

  Laboratory laboratory;
  std::shared_ptr<Experiment> experiment;
  uint32_t first = 0;
};

TEST_F(Video, ANewExperimentHasOneMovieAndOneObjectHoweverOftenItStarts) {
  // The fixture has configured it once already; the second time must not add another movie, object
  // or column.
  experiment->Configure(Json("{}"));
  EXPECT_THAT(Names(), ElementsAre("Time", "X", "Y", "X Velocity", "Y Velocity"));
  EXPECT_EQ(qor_udm_page_movie_count(experiment->GetId()), 1);
  const auto objects = Model().GetObjects();
  ASSERT_THAT(objects, SizeIs(1));
  EXPECT_EQ(objects[0].id, first);
  EXPECT_EQ(objects[0].properties.name, "Object 1");
  EXPECT_EQ(objects[0].properties.mass, 1);
  EXPECT_EQ(objects[0].properties.massUnits, "g");
}

TEST_F(Video, ScaleOriginAndRotationHoldForLaterObjectsAndAfterReopening) {
  Model().UpdateObjectValues(first, {{3.0, 200, 50}});
  Model().SetCoordinateMode(VACoordinateMode::POLAR);
  double factor = 0;
  // Half a unit over 100 pixels is 0.005 per pixel, so the x of 200 pixels becomes 1.0. The unit
  // stays px until it is set separately.
  ASSERT_TRUE(Model().SetVideoScale(0.5, 0, 0, 100, 0, factor));
  EXPECT_EQ(factor, 0.005);
  EXPECT_THAT(Values("X"), ElementsAre(1.0));
  EXPECT_EQ(Unit("X Velocity"), "px/s");
  for (const std::string unit : {"m", "cm"}) {
    ASSERT_TRUE(Model().SetVideoScaleUnits(unit));
    EXPECT_THAT((std::vector{Unit("Y"), Unit("X Velocity"), Unit("r"), Unit("r Velocity"),
                             Unit("θ Velocity")}),
                ElementsAre(unit, unit + "/s", unit, unit + "/s", "rad/s"));
  }
  // Both ends are the same point, so there is no length to divide by. The call succeeds with the
  // factor -1, and the values keep the earlier scale.
  ASSERT_TRUE(Model().SetVideoScale(2, 10, 10, 10, 10, factor));
  EXPECT_EQ(factor, -1);
  EXPECT_THAT(Values("X"), ElementsAre(1.0));
  Model().SetVideoScale(0.5, 0, 0, 100, 0, factor);

  Model().SetOrigin(5, 5);
  Model().SetAxisRotation(std::numbers::pi / 2);
  // Replaces the first origin, also after the rotation has been set.
  Model().SetOrigin(-20, 10);
  // Created after all settings, to show that a later object gets them too.
  Model().UpdateObjectValues(Model().CreateObject(" 2"), {{3.0, 200, 50}});
  for (const bool reopened : {false, true}) {
    if (reopened) Reopen();
    for (const std::string suffix : {"", " 2"}) {
      // From the origin (-20, 10) the point is 220 and 40 pixels away, or 1.1 and 0.2 when scaled.
      // The quarter turn makes X the negated y, -0.2, and Y the x, 1.1.
      EXPECT_THAT(Values("X" + suffix), ElementsAre(DoubleNear(-0.2, 1e-12))) << reopened;
      EXPECT_THAT(Values("Y" + suffix), ElementsAre(DoubleNear(1.1, 1e-12))) << reopened;
      EXPECT_THAT(Values("r" + suffix), ElementsAre(DoubleNear(std::hypot(0.2, 1.1), 1e-12)));
    }
  }
  // The settings affect only the columns; the marked pixels and the film time stay as entered.
  EXPECT_EQ(Text(Model().GetSourcePixels(first)), "[[200,50]]");
  EXPECT_EQ(Text(Model().GetFrameTimes()), "[3]");
}

TEST_F(Video, TheCsvHasTheNumbersThatTheTableShows) {
  double factor = 0;
  Model().UpdateObjectValues(first, {{3.0, 200, 50}, {3.5, 100, 30}});
  // Two metres over 4 pixels give 0.5 per pixel.
  ASSERT_TRUE(Model().SetVideoScale(2, 0, 0, 4, 0, factor) && Model().SetVideoScaleUnits("m"));
  ASSERT_TRUE(Model().SetOrigin(100, 10) && Model().SetAxisRotation(std::numbers::pi / 2));
  ASSERT_TRUE(Model().SetFrameRateMultiplier(0.5));
  for (const bool reopened : {false, true}) {
    SCOPED_TRACE(reopened);
    if (reopened) Reopen();
    std::istringstream csv(Export(*experiment, R"({"format": "csv", "columnSeparator": " "})"));
    std::string headings;
    std::getline(csv, headings);
    EXPECT_THAT(headings, HasSubstr(":Time(s)\" "));
    EXPECT_THAT(headings, HasSubstr(":X(m)\" "));
    // Two rows of Time, X and Y. The point (200, 50) is (100, 40) from the origin, scaled (50,
    // 20), turned (-20, 50). The second one, (100, 30), gives (0, 20), (0, 10) and (-10, 0), and
    // its half second in the film counts as 0.25.
    for (const double shown : {0.0, -20.0, 50.0, 0.25, -10.0, 0.0}) {
      double exported = NAN;
      csv >> exported;
      EXPECT_NEAR(exported, shown, 1e-9);
    }
  }
}

TEST_F(Video, PointsOutliveLaterDataSetsHoweverOftenTheyAreSaved) {
  Model().UpdateObjectValues(first, {{3.0, 200, 50}, {4.0, 210, 60}});
  // Noted before the second data set exists, so that the first one can be found by its id
  // afterwards.
  const uint32_t dataSetId = Model().GetStoreCollection()->GetId();
  experiment->GetDataWorld().CreateStoreCollection(nullptr, Model().GetStoreCollection().get());
  // Each round saves what the round before has loaded, so a loss that needs several savings shows
  // as well.
  for (int saving = 0; saving < 3; ++saving) {
    Reopen();
    const auto dataSet = experiment->GetDataWorld().GetStoreCollectionForDataset(dataSetId);
    const auto x = dataSet->GetPixelStore(first, kQorUdmDirectionX);
    const auto y = dataSet->GetPixelStore(first, kQorUdmDirectionY);
    ASSERT_TRUE(x && y);
    EXPECT_EQ(x->_GetNth(1), 210);
    EXPECT_EQ(y->_GetNth(1), 60);
  }
}

TEST_F(Video, SlowMotionHoldsForEveryDataSetAlsoAfterReopening) {
  Model().UpdateObjectValues(first, {{3.0, 200, 50}, {4.0, 210, 60}});
  const uint32_t dataSetId = Model().GetStoreCollection()->GetId();
  experiment->GetDataWorld().CreateStoreCollection(nullptr, Model().GetStoreCollection().get());
  ASSERT_TRUE(Model().SetFrameRateMultiplier(0.5));
  for (const bool reopened : {false, true}) {
    if (reopened) Reopen();
    const auto dataSet = experiment->GetDataWorld().GetStoreCollectionForDataset(dataSetId);
    // The second point is one second after the first in the film, and at half speed that counts as
    // 0.5. The multiplier was set after the second data set was made, yet must hold in the first.
    EXPECT_EQ(dataSet->GetTimeStore()->_GetNth(1), 0.5) << reopened;
  }
}

TEST_F(Video, APointThatIsMovedAlongATurnedAxisIsToldWithBothCoordinates) {
  Model().UpdateObjectValues(first, {{3.0, 200, 50}});
  ASSERT_TRUE(Model().SetAxisRotation(std::numbers::pi / 2));
  // Sends and discards the reports of the preparation, so that those collected below come from the
  // move alone.
  experiment->GetController()->FlushRows();
  laboratory.Take();
  Model().GetStoreCollection()->UpdateStoreCells(Store("X")->GetColumnId(), {{0, 300.0}});
  experiment->GetController()->FlushRows();
  std::string told;
  for (const pp::Var& report : laboratory.Take("dw:data-column-values-updated"))
    told += Text(report);
  const std::string column = "\"columnId\":" + std::to_string(Store("Y")->GetColumnId());
  // The comma ends the number: without it, column 5 would also be found in 51.
  EXPECT_THAT(told, HasSubstr(column + ","));
}

TEST_F(Video, TimesThatAreTypedShowAsAfterReopening) {
  const auto dataSet = Model().GetStoreCollection();
  // Row 0 comes last on purpose. Times count from the first row, so 5, 6 and 8 show as 0, 1 and 3,
  // and the rows entered before it must follow.
  dataSet->UpdateStoreCells(dataSet->GetTimeStore()->GetColumnId(), {{1, 6.0}, {2, 8.0}, {0, 5.0}});
  EXPECT_THAT(Values("Time"), ElementsAre(0, 1, 3));
  Reopen();
  EXPECT_THAT(Values("Time"), ElementsAre(0, 1, 3));
}

TEST_F(Video, TheCenterOfMassIsComputedInTheGraphingApplicationToo) {
  const uint32_t second = Model().CreateObject(" 2");
  Model().UpdateObjectProps(first, {"", 2, "g"});
  Model().UpdateObjectProps(second, {"", 6, "g"});
  Model().UpdateObjectValues(first, {{0, 1, 0}});
  Model().UpdateObjectValues(second, {{0, 5, 0}});
  VACenterOfMassColumns columns;
  ASSERT_TRUE(Model().EnableCenterOfMass(columns));

  SetApplicationTypeByName("KB");
  Reopen();
  // Striking the only row empties the result, and restoring it demands a new computation, so the 4
  // below can't simply be a value from the document: (2 * 1 + 6 * 5) / 8.
  experiment->GetDataWorld().StrikeRows(0, true, 0, 1);
  EXPECT_THAT(Values("X CoM"), ElementsAre(testing::IsNan()));
  experiment->GetDataWorld().UnstrikeAllRows();
  EXPECT_THAT(Values("X CoM"), ElementsAre(4));
}

TEST_F(Video, TheCenterOfMassFollowsMassesAndObjectsAlsoAfterReopening) {
  VACenterOfMassColumns columns;
  // One object isn't enough for a center of mass.
  EXPECT_FALSE(Model().EnableCenterOfMass(columns));
  const uint32_t second = Model().CreateObject(" 2");
  Model().UpdateObjectProps(first, {"", 2, "kg"});
  Model().UpdateObjectProps(second, {"", 500, "g"});
  Model().UpdateObjectValues(first, {{0, 1, 0}});
  Model().UpdateObjectValues(second, {{0, 4, 0}});
  ASSERT_TRUE(Model().EnableCenterOfMass(columns));
  // Refused because it is on already.
  EXPECT_FALSE(Model().EnableCenterOfMass(columns));
  EXPECT_EQ(columns.xColumnId, Store("X CoM")->GetColumnId());
  // The units of mass are converted: 2 kg at 1 and 0.5 kg at 4 give (2 + 2) / 2.5 = 1.6. With 2 kg
  // each it is (2 + 8) / 4 = 2.5.
  EXPECT_THAT(Values("X CoM"), ElementsAre(1.6));
  Model().UpdateObjectProps(second, {"", 2, "kg"});
  EXPECT_THAT(Values("X CoM"), ElementsAre(2.5));
  EXPECT_EQ(Model().GetObjects().at(1).properties.name, "Object 2");

  // Added while the center of mass is on and saved without a point. Its point follows after
  // reopening, and must count: (2 * 1 + 2 * 4 + 4 * 7.5) / 8 = 5.
  const uint32_t third = Model().CreateObject(" 3");
  Model().UpdateObjectProps(third, {"", 4, "kg"});
  Reopen();
  const auto announced = laboratory.Take("dw:data-video-updated");
  ASSERT_THAT(announced, SizeIs(1));
  EXPECT_THAT(Text(pp::VarDictionary(announced[0]).Get("centerOfMass")),
              HasSubstr("\"enabled\":true"));
  Model().UpdateObjectValues(third, {{0, 7.5, 0}});
  EXPECT_THAT(Values("X CoM"), ElementsAre(5.0));

  Model().SetCoordinateMode(VACoordinateMode::POLAR);
  EXPECT_THAT(Names(), Contains("θ CoM Velocity"));
  // Must remove the polar columns of the center of mass along with the rectangular ones.
  ASSERT_TRUE(Model().DisableCenterOfMass());
  EXPECT_THAT(Names(), Not(Contains(HasSubstr("CoM"))));
}

TEST_F(Video, SwitchesLeaveEachColumnOnceWhetherOrNotTheClientHasParsed) {
  const auto dataSet = Model().GetStoreCollection();
  const auto typed = dataSet->CreateManualStore("Typed", "", false, true);
  // A column that a user has made. The switches below must neither remove it nor take it for one
  // of theirs.
  Model().CreateAccelerationColumn(typed->GetColumnId(), "Own");
  for (const bool parses : {false, true}) {
    SCOPED_TRACE(parses);
    // Takes the result of a switch only so that it can be wrapped around the call. In the first
    // round the formulas stay without trees, in the second they get them after each step.
    const auto after = [&](auto) { parses ? Parse() : void(); };
    after(Model().EnableAccelerationColumns());
    for (const auto mode :
         {VACoordinateMode::POLAR, VACoordinateMode::RECTANGULAR, VACoordinateMode::POLAR}) {
      Model().SetCoordinateMode(mode);
      after(mode);
    }
    after(Model().UpdateObjectProps(first, {"Ball"}));
    EXPECT_THAT(Names(), UnorderedElementsAre(
                             "Time", "Typed", "Own", "X Ball", "Y Ball", "X Ball Velocity",
                             "Y Ball Velocity", "X Ball Acceleration", "Y Ball Acceleration",
                             "r Ball", "θ Ball", "r Ball Velocity", "θ Ball Velocity",
                             "r Ball Acceleration", "θ Ball Acceleration"));
    EXPECT_TRUE(Model().DisableAccelerationColumns());
    Model().SetCoordinateMode(VACoordinateMode::RECTANGULAR);
    EXPECT_THAT(Names(), UnorderedElementsAre("Time", "Typed", "Own", "X Ball", "Y Ball",
                                              "X Ball Velocity", "Y Ball Velocity"));
  }

  // The document doesn't say that acceleration is on while its arrows are hidden.
  Model().EnableAccelerationColumns();
  const std::vector<std::string> names = Names();
  Reopen();
  Model().EnableAccelerationColumns();
  // Compares the order too, not just the set of names.
  EXPECT_EQ(Names(), names);
}

TEST_F(Video, AThrownBallFallsWithG) {
  constexpr double kG = 9.81;
  std::vector<std::vector<double>> points;
  for (int frame = 0; frame < 45; ++frame) {
    // A film of 30 frames per second that starts at 12 s, with 200 pixels to the metre and whole
    // pixels, as a click gives them.
    const double t = frame / 30.0;
    points.push_back({12 + t, std::round(200 * 3 * t), std::round(200 * (7 * t - kG / 2 * t * t))});
  }
  // Points may be marked in any order. The fixed seed makes a failure repeatable.
  std::shuffle(points.begin(), points.end(), std::mt19937(1));
  double factor = 0;
  Model().SetVideoScale(1, 0, 0, 0, 200, factor);
  Model().EnableAccelerationColumns();
  for (const auto& point : points) {
    ASSERT_TRUE(Model().UpdateObjectValues(first, {point}));
    // Computes after each point and ignores the values, so the final column results from many
    // small updates instead of a single one.
    Values("Y Acceleration");
  }
  const auto mean = [&] {
    const std::vector<double> values = Values("Y Acceleration");
    // Averages the 33 middle rows of 45. Rounding to pixels of 5 mm can shift a plain second
    // difference at this frame rate by up to 9 m/s², so single values say little.
    return std::accumulate(values.begin() + 6, values.end() - 6, 0.0) / (values.size() - 12);
  };
  EXPECT_NEAR(mean(), -kG, 0.02 * kG);
  // The earliest point is the zero of time, whenever it was entered.
  EXPECT_EQ(Values("Time").front(), 0);

  // Filmed in slow motion, half as fast.
  ASSERT_TRUE(Model().SetFrameRateMultiplier(0.5));
  // Halved times make accelerations four times as large. The tolerance grows with them and is
  // still 2%.
  EXPECT_NEAR(mean(), -4 * kG, 0.08 * kG);
  Reopen();
  EXPECT_NEAR(mean(), -4 * kG, 0.08 * kG);
  double inVideo = 0;
  // Backwards from the column to the film: 0.5 / 0.5 + 12 = 13.
  EXPECT_TRUE(Model().ConvertVideoTime(true, 0.5, inVideo));
  EXPECT_EQ(inVideo, 13);
  // Points are removed by film time. The first one goes, so the next must become the new zero.
  EXPECT_TRUE(Model().RemoveObjectPoint(first, 12));
  EXPECT_THAT(Values("Time"), testing::AllOf(SizeIs(44), Contains(0.0)));
}

TEST_F(Video, DisplaySettingsAreStoredEachByItself) {
  EXPECT_TRUE(Model().SetVideoTrimRange(3, 40) && Model().SetSelectedVideoFrame(7) &&
              Model().SetFrameAdvanceMultiplier(2) && Model().SetVideoShowTrails(true) &&
              Model().SetVideoVisibilty(true) &&
              Model().SetVectorDisplay({.velocityState = 2, .velocityColor = "#123456"}));
  // Read only after all settings are made, so that a setter which overwrites another's field is
  // noticed.
  _QorUdmMovieInfo* movie = Model().GetUdmMovieInfo(Model().GetVideoId(), 0);
  ASSERT_TRUE(movie);
  EXPECT_TRUE(movie->trim_start_frame == 3 && movie->trim_end_frame == 40 &&
              movie->selected_frame == 7 && movie->frame_advance_multiplier == 2 &&
              movie->toggle_trails && movie->visible && movie->vectors.velocity_state == 2);
  EXPECT_STREQ(movie->vectors.velocity_color, "#123456");
  // The caller owns this copy and has to free it.
  qor_udm_movie_info_free(movie);

  EXPECT_TRUE(Model().ChangeObjectTraceColor(first, "#ff0000"));
  EXPECT_TRUE(Model().IsObjectTraceColorColumn(Store("Y")->GetColumnId()));
  EXPECT_FALSE(Model().IsObjectTraceColorColumn(Store("X")->GetColumnId()));

  // Without its movie, selecting a frame fails, while hiding the video still succeeds and the unit
  // is px.
  qor_udm_page_movie_remove(experiment->GetId(), Model().GetVideoId());
  EXPECT_FALSE(Model().SetSelectedVideoFrame(1));
  EXPECT_TRUE(Model().SetVideoVisibilty(false));
  EXPECT_EQ(Model().GetScaleUnits(), "px");
}

}  // namespace
}  // namespace qor
