/*
 * Runs the single sensor channel of an older USB device through the FenIO library. Setup picks the
 * input range of a FEN_LINK and remembers the operation type, which RestoreInputRange later gives
 * back to the library. BeginRun resets the state that the id check and the arrival timing build
 * up, so it has to come before the first NoteArrival of a run. Sensor records are read and written
 * through the library's own copy, and the last one read is kept under a mutex for other threads.
 */
#include "src/adapters/FenIOChannel.h"

#include <algorithm>

#include "src/adapters/FenIORecord.h"
#include "src/adapters/FenIOTrace.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceInterface.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

constexpr size_t kHistoryLength = 19;
constexpr int kWriteRecordTimeoutMs = 4000;

// The reads of a record are traced by the log's level, not by the driver's switch.
struct LogTracer {
  static bool IsTraceEnabled() { return WouldLog(LogLevel::kTrace); }
  template <class... Arguments>
  static void TraceLog(const char* format, Arguments... arguments) {
    Log(LogLevel::kTrace, format, arguments...);
  }
};

}  // namespace

FenIOChannel::FenIOChannel(Device& device)
    : DeviceChild(device, "USB", /*channel=*/1, /*sensorNumber=*/0, /*channelMask=*/0,
                  /*autoId=*/true, /*enabled=*/true) {}

// The new read is counted before the comparison. After BeginRun has left only the present id, say
// 5, a first 7 ties at one to one and is refused, and a second is accepted. Against a full history
// of nineteen 5s it takes ten 7s, as ten then stand against nine. An id of 0 is accepted at once,
// because it has just been counted itself.
bool FenIOChannel::IsSensorIdValid(int autoId) {
  if (autoId == -1) return false;
  mSensorIdHistory.push_back(autoId);
  if (mSensorIdHistory.size() > kHistoryLength) mSensorIdHistory.pop_front();
  const auto reads = [&](int id) { return std::ranges::count(mSensorIdHistory, id); };
  const int present = GetSensorId();
  return autoId == present || reads(0) > 0 || reads(autoId) > reads(present);
}

std::unique_ptr<SensorDDS> FenIOChannel::GetSensorDDS() const {
  const auto stored = ReadFenIORecord(LogTracer(), mDevice.GetHandle());
  if (!stored) return nullptr;
  auto record = std::make_unique<SensorDDS>(*stored);
  // Locked only after the slow read, so that GetCachedSensorDDS never waits for the hardware. A
  // failed read has returned earlier and leaves the previous record in place.
  MutexLock lock(mRecordMutex);
  mCachedRecord = *record;
  return record;
}

std::optional<SensorDDS> FenIOChannel::GetCachedSensorDDS() const {
  MutexLock lock(mRecordMutex);
  return mCachedRecord;
}

bool FenIOChannel::SetSensorDDS(const std::unique_ptr<SensorDDS>& record) {
  void* const handle = mDevice.GetHandle();
  if (!handle) return false;
  // First the record goes into the library's copy, then the next call writes that copy to the
  // sensor. The second call takes no record, so the order matters.
  if (FenIO_Sensor_DDSMem_SetRecord(handle, record.get()) != 0) {
    Log(LogLevel::kError, "DeviceInterfaceFenIO::SetSensorDDS - unable to set DDS record");
    return false;
  }
  if (FenIO_Sensor_DDSMem_WriteRecord(handle, kWriteRecordTimeoutMs) != 0) {
    Log(LogLevel::kError,
        "DeviceInterfaceFenIO::SetSensorDDS - unable to write DDS record off sensor");
    return false;
  }
  return true;
}

pp::VarDictionary FenIOChannel::GetSensorCalibrationSaveParams() {
  switch (mDevice.GetType()) {
    case DeviceType::FEN_TEMP:
    case DeviceType::FEN_LINK:
    case DeviceType::GC_USB:
      return _GetSensorCalibrationSaveParams();
    case DeviceType::FEN_MOTION:
      // Known not to support saving, so it gets the same answer as an unknown type but without the
      // warning.
      break;
    default:
      Log(LogLevel::kWarning, "%s, %d: unhandled device type %d", __func__, __LINE__,
          static_cast<int>(mDevice.GetType()));
  }
  pp::VarDictionary params;
  params.Set("saveToSensorSupported", false);
  return params;
}

void FenIOChannel::RestoreInputRange() {
  if (mDevice.GetType() != DeviceType::FEN_LINK) return;
  FenIO_Sensor_DDSMem_SetOperationType(mDevice.GetHandle(), mOperationType);
}

void FenIOChannel::BeginRun() {
  // The present sensor starts with a single vote. The shortest and longest silence need no reset,
  // since NoteArrival overwrites both when mSilences is 0.
  mSensorIdHistory = {GetSensorId()};
  mLastArrival.reset();
  mSilences = 0;
}

void FenIOChannel::NoteArrival() {
  const double now = Clock::Seconds();
  // The first arrival of a run has nothing before it to measure from, so nine arrivals are needed
  // for eight silences.
  if (mLastArrival) {
    const double silence = now - *mLastArrival;
    const bool isFirst = mSilences++ == 0;
    mShortestSilence = isFirst ? silence : std::min(mShortestSilence, silence);
    mLongestSilence = isFirst ? silence : std::max(mLongestSilence, silence);
  }
  mLastArrival = now;
}

bool FenIOChannel::IsPacketOverdue() const {
  // One that fills its packets differently may pause for longer at any time.
  constexpr int kEnoughSilences = 8;
  // A motion detector answers some milliseconds later when what it sees is far away.
  constexpr double kRelativeTolerance = 0.1, kAbsoluteTolerance = 0.05;
  // With a silence of 1 s to compare with, anything up to 1.15 s still counts as equal: 1 * 1.1 +
  // 0.05.
  const auto isLonger = [](double silence, double than) {
    return silence > than * (1 + kRelativeTolerance) + kAbsoluteTolerance;
  };
  // Both tests must hold: the silences were even, and the present one outlasts them. Silences
  // between 0.5 s and 1 s are uneven, as 1 is more than 0.6, so no packet is ever called overdue
  // then. The count is tested first and also guarantees that mLastArrival is set.
  return mSilences >= kEnoughSilences && !isLonger(mLongestSilence, mShortestSilence) &&
         isLonger(Clock::Seconds() - *mLastArrival, mLongestSilence);
}

bool FenIOChannel::Setup(std::shared_ptr<Sensor> sensor) {
  if (!mDevice.GetHandle() || !mDevice.IsConnected()) return false;
  if (mDevice.GetType() != DeviceType::FEN_LINK) return true;
  if (!mDevice.Lock()) return false;
  const bool isSelected = SelectInputRange(*sensor);
  // Released before the result is looked at, so that a failed selection doesn't keep the device
  // locked.
  mDevice.Unlock();
  return isSelected;
}

bool FenIOChannel::SelectInputRange(const Sensor& sensor) {
  void* const handle = mDevice.GetHandle();
  const DeviceInterface& driver = mDevice.GetInterface();
  const auto number = static_cast<uint8_t>(sensor.GetAutoId());
  FENIO_TRACED(driver, FenIO_Sensor_DDSMem_SetSensorNumber, handle, number);

  // A sensor that was chosen by hand has no record: the library's is still that of the one before.
  const bool is10V = sensor.GetDataMode() == SensorDataMode::kAnalog10V;
  uint8_t operation = is10V ? sdk_shared::kOperationAnalog10V : sdk_shared::kOperationAnalog5V;
  if (GetManualSensorId() == 0) FenIO_Sensor_DDSMem_GetOperationType(handle, &operation);
  // Kept for RestoreInputRange, which has no sensor at hand to work it out from.
  mOperationType = operation;

  // By the same operation the library converts, whatever the sensor's entry in the map says.
  const uint8_t range =
      operation == sdk_shared::kOperationAnalog10V ? VANTLE_INPUT_RANGE_10V : VANTLE_INPUT_RANGE_5V;
  return FENIO_TRACED(driver, FenIO_Sensor_SendCmdAndGetResponse, handle,
                      VANTLE_CMD_ID_INPUT_RANGE_SELECT, &range, 1, nullptr, nullptr,
                      VANTLE_TIMEOUT_MS_DEFAULT) == 0;
}

}  // namespace qor
