#pragma once

#include "src/RQ7IO_lib/BLE_ZDK_Lib/FenWirelessInterface.h"

namespace RQ7IO_sdk::ZDK {

// The older wireless temperature probe. It reports degrees Celsius on channel 0.
class QWTempInterface : public FenWirelessInterface {
 public:
  static constexpr double kDegreesPerCount = 1.0 / 128;

  explicit QWTempInterface(PeripheralPtr peripheral);
  static const HWInterfaceFactory* Factory();

  HWInterfaceType Type() const override { return HWInterfaceType::kTemperatureProbe; }
  std::map<int32_t, int32_t> SensorIdsByChannel() const override {
    return {{1, kTemperatureSensorNumber}};
  }

 private:
  void ProcessCollectedData(int16_t raw, double seconds) override;
};

}  // namespace RQ7IO_sdk::ZDK
