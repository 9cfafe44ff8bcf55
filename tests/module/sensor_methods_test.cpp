// What the client can do to a sensor: zero, reverse, calibrate, and open a file that names it.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "src/host/NaClJSON.h"
#include "src/sensors/SensorDDS.h"
#include "src/sensors/SensorWorld.h"
#include "tests/module/Answers.h"
#include "tests/module/Session.h"
#include "tests/support/FakeDriver.h"
#include "tests/support/Repetitions.h"
#include "tests/support/Sensors.h"

using namespace testing;

namespace qor {
namespace {

// Force reads 1 + 2 x newtons; Angle counts half degrees.
constexpr int kForce = 20, kAngle = 21;
// A linear sensor gives k0 + k1 x reading in its base unit, and `slope` leads from there to the
// other unit: a reading of 1 is 3 N or 0.75 lb. For the rotary sensor `k0` is the number of counts
// in a degree, so 2 counts are 1 degree. The `auto-id` ties an entry to the number that is plugged
// into the port.
constexpr char kSensorMap[] = R"({"sensor": [
  {"id": "DFS", "_name": "Force", "auto-id": "20", "type": "analog", "calibration": {
     "id": "N", "type": "linear", "k0": "1", "k1": "2",
     "baseunit": {"id": "N", "_column-name": "Force", "units": "N", "internal-units": "N",
                  "min-range": "0", "max-range": "10"},
     "unit": {"id": "lb", "_column-name": "Force", "units": "lb", "internal-units": "LB",
              "min-range": "0", "max-range": "2", "slope": "0.25"}}},
  {"id": "RMS", "_name": "Angle", "auto-id": "21", "type": "digital", "calibration": {
     "id": "deg", "type": "rotary", "k0": "2", "k1": "0", "k2": "0",
     "baseunit": {"id": "deg", "_column-name": "Angle", "units": "deg", "internal-units": "deg",
                  "min-range": "0", "max-range": "360", "decimal-places": "1"}}},
  "a fault, which doesn't keep the module from starting"]})";

// Its sensor has a memory with two pages, which is used only while the test waits for an answer.
struct Port : FakeChannel {
  Port(Device& device, int number, std::shared_ptr<SensorInfo>) : FakeChannel(device, number) {
    // The highest index is 1, so pages 0 and 1 exist; the test that saves into page 1 depends on
    // it.
    memory.HighestValidCalPageIndex = 1;
    memory.CalibrationEquation = 99;  // so that the catalogue's coefficients count
  }
  // Hands out a copy, so changes reach the memory only when they are written back through
  // `SetSensorDDS`.
  std::unique_ptr<SensorDDS> GetSensorDDS() const override {
    return std::make_unique<SensorDDS>(memory);
  }
  // Replaces the whole memory, not single pages. The record must not be null.
  bool SetSensorDDS(const std::unique_ptr<SensorDDS>& record) override {
    memory = *record;
    return true;
  }
  pp::VarDictionary GetSensorCalibrationSaveParams() override {
    return _GetSensorCalibrationSaveParams();
  }
  bool ReSetup() override {
    // Fails just once: `exchange` clears the flag as it reads it, so the set-up after a failed one
    // works again.
    if (breaks.exchange(false)) throw std::runtime_error("The cable broke.");
    return true;
  }

  SensorDDS memory;
  std::atomic<bool> breaks{false};
};

std::vector<double> Numbers(const pp::Var& array) {
  std::vector<double> numbers;
  // The array gets a name of its own so that it lives as long as the loop over its elements.
  for (const pp::VarArray elements(array); const pp::Var& element : elements.Elements())
    numbers.push_back(element.AsDouble());
  return numbers;
}

class SensorMethods : public Test {
 protected:
  // Runs after all members are built, so the session is already there when the driver is added.
  // The device itself appears only with `Plug`, which lets a test give it calibration processes
  // first.
  SensorMethods() {
    SensorWorld::Instance()->AddDriver(driver);
    device->UpdateInfo([](DeviceInfo& info) { info.orderCode = "LINK"; });
    device->SetLiveReadoutRefreshRate(50);
  }

  void Plug(int autoId) {
    // The sensor is in the channel before the device appears. The ids are read anew each time,
    // since `With` puts them into the requests and they may differ after another plugging.
    port.Plug(autoId);
    driver->Plug(device);
    sensorId = At(session.WaitFor("sensor-ready"), "uniqueId").AsInt();
    deviceId = At(session.WaitFor("sensor-online"), "deviceId").AsInt();
  }

  // The parameters, and the ids of sensor and device.
  template <class... Values>
  pp::VarDictionary With(const std::string& json = "{}", const Values&... values) {
    pp::VarDictionary params = Json(json, values...);
    // Set after the JSON has been read, so these ids win over equal keys in it.
    params.Set("sensorId", sensorId);
    params.Set("deviceId", deviceId);
    return params;
  }

  // What a run makes of two readings; the table and the export must agree on it.
  std::vector<double> Measure(double first, double second) {
    // 1 s at a period of 1 s gives two rows, one for each reading. The 0 that is fed after them
    // doesn't become a row.
    session.SetTimes(1, 1);
    port.Feed({first, second, 0});
    session.Collect();
    EXPECT_EQ(session.Exported("Force"), session.Values("Force"));
    return session.Values("Force");
  }

  // The order of these members matters: device, port and session are built from what stands above
  // them, and the session is destroyed before the device and the driver.
  const std::shared_ptr<FakeDriver> driver = std::make_shared<FakeDriver>();
  const std::shared_ptr<FakeDevice> device = driver->MakeDevice("link", DeviceType::FEN_LINK);
  Port& port = device->AddChannel<Port>();
  Session session{{.sensorMap = kSensorMap}};
  int sensorId = 0, deviceId = 0;
};

TEST_F(SensorMethods, ZeroAndReverseChangeWhatIsMeasuredFromThenOn) {
  Plug(kForce);
  EXPECT_THAT(Measure(1, 2), ElementsAre(3, 5));
  const int firstColumn = At(session.Column("Force"), "id").AsInt();
  session.Call("change-column-unit", Json(R"({"id": $, "unit": "lb"})", firstColumn));
  session.Forget();

  // The value is in the column's unit: 0.75 lb are 3 N. Zeroing takes that off the offset, so 1 +
  // 2x becomes -2 + 2x, and the reading of 1 that gave 3 N now gives 0.
  session.Call("zero-sensor", With(R"({"value": 0.75})"));
  EXPECT_THAT(Numbers(At(session.WaitFor("sensor-calibration-changed"), "calibration.coeffs")),
              ElementsAre(-2, 2));
  EXPECT_EQ(At(session.WaitFor("dw:data-column-live-readout-changed"), "value").AsDouble(), 0);
  // Reversing changes the sign of both coefficients, to 2 - 2x. Readings of 1 and 3 are then 0 and
  // -4 N, and the latter is -1 lb.
  session.Call("reverse-sensor", With());
  EXPECT_TRUE(At(session.WaitFor("sensor-property-change"), "reversed").AsBool());
  EXPECT_THAT(Measure(1, 3), ElementsAre(0, -1));
}

TEST_F(SensorMethods, CalibrateFromPointsAndSaveIntoTheSensor) {
  Plug(kForce);
  // The points are (1, 12) and (3, 28); the 99 has no reference and is left out. The slope is (28
  // - 12) / (3 - 1) = 8 and the offset 12 - 8 = 4.
  const pp::Var found = session.Call(
      "calculate-calibration-coefficients",
      With(R"({"voltages": $, "references": $})", AsBytes({1, 3, 99}), AsBytes({12, 28}, 4)));
  EXPECT_THAT(Numbers(At(found, "coeffs")), ElementsAre(4, 8));
  // Calculating changes nothing yet: the sensor still measures with 1 + 2x until the coefficients
  // are set.
  EXPECT_THAT(Measure(1, 2), ElementsAre(3, 5));

  EXPECT_EQ(NaClJSON::ToJSON(session.Call("set-sensor-calibration", With(R"({"coeffs": [4, 8]})"))),
            NaClJSON::ToJSON(Json(R"({"coeffs": [4, 8]})")));
  // With the new coefficients, 4 + 8 x 1 = 12 and 4 + 8 x 2 = 20.
  EXPECT_THAT(Measure(1, 2), ElementsAre(12, 20));

  // The page takes the calibration in pounds, so both coefficients are multiplied by 0.25: 4 and 8
  // are saved as 1 and 2. The unit is named by its `internal-units`, not by its id.
  session.Call("save-sensor-calibration-to-sensor",
               With(R"({"saveToPage": 1, "units": "LB", "makePageDefault": true})"));
  const pp::Var saved = session.Call("get-sensor-calibration-save-params", With());
  EXPECT_EQ(At(saved, "defaultCalibrationPage").AsInt(), 1);
  EXPECT_EQ(At(saved, "calibrationPages.1.coefficientA").AsDouble(), 1);
  EXPECT_EQ(At(saved, "calibrationPages.1.coefficientB").AsDouble(), 2);
}

TEST_F(SensorMethods, WalkThroughTheCalibrationOfADevice) {
  // The test keeps hold of the step, so that it can look at the value that arrives in it.
  const auto mass = std::make_shared<InputCalibrationStep>(5, "Mass", 2, "g", Range{0, 500});
  device->AddCalibrationProcess(1, "One point")->AddStep(mass);
  Plug(kForce);
  EXPECT_NE(session.ErrorOf("start-calibration-process", With(R"({"processId": 2})")), "");
  // The fraction is cut off, so 1.9 starts process 1, whereas the unknown process 2 above is an
  // error.
  session.Call("start-calibration-process", With(R"({"processId": 1.9})"));
  const auto step = [&](const std::string& more) {
    // The text before `more` ends with a comma, so `more` must not be empty.
    return With(R"({"processId": 1, "stepId": 5, )" + more + "}");
  };
  session.Call("start-calibration-step", step(R"("inputValue": 200)"));
  EXPECT_EQ(At(session.WaitFor("devmgr:calibration-step-result"), "result.inputValue").AsInt(),
            200);
  session.Call("update-calibration-step", step(R"("inputValue": 250.5)"));
  EXPECT_EQ(mass->GetInputValue(), 250.5);
  session.Call("stop-calibration-step", step(R"("keep": true)"));
  // The id isn't compared with that of the running process: 77 is accepted, and the calibration is
  // saved once.
  session.Call("stop-calibration-process", With(R"({"processId": 77, "keep": true})"));
  EXPECT_EQ(driver->Count("SaveCalibration"), 1);

  // A "no" comes as an error here. After the reset, in which the fake driver's handler sets the
  // flag, the same question succeeds.
  EXPECT_EQ(session.ErrorOf("using-factory-calibration", With()),
            "-32000 Failed to use factory calibration.");
  driver->On("ResetFactoryCalibration", [](Device& reset) {
    reset.UpdateInfo([](DeviceInfo& info) { info.usingFactoryCalibration = true; });
    return true;
  });
  session.Call("reset-factory-calibration", With());
  session.Call("using-factory-calibration", With());
}

TEST_F(SensorMethods, AnImportGivesAnAttachedSensorItsRecordAndLeavesTheOpenDocumentAlone) {
  Plug(kForce);
  const int savedId = sensorId;
  session.Call("reverse-sensor", With());
  session.Call("change-column-unit",
               Json(R"({"id": $, "unit": "lb"})", At(session.Column("Force"), "id")));
  const std::string saved = session.Export();
  session.Close();

  const int open = session.Open();
  session.WaitFor("sensor-ready");
  // The new experiment begins with the catalogue's calibration again, so a reversed sensor in
  // pounds can later come only from the file.
  EXPECT_THAT(Measure(1, 2), ElementsAre(3, 5));
  const std::string before = session.Export();

  session.Import(saved);
  // Where it happens to keep its id, two other notifications tell the rest.
  const bool hasNewId = !session.Heard("sensor-id-changed").empty();
  // Takes the newest of whichever notification was sent, since earlier ones may describe the
  // sensor before the import.
  const auto told = [&](const char* otherwise) {
    return session.Heard(hasNewId ? "sensor-id-changed" : otherwise).back();
  };
  EXPECT_TRUE(At(told("sensor-property-change"), "reversed").AsBool());
  EXPECT_THAT(Numbers(At(told("sensor-calibration-changed"), "calibration.coeffs")),
              ElementsAre(-1, -2));
  const auto sensor = port.GetSensor();
  // The sensor has the id again that it had when the file was saved.
  EXPECT_EQ(sensor->GetId(), savedId);
  EXPECT_EQ(sensor->GetUnits(), "lb");
  EXPECT_TRUE(sensor->GetReversed());
  // The file's sensor gives -(1 + 2x) in pounds: -3 N x 0.25 = -0.75 and -5 N x 0.25 = -1.25.
  EXPECT_THAT(Measure(1, 2), ElementsAre(-0.75, -1.25));
  // The import has moved the session on to the new document, so it has to return before the two
  // exports of the open one can be compared.
  session.SetExperimentId(open);
  EXPECT_EQ(session.Export(), before);
}

TEST_F(SensorMethods, AnImportInTheBaseUnitIsContinuedInIt) {
  Plug(kForce);
  EXPECT_THAT(Measure(1, 2), ElementsAre(3, 5));
  const std::string saved = session.Export();
  // Unit and sign now differ from those in the file, so the import has both to undo.
  session.Call("change-column-unit",
               Json(R"({"id": $, "unit": "lb"})", At(session.Column("Force"), "id")));
  session.Call("reverse-sensor", With());

  session.Import(saved);
  EXPECT_THAT(Measure(1, 2), ElementsAre(3, 5));
  EXPECT_EQ(At(session.Column("Force"), "units").AsString(), "N");
}

TEST_F(SensorMethods, AFileWithoutItsSensorTakesAUnitInWhichTheSensorGoesOn) {
  Plug(kForce);
  EXPECT_THAT(Measure(1, 2), ElementsAre(3, 5));
  const std::string saved = session.Export();
  session.Close();
  // Without the device, the change of unit works on the stored values alone: 3 and 5 N become 0.75
  // and 1.25 lb.
  driver->Unplug(device);
  session.Import(saved);
  session.Call("change-column-unit",
               Json(R"({"id": $, "unit": "lb"})", session.Column("Force").Get("id")));
  EXPECT_THAT(session.Exported("Force"), ElementsAre(0.75, 1.25));

  session.Forget();
  Plug(kForce);
  // The sensor adopts the unit that the column got in its absence: readings of 3 and 4 are 7 and 9
  // N, thus 1.75 and 2.25 lb.
  EXPECT_THAT(Measure(3, 4), ElementsAre(1.75, 2.25));
  EXPECT_EQ(At(session.Column("Force"), "units").AsString(), "lb");
}

TEST_F(SensorMethods, AColumnKeepsToItsUnitWhateverTheUserCallsIt) {
  Plug(kForce);
  const pp::VarDictionary column = session.Column("Force");
  // The ids read at the start serve for the whole test, also after the import, so a column has to
  // keep its id in the file.
  const auto changeTo = [&](const char* unit) {
    session.Call("change-column-unit", Json(R"({"id": $, "unit": $})", column.Get("id"), unit));
  };
  const auto callIt = [&](const char* name) {
    session.Call("update-column-group", Json(R"({"groupId": $, "properties": {"units": $}})",
                                             column.Get("groupId"), name));
  };
  changeTo("lb");
  callIt("pounds");
  // The user's name is only a label; the values are still converted with the catalogue's 0.25.
  EXPECT_THAT(Measure(1, 2), ElementsAre(0.75, 1.25));
  // Plugging 0 takes the sensor out while the device stays. After its return the column shows the
  // catalogue's name for the same unit.
  port.Plug(0);
  session.WaitFor("sensor-removed");
  Plug(kForce);
  EXPECT_EQ(At(session.Column("Force"), "units").AsString(), "lb");

  // The file is saved under the user's name, which the catalogue doesn't know. Changing to newtons
  // can give 3 and 5 again only if the real unit is kept as well.
  callIt("pounds");
  const std::string saved = session.Export();
  session.Close();
  driver->Unplug(device);
  session.Import(saved);
  changeTo("N");
  EXPECT_THAT(session.Exported("Force(N)"), ElementsAre(3, 5));
}

TEST_F(SensorMethods, TheModesOfARotarySensorAreSavedAndSurviveAFailedImport) {
  Plug(kAngle);
  session.Call("set-sensor-mode-x4", With(R"({"enable": true})"));
  EXPECT_TRUE(At(session.WaitFor("sensor-property-change"), "x4Mode").AsBool());
  session.Call("set-sensor-zero-on-collect", With(R"({"enable": true})"));
  EXPECT_TRUE(At(session.WaitFor("sensor-property-change"), "zeroOnCollect").AsBool());
  // Both modes are on in the file and are switched off afterwards, so that it shows whether an
  // import has changed them.
  const std::string saved = session.Export();
  session.Call("set-sensor-mode-x4", With(R"({"enable": false})"));
  session.Call("set-sensor-zero-on-collect", With(R"({"enable": false})"));

  const auto sensor = port.GetSensor();
  const Sensor::Record record = sensor->GetRecord();
  // The set-up of the channel throws in the middle of the import. The sensor must come out with
  // the very record it had before, not with part of the file's.
  port.breaks = true;
  EXPECT_ANY_THROW(session.Import(saved));
  EXPECT_EQ(sensor->GetRecord(), record);
  EXPECT_FALSE(sensor->GetModeX4());
  session.SetTimes(1, 1);
  // The sensor still measures after the failure: 2 and 4 counts are 1 and 2 degrees.
  port.Feed({2, 4, 0});
  session.Collect();
  EXPECT_THAT(session.Values("Angle"), ElementsAre(1, 2));

  // `breaks` has cleared itself, so the same file goes through now, and the same sensor object
  // takes over its modes.
  session.Import(saved);
  EXPECT_TRUE(sensor->GetModeX4());
  EXPECT_TRUE(sensor->GetZeroOnCollect());
}

TEST_F(SensorMethods, AreAnsweredWhileTheirSensorIsPulledOut) {
  for (int round = 0; round < Repetitions(4, 200); ++round) {
    // Four rounds cover all combinations: the sensor alternates, and the first two rounds of each
    // four have a measurement running.
    Plug(round % 2 ? kAngle : kForce);
    if (round % 4 < 2) session.Call("start-measurements");
    // One set of parameters serves all the methods below, so it holds the keys of each of them.
    const auto params = With(R"({"value": 1, "enable": true, "saveToPage": 0, "units": "N"})");
    std::vector<int> requests;
    for (const char* method : {"zero-sensor", "reverse-sensor", "set-sensor-mode-x4",
                               "save-sensor-calibration-to-sensor", "zero-sensor"})
      requests.push_back(session.Send(method, params));
    // The requests were sent without waiting, so the sensor may vanish before, during or after any
    // of them. Whether they succeed is therefore left open; what counts is that each gets exactly
    // one answer.
    device->Disconnect(true);
    driver->Unplug(device);
    session.WaitFor("sensor-removed");
    session.Sync();
    for (const int request : requests) ASSERT_EQ(session.CountAnswers(request), 1);
  }
}

TEST_F(SensorMethods, JudgeTheirParameters) {
  Plug(kForce);
  // This text and `step` lack the closing brace, which each line of the table adds after its own
  // parameters.
  const std::string sensor = R"({"sensorId": )" + std::to_string(sensorId);
  const std::string step = R"({"deviceId": 1, "processId": 1, "stepId": 1)";
  // Binary data of four bytes: valid as a parameter, but no calibration can be calculated from it.
  const std::string noPoints = R"({"__array_buffer__": [1, 2, 3, 4]})";
  const auto failed = [](const std::string& what) { return "-32000 Failed to " + what + "."; };
  // As a rule, a parameter that is absent or of the wrong type is invalid, while a well-formed
  // request that can't be fulfilled fails with the method's own message; an empty string stands
  // for success. Some lines mark the limits of this: a page given as a letter is accepted but -1
  // fails, and a sensor id of 1e30 is merely one that isn't found. The force sensor takes neither
  // a wavelength nor the modes of a rotary one, so those requests fail although their parameters
  // are valid.
  ExpectAnswers(
      session,
      {
          {"search-for-sensors", R"({"force": 1})", ""},
          {"search-for-sensors", "{}", kInvalid},
          {"sw:ignore-added-sensors", "{}", kInvalid},
          {"start-calibration-step", step + R"(, "inputValue": "x"})",
           failed("start calibration step")},
          {"update-calibration-step", step + "}", kInvalid},
          {"update-calibration-step", step + R"(, "inputValue": 1})",
           failed("update calibration step")},
          {"stop-calibration-step", step + R"(, "keep": 1})", kInvalid},
          {"stop-calibration-step", step + R"(, "keep": true})", failed("stop calibration step")},
          {"start-calibration-process", step + "}", failed("start calibration process")},
          {"stop-calibration-process", step + R"(, "keep": false})",
           failed("stop calibration process")},
          {"reset-factory-calibration", R"({"deviceId": "2"})", kInvalid},
          {"reset-factory-calibration", R"({"deviceId": -1})", failed("reset factory calibration")},
          {"calculate-calibration-coefficients",
           sensor + R"(, "voltages": [1], "references": [1]})", kInvalid},
          {"calculate-calibration-coefficients",
           sensor + R"(, "voltages": )" + noPoints + R"(, "references": )" + noPoints + "}",
           failed("calculate calibration coefficients")},
          {"set-sensor-calibration", sensor + R"(, "coeffs": [1, "a"]})", kInvalid},
          {"set-sensor-calibration", sensor + R"(, "coeffs": []})",
           failed("set sensor calibration")},
          {"save-sensor-calibration-to-sensor", sensor + R"(, "saveToPage": 0, "units": ""})",
           kInvalid},
          {"save-sensor-calibration-to-sensor", sensor + R"(, "saveToPage": "a", "units": "N"})",
           ""},
          {"save-sensor-calibration-to-sensor", sensor + R"(, "saveToPage": -1, "units": "N"})",
           failed("save sensor calibration")},
          {"get-sensor-calibration-save-params", R"({"sensorId": -1})",
           failed("query calibration save params")},
          {"set-sensor-selected-wavelength", sensor + R"(, "wavelength": 500})",
           failed("set sensor wavelength")},
          {"zero-sensor", sensor + "}", kInvalid},
          {"zero-sensor", R"({"sensorId": 1e30, "value": 1})", failed("zero sensor")},
          {"reverse-sensor", R"({"sensorId": 0})", failed("reverse sensor")},
          {"set-sensor-mode-x4", sensor + R"(, "enable": 1})", kInvalid},
          {"set-sensor-mode-x4", sensor + R"(, "enable": true})", failed("set sensor x4 mode")},
          {"set-sensor-zero-on-collect", sensor + R"(, "enable": true})",
           failed("set sensor zero on collect")},
      });
}

}  // namespace
}  // namespace qor
