// Wireless sensors as the application sees them, from the first advertisement to the export.

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>

#include "tests/module/Session.h"
#include "tests/support/Eventually.h"
#include "tests/support/NewerFirmware.h"
#include "tests/support/ScriptedRadio.h"

namespace qor::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::SizeIs;

// The monitor's column gets its name, "Pulse", from this map. The calibration leaves readings as
// they are: 0x3c is sent and 60 comes out.
constexpr char kSensorMap[] = R"({"sensor": [
  {"id": "HR", "_name": "Heart Rate", "auto-id": "322", "type": "analog", "calibration": {
     "id": "bpm", "type": "linear", "k0": "0", "k1": "1",
     "baseunit": {"id": "bpm", "_column-name": "Pulse", "units": "bpm", "internal-units": "bpm",
                  "min-range": "50", "max-range": "150"}}}]})";

// Each test starts with discovery already running. The session is the last member, so it is built
// after the radio, USB host and firmware and destroyed before them.
class Wireless : public ::testing::Test {
 protected:
  Wireless() { session.Call("start-bluetooth-discovery"); }

  // Lets the gadget advertise until the client is told of one more device, and returns its record.
  pp::Var Discover(const std::string& gadget) {
    constexpr char kDiscovered[] = "devmgr:bluetooth-device-discovered";
    // Counting first lets the same gadget be discovered again after a lost link: an earlier
    // message doesn't end the wait.
    const size_t known = session.Heard(kDiscovered).size();
    Eventually([&] {
      radio->Advertise(gadget);
      session.Call("-poll-devices");
      session.Sync();
      return session.Heard(kDiscovered).size() > known;
    });
    return session.WaitFor(kDiscovered);
  }

  // Waits once for each sensor, as a device with two channels brings two.
  void Connect(const pp::Var& record, int sensors) {
    session.Call("connect-bluetooth-device", Json(R"({"deviceId": $})", At(record, "id")));
    for (int i = 0; i < sensors; ++i) session.WaitFor("sensor-ready");
  }

  // Returns only when the collection has started, so values sent afterwards fall into a running
  // one. Forget comes before the start, as afterwards it could drop the message waited for.
  void Start(double delta, double duration) {
    session.SetTimes(delta, duration);
    session.Forget();
    session.Call("start-measurements");
    session.WaitFor("collection-started");
  }

  // Channel 1 is exported as Pull and channel 2 as Tilt. Sending goes through the firmware, so the
  // same code serves radio and cable.
  void Measure(const std::vector<float>& pulls, const std::vector<float>& tilts) {
    firmware->SendPackets(NewerDevice::Floats(1, pulls));
    firmware->SendPackets(NewerDevice::Floats(2, tilts));
  }

  // The export of a whole run of 101 rows, whose packets are far longer than a notification.
  std::string CollectRamp() {
    // Raw pulls run from 0 to 25 in quarters, which a float holds exactly, so the rows can be
    // compared without a tolerance.
    std::vector<float> pulls, tilts;
    for (float row = 0; row <= 100; ++row) {
      pulls.push_back(row / 4);
      tilts.push_back(-row);
    }
    // 50 / 0.5 + 1 = 101 rows, as many as the loop above made.
    Start(0.5, 50);
    Measure(pulls, tilts);
    session.WaitFor("complete-collection");
    session.Stop();
    EXPECT_THAT(session.Exported("Pull"), SizeIs(101));
    EXPECT_EQ(session.Exported("Pull"), session.WaitForValues("Pull", 101));
    // Pull is exported as twice the raw value, so the last one, 100 / 4 = 25, becomes 50.
    EXPECT_EQ(session.Exported("Pull").back(), 50);
    return session.Export("csv");
  }

  InstalledRadio radio;
  ScriptedUsb usb;
  std::shared_ptr<NewerDevice> firmware = std::make_shared<NewerDevice>(TwoChannelModel());
  Session session{{.sensorMap = kSensorMap}};
};

TEST_F(Wireless, ANewerDeviceExportsTheSameRowsAsOnACable) {
  radio->Place(BleGadget::NewerDevice("f", "HXL-FOR 0A1B2C3D", firmware));
  const pp::Var record = Discover("f");
  EXPECT_EQ(At(record, "rssi").AsInt(), -50);
  Connect(record, 2);
  const std::vector<Bytes> writes = radio->Writes("f", gatt::kToDevice);
  // A Bluetooth Low Energy link with the default MTU of 23 bytes carries 20 bytes of payload in a
  // write, so a longer message goes out in pieces, here 20 and 5 bytes.
  EXPECT_THAT(writes.at(0), SizeIs(20));
  EXPECT_THAT(writes.at(1), SizeIs(5));
  const std::string byRadio = CollectRamp();
  session.Call("disconnect-device", Json(R"({"deviceId": $})", At(record, "id")));
  EXPECT_EQ(radio->LinkOf("f"), 0u);
  session.Close();

  session.Open();
  // Measure sends through this member, so replacing it makes the second ramp come from the device
  // on the cable.
  firmware = std::make_shared<NewerDevice>(TwoChannelModel());
  usb->Plug(UsbGadget::NewerHid(0x1a, firmware));
  session.Forget();
  session.Call("-poll-devices");
  for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");
  // The whole CSV text must be equal, not just the values.
  EXPECT_EQ(CollectRamp(), byRadio);
}

TEST_F(Wireless, ALostLinkIsReportedKeepsTheRowsAndCanBeMadeAgain) {
  radio->Place(BleGadget::NewerDevice("f", "HXL-FOR 0A1B2C3D", firmware));
  Connect(Discover("f"), 2);
  Start(0.5, 50);
  Measure({1, 2, 3}, {4, 5, 6});
  // The three rows must have arrived before the link is cut, or there would be nothing certain to
  // keep.
  session.WaitForValues("Pull", 3);
  radio->LoseLink("f");
  EXPECT_EQ(At(session.WaitFor("device-error"), "errorCode").AsInt(), 7);
  // The removal is looked for after each poll, so polling goes on until it is heard.
  ASSERT_TRUE(Eventually([&] {
    session.Call("-poll-devices");
    return !session.Heard("devmgr:bluetooth-device-removed").empty();
  }));
  EXPECT_THAT(session.Exported("Pull"), ElementsAre(2, 4, 6));
  // Only 3 of the 101 rows came, so the run has to be stopped by hand.
  session.Call("stop-measurements");

  session.Forget();
  Connect(Discover("f"), 2);
  CollectRamp();
  EXPECT_THAT(session.Heard("device-error"), SizeIs(1));
}

TEST_F(Wireless, ADeviceThatWasOutOfReachFindsTheUsersSettings) {
  radio->Place(BleGadget::NewerDevice("f", "HXL-FOR 0A1B2C3D", firmware));
  Connect(Discover("f"), 2);
  // This run sets the delta of 0.5 and the duration of 50 that the device must meet again after
  // its return.
  CollectRamp();
  radio->LoseLink("f");
  ASSERT_TRUE(Eventually([&] {
    session.Call("-poll-devices");
    return !session.Heard("devmgr:bluetooth-device-removed").empty();
  }));
  session.Forget();
  Connect(Discover("f"), 2);
  session.Sync();
  const pp::Var settings = session.Heard("settings-changed").back();
  EXPECT_EQ(At(settings, "params.delta").AsDouble(), 0.5);
  EXPECT_EQ(At(settings, "params.duration").AsDouble(), 50);
}

TEST_F(Wireless, ALostNotificationLeavesAGapAndIsReported) {
  radio->Place(BleGadget::NewerDevice("f", "HXL-FOR 0A1B2C3D", firmware));
  Connect(Discover("f"), 2);
  Start(0.5, 50);
  // Eleven packets of ten values cover rows 0 to 109, so the last one reaches past the end of the
  // run at row 100.
  for (float row = 0; row <= 100; row += 10) {
    std::vector<float> values(10);
    std::iota(values.begin(), values.end(), row);
    firmware->SendPackets(NewerDevice::Floats(2, values));
    // Tilt goes out whole through the firmware, but the Pull packet is cut into notifications here
    // so that one can be left out.
    const Bytes packet = NewerDevice::Floats(1, values)[0];
    for (size_t at = 0; at < packet.size(); at += 20) {
      // The packet for rows 40 to 49 loses its second piece, bytes 20 to 39.
      if (row == 40 && at == 20) continue;
      const size_t end = std::min(at + 20, packet.size());
      radio->Notify("f", gatt::kFromDevice, {packet.begin() + at, packet.begin() + end});
    }
  }
  session.WaitFor("complete-collection");
  session.Stop();
  std::vector<double> tilts(101), pulls(101);
  std::iota(tilts.begin(), tilts.end(), 0);
  EXPECT_EQ(session.Exported("Tilt"), tilts);
  pulls = session.Exported("Pull");
  ASSERT_THAT(pulls, SizeIs(101));
  for (int row = 0; row <= 100; ++row) {
    // One missing piece costs all ten values of its packet. Later packets must still land in their
    // own rows: row 50 holds 100. NaN equals nothing, hence isnan.
    const bool isLost = row >= 40 && row < 50;
    EXPECT_TRUE(isLost ? std::isnan(pulls[row]) : pulls[row] == 2 * row) << row;
  }
  EXPECT_EQ(At(session.WaitFor("device-error"), "errorStr").AsString(), "Dropped Measurement");
}

TEST_F(Wireless, AMonitorIsASensorOfTheMap) {
  radio->Place(BleGadget::HeartRateMonitor("h"));
  Connect(Discover("h"), 1);
  Start(1, 5);
  // One notification for each row from 0 to 5. The first byte holds flags: 04 means that contact
  // is supported but not detected, and 01 promises a 16-bit value, of which only one byte follows.
  // These two and the zero reading give no row, which leaves times 0, 2 and 5. The 90 (5a) is
  // expected as 80, not as sent.
  for (const char* value : {"00 3c", "04 48", "00 5a", "00 00", "01 48", "00 4b"})
    radio->Notify("h", gatt::kHeartRate, Hex(value));
  session.WaitFor("complete-collection");
  session.Stop();
  EXPECT_THAT(session.Exported("Pulse"), ElementsAre(60, 80, 75));
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 2, 5));
  EXPECT_THAT(session.WaitForValues("Pulse", 3), ElementsAre(60, 80, 75));
}

TEST_F(Wireless, DiscoveryFailsWhileTheRadioIsOff) {
  // The fixture has already started discovery, so it must be stopped for the next start to be a
  // new attempt.
  session.Call("stop-bluetooth-discovery");
  radio->SwitchRadio(false);
  EXPECT_EQ(session.ErrorOf("start-bluetooth-discovery"), "-32000 Failed to start BT discovery.");
}

TEST_F(Wireless, ACarelessClientGetsErrorsAndThenItsDevice) {
  radio->Place(BleGadget::NewerDevice("f", "HXL-FOR 0A1B2C3D", firmware));
  const pp::Var record = Discover("f");
  // Gives the error text, empty on success, and names the device by its address where Connect uses
  // the id.
  const auto connect = [&] {
    return session.ErrorOf("connect-bluetooth-device",
                           Json(R"({"deviceId": $})", At(record, "address")));
  };
  radio->Script(ScriptedRadio::Call::kConnect, ScriptedRadio::Manner::kRefuse);
  EXPECT_EQ(connect(), "-32000 Failed to connect BT device.");
  radio->ReleaseAnswers();
  EXPECT_EQ(connect(), "-32000 Failed to connect BT device.");  // it hasn't been heard since
  // It keeps advertising, as a real one does: an attempt that comes too early makes it forgotten.
  ASSERT_TRUE(Eventually([&] {
    radio->Advertise("f");
    return connect().empty();
  }));
  for (int i = 0; i < 2; ++i) session.WaitFor("sensor-ready");

  // Connecting a device that is already connected is an error too, but must not harm the link, as
  // the ramp below shows.
  EXPECT_EQ(connect(), "-32000 Failed to connect BT device.");
  // Stopping and restarting discovery must leave the connected device usable.
  for (const char* method : {"stop-bluetooth-discovery", "-poll-devices",
                             "start-bluetooth-discovery", "-poll-devices"}) {
    session.Call(method);
  }
  CollectRamp();
  // Shutdown comes in the middle of a run and must still drop the link and end the scan.
  Start(0.5, 50);
  session.Shutdown();
  EXPECT_EQ(radio->LinkOf("f"), 0u);
  EXPECT_FALSE(radio->IsScanning());
}

}  // namespace
}  // namespace qor::testing
