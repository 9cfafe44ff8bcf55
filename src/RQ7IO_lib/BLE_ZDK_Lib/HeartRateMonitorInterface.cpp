/*
 * Switches the heart rate notifications on and off and turns the notified values into a smoothed
 * rate with a time. DecodeRate reads the rate from the bytes, and ProcessHeartData averages it
 * with the recent readings. The readings and the sample count share one mutex, and
 * FlushMeasurementCache resets them together.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HeartRateMonitorInterface.h"

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECentral.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/CharacteristicTable.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/platform/Clock.h"
#include "src/sdk_shared/ByteOrder.h"

namespace RQ7IO_sdk::ZDK {
namespace {

constexpr double kMeanSeconds = 5;

class _HeartRateFactory final : public HWInterfaceFactory {
  using enum HWInterfaceType;

  std::set<HWInterfaceType> HandledTypes() const override { return {kHeartRateMonitor}; }

  HWInterfaceType TypeFromAdvertisement(const BLEPeripheral& peripheral,
                                        const BLEAdvertisementPacketData&) const override {
    return IsHeartRateMonitorName(peripheral.Name()) ? kHeartRateMonitor : kNone;
  }

  InterfacePtr Create(const PeripheralPtr& peripheral) const override {
    return std::make_shared<HeartRateMonitorInterface>(peripheral);
  }

  LiveReadout LiveReadoutFromAdvertisement(const BLEAdvertisementPacketData&) const override {
    return {"", {{0, 5.0}}};
  }
};

// The rate in a Heart Rate Measurement; 0 when it has none that can be used.
int DecodeRate(BLECharacteristic::Bytes value) {
  constexpr uint8_t kWideRate = 0x01, kContactBits = 0x06, kNoContact = 0x04;
  if (value.size() < 2 || (value[0] & kContactBits) == kNoContact) return 0;
  if (!(value[0] & kWideRate)) return value[1];
  return value.size() < 3 ? 0 : sdk_shared::LoadLittleEndian<uint16_t>(&value[1]);
}

}  // namespace

const HWInterfaceFactory* HeartRateMonitorInterface::Factory() {
  // One object for the whole run: the manager keeps bare pointers and compares them, so
  // registering this factory twice adds it once.
  static const _HeartRateFactory factory;
  return &factory;
}

void HeartRateMonitorInterface::RegisterCharacteristics() {
  GUtils::Trace(7, "     HeartRateMonitorInterface::RegisterCharacteristics()");
  BluetoothSmartInterface::RegisterCharacteristics();
  RequireCharacteristic(kHeartRateCharacteristic, "kHeartRateCharacteristic");
}

void HeartRateMonitorInterface::StartCollecting(double) {
  const auto characteristic = Characteristic(kHeartRateCharacteristic);
  // The characteristic is tested first, so that the flag stays false when it is missing and a
  // later call can try again.
  if (characteristic && !mIsCollecting.exchange(true))
    characteristic->StartReceivingNotifications({});
}

void HeartRateMonitorInterface::StopCollecting() {
  if (mIsCollecting.exchange(false))
    Characteristic(kHeartRateCharacteristic)->StopReceivingNotifications();
}

std::optional<HeartRateMonitorInterface::Sample> HeartRateMonitorInterface::ProcessHeartData(
    BLECharacteristic::Bytes value) {
  const double rate = DecodeRate(value);
  const double now = qor::Clock::Seconds();
  qor::MutexLock lock(mReadingsMutex);
  if (rate == 0) {
    // Its second has passed all the same, or the later samples would come too early.
    if (mSampleCount > 0) ++mSampleCount;
    return std::nullopt;
  }

  while (!mReadings.empty() && mReadings.front().time <= now - kMeanSeconds) mReadings.pop_front();
  mReadings.push_back({rate, now});
  double sum = rate;
  for (const hrReading& reading : mReadings) sum += reading.value;
  // The sum began with the new rate, which is also in the list, hence the extra one in the
  // divisor. With 60 and 62 stored, a new 64 gives 250 / 4 = 62.5. The count is raised after its
  // use, so the first sample gets the time 0.
  return Sample{sum / static_cast<double>(mReadings.size() + 1), mSampleCount++ * 1'000'000};
}

void HeartRateMonitorInterface::FlushMeasurementCache() {
  qor::MutexLock lock(mReadingsMutex);
  mReadings.clear();
  mSampleCount = 0;
}

}  // namespace RQ7IO_sdk::ZDK
