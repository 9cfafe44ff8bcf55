/*
 * Checks three helpers without any device: the sensor record, the port reference and the test for
 * the main thread.
 */
#include <gmock/gmock.h>

#include <future>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLSensor.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GPortRef.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

namespace RQ7IO_sdk {
namespace {

TEST(NewerRecord, UnitsThatAreNotUtf8StillGiveAText) {
  GMBLSensor sensor;
  EXPECT_EQ(sensor.GetUnits(), "Volts");
  // A lone 0xB0 byte is not valid UTF-8, so GetUnits puts U+FFFD in its place and keeps the
  // characters around it.
  sensor.Record().CalPage[0] = {0, 1, 0, {'(', '\xB0', 'C', '/', 'm', 'i', 'n'}};
  EXPECT_EQ(sensor.GetUnits(), "(\uFFFDC/min");
}

TEST(NewerRecord, MarshallingGivesARecordThatVerifiesStrictly) {
  tagGSensorDDSRec record = GMBLSensor().Record(), stored;
  record.HighestValidCalPageIndex = 7;
  GMBLSensor::MarshallDDSRec(&stored, record);
  // Marshalling limits the index 7 to 2 in the stored copy.
  EXPECT_EQ(stored.HighestValidCalPageIndex, 2);
  EXPECT_TRUE(GMBLSensor::VerifyDDSChecksum(stored, true));
}

TEST(NewerPortRef, AnAddressFillsOnlyTheNamesThatAreEmpty) {
  GPortRef port(kPortTypeUSB, 0, "", "Mine");
  port.SetIPAddress(0xC0A80102);
  port.SetTCPPort(80);
  // SetIPAddress has filled location while the port was still 0, and SetTCPPort leaves it so;
  // alternateLocation shows port 80, in hex 50.
  EXPECT_EQ(port.location, "IPAddr=c0.a8.1.2;Port=0");
  EXPECT_EQ(port.alternateLocation, "IPAddr=c0.a8.1.2;Port=50");
  EXPECT_EQ(port.displayName, "Mine");
}

TEST(NewerUtilities, OnlyTheFirstThreadIsTheMainOne) {
  EXPECT_TRUE(GUtils::OSIsMainThread());
  // With launch::async a new thread is certain; a deferred call would run within get() on this
  // one.
  EXPECT_FALSE(std::async(std::launch::async, GUtils::OSIsMainThread).get());
}

}  // namespace
}  // namespace RQ7IO_sdk
