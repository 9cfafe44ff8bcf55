// The older USB devices as the application sees them, from JSON-RPC down to the bytes on the wire.

#include <gmock/gmock.h>

#include <atomic>

#include "src/collection/DeviceManager.h"
#include "tests/module/Session.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/Eventually.h"
#include "tests/support/HurriedClock.h"
#include "tests/support/OlderDevice.h"
#include "tests/support/Repetitions.h"
#include "tests/support/ScriptedUsbHost.h"

namespace qor {
namespace {

using testing::Bytes;
using ::testing::Contains;
using ::testing::DoubleNear;
using ::testing::ElementsAre;
using testing::Hex;
using ::testing::IsEmpty;
using testing::OlderDevice;
using ::testing::Pointwise;

// Each sensor's column has its name, and by the map its values are its volts.
std::string SensorMap() {
  std::string entries;
  // The auto-ids are the numbers by which the tests plug or choose a sensor, such as 40 for Force.
  // With k0 = 0 and k1 = 1 a column shows plain volts, so a test that expects 6 where the input is
  // 2.5 V relies on a calibration that the sensor itself holds.
  for (const auto& [id, name, autoId] : {std::tuple{"VP", "Potential", "2"},
                                         {"30VP", "Surge", "41"},
                                         {"FORCE", "Force", "40"},
                                         {"PLAIN", "Plain", "258"},
                                         {"USB_TMP", "Temperature", "60"},
                                         {"USB_MD", "Position", "69"},
                                         {"OrvelGC", "Signal", "80"}}) {
    // The comma goes before each entry except the first, when the string is still empty, because
    // JSON allows none after the last one.
    entries += std::string(entries.empty() ? "" : ",") + R"({"id": ")" + id + R"(", "_name": ")" +
               name + R"(", "auto-id": ")" + autoId + R"(", "type": "analog",
        "minimum-delta": "0.001", "typical-delta": "0.5", "typical-duration": "10",
        "calibration": {"id": "c", "type": "linear", "k0": "0", "k1": "1", "calibrate": "yes",
          "baseunit": {"id": "c", "_column-name": ")" +
               name + R"(", "internal-units": "N",
                       "units": "N", "min-range": "-10", "max-range": "10"}}})";
  }
  return R"({"sensor": [)" + entries + "]}";
}

// A test plugs a device, waits for its sensor, collects and compares. The four readings that
// Plug() scripts come out as 0, 5, -5 and 2.5 V in one range, and as 2.5, 3.75, 1.25 and 3.125 V
// in the other, which is 2.5 + v / 4. A sensor calibrated as 1 + 2v therefore shows 1, 11, -9, 6
// in the first range and 6, 8.5, 3.5, 7.25 in the second, so the values tell both the range and
// the calibration that were used.
class OlderDevices : public ::testing::Test {
 protected:
  explicit OlderDevices(const std::string& application = "KB",
                        const std::vector<std::string>& features = {})
      : session({.application = application, .sensorMap = SensorMap(), .features = features}) {}

  // Waits for the device but not for a sensor, so that it also serves an interface with nothing
  // connected to it. Every device gets the same address, so one must be unplugged before another
  // can take its place.
  void Plug(std::shared_ptr<OlderDevice> next) {
    device = std::move(next);
    // The readings are scripted before the device is plugged in. A test that needs others replaces
    // them after this call and before its run.
    device->MeasureAfterStart({"03 00 00 00 00 40 00 c0", "01 01 00 20"});
    socket = usb->Plug(device->Gadget(0x1a));
    session.Call("-poll-devices");
    // The id comes with the notification and is taken anew at every plugging, since the later
    // calls name the device by it.
    deviceId = At(session.WaitFor("devmgr:usb-device-added"), "id").AsInt();
    session.Call("set-live-readout-refresh-rate",
                 Json(R"({"refreshRate": 50, "deviceAddress": $})", "0x1a (USB)"));
  }

  void PlugAndWait(std::shared_ptr<OlderDevice> next) {
    Plug(std::move(next));
    WaitForSensor();
  }

  void WaitForSensor() {
    // The parameters of sensor-online are kept because the calibration calls need the uniqueId in
    // them. Waiting for sensor-ready as well keeps a test from starting a run too early.
    sensor = session.WaitFor("sensor-online");
    session.WaitFor("sensor-ready");
  }

  void Unplug() {
    usb->Unplug(0x1a);
    session.Call("-poll-devices");
    session.WaitFor("devmgr:usb-device-removed");
  }

  // Until the device's thread has dealt with so many more answers about its sensor.
  void WaitForQueries(int count) {
    // One query more than asked for is awaited, because the arrival of a query shows that the
    // answer before it has been dealt with, but not yet its own. With 10 queries so far and a
    // count of 2, this waits for the 13th.
    ASSERT_TRUE(device->WaitForCount(0x28, device->Count(0x28) + count + 1));
  }

  // The four values that the device sends, exported as they were notified.
  std::vector<double> Collect(const std::string& column, double delta = 0.5) {
    // A duration of three intervals gives four samples: with 0.5 s they are at 0, 0.5, 1 and 1.5
    // s.
    session.SetTimes(delta, 3 * delta);
    session.Collect();
    const std::vector<double> exported = session.Exported(column);
    // Pointwise also compares the lengths, so an export with more or fewer than four values fails
    // here too.
    EXPECT_THAT(session.WaitForValues(column, 4), Pointwise(DoubleNear(1e-3), exported));
    return exported;
  }

  // What the client would be told of the device now.
  pp::Var Description() {
    session.Sync();
    // A device that the manager no longer has gives an undefined Var, which a caller can tell from
    // a record that merely lacks a field.
    UsbDeviceDesc record;
    return DeviceManager::Instance()->GetUsbDevice(deviceId, record) ? record.GetDictionary()
                                                                     : pp::Var();
  }
  std::string Text(const std::string& path) { return At(Description(), path).AsString(); }

  // The order matters: members are destroyed from the last to the first, so the session ends while
  // the console and the scripted USB that it uses are still there.
  testing::ConsoleLines console;
  testing::ScriptedUsb usb;
  Session session;
  std::shared_ptr<OlderDevice> device;
  std::shared_ptr<testing::UsbSocket> socket;
  int deviceId = 0;
  pp::Var sensor;
};

TEST_F(OlderDevices, AnInterfaceIsFoundAndItsRunsHaveTheRightTimes) {
  PlugAndWait(OlderDevice::Interface(2));
  EXPECT_THAT(Collect("Potential"), ElementsAre(0, 5, -5, 2.5));
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 0.5, 1, 1.5));

  // The interval is brought to whole milliseconds and kept between 5 ms and 65535 ms, the largest
  // number that 16 bits hold. So 12.4 ms becomes 12 ms, 100 s becomes 65.535 s and 1 ms becomes 5
  // ms.
  for (const auto& [asked, sampled] : {std::pair{0.0124, 0.012}, {100.0, 65.535}, {0.001, 0.005}}) {
    session.Call("create-new-dataset");
    // The run must outlast four samples at the longest interval, which take 3 * 65.535 = 196.6 s,
    // so that Stop() ends it and not its duration.
    session.SetTimes(asked, 1000);
    session.Call("start-measurements");
    session.WaitForValues("Potential", 4);
    session.Stop();
    // The times must follow the interval that was really used: the fourth sample of the first case
    // is at 0.036 s, not at 3 * 0.0124 = 0.0372 s.
    EXPECT_THAT(session.Exported("Time"),
                Pointwise(DoubleNear(1e-9), {0.0, sampled, 2 * sampled, 3 * sampled}));
  }
  session.Shutdown();
  EXPECT_FALSE(socket->IsOpen());
}

TEST_F(OlderDevices, TheClientHearsThatARightIsMissing) {
  device = OlderDevice::Interface(2);
  // Plug() cannot be used here, as it waits for a device that was added. The long row of denials
  // makes repeated attempts to open the device fail as well.
  usb->Plug(device->Gadget(0x1a))->ScriptOpens(std::deque(99, UsbResult::kDenied));
  session.Call("-poll-devices");
  const pp::Var error = session.WaitFor("device-error");
  EXPECT_EQ(At(error, "errorCode").AsInt(), 1);
  EXPECT_EQ(At(error, "errorStr").AsString(), "Connect Failed: no right to open the USB device.");
}

TEST_F(OlderDevices, TheProbeAndTheMotionDetectorBringTheirOwnSensor) {
  PlugAndWait(OlderDevice::Probe());
  // These are 1 + 2v for 2.5, 3.75, 1.25 and 3.125 V, so the probe's own calibration was used and
  // not the map's, which would show the volts.
  EXPECT_THAT(Collect("Temperature"), ElementsAre(6, 8.5, 3.5, 7.25));
  EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 0.5, 1, 1.5));
  EXPECT_EQ(Text("serialNumber"), "12345678 (5/18)");
  EXPECT_EQ(Text("lotCode"), "45 23");
  Unplug();

  PlugAndWait(OlderDevice::MotionDetector());
  // This replaces the readings that Plug() scripted, so it has to come after it. The third packet
  // ends after its first two bytes, and its reading is expected to be 0.
  device->MeasureAfterStart({"01 00 40 42 0f", "01 01 20 a1 07", "01 02", "01 03 80 84 1e"});
  EXPECT_THAT(Collect("Position"), ElementsAre(1, 0.5, 0, 2));
  const pp::Var params = session.Call("get-sensor-calibration-save-params",
                                      Json(R"({"sensorId": $})", At(sensor, "uniqueId")));
  EXPECT_FALSE(At(params, "saveToSensorSupported").AsBool());
}

TEST_F(OlderDevices, ASensorsOwnCalibrationIsReadAndWrittenBack) {
  PlugAndWait(OlderDevice::Interface(40));
  // The map would give 2.5 V as 2.5; the sensor's record makes it 1 + 2 * 2.5 = 6.
  EXPECT_THAT(Collect("Force"), ElementsAre(6, 8.5, 3.5, 7.25));
  EXPECT_EQ(At(session.Column("Force"), "units").AsString(), "N");
  EXPECT_EQ(At(Description(), "channels.0.sensorId").AsInt(), 40);
  EXPECT_EQ(Text("channels.0.serialNumber"), "197121");
  EXPECT_EQ(Text("channels.0.lotCode"), "45 23");
  EXPECT_TRUE(At(Description(), "isLegacy").AsBool());
  EXPECT_TRUE(At(Description(), "lotCode").is_undefined());

  const pp::Var id = At(sensor, "uniqueId");
  // The record holds 1 and 2 as its coefficients, so just the second one changes, and the write
  // must touch nothing else but that float at offset 74, where 00 00 40 40 is 3.0 with its lowest
  // byte first.
  session.Call("set-sensor-calibration", Json(R"({"sensorId": $, "coeffs": [1, 3]})", id));
  session.Call("save-sensor-calibration-to-sensor",
               Json(R"({"sensorId": $, "saveToPage": 0, "units": "N"})", id));
  EXPECT_EQ(device->SensorMemory(),
            OlderDevice::Patched(OlderDevice::Record(40), 74, Hex("00 00 40 40")));

  // A single refused write is enough to make the save fail, and the client has to hear of it.
  device->AnswerNext(0x26, {"7a 26 31"});
  EXPECT_EQ(session.ErrorOf("save-sensor-calibration-to-sensor",
                            Json(R"({"sensorId": $, "saveToPage": 0, "units": "N"})", id)),
            "-32000 Failed to save sensor calibration.");
}

TEST_F(OlderDevices, AnUnansweredQueryNeitherRemovesNorReplacesTheSensor) {
  // There is no sensor yet, so PlugAndWait() would wait in vain.
  Plug(OlderDevice::Interface(0));
  WaitForQueries(2);
  EXPECT_FALSE(At(Description(), "channels.0.enabled").AsBool());
  device->PlugSensor(2);
  WaitForSensor();
  device->Ignore(0x28);
  // The queries are counted as they reach the device, so the count goes on although none is
  // answered.
  WaitForQueries(3);
  EXPECT_THAT(session.Heard("sensor-removed"), IsEmpty());
  // A sensor that was dropped and found again would have been announced a second time.
  EXPECT_EQ(session.Heard("sensor-online").size(), 1u);

  // Zero is an answer, namely that nothing is connected, and unlike silence it removes the sensor.
  device->PlugSensor(0);
  session.WaitFor("sensor-removed");
}

TEST_F(OlderDevices, OneLostAnswerCostsNeitherTheSensorNorItsCalibrationNorTheRun) {
  // The clock is local to the test and is gone before the fixture's session is destroyed, hence
  // the explicit shutdown at the end.
  const HurriedClock clock(5);
  for (const uint8_t command : {0x1A, 0x17, 0x28, 0x27, 0x29, 0x1D, 0x10, 0x20, 0x1B, 0x18}) {
    // The cast makes the trace show a number, as a uint8_t would be printed as a character.
    SCOPED_TRACE(int{command});
    const auto interface = OlderDevice::Interface(40);
    interface->Ignore(command, 1);
    PlugAndWait(interface);
    session.Call("create-new-dataset");
    // One answer is lost while connecting and one more from here on, so that a command is hit in
    // whichever phase uses it.
    interface->Ignore(command, 1);
    EXPECT_THAT(Collect("Force"), ElementsAre(6, 8.5, 3.5, 7.25));
    EXPECT_EQ(Text("serialNumber"), "12345678 (5/18)");
    Unplug();
  }
  session.Shutdown();  // its threads wait by the hurried clock
}

TEST_F(OlderDevices, ASpuriousSensorNumberDoesNotChangeHowVoltsAreComputed) {
  const auto interface = OlderDevice::Interface(41);
  // The byte at 57 decides the range. With 2 the volts are 0, 5, -5 and 2.5, and the sensor's
  // calibration turns them into the 1, 11, -9 and 6 expected below.
  interface->SetSensorMemory(OlderDevice::Patched(OlderDevice::Record(41), 57, {2}));
  PlugAndWait(interface);
  WaitForQueries(2);
  device->AnswerNext(0x28, {"5d 28 01"});
  // The wrong number has to be dealt with, and a right one after it, before the run shows whether
  // the range or the calibration has suffered.
  WaitForQueries(2);
  EXPECT_THAT(Collect("Surge"), ElementsAre(1, 11, -9, 6));
}

TEST_F(OlderDevices, ASensorIsReadInTheRangeOfItsRecordWhateverItsKeyInTheMapSays) {
  const struct {
    int number;
    std::string column;
    uint8_t operation;  // the map says the other one
    std::string range;
    std::vector<double> values;
  } cases[] = {{40, "Force", 2, "29 01", {1, 11, -9, 6}},
               {41, "Surge", 14, "29 02", {6, 8.5, 3.5, 7.25}}};
  for (const auto& c : cases) {
    const auto interface = OlderDevice::Interface(c.number);
    interface->SetSensorMemory(
        OlderDevice::Patched(OlderDevice::Record(c.number), 57, {c.operation}));
    PlugAndWait(interface);
    session.Call("create-new-dataset");
    // Had the range been taken from the map, the two cases would show each other's values.
    EXPECT_EQ(Collect(c.column), c.values);
    std::string range;  // the last that was selected
    // A range may be selected more than once while connecting, so the loop runs through all
    // commands and keeps the last one.
    for (const std::string& command : device->TakeCommands())
      if (command.starts_with("29")) range = command;
    EXPECT_EQ(range, c.range) << c.column;
    Unplug();
  }
}

TEST_F(OlderDevices, ASensorThatWasChosenByHandIsReadInItsOwnRange) {
  PlugAndWait(OlderDevice::Interface(2));
  device->PlugSensor(0);
  session.WaitFor("sensor-removed");
  const auto choose = [&](int channel, int autoId) {
    return session.ErrorOf(
        "set-sensor-id-for-wv-channel",
        Json(R"({"deviceId": $, "channel": $, "sensorId": $})", deviceId, channel, autoId));
  };
  // The first attempt names a sensor that the map does not have, the second a known sensor on a
  // channel that does not take it. Both must be refused before the right choice is made.
  EXPECT_EQ(choose(1, 99), "-32000 Failed to set manual sensorId");
  EXPECT_EQ(choose(2, 258), "-32000 Failed to set manual sensorId");
  // The earlier commands are discarded, so that the range found below can only have been selected
  // for the chosen sensor.
  device->TakeCommands();
  // The number 258 does not fit into one byte. Cut to its low byte it would be 2, the Potential
  // sensor, which is read in the other range.
  EXPECT_EQ(choose(1, 258), "");
  WaitForSensor();
  EXPECT_THAT(device->TakeCommands(), Contains("29 02"));
  EXPECT_THAT(Collect("Plain"), ElementsAre(2.5, 3.75, 1.25, 3.125));
}

TEST_F(OlderDevices, MayBeUnpluggedAtEveryCommandAndConnectAgain) {
  constexpr int kSteps = 24;  // more than connecting, a run and its end take
  // The device vanishes at command 1 + round % 24. The parity test at the end of the loop flips
  // with each pass, so that a second pass swaps the two ways of coming back: rounds 3 and 27 both
  // unplug at the fourth command, but only round 27 lets the application see the gap.
  for (int round = 0; round < Repetitions(kSteps, 300); ++round) {
    SCOPED_TRACE(round);
    const auto interface = OlderDevice::Interface(40);
    // The counter is atomic because the observer and the test both use it, and shared because the
    // observer may still be called when this round's variables are gone.
    const auto left = std::make_shared<std::atomic<int>>(1 + round % kSteps);
    interface->Observe([this, left](const Bytes&, bool) {
      // Comparing with 0 unplugs just once; later commands take the counter below zero, which is
      // why the wait below asks for <= 0.
      if (--*left == 0) usb->Unplug(0x1a);
    });
    const size_t readyBefore = session.Heard("sensor-ready").size();
    Plug(interface);
    ASSERT_TRUE(Eventually(
        [&] { return *left <= 0 || session.Heard("sensor-ready").size() > readyBefore; }));
    // ErrorOf() is used because either call may fail, depending on when the device went, and both
    // outcomes are fine.
    session.ErrorOf("start-measurements");
    session.ErrorOf("stop-measurements");
    ASSERT_TRUE(Eventually([&] { return usb->List(sdk_shared::kUsbVendorId, 3).empty(); }));
    // Every other time it is back before the application has looked.
    if (round / kSteps % 2 == round % 2) Unplug();
    session.Forget();
  }
  PlugAndWait(OlderDevice::Interface(40));
  EXPECT_THAT(Collect("Force"), ElementsAre(6, 8.5, 3.5, 7.25));
}

TEST_F(OlderDevices, UnpluggingEndsARunAndKeepsItsValues) {
  PlugAndWait(OlderDevice::Interface(2));
  // The duration is far longer than the test, so that the run can end only by the unplugging.
  session.SetTimes(0.5, 1000);
  session.Call("start-measurements");
  session.WaitForValues("Potential", 4);
  Unplug();
  session.WaitFor("collection-ended");
  session.Forget();
  EXPECT_THAT(session.Exported("Potential"), ElementsAre(0, 5, -5, 2.5));

  PlugAndWait(OlderDevice::Interface(2));
  session.Call("create-new-dataset");
  EXPECT_THAT(Collect("Potential"), ElementsAre(0, 5, -5, 2.5));
}

class OlderChromatograph : public OlderDevices {
 protected:
  OlderChromatograph() : OlderDevices("QZ") {}

  void SetProfile() {
    session.Call("set-gc-temp-profile", Json(R"({"deviceId": $, "profile": {
        "startTemp": 40, "startHoldTime": 1.5, "rampRate": 2, "finalTemp": 150,
        "finalHoldTime": 0.5, "pressure": 7, "useStandardSensitivity": false}})",
                                             deviceId));
  }

  Bytes Field(size_t offset, size_t size) {
    const Bytes record = device->SensorMemory();
    return {record.begin() + offset, record.begin() + offset + size};
  }
  // The seven bytes include the zeros, so that what an earlier, longer command left behind shows
  // as well. They lie between the two halves of the profile, at 89 to 100 and 108 to 119.
  std::string Command() {
    const Bytes field = Field(101, 7);
    return {field.begin(), field.end()};
  }
};

TEST_F(OlderChromatograph, TakesItsHeatProfileAndItsCommandsThroughItsRecord) {
  using namespace std::string_literals;
  PlugAndWait(OlderDevice::Chromatograph(80));
  EXPECT_EQ(Text("deviceName"), "Orvel GC Plus");
  EXPECT_EQ(Text("orderCode"), "GC2-ORVEL");
  SetProfile();
  // The profile is stored as 32-bit floats, and the hold times are multiplied by 60: here are 40,
  // 90 for 1.5, and 2. The second half has 150, 30 for 0.5, and 7.
  EXPECT_EQ(Field(89, 12), Hex("00 00 20 42  00 00 b4 42  00 00 00 40"));
  EXPECT_EQ(Field(108, 12), Hex("00 00 16 43  00 00 f0 41  00 00 e0 40"));
  EXPECT_EQ(Field(67, 1), Bytes{200});
  EXPECT_EQ(Command(), "GETRDY\0"s);
  EXPECT_EQ(device->SensorMemory(), OlderDevice::Patched(device->SensorMemory(), 0, {}));

  session.Call("start-measurements");
  EXPECT_THAT(session.WaitForValues("Signal", 4), ElementsAre(2.5, 3.75, 1.25, 3.125));
  // A command overwrites just its own letters and one zero: RUN over GETRDY leaves DY behind, and
  // STOP later leaves Y.
  EXPECT_EQ(Command(), "RUN\0DY\0"s);
  const pp::VarDictionary id = Json(R"({"deviceId": $})", deviceId);
  EXPECT_EQ(session.ErrorOf("clear-gc-temp-profile", id),
            "-32000 Could not clear GC temp profile.");
  session.Stop();
  EXPECT_EQ(Command(), "STOP\0Y\0"s);
  // Setting the profile again puts GETRDY in the place of the STOP that ended the run, so the STOP
  // found afterwards must come from clearing.
  SetProfile();
  session.Call("clear-gc-temp-profile", id);
  EXPECT_EQ(Command(), "STOP\0Y\0"s);
}

TEST_F(OlderChromatograph, APlainOneStaysPlainAfterAPlusModel) {
  // The Plus model goes first, so that a limit or a name left over from it would show in the plain
  // one.
  PlugAndWait(OlderDevice::Chromatograph(80));
  EXPECT_EQ(At(Description(), "gcProfileRanges.finalTemp.max").AsDouble(), 160);
  Unplug();
  PlugAndWait(OlderDevice::Chromatograph(79));
  EXPECT_EQ(Text("deviceName"), "Orvel GC");
  EXPECT_EQ(Text("orderCode"), "GC-ORVEL");
  EXPECT_EQ(At(Description(), "gcProfileRanges.finalTemp.max").AsDouble(), 120);
  SetProfile();
  // The profile asks for 150, but this model goes up to 120, and 120.0 is what is stored.
  EXPECT_EQ(Field(108, 4), Hex("00 00 f0 42"));
  EXPECT_EQ(Field(67, 1), Bytes{0});
}

TEST_F(OlderChromatograph, SaysInItsRecordWhetherItIsReady) {
  PlugAndWait(OlderDevice::Chromatograph(0));
  const pp::VarDictionary id = Json(R"({"deviceId": $})", deviceId);
  const struct {
    std::string status, pressure;
    bool ready;
    // The status counts in either case but must match as a whole, so READY1 is not ready. The
    // pressure is text: 12.55 is cut to 12.5, the number in " 7 9" ends at the second blank, and
    // inf gives 0.
    double value;
  } cases[] = {
      {"ready", "12.55", true, 12.5}, {"READY1", " 7 9", false, 7}, {"HEATING", "inf", false, 0}};
  for (const auto& c : cases) {
    // Every case starts from a fresh record, so that no text is followed by the rest of a longer
    // one. The float at 78 is the temperature, 40.5.
    Bytes record = OlderDevice::Patched(OlderDevice::Record(80), 78, Hex("00 00 22 42"));
    record = OlderDevice::Patched(record, 101, {c.status.begin(), c.status.end()});
    device->SetSensorMemory(
        OlderDevice::Patched(record, 120, {c.pressure.begin(), c.pressure.end()}));
    const pp::Var result = session.Call("check-gc-temp-profile-ready", id);
    EXPECT_EQ(At(result, "ready").AsBool(), c.ready) << c.status;
    EXPECT_EQ(At(result, "currentTemp").AsDouble(), 40.5);
    EXPECT_EQ(At(result, "currentPressure").AsDouble(), c.value);
  }
  // A read that fails once is tried again, so it takes several refusals in a row to bring the
  // error to the client.
  for (int i = 0; i < 3; ++i) device->AnswerNext(0x27, {"7a 27 31"});
  EXPECT_EQ(session.ErrorOf("check-gc-temp-profile-ready", id),
            "-32000 Failed to check GC temp profile.");
}

class StudentDevices : public OlderDevices {
 protected:
  StudentDevices()
      : OlderDevices("KB", {"ff-corvane-required-devices", "ff-corvane-student-mode"}) {}
};

TEST_F(StudentDevices, AreThoseOfTheFileAndNoOthers) {
  PlugAndWait(OlderDevice::Probe());
  Collect("Temperature");
  session.Reopen();
  WaitForSensor();
  session.Sync();
  // The same count at the end shows that the foreign device has not changed the settings.
  const auto settings = session.Heard("settings-changed").size();
  session.Forget();
  session.AddSimulated("HXL-FOR", 0);
  // The application must have noticed the foreign device, or its missing column would prove
  // nothing.
  session.WaitFor("device-connection-changed");
  session.Sync();
  EXPECT_THAT(session.ColumnNames(), ElementsAre("Time", "Temperature"));
  EXPECT_EQ(session.Heard("settings-changed").size(), settings);
  EXPECT_THAT(Collect("Temperature"), ElementsAre(6, 8.5, 3.5, 7.25));
}

}  // namespace
}  // namespace qor
