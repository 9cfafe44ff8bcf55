// One experiment with a sensor of every kind, from finding them to the reopened file.

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>

#include "tests/module/Session.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/Eventually.h"
#include "tests/support/NewerDevice.h"
#include "tests/support/ScriptedRadio.h"
#include "tests/support/ScriptedUsbHost.h"

namespace qor::testing {
namespace {

using ::testing::DoubleNear;
using ::testing::ElementsAre;
using ::testing::Pointwise;

// A device with one sensor, which answers every start with the same values.
std::shared_ptr<NewerDevice> Measuring(const std::string& name, const std::string& unit,
                                       uint32_t number, const std::vector<float>& values) {
  // The map describes the same sensor as the model below: channel 1, the same name and number. The
  // column points to its unit through the id "U", so only the symbol changes with the unit passed
  // in. Name and unit go into the XML unescaped and must hold no markup characters.
  const std::string map =
      R"(<HXLMap HXLMapVersion="1.5"><Channels><Sensor Channel="1" ID=")" + name + R"(" Number=")" +
      std::to_string(number) + R"("><Column><_Name>)" + name +
      R"(</_Name><BaseUnit>U</BaseUnit></Column></Sensor></Channels><Units><Unit ID="U"><_Symbol>)" +
      unit + "</_Symbol></Unit></Units></HXLMap>";
  // The serial number is built from the sensor number: 501 gives "0A000501", which is also the end
  // of the name the radio gadget advertises in the test below.
  const auto device = std::make_shared<NewerDevice>(
      NewerDevice::Model{.channels = {{1, {name, unit, number}}},
                         .serialNumber = "0A000" + std::to_string(number),
                         .map = map});
  device->On(0x18, NewerDevice::Reply{.then = NewerDevice::Floats(1, values)});
  return device;
}

// On the cable, on the air and simulated, in this order or the opposite one.
void ConnectAll(Session& session, bool reversed) {
  // The steps are kept as functions so that their order can be turned round before any of them
  // runs.
  std::vector<std::function<void()>> steps = {
      [&] {
        session.Call("-poll-devices");
        session.WaitFor("sensor-ready");
      },
      [&] {
        constexpr char kDiscovered[] = "devmgr:bluetooth-device-discovered";
        session.Call("start-bluetooth-discovery");
        Eventually([&] {
          session.Call("-poll-devices");
          return !session.Heard(kDiscovered).empty();
        });
        // The id comes from the discovery message, so this step cannot run before polling has
        // brought one.
        session.Call("connect-bluetooth-device",
                     Json(R"({"deviceId": $})", At(session.WaitFor(kDiscovered), "id")));
      },
      [&] { session.AddSimulated("HXL-TMP"); }};
  if (reversed) std::ranges::reverse(steps);
  for (const auto& step : steps) step();
  // The radio and simulated steps don't wait for their own sensor, so this wait covers all three.
  // A failed ASSERT leaves only this function; the calling test goes on.
  ASSERT_TRUE(Eventually([&] { return session.Heard("sensor-ready").size() == 3; }));
  session.Sync();
}

TEST(Whole, ThreeKindsOfSensorsAreCollectedComputedFittedSavedAndFoundAgain) {
  const ConsoleLines quiet;
  // Radio and USB host are declared before both sessions and so outlive them.
  const InstalledRadio radio;
  const ScriptedUsb usb;
  // The values make every later result easy to check: Force is 2 * Stretch - 3 in each row (2 * 2
  // - 3 = 1, 2 * 6 - 3 = 9), and Work is their product (1 * 2 = 2, 9 * 6 = 54).
  usb->Plug(UsbGadget::NewerHid(0x1a, Measuring("Force", "N", 500, {1, 3, 5, 7, 9})));
  radio->Place(BleGadget::NewerDevice("w", "HXL-FOR 0A000501",
                                      Measuring("Stretch", "cm", 501, {2, 3, 4, 5, 6})));
  // The simulated sensor's expected values, 0.003 times the square of the row number: 0.003 * 16 =
  // 0.048 in row 4.
  const std::vector<double> temperatures = {0, 0.003, 0.012, 0.027, 0.048};
  // Used after the first run, after the import and after the second run, which must all show the
  // same five rows.
  const auto expectRun = [&](Session& session) {
    EXPECT_THAT(session.WaitForValues("Work", 5), ElementsAre(2, 9, 20, 35, 54));
    EXPECT_THAT(session.Exported("Time"), ElementsAre(0, 0.5, 1, 1.5, 2));
    EXPECT_THAT(session.Exported("Force"), ElementsAre(1, 3, 5, 7, 9));
    EXPECT_THAT(session.Exported("Stretch"), ElementsAre(2, 3, 4, 5, 6));
    EXPECT_THAT(session.Values("Temperature"), Pointwise(DoubleNear(1e-6), temperatures));
  };
  // The formula names its operands by column group, not by column. The group of a sensor stays the
  // same from run to run, as is checked at the end. The ids are looked up in the session passed
  // in.
  const auto workFormula = [](const Session& session) {
    return Json(R"({"equStr": "\"Force\" * \"Stretch\"", "parsed": {"expr": {"type": "MULT",
                    "left": {"type": "STRING", "columnGroupId": $},
                    "right": {"type": "STRING", "columnGroupId": $}}}})",
                session.Column("Force").Get("groupId"), session.Column("Stretch").Get("groupId"));
  };

  // These two are what the first session hands to the second, so they live outside its block.
  std::string saved;
  std::vector<std::string> columns;
  {
    Session session;
    ConnectAll(session, false);
    session.Call(
        "create-user-calc-column",
        Json(
            R"({"name": "Work", "unit": "N cm", "calcEquation": "custom", "calcCoefficients": [], "calcCustomEq": $,
                          "precision": {"precision": 3, "useSciNotation": false, "useSigFigs": false}})",
            workFormula(session)));
    // A row every 0.5 up to and including 2 gives 2 / 0.5 + 1 = 5 rows.
    session.SetTimes(0.5, 2);
    session.Collect();
    expectRun(session);

    constexpr int kLinear = 2;
    // Stretch is x and Force is y, so the line to be found has slope 2 and intercept -3.
    const pp::Var fit =
        session.Call("qora:compute-curve-fit",
                     Json(R"({"type": $, "xVals": $, "yVals": $})", kLinear,
                          AsBytes(session.Values("Stretch")), AsBytes(session.Values("Force"))));
    // Graph calls take column ids, unlike the formula, which takes group ids.
    const pp::Var stretch = session.Column("Stretch").Get("id"),
                  force = session.Column("Force").Get("id");
    const pp::Var graph =
        At(session.Call("add-graph", Json(R"({"title": "Spring", "baseColumnId": $})", stretch)),
           "graphId");
    session.Call("add-graph-traces",
                 Json(R"({"graphId": $, "traces": [{"baseColumnId": $, "traceColumnId": $,
                                              "isRightAxisTrace": false}]})",
                      graph, stretch, force));
    // The coefficients are passed on from the fit computed above, for the same pair of columns as
    // the trace.
    session.Call(
        "add-graph-curve-fit",
        Json(
            R"({"graphId": $, "baseColumnId": $, "traceColumnId": $, "fitType": "LINEAR", "coeffs": $,
                          "infoBox": {"x": 1, "y": 2, "isCollapsed": false}})",
            graph, stretch, force, At(fit, "coefficients")));
    // Names and document are taken while the experiment is still open.
    columns = session.ColumnNames();
    saved = session.Export();
    session.Call("uninit");
  }

  // Another day: the sensors come in another order.
  Session session({.opens = false});
  // The session is told the id of the imported experiment before the checks below look up its
  // columns.
  session.SetExperimentId(
      At(session.Call(
             "import",
             Json(R"({"path": "saved.xmbl", "format": "xmbl", "content": $, "subset": null})",
                  saved)),
         "experimentId")
          .AsInt());
  session.Call("sw:ignore-added-sensors", R"({"ignoreSensors": false})");
  session.Call("experiment-restoring");
  // No sensor has been connected and nothing collected in this session, so these values, Work
  // included, come from the imported document.
  expectRun(session);
  // The title picks out the message about the saved graph.
  const pp::Var graph = session.WaitFor("dw:data-graph-updated", [](const pp::Var& params) {
    return At(params, "title").AsString() == "Spring";
  });
  // The slope comes first, then the intercept, as fitted before saving.
  EXPECT_NEAR(At(graph, "curveFits.0.coeffs.0").AsDouble(), 2, 1e-9);
  EXPECT_NEAR(At(graph, "curveFits.0.coeffs.1").AsDouble(), -3, 1e-9);
  session.Call(
      "update-column-group",
      Json(
          R"({"groupId": $, "properties": {"calcEquation": "custom", "calcCoefficients": [], "calcCustomEq": $}})",
          session.Column("Work").Get("groupId"), workFormula(session)));
  // Noted before the new run, so that its Force column can be compared with the imported one.
  const int forceGroup = session.Column("Force").Get("groupId").AsInt();
  const int firstRun = session.Column("Force").Get("dataSetId").AsInt();

  ConnectAll(session, true);
  session.Call("create-new-dataset");
  session.Collect();
  // The sensors came in the opposite order, so the order of columns is left open, but none may be
  // added or missing.
  EXPECT_THAT(session.ColumnNames(), ::testing::UnorderedElementsAreArray(columns));
  // A returning sensor must go on in its old column group, while its values go to a new data set.
  EXPECT_EQ(session.Column("Force").Get("groupId").AsInt(), forceGroup);
  EXPECT_NE(session.Column("Force").Get("dataSetId").AsInt(), firstRun);
  expectRun(session);
}

}  // namespace
}  // namespace qor::testing
