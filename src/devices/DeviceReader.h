#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "src/platform/Clock.h"

namespace qor {

class Data;
class Device;
class DeviceChild;
class Sensor;
class SensorInfo;

// Fetches from a device what its thread is there for: sensors, live readings, measurements and
// attributes. It lasts for one connection and belongs to that thread. No exception leaves it, and
// what goes wrong with one channel doesn't keep it from the next.
class DeviceReader {
 public:
  explicit DeviceReader(Device& device) : mDevice(device) {}

  // The driver collects for them, with the device's present collection parameters. When it can't, a
  // query asks for the next try some seconds later.
  void StartLiveReadouts();
  // Harmless when there are none.
  void StopLiveReadouts();

  // One round of a device that queries; `cycle` counts them from 0. True when live readouts have to
  // be set up again, for a new sensor.
  bool Query(unsigned cycle);
  // For a device that logs and so can't be queried: gives each channel its built-in sensor.
  void AttachBuiltInSensors();

  // Moves what each channel has measured into its sensor's ring.
  void Measure();

  // Does nothing within half a second of the last time.
  void UpdateMonitoredAttributes();

 private:
  // Both attach what is new on the channel, and try again with the next query when that fails. The
  // second is false for an id that must be ignored.
  void QueryFixedChannel(DeviceChild& channel, bool autoConnect);
  bool QueryAutoIdChannel(DeviceChild& channel, bool autoConnect);
  bool Attach(std::shared_ptr<SensorInfo> entry, DeviceChild& channel);
  void ReportEnumeration();

  void ShowLiveValue(DeviceChild& channel);
  // Up to `max` new records, valid until the next call; nothing when the channel failed.
  std::optional<std::span<std::shared_ptr<Data>>> Fetch(DeviceChild& channel, int max);

  Device& mDevice;
  bool mLiveCollectionRunning = false;
  bool mRequeryRequested = false;
  std::optional<Deadline> mNextLiveTry;
  std::map<const DeviceChild*, int> mFailedRecordReads;  // in a row
  bool mChildEnumerationReported = false;
  Deadline mNextMonitoredUpdate = Deadline::In(0);

  // Room for a batch; it grows to the largest that was asked for.
  std::vector<int> mCounts;
  std::vector<long long> mTimes;
  std::vector<std::shared_ptr<Data>> mRecords;
};

}  // namespace qor
