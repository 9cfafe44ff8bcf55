#include "src/RQ7IO_lib/FenWirelessMgr.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/CallbackGate.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLBluetoothSmartSource.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HeartRateMonitorInterface.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWEAInterface.h"
#include "src/RQ7IO_lib/CRQ7IODevice.h"
#include "src/RQ7IO_lib/TraceFormat.h"
#include "src/RQ7IO_lib/WirelessConnection.h"

namespace RQ7IO_sdk {
namespace {

using namespace ZDK;
using RQ7IO_wire::BytesOf;
using Bytes = BLECharacteristic::Bytes;
using Command = CRQ7IODevice::Command;

// The bytes of a response or of a characteristic, or why there are none.
using Outcome = std::variant<std::vector<uint8_t>, RQ7IOFailure>;

constexpr double kSilenceMs = 8001;

struct SensorKind {
  uint32_t type;
  const char* orderCode;
  const char* description;
  int32_t sensorId;
  const char* quantity;
  const char* unit;
  double minimum, maximum;
  uint32_t shortestPeriod;  // microseconds; also the typical one
  KnownCharacteristic reading;
  std::optional<KnownCharacteristic> period;
};

// clang-format off
constexpr SensorKind kSensorKinds[] = {
    {RQ7IO_DEVTYPE_WIRELESS_TEMP, "QW-TEMP", "Fen Wireless Temp",
     kTemperatureSensorNumber, "Temperature", "C", 0, 50, 500'000,
     kQWTempMeasurementReadingCharacteristic, kQWTempMeasurementPeriodCharacteristic},
    {RQ7IO_DEVTYPE_WIRELESS_PH, "QW-PH", "Fen Wireless pH",
     kPhSensorNumber, "pH", "", 0, 14, 500'000,
     kQWMeasurementReadingCharacteristic, kQWMeasurementPeriodCharacteristic},
    {RQ7IO_DEVTYPE_WIRELESS_EA, "QW-EA", "Fen Wireless Electrode Amplifier",
     kPotentialSensorNumber, "Potential", "mV", -500, 1100, 500'000,
     kQWMeasurementReadingCharacteristic, kQWMeasurementPeriodCharacteristic},
    {RQ7IO_DEVTYPE_HEART_RATE, "QW-HR", "Fen Wireless Heart Rate",
     kHeartRateSensorNumber, "Heart Rate", "bpm", 50, 150, 1'000'000,
     kHeartRateCharacteristic, std::nullopt},
};
// clang-format on

DeviceIdentity IdentityOf(const SensorKind& kind, const std::string& name) {
  RQ7IOChannelInfo channel;
  channel.sensorId = kind.sensorId;
  channel.description.Set(kind.quantity);
  channel.unit.Set(kind.unit);
  channel.minimum = kind.minimum;
  channel.maximum = kind.maximum;
  channel.minPeriod = channel.typicalPeriod = kind.shortestPeriod;
  channel.maxPeriod = 500'000'000;
  channel.periodStep = 1000;

  DeviceIdentity identity;
  identity.info.orderCode.Set(kind.orderCode);
  identity.info.name.Set(name);
  identity.info.description.Set(kind.description);
  identity.channels = {channel};
  identity.availableChannelMask = identity.defaultActivationMask = 1;
  return identity;
}

template <class Record>
Outcome ResponseOf(const Record& record) {
  const auto bytes = BytesOf(record);
  return std::vector<uint8_t>(bytes.begin(), bytes.end());
}

// The failure that an outcome is; so is a value of less than `size` bytes.
std::optional<RQ7IOFailure> FailureIn(const Outcome& outcome, size_t size = 0) {
  if (const auto* failure = std::get_if<RQ7IOFailure>(&outcome)) return *failure;
  return std::get<0>(outcome).size() < size ? std::optional(RQ7IO_STATUS_CMD_FAILED) : std::nullopt;
}

class FenWirelessManager {
 public:
  FenWirelessManager(CRQ7IODevice& device, BLEPeripheral& peripheral);

  bool Open();
  void Serve();

 private:
  // On the manager thread.
  void Run(const Command& command);
  Outcome Emulate(const Command& command);
  Outcome GetStatus(const Command& command);
  Outcome SetMeasurementPeriod(const Command& command);
  Outcome GetMeasurementPeriod(const Command& command);
  Outcome StartMeasurements();
  Outcome StopMeasurements();
  Outcome Transfer(const Command& command, const std::optional<KnownCharacteristic>& id,
                   std::optional<Bytes> toWrite = {}) EXCLUDES(mMutex);
  void ForgetMeasurements() EXCLUDES(mMutex);
  bool MonitorIsSilent() EXCLUDES(mMutex);
  void Wait(std::optional<qor::Deadline> deadline = {}) EXCLUDES(mMutex);

  // On the radio's queue.
  void Complete(uint64_t transfer, const char* staleLine, const ZDKResult& result, Bytes value)
      EXCLUDES(mMutex);
  void TakeSample(Bytes value);
  void TakeHeartRate(Bytes value) EXCLUDES(mMutex);

  CRQ7IODevice& mDevice;
  BLEPeripheral& mPeripheral;
  GMBLBluetoothSmartSource& mSource;
  const SensorKind& mKind;
  const std::shared_ptr<BLECharacteristic> mReading;
  const std::shared_ptr<QWEAInterface> mAmplifier;            // null for the other kinds
  const std::shared_ptr<HeartRateMonitorInterface> mMonitor;  // the same

  qor::Mutex mMutex;
  uint64_t mTransfer GUARDED_BY(mMutex) = 0;  // counts those that have ended, for late completions
  std::optional<Outcome> mOutcome GUARDED_BY(mMutex);
  std::optional<qor::Deadline> mSilentFrom GUARDED_BY(mMutex);  // once a monitor has been heard

  CallbackGate mGate;  // last, so that it closes first
};

FenWirelessManager::FenWirelessManager(CRQ7IODevice& device, BLEPeripheral& peripheral)
    : mDevice(device),
      mPeripheral(peripheral),
      mSource(dynamic_cast<GMBLBluetoothSmartSource&>(device.Source())),
      mKind(*std::ranges::find(kSensorKinds, static_cast<uint32_t>(device.deviceType),
                               &SensorKind::type)),
      mReading(peripheral.GetDiscoveredCharacteristic(mKind.reading)),
      mAmplifier(std::dynamic_pointer_cast<QWEAInterface>(mSource.Interface())),
      mMonitor(std::dynamic_pointer_cast<HeartRateMonitorInterface>(mSource.Interface())) {}

// Without its reading the device isn't what its name says. A monitor notifies from now on.
bool FenWirelessManager::Open() {
  if (!mReading) return false;
  mDevice.SetIdentity(IdentityOf(mKind, mDevice.displayName));
  return !mMonitor || mReading->StartReceivingNotifications(
                          mGate.Guard([this](Bytes value) { TakeHeartRate(value); }));
}

void FenWirelessManager::Serve() {
  if (mDevice.InterruptToken().stop_requested()) return;
  mDevice.SetOpenStatus(RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
  mDevice.ReportOpenStatus();
  while (!mDevice.InterruptToken().stop_requested()) {
    if (const auto command = mDevice.TakeCommand()) {
      Run(*command);
    } else {
      Wait();
    }
  }
}

// Whatever the thread waits for, it notices a monitor's silence meanwhile.
void FenWirelessManager::Wait(std::optional<qor::Deadline> deadline) {
  {
    qor::MutexLock lock(mMutex);
    if (mSilentFrom) deadline = std::min(deadline.value_or(*mSilentFrom), *mSilentFrom);
  }
  mDevice.WaitForWake(deadline);
  if (MonitorIsSilent()) mDevice.HandleCommunicationError();
}

bool FenWirelessManager::MonitorIsSilent() {
  qor::MutexLock lock(mMutex);
  return mSilentFrom && mSilentFrom->HasPassed();
}

void FenWirelessManager::Run(const Command& command) {
  const uint32_t start = GUtils::OSGetTimeStamp();
  const Outcome outcome = Emulate(command);
  if (const auto failure = FailureIn(outcome)) return mDevice.FailCommand(*failure);
  RQ7IO_TRACE(7, "RQ7IO Cmd 0x%x took %u milliseconds to complete.", command.id,
              GUtils::OSGetTimeStamp() - start);
  mDevice.FinishCommand(std::get<0>(outcome));
}

Outcome FenWirelessManager::Emulate(const Command& command) {
  switch (command.id) {
    case RQ7IO_CMD_ID_GET_STATUS:
      return GetStatus(command);
    case RQ7IO_CMD_ID_START_MEASUREMENTS:
      return StartMeasurements();
    case RQ7IO_CMD_ID_STOP_MEASUREMENTS:
      return StopMeasurements();
    case RQ7IO_CMD_ID_SET_MEASUREMENT_PERIOD:
      return SetMeasurementPeriod(command);
    case RQ7IO_CMD_ID_GET_MEASUREMENT_PERIOD:
      return GetMeasurementPeriod(command);
    default:
      return RQ7IO_STATUS_CMD_FAILED;
  }
}

Outcome FenWirelessManager::GetStatus(const Command& command) {
  if (MonitorIsSilent()) {
    GUtils::Trace(7, "Heart Rate Monitor disconnected.");
    return RQ7IO_STATUS_CMD_FAILED;
  }
  const Outcome battery = Transfer(command, kBatteryCharacteristic);
  if (const auto failure = FailureIn(battery, 1)) return *failure;
  RQ7IOStatus status;
  status.primary.minorNumber = mMonitor ? 9 : 0;
  status.batteryPercent = std::get<0>(battery)[0];
  return ResponseOf(status);
}

Outcome FenWirelessManager::SetMeasurementPeriod(const Command& command) {
  if (command.payload.size() < sizeof(RQ7IOPeriod)) return RQ7IO_STATUS_CMD_FAILED;
  const auto period = RQ7IO_wire::RecordFrom<RQ7IOPeriod>(command.payload);
  const RQ7IO_wire::U32 milliseconds = static_cast<uint32_t>(
      std::min<int64_t>(static_cast<int64_t>(period.microseconds.Get()) / 1000,
                        std::numeric_limits<uint32_t>::max()));
  if (const auto failure = FailureIn(Transfer(command, mKind.period, BytesOf(milliseconds))))
    return *failure;
  return ResponseOf(period);
}

Outcome FenWirelessManager::GetMeasurementPeriod(const Command& command) {
  const Outcome value = Transfer(command, mKind.period);
  if (const auto failure = FailureIn(value, sizeof(RQ7IO_wire::U32))) return *failure;
  const uint64_t milliseconds = RQ7IO_wire::RecordFrom<RQ7IO_wire::U32>(std::get<0>(value));
  return ResponseOf(RQ7IOPeriod{.microseconds = milliseconds * 1000});
}

// The sensors sample without being told to: their enable characteristic is left alone.
Outcome FenWirelessManager::StartMeasurements() {
  ForgetMeasurements();
  const auto onValue = mGate.Guard([this](Bytes value) { TakeSample(value); });
  if (!mMonitor && !mReading->StartReceivingNotifications(onValue)) return RQ7IO_STATUS_CMD_FAILED;
  return ResponseOf(uint8_t{0});
}

// Whether or not the sensor confirms it, no more of its values are taken.
Outcome FenWirelessManager::StopMeasurements() {
  if (!mMonitor) mReading->StopReceivingNotifications();
  return ResponseOf(uint8_t{0});
}

// In one step, or a heart rate of the old count could come to stand before the new time 0.
void FenWirelessManager::ForgetMeasurements() {
  qor::MutexLock lock(mMutex);
  mSource.ClearMeasurementBuffer(-1, ~0u);
  if (mMonitor) mMonitor->FlushMeasurementCache();
}

// Reads a characteristic, or writes it with response, within the command's time.
Outcome FenWirelessManager::Transfer(const Command& command,
                                     const std::optional<KnownCharacteristic>& id,
                                     std::optional<Bytes> toWrite) {
  const auto characteristic = id ? mPeripheral.GetDiscoveredCharacteristic(*id) : nullptr;
  if (!characteristic) return RQ7IO_STATUS_CMD_FAILED;

  const auto deadline = qor::Deadline::InMilliseconds(command.timeoutMs);
  qor::MutexLock lock(mMutex);
  const uint64_t transfer = mTransfer;
  lock.Unlock();
  if (toWrite) {
    const auto onWritten = [this, transfer](const ZDKResult& result) {
      Complete(transfer, "RQ7IO received SEND ACK for stale cmd.", result, {});
    };
    characteristic->Write(*toWrite, mGate.Guard(onWritten), true);
  } else {
    characteristic->Read(mGate.Guard([this, transfer](const ZDKResult& result, Bytes value) {
      Complete(transfer, "RQ7IO received stale cmd response.", result, value);
    }));
  }

  lock.Lock();
  while (!mOutcome && !deadline.HasPassed() && !mDevice.InterruptToken().stop_requested()) {
    lock.Unlock();
    Wait(deadline);
    lock.Lock();
  }
  ++mTransfer;
  if (mOutcome) return *std::exchange(mOutcome, std::nullopt);
  lock.Unlock();
  if (!deadline.HasPassed()) return RQ7IO_STATUS_CMD_FAILED;
  RQ7IO_TRACE(1, "RQ7IO Cmd 0x%x timed out waiting for %s_ACK.", command.id,
              toWrite ? "SEND" : "RECEIVE");
  RQ7IO_TRACE(1, "RQ7IO Cmd 0x%x timed out waiting for ACK.", command.id);
  return RQ7IO_STATUS_TIMED_OUT;
}

void FenWirelessManager::Complete(uint64_t transfer, const char* staleLine, const ZDKResult& result,
                                  Bytes value) {
  qor::MutexLock lock(mMutex);
  if (transfer != mTransfer) {
    lock.Unlock();
    return GUtils::Trace(1, staleLine);
  }
  mOutcome = result.Failed() ? Outcome(RQ7IO_STATUS_CMD_FAILED)
                             : Outcome(std::vector<uint8_t>(value.begin(), value.end()));
  lock.Unlock();
  mDevice.Wake();
}

void FenWirelessManager::TakeSample(Bytes value) {
  const auto sample = QOR_QW_MeasurementDataRec::Decode(value);
  if (!sample) return;
  constexpr uint64_t kLatestMs = std::numeric_limits<int64_t>::max() / 1000;
  const auto time = static_cast<int64_t>(std::min(sample->timeMs, kLatestMs) * 1000);
  if (mAmplifier) {
    mSource.AddMeasurement(0, mAmplifier->ProcessCollectedDataEx(sample->raw), time);
  } else {
    mSource.AddRawMeasurement(0, sample->raw, time);
  }
}

// Any value shows that the monitor is there, also one without a rate.
void FenWirelessManager::TakeHeartRate(Bytes value) {
  qor::MutexLock lock(mMutex);
  const bool isFirst = !std::exchange(mSilentFrom, qor::Deadline::InMilliseconds(kSilenceMs));
  if (const auto sample = mMonitor->ProcessHeartData(value))
    mSource.AddMeasurement(0, sample->beatsPerMinute, sample->time);
  lock.Unlock();
  if (isFirst) mDevice.Wake();
}

}  // namespace

void blueRQ7DeviceMgrCallback(CRQ7IODevice& device) {
  WirelessConnection connection(device);
  if (!connection.Open()) return;
  FenWirelessManager manager(device, connection.Peripheral());
  if (manager.Open()) manager.Serve();
}

}  // namespace RQ7IO_sdk
