/*
 * Runs sensors and sources through the document's C functions to check how ids are given out, how
 * a sensor is tied to a column, and which settings can be read back. A test fills an info struct,
 * passes it to an add or set call and uses the returned id from then on, where 0 means refusal.
 * Reading goes the other way: a get_info call fills a struct, and the matching destroy call must
 * follow once its strings and arrays have been compared. What is stored is also looked at as text,
 * to check one element or to load a second document from it.
 */
#include <gtest/gtest.h>

#include "document/qor_udm_files.h"
#include "tests/document/DataFixture.h"

TEST(Sensors, TakeIdsAboveTheCounter) {
  const LogLines log;
  const TestDocument document;
  // Claiming 120 first puts the counter at a known place, so the sensor added without an id of its
  // own must get 121.
  ASSERT_EQ(qor_udm_document_try_id(document, 120), 120u);
  _QorUdmSensorInfo info;
  EXPECT_EQ(qor_udm_sensor_add(document, &info), 121u);
  // 500 lies above the counter and is taken as it is. 50 lies below it, so the add returns 0, logs
  // a line and leaves the count at two.
  info.sensor_id = 500;
  EXPECT_EQ(qor_udm_sensor_add(document, &info), 500u);
  info.sensor_id = 50;
  EXPECT_EQ(qor_udm_sensor_add(document, &info), 0u);
  EXPECT_TRUE(log.Contain("sensor_id 50 could not be reused"));
  EXPECT_EQ(qor_udm_sensor_count(document), 2u);

  // A removed sensor is out of reach for whoever walks the sensors, and is reported once.
  const uint32_t dataset = AddDataset(document, "Run 1");
  const uint32_t column = AddColumn(document, dataset, "Temp");
  EXPECT_TRUE(qor_udm_sensor_set_column(document, 121, column));
  EXPECT_TRUE(qor_udm_sensor_set_column(document, 500, column));
  // Two sensors now name the same column. The lookup gives 121, and once that one is removed it
  // moves on to 500.
  EXPECT_EQ(qor_udm_sensor_for_column(document, column), 121u);
  Heard heard;
  // Listening starts after the adding and tying, so that the text compared below holds the signal
  // of the removal alone.
  qor_udm_document_on_age_updated(document, Heard::Signal, &heard);
  const uint32_t age = qor_udm_document_age(document);
  EXPECT_TRUE(qor_udm_sensor_remove(document, 121));
  EXPECT_EQ(heard.signals, "0(0,0)");
  EXPECT_EQ(qor_udm_document_age(document), age + 1);
  EXPECT_EQ(qor_udm_sensor_for_column(document, column), 500u);
  // A second removal of the same id finds nothing and returns false. Positions close up behind the
  // removed sensor, so 500 is at position 0.
  EXPECT_FALSE(qor_udm_sensor_remove(document, 121));
  EXPECT_EQ(qor_udm_sensor_get_nth(document, 0), 500u);
}

TEST(Sensors, AreFoundThroughTheGroupOfAColumn) {
  const LogLines log;
  const TestDocument document;
  // One column info goes into two data sets, and the two columns it makes end up in one group. The
  // sensor names just the first, yet a lookup with the second must find it.
  _QorUdmDatacolumnInfo column = ColumnInfo("Temp", kQorUdmStoreSensor);
  const uint32_t first = qor_udm_datacolumn_add(document, AddDataset(document, "Run 1"), &column);
  const uint32_t second = qor_udm_datacolumn_add(document, AddDataset(document, "Run 2"), &column);
  _QorUdmSensorInfo info;
  info.column_id = first;
  const uint32_t sensor = qor_udm_sensor_add(document, &info);
  EXPECT_EQ(qor_udm_sensor_for_column(document, second), sensor);
  EXPECT_EQ(qor_udm_sensor_for_column(document, 4711), 0u);
  // The mask limits the change to the column id. 4711 is no column here, but the call still
  // succeeds, and the sensor no longer leads to the group.
  info.mask = kQorUdmSensorColumnId;
  info.column_id = 4711;
  EXPECT_TRUE(qor_udm_sensor_set_info(document, sensor, &info));
  EXPECT_EQ(qor_udm_sensor_for_column(document, second), 0u);
}

TEST(Sensors, ThatWereSavedWithoutAColumnCanBeGivenOne) {
  const LogLines log;
  const TestDocument document;
  const uint32_t column = AddColumn(document, AddDataset(document, "Run 1"), "Temp");
  _QorUdmSensorInfo info;
  info.source_id = 7;
  const uint32_t sensor = qor_udm_sensor_add(document, &info);
  const std::string text = document.Text();
  // Loading keeps the ids, so the sensor and column ids of the first document are used on the
  // second. This second document is a bare id and has to be freed by hand.
  const QorUdmDocumentId again =
      qor_udm_document_from_string(nullptr, text.data(), static_cast<uint32_t>(text.size()));
  EXPECT_TRUE(qor_udm_sensor_set_column(again, sensor, column));
  EXPECT_EQ(qor_udm_sensor_for_column(again, column), sensor);
  qor_udm_document_free(again);
}

TEST(Sensors, KeepTheirSettings) {
  const LogLines log;
  const TestDocument document;
  // The long fraction is compared for exact equality further down, so storing it with fewer digits
  // would fail the test.
  const double coefficients[] = {0.1234567890123, -40};
  _QorUdmSensorInfo info;
  info.source_id = 7;
  info.column_id = 8;
  info.channel = 3;
  info.id_name = "Probe";
  info.auto_id = 60;
  info.x4_mode = true;
  info.offline = true;
  info.device_name = "Box & 1";
  info.calibration_units = "(F)";
  info.calibration_pretty_units = "°F";
  info.conversion_base_unit = "°C";
  info.conversion_index = 2;
  info.calibration_id_name = "Factory";
  info.coefficient_count = 2;
  info.coefficients = coefficients;
  info.calibration_equation_type = 1;
  const uint32_t sensor = qor_udm_sensor_add(document, &info);
  // The element joins three settings: the conversion index 2, the base unit °C and, behind the @,
  // the pretty unit °F.
  EXPECT_EQ(ElementText(document.Text(), "MBLSensorConversionIndex"), "2 °C@°F");

  // The pretty unit and the base unit are parameters because the later change may touch those two
  // alone. All else must read the same both times, including the wavelength, which was not set and
  // reads as NaN.
  const auto check = [&](const char* pretty, const char* base) {
    _QorUdmSensorInfo read;
    ASSERT_TRUE(qor_udm_sensor_get_info(document, sensor, &read));
    EXPECT_EQ(read.source_id, 7u);
    EXPECT_EQ(read.column_id, 8u);
    EXPECT_EQ(read.channel, 3u);
    EXPECT_STREQ(read.id_name, "Probe");
    EXPECT_EQ(read.auto_id, 60u);
    EXPECT_TRUE(read.x4_mode && read.offline && !read.reverse && !read.trigger);
    EXPECT_STREQ(read.device_name, "Box & 1");
    EXPECT_STREQ(read.calibration_pretty_units, pretty);
    EXPECT_STREQ(read.conversion_base_unit, base);
    // The count is asserted before the array is indexed. A failed assertion leaves this lambda,
    // not the whole test.
    ASSERT_EQ(read.coefficient_count, 2u);
    EXPECT_EQ(read.coefficients[0], coefficients[0]);
    EXPECT_TRUE(std::isnan(read.ocean_optics_wavelength));
    qor_udm_sensor_info_destroy(&read);
  };
  check("°F", "°C");

  // Back to the base unit: no conversion any more. Other groups stay as they are.
  _QorUdmSensorInfo units;
  // With the units mask, fields left at their defaults in this struct, such as the coefficients
  // and the device name, must not overwrite the stored ones.
  units.mask = kQorUdmSensorUnits;
  units.calibration_units = "(C)";
  units.calibration_pretty_units = "°C";
  units.conversion_base_unit = "°C";
  units.calibration_id_name = "Factory";
  EXPECT_TRUE(qor_udm_sensor_set_info(document, sensor, &units));
  EXPECT_EQ(ElementText(document.Text(), "MBLSensorConversionIndex"), "(none)");
  check("°C", nullptr);
  // Neither a channel nor a source may be set to 0.
  EXPECT_FALSE(qor_udm_sensor_set_channel(document, sensor, 0));
  EXPECT_FALSE(qor_udm_sensor_set_source(document, sensor, 0));
}

TEST(Sources, ReadBackAsTheirType) {
  const LogLines log;
  const TestDocument document;
  // Of the types 1 to 21, just 13 is refused with id 0.
  for (uint32_t type = 1; type <= 21; ++type) {
    SCOPED_TRACE(type);
    _QorUdmSourceInfo info;
    info.type = static_cast<QorUdmSourceType>(type);
    // Relay name and sample mode are set for each type, to show that they are kept by type 15 and
    // type 5 alone and dropped by the rest.
    info.relay_name = "relay";
    info.wavelength_sample_mode = true;
    const uint32_t source = qor_udm_source_add(document, &info);
    EXPECT_EQ(source != 0, type != 13);
    if (!source) continue;
    _QorUdmSourceInfo read;
    ASSERT_TRUE(qor_udm_source_get_info(document, source, &read));
    EXPECT_EQ(read.type, info.type);
    // No name is set above, yet types 16 to 18 read back with a fixed one.
    const bool named = type >= 16 && type <= 18;
    EXPECT_STREQ(read.name, named ? "HXL" : nullptr);
    EXPECT_STREQ(read.relay_name, type == 15 ? "relay" : nullptr);
    EXPECT_EQ(read.wavelength_sample_mode, type == 5);
    qor_udm_source_info_destroy(&read);
    // Removing the source in each round leaves none behind, which the count of one after the loop
    // relies on.
    EXPECT_TRUE(qor_udm_source_remove(document, source));
  }
  // The source of a calculated column counts as one, of no known type.
  _QorUdmDatacolumnInfo column = ColumnInfo("a", kQorUdmStoreCalculated);
  qor_udm_datacolumn_add(document, AddDataset(document, "Run 1"), &column);
  EXPECT_EQ(qor_udm_source_count(document), 1u);
  _QorUdmSourceInfo read;
  EXPECT_TRUE(qor_udm_source_get_info(document, qor_udm_source_get_nth(document, 0), &read));
  EXPECT_EQ(read.type, kQorUdmSourceUnknown);
  EXPECT_EQ(read.name, nullptr);
}
