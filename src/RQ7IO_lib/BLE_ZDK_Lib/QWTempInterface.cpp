/*
 * Turns a temperature probe's raw counts into degrees Celsius, at 128 counts to the degree.
 * Readings reach the clients through ProcessCollectedData once the device is in use, while the
 * factory can show a temperature from the advertisement alone. Both use kDegreesPerCount, so the
 * two paths agree on the scale.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWTempInterface.h"

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECentral.h"
#include "src/platform/Numbers.h"
#include "src/sdk_shared/ByteOrder.h"

namespace RQ7IO_sdk::ZDK {
namespace {

constexpr FenWirelessInterface::Family kProbeFamily = {
    .reading = kQWTempMeasurementReadingCharacteristic,
    .enable = kQWTempMeasurementEnableCharacteristic,
    .period = kQWTempMeasurementPeriodCharacteristic,
    .name = kQWTempNameCharacteristic,
    .led1 = kQWTempLED1Characteristic,
    .led2 = kQWTempLED2Characteristic,
};

class _QWTempFactory final : public HWInterfaceFactory {
  using enum HWInterfaceType;

  std::set<HWInterfaceType> HandledTypes() const override { return {kTemperatureProbe}; }

  HWInterfaceType TypeFromAdvertisement(
      const BLEPeripheral&, const BLEAdvertisementPacketData& advertisement) const override {
    const int32_t sensor = FenWirelessInterface::AdvertisedSensorNumber(advertisement);
    return sensor == kTemperatureSensorNumber ? kTemperatureProbe : kNone;
  }

  InterfacePtr Create(const PeripheralPtr& peripheral) const override {
    return std::make_shared<QWTempInterface>(peripheral);
  }

  LiveReadout LiveReadoutFromAdvertisement(
      const BLEAdvertisementPacketData& advertisement) const override {
    const auto bytes = advertisement.ManufacturerBytes();
    // The temperature takes up bytes 2 and 3, so anything shorter than 4 bytes gives an empty
    // readout.
    if (bytes.size() < 4) return {};
    // The count is signed, for temperatures below zero: 3200 is 25 degrees and -640 is -5. The
    // text is formatted to one decimal, while the number beside it keeps its fraction.
    const double degrees =
        sdk_shared::LoadLittleEndian<int16_t>(&bytes[2]) * QWTempInterface::kDegreesPerCount;
    return {qor::FormatFixed(degrees, 1) + " °C", {{10, degrees}}};
  }
};

}  // namespace

QWTempInterface::QWTempInterface(PeripheralPtr peripheral)
    : FenWirelessInterface(std::move(peripheral), kProbeFamily) {}

const HWInterfaceFactory* QWTempInterface::Factory() {
  static const _QWTempFactory factory;
  return &factory;
}

void QWTempInterface::ProcessCollectedData(int16_t raw, double seconds) {
  PerformActionOnClients([&](auto& client) {
    client.DidReadCalibratedUnitValue(shared_from_this(), 0, raw * kDegreesPerCount, seconds);
  });
}

}  // namespace RQ7IO_sdk::ZDK
