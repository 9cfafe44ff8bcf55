#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "tests/module/Session.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/HurriedClock.h"
#include "tests/support/NewerFirmware.h"
#include "tests/support/ScriptedRadio.h"

namespace qor::testing {

// The application with one scripted newer device, which Plug puts on USB.
class NewerDevices : public ::testing::Test {
 protected:
  using Reply = NewerDevice::Reply;

  explicit NewerDevices(const Session::Options& options = {}) : session(options) {}

  // Each start is answered with 1, 2, 3 on channel 1 and 10, 20, 30 on channel 2.
  void Make(NewerDevice::Model model = TwoChannelModel()) {
    firmware = std::make_shared<NewerDevice>(std::move(model));
    firmware->On(
        0x18,
        Reply{{}, {NewerDevice::Floats(1, {1, 2, 3})[0], NewerDevice::Floats(2, {10, 20, 30})[0]}});
  }

  // Returns when that many sensors are ready, and connecting has ended.
  void Plug(int sensors = 2) {
    session.Forget();
    const SkipSettling skip(usb->Plug(UsbGadget::NewerHid(0x1a, firmware)));
    session.Call("-poll-devices");
    deviceId = At(session.WaitFor("devmgr:usb-device-added"), "id").AsInt();
    for (int i = 0; i < sensors; ++i) session.WaitFor("sensor-ready");
    session.Sync();
  }

  // Whatever waits for the device times out at once.
  void Unplug() {
    usb->Unplug(0x1a);
    Clock::Hurry(200);
    session.Call("-poll-devices");
    session.WaitFor("devmgr:usb-device-removed");
    session.Sync();
    Clock::Hurry(1);
  }

  template <class... Values>
  pp::VarDictionary ForDevice(const std::string& json = "{}", const Values&... values) {
    pp::VarDictionary params = Json(json, values...);
    params.Set("deviceId", deviceId);
    params.Set("deviceID", deviceId);
    return params;
  }

  // "name of the sensor/name of its column/unit" for the next two sensors.
  std::vector<std::string> AddedSensors() {
    std::vector<std::string> sensors;
    for (int i = 0; i < 2; ++i) {
      const pp::Var sensor = session.WaitFor("sensor-added");
      sensors.push_back(At(sensor, "name").AsString() + "/" +
                        At(sensor, "sensorInfo.units.0.columnName").AsString() + "/" +
                        At(sensor, "units").AsString());
    }
    return sensors;
  }

  HurriedClock clock{1};
  ConsoleLines console;
  ScriptedUsb usb;
  InstalledRadio radio;
  std::shared_ptr<NewerDevice> firmware;
  Session session;
  int deviceId = 0;
};

}  // namespace qor::testing
