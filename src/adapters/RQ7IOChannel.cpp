/*
 * Turns what the RQ7IO library reports for one channel into samples with times in the run's
 * seconds. BeginRunAtDevicesPeriod settles the period and the time scale and forgets the first
 * sample time, so it comes before the samples of a run are processed. ReadSamples then takes raw
 * values and microsecond times out of the library, and ProcessMeasurements makes records of them.
 * The hardware description and the sensor info have a mutex each, while the counting and timing
 * state has none and belongs to the device's thread.
 */
#include "src/adapters/RQ7IOChannel.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "src/adapters/DeviceRQ7IO.h"
#include "src/adapters/TracedCall.h"
#include "src/devices/Data.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// How far a period may be off because it travels in whole microseconds: in seconds, and as a part
// of it.
constexpr double kRounding = 0.6e-6, kMostRoundedPart = 0.001;

// The library copies times as bytes, so either name of the type will do.
int64_t* AsTicks(long long* times) {
  // The two types can be distinct even where both have 64 bits, so the pointer needs a cast. This
  // stops the build if their sizes ever differ.
  static_assert(sizeof(long long) == sizeof(int64_t));
  return reinterpret_cast<int64_t*>(times);
}

}  // namespace

RQ7IOChannel::RQ7IOChannel(DeviceRQ7IO& device, const std::string& name, int number, int sensorId,
                           uint8_t numericType, bool enabled)
    : DeviceChild(device, name, number, number, 1u << number, sensorId == kSensorIdentifiedById,
                  enabled),
      mHardwareSensorId(sensorId),
      mNumericType(numericType) {}

RQ7IOChannel::Hardware RQ7IOChannel::GetHardware() const {
  MutexLock lock(mHardwareMutex);
  return mHardware;
}

void RQ7IOChannel::SetHardware(Hardware hardware) {
  MutexLock lock(mHardwareMutex);
  mHardware = std::move(hardware);
}

bool RQ7IOChannel::IsInt32() const {
  return mNumericType == RQ7IOChannelInfo::kInt32;
}

bool RQ7IOChannel::IsReal64() const {
  return mNumericType == RQ7IOChannelInfo::kReal64;
}

void RQ7IOChannel::SetChannelEnabled(bool enabled) {
  // Disabling excludes nothing, so the calls below, which pass false, don't spread any further.
  const uint32_t excluded = enabled ? GetHardware().exclusiveMask : 0;
  for (DeviceChild* other : mDevice.GetChildren()) {
    if (other != this && (other->GetChannelMask() & excluded)) other->SetChannelEnabled(false);
  }
  DeviceChild::SetChannelEnabled(enabled);
}

std::shared_ptr<SensorInfo> RQ7IOChannel::GetSensorInfo() {
  if (IsAutoId()) return nullptr;
  MutexLock lock(mInfoMutex);
  // Parsed for a disabled channel too, so the entry is ready once the channel is enabled. Until
  // then the caller gets null.
  if (!GetStoredSensorInfo()) {
    SetSensorInfo(static_cast<DeviceRQ7IO&>(mDevice).ParseHXLMapForChannel(*this));
  }
  return IsEnabled() ? GetStoredSensorInfo() : nullptr;
}

bool RQ7IOChannel::BeginRunAtDevicesPeriod(double askedFor) {
  double period = 0;
  const bool told =
      TRACED(mDevice.GetInterface(), RQ7IO_Device_GetMeasurementPeriod, mDevice.GetHandle(),
             GetSensorNumber(), &period, KBW_RQ7IO_TIMEOUT_MS_DEFAULT) == 0;
  if (!told) Log("Got an error trying to get the measurement period.");
  // A third of a second is still one when the device makes it 0.333333 s: the run's rows are also
  // those of devices of other kinds.
  const bool isRounded =
      told && std::abs(period - askedFor) < std::min(kRounding, kMostRoundedPart * askedFor);
  // For 0.333333 s the scale is 1.000001, which brings tick 333333 back to 1/3 s. The division is
  // sound, because a rounded period lies within a thousandth of the one asked for.
  mTimeScale = isRounded ? askedFor / period : 1;
  SetSamplePeriod(told && !isRounded ? period : askedFor);
  SetSampleCount(0);
  // Marks that no sample has come yet; TimeOrigin replaces it at the first batch.
  SetFirstSampleTime(-1);
  return told && period > 0;
}

bool RQ7IOChannel::PrepareForCollection() {
  mRunningCount = 0;
  return true;
}

int RQ7IOChannel::ReadSamples(double* values, long long* times, int max) {
  return TRACED(mDevice.GetInterface(), RQ7IO_Device_ReadMeasurements, mDevice.GetHandle(),
                GetSensorNumber(), values, AsTicks(times), max);
}

int RQ7IOChannel::ReadSamples(int* counts, long long* times, int max) {
  return TRACED(mDevice.GetInterface(), RQ7IO_Device_ReadRawMeasurements, mDevice.GetHandle(),
                GetSensorNumber(), counts, AsTicks(times), max);
}

int RQ7IOChannel::CountWaitingSamples() const {
  return TRACED(mDevice.GetInterface(), RQ7IO_Device_GetNumMeasurementsAvailable,
                mDevice.GetHandle(), GetSensorNumber());
}

double RQ7IOChannel::TimeOf(long long ticks) const {
  return static_cast<double>(ticks) / 1e6 * mTimeScale;
}

double RQ7IOChannel::TimeOrigin(long long firstTime) {
  // Only the first batch of a run sets this. For a sensor identified by id, a run that begins at 5
  // s puts a sample of a later batch at 5.1 s to 0.1 s. Other sensors have it noted too, but
  // nothing is taken off their times.
  if (GetFirstSampleTime() == -1) SetFirstSampleTime(TimeOf(firstTime));
  return mHardwareSensorId == kSensorIdentifiedById ? GetFirstSampleTime() : 0;
}

// Answers how many records it made, which is fewer than `count` when a gate's time 0 is dropped.
// The array needs room for `count` records.
int RQ7IOChannel::ProcessMeasurements(std::shared_ptr<Data>* records, const int* counts,
                                      const long long* times, int count) {
  const auto sensor = GetSensor();
  if (!sensor || count < 1) return 0;
  const bool collecting = mDevice.IsCollecting(false);
  const bool addsUp = !collecting && sensor->GetDataMode() == SensorDataMode::kRadiation;
  const bool dropsTimeZero = collecting && sensor->GetDataMode() == SensorDataMode::kGate;
  const double origin = TimeOrigin(times[0]);
  int made = 0;
  for (int i = 0; i < count; ++i) {
    const double time = TimeOf(times[i]) - origin;
    // The tolerance is far below one microsecond tick, so only a time that is zero but for
    // floating-point error is dropped.
    if (dropsTimeZero && std::abs(time) < 1e-9) continue;
    // Outside a collection, counts of 3, 0 and 4 after a reset become 3, 3 and 7.
    if (addsUp) mRunningCount += counts[i];
    // Indexed by `made`, not `i`, so a dropped sample leaves no gap in the array.
    records[made++] = Data::MakeRaw(addsUp ? mRunningCount : counts[i], time);
  }
  return made;
}

int RQ7IOChannel::ProcessMeasurements(std::shared_ptr<Data>* records, const double* values,
                                      const long long* times, int count) {
  if (!GetSensor() || count < 1) return 0;
  const double origin = TimeOrigin(times[0]);
  for (int i = 0; i < count; ++i) records[i] = Data::MakeRaw(values[i], TimeOf(times[i]) - origin);
  return count;
}

}  // namespace qor
