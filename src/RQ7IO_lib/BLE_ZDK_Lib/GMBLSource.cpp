/*
 * Manages a device's transport and buffers its measurements by channel. OpenDevice makes a
 * transport on demand and drops one that fails to open. The channels are made once, by
 * SetNumChannels; after that the public add, read and count calls go through FindChannel under
 * mMutex. The overloads for raw and calibrated values share the templates Add, Take and Copy,
 * where the value's type must match what the channel holds.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLSource.h"

#include <algorithm>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

namespace RQ7IO_sdk {

bool GMBLOperations::StopGeneratingData() {
  // Both results are dropped and the answer is true regardless. A class that overrides neither
  // call runs into the assertion of NotOffered twice.
  MBLStopCollection();
  MBLStopLiveReadouts();
  return true;
}

int GMBLOperations::NotOffered(int answer) {
  GUtils::Assert(false);
  return answer;
}

int GDeviceIOSource::OpenDevice(GPortRef* port) {
  // An existing transport is kept and InitDevice is skipped, even when the port differs from the
  // one it was made for.
  if (!mDeviceIO) {
    const int result = InitDevice(port);
    if (!mDeviceIO) return result;
  }
  const int result = mDeviceIO->Open(port);
  // Without a transport left over from the failure, the next OpenDevice goes through InitDevice
  // again.
  if (result != 0) DeleteDevice();
  return result;
}

void GDeviceIOSource::CloseDevice() {
  if (mDeviceIO && mDeviceIO->IsOpen()) mDeviceIO->Close();
}

void GDeviceIOSource::DeleteDevice() {
  mDeviceIO.reset();
}

void GMBLSource::SetNumChannels(int count, uint32_t rawMask) {
  qor::MutexLock lock(mMutex);
  // Channels that exist already keep their kind and their measurements.
  if (!mChannels.empty()) return;
  // The limit of 32 keeps each shift within the mask's width. With count 3 and rawMask 5 (binary
  // 101), channels 0 and 2 hold raw integers and channel 1 calibrated values.
  for (int i = 0; i < std::min(count, 32); ++i) mChannels.emplace_back((rawMask >> i & 1) != 0);
}

const MeasurementChannel* GMBLSource::FindChannel(int channel) const {
  // The pointer leads into the vector, so it may be used only while the caller still holds mMutex.
  return channel >= 0 && channel < std::ssize(mChannels) ? &mChannels[channel] : nullptr;
}

MeasurementChannel* GMBLSource::FindChannel(int channel) {
  return channel >= 0 && channel < std::ssize(mChannels) ? &mChannels[channel] : nullptr;
}

template <MeasurementValue T>
int GMBLSource::Add(int channel, T value, int64_t time) {
  qor::MutexLock lock(mMutex);
  MeasurementChannel* found = FindChannel(channel);
  // T comes from the caller's value: int32_t fits only a raw channel, double only a calibrated
  // one.
  if (!found || !found->Holds<T>()) return -1;
  found->Append<T>({&value, 1}, &time);
  return 0;
}

template <MeasurementValue T>
int GMBLSource::Take(int channel, T* values, int64_t* times, int maxCount, int* count) {
  *count = 0;
  qor::MutexLock lock(mMutex);
  MeasurementChannel* found = FindChannel(channel);
  // A null `values` is accepted only when maxCount is 0 or less, where there is no room to fill.
  if (!found || !found->Holds<T>() || (!values && maxCount > 0)) return -1;
  *count = found->Take(values, times, maxCount);
  return 0;
}

template <MeasurementValue T>
int GMBLSource::Copy(int channel, int64_t start, int64_t end, T* values, int64_t* times,
                     int maxCount, int* count) const {
  *count = 0;
  qor::MutexLock lock(mMutex);
  const MeasurementChannel* found = FindChannel(channel);
  if (!found || !found->Holds<T>() || !values || !times || maxCount < 1) return -1;
  *count = found->Copy(start, end, values, times, maxCount);
  return 0;
}

int GMBLSource::AddRawMeasurement(int channel, int32_t value, int64_t time) {
  return Add(channel, value, time);
}

int GMBLSource::AddMeasurement(int channel, double value, int64_t time) {
  return Add(channel, value, time);
}

int GMBLSource::MeasurementsAvailable(int channel) const {
  qor::MutexLock lock(mMutex);
  const MeasurementChannel* found = FindChannel(channel);
  return found ? found->Count() : 0;
}

int GMBLSource::MeasurementsAvailable(int channel, int64_t start, int64_t end) const {
  qor::MutexLock lock(mMutex);
  const MeasurementChannel* found = FindChannel(channel);
  return found ? found->Count(start, end) : 0;
}

int GMBLSource::ReadRawMeasurements(int channel, int32_t* values, int64_t* times, int maxCount,
                                    int* count) {
  return Take(channel, values, times, maxCount, count);
}

int GMBLSource::ReadMeasurements(int channel, double* values, int64_t* times, int maxCount,
                                 int* count) {
  return Take(channel, values, times, maxCount, count);
}

int GMBLSource::ReadRawMeasurements(int channel, int64_t start, int64_t end, int32_t* values,
                                    int64_t* times, int maxCount, int* count) const {
  return Copy(channel, start, end, values, times, maxCount, count);
}

int GMBLSource::ReadMeasurements(int channel, int64_t start, int64_t end, double* values,
                                 int64_t* times, int maxCount, int* count) const {
  return Copy(channel, start, end, values, times, maxCount, count);
}

int GMBLSource::ClearMeasurementBuffer(int channel, uint32_t channelMask) {
  qor::MutexLock lock(mMutex);
  if (channel != -1) {
    if (!FindChannel(channel)) return -1;
    // The check above keeps the channel below the number of channels, at most 32, so the shift is
    // defined. A single channel replaces the caller's mask: channel 3 gives 8.
    channelMask = 1u << channel;
  }
  for (size_t i = 0; i < mChannels.size(); ++i) {
    if (channelMask >> i & 1) mChannels[i].Clear();
  }
  return 0;
}

void GMBLSource::HandleTroubleCommunicating() {
  GUtils::Trace(7, "GMBLSource::HandleTroubleCommunicating()");
  // mContext never changes after construction, so it is read without the mutex, and the context is
  // not called with the lock held.
  if (mContext) mContext->HandleCommunicationError();
}

std::string GMBLSource::GetDeviceID() const {
  return mPortRef.location;
}

}  // namespace RQ7IO_sdk
