#pragma once

// The wireless devices of the tests, as a scripted radio finds them.

#include <map>
#include <memory>
#include <string>
#include <utility>

#include "src/platform/BleHost.h"
#include "src/sdk_shared/Identifiers.h"
#include "tests/support/ScriptedDevice.h"

namespace qor::testing {

namespace gatt {

namespace uuid = sdk_shared::uuid;

inline const BleCharacteristicId kBattery{"180f", "2a19"};
inline const BleCharacteristicId kHeartRate{"180d", "2a37"};
inline const BleCharacteristicId kFromDevice{uuid::kBlobService, uuid::kBlobInput};
inline const BleCharacteristicId kToDevice{uuid::kBlobService, uuid::kBlobOutput};
inline const BleCharacteristicId kPhCalibration{uuid::kControlService, uuid::kPhCalibration};
inline const BleCharacteristicId kStatus{uuid::kControlService, uuid::kStatus};

// What both older sensors have, each in its own two services.
struct OlderSensor {
  OlderSensor(const char* measurement, const char* control)
      : reading{measurement, uuid::kReading},
        enable{measurement, uuid::kEnable},
        period{measurement, uuid::kPeriod},
        name{control, "2a00"},
        led1{control, uuid::kLed1},
        led2{control, uuid::kLed2} {}

  BleCharacteristicId reading, enable, period, name, led1, led2;
};
inline const OlderSensor kProbe(uuid::kProbeMeasurementService, uuid::kProbeControlService);
inline const OlderSensor kAmplifier(uuid::kMeasurementService, uuid::kControlService);

}  // namespace gatt

struct BleGadget {
  BleGadget(std::string identifier, std::string name) {
    advertisement.identifier = std::move(identifier);
    advertisement.name = std::move(name);
    advertisement.rssi = -50;
  }

  // Its firmware gets what is written to it, and what that sends is cut into notifications of 20
  // bytes.
  static BleGadget NewerDevice(std::string identifier, std::string name,
                               std::shared_ptr<ScriptedDevice> firmware = nullptr) {
    BleGadget gadget(std::move(identifier), std::move(name));
    gadget.advertisement.manufacturerData = Hex("ff ff 01 02 03");
    gadget.values = {{gatt::kFromDevice, {}}, {gatt::kToDevice, {}}};
    gadget.firmware = std::move(firmware);
    return gadget;
  }

  // The batteries of these three are at 87 %. The monitor has no maker's data.
  static BleGadget HeartRateMonitor(std::string identifier) {
    BleGadget gadget(std::move(identifier), "Polar strap");
    gadget.values = {{gatt::kBattery, {87}}, {gatt::kHeartRate, {}}};
    return gadget;
  }
  static BleGadget TemperatureProbe(std::string identifier) {
    return Older(std::move(identifier), "Probe", "3f 01", gatt::kProbe);
  }
  // It advertises as a pH sensor whatever its status is, and has the factory's calibration.
  static BleGadget Amplifier(std::string identifier, const std::string& status = "00 00") {
    BleGadget gadget = Older(std::move(identifier), "Amplifier", "41 01", gatt::kAmplifier);
    gadget.values[gatt::kPhCalibration] = Hex("00 70 b8 ff", 12);
    gadget.values[gatt::kStatus] = Hex(status);
    return gadget;
  }

  ble_event::Advertisement advertisement;
  std::map<BleCharacteristicId, Bytes> values;  // the characteristics that it has
  std::shared_ptr<ScriptedDevice> firmware;

 private:
  static BleGadget Older(std::string identifier, std::string name, const std::string& sensorNumber,
                         const gatt::OlderSensor& ids) {
    BleGadget gadget(std::move(identifier), std::move(name));
    gadget.advertisement.manufacturerData =
        Hex("ff ff 80 0c 00 00 00 00 00 00 00 00 " + sensorNumber, 15);
    gadget.values = {{gatt::kBattery, {87}}, {ids.period, Hex("e8 03 00 00")}};
    for (const auto& id : {ids.reading, ids.enable, ids.name, ids.led1, ids.led2})
      gadget.values[id] = {};
    return gadget;
  }
};

}  // namespace qor::testing
