#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

class Data;
class Device;
class RemoteLog;
class Sensor;
class SensorDDS;
class SensorInfo;

// One channel of a device: where a sensor plugs in, or where a built-in one lives. Drivers derive
// their channels from it. A channel lives as long as its device: who holds the device may use its
// channels. Any thread, unless an operation says otherwise.
class DeviceChild {
 public:
  // With `autoId` the driver is asked which sensor is plugged in; else GetSensorInfo says it.
  DeviceChild(Device& device, const std::string& name, int channel, int sensorNumber,
              unsigned channelMask, bool autoId, bool enabled);
  DeviceChild(const DeviceChild&) = delete;
  DeviceChild& operator=(const DeviceChild&) = delete;
  virtual ~DeviceChild();

  Device& GetDevice() const { return mDevice; }
  // This channel, with its device kept alive. Null once the device has lost its last owner.
  std::shared_ptr<DeviceChild> Share();

  std::string GetName() const EXCLUDES(mMutex);
  void SetName(std::string name) EXCLUDES(mMutex);
  // The channel's number for the client: "number" and "channelNum".
  int GetChannel() const { return mChannel; }
  // The index by which the driver addresses it: "id" and "channelId".
  int GetSensorNumber() const { return mSensorNumber; }
  // Its bit in the device's masks; 0 on a device with a single channel.
  unsigned GetChannelMask() const { return mChannelMask; }
  bool IsAutoId() const { return mAutoId; }
  // Whether it belongs to a device of the newer family.
  virtual bool IsHXL() const { return false; }
  // The unit that the hardware itself names for the channel's sensor.
  virtual std::string GetSensorUnit() const { return {}; }

  // Whether it takes part in collections. A change saves the device's preferences.
  bool IsEnabled() const { return mEnabled; }
  virtual void SetChannelEnabled(bool enabled);

  uint32_t GetSourceId() const;
  uint32_t WaitForSourceId() const;

  // ---- its sensor

  std::shared_ptr<Sensor> GetSensor() const EXCLUDES(mMutex);
  // Detaches the present sensor first. False for null, and when Setup refuses.
  bool AttachSensor(std::shared_ptr<Sensor> sensor) EXCLUDES(mMutex);
  void DetachSensor() EXCLUDES(mMutex);

  // The auto id that was last found on the channel; 0 for none.
  int GetSensorId() const { return mSensorId; }
  void SetSensorId(int autoId) { mSensorId = autoId; }
  // The auto id that the user chose for a channel that can't tell; 0 for none.
  int GetManualSensorId() const { return mManualSensorId; }
  void SetManualSensorId(int autoId) { mManualSensorId = autoId; }
  // False makes the device's thread ignore an id that it has read.
  virtual bool IsSensorIdValid(int /*autoId*/) { return true; }

  // The entry of a built-in sensor, or null. A sensor works on a copy of it, and is replaced when
  // this answers another object.
  virtual std::shared_ptr<SensorInfo> GetSensorInfo() { return GetStoredSensorInfo(); }
  std::shared_ptr<SensorInfo> GetStoredSensorInfo() const EXCLUDES(mMutex);
  void SetSensorInfo(std::shared_ptr<SensorInfo> info) EXCLUDES(mMutex);
  // The entries of the catalogue that the driver supports here.
  std::vector<std::shared_ptr<const SensorInfo>> GetSupportedSensors() const;
  bool GetLiveReadoutPref() const;

  // These three talk to the hardware; the first two inside a configuring section.
  virtual bool Zero() { return false; }
  virtual bool ReSetup() { return false; }
  // Takes over the sensor world's spectrum data mode.
  virtual bool Update() { return false; }

  // ---- the record in the sensor's own memory

  // Lower ids are told by a resistor, and the gas chromatograph has no memory either.
  static bool HasOwnMemory(int autoId) { return autoId >= 20 && autoId != 80; }
  // Null when the sensor has none.
  virtual std::unique_ptr<SensorDDS> GetSensorDDS() const;
  // Whether its sensors may have one. Then a null record perhaps couldn't be read just now.
  virtual bool ReadsSensorDDS() const { return false; }
  // False unless it has been written.
  virtual bool SetSensorDDS(const std::unique_ptr<SensorDDS>&) { return false; }
  // Writes up to three coefficients into one of its pages 0 to 2. False without a record.
  bool SaveCalibrationToDDS(int page, bool makeActive, const std::vector<double>& coefficients);
  // Whether and where a calibration can be saved in the sensor.
  virtual pp::VarDictionary GetSensorCalibrationSaveParams();
  // The answer of channels whose sensors may have a record. Empty when that couldn't be read just
  // now.
  pp::VarDictionary _GetSensorCalibrationSaveParams();

  // ---- collecting; called by the thread that has the device

  virtual bool PrepareForCollection() { return true; }
  virtual bool CleanUpCollection() { return true; }
  // Makes new records of `count` readings with their times in microseconds. Answers how many it
  // made; negative on failure.
  virtual int ProcessMeasurements(std::shared_ptr<Data>* records, const int* counts,
                                  const long long* times, int count);
  virtual int ProcessMeasurements(std::shared_ptr<Data>* records, const double* values,
                                  const long long* times, int count);
  // For simulated drivers: fills a record whose time is set.
  virtual void GenerateData(std::shared_ptr<Data>) {}

  // Seconds between samples; 0 until a collection was prepared.
  double GetSamplePeriod() const { return mSamplePeriod; }
  void SetSamplePeriod(double seconds) { mSamplePeriod = seconds; }
  // The index of the next sample.
  int GetSampleCount() const { return mSampleCount; }
  void SetSampleCount(int count) { mSampleCount = count; }
  // On the hardware's own clock; -1 until it is known.
  double GetFirstSampleTime() const { return mFirstSampleTime; }
  void SetFirstSampleTime(double seconds) { mFirstSampleTime = seconds; }

  // ---- what the device logged on its own

  std::vector<std::shared_ptr<Data>> GetRemoteData() const EXCLUDES(mMutex);
  bool HasRemoteData() const EXCLUDES(mMutex);
  void SetRemoteData(std::vector<std::shared_ptr<Data>> records) EXCLUDES(mMutex);
  // The data model's view of it, which keeps the device alive: don't store it. Null as for Share.
  std::shared_ptr<RemoteLog> GetRemoteLog();

 protected:
  // Prepares the hardware for a sensor, or refuses it; and undoes that.
  virtual bool Setup(std::shared_ptr<Sensor>) { return true; }
  virtual bool TearDown(std::shared_ptr<Sensor>) { return true; }

  Device& mDevice;
  std::atomic<bool> mEnabled;

 private:
  friend class Device;

  // For a channel that was replaced: it loses its sensor and takes no other.
  void Retire() EXCLUDES(mMutex);
  std::shared_ptr<Sensor> TakeSensor(const char* operation) EXCLUDES(mMutex);

  const int mChannel;
  const int mSensorNumber;
  const unsigned mChannelMask;
  const bool mAutoId;
  std::atomic<int> mSensorId{0};
  std::atomic<int> mManualSensorId{0};
  std::atomic<double> mSamplePeriod{0.0};
  std::atomic<int> mSampleCount{0};
  std::atomic<double> mFirstSampleTime{-1.0};

  mutable Mutex mMutex;
  std::string mName GUARDED_BY(mMutex);
  std::shared_ptr<SensorInfo> mSensorInfo GUARDED_BY(mMutex);
  std::shared_ptr<Sensor> mSensor GUARDED_BY(mMutex);
  std::vector<std::shared_ptr<Data>> mRemoteData GUARDED_BY(mMutex);
  bool mRetired GUARDED_BY(mMutex) = false;
};

}  // namespace qor
