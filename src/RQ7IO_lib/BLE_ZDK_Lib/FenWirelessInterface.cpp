#include "src/RQ7IO_lib/BLE_ZDK_Lib/FenWirelessInterface.h"

#include <algorithm>
#include <array>
#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECentral.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GQORSimpleTimer.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/platform/Numbers.h"
#include "src/sdk_shared/ByteOrder.h"

namespace RQ7IO_sdk::ZDK {
namespace {

using sdk_shared::LoadLittleEndian;

constexpr size_t kNameRecordSize = 20;  // with at least one zero at its end
constexpr double kIdlePeriod = 1;

// What makes the second LED blink, and how long that lasts.
constexpr uint8_t kBlinkPattern[] = {0xF4, 0x01, 0x32, 0x09};
constexpr int kBlinkMs = 4500;

}  // namespace

std::optional<QOR_QW_MeasurementDataRec> QOR_QW_MeasurementDataRec::Decode(
    BLECharacteristic::Bytes value) {
  if (value.size() < 10) return std::nullopt;
  return {{LoadLittleEndian<int16_t>(&value[0]), LoadLittleEndian<uint64_t>(&value[2])}};
}

int32_t FenWirelessInterface::AdvertisedSensorNumber(
    const BLEAdvertisementPacketData& advertisement) {
  const auto bytes = advertisement.ManufacturerBytes();
  return bytes.size() < 15 ? 0 : LoadLittleEndian<uint16_t>(&bytes[12]);
}

FenWirelessInterface::~FenWirelessInterface() {
  GUtils::Trace(7, "~FenWirelessInterface");
}

void FenWirelessInterface::RegisterCharacteristics() {
  GUtils::Trace(7, "     FenWirelessInterface::RegisterCharacteristics()");
  BluetoothSmartInterface::RegisterCharacteristics();
  RequireCharacteristic(mFamily.reading, "QOR_QW_MeasurementDataRec characteristic");
  RequireCharacteristic(mFamily.enable, "QOR_QW_MeasurementEnableRec characteristic");
  RequireCharacteristic(mFamily.period, "QOR_QW_SamplingPeriodRec characteristic");
  for (const auto& id : {mFamily.name, mFamily.led1, mFamily.led2})
    Peripheral()->AddCharacteristicDiscoveryRequest(id, {});
}

void FenWirelessInterface::Write(const qor::BleCharacteristicId& id, BLECharacteristic::Bytes bytes,
                                 ZDKCompletion completion) {
  if (const auto characteristic = Characteristic(id))
    characteristic->Write(bytes, std::move(completion), true);
}

void FenWirelessInterface::WritePeriod(double seconds) {
  uint8_t bytes[4];
  sdk_shared::StoreLittleEndian(bytes, qor::SaturateCast<uint32_t>(seconds * 1000));
  Write(mFamily.period, bytes);
}

void FenWirelessInterface::PrepareToStartCollecting(double period) {
  StopCollecting();
  const auto reading = Characteristic(mFamily.reading);
  if (!GUtils::Assert(reading != nullptr)) return;
  WritePeriod(AdjustCollectionDelta(period));
  reading->StartReceivingNotifications(WhileAlive([this](BLECharacteristic::Bytes value) {
    if (const auto sample = QOR_QW_MeasurementDataRec::Decode(value))
      ProcessCollectedData(sample->raw, static_cast<double>(sample->timeMs) / 1000);
  }));
}

void FenWirelessInterface::StartCollecting(double period) {
  WriteEnable(1);
  mIsCollecting = true;
  PerformActionOnClients(
      [&](auto& client) { client.DidBeginDataCollection(shared_from_this(), period); });
}

void FenWirelessInterface::StopCollecting() {
  if (!mIsCollecting.exchange(false)) return;
  if (const auto reading = Characteristic(mFamily.reading)) reading->StopReceivingNotifications();
  WritePeriod(kIdlePeriod);
  WriteEnable(0);
  PerformActionOnClients([&](auto& client) { client.DidEndDataCollection(shared_from_this()); });
}

size_t FenWirelessInterface::CustomizedUserDisplayableNameMaxLength() const {
  return Characteristic(mFamily.name) ? kNameRecordSize - 1 : 0;
}

void FenWirelessInterface::SetCustomizedUserDisplayableName(const std::string& name) {
  if (name.size() >= kNameRecordSize) return;
  std::array<uint8_t, kNameRecordSize> record{};
  std::ranges::copy(name, record.begin());
  Write(mFamily.name, record, WhileAlive([this, record](const ZDKResult& result) {
          if (!result.Failed())
            Peripheral()->SetName(GTextUtils::FieldText(record.data(), record.size()));
        }));
}

bool FenWirelessInterface::SupportsIdentify() const {
  return Characteristic(mFamily.led1) && Characteristic(mFamily.led2);
}

void FenWirelessInterface::Identify(std::function<void()> completion) {
  if (!Characteristic(mFamily.led2)) return;
  Write(mFamily.led2, kBlinkPattern);
  {
    qor::MutexLock lock(mIdentifyMutex);
    mIdentifyCompletion.swap(completion);
  }
  GQORFunctionTimer::OneShot(*Peripheral()->Queue(), kBlinkMs, WhileAlive([this] {
    qor::MutexLock lock(mIdentifyMutex);
    const auto done = std::exchange(mIdentifyCompletion, {});
    lock.Unlock();
    if (done) done();
  }));
}

}  // namespace RQ7IO_sdk::ZDK
