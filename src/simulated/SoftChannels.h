#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <string>

#include "src/devices/DeviceChild.h"

namespace qor {

// The channels of the simple simulated device. Their sensor is the one of their manual sensor id.

// A sine wave of raw values.
class SoftSineChannel : public DeviceChild {
 public:
  using DeviceChild::DeviceChild;

  // From the next sample on. Any thread.
  void Configure(double frequency, double amplitude, double offset);

  void GenerateData(std::shared_ptr<Data> data) override;

 private:
  std::atomic<double> mAmplitude{2.1};
  std::atomic<double> mOffset{0.4};
  std::atomic<double> mFrequency{0.014};
};

// Plays a chromatogram, a point for each sample and with the point's own time, whatever the period.
// Then it holds the last value. For the device's thread.
class SoftGCChannel : public DeviceChild {
 public:
  SoftGCChannel(Device& device, const std::string& name, int channel, int sensorNumber,
                unsigned channelMask)
      : DeviceChild(device, name, channel, sensorNumber, channelMask, true, true) {}

  void Rewind() { mPosition = 0; }
  void GenerateData(std::shared_ptr<Data> data) override;

 private:
  size_t mPosition = 0;
};

}  // namespace qor
