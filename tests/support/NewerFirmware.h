#pragma once

// What a scripted newer device needs besides its channels to be tried with the application.

#include <atomic>
#include <thread>

#include "src/platform/Clock.h"
#include "tests/support/NewerDevice.h"
#include "tests/support/ScriptedUsbHost.h"

namespace qor::testing {

// A map for channels 1 and 2: "Pull" in newtons, which is twice the reading and can be shown in
// kilonewtons, and "Tilt" in degrees. `device` goes into the device's section.
inline std::string TwoChannelMap(const std::string& device = "") {
  return R"(<HXLMap HXLMapVersion="1.5"><Device>)" + device + R"(</Device><Channels>
<Sensor Channel="1" ID="PULL" Number="500"><Column><_Name>Pull</_Name><BaseUnit>N</BaseUnit>
<UnitConversions>K</UnitConversions>
<Transform Type="proportional"><Coeff N="0">2</Coeff></Transform></Column></Sensor>
<Sensor Channel="2" ID="TILT" Number="501"><Column><_Name>Tilt</_Name><BaseUnit>D</BaseUnit>
</Column></Sensor></Channels>
<Units><Unit ID="N"><_Symbol>newton</_Symbol></Unit><Unit ID="D"><_Symbol>deg</_Symbol></Unit>
<Unit ID="K"><_Symbol>kN</_Symbol><ConversionID>k</ConversionID></Unit></Units>
<Conversions><Conversion ID="k"><Coeff N="1">0.001</Coeff></Conversion></Conversions></HXLMap>)";
}

// The device of that map. By itself it calls its channels "Force" (N) and "Angle" (rad).
inline NewerDevice::Model TwoChannelModel(std::string map = TwoChannelMap()) {
  return {.channels = {{1, {}}, {2, {"Angle", "rad", 501}}}, .map = std::move(map)};
}

struct ScriptedAttribute {
  std::string name = "Gain";
  double value = 1;
  double step = 0.5;
  double minimum = 0;
  double maximum = 10;
  uint8_t kind = 1;      // 0 is a list, whose elements are "e0", "e1" and so on
  uint8_t flags = 0x15;  // available, visible, writable
};

// Gives a device attributes with the ids 0, 1, …, which keep what is written to them.
inline void AddAttributes(NewerDevice& device, const std::vector<ScriptedAttribute>& attributes) {
  using Reply = NewerDevice::Reply;
  const auto values = std::make_shared<std::vector<std::atomic<double>>>(attributes.size());
  for (size_t id = 0; id < attributes.size(); ++id) (*values)[id] = attributes[id].value;
  const auto access = [values](const Bytes& payload) {
    std::atomic<double>& value = values->at(NumberAt<uint32_t>(payload, 0));
    if (payload.size() == 12) value = NumberAt<double>(payload, 4);
    Bytes record = {1};
    Put(record, 1, value.load());
    return Reply{record};
  };
  device.On(0x67, Reply{{static_cast<uint8_t>(attributes.size()), 0, 0, 0}});
  device.On(0x68, [attributes](const Bytes& payload) {
    const ScriptedAttribute& attribute = attributes.at(NumberAt<uint32_t>(payload, 0));
    Bytes record = {attribute.kind, 0, attribute.flags};
    PutText(record, 3, attribute.name);
    PutText(record, 63, "dB");
    Put(record, 83, attribute.step);
    Put(record, 91, attribute.minimum);
    Put(record, 99, attribute.maximum);
    return Reply{record};
  });
  device.On(0x69, [](const Bytes& payload) {
    return Reply{{'e', static_cast<uint8_t>('0' + payload[4])}};
  });
  device.On(0x6A, access);
  device.On(0x6B, access);
}

// Gives a device one calibration process, number 1, for channel 1, whose steps have these types.
// An input step asks for 0 to 20 N. Sequence 0 is the factory's own.
inline void AddCalibration(NewerDevice& device, const Bytes& stepTypes) {
  using Reply = NewerDevice::Reply;
  device.On(0x61, [steps = static_cast<uint8_t>(stepTypes.size())](const Bytes& payload) {
    if (payload[0] > 1) return Reply::Error(0);
    Bytes record;
    PutText(record, 2, "Two points");
    Put<uint8_t>(record, 62, payload[0] + 1);
    Put(record, 63, steps);
    return Reply{record};
  });
  device.On(0x62, [stepTypes](const Bytes& payload) {
    Bytes record = {0, stepTypes.at(payload[1]), 0x02};
    PutText(record, 6, "Step " + std::to_string(payload[1]));
    PutText(record, 66, "N");
    Put(record, 83, 5.0f);
    Put(record, 91, 20.0f);
    return Reply{record};
  });
  device.On(0x63, Reply{{1}});
  device.On(0x65, Reply{{1}});
  device.On(0x66, Reply{Hex("01 00 01", 27)});  // the factory's calibration is there, and in use
}

// The answer to 0x64, with a second range of 2 to 3.
inline NewerDevice::Reply StepResult(uint8_t type, float value, bool passed = true) {
  Bytes record = {passed, 0, 0, type};
  Put(record, 85, value);
  Put(record, 97, 2.0f);
  Put(record, 101, 3.0f);
  return {record};
}

// Spares a test the second that the library lets a USB device settle: while this lives, the clock
// jumps until the socket has been opened. The test releases the clock in the end.
class SkipSettling {
 public:
  explicit SkipSettling(std::shared_ptr<UsbSocket> socket)
      : mThread([socket, before = socket->OpenAttempts()](std::stop_token stop) {
          // Ever more slowly: each jump uses up one of the driver's looks at the open.
          for (int pause = 2;; pause = std::min(pause * 2, 200)) {
            std::this_thread::sleep_for(std::chrono::milliseconds(pause));
            if (stop.stop_requested() || socket->OpenAttempts() > before) return;
            Clock::Advance(1);
          }
        }) {}

 private:
  std::jthread mThread;
};

}  // namespace qor::testing
