/*
 * Checks which stored record a sensor ends up with when a document is loaded, given up, updated or
 * made by an older application. A test attaches sensors to fake channels, opens another document,
 * fills it and then lets the world match the two. OpenDocument changes the document that AddRecord
 * and AddSource write to, so it has to come before them, and LoadDocument follows once the records
 * and the device's new source are in place.
 */
#include <gmock/gmock.h>

#include "tests/sensors/World.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace qor {
namespace {

constexpr uint32_t kHandheld = 3;
// Differs in two ways from what a force sensor starts with, lb instead of N and a reversed sign,
// so the sensor itself shows whether this record reached it.
constexpr _QorUdmSensorInfo kReversedPounds{.id_name = "FOR",
                                            .reverse = true,
                                            .calibration_pretty_units = "N",
                                            .conversion_base_unit = "lb"};

struct NewerChannel : FakeChannel {
  using FakeChannel::FakeChannel;
  bool IsHXL() const override { return true; }
};

class Documents : public World {
 protected:
  uint32_t AddColumn() {
    const _QorUdmDatasetInfo dataSet;
    _QorUdmDatacolumnInfo column;
    const uint32_t id =
        qor_udm_datacolumn_add(Document(), qor_udm_dataset_add(Document(), &dataSet), &column);
    EXPECT_NE(id, 0u);
    return id;
  }

  const std::shared_ptr<FakeDevice> device = AddDevice("HXL-FOR");
};

TEST_F(Documents, ALoadedOneGivesSensorsTheirRecordsAndLeavesTheOpenOneAlone) {
  const auto first = Attach(device->AddChannel(), force);
  const auto second = Attach(device->AddChannel(), force);
  const uint32_t open = Document();
  const std::string before = TextOf(open);
  const uint32_t firstId = first->GetId();
  observer->Take();

  const uint32_t loaded = OpenDocument();
  // Three records that don't fit come first, so the right one has to be found by its name and not
  // by its place.
  AddRecord({.id_name = "TMP"});
  AddRecord({.id_name = "TMP"});
  AddRecord({.id_name = "TMP"});
  const uint32_t id = AddRecord(kReversedPounds);
  device->SetSourceId(AddSource("HXL-FOR"));
  ASSERT_TRUE(world.LoadDocument(loaded));
  EXPECT_EQ(first->GetRecord(), (Sensor::Record{loaded, id}));
  EXPECT_EQ(first->GetUnits(), "lb");
  EXPECT_EQ(RecordOf(*second)->source_id, device->GetSourceId());
  EXPECT_THAT(observer->Take(), ElementsAre("Force was " + std::to_string(firstId), testing::_));
  EXPECT_EQ(TextOf(open), before);

  ASSERT_TRUE(world.LoadDocument(loaded));  // a reversal isn't applied twice
  EXPECT_TRUE(first->GetReversed());
  // One reversal turns 2 into -2; a second would bring back 2.
  EXPECT_EQ(first->GetCalibration()->CalibrateVolts(2), -2);
  EXPECT_THAT(observer->Take(), IsEmpty());
}

TEST_F(Documents, OneThatIsGivenUpGivesEverythingBack) {
  const auto sensor = Attach(device->AddChannel(), force);
  const Sensor::Record record = sensor->GetRecord();
  const uint32_t sourceId = device->GetSourceId();
  const auto restore = world.RememberSensors();

  OpenDocument();
  AddRecord(kReversedPounds);
  device->SetSourceId(AddSource("HXL-FOR"));
  world.LoadDocument(Document());
  ASSERT_EQ(sensor->GetUnits(), "lb");
  // Attached after the state was remembered, so restore() can't know it. EnterNewcomers has to
  // report it and give it a record in the old document.
  const auto latecomer = Attach(device->AddChannel(), force);

  host->document = record.documentId;
  restore();
  EXPECT_EQ(sensor->GetRecord(), record);
  EXPECT_EQ(sensor->GetUnits(), "N");
  EXPECT_FALSE(sensor->GetReversed());
  EXPECT_EQ(sensor->GetCalibration()->CalibrateVolts(2), 2);
  EXPECT_EQ(device->GetSourceId(), sourceId);
  EXPECT_THAT(world.EnterNewcomers(), ElementsAre(latecomer));
  EXPECT_EQ(latecomer->GetRecord().documentId, record.documentId);
}

// The first channel leaves the record for channel 1 alone, because that has auto id 8 while the
// force sensor has 7, and falls back to the FOR record of another source. The second channel finds
// its record by channel 2 and auto id 7, although the name there is a different one.
TEST_F(Documents, ASensorOfTheNewerFamilyIsKnownByItsChannel) {
  const uint32_t source = device->GetSourceId();
  const uint32_t second =
      AddRecord({.source_id = source, .channel = 2, .id_name = "other", .auto_id = 7});
  AddRecord({.source_id = source, .channel = 1, .id_name = "FOR", .auto_id = 8});
  const uint32_t foreign =
      AddRecord({.source_id = AddSource("HXL-CART"), .channel = 5, .id_name = "FOR"});
  EXPECT_EQ(Attach(device->AddChannel<NewerChannel>(), force)->GetId(), foreign);
  EXPECT_EQ(Attach(device->AddChannel<NewerChannel>(), force)->GetId(), second);
}

TEST_F(Documents, LikeSensorsKeepToTheirOwnColumnsInWhateverOrderTheyCome) {
  const auto twin = AddDevice("HXL-FOR");
  const std::vector<FakeChannel*> channels{&device->AddChannel(), &device->AddChannel(),
                                           &twin->AddChannel()};
  const auto addRecords = [&] {
    std::vector<uint32_t> ids;
    for (const FakeChannel* channel : channels)
      ids.push_back(AddRecord({.source_id = channel->GetSourceId(),
                               .column_id = AddColumn(),
                               .channel = static_cast<uint32_t>(channel->GetChannel()),
                               .id_name = "FOR"}));
    return ids;
  };
  const auto idsOfSensors = [&] {
    std::vector<uint32_t> ids;
    for (const FakeChannel* channel : channels) ids.push_back(channel->GetSensor()->GetId());
    return ids;
  };
  const std::vector<uint32_t> ids = addRecords();
  // Attaching backwards shows that source and channel decide, not the order of arrival.
  for (const int index : {2, 1, 0}) Attach(*channels[index], force);
  EXPECT_EQ(idsOfSensors(), ids);

  OpenDocument();
  for (const auto& each : {twin, device}) each->SetSourceId(AddSource("HXL-FOR"));
  const std::vector<uint32_t> loadedIds = addRecords();
  world.LoadDocument(Document());
  EXPECT_EQ(idsOfSensors(), loadedIds);

  // On another channel a sensor continues the first column that is free.
  for (FakeChannel* channel : channels) channel->DetachSensor();
  EXPECT_EQ(Attach(device->AddChannel(), force)->GetId(), loadedIds[0]);
}

TEST_F(Documents, ASensorLeavesTheColumnOfALikeOneThatIsYetToCome) {
  world.SetSensorAutoConnectDisabled(true);  // the test attaches them
  FakeChannel& channel = device->AddChannel(force);
  // This record belongs to a sensor whose device gets connected before the sensor is attached. The
  // sensor of the other device would fit by name, yet must get a different record, or the rightful
  // one would find its own taken.
  const uint32_t id = AddRecord({.source_id = device->GetSourceId(),
                                 .column_id = AddColumn(),
                                 .channel = 1,
                                 .id_name = "FOR"});
  ASSERT_TRUE(device->Connect(true));
  EXPECT_NE(Attach(AddDevice("HXL-FOR")->AddChannel(force), force)->GetId(), id);
  EXPECT_EQ(Attach(channel, force)->GetId(), id);
  world.SetSensorAutoConnectDisabled(false);
}

TEST_F(Documents, OlderOnesNameSensorsOtherwiseWithoutSpoilingTheNext) {
  using enum ApplicationType;
  const struct {
    ApplicationType application;
    uint32_t creator;
    const char* version;
    const char* matches;
  } kCases[] = {
      {kKelbrin, kQorUdmAppKelbrin, "4.3.1-801", "Force"},
      {kKelbrin, kQorUdmAppKelbrin, "4.3.1-802", "FOR"},
      {kKelbrin, kQorUdmAppRamsett, "4.3.0.900", "Force"},
      {kKelbrin, kQorUdmAppKelbrin, "4.10", "FOR"},
      {kRamsett, kQorUdmAppRamsett, "4.3.0-804", "Force"},
      {kRamsett, kQorUdmAppRamsett, "4.3.0-805", "FOR"},
      {kRamsett, kQorUdmAppRamsett, "3", "Force"},
      {kLowdry, kQorUdmAppKelbrin, "3", "FOR"},
      {kLowdry, kHandheld, "9", "HXL-FOR"},
      {kTennor, kHandheld, "9", "FOR"},
  };
  const auto sensor = Attach(device->AddChannel(), force);
  for (const auto& test : kCases) {
    SetApplicationType(test.application);
    OpenDocument(test.creator, test.version);
    // One sensor goes through all the cases and each document offers all three names, so a name
    // left over from the case before would show as a wrong match.
    for (const char* name : {"FOR", "Force", "HXL-FOR"}) AddRecord({.id_name = name});
    world.LoadDocument(Document());
    EXPECT_STREQ(RecordOf(*sensor)->id_name, test.matches) << &test - kCases;
  }
}

TEST_F(Documents, AnOlderOneIsUpdatedOnceAllItsSensorsAreThere) {
  SetApplicationType(ApplicationType::kKelbrin);
  EXPECT_FALSE(world.UpdateDocument(Document()));
  const uint32_t document = OpenDocument(kQorUdmAppKelbrin, "4.0");
  AddRecord({.id_name = "Unused"});
  // This record has a column, so the update waits until its sensor is there. The one without a
  // column holds nothing up and is dropped by the update, which takes the count from 2 to 1.
  AddRecord(
      {.column_id = AddColumn(), .id_name = "Force", .calibration_id_name = "spec_fluorescence"});
  world.LoadDocument(document);
  EXPECT_EQ(world.GetSpectrumDataMode(), SpectrumDataMode::kFluorescence);
  EXPECT_FALSE(world.UpdateDocument(document));
  EXPECT_EQ(qor_udm_sensor_count(document), 2u);

  const auto sensor = Attach(device->AddChannel(), force);
  EXPECT_TRUE(world.UpdateDocument(document));
  EXPECT_EQ(qor_udm_sensor_count(document), 1u);
  EXPECT_STREQ(RecordOf(*sensor)->id_name, "FOR");
  EXPECT_FALSE(world.UpdateDocument(document));
}

TEST_F(Documents, ASourceThatComesLateReachesTheRecord) {
  const auto sensor = Attach(device->AddChannel(), force);
  // With 0 the new record is made without a source, and the later SetSourceId must write through
  // to it.
  device->SetSourceId(0);
  world.SetupDocument(OpenDocument());
  EXPECT_EQ(RecordOf(*sensor)->source_id, 0u);
  device->SetSourceId(AddSource("HXL-FOR"));
  EXPECT_EQ(RecordOf(*sensor)->source_id, device->GetSourceId());
}

}  // namespace
}  // namespace qor
