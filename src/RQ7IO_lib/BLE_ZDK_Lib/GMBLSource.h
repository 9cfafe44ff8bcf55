#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GDeviceIO.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLOperations.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/MeasurementChannel.h"
#include "src/platform/Mutex.h"

namespace RQ7IO_sdk {

// What a source tells the open device that owns it. Any thread may call; neither call waits.
class SourceContext {
 public:
  // The connection is lost.
  virtual void HandleCommunicationError() = 0;
  // There is something for the device's manager thread to look at.
  virtual void Wake() = 0;

 protected:
  ~SourceContext() = default;
};

// Owns the transport of one device. These operations belong to the thread that makes the transport,
// which is the device's manager thread.
class GDeviceIOSource {
 public:
  // `context` may be null, and outlives the source.
  explicit GDeviceIOSource(SourceContext* context) : mContext(context) {}
  virtual ~GDeviceIOSource() = default;

  virtual bool UsesExternalIO() const { return true; }

  // Makes the transport for a port, in the place of any earlier one.
  virtual int InitDevice(GPortRef* /*port*/) { return 0; }

  // Makes the transport if there is none, and opens it. One that doesn't open is deleted again.
  int OpenDevice(GPortRef* port);
  void CloseDevice();
  // Closes it first. A source whose read callback uses its own members calls this when it ends.
  void DeleteDevice();

 protected:
  SourceContext* const mContext;
  std::unique_ptr<GDeviceIO> mDeviceIO;  // null while there is none
};

// Turns what arrives on a device's transport into measurements, and keeps them for their readers.
// Any thread may add, count, read and clear. Operations answer 0, or -1 for a channel that doesn't
// exist or holds the other kind of value.
class GMBLSource : public GDeviceIOSource, public GMBLOperations {
 public:
  using GDeviceIOSource::GDeviceIOSource;

  // Makes the channels; those whose bit is set in `rawMask` hold raw integers, the others
  // calibrated values. Does nothing once there are channels, or for a count below 1.
  void SetNumChannels(int count, uint32_t rawMask) EXCLUDES(mMutex);

  int AddRawMeasurement(int channel, int32_t value, int64_t time) EXCLUDES(mMutex);
  int AddMeasurement(int channel, double value, int64_t time) EXCLUDES(mMutex);

  // 0 for a channel that doesn't exist. The second counts those with start < time <= end.
  int MeasurementsAvailable(int channel) const EXCLUDES(mMutex);
  int MeasurementsAvailable(int channel, int64_t start, int64_t end) const EXCLUDES(mMutex);

  // Move the oldest measurements out; `times` may be null.
  int ReadRawMeasurements(int channel, int32_t* values, int64_t* times, int maxCount, int* count);
  int ReadMeasurements(int channel, double* values, int64_t* times, int maxCount, int* count);

  // Copy those with start < time <= end. They need both arrays, and room for at least one.
  int ReadRawMeasurements(int channel, int64_t start, int64_t end, int32_t* values, int64_t* times,
                          int maxCount, int* count) const;
  int ReadMeasurements(int channel, int64_t start, int64_t end, double* values, int64_t* times,
                       int maxCount, int* count) const;

  // Only some sources offer the newest value; `time` may be null.
  virtual int CopyLatestRawMeasurement(int /*channel*/, int32_t* /*value*/,
                                       int64_t* /*time*/) const {
    return -1;
  }
  virtual int CopyLatestMeasurement(int /*channel*/, double* /*value*/, int64_t* /*time*/) const {
    return -1;
  }

  // Empties one channel, or with channel -1 those of the mask.
  int ClearMeasurementBuffer(int channel, uint32_t channelMask) EXCLUDES(mMutex);

  void SetErrorTimestamp(int64_t time) { mErrorTimestamp = time; }
  // When the device last said that it had lost measurements, leaving -1 in its place; -1 for never.
  int64_t TakeErrorTimestamp() { return mErrorTimestamp.exchange(-1); }

  // For the transport to call, on any thread, when the connection is lost.
  void HandleTroubleCommunicating();

  // ---- offered, but not called here

  // The location of the port that InitDevice was given.
  std::string GetDeviceID() const;

  // Leaves it in its place.
  int64_t GetErrorTimestamp() const { return mErrorTimestamp; }

 protected:
  // Null when there is no such channel.
  MeasurementChannel* FindChannel(int channel) REQUIRES(mMutex);
  const MeasurementChannel* FindChannel(int channel) const REQUIRES(mMutex);

  GPortRef mPortRef;  // InitDevice copies it in

  // Held briefly, and never across a callback or a write.
  mutable qor::Mutex mMutex;
  std::vector<MeasurementChannel> mChannels GUARDED_BY(mMutex);

 private:
  template <MeasurementValue T>
  int Add(int channel, T value, int64_t time) EXCLUDES(mMutex);
  template <MeasurementValue T>
  int Take(int channel, T* values, int64_t* times, int maxCount, int* count) EXCLUDES(mMutex);
  template <MeasurementValue T>
  int Copy(int channel, int64_t start, int64_t end, T* values, int64_t* times, int maxCount,
           int* count) const EXCLUDES(mMutex);

  std::atomic<int64_t> mErrorTimestamp = -1;
};

}  // namespace RQ7IO_sdk
