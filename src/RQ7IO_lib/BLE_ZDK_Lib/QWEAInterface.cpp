/*
 * Turns an amplifier's raw counts into millivolts or pH. Two pieces of state decide the result:
 * the status word, in which one bit picks the unit, and the pH calibration. The handlers in
 * RegisterCharacteristics fill both from the device, and ProcessCollectedData then converts each
 * reading and hands it to the clients. Changes of unit or calibration travel the other way, as
 * little-endian bytes written to the same characteristics. The status is atomic and the
 * calibration is behind a mutex, so neither is seen half changed.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWEAInterface.h"

#include <algorithm>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/platform/Numbers.h"
#include "src/sdk_shared/ByteOrder.h"

namespace RQ7IO_sdk::ZDK {
namespace {

using sdk_shared::LoadLittleEndian;
using sdk_shared::StoreLittleEndian;

constexpr uint16_t kPotentialBit = 0x0004;
// Comes to 0.0640869140625 mV, so a raw 1000 is about 64.09 mV and the range of int16_t spans
// about ±2100 mV.
constexpr double kMillivoltsPerCount = 0.0625 * 1.025390625;
constexpr double kInterceptScale = 4096;
constexpr double kSlopeScale = 65536;
// The eight bytes not listed are zero, so the stored time is 0. DecodeAdcTopHCalibration
// recognises the factory's calibration by the four that are.
constexpr QOR_QW_PHCalibrationRec kFactoryRecord = {0x00, 0x70, 0xB8, 0xFF};

constexpr FenWirelessInterface::Family kAmplifierFamily = {
    .reading = kQWMeasurementReadingCharacteristic,
    .enable = kQWMeasurementEnableCharacteristic,
    .period = kQWMeasurementPeriodCharacteristic,
    .name = kQWNameCharacteristic,
    .led1 = kQWLED1Characteristic,
    .led2 = kQWLED2Characteristic,
};

class _QWEAFactory final : public HWInterfaceFactory {
  using enum HWInterfaceType;

  std::set<HWInterfaceType> HandledTypes() const override {
    return {kPhAmplifier, kPotentialAmplifier};
  }

  // This type is only what the advertisement says. Once the status word has been read,
  // QWEAInterface::Type() may give the other one.
  HWInterfaceType TypeFromAdvertisement(
      const BLEPeripheral&, const BLEAdvertisementPacketData& advertisement) const override {
    const int32_t sensor = FenWirelessInterface::AdvertisedSensorNumber(advertisement);
    if (sensor == kPotentialSensorNumber) return kPotentialAmplifier;
    return sensor == kPhSensorNumber ? kPhAmplifier : kNone;
  }

  InterfacePtr Create(const PeripheralPtr& peripheral) const override {
    return std::make_shared<QWEAInterface>(peripheral);
  }
};

// Keeps the value modulo 65536. The detour through int64_t matters for negative values, whose
// direct conversion from double to uint16_t is undefined: -72 becomes 65464, which the decoder
// reads back as int16_t -72.
uint16_t Low16Bits(double value) {
  return static_cast<uint16_t>(qor::SaturateCast<int64_t>(value));
}

}  // namespace

// Until the device's own calibration arrives, slope 1 and intercept 0 make the pH equal to the raw
// count.
QWEAInterface::QWEAInterface(PeripheralPtr peripheral)
    : FenWirelessInterface(std::move(peripheral), kAmplifierFamily),
      mCalibration{.date = QORDate(QORDate::OSGetCurrentEpochSeconds())} {}

const HWInterfaceFactory* QWEAInterface::Factory() {
  static const _QWEAFactory factory;
  return &factory;
}

bool QWEAInterface::ReportsPotential() const {
  return mStatus & kPotentialBit;
}

HWInterfaceType QWEAInterface::Type() const {
  return ReportsPotential() ? HWInterfaceType::kPotentialAmplifier : HWInterfaceType::kPhAmplifier;
}

std::map<int32_t, int32_t> QWEAInterface::SensorIdsByChannel() const {
  return {{1, ReportsPotential() ? kPotentialSensorNumber : kPhSensorNumber}};
}

// A value of the wrong length is ignored, so the sequence runs into its time limit.
void QWEAInterface::RegisterCharacteristics() {
  GUtils::Trace(7, "     QWEAInterface::RegisterCharacteristics()");
  const auto takeCalibration = [this](BLECharacteristic::Bytes value) {
    QOR_QW_PHCalibrationRec record;
    // A longer value is accepted and its first 12 bytes are used; a shorter one would make the
    // copy read past its end.
    if (value.size() < record.size()) return false;
    std::copy_n(value.begin(), record.size(), record.begin());
    SetCalibration(DecodeAdcTopHCalibration(record));
    return true;
  };
  const auto takeStatus = [this](BLECharacteristic::Bytes value) {
    if (value.size() != 2) return false;
    mStatus = LoadLittleEndian<uint16_t>(value.data());
    return true;
  };
  RequireValue(kQWEApHCalibrationCharacteristic, "kQWEApHCalibrationCharacteristic",
               takeCalibration);
  RequireValue(kQWEAStatusCharacteristic, "kQWEAStatusCharacteristic characteristic", takeStatus);
  FenWirelessInterface::RegisterCharacteristics();
}

void QWEAInterface::SelectionUIUserDidSelectIndex(size_t index) {
  if (index == SelectionUICurrentSelectionIndex()) return;
  if (index > 1) return GUtils::Trace(1, "*** Dammit! Passed in index is wrong etc.");

  // With two choices, an index that isn't the current one means flipping the bit. The other bits
  // go back to the device as they were: 0x0001 is sent as 0x0005, and a failed write restores
  // 0x0001.
  const uint16_t before = mStatus.fetch_xor(kPotentialBit);
  uint8_t bytes[2];
  StoreLittleEndian<uint16_t>(bytes, before ^ kPotentialBit);
  Write(kQWEAStatusCharacteristic, bytes, WhileAlive([this, before](const ZDKResult& result) {
          if (result.Failed()) {
            GUtils::Trace(1, "Could not write device change in status bytes.");
            mStatus = before;
          } else {
            GUtils::Trace(7, "Device change successful...");
          }
          PerformActionOnClients([&](auto& client) {
            client.InterfaceStatusMessage(
                shared_from_this(), HWInterfaceClientProtocol::InterfaceMsg::kSelectionChanged);
          });
        }));
}

double QWEAInterface::ProcessCollectedDataEx(int16_t raw) const {
  if (ReportsPotential()) return raw * kMillivoltsPerCount;
  // Works on a copy taken under the lock, so slope and intercept belong to the same calibration.
  // With slope -0.001 and intercept 7, a raw 1000 gives pH 6.
  const Calibration calibration = PhCalibration();
  return raw * calibration.slope + calibration.intercept;
}

void QWEAInterface::ProcessCollectedData(int16_t raw, double seconds) {
  const double value = ProcessCollectedDataEx(raw);
  PerformActionOnClients([&](auto& client) {
    client.DidReadCalibratedUnitValue(shared_from_this(), 1, value, seconds);
    // The voltage is in volts and comes from the raw count in either mode, so the pH calibration
    // doesn't affect it.
    client.DidReadRawVoltage(shared_from_this(), 1, raw * kMillivoltsPerCount / 1000, seconds);
  });
}

QWEAInterface::Calibration QWEAInterface::PhCalibration() const {
  qor::MutexLock lock(mCalibrationMutex);
  return mCalibration;
}

void QWEAInterface::SetCalibration(const Calibration& calibration) {
  qor::MutexLock lock(mCalibrationMutex);
  mCalibration = calibration;
}

void QWEAInterface::SaveADCToPHCalibration(double slope, double intercept,
                                           ZDKCompletion completion) {
  const Calibration calibration{slope, intercept, QORDate(QORDate::OSGetCurrentEpochSeconds())};
  Write(kQWEApHCalibrationCharacteristic, EncodeAdcTopHCalibration(calibration),
        WhileAlive([this, calibration, completion](const ZDKResult& result) {
          // Readings use the old calibration until the write has succeeded. The new one is in
          // place before the completion runs, so the completion can already read it.
          if (!result.Failed()) SetCalibration(calibration);
          if (completion) completion(result);
        }));
}

void QWEAInterface::RestoreFactoryCalibration(ZDKCompletion completion) {
  SetCalibration(DecodeAdcTopHCalibration(kFactoryRecord));
  Write(kQWEApHCalibrationCharacteristic, kFactoryRecord, std::move(completion));
}

QOR_QW_PHCalibrationRec QWEAInterface::EncodeAdcTopHCalibration(const Calibration& calibration) {
  QOR_QW_PHCalibrationRec record;
  // The three stores fill bytes 0–1, 2–3 and 4–11, which together set the whole uninitialised
  // array. An intercept of 7 is stored as 28672; a slope fits from -0.5 to just below 0.5.
  StoreLittleEndian(&record[0], Low16Bits(calibration.intercept * kInterceptScale));
  StoreLittleEndian(&record[2], Low16Bits(calibration.slope * kSlopeScale));
  StoreLittleEndian(&record[4],
                    qor::SaturateCast<uint64_t>(calibration.date.EpochSeconds() * 1000));
  return record;
}

QWEAInterface::Calibration QWEAInterface::DecodeAdcTopHCalibration(
    const QOR_QW_PHCalibrationRec& record) {
  // Only slope and intercept are compared, so a record with the factory's coefficients gets the
  // date 0 whatever time it holds.
  const bool factory = std::equal(&record[0], &record[4], kFactoryRecord.begin());
  const auto milliseconds = static_cast<double>(LoadLittleEndian<uint64_t>(&record[4]));
  return {.slope = LoadLittleEndian<int16_t>(&record[2]) / kSlopeScale,
          .intercept = LoadLittleEndian<int16_t>(&record[0]) / kInterceptScale,
          .date = QORDate(factory ? 0 : milliseconds / 1000)};
}

}  // namespace RQ7IO_sdk::ZDK
