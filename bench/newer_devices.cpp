// The way of a newer device's measurements: from the bytes that its transport delivers to the
// library's reader, against a plain loop over the packets; and from there to the device model's
// records, against the library and a plain loop.
//
// Prints the time for a value, then the ratio. Aims: within 3 times, and within 1.5.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "bench/ratio.h"
#include "src/RQ7IO_lib/CRQ7IODevice.h"
#include "src/RQ7IO_lib/GMBLTRBBlobSource.h"
#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/devices/Data.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/sensors/Sensor.h"
#include "tests/support/NewerDevice.h"
#include "tests/support/ScriptedRadio.h"
#include "tests/support/ScriptedUsbHost.h"

using namespace qor;
using namespace qor::testing;

namespace {

constexpr int kSamples = 10000;

// Written by every measured piece of work, so that none is left out.
volatile double sResult;

double sValues[2][kSamples];
int64_t sTimes[2][kSamples];

// Packets of sub-type 6, as full as they can be, with kSamples for each of the first channels.
Bytes MakeStream(int channels) {
  Bytes stream;
  for (int left = kSamples; left > 0;) {
    const int count = std::min(left, 61 / channels);
    Bytes body = {6, static_cast<uint8_t>((1 << channels) - 1), 0, static_cast<uint8_t>(count), 0};
    for (int i = 0; i < count * channels; ++i) Put(body, body.size(), static_cast<float>(left + i));
    for (const uint8_t byte : NewerDevice::Packet(0x38, body)) stream.push_back(byte);
    left -= count;
  }
  return stream;
}

void DecodePlainly(const Bytes& stream, int channels) {
  int row = 0;
  for (size_t at = 0; at < stream.size(); at += stream[at + 1]) {
    const uint8_t* const packet = &stream[at];
    uint8_t sum = 0;
    for (int i = 0; i < packet[1]; ++i) sum += packet[i];
    if (static_cast<uint8_t>(sum - packet[3]) != packet[3]) continue;
    for (int i = 0; i < packet[7]; ++i, ++row) {
      for (int channel = 0; channel < channels; ++channel) {
        float value;
        std::memcpy(&value, packet + 9 + 4 * (i * channels + channel), sizeof value);
        sValues[channel][row] = value;
        sTimes[channel][row] = int64_t{row} * 1000;
      }
    }
  }
  sResult = sValues[0][row - 1] + static_cast<double>(sTimes[0][row - 1]);
}

// As the reader thread would, which has nothing to do here.
void Deliver(void* handle, std::span<const uint8_t> stream) {
  auto& source = static_cast<RQ7IO_sdk::GMBLTRBBlobSource&>(
      static_cast<RQ7IO_sdk::CRQ7IODevice*>(handle)->Source());
  for (size_t at = 0; at < stream.size(); at += 63) {
    source.Receive(stream.subspan(at, std::min<size_t>(63, stream.size() - at)));
  }
}

int Read(void* handle, int channel) {
  const int count =
      RQ7IO_Device_ReadMeasurements(handle, channel, sValues[channel], sTimes[channel], kSamples);
  if (count != kSamples) std::abort();
  return count;
}

void CompareDecoding(const char* name, void* handle, int channels) {
  const Bytes stream = MakeStream(channels);
  CompareWithFloor(
      name, kSamples * channels,
      [&] {
        Deliver(handle, stream);
        for (int channel = 0; channel < channels; ++channel) sResult = Read(handle, channel);
      },
      [&] { DecodePlainly(stream, channels); }, 300);
}

// Each round needs its samples delivered, which takes a small share of both times.
void CompareRecords(DeviceInterface& driver, Device& device) {
  DeviceChild& channel = *device.GetChildren().front();
  channel.AttachSensor(std::make_shared<Sensor>(nullptr, 0));
  const Bytes stream = MakeStream(1);
  std::vector<std::shared_ptr<Data>> records(kSamples);
  const auto ours = [&] {
    Deliver(device.GetHandle(), stream);
    if (driver.GetMeasurements(channel, records.data(), kSamples) != kSamples) std::abort();
  };
  const auto floor = [&] {
    Deliver(device.GetHandle(), stream);
    for (int i = 0, count = Read(device.GetHandle(), 0); i < count; ++i) {
      records[i] = std::make_shared<Data>();
      records[i]->kind = Data::kRaw;
      records[i]->rawValue = sValues[0][i];
      records[i]->time = static_cast<double>(sTimes[0][i]) / 1e6;
    }
  };
  CompareWithFloor("records of 10,000 samples", kSamples, ours, floor);
}

}  // namespace

int main() {
  const ScriptedUsb usb;
  const InstalledRadio radio;
  usb->Plug(UsbGadget::NewerHid(0x1a, std::make_shared<NewerDevice>()));
  const auto driver = std::make_shared<DeviceInterfaceRQ7IO>();
  driver->Init();
  driver->SearchForDevices();
  const auto device = driver->GetDevices().at(0);
  if (!driver->ConnectDevice(*device)) return 1;

  CompareDecoding("packets of one channel", device->GetHandle(), 1);
  CompareDecoding("packets of two channels", device->GetHandle(), 2);
  CompareRecords(*driver, *device);

  driver->DisconnectDevice(*device);
  driver->Shutdown();
}
