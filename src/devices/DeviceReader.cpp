/*
 * Recognizes the sensors on a device's channels and passes their readings on, for one connection.
 * Query compares what a channel reports with what is attached to it, attaches what is new and,
 * while live collection runs, shows the newest reading; Measure hands whole batches to the sensors
 * instead. Both get their records through Fetch, which lends out one shared buffer, so a batch
 * must be used up before the next fetch. A sensor that Query attaches ends the live collection,
 * and Query then returns true so that StartLiveReadouts can be called again.
 */
#include "src/devices/DeviceReader.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "src/devices/Contained.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceInterface.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorDDS.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

constexpr int kMeasuringBatch = 10000;
constexpr int kLiveBatch = 1000;
constexpr unsigned kCyclesPerBatteryCheck = 60;
constexpr double kMonitoringPeriod = 0.501;
constexpr double kLiveRetryPause = 3;
constexpr int kRecordReads = 3;

// Changes the calibration only when its equation type equals the record's; coefficients of another
// equation would give wrong values. A record that doesn't fit is still logged, and a null one
// leaves the calibration as it is.
void ApplySensorRecord(const SensorDDS* record, Calibration& calibration) {
  if (!record) {
    Log("No DDS Record");
    return;
  }
  const bool fits = calibration.GetType() == record->GetEquationType();
  if (fits) calibration.ApplyDDS(*record);
  if (!WouldLog()) return;
  std::ostringstream line;
  line << *record;
  if (!fits) {
    line << "IGNORING DDS: Calibration equation mismatch, sensormap:" << calibration.GetType()
         << " != dds:" << record->GetEquationType();
  }
  Log(line.str());
}

void TakeOffline(DeviceChild& channel) {
  // Id 0 stands for an offline channel, so a channel that stays empty isn't logged and detached
  // again in every round.
  if (channel.GetSensorId() == 0) return;
  channel.SetSensorId(0);
  Log("Sensor is now offline");
  channel.DetachSensor();
}

}  // namespace

void DeviceReader::StartLiveReadouts() {
  const bool prepared =
      Contained(__func__, [this] { return mDevice.PrepareInterfaceForCollection(); });
  Log("Device::RunStartQuerying - [Live Readouts] Prepared: %s", prepared ? "OK" : "FAILED");
  if (prepared) {
    mLiveCollectionRunning =
        Contained(__func__, [this] { return mDevice.StartInterfaceCollection(); });
    Log("Device::RunStartQuerying - [Live Readouts] Collection Started: %s",
        mLiveCollectionRunning ? "OK" : "FAIL");
  }
  // After a failure the deadline makes a query, three seconds later or more, return true; success
  // clears an older deadline.
  mNextLiveTry.reset();
  if (!mLiveCollectionRunning) mNextLiveTry = Deadline::In(kLiveRetryPause);
}

void DeviceReader::StopLiveReadouts() {
  // The flag is cleared before the driver is asked, so a stop that fails isn't tried a second time
  // but becomes a device error.
  if (!std::exchange(mLiveCollectionRunning, false)) return;
  const bool stopped = Contained(__func__, [this] { return mDevice.StopInterfaceCollection(); });
  Log("Device::RunStopQuerying: [Live Readouts] Collection Stopped: %s", stopped ? "OK" : "FAIL");
  if (!stopped) mDevice.SetError(DeviceError::COMMUNICATION_FAILED);
}

bool DeviceReader::Query(unsigned cycle) {
  UpdateMonitoredAttributes();
  const bool autoConnect = !SensorWorld::Instance()->IsSensorAutoConnectDisabled();
  for (DeviceChild* channel : mDevice.GetChildren()) {
    Contained(__func__, [&] {
      if (!channel->IsAutoId()) {
        QueryFixedChannel(*channel, autoConnect);
      } else if (!QueryAutoIdChannel(*channel, autoConnect)) {
        // This leaves the lambda, not the loop: the channel with the invalid id shows no live
        // value, and the next channel has its turn.
        return;
      }
      // Attaching a sensor clears the flag, so from that channel on the rest of the round shows no
      // live values.
      if (mLiveCollectionRunning) ShowLiveValue(*channel);
    });
  }
  ReportEnumeration();

  Contained(__func__, [&] {
    // Cycles 0, 60, 120 and so on check the battery; invalid attributes are read again in even
    // cycles.
    if (cycle % kCyclesPerBatteryCheck == 0) mDevice.GetInterface().CheckBattery(mDevice);
    if (cycle % 2 == 0 && mDevice.HasInvalidDeviceAttributes()) mDevice.ReadAllDeviceAttributes();
  });
  if (mNextLiveTry && mNextLiveTry->HasPassed()) {
    // Cleared so that one failed start asks for one new try; another failure sets a new deadline.
    mNextLiveTry.reset();
    mRequeryRequested = true;
  }
  return std::exchange(mRequeryRequested, false);
}

void DeviceReader::QueryFixedChannel(DeviceChild& channel, bool autoConnect) {
  const auto entry = channel.GetSensorInfo();
  if (const auto sensor = channel.GetSensor()) {
    // The attached sensor holds a copy of the entry, so the comparison is by content. When the
    // entry has changed or is gone, the old sensor is detached even if autoConnect is off.
    if (entry && sensor->GetInfo()->IsCopyOf(*entry)) return;
    channel.DetachSensor();
  }
  if (entry && autoConnect) Attach(SensorInfo::CopyOf(entry), channel);
}

bool DeviceReader::QueryAutoIdChannel(DeviceChild& channel, bool autoConnect) {
  const int autoId = mDevice.GetInterface().QuerySensorId(channel);
  if (!channel.IsSensorIdValid(autoId)) {
    Log(LogLevel::kWarning, "Sensor channel reports invalid sensor id (%d). Ignoring.", autoId);
    return false;
  }
  if (autoId == channel.GetSensorId()) return true;
  if (autoConnect)
    Log("%s Channel %d: sensorId=%d", mDevice.GetName().c_str(), channel.GetChannel(), autoId);
  if (!autoConnect || autoId == 0) {
    TakeOffline(channel);
    return true;
  }

  const auto supported = channel.GetSupportedSensors();
  const auto entry = std::ranges::find(supported, autoId, &SensorInfo::autoId);
  if (entry == supported.end()) {
    // Remembering the unsupported id makes the next query return early at the comparison above,
    // instead of searching and logging again.
    channel.SetSensorId(autoId);
    Log("Found Unsupported Sensor id=%d in channel: %s", autoId, channel.GetName().c_str());
    channel.DetachSensor();  // or its readings would pass for those of the sensor before it
    return true;
  }
  auto copy = SensorInfo::CopyOf(*entry);
  if (DeviceChild::HasOwnMemory(autoId)) {
    const auto record = channel.GetSensorDDS();
    int& failures = mFailedRecordReads[&channel];
    // The first two failures leave the channel offline with id 0, so the next query takes the
    // sensor for new and reads its record again. The third goes on without a record, and the
    // sensor gets the calibration of its list entry.
    if (!record && channel.ReadsSensorDDS() && ++failures < kRecordReads) {
      TakeOffline(channel);
      return true;
    }
    failures = 0;
    ApplySensorRecord(record.get(), *copy->GetCalibration());
  }
  channel.SetSensorId(autoId);
  // With id 0 the next query sees a difference again and repeats the attempt; with autoId kept, it
  // would take the sensor for attached.
  if (!Attach(std::move(copy), channel)) channel.SetSensorId(0);
  return true;
}

bool DeviceReader::Attach(std::shared_ptr<SensorInfo> entry, DeviceChild& channel) {
  // Set before anything can fail, so Query returns true even if the sensor can't be created.
  mRequeryRequested = true;
  if (std::exchange(mLiveCollectionRunning, false)) mDevice.GetInterface().StopCollection(mDevice);
  const int autoId = entry->autoId;
  return SensorWorld::Instance()->CreateAndAttachSensor(std::move(entry), autoId, channel);
}

void DeviceReader::AttachBuiltInSensors() {
  constexpr const char* kOperation = "RunConnected_REMOTE_CHECK";
  Log("%s, %d: offline collection in progress", kOperation, __LINE__);
  for (DeviceChild* channel : mDevice.GetChildren()) {
    Contained(kOperation, [&] {
      const auto entry = channel->GetSensorInfo();
      if (channel->GetSensor()) {
        Log("%s, %d: detaching existing sensor", kOperation, __LINE__);
        channel->DetachSensor();
        channel->SetSensorId(0);
      }
      if (!entry) return;
      Log("%s, %d: attaching new sensor", kOperation, __LINE__);
      // Called directly and not through Attach, which would stop a live collection and ask for a
      // requery.
      SensorWorld::Instance()->CreateAndAttachSensor(SensorInfo::CopyOf(entry), entry->autoId,
                                                     *channel);
    });
  }
  ReportEnumeration();
}

void DeviceReader::ReportEnumeration() {
  // The flag is set first, so there is one report for each reader, even if the observer throws or
  // the device has no shared owner left.
  if (std::exchange(mChildEnumerationReported, true)) return;
  if (const auto device = mDevice.weak_from_this().lock())
    Contained(__func__, [&] { SensorWorld::Instance()->OnChildEnumerationComplete(device); });
}

void DeviceReader::ShowLiveValue(DeviceChild& channel) {
  const auto sensor = channel.GetSensor();
  if (!sensor) return;
  const auto records = Fetch(channel, kLiveBatch);
  if (!records) Log("[Live Readouts] Failed to process measurements.");
  if (!records || records->empty()) return;

  // Of five records, the fifth alone is calibrated and shown.
  sensor->GetCalibration()->Calibrate(records->last(1));
  auto newest = records->back();
  // The buffer would otherwise keep the records alive until later fetches overwrite them; `newest`
  // holds its own reference.
  std::ranges::fill(*records, nullptr);
  SensorWorld::Instance()->SensorLiveValueAvailable(sensor, std::move(newest));
}

void DeviceReader::Measure() {
  for (DeviceChild* channel : mDevice.GetChildren()) {
    const auto sensor = channel->GetSensor();
    if (!sensor) continue;
    Contained(__func__, [&] {
      const auto records = Fetch(*channel, kMeasuringBatch);
      if (!records) {
        Log("Failed to process measurements.");
      } else if (sensor->AddMeasurements(*records) < records->size()) {
        // Fewer accepted than fetched, such as 480 of 500, means the ring is full. The records
        // left in the buffer are let go and the device gets the error.
        std::ranges::fill(*records, nullptr);
        mDevice.SetError(DeviceError::BUFFER_OVERFLOW);
      }
    });
  }
}

std::optional<std::span<std::shared_ptr<Data>>> DeviceReader::Fetch(DeviceChild& channel, int max) {
  if (std::ssize(mRecords) < max) mRecords.resize(max);
  DeviceInterface& driver = mDevice.GetInterface();
  int count = 0;
  if (mDevice.mUseRawMeasurements) {
    mCounts.resize(mRecords.size());
    mTimes.resize(mRecords.size());
    count = driver.GetRawMeasurements(channel, mCounts.data(), mTimes.data(), max);
    // A negative count from the driver skips the conversion and reaches the check below as the
    // failure it is.
    if (count >= 0)
      count = channel.ProcessMeasurements(mRecords.data(), mCounts.data(), mTimes.data(),
                                          std::min(count, max));
  } else {
    count = driver.GetMeasurements(channel, mRecords.data(), max);
  }
  if (count < 0) return std::nullopt;
  // The count is capped, so the span can't reach past the batch: a driver that reports 1200 for a
  // `max` of 1000 yields 1000.
  return std::span(mRecords).first(std::min(count, max));
}

void DeviceReader::UpdateMonitoredAttributes() {
  if (!mNextMonitoredUpdate.HasPassed()) return;
  mNextMonitoredUpdate = Deadline::In(kMonitoringPeriod);
  bool ok = true;
  for (const int id : mDevice.GetMonitoredAttributes()) {
    const auto attribute = mDevice.GetAttributeForId(id);
    // `&=` doesn't short-circuit, so after one failure the remaining attributes are still read,
    // and a single line is logged for all of them.
    ok &= attribute && Contained(__func__, [&] {
            return mDevice.GetInterface().ReadDeviceAttributeValue(mDevice, attribute);
          });
  }
  if (!ok) Log("Device [%s] failed to update monitored attributes", mDevice.GetName().c_str());
}

}  // namespace qor
