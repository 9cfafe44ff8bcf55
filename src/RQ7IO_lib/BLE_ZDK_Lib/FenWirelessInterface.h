#pragma once

#include <cstdint>
#include <optional>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BluetoothSmartInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/CharacteristicTable.h"

namespace RQ7IO_sdk::ZDK {

// One sample, as the older wireless sensors notify it.
struct QOR_QW_MeasurementDataRec {
  int16_t raw;
  uint64_t timeMs;

  // Nothing for a value of less than 10 bytes.
  static std::optional<QOR_QW_MeasurementDataRec> Decode(BLECharacteristic::Bytes value);
};

// What the older temperature probe and electrode amplifier have in common: collecting, renaming and
// blinking. The open devices use the same characteristics, but drive them themselves.
class FenWirelessInterface : public BluetoothSmartInterface {
 public:
  // The two kinds have the same characteristics in different services. The connection sequence
  // needs the first three.
  struct Family {
    KnownCharacteristic reading, enable, period, name, led1, led2;
  };

  ~FenWirelessInterface() override;

  // The sensor number in the maker's data of an older sensor; 0 for any other advertisement.
  static int32_t AdvertisedSensorNumber(const BLEAdvertisementPacketData& advertisement);

  // No sensor samples faster than every 0.5 s.
  static double AdjustCollectionDelta(double seconds) { return seconds > 0.5 ? seconds : 0.5; }

  // The observers get the values. Nobody learns of a write that failed.
  void PrepareToStartCollecting(double period) override;
  void StartCollecting(double period) override;
  void StopCollecting() override;

  // A name that is too long is refused. The new one shows once the device has confirmed it.
  size_t CustomizedUserDisplayableNameMaxLength() const override;
  void SetCustomizedUserDisplayableName(const std::string& name) override;

  // Blinks for 4.5 s. A second call in that time takes the place of the first one's completion.
  bool SupportsIdentify() const override;
  void Identify(std::function<void()> completion) override EXCLUDES(mIdentifyMutex);

 protected:
  FenWirelessInterface(PeripheralPtr peripheral, const Family& family)
      : BluetoothSmartInterface(std::move(peripheral)), mFamily(family) {}

  void RegisterCharacteristics() override;

  // Converts a sample and hands it to the observers. On the radio's queue.
  virtual void ProcessCollectedData(int16_t raw, double seconds) = 0;

  // With response. Does nothing when the device doesn't have the characteristic.
  void Write(const qor::BleCharacteristicId& id, BLECharacteristic::Bytes bytes,
             ZDKCompletion completion = {});

 private:
  void WritePeriod(double seconds);
  void WriteEnable(uint8_t on) { Write(mFamily.enable, {&on, 1}); }

  const Family mFamily;
  qor::Mutex mIdentifyMutex;
  std::function<void()> mIdentifyCompletion GUARDED_BY(mIdentifyMutex);
};

}  // namespace RQ7IO_sdk::ZDK
