#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BluetoothSmartInterface.h"

namespace RQ7IO_sdk::ZDK {

// A chest strap with the standard Heart Rate service.
class HeartRateMonitorInterface : public BluetoothSmartInterface {
 public:
  struct Sample {
    double beatsPerMinute;
    int64_t time;  // microseconds
  };

  using BluetoothSmartInterface::BluetoothSmartInterface;
  static const HWInterfaceFactory* Factory();

  HWInterfaceType Type() const override { return HWInterfaceType::kHeartRateMonitor; }
  std::map<int32_t, int32_t> SensorIdsByChannel() const override {
    return {{1, kHeartRateSensorNumber}};
  }

  // These only switch the notifications.
  void StartCollecting(double period) override;
  void StopCollecting() override;

  // Decodes a notified value into the mean of the last five seconds, in which this value counts
  // twice. Nothing comes of a value that is too short, is 0, or was taken without contact to the
  // skin. From the first sample on, which has the time 0, each value stands for a second, however
  // it arrives and whatever comes of it.
  std::optional<Sample> ProcessHeartData(BLECharacteristic::Bytes value) EXCLUDES(mReadingsMutex);

  // Forgets the earlier values; the next sample has the time 0.
  void FlushMeasurementCache() EXCLUDES(mReadingsMutex);

 private:
  struct hrReading {
    double value;
    double time;  // seconds of the steady clock
  };

  void RegisterCharacteristics() override;

  qor::Mutex mReadingsMutex;
  std::deque<hrReading> mReadings GUARDED_BY(mReadingsMutex);
  int64_t mSampleCount GUARDED_BY(mReadingsMutex) = 0;  // with the seconds that gave no sample
};

}  // namespace RQ7IO_sdk::ZDK
