#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "src/host/DisplayFormat.h"
#include "src/platform/Mutex.h"
#include "src/platform/WeakList.h"
#include "src/sensors/Conversion.h"
#include "src/sensors/SensorDelegate.h"

namespace qor {

class RemoteLog;

// How a sensor's data are collected.
enum class SensorDataMode : uint32_t {
  kAnalog10V = 0,
  kAnalog5V = 1,
  kMotion = 2,
  kGate = 3,
  kRadiation = 4,
  kDrop = 5,
  kTransmittance = 6,
  kAbsorbance = 7,
  kRotation = 8,
  kIntensity = 9,
  kFluorescence = 10,
  kBloodPressure = 11,
};

// What is known about one kind of sensor, as far as its columns need it.
struct SensorInfo {
  std::string name;
  SensorDataMode dataMode = SensorDataMode::kAnalog5V;
  // In the order in which the client lists them; the first is the base unit.
  std::vector<std::shared_ptr<const Conversion>> conversions;
  double SMAXY = 0.0;
  std::string color = "auto";
  bool plotted = true;
  bool metered = false;
};

// A sensor as the data model sees it: who it is, and in which unit it is shown. Any thread.
class Sensor : public std::enable_shared_from_this<Sensor> {
 public:
  Sensor(SensorInfo info, int autoId, uint32_t sensorId);

  // Sensors that give one value for each collection point and no more.
  static bool IsSingleValueAutoId(int autoId);

  // The id by which the client and the document name the sensor.
  uint32_t GetId() const { return mSensorId; }
  const std::string& GetName() const { return mInfo.name; }
  const std::string& GetColor() const { return mInfo.color; }
  SensorDataMode GetDataMode() const { return mInfo.dataMode; }
  bool IsSpectrumDataMode() const;
  bool PrefersBase() const { return mInfo.dataMode == SensorDataMode::kDrop; }
  bool IsSingleValue() const { return mSingleValue; }
  bool IsPlotted() const { return mInfo.plotted; }
  bool IsMetered() const { return mInfo.metered; }

  // The unit chosen for display; null when the sensor has none.
  std::shared_ptr<const Conversion> GetActiveConversion() const EXCLUDES(mMutex);
  std::string GetUnits() const;
  Range GetRange() const;
  Precision GetPrecision() const;
  double GetSMAXY() const;

  // True when that changes the unit; with `force` also when the unit was active already.
  bool SetUnit(const std::string& units, bool force);

  double GetSelectedWavelength() const { return mSelectedWavelength; }
  bool SetSelectedWavelength(double wavelength);

  // What the sensor's device logged on its own; null while the sensor has no channel.
  std::shared_ptr<RemoteLog> GetRemoteLog() const EXCLUDES(mMutex);
  void SetRemoteLog(std::shared_ptr<RemoteLog> log) EXCLUDES(mMutex);

  WeakList<SensorDelegate>& GetDelegates() { return mDelegates; }

 private:
  const SensorInfo mInfo;
  const uint32_t mSensorId;
  const bool mSingleValue;
  std::atomic<double> mSelectedWavelength{0.0};
  WeakList<SensorDelegate> mDelegates;

  mutable Mutex mMutex;
  std::shared_ptr<const Conversion> mActiveConversion GUARDED_BY(mMutex);
  std::shared_ptr<RemoteLog> mRemoteLog GUARDED_BY(mMutex);
};

}  // namespace qor
