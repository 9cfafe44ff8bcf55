/*
 * Checks that the settings of a collection survive in the document, stay with their mode and are
 * told to the client. Where settings are reloaded, one DataCollection saves and a second one on
 * the same experiment loads, so a value can only come back by way of the document. Other tests
 * read the stored constants and data set directly. The last test goes through the controller and
 * reads its settings-changed messages.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/collection/Client.h"
#include "tests/host/log_lines.h"
#include "tests/support/Sensors.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

namespace qor {
namespace {

// Sets the parameters, saves them, and gives back what another engine finds in the document.
template <class Params>
std::string Reload(Experiment& experiment, CollectionMode mode, const Params& params) {
  DataCollection saved(experiment), loaded(experiment);
  // The mode has to be set before the parameters, because parameters of another mode are refused.
  saved.SetMode(mode, false);
  EXPECT_TRUE(saved.SetModeParams(params, true));
  EXPECT_TRUE(loaded.LoadSettings());
  EXPECT_EQ(loaded.GetMode(), mode);
  // Starts with the defaults, so a field that was not loaded shows up as a difference in the text.
  Params result;
  EXPECT_TRUE(loaded.GetModeParams(result));
  return Text(result.GetDictionary());
}

// Data set 0 gives the value kept outside the data sets; another id gives that data set's own
// value, and the two can differ.
double Constant(Experiment& experiment, const char* name, uint32_t dataSetId = 0) {
  return experiment.GetDataWorld().GetConstants().GetConstant(name, dataSetId, 0);
}

TEST(CollectionSettings, SurviveInTheDocument) {
  Client client;
  const auto experiment = client.StartExperiment("{}");

  TimeGraphParams time;
  time.delta = 0.25;
  time.duration = 99;
  time.units = kQorUdmTimeUnitMinutes;
  time.continuous = true;
  time.triggering.enabled = true;
  time.triggering.prestore = 3;
  time.triggering.slope = -2;
  time.triggering.threshold = 1.5;
  std::string expected = Text(time.GetDictionary());
  // Only the direction of the slope is stored, so -2 comes back as -1. The 10 is the length of the
  // text that is replaced; if it were not found, replace would throw.
  expected.replace(expected.find("\"slope\":-2"), 10, "\"slope\":-1");
  EXPECT_EQ(Reload(*experiment, CollectionMode::kTimeBased, time), expected);
  EXPECT_EQ(Constant(*experiment, "$__dcDelta"), 0.25);

  EventsModeParams events;
  events.average = true;
  // Both modes take the same type of parameters, so each has to store and find them under its own
  // name.
  for (const auto mode : {CollectionMode::kEventsWithEntry, CollectionMode::kSelectedEvents})
    EXPECT_EQ(Reload(*experiment, mode, events), Text(events.GetDictionary()));

  DropCountingParams drops;
  drops.delta = 0.3;
  EXPECT_EQ(Reload(*experiment, CollectionMode::kDropCounting, drops), Text(drops.GetDictionary()));
}

TEST(CollectionSettings, KeepTheirDefaultsWhereADocumentHasNone) {
  Client client;
  std::string text = Export(*client.StartExperiment("{}"));
  for (const std::string name : {"MBLCollectionDeltaT", "MBLCollectionMaxDuration"}) {
    const std::string end = "</" + name + ">";
    // Cuts out the whole element, from its opening tag through its closing tag. The search for the
    // closing tag begins at the opening one, and the length is measured from there as well.
    const size_t first = text.find("<" + name + ">");
    ASSERT_NE(first, text.npos);
    text.erase(first, text.find(end, first) + end.size() - first);
  }
  const auto experiment = client.Import(text);
  DataCollection loaded(*experiment);
  ASSERT_TRUE(loaded.LoadSettings());
  TimeGraphParams params;
  ASSERT_TRUE(loaded.GetModeParams(params));
  // Compared with a fresh object and not with numbers, so this still holds when a default changes.
  EXPECT_EQ(params.delta, TimeGraphParams().delta);
  EXPECT_EQ(params.duration, TimeGraphParams().duration);
}

TEST(CollectionSettings, KeepWhatDocumentsKnowOfPhotogates) {
  Client client;
  const auto experiment = client.StartExperiment("{}");
  // Gives back the parameters and not their text, because some fields don't survive the document
  // and are checked one by one.
  const auto reload = [&](const PhotogateTimingParams& params) {
    DataCollection saved(*experiment), loaded(*experiment);
    saved.SetMode(CollectionMode::kPhotogateTiming, false);
    saved.SetModeParams(params, true);
    loaded.LoadSettings();
    PhotogateTimingParams result;
    EXPECT_TRUE(loaded.GetModeParams(result));
    return result;
  };
  PhotogateTimingParams params;
  params.subMode = PhotogateTimingParams::kMotion;
  params.objectId = QorUdmMotionDevice::kUserDefined;
  params.barWidth = 0.7;
  params.barWidthUnits = {"°"};
  params.endAfterTrial = false;
  params.projectileValue = 3;
  const PhotogateTimingParams motion = reload(params);
  EXPECT_EQ(motion.subMode, PhotogateTimingParams::kMotion);
  EXPECT_EQ(motion.objectId, QorUdmMotionDevice::kUserDefined);
  EXPECT_EQ(motion.numEvents, -1);
  EXPECT_STREQ(motion.barWidthUnits.data(), "°");
  EXPECT_FALSE(motion.endAfterTrial);
  // The sub-mode decides which value is stored. Motion writes its bar width, while the projectile
  // value of 3 is left out and its constant stays at 0.05.
  EXPECT_EQ(Constant(*experiment, "$__gateMotionBarWidth"), 0.7);
  EXPECT_EQ(Constant(*experiment, "$__projectileValue"), 0.05);

  params.subMode = PhotogateTimingParams::kProjectile;
  params.barWidthUnits = {"cm"};
  const PhotogateTimingParams projectile = reload(params);
  // This sub-mode is not found again: it loads as kNone, and the unit "cm" comes back as "m".
  EXPECT_EQ(projectile.subMode, PhotogateTimingParams::kNone);
  EXPECT_STREQ(projectile.barWidthUnits.data(), "m");
}

TEST(CollectionSettings, BelongToTheirMode) {
  Client client;
  const auto experiment = client.StartExperiment("{}");
  DataCollection collection(*experiment);
  TimeGraphParams time;
  time.delta = 7;
  // Accepted without a call of SetMode, so a new collection starts out time-based.
  EXPECT_TRUE(collection.SetModeParams(time, false));
  collection.SetMode(CollectionMode::kDropCounting, false);
  time.delta = 8;
  // The 8 is refused and reading fails too, while the 7 set earlier is kept for the time when its
  // mode returns.
  EXPECT_FALSE(collection.SetModeParams(time, false));
  EXPECT_FALSE(collection.GetModeParams(time));
  collection.SetMode(CollectionMode::kTimeBased, false);
  EXPECT_TRUE(collection.GetModeParams(time));
  EXPECT_EQ(time.delta, 7);
  collection.Reset();
  collection.GetModeParams(time);
  EXPECT_EQ(time.delta, TimeGraphParams().delta);
}

TEST(CollectionSettings, NameTheSensorThatStartsARun) {
  Client client;
  const auto experiment = client.StartExperiment("{}");
  DataCollection collection(*experiment);
  std::vector<uint32_t> ids;
  for (int i = 0; i < 3; ++i) {
    _QorUdmSensorInfo info;
    // The document gives the id, and the loose sensor gets the same one, so the stored trigger and
    // the collection speak of the same sensor.
    ids.push_back(qor_udm_sensor_add(experiment->GetId(), &info));
    collection.AddSensor(MakeLooseSensor(MakeEntry("", ""), ids.back()));
  }
  // 0 means that no sensor has been chosen.
  EXPECT_EQ(collection.GetTriggerSensor(), 0u);
  TimeGraphParams params;
  // Neither choice is the first sensor, which could be a fallback, and the second pass shows that
  // a later choice replaces an earlier one.
  for (const uint32_t id : {ids[2], ids[1]}) {
    params.triggering.sensor = id;  // also while the trigger is off
    EXPECT_TRUE(collection.SetModeParams(params, true));
    EXPECT_EQ(collection.GetTriggerSensor(), id);
  }
}

TEST(CollectionSettings, GoIntoTheDataSetOfARun) {
  Client client;
  const auto experiment = client.StartExperiment("{}");
  const uint32_t dataSetId = experiment->GetDataWorld().GetLatestStoreCollection()->GetId();
  DataCollection collection(*experiment);
  TimeGraphParams params;
  params.delta = 0.125;
  collection.SetModeParams(params, false);
  // Saves into the data set alone: its constant becomes 0.125, while the one outside the data sets
  // keeps 0.5. The value 0.125 is exact in binary, so it can be compared without a tolerance.
  EXPECT_TRUE(collection.SaveSettings(false));
  _QorUdmMBLBrainInfo stored;
  ASSERT_TRUE(qor_udm_dataset_mbl_brain_get_info(experiment->GetId(), dataSetId, &stored));
  EXPECT_EQ(stored.delta_t, 0.125);
  // Gives back what the query filled in, so it has to come after the last use of stored.
  qor_udm_mbl_brain_info_destroy(&stored);
  EXPECT_EQ(Constant(*experiment, "$__dcDelta", dataSetId), 0.125);
  EXPECT_EQ(Constant(*experiment, "$__dcDelta"), 0.5);
}

TEST(SettingsChanged, TellsModeAndParameters) {
  Client client;
  const auto experiment = client.StartExperiment("{}");
  const auto controller = experiment->GetController();
  // Also takes the message of the start, which would otherwise count as a change below.
  EXPECT_THAT(Text(client.Take("settings-changed").at(0)),
              HasSubstr(R"("dataMarksEnabled":false)"));
  // Mode and parameters together must give exactly one message. With another number the result is
  // text such as "2 changes", which fails the match and shows the number.
  const auto change = [&](CollectionMode mode, const auto& params) {
    controller->SetCollectionMode(mode);
    EXPECT_TRUE(controller->SetParams(params));
    const auto changes = client.Take("settings-changed");
    return changes.size() == 1 ? Text(changes[0]) : std::to_string(changes.size()) + " changes";
  };
  EXPECT_THAT(change(CollectionMode::kTimeBased, TimeGraphParams()),
              HasSubstr(R"("mode":"time-based","params":{"continuous":false,"dataMarksEnabled":)"));
  EXPECT_THAT(change(CollectionMode::kSelectedEvents, EventsModeParams()),
              HasSubstr(R"("mode":"selected-events","params":{"average":false,"delta":0.25})"));
  EXPECT_THAT(change(CollectionMode::kDropCounting, DropCountingParams()),
              HasSubstr(R"("mode":"drop-counting","params":{"delta":0.1})"));
  EXPECT_THAT(change(CollectionMode::kPhotogateTiming, PhotogateTimingParams()),
              HasSubstr(R"("mode":"photogate-timing","params":{)"));
  // The mode is still photogate timing, so these are refused. A refusal sends no message, and
  // neither does a change of mode alone, as the empty list shows.
  EXPECT_FALSE(controller->SetParams(TimeGraphParams()));
  controller->SetCollectionMode(CollectionMode::kFullSpectrum);
  EXPECT_EQ(Text(controller->GetDCParamsDict()), R"({"mode":"full-spectrum"})");
  EXPECT_THAT(client.Take("settings-changed"), SizeIs(0));

  SetApplicationTypeByName("XJ");
  controller->SettingsChanged();
  EXPECT_THAT(Text(client.Take("settings-changed").at(0)), HasSubstr(R"("specMode":"absorbance")"));
  // No message comes outside an experiment, nor inside one under the type "YV".
  controller->SetInExperiment(false);
  controller->SettingsChanged();
  SetApplicationTypeByName("YV");
  controller->SetInExperiment(true);
  controller->SettingsChanged();
  EXPECT_THAT(client.Take("settings-changed"), SizeIs(0));
}

}  // namespace
}  // namespace qor
