#pragma once

// What finite collections and offline logging share: both are runs that a device of the newer
// family records by itself and hands over later. For the thread that has the device.

#include <cstdint>
#include <optional>

#include "src/devices/CollectionParams.h"

namespace qor {

class DeviceRQ7IO;
class Sensor;

// The samples of a run with one at time 0, one at or after `duration`, and `extra` more. Empty when
// the numbers make no run, or one too long for a device to count.
std::optional<uint32_t> CountSamples(double period, double duration, uint32_t extra = 0);

// A trigger as a device sees it, which knows nothing of calibrations and units.
struct RawTrigger {
  static constexpr uint8_t kRising = 1, kFalling = 2;

  // The user's setting as it stands.
  static RawTrigger From(const CollectionTrigger& trigger);
  // The same for readings of this sensor, and the way back.
  static RawTrigger From(const CollectionTrigger& trigger, const Sensor& sensor);
  void ApplyTo(CollectionTrigger& trigger, const Sensor& sensor) const;

  uint8_t direction;
  double threshold;
};

struct RunSetup {
  uint32_t channelMask = 0;
  double period = 0;
  std::optional<uint8_t> triggerChannel;  // empty unless one of its sensors triggers
  RawTrigger trigger;
};

// What a run takes, without a word to the device.
RunSetup PlanRun(const DeviceRQ7IO& device, const CollectionParams& params);
// Gives each channel that has a sensor the period of the run, and plans with what became of it.
RunSetup SetUpRun(DeviceRQ7IO& device, const CollectionParams& params);

// Enables the channels of the mask and disables the others.
void EnableChannelsOfRun(DeviceRQ7IO& device, uint32_t channelMask);

// Takes every channel's retrieved records away.
void ClearRetrievedData(DeviceRQ7IO& device);

struct Playback {
  uint32_t channelMask;
  uint64_t samples;   // of each channel
  double timeOrigin;  // the time stamp that becomes time 0, in seconds
  int timeoutMs;      // how long the device may be silent
};

struct PlaybackResult {
  bool isWhole = false;  // each channel has all its samples
  uint64_t total = 0;
};

// Reads the run that a device has begun to play back, reports the progress, and leaves what arrived
// with the channels. The records' raw values are calibrated, since a data set stores them as they
// are.
PlaybackResult ReadPlayback(DeviceRQ7IO& device, const Playback& playback);

// Gives the experiment what the channels hold. Unless that succeeds, the device's copy is the only
// one.
bool HandRunOver(DeviceRQ7IO& device);

}  // namespace qor
