#pragma once

// What the rigs' devices run.

#include <cmath>
#include <memory>

#include "tests/support/NewerDevice.h"

namespace qor::testing {

// Sends back whatever it gets.
class Echo : public ScriptedDevice {
 public:
  void Receive(const Bytes& bytes) override { Send(bytes); }
};

// A device of the newer family that answers every start with three samples of its two channels.
inline std::shared_ptr<ScriptedDevice> MakeMeasuringDevice() {
  Bytes body = Hex("06 03 00 03 00");
  for (const float value : {1.f, 10.f, 2.f, NAN, 3.f, 30.f}) Put(body, body.size(), value);
  const auto device = std::make_shared<NewerDevice>();
  device->On(0x18, NewerDevice::Reply{.then = {NewerDevice::Packet(0x38, body)}});
  return device;
}

}  // namespace qor::testing
