#pragma once

#include <array>
#include <atomic>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/FenWirelessInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORDate.h"

namespace RQ7IO_sdk::ZDK {

// A pH calibration as the amplifier stores it: intercept × 4096 and slope × 65536 in 16 bits each,
// then the time in milliseconds since 1970.
using QOR_QW_PHCalibrationRec = std::array<uint8_t, 12>;

// The older wireless electrode amplifier. Its status word, not its advertisement, says whether it
// reports millivolts or pH; until that has been read, it is pH. Values come on channel 1.
class QWEAInterface : public FenWirelessInterface {
 public:
  // pH = raw × slope + intercept. The factory's calibration has the date 0.
  struct Calibration {
    double slope = 1;
    double intercept = 0;
    QORDate date;
  };

  explicit QWEAInterface(PeripheralPtr peripheral);
  static const HWInterfaceFactory* Factory();

  HWInterfaceType Type() const override;
  std::map<int32_t, int32_t> SensorIdsByChannel() const override;

  // Millivolts (0) or pH (1). A choice holds at once, and is taken back if the device refuses it;
  // the observers are told when it has answered.
  bool SupportsSelectionUI() const override { return true; }
  std::vector<std::string> SelectionUISelections() const override { return {"", "pH"}; }
  size_t SelectionUICurrentSelectionIndex() const override { return ReportsPotential() ? 0 : 1; }
  void SelectionUIUserDidSelectIndex(size_t index) override;

  // A raw reading as millivolts or as pH.
  double ProcessCollectedDataEx(int16_t raw) const EXCLUDES(mCalibrationMutex);

  Calibration PhCalibration() const EXCLUDES(mCalibrationMutex);

  // A coefficient that doesn't fit its 16 bits wraps.
  static QOR_QW_PHCalibrationRec EncodeAdcTopHCalibration(const Calibration& calibration);
  static Calibration DecodeAdcTopHCalibration(const QOR_QW_PHCalibrationRec& record);

  // ---- offered, but not called here

  // Holds once the device has stored it. The completion may be empty.
  void SaveADCToPHCalibration(double slope, double intercept, ZDKCompletion completion);
  // Holds at once.
  void RestoreFactoryCalibration(ZDKCompletion completion);

  // What is left of a calibration that the device has stored.
  static Calibration RoundTripADCToPHCalibration(const Calibration& calibration) {
    return DecodeAdcTopHCalibration(EncodeAdcTopHCalibration(calibration));
  }

 private:
  void RegisterCharacteristics() override;
  void ProcessCollectedData(int16_t raw, double seconds) override;
  bool ReportsPotential() const;
  void SetCalibration(const Calibration& calibration) EXCLUDES(mCalibrationMutex);

  std::atomic<uint16_t> mStatus = 0;
  mutable qor::Mutex mCalibrationMutex;
  Calibration mCalibration GUARDED_BY(mCalibrationMutex);
};

}  // namespace RQ7IO_sdk::ZDK
