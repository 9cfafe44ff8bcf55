/*
 * Stands in for hardware with answers that are computed on the spot. Collections start from a
 * sample period and a count set on each channel, while the oven is nothing but a profile and the
 * time it was set, from which its temperature is worked out at each query.
 */
#include "src/simulated/SimulatedDriver.h"

#include <algorithm>

#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/platform/Clock.h"

namespace qor {
namespace {

constexpr double kRoomTemperature = 22;
constexpr double kSecondsPerDegree = 10;

}  // namespace

int SimulatedDriver::QuerySensorId(DeviceChild& channel) {
  return channel.GetManualSensorId();
}

bool SimulatedDriver::PrepareCollection(Device& device) {
  const double period = device.GetCollectionParams().delta;
  for (DeviceChild* channel : device.GetChildren()) {
    channel->SetSamplePeriod(period);
    // Sampling continues from this count, so without the reset a second run would stay silent
    // until it had outlasted the first.
    channel->SetSampleCount(0);
  }
  return true;
}

bool SimulatedDriver::GetGCDeviceInfo(Device&, GCDeviceInfo& info) {
  info.modelCode = 2;
  info.hasSensitivity = true;
  info.startTemp = info.finalTemp = {35, 160};
  info.startHoldTime = info.finalHoldTime = {0, 999};
  info.rampRate = {0, 10};
  info.pressure = {1, 21};
  return true;
}

bool SimulatedDriver::CheckGCReady(Device&, bool& ready, double& temperature, double& pressure) {
  const double speed = Speed();
  MutexLock lock(mOvenMutex);
  // At speed 1 and 30 seconds after the profile was set, this is 22 + 30 / 10 = 25 degrees. It
  // goes on rising without limit, so the reported temperature is capped below.
  const double heated =
      kRoomTemperature + (Clock::Seconds() - mHeatStartTime) * speed / kSecondsPerDegree;
  ready = heated >= mHeatProfile.startTemp;
  temperature = std::min(heated, mHeatProfile.startTemp);
  pressure = mHeatProfile.pressure;
  return true;
}

bool SimulatedDriver::SetGCHeatProfile(Device&, const GCHeatProfile& profile) {
  MutexLock lock(mOvenMutex);
  mHeatProfile = profile;
  mHeatStartTime = Clock::Seconds();
  return true;
}

bool SimulatedDriver::ClearGCHeatProfile(Device&) {
  MutexLock lock(mOvenMutex);
  mHeatProfile = {};
  return true;
}

}  // namespace qor
