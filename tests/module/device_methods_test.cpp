// What the methods on runs and devices accept and refuse.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "src/devices/USBDeviceList.h"
#include "tests/module/Answers.h"
#include "tests/module/Session.h"

using namespace testing;

namespace qor {
namespace {

// Sends tables of calls to a session and compares the answer to each with an expected error text,
// which is empty where the call is accepted. The rows run in order against one session, so a row
// can depend on what the rows before it have left behind. The first table has no device and covers
// runs, events and logging; the second adds a simulated thermometer and covers devices and
// channels. Both end by looking at the state, since a refused call must not have had an effect,
// and the second repeats some calls after "uninit".
TEST(CollectionMethods, JudgeTheirParameters) {
  Session session;
  ExpectAnswers(
      session,
      {
          {"set-collection-params", R"({"mode": "manual", "params": {}})", ""},
          {"set-collection-params", R"({"mode": "manual", "params": 1})", kInvalid},
          {"set-collection-params", R"({"mode": "time-based", "params": {"delta": 1}})", kInvalid},
          {"set-collection-params", R"({"mode": "drop-counting", "params": {"delta": 1}})", ""},
          {"extend-collection-duration", R"({"factor": 2})",
           "-32000 Could not extend collection duration"},
          {"set-collection-params", R"({"mode": "Time-Based", "params": {"delta": 7}})", ""},
          {"extend-collection-duration", R"({"factor": 1e308})",
           "-32000 Could not extend collection duration"},
          {"extend-collection-duration", R"({"factor": 1.5})", ""},
          {"extend-collection-duration", "{}", kInvalid},
          {"start-measurements", "{}", "-32000 Could not start collection."},
          {"stop-measurements", "{}", ""},
          {"keep-event", R"({"timestamp": -1e300, "accumulate": 1.5, "average": true})", ""},
          {"keep-event", R"({"timestamp": 1, "accumulate": 0, "average": 1})", kInvalid},
          {"add-event-data", R"({"id": "a", "value": null, "readings": [[]]})",
           "-32000 Failed to add event data."},
          {"add-event-data", R"({"id": 0, "value": "a", "readings": []})",
           "-32000 The call to automatically select 'text/categorical' column data type failed."},
          {"add-event-data", R"({"id": 1, "value": 1, "readings": [1]})", kInvalid},
          {"add-event-data", R"({"id": 1, "readings": []})", kInvalid},
          {"set-datamarks-enabled", "{}",
           "-32000 Could not set datamarks enabled: missing `dataMarksEnabled` boolean value."},
          {"set-datamarks-enabled", R"({"dataMarksEnabled": true})", ""},
          {"prepare-remote-logging", R"({"deviceId": 2, "config": {"delta": 1}})", kInvalid},
          {"retrieve-logged-data", R"({"deviceId": 1.5, "runNumber": 0})", kInvalid},
          {"retrieve-logged-data",
           R"({"deviceId": 0, "runNumber": -1, "deleteDataAfterRetrieval": "yes"})",
           "-32000 DataCollectionController::RetrieveRemoteData() failed."},
          {"delete-logged-data", R"({"deviceId": -1})", kInvalid},
          {"delete-logged-data", R"({"deviceId": 1})", "-32000 Failed to delete remote data."},
          {"detach-remote-devices", "{}", "-32000 Failed to detach remote devices."},
          {"set-gc-temp-profile", R"({"deviceId": 1, "profile": {"startTemp": 40}})", kInvalid},
          {"check-gc-temp-profile-ready", R"({"deviceId": 1})",
           "-32000 Failed to check GC temp profile."},
          {"set-cvs-profile", R"({"deviceId": 1, "profile": {"mode": "other"}})", kInvalid},
          {"set-cvs-electrode-type", R"({"deviceId": 1, "electrodeType": "external"})", ""},
          {"set-cvs-electrode-type", R"({"deviceId": 1, "electrodeType": "Internal"})",
           "-32000 Could not set CVS electrode type."},
      });
  // The unknown mode has brought the defaults, and these were extended.
  const pp::Var settings = session.Heard("settings-changed").back();
  // The delta of 7 came with the mode "Time-Based", which is accepted without an error but not
  // recognised, so its params are dropped too and the default delta stands.
  EXPECT_EQ(At(settings, "params.delta").AsDouble(), 0.5);
  // The default duration of 10 times the accepted factor 1.5 gives 15. The refused factor 1e308
  // and the call without a factor must have left the duration alone, or the product would differ.
  EXPECT_EQ(At(settings, "params.duration").AsDouble(), 15);
  // There is no sensor in this session, so start-measurements fails, and a failed start must not
  // be announced as a run.
  EXPECT_THAT(session.Heard("collection-started"), IsEmpty());
}

TEST(DeviceMethods, JudgeTheirParameters) {
  Session session;
  const auto device = session.AddSimulated("HXL-TMP");
  // This and the address below lack their closing brace, so that a row can append further
  // parameters to them. A row that needs nothing more appends just "}".
  const std::string id = R"({"deviceId": )" + std::to_string(device.id);
  const std::string address = R"({"deviceAddress": ")" + device.address + '"';
  // The same parameters serve for attaching and detaching, so the outcome of a row depends on
  // whether device 5 is there at that moment.
  const std::string usb = R"({"deviceId": 5, "vendorId": 2, "productId": 3})";
  // The order of the first four rows matters: the second attach fails because device 5 is already
  // there, and the second detach because it has just gone. Further down, a channel or device
  // number of the wrong kind gets kInvalid, while a well-formed number that fits no device gets
  // the method's own error. Channels count from 1, so channel 0 is invalid, whereas enabling
  // channel 9 is accepted.
  ExpectAnswers(
      session,
      {
          {"device-attached", usb, ""},
          {"device-attached", usb, "-32000 Failed to add device."},
          {"device-detached", usb, ""},
          {"device-detached", usb, "-32000 Failed to remove device."},
          {"device-attached", R"({"deviceId": 5, "vendorId": 2, "productId": 3.5})", kInvalid},
          {"identify-device", R"({"deviceId": "3"})", kInvalid},
          {"identify-device", R"({"deviceId": 1})", "-32000 Unable to identify device."},
          {"force-save-preferences", id + "}", ""},
          {"enable-device-channel", id + R"(, "channelId": 9, "enable": true})", ""},
          {"enable-device-channel", id + R"(, "channelId": 0, "enable": true})", kInvalid},
          {"enable-device-channel", R"({"deviceId": "a", "channelId": 1, "enable": true})",
           kInvalid},
          {"connect-bluetooth-device", R"({"deviceId": true})", kInvalid},
          {"connect-bluetooth-device", id + "}", "-32000 Failed to connect BT device."},
          {"disconnect-device", id + "}", "-32000 Failed to disconnect device."},
          {"wait-for-sensor", address + R"(, "channelNum": 1})",
           "-32000 Failed to wait for sensor."},
          {"set-live-readout-rate", address + R"(, "typicalDelta": 1})", ""},
          {"set-live-readout-rate", R"({"deviceAddress": "a", "typicalDelta": 1})",
           "-32000 Device not found"},
          {"set-live-readout-refresh-rate", address + R"(, "refreshRate": 100.5})", kInvalid},
          {"write-device-attributes", R"({"deviceID": 1, "attributes": []})", kInvalid},
          {"write-device-attributes", R"({"deviceID": 1, "attributes": [{"attribID": 1}]})",
           kInvalid},
          {"write-device-attributes",
           R"({"deviceID": 1.5, "attributes": [{"attribID": 1, "value": 2}]})",
           "-32000 Failed to write device attributes."},
          {"set-sensor-id-for-wv-channel", id + R"(, "channel": 0, "sensorId": 1})", kInvalid},
          {"set-sensor-id-for-wv-channel", id + R"(, "channel": 1, "sensorId": -1})",
           "-32000 Failed to set manual sensorId"},
          {"set-sensor-id-for-wv-channel", R"({"deviceId": 1, "channel": 1, "sensorId": 1})",
           "-32000 Failed to find device for id 1"},
      });
  // Neither enabling channel 9 nor the failed connect and disconnect calls may have cost the
  // thermometer its sensor.
  EXPECT_THAT(session.Heard("sensor-removed"), IsEmpty());
  EXPECT_THAT(At(session.Call("get-hxldevice-map", Json(id + "}")), "map").AsString(),
              HasSubstr("Temperature"));
  // A device that isn't there gives an empty map and not an error.
  EXPECT_EQ(At(session.Call("get-hxldevice-map", R"({"deviceId": 1})"), "map").AsString(), "");

  // After this, calls that need the module are refused with kNotInitialized, though polling and
  // asking for the profiles still succeed. The two disconnect-device rows differ: the number 1
  // gets kNotInitialized, but the string "a" gets the method's own error even now.
  session.Call("uninit");
  ExpectAnswers(session, {
                             {"-poll-devices", "{}", ""},
                             {"get-instrument-profiles", "{}", ""},
                             {"start-measurements", "{}", kNotInitialized},
                             {"device-attached", usb, kNotInitialized},
                             {"disconnect-device", R"({"deviceId": 1})", kNotInitialized},
                             {"disconnect-device", R"({"deviceId": "a"})",
                              "-32000 Failed to disconnect device."},
                         });
  // The attach that was refused after "uninit" must not have reached the list: with device 5 in it
  // there would be one more.
  EXPECT_THAT(USBDeviceList::Instance()->GetDeviceList(), SizeIs(1));
}

}  // namespace
}  // namespace qor
