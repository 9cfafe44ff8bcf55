#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "src/host/DisplayFormat.h"
#include "src/platform/Mutex.h"
#include "src/platform/WeakList.h"
#include "src/sensors/Calibration.h"
#include "src/sensors/CircularBuffer.h"
#include "src/sensors/SensorBackBuffer.h"
#include "src/sensors/SensorDelegate.h"
#include "src/sensors/SensorInfo.h"

struct _QorUdmSensorInfo;

namespace qor {

class Device;
class DeviceChild;
class RemoteLog;

// A sensor that was found on a channel of a device: who it is, how the user has set it, and its
// measurements on their way to the collection thread. It outlives its channel while columns hold
// it; what needs a channel then fails. Any thread, unless an operation says otherwise.
class Sensor : public std::enable_shared_from_this<Sensor> {
 public:
  using ConversionPtr = Calibration::ConversionPtr;

  // Where the sensor is written down. Both are 0 while it has no record.
  struct Record {
    uint32_t documentId = 0;
    uint32_t sensorId = 0;

    bool operator==(const Record&) const = default;
  };

  static constexpr size_t kRingCapacity = 10000;

  // The entry becomes the sensor's own: see SensorInfo::CopyOf. Null stands for a blank one.
  Sensor(std::shared_ptr<SensorInfo> info, int autoId);

  // Sensors that give one value for each collection point and no more.
  static bool IsSingleValueAutoId(int autoId);

  // ---- who it is

  // The id of its record, by which the client names the sensor too. The sensor world gives it one
  // in each new document.
  uint32_t GetId() const { return GetRecord().sensorId; }
  Record GetRecord() const EXCLUDES(mMutex);
  void SetRecord(Record record) EXCLUDES(mMutex);
  // Writes the fields that the mask names into the record. False when it has none.
  bool WriteRecord(const _QorUdmSensorInfo& info) const;
  // Fills in the fields about units, with texts that last as long as the sensor.
  void DescribeUnits(_QorUdmSensorInfo& info) const;

  int GetAutoId() const { return mAutoId; }
  // Never null.
  const std::shared_ptr<const SensorInfo>& GetInfo() const { return mInfo; }
  const std::string& GetName() const { return mInfo->name; }
  SensorDataMode GetDataMode() const { return mInfo->dataMode; }
  // Transmittance, absorbance or intensity; fluorescence doesn't count.
  bool IsSpectrumDataMode() const;
  bool IsRotary() const { return GetDataMode() == SensorDataMode::kRotation; }
  // Whether its column wants to be the x axis.
  bool PrefersBase() const { return GetDataMode() == SensorDataMode::kDrop; }
  bool IsSingleValue() const { return mSingleValue; }

  // ---- its channel

  // For the channel, which calls Disconnect before it ends. Observers hear of a disconnection while
  // the sensor still has the channel.
  void Connect(DeviceChild* channel) EXCLUDES(mMutex);
  void Disconnect() EXCLUDES(mMutex);
  bool HasChannel() const EXCLUDES(mMutex);
  bool IsAttachedTo(const DeviceChild& channel) const EXCLUDES(mMutex);

  // Both keep the device alive: hold them for a call, don't store them. Null without a channel, and
  // once the device has lost its last owner.
  std::shared_ptr<DeviceChild> GetChannel() const EXCLUDES(mMutex);
  std::shared_ptr<Device> GetDevice() const;

  // Whether the channel is one of a real device of the newer family.
  bool IsHXL() const;
  bool IsGCDevice() const;
  // What the device logged on its own for the channel; null without one. It keeps the device alive.
  std::shared_ptr<RemoteLog> GetRemoteLog() const;

  // ---- observers

  WeakList<SensorDelegate>& GetDelegates() { return mDelegates; }
  void OnConnected();
  void OnDisconnected();
  void OnPropertiesChanged();

  // ---- measurements

  // For the device's thread: calibrates a batch, makes its last record the latest one and moves it
  // into the ring. Returns how many records fitted.
  size_t AddMeasurements(std::span<std::shared_ptr<Data>> records) EXCLUDES(mMutex);
  // At the start of a run: empties the ring and forgets the latest record. With "zero on collect"
  // the next reading becomes the zero.
  void ClearMeasurements() EXCLUDES(mMutex);
  // Null when there was none since measuring started.
  std::shared_ptr<Data> GetLatestMeasurement() const EXCLUDES(mMutex);
  CircularBuffer& GetBuffer() { return mBuffer; }

  // It belongs to the collection thread, and between runs to whoever prepares the next.
  SensorBackBuffer& GetBackBuffer() { return mBackBuffer; }

  // The device marks its sensors from the start of a collection to its stop.
  bool IsCollecting() const { return mCollecting; }
  void SetCollecting(bool collecting) { mCollecting = collecting; }

  // ---- how it is shown; a conversion is null when the map gave none

  const std::string& GetColor() const { return GetCalibration()->color; }
  bool IsPlotted() const { return GetCalibration()->plotted; }
  bool IsMetered() const { return GetCalibration()->metered; }
  const Calibration::CalcColumns& GetCalcColumns() const {
    return GetCalibration()->GetCalcColumns();
  }

  ConversionPtr GetBaseConversion() const { return GetCalibration()->GetBaseConversion(); }
  ConversionPtr GetDefaultConversion() const { return GetCalibration()->GetDefaultConversion(); }
  ConversionPtr GetActiveConversion() const { return GetCalibration()->GetActiveConversion(); }
  size_t GetActiveConversionIndex() const { return GetCalibration()->GetActiveConversionIndex(); }
  std::string GetUnits() const;
  Range GetRange() const;
  Precision GetPrecision() const;
  double GetSMAXY() const;

  // Chooses a unit, writes it into the record and tells the observers. False when the sensor has no
  // such unit, and without `force` also when it was active already.
  bool SetUnit(const std::string& units, bool force);
  // These only choose. Null when there is no such unit.
  ConversionPtr SetActiveConversion(const std::string& units);
  ConversionPtr SetActiveConversion(size_t index);

  // 0 stands for none. True when the wavelength is a new one and was written into the record.
  double GetSelectedWavelength() const { return mSelectedWavelength; }
  bool SetSelectedWavelength(double wavelength);

  // ---- calibration

  // Never null.
  const std::shared_ptr<Calibration>& GetCalibration() const { return mInfo->GetCalibration(); }

  // Remembers the coefficients and the reversal, as the constructor does, and goes back to them.
  void SaveCalibration() EXCLUDES(mMutex);
  void RestoreCalibration() EXCLUDES(mMutex);

  // Sets coefficients that the user has found for the present sign; false for another number of
  // them.
  bool SetUserCoeffs(const std::vector<double>& coeffs) EXCLUDES(mMutex);
  // Writes those, or else the remembered ones, into a page of the sensor's own memory: a zero or a
  // reversal isn't kept there. Pages after the first are in `units`.
  bool SaveCalibrationToDDS(const std::string& units, int page, bool makeActive) EXCLUDES(mMutex);
  // Whether and where that can be done; empty without a channel.
  pp::VarDictionary GetSensorCalibrationSaveParams();

  // Makes `value`, a reading in the active unit, the new zero. Only a linear sensor needs no help
  // from its device for that.
  bool SetZero(double value);

  bool GetReversed() const EXCLUDES(mMutex);
  // Turns the sign of the readings round. False, and no change, where the model can't do that.
  bool SetReverse() EXCLUDES(mMutex);
  // Only the flag, for coefficients that are reversed already.
  bool SetReversed(bool reversed) EXCLUDES(mMutex);

  // ---- rotary sensors; setting a mode that the sensor doesn't have changes nothing

  bool HasModeX4() const;
  bool GetModeX4() const { return mModeX4; }
  void SetModeX4(bool on);
  bool HasZeroOnCollect() const;
  bool GetZeroOnCollect() const { return mZeroOnCollect; }
  void SetZeroOnCollect(bool on);

  // ---- all that another document can change, to take it back when that one closes

  struct Settings {
    Record record;
    std::vector<double> coeffs;
    std::string units;
    double selectedWavelength;
    bool reversed;
    bool modeX4;
    bool zeroOnCollect;
  };
  Settings GetSettings() const EXCLUDES(mMutex);
  // Writes no record and tells nobody.
  void RestoreSettings(const Settings& settings) EXCLUDES(mMutex);

  // ---- offered, but not called here

  // Its device's experiment; 0 without a channel. Throws std::runtime_error when none is open.
  uint32_t GetExperimentId() const EXCLUDES(mMutex);

 private:
  void SetChannel(DeviceChild* channel) EXCLUDES(mMutex);

  const std::shared_ptr<const SensorInfo> mInfo;
  const int mAutoId;
  const bool mSingleValue;
  WeakList<SensorDelegate> mDelegates;

  CircularBuffer mBuffer{kRingCapacity};
  SensorBackBuffer mBackBuffer;

  std::atomic<bool> mCollecting{false};
  std::atomic<double> mSelectedWavelength{0.0};
  std::atomic<bool> mModeX4;
  std::atomic<bool> mZeroOnCollect;
  std::atomic<bool> mTakesZero{false};  // from the next reading

  // Taken before the calibration's.
  mutable Mutex mMutex;
  Record mRecord GUARDED_BY(mMutex);
  DeviceChild* mChannel GUARDED_BY(mMutex) = nullptr;
  std::shared_ptr<Data> mLatestMeasurement GUARDED_BY(mMutex);
  bool mReversed GUARDED_BY(mMutex) = false;
  bool mSavedReversed GUARDED_BY(mMutex) = false;
  std::vector<double> mSavedCoeffs GUARDED_BY(mMutex);
  std::vector<double> mUserCoeffs GUARDED_BY(mMutex);  // empty: the saved ones
};

}  // namespace qor
